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
    void* name; /**< Led by a pointer to its strings. */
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

/** Frees what the record holds and clears it. The file stays open. */
NIMBREL_API void ytt_ReleaseFont(YttLoadedFont* font);

NIMBREL_END_C

#endif
