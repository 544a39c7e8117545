/*
 * Checks that a document's XMP packet and its Info dictionary stay in step, whichever of them is
 * edited and whether through the metadata calls or the bare objects. The tests assemble packets
 * from small string helpers, put them in a one-page document as object 5 with the Info as object
 * 6, and read properties back from the live document or from a saved copy through pdfinfo. Refused
 * input must leave the packet as it was, and some tests also follow the notices and the changed
 * state.
 */
#include <nimbrel/metadata.h>
#include <nimbrel/save.h>

#include "common/document_fixture.h"
#include "common/notification_log.h"
#include "features/metadata/dates.h"
#include "features/metadata/document_xmp.h"
#include "features/metadata/schemas.h"
#include "support/ascii.h"
#include "support/text/text.h"

namespace nimbrel::test {
namespace {

TextPtr text(std::string_view utf8) { return makeText(fromUtf8(utf8)); }
// Takes ownership of a text that a call returned and frees it once its UTF-8 is copied.
std::string taken(QUText result) { return utf8Of(TextPtr(result).get()); }

std::string declared(XmlNamespace space) {
    return " xmlns:" + std::string(space.prefix) + "='" + std::string(space.uri) + "'";
}

// Declares just the one namespace. Properties with another prefix need its declaration passed in
// the attributes, or the packet is not valid.
std::string described(XmlNamespace space, const std::string& properties, const std::string& attributes = "") {
    return "<rdf:Description" + declared(space) + attributes + ">" + properties + "</rdf:Description>";
}

std::string rdfOf(const std::string& descriptions) {
    return "<rdf:RDF" + declared(schema::rdf) + ">" + descriptions + "</rdf:RDF>";
}

std::string packetOf(const std::string& descriptions) {
    return "<x:xmpmeta" + declared({token::xmpMetaNamespace, "x"}) + ">" + rdfOf(descriptions) + "</x:xmpmeta>";
}

/// A document with the data of a Metadata stream, and the entries of an Info dictionary.
class XmpDoc : public TestDoc {
public:
    // With no Info entries the trailer leaves out /Info, so object 6 is written but nothing refers
    // to it. objectsWith is static because it runs before the base class is built.
    explicit XmpDoc(const std::string& data, const std::string& info = "")
        : TestDoc(objectsWith(data, info), info.empty() ? "/Root 1 0 R" : "/Root 1 0 R/Info 6 0 R") {}

    std::string packet() const { return taken(QDDocGetXAPMetadata(*this)); }
    std::string property(XmlNamespace space, std::string_view name) const {
        return taken(QDDocGetXAPMetadataProperty(*this, text(space.uri).get(), text(name).get()));
    }
    void set(XmlNamespace space, std::string_view name, std::string_view value) const {
        QDDocSetXAPMetadataProperty(*this, text(space.uri).get(), text(space.prefix).get(), text(name).get(),
                                    text(value).get());
    }

