// The optional content that a word lies in, held against a context.
#include "document/pages/page.h"
#include "objects/access.h"
#include "support/checked.h"
#include "text/word_finder.h"

namespace nimbrel {
namespace {

/// Looks up property names in a page's resources and in those of its forms, since a word does not know which stream
/// its names belong to. A form that knows one of the names adds its own membership.
class MembershipSearch {
public:
    MembershipSearch(std::span<const QUAtom> names, std::vector<QDOCMD>& found) : names_(names), found_(found) {}

    /// Tells whether these resources, or any below them, know one of the names.
    bool search(QabObj resources) {
        const DepthGuard level(depth_, int(limit::formDepth));
        bool knowsName = false;
        for (const QUAtom name : names_) knowsName |= add(get(get(resources, "Properties"_atom), name));
        for (const auto [name, xobject] : pairsOf(get(resources, atom::XObject))) knowsName |= searchForm(xobject);
        return knowsName;
    }

private:
    /// Each form is searched once, however many others use it.
    bool searchForm(QabObj form) {
        const std::optional<QabObj> resources = getDict(form, atom::Resources);
        if (!resources) return false;
        const auto [entry, isNew] = searched_.emplace(ObjKey(form), false);
        bool& knowsName = entry->second;
        if (isNew) knowsName = search(*resources);
        if (isNew && knowsName) add(get(form, atom::OC));
        return knowsName;
    }

    bool add(QabObj dict) {
        const QDOCMD membership = isDict(dict) ? QDOCMDGetFromQabObj(dict) : nullptr;
        if (membership) found_.push_back(membership);
        return membership;
    }

    std::span<const QUAtom> names_;
    std::vector<QDOCMD>& found_;
    std::unordered_map<ObjKey, bool> searched_;
    int depth_ = 0;
};

std::vector<QDOCMD> namedMemberships(const QDWordRec& word, int32_t page, QDOCContext context) {
    const std::span<const QUAtom> names = word.firstRun().layers->names;
    if (names.empty() || word.firstRun().inAnnotation) return {};
    const QDDoc doc = word.finder->doc;
    require(context && page < QDDocGetNumPages(doc));
    std::vector<QDOCMD> found;
    attempt([&] { MembershipSearch(names, found).search(QDPageGetQabResources(acquirePage(doc, page).get())); });
    return found;
}

/// Applies a function of the layers to the memberships of the word's marked content, and then to those of its forms.
QUBool applyToMemberships(QUBool (*apply)(const QDOCMD*, QDOCContext), QDWord word, int32_t page, QDOCContext context) {
    const auto applyTo = [&](std::vector<QDOCMD> memberships) {
        if (memberships.empty()) return true;
        memberships.push_back(nullptr);
        return apply(memberships.data(), context) != 0;
    };
    return guarded([&]() -> QUBool {
        require(word);
        const std::span<const QDOCMD> ofForms = word->lastRun().layers->memberships;
        return applyTo(namedMemberships(*word, page, context)) && applyTo({ofForms.begin(), ofForms.end()});
    });
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUBool QDWordIsCurrentlyVisible(QDWord word, int32_t page, QDOCContext context) {
    return applyToMemberships(QDOCMDsAreCurrentlyVisible, word, page, context);
}

QUBool QDWordMakeVisible(QDWord word, int32_t page, QDOCContext context) {
    return applyToMemberships(QDOCMDsMakeContentVisible, word, page, context);
}
