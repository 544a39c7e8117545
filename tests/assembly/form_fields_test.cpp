// The form fields of inserted pages.
#include <nimbrel/annotations.h>
#include <nimbrel/assembly.h>

#include "common/saved_copy.h"
#include "common/small_bounds.h"
#include "document/pages/inherited.h"
#include "objects/object_text.h"
#include "platform/code_page_conversion.h"
#include "support/text/pdf_text.h"

namespace nimbrel::test {
namespace {

/// A document whose only page shows the widgets, which are objects 5 and up. Their appearances are form 100.
Objects form(const std::string& fields, const std::vector<std::string>& widgets, const std::string& formEntries = "") {
    Objects objects = numberedPages(1, "/AcroForm<</Fields[" + fields + "]" + formEntries + ">>");
    std::string annots;
    for (size_t i = 0; i < widgets.size(); ++i) {
        // An entry with kids stands for a field that has no widget of its own. It takes a number
        // like the others but is not shown on the page.
        const bool isWidget = widgets[i].find("/Kids") == std::string::npos;
        if (isWidget) annots += formatted("%zu 0 R ", 5 + i);
        objects.push_back((isWidget ? "<</Subtype/Widget/P 3 0 R/Rect[9 9 20 20]" : "<<") + widgets[i] + ">>");
    }
    objects[2].insert(2, "/Annots[" + annots + "]");
    return objects;
}

// For "Yes" this gives /AS/Yes with the appearances Yes and Off. Both are object 4, since only the
// names of the states matter here.
std::string states(const std::string& on) { return "/AS/" + on + "/AP<</N<</" + on + " 4 0 R/Off 4 0 R>>>>"; }

/// A field with its type, value, options and kids: widgets as "w", or as the state that they show.
std::string describe(QabObj field) {
    std::string text;
    // Names are compared as decoded text, so that one in UTF-16 and one in single bytes read
    // alike.
    if (const auto name = getString(field, atom::T)) text = toUtf8(decodePdfText(*name).unicode);
    // A field without a name is shown by its state, or as "w" if it has none.
    if (text.empty()) text = has(field, atom::AS) ? std::string(atomName(*getName(field, atom::AS))) : "w";
    // Only a type of the field's own is shown. One that it inherits appears at the ancestor that
    // holds it.
    if (const auto type = getName(field, atom::FT)) text += ":" + std::string(atomName(*type));
    if (has(field, atom::V)) text += "=" + textOf(get(field, atom::V));
    if (has(field, atom::Opt)) text += textOf(get(field, atom::Opt));
    const std::vector<QabObj> kids = elementsOf(get(field, atom::Kids));
    if (kids.empty()) return text;
    text += "{";
    for (const QabObj kid : kids) {
        // The link back is checked for each kid along the way, so a description that matches also
        // vouches for the parents.
        EXPECT_TRUE(QabObjEqual(get(kid, atom::Parent), field));
        // Kids are told apart by their identity, which leaves out the space before the first: {w
        // w}.
        text += (kid.bits == kids.front().bits ? "" : " ") + describe(kid);
    }
    return text + "}";
}

std::string describeForm(QDDoc doc) {
    std::string text;
    for (const QabObj field : elementsOf(get(get(catalogOf(doc), atom::AcroForm), atom::Fields)))
        text += (text.empty() ? "" : " ") + describe(field);
    return text;
}

// Counts the annotations of whatever kind. In these documents they are mostly widgets.
size_t widgetsOn(QDDoc doc, int32_t page) { return lengthOf(get(QDDocGetPageObjByNum(doc, page), atom::Annots)); }

// Puts all pages of the source behind the last page of the document. A target of one page thus has
// the first inserted page at index 1.
void append(QDDoc doc, QDDoc source, uint16_t flags = 0) {
    QDDocInsertPages(doc, QDLastPage, source, 0, QDAllPages, flags, nullptr, nullptr, nullptr, nullptr);
}

// The value is left open, so that a test completes it with "old)" and can add further entries
// behind the bracket.
const std::string text = "/FT/Tx/T(Name)/V(";

TEST(InsertedFields, TakeTheirPlaceByName) {
    // A kid of object 5 that shows its state On.
    const std::string button = "/Parent 5 0 R" + states("On");
    struct Case {
        Objects target, source;
        std::string fields;
        // The number of annotations expected on the first inserted page.
        size_t placed;
    };
    // Fields of one name and type become one field that keeps the target's value, with the widgets
    // of both as kids. Otherwise the newcomer gets a number that is free in both documents: the
    // button Name becomes Name_0002, because the source has a Name_0001 of its own.
    const Case cases[] = {
        {numberedPages(1), form("5 0 R", {text + "new)"}), "Name:Tx=(new)", 1},
        {form("5 0 R", {text + "old)"}), form("5 0 R", {text + "new)"}), "Name:Tx=(old){w w}", 1},
        // A form that was filled in comes behind an empty one.
        {form("5 0 R", {text + ")"}), form("5 0 R", {text + "new)"}), "Name:Tx=(new){w w}", 1},
        {form("5 0 R", {"/FT/Btn/T(b)/V/Off" + replaced(states("Yes"), "/AS/Yes", "/AS/Off")}),
         form("5 0 R", {"/FT/Btn/T(b)/V/Yes" + states("Yes")}), "b:Btn=/Yes{Off Yes}", 1},
        // A name in another encoding, and one that holds the byte of a full stop.
        {form("5 0 R", {text + "old)"}), form("5 0 R", {"/FT/Tx/T<FEFF004E0061006D0065>"}), "Name:Tx=(old){w w}", 1},
        {form("5 0 R", {"/FT/Tx/T<FEFF2E2E>"}), form("5 0 R", {"/FT/Tx/T<FEFF2E2E>"}), "⸮:Tx{w w}", 1},
        // A field of another kind, two widgets of which stay together, and a further signature to sign.
        {form("5 0 R", {text + "old)"}),
         form("5 0 R 8 0 R", {"/FT/Btn/T(Name)/V/On/Kids[6 0 R 7 0 R]", button, button, "/FT/Tx/T(Name_0001)"}),
         "Name:Tx=(old) Name_0002:Btn=/On{On On} Name_0001:Tx", 3},
        {form("5 0 R", {"/FT/Sig/T(s)"}), form("5 0 R", {"/FT/Sig/T(s)"}), "s:Sig s_0001:Sig", 1},
        // The type comes from two levels up. An unnamed field of the target is in nobody's way.
        {form("5 0 R 6 0 R", {"/FT/Tx", "/T(a)/Kids[7 0 R]", "/T(b)/Parent 6 0 R/FT/Tx"}),
         form("5 0 R", {"/T(a)/FT/Tx/Kids[6 0 R]", "/T(c)/Parent 5 0 R/Kids[7 0 R]", "/T(d)/Parent 6 0 R"}),
         "w:Tx a{b:Tx c{d:Tx}}", 1},
        // A field where the target has a group, and a group where it has a field, whose members stay together.
        {form("5 0 R 7 0 R", {"/T(a)/Kids[6 0 R]", "/T(b)/Parent 5 0 R/FT/Tx", "/T(c)/FT/Tx"}),
         form("5 0 R 6 0 R 9 0 R",
              {"/T(a)/FT/Tx/V(1)", "/T(c)/Kids[7 0 R 8 0 R]", "/T(d)/FT/Tx/V(2)/Parent 6 0 R",
               "/T(e)/FT/Tx/V(3)/Parent 6 0 R", "/T(c_0001)/Kids[10 0 R]", "/T(e)/FT/Tx/V(4)/Parent 9 0 R"}),
         "a{b:Tx} c:Tx a_0001:Tx=(1) c_0002{d:Tx=(2) e:Tx=(3)} c_0001{e:Tx=(4)}", 4},
        // Some widgets name their page as their parent.
        {form("5 0 R", {text + "old)/Parent 3 0 R"}), form("5 0 R", {text + "new)/Parent 3 0 R"}), "Name:Tx=(old){w w}",
         1},
        // No name, and no type.
        {numberedPages(1), form("5 0 R 6 0 R 7 0 R", {"/FT/Tx", "/T(e)", "/T(f)/FT/Tx"}), "f:Tx", 1},
    };
    for (const Case& test : cases) {
        const TestDoc doc(test.target), source(test.source);
        append(doc, source);
        EXPECT_EQ(describeForm(doc), test.fields);
        EXPECT_EQ(widgetsOn(doc, 1), test.placed);
        // An outside program must accept the saved result too, which covers faults that the
        // description does not show.
        EXPECT_TRUE(passesQpdfCheck(SavedCopy(doc).path()));
    }
}

// The target has a text field Name and a text field g, so the source's button Name and its group g
// must both be renamed.
TEST(InsertedFields, TakeActionsAlongToANewName) {
    const TestDoc doc(form("5 0 R 6 0 R", {text + ")", "/FT/Tx/T(g)"}));
    const TestDoc source(
        form("5 0 R 6 0 R", {"/FT/Btn/Ff 65536/T(Name)/A<</S/ResetForm/Fields[(Name)(Other)(g)6 0 R]>>",
                             "/T(g)/Kids[7 0 R]", "/FT/Tx/T(h)/Parent 6 0 R"}));
    append(doc, source);
    // The button is the first annotation of the inserted page, since the group g has no widget of
    // its own.
    const QabObj button = at(get(QDDocGetPageObjByNum(doc, 1), atom::Annots), 0);
    // Names in the action follow the renaming, and the reference to object 6 turns into the new
    // name of that group. Other belongs to no field here and stays as it is.
    EXPECT_EQ(textOf(get(get(button, atom::A), atom::Fields)), "[(Name_0001)(Other)(g_0001)(g_0001)]");
}

TEST(InsertedFields, GoByTheNamesThatAHostHasGivenSince) {
    const TestDoc doc(form("5 0 R", {text + "1)"})), source(form("5 0 R", {text + "2)"}));
    append(doc, source);
    const QabObj field = at(get(get(catalogOf(doc), atom::AcroForm), atom::Fields), 0);
    // The second insertion must join this field and leave the value (3) alone.
    QabDictPut(field, atom::V, doc.parse("(3)"));
    append(doc, source);
    // After this the name is free again, so the third insertion brings a field of its own. An
    // index of names kept from the earlier insertions would join it to the renamed field.
    QabDictPut(field, atom::T, doc.parse("(Other)"));
    append(doc, source);
    EXPECT_EQ(describeForm(doc), "Other:Tx=(3){w w w} Name:Tx=(2)");
}

TEST(InsertedFields, AreNotLeftOutInSilence) {
    // One long value that many fields inherit, or name that they have in common.
    const std::string longText(10'000, 'x');
    // The first entry of each list has an empty Kids, which makes form() treat it as a field
    // without a widget. The others find it through Parent.
    std::vector<std::string> heirs = {"/FT/Tx/T(a)/Kids[]/V(" + longText + ")"},
                             members = {"/Kids[]/T(" + longText + ")"};
    // A copy of the 10,000 bytes for each of 1000 fields comes to ten million, well over the bound
    // of four million set below.
    for (int i = 0; i < 1000; ++i) {
        heirs.push_back(formatted("/Parent 5 0 R/T(%d)", i));
        members.push_back("/FT/Tx" + heirs.back());
    }
    for (const auto& widgets : {heirs, members}) {
        const TestDoc doc(numberedPages(1)), source(form("5 0 R", widgets));
        // The bound is set once both documents exist, so that it weighs on the insertion and not
        // on building them.
        const SmallBounds bounds({.bytes = 4'000'000});
        // Running out of memory has to be reported to the caller. Fields that went missing without
        // an error would fail this test.
        EXPECT_RAISES(error::OutOfMemory, append(doc, source));
    }
}

TEST(InsertedFields, CostByTheirNumber) {
    // Both documents have the same 10,000 names, so each field has to find its partner. Comparing
    // each with each would take a hundred million steps.
    constexpr int count = 10'000;
    std::string fields;
    std::vector<std::string> widgets;
    for (int i = 0; i < count; ++i) {
        fields += formatted("%d 0 R ", 5 + i);
        widgets.push_back(formatted("/FT/Tx/T(%d)", i));
    }
    const Objects objects = form(fields, widgets);
    const TestDoc doc(objects), source(objects);
    const SmallBounds bounds({.milliseconds = 3000});
    append(doc, source);
    EXPECT_EQ(widgetsOn(doc, 1), size_t(count));
}

TEST(InsertedFields, KeepWhatButtonsHaveChosen) {
    // Makes a field, object 5, with three buttons, objects 6 to 8. Each has a state name of its
    // own, but only the chosen one shows it.
    const auto group = [](const std::string& entries, const std::array<const char*, 3>& names, const char* shown) {
        std::vector<std::string> widgets = {"/T(r)/FT/Btn/Kids[6 0 R 7 0 R 8 0 R]/V/" + std::string(shown) + entries};
        // Each name is turned into a string here, so that the comparison with shown goes by
        // characters and not by pointers.
        for (const std::string name : names)
            widgets.push_back(
                replaced("/Parent 5 0 R" + states(name), "/AS/" + name, name == shown ? "/AS/" + name : "/AS/Off"));
        return form("5 0 R", widgets);
    };
    const std::string radio = "/Ff 32768";
    Objects unlisted = group(radio + "/Opt[(x)(y)(z)]", {"0", "1", "2"}, "1");
    // Object 5 now lists no kids, and the buttons are tied to it only by their Parent.
    unlisted[4] = replaced(unlisted[4], "6 0 R 7 0 R 8 0 R", "");
    // States are renamed to the position of the button, and the former names are kept as options
    // unless the field has options already. With 2, 0 and 1, the chosen "0" is in position 1 and
    // becomes /1.
    const std::pair<Objects, std::string> cases[] = {
        {group(radio, {"x", "y", "z"}, "y"), "r:Btn=/1[(x)(y)(z)]{Off 1 Off}"},
        {group(radio, {"2", "0", "1"}, "0"), "r:Btn=/1[(2)(0)(1)]{Off 1 Off}"},
        {group(radio + "/Opt[(x)(x)(y)]", {"0", "1", "2"}, "1"), "r:Btn=/1[(x)(x)(y)]{Off 1 Off}"},
        {group(radio + "/Opt[(x)<FEFF03B1>(z)]", {"0", "1", "2"}, "1"), "r:Btn=/1[(x)(\xFE\xFF\x3\xB1)(z)]{Off 1 Off}"},
        {unlisted, "r:Btn=/1[(x)(y)(z)]{Off 1 Off}"},
    };
    for (const auto& [objects, fields] : cases) {
        const TestDoc doc(numberedPages(1)), source(objects);
        append(doc, source);
        EXPECT_EQ(describeForm(doc), fields);
        // The form that is there keeps its choice, which the widgets that join it show too.
        append(doc, source);
        EXPECT_EQ(widgetsOn(doc, 2), 3u);
        EXPECT_TRUE(describeForm(doc).starts_with("r:Btn=/1["));
        // The second set joins behind the first, and its middle button shows the state 1 as well.
        EXPECT_TRUE(describeForm(doc).ends_with("{Off 1 Off Off 1 Off}"));
    }
}

TEST(InsertedFields, BringTheChosenButtonOnAPageOfItsOwn) {
    Objects objects = numberedPages(2, "/AcroForm<</Fields[7 0 R]>>");
    objects[2].insert(2, "/Annots[8 0 R]");
    objects[4].insert(2, "/Annots[9 0 R]");
    // One field has a button on each page and y as its value. The page with y can therefore come
    // later than the one with x, or without it.
    objects.push_back("<</T(r)/FT/Btn/Ff 32768/V/y/Kids[8 0 R 9 0 R]>>");
    objects.push_back("<</Subtype/Widget/Parent 7 0 R" + replaced(states("x"), "/AS/x", "/AS/Off") + ">>");
    objects.push_back("<</Subtype/Widget/Parent 7 0 R" + states("y") + ">>");
    const TestDoc source(objects), doc(numberedPages(1));
    // The first page brings only the button that is off, and the second is inserted twice.
    for (const int32_t page : {0, 1, 1})
        QDDocInsertPages(doc, QDLastPage, source, page, 1, 0, nullptr, nullptr, nullptr, nullptr);
    // Both copies of y share the state 1, the position of the first y among the options, although
    // each has an option of its own.
    EXPECT_EQ(describeForm(doc), "r:Btn=/1[(x)(y)(y)]{Off 1 1}");

    // The states of the marks that stay are numbered like their options.
    QDDocDeletePages(doc, 1, 1, nullptr, nullptr);
    // With x gone, the options are (y)(y) and the state is 0. The x that comes back is added
    // behind them.
    QDDocInsertPages(doc, QDLastPage, source, 0, 1, 0, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(describeForm(doc), "r:Btn=/0[(y)(y)(x)]{0 0 Off}");
    QDDocDeletePages(doc, 1, 2, nullptr, nullptr);
    // Both buttons that showed the choice are gone, so the value falls back to Off and one option
    // remains.
    EXPECT_EQ(describeForm(doc), "r:Btn=/Off[(x)]{Off}");
}

TEST(DeletedPages, LeaveNothingOfTheirAnnotationsAndForms) {
    // Field 8 has its only widget on the second page, while the push button 15 has one on each
    // page. The order of calculation names field 8 too.
    Objects objects = numberedPages(2, "/AcroForm<</Fields[7 0 R 8 0 R 15 0 R]/CO[8 0 R]>>/StructTreeRoot 10 0 R");
    // The last annotation is a reply to the note 14, which is on the page that will be deleted.
    objects[2].insert(2, "/Annots[7 0 R 16 0 R<</Subtype/Text/IRT 14 0 R>>]");
    objects[4].insert(2, "/Annots[9 0 R 14 0 R 17 0 R]/Resources<</XObject<</F 12 0 R>>>>");
    // These become objects 7 to 11, in this order. The form, its structure element and the note
    // follow as 12 to 14.
    for (const char* object :
         {"/Subtype/Widget/FT/Btn/T(button)/A<</S/ResetForm/Fields[8 0 R 9 0 R]>>", "/T(t)/V(1)/Kids[9 0 R]",
          "/Subtype/Widget/FT/Tx/Parent 8 0 R", "/Type/StructTreeRoot/K 11 0 R/ParentTree<</Nums[0[13 0 R]]>>",
          "/S/Document/P 10 0 R/K[13 0 R]"})
        objects.push_back("<<" + std::string(object) + ">>");
    objects.push_back(stream("/Type/XObject/Subtype/Form/BBox[0 0 9 9]/StructParents 0", "/P<</MCID 0>>BDC EMC"));
    objects.push_back("<</S/P/P 11 0 R/K<</Type/MCR/Pg 5 0 R/Stm 12 0 R/MCID 0>>>>");
    objects.push_back("<</Subtype/Text/Contents(Note)>>");
    objects.push_back("<</FT/Btn/Ff 65536/T(push)/Kids[16 0 R 17 0 R]>>");
    // Objects 16 and 17 are the two widgets of the push button, on the first and the second page.
    objects.insert(objects.end(), 2, "<</Subtype/Widget/Parent 15 0 R>>");
    const TestDoc doc(objects);
    QDDocDeletePages(doc, 1, 1, nullptr, nullptr);
    EXPECT_EQ(describeForm(doc), "button:Btn push:Btn{w}");
    // The reset action, the order of calculation and the reply referred to these objects. None of
    // those references may keep them in the document.
    EXPECT_TRUE(isNull(doc.obj(8)) && isNull(doc.obj(9)) && isNull(doc.obj(14)));
    // The root and its element stay, but the parent tree has lost its only entry, which led to the
    // form of the deleted page.
    EXPECT_EQ(textOf(doc.obj(10)), "<</Type/StructTreeRoot/K 11 0 R/ParentTree<<>>>>");
    EXPECT_FALSE(has(doc.obj(11), atom::K));
}

TEST(DeletedPages, LeaveTheFieldsThatDoNotListTheirWidgets) {
    Objects objects = numberedPages(2, "/AcroForm<</Fields[7 0 R]>>");
    objects[2].insert(2, "/Annots[8 0 R]");
    objects[4].insert(2, "/Annots[9 0 R]");
    // This field has no Kids. Its widgets are known only from their own Parent entries.
    objects.push_back("<</T(r)/FT/Btn/Ff 32768/Opt[(x)(y)]>>");
    for (const char* state : {"0", "1"}) objects.push_back("<</Subtype/Widget/Parent 7 0 R" + states(state) + ">>");
    const TestDoc doc(objects);
    QDDocDeletePages(doc, 0, 0, nullptr, nullptr);
    // An absent list of kids does not mean that the field is empty: the other page still shows a
    // widget of it. The field stays, and so do both options.
    EXPECT_EQ(describeForm(doc), "r:Btn[(x)(y)]");
}

TEST(InsertedFields, KeepTheActionsOfFieldsAndWidgets) {
    // The field and its widget are separate objects here, each with actions of its own.
    const TestDoc source(form("5 0 R", {"/FT/Tx/T(t)/Kids[6 0 R]/AA<</K(k)/C(c)>>", "/Parent 5 0 R/AA<</E(e)>>"}));
    // In the second target, field and widget are one object, so its actions for both stand in a
    // single dictionary.
    const TestDoc doc(numberedPages(1)), other(form("5 0 R", {"/FT/Tx/T(t)/AA<</K(own)/X(x)>>"}));
    for (const QDDoc target : {doc.get(), other.get()}) {
        // The second insertion meets the field that the first one left, and must not add its
        // actions again.
        append(target, source);
        append(target, source);
    }
    // Gives the actions of the first field, followed by those of its widgets in order.
    const auto actionsIn = [](QDDoc target) {
        const QabObj field = at(get(get(catalogOf(target), atom::AcroForm), atom::Fields), 0);
        std::string text = textOf(get(field, atom::AA));
        for (const QabObj widget : elementsOf(get(field, atom::Kids))) text += textOf(get(widget, atom::AA));
        return text;
    };
    EXPECT_EQ(actionsIn(doc), "<</K(k)/C(c)>><</E(e)>><</E(e)>>");
    // The target's K wins and the missing C is added. When the single object is split into a field
    // and a widget, X goes to the widget, since it is an action of annotations.
    EXPECT_EQ(actionsIn(other), "<</K(own)/C(c)>><</X(x)>><</E(e)>><</E(e)>>");
}

TEST(InsertedFields, KeepTheLookOfEachWidget) {
    const TestDoc doc(form("5 0 R", {text + ")/Q 1/DA(old)"}, "/DR<<>>"));
    // The first widget has its own alignment and appearance. The second takes the appearance from
    // its field, and has no alignment anywhere.
    const TestDoc source(
        form("5 0 R", {"/FT/Tx/T(Name)/DA(field)/Kids[6 0 R 7 0 R]", "/Parent 5 0 R/Q 2/DA(own)", "/Parent 5 0 R"}));
    append(doc, source);
    // Here the look comes from the form's own defaults, and has to be brought along with the
    // field.
    append(doc, TestDoc(form("5 0 R", {"/FT/Tx/T(Other)"}, "/Q 2/DA(form)/DR<</Font<</Own<<>>>>>>")));
    std::string looks;
    for (const int32_t page : {0, 1, 2})
        for (const QabObj widget : elementsOf(get(QDDocGetPageObjByNum(doc, page), atom::Annots)))
            looks += textOf(QDDictGetInherited(widget, atom::Q)) + textOf(QDDictGetInherited(widget, atom::DA)) + " ";
    // The 0 has to be written out. Without it, the widget that joins the field Name would inherit
    // that field's alignment of 1.
    EXPECT_EQ(looks, "1(old) 2(own) 0(field) 2(form) ");
    // The target's resources were empty, so the font of the third document has been added to them.
    EXPECT_EQ(textOf(get(get(catalogOf(doc), atom::AcroForm), atom::DR)), "<</Font<</Own<<>>>>>>");
}

TEST(InsertedFields, KeepTheirFontsWhereAnotherHasTheName) {
    const auto withFonts = [](const std::string& fonts, const std::vector<std::string>& fields) {
        std::string list;
        for (size_t i = 0; i < fields.size(); ++i) list += formatted("%zu 0 R ", 5 + i);
        // The default appearance spells its font with an escape: #31 is the digit 1, so /F#31 and
        // /F1 are the same name.
        return form(list, fields, "/DA(/F#31 9 Tf)/DR<</Font<<" + fonts + ">>>>");
    };
    const TestDoc doc(withFonts("/F1<</BaseFont/A>>/F2<</BaseFont/B>>", {"/FT/Tx/T(a)"}));
    // F1 is another font than the target's, F2 is the same one, and F3 is new. The reference to
    // object 99 leads nowhere.
    const TestDoc source(
        withFonts("/F1<</BaseFont/C>>/F2<</BaseFont/B>>/F3<</BaseFont/D/ToUnicode 99 0 R>>",
                  {"/FT/Tx/T(a)", "/FT/Tx/T(b)/DA(/F1 cs/F2 8 Tf/F1 7 Tf 0 g)", "/FT/Tx/T(c)/DA(\\()"}));
    append(doc, source);
    // Repeating the insertion must find F1_1 again and not make a further copy of the font.
    append(doc, source);
    const QabObj merged = get(catalogOf(doc), atom::AcroForm);
    EXPECT_EQ(textOf(get(get(merged, atom::DR), atom::Font)),
              "<</F1<</BaseFont/A>>/F2<</BaseFont/B>>/F1_1<</BaseFont/C>>/F3<</BaseFont/D>>>>");
    std::string looks;
    for (const int32_t page : {0, 1, 2})
        for (const QabObj widget : elementsOf(get(QDDocGetPageObjByNum(doc, page), atom::Annots)))
            looks += std::string(asString(QDDictGetInherited(widget, atom::DA)).value_or("-")) + "; ";
    // Only names that choose a font are changed. In "/F1 cs" the name is a colour space and stays,
    // and the lone bracket, which is no readable appearance, is kept as it is.
    const std::string inserted = "/F#31_1 9 Tf; /F1 cs/F2 8 Tf/F1_1 7 Tf 0 g; (; ";
    // The widget of the target comes first. The dash stands for an appearance that is found
    // neither on it nor above it.
    EXPECT_EQ(looks, "-; " + inserted + inserted);

    const DocPtr fresh(QDDocCreate());
    append(fresh.get(), source);
    // A document without a form has no font in the way, so the default is taken over as it was
    // spelled.
    EXPECT_EQ(textOf(get(get(catalogOf(fresh.get()), atom::AcroForm), atom::DA)), "(/F#31 9 Tf)");
}

TEST(FlattenedFields, LeaveThePageThatTheyNameAsTheirParent) {
    // The widget gives the page, object 3, as its parent. Removing a field together with its
    // emptied parents must stop before that page.
    const TestDoc doc(form("5 0 R", {text + "old)/Parent 3 0 R"}));
    QDPageAnnotationFlattenAll(doc.page().get(), nullptr, 0, false, QDFlattenRemoveAll);
    EXPECT_EQ(describeForm(doc), "");
    EXPECT_TRUE(isDict(doc.obj(3)));
}

TEST(InsertedFields, BringSignaturesUnderNamesOfTheirOwn) {
    const TestDoc source(form("5 0 R", {"/FT/Sig/T(s)/V<</Type/Sig>>"})), doc(numberedPages(1));
    append(doc, source);
    // Without the flag, a field that has been signed is left out, together with its widget.
    EXPECT_EQ(widgetsOn(doc, 1), 0u);
    // Signed fields are not joined, even when they are the same: each insertion brings another one
    // under the next free number.
    for (int i = 0; i < 3; ++i) append(doc, source, QDInsertSignedFields);
    EXPECT_EQ(describeForm(doc), "s:Sig=<</Type/Sig>> s_0001:Sig=<</Type/Sig>> s_0002:Sig=<</Type/Sig>>");
}

TEST(InsertedFields, JoinTheOrderOfCalculation) {
    const TestDoc doc(form("5 0 R", {text + "1)"}, "/CO[5 0 R]"));
    // The source calculates t before Name, and has two form entries that the target lacks.
    const TestDoc source(form("5 0 R 6 0 R",
                              {text + "2)", "/T(t)/Kids[7 0 R 8 0 R]/FT/Tx", "/Parent 6 0 R", "/Parent 6 0 R"},
                              "/CO[6 0 R 5 0 R]/NeedAppearances true/DA(/F 9 Tf)"));
    append(doc, source);
    std::string order;
    const QabObj merged = get(catalogOf(doc), atom::AcroForm);
    for (const QabObj field : elementsOf(get(merged, "CO"_atom))) order += describe(field) + " ";
    // Name keeps its place in the target's order and is not listed twice, while t is added behind
    // it.
    EXPECT_EQ(order, "Name:Tx=(1){w w} t:Tx{w w} ");
    EXPECT_EQ(getBool(merged, "NeedAppearances"_atom), true);
    // The target had no default appearance of its own, so it takes that of the source.
    EXPECT_EQ(getString(merged, atom::DA), "/F 9 Tf");
}

}  // namespace
}  // namespace nimbrel::test
