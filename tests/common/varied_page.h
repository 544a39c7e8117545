// A page with resources of every kind, for what must reach as much of the library as it can.
#pragma once

#include <nimbrel/nimbrel.h>

#include "common/picture.h"
#include "fonts/font_fixture.h"

namespace nimbrel::test {

/// The programs of the page. Every stream may use every resource, itself too.
struct VariedPrograms {
    // The resource names here are those that variedPage defines, so a name changed in one place
    // must be changed in the other.
    std::string page =
        "/C1 cs 1 scn 0 0 20 20 re f /C2 cs 50 20 -20 sc 20 0 20 20 re f /C3 cs 1 sc 40 0 20 20 re f\n"
        "/Pattern cs /P1 scn 60 0 20 20 re f /P2 scn 80 0 20 20 re f\n"
        "q 0 20 20 20 re W n /S1 sh Q q 20 20 20 20 re W* n /S2 sh Q /S3 sh\n"
        "q 20 0 0 20 60 20 cm /X2 Do Q q 15 5 -5 15 85 20 cm /X3 Do Q\n"
        "q /G1 gs /X1 Do Q q /G2 gs 0 1 1 0 k 0 40 50 10 re f Q\n"
        "[3 1] 0 d 2 w 1 j 1 J 50 45 m 60 60 80 30 95 45 c S\n"
        "0 g BT /F1 9 Tf 12 TL 2 88 Td (Standard) Tj /F2 9 Tf [( subs) 20 (titute)] TJ\n"
        "/F3 9 Tf (aa) ' /F4 9 Tf <93FA967B> ' /OC /O1 BDC /F1 9 Tf (hidden) ' EMC ET\n"
        "q 9 0 0 9 90 60 cm BI /W 2 /H 1 /BPC 8 /CS /G /F /AHx ID 2080> EI Q";
    // Drawn twice over: as the XObject X1, and as the luminosity mask of the graphics state G2.
    std::string form = "0 0 1 rg 5 5 m 50 95 l 95 5 l b";
    // The square has sides of 3 in a cell that repeats every 5 units, so gaps of 2 stay unpainted.
    std::string cell = "1 0 0 rg 0 0 3 3 re f";
    // d1 gives the advance and the box, and leaves the colour to the text that shows the glyph.
    // With the font matrix of .001 and size 9, the advance is 9 units and the square has sides of
    // 7.2.
    std::string glyph = "1000 0 0 0 800 800 d1 0 0 800 800 re f";
    // Must turn one input into four results, as the Range of object 8 and the CMYK alternate of
    // the Separation space expect. An input of 0.75 is first mirrored to 0.25, and the results are
    // 0.25, 0.5, 0.3 and 0.
    std::string function = "{dup 0.5 gt {1 exch sub} if dup 2 mul 0.3 0}";
};

inline Objects variedPage(const VariedPrograms& programs = {}) {
    const std::string ramp = "/Function<</FunctionType 2/Domain[0 1]/N 1/C0[1 0 0]/C1[0 0 1]>>";
    // Used twice: directly in the page, and as object 17, which the tiling pattern names as its
    // own resources. Through it the pattern's cell can paint with the pattern itself.
    const std::string resources =
        "/Font<</F1<</Subtype/Type1/BaseFont/Times-Roman>>"
        "/F2<</Subtype/TrueType/BaseFont/Unheard-Bold/Encoding/WinAnsiEncoding>>/F3 9 0 R/F4 10 0 R>>"
        "/XObject<</X1 5 0 R/X2 11 0 R/X3 12 0 R>>"
        "/ExtGState<</G1<</ca 0.5/CA 0.5/BM/Multiply>>/G2<</SMask<</S/Luminosity/G 5 0 R>>>>/G3<</op true/OPM 1>>>>"
        "/ColorSpace<</C1 13 0 R/C2[/Lab<</WhitePoint[0.96 1 0.82]>>]/C3[/Indexed/DeviceRGB 1<FF000000FF00>]"
        "/C4[/Pattern/DeviceRGB]>>"
        "/Pattern<</P1 6 0 R/P2<</PatternType 2/Shading 14 0 R>>>>"
        "/Shading<</S1 14 0 R/S2<</ShadingType 3/ColorSpace 13 0 R/Coords[30 30 0 30 30 12]"
        "/Function<</FunctionType 2/Domain[0 1]/N 2>>>>/S3 15 0 R>>"
        "/Properties<</O1 16 0 R>>";
    // onePage numbers these from 5 on in the order of the list, and the references rely on that. A
    // new object belongs at the end, or all later numbers shift. The sample data fits its
    // dictionaries: the CMYK image needs 2 pixels of 4 bytes, and the mesh has 12 bytes for 4
    // vertices of 3 bytes each, which makes two rows.
    const Objects extra = {
        /* 5 */ form(programs.form, "/BBox[0 0 100 100]/Group<</S/Transparency/CS/DeviceRGB/K true>>"),
        /* 6 */
        stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 5 5]/XStep 5/YStep 5/Resources 17 0 R", programs.cell),
        /* 7 */ stream("", programs.glyph),
        /* 8 */ stream("/FunctionType 4/Domain[0 1]/Range[0 1 0 1 0 1 0 1]", programs.function),
        /* 9 */
        "<</Subtype/Type3/FontMatrix[.001 0 0 .001 0 0]/FontBBox[0 0 800 800]/FirstChar 97/LastChar 97/Widths[1000]"
        "/Encoding<</Differences[97/a]>>/CharProcs<</a 7 0 R>>>>",
        /* 10 */ type0("/BaseFont/Mincho/Encoding 18 0 R", "Japan1"),
        /* 11 */ stream("/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceCMYK", "az  ~!0 "),
        /* 12 */ stream("/Subtype/Image/Width 8/Height 2/ImageMask true", "Uf"),
        /* 13 */ "[/Separation/Spot/DeviceCMYK 8 0 R]",
        /* 14 */ "<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 100 0]/Extend[true true]" + ramp + ">>",
        /* 15 */
        stream("/ShadingType 5/ColorSpace/DeviceRGB/VerticesPerRow 2/BitsPerCoordinate 8/BitsPerComponent 8"
               "/Decode[0 255 0 255 0 1]" +
                   ramp,
               "PP0ZP9PZzZZA"),
        /* 16 */ "<</Type/OCG/Name(Off)>>",
        /* 17 */ "<<" + resources + ">>",
        /* 18 */ stream("", "/CMapName/Own def /90ms-RKSJ-H usecmap 1 begincidchar <41> 34 endcidchar")};
    // The layer O1 is object 16 and listed as off, so the text the page marks with it belongs to a
    // hidden layer.
    return onePage(programs.page, resources, extra, "/MediaBox[0 0 100 100]",
                   "/OCProperties<</OCGs[16 0 R]/D<</OFF[16 0 R]>>>>");
}

