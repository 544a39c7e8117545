// The graphics states of elements and runs of text. Equal ones are one shared, immutable record.
#pragma once

#include <nimbrel/content_state.h>

#include <array>
#include <memory>
#include <span>

namespace nimbrel {

/// A length as a content says it, but rounded to fixed point where that can hold it. So states that hosts cannot tell
/// apart are equal, and a content is written with the numbers that it had.
double contentLength(double value);

struct Dash {
    double phase = 0;
    int64_t count = 0;
    std::array<double, std::size(QDEDash{}.lengths)> lengths{};
};

/// A QDEGraphicState, but with lengths of any size. Presentations may draw in units of 0.00008 points.
struct GState {
    QDEColorSpec fillColor{};
    QDEColorSpec strokeColor{};
    Dash dash;
    double lineWidth = 1;
    QDEExtGState extGState = nullptr;
    uint32_t setFlags = 0;
    QUFixed miterLimit = 10 * QUFixedOne;
    QUFixed flatness = 0;
    int32_t lineCap = 0;
    int32_t lineJoin = 0;
    QUAtom renderIntent = 0;
};

/// A graphics state that is in use; null for none. It holds a reference to every object that it names, so the handles
/// in it stay valid as long as this lives. Two that are equal are the same record.
using GStatePtr = std::shared_ptr<const GState>;

/// The shared copy of a record, whose handles are borrowed. Null handles are fine; stale ones fail.
GStatePtr QDEGStateIntern(const GState& state);

/// What is in force where a page begins: black, and lines of width 1. `gray` is the space DeviceGray; nothing counts as
/// set.
GState initialGState(QDEObject gray);
/// The same for new elements: it counts the colours as set.
GStatePtr defaultGState();

/// What a host sees of a state; zeros when there is none.
QDEGraphicState recordForHost(const GStatePtr& state);

/// Changes a state to one that a host gives, unless its first `size` bytes are as they were. Stale handles in it fail.
void takeStateFromHost(GStatePtr& current, const QDEGraphicState& state, int32_t size);

/// All components of a colour, however many its space has.
std::span<const QUFixed> componentsOf(const QDEColorSpec& color);

}  // namespace nimbrel
