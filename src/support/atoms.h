// Atoms as the library uses them: the predefined ones, and the way between names and numbers.
#pragma once

#include <nimbrel/atoms.h>

#include <algorithm>
#include <atomic>
#include <optional>
#include <string_view>

namespace nimbrel {

/// The predefined atoms, whose numbers never change: atom::Contents, atom::Identity_H, atom::TStar.
namespace atom {
#define ATOM(number, identifier, name) inline constexpr QUAtom identifier = number;
#include "support/predefined_atoms.inc"
#undef ATOM
inline constexpr QUAtom predefinedCount = 1224;
}  // namespace atom

/// The atom of a name, which is registered when it is new.
QUAtom atomOf(std::string_view name);
std::optional<QUAtom> findAtom(std::string_view name);
/// An atom's name, zero-terminated and valid until shut-down; empty when there is no such atom.
std::string_view atomName(QUAtom atom);

/// Forgets every atom but the predefined ones.
void QUAtomFin();

/// Remembers the atom of one name until the library stops.
class CachedAtom {
public:
    QUAtom get(std::string_view name) {
        const uint64_t cached = value_.load(std::memory_order_relaxed);
        return cached >> 32 == epoch.load(std::memory_order_relaxed) ? QUAtom(cached) : refresh(name);
    }

    /// Changes at every shut-down.
    static std::atomic<uint32_t> epoch;

private:
    QUAtom refresh(std::string_view name);

    std::atomic<uint64_t> value_{0};
};

template <size_t Size>
struct AtomLiteral {
    constexpr AtomLiteral(const char (&name)[Size]) { std::copy_n(name, Size, text); }
    char text[Size];
};

/// The atom of a name that is not predefined: "Matte"_atom. Cheap to evaluate; never keep the result in a static.
template <AtomLiteral Name>
QUAtom operator""_atom() {
    static constinit CachedAtom cache;
    return cache.get({Name.text, sizeof Name.text - 1});
}

}  // namespace nimbrel
