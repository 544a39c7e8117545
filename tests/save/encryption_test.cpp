// What the writers must get right for the security to hold.
#include <nimbrel/standard_security.h>

#include <cstring>

#include "common/picture.h"
#include "save_fixture.h"

namespace nimbrel::test {
namespace {

/// AES-128 that opens without a password.
StdSecurityData& chooseEncryption(QDDoc doc) {
    // The handler has to be chosen first, as the security data requested next belongs to it.
    QDDocSetNewCryptHandler(doc, atom::Standard);
    auto& data = *static_cast<StdSecurityData*>(QDDocNewSecurityData(doc));
    // Counted in bytes, so 16 make 128 bits.
    data.keyLength = 16;
    data.revision = 4;
    data.method = StdSecurityAESV2;
    // In two's complement, -4 has every bit set except the lowest two.
    data.permissions = -4;
    // No user password is set, which is why the file opens without one. The flags ask for the
    // owner and user entries to be computed anew from this data.
    data.ownerPasswordSet = data.recomputeOwner = data.recomputeUser = true;
    std::strcpy(data.ownerPassword, "owner");
    QDDocSetNewSecurityData(doc, &data);
    // The caller may go on changing the data until the save, as the test of attachments does.
    return data;
}

TEST(NewSecurity, IsTakenOnByEveryKindOfSave) {
    // What another program sees in the unencrypted file is the yardstick: encryption may change
    // the bytes but not the content.
    const std::string seenBefore = asOthersSee(TestDoc(richDocument()).file().path());
    for (const SaveKind& kind : everyKindOfSave) {
        SCOPED_TRACE(kind.name);
        const TestDoc doc(richDocument());
        const std::string& path = doc.file().path();
        chooseEncryption(doc);
        save(doc, "", kind.flags, kind.options);
        // "attached" is the content of the embedded file and would be found in the bytes if it
        // were stored in the clear.
        EXPECT_FALSE(contains(readFile(path), "attached"));

        // A reader needs what the Encrypt dictionary refers to before it has the key.
        QabDictPut(QabDocGetEncryptDict(doc.objects()), "Extra"_atom, QabNewString(doc.objects(), true, "clear", 5));
        // Whatever kind of save came first, this second one is full, so the flag for an
        // incremental save to a path is masked out.
        save(doc, "", (kind.flags & ~QDSaveIncrementalToPath) | QDSaveFull, kind.options);
        EXPECT_TRUE(contains(readFile(path), "(clear)"));
        EXPECT_EQ(getString(QabDocGetEncryptDict(doc.objects()), "Extra"_atom), "clear");

        // An update has to encrypt its new objects with the key that the file already uses.
        setTitle(doc, "secret");
        save(doc, "", 0);
        EXPECT_FALSE(contains(readFile(path), "secret"));
        EXPECT_EQ(titleOf(path), "secret");
        EXPECT_TRUE(passesCheck(path));
        EXPECT_EQ(asOthersSee(path), seenBefore);
    }
}

// The security is chosen at the level of the document, but QabDocSaveToFile works below it. Both
// that save and the ones that follow still have to encrypt.
TEST(NewSecurity, OutlastsASaveOfTheObjectsAlone) {
    const std::string seenBefore = asOthersSee(TestDoc(richDocument()).file().path());
    for (const bool inPlace : {false, true}) {
        // The array names the element type because 0 and the flag have different ones.
        for (const uint16_t flags : std::array<uint16_t, 2>{0, QDSaveFull}) {
            const TestDoc doc(richDocument());
            const std::string& path = doc.file().path();
            chooseEncryption(doc);
            save(doc, "", QDSaveFull | QDSaveLinearized);
            const Picture drawn = drawPage(doc);

            const TestFile elsewhere("");
            const FilePtr file = openFile(nullptr, elsewhere.pathName(), fileMode::UpdateNew);
            // A null file means the document's own, so `file` is used only when saving elsewhere.
            QabDocSaveToFile(doc.objects(), inPlace ? nullptr : file.get(), 0, nullptr);
            EXPECT_TRUE(passesCheck(inPlace ? path : elsewhere.path()));
            // After the objects have been saved beneath it, the open document must still find and
            // decrypt what it draws.
            EXPECT_EQ(drawPage(doc).differences(drawn.pixels), 0u);

            setTitle(doc, "secret");
            save(doc, "", flags);
            EXPECT_FALSE(contains(readFile(path), "secret"));
            EXPECT_EQ(titleOf(path), "secret");
            EXPECT_TRUE(passesCheck(path));
            EXPECT_EQ(asOthersSee(path), seenBefore);
        }
    }
}

TEST(NewSecurity, OfAttachmentsAloneReachesThoseDeepInTheNameTree) {
    const TestDoc doc(richDocument());
    StdSecurityData& data = chooseEncryption(doc);
    // This is set after chooseEncryption has handed the data over, and the save must still heed
    // it.
    data.embeddedFilesOnly = data.userPasswordRequired = true;
    std::strcpy(data.userPassword, "user");
    save(doc, "", QDSaveFull);
    const std::string saved = readFile(doc.file().path());
    // The bookmark shows that the rest of the file stays readable; the attachment, object 18, must
    // not.
    EXPECT_TRUE(contains(saved, "(Bookmark)"));
    EXPECT_FALSE(contains(saved, "attached"));
    EXPECT_EQ(asText(readStream(doc.obj(18), 99).value()), "attached");

    // Without the password they pass through as they are, however often that is.
    const TestDoc locked(saved, Repair::Refused);
    const std::string copy = locked.file().folder().file("copy.pdf");
    // Two copies come first, then the file itself. If a save encrypted the locked bytes once more,
    // or dropped what is needed to unlock them, the user password would no longer yield
    // "attached".
    for (const uint16_t flags : {QDSaveFull | QDSaveCopy, QDSaveFull | QDSaveCopy, int(QDSaveFull)}) {
        const std::string& path = flags & QDSaveCopy ? copy : locked.file().path();
        save(locked, path, flags);
        EXPECT_EQ(run("qpdf --password=user --show-attachment=a " + path).output, "attached");
    }
}

TEST(NewSecurity, ReachesAnInfoDictionaryInsideTheTrailer) {
    // The Info dictionary stands directly in the trailer and so has no object number, although the
    // key for a string is derived from the number of its object.
    const TestDoc doc(onePage(""), "/Root 1 0 R/Info<</Title(secret)>>");
    chooseEncryption(doc);
    save(doc, "", QDSaveFull);
    EXPECT_FALSE(contains(readFile(doc.file().path()), "secret"));
    EXPECT_EQ(titleOf(doc.file().path()), "secret");
}

// There are no edits here, so a plain copy of the bytes would do but for the newly chosen
// security.
TEST(NewSecurity, GoesIntoTheCopyOfAnUnchangedDocument) {
    const TestDoc doc(richDocument());
    chooseEncryption(doc);
    const std::string copy = doc.file().folder().file("copy.pdf");
    const PathPtr path(QUPathFromPlatformPath(copy.c_str()));
    const QDDocCopyParams params{.size = sizeof params, .path = path.get(), .flags = QDCopyChanges};
    QDDocCopyToFile(doc, &params);
    // With this option qpdf exits with 0 if the file is encrypted.
    EXPECT_EQ(run("qpdf --is-encrypted " + copy).status, 0);
}

TEST(NewSecurity, IsRefusedIfTheEncryptDictionaryLeadsToTheContent) {
    const TestDoc doc(richDocument());
    chooseEncryption(doc);
    save(doc, "", QDSaveFull);
    // Whatever the Encrypt dictionary refers to is written in the clear. The catalog leads on to
    // the pages and everything on them, so the save has to refuse rather than leave the content
    // open.
    QabDictPut(QabDocGetEncryptDict(doc.objects()), "Extra"_atom, catalogOf(doc));
    EXPECT_RAISES(error::EncryptionUnsupported, save(doc, "", QDSaveFull));
}

TEST(Update, IsRefusedIfNoCipherFitsTheFile) {
    const TestDoc original(richDocument());
    chooseEncryption(original);
    save(original, "", QDSaveFull);
    std::string bytes = readFile(original.file().path());
    // The replacement has the same length, so the offsets in the file remain right. It also
    // changes `bytes` itself, which the last check compares with the file.
    const TestDoc doc(bytes.replace(bytes.find("AESV2"), 5, "AESV1"), Repair::Refused);
    setTitle(doc, "secret");
    EXPECT_RAISES(error::EncryptionUnsupported, save(doc, "", 0));
    EXPECT_EQ(readFile(doc.file().path()), bytes);
}

/// Local files under another file system's name, registered until the end of its scope.
class NamedFileSystem : public QUFileSysRec {
public:
    // Copies the procedures of the local file system and changes only the name it reports. The
    // object itself is registered, so it has to stay in place until the destructor takes it out
    // again.
    explicit NamedFileSystem(QUAtom (*name)()) : QUFileSysRec(*QUGetDefaultFileSys()) {
        getFileSysName = name;
        QUFileRegisterFileSys(nullptr, this);
    }
    ~NamedFileSystem() { QUFileUnregisterFileSys(nullptr, this); }
};

TEST(ProtectedFileSystem, TakesWholeFilesInTheClearThroughItsOwnTemporaryFiles) {
    NamedFileSystem protectedFiles([] { return "RUruFileSys"_atom; });
    const TestDoc doc(richDocument());
    const std::string path = doc.file().folder().file("protected.pdf"), exported = doc.file().folder().file("out.pdf");
    chooseEncryption(doc);
    const auto saveProtected = [&](uint16_t flags) {
        save(doc, path, flags, QDSaveOptionObjectStreams, {.fileSys = &protectedFiles});
    };
    // The file system for temporary files is not registered yet, and falling back to an ordinary
    // one would put the content there unprotected.
    EXPECT_RAISES(error::TempFileOpen, saveProtected(0));

    const NamedFileSystem temporaryFiles([] { return "RUruTempFileSys"_atom; });
    // The first turn moves the document to the new path, the second writes over the file that it
    // now lives in.
    for (const auto& [title, flags] : {std::pair<const char*, uint16_t>{"moved", 0}, {"in place", QDSaveFull}}) {
        setTitle(doc, title);
        saveProtected(flags);
        EXPECT_TRUE(QDDocIsRUruFile(doc));
        EXPECT_EQ(titleOf(path), title);
        // The encryption chosen above is left out while this file system holds the file.
        EXPECT_FALSE(contains(readFile(path), "/Encrypt"));
        EXPECT_EQ(asText(readStream(doc.obj(18), 99).value()), "attached");
    }

    // Back on an ordinary file system, the chosen encryption has to apply again without being set
    // anew.
    save(doc, exported, QDSaveFull);
    EXPECT_FALSE(QDDocIsRUruFile(doc));
    EXPECT_FALSE(contains(readFile(exported), "attached"));
    EXPECT_EQ(run("qpdf --show-attachment=a " + exported).output, "attached");
    EXPECT_EQ(asText(readStream(doc.obj(18), 99).value()), "attached");
}

}  // namespace
}  // namespace nimbrel::test
