// Small files whose save would take hours, or all the memory there is.
#include "common/sample_data.h"
#include "common/small_bounds.h"
#include "filters/flate.h"
#include "filters/lzw.h"
#include "save_fixture.h"

namespace nimbrel::test {
namespace {

TEST(HostileSave, FailsRatherThanLoseObjectsThatDoNotFitIntoMemory) {
    Objects objects = onePage("", "", {"null"}, "/MediaBox[0 0 9 9]", "/Ballast 5 0 R");
    // The header "5 0 " names one member, number 5 at offset 0, and takes 4 bytes, hence /N 1 and
    // /First 4. The equal pairs of brackets compress to very little on disk, while in memory each
    // becomes an array of its own.
    const std::string members = "5 0 [" + repeated("[]", 3'000'000) + "]";
    objects.push_back(
        stream("/Type/ObjStm/N 1/First 4/Filter/FlateDecode", drain(QUFilterOpenFlateEncode(sourceOf(members), 1))));
    // The repair finds the members of the object stream.
    const std::string file = buildPdf(objects);
    const TestDoc doc(file.substr(0, file.rfind("startxref")), Repair::Allowed);
    EXPECT_RAISES(error::OutOfMemory, save(doc, doc.file().folder().file("saved.pdf"), QDSaveFull));
    // An object that cannot be loaded reads as null. The save has to raise an error, since taking
    // that null at its word would write a file without the array.
    EXPECT_TRUE(isNull(doc.obj(5)));
}

TEST(HostileSave, FailsRatherThanWriteTheRestOfTheFileForEachStream) {
    std::string streams;
    Objects objects = onePage("");
    for (int i = 0; i < 100; ++i) {
        // No endstream follows, and the length points past the end of the file, so each stream
        // seems to run on through all that comes behind it. With the string of 1 << 20 bytes at
        // the end, 100 streams would grow a file of about 1 MiB to over 100 MiB.
        objects.push_back("<</Length 9999999>>\nstream\n");
        streams += formatted("%zu 0 R ", objects.size());
    }
    objects.push_back("(" + std::string(1 << 20, 'a') + ")");
    objects[0].insert(2, "/Ballast[" + streams + "]");
    const TestDoc doc(objects);
    EXPECT_RAISES(error::TooComplex, save(doc, "", QDSaveFull));
}

TEST(HostileSave, PaysNothingForNumbersThatASparseFileLeavesOut) {
    for (const int last : {1'000, 8'388'000}) {
        std::string file = "%PDF-1.4\n", rows;
        const std::string pages = formatted("<</Type/Pages/Kids[%d 0 R]/Count 1/MediaBox[0 0 9 9]>>", last);
        for (const auto& [number, text] : {std::pair<int, std::string>{1, "<</Type/Catalog/Pages 2 0 R>>"},
                                           {2, pages},
                                           {last, "<</Type/Page/Parent 2 0 R>>"}}) {
            rows += formatted("%d 1\n%010zu 00000 n \n", number, file.size());
            file += formatted("%d 0 obj", number) + text + " endobj\n";
        }
        const size_t start = file.size();
        file += "xref\n" + rows + formatted("trailer<</Size %d/Root 1 0 R>>startxref\n%zu\n%%%%EOF", last + 1, start);
        for (const uint32_t options : {0u, uint32_t(QDSaveOptionObjectStreams)}) {
            const TestDoc doc(file, Repair::Refused);
            save(doc, "", QDSaveFull, options);
            // At 20 bytes a row, a classic table that lists every number would take 20,000 bytes
            // for the smaller file and about 168 MB for the larger one, so either would break this
            // limit.
            EXPECT_LT(readFile(doc.file().path()).size(), 3000u);
            // Newer versions of qpdf don't believe in such numbers.
            EXPECT_EQ(run("pdfinfo " + doc.file().path() + " 2>&1 | grep -E '^Pages|rror'").output,
                      "Pages:           1\n");
        }
    }
}

TEST(HostileSave, RefusesToLinearizePagesThatAllShareTooMuch) {
    constexpr int pageCount = 1000;
    // Either way 1000 pages lead to the same 10,000 names, through the resources they inherit or
    // through the annotations in object 3. Walking the list anew for each page takes 10 million
    // steps.
    const std::string longList = "[" + repeated("/A", 10'000) + "]";
    for (const bool inherits : {true, false}) {
        Objects objects = {"<</Type/Catalog/Pages 2 0 R>>", "", "[<</Subtype/Link/List" + longList + ">>]"};
        std::string kids;
        for (int i = 0; i < pageCount; ++i) {
            objects.push_back(formatted("<</Type/Page/Parent 2 0 R%s>>", inherits ? "" : "/Annots 3 0 R"));
            kids += formatted("%zu 0 R ", objects.size());
        }
        objects[1] = formatted("<</Type/Pages/MediaBox[0 0 9 9]/Count %d/Kids[", pageCount) + kids +
                     "]/Resources<</ProcSet" + (inherits ? longList : "[]") + ">>>>";
        const TestDoc doc(objects);
        const SmallBounds bounds({.milliseconds = 20});
        EXPECT_RAISES(error::TooComplex, save(doc, "", QDSaveFull | QDSaveLinearized));
    }
}

}  // namespace
}  // namespace nimbrel::test
