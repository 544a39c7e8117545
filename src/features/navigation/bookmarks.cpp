// Walking an outline, and the properties of its items.

#include <cstring>

#include "document/entries.h"
#include "document/pages/inherited.h"
#include "features/navigation/link_entries.h"
#include "features/navigation/outline.h"
#include "objects/document.h"
#include "support/error.h"
#include "support/plugins/notifications.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

/// A search compares no more of a title than this.
constexpr size_t searchedTitleBytes = 1024;  // given

std::string_view titleOf(QDBookmark item) { return getString(item, atom::Title).value_or(""); }

/// Text strings are big-endian.
std::string inFileByteOrder(std::string title) {
    if (title.starts_with("\xFF\xFE"))
        for (size_t i = 0; i + 1 < title.size(); i += 2) std::swap(title[i], title[i + 1]);
    return title;
}

void mendParentQuietly(QDBookmark item, QDBookmark parent) {
    if (isNull(item) || QabObjEqual(get(item, atom::Parent), parent)) return;
    const KeepDirtyState unchanged(QabObjGetDoc(item));
    mendLink(item, atom::Parent, parent);
}

QDBookmark childOf(QDBookmark parent, QUAtom link) {
    const QDBookmark child = linkedItem(parent, link);
    mendParentQuietly(child, parent);
    return child;
}

QDBookmark findBelow(QDBookmark start, std::string_view title, int32_t depth) {
    VisitedSet visited;
    visited.insert(start);
    // The next item to look at on each level.
    std::vector<QDBookmark> path = {QDBookmarkGetFirstChild(start)};
    while (!path.empty()) {
        const QDBookmark item = path.back();
        if (isNull(item) || !visited.insert(item)) {
            path.pop_back();
            continue;
        }
        if (titleOf(item).substr(0, searchedTitleBytes) == title) return item;
        path.back() = QDBookmarkGetNext(item);
        if (std::ssize(path) != depth) path.push_back(QDBookmarkGetFirstChild(item));
    }
    return nullObj;
}

void reveal(QDBookmark item) {
    QDBookmarkSetOpen(item, true);
    for (const QDBookmark ancestor : ancestorsOf(item)) QDBookmarkSetOpen(ancestor, true);
}

template <class Change>
void changeBookmark(QDBookmark item, QUAtom key, Change change) {
    guarded([&] {
        runAnnounced([&] { Notify_PDBookmarkWillChange(QDBookmarkFromQabObj(item), key); }, change,
                     [&](QUErrorCode failure) { Notify_PDBookmarkDidChange(item, key, failure); });
    });
}

}  // namespace

int32_t QDBookmarkTitleLength(const char* title) {
    if (!title) return 0;
    if (!QUIsUnicodeBOM({title, strnlen(title, 2)})) return int32_t(std::strlen(title));
    int32_t length = 0;
    while (title[length] || title[length + 1]) length += 2;
    return length;
}

}  // namespace nimbrel

using namespace nimbrel;

QUBool QDBookmarkIsValid(QDBookmark bookmark) { return QabObjGetType(bookmark) != QabNull; }

QDBookmark QDBookmarkFromQabObj(QabObj object) {
    return guarded([&] {
        require(QDBookmarkIsValid(object), error::BadBookmark);
        return object;
    });
}

QabObj QDBookmarkGetQabObj(QDBookmark bookmark) { return bookmark; }

QUBool QDBookmarkEqual(QDBookmark first, QDBookmark second) { return QabObjEqual(first, second); }

QDBookmark QDBookmarkGetParent(QDBookmark bookmark) { return linkedItem(bookmark, atom::Parent); }

QDBookmark QDBookmarkGetFirstChild(QDBookmark bookmark) {
    QDBookmarkTreeCheckOnce(bookmark);
    return guarded([&] { return childOf(bookmark, atom::First); });
}

QDBookmark QDBookmarkGetLastChild(QDBookmark bookmark) {
    return guarded([&] { return childOf(bookmark, atom::Last); });
}

