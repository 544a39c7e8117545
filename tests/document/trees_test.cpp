/*
 * Checks name trees, number trees and page labels by building them through the public calls and by
 * reading hand-written ones. Large trees are filled in shuffled or rising order, then compared
 * with qpdf's listing, searched key by key, or walked by checkedKeys, which tests the order and
 * the limits of the nodes. Small trees written as PDF text cover damaged nodes and stopped walks.
 */
#include <nimbrel/trees.h>

#include <numeric>
#include <random>

#include "common/saved_copy.h"
#include "document/trees/sorted_tree.h"

namespace nimbrel::test {
namespace {

// The zeros make text order equal number order up to 99999: key00009 comes before key00010.
std::string keyOf(int number) { return formatted("key%05d", number); }

std::vector<int> shuffledNumbers(int count) {
    std::vector<int> numbers(count);
    std::iota(numbers.begin(), numbers.end(), 0);
    // The fixed seed repeats the same order on every run, so a failure can be repeated.
    std::ranges::shuffle(numbers, std::mt19937(3));
    return numbers;
}

std::optional<int32_t> lookUp(QDNameTree tree, std::string_view key) {
    // The length goes along because a key may contain zero bytes. A missing key ends as nullopt.
    return asInt(QDNameTreeLookup(tree, key.data(), int32_t(key.size())));
}

/// Checks the order and every node's limits, and returns the keys.
std::vector<int32_t> checkedKeys(QabObj node, bool isRoot = true) {
    std::vector<int32_t> keys;
    // Keys and values alternate in Nums, so only the even places are keys.
    for (size_t i = 0; i < lengthOf(get(node, atom::Nums)); i += 2)
        keys.push_back(*asInt(at(get(node, atom::Nums), i)));
    for (const QabObj kid : elementsOf(get(node, atom::Kids)))
        std::ranges::copy(checkedKeys(kid, false), std::back_inserter(keys));
    // The keys of all kids are joined by now, so this also finds disorder between neighbouring
    // kids. Equal keys pass, which is why callers compare the number of keys as well.
    EXPECT_TRUE(std::ranges::is_sorted(keys));
    if (!isRoot) {
        // Limits must be the exact first and last key, not merely enclose them. For an empty node
        // below the root, at(0) throws and the test fails.
        EXPECT_EQ(asInt(at(get(node, atom::Limits), 0)), keys.at(0));
        EXPECT_EQ(asInt(at(get(node, atom::Limits), 1)), keys.back());
    }
    return keys;
}

TEST(NameTree, TenThousandKeysInRandomOrderReadInQpdf) {
    const TestDoc doc;
    const QDNameTree tree = QDDocCreateNameTree(doc, "EmbeddedFiles"_atom);
    const QabObj file = makeIndirectDict(doc.objects());
    for (const int number : shuffledNumbers(10000)) QDNameTreePut(tree, makeString(doc.objects(), keyOf(number)), file);

    std::string expected;
    for (int number = 0; number < 10000; ++number) expected += keyOf(number) + "\n";
    const SavedCopy saved(doc);
    // Comparing inside EXPECT_TRUE keeps a failure from printing two texts of 90000 bytes.
    EXPECT_TRUE(run("qpdf --list-attachments " + saved.path() + " 2>/dev/null | cut -d' ' -f1").output == expected);
}

TEST(NameTree, KeysPutInRisingOrderAreAllFoundThroughTheLimits) {
    const TestDoc doc;
    const QDNameTree tree = QDNameTreeNew(doc);
    for (int number = 0; number < 4000; ++number)
        QDNameTreePut(tree, makeString(doc.objects(), keyOf(number)), makeInt(number));
    // QDNameTreeLookup finds keys even under wrong limits, as the test of damaged trees shows, so
    // it could not reveal them here.
    for (int number = 0; number < 4000; ++number)
        ASSERT_EQ(asInt(NameTree(tree).search(keyOf(number)).value()), number);
}

TEST(NameTree, FindsKeysInDamagedTreesAndInOtherEncodings) {
    // Node 5 lists itself and the number 7 among its kids. Node 6 has limits that shut out its own
    // keys, a key that is no string, and keys out of order.
    const TestDoc doc(onePage(
        "", "", {"<</Kids[5 0 R 6 0 R 7]>>", "<</Limits[(x)(y)]/Names[(b)1 7 2<FEFF0061>3(\\000p)4(\\000q)5]>>"}));
    EXPECT_EQ(lookUp(doc.obj(5), "b"), 1);
    // The key stored as UTF-16 is found by its plain letter.
    EXPECT_EQ(lookUp(doc.obj(5), "a"), 3);
    // Keys compare in full length. Ending at the zero byte would make \0p and \0q equal and give
    // 4.
    EXPECT_EQ(lookUp(doc.obj(5), {"\0q", 2}), 5);
    EXPECT_EQ(lookUp(doc.obj(5), "c"), std::nullopt);
    EXPECT_RAISES(error::InvalidObject, QDNameTreePut(doc.obj(5), makeString(doc.objects(), "c"), makeInt(6)));
}

TEST(NumberTree, StaysOrderedWithExactLimitsWhileItGrowsAndEmpties) {
    const TestDoc doc;
    const QDNumTree tree = QDNumTreeNew(doc), twin = QDNumTreeNew(doc);
    const std::vector<int> numbers = shuffledNumbers(1000);
    for (const int number : numbers) QDNumTreePut(tree, number - 500, makeInt(0));
    // The second round replaces the values of keys from -500 to 499, so the count stays at 1000.
    for (const int number : numbers) QDNumTreePut(tree, number - 500, makeInt(number));
    for (int number = 0; number < 1000; ++number) QDNumTreePut(twin, number - 500, makeInt(number));
    EXPECT_EQ(checkedKeys(twin).size(), 1000u);
    EXPECT_EQ(checkedKeys(tree).size(), 1000u);
    // The trees were filled in different orders, and only their contents count.
    EXPECT_TRUE(QDNumTreeEqual(tree, twin));

    size_t left = numbers.size();
    for (const int number : numbers) {
        QabObj value;
        ASSERT_TRUE(QDNumTreeGet(tree, number - 500, &value));
        ASSERT_EQ(asInt(value), number);
        QDNumTreeRemove(tree, number - 500);
        // The whole tree is walked after every 25th removal only, which still includes the empty
        // tree at the end.
        if (--left % 25 == 0) {
            ASSERT_EQ(checkedKeys(tree).size(), left);
        }
    }
    EXPECT_EQ(QabDictLength(tree), 0);
    EXPECT_FALSE(QDNumTreeEqual(tree, twin));
}

TEST(PageLabel, WritesOnlyWhatItsStyleNeeds) {
    const TestDoc doc;
    // The arguments after the prefix are its length and the first number. Without a style the
    // number 5 is not written, so the prefix is the only entry.
    EXPECT_EQ(QabDictLength(QDPageLabelNew(doc, atom::None, "A-", 2, 5)), 1);
    // A first number of 0 counts as 1, and a missing prefix equals an empty one.
    EXPECT_TRUE(QDPageLabelEqual(QDPageLabelNew(doc, atom::D, nullptr, 0, 0), doc.parse("<</S/D/St 1/P()>>")));
    EXPECT_FALSE(QDPageLabelEqual(QDPageLabelNew(doc, atom::D, "a", 1, 2), doc.parse("<</S/D/St 2/P(b)>>")));
    EXPECT_EQ(QDPageLabelGetStyle(doc.parse("<</S/X>>")), atom::None);
    EXPECT_RAISES(error::BadParameter, QDPageLabelNew(doc, atom::Page, nullptr, 0, 1));
}

TEST(Trees, OnlyTheWalkOfANameTreeCanBeStopped) {
    const TestDoc doc;
    const auto collectTwo = [](QabObj, QabObj value, void* collected) -> QUBool {
        auto& values = *static_cast<std::vector<int32_t>*>(collected);
        values.push_back(*asInt(value));
        // Asks to stop at the second value, in the middle of a leaf. The number tree's walk goes
        // on to the third regardless.
        return values.size() < 2;
    };
    std::vector<int32_t> ofNames, ofNumbers;
    EXPECT_FALSE(QDNameTreeEnum(doc.parse("<</Kids[<</Names[(a) 1]>><</Names[(b) 2(c) 3]>>]>>"), collectTwo, &ofNames));
    EXPECT_EQ(ofNames, (std::vector{1, 2}));
    QDNumTreeEnum(doc.parse("<</Kids[<</Nums[7 1]>><</Nums[8 2 9 3]>>]>>"), collectTwo, &ofNumbers);
    EXPECT_EQ(ofNumbers, (std::vector{1, 2, 3}));
}

}  // namespace
}  // namespace nimbrel::test
