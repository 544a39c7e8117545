// Appending a cover: a whole second document, whose trailer says where the wrapped one ends.
#include "document/document.h"
#include "objects/load_watch.h"
#include "objects/marks.h"
#include "objects/write/writer.h"
#include "save/new_file.h"
#include "save/save_job.h"
#include "support/atoms.h"
#include "support/bytes.h"

namespace nimbrel {
namespace {

QabObj makeCoverTrailer(QDDoc cover, QUAtom wrapperType, uint32_t wrapperOffset) {
    const QabDoc objects = cover->objects;
    const auto id = QDDocMakeFileID(cover);
    return makeDict(objects,
                    {{atom::Size, makeInt(int32_t(QabDocGetObjCount(objects)))},
                     {atom::Info, QabDocGetInfoDict(objects)},
                     {atom::Root, catalogOf(cover)},
                     {atom::ID, makeArray(objects, {makeString(objects, asText(id)), makeString(objects, asText(id))})},
                     {"Wrapper"_atom, makeDict(objects, {{atom::Type, makeName(wrapperType)}})},
                     {"WrapperOffset"_atom, QabNewOffsetInteger(wrapperOffset)}});
}

void writeCover(QDDoc cover, QUAtom wrapperType, QUFile file, uint32_t wrapperOffset) {
    require(isDict(catalogOf(cover)), error::BadRoot);
    // Asking for the Info dictionary may make it, so that comes before the objects are counted.
    QabDocGetInfoDict(cover->objects);
    const TemporaryObj trailer(makeCoverTrailer(cover, wrapperType, wrapperOffset));

    const LoadWatch loads(*cover->objects);
    OutputSink out(file, wrapperOffset);
    writeHeader(out, {1, 7});
    out.write("\r\n");
    std::vector<uint32_t> offsets(QabDocGetObjCount(cover->objects), notWritten);
    for (uint32_t number = 1; number < offsets.size(); ++number) {
        const QabObj object = QabDocGetObjByID(cover->objects, number);
        if (!isNull(object) && !isFileStructure(object)) offsets[number] = QabWriteObject(out, object);
    }
    loads.check();
    QabWriteXrefFull(out, cover->objects, offsets, trailer);
    out.flush();
}

void appendCover(QDDoc doc, const QDCoverParams& params, QUAtom wrapperType) {
    const DocPtr cover(
        QDDocOpenEx2(params.path, params.fileSys, params.authorize, params.clientData, 0, /*reuse=*/false));
    const std::lock_guard lock(lockOf(doc->objects));
    const QUFile file = doc->file;
    // Without it a partial cover could not be taken back.
    require(QUFileGetFileSys(file)->setEOF != nullptr, error::NotImplemented);
    const uint32_t position = QUFileGetPos(file);
    const uint32_t length = QUFileGetEOF(file);

    reopenForUpdate(doc);
    const ScopeExit backToReading([&] {
        QUFileReopen(file, fileMode::Read);
        QUFileSetPos(file, position);
    });

    ScopeExit dropPartialCover([&] { QUFileSetEOF(file, length); });
    writeCover(cover.get(), wrapperType, file, length);
    dropPartialCover.dismiss();
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUErrorCode QDDocAppendCover(QDDoc doc, const QDCoverParams* cover, QUAtom wrapperType) {
    return attempt([&] {
        require(doc && cover);
        appendCover(doc, *cover, wrapperType);
    });
}
