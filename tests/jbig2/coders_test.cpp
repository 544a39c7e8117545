/*
 * Holds the JBIG2 arithmetic encoder and the Huffman tables to values known from T.88, and
 * compares two ways of coding that must agree. Decisions go through an encoder into a byte vector,
 * which is compared after finish. Tables are built by number or from a segment and then read from
 * a bit reader that moves on with each value, so the order of the reads matters.
 */
#include "common/testing.h"
#include "jbig2/encode/mq_encoder.h"
#include "jbig2/huffman.h"

namespace nimbrel::jbig2 {
namespace {

const Memory heap = std::pmr::new_delete_resource();

TEST(MQEncoder, ReproducesTheTestSequenceOfT88) {
    const uint8_t input[] = {0x00, 0x02, 0x00, 0x51, 0x00, 0x00, 0x00, 0xC0, 0x03, 0x52, 0x87,
                             0x2A, 0xAA, 0xAA, 0xAA, 0xAA, 0x82, 0xC0, 0x20, 0x00, 0xFC, 0xD7,
                             0x9E, 0xF6, 0xBF, 0x7F, 0xED, 0x90, 0x4F, 0x46, 0xA3, 0xBF};
    const Vector<uint8_t> expected = {0x84, 0xC7, 0x3B, 0xFC, 0xE1, 0xA1, 0x43, 0x04, 0x02, 0x20,
                                      0x00, 0x00, 0x41, 0x0D, 0xBB, 0x86, 0xF4, 0x31, 0x7F, 0xFF,
                                      0x88, 0xFF, 0x37, 0x47, 0x1A, 0xDB, 0x6A, 0xDF, 0xFF, 0xAC};
    Vector<uint8_t> out;
    JB2_MQ_Encoder encoder(out);
    MQState context = 0;
    for (const uint8_t byte : input)
        for (int shift = 7; shift >= 0; --shift) encoder.encode(context, byte >> shift & 1);
    encoder.finish();
    EXPECT_EQ(out, expected);
}

TEST(MQEncoder, RunsCodeAsTheirBitsDo) {
    for (const bool bit : {false, true}) {
        Vector<uint8_t> byRuns, byBits;
        JB2_MQ_Encoder runEncoder(byRuns), bitEncoder(byBits);
        MQState runContext = 0, bitContext = 0;
        // Each run is closed by one opposite decision, so both encoders code length + 1 decisions
        // per round. The zeros check that an empty run changes nothing.
        for (const uint64_t length : {0, 0, 0, 2, 1, 70, 3, 500'000, 0, 9'000}) {
            runEncoder.encodeRun(runContext, bit, length);
            runEncoder.encode(runContext, !bit);
            for (uint64_t i = 0; i <= length; ++i) bitEncoder.encode(bitContext, bit == (i < length));
        }
        runEncoder.finish();
        bitEncoder.finish();
        EXPECT_EQ(byRuns, byBits);
    }
}

TEST(Huffman, EveryStandardTableIsACompleteCodeThatEndsWhereT88Says) {
    const int upperStarts[] = {65808, 75, 75, 76, 76, 2048, 2048, 1670, 3339, 4166, 141, 73, 141, 3, 25};
    for (uint32_t number = 1; number <= std::size(upperStarts); ++number) {
        const JB2_Huffman_Table table = JB2_Huffman_Table_New_Standard(number, heap);
        double share = 0;
        // In a complete prefix code the shares 1 / 2^length add up to exactly 1. Lines of length 0
        // have no code and add nothing. These powers of two add without rounding, so the doubles
        // can be compared for equality.
        for (const auto& line : table.entries()) share += line.prefixLength ? 1.0 / (1 << line.prefixLength) : 0;
        EXPECT_EQ(share, 1) << number;
        EXPECT_EQ(table.entries().end()[-2].rangeLow, upperStarts[number - 1]);
    }
}

TEST(Huffman, NegativeDistancesOfSymbolsHaveTheCodesOfT88) {
    const JB2_Huffman_Table distances = JB2_Huffman_Table_New_Standard(8, heap);
    // -15 is the prefix 11111100 with offset 000. -7 is the prefix 111111100, which crosses a byte
    // boundary, with offset 0.
    const uint8_t codes[] = {0b11111100, 0b000'11111, 0b1100'0'000};
    BitReader bits(codes);
    EXPECT_EQ(distances.read(bits), -15);
    EXPECT_EQ(distances.read(bits), -7);
}

TEST(Huffman, TheExampleTableOfT88ReadsLikeTheFirstStandardOne) {
    const uint8_t segment[] = {0x42, 0, 0, 0, 0, 0, 0x01, 0x01, 0x10, 0x49, 0x23, 0x81, 0x80};
    // Prefix 0 with 1111 gives 0 + 15. Prefix 111 with the 32-bit offset 1 gives 65808 + 1. That
    // uses up all 40 bits, so the third read must raise.
    const uint8_t codes[] = {0b0'1111'111, 0, 0, 0, 1};
    for (const auto& table : {JB2_Huffman_Table_New_User(segment, heap), JB2_Huffman_Table_New_Standard(1, heap)}) {
        BitReader bits(codes);
        EXPECT_EQ(table.read(bits), 15);
        EXPECT_EQ(table.read(bits), 65809);
        EXPECT_RAISES(error::BadObject, table.read(bits));
    }
    EXPECT_RAISES(error::BadObject, JB2_Huffman_Table_New_User(std::span(segment).first(11), heap));
}

}  // namespace
}  // namespace nimbrel::jbig2
