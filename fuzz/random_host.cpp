// Runs the random host without libFuzzer. Each input has a process of its own, so that it does the same every time. Of
// an input that fails, steps are left out for as long as it still fails; then its calls are printed.
#include "random_host.h"

#include <nimbrel/library.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <fstream>
#include <map>
#include <random>

#include "common/testing.h"
#include "fuzzer.h"
#include "support/format.h"

namespace nimbrel::test {
namespace {

constexpr const char* usage =
    "random_host [--jobs N] [--steps N] FIRST LAST   makes the calls of these seeds\n"
    "random_host FILE...                             makes the calls of an input, and prints them\n";

constexpr unsigned secondsPerInput = 120;

Bytes inputOfSeed(unsigned seed, size_t steps) {
    std::mt19937 random(seed);
    Bytes input(steps * hostRecordBytes);
    for (uint8_t& byte : input) byte = uint8_t(random());
    return input;
}

pid_t start(ByteView input, bool silent) {
    fflush(nullptr);
    const pid_t child = fork();
    if (child != 0) return child;
    alarm(secondsPerInput);
    if (silent && (!freopen("/dev/null", "w", stdout) || !freopen("/dev/null", "w", stderr))) _exit(2);
    if (CoreLibInit(resourceFolder().c_str()) != 0) _exit(2);
    fuzz(input);
    CoreLibFin();
    exit(0);
}

bool fails(ByteView input, bool silent) {
    int status = 0;
    waitpid(start(input, silent), &status, 0);
    return status != 0;
}

/// Leaves out steps, many at a time at first, while the rest still fails.
Bytes shrunk(Bytes input) {
    for (size_t steps = input.size() / hostRecordBytes / 2; steps > 0; steps = steps > 1 ? steps / 2 : 0) {
        for (size_t at = input.size() / hostRecordBytes; at-- > 0;) {
            const size_t from = at * hostRecordBytes, to = std::min(from + steps * hostRecordBytes, input.size());
            Bytes shorter = input;
            shorter.erase(shorter.begin() + long(from), shorter.begin() + long(to));
            if (fails(shorter, /*silent=*/true)) input = std::move(shorter);
        }
    }
    return input;
}

void show(unsigned seed, const Bytes& input) {
    const std::string file = formatted("host-%u", seed);
    std::ofstream(file, std::ios::binary) << asText(input);
    printf("\nSeed %u fails; random_host %s repeats it:\n", seed, file.c_str());
    tracing = true;
    fails(input, /*silent=*/false);
    tracing = false;
}

int runSeeds(unsigned first, unsigned last, size_t steps, size_t jobs) {
    std::map<pid_t, unsigned> running;
    int failures = 0;
    for (unsigned seed = first; seed <= last || !running.empty();) {
        if (seed <= last && running.size() < jobs) {
            running[start(inputOfSeed(seed, steps), /*silent=*/true)] = seed;
            ++seed;
            continue;
        }
        int status = 0;
        const pid_t ended = waitpid(-1, &status, 0);
        const unsigned seedOfIt = running[ended];
        running.erase(ended);
        if (status == 0) continue;
        ++failures;
        show(seedOfIt, shrunk(inputOfSeed(seedOfIt, steps)));
    }
    printf("%u seeds, %d failures\n", last - first + 1, failures);
    return failures != 0;
}

}  // namespace
}  // namespace nimbrel::test

int main(int argc, char** argv) {
    using namespace nimbrel::test;
    // Saves wait for the disk.
    if (access("/dev/shm", W_OK) == 0) setenv("TMPDIR", "/dev/shm", /*overwrite=*/false);
    size_t jobs = 1, steps = 30;
    int next = 1;
    for (; next + 1 < argc && argv[next][0] == '-'; next += 2)
        (strcmp(argv[next], "--jobs") == 0 ? jobs : steps) = std::stoul(argv[next + 1]);
    if (next == argc) return fputs(usage, stderr), 2;
    if (argc - next == 2 && isdigit(argv[next][0]))
        return runSeeds(unsigned(std::stoul(argv[next])), unsigned(std::stoul(argv[next + 1])), steps, jobs);
    tracing = true;
    bool failed = false;
    for (; next < argc; ++next) failed |= fails(nimbrel::asBytes(readFile(argv[next])), /*silent=*/false);
    return failed;
}
