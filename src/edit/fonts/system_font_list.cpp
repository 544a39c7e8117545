/*
 * Keeps the list of font records that the editing layer searches: those of the installed fonts,
 * read at the first need, and those added later from a file, from font data or from the fonts of a
 * form's resources. Whatever the origin, a record enters through addFont, which may add variants
 * of it. Its owner and document tell the origins apart, and systemFontsOf selects by this pair.
 * One lock guards the list, and allFonts expects it to be held. A document's records stay until
 * they are released for it or the whole list is forgotten.
 */
#include <nimbrel/font_tables.h>
#include <nimbrel/memory.h>

#include <mutex>

#include "document/document.h"
#include "edit/fonts/system_font.h"
#include "edit/wrapper.h"
#include "fonts/font_names.h"
#include "fonts/system/installed_fonts.h"
#include "fonts/system/languages.h"
#include "objects/streams/whole_stream.h"
#include "support/files/file.h"
#include "support/files/path_text.h"
#include "support/limits.h"
#include "support/made_once.h"
#include "support/ownership.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

using FontList = std::vector<Ref<QDSysFontRec>>;

struct SystemFonts {
    std::recursive_mutex lock;
    MadeOnce<FontList> fonts;
};

SystemFonts& list() { return immortal<SystemFonts>(); }

// One face can give several names, since the table may hold the same name in several languages.
// Only Windows records with encoding 0 or 1 are taken, because their bytes are read as 16-bit
// units.
std::vector<std::string> fullNamesOf(const YttNameTableCopy& table) {
    constexpr uint32_t windows = 3, unicode = 1, fullName = 4;
    std::vector<std::string> names;
    for (const YttNameRecordCopy& record : std::span(table.records, table.count))
        if (record.platformID == windows && record.encodingID <= unicode && record.nameID == fullName)
            names.push_back(
                toUtf8(unitsFromBytes({reinterpret_cast<const char*>(table.strings) + record.offset, record.length})));
    return names;
}

/// Null for a face whose names cannot be read.
Ref<QDSysFontRec> readFont(const SysFontPtr& entry) {
    // They start out empty, so that a name which is not filled in reads as absent. The fallbacks
    // for the local and the wide name below rely on that.
    char local[YttNameBytes] = "", pdf[YttNameBytes] = "", postScript[YttNameBytes] = "", spaced[YttNameBytes] = "",
         family[YttNameBytes] = "";
    uint16_t wide[YttNameUnits] = {};
    uint32_t style = 0;
    YttNameTableCopy* table = nullptr;
    const int32_t language = ytt_GetFontInfo(entry->path.c_str(), entry->faceIndex, local, pdf, postScript, spaced,
                                             family, wide, &style, &table);
    // Set up before the result is checked, so that the table is freed on the early return too.
    const ScopeExit freeTable([&] { QUfree(table); });
    if (language < 0) return nullptr;

    const Ref<QDSysFontRec> font = QDEObjNew<QDSysFontRec>();
    font->entry = entry;
    font->styledName = atomOf(entry->styledName);
    font->spacedName = atomOf(spaced);
    font->familyName = atomOf(family);
    font->postScriptName = atomOf(postScript);
    // The local name has to be settled first, because the wide name is converted from it, by the
    // system's code page, when the face gives none.
    font->localName = *local ? local : entry->styledName;
    font->wideName =
        *wide ? std::u16string(wide, std::find(wide, std::end(wide), 0)) : fromCodePage(QUGetACP(), font->localName);
    font->fullNames = fullNamesOf(*table);
    font->language = uint32_t(language);
    font->bold = style & YttStyleBold;
    font->italic = style & YttStyleItalic;
    font->semibold = style & YttStyleSemibold;
    return font;
}

/// Adds a face, with the twins that it has.
void addFont(FontList& fonts, const Ref<QDSysFontRec>& font) {
    constexpr std::string_view courierNames[] = {"Courier New", "Courier New Bold", "Courier New Italic",
                                                 "Courier New Bold Italic"};
    fonts.push_back(font);
    // The owner must be set before the call, as it decides here. The twin differs only in its
    // mark, by which a search for the standard name Courier tells it from the face under its own
    // name.
    if (font->owner == FontOwner::System && std::ranges::count(courierNames, atomName(font->spacedName))) {
        fonts.push_back(QDEObjNew<QDSysFontRec>(*font));
        fonts.back()->standardCourier = true;
    }
    if (cjkCodePageOf(font->language)) {
        // Copied from the face itself, so this twin never carries the Courier mark. A family "Foo"
        // gets a second record with the family "@Foo" for vertical writing.
        fonts.push_back(QDEObjNew<QDSysFontRec>(*font));
        fonts.back()->familyName = atomOf("@" + std::string(atomName(font->familyName)));
        fonts.back()->vertical = true;
    }
}

