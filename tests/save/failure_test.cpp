// No failure and no cancel may cost a file or an edit.
#include <fcntl.h>
#include <nimbrel/content_elements.h>
#include <nimbrel/content_pages.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <set>

#include "common/failing_reads.h"
#include "common/picture.h"
#include "objects/copy.h"
#include "objects/object_text.h"
#include "save_fixture.h"
#include "support/files/local_file_system.h"

/// The path that no file can be renamed to, and the reason.
static std::string blockedName;
// Read only when the name matches, so clearing blockedName is enough to let renames through again.
static int blockedBy = 0;

/// Stands in for the C library's.
extern "C" int rename(const char* from, const char* to) noexcept {
    // Defined in the program, this takes precedence over the library's function. It passes the
    // call on through renameat, since calling rename would lead straight back here; AT_FDCWD keeps
    // the usual meaning of relative paths.
    if (to != blockedName) return renameat(AT_FDCWD, from, AT_FDCWD, to);
    errno = blockedBy;
    return -1;
}

namespace nimbrel::test {
namespace {

/// Counts the writes of a file system down. The one at 0 stores half of its bytes and fails, as do all that follow if
/// the disk stays full.
class FailingWrite {
public:
    FailingWrite(QUFileSys fileSys, int& countdown, bool staysFull = false) : fileSys_(fileSys) {
        // The replaced procedure is a plain function without a pointer to an object, so its state
        // has to be static. Two of these must therefore not be alive at the same time.
        countdown_ = &countdown;
        staysFull_ = staysFull;
        // Changes the file system's own record, so other users of that record are affected too
        // until the destructor puts the real procedure back.
        realWrite_ = std::exchange(fileSys->write, write);
    }
    ~FailingWrite() { fileSys_->write = realWrite_; }

private:
    static int32_t write(const void* buffer, int32_t size, int32_t count, QUMDFile handle, QUErrorCode* error) {
        // Counts before it decides. From 2, two writes succeed, the third fails and leaves -1; a
        // negative countdown thus tells the caller that the failure was reached.
        const int left = (*countdown_)--;
        if (left > 0 || (left < 0 && !staysFull_)) return realWrite_(buffer, size, count, handle, error);
        // Half of the data does arrive, as on a disk that fills up during a write, so a target
        // written in place would be left damaged.
        realWrite_(buffer, size, count / 2, handle, error);
        *error = error::DiskFull;
        return 0;
    }

    QUFileSys fileSys_;
    static inline int* countdown_;
    static inline bool staysFull_;
    static inline decltype(QUFileSysRec::write) realWrite_;
};

/// Enough to be written in several pieces, in an update too.
constexpr int32_t ballastLength = 200'000;

// Makes the two changes that expectEditsIn looks for, so the two functions have to be kept in
// step.
void edit(QDDoc doc) {
    setTitle(doc, "edited");
    const QabObj ballast = makeStream(doc->objects, Bytes(ballastLength));
    QabDictPut(ballast, atom::Filter, makeName(atom::RunLengthDecode));  // So that it is not compressed.
    QabDictPut(catalogOf(doc), "Ballast"_atom, ballast);
}

// Counts the document itself too. A temporary file left behind shows up as one more.
size_t filesBeside(const TestDoc& doc) {
    return std::ranges::distance(std::filesystem::directory_iterator(doc.file().folder().path()));
}

void expectEditsIn(const std::string& path) {
    // Opens a copy of the bytes and refuses repair, so a file that is only nearly right does not
    // pass.
    const TestDoc saved(readFile(path), Repair::Refused);
    EXPECT_EQ(getString(QabDocGetInfoDict(saved.objects()), atom::Title), "edited");
    EXPECT_EQ(QabStreamLength(get(catalogOf(saved), "Ballast"_atom)), ballastLength);
}

/// Calls `saveWithFault(doc, path, kind, countdown)` on a fresh document with a countdown of 0, 1, 2 and so on, until
/// the save ends before the countdown does.
template <class SaveWithFault>
void failInTurn(QUErrorCode expected, const char* targetName, SaveWithFault saveWithFault) {
    for (const SaveKind& kind : everyKindOfSave) {
        int failures = 0;
        // Starts at -1 just to enter the loop. A save with 3 writes fails in turns 0, 1 and 2; in
        // turn 3 the countdown ends at 0, which is not negative, and the loop is over.
        for (int turn = 0, countdown = -1; countdown < 0; ++turn) {
            SCOPED_TRACE(formatted("%s to %s, turn %d", kind.name, targetName, turn));
            const TestDoc doc(richDocument());
            // Present in every turn, whether or not it is the target, so that damage to a
            // neighbour would be noticed.
            const std::string existing = doc.file().folder().write("existing.pdf", "precious");
            const std::string target = doc.file().folder().file(targetName), original = readFile(doc.file().path());
            edit(doc);

            // Set after the edits, so that only the save itself counts it down.
            countdown = turn;
            if (const QUErrorCode failure = attempt([&] { saveWithFault(doc, target, kind, countdown); })) {
                ++failures;
                ASSERT_EQ(failure, expected);
                ASSERT_EQ(readFile(doc.file().path()), original);
                ASSERT_EQ(readFile(existing), "precious");
                // The two are the document and existing.pdf. A target that did not exist before
                // must not be left half written, nor may a temporary file remain.
                ASSERT_EQ(filesBeside(doc), 2u);
                // The same document is saved again, now undisturbed. That works only if the failed
                // attempt has lost neither its edits nor its hold on the source.
                save(doc, target, kind.flags, kind.options);
            }
            expectEditsIn(target);
        }
        // Kinds of save that keep unreachable objects are expected to run through without being
        // cancelled. For the others, at least one failure must have occurred, or the loop would
        // have shown nothing.
        const bool cannotBeCancelled = expected == error::SaveCancelled && kind.flags & QDSaveKeepUnreachable;
        EXPECT_EQ(failures == 0, cannotBeCancelled) << kind.name;
    }
}

TEST(FailedSave, EachWriteMayFail) {
    // The document's own file, someone else's file, and a name not yet taken.
    for (const char* target : {"test.pdf", "existing.pdf", "new.pdf"}) {
        failInTurn(error::DiskFull, target, [](QDDoc doc, const std::string& path, SaveKind kind, int& countdown) {
            // Lives only as long as the save, so the checks and the second attempt in failInTurn
            // write normally.
            const FailingWrite failing(QUGetDefaultFileSys(), countdown);
            save(doc, path, kind.flags, kind.options);
        });
    }
}

/// A host's file system. It gives and takes only some bytes at a time, has a file with the handle 0, and fails at the
/// call that is at 0 of a countdown.
struct FallibleFileSystem : QUFileSysRec {
    // Whole starts from a copy of the local record and replaces procedures in it. OnlyWhatIsNeeded
    // starts from an empty record and leaves unset what the constructor does not reach.
    enum class Extent { Whole, OnlyWhatIsNeeded };

