// A document that says in many places what is on one of its pages.
#pragma once

#include "common/document_fixture.h"

namespace nimbrel::test {

/// Two pages, of which the second has a text, a form, a note, a link and a field, all on a layer that is off. The
/// structure, the outline, the form and the first page lead to them. Each secret word says what it belongs to.
inline Objects pagesWithSecrets() {
    Objects objects =
        numberedPages(2,
                      "/AcroForm<</Fields[9 0 R]/CO[9 0 R]/XFA 25 0 R>>/StructTreeRoot 12 0 R/Outlines 23 0 R"
                      "/OCProperties<</OCGs[19 0 R]/D<</OFF[19 0 R]>>>>");
    objects[2].insert(2, "/StructParents 0/Annots[7 0 R]");
    objects[3] = stream("", "/P<</MCID 0>>BDC BT/F 12 Tf 10 50 Td(Kept)Tj ET EMC");
    objects[4].insert(2,
                      "/StructParents 1/PieceInfo<</App<</Private(SecretText)>>>>/Annots[8 0 R 10 0 R 9 0 R 11 0 R]"
                      "/Resources<</Font<</F 21 0 R>>/XObject<</X 20 0 R>>/Properties<</L 19 0 R>>>>");
    objects[5] =
        stream("",
               "/P<</MCID 0>>BDC BT/F 12 Tf 10 50 Td(Public)Tj ET/OC/L BDC 0 0 9 9 re f EMC EMC/OC/L BDC/Figure<</MCID "
               "1>>BDC BT/F 12 Tf"
               "(SecretText)Tj ET EMC/X Do EMC/P<</MCID 2/Alt(SecretText)>>BDC/OC/L BDC BT/F 9 Tf(SecretText)Tj ET EMC "
               "EMC/Span<</ActualText(SecretText)>>BDC 0 0 9 9 re f/OC/L BDC 9 9 9 9 re f EMC EMC");
    const std::string hidden = "/Rect[10 10 40 40]/OC 19 0 R/AP<</N 22 0 R>>";
    const Objects extra = {
        "<</Subtype/Text/Rect[0 0 9 9]/IRT 8 0 R/A<</S/Hide/T[9 0 R 8 0 R]>>>>",
        "<</Subtype/Text/Contents(SecretNote)/Popup 10 0 R" + hidden + ">>",
        "<</Subtype/Widget/FT/Tx/T(SecretField)/V(SecretField)" + hidden + ">>",
        "<</Subtype/Popup/Parent 8 0 R/Contents(SecretNote)/Rect[0 0 9 9]>>",
        "<</Subtype/Link/Contents(SecretNote)/StructParent 2" + hidden + ">>",
        "<</Type/StructTreeRoot/K[13 0 R 14 0 R]/ParentTree<</Nums[0[15 0 R]1[15 0 R 14 0 R 16 0 R]2 17 0 R 3[18 0 "
        "R]]>>"
        "/IDTree<</Names[(SecretId1)14 0 R(SecretId2)16 0 R(kept)15 0 R]>>>>",
        "<</S/Document/T(Kept)/P 12 0 R/K[15 0 R 16 0 R 17 0 R 18 0 R]>>",
        "<</S/Figure/P 12 0 R/Pg 5 0 R/K 1/ID(SecretId1)/Alt(SecretText)/A<</O/UserProperties/P[(SecretText)]>>>>",
        "<</S/P/P 13 0 R/Pg 3 0 R/K[0<</Type/MCR/Pg 5 0 R/MCID 0>>]/ID(kept)/ActualText(SecretText)>>",
        "<</S/P/P 13 0 R/Pg 5 0 R/K 2/ID(SecretId2)/ActualText(SecretText)/T(SecretText)>>",
        "<</S/Link/P 13 0 R/Alt(SecretNote)/K<</Type/OBJR/Pg 5 0 R/Obj 11 0 R>>>>",
        "<</S/Sect/T(SecretText)/P 13 0 R/K[<</S/P/P 18 0 R/Alt(SecretText)/K<</Type/MCR/Pg 5 0 R/Stm 20 0 R/MCID 0>>>>"
        "<</S/TD/P 18 0 R>>]>>",
        "<</Type/OCG/Name(Layer)>>",
        stream("/Type/XObject/Subtype/Form/BBox[0 0 99 99]/StructParents 3/Resources<</Font<</F 21 0 R>>>>",
               "/P<</MCID 0>>BDC BT/F 9 Tf(SecretText)Tj ET EMC"),
        "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
        form("1 0 0 rg 0 0 100 100 re f"),
        "<</First 24 0 R/Last 24 0 R/Count 1>>",
        "<</Title(Kept)/Parent 23 0 R/SE 16 0 R>>",
        stream("", "<field>SecretField</field>"),
    };
    objects.insert(objects.end(), extra.begin(), extra.end());
    return objects;
}

}  // namespace nimbrel::test
