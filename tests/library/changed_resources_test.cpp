// What a host changes through the objects of a document shows at once, as it will in the saved file.
#include <nimbrel/nimbrel.h>

#include "common/saved_copy.h"
#include "common/varied_page.h"
#include "objects/copy.h"

namespace nimbrel::test {
namespace {

// A ToUnicode map need not move a pixel, so the words are compared as well, and two looks are
// equal only if both parts are.
struct Look {
    Bytes pixels;
    std::string words;
    bool operator==(const Look&) const = default;
};

Look lookOf(QDDoc doc) { return {drawPage(doc).pixels, wordBytes(doc, 0)}; }

/// Puts a value, given as text, where the names lead.
void put(const TestDoc& doc, QabObj object, std::initializer_list<const char*> path, const char* value) {
    // The last name is the key to set, and the ones before it are looked up in turn: {"Font",
    // "F1", "BaseFont"} goes to Font, then to F1, and puts BaseFont there. The path must not be
    // empty, as back() needs a name.
    const std::vector<const char*> names(path);
    for (size_t i = 0; i + 1 < names.size(); ++i) object = get(object, atomOf(names[i]));
    QabDictPut(object, atomOf(names.back()), doc.parse(value));
}

void setData(QabObj stream, std::string_view data) {
    const Owned<QUStm, QUStmClose> source(QUMemStmRdOpen(data.data(), uint32_t(data.size())));
    QabStreamReplaceData(stream, source.get(), 0, nullObj, nullObj, /*encode=*/false, -1);
}

TEST(ChangedResources, ShowAsInTheSavedFile) {
    // The page uses each resource that a case below changes, or a case would have nothing to show.
    const VariedPrograms programs{.page =
                                      "/C1 cs 1 scn 0 0 30 30 re f /C3 cs 1 sc 30 0 30 30 re f "
                                      "q 30 0 0 30 60 0 cm /X2 Do Q 0 g BT /F3 30 Tf 5 40 Td (aa) Tj "
                                      "/F1 14 Tf 0 30 Td (Bab) Tj /F2 14 Tf 40 0 Td (ba) Tj ET"};
    const struct {
        const char* about;
        void (*change)(const TestDoc&);
    } cases[] = {
        {"a palette",
         [](const TestDoc& doc) {
             // The highest index is 1, so there are two entries of three bytes: 0 is FF0000 and 1
             // is 0000FF. The page paints with 1 and so turns blue.
             put(doc, get(doc.obj(3), atom::Resources), {"ColorSpace", "C3"}, "[/Indexed/DeviceRGB 1<FF00000000FF>]");
         }},
        {"a palette's own entry",
         [](const TestDoc& doc) {
             // Element 3 of an Indexed space is its table. Only this element is exchanged, while
             // the array that holds it stays the same object.
             QabArrayPut(get(get(get(doc.obj(3), atom::Resources), atom::ColorSpace), "C3"_atom), 3,
                         doc.parse("<FF00000000FF>"));
         }},
        {"a tint function", [](const TestDoc& doc) { setData(doc.obj(8), "{pop 0 1 0 0}"); }},
        {"the alternate space of a tint",
         [](const TestDoc& doc) {
             // With N 1 the function is linear: a tint of 0 gives 0 0 0 0, and a tint of 1 gives 0
             // 1 1 0.
             QabArrayPut(doc.obj(13), 3, doc.parse("<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 1 1 0]>>"));
         }},
        {"an image's space",
         [](const TestDoc& doc) { put(doc, QabStreamDict(doc.obj(11)), {"Decode"}, "[1 0 1 0 1 0 1 0]"); }},
        {"a glyph", [](const TestDoc& doc) { setData(doc.obj(7), "1000 0 0 0 800 800 d1 0 0 300 800 re f"); }},
        {"a matrix of glyphs",
         [](const TestDoc& doc) { put(doc, doc.obj(9), {"FontMatrix"}, "[.0005 0 0 .001 0 0]"); }},
        {"the name of a font",
         [](const TestDoc& doc) {
             put(doc, get(doc.obj(3), atom::Resources), {"Font", "F1", "BaseFont"}, "/Courier-Bold");
         }},
        {"an encoding",
         [](const TestDoc& doc) {
             // Code 97 becomes x and 98 becomes y, so that "Bab" keeps its B and gets other glyphs
             // after it.
             put(doc, get(doc.obj(3), atom::Resources), {"Font", "F1", "Encoding"},
                 "<</Type/Encoding/Differences[97/x/y]>>");
         }},
        {"widths",
         [](const TestDoc& doc) {
             // Both entries must change together, as Widths counts from FirstChar: 97 gets 300 and
             // 98 gets 2000. In "ba" at 14 points the b then takes 28 units and pushes the a to
             // the right.
             put(doc, get(doc.obj(3), atom::Resources), {"Font", "F2", "FirstChar"}, "97");
             put(doc, get(doc.obj(3), atom::Resources), {"Font", "F2", "Widths"}, "[300 2000]");
         }},
        {"the text of codes",
         [](const TestDoc& doc) {
             // Code 61 in hexadecimal, the letter a, now reads as the digit 1.
             QabDictPut(get(get(get(doc.obj(3), atom::Resources), atom::Font), "F1"_atom), atom::ToUnicode,
                        makeStream(doc.objects(), asBytes("beginbfchar <61><0031> endbfchar")));
         }},
    };
    for (const auto& [about, change] : cases) {
        SCOPED_TRACE(about);
        const TestDoc doc(variedPage(programs));
        // Each case has a document of its own, so no change carries over to the next.
        const Look before = lookOf(doc);
        change(doc);
        QDPageNotifyContentsDidChange(doc.page().get());
        const Look now = lookOf(doc);
        // Without a visible change, the comparison with the saved file would prove nothing.
        EXPECT_FALSE(now == before);
        // The copy is opened from its bytes alone, so its look owes nothing to what the changed
        // document holds in memory.
        const TestDoc saved(readFile(SavedCopy(doc).path()), Repair::Refused);
        EXPECT_TRUE(lookOf(saved) == now);
    }
}

}  // namespace
}  // namespace nimbrel::test
