// The logical structure and the layers of inserted and replaced pages.
#include <nimbrel/assembly.h>
#include <nimbrel/optional_content.h>
#include <nimbrel/structure_content.h>
#include <nimbrel/trees.h>

#include "common/notification_log.h"
#include "common/picture.h"
#include "common/saved_copy.h"
#include "objects/copy.h"
#include "objects/object_text.h"
#include "support/ascii.h"

namespace nimbrel::test {
namespace {

void insert(QDDoc doc, QDDoc source, int32_t first, int32_t count, uint16_t flags = 0) {
    QDDocInsertPages(doc, QDLastPage, source, first, count, flags, nullptr, nullptr, nullptr, nullptr);
}

std::string structureIn(const std::string& path) {
    // Object numbers change when objects are copied, so they are cut from the lines for
    // annotations. Errors are thrown away, and a failing pdfinfo gives an empty text.
    return run("pdfinfo -struct-text " + path + " 2>/dev/null | sed 's/Object .*/Object/'").output;
}

/// Three pages, each with a paragraph of its own in one section, and a note on the third. The paragraph of the second
/// ends on the third, whose only link has an element too. Object 9 is the root, and 10 the section.
Objects taggedPages(std::string_view name, std::string_view classes = "<</Left<</O/Layout/TextAlign/Start>>>>") {
    Objects objects = numberedPages(3, "/MarkInfo<</Marked 16 0 R>>/StructTreeRoot 9 0 R");
    for (int page = 0; page < 3; ++page) {
        objects[2 + 2 * page] = replaced(objects[2 + 2 * page], ">>",
                                         formatted("/StructParents %d%s>>", page, page == 2 ? "/Annots[15 0 R]" : ""));
        // Each page has two marked pieces, MCID 0 with its name and number and MCID 1 with the
        // word "end". On the first two pages, no element refers to the second piece.
        objects[3 + 2 * page] = stream("", formatted("/P<</MCID 0>>BDC BT/F 9 Tf 9 9 Td(%s %d)Tj ET EMC "
                                                     "/P<</MCID 1>>BDC BT/F 9 Tf 9 30 Td(end)Tj ET EMC",
                                                     std::string(name).c_str(), page + 1));
    }
    // The nodes begin at object 9, behind the eight objects of the catalog, the page tree and the
    // pages. In the parent tree, the index within a list is the MCID: for key 2, MCID 0 leads to
    // the note and MCID 1 to the second paragraph. That paragraph needs an MCR with a Pg for its
    // end, as its own Pg is the second page.
    const Objects nodes = {
        "<</Type/StructTreeRoot/K 10 0 R/ParentTree<</Nums[0[11 0 R]1[12 0 R]2[13 0 R 12 0 R]3 14 0 R]>>"
        "/RoleMap<</Text/P>>/ClassMap" +
            std::string(classes) + ">>",
        "<</S/Sect/P 9 0 R/K[11 0 R 12 0 R 13 0 R 14 0 R]>>",
        "<</S/Text/P 10 0 R/Pg 3 0 R/K 0/C/Left>>",
        "<</S/Text/P 10 0 R/Pg 5 0 R/K[0<</Type/MCR/Pg 7 0 R/MCID 1>>]/C[/Left 0/Other]>>",
        "<</S/Note/P 10 0 R/Pg 7 0 R/K 0/Ref[11 0 R]>>",
        "<</S/Link/P 10 0 R/K<</Type/OBJR/Pg 7 0 R/Obj 15 0 R>>>>",
        "<</Type/Annot/Subtype/Link/Rect[0 0 9 9]/StructParent 3>>",
        "true"};
    objects.insert(objects.end(), nodes.begin(), nodes.end());
    return objects;
}

TEST(MergedStructure, DescribesTheInsertedPagesOnly) {
    const TestDoc doc(numberedPages(1)), source(taggedPages("Page"));
    // This text stands for the whole second paragraph, of which just the end comes with the third
    // page. If it were copied, words of the page left behind would get into the file.
    QabDictPut(source.obj(12), atom::ActualText, source.parse("(Page 2 end)"));
    insert(doc, source, 2, 1);
    insert(doc, source, 0, 1);
    EXPECT_EQ(run("grep -ac 'Page 2' " + SavedCopy(doc).path()).output, "0\n");
    EXPECT_EQ(structureIn(SavedCopy(doc).path()),
              "Sect\n  P (block)\n    \"end\"\n  Note (inline)\n    \"Page 3\"\n  Link (inline)\n    Object\n"
              "Sect\n  P (block):\n     /TextAlign /Start\n    \"Page 1\"\n");

    const DocPtr bare(QDDocCreate());
    insert(bare.get(), source, 0, 1);
    EXPECT_EQ(getBool(get(catalogOf(bare.get()), "MarkInfo"_atom), "Marked"_atom), true);
}

TEST(MergedStructure, FindsElementsThatAHostHasMovedAmongMany) {
    const TestDoc source(taggedPages("Page"));
    const QabObj kids = get(source.obj(10), atom::K);
    for (int i = 0; i < 200; ++i) append(kids, makeIndirectDict(source.objects(), {{atom::S, makeName(atom::P)}}));
    for (int position = 0; position < 2; ++position) {
        const TestDoc doc(numberedPages(1));
        insert(doc, source, 0, 1);
        EXPECT_TRUE(contains(structureIn(SavedCopy(doc).path()), "Page 1"));
        const QabObj paragraph = at(kids, 0);
        // Plain array calls move the paragraph from index 0 to 150 between the two passes. The
        // second pass has to find it there, so a position remembered from the first would fail.
        QabArrayRemoveNth(kids, 0);
        QabArrayInsert(kids, 150, paragraph);
    }
}

TEST(MergedStructure, OfWholeFilesKeepsThePlacesOfBoth) {
    const TestDoc doc(taggedPages("One")), source(taggedPages("Two", "<</Left<</O/Layout/TextAlign/End>>>>"));
    const std::string first = structureIn(doc.file().path());
    // If pdfinfo gave nothing, the comparison at the end could hold for empty texts, so the text
    // is checked first.
    EXPECT_NE(first.find("One 2"), first.npos);
    insert(doc, source, 0, QDAllPages, QDInsertAll);
    // The expected second half is the first with names and alignment exchanged. Both files call
    // their class Left but mean Start and End, so sharing one class would show the wrong alignment
    // in one of the halves.
    std::string second = replaced(first, "/Start", "/End");
    for (const char* number : {"1", "2", "3"})
        second = replaced(second, std::string("One ") + number, std::string("Two ") + number);
    EXPECT_EQ(structureIn(SavedCopy(doc).path()), first + second);
}

TEST(MergedStructure, FindsTheContentOfForms) {
    Objects objects = numberedPages(1, "/StructTreeRoot 5 0 R");
    objects[2].insert(2, "/Resources<</XObject<</F 7 0 R>>>>");
    objects.push_back("<</Type/StructTreeRoot/K 6 0 R/ParentTree<</Nums[0[6 0 R]]>>>>");
    objects.push_back("<</S/P/P 5 0 R/ID(p)/K<</Type/MCR/Pg 3 0 R/Stm 7 0 R/MCID 0>>>>");
    objects.push_back(stream("/Type/XObject/Subtype/Form/BBox[0 0 9 9]/StructParents 0", "/P<</MCID 0>>BDC EMC"));
    const TestDoc doc(taggedPages("Page")), source(objects);
    insert(doc, source, 0, 1);
    // The page lands on 3, behind three tagged pages. Key 0 belongs to the first of them, so the
    // form needs a new key; with the old one, the lookup would give that page's paragraph, which
    // has no Stm.
    const QabObj form = get(get(get(QDDocGetPageObjByNum(doc, 3), atom::Resources), atom::XObject), atom::F);
    QDSElement parent;
    ASSERT_TRUE(QDSMCIDGetParent(0, form, &parent));
    EXPECT_TRUE(QabObjEqual(get(get(parent, atom::K), "Stm"_atom), form));
    EXPECT_FALSE(has(parent, atom::ID));
}

TEST(MergedStructure, GetsKeysAndClassesOfItsOwn) {
    // The tree claims that key 2 is next although 7 is in use, so new keys have to start at 8. Its
    // root stands directly in the catalog, and its class Left differs from the one in the source.
    Objects objects =
        numberedPages(1,
                      "/StructTreeRoot<</Type/StructTreeRoot/ParentTreeNextKey 2/ParentTree<</Nums[7 5 0 R]>>"
                      "/ClassMap<</Left<</O/Layout/TextAlign/End>>>>>>");
    Objects sourceObjects = taggedPages("Page", "<</Left<</O/Layout/TextAlign/Start/Font 17 0 R>>>>");
    sourceObjects.push_back("<</FontFile " + std::to_string(sourceObjects.size() + 2) + " 0 R>>");
    sourceObjects.push_back(stream("", "program"));
    const TestDoc doc(objects), source(sourceObjects);
    const std::vector<int32_t> twice = {0, 2, 0};
    QDDocInsertPagesExt2(doc, QDLastPage, source, twice.data(), 3, false, nullptr, nullptr, nullptr, nullptr);
    insert(doc, source, 0, 1);

    const QabObj root = get(doc.obj(1), atom::StructTreeRoot);
    const QabObj pages[] = {QDDocGetPageObjByNum(doc, 1), QDDocGetPageObjByNum(doc, 2), QDDocGetPageObjByNum(doc, 3),
                            QDDocGetPageObjByNum(doc, 4)};
    // The first page gets 8, the second 9 and the link on it 10. Page 3 repeats a source page
    // within the same call, whose elements already describe page 1, so it gets no key. The later
    // call brings that source page anew with key 11, which makes 12 the next.
    EXPECT_EQ(getInt(pages[0], atom::StructParents), 8);
    EXPECT_EQ(getInt(pages[1], atom::StructParents), 9);
    EXPECT_FALSE(has(pages[2], atom::StructParents));
    EXPECT_EQ(getInt(at(get(pages[1], atom::Annots), 0), atom::StructParent), 10);
    EXPECT_EQ(getInt(pages[3], atom::StructParents), 11);
    EXPECT_EQ(getInt(root, atom::ParentTreeNextKey), 12);

    QabObj parents = nullObj;
    QDNumTreeGet(get(root, atom::ParentTree), 9, &parents);
    ASSERT_EQ(lengthOf(parents), 2U);
    EXPECT_EQ(getName(at(parents, 0), atom::S), atomOf("Note"));
    // Left is taken with other attributes, so the class arrives as Left+1 and the references to it
    // follow. The revision number 0 stays, as does Other, which no class map defines.
    EXPECT_EQ(textOf(get(at(parents, 1), atom::C)), "[/Left+1 0/Other]");
    // The second call uses Left+1 again instead of adding a third class.
    EXPECT_EQ(QabDictLength(get(root, atom::ClassMap)), 2);
    QDSElement paragraph = nullObj;
    EXPECT_TRUE(QDSMCIDGetParent(0, pages[3], &paragraph));
    EXPECT_EQ(getName(paragraph, atom::C), atomOf("Left+1"));

    // Without a structure tree, the keys would lead to the elements of the destination.
    objects = taggedPages("Page");
    objects[0] = replaced(objects[0], "/StructTreeRoot 9 0 R", "");
    const TestDoc untagged(objects);
    insert(doc, untagged, 2, 1);
    EXPECT_FALSE(has(QDDocGetPageObjByNum(doc, 5), atom::StructParents));

    // Pages may have kept the keys of a structure that the document has lost.
    objects = numberedPages(1);
    // The page has key 0 but no tree behind it. A new tree that began at 0 would tie this page to
    // the elements of the inserted one, hence key 1 below.
    objects[2].insert(2, "/StructParents 0");
    const TestDoc formerlyTagged(objects);
    insert(formerlyTagged, source, 0, 1);
    EXPECT_EQ(getInt(QDDocGetPageObjByNum(formerlyTagged, 1), atom::StructParents), 1);
}

TEST(MergedStructure, OfHostileFilesIsNoLargerThanTheFile) {
    // Each element has the same kids, and each page the same elements.
    constexpr int count = 3000;
    // Object 6 lists 3000 MCIDs and is shared by 3000 elements; object 7 lists these elements and
    // is shared by 3000 keys. Written out for each user, either list would grow to 9 million
    // entries.
    Objects objects = numberedPages(1, "/StructTreeRoot 5 0 R");
    std::string kids, elements, parents, annots;
    for (int i = 0; i < count; ++i) {
        kids += "0 ";
        elements += formatted("%d 0 R ", 8 + i);
        parents += formatted("%d 7 0 R ", i);
        annots += formatted("<</Subtype/Link/StructParent %d>>", i);
    }
    objects[2] = "<</Type/Page/Parent 2 0 R/Annots[" + annots + "]>>";
    objects.push_back("<</Type/StructTreeRoot/K 7 0 R/ParentTree<</Nums[" + parents + "]>>>>");
    objects.push_back("[" + kids + "]");
    objects.push_back("[" + elements + "]");
    objects.insert(objects.end(), count, "<</S/P/P 5 0 R/Pg 3 0 R/K 6 0 R>>");
    const TestDoc source(objects);
    for (const uint16_t flags : {0, int(QDInsertAll)}) {
        const TestDoc doc;
        insert(doc, source, 0, 1, flags);
        // The result may grow in proportion to the file, but not with the square of the count.
        EXPECT_LT(readFile(SavedCopy(doc).path()).size(), 3 * buildPdf(objects).size());
    }
}

/// A page that draws the layers 6 and 7 in its left and right half, under a default configuration with `config`.
Objects layeredPage(std::string_view config) {
    return {"<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R 6 0 R 7 0 R]/D<<" + std::string(config) + ">>>>>>",
            "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 100]>>",
            "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Properties<</L 6 0 R/R 7 0 R>>>>>>",
            stream("", "/OC/L BDC 0 0 50 100 re f EMC/OC/R BDC 50 0 50 100 re f EMC"),
            "<</Type/OCG/Name(Unused)>>",
            "<</Type/OCG/Name(Left)>>",
            "<</Type/OCG/Name(Right)>>"};
}

TEST(DeletedPages, LeaveTheTagsOfPagesWithTheSameKey) {
    Objects objects = taggedPages("Page");
    // Programs without regard for the structure bring pages with the keys of their former document.
    objects[1] = replaced(objects[1], "/Kids[", "/Kids[17 0 R ");
    objects.push_back("<</Type/Page/Parent 2 0 R/StructParents 0>>");
    const TestDoc doc(objects);
    // The first call deletes object 17, and the entry for key 0 must survive because object 3 uses
    // it too. The second deletes object 3, and with no page left for the key, the entry goes.
    QDDocDeletePages(doc, 0, 0, nullptr, nullptr);
    QDSElement paragraph = nullObj;
    EXPECT_TRUE(QDSMCIDGetParent(0, doc.obj(3), &paragraph));
    QDDocDeletePages(doc, 0, 0, nullptr, nullptr);
    EXPECT_FALSE(QDNumTreeGet(get(doc.obj(9), atom::ParentTree), 0, nullptr));
}

TEST(MergedLayers, StayHiddenUnderAnyBaseState) {
    // Each configuration shows layer 6 and hides layer 7, but from another base state. The loops
    // try all nine pairs, since a layer's state has to be restated when the two base states
    // differ.
    const char* configs[] = {"/OFF[7 0 R]", "/BaseState/OFF/ON[6 0 R]", "/BaseState/Unchanged/OFF[7 0 R]"};
    for (const char* own : configs) {
        for (const char* other : configs) {
            const TestDoc doc(layeredPage(own)), source(layeredPage(other));
            const Picture expected = drawPage(doc);
            // The right half must be white before the merge, or the comparisons below would not
            // show that a hidden layer stays hidden.
            ASSERT_EQ(expected.at(75, 50), white);
            insert(doc, source, 0, 1);
            // The document has three layers, and the page brings the two it draws; the source's
            // layer 5 stays behind.
            EXPECT_EQ(QDDocGetNumOCGs(doc), 5);
            const PagePtr inserted = doc.page(1);
            Picture ours(inserted.get());
            ours.draw(inserted.get());
            const std::string witness =
                pixelsFrom("pdftoppm -r 72 -f 2 " + SavedCopy(doc).path(), expected.pixels.size());
            EXPECT_EQ(expected.differences(ours.pixels), 0U) << own << other;
            EXPECT_EQ(expected.differences(asBytes(witness), 128), 0U) << own << other;
        }
    }
}

TEST(MergedLayers, BringTheirOrderAndUsage) {
    const std::string usage =
        "/AS[<</Event/View/Category[/Zoom]/OCGs[5 0 R 6 0 R]>><</Event/Print/Category[/Print]/OCGs[5 0 R]>>]";
    const TestDoc doc(layeredPage("/Order[5 0 R]" + usage));
    // Layers 6 and 7 come with the page. Layer 5 drops out of the source's order, the group keeps
    // its label and nesting, and the last list, which holds just layer 5, disappears.
    const TestDoc source(layeredPage("/Order[5 0 R[(Group)5 0 R 6 0 R[7 0 R]][5 0 R]]" + usage));
    insert(doc, source, 0, 1);
    const QabObj config = get(get(doc.obj(1), "OCProperties"_atom), atom::D);
    const QabObj added = at(get(config, "Order"_atom), 1);
    EXPECT_EQ(lengthOf(get(config, "Order"_atom)), 2U);
    EXPECT_EQ(asString(at(added, 0)), "Group");
    EXPECT_EQ(getString(at(added, 1), atom::Name), "Left");
    EXPECT_EQ(getString(at(at(added, 2), 0), atom::Name), "Right");
    // Two entries are the document's own. The source's View entry comes with layer 6 alone, and
    // its Print entry, which names just layer 5, does not come.
    EXPECT_EQ(lengthOf(get(config, atom::AS)), 3U);
    EXPECT_EQ(lengthOf(get(at(get(config, atom::AS), 2), atom::OCGs)), 1U);
}

void replace(QDDoc doc, int32_t first, QDDoc source, int32_t sourceFirst, int32_t count, QDCancelProc cancel = nullptr,
             void* cancelData = nullptr) {
    QDDocReplacePages(doc, first, source, sourceFirst, count, 0, nullptr, nullptr, cancel, cancelData);
}

std::string textOfPages(QDDoc doc) {
    return run("pdftotext " + SavedCopy(doc).path() + " - | tr -s '\\n\\f' ' '").output;
}

TEST(ReplacedPages, StayTheSamePagesWithOtherContents) {
    const TestDoc doc(numberedPages(4)), source(taggedPages("New"));
    const QabObj page = doc.obj(5);
    QabDictPut(page, atom::Annots, doc.parse("[<</Subtype/Link/Rect[0 0 9 9]>>]"));
    QabDictPut(source.obj(3), atom::Rotate, makeInt(90));
    NotificationLog log;
    WATCH(log, PDDocWillReplacePages);
    WATCH(log, PDDocDidReplacePages);
    replace(doc, 1, source, 0, 2);
    EXPECT_EQ(log.take(), "PDDocWillReplacePages 1 2 0 1; PDDocDidReplacePages 1 2 0 1 ok");
    // The page object itself is kept and gets new entries, so references to it from elsewhere stay
    // valid.
    EXPECT_TRUE(QabObjEqual(QDDocGetPageObjByNum(doc, 1), page));
    EXPECT_TRUE(has(page, atom::Annots) && getInt(page, atom::Rotate) == 90);

    // An empty range and one past the end, pages 2 to 4 where 3 is the last, are refused before
    // anything changes, as the text below shows.
    EXPECT_RAISES(error::BadParameter, replace(doc, 0, source, 0, 0));
    EXPECT_RAISES(error::BadParameter, replace(doc, 2, source, 0, 3));
    EXPECT_EQ(textOfPages(doc), "Page 1 end New 1 end New 2 Page 4 ");
}

TEST(ReplacedPages, TakeTheirFormsOutOfTheStructureAndNothingElse) {
    Objects objects = numberedPages(2, "/StructTreeRoot 7 0 R");
    objects[2].insert(2, "/StructParents 1/Resources<</XObject<</F 11 0 R>>>>");
    const Objects nodes = {
        "<</Type/StructTreeRoot/K 8 0 R/ParentTree<</Nums[0[9 0 R]1[10 0 R]2 10 0 R]>>>>",
        "<</S/Sect/P 7 0 R/T(Title)/K[9 0 R 10 0 R]>>",
        "<</S/Figure/P 8 0 R/Alt(Secret)/K<</Type/MCR/Pg 3 0 R/Stm 11 0 R/MCID 0>>>>",
        "<</S/P/P 8 0 R/ActualText(Text)/Pg 3 0 R/K[0<</Type/OBJR/Obj 12 0 R>><</Type/MCR/Stm 11 0 R/MCID 7>>]>>",
        stream("/Type/XObject/Subtype/Form/BBox[0 0 9 9]/StructParents 0", "/P<</MCID 0>>BDC EMC"),
        "<</Type/Annot/Subtype/Link/Rect[0 0 9 9]/StructParent 2>>"};
    objects.insert(objects.end(), nodes.begin(), nodes.end());
    const TestDoc doc(objects), source(numberedPages(1));
    replace(doc, 0, source, 0, 1);
    EXPECT_TRUE(has(doc.obj(8), atom::T));
    // The figure, object 9, described nothing but the form and goes with it. The paragraph loses
    // its mark in the form and keeps the one on the page and the annotation. As the section's last
    // kid, it stands alone without an array.
    EXPECT_EQ(textOf(get(doc.obj(8), atom::K)),
              "<</S/P/P 8 0 R/ActualText(Text)/Pg 3 0 R/K[0<</Type/OBJR/Obj 12 0 R>>]>>");
    // No resource, element or parent tree entry may still refer to the form, or it would stay part
    // of the document.
    EXPECT_FALSE(QabDocMarkReachable(doc.objects())[11]);
}

TEST(ReplacedPages, MayOverlapTheirSource) {
    const TestDoc up(numberedPages(4)), down(numberedPages(4));
    // Copied one by one in rising order, page 1 would be overwritten before it is read for page 2,
    // and all would end as Page 1. Falling order would spoil the next call in the same way, so no
    // fixed order serves both.
    replace(up, 1, up, 0, 3);
    replace(down, 0, down, 1, 3);
    EXPECT_EQ(textOfPages(up), "Page 1 Page 1 Page 2 Page 3 ");
    EXPECT_EQ(textOfPages(down), "Page 2 Page 3 Page 4 Page 4 ");
}

TEST(ReplacedPages, SwapTheirLayersAlsoWhenCancelled) {
    Objects objects = layeredPage("/OFF[7 0 R]/Order[5 0 R 6 0 R 7 0 R]");
    const TestDoc source(objects);
    objects[1] = "<</Type/Pages/Kids[3 0 R 8 0 R]/Count 2/MediaBox[0 0 100 100]>>";
    objects.push_back("<</Type/Page/Parent 2 0 R/Resources<</Properties<</L 5 0 R>>>>>>");
    const TestDoc doc(objects);
    const Picture expected = drawPage(source);
    const auto namesInOrder = [&] {
        std::string names;
        for (const QabObj group : elementsOf(get(get(get(doc.obj(1), "OCProperties"_atom), atom::D), "Order"_atom)))
            names += std::string(getString(group, atom::Name).value_or("")) + " ";
        return names;
    };
    TestDoc two(numberedPages(2));
    int32_t calls = 0;
    // The callback asks to stop from its second call on, so one page is replaced and the other
    // stays. That one uses layer 5, which remains in the order, while 6 and 7 have lost their page
    // and must go despite the cancelling.
    replace(
        doc, 0, two, 0, 2, [](void* data) -> QUBool { return ++*static_cast<int32_t*>(data) > 1; }, &calls);
    EXPECT_EQ(namesInOrder(), "Unused ");
    replace(doc, 0, source, 0, 1);
    // The layers return at the end of the order, and Right must arrive hidden again, or the
    // drawing would differ.
    EXPECT_EQ(namesInOrder(), "Unused Left Right ");
    EXPECT_EQ(drawPage(doc).differences(expected.pixels), 0U);
}

}  // namespace
}  // namespace nimbrel::test
