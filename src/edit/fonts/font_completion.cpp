// Completes the copies that documents have of installed fonts, for the codes that are shown there.
#include <mutex>
#include <unordered_set>

#include "content/display_list/cache.h"
#include "content/page/progressive.h"
#include "document/resources/resource_cache.h"
#include "edit/errors.h"
#include "edit/fonts/new_font.h"
#include "fonts/cmap/cmap_registry.h"
#include "fonts/embed/cid_widths.h"
#include "fonts/embed/installed_characters.h"
#include "fonts/embed/to_unicode_writer.h"
#include "fonts/font_engine.h"
#include "fonts/font_record.h"
#include "fonts/to_unicode.h"
#include "objects/document.h"
#include "platform/code_page_conversion.h"
#include "support/ownership.h"
#include "support/text/pdf_text.h"
#include "text/word_finder.h"

namespace nimbrel {
namespace {

/// The fonts that documents have copies of. The lock guards the lists of copies too, and where `original` leads, as a
/// font may serve documents on several threads. A copy itself is its document's.
struct CopiedFonts {
    // QDEFontRec's destructor takes this lock as well, and a std::mutex cannot be locked twice by
    // one thread. So while it is held, nothing may let go of what could be the last reference to a
    // font.
    std::mutex lock;
    // Plain pointers that keep no font alive. noteCopy adds a font with its first copy and the
    // destructor takes it out; a font whose copies have all been dropped stays in the set until
    // then.
    std::unordered_set<QDEFontRec*> fonts;
};

CopiedFonts& copiedFonts() { return immortal<CopiedFonts>(); }

// The pointer is used after the lock is released. That works because the list holds its entries by
// unique_ptr, so they stay where they are when it grows. An entry goes only with its font or when
// QDEFontsDropDoc takes it out. The document is compared first, so that no dictionary of another
// document is looked at under the lock.
FontInDocument* QDEFontFindBinding(const QDEFontRec& font, QabDoc doc) {
    const std::lock_guard lock(copiedFonts().lock);
    for (const auto& copy : font.copies)
        if (copy->doc == doc && isDict(copy->dict())) return copy.get();
    return nullptr;
}

/// The font of a host that this is a document's copy of, while it lives.
Ref<QDEFontRec> originalOf(const QDEFontRec& copy) {
    if (!copy.original) return nullptr;
    const std::lock_guard lock(copiedFonts().lock);
    // The font may be on its way out: its destructor waits for this lock before it clears the
    // shared pointer, so a pointer that is not null does not yet prove a living font. Hence the
    // attempt to acquire it, whose reference the Ref then takes over.
    QDEFontRec* const original = *copy.original;
    return original && original->acquireIfAlive() ? Ref<QDEFontRec>::adopt(original) : nullptr;
}

// The codes come out in rising order and once each, however often they were shown: a text that
// uses 5, 3 and 5 gives 3, 5.
std::vector<uint16_t> QDEFontBindingListCodes(const FontInDocument& copy) {
    std::vector<uint16_t> codes;
    for (size_t code = 0; code < copy.used.size(); ++code)
        if (copy.used[code]) codes.push_back(uint16_t(code));
    return codes;
}

/// Display lists, word lists and hosts point at the record of a font, so that has to be changed in place.
void dropUsersOfFonts(QabDoc doc) {
    // Without a client document only the steps that need one are left out; the render fonts and
    // display lists are purged in either case.
    const QDDoc client = QabDocGetClientDoc(doc);
    if (client) abandonProgressiveDraws(client);
    QDRenderFontPurgeDoc(doc);
    QDDisplayListCachePurgeDoc(doc);
    if (client) detachWordListsFromFonts(client);
}

/// Puts a new stream in the place of one that nothing else refers to.
void replaceStream(QabObj dict, QUAtom key, QabObj stream) {
    // The old stream is looked up before the entry is overwritten and destroyed only afterwards,
    // so the dictionary at no time refers to a destroyed object. On the first completion there may
    // be no stream, and nothing is destroyed.
    const QabObj old = get(dict, key);
    QabDictPut(dict, key, stream);
    if (isStream(old)) QabObjDestroy(old);
}

// ---- The font program ----

void QDEFontSetSubsetName(const FontInDocument& copy, QUAtom name) {
    // The tagged name goes into each dictionary that names the font, so that they agree. A simple
    // font has no CID font, hence the test for null.
    const QabObj font = copy.dict(), cidFont = descendantOf(font), descriptor = descriptorOf(font);
    const QabObj tagged = makeName(name);
    QabDictPut(font, atom::BaseFont, tagged);
    if (!isNull(cidFont)) QabDictPut(cidFont, atom::BaseFont, tagged);
    QabDictPut(descriptor, atom::FontName, tagged);
}

bool hasProgram(QabObj descriptor) { return has(descriptor, atom::FontFile2) || has(descriptor, atom::FontFile3); }

FontFile embedSimple(QDEFontRec& font, FontInDocument& copy, bool subset) {
    // Needs a name of its own, as the span handed on below points into it. Without a subset the
    // codes are not passed at all, which asks for the whole program.
    const std::vector<uint16_t> codes = QDEFontBindingListCodes(copy);
    const FontFile file = QDSysFontEmbedStream(copy.doc, *font.sysFont, *font.encoding(),
                                               subset ? std::optional(std::span(codes)) : std::nullopt);
    replaceStream(descriptorOf(copy.dict()), file.key, file.stream);
    return file;
}

FontFile embedType0(QDEFontRec& font, FontInDocument& copy) {
    // With glyph codes the used values are glyph numbers already, so no CMap is passed. Otherwise
    // they are CIDs, and a CIDToGIDMap may come back that has to match the new program; both are
    // then replaced together.
    const QDCMapRec* cmap = font.hasGlyphCodes() ? nullptr : font.encoding()->cmap.get();
    const auto [file, cidToGidMap] =
        QDSysFontCreateType0Dict(copy.doc, *font.sysFont, cmap, QDEFontBindingListCodes(copy));
    replaceStream(descriptorOf(copy.dict()), file.key, file.stream);
    if (!isNull(cidToGidMap)) replaceStream(descendantOf(copy.dict()), atom::CIDToGIDMap, cidToGidMap);
    return file;
}

// ---- Widths ----

/// The full W, as new texts need it.
void writeAllWidths(const QDEFontRec& font, FontInDocument& copy) {
    // Taken from the font's own dictionary, because the W of the copy may have been cut down by an
    // earlier completion. The array lives in another document, so it has to be copied deeply. If
    // the font has no W, the copy keeps what it has.
    const QabObj widths = get(descendantOf(font.object), atom::W);
    if (isArray(widths)) QabDictPut(descendantOf(copy.dict()), atom::W, QabObjCopy(widths, copy.doc, /*deep=*/true));
}

/// Cuts W down to the codes that are used.
void QDEFontWriteWidths(const QDEFontRec& font, FontInDocument& copy) {
    // The widths are read from the full font and not from the copy, whose W may lack codes that
    // were first used after the last cut.
    const QDFont full = QDFontFromQabObj(font.object);
    std::vector<CIDWidth> widths;
    // A code without a range is left to DW. If 3 and 7 are used and only 7 has a range, W gets an
    // entry for 7 alone.
    for (const uint16_t cid : QDEFontBindingListCodes(copy))
        if (const CIDWidthRange* range = full->cid->widths.find(cid)) widths.push_back({cid, int16_t(range->width)});
    const QabObj array = QDEFontBuildCIDWidthsArray(copy.doc, std::move(widths));
    // The copy was made with the full W, so when no used code needs an entry the old array has to
    // be removed, not just left alone.
    if (isNull(array))
        QabDictRemove(descendantOf(copy.dict()), atom::W);
    else
        QabDictPut(descendantOf(copy.dict()), atom::W, array);
}

// ---- Text ----

std::u16string textOf(const GlyphMeaning& meaning) {
    std::u16string text;
    for (uint32_t i = 0; i < meaning.count; ++i) appendUtf16(text, meaning.values[i]);
    return text;
}

/// What the used codes stand for. Hosts know that better than the font, which may use one glyph for many characters.
std::vector<CodeText> textsOf(const QDEFontRec& font, const FontInDocument& copy) {
    std::vector<CodeText> texts;
    // Here only what hosts have said is known, so the result may be empty, which both callers
    // treat as nothing to do.
    if (!font.hasGlyphCodes()) {
        for (const auto& [code, meaning] : copy.texts) texts.push_back({code, textOf(meaning)});
        return texts;
    }
    const SysFontCharacters& characters = charactersOf(*font.sysFont->entry);
    for (const uint16_t glyph : QDEFontBindingListCodes(copy)) {
        const auto stated = copy.texts.find(glyph);
        const SysFontCharacter* character = characters.findGlyph(glyph);
        std::u16string text = stated != copy.texts.end() ? textOf(stated->second) : u"";
        // A meaning without values, or one that starts with a zero, counts as not stated. The
        // glyph then gets the character that the installed font has for it, or the replacement
        // character. So a glyph stated as "fi" keeps both letters, while one that nobody spoke of
        // gets one character.
        if (text.empty() || text[0] == 0) {
            text.clear();
            appendUtf16(text, character ? character->unit : replacementCharacter);
        }
        texts.push_back({glyph, text});
    }
    return texts;
}

void writeToUnicode(const QDEFontRec& font, FontInDocument& copy) {
    // A copy starts with the ToUnicode of the font itself, if that has one, and this is kept until
    // a new code or meaning makes it stale.
    if (!copy.textsAreStale && has(copy.dict(), atom::ToUnicode)) return;
    const std::vector<CodeText> texts = textsOf(font, copy);
    copy.textsAreStale = false;
    // Without texts the entry that is there stays, such as the one for dingbats that a simple font
    // brings along.
    if (texts.empty()) return;
    const CodeLength length = font.isComposite() ? CodeLength::TwoBytes : CodeLength::OneByte;
    replaceStream(copy.dict(), atom::ToUnicode, QDFontBuildToUnicodeCMap(copy.doc, texts, length));
}

// Hands the texts to the font's record instead of building a stream as writeToUnicode does. Each
// code becomes a range of its own, with the same first and last code. Without texts it returns
// before any user of the fonts is disturbed.
void tellToUnicode(const QDEFontRec& font, const FontInDocument& copy) {
    std::vector<ToUnicodeEntry> entries;
    for (const auto& [code, text] : textsOf(font, copy)) entries.push_back({code, code, text});
    if (entries.empty()) return;
    dropUsersOfFonts(copy.doc);
    QDFontSetToUnicodeRanges(copy.dict(), std::move(entries));
}

// ---- The operations ----

enum class Program { Subset, Whole };

// May run again as more text is added: the used codes only grow, and each run works from all of
// them. Fonts that do not have QDEFontNeedsEmbedding are passed over without an error.
void complete(QDEFontRec& font, QabDoc doc, Program program) {
    if (!font.sysFont || !(font.flags & QDEFontNeedsEmbedding)) return;
    const YTFSysFontEntry& entry = *font.sysFont->entry;
    const auto face = SfntFace::open(entry.path, entry.faceIndex);
    // Checked before the copy is touched, so a font that cannot be opened or embedded fails with
    // the document unchanged. It fails even if the document has no copy.
    require(face && face->isEmbeddable(), error::FontIsLicensed);
    FontInDocument* copy = QDEFontFindBinding(font, doc);
    if (!copy) return;

    // Composite fonts are cut down even when the whole program is asked for. A subset has to be
    // built anew on each run, as codes may have been added; a whole program serves any codes and
    // is put in only if the copy has none.
    const bool subset = font.isComposite() || program == Program::Subset;
    if (subset || !hasProgram(descriptorOf(copy->dict()))) {
        const FontFile file = font.isComposite() ? embedType0(font, *copy) : embedSimple(font, *copy, subset);
        // The name comes from the font itself. That of the copy carries a tag after the first run,
        // and a second tag would be put before it.
        const QUAtom name = getName(font.object, atom::BaseFont).value_or(QUAtomNull);
        if (subset) QDEFontSetSubsetName(*copy, QDFontMakeSubsetTag(name, file));
    }
    if (font.isComposite()) QDEFontWriteWidths(font, *copy);
    writeToUnicode(font, *copy);
    // Comes last, so that the font is read with its new program, name, widths and texts together.
    reread(copy->dict());
}

/// Runs an operation on the copy that a document has of a font made from an installed one.
template <class Operation>
void onCopy(QDEFont font, QabDoc doc, Operation operation) {
    // A font that was not made from an installed one, or a document without a copy, makes this do
    // nothing. The operation runs without the lock on the lists, so it may call functions that
    // take it.
    guarded([&] {
        QDEFontRec* record = checkedOrNull<QDEFontRec>(font);
        FontInDocument* copy = record && record->sysFont ? QDEFontFindBinding(*record, doc) : nullptr;
        if (copy) operation(*record, *copy);
    });
}

}  // namespace

void reread(QabObj fontDict) {
    // Users of the old record have to let go before the font is acquired again from its changed
    // dictionary.
    dropUsersOfFonts(QabObjGetDoc(fontDict));
    QDResCacheAcquireFont(fontDict);
}

QabObj QDEFontGetDictForDoc(QDEFontRec& font, QabDoc doc) {
    // A font that belongs to a document, or is used in the document that holds it, needs no copy.
    if (!font.sysFont || doc == QabObjGetDocOrNull(font.object)) return font.whole();
    if (const FontInDocument* copy = QDEFontFindBinding(font, doc)) return copy->dict();
    // The copy is deep, so it has a descriptor, CID font and widths of its own, which completion
    // can change without touching the font or its other copies. It has to be noted at once, or the
    // next call would make another.
    const QabObj copy = QabObjCopy(font.object, doc, /*deep=*/true);
    noteCopy(font, copy);
    return copy;
}

Ref<QDEFontRec> unembeddedOriginal(const QDEFontRec& copy) {
    // A record with a sysFont is the host's font itself and not a copy of it. A copy that has a
    // program by now needs no embedding either.
    if (copy.sysFont || !copy.original) return nullptr;
    const QabObj descriptor = descriptorOf(copy.object);
    if (!isDict(descriptor) || hasProgram(descriptor)) return nullptr;
    Ref<QDEFontRec> font = originalOf(copy);
    return font && font->flags & QDEFontNeedsEmbedding ? font : nullptr;
}

void noteCopy(QDEFontRec& font, QabObj dict) {
    // Made before the lock is taken and so destroyed after it is released. That matters when the
    // copy turns out to be known: its Ref may be the last one, and the font's destructor needs the
    // lock.
    auto copy = std::make_unique<FontInDocument>(QabObjGetDoc(dict));
    copy->font = QDEWrapperCacheLookup<QDEFontRec>(dict);
    // The copy shares the pointer that leads to the font, so when the font clears it on its way
    // out, all copies see null.
    if (font.sysFont) copy->font->original = font.original;
    const std::lock_guard lock(copiedFonts().lock);
    const auto isSame = [&](const std::unique_ptr<FontInDocument>& known) { return known->font == copy->font; };
    if (std::ranges::any_of(font.copies, isSame)) return;
    copiedFonts().fonts.insert(&font);
    font.copies.push_back(std::move(copy));
}

std::vector<QabObj> dictsOf(const QDEFontRec& font) {
    // The font's own dictionary comes first. It is filtered like the others below, so the result
    // may be empty.
    std::vector<QabObj> dicts{font.object};
    {
        const std::lock_guard lock(copiedFonts().lock);
        for (const auto& copy : font.copies) dicts.push_back(copy->dict());
    }
    // Looking at them takes the locks of their documents, which other threads may hold.
    std::erase_if(dicts, [](QabObj dict) { return !isDict(dict); });
    return dicts;
}

void QDEFontsDropDoc(QabDoc doc, const std::function<bool(QabObj)>& leaves) {
    std::unique_ptr<FontInDocument> dropped;  // They go after the lock.
    {
        const std::lock_guard lock(copiedFonts().lock);
        // The function passed in is called under the lock, so it must not call anything here that
        // takes the lock. It is asked only about copies in the given document.
        for (QDEFontRec* font : copiedFonts().fonts) {
            for (auto& copy : font->copies) {
                if (copy->doc != doc || !leaves(copy->dict())) continue;
                // Chains the copies that leave through their own links, which needs no allocation.
                // With copies A, B and C of which A and C leave, the chain is C, A and the list
                // keeps B once the empty places are erased. The loop at the end frees them one at
                // a time.
                copy->next = std::move(dropped);
                dropped = std::move(copy);
            }
            std::erase(font->copies, nullptr);
        }
    }
    while (dropped) dropped = std::move(dropped->next);
}

void QDEFontMarkCodesUsed(QDEFontRec& font, QabDoc doc, ByteView codes, std::span<const GlyphMeaning> texts) {
    if (!font.sysFont) {
        // Pages that are read again show their text in the document's copy.
        const Ref<QDEFontRec> original = originalOf(font);
        // The original has a sysFont, so the call below goes no deeper than one level. Codes are
        // passed on only if this very record is the copy on the original's list; otherwise they
        // would be noted for a different dictionary.
        const FontInDocument* copy = original ? QDEFontFindBinding(*original, doc) : nullptr;
        if (copy && copy->font.get() == &font) QDEFontMarkCodesUsed(*original, doc, codes, texts);
        return;
    }
    FontInDocument* copy = QDEFontFindBinding(font, doc);
    // The caller has to get the dictionary from QDEFontGetDictForDoc first, as that makes the
    // copy.
    require(copy != nullptr);
    const QDCMapRec* cmap = font.isComposite() && !font.hasGlyphCodes() ? font.encoding()->cmap.get() : nullptr;
    // Glyph numbers take two bytes, high byte first: 00 41 is glyph 65. A single byte left at the
    // end of such a string is ignored. With a CMap the length of each code comes from the CMap
    // instead.
    const size_t unitLength = font.hasGlyphCodes() ? 2 : 1;
    while (codes.size() >= unitLength) {
        const CharCode code =
            cmap ? cmap->nextCode(codes) : CharCode{bigEndianValue(codes.first(unitLength)), uint8_t(unitLength)};
        const uint16_t value = cmap ? cmap->cidOf(code) : uint16_t(code.value);
        if (!copy->used[value]) copy->textsAreStale = true;
        copy->used.set(value);
        // A code may claim more bytes than are left. With one byte left and a length of two, this
        // steps over one byte and ends the loop.
        codes = codes.subspan(std::min<size_t>(code.length, codes.size()));
    }
    // The first meaning given for a code stays; later ones are dropped and do not make ToUnicode
    // stale.
    for (const GlyphMeaning& text : texts) copy->textsAreStale |= copy->texts.emplace(text.code, text).second;
}

}  // namespace nimbrel

