// The contents of pages, from acquiring them to writing them back.
#include <nimbrel/content_forms.h>
#include <nimbrel/content_images.h>
#include <nimbrel/content_pages.h>
#include <nimbrel/content_paths.h>
#include <nimbrel/save.h>

#include "common/picture.h"
#include "edit/content.h"
#include "edit/page_contents.h"
#include "objects/access.h"
#include "objects/object_text.h"
#include "support/ascii.h"

namespace nimbrel::test {
namespace {

// Follows page contents from being read, through changes, to being written back as new streams and
// resources. A test acquires the contents of a page, edits them or alters the objects beneath
// them, and then checks the elements, the picture drawn or the dictionaries that
// QDPageSetQDEContent leaves. Contents are counted by acquire and release and may be kept after
// the last release, so much depends on when a kept reading still holds. The later tests turn to
// forms, fonts and masks that have no resources of their own and borrow those of the page.
size_t countObjects(std::string_view kind) {
    // The callback cannot capture, so the wanted prefix and the running count travel together
    // through the client pointer.
    struct Count {
        std::string_view kind;
        size_t found = 0;
    } count{kind};
    QDELogDump(
        [](QDEObject, const char* line, void* client) {
            auto& count = *static_cast<Count*>(client);
            // The comparison adds one for each dumped line that begins with the prefix and nothing
            // for the others.
            count.found += std::string_view(line).starts_with(count.kind);
            return 0;
        },
        &count);
    return count.found;
}

std::string contentsOf(const PagePtr& page) {
    // Missing or unreadable contents give an empty string. At most 10,000 bytes are read.
    const auto data = readStream(get(page->object, atom::Contents), 10'000).value_or(Bytes());
    return {data.begin(), data.end()};
}

TEST(PageContents, AreReadOnceWhileTheyAreKept) {
    const TestDoc doc(onePage("0 0 50 50 re f"));
    const PagePtr page = doc.page();
    // Nothing has been read yet, which gives 0. Once contents are kept, the result is the number
    // of holders left, and a release too many gives -1.
    EXPECT_EQ(QDPageReleaseQDEContent(page.get()), 0);
    const QDEContent content = QDPageAcquireQDEContent(page.get());
    EXPECT_EQ(QDPageAcquireQDEContent(page.get()), content);
    EXPECT_EQ(QDPageReleaseQDEContent(page.get()), 1);
    EXPECT_EQ(QDPageReleaseQDEContent(page.get()), 0);
    EXPECT_EQ(QDPageReleaseQDEContent(page.get()), -1);
    // All holders had let go, yet the same record comes back, so it was kept and not read anew.
    EXPECT_EQ(QDPageAcquireQDEContent(page.get()), content);
    EXPECT_EQ(QDPageAcquireQDEContent(nullptr), nullptr);
}

TEST(PageContents, AreWrittenBackWithTheirChanges) {
    const TestDoc doc(onePage("0 0 50 50 re f"));
    const PagePtr page = doc.page();
    // There is nothing to write before the contents have been acquired.
    EXPECT_FALSE(QDPageSetQDEContent(page.get()));
    const QDEContent content = QDPageAcquireQDEContent(page.get());
    QDEPathSetPaintOp(QDEContentGetElem(content, 0), QDEPathStroke);
    QDPageAddQabResource(page.get(), "ColorSpace", "New", makeName(atom::DeviceRGB));
    const ObjectsPtr other(QabDocCreate(0));
    // This copy is made before the page is written. The same call afterwards must find this very
    // copy again, so writing must not disturb what the host has copied.
    const QabObj copy = QabObjCopyEx1(page->object, other.get());
    const QUAtom flate = atom::FlateDecode;
    // The filters are remembered on the page and take effect with the next write, so this call has
    // to come first.
    EXPECT_TRUE(QDPageSetQDEContentFilters(page.get(), 1, &flate));
    EXPECT_TRUE(QDPageSetQDEContent(page.get()));
    EXPECT_TRUE(contentsOf(page).find("re\nS") != std::string::npos) << contentsOf(page);
    EXPECT_TRUE(isName(get(get(page->object, atom::Contents), atom::Filter), atom::FlateDecode));
    EXPECT_TRUE(isDict(get(page->object, atom::Resources)));

    EXPECT_TRUE(QabObjEqual(QabObjCopyEx1(page->object, other.get()), copy)) << "the host's copies are its own";

    // A failure changes nothing.
    const QabObj written = get(page->object, atom::Contents);
    // One list names a filter that does not exist, the other names the same filter twice. With
    // either the write must fail and leave the earlier stream in place.
    for (const std::vector<QUAtom>& unreadable : {std::vector{"Nonsense"_atom}, std::vector{flate, flate}}) {
        QDPageSetQDEContentFilters(page.get(), int32_t(unreadable.size()), unreadable.data());
        EXPECT_FALSE(QDPageSetQDEContent(page.get()));
        EXPECT_TRUE(QabObjEqual(get(page->object, atom::Contents), written));
    }
    QDPageReleaseQDEContent(page.get());
}

TEST(PageContents, FollowChangesThatOthersMake) {
    const TestDoc doc(onePage("0 0 50 50 re f"));
    const PagePtr page = doc.page();
    const QDEContent content = QDPageAcquireQDEContent(page.get());
    // The new stream takes the place of the old one. It has a rectangle and an empty marked
    // container, so two elements are expected and not three.
    QDPageAddQabContents(page.get(), makeStream(doc.objects(), asBytes("0 0 5 5 re f /P<</MCID 1>>BDC EMC")));
    // The contents are held, so the change has to be announced. They are then refreshed within the
    // same record, and the host's handle stays good.
    QDPageNotifyContentsDidChange(page.get());
    EXPECT_EQ(QDEContentGetNumElems(content), 2);
    EXPECT_EQ(QDPageAcquireQDEContent(page.get()), content);

    // The property list of one element may go on to another.
    QabObj properties;
    QDEContainerGetDict(QDEContentGetElem(content, 1), &properties, nullptr);
    QDEContentRemoveElem(content, 1);
    // The dictionary must still be readable although the element that it came from has been
    // removed.
    EXPECT_EQ(getInt(properties, atom::MCID), 1);
}

/// What a page shows of its only picture, which is one grey sample: on screen, and after the page is written back.
std::string shownBy(const PagePtr& page) {
    // Drawing comes before writing, so that the picture shows the page as the change left it and
    // not as the write made it.
    Picture picture(page.get());
    picture.draw(page.get());
    EXPECT_TRUE(QDPageAcquireQDEContent(page.get()) && QDPageSetQDEContent(page.get()));
    const auto images = pairsOf(get(get(page->object, atom::Resources), atom::XObject));
    const std::string sample(images.empty() ? "" : asText(*readStream(images[0].value, 1)));
    // A grey sample becomes three equal channels: "8" is 0x38 and gives 0x383838. Without an image
    // the page is white.
    EXPECT_EQ(picture.at(5, 5), sample.empty() ? white : Color{0x010101u * sample[0]});
    return sample;
}

TEST(PageContents, AreReadAgainWhenTheirObjectsChange) {
    const auto image = [](const char* sample) {
        return stream("/Subtype/Image/Width 1/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8", sample);
    };
    // The pages share their resources.
    const std::tuple<std::function<void(const TestDoc&, QDPage)>, std::string, std::string> changes[] = {
        {[](auto& doc, QDPage page) { QDPageAddQabResource(page, "XObject", "I", doc.obj(8)); }, "8", "8"},
        {[](auto& doc, QDPage page) {
             // Both pages are read while the image is missing from the shared resources. When a
             // different image then takes the name, neither may go on with the reading that lacked
             // it.
             QabDictRemove(get(doc.obj(6), atom::XObject), atom::I);
             for (const PagePtr& reader : {doc.page(0), doc.page(1)}) {
                 QDPageNotifyContentsDidChange(reader.get());
                 QDPageAcquireQDEContent(reader.get());
             }
             QDPageAddQabResource(page, "XObject", "I", doc.obj(8));
         },
         "8", "8"},
        {[](auto&, QDPage page) { QDPageRemoveQabContents(page); }, "", " "},
        {[](auto& doc, QDPage page) { QDPageAddQabContents(page, doc.obj(9)); }, "8", " "}};
    // The outcome must be the same whether or not somebody holds the contents during the change.
    for (const bool isHeld : {true, false}) {
        for (const auto& [change, first, second] : changes) {
            const TestDoc doc({"<</Type/Catalog/Pages 2 0 R>>",
                               "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]/Resources 6 0 R>>",
                               "<</Type/Page/Parent 2 0 R/Contents 5 0 R>>",
                               "<</Type/Page/Parent 2 0 R/Contents 5 0 R>>", stream("", "9 0 0 9 0 0 cm /I Do"),
                               "<</XObject<</I 7 0 R/J 8 0 R>>>>", image(" "), image("8"),
                               stream("", "9 0 0 9 0 0 cm /J Do")});
            const PagePtr pages[] = {doc.page(0), doc.page(1)};
            for (const PagePtr& page : pages) {
                // Drawing and acquiring beforehand leave an earlier reading of each page, which
                // the change may make out of date.
                Picture(page.get()).draw(page.get());
                QDPageAcquireQDEContent(page.get());
                if (!isHeld) QDPageReleaseQDEContent(page.get());
            }
            // Only the first page is passed, but a change to the resources reaches the second as
            // well, since object 6 serves both. A change to the contents stays with the first.
            change(doc, pages[0].get());
            EXPECT_EQ(shownBy(pages[0]), first);
            EXPECT_EQ(shownBy(pages[1]), second);
        }
    }
}

TEST(PageContents, FollowUnannouncedChangesWhileNobodyHoldsThem) {
    const TestDoc doc(onePage("0 0 9 9 re f /X Do", "/XObject<</X 5 0 R>>", {form("0 0 9 9 re f"), form("")}));
    const PagePtr page = doc.page();
    const auto elementsWhenRead = [&] {
        const int32_t count = QDEContentGetNumElems(QDPageAcquireQDEContent(page.get()));
        QDPageReleaseQDEContent(page.get());
        return count;
    };
    QDEContentRemoveElem(QDPageAcquireQDEContent(page.get()), 0);
    QDPageReleaseQDEContent(page.get());
    // This entry has no bearing on the contents. Taking it for a reason to read the page again
    // would bring back the rectangle just removed, and the count would be 2.
    QabDictPut(page->object, atom::Dur, makeInt(1));
    EXPECT_EQ(elementsWhenRead(), 1) << "a change that is not written back stays";

    // The stream is altered directly and nobody is told, so the next reading has to notice by
    // itself. It finds a form and two rectangles.
    replaceData(get(page->object, atom::Contents), "/X Do 0 0 1 1 re f 0 0 2 2 re f");
    EXPECT_EQ(elementsWhenRead(), 3);
    for (const int other : {6, 5}) {  // The second time, the page has been written back.
        // The resources and the name are looked up anew each time, because writing the page back
        // may have changed both.
        const QabObj forms = get(get(page->object, atom::Resources), atom::XObject);
        QabDictPut(forms, pairsOf(forms)[0].key, doc.obj(other));
        QabObj form;
        QDEFormGetQabObj(QDEContentGetElem(QDPageAcquireQDEContent(page.get()), 0), &form);
        EXPECT_TRUE(QabObjEqual(form, doc.obj(other)));
        EXPECT_TRUE(QDPageSetQDEContent(page.get()));
        QDPageReleaseQDEContent(page.get());
    }
}

TEST(PageContents, TakeNothingBackThatAHostHasTakenOutOfAForm) {
    const TestDoc doc(onePage("/X Do", "/XObject<</X 5 0 R>>", {form("0 0 9 9 re f 0 0 5 5 re f")}));
    const PagePtr page = doc.page();
    const QDEElement element = QDEContentGetElem(QDPageAcquireQDEContent(page.get()), 0);
    const QDEContent first = QDEFormGetContent(element);
    // Only the dictionary changes here and not what the form draws, so the contents already given
    // out must remain the current ones.
    QabDictPut(doc.obj(5), "LastModified"_atom, makeString(doc.objects(), "D:2024"));
    EXPECT_EQ(QDEFormGetContent(element), first) << "a host may hold it with changes";
    // New data do make a new reading. Writing that back must not restore the 9 by 9 rectangle from
    // the old one.
    replaceData(doc.obj(5), "0 0 5 5 re f");
    const QDEContent second = QDEFormGetContent(element);
    EXPECT_EQ(QDEContentGetNumElems(second), 1);
    QDEFormSetContent(element, second);
    EXPECT_FALSE(contains(dataOf(doc.obj(5)), "9"));
}

TEST(PageContents, ShowWhatAHostPutsIntoTheResourcesOfAForm) {
    const std::string image = stream("/Subtype/Image/Width 1/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8", "a");
    const TestDoc doc(onePage(
        "/X Do", "/XObject<</X 5 0 R>>",
        {form("/Image Do 0 0 9 9 re f /Gone Do /Form Do /Same Do /Traced Do",
              "/BBox[0 0 9 9]/Resources<</XObject<</Image 6 0 R/Gone 7 0 R/Form 8 0 R/Same 6 0 R/Traced 7 0 R>>>>"),
         image, image, form(""), image, form(""), form("")}));
    const PagePtr page = doc.page();
    const QDEElement element = QDEContentGetElem(QDPageAcquireQDEContent(page.get()), 0);
    const QDEContent content = QDEFormGetContent(element);
    // The rectangle goes, leaving five drawn objects. This edit must survive the changes to the
    // resources that follow.
    QDEContentRemoveElem(content, 1);

    const QabObj xobjects = get(get(doc.obj(5), atom::Resources), atom::XObject);
    QabDictPut(xobjects, atom::Image, doc.obj(9));
    QabDictPut(xobjects, atom::Form, doc.obj(10));
    // Gone and Traced both name object 7, an image. Traced now becomes a form while Gone
    // disappears, so the two uses of one object have to be told apart by name.
    QabDictPut(xobjects, "Traced"_atom, doc.obj(11));
    QabDictRemove(xobjects, "Gone"_atom);
    EXPECT_EQ(QDEFormGetContent(element), content);
    // Five elements less the one whose resource was removed make four.
    EXPECT_EQ(QDEContentGetNumElems(content), 4) << "what the host has changed stays";
    QDEFormSetContent(element, content);
    std::set<uint32_t> drawn;
    for (const auto& [name, xobject] : pairsOf(get(get(doc.obj(5), atom::Resources), atom::XObject)))
        drawn.insert(QabObjGetID(xobject));
    // Writing may choose other names, so the object numbers are compared. Object 6 remains through
    // Same, while 9, 10 and 11 are the replacements.
    EXPECT_EQ(drawn, (std::set<uint32_t>{6, 9, 10, 11}));
}

TEST(PageContents, FollowTheResourcesOfAFormThatHasTakenThePlaceOfAnother) {
    const auto drawing = [](int number) {
        return form("/X Do", formatted("/Resources<</XObject<</X %d 0 R>>>>", number));
    };
    const TestDoc doc(
        onePage("/X Do", "/XObject<</X 5 0 R>>", {drawing(6), drawing(8), drawing(8), form(""), form("")}));
    const PagePtr page = doc.page();
    const auto put = [&](int owner, int number) {
        QabDictPut(get(get(doc.obj(owner), atom::Resources), atom::XObject), "X"_atom, doc.obj(number));
    };
    // The chain starts as form 5 drawing 6, which draws 8. Inner elements are fetched again on
    // each use, as a change may have replaced them.
    const QDEElement outer = QDEContentGetElem(QDPageAcquireQDEContent(page.get()), 0);
    const auto inner = [&] { return QDEContentGetElem(QDEFormGetContent(outer), 0); };
    for (int i = 0; i < 2; ++i) QDEFormGetContent(inner());
    put(5, 7);
    QDEFormGetContent(inner());
    // Form 7 has stood in for 6 since the previous change, so its resources are the ones to follow
    // now. Still watching those of 6 would leave object 8 in the drawing.
    put(7, 9);
    QabObj drawn;
    QDEFormGetQabObj(QDEContentGetElem(QDEFormGetContent(inner()), 0), &drawn);
    EXPECT_TRUE(QabObjEqual(drawn, doc.obj(9)));
}

/// Each fills the left half of the page with what the page's resources call Half.
TEST(PageContents, FollowThePagesResourcesInWhatHasNoneOfItsOwn) {
    // A form, a glyph of a Type 3 font and the group of a soft mask, none of which has resources
    // of its own.
    const std::string_view borrowers[] = {"/Form Do", "BT /Type3 1 Tf (a) Tj ET", "/Masked gs 0 0 100 100 re f"};
    for (const std::string_view content : borrowers) {
        SCOPED_TRACE(content);
        // The document is optional so that it can be closed halfway through the test.
        std::optional<TestDoc> doc(
            onePage(content,
                    "/XObject<</Form 5 0 R/Half 6 0 R/Other 7 0 R>>/ExtGState<</Masked<</SMask<</S/Alpha/G 5 0 R>>>>>>"
                    "/Font<</Type3<</Type/Font/Subtype/Type3/FontMatrix[1 0 0 1 0 0]/FontBBox[0 0 100 100]/FirstChar 97"
                    "/LastChar 97/Widths[100]/Encoding<</Differences[97/a]>>/CharProcs<</a 8 0 R>>>>>>",
                    {form("/Half Do", "/BBox[0 0 100 100]/Group<</S/Transparency>>"),
                     form("0 0 50 100 re f", "/BBox[0 0 100 100]/Resources<<>>"),
                     form("50 0 50 100 re f", "/BBox[0 0 100 100]/Resources<<>>"), stream("", "100 0 d0 /Half Do")}));
        PagePtr page = doc->page();
        // This takes a reference of its own, which keeps the element after the contents are
        // released and the document is closed.
        const Ref element(static_cast<QDEElementRec*>(QDEContentGetElem(QDPageAcquireQDEContent(page.get()), 0)));
        QDPageReleaseQDEContent(page.get());
        // Finding what the borrowers draw with must not count as changing the document.
        EXPECT_FALSE(QabDocGetDirty(doc->objects()));

        const Picture left = drawPage(*doc);
        const QabObj forms = get(get(page->object, atom::Resources), atom::XObject);
        // Half now means the form that fills the right side. The borrowers are unchanged, so only
        // a fresh look at the page's resources moves the paint.
        QabDictPut(forms, "Half"_atom, get(forms, "Other"_atom));
        QDPageNotifyContentsDidChange(page.get());
        const Picture right = drawPage(*doc);
        // Paint moves from one half to the other, so nearly all of the page differs.
        EXPECT_GT(right.differences(left.pixels), 9000U);

        // Whoever takes the element away takes along what it draws with.
        page = nullptr;
        doc.reset();
        const TestDoc other(onePage(""));
        const PagePtr otherPage = other.page();
        QDEContentAddElem(QDPageAcquireQDEContent(otherPage.get()), 0, element.get());
        EXPECT_TRUE(QDPageSetQDEContent(otherPage.get()));
        QDPageReleaseQDEContent(otherPage.get());
        // The element must draw the right half in its new document too, although that page has no
        // resource called Half.
        EXPECT_EQ(drawPage(other).differences(right.pixels), 0U);
    }
}

/// The form itself stays as it is, since other pages may have other resources.
TEST(PageContents, GiveAHostsCopyOfAFormWhatThatDrawsWith) {
    const TestDoc doc(onePage("/Form Do", "/XObject<</Form 5 0 R/Half 6 0 R>>",
                              {form("/Half Do", "/BBox[0 0 9 9]"), form("", "/BBox[0 0 9 9]")}));
    const PagePtr page = doc.page();
    QabObj given;
    QDEFormGetQabObj(QDEContentGetElem(QDPageAcquireQDEContent(page.get()), 0), &given);
    QDPageReleaseQDEContent(page.get());
    const TestDoc other;
    // Two ways of copying into another document and one within the same document must all bring
    // the missing resource along.
    for (const QabObj copy : {QabObjCopy(given, other.objects(), true), QabObjCopyEx1(given, other.objects()),
                              QabObjCopy(given, doc.objects(), true)})
        EXPECT_TRUE(isStream(get(get(get(copy, atom::Resources), atom::XObject), "Half"_atom)));
    // Neither reading nor copying may add resources to the originals.
    for (const int form : {5, 6}) EXPECT_FALSE(has(doc.obj(form), atom::Resources));
}

/// The resources of each page list only what its own text draws.
TEST(PageContents, GiveAFontWhatItDrawsWithOnAnyPage) {
    Objects objects = numberedPages(2);
    objects.push_back("<</Type/Font/Subtype/Type3/CharProcs<</a 8 0 R/b 9 0 R>>>>");
    for (const char* glyph : {"/A Do", "/UnreadSoFar Do"}) objects.push_back(stream("", glyph));
    objects.push_back("<</Font<</F 7 0 R>>/XObject<</A 8 0 R>>>>");
    objects.push_back("<</Font<</F 7 0 R>>/XObject<</UnreadSoFar 9 0 R>>>>");
    // The list counts from zero, so index 2 is object 3, the first page. Position 2 lies just
    // behind the opening brackets of its dictionary.
    objects[2].insert(2, "/Resources 10 0 R");
    objects[4].insert(2, "/Resources 11 0 R");
    const TestDoc doc(objects);
    const QabObj font = doc.obj(7);
    const PagePtr page = doc.page();
    QDPageAcquireQDEContent(page.get());
    // Reading alone leaves the font as it was, and only writing may give it resources.
    EXPECT_FALSE(has(font, atom::Resources));
    ASSERT_TRUE(QDPageSetQDEContent(page.get()));
    // One glyph needs A from the first page and the other needs a name that only the second page
    // lists. That page was never acquired, so the write has to look there as well.
    EXPECT_EQ(textOf(get(font, atom::Resources)), "<</XObject<</A 8 0 R/UnreadSoFar 9 0 R>>>>");
}

TEST(PageContents, GiveAFormThatPagesShareWhatItDrawsWithOnTheOneThatIsWritten) {
    Objects objects = numberedPages(2);
    objects.push_back(form("/Part Do", "/BBox[0 0 9 9]"));
    for (const int page : {2, 4}) {
        // The two pages give Part different meanings, marked with the numbers 2 and 4, so the
        // result shows whose resources the form received.
        objects[page].insert(2, formatted("/Resources<</XObject<</F 7 0 R/Part<</Number %d>>>>>>", page));
        objects[page + 1] = stream("", "/F Do");
    }
    const TestDoc doc(objects);
    const PagePtr first = doc.page(0), second = doc.page(1);
    QDPageAcquireQDEContent(first.get());
    QDPageAcquireQDEContent(second.get());
    ASSERT_TRUE(QDPageSetQDEContent(first.get()));
    // The second page is held too, but the page being written decides.
    EXPECT_EQ(textOf(get(doc.obj(7), atom::Resources)), "<</XObject<</Part<</Number 2>>>>>>");
}

/// Every font that does has all pages looked through for what it lacks.
TEST(PageContents, TakeFontsOfBitmapsForNoUsersOfResources) {
    // The glyph draws an inline image in abbreviated device gray and uses DeviceRGB, neither of
    // which has to be looked up in resources. The font must therefore stay without any.
    const TestDoc doc(onePage(
        "BT /T 1 Tf (a) Tj ET", "/Font<</T<</Type/Font/Subtype/Type3/FontBBox[0 0 9 9]/CharProcs<</a 5 0 R>>>>>>",
        {stream("", "BI/W 1/H 1/BPC 8/CS/G/F/AHx ID 00> EI /DeviceRGB cs 0 0 1 scn 0 0 9 9 re f")}));
    const PagePtr page = doc.page();
    const QabObj font = get(get(get(page->object, atom::Resources), atom::Font), atom::T);
    QDPageAcquireQDEContent(page.get());
    ASSERT_TRUE(QDPageSetQDEContent(page.get()));
    EXPECT_FALSE(has(font, atom::Resources));
}

TEST(PageContents, BringWhatAFormDrawsWithAlsoIfAnotherDrawsThatForm) {
    const TestDoc source(
        onePage("/Around Do /Inner Do", "/XObject<</Around 5 0 R/Inner 6 0 R/Fill 7 0 R>>",
                {form("", "/BBox[0 0 9 9]/Resources<</XObject<</Inner 6 0 R>>>>"),
                 form("/Fill Do", "/BBox[0 0 100 100]"), form("0 0 50 100 re f", "/BBox[0 0 100 100]/Resources<<>>")}));
    const TestDoc target(onePage(""));
    const PagePtr from = source.page(), to = target.page();
    const QDEContent read = QDPageAcquireQDEContent(from.get()), written = QDPageAcquireQDEContent(to.get());
    // Around comes first and has its own resources, which name Inner. Inner has none and takes
    // Fill from the page, so having met Inner by way of Around must not stop it from being given
    // Fill.
    for (const int index : {0, 1}) QDEContentAddElem(written, index, QDEContentGetElem(read, index));
    EXPECT_TRUE(QDPageSetQDEContent(to.get()));
    EXPECT_EQ(drawPage(target).differences(drawPage(source).pixels), 0U);
}

/// And nothing else, or a picture that a host takes off the page would stay in the file.
TEST(PageContents, HandOldResourcesToWhatUsesThem) {
    // The page itself draws the pattern, a form and the image. The font, the inner form, the
    // colour space and the layer are used only by things without resources, one of them the
    // appearance of an annotation.
    const TestDoc doc(
        Objects{"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                "<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]/Contents 4 0 R/Annots[<</AP<</N 6 0 R>>>>]"
                "/Resources<</Font<</F 7 0 R>>/Pattern<</P 5 0 R>>/XObject<</Form 8 0 R/Inner 9 0 R/Image 10 0 R>>"
                "/ColorSpace<</Mine[/CalGray<<>>]>>/Properties<</Layer<</Type/OCG>>>>>>>>",
                stream("", "/Pattern cs /P scn 0 0 50 50 re f /Form Do /Image Do"),
                stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9", "BT /F 9 Tf (a) Tj ET"),
                stream("/Subtype/Form/BBox[0 0 9 9]", "/OC /Layer BDC BI/W 1/H 1/BPC 8/CS/Mine ID a EI EMC"),
                "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>", stream("/Subtype/Form/BBox[0 0 9 9]", "/Inner Do"),
                stream("/Subtype/Form/BBox[0 0 9 9]", "BT /F 9 Tf (a) Tj ET"),
                stream("/Subtype/Image/Width 1/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8", "x")});
    const PagePtr page = doc.page();
    QDPageAcquireQDEContent(page.get());
    ASSERT_TRUE(QDPageSetQDEContent(page.get()));
    QDPageReleaseQDEContent(page.get());
    // Each heir gets exactly the names that its own stream uses. Form 8 draws 9 but does not
    // receive the font, because 9 has that itself, and nobody receives the image.
    const std::pair<uint32_t, const char*> heirs[] = {
        {5, "<</Font<</F 7 0 R>>>>"},
        {6, "<</ColorSpace<</Mine[/CalGray<<>>]>>/Properties<</Layer<</Type/OCG>>>>>>"},
        {8, "<</XObject<</Inner 9 0 R>>>>"},
        {9, "<</Font<</F 7 0 R>>>>"}};
    for (const auto& [heir, resources] : heirs) EXPECT_EQ(textOf(get(doc.obj(heir), atom::Resources)), resources);
}

TEST(PageContents, StayValidWhenASaveRenumbersTheDocument) {
    const TestDoc doc(
        Objects{"<</Type/Catalog/Pages 2 0 R/Layer 5 0 R>>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                "<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]/Contents 4 0 R/Resources<</Properties<</L 5 0 R>>"
                "/ExtGState<</Direct<</CA 0.5>>>>>>>>",
                stream("", "/OC /L BDC /Direct gs 0 0 5 5 re S EMC"), "<</Type/OCG/Name(Layer)>>"});
    const PagePtr page = doc.page();
    const QDEContainer container = QDEContentGetElem(QDPageAcquireQDEContent(page.get()), 0);
    const TempFolder folder;
    const PathPtr path(QUPathFromPlatformPath(folder.file("saved.pdf").c_str()));
    // The contents are held while this save gives objects new numbers, so every handle kept in the
    // elements has to follow.
    QDDocSave(doc, QDSaveFull | QDSaveLinearized, path.get(), nullptr, nullptr, nullptr);

