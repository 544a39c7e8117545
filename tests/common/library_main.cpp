/*
 * Runs the linked tests between CoreLibInit and CoreLibFin; if the library does not start, none
 * run.
 */
#include <nimbrel/library.h>

#include "common/testing.h"

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    if (CoreLibInit(nimbrel::test::resourceFolder().c_str()) != 0) return 1;
    const nimbrel::LibraryFrame errorsThrow;
    const nimbrel::HostTurn callsHaveTheirOwnBounds;
    // Kept in a variable so that CoreLibFin still runs before the program ends.
    const int result = RUN_ALL_TESTS();
    CoreLibFin();
    return result;
}
