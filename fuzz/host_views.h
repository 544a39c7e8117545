// What the random host sees of a page, and the marked texts that it finds in a document.
#pragma once

#include <fstream>
#include <set>

#include "common/varied_page.h"
#include "host_calls.h"

namespace nimbrel::test {

struct View {
    Bytes picture;
    std::string words;
};

constexpr int pictureSide = 64;
/// A page's resources decide which renderer draws it, so equal pages may look a little different; those of real files
/// more, where lines and letters are thinner than a pixel.
constexpr int visibleDifference = 80, differentPixelsAllowed = 24, differentPixelsAllowedInRealFiles = 80;

inline View viewOf(QDDoc doc, int number) {
    View view;
    const QUErrorCode code = caught([&] {
        const HeldPage page(QDDocAcquirePage(doc, number));
        QUFixedRect box;
        QDPageGetCropBox(page.get(), &box);
        const double side = std::max({double(box.right) - box.left, double(box.top) - box.bottom, 1.0}) / QUFixedOne;
        const auto scale = float(pictureSide / side);
        const QURealMatrix matrix{
            scale, 0, 0, scale, -scale * float(box.left) / QUFixedOne, -scale * float(box.bottom) / QUFixedOne};
        QDBitmapDesc desc{.size = sizeof desc, .pixelFormat = QDPixelsRGB24};
        desc.width = desc.height = pictureSide;
        desc.stride = 3 * pictureSide;
        desc.textAntialias = desc.antialias = desc.exactAntialias = true;
        view.picture.assign(size_t(desc.stride) * desc.height, 0xFF);
        QDPageDrawContentsToMemoryExV4(page.get(), &matrix, QDDrawAnnots, nullptr, 0, &desc, view.picture.data(),
                                       QUFixedOne, nullptr, nullptr);
        view.words = wordBytes(doc, number);
    });
    if (code) view.words += formatted("(error %08X)", code);
    std::erase(view.words, '\0');
    return view;
}

/// Says how a page differs from what it should be; empty when it does not.
inline std::string difference(const View& expected, const View& found) {
    if (expected.words != found.words) return "says \"" + found.words + "\", not \"" + expected.words + '"';
    int pixels = 0;
    for (size_t i = 0; i < std::min(expected.picture.size(), found.picture.size()); i += 3) {
        int most = 0;
        for (size_t k = i; k < i + 3; ++k) most = std::max(most, std::abs(expected.picture[k] - found.picture[k]));
        pixels += most > visibleDifference;
    }
    if (pixels <= (realFiles.empty() ? differentPixelsAllowed : differentPixelsAllowedInRealFiles)) return "";
    if (tracing) {
        for (const auto& [name, view] : {std::pair("expected.ppm", &expected), {"found.ppm", &found}})
            std::ofstream(name, std::ios::binary)
                << formatted("P6 %d %d 255\n", pictureSide, pictureSide) << asText(view->picture);
    }
    return formatted("shows %d other pixels", pixels);
}

/* Marks */

using Marks = std::set<std::string>;

inline void findMarks(std::string_view text, Marks& marks) {
    const size_t length = markText(0).size();
    for (size_t at = text.find("Mk"); at != text.npos; at = text.find("Mk", at + 1)) {
        const std::string_view digits = text.substr(at + 2, length - 2);
        if (digits.size() == length - 2 && std::ranges::all_of(digits, [](char c) { return c >= '0' && c <= '9'; }))
            marks.emplace(text.substr(at, length));
    }
}

/// Finds the marks in the strings and the data of an object and, with `follow`, of what it refers to. That leaves out
/// pages, and the other fields of a form.
class MarkSearch {
public:
    explicit MarkSearch(Marks& marks, bool follow) : marks_(marks), follow_(follow) {}

