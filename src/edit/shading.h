// The painting of a shading.
#pragma once

#include "colour/shadings/shading_area.h"
#include "edit/element.h"
#include "edit/resources/colour_space.h"
#include "edit/resources/xobject.h"

struct QDEShadingRec final : nimbrel::PaintedElement {
    static constexpr QDEType kind = QDETypeShading;
    QDEShadingRec() : PaintedElement(kind) {}

    nimbrel::Ref<QDEColorSpaceRec> colorSpace;
    nimbrel::Ref<QDEXObjectRec> shading;

    /// Where the shading and the clip overlap. A host gets the box of a radial one without what Extend adds.
    QUFixedRect boundingBox() override;
    QUFixedRect paintedBox(nimbrel::RadialExtend radialExtend) const;
    nimbrel::Ref<QDEElementRec> copy(uint32_t flags) const override;
};

namespace nimbrel {

/// A new element for a shading dictionary.
Ref<QDEShadingRec> shadingOf(QabObj dictionary);

}  // namespace nimbrel
