/*
 * Runs the benchmarks chosen on the command line between one start and one end of the library,
 * whose result becomes the exit code.
 */
#include <benchmark/benchmark.h>
#include <nimbrel/library.h>

#include "common/resource_folder.h"
#include "support/error.h"

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    if (CoreLibInit(nimbrel::test::resourceFolder().c_str()) != 0) return 1;
    const nimbrel::LibraryFrame errorsThrow;
    const nimbrel::HostTurn callsHaveTheirOwnBounds;
    benchmark::RunSpecifiedBenchmarks();
    return CoreLibFin();
}
