// The ways in which a host draws a page, and asks about it.
#include <nimbrel/fonts.h>
#include <nimbrel/graphics.h>
#include <nimbrel/memory.h>
#include <nimbrel/save.h>

#include <thread>

#include "common/picture.h"
#include "common/racing_clock.h"
#include "common/sample_data.h"
#include "common/small_bounds.h"
#include "content/display_list/cache.h"
#include "content/page/memory_target.h"
#include "content/page/page_draw.h"
#include "filters/jpx.h"

namespace nimbrel::test {
namespace {

// Draws small PDF pages built from text through the library's C interface and compares the pixels,
// return codes and cache sizes with what is expected. Most tests build a TestDoc, open a page, and
// either let Picture or drawPage draw it at once or step a progress handle through begin, repeated
// intervals and end. The cache of display lists is shared state that outlives a single draw, so
// tests that shrink its budget put the default back before they finish. A RacingClock in scope
// makes short time limits run out, which lets the sliced tests stop in the middle of a page. The
// PageQueries tests at the end ask for bounds, transparency and colour use without looking at
// pixels.
constexpr QUFixedRect rectOf(int left, int bottom, int right, int top) {
    return {left * QUFixedOne, top * QUFixedOne, right * QUFixedOne, bottom * QUFixedOne};
}

// Prints in the order left, bottom, right, top, which is that of a PDF rectangle and not that of
// the struct's initializer in rectOf. Expected strings can thus be read like a Rect entry.
std::string textOf(const QUFixedRect& r) {
    return formatted("%g %g %g %g", toFloat(r.left), toFloat(r.bottom), toFloat(r.right), toFloat(r.top));
}

// Starts a draw that paints straight into the picture's own pixels, so the picture has to stay
// alive and in place until the handle has been ended. No clip rectangle, callback or extra scale
// is passed.
QDPageDrawProgress beginDraw(Picture& picture, QDPage page, uint32_t flags = 0) {
    return QDPageDrawBegin(page, &picture.matrix, flags, nullptr, 0, &picture.desc, picture.pixels.data(), nullptr,
                           nullptr, QUFixedOne);
}

/// A moved form, a rotated clip, text, an image and a group, on a turned page with an offset crop box.
Objects busyPage() {
    // The crop box is 200 wide and 180 high, so the quarter turn gives a picture 180 wide and 200
    // high. The form's BBox of 20 units, doubled by its Matrix and moved by 10 and then 120, shows
    // as a square from 130 to 170 both ways, although its content paints 30 units.
    return onePage(
        "q 1 0 0 1 120 120 cm /X Do Q q .7 .7 -.7 .7 60 20 cm 0 0 40 40 re W n .7 -.7 .7 .7 0 0 cm "
        "0 0 1 rg -24 4 48 48 re f Q q 20 100 80 90 re W n BT/F 30 Tf 30 150 Td(Abc)Tj ET Q "
        "q 40 0 0 40 140 30 cm BI/W 1/H 1/BPC 8/CS/RGB/F/AHx ID 00FF00> EI Q /H gs 1 0 1 rg 100 50 60 90 re f",
        "/XObject<</X 5 0 R>>/Font<</F<</Subtype/Type1/BaseFont/Helvetica>>>>/ExtGState<</H<</ca .5>>>>",
        {form("1 0 0 rg 0 0 30 30 re f", "/BBox[0 0 20 20]/Matrix[2 0 0 2 10 10]")},
        "/MediaBox[0 0 220 220]/CropBox[10 20 210 200]/Rotate 90");
}

TEST(PageDraw, AgreesWithAnotherRenderer) {
    const TestDoc doc(busyPage());
    const Picture ours = drawPage(doc);
    // At 72 dots per inch one pixel is one unit, the scale of our own picture. Passing our size
    // lets the two buffers be compared byte for byte.
    const std::string witness = pixelsFrom("pdftoppm -r 72 -cropbox " + doc.file().path(), ours.pixels.size());
    // Two renderers smooth edges differently, so small deviations are tolerated and just one value
    // in 200 may be far off.
    EXPECT_LT(ours.differences(asBytes(witness), 128), ours.pixels.size() / 200);
}

TEST(PageDraw, GivesOnePictureAtFirstFromTheCacheInSlicesAndInTiles) {
    const TestDoc doc(busyPage());
    const PagePtr page = doc.page();
    const Picture first = drawPage(doc);
    // The first draw has to leave a list behind, or the next comparison would not exercise the
    // cache at all.
    EXPECT_GT(QDDisplayListCacheBytes(doc.objects()), 0u);
    EXPECT_EQ(first.differences(drawPage(doc).pixels), 0u);

    Picture tiled(page.get());
    // Five columns of 40 and six rows of 30 cover the crop box exactly, from 10 to 210 and from 20
    // to 200. The tiles are given in page space, before the turn, and are drawn into one picture.
    for (int x = 10; x < 210; x += 40) {
        for (int y = 20; y < 200; y += 30) {
            const QUFixedRect tile = rectOf(x, y, x + 40, y + 30);
            tiled.draw(page.get(), 0, &tile);
        }
    }
    // Where a tile's edge cuts through smoothed pixels, rounding may shift a value slightly, hence
    // the tolerance of 2. The repeated and the sliced draws get none.
    EXPECT_EQ(first.differences(tiled.pixels, 2), 0u);

    // Announces a change of contents, so that the sliced draw below starts afresh instead of
    // replaying the list that the earlier draws left.
    QDPageNotifyContentsDidChange(page.get());
    const RacingClock clock;
    Picture sliced(page.get());
    const QDPageDrawProgress progress = beginDraw(sliced, page.get());
    // Starts at 1 because the call that ends the loop is not counted inside it.
    int slices = 1;
    while (QDPageDrawInterval(progress, 10) == QDDrawUnfinished) ++slices;
    // Asking again after the end must repeat the answer. It also shows that the loop stopped by
    // finishing and not by failing.
    EXPECT_EQ(QDPageDrawInterval(progress, 10), QDDrawFinished);
    QDPageDrawEnd(progress, QDDrawFinished);
    // Guards the test itself: if the clock let the page finish in a few slices, the comparison
    // below would say little about resuming.
    EXPECT_GT(slices, 20);
    EXPECT_EQ(first.differences(sliced.pixels), 0u);
}

TEST(PageDraw, DrawsEachTileAsAPartOfTheWholePage) {
    // Each content crosses the borders between tiles at 50. The flat image is the tightest case:
    // it hangs .48 down from 50.2, so it spans 49.72 to 50.2 and touches the rows on both sides of
    // the border.
    const std::string_view contents[] = {
        "1 w 10 50 m 90 50 l 50 10 m 50 90 l S",
        "BT /F 20 Tf 30.5 45.5 Td (HHH) Tj ET",
        "3 w 3 3 m 140 20 -40 80 97 97 c S 0 0 m 97 31 l 10 95 l f",
        "90 0 0 85 5.3 4.7 cm /I Do",
        "60 20 -15 50 30 20 cm /I Do",
        "100 0 0 -.48 0 50.2 cm /I Do",
        "/S sh",
    };
    std::string samples;
    // A multiplicative generator gives repeatable noise, so that a sample picked one place off
    // would show. The first value is 1 * 75 = 75, which shifted by 3 gives the sample 9. The
    // product stays below 65537 * 75 and fits 32 bits.
    for (uint32_t i = 0, value = 1; i < 170 * 130; ++i) samples += char((value = value * 75 % 65537) >> 3);
    constexpr int tileSize = 50;
    for (const std::string_view content : contents) {
        // onePage numbers the objects it is given from 5 on, so the image is 5, the shading 6 and
        // the shading's function 7. The references in the resources depend on that order.
        const TestDoc doc(
            onePage(content, "/Font<</F<</Subtype/Type1/BaseFont/Helvetica>>>>/XObject<</I 5 0 R>>/Shading<</S 6 0 R>>",
                    {stream("/Subtype/Image/Width 170/Height 130/ColorSpace/DeviceGray/BitsPerComponent 8", samples),
                     "<</ShadingType 1/ColorSpace/DeviceGray/Matrix[90 9 -9 80 11 3]/Function 7 0 R>>",
                     stream("/FunctionType 4/Domain[0 1 0 1]/Range[0 1]", "{mul 2000 mul sin abs}")}));
        const PagePtr page = doc.page();
        const Picture whole = drawPage(doc);
        for (const int left : {0, tileSize}) {
            for (const int bottom : {0, tileSize}) {
                Picture tile(page.get());
                // Just the size is cut to 50 by 50. The buffer made for the whole page is kept,
                // and with it the layout in which at() reads the rows.
                tile.desc.width = tile.desc.height = tileSize;
                // Moves the tile's lower left corner to the origin. For left = 50, the page's
                // column 50 becomes column 0 of the tile.
                tile.matrix.h -= float(left);
                tile.matrix.v -= float(bottom);
                tile.draw(page.get());
                int differences = 0;
                for (int x = 0; x < tileSize; ++x)
                    for (int y = 0; y < tileSize; ++y) differences += tile.at(x, y) != whole.at(left + x, bottom + y);
                // No tolerance here, unlike the tiles of the earlier test: a host that scrolls by
                // redrawing parts would show any change as a seam.
                EXPECT_EQ(differences, 0) << content << " at " << left << ' ' << bottom;
            }
        }
    }
}

TEST(PageDraw, ShowsWhatThereIsOfAGroupWhenEndedEarly) {
    std::string content = "1 0 0 rg 0 0 9 9 re f";
    // Two hundred operators that paint nothing keep the group open long after its red square is
    // done, so the draw can be stopped inside it.
    for (int i = 0; i < 100; ++i) content += " q Q";
    const TestDoc doc(onePage("/H gs /X Do", "/XObject<</X 5 0 R>>/ExtGState<</H<</ca .5>>>>",
                              {form(content, "/BBox[0 0 100 100]/Group<</S/Transparency>>")}));
    const PagePtr page = doc.page();
    const RacingClock clock;
    Picture picture(page.get());
    const QDPageDrawProgress progress = beginDraw(picture, page.get());
    // Asserts that the draw is still under way after ten slices. Had it finished, ending it would
    // prove nothing about an open group.
    for (int i = 0; i < 10; ++i) ASSERT_EQ(QDPageDrawInterval(progress, 10), QDDrawUnfinished);
    QDPageDrawEnd(progress, QDDrawFinished);
    // Ending composites what the group holds so far at its opacity of one half: red over white
    // leaves 255 in red and about 128 in green and blue.
    EXPECT_EQ(picture.at(5, 5), Color{0xFF8080});
}

TEST(PageDraw, FailsWhenALinearizedSaveComesBetweenSlices) {
    const TestDoc doc(busyPage());
    const PagePtr page = doc.page();
    const RacingClock clock;
    Picture picture(page.get());
    const QDPageDrawProgress progress = beginDraw(picture, page.get());
    // Fifteen unfinished slices make sure that the save falls in the middle of the page.
    for (int i = 0; i < 15; ++i) ASSERT_EQ(QDPageDrawInterval(progress, 10), QDDrawUnfinished);
    const TestFile saved("");
    // A linearized save rearranges the document's objects, so a draw that has stopped halfway
    // cannot count on what it had reached.
    QDDocSave(doc, QDSaveFull | QDSaveLinearized, saved.pathName(), nullptr, nullptr, nullptr);
    EXPECT_EQ(QDPageDrawInterval(progress, 10), QDDrawFailed);
    // A draw that failed still has to be ended, since its handle remains the caller's to give
    // back.
    QDPageDrawEndEx(progress, QDDrawFinished);
}

TEST(PageDraw, CanBeEndedWhenItsDocumentHasClosed) {
    const RacingClock clock;
    // Declared outside the block so that the pixels outlive the document. The handles still refer
    // to them after the page and document have gone.
    std::optional<Picture> picture;
    QDPageDrawProgress unfinished, finished;
    {
        const TestDoc doc(busyPage());
        const PagePtr page = doc.page();
        picture.emplace(page.get());
        unfinished = beginDraw(*picture, page.get());
        // Two draws on the same picture cover both states in which a handle can outlive its
        // document, halfway and complete.
        finished = beginDraw(*picture, page.get());
        ASSERT_EQ(QDPageDrawInterval(unfinished, 10), QDDrawUnfinished);
        while (QDPageDrawInterval(finished, 1000) == QDDrawUnfinished) {
        }
    }
    // With the document closed, a further slice has to report failure instead of reaching for the
    // page.
    EXPECT_EQ(QDPageDrawInterval(unfinished, 10), QDDrawFailed);
    // Ending is still required, and null means that there are no font errors to hand over.
    EXPECT_EQ(QDPageDrawEndEx(unfinished, QDDrawFinished), nullptr);
    EXPECT_EQ(QDPageDrawEndEx(finished, QDDrawFinished), nullptr);
}

TEST(PageDraw, ShowsResourcesThatAnotherPageHasAdded) {
    Objects objects = numberedPages(2);
    // The vector counts from 0, so places 3 and 5 are objects 4 and 6, the contents of the two
    // pages. Both now call for a form that no resources name yet.
    for (const int contents : {3, 5}) objects[contents] = stream("", "/Late Do");
    // Becomes object 7, the one that is added under the name Late further down.
    objects.push_back(form("0 0 50 50 re f"));
    const TestDoc doc(objects);
    const PagePtr first = doc.page(0), second = doc.page(1);
    // An unknown name draws nothing. This draw also gives the cache a chance to keep a list
    // without the form, which the next one must not replay.
    EXPECT_EQ(drawPage(doc).at(10, 10), white);
    // Added through the second page, yet looked for on the first: the two take their resources
    // from the same place, so the change has to reach both.
    QDPageAddQabResource(second.get(), "XObject", "Late", doc.obj(7));
    EXPECT_EQ(drawPage(doc).at(10, 10), black);
}

TEST(PageDraw, TimesItsStepsForTheLog) {
    const TestDoc doc(onePage("0 0 9 9 re S 0 0 9 9 re S 0 0 9 9 re f"));
    const PagePtr page = doc.page();
    Picture picture(page.get());
    const SurfacePtr surface = QDSurfaceFromBitmapDesc(picture.desc, picture.pixels.data());
    const RacingClock clock;
    // Goes below the C interface, since the timings are reached through the session of a
    // PageDrawing.
    PageDrawing draw(page.get(), *surface, {});
    DrawTimings& timings = draw.context().session().timings;
    // Has to be set before the run, as timing is asked for and not a matter of course.
    timings.wanted = true;
    draw.run(noTimeLimit);
    // Compares and does not measure: two strokes against one fill of the same square, under a
    // clock that moves on as it is read, must give the larger sum to the strokes.
    EXPECT_GT(timings.stroke, timings.fill);
    EXPECT_GT(timings.fill, 0);
    EXPECT_EQ(timings.pattern, 0);
}

TEST(PageDraw, LeavesTheObjectsOfAnEvictedListToTheirOwnDocument) {
    std::string paths;
    // Eight thousand fills make the lists large enough that a small budget cannot hold those of
    // both documents.
    for (int i = 0; i < 8000; ++i) paths += " 0 0 9 9 re f";
    const TestDoc first(onePage("/Span<</Lang(en)>>BDC EMC" + paths)), second(onePage(paths));
    // Keeps the property dictionary that the interpreter passes for the marked content. It is an
    // object of the first document, and its validity later tells whether the list that held it has
    // been released.
    struct : QDDrawCallbacks {
        void beginMarkedContent(QDContentGState&, QUAtom, QabObj properties) override {
            language = get(properties, "Lang"_atom);
        }
        QabObj language{};
    } spy;

    // Shrinks the budget before anything is recorded, so that the second document's list pushes
    // out the first's.
    QDDisplayListCacheInit(1);
    // Restores the default budget even when an ASSERT leaves the test early; otherwise later tests
    // would run with a tiny cache.
    const ScopeExit restoreBudget([] { QDDisplayListCacheInit(); });
    // Runs the content through the spy instead of drawing it. This too records a list, as the next
    // line checks.
    QDContentContext(contentSourceOf(first.page().get()), spy).execute();
    ASSERT_GT(QDDisplayListCacheBytes(first.objects()), 0u);
    drawPage(second);
    ASSERT_EQ(QDDisplayListCacheBytes(first.objects()), 0u);
    // The list has left the cache, but its objects belong to the first document and must not be
    // freed while the second is drawing. They stay valid until their own document is used again.
    EXPECT_TRUE(QabObjIsValid(spy.language));
    drawPage(first);
    // Drawing the first document is the moment at which its leftover objects may go, so the
    // dictionary is now invalid.
    EXPECT_FALSE(QabObjIsValid(spy.language));
}

TEST(PageDraw, KeepsAListThatWasRecordedWhileAnotherDocumentClosed) {
    const TestDoc doc(busyPage());
    // Held by pointer so that the callback can close it at a chosen moment. Drawing it beforehand
    // puts a list of its own in the cache.
    auto other = std::make_unique<TestDoc>(busyPage());
    drawPage(*other);
    const auto closeOther = [](void* data) -> QUBool {
        // Resetting an empty pointer does nothing, so it is harmless if the draw asks again. The
        // false that follows lets the draw go on.
        static_cast<std::unique_ptr<TestDoc>*>(data)->reset();
        return false;
    };
    const PagePtr page = doc.page();
    const RacingClock clock;
    Picture(page.get()).draw(page.get(), 0, nullptr, closeOther, &other);
    // Proves that the callback ran. Without it the last check would hold even if no document had
    // closed meanwhile.
    ASSERT_EQ(other, nullptr);
    // Closing the other document may drop its own lists, but not the one being recorded for this
    // document.
    EXPECT_GT(QDDisplayListCacheBytes(doc.objects()), 0u);
}

TEST(PageDraw, DrawsOnSeveralThreads) {
    const Picture expected = drawPage(busyPage());
    // Declared after the expected picture and so destroyed first. The destructor of a jthread
    // joins, which keeps the captured reference valid for as long as a thread runs.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            // Each thread enters the library for itself and opens its own document. The frame
            // comes first, so that it is left after the document has closed.
            const LibraryFrame frame;
            const TestDoc doc(busyPage());
            // Repeating lets a thread meet its document both freshly opened and with what an
            // earlier round left in the cache.
            for (int round = 0; round < 3; ++round) EXPECT_EQ(expected.differences(drawPage(doc).pixels), 0u);
        });
    }
}

