// A host that runs for long must not grow, not even by memory that the library could still reach.
#include <malloc.h>
#include <nimbrel/content_elements.h>
#include <nimbrel/content_pages.h>
#include <nimbrel/content_system_fonts.h>
#include <nimbrel/save.h>

#include <filesystem>

#include "common/document_work.h"
#include "common/varied_page.h"
#include "library/in_parallel.h"

namespace nimbrel::test {
namespace {

struct Footprint {
    int64_t heapBytes, openFiles, mappings;

    static Footprint now() {
        fillAllocatorCache();
        // One field counts the bytes in use within the heap, the other those in blocks that are
        // mapped on their own.
        const struct mallinfo2 heap = mallinfo2();
        // Listing the descriptors opens one more, but it does so in each count and drops out of
        // the difference.
        return {int64_t(heap.uordblks + heap.hblkhd), entriesOf("/proc/self/fd"), entriesOf("/proc/self/map_files")};
    }

    /// The small blocks that glibc keeps for a thread count as used; a full cache at least always counts the same.
    static void fillAllocatorCache() {
        constexpr size_t blocksPerSize = 16, sizeStep = 16, largestCached = 1032;
        std::vector<Bytes> blocks;
        blocks.reserve(blocksPerSize * largestCached / sizeStep);
        // The sizes run from 1032 down to 24, which makes 64 sizes and 1024 blocks. The room
        // reserved for 1032 entries is enough, so the list itself does not move meanwhile. All
        // blocks are freed together on return, and that fills the cache.
        for (size_t size = largestCached; size > sizeStep; size -= sizeStep)
            for (size_t i = 0; i < blocksPerSize; ++i) blocks.emplace_back(size);
    }

    static int64_t entriesOf(const char* folder) {
        return std::distance(std::filesystem::directory_iterator(folder), {});
    }
};

class Growth : public testing::Test {
protected:
    void SetUp() override {
        // Where the heap counts as empty, a comparison of its sizes would pass whatever leaks.
        if (Footprint::now().heapBytes == 0) GTEST_SKIP() << "A sanitizer has replaced the allocator.";
    }

    /// The first rounds fill the caches and are not counted.
    void expectNoGrowth(int rounds, const auto& round, int64_t slackMappings = 0, int64_t slackBytes = 16 << 10) {
        // With 1000 rounds, 200 go uncounted. Fewer than 5 rounds would leave no warm-up at all.
        for (int i = 0; i < rounds / 5; ++i) round();
        const Footprint before = Footprint::now();
        for (int i = 0; i < rounds; ++i) round();
        const Footprint after = Footprint::now();
        // The default slack of 16384 bytes is for all rounds together. Over 1000 rounds that is
        // about 16 bytes for each, so a block of any larger size lost in every round shows.
        EXPECT_LE(after.heapBytes - before.heapBytes, slackBytes);
        // Descriptors get no slack and must match exactly, while the heap and the mappings may
        // also shrink.
        EXPECT_EQ(after.openFiles, before.openFiles);
        EXPECT_LE(after.mappings - before.mappings, slackMappings);
    }

    void openDrawAndClose() {
        const TestDoc doc(file_, Repair::Refused);
        drawPage(doc);
        wordBytes(doc, 0);
    }

