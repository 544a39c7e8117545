// Colours as 16-bit components.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <span>

#include "raster/surfaces/samples.h"

namespace nimbrel {

/// The most components that a colour space may have.
constexpr int32_t maxColorComponents = 64;

/// The component value that stands for 1.0.
constexpr uint16_t fullComponent = 65535;

/// The value that stands for a lightness of 100 in a Lab colour.
constexpr uint16_t fullLightness = 65280;

/// A colour of some colour space: 64 components of 16 bits, all 0 until set.
///
/// A component v in 0..1 is held as v x 65535. Lab holds L / 100 x 65280, (a + 128) x 256 and (b + 128) x 256;
/// Indexed holds the index itself. Only colours of more than eight components allocate.
class QCColorValue {
public:
    static constexpr size_t inlineComponents = 8;

    QCColorValue() = default;
    QCColorValue(std::initializer_list<uint16_t> components) {
        size_t index = 0;
        for (uint16_t component : components) (*this)[index++] = component;
    }

    QCColorValue(const QCColorValue& other) : first_(other.first_), rest_(other.copyOfRest()) {}
    QCColorValue& operator=(const QCColorValue& other) {
        first_ = other.first_;
        rest_ = other.copyOfRest();
        return *this;
    }
    QCColorValue(QCColorValue&&) noexcept = default;
    QCColorValue& operator=(QCColorValue&&) noexcept = default;

    /// Component `index`, which must be below maxColorComponents.
    uint16_t operator[](size_t index) const {
        if (index < inlineComponents) return first_[index];
        return rest_ ? (*rest_)[index - inlineComponents] : uint16_t{0};
    }
    uint16_t& operator[](size_t index) {
        if (index < inlineComponents) return first_[index];
        if (!rest_) rest_ = std::make_unique<Rest>();
        return (*rest_)[index - inlineComponents];
    }

    /// The high byte of a component: what an 8-bit target stores.
    uint8_t byte(size_t index) const { return highByte((*this)[index]); }

    /// The first eight components side by side, which is all of any colour that can be painted.
    operator std::span<const uint16_t>() const { return first_; }
    const uint16_t* data() const { return first_.data(); }
    uint16_t* data() { return first_.data(); }

    friend bool operator==(const QCColorValue& a, const QCColorValue& b) {
        if (!a.rest_ && !b.rest_) return a.first_ == b.first_;
        for (size_t index = 0; index < maxColorComponents; ++index)
            if (a[index] != b[index]) return false;
        return true;
    }

private:
    using Rest = std::array<uint16_t, maxColorComponents - inlineComponents>;

    std::unique_ptr<Rest> copyOfRest() const { return rest_ ? std::make_unique<Rest>(*rest_) : nullptr; }

    std::array<uint16_t, inlineComponents> first_{};
    std::unique_ptr<Rest> rest_;
};

/// The transfer functions of a graphics state, sampled: one table for each component of the target.
using TransferTables = std::array<std::array<uint8_t, 256>, 4>;

/// Sends the first `components` components of a colour through their transfer tables.
inline void applyTransfer(const TransferTables& tables, int32_t components, QCColorValue& color) {
    const size_t count = std::min(static_cast<size_t>(components), tables.size());
    for (size_t index = 0; index < count; ++index) color[index] = widen(tables[index][color.byte(index)]);
}

/// The same for a row of pixels, which have at most four components.
inline void applyTransfer(const TransferTables& tables, int32_t components, std::span<uint8_t> row) {
    for (size_t component = 0; component < size_t(components); ++component)
        for (size_t index = component; index < row.size(); index += size_t(components))
            row[index] = tables[component][row[index]];
}

}  // namespace nimbrel
