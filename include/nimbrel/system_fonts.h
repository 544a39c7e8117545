/* The fonts installed on the system, and the tables of TrueType and OpenType files. Nothing here raises.
 * The list of installed fonts is made by the first call that needs it. */
#ifndef NIMBREL_SYSTEM_FONTS_H
#define NIMBREL_SYSTEM_FONTS_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** One face of an installed font file. It belongs to the library, and lives until that stops. */
typedef const struct YTFSysFontEntry* YTFSysFont;

/** Returns the number of installed faces. They are sorted by name. */
NIMBREL_API int32_t YTFGetSysFontNum(void);

/** Returns face `index` (from 0), or null. */
NIMBREL_API YTFSysFont YTFGetSysFont(int32_t index);

/** Returns the name of face `index`, or null. A name that the host code page does not suit comes as the bytes FE FF
 *  and big-endian UTF-16. The text is valid until the calling thread's next call. */
NIMBREL_API const char* YTFGetSysFontName(int32_t index);

/** Returns 1 when face `index` may be embedded, else 0. */
NIMBREL_API int32_t YTFCheckEmbedAllowedFlag(int32_t index);

/** Returns the name of a face as a PDF file spells it, such as "Arial,Bold"; null for a null face. */
NIMBREL_API const char* YTFGetSysFontPDFNameByHandle(YTFSysFont font);

/** What the functions below return when the file or a table that they need cannot be read. */
#define YttFailure ((int32_t)-1)

/** As a language, it says that the codes are UTF-16 already. */
#define YttNoLanguage ((uint32_t)0xFFFFFFFFu)

/** Returns 1 when the first face of the file has a "CFF " table, and gives its place; else 0.
 *  It does not look into collections. */
NIMBREL_API int32_t ytt_FindCFFTable(const char* fontPath, uint32_t* length, uint32_t* offset);

/** Returns 1 when the first face of the file may be embedded, else 0. */
NIMBREL_API int32_t ytt_IsEmbeddable(const char* fontPath);

/** Returns the code page of the Windows languages 1028, 1041, 1042 and 2052, and the host's for any other. */
NIMBREL_API uint32_t ytt_LangToCodePage(uint32_t language);

/** Replaces UTF-16 units by glyph numbers. `vertical` is null, or says for each whether its vertical form is wanted.
 *  Returns the encoding ID of the cmap subtable used, or YttFailure. */
NIMBREL_API int32_t ytt_CodeMapping(const char* fontPath, uint32_t faceIndex, uint16_t* codes, int32_t count,
                                    const uint32_t* vertical);

/** As ytt_CodeMapping for codes in the code page of a language, each with its first byte first in memory. */
NIMBREL_API int32_t ytt_CodeMappingByLang(const char* fontPath, uint32_t faceIndex, uint16_t* codes, int32_t count,
                                          uint32_t language, const uint32_t* vertical);

/** Replaces glyph numbers by their advance widths in font units. Returns the units per em, or YttFailure. */
NIMBREL_API int32_t ytt_GetGlyfHWidth(const char* fontPath, uint32_t faceIndex, uint16_t* glyphs, int32_t count);

/** As ytt_GetGlyfHWidth with advance heights. It fails for a face without vertical metrics. */
NIMBREL_API int32_t ytt_GetGlyfVWidth(const char* fontPath, uint32_t faceIndex, uint16_t* glyphs, int32_t count);

/** Replaces glyph numbers by their advance widths in 1/1000 em. Returns 0 or YttFailure. */
NIMBREL_API int32_t ytt_GetGlyphWidths1000(const char* fontPath, uint32_t faceIndex, uint16_t* glyphs, int32_t count);

/** Returns the widths of all glyphs in 1/1000 em, or null. From glyph 129 on, one with neither width nor outline gets
 *  65535. Free the result with QUfree. */
NIMBREL_API uint16_t* ytt_GetAllGlyphWidths(const char* fontPath, uint32_t faceIndex, int32_t* count);

/** A code and its width, in 1/1000 em. */
typedef struct YttWidthPair {
    uint16_t code, width;
} YttWidthPair;

/** Gives the codes whose width is not 1000: with `mode` 0 among the common codes of the language's code page, else
 *  among all UTF-16 units that the face maps. A face that cannot be read gives none. Returns 1, or 0 when memory runs
 *  out. Free the pairs with QUfree. */
NIMBREL_API int32_t ytt_GetCIDWidthRanges(const char* fontPath, uint32_t faceIndex, uint32_t language,
                                          YttWidthPair** pairs, int32_t* pairCount, int32_t mode);

/** Replaces glyph numbers by the codes that map to them, or by 0. Returns 0 or YttFailure. */
NIMBREL_API int32_t ytt_GlyphIdsToUnicode(const char* fontPath, uint32_t faceIndex, uint16_t* glyphs, int32_t count);

/** Stores the code of each mapped glyph in `map`, which has 65536 entries that the caller has cleared.
 *  Returns the encoding ID of the cmap subtable used, or YttFailure. */
NIMBREL_API int32_t ytt_BuildGlyphToCodeMap(const char* fontPath, uint32_t faceIndex, uint16_t* map);

/* Fonts for embedding. Each call writes a file with only the wanted glyphs: a TrueType file, or a bare CFF program for
 * a face with PostScript outlines. Each returns 0; or YttFailure, when the face is damaged or the file cannot be
 * written. */

/** For a CIDFont whose CIDs are glyph numbers. A CID-keyed CFF program may get other CIDs, one for each glyph; `cids`
 *  is else null. */
NIMBREL_API int32_t ytt_MakeEmbedFont(const char* fontPath, uint32_t faceIndex, const uint16_t* glyphs, int32_t count,
                                      const char* outPath, const uint32_t* cids);

/** For a simple font: a TrueType file tells the characters of its glyphs. A count of 0 keeps the whole font. */
NIMBREL_API int32_t ytt_MakeEmbedFontForSBCS(const char* fontPath, uint32_t faceIndex, const uint16_t* glyphs,
                                             int32_t count, const char* outPath);

/** Calls ytt_MakeEmbedFont with glyph numbers for the languages 1028, 1041, 1042, 2052 and 0. For any other, `codes`
 *  are UTF-16 units: they are replaced by their glyph numbers, and go to ytt_MakeEmbedFontForSBCS. */
NIMBREL_API int32_t ytt_EmbedFont(const char* fontPath, uint32_t faceIndex, uint16_t* codes, int32_t count,
                                  const char* outPath, uint32_t language, const uint32_t* cids);

/** As the mode of ytt_EmbedFontSBCS, it says that the codes are glyph numbers already. */
#define YttGlyphNumbers ((int32_t)-2)

/** Replaces UTF-16 units by their glyph numbers, and calls ytt_MakeEmbedFontForSBCS. */
NIMBREL_API int32_t ytt_EmbedFontSBCS(const char* fontPath, uint32_t faceIndex, uint16_t* codes, int32_t count,
                                      const char* outPath, int32_t mode);

NIMBREL_END_C

#endif
