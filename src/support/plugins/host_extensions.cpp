// What the host's viewer table tells about the host: its name and its extensions.
#include <nimbrel/files.h>

#include <optional>

#include "platform/system.h"
#include "support/atoms.h"
#include "support/memory.h"
#include "support/ownership.h"
#include "support/plugins/function_tables.h"

using namespace nimbrel;

namespace {

enum ViewerSlot { ProductName = 9, ExtensionCount = 375, AcquireExtension = 376, ReleaseExtension = 377 };

/// The leading fields of the host's record.
struct ExtensionRecord {
    QUAtom registeredName;
    QUBool loaded;
    QUPathName path;
};

struct Extension {
    QUAtom registeredName;
    std::string fileName;
};

/// Returns the first loaded extension that `isWanted` accepts.
std::optional<Extension> findExtension(auto isWanted) {
    const auto count = hostProcedure<uint16_t()>(HostTable::Viewer, ExtensionCount);
    const auto acquire = hostProcedure<ExtensionRecord*(uint16_t)>(HostTable::Viewer, AcquireExtension);
    const auto release = hostProcedure<void(ExtensionRecord*)>(HostTable::Viewer, ReleaseExtension);
    if (!count || !acquire || !release) return std::nullopt;

    for (uint16_t index = 0, total = count(); index < total; ++index) {
        ExtensionRecord* record = acquire(index);
        if (!record) continue;
        const ScopeExit giveBack([&] { release(record); });
        if (!record->loaded) continue;
        const Owned<char*, QUfree> fileName(QUFileSysDisplayStringFromPath(QUGetDefaultFileSys(), record->path));
        if (!fileName) continue;
        const QUExtension module = loadedModule(fileName.get());
        if (isWanted(module)) return Extension{record->registeredName, fileName.get()};
    }
    return std::nullopt;
}

std::optional<Extension> describe(QUExtension extension) {
    return findExtension([&](QUExtension module) { return module == extension; });
}

}  // namespace

void* QUGetConfiguration(QUAtom selector) {
    return guarded([&]() -> void* {
        if (atomName(selector) == "CanEdit") return reinterpret_cast<void*>(1);
        if (atomName(selector) != "Product") return nullptr;
        static thread_local char product[200];
        const auto hostName = hostProcedure<QUAtom()>(HostTable::Viewer, ProductName);
        copyToBuffer(hostName ? atomName(hostName()) : "Nimbrel Library", product, sizeof product);
        return product;
    });
}

int32_t QUEnumExtensions(QUExtensionEnumProc procedure, void* clientData) {
    if (procedure) guarded([&] { findExtension([&](QUExtension module) { return !procedure(module, clientData); }); });
    return 0;
}

int32_t QUExtensionGetFileName(QUExtension extension, char* buffer, int32_t size) {
    return guarded([&] {
        const auto found = describe(extension);
        if (!found) return 0;
        if (std::ssize(found->fileName) < size) copyToBuffer(found->fileName, buffer, size);
        return int32_t(found->fileName.size());
    });
}

QUAtom QUExtensionGetRegisteredName(QUExtension extension) {
    return guarded([&] { return describe(extension).value_or(Extension{}).registeredName; });
}
