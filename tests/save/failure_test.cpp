// No failure and no cancel may cost a file or an edit.
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <set>

#include "objects/copy.h"
#include "save_fixture.h"

namespace nimbrel::test {
namespace {

/// Counts the writes of a file system down. The one at 0 stores half of its bytes and fails.
class FailingWrite {
public:
    FailingWrite(QUFileSys fileSys, int& countdown) : fileSys_(fileSys) {
        countdown_ = &countdown;
        realWrite_ = std::exchange(fileSys->write, write);
    }
    ~FailingWrite() { fileSys_->write = realWrite_; }

private:
    static int32_t write(const void* buffer, int32_t size, int32_t count, QUMDFile handle, QUErrorCode* error) {
        if ((*countdown_)-- != 0) return realWrite_(buffer, size, count, handle, error);
        realWrite_(buffer, size, count / 2, handle, error);
        *error = error::DiskFull;
        return 0;
    }

    QUFileSys fileSys_;
    static inline int* countdown_;
    static inline decltype(QUFileSysRec::write) realWrite_;
};

/// Enough to be written in several pieces, in an update too.
constexpr int32_t ballastLength = 200'000;

void edit(const TestDoc& doc) {
    setTitle(doc, "edited");
    const QabObj ballast = makeStream(doc.objects(), Bytes(ballastLength));
    QabDictPut(ballast, atom::Filter, makeName(atom::RunLengthDecode));  // So that it is not compressed.
    QabDictPut(doc.obj(1), "Ballast"_atom, ballast);
}

size_t filesBeside(const TestDoc& doc) {
    return std::ranges::distance(std::filesystem::directory_iterator(doc.file().folder().path()));
}

void expectEditsIn(const std::string& path) {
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
        for (int turn = 0, countdown = -1; countdown < 0; ++turn) {
            SCOPED_TRACE(formatted("%s to %s, turn %d", kind.name, targetName, turn));
            const TestDoc doc(richDocument());
            const std::string existing = doc.file().folder().write("existing.pdf", "precious");
            const std::string target = doc.file().folder().file(targetName), original = readFile(doc.file().path());
            edit(doc);

            countdown = turn;
            if (const QUErrorCode failure = attempt([&] { saveWithFault(doc, target, kind, countdown); })) {
                ++failures;
                ASSERT_EQ(failure, expected);
                ASSERT_EQ(readFile(doc.file().path()), original);
                ASSERT_EQ(readFile(existing), "precious");
                ASSERT_EQ(filesBeside(doc), 2u);
                save(doc, target, kind.flags, kind.options);
            }
            expectEditsIn(target);
        }
        const bool cannotBeCancelled = expected == error::SaveCancelled && kind.flags & QDSaveKeepUnreachable;
        EXPECT_EQ(failures == 0, cannotBeCancelled) << kind.name;
    }
}

TEST(FailedSave, EachWriteMayFail) {
    for (const char* target : {"test.pdf", "existing.pdf", "new.pdf"}) {
        failInTurn(error::DiskFull, target, [](QDDoc doc, const std::string& path, SaveKind kind, int& countdown) {
            const FailingWrite failing(QUGetDefaultFileSys(), countdown);
            save(doc, path, kind.flags, kind.options);
        });
    }
}

TEST(FailedSave, EachWriteMayFailOnAHostsFileSystem) {
    static QUFileSysRec hosts = *QUGetDefaultFileSys();
    for (const char* target : {"existing.pdf", "new.pdf"}) {
        failInTurn(error::DiskFull, target, [](QDDoc doc, const std::string& path, SaveKind kind, int& countdown) {
            const FailingWrite failing(&hosts, countdown);
            save(doc, path, kind.flags, kind.options, {.fileSys = &hosts});
        });
    }
}

TEST(FailedSave, ItMayBeCancelledAtEveryPoint) {
    failInTurn(error::SaveCancelled, "test.pdf", [](QDDoc doc, const std::string& path, SaveKind kind, int& countdown) {
        const QDCancelProc cancel = [](void* left) -> QUBool { return (*static_cast<int*>(left))-- == 0; };
        save(doc, path, kind.flags, kind.options, {.cancelProc = cancel, .cancelClient = &countdown});
    });
}

TEST(FailedSave, EachReadOfTheSourceMayFail) {
    static int countdown;
    static QUFileSysRec hosts = *QUGetDefaultFileSys();
    hosts.read = [](void* buffer, int32_t size, int32_t count, QUMDFile handle, QUErrorCode* error) {
        return countdown-- == 0 ? -1 : QUGetDefaultFileSys()->read(buffer, size, count, handle, error);
    };
    // The objects lie too far apart to be read together, and the document opens without most of them.
    Objects objects = richDocument();
    for (const size_t i : {3, 6, 8, 9, 17, 21}) objects[i] += std::string(70'000, ' ');
    const TestDoc classic(objects), packed(objects);
    save(packed, "", QDSaveFull, QDSaveOptionObjectStreams);

    for (const TestDoc* source : {&classic, &packed}) {
        const TestFile file(readFile(source->file().path()));
        const std::string target = file.folder().file("saved.pdf");
        for (const uint16_t flags : std::array<uint16_t, 2>{QDSaveFull, QDSaveFull | QDSaveLinearized}) {
            std::set<size_t> objectCounts;
            bool hasFailed = true;
            for (int turn = 0; hasFailed; ++turn) {
                SCOPED_TRACE(formatted("flags %d, turn %d", flags, turn));
                countdown = -1;
                const DocPtr doc(QDDocOpen(file.pathName(), &hosts, nullptr, false));
                countdown = turn;
                const QUErrorCode failure = attempt([&] { save(doc.get(), target, flags); });
                hasFailed = std::exchange(countdown, -1) < 0;
                ASSERT_EQ(failure, hasFailed ? QUErrorCode(error::FileIO) : 0);
                if (hasFailed) save(doc.get(), target, flags);
                objectCounts.insert(std::ranges::count(QabDocMarkReachable(doc->objects), true));
                ASSERT_TRUE(
                    contains(asText(readStream(get(acquirePage(doc.get(), 1)->object, atom::Contents), 999).value()),
                             "/I Do Q"));
            }
            EXPECT_EQ(objectCounts.size(), 1u);
        }
    }
}

TEST(SaveTarget, ThatAnotherProgramHasReplacedOrRemovedCostsNoEdit) {
    const std::string seenBefore = asOthersSee(TestDoc(richDocument()).file().path());
    for (const std::string meddling : {"rm $F", "echo other >$F.new; mv $F.new $F"}) {
        for (const uint16_t flags : {QDSaveFull, QDSaveIncrementalToPath}) {
            const TestDoc doc(richDocument());
            edit(doc);
            run("F=" + doc.file().path() + "; " + meddling);
            EXPECT_RAISES(error::CannotOpenForWriting, save(doc, "", 0));
            save(doc, "", flags);
            expectEditsIn(doc.file().path());
            EXPECT_EQ(asOthersSee(doc.file().path()), seenBefore);
        }
    }

    const TestDoc cutShort(richDocument());
    std::filesystem::resize_file(cutShort.file().path(), 100);
    EXPECT_RAISES(error::FileIO, save(cutShort, "", QDSaveFull));
}

TEST(SaveTarget, RefusesWhatItMust) {
    const TestDoc doc;
    const TempFolder& folder = doc.file().folder();
    ASSERT_EQ(link(doc.file().path().c_str(), folder.file("alias.pdf").c_str()), 0);
    EXPECT_RAISES(error::CannotWrite, save(doc, folder.file("alias.pdf"), QDSaveFull | QDSaveCopy));
    EXPECT_RAISES(error::CannotWrite, save(doc, "", QDSaveIncrementalToPath | QDSaveCopy));
    EXPECT_RAISES(error::BadParameter, save(doc, folder.file("new.pdf"), QDSaveCopy));
    EXPECT_RAISES(error::CannotWrite, save(doc, "/dev/null", QDSaveFull));
    EXPECT_NE(attempt([&] { save(doc, folder.file("no/such/folder.pdf"), QDSaveFull); }), 0u);

    const FilePtr heldOpen = openFile(nullptr, doc.file().pathName(), fileMode::Read);
    EXPECT_RAISES(error::AlreadyOpen, save(doc, "", QDSaveFull));
    EXPECT_FALSE(QDDocGetFlags(doc) & QDDocFlagChanged);
}

TEST(SaveTarget, KeepsLinksPermissionsAndDevices) {
    const TestDoc doc;
    const std::string real = doc.file().folder().write("real.pdf", "old"), link = doc.file().folder().file("link.pdf");
    ASSERT_EQ(chmod(real.c_str(), 0640), 0);
    ASSERT_EQ(symlink("real.pdf", link.c_str()), 0);
    save(doc, link, QDSaveFull);
    EXPECT_EQ(run("stat -c '%F %a' " + link + " " + real).output, "symbolic link 777\nregular file 640\n");
    EXPECT_TRUE(passesCheck(real));

    const std::string pipe = doc.file().folder().file("pipe");
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    save(doc, pipe, QDSaveFull | QDSaveCopy);
    EXPECT_EQ(run("stat -c %F " + pipe).output, "fifo\n");
}

TEST(SaveTarget, MayBeTheOwnFileOnAHostsFileSystem) {
    static QUFileSysRec hosts = *QUGetDefaultFileSys();
    const TestFile file(buildPdf(richDocument()));
    const DocPtr doc(QDDocOpen(file.pathName(), &hosts, nullptr, false));
    setTitle(doc.get(), "edited");
    EXPECT_RAISES(error::Internal, save(doc.get(), "", 0));
    save(doc.get(), "", QDSaveFull);
    EXPECT_EQ(titleOf(file.path()), "edited");
    EXPECT_EQ(asText(readStream(QabDocGetObjByNum(doc->objects, 18), 99).value()), "attached");
}

}  // namespace
}  // namespace nimbrel::test
