/*
 * Reads content streams to find which XObjects are drawn, and takes others out of the resource
 * lists. A save gets two passes. The first gathers, for each list, the orphans that no content
 * draws, and removes them only after all pages have been visited. The second needs every page to
 * have Resources of its own; it strips the page tree nodes of theirs and then reduces, page by
 * page, the lists that hold nothing but images. Both passes learn what is drawn from
 * enumerateDrawn.
 */
#include "save/unused_images.h"

#include <unordered_map>

#include "content/interpreter/inline_image.h"
#include "document/pages/inherited.h"
#include "document/resources/orphans.h"
#include "save/page_xobjects.h"
#include "save/save_job.h"
#include "support/call_bounds.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

/// A name may end one stream and its operator begin the next, so the streams are read as one.
Bytes readContents(QabObj contents) {
    Bytes text;
    for (const QabObj stream : listOf(contents)) {
        if (!isStream(stream)) continue;
        Bytes part = openStream(stream)->readAll(limit::scannedContentBytes - text.size());
        // Without a separator, /Im0 at the end of one stream and Do at the start of the next would
        // read as the name Im0Do.
        part.push_back('\n');
        if (text.empty())
            text = std::move(part);
        else
            text.insert(text.end(), part.begin(), part.end());
        // A text that fills the limit may have been cut off, and images drawn after the cut would
        // pass for unused. The check also keeps the subtraction above from wrapping in the next
        // round.
        require(text.size() < limit::scannedContentBytes, error::TooComplex);
    }
    return text;
}

/// Gives `draw` the names of the XObjects that a content draws, until it returns false. Throws if the content cannot be
/// read to its end.
void enumerateDrawn(QabObj contents, QabObj resources, const std::function<bool(QUAtom name)>& draw) {
    const Bytes text = readContents(contents);
    std::string operand;
    ContentReader content(nullObj, text);
    // Do takes the name before it, so the last name is kept: /Im0 Do reports Im0. Inline images
    // are read as a unit, or bytes of their data could pass for operators.
    for (ContentToken token; (token = content.next()).kind != ContentToken::Kind::End;) {
        if (token.kind == ContentToken::Kind::Name)
            operand = token.text.substr(1);
        else if (token.isKeyword("Do") && !draw(atomOf(operand)))
            return;
        else if (token.isKeyword("BI"))
            readInlineImage(content, QabObjGetDoc(contents), resources);
    }
}

/// The names in `images` that the page draws, in the order of their first use.
std::vector<QUAtom> drawnImages(QabObj page, QabObj resources, QabObj images) {
    const size_t listed = QabDictLength(images);
    std::vector<QUAtom> drawn;
    std::unordered_set<QUAtom> seen;
    // Names that the list lacks are ignored and repeated ones count once. Reading ends as soon as
    // all listed names have been found.
    enumerateDrawn(get(page, atom::Contents), resources, [&](QUAtom name) {
        if (has(images, name) && seen.insert(name).second) drawn.push_back(name);
        return drawn.size() < listed;
    });
    return drawn;
}

// An empty list must be refused explicitly, as all_of would accept it. A single entry of another
// Subtype, or of none, also refuses the list.
bool listsOnlyImages(QabObj xobjects) {
    const std::vector<DictPair> entries = pairsOf(xobjects);
    const auto isImage = [](const DictPair& entry) { return getName(entry.value, atom::Subtype) == atom::Image; };
    return !entries.empty() && std::ranges::all_of(entries, isImage);
}

void QDPageRemoveUnusedImages(QabObj page, QabObj resources, QabObj images, BorrowerSearch& borrowers) {
    const std::vector<QUAtom> drawn = drawnImages(page, resources, images);
    // `drawn` holds distinct names from the list, so equal lengths mean that nothing is unused.
    if (drawn.size() == size_t(QabDictLength(images))) return;
    if (!borrowers.findsIn(page, resources)) keepOnly(drawn, page, resources, images);
}

/// No page inherits them any more.
void removeResourcesOfNodes(const SaveJob& job) {
    // A damaged page may name another one, or itself, as its Parent.
    VisitedSet nodes;
    // With the pages marked first, the walk up stops at any of them and cannot take a page's own
    // Resources.
    for (const QabObj page : job.pages) nodes.insert(page);
    for (const QabObj page : job.hiddenPages) nodes.insert(page);
    // A node met before ends the walk, because its ancestors were handled then.
    for (const QabObj page : job.pages)
        for (QabObj node = get(page, atom::Parent); isDict(node) && nodes.insert(node); node = get(node, atom::Parent))
            if (has(node, atom::Resources)) QabDictRemove(node, atom::Resources);
}

