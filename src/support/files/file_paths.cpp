// The operations on paths, nearly all of which pass straight to a procedure of the file system.
#include "support/atoms.h"
#include "support/files/file.h"
#include "support/files/local_file_system.h"
#include "support/memory.h"
#include "support/ownership.h"
#include "support/text/text.h"

namespace nimbrel {
namespace {

// A null file system stands for the default one. The result is null when there is no default
// either, or when the record leaves the slot empty, so callers must test it before calling.
template <class Procedure>
Procedure procedureOf(QUFileSys fileSys, Procedure QUFileSysRec::*slot) {
    if (!fileSys) fileSys = QUGetDefaultFileSys();
    return fileSys ? fileSys->*slot : nullptr;
}

/// Calls a procedure that may raise. Without one the result is null, false or 0.
template <class Procedure, class... Arguments>
auto forward(QUFileSys fileSys, Procedure QUFileSysRec::*slot, Arguments... arguments) {
    const Procedure procedure = procedureOf(fileSys, slot);
    using Result = decltype(procedure(arguments...));
    // Result() is also valid for procedures that return nothing, so the release calls can go
    // through here as well.
    return guarded([&] { return procedure ? procedure(arguments...) : Result(); });
}

/// Calls a procedure whose failures, raised or returned, are the result.
template <class Procedure, class... Arguments>
QUErrorCode forwardForCode(QUFileSys fileSys, Procedure QUFileSysRec::*slot, Arguments... arguments) {
    const Procedure procedure = procedureOf(fileSys, slot);
    // This stands when the procedure is missing: nothing is raised, so the caller gets
    // NotImplemented. With a procedure, a raised error wins over the returned one, because a call
    // that raised never assigned its result.
    QUErrorCode returned = error::NotImplemented;
    const QUErrorCode raised = procedure ? attempt([&] { returned = procedure(arguments...); }) : 0;
    return raised != 0 ? raised : returned;
}

// Fetches the name through a fixed buffer. `name` is set even on failure, to whatever the
// procedure had written by then, so callers that care must look at the result.
QUErrorCode readName(QUFileSys fileSys, QUPathName path, std::string& name) {
    char buffer[2048] = {};
    // The buffer starts zeroed and its last byte is kept back, so the text ends within it even if
    // the procedure fills all 2047 bytes it is offered.
    const QUErrorCode result = QUFileSysGetNameFromPath(fileSys, path, buffer, sizeof buffer - 1);
    name = buffer;
    return result;
}

}  // namespace

void PathReleaser::operator()(QUPathName path) const noexcept {
    // Releasing may raise, and an exception that left this noexcept operator would end the
    // program. The error is dropped.
    attempt([&] { QUFileSysReleasePath(fileSys, path); });
}

std::string diPathOf(QUFileSys fileSys, QUPathName path) {
    // The procedure hands over an allocated text. It is freed on return, after the result has
    // taken its copy.
    const Owned<char*, QUfree> text(QUFileSysDIPathFromPath(fileSys, path, nullptr));
    return text ? text.get() : "";
}

bool isSameFile(QUFileSys fileSys, QUPathName first, QUPathName second) {
    // The null argument takes the place of an open file's handle, since only the paths count here.
    // A file system without this procedure yields false.
    return forward(fileSys, &QUFileSysRec::isSameFile, nullptr, first, second);
}

QUErrorCode renameFile(QUFileSys fileSys, QUPathName from, QUPathName to) {
    // With a null handle there is no open file to carry along, so the local file system just moves
    // the item. A missing procedure gives NotImplemented.
    return forwardForCode(fileSys, &QUFileSysRec::rename, nullptr, from, to);
}

std::string QUFileSysGetPathString(QUFileSys fileSys, QUPathName path) {
    if (!path) return {};
    // A local path object is itself a zero-terminated string, so the cast yields the whole path.
    // Paths of other file systems are opaque and can only be asked for their name.
    if (!fileSys || fileSys == localFileSystem()) return reinterpret_cast<const char*>(path);
    std::string name;
    // The error is ignored on purpose of the signature: a failure leaves whatever name was
    // delivered, normally an empty one.
    readName(fileSys, path, name);
    return name;
}

}  // namespace nimbrel

using namespace nimbrel;

QUPathName QUFileSysCreatePathName(QUFileSys fileSys, QUAtom kind, const void* data, QUPathName base) {
    return forward(fileSys, &QUFileSysRec::createPathName, kind, data, base);
}

QUPathName QUPathFromPlatformPath(const char* platformPath) {
    // The null file system selects the default one, and the atom says that the data is a plain C
    // string.
    return QUFileSysCreatePathName(nullptr, atom::Cstring, platformPath, nullptr);
}

QUPathName QUFileSysCopyPath(QUFileSys fileSys, QUPathName path) {
    return forward(fileSys, &QUFileSysRec::copyPath, path);
}

