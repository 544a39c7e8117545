// Images that a content draws.
#pragma once

#include <nimbrel/content_images.h>

#include <optional>
#include <vector>

#include "edit/element.h"
#include "edit/resources/colour_space.h"
#include "edit/resources/xobject.h"
#include "support/bytes.h"

/// An image XObject, whose data stay in its stream, or an inline image, which holds them itself.
struct QDEImageRec final : nimbrel::PaintedElement {
    static constexpr QDEType kind = QDETypeImage;
    QDEImageRec() : PaintedElement(kind) {}

    /// Null for an inline image.
    nimbrel::Ref<QDEXObjectRec> xobject;
    /// The dictionary of an inline image that was read from a page.
    QabObj inlineDict{};
    /// What a host has made the image from.
    std::optional<QDEImageAttrs> attributes;
    std::vector<QDEFilterSpec> filters;

    /// The space of the samples, or of the colour that a stencil is painted with.
    nimbrel::Ref<QDEColorSpaceRec> colorSpace;
    /// Whether the data of an inline image have passed through its filters.
    bool dataEncoded = false;
    nimbrel::Bytes data;

    nimbrel::Ref<QDEElementRec> copy(uint32_t flags) const override;
};
