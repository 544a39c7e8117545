/*
 * Saves small documents linearized and looks at the results from several sides: pdfinfo and qpdf
 * read the file, the library's own reader fetches the hint tables from it, and the document that
 * is still open is asked for its objects. The last view matters because a save onto the document's
 * own file also changes the open document, which takes over the new object numbers and part of the
 * merging. What a test compares with must therefore be read before the save.
 */
#include <nimbrel/selections.h>

#include "document/hint_tables.h"
#include "objects/read/remote.h"
#include "save_fixture.h"

namespace nimbrel::test {
namespace {

constexpr uint16_t linearized = QDSaveFull | QDSaveLinearized;
constexpr uint32_t bothLayouts[] = {QDSaveOptionClassicTables, QDSaveOptionObjectStreams};

/// The second page gets more annotations than one object stream holds.
Objects crowdedDocument() {
    Objects objects = richDocument();
    std::string annots;
    for (int i = 0; i < 130; ++i) {
        objects.push_back("<</Subtype/Link/Rect[0 0 1 1]/Border[0 0 0]/Dest[5 0 R/Fit]>>");
        annots += formatted(" %zu 0 R", objects.size());
    }
    // Index 3 is object 4, the second page. The 6 is the length of "19 0 R", so the new references
    // land right behind the annotation that is already there, which makes 131 in all.
    objects[3].insert(objects[3].find("19 0 R") + 6, annots);
    return objects;
}

TEST(LinearizedSave, LosesNothingThatTheWalksPassOver) {
    for (const uint32_t layout : bothLayouts) {
        const TestDoc doc(crowdedDocument());
        const std::string seenBefore = asOthersSee(doc.file().path());
        save(doc, "", linearized, layout);
        EXPECT_TRUE(passesCheck(doc.file().path()));
        EXPECT_EQ(asOthersSee(doc.file().path()), seenBefore);
        EXPECT_EQ(run("pdfinfo " + doc.file().path() + " | grep -c 'Optimized: *yes'").output, "1\n");

        const QabObj catalog = catalogOf(doc);
        const QabObj thread = at(get(catalog, atom::Threads), 0);
        EXPECT_EQ(getString(get(thread, atom::I), atom::Title), "Article");
        EXPECT_EQ(QDPageNumFromQabObj(get(get(thread, atom::F), atom::P)), 1);
        EXPECT_EQ(getString(at(get(get(catalog, "PageLabels"_atom), atom::Nums), 1), atom::P), "label");
        EXPECT_EQ(QDPageNumFromQabObj(at(get(get(get(catalog, atom::Outlines), atom::First), atom::Dest), 0)), 2);
        EXPECT_TRUE(has(catalog, atom::OpenAction));
        EXPECT_EQ(lengthOf(get(doc.page(1)->object, atom::Annots)), 131u);
    }
}

TEST(LinearizedSave, HintsNameTheBytesOfWhatTheyDescribe) {
    for (const uint32_t layout : bothLayouts) {
        Objects objects = crowdedDocument();
        // A font that only the later pages share.
        objects.push_back("<</Type/Font/Subtype/Type1/BaseFont/Courier>>");
        // Indexes 3 and 4 are the second and the third page. The first page must not use this
        // font, or it would belong to the first page's objects and no longer to the shared group
        // that is taken from the back of the list below.
        for (const int page : {3, 4})
            objects[page].insert(objects[page].find("/F 9"), formatted("/G %zu 0 R", objects.size()));
        objects.push_back("<</start[3 0 R/Fit]>>");
        objects[0].insert(objects[0].find("/Outlines"), formatted("/Dests %zu 0 R", objects.size()));
        objects.push_back("<</T(hidden)/FT/Tx>>");
        objects[0].insert(objects[0].find("19 0 R"), formatted("%zu 0 R ", objects.size()));
        const TestDoc doc(objects);
        save(doc, "", linearized, layout);
        const std::string saved = readFile(doc.file().path());

        const FilePtr file = openFile(nullptr, doc.file().pathName(), fileMode::Read);
        const ObjectsPtr remote(QabDocOpenRemote(file.get(), {sizeof(QabDocOpenParams)}));
        const QDHintTables hints = readHintTables(remote.get());
        ASSERT_EQ(hints.pages.size(), 3u);
        ASSERT_EQ(hints.thumbnails.size(), 1u);
        EXPECT_EQ(hints.thumbnails[0].page, 2u);
        // The hints come from the file and the number from the open document, so this holds only
        // if the open document has taken over the numbers that the save gave out.
        EXPECT_EQ(hints.pages[2].firstObject, QabObjGetID(doc.page(2)->object));
        EXPECT_EQ(hints.pages[1].offset, linearizationOf(remote.get()).firstPageEnd);
        for (const ObjectGroup& group :
             {hints.pages[0], hints.pages[1], hints.pages[2], hints.shared.back(), hints.thumbnails[0].group,
              hints.outlines.value(), hints.form.value(), hints.destinations.value()}) {
            // A group has to cover whole objects. Checking both ends of the bytes catches an
            // offset or a length that is off by a single byte, and the number at the start shows
            // that it is the right object.
            const std::string bytes = saved.substr(group.offset, group.length);
            EXPECT_TRUE(bytes.starts_with(formatted("%u 0 obj\r", group.firstObject))) << layout << bytes;
            EXPECT_TRUE(bytes.ends_with("endobj\r")) << layout << bytes;
        }
    }
}

TEST(LinearizedSave, HintsTellWhatPagesShareFromWhatOneRepeats) {
    const std::string drawsImage = "/Resources<</XObject<</I 8 0 R>>>>";
    // In the first pair one page names stream 6 twice, which is repetition and not sharing. In the
    // second, both pages use stream 6. In the third the contents differ, but both pages draw image
    // 8 and thereby need its mask, object 9.
    const std::pair<std::string, std::string> laterPages[] = {
        {"/Contents[6 0 R 6 0 R]", "/Contents 7 0 R"},
        {"/Contents 6 0 R", "/Contents 6 0 R"},
        {"/Contents 6 0 R" + drawsImage, "/Contents 7 0 R" + drawsImage}};
    for (const uint32_t layout : bothLayouts) {
        for (const auto& [second, third] : laterPages) {
            const auto page = [](std::string_view entries) {
                return "<</Type/Page/Parent 2 0 R" + std::string(entries) + ">>";
            };
            const TestDoc doc({"<</Type/Catalog/Pages 2 0 R>>",
                               "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 9 9]/Resources<<>>>>",
                               page(""), page(second), page(third), stream("", "/I Do"), stream("", "q/I Do Q"),
                               stream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray"
                                      "/SMask 9 0 R",
                                      "a"),
                               image("zz")});
            save(doc, "", linearized, layout);
            // qpdf checks the hint tables along with the rest and exits with 3 even for mere
            // warnings, so a status of 0 means that it had nothing to object to.
            const CommandResult checked = run("qpdf --check " + doc.file().path() + " 2>&1");
            EXPECT_EQ(checked.status, 0) << checked.output;
        }
    }
}

TEST(LinearizedSave, CopesWithOddDocuments) {
    const std::string longId = "/Root 1 0 R/ID[(" + std::string(900, 'x') + ")()]";
    Objects pageTwice = onePage("");
    pageTwice[1] = "<</Type/Pages/Kids[3 0 R 3 0 R]/Count 2>>";
    for (const uint32_t layout : bothLayouts) {
        for (const auto& [objects, trailer] : {std::pair{onePage(""), longId}, {pageTwice, "/Root 1 0 R"}}) {
            const TestDoc doc(objects, trailer);
            // Only the document that lists object 3 twice has two pages. Its save still succeeds,
            // but the flags it returns lack QDSaveLinearized, and pdfinfo must count both pages.
            const int32_t pages = QDDocGetNumPages(doc);
            // The hints need a page object for each page.
            EXPECT_EQ(save(doc, "", linearized, layout) & QDSaveLinearized, pages == 1 ? QDSaveLinearized : 0);
            EXPECT_EQ(run("pdfinfo " + doc.file().path() + " | sed -n 's/Pages: *//p'").output,
                      formatted("%d\n", pages));
        }
    }
}

TEST(LinearizedSave, KeepsWhatAPageWithoutAParentInherits) {
    // The page has no /Parent, so its size can only be found by coming down the tree from object
    // 2, which lists it among its kids.
    const TestDoc doc(Objects{"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 9 7]>>",
                              "<</Type/Page>>"});
    save(doc, "", linearized);
    EXPECT_EQ(run("pdfinfo " + doc.file().path() + " | grep -c 'size: *9 x 7'").output, "1\n");
}

TEST(LinearizedSave, CutsOnlyBrokenWaysToPages) {
    // A way to a page counts as broken when its destination is absent or empty. A destination
    // given by name stays, and so does an action that leads to no page.
    const struct {
        const char* action;
        bool stays;
    } cases[] = {{"<</S/GoTo/D[3 0 R/Fit]>>", true},
                 {"<</S/GoTo/D(name)>>", true},
                 {"<</S/JavaScript/JS(1)>>", true},
                 {"<</S/GoTo>>", false},
                 {"<</S/GoTo/D[]>>", false}};
    for (const auto& [action, stays] : cases) {
        const TestDoc doc(onePage("", "", {"<</First<</Dest[6 0 R/Fit]>>>>", "<</Type/Page/Deleted true>>"},
                                  "/MediaBox[0 0 9 9]", std::string("/Outlines 5 0 R/OpenAction") + action));
        save(doc, "", linearized);
        EXPECT_EQ(has(catalogOf(doc), atom::OpenAction), stays) << action;
        EXPECT_FALSE(contains(readFile(doc.file().path()), "Deleted"));
    }
}

TEST(LinearizedSave, KeepsSelectionsAndTakesTheFontsFromWordLists) {
    const TestDoc doc(richDocument());
    const QUFixedRect wholePage{0, 100 * QUFixedOne, 100 * QUFixedOne, 0};
    const Owned<QDTextSelect, QDTextSelectDestroy> selection(QDDocCreateTextSelect(doc, 2, &wholePage));
    const QDWordFinder finder = QDDocCreateWordFinder(doc, nullptr, nullptr, nullptr, 0, 0, nullptr);
    QDWord word = nullptr;
    int32_t count = 0;
    QDWordFinderAcquireWordList(finder, 0, &word, nullptr, nullptr, &count);
    // The style must have a font before the first save, or the null expected afterwards would
    // prove nothing. A save takes the font from the word list, while the selection stays on its
    // page.
    const QDStyle style = QDWordGetNthCharStyle(finder, word, 0);
    ASSERT_NE(QDStyleGetFont(style), nullptr);

    for (const uint32_t layout : bothLayouts) {
        save(doc, "", linearized, layout);
        EXPECT_EQ(QDTextSelectGetPage(selection.get()), 2);
        EXPECT_EQ(QDStyleGetFont(style), nullptr);
    }
}

TEST(LinearizedSave, MergesAppearancesOnlyWhenAskedToOptimize) {
    const std::string appearance = stream("/Subtype/Form/BBox[0 0 1 1]", "n");
    for (const bool optimize : {false, true}) {
        const TestDoc doc(onePage("", "", {appearance, appearance},
                                  "/MediaBox[0 0 9 9]/Annots[<</Subtype/Ink/AP<</N 5 0 R/D 6 0 R>>>>]"));
        save(doc, "", linearized | (optimize ? QDSaveOptimize : 0));
        const QabObj appearances = get(at(get(doc.page()->object, atom::Annots), 0), atom::AP);
        EXPECT_EQ(bool(QabObjEqual(get(appearances, atom::N), get(appearances, atom::D))), optimize);
    }
}

TEST(LinearizedSave, MergesEqualResourcesOnly) {
    const auto form = [](std::string_view entries) {
        return stream("/Subtype/Form/BBox[0 0 1 1]" + std::string(entries), "n");
    };
    const std::string layer = "<</Type/OCG/Name(same)>>";
    // The extra objects start at number 5, so A is 5, B is 6, and what they refer to is 7 and 8.
    // Equal layers stay apart, as each can be switched on its own. Forms that refer to themselves
    // are equal if nothing else differs; the next pair differs only behind such a reference, in
    // [1] and [2]. Fonts may differ in /Name and in the order of their keys, while their widths
    // are compared by value.
    const struct {
        const char* category;
        Objects objects;
        bool merged;
    } cases[] = {
        {"XObject", {image("ab"), image("ab")}, true},
        {"XObject", {image("ab"), image("ac")}, false},
        {"XObject", {form("/OC 7 0 R"), form("/OC 7 0 R"), layer}, true},
        {"XObject", {form("/OC 7 0 R"), form("/OC 8 0 R"), layer, layer}, false},
        {"XObject", {form("/X[5 0 R 5 0 R 5 0 R]"), form("/X[6 0 R 6 0 R 6 0 R]")}, true},
        {"XObject", {form("/X[5 0 R 7 0 R]"), form("/X[6 0 R 8 0 R]"), "[1]", "[2]"}, false},
        {"Font", {"<</Name/A/Widths 7 0 R>>", "<</Widths 8 0 R/Name/B>>", "[1 2]", "[1 2]"}, true},
        {"Font", {"<</Widths 7 0 R>>", "<</Widths 8 0 R>>", "[1 2]", "[1 3]"}, false},
    };
    for (const auto& [category, objects, merged] : cases) {
        const TestDoc doc(onePage("/A Do/B Do", formatted("/%s<</A 5 0 R/B 6 0 R>>", category), objects));
        const auto areMerged = [&, key = atomOf(category)](const TestDoc& each) -> bool {
            const QabObj list = get(get(each.page()->object, atom::Resources), key);
            return QabObjEqual(get(list, atom::A), get(list, atom::B));
        };
        const std::string copy = doc.file().folder().file("copy.pdf");
        // The copy has to come first, because it leaves the open document as it was, while the
        // second save merges the fonts there.
        save(doc, copy, linearized | QDSaveCopy);
        EXPECT_EQ(areMerged(TestDoc(readFile(copy), Repair::Refused)), merged) << objects[1];
        // What a host does to one of them later must not show on the other.
        save(doc, "", linearized);
        EXPECT_EQ(areMerged(doc), merged && category == std::string_view("Font")) << objects[1];
    }
}

}  // namespace
}  // namespace nimbrel::test
