/*
 * Converts a colour from its own colour space to device RGB in fixed point. The host's call sorts
 * out the families that cannot be converted, has the rest turned into 8 bits per component, and
 * scales these to the range from 0 to 1.
 */
#include <nimbrel/content_text.h>

#include <algorithm>
#include <array>

#include "colour/document_colour.h"
#include "edit/graphics_state.h"
#include "edit/resources/colour_space.h"

namespace nimbrel {
namespace {

bool canConvert(QUAtom family) {
    return family == atom::CalGray || family == atom::CalRGB || isDeviceFamily(family) || family == atom::ICCBased ||
           family == atom::Indexed || family == atom::Lab || family == atom::Separation;
}

std::array<uint8_t, 3> convert(QCColorContext* context, QabObj space, std::span<const QUFixed> components) {
    const QCColorSpaceRec* record = QCColorSpaceFromObj(context, space);
    // The host's colour and the space may disagree on the number of components; the smaller one
    // counts.
    const auto count = std::min<size_t>(components.size(), QCColorSpaceGetNumComps(record));
    return QCColorConvertToRGB8(context, record, QCColorFromFixed(components.first(count), record));
}

/// The document keeps what its own spaces need. Device spaces belong to none, and need nothing.
std::array<uint8_t, 3> rgbOf(const QDEColorSpaceRec& space, std::span<const QUFixed> components) {
    const QabDoc objects = QabObjGetDocOrNull(space.object);
    if (const QDDoc doc = objects ? QDDocFromQabDoc(objects) : nullptr)
        return convert(documentColorContext(doc), space.object, components);
    // Lasts for this one conversion only; the result is returned by value.
    QCColorContext context;
    return convert(&context, space.object, components);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUBool QDETextColorToDeviceRGBColor(const QDEColorSpec* color, QUFixed* rgb) {
    return guarded([&] {
        require(color && rgb);
        const auto& space = checked<QDEColorSpaceRec>(color->space);
        // A medium grey is in place before the family is tested, so a host that gets false still
        // has a usable colour.
        std::fill_n(rgb, 3, QUFixedOne / 2);
        if (!canConvert(space.family)) return false;
        // A byte of 255 becomes 1 and one of 51 becomes 0.2.
        std::ranges::transform(rgbOf(space, componentsOf(*color)), rgb,
                               [](uint8_t value) { return FloatToQUFixed(value / 255.0); });
        return true;
    });
}
