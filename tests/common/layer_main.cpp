/*
 * Runs the linked tests with raised errors thrown, without calling CoreLibInit.
 */
#include "common/testing.h"

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    const nimbrel::LibraryFrame errorsThrow;
    const nimbrel::HostTurn callsHaveTheirOwnBounds;
    return RUN_ALL_TESTS();
}
