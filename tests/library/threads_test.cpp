// What hosts may do on several threads at once. The tsan preset is the real judge of these.
#include <nimbrel/save.h>

#include "common/document_work.h"
#include "common/varied_page.h"
#include "library/in_parallel.h"

namespace nimbrel::test {
namespace {

struct PageResult {
    Bytes pixels;
    std::string words;

    bool operator==(const PageResult&) const = default;
};

/// Each number gives another document, with a name and a font size of its own.
Objects numberedDocument(int number) {
    VariedPrograms programs;
    programs.page += formatted(" /Tag%d BMC BT /F1 %d Tf 50 60 Td (%d) Tj ET EMC", number, 8 + number, number);
    return variedPage(programs);
}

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
    std::vector<decltype(work(0))> results(threadCount * rounds);
    inParallel([&](int thread) {
        for (int round = 0; round < rounds; ++round) results[thread * rounds + round] = work(thread * rounds + round);
    });
    for (size_t i = 0; i < results.size(); ++i) EXPECT_TRUE(results[i] == work(int(i))) << "document " << i;
}

TEST(Threads, DifferentDocumentsGiveWhatTheyGiveAlone) {
    expectSameInParallel(openSaveDrawAndExtract);
    expectSameInParallel(editMergeAndPrint);
    EXPECT_FALSE(openSaveDrawAndExtract(0).words.empty());
    EXPECT_FALSE(editMergeAndPrint(0).page.words.empty());
}

// As from an exit handler: the object is made before the library's own thread-local ones, and so destroyed after them.
TEST(Threads, AThreadThatIsEndingCanStillWork) {
    PageResult first, last;
    std::jthread([&] {
        static thread_local const ScopeExit atEnd([&] { last = openSaveDrawAndExtract(0); });
        first = openSaveDrawAndExtract(0);
    }).join();
    EXPECT_FALSE(first.words.empty());
    EXPECT_TRUE(last == first);
}

TEST(Threads, PagesOfOneDocumentAreDrawnAsTheyAreAlone) {
    Objects objects = variedPage();
    std::string kids;
    for (int i = 0; i < threadCount; ++i) {
        objects.push_back(objects[2]);
        kids += formatted("%zu 0 R ", objects.size());
    }
    objects[1] = "<</Type/Pages/Kids[" + kids + formatted("]/Count %d>>", threadCount);

    const TestDoc doc(objects);
    std::vector<Bytes> pixels(threadCount);
    inParallel([&](int number) {
        const PagePtr page = doc.page(number);
        Picture picture(page.get());
        picture.draw(page.get());
        pixels[number] = picture.pixels;
    });
    const Picture alone = drawPage(variedPage());
    for (const Bytes& drawn : pixels) EXPECT_EQ(alone.differences(drawn), 0u);
}

}  // namespace
}  // namespace nimbrel::test
