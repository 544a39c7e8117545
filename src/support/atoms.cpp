#include "support/atoms.h"

#include <array>
#include <deque>
#include <mutex>
#include <string>
#include <unordered_map>

#include "support/brief_lock.h"
#include "support/call_bounds.h"
#include "support/error.h"
#include "support/format_tokens.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

constexpr std::string_view predefinedNames[] = {
#define ATOM(number, identifier, name) name,
#include "support/predefined_atoms.inc"
#undef ATOM
};
static_assert(std::size(predefinedNames) == atom::predefinedCount);

struct QUAtomTable {
    std::mutex lock;
    std::deque<std::string> addedNames;  // A deque never moves its elements, so views of them stay valid.
    std::unordered_map<std::string_view, QUAtom> numbers;

    QUAtomTable() {
        numbers.reserve(2 * atom::predefinedCount);
        for (QUAtom number = 0; number < atom::predefinedCount; ++number) numbers[predefinedNames[number]] = number;
    }
};

QUAtomTable& table() { return immortal<QUAtomTable>(); }

/// The names that this thread has met lately, which it finds again without the table's lock.
class RecentAtoms {
public:
    /// Looks in the table with `find` if it must.
    template <class Find>
    std::optional<QUAtom> get(std::string_view name, Find find) {
        const uint32_t epoch = CachedAtom::epoch.load(std::memory_order_relaxed);
        Entry& entry = entries_[std::hash<std::string_view>()(name) % entries_.size()];
        if (entry.epoch == epoch && entry.name == name) return entry.number;
        const BriefLock lock(table().lock);
        const auto found = find(table());
        if (found == table().numbers.end()) return std::nullopt;
        entry = {found->first, found->second, CachedAtom::epoch};
        return found->second;
    }

private:
    struct Entry {
        std::string_view name;  ///< The table's own, which lasts as long as the epoch.
        QUAtom number = 0;
        uint32_t epoch = 0;  ///< 0 in an unused entry.
    };
    std::array<Entry, 256> entries_{};
};

constinit thread_local RecentAtoms recentAtoms;

std::optional<std::string_view> findName(QUAtom number) {
    if (number == QUAtomNull) return "";
    if (number < atom::predefinedCount) return predefinedNames[number];
    const std::lock_guard lock(table().lock);
    const size_t index = number - atom::predefinedCount;
    if (index >= table().addedNames.size()) return std::nullopt;
    return table().addedNames[index];
}

}  // namespace

std::atomic<uint32_t> CachedAtom::epoch{1};

QUAtom CachedAtom::refresh(std::string_view name) {
    const QUAtom number = atomOf(name);
    value_.store(uint64_t(epoch) << 32 | number, std::memory_order_relaxed);
    return number;
}

QUAtom atomOf(std::string_view name) {
    return *recentAtoms.get(name, [name](QUAtomTable& atoms) {
        if (const auto found = atoms.numbers.find(name); found != atoms.numbers.end()) return found;
        // It stays until the library stops, so it weighs more than what is given back after the call.
        constexpr int64_t weight = 16, bytesOfEntry = 100;
        countMemory(weight * (bytesOfEntry + std::ssize(name)));
        const QUAtom number = atom::predefinedCount + atoms.addedNames.size();
        return atoms.numbers.emplace(atoms.addedNames.emplace_back(name), number).first;
    });
}

std::optional<QUAtom> findAtom(std::string_view name) {
    return recentAtoms.get(name, [name](QUAtomTable& atoms) { return atoms.numbers.find(name); });
}

std::string_view atomName(QUAtom atom) { return findName(atom).value_or(""); }

void QUAtomFin() {
    QUAtomTable& atoms = table();
    const std::lock_guard lock(atoms.lock);
    ++CachedAtom::epoch;
    for (const std::string& name : atoms.addedNames) atoms.numbers.erase(name);
    atoms.addedNames.clear();
}

}  // namespace nimbrel

using namespace nimbrel;

QUAtom QUAtomFromString(const char* name) {
    return name ? guarded([&] { return atomOf(name); }) : QUAtomNull;
}

QUBool QUAtomExistsForString(const char* name, QUAtom* atom) {
    const std::optional<QUAtom> found = name ? findAtom(name) : QUAtomNull;
    if (found && atom) *atom = *found;
    return found.has_value();
}

const char* QUAtomGetString(QUAtom atom) {
    const auto name = findName(atom);
    return name ? name->data() : nullptr;
}
