/*
 * Checks that a cached value is computed again once an object that its computation read has
 * changed, and not before. The tests hand UpToDate::get a function that reads objects of a
 * TestPdf, then count its calls or look at the result to tell whether the cache answered. Sources
 * pass through nested readings, so an outer value also depends on what an inner one looked at.
 */
#include "objects/sources.h"

#include <nimbrel/memory.h>

#include "objects/object_text.h"

namespace nimbrel::test {
namespace {

TestPdf somePdf() {
    return TestPdf({"<</In<</Box[1 2]>>/Array 2 0 R/Data 3 0 R>>", "[1 2]", stream("", "data"), "<</A 1>>"});
}

TEST(Sources, AreTheObjectsThatWereLookedAt) {
    const struct {
        const char* name;
        void (*change)(const TestPdf& pdf);
        bool isSource = true;
    } cases[] = {
        {"an entry", [](auto& pdf) { QabDictPut(pdf.obj(1), "New"_atom, makeInt(2)); }},
        {"a direct object", [](auto& pdf) { append(get(get(pdf.obj(1), "In"_atom), "Box"_atom), makeInt(2)); }},
        {"a member", [](auto& pdf) { QabArrayRemoveNth(pdf.obj(2), 0); }},
        {"the data of a stream", [](auto& pdf) { replaceData(pdf.obj(3), "new"); }},
        {"a destroyed object", [](auto& pdf) { QabObjDestroy(pdf.obj(2)); }},
        {"an object that was not read", [](auto& pdf) { QabDictPut(pdf.obj(4), "A"_atom, makeInt(2)); }, false},
    };
    for (const auto& [name, change, isSource] : cases) {
        const TestPdf pdf = somePdf();
        UpToDate<std::string> text;
        int readings = 0;
        // Reads objects 1, 2 and 3 but not 4, which is why a change to object 4 must not cause
        // another reading.
        const auto ask = [&] {
            return text.get([&] {
                ++readings;
                return textOf(get(get(pdf.obj(1), "In"_atom), "Box"_atom)) + textOf(pdf.obj(2)) + dataOf(pdf.obj(3));
            });
        };
        ask();
        ask();
        EXPECT_EQ(readings, 1) << name;
        change(pdf);
        ask();
        ask();
        // Asking twice after the change shows that the second reading recorded its sources too:
        // the count stops at 2.
        EXPECT_EQ(readings, isSource ? 2 : 1) << name;
    }
}

TEST(Sources, IncludeThoseOfTheRecordsThatWereAsked) {
    const TestPdf pdf = somePdf();
    UpToDate<int32_t> inner, outer;
    const auto askInner = [&] { return inner.get([&] { return *getInt(pdf.obj(4), "A"_atom); }); };
    const auto askOuter = [&] { return outer.get([&] { return 10 * askInner(); }); };
    // The inner one is read on behalf of the outer one, and found in the second round.
    for (const int32_t value : {2, 3}) {
        EXPECT_EQ(askOuter(), 10 * (value - 1));
        QabDictPut(pdf.obj(4), "A"_atom, makeInt(value));
        // Brings the inner value up to date before the outer one asks. The outer one must still
        // take over its sources, or the change to 3 would go unnoticed and the last result would
        // stay 20.
        if (value == 2) askInner();
    }
    EXPECT_EQ(askOuter(), 30);
}

TEST(Sources, OfAReadingThatFailsAreNotKept) {
    const TestPdf pdf = somePdf();
    UpToDate<int32_t> value;
    EXPECT_RAISES(error::Internal, value.get([&]() -> int32_t { fail(error::Internal); }));
    EXPECT_EQ(value.get([&] { return 1; }), 1);
    EXPECT_RAISES(error::FileIO, Sources::of([] { attempt([] { fail(error::FileIO); }); }));
    // A record that was never filled counts as changed, so an empty cache is not taken for a valid
    // one.
    EXPECT_FALSE(Sources().areUnchanged());
}

}  // namespace
}  // namespace nimbrel::test
