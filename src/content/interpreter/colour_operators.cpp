// The operators that select colour spaces and colours (ISO 32000-1, 8.6.8).
#include "content/interpreter/operators.h"
#include "document/resources/color_components.h"
#include "geometry/tile_lattice.h"
#include "objects/access.h"

namespace nimbrel::op {
namespace {

// Callers have taken their operands off by now, so a colour ignored here leaves none behind.
void recordColor(QDContentMachine& machine, ElementKind kind, const RecordedColor& color) {
    if (!machine.state().glyphNoColor) machine.recordState(kind, color);
}

// Fails before allocating when the count exceeds what a ContentColor can hold.
std::span<QUFixed> newComponents(QDContentMachine& machine, size_t count) {
    require(count <= maxColorComponents, error::BadColorSpace);
    const std::span<QUFixed> components = machine.displayList.arena().makeArray<QUFixed>(count);
    std::ranges::fill(components, 0);
    return components;
}

/// When there are too few operands, the first components stay 0.
std::span<QUFixed> popComponents(QDContentMachine& machine, size_t count) {
    const std::span<QUFixed> components = newComponents(machine, count);
    const std::span<const Operand> given = machine.operands.top(std::min(count, machine.operands.size()));
    // The operands are aligned with the end: for three components, 0.2 0.4 gives 0 0.2 0.4.
    // Surplus operands lower on the stack are not touched.
    std::ranges::transform(given, components.last(given.size()).begin(), QDOperandToFixed);
    machine.operands.drop(given.size());
    return components;
}

bool needsNoParameters(QUAtom family) {
    return family == atom::DeviceGray || family == atom::DeviceRGB || family == atom::DeviceCMYK ||
           family == atom::Pattern;
}

/// The family and the array of the space that cs or CS names. Nothing when the resources lack it.
std::optional<RecordedColor> findColorSpace(const QDContentMachine& machine, QUAtom name) {
    // These names never reach the resources, so an entry of the same name there has no effect.
    if (needsNoParameters(name)) return RecordedColor{.family = name};
    const QabObj space = machine.resource(atom::ColorSpace, name);
    const QUAtom family = colorSpaceFamily(space);
    if (family == 0) return std::nullopt;
    if (isArray(space)) return RecordedColor{.family = family, .space = space};
    // Without an array, a family that needs parameters cannot be used, and gray takes its place.
    return RecordedColor{.family = needsNoParameters(family) ? family : atom::DeviceGray};
}

std::span<const QUFixed> initialComponents(QDContentMachine& machine, QUAtom family, QabObj space) {
    if (family == atom::Pattern) return {};
    const std::span<QUFixed> components =
        newComponents(machine, std::max(QDColorSpaceFamilyNumComps(family, space), 1));
    // Tints start at full strength, and CMYK at 0 0 0 1, which is black. The other families start
    // at 0.
    if (family == atom::Separation || family == atom::DeviceN) std::ranges::fill(components, QUFixedOne);
    if (family == atom::DeviceCMYK) components.back() = QUFixedOne;
    return components;
}

}  // namespace

void setDeviceColor(QDContentMachine& machine, ElementKind kind, QUAtom family, size_t count) {
    // Here too few operands are an error, raised before any is popped; setColor pads with zeros
    // instead.
    require(machine.operands.size() >= count, error::TooFewOperands);
    const std::span<QUFixed> components = popComponents(machine, count);
    // Device components are held between 0 and 1, so 1.5 is recorded as 1.
    for (QUFixed& component : components) component = std::clamp(component, 0, QUFixedOne);
    recordColor(machine, kind, {.family = family, .components = components});
}

void setColorSpace(QDContentMachine& machine, ElementKind kind) {
    // The name is popped even if the lookup then fails, in which case the current colour stays.
    auto color = findColorSpace(machine, machine.operands.popName());
    if (!color) return;
    color->components = initialComponents(machine, color->family, color->space);
    recordColor(machine, kind, *color);
}

void setColor(QDContentMachine& machine, ElementKind kind) {
    // The operands must go even though the colour is ignored, or they would be left for the next
    // operator.
    if (machine.state().glyphNoColor) return machine.operands.drop(machine.operands.size());
    // The operands have no meaning of their own: the space selected before decides how many are
    // read, so this works from the current colour of the same side.
    const ContentColor& current = kind == QD_DL_FILL_COLOR ? machine.state().fill : machine.state().stroke;
    RecordedColor color{.family = current.family, .space = current.space};
    size_t count = current.compCount;
    if (current.isPattern()) {
        // The pattern's name lies on top of any components, so it has to be popped before them.
        color.pattern = machine.resource(atom::Pattern, machine.operands.popName());
        const bool uncolored = getInt(color.pattern, atom::PaintType) == int32_t(PaintType::Uncolored);
        // An uncoloured pattern takes its tint in the underlying space, the second entry of the
        // array. With [/Pattern /DeviceRGB], three numbers precede the name; a coloured pattern
        // takes none.
        count = uncolored ? QDColorSpaceNumComps(at(color.space, 1)) : 0;
    }
    color.components = popComponents(machine, count);
    recordColor(machine, kind, color);
}

}  // namespace nimbrel::op