// Goes through the path's own file system, because only that one knows how the path was allocated.
// Passing another file system here would free it the wrong way.
void QUFileSysReleasePath(QUFileSys fileSys, QUPathName path) { forward(fileSys, &QUFileSysRec::releasePath, path); }

char* QUFileSysDIPathFromPath(QUFileSys fileSys, QUPathName path, QUPathName base) {
    // A null path gives null without troubling the file system.
    return path ? forward(fileSys, &QUFileSysRec::diPathFromPath, path, base) : nullptr;
}

QUErrorCode QUFileSysDIPathFromPathEx(QUFileSys fileSys, QUPathName path, QUPathName base, QUText text) {
    // A raised error, a null path and a failure to store the text all end up in `raised`, and the
    // caller sees FileGeneral for each. The owned text is freed on these ways out too.
    const QUErrorCode raised = attempt([&] {
        const Owned<char*, QUfree> diPath(QUFileSysDIPathFromPath(fileSys, path, base));
        require(diPath != nullptr);
        setUtf8(text, diPath.get());
    });
    return raised != 0 ? error::FileGeneral : 0;
}

QUPathName QUFileSysPathFromDIPath(QUFileSys fileSys, const char* diPath, QUPathName base) {
    return forward(fileSys, &QUFileSysRec::pathFromDIPath, diPath, base);
}

QUErrorCode QUFileSysGetNameFromPath(QUFileSys fileSys, QUPathName path, char* buffer, int32_t size) {
    return forwardForCode(fileSys, &QUFileSysRec::getName, path, buffer, size);
}

QUErrorCode QUFileSysGetNameFromPathAsQUText(QUFileSys fileSys, QUPathName path, QUText text) {
    return attempt([&] {
        std::string name;
        // Raising here skips setUtf8, so `text` keeps its old content when the name cannot be
        // read.
        raiseIf(readName(fileSys, path, name));
        setUtf8(text, name);
    });
}

char* QUFileSysDisplayStringFromPath(QUFileSys fileSys, QUPathName path) {
    return forward(fileSys, &QUFileSysRec::displayStringFromPath, path);
}

QUErrorCode QUFileSysDisplayQUTextFromPath(QUFileSys fileSys, QUPathName path, QUText text) {
    return forwardForCode(fileSys, &QUFileSysRec::displayQUTextFromPath, path, text);
}

QUPathName QUFileSysGetTempPathName(QUFileSys fileSys, QUPathName sibling) {
    return forward(fileSys, &QUFileSysRec::getTempPathName, sibling);
}

QUErrorCode QUFileSysRemoveFile(QUFileSys fileSys, QUPathName path) {
    // Where a file system has no way to remove files, this reports success rather than the
    // NotImplemented that forwardForCode would give.
    return procedureOf(fileSys, &QUFileSysRec::remove) ? forwardForCode(fileSys, &QUFileSysRec::remove, path) : 0;
}

QUErrorCode QUFileSysGetItemProps(QUFileSys fileSys, QUPathName path, QUFileSysItemProps* props) {
    return forwardForCode(fileSys, &QUFileSysRec::getItemProps, path, props);
}

QUFolderIterator QUFileSysFirstFolderItem(QUFileSys fileSys, QUPathName folder, QUFileSysItemProps* props,
                                          QUPathName* item) {
    return forward(fileSys, &QUFileSysRec::firstFolderItem, folder, props, item);
}

QUBool QUFileSysNextFolderItem(QUFileSys fileSys, QUFolderIterator iterator, QUFileSysItemProps* props,
                               QUPathName* item) {
    // Without the procedure the result is false, which ends a caller's loop just as the last item
    // does.
    return forward(fileSys, &QUFileSysRec::nextFolderItem, iterator, props, item);
}

void QUFileSysDestroyFolderIterator(QUFileSys fileSys, QUFolderIterator iterator) {
    forward(fileSys, &QUFileSysRec::destroyFolderIterator, iterator);
}

uint32_t QUFileSysGetStorageFreeSpace(QUFileSys fileSys, QUPathName path) {
    // A file system that cannot tell gives 0, which looks the same as a full volume.
    return forward(fileSys, &QUFileSysRec::getStorageFreeSpace, path);
}

QUPathName QUFileSysAcquireParent(QUFileSys fileSys, QUPathName path) {
    return forward(fileSys, &QUFileSysRec::acquireParent, path);
}

QUErrorCode QUFileSysAcquirePlatformPath(QUFileSys fileSys, QUPathName path, QUAtom kind,
                                         QUPlatformPath* platformPath) {
    return forwardForCode(fileSys, &QUFileSysRec::acquirePlatformPath, path, kind, platformPath);
}

void QUFileSysReleasePlatformPath(QUFileSys fileSys, QUPlatformPath platformPath) {
    forward(fileSys, &QUFileSysRec::releasePlatformPath, platformPath);
}

QUPathName QUFileSysAcquireFileSysPath(QUFileSys, QUPathName, QUFileSys) { return nullptr; }

const char* QUPlatformPathGetCstringPtr(QUPlatformPath) { return nullptr; }
