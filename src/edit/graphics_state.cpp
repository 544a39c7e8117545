/*
 * Shares equal graphics states as one immutable record and converts them to and from the
 * fixed-point form that hosts see. QDEGStateIntern finds a record by the raw bytes of a state or
 * makes one; the record holds references to the objects it names and leaves the table with its
 * last user. takeStateFromHost compares what a host gives with what recordForHost shows of the
 * current state, so that lengths finer than fixed point survive a round trip.
 */
#include "edit/graphics_state.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <mutex>
#include <string_view>
#include <type_traits>
#include <unordered_map>

#include "edit/resources/colour_space.h"
#include "edit/resources/ext_gstate.h"
#include "geometry/public_types.h"
#include "support/atoms.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

// A gap between fields would hold arbitrary bytes, and equal states would miss each other in the
// table. The trait does not accept doubles, so for GState the sizes are summed; a new field has to
// join the sum.
static_assert(std::has_unique_object_representations_v<QDEColorSpec> &&
                  sizeof(GState) == 2 * sizeof(QDEColorSpec) + sizeof(Dash) + 2 * sizeof(double) + 6 * sizeof(int32_t),
              "equal states have equal bytes");

std::string_view bytesOf(const GState& state) { return {reinterpret_cast<const char*>(&state), sizeof state}; }

double toDouble(QUFixed value) { return double(value) / QUFixedOne; }

/// A state, with a reference to each object that it names.
struct HeldState {
    explicit HeldState(const GState& state) : state(state) {
        for (const QDEObject object : objects())
            if (object) object->acquire();
    }
    ~HeldState() {
        for (const QDEObject object : objects()) QDEObjectRec::release(object);
    }
    HeldState(const HeldState&) = delete;
    HeldState& operator=(const HeldState&) = delete;

    const GState state;

private:
    // A new handle in GState has to be listed here, or the record would not keep its object alive.
    std::array<QDEObject, 7> objects() const {
        const auto& [fillSpace, fill] = state.fillColor;
        const auto& [strokeSpace, stroke] = state.strokeColor;
        return {state.extGState, fillSpace,      fill.pattern,        fill.deviceNColors,
                strokeSpace,     stroke.pattern, stroke.deviceNColors};
    }
};

/// Finds states by their bytes, and forgets each with its last user.
class QDEGStateTable {
public:
    GStatePtr intern(const GState& state) {
        std::shared_ptr<const HeldState> held;  // If there is no memory for its entry, it goes after the lock.
        const std::scoped_lock lock(lock_);
        const auto found = states_.find(bytesOf(state));
        if (found != states_.end()) {
            if (GStatePtr shared = found->second.lock()) return shared;
            // Its last user is just going, on another thread.
            states_.erase(found);
        }
        // The deleter forgets before it deletes, because the table's key points into the record.
        // If reset finds no memory for its count, it calls the deleter at once, with the lock
        // still held.
        held.reset(new HeldState(state), [this](const HeldState* last) {
            forget(last->state);
            delete last;
        });
        // Points at the state but owns the whole HeldState. The key below is taken from this
        // record and not from the argument, which may be a caller's local.
        GStatePtr shared(held, &held->state);
        states_.emplace(bytesOf(*shared), shared);
        return shared;
    }

private:
    // Compares addresses, not just bytes: if intern has replaced the entry of dying record A by an
    // equal B, A's deleter finds B here and must leave it.
    void forget(const GState& state) {
        const std::scoped_lock lock(lock_);
        const auto found = states_.find(bytesOf(state));
        // An equal state may have taken its place already.
        if (found != states_.end() && found->first.data() == bytesOf(state).data()) states_.erase(found);
    }

    /// Taken twice where a state that there is no memory to share is forgotten at once.
    std::recursive_mutex lock_;
    std::unordered_map<std::string_view, std::weak_ptr<const GState>> states_;
};

}  // namespace

