// Elements that are written into other documents than the one that they come from.
#include "edit/guests.h"

#include <nimbrel/content_forms.h>
#include <nimbrel/content_images.h>
#include <nimbrel/content_pages.h>
#include <nimbrel/content_paths.h>
#include <nimbrel/save.h>

#include "common/document_fixture.h"
#include "edit/form.h"
#include "edit/images/image.h"
#include "objects/copy.h"

namespace nimbrel::test {
namespace {

using ElementPtr = Ref<QDEElementRec>;

// The copy comes with a reference that belongs to the caller, so it is adopted. Elements that a
// content merely lends out are wrapped with the counting constructor elsewhere in these tests.
ElementPtr copyOf(QDEElement element) {
    return ElementPtr::adopt(static_cast<QDEElementRec*>(QDEElementCopy(element, QDECopyState)));
}

/// A page with a picture, a half transparent one, and a form that shows both.
Objects pageWithPictures() {
    // The added objects are the picture as 5, the form as 6 and the graphics state as 7. The form
    // has the same resources as the page, itself included, so whoever follows them meets a cycle.
    const std::string image = stream("/Subtype/Image/Width 1/Height 1/ColorSpace/DeviceRGB/BitsPerComponent 8", "abc");
    const std::string resources = "/XObject<</I 5 0 R/F 6 0 R>>/ExtGState<</G 7 0 R>>";
    return onePage("/I Do /F Do /G gs /I Do", resources,
                   {image, stream("/Subtype/Form/BBox[0 0 9 9]/Resources<<" + resources + ">>", "/I Do /G gs /I Do"),
                    "<</ca 0.5>>"});
}

/// Adds elements to the first page of a document and writes it.
void put(const TestDoc& doc, const std::vector<ElementPtr>& elements) {
    // The page is held until the content is written. INT32_MAX puts each element after the last
    // one, and an empty list simply writes the page again, which several tests use.
    const PagePtr page = doc.page();
    const QDEContent content = QDPageAcquireQDEContent(page.get());
    for (const ElementPtr& element : elements) QDEContentAddElem(content, INT32_MAX, element.get());
    ASSERT_TRUE(QDPageSetQDEContent(page.get()));
}

/// The data of all streams and the opacities that resources lead to.
std::string lookOf(QabObj resources) {
    std::string look;
    // The walk goes through nested forms too, so a change to a picture inside a form shows up. For
    // the page above, the result contains "abc;" for the picture and "0.5;" for the opacity.
    for (const QabObj object : indirectObjectsFrom(resources)) {
        if (isStream(object)) look += std::string(asText(*readStream(object, 99))) + ";";
        if (has(object, atom::ca)) look += formatted("%g;", *getNumber(object, atom::ca));
    }
    return look;
}

std::string lookOf(const TestDoc& doc) { return lookOf(get(doc.page()->object, atom::Resources)); }

TEST(GuestElements, AreChangedWhereTheyAre) {
    // Each change works directly on an element or on something it refers to: the picture, the
    // form's content, a picture within that content, or the opacity in the graphics state.
    const std::function<void(QDEElement image, QDEElement form, QDEElement faint)> changes[] = {
        [](QDEElement image, QDEElement, QDEElement) { QDEImageRedact(image, nullptr); },
        [](QDEElement, QDEElement form, QDEElement) { QDEFormSetContent(form, QDEObjNew<QDEContentRec>().get()); },
        [](QDEElement, QDEElement form, QDEElement) {
            // The form hands over a reference to its content, which is adopted here so that it
            // gets released. Index 1 is the half transparent picture inside.
            const auto content = Ref<QDEContentRec>::adopt(static_cast<QDEContentRec*>(QDEFormGetContent(form)));
            QDEImageRedact(QDEContentGetElem(content.get(), 1), nullptr);
        },
        [](QDEElement, QDEElement, QDEElement faint) {
            QDEGraphicState state;
            // The state that is filled in refers to the element's own extended graphics state, so
            // setting the opacity there changes the element without writing the state back.
            QDEElementGetGState(faint, &state, sizeof state);
            QDEExtGStateSetOpacityFill(state.extGState, QUFixedOne);
        }};
    for (const auto& change : changes) {
        const TestDoc source(pageWithPictures()), doc;
        const QDEContent content = QDPageAcquireQDEContent(source.page().get());
        // Indexes 0 to 2 are the picture, the form and the half transparent picture, in the order
        // in which the page draws them.
        std::vector<ElementPtr> own, copies;
        for (int32_t index = 0; index < 3; ++index) {
            own.emplace_back(static_cast<QDEElementRec*>(QDEContentGetElem(content, index)));
            copies.push_back(copyOf(own.back().get()));
        }
        // The form is read before it gets another home.
        QDERelease(QDEFormGetContent(copies[1].get()));
        put(doc, copies);
        const std::string look = lookOf(source), before = lookOf(doc);
        // Changing the copies must leave the source alone and show in the other document at once,
        // without its page being written again.
        change(copies[0].get(), copies[1].get(), copies[2].get());
        EXPECT_EQ(lookOf(source), look);
        const std::string after = lookOf(doc);
        EXPECT_NE(after, before);

        // And nothing that happens to the source later comes along.
        change(own[0].get(), own[1].get(), own[2].get());
        EXPECT_NE(lookOf(source), look);
        // Writing the page again gives it a chance to fetch something from the source. What it
        // shows must still be the state from before the source changed.
        put(doc, {});
        EXPECT_EQ(lookOf(doc), after);
    }
}

/// The next document may lie where the closed one was.
TEST(GuestElements, OfAClosedDocumentAreNotTakenForThoseOfTheNext) {
    // Whether a new document gets the address of the closed one is up to chance, so the test tries
    // several times.
    for (int round = 0; round < 20; ++round) {
        ElementPtr path;
        {
            const TestDoc closing(onePage("0 0 9 9 re f"));
            // The path is the page's own element, not a copy, and the counted reference keeps it
            // alive after its document has closed.
            path = ElementPtr(
                static_cast<QDEElementRec*>(QDEContentGetElem(QDPageAcquireQDEContent(closing.page().get()), 0)));
        }
        const TestDoc doc;
        put(doc, {path});
        // The path must be treated as a guest, so the page holds another object in its place.
        // Finding the same pointer would mean that it was taken for an element of this document.
        EXPECT_NE(QDEContentGetElem(QDPageAcquireQDEContent(doc.page().get()), 0), path.get()) << round;
    }
}

TEST(GuestElements, KeepThePropertyListsThatTheyShare) {
    const auto newContainer = [](QabObj list) {
        return ElementPtr::adopt(static_cast<QDEElementRec*>(QDEContainerCreate(atom::P, &list, true)));
    };
    ElementPtr made;
    {
        const TestDoc closing(onePage("/P<</MCID 3>>BDC 0 0 9 9 re f EMC"));
        QabObj list;
        QDEContainerGetDict(QDEContentGetElem(QDPageAcquireQDEContent(closing.page().get()), 0), &list, nullptr);
        made = newContainer(list);
        // This container is released as soon as it is made. The list that it shared with the first
        // must survive that, which the next line checks.
        newContainer(list);
        EXPECT_EQ(getInt(list, atom::MCID), 3) << "another that had it has gone";
    }
    QabObj list;
    // The list is asked for again after the document that it came from has closed, so the
    // container must have kept it by its own means.
    QDEContainerGetDict(made.get(), &list, nullptr);
    EXPECT_EQ(getInt(list, atom::MCID), 3);
}

TEST(GuestElements, ThatBelongToAPageGoOnDoingSo) {
    const TestDoc source(pageWithPictures()), doc;
    // Unlike a copy, this is the element of the source's page itself, so changing it later has to
    // affect the source and not the document that it was put into.
    const ElementPtr image(
        static_cast<QDEElementRec*>(QDEContentGetElem(QDPageAcquireQDEContent(source.page().get()), 0)));
    put(doc, {image});
    const std::string before = lookOf(doc);
    QDEImageRedact(image.get(), nullptr);
    EXPECT_EQ(lookOf(source).find("abc"), std::string::npos);
    EXPECT_EQ(lookOf(doc), before);

    // And so does one that a host goes on to write into another document.
    const TestDoc other;
    const ElementPtr copy = copyOf(image.get());
    put(doc, {copy});
    // The count is taken once the picture is in the document. If its object has an ID below this
    // count at the end, writing the page again has used the old object and not added another.
    const size_t objects = QabDocGetObjCount(doc.objects());
    put(other, {copy});
    put(doc, {});
    const QabObj picture = pairsOf(get(get(doc.page()->object, atom::Resources), atom::XObject))[1].value;
    EXPECT_LT(QabObjGetID(picture), objects);
}

TEST(GuestElements, BringAFontThatDrawsPicturesOnceHoweverOftenTheirPageIsWritten) {
    // The font is object 5, its one glyph 6, and the picture that the glyph draws 7. Carrying the
    // font into another document thus means carrying a chain of objects.
    const std::string font =
        "<</Type/Font/Subtype/Type3/FontMatrix[1 0 0 1 0 0]/FontBBox[0 0 1 1]/FirstChar 97/LastChar 97/Widths[1]"
        "/Encoding<</Differences[97/a]>>/CharProcs<</a 6 0 R>>/Resources<</XObject<</I 7 0 R>>>>>>";
    const TestDoc source(onePage("BT /T 1 Tf (a) Tj ET", "/Font<</T 5 0 R>>",
                                 {font, stream("", "1 0 d0 /I Do"), stream("/Subtype/Image/Width 1/Height 1", "a")}));
    const ElementPtr text = copyOf(QDEContentGetElem(QDPageAcquireQDEContent(source.page().get()), 0));
    const TestDoc doc, other;
    const auto fontOf = [](const TestDoc& doc) {
        return pairsOf(get(get(doc.page()->object, atom::Resources), atom::Font)).at(0).value;
    };
    put(doc, {text});
    const QabObj first = fontOf(doc);
    // The text visits another document in between, which must get a font object of its own. Back
    // in the first one, the font written earlier must be found again and not brought in a second
    // time.
    put(other, {text});
    EXPECT_EQ(QabObjGetDoc(fontOf(other)), other.objects());
    put(doc, {});
    EXPECT_TRUE(QabObjEqual(fontOf(doc), first));
}

TEST(GuestElements, StayOneObjectOnAllPagesThatAHostPutsThemOn) {
    MemoryStream profile(asBytes("profile"));
    const QDEICCBasedParams params{.size = sizeof params, .profile = &profile, .components = 3};
    const QDEColorSpaceParams spaceParams{.iccBased = &params};
    const auto space =
        Ref<QDEColorSpaceRec>::adopt(static_cast<QDEColorSpaceRec*>(QDEColorSpaceCreate(atom::ICCBased, &spaceParams)));
    const QDEImageAttrs attrs{.flags = QDEImageExternal, .width = 1, .height = 1, .bitsPerComponent = 8};
    // Both images have the same data and color space, so nothing but their identity tells them
    // apart. They must not be merged into one object, while their color space must be.
    const auto newImage = [&] {
        return ElementPtr::adopt(static_cast<QDEElementRec*>(
            QDEImageCreate(&attrs, sizeof attrs, &fixedIdentity, 0, space.get(), nullptr, nullptr, nullptr, "abc", 3)));
    };
    const ElementPtr image = newImage(), other = newImage();
    const TestDoc doc(numberedPages(4));
    std::vector<QabObj> images, spaces;
    for (int32_t number = 0; number < 4; ++number) {
        const PagePtr page = doc.page(number);
        QDEContent content = QDPageAcquireQDEContent(page.get());
        // Page 0 gets the image itself, pages 1 and 2 get copies of it, and page 3 gets the other
        // image. Index 0 puts it after the page's first element, which is why it is at index 1
        // below.
        QDEContentAddElem(content, 0, (number == 0 ? image : number == 3 ? other : copyOf(image.get())).get());
        ASSERT_TRUE(QDPageSetQDEContent(page.get()));
        QDPageReleaseQDEContent(page.get());
        images.push_back(pairsOf(get(get(page->object, atom::Resources), atom::XObject))[0].value);
        spaces.push_back(get(images[number], atom::ColorSpace));
        EXPECT_TRUE(isArray(spaces[number]) && QabObjEqual(spaces[number], spaces[0]));
        // Page 1 shares the object of page 0. Page 2 cannot, since the object has been redacted by
        // then, and page 3 has a different image.
        EXPECT_EQ(QabObjEqual(images[number], images[0]), number < 2) << number;

        // What one page shows of it now, the next must not take for the image.
        if (number == 1) QDEImageRedact(QDEContentGetElem(QDPageAcquireQDEContent(page.get()), 1), nullptr);
    }
    // Reading the first page back and writing it unchanged must keep the object that is there.
    const PagePtr first = doc.page(0);
    QDPageAcquireQDEContent(first.get());
    ASSERT_TRUE(QDPageSetQDEContent(first.get()));
    EXPECT_TRUE(QabObjEqual(pairsOf(get(get(first->object, atom::Resources), atom::XObject))[0].value, images[0]));

    const TempFolder folder;
    const PathPtr path(QUPathFromPlatformPath(folder.file("saved.pdf").c_str()));
    QDDocSave(doc, QDSaveFull | QDSaveLinearized, path.get(), nullptr, nullptr, nullptr);
    // The save has renumbered the objects. Another copy of the untouched image must still be
    // recognized as the one on the third page, whose object is looked up afresh for that reason.
    put(doc, {copyOf(image.get())});
    const QabObj third = pairsOf(get(get(doc.page(2)->object, atom::Resources), atom::XObject))[0].value;
    const auto onFirst = pairsOf(get(get(first->object, atom::Resources), atom::XObject));
    // The first page now has more than one picture, so the shared object may be any of its
    // entries.
    EXPECT_TRUE(std::ranges::any_of(onFirst, [&](const DictPair& entry) { return QabObjEqual(entry.value, third); }));
}

TEST(GuestElements, StayAsTheyWereWrittenWhenTheHostChangesThemForTheNextPage) {
    const ElementPtr path = ElementPtr::adopt(static_cast<QDEElementRec*>(QDEPathCreate()));
    QDEPathAddSegment(path.get(), QDERect, 0, 0, QUFixedOne, QUFixedOne, 0, 0);
    QDEPathSetPaintOp(path.get(), QDEPathFill);
    const TestDoc doc(numberedPages(3));
    QUFixedMatrix matrix = fixedIdentity;
    for (int32_t number = 0; number < 3; ++number) {
        const PagePtr page = doc.page(number);
        // One and the same path is moved by 0, 1 and 2 units before it goes onto the pages, so
        // each page shows by its offset which state was written.
        matrix.h = number * QUFixedOne;
        QDEElementSetMatrix(path.get(), &matrix);
        QDEContentAddElem(QDPageAcquireQDEContent(page.get()), -1, path.get());
        ASSERT_TRUE(QDPageSetQDEContent(page.get()));
        QDPageReleaseQDEContent(page.get());
    }
    // The pages are read when the path has its last matrix. If they still referred to it, all
    // three would report 2.
    for (int32_t number = 0; number < 3; ++number) {
        QDEElementGetMatrix(QDEContentGetElem(QDPageAcquireQDEContent(doc.page(number).get()), 0), &matrix);
        EXPECT_EQ(matrix.h, number * QUFixedOne);
    }
}

TEST(GuestElements, StayOnPagesThatWereWrittenBeforeTheyCame) {
    const ElementPtr path = ElementPtr::adopt(static_cast<QDEElementRec*>(QDEPathCreate()));
    const TestDoc doc(numberedPages(3));
    const auto onEachPage = [&](const std::function<void(QDPage, QDEContent)>& action) {
        for (int32_t number = 0; number < 3; ++number) {
            const PagePtr page = doc.page(number);
            action(page.get(), QDPageAcquireQDEContent(page.get()));
            QDPageReleaseQDEContent(page.get());
        }
    };
    onEachPage([](QDPage page, QDEContent) { ASSERT_TRUE(QDPageSetQDEContent(page)); });
    // The path is added in a pass of its own and not written. The next pass finds it there, so a
    // content keeps its unwritten changes when the page has released it.
    onEachPage([&](QDPage, QDEContent content) { QDEContentAddElem(content, -1, path.get()); });
    onEachPage([&](QDPage page, QDEContent content) {
        EXPECT_EQ(QDEContentGetElem(content, 0), path.get());
        ASSERT_TRUE(QDPageSetQDEContent(page));
    });
}

TEST(GuestElements, StayOneObjectWithWhatIsInThem) {
    const auto form = QDEObjNew<QDEFormRec>();
    // The form starts out in the scratch document, so it is a guest on both pages, just like the
    // picture that outlives its own document.
    form->xobject = QDEWrapperCacheLookup<QDEXObjectRec>(
        makeStream(QDEScratchDocGet(), {}, makeDict(QDEScratchDocGet(), {{atom::Subtype, makeName(atom::Form)}})));
    const ElementPtr image = [] {
        const TestDoc closing(pageWithPictures());
        return copyOf(QDEContentGetElem(QDPageAcquireQDEContent(closing.page().get()), 0));
    }();
    const auto content = QDEObjNew<QDEContentRec>();
    content->elements.push_back(image);
    QDEFormSetContent(form.get(), content.get());

    const TestDoc doc(numberedPages(2));
    std::vector<QabObj> drawn;
    for (const int32_t number : {0, 1}) {
        const PagePtr page = doc.page(number);
        // The picture is used twice on each page, directly and inside the form, and both pages get
        // the same two elements.
        for (const ElementPtr& element : {ElementPtr(form), image})
            QDEContentAddElem(QDPageAcquireQDEContent(page.get()), INT32_MAX, element.get());
        ASSERT_TRUE(QDPageSetQDEContent(page.get()));
        for (const auto& [name, xobject] : pairsOf(get(get(page->object, atom::Resources), atom::XObject)))
            drawn.push_back(xobject);
    }
    // Each page contributes the form and the picture in the same order, so entries 0 and 2 belong
    // together, as do 1 and 3.
    ASSERT_EQ(drawn.size(), 4u);
    EXPECT_TRUE(QabObjEqual(drawn[0], drawn[2]) && QabObjEqual(drawn[1], drawn[3]));
}

TEST(GuestElements, OnAPageThatIsHeldShowWhatAnotherHasChanged) {
    // The position of a change is also that of the element it suits: the picture, the form and the
    // half transparent picture.
    const std::function<void(QDEContent)> changes[] = {
        [](QDEContent content) { QDEImageRedact(QDEContentGetElem(content, 0), nullptr); },
        [](QDEContent content) { QDEFormSetContent(QDEContentGetElem(content, 0), QDEObjNew<QDEContentRec>().get()); },
        [](QDEContent content) {
            QDEGraphicState state;
            QDEElementGetGState(QDEContentGetElem(content, 0), &state, sizeof state);
            QDEExtGStateSetOpacityFill(state.extGState, QUFixedOne);
        }};
    for (int32_t index = 0; index < 3; ++index) {
        // What has outlived its document is a host's own.
        ElementPtr made;
        {
            const TestDoc closing(pageWithPictures());
            made = copyOf(QDEContentGetElem(QDPageAcquireQDEContent(closing.page().get()), index));
        }
        const TestDoc doc(numberedPages(3));
        const PagePtr first = doc.page(0), held = doc.page(1), last = doc.page(2);
        const auto put = [&](const PagePtr& page) {
            // With -1 the element goes to the front, so that the changes find it at index 0. The
            // content is not released here, which is what makes the second page a held one.
            QDEContentAddElem(QDPageAcquireQDEContent(page.get()), -1, made.get());
            EXPECT_TRUE(QDPageSetQDEContent(page.get()));
        };
        put(first);
        put(held);
        const auto resourcesOf = [](const PagePtr& page) { return lookOf(get(page->object, atom::Resources)); };
        const std::string original = resourcesOf(held);
        // The first page gives up its content and acquires it again, so the change is made to what
        // the page shows and not to the host's element.
        QDPageReleaseQDEContent(first.get());
        changes[index](QDPageAcquireQDEContent(first.get()));
        const std::string changed = resourcesOf(held);
        EXPECT_NE(changed, original);
        // The held content dates from before the change. Writing it must not bring the old look
        // back, neither the first time nor when it is repeated.
        for (int times = 0; times < 2; ++times) {
            ASSERT_TRUE(QDPageSetQDEContent(held.get()));
            EXPECT_EQ(resourcesOf(held), changed);
        }

        // The host's own is as it was made.
        put(last);
        EXPECT_EQ(resourcesOf(last), original);
    }
}

TEST(GuestElements, AreChangedOnThatPageOnlyWhereTheyAreLookedUp) {
    const TestDoc source(onePage("0 0 50 50 re f"));
    const ElementPtr read(
        static_cast<QDEElementRec*>(QDEContentGetElem(QDPageAcquireQDEContent(source.page().get()), 0)));
    // The same must hold for a page's own element and for a copy. The copy is made before the
    // first round, so both start from the unchanged path.
    for (const ElementPtr& path : {read, copyOf(read.get())}) {
        const TestDoc doc(numberedPages(3));
        // Returns the page's content stream after the change, so that pages can be compared by
        // what was written to them.
        const auto rewrite = [&](int32_t number, const std::function<void(QDEContent)>& change) {
            const PagePtr page = doc.page(number);
            change(QDPageAcquireQDEContent(page.get()));
            EXPECT_TRUE(QDPageSetQDEContent(page.get()));
            QDPageReleaseQDEContent(page.get());
            return std::string(asText(*readStream(get(page->object, atom::Contents), 999)));
        };
        std::string written[3];
        for (int32_t number = 0; number < 3; ++number)
            written[number] = rewrite(number, [&](auto content) { QDEContentAddElem(content, -1, path.get()); });
        const auto stroke = [](auto content) { QDEPathSetPaintOp(QDEContentGetElem(content, 0), QDEPathStroke); };
        EXPECT_NE(rewrite(1, stroke), written[1]);
        // Pages 0 and 2 are written again without a change, and their streams must be the same as
        // before although page 1 now strokes the path.
        for (const int32_t number : {0, 2}) EXPECT_EQ(rewrite(number, [](QDEContent) {}), written[number]);
        // The source's element must still be filled, since the paint was changed on one page of
        // another document.
        EXPECT_EQ(QDEPathGetPaintOp(read.get()), uint32_t(QDEPathFill));
    }
}

}  // namespace
}  // namespace nimbrel::test
