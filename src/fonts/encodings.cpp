/*
 * Keeps a registry, shared by the whole process, that maps encoding names to 256 glyph names each,
 * and derives from it the tables that translate codes between two encodings. QDEncodingInit has to
 * run before the built-in names can be found; their glyph lists are parsed only at the first
 * lookup. Translations are cached with their source encoding and rebuilt when the target's name
 * has come to mean another encoding. One recursive lock guards all of this, and results are handed
 * out as shared pointers or copies, so they outlast both the lock and the registration.
 */
#include "fonts/encodings.h"

#include <map>
#include <mutex>
#include <string>
#include <unordered_map>

#include "fonts/cmap/cmap_registry.h"
#include "support/atoms.h"
#include "support/format.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

struct BuiltInEncoding {
    std::string_view name, glyphNames;
};

constexpr BuiltInEncoding builtInEncodings[] = {
#include "fonts/tables/encodings.inc"
};

// Parses one glyph name for each of the 256 codes, in code order, with "-" for a code without a
// glyph. As remove_prefix also takes the separator, each name needs a space after it, the last one
// included.
CodeNames glyphsOf(std::string_view names) {
    CodeNames glyphs{};
    for (QUAtom& glyph : glyphs) {
        const std::string_view name = names.substr(0, names.find(' '));
        glyph = name == "-" ? 0 : atomOf(name);
        names.remove_prefix(name.size() + 1);
    }
    return glyphs;
}

// A cached table along with the target glyphs it was made from. Holding on to these keeps their
// address from being reused, so comparing pointers is enough to tell whether the table is still
// current.
struct Translation {
    std::shared_ptr<const CodeNames> target;
    std::shared_ptr<const XlateTable> table;
};

struct RegisteredEncoding {
    /// Null for a built-in encoding that nobody has looked for.
    std::shared_ptr<const CodeNames> glyphs;
    std::string_view builtInNames;
    /// By target encoding.
    std::unordered_map<QUAtom, Translation> translations;
};

// A table whose plain pointer is with callers, and how many releases are still due.
struct LentTable {
    std::shared_ptr<const XlateTable> table;
    size_t count = 0;
};

struct QDEncodingTable {
    // Recursive because functions that hold it call others that take it again, as the
    // CustomEncoding constructor does through encodingNames.
    std::recursive_mutex lock;
    std::unordered_map<QUAtom, RegisteredEncoding> encodings;
    std::map<const int16_t*, LentTable> lent;

    // The caller must hold the lock. The pointer stays good while other encodings are added, but
    // not once this one is erased.
    RegisteredEncoding* find(QUAtom name) {
        const auto found = encodings.find(name);
        if (found == encodings.end()) return nullptr;
        RegisteredEncoding& encoding = found->second;
        if (!encoding.glyphs) encoding.glyphs = std::make_shared<CodeNames>(glyphsOf(encoding.builtInNames));
        return &encoding;
    }
};

QDEncodingTable& registry() { return immortal<QDEncodingTable>(); }

// For an encoding translated to itself. Going through glyph names would move a code whose glyph
// occurs twice to the first of its codes. In WinAnsiEncoding, however, control codes become 0 and
// every code that shows a bullet becomes 149.
XlateTable identityTable(QUAtom name, const CodeNames& glyphs) {
    XlateTable table;
    for (int16_t code = 0; code < 256; ++code) table[code] = code;
    if (name != atom::WinAnsiEncoding) return table;
    for (int16_t& code : table) code = code < ' ' ? 0 : glyphs[code] == atom::bullet ? winAnsiBullet : code;
    return table;
}

XlateTable translationTable(const CodeNames& source, QUAtom targetName, const CodeNames& target) {
    std::unordered_map<QUAtom, int16_t> codeOfGlyph(target.size());
    // emplace keeps the first entry, so a glyph with several codes in the target gets the lowest.
    // The bullet is then set to its own code, 149, whichever came first.
    for (int16_t code = 0; code < 256; ++code) codeOfGlyph.emplace(target[code], code);
    if (targetName == atom::WinAnsiEncoding) codeOfGlyph[atom::bullet] = winAnsiBullet;

    XlateTable table;
    for (int16_t code = 0; code < 256; ++code) {
        const auto found = codeOfGlyph.find(source[code]);
        // A code without a glyph is kept as it is. This is tested first because the map may also
        // hold an entry for the empty name 0.
        table[code] = !source[code] ? code : found == codeOfGlyph.end() ? noSuchCode : found->second;
    }
    return table;
}

