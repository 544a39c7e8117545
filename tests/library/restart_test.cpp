// Nothing that the library knew before a stop shows after it.
#include <nimbrel/library.h>

#include "common/picture.h"
#include "objects/document.h"

namespace nimbrel::test {
namespace {

TEST(Restart, LeavesTextInTheFontThatStandsInForAMissingOne) {
    const std::string_view content = "BT/F 40 Tf 10 30 Td(a)Tj ET";
    std::optional<Picture> first;
    for (int round = 0; round < 2; ++round) {
        CoreLibFin();
        ASSERT_EQ(CoreLibInit(resourceFolder().c_str()), 0);
        // It may get the handle that the font had.
        if (round > 0) makeDict(scratchDocument());
        Picture picture(TestDoc().page().get());
        QDDrawQabObjToMemoryExV2(nullObj, &fixedIdentity, nullptr, &picture.desc, picture.pixels.data(), nullptr,
                                 nullptr, content.data(), content.size(), nullptr, nullptr);
        if (!first) first = picture;
        EXPECT_EQ(picture.differences(first->pixels), 0u);
    }
    EXPECT_GT(first->differences(Bytes(first->pixels.size(), 0xFF)), 0u);
}

}  // namespace
}  // namespace nimbrel::test
