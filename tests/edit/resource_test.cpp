// Colour spaces, extended graphics states, soft masks and transparency groups.
#include <nimbrel/content_colour.h>

#include "common/pdf_fixture.h"
#include "edit/form.h"
#include "edit/resources/colour_space.h"
#include "edit/resources/ext_gstate.h"
#include "edit/resources/xobject.h"
#include "support/ownership.h"

namespace nimbrel::test {
namespace {

using Object = Owned<QDEObject, QDERelease>;

// Takes the object by value so that there is an address to pass on. The result is owned and
// released at the end of the scope, or of the statement when it is used as a temporary.
Object colorSpace(QabObj object) { return Object(QDEColorSpaceCreateFromQabObj(&object)); }

TEST(ColorSpaces, CountTheirComponents) {
    // Objects count from 1, so the pattern in object 3 names itself as its base. Object 5 has no N
    // but holds 128 bytes, the size of an ICC profile header, with the colour space GRAY at offset
    // 16.
    const TestPdf pdf({"<</Type/Catalog>>", stream("/N 4", ""), "[/Pattern 3 0 R]", stream("/N 1000000", ""),
                       stream("", std::string(16, ' ') + "GRAY" + std::string(108, ' '))});
    // A pattern alone counts as 1, but one with a base counts the components of the base, through
    // nested arrays too. The profile without N gets its 1 from GRAY in its header.
    const struct {
        const char* space;
        int32_t components;
    } cases[] = {
        {"/CMYK", 4},
        {"/Pattern", 1},
        {"[/Lab<<>>]", 3},
        {"[/ICCBased 2 0 R]", 4},
        {"[/ICCBased 5 0 R]", 1},
        {"[/DeviceN[/A/B/C]/DeviceRGB null]", 3},
        {"[/Pattern/DeviceRGB]", 3},
        {"[/Pattern[/DeviceN[/A/B/C/D/E]/DeviceRGB null]]", 5},
    };
    for (const auto& [space, components] : cases)
        EXPECT_EQ(QDEColorSpaceGetNumComps(colorSpace(pdf.parse(space)).get()), components) << space;

    // Following the base of this pattern would go round for ever, so it has to end in an error.
    EXPECT_RAISES(error::TooComplex, QDEColorSpaceGetNumComps(colorSpace(pdf.obj(3)).get()));
    EXPECT_RAISES(error::UnknownColorSpace, QDEColorSpaceGetNumComps(colorSpace(pdf.parse("/Nonsense")).get()));
    // A count of 1000000 is refused instead of being passed on to callers who might size buffers
    // by it.
    EXPECT_RAISES(error::UnknownColorSpace, QDEColorSpaceGetNumComps(colorSpace(pdf.parse("[/ICCBased 4 0 R]")).get()));
    // A number is neither a name nor an array, which is a different error from a name that is not
    // known.
    EXPECT_RAISES(QUErrBadColorSpaceValue, QDEColorSpaceGetNumComps(colorSpace(pdf.parse("7")).get()));
}

TEST(ColorSpaces, OfInlineImagesAreSpeltOut) {
    const TestPdf pdf;
    const Object gray(QDEColorSpaceCreateFromName(atom::G));
    // The short name G and the full name lead to equal objects, so later code need not know both
    // spellings.
    EXPECT_EQ(gray, colorSpace(makeName(atom::DeviceGray)));
    // Lab needs a dictionary of parameters, so a name alone can't make one.
    EXPECT_RAISES(QUErrBadParameter, QDEColorSpaceCreateFromName(atom::Lab));

    const Object indexed = colorSpace(pdf.parse("[/I/RGB 1<000000FF8000>]"));
    EXPECT_EQ(QDEColorSpaceGetName(indexed.get()), atom::Indexed);
    EXPECT_EQ(QDEColorSpaceGetBase(indexed.get()), atom::DeviceRGB);
    EXPECT_EQ(QDEColorSpaceGetBaseNumComps(indexed.get()), 3);
    EXPECT_EQ(QDEColorSpaceGetHiVal(indexed.get()), 1);
    // The call takes no length, so the caller must make room for (1 + 1) colours of 3 bytes. Byte
    // 4 is the green of the second colour, FF8000.
    uint8_t table[6];
    QDEColorSpaceGetCTable(indexed.get(), table);
    EXPECT_EQ(table[4], 0x80);
    EXPECT_RAISES(QUErrWrongContentObject, QDEColorSpaceGetHiVal(gray.get()));
}

TEST(ColorSpaces, AreMadeFromParameters) {
    EXPECT_TRUE(Object(QDEColorSpaceCreate(atom::Pattern, nullptr)));
    // Unlike Pattern, CalGray can't do without its parameters.
    EXPECT_RAISES(QUErrBadParameter, QDEColorSpaceCreate(atom::CalGray, nullptr));
    // The parameter struct holds pointers, so calGray must live until the space has been created.
    const QDECalGrayParams calGray = {.whitePoint = {0.9F, 1, 1.1F}, .gamma = 2};
    QDEColorSpaceParams params = {.calGray = &calGray};
    const Object gray(QDEColorSpaceCreate(atom::CalGray, &params));
    QabObj space;
    QDEColorSpaceGetQabObj(gray.get(), &space);
    EXPECT_EQ(getNumber(at(space, 1), atom::Gamma), 2);
    // The black point was left at zero, which is its default in PDF, so it isn't written.
    EXPECT_FALSE(has(at(space, 1), atom::BlackPoint));

    const uint8_t colors[] = {0, 99, 255};
    // The highest index is 2 and the base has one component, so the table needs 3 bytes, the same
    // as the copy below.
    const QDEIndexedParams indexed = {
        .size = sizeof indexed, .base = gray.get(), .hival = 2, .lookup = colors, .lookupLength = sizeof colors};
    params.indexed = &indexed;
    const Object table(QDEColorSpaceCreate(atom::Indexed, &params));
    uint8_t copy[3];
    QDEColorSpaceGetCTable(table.get(), copy);
    EXPECT_TRUE(std::ranges::equal(copy, colors));
    EXPECT_EQ(QDEColorSpaceGetBase(table.get()), atom::CalGray);
}

constexpr QURealMatrix shifted = {1, 0, 0, 1, 50, 0};

TEST(ExtGStates, MergeWhatEachOperatorSets) {
    const TestPdf pdf({"<</Type/Catalog>>", "<</CA 0.5>>", "<</Type/ExtGState/CA 0.3>>", "<</ca 0.5/TR<<>>/HT[1]>>",
                       "<</CA 0.5/OP true>>", "<</OP true/op false/TR2/Default>>", "<</OP true/TR/Identity>>"});
    // One merger serves the whole test, as the checks for identical objects depend on what it has
    // handed out before.
    ExtGStateMerger merger;
    const auto merge = [&](const Ref<QDEExtGStateRec>& current, uint32_t number) {
        return merger.QDEExtGStateMerge(current, pdf.obj(number), realIdentity);
    };
    const auto half = merge(nullptr, 2);
    // Setting what is already set gives back the same state, not an equal copy.
    EXPECT_EQ(merge(half, 2), half);
    // Object 3 replaces the one entry that half had, so the outcome equals object 3.
    EXPECT_TRUE(QabObjEqual(merge(half, 3)->object, pdf.obj(3)));

    // The stroke opacity comes from the earlier state and the fill opacity from object 4. Of its
    // other entries, TR is kept and HT is dropped.
    const auto both = merge(half, 4);
    EXPECT_EQ(QDEExtGStateGetOpacityStroke(both.get()), QUFixedOne / 2);
    EXPECT_EQ(QDEExtGStateGetOpacityFill(both.get()), QUFixedOne / 2);
    EXPECT_TRUE(has(both->object, atom::TR));
    EXPECT_FALSE(has(both->object, atom::HT));
    // Merging must not alter the document that the dictionaries come from.
    EXPECT_FALSE(QabDocGetDirty(pdf.doc()));
    // Overprinting stays on, and coming back to a state gives the same object.
    const auto overprinting = merge(merge(nullptr, 5), 2);
    EXPECT_TRUE(QDEExtGStateGetOPStroke(overprinting.get()));
    // OP stands for op too, and TR for TR2, where a dictionary has only the one.
    const auto onlyLines = merge(half, 6);
    EXPECT_FALSE(QDEExtGStateGetOPFill(onlyLines.get()));
    // Object 7 has OP and TR alone. The op false and TR2 left by object 6 have to go, or they
    // would override what OP and TR now stand for. CA is not mentioned and stays.
    const auto everything = merge(onlyLines, 7);
    EXPECT_FALSE(has(everything->object, "op"_atom) || has(everything->object, "TR2"_atom));
    EXPECT_TRUE(has(everything->object, atom::CA));
    const auto changed = merge(both, 3);
    EXPECT_EQ(merge(merge(changed, 2), 3), changed);
}

TEST(ExtGStates, RememberTheMatrixOfTheirSoftMask) {
    const TestPdf pdf({"<</Type/Catalog>>", "<</SMask<</S/Alpha/G 5 0 R>>>>", "<</CA 0.5>>", "<</SMask/None>>",
                       stream("/Subtype/Form", "")});
    ExtGStateMerger merger;
    // The matrix in force when the mask is set is kept with the state, here a shift by 50, because
    // the mask's form is placed by it.
    const auto masked = merger.QDEExtGStateMerge(nullptr, pdf.obj(2), shifted);
    EXPECT_EQ(masked->maskMatrix->h, 50);
    EXPECT_EQ(merger.QDEExtGStateMerge(masked, pdf.obj(2), shifted), masked);
    // The same dictionary under another matrix is a different mask, so the state must not be
    // reused.
    EXPECT_EQ(merger.QDEExtGStateMerge(masked, pdf.obj(2), realIdentity)->maskMatrix->h, 0);
    // Object 3 says nothing of a mask, so the earlier mask keeps its own matrix and not the one
    // passed now.
    EXPECT_EQ(merger.QDEExtGStateMerge(masked, pdf.obj(3), realIdentity)->maskMatrix->h, 50);
    // None takes the mask away, and its matrix with it.
    EXPECT_FALSE(merger.QDEExtGStateMerge(masked, pdf.obj(4), shifted)->maskMatrix);
}

TEST(ExtGStates, HaveDefaultsAndTakeNewValues) {
    const TestPdf pdf;
    const Object state(QDEExtGStateCreateNew(pdf.doc()));
    // A new state has no entries, so these answers are the defaults.
    EXPECT_EQ(QDEExtGStateGetBlendMode(state.get()), "Compatible"_atom);
    EXPECT_TRUE(QDEExtGStateGetTK(state.get()));
    QDEExtGStateSetTK(state.get(), false);
    QDEExtGStateSetBlendMode(state.get(), atom::Multiply);
    EXPECT_EQ(QDEExtGStateGetBlendMode(state.get()), atom::Multiply);
    EXPECT_FALSE(QDEExtGStateGetTK(state.get()));
    const QabObj name = makeName(atom::None);
    // A state must be made from a dictionary; a name is turned down.
    EXPECT_RAISES(QUErrBadParameter, QDEExtGStateCreate(&name));
}

TEST(SoftMasks, AreMadeFromForms) {
    const TestPdf pdf({"<</Type/Catalog>>", stream("/Subtype/Form", "")});
    const auto form = QDEObjNew<QDEFormRec>();
    form->xobject = QDEWrapperCacheLookup<QDEXObjectRec>(pdf.obj(2));
    // The number 3 is no kind of soft mask. Alpha and the 1 used further down are accepted.
    EXPECT_RAISES(QUErrBadParameter, QDESoftMaskCreate(pdf.doc(), 3, form.get()));
    const Object mask(QDESoftMaskCreate(pdf.doc(), QDESoftMaskAlpha, form.get()));
    // Made from a name, the mask is the None mask, even when the name given is Luminosity.
    const Object none(QDESoftMaskCreateFromName(atom::Luminosity));
    const QUFixed red[] = {QUFixedOne, 0, 0};
    // Setting a colour on the None mask raises nothing but has no effect: its count of components
    // stays 0.
    for (const auto& each : {mask.get(), none.get()}) QDESoftMaskSetBackdropColor(each, red, 3);
    // Without a buffer the call gives the number of components. With one, it fills no more than
    // there is room for and returns how many it wrote, here 1 of 3.
    EXPECT_EQ(QDESoftMaskGetBackdropColor(mask.get(), nullptr, 0), 3);
    QUFixed first = 0;
    EXPECT_EQ(QDESoftMaskGetBackdropColor(mask.get(), &first, 1), 1);
    EXPECT_EQ(first, QUFixedOne);
    EXPECT_EQ(QDESoftMaskGetBackdropColor(none.get(), nullptr, 0), 0);
    EXPECT_EQ(QDESoftMaskGetName(none.get()), atom::None);
    EXPECT_EQ(QDESoftMaskGetName(mask.get()), QUAtomNull);

    // The form is acquired, so the caller has to release it. It stands for the same object that
    // the mask was made from.
    const Object group(QDESoftMaskAcquireForm(mask.get(), &fixedIdentity));
    EXPECT_TRUE(QabObjEqual(as<QDEFormRec>(group.get())->xobject->object, pdf.obj(2)));
    EXPECT_EQ(QDESoftMaskAcquireForm(none.get(), &fixedIdentity), nullptr);

    const Object state(QDEExtGStateCreateNew(pdf.doc()));
    EXPECT_EQ(QDEExtGStateAcquireSoftMask(state.get()), nullptr);
    // The state hands out an equal mask again, since both belong to the same document.
    QDEExtGStateSetSoftMask(state.get(), mask.get());
    EXPECT_EQ(Object(QDEExtGStateAcquireSoftMask(state.get())), mask);

    // Another document gets its own.
    const TestPdf other;
    const Object guest(QDEExtGStateCreateNew(other.doc()));
    QDEExtGStateSetSoftMask(guest.get(), mask.get());
    // Three ways lead a form of the first document into the second: setting the mask on a state,
    // creating a mask there, and replacing the form of a mask that is already there.
    const Object copy(QDEExtGStateAcquireSoftMask(guest.get())), made(QDESoftMaskCreate(other.doc(), 1, form.get()));
    QDESoftMaskSetXGroup(copy.get(), form.get());
    for (const auto& each : {copy.get(), made.get()}) {
        const Object itsForm(QDESoftMaskAcquireForm(each, &fixedIdentity));
        // Whichever way it came, the form must belong to the second document, as a PDF can't refer
        // to objects in another file.
        EXPECT_EQ(QabObjGetDoc(as<QDEFormRec>(itsForm.get())->xobject->object), other.doc());
    }
}

TEST(TransparencyGroups, CopyColorSpacesOfOtherDocuments) {
    const TestPdf pdf, other({"<</Type/Catalog>>", "[/Lab<</WhitePoint[1 1 1]>>]"});
    const Object group(QDEXGroupCreate(pdf.doc(), QDEXGroupTransparency));
    EXPECT_RAISES(QUErrBadParameter, QDEXGroupCreate(pdf.doc(), 0));
    EXPECT_FALSE(QDEXGroupGetIsolated(group.get()));
    QDEXGroupSetIsolated(group.get(), true);
    EXPECT_TRUE(QDEXGroupGetIsolated(group.get()));
    // Without a colour space the group gives null, not a default.
    EXPECT_EQ(QDEXGroupAcquireColorSpace(group.get()), nullptr);
    // The colour space is a temporary, released at the end of this statement, so the group has to
    // keep what it needs by itself.
    QDEXGroupSetColorSpace(group.get(), colorSpace(other.obj(2)).get());
    const Object space(QDEXGroupAcquireColorSpace(group.get()));
    QabObj object;
    QDEColorSpaceGetQabObj(space.get(), &object);
    // The array was read from the other document, but the group's colour space must be in the
    // group's own.
    EXPECT_EQ(QabObjGetDoc(object), pdf.doc());
    EXPECT_EQ(QDEColorSpaceGetName(space.get()), atom::Lab);
}

}  // namespace
}  // namespace nimbrel::test
