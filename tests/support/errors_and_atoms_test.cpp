/*
 * Checks error texts, error handling on a thread without exception frames, and the numbering of
 * atoms. Texts and atoms live in tables shared by the whole process, so what one test registers
 * remains for the next ones.
 */
#include <thread>

#include "common/testing.h"
#include "platform/system.h"
#include "support/atoms.h"

namespace nimbrel {
namespace {

// The buffer starts with a marker, so a call that writes nothing can be told from one that writes
// an empty text.
std::string message(QUErrorCode code, int32_t size = 100) {
    char buffer[100] = "untouched";
    return QUGetErrorString(code, buffer, size);
}

TEST(ErrorMessages, BuiltInTextsDependOnSystemAndSeverity) {
    EXPECT_EQ(message(0x40000002), "Out of memory.");
    // The size includes the terminating zero, so 4 leaves room for three letters. A size of 0
    // leaves the buffer alone.
    EXPECT_EQ(message(0x40000002, 4), "Out");
    EXPECT_EQ(message(0x40000002, 0), "untouched");
    EXPECT_EQ(message(0, 5), "No E");
    EXPECT_EQ(message(0x2003001D), "This file is damaged.");
    EXPECT_EQ(message(0x40020001), "untouched");
    EXPECT_EQ(message(0x400D0002), "The file does not exist.");
    EXPECT_EQ(message(0x400D0070), "No space left on device");
}

TEST(ErrorMessages, HostsRegisterAndReplaceTexts) {
    const QUErrorCode code = QURegisterErrorString(4, "First");
    EXPECT_EQ(code, 0x400C0001u);
    EXPECT_EQ(QURegisterErrorString(4, "Second"), code + 1);
    // The length limits the text to its first 8 bytes.
    QUSetErrorString(code, "Replaced, in part", 8);
    EXPECT_EQ(message(code), "Replaced");
    EXPECT_RAISES(error::BadParameter, QURegisterErrorString(-1, "No such severity"));
}

TEST(ExceptionFrames, AThreadWithoutFramesGetsNeutralResults) {
    // A new thread has no frame to catch a raised error. The call must return 0 and leave its code
    // to be asked for.
    std::thread([] {
        EXPECT_EQ(QURegisterErrorString(99, "No such severity"), 0u);
        EXPECT_EQ(QCGetExceptionErrorCode(), error::BadParameter);

        const uint32_t id = QUGetCurrentThreadId();
        EXPECT_TRUE(QUExceptionMgrCreate(id));
        EXPECT_FALSE(QUExceptionMgrCreate(id));
        EXPECT_TRUE(QUExceptionMgrRelease(id));
        EXPECT_FALSE(QUExceptionMgrRelease(id));
    }).join();
}

TEST(Atoms, PredefinedNumbersAreFixedAndNewOnesFollow) {
    EXPECT_EQ(QUAtomFromString("Contents"), 64u);
    EXPECT_EQ(QUAtomFromString("Identity-H"), 423u);
    EXPECT_EQ(QUAtomFromString("StmOwn"), 1223u);
    EXPECT_STREQ(QUAtomGetString(QUAtomNull), "");
    EXPECT_EQ(QUAtomGetString(0x01000000), nullptr);

    // Atoms are case-sensitive: "Contents" is predefined, "contents" is not. Asking whether it
    // exists must not create it, and this check relies on no earlier code in the process having
    // added it.
    EXPECT_FALSE(QUAtomExistsForString("contents", nullptr));
    const QUAtom added = "contents"_atom;
    EXPECT_GE(added, atom::predefinedCount);
    EXPECT_EQ(QUAtomFromString("contents"), added);
    EXPECT_STREQ(QUAtomGetString(added), "contents");
}

}  // namespace
}  // namespace nimbrel