TEST(PageDraw, NeedsOnlyASmallStackForPatternsInsideEachOther) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__) || !defined(__OPTIMIZE__)
    // Sanitizers and unoptimized builds use far larger stack frames, so they get 8 MiB and the
    // optimized build 512 KiB.
    constexpr size_t stackBytes = 8 << 20;
#else
    constexpr size_t stackBytes = 512 << 10;
#endif
    const std::string font = "/Font<</F<</Subtype/Type1/BaseFont/Helvetica>>>>", text = "BT/F 99 Tf(A)Tj ET";
    Objects patterns;
    // Makes 60 patterns, objects 5 to 64, in which each paints its letter with the next. The last
    // one names object 65, which does not exist, and so ends the chain.
    for (int next = 6; next < 66; ++next)
        patterns.push_back(stream(formatted("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 99 99]/XStep 99/YStep 99"
                                            "/Resources<</Pattern<</P %d 0 R>>",
                                            next) +
                                      font + ">>",
                                  "/Pattern cs/P scn " + text));
    const TestDoc doc(onePage("/Pattern cs/P scn " + text, font + "/Pattern<</P 5 0 R>>", patterns));

    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    // std::thread has no way to choose a stack size, hence the plain pthread calls.
    pthread_attr_setstacksize(&attributes, stackBytes);
    const auto draw = [](void* page) -> void* {
        // An exception that left a thread's start function would end the program, so errors are
        // caught here. The picture is not looked at: the test is that the thread gets through
        // without overrunning its stack.
        attempt([&] { drawPage(*static_cast<const TestDoc*>(page)); });
        return nullptr;
    };
    pthread_t thread;
    ASSERT_EQ(pthread_create(&thread, &attributes, draw, const_cast<TestDoc*>(&doc)), 0);
    // The thread uses the document through a bare pointer, so it has to be joined before the
    // document goes out of scope.
    pthread_join(thread, nullptr);
    pthread_attr_destroy(&attributes);
}

