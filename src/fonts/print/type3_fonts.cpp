#include "fonts/print/type3_fonts.h"

#include <algorithm>

#include "document/document.h"
#include "fonts/font_text.h"
#include "fonts/print/glyph_outlines.h"
#include "fonts/print/print_job.h"
#include "render/postscript/device.h"
#include "support/format.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

constexpr uint16_t glyphsPerFont = 251;  // given

/// Something that belongs to each job, by its printer, as long as that lives.
template <class Value>
struct JobRecords {
    std::mutex lock;
    std::map<std::weak_ptr<const void>, std::shared_ptr<Value>, std::owner_less<>> ofJob;

    void dropEnded() {
        std::erase_if(ofJob, [](const auto& entry) { return entry.first.expired(); });
    }
};

/// A document's fonts in all jobs that print it.
struct PrintedFonts : JobRecords<QDPSFontDownload> {};

/// The number of fonts that each job has been given.
std::shared_ptr<uint16_t> fontCountOf(const DeviceContext& printer) {
    auto& counts = immortal<JobRecords<uint16_t>>();
    const std::lock_guard lock(counts.lock);
    counts.dropEnded();
    std::shared_ptr<uint16_t>& count = counts.ofJob[printer.lifetime];
    if (!count) count = std::make_shared<uint16_t>();
    return count;
}

/// More decimals of an em or a pixel would not show on any paper.
double rounded(double value) { return std::round(value * 10000) / 10000; }

void printPoint(PostScriptWriter& out, DevicePoint point) { out.print(rounded(point.x), ' ', rounded(point.y), ' '); }

/// Text printers name the glyphs by their characters where they can.
std::string characterName(const QDFontRec& font, CodeKind kind, const ShownGlyph& glyph) {
    const CharCode code = font.cid ? glyph.shownCode : CharCode{glyph.code, 1};
    Bytes bytes;
    appendBigEndian(bytes, code.value, code.length);
    const std::u16string text =
        kind == CodeKind::Character ? std::u16string(1, char16_t(glyph.code)) : shownText(&font, bytes);
    return text.size() == 1 ? formatted("uni%04X", text[0]) : "";
}

/// A font without glyphs. Each one will say what it covers, and the text where it goes.
std::string QDPSDefineType3Font(const QDFontRec& font, uint16_t fontNumber) {
    // A box that is too small for most glyphs is not believed. The numbers are given.
    constexpr float narrowest = 800, lowest = 1000;
    const QUFixedRect& given = font.metrics.fontBBox;
    YRipRect box{QUFixedToFloat(given.left), QUFixedToFloat(given.top), QUFixedToFloat(given.right),
                 QUFixedToFloat(given.bottom)};
    if (box.right - box.left < narrowest) box.left = -125, box.right = 1000;
    if (box.top - box.bottom < lowest) box.bottom = -250, box.top = 1000;
    return formatted(
        "true sg 8 dict begin/FontType 3 def/FontMatrix[1 0 0 1 0 0]def\r/FontBBox[%.3f %.3f %.3f %.3f]def"
        "/Encoding 256 array def 0 1 255{Encoding exch/.notdef put}for\r"
        "/CharProcs 1 dict def CharProcs begin/.notdef{1 0 setcharwidth}def end\r"
        "/BuildGlyph{exch/CharProcs get exch 2 copy known not{pop/.notdef}if get exec}bind def\r"
        "/BuildChar{1 index/Encoding get exch get 1 index/BuildGlyph get exec}bind def\rcurrentdict end\r"
        "/X%d exch definefont pop\rfalse sg\n",
        box.left / 1000, box.bottom / 1000, box.right / 1000, box.top / 1000, fontNumber);
}

/// What the glyph covers, and its outline.
void printGlyphProcedure(PostScriptWriter& out, const DevicePath& outline) {
    if (outline.points.empty()) return out.print("1 0 setcharwidth");
    const auto [left, right] = std::ranges::minmax(outline.points, {}, &DevicePoint::x);
    const auto [bottom, top] = std::ranges::minmax(outline.points, {}, &DevicePoint::y);
    out.print("1 0 ");
    printPoint(out, {left.x, bottom.y});
    printPoint(out, {right.x, top.y});
    out.print("setcachedevice\n");
    const DevicePoint* next = outline.points.data();
    for (const DevicePath::Verb verb : outline.verbs) {
        if (verb == DevicePath::Verb::Close) continue;  // Filling closes every figure.
        const bool isCurve = verb == DevicePath::Verb::Curve;
        for (int i = 0; i < (isCurve ? 3 : 1); ++i) printPoint(out, *next++);
        out.print(isCurve ? "c\n" : verb == DevicePath::Verb::Line ? "l\n" : "m\n");
    }
    out.print("fill");
}

