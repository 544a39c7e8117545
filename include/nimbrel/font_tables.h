/* Loads chosen tables of a TrueType or OpenType file into one record, for hosts that read them themselves.
 * Nothing here raises. */
#ifndef NIMBREL_FONT_TABLES_H
#define NIMBREL_FONT_TABLES_H

#include <nimbrel/system_fonts.h>

NIMBREL_BEGIN_C

/** The bits of a table mask. A missing glyf, head, hhea, hmtx, loca or maxp fails the load; others stay null. */
enum {
    YttGlyf = 0x1,
    YttCmap = 0x2,
    YttHead = 0x4,
    YttHhea = 0x8,
    YttHmtx = 0x10, /**< Also loads hhea. */
    YttLoca = 0x20,
    YttMaxp = 0x40,
    YttName = 0x80,
    YttOS2 = 0x100,
    YttPost = 0x200,
    YttHdmx = 0x400,
    YttKern = 0x800,
    YttLTSH = 0x1000,
    YttMort = 0x2000,
    YttCvt = 0x4000,
    YttFpgm = 0x8000, /**< Without an fpgm table, prep is then passed over. */
    YttPrep = 0x10000,
    YttVhea = 0x20000, /**< Also loads GSUB. */
    YttVmtx = 0x40000, /**< Only together with vhea. */
    YttCFF = 0x80000
};

/** One record of a font's table directory. */
typedef struct YttTableEntry {
    char tag[4];
    uint32_t checkSum, offset, length;
} YttTableEntry;

/** It is followed in memory by `numTables` of YttTableEntry. */
typedef struct YttTableDirectory {
    uint32_t version;
    uint16_t numTables, searchRange, entrySelector, rangeShift;
} YttTableDirectory;

/** The OS/2 table, with the field names of the OpenType standard. */
typedef struct YttOS2Table {
    uint16_t version;
    int16_t xAvgCharWidth;
    uint16_t usWeightClass, usWidthClass, fsType;
    int16_t ySubscriptXSize, ySubscriptYSize, ySubscriptXOffset, ySubscriptYOffset;
    int16_t ySuperscriptXSize, ySuperscriptYSize, ySuperscriptXOffset, ySuperscriptYOffset;
    int16_t yStrikeoutSize, yStrikeoutPosition;
    uint8_t sFamilyClass[2];
    uint8_t panose[10];
    uint32_t ulUnicodeRange[4];
    char achVendID[4];
    uint16_t fsSelection, usFirstCharIndex, usLastCharIndex;
    int16_t sTypoAscender, sTypoDescender, sTypoLineGap;
    uint16_t usWinAscent, usWinDescent;
    uint32_t ulCodePageRange[2];
} YttOS2Table;
static_assert(sizeof(YttOS2Table) == 88, "YttOS2Table is part of the binary interface");

/** One record of a name table. The text has `length` bytes from `offset` on in the table's strings. */
typedef struct YttNameRecord {
    uint16_t platformID, encodingID, languageID, nameID, length, offset;
} YttNameRecord;

/** The name table in host order, with all its records. */
typedef struct YttNameTable {
    const uint8_t* strings;
    uint16_t format, count, stringOffset;
    YttNameRecord records[1];
} YttNameTable;

/** A table is "raw" (big-endian, as in the file) or has its fixed fields in host order. One that is "led" comes after
 *  a pointer-sized word. */
typedef struct YttLoadedFont {
    int32_t fd;
    uint32_t cmapPlatform, cmapEncoding;           /**< Of the chosen subtable. */
    uint32_t maxPointsRounded, maxContoursRounded; /**< Up to a multiple of 4. */
    uint32_t glyfOffset;
    YttTableDirectory* directory;
    uint32_t cvtOffset, prepOffset, prepLength;
    void* cmap; /**< Raw, led by a pointer to the chosen subtable. */
    void* head;
    void* hhea;
    void* hmtx; /**< Raw and led. */
    void* vhea;
    void* vmtx;      /**< Raw and led. */
    void* loca;      /**< Raw. */
    void* mortPairs; /**< Raw: the count at byte 2, and pairs of glyph and substitute from byte 10. */
    void* maxp;
    YttNameTable* name;
    YttOS2Table* os2;
    void* post;
    uint32_t cvtBufferSize;
    void* cvtBuffer; /**< Room for the scaled values; the table is not read into it. */
    void* kern;      /**< Led by a pointer to what follows its counted triples. */
    void* hdmx;
    void* LTSH;
    void* GSUB; /**< Raw. */
    uint32_t hasCFF, cffOffset, cffLength;
} YttLoadedFont;

/** Reads the directory of a face of the open file into `font->directory`, which ytt_ReleaseFont frees.
 *  Returns its size in bytes, or YttFailure. */
NIMBREL_API int32_t ytt_loadTableDir(int32_t fd, YttLoadedFont* font, uint32_t faceIndex);

/** Clears the record and loads the directory and the tables of the mask. Returns 0, and the record must be released;
 *  or YttFailure, and the record is empty. */
NIMBREL_API int32_t ytt_loadPartialFont(int32_t fd, uint32_t faceIndex, uint32_t tableMask, YttLoadedFont* font);

/** What ytt_MapCode returns when the cmap cannot be asked. */
enum { YttNotMapped = 1 };

