// The life cycle of font records, and the exported functions that read their fields.
#include "fonts/font_record.h"

#include <cstring>

#include "document/resources/resource_cache.h"
#include "fonts/document_fonts.h"
#include "fonts/font_builder.h"
#include "fonts/font_widths.h"
#include "fonts/to_unicode.h"
#include "geometry/public_types.h"
#include "objects/access.h"
#include "support/atoms.h"
#include "support/call_bounds.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

// Starts as a copy of the parent's details, so both share the CID tables, encoding and metrics;
// only the fields that the CID font's own dictionary states are then replaced. Clearing first
// drops what was derived from an earlier state. `documentFonts` is not part of the copy.
void describeDescendant(QDFontRec& descendant, const QDFontRec& parent) {
    QDFontRecClear(descendant);
    static_cast<FontDetails&>(descendant) = parent;
    descendant.fontDict = descendantDictOf(parent);
    descendant.descendantFonts = nullObj;
    descendant.subtype = getName(descendant.fontDict, atom::Subtype).value_or(0);
    descendant.baseFont = readBaseFont(descendant.fontDict);
    descendant.givenToUnicode = parent.givenToUnicode;
    descendant.givenInsteadOf = parent.givenInsteadOf;
}

// Refreshes a record without moving it. Building overwrites the metrics, so those a caller has set
// are put back afterwards, and the descendant comes last because it copies the parent's finished
// details.
void reread(QDFontRec& font) {
    const std::lock_guard lock(font.lock);
    QDFontRecBuild(font, font.fontDict);
    if (font.givenMetrics) font.metrics = *font.givenMetrics;
    if (font.descendant) describeDescendant(*font.descendant, font);
}

/// A box in glyph space. The numbers by which boxes are judged and replaced are given.
struct LineBox {
    double left, top, right, bottom;

    double height() const { return top - bottom; }
};

/// Stands in for a FontBBox of an absurd height: a usual box, fitted to the capitals where their height is credible.
LineBox estimatedLineBox(const QDFontMetrics& metrics, double right) {
    constexpr double left = -250, usualTop = 1250, usualBottom = -250;
    const bool credibleCapitals = metrics.capHeight > 300 && metrics.capHeight < 800;
    if (!credibleCapitals) return {left, usualTop, right, usualBottom};
    // A capital height of 700 gives a top of 1050 and a bottom of -437.5. The halving is done in
    // whole numbers, so 701 also counts 350 there.
    return {left, 1.5 * metrics.capHeight, right, -1.25 * (metrics.capHeight / 2)};
}

// Heights below 600 or above 2000 discard the whole stated box, and the two cases differ only in
// the right edge of the estimate. Heights from 600 to 1500 are kept as they are.
LineBox credibleLineBox(const QDFontRec& font) {
    constexpr double lowestCredible = 600, tall = 1500, highestCredible = 2000;
    const QDFontMetrics& metrics = font.metrics;
    const QURealRect stated = QUFixedRectToReal(metrics.fontBBox);
    const LineBox box{stated.left, stated.top, stated.right, stated.bottom};
    if (box.height() < lowestCredible) return estimatedLineBox(metrics, /*right=*/1250);
    if (box.height() > highestCredible) return estimatedLineBox(metrics, /*right=*/1500);

    // A tall box makes room for rare glyphs, which the face that stands in for the font need not have.
    const bool credibleAscentAndDescent =
        metrics.ascent - metrics.descent < tall && metrics.ascent > 300 && metrics.descent < -100;
    // For a font that is not embedded, a box 1800 high with ascent 900 and descent -200 shrinks to
    // those two, 1100 in all, and keeps its left and right edges.
    if (font.embedded || box.height() <= tall || !credibleAscentAndDescent) return box;
    return {box.left, double(metrics.ascent), box.right, double(metrics.descent)};
}

/// A box that is flat, or that hangs far below the baseline, gets the height of an ordinary text font.
LineBox withUsualProportions(const LineBox& box) {
    constexpr double flat = 400, usualTop = 900, usualBottom = -218;
    // A top of 700 with a bottom of -400 is unusual, since 400 exceeds half of 700, and becomes
    // 900 and -218. A bottom of -300 would pass.
    const bool unusual = -box.bottom > box.top / 2 || box.height() < flat;
    return unusual ? LineBox{box.left, usualTop, box.right, usualBottom} : box;
}

