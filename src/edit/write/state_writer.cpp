/*
 * Keeps a record of what is in force in the stream and writes only what an element needs beyond
 * it. levels_ mirrors q and Q: push copies the top record, and pop drops it, which brings back
 * what held before. enterClip opens lasting levels for clips, and enter may put one temporary
 * level on top for a matrix, a parameter dictionary or inherited fields. The set flags of the top
 * record tell which fields are known. Callers settle the clip first and then call enter, or update
 * where canUpdate allows it.
 */
#include "edit/write/state_writer.h"

#include <algorithm>

#include "edit/resources/colour_space.h"
#include "edit/resources/ext_gstate.h"
#include "edit/resources/operator_entries.h"

namespace nimbrel {
namespace {

/// A number of a state, and the operator that sets it.
template <class State>
struct NumberField {
    uint32_t flag;
    int32_t State::*value;
    const char* name;
    bool isFixed = true;
};

constexpr NumberField<GState> lineFields[] = {{QDEMiterLimitSet, &GState::miterLimit, "M"},
                                              {QDEFlatnessSet, &GState::flatness, "i"},
                                              {QDELineCapSet, &GState::lineCap, "J", false},
                                              {QDELineJoinSet, &GState::lineJoin, "j", false}};

constexpr NumberField<QDETextState> textFields[] = {{QDECharSpacingSet, &QDETextState::charSpacing, "Tc"},
                                                    {QDEWordSpacingSet, &QDETextState::wordSpacing, "Tw"},
                                                    {QDERenderModeSet, &QDETextState::renderMode, "Tr", false},
                                                    {QDEHorizontalScaleSet, &QDETextState::horizontalScale, "Tz"},
                                                    {QDERiseSet, &QDETextState::rise, "Ts"}};
// Must name the same flags as textFields: a flag missing here would keep its operator from being
// written.
constexpr uint32_t allTextFields =
    QDECharSpacingSet | QDEWordSpacingSet | QDERenderModeSet | QDEHorizontalScaleSet | QDERiseSet;

/// The operators that set a device space together with a colour in it.
constexpr struct {
    QUAtom family;
    size_t components;
    const char *fill, *stroke;
} deviceColors[] = {{atom::DeviceGray, 1, "g", "G"}, {atom::DeviceRGB, 3, "rg", "RG"}, {atom::DeviceCMYK, 4, "k", "K"}};

template <class State, size_t Count>
uint32_t numbersThatDiffer(const NumberField<State> (&fields)[Count], const State& a, const State& b) {
    uint32_t flags = 0;
    for (const auto& field : fields)
        if (a.*field.value != b.*field.value) flags |= field.flag;
    return flags;
}

bool equal(const QDEColorSpec& a, const QDEColorSpec& b) {
    return a.space == b.space && a.value.pattern == b.value.pattern &&
           std::ranges::equal(componentsOf(a), componentsOf(b));
}

std::span<const double> lengthsOf(const Dash& dash) {
    // A count out of range is clamped: -1 gives an empty span, and one above the size of the array
    // gives the whole array.
    return std::span(dash.lengths).first(std::clamp<int64_t>(dash.count, 0, std::size(dash.lengths)));
}

bool equal(const Dash& a, const Dash& b) {
    return a.phase == b.phase && std::ranges::equal(lengthsOf(a), lengthsOf(b));
}

uint32_t differences(const GState& a, const GState& b) {
    return (equal(a.fillColor, b.fillColor) ? 0 : fillColorFields) |
           (equal(a.strokeColor, b.strokeColor) ? 0 : strokeColorFields) | (equal(a.dash, b.dash) ? 0 : QDEDashSet) |
           (a.lineWidth == b.lineWidth ? 0 : QDELineWidthSet) |
           (a.renderIntent == b.renderIntent ? 0 : QDERenderIntentSet) | numbersThatDiffer(lineFields, a, b);
}
uint32_t differences(const QDETextState& a, const QDETextState& b) { return numbersThatDiffer(textFields, a, b); }

/// Which of the fields an element really has a value for. The others are inherited, where there is something to
/// inherit.
template <class State>
uint32_t ownFields(const State& needed, const State& defaults) {
    // A value that differs from the default counts as the element's own even without its flag.
    // Only an unflagged default is taken as inherited.
    return needed.setFlags | differences(needed, defaults);
}

/// Which of the relevant fields must be written for an element.
template <class State>
uint32_t fieldsToWrite(const State& needed, const State& inForce, const State& defaults, uint32_t relevant) {
    const uint32_t known = inForce.setFlags;
    // A known field is written if it differs from what is in force, an unknown one if the element
    // has its own value. So an unflagged default line width is left out at the start of a form,
    // where nothing is known, but written where another width is known to be in force.
    return relevant & ((known & differences(needed, inForce)) | (~known & ownFields(needed, defaults)));
}

uint32_t relevantFields(const GState& state, uint32_t painted) { return (state.setFlags | painted) & allFields; }

bool isPrefix(const QDEClipRec& start, const QDEClipRec* whole) {
    return whole && start.elements.size() <= whole->elements.size() &&
           std::equal(start.elements.begin(), start.elements.end(), whole->elements.begin());
}

bool equal(const QURealMatrix& a, const QURealMatrix& b) {
    return a.a == b.a && a.b == b.b && a.c == b.c && a.d == b.d && a.h == b.h && a.v == b.v;
}

GStatePtr makeUnsetState() { return QDEGStateIntern(initialGState(QDEColorSpaceFromFamily(atom::DeviceGray).get())); }

}  // namespace

StateWriter::StateWriter(OperatorWriter& out, ResourceNamer& resources, StartState start)
    : out_(out), resources_(resources), inherits_(start == StartState::Inherited), unset_(makeUnsetState()) {
    levels_.push_back({.graphics = *unset_, .text = defaultTextState});
    // On a page the defaults are known to hold and need no operators. In a form no field is known,
    // so a flagged value is written even if it equals the default.
    top().graphics.setFlags = inherits_ ? 0 : allFields;
    top().text.setFlags = inherits_ ? 0 : allTextFields;
}

// Levels

void StateWriter::push() {
    out_.save();
    levels_.push_back(top());
}

void StateWriter::pop() {
    out_.restore();
    levels_.pop_back();
}

void StateWriter::finish() {
    while (levels_.size() > 1) pop();
}

size_t StateWriter::enterClip(Ref<QDEClipRec> clip) {
    if (clip && clip->elements.empty()) clip = nullptr;
    const size_t count = clip ? clip->elements.size() : 0;
    if (clip == top().clip) return count;

    // The caller writes new clip elements in the space of the content, so the level that may have
    // another matrix has to go first.
    if (top().isTemporary) pop();
    while (top().clip && !isPrefix(*top().clip, clip.get())) pop();
    // What is still open is a prefix of the wanted clip. If levels for [A] and [A, B] are open and
    // [A, C] is wanted, the second is closed, 1 is returned, and the caller writes C in a new
    // level.
    const size_t inForce = top().clip ? top().clip->elements.size() : 0;
    if (count > inForce) push();
    top().clip = std::move(clip);
    return inForce;
}

bool StateWriter::canUpdate(const NeededState& needed) const {
    // The names are bound by position, so they have to match the fields of QDEWriterLevel in order
    // and number.
    const auto& [clip, isTemporary, matrix, graphics, text, font, fontSize, leading] = top();
    if (!equal(matrix, needed.matrix) || graphics.extGState != needed.graphics.extGState) return false;
    if (!inherits_) return true;

    const uint32_t relevant = relevantFields(needed.graphics, needed.painted);
    // These fields are left to whoever draws the form. If this level has already set one of them,
    // only Q brings the outer value back, so an update is not enough.
    const uint32_t inherited = relevant & ~ownFields(needed.graphics, *unset_);
    const uint32_t inheritedText = needed.text ? allTextFields & ~ownFields(*needed.text, defaultTextState) : 0;
    if ((graphics.setFlags & inherited) || (text.setFlags & inheritedText)) return false;
    // At a lasting level of a form, a written field would hide the inherited value from later
    // elements. An update is therefore allowed there only if it writes nothing.
    return isTemporary ||
           !(fieldsToWrite(needed.graphics, needed.painted) || (needed.text && fieldsToWrite(*needed.text)));
}

void StateWriter::enter(const NeededState& needed) {
    if (top().isTemporary && !canUpdate(needed)) pop();
    // Asked again, since the level under the temporary one may already fit. In a form, a text
    // whose runs differ gets its level beforehand, because q cannot stand inside a text object.
    if (!canUpdate(needed) || (inherits_ && needed.willChange && !top().isTemporary)) {
        // What is set outside of the new level need not be set again after it. A dictionary may override all but
        // colours.
        const bool hasParameters = needed.graphics.extGState != top().graphics.extGState;
        if (!inherits_)
            QDEWriteGState(needed.graphics, needed.painted,
                           hasParameters ? fillColorFields | strokeColorFields : allFields);
        push();
        top().isTemporary = true;
        if (hasParameters) writeExtGState(needed.graphics.extGState);
        // Follows the dictionary, because that step may have put the matrix of a soft mask in
        // force. The change is worked out from whichever matrix holds by then.
        concat(needed.matrix);
    }
    update(needed);
}

void StateWriter::concat(const QURealMatrix& matrix) {
    if (equal(matrix, top().matrix)) return;
    // cm multiplies onto the matrix in force, so that one is divided out. With a scale of 2 in
    // force and a scale of 6 needed, the operator gets a scale of 3.
    const Affine change = toAffine(matrix).then(toAffine(top().matrix).inverse().value_or(Affine()));
    out_.concat(change);
    top().matrix = matrix;
}

// Fields

uint32_t StateWriter::fieldsToWrite(const GState& needed, uint32_t painted) const {
    return nimbrel::fieldsToWrite(needed, top().graphics, *unset_, relevantFields(needed, painted));
}

uint32_t StateWriter::fieldsToWrite(const QDETextState& needed) const {
    return nimbrel::fieldsToWrite(needed, top().text, defaultTextState, allTextFields);
}

void StateWriter::update(const NeededState& needed) {
    QDEWriteGState(needed.graphics, needed.painted);
    if (needed.text) QDEWriteTextState(*needed.text);
}

void StateWriter::QDEWriteTextState(const QDETextState& state) {
    QDETextState& inForce = top().text;
    const uint32_t changed = fieldsToWrite(state);
    for (const auto& [flag, value, name, isFixed] : textFields) {
        if (!(changed & flag)) continue;
        const int32_t number = inForce.*value = state.*value;
        (isFixed ? out_.fixed(number) : out_.integer(number)).op(name);
    }
    inForce.setFlags |= changed;
}

void StateWriter::QDEWriteGState(const GState& state, uint32_t painted, uint32_t among) {
    GState& inForce = top().graphics;
    const uint32_t changed = fieldsToWrite(state, painted) & among;
    if (changed == 0) return;
    if (changed & fillColorFields) {
        // Null stands for a space that is not known, and makes writeColor set the space whatever
        // the record holds.
        writeColor(state.fillColor, inForce.setFlags & QDEFillSpaceSet ? &inForce.fillColor : nullptr, false);
        inForce.fillColor = state.fillColor;
    }
    if (changed & strokeColorFields) {
        writeColor(state.strokeColor, inForce.setFlags & QDEStrokeSpaceSet ? &inForce.strokeColor : nullptr, true);
        inForce.strokeColor = state.strokeColor;
    }
    if (changed & QDEDashSet) {
        writeDash(state);
        inForce.dash = state.dash;
    }
    if (changed & QDELineWidthSet) length(inForce.lineWidth = state.lineWidth).op("w");
    for (const auto& [flag, value, name, isFixed] : lineFields) {
        if (!(changed & flag)) continue;
        // The record keeps the element's own number even where 10 is written instead, so the next
        // element with the same number writes nothing.
        const int32_t number = inForce.*value = state.*value;
        // The default, since a limit must be positive.
        if (flag == QDEMiterLimitSet && number <= 0)
            out_.integer(10).op(name);
        else
            (isFixed ? out_.fixed(number) : out_.integer(number)).op(name);
    }
    if (changed & QDERenderIntentSet) {
        const bool isNone = state.renderIntent == 0 || state.renderIntent == QUAtomNull;
        out_.name(isNone ? "RelativeColorimetric"_atom : state.renderIntent).op("ri");
        inForce.renderIntent = state.renderIntent;
    }
    inForce.setFlags |= changed;
}

void StateWriter::writeDash(const GState& state) {
    // A pattern that comes from a parameter dictionary may be longer than the record says.
    const auto* parameters = as<QDEExtGStateRec>(state.extGState);
    const QabObj entry = parameters ? get(parameters->object, atom::D) : nullObj;
    const std::optional<Dash> start = readDash(entry);
    out_.raw("[");
    // If the state still has the dash of its dictionary, the lengths come from the full array
    // there. Otherwise they come from the record, as far as its count goes.
    if (start && equal(*start, state.dash))
        for (const QabObj number : elementsOf(at(entry, 0))) length(contentLength(asNumber(number).value_or(0)));
    else
        for (const double number : lengthsOf(state.dash)) length(number);
    out_.raw("] ");
    length(state.dash.phase).op("d");
}

OperatorWriter& StateWriter::length(double value) {
    const QUFixed fixed = QUDoubleToFixedClamped(value);
    // A number that rounding or clamping has altered no longer equals the original, and is written
    // as a float instead.
    return double(fixed) / QUFixedOne == value ? out_.fixed(fixed) : out_.number(value, OperatorWriter::asFloat);
}

void StateWriter::writeColor(const QDEColorSpec& color, const QDEColorSpec* inForce, bool isStroke) {
    const auto& space = *as<QDEColorSpaceRec>(color.space ? color.space : unset_->fillColor.space);
    const std::span<const QUFixed> components = componentsOf(color);
    const auto writeComponents = [&](size_t count) {
        for (const QUFixed value : components.first(std::min(count, components.size()))) out_.fixed(value);
    };
    // A device operator sets space and colour at once, so the space in force does not matter here.
    for (const auto& [family, count, fill, stroke] : deviceColors) {
        if (family != space.family) continue;
        writeComponents(count);
        out_.op(isStroke ? stroke : fill);
        return;
    }

    const auto* pattern = as<QDEPatternRec>(color.value.pattern);
    // Only the operator that sets the space takes a pattern away again.
    const bool losesPattern = space.family == atom::Pattern && !pattern;
    if (!inForce || inForce->space != color.space || losesPattern) {
        // The plain Pattern space is written by its own name. One that is more than a name, such
        // as an array with an underlying space, needs a resource.
        const bool isPattern = isName(space.object, atom::Pattern);
        out_.name(isPattern ? QUAtom(atom::Pattern) : resources_.nameOf(atom::ColorSpace, "CS", space.object));
        out_.op(isStroke ? "CS" : "cs");
    }
    if (space.family == atom::Pattern) {
        constexpr int uncoloured = 2;
        if (!pattern) return;
        // An uncoloured pattern takes its colour from operands, which stand before its name.
        if (getInt(pattern->object, atom::PaintType) == uncoloured)
            writeComponents(operandCount(space.object, pattern->object));
        out_.name(resources_.nameOf(atom::Pattern, "P", pattern->object));
    } else {
        writeComponents(operandCount(space.object));
    }
    out_.op(isStroke ? "SCN" : "scn");
}

void StateWriter::writeExtGState(QDEExtGState state) {
    if (!state) return;
    auto& record = *as<QDEExtGStateRec>(state);
    // The form of a soft mask is drawn in the space that is in force here, and not in that of the elements.
    if (isDict(get(record.object, atom::SMask))) concat(record.maskMatrix.value_or(realIdentity));
    out_.name(resources_.nameOf(atom::ExtGState, "GS", record.whole())).op("gs");
    top().graphics.extGState = state;
    takeOperatorEntries(top().graphics, record.object);
    // A font in the dictionary replaces the one on record. With 0 there, the next setFont for a
    // real name writes Tf again.
    if (has(record.object, atom::Font)) top().font = 0;
}

void StateWriter::setFont(QUAtom name, QUFixed size) {
    // The font is recorded for each level, so after a pop the comparison is with the one that Q
    // has restored.
    if (top().font == name && top().fontSize == size) return;
    out_.name(name).fixed(size).op("Tf");
    top().font = name;
    top().fontSize = size;
}

void StateWriter::setLeading(double leading) {
    if (top().leading == leading) return;
    length(leading).op("TL");
    top().leading = leading;
}

}  // namespace nimbrel
