/*
 * Exercises paths, open files, temporary files and host file systems against real folders. Tests
 * of failure and of host behaviour copy the default file system's record and replace single
 * procedures, so a refusal or read error can be switched on at a chosen moment. A file opened
 * through such a record keeps using it, so the record has to outlive the file.
 */
#include <unistd.h>

#include <filesystem>

#include "common/sample_data.h"
#include "common/testing.h"
#include "support/files/file.h"
#include "support/format.h"
#include "support/memory.h"
#include "support/text/text.h"

namespace nimbrel::test {
namespace {

PathPtr pathTo(const std::string& text) { return PathPtr(QUPathFromPlatformPath(text.c_str())); }
// Takes over the path and frees it after the text has been copied into the result.
std::string textOf(QUPathName owned) { return QUFileSysGetPathString(nullptr, PathPtr(owned).get()); }
std::string take(char* owned) {
    const Owned<char*, QUfree> text(owned);
    return text ? text.get() : "(null)";
}

TEST(Paths, ConvertBetweenPlatformAndDeviceIndependentForms) {
    const PathPtr base = pathTo("/docs/a.pdf");
    // The base is a file, so paths are relative to its folder, /docs. The folder /docs2 merely
    // starts with the same letters and /Docs differs in case, so both must be reached by going up
    // first.
    for (const auto& [path, relative] : {std::pair{"/docs/img/b.pdf", "img/b.pdf"},
                                         {"/docs2/b.pdf", "../docs2/b.pdf"},
                                         {"/Docs/b.pdf", "../Docs/b.pdf"},
                                         {"/docs/a.pdf", "a.pdf"}}) {
        EXPECT_EQ(take(QUFileSysDIPathFromPath(nullptr, pathTo(path).get(), base.get())), relative);
        EXPECT_EQ(textOf(QUWin32PathFromDIPath(relative, base.get(), false)), path);
    }
    // Backslashes separate names too. The first step up from /docs reaches the root and the second
    // stays there, which gives /x/y.pdf.
    EXPECT_EQ(textOf(QUWin32PathFromDIPath("..\\..\\x\\y.pdf", base.get(), false)), "/x/y.pdf");
    EXPECT_EQ(QUWin32PathFromDIPath("y.pdf", nullptr, false), nullptr);
    // This conversion gives null for a file that does not exist, whereas the one above works on
    // names alone.
    EXPECT_EQ(QUFileSysPathFromDIPath(nullptr, "missing.pdf", base.get()), nullptr);
    // On this platform a leading space, a colon and a backslash are ordinary characters of a name,
    // so the text is a relative path and is joined to the current folder.
    EXPECT_EQ(textOf(QUPathFromPlatformPath(" a:\\b")), std::filesystem::current_path().string() + "/ a:\\b");
    EXPECT_EQ(textOf(QUFileSysAcquireParent(nullptr, pathTo("/a/b/").get())), "/a/");
    EXPECT_RAISES(error::BadParameter, QUFileSysCreatePathName(nullptr, QUAtomNull, "/a", nullptr));
}

TEST(Paths, AnUnusualNameOpensListsAndSurvivesTheRoundTrip) {
    const TempFolder folder;
    const std::string name = "a b:文書.pdf";
    const PathPtr path = pathTo(folder.write(name, "data"));
    const FilePtr file = openFile(nullptr, path.get(), fileMode::Read);
    // The space, the colon and the UTF-8 bytes of the two characters are percent-encoded, three
    // bytes for either character.
    EXPECT_TRUE(take(QUFileGetURL(file.get())).ends_with("/a%20b%3A%E6%96%87%E6%9B%B8.pdf"));

    const TextPtr text = makeText(u"");
    ASSERT_EQ(QUFileSysDIPathFromPathEx(nullptr, path.get(), nullptr, text.get()), 0u);
    const PathPtr back(QUGetDefaultFileSys()->pathFromDIPathQUText(text.get(), nullptr));
    EXPECT_TRUE(isSameFile(nullptr, path.get(), back.get()));

    QUFileSysItemProps props{.size = sizeof props};
    QUPathName item = nullptr;
    const QUFolderIterator listing = QUFileSysFirstFolderItem(nullptr, pathTo(folder.path()).get(), &props, &item);
    EXPECT_EQ(textOf(item), folder.file(name));
    // The size of 4 is the length of "data".
    EXPECT_TRUE(props.present && !props.folder && props.modificationDateValid && props.sizeLow == 4);
    EXPECT_FALSE(QUFileSysNextFolderItem(nullptr, listing, nullptr, &item));
    QUFileSysDestroyFolderIterator(nullptr, listing);
}

TEST(Files, AnOpenFileCannotBeOverwrittenUnderAnyName) {
    const TempFolder folder;
    const PathPtr path = pathTo(folder.write("a", "precious"));
    std::filesystem::create_hard_link(folder.file("a"), folder.file("b"));
    FilePtr reader = openFile(nullptr, path.get(), fileMode::Read);
    // The second name is a hard link to the open file, so comparing paths would miss the conflict.
    // The refusal must also come before WriteNew empties the file, which the next line checks.
    EXPECT_RAISES(error::FileInUse, openFile(nullptr, pathTo(folder.file("b")).get(), fileMode::WriteNew));
    EXPECT_EQ(readFile(folder.file("a")), "precious");

    ASSERT_EQ(QUFileReopen(reader.get(), fileMode::Update), 0u);
    // Cutting "precious" to 3 bytes leaves "pre" and the position at its end, so writing "sent"
    // makes "present".
    QUFileSetEOF(reader.get(), 3);
    writeFile(reader.get(), asBytes("sent"));
    EXPECT_EQ(readFile(folder.file("a")), "present");

    // A file that cannot be opened in another way stays open in the old one.
    std::filesystem::remove(folder.file("a"));
    // The name is gone, so opening it again fails, but the old handle still leads to the data that
    // "b" names. Five letters written over the start of "present" leave "stillnt".
    EXPECT_EQ(QUFileReopen(reader.get(), fileMode::Read), QUErrorCode(error::FileNotFound));
    QUFileSetPos(reader.get(), 0);
    writeFile(reader.get(), asBytes("still"));
    EXPECT_EQ(readFile(folder.file("b")), "stillnt");
}

TEST(Files, AHostsFileIsOpenedAgainOnceItCanBe) {
    const TempFolder folder;
    static bool refuses = false;
    QUFileSysRec fileSys = *QUGetDefaultFileSys();
    fileSys.open = [](QUPathName path, uint16_t mode, QUMDFile* handle) {
        return refuses ? QUErrorCode(error::FileOpenFailed) : QUGetDefaultFileSys()->open(path, mode, handle);
    };
    const FilePtr file = openFile(&fileSys, pathTo(folder.write("a", "text")).get(), fileMode::Read);
    refuses = true;
    EXPECT_EQ(QUFileReopen(file.get(), fileMode::Update), QUErrorCode(error::FileOpenFailed));
    // The host refused both the new mode and a return to the old one, so the file has no handle
    // for now. Later calls try to open it again, and the first one after the host relents
    // succeeds.
    EXPECT_RAISES(error::FileIO, QUFileGetEOF(file.get()));
    refuses = false;
    EXPECT_EQ(QUFileGetEOF(file.get()), 4u);
}

TEST(Files, FailuresGiveTheirCodes) {
    const TempFolder folder;
    EXPECT_RAISES(error::FileNotFound, openFile(nullptr, pathTo(folder.file("none")).get(), fileMode::Read));
    EXPECT_RAISES(error::SystemAccessDenied, openFile(nullptr, pathTo(folder.path()).get(), fileMode::Read));
    EXPECT_RAISES(error::NotImplemented, QUFileGetPos(nullptr));

    const FilePtr file = openFile(nullptr, pathTo(folder.file("big")).get(), fileMode::UpdateNew);
    // Positions have 32 bits. One byte written here makes the size 0xFFFFFFFE, the largest
    // allowed, and the next byte must fail as on a full disk.
    QUFileSetPos(file.get(), 0xFFFFFFFD);
    EXPECT_EQ(QUFileWrite(file.get(), "x", 1), 1);
    EXPECT_EQ(QUFileGetEOF(file.get()), 0xFFFFFFFEu);
    EXPECT_RAISES(error::DiskFull, QUFileWrite(file.get(), "x", 1));
    // The file now has 5 bytes more than 32 bits can count. Cut to 32 bits its size would read as
    // 5, so an error is required instead.
    std::filesystem::resize_file(folder.file("big"), 0x100000005);
    EXPECT_RAISES(error::FileIO, QUFileGetEOF(file.get()));
}

TEST(Files, StartUpDeletesOnlyTheTemporaryFilesOfDeadProcesses) {
    const TempFolder folder;
    // The name carries a process number, here the largest signed 32-bit value, which no running
    // process has.
    const std::string stale = folder.write("ONP2147483647_abcdef.tmp", "");
    // Each of these lacks one mark of a stale file: the prefix, the full length of the ending, or
    // a dead owner, since the last carries this process's own number.
    const std::string kept[] = {folder.write("notes.tmp", ""), folder.write("ONP2147483647_x.tmp", ""),
                                folder.write(formatted("ONP%d_abcdef.tmp", getpid()), "")};
    QUFileTableInit(folder.path());
    EXPECT_FALSE(std::filesystem::exists(stale));
    for (const std::string& path : kept) EXPECT_TRUE(std::filesystem::exists(path)) << path;
    // The target's folder does not exist, so the temporary file goes to the folder given at
    // start-up.
    EXPECT_TRUE(
        textOf(QUFileSysGetTempPathName(nullptr, pathTo("/no/such/file").get())).starts_with(folder.file("ONP")));
    QUFileTableInit("");
}

TEST(Files, ATemporaryFileIsPrivateUntilItReplacesAnother) {
    using std::filesystem::perms;
    const TempFolder folder;
    const PathPtr target = pathTo(folder.write("a.pdf", "old"));
    std::filesystem::permissions(folder.file("a.pdf"), perms(0640));
    const PathPtr temporary(QUFileSysGetTempPathName(nullptr, target.get()));
    // While it is being written, other accounts must not read a file whose final rights are not
    // yet settled.
    EXPECT_EQ(std::filesystem::status(QUFileSysGetPathString(nullptr, temporary.get())).permissions(), perms(0600));
    ASSERT_EQ(renameFile(nullptr, temporary.get(), target.get()), 0u);
    EXPECT_EQ(readFile(folder.file("a.pdf")), "");
    // The replacement takes on the rights of the file it replaced. Otherwise every save would
    // silently reduce them to 0600.
    EXPECT_EQ(std::filesystem::status(folder.file("a.pdf")).permissions(), perms(0640));
}

TEST(FileSystems, AHostsFileSystemIsReadThroughItsProceduresAndLeftInPlace) {
    const TempFolder folder;
    QUFileSysRec host = *QUGetDefaultFileSys();
    host.getFileSysName = []() -> QUAtom { return 7; };
    ASSERT_TRUE(QUFileRegisterFileSys(nullptr, &host));
    EXPECT_EQ(QUFileGetFileSysByName(7), &host);

    const FilePtr file = openFile(&host, pathTo(folder.write("a", "abcdef")).get(), fileMode::Read);
    QUFileSetPos(file.get(), 2);
    // The length 0 reads to the end of the file, starting from the current position. The position
    // must be 2 again afterwards, since others may be using the same file.
    EXPECT_EQ(drain(StreamPtr(QUFileStmRdOpen(file.get(), 0))), "cdef");
    EXPECT_EQ(QUFileGetPos(file.get()), 2u);
    EXPECT_FALSE(QUFileReadProbeFailed(file.get()));
    // The record is used in place, so this change affects the file that is already open.
    host.read = [](void*, int32_t, int32_t, QUMDFile, QUErrorCode*) { return -1; };
    EXPECT_TRUE(QUFileReadProbeFailed(file.get()));

    // The table holds the address of a local record, which must be taken out before the test
    // returns.
    EXPECT_TRUE(QUFileUnregisterFileSys(nullptr, &host));
    EXPECT_EQ(QUFileGetFileSysByName(7), nullptr);
}

}  // namespace
}  // namespace nimbrel::test
