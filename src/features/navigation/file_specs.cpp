// File specifications (ISO 32000-1, 7.11).
#include "features/navigation/file_specs.h"

#include <nimbrel/actions.h>

#include "document/document.h"
#include "objects/access.h"
#include "support/memory.h"
#include "support/text/text.h"

namespace nimbrel {
namespace {

constexpr size_t longestPath = 2048;  // given

/// A path as a file specification holds it.
struct StoredPath {
    std::string_view bytes;
    /// The bytes are a text string, and not in some platform's encoding.
    bool isText = false;
};

StoredPath storedPathOf(QDFileSpec fileSpec) {
    if (!isDict(fileSpec)) return {asString(fileSpec).value_or("")};
    if (const auto text = getString(fileSpec, "UF"_atom)) return {*text, true};
    return {getString(fileSpec, atom::F).value_or("")};
}

std::string textToUtf8(std::string_view text) { return toUtf8(decodePdfText(text).unicode); }

std::string deviceIndependentPath(StoredPath path) {
    return path.isText ? textToUtf8(path.bytes).substr(0, longestPath) : std::string(path.bytes);
}

/// The path as a text string; nothing when it is plain ASCII, or the file system cannot give it as text.
std::optional<std::string> unicodePathOf(QUFileSys fileSys, QUPathName path, QUPathName base) {
    if (!fileSys->diPathFromPathAsQUText) return std::nullopt;
    const TextPtr text(QUTextNew());
    const QUErrorCode failure = fileSys->diPathFromPathAsQUText(path, base, text.get());
    raiseIf(failure);
    const std::u16string_view units = unicodeOf(text.get());
    if (toUtf8(units).size() == units.size() && units.size() <= longestPath) return std::nullopt;
    return "\xFE\xFF" + unitsToBytes(units);
}

}  // namespace

QUPathName localPathOfFileSpec(QabObj fileSpec, QUPathName base) {
    require(QDFileSpecGetFileSys(fileSpec) == QUGetDefaultFileSys(), error::FileOpenFailed);
    return QDFileSpecAcquireQUPath(fileSpec, base);
}

}  // namespace nimbrel

using namespace nimbrel;

QDFileSpec QDFileSpecNewFromQUPath(QDDoc doc, QUFileSys fileSys, QUPathName path, QUPathName base) {
    return guarded([&] {
        require(doc && path);
        const auto unicodePath = unicodePathOf(fileSys ? fileSys : QUGetDefaultFileSys(), path, base);
        const Owned<char*, QUfree> diPath(QUFileSysDIPathFromPath(fileSys, path, base));
        require(diPath != nullptr);
        const QabDoc objects = doc->objects;
        return makeIndirectDict(objects, {{atom::Type, makeName("Filespec"_atom)},
                                          {"UF"_atom, unicodePath ? makeString(objects, *unicodePath) : nullObj},
                                          {atom::F, makeString(objects, diPath.get())}});
    });
}

QUBool QDFileSpecIsValid(QDFileSpec fileSpec) { return QabObjGetType(fileSpec) != QabNull; }

QDFileSpec QDFileSpecFromQabObj(QabObj object) {
    return guarded([&] {
        require(QDFileSpecIsValid(object), error::BadFileSpec);
        return object;
    });
}

QabObj QDFileSpecGetQabObj(QDFileSpec fileSpec) { return fileSpec; }

QDDoc QDFileSpecGetDoc(QDFileSpec fileSpec) { return QabDocGetClientDoc(QabObjGetDocOrNull(fileSpec)); }

QUFileSys QDFileSpecGetFileSys(QDFileSpec fileSpec) {
    return guarded([&] {
        require(isString(fileSpec) || isDict(fileSpec), error::BadFileSpec);
        const QabObj name = get(fileSpec, atom::FS);
        return isNull(name) ? QUGetDefaultFileSys() : QUFileGetFileSysByName(QabNameValue(name));
    });
}

QUAtom QDFileSpecGetFileSysName(QDFileSpec fileSpec) {
    return guarded([&] {
        if (isNull(fileSpec)) return QUAtomNull;
        if (has(fileSpec, atom::FS)) return QabNameValue(get(fileSpec, atom::FS));
        const auto getName = QUGetDefaultFileSys()->getFileSysName;
        return getName ? getName() : QUAtomNull;
    });
}

int32_t QDFileSpecGetDIPath(QDFileSpec fileSpec, char* buffer, int32_t size) {
    return guarded([&] { return copyOrMeasure(deviceIndependentPath(storedPathOf(fileSpec)), buffer, size); });
}

QUPathName QDFileSpecAcquireQUPath(QDFileSpec fileSpec, QUPathName base) {
    return guarded([&]() -> QUPathName {
        const QUFileSys fileSys = QDFileSpecGetFileSys(fileSpec);
        StoredPath path = storedPathOf(fileSpec);
        if (!fileSys || path.bytes.empty()) return nullptr;
        path.bytes = path.bytes.substr(0, longestPath);
        if (fileSys == QUGetDefaultFileSys())
            return QUWin32PathFromDIPath(textToUtf8(path.bytes), base, /*mustExist=*/false);
        return QUFileSysPathFromDIPath(fileSys, deviceIndependentPath(path).c_str(), base);
    });
}

QUPathName QDFileSpecAcquireQUPathEx(QDFileSpec fileSpec, QUPathName base) {
    return QDFileSpecAcquireQUPath(fileSpec, base);
}

void QDRegisterFileSpecHandler(QUFileSys, void*, void*) {}

void QDRegisterFileSpecHandlerByName(QUAtom, QUFileSys, void*, void*) {}
