// What a save leaves alone: the open document, and whatever a host does to that meanwhile.
#include <nimbrel/assembly.h>
#include <nimbrel/content_elements.h>
#include <nimbrel/content_images.h>
#include <nimbrel/content_pages.h>
#include <nimbrel/metadata.h>

#include <regex>

#include "common/picture.h"
#include "common/sample_data.h"
#include "objects/copy.h"
#include "objects/marks.h"
#include "objects/write/writer.h"
#include "save_fixture.h"
#include "support/limits.h"
#include "support/text/text.h"

namespace nimbrel::test {
namespace {

/// Has something for each pass that makes a file smaller or readable in parts.
Objects untidyDocument() {
    constexpr const char* picture = "/Subtype/Image/Width 60/Height 50/BitsPerComponent 8/ColorSpace/DeviceGray";
    // One gray byte for each of 60 by 50 pixels makes 3000 bytes. Objects 9 and 10 get the same
    // samples, so that a save can merge them, while object 11, named C, is drawn by neither page.
    // The spaces that end the first contents and the outline to the deleted page can go as well.
    const std::string samples = randomBytes(60 * 50);
    return {
        "<</Type/Catalog/Pages 2 0 R/OpenAction<</S/GoTo>>/Outlines<</First 14 0 R>>"
        "/AcroForm<</DR<</Font<</F 15 0 R>>>>>>>>",
        "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 99 99]/Rotate 90>>",
        "<</Type/Page/Parent 2 0 R/Contents 5 0 R/Resources 7 0 R/Annots[<</Rect[0 0 9 9]>>13 0 R]>>",
        "<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources 7 0 R>>",
        stream("",
               "q 90 0 0 90 5 5 cm /A Do Q 50 20 m 60 20 l 60 30 l 50 30 l 50 25 l 55 25 l f" + std::string(200, ' ')),
        stream("", "q 90 0 0 90 5 5 cm /B Do Q"),
        "<</ProcSet[/PDF]/XObject 8 0 R>>",
        "<</A 9 0 R/B 10 0 R/C 11 0 R>>",
        stream(picture, samples),
        stream(picture, samples),
        image("cc"),
        "<</Type/Page/Parent 2 0 R>>",  // 12, which was deleted
        "<</Subtype/Ink/Rect[0 0 9 9]>>",
        "<</Dest[12 0 R/Fit]>>",
        "<</Type/Font/BaseFont/ABCDEF+Arial/FontDescriptor 16 0 R>>",
        "<</FontName/ABCDEF+Arial/Flags 32/FontFile2 17 0 R>>",
        stream("", "program"),
    };
}

/// All that a host can learn of the objects, and the metadata.
std::string stateOf(const TestDoc& doc) {
    OutputSink out;
    // The count is needed because null objects are skipped below, so a number that a save added
    // without a value would otherwise go unnoticed.
    out.write(formatted("%u numbers", QabDocGetObjCount(doc.objects())));
    for (uint32_t number = 1; number < QabDocGetObjCount(doc.objects()); ++number) {
        const QabObj object = doc.obj(number);
        if (isNull(object)) continue;
        // The change flag belongs to the state: if a copy or a failed save cleared it, a later
        // save could miss the edit.
        out.write(formatted("\n%u %d ", number, QabObjIsChanged(object)));
        writeObjectValue(out, isStream(object) ? QabStreamDict(object) : object);
        if (isStream(object)) out.write(openStream(object, QabOpenInternalDecrypted)->readAll());
    }
    return std::string(out.buffered()) + utf8Of(TextPtr(QDDocGetXAPMetadata(doc)).get()) +
           formatted("%x", QDDocGetFlags(doc));
}

TEST(OpenDocument, StaysAsItIsWhenACopyIsSavedOrASaveFails) {
    // Cancels at the fifteenth question and at no other, so the counter has to start at 0 for each
    // save. Every kind of save that gets this far must ask that often, or no error is raised and
    // the test fails.
    const QDCancelProc atTheEnd = [](void* calls) -> QUBool { return ++*static_cast<int*>(calls) == 15; };
    for (SaveKind kind : everyKindOfSave) {
        for (const int extra : {0, int(QDSaveOptimize)}) {
            for (const bool isEdited : {false, true}) {
                SCOPED_TRACE(formatted("%s, extra %d, edited %d", kind.name, extra, isEdited));
                const TestDoc doc(untidyDocument());
                if (isEdited) setTitle(doc, "edited");
                const std::string before = stateOf(doc);
                save(doc, doc.file().folder().file("copy.pdf"), kind.flags | QDSaveCopy | extra, kind.options);
                EXPECT_EQ(stateOf(doc), before);

                if (kind.flags & (QDSaveKeepUnreachable | QDSaveIncrementalToPath)) continue;
                int calls = 0;
                EXPECT_RAISES(error::SaveCancelled, save(doc, "", kind.flags | extra, kind.options,
                                                         {.cancelProc = atTheEnd, .cancelClient = &calls}));
                EXPECT_EQ(stateOf(doc), before);
            }
        }
    }
}

/// Values of every kind and size, and references to what is free, missing or damaged.
Objects oddValues() {
    const auto nested = [](const char* open, const char* close) {
        std::string text;
        for (int i = 0; i < limit::nesting - 2; ++i) text += open;
        text += "7";
        for (int i = 0; i < limit::nesting - 2; ++i) text += close;
        return text;
    };
    std::string manyKeys;
    // The 200 entries share 150 keys: /K0 to /K49 come twice, first with 0 to 49 and again with
    // 150 to 199, so the saved file has to agree with the open document on which value counts.
    for (int i = 0; i < 200; ++i) manyKeys += formatted("/K%d %d", i % 150, i);
    // The extra objects start at number 5. The /Length of the form is object 6, and 24 is exactly
    // the size of its data. Objects 15 to 17, which are an unclosed dictionary, a bare reference
    // and a null, are reached only through the array in object 14. /Odd refers to the others,
    // because contentOf passes over whatever cannot be reached.
    return onePage(
        "/X Do BT/F 9 Tf 9 9 Td(odd)Tj ET",
        "/XObject<</X 5 0 R>>/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>",
        {stream("/Subtype/Form/BBox[0 0 99 99]/Length 6 0 R", "1 0 0 rg 9 20 50 30 re f"), "24",
         "[0 -0 1 -1 2147483647 -2147483648 2147483648 4294967296 123456789012345678901234567890]",
         "[.5 -.002 0.0000001 1.17e-38 32767.5 -32768.5 352777.77 16777217.5 3.4028235e38 99999999999.5]",
         "[()(a\\)\\(\r\n\0b)<00FF>(" + std::string(70'000, 's') + ")/ /A#20B/" + std::string(120, 'n') + "]",
         nested("[", "]"), nested("<</A", ">>"), "<</A 1/A 2/B 3/A(last)/ 4/ 5>>", "<<" + manyKeys + "/ 1/ 2>>",
         "[99 0 R 100000 0 R 15 0 R 16 0 R 17 0 R null true false]", "<</Unclosed[1 2", "99 0 R", "null",
         "(a string of its own)"},
        "/MediaBox[0 0 99 99]", "/Odd[7 0 R 8 0 R 9 0 R 10 0 R 11 0 R 12 0 R 13 0 R 14 0 R 18 0 R]");
}

/// What can be reached, as far as it is there.
std::string contentOf(const TestDoc& doc) {
    OutputSink out;
    // Unreachable objects are left out because a save may drop them, and so are the count and the
    // change flags that stateOf records. The numbers are written, though, so the open document
    // must use the same ones as the file. The marks are indexed by object number, and 0 is never a
    // usable object.
    const std::vector<bool> reachable = QabDocMarkReachable(doc.objects());
    for (uint32_t number = 1; number < reachable.size(); ++number) {
        if (!reachable[number]) continue;
        const QabObj object = doc.obj(number);
        out.write(formatted("\n%u ", number));
        writeObjectValue(out, isStream(object) ? QabStreamDict(object) : object);
        if (isStream(object)) out.write(openStream(object, QabOpenInternalDecrypted)->readAll());
    }
    // A reference that leads nowhere is written like a null of its own, but for a space.
    return std::regex_replace(std::string(out.buffered()), std::regex(" null"), "null");
}

TEST(OpenDocument, EqualsTheFileThatItWasSavedTo) {
    for (const SaveKind& kind : everyKindOfSave) {
        for (const bool isOdd : {false, true}) {
            // There, a page that was deleted is only gone for the file.
            if (!isOdd && kind.flags & QDSaveKeepUnreachable) continue;
            const TestDoc doc(isOdd ? oddValues() : untidyDocument());
            const Picture before = drawPage(doc);
            uint32_t numbers = 0;
            for (int round = 1; round <= 2; ++round) {
                SCOPED_TRACE(formatted("%s, odd %d, round %d", kind.name, isOdd, round));
                setTitle(doc, formatted("round %d", round));
                save(doc, "", kind.flags, kind.options);
                const TestDoc reopened(readFile(doc.file().path()), Repair::Refused);
                // In the second round the count of the previous file is compared with the new one,
                // as saving again must not use up more numbers. The first round has nothing to
                // compare with and checks the count against itself.
                const uint32_t numbersBefore = std::exchange(numbers, QabDocGetObjCount(reopened.objects()));
                EXPECT_EQ(numbers, round == 1 ? numbers : numbersBefore);
                const std::string content = contentOf(doc);
                // Keeps the next comparison from passing just because both contents are nearly
                // empty. For the odd values, the string of 70,000 bytes alone reaches the limit.
                // EXPECT_TRUE keeps texts of that size out of the failure message.
                EXPECT_GT(content.size(), isOdd ? 70'000u : 1'000u);
                EXPECT_TRUE(content == contentOf(reopened));
                EXPECT_EQ(drawPage(doc).differences(before.pixels), 0u);
                EXPECT_EQ(drawPage(reopened).differences(before.pixels), 0u);
            }
        }
    }
}

TEST(OpenDocument, KeepsItsPicturesApart) {
    for (const uint16_t flags : {QDSaveFull | QDSaveLinearized | QDSaveCopy, QDSaveFull | QDSaveLinearized}) {
        const TestDoc doc(untidyDocument());
        const std::string& path = flags & QDSaveCopy ? doc.file().folder().file("copy.pdf") : "";
        save(doc, path, flags);
        const PagePtr page = doc.page();
        // Both pages share the resources in object 7, where A and B are equal pictures. Had the
        // save merged them in the open document, redacting A on the first page would reach B on
        // the second as well, which the width of B would show.
        QDEImageRedact(QDEContentGetElem(QDPageAcquireQDEContent(page.get()), 0), nullptr);
        QDPageReleaseQDEContent(page.get());
        const QabObj other = get(get(get(doc.page(1)->object, atom::Resources), atom::XObject), atom::B);
        EXPECT_EQ(getInt(other, atom::Width), 60) << flags;
    }
}

/// The text of each page of a file.
std::string pagesOf(const std::string& path) {
    // pdftotext ends each page with a form feed, which becomes a bar, while spaces and line ends
    // go. Two pages give "Page1|Page2|", and a page without text leaves nothing between two bars.
    return run("pdftotext " + path + " - | tr -d ' \\n' | tr '\\f' '|'").output;
}

/// Acts once when a save asks whether to go on.
struct Visitor {
    std::function<void()> act;
    int countdown;

    static QUBool visit(void* visitor) {
        auto& self = *static_cast<Visitor*>(visitor);
        // The count goes down before the action runs, so a question asked from within the action
        // cannot start it again. A countdown of 4 lets four questions pass and acts on the fifth.
        // A value below 0 afterwards tells that the action was started.
        if (self.countdown-- == 0) self.act();
        return false;
    }
};

TEST(OpenDocument, KeepsWhatAHostDoesToItsPagesMeanwhile) {
    // Page numbers start at 0, and a target names the page to go behind, so -1 is the very front:
    // moving page 2 behind -1 turns 1, 2, 3 into 3, 1, 2. The file must show the pages as the host
    // left them, not as they were when the save began.
    const struct {
        const char* what;
        void (*act)(QDDoc doc);
        const char* after;
    } cases[] = {
        {"rewrite",
         [](QDDoc doc) {
             for (const int32_t number : {0, 2}) {
                 const PagePtr page = acquirePage(doc, number);
                 QDPageAcquireQDEContent(page.get());
                 EXPECT_TRUE(QDPageSetQDEContent(page.get()));
                 QDPageReleaseQDEContent(page.get());
             }
         },
         "Page1|Page2|Page3|"},
        {"insert",
         [](QDDoc doc) {
             QDDocInsertPages(doc, 0, TestDoc(numberedPages(9)), 8, 1, 0, nullptr, nullptr, nullptr, nullptr);
         },
         "Page1|Page9|Page2|Page3|"},
        {"move", [](QDDoc doc) { QDDocMovePage(doc, -1, 2); }, "Page3|Page1|Page2|"},
        {"delete", [](QDDoc doc) { QDDocDeletePages(doc, 0, 0, nullptr, nullptr); }, "Page2|Page3|"},
    };
    for (const SaveKind& kind : everyKindOfSave) {
        if (kind.flags & QDSaveKeepUnreachable) continue;
        for (const auto& [what, act, after] : cases) {
            SCOPED_TRACE(formatted("%s, %s", kind.name, what));
            const TestDoc doc(numberedPages(3));
            setTitle(doc, "edited");
            Visitor visitor{[&, act = act] { act(doc); }, 4};
            save(doc, "", kind.flags, kind.options, {.cancelProc = Visitor::visit, .cancelClient = &visitor});
            EXPECT_EQ(pagesOf(doc.file().path()), after);
            EXPECT_TRUE(passesCheck(doc.file().path()));
        }
    }
}

/// The form gets resources of its own when its page is read, and needs them when the page has got others.
TEST(OpenDocument, WritesWhatReadingAPageHasCompletedMeanwhile) {
    const TestDoc doc(onePage("/X Do", "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>/XObject<</X 5 0 R>>",
                              {stream("/Subtype/Form/BBox[0 0 99 99]", "BT/F 9 Tf 9 9 Td(lent)Tj ET")}));
    const PagePtr page = doc.page();
    Visitor visitor{[&] { QDPageAcquireQDEContent(page.get()), QDPageReleaseQDEContent(page.get()); }, 4};
    save(doc, "", QDSaveFull, 0, {.cancelProc = Visitor::visit, .cancelClient = &visitor});
    EXPECT_LT(visitor.countdown, 0);
    QDPageAcquireQDEContent(page.get());
    EXPECT_TRUE(QDPageSetQDEContent(page.get()));
    // Had the first save taken the form for written without its new resources, this one, which is
    // not a full save, would leave them out. The /F in the form would then lead to no font in the
    // file.
    save(doc, "", 0);
    EXPECT_EQ(pagesOf(doc.file().path()), "lent|");
}

TEST(OpenDocument, StaysOnItsFileWhileAHostIsCalledBack) {
    const TestDoc doc(numberedPages(3));
    const std::string copy = doc.file().folder().file("copy.pdf");
    const auto saveTwice = [&] {
        // A running save needs the document to stay on its file, so an inner save that would
        // replace that file or move the document to another path is refused. With QDSaveCopy the
        // document stays where it is, and the save goes through.
        EXPECT_RAISES(error::CannotWrite, save(doc, "", QDSaveFull));
        EXPECT_RAISES(error::CannotWrite, save(doc, copy, QDSaveFull | QDSaveLinearized));
        save(doc, copy, QDSaveFull | QDSaveCopy);
        EXPECT_EQ(pagesOf(copy), "Page1|Page2|Page3|");
    };
    for (const int flags : {int(QDSaveFull), QDSaveFull | QDSaveLinearized, 0}) {
        setTitle(doc, formatted("edited for %d", flags));
        Visitor visitor{saveTwice, 3};
        save(doc, "", flags, 0, {.cancelProc = Visitor::visit, .cancelClient = &visitor});
        EXPECT_LT(visitor.countdown, 0);
        EXPECT_EQ(pagesOf(doc.file().path()), "Page1|Page2|Page3|");
    }

    // Likewise while it delivers the data of a stream.
    const QUStmProc deliver = [](char* data, int32_t, void* visitor) -> int32_t {
        Visitor::visit(visitor);
        *data = ' ';
        // The first call delivers one byte and the next none, which ends the stream: visit takes
        // the countdown from 0 to -1, so the comparison gives 1, and then to -2, which gives 0.
        return static_cast<Visitor*>(visitor)->countdown == -1;
    };
    Visitor visitor{saveTwice, 0};
    const QabObj contents = get(doc.page(1)->object, atom::Contents);
    QabStreamReplaceData(contents, StreamPtr(QUProcStmRdOpen(deliver, &visitor)).get(), 0, nullObj, nullObj, false, -1);
    save(doc, "", 0);
    EXPECT_EQ(pagesOf(doc.file().path()), "Page1||Page3|");

    // The reference is the last one.
    Visitor closing{[&] { QDDocClose(doc); }, 3};
    // The host closes the document at the fourth question, so the save has to get to its end
    // without the host's reference. The handle is gone afterwards, and nothing that needs the open
    // document may follow.
    save(doc, copy, QDSaveFull, 0, {.cancelProc = Visitor::visit, .cancelClient = &closing});
    EXPECT_FALSE(QDDocIsRegistered(doc));
}

}  // namespace
}  // namespace nimbrel::test
