// The list of the fonts that editing can use: the installed ones, and those that documents and the host have added.
#pragma once

#include <nimbrel/content_system_fonts.h>

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "edit/resources/xobject.h"
#include "fonts/cmap/cmap.h"
#include "fonts/embed/installed_characters.h"
#include "objects/access.h"

namespace nimbrel {

enum class FontOwner { System, Host, Document };

}  // namespace nimbrel

/// One face. Names are in the host's code page; atoms are QUAtomNull for none.
struct QDSysFontRec final : QDEObjectRec {
    static constexpr QDEType kind = QDETypeSysFont;
    static constexpr uint32_t symbolLanguage = 2;
    QDSysFontRec() : QDEObjectRec(kind) {}
    QDSysFontRec(const QDSysFontRec&) = default;

    nimbrel::SysFontPtr entry;  ///< Null for a font that a document only describes.
    nimbrel::FontOwner owner = nimbrel::FontOwner::System;
    QabDoc doc = nullptr;             ///< Of a font that a document has added.
    std::shared_ptr<QUFileRec> file;  ///< A temporary one, which goes with the last record of its faces.

    QUAtom styledName = QUAtomNull;  ///< "Arial,Bold"
    QUAtom spacedName = QUAtomNull;  ///< "Arial Bold"
    QUAtom familyName = QUAtomNull;
    QUAtom postScriptName = QUAtomNull;
    QUAtom alias = QUAtomNull;           ///< By which the document calls it.
    std::string localName;               ///< The full name in the face's own language.
    std::u16string wideName;             ///< The same in UTF-16.
    std::vector<std::string> fullNames;  ///< In all languages, in UTF-8.
    uint32_t language = 0;               ///< `symbolLanguage` for a symbol font.
    bool bold = false, italic = false, semibold = false;
    bool vertical = false;
    /// It is the twin of Courier New that serves the standard Courier fonts.
    bool standardCourier = false;

    // Of a font that a document only describes
    nimbrel::Ref<QDEXObjectRec> fontDict;
    std::array<int16_t, 256> widths{};

    bool isDescribed() const { return !entry; }
    bool hasCFF() const { return entry && entry->hasCFF; }
    /// The character collection of a CJK font, else 0.
    QUAtom ordering() const;
};

namespace nimbrel {

/// The fonts of one owner, in their order. `doc` is only for those of a document.
std::vector<Ref<QDSysFontRec>> systemFontsOf(FontOwner owner, QabDoc doc = nullptr);

/// Forgets the fonts that a document has added.
void QDSysFontReleaseForDoc(QabDoc doc);
/// Forgets all fonts, as the library stops.
void QDSysFontPurgeTempFiles();

/// The installed font that a name, a type and a writing mode ask for, or null. An installed font with the same metrics
/// stands in for one of the fonts that files count on.
Ref<QDSysFontRec> QDFindSysFontCore(const QDEFontAttrs& query, uint32_t flags);

// Facts of a font

/// The encoding or CMap that suits a font; an empty name for a symbol font.
QUAtom QDSysFontGetEncodingName(const QDSysFontRec& font);
QDSysFontInfo infoOf(const QDSysFontRec& font);
QDSysFontInfo infoWithNativeName(const QDSysFontRec& font, uint32_t flags);
QDEFontAttrs attrsOf(const QDSysFontRec& font);
/// In WinAnsiEncoding, or by a symbol font's own codes.
std::array<int16_t, 256> QDSysFontComputeWidths(const QDSysFontRec& font);
int32_t createFlagsFor(const QDSysFontRec& font, const struct QDSysEncodingRec& encoding);

/// The characters of a string in a CMap, or in the ordering's code page without one. CIDs are read through the
/// ordering, or else taken as UTF-16.
std::u16string QDSysFontStringToUnicode(const QDCMapRec* cmap, QUAtom ordering, ByteView string);

}  // namespace nimbrel
