/*
 * Checks that byte streams keep their position and their end right when bytes are put back, a
 * limit is reached, a callback runs short or a file range is read out of order. The stream tests
 * build a source, wrap it where needed and drain it. The range tests share a file of random bytes
 * and compare what the reader returns with the same slice of the data in memory.
 */
#include "common/sample_data.h"
#include "common/testing.h"
#include "support/files/file_range.h"

namespace nimbrel::test {
namespace {

TEST(Streams, AnyByteCanBePutBack) {
    const StreamPtr stream = sourceOf("abcdef", 2);
    EXPECT_EQ(stream->get(), 'a');
    // The byte put back differs from the one that was read, so the next read must return X and not
    // the source's own byte.
    stream->unget('X');
    EXPECT_EQ(stream->position(), 0u);
    char text[4] = {};
    EXPECT_EQ(stream->read(text, 3), 3u);
    EXPECT_STREQ(text, "Xbc");
    EXPECT_EQ(stream->skip(9), 3u);
    EXPECT_EQ(stream->get(), Stream::End);
    // Putting a byte back also works after the end was reported. The position goes from 6 to 5,
    // and draining brings it back to 6.
    stream->unget('f');
    EXPECT_EQ(drain(stream), "f");
    EXPECT_EQ(stream->position(), 6u);
}

TEST(Streams, ALimitEndsTheDataOrFails) {
    EXPECT_EQ(drain(openLimited(sourceOf("abcdef", 4), 5)), "abcde");
    EXPECT_EQ(drain(openLimited(sourceOf("abcde", 4), 5, error::TooComplex)), "abcde");
    // Exactly five bytes pass, as the line above shows. The sixth byte is what raises the error.
    const StreamPtr tooLong = openLimited(sourceOf("abcdef", 4), 5, error::TooComplex);
    EXPECT_RAISES(error::TooComplex, drain(tooLong));
}

TEST(Streams, AShortBlockFromAProcedureEndsTheRead) {
    int calls = 0;
    const auto procedure = [](char*, int32_t count, void* counter) {
        return ++*static_cast<int*>(counter) < 3 ? count : 10;
    };
    const StreamPtr stream(QUProcStmRdOpen(procedure, &calls));
    char buffer[5000];
    // The request is for 2500 items of 2 bytes, but the result counts bytes. Two full blocks of
    // 1024 and the short one of 10 make 2058, and no fourth call follows.
    EXPECT_EQ(QUStmRead(buffer, 2, 2500, stream.get()), 2058);
    EXPECT_EQ(calls, 3);
}

class FileRange : public testing::Test {
protected:
    // The order of these members matters, since the file is opened from a path that needs both the
    // folder and the data.
    const std::string data = randomBytes(1000);
    const TempFolder folder;
    const FilePtr file =
        openFile(nullptr, PathPtr(QUPathFromPlatformPath(folder.write("a", data).c_str())).get(), fileMode::Read);
    QUFileRangeReader reader{64};
};

TEST_F(FileRange, MixesSeeksWithSmallAndLargeReads) {
    // The range covers file offsets 100 to 899, and seeks use offsets in the file, not in the
    // range. Reading 99 bytes at 890 therefore gives 10, while 20 lies before the range and can
    // still be read.
    reader.setSource(file.get(), 100, 800);
    for (const auto& [offset, count] :
         {std::pair<size_t, size_t>{100, 3}, {150, 300}, {440, 20}, {445, 1}, {20, 70}, {890, 99}}) {
        reader.seek(offset);
        std::string got(count, 0);
        got.resize(reader.read(got.data(), count));
        EXPECT_EQ(got, data.substr(offset, std::min(count, 900 - offset)));
        EXPECT_EQ(reader.offset(), offset + got.size());
    }
}

TEST_F(FileRange, OnlyTheFinalPieceIsFlaggedForTheCipher) {
    struct DropsPadding : StreamDecryptor {
        size_t decrypt(std::span<uint8_t>, size_t count, bool lastPiece) override {
            // Five bytes go missing for each piece flagged as last, so a total of 128 - 5 = 123
            // shows that the flag was raised once.
            return lastPiece ? count - 5 : count;
        }
    };
    reader.setSource(file.get(), 10, 128, std::make_unique<DropsPadding>());
    EXPECT_EQ(drain(reader), data.substr(10, 123));
}

}  // namespace
}  // namespace nimbrel::test
