// What a host holds, or another program does, while documents are saved: nothing may be lost in silence.
#include <nimbrel/assembly.h>
#include <nimbrel/metadata.h>

#include <fstream>

#include "common/picture.h"
#include "objects/copy.h"
#include "save_fixture.h"
#include "support/text/text.h"

namespace nimbrel::test {
namespace {

/// One page with an image whose data take many reads.
Objects largeImage() {
    // Makes 400 * 400 = 160,000 bytes. The values wrap at 256, and adding the row number shifts
    // the pattern from row to row, so data read from a wrong place tend to show.
    constexpr int side = 400;
    std::string samples;
    for (int i = 0; i < side * side; ++i) samples += char(i * 7 + i / side);
    return onePage(
        "100 0 0 100 0 0 cm /I Do", "/XObject<</I 5 0 R>>",
        {stream(formatted("/Subtype/Image/Width %d/Height %d/BitsPerComponent 8/ColorSpace/DeviceGray", side, side),
                samples)});
}

// The stream is a temporary, so the file is written and closed when this returns.
void appendTo(const std::string& path, std::string_view text) { std::ofstream(path, std::ios::app) << text; }

TEST(Sequence, AnOpenStreamReadsOnThroughEverySaveAndTheClose) {
    for (const SaveKind& kind : everyKindOfSave) {
        for (const bool elsewhere : {false, true}) {
            SCOPED_TRACE(formatted("%s, elsewhere %d", kind.name, elsewhere));
            // Held in an optional so that the document can be closed halfway while the reader
            // lives on. The reads before the save, after it and after the close must join up to
            // the whole data.
            std::optional<TestDoc> doc(largeImage());
            const Bytes whole = QabStreamReadAll(doc->obj(5));
            const StreamPtr reader(QabStreamOpenStm(doc->obj(5), QabOpenDecoded));
            Bytes data(100);
            reader->read(data);

            setTitle(*doc, "edited");
            save(*doc, elsewhere ? doc->file().folder().file("other.pdf") : "", kind.flags, kind.options);
            const Bytes middle = reader->readAll(50'000);
            doc.reset();
            const Bytes rest = reader->readAll();
            data.insert(data.end(), middle.begin(), middle.end());
            data.insert(data.end(), rest.begin(), rest.end());
            EXPECT_TRUE(std::ranges::equal(data, whole));
        }
    }
}

TEST(Sequence, APausedDrawGoesOnAfterAFullSave) {
    const TestDoc doc(largeImage());
    const PagePtr page = doc.page();
    const Picture expected = drawPage(doc);
    Picture picture(page.get());
    // The draw writes into picture step by step, so picture must outlive progress.
    const QDPageDrawProgress progress = QDPageDrawBegin(page.get(), &picture.matrix, 0, nullptr, 0, &picture.desc,
                                                        picture.pixels.data(), nullptr, nullptr, QUFixedOne);
    QDPageDrawInterval(progress, 0);
    save(doc, "", QDSaveFull);
    // The body is empty because the condition itself draws the next part.
    while (QDPageDrawInterval(progress, 0) == QDDrawUnfinished) {
    }
    QDPageDrawEnd(progress, QDDrawFinished);
    EXPECT_EQ(expected.differences(picture.pixels), 0u);
}

TEST(Sequence, AFileThatAnotherProgramHasWrittenToIsLeftAlone) {
    for (const int flags : {int(QDSaveFull), 0}) {
        const TestDoc doc(richDocument());
        const std::string path = doc.file().path();
        // The edit gives each save something to write, so a refusal can't be mistaken for having
        // nothing to do.
        setTitle(doc, "edited");
        appendTo(path, "theirs");
        const std::string theirs = readFile(path);
        EXPECT_RAISES(error::FileIO, save(doc, "", flags));
        EXPECT_EQ(readFile(path), theirs);

        // Cuts off the six bytes of "theirs" and changes the last remaining one. The file then has
        // its first length again but other contents, so comparing lengths alone would miss the
        // change.
        std::string other = theirs.substr(0, theirs.size() - 6);
        other[other.size() - 1] = ' ';
        std::ofstream(path) << other;
        EXPECT_RAISES(error::FileIO, save(doc, "", flags));
        const TestDoc taker;
        EXPECT_RAISES(error::FileIO, QDDocInsertPages(taker, 0, doc, 0, 1, 0, nullptr, nullptr, nullptr, nullptr));
    }

    const TestDoc doc(richDocument());
    const QUFile own = QDDocGetFile(doc);
    // Writing through the document's own file handle is not another program's doing, so the save
    // after it must succeed. The handle is reopened for update first, and the lines below depend
    // on that.
    ASSERT_EQ(QUFileReopen(own, fileMode::Update), 0u);
    QUFileSetPos(own, QUFileGetEOF(own));
    QUFileWrite(own, "ours", 4);
    setTitle(doc, "edited");
    save(doc, "", QDSaveFull);
    EXPECT_EQ(titleOf(doc.file().path()), "edited");
}

TEST(Sequence, EditsOfAHostsProcedureOutlastACopy) {
    const TestDoc doc(richDocument());
    QDDocSaveParams params{};
    params.preSaveProc = [](QDDoc saved, QDDocPreSaveRecord*, void*) { setTitle(saved, "procedure"); };
    // The procedure edits the document itself while only a copy is written. The document must
    // therefore still count as changed, and the plain save that follows must bring the title into
    // its own file.
    save(doc, doc.file().folder().file("copy.pdf"), QDSaveFull | QDSaveCopy, 0, params);
    EXPECT_TRUE(QDDocGetFlags(doc) & QDDocFlagChanged);
    save(doc, "", 0);
    EXPECT_EQ(titleOf(doc.file().path()), "procedure");
}

TEST(Sequence, EditsOfAProgressCallbackAreInTheFileOrStillToBeSaved) {
    // A lambda without captures can serve as the callback, so the count has to be static; it is
    // reset for each case.
    static int calls;
    const QDProgressMonitor editing{.size = sizeof editing, .setCurrentValue = [](int32_t, void* doc) {
                                        const QabObj page = QDDocGetPageObjByNum(static_cast<QDDoc>(doc), 0);
                                        const QabDoc objects = QabObjGetDoc(page);
                                        QabDictPut(page, "Calls"_atom, QabNewInteger(objects, true, ++calls));
                                        QabDictPut(QabStreamDict(get(page, atom::Contents)), "Calls"_atom,
                                                   makeInt(calls));
                                    }};
    for (const SaveKind& kind : everyKindOfSave) {
        for (const bool isClean : {false, true}) {
            SCOPED_TRACE(formatted("%s, clean %d", kind.name, isClean));
            const TestDoc doc(richDocument());
            if (!isClean) setTitle(doc, "edited");
            calls = 0;
            save(doc, "", kind.flags, kind.options, {.monitor = &editing, .monitorClient = doc.get()});
            // Calls that came after the page or its contents were written can't be in the first
            // file. They must have left the document changed, so that this save, which has no
            // monitor, writes the last count in both places.
            save(doc, "", 0);

            const TestDoc saved(readFile(doc.file().path()), Repair::Refused);
            const QabObj savedPage = saved.page()->object;
            EXPECT_EQ(getInt(savedPage, "Calls"_atom), calls);
            EXPECT_EQ(getInt(get(savedPage, atom::Contents), "Calls"_atom), calls);
            EXPECT_TRUE(passesCheck(doc.file().path()));
        }
    }
}

class AutosaveSequence : public testing::Test {
protected:
    // Must be declared before path, whose initial value asks for a file in this folder.
    TempFolder folder;
    const PathPtr path{QUPathFromPlatformPath(folder.file("autosave").c_str())};

    void recover(const TestDoc& doc) { QDDocDoAutoSaveRecovery(doc, path.get(), /*keep=*/true); }
};

TEST_F(AutosaveSequence, NothingIsTakenBackAfterASave) {
    for (const SaveKind& kind : everyKindOfSave) {
        SCOPED_TRACE(kind.name);
        const TestDoc doc(richDocument());
        QDDocCreateAutoSave(doc, path.get());
        // This title goes into the autosave file and the next one into the saved document.
        // Recovery on the saved file must recognise the autosave as older and not put "first"
        // back.
        setTitle(doc, "first");
        QDDocDoAutoSave(doc);
        setTitle(doc, "second");
        save(doc, "", kind.flags, kind.options);

        const TestDoc reopened(readFile(doc.file().path()), Repair::Refused);
        recover(reopened);
        EXPECT_EQ(getString(QabDocGetInfoDict(reopened.objects()), atom::Title), "second");
        EXPECT_EQ(QDDocGetNumPages(reopened), 3);
    }
}

TEST_F(AutosaveSequence, RecoveryBringsBackWhatASaveHadLeftOut) {
    // Of the table, only "full, keeping objects" and "incremental" get past the test below.
    for (const SaveKind& kind : everyKindOfSave) {
        // Any other save ends the handles of what it leaves out.
        if (!(kind.flags & (QDSaveKeepUnreachable | QDSaveIncrementalToPath))) continue;
        SCOPED_TRACE(kind.name);
        const TestDoc doc(richDocument());
        QDDocCreateAutoSave(doc, path.get());
        // Nothing refers to this stream yet when the document is saved. It is linked from the
        // catalog only afterwards, so the second autosave must still include it, although it was
        // made before the save.
        const QabObj late = makeStream(doc.objects(), asBytes("late"));
        QabDictPut(catalogOf(doc), "Other"_atom, makeIndirectDict(doc.objects()));
        QDDocDoAutoSave(doc);
        save(doc, "", kind.flags, kind.options);
        QabDictPut(catalogOf(doc), "Late"_atom, late);
        QDDocDoAutoSave(doc);

        const TestDoc reopened(readFile(doc.file().path()), Repair::Refused);
        recover(reopened);
        EXPECT_EQ(asText(readStream(get(catalogOf(reopened), "Late"_atom), 99).value_or(Bytes())), "late");
    }
}

TEST_F(AutosaveSequence, RecoveryBringsBackInfoMetadataAndPages) {
    // Both documents start from the same bytes. The first is closed without a save, so its edits
    // live on in the autosave file alone.
    const std::string original = buildPdf(richDocument(), "/Root 1 0 R");
    {
        const TestDoc doc(original, Repair::Refused);
        QDDocCreateAutoSave(doc, path.get());
        setTitle(doc, "recovered");
        QDPageSetRotate(doc.page().get(), 90);
        const QUFixedRect box{0, 50 * QUFixedOne, 50 * QUFixedOne, 0};
        PagePtr(QDDocCreatePage(doc, QDLastPage, &box)).reset();
        QDDocDoAutoSave(doc);
    }
    const TestDoc doc(original, Repair::Refused);
    char title[20] = "";
    // The title is read and the page acquired before the recovery, so that values already handed
    // out are tested too: the same page must then report 90 degrees.
    QDDocGetInfo(doc, "Title", title, sizeof title);
    const PagePtr page = doc.page();
    recover(doc);
    EXPECT_EQ(QDPageGetRotate(page.get()), 90);
    // The three pages of richDocument and the one added before the autosave.
    EXPECT_EQ(QDDocGetNumPages(doc), 4);
    QDDocGetInfo(doc, "Title", title, sizeof title);
    EXPECT_STREQ(title, "recovered");
    // The title is also kept in the XMP metadata, which must agree with the Info entry after the
    // recovery.
    const TextPtr packet(QDDocGetXAPMetadata(doc));
    EXPECT_NE(utf8Of(packet.get()).find("recovered"), std::string::npos);
    save(doc, "", QDSaveFull);
    EXPECT_EQ(titleOf(doc.file().path()), "recovered");
}

}  // namespace
}  // namespace nimbrel::test
