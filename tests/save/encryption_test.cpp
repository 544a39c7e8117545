// What the writers must get right for the security to hold.
#include <nimbrel/standard_security.h>

#include <cstring>

#include "save_fixture.h"

namespace nimbrel::test {
namespace {

/// AES-128 that opens without a password.
StdSecurityData& chooseEncryption(QDDoc doc) {
    QDDocSetNewCryptHandler(doc, atom::Standard);
    auto& data = *static_cast<StdSecurityData*>(QDDocNewSecurityData(doc));
    data.keyLength = 16;
    data.revision = 4;
    data.method = StdSecurityAESV2;
    data.permissions = -4;
    data.ownerPasswordSet = data.recomputeOwner = data.recomputeUser = true;
    std::strcpy(data.ownerPassword, "owner");
    QDDocSetNewSecurityData(doc, &data);
    return data;
}

TEST(NewSecurity, IsTakenOnByEveryKindOfSave) {
    const std::string seenBefore = asOthersSee(TestDoc(richDocument()).file().path());
    for (const SaveKind& kind : everyKindOfSave) {
        SCOPED_TRACE(kind.name);
        const TestDoc doc(richDocument());
        const std::string& path = doc.file().path();
        chooseEncryption(doc);
        save(doc, "", kind.flags, kind.options);
        EXPECT_FALSE(contains(readFile(path), "attached"));

        // A reader needs what the Encrypt dictionary refers to before it has the key.
        QabDictPut(QabDocGetEncryptDict(doc.objects()), "Extra"_atom, QabNewString(doc.objects(), true, "clear", 5));
        save(doc, "", (kind.flags & ~QDSaveIncrementalToPath) | QDSaveFull, kind.options);
        EXPECT_TRUE(contains(readFile(path), "(clear)"));
        EXPECT_EQ(getString(QabDocGetEncryptDict(doc.objects()), "Extra"_atom), "clear");

        setTitle(doc, "secret");
        save(doc, "", 0);
        EXPECT_FALSE(contains(readFile(path), "secret"));
        EXPECT_EQ(titleOf(path), "secret");
        EXPECT_TRUE(passesCheck(path));
        EXPECT_EQ(asOthersSee(path), seenBefore);
    }
}

TEST(NewSecurity, OfAttachmentsAloneReachesThoseDeepInTheNameTree) {
    const TestDoc doc(richDocument());
    chooseEncryption(doc).embeddedFilesOnly = true;
    save(doc, "", QDSaveFull);
    const std::string saved = readFile(doc.file().path());
    EXPECT_TRUE(contains(saved, "(Bookmark)"));
    EXPECT_FALSE(contains(saved, "attached"));
    EXPECT_EQ(asText(readStream(doc.obj(18), 99).value()), "attached");
}

}  // namespace
}  // namespace nimbrel::test
