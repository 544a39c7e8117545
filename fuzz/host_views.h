// What the random host sees of pages and documents, and the marked texts that it finds in a file.
#pragma once

#include <fstream>
#include <set>

#include "common/varied_page.h"
#include "host_calls.h"
#include "support/ascii.h"

namespace nimbrel::test {

/// The pixels of a small picture of a page, and then the page's words.
using View = std::string;

constexpr int pictureSide = 64, pictureBytes = 3 * pictureSide * pictureSide;
/// A page's resources decide which renderer draws it, so equal pages may look a little different; those of real files
/// more, where lines and letters are thinner than a pixel.
constexpr int visibleDifference = 80, differentPixelsAllowed = 24, differentPixelsAllowedInRealFiles = 80;

inline View viewOf(QDDoc doc, int number) {
    View picture(pictureBytes, '\xFF'), words;
    const QUErrorCode code = caught([&] {
        const PagePtr page(QDDocAcquirePage(doc, number));
        QUFixedRect box;
        QDPageGetCropBox(page.get(), &box);
        const QURealMatrix matrix = intoSquare(box, pictureSide);
        QDBitmapDesc desc{.size = sizeof desc, .pixelFormat = QDPixelsRGB24};
        desc.width = desc.height = pictureSide;
        desc.stride = 3 * pictureSide;
        desc.textAntialias = desc.antialias = desc.exactAntialias = desc.smoothImages = true;
        QDPageDrawContentsToMemoryExV4(page.get(), &matrix, QDDrawAnnots, nullptr, 0, &desc, picture.data(), QUFixedOne,
                                       nullptr, nullptr);
        words = wordBytes(doc, number);
    });
    if (code) words += formatted("(error %08X)", code);
    std::erase(words, '\0');
    return picture + words;
}

/// Says how a page differs from what it should be; empty when it does not.
inline std::string difference(const View& expected, const View& found) {
    const std::string words = found.substr(pictureBytes), expectedWords = expected.substr(pictureBytes);
    if (words != expectedWords) return "reads otherwise:\n" + words + "\nin place of\n" + expectedWords;
    int pixels = 0;
    for (size_t i = 0; i < pictureBytes; i += 3) {
        int most = 0;
        for (size_t k = i; k < i + 3; ++k) most = std::max(most, std::abs(uint8_t(expected[k]) - uint8_t(found[k])));
        pixels += most > visibleDifference;
    }
    if (pixels <= (realFiles.empty() ? differentPixelsAllowed : differentPixelsAllowedInRealFiles)) return "";
    if (tracing)
        for (const auto& [name, view] : {std::pair("expected.ppm", &expected), {"found.ppm", &found}})
            std::ofstream(name, std::ios::binary) << formatted("P6 %d %d 255\n", pictureSide, pictureSide) << *view;
    return formatted("shows %d other pixels", pixels);
}

/// The page that a link leads to, or -1.
inline int targetOf(QDDoc doc, QabObj link) {
    int32_t page = -1;
    caught([&] { QDViewDestGetAttr(QDViewDestResolve(get(link, atom::Dest), doc), &page, nullptr, nullptr, nullptr); });
    return page;
}

/// A value with all that it holds, whatever the numbers of its objects.
inline std::string textOf(QabObj value) {
    std::string text;
    switch (kindOf(value)) {
        case QabInteger:
        case QabReal: return formatted("%a", *asNumber(value) + 0.0);  // A file has 5 for 5.0, and 0 for -0.
        case QabBoolean: return *asBool(value) ? "true" : "false";
        case QabName: return '/' + std::string(atomName(*asName(value)));
        case QabString: return '(' + std::string(*asString(value)) + ')';
        case QabArray:
            for (const QabObj element : elementsOf(value)) text += textOf(element) + ' ';
            return '[' + text + ']';
        case QabStream: text = asText(readStream(value, 1 << 16).value_or(Bytes())); [[fallthrough]];
        case QabDict:
            for (const auto& [key, member] : pairsOf(value))
                if (!isNull(member) && key != atom::Empty) text += '/' + std::string(atomName(key)) + textOf(member);
            return '<' + text + '>';
        default: return "null";
    }
}

/// What a document says beside what its pages show: where links and bookmarks lead, the fields' values, and the host's
/// own entries.
inline std::string listsOf(QDDoc doc) {
    std::string lists = textOf(get(QabDocGetRoot(QDDocGetQabDoc(doc)), "Host"_atom));
    const QDBookmark root = QDDocGetBookmarkRoot(doc);
    for (auto item = QDBookmarkGetFirstChild(root); QDBookmarkIsValid(item); item = QDBookmarkGetNext(item))
        lists += formatted(" bookmark to %d", targetOf(doc, item));
    for (int i = 0; i < QDDocGetNumPages(doc); ++i) {
        const PagePtr page(QDDocAcquirePage(doc, i));
        lists += textOf(get(QDPageGetQabObj(page.get()), "Host"_atom));
        for (const QabObj note : elementsOf(get(QDPageGetQabObj(page.get()), atom::Annots))) {
            if (has(note, atom::Dest)) lists += formatted(" page %d to %d", i, targetOf(doc, note));
            VisitedSet above;
            for (QabObj field = note; !isNull(field) && above.insert(field); field = get(field, atom::Parent))
                for (const QUAtom key : {atom::T, atom::V})
                    lists += ' ' + std::string(getString(field, key).value_or(""));
        }
    }
    return lists;
}

/* Marks */

using Marks = std::set<std::string>;

/// The bytes of a text that is found again wherever it is stored.
inline std::string markText(int number) { return formatted("Mk%05d", number); }

inline void findMarks(std::string_view text, Marks& marks) {
    const size_t length = markText(0).size();
    for (size_t at = text.find("Mk"); at != text.npos; at = text.find("Mk", at + 1)) {
        const std::string_view mark = text.substr(at, length);
        if (mark.size() == length && std::ranges::all_of(mark.substr(2), isDigit)) marks.emplace(mark);
    }
}

/// Finds the marks in the strings and the data of an object and, if they are `followed`, of what it refers to. That
/// leaves out pages, and the other fields of a form.
inline void findMarks(QabObj object, Marks& marks, VisitedSet* followed = nullptr) {
    if (followed && QabObjIsIndirect(object) && !followed->insert(object)) return;
    findMarks(asString(object).value_or(""), marks);
    findMarks(asText(readStream(object, 1 << 16).value_or(Bytes())), marks);
    std::vector<QabObj> members = elementsOf(object);
    for (const auto& [key, value] : pairsOf(object))
        if (key != atom::Kids) members.push_back(value);
    for (const QabObj member : members)
        if (followed ? !isName(get(member, atom::Type), atom::Page) : !QabObjIsIndirect(member))
            findMarks(member, marks, followed);
}

/// The marks in what the elements of a content show.
inline void findShownMarks(QDEContent content, Marks& marks, VisitedSet& followed) {
    for (int i = 0; i < QDEContentGetNumElems(content); ++i) {
        const QDEElement element = QDEContentGetElem(content, i);
        const QDEType kind = QDEObjectGetType(element);
        QabObj object{};
        QUBool isInline = false;
        if (kind == QDETypeText) {
            std::string text;
            for (int run = 0; run < QDETextGetNumRuns(element); ++run) {
                text.resize(QDETextGetNumBytes(element, QDETextRun, run));
                QDETextGetText(element, QDETextRun, run, reinterpret_cast<uint8_t*>(text.data()));
                findMarks(text, marks);
            }
        } else if (kind == QDETypeImage) {
            QDEImageGetQabObj(element, &object);
        } else if (kind == QDETypeForm) {
            QDEFormGetQabObj(element, &object);
        } else if (kind == QDETypeContainer) {
            QDEContainerGetDict(element, &object, &isInline);
            findShownMarks(QDEContainerGetContent(element), marks, followed);
        }
        findMarks(object, marks, &followed);
    }
}

inline std::vector<QabObj> objectsOf(QDDoc doc) {
    std::vector<QabObj> objects;
    const auto add = [](QabObj object, QabObj, void* all) {
        static_cast<std::vector<QabObj>*>(all)->push_back(object);
        return QUBool(true);
    };
    QabDocEnumIndirect(QDDocGetQabDoc(doc), add, &objects);
    return objects;
}

/// The marks that a file stores, and those of them that a page shows or a list of the document names.
struct MarksOfFile {
    explicit MarksOfFile(QDDoc doc) {
        VisitedSet followed;
        for (int i = 0; i < QDDocGetNumPages(doc); ++i) {
            const PagePtr page(QDDocAcquirePage(doc, i));
            findMarks(get(QDPageGetQabObj(page.get()), atom::Annots), used, &followed);
            findShownMarks(QDPageAcquireQDEContent(page.get()), used, followed);
            QDPageReleaseQDEContent(page.get());
        }
        for (const QUAtom list : {atom::Outlines, atom::Names, atom::Metadata})
            findMarks(get(QabDocGetRoot(QDDocGetQabDoc(doc)), list), used, &followed);
        findMarks(QabDocGetInfoDict(QDDocGetQabDoc(doc)), used, &followed);
        for (const QabObj object : objectsOf(doc)) {
            findMarks(object, stored);
            // An element of the logical structure belongs to its page.
            if (QDPageNumFromQabObj(get(object, atom::Pg)) >= 0) findMarks(object, used);
        }
    }

    Marks stored, used;
};

}  // namespace nimbrel::test