TEST(PageDraw, PlaysAPageThatIsTooLargeForTheCache) {
    std::string content;
    // Twenty thousand small fills exceed the least budget. The black square after them shows that
    // the draw reached the end of the contents, with the colour restored by Q.
    for (int i = 0; i < 20000; ++i) content += "q 1 0 0 rg 0 0 9 9 re f Q ";
    const TestDoc doc(onePage(content + "50 50 9 9 re f"));
    QDDisplayListCacheInit(1);
    const Picture picture = drawPage(doc);
    // Checked before the budget is reset, so that it speaks of the cache as the draw left it. A
    // page too large to keep must still be drawn in full.
    EXPECT_EQ(QDDisplayListCacheBytes(doc.objects()), 0u);
    QDDisplayListCacheInit();
    EXPECT_EQ(picture.at(5, 5), red);
    EXPECT_EQ(picture.at(55, 55), black);
}

TEST(PageDraw, HoldsFewOfItsInlineImagesAtOnce) {
    // In run-length data the byte 0x81, 129, repeats the next byte 257 - 129 = 128 times. Eight
    // thousand pairs give 1,024,000 bytes, enough for 1000 by 1000 samples, from about 16 KB. The
    // repeated byte is a space, 0x20.
    const std::string megabyte = "BI/W 1000/H 1000/BPC 8/CS/G/F/RL ID " + repeated("\x81 ", 8000) + " EI ";
    const TestDoc doc(onePage("99 0 0 99 0 0 cm " + repeated(megabyte, 16)));
    QDDisplayListCacheInit(1);
    const ScopeExit restoreBudget([] { QDDisplayListCacheInit(); });
    // Sixteen decoded images would need 16 million bytes. With 10 million allowed, the page can be
    // drawn just if images are let go along the way.
    const SmallBounds bounds({.bytes = 10'000'000});
    EXPECT_EQ(drawPage(doc).at(50, 50), Color{0x202020});
}

