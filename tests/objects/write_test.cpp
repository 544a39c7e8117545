/*
 * Checks the bytes that changed documents leave behind: single objects, cross-reference sections,
 * the temporary file for new stream data, saved files, autosaves and encrypted files. The tests
 * change objects through handles, write them, and then compare the bytes or open the result again.
 * Recovery applies an autosave file to a freshly opened copy of the original bytes, so both have
 * to belong together. The encryption tests put a toy cipher in place for the whole process while
 * their fixture lives.
 */
#include <nimbrel/streams.h>
#include <sys/stat.h>

#include <filesystem>

#include "common/sample_data.h"
#include "objects/document_record.h"
#include "objects/marks.h"
#include "objects/object_text.h"

namespace nimbrel::test {
namespace {

TEST(Writer, StringsAndDefinitionsByteForByte) {
    const TestPdf pdf({"<</A 2 0 R/B 3 0 R/C<<>>>>", "5", "(A\r\\()", stream("", "data")});
    OutputSink out;
    std::string reported;
    // Counted into the reported offsets: object 2 takes 18 bytes, so object 3 is reported at 100 +
    // 18 = 118.
    out.base = 100;
    out.objectWritten = [&](QabObj, uint32_t at, uint32_t length) { reported += formatted("%u+%u", at, length); };
    // Only marked objects are reported, so the other four that are written leave no trace in
    // `reported`.
    QabObjSetMark(pdf.obj(3), true);
    QabWriteObject(out, pdf.obj(2));
    QabStringSetHexFlag(pdf.obj(3), true);
    QabWriteObject(out, pdf.obj(3));
    QabWriteObject(out, pdf.obj(4));
    // Indexed by the old number: 1 becomes 7 and 2 becomes 8. A 0 means that the object is left
    // out, and references to it are written as null, as /B shows.
    const uint32_t map[] = {0, 7, 8, 0};
    QabWriteObjectRenumbered(out, pdf.obj(1), 7, map);
    QabWriteObjectRenumbered(out, pdf.obj(2), 8, map);
    EXPECT_EQ(
        out.buffered(),
        "2 0 obj\r 5\rendobj\r3 0 obj\r<410d28>\rendobj\r4 0 obj\r<</Length 4>>stream\r\ndata\r\nendstream\rendobj\r"
        "7 0 obj\r<</A 8 0 R/B null/C<< >>>>\rendobj\r8 0 obj\r 5 \rendobj\r");
    EXPECT_EQ(reported, "118+24");
    // Beyond 32 bits and still written as an integer, unlike a real of that size, which gets ".0".
    EXPECT_EQ(textOf(QabNewOffsetInteger(3000000000)), "3000000000");
    EXPECT_EQ(formatReal(47.376887f), "47.37689");
    EXPECT_EQ(formatReal(0.1f), "0.1");
    EXPECT_EQ(formatReal(1096.32f), "1096.32");
    EXPECT_EQ(formatReal(-0.000123456f), "-0.000123456");
    EXPECT_EQ(formatReal(1e10f), "10000000000.0");
}

TEST(Writer, CrossReferenceTables) {
    const TestPdf pdf({"1", "2", "3", "4", "5"});
    OutputSink full;
    // Indexed by object number. Entry 0 heads the list of free entries and points to 2, the
    // unwritten object, which points back to 0 and ends the list.
    const uint32_t all[] = {notWritten, 9, notWritten, 30};
    QabWriteXrefFull(full, pdf.doc(), all, pdf.parse("<</ID[(a)(b)]>>"));
    EXPECT_EQ(full.buffered(),
              "xref\r0 4\r0000000002 65535 f \r0000000009 00000 n \r0000000000 00000 f \r"
              "0000000030 00000 n \rtrailer\r<</ID[<61><62>]>>\rstartxref\r0\r%%EOF\r");

    QabObjDestroy(pdf.obj(5));
    OutputSink update;
    // Offsets count from the base, so entry 1 is written as 3000000001, which no longer fits into
    // a signed 32-bit number.
    update.base = 3000000000;
    // Neighbours share a subsection, so 2 and 3 come under "2 2". Objects 1 and 4 are unchanged
    // and left out. Object 5 is not written either, but it was destroyed and so gets a free entry
    // with the next generation.
    const uint32_t some[] = {notWritten, notWritten, 1, 2, notWritten, notWritten};
    QabWriteXrefIncr(update, pdf.doc(), some, pdf.parse("<<>>"));
    EXPECT_EQ(update.buffered(),
              "xref\r2 2\r3000000001 00000 n \r3000000002 00000 n \r5 1\r0000000000 00001 f \r"
              "trailer\r<<>>\rstartxref\r3000000000\r%%EOF\r");
}

/// Delivers many bytes, and makes another stream or fails when some have been taken.
struct HostData {
    QabDoc doc;
    bool fails;
    int calls = 0;
    QabObj other{};

