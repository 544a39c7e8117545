/*
 * Passes the entries of a resource dictionary to the host's procedures, category by category. Both
 * entry points, for a page and for a form, fetch their dictionary and hand it to
 * QDPageEnumResourcesCore, which stops as soon as a procedure returns false. Fonts and XObjects
 * are looked up again by name, so that the host gets their cached records instead of bare objects.
 * Nested resources are not followed.
 */
#include "fonts/enumeration/page_resources.h"

#include <nimbrel/pages.h>

#include <algorithm>

#include "document/resources/resource_cache.h"
#include "document/resources/xobject.h"
#include "fonts/font_record.h"
#include "objects/access.h"
#include "support/atoms.h"

namespace nimbrel {
namespace {

/// False when a procedure has stopped the walk.
bool enumerateCategory(QabObj resources, DictPair category, const QDResourceEnumProcs& procs, void* clientData) {
    const auto text = [](QUAtom name) { return atomName(name).data(); };
    // Procedure sets are a list of names, not a dictionary, so they are walked by element.
    if (category.key == atom::ProcSet && procs.procSet)
        return std::ranges::all_of(elementsOf(category.value),
                                   [&](QabObj name) { return procs.procSet(text(QabNameValue(name)), clientData); });

    return std::ranges::all_of(pairsOf(category.value), [&](const DictPair& entry) -> bool {
        // A name with a null value counts as absent, and looking up its record is avoided.
        if (isNull(entry.value)) return true;
        if (category.key == atom::ColorSpace && procs.colorSpace)
            return procs.colorSpace(text(entry.key), entry.value, clientData);
        if (category.key == atom::Font && procs.font)
            return procs.font(QDResCacheAcquireFont(entry.key, resources), text(entry.key), clientData);
        if (category.key == atom::XObject && procs.xobject)
            return procs.xobject(acquireXObject(entry.key, resources), text(entry.key), clientData);
        return true;
    });
}

}  // namespace

QDFont QDResCacheAcquireFont(QUAtom name, QabObj resources, bool* created) {
    // Cleared first, so that the caller reads false even when the lookup fails.
    if (created) *created = false;
    const QabObj dict = findResource(resources, atom::Font, name);
    QDFont font = nullptr;
    // Whatever the cause, a font that cannot be loaded is reported as not found. A null font
    // without a failure passes through.
    require(attempt([&] { font = QDResCacheAcquireFont(dict, created); }) == 0, error::FontNotFound);
    return font;
}

void QDPageEnumResourcesCore(QabObj resources, const QDResourceEnumProcs& procs, void* clientData) {
    // A failure to load one font or XObject is not caught here, so it ends the whole enumeration.
    for (const DictPair& category : pairsOf(resources))
        if (!enumerateCategory(resources, category, procs, clientData)) return;
}

}  // namespace nimbrel

using namespace nimbrel;

void QDPageEnumResources(QDPage page, const QDResourceEnumProcs* procs, void* clientData) {
    // A null page or procedure table makes the call do nothing.
    if (page && procs) guarded([&] { QDPageEnumResourcesCore(QDPageGetQabResources(page), *procs, clientData); });
}

void QDFormEnumResources(QDXObject form, const QDResourceEnumProcs* procs, void* clientData) {
    if (form && procs)
        guarded([&] { QDPageEnumResourcesCore(get(form->object, atom::Resources), *procs, clientData); });
}
