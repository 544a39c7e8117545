// A path in a cabinet is an inner cabinet: the path itself, and its device-independent form for the text form.
#include <nimbrel/files.h>

#include "support/cabinets/cabinet.h"
#include "support/text/text.h"

using namespace nimbrel;

namespace {

struct PathNameBundle {
    QUFileSys fileSys;
    QUPathName path;
};

constexpr char bundleType[] = "PathNameBundle";

void putBundle(QUCab cab, const PathNameBundle& path) {
    Owned<PathNameBundle*, QUfree> bundle(static_cast<PathNameBundle*>(QUmalloc(sizeof path)));
    require(bundle != nullptr, error::OutOfMemory);
    *bundle = path;
    QUCabPutPointerRaw(cab, "Bundle", bundleType, bundle.get(), [](void* pointer, void*) { QUfree(pointer); });
    bundle.release();
}

std::optional<PathNameBundle> readBundle(QUCab cab) {
    if (!cab) return std::nullopt;
    if (const void* bundle = QUCabGetPointerRaw(cab, "Bundle", bundleType))
        return *static_cast<const PathNameBundle*>(bundle);
    const QUAtom name = QUCabGetAtom(cab, "FS", QUAtomNull);
    if (name == QUAtomNull) return std::nullopt;
    const QUFileSys fileSys = QUFileGetFileSysByName(name);
    const char* diPath = QUCabGetString(cab, "DI");
    return PathNameBundle{fileSys, fileSys && diPath ? QUFileSysPathFromDIPath(fileSys, diPath, nullptr) : nullptr};
}

}  // namespace

QUBool QUCabPutPathName(QUCab cab, const char* key, QUFileSys fileSys, QUPathName path) {
    return guarded([&] {
        CabPtr inner(QUCabNew());
        putBundle(inner.get(), {fileSys, path});
        if (char* diPath = QUFileSysDIPathFromPath(fileSys, path, nullptr)) QUCabPutString(inner.get(), "DI", diPath);
        const QUText name = QUTextNew();
        QUCabPutText(inner.get(), "DIText", name);
        QUFileSysGetNameFromPathAsQUText(fileSys, path, name);
        const QUFileSys system = fileSys ? fileSys : QUGetDefaultFileSys();
        if (system && system->getFileSysName) QUCabPutAtom(inner.get(), "FS", system->getFileSysName());

        const QUBool isNew = QUCabPutCab(cab, key, inner.get());
        inner.release();
        return isNew;
    });
}

int32_t QUCabGetPathNameCopy(QUCab cab, const char* key, QUFileSys* fileSys, QUPathName* path) {
    return guarded([&] {
        require(fileSys && path);
        const auto bundle = readBundle(QUCabGetCab(cab, key));
        if (!bundle) return -1;
        *fileSys = bundle->fileSys;
        *path = bundle->path;
        return 0;
    });
}

int32_t QUCabDetachPathName(QUCab cab, const char* key, QUFileSys* fileSys, QUPathName* path) {
    return guarded([&] {
        const int32_t result = QUCabGetPathNameCopy(cab, key, fileSys, path);
        if (const CabPtr inner{QUCabDetachCab(cab, key)}) QUTextDestroy(QUCabDetachText(inner.get(), "DIText"));
        return result;
    });
}
