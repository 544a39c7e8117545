/*
 * Covers the logical structure tree: building and editing it, and keeping it right when pages are
 * deleted. The first group of tests creates elements with newElement, fetches the root with rootOf
 * and compares kids, role maps, class maps and IDs with expected values. The upkeep tests write
 * whole trees as raw objects through taggedPages, so that they can refer to nodes by object
 * number. Poppler's pdfinfo reads some saved results as an independent judge.
 */
#include <nimbrel/structure.h>

#include "common/saved_copy.h"
#include "features/structure/structure_objects.h"
#include "objects/object_text.h"

namespace nimbrel::test {
namespace {

constexpr const char* tagged = "/MarkInfo<</Marked true>>";

// The new element belongs to no parent until a test inserts it. The type has to be set here, since
// reading the type of an element without one raises BadStructure.
QDSElement newElement(QDDoc doc, const char* type) {
    QDSElement element;
    QDSElementCreate(doc, &element);
    QDSElementSetType(element, atomOf(type));
    return element;
}

// Callers use this repeatedly on one document and count on getting the same root back, with its
// kids, maps and IDs.
QDSTreeRoot rootOf(QDDoc doc) {
    QDSTreeRoot root;
    QDDocCreateStructTreeRoot(doc, &root);
    return root;
}

/// The types of a node's kids.
std::string kidsOf(QabObj node) {
    std::string types;
    // Names are joined without a separator, so one-letter types make the order of the kids
    // readable, as in "CDAB".
    for (const QabObj kid : listOf(get(node, atom::K))) types += atomName(QDSElementGetType(kid));
    return types;
}

/// Three pages with marked text. The root is object 9, and the other `nodes` follow it.
Objects taggedPages(const Objects& nodes) {
    Objects objects = numberedPages(3, std::string(tagged) + "/StructTreeRoot 9 0 R");
    for (int page = 0; page < 3; ++page) {
        // Pages sit at indices 2, 4 and 6, which are objects 3, 5 and 7, and the content stream of
        // each is the object after it. Each page has its own StructParents key and one piece of
        // marked content, which has MCID 0 on every page.
        objects[2 + 2 * page] = replaced(objects[2 + 2 * page], ">>", formatted("/StructParents %d>>", page));
        objects[3 + 2 * page] = stream("", formatted("/P<</MCID 0>>BDC BT/F 9 Tf 9 9 Td(Page %d)Tj ET EMC", page + 1));
    }
    objects.insert(objects.end(), nodes.begin(), nodes.end());
    return objects;
}

TEST(StructureTree, KidsGoBehindAPositionAndALoneOneStandsWithoutAnArray) {
    const TestDoc doc;
    const QDSTreeRoot root = rootOf(doc);
    EXPECT_RAISES(error::BadStructure, QDSTreeRootGetKid(root, 0, nullptr));
    const QDSElement a = newElement(doc, "A"), b = newElement(doc, "B"), c = newElement(doc, "C");
    QDSTreeRootInsertKid(root, a, 0);
    EXPECT_TRUE(isDict(get(root, atom::K)));
    // A position past the end appends, and a negative one puts the kid in front. Position 0 means
    // behind kid 0, so D lands between C and A.
    QDSTreeRootInsertKid(root, b, INT32_MAX);
    QDSTreeRootInsertKid(root, c, -5);
    QDSTreeRootInsertKid(root, newElement(doc, "D"), 0);
    EXPECT_EQ(kidsOf(root), "CDAB");
    EXPECT_RAISES(error::StructWrongParameter, QDSTreeRootGetKid(root, 4, nullptr));

    const QDSElement e = newElement(doc, "E");
    QDSTreeRootReplaceKid(root, c, e);
    QDSTreeRootRemoveKid(root, b);
    EXPECT_EQ(kidsOf(root), "EDA");
    QUBool isRoot = false;
    QDSElementGetParent(e, nullptr, &isRoot);
    EXPECT_TRUE(isRoot);

    QabDictPut(a, atom::Pg, doc.obj(3));
    // Both b and c are free again here, one removed from the root and the other replaced. Position
    // 0 puts c behind b, and removing b leaves c as a lone kid without an array. Once the last kid
    // goes, K and Pg disappear together.
    QDSElementInsertKid(a, b, 0);
    QDSElementInsertKid(a, c, 0);
    QDSElementRemoveKid(a, b);
    EXPECT_TRUE(QabObjEqual(get(a, atom::K), c));
    QDSElementReplaceKid(a, c, b);
    QDSElementRemoveKid(a, b);
    EXPECT_FALSE(has(a, atom::K) || has(a, atom::Pg));
}

TEST(StructureTree, ARootThatOnlyLacksItsTypeIsKept) {
    const TestDoc doc(numberedPages(1, "/StructTreeRoot<</K<</S/P>>>>"));
    EXPECT_FALSE(QDDocGetStructTreeRoot(doc, nullptr));
    newElement(doc, "H");
    // The existing kid is still there, so the root was completed rather than replaced by an empty
    // one, and the new H was not attached to it.
    EXPECT_EQ(kidsOf(rootOf(doc)), "P");
}

TEST(StructureTree, FailuresComeAsTheFamilysCodes) {
    const TestDoc doc;
    QDSElement fresh;
    QDSElementCreate(doc, &fresh);
    const QabObj page = doc.obj(3);
    EXPECT_RAISES(error::BadStructure, QDSElementGetType(fresh));
    EXPECT_RAISES(error::BadStructure, QDSElementGetParent(fresh, nullptr, nullptr));
    EXPECT_RAISES(error::StructWrongParameter, QDSElementGetTitle(page, nullptr));
    // The code depends on the call and not just on the object: the same page draws
    // StructWrongParameter from the title getter above and StructFieldMissing here.
    EXPECT_RAISES(error::StructFieldMissing, QDSElementGetAlt(page, nullptr));
    EXPECT_RAISES(error::StructWrongParameter, QDSElementGetRevision(doc.parse("<</S/P/R -1>>")));
    EXPECT_RAISES(error::StructFieldMissing, QDSElementAddClass(doc.parse("<</S/P/C 1>>"), atom::A));
    EXPECT_RAISES(error::StructFieldMissing, QDSClassMapGetAttrObj(doc.parse("<</A/B>>"), atom::A, 0, nullptr));
    // A root that has never been given an ID raises an error. Once it has an ID tree, looking up
    // an unknown ID merely returns false.
    EXPECT_RAISES(error::StructWrongEntryType, QDSTreeRootGetElementFromID(rootOf(doc), "id", 2, nullptr));
}

TEST(StructureTree, RolesAreMappedOneStepAtATime) {
    const TestDoc doc, source;
    const QabObj original = source.parse("<</A/B/B/C/D/C>>");
    QDSRoleMap roles;
    QDSRoleMapCopy(original, rootOf(doc), &roles);
    EXPECT_RAISES(error::StructDuplicateName, QDSRoleMapMap(roles, atom::A, atom::C));
    // A leads to B and B to C, but only the direct step from A to B counts as a mapping. Mapping A
    // again is refused because A already has a target.
    EXPECT_FALSE(QDSRoleMapDoesMap(roles, atom::A, atom::C));
    // With true, whatever pointed to B is passed on to B's target, so A now maps to C. With false,
    // as in the last call of this test, A keeps pointing to B although B's entry is gone. That the
    // original still holds all three entries then shows that the copy was independent.
    QDSRoleMapUnMapSrc(roles, atom::B, true);
    EXPECT_EQ(textOf(roles), "<</A/C/D/C>>");
    QDSRoleMapUnMapDst(roles, atom::C);
    EXPECT_EQ(QabDictLength(roles), 0);
    QDSRoleMapUnMapSrc(original, atom::B, false);
    EXPECT_EQ(textOf(original), "<</A/B/D/C>>");
}

TEST(StructureTree, ClassesAndAttributesGrowIntoArraysAndShrinkBack) {
    const TestDoc doc;
    const QDSElement element = newElement(doc, "P");
    // The second B is ignored, so the array holds two names. Removing A turns it back into a plain
    // name.
    for (const QUAtom name : {atom::A, atom::B, atom::B}) QDSElementAddClass(element, name);
    EXPECT_EQ(textOf(get(element, atom::C)), "[/A/B]");
    QDSElementRemoveClass(element, atom::A);
    EXPECT_EQ(textOf(get(element, atom::C)), "/B");

    QDSAttrObj direct, indirect, found;
    QDSAttrObjCreate(doc, atomOf("Layout"), false, &direct);
    QDSAttrObjCreateFromStream(atomOf("Table"), doc.obj(4), &indirect);
    // Adding the same attribute object twice counts once, for direct and indirect objects alike;
    // the class map below follows the same rule.
    for (const QDSAttrObj attr : {direct, direct, indirect}) QDSElementAddAttrObj(element, attr);
    EXPECT_EQ(QDSElementGetNumAttrObjs(element), 2);
    QDSElementRemoveAttrObj(element, indirect);
    QDSElementIncrementRevision(element);
    EXPECT_EQ(QDSElementGetAttrObj(element, 0, &found), 1);
    EXPECT_EQ(QDSAttrObjGetOwner(found), atomOf("Layout"));
    QDSElementRemoveAllAttrObjs(element);

    QDSClassMap classes;
    QDSTreeRootCreateClassMap(rootOf(doc), &classes);
    for (const QDSAttrObj attr : {direct, indirect, indirect}) QDSClassMapAddAttrObj(classes, atom::B, attr);
    QDSClassMapRemoveAttrObj(classes, atom::B, direct);
    EXPECT_EQ(lengthOf(get(classes, atom::B)), 1u);
    QDSClassMapRemoveAttrObj(classes, atom::B, indirect);
    EXPECT_FALSE(has(classes, atom::B));
}

TEST(StructureTree, ElementsAreFoundByTheirIds) {
    const TestDoc doc;
    const QDSElement element = newElement(doc, "P");
    QDSElementSetID(element, "old", 3);
    QDSElementSetID(element, "new", 3);
    QDSElementSetTitle(element, "abc", 3);
    std::string id(5, '-'), title = id;
    // The two getters differ: the ID comes without a terminator and leaves both dashes, while the
    // title gets a zero byte behind it. Each returns 3, hence the sum of 6.
    EXPECT_EQ(QDSElementGetID(element, id.data()) + QDSElementGetTitle(element, title.data()), 6);
    EXPECT_EQ(id + title, std::string("new--abc\0-", 10));

    QDSElementClearID(element);
    QDSElement found = nullObj;
    EXPECT_FALSE(QDSTreeRootGetElementFromID(rootOf(doc), "new", 3, &found));
    // Setting a second ID does not take the first out of the root's lookup, and clearing removes
    // just the current one. The old ID therefore still leads to the element.
    EXPECT_TRUE(QDSTreeRootGetElementFromID(rootOf(doc), "old", 3, &found));
    EXPECT_TRUE(QabObjEqual(found, element));
}

TEST(StructureTree, PopplerReadsATreeThatWasBuiltHere) {
    const TestDoc doc(numberedPages(1, tagged));
    const QDSElement chapter = newElement(doc, "Chapter"), paragraph = newElement(doc, "P");
    QDSRoleMap roles;
    QDSTreeRootCreateRoleMap(rootOf(doc), &roles);
    QDSRoleMapMap(roles, atomOf("Chapter"), atomOf("Sect"));
    QDSTreeRootInsertKid(rootOf(doc), chapter, 0);
    QDSElementInsertKid(chapter, paragraph, 0);
    // Position -1 puts the heading in front of the paragraph, which is the order that pdfinfo
    // prints. It shows the chapter as Sect because of the role map.
    QDSElementInsertKid(chapter, newElement(doc, "H1"), -1);
    QDSElementSetTitle(chapter, "One", 3);
    QDSElementSetID(chapter, "c1", 2);
    QDSElementAddAttrObj(paragraph, doc.parse("<</O/Layout/TextAlign/Center>>"));

    const SavedCopy saved(doc);
    EXPECT_EQ(run("pdfinfo -struct " + saved.path() + " 2>&1").output,
              "Sect <c1> \"One\"\n  H1 (block)\n  P (block):\n     /TextAlign /Center\n");
}

TEST(StructureUpkeep, DeletedPagesTakeTheirContentAndEmptiedElementsAlong) {
    const TestDoc doc(taggedPages({
        "<</Type/StructTreeRoot/K[10 0 R 14 0 R]/ParentTree<</Nums[0[13 0 R]1[12 0 R]2[13 0 R]]>>>>",
        "<</S/Document/P 9 0 R/K[11 0 R null 13 0 R]>>",
        "<</S/Sect/P 10 0 R/K 12 0 R>>",
        "<</S/H1/P 11 0 R/Pg 5 0 R/K 0>>",
        "<</S/P/P 10 0 R/Pg 3 0 R/K[0<</Type/OBJR/Pg 5 0 R>><</Type/MCR/Pg 7 0 R/MCID 0>>]>>",
        "<</S/Note/P 9 0 R/Pg 5 0 R/K[1 2]>>",
    }));
    // Object 5 is the deleted page. Heading 12 loses its only content and goes, then section 11,
    // which held nothing else; the null is dropped too, so 13 becomes a lone kid. Paragraph 13
    // loses just its reference to page 5 and keeps text on pages 1 and 3. The note loses Pg and K
    // but stays below the root.
    QDDocDeletePages(doc, 1, 1, nullptr, nullptr);
    EXPECT_TRUE(QabObjEqual(get(doc.obj(10), atom::K), doc.obj(13)));
    EXPECT_EQ(textOf(doc.obj(14)), "<</S/Note/P 9 0 R>>");

    const SavedCopy saved(doc);
    EXPECT_EQ(run("pdfinfo -struct-text " + saved.path() + " 2>/dev/null").output,
              "Document\n  P (block)\n    \"Page 1\"\n    \"Page 3\"\nNote (inline)\n");
}

TEST(StructureUpkeep, CollectsTheTreeButNotWhatItDescribes) {
    EXPECT_FALSE(QDSTreeCollectObjects(TestDoc())->contains(1));
    const TestDoc doc(taggedPages({"<</Type/StructTreeRoot/K 10 0 R>>",
                                   "<</S/P/P 9 0 R/Pg 3 0 R/A[11 0 R 4 0 R]/K[12 0 R<</StmOwn 13 0 R>>]>>",
                                   "<</O/Layout>>", "<</Type/OBJR/Obj 13 0 R>>", "<</Subtype/Link/P 3 0 R>>"}));
    const StructureObjects set = *QDSTreeCollectObjects(doc);
    // Inside the set are the root, the element, its attribute object and the object reference.
    // Outside are page 3, stream 4 although A lists it, and annotation 13, which the tree merely
    // points to.
    for (uint32_t number = 0; number < 20; ++number)
        EXPECT_EQ(set.contains(number), number >= 9 && number <= 12) << number;
}

TEST(StructureUpkeep, AVeryDeepTreeThatEndsInARingNeedsNoStack) {
    constexpr int depth = 100000;
    Objects nodes = {"<</Type/StructTreeRoot/K 10 0 R>>"};
    for (int i = 0; i < depth; ++i) nodes.push_back(formatted("<</S/Div/K %d 0 R>>", 11 + i));
    nodes.push_back("<</S/P/Pg 3 0 R/K[0 10 0 R]>>");
    const TestDoc doc(taggedPages(nodes));
    EXPECT_TRUE(QDSTreeCollectObjects(doc)->contains(10 + depth));
    QDDocDeletePages(doc, 0, 0, nullptr, nullptr);
    // The page's content and Pg are gone, but the reference back to object 10 remains as a lone
    // kid. The bottom element is thus not empty, and the chain above it stands.
    EXPECT_EQ(textOf(doc.obj(10 + depth)), "<</S/P/K 10 0 R>>");
}

}  // namespace
}  // namespace nimbrel::test
