// XObjects and transparency groups.
#pragma once

#include "edit/wrapper.h"

/// Stands for the stream of an image or a form, or for the dictionary of a shading.
struct QDEXObjectRec final : nimbrel::Wrapper {
    static constexpr QDEType kind = QDETypeXObject;
    explicit QDEXObjectRec(QabObj object) : Wrapper(kind, object) {}

    /// How many contents hosts have given the form.
    uint32_t hostsContents = 0;
};

/// Stands for a transparency group's dictionary.
struct QDEXGroupRec final : nimbrel::Wrapper {
    static constexpr QDEType kind = QDETypeXGroup;
    explicit QDEXGroupRec(QabObj dictionary) : Wrapper(kind, dictionary) {}
};
