/*
 * Checks what the page calls report and change: boxes, rotation, matrices, annotations, resources,
 * contents and thumbnails. The tests build a small document from object texts, act on it through
 * the public calls, then look at the PDF objects themselves or at drawn pixels. Objects are
 * numbered from 1 in the order of their texts, and the tests rely on those numbers. Much of the
 * attention goes to values that pages inherit or share, where a change to one page must not spoil
 * another.
 */
#include <nimbrel/memory.h>
#include <nimbrel/thumbnails.h>

#include "common/document_fixture.h"
#include "common/notification_log.h"
#include "common/picture.h"
#include "support/atoms.h"
#include "support/bytes.h"

namespace nimbrel::test {
namespace {

constexpr QUFixedRect unitBox = {0, QUFixedOne, QUFixedOne, 0};

// Object 2 is the page tree node and object 3 its page, so that entries can be placed either where
// they are inherited from or on the page itself.
Objects pageUnder(std::string_view nodeEntries, std::string_view pageEntries) {
    return {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1" + std::string(nodeEntries) + ">>",
            "<</Type/Page/Parent 2 0 R" + std::string(pageEntries) + ">>"};
}

// Imitates a line of pdfinfo's output, down to the padding, so that it can be searched for as
// text. Coordinates are fixed point with 16 fraction bits: 19660800 / 65536 prints as 300.00.
std::string boxLine(QDPage page, const char* name) {
    QUFixedRect box;
    name == std::string("MediaBox") ? QDPageGetMediaBox(page, &box) : void(QDPageGetBox(page, atomOf(name), &box));
    return formatted("%-16s %8.2f %8.2f %8.2f %8.2f\n", (name + std::string(":")).c_str(), box.left / 65536.0,
                     box.bottom / 65536.0, box.right / 65536.0, box.top / 65536.0);
}

TEST(Page, BoxesAndRotationAgreeWithPdfinfo) {
    // Besides plain boxes there are missing, empty, incomplete and reversed ones, a crop box
    // larger than the media box, one that is no array, and rotations outside 0 to 270. In the last
    // case the page's entries override those of its parent.
    const std::pair<const char*, const char*> cases[] = {
        {"", ""},
        {"/MediaBox[0 0 0 0]", ""},
        {"/MediaBox[0 0 300]", ""},
        {"/MediaBox[0 0 300 400]", "/CropBox[0 0 0 0]"},
        {"/MediaBox[0 0 300 400]/CropBox[-5 10 500 200]/Rotate -90/ArtBox[1 1 2 2]", "/TrimBox[20 20 50.5 60]"},
        {"/MediaBox[0 0 9 9]/Rotate 90", "/MediaBox[200 300 -10 20]/Rotate 540/CropBox 5"}};
    for (const auto& [node, entries] : cases) {
        const TestDoc doc(pageUnder(node, entries));
        const std::string witness = run("pdfinfo -box " + doc.file().path() + " 2>&1").output;
        const PagePtr page = doc.page();
        for (const char* box : {"MediaBox", "CropBox", "TrimBox", "BleedBox"})
            EXPECT_NE(witness.find(boxLine(page.get(), box)), witness.npos) << boxLine(page.get(), box) << witness;
        EXPECT_NE(witness.find(formatted("Page rot:        %d\n", QDPageGetRotate(page.get()))), witness.npos)
            << witness;
        // An ArtBox occurs on the parent alone, and that box is not inheritable.
        EXPECT_FALSE(geometryOf(page.get()).artBox);
    }
    // A crop box without width is widened to 3 points, from 10 to 13.
    EXPECT_EQ(geometryOf(TestDoc(pageUnder("", "/CropBox[10 10 10 20]")).page().get()).cropBox.right, 13 * QUFixedOne);
}

TEST(Page, BoxesAndRotationFollowThePageAndItsAncestors) {
    const TestDoc doc(pageUnder("/MediaBox[0 0 300 400]", "/CropBox[0 0 50 50]/Rotate 90"));
    const PagePtr page = doc.page();
    EXPECT_EQ(geometryOf(page.get()).cropBox.right, 50 * QUFixedOne);
    // The entries are changed behind the page record's back, so the geometry must follow the
    // objects and not values remembered from before. Without its own CropBox the page falls back
    // to the inherited MediaBox, 300 wide.
    QabDictRemove(page->object, atom::CropBox);
    QabDictRemove(page->object, atom::Rotate);
    EXPECT_EQ(geometryOf(page.get()).cropBox.right, 300 * QUFixedOne);
    EXPECT_EQ(QDPageGetRotate(page.get()), 0);
    // Element 2 is the right edge, here changed on the parent.
    QabArrayPut(get(doc.obj(2), atom::MediaBox), 2, makeInt(200));
    EXPECT_EQ(geometryOf(page.get()).cropBox.right, 200 * QUFixedOne);
}

TEST(Page, MatricesMapTheCropBoxOntoTheRotatedSheet) {
    const TestDoc doc(pageUnder("", "/CropBox[10 20 110 220]"));
    const PagePtr page = doc.page();
    // Where the box's upper left corner lands, with y growing upwards.
    const struct {
        int16_t rotation;
        int x, y, height;
    } cases[] = {{0, 0, 200, 200}, {90, 200, 100, 100}, {180, 100, 0, 200}, {270, 0, 0, 100}};
    // The box is 100 wide and 200 high. At 90 degrees the sheet is 200 by 100 and the upper left
    // corner moves to the upper right, (200, 100); the flipped matrix counts from the top and
    // gives (200, 0).
    for (const auto [rotation, x, y, height] : cases) {
        QDPageSetRotate(page.get(), rotation);
        const QUFixedPoint corner = {10 * QUFixedOne, 220 * QUFixedOne};
        QUFixedMatrix matrix;
        QUFixedPoint up, down;
        QDPageGetDefaultMatrix(page.get(), &matrix);
        QUFixedMatrixTransform(&up, &matrix, &corner);
        QDPageGetFlippedMatrix(page.get(), &matrix);
        QUFixedMatrixTransform(&down, &matrix, &corner);
        // The shift drops the fraction bits, leaving whole points.
        EXPECT_EQ(std::pair(up.h >> 16, up.v >> 16), std::pair(x, y));
        EXPECT_EQ(std::pair(down.h >> 16, down.v >> 16), std::pair(x, height - y));
    }
}

TEST(Page, RotationZeroIsWrittenOnlyOverAnInheritedOne) {
    // Turning to 360 means 0. Under a parent with 90 the 0 must be written, or the parent's value
    // would take effect; without one the entry is simply removed.
    for (const auto& [inherited, written] : {std::pair("/Rotate 90", std::optional(0)), {"", std::nullopt}}) {
        const TestDoc doc(pageUnder(inherited, "/Rotate 180/Thumb 1"));
        QDPageSetRotate(doc.page().get(), 360);
        EXPECT_EQ(getInt(doc.obj(3), atom::Rotate), written);
        // A thumbnail made before the turn would show the page the wrong way up.
        EXPECT_FALSE(has(doc.obj(3), atom::Thumb));
    }
}

TEST(Page, RecordsAreSharedAndCounted) {
    const TestDoc doc;
    const QDPage page = QDDocAcquirePage(doc, 0);
    EXPECT_EQ(QDDocAcquirePage(doc, 0), page);
    QDPageRelease(page);
    // Two acquisitions less one release leave a single hold to give back, after which a further
    // release is an error.
    EXPECT_EQ(QDDocReleaseAllPages(doc), 1);
    EXPECT_RAISES(error::ReleaseUnlocked, QDPageRelease(page));
    EXPECT_RAISES(error::BadParameter, QDDocAcquirePage(doc, 1));
}

TEST(Page, AnnotationsGoWhereTheyAreAskedTo) {
    const TestDoc doc;
    const PagePtr page = doc.page();
    const auto add = [&](int32_t after, QUAtom subtype) {
        return QDPageAddNewAnnot(page.get(), after, subtype, &unitBox);
    };
    // The declarators run from left to right. 5 lies beyond the end of the empty list and appends,
    // -1 inserts in front and -2 appends, which gives first, middle, last.
    const QabObj middle = add(5, atom::Link), first = add(-1, atom::Popup), last = add(-2, atom::Text);
    EXPECT_EQ(QDPageGetAnnotIndex(page.get(), first), 0);
    EXPECT_EQ(QDPageGetAnnotIndex(page.get(), middle), 1);
    EXPECT_TRUE(QabObjEqual(QDPageGetAnnot(page.get(), 2), last));
    EXPECT_TRUE(has(middle, atom::P));
    EXPECT_FALSE(has(first, atom::P));

    while (QDPageGetNumAnnots(page.get()) > 0) QDPageRemoveAnnot(page.get(), 0);
    // The array goes with its last annotation, so no empty one stays behind.
    EXPECT_FALSE(has(page->object, atom::Annots));
}

TEST(Page, AnAnnotationWithoutAnArrayStaysWhenAnotherIsAdded) {
    // Both forms name a single annotation directly where an array belongs, once by reference and
    // once in place. It counts as a list of one, and adding must turn it into an array without
    // losing it.
    for (const char* annots : {"/Annots 5 0 R", "/Annots<</Subtype/Square>>"}) {
        const TestDoc doc(onePage("", "", {"<</Subtype/Square>>"}, annots));
        const PagePtr page = doc.page();
        QDPageAddNewAnnot(page.get(), -2, atom::Link, &unitBox);
        EXPECT_EQ(QDPageGetNumAnnots(page.get()), 2);
        EXPECT_TRUE(isName(get(QDPageGetAnnot(page.get(), 0), atom::Subtype), atom::Square));
    }
}

TEST(Page, AnnotationsOfAnArrayThatPagesShareStayOnTheOthers) {
    Objects objects = numberedPages(3);
    // Texts 2, 4 and 6 are the page dictionaries, and position 2 is just behind their "<<". The
    // three pages with their contents end at object 8, so the shared array becomes object 9.
    for (const int page : {2, 4, 6}) objects[page].insert(2, "/Annots 9 0 R");
    objects.push_back("[10 0 R<</Subtype/Square>>]");
    objects.push_back("<</Subtype/Circle>>");
    const TestDoc doc(objects);
    const PagePtr first = doc.page(0), second = doc.page(1), third = doc.page(2);
    const QabObj square = QDPageGetAnnot(first.get(), 1);
    // Goes behind annotation 0, which makes the first page's list circle, link, square. The page
    // needs an array of its own for this, as the other two still use object 9.
    const QabObj added = QDPageAddNewAnnot(first.get(), 0, atom::Link, &unitBox);
    QDPageRemoveAnnot(second.get(), 0);
    EXPECT_EQ(QDPageGetNumAnnots(first.get()), 3);
    EXPECT_EQ(QDPageGetAnnotIndex(first.get(), added), 1);
    EXPECT_EQ(QDPageGetAnnotIndex(first.get(), square), 2) << "a host may hold it";
    EXPECT_EQ(QDPageGetNumAnnots(second.get()), 1);
    EXPECT_TRUE(isName(get(QDPageGetAnnot(second.get(), 0), atom::Subtype), atom::Square));
    EXPECT_EQ(QDPageGetNumAnnots(third.get()), 2);

    // Only the last page has it now.
    QDPageRemoveAnnot(third.get(), 1);
    // With no other page left to protect, the array is edited in place and shrinks from 2 to 1.
    EXPECT_EQ(lengthOf(doc.obj(9)), 1);
}

TEST(Page, AnnotationsStayOnThePageThatAHostLetsShareThem) {
    Objects objects = numberedPages(2);
    objects[2].insert(2, "/Annots[<</Subtype/Square>>]");
    const TestDoc doc(objects);
    const PagePtr first = doc.page(0), second = doc.page(1);
    QDPageAddNewAnnot(second.get(), 0, atom::Link, &unitBox);
    // The sharing arises here while the document is open, so whatever was known about shared
    // arrays at loading is out of date.
    QabDictPut(first->object, atom::Annots, get(second->object, atom::Annots));
    QDPageRemoveAnnot(first.get(), 0);
    EXPECT_EQ(QDPageGetNumAnnots(second.get()), 1);
}

TEST(Page, ResourcesAreAddedWhereTheyAreInheritedFrom) {
    const TestDoc doc(pageUnder("/Resources<<>>", ""));
    NotificationLog log;
    WATCH(log, PDDocDidChangePages);
    QDPageAddQabResource(doc.page().get(), "ColorSpace", "C", makeName(atom::DeviceRGB));
    // The notification is sent for a failed change as well, and then carries the error.
    EXPECT_RAISES(error::Internal, QDPageRemoveQabResource(doc.page().get(), "ProcSet", "PDF"));
    EXPECT_EQ(log.take(), formatted("PDDocDidChangePages %d 0 0 ok; PDDocDidChangePages %d 0 0 failed %X",
                                    QDPageResourceAdded, QDPageResourceRemoved, error::Internal));
    // The resource must land in the parent's dictionary, from which the page inherits, and not in
    // a new one that would hide it.
    EXPECT_EQ(getName(get(get(doc.obj(2), atom::Resources), atom::ColorSpace), atom::C), atom::DeviceRGB);
}

// Copies the pixels before `owner` frees them; a size of 0 gives an empty result.
Bytes thumbPixels(QDDoc doc) {
    int32_t width, height;
    uint8_t* pixels;
    const int32_t size = QDThumbGet(doc, 0, &width, &height, &pixels);
    const Owned<uint8_t*, QUfree> owner(pixels);
    return {pixels, pixels + size};
}

TEST(Thumbnail, IsReadAsRGBOrNotAtAll) {
    const struct {
        const char *entries, *samples;
        // Three bytes for each pixel: the gray sample 0x0A becomes 10, 10, 10. Empty means that
        // the thumbnail is refused.
        Bytes pixels;
    } cases[] = {
        {"/Width 2/Height 1/ColorSpace/DeviceGray", "\x0A\xC8", {10, 10, 10, 200, 200, 200}},
        {"/Width 2/Height 1/ColorSpace[/Indexed/DeviceRGB 1<010203040506>]", "\x01\x09", {4, 5, 6, 255, 255, 255}},
        {"/Width 2/Height 1/ColorSpace/DeviceRGB", "12345", {}},
        {"/Width 2000000000/Height 2000000000/ColorSpace/DeviceRGB", "1", {}}};
    // In the palette case index 1 gives 4, 5, 6, and index 9, beyond the highest index of 1, gives
    // white. The next image has 5 bytes where 2 pixels need 6. The last would need 1.2e19 bytes,
    // more than a signed 64 bit size can hold.
    for (const auto& [entries, samples, pixels] : cases)
        EXPECT_EQ(thumbPixels(TestDoc(onePage("", "", {stream(entries, samples)}, "/Thumb 5 0 R"))), pixels) << entries;
}

TEST(Thumbnail, IsQuantizedToAPaletteOfAnySize) {
    const TestDoc doc;
    const uint8_t palette[] = {0, 0, 0, 32, 32, 32, 250, 0, 0};
    const uint8_t pixels[] = {30, 30, 30, 31, 31, 31, 255, 255, 255};
    // The palette has three colours, so its highest index is 2.
    QDThumbSet(doc, 0, 3, 1, pixels, QDThumbGetColorSpace(doc, atom::DeviceRGB, 2, palette), 4);
    EXPECT_EQ(thumbPixels(doc), Bytes(palette, palette + 9));
    EXPECT_EQ(getInt(get(doc.obj(3), atom::Thumb), atom::BitsPerComponent), 8);
    QDDocDeleteThumbs(doc, 0, 0);
    EXPECT_FALSE(QDThumbIsValid(doc, 0));
}

TEST(Thumbnail, IsDrawnUprightAtAnEighthOfThePage) {
    // The upper left quarter is red, which a quarter turn brings to the upper right.
    const TestDoc doc(onePage("1 0 0 rg 0 396 306 396 re f", "", {}, "/MediaBox[0 0 612 792]/Rotate 90"));
    QDDocCreateThumbs(doc, 0, QDLastPage, nullptr, nullptr, atom::DeviceRGB, 8, 0, nullptr, nullptr, nullptr, nullptr,
                      nullptr);
    int32_t width, height;
    ASSERT_TRUE(QDThumbGetSize(doc, 0, &width, &height));
    // The turned page measures 792 by 612; an eighth of that is 99 by 76.5, and the half pixel is
    // dropped.
    ASSERT_EQ(std::pair(width, height), std::pair(99, 76));
    const Bytes pixels = thumbPixels(doc);
    const auto colorAt = [&](int x, int y) {
        // Rows start at the top and follow each other without padding.
        return Bytes(&pixels[3 * (y * width + x)], &pixels[3 * (y * width + x + 1)]);
    };
    // The red quarter covers about x 50 to 98 and y 0 to 37 of the thumbnail. The three samples
    // lie inside it, below it and to its left.
    EXPECT_EQ(colorAt(80, 10), (Bytes{255, 0, 0}));
    EXPECT_EQ(colorAt(80, 60), (Bytes{255, 255, 255}));
    EXPECT_EQ(colorAt(10, 10), (Bytes{255, 255, 255}));
}

TEST(Page, NewContentsAreDrawnInPlaceOfTheCachedOnes) {
    const TestDoc doc(onePage("1 0 0 rg 0 0 9 9 re f", "", {stream("", "0 0 1 rg 0 0 9 9 re f")}));
    const PagePtr page = doc.page();
    EXPECT_EQ(drawPage(doc).at(5, 5), red);
    // The page was drawn just before, so its parsed contents may be cached. Changing the contents
    // must discard them, or the square would stay red.
    QDPageAddQabContents(page.get(), doc.obj(5));
    EXPECT_EQ(drawPage(doc).at(5, 5), blue);
    QDPageRemoveQabContents(page.get());
    EXPECT_EQ(drawPage(doc).at(5, 5), white);
}

}  // namespace
}  // namespace nimbrel::test
