// The random host's own documents: small, and with something of everything that hosts edit.
#pragma once

#include <regex>

#include "common/varied_page.h"

namespace nimbrel::test {

/// A document whose objects have names. Each begins a line, and the first is the catalog.
constexpr const char* lettersDocument = R"(
catalog <</Type/Catalog/Pages @pages/Outlines @outlines/StructTreeRoot @structure/MarkInfo<</Marked true>>/AcroForm @form
 /Names<</Dests<</Names[(First)[@page0/Fit]]>>/Templates<</Names[(Hidden)@template]>>>>
 /OCProperties<</OCGs[@shown @hidden]/D<</Order[@shown @hidden]/OFF[@hidden]>>>>>>
info <</Title(Letters)>>
pages <</Type/Pages/Count 3/Kids[@page0 @page1 @page2]/MediaBox[0 0 100 100]>>
form <</Fields[@field1 @field2]/DA(/Helv 9 Tf 0 g)>>
outlines <</Type/Outlines/First @bookmark/Last @bookmark/Count 1>>
bookmark <</Title(First)/Parent @outlines/Dest[@page0/Fit]>>
shown <</Type/OCG/Name(Shown)>>
hidden <</Type/OCG/Name(Hidden)>>
font <</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>
stamps <</Type/Font/Subtype/Type3/FontMatrix[.1 0 0 .1 0 0]/FontBBox[0 0 99 99]/FirstChar 65/LastChar 65
 /Widths[99]/Encoding<</Differences[65/A]>>/CharProcs<</A @stamp>>>>
stamp <<>>stream 99 0 d0 80 0 0 60 0 0 cm/J Do
structure <</Type/StructTreeRoot/K[@element0 @element1 @element2]
 /ParentTree<</Nums[0[@element0]1[@element1]2[@element2]]>>>>
template <</Type/Template/MediaBox[0 0 100 100]/Resources @resources0/Contents @contents0>>
)";

/// The objects of one of its three pages, whose number stands for every '#'. The text "Mk" and digits is found wherever
/// it is stored. The form, the stamps of a font and the look of the note have no resources of their own, and use those
/// of their page.
constexpr const char* lettersPage = R"(
page# <</Type/Page/Parent @pages/StructParents #/Contents @contents#/Resources @resources#/Annots @notes#>>
contents# <<>>stream q 40 0 0 30 5 5 cm/I Do Q q 1 0 0 1 5 40 cm/X Do Q q/G gs 1 0 0 rg 70 40 20 20 re f Q
 /P<</MCID 0>>BDC BT/F 10 Tf 5 80 Td(Mk0010#)Tj ET EMC /OC/L BDC BT/F 10 Tf 50 80 Td(Layer)Tj ET EMC
 /OC/M BDC BT/F 10 Tf 50 90 Td(Mk0011#)Tj ET EMC q 14 0 0 9 80 65 cm/Q# Do Q BT/T 1 Tf 20 60 Td(A)Tj ET
element# <</S/P/P @structure/Pg @page#/K 0/ActualText(Mk0012#)>>
resources# <</Font<</F @font/T @stamps>>/XObject<</I @picture#/X @form#/J @other#/Q# @own#>>/ExtGState<</G @state#>>
 /Properties<</L @shown/M @hidden>>>>
picture# <</Subtype/Image/Width 4/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB>>stream ~000~000~ z~
other# <</Subtype/Image/Width 7/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray>>stream !~!~!~!
own# <</Subtype/Image/Width 7/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray>>stream Mk0016#
form# <</Subtype/Form/BBox[0 0 60 20]>>stream
  0 0.6 0 rg 0 0 60 20 re f 1 g BT/F 9 Tf 2 6 Td(Form)Tj ET
state# <</Type/ExtGState/ca 0.5>>
notes# [@note# @field#]
note# <</Type/Annot/Subtype/Square/Rect[70 5 95 30]/Contents(Mk0013#)/F 4/AP<</N @look#>>>>
look# <</Subtype/Form/BBox[0 0 25 25]>>stream 0 0 1 rg 0 0 25 25 re f q 20 0 0 20 2 2 cm/J Do Q
field# <</Type/Annot/Subtype/Widget/FT/Tx/T(Mk0014#)/V(Mk0015#)/Rect[50 5 68 20]/F 4/AP<</N @value#>>>>
value# <</Subtype/Form/BBox[0 0 18 15]/Resources<</Font<</F @font>>>>>>stream BT/F 5 Tf 2 4 Td(Mk0015#)Tj ET
)";

/// Three pages, the first of them without annotations. Each has resources and notes of its own, which are equal, or all
/// share theirs. A hidden template looks like the first page and uses its resources.
inline std::string letters(bool shareResources) {
    std::string text = lettersDocument;
    for (const char* page : {"0", "1", "2"}) text += std::regex_replace(lettersPage, std::regex("#"), page);
    const auto replace = [&](const std::string& pattern, const std::string& with) {
        text = std::regex_replace(text, std::regex(pattern), with);
    };
    replace("\n ", "");
    replace("/Annots @notes0", "");
    if (shareResources) {
        replace("@resources[12]", "@resources0");
        replace("/Q0 @own0", "/Q0 @own0/Q1 @own1/Q2 @own2");
        replace("@notes2", "@notes1");
        replace(" @field2]/DA", "]/DA");
    }
    int objectNumber = 0;
    std::istringstream names(text), lines;
    for (std::string name, value; names >> name && std::getline(names, value);)
        replace('@' + name + "\\b", formatted("%d 0 R", ++objectNumber));
    lines.str(text);
    Objects objects;
    for (std::string name, value; lines >> name && std::getline(lines, value);) {
        const size_t data = value.find(">>stream ");
        objects.push_back(data == value.npos ? value : stream(value.substr(3, data - 3), value.substr(data + 9)));
    }
    return buildPdf(objects, "/Root 1 0 R/Info 2 0 R");
}

struct OwnDocument {
    std::string file;
    bool pagesShare = false;
};

inline const std::vector<OwnDocument>& ownDocuments() {
    static const std::vector<OwnDocument> documents = {
        {letters(false)}, {letters(true), true}, {buildPdf(variedPage())}, {buildPdf(numberedPages(5)), true}};
    return documents;
}

}  // namespace nimbrel::test
