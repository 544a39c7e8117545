// Marked content and objects as kids of structure elements.
#include <nimbrel/annotations.h>
#include <nimbrel/content_elements.h>
#include <nimbrel/content_forms.h>
#include <nimbrel/content_pages.h>
#include <nimbrel/structure_content.h>
#include <nimbrel/trees.h>

#include "common/saved_copy.h"
#include "edit/content.h"
#include "objects/object_text.h"

namespace nimbrel::test {
namespace {

std::string line(std::string_view mark, std::string_view text) {
    // A string_view need not end in a zero, so the lengths are passed with the pointers.
    return formatted("%.*s BT/F 9 Tf 9 9 Td(%.*s)Tj ET EMC ", int(mark.size()), mark.data(), int(text.size()),
                     text.data());
}

/// Page 3 has a marked line and three that are not, and draws form 9, which has one marked line and one that is not.
/// The tree does not say which key comes next. Page 5 has only unmarked lines.
class TaggedContent : public ::testing::Test {
protected:
    TaggedContent() {
        QDPageAcquireQDEContent(page.get());
        QDPageAcquireQDEContent(otherPage.get());
    }
    ~TaggedContent() override {
        QDPageReleaseQDEContent(page.get());
        QDPageReleaseQDEContent(otherPage.get());
    }

    static Objects objects() {
        Objects objects = numberedPages(2, "/MarkInfo<</Marked true>>/StructTreeRoot 7 0 R");
        objects[2] = "<</Type/Page/Parent 2 0 R/Contents 4 0 R/StructParents 4/Resources 10 0 R/Annots[11 0 R]>>";
        // The elements count from 0: Old, A, the form, B and C. B and C share a property list in
        // the resources, so an MCID for one of them must not be written into that list.
        objects[3] = stream("", line("/P<</MCID 0>>BDC", "Old") + line("/Span BMC", "A") + "/Form Do " +
                                    line("/Span/Shared BDC", "B") + line("/Span/Shared BDC", "C"));
        objects[5] = stream("", line("/Span BMC", "D") + line("/Span BMC", "E"));
        // Key 4 belongs to the page and key 5 to the form. Both lead to object 8, whose kids are
        // MCID 0 on the page and MCID 0 in the form.
        const Objects more = {"<</Type/StructTreeRoot/K 8 0 R/ParentTree<</Nums[4[8 0 R]5[8 0 R]]>>>>",
                              "<</Type/StructElem/S/P/P 7 0 R/Pg 3 0 R/K[0<</Type/MCR/MCID 0/Stm 9 0 R>>]>>",
                              stream("/Type/XObject/Subtype/Form/BBox[0 0 99 99]/StructParents 5/Resources 10 0 R",
                                     line("/P<</MCID 0>>BDC", "Form") + line("/Span BMC", "F")),
                              "<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>/XObject<</Form 9 0 R>>"
                              "/Properties<</Shared<</Lang(en)>>>>>>",
                              "<</Type/Annot/Subtype/Link/Rect[0 0 9 9]>>"};
        objects.insert(objects.end(), more.begin(), more.end());
        return objects;
    }

    QDEContainer container(QDPage holder, int32_t index) const {
        // The content is given back at once; the element stays valid because the fixture holds the
        // content until its destructor.
        const QDEContent content = QDPageAcquireQDEContent(holder);
        QDPageReleaseQDEContent(holder);
        return QDEContentGetElem(content, index);
    }

