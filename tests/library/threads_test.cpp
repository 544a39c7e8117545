// What hosts may do on several threads at once. The tsan preset is the real judge of these.
#include <nimbrel/save.h>

#include <latch>
#include <thread>

#include "common/varied_page.h"

namespace nimbrel::test {
namespace {

constexpr int threadCount = 4;

struct PageResult {
    Bytes pixels;
    std::string words;

    bool operator==(const PageResult&) const = default;
};

/// Runs `work(index)` on all threads, which start together so that they meet in whatever is set up on first use.
void inParallel(const auto& work) {
    std::latch start(threadCount);
    std::vector<std::jthread> threads;
    for (int index = 0; index < threadCount; ++index)
        threads.emplace_back([&, index] {
            start.arrive_and_wait();
            EXPECT_RAISES(0, work(index));
        });
}

/// Each number gives another document, with a name and a font size of its own.
PageResult openSaveDrawAndExtract(int number) {
    VariedPrograms programs;
    programs.page += formatted(" /Tag%d BMC BT /F1 %d Tf 50 60 Td (%d) Tj ET EMC", number, 8 + number, number);
    const TestDoc doc(variedPage(programs));
    QDDocSetInfo(doc, "Title", "New", 3);
    QDDocSaveParams params{.size = sizeof params, .flags = QDSaveFull, .options = QDSaveOptionCompressStreams};
    QDDocSaveWithParams(doc, &params);
    return {drawPage(doc).pixels, wordBytes(doc, 0)};
}

TEST(Threads, DifferentDocumentsGiveWhatTheyGiveAlone) {
    constexpr int rounds = 4;
    std::vector<PageResult> results(threadCount * rounds);
    inParallel([&](int thread) {
        for (int round = 0; round < rounds; ++round)
            results[thread * rounds + round] = openSaveDrawAndExtract(thread * rounds + round);
    });
    for (size_t i = 0; i < results.size(); ++i) {
        EXPECT_FALSE(results[i].words.empty());
        EXPECT_TRUE(results[i] == openSaveDrawAndExtract(i)) << "document " << i;
    }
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
