/*
 * Builds PDF files as text, opens them through the library and checks how their cross-reference
 * data is read, repaired, saved and listed by revision. Most inputs start from buildPdf or
 * FileBuilder and are then changed with replaced, so a wrong offset or row sits at a known place.
 * The qpdf program serves as the outside judge of reading and saving. A damaged file is usually
 * opened twice, without and with Repair::Allowed, since an error is expected from the first and
 * the lost object from the second.
 */
#include <random>

#include "ciphers/md5.h"
#include "common/small_bounds.h"
#include "objects/copy.h"
#include "objects/object_text.h"
#include "objects/read/remote.h"

namespace nimbrel::test {
namespace {

// The header must end each number with one space, because the spaces are counted to get N. "5 0 8
// 5 " has four spaces and eight bytes, which gives N 2 and First 8. A length is pasted in as it
// stands, so it may be a reference such as "3 0 R".
std::string objectStream(const std::string& header, const std::string& members, const std::string& length = "") {
    const std::string entries =
        formatted("/Type/ObjStm/N %zu/First %zu", std::ranges::count(header, ' ') / 2, header.size());
    if (length.empty()) return stream(entries, header + members);
    return "<<" + entries + "/Length " + length + ">>stream\n" + header + members + "\nendstream";
}

/// A file as qpdf rewrites it with those options.
std::string rewritten(const std::string& contents, const std::string& options) {
    // The input needs to exist only while qpdf runs, since the result comes back through standard
    // output. A static ID gives the same bytes on every run, which the seeded mutations further
    // down depend on.
    const TestFile file(contents);
    return run("qpdf --static-id " + options + " " + file.path() + " -").output;
}

// Objects 3, 5 and 7 are the pages, each followed by its content stream, hence 4 + 2 * page for
// the reference. The escaped string and the name with #20 check that such spellings survive a
// round trip.
std::string threePages() {
    Objects objects = {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[3 0 R 5 0 R 7 0 R]/Count 3>>"};
    for (int page = 0; page < 3; ++page) {
        objects.push_back(
            formatted("<</Type/Page/Parent 2 0 R/MediaBox[0 0 9.5 9]/Resources<<>>/Contents %d 0 R"
                      "/Note(a\\(\\377\\r)/Odd#20Name true>>",
                      4 + 2 * page));
        objects.push_back(stream("", formatted("%d w", page)));
    }
    return buildPdf(objects);
}

/// What qpdf makes of every object of a file.
std::string objectsAsJson(const std::string& path) {
    const std::string json = run("qpdf --json --json-key=qpdf --json-stream-data=inline " + path).output;
    // The cut ends before the trailer, so only the objects are compared and a save may change the
    // trailer. Without an "obj: key, substr throws and the test fails.
    const size_t first = json.find("\"obj:");
    return json.substr(first, json.find("\"trailer\"") - first);
}

TEST(Xref, EveryFormReadsAsQpdfReadsIt) {
    for (const char* options :
         {"", "--object-streams=generate", "--linearize", "--linearize --object-streams=generate"}) {
        const std::string contents = rewritten(threePages(), options);
        const OpenedPdf pdf(contents);
        EXPECT_EQ(QabDocIsLinearized(pdf.doc()), std::string_view(options).starts_with("--lin"));
        // Taken before the save, because the save is expected to rewrite this same file and qpdf
        // then reads it again.
        const std::string expected = objectsAsJson(pdf.file().path());
        QabDocSaveToFile(pdf.doc(), nullptr, 0, nullptr);
        EXPECT_EQ(objectsAsJson(pdf.file().path()), expected) << options;
        EXPECT_EQ(run("qpdf --check " + pdf.file().path()).status, 0) << options;
    }
}

TEST(Xref, HeaderGivesOffsetAndVersion) {
    // The offsets in the table count from the %PDF header, not from the 500 bytes of padding
    // before it. With 1100 bytes of padding the header is no longer found.
    const OpenedPdf shifted(std::string(500, 'j') + buildPdf({"(found)"}, "/Root 1 0 R", "1.4"));
    EXPECT_EQ(asString(shifted.obj(1)), "found");
    EXPECT_EQ(QabDocGetFlags(shifted.doc()), docFlag::OldVersion);
    EXPECT_EQ(QabDocGetFlags(OpenedPdf(buildPdf({"1"}, "/Root 1 0 R", "2.0")).doc()), docFlag::NewMajorVersion);
    EXPECT_RAISES(error::NoHeader, OpenedPdf(std::string(1100, 'j') + buildPdf({"1"})));

    const TestPdf later({"<</Version/1.8>>"});
    QabDocApplyCatalogVersion(later.doc());
    EXPECT_EQ(QabDocGetVersion(later.doc()), (PdfVersion{1, 8}));
}

TEST(Xref, NewerSectionsWinAcrossBothForms) {
    // The first section defines objects 3 to 6 as a1 to d1. The stream section replaces 3, frees 4
    // and moves 5 into container 7 beside the new object 8. The last table replaces 3 again, frees
    // 6 and gives number 10, used by the stream section itself, to another object. Each object
    // must come from the newest section that has a row for it.
    FileBuilder file(buildPdf(withCatalog({"(a1)", "(b1)", "(c1)", "(d1)"})));
    file.xrefStream(
        10, {file.add(3, "(a2)"), {4}, file.add(7, objectStream("5 0 8 5 ", "(c2) (e2)")), {5, 2, 7}, {8, 2, 7}});
    file.table({file.add(3, "(a3)"), {6}, file.add(10, "(reused)")});
    const OpenedPdf pdf(file.text);
    const std::pair<uint32_t, const char*> expected[] = {{3, "(a3)"}, {4, "null"}, {5, "(c2)"},
                                                         {6, "null"}, {8, "(e2)"}, {10, "(reused)"}};
    for (const auto& [number, text] : expected) EXPECT_EQ(textOf(pdf.obj(number)), text);
    EXPECT_EQ(QabObjGetGeneration(pdf.obj(8)), 0);
}

TEST(Xref, TheStreamOfAHybridFileFillsWhatItsTableLeavesFree) {
    FileBuilder file;
    const auto root = file.add(1, "<<>>");
    const auto plain = file.add(2, "(table)");
    // Object 2 is defined twice, plainly and in this container. Object 3 exists only here, at
    // offset 9, just past "(stream) ".
    const auto container = file.add(5, objectStream("2 0 3 9 ", "(stream) (hidden)"));
    const size_t hidden = file.addXrefStream(6, {{1}, {2, 2, 5}, {3, 2, 5}});
    file.table({root, plain, {3}, container}, formatted("/XRefStm %zu", hidden));
    for (const std::string& bytes : {file.text, withoutStartxref(file.text)}) {
        const OpenedPdf pdf(bytes, Repair::Allowed);
        // The table wins over the stream for object 2 as long as both are read in the normal way.
        // After a repair the copy in the container is expected instead, and the container does
        // stand later in the file.
        EXPECT_EQ(asString(pdf.obj(2)), bytes == file.text ? "table" : "stream");
        EXPECT_EQ(asString(pdf.obj(3)), "hidden");
    }
}

TEST(Xref, MisnumberedFirstRowsAreMendedOnlyInTheFirstSection) {
    const std::string file = buildPdf({"(one)", "(two)"});
    // Starting at 1 instead of 0 moves each row up by one: the free head row becomes object 1 and
    // "(two)" object 3. The reader has to shift the rows back, whether or not Size was raised to
    // match.
    EXPECT_EQ(asString(OpenedPdf(replaced(file, "xref\n0 3", "xref\n1 3")).obj(2)), "two");
    EXPECT_EQ(asString(OpenedPdf(replaced(replaced(file, "xref\n0 3", "xref\n1 3"), "Size 3", "Size 4")).obj(2)),
              "two");

    // The first two variants still carry a head row, though not the usual free one with generation
    // 65535, and need the shift. The third has no head row, so its numbers are right already and a
    // shift would lose object 1.
    const std::string unusualHead = replaced(replaced(file, "xref\n0 3", "xref\n1 3"), "65535 f", "00000 f");
    const std::string withoutHead =
        replaced(replaced(file, "xref\n0 3\n0000000000 65535 f \n", "xref\n1 2\n"), "Size 3", "Size 2");
    const std::string headInUse = replaced(unusualHead, "0000000000 00000 f", "0000000001 00000 n");
    for (const std::string& each : {unusualHead, headInUse, withoutHead}) {
        // With an update on top, the odd table is reached through Prev instead of startxref and
        // must be read the same way.
        FileBuilder updated(each);
        updated.table({updated.add(2, "(new)")});
        EXPECT_EQ(asString(OpenedPdf(each).obj(1)), "one");
        EXPECT_EQ(asString(OpenedPdf(updated.text).obj(1)), "one");
    }

    // Here the odd numbering stands in a newer section, where it is taken literally: object 1 is
    // freed and object 2 is new. A shift would turn the new object into number 1.
    FileBuilder update(file);
    const size_t offset = update.add(2, "(new)").second;
    update.text += formatted(
        "xref\n1 2\n0000000000 65535 f \n%010zu 00000 n \ntrailer<</Size 3/Root 2 0 R/Prev %zu>>"
        "startxref %zu",
        offset, update.newest, update.text.size());
    const OpenedPdf pdf(update.text);
    EXPECT_TRUE(isNull(pdf.obj(1)));
    EXPECT_EQ(asString(pdf.obj(2)), "new");
}

TEST(Xref, LoopsEnd) {
    FileBuilder file;
    // Container 2 takes its length from object 3, which lies inside container 2. The length 15 is
    // true: 8 bytes of header and 7 of members. Object 5 claims to lie in itself, and object 6 in
    // object 4, which is a string.
    const std::vector<FileBuilder::Row> rows = {
        file.add(1, "<<>>"), file.add(2, objectStream("3 0 4 3 ", "15 (in)", "3 0 R")),
        {3, 2, 2},           {4, 2, 2},
        {5, 2, 5},           {6, 2, 4}};
    // The size is taken before the section is appended, so Prev leads back to this very section.
    file.xrefStream(9, rows, formatted("/Prev %zu", file.text.size()));
    // Each document is fresh and enters the loop at another object, as the answer must not depend
    // on which one is asked for first.
    for (const uint32_t first : {2, 3, 4}) {
        const OpenedPdf pdf(file.text);
        EXPECT_FALSE(isNull(pdf.obj(first)));
        EXPECT_EQ(asString(pdf.obj(4)), "in") << first;
        EXPECT_TRUE(isNull(pdf.obj(5)) && isNull(pdf.obj(6)));
    }
}

TEST(Xref, SectionsThatContainEachOtherCountAsDamage) {
    constexpr size_t sections = 200;
    // The padded offset keeps each opening 40 bytes long, so the positions can be computed
    // beforehand: 9, 49, 89 and so on.
    const auto opening = [](size_t previous) { return formatted("xref trailer<</Root 1 0 R/Prev %06zu/A(", previous); };
    std::string file = "%PDF-1.4\n";
    const size_t newest = file.size(), step = opening(0).size();
    // Each trailer leaves its string A open, and the next section lies inside that string. Reading
    // one trailer to its end thus means passing over all later ones, and the total work grows with
    // the square of the count.
    for (size_t i = 1; i <= sections; ++i) file += opening(i < sections ? newest + i * step : 0);
    for (size_t i = 1; i <= sections; ++i) file += ")>>";
    EXPECT_RAISES(error::NeedsRepair, OpenedPdf(file + formatted("startxref\n%zu\n%%%%EOF\n", newest)));
}

TEST(Xref, DamageRaisesUnlessItMayBeRepaired) {
    const std::string good = buildPdf(withCatalog({"(found)"}));
    // The added section brings the rows to five, and the loop takes one space from each. Rows are
    // then 19 bytes long instead of the 20 that the format prescribes.
    std::string shortRows = replaced(good, "trailer", "100 1\n0000000000 00000 f \ntrailer");
    for (int row = 0; row < 5; ++row) shortRows = replaced(shortRows, " \n", "\n");
    // In order: no startxref, a letter before its number, a digit that sends it far past the end,
    // more rows than the file can hold, a Prev into the header, and the short rows.
    const std::pair<std::string, QUErrorCode> cases[] = {
        {withoutStartxref(good), error::NeedsRepair},
        {replaced(good, "startxref\n", "startxref\nx"), error::ExpectedNumber},
        {replaced(good, "startxref\n", "startxref\n9"), error::NeedsRepair},
        {replaced(good, "0 4\n", "0 4000000\n"), error::NeedsRepair},
        {replaced(good, "/Root", "/Prev 3/Root"), error::NeedsRepair},
        {shortRows, error::NeedsRepair},
    };
    for (const auto& [file, code] : cases) {
        EXPECT_RAISES(code, OpenedPdf{file});
        const OpenedPdf pdf(file, Repair::Allowed);
        EXPECT_EQ(asString(pdf.obj(3)), "found");
        EXPECT_EQ(QabDocGetFlags(pdf.doc()), docFlag::Repaired);
    }
}

TEST(Repair, OffsetsThatLeadAstrayAreNoticedAtTheCatalog) {
    // Only the catalog's row is changed, so the table itself still parses and the mistake shows
    // only when the catalog is fetched.
    const TestFile file(replaced(buildPdf(withCatalog()), "0000000009", "0000000055"));
    const ObjectsPtr doc(QabDocOpenFromFile({sizeof(QabDocOpenParams), 1, nullptr, file.pathName()}, nullptr));
    EXPECT_TRUE(has(QabDocGetRoot(doc.get()), atom::Pages));
}

TEST(Repair, FindsWhatAWrongRowHides) {
    const std::string good = buildPdf(withCatalog({"(found)"}));
    // Inside a number, and at what looks like a hexadecimal string.
    for (const size_t wrong : {size_t(15), good.find("<<") + 1}) {
        const std::string bad =
            replaced(good, formatted("%010zu", good.find("3 0 obj")), formatted("%010zu", wrong).c_str());
        const OpenedPdf mended(bad, Repair::Allowed);
        EXPECT_EQ(asString(mended.obj(3)), "found");
        QabDocSaveToFile(mended.doc(), nullptr, 0, nullptr);
        // Opened without permission to repair, which proves that the save wrote a sound table.
        EXPECT_EQ(asString(OpenedPdf(readFile(mended.file().path())).obj(3)), "found");

        const OpenedPdf refused(bad);
        // Reading gives null without an error, but saving must refuse, since it would make the
        // loss permanent.
        EXPECT_TRUE(isNull(refused.obj(3)));
        EXPECT_RAISES(error::NeedsRepair, QabDocSaveToFile(refused.doc(), nullptr, 0, nullptr));
    }
}

TEST(Repair, NoFullSaveDropsWhatCannotBeRead) {
    const std::string tooDeep = std::string(600, '[') + std::string(600, ']');
    const auto fileWithMember4In = [](const std::string& container) {
        FileBuilder file;
        const auto catalog = file.add(1, "<</Type/Catalog/Pages 2 0 R>>"), pages = file.add(2, "<</Kids[]/Count 0>>");
        file.xrefStream(5, {catalog, pages, file.add(3, container), {4, 2, 3}});
        return file.text;
    };
    // Four objects that exist but cannot be read: nested too deeply, a stray brace, in a container
    // that does not decompress, and a member whose offset 7 is the very end of "(first)". The save
    // has to fail and leave the file's bytes as they were.
    for (const std::string& file : {buildPdf(withCatalog({tooDeep})), buildPdf(withCatalog({"}"})),
                                    fileWithMember4In(stream("/Type/ObjStm/N 1/First 4/Filter/FlateDecode", "junk")),
                                    fileWithMember4In(objectStream("6 0 4 7 ", "(first)"))}) {
        const OpenedPdf pdf(file);
        EXPECT_RAISES(error::NeedsRepair, QabDocSaveToFile(pdf.doc(), nullptr, 0, nullptr));
        EXPECT_EQ(readFile(pdf.file().path()), file);
    }
    // Permission to repair does not help when the data itself is junk, so the save still refuses.
    const OpenedPdf forRepair(fileWithMember4In(stream("/Type/ObjStm/N 1/First 4/Filter/FlateDecode", "junk")),
                              Repair::Allowed);
    EXPECT_RAISES(error::NeedsRepair, QabDocSaveToFile(forRepair.doc(), nullptr, 0, nullptr));
    // This container reads well and simply does not list object 4. That makes 4 null, not lost,
    // and the save goes through.
    const OpenedPdf pdf(fileWithMember4In(objectStream("6 0 ", "(sound)")));
    QabDocSaveToFile(pdf.doc(), nullptr, 0, nullptr);
    EXPECT_TRUE(isNull(pdf.obj(4)));
}

TEST(Repair, ReadsADamagedTrailerAsFarAsItGoes) {
    const std::string good = withoutStartxref(buildPdf(withCatalog({"(found)"})));
    // Root stands before each kind of damage, so it must be found even if the rest of the
    // dictionary is unreadable or never closed.
    for (const char* damage : {"/ID[<12><34>]/X}>>", "/X(unclosed>>", "/X>>", "/X<zz>>>", "", "/X[<</Y 1"}) {
        const OpenedPdf pdf(replaced(good, "1 0 R>>\n", "1 0 R" + std::string(damage) + "\n"), Repair::Allowed);
        EXPECT_EQ(QabObjGetID(QabDocGetRoot(pdf.doc())), 1u) << damage;
    }
}

TEST(Repair, TakesTheLastDefinitionAndTheLastUsableTrailer) {
    std::string file =
        "%PDF-1.4\n1 0 obj<</Pages 20 0 R>>endobj 7 0 obj(old)endobj trailer\t<</Root 1 0 R/Info 9 0 R>>";
    for (int number = 20; number < 40; ++number) file += formatted("\t%d 0 obj<<>>endobj", number);
    // Objects follow each other without a line break, and the later object 7 wins. Of the later
    // trailers, one names a string as root, one a missing object and one is malformed, so Root and
    // Info come from the first.
    file += "\n9 0 obj<<>>endobj7 0 obj(new)endobj trailer<</Root 7 0 R>> trailer<</Root 99 0 R>> trailer<</A>>";
    const OpenedPdf pdf(file, Repair::Allowed);
    EXPECT_EQ(asString(pdf.obj(7)), "new");
    EXPECT_TRUE(isDict(pdf.obj(39)));
    EXPECT_EQ(QabObjGetID(QabDocGetRoot(pdf.doc())), 1u);
    EXPECT_EQ(QabObjGetID(QabDocGetInfoDict(pdf.doc())), 9u);
}

TEST(Repair, GivesUp) {
    std::string unclosed, repeated;
    for (int i = 1; i <= 17; ++i) unclosed += formatted("%d 0 obj\n", i);
    for (int i = 0; i < 33; ++i) repeated += "1 0 obj 1 endobj\n";
    // None of these bodies comes with a usable root, as the trailer is empty; the last check below
    // has no trailer at all.
    for (const std::string& body : {unclosed, repeated, std::string(), std::string("16777001 0 obj endobj ")})
        EXPECT_RAISES(error::RepairFailed, OpenedPdf("%PDF-1.4\n" + body + "trailer<<>>", Repair::Allowed));
    EXPECT_RAISES(error::RepairFailed, OpenedPdf("%PDF-1.4\n1 0 obj<<>>endobj", Repair::Allowed));
}

TEST(Repair, MutatedFilesEndQuietly) {
    // The standard fixes the output of this generator for a given seed, so a failing round can be
    // repeated.
    std::mt19937 random(1);
    const TestFile output("");
    for (const char* options : {"--compress-streams=n", "--compress-streams=n --object-streams=generate"}) {
        const std::string original = rewritten(threePages(), options);
        for (int round = 0; round < 300; ++round) {
            std::string bytes = original;
            // Bytes are drawn from the original itself, so edits tend to yield digits, brackets
            // and letters that still look like PDF. The size never changes.
            for (int edits = 0; edits < 4; ++edits) bytes[random() % bytes.size()] = original[random() % bytes.size()];
            // Any error code except OutOfMemory will do; the point is that opening, marking and
            // saving come to an end.
            const QUErrorCode code = attempt([&] {
                const FilePtr file = openFile(nullptr, output.pathName(), fileMode::UpdateNew);
                const OpenedPdf pdf(bytes, Repair::Allowed);
                QabDocMarkReachable(pdf.doc());
                QabDocSaveToFile(pdf.doc(), file.get(), 0, nullptr);
            });
            EXPECT_NE(code, error::OutOfMemory);
        }
    }
}

TEST(Revisions, AreListedNewestFirstWithTheirLabels) {
    const auto info = [](const std::string& date, const std::string& labelledDate) {
        // A label starts with the MD5 digest of the date it belongs to, and 6869 is "hi" in
        // hexadecimal. If the digest is not that of ModDate, the label is expected to be left out.
        std::string digest(32, ' ');
        MD5HexDigest(labelledDate.data(), labelledDate.size(), digest.data());
        return "<</ModDate(" + date + ")/RevInfo<</Label<" + digest + "6869>>>>>";
    };
    FileBuilder file(buildPdf(withCatalog({info("D:1", "D:1")}), "/Root 1 0 R/Info 3 0 R"));
    std::string expected = formatted("%zu D:1 hi;", file.text.size() - 1);
    // Info is named again but object 3 is not rewritten, so this revision has neither date nor
    // label of its own.
    file.table({file.add(4, "0")}, "/Info 3 0 R");
    expected.insert(0, formatted("%zu - ;", file.text.size() - 1));
    file.xrefStream(9, {file.add(5, objectStream("3 0 ", info("D:3", "D:1"))), {3, 2, 5}}, "/Info 3 0 R");
    expected.insert(0, formatted("%zu D:3 ;", file.text.size() - 1));

    const OpenedPdf pdf(file.text);
    std::string seen;
    const auto note = [](QabDoc, const QabRevision* revision) -> QUBool {
        *static_cast<std::string*>(revision->clientData) +=
            formatted("%u %s %.*s;", revision->endOffset, revision->modDate ? revision->modDate : "-",
                      revision->labelLength, revision->label ? revision->label : "");
        return true;
    };
    EXPECT_TRUE(QabDocEnumRevision(pdf.doc(), note, &seen));
    EXPECT_EQ(seen, expected);

    int ends = 0;
    // The running total is never zero here, so it also serves as the true result.
    const auto count = [](QabDoc, uint32_t, void* total) -> QUBool { return ++*static_cast<int*>(total); };
    EXPECT_TRUE(QabDocEnumEOFs(OpenedPdf(rewritten(threePages(), "--linearize")).doc(), count, &ends));
    EXPECT_EQ(ends, 1);
}

/// The marker is then searched for from every section to the end of the file.
TEST(Revisions, AreGivenUpWhenNoneHasAnEndOfItsOwn) {
    std::string text = threePages();
    // The search from the end finds the table and not startxref, whose number does not begin with
    // 0.
    size_t newest = text.rfind("xref\n0");
    for (int i = 0; i < 3000; ++i) {
        const size_t previous = std::exchange(newest, text.size());
        text += formatted("xref\n0 0\ntrailer<</Size 1/Root 1 0 R/Prev %zu>>\n", previous);
    }
    // The only end marker follows 4 MiB of spaces. Searching for it from each of 3000 sections
    // would mean reading nearly 12 GiB.
    text += std::string(size_t(4) << 20, ' ') + formatted("\nstartxref\n%zu\n%%%%EOF", newest);
    const OpenedPdf pdf(text);
    // Set after opening, so the 100 milliseconds apply to the listing alone.
    const SmallBounds bounds({.milliseconds = 100});
    const auto ignore = [](QabDoc, uint32_t, void*) -> QUBool { return true; };
    EXPECT_EQ(attempt([&] { QabDocEnumEOFs(pdf.doc(), ignore, nullptr); }), error::TooComplex);
}

TEST(Remote, RowsOfTheMainTableAreReadOnDemand) {
    for (const char* options : {"--linearize", "--linearize --object-streams=generate"}) {
        const OpenedPdf whole(rewritten(threePages(), options));
        const ObjectsPtr doc(
            QabDocOpenRemote(nullptr, {sizeof(QabDocOpenParams), 0, nullptr, whole.file().pathName()}));
        EXPECT_EQ(linearizationOf(doc.get()).pageCount, 3u);
        EXPECT_TRUE(isStream(linearizationOf(doc.get()).hintStream));
        // At this point a direct lookup of object 2 gives an empty handle only if the file has no
        // object streams. The references below must still lead to text of the same length as in
        // the file opened whole.
        EXPECT_EQ(QabDocGetObjByID(doc.get(), 2).bits == 0, !QabDocHasObjStreams(doc.get()));
        for (uint32_t number = QabDocGetObjCount(whole.doc()) - 1; number > 0; --number)
            EXPECT_EQ(QabObjTextLength(QabDocMakeRef(doc.get(), number)), QabObjTextLength(whole.obj(number)));
    }
    const TestFile plain(threePages());
    EXPECT_RAISES(error::NoHeader, QabDocOpenRemote(nullptr, {sizeof(QabDocOpenParams), 0, nullptr, plain.pathName()}));

    // The result is sorted, the empty range is dropped, and {0, 100} with {100, 50} becomes {0,
    // 150}. The range at 150 is expected to stay separate.
    std::vector<ByteRange> ranges = {{150, 10}, {7, 0}, {0, 100}, {100, 50}};
    QabByteRangesMerge(ranges);
    EXPECT_EQ(ranges, (std::vector<ByteRange>{{0, 150}, {150, 10}}));
}

TEST(Xref, OffsetsBeyondTwoGigabytesWork) {
    // Above 2147483647, the largest signed 32-bit value, yet still ten digits, which is what a
    // table row holds.
    constexpr size_t far = 3'000'000'000;
    const TestFile file("%PDF-1.4\n1 0 obj<<>>endobj\n");
    const std::string object = "2 0 obj" + stream("", "far") + "endobj\n";
    const std::string first = "xref\n1 1\n0000000009 00000 n \ntrailer<<>>\n";
    const std::string tail = object + first +
                             formatted(
                                 "xref\n2 1\n%010zu 00000 n \ntrailer<</Size 3/Root 1 0 R/Prev %zu>>"
                                 "startxref\n%zu\n%%%%EOF\n",
                                 far, far + object.size(), far + object.size() + first.size());
    FilePtr sparse = openFile(nullptr, file.pathName(), fileMode::Update);
    // Writing past the end leaves a gap that many file systems do not store, so the test need not
    // write three gigabytes.
    QUFileSetPos(sparse.get(), far);
    writeFile(sparse.get(), asBytes(tail));
    // Declared after the open file and therefore destroyed before it.
    const ObjectsPtr doc(QabDocOpenFromFile({sizeof(QabDocOpenParams)}, sparse.get()));
    EXPECT_TRUE(isDict(QabDocGetRoot(doc.get())));
    EXPECT_EQ(dataOf(QabDocGetObjByID(doc.get(), 2)), "far");
}

}  // namespace
}  // namespace nimbrel::test
