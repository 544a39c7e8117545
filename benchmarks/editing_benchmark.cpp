// How fast a content is taken apart and written back. The time for an element must not grow with their number.
#include <benchmark/benchmark.h>
#include <nimbrel/content_system_fonts.h>

#include "document/pages/page.h"
#include "edit/parse/parser.h"
#include "edit/text/text.h"
#include "edit/write/content_writer.h"
#include "generated_file.h"
#include "objects/access.h"

namespace nimbrel {
namespace {

/// A third of the elements are texts, paths under clips of their own, and marked forms.
std::string contentOf(int elements) {
    std::string text;
    // Each pass writes three elements, so the number is rounded up to a multiple of three: 1,000
    // gives 334 passes and 1,002 elements.
    for (int i = 0; i < elements; i += 3) {
        text +=
            formatted("%d 0 0 rg BT /F%d 9 Tf 1 0 0 1 9 %d Tm [(Some) -250 (words)] TJ ET\n", i % 2, i % 50, i % 800);
        // The clip is set between q and Q, so it holds for this path only and the next element
        // starts without it.
        text += formatted("q %d 9 90 90 re W n 2 w 0 0 m 12.75 3.5 l 20.125 8 31.5 9.25 40 4.75 c S Q\n", i % 600);
        text += formatted("/P <</MCID %d>> BDC q 1 0 0 1 72.5 %d cm /X Do Q EMC\n", i, i % 800);
    }
    return text;
}

std::string fonts() {
    std::string text;
    // Must define each name that contentOf selects with i % 50, F0 to F49.
    for (int i = 0; i < 50; ++i) text += formatted("/F%d<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>", i);
    return text;
}

/// A page of so many elements.
class Page {
public:
    // The file, the document and the page are made in the order of their declarations, each from
    // the one before, and destroyed in reverse. The form is the one extra object, so /X refers to
    // it as 5 0 R.
    explicit Page(benchmark::State& state)
        : file_(generatedFile(test::onePage(contentOf(int(state.range(0))),
                                            "/Font<<" + fonts() + ">>/XObject<</X 5 0 R>>",
                                            {test::stream("/Subtype/Form/BBox[0 0 9 9]", "0 0 9 9 re f")}))),
          doc_(openDocument(file_)),
          page_(acquirePage(doc_.get(), 0)) {
        state.SetComplexityN(state.range(0));
    }

