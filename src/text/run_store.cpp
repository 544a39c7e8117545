/*
 * Turns text elements into CollectedRun records that point into the collector's arena and font
 * table, so the collector must outlive them. QDTextCollectorAddRuns takes the element's codes,
 * positions and widths, finds its font, style and layers, and fills one template run. addString
 * then copies that template for each piece of each string and moves its pointers to the piece. The
 * last style, font and layers are remembered, so a repeated one needs no search of the tables.
 */
#include "text/run_store.h"

#include <cstring>

#include "fonts/font_widths.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

// Counted in code bytes, not in glyphs.
constexpr int32_t longestRun = 512;

/// What a run and its codes take, with the words that are made of them.
constexpr int64_t bytesPerRun = 512, bytesPerCode = 32;

/// Turns a column of glyphs, which hang below their origin and are centred on it, into a line.
constexpr FloatMatrix columnToLine = {0, -1, 1, 0, -0.5f, 0};

// An ICC colour brings its own count. A family not named here gives 0, from which styleColorOf
// makes the default colour.
int32_t componentCountOf(const ContentColor& color) {
    switch (color.family) {
        case atom::DeviceGray:
        case atom::CalGray: return 1;
        case atom::DeviceRGB:
        case atom::CalRGB: return 3;
        case atom::DeviceCMYK:
        case atom::CalCMYK: return 4;
        case atom::ICCBased: return color.compCount;
        default: return 0;
    }
}

// Goes by the count of components alone, so an ICC colour of three becomes QDStyleRGB. The
// components left out are zero, which StyleIdentity relies on, as it looks at all of them.
QDStyleColor styleColorOf(const ContentColor& color) {
    const auto& c = color.comps;
    switch (componentCountOf(color)) {
        case 1: return {QDStyleGray, {c[0]}};
        case 3: return {QDStyleRGB, {c[0], c[1], c[2]}};
        case 4: return {QDStyleCMYK, {c[0], c[1], c[2], c[3]}};
        default: return {};
    }
}

/// How many of the bytes go into one run. No code is cut in two.
int32_t runLength(const MeasuredFont& font, ByteView bytes) {
    if (bytes.size() <= longestRun) return int32_t(bytes.size());
    // More than 512 bytes remain here, so there is always a code to read. If the codes so far take
    // 511 bytes and the next takes two, the sum of 513 is too long and 511 is returned.
    for (int32_t length = 0;;) {
        const int32_t longer = length + nextFontCode(font.record, bytes.subspan(length)).length;
        if (longer > longestRun) return length;
        length = longer;
    }
}

/// The recorded widths are horizontal; down a column, a two-byte code reaches as far as the next one.
void deriveVerticalWidths(const CollectedRun& run, std::span<int16_t> widths) {
    // The step of two leaves 0 at each second byte, as a code is read from its first entry. Widths
    // are in thousandths of an em: positions half an em apart give 500. The last code reaches to
    // `run.end`, which must be set before.
    std::ranges::fill(widths, 0);
    for (int32_t i = 0; i < run.count; i += 2)
        widths[i] = int16_t((int64_t(run.positionAt(i + 2)) - run.positions[i]) * 1000 / QUFixedOne);
}

/// Whether the string stands as far from the one before it as the next from it, or the one before from its own.
bool isEvenlySpaced(std::span<const GlyphRun> strings, size_t index) {
    constexpr QUFixed tolerance = fixedOf(0.004);
    const auto isAsFar = [&](size_t other) {
        return distance(strings[other].advanceBefore, strings[index].advanceBefore) <= tolerance;
    };
    // The first string has none before it in the element and never counts; the second is compared
    // only with the third. With gaps of 0.25, 0.25 and 0.6 before strings 1, 2 and 3, strings 1
    // and 2 are evenly spaced and 3 is not.
    return index > 0 && ((index > 1 && isAsFar(index - 1)) || (index + 1 < strings.size() && isAsFar(index + 1)));
}

}  // namespace

// May use only what the comparison below uses too, or equal styles would land in different
// buckets.
size_t RunStore::StyleIdentity::operator()(const QDStyleRec* style) const {
    constexpr size_t multiplier = 0x9E3779B1;
    size_t hash = std::hash<QDFont>()(style->font) * multiplier + uint32_t(style->size);
    for (const QUFixed component : style->color.components) hash = hash * multiplier + uint32_t(component);
    return hash;
}

bool RunStore::StyleIdentity::operator()(const QDStyleRec* first, const QDStyleRec* second) const {
    return first->font == second->font && first->size == second->size &&
           std::memcmp(&first->color, &second->color, sizeof first->color) == 0;
}

