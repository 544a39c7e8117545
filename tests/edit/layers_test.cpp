// Elements that are part of layers.
#include "common/document_fixture.h"
#include "edit/parse/parser.h"
#include "support/ownership.h"

namespace nimbrel::test {
namespace {

using Object = Owned<QDEObject, QDERelease>;

/// A page with two layers, of which the second is off. Form 7 draws itself and has a part of its own in each.
class Layers : public ::testing::Test {
protected:
    // The list gives object numbers from 1, so the layers are 5 and 6, the page's form is 7 and
    // the hidden form is 8. The page has five top-level elements in this order: the containers On,
    // Off and Span, then the two forms.
    const TestDoc doc{Objects{
        "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R 6 0 R]/D<</OFF[6 0 R]>>>>>>",
        "<</Type/Pages/Kids[3 0 R]/Count 1>>", "<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]/Contents 4 0 R>>",
        stream("",
               "/OC /On BDC 0 0 1 1 re f /OC /Off BDC 0 0 2 2 re f EMC EMC /OC /Off BDC 0 0 3 3 re f EMC "
               "/Span BMC /OC /Off BDC 0 0 4 4 re f EMC EMC /Form Do /Hidden Do"),
        "<</Type/OCG/Name(On)>>", "<</Type/OCG/Name(Off)>>",
        stream("/Type/XObject/Subtype/Form/BBox[0 0 9 9]/OC 5 0 R/Resources 9 0 R",
               "/OC /On BDC 0 0 5 5 re f EMC /OC /Off BDC 0 0 6 6 re f EMC /Form Do"),
        stream("/Type/XObject/Subtype/Form/BBox[0 0 9 9]/OC 6 0 R", ""),
        "<</Properties<</On 5 0 R/Off 6 0 R>>/XObject<</Form 7 0 R/Hidden 8 0 R>>>>"}};
    // Members are initialised in the order of declaration, so this and the context must stay below
    // the document they read.
    const Ref<QDEContentRec> content = QDEContentParse(doc.obj(4), doc.obj(9));
    const QDOCContext context = QDDocGetOCContext(doc);

    bool isVisible(QDEElement element) const { return QDEElementIsCurrentlyVisible(element, content.get(), context); }
};

TEST_F(Layers, HideElementsAndWhatIsInsideThem) {
    const QDEContent inner = QDEContainerGetContent(QDEContentGetElem(content.get(), 0));
    // This container is off but lies within one that is on, so what is inside it must be hidden by
    // its own layer.
    const QDEElement hidden = QDEContentGetElem(inner, 1);
    EXPECT_TRUE(isVisible(QDEContentGetElem(inner, 0)));
    EXPECT_FALSE(isVisible(hidden));
    EXPECT_FALSE(isVisible(QDEContentGetElem(QDEContainerGetContent(hidden), 0)));
    // The last element is a form whose layer stands in the dictionary of its XObject and not in
    // marked content.
    EXPECT_FALSE(isVisible(content->elements.back().get()));
    EXPECT_TRUE(QabObjEqual(QDOCMDGetQabObj(QDEElementGetOCMD(hidden)), doc.obj(6)));
    // Only the element's own layer counts here, not that of the container around it.
    EXPECT_EQ(QDEElementGetOCMD(QDEContentGetElem(inner, 0)), nullptr);
}

TEST_F(Layers, AreEnteredAndLeft) {
    const QDEElement span = QDEContentGetElem(content.get(), 2);
    // The layer is put on as a new container inside the span, around what the span had. That is
    // why the added container holds one element, the former Off container.
    QDEElementSetOCMD(span, QDOCMDGetFromQabObj(doc.obj(6)));
    const QDEElement added = QDEContentGetElem(QDEContainerGetContent(span), 0);
    EXPECT_FALSE(isVisible(added));
    EXPECT_EQ(QDEContentGetNumElems(QDEContainerGetContent(added)), 1);
    QDEElementRemoveOCMD(added);
    EXPECT_TRUE(isVisible(added));
    QDEElementRemoveOCMD(content->elements.back().get());
    // For a form, removing the layer changes the XObject itself, so whatever else draws it is
    // affected too.
    EXPECT_FALSE(has(doc.obj(8), atom::OC));
}

TEST_F(Layers, AreFlattenedWithTheirForms) {
    EXPECT_TRUE(QDEContentFlattenOC(content.get(), context));
    // What is off goes, and of the five elements two remain. The first keeps its visible rectangle
    // but is no longer tied to a layer.
    ASSERT_EQ(content->elements.size(), 2U);
    const QDEElement shown = content->elements[0].get();
    EXPECT_FALSE(QDEContainerGetDict(shown, nullptr, nullptr));
    EXPECT_EQ(QDEContentGetNumElems(QDEContainerGetContent(shown)), 1);

    EXPECT_FALSE(has(doc.obj(7), atom::OC));
    // The form's own stream is rewritten as well, losing the 6 by 6 part. The form draws itself,
    // so flattening has to come to an end despite the cycle.
    const auto form = readStream(doc.obj(7), 1000).value();
    const std::string text(form.begin(), form.end());
    EXPECT_NE(text.find("5 5 re"), text.npos) << text;
    EXPECT_EQ(text.find("6 6 re"), text.npos) << text;
}

}  // namespace
}  // namespace nimbrel::test
