// Handles, references and tags, and what becomes of objects whose document closes.
#include <random>
#include <set>

#include "common/pdf_fixture.h"
#include "edit/address_set.h"
#include "edit/content.h"
#include "edit/paths/path.h"
#include "edit/resources/colour_space.h"
#include "edit/resources/ext_gstate.h"
#include "edit/resources/xobject.h"
#include "objects/document_record.h"
#include "objects/marks.h"

namespace nimbrel::test {
namespace {

// Checks the bookkeeping beneath content objects: a set of addresses, reference counts, tags, the
// cache that finds one record for an underlying object, and interned graphics states. The tests on
// lifetimes let some references go and then ask whether handles, records and stream data are still
// there. Streams made by newStream belong to the shared scratch document, so they must disappear
// with their last user, while those that a host was handed or that another object refers to must
// stay.
TEST(AddressSet, FindsWhatIsInItAfterAnyChanges) {
    // Only the addresses matter, and the characters behind them are not read. Adjacent places make
    // a set with many neighbouring entries.
    static char places[20'000];
    AddressSet<char> set;
    std::set<char*> expected;
    // The fixed seed gives the same sequence in every run, so a failing round can be reached
    // again.
    std::minstd_rand dice(1);
    for (int round = 0; round < 200'000; ++round) {
        // It grows first, and then shrinks.
        char* place = &places[dice() % std::size(places)];
        const bool isThere = expected.contains(place);
        ASSERT_EQ(set.contains(place), isThere) << round;
        // In the first 100,000 rounds an address found in the set is erased one time in ten, later
        // nine times in ten. Insertion stops at round 150,000, so the last quarter only removes.
        if (isThere && dice() % 10 < (round < 100'000 ? 1 : 9)) {
            set.erase(place);
            expected.erase(place);
        } else if (!isThere && round < 150'000) {
            set.insert(place);
            expected.insert(place);
        }
    }
    std::set<char*> found;
    set.forEach([&](char* place) { found.insert(place); });
    EXPECT_EQ(found, expected);
}

TEST(ContentObjects, RefusesStaleAndWrongHandles) {
    // Giving up the smart pointer leaves the test with the one reference, which it must release by
    // hand.
    const QDEObject path = QDEObjNew<QDEPathRec>().release();
    EXPECT_EQ(QDEObjectGetType(path), QDETypePath);
    EXPECT_TRUE(QDEAcquire(path));
    QDERelease(path);
    // A check for a base type accepts a path, while one for an unrelated type does not.
    EXPECT_EQ(&checked<QDEElementRec>(path), path);
    EXPECT_RAISES(QUErrWrongContentObject, checked<QDEContentRec>(path));
    EXPECT_RAISES(QUErrBadParameter, checked<QDEPathRec>(nullptr));

    QDERelease(path);
    // The count reached zero one line earlier, so this release meets a dead handle and must have
    // no effect.
    QDERelease(path);
    EXPECT_FALSE(QDEAcquire(path));
    EXPECT_RAISES(QUErrWrongContentObject, checked<QDEPathRec>(path));
    EXPECT_RAISES(QUErrBadParameter, QDEObjectGetType(path));
}

TEST(ContentObjects, FindsAndRemovesTheFirstOfEqualTags) {
    const auto object = QDEObjNew<QDEPathRec>();
    int first, second;
    QDEAddTag(object.get(), 1, 2, &first);
    QDEAddTag(object.get(), 1, 2, &second);
    // The two keys are an ordered pair, so 2 and 1 do not find what was stored under 1 and 2.
    EXPECT_EQ(QDEGetTag(object.get(), 2, 1), nullptr);
    EXPECT_EQ(QDEGetTag(object.get(), 1, 2), &first);
    QDERemoveTag(object.get(), 1, 2);
    EXPECT_EQ(QDEGetTag(object.get(), 1, 2), &second);
}

TEST(ContentObjects, DestroysDeeplyNestedContentsWithoutRecursion) {
    Ref<QDEContentRec> content = QDEObjNew<QDEContentRec>();
    for (int depth = 0; depth < 50'000; ++depth) {
        auto container = QDEObjNew<QDEContainerRec>(atom::OC);
        // The contents so far move into the new container and a fresh, empty record takes their
        // place, so the nesting grows from the inside out. The real check comes when the scope
        // ends, where one nested call per level could exhaust the stack.
        container->setContent(std::exchange(content, QDEObjNew<QDEContentRec>()));
        content->elements.push_back(std::move(container));
    }
}

TEST(ContentObjects, WrappersFollowObjectsThatChangeNumbers) {
    const TestPdf pdf({"<</Type/Catalog>>", "<</CA 0.5>>", "<</ca 0.5>>"});
    const auto first = QDEWrapperCacheLookup<QDEExtGStateRec>(pdf.obj(2));
    const auto second = QDEWrapperCacheLookup<QDEExtGStateRec>(pdf.obj(3));
    // The numbers 2 and 3 are exchanged. Both records must move together, since moving one first
    // would put it where the other still is.
    renumberWrappers(pdf.doc(), [&](QabObj old) { return pdf.obj(ObjKey(old) == ObjKey(pdf.obj(2)) ? 3 : 2); });
    EXPECT_EQ(QDEWrapperCacheLookup<QDEExtGStateRec>(pdf.obj(3)), first);
    EXPECT_EQ(QDEWrapperCacheLookup<QDEExtGStateRec>(pdf.obj(2)), second);
}

TEST(ContentObjects, WrappersOutliveTheirDocument) {
    Ref<QDEExtGStateRec> shared, alone;
    {
        const TestPdf pdf(
            {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>", "<</CA 0.5/Other 3 0 R>>"});
        shared = QDEWrapperCacheLookup<QDEExtGStateRec>(pdf.obj(3));
        EXPECT_EQ(QDEWrapperCacheLookup<QDEExtGStateRec>(pdf.obj(3)), shared);
        // This record is made outside the cache, yet must end up with the same surviving object as
        // the cached one once the document closes.
        alone = QDEObjNew<QDEExtGStateRec>(pdf.obj(3));
        // One dictionary can be two kinds of resource.
        EXPECT_EQ(QDEWrapperCacheLookup<QDEPatternRec>(pdf.obj(3))->type, QDETypePattern);
    }
    EXPECT_EQ(getNumber(shared->object, atom::CA), 0.5F);
    // The dictionary refers to itself, so its surviving copy has to refer to the copy.
    EXPECT_TRUE(QabObjEqual(get(shared->object, "Other"_atom), shared->object));
    EXPECT_TRUE(QabObjEqual(alone->object, shared->object));
    EXPECT_EQ(QDEWrapperCacheLookup<QDEExtGStateRec>(shared->object), shared);
}

Ref<QDEXObjectRec> newStream(const std::string& data) {
    // The bundle stays open until the wrapper exists, which from then on is what keeps the stream.
    const NewBundle made;
    return QDEWrapperCacheLookup<QDEXObjectRec>(makeStream(QDEScratchDocGet(), asBytes(data)));
}

TEST(ContentObjects, LeaveNoDataBehind) {
    const auto image = newStream("image");
    const auto dataSize = [] { return QUFileGetEOF(temporaryFileOf(*QDEScratchDocGet())); };
    const size_t before = dataSize();
    const std::string large(40 << 20, 'x');
    for (int i = 0; i < 4; ++i) newStream(large);
    // Four streams of 40 MiB come and go, but the file may grow by little more than two of them,
    // so their space has to be used again.
    EXPECT_LE(dataSize(), before + 2 * large.size() + 100);
    // There are numbers for 16 million objects only.
    const uint32_t numbers = QabDocGetObjCount(QDEScratchDocGet());
    for (int i = 0; i < 5000; ++i) newStream("");
    EXPECT_LE(QabDocGetObjCount(QDEScratchDocGet()), numbers + 10);
    EXPECT_EQ(asText(*readStream(image->object, 9)), "image");
}

/// With the object that it refers to.
TEST(ContentObjects, StayWhileAHostMayNameThem) {
    const auto putMask = [](QabObj image, QabObj mask) { QabDictPut(image, atom::SMask, mask); };
    QabObj left, named;
    {
        const auto image = newStream("image"), mask = newStream("mask"), known = newStream("known");
        putMask(image->object, mask->object);
        putMask(known->object, newStream("its mask")->object);
        left = image->object;
        // Unlike reading the object field, handing out counts as giving the handle to a host, and
        // the object stays after its wrapper has gone.
        named = known->handOut();
    }
    EXPECT_FALSE(QabObjIsValid(left));
    EXPECT_EQ(asText(*readStream(named, 9)), "known");
    EXPECT_EQ(asText(*readStream(get(named, atom::SMask), 9)), "its mask");

    // A host may put one into another, and let go of the first.
    const auto image = newStream("image");
    // The mask's wrapper is a temporary and ends with this statement, so from here on only the
    // handing out and the image's reference speak for the mask.
    putMask(image->object, newStream("mask")->handOut());
    EXPECT_EQ(asText(*readStream(get(image->object, atom::SMask), 9)), "mask");
}

TEST(ContentObjects, StayWhileOthersReferToThem) {
    const auto image = newStream("image");
    QabObj first;
    for (int i = 0; i < 3; ++i) {
        const NewBundle made(image->object);
        const auto mask = newStream("mask");
        if (i == 0) first = mask->object;
        // The reference sits inside an array, so it has to be found below the dictionary's own
        // values. Each round replaces the array, and the mask of the round before is left without
        // a user.
        QabDictPut(image->object, atom::SMask, makeArray(QDEScratchDocGet(), {mask->object}));
    }
    EXPECT_FALSE(QabObjIsValid(first));
    EXPECT_EQ(asText(*readStream(at(get(image->object, atom::SMask), 0), 9)), "mask");
}

TEST(ContentObjects, EqualGraphicsStatesAreOneRecordThatHoldsItsObjects) {
    GState state{.lineWidth = 2, .setFlags = QDELineWidthSet};
    QDEObject space;
    GStatePtr first;
    {
        const auto gray = QDEWrapperCacheLookup<QDEColorSpaceRec>(makeName(atom::DeviceGray));
        // The state holds a bare handle, not a reference. After the block only the interned record
        // can keep the colour space alive, which is why dropping that record ends it.
        state.fillColor.space = space = gray.get();
        first = QDEGStateIntern(state);
        EXPECT_EQ(QDEGStateIntern(state), first);
    }
    EXPECT_TRUE(QDEObjIsLive(space));
    first = nullptr;
    EXPECT_FALSE(QDEObjIsLive(space));
}

}  // namespace
}  // namespace nimbrel::test
