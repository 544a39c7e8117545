// Contents and their elements, as hosts build and change them.
#include <nimbrel/content_paths.h>

#include "common/pdf_fixture.h"
#include "edit/content.h"
#include "edit/paths/path.h"
#include "edit/resources/colour_space.h"
#include "edit/shading.h"
#include "edit/text/text.h"
#include "support/ownership.h"

namespace nimbrel::test {
namespace {

/// Holds the reference that a Create function gives.
using Object = Owned<QDEObject, QDERelease>;

// The cast cuts off what fixed point cannot hold. The tests keep to whole numbers and halves,
// which come back exactly.
constexpr QUFixed fixed(double value) { return QUFixed(value * QUFixedOne); }

// The comparison is exact, with no tolerance. The order is left, top, right, bottom, and top is
// the larger y.
void expectBox(const QUFixedRect& box, double left, double top, double right, double bottom) {
    EXPECT_EQ(QUFixedToFloat(box.left), left);
    EXPECT_EQ(QUFixedToFloat(box.top), top);
    EXPECT_EQ(QUFixedToFloat(box.right), right);
    EXPECT_EQ(QUFixedToFloat(box.bottom), bottom);
}

// The path gets no graphics state, so a test that needs one has to set it.
Object rectangle(double x, double y, double width, double height) {
    Object path(QDEPathCreate());
    QDEPathAddSegment(path.get(), QDERect, fixed(x), fixed(y), fixed(width), fixed(height), 0, 0);
    return path;
}

QUFixedRect boxOf(QDEElement element) {
    QUFixedRect box;
    QDEElementGetBBox(element, &box);
    return box;
}

TEST(Elements, AreInsertedBehindTheGivenOne) {
    const Object content(QDEContentCreate());
    const Object first = rectangle(0, 0, 1, 1), second = rectangle(0, 0, 2, 2), third = rectangle(0, 0, 3, 3);
    // An index past the end appends, a negative one inserts at the front, and any other puts the
    // element after the one it names. The steps give second; first, second; then first, third,
    // second.
    QDEContentAddElem(content.get(), 99, second.get());
    QDEContentAddElem(content.get(), -5, first.get());
    QDEContentAddElem(content.get(), 0, third.get());
    EXPECT_EQ(QDEContentGetElem(content.get(), 0), first.get());
    EXPECT_EQ(QDEContentGetElem(content.get(), 1), third.get());
    EXPECT_EQ(QDEContentGetElem(content.get(), 2), second.get());
    // Removing at an index past the end does nothing, so two of the three elements are left after
    // both calls. Getting an element past the end raises instead.
    QDEContentRemoveElem(content.get(), 3);
    QDEContentRemoveElem(content.get(), 0);
    EXPECT_EQ(QDEContentGetNumElems(content.get()), 2);
    EXPECT_RAISES(QUErrBadParameter, QDEContentGetElem(content.get(), 2));
    // A content is not an element and cannot be put into one.
    EXPECT_RAISES(QUErrWrongContentObject, QDEContentAddElem(content.get(), 0, content.get()));
}

TEST(Elements, BoxesTakeInLineWidthMatrixAndContents) {
    const Object path = rectangle(0, 0, 100, 50);
    // The box grows by two and a half line widths on each side. A path without a state counts as
    // having width 1, hence 2.5.
    expectBox(boxOf(path.get()), -2.5, 52.5, 102.5, -2.5);

    QDEGraphicState state;
    QDEDefaultGState(&state, sizeof state);
    state.lineWidth = fixed(4);
    QDEElementSetGState(path.get(), &state, sizeof state);
    // The default state comes with references to its two colour spaces, which the caller has to
    // give back. That is done once the path has taken the state.
    QDERelease(state.fillColor.space);
    QDERelease(state.strokeColor.space);
    QDEPathSetPaintOp(path.get(), QDEPathStroke);
    // Now the margin is 2.5 * 4 = 10.
    expectBox(boxOf(path.get()), -10, 60, 110, -10);

    const QUFixedMatrix doubled = {fixed(2), 0, 0, fixed(2), fixed(5), 0};
    QDEElementSetMatrix(path.get(), &doubled);
    // The matrix acts on the box with its margin: x from 2 * -10 + 5 = -15 to 2 * 110 + 5 = 225, y
    // from -20 to 120.
    expectBox(boxOf(path.get()), -15, 120, 225, -20);

    const Object container(QDEContainerCreate(atom::OC, nullptr, false)), content(QDEContentCreate());
    EXPECT_TRUE(isNoBox(boxOf(container.get())));
    // The content is still empty when it is set. The path added afterwards counts in the
    // container's box, so the container refers to this content and does not take a snapshot.
    QDEContainerSetContent(container.get(), content.get());
    QDEContentAddElem(content.get(), 0, path.get());
    expectBox(boxOf(container.get()), -15, 120, 225, -20);
}

TEST(Elements, RefuseMatricesAndStatesThatTheirKindLacks) {
    const Object group(QDEGroupCreate()), path(QDEPathCreate());
    const auto text = QDEObjNew<QDETextRec>();
    QUFixedMatrix matrix = fixedIdentity;
    QDEGraphicState state;
    EXPECT_RAISES(QUErrWrongContentObject, QDEElementGetMatrix(group.get(), &matrix));
    EXPECT_RAISES(QUErrWrongContentObject, QDEElementSetMatrix(text.get(), &matrix));
    EXPECT_RAISES(QUErrWrongContentObject, QDEElementGetGState(text.get(), &state, sizeof state));
    // A path can have a state but this one has none yet, which is a different error from that of a
    // kind that cannot have one. Asking with QDEElementHasGState raises nothing.
    EXPECT_RAISES(QUErrBadParameter, QDEElementGetGState(path.get(), &state, sizeof state));
    EXPECT_FALSE(QDEElementHasGState(path.get(), &state, sizeof state));
}

TEST(Elements, PathDataGoInAndOutInBothForms) {
    const int32_t data[] = {QDEMoveTo, fixed(1), fixed(2), QDECurveToV, fixed(3),
                            fixed(4),  fixed(5), fixed(6), QDEClosePath};
    const Object path(QDEPathCreate());
    // The size is two bytes short of the ninth value, yet all nine count, as the next line shows.
    QDEPathSetData(path.get(), data, sizeof data - 2);
    // Without a buffer the call just tells how many bytes are needed.
    EXPECT_EQ(QDEPathGetData(path.get(), nullptr, 0), sizeof data);
    int32_t copy[9] = {};
    // Eight bytes hold two values, so the third stays 0: nothing is written past the given size.
    EXPECT_EQ(QDEPathGetData(path.get(), copy, 8), 8U);
    EXPECT_EQ(copy[2], 0);
    QDEPathGetData(path.get(), copy, sizeof copy);
    EXPECT_TRUE(std::ranges::equal(copy, data));

    float floats[9];
    // The last argument gives the direction: 0 reads the path into the floats, 1 sets the path
    // from them. Operators are turned into floats like the coordinates.
    EXPECT_EQ(QDEPathFloatData(path.get(), floats, sizeof floats, 0), sizeof floats);
    EXPECT_EQ(floats[3], QDECurveToV);
    EXPECT_EQ(floats[7], 6);
    // The last segment lacks its coordinates.
    QDEPathFloatData(path.get(), floats, 5 * sizeof floats[0], 1);
    // The five floats are a move to (1, 2) and a curve with one number of its four. The curve is
    // dropped, and the box is the lone point with a margin of 2.5 around it.
    expectBox(boxOf(path.get()), -1.5, 4.5, 3.5, -0.5);
}

TEST(Elements, CopiesShareStatesAndLayersButNotDirectProperties) {
    const TestPdf pdf({"<</Type/Catalog>>", "<</Type/OCG>>"});
    const QabObj layer = pdf.obj(2), direct = pdf.parse("<</MCID 4>>");
    const Object content(QDEContentCreate()), inner(QDEContentCreate());
    const Object path = rectangle(0, 0, 1, 1), clip(QDEClipCreate());
    QDEElementSetClip(path.get(), clip.get());
    QDEContentAddElem(inner.get(), 0, path.get());
    // Both containers hold the same inner content; they differ in their properties, one an
    // indirect object and the other a direct dictionary.
    for (const QabObj& properties : {layer, direct}) {
        const Object container(QDEContainerCreate(atom::OC, &properties, false));
        QDEContainerSetContent(container.get(), inner.get());
        QDEContentAddElem(content.get(), 9, container.get());
    }

    const Object copy(QDEElementCopy(content.get(), 0));
    QabObj properties;
    QDEContainerGetDict(QDEContentGetElem(copy.get(), 0), &properties, nullptr);
    // The layer in the copy is the very same object. The direct dictionary below is a new one with
    // equal entries, so changing it in the copy leaves the original alone.
    EXPECT_TRUE(QabObjEqual(properties, layer));
    QDEContainerGetDict(QDEContentGetElem(copy.get(), 1), &properties, nullptr);
    EXPECT_FALSE(QabObjEqual(properties, direct));
    EXPECT_EQ(getInt(properties, atom::MCID), 4);

    // Copying goes down through containers: the path inside is a new object, while the original
    // container keeps its inner content. The clip is shared by both paths.
    const QDEElement copiedPath = QDEContentGetElem(QDEContainerGetContent(QDEContentGetElem(copy.get(), 0)), 0);
    EXPECT_NE(copiedPath, path.get());
    EXPECT_EQ(QDEContainerGetContent(QDEContentGetElem(content.get(), 0)), inner.get());
    EXPECT_EQ(QDEElementGetClip(copiedPath), clip.get());

    const GStatePtr black = defaultGState();
    const QDEGraphicState state = recordForHost(black);
    QDEElementSetGState(path.get(), &state, sizeof state);
    // Asking for a bare path overrides asking for the state. The clip comes along all the same.
    const Object bare(QDEElementCopy(path.get(), QDECopyBarePath | QDECopyState));
    EXPECT_FALSE(QDEElementHasGState(bare.get(), nullptr, 0));
    EXPECT_EQ(QDEElementGetClip(bare.get()), clip.get());
}

TEST(Elements, ClipsTakeWhatCanClipAndCopyItBare) {
    const Object clip(QDEClipCreate()), path = rectangle(0, 0, 1, 1);
    const auto shading = QDEObjNew<QDEShadingRec>();
    EXPECT_RAISES(QUErrWrongContentObject, QDEClipAddElem(clip.get(), 0, shading.get()));
    const QDEGraphicState state{};
    QDEElementSetGState(path.get(), &state, sizeof state);
    // One path may stand in a clip several times, and index 9 appends it each time.
    for (int i = 0; i < 5; ++i) QDEClipAddElem(clip.get(), 9, path.get());
    // Index 5 is just past the five elements. Here that raises, unlike in QDEContentRemoveElem.
    EXPECT_RAISES(QUErrWrongContentObject, QDEClipRemoveElems(clip.get(), 5, 1));
    // A count that runs past the end is cut short: of the ten asked for, the two at 3 and 4 go,
    // and three remain.
    QDEClipRemoveElems(clip.get(), 3, 10);
    const Object copy(QDEClipCopy(clip.get()));
    ASSERT_EQ(QDEClipGetNumElems(copy.get()), 3);
    // Copying a clip leaves out the states of its paths, and the original path keeps its own.
    EXPECT_FALSE(QDEElementHasGState(QDEClipGetElem(copy.get(), 0), nullptr, 0));
    EXPECT_TRUE(QDEElementHasGState(path.get(), nullptr, 0));
}

TEST(Elements, ContainersInsideThemselvesFailCleanly) {
    const auto content = QDEObjNew<QDEContentRec>();
    const auto container = QDEObjNew<QDEContainerRec>(atom::OC);
    // The container holds the content that holds the container. Measuring or copying would go
    // round for ever, so both must stop with an error.
    container->setContent(content);
    content->elements.push_back(container);
    EXPECT_RAISES(error::TooComplex, boxOf(container.get()));
    EXPECT_RAISES(error::TooComplex, QDEElementCopy(container.get(), 0));
    // This breaks the ring. Otherwise the two would keep each other alive after the test.
    content->elements = {};
}

TEST(Elements, ShadingsCoverTheirAreaWithinTheClip) {
    const TestPdf pdf;
    const QabObj axial = pdf.parse("<</ShadingType 2/ColorSpace/DeviceRGB/Coords[10 0 60 0]>>");
    const Object shading(QDEShadingCreateFromQabObj(&axial, &fixedIdentity)), clip(QDEClipCreate());
    // The axis runs from x = 10 to 60 and is not extended, so nothing is painted to the left of
    // 10.
    EXPECT_EQ(boxOf(shading.get()).left, fixed(10));
    // The rectangle is a temporary that gives up its reference at the end of the statement, so the
    // clip has to hold one of its own.
    QDEClipAddElem(clip.get(), 0, rectangle(22.5, 2.5, 15, 5).get());
    QDEElementSetClip(shading.get(), clip.get());
    // The clip path counts with its margin of 2.5: 22.5 - 2.5 = 20 to 37.5 + 2.5 = 40 across, and
    // 0 to 10 upwards.
    expectBox(boxOf(shading.get()), 20, 10, 40, 0);
    // With its margin this rectangle spans 87.5 to 97.5 and does not meet the first. The paths of
    // a clip are intersected, so nothing is left and the box is all zeros.
    QDEClipAddElem(clip.get(), 0, rectangle(90, 0, 5, 5).get());
    expectBox(boxOf(shading.get()), 0, 0, 0, 0);
}

TEST(Elements, ResourcesAreListedOnce) {
    const Object content(QDEContentCreate());
    const auto gray = QDEColorSpaceFromFamily(atom::G);
    const auto rgb = QDEColorSpaceFromFamily(atom::RGB);
    // Gray occurs five times, as fill and as stroke, and rgb once. The list names each space once,
    // in the order in which it is first met.
    for (const auto& space : {gray, rgb, gray}) {
        const Object path(QDEPathCreate());
        const QDEGraphicState state{.fillColor = {.space = space.get()}, .strokeColor = {.space = gray.get()}};
        QDEElementSetGState(path.get(), &state, sizeof state);
        QDEContentAddElem(content.get(), 9, path.get());
    }
    QDEObject spaces[2];
    // A null array asks for the count alone. It must be checked before the next call, which fills
    // an array with room for just two.
    ASSERT_EQ(QDEContentGetResources(content.get(), QDEResourceColorSpaces, nullptr), 2);
    QDEContentGetResources(content.get(), QDEResourceColorSpaces, spaces);
    EXPECT_EQ(spaces[0], gray.get());
    EXPECT_EQ(spaces[1], rgb.get());
    EXPECT_EQ(QDEContentGetResources(content.get(), QDEResourceFonts, nullptr), 0);
}

}  // namespace
}  // namespace nimbrel::test