    // The content refers to its fonts and its form by name only, so the resources are needed to
    // resolve /F0 or /X.
    Ref<QDEContentRec> parse() const {
        return QDEContentParse(get(page_->object, atom::Contents), QDPageGetQabResources(page_.get()));
    }
    QDDoc doc() const { return doc_.get(); }
    QabDoc objects() const { return doc_->objects; }

private:
    TemporaryFile file_;
    DocPtr doc_;
    PagePtr page_;
};

// Reports the time of an iteration divided by the number of elements. The rate counts elements per
// second over all iterations, and the inversion turns it into seconds per element: 50 ms for
// 100,000 elements show as 500 ns. Comparing this figure for both arguments shows whether the cost
// grows with the number.
void perElement(benchmark::State& state) {
    state.counters["per element"] = benchmark::Counter(
        double(state.range(0)), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

void parse(benchmark::State& state) {
    const Page page(state);
    // The result is dropped at once, so releasing the elements is timed as well.
    for (auto _ : state) page.parse();
    perElement(state);
}
BENCHMARK(parse)->Arg(1'000)->Arg(100'000);

void write(benchmark::State& state) {
    const Page page(state);
    // Parsed once, before the loop, so that only writing is timed.
    const Ref<QDEContentRec> content = page.parse();
    for (auto _ : state) QDEContentWrite(*content, QDEWriteForPage, nullptr, page.objects());
    perElement(state);
}
BENCHMARK(write)->Arg(1'000)->Arg(100'000);

// Loops that hosts write over the elements of a page

void removeFirstElements(benchmark::State& state) {
    const Page page(state);
    for (auto _ : state) {
        // Removal empties the content, so each iteration needs a fresh one, whose parsing must not
        // count.
        state.PauseTiming();
        const Ref<QDEContentRec> content = page.parse();
        state.ResumeTiming();
        while (QDEContentGetNumElems(content.get()) > 0) QDEContentRemoveElem(content.get(), 0);
    }
    perElement(state);
}
// Taking the first element is the hardest case for an array. Moving the rest down each time would
// take about n * n / 2 moves, five thousand million for 100,000 elements.
BENCHMARK(removeFirstElements)->Arg(1'000)->Arg(100'000);

void askWhichElementsShow(benchmark::State& state) {
    const Page page(state);
    const Ref<QDEContentRec> content = page.parse();
    // Fetched once, as a host would for a whole page, so the loop times only the questions about
    // elements.
    const QDOCContext context = QDDocGetOCContext(page.doc());
    for (auto _ : state)
        for (int32_t i = 0; i < QDEContentGetNumElems(content.get()); ++i)
            QDEElementIsCurrentlyVisible(QDEContentGetElem(content.get(), i), content.get(), context);
    perElement(state);
}
// The loop asks for the count and for an element by index at each step, so both must take constant
// time for the figure to stay level.
BENCHMARK(askWhichElementsShow)->Arg(1'000)->Arg(100'000);

/// All texts of a page as one.
Ref<QDETextRec> wholeText(const Page& page) {
    const Ref<QDEContentRec> content = page.parse();
    // The runs are copied into a new text, which therefore outlives the content released on
    // return. Paths and forms are passed over, since the cast gives null for them.
    Ref<QDETextRec> text = QDEObjNew<QDETextRec>();
    for (const auto& element : content->elements)
        if (const auto* part = as<QDETextRec>(element.get()))
            std::ranges::copy(part->runs, std::back_inserter(text->runs));
    return text;
}

void readCharacters(benchmark::State& state) {
    const Page page(state);
    const Ref<QDETextRec> text = wholeText(page);
    uint8_t code[2];
    for (auto _ : state)
        for (int32_t i = 0; i < QDETextGetNumChars(text.get()); ++i) QDETextGetText(text.get(), QDETextChar, i, code);
    // The figure is per element of the page, not per character. A third of the elements are texts,
    // with the nine characters of "Some" and "words", so it covers about three characters.
    perElement(state);
}
BENCHMARK(readCharacters)->Arg(1'000)->Arg(100'000);

void replaceCharacters(benchmark::State& state) {
    const Page page(state);
    const Ref<QDETextRec> text = wholeText(page);
    // Each replacement puts one character in the place of one, so the count holds throughout the
    // loop.
    const int32_t count = QDETextGetNumChars(text.get());
    const uint8_t code = 'x';
    for (auto _ : state)
        for (int32_t i = 0; i < count; ++i) QDETextReplaceChars(text.get(), QDETextChar, i, &code, 1);
    perElement(state);
}
BENCHMARK(replaceCharacters)->Arg(1'000)->Arg(100'000);

/// Each string has a place of its own.
void addGlyphs(benchmark::State& state) {
    using Object = Owned<QDEObject, QDERelease>;
    const QDEFontAttrs query{.name = "Liberation Sans"_atom};
    const Object encoding(QDSysEncodingCreateFromCMapName(atom::Identity_H));
    const Object font(QDEFontCreateFromSysFontAndEncoding(QDFindSysFont(&query, sizeof query, 0), encoding.get(), 0,
                                                          QDEFontUnicodeText | QDEFontAnyOrdering));
    const QDEGraphicState black{};
    for (auto _ : state) {
        // Starts empty in each iteration, so the figure includes the growth of the text.
        const Ref<QDETextRec> text = QDEObjNew<QDETextRec>();
        for (int32_t i = 0; i < state.range(0); ++i) {
            // A hundred glyphs to a row, with rows counted from 1: glyph 250 is at x 50, y 3.
            const QDEGlyphRec glyph = {.code = 'A', .x = float(i % 100), .y = float(i / 100 + 1)};
            const QDEGlyphRun string = {.glyphs = &glyph, .glyphCount = 1};
            // Each string adds one character, so index i is always the end of the text and this
            // appends.
            QDETextAddGlyphs(text.get(), QDETextChar, i, &string, font.get(), &black, sizeof black, nullptr, 0,
                             &fixedIdentity, nullptr);
        }
    }
    perElement(state);
}
BENCHMARK(addGlyphs)->Arg(1'000)->Arg(100'000);

}  // namespace
}  // namespace nimbrel
