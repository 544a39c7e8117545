// The graphics state of a content stream (ISO 32000-1, 8.4). The interpreter keeps one stack of them while it
// records, and the player another while it plays.
#pragma once

#include <nimbrel/fonts.h>

#include <array>
#include <memory>
#include <vector>

#include "colour/colour_value.h"
#include "document/number_arrays.h"
#include "geometry/public_types.h"
#include "support/atoms.h"
#include "support/counted_memory.h"

namespace nimbrel {

/// The parts of a state that have changed since they were last handed to the renderer.
namespace dirty {
enum : uint32_t {
    FillColor = 0x1,
    StrokeColor = 0x2,
    Flatness = 0x4,
    LineCap = 0x8,
    Dash = 0x10,
    LineJoin = 0x20,
    LineWidth = 0x40,
    MiterLimit = 0x80,
    ExtGState = 0x100,
    Intent = 0x200,

    Colors = FillColor | StrokeColor,
    LineParameters = Flatness | LineCap | Dash | LineJoin | LineWidth | MiterLimit,
    Initially = Colors | LineParameters,
};
}  // namespace dirty

/// The colour of filling or of stroking.
struct ContentColor {
    QUAtom family = atom::DeviceGray;
    int32_t compCount = 1;
    /// The colour-space array; null for a family that is named alone.
    QabObj space{};
    /// Of the family Pattern. Without one, the colour paints nothing.
    QabObj pattern{};
    /// From the default space of the stream that selected the pattern to that of the stream being played.
    FloatMatrix patternSpace;
    std::array<QUFixed, maxColorComponents> comps{};

    bool isPattern() const { return family == atom::Pattern; }
    /// In a device space.
    bool isWhite() const;
    std::span<const QUFixed> components() const { return {comps.data(), size_t(compCount)}; }
};

struct DashPattern {
    static constexpr size_t maxCount = 10;

    float phase = 0;
    int32_t count = 0;  ///< 0 for a solid line.
    std::array<float, maxCount> lengths{};
};

/// A graphics-state parameter dictionary, or one of its values, with the CTM under which it was set.
struct PlacedObject {
    QabObj object{};
    FloatMatrix ctm;
};

/// What parameter dictionaries have set, and the renderer has not been told yet.
struct PendingExtGState {
    std::optional<QabObj> transfer;
    std::optional<PlacedObject> softMask;
    std::optional<bool> alphaIsShape;
    std::optional<bool> strokeAdjust;
    std::optional<float> smoothness;
};

/// Whose colours are replaced by the reader's ink and paper.
enum class ReplacementMode : uint8_t { None, Text, Paths };

/// The property names of open /OC sequences, outermost first. Null for none.
using OCMarks = std::shared_ptr<const std::vector<QUAtom>>;

struct QDContentGState {
    FloatMatrix ctmReal;
    /// What the CTM was when the stream began.
    FloatMatrix baseMatrix;
    uint32_t dirty = dirty::Initially;

    ContentColor fill;
    ContentColor stroke;
    /// In an uncoloured glyph or pattern, where colour operators are ignored.
    bool glyphNoColor = false;
    /// The mode in which the renderer was last given the colours.
    ReplacementMode colorsReplacedFor = ReplacementMode::None;
    QUAtom intent = 0;

    float lineWidth = 1;
    int32_t lineCap = 0;
    int32_t lineJoin = 0;
    float miterLimit = 10;
    float flatness = 1;
    DashPattern dash;

    QDFont font = nullptr;
    float fontSize = 1;
    float charSpacing = 0;
    float wordSpacing = 0;
    QUFixed horizScale = QUFixedOne;
    float leading = 0;
    float rise = 0;
    int32_t renderMode = 0;
    /// The text line matrix: showing text moves a position along the line, and leaves the matrix alone.
    FloatMatrix textMatrixReal;

    float fillAlpha = 1;
    float strokeAlpha = 1;
    QUAtom blendMode = atom::Normal;
    PendingExtGState pending;
    /// The interpreter's: the parameter dictionary that was set last.
    PlacedObject lastExtGState;

    /// The marked-content identifier in force, for the callbacks to keep; -1 for none.
    int32_t mcid = -1;
    /// The player's.
    OCMarks ocMarks;
};

class QDContentGStateStack {
public:
    /// Starts from the defaults, or from the state of the stream that invokes this one, with an identity CTM.
    explicit QDContentGStateStack(const QDContentGState* source);

    QDContentGState& current() { return states_.back(); }
    const QDContentGState& current() const { return states_.back(); }
    /// How many states are saved.
    size_t depth() const { return states_.size() - 1; }

    void push() { states_.push_back(current()); }
    /// Never pops the first state.
    void pop();

private:
    CountedVector<QDContentGState> states_;
};

/// From glyph space, in em, to the stream's default space, at a position on the current line.
FloatMatrix QDTextRenderMatrix(const QDContentGState& state, QURealPoint textPos);

/// Moves a position on the line by a distance in em.
void QDTextAdvance(const QDContentGState& state, QURealPoint& textPos, QUFixed dx, QUFixed dy);

/// How far a stroke can stand out from its path, in user space. It is finite, as the boxes that it widens are.
inline float QDContentStrokeMargin(const QDContentGState& state) {
    constexpr float farthest = 1e20f;
    return std::min(farthest, std::abs(state.lineWidth) * std::max(state.miterLimit, 1.0f) / 2);
}

}  // namespace nimbrel
