#include "support/plugins/function_tables.h"

#include <algorithm>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "support/atoms.h"
#include "support/ownership.h"

struct HFTServerRec {
    QUAtom name;
    HFTServerFillProc fill;
    HFTServerDestroyProc destroy;
    void* clientData;
    uint32_t version;
    bool builtIn = false;
};

namespace nimbrel {
namespace {

constexpr std::string_view viewerTableName = "ZoroViru";
constexpr std::string_view otherViewerTableName = "PelandiView";
constexpr std::string_view signatureTableName = "ZezOzuZID";
constexpr uint32_t viewerServerVersion = 0x70000;
constexpr uint32_t defaultServerVersion = 0x10001;

constexpr std::pair<std::string_view, std::string_view> aliases[] = {
    {"PelandiSupport", "VariDadiver"},
    {"QUExtra", "RAZudid"},
    {"Qab", "Cos"},
    {"QDModel", "RURudoz"},
    {"QDSRead", "PDSRead"},
    {"QDSWrite", "PDSWrite"},
    {"QDSysFont", "PDSysFont"},
    {"PageQDEContent", "PagePDEContent"},
};

struct HFTReplacement {
    int32_t selector;
    QUProc previous, entry;
    QUExtension owner;
};

struct HFTHeader {
    HFTServer server;  ///< Null once the server is gone.
    std::vector<QUProc> entries;
    std::vector<HFTReplacement> replacements;

    bool hasSelector(int64_t selector) const { return selector >= 1 && selector < std::ssize(entries); }
};

/// The lock is held while a server's procedures run, and they call back in.
struct HFTRegistry {
    std::recursive_mutex lock;
    std::vector<std::unique_ptr<HFTServerRec>> servers;
    std::unordered_map<HFT, std::unique_ptr<HFTHeader>> tables;

    bool isRegistered(HFTServer server) const {
        return std::ranges::any_of(servers, [&](const auto& known) { return known.get() == server; });
    }

    HFTServer oldestHostServer() const {
        const auto found = std::ranges::find(servers, false, &HFTServerRec::builtIn);
        return found == servers.end() ? nullptr : found->get();
    }

    /// Null unless the table is valid.
    HFTHeader* headerOf(HFT table) const {
        const auto found = tables.find(table);
        return found != tables.end() && found->second->server ? found->second.get() : nullptr;
    }
};

template <class Body>
auto withRegistry(Body body) {
    return guarded([&] {
        auto& registry = immortal<HFTRegistry>();
        const std::lock_guard lock(registry.lock);
        return body(registry);
    });
}

QUAtom HFTMapAliasName(QUAtom name) {
    for (const auto& [alias, served] : aliases)
        if (alias == atomName(name)) return atomOf(served);
    return name;
}

HFT fetchHostTable(std::string_view name) {
    const auto atom = findAtom(name);
    return atom ? QUGetHFTByNameAndVersion(*atom, 1) : nullptr;
}

}  // namespace

QUProc hostEntry(HostTable which, uint32_t selector) {
    HFT table = fetchHostTable(which == HostTable::Viewer ? viewerTableName : signatureTableName);
    if (!table && which == HostTable::Viewer) table = fetchHostTable(otherViewerTableName);
    return withRegistry([&](HFTRegistry& registry) -> QUProc {
        // A host may also serve a plain array of its own, whose length we cannot know.
        const HFTHeader* header = registry.headerOf(table);
        return table && (!header || header->hasSelector(selector)) ? table[selector] : nullptr;
    });
}

void HFTServerSetVersion(HFTServer server, uint32_t version) { server->version = version; }

void markAsBuiltIn(HFTServer server) { server->builtIn = true; }

void destroyServersOfHosts() {
    withRegistry([](HFTRegistry& registry) {
        while (const HFTServer server = registry.oldestHostServer()) attempt([&] { HFTServerDestroy(server); });
    });
}

void HFTRegistryFree() {
    withRegistry([](HFTRegistry& registry) {
        while (!registry.servers.empty()) attempt([&] { HFTServerDestroy(registry.servers.back().get()); });
        registry.tables.clear();
    });
}

}  // namespace nimbrel

using namespace nimbrel;