/// Takes XObjects out of the lists of which nothing draws them. Pages, forms and others may share these lists.
class OrphanRemoval {
public:
    // Visit all pages before calling finish, as no list changes until then. `orphans` is kept by
    // reference and must outlive this object.
    explicit OrphanRemoval(const VisitedSet& orphans) : orphans_(orphans) {}

    void visitPage(QabObj page) {
        const QabObj resources = QDDictGetInherited(page, atom::Resources);
        // Unlike others, it has nobody to borrow from.
        if (isDict(get(resources, atom::XObject))) visit(get(page, atom::Contents), resources);
        nested_.search(page, resources, [&](QabObj content) {
            // A Type 3 font is not a stream itself, but its glyphs are, and they draw with the
            // font's Resources.
            const QabObj own = get(content, atom::Resources);
            if (isStream(content)) visit(content, own);
            for (const auto& [name, glyph] : pairsOf(get(content, "CharProcs"_atom))) visit(glyph, own);
            return true;
        });
    }

    void finish() {
        std::erase_if(unused_, [](const auto& list) { return list.second.empty(); });
        if (unused_.empty()) return;
        // Which list a borrower draws from is not known here, so a name that one of them uses
        // stays in all lists.
        std::unordered_set<QUAtom> borrowed;
        for (const auto& [contents, resources] : borrowers_)
            enumerateDrawn(contents, resources, [&](QUAtom name) { return borrowed.insert(name), true; });
        if (!hasTimeLeft()) return;
        for (const auto& [list, names] : unused_)
            for (const QUAtom name : names)
                if (!borrowed.contains(name)) QabDictRemove(list.object(), name);
    }

private:
    void visit(QabObj contents, QabObj resources) {
        const QabObj list = get(resources, atom::XObject);
        if (!isDict(list)) return borrowers_.push_back({contents, resources});
        // The first visit to a list fills in its orphans, and later visits only erase. With
        // orphans Im1 and Im2, a page that draws Im1 leaves Im2, which goes in the end if no other
        // content draws it.
        const auto [entry, isNew] = unused_.try_emplace(ObjKey(list));
        std::unordered_set<QUAtom>& unused = entry->second;
        if (isNew)
            for (const auto& [name, xobject] : pairsOf(list))
                if (orphans_.contains(xobject)) unused.insert(name);
        if (unused.empty()) return;
        enumerateDrawn(contents, resources, [&](QUAtom name) {
            unused.erase(name);
            return !unused.empty();
        });
    }

    struct Borrower {
        QabObj contents, resources;
    };

    const VisitedSet& orphans_;
    std::unordered_map<ObjKey, std::unordered_set<QUAtom>> unused_;
    /// Contents without a list of their own, which draw from whichever other.
    std::vector<Borrower> borrowers_;
    NestedContents nested_;
};

void removeOrphans(const SaveJob& job) {
    const VisitedSet orphans = orphansOf(job.doc);
    if (orphans.size() == 0) return;
    OrphanRemoval removal(orphans);
    // An exception from a content that cannot be read skips finish, so no list loses an entry on
    // partial knowledge.
    for (const QabObj page : job.pages) removal.visitPage(page);
    for (const QabObj page : job.hiddenPages) removal.visitPage(page);
    removal.finish();
}

}  // namespace

void removeUnusedImages(const SaveJob& job) {
    const std::vector<QabObj>& pages = job.pages;
    const OptionalWork removal;
    attempt([&] { removeOrphans(job); });
    const auto hasResources = [](QabObj page) { return getDict(page, atom::Resources).has_value(); };
    // A page that inherits would lose its resources once the nodes are stripped, so a single one,
    // hidden or not, ends the work here.
    if (!std::ranges::all_of(pages, hasResources) || !std::ranges::all_of(job.hiddenPages, hasResources)) return;
    removeResourcesOfNodes(job);

    // The verdict for each XObject list, so that a list shared by many pages is examined once.
    std::unordered_map<ObjKey, bool> onlyImages;
    BorrowerSearch borrowers;
    for (const QabObj page : pages) {
        if (!hasTimeLeft()) break;
        const QabObj resources = get(page, atom::Resources);
        const auto images = getDict(resources, atom::XObject);
        if (!images) continue;
        const auto [verdict, isNew] = onlyImages.try_emplace(ObjKey(*images));
        if (isNew) verdict->second = listsOnlyImages(*images);
        if (verdict->second) attempt([&] { QDPageRemoveUnusedImages(page, resources, *images, borrowers); });
    }
}

}  // namespace nimbrel
