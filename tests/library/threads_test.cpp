// What hosts may do on several threads at once. The tsan preset is the real judge of these.
#include <nimbrel/nimbrel.h>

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

TEST(Threads, PagesOfOneDocumentAreDrawnAndSearchedAsTheyAreAlone) {
    Objects objects = variedPage();
    std::string kids;
    for (int i = 0; i < threadCount; ++i) {
        objects.push_back(objects[2]);
        kids += formatted("%zu 0 R ", objects.size());
    }
    objects[1] = "<</Type/Pages/Kids[" + kids + formatted("]/Count %d>>", threadCount);

    const TestDoc doc(objects);
    std::vector<Bytes> pixels(threadCount);
    std::vector<std::string> words(threadCount);
    inParallel([&](int number) {
        // Others may be drawing the page that one searches.
        words[number] = wordBytes(doc, (number + 1) % threadCount);
        const PagePtr page = doc.page(number);
        Picture picture(page.get());
        picture.draw(page.get());
        pixels[number] = picture.pixels;
    });
    const TestDoc single(variedPage());
    const Picture alone = drawPage(single);
    for (const Bytes& drawn : pixels) EXPECT_EQ(alone.differences(drawn), 0u);
    for (const std::string& found : words) EXPECT_EQ(found, wordBytes(single, 0));
}

using Object = Owned<QDEObject, QDERelease>;

Object fontOfInstalled(const char* name) {
    const QDEFontAttrs query{.name = atomOf(name)};
    const QDEFontFromSysFontParams params{
        .size = sizeof params, .flags = QDEFontEmbed | QDEFontSubset, .encoding = atom::WinAnsiEncoding};
    return Object(QDEFontCreateFromSysFontWithParams(QDFindSysFont(&query, sizeof query, 0), &params));
}

void addText(QDEContent content, QDEFont font, std::string_view text) {
    QDEGraphicState state;
    QDEDefaultGState(&state, sizeof state);
    const Object fillSpace(state.fillColor.space), strokeSpace(state.strokeColor.space);
    const QDETextState size{.fontSize = 12 * QUFixedOne};
    const QUFixedMatrix place{QUFixedOne, 0, 0, QUFixedOne, 5 * QUFixedOne, 80 * QUFixedOne};
    const Object element(QDETextCreate());
    QDETextAdd(element.get(), QDETextRun, 0, asBytes(text).data(), uint32_t(text.size()), font, &state, sizeof state,
               &size, sizeof size, &place, nullptr);
    QDEContentAddElem(content, QDEContentGetNumElems(content), element.get());
}

// As servers do that fill in one form for everybody.
TEST(Threads, DocumentsShareATemplateAFontAndAnImage) {
    Objects objects = variedPage();
    const auto first = int(objects.size());
    std::string fields;
    for (int i = 1; i <= 9; ++i) {
        objects.push_back(formatted("<</Type/Annot/Subtype/Widget/FT/Tx/T(%d)/Rect[0 0 9 9]/P 3 0 R>>", i));
        fields += formatted("%d 0 R ", first + i);
    }
    objects[0].insert(2, "/AcroForm<</Fields[" + fields + "]/CO[" + fields + "]>>");
    objects[2].insert(2, "/Annots[" + fields + "]");
    const TestDoc form(objects);
    const Object font = fontOfInstalled("Liberation Sans"), rgb(QDEColorSpaceCreateFromName(atom::DeviceRGB));
    const QDEImageAttrs attrs{.flags = QDEImageExternal, .width = 1, .height = 1, .bitsPerComponent = 8};
    const QUFixedMatrix place{20 * QUFixedOne, 0, 0, 20 * QUFixedOne, 70 * QUFixedOne, 70 * QUFixedOne};
    const Object image(QDEImageCreate(&attrs, sizeof attrs, &place, 0, rgb.get(), nullptr, nullptr, nullptr,
                                      asBytes("abc").data(), 3));

    expectSameInParallel([&](int number) {
        const DocPtr doc = merged({form});
        const PagePtr page = acquirePage(doc.get(), 0);
        const QDEContent content = QDPageAcquireQDEContent(page.get());
        addText(content, font.get(), std::to_string(number));
        QDEContentAddElem(content, QDEContentGetNumElems(content), image.get());
        EXPECT_TRUE(QDPageSetQDEContent(page.get()));
        QDPageReleaseQDEContent(page.get());
        QDEFontEmbedNow(font.get(), doc->objects);
        EXPECT_EQ(lengthOf(get(get(catalogOf(doc.get()), atom::AcroForm), "CO"_atom)), 9u);
        return drawPage(doc.get()).pixels;
    });
}

}  // namespace
}  // namespace nimbrel::test
