// Lexing, opening and loading: the cost per object should not depend on the size of the file.
#include <benchmark/benchmark.h>
#include <nimbrel/files.h>

#include "generated_file.h"
#include "objects/access.h"
#include "objects/read/lexer.h"

namespace nimbrel {
namespace {

constexpr std::string_view annotation =
    "<</Type/Annot/Subtype/Link/Rect[72.5 700 310.25 712.75]/Border[0 0 1]/P 1 0 R/NM(link to a page)/F 4>>";

// The file holds the same annotation count times, each as an object of its own.
TemporaryFile annotationsFile(size_t count) { return generatedFile(test::Objects(count, std::string(annotation))); }

// The file stays with the caller, so it can be opened again and again.
ObjectsPtr openObjects(QUFile file) { return ObjectsPtr(QabDocOpenFromFile({sizeof(QabDocOpenParams)}, file)); }

void lex(benchmark::State& state) {
    std::string text;
    for (int i = 0; i < 10'000; ++i) text += annotation;
    for (auto _ : state) {
        // The lexer uses up its source, so each iteration reads from a new stream. The loop below
        // does its work in the condition and stops at the end token.
        MemoryStream source(asBytes(text));
        for (QabLexer lexer(source); lexer.QabLexScan().kind != QabToken::End;) continue;
    }
    state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(lex);

void openOnly(benchmark::State& state) {
    const TemporaryFile file = annotationsFile(state.range());
    // The document is dropped at once, so closing is timed along with opening. No object is asked
    // for.
    for (auto _ : state) openObjects(file.get());
    state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(openOnly)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

void loadAll(benchmark::State& state) {
    const TemporaryFile file = annotationsFile(state.range());
    for (auto _ : state) {
        // Opened anew each time, so that no object is left loaded from the iteration before.
        const ObjectsPtr doc = openObjects(file.get());
        // Numbers start at 1, since object 0 heads the list of free objects in a PDF file.
        for (uint32_t number = 1; number <= state.range(); ++number)
            benchmark::DoNotOptimize(kindOf(QabDocGetObjByID(doc.get(), number)));
    }
    state.SetItemsProcessed(state.iterations() * state.range());
}
// The time per object should be about the same for both sizes.
BENCHMARK(loadAll)->Arg(10'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

void lookUp(benchmark::State& state) {
    const TemporaryFile file = annotationsFile(1);
    const ObjectsPtr doc = openObjects(file.get());
    // The annotation is the only object in the file and serves as its root. /F is its last key, so
    // a search from the front would pass all the others.
    const QabObj dict = QabDocGetRoot(doc.get());
    for (auto _ : state) benchmark::DoNotOptimize(getInt(dict, atom::F));
}
BENCHMARK(lookUp);

void removeOldestKeys(benchmark::State& state) {
    const ObjectsPtr doc(QabDocCreate(0));
    // The atoms are made before the timing, so the loop measures the dictionary and not the
    // formatting of names.
    std::vector<QUAtom> keys;
    for (int i = 0; i < state.range(); ++i) keys.push_back(atomOf(formatted("Key%d", i)));
    for (auto _ : state) {
        const QabObj dict = makeDict(doc.get());
        for (const QUAtom key : keys) QabDictPut(dict, key, makeInt(1));
        // Keys go in the order they came, so the oldest is always removed. Moving the rest down
        // each time would make the cost per key grow with their number.
        for (const QUAtom key : keys) QabDictRemove(dict, key);
        // Without this the document would gather a dictionary in each iteration.
        QabObjDestroy(dict);
    }
    // An item is one key put in and taken out again.
    state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(removeOldestKeys)->Arg(1'000)->Arg(100'000);

}  // namespace
}  // namespace nimbrel