double contentLength(double value) {
    constexpr double tolerance = 0.01, unit = 1.0 / QUFixedOne, farthest = 1e20;
    value = std::clamp(value, -farthest, farthest);  // The boxes that it widens stay finite.
    const double rounded = toDouble(QUDoubleToFixedClamped(value));
    return std::abs(value - rounded) > std::min(tolerance * std::abs(value), unit) ? value : rounded;
}

GStatePtr QDEGStateIntern(const GState& state) { return immortal<QDEGStateTable>().intern(state); }

GState initialGState(QDEObject gray) { return {.fillColor = {.space = gray}, .strokeColor = {.space = gray}}; }

GStatePtr defaultGState() {
    // Has to live until the state is interned, since GState itself takes no references.
    const auto gray = QDEColorSpaceFromFamily(atom::DeviceGray);
    GState state = initialGState(gray.get());
    state.setFlags = QDEFillColorSet | QDEFillSpaceSet | QDEStrokeColorSet | QDEStrokeSpaceSet;
    return QDEGStateIntern(state);
}

QDEGraphicState recordForHost(const GStatePtr& state) {
    if (!state) return {};
    QDEGraphicState record{.setFlags = state->setFlags,
                           .fillColor = state->fillColor,
                           .strokeColor = state->strokeColor,
                           .dash = {QUDoubleToFixedClamped(state->dash.phase), int32_t(state->dash.count)},
                           .lineWidth = QUDoubleToFixedClamped(state->lineWidth),
                           .miterLimit = state->miterLimit,
                           .flatness = state->flatness,
                           .lineCap = state->lineCap,
                           .lineJoin = state->lineJoin,
                           .renderIntent = state->renderIntent,
                           .extGState = state->extGState};
    std::ranges::transform(state->dash.lengths, record.dash.lengths, QUDoubleToFixedClamped);
    return record;
}

// `size` limits the comparison alone: once a difference shows, all of `given` is read. A negative
// size counts as 0, and then an existing state stays as it is.
void takeStateFromHost(GStatePtr& current, const QDEGraphicState& given, int32_t size) {
    const QDEGraphicState before = recordForHost(current);
    const size_t compared = std::clamp<int64_t>(size, 0, sizeof given);
    if (current && std::memcmp(&before, &given, compared) == 0) return;

    GState state{.fillColor = given.fillColor,
                 .strokeColor = given.strokeColor,
                 .dash = {toDouble(given.dash.phase), given.dash.count},
                 .lineWidth = toDouble(given.lineWidth),
                 .extGState = given.extGState,
                 .setFlags = given.setFlags,
                 .miterLimit = given.miterLimit,
                 .flatness = given.flatness,
                 .lineCap = given.lineCap,
                 .lineJoin = given.lineJoin,
                 .renderIntent = given.renderIntent};
    std::ranges::transform(given.dash.lengths, state.dash.lengths.begin(), toDouble);
    // What the host has left as it was may be more than it has seen.
    if (current && given.lineWidth == before.lineWidth) state.lineWidth = current->lineWidth;
    // The dash is kept or replaced as a whole, so one changed length brings the phase and the
    // other lengths back in fixed point.
    if (current && std::memcmp(&given.dash, &before.dash, sizeof before.dash) == 0) state.dash = current->dash;

    // Checked before interning, which takes a reference through each handle, and before `current`
    // changes.
    checkedOrNull<QDEExtGStateRec>(state.extGState);
    for (const QDEColorSpec* color : {&state.fillColor, &state.strokeColor}) {
        checkedOrNull<QDEColorSpaceRec>(color->space);
        checkedOrNull<QDEPatternRec>(color->value.pattern);
        checkedOrNull<QDEDeviceNColorsRec>(color->value.deviceNColors);
    }
    current = QDEGStateIntern(state);
}

// The span points into the colour or its DeviceN record and must not outlive them.
std::span<const QUFixed> componentsOf(const QDEColorSpec& color) {
    if (const auto* many = as<QDEDeviceNColorsRec>(color.value.deviceNColors)) return many->values;
    return color.value.components;
}

}  // namespace nimbrel