    /// The Metadata stream of a saved copy, as another program reads it.
    std::string savedPacket() const {
        const TempFolder folder;
        const std::string path = folder.file("saved.pdf");
        QDDocSave(*this, QDSaveFull | QDSaveCopy, PathPtr(QUPathFromPlatformPath(path.c_str())).get(), nullptr, nullptr,
                  nullptr);
        // The output ends with a newline after the packet, so comparisons with the exact packet
        // have to add one.
        return run("pdfinfo -meta " + path).output;
    }

private:
    static Objects objectsWith(const std::string& data, const std::string& info) {
        Objects objects = onePage("", "", {stream("/Type/Metadata/Subtype/XML", data), "<<" + info + ">>"});
        objects[0] = "<</Type/Catalog/Pages 2 0 R/Metadata 5 0 R>>";
        return objects;
    }
};

bool isWellFormed(const std::string& xml) {
    const TempFolder folder;
    // Messages of xmllint are merged into the output, so even a warning beside a zero exit code
    // makes the comparison fail.
    return run("xmllint --noout " + folder.write("packet.xml", xml) + " 2>&1 && echo good").output == "good\n";
}

// A date needs at least its day; a missing time counts as midnight, and a missing zone or a sign
// without hours as Z. The prefix D: may be absent. Whatever cannot be converted, such as month 13
// or a stray letter at the end, gives an empty string.
TEST(Xmp, DatesConvert) {
    const std::pair<const char*, const char*> cases[] = {
        {"D:20240131235958", "2024-01-31T23:59:58Z"},
        {"20240131", "2024-01-31T00:00:00Z"},
        {"D:20240131235958Z00'00'", "2024-01-31T23:59:58Z"},
        {"D:20240131235958+05'30'", "2024-01-31T23:59:58+05:30"},
        {"D:20240131235958-05", "2024-01-31T23:59:58-05:00"},
        {"D:20240131235958+", "2024-01-31T23:59:58Z"},
        {"D:202401", ""},
        {"D:19000131", ""},
        {"D:20241301", ""},
        {"D:20240131x", ""},
    };
    for (const auto& [pdf, xmp] : cases) EXPECT_EQ(QabPDFDateToXMPDate(pdf), xmp) << pdf;
}

TEST(Xmp, InfoCannotBreakThePacketMadeFromIt) {
    // The document has an empty Metadata stream, so its properties come from the Info. The title
    // holds markup, a control character that is read back as a space, and the byte 351 octal,
    // which is é. The author holds U+FFFF, which XML does not allow.
    const XmpDoc doc("",
                     "/Title(a<b&\\007\\351)/Author<FEFFFFFF0041>/GTS_PDFXVersion(</x>)/ModDate(D:20240131<a>&\\377x)");
    EXPECT_TRUE(isWellFormed(doc.savedPacket()));
    EXPECT_EQ(doc.property(schema::dc, "title"), "a<b& é");
    EXPECT_EQ(doc.property(schema::pdfxid, "GTS_PDFXVersion"), "</x>");
    EXPECT_TRUE(claimsPdfX(doc));
}

TEST(Xmp, EveryWrapperIsRead) {
    const std::string rdf = rdfOf(described(schema::pdf, "", " pdf:Producer='own'"));
    // The packet is accepted as a bare rdf:RDF or inside xapmeta with an unusual prefix. The start
    // tag inside the leading comment must not be taken for the wrapper, and the text around the
    // packet is not returned.
    for (const std::string& packet : {rdf, "<m:xapmeta xmlns:m='m'><!--c--><?pi?>" + rdf + "</m:xapmeta >"}) {
        const XmpDoc doc("<?xpacket begin=''?><!-- <x:xmpmeta> -->" + packet + "  <?xpacket end='w'?>");
        EXPECT_EQ(doc.packet(), packet);
        EXPECT_EQ(doc.property(schema::pdf, "Producer"), "own");
    }
}

TEST(Xmp, PropertiesAreMatchedByNamespaceInAllDescriptions) {
    const XmlNamespace pdfua{"http://www.aiim.org/pdfua/ns/id/", "pdfuaid"};
    // Both namespaces have a property called part, and the first description declares both. A
    // match by local name alone would find 1 where 4 is expected. The revision is an attribute,
    // which counts like an element.
    const XmpDoc doc(packetOf(described(schema::pdfaid, "<pdfuaid:part>1</pdfuaid:part>", declared(pdfua)) +
                              described(schema::pdfaid, "<pdfaid:part>4</pdfaid:part>", " pdfaid:rev='2020'")));
    EXPECT_EQ(xmpOf(doc).standards().pdfaPart, 4);
    EXPECT_EQ(xmpOf(doc).standards().pdfaRevision, 2020);

    doc.set(schema::pdfaid, "part", "");
    doc.set(schema::pdfaid, "rev", "a&b\x01");
    // The packet already binds this namespace to pdfuaid, so that prefix is used instead of the
    // one given. The next call asks for the prefix rdf, which is taken, and its value must still
    // be found by namespace after saving.
    doc.set({pdfua.uri, "other"}, "amd", "x");
    doc.set({"urn:new", "rdf"}, "name", "y");
    const XmpDoc reread(doc.savedPacket());
    EXPECT_EQ(reread.property(schema::pdfaid, "part"), "");
    EXPECT_EQ(reread.property(pdfua, "part"), "1");
    EXPECT_EQ(reread.property(schema::pdfaid, "rev"), "a&b ");
    EXPECT_EQ(reread.property({"urn:new", ""}, "name"), "y");
    EXPECT_TRUE(contains(reread.packet(), "<pdfuaid:amd>x<"));

    const std::string before = doc.packet();
    // Neither a name with a space nor a prefix that begins with a digit can be written in XML, so
    // both are refused before the packet changes.
    EXPECT_RAISES(error::NotXmp, doc.set({"urn:another", "p"}, "no name", "v"));
    EXPECT_RAISES(error::NotXmp, doc.set({"urn:another", "1"}, "name", "v"));
    EXPECT_EQ(doc.packet(), before);
}

TEST(Xmp, ArraysGetTheirContainers) {
    const XmpDoc doc(
        packetOf(described(schema::dc, "<dc:subject>old</dc:subject><dc:rights>R</dc:rights>", " dc:title='short'")));
    EXPECT_TRUE(contains(doc.packet(), R"(<dc:rights><rdf:Alt><rdf:li xml:lang="x-default">R</rdf:li>)"));
    // A title is one text per language and is not split. Creators are split at semicolons: "a;
    // b;;c;" gives a, b, an empty item and c, with nothing after the last semicolon. In the
    // subject, character 5 separates the items, so "b;c" stays whole and is quoted when the
    // keywords are merged.
    doc.set(schema::dc, "title", "a; b");
    doc.set(schema::dc, "creator", "a; b;;c;");
    doc.set(schema::dc, "subject", "a\x05 b;c");
    const std::string packet = doc.packet();
    EXPECT_FALSE(contains(packet, "short"));
    EXPECT_TRUE(contains(packet, R"(<dc:title><rdf:Alt><rdf:li xml:lang="x-default">a; b</rdf:li></rdf:Alt>)"));
    EXPECT_TRUE(contains(packet, "<rdf:Seq><rdf:li>a</rdf:li><rdf:li>b</rdf:li><rdf:li/><rdf:li>c</rdf:li></rdf:Seq>"));
    EXPECT_TRUE(contains(packet, "<rdf:Bag><rdf:li>a</rdf:li><rdf:li>b;c</rdf:li></rdf:Bag>"));
    EXPECT_EQ(taken(QDDocGetMergedXAPKeywords(doc)), "a; \"b;c\"");

    const XmpDoc whole("", "/Keywords(a; b)");
    // With this flag the keywords become a single item, semicolon included.
    QDDocSetFlags(whole, QDDocFlagWholeXMPItems);
    QDDocMergeXAPKeywords(whole);
    EXPECT_TRUE(contains(whole.packet(), "<rdf:Bag><rdf:li>a; b</rdf:li></rdf:Bag>"));
}

// The Info's own key appears in the packet only when its date is later. In the third case
// 12:00+01:00 is 11:00Z, half a second before the packet. In the fourth, 13:00+02:00 is 11:00Z,
// before the Info's 12:00Z. The fifth Info date has no zone and does not win, though as UTC it
// would. A packet date without a time is not overruled either.
TEST(Xmp, ALaterInfoHoldsOverThePacket) {
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"2024-01-30T12:00:00Z", "D:20240131120000Z", "info"},
        {"2024-01-31T12:00:00Z", "D:20240131120000Z", ""},
        {"2024-01-31T11:00:00.5Z", "D:20240131120000+01'00'", ""},
        {"2024-01-31T13:00:00+02:00", "D:20240131120000Z", "info"},
        {"2024-01-31T13:00:00+02:00", "D:20240131120000", ""},
        {"2024-01-30", "D:20240131120000Z", ""},
    };
    for (const auto& [xmpDate, infoDate, expected] : cases) {
        const XmpDoc doc(packetOf(described(schema::xmp, formatted("<xmp:ModifyDate>%s</xmp:ModifyDate>", xmpDate))),
                         formatted("/My#20Key(info)/ModDate(%s)", infoDate));
        // A space cannot stand in an XML name, so it is written as U+2182 followed by its four
        // hexadecimal digits, 0020.
        EXPECT_EQ(doc.property(schema::pdfx, "My\u21820020Key"), expected) << xmpDate << ' ' << infoDate;
        EXPECT_EQ(QDDocGetFlags(doc) & QDDocFlagChanged, 0u);
    }
}

