/*
 * Builds small PDF files from strings and checks how their page trees are counted, searched and
 * edited. Pages are told apart by media box width or by the label they print, so a test can
 * compare the whole order with one list. Some trees are damaged, some are changed by a host
 * through the raw object calls, and others through the page calls that create, move and delete. A
 * few results are saved and read again by external tools. Holding a PagePtr matters, since a held
 * page can make a deletion fail.
 */
#include <numeric>
#include <random>

#include "common/notification_log.h"
#include "common/saved_copy.h"
#include "support/atoms.h"

namespace nimbrel::test {
namespace {

// Objects are numbered from 1 in list order. The catalog is object 1 and the tree's root object 2,
// so the third string of a list is what 3 0 R names.
constexpr char catalog[] = "<</Type/Catalog/Pages 2 0 R>>";
constexpr QUFixedRect smallBox = {0, 100 * QUFixedOne, 100 * QUFixedOne, 0};

std::string pageOfWidth(int width) { return formatted("<</Type/Page/MediaBox[0 0 %d 50]>>", width); }

/// The width of every page; a placeholder has 100 and a blank page 612.
std::vector<int> widthsOf(QDDoc doc) {
    std::vector<int> widths;
    for (int32_t i = 0; i < QDDocGetNumPages(doc); ++i)
        widths.push_back(geometryOf(acquirePage(doc, i).get()).mediaBox.right / QUFixedOne);
    return widths;
}

TEST(PageTree, DamagedTreesOpenWithThePagesTheyHaveAndStayUnchanged) {
    // A /Count above what the kids can back is ignored: 5 or 2147483647 over two pages gives two.
    // One that fits decides about gaps: 9 0 R names no object, yet with /Count 3 it holds a place
    // between pages 1 and 2, while with /Count 2 the two real pages are enough and it vanishes.
    // The last two rows loop, through /Kids back to the root and through /Parent, and must still
    // end; the final page finds no media box on its way and gets 612.
    const std::string one = pageOfWidth(1), two = pageOfWidth(2);
    const std::pair<Objects, std::vector<int>> cases[] = {
        {{catalog, "<</Kids[3 0 R 4 0 R]/Count 5>>", one, two}, {1, 2}},
        {{catalog, "<</Kids[3 0 R 4 0 R]/Count 2147483647>>", one, two}, {1, 2}},
        {{catalog, one}, {1}},
        {{"<</Pages" + one + ">>"}, {1}},
        {{catalog, "<</Kids[3 0 R 9 0 R 4 0 R]/Count 3>>", one, two}, {1, 612, 2}},
        {{catalog, "<</Kids[9 0 R 3 0 R 4 0 R -]/Count 2>>", one, two}, {1, 2}},
        {{catalog, "<</Kids[5 0 R 4 0 R]/Count 3>>", one, two, "<</Kids[3 0 R null]/Count 2>>"}, {1, 100, 2}},
        {{catalog, "<</Kids[null 5 0 R]/Count 2>>", one, two, "<</Kids[3 0 R 4 0 R]/Count 2>>"}, {1, 2}},
        {{catalog, "<</Kids[null 5 0 R]/Count 3>>", one, two, "<</Kids[3 0 R 4 0 R]/Count 2>>"}, {612, 1, 2}},
        {{catalog, "<</Kids[3 0 R null 4 0 R]>>", one, two}, {1, 2}},
        {{catalog, "<</Kids[5 0 R 3 0 R 6 0 R]>>", one, two, "<</Kids[]/Count 7>>", "<</Kids[2 0 R 4 0 R]/Count 1>>"},
         {1, 2}},
        {{catalog, "<</Kids[3 0 R]/Count 1/Parent 3 0 R>>", "<</Type/Page/Parent 2 0 R>>"}, {612}}};
    for (const auto& [objects, widths] : cases) {
        SCOPED_TRACE(objects.back());
        const TestDoc doc(objects);
        EXPECT_EQ(widthsOf(doc), widths);
        EXPECT_EQ(QDDocGetFlags(doc) & QDDocFlagChanged, 0u);
    }
}

TEST(PageTree, FollowsWhatAHostDoesToItsNodes) {
    const TestDoc doc({catalog, "<</Kids[3 0 R 4 0 R]/Count 2/Rotate 90>>", pageOfWidth(1), pageOfWidth(2)});
    const PagePtr held = doc.page(0);
    const QabObj kids = get(doc.obj(2), atom::Kids), added = doc.parse(pageOfWidth(3));
    // The host writes into /Kids itself. No page call is made, yet the next question about numbers
    // has to see the change.
    QabArrayInsert(kids, 0, QabObjCopy(added, doc.objects(), /*deep=*/false));
    EXPECT_EQ(QDPageGetNumber(held.get()), 1);
    EXPECT_EQ(widthsOf(doc), (std::vector{3, 1, 2}));
    EXPECT_EQ(QDPageGetRotate(doc.page(0).get()), 90) << "it inherits what its node has";
    // By width the array is now 3, 1, 2, so index 1 is the held page. Its handle stays usable and
    // answers -1 until the page is listed again.
    QabArrayRemoveNth(kids, 1);
    EXPECT_EQ(widthsOf(doc), (std::vector{3, 2}));
    EXPECT_EQ(QDPageGetNumber(held.get()), -1);

    const QabObj node = QabObjCopy(doc.parse("<</Kids[]>>"), doc.objects(), /*deep=*/false);
    append(kids, node);
    EXPECT_EQ(widthsOf(doc), (std::vector{3, 2}));
    append(get(node, atom::Kids), doc.obj(3));
    EXPECT_EQ(widthsOf(doc), (std::vector{3, 2, 1})) << "the node was empty for a while";
    EXPECT_EQ(QDPageGetNumber(held.get()), 2);
    EXPECT_RAISES(error::PagesInUse, QDDocDeletePages(doc, 2, 2, nullptr, nullptr));
    // Without /Kids the dictionary counts as one page instead of a node, so the total stays 3.
    QabDictClear(node);
    EXPECT_EQ(QDDocGetNumPages(doc), 3) << "it has become a page";
    for (int left = 3; left-- > 0;) {
        QabArrayRemoveNth(kids, 0);
        EXPECT_EQ(QDDocGetNumPages(doc), left);
    }
}

TEST(PageTree, ALargeOneIsReadInFullOnceAHostHasChangedIt) {
    const TestDoc doc(numberedPages(600));
    const QabObj added = QabObjCopy(doc.parse("<</Type/Page>>"), doc.objects(), /*deep=*/false);
    QabArrayInsert(get(doc.obj(2), atom::Kids), 0, added);
    EXPECT_EQ(QDDocGetNumPages(doc), 601);
    EXPECT_TRUE(QabObjEqual(get(added, atom::Parent), doc.obj(2)));
}

TEST(PageTree, ALoopIsReported) {
    NotificationLog log;
    // Has to come before the document is made, because the loop is reported while it opens.
    WATCH(log, PDDocStreamWarning);
    const TestDoc doc({catalog, "<</Kids[2 0 R 3 0 R]/Count 2>>", pageOfWidth(1)});
    EXPECT_EQ(log.take(), "PDDocStreamWarning 5");
    EXPECT_EQ(getInt(doc.obj(2), atom::Count), 1);
}

TEST(PageTree, ALookUpEndsWhereADeepCountIsTooLarge) {
    for (const char* deepest : {"<</Kids[6 0 R]/Count 600>>", "<</Kids[6 0 R 5 0 R]/Count 600>>"}) {
        Objects objects = {catalog,
                           "<</Kids[3 0 R]/Count 600>>",
                           "<</Kids[4 0 R]/Count 600>>",
                           "<</Kids[5 0 R]/Count 600>>",
                           deepest,
                           pageOfWidth(1)};
        // With 700 objects in the file a count of 600 is believable and is taken as it stands,
        // although there is one page. The error shows when a look-up reaches the bottom.
        objects.resize(700, "null");
        const TestDoc doc(objects);
        ASSERT_EQ(QDDocGetNumPages(doc), 600);
        // The two ways to ask differ: the object call raises, while acquiring the page gives a
        // placeholder 100 wide.
        EXPECT_RAISES(error::BadRoot, QDDocGetPageObjByNum(doc, 599));
        EXPECT_EQ(geometryOf(doc.page(599).get()).mediaBox.right, 100 * QUFixedOne);
        EXPECT_EQ(QDPageNumFromQabObj(doc.obj(6)), 0);
        EXPECT_EQ(QDPageNumFromQabObj(doc.obj(5)), -1);
    }
}

TEST(PageTree, FreeObjectNumbersDoNotBackACount) {
    Objects objects = {catalog,
                       "<</Kids[3 0 R]/Count 600>>",
                       "<</Kids[4 0 R]/Count 600>>",
                       "<</Kids[5 0 R]/Count 600>>",
                       "<</Kids[6 0 R]/Count 600>>",
                       pageOfWidth(1)};
    // The tree is the first one from the test above, but empty strings fill the list instead of
    // null objects. They do not make 600 believable, so one page is found.
    objects.resize(700);
    EXPECT_EQ(widthsOf(TestDoc(objects)), std::vector{1});
}

TEST(PageTree, ADeepTreeNeedsNoDeepStack) {
    constexpr int levels = 50000;
    Objects objects = {catalog};
    // Turn i writes object i + 2, whose single kid is object i + 3; the last node, object 50001,
    // points at the page. A walk with a stack frame for each level could run out of stack.
    for (int i = 0; i < levels; ++i) objects.push_back(formatted("<</Kids[%d 0 R]>>", i + 3));
    objects.push_back(pageOfWidth(7));
    EXPECT_EQ(widthsOf(TestDoc(objects)), std::vector{7});
}

std::string textOfPages(const std::vector<int>& labels) {
    std::string text;
    for (const int label : labels) text += label > 0 ? formatted("Page %d\n\n\f", label) : "\f";
    return text;
}

TEST(PageTree, RandomEditsKeepTheOrderThatOtherReadersSee) {
    const TestDoc doc(numberedPages(40));
    std::vector<int> labels(40);
    std::iota(labels.begin(), labels.end(), 1);
    std::vector<QabObj> objects;
    for (int i = 0; i < 40; ++i) objects.push_back(doc.page(i)->object);

    std::mt19937 random(7);
    for (int step = 0; step < 400; ++step) {
        // after runs from -1, which puts a page first, to count - 1. The list cannot run empty: of
        // every four steps at most one deletes and at least two insert.
        const int count = int(labels.size()), index = int(random() % count), after = int(random() % (count + 1)) - 1;
        const auto move = [&](auto& list, int to) {
            const auto moved = list[index];
            list.erase(list.begin() + index);
            list.insert(list.begin() + to, moved);
        };
        if (step % 4 == 0) {
            QDDocMovePage(doc, after, index);
            // Taking out a page at or before the target moves the rest down by one. With pages 1 2
            // 3, index 0 and after 1 the result is 2 1 3, so the new index is 1 and not 2.
            move(labels, index <= after ? after : after + 1);
            move(objects, index <= after ? after : after + 1);
        } else if (step % 4 == 1 && labels[index] % 2 == 0) {
            // Only even labels go, the 0 of blank pages among them, so the odd pages from the
            // start are still there when the text is compared.
            QDDocDeletePages(doc, index, index, nullptr, nullptr);
            labels.erase(labels.begin() + index);
            objects.erase(objects.begin() + index);
        } else {
            objects.insert(objects.begin() + after + 1, PagePtr(QDDocCreatePage(doc, after, &smallBox))->object);
            labels.insert(labels.begin() + after + 1, 0);
        }
        const int probe = int(random() % labels.size());
        ASSERT_EQ(QDPageNumFromQabObj(objects[probe]), probe);
        ASSERT_EQ(QDPageGetNumber(doc.page(probe).get()), probe);
        ASSERT_TRUE(QabObjEqual(doc.page(probe)->object, objects[probe]));
    }

    const SavedCopy saved(doc);
    EXPECT_TRUE(passesQpdfCheck(saved.path()));
    EXPECT_EQ(run("pdftotext " + saved.path() + " -").output, textOfPages(labels));
}

TEST(PageTree, AMonitorMayInsertPagesWhileOthersGo) {
    const TestDoc doc(numberedPages(7));
    struct Host {
        QDDoc doc;
        std::vector<int32_t> values;
    } host{doc, {}};
    const QDProgressMonitor monitor{.size = sizeof monitor, .setCurrentValue = [](int32_t value, void* data) {
                                        auto& [doc, values] = *static_cast<Host*>(data);
                                        values.push_back(value);
                                        QDPageRelease(QDDocCreatePage(doc, QDLastPage, &smallBox));
                                    }};
    QDDocDeletePages(doc, 0, 4, &monitor, &host);
    // The monitor is called seven times and appends a blank page each time, behind the range being
    // deleted, so the numbers in it stay valid. That leaves 7 - 5 + 7 = 9 pages.
    EXPECT_EQ(host.values, (std::vector<int32_t>{0, 0, 1, 2, 3, 4, 6}));
    EXPECT_EQ(run("pdftotext " + SavedCopy(doc).path() + " -").output, textOfPages({6, 7, 0, 0, 0, 0, 0, 0, 0}));
    EXPECT_EQ(QDDocGetNumPages(doc), 9);
}

TEST(PageTree, ANewDocumentGrowsSplitsAndEmptiesAgain) {
    const DocPtr doc(QDDocCreate());
    for (int i = 0; i < 16; ++i) QDPageRelease(QDDocCreatePage(doc.get(), QDLastPage, &smallBox));
    const QabObj kids = get(get(catalogOf(doc.get()), atom::Pages), atom::Kids);
    ASSERT_EQ(lengthOf(kids), 2u);
    EXPECT_EQ(getInt(at(kids, 1), atom::Count), 8);
    const QabObj later = get(at(kids, 1), atom::Kids), page = at(later, 0);
    // The page is number 8, the first in the second node. Put last in the same node it becomes 15,
    // without any page call.
    QabArrayRemoveNth(later, 0);
    append(later, page);
    EXPECT_EQ(QDPageNumFromQabObj(page), 15) << "a host may change the new nodes too";

    QDDocDeletePages(doc.get(), 0, QDLastPage, nullptr, nullptr);
    EXPECT_EQ(QDDocGetNumPages(doc.get()), 0);
    EXPECT_EQ(lengthOf(kids), 0u);
    EXPECT_EQ(PagePtr(QDDocCreatePage(doc.get(), QDBeforeFirstPage, &smallBox))->number, 0);
}

TEST(PageTree, EditsAreAnnouncedAndRefusedEditsChangeNothing) {
    const TestDoc doc(numberedPages(4));
    NotificationLog log;
    WATCH(log, PDDocDidMovePages);
    WATCH(log, PDDocDidChangePages);
    const PagePtr held = doc.page(2);

    EXPECT_RAISES(error::PagesInUse, QDDocDeletePages(doc, 1, 2, nullptr, nullptr));
    EXPECT_EQ(log.take(), formatted("PDDocDidChangePages %d 1 2 failed %X", QDPagesDeleted, error::PagesInUse));
    // A backward range and a target beyond the last page, 3, are refused without a notification.
    // Moving page 3 behind page 2 leaves it where it is, so that is neither announced nor counted
    // as a change.
    EXPECT_RAISES(error::BadParameter, QDDocDeletePages(doc, 1, 0, nullptr, nullptr));
    EXPECT_RAISES(error::BadParameter, QDDocMovePage(doc, 4, 0));
    QDDocMovePage(doc, 2, 3);
    EXPECT_EQ(log.take(), "");
    EXPECT_EQ(QDDocGetFlags(doc) & QDDocFlagChanged, 0u);

    QDDocMovePage(doc, QDLastPage, 0);
    EXPECT_EQ(log.take(), formatted("PDDocDidMovePages 2 0 0 ok; PDDocDidChangePages %d 0 3 ok", QDPagesMoved));
    EXPECT_EQ(QDPageGetNumber(held.get()), 1);
}

TEST(PageTree, AMovedPageKeepsItsBoxesAndSharesWhatItInherited) {
    // The pages are objects 5, 4 and 8, in that order. Page 1, object 4, has no box or resources
    // of its own and inherits them from the root through object 3.
    const TestDoc doc({catalog,
                       "<</Type/Pages/Count 3/Kids[5 0 R 3 0 R]/MediaBox[0 0 100 100]"
                       "/Resources<</Font<</F 6 0 R>>/Properties<</L 7 0 R>>>>>>",
                       "<</Type/Pages/Parent 2 0 R/Count 2/Kids[4 0 R 8 0 R]>>", "<</Type/Page/Parent 3 0 R>>",
                       "<</Type/Page/Parent 2 0 R>>", "<</Type/Font>>", "<</Type/OCG>>",
                       "<</Type/Page/Parent 3 0 R>>"});
    const QUFixedRect larger = {0, 200 * QUFixedOne, 200 * QUFixedOne, 0};
    // Top and bottom are exchanged and 999 lies beyond the media box; what is read back is upright
    // and cut to 200.
    const QUFixedRect beyondAndUpsideDown = {0, 0, 999 << 16, 999 << 16};
    QDPageSetMediaBox(doc.page(1).get(), &larger);
    EXPECT_EQ(geometryOf(doc.page(1).get()).cropBox.right, larger.right);
    QDPageSetCropBox(doc.page(1).get(), &beyondAndUpsideDown);
    EXPECT_EQ(geometryOf(doc.page(1).get()).cropBox.right, larger.right);
    EXPECT_EQ(geometryOf(doc.page(1).get()).cropBox.top, larger.top);
    QDDocMovePage(doc, QDBeforeFirstPage, 1);

    const PagePtr moved = doc.page(0);
    const QabObj resources = get(moved->object, atom::Resources);
    EXPECT_EQ(geometryOf(moved.get()).cropBox.right, larger.right);
    // The page now carries the resources in its own dictionary, but with references to the same
    // objects 6 and 7, not copies.
    EXPECT_TRUE(QabObjEqual(get(get(resources, atom::Font), atom::F), doc.obj(6)));
    EXPECT_TRUE(QabObjEqual(get(get(resources, "Properties"_atom), atom::L), doc.obj(7)));
}

TEST(PageTree, DeletingAPageRemovesItsWidgetsAndStructureKeys) {
    const TestDoc doc(
        {"<</Pages 2 0 R/AcroForm<</Fields[5 0 R 6 0 R 7 0 R]>>/StructTreeRoot<</ParentTree<</Nums[0[]1[]2[]]>>>>>>",
         "<</Kids[3 0 R 4 0 R]/Count 2>>", "<</Type/Page/StructParents 0/Annots[8 0 R 10 0 R 12 0 R]>>",
         "<</Type/Page/StructParents 1/Annots[9 0 R 11 0 R]>>", "<</FT/Btn/Opt[(a)(b)]/Kids[8 0 R 9 0 R]>>",
         "<</FT/Ch/Opt[(a)(b)]/Kids[10 0 R 11 0 R]>>", "<</FT/Tx/Kids[12 0 R]>>", "<</Subtype/Widget/Parent 5 0 R>>",
         "<</Subtype/Widget/Parent 5 0 R>>", "<</Subtype/Widget/Parent 6 0 R>>", "<</Subtype/Widget/Parent 6 0 R>>",
         "<</Subtype/Widget/Parent 7 0 R/StructParent 2>>"});
    QDDocDeletePages(doc, 0, 0, nullptr, nullptr);
    // For the button, each /Opt entry belongs to the kid at the same index, so "a" goes with
    // widget 8. For the choice field /Opt lists the choices, and both stay although a widget is
    // gone.
    EXPECT_EQ(asString(at(get(doc.obj(5), atom::Opt), 0)), "b");
    EXPECT_EQ(lengthOf(get(doc.obj(6), atom::Opt)), 2u);
    EXPECT_EQ(lengthOf(get(doc.obj(6), atom::Kids)), 1u);
    EXPECT_EQ(lengthOf(get(get(doc.obj(1), atom::AcroForm), atom::Fields)), 2u);
    const QabObj numbers = get(get(get(doc.obj(1), atom::StructTreeRoot), atom::ParentTree), atom::Nums);
    // Key 0 belonged to the page and key 2 to its widget 12. What remains is key 1 and its value.
    EXPECT_EQ(lengthOf(numbers), 2u);
    EXPECT_EQ(asInt(at(numbers, 0)), 1);
}

TEST(PageTree, APageThatIsListedTwiceGoesOnce) {
    const TestDoc doc({"<</Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>", "<</Kids[3 0 R 5 0 R 3 0 R]/Count 3>>",
                       "<</Type/Page/MediaBox[0 0 7 50]/Annots[4 0 R]>>", "<</Subtype/Widget/T(a)>>", pageOfWidth(2)});
    const QabObj fields = get(get(doc.obj(1), atom::AcroForm), atom::Fields);
    PagePtr last = doc.page(2);
    // Object 3 fills places 0 and 2. One listing goes, and the widget and its field must stay as
    // long as the other still shows them.
    QDDocDeletePages(doc, 0, 0, nullptr, nullptr);
    EXPECT_EQ(widthsOf(doc), (std::vector{2, 7}));
    EXPECT_EQ(QDPageGetNumAnnots(last.get()), 1);
    EXPECT_EQ(lengthOf(fields), 1u);
    QDDocMovePage(doc, QDBeforeFirstPage, 1);
    EXPECT_EQ(QDPageGetNumber(last.get()), 0);
    // A held page could not be deleted. With its last listing gone, the field leaves the form too.
    last.reset();
    QDDocDeletePages(doc, 0, 0, nullptr, nullptr);
    EXPECT_EQ(lengthOf(fields), 0u);
}

}  // namespace
}  // namespace nimbrel::test
