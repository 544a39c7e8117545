#include "save/unused_images.h"

#include <unordered_map>

#include "content/interpreter/inline_image.h"
#include "content/page/page_work.h"
#include "objects/copy.h"
#include "save/save_job.h"
#include "support/limits.h"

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

/// Looks for content that has no resources of its own, and so may draw the page's images by their names.
class BorrowerSearch {
public:
    bool findsIn(QabObj page, QabObj resources, QabObj images) {
        visited_.insert(images);
        addResources(resources);
        for (const QabObj annot : elementsOf(get(page, atom::Annots))) addAppearances(annot);
        while (!pending_.empty()) {
            const QabObj content = pending_.back();
            pending_.pop_back();
            const auto own = getDict(content, atom::Resources);
            if (!own) return true;
            addResources(*own);
        }
        return false;
    }

private:
    void addIfContent(QabObj object) {
        const auto subtype = getName(object, atom::Subtype);
        const bool isContent = isStream(object) ? subtype != atom::Image : subtype == atom::Type3;
        if (isContent && visited_.insert(object)) pending_.push_back(object);
    }

    void addResources(QabObj resources) {
        if (!visited_.insert(resources)) return;
        for (const QUAtom category : {atom::Font, atom::Pattern, atom::XObject}) {
            if (const QabObj entries = get(resources, category); visited_.insert(entries))
                for (const DictPair& entry : pairsOf(entries)) addIfContent(entry.value);
        }
        for (const DictPair& state : pairsOf(get(resources, atom::ExtGState))) {
            addIfContent(get(get(state.value, atom::SMask), atom::G));
            addIfContent(at(get(state.value, atom::Font), 0));
        }
    }

    void addAppearances(QabObj annot) {
        for (const auto& [kind, appearance] : pairsOf(get(annot, atom::AP))) {
            addIfContent(appearance);
            if (isDict(appearance))
                for (const DictPair& state : pairsOf(appearance)) addIfContent(state.value);
        }
    }

    VisitedSet visited_;
    std::vector<QabObj> pending_;
};

void keepOnly(const std::vector<QUAtom>& names, QabObj page, QabObj resources, QabObj images) {
    const QabDoc objects = QabObjGetDoc(page);
    const QabObj ownImages = makeDict(objects);
    for (const QUAtom name : names) QabDictPut(ownImages, name, QabObjCopyDirect(objects, get(images, name)));
    const QabObj ownResources = makeDict(objects);
    for (const auto& [key, value] : pairsOf(resources))
        QabDictPut(ownResources, key, key == atom::XObject ? ownImages : QabObjCopyDirect(objects, value));
    QabDictPut(page, atom::Resources, ownResources);
}

bool listsOnlyImages(QabObj xobjects) {
    const std::vector<DictPair> entries = pairsOf(xobjects);
    const auto isImage = [](const DictPair& entry) { return getName(entry.value, atom::Subtype) == atom::Image; };
    return !entries.empty() && std::ranges::all_of(entries, isImage);
}

void QDPageRemoveUnusedImages(QabObj page, QabObj resources, QabObj images) {
    const std::vector<QUAtom> drawn = drawnImages(page, resources, images);
    if (drawn.size() == size_t(QabDictLength(images))) return;
    if (!BorrowerSearch().findsIn(page, resources, images)) keepOnly(drawn, page, resources, images);
}

}  // namespace

void removeUnusedImages(QDDoc doc) {
    const std::vector<QabObj> pages = pageObjectsOf(doc);
    if (!std::ranges::all_of(pages, [](QabObj page) { return getDict(page, atom::Resources).has_value(); })) return;

    std::unordered_map<ObjKey, bool> onlyImages;
    const WorkBudget budget(workAllowedFor(doc->objects));
    for (const QabObj page : pages) {
        if (!hasWorkLeft()) break;
        const QabObj resources = get(page, atom::Resources);
        const auto images = getDict(resources, atom::XObject);
        if (!images) continue;
        const auto [verdict, isNew] = onlyImages.try_emplace(ObjKey(*images));
        if (isNew) verdict->second = listsOnlyImages(*images);
        if (verdict->second) attempt([&] { QDPageRemoveUnusedImages(page, resources, *images); });
    }
}

}  // namespace nimbrel