/// Fits a page's box into a square picture with sides of that many pixels.
inline QURealMatrix intoSquare(const QUFixedRect& box, int pixels) {
    // The longer side decides, so the whole box fits. One unit is the least it can be, which keeps
    // an empty box from causing a division by zero.
    const double side = std::max({double(box.right) - box.left, double(box.top) - box.bottom, double(QUFixedOne)});
    const auto scale = float(pixels * QUFixedOne / side);
    // The shift brings the left bottom corner of the box to 0, 0. A box of 200 by 100 units in 50
    // pixels gets the scale 0.25 and covers 50 by 25 pixels, at the bottom and not centred; with
    // its left edge at 10, the shift is -2.5.
    return {scale, 0, 0, scale, -scale * float(box.left) / QUFixedOne, -scale * float(box.bottom) / QUFixedOne};
}

/// The bytes of all the words that the Unicode word finder gives for a page.
inline std::string wordBytes(QDDoc doc, int32_t page) {
    const Owned<QDWordFinder, QDWordFinderDestroy> finder(QDDocCreateWordFinderUCS(doc, 0, 0, nullptr));
    // Starts at 0 so that the loop adds nothing if the call below sets no count.
    int32_t count = 0;
    QDWordFinderAcquireVisibleWordList(finder.get(), page, nullptr, nullptr, nullptr, nullptr, &count);
    std::string words;
    for (int32_t i = 0; i < count; ++i) {
        const QDWord word = QDWordFinderGetNthWord(finder.get(), i);
        char bytes[256];
        QDWordGetString(word, bytes, sizeof bytes);
        // The length can be more than the buffer holds, so a word of 300 bytes adds its first 256
        // and nothing is read past the end.
        words.append(bytes, std::min<size_t>(QDWordGetLength(word), sizeof bytes));
    }
    return words;
}

}  // namespace nimbrel::test
