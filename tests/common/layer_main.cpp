#include "common/testing.h"

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    const nimbrel::LibraryFrame errorsThrow;
    return RUN_ALL_TESTS();
}
