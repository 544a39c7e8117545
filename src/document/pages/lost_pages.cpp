/*
 * Looks for losses that a repair could undo, going from one page to its contents, resources and
 * XObject entries. A page look-up that fails counts as null, and the first null object that a
 * repair would find raises NeedsRepair. Sharing `checked` between calls spares common objects a
 * second look.
 */
#include "document/pages/lost_pages.h"

#include "document/document.h"
#include "document/pages/inherited.h"
#include "document/pages/page.h"
#include "objects/document_record.h"
#include "objects/read/xref.h"

namespace nimbrel {

void requireInReach(QDDoc doc, int32_t number, VisitedSet& checked) {
    const auto check = [&](QabObj object) {
        const bool isNew = checked.insert(object);
        if (isNew && isNull(object)) require(!isFoundByRepair(*doc->objects, object), error::NeedsRepair);
        return isNew;
    };
    const QabObj page = valueOr(nullObj, [&] { return QDDocGetPageObjByNum(doc, number); });
    check(page);
    if (const auto* pages = doc->attachments.find<LostPages>())
        for (auto [it, end] = pages->standIns.equal_range(ObjKey(page)); it != end; ++it) check(it->second);

    const QabObj contents = get(page, atom::Contents);
    if (check(contents))
        for (const QabObj part : elementsOf(contents)) check(part);
    // A scan is nothing but a picture among the resources. Those that are lost look as if there were none.
    const QabObj resources = QDDictGetInherited(page, atom::Resources), drawn = get(resources, atom::XObject);
    // The page's own entry may be lost while an ancestor's is found in its place.
    check(get(page, atom::Resources));
    if (isNull(resources))
        for (const QabObj node : ancestorsOf(page)) check(get(node, atom::Resources));
    if (check(drawn))
        for (const auto& [name, object] : pairsOf(drawn)) check(object);
}

}  // namespace nimbrel