/// The caller holds the lock.
FontList& allFonts() {
    return list().fonts.get([] {
        FontList fonts;
        // Copied in a single statement, so that the installed fonts are locked only for the copy
        // and not while each face is read.
        const SysFontLists::List installed = LockedSysFonts()->installed;
        for (const SysFontPtr entry : installed)
            if (const Ref<QDSysFontRec> font = readFont(entry)) addFont(fonts, font);
        return fonts;
    });
}

/// Adds all faces of a file. Returns how many it has.
int32_t addFile(const std::string& path, const QDSysFontRec& owned) {
    const std::lock_guard lock(list().lock);
    // This reads the installed fonts if that has not happened yet, so they stand before the added
    // ones.
    FontList& fonts = allFonts();
    const SysFontKind kind = owned.owner == FontOwner::Host ? SysFontKind::OfHost : SysFontKind::OfDocument;
    YTFSysFontAddFontFile(path, owned.doc, kind);
    int32_t count = 0;
    // Faces are asked for by index until one is missing. For a file with three faces, 0, 1 and 2
    // succeed, 3 ends the loop, and the result is 3.
    while (auto read = YTFSysFontReadEntry("", uint32_t(count), path)) {
        read->owner = owned.doc;
        read->kind = kind;
        const Ref<QDSysFontRec> font = readFont(std::make_shared<YTFSysFontEntry>(std::move(*read)));
        // A face with unreadable names ends the loop as well, so those behind it are not added.
        if (!font) break;
        // All of this comes before addFont, since the twins copy the record as it is then. Twins
        // do not count towards the result.
        font->owner = owned.owner;
        font->doc = owned.doc;
        font->file = owned.file;
        font->alias = owned.alias;
        addFont(fonts, font);
        ++count;
    }
    return count;
}

/// A font program of a document can be read only from a file of its own.
int32_t addFontData(ByteView data, QabDoc doc, QUAtom alias) {
    QDSysFontRec owned;
    owned.owner = FontOwner::Document;
    owned.doc = doc;
    owned.alias = alias;
    // Each record made from the file shares this pointer, so the file is closed and removed with
    // the last of them. If no face can be read, that happens on return.
    owned.file = std::shared_ptr<QUFileRec>(QUFileSysOpenTempFile(nullptr, nullptr, fileMode::UpdateNew),
                                            [](QUFile file) { closeAndRemove(FilePtr(file)); });
    require(owned.file != nullptr, error::TempFileOpen);
    writeFile(owned.file.get(), data);
    return addFile(QUFileSysGetPathString(nullptr, pathOf(owned.file.get())), owned);
}

// ---- Fonts of a form's resources ----

bool addFontFile(QabObj fontDict, QUAtom baseFont) {
    if (hasSubsetTag(atomName(baseFont))) return false;
    const QabObj descriptor = get(fontDict, atom::FontDescriptor);
    // TrueType data goes first, then FontFile3. A FontFile entry is not looked at.
    const QabObj stream =
        get(descriptor, isStream(get(descriptor, atom::FontFile2)) ? atom::FontFile2 : atom::FontFile3);
    const auto data = readWholeStream(stream, limit::bufferBytes);
    // The BaseFont becomes the alias, so that the face is found by the name used in the PDF even
    // if the font program calls itself something else.
    return data && addFontData(*data, QabObjGetDoc(fontDict), baseFont) > 0;
}

