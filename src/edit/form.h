// Forms that a content draws.
#pragma once

#include <nimbrel/content_text.h>

#include <optional>

#include "edit/content.h"
#include "edit/resources/xobject.h"

struct QDEFormRec final : nimbrel::PaintedElement {
    static constexpr QDEType kind = QDETypeForm;
    QDEFormRec() : PaintedElement(kind) {}

    nimbrel::Ref<QDEXObjectRec> xobject;
    /// The resources that its content is parsed with.
    QabObj resources{};
    /// The content of the form, once it has been asked for.
    nimbrel::Ref<QDEContentRec> content;
    /// Whether the form was given a new content, in which texts without runs are kept from then on.
    bool contentReplaced = false;
    /// What was in force where the form is drawn.
    std::optional<QDETextState> textState;

    nimbrel::Ref<QDEElementRec> copy(uint32_t flags) const override;
};
