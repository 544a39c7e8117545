/*
 * Builds small documents from lists of object texts, inserts, replaces or deletes pages in them,
 * and reads back the page tree, links, resources or saved bytes. Object numbers hold the tests
 * together: entry i of an Objects list is object i + 1, and numberedPages puts the catalog and
 * page tree first, then each page followed by its content, so whatever is pushed after n pages
 * starts at object 2n + 3. References inside the strings count on this, so moving or adding an
 * entry means renumbering them. Page indices start at 0, while the number shown on a page starts
 * at 1.
 */
#include <nimbrel/assembly.h>

#include "common/notification_log.h"
#include "common/saved_copy.h"
#include "document/pages/inherited.h"
#include "objects/object_text.h"

namespace nimbrel::test {
namespace {

// The position is the zero-based index of the page in doc to insert behind, or one of the QD
// constants. The defaults bring the whole source.
void insert(QDDoc doc, int32_t after, QDDoc source, int32_t first = 0, int32_t count = QDAllPages, uint16_t flags = 0) {
    QDDocInsertPages(doc, after, source, first, count, flags, nullptr, nullptr, nullptr, nullptr);
}

// Appends the listed pages at the end of doc, in the order of the list unless sort is set. A page
// may be listed more than once.
void insertListed(QDDoc doc, QDDoc source, const std::vector<int32_t>& pages, bool sort = false) {
    QDDocInsertPagesExt2(doc, QDLastPage, source, pages.data(), int32_t(pages.size()), sort, nullptr, nullptr, nullptr,
                         nullptr);
}

QabObj pageOf(QDDoc doc, int32_t number) { return QDDocGetPageObjByNum(doc, number); }

/// What the content of each page shows: "Page 3" as "3".
std::string numbersShown(QDDoc doc) {
    std::string numbers;
    for (int32_t i = 0; i < QDDocGetNumPages(doc); ++i) {
        const std::string content = dataOf(get(pageOf(doc, i), atom::Contents));
        // Skips the six characters of "(Page ", so that the text up to the closing parenthesis is
        // the bare number.
        const size_t start = content.find("(Page ") + 6;
        numbers += content.substr(start, content.find(')') - start) + " ";
    }
    return numbers;
}

/// The kids of a page-tree node: pages as "p", nodes with their count and kids.
std::string shapeOf(QabObj node) {
    std::string shape = std::to_string(getInt(node, atom::Count).value_or(-1)) + "(";
    for (const QabObj kid : elementsOf(get(node, atom::Kids))) {
        EXPECT_TRUE(QabObjEqual(get(kid, atom::Parent), node));
        shape += isArray(get(kid, atom::Kids)) ? shapeOf(kid) : "p";
    }
    return shape + ")";
}

TEST(InsertPages, GoWhereTheyAreAskedFor) {
    // Each case is position, first source page, count and the numbers expected afterwards. With
    // {QDBeforeFirstPage, 1, 2}, pages 2 and 3 of the source land before the document's own 1 and
    // 2, giving "2 3 1 2 ". A count of 0 is accepted and changes nothing.
    const std::tuple<int32_t, int32_t, int32_t, std::string> cases[] = {
        {QDBeforeFirstPage, 1, 2, "2 3 1 2 "}, {0, 0, 1, "1 1 2 "}, {1, 0, QDAllPages, "1 2 1 2 3 "},
        {QDLastPage, 2, 1, "1 2 3 "},          {0, 0, 0, "1 2 "},
    };
    const TestDoc source(numberedPages(3));
    for (const auto& [after, first, count, numbers] : cases) {
        const TestDoc doc(numberedPages(2));
        insert(doc, after, source, first, count);
        EXPECT_EQ(numbersShown(doc), numbers);
        EXPECT_TRUE(passesQpdfCheck(SavedCopy(doc).path()));
    }

    // The unsorted list {2, 0, 1} brings "3 1 2" and the sorted one "1 2 3", both behind the
    // document's own page 1.
    const TestDoc doc(numberedPages(1));
    insertListed(doc, source, {2, 0, 1});
    insertListed(doc, source, {2, 0, 1}, /*sort=*/true);
    EXPECT_EQ(numbersShown(doc), "1 3 1 2 1 2 3 ");
}

TEST(InsertPages, FormABalancedTree) {
    // A node takes up to five kids. Of 26 pages, 25 fill five nodes of five under one parent, and
    // the last gets a node of its own at the same depth, so that pages sit equally deep.
    const std::pair<int, std::string> cases[] = {
        {1, "1(p)"}, {7, "7(5(ppppp)2(pp))"}, {26, "26(25(5(ppppp)5(ppppp)5(ppppp)5(ppppp)5(ppppp))1(1(p)))"}};
    for (const auto& [count, shape] : cases) {
        const TestDoc source(numberedPages(count));
        const DocPtr created(QDDocCreate());
        // In an empty document the new nodes become the page tree itself, with no extra root above
        // them.
        insert(created.get(), QDLastPage, source);
        EXPECT_EQ(shapeOf(get(catalogOf(created.get()), atom::Pages)), shape);
        const TestDoc doc(numberedPages(2));
        insert(doc, 0, source);
        // Between two existing pages the inserted tree hangs as a single kid, and the root's Count
        // grows by the inserted pages: for one page, "3(p1(p)p)".
        EXPECT_EQ(shapeOf(doc.obj(2)), std::to_string(count + 2) + "(p" + shape + "p)");
    }
}

// Inserting at the same end 300 times would make a chain of nodes if each call merely wrapped what
// was there. Both ends are tried, and no page of the 301 may have more than six ancestors.
TEST(InsertPages, OneByOneStayInAShallowTree) {
    const TestDoc source(numberedPages(1));
    for (const bool atStart : {true, false}) {
        const TestDoc doc(numberedPages(1));
        for (int i = 0; i < 300; ++i) insert(doc, atStart ? QDBeforeFirstPage : QDLastPage, source);
        size_t depth = 0;
        for (int i = 0; i <= 300; ++i) depth = std::max(depth, ancestorsOf(pageOf(doc, i)).size());
        EXPECT_LE(depth, 6u);
    }
}

/// Three pages below a node that hands down everything, with links from the first to the others.
Objects linkedPages() {
    // Pages 1 to 3 are objects 3, 5 and 7. "Old" and "near" name the second page, "far" the third,
    // one through the older Dests dictionary and the others through the name tree.
    Objects objects =
        numberedPages(3, "/Dests<</Old[5 0 R/Fit]>>/Names<</Dests<</Names[(near)[5 0 R/Fit](far)[7 0 R/Fit]]>>>>");
    // Position 2 is just behind the opening "<<". The entry goes into the page tree node, so the
    // pages have the rotation by inheritance alone.
    objects[1].insert(2, "/Rotate 90");
    // The null among the links is dropped on insertion, so the second link, object 10, is found at
    // index 1 of the copied array and not at 2.
    objects[2].insert(2, "/Annots[9 0 R null 10 0 R 11 0 R 12 0 R 13 0 R 14 0 R]");
    for (const char* link : {"/Dest[5 0 R/XYZ null null null]", "/Dest[7 0 R/Fit]", "/Dest(near)", "/Dest(far)",
                             "/A<</S/GoTo/D/Old>>", "/A<</S/GoTo/D[5 0 R/Fit]/SD[15 0 R/Fit]>>"})
        objects.push_back("<</Subtype/Link/P 3 0 R" + std::string(link) + ">>");
    // Objects 15 and 16 form a way from the last link's SD entry to the content of the third page,
    // which a copy that followed every reference would drag along.
    objects.push_back("<</S/P/Pg 5 0 R/P 16 0 R>>");
    objects.push_back("<</Type/StructTreeRoot/K 15 0 R/Content 8 0 R>>");
    return objects;
}

// Gives the link's action or, if it has none, its destination, with a reference to page 2 of doc
// written as "next", since its object number isn't known beforehand. Also checks that the link's P
// names the page it was read from.
std::string linkOf(QDDoc doc, size_t annot, QabObj page) {
    const QabObj link = at(get(page, atom::Annots), annot);
    EXPECT_TRUE(QabObjEqual(get(link, atom::P), page));
    std::string text = textOf(isNull(get(link, atom::A)) ? get(link, atom::Dest) : get(link, atom::A));
    // The space in front belongs to the match: without it, object 5 would also be found at the end
    // of "15 0 R".
    const std::string target = formatted(" %u 0 R", QabObjGetID(pageOf(doc, 2)));
    return text.find(target) == text.npos ? text : replaced(text, target, "next");
}

TEST(InsertPages, BringWhatTheyUseAndNoMore) {
    const TestDoc source(linkedPages());
    const TestDoc doc(numberedPages(1));
    insert(doc, 0, source, 0, 2);
    EXPECT_EQ(linkOf(doc, 0, pageOf(doc, 1)), "[next/XYZ null null null]");
    // The explicit destination on the third page, which stays behind, keeps its array with null
    // for the page. A named destination to the same page, as in the link at index 3, becomes null
    // altogether.
    EXPECT_EQ(linkOf(doc, 1, pageOf(doc, 1)), "[null/Fit]");
    // Names are resolved to explicit destinations, as the name "near" would mean nothing in the
    // target.
    EXPECT_EQ(linkOf(doc, 2, pageOf(doc, 1)), "[next/Fit]");
    EXPECT_EQ(linkOf(doc, 3, pageOf(doc, 1)), "null");
    EXPECT_EQ(linkOf(doc, 4, pageOf(doc, 1)), "<</S/GoTo/D[next/Fit]>>");
    // The SD entry is gone while D is kept, which cuts the way to the structure tree.
    EXPECT_EQ(linkOf(doc, 5, pageOf(doc, 1)), "<</S/GoTo/D[next/Fit]>>");
    EXPECT_EQ(run("grep -ac 'Page 3' " + SavedCopy(doc).path()).output, "0\n");
}

TEST(InsertPages, LeaveBehindWhatTheirAnnotationsLeadTo) {
    // The button is object 7, the group with its fields a and b are 8 to 10, the note, its popup
    // and the note it answers are 11 to 13, and the link is 14. Fields a and b and object 13 sit
    // on the second page, which is not inserted; "secret" marks what must not come along.
    Objects objects = numberedPages(2, "/AcroForm<</Fields[7 0 R 8 0 R]>>");
    objects[2].insert(2, "/Annots[7 0 R 11 0 R 12 0 R 14 0 R]/DPart<</DPM(secret)>>");
    objects[4].insert(2, "/Annots[9 0 R 10 0 R 13 0 R]");
    for (const char* object :
         {"/Subtype/Widget/FT/Btn/T(button)/A<</S/ResetForm/Fields[8 0 R 9 0 R 7 0 R(x)]/Next<</S/Hide/T 10 0 R>>>>",
          "/T(group)/FT/Tx/V(secret)/Kids[9 0 R 10 0 R]", "/Subtype/Widget/T(a)/Parent 8 0 R/V(secret)",
          "/Subtype/Widget/T(b)/Parent 8 0 R/V(secret)", "/Subtype/Text/Popup 12 0 R/IRT 13 0 R",
          "/Subtype/Popup/Parent 11 0 R", "/Subtype/Text/Contents(secret)",
          "/Subtype/Link/A<</S/Thread/D 15 0 R/Next[<</S/GoTo/D[16 0 R/Fit]>><</S/Hide/T 13 0 R>>]>>",
          "/I<</Title(secret)>>", "/S/P/Pg 5 0 R/ActualText(secret)"})
        objects.push_back("<</Rect[0 0 9 9]" + std::string(object) + ">>");
    const TestDoc source(objects), doc(numberedPages(1));
    // Two calls with the page listed twice give four copies, pages 1 to 4, so repetition is tried
    // both within a call and across calls.
    for (int i = 0; i < 2; ++i) insertListed(doc, source, {0, 0});
    EXPECT_EQ(run("grep -ac secret " + SavedCopy(doc).path()).output, "0\n");

    const QabObj field = at(get(get(catalogOf(doc), atom::AcroForm), atom::Fields), 0);
    for (int32_t number = 1; number < 5; ++number) {
        const QabObj annots = get(pageOf(doc, number), atom::Annots);
        // Fields that stay behind are referred to by their full names, such as "group.b" for the b
        // below group. The button came along, so it remains a reference, and on all four pages to
        // the same field, the first in the form.
        EXPECT_EQ(textOf(get(at(annots, 0), atom::A)),
                  formatted("<</S/ResetForm/Next<</S/Hide/T(group.b)>>/Fields[(group)(group.a) %u 0 R(x)]>>",
                            QabObjGetID(field)));
        // The note and its popup must point at each other within their own page, not at a copy on
        // another one.
        EXPECT_TRUE(QabObjEqual(get(at(annots, 1), atom::Popup), at(annots, 2)));
        EXPECT_TRUE(QabObjEqual(get(at(annots, 2), atom::Parent), at(annots, 1)));
    }
}

TEST(InsertPages, LookAsInTheirSource) {
    // Each document serves once as source and once as target. Pages are appended, so page 0 of the
    // rotated one is still its own when it becomes the source.
    const TestDoc upright(numberedPages(2)), rotated(linkedPages());
    for (const auto& [source, target, rotation] :
         {std::tuple(&upright, &rotated, 0), std::tuple(&rotated, &upright, 90)}) {
        const int32_t count = QDDocGetNumPages(*target);
        insertListed(*target, *source, {0, 0});
        for (const int32_t number : {count, count + 1}) {
            const PagePtr page = target->page(number);
            // An upright page must not pick up the 90 degrees of the tree it is put in, and a
            // rotated one must not lose what it had from its old tree. The same goes for the media
            // box and the font.
            EXPECT_EQ(geometryOf(page.get()).rotation, rotation);
            EXPECT_EQ(geometryOf(page.get()).mediaBox.right, 100 * QUFixedOne);
            EXPECT_TRUE(isDict(get(get(QDPageGetQabResources(page.get()), atom::Font), atom::F)));
        }
    }
}

TEST(InsertPages, APageListedTwiceBringsItsAnnotationsTwice) {
    const TestDoc source(linkedPages());
    const TestDoc doc(numberedPages(1));
    // The copies of page 0 become pages 1 and 3, with the source's second page between them at 2,
    // where the links of both copies lead.
    insertListed(doc, source, {0, 1, 0});
    const QabObj first = pageOf(doc, 1), second = pageOf(doc, 3);
    EXPECT_FALSE(QabObjEqual(first, second));
    // Content may be one object for both copies, but an annotation names its page in P, so each
    // copy needs its own.
    EXPECT_TRUE(QabObjEqual(get(first, atom::Contents), get(second, atom::Contents)));
    EXPECT_FALSE(QabObjEqual(at(get(first, atom::Annots), 0), at(get(second, atom::Annots), 0)));
    EXPECT_EQ(linkOf(doc, 0, second), "[next/XYZ null null null]");
    EXPECT_TRUE(passesQpdfCheck(SavedCopy(doc).path()));
}

TEST(InsertPages, ShareWhatTheirSourcesShare) {
    Objects objects = numberedPages(2, "/AcroForm<</Fields[8 0 R]>>");
    // Both pages refer to one and the same array, object 7, instead of having equal arrays.
    for (const int page : {2, 4}) objects[page].insert(2, "/Annots 7 0 R");
    for (const char* object : {"[8 0 R 9 0 R]", "<</Subtype/Widget/FT/Tx/T(a)>>", "<</Subtype/Square>>"})
        objects.push_back(object);
    const TestDoc source(objects), doc(numberedPages(1));
    insert(doc, QDLastPage, source);
    for (const QUAtom key : {atom::Annots, atom::Resources})
        EXPECT_TRUE(QabObjEqual(get(pageOf(doc, 1), key), get(pageOf(doc, 2), key))) << atomName(key);
    // Handling the shared array once per page must not add its annotations twice or rename the
    // field.
    EXPECT_EQ(lengthOf(get(pageOf(doc, 2), atom::Annots)), 2u);
    EXPECT_EQ(textOf(get(at(get(pageOf(doc, 2), atom::Annots), 0), atom::T)), "(a)");
}

/// A page with resources of every kind, and a field.
Objects pageWithResources() {
    Objects objects = numberedPages(1, "/AcroForm<</Fields[17 0 R]>>");
    objects[2].insert(2, "/Resources 5 0 R/Annots[17 0 R]");
    for (const std::string& object :
         {std::string("<</XObject<</Image 6 0 R/Form 7 0 R>>/ExtGState<</State 8 0 R>>/Pattern<</Tiling 9 0 R>>"
                      "/Font<</Font 10 0 R/Drawn 11 0 R>>/ColorSpace<</Space 12 0 R>>/Shading<</Shading 13 0 R>>"
                      "/Properties<</Layer 16 0 R>>>>"),
          stream("/Subtype/Image/Width 1/Height 1/ColorSpace[/ICCBased 14 0 R]/BitsPerComponent 8/SMask 15 0 R", "."),
          stream("/Subtype/Form/BBox[0 0 9 9]/OC 16 0 R/Resources<</Font<</F 10 0 R>>/XObject<</I 6 0 R>>>>", "/I Do"),
          std::string("<</SMask<</S/Luminosity/G 7 0 R>>>>"),
          stream("/PatternType 1/PaintType 1/BBox[0 0 9 9]/XStep 9/YStep 9/Resources<</XObject<</I 6 0 R>>>>", "/I Do"),
          std::string("<</Type/Font/Subtype/Type1/BaseFont/Courier>>"),
          std::string("<</Type/Font/Subtype/Type3/CharProcs<<>>/Resources<</XObject<</I 6 0 R>>>>>>"),
          std::string("[/Separation/Spot/DeviceGray<</FunctionType 2/N 1/Domain[0 1]>>]"),
          std::string("<</ShadingType 2/ColorSpace 12 0 R/Coords[0 0 9 9]>>"), stream("/N 1", "profile"),
          stream("/Subtype/Image/Width 1/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8", "m"),
          std::string("<</Type/OCG/Name(Layer)>>"),
          std::string("<</Subtype/Widget/FT/Tx/T(field)/Rect[0 0 9 9]/AP<</N 7 0 R>>>>")})
        objects.push_back(object);
    return objects;
}

/// A host that changes a picture on one page must not change it on another, but fonts and the like need not be there
/// twice.
TEST(InsertPages, HaveInCommonOnlyWhatNoCallChanges) {
    // Follows the path from the page's resources, taking a key as an index where it stands on an
    // array: "1" after ColorSpace is the profile in [/ICCBased 14 0 R]. What it ends at must be
    // indirect, so that comparing two results tells whether they are one object.
    const auto resource = [](QabObj page, const std::vector<const char*>& path) {
        QabObj object = QDDictGetInherited(page, atom::Resources);
        for (const char* key : path) object = isArray(object) ? at(object, atoi(key)) : get(object, atomOf(key));
        EXPECT_TRUE(QabObjIsIndirect(object)) << path.back();
        return object;
    };
    // Paths in own must lead to a different object on each page, even for pages of one source.
    // Those in common must lead to one object for pages of the same source.
    const std::vector<const char*> own[] = {{"XObject", "Image"},   {"XObject", "Image", "SMask"},
                                            {"XObject", "Form"},    {"XObject", "Form", "Resources", "XObject", "I"},
                                            {"ExtGState", "State"}, {"ExtGState", "State", "SMask", "G"},
                                            {"Pattern", "Tiling"},  {"Font", "Drawn"}},
                                   common[] = {{"Font", "Font"},
                                               {"XObject", "Form", "Resources", "Font", "F"},
                                               {"ColorSpace", "Space"},
                                               {"Shading", "Shading"},
                                               {"XObject", "Image", "ColorSpace", "1"}};

    const TestDoc source(pageWithResources()), doc(numberedPages(2));
    // These calls add pages 2 and 3, and the list adds 4 and 5, all from the same source page.
    for (int i = 0; i < 2; ++i) insert(doc, QDLastPage, source, 0, 1);
    insertListed(doc, source, {0, 0});
    // Page 0 comes from a separate document that goes away at the end of the statement, and page 1
    // is then copied from page 0 of doc itself. That makes two groups by origin: pages 0 and 1,
    // and pages 2 to 5.
    QDDocReplacePages(doc, 0, TestDoc(pageWithResources()), 0, 1, 0, nullptr, nullptr, nullptr, nullptr);
    QDDocReplacePages(doc, 1, doc, 0, 1, 0, nullptr, nullptr, nullptr, nullptr);
    VisitedSet appearances;
    for (int32_t first = 0; first < 6; ++first) {
        const QabObj field = at(get(pageOf(doc, first), atom::Annots), 0);
        // The condition stops early for pages 0 and 1, so the set receives the appearances of
        // pages 2 to 5, which must all differ.
        EXPECT_TRUE(first < 2 || appearances.insert(get(get(field, atom::AP), atom::N))) << first;
        for (int32_t second = first + 1; second < 6; ++second) {
            const auto isShared = [&](const std::vector<const char*>& path) {
                return QabObjEqual(resource(pageOf(doc, first), path), resource(pageOf(doc, second), path));
            };
            for (const auto& path : own) EXPECT_FALSE(isShared(path)) << path.back() << first << second;
            // True if both pages are below 2 or both are not: pages 2 and 5 share their fonts,
            // pages 1 and 2 do not, though the objects have equal content.
            const bool haveOneSource = (first < 2) == (second < 2);
            for (const auto& path : common) EXPECT_EQ(isShared(path), haveOneSource) << path.back() << first << second;
        }
        // What a page shares with itself it goes on sharing.
        const QabObj page = pageOf(doc, first);
        // The image on the page is also the one its form draws, and the form is also the group of
        // the soft mask. Copying per page must keep these pairs together.
        EXPECT_TRUE(QabObjEqual(resource(page, own[0]), resource(page, own[3])));
        EXPECT_TRUE(QabObjEqual(resource(page, own[2]), resource(page, own[5])));
    }
}

/// What was found to be the same may have changed since, or may be that of another document with the same handles.
TEST(InsertPages, BringProfilesAsTheyAreByThen) {
    const TestDoc doc(numberedPages(1));
    std::string found;
    // Appends two letters to found, one for each insertion, read from the profile on the page just
    // added.
    const auto insertTwice = [&](const TestDoc& source) {
        for (int i = 0; i < 2; ++i) {
            insert(doc, QDLastPage, source, 0, 1);
            const QabObj spaces = get(get(pageOf(doc, QDDocGetNumPages(doc) - 1), atom::Resources), atom::ColorSpace);
            found += asText(*readStream(at(get(spaces, "S"_atom), 1), 9));
        }
    };
    const auto withProfile = [](const char* profile) {
        Objects objects = numberedPages(1);
        objects[2].insert(2, "/Resources<</ColorSpace<</S[/ICCBased 5 0 R]>>>>");
        objects.push_back(stream("/N 1", profile));
        return objects;
    };
    // This document is gone before the next one is made, and both hold their profile in object 5.
    // Taking the second for the first would bring "a" where "b" is due.
    insertTwice(TestDoc(withProfile("a")));
    const TestDoc source(withProfile("b"));
    insertTwice(source);
    const StreamPtr data(QUMemStmRdOpen("c", 1));
    // Same document and same object, but new data: a match remembered from the insertions before
    // must not be used again.
    QabStreamReplaceData(source.obj(5), data.get(), 0, nullObj, nullObj, false, 1);
    insertTwice(source);
    EXPECT_EQ(found, "aabbcc");
}

TEST(InsertPages, AreAnnouncedUnlessCancelled) {
    struct Host {
        static void log(int32_t value, void* host) { static_cast<Host*>(host)->text += std::to_string(value) + " "; }
        std::string text;
        int pagesAllowed;
    } host{"", 2};
    // The callback without a value logs -1, which tells it apart from the two that pass on a
    // number.
    const QDProgressMonitor monitor{sizeof monitor, nullptr, [](void* host) { Host::log(-1, host); }, Host::log,
                                    Host::log};
    // Compares before it decrements, so two questions are answered with no and the third with yes.
    // The count runs on from the first insertion into the second and is not reset.
    const auto cancel = [](void* host) -> QUBool { return static_cast<Host*>(host)->pagesAllowed-- == 0; };

    NotificationLog log;
    WATCH(log, PDDocWillInsertPages);
    WATCH(log, PDDocDidInsertPages);
    WATCH(log, PDDocDidChangePages);
    WATCH(log, PDDocDidChangeThumbs);
    const TestDoc source(numberedPages(3)), doc(numberedPages(2));
    QDDocInsertPages(doc, 0, source, 1, 2, 0, &monitor, &host, cancel, &host);
    EXPECT_EQ(log.take(),
              "PDDocWillInsertPages 0 1 2; PDDocDidInsertPages 0 1 2 ok; PDDocDidChangePages 0 0 4 ok; "
              "PDDocDidChangeThumbs");
    // Empties the text as well, so that the second insertion is logged from a clean start.
    EXPECT_EQ(std::exchange(host.text, ""), "2 0 0 1 -1 ");

    QDDocInsertPages(doc, 0, source, 1, 2, 0, &monitor, &host, cancel, &host);
    // A cancelled insertion has been announced as about to happen, but nothing is reported as
    // done.
    EXPECT_EQ(log.take(), "PDDocWillInsertPages 0 1 2");
    // The final -1 comes after a cancellation too, so a host can put its progress display away in
    // either case.
    EXPECT_EQ(host.text, "2 0 0 -1 ");
    EXPECT_EQ(numbersShown(doc), "1 2 3 2 ");
}

/// The user may close a window while another shows how far the work is.
TEST(InsertPages, AndOtherLongCallsOutlastDocumentsThatAHostClosesMeanwhile) {
    // Static because the callbacks are plain function pointers and cannot capture it; the same
    // holds for the monitor.
    static std::array<QDDoc, 2> open;
    constexpr auto closeAll = [](int32_t, void*) {
        // Progress may be reported several times. The exchange leaves nullptr behind, so no
        // document is closed a second time.
        for (QDDoc& doc : open) QDDocClose(std::exchange(doc, nullptr));
    };
    static const QDProgressMonitor monitor{.size = sizeof monitor, .setCurrentValue = closeAll};
    void (*const cases[])(QDDoc doc, QDDoc source) = {
        [](QDDoc doc, QDDoc) { QDDocDeletePages(doc, 0, 0, &monitor, nullptr); },
        [](QDDoc doc, QDDoc source) {
            QDDocInsertPages(doc, 0, source, 0, 2, QDInsertAll, &monitor, nullptr, nullptr, nullptr);
        },
        [](QDDoc doc, QDDoc source) {
            QDDocReplacePages(doc, 0, source, 0, 2, 0, &monitor, nullptr, nullptr, nullptr);
        }};
    for (const auto run : cases) {
        const TestDoc doc(numberedPages(3)), source(numberedPages(2));
        open = {doc, source};
        run(doc, source);
        // Both must be gone once the call has returned, which shows that the callback ran and that
        // the call did not keep them open for good.
        EXPECT_FALSE(QDDocIsRegistered(doc) || QDDocIsRegistered(source));
    }
}

TEST(InsertPages, RefuseWhatCannotBe) {
    const TestDoc source(numberedPages(3)), doc(numberedPages(2));
    EXPECT_RAISES(error::BadParameter, insert(nullptr, 0, source));
    EXPECT_RAISES(error::BadParameter, insert(doc, 0, nullptr));
    // The document has pages 0 and 1, so 2 is one past the last.
    EXPECT_RAISES(error::BadParameter, insert(doc, 2, source));
    EXPECT_RAISES(error::BadParameter, insert(doc, -3, source));
    // QDAllPages goes with a first page of 0 and is refused with any other.
    EXPECT_RAISES(error::BadParameter, insert(doc, 0, source, 1, QDAllPages));
    // 1 + INT32_MAX does not fit into int32_t, so a range check that adds first and count would
    // overflow.
    EXPECT_RAISES(error::BadParameter, insert(doc, 0, source, 1, INT32_MAX));
    // A count of 0 does not excuse a first page beyond the end, although 0 pages from page 0 are
    // accepted.
    EXPECT_RAISES(error::BadParameter, insert(doc, 0, source, 3, 0));
    EXPECT_RAISES(error::BadParameter, insertListed(doc, source, {0, 3}));

    // Grants copying and nothing else, whatever is asked for.
    static constexpr QDCryptHandler allowsCopying = {
        .size = sizeof allowsCopying,
        .authorize = [](QDDoc, void*, uint32_t) -> uint32_t { return QDPermCopy; },
        .getSecurityInfo = [](QDDoc, uint32_t* granted) { *granted = QDPermCopy; }};
    source.get()->security = {.handler = &allowsCopying, .encryptDict = source.parse("<</R 3>>")};
    EXPECT_RAISES(error::NotPermitted, insert(doc, 0, source));
    // The permission to copy is enough when the caller asks for insertion by copying, while the
    // plain call above is refused. It is not enough to change the source, as the last check shows.
    QDDocInsertPagesExt(doc, 0, source, 0, 1, 0, QDInsertByCopying, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(QDDocGetNumPages(doc), 3);
    EXPECT_RAISES(error::NotPermitted, insert(source, 0, doc));
}

TEST(InsertPages, ADamagedAnnotationLeavesTheDocumentUsable) {
    Objects objects = numberedPages(2);
    // The string stands where a dictionary is expected, on the second page, so the first has
    // already been dealt with when the error is raised.
    objects[4].insert(2, "/Annots[(none)]");
    const TestDoc source(objects), doc(numberedPages(1));
    EXPECT_RAISES(error::ExpectedDict, insert(doc, 0, source));
    insert(doc, 0, source, 0, 1);
    // One page of its own and one from the second call: the failed attempt has left no page
    // behind.
    EXPECT_EQ(numbersShown(doc), "1 1 ");
}

TEST(InsertPages, NeverComeBlankWhenARepairFindsWhatTheyShow) {
    // Page 0 is object 3 with two content streams. Pages 1 and 2, objects 8 and 9, take their
    // resources from node 4, so losing object 10 or 11 affects both. Object 12 is private data in
    // PieceInfo that shows nothing, so no page is lost with it.
    const Objects objects = {"<</Type/Catalog/Pages 2 0 R>>",
                             "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 3/MediaBox[0 0 9 9]>>",
                             "<</Type/Page/Parent 2 0 R/Contents[5 0 R 6 0 R]/Resources 7 0 R>>",
                             "<</Type/Pages/Parent 2 0 R/Kids[8 0 R 9 0 R]/Count 2/Resources<</XObject 10 0 R>>>>",
                             stream("", "q"),
                             stream("", "Q"),
                             "<<>>",
                             "<</Type/Page/Parent 4 0 R>>",
                             "<</Type/Page/Parent 4 0 R/PieceInfo 12 0 R>>",
                             "<</I 11 0 R>>",
                             stream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "g"),
                             "<<>>"};
    const auto replace = [](QDDoc doc, QDDoc source, int32_t page) {
        QDDocReplacePages(doc, 0, source, page, 1, 0, nullptr, nullptr, nullptr, nullptr);
    };
    // The numbers of the pages that lack the object.
    for (const auto& [number, pages] : std::initializer_list<std::pair<size_t, std::string>>{
             {3, "0"}, {5, "0"}, {6, "0"}, {7, "0"}, {8, "1"}, {9, "2"}, {10, "12"}, {11, "12"}, {12, ""}}) {
        // Spoils the cross-reference entry of one object, which can then be found again only if a
        // repair is allowed.
        const std::string file = withWrongRow(buildPdf(objects), number);
        for (const Repair repair : {Repair::Refused, Repair::Allowed}) {
            const TestDoc source(file, repair), doc(numberedPages(1));
            for (int32_t page = 0; page < 3; ++page) {
                SCOPED_TRACE(formatted("object %zu, page %d, repair %d", number, page, int(repair)));
                // Searches the list for the page's digit: page 2 is in "12" but not in "1". With a
                // repair allowed no page counts as lost.
                const bool isLost = repair == Repair::Refused && pages.find(char('0' + page)) != pages.npos;
                const uint32_t objectCount = QabDocGetObjCount(doc.objects());
                EXPECT_EQ(attempt([&] { insert(doc, 0, source, page, 1); }), isLost ? error::NeedsRepair : 0);
                EXPECT_EQ(attempt([&] { replace(doc, source, page); }), isLost ? error::NeedsRepair : 0);
                if (isLost) {
                    // A refused call must not leave objects behind either, even those copied
                    // before the missing one was noticed.
                    EXPECT_EQ(QabDocGetObjCount(doc.objects()), objectCount);
                }
            }
        }
    }

    // Nor do they replace what the document says of itself.
    Objects target = numberedPages(1);
    target.push_back("<</Title(Target)>>");
    // The spoiled entry is now in the target and belongs to its information dictionary, object 5,
    // while the source is sound.
    const TestDoc source(objects), doc(withWrongRow(buildPdf(target, "/Root 1 0 R/Info 5 0 R"), 5), Repair::Refused);
    // QDInsertAll has to merge the information and so meets the lost dictionary. Without the flag
    // it isn't needed, and the three pages go in.
    EXPECT_RAISES(error::NeedsRepair, insert(doc, 0, source, 0, 1, QDInsertAll));
    EXPECT_EQ(QDDocGetNumPages(doc), 1);
    insert(doc, 0, source);
    EXPECT_EQ(QDDocGetNumPages(doc), 4);
}

TEST(InsertPages, BringThreadsAndInformation) {
    // The thread is object 5, its single bead 6, linked to itself in both directions, and the
    // information dictionary 7.
    Objects objects = numberedPages(1, "/Threads[5 0 R]");
    objects[2].insert(2, "/B[6 0 R]");
    objects.push_back("<</F 6 0 R/I<</Title(Story)>>>>");
    objects.push_back("<</T 5 0 R/N 6 0 R/V 6 0 R/P 3 0 R/R[0 0 9 9]>>");
    objects.push_back("<</Title(Source)/Author(Ada)/Other(no)>>");
    const TestDoc source(objects, "/Root 1 0 R/Info 7 0 R");
    Objects target = numberedPages(1);
    target.push_back("<</Title(Target)>>");

    NotificationLog log;
    WATCH(log, PDDocDidAddThread);
    const TestDoc doc(target, "/Root 1 0 R/Info 5 0 R");
    insert(doc, 0, source);
    EXPECT_EQ(log.take(), "");
    // Without QDInsertAll the thread stays behind, and the page loses its B entry instead of
    // pointing at a bead that isn't there.
    EXPECT_FALSE(has(pageOf(doc, 1), atom::B));
    EXPECT_EQ(textOf(doc.obj(5)), "<</Title(Target)>>");

    insert(doc, 1, source, 0, 1, QDInsertAll);
    EXPECT_EQ(log.take(), "PDDocDidAddThread");
    const QabObj bead = get(QDDocGetThread(doc, 0), atom::F);
    // The bead and the page must refer to each other, and to the copy at index 2 rather than the
    // one inserted before.
    EXPECT_TRUE(QabObjEqual(get(bead, atom::P), pageOf(doc, 2)));
    EXPECT_TRUE(QabObjEqual(at(get(pageOf(doc, 2), atom::B), 0), bead));
    // The target's own title wins, the author it lacked is filled in, and the key Other is not
    // taken over.
    EXPECT_EQ(getString(doc.obj(5), atom::Title), "Target");
    EXPECT_EQ(getString(doc.obj(5), atom::Author), "Ada");
    EXPECT_FALSE(has(doc.obj(5), "Other"_atom));
    EXPECT_TRUE(has(doc.obj(5), atom::ModDate));
}

}  // namespace
}  // namespace nimbrel::test
