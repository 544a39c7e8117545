/*
 * Checks which annotations are chosen for flattening and in what order, and that painting them
 * into the page contents leaves its look, structure and form fields intact. Tests build pages with
 * `pageWithAnnots` or `onePage`, flatten them, and then compare pixels, content streams or the
 * annotations that remain. `listed` looks at the selection alone, without changing the page.
 * Pictures come from the library's own drawing and, in one test, from pdftoppm as an independent
 * renderer.
 */
#include <nimbrel/annotations.h>
#include <nimbrel/function_tables.h>

#include "common/picture.h"
#include "common/saved_copy.h"
#include "common/small_bounds.h"
#include "features/annotations/annotation_list.h"
#include "objects/object_text.h"

namespace nimbrel::test {
namespace {

const std::string redForm = form("1 0 0 rg 0 0 100 100 re f");

/// Object 5 is a red form, and `extra` follow it.
Objects pageWithAnnots(const std::string& annots, Objects extra = {}, std::string_view catalogEntries = "") {
    // The red form goes first, so the objects in `extra` start at number 6. The contents leave a
    // doubled scale behind, which flattening has to undo, and the name AnnAp0 is already taken in
    // the resources.
    extra.insert(extra.begin(), redForm);
    return onePage("2 0 0 2 0 0 cm 0 1 0 rg 0 0 20 20 re f", "/XObject<</AnnAp0 5 0 R>>", extra,
                   "/MediaBox[0 0 100 100]/Annots[" + annots + "]", catalogEntries);
}

// Giving `entries` replaces the default appearance, so such an annotation has none unless it names
// one.
std::string annot(const std::string& subtype, const std::string& entries = "/AP<</N 5 0 R>>") {
    return "<</Subtype/" + subtype + "/Rect[0 0 10 10]" + entries + ">>";
}

// The indices are positions in the page's Annots array, in the order of the list.
std::vector<int32_t> listed(QDPage page, uint32_t flags) {
    std::vector<int32_t> indices;
    for (const QDFlattenEntry& entry : QDPageGetFlattenAnnotList(page, flags)) indices.push_back(entry.index);
    return indices;
}

// At 72 dots per inch a pixel is one point. The image comes from standard output and is empty if
// the tool could not run.
std::string rendering(const std::string& path) { return run("pdftoppm -r 72 " + path).output; }

TEST(AnnotationList, SelectsByModeAndFlags) {
    // F adds up bits: 4 is print, 34 is hidden and no-view, 36 is print and no-view. So the last
    // Square appears only when printing, while the Widget with 34 is listed in each mode but the
    // empty one. The null and the annotation without a rectangle are not listed.
    const TestDoc doc(pageWithAnnots(annot("Square") + annot("Widget", "/F 4") + annot("Widget", "") +
                                     annot("Widget", "/F 34") + annot("Square", "/F 36") + "null <</Subtype/Text>>"));
    const PagePtr page = doc.page();
    EXPECT_EQ(listed(page.get(), 0), std::vector<int32_t>());
    EXPECT_EQ(listed(page.get(), QDDrawAnnots), (std::vector{0, 1, 2, 3}));
    EXPECT_EQ(listed(page.get(), QDDrawAnnots | QDDrawFieldsOnly), (std::vector{1, 2, 3}));
    EXPECT_EQ(listed(page.get(), QDDrawForPrinting), (std::vector{1, 3}));
    EXPECT_EQ(listed(page.get(), QDDrawAnnots | QDDrawForPrinting), (std::vector{1, 3, 4}));
}

TEST(AnnotationList, FollowsTheKeysOfTheHostsViewer) {
    // Static arrays can be used in lambdas without a capture, and only such lambdas convert to the
    // function pointers needed here. Their unused slots are null.
    static QUProc squareHandler[14], viewer[26];
    squareHandler[13] = reinterpret_cast<QUProc>(+[](void*, QDAnnot annot) { return *getInt(annot, atom::K); });
    viewer[25] =
        reinterpret_cast<QUProc>(+[](QUAtom subtype) { return subtype == atomOf("Square") ? squareHandler : nullptr; });
    const Owned<HFTServer, HFTServerDestroy> server(HFTServerNew(
        "ZoroViru", [](HFTServer, uint32_t, void*) -> HFT { return viewer; }, nullptr, nullptr));

    const TestDoc doc(pageWithAnnots(annot("Text") + annot("Square", "/K 5") + annot("Square", "/K 5") +
                                     annot("Square", "/K 1") + annot("Square", "/K -2")));
    const PagePtr page = doc.page();
    // Lower keys come first and equal keys keep their page order: -2, 1, 5, 5. The Text, for which
    // the viewer returns no handler, comes last.
    EXPECT_EQ(listed(page.get(), QDDrawAnnots), (std::vector{4, 3, 1, 2, 0}));
    QDPageAnnotationFlattenAll(page.get(), nullptr, 0, true, QDFlattenRemoveListed);
    ASSERT_EQ(QDPageGetNumAnnots(page.get()), 1);
    // The key -2 is listed for drawing, but flattening leaves that annotation on the page.
    EXPECT_EQ(getInt(QDPageGetAnnot(page.get(), 0), atom::K), -2);
}

TEST(Flattening, ClosesWhatThePageLeavesOpen) {
    // Two q remain open here. The q after ID is the single byte of image data and must not be
    // counted. Were the half scale still in force, the stamp would land at 30 to 45 and miss the
    // point 75, 75.
    const TestDoc doc(onePage("q q Q .5 0 0 .5 0 0 cm q BI/W 1/H 1/BPC 8/CS/G ID q EI", "", {redForm},
                              "/MediaBox[0 0 100 100]/Annots[<</Subtype/Stamp/Rect[60 60 90 90]/AP<</N 5 0 R>>>>]"));
    QDPageAnnotationFlattenAll(doc.page().get(), nullptr, 0, true, QDFlattenRemoveAll);
    EXPECT_EQ(drawPage(doc).at(75, 75), red);
    EXPECT_RAISES(error::BadParameter, QDPageAnnotationFlattenAll(nullptr, nullptr, 0, true, QDFlattenRemoveAll));
}

TEST(Flattening, ShowsBehindContentThatBreaksOff) {
    // Each fault ends the contents badly: an open string, dictionary, array or image would swallow
    // operators appended after it, and Q Q restores once more than was saved.
    for (const char* fault : {"(never closed", "1 2 3 cm", "<</A", "BI/W 9/H 9/BPC 8/CS/G ID abc", "[1 2", "Q Q"}) {
        const TestDoc doc(onePage(
            "0 0 1 rg 0 0 20 20 re f q .5 0 0 .5 0 0 cm/Figure<</MCID 0>>BDC " + std::string(fault),
            "/XObject<</X 5 0 R>>",
            {redForm, "<</Type/StructTreeRoot/K 7 0 R>>", "<</S/Figure/P 6 0 R/Pg 3 0 R/K 0>>", form("/X Do")},
            "/MediaBox[0 0 100 100]/StructParents 0/Annots[<</Subtype/Stamp/Rect[60 60 90 90]/AP<</N 8 0 R>>>>]",
            "/StructTreeRoot 6 0 R"));
        QDPageAnnotationFlattenAll(doc.page().get(), nullptr, 0, true, QDFlattenRemoveAll);
        EXPECT_EQ(drawPage(doc).at(75, 75), red) << fault;
        EXPECT_EQ(drawPage(doc).at(10, 10), blue) << fault;
        // The marked content now lives in a stream of its own, so the structure element must name
        // that stream besides the content's number, or the figure would lose its content.
        EXPECT_TRUE(isStream(get(get(doc.obj(7), atom::K), atom::Stm))) << fault;
    }
}

TEST(Flattening, ThatFailsLeavesTheFormItsFields) {
    std::string endless;
    for (int i = 0; i < 500'000; ++i) endless += "0 0 m 9 9 l S ";
    const TestDoc doc(onePage(endless, "", {redForm, annot("Widget", "/T(Name)/FT/Tx/AP<</N 5 0 R>>")},
                              "/Annots[6 0 R]", "/AcroForm<</Fields[6 0 R]>>"));
    // Set only after the document is built, so that the 20 milliseconds apply to the flattening.
    const SmallBounds bounds({.milliseconds = 20});
    EXPECT_RAISES(error::TooComplex,
                  QDPageAnnotationFlattenAll(doc.page().get(), nullptr, 0, true, QDFlattenRemoveAll));
    // The widget's field must still be in the form: a flattening that gives up may not have
    // removed it already.
    EXPECT_EQ(lengthOf(get(get(catalogOf(doc), atom::AcroForm), atom::Fields)), 1u);
}

TEST(Flattening, LeavesThePageLookingAsItDid) {
    // The first stamp's form is turned: its 10 by 40 box becomes 40 by 10, from -42, 9 to -2, 19,
    // and is then stretched to twice its height to fill the 40 by 20 rectangle. The others cover a
    // chosen state, a state that does not exist, a layer that is off, one that is on, and a hidden
    // annotation.
    const TestDoc doc(
        pageWithAnnots("<</Subtype/Stamp/Rect[10 10 50 30]/AP<</N 6 0 R>>>>"
                       "<</Subtype/Stamp/Rect[60 10 90 30]/AS/On/AP<</N<</On 5 0 R/Off 6 0 R>>>>>>"
                       "<</Subtype/Watermark/Rect[60 40 90 50]/AS/Other/AP<</N<</On 5 0 R>>>>>>"
                       "<</Subtype/Stamp/Rect[10 60 30 90]/AP<</N 5 0 R>>/OC 7 0 R>>"
                       "<</Subtype/Stamp/Rect[40 60 60 90]/AP<</N 5 0 R>>/OC 8 0 R>>"
                       "<</Subtype/Stamp/Rect[70 60 90 90]/AP<</N 5 0 R>>/F 2>>",
                       {form("0 0 1 rg 5 5 5 20 re f", "/BBox[5 5 15 45]/Matrix[0 1 -1 0 3 4]"),
                        "<</Type/OCG/Name(off)>>", "<</Type/OCG/Name(on)>>"},
                       "/OCProperties<</OCGs[7 0 R 8 0 R]/D<</OFF[7 0 R]>>>>"));
    // Taken before flattening, as the reference for the saved copy.
    const std::string before = rendering(doc.file().path());
    const Picture ownBefore = drawPage(doc);
    EXPECT_EQ(ownBefore.at(50, 70), red);
    EXPECT_EQ(ownBefore.at(20, 70), white);

    QDPageAnnotationFlattenAll(doc.page().get(), nullptr, 0, true, QDFlattenRemoveAll);
    EXPECT_FALSE(has(doc.obj(3), atom::Annots));
    EXPECT_EQ(drawPage(doc).differences(ownBefore.pixels), 0u);
    const SavedCopy saved(doc);
    EXPECT_TRUE(passesQpdfCheck(saved.path()));
    ASSERT_FALSE(before.empty());
    // Compared inside EXPECT_TRUE so that a failure does not print two whole images.
    EXPECT_TRUE(rendering(saved.path()) == before);
}

TEST(Flattening, LeavesSharedContentsAndTakenNamesAlone) {
    Objects objects = pageWithAnnots(annot("Square") + annot("Square", "/AP<</N 7 0 R>>") + "<<>>",
                                     {"[4 0 R]", form("", "/BBox[0 0 .4 100]")});
    // The page now refers to an array that is an object of its own and could serve other pages
    // too, so flattening must build a new array and leave object 6 with one entry.
    objects[2] = replaced(objects[2], "/Contents 4 0 R", "/Contents 6 0 R");
    const TestDoc doc(objects);
    const PagePtr page = doc.page();
    const int32_t indices[] = {0, 1, 2};

    // Index 2 is an empty dictionary and raises. Index 1 comes before it, yet nothing has been
    // added to the contents.
    EXPECT_RAISES(error::BadAnnotation, QDPageAnnotationFlatten(page.get(), indices + 1, 2, false, QDFlattenRemoveAll));
    EXPECT_EQ(lengthOf(get(page->object, atom::Contents)), 1u);

    QDPageAnnotationFlatten(page.get(), indices, 2, false, QDFlattenKeepAnnots);
    const QabObj contents = get(page->object, atom::Contents);
    EXPECT_EQ(lengthOf(doc.obj(6)), 1u);
    EXPECT_EQ(dataOf(at(contents, 0)), "q ");
    // The newline keeps Q apart from the last token of the old contents. The scale is 10 / 100 =
    // 0.1, and AnnAp1 is the first free name. Nothing is painted for the second Square, whose form
    // is empty and only .4 wide.
    EXPECT_EQ(dataOf(at(contents, 2)), "\nQ q 0.1 0 0 0.1 0 0 cm /AnnAp1 Do Q ");
    EXPECT_EQ(QDPageGetNumAnnots(page.get()), 3);
}

TEST(Flattening, RemovesListedAnnotationsWithTheirPopUps) {
    const TestDoc doc(pageWithAnnots("6 0 R" + annot("Link") + annot("Text", "/Popup 6 0 R") + annot("Square", "/F 34"),
                                     {annot("Popup", "")}));
    const PagePtr page = doc.page();
    const QUAtom excluded[] = {atom::Link, atom::Popup};
    // The pop-up is excluded by type but goes together with the Text that owns it. The Link,
    // excluded too, is the only one to stay.
    QDPageAnnotationFlattenAll(page.get(), excluded, 2, true, QDFlattenRemoveListed);
    ASSERT_EQ(QDPageGetNumAnnots(page.get()), 1);
    EXPECT_EQ(QDAnnotGetSubtype(QDPageGetAnnot(page.get(), 0)), atom::Link);
}

TEST(Flattening, FramesAMoviesPosterUprightOnATurnedPage) {
    const std::string redThenBlue =
        stream("/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB/Filter/AHx", "FF00000000FF>");
    // The samples are taken on the page as displayed: 2 lies in the green border of width 4, 8 in
    // the left half of the poster and 52 in the right. Unless the poster is turned against the
    // page, red and blue would trade places at 180 degrees.
    for (const int rotation : {0, 90, 180, 270}) {
        const TestDoc doc(onePage("", "", {redThenBlue},
                                  formatted("/MediaBox[0 0 60 60]/Rotate %d/Annots[<</Subtype/Movie/Rect[0 0 60 60]"
                                            "/Border[0 0 4]/C[0 1 0]/Movie<</Poster 5 0 R>>>>]",
                                            rotation)));
        QDPageAnnotationFlattenAll(doc.page().get(), nullptr, 0, true, QDFlattenRemoveAll);
        const Picture picture = drawPage(doc);
        EXPECT_EQ((std::array{picture.at(2, 30), picture.at(8, 30), picture.at(52, 30)}),
                  (std::array{green, red, blue}))
            << rotation;
    }
}

}  // namespace
}  // namespace nimbrel::test
