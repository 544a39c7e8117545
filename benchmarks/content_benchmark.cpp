// How fast content is tokenised and interpreted, without drawing.
#include <benchmark/benchmark.h>

#include "content/context.h"
#include "objects/read/content_lexer.h"

namespace nimbrel {
namespace {

// Built on the first call and kept, so both benchmarks read the same text and views of it stay
// valid. Each line is balanced by q and Q, so the stack of graphics states does not grow over the
// 20,000 repeats.
const std::string& lineArt() {
    static const std::string content = [] {
        std::string text;
        for (int i = 0; i < 20000; ++i)
            text += "q 1 0 0 1 72.5 310.25 cm .2 .4 .6 RG 0 0 m 12.75 3.5 l 20.125 8 31.5 9.25 40 4.75 c S Q\n";
        return text;
    }();
    return content;
}

void tokenise(benchmark::State& state) {
    for (auto _ : state)
        for (ContentLexer lexer(asBytes(lineArt())); lexer.next().kind != ContentToken::Kind::End;) continue;
    state.SetBytesProcessed(state.iterations() * lineArt().size());
}
BENCHMARK(tokenise);

void interpret(benchmark::State& state) {
    QDDrawCallbacks drawNothing;
    // A new context for each iteration starts from the initial graphics state.
    for (auto _ : state) QDContentContext({.data = asBytes(lineArt())}, drawNothing).execute();
    state.SetBytesProcessed(state.iterations() * lineArt().size());
}
BENCHMARK(interpret);

}  // namespace
}  // namespace nimbrel