    void search(QabObj object) {
        const QabKind kind = QabObjGetType(object);
        if (kind == QabString) {
            int32_t length = 0;
            const char* bytes = QabStringValue(object, &length);
            return findMarks({bytes, size_t(length)}, marks_);
        }
        if (kind != QabDict && kind != QabArray && kind != QabStream) return;
        if (QabObjIsIndirect(object) && !seen_.insert(QabObjGetID(object)).second) return;
        if (kind == QabStream) {
            const HeldStream data(QabStreamOpenStm(object, QabOpenDecoded));
            std::string text(1 << 16, '\0');
            text.resize(size_t(QUStmRead(text.data(), 1, int32_t(text.size()), data.get())));
            findMarks(text, marks_);
        }
        QabObjEnum(
            object,
            [](QabObj key, QabObj value, void* self) {
                static_cast<MarkSearch*>(self)->member(key, value);
                return QUBool(true);
            },
            this);
    }

private:
    /// Gets the pairs of a dictionary, and the elements of an array without a second value.
    void member(QabObj key, QabObj value) {
        if (QabObjGetType(value) == QabNull)
            value = key;
        else if (QabNameValue(key) == QUAtomFromString("Kids"))
            return;
        if (!follow_ && QabObjIsIndirect(value)) return;
        if (QabObjGetType(value) == QabDict && isPage(value)) return;
        search(value);
    }
    static bool isPage(QabObj dict) {
        return QabNameValueOrZero(QabDictGetKeyString(dict, "Type")) == QUAtomFromString("Page");
    }

    Marks& marks_;
    bool follow_;
    std::set<uint32_t> seen_;
};

/// The marks in what the elements of a content show.
inline void findShownMarks(QDEContent content, MarkSearch& search, Marks& marks) {
    for (int i = 0; i < QDEContentGetNumElems(content); ++i) {
        const QDEElement element = QDEContentGetElem(content, i);
        const QDEType kind = QDEObjectGetType(element);
        QabObj object{};
        QUBool isInline = false;
        if (kind == QDETypeText) {
            for (int run = 0; run < QDETextGetNumRuns(element); ++run) {
                std::string text(QDETextGetNumBytes(element, QDETextRun, run), '\0');
                QDETextGetText(element, QDETextRun, run, reinterpret_cast<uint8_t*>(text.data()));
                findMarks(text, marks);
            }
        } else if (kind == QDETypeImage) {
            QDEImageGetQabObj(element, &object);
        } else if (kind == QDETypeForm) {
            QDEFormGetQabObj(element, &object);
        } else if (kind == QDETypeContainer) {
            QDEContainerGetDict(element, &object, &isInline);
            findShownMarks(QDEContainerGetContent(element), search, marks);
        }
        search.search(object);
    }
}

struct MarksOfFile {
    Marks stored;
    /// Those that a page shows, or a list of the document names.
    Marks used;
};

inline MarksOfFile marksOf(QDDoc doc) {
    MarksOfFile marks;
    MarkSearch search(marks.used, /*follow=*/true), everything(marks.stored, /*follow=*/false);
    const QabDoc objects = QDDocGetQabDoc(doc);
    for (int i = 0; i < QDDocGetNumPages(doc); ++i) {
        const HeldPage page(QDDocAcquirePage(doc, i));
        search.search(QabDictGetKeyString(QDPageGetQabObj(page.get()), "Annots"));
        const QDEContent content = QDPageAcquireQDEContent(page.get());
        findShownMarks(content, search, marks.used);
        QDPageReleaseQDEContent(page.get());
    }
    for (const char* list : {"Outlines", "Names", "Metadata"})
        search.search(QabDictGetKeyString(QabDocGetRoot(objects), list));
    search.search(QabDocGetInfoDict(objects));
    struct Visit {
        MarksOfFile& marks;
        MarkSearch& everything;
    } visit{marks, everything};
    QabDocEnumIndirect(
        objects,
        [](QabObj object, QabObj, void* data) {
            const Visit& visit = *static_cast<Visit*>(data);
            visit.everything.search(object);
            // An element of the logical structure belongs to its page.
            if (QabObjGetType(object) == QabDict && QDPageNumFromQabObj(QabDictGetKeyString(object, "Pg")) >= 0)
                MarkSearch(visit.marks.used, /*follow=*/false).search(object);
            return QUBool(true);
        },
        &visit);
    return marks;
}

}  // namespace nimbrel::test
