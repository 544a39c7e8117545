#include "assembly/bookmarks.h"

#include "assembly/page_copies.h"
#include "features/navigation/outline.h"
#include "support/ascii.h"
#include "support/files/file.h"
#include "support/text/text.h"

namespace nimbrel {
namespace {

/// Calls `visit` for an item and all below and behind it.
template <class Visit>
void forEachItem(QDBookmark root, Visit visit) {
    VisitedSet visited;
    for (std::vector<QDBookmark> pending = {root}; !pending.empty();) {
        const QDBookmark item = pending.back();
        pending.pop_back();
        if (!isDict(item) || !visited.insert(item)) continue;
        visit(item);
        pending.push_back(get(item, atom::Next));
        pending.push_back(get(item, atom::First));
    }
}

/// The place that an item goes to, if that is an array which names its page by number.
std::optional<QabObj> numberedPlaceOf(QDBookmark item) {
    const QabObj action = get(item, atom::A);
    const QabObj places[] = {get(item, atom::Dest),
                             isName(get(action, atom::S), atom::GoTo) ? get(action, atom::D) : nullObj};
    for (const QabObj place : places)
        if (isInteger(at(place, 0))) return place;
    return std::nullopt;
}

void QDBookmarksPageNumsToObjs(QDDoc doc, QDBookmark root) {
    forEachItem(root, [&](QDBookmark item) {
        const auto place = numberedPlaceOf(item);
        const QabObj page = place ? QDDocGetPageObjByNum(doc, *asInt(at(*place, 0))) : nullObj;
        if (!isNull(page)) QabArrayPut(*place, 0, page);
    });
}

/// Gives the copied bookmarks that go to pages by number the numbers of the copies.
void QDBookmarksShiftPageNums(const Insertion& insertion, QDBookmark root) {
    std::unordered_map<int32_t, int32_t> newNumbers;
    for (int32_t next = insertion.after + 1; const InsertedPage& page : insertion.pages)
        newNumbers.emplace(page.number, next++);
    VisitedSet shifted;
    forEachItem(root, [&](QDBookmark item) {
        const auto place = numberedPlaceOf(item);
        if (!place || !shifted.insert(*place)) return;
        // A named destination may have the same array, and would take the new number for one of the source.
        if (QabObjIsIndirect(*place)) return anchorDestination(insertion, *place);
        const auto found = newNumbers.find(*asInt(at(*place, 0)));
        QabArrayPut(*place, 0, found == newNumbers.end() ? nullObj : makeInt(found->second));
    });
}

bool QDDocHasBookmarkTree(QDDoc doc) {
    if (!isDict(get(catalogOf(doc), atom::Outlines))) return false;
    const QDBookmark root = QDDocGetBookmarkRoot(doc);
    QDBookmarkTreeCheckOnce(root);
    return isDict(get(root, atom::First)) && isDict(get(root, atom::Last));
}

/// Whether there are bookmarks below the root, whose count is completed if it says that there are none.
bool hasCountedItems(QDBookmark root) {
    if (!isDict(get(root, atom::First))) return false;
    return QDBookmarkGetCount(root) != 0 || QDBookmarkRecount(root) != 0;
}

/// A free item, which has the source's bookmarks below it. Null when the source has none.
QDBookmark copyBookmarks(Insertion& insertion) {
    if (!QDDocHasBookmarkTree(insertion.source)) return nullObj;
    const QDBookmark root = QDObjDeepCopy(insertion.copies, QDDocGetBookmarkRoot(insertion.source));
    for (const QUAtom link : {atom::Parent, atom::Prev, atom::Next}) QabDictRemove(root, link);
    QDBookmarksShiftPageNums(insertion, root);
    return hasCountedItems(root) ? root : nullObj;
}

void addLast(QDBookmark root, QDBookmark item) {
    if (const QDBookmark last = QDBookmarkGetLastChild(root); !isNull(last))
        QDBookmarkAddNext(last, item);
    else
        QDBookmarkAddChild(root, item);
}

/// Puts the items at the end of the destination's top level.
void joinTopLevel(QDBookmark root, QDBookmark copiedRoot) {
    VisitedSet joined;
    for (QDBookmark item = get(copiedRoot, atom::First); isDict(item) && joined.insert(item);) {
        const QDBookmark next = get(item, atom::Next);
        for (const QUAtom link : {atom::Parent, atom::Prev, atom::Next}) QabDictRemove(item, link);
        addLast(root, item);
        item = next;
    }
}

/// The path of a document's file as its file system shows it; nullopt when that cannot say.
std::optional<std::u16string> shownPathOf(QDDoc doc) {
    const QUFile file = QDDocGetFile(doc);
    if (!file) return std::nullopt;
    const QUFileSys fileSys = QUFileGetFileSys(file);
    const PathPtr path(QUFileAcquirePathName(file), {fileSys});
    const TextPtr text = makeText(u"");
    if (!path || QUFileSysDisplayQUTextFromPath(fileSys, path.get(), text.get()) != 0) return std::nullopt;
    return std::u16string(unicodeOf(text.get()));
}

std::u16string withoutEnding(std::u16string name) {
    constexpr std::string_view ending = ".pdf";
    if (lowerAscii(toUtf8(name)).ends_with(ending)) name.erase(name.size() - ending.size());
    return name;
}

/// A view of the page from its upper edge, whichever side of the media that is.
QabObj placeAtTopOf(QabDoc doc, QabObj page) {
    const auto box = asNumbers<4>(get(page, atom::MediaBox));
    if (!box) return makeArray(doc, {page, makeName(atom::Fit)});
    const int32_t quarterTurns = getInt(page, atom::Rotate).value_or(0) / 90 & 3;
    constexpr size_t topSides[] = {3, 0, 1, 2};
    return makeArray(doc, {page, makeName(atom::FitH), makeReal((*box)[topSides[quarterTurns]])});
}

/// Names the item after the source's file and has it open the first new page.
void nameAfterFile(const Insertion& insertion, QDBookmark item) {
    const QabDoc doc = insertion.destination->objects;
    if (const auto path = shownPathOf(insertion.source)) {
        const std::u16string name = path->substr(path->find_last_of(u"/\\") + 1);
        const std::string title = encodePdfText({insertion.has(QDInsertNameBookmark) ? withoutEnding(name) : name});
        QabDictPut(item, atom::Title, makeString(doc, title));
        QabDictPut(item, atom::A,
                   makeIndirectDict(doc, {{atom::S, makeName(atom::GoTo)},
                                          {atom::D, placeAtTopOf(doc, insertion.pages.front().copy)}}));
    } else {
        const std::string& diPath = insertion.source->diPath;
        const std::u16string name = fromCodePage(QUGetACP(), diPath.substr(diPath.rfind('/') + 1));
        QabDictPut(item, atom::Title, makeString(doc, encodePdfText({name})));
    }
}

}  // namespace

void anchorBookmarks(const Insertion& insertion) {
    const QDDoc doc = insertion.destination;
    if (insertion.after >= QDDocGetNumPages(doc) - 1) return;
    attempt([&] { QDBookmarksPageNumsToObjs(doc, get(catalogOf(doc), atom::Outlines)); });
}

void bringBookmarks(Insertion& insertion) {
    const QDDoc doc = insertion.destination;
    if (!insertion.has(QDInsertBookmarks)) return;
    if (!insertion.has(QDInsertNameBookmark) && !QDDocHasBookmarkTree(insertion.source)) return;

    const QDBookmark root = QDDocGetBookmarkRoot(doc);
    QDBookmarkTreeCheckOnce(root);
    const bool isFirst = !hasCountedItems(root);
    const QDBookmark copiedRoot = copyBookmarks(insertion);
    if (!isNull(copiedRoot) && insertion.has(QDInsertMergeBookmarks)) {
        if (isFirst) return QabDictPut(catalogOf(doc), atom::Outlines, copiedRoot);
        return joinTopLevel(root, copiedRoot);
    }
    const QDBookmark item = isNull(copiedRoot) ? makeIndirectDict(doc->objects) : copiedRoot;
    QabDictRemove(item, atom::Type);
    nameAfterFile(insertion, item);
    addLast(root, item);
}

}  // namespace nimbrel
