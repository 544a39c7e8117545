// What the trailer says about a document: its information, identifier and version.
#include "document/info.h"

#include <nimbrel/memory.h>

#include "ciphers/md5.h"
#include "document/document.h"
#include "objects/document_record.h"
#include "objects/read/xref.h"
#include "platform/system.h"
#include "support/atoms.h"
#include "support/bytes.h"
#include "support/memory.h"
#include "support/text/pdf_text.h"

namespace nimbrel {

bool isInfoLost(QDDoc doc) {
    const QabObj info = existingInfoDict(doc);
    return isNull(info) && isFoundByRepair(*doc->objects, info);
}

QabObj obtainInfoDict(QDDoc doc) {
    require(!isInfoLost(doc), error::NeedsRepair);
    if (!isDict(existingInfoDict(doc))) QabDocSetInfoDict(doc->objects, makeIndirectDict(doc->objects));
    return existingInfoDict(doc);
}

QabObj existingInfoDict(QDDoc doc) {
    const QabDoc objects = QDDocGetQabDoc(doc);
    const std::lock_guard lock(lockOf(objects));
    return trailerOf(objects).info;
}

std::array<uint8_t, 16> makeFileID(QUFile file) {
    const std::string name = file ? diPathOf(file) + std::to_string(QUFileGetEOF(file)) : "NoName";
    return MD5Digest(asBytes(QUFormatPDFDate() + name + std::to_string(QUGetTickCount())));
}

std::array<uint8_t, 16> QDDocMakeFileID(QDDoc doc) { return makeFileID(doc->file); }

}  // namespace nimbrel

using namespace nimbrel;

int32_t QDDocGetInfo(QDDoc doc, const char* key, char* buffer, int32_t size) {
    return guarded([&] {
        require(key != nullptr);
        const int32_t length = copyOrMeasure(getString(existingInfoDict(doc), atomOf(key)).value_or(""), buffer, size);
        if (buffer && length < size) buffer[length] = '\0';
        return length;
    });
}

int32_t QDDocGetID(QDDoc doc, int32_t index, uint8_t* buffer, int32_t size) {
    return guarded([&] {
        char* parts[2] = {};
        int32_t lengths[2] = {};
        const bool found = QabDocGetID(QDDocGetQabDoc(doc), &parts[1], &parts[0], &lengths[1], &lengths[0]);
        const Owned<char*, QUfree> first(parts[0]), second(parts[1]);
        if (!found || (index != 0 && index != 1)) return 0;
        return copyOrMeasure({parts[index], size_t(lengths[index])}, reinterpret_cast<char*>(buffer), size);
    });
}

void QDDocGetVersion(QDDoc doc, int16_t* major, int16_t* minor) {
    guarded([&] {
        const PdfVersion version = QabDocGetVersion(QDDocGetQabDoc(doc));
        if (major) *major = int16_t(version.major);
        if (minor) *minor = int16_t(version.minor);
    });
}

QUAtom QDDocGetTrapped(QDDoc doc) {
    return guarded([&] { return getName(existingInfoDict(doc), "Trapped"_atom).value_or("Unknown"_atom); });
}

void QDDocSetTrapped(QDDoc doc, QUAtom trapped) {
    guarded([&] { QabDictPut(obtainInfoDict(doc), "Trapped"_atom, makeName(trapped)); });
}

void QDDocCalculateImplicitMetadata(QDDoc) {
    guarded([] { fail(error::NotImplemented); });
}
