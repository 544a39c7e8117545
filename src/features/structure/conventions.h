// What all functions on the structure tree share: the tests of their handles, and the codes that they raise.
#pragma once

#include "objects/access.h"
#include "support/error.h"

namespace nimbrel {

inline bool QDSTreeRootIsValid(QabObj object) {
    return isDict(object) && isName(get(object, atom::Type), atom::StructTreeRoot);
}

/// An element that has no structure type yet holds an integer in its place.
inline bool QDSElementIsValid(QabObj object) {
    const QabObj type = get(object, atom::Type), structureType = get(object, atom::S);
    return isDict(object) && (isNull(type) || isName(type, atom::StructElem)) &&
           (isName(structureType) || isInteger(structureType));
}

/// Whatever the document of an object has in the place of a root.
inline QabObj treeRootOf(QabObj object) { return get(QabDocGetRoot(QabObjGetDoc(object)), atom::StructTreeRoot); }

inline void requireParameter(bool isRight) { require(isRight, error::StructWrongParameter); }
inline void requireTreeRoot(QabObj root) { requireParameter(QDSTreeRootIsValid(root)); }
inline void requireElement(QabObj element) { requireParameter(QDSElementIsValid(element)); }

/// The failures of lower layers all mean that the structure is not as it should be.
constexpr QUErrorCode QDSMapError(QUErrorCode code) {
    constexpr QUErrorCode systemBits = 0x00FF0000;
    const bool isOurs = (code & systemBits) == (error::BadStructure & systemBits);
    return code == 0 || isOurs || isBound(code) ? code : error::BadStructure;
}

/// guarded(), raising only the codes of this family.
template <class Body>
auto guardedStructure(Body body) {
    return guarded([&] {
        try {
            return body();
        } catch (...) {
            fail(QDSMapError(currentErrorCode()));
        }
    });
}

/// guarded(), raising `code` for whatever is wrong with the file or the parameters.
template <class Body>
auto guardedStructure(QUErrorCode code, Body body) {
    return guarded([&] {
        try {
            return body();
        } catch (...) {
            const QUErrorCode failure = currentErrorCode();
            fail(isBound(failure) ? failure : code);
        }
    });
}

}  // namespace nimbrel
