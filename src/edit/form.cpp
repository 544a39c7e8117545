#include "edit/form.h"

#include <nimbrel/content_forms.h>

#include "content/interpreter/content_data.h"
#include "document/number_arrays.h"
#include "document/resources/resource_parts.h"
#include "edit/guests.h"
#include "edit/images/filters.h"
#include "edit/images/image.h"
#include "edit/page_resources.h"
#include "edit/parse/parser.h"
#include "edit/paths/outline.h"
#include "edit/shading.h"
#include "edit/write/content_writer.h"
#include "objects/access.h"
#include "objects/change_count.h"
#include "objects/copy.h"
#include "objects/document.h"
#include "objects/streams/stream.h"
#include "support/complete.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

/// A direct copy of resources, in which the form does not draw itself.
QabObj resourcesFor(QabObj form, QabObj resources) {
    const QabObj copy = storableIn(QabObjGetDoc(form), resources);
    const QabObj xobjects = directCopyOf(get(copy, atom::XObject));
    for (const DictPair& entry : pairsOf(xobjects))
        if (ObjKey(entry.value) == ObjKey(form)) QabDictRemove(xobjects, entry.key);
    if (isDict(xobjects)) QabDictPut(copy, atom::XObject, xobjects);
    return copy;
}

/// The box of a path has room for a line even where there is none, so that a background would never fit into its form.
QUFixedRect inkBoxOf(QDEElementRec& element) {
    if (const auto* shading = as<QDEShadingRec>(&element)) return shading->paintedBox(RadialExtend::Honour);
    const auto* path = as<QDEPathRec>(&element);
    if (!path || path->segments.empty() || path->paintOp & QDEPathStroke) return element.boundingBox();
    return toFixed(QDEPathDataToRipPath(*path, path->exactMatrix()).bbox);
}

/// The box of a text ends where the widths of its glyphs say, but slanted letters and accents reach further.
QUFixedRect roomFor(QDEElementRec& element) {
    auto* text = as<QDETextRec>(&element);
    if (!text || text->runs.empty()) return inkBoxOf(element);
    float size = 0;
    for (int32_t run = 0; run < std::ssize(text->runs); ++run) size = std::max(size, QDETextRunGetFontSize(text, run));
    return toFixed(widenRect(toRect(text->boundingBox()), size, size));
}

/// What the clip of an element leaves of a box; noBox for nothing.
QUFixedRect clipped(QUFixedRect box, const QDEElementRec& element) {
    if (element.clip)
        for (const auto& clip : element.clip->elements)
            if (as<QDEPathRec>(clip.get()) && !YRipRectIntersect(box, box, inkBoxOf(*clip))) return noBox;
    return box;
}

/// What lies beyond the reach of fixed point counts as being at its edge.
bool fits(QDEElementRec& element, const QUFixedRect& box) {
    constexpr float rounding = 0.001F;
    return YRipBoxContains(widenRect(toRect(box), rounding, rounding), toRect(clipped(inkBoxOf(element), element)));
}

/// Takes in what does not fit into the old box, if there is one.
void addContentTo(QUFixedRect& box, const std::optional<QUFixedRect>& oldBox, const QDEContentRec& content) {
    const ContentLevel level;
    for (const auto& element : content.elements) {
        if (const QDEContentRec* inner = contentIn(*element))
            addContentTo(box, oldBox, *inner);
        else if (!oldBox || !fits(*element, *oldBox))
            box = united(box, clipped(roomFor(*element), *element));
    }
}

/// The BBox for a form's new content. The old one stays where it can, since the appearance of an annotation is scaled
/// by it. It is all zeros for a content that paints nothing.
QUFixedRect boxFor(const QDEContentRec& content, const std::optional<QUFixedRect>& oldBox) {
    QUFixedRect box = oldBox.value_or(noBox);
    addContentTo(box, oldBox, content);
    return isNoBox(box) ? QUFixedRect{} : box;
}

/// The new BBox, with the sides of the old one where these stay. They may be more than fixed point can hold.
QabObj boxEntry(QabDoc doc, const QUFixedRect& box, const YRipRect& old) {
    const auto side = [exact = toRect(box), fixed = toRect(toFixed(old)), &old](float YRipRect::*which) {
        return makeReal(exact.*which == fixed.*which ? old.*which : exact.*which);
    };
    return makeArray(doc,
                     {side(&YRipRect::left), side(&YRipRect::bottom), side(&YRipRect::right), side(&YRipRect::top)});
}

/// Clips what reaches out of a form's BBox to that. When a host has changed the form, its BBox takes in all that it
/// paints, and what was cut off before must not show then.
class BoxClipper {
public:
    explicit BoxClipper(const YRipRect& box) : box_(toFixed(box)) {
        frame_->add(QDERect, {box.left, box.bottom, box.width(), box.height()});
        frame_->paintOp = QDEPathFill;
    }

