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

CodeNames glyphsOf(std::string_view names) {
    CodeNames glyphs{};
    for (QUAtom& glyph : glyphs) {
        const std::string_view name = names.substr(0, names.find(' '));
        glyph = name == "-" ? 0 : atomOf(name);
        names.remove_prefix(name.size() + 1);
    }
    return glyphs;
}

struct RegisteredEncoding {
    /// Null for a built-in encoding that nobody has looked for.
    std::shared_ptr<const CodeNames> glyphs;
    std::string_view builtInNames;
    bool custom = false;
    QabDoc owner = nullptr;
    /// By target encoding.
    std::unordered_map<QUAtom, std::shared_ptr<const XlateTable>> translations;
};

struct LentTable {
    std::shared_ptr<const XlateTable> table;
    size_t count = 0;
};

struct QDEncodingTable {
    std::recursive_mutex lock;
    std::unordered_map<QUAtom, RegisteredEncoding> encodings;
    std::map<const int16_t*, LentTable> lent;
    uint32_t customCount = 0;

    RegisteredEncoding* find(QUAtom name) {
        const auto found = encodings.find(name);
        if (found == encodings.end()) return nullptr;
        RegisteredEncoding& encoding = found->second;
        if (!encoding.glyphs) encoding.glyphs = std::make_shared<CodeNames>(glyphsOf(encoding.builtInNames));
        return &encoding;
    }
};

QDEncodingTable& registry() { return immortal<QDEncodingTable>(); }

XlateTable identityTable(QUAtom name, const CodeNames& glyphs) {
    XlateTable table;
    for (int16_t code = 0; code < 256; ++code) table[code] = code;
    if (name != atom::WinAnsiEncoding) return table;
    for (int16_t& code : table) code = code < ' ' ? 0 : glyphs[code] == atom::bullet ? winAnsiBullet : code;
    return table;
}

XlateTable translationTable(const CodeNames& source, QUAtom targetName, const CodeNames& target) {
    std::unordered_map<QUAtom, int16_t> codeOfGlyph(target.size());
    for (int16_t code = 0; code < 256; ++code) codeOfGlyph.emplace(target[code], code);
    if (targetName == atom::WinAnsiEncoding) codeOfGlyph[atom::bullet] = winAnsiBullet;

    XlateTable table;
    for (int16_t code = 0; code < 256; ++code) {
        const auto found = codeOfGlyph.find(source[code]);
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
    auto& table = source->translations[targetName];
    if (!table) {
        table = std::make_shared<XlateTable>(source == target
                                                 ? identityTable(sourceName, *source->glyphs)
                                                 : translationTable(*source->glyphs, targetName, *target->glyphs));
    }
    return table;
}

template <class Predicate>
void dropEncodings(Predicate unwanted) {
    const std::lock_guard lock(registry().lock);
    auto& encodings = registry().encodings;
    std::erase_if(encodings, [&](const auto& entry) { return unwanted(entry.second); });
    registry().customCount = 0;  // Atoms are never freed, so the names that are free again must be used again.
    for (auto& [name, encoding] : encodings)
        std::erase_if(encoding.translations, [&](const auto& entry) { return !encodings.contains(entry.first); });
}

std::shared_ptr<const CodeNames> tableOrFallback(QUAtom name, uint32_t flags) {
    if (auto glyphs = QDEncodingGetTable(name)) return glyphs;
    const bool fallsBack = name && (flags & QDFontNonsymbolic) && !QDCMapExists(name);
    return fallsBack ? QDEncodingGetTable(atom::StandardEncoding) : nullptr;
}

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

void QDEncodingFin() {
    const std::lock_guard lock(registry().lock);
    registry().encodings.clear();
    registry().lent.clear();
    registry().customCount = 0;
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
    return source == target ? code : 0;
}

std::shared_ptr<const XlateTable> encodingTable(QUAtom source, QUAtom target) {
    auto table = codeTable(source, target);
    return table && std::ranges::any_of(*table, [](int16_t code) { return code > 0; }) ? table : nullptr;
}

const int16_t* QDEncodingAcquireXlateTable(QUAtom source, QUAtom target) {
    const auto table = encodingTable(source, target);
    if (!table) return nullptr;
    const std::lock_guard lock(registry().lock);
    LentTable& lent = registry().lent[table->data()];
    lent = {table, lent.count + 1};
    return table->data();
}

void QDEncodingReleaseXlateTable(const int16_t* table) {
    const std::lock_guard lock(registry().lock);
    const auto lent = registry().lent.find(table);
    if (lent != registry().lent.end() && --lent->second.count == 0) registry().lent.erase(lent);
}

QUAtom QDEncodingNewCustomName() {
    const std::lock_guard lock(registry().lock);
    // The empty entry holds the name until its encoding is registered.
    const RegisteredEncoding empty{.glyphs = std::make_shared<CodeNames>()};
    for (;;) {
        const QUAtom name = atomOf(formatted("Custom%uEncoding", registry().customCount++));
        if (registry().encodings.try_emplace(name, empty).second) return name;
    }
}

void QDEncodingRegister(QUAtom name, const CodeNames& glyphs, QUAtom base, QabDoc owner) {
    const std::lock_guard lock(registry().lock);
    auto merged = std::make_shared<CodeNames>();
    if (base) *merged = encodingNames(registry().find(base) ? base : atom::StandardEncoding, 0);
    for (size_t code = 0; code < glyphs.size(); ++code)
        if (glyphs[code]) (*merged)[code] = glyphs[code];
    registry().encodings[name] = {.glyphs = std::move(merged), .custom = true, .owner = owner};
}

void QDEncodingPurgeCustom() {
    dropEncodings([](const RegisteredEncoding& encoding) { return encoding.custom; });
}

void QDEncodingReleaseForDoc(QabDoc document) {
    dropEncodings([&](const RegisteredEncoding& encoding) { return encoding.custom && encoding.owner == document; });
}

char16_t QDEncodingSymbolCodeToPUA(QUAtom glyph) {
    const CodeNames symbol = encodingNames(atom::Symbol, 0);
    const auto found = std::ranges::find(symbol, glyph);
    return glyph && found != symbol.end() ? char16_t(symbolCodeBase + (found - symbol.begin())) : 0;
}

bool QDEncodingIsStdWinAnsiCode(uint32_t code, bool vertical) {
    return !vertical && code < 256 &&
           QDEncodingTranslateCode(atom::WinAnsiEncoding, atom::StandardEncoding, uint8_t(code)) == int(code);
}

const char* const* QDGetPDFDocEncodingCore() { return immortal<PDFDocDifferences>().table.data(); }

}  // namespace nimbrel