/// Null when either encoding is not registered.
std::shared_ptr<const XlateTable> codeTable(QUAtom sourceName, QUAtom targetName) {
    const std::lock_guard lock(registry().lock);
    RegisteredEncoding* source = registry().find(sourceName);
    const RegisteredEncoding* target = registry().find(targetName);
    if (!source || !target) return nullptr;
    // A new entry has a null target, which differs from any registered glyphs, so the first
    // request builds the table as well.
    Translation& known = source->translations[targetName];
    // The name may have been that of another encoding.
    if (known.target != target->glyphs)
        known = {target->glyphs,
                 std::make_shared<XlateTable>(source == target
                                                  ? identityTable(sourceName, *source->glyphs)
                                                  : translationTable(*source->glyphs, targetName, *target->glyphs))};
    return known.table;
}

// Null when there is neither a table nor a fallback. The name 0 never falls back.
std::shared_ptr<const CodeNames> tableOrFallback(QUAtom name, uint32_t flags) {
    if (auto glyphs = QDEncodingGetTable(name)) return glyphs;
    const bool fallsBack = name && (flags & QDFontNonsymbolic) && !QDCMapExists(name);
    return fallsBack ? QDEncodingGetTable(atom::StandardEncoding) : nullptr;
}

/// Unicode keeps the order of the ZapfDingbats encoding, but has had some of its characters elsewhere before.
char16_t dingbatAt(uint8_t code) {
    struct Exception {
        uint8_t first, last;
        char16_t character;
    };
    // A range counts up from its character: 0xAC to 0xB5 give U+2460 to U+2469. Codes outside the
    // list follow the block: 0x21 gives U+2701, and 0xC0 gives U+2780.
    constexpr Exception exceptions[] = {
        {0x25, 0x25, 0x260E}, {0x2A, 0x2A, 0x261B}, {0x2B, 0x2B, 0x261E}, {0x48, 0x48, 0x2605}, {0x6C, 0x6C, 0x25CF},
        {0x6E, 0x6E, 0x25A0}, {0x73, 0x73, 0x25B2}, {0x74, 0x74, 0x25BC}, {0x75, 0x75, 0x25C6}, {0x77, 0x77, 0x25D7},
        {0xA8, 0xA8, 0x2663}, {0xA9, 0xA9, 0x2666}, {0xAA, 0xAA, 0x2665}, {0xAB, 0xAB, 0x2660}, {0xAC, 0xB5, 0x2460},
        {0xD5, 0xD5, 0x2192}, {0xD6, 0xD7, 0x2194}};
    for (const auto& [first, last, character] : exceptions)
        if (code >= first && code <= last) return char16_t(character + (code - first));
    if (code <= ' ') return code;
    return char16_t(code < 0x80   ? 0x2700 + (code - 0x20)
                    : code < 0xA0 ? 0x2768 + (code - 0x80)
                                  : 0x2761 + (code - 0xA1));
}

// The table points into the strings of the same object, so it must not be copied or moved. Both
// encodings have to be registered when it is built; otherwise both sides are empty, nothing
// differs and every entry stays null.
struct PDFDocDifferences {
    std::array<std::string, 256> names;
    std::array<const char*, 256> table{};

    PDFDocDifferences() {
        const CodeNames pdfDoc = encodingNames(atom::PDFDocEncoding, 0);
        const CodeNames winAnsi = encodingNames(atom::WinAnsiEncoding, 0);
        for (size_t code = 0; code < table.size(); ++code) {
            if (pdfDoc[code] == winAnsi[code]) continue;
            names[code] = atomName(pdfDoc[code]);
            table[code] = names[code].c_str();
        }
    }
};

}  // namespace

void QDEncodingInit() {
    const std::lock_guard lock(registry().lock);
    for (const auto& [name, glyphNames] : builtInEncodings)
        registry().encodings[atomOf(name)].builtInNames = glyphNames;
}

// Also drops the registry's hold on lent tables. A release that comes later finds no entry and
// does nothing.
void QDEncodingFin() {
    const std::lock_guard lock(registry().lock);
    registry().encodings.clear();
    registry().lent.clear();
}

