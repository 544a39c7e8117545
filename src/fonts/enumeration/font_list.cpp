// The list of a document's fonts, as a host shows it among the document's properties.
#include <nimbrel/pages.h>
#include <nimbrel/resources.h>

#include <map>
#include <tuple>

#include "fonts/font_engine.h"
#include "fonts/font_names.h"
#include "fonts/font_record.h"
#include "platform/code_page_conversion.h"
#include "support/atoms.h"
#include "support/error.h"
#include "support/files/waiting.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

/// Zeroed rows that follow the list.
constexpr size_t spareRows = 10;

// A Type0 font is shown by its descendant, as that tells what kind of outlines it has. Without a
// descendant it is shown under its own subtype.
QUAtom typeShownFor(QDFont font) {
    const QDFont descendant = font->subtype == atom::Type0 ? QDFontGetDescendant(font) : nullptr;
    const QUAtom subtype = descendant ? descendant->subtype : font->subtype;
    if (descendant && subtype == atom::CIDFontType0) return "Type1 (CID)"_atom;
    if (descendant && subtype == atom::CIDFontType2) return "TrueType (CID)"_atom;
    return subtype;
}

QUAtom encodingShownFor(QDFont font) {
    if (font->encoding == 0) return "Built in"_atom;
    // Custom encodings get one common label. As the encoding is part of a row's key, fonts that
    // differ only in their custom encodings share a row.
    return atomName(font->encoding).starts_with("Custom") ? "Custom"_atom : font->encoding;
}

void describeFontInUse(QDFont font, QDDocFontRef& row) {
    if (QDFontIsEmbedded(font)) {
        row.usedName = hasSubsetTag(atomName(row.name)) ? "Embedded Subset"_atom : "Embedded"_atom;
        return;
    }
    // Another thread may be drawing with the font for the first time.
    const std::lock_guard lock(font->lock);
    // Both names start out alike, and the second is replaced only when the recorded code page
    // calls for conversion.
    row.usedName = row.usedNameUtf8 = font->substName;
    row.usedType = font->substType;
    // The name's bytes are in the code page under which the font was found, so they are decoded by
    // it first.
    if (font->substCodePage != 0 && font->substCodePage != codePage::Western)
        row.usedNameUtf8 = atomOf(toUtf8(fromCodePage(font->substCodePage, atomName(font->substName))));
}

class FontList {
public:
    FontList(QDCancelProc cancel, void* cancelData) : cancel_(cancel), cancelData_(cancelData) {}

    static QUBool addFont(QDFont font, void*, void* context) {
        auto& list = *static_cast<FontList*>(context);
        // Must come before the row is made: for a font not yet drawn, this is what fills in the
        // substitute's name and type that the row copies.
        QDRenderFontProbe(font);
        list.add(font);
        // True goes on with the next font, so a cancel procedure that returns true ends the walk.
        return !list.cancel_ || !list.cancel_(list.cancelData_);
    }

    // Counts up from the value passed in, so the caller must have set it to 0. The rows come out
    // sorted by name, then by type and encoding.
    QDDocFontRef* rowsForHost(int32_t& count) const {
        auto* rows = allocateForHost<QDDocFontRef>(rows_.size() + spareRows);
        for (const auto& [key, row] : rows_) rows[count++] = row;
        return rows;
    }

private:
    void add(QDFont font) {
        const QDDocFontRef fresh{.font = font,
                                 .name = font->subtype == atom::Type3 ? font->name : font->baseFont,
                                 .type = typeShownFor(font),
                                 .encoding = encodingShownFor(font)};
        if (fresh.name == 0) return;
        // A second font with the same key leaves the first one's row and font in place.
        QDDocFontRef& row = rows_.try_emplace({atomName(fresh.name), fresh.type, fresh.encoding}, fresh).first->second;
        // A row whose first font had no substitute recorded can still be filled in by a later one.
        if (row.usedName == 0) describeFontInUse(font, row);
    }

    QDCancelProc cancel_;
    void* cancelData_;
    /// By name, type and encoding.
    std::map<std::tuple<std::string_view, QUAtom, QUAtom>, QDDocFontRef> rows_;
};

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QDDocFontRef* QDDocGetFontReference(QDDoc doc, int32_t* count, QDCancelProc cancel, void* cancelData,
                                    const QDProgressMonitor* monitor, void* monitorData) {
    return guarded([&] {
        require(count != nullptr);
        *count = 0;
        FontList list(cancel, cancelData);
        runUnlessStopped(cancel, cancelData, [&] {
            // In a document without pages the last page is -1, so no font is visited and the host
            // gets just the spare rows.
            QDDocEnumFonts(doc, 0, QDDocGetNumPages(doc) - 1, FontList::addFont, &list, monitor, monitorData);
        });
        return list.rowsForHost(*count);
    });
}
