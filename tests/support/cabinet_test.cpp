/*
 * Checks the typed key and value store behind QUCab: its text form, equality, merging and
 * ownership. Most tests build cabinets with parse, which reads the text form from memory, or turn
 * them into text with written, which goes through a real file. Comparing the results of both shows
 * whether a value survives the round trip. The later tests follow ownership: a cabinet inside
 * another belongs to its holder until it is detached, and a stored pointer is destroyed once
 * however many keys share it.
 */
#include "support/cabinets/cabinet.h"

#include <cmath>

#include "common/testing.h"
#include "support/atoms.h"
#include "support/bytes.h"
#include "support/files/file.h"
#include "support/files/stream.h"
#include "support/memory.h"
#include "support/text/text.h"

namespace nimbrel {
namespace {

// Returns null for text whose brackets do not balance, so callers can test the result directly.
CabPtr parse(std::string_view text) {
    MemoryStream stream(asBytes(text));
    return CabPtr(QUCabReadFromStream(&stream));
}

std::string written(QUCab cab) {
    const test::TempFolder folder;
    const PathPtr path(QUPathFromPlatformPath(folder.file("cab").c_str()));
    const FilePtr file = openFile(nullptr, path.get(), fileMode::WriteNew);
    // The temporary stream pointer is released at the end of this statement, so the stream is
    // finished before the file is read back.
    QUCabWriteToStream(cab, StreamPtr(QUFileStmWrOpen(file.get())).get());
    return test::readFile(folder.file("cab"));
}

TEST(Cabinet, EveryKindSurvivesTheTextForm) {
    const CabPtr cab(QUCabNew());
    // The empty entry ends the list.
    const QUCabEntry inner[] = {{"n", QUCabNull}, {"b", QUCabBool, 1}, {}};
    QUCabPutCab(cab.get(), "c", QUCabFromEntryList(inner));
    QUCabPutInt(cab.get(), "10", -5);
    QUCabPutUns(cab.get(), "9", 4000000000);
    QUCabPutAtom(cab.get(), "- (#", "A#41 B"_atom);
    // A null key makes the cabinet choose one, here "0", as the expected text shows.
    QUCabPutDouble(cab.get(), nullptr, -0.25);
    QUCabPutString(cab.get(), "s", copyForHost(")(\\\n"));
    QUCabPutText(cab.get(), "t", makeText(u"日").release());
    QUCabPutBinary(cab.get(), "r", copyForHost("xy"), 2);

    const std::string text = written(cab.get());
    // Keys do not come out in numeric or insertion order: 10 stands before 9, and "c", put in
    // first, comes fifth. A key or atom with a space is written in parentheses, and the #41 in the
    // atom stays as it is instead of becoming a letter.
    EXPECT_EQ(text,
              "<</0 [/d -0.250000]\n/10 [/i -5]\n/9 [/u 4000000000]\n(- \\(#) [/a (A#41 B)]\n"
              "/c [/c <</b [/b true]\n/n [/n null]\n>>]\n/r [/r (xy)]\n/s [/s (\\)\\(\\\\\\n)]\n/t [/t (日)]\n>>");
    EXPECT_TRUE(QUCabEqual(parse(text).get(), cab.get()));
    EXPECT_TRUE(QUCabEqual(CabPtr(QUCabDup(cab.get())).get(), cab.get()));

    // An infinite number replaces the value under "0". It need not survive as infinity, but its
    // text must not cost the cabinet an entry.
    QUCabPutDouble(cab.get(), "0", INFINITY);
    EXPECT_EQ(QUCabNumEntries(parse(written(cab.get())).get()), QUCabNumEntries(cab.get()));
}

TEST(Cabinet, ReadingIgnoresWhatItCannotUse) {
    // Text before the opening brackets and an unknown word before the number are skipped, and the
    // value cut off at the end does not spoil the one before it.
    EXPECT_EQ(QUCabGetInt(parse("junk << /k [/i word 5] /cut [/i >>").get(), "k", 0), 5);
    EXPECT_EQ(QUCabGetInt(parse("<</k[/i 5]>>").get(), "k", 0), 5) << "without spaces";
    // A cabinet entry holding a number and an entry of unknown kind are both dropped, while the
    // rest of the text still counts as valid.
    EXPECT_EQ(QUCabNumEntries(parse("<< /k [/c 5] /z [/? 1] >>").get()), 0u);
    EXPECT_FALSE(parse("<< /k [/i 5]"));
    EXPECT_FALSE(parse("<< >> >>"));
    // These characters open 5,000 nested cabinets, which must end in an error before the recursion
    // exhausts the stack.
    EXPECT_RAISES(error::TooComplex, parse(std::string(10000, '<')));
}

TEST(Cabinet, Munging) {
    const std::pair<int, const char*> cases[] = {
        {QUCabMungeRemove, "/own [/i 1]"},
        {QUCabMungeRemoveEqual, "/own [/i 1] /near [/d 1.0] /null [/i 1]"},
        {QUCabMungeRemoveDifferent, "/own [/i 1] /same [/i 1] /null [/i 1]"},
        {QUCabMungeCopyPresent, "/own [/i 1] /same [/i 1] /near [/d 1.0] /null [/n null]"},
        {QUCabMungeCopyAbsent, "/own [/i 1] /same [/i 1] /near [/d 1.0] /null [/i 1] /new [/i 2]"},
        {QUCabMungeRemoveNulls, "/own [/i 1] /same [/i 1] /near [/d 1.0]"},
    };
    // The keys cover the cases: "same" is equal on both sides, "near" differs by 0.0000005 and
    // counts as different when munging, "null" is null here but 1 in the target, and "new" is
    // missing there. "own" exists only in the target and survives every operation.
    const CabPtr keys = parse("<< /same [/i 1] /near [/d 1.0000005] /null [/n null] /new [/i 2] >>");
    for (const auto& [operation, expected] : cases) {
        // Munging changes the cabinet in place, so every operation starts from a fresh one.
        const CabPtr cab = parse("<< /own [/i 1] /same [/i 1] /near [/d 1.0] /null [/i 1] >>");
        QUCabMunge(cab.get(), keys.get(), operation);
        EXPECT_TRUE(QUCabEqual(cab.get(), parse("<< " + std::string(expected) + " >>").get())) << operation;
    }
}

TEST(Cabinet, APointerIsDestroyedOnceUnlessGivenUp) {
    for (const bool detach : {false, true}) {
        int destroyed = 0;
        CabPtr cab(QUCabNew());
        for (const char* key : {"a", "b"})
            QUCabPutPointerRaw(cab.get(), key, "int", &destroyed,
                               [](void* count, void*) { ++*static_cast<int*>(count); });
        // Two keys hold the same pointer. Detaching it under the right type gives it up for both,
        // so the count stays 0. The wrong type name returns null and changes nothing, and the
        // cabinet then destroys the pointer once, not twice.
        EXPECT_EQ(QUCabDetachPointerRaw(cab.get(), "a", detach ? "int" : "other", nullptr),
                  detach ? &destroyed : nullptr);
        cab.reset();
        EXPECT_EQ(destroyed, detach ? 0 : 1);
    }
}

TEST(Cabinet, AHeldCabinetCannotBeDestroyedOrHeldTwice) {
    const CabPtr outer(QUCabNew()), other(QUCabNew());
    const QUCab inner = QUCabNew();
    QUCabPutCab(outer.get(), "k", inner);
    // Emptying a held cabinet is allowed because its holder still has a valid object. Destroying
    // it would leave the holder with a dangling one.
    QUCabMakeEmpty(inner);
    EXPECT_RAISES(error::BadParameter, QUCabDestroy(inner));
    EXPECT_RAISES(error::BadParameter, QUCabPutCab(other.get(), "k", inner));
    // Putting the outer cabinet into the inner one would close a circle.
    EXPECT_RAISES(error::BadParameter, QUCabPutCab(inner, "k", outer.get()));
    // Detaching returns ownership to the caller, which makes this destroy legal.
    QUCabDestroy(QUCabDetachCab(outer.get(), "k"));
}

TEST(Cabinet, APathIsRebuiltFromTheTextForm) {
    const test::TempFolder folder;
    const PathPtr path(QUPathFromPlatformPath(folder.write("a (b).pdf", "").c_str()));
    const CabPtr cab(QUCabNew());
    QUCabPutPathName(cab.get(), "file", QUGetDefaultFileSys(), path.get());

    QUFileSys fileSys = nullptr;
    QUPathName found = nullptr;
    ASSERT_EQ(QUCabGetPathNameCopy(parse(written(cab.get())).get(), "file", &fileSys, &found), 0);
    // The path read from text is a new object, so it is compared by the file it leads to.
    // Detaching below hands back the very pointer that was stored.
    EXPECT_TRUE(isSameFile(fileSys, PathPtr(found).get(), path.get()));
    ASSERT_EQ(QUCabDetachPathName(cab.get(), "file", &fileSys, &found), 0);
    EXPECT_EQ(found, path.get());
}

}  // namespace
}  // namespace nimbrel