// Bounds a copy by the caller's size and by the struct: a smaller size moves only the leading
// fields, a larger one cannot run past the end, and a negative one moves nothing.
size_t metricsBytes(int32_t size) { return std::clamp<int32_t>(size, 0, sizeof(QDFontMetrics)); }

}  // namespace

std::unique_ptr<QDFontRec> QDFontRecNew(QabObj fontObject) {
    checkTime();
    auto font = std::make_unique<QDFontRec>();
    font->documentFonts = DocumentFonts::obtain(QabObjGetDocOrNull(fontObject));
    QDFontRecBuild(*font, fontObject);
    return font;
}

// The cache calls `build` for an object without a record and `reread` to refresh one in place. If
// either fails, the caller sees a syntax error, whatever the cause was.
QDFont QDResCacheAcquireFont(QabObj fontObject, bool* created) {
    if (!isDictOrStream(fontObject)) return nullptr;
    QDFont font = nullptr;
    const auto build = [&] { return QDFontRecNew(fontObject); };
    require(attempt([&] { font = QDResCacheAcquireInPlace<QDFontRec>(fontObject, build, reread, created).get(); }) == 0,
            error::SyntaxError);
    return font;
}

void QDFontSetToUnicodeRanges(QabObj fontObject, std::vector<ToUnicodeEntry> entries) {
    const QDFont font = QDResCacheAcquireFont(fontObject);
    if (!font) return;
    const auto toUnicode = std::make_shared<ToUnicodeMap>();
    toUnicode->setEntries(std::move(entries));
    const std::lock_guard lock(font->lock);
    // The ranking was worked out from the old ToUnicode values, so it has to be found anew.
    font->rankedCodePage.reread();
    font->givenToUnicode = toUnicode;
    // Remembers which entry the given map replaces, so that a different ToUnicode in the
    // dictionary can be told from this one.
    font->givenInsteadOf = font->toUnicodeObj;
    outdateReadersOf(fontObject);
}

// A Type 3 box is returned as it stands, since the limits used here are in thousandths of an em.
// Other boxes are first made credible and then checked for proportions, so the second step sees
// the replaced box, not the stated one.
QUFixedRect QDFontGetLineMetrics(const QDFontRec* font) {
    if (font->subtype == atom::Type3) return font->type3BBox;
    const LineBox box = withUsualProportions(credibleLineBox(*font));
    return QURealRectToFixed({float(box.left), float(box.top), float(box.right), float(box.bottom)});
}

}  // namespace nimbrel

using namespace nimbrel;

QDFont QDFontFromQabObj(QabObj fontObject) {
    return guarded([&] { return QDResCacheAcquireFont(fontObject); });
}

QabObj QDFontGetQabObj(QDFont font) { return font->fontDict; }

QUAtom QDFontGetSubtype(QDFont font) { return font->subtype; }

int32_t QDFontGetName(QDFont font, char* buffer, int32_t size) {
    // The build leaves `baseFont` at 0 for Type 3, so its name has to come from the other field.
    const QUAtom name = font->subtype == atom::Type3 ? font->name : font->baseFont;
    return name ? copyToBuffer(atomName(name), buffer, size) : 0;
}

void QDFontGetBBox(QDFont font, QUFixedRect* box) {
    *box = font->subtype == atom::Type3 ? font->type3BBox : font->metrics.fontBBox;
}

// For other subtypes the caller's matrix is left untouched.
void QDFontGetFontMatrix(QDFont font, QUFixedMatrix* matrix) {
    if (font->subtype == atom::Type3) *matrix = font->fontMatrix;
}

void QDFontGetMetrics(QDFont font, QDFontMetrics* metrics, int32_t size) {
    if (metrics) std::memcpy(metrics, &font->metrics, metricsBytes(size));
}

void QDFontSetMetrics(QDFont font, const QDFontMetrics* metrics, int32_t size) {
    if (!metrics) return;
    std::memcpy(&font->metrics, metrics, metricsBytes(size));
    // Takes a snapshot of the whole struct, even when the caller has set only its leading bytes.
    // From then on reread restores all of these values, in place of later changes in the
    // descriptor.
    font->givenMetrics = font->metrics;
    outdateReadersOf(font->fontDict);
}

uint16_t QDFontGetCharSet(QDFont font) { return font->charSet; }

QUBool QDFontIsEmbedded(QDFont font) { return font->embedded; }

QUAtom QDFontGetCIDSystemInfo(QDFont font) { return font->cidSystemInfo; }

int32_t QDFontGetCIDSystemSupplement(QDFont font) { return font->supplement; }

