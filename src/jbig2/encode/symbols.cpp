/*
 * Decides which components become symbols and how each occurrence is drawn. One matcher compares
 * components of equal size with a list of candidates; the other takes classes built from
 * components of equal height and may refine one symbol from another. Both fill a SymbolPlan with
 * symbols and instances, and XOR the components they use out of the page. Components that no
 * symbol covers stay on the page for another coder. The plan keeps pointers to the components, so
 * these must outlive it and not move.
 */
#include "jbig2/encode/symbols.h"

#include <algorithm>

#include "jbig2/encode/classes.h"
#include "jbig2/encode/shapes.h"

namespace nimbrel::jbig2 {
namespace {

/// So many low components are a halftone, not text.
constexpr size_t halftoneCount = 20000;  // given
constexpr int32_t halftoneHeight = 8;    // given
/// These bound the number of pairs that are compared.
constexpr size_t largestBatch = 2000, mostCandidates = 500;
/// A match differs in less than this percentage of the black pixels, and a good one in less than that of the box.
constexpr int32_t matchTolerance = 20, goodMatchTolerance = 7;  // given

void JB2_Stripe_Encoder_Remove_Component(Bitmap& page, const JB2_Component& component) {
    page.combine(component.bitmap, component.left, component.top, Combination::Xor);
}

/// Takes the components that are like the first one in `key` off the front of a sorted list.
template <class Component>
std::span<Component> takeGroup(std::span<Component>& components, auto key) {
    // The list must not be empty, and it must be sorted so that equal keys are adjacent. The group
    // holds at least the first component, so the callers' loops always advance.
    const auto end =
        std::ranges::find_if(components, [&](const JB2_Component& other) { return key(other) != key(components[0]); });
    const std::span group(components.begin(), end);
    components = {end, components.end()};
    return group;
}

struct Candidate {
    const JB2_Component* model;
    std::optional<SymbolId> symbol;  ///< Made only once a second component matches.
};

// While candidate is null, distance is the bound that a match has to stay below.
struct Match {
    Candidate* candidate = nullptr;
    int32_t distance;
};

/// The closest candidate, the earliest among equals, if one is close enough.
Match closest(const JB2_Component& component, std::span<Candidate> candidates) {
    // The best distance so far is an exclusive bound. A component of 30 pixels starts at 6 and
    // accepts up to 5; after a match at 3 only 2 or less replaces it. Stopping at 0 keeps the
    // limit from going negative.
    Match best{.distance = std::max(component.pixels * matchTolerance / 100, 2)};
    for (Candidate& candidate : candidates) {
        if (const auto distance = JB2_Component_Match_Distance(component, *candidate.model, best.distance - 1))
            best = {&candidate, *distance};
        if (best.distance == 0) break;
    }
    return best;
}

bool isGoodMatch(const JB2_Component& component, const Match& match) {
    // Rounded to the nearest pixel: a box of 10 x 12 gives 8, so up to 7 pixels may differ. The
    // match must have a candidate.
    const int32_t tolerance = std::max((component.width() * component.height() * goodMatchTolerance + 50) / 100, 2);
    return match.distance < tolerance && component.holes() == match.candidate->model->holes();
}

// Makes the component a symbol and also its first instance, which needs no refinement because the
// symbol uses the component's own bitmap. The id is the position in its own list, together with
// whether that is the refined one.
SymbolId addSymbol(SymbolPlan& plan, const JB2_Component& component, std::optional<SymbolId> reference = {}) {
    Vector<JB2_Symbol>& symbols = reference ? plan.refined : plan.base;
    const SymbolId id{uint32_t(symbols.size()), reference.has_value()};
    symbols.push_back({&component.bitmap, reference});
    plan.instances.push_back({&component, id, false});
    return id;
}

void matchBatch(SymbolPlan& plan, Bitmap& page, std::span<JB2_Component> batch, std::optional<int32_t> lossyQuality) {
    Vector<SymbolId> symbolOf(batch.size(), page.memory());
    // A parent has to come before its members in this list, since its entry in symbolOf is read
    // when they are handled.
    for (const ClassMember& entry : JB2_Component_Group_Build_Classes(batch, page.memory())) {
        if (entry.degree == 0) {
            plan.done = false;
            continue;
        }
        JB2_Component& component = batch[entry.member];
        // This has to come before unifying, which changes the component's bitmap; removing the
        // changed one would leave stray pixels on the page.
        JB2_Stripe_Encoder_Remove_Component(page, component);
        if (entry.parent == entry.member) {
            symbolOf[entry.member] = addSymbol(plan, component);
            continue;
        }
        const SymbolId parent = symbolOf[entry.parent];
        const bool identical =
            entry.equalsParent ||
            (lossyQuality && JB2_Symbol_Unify_Component(plan.bitmapOf(parent), component, *lossyQuality));
        // A component of degree 1 that still differs is refined where it is drawn. One of higher
        // degree becomes a refined symbol, which later entries can use as their parent. Flips made
        // while unifying remain in the bitmap that is refined.
        if (identical || entry.degree == 1) {
            symbolOf[entry.member] = parent;
            plan.instances.push_back({&component, parent, !identical});
        } else {
            symbolOf[entry.member] = addSymbol(plan, component, parent);
        }
    }
}

}  // namespace

SymbolPlan JB2_Match_Dictionary(Bitmap& page, std::span<const JB2_Component> components, bool lossless) {
    SymbolPlan plan(page.memory());
    // Single components stay on the page without an instance, so the plan counts as done only when
    // there was nothing to match.
    plan.done = components.empty();
    Vector<Candidate> candidates(page.memory());
    while (!components.empty()) {
        candidates.clear();
        for (const JB2_Component& component :
             takeGroup(components, [](const JB2_Component& c) { return std::pair(c.height(), c.width()); })) {
            const Match match = closest(component, candidates);
            if (!match.candidate) {
                // Once the list is full, further components without a match are left on the page.
                if (candidates.size() < mostCandidates) candidates.push_back({&component});
                continue;
            }
            std::optional<SymbolId>& symbol = match.candidate->symbol;
            // The first match also adds the model's own instance. Of three equal components the
            // first only becomes a candidate, the second creates the symbol with two instances,
            // and the third adds another.
            if (!symbol) symbol = addSymbol(plan, *match.candidate->model);
            // Lossless coding refines even an exact match; otherwise only a match that isn't good
            // is refined.
            plan.instances.push_back({&component, *symbol, lossless || !isGoodMatch(component, match)});
        }
    }
    for (const JB2_Symbol_Instance& instance : plan.instances)
        JB2_Stripe_Encoder_Remove_Component(page, *instance.component);
    return plan;
}

SymbolPlan JB2_Match_Classes(Bitmap& page, std::span<JB2_Component> components, std::optional<int32_t> lossyQuality) {
    SymbolPlan plan(page.memory());
    while (!components.empty()) {
        const auto group = takeGroup(components, [](const JB2_Component& c) { return c.height(); });
        if (group.size() >= halftoneCount && group[0].height() <= halftoneHeight) {
            plan.done = false;
            continue;
        }
        // A group of 4500 is split into 2000, 2000 and 500. Components in different batches are
        // not compared, so equal ones may end up as separate symbols.
        for (size_t start = 0; start < group.size(); start += largestBatch)
            matchBatch(plan, page, group.subspan(start, std::min(largestBatch, group.size() - start)), lossyQuality);
    }
    return plan;
}

}  // namespace nimbrel::jbig2