    void clip(const QDEContentRec& content) {
        for (std::vector waiting{&content}; !waiting.empty();) {
            const QDEContentRec& next = *waiting.back();
            waiting.pop_back();
            for (const auto& element : next.elements)
                if (const auto* container = as<QDEContainerRec>(element.get()))
                    waiting.push_back(container->content());
                else if (!isInside(*element))
                    element->clip = narrowed(element->clip);
        }
    }

private:
    bool isInside(QDEElementRec& element) const {
        return valueOr(false, [&] { return fits(element, box_); });
    }

    /// Elements in a row often share their clip, and go on doing so.
    const Ref<QDEClipRec>& narrowed(const Ref<QDEClipRec>& clip) {
        if (narrowed_ && clip == clip_) return narrowed_;
        clip_ = clip;
        narrowed_ = clip ? QDEObjNew<QDEClipRec>(*clip) : QDEObjNew<QDEClipRec>();
        narrowed_->elements.insert(0, frame_);
        return narrowed_;
    }

    const QUFixedRect box_;
    const Ref<QDEPathRec> frame_ = QDEObjNew<QDEPathRec>();
    Ref<QDEClipRec> clip_, narrowed_;
};

/// What a stream's dictionary says about the data or the resources that it had.
bool belongsToData(QUAtom key) {
    return key == atom::Resources || key == atom::Length || key == atom::Filter || key == atom::DecodeParms;
}

/// The pictures and forms that a content names.
std::map<QUAtom, Ref<QDEXObjectRec>> namedIn(const QDEContentRec& content, QabObj resources) {
    return complete([&] {
        std::map<QUAtom, Ref<QDEXObjectRec>> named;
        const QabObj xobjects = get(resources, atom::XObject);
        for (const auto& [category, name] : content.usedResources)
            if (const auto xobject = category == atom::XObject ? getStream(xobjects, name) : std::nullopt)
                named[name] = QDEWrapperCacheLookup<QDEXObjectRec>(*xobject);
        return named;
    });
}

/// By their names, and what these stood for.
using ExchangedXObjects = std::map<std::pair<QUAtom, ObjKey>, Ref<QDEXObjectRec>>;

/// An element that draws an XObject where `old` draws one of another kind; null for what is neither.
Ref<QDEElementRec> elementInPlaceOf(const PaintedElement& old, QUAtom name, QabObj xobject) {
    const auto placed = [&](const auto& element) {
        element->name = name;
        element->setMatrix(old.realMatrix);
        element->clip = old.clip;
        element->gstate = old.gstate;
        return element;
    };
    const auto subtype = getName(xobject, atom::Subtype);
    if (subtype == atom::Form) return placed(formOf(xobject, nullObj));
    if (subtype != atom::Image) return nullptr;
    const GStatePtr state = old.gstate ? old.gstate : defaultGState();
    return placed(imageOf(xobject, Ref(as<QDEColorSpaceRec>(state->fillColor.space))));
}

/// Has elements draw what is in the place of their XObjects now. Those that cannot go.
void exchangeXObjects(QDEContentRec& content, const ExchangedXObjects& exchanged) {
    const ContentLevel level;
    for (size_t index = content.elements.size(); index-- > 0;) {
        QDEElementRec& element = *content.elements[index];
        if (QDEContentRec* inner = contentIn(element)) exchangeXObjects(*inner, exchanged);
        auto* image = as<QDEImageRec>(&element);
        auto* form = as<QDEFormRec>(&element);
        const QDEXObjectRec* old = image ? image->xobject.get() : form ? form->xobject.get() : nullptr;
        const QUAtom name = image ? image->name : form ? form->name : 0;
        const auto found = old ? exchanged.find({name, ObjKey(old->object)}) : exchanged.end();
        if (found == exchanged.end()) continue;
        const QabObj xobject = found->second ? found->second->object : nullObj;
        const auto subtype = getName(xobject, atom::Subtype);
        if (image && subtype == atom::Image) {
            image->drawInstead(found->second);
        } else if (form && subtype == atom::Form) {
            form->xobject = found->second;
            form->forgetContent();
        } else if (auto other = elementInPlaceOf(static_cast<PaintedElement&>(element), name, xobject)) {
            content.elements[index] = std::move(other);
        } else {
            content.elements.erase(index);
        }
    }
}

QDEContentAttrs attributesOf(QabObj form) {
    QDEContentAttrs attrs{.formType = getInt(form, atom::FormType).value_or(0), .xuid = get(form, atom::XUID)};
    if (has(form, atom::Matrix)) {
        attrs.flags = QDEContentHasFormMatrix;
        QDArrayToFixedMatrix(get(form, atom::Matrix), &attrs.formMatrix);
    }
    QDArrayToFixedRect(get(form, atom::BBox), &attrs.formBBox);
    return attrs;
}

}  // namespace

