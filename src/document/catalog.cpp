// The catalog's entries that say how a document is shown and what kind of document it is.
#include <algorithm>

#include "document/document.h"
#include "document/remote.h"
#include "objects/copy.h"
#include "support/atoms.h"

namespace nimbrel {
namespace {

/// A catalog entry whose names hosts know by number. An empty name marks a number without a meaning.
struct NumberedNames {
    std::string_view key;
    std::array<std::string_view, 8> names;

    std::string_view nameOf(int32_t number) const { return size_t(number) < names.size() ? names[number] : ""; }

    int32_t read(QDDoc doc, int32_t fallback) const {
        return valueOr(fallback, [&] {
            const std::string_view name = atomName(getName(catalogOf(doc), atomOf(key)).value_or(atom::Empty));
            const auto found = std::ranges::find(names, name);
            return name.empty() || found == names.end() ? fallback : int32_t(found - names.begin());
        });
    }

    /// A number without a name removes the entry.
    void write(QDDoc doc, int32_t number) const {
        QabDictPut(catalogOf(doc), atomOf(key), nameOf(number).empty() ? nullObj : makeName(atomOf(nameOf(number))));
    }
};

constexpr NumberedNames pageModes = {
    "PageMode", {"", "UseNone", "UseThumbs", "UseOutlines", "FullScreen", "", "UseOC", "UseAttachments"}};
constexpr NumberedNames layouts = {
    "PageLayout",
    {"", "SinglePage", "OneColumn", "TwoColumnLeft", "TwoColumnRight", "TwoPageLeft", "TwoPageRight", ""}};

/// A new root, or a copy of one that stands in the catalog itself, where no item could refer to it.
QabObj makeOutlineRoot(QDDoc doc, QabObj direct) {
    const std::lock_guard lock(lockOf(doc->objects));
    // Another thread may have been faster.
    if (const QabObj made = get(catalogOf(doc), atom::Outlines); isDict(made) && QabObjIsIndirect(made)) return made;
    const KeepDirtyState readingIsNoChange(doc->objects);
    const QabObj root =
        isDict(direct)
            ? indirectCopyOf(doc->objects, direct)
            : makeIndirectDict(doc->objects, {{atom::Count, makeInt(0)}, {atom::Type, makeName(atom::Outlines)}});
    QabDictPut(catalogOf(doc), atom::Outlines, root);
    return root;
}

}  // namespace

bool QDDocHasPDFAOutputIntent(QDDoc doc) {
    return doc && std::ranges::any_of(elementsOf(get(catalogOf(doc), "OutputIntents"_atom)), [](QabObj intent) {
               return isName(get(intent, atom::S), "GTS_PDFA1"_atom) || isName(get(intent, atom::S), "ISO_PDFE1"_atom);
           });
}

bool QDDocTestSigFlags(QDDoc doc) {
    constexpr int32_t signaturesExist = 1, appendOnly = 2, both = signaturesExist | appendOnly;
    return doc && (getInt(get(catalogOf(doc), atom::AcroForm), "SigFlags"_atom).value_or(0) & both) == both;
}

}  // namespace nimbrel

using namespace nimbrel;

QabObj QDDocGetOpenAction(QDDoc doc) {
    return guarded([&] { return get(catalogOf(doc), atom::OpenAction); });
}

void QDDocSetOpenAction(QDDoc doc, QabObj action) {
    guarded([&] { QabDictPut(catalogOf(doc), atom::OpenAction, action); });
}

void QDDocRemoveOpenAction(QDDoc doc) { QDDocSetOpenAction(doc, nullObj); }

int32_t QDDocGetPageMode(QDDoc doc) {
    return guarded([&] { return pageModes.read(doc, QDPageModeUseNone); });
}

void QDDocSetPageMode(QDDoc doc, int32_t mode) {
    if (!pageModes.nameOf(mode).empty()) guarded([&] { pageModes.write(doc, mode); });
}

QUBool QDDocGetFullScreen(QDDoc doc) { return QDDocGetPageMode(doc) == QDPageModeFullScreen; }

void QDDocSetFullScreen(QDDoc doc, QUBool fullScreen) {
    QDDocSetPageMode(doc, fullScreen ? QDPageModeFullScreen : QDPageModeUseNone);
}

int32_t QDDocGetLayoutMode(QDDoc doc) {
    return guarded([&] { return layouts.read(doc, QDLayoutNone); });
}

void QDDocSetLayoutMode(QDDoc doc, int32_t layout) {
    if (doc) guarded([&] { layouts.write(doc, layout); });
}

QabObj QDDocGetBookmarkRoot(QDDoc doc) {
    return guarded([&] {
        if (!doc || isNull(catalogOf(doc))) return nullObj;
        // Fetched first, or an outline that cannot be had would be taken for a missing one.
        require(QDDocRemoteFetchGroup(doc, atom::Outlines), error::FileTimeout);
        const QabObj root = get(catalogOf(doc), atom::Outlines);
        if (isDict(root) && QabObjIsIndirect(root)) return root;
        require(isNull(root) || isDict(root), error::BadBookmark);
        return makeOutlineRoot(doc, root);
    });
}

QUBool QDDocIsXFA(QDDoc doc) {
    return guarded(
        [&] { return valueOr(false, [&] { return has(get(catalogOf(doc), atom::AcroForm), "XFA"_atom); }); });
}
