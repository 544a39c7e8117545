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
#include "support/atoms.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

static_assert(std::has_unique_object_representations_v<QDEGraphicState>, "equal states have equal bytes");

std::string_view bytesOf(const QDEGraphicState& state) { return {reinterpret_cast<const char*>(&state), sizeof state}; }

/// A state, with a reference to each object that it names.
struct HeldState {
    explicit HeldState(const QDEGraphicState& state) : state(state) {
        for (const QDEObject object : objects())
            if (object) object->acquire();
    }
    ~HeldState() {
        for (const QDEObject object : objects()) QDEObjectRec::release(object);
    }
    HeldState(const HeldState&) = delete;
    HeldState& operator=(const HeldState&) = delete;

    const QDEGraphicState state;

private:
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
    GStatePtr intern(const QDEGraphicState& state) {
        std::shared_ptr<const HeldState> held;  // If there is no memory for its entry, it goes after the lock.
        const std::scoped_lock lock(lock_);
        const auto found = states_.find(bytesOf(state));
        if (found != states_.end()) {
            if (GStatePtr shared = found->second.lock()) return shared;
            // Its last user is just going, on another thread.
            states_.erase(found);
        }
        held.reset(new HeldState(state), [this](const HeldState* last) {
            forget(last->state);
            delete last;
        });
        GStatePtr shared(held, &held->state);
        states_.emplace(bytesOf(*shared), shared);
        return shared;
    }

private:
    void forget(const QDEGraphicState& state) {
        const std::scoped_lock lock(lock_);
        const auto found = states_.find(bytesOf(state));
        // An equal state may have taken its place already.
        if (found != states_.end() && found->first.data() == bytesOf(state).data()) states_.erase(found);
    }

    /// Taken twice where a state that there is no memory to share is forgotten at once.
    std::recursive_mutex lock_;
    std::unordered_map<std::string_view, std::weak_ptr<const QDEGraphicState>> states_;
};

}  // namespace

GStatePtr QDEGStateIntern(const QDEGraphicState& state) { return immortal<QDEGStateTable>().intern(state); }

QDEGraphicState initialGState(QDEObject gray) {
    return {.fillColor = {.space = gray},
            .strokeColor = {.space = gray},
            .lineWidth = QUFixedOne,
            .miterLimit = 10 * QUFixedOne};
}

GStatePtr defaultGState() {
    const auto gray = QDEColorSpaceFromFamily(atom::DeviceGray);
    QDEGraphicState state = initialGState(gray.get());
    state.setFlags = QDEFillColorSet | QDEFillSpaceSet | QDEStrokeColorSet | QDEStrokeSpaceSet;
    return QDEGStateIntern(state);
}

void takeStateFromHost(GStatePtr& current, const QDEGraphicState& state, int32_t size) {
    const size_t compared = std::clamp<int64_t>(size, 0, sizeof state);
    if (current && std::memcmp(current.get(), &state, compared) == 0) return;
    checkedOrNull<QDEExtGStateRec>(state.extGState);
    for (const QDEColorSpec* color : {&state.fillColor, &state.strokeColor}) {
        checkedOrNull<QDEColorSpaceRec>(color->space);
        checkedOrNull<QDEPatternRec>(color->value.pattern);
        checkedOrNull<QDEDeviceNColorsRec>(color->value.deviceNColors);
    }
    current = QDEGStateIntern(state);
}

std::span<const QUFixed> componentsOf(const QDEColorSpec& color) {
    if (const auto* many = as<QDEDeviceNColorsRec>(color.value.deviceNColors)) return many->values;
    return color.value.components;
}

}  // namespace nimbrel