TEST(Xmp, FollowsWhatAHostChangesThroughObjects) {
    const XmpDoc doc(packetOf(described(schema::dc, "", " dc:source='old'")), "/Title(Old)");
    doc.set(schema::dc, "source", "edited");
    QabDictPut(doc.obj(6), atom::Title, makeString(doc.objects(), "New"));
    EXPECT_EQ(doc.property(schema::dc, "title"), "New");
    EXPECT_EQ(doc.property(schema::dc, "source"), "edited") << "only the title is another";
    QabDictRemove(doc.obj(6), atom::Title);
    EXPECT_EQ(doc.property(schema::dc, "title"), "");

    const std::string packet = packetOf(described(schema::pdfaid, "<pdfaid:part>4</pdfaid:part>"));
    QabDictPut(catalogOf(doc), atom::Metadata, makeStream(doc.objects(), asBytes(packet)));
    EXPECT_EQ(xmpOf(doc).standards().pdfaPart, 4);
    // With the stream removed, a save must not bring back the edit made earlier in the old packet.
    QabDictRemove(catalogOf(doc), atom::Metadata);
    EXPECT_FALSE(contains(doc.savedPacket(), "edited"));
}

TEST(Xmp, ALargePacketSurvivesANewTitle) {
    // The first item contains a semicolon and there are two languages, so rewriting it as a single
    // text or as a list would break the exact comparison below.
    const std::string rights = R"(<dc:rights><rdf:Alt><rdf:li xml:lang="en">a; b</rdf:li>)"
                               R"(<rdf:li xml:lang="de">ä</rdf:li></rdf:Alt></dc:rights>)";
    const std::string identity = "<pdfaid:part>2</pdfaid:part><pdfaid:conformance>B</pdfaid:conformance>";
    std::string custom;
    for (int i = 0; custom.size() < 200'000; ++i) custom += formatted("<my:p%d>value</my:p%d>\n", i, i);
    const XmpDoc doc(packetOf(described({"urn:my", "my"}, custom) + described(schema::dc, rights) +
                              described(schema::pdfaid, identity)));

    QDDocSetInfo(doc, "Title", "New", 3);
    const std::string saved = doc.savedPacket();
    EXPECT_TRUE(isWellFormed(saved));
    for (const std::string& part : {custom, rights, identity, std::string(">New<"), std::string("<xmp:MetadataDate>")})
        EXPECT_TRUE(contains(saved, part)) << part.substr(0, 40);
}

TEST(Xmp, AnUnreadablePacketIsKeptUntilTheHostSetsMetadata) {
    // The byte E9 on its own is not valid UTF-8, so the packet cannot be parsed. Reading then
    // falls back to the Info, and a save keeps the packet byte for byte until the host sets a
    // property or an Info entry. The new packet is then made from the Info.
    const std::string broken = packetOf(described(schema::pdf, "<pdf:Producer>\xE9</pdf:Producer>"));
    const XmpDoc doc(broken, "/Producer(info)/Title(Old)");
    EXPECT_EQ(doc.property(schema::pdf, "Producer"), "info");
    EXPECT_EQ(doc.savedPacket(), broken + "\n");

    const XmpDoc withoutInfo(broken);
    EXPECT_EQ(QDDocGetInfo(withoutInfo, "Title", nullptr, 0), 0);
    EXPECT_TRUE(isDict(QabDocGetInfoDict(withoutInfo.objects()))) << "which makes one";
    EXPECT_EQ(withoutInfo.savedPacket(), broken + "\n");

    const XmpDoc changed(broken, "/Producer(info)/Title(Old)");
    changed.set(schema::pdf, "Producer", "host");
    EXPECT_EQ(XmpDoc(changed.savedPacket()).property(schema::dc, "title"), "Old");

    QDDocSetInfo(doc, "Title", nullptr, 0);
    const XmpDoc saved(doc.savedPacket());
    EXPECT_EQ(saved.property(schema::pdf, "Producer"), "info");
    EXPECT_EQ(saved.property(schema::dc, "title"), "");
}

TEST(Xmp, PdfaPacketsLoseAndUpdateEntriesOfTheHostButGetNone) {
    const XmpDoc doc(packetOf(described(schema::pdfx, "<pdfx:Company>A</pdfx:Company><pdfx:Client>B</pdfx:Client>")),
                     "/Company(A)/Client(B)");
    // The output intent marks the document as PDF/A. From then on Info edits may remove or update
    // an entry the packet has, but Manager, which it lacks, is not added.
    QabDictPut(catalogOf(doc), "OutputIntents"_atom, doc.parse("[<</S/GTS_PDFA1>>]"));
    QDDocSetInfo(doc, "Company", nullptr, 0);
    QDDocSetInfo(doc, "Client", "C", 1);
    QDDocSetInfo(doc, "Manager", "D", 1);
    const std::string packet = doc.packet();
    EXPECT_FALSE(contains(packet, "Company"));
    EXPECT_TRUE(contains(packet, ">C<"));
    EXPECT_FALSE(contains(packet, "Manager"));
}

// The cases cover an empty text, external and nested entities, an outside DTD, 100,000 distinct
// attributes and elements nested 100,000 deep. Each must end in the same error, with the packet
// and the changed flag left alone.
TEST(Xmp, HostileTextsAreRefused) {
    std::string attributes, nested;
    for (int i = 0; i < 100'000; ++i) attributes += formatted(" a%d=''", i);
    for (int i = 0; i < 100'000; ++i) nested += "<a>";
    const XmpDoc doc("");
    const std::string before = doc.packet();
    const std::string cases[] = {
        "",
        "<!DOCTYPE a [<!ENTITY e SYSTEM 'file:///etc/hostname'>]><a>&e;</a>",
        "<!DOCTYPE a [<!ENTITY e 'ee'><!ENTITY f '&e;&e;&e;'>]><a>&f;</a>",
        "<!DOCTYPE a SYSTEM 'http://127.0.0.1:1/a.dtd'><a/>",
        "<a" + attributes + "/>",
        nested,
    };
    for (const std::string& hostile : cases)
        EXPECT_RAISES(error::NotXmp, QDDocSetXAPMetadata(doc, text(hostile).get())) << hostile.substr(0, 40);
    EXPECT_EQ(doc.packet(), before);
    EXPECT_EQ(QDDocGetFlags(doc) & QDDocFlagChanged, 0u);
}

TEST(Xmp, OnlyAChangeThatSucceedsIsAnnouncedAndMakesTheDocumentDirty) {
    const XmpDoc doc(packetOf(""));
    NotificationLog log;
    WATCH(log, PDDocXAPMetadataDidChange);
    EXPECT_RAISES(error::NotXmp, QDDocSetXAPMetadata(doc, text("<open>").get()));
    EXPECT_EQ(log.take(), "");
    EXPECT_FALSE(QabDocGetDirty(QDDocGetQabDoc(doc)));

    // A lambda without captures can still reach a static variable, and the plus sign turns it into
    // the function pointer that the cast needs. Reading the title inside the listener shows that
    // the new value is in place when the notice goes out.
    static char title;
    const auto listener =
        reinterpret_cast<QUProc>(+[](QDDoc of, QUText, void*) { QDDocGetInfo(of, "Title", &title, 1); });
    __QVAppRegisterNotification(QUNotifyPDDocXAPMetadataDidChange, nullptr, listener, nullptr);
    QDDocSetInfo(doc, "Title", "T", 1);
    __QVAppUnregisterNotification(QUNotifyPDDocXAPMetadataDidChange, nullptr, listener, nullptr);
    EXPECT_EQ(title, 'T') << "when it is announced";
    EXPECT_EQ(log.take(), "PDDocXAPMetadataDidChange");
    EXPECT_TRUE(QabDocGetDirty(QDDocGetQabDoc(doc)));

    // Here the Info is a direct dictionary in the trailer, with no object of its own to mark as
    // changed, yet the document must become dirty.
    const TestDoc directInfo(onePage(""), "/Root 1 0 R/Info<</Title(Old)>>");
    QDDocSetInfo(directInfo, "Title", "T", 1);
    EXPECT_TRUE(QabDocGetDirty(QDDocGetQabDoc(directInfo)));
}

TEST(Xmp, AHostsPacketIsWrapped) {
    const XmpDoc doc(packetOf(""));
    // An XML declaration may stand only at the very start of a text, so it has to go before the
    // xpacket header is put in front. The text set on the page just before is not XML and is not
    // stored.
    const std::string packet = "<?xml version='1.0'?>" + packetOf(described(schema::pdf, "", " pdf:Producer='host'"));
    QabDictSetXAPMetadata(doc.obj(3), text("not XML").get());
    EXPECT_FALSE(has(doc.obj(3), atom::Metadata));

    QabDictSetXAPMetadata(catalogOf(doc), text(packet).get());
    QUText stored = nullptr;
    ASSERT_TRUE(QabDictGetXAPMetadata(catalogOf(doc), &stored));
    const std::string wrapped = taken(stored);
    EXPECT_TRUE(isWellFormed(wrapped));
    EXPECT_TRUE(wrapped.ends_with("<?xpacket end=\"r\"?>"));
    EXPECT_TRUE(contains(doc.savedPacket(), "pdf:Producer=\"host\""));
}

}  // namespace
}  // namespace nimbrel::test
