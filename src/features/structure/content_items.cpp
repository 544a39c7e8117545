#include "features/structure/content_items.h"

#include <ranges>

namespace nimbrel {

bool isMarkedContent(QabObj kid) { return isInteger(kid) || (isDict(kid) && isName(get(kid, atom::Type), atom::MCR)); }

bool isObjectReference(QabObj kid) { return isDict(kid) && isName(get(kid, atom::Type), atom::OBJR); }

bool isContentItem(QabObj kid) { return isMarkedContent(kid) || isObjectReference(kid); }

QabObj QDSKidGetPage(QabObj element, QabObj kid) { return getDict(kid, atom::Pg).value_or(get(element, atom::Pg)); }

MarkedContentPlace::MarkedContentPlace(QabObj element, QabObj kid) : page(QDSKidGetPage(element, kid)) {
    const QabObj id = isInteger(kid) ? kid : get(kid, atom::MCID);
    if (isInteger(id)) mcid = asInt(id);
    stream = getStream(kid, atom::Stm).value_or(nullObj);
}

bool findContentItem(QabObj node, const std::function<bool(QabObj element, QabObj kid)>& visit) {
    struct Step {
        QabObj element, kid;
    };
    std::vector<Step> pending;
    VisitedSet visited;
    // In a damaged file, elements may share kids or even a whole array of them.
    const auto enter = [&](QabObj element) {
        const QabObj kids = get(element, atom::K);
        if (!visited.insert(element) || (isArray(kids) && !visited.insert(kids))) return;
        for (const QabObj kid : std::views::reverse(listOf(kids))) pending.push_back({element, kid});
    };
    enter(node);
    while (!pending.empty()) {
        const auto [element, kid] = pending.back();
        pending.pop_back();
        if (isContentItem(kid)) {
            if (visit(element, kid)) return true;
        } else if (isDict(kid)) {
            enter(kid);
        }
    }
    return false;
}

}  // namespace nimbrel
