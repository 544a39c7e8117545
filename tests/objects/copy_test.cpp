/*
 * Checks copying of objects within and between documents, comparison by content, and the search
 * for changed or reachable objects. Copies are judged by identity as well as by text: an object
 * met twice must lead to one copy, and cycles must close on the copies. What was already copied is
 * remembered either in a QDCopyTable held by the caller or, for QabObjCopyEx1, from call to call.
 * The comparison tests build two revisions of a file and ask what differs.
 */
#include "objects/copy.h"

#include "objects/cross_copy.h"

#include <thread>

#include "objects/object_text.h"
#include "support/limits.h"

namespace nimbrel::test {
namespace {

TEST(Copy, ReferencesAreFollowedSharedOrDropped) {
    const TestPdf source(onePage("0 w", "/A 5 0 R/B 5 0 R", {stream("/F(elsewhere)/Page 3 0 R", "own")}));
    const ObjectsPtr other(QabDocCreate(0));
    const QabObj page = QabObjCopy(source.obj(3), other.get(), true);
    // An empty document counts 2, number 0 and its root. The page brings along its parent, its
    // contents and the stream, making 6.
    EXPECT_EQ(QabDocGetObjCount(other.get()), 6u);
    // The page and its parent refer to each other, so the copied parent has to list this copy and
    // not a second one.
    EXPECT_TRUE(QabObjEqual(at(get(get(page, atom::Parent), atom::Kids), 0), page));
    const QabObj shared = get(get(page, atom::Resources), atom::A);
    EXPECT_TRUE(QabObjEqual(get(get(page, atom::Resources), atom::B), shared));
    EXPECT_TRUE(QabObjEqual(get(shared, atom::Page), page));
    EXPECT_EQ(asText(openStream(shared, QabOpenInternalRaw)->readAll()), "own");

    // Without following, a reference cannot point into another document and becomes null. Within
    // the same document it stays as it is.
    EXPECT_EQ(textOf(QabObjCopy(source.obj(2), other.get(), false)), "<</Type/Pages/Kids[null]/Count 1>>");
    EXPECT_EQ(textOf(QabObjCopy(source.obj(2), source.doc(), false)), textOf(source.obj(2)));
}

TEST(Copy, LongChainsNeedNoStack) {
    Objects objects;
    // A copier or marker that called itself for each link would go 100000 levels deep. The last
    // link names an object that does not exist and adds nothing to the counts.
    for (int i = 1; i <= 100000; ++i) objects.push_back(formatted("<</Next %d 0 R>>", i + 1));
    const TestPdf source(objects);
    const ObjectsPtr other(QabDocCreate(0));
    QabObjCopy(source.obj(1), other.get(), true);
    EXPECT_EQ(QabDocGetObjCount(other.get()), 100002u);
    EXPECT_EQ(std::ranges::count(QabDocMarkReachable(source.doc()), true), 100000);
}

TEST(Copy, PersistentTablesForgetAClosedDocument) {
    const TestPdf lasting({"(lasting)"});
    EXPECT_RAISES(error::BadParameter, QabObjCopyEx1(lasting.obj(1), lasting.doc()));
    for (const std::string text : {"first", "second"}) {
        const TestPdf passing({"(" + text + ")"});
        QabNewInteger(passing.doc(), true, 0);
        // The second round makes one more integer, so the number that held the copy in the first
        // round now holds an integer. A table that still remembered the closed document would
        // return it.
        if (text == "second") QabNewInteger(passing.doc(), true, 0);
        const QabObj copy = QabObjCopyEx1(lasting.obj(1), passing.doc());
        EXPECT_EQ(asString(copy), "lasting");
        EXPECT_TRUE(QabObjEqual(QabObjCopyEx1(lasting.obj(1), passing.doc()), copy));
        // In the other direction, a stale entry would give "first" again in the second round.
        EXPECT_EQ(asString(QabObjCopyEx1(passing.obj(1), lasting.doc())), text);
    }
}

TEST(CrossCopy, SharesCopiesAndLeavesPagesOut) {
    const TestPdf source(
        {"<</Self 1 0 R/P 2 0 R/In<</P 3 0 R>>/Shared 4 0 R/Long 5 0 R>>", "<</Type/Page/Parent 6 0 R>>",
         "<</Parent 6 0 R/Text(untyped)>>", stream("/Filter/FlateDecode/Link 2 0 R", "raw"),
         "[2 0 R 0 null 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 4 0 R null]", "<</Type/Pages/Kids[2 0 R 3 0 R]>>"});
    const ObjectsPtr other(QabDocCreate(0));
    QDCopyTable copies(other.get());
    const QabObj seeded = makeIndirectDict(other.get());
    // Entering a copy beforehand makes references to object 2 lead to seeded instead of being
    // copied.
    copies.set(source.obj(2), seeded);

    const QabObj copy = QDObjDeepCopy(copies, source.obj(1), atom::P);
    EXPECT_TRUE(QabObjEqual(get(copy, "Self"_atom), copy));
    EXPECT_FALSE(has(copy, atom::P));
    // The P inside the nested dictionary is left out too, and it was the only entry there.
    EXPECT_EQ(textOf(get(copy, "In"_atom)), "<<>>");
    const QabObj shared = get(copy, "Shared"_atom);
    EXPECT_EQ(asText(openStream(shared, QabOpenInternalRaw)->readAll()), "raw");
    EXPECT_TRUE(QabObjEqual(get(shared, "Link"_atom), seeded));
    // Nulls count as elements, the last one included: 2 0 R, 0, null, the fifteen numbers 3 to 17,
    // 4 0 R and null make 20. The reference to object 4 is therefore at index 18.
    EXPECT_EQ(lengthOf(get(copy, "Long"_atom)), 20u);
    EXPECT_TRUE(QabObjEqual(at(get(copy, "Long"_atom), 18), shared));
    // The table outlives a single call, so object 4 gives the copy already made. An object that is
    // already in the target document is returned itself.
    EXPECT_TRUE(QabObjEqual(QDObjDeepCopy(copies, source.obj(4)), shared));
    EXPECT_TRUE(QabObjEqual(QDObjDeepCopy(copies, copy), copy));

    // A null entry also counts as an answer: the object is not copied afresh.
    copies.set(source.obj(4), nullObj);
    EXPECT_TRUE(isNull(QDObjDeepCopy(copies, source.obj(4))));
}

TEST(CrossCopy, AFailureForgetsOnlyWhatItHadBegun) {
    const TestPdf source({"<</Next 2 0 R>>", "<<>>"});
    QabObj nested = makeArray(source.doc());
    // The loop runs nesting + 1 times around an innermost array, which is deeper than the limit
    // allows.
    for (int i = 0; i <= limit::nesting; ++i) nested = makeArray(source.doc(), {nested});
    QabDictPut(source.obj(1), "Deep"_atom, nested);

    const ObjectsPtr other(QabDocCreate(0));
    QDCopyTable copies(other.get());
    const QabObj seeded = makeIndirectDict(other.get());
    copies.set(source.obj(2), seeded);
    EXPECT_RAISES(error::ObjectTooComplex, QDObjDeepCopy(copies, source.obj(1)));
    // The copy of object 1 was begun but never completed, so its entry must go, or a later copy
    // would be handed the incomplete object. The entry set by the caller stays.
    EXPECT_TRUE(isNull(copies.find(source.obj(1))));
    EXPECT_TRUE(QabObjEqual(copies.find(source.obj(2)), seeded));
}

TEST(Copy, TwoThreadsMayCopyStreamsInOppositeDirections) {
    const std::string data(100000, 'x');
    const TestPdf first({stream("", data)}), second({stream("", data)});
    // Each document is a source on one thread and a target on the other. If a copy held one
    // document while waiting for the other, the two threads could block each other for good.
    const auto copyOften = [&](const TestPdf& from, const TestPdf& to) {
        for (int i = 0; i < 200; ++i) EXPECT_TRUE(dataOf(QabObjCopy(from.obj(1), to.doc(), true)) == data);
    };
    const std::jthread other([&] { copyOften(first, second); });
    copyOften(second, first);
}

TEST(Compare, ByContent) {
    const TestPdf pdf({"1", "1", stream("", "")});
    // The order of keys does not matter, and 1.00001 equals 1.000011, yet 352777.77 and 352777.8
    // differ. References are compared by number and not followed: objects 1 and 2 both hold 1 and
    // still count as different.
    const std::tuple<const char*, const char*, bool> cases[] = {
        {"<</A[1.00001 1 0 R]/B/C>>", "<</B/C/A[1.000011 1 0 R]>>", true},
        {"[352777.77 -1234567890.5]", "[352777.77 -1234567890.5]", true},
        {"352777.77", "352777.8", false},
        {"<FEFF0041>", "<FEFF0042>", false},
        {"[1 0 R]", "[2 0 R]", false},
        {"[1 0 R]", "[1]", false},
        {"<</A 1>>", "<</B 1>>", false},
    };
    for (const auto& [a, b, equal] : cases) EXPECT_EQ(QabObjCompare(pdf.parse(a), pdf.parse(b)), equal) << a << b;
    // A stream is not equal even to itself.
    EXPECT_FALSE(QabObjCompare(pdf.obj(3), pdf.obj(3)));
    EXPECT_EQ(QabStringHasChanged(pdf.parse("(abc)"), pdf.parse("(abd)")), 1u);
    EXPECT_EQ(QabStringHasChanged(pdf.parse("(abc)"), pdf.parse("(abc)")), 0u);
    // Two brackets, then each element with one separator: 3 + 1 for -15, 3 + 1 for 2.5 and 5 + 1
    // for the reference.
    EXPECT_EQ(QabObjTextLength(pdf.parse("[-15 2.5 1 0 R]")), 2u + 4 + 4 + 6);
}

TEST(Compare, TwoRevisions) {
    const std::string tail(3000, 'x');
    FileBuilder file(
        buildPdf({"<</A[2 0 R 3 0 R 4 0 R 5 0 R]>>", "(shown)", stream("", tail + "1"), stream("", tail), "[]"}));
    // The second version of object 2 is already in the bytes of the base file, but the base still
    // reads "(shown)" because no table points to it yet.
    const auto hidden = file.add(2, "(hidden)");
    const OpenedPdf base(file.text);
    // The range covers the whole base file except bytes 10 to 19.
    const QabObj byteRange = base.parse(formatted("[0 10 20 %zu]", file.text.size() - 20));
    // These objects are added behind the covered bytes, so they are an ordinary update. Pointing
    // object 2 at the version that lay inside the range all along is what must be detected.
    file.table({file.add(3, stream("", tail + "2")), file.add(4, stream("", tail))});
    EXPECT_FALSE(QabDocCheckHideAndReplace(byteRange, base.doc(), OpenedPdf(file.text).doc()));
    file.table({hidden});
    const OpenedPdf updated(file.text);
    EXPECT_TRUE(QabDocCheckHideAndReplace(byteRange, base.doc(), updated.doc()));
    // The data of object 3 differs in its last byte, after 3000 equal ones. Object 4 was written
    // again with the same data.
    EXPECT_TRUE(QabStreamDataHasChanged(base.obj(3), updated.obj(3)));
    EXPECT_FALSE(QabStreamDataHasChanged(base.obj(4), updated.obj(4)));

    const int32_t start[] = {10, 0};
    EXPECT_TRUE(QabDocObjIsWithinRange(updated.obj(1), start, 2));
    EXPECT_FALSE(QabDocObjIsWithinRange(updated.obj(2), start, 2));

    // A change made in memory counts as well, so object 5 is listed beside those from the file.
    // Object 4 is listed too, although its data is the same.
    append(updated.obj(5), makeInt(1));
    int32_t count = 0;
    uint32_t* numbers = QabDocGetModifiedObj(updated.doc(), base.doc(), &count);
    EXPECT_EQ(std::vector(numbers, numbers + count), (std::vector<uint32_t>{2, 3, 4, 5}));
    QUfree(numbers);
}

TEST(Compare, RepairsAreNoModification) {
    std::string text = buildPdf({"<</A 2 0 R/B 3 0 R>>", stream("", "0123456789"), stream("", "data")});
    // The new length has as many digits as the old, so no object moves in the file; 8 skips
    // "/Length " to reach them.
    text.replace(text.find("/Length 10") + 8, 2, "99");
    const OpenedPdf base(text), copy(text);
    // Zero stands for the round without a change, where the list must be empty. The repaired
    // length, 10 in both documents, must not appear as a modification in either round.
    for (const uint32_t number : {0, 3}) {
        if (number != 0) QabDictPut(copy.obj(number), atom::A, makeInt(1));
        for (const OpenedPdf* pdf : {&base, &copy}) EXPECT_EQ(getInt(pdf->obj(2), atom::Length), 10);
        int32_t count = 0;
        uint32_t* const numbers = QabDocGetModifiedObj(copy.doc(), base.doc(), &count);
        EXPECT_EQ(count, number != 0);
        EXPECT_EQ(numbers ? *numbers : 0, number);
        QUfree(numbers);
    }
}

TEST(Reachability, PagesOutsideTheTreeAreLeftOut) {
    const TestPdf pdf({"<</Pages 2 0 R/Link 4 0 R>>", "<</Kids[3 0 R 2 0 R]>>", "<</Type/Page>>",
                       "<</Type/Page/A 5 0 R>>", "5", "<<>>"},
                      "/Root 1 0 R/Info 6 0 R");
    // Page 4 is linked from the root but is not among the Kids, so it is left out, and with it
    // object 5, which nothing else refers to. Object 6 counts through Info, and the node that
    // lists itself as a kid must not cause an endless walk.
    EXPECT_EQ(QabDocMarkReachable(pdf.doc()), (std::vector{false, true, true, true, false, false, true}));
}

}  // namespace
}  // namespace nimbrel::test
