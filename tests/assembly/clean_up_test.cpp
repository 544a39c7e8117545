// What a document keeps of pages, annotations and contents that have left it: nothing.
#include <nimbrel/annotations.h>
#include <nimbrel/assembly.h>
#include <nimbrel/bookmarks.h>
#include <nimbrel/optional_content.h>
#include <nimbrel/save.h>
#include <nimbrel/structure.h>
#include <nimbrel/trees.h>

#include "common/picture.h"
#include "common/secrets.h"

namespace nimbrel::test {
namespace {

/// The secrets that a full save still has in a string or in the decoded data of a stream.
std::string secretsIn(QDDoc doc) {
    const TempFolder folder;
    const PathPtr path(QUPathFromPlatformPath(folder.file("saved.pdf").c_str()));
    QDDocSaveParams params{.size = sizeof params, .flags = QDSaveFull | QDSaveCopy, .path = path.get()};
    QDDocSaveWithParams(doc, &params);
    // The streams are decoded and the object streams taken apart first, since a search of the
    // compressed file would miss what they hold.
    const std::string plain = "qpdf --qdf --object-streams=disable " + folder.file("saved.pdf") + " - | strings | ";
    // Each document here keeps some text with "Kept" in it. Without this check, a save or a tool
    // that failed would look like a document free of secrets.
    EXPECT_NE(run(plain + "grep -c Kept").output, "0\n");
    // Each secret is named once, in sorted order and with a space behind it, however many objects
    // hold it.
    return run(plain + "grep -o 'Secret[A-Z][a-z]*' | sort -u | tr '\\n' ' '").output;
}

// The first case does nothing, and so proves that all four secrets can be found before an
// operation is credited with their removal.
TEST(CleanUp, LeavesNothingOfWhatHasLeft) {
    const struct {
        const char* operation;
        void (*run)(QDDoc doc);
        const char* left;
    } cases[] = {
        {"nothing", [](QDDoc) {}, "SecretField SecretId SecretNote SecretText "},
        {"delete", [](QDDoc doc) { QDDocDeletePages(doc, 1, 1, nullptr, nullptr); }, ""},
        {"flatten layers", [](QDDoc doc) { EXPECT_TRUE(QDDocFlattenOC(doc, QDDocGetOCContext(doc))); }, ""},
        {"flatten annotations",
         [](QDDoc doc) {
             // Flattening works on the second page, whose index is 1. The field and the note go,
             // while the text of the page and its identifier stay.
             QDPageAnnotationFlattenAll(acquirePage(doc, 1).get(), nullptr, 0, false, QDFlattenRemoveListed);
         },
         "SecretId SecretText "},
    };
    for (const auto& [operation, runOn, left] : cases) {
        // The document is made anew for each case, as the operations change it.
        const TestDoc doc(pagesWithSecrets());
        runOn(doc);
        EXPECT_EQ(secretsIn(doc), left) << operation;
    }
}

TEST(CleanUp, LeavesNothingOfWhatAHostRemoves) {
    // The page and its contents are objects 3 and 4, so the objects described below are numbered
    // from 5 on. An object's index is its number less one.
    Objects objects = numberedPages(1,
                                    "/Metadata 5 0 R/Names<</EmbeddedFiles<</Names[(SecretKey)6 0 R]>>>>/AcroForm"
                                    "<</Fields[9 0 R]>>/Outlines 10 0 R/OCProperties<</OCGs[12 0 R]/D<<>>>>"
                                    "/StructTreeRoot 13 0 R/OpenAction<</S/GoTo/D[3 0 R/Fit]/SD[14 0 R]>>");
    // Position 2 is just behind the opening "<<" of the page's dictionary.
    objects[2].insert(2, "/Annots[8 0 R 9 0 R]");
    objects[3] = stream("", "(Kept)Tj");
    const Objects described = {
        // One byte of it makes the packet unreadable.
        stream("/Type/Metadata/Subtype/XML", "<x:xmpmeta><Title>SecretTitle \xE9</Title></x:xmpmeta>"),
        "<</Type/Filespec/F(SecretFile)/EF<</F 7 0 R>>>>",
        stream("", "SecretData"),
        "<</Subtype/Text/Contents(SecretNote)/Rect[0 0 9 9]>>",
        "<</Subtype/Widget/FT/Tx/T(SecretField)/V(SecretValue)/Rect[0 0 9 9]>>",
        "<</First 11 0 R/Last 11 0 R/Count 2>>",
        "<</Title(SecretBookmark)/Parent 10 0 R/Next 15 0 R>>",
        "<</Type/OCG/Name(SecretLayer)>>",
        "<</Type/StructTreeRoot/K 14 0 R>>",
        "<</S/P/P 13 0 R/Alt(SecretAlt)/K<</Type/OBJR/Pg 3 0 R/Obj 8 0 R>>>>",
        "<</Title(Kept)/Parent 10 0 R/Prev 11 0 R/SE 14 0 R>>",
        "<</Title(SecretTitle)/Company(SecretCompany)>>"};
    objects.insert(objects.end(), described.begin(), described.end());
    const TestDoc doc(objects, "/Root 1 0 R/Info 16 0 R");
    // SecretTitle stands in both the metadata and the information dictionary but is listed once,
    // so both have to lose it before the last check can hold.
    EXPECT_EQ(secretsIn(doc),
              "SecretAlt SecretBookmark SecretCompany SecretData SecretField SecretFile SecretKey SecretLayer "
              "SecretNote SecretTitle SecretValue ");

    // The titles must leave the metadata too, although its packet cannot be parsed.
    for (const char* key : {"Title", "Company"}) QDDocSetInfo(doc, key, nullptr, 0);
    QDDocRemoveNameTree(doc, "EmbeddedFiles"_atom);
    QDPageAnnotationFlattenAll(doc.page().get(), nullptr, 0, true, QDFlattenRemoveAll);
    // Only the first bookmark goes. The one behind it stays and still points to structure element
    // 14.
    QDBookmarkDestroy(QDBookmarkGetFirstChild(QDDocGetBookmarkRoot(doc)));
    QDOCGDestroy(QDOCGGetFromQabObj(doc.obj(12)));
    // Element 14 is also reached from the open action and from the bookmark that stays. Those
    // references have to go as well, or SecretAlt would be saved with them.
    QDDocRemoveStructTreeRoot(doc);
    EXPECT_EQ(secretsIn(doc), "");
}

/// Each element has the next one and an item on the second page.
TEST(CleanUp, EndsInAStructureAsDeepAsItIsLong) {
    // The elements are objects 8 to 20007, each the parent of the next. A walk that called itself
    // for each level would go 20,000 calls deep.
    constexpr int depth = 20'000, root = 7;
    Objects objects = numberedPages(2, "/StructTreeRoot 7 0 R");
    // Cuts or fills the list to six objects, so that the structure root becomes number 7, as the
    // catalog says.
    objects.resize(root - 1);
    objects.push_back("<</Type/StructTreeRoot/K 8 0 R>>");
    for (int number = root + 1; number <= root + depth; ++number)
        objects.push_back(
            formatted("<</S/P/P %d 0 R/Alt(Kept)/K[%d 0 R<</Type/MCR/Pg 5 0 R/MCID 0>>]>>", number - 1, number + 1));
    // The last element, 20008, has its content on the first page. This keeps the whole chain above
    // it in use when the second page goes.
    objects.push_back("<</S/P/P " + std::to_string(root + depth) + " 0 R/Pg 3 0 R/K 0>>");
    const TestDoc doc(objects);
    QDDocDeletePages(doc, 1, 1, nullptr, nullptr);
    for (const int number : {root + 1, root + depth}) {
        // Each array has lost its item on the deleted page. The one kid left then stands in K
        // directly, without an array.
        EXPECT_TRUE(QabObjEqual(get(doc.obj(number), atom::K), doc.obj(number + 1)));
        EXPECT_TRUE(has(doc.obj(number), atom::Alt));
    }
}

TEST(CleanUp, LeavesFormerContentsOutOfDocumentsThatGetThePages) {
    Objects objects = numberedPages(2);
    // Both pages share resources 7, which name the form with the secret, but only the second page
    // draws it.
    objects[2].insert(2, "/Resources 7 0 R");
    objects[3] = stream("", "BT(Kept)Tj ET");
    objects[4].insert(2, "/Resources 7 0 R");
    objects[5] = stream("", "/X Do");
    objects.insert(objects.end(), {"<</XObject<</X 8 0 R>>>>", form("BT(SecretText)Tj ET")});
    const TestDoc source(objects), doc;
    // From here on no page draws the form, though the shared resources still list it.
    QDPageRemoveQabContents(source.page(1).get());
    QDDocInsertPages(doc, QDBeforeFirstPage, source, 0, QDAllPages, 0, nullptr, nullptr, nullptr, nullptr);
    // The first page's text satisfies the search for "Kept". The form must not come along merely
    // because the resources name it.
    EXPECT_EQ(secretsIn(doc), "");
}

}  // namespace
}  // namespace nimbrel::test