/// A simple font that is neither embedded nor installed is known by its dictionary alone.
void QDSysFontAddDRFont(QabObj fontDict, QUAtom baseFont) {
    constexpr int32_t boldWeight = 500;  // given
    const QUAtom subtype = getName(fontDict, atom::Subtype).value_or(0);
    const QabObj descriptor = get(fontDict, atom::FontDescriptor);
    const bool latin = getInt(descriptor, atom::Flags).value_or(0) & QDFontNonsymbolic;
    if ((subtype != atom::TrueType && subtype != atom::Type1) || !latin) return;

    // The entry stays unset, as there is no font file behind this record. Code that reads the
    // entry must check it or keep to installed fonts.
    const Ref<QDSysFontRec> font = QDEObjNew<QDSysFontRec>();
    font->owner = FontOwner::Document;
    font->doc = QabObjGetDoc(fontDict);
    const NewBundle made;
    font->fontDict = QDEWrapperCacheLookup<QDEXObjectRec>(QabObjCopy(fontDict, QDEScratchDocGet(), /*deep=*/true));
    font->styledName = font->postScriptName = font->spacedName = baseFont;
    const auto family = getString(descriptor, "FontFamily"_atom);
    font->familyName = family ? atomOf(*family) : baseFont;
    font->localName = atomName(baseFont);
    font->language = language::English;
    // A weight of 500 is not bold yet, 501 is. A missing weight counts as 0.
    font->bold = getInt(descriptor, "FontWeight"_atom).value_or(0) > boldWeight;
    font->italic = getNumber(descriptor, atom::ItalicAngle).value_or(0) != 0;
    const int32_t first = getInt(fontDict, atom::FirstChar).value_or(0);
    const std::vector<QabObj> widths = elementsOf(get(fontDict, atom::Widths));
    // Widths count from FirstChar, and only codes 0 to 255 have room. With FirstChar 250 and ten
    // widths, the first six fill 250 to 255 and the other four are dropped. The 64-bit sum cannot
    // overflow.
    for (size_t i = 0; i < widths.size(); ++i)
        if (const int64_t code = int64_t(first) + int64_t(i); code >= 0 && code < 256)
            font->widths[code] = int16_t(asInt(widths[i]).value_or(0));
    const std::lock_guard lock(list().lock);
    addFont(allFonts(), font);
}

// The embedded program is tried first, then an installed font of that name, and the bare
// dictionary comes last. Subsets are left out, since they lack glyphs for new text.
void addFontOfResources(QabObj fontDict) {
    const auto baseFont = getName(fontDict, atom::BaseFont);
    if (!baseFont || hasSubsetTag(atomName(*baseFont)) || addFontFile(fontDict, *baseFont)) return;
    if (!QDFindSysFontCore({.name = *baseFont, .type = atom::TrueType}, QDSysFontMatchType))
        QDSysFontAddDRFont(fontDict, *baseFont);
}

}  // namespace

// The result holds references of its own, so callers can go through it without the lock, and its
// records outlive their removal from the list.
std::vector<Ref<QDSysFontRec>> systemFontsOf(FontOwner owner, QabDoc doc) {
    const std::lock_guard lock(list().lock);
    FontList fonts;
    std::ranges::copy_if(allFonts(), std::back_inserter(fonts),
                         [&](const auto& font) { return font->owner == owner && font->doc == doc; });
    return fonts;
}

// The document must not be null, because installed fonts carry a null document and would match.
void QDSysFontReleaseForDoc(QabDoc doc) {
    YTFSysFontRemoveOwnerFonts(doc);
    for (Ref<QDSysFontRec> released;; released = nullptr) {  // Each goes after the lock.
        const std::lock_guard lock(list().lock);
        // Asks only for a list that exists already, so that closing a document does not cause all
        // installed fonts to be read.
        FontList* const fonts = list().fonts.find();
        if (!fonts) return;
        const auto found = std::ranges::find(*fonts, doc, [](const auto& font) { return font->doc; });
        if (found == fonts->end()) return;
        released = std::move(*found);
        fonts->erase(found);
    }
}

// Records of documents and hosts go too and have to be added again, while the installed fonts are
// read anew at the next need. A temporary file lasts as long as someone still holds a record of
// it.
void QDSysFontPurgeTempFiles() {
    const std::lock_guard lock(list().lock);
    list().fonts.forget();
}

}  // namespace nimbrel

using namespace nimbrel;

// Takes a single font, recognised by its BaseFont, or resources with a Font dictionary. For a
// single font only the embedded program is tried, and the result is 1 whatever comes of it; for
// resources it is 0.
int32_t QDSysFontAddFontFromDR(QabObj resources) {
    return guarded([&] {
        if (getName(resources, atom::BaseFont)) {
            addFontFile(resources, *getName(resources, atom::BaseFont));
            return 1;
        }
        for (const auto& [name, font] : pairsOf(get(resources, atom::Font))) addFontOfResources(font);
        return 0;
    });
}

// Without an alias the font can be found only by the names in its own data. Missing or empty input
// is ignored.
void QDSysFontAddFontFromFontData(const uint8_t* data, int32_t length, QDDoc doc) {
    guarded([&] {
        if (doc && data && length > 0) addFontData({data, size_t(length)}, doc->objects, QUAtomNull);
    });
}

void QDSysFontAddVyrFont(const char* fontPath) {
    guarded([&] {
        require(fontPath != nullptr);
        QDSysFontRec owned;
        owned.owner = FontOwner::Host;
        // The font is read when it is used, and the host may stand elsewhere by then.
        addFile(pathText::absolute(fontPath), owned);
    });
}