void QDEFormUpdateFromContent(QDEFormRec& form, QDEContentRec& content, bool newBox) {
    const QabObj stream = form.xobject->whole();
    const NewBundle made(stream);
    const QabDoc doc = QabObjGetDoc(stream);
    constexpr QUFixed far = 32000 * QUFixedOne;  // given
    QDEContentAttrs attrs{.formType = 1, .formBBox = {.left = -far, .top = far, .right = far, .bottom = -far}};
    const auto exactBox = readRect(get(stream, atom::BBox));
    const auto oldBox = exactBox ? std::optional(toFixed(*exactBox)) : std::nullopt;
    // Where the extent cannot be told, nothing is cut off.
    if (newBox) attrs.formBBox = valueOr(attrs.formBBox, [&] { return boxFor(content, oldBox); });

    const bool isKnown = &content == form.knownContent();
    if (isKnown) {
        form.followResources();
        settleGuests(content, doc);
    }
    const uint32_t keepRuns = QabDocGetFlags(doc) & QDDocFlagKeepTextRuns ? QDEWriteKeepRuns : 0;
    const ObjectId id{QabObjGetID(stream), uint16_t(QabObjGetGeneration(stream))};
    auto [written, resources, standIns] =
        QDEContentWrite(content, QDEWriteForForm | keepRuns, &attrs, doc, reusableFilters(stream), id);
    // Fixed-point numbers would change a small matrix and cut a large box, so both are taken over as they are.
    const bool keepsBox = oldBox && (!newBox || toRect(attrs.formBBox) == toRect(*oldBox));
    if (oldBox && !keepsBox) QabDictPut(written, atom::BBox, boxEntry(doc, attrs.formBBox, *exactBox));
    for (const auto& [key, value] : pairsOf(stream))
        if ((!has(written, key) && !belongsToData(key)) || (key == atom::BBox && keepsBox))
            QabDictPut(written, key, QabObjCopyDirect(doc, value));
    handDownResources(stream, resources);
    QabDictPut(written, atom::Resources, resources);
    auto named = namedIn(content, resources);
    QabStreamCopySource(stream, written);
    QabObjDestroy(written);

    if (isKnown) content.standIns = std::move(standIns);
    if (isKnown) form.named = std::move(named);
    ++form.xobject->hostsContents;
    if (isKnown) form.hostsContents = form.xobject->hostsContents;
}

Ref<QDEFormRec> formOf(QabObj stream, QabObj resources) {
    auto form = QDEObjNew<QDEFormRec>();
    form->xobject = QDEWrapperCacheLookup<QDEXObjectRec>(stream);
    if (!has(stream, atom::Resources) && isDict(resources)) {
        const bool canShare = QabObjIsIndirect(resources) && QabObjGetDoc(resources) == QabObjGetDoc(stream);
        QabDictPut(stream, atom::Resources, canShare ? resources : resourcesFor(stream, resources));
    }
    return form;
}

}  // namespace nimbrel

using namespace nimbrel;

bool QDEFormRec::hasNewData() {
    // The same text may stand for other fonts, colours and transparency.
    if (xobject->hostsContents > hostsContents) return true;
    const uint32_t lastChange = lastChangeOf(xobject->object);
    if (lastChange == lastChange_) return false;
    if (MD5Digest(decodeContent(xobject->object).bytes) != digest_) return true;
    lastChange_ = lastChange;
    return false;
}

void QDEFormRec::followResources() {
    if (namedSources_.areUnchanged()) return;
    // Other data may mean something else by the same names, and so may the resources of another page.
    if (!getDict(xobject->object, atom::Resources) || hasNewData()) return;
    std::map<QUAtom, Ref<QDEXObjectRec>> namedNow;
    Sources sources = Sources::of([&] { namedNow = namedIn(*content_, get(xobject->object, atom::Resources)); });
    ExchangedXObjects exchanged;
    for (const auto& [name, old] : named)
        if (const auto& now = namedNow[name]; now != old) exchanged[{name, ObjKey(old->object)}] = now;
    if (!exchanged.empty()) exchangeXObjects(*content_, exchanged);
    std::erase_if(namedNow, [](const auto& entry) { return !entry.second; });
    named = std::move(namedNow);
    namedSources_ = std::move(sources);
}