std::shared_ptr<const CodeNames> QDEncodingGetTable(QUAtom name) {
    const std::lock_guard lock(registry().lock);
    const RegisteredEncoding* encoding = registry().find(name);
    return encoding ? encoding->glyphs : nullptr;
}

CodeNames encodingNames(QUAtom name, uint32_t flags) {
    const auto glyphs = tableOrFallback(name, flags);
    return glyphs ? *glyphs : CodeNames{};
}

QUAtom QDEncodingGetGlyphNameEx(QUAtom name, uint8_t code, uint32_t flags) {
    const auto glyphs = tableOrFallback(name, flags);
    return glyphs ? (*glyphs)[code] : 0;
}

int16_t QDEncodingTranslateCode(QUAtom source, QUAtom target, uint8_t code) {
    if (const auto table = codeTable(source, target)) return (*table)[code];
    // Without registration, a name translated to itself still gives the code back.
    return source == target ? code : 0;
}

std::shared_ptr<const XlateTable> encodingTable(QUAtom source, QUAtom target) {
    auto table = codeTable(source, target);
    // Entries of 0 and noSuchCode do not count as translated.
    return table && std::ranges::any_of(*table, [](int16_t code) { return code > 0; }) ? table : nullptr;
}

const int16_t* QDEncodingAcquireXlateTable(QUAtom source, QUAtom target) {
    const auto table = encodingTable(source, target);
    if (!table) return nullptr;
    const std::lock_guard lock(registry().lock);
    LentTable& lent = registry().lent[table->data()];
    // The entry keeps the table alive even if its encoding goes. Repeated requests normally get
    // the same cached table, so they share an entry, and two acquisitions need two releases.
    lent = {table, lent.count + 1};
    return table->data();
}

void QDEncodingReleaseXlateTable(const int16_t* table) {
    const std::lock_guard lock(registry().lock);
    const auto lent = registry().lent.find(table);
    if (lent != registry().lent.end() && --lent->second.count == 0) registry().lent.erase(lent);
}

CustomEncoding::CustomEncoding(const CodeNames& glyphs, QUAtom base)
    : name_(atomOf(formatted("Custom%uEncoding", number_.value()))) {
    // Held throughout, so that the base cannot vanish between the check and the copy.
    const std::lock_guard lock(registry().lock);
    auto merged = std::make_shared<CodeNames>();
    if (base) *merged = encodingNames(registry().find(base) ? base : atom::StandardEncoding, 0);
    for (size_t code = 0; code < glyphs.size(); ++code)
        if (glyphs[code]) (*merged)[code] = glyphs[code];
    // Replaces the whole entry, so no translations of an earlier encoding survive under this name.
    registry().encodings[name_] = {.glyphs = std::move(merged)};
}

CustomEncoding::~CustomEncoding() {
    const std::lock_guard lock(registry().lock);
    registry().encodings.erase(name_);
}

char16_t QDEncodingSymbolCodeToPUA(QUAtom glyph) {
    const CodeNames symbol = encodingNames(atom::Symbol, 0);
    const auto found = std::ranges::find(symbol, glyph);
    // The glyph 0 is ruled out because it would match the first code without a glyph. A glyph at
    // code 0x41 gives 0xF041.
    return glyph && found != symbol.end() ? char16_t(symbolCodeBase + (found - symbol.begin())) : 0;
}

char16_t dingbatOf(QUAtom glyph) {
    const CodeNames dingbats = encodingNames(atom::ZapfDingbats, 0);
    const auto found = std::ranges::find(dingbats, glyph);
    return glyph && found != dingbats.end() ? dingbatAt(uint8_t(found - dingbats.begin())) : 0;
}

bool QDEncodingIsStdWinAnsiCode(uint32_t code, bool vertical) {
    // The range is checked before the cast, which would turn 0x141 into 0x41. A code without a
    // glyph in WinAnsiEncoding translates to itself and so counts as the same.
    return !vertical && code < 256 &&
           QDEncodingTranslateCode(atom::WinAnsiEncoding, atom::StandardEncoding, uint8_t(code)) == int(code);
}

const char* const* QDGetPDFDocEncodingCore() { return immortal<PDFDocDifferences>().table.data(); }

}  // namespace nimbrel
