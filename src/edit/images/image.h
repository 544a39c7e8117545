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
    /// What the content that was read calls that; 0 for an image that a host has made.
    QUAtom name = 0;
    /// The dictionary of an inline image that was read from a page; its keys may be abbreviated.
    QabObj inlineDict{};
    nimbrel::Ref<nimbrel::Bundle> dictOwner;
    /// What a host has made an inline image from.
    std::optional<QDEImageAttrs> attributes;
    std::vector<QDEFilterSpec> filters;
    /// Whether the data came encoded.
    bool madeFromEncoded = false;
    /// The decoded data of an inline image.
    nimbrel::Bytes data;
    /// The same as the page has them, for the filters of the dictionary. Empty without filters, and once the data
    /// have changed.
    nimbrel::Bytes encodedData;

    /// The space of the samples, or of the colour that a stencil is painted with. Null while it is not known; see
    /// spaceOf.
    nimbrel::Ref<QDEColorSpaceRec> colorSpace;
    /// The XObject and its entry that the space was read from.
    nimbrel::ObjKey spaceOwner, spaceEntry;

    void setInlineData(nimbrel::Bytes samples) {
        data = std::move(samples);
        encodedData.clear();
    }

    /// The image's dictionary; the null object for an inline image that a host has made.
    QabObj dictionary() const { return xobject ? xobject->object : inlineDict; }
    /// Puts a copy in the place of the XObject.
    void drawInstead(nimbrel::Ref<QDEXObjectRec> copy);

    QUFixedRect boundingBox() override;
    QUFixedQuad quad() override;
    nimbrel::Ref<QDEElementRec> copy(uint32_t flags) const override;
};

namespace nimbrel {

/// A new element for an image XObject. `maskSpace` is the space of the colour that a stencil is painted with.
Ref<QDEImageRec> imageOf(QabObj stream, Ref<QDEColorSpaceRec> maskSpace = nullptr);

/// The colour space of an image. That of JPEG 2000 data may only be found in them. Null when there is none.
QDEColorSpaceRec* spaceOf(QDEImageRec& image);

QDEImageAttrs attributesOf(QDEImageRec& image);

/// The components of a sample: one without a colour space.
int32_t sampleComponentsOf(QDEImageRec& image);

/// The length of the decoded data.
size_t dataLengthOf(QDEImageRec& image);

}  // namespace nimbrel
