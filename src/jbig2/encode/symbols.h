// Choosing the symbols of a page, and where each is placed.
#pragma once

#include <optional>

#include "jbig2/encode/components.h"

namespace nimbrel::jbig2 {

/// Symbols are numbered through the base ones and then the refined ones. That is their number in the stream too.
struct SymbolId {
    uint32_t index;
    bool refined = false;
};

struct JB2_Symbol {
    const Bitmap* bitmap;
    /// The symbol that a refined one is coded against.
    std::optional<SymbolId> reference;
};

struct JB2_Symbol_Instance {
    const JB2_Component* component;
    SymbolId symbol;
    /// Whether the component is coded against the symbol, instead of being replaced by it.
    bool refine;
};

/// Both lists of symbols rise in height, and every symbol is used. They refer to the components.
struct SymbolPlan {
    explicit SymbolPlan(Memory memory) : base(memory), refined(memory), instances(memory) {}

    Vector<JB2_Symbol> base, refined;
    Vector<JB2_Symbol_Instance> instances;
    /// Whether the page's generic region can be left out as far as the components go.
    bool done = true;

    uint32_t symbolCount() const { return base.size() + refined.size(); }
    uint32_t numberOf(SymbolId id) const { return id.refined ? base.size() + id.index : id.index; }
    const Bitmap& bitmapOf(SymbolId id) const { return *(id.refined ? refined : base)[id.index].bitmap; }
};

// Both matchers take the components that they place out of the page.

/// Matches each component against the symbols made so far.
SymbolPlan JB2_Match_Dictionary(Bitmap& page, std::span<const JB2_Component> components, bool lossless);

/// Codes each class of similar components as a tree of refinements. With a quality, the coding is lossy and
/// components are first made like their symbols.
SymbolPlan JB2_Match_Classes(Bitmap& page, std::span<JB2_Component> components, std::optional<int32_t> lossyQuality);

}  // namespace nimbrel::jbig2
