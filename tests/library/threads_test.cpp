// What hosts may do on several threads at once. The tsan preset is the real judge of these.
#include <nimbrel/nimbrel.h>

#include "common/document_work.h"
#include "common/varied_page.h"
#include "library/in_parallel.h"
#include "support/text/text.h"

namespace nimbrel::test {
namespace {

// The default comparison covers both members, so a single differing pixel byte or letter makes two
// results unequal.
struct PageResult {
    Bytes pixels;
    std::string words;

    bool operator==(const PageResult&) const = default;
};

/// Each number gives another document, with a name and a font size of its own.
Objects numberedDocument(int number) {
    VariedPrograms programs;
    // The number 3 gives the tag /Tag3, the font size 11 and the text "3". Data that slips from
    // one thread's document into another's thus shows in the pixels or in the words.
    programs.page += formatted(" /Tag%d BMC BT /F1 %d Tf 50 60 Td (%d) Tj ET EMC", number, 8 + number, number);
    return variedPage(programs);
}

// Drawing and extracting come after the save, so they show the document as the save has left it.
// No path is given.
PageResult openSaveDrawAndExtract(int number) {
    const TestDoc doc(numberedDocument(number));
    QDDocSetInfo(doc, "Title", "New", 3);
    QDDocSaveParams params{.size = sizeof params, .flags = QDSaveFull, .options = QDSaveOptionCompressStreams};
    QDDocSaveWithParams(doc, &params);
    return {drawPage(doc).pixels, wordBytes(doc, 0)};
}

struct MergeResult {
    std::string shapes, program;
    PageResult page;

