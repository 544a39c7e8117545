/* The fonts that the text of an editable page is set in. */
#ifndef NIMBREL_CONTENT_FONTS_H
#define NIMBREL_CONTENT_FONTS_H

#include <nimbrel/content_objects.h>
#include <nimbrel/geometry.h>
#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** What describes a font: its names, the values of its descriptor, and the character collection of a CID font.
 *  An atom that does not apply is QUAtomNull. Callers pass the size of the record along with it. */
typedef struct QDEFontAttrs {
    QUAtom name;    /**< The BaseFont. */
    QUAtom type;    /**< Type1, TrueType, Type0, Type3 or MMType1. */
    QUAtom charSet; /**< Roman for a font that is not symbolic. */
    QUAtom encoding;
    uint32_t flags; /**< QDFontFixedPitch and its fellows. */
    QUFixedRect fontBBox;
    int16_t missingWidth, stemV, stemH, capHeight, xHeight, ascent, descent, leading, maxWidth, avgWidth, italicAngle;
    QUAtom cidFontType; /**< CIDFontType0 or CIDFontType2, for a Type0 font. */
    uint16_t writingMode;
    QUAtom psName;       /**< The PostScript name, of an installed font only. */
    QUAtom platformName; /**< The name that the system gives an installed font. */
    uint32_t language;   /**< The Windows language of an installed font. */
    QUAtom registry, ordering;
    int32_t supplement;
    uint32_t cantEmbed; /**< Not 0 for a font whose program cannot be taken into other documents. */
    uint32_t reserved[3];
} QDEFontAttrs;
static_assert(sizeof(QDEFontAttrs) == 108, "QDEFontAttrs is part of the binary interface");

/** Returns the font of a font dictionary; raises QUErrBadParameter for any other object. */
NIMBREL_API QDEFont QDEFontCreateFromQabObj(const QabObj* dictionary);

/** Gives the font dictionary. */
NIMBREL_API void QDEFontGetQabObj(QDEFont font, QabObj* dictionary);

NIMBREL_END_C

#endif