// Makes form 5 a red unit square, form 6 forty black fills with their q left open, and form 7 one
// that calls Red without having resources. The long form gives callbacks time to be asked in the
// middle of it.
Objects pageWithAnnots(std::string_view content, const std::string& annots) {
    std::string busyForm;
    for (int i = 0; i < 40; ++i) busyForm += "q 0 90 9 9 re f ";
    return onePage(content, "/XObject<</X 6 0 R/Red 5 0 R>>",
                   {form("1 0 0 rg 0 0 1 1 re f", "/BBox[0 0 1 1]"), form(busyForm), form("/Red Do", "/BBox[0 0 1 1]")},
                   "/MediaBox[0 0 100 100]/Annots[" + annots + "]");
}

// Builds a square of 10 units on the page's lower edge, starting at x. By default its appearance
// is form 5, whose unit BBox is stretched to fill the Rect with red.
std::string annot(std::string_view subtype, int flags, int x, std::string_view appearance = "/AP<</N 5 0 R>>") {
    return "<</Subtype/" + std::string(subtype) + formatted("/F %d/Rect[%d 0 %d 10]", flags, x, x + 10) +
           std::string(appearance) + ">>";
}

TEST(PageDraw, StopsWhenTheHostAbortsInsideAForm) {
    const TestDoc doc(pageWithAnnots("/X Do 50 50 9 9 re f", annot("Square", 0, 0)));
    const PagePtr page = doc.page();
    Picture picture(page.get());
    const RacingClock clock;
    int asked = 0;
    // Says yes at the third question and no at any later one, so the draw must remember that it
    // was stopped.
    const auto abortOnce = [](void* count) -> QUBool { return ++*static_cast<int*>(count) == 3; };
    EXPECT_EQ(picture.draw(page.get(), QDDrawAnnots, nullptr, abortOnce, &asked), -1);
    // The form had begun to paint when it was stopped. Neither the contents after it nor the
    // annotation may follow.
    EXPECT_EQ(picture.at(5, 95), black);
    EXPECT_EQ(picture.at(55, 55), white);
    EXPECT_EQ(picture.at(5, 5), white);
}