    explicit FallibleFileSystem(Extent extent) : QUFileSysRec(extent == Extent::Whole ? *local : QUFileSysRec()) {
        open = [](QUPathName path, uint16_t mode, QUMDFile* handle) {
            const int access = mode & QUFileModeWrite ? O_RDWR : O_RDONLY;
            const int file = fails() ? -1
                                     : ::open(reinterpret_cast<const char*>(path),
                                              access | (mode & QUFileModeCreate ? O_CREAT | O_TRUNC : 0), 0600);
            // The first descriptor ever opened becomes handle 0, and later ones count from there:
            // with 5 as the first, descriptor 7 gets handle 2. A library that takes a handle of 0
            // for "not open" would stumble over it.
            if (firstFile < 0) firstFile = file;
            *handle = reinterpret_cast<QUMDFile>(intptr_t(file) - firstFile);
            return codeFor(file >= 0);
        };
        close = [](QUMDFile handle) {
            // A close that fails really leaves the descriptor open. This is noted because the file
            // may then still be open when it is removed.
            staysOpen = fails();
            return codeFor(!staysOpen && ::close(fileOf(handle)) == 0);
        };
        setPos = [](QUMDFile handle, uint32_t position) {
            // When the call is to fail, the position is not moved at all.
            return codeFor(!fails() && lseek(fileOf(handle), position, SEEK_SET) >= 0);
        };
        getPos = [](QUMDFile handle, uint32_t* position) {
            *position = uint32_t(lseek(fileOf(handle), 0, SEEK_CUR));
            return codeFor(!fails());
        };
        // The length is stored even if the call then reports a failure, so the caller has to go by
        // the code and not by the value.
        getEOF = [](QUMDFile handle, uint32_t* length) {
            struct stat status {};
            fstat(fileOf(handle), &status);
            *length = uint32_t(status.st_size);
            return codeFor(!fails());
        };
        read = [](void* buffer, int32_t, int32_t count, QUMDFile handle, QUErrorCode*) {
            // Returns at most 30,000 bytes, so a caller that takes a short read for the end of the
            // file would lose data. The element size is ignored and `count` taken as bytes. A
            // failure gives -1 here but 0 in write.
            return fails() ? -1 : int32_t(::read(fileOf(handle), buffer, std::min(count, mostAtOnce)));
        };
        write = [](const void* buffer, int32_t, int32_t count, QUMDFile handle, QUErrorCode*) {
            return fails() ? 0 : int32_t(::write(fileOf(handle), buffer, std::min(count, mostAtOnce)));
        };
        // Path procedures have no error code to return; null is their way of failing.
        copyPath = [](QUPathName path) { return fails() ? nullptr : local->copyPath(path); };
        diPathFromPath = [](QUPathName path, QUPathName base) {
            return fails() ? nullptr : local->diPathFromPath(path, base);
        };
        releasePath = local->releasePath;
        // The procedures below are the ones a host may leave out: without them there is no
        // removing, no setting of the length and no flushing, and saves have to manage all the
        // same.
        if (extent == Extent::OnlyWhatIsNeeded) return;
        remove = [](QUPathName path) {
            // On some systems an open file cannot be removed, so the save has to close it first.
            // The exception is a file whose close was made to fail.
            EXPECT_TRUE(staysOpen || !isOpen(reinterpret_cast<const char*>(path)));
            return local->remove(path);
        };
        setEOF = [](QUMDFile handle, uint32_t length) {
            return codeFor(!fails() && ftruncate(fileOf(handle), length) == 0);
        };
        flush = [](QUMDFile) { return codeFor(!fails()); };
    }

