// The bit layout of object handles.
//
//   bits 0-3    kind, or 15 for a reference whose kind is learnt by loading it
//   bit  4      indirect
//   bit  7      marks an integer as a file offset, which is written unsigned
//   bits 8-15   the high bits of a direct composite's table slot
//   bits 16-31  generation of the object, or of a direct composite's table slot; bit 31 is never valid
//   bits 32-63  the value of a direct scalar; otherwise
//   bits 32-55  the object number or the low bits of the table slot, and
//   bits 56-63  the document's slot in the table of open documents
#pragma once

#include <nimbrel/objects.h>

namespace nimbrel::handle {

constexpr uint32_t kindMask = 0x0F;
constexpr uint32_t referenceKind = 15;
constexpr uint32_t indirectBit = 0x10;
constexpr uint32_t offsetMark = 0x80;
constexpr uint32_t numberMask = 0xFFFFFF;
constexpr uint32_t maxGeneration = 0x7FFF;
constexpr uint32_t documentSlots = 256;

constexpr uint32_t kind(QabObj object) { return object.bits & kindMask; }
constexpr bool isIndirect(QabObj object) { return (object.bits & indirectBit) != 0; }
constexpr uint16_t generation(QabObj object) { return static_cast<uint16_t>(object.bits >> 16); }
constexpr uint32_t value(QabObj object) { return static_cast<uint32_t>(object.bits >> 32); }
constexpr uint32_t number(QabObj object) { return value(object) & numberMask; }
/// Of a direct composite.
constexpr uint32_t slot(QabObj object) { return number(object) | uint32_t(object.bits & 0xFF00) << 16; }
constexpr uint32_t documentSlot(QabObj object) { return static_cast<uint32_t>(object.bits >> 56); }

/// Null, or a number, boolean or name that lives in the handle.
constexpr bool isDirectScalar(QabObj object) { return (object.bits & (indirectBit | kindMask)) < QabString; }
constexpr bool isDirectComposite(QabObj object) { return !isIndirect(object) && !isDirectScalar(object); }

constexpr QabObj scalar(uint32_t kind, uint32_t value) { return {uint64_t{value} << 32 | kind}; }

constexpr QabObj direct(uint32_t documentSlot, uint32_t kind, uint32_t slot, uint16_t generation) {
    return {uint64_t{documentSlot} << 56 | uint64_t{slot & numberMask} << 32 | uint64_t{generation} << 16 |
            (slot >> 16 & 0xFF00) | kind};
}
static_assert(slot(direct(1, QabDict, 0x89ABCDEF, maxGeneration)) == 0x89ABCDEF);

constexpr QabObj indirect(uint32_t documentSlot, uint32_t kind, uint32_t number, uint16_t generation) {
    return direct(documentSlot, kind | indirectBit, number, generation);
}

}  // namespace nimbrel::handle
