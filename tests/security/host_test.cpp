// What a host brings: its dialogs, its certification level and handlers of its own.
#include <deque>
#include <fstream>

#include "security/secured_files.h"
#include "support/ascii.h"
#include "support/format_tokens.h"
#include "support/memory.h"

namespace nimbrel::test {
namespace {

/// A table of the host's, served until the end of its scope.
class ServedTable {
public:
    // The address of the entries is the server's client data, and each request returns it,
    // whatever version is asked for. Procedures set later are therefore seen without registering
    // again.
    explicit ServedTable(const char* name)
        : server_(HFTServerNew(
              name, [](HFTServer, uint32_t, void* entries) { return HFT(entries); }, nullptr, entries_.data())) {}

    // The plus sign turns a lambda without captures into a plain function pointer, the only form
    // that can be stored here. A selector beyond the table throws.
    void set(size_t selector, auto procedure) { entries_.at(selector) = reinterpret_cast<QUProc>(+procedure); }

private:
    // The entries must be declared before the server, so that they exist when it is created and
    // are still there while it is destroyed. Selectors that were not set stay null.
    std::array<QUProc, 1100> entries_{};
    Owned<HFTServer, HFTServerDestroy> server_;
};

/// Types the given passwords, one for each prompt, and then cancels.
class Viewer : public ServedTable {
public:
    // Resets the shared answers and prompts, so there can be only one viewer at a time.
    explicit Viewer(std::deque<std::string> typed) : ServedTable("ZoroViru") {
        answers = std::move(typed);
        prompts.clear();
        set(209, [](QDDoc, uint32_t kind, void** password) -> QUBool {
            // The kind is noted before the answer is looked up, so a cancelled prompt counts as
            // well.
            prompts.push_back(kind);
            if (answers.empty()) return false;
            *password = copyForHost(answers.front());
            // The password had to be copied first, since this destroys the string.
            answers.pop_front();
            return true;
        });
    }

