// The cost of a page must not grow with the number of pages.
#include <benchmark/benchmark.h>
#include <nimbrel/assembly.h>

#include "document/pages/page.h"
#include "generated_file.h"

namespace nimbrel {
namespace {

/// All pages under one node, the hardest shape for look-ups.
test::Objects flatPageTree(int pages) {
    // Objects are numbered from 1 by their place in the list, so page i is object i + 3 and sits
    // at objects[i + 2]; the builders below rely on this.
    std::string kids;
    for (int i = 0; i < pages; ++i) kids += formatted("%d 0 R ", i + 3);
    test::Objects objects = {"<</Type/Catalog/Pages 2 0 R>>",
                             "<</Type/Pages/MediaBox[0 0 612 792]/Kids[" + kids + formatted("]/Count %d>>", pages)};
    objects.insert(objects.end(), pages, "<</Type/Page/Parent 2 0 R>>");
    return objects;
}

// The document is opened anew in each round, so that no round gains from the look-ups of the one
// before; writing the file stays outside the timing.
void openAndAcquireEveryPage(benchmark::State& state) {
    const auto pages = int32_t(state.range());
    const TemporaryFile file = generatedFile(flatPageTree(pages));
    for (auto _ : state) {
        const DocPtr doc = openDocument(file);
        for (int32_t i = 0; i < pages; ++i)
            benchmark::DoNotOptimize(QDPageNumFromQabObj(acquirePage(doc.get(), i)->object));
    }
    state.SetItemsProcessed(state.iterations() * pages);
}
BENCHMARK(openAndAcquireEveryPage)->Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond);

void appendPages(benchmark::State& state) {
    const QUFixedRect box = {0, QUFixedOne, QUFixedOne, 0};
    for (auto _ : state) {
        const DocPtr doc(QDDocCreate());
        for (int64_t i = 0; i < state.range(); ++i) QDPageRelease(QDDocCreatePage(doc.get(), QDLastPage, &box));
    }
    state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(appendPages)->Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond);

/// Pages that share a font.
test::Objects pagesWithFont(int pages) {
    test::Objects objects = flatPageTree(pages);
    // Position 2 is just behind the two opening brackets, so the entry lands inside the
    // dictionary. The pages inherit the font from their parent. With 1000 pages, numbers 3 to 1002
    // are taken and the font is object 1003.
    objects[1].insert(2, formatted("/Resources<</Font<</F %d 0 R>>>>", pages + 3));
    objects.push_back("<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>");
    return objects;
}

/// Pages that show a layer, and have a paragraph each in one long list.
test::Objects taggedPages(int pages) {
    test::Objects objects = flatPageTree(pages);
    // The numbers are given out before the objects exist, so the calls of push_back below must
    // keep this order: for 1000 pages the layer is 1003, the root 1004, the list 1005 and the
    // paragraphs 1006 to 2005.
    const int layer = pages + 3, root = layer + 1, list = root + 1;
    std::string paragraphs, parents;
    for (int i = 0; i < pages; ++i) {
        paragraphs += formatted("%d 0 R ", list + 1 + i);
        // The parent tree maps key i, which page i names as its StructParents, to an array that is
        // indexed by marked-content number; its one entry is the paragraph of that page.
        parents += formatted("%d[%d 0 R]", i, list + 1 + i);
        objects[i + 2].insert(2, formatted("/StructParents %d", i));
    }
    objects[0].insert(2, formatted("/StructTreeRoot %d 0 R/OCProperties<</OCGs[%d 0 R]/D<<>>>>", root, layer));
    objects[1].insert(2, formatted("/Resources<</Properties<</L %d 0 R>>>>", layer));
    objects.push_back("<</Type/OCG/Name(Layer)>>");
    objects.push_back(formatted("<</Type/StructTreeRoot/K %d 0 R/ParentTree<</Nums[", list) + parents + "]>>>>");
    objects.push_back(formatted("<</S/Document/P %d 0 R/K[", root) + paragraphs + "]>>");
    // K 0 is the marked-content number that leads back here through entry 0 of the page's array in
    // the parent tree.
    for (int i = 0; i < pages; ++i) objects.push_back(formatted("<</S/P/P %d 0 R/Pg %d 0 R/K 0>>", list, i + 3));
    return objects;
}

/// Pages that have a field each, which is calculated.
test::Objects formPages(int pages) {
    test::Objects objects = flatPageTree(pages);
    std::string fields;
    for (int i = 0; i < pages; ++i) {
        // Widgets follow the pages, and one is pushed in each round, so the number matches its
        // place: for 1000 pages field 0 is object 1003.
        const int widget = pages + 3 + i;
        fields += formatted("%d 0 R ", widget);
        objects[i + 2].insert(2, formatted("/Annots[%d 0 R]", widget));
        objects.push_back(
            formatted("<</Subtype/Widget/FT/Tx/T(Sum %d)/Rect[9 9 99 20]/AA<</C<</S/JavaScript/JS(1)>>>>>>", i));
    }
    // The same list serves as CO, the calculation order, since each field has a calculation
    // script.
    objects[0].insert(2, "/AcroForm<</Fields[" + fields + "]/CO[" + fields + "]>>");
    return objects;
}

/// One call for each page, as by a host that picks pages from many documents, and turns each of them.
void insertPagesOneByOne(benchmark::State& state, test::Objects (*makeObjects)(int pages)) {
    const auto pages = int32_t(state.range());
    const TemporaryFile file = generatedFile(makeObjects(pages));
    // The source is opened once for all rounds, while each round fills a new document.
    const DocPtr source = openDocument(file);
    for (auto _ : state) {
        const DocPtr doc(QDDocCreate());
        for (int32_t i = 0; i < pages; ++i) {
            // The page goes to the end, so after i earlier calls it has index i in the new
            // document, where the next line finds it.
            QDDocInsertPages(doc.get(), QDLastPage, source.get(), i, 1, 0, nullptr, nullptr, nullptr, nullptr);
            QDPageSetRotate(acquirePage(doc.get(), i).get(), 90);
        }
    }
    state.SetItemsProcessed(state.iterations() * pages);
}
BENCHMARK_CAPTURE(insertPagesOneByOne, plain, pagesWithFont)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(insertPagesOneByOne, tagged, taggedPages)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(insertPagesOneByOne, form, formPages)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

/// Deletes all pages but one from the middle of the document, so many with each call.
void deletePages(benchmark::State& state, test::Objects (*makeObjects)(int pages)) {
    const auto pages = int32_t(state.range(0)), atOnce = int32_t(state.range(1));
    const TemporaryFile file = generatedFile(makeObjects(pages));
    for (auto _ : state) {
        const DocPtr doc = openDocument(file);
        // Stops once no more than atOnce pages are left, so the document never becomes empty. With
        // 200000 pages and 100000 at once there is a single call, for pages 50000 to 149999.
        for (int32_t left = pages; left > atOnce; left -= atOnce) {
            const int32_t first = (left - atOnce) / 2;
            QDDocDeletePages(doc.get(), first, first + atOnce - 1, nullptr, nullptr);
        }
    }
    state.SetItemsProcessed(state.iterations() * pages);
}
BENCHMARK_CAPTURE(deletePages, plain, pagesWithFont)
    ->ArgsProduct({{1000, 10000}, {1}})
    ->Args({200000, 100000})
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(deletePages, tagged, taggedPages)->ArgsProduct({{1000, 10000}, {1}})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(deletePages, form, formPages)->ArgsProduct({{1000, 10000}, {1}})->Unit(benchmark::kMillisecond);

/// A file with named destinations is merged again and again, so each name is taken already.
void mergeNamedDestinations(benchmark::State& state) {
    constexpr int names = 200;
    test::Objects objects = flatPageTree(1);
    std::string pairs;
    // Three digits with leading zeros keep the names in the sorted order that a name tree needs.
    for (int i = 0; i < names; ++i) pairs += formatted("(Chapter %03d)[3 0 R/Fit]", i);
    objects[0].insert(2, "/Names<</Dests<</Names[" + pairs + "]>>>>");
    const TemporaryFile file = generatedFile(objects);
    const DocPtr source = openDocument(file);
    for (auto _ : state) {
        const DocPtr doc(QDDocCreate());
        for (int64_t i = 0; i < state.range(); ++i)
            QDDocInsertPages(doc.get(), QDLastPage, source.get(), 0, 1, QDInsertAll, nullptr, nullptr, nullptr,
                             nullptr);
    }
    state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(mergeNamedDestinations)->Arg(100)->Arg(400)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace nimbrel
