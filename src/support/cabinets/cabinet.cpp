// Cabinets: their life, and putting, getting and detaching values.
#include "support/cabinets/cabinet.h"

#include <nimbrel/text.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "support/ascii.h"
#include "support/atoms.h"
#include "support/live_set.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

/// Counts the cabinets that hold each pointer.
class PointerTable {
public:
    void acquire(void* pointer, QUCabPointerDestroyProc destroy) {
        const std::lock_guard lock(lock_);
        ++entries_.try_emplace(pointer, Entry{pointer, destroy}).first->second.references;
    }

    void release(void* pointer) {
        Entry last = dropReference(pointer, /*givenUp=*/false);
        if (last.references == 0 && !last.givenUp && last.destroy) attempt([&] { last.destroy(pointer, &last); });
    }

    /// The pointer has an owner outside the cabinets from now on.
    void giveUp(void* pointer) { dropReference(pointer, /*givenUp=*/true); }

    QUCabPointerDestroyProc destroyProcOf(void* pointer) {
        const std::lock_guard lock(lock_);
        return entries_.at(pointer).destroy;
    }

    void clear() {
        const std::lock_guard lock(lock_);
        entries_.clear();
    }

private:
    struct Entry {
        void* pointer;
        QUCabPointerDestroyProc destroy;
        uint32_t references = 0;
        bool givenUp = false;
    };

    Entry dropReference(void* pointer, bool givenUp) {
        const std::lock_guard lock(lock_);
        Entry& entry = entries_.at(pointer);
        --entry.references;
        entry.givenUp |= givenUp;
        const Entry result = entry;
        if (result.references == 0) entries_.erase(pointer);
        return result;
    }

    std::mutex lock_;
    std::unordered_map<void*, Entry> entries_;
};

LiveSet<QUCabRec>& liveCabinets() { return immortal<LiveSet<QUCabRec>>(); }
PointerTable& pointers() { return immortal<PointerTable>(); }

/// Frees what a value owns. A cabinet is only set free.
void QUCabReleaseValue(CabValue value) {
    if (const auto* pointer = std::get_if<QUCabPointer>(&value)) pointers().release(pointer->pointer);
    if (const auto* inner = std::get_if<QUCabCabinet>(&value)) (*inner)->parent = nullptr;
}

/// Leaves what a value owns to the host.
void giveUp(CabValue value) {
    if (auto* string = std::get_if<QUCabString>(&value)) string->release();
    if (auto* binary = std::get_if<QUCabBinary>(&value)) binary->data.release();
    if (const auto* pointer = std::get_if<QUCabPointer>(&value)) pointers().giveUp(pointer->pointer);
    if (const auto* inner = std::get_if<QUCabCabinet>(&value)) (*inner)->parent = nullptr;
}

template <size_t Kind>
auto* find(QUCab cab, const char* key) {
    const QUCabRec& record = liveCabinet(cab);
    return std::get_if<Kind>(key ? record.find(key) : nullptr);
}

template <size_t Kind, class T>
T get(QUCab cab, const char* key, T fallback) {
    return guarded([&] {
        const auto* value = find<Kind>(cab, key);
        return value ? *value : fallback;
    });
}

/// The slot of a key, which is a null if the key is new, and whether it is.
std::pair<CabValue&, bool> slotFor(QUCabRec& cab, const char* key) {
    const QUAtom name = key ? atomOf(key) : atomOf(std::to_string(cab.nextKey++));
    const auto [entry, isNew] = cab.entries.try_emplace(atomName(name), std::monostate());
    return {entry->second, isNew};
}

/// The value is made only once nothing can fail any more, so that a refused block stays the host's.
template <size_t Kind, class Make>
QUBool putMade(QUCab cab, const char* key, Make make) {
    return guarded([&] {
        const auto [slot, isNew] = slotFor(liveCabinet(cab), key);
        QUCabReleaseValue(std::exchange(slot, CabValue(std::in_place_index<Kind>, make())));
        return isNew;
    });
}

template <size_t Kind, class T>
QUBool put(QUCab cab, const char* key, T value) {
    return putMade<Kind>(cab, key, [&] { return value; });
}

template <class T>
T* detachIfFound(QUCab cab, const char* key, const T* value) {
    if (value) QUCabRemove(cab, key);
    return const_cast<T*>(value);
}

bool holds(QUCab outer, QUCab cab) {
    while (cab && cab != outer) cab = cab->parent;
    return cab != nullptr;
}

