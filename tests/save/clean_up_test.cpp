// What a full save does to make the file smaller, and the audit that tells where the bytes are.
#include <nimbrel/assembly.h>
#include <nimbrel/content_elements.h>
#include <nimbrel/content_pages.h>
#include <nimbrel/memory.h>

#include <map>

#include "objects/write/writer.h"
#include "save_fixture.h"

namespace nimbrel::test {
namespace {

// Gives the value as the writer puts it into a file, including the gap before it. A name needs no
// gap because its slash sets it apart, but null comes out as " null", so the expected strings
// below contain that space.
std::string textOf(QabObj object) {
    OutputSink out;
    writeObjectValue(out, object);
    return std::string(out.buffered());
}

// Joins the keys of the page's XObject dictionary in the order of its pairs, so "AB" means that
// both images are still listed.
std::string imageNamesOf(const TestDoc& doc, int32_t page = 0) {
    std::string names;
    for (const DictPair& entry : pairsOf(get(get(doc.page(page)->object, atom::Resources), atom::XObject)))
        names += atomName(entry.key);
    return names;
}

TEST(Recompression, TreatsEachFilterList) {
    // This is 129 bytes long, and substr(1) makes it 128. The first two rows thereby pin the limit
    // from both sides: 128 bytes stay unfiltered, 129 are compressed.
    const std::string longText(129, 'x');
    // Where a hex layer in front of DCTDecode is undone, its null leaves the parameters with it:
    // [null<</K 1>>] becomes <</K 1>>. LZW data with a predictor of 0 columns keeps both its
    // filter and its parameters. An empty `decoded` skips the check by qpdf.
    const struct {
        std::string entries, data, filter, parms, decoded;
    } cases[] = {
        {"", longText.substr(1), " null", " null", longText.substr(1)},
        {"", longText, "/FlateDecode", " null", longText},
        {"/Filter/LZWDecode/DecodeParms<</EarlyChange 1>>", "\x80\x0B\x60\x50\x22\x0C\x0C\x85\x01", "/FlateDecode",
         " null", "-----A---B"},
        {"/Filter/ASCIIHexDecode", "6869>", "/FlateDecode", " null", "hi"},
        {"/Filter/LZWDecode/DecodeParms<</Predictor 12/Columns 0>>", "\x80\x0B\x60\x50\x22\x0C\x0C\x85\x01",
         "/LZWDecode", "<</Predictor 12/Columns 0>>", ""},
        {"/Filter/RunLengthDecode", "\x01hi\x80", "/RunLengthDecode", " null", "hi"},
        {"/Filter[/ASCIIHexDecode/DCTDecode]/DecodeParms[null<</K 1>>]", "6869>", "/DCTDecode", "<</K 1>>", ""},
        {"/Filter[/ASCIIHexDecode/CCITTFaxDecode]", "00>", "[/ASCIIHexDecode/CCITTFaxDecode]", " null", ""},
        {"/Type/Metadata/Subtype/XML", longText, " null", " null", longText},
        {"/F(outside.txt)", longText, " null", " null", ""},
    };
    for (const auto& [entries, data, filter, parms, decoded] : cases) {
        SCOPED_TRACE(entries);
        // The stream becomes object 5. The page's /Data entry has to refer to it, because a full
        // save leaves out what nothing refers to.
        const TestDoc doc(onePage("", "", {stream(entries, data)}, "/MediaBox[0 0 9 9]", "/Data 5 0 R"));
        save(doc, "", QDSaveFull);
        EXPECT_EQ(textOf(get(doc.obj(5), atom::Filter)), filter);
        EXPECT_EQ(textOf(get(doc.obj(5), atom::DecodeParms)), parms);
        if (decoded.empty()) continue;
        EXPECT_EQ(run("qpdf --show-object=5 --filtered-stream-data " + doc.file().path()).output, decoded);
    }
}

TEST(UnusedImages, GoOnlyWhenNothingCanDrawThem) {
    // Without resources of its own, this form finds /B in those of the page, so B may be in use
    // although the page's own content does not name it.
    const std::string borrower = stream("/Subtype/Form/BBox[0 0 1 1]", "/B Do");
    // This one has resources but no XObject among them. The row that refers to it, as object 8,
    // expects B to stay just the same.
    const std::string borrowerWithFonts = stream("/Subtype/Form/BBox[0 0 1 1]/Resources<</Font<<>>>>", "/B Do");
    // "/#41" is the name A with its letter written in hex, and a "/B Do" inside a string draws
    // nothing. The inline image is 8 x 1 pixels of 8 bits, so its data is exactly the 8 bytes "(
    // EI (((" and the EI among them must not end it. After a string that never closes, what is
    // drawn is uncertain and both images stay.
    const struct {
        std::string contents, resources, page, kept;
    } cases[] = {
        {"/A Do", "", "", "A"},
        {"/#41 Do (/B Do) Tj", "", "", "A"},
        {"BI/W 8/H 1/BPC 8/CS/G ID ( EI ((( EI /B Do", "", "", "B"},
        {"/A Do (never closed", "", "", "AB"},
        {"/A Do", "/Pattern<</P 7 0 R>>", "", "AB"},
        {"/A Do", "/ExtGState<</G<</SMask<</G 7 0 R>>>>>>", "", "AB"},
        {"/A Do", "/Font<</F<</Subtype/Type3>>>>", "", "AB"},
        {"/A Do", "/Font<</F<</Subtype/Type3/Resources<<>>>>>>", "", "AB"},
        {"/A Do", "/Font<</F<</Subtype/Type3/Resources<</ProcSet[/PDF]>>>>>>", "", "A"},
        {"/A Do", "", "/Annots[<</AP<</N<</On 7 0 R>>>>>>]", "AB"},
        {"/A Do", "", "/Annots[<</AP<</N 8 0 R>>>>]", "AB"},
    };
    for (const auto& [contents, resources, page, kept] : cases) {
        // Images A and B become objects 5 and 6, the two forms 7 and 8. The rows refer to the
        // forms by these numbers.
        const TestDoc doc(onePage(contents, "/XObject<</A 5 0 R/B 6 0 R>>" + resources,
                                  {image("aa"), image("bb"), borrower, borrowerWithFonts},
                                  "/MediaBox[0 0 9 9]" + page));
        save(doc, "", QDSaveFull);
        EXPECT_EQ(imageNamesOf(doc), kept) << contents << resources << page;
    }
}

TEST(UnusedImages, PagesThatShareResourcesEachKeepTheirOwn) {
    // Both pages share object 5 and, through it, one XObject dictionary, so trimming that
    // dictionary in place for one page would take the other's image. The operand and its operator
    // lie in different streams: "/A" in 7 and "Do" in 9 make one drawing only if the contents are
    // read as a whole.
    const TestDoc doc({"<</Type/Catalog/Pages 2 0 R>>",
                       "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]/Resources 5 0 R>>",
                       "<</Type/Page/Parent 2 0 R/Resources 5 0 R/Contents[7 0 R 9 0 R]>>",
                       "<</Type/Page/Parent 2 0 R/Resources 5 0 R/Contents[8 0 R 9 0 R]>>", "<</XObject 6 0 R>>",
                       "<</A 10 0 R/B 11 0 R/C 12 0 R>>", stream("", "/A"), stream("", "/B"), stream("", "Do"),
                       image("aa"), image("bb"), image("cc")});
    save(doc, "", QDSaveFull);
    EXPECT_EQ(imageNamesOf(doc, 0), "A");
    EXPECT_EQ(imageNamesOf(doc, 1), "B");
    // Image C is drawn by neither page, so it leaves the document and not just the dictionaries.
    EXPECT_TRUE(isNull(doc.obj(12)));
}

TEST(Resources, StayWithAPageThatIsNamedAsAParent) {
    // The cast gives both elements the type int, without which the list would have no single type.
    for (const uint16_t flags : {int(QDSaveFull), QDSaveFull | QDSaveLinearized}) {
        // Object 4 is a page and also the parent of both pages, itself included. Climbing from
        // parent to parent would go round in circles, and entries moved to such a parent would mix
        // the two pages' resources.
        const TestDoc doc({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2>>",
                           "<</Type/Page/Parent 4 0 R/MediaBox[0 0 9 9]/Resources<</A 1>>>>",
                           "<</Type/Page/Parent 4 0 R/MediaBox[0 0 9 9]/Resources<</B 2>>>>"});
        save(doc, "", flags);
        EXPECT_TRUE(has(get(doc.page(0)->object, atom::Resources), "A"_atom)) << flags;
        EXPECT_TRUE(has(get(doc.page(1)->object, atom::Resources), "B"_atom)) << flags;
    }
}

/// Even when other pages list them too.
TEST(UnusedImages, GoWithThePageThatDrewThem) {
    // The first page draws A, which is object 7, and the second draws B and the form F, which in
    // turn draws C from the page's resources. The first page's /Thumb refers to object 7 as well
    // and must not keep it alive where that page remains.
    const Objects objects = {
        "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]/Resources<</XObject<</A 7 0 R/B 8 0 R/C 9 0 R"
        "/F 10 0 R>>>>>>",
        "<</Type/Page/Parent 2 0 R/Contents 5 0 R/Thumb 7 0 R>>",
        "<</Type/Page/Parent 2 0 R/Contents 6 0 R>>",
        stream("", "/A Do"),
        stream("", "/B Do /F Do"),
        image("aa"),
        image("bb"),
        image("cc"),
        stream("/Subtype/Form/BBox[0 0 9 9]", "/C Do")};
    const TestDoc edited(objects), shortened(objects), emptied(objects), source(objects);
    {
        const PagePtr page = edited.page();
        QDEContentRemoveElem(QDPageAcquireQDEContent(page.get()), 0);
        // Removing the element changes only the content in memory; this call writes it back to the
        // page. The release below pairs with the acquire above.
        ASSERT_TRUE(QDPageSetQDEContent(page.get()));
        QDPageReleaseQDEContent(page.get());
    }
    QDDocDeletePages(shortened, 0, 0, nullptr, nullptr);
    const auto add = [&](const char* name) {
        QDPageAddQabResource(emptied.page().get(), "XObject", name, makeStream(emptied.objects(), asBytes(name)));
    };
    // The order matters here. "Replaced" is added before the new content, which does not draw it,
    // and has to go. "ForLater" is added after the last change of content, so it counts as meant
    // for content still to come and has to stay.
    QDPageRemoveQabContents(emptied.page().get());
    add("Replaced");
    QDPageAddQabContents(emptied.page().get(), makeStream(emptied.objects(), asBytes("/B Do")));
    add("ForLater");
    for (const TestDoc* doc : {&edited, &shortened, &emptied}) {
        save(*doc, "", QDSaveFull);
        EXPECT_TRUE(isNull(doc->obj(7)));
        // Object 9 is image C, which is reached only through the form in object 10.
        for (const uint32_t stays : {8, 9, 10}) EXPECT_TRUE(isStream(doc->obj(stays)));
    }
    const QabObj listed = get(QDPageGetQabResources(emptied.page().get()), atom::XObject);
    EXPECT_FALSE(has(listed, "Replaced"_atom));
    EXPECT_TRUE(has(listed, "ForLater"_atom));

    // A hidden page and an annotation may draw them still.
    for (const char* drawing : {"<</Type/Template/Parent 2 0 R/Contents 5 0 R>>", "<</AP<</N 12 0 R>>>>"}) {
        // The additions become objects 11 and 12. Object 11 is listed both as a template and as an
        // annotation of the remaining page; either way it draws A, which must outlive the deleted
        // first page.
        Objects more = objects;
        more[0].insert(2, "/Names<</Templates<</Names[(t)11 0 R]>>>>");
        more[3].insert(2, "/Annots[11 0 R]");
        more.push_back(drawing);
        more.push_back(stream("/Subtype/Form/BBox[0 0 9 9]/Resources<<>>", "/A Do"));
        const TestDoc doc(more);
        QDDocDeletePages(doc, 0, 0, nullptr, nullptr);
        save(doc, "", QDSaveFull);
        EXPECT_TRUE(isStream(doc.obj(7))) << drawing;
    }

    // Pages leave behind what only others draw that stay behind, hidden ones too.
    Objects withHidden = objects;
    // Object 3 moves from the page tree to the templates, so object 4 is now the page at index 0,
    // whereas in `source` it is at index 1.
    withHidden[0].insert(2, "/Names<</Templates<</Names[(t)3 0 R]>>>>");
    withHidden[1].replace(withHidden[1].find("3 0 R"), 5, "");
    withHidden[1].replace(withHidden[1].find("Count 2"), 7, "Count 1");
    const TestDoc templated(withHidden);
    for (const auto& [from, first] : {std::pair(source.get(), 1), std::pair(templated.get(), 0)}) {
        const DocPtr part(QDDocCreate());
        QDDocInsertPages(part.get(), QDLastPage, from, first, 1, 0, nullptr, nullptr, nullptr, nullptr);
        const TempFolder folder;
        save(part.get(), folder.file("part.pdf"), QDSaveFull);
        const QabObj resources = get(QDDocGetPageObjByNum(part.get(), 0), atom::Resources);
        // B, C and F come along; A, drawn only by the page left behind, does not.
        EXPECT_EQ(pairsOf(get(resources, atom::XObject)).size(), 3u);
    }
}

TEST(SpaceAudit, AddsUpToTheFileAndCountsEachObjectWhereItBelongs) {
    // The link becomes object 24 and the large image object 25, which takes the place of image 10
    // in object 5.
    Objects objects = richDocument();
    objects[2].insert(objects[2].size() - 2, "/Annots[24 0 R]");
    objects[4].replace(objects[4].find("/I 10"), 5, "/I 25");
    // The destination refers to object 5, yet the link has to be counted with a few dozen bytes:
    // what it merely points to belongs elsewhere.
    objects.push_back("<</Subtype/Link/Dest[5 0 R/Fit]>>");
    objects.push_back(image(std::string(5000, 'x')));
    for (const bool packed : {false, true}) {
        const TestDoc doc(objects);
        if (packed) save(doc, "", QDSaveFull, QDSaveOptionObjectStreams);
        int32_t count = 0;
        const Owned<uint32_t*, QUfree> pairs(QDDocAuditSpaceUsage(doc, &count));
        std::map<std::string_view, uint32_t> sizes;
        size_t total = 0;
        // The array alternates between a category's name and its bytes: entry i has its name at 2i
        // and its size at 2i + 1. `count` is thus the number of pairs, not of array elements.
        for (int32_t i = 0; i < count; ++i) total += sizes[atomName(pairs.get()[2 * i])] = pairs.get()[2 * i + 1];

        // The sum must match the file to the byte, so whatever lies between the objects has to be
        // counted somewhere too.
        EXPECT_EQ(total, readFile(doc.file().path()).size());
        EXPECT_NEAR(sizes["Image"], 5250, 100);
        EXPECT_NEAR(sizes["Link"], packed ? 25 : 50, 15);
        for (const char* name : {"Contents", "Font", "Thumb", "Outline", "FileAttachment", "AcroForm", "StructTree"})
            EXPECT_TRUE(sizes.contains(name)) << name;
        // Asked with contains, since operator[] would add the missing category.
        EXPECT_FALSE(sizes.contains("Pattern"));
    }
}

}  // namespace
}  // namespace nimbrel::test
