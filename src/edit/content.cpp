/*
 * Holds the tree of page elements together: a content lists elements, and groups and containers
 * among them hold further contents. Bounding boxes and copies are worked out by recursion through
 * that tree. The calls for hosts below resolve their handles inside guarded and then work on the
 * list of a single content, without going down into nested ones.
 */
#include "edit/content.h"

#include <algorithm>
#include <unordered_set>

#include "edit/resources/colour_space.h"
#include "edit/text/text.h"
#include "support/atoms.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

/// Keeps the first of equal objects, in the order in which they come.
class DistinctObjects {
public:
    // The set tells whether an object is new, and the vector keeps the order, which the set alone
    // would lose.
    void add(QDEObject object) {
        if (seen_.insert(object).second) objects_.push_back(object);
    }
    const std::vector<QDEObject>& objects() const { return objects_; }

private:
    std::unordered_set<QDEObject> seen_;
    std::vector<QDEObject> objects_;
};

void addFonts(DistinctObjects& fonts, const QDETextRec& text) {
    for (const auto& run : text.runs) fonts.add(run->font.object());
}

void addColorSpaces(DistinctObjects& spaces, const PaintedElement& element) {
    if (!element.gstate) return;
    spaces.add(element.gstate->fillColor.space);
    spaces.add(element.gstate->strokeColor.space);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUFixedRect QDEContentRec::boundingBox() const {
    // One FormBoxes serves the whole walk and is handed down through contentBox to nested
    // contents.
    FormBoxes boxes;
    return boundingBox(boxes);
}

QUFixedRect QDEContentRec::boundingBox(FormBoxes& known) const {
    const ContentLevel level;
    // An empty content gives back noBox unchanged.
    QUFixedRect box = noBox;
    for (const auto& element : elements) box = united(box, element->contentBox(known));
    return box;
}

Ref<QDEContentRec> QDEContentRec::copy() const {
    const ContentLevel level;
    auto copy = QDEObjNew<QDEContentRec>(*this);
    // Until this is done, both contents refer to the same elements.
    for (auto& element : copy->elements) element = element->copy(QDECopyState);
    return copy;
}

// Empties the other content as it goes, so that one should not be read for its elements
// afterwards. A new member that belongs to the content has to be added here, or it is lost.
void QDEContentRec::takeOver(QDEContentRec& other) {
    attributes = other.attributes;
    elements = std::move(other.elements);
    inlineObjects = std::move(other.inlineObjects);
    defaultGray = std::move(other.defaultGray);
    defaultRGB = std::move(other.defaultRGB);
    defaultCMYK = std::move(other.defaultCMYK);
    usedResources = std::move(other.usedResources);
    missingResources = std::move(other.missingResources);
    standIns = std::move(other.standIns);
}

Ref<QDEElementRec> QDEGroupRec::copy(uint32_t flags) const {
    auto copy = copyOf(*this, flags);
    // Gives the new group a content of its own, so that adding elements to one group does not
    // alter the other.
    if (content) copy->content = content->copy();
    return copy;
}

void QDEContainerRec::setContent(Ref<QDEContentRec> content) {
    // A group that is already there is kept and only its content changes, so references to the
    // group stay good.
    if (!group) group = QDEObjNew<QDEGroupRec>();
    group->content = std::move(content);
}

Ref<QDEElementRec> QDEContainerRec::copy(uint32_t flags) const {
    auto copy = copyOf(*this, flags);
    copy->properties = properties.copy();
    // The temporary copy lives until the end of the statement, so the new Ref takes hold before
    // the old one lets go.
    if (group) copy->group = Ref(as<QDEGroupRec>(group->copy(flags).get()));
    return copy;
}

QDEContent QDEContentCreate() {
    return guarded([] { return QDEObjNew<QDEContentRec>(); });
}

int32_t QDEContentGetNumElems(QDEContent content) {
    return guarded([&] { return int32_t(checked<QDEContentRec>(content).elements.size()); });
}

QDEElement QDEContentGetElem(QDEContent content, int32_t index) {
    return guarded([&] { return elementAt(checked<QDEContentRec>(content).elements, index); });
}

void QDEContentAddElem(QDEContent content, int32_t after, QDEElement element) {
    guarded([&] { insertAfter(checked<QDEContentRec>(content).elements, after, checked<QDEElementRec>(element)); });
}

void QDEContentRemoveElem(QDEContent content, int32_t index) {
    guarded([&] {
        auto& elements = checked<QDEContentRec>(content).elements;
        // An index out of range is ignored, whereas QDEClipRemoveElems fails for one.
        if (index >= 0 && size_t(index) < elements.size()) elements.erase(index);
    });
}

void QDEContentGetAttrs(QDEContent content, QDEContentAttrs* attrs, int32_t size) {
    guarded([&] { copyAtMost(&checked<QDEContentRec>(content).attributes, sizeof *attrs, attrs, size); });
}

QDEColorSpace QDEContentGetDefaultColorSpace(QDEContent content, QUAtom name) {
    return guarded([&]() -> QDEColorSpace {
        const auto& record = checked<QDEContentRec>(content);
        if (name == atom::DefaultGray) return record.defaultGray.get();
        if (name == atom::DefaultRGB) return record.defaultRGB.get();
        // Null stands both for a name that is none of the three and for a default that is not set.
        return name == "DefaultCMYK"_atom ? record.defaultCMYK.get() : nullptr;
    });
}

int32_t QDEContentGetResources(QDEContent content, int32_t kind, QDEObject* resources) {
    return guarded([&] {
        const auto& elements = checked<QDEContentRec>(content).elements;
        constexpr int32_t unsupportedKind = 1;
        // Comes before the general check, which would otherwise refuse this kind with a less
        // telling error.
        require(kind != unsupportedKind, error::NotImplemented);
        require(kind == QDEResourceFonts || kind == QDEResourceColorSpaces);

        DistinctObjects found;
        // Fonts and spaces inside containers and groups are not found, as only the content's own
        // elements are visited.
        for (const auto& element : elements) {
            const auto* text = as<QDETextRec>(element.get());
            const auto* painted = as<PaintedElement>(element.get());
            if (kind == QDEResourceFonts && text) addFonts(found, *text);
            if (kind == QDEResourceColorSpaces && painted) addColorSpaces(found, *painted);
        }
        // With null, a host learns the count alone and can then pass an array. That array must
        // have room for all of them, since no size is given.
        if (resources) std::ranges::copy(found.objects(), resources);
        return int32_t(found.objects().size());
    });
}