void putListed(QUCab cab, const QUCabEntry& entry) {
    const auto* string = static_cast<const char*>(entry.pointer);
    switch (entry.kind) {
        case QUCabBool: QUCabPutBool(cab, entry.key, entry.number); break;
        case QUCabInt: QUCabPutInt(cab, entry.key, entry.number); break;
        case QUCabUns: QUCabPutUns(cab, entry.key, entry.number); break;
        case QUCabAtom: QUCabPutAtom(cab, entry.key, entry.number); break;
        case QUCabDouble: QUCabPutDouble(cab, entry.key, entry.real); break;
        case QUCabString: QUCabPutString(cab, entry.key, copyForHost(string ? string : "")); break;
        case QUCabText: QUCabPutText(cab, entry.key, QUTextFromScriptText(string, entry.number)); break;
        case QUCabBinary: QUCabPutBinary(cab, entry.key, entry.pointer, entry.number); break;
        case QUCabCabinet: QUCabPutCab(cab, entry.key, static_cast<QUCab>(entry.pointer)); break;
        case QUCabNull: QUCabPutNull(cab, entry.key); break;
    }
}

}  // namespace

QUCabRec& liveCabinet(QUCab cab) {
    require(liveCabinets().contains(cab));
    return *cab;
}

void QUCabRegistryFin() {
    liveCabinets().clear();
    pointers().clear();
}

}  // namespace nimbrel

using namespace nimbrel;

std::vector<std::string_view> QUCabRec::keysInWalkOrder() const {
    std::vector<std::string_view> keys;
    for (const auto& entry : entries) keys.push_back(entry.first);
    std::ranges::stable_partition(keys, allDigits);
    return keys;
}

QUCab QUCabNew() {
    return guarded([] { return liveCabinets().add(std::make_unique<QUCabRec>()); });
}

QUCab QUCabFromEntryList(const QUCabEntry* list) {
    return guarded([&] {
        CabPtr cab(QUCabNew());
        for (; list && list->key; ++list) putListed(cab.get(), *list);
        return cab.release();
    });
}

void QUCabDestroy(QUCab cab) {
    guarded([&] {
        require(!liveCabinet(cab).parent);
        QUCabMakeEmpty(cab);
        liveCabinets().take(cab);
    });
}

void QUCabMakeEmpty(QUCab cab) {
    guarded([&] {
        liveCabinet(cab).nextKey = 0;
        for (auto& [key, value] : std::exchange(cab->entries, {})) {
            const CabPtr inner(value.index() == QUCabCabinet ? std::get<QUCabCabinet>(value) : nullptr);
            QUCabReleaseValue(std::move(value));
        }
    });
}

uint32_t QUCabNumEntries(QUCab cab) {
    return guarded([&] {
        require(cab);
        return liveCabinets().contains(cab) ? uint32_t(cab->entries.size()) : 0;
    });
}

QUBool QUCabKnown(QUCab cab, const char* key) { return QUCabNumEntries(cab) != 0 && key && cab->find(key); }

int32_t QUCabGetType(QUCab cab, const char* key) {
    return guarded([&] {
        const QUCabRec& record = liveCabinet(cab);
        const CabValue* value = key ? record.find(key) : nullptr;
        return value ? int32_t(value->index()) : int32_t(QUCabNoKind);
    });
}

QUBool QUCabEnum(QUCab cab, QUCabEnumProc procedure, void* clientData) {
    return guarded([&] {
        require(procedure != nullptr);
        // The procedure may change the cabinet, so each key is looked up afresh.
        return std::ranges::all_of(liveCabinet(cab).keysInWalkOrder(), [&](std::string_view key) {
            const int32_t kind = QUCabGetType(cab, key.data());
            return kind == QUCabNoKind || procedure(cab, key.data(), int16_t(kind), clientData);
        });
    });
}

void QUCabRemove(QUCab cab, const char* key) {
    if (!key || !liveCabinets().contains(cab)) return;
    if (auto entry = cab->entries.extract(key)) giveUp(std::move(entry.mapped()));
}

QUBool QUCabGetBool(QUCab cab, const char* key, QUBool fallback) { return get<QUCabBool>(cab, key, fallback); }
QUBool QUCabPutBool(QUCab cab, const char* key, QUBool value) { return put<QUCabBool>(cab, key, value); }
int32_t QUCabGetInt(QUCab cab, const char* key, int32_t fallback) { return get<QUCabInt>(cab, key, fallback); }
QUBool QUCabPutInt(QUCab cab, const char* key, int32_t value) { return put<QUCabInt>(cab, key, value); }
uint32_t QUCabGetUns(QUCab cab, const char* key, uint32_t fallback) { return get<QUCabUns>(cab, key, fallback); }
QUBool QUCabPutUns(QUCab cab, const char* key, uint32_t value) { return put<QUCabUns>(cab, key, value); }
QUAtom QUCabGetAtom(QUCab cab, const char* key, QUAtom fallback) { return get<QUCabAtom>(cab, key, fallback); }
QUBool QUCabPutAtom(QUCab cab, const char* key, QUAtom value) { return put<QUCabAtom>(cab, key, value); }
double QUCabGetDouble(QUCab cab, const char* key, double fallback) { return get<QUCabDouble>(cab, key, fallback); }
QUBool QUCabPutDouble(QUCab cab, const char* key, double value) { return put<QUCabDouble>(cab, key, value); }
QUBool QUCabPutNull(QUCab cab, const char* key) { return put<QUCabNull>(cab, key, std::monostate()); }

