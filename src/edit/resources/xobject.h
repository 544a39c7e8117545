// XObjects and transparency groups.
#pragma once

#include "edit/wrapper.h"

/// Stands for the stream of an image or a form, or for the dictionary of a shading.
struct QDEXObjectRec final : nimbrel::Wrapper {
    static constexpr QDEType kind = QDETypeXObject;
    explicit QDEXObjectRec(QabObj object) : Wrapper(kind, object) {}

    /// Whether a host has given the form its content.
    bool hasHostsContent = false;
};

/// Stands for a transparency group's dictionary.
struct QDEXGroupRec final : nimbrel::Wrapper {
    static constexpr QDEType kind = QDETypeXGroup;
    explicit QDEXGroupRec(QabObj dictionary) : Wrapper(kind, dictionary) {}
};
