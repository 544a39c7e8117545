// Every writer on every form of source, and the state of the document afterwards.
#include <filesystem>
#include <fstream>

#include "common/notification_log.h"
#include "common/picture.h"
#include "objects/document_record.h"
#include "objects/object_text.h"
#include "objects/sources.h"
#include "save_fixture.h"

namespace nimbrel::test {
namespace {

// Returns the pixels by value because the picture dies with this call, so a drawing made before a
// save can be compared with one made after it.
auto pixelsOf(QDPage page) {
    Picture picture(page);
    picture.draw(page);
    return picture.pixels;
}

// Returns the bytes of the file and not its path, since the folder that holds it belongs to the
// local document. "streams" comes from qpdf and "hybrid" from the library's own writer, both
// through source.pdf; the other two forms use the classic file as it was built.
std::string sourceInForm(std::string_view form) {
    const TestDoc classic(richDocument());
    const std::string path = classic.file().folder().file("source.pdf");
    if (form == "streams") run("qpdf --object-streams=generate " + classic.file().path() + " " + path);
    if (form == "hybrid") save(classic, path, QDSaveFull | QDSaveCopy, QDSaveOptionHybrid);
    // The prefix is exactly ten bytes long, nine characters and a line feed, so each object stands
    // ten bytes further on than the offset that the file records for it.
    if (form == "junk") return "ten bytes\n" + readFile(classic.file().path());
    return readFile(form == "classic" ? classic.file().path() : path);
}

class EverySource : public testing::TestWithParam<const char*> {};

// Each kind of save starts from a fresh document on the same source. The document moves to a new
// file, is appended to twice and then writes a full copy, and what an outside reader sees must be
// the same at each stage.
TEST_P(EverySource, SurvivesEveryWriterAndGoesOnFromTheNewFile) {
    const std::string source = sourceInForm(GetParam());
    const std::string seenBefore = asOthersSee(TestFile(source).path());
    // Without this check the comparisons below would also hold for an outside view that shows
    // nothing at all.
    ASSERT_TRUE(contains(seenBefore, "three") && contains(seenBefore, "\"one\"") && contains(seenBefore, "attached"));

    for (const SaveKind& kind : everyKindOfSave) {
        SCOPED_TRACE(kind.name);
        // With repair refused the source has to open through its own cross-references, so a form
        // that is misread fails here and is not quietly rebuilt.
        const TestDoc doc(source, Repair::Refused);
        const std::string path = doc.file().folder().file("saved.pdf");
        // This page is held across the change of file. Its handle must stay valid, and what it
        // reads afterwards has to come out the same as before.
        const PagePtr heldPage = doc.page(2);
        const auto drawnBefore = pixelsOf(heldPage.get());
        // At least one dark sample must be there, or two blank drawings would pass as equal.
        ASSERT_LT(std::ranges::min(drawnBefore), 100);
        setTitle(doc, "first");
        // There is no QDSaveCopy among the flags given here by the test itself, so the document
        // goes on from the file at this path, and the saves with an empty path below land there
        // too.
        save(doc, path, kind.flags, kind.options);
        EXPECT_FALSE(QDDocGetFlags(doc) & QDDocFlagChanged);
        EXPECT_EQ(bool(QDDocIsOptimizedDoc(doc)), bool(kind.flags & QDSaveLinearized));
        EXPECT_TRUE(passesCheck(path));
        EXPECT_TRUE(has(heldPage->object, atom::Thumb));
        EXPECT_TRUE(pixelsOf(heldPage.get()) == drawnBefore);

        // An empty path means the file that the document is on, and flags of 0 append to it. The
        // bytes from before each save must therefore remain as the beginning of the new file.
        for (const char* title : {"second", "third"}) {
            const std::string before = readFile(path);
            setTitle(doc, title);
            save(doc, "", 0);
            EXPECT_TRUE(readFile(path).starts_with(before));
        }
        EXPECT_EQ(titleOf(path), "third");
        EXPECT_TRUE(passesCheck(path));
        // The title has changed three times by now, so this equality relies on asOthersSee leaving
        // the title out of what it reports.
        EXPECT_EQ(asOthersSee(path), seenBefore);
        // The document still finds what it has not read yet.
        const std::string copy = doc.file().folder().file("copy.pdf");
        save(doc, copy, QDSaveFull | QDSaveCopy);
        EXPECT_EQ(asOthersSee(copy), seenBefore);
        // The fixture still names the source file, which must be untouched byte for byte, because
        // the saves went to saved.pdf and copy.pdf.
        EXPECT_EQ(readFile(doc.file().path()), source);
    }
}

INSTANTIATE_TEST_SUITE_P(Save, EverySource, testing::Values("classic", "streams", "hybrid", "junk"));

// The document is built with 1.2, so the header shows how far a full save raises the version: to
// 1.3 with a plain table, to 1.5 with object streams, and only to 1.3 for a hybrid file, which
// keeps a table that older readers can use.
TEST(FullSave, WritesTheAskedFormAndVersion) {
    const struct {
        uint32_t options;
        std::string_view header, mark, ending;
    } cases[] = {
        {0, "%PDF-1.3\r%\xA6\xE9\xCF\xC4\r\n", "\rxref\r0 ", "\r%%EOF\r"},
        {QDSaveOptionObjectStreams, "%PDF-1.5\r", "/Type/ObjStm", "\r\n%%EOF\r"},
        {QDSaveOptionHybrid, "%PDF-1.3\r", "/XRefStm", "\r%%EOF\r"},
    };
    for (const auto& [options, header, mark, ending] : cases) {
        const TestDoc doc(buildPdf(richDocument(), "/Root 1 0 R", "1.2"), Repair::Refused);
        save(doc, "", QDSaveFull, options);
        const std::string saved = readFile(doc.file().path());
        // The printed options tell which case failed, as the three conditions are joined in one
        // check.
        EXPECT_TRUE(saved.starts_with(header) && contains(saved, mark) && saved.ends_with(ending)) << options;
        // Nothing asked to keep unreachable objects, so object 23 must be gone from the open
        // document as well as from the file.
        EXPECT_TRUE(isNull(doc.obj(23)));
    }
}

TEST(FullSave, KeepsHandlesValidAndUnreachableObjectsOnRequest) {
    // The 200 equal dots make the stream well worth compressing, so that a missing filter later on
    // means that it was not prepared for writing.
    const std::string leftOut = "left out" + std::string(200, '.');
    // The additional stream becomes object 5. No other object refers to it, which makes it
    // unreachable from the root.
    const TestDoc doc(onePage("", "", {stream("/Extra[1 2]", leftOut)}));
    const QabObj box = get(doc.obj(3), atom::MediaBox);
    const QabObj loose = doc.obj(5);
    const QabObj extra = get(loose, "Extra"_atom);
    UpToDate<size_t> extraLength;
    const auto readLength = [&] { return extraLength.get([&] { return lengthOf(get(loose, "Extra"_atom)); }); };
    // Reads the length once before the save, so that a remembered value exists which the save and
    // the later change could leave out of date.
    readLength();
    save(doc, "", QDSaveFull | QDSaveKeepUnreachable);
    // This alone would also pass if the stream had been written in compressed form; the check for
    // a filter below rules that out.
    EXPECT_FALSE(contains(readFile(doc.file().path()), "left out"));
    EXPECT_EQ(lengthOf(box), 4u);
    EXPECT_EQ(lengthOf(extra), 2u);
    EXPECT_EQ(asText(readStream(loose, 999).value()), leftOut);
    EXPECT_FALSE(has(loose, atom::Filter)) << "was compressed for no file";
    // Reads the length again after the save, so that the append has a fresh value to invalidate.
    // If that value outlived the append, the next check would see 2 and not 3.
    readLength();
    append(extra, makeInt(3));
    EXPECT_EQ(readLength(), 3u);

    // Linking the stream from object 1 makes it reachable, so even an incremental save now has to
    // write it, and under the number 5 that it had all along.
    QabDictPut(doc.obj(1), "Loose"_atom, loose);
    save(doc, "", 0);
    EXPECT_EQ(run("qpdf --show-object=5 --filtered-stream-data " + doc.file().path()).output, leftOut);
}

TEST(IncrementalSave, WritesOnlyWhatIsNeededWhenItIs) {
    const TestDoc doc(richDocument());
    const std::string& path = doc.file().path();
    const std::string original = readFile(path);
    // Nothing has changed yet, so the save must add nothing, not even an empty section with a new
    // trailer.
    save(doc, "", 0);
    EXPECT_EQ(readFile(path), original);

    // The stream exists only in memory and no object refers to it, so a save has to leave it out
    // but must keep it for later.
    const QabObj notLinkedYet = makeStream(doc.objects(), asBytes("for later"));
    // Destroying an object gives the save something to write. Otherwise the stream could be
    // missing merely because the save did nothing.
    QabObjDestroy(doc.obj(23));
    save(doc, "", 0);
    EXPECT_FALSE(contains(readFile(path), "for later"));
    // The freed entry ends the list of free objects, hence the zeros, and carries generation 1,
    // the one that a next use of the number would get. With its space and carriage return it fills
    // the 20 bytes that a table entry must have.
    EXPECT_TRUE(contains(readFile(path), "0000000000 00001 f \r"));

    QabDictPut(doc.obj(1), "Later"_atom, notLinkedYet);
    save(doc, "", 0);
    EXPECT_TRUE(contains(readFile(path), "for later"));
    EXPECT_TRUE(passesCheck(path));
}

// A new object that took a number to which the file already refers would suddenly appear in those
// places. The dangling reference stands in an array, in a stream dictionary and in the trailer,
// and each of them must go on reading as null.
TEST(IncrementalSave, GivesNoNewObjectToReferencesThatTheFileLeavesOpen) {
    // The number 7, which the file lacks, is that of the next object.
    const TestDoc doc(onePage("", "", {"<</Dangling[7 0 R]>>", stream("/Dangling 7 0 R", "data")}, "/MediaBox[0 0 9 9]",
                              "/Holders[5 0 R 6 0 R]"),
                      "/Root 1 0 R/Info 7 0 R");
    // This is the object that would get the number 7 if only the objects present in the file were
    // counted.
    QabDictPut(catalogOf(doc), "Made"_atom, makeIndirectDict(doc.objects()));
    // The trailer names 7 as the information dictionary. If the dictionary just made had that
    // number, the title would end up in it, and the third check below would find it there.
    setTitle(doc, "title");

    const auto expectNoConfusion = [](const TestDoc& each) {
        EXPECT_TRUE(isNull(at(get(each.obj(5), "Dangling"_atom), 0)));
        EXPECT_TRUE(isNull(get(each.obj(6), "Dangling"_atom)));
        EXPECT_FALSE(has(get(catalogOf(each), "Made"_atom), atom::Title));
    };
    // The references are checked once in memory and once after reopening, since a mix-up could
    // arise when the object is made or only when the file is written.
    expectNoConfusion(doc);
    save(doc, "", 0);
    EXPECT_TRUE(passesCheck(doc.file().path()));
    // The outside reader must find null where the source had 7 0 R, so no object can be mistaken
    // for the missing one.
    EXPECT_EQ(run("qpdf --show-object=5 " + doc.file().path()).output, "<< /Dangling [ null ] >>\n");
    expectNoConfusion(TestDoc(readFile(doc.file().path()), Repair::Refused));
}

// Appending to a file with wrong offsets must not settle the damage for good. Objects that cannot
// be read now keep their references, so that a later repair can still find them.
TEST(IncrementalSave, KeepsReferencesToWhatOnlyARepairFinds) {
    for (const bool asStream : {false, true}) {
        SCOPED_TRACE(asStream);
        FileBuilder file;
        // The rows that these two calls return are dropped. The hand-written rows for 4 and 5
        // below both give the offset 20, which cannot be right for both, and only a search through
        // the file finds the objects.
        file.add(4, stream("", "0 0 9 9 re f"));
        file.add(5, "<</Title(Old)>>");
        const std::vector<FileBuilder::Row> rows = {
            file.add(1, "<</Type/Catalog/Pages 2 0 R>>"),
            file.add(2, "<</Type/Pages/Kids[3 0 R]/Count 1>>"),
            file.add(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R>>"),
            {4, 1, 20},
            {5, 1, 20}};
        asStream ? file.xrefStream(6, rows, "/Info 5 0 R") : file.table(rows, "/Info 5 0 R");
        const TestDoc doc(file.text, Repair::Refused);
        // The second round appends to a file that has already been appended to, so the references
        // must survive more than one save, and the last angle, 90, must win.
        for (const int angle : {180, 90}) {
            QabDictPut(doc.obj(3), atom::Rotate, makeInt(angle));
            save(doc, "", 0);
            // The title must be refused and not put into a new dictionary, which would cut the
            // link to the old one.
            EXPECT_RAISES(error::NeedsRepair, setTitle(doc, "New"));
        }
        // Had a save written null for the contents or dropped the trailer's reference, a repair
        // would have nothing to connect the objects with.
        const TestDoc repaired(readFile(doc.file().path()), Repair::Allowed);
        EXPECT_EQ(getInt(repaired.obj(3), atom::Rotate), 90);
        EXPECT_TRUE(isStream(get(repaired.obj(3), atom::Contents)));
        EXPECT_EQ(getString(QabDocGetInfoDict(repaired.objects()), atom::Title), "Old");
    }
}

// Each round makes a dictionary that nothing refers to while the title gives the save a reason to
// write. The saved file must be consistent although the document knows one more object than the
// file.
TEST(IncrementalSave, CountsNoObjectsThatItLeavesOut) {
    const TestDoc doc(richDocument());
    QabObj notLinkedYet{};
    for (const char* title : {"first", "second"}) {
        setTitle(doc, title);
        notLinkedYet = makeIndirectDict(doc.objects());
        save(doc, "", 0);
        EXPECT_TRUE(passesCheck(doc.file().path()));
    }
    QabDictPut(catalogOf(doc), "Later"_atom, notLinkedYet);
    const QabObj next = makeIndirectDict(doc.objects());
    // The number of the object left out is still taken, though no save has recorded it. If it were
    // handed out again, two different objects would share one entry.
    EXPECT_FALSE(QabObjEqual(next, notLinkedYet));
    save(doc, "", 0);
    EXPECT_TRUE(isDict(get(catalogOf(TestDoc(readFile(doc.file().path()), Repair::Refused)), "Later"_atom)));
}

TEST(IncrementalSave, OfARepairedDocumentIsAFullOne) {
    std::string damaged = buildPdf(richDocument());
    // Nine spaces replace the nine letters of the last startxref, so no offset moves and only the
    // way to the table is lost.
    damaged.replace(damaged.rfind("startxref"), 9, "         ");
    const TestDoc doc(damaged, Repair::Allowed);
    setTitle(doc, "mended");
    // Flags of 0 ask for an incremental save, but a section appended here would have no readable
    // table to link back to.
    save(doc, "", 0);
    EXPECT_TRUE(passesCheck(doc.file().path()));
    EXPECT_EQ(titleOf(doc.file().path()), "mended");
}

// A copy takes the changes along but does not count as saving them. The document's own file still
// has no title afterwards, and the next plain save must write the edit there.
TEST(Copy, LeavesTheDocumentOnItsFileWithItsChanges) {
    for (const SaveKind& kind : everyKindOfSave) {
        SCOPED_TRACE(kind.name);
        const TestDoc doc(richDocument());
        const std::string copy = doc.file().folder().file("copy.pdf");
        setTitle(doc, "edited");
        save(doc, copy, kind.flags | QDSaveCopy, kind.options);
        EXPECT_EQ(titleOf(copy), "edited");
        EXPECT_EQ(titleOf(doc.file().path()), "");
        save(doc, "", 0);
        EXPECT_EQ(titleOf(doc.file().path()), "edited");
        EXPECT_TRUE(passesCheck(doc.file().path()));
    }
}

TEST(CopyToFile, CopiesBytesOrSavesChanges) {
    const TestDoc doc(richDocument());
    const std::string copy = doc.file().folder().file("copy.pdf");
    const PathPtr path(QUPathFromPlatformPath(copy.c_str()));
    QDDocCopyParams params{.size = sizeof params, .path = path.get(), .flags = QDCopyChanges};
    // The document has no changes yet, so even with QDCopyChanges the result is the file byte for
    // byte.
    QDDocCopyToFile(doc, &params);
    EXPECT_EQ(readFile(copy), readFile(doc.file().path()));
    EXPECT_FALSE(QDDocGetFlags(doc) & QDDocFlagChanged);

    // What a host changes meanwhile is still to be saved.
    const QDProgressMonitor editing{.size = sizeof editing,
                                    .begin = [](void* copied) { setTitle(QDDoc(copied), "edited"); }};
    params.monitor = &editing;
    params.monitorClient = QDDoc(doc);
    // The monitor gets the document as its client and sets the title while the copy is under way.
    // Finishing the copy must not clear the mark of that change.
    QDDocCopyToFile(doc, &params);
    EXPECT_TRUE(QDDocGetFlags(doc) & QDDocFlagChanged);

    params.monitor = nullptr;
    // Now there is a change when the copy begins, so the document is written out with it. Its own
    // file still lacks the title, which is why it must stay marked as changed.
    QDDocCopyToFile(doc, &params);
    EXPECT_EQ(titleOf(copy), "edited");
    EXPECT_TRUE(readFile(copy).starts_with("%PDF-1.7"));
    EXPECT_TRUE(QDDocGetFlags(doc) & QDDocFlagChanged);

    params.flags = 0;
    params.path = doc.file().pathName();
    // Source and target are the same file here, and writing would destroy what is still to be
    // read.
    EXPECT_RAISES(error::CannotWrite, QDDocCopyToFile(doc, &params));

    const QDProgressMonitor closing{.size = sizeof closing, .begin = [](void* copied) { QDDocClose(QDDoc(copied)); }};
    params.monitor = &closing;
    params.path = path.get();
    QDDocCopyToFile(doc, &params);
    // The handle may no longer be used as a document after the close, so the test only asks
    // whether it is still registered.
    EXPECT_FALSE(QDDocIsRegistered(doc));
    // With flags of 0 the unsaved title is not wanted, so the copy can be completed from the file
    // although the document was closed at the start.
    EXPECT_EQ(readFile(copy), readFile(doc.file().path()));
}

TEST(Save, MovesACreatedDocumentOutOfItsTemporaryFile) {
    const TempFolder folder;
    const DocPtr doc(QDDocCreate());
    // The path must be noted now, because after the last save the document is on another file.
    const std::string temporary = QUFileSysGetPathString(nullptr, pathOf(doc->file));
    // A document without pages cannot be saved, and the refusal must leave it usable for the steps
    // that follow.
    EXPECT_RAISES(error::NoPages, save(doc.get(), folder.file("new.pdf"), QDSaveFull));
    const QUFixedRect box{0, 100 * QUFixedOne, 100 * QUFixedOne, 0};
    QDPageRelease(QDDocCreatePage(doc.get(), -1, &box));
    // Saves without a path go to the temporary file and must not end its use; only the save under
    // a new name does.
    for (const int flags : {0, int(QDSaveFull)}) save(doc.get(), "", flags);
    save(doc.get(), folder.file("new.pdf"), QDSaveFull);
    EXPECT_TRUE(passesCheck(folder.file("new.pdf")));
    EXPECT_NE(run("test -e " + temporary).status, 0);
    // If the mark stayed, closing the document would delete the file that has just been saved for
    // good.
    EXPECT_FALSE(QDDocGetFlags(doc.get()) & QDDocFlagDeleteOnClose);
}

// The signature is added in the last moment before writing, and its contents are marked. The
// reported offset must count from the start of the whole file, also when only a section is
// appended, and the raw bytes there must read "(seal)", six bytes with the parentheses.
TEST(Save, TellsTheHostWhereMarkedObjectsEndUp) {
    struct Range {
        uint32_t offset, length;
    };
    for (const SaveKind& kind : everyKindOfSave) {
        SCOPED_TRACE(kind.name);
        const TestDoc doc(richDocument());
        Range range{};
        QDDocSaveParams params{.objectWrittenClient = &range};
        params.preSaveProc = [](QDDoc saved, QDDocPreSaveRecord* record, void*) {
            const QabObj signature =
                makeIndirectDict(saved->objects, {{atom::Type, makeName(atom::Sig)},
                                                  {atom::ByteRange, makeArray(saved->objects)},
                                                  {atom::Contents, makeString(saved->objects, "seal")}});
            QabDictPut(QabDocGetObjByNum(saved->objects, 19), atom::V, signature);
            record->markProc(get(signature, atom::Contents), true);
        };
        params.objectWrittenProc = [](QabObj, uint32_t offset, uint32_t length, void* client) {
            *static_cast<Range*>(client) = {offset, length};
        };
        setTitle(doc, "signed");
        save(doc, "", kind.flags, kind.options, params);
        EXPECT_EQ(readFile(doc.file().path()).substr(range.offset, range.length), "(seal)");
    }
}

TEST(Save, LetsASignerNoteWhereTheSealStands) {
    // The callback has no captures and its client slot already carries the document, so the offset
    // has to be kept in a static.
    static int32_t latest;
    for (const SaveKind& kind : everyKindOfSave) {
        SCOPED_TRACE(kind.name);
        const TestDoc doc(richDocument());
        QDDocSaveParams params{.objectWrittenClient = doc.get()};
        params.preSaveProc = [](QDDoc saved, QDDocPreSaveRecord* record, void*) {
            const QabObj signature =
                makeIndirectDict(saved->objects, {{atom::Type, makeName(atom::Sig)},
                                                  {atom::ByteRange, makeInt(0)},
                                                  {atom::Contents, makeString(saved->objects, "seal")}});
            QabDictPut(catalogOf(saved), "Signature"_atom, signature);
            record->markProc(get(signature, atom::Contents), true);
        };
        // This changes the document while it is being written. The running save must cope with it,
        // and the change must leave the document in need of another save.
        params.objectWrittenProc = [](QabObj, uint32_t offset, uint32_t, void* client) {
            latest = int32_t(offset);
            QabDictPut(get(catalogOf(static_cast<QDDoc>(client)), "Signature"_atom), atom::ByteRange, makeInt(latest));
        };
        const std::string& path = doc.file().path();
        save(doc, "", kind.flags, kind.options, params);
        EXPECT_EQ(readFile(path).substr(size_t(latest), 6), "(seal)");
        EXPECT_TRUE(passesCheck(path));

        // The last note is still to be saved.
        save(doc, "", 0);
        // The second save gets no callbacks, so the noted offset stays that of the first save and
        // must come back from the file.
        const TestDoc reopened(readFile(path), Repair::Refused);
        EXPECT_EQ(getInt(get(catalogOf(reopened), "Signature"_atom), atom::ByteRange), latest);
    }
}

TEST(Save, IsAnnouncedAndShowsItsProgress) {
    NotificationLog log;
    WATCH(log, PDDocWillSave);
    WATCH(log, PDDocWillSaveEx);
    WATCH(log, PDDocWillSaveWithParams);
    WATCH(log, PDDocWillWriteFile);
    WATCH(log, PDDocDidWriteFile);
    WATCH(log, PDDocDidSave);
    static std::string progress;
    const QDProgressMonitor monitor{
        .begin = [](void*) { progress = "("; },
        .end = [](void*) { progress += ")"; },
        .setDuration = [](int32_t total, void*) { progress += formatted("%d:", total); },
        .setCurrentValue = [](int32_t value, void*) { progress += formatted(" %d", value); }};
    // The progress text is traced from the callbacks: "(" at the start, "100:" for the duration, a
    // space and a number for each value, and ")" at the end. Only the beginning and the end are
    // compared, as the values of a linearized save in between are left open.
    const struct {
        uint16_t flags;
        std::string notifications, progress;
    } cases[] = {{QDSaveFull, "PDDocDidSave ok", "(100: 0 1 2 3 4 5 6 100)"},
                 {QDSaveFull | QDSaveLinearized, "PDDocDidSave ok", "(100: 0 100 100 "},
                 {QDSaveKeepUnreachable, "PDDocWillWriteFile; PDDocDidWriteFile ok; PDDocDidSave ok", "(100: 0 100)"},
                 {QDSaveFull | QDSaveKeepUnreachable | QDSaveCopy,
                  formatted("PDDocWillWriteFile; PDDocDidWriteFile failed %X; PDDocDidSave failed %X",
                            error::CannotWrite, error::CannotWrite),
                  "(100: 0 100)"}};
    for (const auto& expected : cases) {
        const TestDoc doc;
        // The last case asks for a copy but gives no path, so it raises an error. The error is
        // swallowed here, and the notifications must report it while the progress still runs to
        // its end.
        attempt([&] { QDDocSave(doc, expected.flags, nullptr, nullptr, &monitor, nullptr); });
        EXPECT_EQ(log.take(), "PDDocWillSave; PDDocWillSaveEx; PDDocWillSaveWithParams; " + expected.notifications);
        EXPECT_TRUE(progress.starts_with(expected.progress) && progress.ends_with(" 100)")) << progress;
    }
}

TEST(FullSave, OfALargeFileIsNotLinearizedAndDropsNothing) {
    const std::string bytes = buildPdf(richDocument());
    const TestFile file(bytes);
    // A hole in a file takes no room, and reads as white space.
    std::filesystem::resize_file(file.path(), 0x3F000000);
    // The end of the original is repeated behind the hole, because a reader looks for startxref at
    // the end of a file. The offset in it still holds, as nothing in front has moved.
    std::ofstream(file.path(), std::ios::app) << bytes.substr(bytes.rfind("startxref"));
    const DocPtr doc(QDDocOpen(file.pathName(), nullptr, nullptr, false));
    QDDocSaveParams params{.size = sizeof params, .flags = QDSaveFull | QDSaveLinearized};
    QDDocSaveWithParams(doc.get(), &params);
    // The flags are also a result: the save takes out QDSaveLinearized when it does not follow it.
    EXPECT_EQ(params.flags, QDSaveFull);
    EXPECT_TRUE(contains(readFile(file.path()), "(unreachable)"));
    EXPECT_TRUE(passesCheck(file.path()));
}

TEST(Save, RecordsTheDateAndTheRevisionLabel) {
    const TestDoc doc;
    for (const std::string_view label : {"first", "second", "draft"}) {
        // The length is passed along because a string view does not promise a terminating zero.
        QDDocSetNewRevisionLabel(doc, label.data(), int32_t(label.size()));
        save(doc, "", 0);
    }
    std::string labels;
    const auto note = [](QabDoc, const QabRevision* revision) -> QUBool {
        static_cast<std::string*>(revision->clientData)->append(revision->label, revision->labelLength) += ' ';
        return true;
    };
    QabDocEnumRevision(doc.objects(), note, &labels);
    // The newest revision comes first, and each adds its label and a space. The fourth is the file
    // as it was before the saves; it has no label, hence the second space at the end.
    EXPECT_EQ(labels, "draft second first  ");

    const QabObj info = QabDocGetInfoDict(doc.objects());
    EXPECT_TRUE(getString(info, atom::ModDate).value().starts_with("D:"));
    // Sixteen characters stand in front of the label. A shorter string would make substr throw.
    EXPECT_EQ(getString(get(info, "RevInfo"_atom), "Label"_atom).value().substr(16), "draft");
    EXPECT_TRUE(contains(readFile(doc.file().path()), "draft"));
    // The label is used up by its save; otherwise the next revision would carry it again.
    EXPECT_FALSE(doc.get()->saveSettings.revisionLabel);
}

}  // namespace
}  // namespace nimbrel::test
