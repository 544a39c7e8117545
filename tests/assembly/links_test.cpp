// Bookmarks and named destinations of inserted pages.
#include <nimbrel/actions.h>
#include <nimbrel/assembly.h>
#include <nimbrel/bookmarks.h>
#include <nimbrel/optional_content.h>
#include <nimbrel/trees.h>

#include "common/saved_copy.h"
#include "document/trees/sorted_tree.h"
#include "objects/object_text.h"

namespace nimbrel::test {
namespace {

void insert(QDDoc doc, int32_t after, QDDoc source, uint16_t flags, int32_t first = 0, int32_t count = QDAllPages) {
    QDDocInsertPages(doc, after, source, first, count, flags, nullptr, nullptr, nullptr, nullptr);
}

/// The number of the page that a link or a bookmark opens, from 0; -1 for none.
int32_t targetOf(QDDoc doc, QabObj link) {
    // A Dest entry wins over the D of an action. Either may hold a name instead of an array, so it
    // is resolved in the document first.
    const QabObj place = isNull(get(link, atom::Dest)) ? get(get(link, atom::A), atom::D) : get(link, atom::Dest);
    const QabObj page = at(QDViewDestResolve(place, doc), 0);
    // A destination may give its page by number instead of by reference. The number is returned as
    // it stands, so a test sees whether the insertion moved it.
    return isInteger(page) ? *asInt(page) : QDPageNumFromQabObj(page);
}

/// Bookmarks as "Title>page", with those below in brackets.
std::string outlineOf(QDDoc doc, QDBookmark parent) {
    std::string text;
    for (QDBookmark item = QDBookmarkGetFirstChild(parent); !isNull(item); item = QDBookmarkGetNext(item)) {
        text += text.empty() ? "" : " ";
        text += std::string(getString(item, atom::Title).value_or("?")) + ">" + std::to_string(targetOf(doc, item));
        if (const std::string below = outlineOf(doc, item); !below.empty()) text += "(" + below + ")";
    }
    return text;
}
std::string outlineOf(QDDoc doc) { return outlineOf(doc, QDDocGetBookmarkRoot(doc)); }

/// Numbered pages with one bookmark for each text, below the root.
Objects withBookmarks(int pageCount, const std::vector<std::string>& items) {
    // Page n takes objects 1 + 2n and 2 + 2n, so behind three pages the root is object 9 and its
    // bookmarks are 10 and up.
    const int root = 3 + 2 * pageCount;
    Objects objects = numberedPages(pageCount, formatted("/Outlines %d 0 R", root));
    const int last = root + int(items.size());
    objects.push_back(formatted("<</Type/Outlines/First %d 0 R/Last %d 0 R/Count %zu>>", root + 1, last, items.size()));
    for (int number = root + 1; number <= last; ++number)
        objects.push_back(
            formatted("<</Parent %d 0 R", root) + (number > root + 1 ? formatted("/Prev %d 0 R", number - 1) : "") +
            (number < last ? formatted("/Next %d 0 R", number + 1) : "") + items[number - root - 1] + ">>");
    return objects;
}

TEST(InsertedBookmarks, GoBelowTheFileOrToTheTopLevel) {
    const Objects sourceObjects = withBookmarks(3, {"/Title(A)/Dest[5 0 R/Fit]", "/Title(B)/A<</S/GoTo/D[2/Fit]>>"});
    const Objects targetObjects = withBookmarks(2, {"/Title(X)/Dest[1/Fit]"});
    // Three pages join two. Behind page 0 they become 1 to 3, so X moves from 1 to 4 although it
    // holds a number, and A and B land on 2 and 3. Behind page 1, X stays. Unless the bookmarks
    // are merged, one for the file goes above them and opens the first inserted page.
    const std::tuple<uint16_t, int32_t, std::string> cases[] = {
        {0, 0, "X>4"},
        {QDInsertBookmarks, 0, "X>4 test.pdf>1(A>2 B>3)"},
        {QDInsertBookmarks | QDInsertNameBookmark, 1, "X>1 test>2(A>3 B>4)"},
        {QDInsertBookmarks | QDInsertMergeBookmarks, QDBeforeFirstPage, "X>4 A>1 B>2"},
    };
    for (const auto& [flags, after, outline] : cases) {
        const TestDoc source(sourceObjects), doc(targetObjects);
        insert(doc, after, source, flags);
        EXPECT_EQ(outlineOf(doc), outline);
        EXPECT_TRUE(passesQpdfCheck(SavedCopy(doc).path()));
    }
}

TEST(InsertedBookmarks, MayBeTheFirstOfTheDocument) {
    const TestDoc plain(numberedPages(2)), source(withBookmarks(2, {"/Title(A)/Dest[5 0 R/Fit]"}));
    const TestDoc doc(numberedPages(1));
    insert(doc, 0, plain, QDInsertBookmarks);
    EXPECT_EQ(outlineOf(doc), "");
    insert(doc, 0, plain, QDInsertBookmarks | QDInsertNameBookmark);
    EXPECT_EQ(outlineOf(doc), "test>1");
    const QabObj place = get(get(get(QDDocGetBookmarkRoot(doc), atom::First), atom::A), atom::D);
    EXPECT_EQ(textOf(at(place, 1)) + textOf(at(place, 2)), "/FitH100");

    const TestDoc other(numberedPages(1));
    insert(other, 0, source, QDInsertBookmarks | QDInsertMergeBookmarks);
    EXPECT_EQ(outlineOf(other), "A>2");
}

TEST(InsertedBookmarks, MayHaveTheirRootInTheCatalogItself) {
    Objects objects = withBookmarks(1, {"/Title(A)/Dest[3 0 R/Fit]"});
    // The root, object 5, is copied into the catalog in place of the reference to it, while its
    // bookmark still names object 5 as Parent.
    objects[0] = replaced(objects[0], "5 0 R", objects[4]);
    const TestDoc source(objects), doc(objects);
    insert(doc, 0, source, QDInsertAll);
    QDBookmarkAddNewChild(QDDocGetBookmarkRoot(doc), "B");
    EXPECT_EQ(outlineOf(doc), "A>0 test.pdf>1(A>1) B>-1");
    EXPECT_TRUE(passesQpdfCheck(SavedCopy(doc).path()));
}

TEST(InsertedBookmarks, LeaveOutPagesThatStayBehind) {
    const TestDoc source(withBookmarks(3, {"/Title(A)/Dest[5 0 R/Fit]", "/Title(B)/Dest[7 0 R/Fit]",
                                           "/Title(C)/Dest[1/Fit]", "/Title(D)/Dest[2/Fit]"}));
    const TestDoc doc(numberedPages(1));
    // The second source page comes alone and lands on 1. A and C lead to it, by reference and by
    // number. B and D lead to the third page, so they stay in the outline without a target.
    insert(doc, 0, source, QDInsertBookmarks | QDInsertMergeBookmarks, 1, 1);
    EXPECT_EQ(outlineOf(doc), "A>1 B>-1 C>1 D>-1");
    EXPECT_EQ(run("grep -ac 'Page 3' " + SavedCopy(doc).path()).output, "0\n");
}

TEST(InsertedBookmarks, KeepTheStructureElementsThatCome) {
    Objects objects = withBookmarks(2, {"/Title(A)/Dest[5 0 R/Fit]/SE 9 0 R"});
    objects[0].insert(2, "/StructTreeRoot 10 0 R");
    objects[2].insert(2, "/Annots[<</Subtype/Link/A<</S/GoTo/D[5 0 R/Fit]/SD[9 0 R/Fit]>>>>]");
    objects.push_back("<</S/P/P 10 0 R/Pg 5 0 R/K 0>>");
    objects.push_back("<</Type/StructTreeRoot/K 9 0 R>>");
    const TestDoc source(objects);
    for (const int32_t first : {0, 1}) {
        const TestDoc doc(numberedPages(1));
        insert(doc, 0, source, QDInsertBookmarks | QDInsertMergeBookmarks, first, 1);
        const QabObj element = get(get(catalogOf(doc), "StructTreeRoot"_atom), atom::K);
        // With first 0, the page of the element stays behind, and the next comparison holds
        // because both sides are null. With first 1, the bookmark and the tree must lead to the
        // same element.
        EXPECT_EQ(isDict(element), first == 1);
        EXPECT_TRUE(QabObjEqual(get(get(QDDocGetBookmarkRoot(doc), atom::First), "SE"_atom), element));
    }
    const TestDoc doc(numberedPages(1));
    insert(doc, 0, source, QDInsertAll);
    const QabObj action = get(at(get(QDDocGetPageObjByNum(doc, 1), atom::Annots), 0), atom::A);
    EXPECT_TRUE(QabObjEqual(at(get(action, "SD"_atom), 0), get(get(catalogOf(doc), "StructTreeRoot"_atom), atom::K)));
}

/// A page whose links go to these names, and the name tree.
Objects withNames(const std::string& links, const std::string& names) {
    Objects objects = numberedPages(2, "/Names<</Dests 7 0 R>>/Dests<</Old[5 0 R/Fit]>>");
    objects[2].insert(2, "/Annots[" + links + "]");
    objects.push_back("<</Names[" + names + "]>>");
    return objects;
}

std::string namesOf(QDDoc doc, QUAtom tree) {
    std::string names;
    // Returning true lets the enumeration go on to the next key.
    NameTree(QDDocGetNameTree(doc, tree)).enumerate([&](QabObj key, QabObj) {
        names += std::string(*asString(key)) + " ";
        return true;
    });
    return names;
}

TEST(NamedDestinations, ReachTheirOwnPagesAfterAClash) {
    const std::string link = "<</Subtype/Link/Dest(x)>><</Subtype/Link/A<</S/GoTo/D(b)>>>><</Subtype/Link/Dest/Old>>";
    // Both sides have an x, so the one that comes needs a new name. The document has x.001 and the
    // source x.002, which leaves x.003. The b has no rival and keeps its name.
    const TestDoc source(withNames(link, "(b)[3 0 R/Fit](x)<</D[5 0 R/Fit]>>(x.002)[3 0 R/Fit]"));
    const TestDoc doc(withNames(link, "(a)[3 0 R/Fit](x)[5 0 R/Fit](x.001)[3 0 R/Fit]"));
    insert(doc, QDLastPage, source, QDInsertAll);
    EXPECT_EQ(namesOf(doc, atom::Dests), "a b x x.001 x.002 x.003 ");
    insert(doc, QDLastPage, source, QDInsertAll);

    // Each insertion adds two pages, and targets count from the first page of each pair, so 1 0 1
    // means that the links stay within their own copy. The document had no b, so its link finds
    // the one that came first, on page 2.
    for (const int first : {0, 2, 4}) {
        std::string targets;
        for (const QabObj annot : elementsOf(get(QDDocGetPageObjByNum(doc, first), atom::Annots)))
            targets += std::to_string(targetOf(doc, annot) - first) + " ";
        EXPECT_EQ(targets, first == 0 ? "1 2 1 " : "1 0 1 ");
    }
}

TEST(NamedDestinations, MayStandInANodeAndItsKidsAndHaveNamesAsKeys) {
    Objects target = withNames("", "");
    // This node has names of its own as well as a kid, and its c sorts behind the kid's a. The
    // source has a name object as a key, which must arrive as a string, and a null key, which must
    // not arrive.
    target.back() = "<</Names[(c)[3 0 R/Fit]]/Kids[<</Names[(a)[3 0 R/Fit]]>>]>>";
    const TestDoc doc(target), source(withNames("", "/b[3 0 R/Fit]null 1"));
    insert(doc, QDLastPage, source, QDInsertAll);
    EXPECT_EQ(namesOf(doc, atom::Dests), "a b c ");
}

TEST(InsertedBookmarks, MayShareANumberedPlaceWithANamedDestination) {
    // The bookmark and the name x share one array, object 9. Its page number has to move from 1 to
    // 2 just once; moving it again for the second user would give 3.
    Objects objects = withBookmarks(2, {"/Title(A)/Dest 9 0 R"});
    objects[0].insert(2, "/Names<</Dests<</Names[(x)9 0 R]>>>>");
    objects.push_back("[1/Fit]");
    const TestDoc source(objects), doc(numberedPages(1));
    insert(doc, QDLastPage, source, QDInsertAll | QDInsertMergeBookmarks);
    EXPECT_EQ(outlineOf(doc), "A>2");
}

TEST(InsertedBookmarks, BringTheLayersThatTheySwitch) {
    // The layer, object 7, is named by the bookmark's action, so it has to come along although the
    // test gives no page a reference to it.
    Objects objects = withBookmarks(1, {"/Title(A)/A<</S/SetOCGState/State[/Toggle 7 0 R]>>"});
    objects[0].insert(2, "/OCProperties<</OCGs[7 0 R]/D<<>>>>");
    objects.push_back("<</Type/OCG/Name(Layer)>>");
    const TestDoc source(objects), doc(numberedPages(1));
    insert(doc, QDLastPage, source, QDInsertBookmarks);
    EXPECT_EQ(QDDocGetNumOCGs(doc), 1);
}

TEST(InsertedLinks, MayNameTheirPagesByNumber) {
    const std::string links =
        "<</Subtype/Link/Dest[1/Fit]>><</Subtype/Link/A<</S/GoTo/D[1/Fit]>>>><</Subtype/Link/Dest(x)>>";
    const TestDoc source(withNames(links, "(x)[1/Fit]"));
    // The links mean the second source page, index 1, which lands on 2. Their numbers have to move
    // even with flags 0, when no names are asked for.
    for (const uint16_t flags : {uint16_t(0), uint16_t(QDInsertAll)}) {
        const TestDoc doc(numberedPages(1));
        insert(doc, QDLastPage, source, flags);
        for (const QabObj link : elementsOf(get(QDDocGetPageObjByNum(doc, 1), atom::Annots)))
            EXPECT_EQ(targetOf(doc, link), 2);
    }
}

TEST(NamedDestinations, AreResolvedWhenOnlySomePagesCome) {
    const TestDoc source(
        withNames("<</Subtype/Link/Dest(here)>><</Subtype/Link/Dest(there)>><</Subtype/Link/Dest<FEFF00680065>>>"
                  "<</Subtype/Link/Dest(own)>>",
                  "(he)[3 0 R/Fit](here)[3 0 R/Fit](there)[5 0 R/Fit]"));
    // The first source page comes alone, as page 2. The link to "here" must reach it and not the
    // document's own "here" on page 1. The page of "there" stays behind, so that link loses its
    // Dest. The third link writes its name in hex and still finds its page. The source has no
    // "own", so the last link finds the document's.
    const TestDoc doc(withNames("", "(here)[5 0 R/Fit](own)[5 0 R/Fit]"));
    insert(doc, QDLastPage, source, 0, 0, 1);
    EXPECT_EQ(namesOf(doc, atom::Dests), "here own ");
    const QabObj links = get(QDDocGetPageObjByNum(doc, 2), atom::Annots);
    EXPECT_EQ(targetOf(doc, at(links, 0)), 2);
    EXPECT_FALSE(has(at(links, 1), atom::Dest));
    EXPECT_EQ(targetOf(doc, at(links, 2)), 2);
    EXPECT_EQ(targetOf(doc, at(links, 3)), 1);

    // Some programs take pages out with all names, most of which then lead nowhere.
    const TestDoc extracted(withNames("<</Subtype/Link/Dest(own)>>", "(own)[null/Fit]"));
    // These pages arrive as 3 and 4. Their "own" leads to a null page, so it must neither replace
    // the document's nor take the link away from it.
    insert(doc, QDLastPage, extracted, QDInsertAll);
    EXPECT_EQ(targetOf(doc, at(get(QDDocGetPageObjByNum(doc, 3), atom::Annots), 0)), 1);
}

TEST(NamedDestinations, MakeATreeOfShortLeaves) {
    // Both counts lie one above a limit. 65 names fill a leaf of 64 and begin a second. 8193 is 64
    // times 128 plus 1 and needs 129 leaves, one more than a node of 128 kids holds, so another
    // level appears whose first node has 128 leaves.
    for (const auto& [count, kids, kidsOfFirst] : {std::tuple(65, 2, 0), std::tuple(8193, 2, 128)}) {
        std::string names;
        // Leading zeros make the order of the strings that of the numbers, as a name tree needs.
        for (int i = 0; i < count; ++i) names += formatted("(%05d)[3 0 R/Fit]", i);
        const TestDoc source(withNames("", names)), doc(numberedPages(1));
        insert(doc, 0, source, QDInsertAll);
        const QabObj tree = QDDocGetNameTree(doc, atom::Dests);
        EXPECT_EQ(lengthOf(get(tree, atom::Kids)), size_t(kids));
        EXPECT_EQ(lengthOf(get(at(get(tree, atom::Kids), 0), atom::Kids)), size_t(kidsOfFirst));
        const std::string last = formatted("%05d", count - 1);
        EXPECT_EQ(targetOf(doc, doc.parse("<</Dest(" + last + ")>>")), 1);

        // Now names join a tree that has kids. 00000 is taken and gets a suffix. The document has
        // three pages by now, so the new ones are 3 and 4.
        const TestDoc few(withNames("", "(00000)[3 0 R/Fit](zero)[5 0 R/Fit]"));
        insert(doc, QDLastPage, few, QDInsertAll);
        EXPECT_EQ(targetOf(doc, doc.parse("<</Dest(00000.001)>>")), 3);
        EXPECT_EQ(targetOf(doc, doc.parse("<</Dest(zero)>>")), 4);
    }
}

TEST(DocumentScripts, ComeToADocumentWithoutAny) {
    const auto scripted = [](const std::string& name) {
        return onePage("", "", {}, "", "/Names<</JavaScript<</Names[(" + name + ")<</S/JavaScript/JS(1)>>]>>>>");
    };
    const TestDoc source(scripted("source")), bare(numberedPages(1)), own(scripted("own"));
    // Both calls have flags 0: scripts come without being asked for, but a document that has a
    // script keeps its own and gets no second.
    insert(bare, 0, source, 0);
    insert(own, 0, source, 0);
    EXPECT_EQ(namesOf(bare, atom::JavaScript), "source ");
    EXPECT_EQ(namesOf(own, atom::JavaScript), "own ");
}

}  // namespace
}  // namespace nimbrel::test
