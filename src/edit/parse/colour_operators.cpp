// The operators that select colour spaces and colours (ISO 32000-1, 8.6.8).
#include "edit/parse/operators.h"
#include "objects/access.h"

namespace nimbrel::parse {
namespace {

constexpr uint32_t colorFlag(Side side) { return side == Side::Fill ? QDEFillColorSet : QDEStrokeColorSet; }
constexpr uint32_t spaceFlag(Side side) { return side == Side::Fill ? QDEFillSpaceSet : QDEStrokeSpaceSet; }

const QDEColorSpec& current(QDEParser& parser, Side side) {
    const GState& paint = parser.state().paint();
    return side == Side::Fill ? paint.fillColor : paint.strokeColor;
}

// The flags add to those that are set, so a side that got its space from cs keeps that flag when
// sc sets only the colour.
void set(QDEParser& parser, Side side, uint32_t flags, const QDEColorSpec& color) {
    GState& paint = parser.state().changePaint();
    (side == Side::Fill ? paint.fillColor : paint.strokeColor) = color;
    paint.setFlags |= flags;
}

/// The top operands. When there are too few, the first components are 0.
std::vector<QUFixed> popComponents(QDEParser& parser, size_t count) {
    std::vector<QUFixed> components(count);
    const auto given = parser.operands.top(std::min(count, parser.operands.size()));
    // What is given goes to the end: for three components and the operands 0.5 0.2, the result is
    // 0, 0.5, 0.2.
    std::ranges::transform(given, components.end() - given.size(), QDOperandToFixed);
    parser.operands.drop(given.size());
    return components;
}

void clampToUnit(std::span<QUFixed> components) {
    for (QUFixed& component : components) component = std::clamp(component, 0, QUFixedOne);
}

// What cs or CS selects before any colour operator follows: full tint, 1, for each colorant of
// Separation and DeviceN, 0 0 0 1 for DeviceCMYK, which is black, and zeros for the rest. A
// Pattern space has no components to start with.
std::vector<QUFixed> initialComponents(const QDEColorSpaceRec& space) {
    if (space.family == atom::Pattern) return {};
    const int32_t count = operandCount(space.object);
    const bool fullTint = space.family == atom::Separation || space.family == atom::DeviceN;
    std::vector<QUFixed> components(count, fullTint ? QUFixedOne : 0);
    if (space.family == atom::DeviceCMYK) components.back() = QUFixedOne;
    return components;
}

void setPattern(QDEParser& parser, Side side, QDEColorSpaceRec* space) {
    // The name is on top of the stack and has to go first. Below it may be the tint of an
    // uncoloured pattern, and how many numbers that takes depends on the pattern.
    QDEPatternRec* pattern = parser.resources.pattern(parser.operands.popName());
    const auto components = popComponents(parser, operandCount(space->object, pattern ? pattern->object : nullObj));
    set(parser, side, colorFlag(side), parser.resources.color(space, components, pattern));
}

}  // namespace

void setDeviceColor(QDEParser& parser, Side side, QUAtom family) {
    QDEColorSpaceRec* space = parser.resources.deviceSpace(family);
    const size_t count = componentCount(space->object);
    // Checked before anything is popped, since popComponents would fill up a short list with
    // zeros.
    require(parser.operands.size() >= count, error::TooFewOperands);
    auto components = popComponents(parser, count);
    clampToUnit(components);
    set(parser, side, colorFlag(side) | spaceFlag(side), parser.resources.color(space, components));
}

void setColorSpace(QDEParser& parser, Side side) {
    QDEColorSpaceRec* space = parser.resources.colorSpace(parser.operands.popName());
    // The name is gone from the stack, but the former space and colour stay in force.
    if (!space) return;
    set(parser, side, colorFlag(side) | spaceFlag(side), parser.resources.color(space, initialComponents(*space)));
}

void setColor(QDEParser& parser, Side side) {
    auto* space = static_cast<QDEColorSpaceRec*>(current(parser, side).space);
    if (space->family == atom::Pattern) return setPattern(parser, side, space);
    const int32_t count = operandCount(space->object);
    auto components = popComponents(parser, count);
    // Other families have ranges of their own. An index of 7 in an Indexed space must not become
    // 1.
    if (isDeviceFamily(space->family)) clampToUnit(components);
    set(parser, side, colorFlag(side), parser.resources.color(space, components));
}

}  // namespace nimbrel::parse