HFT QUGetHFTByNameAndVersion(QUAtom name, uint32_t version) {
    return withRegistry([&](HFTRegistry& registry) -> HFT {
        const QUAtom served = HFTMapAliasName(name);
        for (size_t index = registry.servers.size(); index-- > 0;) {
            const HFTServer server = registry.servers[index].get();
            if (server->name == served)
                return server->fill ? server->fill(server, version, server->clientData) : nullptr;
        }
        return nullptr;
    });
}

HFTServer HFTServerNew(const char* name, HFTServerFillProc fill, HFTServerDestroyProc destroy, void* clientData) {
    return withRegistry([&](HFTRegistry& registry) {
        require(name);
        const bool isViewer = name == viewerTableName || name == otherViewerTableName;
        const HFTServerRec server{atomOf(name), fill, destroy, clientData,
                                  isViewer ? viewerServerVersion : defaultServerVersion};
        return registry.servers.emplace_back(std::make_unique<HFTServerRec>(server)).get();
    });
}

void HFTServerDestroy(HFTServer server) {
    withRegistry([&](HFTRegistry& registry) {
        if (!registry.isRegistered(server)) return;
        const ScopeExit unregister([&] {
            for (const auto& [table, header] : registry.tables)
                if (header->server == server) header->server = nullptr;
            std::erase_if(registry.servers, [&](const auto& known) { return known.get() == server; });
        });
        if (const auto destroy = std::exchange(server->destroy, nullptr)) destroy(server, server->clientData);
    });
}

HFT HFTNew(HFTServer server, uint32_t selectorCount) {
    return withRegistry([&](HFTRegistry& registry) {
        require(registry.isRegistered(server));
        auto header = std::make_unique<HFTHeader>(HFTHeader{server, std::vector<QUProc>(size_t(selectorCount) + 1)});
        const HFT table = header->entries.data();
        table[0] = reinterpret_cast<QUProc>(header.get());
        registry.tables.emplace(table, std::move(header));
        return table;
    });
}

HFT HFTNewEx(HFTServer server, const HFTDescriptor* descriptor) {
    return withRegistry([&](HFTRegistry&) {
        require(descriptor);
        const HFT table = HFTNew(server, descriptor->selectorCount);
        HFTServerSetVersion(server, descriptor->version);
        return table;
    });
}

void HFTDestroy(HFT table) {
    withRegistry([&](HFTRegistry& registry) {
        if (registry.headerOf(table)) registry.tables.erase(table);
    });
}

QUBool HFTIsValid(HFT table) {
    return withRegistry([&](HFTRegistry& registry) { return registry.headerOf(table) != nullptr; });
}

uint32_t HFTGetVersion(HFT table) {
    return withRegistry([&](HFTRegistry& registry) {
        const HFTHeader* header = registry.headerOf(table);
        return header ? header->server->version : 0;
    });
}

void HFTReplaceEntry(HFT table, int32_t selector, QUProc entry) { HFTReplaceEntryEx(table, selector, entry, nullptr); }

void HFTReplaceEntryEx(HFT table, int32_t selector, QUProc entry, QUExtension extension) {
    withRegistry([&](HFTRegistry& registry) {
        HFTHeader* header = registry.headerOf(table);
        require(header && header->hasSelector(selector), error::UnreplaceableSelector);
        header->replacements.push_back({selector, table[selector], entry, extension});
        table[selector] = entry;
    });
}

void HFTUnreplaceEntry(HFT table, int32_t selector, QUProc entry, QUExtension extension) {
    withRegistry([&](HFTRegistry& registry) {
        const HFTHeader* header = registry.headerOf(table);
        if (!header) return;
        for (const HFTReplacement& made : header->replacements)
            if (made.selector == selector && made.entry == entry && (!made.owner || made.owner == extension))
                table[selector] = made.previous;
    });
}

QUProc HFTGetReplacedEntry(HFT table, int32_t selector, QUProc entry) {
    return withRegistry([&](HFTRegistry& registry) -> QUProc {
        if (const HFTHeader* header = registry.headerOf(table))
            for (const HFTReplacement& made : header->replacements)
                if (made.selector == selector && made.entry == entry) return made.previous;
        return nullptr;
    });
}
