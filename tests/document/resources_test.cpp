/*
 * Checks how document resources are cached, listed and converted: tables of Indexed colour spaces,
 * image data by rows, enumerations of resources and fonts, and text in the host's encoding. The
 * tests build a small PDF from strings with onePage, whose extra objects are numbered from 5, and
 * read it back through the library's calls. Two of the enumeration tests share nestedResources.
 * Callbacks are lambdas without captures, so what they gather travels through a void pointer. The
 * text test switches the host's code page and has to put it back.
 */
#include <nimbrel/host_text.h>
#include <nimbrel/memory.h>
#include <nimbrel/resources.h>

#include "common/document_fixture.h"
#include "document/resources/resource_cache.h"
#include "document/resources/xobject.h"
#include "platform/code_page_conversion.h"
#include "support/atoms.h"

namespace nimbrel::test {
namespace {

TEST(ResourceCache, TellsDirectObjectsFromIndirectOnesOfTheSameNumber) {
    const TestDoc doc(onePage("", "", Objects(200, "<<>>")));
    // Direct dictionaries are made until one has an ID of at least 5, so that the same number also
    // names one of the 200 extra objects, 5 to 204.
    QabObj direct = makeDict(doc.objects());
    while (QabObjGetID(direct) < 5) direct = makeDict(doc.objects());
    const auto acquire = [](QabObj object, int value) {
        return *QDResCacheAcquire<int>(object, [=] { return std::make_unique<int>(value); });
    };
    EXPECT_EQ(acquire(direct, 1), 1);
    EXPECT_EQ(acquire(doc.obj(QabObjGetID(direct)), 2), 2);
    // The entry made with 1 still stands, so 3 is not taken. After the purge the same object gets
    // a new entry.
    EXPECT_EQ(acquire(direct, 3), 1);
    QDResCachePurgeDoc(doc.objects());
    EXPECT_EQ(acquire(direct, 4), 4);
}

TEST(IndexedLookup, SpacesThatShareALookupGetTheirOwnTables) {
    const TestDoc doc(onePage("", "", {"<FF8080 808080 008080>"}));
    // The shared lookup has 9 bytes. DeviceGray 1 takes two of them. DeviceRGB 3 needs 4 * 3 = 12,
    // and its last entry is filled up with 255. Lab and CalRGB entries come back converted, so Lab
    // FF 80 80 gives 255, 255, 255. A highest index of -7 counts as 0 and leaves one entry.
    const std::pair<const char*, Bytes> cases[] = {
        {"[/Indexed/DeviceGray 1 5 0 R]", {255, 128}},
        {"[/Indexed/DeviceRGB 3 5 0 R]", {255, 128, 128, 128, 128, 128, 0, 128, 128, 255, 255, 255}},
        {"[/Indexed[/Lab<<>>]2 5 0 R]", {255, 255, 255, 100, 100, 100, 0, 0, 0}},
        {"[/Indexed[/CalRGB<</Matrix[0.4124 0.2126 0.0193 0.3576 0.7152 0.1192 0.1805 0.0722 0.9505]>>]0 5 0 R]",
         {255, 174, 174}},
        {"[/Indexed/DeviceGray -7 5 0 R]", {255}}};
    for (const auto& [space, table] : cases)
        EXPECT_EQ(*QDColorSpaceCacheAcquireIndexed(doc.parse(space)), table) << space;
    // The highest index is held to 255, so the table has 256 * 3 = 768 bytes.
    EXPECT_EQ(QDColorSpaceCacheAcquireIndexed(doc.parse("[/Indexed/DeviceRGB 2000000000()]"))->size(), 768u);
    // A number in place of the lookup gives no table at all.
    EXPECT_EQ(QDColorSpaceCacheAcquireIndexed(doc.parse("[/Indexed/DeviceRGB 1 2]")), nullptr);
}

TEST(IndexedLookup, FollowsWhatAHostPutsInItsPlace) {
    const TestDoc doc(onePage("", "", {"<01>", "[/Indexed/DeviceGray 0 5 0 R]", "<02>"}));
    // The array stays the same object 6 while its lookup changes, so a table kept for the array
    // alone would still give 1 in the second round. The third lookup is a direct string.
    for (const auto& [lookup, value] : {std::pair(doc.obj(5), 1), {doc.obj(7), 2}, {doc.parse("<03>"), 3}}) {
        QabArrayPut(doc.obj(6), 3, lookup);
        EXPECT_EQ(*QDColorSpaceCacheAcquireIndexed(doc.obj(6)), Bytes{uint8_t(value)});
    }
}

TEST(XObject, DeliversImagesInRowsAndFollowsChanges) {
    const TestDoc doc(
        onePage("", "",
                {stream("/Subtype/Image/Width 10/Height 2/BitsPerComponent 1/ColorSpace/DeviceRGB", "12345678"),
                 stream("/Subtype/Image/Width 10/Height 2/ImageMask true", "123"), stream("/Subtype/PS", "")}));
    const auto rowsOf = [](QDXObject image) {
        std::string rows;
        // The bar after each delivery makes row ends visible, and also deliveries without bytes.
        const auto addRow = [](const char* row, int32_t length, void* text) -> QUBool {
            static_cast<std::string*>(text)->append(row, length).append("|");
            return true;
        };
        QDXObjectGetData(image, addRow, &rows);
        return rows;
    };
    const QDXObject image = acquireXObject(doc.obj(5)), mask = acquireXObject(doc.obj(6));
    // A row of 10 pixels with three 1-bit components has 30 bits, so it comes as 4 bytes. The
    // length of 12 is three such rows. The stream ends after 8 bytes, and the third delivery is
    // empty.
    EXPECT_EQ(QDXObjectGetDataLength(image), 12);
    EXPECT_EQ(rowsOf(image), "1234|5678||");
    // A mask row of 10 bits takes 2 bytes, so two rows are 4. With 3 bytes of data the last row is
    // delivered short, not padded.
    EXPECT_EQ(QDXObjectGetDataLength(mask), 4);
    EXPECT_EQ(rowsOf(mask), "12|3|");
    EXPECT_RAISES(error::UnknownXObjectType, acquireXObject(doc.obj(7)));

    QabDictPut(doc.obj(5), atom::Width, makeInt(0));
    // The changed dictionary still leads to the same XObject, but its data follows the new width:
    // one delivery without bytes.
    EXPECT_EQ(acquireXObject(doc.obj(5)), image);
    EXPECT_EQ(rowsOf(image), "|");
}

// The entries go into the dictionary as they are, so they must be complete PDF key and value
// pairs.
std::string font(std::string_view name, std::string_view entries = "") {
    return "<</Type/Font/Subtype/Type1/BaseFont/" + std::string(name) + std::string(entries) + ">>";
}

/// Fonts in the page, a form, a Type 3 font and an annotation, with loops among their resources.
Objects nestedResources() {
    // The loops are 6 to its resources 7 and back, the Type 3 font 8 to itself, and the soft mask
    // of image 11 to itself. A and B both name font 5. Form 9 with font 10 hangs on the annotation
    // only. The two Courier fonts are separate dictionaries with different Differences.
    return onePage(
        "",
        "/Font<</A 5 0 R/B 5 0 R/T 8 0 R>>/XObject<</X 6 0 R/I 11 0 "
        "R>>/ProcSet[/PDF]/Pattern<</P<</Shading<</ColorSpace/DeviceCMYK>>>>>>",
        {font("Helvetica", "/Encoding/WinAnsiEncoding"), stream("/Subtype/Form/BBox[0 0 1 1]/Resources 7 0 R", ""),
         "<</XObject<</X 6 0 R>>/Font<</F" + font("Courier", "/Encoding<</Differences[65/B]>>") + ">>>>",
         "<</Type/Font/Subtype/Type3/Name/Marks/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/CharProcs<<>>/FirstChar "
         "0/LastChar 0/Widths[1]"
         "/Encoding<</Differences[0/a]>>/Resources<</Font<</T 8 0 R/G" +
             font("Courier", "/Encoding<</Differences[66/A]>>") + ">>>>>>",
         stream("/Subtype/Form/BBox[0 0 1 1]/Resources<</Font<</F 10 0 R>>>>", ""),
         "<</Type/Font/Subtype/Type0/BaseFont/ABCDEF+Wide/Encoding/Identity-H/DescendantFonts[<</Type/Font/Subtype/"
         "CIDFontType2"
         "/BaseFont/ABCDEF+Wide/CIDSystemInfo<</Registry(A)/Ordering(Identity)/Supplement 0>>"
         "/FontDescriptor<</Flags 4/FontName/ABCDEF+Wide/FontFile2 4 0 R>>>>]>>",
         stream("/Subtype/Image/Width 1/Height 1/ColorSpace/DeviceGray/SMask 11 0 R", "")},
        "/MediaBox[0 0 9 9]/Annots[<</Subtype/Widget/Rect[0 0 1 1]/AS/On/AP<</N<</On 9 0 R>>>>>>]");
}

TEST(Enumeration, ReportsEachResourceOnceAndLooksIntoTheOthers) {
    const TestDoc doc(nestedResources());
    const auto count = [&](QUAtom category) {
        int reports = 0;
        // The raised counter is also the return value. It is never zero here, so the enumeration
        // goes on.
        QDDocEnumResources(
            doc, 0, 0, category, [](QabObj, QabObj, void* n) -> QUBool { return ++*static_cast<int*>(n); }, &reports);
        return reports;
    };
    // Apart from the annotation's font there are four font dictionaries: Helvetica, the Type 3
    // font and two Couriers. The colour spaces are DeviceCMYK in the pattern's shading and
    // DeviceGray in the image.
    EXPECT_EQ(count(atom::Font), 4);
    EXPECT_EQ(count(atom::ColorSpace), 2);
    EXPECT_EQ(count(QUAtomNull), 7);

    std::string names;
    // Returns false once the text is ABTX, which ends the walk before the image I. A and B are
    // both reported here although they name one font. Being static, add can be used in the lambdas
    // below without a capture.
    static constexpr auto add = [](const char* name, void* text) -> QUBool {
        return (*static_cast<std::string*>(text) += name) != "ABTX";
    };
    const QDResourceEnumProcs procs = {sizeof procs,
                                       [](QDFont, const char* name, void* text) { return add(name, text); },
                                       [](QDXObject, const char* name, void* text) { return add(name, text); }, add};
    QDPageEnumResources(doc.page().get(), &procs, &names);
    EXPECT_EQ(names, "ABTX");
}

// The annotation's state is Off, but its appearances hold only On, so the font can be found only
// by looking into states that are not chosen.
TEST(Enumeration, FindsTheFontsOfAllStatesWhereTheChosenOneIsMissing) {
    const TestDoc doc(
        onePage("", "", {stream("/Subtype/Form/BBox[0 0 1 1]/Resources<</Font<</F" + font("Courier") + ">>>>", "")},
                "/MediaBox[0 0 9 9]/Annots[<</Subtype/Widget/Rect[0 0 1 1]/AS/Off/AP<</N<</On 5 0 R>>>>>>]"));
    int32_t count = 0;
    const Owned<QDDocFontRef*, QUfree> rows(QDDocGetFontReference(doc, &count, nullptr, nullptr, nullptr, nullptr));
    EXPECT_EQ(count, 1);
}

TEST(Enumeration, CustomEncodingsAreNumberedAfreshOnceAllDocumentsAreClosed) {
    // The name is copied before the document closes at the end of the call, so the two documents
    // are never open together. A numbering that ran on would make the second name differ.
    const auto encodingName = [] {
        const TestDoc doc(
            onePage("", "", {"<</Type/Font/Subtype/Type1/BaseFont/Courier/Encoding<</Differences[65/B]>>>>"}));
        return std::string(QDFontGetEncodingName(QDFontFromQabObj(doc.obj(5))));
    };
    EXPECT_EQ(encodingName(), encodingName());
}

TEST(Enumeration, TheFontListHasOneRowForEachFontThatPdffontsLists) {
    const TestDoc doc(nestedResources());
    int32_t count = 0;
    const Owned<QDDocFontRef*, QUfree> rows(QDDocGetFontReference(doc, &count, nullptr, nullptr, nullptr, nullptr));
    std::string list, names;
    // Rows come sorted by name. The five fonts give four rows, because the two Couriers agree in
    // name, type and encoding.
    for (const QDDocFontRef& row : std::span(rows.get(), count)) {
        list +=
            formatted("%s %s %s|", atomName(row.name).data(), atomName(row.type).data(), atomName(row.encoding).data());
        names += row.type == atom::Type3 ? "" : std::string(atomName(row.name)) + "\n";
    }
    EXPECT_EQ(list,
              "ABCDEF+Wide TrueType (CID) Identity-H|Courier Type1 Custom|Helvetica Type1 WinAnsiEncoding|Marks Type3 "
              "Custom|");
    EXPECT_EQ(atomName(rows->usedName), "Embedded Subset");
    EXPECT_EQ(atomName(rows.get()[2].usedName), "NimbusSans-Regular");
    // The command skips two heading lines and the Type 3 font, then keeps each first column once.
    // That matches names, where Type 3 rows are left out too.
    EXPECT_EQ(names, run("pdffonts " + doc.file().path() +
                         " 2>/dev/null | tail -n +3 | grep -v 'Type 3' | cut -d' ' -f1 | sort -u")
                         .output);
    // This counts fonts and not rows, so both Couriers are in the 5.
    EXPECT_EQ(QDDocEnumLoadedFonts(
                  doc, [](QDFont, void*, void*) -> QUBool { return true; }, nullptr),
              5);

    // The callback's true stops the gathering after one row. The array must be freed in this case
    // as well.
    QUfree(QDDocGetFontReference(
        doc, &count, [](void*) -> QUBool { return true; }, nullptr, nullptr, nullptr));
    EXPECT_EQ(count, 1);
}

TEST(HostText, ConvertsBothFormsOfPdfText) {
    char out[8];
    // Takes the returned length, because out keeps bytes of earlier calls and UTF-16 text contains
    // zero bytes.
    const auto result = [&](int32_t length) { return std::string(out, length); };
    // The bytes after the mark FE FF are 0041 and 20AC. The euro sign is 80 in the Western code
    // page.
    EXPECT_EQ(result(QDXlateToHostEx("\xFE\xFF\0A\x20\xAC", 6, out, sizeof out)), "A\x80");
    EXPECT_EQ(QDXlateToHostEx("\xFE\xFF\0A\0B", 6, out, 1), 0);
    // The em dash moves, and the ligature fi does not exist on the host.
    EXPECT_EQ(result(QDXlateToHostEx("a\x84\x93", 3, out, sizeof out)), "a\x97 ");
    EXPECT_EQ(result(QDXlateToPDFDocEnc("a\x97\x80", out, 3)), "a\x84\xA0");
    QDXlateToHost("\xA0", out, 1);
    EXPECT_EQ(result(1), "\x80");
    EXPECT_EQ(result(QDXlateToPDFDocEncEx(true, "\x80", 1, out, sizeof out)), "\xFE\xFF\x20\xAC");
    // Without a buffer the call tells the size needed: 2 bytes for the mark and 2 * 2 for the
    // letters. With room for 5 the result is 2, the length of the mark alone.
    EXPECT_EQ(QDXlateToPDFDocEncEx(true, "AB", 2, nullptr, 0), 6);
    EXPECT_EQ(QDXlateToPDFDocEncEx(true, "AB", 2, out, 5), 2);

    // The code page holds beyond this test, so it is restored even if an exception leaves the
    // scope.
    const ScopeExit restore([] { setHostCodePage(codePage::Western); });
    setHostCodePage(codePage::Japanese);
    // Two host bytes form one character here, U+4E9C.
    EXPECT_EQ(result(QDXlateToPDFDocEncEx(true, "\x88\x9F", 2, out, sizeof out)), "\xFE\xFF\x4E\x9C");
    EXPECT_EQ(result(QDXlateToHostEx("\xFE\xFF\x4E\x9C", 4, out, sizeof out)), "\x88\x9F");
}

}  // namespace
}  // namespace nimbrel::test
