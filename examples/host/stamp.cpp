// The verb "stamp": a line of black text at the lower left of pages, in an embedded subset of an installed font.
#include <algorithm>
#include <vector>

#include "host.h"

namespace {

using Object = Owned<QDEObject, QDERelease>;
using Content = Owned<QDPage, QDPageReleaseQDEContent>;

// In points of the page as it is viewed.
constexpr float fontSize = 10, margin = 18;

/// A line of text and what shows it.
struct Stamp {
    std::u16string text;
    std::string codes;  ///< The same in bytes, high byte first.
    Object font;
};

Stamp readText(const std::string& text) {
    const Owned<QUText, QUTextDestroy> unicode(QUTextFromUnicode(text.c_str(), QUUTF8));
    Stamp stamp{QUTextGetUnicode(unicode.get())};
    for (const char16_t unit : stamp.text) stamp.codes += {char(unit >> 8), char(unit)};
    return stamp;
}

/// The regular face often has the name of its family. Where it has not, any upright face will do that is not bold.
QDSysFont findFont(std::string family) {
    std::erase(family, ' ');
    const QDEFontAttrs query{.name = QUAtomFromString(family.c_str())};
    const QDSysFont font = QDFindSysFont(&query, sizeof query, 0);
    return font ? font : QDFindSysFontForDoc(query.name, /*bold=*/false, /*italic=*/false, nullptr, nullptr);
}

bool hasEveryCharacter(QDSysFont font, const std::u16string& text) {
    std::vector<uint16_t> known(text.size());
    return QDSysFontUnicodeCheck(font, text.data(), int32_t(text.size()), known.data()) &&
           std::ranges::count(known, 0) == 0;
}

QDSysFont chooseFont(const Options& options, const std::u16string& text) {
    if (options.font) {
        const QDSysFont font = findFont(*options.font);
        if (!font) throw std::runtime_error("There is no font \"" + *options.font + "\".");
        if (hasEveryCharacter(font, text)) return font;
        throw std::runtime_error("The font \"" + *options.font + "\" lacks some character of the text.");
    }
    for (const char* family : {"Liberation Sans", "Noto Sans CJK JP"})
        if (const QDSysFont font = findFont(family); font && hasEveryCharacter(font, text)) return font;
    throw std::runtime_error("No font has every character of the text.");
}

/// A font that takes UTF-16 and turns it into the numbers of its glyphs.
Object makeFont(QDSysFont font) {
    const Object encoding(QDSysEncodingCreateFromCMapName(QUAtomFromString("Identity-H")));
    constexpr uint32_t flags =
        QDEFontEmbed | QDEFontSubset | QDEFontUnicodeText | QDEFontToUnicode | QDEFontAnyOrdering;
    return Object(QDEFontCreateFromSysFontAndEncoding(font, encoding.get(), 0, flags));
}

/// Maps text at the origin to where the stamp is on the page, upright for whoever views it.
QUFixedMatrix placeOn(QDPage page) {
    const float unit = QDPageGetUserUnitSize(page);
    const QUFixed scale = FloatToQUFixed(1 / unit), offset = FloatToQUFixed(margin / unit);
    const QUFixedMatrix asViewed = {scale, 0, 0, scale, offset, offset};
    QUFixedMatrix view, place;
    QDPageGetDefaultMatrix(page, &view);
    QUFixedMatrixInvert(&view, &view);
    QUFixedMatrixConcat(&place, &view, &asViewed);
    return place;
}

Object makeText(const Stamp& stamp, const QUFixedMatrix& place) {
    QDEGraphicState black;
    QDEDefaultGState(&black, sizeof black);
    const Object fillSpace(black.fillColor.space), strokeSpace(black.strokeColor.space);
    const QDETextState state{.fontSize = FloatToQUFixed(fontSize)};
    Object text(QDETextCreate());
    QDETextAdd(text.get(), QDETextRun, 0, reinterpret_cast<const uint8_t*>(stamp.codes.data()),
               uint32_t(stamp.codes.size()), stamp.font.get(), &black, sizeof black, &state, sizeof state, &place,
               nullptr);
    return text;
}

void stampPage(QDPage page, const Stamp& stamp) {
    const QDEContent content = QDPageAcquireQDEContent(page);
    const Content acquired(page);
    const Object text = makeText(stamp, placeOn(page));
    QDEContentAddElem(content, QDEContentGetNumElems(content), text.get());
    if (!QDPageSetQDEContent(page)) throw std::runtime_error("Its new content cannot be written.");
}

}  // namespace

void stampPages(const Options& options) {
    Stamp stamp = readText(options.text);
    stamp.font = makeFont(chooseFont(options, stamp.text));
    const Document doc = openDocument(options);
    forEachPage(options, QDDocGetNumPages(doc.get()), [&](int index) {
        try {
            stampPage(Page(QDDocAcquirePage(doc.get(), index)).get(), stamp);
        } catch (const std::runtime_error& failure) {
            throw std::runtime_error("Page " + std::to_string(index + 1) + " cannot be stamped. " + failure.what());
        }
    });
    QDEFontEmbedNow(stamp.font.get(), QDDocGetQabDoc(doc.get()));
    writeDocument(doc.get(), options.output, {.flags = saveFlags(options)});
}