    // At -1 nothing fails, as counting further down never meets 0. It is shared by all instances,
    // since the procedures carry no pointer to one.
    static inline int countdown = -1;

private:
    // Smaller than the ballast on purpose: 200,000 bytes take at least 7 calls, so a save can also
    // fail midway through one stream.
    static constexpr int32_t mostAtOnce = 30'000;
    static inline const QUFileSys local = QUGetDefaultFileSys();
    static inline int firstFile = -1;
    static inline bool staysOpen = false;

    // True for a single call, the one that finds 0. The calls after it succeed again, so cleaning
    // up can work.
    static bool fails() { return countdown-- == 0; }
    // Each entry in this folder is a link from an open descriptor to its file. Entries may vanish
    // while they are being listed, hence the error code in place of an exception; the path is then
    // empty and matches nothing.
    static bool isOpen(const std::string& path) {
        return std::ranges::any_of(std::filesystem::directory_iterator("/proc/self/fd"), [&](const auto& file) {
            std::error_code isGone;
            return std::filesystem::read_symlink(file, isGone) == path;
        });
    }
    static QUErrorCode codeFor(bool success) { return success ? 0 : 0x1234; }
    // Turns a handle back into its descriptor. fcntl returns -1 for one that is not open, which
    // catches the use of a handle after its close.
    static int fileOf(QUMDFile handle) {
        const int file = int(reinterpret_cast<intptr_t>(handle)) + firstFile;
        EXPECT_NE(fcntl(file, F_GETFD), -1);
        return file;
    }
};

TEST(FailedSave, EachCallOfAHostsFileSystemMayFail) {
    using Extent = FallibleFileSystem::Extent;
    // Static, so that they outlive every document that still refers to them.
    static FallibleFileSystem whole(Extent::Whole), leastOfAll(Extent::OnlyWhatIsNeeded);
    for (const QUFileSys hosts : {&whole, &leastOfAll}) {
        for (const char* name : {"test.pdf", "existing.pdf", "new.pdf"}) {
            bool hasFailed = true;
            for (int turn = 0; hasFailed; ++turn) {
                SCOPED_TRACE(formatted("%s, turn %d%s", name, turn, hosts == &whole ? "" : ", few procedures"));
                const TestFile file(buildPdf(richDocument()));
                // Compared with ASSERT_TRUE below rather than ASSERT_EQ, which would print half a
                // million bytes on a mismatch.
                const std::string precious(500'000, 'p'), original = readFile(file.path());
                const std::string existing = file.folder().write("existing.pdf", precious);
                const std::string target = file.folder().file(name);
                const DocPtr doc(QDDocOpen(file.pathName(), hosts, nullptr, false));
                edit(doc.get());

                // Opening and editing are done by now, so the turns cover the calls of the save
                // alone.
                FallibleFileSystem::countdown = turn;
                const auto saveIt = [&] { save(doc.get(), target, QDSaveFull, 0, {.fileSys = hosts}); };
                const QUErrorCode failure = attempt(saveIt);
                // Reads the countdown and switches it off in one step; the checks, the second
                // attempt and the closing of the document then run undisturbed.
                hasFailed = std::exchange(FallibleFileSystem::countdown, -1) < 0;
                if (failure != 0) {
                    // A save may fail only because a call was made to. The reverse is not
                    // demanded: it may get over a failed call and succeed, but the edits must be
                    // in the target then as well.
                    ASSERT_TRUE(hasFailed);
                    ASSERT_TRUE(readFile(file.path()) == original);
                    ASSERT_TRUE(readFile(existing) == precious);
                    saveIt();
                }
                expectEditsIn(target);
                // The document now reads from the file just written, and object 18 has to be found
                // there.
                ASSERT_EQ(asText(readStream(QabDocGetObjByNum(doc->objects, 18), 99).value()), "attached");
            }
        }
    }
}

TEST(FailedSave, ItMayBeCancelledAtEveryPoint) {
    failInTurn(error::SaveCancelled, "test.pdf", [](QDDoc doc, const std::string& path, SaveKind kind, int& countdown) {
        // Asks for the cancel once, at the call that finds 0, and lets later calls pass. Without
        // captures it converts to a plain function pointer, so the countdown travels as the client
        // data.
        const QDCancelProc cancel = [](void* left) -> QUBool { return (*static_cast<int*>(left))-- == 0; };
        save(doc, path, kind.flags, kind.options, {.cancelProc = cancel, .cancelClient = &countdown});
    });
}

/// The objects lie too far apart to be read together, and the document opens without most of them.
Objects spreadDocument() {
    Objects objects = richDocument();
    // Spaces after an object do not change it but push the next one 70,000 bytes further on. The
    // indexes are one less than the object numbers: 3 is object 4.
    for (const size_t i : {3, 6, 8, 9, 17, 21}) objects[i] += std::string(70'000, ' ');
    return objects;
}

TEST(FailedSave, EachReadOfTheSourceMayFail) {
    // Static because documents opened through it keep using it.
    static FailingReads hosts;
    int& countdown = hosts.countdown;
    const TestDoc classic(spreadDocument()), packed(spreadDocument());
    // The same objects, but packed into object streams, so that one failed read can concern
    // several objects at once.
    save(packed, "", QDSaveFull, QDSaveOptionObjectStreams);

    for (const TestDoc* source : {&classic, &packed}) {
        const TestFile file(readFile(source->file().path()));
        const std::string target = file.folder().file("saved.pdf");
        for (const uint16_t flags : std::array<uint16_t, 2>{QDSaveFull, QDSaveFull | QDSaveLinearized}) {
            std::set<size_t> objectCounts;
            bool hasFailed = true;
            for (int turn = 0; hasFailed; ++turn) {
                SCOPED_TRACE(formatted("flags %d, turn %d", flags, turn));
                // Opening has to succeed; the countdown is armed only afterwards.
                countdown = -1;
                const DocPtr doc(QDDocOpen(file.pathName(), &hosts, nullptr, false));
                countdown = turn;
                const QUErrorCode failure = attempt([&] { save(doc.get(), target, flags); });
                hasFailed = std::exchange(countdown, -1) < 0;
                // Stricter than for writes: every failed read has to surface as an error. A save
                // that went on without the object would produce a file that lacks it.
                ASSERT_EQ(failure, hasFailed ? QUErrorCode(error::FileIO) : 0);
                if (hasFailed) save(doc.get(), target, flags);
                // Collected over all the turns. The set must end up with a single number, or some
                // second attempt wrote more or fewer objects than an undisturbed save.
                objectCounts.insert(std::ranges::count(QabDocMarkReachable(doc->objects), true));
                // An object whose read failed once must not be remembered as empty: the content of
                // the second page has to be readable after the second attempt.
                ASSERT_TRUE(
                    contains(asText(readStream(get(acquirePage(doc.get(), 1)->object, atom::Contents), 999).value()),
                             "/I Do Q"));
            }
            EXPECT_EQ(objectCounts.size(), 1u);
        }
    }
}

TEST(FailedSave, CostsNothingWhenTheNewFileCannotBeReadBack) {
    static FailingReads hosts;
    // The own file, a new file, and a new file in linearized form.
    const std::pair<const char*, uint16_t> cases[] = {
        {"test.pdf", QDSaveFull}, {"new.pdf", QDSaveFull}, {"new.pdf", QDSaveFull | QDSaveLinearized}};
    for (const auto& [name, flags] : cases) {
        int failures = 0;
        bool hasFailed = true;
        for (int turn = 0; hasFailed; ++turn) {
            SCOPED_TRACE(formatted("%s, flags %d, turn %d", name, flags, turn));
            const TestFile file(buildPdf(spreadDocument()));
            const std::string target = file.folder().file(name), original = readFile(file.path());
            const DocPtr doc(QDDocOpen(file.pathName(), &hosts, nullptr, false));
            // What is loaded now is not read again before the save.
            save(doc.get(), file.folder().file("copy.pdf"), QDSaveFull | QDSaveCopy);
            setTitle(doc.get(), "edited");
            // Held across the save, so that the page has to go on working while the file beneath
            // it changes.
            const PagePtr page = acquirePage(doc.get(), 0);
            const Picture before = drawPage(doc.get());
            hosts.countdown = turn;
            // The new file lies on the failing file system too, so reading it back can fail, not
            // just reading the source.
            const auto saveIt = [&] { save(doc.get(), target, flags, 0, {.fileSys = &hosts}); };
            const QUErrorCode failure = attempt(saveIt);
            hasFailed = std::exchange(hosts.countdown, -1) < 0;
            if (failure != 0) {
                ++failures;
                EXPECT_EQ(failure, error::FileIO);
                // Even after everything has been written, the old file must still be there if the
                // new one turns out to be unreadable.
                EXPECT_TRUE(readFile(file.path()) == original);
                saveIt();
            }
            // Draws the page acquired before the save, not a fresh one, and compares it to the
            // pixel.
            Picture after(page.get());
            after.draw(page.get());
            EXPECT_EQ(after.differences(before.pixels), 0u);
            EXPECT_EQ(titleOf(target), "edited");
        }
        // Some failures may be absorbed without an error, but if hardly any surfaced, the test
        // would have missed the reading back.
        EXPECT_GT(failures, 1);
    }
}

// Counts what can be reached in the file as stored. With repair refused, a damaged file raises an
// error instead of yielding a smaller number.
size_t objectsIn(const std::string& path) {
    const TestDoc doc(readFile(path), Repair::Refused);
    return std::ranges::count(QabDocMarkReachable(doc.objects()), true);
}

TEST(FailedSave, OfObjectsAloneLeavesThemWhole) {
    static FailingReads hosts;
    // Taken from a file that no save has touched, as the number to be kept.
    const size_t all = objectsIn(TestDoc(spreadDocument()).file().path());
    for (const bool inPlace : {true, false}) {
        bool hasFailed = true;
        for (int turn = 0; hasFailed; ++turn) {
            SCOPED_TRACE(formatted("in place: %d, turn %d", inPlace, turn));
            const TestFile source(buildPdf(spreadDocument())), target("");
            // Without a file, QabDocSaveToFile writes to the document's own.
            const FilePtr file = inPlace ? nullptr : openFile(&hosts, target.pathName(), fileMode::UpdateNew);
            const QabDocOpenParams params{.size = sizeof params, .fileSys = &hosts, .path = source.pathName()};
            const ObjectsPtr doc(QabDocOpenWithParams(&params));
            const auto save = [&] { QabDocSaveToFile(doc.get(), file.get(), 0, nullptr); };
            hosts.countdown = turn;
            const QUErrorCode failure = attempt(save);
            hasFailed = std::exchange(hosts.countdown, -1) < 0;
            // The second attempt goes to the same file, which may hold remains of the first; these
            // must not show in the result.
            if (failure) save();
            ASSERT_EQ(objectsIn((inPlace ? source : target).path()), all);
        }
    }
}

TEST(FailedSave, OnlyForADamagedObjectThatTheFileWouldLack) {
    // 600 arrays inside one another are more than the reader accepts, so the damage lies in the
    // page itself rather than in an object it refers to.
    const std::string tooDeep = "/PieceInfo" + std::string(600, '[') + std::string(600, ']');
    // "None" becomes object 5, which cannot be read as an object. It does no harm in the first
    // row, where nothing refers to it. Once the page does, an update still succeeds, since the old
    // bytes stay in the file, but a full save would lack the object and is refused unless repair
    // is allowed.
    const struct {
        std::string pageEntries;
        Repair repair;
        QUErrorCode ofUpdate, ofFullSave;
    } cases[] = {{"", Repair::Refused, 0, 0},
                 {tooDeep, Repair::Refused, 0, error::NeedsRepair},
                 {"/PieceInfo 5 0 R", Repair::Refused, 0, error::NeedsRepair},
                 {"/PieceInfo 5 0 R", Repair::Allowed, 0, 0}};
    for (const auto& [pageEntries, repair, ofUpdate, ofFullSave] : cases) {
        const TestDoc doc(buildPdf(onePage("", "", {"None"}, pageEntries)), repair);
        const std::string copy = doc.file().folder().file("copy.pdf");
        EXPECT_EQ(attempt([&] { save(doc, copy, QDSaveFull | QDSaveCopy); }), ofFullSave) << pageEntries;
        setTitle(doc, "title");
        EXPECT_EQ(attempt([&] { save(doc, "", 0); }), ofUpdate) << pageEntries;
        EXPECT_EQ(attempt([&] { save(doc, "", QDSaveFull); }), ofFullSave) << pageEntries;
    }
}

TEST(FailedSave, NotForAPageThatARepairDoesNotFind) {
    // The first row claims that object 4 lies at byte 20, the second that it is in object stream
    // 5.
    const FileBuilder::Row misplaced{4, 1, 20}, inBrokenStream{4, 2, 5};
    const struct {
        FileBuilder::Row row;
        Repair repair;
        QUErrorCode ofUpdate, ofFullSave;
    } cases[] = {{misplaced, Repair::Refused, error::NeedsRepair, error::NeedsRepair},
                 {misplaced, Repair::Allowed, 0, 0},
                 {inBrokenStream, Repair::Refused, 0, error::NeedsRepair},
                 {inBrokenStream, Repair::Allowed, 0, 0}};
    for (const auto& [row, repair, ofUpdate, ofFullSave] : cases) {
        SCOPED_TRACE(formatted("type %d, repair %d", row.type, int(repair)));
        FileBuilder file;
        // The row that add returns is dropped here, so the table never tells where object 4 really
        // is.
        file.add(4, "<</Type/Page/Parent 2 0 R>>");
        // The elements of a braced list are evaluated from left to right, so the objects are
        // written in this order. Stream 5 claims that its first object begins at byte 99, beyond
        // the end of its few bytes of data.
        file.xrefStream(6, {file.add(1, "<</Type/Catalog/Pages 2 0 R>>"),
                            file.add(2, "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 9 9]>>"),
                            file.add(3, "<</Type/Page/Parent 2 0 R>>"), row,
                            file.add(5, stream("/Type/ObjStm/N 1/First 99", "too short"))});
        const TestDoc doc(file.text, repair);
        setTitle(doc, "title");
        EXPECT_EQ(attempt([&] { save(doc, "", 0); }), ofUpdate);
        // Changes the document again, so that the full save has an edit to write whatever became
        // of the update.
        setTitle(doc, "title");
        EXPECT_EQ(attempt([&] { save(doc, "", QDSaveFull); }), ofFullSave);
    }
}

TEST(FailedSave, ObjectsThatCannotBeReadAreNeverLeftOut) {
    static FailingReads hosts;
    const size_t all = objectsIn(TestDoc(spreadDocument()).file().path());
    // Each returns how many objects it has written.
    size_t (*const operations[])(QDDoc, const std::string&) = {
        [](QDDoc doc, const std::string& path) {
            QabDocSaveToFile(doc->objects, nullptr, 0, nullptr);
            return objectsIn(path);
        },
        [](QDDoc doc, const std::string&) {
            const ObjectsPtr other(QabDocCreate(0));
            // Only the catalog is handed over, so the number of objects is reached only if the
            // copy follows the references from it to the end.
            QabObjCopy(catalogOf(doc), other.get(), true);
            return size_t(QabDocGetObjCount(other.get()) - 2);
        },
        [](QDDoc doc, const std::string&) {
            const TestDoc wrapped;
            // The cover names the document's file by its path and reads it through the failing
            // file system, so these reads count as well.
            const QDCoverParams cover{.size = sizeof cover, .path = pathOf(doc->file), .fileSys = &hosts};
            // This call returns its error, which has to be raised for `attempt` to see it.
            raiseIf(QDDocAppendCover(wrapped, &cover, "Sealed"_atom));
            return objectsIn(wrapped.file().path());
        }};
    for (size_t i = 0; i < std::size(operations); ++i) {
        int turns = 0;
        for (bool hasFailed = true; hasFailed; ++turns) {
            SCOPED_TRACE(formatted("operation %zu, turn %d", i, turns));
            const TestFile file(buildPdf(spreadDocument()));
            const DocPtr doc(QDDocOpen(file.pathName(), &hosts, nullptr, false));
            hosts.countdown = turns;
            size_t written = 0;
            const QUErrorCode failure = attempt([&] { written = operations[i](doc.get(), file.path()); });
            hasFailed = std::exchange(hosts.countdown, -1) < 0;
            // An error is accepted only if a read was made to fail. A success has to have written
            // everything, even if a failed read was absorbed on the way. The results may hold
            // objects of their own, hence "at least".
            ASSERT_TRUE(failure != 0 ? hasFailed : written >= all) << written;
            // Whatever the outcome, the source must not have lost an object.
            ASSERT_GE(objectsIn(file.path()), all);
        }
        // More than one turn means that at least one read really did fail.
        EXPECT_GT(turns, 1);
    }
}

TEST(SaveTarget, ThatAnotherProgramHasReplacedOrRemovedCostsNeitherAnEditNorThatFile) {
    const std::string seenBefore = asOthersSee(TestDoc(richDocument()).file().path());
    // Either the name is gone, or it now stands for a different file with other content. In both
    // cases the document still holds the old file open.
    for (const std::string meddling : {"rm $F", "echo other >$F.new; mv $F.new $F"}) {
        for (const uint16_t flags : {QDSaveFull, QDSaveIncrementalToPath}) {
            const TestDoc doc(richDocument());
            const std::string path = doc.file().path();
            edit(doc);
            run("F=" + path + "; " + meddling);
            // An update appends to the existing file, which is no longer found under its name.
            EXPECT_RAISES(error::CannotOpenForWriting, save(doc, "", 0));
            const bool isReplaced = std::filesystem::exists(path);
            // If another file has taken the name, the kinds of save that write a whole file are
            // refused too, as they would destroy what the other program wrote.
            if (isReplaced) {
                EXPECT_RAISES(error::CannotOpenForWriting, save(doc, "", flags));
                EXPECT_RAISES(error::CannotOpenForWriting, QabDocSaveToFile(doc.objects(), nullptr, 0, nullptr));
                EXPECT_EQ(readFile(path), "other\n");
            }
            // Naming the path states the wish to replace the other file. If the name is merely
            // free, the document can return to it without being told.
            save(doc, isReplaced ? path : "", flags);
            expectEditsIn(path);
            EXPECT_EQ(asOthersSee(path), seenBefore);
        }
    }

    const TestDoc cutShort(richDocument());
    // Cut to 100 bytes, the source no longer holds the objects still to be read.
    std::filesystem::resize_file(cutShort.file().path(), 100);
    EXPECT_RAISES(error::FileIO, save(cutShort, "", QDSaveFull));
}

TEST(SaveTarget, IsWrittenOverOnlyWhereNoFileCanTakeItsPlace) {
    // EIO and ENOSPC are troubles of the disk and have to be reported. The other three say that
    // this name cannot be replaced, although the file behind it may still be writable, so the save
    // writes over it and succeeds. An expected 0 stands for no error.
    const std::pair<int, QUErrorCode> cases[] = {
        {EIO, error::FileIO}, {ENOSPC, error::DiskFull}, {EBUSY, 0}, {EPERM, 0}, {EACCES, 0}};
    for (const auto& [reason, expected] : cases) {
        for (const char* name : {"test.pdf", "existing.pdf"}) {
            SCOPED_TRACE(formatted("%s, %d", name, reason));
            const TestDoc doc(richDocument());
            const std::string target = doc.file().folder().file(name);
            if (target != doc.file().path()) doc.file().folder().write(name, "precious");
            const std::string before = readFile(target);
            edit(doc);

            // Has to equal the path as the save passes it to rename, since the strings are
            // compared and not the files.
            blockedName = target;
            blockedBy = reason;
            EXPECT_RAISES(expected, save(doc, target, QDSaveFull));
            // Lets the next saves rename again, the second attempt among them.
            blockedName.clear();
            if (expected != 0) {
                EXPECT_EQ(readFile(target), before);
                save(doc, target, QDSaveFull);
            }
            expectEditsIn(target);
            setTitle(doc, "edited");
            // With an empty path the save goes to the document's current file, which must be the
            // target by now.
            save(doc, "", QDSaveFull);
            expectEditsIn(target);
        }
    }
}

TEST(SaveTarget, SurvivesADiskThatStaysFullIfOnlyAsABackup) {
    const TempFolder temporary;
    // Restores the default even if an ASSERT leaves the test early.
    const ScopeExit defaultFolder([] { setTemporaryFolder(""); });
    int rescued = 0;
    for (int turn = 0, countdown = -1; countdown < 0; ++turn) {
        SCOPED_TRACE(turn);
        const TestDoc doc(richDocument());
        const std::string original = readFile(doc.file().path());
        edit(doc);
        setTemporaryFolder(temporary.path());
        // With the rename blocked for this reason, the save has to write over the only copy of the
        // document. From then on a full disk can damage it.
        blockedName = doc.file().path();
        blockedBy = EBUSY;
        countdown = turn;
        const QUErrorCode failure = attempt([&] {
            // After the first failure no write succeeds any more, so the old content cannot be
            // written back either.
            const FailingWrite failing(QUGetDefaultFileSys(), countdown, /*staysFull=*/true);
            save(doc, "", QDSaveFull);
        });
        blockedName.clear();
        ASSERT_EQ(failure, countdown < 0 ? QUErrorCode(error::DiskFull) : 0);
        // Turns in which the save succeeds, or fails before it touches the file, end here. The
        // rest is for those that left the file changed.
        if (failure == 0 || readFile(doc.file().path()) == original) continue;

        ++rescued;
        setTemporaryFolder(temporary.path());  // Sweeps it, as the next start does.
        std::string backup;
        for (const auto& entry : std::filesystem::directory_iterator(temporary.path()))
            if (entry.path().extension() == ".pdf") backup = entry.path();
        // The backup has to be complete and to survive the sweep, as it is now the only whole copy
        // of the original.
        ASSERT_EQ(readFile(backup), original);
        std::filesystem::remove(backup);
        // The document's source is damaged, so saving it elsewhere has to raise an error rather
        // than write a file with gaps.
        EXPECT_RAISES(error::FileIO, save(doc, doc.file().folder().file("new.pdf"), QDSaveFull));
    }
    // Without a single rescue, the checks above would never have run.
    EXPECT_GT(rescued, 0);
}

TEST(SaveTarget, RefusesWhatItMust) {
    const TestDoc doc;
    const TempFolder& folder = doc.file().folder();
    // A hard link is the same file under a second name, so comparing paths would not reveal that a
    // copy to it overwrites the source.
    ASSERT_EQ(link(doc.file().path().c_str(), folder.file("alias.pdf").c_str()), 0);
    EXPECT_RAISES(error::CannotWrite, save(doc, folder.file("alias.pdf"), QDSaveFull | QDSaveCopy));
    EXPECT_RAISES(error::CannotWrite, save(doc, "", QDSaveIncrementalToPath | QDSaveCopy));
    EXPECT_RAISES(error::BadParameter, save(doc, folder.file("new.pdf"), QDSaveCopy));
    EXPECT_RAISES(error::CannotWrite, save(doc, "/dev/null", QDSaveFull));
    // Which error this gives is left open; it must merely not succeed.
    EXPECT_NE(attempt([&] { save(doc, folder.file("no/such/folder.pdf"), QDSaveFull); }), 0u);

    const FilePtr heldOpen = openFile(nullptr, doc.file().pathName(), fileMode::Read);
    EXPECT_RAISES(error::AlreadyOpen, save(doc, "", QDSaveFull));
    // A refused save must not leave the document marked as changed.
    EXPECT_FALSE(QDDocGetFlags(doc) & QDDocFlagChanged);
}

TEST(SaveTarget, KeepsLinksPermissionsAndDevices) {
    const TestDoc doc;
    const std::string real = doc.file().folder().write("real.pdf", "old"), link = doc.file().folder().file("link.pdf");
    ASSERT_EQ(chmod(real.c_str(), 0640), 0);
    // Only some users may give files away.
    std::ignore = chown(real.c_str(), 12, 34);
    // Asks for the actual owner, since the chown above may have been refused.
    const std::string owner = run("stat -c '%u %g' " + real).output;
    ASSERT_EQ(symlink("real.pdf", link.c_str()), 0);
    save(doc, link, QDSaveFull);
    // The link has to remain a link, and the file behind it has to keep its mode of 640 although
    // its content is new.
    EXPECT_EQ(run("stat -c '%F %a' " + link + " " + real).output, "symbolic link 777\nregular file 640\n");
    EXPECT_EQ(run("stat -c '%u %g' " + real).output, owner);
    EXPECT_TRUE(passesCheck(real));

    const std::string away = doc.file().folder().file("away.pdf");
    // The link leads into a folder that does not exist. The save has to fail and leave the link as
    // it is, not put a file in its place.
    ASSERT_EQ(symlink("not/mounted.pdf", away.c_str()), 0);
    EXPECT_NE(attempt([&] { save(doc, away, QDSaveFull | QDSaveCopy); }), 0u);
    EXPECT_TRUE(std::filesystem::is_symlink(away));

    const std::string pipe = doc.file().folder().file("pipe");
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    save(doc, pipe, QDSaveFull | QDSaveCopy);
    // The pipe has to be written into, not replaced by a regular file.
    EXPECT_EQ(run("stat -c %F " + pipe).output, "fifo\n");
}

TEST(FailedSave, LeavesNoFileThatNobodyCanOpen) {
    // The page tree lists itself as its child and claims 3 pages, but contains none.
    const TestDoc loop({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[2 0 R]/Count 3>>", "null"});
    EXPECT_RAISES(error::NoPages, save(loop, "", QDSaveFull));
    EXPECT_RAISES(error::Internal, save(loop, "", QDSaveFull | QDSaveLinearized));

    const TestDoc emptied;
    QDDocDeletePages(emptied, 0, 0, nullptr, nullptr);
    const std::string before = readFile(emptied.file().path());
    // Even an update that merely records the deletion is refused, as it would leave a file without
    // pages.
    EXPECT_RAISES(error::NoPages, save(emptied, "", 0));
    EXPECT_EQ(readFile(emptied.file().path()), before);
}

TEST(SaveTarget, MayBeTheOwnFileOnAHostsFileSystem) {
    // A copy of the record has another address, so the library meets a file system that is not its
    // default one although the procedures are the same.
    static QUFileSysRec hosts = *QUGetDefaultFileSys();
    const TestFile file(buildPdf(richDocument()));
    const DocPtr doc(QDDocOpen(file.pathName(), &hosts, nullptr, false));
    setTitle(doc.get(), "edited");
    // Here an update of the own file is refused while a full save works. The title set before has
    // to survive the refusal, since it is not set again.
    EXPECT_RAISES(error::Internal, save(doc.get(), "", 0));
    save(doc.get(), "", QDSaveFull);
    EXPECT_EQ(titleOf(file.path()), "edited");
    // The own file has been replaced beneath the open document, which has to read its streams from
    // the new one.
    EXPECT_EQ(asText(readStream(QabDocGetObjByNum(doc->objects, 18), 99).value()), "attached");
}

}  // namespace
}  // namespace nimbrel::test