    const std::string file_ = buildPdf(variedPage());
};

TEST_F(Growth, NoneFromOpeningDrawingAndClosing) {
    expectNoGrowth(1000, [&] { openDrawAndClose(); });
}

TEST_F(Growth, NoneFromEditingMergingAndPrintingAtOnce) {
    // The allocator gives threads that meet in it regions of their own.
    constexpr int64_t regionsOfThreads = 100;
    const auto work = [&](int) {
        // Each thread opens a document of its own, and only the bytes of the file are shared.
        const TestDoc doc(file_, Repair::Refused);
        removeFirstElement(doc);
        const DocPtr both = merged({doc, doc});
        postScriptOf(both.get(), 0, 0);
        postScriptOf(both.get(), 1, 3);
    };
    // With 4 threads this makes 250 counted rounds, and so 1000 runs of the work.
    expectNoGrowth(
        1000 / threadCount, [&] { inParallel(work); }, regionsOfThreads);
}

TEST_F(Growth, NoneFromMakingFontsOfInstalledOnes) {
    using Object = Owned<QDEObject, QDERelease>;
    const QDEFontAttrs query{.name = atomOf("Liberation Sans")};
    const Object encoding(QDSysEncodingCreateFromBaseName(atom::WinAnsiEncoding, nullptr));
    // Each leaves the numbers of its objects behind, but no more.
    expectNoGrowth(100, [&] {
        const Object font(
            QDEFontCreateFromSysFontAndEncoding(QDFindSysFont(&query, sizeof query, 0), encoding.get(), 0, 0));
        // Shows that a usable font was made, as rounds that make none could not grow either.
        EXPECT_GT(QDEFontSumWidths(font.get(), asBytes("A").data(), 1), 0);
    });
}

TEST_F(Growth, NoneFromWhatIsHandedOutAndThenDestroyed) {
    const QDEFontAttrs attrs{.name = atom::Helvetica, .type = atom::Type1};
    expectNoGrowth(1000, [&] {
        const Owned<QDEObject, QDERelease> font(
            QDEFontCreate(&attrs, sizeof attrs, 0, -1, nullptr, nullptr, QUAtomNull, nullptr, 0, 0, 0));
        QabObj dict;
        QDEFontGetQabObj(font.get(), &dict);
        // The object is destroyed while the font still lives, which is released only at the end of
        // the round.
        QabObjDestroy(dict);
    });
}

TEST_F(Growth, NoneFromCarryingElementsToOtherDocuments) {
    // What they leave behind is looked through now and then.
    constexpr int64_t leftovers = 2 << 20;
    const auto carry = [&] {
        // Declared outside the block below, so the copies outlive the document that they were
        // taken from and are added to the new one after the source has closed.
        std::vector<Owned<QDEElement, QDERelease>> elements;
        {
            const TestDoc source(file_, Repair::Refused);
            const QDEContent content = QDPageAcquireQDEContent(source.page().get());
            for (int32_t index = 0; index < QDEContentGetNumElems(content); ++index)
                elements.emplace_back(QDEElementCopy(QDEContentGetElem(content, index), QDECopyState));
        }
        const TestDoc doc;
        const PagePtr page = doc.page();
        const QDEContent content = QDPageAcquireQDEContent(page.get());
        for (const auto& element : elements) QDEContentAddElem(content, INT32_MAX, element.get());
        EXPECT_TRUE(QDPageSetQDEContent(page.get()));
    };
    // The slack is 2097152 bytes over 1500 rounds, about 1400 for each, so leftovers that are
    // never cleared away fail once they exceed that.
    expectNoGrowth(1500, carry, /*slackMappings=*/0, leftovers);
}

TEST_F(Growth, NoneFromUpdatesThatLeaveAnObjectOut) {
    const TestDoc doc(file_, Repair::Refused);
    // Nothing in the document refers to this stream. The saves must neither drop it nor gather
    // more memory on its account, and it is read back at the end.
    const QabObj notLinkedYet = makeStream(doc.objects(), asBytes("for later"));
    expectNoGrowth(100, [&] {
        // Gives each save a change to write.
        QDDocSetInfo(doc, "Title", "title", 5);
        QDDocSave(doc, 0, nullptr, nullptr, nullptr, nullptr);
    });
    EXPECT_EQ(asText(*readStream(notLinkedYet, 99)), "for later");
}

TEST_F(Growth, NoneFromStoppingAndStarting) {
    expectNoGrowth(100, [&] {
        // Each round ends with the library started, as the next round and the later tests expect
        // it.
        CoreLibFin();
        ASSERT_EQ(CoreLibInit(resourceFolder().c_str()), 0);
        openDrawAndClose();
    });
}

}  // namespace
}  // namespace nimbrel::test