TEST(PageDraw, KeepsInMindWhatTheHostChangesMeanwhile) {
    const TestDoc doc(pageWithAnnots("", annot("Square", 0, 0, "/AP<</N 6 0 R>>")));
    const PagePtr page = doc.page();
    const RacingClock clock;
    // Changes the page in the middle of a draw, as a host might. Putting the same value again is
    // harmless if the draw asks more than once.
    const auto edit = [](void* object) -> QUBool {
        QabDictPut(*static_cast<QabObj*>(object), atom::B, makeInt(1));
        return false;
    };
    EXPECT_EQ(Picture(page.get()).draw(page.get(), QDDrawAnnots), 0);
    // Drawing annotations must not by itself mark the document as changed.
    EXPECT_FALSE(QabDocGetDirty(doc.objects()));
    EXPECT_EQ(Picture(page.get()).draw(page.get(), QDDrawAnnots, nullptr, edit, &page->object), 0);
    // If the draw restored the mark it found at its start, the host's edit would be lost here and
    // might not be saved.
    EXPECT_TRUE(QabDocGetDirty(doc.objects()));
}

TEST(PageDraw, FollowsTheFlagsOfAnnotations) {
    // These are the bits that the PDF format gives to the F entry of an annotation.
    constexpr int hidden = 2, print = 4, noView = 32;
    const TestDoc doc(pageWithAnnots(
        "", annot("Square", 0, 0) + annot("Square", print, 10) + annot("Square", print | hidden, 20) +
                annot("Square", print | noView, 30) + annot("Widget", print, 40, "/AS/On/AP<</N<</On 5 0 R>>>>") +
                annot("Text", print, 50) + annot("Square", print, 60, "") + annot("Square", print, 900)));
    const auto shown = [&](uint32_t flags) {
        const Picture picture = drawPage(doc, flags);
        std::string marks;
        // Reads the middle of seven squares, at 5, 15 and so on to 65. The eighth annotation lies
        // at 900, off the page, and matters just for the bounds below.
        for (int x = 5; x < 70; x += 10) marks += picture.at(x, 5) == red ? 'x' : '-';
        return marks;
    };
    EXPECT_EQ(shown(0), "-------");
    // On screen the hidden and the no-view squares drop out, as does the one without an
    // appearance.
    EXPECT_EQ(shown(QDDrawAnnots), "xx--xx-");
    // In print the first square drops out for want of the print bit, and the no-view one appears.
    // The Text note needs QDDrawPrintNotes as well, as the next line shows.
    EXPECT_EQ(shown(QDDrawAnnots | QDDrawForPrinting), "-x-xx--");
    EXPECT_EQ(shown(QDDrawAnnots | QDDrawForPrinting | QDDrawPrintNotes), "-x-xxx-");
    // For printing, a form field is drawn even when annotations are not asked for.
    EXPECT_EQ(shown(QDDrawForPrinting), "----x--");
    EXPECT_EQ(shown(QDDrawAnnots | QDDrawFieldsOnly), "----x--");

    QUFixedRect box;
    ASSERT_TRUE(QDPageGetAnnotsBBox(doc.page().get(), 0, 0, &box));
    EXPECT_EQ(textOf(box), "40 0 50 10");
    ASSERT_TRUE(QDPageGetAnnotsBBox(doc.page().get(), QDDrawAnnots, 0, &box));
    // The bounds start at 10 because the square at 0 has no print bit, and reach 910 because they
    // are not cut to the page.
    EXPECT_EQ(textOf(box), "10 0 910 10");
}

TEST(PageDraw, ShowsTheAnnotationsThatOtherRenderersShow) {
    std::string annots;
    int x = 0;
    // x grows before it is used, so the seven squares start at 10, 20 and so on to 70. The bits 64
    // and 128 lock an annotation and should not change whether it shows.
    for (const int flags : {0, 2, 4, 2 | 4, 32, 32 | 4, 64 | 128 | 4}) annots += annot("Square", flags, x += 10);
    // A form without resources uses those of the page.
    annots += annot("Square", 4, 80, "/AP<</N 7 0 R>>");
    const TestDoc doc(pageWithAnnots("", annots));
    const std::pair<std::string, uint32_t> renderers[] = {
        {"pdftoppm -r 72 ", 0}, {"gs -q -o - -sDEVICE=ppmraw -r72 -dPrinted=true ", QDDrawForPrinting}};
    for (const auto& [command, flags] : renderers) {
        const Picture ours = drawPage(doc, QDDrawAnnots | flags);
        // Copied for its size and layout; the pixels are then replaced by the witness's.
        Picture theirs = ours;
        const std::string witness = pixelsFrom(command + doc.file().path(), ours.pixels.size());
        std::ranges::copy(asBytes(witness), theirs.pixels.begin());
        // Only the middles of the eight squares are compared, which keeps differences in the
        // smoothing of edges out of it.
        for (x = 15; x < 90; x += 10) EXPECT_EQ(ours.at(x, 5), theirs.at(x, 5)) << command << x;
    }
}

TEST(PageDraw, PlacesAnnotationsThatKeepTheirSizeOrDirection) {
    constexpr int print = 4, noZoom = 8, noRotate = 16;
    const TestDoc doc(pageWithAnnots("", annot("Square", noZoom, 0) + annot("Square", print | noRotate, 50)));
    const PagePtr page = doc.page();
    Picture picture(page.get());
    // The matrix stays that of a plain picture, while the scale of 2 is passed apart from it. It
    // is this scale that annotations of a fixed size respond to.
    QDPageDrawContentsToMemoryExV4(page.get(), &picture.matrix, QDDrawAnnots, nullptr, 0, &picture.desc,
                                   picture.pixels.data(), 2 * QUFixedOne, nullptr, nullptr);
    // The no-zoom square reaches (15, 15), beyond its Rect of 10 units, whereas the other stays
    // within its own and leaves (65, 15) white.
    EXPECT_EQ((std::vector{picture.at(15, 15), picture.at(55, 5), picture.at(65, 15)}), (std::vector{red, red, white}));

    QUFixedRect box;
    ASSERT_TRUE(QDPageGetAnnotsBBox(page.get(), QDDrawAnnots, 90, &box));
    // The square without a print bit is not counted. The other turns by 90 degrees about its upper
    // left corner (50, 10), which takes it from 0 to 10 in height to 10 to 20.
    EXPECT_EQ(textOf(box), "50 10 60 20");

    // The flags 20 are print and no-rotate. The turn of the page takes the stamp's upper left
    // corner (20, 50) to (50, 80), and the stamp hangs upright from there: 50 to 90 across and 70
    // to 80 up. The probes lie just inside and just outside of that.
    const Picture turned = drawPage(onePage("", "", {form("1 0 0 rg 0 0 40 10 re f", "/BBox[0 0 40 10]")},
                                            "/MediaBox[0 0 100 100]/Rotate 90"
                                            "/Annots[<</Subtype/Stamp/F 20/Rect[20 40 60 50]/AP<</N 5 0 R>>>>]"));
    EXPECT_EQ((std::vector{turned.at(52, 72), turned.at(88, 78)}), (std::vector{red, red}));
    EXPECT_EQ((std::vector{turned.at(47, 75), turned.at(93, 75), turned.at(70, 67), turned.at(70, 82)}),
              (std::vector{white, white, white, white}));
}

