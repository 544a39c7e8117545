#include "save/unused_images.h"

#include <unordered_map>

#include "content/interpreter/inline_image.h"
#include "document/page_work.h"
#include "save/page_xobjects.h"
#include "save/save_job.h"
#include "support/limits.h"
#include "support/unchecked_budget.h"

namespace nimbrel {
namespace {

/// A name may end one stream and its operator begin the next, so the streams are read as one.
Bytes readContents(QabObj page) {
    Bytes text;
    for (const QabObj stream : listOf(get(page, atom::Contents))) {
        if (!isStream(stream)) continue;
        const Bytes part = openStream(stream)->readAll(limit::scannedContentBytes - text.size());
        text.insert(text.end(), part.begin(), part.end());
        text.push_back('\n');
        require(text.size() < limit::scannedContentBytes, error::TooComplex);
    }
    return text;
}

/// The names in `images` that the page draws, in the order of their first use. Throws if it cannot be read to its end.
std::vector<QUAtom> drawnImages(QabObj page, QabObj resources, QabObj images) {
    const Bytes text = readContents(page);
    const size_t listed = QabDictLength(images);
    std::vector<QUAtom> drawn;
    std::unordered_set<QUAtom> seen;
    std::string operand;
    ContentReader content(nullObj, text);
    for (ContentToken token; drawn.size() < listed && (token = content.next()).kind != ContentToken::Kind::End;) {
        if (token.kind == ContentToken::Kind::Name) {
            operand = token.text.substr(1);
        } else if (token.isKeyword("Do")) {
            const QUAtom name = atomOf(operand);
            if (has(images, name) && seen.insert(name).second) drawn.push_back(name);
        } else if (token.isKeyword("BI")) {
            readInlineImage(content, QabObjGetDoc(resources), resources);
        }
    }
    return drawn;
}

bool listsOnlyImages(QabObj xobjects) {
    const std::vector<DictPair> entries = pairsOf(xobjects);
    const auto isImage = [](const DictPair& entry) { return getName(entry.value, atom::Subtype) == atom::Image; };
    return !entries.empty() && std::ranges::all_of(entries, isImage);
}

void QDPageRemoveUnusedImages(QabObj page, QabObj resources, QabObj images, BorrowerSearch& borrowers) {
    const std::vector<QUAtom> drawn = drawnImages(page, resources, images);
    if (drawn.size() == size_t(QabDictLength(images))) return;
    if (!borrowers.findsIn(page, resources)) keepOnly(drawn, page, resources, images);
}

/// No page inherits them any more.
void removeResourcesOfNodes(std::span<const QabObj> pages) {
    VisitedSet nodes;
    for (const QabObj page : pages)
        for (QabObj node = get(page, atom::Parent); isDict(node) && nodes.insert(node); node = get(node, atom::Parent))
            if (has(node, atom::Resources)) QabDictRemove(node, atom::Resources);
}

}  // namespace

void removeUnusedImages(QDDoc doc) {
    const std::vector<QabObj> pages = pageObjectsOf(doc);
    if (!std::ranges::all_of(pages, [](QabObj page) { return getDict(page, atom::Resources).has_value(); })) return;
    removeResourcesOfNodes(pages);

    std::unordered_map<ObjKey, bool> onlyImages;
    BorrowerSearch borrowers;
    const UncheckedBudget budget(workAllowedFor(doc->objects));
    for (const QabObj page : pages) {
        if (!hasWorkLeft()) break;
        const QabObj resources = get(page, atom::Resources);
        const auto images = getDict(resources, atom::XObject);
        if (!images) continue;
        const auto [verdict, isNew] = onlyImages.try_emplace(ObjKey(*images));
        if (isNew) verdict->second = listsOnlyImages(*images);
        if (verdict->second) attempt([&] { QDPageRemoveUnusedImages(page, resources, *images, borrowers); });
    }
}

}  // namespace nimbrel
