/* Finding out which fonts, XObjects and other resources pages use. Every procedure stops its walk by answering
 * false. */
#ifndef NIMBREL_RESOURCES_H
#define NIMBREL_RESOURCES_H

#include <nimbrel/document.h>
#include <nimbrel/fonts.h>
#include <nimbrel/xobjects.h>

NIMBREL_BEGIN_C

/** What to call for each kind of resource. Any procedure may be null. */
typedef struct QDResourceEnumProcs {
    size_t size; /**< sizeof(QDResourceEnumProcs). */
    NIMBREL_PROC(QUBool, font, QDFont font, const char* name, void* clientData);
    NIMBREL_PROC(QUBool, xobject, QDXObject xobject, const char* name, void* clientData);
    NIMBREL_PROC(QUBool, procSet, const char* name, void* clientData);
    NIMBREL_PROC(QUBool, colorSpace, const char* name, QabObj colorSpace, void* clientData);
} QDResourceEnumProcs;
static_assert(sizeof(QDResourceEnumProcs) == 40, "hosts fill this record");

/** Walks the page's own list of resources, but not those of its forms. Raises QUErrFontNotFound for a font that cannot
 *  be read. */
NIMBREL_API void QDPageEnumResources(QDPage page, const QDResourceEnumProcs* procs, void* clientData);

/** As QDPageEnumResources, for a form's own resources. */
NIMBREL_API void QDFormEnumResources(QDXObject form, const QDResourceEnumProcs* procs, void* clientData);

/** Gets one resource; `reserved` is the null object. */
typedef NIMBREL_PROC(QUBool, QDResourceProc, QabObj resource, QabObj reserved, void* clientData);

/** Reports, once each, the resources of a category (or of all, for QUAtomNull) that pages `first` to `last` and their
 *  annotations use. It looks into the resources that it does not report. Raises QUErrBadParameter for a bad range. */
NIMBREL_API void QDDocEnumResources(QDDoc doc, int32_t first, int32_t last, QUAtom category, QDResourceProc proc,
                                    void* clientData);

/** Gets one font; `reserved` is null. */
typedef NIMBREL_PROC(QUBool, QDFontEnumProc, QDFont font, void* reserved, void* clientData);

/** Reports, once each, the fonts of pages `first` to `last` with their forms, patterns, Type 3 fonts and annotations.
 *  `monitor` may be null. Raises QUErrBadParameter for a bad range. */
NIMBREL_API void QDDocEnumFonts(QDDoc doc, int32_t first, int32_t last, QDFontEnumProc proc, void* clientData,
                                const QDProgressMonitor* monitor, void* monitorData);

/** Reports the fonts that QDDocEnumFonts was the first to load. Returns their number, or 0 when `proc` stops. */
NIMBREL_API int32_t QDDocEnumLoadedFonts(QDDoc doc, QDFontEnumProc proc, void* clientData);

/** One row of a document's font list. All texts are atoms. */
typedef struct QDDocFontRef {
    QDFont font;
    QUAtom name;
    QUAtom type;     /**< The subtype, or "Type1 (CID)" or "TrueType (CID)". */
    QUAtom encoding; /**< Its name, "Custom" or "Built in". */
    /** "Embedded", "Embedded Subset", or the font that drawing has chosen in its place; 0 until it has. */
    QUAtom usedName;
    QUAtom usedType;     /**< Of the font chosen in its place. */
    QUAtom usedNameUtf8; /**< Of the font chosen in its place. */
} QDDocFontRef;
static_assert(sizeof(QDDocFontRef) == 32, "hosts read arrays of this record");

/** Returns one row for each distinct named font of the document, sorted by name; free them with QUfree. When `cancel`
 *  answers true, the list holds the fonts met so far. `cancel` and `monitor` may be null. */
NIMBREL_API QDDocFontRef* QDDocGetFontReference(QDDoc doc, int32_t* count, QDCancelProc cancel, void* cancelData,
                                                const QDProgressMonitor* monitor, void* monitorData);

NIMBREL_END_C

#endif
