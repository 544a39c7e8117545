/*
 * Reads, sets and removes the layer that an element is marked with, and finds out whether the
 * element shows. A container carries its mark in its tag and property list, while an image or a
 * form has it in the OC entry of its XObject, so each operation treats the two apart. Visibility
 * also depends on the containers around the element, which are found by searching the content from
 * the top.
 */
#include "edit/layers.h"

#include "edit/form.h"
#include "edit/images/image.h"
#include "features/layers/records.h"
#include "objects/access.h"

namespace nimbrel {
namespace {

/// The XObject that an element draws; the null object for any other element and for an inline image.
QabObj xobjectOf(QDEElementRec& element) {
    const auto* image = as<QDEImageRec>(&element);
    const auto* form = as<QDEFormRec>(&element);
    const auto& xobject = image ? image->xobject : form ? form->xobject : Ref<QDEXObjectRec>();
    return xobject ? xobject->object : nullObj;
}

/// Gives the layers of the containers around an element, outermost first. Returns false when it is not in the content.
bool findEnclosingLayers(const QDEContentRec& content, const QDEElementRec& element, std::vector<QabObj>& layers) {
    const ContentLevel level;
    // The layer of a container is pushed before the search goes into it and popped if that finds
    // nothing, so that in the end only the containers around the element remain. Those without a
    // layer add null, which counts as visible.
    const auto isAt = [&](size_t index) {
        QDEElementRec& candidate = *content.elements[index];
        if (&candidate == &element) return true;
        const QDEContentRec* inner = contentIn(candidate);
        if (!inner) return false;
        layers.push_back(layerOf(candidate));
        if (findEnclosingLayers(*inner, element, layers)) return true;
        layers.pop_back();
        return false;
    };

    // Hosts ask for one element after the other, in either direction.
    const size_t count = content.elements.size();
    // The search spreads from the last hit at this level: with 10 elements and a last hit at 4 it
    // tries 4, 3, 5, 2, 6 and so on. The limit is needed because elements may have been removed
    // since.
    size_t after = std::min(content.lastFound, count), before = after;
    while (after < count || before > 0) {
        if (after < count && isAt(after++)) return content.lastFound = after - 1, true;
        if (before > 0 && isAt(--before)) return content.lastFound = before, true;
    }
    return false;
}

/// Puts everything in a container into a new one that is marked with the layer.
void moveIntoLayer(QDEContainerRec& container, QabObj layer) {
    // The outer container keeps its own tag and properties; only its content moves one level down.
    auto marked = QDEObjNew<QDEContainerRec>(atom::OC, PropertyList(layer));
    marked->setContent(Ref(container.content()));
    auto content = QDEObjNew<QDEContentRec>();
    content->elements.push_back(std::move(marked));
    container.setContent(std::move(content));
}

}  // namespace

QabObj layerOf(QDEElementRec& element) {
    if (const auto* container = as<QDEContainerRec>(&element)) {
        const PropertyList& list = container->properties;
        return container->tag == atom::OC && !list.isInline() && isDict(list.object()) ? list.object() : nullObj;
    }
    return getDict(xobjectOf(element), atom::OC).value_or(nullObj);
}

bool isLayerVisible(QabObj layer, QDOCContext context) {
    return isNull(layer) || QDOCMDIsCurrentlyVisible(QDOCMDGetFromQabObj(layer), context);
}

bool isLayerDict(QabObj dict) { return isGroupDict(dict) || isMembershipDict(dict); }

}  // namespace nimbrel

using namespace nimbrel;

QDOCMD QDEElementGetOCMD(QDEElement element) {
    return valueOr<QDOCMD>(nullptr, [&] {
        const QabObj layer = layerOf(checked<QDEElementRec>(element));
        return isNull(layer) ? nullptr : QDOCMDGetFromQabObj(layer);
    });
}

void QDEElementSetOCMD(QDEElement element, QDOCMD membership) {
    attempt([&] {
        auto& record = checked<QDEElementRec>(element);
        const QabObj layer = QDOCMDGetQabObj(membership);
        require(isDict(layer));
        if (auto* container = as<QDEContainerRec>(&record))
            moveIntoLayer(*container, layer);
        else if (const QabObj xobject = xobjectOf(record); !isNull(xobject))
            QabDictPut(xobject, atom::OC, layer);
    });
}

void QDEElementRemoveOCMD(QDEElement element) {
    attempt([&] {
        auto& record = checked<QDEElementRec>(element);
        const QabObj layer = layerOf(record);
        if (isNull(layer)) return;
        if (auto* container = as<QDEContainerRec>(&record)) {
            // The container and its tag stay, with an empty property list. A dictionary that is
            // neither a group nor a membership is not touched.
            if (isLayerDict(layer)) container->properties = PropertyList::ofNew(makeDict(QabObjGetDoc(layer)));
        } else {
            QabDictRemove(xobjectOf(record), atom::OC);
        }
    });
}

QUBool QDEElementIsCurrentlyVisible(QDEElement element, QDEContent content, QDOCContext context) {
    // One hidden layer, around the element or its own, is enough to hide it. Without a content, or
    // if the element is not found there, its own layer alone decides, and a failure counts as
    // visible.
    return valueOr<QUBool>(true, [&] {
        auto& record = checked<QDEElementRec>(element);
        std::vector<QabObj> layers;
        if (const auto* around = checkedOrNull<QDEContentRec>(content)) findEnclosingLayers(*around, record, layers);
        layers.push_back(layerOf(record));
        return std::ranges::all_of(layers, [&](QabObj layer) { return isLayerVisible(layer, context); });
    });
}
