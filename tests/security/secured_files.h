// Encrypted files for tests, and opening and saving them as a host does.
#pragma once

#include <nimbrel/nimbrel.h>

#include "common/document_fixture.h"
#include "security/standard/data.h"

namespace nimbrel::test {

constexpr std::string_view pageText = "BT/F 12 Tf 10 50 Td(Hidden words)Tj ET";

/// A file with secrets in its page, its Info, its metadata and an attachment, and a place to save it to.
class SecretFile {
public:
    /// Encrypted by qpdf if there are arguments for its --encrypt.
    explicit SecretFile(const std::string& encryption = "") {
        const Objects objects =
            onePage(pageText, "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>",
                    {"<</Title(Hidden title)/Subject(Hidden title)>>",
                     stream("/Type/Metadata/Subtype/XML", "<Marker/>"), stream("/Type/EmbeddedFile", attachment())},
                    "/MediaBox[0 0 200 100]",
                    "/Metadata 6 0 R/Names<</EmbeddedFiles<</Names[(a)<</Type/Filespec/F(a)/EF<</F 7 0 R>>>>]>>>>");
        folder_.write("input.pdf", buildPdf(objects, "/Root 1 0 R/Info 5 0 R", "1.2"));
        if (encryption.empty()) return;
        EXPECT_EQ(run("qpdf --allow-weak-crypto --replace-input " + input() + " --encrypt " + encryption).status, 0);
    }

    /// It fills whole pieces of every reader, and takes several.
    static std::string attachment() { return "Hidden" + std::string(64 * 1000 - 22, 'a'); }

    std::string input() const { return folder_.file("input.pdf"); }
    std::string output() const { return folder_.file("output.pdf"); }

private:
    TempFolder folder_;
};

inline uint32_t authorize(QDDoc doc, uint32_t wanted, std::string password) {
    return QDDocAuthorize(doc, wanted, password.data());
}

inline DocPtr openWith(const std::string& path, std::string password = "") {
    const PathPtr name(QUPathFromPlatformPath(path.c_str()));
    const auto ask = [](QDDoc doc, void* text) -> QUBool { return QDDocAuthorize(doc, QDPermOpen, text) & QDPermOpen; };
    return DocPtr(QDDocOpenEx2(name.get(), nullptr, ask, password.data(), 0, false));
}

inline void saveTo(const DocPtr& doc, const std::string& path, uint16_t flags = QDSaveFull | QDSaveCopy) {
    const PathPtr name(QUPathFromPlatformPath(path.c_str()));
    QDDocSave(doc.get(), flags, name.get(), nullptr, nullptr, nullptr);
}

inline std::string textOfStream(QabObj stream) {
    const auto data = readStream(stream, SIZE_MAX);
    return data ? std::string(asText(*data)) : "(unreadable)";
}

inline QabObj attachmentStreamOf(const DocPtr& doc) {
    const QabObj names = get(get(get(catalogOf(doc.get()), atom::Names), "EmbeddedFiles"_atom), atom::Names);
    return get(get(at(names, 1), "EF"_atom), atom::F);
}

inline std::string attachmentOf(const DocPtr& doc) { return textOfStream(attachmentStreamOf(doc)); }

inline void expectSecrets(const DocPtr& doc) {
    EXPECT_EQ(getString(QabDocGetInfoDict(doc->objects), atom::Title), "Hidden title");
    EXPECT_EQ(textOfStream(get(acquirePage(doc.get(), 0)->object, atom::Contents)), pageText);
    EXPECT_TRUE(attachmentOf(doc) == SecretFile::attachment());
}

struct Cipher {
    uint32_t keyLength, revision, method;

    void applyTo(StdSecurityData& data) const {
        data.keyLength = keyLength;
        data.revision = revision;
        data.method = method;
    }
};

constexpr Cipher rc4{16, 3, StdSecurityRC4}, aes128{16, 4, StdSecurityAESV2}, aes256{32, 6, StdSecurityAESV3};

/// Chooses the passwords "user" and "owner" for the next save. The record may be changed until then.
inline StdSecurityData& protect(const DocPtr& doc, Cipher cipher) {
    QDDocSetNewCryptHandler(doc.get(), atom::Standard);
    auto& data = *static_cast<StdSecurityData*>(QDDocNewSecurityData(doc.get()));
    QDDocSetNewSecurityData(doc.get(), &data);
    data.userPasswordRequired = data.ownerPasswordSet = true;
    setText(data.userPassword, "user");
    setText(data.ownerPassword, "owner");
    cipher.applyTo(data);
    return data;
}

}  // namespace nimbrel::test