// Made once, under the lock, and then owned by the parent. Callers get the same address each time,
// and reread refreshes the record behind it.
QDFont QDFontGetDescendant(QDFont font) {
    return guarded([&]() -> QDFont {
        const std::lock_guard lock(font->lock);
        // A host may have taken it out.
        if (!isDict(descendantDictOf(*font))) return nullptr;
        if (!font->descendant) {
            // Kept in a local until it is complete, so a failure halfway leaves no partial
            // descendant and the next call tries again.
            auto descendant = std::make_unique<QDFontRec>();
            describeDescendant(*descendant, *font);
            descendant->documentFonts = font->documentFonts;
            font->descendant = std::move(descendant);
        }
        return font->descendant.get();
    });
}

const char* QDFontGetEncodingName(QDFont font) { return font->encoding ? atomName(font->encoding).data() : ""; }

int32_t QDFontGetEncodingIndex(QDFont font) {
    constexpr QUAtom byIndex[] = {atom::MacRomanEncoding, atom::MacExpertEncoding, atom::WinAnsiEncoding,
                                  atom::StandardEncoding, atom::PDFDocEncoding};
    // The position in the list is the result, so its order must not change: WinAnsiEncoding gives
    // 2, and an encoding that is not listed gives 5.
    return int32_t(std::ranges::find(byIndex, font->encoding) - byIndex);
}

char** QDFontAcquireEncodingArray(QDFont font) {
    return guarded([&]() -> char** {
        if (font->isCMapEncoding) return nullptr;
        const CodeNames glyphs = encodingNames(font->encoding, font->metrics.flags);
        const auto names = allocateForHost<char*>(glyphs.size());
        // Frees the names copied so far if a later copy throws. Once dismissed, the array belongs
        // to the caller, who returns it through QDFontEncodingArrayRelease.
        ScopeExit release([&] { QDFontEncodingArrayRelease(names); });
        for (size_t code = 0; code < glyphs.size(); ++code)
            if (glyphs[code]) names[code] = copyForHost(atomName(glyphs[code]));
        release.dismiss();
        return names;
    });
}

void QDFontEncodingArrayRelease(char** array) {
    // The length is not stored with the array: it is taken to have one entry for each one-byte
    // code, as QDFontAcquireEncodingArray makes it.
    if (array) std::for_each_n(array, CodeNames().size(), QUfree);
    QUfree(array);
}

void QDFontGetWidths(QDFont font, int16_t* widths) {
    guarded([&] { std::ranges::copy(widthsByCode(font), widths); });
}

// The two results differ in unit: the return value is in em, the optional `width` in thousandths.
QUFixed QDFontGetCodeWidth(QDFont font, uint32_t code, int16_t* width, QUBool) {
    const CodeWidth found = QDFontGetCodeWidthCore(font, codeOfValue(code));
    if (width) *width = found.thousandths;
    return found.em;
}

QUFixed QDFontSumWidth(QDFont font, const uint8_t* bytes, int32_t length) {
    if (!font || !bytes || length <= 0) return 0;
    QUFixed sum = 0;
    // Codes may differ in length, so each step moves on by the bytes its code took: four bytes
    // read as two-byte codes add two widths. The loop ends only because a code takes at least one
    // byte.
    for (ByteView rest(bytes, length); !rest.empty();) {
        const CharCode code = nextFontCode(font, rest);
        sum = fixedAdd(sum, QDFontGetCodeWidthCore(font, code).em);
        rest = rest.subspan(code.length);
    }
    return sum;
}

void QDFontEnumCharProcs(QDFont font, QDCharProcEnumProc proc, void* clientData) {
    guarded([&] {
        // Goes by index and reads the size afresh on each pass, so the loop stays within bounds if
        // the callback causes the list to change.
        for (size_t i = 0; proc && i < font->glyphProcs.size(); ++i) {
            // Lives on the stack for one call, so the callback must not keep its address.
            QDCharProcRec charProc{font->fontDict, font->glyphProcs[i].stream};
            proc(atomName(font->glyphProcs[i].name).data(), &charProc, clientData);
        }
    });
}

QabObj QDCharProcGetQabObj(QDCharProc charProc) { return charProc ? charProc->stream : nullObj; }

QUBool QDCharProcEnum(QDCharProc, QUProc, void*) { return false; }

const char* const* QDGetPDFDocEncoding() { return guarded(QDGetPDFDocEncodingCore); }
