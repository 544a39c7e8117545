// Numbers in the names that the library gives to what has none in its document.
#pragma once

#include <cstdint>

namespace nimbrel {

/// The lowest number that no other living thing of its kind has. Atoms are never freed, so the names that are free
/// again have to be used again.
class NameNumber {
public:
    enum Kind { Type3Font, Encoding, CMap, Kinds };
    explicit NameNumber(Kind kind);
    ~NameNumber();
    NameNumber(const NameNumber&) = delete;
    NameNumber& operator=(const NameNumber&) = delete;

    uint32_t value() const { return value_; }

private:
    const Kind kind_;
    uint32_t value_;
};

}  // namespace nimbrel
