// Lexing, opening and loading: the cost per object should not depend on the size of the file.
#include <benchmark/benchmark.h>
#include <nimbrel/files.h>

#include "objects/access.h"
#include "objects/document_record.h"
#include "objects/lexer.h"
#include "objects/writer.h"

namespace nimbrel {
namespace {

constexpr std::string_view annotation =
    "<</Type/Annot/Subtype/Link/Rect[72.5 700 310.25 712.75]/Border[0 0 1]/P 1 0 R/NM(link to a page)/F 4>>";

/// A file of `count` annotations, which is deleted when it closes.
TemporaryFile generatedFile(uint32_t count) {
    TemporaryFile file(QUFileSysOpenTempFile(nullptr, nullptr, fileMode::UpdateNew));
    QabOutput out(file.get());
    out.write("%PDF-1.7\n");
    std::vector<uint32_t> offsets{0};
    for (uint32_t number = 1; number <= count; ++number)
        offsets.push_back(QabDocWriteFormat(out, "%u 0 obj\n%s\nendobj\n", number, annotation.data()));
    const uint32_t table = QabDocWriteFormat(out, "xref\n0 %u\n", count + 1);
    for (const uint32_t offset : offsets) QabDocWriteFormat(out, "%010u 00000 %c \n", offset, offset ? 'n' : 'f');
    QabDocWriteFormat(out, "trailer<</Size %u/Root 1 0 R>>\nstartxref\n%u\n%%%%EOF\n", count + 1, table);
    out.flush();
    return file;
}

QabDocPtr openDocument(QUFile file) { return QabDocPtr(QabDocOpenFromFile({sizeof(QabDocOpenParams)}, file)); }

void lex(benchmark::State& state) {
    std::string text;
    for (int i = 0; i < 10'000; ++i) text += annotation;
    for (auto _ : state) {
        MemoryStream source(asBytes(text));
        for (QabLexer lexer(source); lexer.QabLexScan().kind != QabToken::End;) continue;
    }
    state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(lex);

void openOnly(benchmark::State& state) {
    const TemporaryFile file = generatedFile(state.range());
    for (auto _ : state) openDocument(file.get());
    state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(openOnly)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

void loadAll(benchmark::State& state) {
    const TemporaryFile file = generatedFile(state.range());
    for (auto _ : state) {
        const QabDocPtr doc = openDocument(file.get());
        for (uint32_t number = 1; number <= state.range(); ++number)
            benchmark::DoNotOptimize(kindOf(QabDocGetObjByID(doc.get(), number)));
    }
    state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(loadAll)->Arg(10'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

void lookUp(benchmark::State& state) {
    const TemporaryFile file = generatedFile(1);
    const QabDocPtr doc = openDocument(file.get());
    const QabObj dict = QabDocGetRoot(doc.get());
    for (auto _ : state) benchmark::DoNotOptimize(getInt(dict, atom::F));
}
BENCHMARK(lookUp);

}  // namespace
}  // namespace nimbrel