const char* QUCabGetString(QUCab cab, const char* key) {
    return guarded([&] {
        const auto* string = find<QUCabString>(cab, key);
        return string ? string->get() : nullptr;
    });
}

char* QUCabGetStringCopy(QUCab cab, const char* key) {
    return guarded([&] {
        const char* string = QUCabGetString(cab, key);
        return string ? copyForHost(string) : nullptr;
    });
}

char* QUCabDetachString(QUCab cab, const char* key) { return detachIfFound(cab, key, QUCabGetString(cab, key)); }

QUBool QUCabPutString(QUCab cab, const char* key, char* string) {
    return guarded([&] {
        require(string);
        return QUCabGetString(cab, key) != string && put<QUCabString>(cab, key, string);
    });
}

const void* QUCabGetBinary(QUCab cab, const char* key, uint32_t* length) {
    return guarded([&] {
        const CabBinary* binary = find<QUCabBinary>(cab, key);
        if (binary && length) *length = binary->length;
        return binary ? binary->data.get() : nullptr;
    });
}

void* QUCabGetBinaryCopy(QUCab cab, const char* key, uint32_t* length) {
    return guarded([&] {
        const CabBinary* binary = find<QUCabBinary>(cab, key);
        if (length) *length = binary ? binary->length : 0;
        return binary ? copyForHost(binary->bytes()) : nullptr;
    });
}

void* QUCabDetachBinary(QUCab cab, const char* key, uint32_t* length) {
    return detachIfFound(cab, key, QUCabGetBinary(cab, key, length));
}

QUBool QUCabPutBinary(QUCab cab, const char* key, void* data, uint32_t length) {
    return guarded([&] {
        require(data || length == 0);
        // A block that is put over itself only changes its length.
        const bool same = data && QUCabGetBinary(cab, key, nullptr) == data;
        if (same) QUCabRemove(cab, key);
        const auto make = [&] { return CabBinary{Owned<char*, QUfree>(static_cast<char*>(data)), length}; };
        return putMade<QUCabBinary>(cab, key, make) && !same;
    });
}

QUText QUCabGetText(QUCab cab, const char* key) { return get<QUCabText>(cab, key, QUText()); }
QUText QUCabDetachText(QUCab cab, const char* key) { return detachIfFound(cab, key, QUCabGetText(cab, key)); }
QUBool QUCabPutText(QUCab cab, const char* key, QUText text) { return put<QUCabText>(cab, key, text); }

QUCab QUCabGetCab(QUCab cab, const char* key) { return get<QUCabCabinet>(cab, key, QUCab()); }
QUCab QUCabDetachCab(QUCab cab, const char* key) { return detachIfFound(cab, key, QUCabGetCab(cab, key)); }

QUBool QUCabPutCab(QUCab cab, const char* key, QUCab inner) {
    return guarded([&]() -> QUBool {
        if (QUCabGetCab(cab, key) == &liveCabinet(inner)) return false;
        require(!inner->parent && !holds(inner, cab));
        const QUBool isNew = put<QUCabCabinet>(cab, key, inner);
        inner->parent = cab;
        return isNew;
    });
}

void* QUCabGetPointerRaw(QUCab cab, const char* key, const char* type) {
    const CabPointer stored = get<QUCabPointer>(cab, key, CabPointer());
    return stored.type && type && std::strcmp(stored.type, type) == 0 ? stored.pointer : nullptr;
}

void* QUCabDetachPointerRaw(QUCab cab, const char* key, const char* type, void*) {
    return detachIfFound(cab, key, QUCabGetPointerRaw(cab, key, type));
}

QUBool QUCabPutPointerRaw(QUCab cab, const char* key, const char* type, void* pointer,
                          QUCabPointerDestroyProc destroy) {
    return putMade<QUCabPointer>(cab, key, [&] {
        pointers().acquire(pointer, destroy);
        return CabPointer{type, pointer};
    });
}

const char* QUCabGetPointerType(QUCab cab, const char* key) { return get<QUCabPointer>(cab, key, CabPointer()).type; }

QUCabPointerDestroyProc QUCabGetPointerDestroyProc(QUCab cab, const char* key) {
    return guarded([&] {
        const CabPointer* stored = find<QUCabPointer>(cab, key);
        return stored ? pointers().destroyProcOf(stored->pointer) : nullptr;
    });
}

void QUCabDestroyEmpties(QUCab, QUBool) {}
void QUCabRename(QUCab, const char*, const char*) {}
