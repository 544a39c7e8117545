// Explicit and named destinations (ISO 32000-1, 12.3.2).
#include <nimbrel/actions.h>
#include <nimbrel/trees.h>

#include "document/document.h"
#include "document/pages/page.h"
#include "document/remote.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

/// Clockwise, so that turning the page by a quarter moves each side on by one.
enum Side { Left, Top, Right, Bottom };
constexpr std::array sideFields = {&QUFixedRect::left, &QUFixedRect::top, &QUFixedRect::right, &QUFixedRect::bottom};

/// The page and the fit type come first.
constexpr size_t firstCoordinate = 2;

/// The sides that a fit type lists, in their order; nullopt for an unknown type.
std::optional<std::vector<Side>> sidesOf(QUAtom fitType) {
    if (fitType == atom::XYZ) return std::vector{Left, Top};
    if (fitType == atom::Fit || fitType == atom::FitB) return std::vector<Side>();
    if (fitType == atom::FitH || fitType == atom::FitBH) return std::vector{Top};
    if (fitType == atom::FitV || fitType == atom::FitBV) return std::vector{Left};
    if (fitType == atom::FitR) return std::vector{Left, Bottom, Right, Top};
    return std::nullopt;
}

/// The sides of the unrotated page that a destination has to list.
std::vector<Side> storedSides(QUAtom fitType, int rotation) {
    std::vector<Side> sides = sidesOf(fitType).value_or(std::vector<Side>());
    if (fitType == atom::FitR) return sides;
    if (rotation % 90 != 0) return {};
    const int quarterTurns = rotation / 90;
    for (Side& side : sides) side = Side((side + 4 - quarterTurns) % 4);
    // A point has its x first, whichever way the page is turned.
    if (fitType == atom::XYZ && quarterTurns % 2 == 1) std::swap(sides[0], sides[1]);
    return sides;
}

QabObj numberOrNull(QUFixed value) { return value == QDViewDestUnspecified ? nullObj : makeFixed(value); }

int32_t pageNumberOf(QDViewDest dest) {
    const QabObj page = at(dest, 0);
    if (isInteger(page)) return *asInt(page);
    const QDDoc doc = QabDocGetClientDoc(QabObjGetDocOrNull(dest));
    if (doc && QDDocRemoteBrowse(doc)) return QDDocPageNumFromPageObj(doc, page);
    if (isNull(page)) return -1;
    require(isDict(page));
    return QDPageNumFromQabObj(page);
}

struct View {
    int32_t pageNumber;
    QUAtom fitType;
    QUFixedRect rect = {QDViewDestUnspecified, QDViewDestUnspecified, QDViewDestUnspecified, QDViewDestUnspecified};
    QUFixed zoom = QDViewDestUnspecified;
};

View readView(QDViewDest dest) {
    require(isArray(dest));
    View view{pageNumberOf(dest), QabNameValue(at(dest, 1))};
    const std::optional<std::vector<Side>> sides = sidesOf(view.fitType);
    require(sides.has_value());

    size_t position = firstCoordinate;
    const auto nextNumber = [&] { return asFixed(at(dest, position++)).value_or(QDViewDestUnspecified); };
    for (const Side side : *sides) view.rect.*sideFields[side] = nextNumber();
    if (view.fitType == atom::XYZ) view.zoom = nextNumber();
    if (view.fitType == atom::FitR) {
        if (view.rect.left > view.rect.right) std::swap(view.rect.left, view.rect.right);
        if (view.rect.bottom > view.rect.top) std::swap(view.rect.bottom, view.rect.top);
    }
    return view;
}

/// Names are keys of the catalog's Dests, and strings are keys of the name tree.
QabObj lookUpDestination(QabObj name, QDDoc doc) {
    if (const auto key = asName(name)) return get(get(catalogOf(doc), atom::Dests), *key);
    if (!QDDocRemoteFetchDests(doc)) return nullObj;
    const auto tree = getDict(get(catalogOf(doc), atom::Names), atom::Dests);
    const std::string_view key = *asString(name);
    return tree ? QDNameTreeLookup(*tree, key.data(), int32_t(key.size())) : nullObj;
}

QDViewDest resolve(QDViewDest dest, QDDoc doc) {
    VisitedSet visited;
    while ((isName(dest) || isString(dest)) && visited.insert(dest)) dest = lookUpDestination(dest, doc);
    if (isDict(dest)) dest = get(dest, atom::D);
    return isArray(dest) ? dest : nullObj;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QDViewDest QDViewDestCreate(QDDoc doc, QDPage page, QUAtom fitType, const QUFixedRect* rect, QUFixed zoom) {
    return guarded([&] {
        require(doc && page);
        const std::vector<Side> sides = storedSides(fitType, geometryOf(page).rotation);
        require(rect || sides.empty());
        const QabObj pageEntry = page->doc == doc ? page->object : makeInt(QDPageGetNumber(page));
        const QDViewDest dest = makeArray(doc->objects, {pageEntry, makeName(fitType)});
        for (const Side side : sides) append(dest, numberOrNull(rect->*sideFields[side]));
        if (fitType == atom::XYZ) append(dest, numberOrNull(zoom));
        return dest;
    });
}

void QDViewDestDestroy(QDViewDest dest) { QabObjDestroy(dest); }

QUBool QDViewDestIsValid(QDViewDest dest) { return QabObjGetType(dest) != QabNull; }

QDViewDest QDViewDestFromQabObj(QabObj object) { return QDActionFromQabObj(object); }

QabObj QDViewDestGetQabObj(QDViewDest dest) { return dest; }

void QDViewDestGetAttr(QDViewDest dest, int32_t* pageNumber, QUAtom* fitType, QUFixedRect* rect, QUFixed* zoom) {
    guarded([&] {
        const auto view = valueOr(std::optional<View>(), [&] { return readView(dest); });
        require(view.has_value(), error::BadAction);
        setIfGiven(pageNumber, view->pageNumber);
        setIfGiven(fitType, view->fitType);
        setIfGiven(rect, view->rect);
        setIfGiven(zoom, view->zoom);
    });
}

QDViewDest QDViewDestResolve(QDViewDest dest, QDDoc doc) {
    return guarded([&] { return valueOr(nullObj, [&] { return resolve(dest, doc); }); });
}
