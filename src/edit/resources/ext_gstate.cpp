/*
 * Lets hosts read and change the entries of an ExtGState dictionary. Getters go through entryOf,
 * which supplies a default for an absent entry, and plain setters go through putEntry, which
 * writes straight into the wrapped dictionary, so no second copy of a value has to be kept in
 * step. The soft mask is the exception: the record holds a matrix beside it, and the setter of the
 * mask has to deal with both. Handles are checked inside guarded, together with the work itself.
 */
#include "edit/resources/ext_gstate.h"

#include <nimbrel/content_state.h>

#include "content/ext_gstate.h"
#include "objects/access.h"
#include "objects/copy.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

/// What `read` makes of an entry, or `fallback` when it is absent.
template <class Result, class Read>
Result entryOf(QDEExtGState state, QUAtom key, Result fallback, Read read) {
    return guarded([&]() -> Result {
        const QabObj value = get(checked<QDEExtGStateRec>(state).object, key);
        // `read` runs only for a value that is there; a null value takes the fallback. The type of
        // the value is left to `read`.
        return isNull(value) ? fallback : read(value);
    });
}

QUBool getBoolean(QDEExtGState state, QUAtom key, QUBool fallback) {
    return entryOf(state, key, fallback, QabBooleanValue);
}

// A state without the entry is fully opaque, hence one and not zero as the fallback.
QUFixed getOpacity(QDEExtGState state, QUAtom key) { return entryOf(state, key, QUFixedOne, QabFixedValue); }

template <class Make, class Value>
void putEntry(QDEExtGState state, QUAtom key, Make make, Value value) {
    guarded([&] { QabDictPut(checked<QDEExtGStateRec>(state).object, key, make(value)); });
}

QabObj booleanOf(QUBool value) { return makeBool(value); }

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QDEExtGState QDEExtGStateCreate(const QabObj* dictionary) {
    return guarded([&] {
        // The pointer has to be tested first, since the second operand reads through it.
        require(dictionary && isDict(*dictionary));
        return wrapperFor<QDEExtGStateRec>(*dictionary);
    });
}

QDEExtGState QDEExtGStateCreateNew(QabDoc doc) {
    return guarded([&] {
        const QabObj dictionary = makeIndirectDict(doc, {{atom::Type, makeName(atom::ExtGState)}});
        return QDEExtGStateCreate(&dictionary);
    });
}

void QDEExtGStateGetQabObj(QDEExtGState state, QabObj* dictionary) {
    guarded([&] { setIfGiven(dictionary, checked<QDEExtGStateRec>(state).handOut()); });
}

// The two keys differ only in case: `ca` is for filling, `CA` for stroking. The overprint entries
// `op` and `OP` follow the same pattern.
QUFixed QDEExtGStateGetOpacityFill(QDEExtGState state) { return getOpacity(state, atom::ca); }
QUFixed QDEExtGStateGetOpacityStroke(QDEExtGState state) { return getOpacity(state, atom::CA); }
// An absent entry reads as Compatible, which PDF treats like Normal.
QUAtom QDEExtGStateGetBlendMode(QDEExtGState state) {
    return entryOf(state, atom::BM, "Compatible"_atom, QDGetBlendModeName);
}
QUBool QDEExtGStateGetAIS(QDEExtGState state) { return getBoolean(state, atom::AIS, false); }
QUBool QDEExtGStateGetOPFill(QDEExtGState state) { return getBoolean(state, "op"_atom, false); }
QUBool QDEExtGStateGetOPStroke(QDEExtGState state) { return getBoolean(state, atom::OP, false); }
int32_t QDEExtGStateGetOPM(QDEExtGState state) { return entryOf(state, "OPM"_atom, 0, QabIntegerValue); }
QUBool QDEExtGStateGetSA(QDEExtGState state) { return getBoolean(state, atom::SA, false); }
// Text knockout is the one flag here that is on by default, so its fallback is true where the
// others have false.
QUBool QDEExtGStateGetTK(QDEExtGState state) { return getBoolean(state, "TK"_atom, true); }

void QDEExtGStateSetOpacityFill(QDEExtGState state, QUFixed opacity) { putEntry(state, atom::ca, makeFixed, opacity); }
void QDEExtGStateSetOpacityStroke(QDEExtGState state, QUFixed opacity) {
    putEntry(state, atom::CA, makeFixed, opacity);
}
void QDEExtGStateSetBlendMode(QDEExtGState state, QUAtom mode) { putEntry(state, atom::BM, makeName, mode); }
void QDEExtGStateSetAIS(QDEExtGState state, QUBool isShape) { putEntry(state, atom::AIS, booleanOf, isShape); }
void QDEExtGStateSetOPFill(QDEExtGState state, QUBool overprint) { putEntry(state, "op"_atom, booleanOf, overprint); }
void QDEExtGStateSetOPStroke(QDEExtGState state, QUBool overprint) { putEntry(state, atom::OP, booleanOf, overprint); }
void QDEExtGStateSetOPM(QDEExtGState state, int32_t mode) { putEntry(state, "OPM"_atom, makeInt, mode); }
void QDEExtGStateSetSA(QDEExtGState state, QUBool adjust) { putEntry(state, atom::SA, booleanOf, adjust); }
void QDEExtGStateSetTK(QDEExtGState state, QUBool knockout) { putEntry(state, "TK"_atom, booleanOf, knockout); }

// This asks only whether the entry is there, so a mask that is set to the name None counts too.
QUBool QDEExtGStateHasSoftMask(QDEExtGState state) {
    return guarded([&] { return has(checked<QDEExtGStateRec>(state).object, atom::SMask); });
}

QDESoftMask QDEExtGStateAcquireSoftMask(QDEExtGState state) {
    return guarded([&]() -> QDESoftMask {
        const QabObj mask = get(checked<QDEExtGStateRec>(state).object, atom::SMask);
        // Testing the type first makes an absent or odd entry give null, where
        // QDESoftMaskCreateFromQabObj would fail on it.
        return isName(mask) || isDict(mask) ? QDESoftMaskCreateFromQabObj(&mask) : nullptr;
    });
}

void QDEExtGStateSetSoftMask(QDEExtGState state, QDESoftMask mask) {
    guarded([&] {
        auto& record = checked<QDEExtGStateRec>(state);
        // It must stand before storableIn, which may make objects: those of the scratch document
        // are gathered in its bundle. At the end of the call it works out anew what the dictionary
        // refers to, so that the old mask need not be kept on its account.
        const NewBundle made(record.object);
        const QabObj object = checked<QDESoftMaskRec>(mask).object;
        QabDictPut(record.object, atom::SMask, storableIn(QabObjGetDoc(record.object), object));
        // The matrix belonged to the mask that was just replaced. Left in place, it would put the
        // host's mask into the space of the old one.
        record.maskMatrix.reset();
    });
}