QDBookmark QDBookmarkGetNext(QDBookmark bookmark) {
    return guarded([&] {
        const QDBookmark next = linkedItem(bookmark, atom::Next);
        if (!getDict(next, atom::Parent)) mendParentQuietly(next, QDBookmarkGetParent(bookmark));
        return next;
    });
}

QDBookmark QDBookmarkGetPrev(QDBookmark bookmark) { return linkedItem(bookmark, atom::Prev); }

QDBookmark QDBookmarkGetByTitle(QDBookmark start, const char* title, int32_t length, int32_t depth) {
    return guarded([&] {
        require(QDBookmarkIsValid(start), error::BadBookmark);
        if (length < 0 || (length > 0 && !title)) return nullObj;
        const std::string_view wanted(title, length);
        if (titleOf(start).substr(0, searchedTitleBytes) == wanted) return start;
        const QDBookmark found = depth == 0 ? nullObj : findBelow(start, wanted, depth);
        if (!isNull(found)) reveal(found);
        return found;
    });
}

QUBool QDBookmarkHasChildren(QDBookmark bookmark) {
    return countOf(bookmark) != 0 || !isNull(QDBookmarkGetFirstChild(bookmark));
}

int32_t QDBookmarkGetCount(QDBookmark bookmark) { return int32_t(linesOf(bookmark) - 1); }

int32_t QDBookmarkGetIndent(QDBookmark bookmark) {
    return guarded([&] { return isNull(bookmark) ? -1 : std::max(int32_t(ancestorsOf(bookmark).size()) - 1, 0); });
}

int32_t QDBookmarkGetTitle(QDBookmark bookmark, char* buffer, int32_t size) {
    const std::string_view title = titleOf(bookmark);
    if (size <= 0) return int32_t(title.size());
    const auto length = int32_t(std::min<size_t>(title.size(), size));
    if (buffer) title.copy(buffer, length);
    if (buffer && length < size) buffer[length] = '\0';
    return length;
}

void QDBookmarkSetTitle(QDBookmark bookmark, const char* bytes, int32_t length) {
    changeBookmark(bookmark, atom::Title, [&] {
        require(length == 0 || (length > 0 && bytes));
        const std::string title = inFileByteOrder(std::string(bytes, bytes + length));
        putString(bookmark, atom::Title, title.data(), length);
    });
}

QDAction QDBookmarkGetAction(QDBookmark bookmark) {
    return guarded([&] { return targetOf(QDBookmarkFromQabObj(bookmark)); });
}

void QDBookmarkSetAction(QDBookmark bookmark, QDAction action) {
    changeBookmark(bookmark, atom::A, [&] { setTarget(bookmark, action); });
}

void QDBookmarkRemoveAction(QDBookmark bookmark) {
    changeBookmark(bookmark, atom::A, [&] { removeTarget(bookmark); });
}

QUBool QDBookmarkGetColor(QDBookmark bookmark, QDColorRec* color) {
    return guarded([&] {
        const QabObj components = QabDictGet(QDBookmarkFromQabObj(bookmark), atom::C);
        require(color != nullptr);
        *color = {.colorSpace = QDColorRecRGB};
        if (!isNull(components)) readRgb(components, *color);
        return !isNull(components);
    });
}

void QDBookmarkSetColor(QDBookmark bookmark, const QDColorRec* color) {
    guarded([&] {
        require(QDBookmarkIsValid(bookmark), error::BadBookmark);
        require(color && color->colorSpace == QDColorRecRGB);
        changeBookmark(bookmark, atom::C, [&] { putRgb(bookmark, *color); });
    });
}

uint32_t QDBookmarkGetFlags(QDBookmark bookmark) {
    return guarded([&] { return uint32_t(integerEntry(QDBookmarkFromQabObj(bookmark), atom::F)); });
}

void QDBookmarkSetFlags(QDBookmark bookmark, uint32_t flags) {
    changeBookmark(bookmark, atom::F, [&] { QabDictPut(bookmark, atom::F, makeInt(int32_t(flags))); });
}

QUBool QDBookmarkIsOpen(QDBookmark bookmark) { return countOf(bookmark) > 0; }