using namespace nimbrel;

// The lock is released at the end of the body, before the members go. The copies are members, and
// their fonts may run this same destructor, which would otherwise wait for itself.
QDEFontRec::~QDEFontRec() {
    const std::lock_guard lock(copiedFonts().lock);
    copiedFonts().fonts.erase(this);
    // A copy holds the same pointer but is not what it leads to, so its end must leave the pointer
    // alone for the font and the other copies.
    if (original && *original == this) *original = nullptr;
}

void QDEFontEmbedNow(QDEFont font, QabDoc doc) {
    guarded([&] {
        QDEFontRec* record = checkedOrNull<QDEFontRec>(font);
        if (record) complete(*record, doc, record->flags & QDEFontSubset ? Program::Subset : Program::Whole);
    });
}

void QDEFontSubsetNow(QDEFont font, QabDoc doc) { QDEFontEmbedNow(font, doc); }

// Matters for simple fonts only, as complete cuts composite ones down whatever is asked.
void QDEFontEmbedNowDontSubset(QDEFont font, QabDoc doc) {
    guarded([&] {
        if (QDEFontRec* record = checkedOrNull<QDEFontRec>(font)) complete(*record, doc, Program::Whole);
    });
}

void QDEFontCreateWidthsNow(QDEFont font, QabDoc doc) {
    onCopy(font, doc, [](const QDEFontRec& record, FontInDocument& copy) {
        // Brings back the full W after a completion has cut it down, so that text with codes not
        // used so far can be measured.
        if (record.isComposite()) writeAllWidths(record, copy);
        reread(copy.dict());
        // Told after the rereading, so that the texts go to the record in its new state.
        tellToUnicode(record, copy);
    });
}