    // Called by the stream whenever it needs more data. A return of 0 ends the data, so the 399
    // calls before that deliver full buffers.
    static int32_t next(char* buffer, int32_t count, void* data) {
        auto& self = *static_cast<HostData*>(data);
        if (++self.calls == 200) {
            require(!self.fails, error::FileIO);
            // The outer QabNewStream is still copying at this point, so two streams are being
            // stored at the same time.
            MemoryStream source(ByteView(reinterpret_cast<const uint8_t*>("other"), 5));
            self.other = QabNewStream(self.doc, true, &source, 0, false, nullObj, nullObj, -1);
        }
        std::fill_n(buffer, count, 'a');
        return self.calls < 400 ? count : 0;
    }
};

TEST(NewStreams, StayApartWhenOneIsMadeForAnother) {
    const TestPdf pdf;
    // The failing round comes first, while the temporary file is still empty. An end of 0 then
    // proves that the part already copied was given back.
    for (const bool fails : {true, false}) {
        HostData host{pdf.doc(), fails};
        const StreamPtr source(QUProcStmRdOpen(HostData::next, &host));
        const auto make = [&] { return QabNewStream(pdf.doc(), true, source.get(), 0, false, nullObj, nullObj, -1); };
        if (fails) {
            EXPECT_RAISES(error::FileIO, make());
            EXPECT_EQ(QUFileGetEOF(temporaryFileOf(*pdf.doc())), 0u);
            continue;
        }
        const std::string data = drain(openStream(make(), QabOpenRaw));
        // Nothing but "a" means that no byte of the inner stream got in between.
        EXPECT_EQ(std::ranges::count(data, 'a'), std::ssize(data));
        EXPECT_EQ(drain(openStream(host.other, QabOpenRaw)), "other");
    }
}

TEST(StreamData, ThatWereReplacedGoUnlessSomebodyReadsThem) {
    const TestPdf pdf;
    const QabObj changing = makeStream(pdf.doc(), asBytes("first")), other = makeStream(pdf.doc(), asBytes("other"));
    // Opened before the replacements, this reader must keep the first data readable until it is
    // drained.
    const StreamPtr reader = openStream(changing, QabOpenRaw);
    const std::string large(40 << 20, 'x');
    for (int i = 0; i < 4; ++i) replaceData(changing, large);
    // Four copies of 40 MiB would make 160 MiB. The limit leaves room for two of them and the
    // small streams, so replaced data must have been dropped along the way.
    EXPECT_LE(QUFileGetEOF(temporaryFileOf(*pdf.doc())), 2 * large.size() + 100);
    EXPECT_EQ(drain(reader), "first");
    EXPECT_TRUE(dataOf(changing) == large);
    EXPECT_EQ(dataOf(other), "other");

    const TestPdf growing;
    makeStream(growing.doc(), asBytes(large));
    const QUFile file = temporaryFileOf(*growing.doc());
    for (int i = 0; i < 2; ++i) makeStream(growing.doc(), asBytes(large));
    // All data here are still in use, so a new file would save no space and the copying would be
    // wasted.
    EXPECT_EQ(temporaryFileOf(*growing.doc()), file) << "was made anew for nothing";
}

TEST(SaveToFile, MovesTheDocumentToAFileThatQpdfAccepts) {
    // The old content has to disappear entirely, or qpdf would come upon its remains.
    const TestFile output("junk that is longer than nothing");
    const FilePtr file = openFile(nullptr, output.pathName(), fileMode::Update);
    const OpenedPdf pdf(buildPdf(onePage("0 w"), "/Root 1 0 R/ID[(a)(b)]", "1.4"));
    const QabObj metadata = makeStream(pdf.doc(), asBytes("<x:xmpmeta/>"),
                                       pdf.parse("<</Type/Metadata/Filter/FlateDecode/DecodeParms<</Predictor 1>>>>"));
    QabDictPut(pdf.obj(1), atom::Metadata, metadata);
    setMetadataNumber(pdf.doc(), QabObjGetID(metadata));
    // Taken before the save and looked at afterwards, when the document reads from another file.
    const QabObj box = get(pdf.obj(3), atom::MediaBox);
    std::vector<QabObj> dropped(200);
    for (QabObj& each : dropped) each = makeIndirectDict(pdf.doc());
    // Leaves 200 numbers that were given out and are free again, which the saved table has to cope
    // with.
    std::ranges::for_each(dropped, QabObjDestroy);

    // The header names no version, so the file gets the document's own, 1.4.
    const QabDocSaveParams params{sizeof params, "%PDF-"};
    QabDocSaveToFile(pdf.doc(), file.get(), 0, &params);
    EXPECT_EQ(run("qpdf --check " + output.path()).status, 0);
    EXPECT_TRUE(readFile(output.path()).starts_with("%PDF-1.4\r\n"));
    EXPECT_EQ(QabDocGetFile(pdf.doc()), file.get());
    EXPECT_EQ(textOf(box), "[0 0 100 100]") << "handles stay valid";
    // Saving stores the metadata without their filter, so that /Length is the 12 bytes of the
    // plain text.
    EXPECT_EQ(textOf(QabStreamDict(metadata)), "<</Type/Metadata/Length 12>>");
    EXPECT_EQ(dataOf(metadata), "<x:xmpmeta/>");
}

TEST(SaveToFile, WritesACreatedDocument) {
    const ObjectsPtr doc(QabDocCreate(0));
    QabDictPut(QabDocGetRoot(doc.get()), atom::Title, makeString(doc.get(), "made"));
    const TestFile target("");
    const FilePtr file = openFile(nullptr, target.pathName(), fileMode::UpdateNew);
    // The second round saves the same document over its own first file, with another header that
    // opening then has to be told.
    for (const char* header : {"%PDF-1.2", "%FDF-1.2"}) {
        const QabDocSaveParams params{sizeof params, header};
        QabDocSaveToFile(doc.get(), file.get(), 0, &params);
        const QabDocOpenParams saved{.size = sizeof saved, .path = target.pathName(), .header = header};
        // The opened document is a temporary that lasts until the end of this statement, which is
        // long enough for the comparison.
        EXPECT_EQ(getString(QabDocGetRoot(ObjectsPtr(QabDocOpenWithParams(&saved)).get()), atom::Title), "made");
    }
}

TEST(SaveToFile, InPlaceKeepsTheFilesPermissionsAndAFailureItsBytes) {
    const std::string original = buildPdf(withCatalog());
    const OpenedPdf pdf(original);
    // A key without an encryption dictionary is refused before the file is touched.
    const QabDocSaveParams keyWithoutDictionary{sizeof(QabDocSaveParams), nullptr, "key", 3};
    EXPECT_RAISES(error::BadParameter, QabDocSaveToFile(pdf.doc(), nullptr, 0, &keyWithoutDictionary));
    EXPECT_EQ(readFile(pdf.file().path()), original);
    // A file that a failed save had left behind would show up in this list.
    EXPECT_EQ(run("ls " + pdf.file().folder().path()).output, "test.pdf\n");

    // New files usually lose the group's write permission to the umask, so 664 survives only if
    // the save carries it over.
    chmod(pdf.file().path().c_str(), 0664);
    QabDocSaveToFile(pdf.doc(), nullptr, 0, nullptr);
    EXPECT_EQ(run("stat -c %a " + pdf.file().path()).output, "664\n");
    // A created document has no file of its own that it could be saved into.
    EXPECT_RAISES(error::BadParameter, QabDocSaveToFile(ObjectsPtr(QabDocCreate(0)).get(), nullptr, 0, nullptr));
}

TEST(Autosave, ReplaysChangesOverSeveralAppendsAndRecoveries) {
    const std::string original = buildPdf(withCatalog({"[1]", stream("", "file data"), stream("", "old")}));
    const TempFolder folder;
    const std::string path = folder.file("autosave");
    {
        const OpenedPdf pdf(original);
        // Made before there is an autosave path, this change must nevertheless be in the first
        // autosave.
        append(pdf.obj(3), makeInt(2));
        EXPECT_RAISES(error::BadParameter, QabDocAutoSave(pdf.doc()));
        QabDocSetAutoSavePath(pdf.doc(), path);
        QabDictPut(pdf.obj(4), atom::N, makeInt(4));
        replaceData(pdf.obj(5), "replaced", makeName(atom::FlateDecode));
        QabDocAutoSave(pdf.doc());
        // The new stream becomes object 6 and goes into a second append to the same file.
        append(pdf.obj(3), makeStream(pdf.doc(), asBytes("made")));
        QabDocAutoSave(pdf.doc());
        const std::string saved = readFile(path);
        QabDocAutoSave(pdf.doc());
        // Without changes since the last autosave, nothing is appended.
        EXPECT_EQ(readFile(path), saved);
        // Only the dictionary of object 4 changed. Its data can still be had from the original
        // file and are not copied.
        EXPECT_EQ(saved.find("file data"), saved.npos);
        EXPECT_FALSE(has(pdf.obj(5), "StmRep"_atom));
    }
    for (int round = 0; round < 2; ++round) {
        const OpenedPdf pdf(original);
        // No path is set on this document. With `true`, recovery goes on with the same file, which
        // the autosave at the end of the round relies on.
        QabDocAutoSaveRecover(pdf.doc(), path, true);
        EXPECT_EQ(textOf(pdf.obj(3)), "[1 2 6 0 R]");
        EXPECT_EQ(getInt(pdf.obj(4), atom::N), 4);
        EXPECT_EQ(dataOf(pdf.obj(4)), "file data");
        EXPECT_EQ(dataOf(pdf.obj(5)), "replaced");
        EXPECT_EQ(dataOf(pdf.obj(6)), "made");
        // The first round adds this entry after recovering, so the second round finds it only if
        // appending to a recovered autosave works.
        EXPECT_EQ(has(pdf.obj(5), atom::N), round == 1);
        QabDictPut(pdf.obj(5), atom::N, makeInt(5));
        QabDocAutoSave(pdf.doc());
    }
}

TEST(Autosave, OutlastsWhatHappensToItsFile) {
    const std::string original = buildPdf(withCatalog({"[1]"}));
    const TempFolder folder;
    const std::string path = folder.file("autosave");
    // Recovers into a newly opened original, so what comes back stems from the autosave file and
    // not from the document under test.
    const auto recovered = [&] {
        const OpenedPdf pdf(original);
        QabDocAutoSaveRecover(pdf.doc(), path, false);
        return textOf(pdf.obj(3));
    };
    const OpenedPdf pdf(original);
    QabDocSetAutoSavePath(pdf.doc(), path);
    append(pdf.obj(3), makeInt(2));
    QabDocAutoSave(pdf.doc());
    const std::string first = readFile(path);

    // Neither the process that ended here nor the attachment leads recovery astray.
    append(pdf.obj(3), makeStream(pdf.doc(), asBytes(original)));
    // The attachment is a whole PDF file with cross-references of its own, which must not be
    // mistaken for those of the autosave.
    QabDocAutoSave(pdf.doc());
    EXPECT_EQ(recovered(), "[1 2 4 0 R]");
    const std::string second = readFile(path);
    // Cut off before the last table, the file still holds objects of the second append but nothing
    // that leads to them. Recovery falls back to the state of the first.
    folder.write("autosave", second.substr(0, second.rfind("xref\r4")));
    EXPECT_EQ(recovered(), "[1 2]");

    // The file is now shorter than the document left it. Although nothing has changed since, the
    // next autosave has to notice this and write again whatever is gone.
    for (const std::string_view left : {"", first.c_str()}) {
        folder.write("autosave", left);
        QabDocAutoSave(pdf.doc());
        EXPECT_EQ(recovered(), "[1 2 4 0 R]") << left.size();
    }
    // With the file gone, earlier changes have to be written again together with the new one.
    std::filesystem::remove(path);
    append(pdf.obj(3), makeInt(5));
    QabDocAutoSave(pdf.doc());
    EXPECT_EQ(recovered(), "[1 2 4 0 R 5]");
}

TEST(Autosave, DestroyedObjectsStayDestroyed) {
    const std::string original = buildPdf(withCatalog({"[4 0 R]", "(from the file)", "(destroyed last)"}));
    const TempFolder folder;
    const OpenedPdf pdf(original);
    QabDocSetAutoSavePath(pdf.doc(), folder.file("autosave"));
    append(pdf.obj(3), QabNewString(pdf.doc(), true, "made", 4));
    QabDocAutoSave(pdf.doc());
    // Destroys object 4, which the original file holds, and object 6, which is known only from the
    // previous autosave. Recovery must bring back neither.
    for (const QabObj element : elementsOf(pdf.obj(3))) QabObjDestroy(element);
    append(pdf.obj(3), makeInt(1));
    QabDocAutoSave(pdf.doc());
    // The only change before this autosave, so a destroyed object has to count as a change by
    // itself.
    QabObjDestroy(pdf.obj(5));
    QabDocAutoSave(pdf.doc());

    const OpenedPdf recovered(original);
    QabDocAutoSaveRecover(recovered.doc(), folder.file("autosave"), false);
    EXPECT_EQ(textOf(recovered.obj(3)), "[null null 1]");
    for (const uint32_t number : {4, 5, 6}) EXPECT_TRUE(isNull(recovered.obj(number))) << number;
}

/// Stands in for a block cipher: it depends on the object, and it pads the last piece.
class ToyCipher : public QabCryptContext {
public:
    explicit ToyCipher(uint8_t key) : key_(key) {}

