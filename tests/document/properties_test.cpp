/*
 * Checks what a document says about itself and what it lets a host do: its information strings and
 * XMP packet, its flags, page mode and layout, the legal attestation, and the answers to
 * permission requests. The tests set a value through one call and read it back through another or
 * from the objects beneath. Permission tests put a small crypt handler into the document, which
 * reads the granted bits through a pointer, so a test can change the rights between two calls.
 * Preferences, tested last, belong to no document.
 */
#include <nimbrel/metadata.h>
#include <nimbrel/preferences.h>

#include "common/document_fixture.h"
#include "objects/write/writer.h"
#include "support/atoms.h"
#include "support/text/text.h"

namespace nimbrel::test {
namespace {

// Spaces and carriage returns are dropped, so a comparison does not depend on where the writer
// separates or breaks. Spaces inside strings go as well.
std::string written(QabObj object) {
    OutputSink out;
    writeObjectValue(out, object);
    std::string text(out.buffered());
    std::erase_if(text, [](char c) { return c == ' ' || c == '\r'; });
    return text;
}

TEST(Info, IsCutToTheBufferAndWrittenOnlyWhenItDiffers) {
    const TestDoc doc(onePage("", "", {"<</Title(Hello)/Count 3>>"}), "/Root 1 0 R/Info 5 0 R");
    char buffer[] = "........";
    // The terminator is written only if there is room: size 3 gives "Hel" and leaves the fourth
    // byte alone, size 6 gives "Hello" and a zero. /Count is no string and reads as empty.
    EXPECT_EQ(QDDocGetInfo(doc, "Title", buffer, 3), 3);
    EXPECT_STREQ(buffer, "Hel.....");
    EXPECT_EQ(QDDocGetInfo(doc, "Title", buffer, 6), 5);
    EXPECT_STREQ(buffer, "Hello");
    EXPECT_EQ(QDDocGetInfo(doc, "Count", buffer, 6), 0);
    EXPECT_STREQ(buffer, "");

    QDDocSetInfo(doc, "Title", "Hello", 5);
    EXPECT_FALSE(QabDocGetDirty(doc.objects()));
    // A null value is stored as the empty string, whatever length comes with it.
    QDDocSetInfo(doc, "Title", nullptr, 9);
    EXPECT_EQ(getString(doc.obj(5), atom::Title), "");
}

TEST(Info, IsNotReplacedWhenARepairFindsIt) {
    const std::string file = buildPdf(onePage("", "", {"<</Author(Ada)>>"}), "/Root 1 0 R/Info 5 0 R");
    const TestDoc damaged(withWrongRow(file, 5), Repair::Refused), repaired(withWrongRow(file, 5), Repair::Allowed);
    // Object 5 cannot be read through its wrong row. Taking it for absent would put a new
    // dictionary in its place and lose the author, so the calls raise until a repair is allowed.
    EXPECT_RAISES(error::NeedsRepair, QDDocSetInfo(damaged, "Title", "New", 3));
    EXPECT_RAISES(error::NeedsRepair, QDDocSetTrapped(damaged, atom::True));
    EXPECT_RAISES(error::NeedsRepair, QDDocSetNewRevisionLabel(damaged, "New", 3));
    QDDocSetInfo(repaired, "Title", "New", 3);
    EXPECT_EQ(QDDocGetInfo(repaired, "Author", nullptr, 0), 3);
}

std::string packetAfterSetting(QDDoc doc, const char* key) {
    QDDocSetInfo(doc, key, "Value", 5);
    return utf8Of(TextPtr(QDDocGetXAPMetadata(doc)).get());
}

TEST(Info, CustomKeysBecomeXmlNamesExceptInPdfA) {
    constexpr size_t absent = std::string::npos;
    // A character that XML does not allow at its place in a name becomes U+2182 and four hex
    // digits: the leading 1 is 0031 and the space 0020, while the later 2 and the hyphen stay.
    EXPECT_NE(packetAfterSetting(TestDoc(), "1st key-2").find("\u21820031st\u21820020key-2"), absent);
    const TestDoc archival(onePage("", "", {}, "", "/OutputIntents[<</S/GTS_PDFA1>>]"));
    EXPECT_EQ(packetAfterSetting(archival, "Custom").find("Custom"), absent);
    const std::string packet = packetAfterSetting(archival, "Keywords");
    EXPECT_NE(packet.find("dc:subject"), absent);
    EXPECT_NE(packet.find("pdf:Keywords"), absent);
}

TEST(Flags, FollowTheObjectsAndOnlyTheChangedFlagCleansThem) {
    const TestDoc doc;
    EXPECT_EQ(getInt(QDDocGetBookmarkRoot(doc), atom::Count), 0);
    EXPECT_EQ(QDDocGetFlags(doc), 0u);

    QDDocSetFullScreen(doc, true);
    QDDocClearFlags(doc, QDDocFlagDeleteOnClose);
    EXPECT_EQ(QDDocGetFlags(doc), uint32_t(QDDocFlagChanged | QDDocFlagModified));
    // Clearing this flag leaves the modified flag set, and the high bit set next is not kept.
    QDDocClearFlags(doc, QDDocFlagChanged);
    QDDocSetFlags(doc, 0x80000000);
    EXPECT_EQ(QDDocGetFlags(doc), uint32_t(QDDocFlagModified));
}

TEST(Catalog, ModesAreNamesAndUnknownNumbersAreHarmless) {
    const TestDoc doc(onePage("", "", {}, "", "/PageMode/UseOC/PageLayout/TwoPageLeft"));
    QDDocSetPageMode(doc, 5);
    EXPECT_EQ(QDDocGetPageMode(doc), QDPageModeUseOC);
    EXPECT_EQ(QDDocGetLayoutMode(doc), QDLayoutTwoPageLeft);
    // A number without a layout removes the key instead of writing some name for it.
    QDDocSetLayoutMode(doc, -1);
    EXPECT_FALSE(has(catalogOf(doc), "PageLayout"_atom));
}

TEST(Catalog, AttestationCountsEachObjectOnceEvenInLoops) {
    EXPECT_TRUE(isNull(QDDocGetLegalContentAttestation(TestDoc())));
    // Fonts A and B are both object 5, so one TrueType font is counted; C has no font file and is
    // the one not embedded. Form 6 lists itself in its resources, and bookmark 7 is its own child
    // and successor, so the walk must remember what it has seen. The link adds a URI action but is
    // not counted as an annotation; the ink is.
    const TestDoc doc(
        onePage("", "/Font<</A 5 0 R/B 5 0 R/C<<>>>>/XObject<</X 6 0 R>>",
                {"<</FontDescriptor<</FontFile2 4 0 R>>>>",
                 stream("/Subtype/Form/Ref<<>>/Resources<</XObject<</X 6 0 R>>/ExtGState<</G<</OP true>>>>>>", ""),
                 "<</First 7 0 R/Next 7 0 R/A<</S/Launch>>>>"},
                "/Annots[<</Subtype/Link/A<</S/URI>>>><</Subtype/Ink>>]", "/Outlines 7 0 R"));
    EXPECT_EQ(written(QDDocGetLegalContentAttestation(doc)),
              "<</LaunchActions1/URIActions1/TrueTypeFonts1/ExternalRefXobjects1/NonEmbeddedFonts1/DevDepGS_OP1/"
              "Annotations1>>");
}

TEST(Permissions, SignaturesDenyWhatWouldBreakThem) {
    const TestDoc plain, signedDoc(onePage("", "", {}, "", "/AcroForm<</SigFlags 3>>"));
    EXPECT_EQ(QDDocPermRequest(plain, 10, QDPermOpAll, nullptr), QDPermBadObject);
    EXPECT_EQ(QDDocPermRequest(plain, QDPermObjDoc, 23, nullptr), QDPermBadOperation);
    EXPECT_EQ(QDDocPermRequest(plain, QDPermObjDoc, QDPermOpModify, nullptr), QDPermGranted);
    EXPECT_EQ(QDDocPermRequest(signedDoc, QDPermObjDoc, QDPermOpModify, nullptr), QDPermDenied);
    EXPECT_EQ(QDDocPermRequest(signedDoc, QDPermObjDoc, QDPermOpCreate, nullptr), QDPermNotApplicable);
    EXPECT_EQ(QDDocPermRequest(signedDoc, QDPermObjForm, QDPermOpFillIn, nullptr), QDPermGranted);
}

/// Puts a document under a handler that grants the bits at `granted`.
void restrict(const TestDoc& doc, int revision, uint32_t* granted) {
    // Static, because the document keeps its address after the return. The variable behind granted
    // must live as long as requests are made.
    static const QDCryptHandler handler = {
        .size = sizeof handler,
        .authorize = [](QDDoc of, void*,
                        uint32_t) { return *static_cast<uint32_t*>(QDDocGetCryptHandlerClientData(of)); },
        .getSecurityInfo = [](QDDoc of,
                              uint32_t* bits) { *bits = *static_cast<uint32_t*>(QDDocGetCryptHandlerClientData(of)); }};
    doc.get()->security = {
        .handler = &handler, .clientData = granted, .encryptDict = doc.parse(formatted("<</R %d>>", revision))};
}

TEST(Permissions, BitsAreReadByTheRevision) {
    // The same bit means different things: printing includes high quality in revision 2 but not in
    // 3, and assembling permits rotation only in 3.
    const struct {
        int revision;
        uint32_t granted;
        int32_t object, operation, answer;
    } cases[] = {{2, QDPermPrint, QDPermObjDoc, QDPermOpPrintHigh, QDPermGranted},
                 {3, QDPermPrint, QDPermObjDoc, QDPermOpPrintHigh, QDPermDenied},
                 {2, QDPermAssemble, QDPermObjPage, QDPermOpRotate, QDPermDenied},
                 {3, QDPermAssemble, QDPermObjPage, QDPermOpRotate, QDPermGranted},
                 {3, QDPermEdit, QDPermObjForm, QDPermOpCreate, QDPermDenied},
                 {3, QDPermFillAndSign, QDPermObjSignature, QDPermOpFillIn, QDPermGranted},
                 {3, QDPermAll, QDPermObjAnnot, QDPermOpCopy, QDPermNotApplicable}};
    const TestDoc doc, signedDoc(onePage("", "", {}, "", "/AcroForm<</SigFlags 3>>"));
    // Each row is copied, so restrict has to be called anew with the address of this turn's bits.
    for (auto [revision, granted, object, operation, answer] : cases) {
        restrict(doc, revision, &granted);
        EXPECT_EQ(QDDocPermRequest(doc, object, operation, nullptr), answer) << object << " " << operation;
    }
    uint32_t granted = QDPermAll;
    restrict(signedDoc, 3, &granted);
    EXPECT_EQ(QDDocPermRequest(signedDoc, QDPermObjDoc, QDPermOpModify, nullptr), QDPermDenied);
    EXPECT_EQ(QDDocPermRequest(signedDoc, QDPermObjForm, QDPermOpFillIn, nullptr), QDPermGranted);
}

TEST(Permissions, PageEditsNeedTheirBitOrTheOneTimeAllowance) {
    const TestDoc doc(numberedPages(4));
    uint32_t granted = QDPermPrint;
    restrict(doc, 3, &granted);
    EXPECT_RAISES(error::NotPermitted, QDDocSetNewCryptHandler(doc, atom::Standard));
    QDDocSetFlags(doc, allowOnePageEdit);
    // The allowance does not cover moving, and the refused move does not use it up: the deletion
    // after it succeeds, and the next one fails.
    EXPECT_RAISES(error::NotPermitted, QDDocMovePage(doc, 2, 0));
    QDDocDeletePages(doc, 0, 0, nullptr, nullptr);
    EXPECT_RAISES(error::NotPermitted, QDDocDeletePages(doc, 0, 0, nullptr, nullptr));
    granted = QDPermAssemble;
    QDDocMovePage(doc, 2, 0);
}

TEST(Preferences, AreCutToTheirWidth) {
    const struct {
        uint16_t number;
        // The first value reads back as a signed -1, the second keeps its low 16 bits. Numbers 0
        // and 13 store nothing and read as 0.
        int64_t value, stored;
    } cases[] = {{QDPrefDrawLevel, 0xFFFFFFFF, -1}, {QDPrefUnused, 0x1FFFF, 0xFFFF}, {0, 5, 0}, {13, 5, 0}};
    for (const auto [number, value, stored] : cases) {
        const int64_t before = QDGetPreference(number);
        QDSetPreference(number, value);
        EXPECT_EQ(QDGetPreference(number), stored);
        // Puts the old value back, since a preference would otherwise last into later tests.
        QDSetPreference(number, before);
    }
}

}  // namespace
}  // namespace nimbrel::test
