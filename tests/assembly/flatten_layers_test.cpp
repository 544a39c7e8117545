// Layers that become ordinary content.
#include <nimbrel/optional_content.h>

#include "common/picture.h"
#include "common/saved_copy.h"
#include "features/layers/page_groups.h"
#include "features/layers/visibility.h"

namespace nimbrel::test {
namespace {

std::string annot(int left, std::string_view entries) {
    return formatted("<</Type/Annot/Subtype/Stamp/F 4/Rect[%d 60 %d 80]", left, left + 20) + std::string(entries) +
           ">>";
}

/// Two layers, of which the second (6) is off, on two pages: in the contents, in a form that both draw, in a
/// pattern, and in annotations of the first page. Each part has a place of its own. An annotation of the second page
/// shares its appearance with one of the first.
Objects layeredPages(std::string_view secondContents) {
    const std::string box = "/BBox[0 0 100 100]";
    const std::string layers =
        "/Resources<</Properties<</On 5 0 R/Off 6 0 R>>/XObject<</Form 9 0 R>>/Pattern<</Cell 17 0 R>>>>";
    return {"<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R 6 0 R]/D<</OFF[6 0 R]/Order[5 0 R 6 0 R]>>>>>>",
            "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 100 100]" + layers + ">>",
            "<</Type/Page/Parent 2 0 R/Contents 7 0 R/Annots[10 0 R 11 0 R 12 0 R 13 0 R]>>",
            "<</Type/Page/Parent 2 0 R/Contents 8 0 R/Annots[18 0 R]>>",
            "<</Type/OCG/Name(On)>>",
            "<</Type/OCG/Name(Off)>>",
            stream("",
                   "/OC/On BDC 0 0 20 20 re f EMC/OC/Off BDC 20 0 20 20 re f EMC/Form Do"
                   " /Pattern cs/Cell scn 60 0 40 40 re f"),
            stream("", secondContents),
            form("/OC/On BDC 0 30 20 20 re f EMC/OC/Off BDC 20 30 20 20 re f EMC", box + layers),
            annot(0, "/AP<</N 14 0 R>>/OC 5 0 R"),
            annot(20, "/AP<</N 14 0 R>>/OC 6 0 R"),
            annot(40, "/AP<</N<</A 15 0 R>>>>/AS/A"),
            annot(60, "/AP<</N 16 0 R>>"),
            form("0 0 100 100 re f"),
            form("0 0 100 100 re f", box + "/OC 6 0 R"),
            form("/OC/Off BDC 0 0 100 100 re f EMC 0 0 50 50 re f", box + layers),
            stream("/Type/Pattern/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 20 20]/XStep 20/YStep 20" + layers,
                   "/OC/On BDC 0 0 10 10 re f EMC/OC/Off BDC 10 10 10 10 re f EMC"),
            annot(60, "/AP<</N 16 0 R>>/OC 5 0 R")};
}

TEST(FlatteningLayers, KeepsWhatShowsAndRemovesTheRest) {
    const TestDoc doc(layeredPages("/Form Do"));
    const QDOCG off = QDOCGGetFromQabObj(doc.obj(6));
    const Picture before = drawPage(doc);
    const QDOCContext former = QDDocGetOCContext(doc);
    EXPECT_TRUE(QDDocFlattenOC(doc, former));
    EXPECT_FALSE(QDDocHasOC(doc));
    EXPECT_EQ(QDDocGetNumOCGs(doc), 0);
    EXPECT_EQ(lengthOf(get(doc.obj(3), atom::Annots)), 3U);
    EXPECT_FALSE(has(doc.obj(10), atom::OC));
    for (const uint32_t page : {3, 4})
        for (const QUAtom key : {atom::Resources, atom::Annots})
            EXPECT_FALSE(LayerSearch().refersToLayers(get(doc.obj(page), key)));

    // What a host still holds can be asked, and the new context is as good as a copy.
    EXPECT_FALSE(QDOCGGetCurrentState(off, former));
    QDOCContextPushOCMD(QDDocGetOCContext(doc), nullptr);
    QDOCContextPopOCMD(QDDocGetOCContext(doc));
    QDOCContextFree(QDDocGetOCContext(doc));

    EXPECT_EQ(drawPage(doc).differences(before.pixels), 0U);
    const SavedCopy saved(doc);
    const std::string witness = pixelsFrom("pdftoppm -r 72 -l 1 " + saved.path(), before.pixels.size());
    // The other program draws the edges of the pattern's squares a pixel further out. Each has a hundred pixels.
    EXPECT_LE(before.differences(asBytes(witness), 128), 300U);
}

TEST(FlatteningLayers, WithoutAContextShowsEveryGroup) {
    const TestDoc doc(layeredPages(""));
    const PagePtr page = doc.page();
    EXPECT_TRUE(QDPageFlattenOC(page.get(), nullptr));
    EXPECT_EQ(lengthOf(get(doc.obj(3), atom::Annots)), 4U);
    EXPECT_EQ(QDPageGetOCGs(page.get()), nullptr);
    EXPECT_TRUE(QDDocHasOC(doc));
}

TEST(FlatteningLayers, KeepsTheGroupsWhenAPageCannotBeRead) {
    const TestDoc doc(layeredPages("/OC/Off BDC 0 0 9 9 re f EMC (unfinished"));
    EXPECT_FALSE(QDDocFlattenOC(doc, nullptr));
    EXPECT_TRUE(QDDocHasOC(doc));
    EXPECT_FALSE(QDDocFlattenOC(nullptr, nullptr));
}

}  // namespace
}  // namespace nimbrel::test