    // Both are static because the callback has no captures through which it could reach the
    // viewer.
    static inline std::deque<std::string> answers;
    static inline std::vector<uint32_t> prompts;
};

std::string attachmentSeenByOthers(const std::string& path) {
    return run("qpdf --password=user --show-attachment=a " + path).output;
}

TEST(Prompts, UnlockAttachmentsThatAloneAreEncrypted) {
    for (const Cipher cipher : {aes128, aes256}) {
        const SecretFile file;
        DocPtr original = openWith(file.input());
        protect(original, cipher).embeddedFilesOnly = true;
        saveTo(original, file.output());
        // Lets go of the first document before the saved file is read by others and opened again.
        original.reset();
        EXPECT_TRUE(attachmentSeenByOthers(file.output()) == SecretFile::attachment());

        const DocPtr doc = openWith(file.output());
        EXPECT_EQ(attachmentOf(doc), "(unreadable)");
        const ObjectsPtr other(QabDocCreate(0));
        EXPECT_RAISES(error::NeedsPassword, QabObjCopy(attachmentStreamOf(doc), other.get(), true));
        QDDocSetNewCryptHandler(doc.get(), QUAtomNull);
        // Without a viewer nobody can type a password. Removing the encryption would require
        // decrypting the attachment, and so would the change to another cipher below.
        EXPECT_RAISES(error::NeedsPassword, saveTo(doc, file.input()));
        protect(doc, rc4);
        EXPECT_RAISES(error::NeedsPassword, saveTo(doc, file.input()));

        const Viewer viewer({"a", "b", "c", "user"});
        EXPECT_FALSE(QDDocFilterAuthorize(doc.get()));
        expectSecrets(doc);
        // The authorization uses up "a", "b" and "c" and fails; reading the secrets then prompts a
        // fourth time and gets "user".
        EXPECT_EQ(Viewer::prompts, std::vector<uint32_t>(4, 0x80000000));

        // Without its key a document carries the attachments along as they are, under the numbers that they have.
        for (const uint16_t flags : std::array<uint16_t, 2>{QDSaveFull, QDSaveFull | QDSaveLinearized}) {
            // There is one answer for each round. It is meant for the reading after the save, so a
            // prompt during the save would leave none for it.
            Viewer::answers = {"owner"};
            saveTo(openWith(file.output()), file.input(), flags | QDSaveCopy);
            expectSecrets(openWith(file.input()));
            EXPECT_TRUE(attachmentSeenByOthers(file.input()) == SecretFile::attachment());
        }

        // But it cannot encrypt a new one.
        const DocPtr keyless = openWith(file.input());
        // The replaced data are new and plain, so they cannot be carried along as they are and
        // need the key that this document lacks.
        QabStreamReplaceData(attachmentStreamOf(keyless), nullptr, 0, nullObj, nullObj, false, -1);
        EXPECT_RAISES(error::NeedsPassword, saveTo(keyless, file.input(), 0));
    }
}

TEST(Prompts, LetTheOwnerChooseNewSettings) {
    const SecretFile file("'' owner 128 --");
    const DocPtr doc = openWith(file.input());
    // The first call fails after three wrong passwords and leaves "owner" for the second one,
    // which makes four prompts in all.
    Viewer viewer({"a", "b", "c", "owner"});
    EXPECT_FALSE(QDDocSaveAsProc(doc.get(), atom::Standard));
    EXPECT_FALSE(QDDocHasOwnerAccess(doc.get()));

    // Stands in for the settings dialog, which is set only now because the first attempt must fail
    // before it comes to that.
    viewer.set(208, [](QDDoc, StdSecurityData* data) -> QUBool {
        data->userPasswordRequired = true;
        setText(data->userPassword, "chosen");
        data->permissions = QDPermPrint;
        Cipher{7, 5, StdSecurityAESV3}.applyTo(*data);
        return true;
    });
    ASSERT_TRUE(QDDocSaveAsProc(doc.get(), atom::Standard));
    EXPECT_EQ(Viewer::prompts, std::vector<uint32_t>(4, 2));
    saveTo(doc, file.output());
    const DocPtr saved = openWith(file.output(), "chosen");
    expectSecrets(saved);
    // The bits in 0xF3F are cleared except for printing, and those outside it stay set.
    EXPECT_EQ(currentStandardData(saved.get())->permissions, ~0xF3F | QDPermPrint);
}

// The document is opened as its owner, and yet the level decides. At level 2, for example,
// selecting and filling in are granted, while creating annotations and modifying are refused.
TEST(Certification, WithdrawsRightsEvenFromTheOwner) {
    const SecretFile file("user owner 128 --");
    const DocPtr doc = openWith(file.input(), "owner");
    static int32_t level;
    ServedTable signatures("ZezOzuZID");
    signatures.set(51, [](QDDoc) { return level; });
    const struct {
        int32_t kind, operation, leastLevel;
    } cases[] = {{QDPermObjDoc, QDPermOpSelect, 1},
                 {QDPermObjForm, QDPermOpFillIn, 2},
                 {QDPermObjAnnot, QDPermOpCreate, 3},
                 {QDPermObjDoc, QDPermOpModify, 4}};
    for (level = 1; level <= 4; ++level)
        for (const auto [kind, operation, leastLevel] : cases)
            EXPECT_EQ(QDDocPermRequest(doc.get(), kind, operation, nullptr) == QDPermGranted, level >= leastLevel);
}

/// Lets everybody in, and encrypts with RC4 under a fixed key.
constexpr QDCryptHandler openHandler = {.size = sizeof openHandler,
                                        .newSecurityData = [](QDDoc, QabObj) { return QUmalloc(1); },
                                        .getCryptKey =
                                            [](QDDoc, char** key, int32_t* length, int32_t*) {
                                                *key = copyForHost("fixed");
                                                *length = 5;
                                            }};

void saveWithHandler(const SecretFile& file, const char* name) {
    const DocPtr doc = openWith(file.input());
    // A failed assertion leaves only this function, so the caller goes on with its own checks.
    ASSERT_TRUE(QDDocSaveAsProc(doc.get(), atomOf(name)));
    saveTo(doc, file.output());
    const std::string saved = readFile(file.output());
    EXPECT_TRUE(saved.starts_with("%PDF-1.6"));
    EXPECT_EQ(saved.find("Hidden"), saved.npos);
}

// The handler is static and changeable because the registry goes on using it: the procedures
// altered after the registration take effect in the later saves.
TEST(HostHandlers, AreFoundByTheirNames) {
    static QDCryptHandler handler = openHandler;
    // Handlers are added at the end, so the count before the registration is the index of the new
    // one.
    const int32_t index = QDCryptMgrGetHandlerCount();
    QDRegisterCryptHandler(&handler, token::pubSecFilter, "Certificates");
    // Both names must be unique. The first attempt collides in the file's name for a handler, the
    // second in the name shown to users.
    EXPECT_RAISES(error::CryptHandlerExists, QDRegisterCryptHandler(&handler, "Standard", "Other"));
    EXPECT_RAISES(error::CryptHandlerExists, QDRegisterCryptHandler(&handler, "Other", "Password Security"));
    // The handler was registered under another name, and both names must lead to the same index.
    EXPECT_EQ(QDCryptMgrGetIndexByPDFName(atomOf(token::ppkLiteFilter)), index);
    EXPECT_EQ(QDCryptGetUserNameByIndex(index), "Certificates"_atom);
    // Nothing follows the new handler, which also shows that the two refused registrations left no
    // entry.
    EXPECT_EQ(QDCryptGetPDFNameByIndex(index + 1), 0u);

    // Moves the real name to SubFilter and leaves an unknown one in Filter, so reopening succeeds
    // only if the handler is also looked up by SubFilter.
    handler.fillEncryptDict = [](QDDoc, QabObj encrypt) {
        QabDictPut(encrypt, "SubFilter"_atom, get(encrypt, atom::Filter));
        QabDictPut(encrypt, atom::Filter, makeName("Unknown"_atom));
    };
    const SecretFile file;
    saveWithHandler(file, token::ppkLiteFilter);
    expectSecrets(openWith(file.output()));

    handler.getCryptKey = nullptr;
    EXPECT_RAISES(error::EncryptionUnsupported, saveWithHandler(file, token::pubSecFilter));
}

TEST(HostHandlers, MayBringTheirOwnCipher) {
    // The client data count the bytes since the begin call, and each byte is mixed with its position.
    constexpr auto begin = [](void* position, QabDoc, uint32_t length, uint32_t* resultLength) -> QUBool {
        *static_cast<uint8_t*>(position) = 0;
        *resultLength = length;
        return true;
    };
    // Applying the same mix twice restores the data, so one procedure serves for both directions.
    // The first byte is combined with 1: 0x41 becomes 0x40, and 0x40 becomes 0x41 again. The
    // position is a single byte and wraps after 255.
    constexpr auto mix = [](void* position, QabDoc, QUBool, const void* in, uint32_t length, void* out, uint32_t,
                            uint32_t* resultLength) -> QUBool {
        // A call without an output buffer only asks for the length and must not advance the
        // position.
        for (uint32_t i = 0; out && i < length; ++i)
            static_cast<uint8_t*>(out)[i] = static_cast<const uint8_t*>(in)[i] ^ ++*static_cast<uint8_t*>(position);
        *resultLength = length;
        return true;
    };
    static const QDCryptFilterProcs procs = {sizeof procs, begin, mix, begin, mix, [](QUBool) { return QUmalloc(1); },
                                             QUfree};
    // This handler provides no key, which is enough here because the cipher procedures come with
    // it.
    static QDCryptHandler handler = {.size = sizeof handler, .newSecurityData = openHandler.newSecurityData};
    QDRegisterCryptHandlerEx(&handler, "MicrosoftIRMServices", "Rights management", &procs);

    const SecretFile file;
    saveWithHandler(file, "MicrosoftIRMServices");
    const auto metadataOf = [](const DocPtr& opened) {
        return textOfStream(get(catalogOf(opened.get()), atom::Metadata));
    };
    expectSecrets(openWith(file.output()));
    EXPECT_TRUE(contains(metadataOf(openWith(file.output())), "Marker"));

    // The page tree is read again from the new file's object streams, which takes the new handler's cipher.
    const SecretFile packed("'' owner 128 -- --object-streams=generate");
    const DocPtr doc = openWith(packed.input());
    // The empty user password opens the file, but new security settings need the owner's rights.
    authorize(doc.get(), QDPermOwner, "owner");
    ASSERT_TRUE(QDDocSaveAsProc(doc.get(), "MicrosoftIRMServices"_atom));
    saveTo(doc, packed.output(), QDSaveFull | QDSaveLinearized);
    expectSecrets(doc);
    EXPECT_TRUE(contains(metadataOf(doc), "Marker"));
    EXPECT_TRUE(contains(metadataOf(openWith(packed.output())), "Marker"));
}

}  // namespace
}  // namespace nimbrel::test