TEST(PageDraw, ShowsTheLayersOfEachDrawFromOneCachedList) {
    // The layer is off by default and turned on for printing by its usage. It governs a stretch of
    // the contents, a form and a widget. The clip set inside the hidden stretch must still hold
    // after it, and the nested Span must not end the layer too soon.
    const TestDoc doc(
        onePage("/OC/L BDC /Span BMC EMC 0 0 9 9 re f 0 0 50 100 re W f EMC /X Do 40 40 20 20 re f",
                "/Properties<</L 5 0 R>>/XObject<</X 6 0 R>>",
                {"<</Type/OCG/Name(Printed)/Usage<</Print<</PrintState/ON>>>>>>",
                 form("1 0 0 rg 10 10 9 9 re f", "/BBox[0 0 100 100]/OC 5 0 R"), form("0 0 1 rg 0 0 100 100 re f")},
                "/MediaBox[0 0 100 100]/Annots[" + annot("Widget", 4, 80, "/OC 5 0 R/AP<</N 7 0 R>>") + "]",
                "/OCProperties<</OCGs[5 0 R]/D<</OFF[5 0 R]/AS[<</Event/Print/Category[/Print]/OCGs[5 0 R]>>]>>>>"));
    // Samples, in this order, the fill in the layer, the form, the widget, and the last square
    // within and beyond the clip at 50.
    const auto colors = [&](uint32_t flags) {
        const Picture picture = drawPage(doc, QDDrawAnnots | flags);
        return std::vector{picture.at(5, 5), picture.at(15, 15), picture.at(85, 5), picture.at(45, 45),
                           picture.at(55, 55)};
    };
    // The query has to judge layers as drawing does: the widget's blue counts just when the layer
    // is shown.
    const auto usesRgb = [&](uint32_t flags) {
        QDColorUse use;
        QDPageGetUsedColorSpace(doc.page().get(), QDDrawAnnots | QDDrawFieldsOnly | flags, &use, nullptr);
        return use.rgb;
    };
    EXPECT_FALSE(usesRgb(0));
    EXPECT_TRUE(usesRgb(QDDrawForPrinting));
    EXPECT_EQ(colors(0), (std::vector{white, white, white, black, white}));
    // Follows the screen draw of the same document, so a list kept from that draw must not have
    // the layer's state fixed in it. (55, 55) stays white both times because the clip applies
    // either way.
    EXPECT_EQ(colors(QDDrawForPrinting), (std::vector{black, red, blue, black, white}));
}

TEST(PageDraw, ShowsInvisibleTextOverAWashedPageInTwoPasses) {
    const TestDoc doc(onePage("50 0 50 100 re f BT/F 100 Tf 3 Tr 1 0 0 rg(I)Tj ET",
                              "/Font<</F<</Subtype/Type1/BaseFont/Helvetica-Bold>>>>"));
    const PagePtr page = doc.page();
    Picture picture(page.get());
    const QDPageDrawProgress progress = beginDraw(picture, page.get(), QDDrawTwoPasses);
    while (QDPageDrawInterval(progress, 1000) == QDDrawUnfinished) continue;
    // After the first pass the text in mode 3 is still invisible.
    EXPECT_EQ(picture.at(13, 30), white);
    // The second pass happens on ending, so the picture is not complete before this call.
    EXPECT_EQ(QDPageDrawEndEx(progress, QDDrawFinished), nullptr);
    // The wash takes black three quarters of the way to white: .75 * 255 is about 191, or BF. The
    // text is then drawn over it in its own unwashed red.
    EXPECT_EQ(picture.at(70, 30), Color{0xBFBFBF});
    EXPECT_EQ(picture.at(13, 30), red);
}

TEST(PageDraw, ReportsAtItsEndTheFontsThatCouldNotBeHad) {
    const TestDoc doc(
        onePage("BT/F 9 Tf(I)Tj ET", "/Font<</F<</Subtype/Type1/BaseFont/Absent/FontDescriptor<</Flags 4>>>>>>"));
    const PagePtr page = doc.page();
    Picture picture(page.get());
    const QDPageDrawProgress progress = QDPageDrawBegin(page.get(), &picture.matrix, 0, nullptr, 0, &picture.desc,
                                                        picture.pixels.data(), nullptr, nullptr, QUFixedOne);
    while (QDPageDrawInterval(progress, 1000) == QDDrawUnfinished) continue;
    // The result is an array that the caller owns. An entry with code 0 ends it, and it is
    // released with QUfree.
    auto* errors = static_cast<QDFontError*>(QDPageDrawEndEx(progress, QDDrawFinished));
    ASSERT_NE(errors, nullptr);
    EXPECT_EQ(errors[0].code, error::FontNotFound);
    EXPECT_EQ(errors[0].fontName, atomOf("Absent"));
    EXPECT_EQ(errors[1].code, 0);
    QUfree(errors);
}

