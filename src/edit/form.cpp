#include "edit/form.h"

#include <nimbrel/content_forms.h>

#include "document/number_arrays.h"
#include "edit/parse/parser.h"
#include "objects/access.h"
#include "objects/copy.h"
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

Ref<QDEFormRec> formOf(QabObj stream, QabObj resources) {
    auto form = QDEObjNew<QDEFormRec>();
    form->xobject = QDEWrapperCacheLookup<QDEXObjectRec>(stream);
    if (!has(stream, atom::Resources) && isDict(resources)) {
        const bool canShare = QabObjIsIndirect(resources) && QabObjGetDoc(resources) == QabObjGetDoc(stream);
        QabDictPut(stream, atom::Resources, canShare ? resources : resourcesFor(stream, resources));
    }
    form->resources = getDict(stream, atom::Resources).value_or(resources);
    return form;
}

}  // namespace nimbrel

using namespace nimbrel;

const Ref<QDEContentRec>& QDEFormRec::obtainContent() {
    if (!content_) {
        if (const auto own = getDict(xobject->object, atom::Resources)) resources = *own;
        auto parsed = QDEContentParse(xobject->object, resources, contentReplaced);
        parsed->attributes = attributesOf(xobject->object);
        content_ = std::move(parsed);
    }
    return content_;
}

QUFixedMatrix QDEFormRec::placement() const {
    QUFixedMatrix own;
    QDArrayToFixedMatrix(get(xobject->object, atom::Matrix), &own);
    QUFixedMatrix placed;
    QUFixedMatrixConcat(&placed, &matrix, &own);
    return placed;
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

QUFixedRect QDEFormRec::contentBox() {
    const ContentLevel level;
    const QUFixedRect box = obtainContent()->boundingBox();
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
        auto form = formOf(*xobject, resources ? *resources : nullObj);
        form->setMatrix(*matrix);
        return form.release();
    });
}

void QDEFormGetQabObj(QDEForm form, QabObj* xobject) {
    guarded([&] { setIfGiven(xobject, checked<QDEFormRec>(form).xobject->object); });
}

QDEContent QDEFormGetContent(QDEForm form) {
    return guarded([&] { return Ref(checked<QDEFormRec>(form).obtainContent()).release(); });
}

QDEForm QDEFormCreateClone(QDEForm form) {
    return guarded([&] {
        const auto& source = checked<QDEFormRec>(form);
        const QabDoc doc = QabObjGetDoc(source.xobject->object);
        const QabObj stream = QabObjCopy(source.xobject->object, doc, /*deep=*/false);
        QabObj resources = get(stream, atom::Resources);
        if (isNull(resources)) resources = source.resources;
        if (QabObjIsIndirect(resources)) resources = QabObjCopy(resources, doc, /*deep=*/false);
        if (!isNull(resources)) QabDictPut(stream, atom::Resources, resources);

        auto clone = formOf(stream, resources);
        clone->setMatrix(source.realMatrix);
        clone->gstate = source.gstate;
        return clone.release();
    });
}

QUBool QDEFormHasXGroup(QDEForm form) {
    return guarded([&] { return has(checked<QDEFormRec>(form).xobject->object, atom::Group); });
}

QDEXGroup QDEFormAcquireXGroup(QDEForm form) {
    return guarded([&]() -> QDEXGroup {
        const QabObj group = get(checked<QDEFormRec>(form).xobject->object, atom::Group);
        return isNull(group) ? nullptr : QDEWrapperCacheLookup<QDEXGroupRec>(group).release();
    });
}

void QDEFormSetXGroup(QDEForm form, QDEXGroup group) {
    guarded([&] {
        const QabObj stream = checked<QDEFormRec>(form).xobject->object;
        const QabObj dictionary = checked<QDEXGroupRec>(group).object;
        if (ObjKey(get(stream, atom::Group)) == ObjKey(dictionary)) return;
        QabDictPut(stream, atom::Group, storableIn(QabObjGetDoc(stream), dictionary));
    });
}