// The given list stays as it is, since runs collected earlier may still point to it.
std::span<const QDOCMD> RunStore::extended(std::span<const QDOCMD> memberships, QDOCMD added) {
    const auto longer = collector_.arena.makeArray<QDOCMD>(memberships.size() + 1);
    std::ranges::copy(memberships, longer.begin());
    longer.back() = added;
    return longer;
}

QDStyleRec* RunStore::QDTextCollectorAddStyle(QDStyleRec style) {
    if (lastStyle_ && StyleIdentity()(lastStyle_, &style)) return lastStyle_;
    // The search uses the address of the parameter; only a style that is new gets a record in the
    // arena, so the set never points to the parameter. A shared record keeps the width of its
    // first user.
    auto found = styles_.find(&style);
    if (found == styles_.end()) found = styles_.insert(&(collector_.arena.make<QDStyleRec>() = style)).first;
    return lastStyle_ = *found;
}

const MeasuredFont* RunStore::measured(QDFont font) {
    // Elements of an unordered_map stay in place when it grows, so runs may keep this pointer.
    if (!lastFont_ || lastFont_->record != font) lastFont_ = &collector_.fonts.try_emplace(font, font).first->second;
    return lastFont_;
}

const TextLayers* RunStore::layersOf(const QDContentGState& state, const TextOrigin& origin) {
    // Memberships are compared by address. An equal list elsewhere merely gives another record.
    if (lastLayers_ && lastMarks_ == state.ocMarks && lastLayers_->memberships.data() == origin.memberships.data())
        return lastLayers_;
    std::vector<QUAtom> names = state.ocMarks ? *state.ocMarks : std::vector<QUAtom>();
    std::erase(names, 0);
    lastMarks_ = state.ocMarks;
    return lastLayers_ =
               &(collector_.arena.make<TextLayers>() = {collector_.arena.copy<QUAtom>(names), origin.memberships});
}

void RunStore::QDTextCollectorAddRuns(const TextElement& text, const QDContentGState& state, const TextOrigin& origin) {
    const FloatMatrix matrix = QDTextRenderMatrix(state, text.textPos);
    // An identifier means something only together with its structure parent, so both are kept or
    // neither.
    const bool tagged = state.mcid >= 0 && origin.structParent >= 0;
    const size_t count = text.count;
    Arena& arena = collector_.arena;
    // For vertical text columnToLine comes first: the point 1 em along the line becomes (-0.5, -1)
    // before the text matrix applies.
    CollectedRun element = {
        .matrix = toFixed(text.vertical ? columnToLine.then(matrix) : matrix),
        .codes = arena.copy<uint8_t>({text.codes, count}).data(),
        .positions = arena.copy<QUFixed>({text.positions, count}).data(),
        .widths = arena.copy<int16_t>({text.widths, count}).data(),
        .font = measured(state.font),
        .style = QDTextCollectorAddStyle({.font = state.font,
                                          .color = styleColorOf(state.fill),
                                          .size = QUDoubleToFixedClamped(matrix.yScale()),
                                          .width = QUDoubleToFixedClamped(matrix.xScale())}),
        .layers = layersOf(state, origin),
        .mcid = tagged ? state.mcid : untagged,
        .structParent = tagged ? origin.structParent : untagged,
        .form = origin.form,
        .inAnnotation = origin.inAnnotation,
    };
    for (size_t i = 0; i < text.runs.size(); ++i) {
        element.isEvenlySpaced = isEvenlySpaced(text.runs, i);
        addString(element, text.runs[i], text.vertical);
    }
}

void RunStore::addString(const CollectedRun& element, const GlyphRun& string, bool vertical) {
    const int32_t stringEnd = string.first + string.count;
    for (int32_t first = string.first; first < stringEnd;) {
        CollectedRun& run = collector_.arena.make<CollectedRun>() = element;
        run.codes += first;
        run.positions += first;
        run.widths += first;
        run.count = runLength(*run.font, {run.codes, size_t(stringEnd - first)});
        first += run.count;
        // A piece cut short ends where the next code starts, and only the last takes the end of
        // the string. 1000 one-byte codes give runs of 512 and 488.
        run.end = first < stringEnd ? element.positions[first] : string.end;
        if (vertical) {
            const auto widths = collector_.arena.makeArray<int16_t>(run.count);
            deriveVerticalWidths(run, widths);
            run.widths = widths.data();
        }
        collector_.runs.push_back(&run);
        takeMemory(bytesPerRun + run.count * bytesPerCode);
    }
}

}  // namespace nimbrel
