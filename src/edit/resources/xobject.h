// XObjects and transparency groups.
#pragma once

#include "edit/wrapper.h"

/// Stands for the stream of an image or a form, or for the dictionary of a shading.
struct QDEXObjectRec final : nimbrel::Wrapper {
    static constexpr QDEType kind = QDETypeXObject;
    explicit QDEXObjectRec(QabObj object) : Wrapper(kind, object) {}

    /// How often a form was given a new content, or an image new samples. Every element that draws it has to read what
    /// is there now, or what was removed would come back with the next change.
    uint32_t contentVersion = 0;
};

/// Stands for a transparency group's dictionary.
struct QDEXGroupRec final : nimbrel::Wrapper {
    static constexpr QDEType kind = QDETypeXGroup;
    explicit QDEXGroupRec(QabObj dictionary) : Wrapper(kind, dictionary) {}
};