    // The document is declared before its pages, so it is destroyed after them.
    const TestDoc doc{objects()};
    const PagePtr page = doc.page(), otherPage = doc.page(1);
    const QabObj root = doc.obj(7), element = doc.obj(8), form = doc.obj(9), annotation = doc.obj(11);
    const QabObj pageObject = doc.obj(3), otherObject = doc.obj(5);
};

TEST_F(TaggedContent, IsFoundOnItsPageAndInForms) {
    QDEContainer found = nullptr;
    QDSMCInfo info{};
    QabObj where = nullObj;
    EXPECT_EQ(QDSElementGetKidWithMCInfo(element, 0, nullptr, &info, &found, &where), atom::MC);
    EXPECT_EQ(found, container(page.get(), 0));
    EXPECT_TRUE(info.onPage && QabObjEqual(where, pageObject));

    // The second kid has MCID 0 as well, but its Stm names the form, so the search has to go there
    // and not to the line on the page.
    EXPECT_EQ(QDSElementGetKidWithMCInfo(element, 1, nullptr, &info, &found, nullptr), atom::MC);
    EXPECT_TRUE(!info.onPage && QabObjEqual(info.stream, form) && QabObjEqual(info.page, pageObject));
    const QDEContent inForm = QDEFormGetContent(container(page.get(), 2));
    EXPECT_EQ(found, QDEContentGetElem(inForm, 0));
    QDERelease(inForm);

    QUAtom kind = 0;
    EXPECT_TRUE(QabObjEqual(QDSElementGetFirstPage(element, &kind, nullptr, &found), pageObject));
    EXPECT_EQ(found, container(page.get(), 0));
    EXPECT_RAISES(error::BadStructure, QDSElementGetKid(element, 2, nullptr, nullptr, nullptr));

    // The content may change between two searches.
    const Ref<QDEObjectRec> kept(found);
    // The reference in "kept" holds the removed element in memory, so no new element can get its
    // address. A result remembered from the earlier search would still equal it and fail the last
    // check.
    QDEContentRemoveElem(QDPageAcquireQDEContent(page.get()), 0);
    QDPageReleaseQDEContent(page.get());
    QDSElementGetKid(element, 1, nullptr, &found, nullptr);
    EXPECT_NE(found, nullptr);
    QDSElementGetKid(element, 0, nullptr, &found, nullptr);
    EXPECT_NE(found, kept.get());
}

TEST_F(TaggedContent, LeadsBackToItsElement) {
    QDSElement parent = nullObj;
    QDSMCGetParent(pageObject, container(page.get(), 0), &parent);
    EXPECT_TRUE(QabObjEqual(parent, element));
    // A has a mark without an MCID, and the other page has no key, so neither leads to an element.
    EXPECT_RAISES(error::BadStructure, QDSMCGetParent(pageObject, container(page.get(), 1), &parent));
    EXPECT_RAISES(error::BadStructure, QDSMCGetParent(otherObject, container(otherPage.get(), 0), &parent));

    EXPECT_TRUE(QDSMCIDGetParent(0, pageObject, &parent) && QDSMCIDGetParent(0, form, &parent));
    // The lookup by number returns false where the lookup by content raises an error.
    EXPECT_FALSE(QDSMCIDGetParent(1, pageObject, &parent) || QDSMCIDGetParent(0, otherObject, &parent));
    EXPECT_RAISES(error::ExpectedDict, QDSMCIDGetParent(0, root, &parent); QDSMCIDGetParent(0, makeInt(1), &parent));

    QDSTreeRootReplaceStreamRef(root, form, doc.obj(4));
    EXPECT_FALSE(QDSMCIDGetParent(0, form, &parent));
}

TEST_F(TaggedContent, JoinsAnElementAndLeavesIt) {
    QDSElement fresh;
    QDSElementCreate(doc, &fresh);
    // Position 9 lies past the end, so the kids are appended in turn. Old has MCID 0, so they get
    // 1, 2 and 3; B and C differ although they share a property list.
    for (int32_t index : {1, 3, 4}) QDSElementInsertMCAsKid(fresh, pageObject, container(page.get(), index), 9);
    EXPECT_EQ(textOf(get(fresh, atom::K)), "[1 2 3]");
    // The line already belongs to an element, so it is refused, and the page named here must not
    // get a key from the failed attempt.
    EXPECT_RAISES(error::StructDuplicateName, QDSElementInsertMCAsKid(fresh, otherObject, container(page.get(), 1), 0));
    EXPECT_FALSE(has(otherObject, atom::StructParents));

    // A page that was not part of the tree gets a key above those in use.
    QDSElementInsertMCAsKid(fresh, otherObject, container(otherPage.get(), 0), -1);
    // Position -1 puts the kid in front. The element has object 3 as its Pg, so content of object
    // 5 needs an MCR that names its page, while the others stay plain numbers. Keys 4 and 5 are in
    // use, so the page gets 6 and the root notes 7.
    EXPECT_EQ(textOf(fresh), "<</S 0/Pg 3 0 R/K[<</Type/MCR/Pg 5 0 R/MCID 0>> 1 2 3]>>");
    EXPECT_EQ(getInt(otherObject, atom::StructParents), 6);
    EXPECT_EQ(getInt(root, atom::ParentTreeNextKey), 7);

    // Another element's content only loses its mark.
    QDSElementRemoveKidMC(element, otherObject, container(otherPage.get(), 0));
    // The element "fresh" still lists this line as its kid, so the page has to keep its key.
    EXPECT_TRUE(has(otherObject, atom::StructParents));
    QDSElementInsertMCAsKid(element, otherObject, container(otherPage.get(), 0), 9);
    QDSElementRemoveKidMC(element, otherObject, container(otherPage.get(), 0));

    for (int32_t index : {1, 3, 4}) QDSElementRemoveKidMC(fresh, pageObject, container(page.get(), index));
    EXPECT_TRUE(isDict(get(fresh, atom::K)));
    QabObj parents = nullObj;
    QDNumTreeGet(get(root, atom::ParentTree), 4, &parents);
    // The index in this list is the MCID, so freed places become null and the list does not close
    // up.
    EXPECT_EQ(textOf(parents), "[ 8 0 R null null null]");
    // With its last mark gone, the page loses its key and the parent tree the entry for it.
    QDSElementRemoveKidMC(element, pageObject, container(page.get(), 0));
    EXPECT_FALSE(has(pageObject, atom::StructParents) || QDNumTreeGet(get(root, atom::ParentTree), 4, nullptr));
}

TEST_F(TaggedContent, IsReplaced) {
    QDSElementReplaceKidMC(element, pageObject, container(page.get(), 0), pageObject, container(page.get(), 1));
    // A takes the place of Old as the first kid, but gets the unused number 1 instead of 0.
    EXPECT_EQ(textOf(get(element, atom::K)), "[1<</Type/MCR/MCID 0/Stm 9 0 R>>]");
    EXPECT_RAISES(error::BadStructure, QDSElementReplaceKidMC(element, pageObject, container(page.get(), 1),
                                                              otherObject, container(otherPage.get(), 0)));
}

TEST_F(TaggedContent, InAFormBelongsToTheForm) {
    const QDEContent content = QDEFormGetContent(container(page.get(), 2));
    // F, the second line of the form, is not marked yet. The form already uses 0, so F gets 1, and
    // the new kid names the form as well as the page.
    QDSElementInsertStmMCAsKid(element, pageObject, form, nullObj, QDEContentGetElem(content, 1), 9);
    EXPECT_EQ(textOf(at(get(element, atom::K), 2)), "<</Type/MCR/Pg 3 0 R/MCID 1/Stm 9 0 R>>");
    QDSElement parent = nullObj;
    QDSMCGetParent(form, QDEContentGetElem(content, 1), &parent);
    EXPECT_TRUE(QabObjEqual(parent, element));
    QDERelease(content);
}

TEST_F(TaggedContent, AnnotationsAreKidsToo) {
    const QabObj other = makeIndirectDict(doc.objects());
    // Position 0 means behind kid 0, so the annotation is found at index 1.
    QDSElementInsertOBJAsKid(element, otherObject, annotation, 0);
    QabObj found = nullObj, parent = nullObj, where = nullObj;
    int32_t mcid = -1;
    EXPECT_EQ(QDSElementGetKidEx(element, 1, &found, &mcid, nullptr, &where), atom::OBJR);
    EXPECT_TRUE(QabObjEqual(found, annotation) && QabObjEqual(where, otherObject) && mcid == 0);

    QDSElementReplaceKidOBJ(element, annotation, other, pageObject);
    QDSOBJGetParent(other, &parent);
    EXPECT_TRUE(QabObjEqual(parent, element));
    QDSElementRemoveKidOBJ(element, other);
    EXPECT_EQ(lengthOf(get(element, atom::K)), 2U);
    EXPECT_RAISES(error::BadStructure, QDSOBJGetParent(other, &parent));
    EXPECT_RAISES(error::StructWrongParameter, QDSOBJGetParent(annotation, &parent));
}

TEST_F(TaggedContent, OtherProgramsReadWhatWasAdded) {
    QDSElement sect, link;
    QDSElementCreate(doc, &sect);
    QDSElementSetType(sect, atomOf("Sect"));
    QDSTreeRootInsertKid(root, sect, 0);
    QDSElementCreate(doc, &link);
    QDSElementSetType(link, atomOf("Link"));
    QDSElementInsertKid(sect, link, 0);

    // Both lines go in front, so E is inserted before B to end up behind it, with the link after
    // them. Within the link, A goes behind the annotation.
    QDSElementInsertMCAsKid(sect, otherObject, container(otherPage.get(), 1), -1);
    QDSElementInsertMCAsKid(sect, pageObject, container(page.get(), 3), -1);
    QDSElementInsertOBJAsKid(link, pageObject, annotation, 0);
    QDSElementInsertMCAsKid(link, pageObject, container(page.get(), 1), 0);
    // The new marks exist in the content in memory. Unless they are written back to the pages, the
    // saved tree would name MCIDs that the page streams do not have.
    EXPECT_TRUE(QDPageSetQDEContent(page.get()) && QDPageSetQDEContent(otherPage.get()));

    const SavedCopy saved(doc);
    EXPECT_EQ(
        run("pdfinfo -struct-text " + saved.path() + " 2>/dev/null").output,
        "P (block)\n  \"Old\"\n  \"Form\"\nSect\n  \"B\"\n  \"E\"\n  Link (inline)\n    Object 11 0\n    \"A\"\n");
}

}  // namespace
}  // namespace nimbrel::test