/** Gives the glyph of a UTF-16 unit through the record's cmap; with `vertical`, its form by the loaded mort and GSUB.
 *  Returns 0; YttNotMapped without a cmap (the glyph is the code) or when its code page lacks the unit (glyph 0); or
 *  YttFailure for a subtable of an unknown format. */
NIMBREL_API int32_t ytt_MapCode(const YttLoadedFont* font, uint16_t code, uint16_t* glyph, QUBool vertical);

/** Gives the substitute of a glyph by a record's `mortPairs`. Returns 0, or YttFailure when it has none. */
NIMBREL_API int32_t ytt_MortSubstitute(const void* pairs, uint16_t glyph, uint16_t* substitute);

/** Returns the least power of two above `value`, and at least 2; 0 when that has more than 32 bits. */
NIMBREL_API uint32_t ytt_NextPowerOfTwo(uint32_t value);

/* Reading a loaded name table. Texts go into buffers of YttNameBytes bytes or YttNameUnits UTF-16 units and are cut to
 * fit; any buffer may be null. The names of a font are those of platform 3. */

enum { YttNameBytes = 128, YttNameUnits = 256 };

/** Returns the index of the first record with these four IDs, or YttFailure, and gives its language. In place of a
 *  missing English name in Unicode, one of another language will do when it is in ASCII. */
NIMBREL_API int32_t ytt_FindNameRecord(const YttNameTable* name, uint32_t platformID, uint32_t encodingID,
                                       uint32_t language, uint32_t nameID, uint32_t* foundLanguage);

/** Returns the index of the record in the encoding that belongs to the language, or else in Unicode; or YttFailure. */
NIMBREL_API int32_t ytt_FindNameRecordForLang(const YttNameTable* name, uint32_t platformID, uint32_t language,
                                              uint32_t nameID);

/** Gives the encoding and the language of the first record with this name ID, of platform 3 where there is one.
 *  Returns 1, or 0 when there is none. */
NIMBREL_API int32_t ytt_FindNameRecordEncoding(const YttNameTable* name, uint32_t* encodingID, uint32_t* language,
                                               uint32_t nameID);

/** Returns which of the languages 1028, 1041, 1042 and 2052 the last record in any of them has, or YttFailure. */
NIMBREL_API int32_t ytt_FindCJKNameLanguage(const YttNameTable* name);

/** Returns the code page in which names of a language are given as bytes. */
NIMBREL_API uint32_t ytt_LangToNameCodePage(uint32_t language);

/** Gives the text of a record as bytes and as UTF-16. A Unicode name is converted to the host's code page. */
NIMBREL_API void ytt_NameRecordToText(const YttNameTable* name, int32_t record, char* text, uint16_t* utf16,
                                      uint32_t language);

/** Cuts a trailing " Regular" off a text of more than 8 bytes, and likewise "-Regular" when that is asked for. */
NIMBREL_API void ytt_StripRegular(char* text, QUBool alsoHyphenForm);

/** Gives the family and style joined by a comma ("Arial,Bold") and by a space, or the full name for both when there is
 *  one; and the family. What the table lacks leaves its buffer as it was. */
NIMBREL_API void ytt_GetStyleNames(const YttNameTable* name, uint32_t encodingID, uint32_t language, char* commaName,
                                   char* spaceName, char* familyName);

/** The bits of a face's style flags. */
enum { YttStyleBold = 0x1, YttStyleItalic = 0x2, YttStyleSemibold = 0x4 };

/** One record of a YttNameTableCopy. */
typedef struct YttNameRecordCopy {
    uint32_t platformID, encodingID, languageID, nameID, length, offset;
} YttNameRecordCopy;

/** A face's name table in one block. Free it with QUfree. */
typedef struct YttNameTableCopy {
    const uint8_t* strings;
    uint32_t format, count, reserved;
    YttNameRecordCopy records[1];
} YttNameTableCopy;

/** What ytt_GetFontInfo returns besides a language and YttFailure. */
enum { YttSymbolFont = 2, YttNoNameTable = -2 };

/** Gives the names of a face in buffers as above: its own full name, and in English the name for PDF files, the
 *  PostScript name, the full name and the family. What is missing is made up for by the others or by the file's name.
 *  Returns the language of the local name (1028, 1041, 1042, 2052 or 1033), YttSymbolFont, YttNoNameTable, or
 *  YttFailure when there is no such face. Any result may be null. */
NIMBREL_API int32_t ytt_GetFontInfo(const char* fontPath, uint32_t faceIndex, char* localName, char* pdfName,
                                    char* postScriptName, char* styleName, char* familyName, uint16_t* localNameUtf16,
                                    uint32_t* styleFlags, YttNameTableCopy** nameTable);

/** Gives the low 8 bits of the length of a face's full name, and then the name in big-endian UTF-16: up to 65536 bytes
 *  in all. With YttNoLanguage it is in the font's own language. `reserved` is not read. Returns the language, or
 *  YttFailure. */
NIMBREL_API int32_t ytt_GetFontName(const char* fontPath, uint32_t faceIndex, uint8_t* name, uint32_t reserved,
                                    uint32_t language);

/** Frees what the record holds and clears it. The file stays open. */
NIMBREL_API void ytt_ReleaseFont(YttLoadedFont* font);

NIMBREL_END_C

#endif
