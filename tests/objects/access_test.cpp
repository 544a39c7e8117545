/*
 * Exercises reading, changing, sharing and destroying objects through the public calls and the
 * short helpers over them. A typical test parses a small document from object texts, changes it
 * through handles, then compares printed text or plain values. Much of it pins down how
 * neighbouring calls treat bad input: one raises, another clamps or answers nothing. Listeners are
 * plain function pointers that can capture nothing, so the notification tests keep their counters
 * and clocks in static variables.
 */
#include <nimbrel/nimbrel.h>

#include <random>
#include <semaphore>
#include <thread>

#include "document/progress.h"
#include "objects/idle_tick.h"
#include "objects/marks.h"
#include "objects/object_text.h"
#include "platform/system.h"
#include "support/ownership.h"

namespace nimbrel::test {
namespace {

TEST(Access, NumberConversions) {
    // Negative fractions lose their fraction while 2.5 goes up to 3. Adding a half and truncating
    // would explain both, but would turn -90 into -89, which the next line rules out.
    EXPECT_EQ(QabIntegerValue(makeReal(-1.7f)), -1);
    EXPECT_EQ(QabIntegerValue(makeReal(-90)), -90);
    EXPECT_EQ(QabIntegerValue(makeReal(2.5f)), 3);
    EXPECT_EQ(QabIntegerValue(makeReal(1e30f)), INT32_MAX);
    // Fixed numbers hold 16 bits of fraction, so 32768 becomes 2^31, one more than an int32_t
    // holds, and is clamped. Its negative fits exactly as INT32_MIN.
    EXPECT_EQ(QabFixedValue(makeReal(32768)), INT32_MAX);
    EXPECT_EQ(QabFixedValue(makeReal(-32768)), INT32_MIN);
    // An integer beyond the range is clamped to the whole number 32767, without fraction bits. For
    // the real 40000 the two calls part: QabNumberToFixed clamps and QabFixedValue raises.
    EXPECT_EQ(QabFixedValue(makeInt(40000)), 0x7FFF0000);
    EXPECT_EQ(QabNumberToFixed(makeInt(-40000)), INT32_MIN);
    EXPECT_EQ(QabNumberToFixed(makeReal(40000)), FloatToQUFixed(32767.999));
    EXPECT_RAISES(error::NumberOutOfRange, QabFixedValue(makeReal(40000)));
}

TEST(Access, WrongKindsRaiseWhereTheReadersAnswerNothing) {
    const QabObj name = makeName(atom::Page);
    EXPECT_RAISES(error::ExpectedDict, QabDictGet(name, atom::Type));
    EXPECT_RAISES(error::ExpectedArray, QabArrayLength(name));
    EXPECT_RAISES(error::ExpectedNumber, QabIntegerValue(name));
    EXPECT_RAISES(error::ExpectedBoolean, QabBooleanValue(name));
    EXPECT_RAISES(error::ExpectedName, QabNameValue(nullObj));
    EXPECT_RAISES(error::ExpectedString, QabStringValue(name, nullptr));
    EXPECT_RAISES(error::ExpectedStream, QabStreamDict(name));
    EXPECT_RAISES(error::InvalidObject, QabObjGetDoc(name));
    EXPECT_RAISES(error::BadParameter, QabNewInteger(nullptr, true, 1));

    // The readers follow references, so 2 0 R counts as the number 2. One element of the wrong
    // kind spoils the whole result, and a stream answers for the keys of its dictionary.
    const TestPdf pdf({"<</Box[1 2 0 R 3 4.5]/Bad[1/X]/Stream 3 0 R>>", "2", stream("/N 7", "")});
    EXPECT_EQ(asNumbers<4>(get(pdf.obj(1), "Box"_atom)), (std::array{1.f, 2.f, 3.f, 4.5f}));
    EXPECT_FALSE(asNumbers(get(pdf.obj(1), "Bad"_atom)));
    EXPECT_EQ(getInt(get(pdf.obj(1), "Stream"_atom), atom::N), 7);
    // Each step passes nothing on to the next: a name has no Kids, so there is no element 3 and no
    // Count, and no step raises.
    EXPECT_FALSE(getInt(at(get(name, atom::Kids), 3), atom::Count));
}

TEST(Access, HandlesOfOneObjectAreEqualAndGoStaleTogether) {
    ObjectsPtr doc(QabDocCreate(0));
    // The root already has number 1, so this array becomes object 2, which the next line looks up
    // by number.
    const QabObj typed = QabNewArray(doc.get(), true, 0);
    const QabObj reference = QabDocGetObjByID(doc.get(), 2);
    EXPECT_TRUE(QabObjEqual(typed, reference));
    EXPECT_EQ(QabObjCmp(typed, reference), 0);
    EXPECT_EQ(QabObjCmp(QabDocGetRoot(doc.get()), typed), -1);

    const QabObj member = makeString(doc.get(), "kept");
    append(typed, member);
    // Destroying through one handle makes the other read as null as well. The number 2 is free but
    // not handed out again at once: the next object gets 3.
    QabObjDestroy(reference);
    EXPECT_TRUE(QabObjEqual(typed, nullObj));
    EXPECT_TRUE(QabDocObjIsFree(doc.get(), 2));
    EXPECT_EQ(QabObjGetID(QabNewDict(doc.get(), true, 0)), 3u);

    // The member outlived its destroyed array and is free to enter a new container. The deep
    // destruction then takes it along.
    const QabObj holder = makeArray(doc.get(), {member});
    QabObjDestroyDeep(holder);
    // A string made after the destruction must not show through the old handle, even if it takes
    // over the same storage.
    const QabObj tenant = makeString(doc.get(), "next");
    EXPECT_TRUE(isNull(member));
    doc.reset();
    EXPECT_TRUE(isNull(tenant));
}

TEST(Access, ArraysChange) {
    const TestPdf pdf;
    const QabObj array = makeArray(pdf.doc());
    // Writing past the end fills the gap with nulls, giving [null null 5]. Inserting clamps
    // instead: -4 means the front and 99999 the end.
    QabArrayPut(array, 2, makeInt(5));
    QabArrayInsert(array, -4, pdf.obj(1));
    QabArrayInsert(array, 99999, makeBool(true));
    EXPECT_EQ(textOf(array), "[ 1 0 R null null 5 true]");
    // Removing null takes out one null, and removing the root takes out 1 0 R, which leaves [null
    // 5 true]. Index 3 is then past the end and ignored, and index 2 removes true.
    QabArrayRemove(array, nullObj);
    QabArrayRemove(array, QabDocGetRoot(pdf.doc()));
    QabArrayRemoveNth(array, 3);
    QabArrayRemoveNth(array, 2);
    EXPECT_EQ(textOf(array), "[null 5]");
    EXPECT_TRUE(isNull(QabArrayGet(array, -1)));
    // Unlike inserting, putting does not clamp a negative index, and reading one gives null. A
    // huge index must raise rather than pad the array up to it.
    EXPECT_RAISES(error::ArrayBounds, QabArrayPut(array, -1, nullObj));
    EXPECT_RAISES(error::OutOfMemory, QabArrayPut(array, INT32_MAX, nullObj));
}

TEST(Access, ADirectObjectHasOneContainer) {
    const TestPdf pdf({"<</Parsed[]>>"}), other;
    const QabObj inner = makeDict(pdf.doc());
    const QabObj outer = makeArray(pdf.doc(), {inner});
    // Putting an object where it already lies is allowed, although it has a container.
    QabArrayPut(outer, 0, inner);
    EXPECT_RAISES(error::AlreadyInContainer, QabDictPut(pdf.obj(1), atom::A, inner));
    EXPECT_RAISES(error::AlreadyInContainer, append(outer, get(pdf.obj(1), "Parsed"_atom)));
    // The outer array has no container of its own, but it holds inner, so this would close a cycle
    // of direct objects.
    EXPECT_RAISES(error::AlreadyInContainer, QabDictPut(inner, atom::A, outer));
    EXPECT_RAISES(error::AlreadyInContainer, append(outer, other.obj(1)));
    // Removal releases inner, so the dictionary that refused it above now takes it.
    QabArrayRemoveNth(outer, 0);
    QabDictPut(pdf.obj(1), atom::A, inner);
}

TEST(Access, BigDictionariesKeepTheirOrderThroughChanges) {
    // K7 appears twice, first as -1 and later as 7, and the lookup below must find 7.
    std::string text = "<</K7 -1";
    for (int i = 0; i < 600; ++i) text += formatted("/K%d %d", i, i);
    const TestPdf pdf({text + ">>"});
    const QabObj dict = pdf.obj(1);
    // Putting null removes the key. Index i must still give the value i from 1 to 600, so the
    // entries after it keep their places.
    QabDictPutKeyString(dict, "K0", nullObj);
    QabDictPutKeyString(dict, "K600", makeInt(600));
    EXPECT_FALSE(QabDictKnownKeyString(dict, "K0"));
    for (int i = 1; i <= 600; ++i) {
        ASSERT_EQ(getInt(dict, atomOf(formatted("K%d", i))), i);
        ASSERT_EQ(asInt(QabDictGetValueObj(dict, i)), i);
    }
    QabDictClear(dict);
    EXPECT_EQ(QabDictLength(dict), 0);
}

TEST(Access, BigContainersAgreeWithListsThroughManyChanges) {
    ObjectsPtr doc(QabDocCreate(0));
    const QabObj dict = makeDict(doc.get()), array = makeArray(doc.get());
    // These plain vectors are the model. They grow and shrink together, so checking that keys is
    // not empty also makes place a valid index for removal.
    std::vector<int32_t> keys, elements;
    const auto keyOf = [](int32_t number) { return atomOf(formatted("Key%d", number)); };

    std::mt19937 random(1);
    // A count of zero is treated as one, which avoids a division by zero and gives place 0 for an
    // empty list.
    const auto below = [&](size_t count) { return int32_t(random() % std::max<size_t>(count, 1)); };
    for (int32_t i = 0; i < 4000; ++i) {
        // Both grow at first and shrink in the end, and changes in a row are often neighbours.
        const int32_t place = i % 50 < 30 ? below(elements.size()) : int32_t(elements.size()) / 2;
        // The chance to add falls steadily from nearly one to zero. The lists peak at roughly 1000
        // entries near i = 2000 and are mostly emptied again by the end.
        if (below(4000) > i) {
            QabDictPut(dict, keyOf(i), makeInt(i));
            keys.push_back(i);
            QabArrayInsert(array, place, makeInt(i));
            elements.insert(elements.begin() + place, i);
        } else if (!keys.empty()) {
            // Even rounds remove the oldest key and odd rounds a random one, so gaps appear both
            // at the front and in the middle.
            const int32_t removed = i % 2 ? below(keys.size()) : 0;
            ASSERT_EQ(asName(QabDictGetKeyObj(dict, removed)), keyOf(keys[removed]));
            QabDictRemove(dict, keyOf(keys[removed]));
            keys.erase(keys.begin() + removed);
            QabArrayRemoveNth(array, place);
            elements.erase(elements.begin() + place);
        }
        if (i % 20 > 0) continue;
        const std::vector<DictPair> pairs = pairsOf(dict);
        ASSERT_TRUE(std::ranges::equal(pairs, keys, {}, &DictPair::key, keyOf));
        for (const int32_t key : keys) ASSERT_EQ(getInt(dict, keyOf(key)), key);
        ASSERT_TRUE(std::ranges::equal(elementsOf(array), elements, {}, asInt));
    }
}

TEST(Access, AChangeClimbsToItsIndirectObjectAndIsAnnouncedOnce) {
    static int announcements;
    announcements = 0;
    const auto listener = reinterpret_cast<QUProc>(+[](QDDoc, void*) { ++announcements; });
    __QVAppRegisterNotification(QUNotifyPDDocWasModified, nullptr, listener, nullptr);
    // Declared before the document, so the listener is still registered while the document closes.
    const ScopeExit unregister(
        [&] { __QVAppUnregisterNotification(QUNotifyPDDocWasModified, nullptr, listener, nullptr); });

    const TestPdf pdf({"<</A[<<>>]>>"});
    // This array belongs to no indirect object, so changing it must leave the document clean.
    append(makeArray(pdf.doc()), makeInt(1));
    {
        // Inside this scope the change shows as dirty on this thread alone. Afterwards the
        // document is clean again and nobody was notified.
        const KeepDirtyState stayClean(pdf.doc());
        makeIndirectDict(pdf.doc());
        EXPECT_TRUE(QabDocGetDirty(pdf.doc()));  // A host's procedure may save what it has changed.
        std::jthread([&] { EXPECT_FALSE(QabDocGetDirty(pdf.doc())); }).join();
    }
    EXPECT_FALSE(QabDocGetDirty(pdf.doc()));
    EXPECT_EQ(announcements, 0);

    // The changed dictionary lies in the array under A, so the mark has to climb through the array
    // to object 1.
    QabDictPut(at(QabDictGetValueObj(pdf.obj(1), 0), 0), atom::B, makeInt(1));
    EXPECT_TRUE(QabObjIsChanged(pdf.obj(1)));
    EXPECT_TRUE(QabDocGetDirty(pdf.doc()));
    // Clearing the flag and setting it again must not announce the document a second time.
    QabDocSetDirty(pdf.doc(), false);
    QabDocSetDirty(pdf.doc(), true);
    EXPECT_EQ(announcements, 1);
}

TEST(Access, TheIdleTickIsRareAndOnlyOnTheStartingThread) {
    static std::atomic<uint32_t> now, ticks;
    // The made-up clock starts ahead of the real one. The call to QabIdleTick before the listener
    // is registered takes up any tick already due, so counting starts from a known moment.
    now = QUGetTickCount() + 1000;
    setTickSource([] { return now.load(); });
    QabIdleTick();
    ticks = 0;
    const auto listener = reinterpret_cast<QUProc>(+[](void*) {
        ++ticks;
        // The listener moves the clock on and asks for a tick itself. The count must stay at one,
        // so a tick cannot start inside another, and the waiting time runs from the end of the
        // listeners.
        now += 1000;
        QabIdleTick();
    });
    __QVAppRegisterNotification(QUNotifyPDPeriodicTick, nullptr, listener, nullptr);

    now += 501;
    // A tick is due now, but access from another thread must not deliver it. The same access on
    // the starting thread does.
    std::thread([] { QabIntegerValue(makeInt(1)); }).join();
    EXPECT_EQ(ticks, 0u);
    QabIntegerValue(makeInt(1));
    QabIntegerValue(makeInt(1));
    EXPECT_EQ(ticks, 1u);

    // Cancel procedures silence the tick for just as long as one of them runs, in whatever order they end.
    static std::binary_semaphore secondRuns(0), secondMayEnd(0);
    static std::thread second;
    static const QDCancelProc runSecond = [](void*) -> QUBool {
        return secondRuns.release(), secondMayEnd.acquire(), false;
    };
    // The first procedure returns once the second is running on its own thread, so the one that
    // started first also ends first.
    const auto startSecond = [](void*) -> QUBool {
        second = std::thread([] { isCancelled(runSecond, nullptr); });
        return secondRuns.acquire(), false;
    };
    isCancelled(startSecond, nullptr);
    now += 501;
    QabIdleTick();
    EXPECT_EQ(ticks, 1u);
    secondMayEnd.release();
    // Joining makes sure that isCancelled has returned on the second thread, not merely that its
    // procedure was let go.
    second.join();
    QabIdleTick();
    EXPECT_EQ(ticks, 2u);
    __QVAppUnregisterNotification(QUNotifyPDPeriodicTick, nullptr, listener, nullptr);
    setTickSource(nullptr);
}

TEST(Streams, NewAndReplacedDataReadBack) {
    const TestPdf pdf({stream("/Filter/ASCIIHexDecode", "6f6c64>")});
    const std::string data(40000, 'x');
    const QabObj made = makeStream(pdf.doc(), asBytes(data), pdf.parse("<</Filter/FlateDecode>>"));
    // The length is that of the stored, compressed bytes, not of the 40000 that are read back.
    EXPECT_LT(QabStreamLength(made), 1000);
    EXPECT_EQ(dataOf(made), data);

    // The unknown filter must be refused before anything is replaced: the hex digits still decode
    // to old.
    EXPECT_RAISES(error::UnknownFilter, replaceData(pdf.obj(1), "new", makeName(atom::Page)));
    EXPECT_EQ(dataOf(pdf.obj(1)), "old");
    replaceData(pdf.obj(1), "new", pdf.parse("[/ASCII85Decode/LZWDecode]"));
    // A request for LZW is stored as Flate, and the Filter entry has to name what was really used.
    EXPECT_EQ(textOf(get(pdf.obj(1), atom::Filter)), "[/ASCII85Decode/FlateDecode]");
    EXPECT_EQ(dataOf(pdf.obj(1)), "new");

    QabStreamCopySource(pdf.obj(1), made);
    // The data must stay readable after the stream it was copied from is destroyed.
    QabObjDestroyDeep(made);
    EXPECT_EQ(dataOf(pdf.obj(1)), data);

    EXPECT_RAISES(error::BadParameter, QabNewStream(pdf.doc(), false, nullptr, 0, false, nullObj, nullObj, -1));
    EXPECT_RAISES(error::ExpectedDirect, makeStream(pdf.doc(), {}, makeIndirectDict(pdf.doc())));
}

TEST(Documents, TheTableFillsAndDocumentsRunInParallel) {
    std::vector<ObjectsPtr> docs;
    // The loop has no end of its own; the error stops it. The documents must be closed before the
    // next one can be opened.
    EXPECT_RAISES(error::DocTableFull, for (;;) docs.emplace_back(QabDocCreate(0)));
    EXPECT_GE(docs.size(), 250u);
    docs.clear();

    const TestPdf shared(withCatalog({stream("", "data")}));
    // Declared after shared, so the threads are joined before the document they all read is
    // closed.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int round = 0; round < 50; ++round) {
                const ObjectsPtr own(QabDocCreate(QabDocCreateInfo));
                EXPECT_EQ(dataOf(QabObjCopyEx1(shared.obj(3), own.get())), "data");
            }
        });
}

TEST(Strings, CopiesForAHostStayInsideTheirBuffers) {
    const TestPdf pdf;
    const QabObj string = pdf.parse("(a\\000cd)");
    char buffer[] = "-----";
    int32_t length = 0;
    // The size 3 admits a, zero and c. No terminator is written, the dashes behind stay, and
    // length reports all 4 bytes.
    EXPECT_EQ(QabStringValueSafe(string, buffer, 3, &length), buffer);
    EXPECT_EQ(std::string_view(buffer, 5), std::string_view("a\0c--", 5));
    EXPECT_EQ(length, 4);
    EXPECT_EQ(QabStringValueSafe(string, buffer, 0, &length), nullptr);

    const Owned<char*, QUfree> copy(QabCopyStringValue(string, &length));
    // Two zero bytes follow the copy, so 4 + 2 bytes may be read.
    EXPECT_EQ(std::string_view(copy.get(), length + 2), std::string_view("a\0cd\0\0", 6));

    // Wherever the bytes of a string lie, a zero follows them.
    for (size_t size = 0; size < 40; ++size)
        EXPECT_EQ(strlen(QabStringValue(pdf.parse("(" + std::string(size, 'x') + ")"), nullptr)), size);
}

}  // namespace
}  // namespace nimbrel::test