const Ref<QDEContentRec>& QDEFormRec::obtainContent() {
    if (content_ && !hasNewData()) {
        followResources();
    } else {
        const NewBundle made;
        const std::vector<QabObj> lenders = xobject->lenders();
        const QabObj resources =
            getDict(xobject->object, atom::Resources).value_or(lenders.empty() ? nullObj : lenders.back());
        // In a content that a host has made, texts without runs are kept.
        auto parsed = QDEContentParse(xobject->object, resources, /*keepEmptyTexts=*/xobject->hostsContents > 0, text);
        parsed->attributes = attributesOf(xobject->object);
        if (!isNull(parsed->attributes.xuid)) xobject->handOut();
        if (const auto box = readRect(get(xobject->object, atom::BBox))) BoxClipper(*box).clip(*parsed);
        named = namedIn(*parsed, resources);
        namedSources_ = {};
        hostsContents = xobject->hostsContents;
        lastChange_ = lastChangeOf(xobject->object);
        digest_ = MD5Digest(decodeContent(xobject->object).bytes);
        content_ = std::move(parsed);
    }
    return content_;
}

QUFixedMatrix QDEFormRec::placement() const {
    return toFixed(readMatrix(get(xobject->object, atom::Matrix)).then(toMatrix(realMatrix)));
}

QUFixedQuad QDEFormRec::placed(const QUFixedRect& box, QUFixedRect& bounds) const {
    QUFixedQuad quad = cornersOf(box);
    const QUFixedMatrix matrix = placement();
    bounds = QUFixedMatrixTransformQuad(&matrix, quad);
    return quad;
}

QUFixedRect QDEFormRec::boundingBox() {
    QUFixedRect box{}, bounds;
    QDArrayToFixedRect(get(xobject->object, atom::BBox), &box);
    placed(box, bounds);
    return bounds;
}

QUFixedRect QDEFormRec::contentBox(FormBoxes& known) {
    // A form that draws itself paints nothing more by that.
    const auto [found, isNew] = known.try_emplace(ObjKey(xobject->object), noBox);
    QUFixedRect& box = found->second;
    if (isNew) box = obtainContent()->boundingBox(known);
    if (isNoBox(box)) return box;
    QUFixedRect bounds;
    placed(box, bounds);
    return bounds;
}

QUFixedQuad QDEFormRec::quad() {
    QUFixedRect box{}, bounds;
    QDArrayToFixedRect(get(xobject->object, atom::BBox), &box);
    return placed(box, bounds);
}

QDEForm QDEFormCreateFromQabObj(const QabObj* xobject, const QabObj* resources, const QUFixedMatrix* matrix) {
    return guarded([&] {
        require(xobject && matrix);
        const NewBundle made;
        auto form = formOf(*xobject, resources ? *resources : nullObj);
        form->setMatrix(*matrix);
        return form;
    });
}

void QDEFormGetQabObj(QDEForm form, QabObj* xobject) {
    guarded([&] { setIfGiven(xobject, checked<QDEFormRec>(form).xobject->handOut()); });
}

QDEContent QDEFormGetContent(QDEForm form) {
    return guarded([&] { return Ref(checked<QDEFormRec>(form).obtainContent()); });
}

void QDEFormSetContent(QDEForm form, QDEContent content) {
    guarded(
        [&] { QDEFormUpdateFromContent(checked<QDEFormRec>(form), checked<QDEContentRec>(content), /*newBox=*/true); });
}

QDEForm QDEFormCreateClone(QDEForm form) {
    return guarded([&] {
        const auto& source = checked<QDEFormRec>(form);
        const NewBundle made;
        OwnCopies copies;
        auto clone = formOf(ownCopyOf(source.xobject->object, copies), nullObj);
        for (const QabObj lender : source.xobject->lenders()) clone->xobject->wasReadWith(lender);
        clone->setMatrix(source.realMatrix);
        clone->gstate = source.gstate;
        clone->text = source.text;
        return clone;
    });
}

QUBool QDEFormHasXGroup(QDEForm form) {
    return guarded([&] { return has(checked<QDEFormRec>(form).xobject->object, atom::Group); });
}

QDEXGroup QDEFormAcquireXGroup(QDEForm form) {
    return guarded([&]() -> Ref<QDEXGroupRec> {
        const QabObj group = get(checked<QDEFormRec>(form).xobject->object, atom::Group);
        return isNull(group) ? nullptr : QDEWrapperCacheLookup<QDEXGroupRec>(group);
    });
}

void QDEFormSetXGroup(QDEForm form, QDEXGroup group) {
    guarded([&] {
        const QabObj stream = checked<QDEFormRec>(form).xobject->object;
        const NewBundle made(stream);
        const QabObj dictionary = checked<QDEXGroupRec>(group).object;
        if (ObjKey(get(stream, atom::Group)) == ObjKey(dictionary)) return;
        QabDictPut(stream, atom::Group, storableIn(QabObjGetDoc(stream), dictionary));
    });
}
