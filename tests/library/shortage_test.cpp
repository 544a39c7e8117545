// A moment without descriptors or memory may cost a call, but nothing that comes after it.
#include <fcntl.h>
#include <nimbrel/assembly.h>
#include <nimbrel/content_elements.h>
#include <nimbrel/content_pages.h>
#include <nimbrel/library.h>

#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <new>

#include "common/picture.h"
#include "common/varied_page.h"

/// The call of `open` at 0 fails, and all others go on. Those for fontconfig's own files are not counted: it gets by
/// without any one of them.
static int opensToFailure = -1;

/// Stands in for the C library's.
extern "C" int open(const char* path, int flags, ...) {
    va_list rest;
    va_start(rest, flags);
    const mode_t mode = flags & O_CREAT ? va_arg(rest, mode_t) : 0;
    va_end(rest);
    const bool counts = std::string_view(path).find("font") == std::string_view::npos ||
                        std::string_view(path).find("/conf") == std::string_view::npos;
    if (!counts || opensToFailure < 0 || opensToFailure-- > 0) return openat(AT_FDCWD, path, flags, mode);
    errno = EMFILE;
    return -1;
}

/// The allocation at 0 fails, and where the shortage lasts, so do all that follow.
static int blocksToFailure = -1;
static bool shortageLasts = false;

/// Stands in for the C++ library's.
[[gnu::noinline]] void* operator new(size_t size) {
    const bool fails = blocksToFailure == 0;
    if (blocksToFailure >= 0 && !(fails && shortageLasts)) --blocksToFailure;
    void* const block = fails ? nullptr : malloc(size);
    return block ? block : throw std::bad_alloc();
}
[[gnu::noinline]] void* operator new(size_t size, const std::nothrow_t&) noexcept {
    try {
        return operator new(size);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}
[[gnu::noinline]] void operator delete(void* block) noexcept { free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { free(block); }

namespace nimbrel::test {
namespace {

TEST(Shortage, OfDescriptorsCostsNoLaterDraw) {
    const TestFile file(buildPdf(variedPage()));
    const Picture expected = drawPage(variedPage());
    int failures = 0;
    for (int turn = 0; opensToFailure < 0; ++turn) {
        SCOPED_TRACE(turn);
        // What the library makes once is made again.
        CoreLibFin();
        ASSERT_EQ(CoreLibInit(resourceFolder().c_str()), 0);
        opensToFailure = turn;
        const QUErrorCode failure = attempt([&] {
            const DocPtr doc(QDDocOpen(file.pathName(), nullptr, nullptr, false));
            EXPECT_EQ(drawPage(doc.get()).differences(expected.pixels), 0u) << "drawn with success";
        });
        failures += failure != 0;
        if (opensToFailure >= 0) break;
        ASSERT_EQ(drawPage(variedPage()).differences(expected.pixels), 0u);
    }
    opensToFailure = -1;
    EXPECT_GT(failures, 10);
}

/// Two pages that show their name and the number of what a layer hides.
Objects layeredPages(const std::string& name) {
    const std::string page = "<</Type/Page/Parent 2 0 R/Contents ";
    const auto text = [&](int number) {
        return stream("", formatted("BT/F 9 Tf 5 50 Td(%s%d)Tj/OC/L BDC(Hidden)Tj EMC ET", name.c_str(), number));
    };
    return {"<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[7 0 R]/D<</OFF[7 0 R]>>>>>>",
            "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 100 100]/Resources<</Properties<</L 7 0 R>>"
            "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>>>",
            page + "5 0 R>>",
            page + "6 0 R>>",
            text(1),
            text(2),
            "<</Type/OCG/Name(Layer)>>"};
}

/// What is visible on all pages.
std::string shownBy(QDDoc doc) {
    std::string words;
    for (int32_t page = 0; page < QDDocGetNumPages(doc); ++page) words += wordBytes(doc, page) + ' ';
    std::erase(words, '\0');  // They have two bytes for each character.
    return words;
}

TEST(Shortage, OfMemoryLeavesPagesAsTheyWereOrAsTheyShouldBe) {
    const TestFile file(buildPdf(layeredPages("A"))), otherFile(buildPdf(layeredPages("B")));
    const auto open = [](const TestFile& file) { return DocPtr(QDDocOpen(file.pathName(), nullptr, nullptr, false)); };
    const struct {
        const char* name;
        void (*run)(QDDoc doc, QDDoc other);
        const char* result;
    } calls[] = {
        {"open", [](QDDoc, QDDoc) {}, "A1 A2 "},
        {"insert",
         [](QDDoc doc, QDDoc other) {
             QDDocInsertPages(doc, 0, other, 0, QDAllPages, 0, nullptr, nullptr, nullptr, nullptr);
         },
         "A1 B1 B2 A2 "},
        {"replace",
         [](QDDoc doc, QDDoc other) { QDDocReplacePages(doc, 0, other, 0, 1, 0, nullptr, nullptr, nullptr, nullptr); },
         "B1 A2 "},
        {"delete", [](QDDoc doc, QDDoc) { QDDocDeletePages(doc, 0, 0, nullptr, nullptr); }, "A2 "},
        {"move", [](QDDoc doc, QDDoc) { QDDocMovePage(doc, 1, 0); }, "A2 A1 "},
        {"write",
         [](QDDoc doc, QDDoc) {
             const PagePtr page(QDDocAcquirePage(doc, 0));
             const QDEContent content = QDPageAcquireQDEContent(page.get());
             const ScopeExit release([&] { QDPageReleaseQDEContent(page.get()); });
             QDEContentRemoveElem(content, 0);
             require(QDPageSetQDEContent(page.get()), error::Internal);
         },
         " A2 "},
        {"flatten", [](QDDoc doc, QDDoc) { require(QDDocFlattenOC(doc, QDDocGetOCContext(doc)), error::Internal); },
         "A1 A2 "},
    };
    const DocPtr other = open(otherFile);
    for (const auto& call : calls) {
        const bool opens = &call == calls;
        for (const bool lasts : {false, true}) {
            for (int turn = 0; blocksToFailure < 0; ++turn) {
                SCOPED_TRACE(formatted("%s without block %d%s", call.name, turn, lasts ? " and all others" : ""));
                DocPtr doc = opens ? nullptr : open(file);
                shortageLasts = lasts;
                blocksToFailure = turn;
                const QUErrorCode failure = attempt([&] {
                    if (opens) doc = open(file);
                    call.run(doc.get(), other.get());
                });
                const bool isOver = std::exchange(blocksToFailure, -1) > 0;
                const std::string shown = doc ? shownBy(doc.get()) : call.result;
                ASSERT_TRUE(shown == call.result || (failure != 0 && shown == "A1 A2 ")) << shown;
                if (isOver) break;
            }
        }
    }
}

}  // namespace
}  // namespace nimbrel::test