DevicePath outlineOf(const QDGlyphScaler& scaler, CodeKind kind, const ShownGlyph& glyph) {
    const FontGlyph* found = nullptr;
    const auto strike =
        QDGlyphLookup(fullSizeScaler(*scaler.renderFont, *scaler.face), GlyphMode::Outline, kind, {&glyph, 1}, &found);
    return found ? emOutline(*found) : DevicePath();
}

}  // namespace

QDPSFontDownload::QDPSFontDownload(const DeviceContext& printer) : fontCount_(fontCountOf(printer)) {}

std::string QDPSFontDownload::Font::newName(const std::string& wanted, uint32_t code) {
    if (!wanted.empty() && names.insert(wanted).second) return wanted;
    std::string name = formatted("gly%04X", code);
    // A substitute may have one code in several widths.
    if (!names.insert(name).second) name += formatted(".%d", glyphCount);
    return name;
}

/// Null when the numbers of the fonts have run out.
QDPSFontDownload::Font* QDPSFontDownload::fontWithRoom(YRipPSDevice& device, const QDFontRec& font) {
    Font& newest = fonts_[&font];
    if (newest.number == 0 || newest.glyphCount == glyphsPerFont) {
        if (*fontCount_ == UINT16_MAX) return nullptr;
        newest = {.number = ++*fontCount_};
        device.out.print(QDPSDefineType3Font(font, newest.number));
    }
    return &newest;
}

std::optional<Type3Glyph> QDPSFontDownload::QDPSType3AddGlyph(YRipPSDevice& device, const QDGlyphScaler& scaler,
                                                              CodeKind kind, const ShownGlyph& glyph) {
    const QDFontRec& font = *scaler.renderFont->font;
    const Key key{&font, kind, glyph.code, glyph.width, glyph.verticalForm};
    if (const auto known = glyphs_.find(key); known != glyphs_.end()) return known->second;
    // What is defined there would be missing until the pattern is painted, and defined anew at each painting.
    if (device.out.isInProcedure()) return std::nullopt;

    // Found before anything is printed, since a procedure that a failure cuts short would spoil the job.
    const DevicePath outline = outlineOf(scaler, kind, glyph);
    Font* const target = fontWithRoom(device, font);
    if (!target) return std::nullopt;
    const Type3Glyph place{target->number, uint8_t(target->glyphCount++)};
    const std::string name = target->newName(characterName(font, kind, glyph), glyph.code);
    device.out.print("true sg /X", place.font, " findfont/CharProcs get begin/", name, "{");
    printGlyphProcedure(device.out, outline);
    device.out.print("} bind def end /X", place.font, " findfont/Encoding get ", int(place.code), "/", name,
                     " put false sg\n");
    glyphs_.emplace(key, place);
    return place;
}

void QDPSFontCacheAdd(QDDoc document, const DeviceContext& printer) {
    auto& fonts = document->attachments.obtain<PrintedFonts>();
    const std::lock_guard lock(fonts.lock);
    fonts.dropEnded();
    fonts.ofJob.insert_or_assign(printer.lifetime, std::make_shared<QDPSFontDownload>(printer));
}

void QDPSSendProcSet(DeviceContext& printer) {
    printer.passThrough(
        "/m/moveto load def/l/lineto load def/c/curveto load def/h/closepath load def/Tj/show load def"
        "/sg/setglobal load def\n");
}

std::shared_ptr<QDPSFontDownload> downloadOf(QDDoc document, const DeviceContext& printer) {
    auto* fonts = document->attachments.find<PrintedFonts>();
    if (!fonts) return nullptr;
    const std::lock_guard lock(fonts->lock);
    const auto found = fonts->ofJob.find(printer.lifetime);
    return found == fonts->ofJob.end() ? nullptr : found->second;
}

void QDPSType3ShowText(YRipPSDevice& device, std::span<const PlacedType3Glyph> glyphs, const FloatMatrix& matrix,
                       std::string_view colour) {
    uint16_t font = 0;
    FloatMatrix toEm;
    for (const auto& [glyph, x, y] : glyphs) {
        if (glyph.font != font) {
            if (font != 0) device.out.print("grestore\n");
            font = glyph.font;
            const FloatMatrix place{matrix.a, matrix.b, matrix.c, matrix.d, x, y};
            toEm = YRipMatrixInvert(place);
            device.out.print("gsave [");
            for (const float entry : {place.a, place.b, place.c, place.d, place.e, place.f})
                device.out.print(rounded(entry), ' ');
            device.out.print("] concat ", colour, "\n/X", font, " findfont 1 scalefont setfont\n");
        }
        float emX = x, emY = y;
        YRipMatrixTransformPoint(toEm, emX, emY);
        printPoint(device.out, {emX, emY});
        device.out.print(formatted("m<%02x>Tj\n", glyph.code));
    }
    if (font != 0) device.out.print("grestore\n");
}

}  // namespace nimbrel