TEST(PageDraw, ChecksItsArguments) {
    const TestDoc doc(onePage("0 0 100 100 re f"));
    const PagePtr page = doc.page();
    Picture picture(page.get());
    // No page means nothing to draw, which counts as success and not as an error.
    EXPECT_EQ(picture.draw(nullptr), 0);
    EXPECT_RAISES(error::BadParameter, QDPageDrawContentsToMemory(page.get(), &fixedIdentity, nullptr, 8,
                                                                  picture.pixels.data(), 9, 9, 0, nullptr, nullptr));
    EXPECT_RAISES(error::BadParameter, QDPageDrawContentsToMemoryV2(page.get(), nullptr, nullptr, 0, &picture.desc,
                                                                    &picture, nullptr, nullptr));
    EXPECT_RAISES(error::PageRasterPort, QDPageDrawContentsToWindow(page.get(), nullptr, nullptr, 0, &fixedIdentity,
                                                                    nullptr, nullptr, nullptr));
    picture.desc.pixelFormat = 42;
    EXPECT_RAISES(error::Internal, picture.draw(page.get()));
    // The unknown pixel format is still set. An empty target returns before the format is looked
    // at, so no error is raised.
    picture.desc.height = 0;
    EXPECT_EQ(picture.draw(page.get()), 0);
}

TEST(PageDraw, DrawsPagesAndFormsOnAContextAndInMemory) {
    // The form paints 50 by 50, but its BBox is 20 wide. The probes test the painted part, the
    // part cut off by the BBox, and the space above the fill.
    const TestDoc doc(onePage("/X Do", "/XObject<</X 5 0 R>>", {form("1 0 0 rg 0 0 50 50 re f", "/BBox[0 0 20 100]")}));
    const PagePtr page = doc.page();
    // Turns the page upside down for the bitmap context: a point at height y goes to 100 - y.
    const QUFixedMatrix flipped = {QUFixedOne, 0, 0, -QUFixedOne, 0, 100 * QUFixedOne};
    const auto expectDrawn = [&](Color color, const auto& draw) {
        Picture picture(page.get());
        // The context draws into the picture's own pixels, at 300 bytes a row for 100 pixels of
        // three bytes, so at() can read the result without a copy.
        const Owned<QUDeviceContext, QUDeviceContextDelete> context(
            QUBitmapContextCreate(picture.pixels.data(), 100, 100, 300, 72, nullptr));
        draw(picture, context.get());
        EXPECT_EQ((std::vector{picture.at(10, 10), picture.at(30, 10), picture.at(10, 60)}),
                  (std::vector{color, white, white}));
    };
    // The bitmap of a context has blue first.
    expectDrawn(blue, [&](Picture&, QUDeviceContext context) {
        QDPageDrawContentsToWindow(page.get(), nullptr, context, 0, &flipped, nullptr, nullptr, nullptr);
    });
    expectDrawn(blue, [&](Picture&, QUDeviceContext context) {
        const QDDrawWindowParams params{.context = context, .matrix = flipped, .updateRect = rectOf(0, 0, 100, 100)};
        QDDrawQabObjWithParams(doc.obj(5), &params);
    });
    expectDrawn(blue, [&](Picture& picture, QUDeviceContext) {
        QDPageDrawContentsToMemory(page.get(), &fixedIdentity, nullptr, QDDepthBGR24, picture.pixels.data(), 100, 100,
                                   300, nullptr, nullptr);
    });
    expectDrawn(blue, [&](Picture&, QUDeviceContext context) {
        const QDDrawWindowParams params{.context = context, .matrix = flipped, .updateRect = rectOf(0, 0, 100, 100)};
        QDPageDrawContentsWithParams(page.get(), &params);
    });
    expectDrawn(blue, [&](Picture& picture, QUDeviceContext context) {
        // Nothing beyond the form's BBox is washed white.
        const size_t beyondForm = picture.pixels.size() - 1;
        picture.pixels[beyondForm] = 0;
        QDDrawQabObjToWindow(doc.obj(5), nullptr, context, 0, &flipped, nullptr, nullptr, nullptr);
        EXPECT_EQ(picture.pixels[beyondForm], 0);
    });
    // Unlike the calls around it, this one takes the picture's own description, so the red comes
    // out as red.
    expectDrawn(red, [&](Picture& picture, QUDeviceContext) {
        QDPageDrawContentsToMemoryExV2(page.get(), &fixedIdentity, 0, nullptr, 0, &picture.desc, picture.pixels.data(),
                                       nullptr, nullptr);
    });
    expectDrawn(blue, [&](Picture& picture, QUDeviceContext) {
        QDDrawQabObjToMemory(doc.obj(5), &fixedIdentity, nullptr, QDDepthBGR24, picture.pixels.data(), 100, 100, 300);
    });
    // The content passed here replaces the form's own, while the form's BBox still cuts it at 20.
    // Green lies in the middle byte and reads the same in both byte orders.
    expectDrawn(green, [&](Picture& picture, QUDeviceContext) {
        const std::string_view content = "0 1 0 rg 0 0 50 50 re f";
        QDDrawQabObjToMemoryExV2(doc.obj(5), &fixedIdentity, nullptr, &picture.desc, picture.pixels.data(), nullptr,
                                 nullptr, content.data(), content.size(), nullptr, nullptr);
    });
    // With no object there is neither a BBox nor a resource. The marked content, the text in an
    // unknown font and the tiny image must be passed over without stopping the fill, which is
    // itself 20 wide.
    expectDrawn(green, [&](Picture& picture, QUDeviceContext) {
        const std::string_view content =
            "/A<</B 1>>BDC BT/F 9 Tf(a)Tj ET 0 1 0 rg 0 0 20 50 re f BI/W 1/H 1/CS/G/BPC 8 ID a EI/A<<>>DP";
        QDDrawQabObjToMemoryExV2(nullObj, &fixedIdentity, nullptr, &picture.desc, picture.pixels.data(), nullptr,
                                 nullptr, content.data(), content.size(), nullptr, nullptr);
    });
}

