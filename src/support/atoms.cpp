#include "support/atoms.h"

#include <deque>
#include <mutex>
#include <string>
#include <unordered_map>

#include "support/error.h"
#include "support/format_tokens.h"
#include "support/ownership.h"
#include "support/work_budget.h"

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
    QUAtomTable& atoms = table();
    const std::lock_guard lock(atoms.lock);
    if (const auto found = atoms.numbers.find(name); found != atoms.numbers.end()) return found->second;
    countWork(cost::atom + std::ssize(name) * cost::atomByte);
    const QUAtom number = atom::predefinedCount + atoms.addedNames.size();
    atoms.numbers.emplace(atoms.addedNames.emplace_back(name), number);
    return number;
}

std::optional<QUAtom> findAtom(std::string_view name) {
    QUAtomTable& atoms = table();
    const std::lock_guard lock(atoms.lock);
    const auto found = atoms.numbers.find(name);
    return found == atoms.numbers.end() ? std::nullopt : std::optional(found->second);
}

std::string_view atomName(QUAtom atom) { return findName(atom).value_or(""); }

void QUAtomFin() {
    QUAtomTable& atoms = table();
    const std::lock_guard lock(atoms.lock);
    for (const std::string& name : atoms.addedNames) atoms.numbers.erase(name);
    atoms.addedNames.clear();
    ++CachedAtom::epoch;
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
