#include "edit/shading.h"

#include "objects/access.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

constexpr QUFixedRect everything = {INT32_MIN, INT32_MAX, INT32_MAX, INT32_MIN};
constexpr QUFixedRect nothing = {0, 0, 0, 0};

/// Where all elements of a clip overlap, as far as their boxes tell.
QUFixedRect extentOf(const QDEClipRec& clip) {
    QUFixedRect extent = everything;
    for (const auto& element : clip.elements) {
        const QUFixedRect box = element->boundingBox();
        if (isNoBox(box) && element->type != QDETypePath) continue;
        if (!QUFixedRectIntersect(extent, extent, box)) return nothing;
    }
    return extent;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUFixedRect QDEShadingRec::boundingBox() { return paintedBox(RadialExtend::Ignore); }

QUFixedRect QDEShadingRec::paintedBox(RadialExtend radialExtend) const {
    QUFixedRect area = noBox;
    // A damaged shading paints nothing.
    if (QDShadingGetBBox(shading->object, &matrix, &area, radialExtend)) return noBox;
    if (clip && !QUFixedRectIntersect(area, area, extentOf(*clip))) return nothing;
    return area;
}

Ref<QDEElementRec> QDEShadingRec::copy(uint32_t flags) const { return copyOf(*this, flags); }

Ref<QDEShadingRec> nimbrel::shadingOf(QabObj dictionary) {
    auto shading = QDEObjNew<QDEShadingRec>();
    const QabObj space = get(dictionary, atom::ColorSpace);
    shading->colorSpace = colorSpaceOf(isNull(space) ? makeName(atom::DeviceGray) : space);
    shading->shading = QDEWrapperCacheLookup<QDEXObjectRec>(dictionary);
    return shading;
}

QDEShading QDEShadingCreateFromQabObj(const QabObj* shading, const QUFixedMatrix* matrix) {
    return guarded([&] {
        require(shading && matrix);
        const NewBundle made;
        QabObj dictionary = *shading;
        Ref<Bundle> owner;
        if (!QabObjIsIndirect(dictionary)) {  // A host may destroy it.
            dictionary = QabObjCopy(dictionary, QDEScratchDocGet(), /*deep=*/true);
            owner = ownBundle(dictionary);
        }
        auto element = shadingOf(dictionary);
        element->setMatrix(*matrix);
        return element;
    });
}

void QDEShadingGetQabObj(QDEShading shading, QabObj* object) {
    guarded([&] { setIfGiven(object, checked<QDEShadingRec>(shading).shading->handOut()); });
}
