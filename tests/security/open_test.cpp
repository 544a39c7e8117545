// Opening the files that qpdf encrypts, and what their passwords give.
#include "security/secured_files.h"

namespace nimbrel::test {
namespace {

/// Changes a file without moving its objects.
void patch(const std::string& path, const std::string& script) {
    // The first check catches a script that matched nothing. The second catches one that moved
    // bytes, which would leave the offsets in the cross-reference table pointing at the wrong
    // places.
    const std::string before = readFile(path);
    // In the C locale sed works on single bytes, which it has to do here because encrypted strings
    // and streams are not valid UTF-8.
    run("LC_ALL=C sed -i -E '" + script + "' " + path);
    ASSERT_NE(readFile(path), before);
    ASSERT_EQ(readFile(path).size(), before.size());
}

TEST(EncryptedFiles, OpenWithEitherPasswordAndNoOther) {
    // The text follows "user owner" on the command line of qpdf. The first "--" closes the
    // encryption options, so what stands after it shapes the rest of the file, as --linearize
    // does.
    const std::pair<const char*, uint32_t> cases[] = {{"40 --", 2},
                                                      {"128 --use-aes=n --", 3},
                                                      {"128 --use-aes=n --force-V4 --", 4},
                                                      {"128 --use-aes=y -- --compress-streams=n", 4},
                                                      {"128 --use-aes=y --cleartext-metadata --", 4},
                                                      {"128 --use-aes=y -- --object-streams=generate", 4},
                                                      {"256 --force-R5 --", 5},
                                                      {"256 --cleartext-metadata -- --linearize", 6},
                                                      {"256 -- --object-streams=generate", 6}};
    for (const auto& [arguments, revision] : cases) {
        SCOPED_TRACE(arguments);
        const SecretFile file(std::string("user owner ") + arguments);
        EXPECT_RAISES(error::NeedsPassword, openWith(file.input()));
        // 300 characters exceed both lengths that the Standard handler uses, 32 bytes up to
        // revision 4 and 127 from revision 5.
        EXPECT_RAISES(error::NeedsPassword, openWith(file.input(), std::string(300, 'x')));
        for (const std::string password : {"user", "owner"}) {
            const DocPtr doc = openWith(file.input(), password);
            expectSecrets(doc);
            // The metadata must come out the same whether it was encrypted or left clear by
            // --cleartext-metadata. A reader that decrypted clear metadata would garble it.
            EXPECT_EQ(textOfStream(get(catalogOf(doc.get()), atom::Metadata)), "<Marker/>");
            EXPECT_EQ(currentStandardData(doc.get())->revision, revision);
            EXPECT_EQ(QDDocHasOwnerAccess(doc.get()), password == "owner");
            // The second document is opened from the first without a password, and its contents
            // must be readable all the same.
            expectSecrets(DocPtr(QDDocOpenByDoc(doc.get(), UINT32_MAX)));
        }
    }
}

TEST(EncryptedFiles, StayShutWithoutTheirKeyWhateverTheHostAnswers) {
    const SecretFile file("user owner 128 --use-aes=y --");
    const PathPtr name(QUPathFromPlatformPath(file.input().c_str()));
    // Some bits are set for a wrong password too.
    const auto trusting = [](QDDoc doc, void*) -> QUBool { return authorize(doc, QDPermOpen, "wrong") != 0; };
    // The callback reports success on any bit at all, where openWith looks at QDPermOpen alone.
    // The opening must still fail, because a host's yes does not supply a key.
    EXPECT_RAISES(error::NeedsPassword, QDDocOpenEx2(name.get(), nullptr, trusting, nullptr, 0, false));
}

TEST(EncryptedFiles, RestrictTheUserUntilTheOwnerAuthorizes) {
    for (const std::string bits : {"128", "256"}) {
        const SecretFile file("'' owner " + bits + " --print=low --modify=assembly --extract=n --");
        // The quoted empty argument gives the file an empty user password. The password passed
        // here is wrong, so the opening would fail if it depended on the callback.
        const DocPtr doc = openWith(file.input(), "never asked for");
        const auto may = [&](int32_t kind, int32_t operation) {
            return QDDocPermRequest(doc.get(), kind, operation, nullptr) == QDPermGranted;
        };
        EXPECT_EQ(QDDocGetPermissions(doc.get()), QDPermOpen | QDPermPrint | QDPermSaveAs);
        EXPECT_TRUE(may(QDPermObjDoc, QDPermOpPrintLow) && may(QDPermObjPage, QDPermOpRotate));
        EXPECT_FALSE(may(QDPermObjDoc, QDPermOpPrintHigh) || may(QDPermObjDoc, QDPermOpCopy) ||
                     may(QDPermObjEmbeddedFile, QDPermOpCreate));
        // Taking the encryption off is refused as well, since a user could otherwise shed the
        // restrictions by saving.
        EXPECT_RAISES(error::NotPermitted, QDDocSetNewCryptHandler(doc.get(), QUAtomNull));

        // The result is masked because a failed attempt may still return other bits.
        EXPECT_FALSE(authorize(doc.get(), QDPermOwner, "wrong") & QDPermOwner);
        EXPECT_EQ(authorize(doc.get(), QDPermOwner, "owner"), QDPermOwner);
        // The rights widen on the document that is already open, without opening it again.
        EXPECT_TRUE(may(QDPermObjDoc, QDPermOpPrintHigh) && may(QDPermObjDoc, QDPermOpCopy));
    }
}

TEST(EncryptedFiles, AreJudgedByTheirDictionary) {
    const struct {
        const char *encryption, *change;
        QUErrorCode result;
    } cases[] = {
        {"256", "s|/Length 256|/Length 128|", 0},        {"256", "s|/Length 256|           |", 0},
        {"256", "s|/R 6|/R 7|", error::FileDamaged},     {"256", "s|/P -4|/P -8|", error::FileDamaged},
        {"128", "s|/P -4|/P -8|", error::NeedsPassword}, {"128", "s|/Length 128|/Length 999|", error::FileDamaged}};
    for (const auto& [encryption, change, result] : cases) {
        SCOPED_TRACE(change);
        const SecretFile file(std::string("user owner ") + encryption + " --");
        patch(file.input(), change);
        EXPECT_RAISES(result, expectSecrets(openWith(file.input(), "user")));
    }
}

TEST(EncryptedFiles, AreNotTakenForClearOnesWhenAReadFails) {
    // Both variables are static because the replacement for read is a plain function pointer, and
    // its lambda can capture nothing.
    static int countdown;
    static QUFileSysRec hosts = *QUGetDefaultFileSys();
    hosts.read = [](void* buffer, int32_t size, int32_t count, QUMDFile handle, QUErrorCode* error) {
        // The read that finds the countdown at 0 fails. With a turn of 2, two reads succeed, the
        // third returns -1, and later reads work again.
        return countdown-- == 0 ? -1 : QUGetDefaultFileSys()->read(buffer, size, count, handle, error);
    };
    // The spaces put 70,000 bytes on either side of the encryption dictionary, so that loading it
    // takes reads of its own, which can then fail separately.
    const std::string farAway = std::string(70'000, ' ');
    const Objects extra = {farAway + "null", "<</Filter/Unregistered>>" + farAway};
    const TestFile file(buildPdf(onePage("", "", extra), "/Root 1 0 R/Encrypt 6 0 R"));
    // A countdown still above 0 means that the opening finished before its failing read came up,
    // so every read has had its turn. That last, undisturbed attempt must give an error too, since
    // the file names a handler that is not registered.
    for (int turn = 0; countdown <= 0; ++turn) {
        countdown = turn;
        EXPECT_NE(attempt([&] { QDDocClose(QDDocOpen(file.pathName(), &hosts, nullptr, false)); }), 0u) << turn;
    }
}

TEST(EncryptedFiles, CanBeRepaired) {
    const SecretFile file("'' owner 128 --use-aes=y --");
    // The percent sign turns the keyword into a comment of the same length, so the objects stay in
    // place but the pointer to the cross-reference table is lost.
    patch(file.input(), "s|^startxref|%tartxref|");
    const PathPtr path(QUPathFromPlatformPath(file.input().c_str()));
    // The last argument permits the repair, where openWith passes false. No callback is needed
    // because the user password is empty.
    expectSecrets(DocPtr(QDDocOpen(path.get(), nullptr, nullptr, true)));
}

TEST(EncryptedFiles, TellWhetherOnePasswordIsBoth) {
    for (const std::string owner : {"user", "owner"}) {
        const SecretFile file("user " + owner + " 256 --");
        const DocPtr doc = openWith(file.input(), "user");
        EXPECT_EQ(QDDocHasOwnerAccess(doc.get()), owner == "user");
        // The changes go to a copy, so the record of the open document keeps its values.
        StdSecurityData data = *currentStandardData(doc.get());
        data.ownerPasswordSet = true;
        // With the owner password's text emptied, the answer still has to follow the file: true
        // for user and user, false for user and owner.
        setText(data.ownerPassword, "");
        EXPECT_EQ(StdSecurityCheckSamePW(&data), owner == "user");
    }
}

}  // namespace
}  // namespace nimbrel::test