void QDEFontGetWidthsNow(QDEFont font, QabDoc doc) { QDEFontCreateWidthsNow(font, doc); }

void QDEFontCreateToUnicodeNow(QDEFont font, QabDoc doc) {
    onCopy(font, doc, [](QDEFontRec& record, FontInDocument& copy) {
        // The stream may be up to date and stay as it is; the font is read again regardless.
        writeToUnicode(record, copy);
        reread(copy.dict());
    });
}

void QDEFontCreateToUnicodeNowEx(QDEFont font, QabDoc doc) {
    onCopy(font, doc, [](const QDEFontRec& record, const FontInDocument& copy) { tellToUnicode(record, copy); });
}

QDFont QDEFontGetFontByDoc(QDEFont font, QabDoc doc) {
    return valueOr<QDFont>(nullptr, [&] {
        QDEFontRec* record = checkedOrNull<QDEFontRec>(font);
        if (!record) return QDFont(nullptr);
        const FontInDocument* copy = QDEFontFindBinding(*record, doc);
        // Before any text has gone into the document there is no copy, and the font's own
        // dictionary stands in.
        return QDFontFromQabObj(copy ? copy->dict() : record->handOut());
    });
}

// Only the upper 16 bits are returned: flags of 0x00030001 give 0x00030000. The operations above
// do not clear these bits, so they do not tell whether a certain document's copy is complete.
uint32_t QDEFontGetCreateNeedFlags(QDEFont font) {
    return valueOr<uint32_t>(0, [&] { return checked<QDEFontRec>(font).flags & fontNeeds; });
}
