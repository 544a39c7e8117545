// The random host's own documents: small, and with something of everything that hosts edit.
#pragma once

#include <regex>

#include "common/varied_page.h"

namespace nimbrel::test {

/// The bytes of a text that is found again wherever it is stored.
inline std::string markText(int number) { return formatted("Mk%05d", number); }

/// Objects that refer to each other by name, as "@font", in place of numbers. The first is the catalog.
using NamedObjects = std::vector<std::pair<std::string, std::string>>;

inline std::string buildNamedPdf(const NamedObjects& named, const std::string& trailer) {
    const std::regex reference("@([a-z]+[0-9]*)");
    const auto numbered = [&](const std::string& text) {
        std::string result;
        auto rest = text.begin();
        for (std::sregex_iterator at(text.begin(), text.end(), reference), end; at != end; ++at) {
            const auto object = std::ranges::find(named, at->str(1), &NamedObjects::value_type::first);
            result.append(rest, text.begin() + at->position());
            result += formatted("%td 0 R", object - named.begin() + 1);
            rest = text.begin() + at->position() + at->length();
        }
        return result.append(rest, text.end());
    };
    Objects objects;
    for (const auto& [name, text] : named) objects.push_back(numbered(text));
    return buildPdf(objects, numbered(trailer));
}

/// Three pages, the first of them without annotations. Each has resources and notes of its own, which are equal, or all
/// share theirs. A hidden template looks like the first page and uses its resources.
inline std::string letters(bool shareResources) {
    NamedObjects objects = {
        {"catalog",
         "<</Type/Catalog/Pages @pages/Outlines @outlines/StructTreeRoot @structure/MarkInfo<</Marked true>>/Names<<"
         "/Dests<</Names[(First)[@page0/Fit]]>>/Templates<</Names[(Hidden)@template]>>>>/AcroForm "
         "@form/OCProperties<</OCGs[@shown @hidden]/D<</Order[@shown @hidden]/OFF[@hidden]>>"
         ">>>>"},
        {"form", std::string("<</Fields[@field1") + (shareResources ? "" : " @field2") + "]/DA(/Helv 9 Tf 0 g)>>"},
        {"pages", "<</Type/Pages/Count 3/Kids[@page0 @page1 @page2]/MediaBox[0 0 100 100]>>"},
        {"info", "<</Title(Letters)>>"},
        {"outlines", "<</Type/Outlines/First @bookmark/Last @bookmark/Count 1>>"},
        {"bookmark", "<</Title(First)/Parent @outlines/Dest[@page0/Fit]>>"},
        {"shown", "<</Type/OCG/Name(Shown)>>"},
        {"hidden", "<</Type/OCG/Name(Hidden)>>"},
        {"font", "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>"},
        {"structure",
         "<</Type/StructTreeRoot/K[@element0 @element1 @element2]/ParentTree<</Nums[0[@element0]1[@element1]"
         "2[@element2]]>>>>"}};
    const auto add = [&](const char* name, int number, std::string text) {
        objects.emplace_back(name + std::to_string(number), std::move(text));
    };
    const auto contents = [](int page) {
        return "q 40 0 0 30 5 5 cm/I Do Q q 1 0 0 1 5 40 cm/X Do Q q/G gs 1 0 0 rg 70 40 20 20 re f Q"
               "/P<</MCID 0>>BDC BT/F 10 Tf 5 80 Td(" +
               markText(100 + page) +
               ")Tj ET EMC "
               "/OC/L BDC BT/F 10 Tf 50 80 Td(Layer)Tj ET EMC/OC/M BDC BT/F 10 Tf 50 90 Td(" +
               markText(110 + page) + formatted(")Tj ET EMC q 14 0 0 9 80 65 cm/Q%d Do Q", page);
    };
    for (int i = 0; i < 3; ++i) {
        const int own = shareResources ? 0 : i;
        add("page", i,
            formatted("<</Type/Page/Parent @pages/StructParents %d/Contents @contents%d/Resources @resources%d"
                      "%s>>",
                      i, i, own,
                      i == 0           ? ""
                      : shareResources ? "/Annots @notes1"
                                       : formatted("/Annots @notes%d", i).c_str()));
        add("contents", i, stream("", contents(i)));
        add("element", i,
            formatted("<</S/P/P @structure/Pg @page%d/K 0/ActualText(%s)>>", i, markText(120 + i).c_str()));
        if (i == 1 || (i > 1 && !shareResources)) {
            add("notes", i, formatted("[@note%d @field%d]", i, i));
            add("note", i,
                formatted("<</Type/Annot/Subtype/Square/Rect[70 5 95 30]/Contents(%s)/F 4/AP<</N @look%d>>>>",
                          markText(130 + i).c_str(), i));
            // Without resources of its own, it uses those of its page.
            add("look", i,
                stream("/Subtype/Form/BBox[0 0 25 25]", "0 0 1 rg 0 0 25 25 re f q 20 0 0 20 2 2 cm/J Do Q"));
            add("field", i,
                formatted("<</Type/Annot/Subtype/Widget/FT/Tx/T(%s)/V(%s)/Rect[50 5 68 20]/F 4/AP<</N "
                          "@value%d>>>>",
                          markText(140 + i).c_str(), markText(150 + i).c_str(), i));
            add("value", i,
                form("BT/F 5 Tf 2 4 Td(" + markText(150 + i) + ")Tj ET",
                     "/BBox[0 0 18 15]/Resources<</Font<</F @font>>>>"));
        }
        add("own", i,
            stream("/Subtype/Image/Width 7/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", markText(160 + i)));
        if (own != i) continue;
        add("resources", i,
            formatted("<</Font<</F @font>>/XObject<</I @picture%d/X @form%d/J @other%d%s>>/ExtGState<</G @state%d>>"
                      "/Properties<</L @shown/M @hidden>>>>",
                      i, i, i, shareResources ? "/Q0 @own0/Q1 @own1/Q2 @own2" : formatted("/Q%d @own%d", i, i).c_str(),
                      i));
        add("picture", i,
            stream("/Subtype/Image/Width 4/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB",
                   "\xE0\x30\x30\x30\xD0\x40\x20\x40\xE0\x10\x90\xE0"));
        add("other", i,
            stream("/Subtype/Image/Width 7/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray",
                   "\x20\xE0\x20\xE0\x20\xE0\x20"));
        add("form", i,
            form("0 0.6 0 rg 0 0 60 20 re f 1 g BT/F 9 Tf 2 6 Td(Form)Tj ET",
                 "/BBox[0 0 60 20]/Resources<</Font<</F @font>>>>"));
        add("state", i, "<</Type/ExtGState/ca 0.5>>");
    }
    objects.emplace_back("template", "<</Type/Template/MediaBox[0 0 100 100]/Resources @resources0/Contents @copy>>");
    objects.emplace_back("copy", stream("", contents(0)));
    return buildNamedPdf(objects, "/Root @catalog/Info @info");
}

struct OwnDocument {
    std::string file;
    bool pagesShare = false;
};

inline std::vector<OwnDocument> ownDocuments() {
    return {{letters(false)}, {letters(true), true}, {buildPdf(variedPage())}, {buildPdf(numberedPages(5)), true}};
}

}  // namespace nimbrel::test