    QabObj layer;
    ASSERT_TRUE(QDEContainerGetDict(container, &layer, nullptr));
    // The catalog names the same layer, and so tells which object it is after the save.
    EXPECT_TRUE(QabObjEqual(layer, get(catalogOf(doc), "Layer"_atom)));
    ASSERT_TRUE(QDPageSetQDEContent(page.get()));
    const auto states = pairsOf(get(get(page->object, atom::Resources), atom::ExtGState));
    // This graphics state stands directly in the resources and has no number to be followed by,
    // yet must still be written.
    EXPECT_TRUE(std::ranges::any_of(states, [](auto& state) { return getNumber(state.value, atom::CA) == 0.5F; }));
}

TEST(PageContents, KeepElementsThatWereOffThePageWhenItWasSaved) {
    const TestDoc doc(onePage("/Masked gs /Image Do",
                              "/ExtGState<</Masked<</SMask<</S/Alpha/G 6 0 R>>>>>>/XObject<</Image 5 0 R>>",
                              {stream("/Subtype/Image/Width 1/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8", "x"),
                               stream("/Subtype/Form/BBox[0 0 9 9]", "0 0 9 9 re f")}));
    const PagePtr page = doc.page();
    const QDEContent content = QDPageAcquireQDEContent(page.get());
    // The reference keeps the image after it leaves the page. Its soft mask comes from the
    // graphics state, so the mask's group has to last as well.
    const Ref image(static_cast<QDEElementRec*>(QDEContentGetElem(content, 0)));
    QDEContentRemoveElem(content, 0);
    ASSERT_TRUE(QDPageSetQDEContent(page.get()));
    const TempFolder folder;
    const PathPtr path(QUPathFromPlatformPath(folder.file("saved.pdf").c_str()));
    // At this point the written page no longer uses the image or its mask, so a full save has no
    // reason to keep them on the page's account.
    QDDocSave(doc, QDSaveFull, path.get(), nullptr, nullptr, nullptr);

    QDEContentAddElem(content, 0, image.get());
    ASSERT_TRUE(QDPageSetQDEContent(page.get()));
    const QabObj resources = get(page->object, atom::Resources);
    const auto images = pairsOf(get(resources, atom::XObject)), states = pairsOf(get(resources, atom::ExtGState));
    ASSERT_EQ(images.size(), 1U);
    EXPECT_EQ(readStream(images[0].value, 9), Bytes({'x'}));
    ASSERT_EQ(states.size(), 1U);
    EXPECT_TRUE(isStream(get(get(states[0].value, atom::SMask), atom::G)));

    // A resource that has gone for good is no reason to write a page without it.
    QabObjDestroy(images[0].value);
    QabObj own;
    QDEImageGetQabObj(image.get(), &own);
    QabObjDestroy(own);
    EXPECT_FALSE(QDPageSetQDEContent(page.get()));
}

TEST(PageContents, DoNotPileUp) {
    // Other contents may be alive already, so the counts below are taken relative to this one.
    const size_t before = countObjects("PDEContent");
    {
        const TestDoc doc(numberedPages(65));
        for (int32_t number = 0; number < 65; ++number) {
            const PagePtr page = doc.page(number);
            QDPageAcquireQDEContent(page.get());
            QDPageReleaseQDEContent(page.get());
        }
        // All 65 pages were read and released, but no more than 10 readings are kept.
        EXPECT_EQ(countObjects("PDEContent"), before + 10);
        QDEDocReleasePageContents(doc.objects());
        EXPECT_EQ(countObjects("PDEContent"), before);

        // This one is left without a release, and closing the document must still let it go.
        QDPageAcquireQDEContent(doc.page().get());
    }
    EXPECT_EQ(countObjects("PDEContent"), before);
}

}  // namespace
}  // namespace nimbrel::test
