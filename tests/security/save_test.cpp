// Saving under the Standard handler, with qpdf and pdftotext as witnesses.
#include <filesystem>

#include "objects/crypt.h"
#include "security/secured_files.h"
#include "support/ascii.h"

namespace nimbrel::test {
namespace {

// Other programs judge the file first, so that an error shared by this library's writer and reader
// cannot cancel itself out. The owner password must differ from the user's for the qpdf check to
// name it as such.
void expectProtected(const std::string& path, const std::string& user = "user", const std::string& owner = "owner") {
    // The title, the page text and the attachment all contain this word, so one search covers
    // them.
    EXPECT_FALSE(contains(readFile(path), "Hidden"));
    EXPECT_TRUE(contains(run("pdftotext -upw '" + user + "' " + path + " -").output, "Hidden words"));
    const CommandResult check = run("qpdf --check --password=" + owner + " " + path);
    EXPECT_EQ(check.status, 0);
    EXPECT_TRUE(contains(check.output, "Supplied password is owner password"));
    // This command exits with 0 if a password has to be given, which is the case unless the user
    // password is empty.
    EXPECT_EQ(run("qpdf --requires-password " + path).status == 0, !user.empty());
    expectSecrets(openWith(path, user));
}

/// Makes a copy of the data in force those of the next save.
StdSecurityData& editSecurity(const DocPtr& doc) {
    QDDocSetNewSecurityData(doc.get(), newRecord(*currentStandardData(doc.get())));
    return *nextStandardData(doc.get());
}

TEST(EncryptedSave, WritesEveryRevision) {
    // Key lengths are in bytes, so 5 is a 40-bit key. The source has the header 1.2, and the third
    // column is the version that the save must raise it to.
    const struct {
        Cipher cipher;
        const char* header;
        bool encryptMetadata = true;
    } cases[] = {{{5, 2, StdSecurityRC4}, "%PDF-1.3"},
                 {{5, 3, StdSecurityRC4}, "%PDF-1.4"},
                 {{12, 3, StdSecurityRC4}, "%PDF-1.4"},
                 {rc4, "%PDF-1.4"},
                 {{16, 4, StdSecurityRC4}, "%PDF-1.6"},
                 {aes128, "%PDF-1.6"},
                 {aes128, "%PDF-1.6", false},
                 {{32, 5, StdSecurityAESV3}, "%PDF-1.3", false},
                 {aes256, "%PDF-1.3"}};
    for (const auto& [cipher, header, encryptMetadata] : cases) {
        SCOPED_TRACE(formatted("revision %u, %u bytes, method %u", cipher.revision, cipher.keyLength, cipher.method));
        const SecretFile file;
        const DocPtr doc = openWith(file.input());
        StdSecurityData& data = protect(doc, cipher);
        // Clearing the copy bit must show in qpdf's output below: -20 is -4 with the bit worth 16
        // cleared.
        data.permissions &= ~QDPermCopy;
        data.encryptMetadata = encryptMetadata;
        saveTo(doc, file.output(), QDSaveFull);
        // Without QDSaveCopy the document goes on with the file just written, so this reads back
        // through the new encryption.
        expectSecrets(doc);

        const std::string saved = readFile(file.output());
        EXPECT_EQ(saved.substr(0, 8), header);
        // Either form of the metadata counts, a packet written by the save or the original marker.
        // One of them may be legible only if encryptMetadata is off.
        EXPECT_EQ(contains(saved, "<?xpacket") || contains(saved, "<Marker/>"), !encryptMetadata);
        const std::string shown = run("qpdf --show-encryption --password=user " + file.output()).output;
        EXPECT_TRUE(contains(shown, formatted("R = %u\nP = -20\n", cipher.revision))) << shown;
        expectProtected(file.output());
    }
}

// Up to AES-128 the key of a string or stream depends on its object number, and linearizing
// renumbers the objects. The open document must use the new numbers from then on, or what it reads
// after the save turns to noise.
TEST(EncryptedSave, FollowsTheNewNumbersOfALinearizedFile) {
    const SecretFile file("first boss 128 --");
    const DocPtr doc = openWith(file.input(), "boss");
    protect(doc, aes128);
    saveTo(doc, file.output(), QDSaveFull | QDSaveLinearized);
    expectSecrets(doc);
    EXPECT_TRUE(contains(run("pdftotext -upw user " + file.output() + " -").output, "Hidden words"));
    // This second save reads its objects from the linearized file while replacing it under the
    // same name, so wrong keys would end up in the result.
    saveTo(doc, file.output(), QDSaveFull);
    expectProtected(file.output());
}

TEST(EncryptedSave, NeverSucceedsInTheClear) {
    const SecretFile file;
    const DocPtr doc = openWith(file.input());
    // No handler goes by this name. The save must fail instead of writing the file without
    // encryption.
    QDDocSetNewCryptHandler(doc.get(), "Unregistered"_atom);
    EXPECT_RAISES(error::NoCryptHandler, saveTo(doc, file.output()));
    QDDocSetNewCryptHandler(doc.get(), atom::Standard);
    // The Standard handler is now chosen, but no record with passwords and a cipher has been set
    // for it.
    EXPECT_RAISES(error::EncryptionUnsupported, saveTo(doc, file.output()));
    EXPECT_RAISES(error::EncryptionUnsupported, QDDocSave(doc.get(), 0, nullptr, nullptr, nullptr, nullptr));

    // Each row breaks a rule on key length or method. RC4 takes 5 to 16 bytes, so 0 and 20 are
    // out. AESV2 needs 16 and AESV3 needs 32, and AESV3 does not belong to revision 4.
    for (const Cipher cipher : {Cipher{0, 3, StdSecurityRC4},
                                {20, 3, StdSecurityRC4},
                                {5, 4, StdSecurityAESV2},
                                {16, 4, StdSecurityAESV1},
                                {16, 4, StdSecurityAESV3},
                                {16, 6, StdSecurityAESV3}}) {
        protect(doc, cipher);
        EXPECT_RAISES(error::EncryptionUnsupported, saveTo(doc, file.output()));
    }
    // The refusals must come before an output file is left behind, even an empty or partial one.
    EXPECT_FALSE(std::filesystem::exists(file.output()));
}

// AES in CBC mode gives equal output for equal input under one key and one initial value, which
// would show a reader without the key which strings match. The initial value must therefore be
// fresh each time.
TEST(EncryptedSave, GivesEqualStringsDifferentInitialValues) {
    const SecretFile file("'' owner 128 --use-aes=y --");
    const DocPtr doc = openWith(file.input());
    const CryptContextPtr cipher = QabCryptContextNew(doc->objects, {1}, CryptMode::Read);
    Bytes results[2];
    for (Bytes& result : results) {
        cipher->select(CryptTarget::String);
        cipher->encrypt(asBytes("equal"), true, result);
        // Under AES the 5 bytes are padded to 16 and follow a 16-byte initial value, which makes
        // 32.
        EXPECT_EQ(result.size(), cipher->encryptedLength(5));
    }
    EXPECT_NE(results[0], results[1]);
}

// A password that was not presented cannot be computed afresh, so its entry has to be carried over
// from the source. expectProtected then tries both passwords on the result.
TEST(EncryptedSave, KeepsBothPasswordsWhenOnlyOneIsKnown) {
    for (const char* bits : {" owner 128 --", " owner 128 --use-aes=y --", " owner 256 --"}) {
        for (const auto& [user, presented] : {std::pair("user", "user"), {"user", "owner"}, {"", ""}}) {
            SCOPED_TRACE(formatted("'%s'%s opened with '%s'", user, bits, presented));
            const SecretFile file(formatted("'%s'%s", user, bits));
            saveTo(openWith(file.input(), presented), file.output());
            expectProtected(file.output(), user);
        }
    }
}

TEST(EncryptedSave, KeepsTheCipherWhateverItsFilterIsCalled) {
    const SecretFile file("user owner 128 --use-aes=y --");
    // Both names have five letters, so no offset moves. The g flag renames the filter where it is
    // defined and where it is referred to, which keeps the dictionary consistent.
    run("sed -i s/StdCF/Other/g " + file.input());
    saveTo(openWith(file.input(), "owner"), file.output());
    expectSecrets(openWith(file.output(), "user"));
    // The encryption dictionary is itself not encrypted, so the method can be found in the raw
    // bytes.
    EXPECT_TRUE(contains(readFile(file.output()), "AESV2"));
}

TEST(EncryptedSave, LeavesSignaturesInTheClear) {
    // The two hexadecimal strings spell "Signed" and "Note". Both stand under /Contents, but the
    // first belongs to a signature, which PDF leaves unencrypted, and the second to an ordinary
    // annotation, which it does not.
    const TestFile plain(buildPdf(onePage("", "",
                                          {"<</Contents<5369676E6564>/Type/Sig/ByteRange[0 1 2 3]/Filter/X>>",
                                           "<</Contents<4E6F7465>/Subtype/Text/Rect[0 0 9 9]>>"},
                                          "/MediaBox[0 0 9 9]", "/Signature 5 0 R/Note 6 0 R")));
    const auto expectBoth = [](const std::string& path) {
        const DocPtr doc = openWith(path, "user");
        EXPECT_EQ(getString(get(catalogOf(doc.get()), "Signature"_atom), atom::Contents), "Signed");
        EXPECT_EQ(getString(get(catalogOf(doc.get()), "Note"_atom), atom::Contents), "Note");
    };
    const std::string encrypted = plain.folder().file("encrypted.pdf"), clear = plain.folder().file("clear.pdf");
    for (const Cipher cipher : {rc4, aes128, aes256}) {
        const DocPtr doc = openWith(plain.path());
        protect(doc, cipher);
        saveTo(doc, encrypted);
        expectBoth(encrypted);
        // If the writer encrypted the signature and the reader decrypted it, the check above would
        // still pass. Having qpdf decrypt the file exposes that, and the file it encrypts below
        // tests the reader alone.
        run("qpdf --password=user --decrypt " + encrypted + " " + clear);
        expectBoth(clear);
    }
    run("qpdf --encrypt user owner 256 -- " + plain.path() + " " + encrypted);
    expectBoth(encrypted);
}

TEST(EncryptedSave, RefusesChangesThatNeedAnUnknownPassword) {
    using Change = void (*)(StdSecurityData&);
    // Changing the user password touches the owner's entry as well. Up to revision 4 that entry
    // holds the user password encrypted under the owner's, and from revision 5 its hash covers the
    // user entry. Someone who opened with the user password cannot rebuild it.
    const Change newUserPassword = [](StdSecurityData& data) {
        setText(data.userPassword, "other");
        data.recomputeUser = true;
    };
    const struct {
        const char *bits, *presented;
        // Moving between AES-256 and the older revisions, or from revision 6 to 5, requires new
        // entries for both passwords, and opening the file reveals just one. Dropping the required
        // user password amounts to changing it.
        Change change;
    } cases[] = {{"256", "owner", [](StdSecurityData& data) { aes128.applyTo(data); }},
                 {"256", "user", [](StdSecurityData& data) { aes128.applyTo(data); }},
                 {"256", "user", [](StdSecurityData& data) { data.revision = 5; }},
                 {"256", "user", newUserPassword},
                 {"128", "user", newUserPassword},
                 {"128", "user", [](StdSecurityData& data) { data.userPasswordRequired = false; }},
                 {"128", "user", [](StdSecurityData& data) { aes256.applyTo(data); }}};
    for (const auto& [bits, presented, change] : cases) {
        const SecretFile file(formatted("user owner %s --", bits));
        const DocPtr doc = openWith(file.input(), presented);
        change(editSecurity(doc));
        EXPECT_RAISES(error::BadParameter, saveTo(doc, file.output())) << bits << " opened with " << presented;
    }
}

// This direction works because the owner's hash in revision 6 takes in the user entry as stored,
// not the password behind it. The file key comes from the old owner password, so the user entry
// can stay as it is.
TEST(EncryptedSave, ChangesTheOwnerPasswordWithoutKnowingTheUsers) {
    const SecretFile file("user owner 256 --");
    const DocPtr doc = openWith(file.input(), "owner");
    StdSecurityData& data = editSecurity(doc);
    setText(data.ownerPassword, "heir");
    data.recomputeOwner = true;
    saveTo(doc, file.output());
    expectProtected(file.output(), "user", "heir");
}

TEST(EncryptedSave, OfACopyLeavesTheDocumentsOwnSecurity) {
    const SecretFile file("first boss 256 --");
    const DocPtr doc = openWith(file.input(), "boss");
    protect(doc, rc4);
    saveTo(doc, file.output());
    expectProtected(file.output());

    const std::string before = readFile(file.input());
    // The pending choice of RC4 with other passwords is dropped here, so that the next save goes
    // by the security the file was opened with.
    QDDocSecurityHandlerRecover(doc.get());
    QDDocSetInfo(doc.get(), "Author", "Hidden author", 13);
    // Without flags or a path the changes are appended to the input file, whose earlier bytes must
    // stay as they were.
    QDDocSave(doc.get(), 0, nullptr, nullptr, nullptr, nullptr);
    const std::string after = readFile(file.input());
    ASSERT_TRUE(after.starts_with(before));
    // The appended part must refer to the existing encryption dictionary. A second one could
    // change the key for the objects before it.
    EXPECT_FALSE(contains(after.substr(before.size()), "/Standard"));
    expectProtected(file.input(), "first", "boss");
    // The new string was encrypted under the original key if another program can read it with the
    // original password.
    EXPECT_TRUE(contains(run("pdfinfo -upw first " + file.input()).output, "Hidden author"));
}

TEST(EncryptedSave, RemovesTheSecurityForTheOwner) {
    const SecretFile file("user owner 256 -- --object-streams=generate");
    const DocPtr doc = openWith(file.input(), "owner");
    // The null atom asks for no encryption. The document was opened with the owner password, and a
    // user is refused the same call.
    QDDocSetNewCryptHandler(doc.get(), QUAtomNull);
    saveTo(doc, file.output(), QDSaveFull);
    EXPECT_EQ(QDDocGetCryptHandler(doc.get()), 0u);
    expectSecrets(doc);
    EXPECT_TRUE(contains(run("qpdf --check " + file.output()).output, "File is not encrypted"));
    // Opening without a password now has to work, and strings that came from object streams must
    // have survived.
    expectSecrets(openWith(file.output()));
}

}  // namespace
}  // namespace nimbrel::test