    bool select(CryptTarget) override { return true; }
    // Has to agree with `encrypt`, which adds one byte at the end: 32768 bytes become 32769.
    uint32_t encryptedLength(uint32_t clearLength) override { return clearLength + 1; }

    void encrypt(ByteView piece, bool lastPiece, Bytes& out) override {
        for (const uint8_t byte : piece) out.push_back(byte ^ key_);
        // The padding comes once for all pieces together, not once for each.
        if (lastPiece) out.push_back('#');
    }

    size_t decrypt(std::span<uint8_t> buffer, size_t count, bool lastPiece) override {
        for (uint8_t& byte : buffer.first(count)) byte ^= key_;
        // Returns how many clear bytes are left and so drops the padding. The test of `count`
        // keeps an empty last piece from going below zero.
        return lastPiece && count > 0 ? count - 1 : count;
    }

private:
    uint8_t key_;
};

class Encryption : public testing::Test, CryptProvider {
protected:
    Encryption() { setCryptProvider(this); }
    ~Encryption() override { setCryptProvider(previous_); }

    CryptContextPtr newContext(QabDoc, const CryptState& state, ObjectId id, CryptMode) override {
        // The object number goes into the key, so data decrypted for the wrong object come out
        // wrong and the tests notice.
        return std::make_unique<ToyCipher>(state.key.at(0) + id.number);
    }
    bool authorizesFilter(QabDoc, QUAtom) override { return true; }
    bool hasHandler(QUAtom) override { return false; }

