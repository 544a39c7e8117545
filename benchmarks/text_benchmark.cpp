// The cost of a word must not grow with the number of words on its page.
#include <benchmark/benchmark.h>
#include <nimbrel/words.h>

#include "document/document.h"
#include "document/pages/page.h"
#include "objects/access.h"
#include "support/format.h"

namespace nimbrel {
namespace {

constexpr int wordsPerLine = 100;

/// Kerned words without spaces, as TeX writes them.
std::string linesOfWords(int64_t words) {
    std::string content = "BT/F 10 Tf 12 TL 10 13000 Td";
    // The division rounds down, so the number of words should be a multiple of 100. 1000 lines of
    // 12 points reach from 13000 down to 1000, within the box that findWords gives the page.
    for (int line = 0; line < words / wordsPerLine; ++line) {
        content += " T*[";
        // Numbers in TJ are thousandths of the font size to move back: at 10 points, 20 pulls the
        // rest of the word 0.2 closer, and -333 opens a gap of 3.33, the only sign of a new word.
        for (int i = 0; i < wordsPerLine; ++i) content += formatted("(w)20(ord%d)-333", i);
        content += "]TJ";
    }
    return content + " ET";
}

void findWords(benchmark::State& state) {
    const DocPtr doc(QDDocCreate());
    const QUFixedRect box = {0, 14000 * QUFixedOne, 5000 * QUFixedOne, 0};
    const PagePtr page(QDDocCreatePage(doc.get(), QDLastPage, &box));
    const QabDoc objects = doc->objects;
    const QabObj font = makeIndirectDict(
        objects, {{atom::Subtype, makeName(atom::Type1)}, {atom::BaseFont, makeName(atom::Helvetica)}});
    QabDictPut(page->object, atom::Resources, makeDict(objects, {{atom::Font, makeDict(objects, {{atom::F, font}})}}));
    QabDictPut(page->object, atom::Contents, makeStream(objects, asBytes(linesOfWords(state.range()))));

    const QDWordFinder finder = QDDocCreateWordFinderUCS(doc.get(), 0, 0, nullptr);
    int32_t count = 0;
    for (auto _ : state) {
        QDWordFinderAcquireWordList(finder, 0, nullptr, nullptr, nullptr, &count);
        QDWordFinderReleaseWordList(finder, 0);
    }
    // A finder that misses words would look fast, so the run counts as failed unless the last
    // round found them all.
    if (count != state.range()) state.SkipWithError("not all words were found");
    state.SetItemsProcessed(state.iterations() * count);
}
BENCHMARK(findWords)->Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace nimbrel
