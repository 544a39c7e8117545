// The graphics states of elements and runs of text. Equal ones are one shared, immutable record.
#pragma once

#include <nimbrel/content_state.h>

#include <memory>
#include <span>

namespace nimbrel {

/// A graphics state that is in use; null for none. It holds a reference to every object that it names, so the handles
/// in it stay valid as long as this lives. Two that are equal are the same record.
using GStatePtr = std::shared_ptr<const QDEGraphicState>;

/// The shared copy of a record, whose handles are borrowed. Null handles are fine; stale ones fail.
GStatePtr QDEGStateIntern(const QDEGraphicState& state);

/// What is in force where a page begins: black, and lines of width 1. `gray` is the space DeviceGray; nothing counts as
/// set.
QDEGraphicState initialGState(QDEObject gray);
/// The same for new elements: it counts the colours as set.
GStatePtr defaultGState();

/// Changes a state to one that a host gives, unless its first `size` bytes are as they were. Stale handles in it fail.
void takeStateFromHost(GStatePtr& current, const QDEGraphicState& state, int32_t size);

/// All components of a colour, however many its space has.
std::span<const QUFixed> componentsOf(const QDEColorSpec& color);

}  // namespace nimbrel