    bool operator==(const MergeResult&) const = default;
};

// Neighbours overlap: document 3 is the first one of number 3 and the second one of number 2, so
// threads often work on equal content in separate documents. An element is removed once before the
// merge and once after it, both times from the page that ends up first. The words are read from
// page index 1, which comes from `second`.
MergeResult editMergeAndPrint(int number) {
    const TestDoc first(numberedDocument(number)), second(numberedDocument(number + 1));
    removeFirstElement(first);
    const DocPtr both = merged({first, second});
    removeFirstElement(both.get());
    return {postScriptOf(both.get(), 0, 0),
            postScriptOf(both.get(), 1, 3),
            {drawPage(both.get()).pixels, wordBytes(both.get(), 1)}};
}

/// Expects of `work(number)` that it gives the same on several threads at once as it does alone.
void expectSameInParallel(const auto& work) {
    constexpr int rounds = 4;
    // Thread t writes the elements from t * 4 to t * 4 + 3, for example element 9 for thread 2 in
    // round 1. No element has two writers, so no lock is needed. This would not hold if `work`
    // returned bool, because a vector packs several of those into one byte.
    std::vector<decltype(work(0))> results(threadCount * rounds);
    inParallel([&](int thread) {
        for (int round = 0; round < rounds; ++round) results[thread * rounds + round] = work(thread * rounds + round);
    });
    // The work is done again here, alone, after the threads have ended. EXPECT_TRUE around the
    // comparison keeps a failure down to the document's number instead of printing its pixels.
    for (size_t i = 0; i < results.size(); ++i) EXPECT_TRUE(results[i] == work(int(i))) << "document " << i;
}

TEST(Threads, DifferentDocumentsGiveWhatTheyGiveAlone) {
    expectSameInParallel(openSaveDrawAndExtract);
    expectSameInParallel(editMergeAndPrint);
    // Results that are empty everywhere would also be equal, so one of each kind is checked for
    // words.
    EXPECT_FALSE(openSaveDrawAndExtract(0).words.empty());
    EXPECT_FALSE(editMergeAndPrint(0).page.words.empty());
}

// As from an exit handler: the object is made before the library's own thread-local ones, and so destroyed after them.
TEST(Threads, AThreadThatIsEndingCanStillWork) {
    PageResult first, last;
    // The references stay valid because join waits for the thread, including the destruction of
    // its thread-local objects. `last` is therefore set before it is compared.
    std::jthread([&] {
        static thread_local const ScopeExit atEnd([&] { last = openSaveDrawAndExtract(0); });
        first = openSaveDrawAndExtract(0);
    }).join();
    EXPECT_FALSE(first.words.empty());
    EXPECT_TRUE(last == first);
}

TEST(Threads, PagesOfOneDocumentAreDrawnAndSearchedAsTheyAreAlone) {
    Objects objects = variedPage();
    std::string kids;
    for (int i = 0; i < threadCount; ++i) {
        // Objects are numbered from 1, so objects[2] is object 3, the page, and the size after
        // adding a copy is the number of that copy. The new /Kids lists the copies alone, which is
        // why /Count is exactly threadCount.
        objects.push_back(objects[2]);
        kids += formatted("%zu 0 R ", objects.size());
    }
    objects[1] = "<</Type/Pages/Kids[" + kids + formatted("]/Count %d>>", threadCount);

    const TestDoc doc(objects);
    std::vector<Bytes> pixels(threadCount);
    std::vector<std::string> words(threadCount);
    inParallel([&](int number) {
        // Others may be drawing the page that one searches.
        words[number] = wordBytes(doc, (number + 1) % threadCount);
        const PagePtr page = doc.page(number);
        Picture picture(page.get());
        picture.draw(page.get());
        pixels[number] = picture.pixels;
    });
    const TestDoc single(variedPage());
    const Picture alone = drawPage(single);
    // The copies have the same content as the single page, so one drawing made alone serves as the
    // measure for all of them.
    for (const Bytes& drawn : pixels) EXPECT_EQ(alone.differences(drawn), 0u);
    for (const std::string& found : words) EXPECT_EQ(found, wordBytes(single, 0));
}

using Object = Owned<QDEObject, QDERelease>;

/// A page with layers, and with the first of many elements of the logical structure.
Objects taggedPage() {
    VariedPrograms programs;
    programs.page += " /P<</MCID 0>>BDC 0 0 9 9 re f EMC";
    Objects objects = variedPage(programs);
    // The numbers are fixed before the objects exist: with 20 objects so far, the tree root
    // becomes 21, the first element 22 and the repeated one 23. The three push_back calls must
    // keep that order.
    const auto root = int(objects.size()) + 1;
    std::string kids = formatted("%d 0 R ", root + 1);
    // One object is listed 150 times, which makes a long list of 151 kids out of two elements.
    for (int i = 0; i < 150; ++i) kids += formatted("%d 0 R ", root + 2);
    objects.push_back(formatted("<</ParentTree<</Nums[0[%d 0 R]]>>/K[", root + 1) + kids + "]>>");
    objects.push_back(formatted("<</Type/StructElem/S/P/P %d 0 R/Pg 3 0 R/K 0>>", root));
    objects.push_back(formatted("<</Type/StructElem/S/P/P %d 0 R>>", root));
    objects[0].insert(2, formatted("/StructTreeRoot %d 0 R", root));
    // The insertions at 2 go right behind the opening "<<". This one puts two more configurations
    // in front of /OCGs, for the question that enumerates them.
    objects[0].insert(objects[0].find("/OCGs"), "/Configs[<<>><<>>]");
    // The key 0 leads to the entry for 0 in /ParentTree, whose first element belongs to the
    // content with MCID 0.
    objects[2].insert(2, "/StructParents 0");
    // The CMap of a font says that it is longer than it is, which is put right when it is loaded.
    objects[17].insert(objects[17].find("/Length ") + 8, "9");
    return objects;
}

QabObj structureRootOf(QDDoc doc) { return get(catalogOf(doc), atom::StructTreeRoot); }

/// What threads may ask of one document. The answer is the same for all of them.
constexpr std::pair<const char*, uint64_t (*)(QDDoc)> questions[] = {
    {"outline", [](QDDoc doc) { return QDDocGetBookmarkRoot(doc).bits; }},
    {"information", [](QDDoc doc) { return QabDocGetInfoDict(doc->objects).bits; }},
    {"drawing", [](QDDoc doc) { return uint64_t(std::hash<std::string_view>()(asText(drawPage(doc).pixels))); }},
    {"metadata",
     [](QDDoc doc) {
         const TextPtr packet(QDDocGetXAPMetadata(doc));
         return uint64_t(std::hash<std::u16string_view>()(QUTextGetUnicode(packet.get())));
     }},
    {"configurations",
     [](QDDoc doc) {
         uint64_t last = 0;
         QDDocEnumOCConfigs(
             doc,
             [](QDOCConfig config, void* seen) -> QUBool {
                 *static_cast<uint64_t*>(seen) = uint64_t(config);
                 return true;
             },
             &last);
         return last;
     }},
    {"selection",
     [](QDDoc doc) {
         const QUFixedRect all{0, 100 * QUFixedOne, 100 * QUFixedOne, 0};
         const Owned<QDTextSelect, QDTextSelectDestroy> selection(QDDocCreateTextSelect(doc, 0, &all));
         return uint64_t(QDTextSelectGetRangeCount(selection.get()));
     }},
    {"fonts",
     [](QDDoc doc) {
         uint64_t fonts = 0, loaded = 0;
         // The increased count is above 0, so the answer is true and the enumeration goes on to
         // the end.
         const auto proc = [](QDFont, void*, void* seen) -> QUBool { return ++*static_cast<uint64_t*>(seen) > 0; };
         QDDocEnumFonts(doc, 0, 0, proc, &fonts, nullptr, nullptr);
         // This count is taken but not returned, because it depends on which fonts the other
         // threads have loaded by then.
         QDDocEnumLoadedFonts(doc, proc, &loaded);
         return fonts;
     }},
    {"editable font",
     [](QDDoc doc) {
         const QabObj dict = QabDocGetObjByID(doc->objects, 9);
         const Object font(QDEFontCreateFromQabObj(&dict));
         QUAtom names[256];
         QDEFontGetOneByteEncoding(font.get(), names);
         return uint64_t(names['a']);
     }},
    {"marked content",
     [](QDDoc doc) {
         QDEContainer container = nullptr;
         // The first kid of the root is the element that has the page and the MCID. Its container
         // is compared by address, so the threads must be given the same one.
         QDSElementGetKid(at(get(structureRootOf(doc), atom::K), 0), 0, nullptr, &container, nullptr);
         return uint64_t(container);
     }},
    {"insertion",
     [](QDDoc doc) {
         const DocPtr copy(QDDocCreate());
         QDDocInsertPagesExt(copy.get(), QDLastPage, doc, 0, 1, 0, QDInsertByCopying, nullptr, nullptr, nullptr,
                             nullptr);
         // Each thread has a copy of its own here, whose addresses would differ, so the answer is
         // a length.
         return uint64_t(lengthOf(get(structureRootOf(copy.get()), atom::K)));
     }},
};

TEST(Threads, ThatReadOneDocumentInAnyWayGetTheSame) {
    constexpr size_t count = std::size(questions);
    for (int round = 0; round < 8; ++round) {
        // A new document for each round, so that whatever is loaded on first use is again first
        // asked for by several threads.
        const TestDoc doc(taggedPage());
        uint64_t answers[count][threadCount] = {};
        // Two threads at a time ask the same.
        inParallel([&](int thread) {
            for (size_t i = 0; i < count; ++i) {
                // With the ten questions there are, even threads begin at 0 and odd ones at 5: for
                // i = 7 an odd thread asks question 12 % 10 = 2. Each thread still gets through
                // all of them.
                const size_t question = (i + thread % 2 * count / 2) % count;
                answers[question][thread] = questions[question].second(doc);
            }
        });
        for (size_t i = 0; i < count; ++i)
            for (const uint64_t answer : answers[i]) EXPECT_EQ(answer, answers[i][0]) << questions[i].first;
        // Asking must not count as a change, even where something had to be loaded or put right on
        // the way.
        EXPECT_FALSE(QabDocGetDirty(doc.objects()));
    }
}

TEST(Threads, AllFollowWhatAHostHasDoneToThePageTree) {
    int32_t number = 2000;
    const TestDoc doc(numberedPages(number + 1));
    const PagePtr last = doc.page(number);
    // There are 2001 pages, and `last` has the index 2000. Each of the 19 rounds takes away the
    // first page, so the threads must find 1999 in the first round and 1981 in the last.
    while (--number > 1980) {
        // The array is changed directly rather than through a call about pages, so a page number
        // remembered from the round before would now be one too high.
        QabArrayRemoveNth(get(doc.obj(2), atom::Kids), 0);
        std::array<int32_t, threadCount> numbers{}, expected{};
        expected.fill(number);
        inParallel([&](int thread) {
            // A host's procedure may ask too, while the list of documents is locked.
            const auto count = [](QDDoc each, void*) -> QUBool { return QDDocGetNumPages(each) > 0; };
            if (thread == 0) QDEnumDocs(count, nullptr);
            numbers[thread] = QDPageGetNumber(last.get());
        });
        ASSERT_EQ(numbers, expected);
    }
}

Object fontOfInstalled(const char* name) {
    const QDEFontAttrs query{.name = atomOf(name)};
    const QDEFontFromSysFontParams params{
        .size = sizeof params, .flags = QDEFontEmbed | QDEFontSubset, .encoding = atom::WinAnsiEncoding};
    return Object(QDEFontCreateFromSysFontWithParams(QDFindSysFont(&query, sizeof query, 0), &params));
}

void addText(QDEContent content, QDEFont font, std::string_view text) {
    QDEGraphicState state;
    QDEDefaultGState(&state, sizeof state);
    // QDEDefaultGState puts colour spaces into the state that the caller has to release. These two
    // owners do so after the text has been added.
    const Object fillSpace(state.fillColor.space), strokeSpace(state.strokeColor.space);
    const QDETextState size{.fontSize = 12 * QUFixedOne};
    const QUFixedMatrix place{QUFixedOne, 0, 0, QUFixedOne, 5 * QUFixedOne, 80 * QUFixedOne};
    const Object element(QDETextCreate());
    QDETextAdd(element.get(), QDETextRun, 0, asBytes(text).data(), uint32_t(text.size()), font, &state, sizeof state,
               &size, sizeof size, &place, nullptr);
    // The number of elements serves as the position, which puts the new one at the end.
    QDEContentAddElem(content, QDEContentGetNumElems(content), element.get());
}

// As servers do that fill in one form for everybody.
TEST(Threads, DocumentsShareATemplateAFontAndAnImage) {
    Objects objects = variedPage();
    // The fields follow the objects that are already there: with 20 of them, field 1 is object 21
    // and field 9 is object 29.
    const auto first = int(objects.size());
    std::string fields;
    for (int i = 1; i <= 9; ++i) {
        objects.push_back(formatted("<</Type/Annot/Subtype/Widget/FT/Tx/T(%d)/Rect[0 0 9 9]/P 3 0 R>>", i));
        fields += formatted("%d 0 R ", first + i);
    }
    objects[0].insert(2, "/AcroForm<</Fields[" + fields + "]/CO[" + fields + "]>>");
    objects[2].insert(2, "/Annots[" + fields + "]");
    const TestDoc form(objects);
    const Object font = fontOfInstalled("Liberation Sans"), rgb(QDEColorSpaceCreateFromName(atom::DeviceRGB));
    const QDEImageAttrs attrs{.flags = QDEImageExternal, .width = 1, .height = 1, .bitsPerComponent = 8};
    const QUFixedMatrix place{20 * QUFixedOne, 0, 0, 20 * QUFixedOne, 70 * QUFixedOne, 70 * QUFixedOne};
    // One pixel of three components with 8 bits each takes exactly the 3 bytes of "abc". This
    // image, the font and the form are made once and then used by all threads at the same time.
    const Object image(QDEImageCreate(&attrs, sizeof attrs, &place, 0, rgb.get(), nullptr, nullptr, nullptr,
                                      asBytes("abc").data(), 3));

    expectSameInParallel([&](int number) {
        const DocPtr doc = merged({form});
        const PagePtr page = acquirePage(doc.get(), 0);
        const QDEContent content = QDPageAcquireQDEContent(page.get());
        addText(content, font.get(), std::to_string(number));
        QDEContentAddElem(content, QDEContentGetNumElems(content), image.get());
        // Has to come before the release, as it is what writes the two added elements back to the
        // page.
        EXPECT_TRUE(QDPageSetQDEContent(page.get()));
        QDPageReleaseQDEContent(page.get());
        // By now the text is part of the page, which matters for a font that was asked for as a
        // subset.
        QDEFontEmbedNow(font.get(), doc->objects);
        // The calculation order of the form names the same nine fields, and merging must keep each
        // of them.
        EXPECT_EQ(lengthOf(get(get(catalogOf(doc.get()), atom::AcroForm), "CO"_atom)), 9u);
        return drawPage(doc.get()).pixels;
    });
}

}  // namespace
}  // namespace nimbrel::test
