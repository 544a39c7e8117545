// What is in force while a content stream is written: the operators for the next element only say what it changes.
#pragma once

#include <vector>

#include "document/resources/resource_namer.h"
#include "edit/clip.h"
#include "edit/graphics_state.h"
#include "edit/text/text.h"
#include "geometry/affine.h"
#include "geometry/public_types.h"
#include "objects/write/operator_writer.h"

namespace nimbrel {

/// The fields that filling and stroking depend on, and all together.
inline constexpr uint32_t fillColorFields = QDEFillColorSet | QDEFillSpaceSet;
inline constexpr uint32_t strokeColorFields = QDEStrokeColorSet | QDEStrokeSpaceSet;
inline constexpr uint32_t fillFields = fillColorFields | QDERenderIntentSet | QDEFlatnessSet;
inline constexpr uint32_t strokeFields = strokeColorFields | QDEDashSet | QDELineWidthSet | QDEMiterLimitSet |
                                         QDEFlatnessSet | QDELineCapSet | QDELineJoinSet | QDERenderIntentSet;
inline constexpr uint32_t allFields = fillFields | strokeFields;

/// What an element needs to be in force.
struct NeededState {
    QURealMatrix matrix;
    const GState& graphics;
    /// The fields that its painting depends on. Those that were set for it are written anyway.
    uint32_t painted = 0;
    /// Null for an element that shows no text. The font and its size are not meant.
    const QDETextState* text = nullptr;
    /// Whether `update` is to set other fields for the same element.
    bool willChange = false;
};

/// A page starts in a known state. A form starts in that of whoever draws it, so its content leaves alone what was not
/// set for an element, and sets the rest between q and Q.
enum class StartState { Known, Inherited };

/// One level of q and Q.
struct QDEWriterLevel {
    /// What the elements at this level are clipped to; null for nothing.
    Ref<QDEClipRec> clip;
    /// Whether the level is there for a matrix, an extended graphics state or fields that are inherited outside. Only
    /// the innermost level can be, and it is left before the clip changes.
    bool isTemporary = false;
    QURealMatrix matrix = realIdentity;
    /// The set flags of these two tell which fields are known. The objects belong to the elements.
    GState graphics;
    QDETextState text;
    /// 0 while it is not known.
    QUAtom font = 0;
    QUFixed fontSize = 0;
    double leading = 0;
};

class StateWriter {
public:
    StateWriter(OperatorWriter& out, ResourceNamer& resources, StartState start);

    /// The state of an element; one without any has set nothing.
    const GState& stateOf(const GStatePtr& state) const { return state ? *state : *unset_; }

    /// Changes levels until elements are clipped to `clip`, and returns how many elements of it are in force by then.
    /// The caller writes the others, in the space of the content.
    size_t enterClip(Ref<QDEClipRec> clip);

    /// Puts the needed state in force, outside of text objects.
    void enter(const NeededState& needed);

    /// Whether `update` can do the same, which changes neither levels nor matrices and may stand in a text object.
    bool canUpdate(const NeededState& needed) const;
    void update(const NeededState& needed);

    void QDEWriteTextState(const QDETextState& state);
    void setFont(QUAtom name, QUFixed size);
    void setLeading(double leading);

    /// Leaves every level but the first.
    void finish();

private:
    QDEWriterLevel& top() { return levels_.back(); }
    const QDEWriterLevel& top() const { return levels_.back(); }
    void push();
    void pop();

    /// Writes what has changed of the fields `among`.
    void QDEWriteGState(const GState& state, uint32_t painted, uint32_t among = allFields);
    void writeColor(const QDEColorSpec& color, const QDEColorSpec* inForce, bool isStroke);
    void writeDash(const GState& state);
    /// In fixed point where that holds the number.
    OperatorWriter& length(double value);
    uint32_t fieldsToWrite(const GState& needed, uint32_t painted) const;
    uint32_t fieldsToWrite(const QDETextState& needed) const;
    void writeExtGState(QDEExtGState state);
    void concat(const QURealMatrix& matrix);

    OperatorWriter& out_;
    ResourceNamer& resources_;
    const bool inherits_;
    /// The defaults of all fields.
    const GStatePtr unset_;
    std::vector<QDEWriterLevel> levels_;
};

}  // namespace nimbrel
