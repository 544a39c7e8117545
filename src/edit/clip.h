// The clips of elements.
#pragma once

#include "edit/object.h"
#include "support/gap_buffer.h"

struct QDEElementRec;

/// What an element is clipped to: paths and texts, perhaps within containers, groups and places. All of them apply.
/// Elements share their clips, so one that is in use is copied before it is changed.
struct QDEClipRec final : QDEObjectRec {
    static constexpr QDEType kind = QDETypeClip;
    QDEClipRec() : QDEObjectRec(kind) {}

    nimbrel::GapBuffer<nimbrel::Ref<QDEElementRec>> elements;

    /// With copies of the elements, which have neither clips nor graphics states.
    nimbrel::Ref<QDEClipRec> copy() const;
};