TEST(PageQueries, MeasureTheContent) {
    // Measures either straight from the contents or, with drawFirst, after a draw has given the
    // cache a list. The two can differ for forms, as the last two cases show.
    const auto boundsOf = [](std::string_view content, bool drawFirst = false) {
        const TestDoc doc(onePage(content, "/XObject<</X 5 0 R/Blank 6 0 R>>",
                                  {form("1 1 2 2 re f", "/BBox[0 0 9 9]/Matrix[2 0 0 2 10 10]"), form("q Q")}));
        if (drawFirst) drawPage(doc);
        QUFixedRect box;
        QDPageGetBBox(doc.page().get(), &box);
        return textOf(box);
    };
    EXPECT_EQ(boundsOf(""), "0 0 100 100");
    // The fill of the whole page is taken for background and does not count, though later fills in
    // the same white do. The last one is cut at the page's edge, 100.
    EXPECT_EQ(boundsOf("1 g 0 0 100 100 re f 10 20 5 5 re f 90 90 50 50 re f"), "10 20 100 100");
    EXPECT_EQ(boundsOf("q 0 0 30 30 re W n 20 20 50 50 re f 60 60 9 9 re f Q"), "20 20 30 30");
    // Without a list the form counts by its BBox: 9 * 2 + 10 = 28.
    EXPECT_EQ(boundsOf("/X Do"), "10 10 28 28");
    // After a draw the form's real marks count: 1 to 3 doubled and moved by 10 gives 12 to 16, and
    // the cm adds 5 across. The blank form adds nothing.
    EXPECT_EQ(boundsOf("1 0 0 1 5 0 cm /X Do /Blank Do", true), "17 12 21 16");

    const TestDoc doc(onePage("20 20 30 30 re f"));
    const PagePtr page = doc.page();
    QUFixedRect box;
    // Marks that lie wholly outside the crop box leave nothing to measure, and the crop box itself
    // is returned, as for an empty page.
    for (const auto& [cropBox, bounds] :
         {std::pair("[0 0 100 100]", "20 20 50 50"), {"[60 60 80 80]", "60 60 80 80"}}) {
        QabDictPut(page->object, atom::CropBox, doc.parse(cropBox));
        QDPageGetBBox(page.get(), &box);
        EXPECT_EQ(textOf(box), bounds);
    }
}

TEST(PageQueries, FindTransparency) {
    // An opacity out of range counts as transparency, and so does a blend mode given as an array.
    // A colour key mask does not. The last case hides its soft mask in the resources of a pattern.
    const std::pair<std::string_view, bool> cases[] = {
        {"/ExtGState<</A<</CA 1/BM/Normal/SMask/None>>>>", false},
        {"/ExtGState<</A<</ca .5>>>>", true},
        {"/ExtGState<</A<</ca -1>>>>", true},
        {"/ExtGState<</A<</BM[/Multiply]>>>>", true},
        {"/XObject<</A<</SMask/None>>/B<</Mask[0 0]>>/C 5 0 R>>", false},
        {"/XObject<</A<</SMaskInData 1>>>>", true},
        {"/Pattern<</A<</Resources<</XObject<</B<</SMask 5 0 R>>>>>>>>>>", true},
    };
    for (const auto& [resources, expected] : cases) {
        // The form lists itself among its resources, so a search that did not remember where it
        // had been would not end.
        const TestDoc doc(onePage("", resources, {form("", "/Resources<</XObject<</Self 5 0 R>>>>")}));
        EXPECT_EQ(bool(QDPageHasTransparency(doc.page().get(), true)), expected) << resources;
    }
    const TestDoc doc(pageWithAnnots("", annot("Highlight", 0, 0, "")));
    // A highlight counts even without an appearance, but just when annotations are included.
    EXPECT_TRUE(QDPageHasTransparency(doc.page().get(), true));
    EXPECT_FALSE(QDPageHasTransparency(doc.page().get(), false));
}

TEST(PageQueries, NoticeTransparencyThatIsAddedLater) {
    const TestDoc doc(onePage("", "/ExtGState<</G<</ca 1>>>>"));
    const PagePtr page = doc.page();
    EXPECT_FALSE(QDPageHasTransparency(page.get(), false));
    const QabObj state = get(get(QDPageGetQabResources(page.get()), atom::ExtGState), "G"_atom);
    QabDictPut(state, atom::ca, makeFixed(QUFixedOne / 2));
    // The first answer may have been remembered. An edit deep in the resources, not on the page
    // itself, has to make it stale.
    EXPECT_TRUE(QDPageHasTransparency(page.get(), false));
}

TEST(PageQueries, ClassifyColours) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"1 0 0 RG 0 0 9 9 re f", "1000 200"},     {".5 .5 .5 rg 0 0 9 9 re f 0 0 0 .3 K 0 0 9 9 re S", "0100 200"},
        {".1 0 0 0 k 0 0 9 9 re f", "0001 200"},   {"/X Do", "1010 200"},
        {"72 0 0 72 0 0 cm /I Do", "1100 300"},    {"/J Do", "1010 576"},
        {"/Red cs 1 sc 0 0 9 9 re f", "0010 200"}, {"/Bad cs 1 sc 0 0 9 9 re f 1 0 0 RG 0 0 9 9 re S", "0010 200"},
    };
    // Three components of 8 by 8 bytes. The image J states no colour space, so its colours have to
    // be learned from the encoded data.
    const std::string jpx(asText(QUJpxEncode(8, 8, /*grey=*/false, 0, Bytes(3 * 8 * 8))));
    for (const auto& [content, expected] : cases) {
        const TestDoc doc(
            onePage(content,
                    "/XObject<</X 5 0 R/I 6 0 R/J 7 0 R>>/ColorSpace<</Red[/Indexed/DeviceRGB 1<000000FF0000>]"
                    "/Bad[/ICCBased<<>>]>>",
                    {form(".5 .4 .5 rg 0 0 9 9 re f /X Do"),
                     stream("/Subtype/Image/Width 300/Height 100/BitsPerComponent 8/ColorSpace/DeviceGray", ""),
                     stream("/Subtype/Image/Width 8/Height 8/Filter/JPXDecode", jpx)}));
        QDColorUse use;
        uint32_t dpi;
        QDPageGetUsedColorSpace(doc.page().get(), 0, &use, &dpi);
        EXPECT_EQ(formatted("%d%d%d%d %u", use.blackAndWhite, use.gray, use.rgb, use.cmyk, dpi), expected) << content;
    }
}

TEST(PageQueries, KeepTheUserUnit) {
    const TestDoc doc;
    const PagePtr page = doc.page();
    QDPageSetUserUnitSize(page.get(), 2.5);
    EXPECT_EQ(QDPageGetUserUnitSize(page.get()), 2.5);
    QDPageSetUserUnitSize(page.get(), 1);
    // One is the default, so setting it removes the entry instead of writing it.
    EXPECT_FALSE(has(page->object, "UserUnit"_atom));
    EXPECT_RAISES(error::BadParameter, QDPageSetUserUnitSize(page.get(), 0));
}

}  // namespace
}  // namespace nimbrel::test
