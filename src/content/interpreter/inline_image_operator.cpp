// BI: records an inline image.
#include "content/interpreter/inline_image.h"
#include "content/interpreter/operators.h"
#include "document/resources/color_components.h"
#include "document/resources/missing_resources.h"
#include "document/resources/xobject.h"
#include "objects/access.h"
#include "objects/document.h"

namespace nimbrel::op {
namespace {

bool namesDeviceSpace(QUAtom name) {
    return name == atom::G || name == atom::RGB || name == atom::CMYK || name == atom::DeviceGray ||
           name == atom::DeviceRGB || name == atom::DeviceCMYK;
}

/// Follows names through the resources to a device space or an array.
QabObj resolveColorSpace(const QDContentMachine& machine, QabObj space) {
    // A name may lead to another name, even in a circle. A name still left after 16 lookups fails
    // the check below, as does the null object of a missing resource.
    constexpr int longestChain = 16;
    for (int step = 0; step < longestChain && isName(space); ++step) {
        if (namesDeviceSpace(*asName(space))) return space;
        space = machine.resource(atom::ColorSpace, *asName(space));
    }
    require(isArray(space), error::BadColorSpace);
    return space;
}

QDImageAttrs readAttributes(const QDContentMachine& machine, QabObj dict, const InlineImageLayout& layout) {
    QDImageAttrs attrs{.width = layout.width,
                       .height = layout.height,
                       .bitsPerComponent = layout.bitsPerComponent,
                       .imageMask = layout.imageMask,
                       .interpolate = QabObjIsTrueValue(get(dict, atom::I, atom::Interpolate)),
                       .dataLength = int32_t(layout.dataSize)};
    QDImageReadDecode(dict, &attrs);
    // A mask needs no colour space, so the lookup below, which fails without one, must not run for
    // it.
    if (attrs.imageMask) return attrs;

    attrs.colorSpace = resolveColorSpace(machine, get(dict, atom::CS, atom::ColorSpace));
    attrs.colorSpaceFamily = colorSpaceFamily(attrs.colorSpace);
    attrs.indexed = attrs.colorSpaceFamily == atom::I || attrs.colorSpaceFamily == atom::Indexed;
    if (attrs.indexed) attrs.hival = hivalOf(attrs.colorSpace);
    return attrs;
}

// Builds the palette of an Indexed space, whose array holds the base space at 1 and the table, a
// string or a stream, at 3.
Bytes readLookupTable(const QDImageAttrs& attrs) {
    const QabObj base = at(attrs.colorSpace, 1), lookup = at(attrs.colorSpace, 3);
    const int32_t components = QDColorSpaceNumComps(base);
    require(components <= maxColorComponents, error::BadColorSpace);
    // One entry for each index from 0 to hival: three components and a hival of 255 give 3 * 256 =
    // 768 bytes.
    const size_t size = size_t(components) * (attrs.hival + 1);
    const ByteView string = asBytes(asString(lookup).value_or(""));
    Bytes table = readStream(lookup, size).value_or(Bytes(string.begin(), string.end()));
    // A table of another length is brought to the exact size, so that an index up to hival stays
    // inside it.
    table.resize(size);
    return table;
}

void QDContentDrawInlineImage(QDContentMachine& machine, const QDImageAttrs& attrs, ByteView data) {
    QDDisplayList& list = machine.displayList;
    // The element holds only views, so the table and the samples are copied into the list's arena.
    // Both come before the append: a bad table then fails without leaving a half-filled element in
    // the list.
    const ByteView lookup = attrs.indexed ? list.arena().copy<uint8_t>(readLookupTable(attrs)) : ByteView();
    const ByteView samples = list.arena().copy(data);
    auto& element = list.append<InlineImageElement>(QD_DL_INLINE_IMAGE);
    // An image fills the unit square of user space, so its box is that square under the CTM,
    // widened to whole units.
    element.box = QDFixedRectOutsetToInt(YRipMatrixTransformRect(unitSquare, machine.state().ctmReal));
    element.attrs = attrs;
    element.data = samples;
    element.lookup = lookup;
    list.include(element.box);
}

void readImage(QDContentMachine& machine, bool record) {
    const KeepDirtyState unchanged(machine.doc);
    std::optional<InlineImage> image = readInlineImage(machine.content, machine.doc, machine.resources);
    // Any new name may be that of the space which is missing.
    if (!image) noteMissingResource(machine.doc, QUAtomNull);
    if (!image || !record) return;
    // Must come before the adoption below, which moves the dictionary out of `image`.
    const QDImageAttrs attrs = readAttributes(machine, image->dict, image->layout);
    // The element refers to a colour-space array.
    if (isArray(get(image->dict, atom::CS, atom::ColorSpace))) machine.displayList.adopt(std::move(image->dict));
    QDContentDrawInlineImage(machine, attrs, image->data);
}

}  // namespace

void inlineImage(QDContentMachine& machine) {
    // A failure here goes up to the parse loop, which ends the list. While skipping, the image is
    // still read, without being recorded, so that its samples are not lexed as operators.
    if (machine.recordsGraphics()) return readImage(machine, !machine.isSkipping());

    // The text after an image that cannot be read is still worth having.
    if (attempt([&] { readImage(machine, /*record=*/false); }) == 0) return;
    // The failure may have left the reader anywhere in the image, so it goes on behind the next
    // EI.
    skipToEndOfImage(machine.content);
}

}  // namespace nimbrel::op
