// The random host's own documents: small, and with something of everything that hosts edit.
#pragma once

#include "common/document_fixture.h"
#include "common/varied_page.h"

namespace nimbrel::test {

struct OwnDocument {
    std::string file;
    /// Whether the pages have their resources in common, so that an edit in place shows on all of them.
    bool pagesShare = false;
};

/// What a document of letters needs: a picture, a form with a text of its own, a font and a graphics state.
inline Objects letterResources(int mark) {
    std::string samples = "\xE0\x30\x30\x30\xD0\x40\x20\x40\xE0\x10\x90\xE0" + formatted("Picture%05d", mark);
    return {stream("/Type/XObject/Subtype/Image/Width 4/Height 2/BitsPerComponent 8/ColorSpace/DeviceRGB", samples),
            stream("/Type/XObject/Subtype/Form/BBox[0 0 60 20]/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont"
                   "/Helvetica>>>>>>",
                   formatted("0 0.6 0 rg 0 0 60 20 re f 1 g BT/F 9 Tf 2 6 Td(Form%05d)Tj ET", mark)),
            "<</Type/ExtGState/ca 0.5>>"};
}

/// Three pages. Either each has resources and notes of its own, which are equal, or all have the same ones.
inline OwnDocument letters(bool pagesShare) {
    constexpr int pageCount = 3;
    Objects objects = {
        "<</Type/Catalog/Pages 2 0 R/Outlines 4 0 R/Names<</Dests<</Names[(One)[6 0 R/Fit]]>>>>"
        "/AcroForm<</Fields[]/DA(/Helv 9 Tf 0 g)>>>>",
        "", "<</Title(Letters)>>", "<</Type/Outlines/First 5 0 R/Last 5 0 R/Count 1>>",
        "<</Title(First)/Parent 4 0 R/Dest[6 0 R/Fit]>>"};
    std::string kids, resources, notes;
    for (int i = 0; i < pageCount; ++i) {
        const size_t number = objects.size() + 1;
        kids += formatted("%zu 0 R ", number);
        objects.insert(objects.end(), 2, "");
        if (i == 0 || !pagesShare) {
            const size_t first = objects.size() + 1;
            resources = formatted(
                "<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>/XObject<</I %zu 0 R/X %zu 0 R>>"
                "/ExtGState<</G %zu 0 R>>>>",
                first, first + 1, first + 2);
            for (std::string& object : letterResources(pagesShare)) objects.push_back(std::move(object));
            objects.push_back("<</Type/Annot/Subtype/Square/Rect[70 5 95 30]/C[0 0 1]/Contents(Note)/F 4/AP<</N " +
                              formatted("%zu 0 R>>>>", first + 4));
            objects.push_back(stream("/Subtype/Form/BBox[0 0 25 25]", "0 0 1 rg 0 0 25 25 re f"));
            notes = formatted("%zu 0 R", first + 5);
            objects.push_back(formatted("[%zu 0 R]", first + 3));
        }
        objects[number - 1] =
            formatted("<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]/Contents %zu 0 R/Annots ", number + 1) + notes +
            "/Resources" + resources + ">>";
        objects[number] = stream(
            "", formatted("q 40 0 0 30 5 5 cm/I Do Q q 1 0 0 1 5 40 cm/X Do Q q/G gs 1 0 0 rg 70 %d 20 20 re f Q "
                          "BT/F 10 Tf 5 80 Td(Letter %d)Tj ET",
                          40 + 10 * i, i));
    }
    objects[1] = "<</Type/Pages/Count 3/Kids[" + kids + "]>>";
    return {buildPdf(objects, "/Root 1 0 R/Info 3 0 R"), pagesShare};
}

inline std::vector<OwnDocument> ownDocuments() {
    return {letters(false), letters(true), {buildPdf(variedPage())}, {buildPdf(numberedPages(5)), true}};
}

}  // namespace nimbrel::test
