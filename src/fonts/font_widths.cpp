/*
 * Finds how wide each code of a font is and how far it moves the line. Simple fonts look the code
 * up in a table, composite fonts go from code to CID to width range, and Type 3 fonts scale their
 * own widths; nextShownCode adds what else layout needs for one code. The tables by one-byte code
 * go the other way, from the width ranges back to codes, and forEachOneByteWidth does this for
 * both widthsByCode and QDFontIsFixedPitch.
 */
#include "fonts/font_widths.h"

#include <set>

#include "fonts/cmap/cmap_registry.h"
#include "fonts/cmap/collections.h"
#include "geometry/public_types.h"
#include "support/atoms.h"
#include "support/complete.h"
#include "support/files/waiting.h"

namespace nimbrel {
namespace {

constexpr int16_t fullWidth = 1000;
constexpr int16_t halfWidth = 500;

using Widths = std::array<uint16_t, 256>;

// A width of 500 gives half of QUFixedOne.
CodeWidth fromThousandths(int16_t width) { return {QUFixed(int64_t(width) * QUFixedOne / 1000), width}; }

// Adding half before the shift rounds to the nearest: 33000 at a scale of 1000 is 503.54 and gives
// 504.
int16_t scaledAndRounded(QUFixed value, int32_t scale) {
    return int16_t((int64_t(value) * scale + QUFixedOne / 2) >> 16);
}

/// The width of a code that the font's CMap does not map.
int16_t widthWithoutCID(const QDFontRec& font, uint32_t code) {
    // The guesses below are for fonts that are not embedded.
    if (font.embedded) return int16_t(font.defaultWidth);
    if (code < 256) return 0;
    // These ranges hold Unicode values, so they count only when the CMap is keyed by Unicode.
    // There 0xFF71 is 500 wide, while 0x4E00 gets the default width.
    const bool halfwidthForm = code >= 0xFF61 && code <= 0xFFFF;
    const bool kanaOrCJKSign = code >= 0x3000 && code <= 0x3FFF;
    return (halfwidthForm || kanaOrCJKSign) && font.cmap && font.cmap->unicodeKeyed ? halfWidth
                                                                                    : int16_t(font.defaultWidth);
}

int16_t compositeWidth(const QDFontRec& font, CharCode code) {
    // A font without a CMap is treated like one whose CMap lacks the code.
    const uint16_t cid = font.cmap ? font.cmap->rangeCIDOf(code) : noCID;
    if (cid == noCID) return widthWithoutCID(font, code.value);
    const CIDWidthRange* range = font.cid->widths.find(cid);
    return int16_t(range ? range->width : font.defaultWidth);
}

int16_t simpleWidth(const QDFontRec& font, uint32_t code) {
    constexpr uint16_t leastCredibleDefault = 751;  // given
    if (code < 256) return int16_t(font.widths[code]);
    // A default that was not marked as present counts only from 751 up: 800 is used, but 500 gives
    // way to 1000.
    return font.hasDefaultWidth || font.defaultWidth >= leastCredibleDefault ? int16_t(font.defaultWidth) : fullWidth;
}

/// The CIDs that have a one-byte code in the font's code page, ascending, with those codes.
struct OneByteCID {
    uint32_t cid;
    uint8_t code;
};

std::vector<OneByteCID> oneByteCIDs(const QDCMapRec& cmap) {
    std::vector<OneByteCID> cids;
    for (uint32_t code = 0; code < 256; ++code) {
        const uint16_t cid = cmap.mapThroughRanges(code);
        // Several codes may lead to one CID. Only the code that codeOf gives back is kept, so a
        // CID occurs at most once.
        if (cid != noCID && cmap.codeOf(cid) == code) cids.push_back({cid, uint8_t(code)});
    }
    // forEachOneByteWidth searches this list by bisection and needs the order.
    std::ranges::sort(cids, {}, &OneByteCID::cid);
    return cids;
}

/// Calls `give` with each one-byte code that W gives a width, that width, and whether it is from an array.
template <class Give>
void forEachOneByteWidth(const QDFontRec& font, Give give) {
    const bool unicodeKeyed = font.cmap && font.cmap->unicodeKeyed;
    // Codes of a CMap keyed by Unicode are used directly; other fonts go through the default CMap
    // of their ordering. If there is none, `give` is never called.
    const CMapPtr cmap =
        unicodeKeyed ? font.cmap : QDCMapGetByName(QDCMapGetDefaultForOrdering(font.encoding, font.ordering));
    if (!cmap) return;
    const std::vector<OneByteCID> cids = oneByteCIDs(*cmap);
    for (const CIDWidthRange& range : font.cid->widths.entries()) {
        // The codes of an array's CIDs are taken to follow that of its first one.
        const uint32_t low = range.arrayStart.value_or(range.low), high = range.arrayStart.value_or(range.high);
        // A plain range visits each known CID from low to high. An array entry looks up only the
        // array's first CID and adds the distance: if the array starts at CID 34 with code 65, the
        // entry for CID 36 goes to code 67.
        for (auto known = std::ranges::lower_bound(cids, low, {}, &OneByteCID::cid);
             known != cids.end() && known->cid <= high; ++known) {
            const uint32_t code = known->code + (range.low - low);
            // The added distance can lead past the one-byte codes.
            if (code < 256) give(code, range.width, range.arrayStart.has_value());
        }
    }
}

Widths compositeWidthsByCode(const QDFontRec& font) {
    constexpr size_t asciiEnd = 128;
    Widths widths{};
    // Codes 32 to 127 start at the default width, the others at 0, which the rule below tells
    // apart.
    std::fill(&widths[' '], &widths[asciiEnd], font.defaultWidth);
    forEachOneByteWidth(font, [&](uint32_t code, uint16_t width, bool fromArray) {
        // A width that differs from the default is not replaced by later entries, unless it is 0
        // and the new one is from an array. Codes above 127 start at 0, so plain ranges leave them
        // alone unless the default itself is 0.
        if (widths[code] == font.defaultWidth || (fromArray && widths[code] == 0)) widths[code] = width;
    });
    return widths;
}

QUFixed verticalAdvance(const QDFontRec& font, CharCode code) {
    const auto metrics = QDFontGetCIDVerticalMetrics(&font, font.cmap->cidOf(code));
    // Advances in the font are negative for downward movement; negating them makes the downward
    // step positive, as ShownCode wants it.
    return fixedNegate(metrics ? metrics->advance : font.dw2Advance / 1000);
}

}  // namespace

CodeWidth QDFontGetCodeWidthCore(const QDFontRec* font, CharCode code) {
    if (font->cid) return fromThousandths(compositeWidth(*font, code));
    if (font->subtype != atom::Type3) return fromThousandths(simpleWidth(*font, code.value));
    // Type 3 codes past the end of the table have no width. Here the em value is the source and
    // the thousandths are derived, the reverse of the other fonts.
    const QUFixed width = code.value < font->type3Widths.size() ? font->type3Widths[code.value] : 0;
    return {width, scaledAndRounded(width, font->type3WidthScale)};
}

std::optional<VerticalMetrics> QDFontGetCIDVerticalMetrics(const QDFontRec* font, uint32_t cid) {
    const CIDVerticalRange* range = font->cid ? font->cid->verticalMetrics.find(cid) : nullptr;
    return range ? std::optional(range->metrics) : std::nullopt;
}

ShownCode nextShownCode(const QDFontRec* font, ByteView bytes) {
    const auto [code, length] = nextFontCode(font, bytes);
    const CodeWidth width = QDFontGetCodeWidthCore(font, {code, length});
    const bool twoByte = font->cmap && font->cmap->twoByte;
    // The hyphen replaces only the recorded byte and the glyph name. The width was already taken
    // from the real code and stays.
    const bool showsHyphen = code == winAnsiSoftHyphen && font->encoding == atom::WinAnsiEncoding &&
                             (font->metrics.flags & QDFontNonsymbolic);
    const uint8_t firstByte = showsHyphen ? '-' : bytes.front();
    return {
        .length = length,
        .firstByte = firstByte,
        .isWordSpace = code == ' ' && !twoByte,
        .width = width.thousandths,
        .advance = font->wMode && font->cid ? verticalAdvance(*font, {code, length}) : width.em,
        .glyphName = length == 1 && !twoByte ? font->glyphNames[firstByte] : 0,
    };
}

std::optional<bool> QDFontIsFixedPitch(const QDFontRec* font) {
    constexpr size_t smallestSample = 20, codesPerWidth = 10;  // given
    if (!font->cid) return std::nullopt;
    Widths widths{};
    forEachOneByteWidth(*font, [&](uint32_t code, uint16_t width, bool) {
        if (widths[code] == 0) widths[code] = width;
    });
    // Takes the codes from '0' up to, but not including, 'z', with the punctuation that lies
    // between.
    std::vector<uint16_t> sample(&widths['0'], &widths['z']);
    std::erase(sample, 0);
    if (sample.size() < smallestSample) return std::nullopt;
    // One distinct width is allowed for every ten samples: 45 samples may have up to 4.
    return std::set(sample.begin(), sample.end()).size() <= sample.size() / codesPerWidth;
}

Widths widthsByCode(const QDFontRec* font) {
    if (font->cid) {
        return waitingUnlocked([&] {
            // Held while the kept table is looked up and while it is computed.
            const std::lock_guard lock(font->lock);
            return font->widthsByCode.get([&] { return compositeWidthsByCode(*font); });
        });
    }
    Widths widths = font->widths;
    // Overwrites the leading entries for a Type 3 font and does nothing when type3Widths is empty.
    // It must not have more than 256 entries.
    std::ranges::transform(font->type3Widths, widths.begin(),
                           [&](QUFixed em) { return scaledAndRounded(em, font->type3WidthScale); });
    return widths;
}

}  // namespace nimbrel