    // Initialised before the constructor's body runs, so it holds the provider that the fixture
    // replaces and the destructor puts back.
    CryptProvider* previous_ = cryptProvider();
};

TEST_F(Encryption, DataSurviveEncryptingChangingAndDecrypting) {
    // With no rest after the last whole piece, the cipher must still be told which piece is the
    // last, or the padding would be missing.
    const std::string wholePieces(32 * 1024, 's');
    const TestPdf pdf({"<</Pages 1 0 R/Metadata 2 0 R/Title(secret)>>", stream("", "open metadata"),
                       stream("", wholePieces), stream("/Filter[/Crypt]", "open data"),
                       "<</V 4/EncryptMetadata false/O(open owner)>>"});
    const auto expectReadable = [&](std::string_view third) {
        EXPECT_EQ(getString(pdf.obj(1), atom::Title), "secret");
        EXPECT_EQ(dataOf(pdf.obj(2)), "open metadata");
        EXPECT_EQ(dataOf(pdf.obj(3)), third);
        EXPECT_EQ(dataOf(pdf.obj(4)), "open data");
        EXPECT_EQ(getString(pdf.obj(5), atom::O), "open owner");
    };
    // Takes effect with the next save, which encrypts the document and makes object 5 its
    // encryption dictionary.
    QabDocSetNewCryptKey(pdf.doc(), pdf.obj(5), asBytes("k"));
    QabDocSaveToFile(pdf.doc(), nullptr, 0, nullptr);
    const std::string encrypted = readFile(pdf.file().path());
    for (const char* text : {"secret", "ssss"}) EXPECT_EQ(encrypted.find(text), encrypted.npos);
    // Left in the clear: the metadata because of /EncryptMetadata false, object 4 because its
    // /Crypt filter names no other filter, and the encryption dictionary itself, which is needed
    // before anything can be decrypted.
    for (const char* text : {"open metadata", "open data", "open owner", "/Length 32769", "/Encrypt 5 0 R"})
        EXPECT_NE(encrypted.find(text), encrypted.npos) << text;
    // The document now reads from the encrypted file, so these values pass through decryption.
    expectReadable(wholePieces);

    QabStreamCopySource(pdf.obj(3), makeStream(pdf.doc(), asBytes("moved")));
    const std::string autosave = pdf.file().folder().file("autosave");
    QabDocSetAutoSavePath(pdf.doc(), autosave);
    QabDocAutoSave(pdf.doc());
    // The autosave of an encrypted document must not give away new data in the clear.
    EXPECT_EQ(readFile(autosave).find("moved"), std::string::npos);
    const OpenedPdf recovered(encrypted);
    // Needed before recovery, because the autosave is encrypted as well.
    QabDocSetCryptKey(recovered.doc(), asBytes("k"));
    QabDocAutoSaveRecover(recovered.doc(), autosave, false);
    EXPECT_EQ(dataOf(recovered.obj(3)), "moved");

    // No new key was set after the first save, so this one writes the document without encryption.
    QabDocSaveToFile(pdf.doc(), nullptr, 0, nullptr);
    EXPECT_TRUE(isNull(QabDocGetEncryptDict(pdf.doc())));
    expectReadable("moved");
}

TEST_F(Encryption, EmbeddedFilesGetTheirOwnCryptFilter) {
    const TestPdf pdf({stream("/Filter/ASCIIHexDecode", "41>"), stream("", "page")});
    QabDocSetNewCryptKey(pdf.doc(), pdf.parse("<</V 4/EFF/Files/CF<</Files<</CFM/AESV2>>>>>>"), asBytes("k"));
    // Streams on this list get the crypt filter that /EFF names, while object 2 gets the usual
    // treatment.
    QabDocSetSaveObjList(pdf.doc(), std::array{pdf.obj(1)});
    QabDocSaveToFile(pdf.doc(), nullptr, 0, nullptr);
    // /Crypt goes to the front because decryption comes first in reading, and null keeps the
    // parameters in step with the filters. The length is the 3 stored bytes and one of padding.
    EXPECT_EQ(textOf(QabStreamDict(pdf.obj(1))),
              "<</Filter[/Crypt/ASCIIHexDecode]/Length 4/DecodeParms[<</Name/Files>> null]>>");
    EXPECT_EQ(textOf(QabStreamDict(pdf.obj(2))), "<</Length 5>>");
}

}  // namespace
}  // namespace nimbrel::test
