// Runs the random host without libFuzzer. Each input has a process of its own, so that it does the same every time. Of
// an input that fails, steps are left out for as long as it still fails; then its calls are printed.
#include "random_host.h"

#include <malloc.h>
#include <nimbrel/nimbrel.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <random>

#include "common/testing.h"
#include "fuzzer.h"
#include "support/format.h"

namespace nimbrel::test {
namespace {

constexpr const char* usage =
    "random_host [--jobs N] [--steps N] [--only PART]... [--shortages no] [--files FOLDER] FIRST LAST\n"
    "    makes the calls of these seeds, with PART only steps that have this in their names\n"
    "random_host [--shortages no] [--files FOLDER] INPUT...\n"
    "    makes the calls of an input, and prints them\n";

size_t stepsPerSeed = 30;
constexpr unsigned secondsPerInput = 45, stepsPerSecond = 2;
/// Caches of the whole process may still grow a little.
[[maybe_unused]] constexpr size_t growthAllowed = 512 << 10;

/// With --only, the steps that seeds choose from.
std::vector<uint8_t> chosenSteps;

Bytes inputOfSeed(unsigned seed) {
    std::mt19937 random(seed);
    Bytes input(stepsPerSeed * hostRecordBytes);
    for (uint8_t& byte : input) byte = uint8_t(random());
    for (size_t i = 0; i < input.size() && !chosenSteps.empty(); i += hostRecordBytes)
        input[i] = chosenSteps[input[i] % chosenSteps.size()];
    return input;
}

/// Without the copies that the library keeps of files that it could not put back.
size_t entriesOf(const std::string& folder) {
    return size_t(std::ranges::count_if(std::filesystem::directory_iterator(folder), [](const auto& entry) {
        return !entry.path().native().ends_with(".backup.pdf");
    }));
}

void expectNone(size_t count, const char* what) {
    if (count == 0) return;
    printf("  ! after all is closed there are %zu %s\n", count, what);
    fflush(stdout);
    std::abort();
}

/// Makes the calls, and then expects all memory, descriptors and temporary files to be given back.
void runInput(ByteView input, const std::string& temporaryFolder) {
    const size_t descriptors = entriesOf("/proc/self/fd");
    if (CoreLibInit(resourceFolder().c_str()) != 0) _exit(2);
    fuzz(input);
    size_t objects = 0;
    const auto count = [](QDEObject object, const char*, void* objects) {
        // Installed fonts live until the library stops.
        *static_cast<size_t*>(objects) += QDEObjectGetType(object) != QDETypeSysFont;
        return int32_t(0);
    };
    QDELogDump(count, &objects);
    expectNone(objects, "objects of contents");
#ifndef __SANITIZE_ADDRESS__  // It looks for leaks by itself.
    // With a shortage, the first turn may not load what the second does.
    fuzz(input);
    const size_t memory = mallinfo2().uordblks;
    fuzz(input);
    const size_t growth = mallinfo2().uordblks - std::min(memory, mallinfo2().uordblks);
    expectNone(growth > growthAllowed ? growth : 0, "more bytes in use than before");
#endif
    CoreLibFin();
    expectNone(entriesOf(temporaryFolder), "temporary files");
    expectNone(entriesOf("/proc/self/fd") - descriptors, "open descriptors");
}

/// An input's process, the folder for its files, and what it prints.
struct Run {
    pid_t process;
    std::unique_ptr<TempFolder> folder = std::make_unique<TempFolder>();
    std::string output = tracing ? "/dev/stdout" : folder->path() + ".txt";
};

Run start(ByteView input) {
    fflush(nullptr);
    Run run;
    run.process = fork();
    if (run.process != 0) return run;
    // A busy machine may take long for it; one that waits for itself takes no time at all.
    const auto seconds = unsigned(secondsPerInput + input.size() / hostRecordBytes / stepsPerSecond);
    const rlimit processorTime{seconds, seconds};
    setrlimit(RLIMIT_CPU, &processorTime);
    alarm(10 * seconds);
    if (!tracing && (!freopen(run.output.c_str(), "w", stdout) || dup2(STDOUT_FILENO, STDERR_FILENO) < 0)) _exit(2);
    setenv("TMPDIR", run.folder->path().c_str(), /*overwrite=*/true);
    runInput(input, run.folder->path());
    exit(0);
}

/// What is wrong, without the numbers that differ from case to case; empty when nothing is.
std::string failureOf(const Run& run, int status) {
    std::string failure = status == 0 ? "" : WIFSIGNALED(status) ? strsignal(WTERMSIG(status)) : "Exit";
    if (tracing) return failure;
    std::ifstream output(run.output);
    std::filesystem::remove(run.output);
    for (std::string line; status != 0 && std::getline(output, line);) {
        for (const char* sign : {"  ! ", "ERROR: ", "runtime error: ", "terminate called"}) {
            if (const size_t at = line.find(sign); at != line.npos) {
                std::erase_if(line, [](char c) { return isdigit(c); });
                return line.substr(line.find(sign));
            }
        }
    }
    return failure;
}

std::string failureOf(ByteView input) {
    const Run run = start(input);
    int status = 0;
    waitpid(run.process, &status, 0);
    return failureOf(run, status);
}

/// Leaves out steps, many at a time at first, while the rest still fails in the same way.
Bytes shrunk(Bytes input, const std::string& failure) {
    for (size_t steps = input.size() / hostRecordBytes / 2; steps > 0; steps = steps > 1 ? steps / 2 : 0) {
        for (size_t at = input.size() / hostRecordBytes; at-- > 0;) {
            const size_t from = at * hostRecordBytes, to = std::min(from + steps * hostRecordBytes, input.size());
            Bytes shorter = input;
            shorter.erase(shorter.begin() + long(from), shorter.begin() + long(to));
            if (failureOf(shorter) == failure) input = std::move(shorter);
        }
    }
    return input;
}

void show(unsigned seed, const std::string& failure) {
    const std::string file = formatted("host-%u", seed);
    printf("\nSeed %u fails:%s\n", seed, failure.c_str());
    fflush(stdout);
    const Bytes input = shrunk(inputOfSeed(seed), failure);
    std::ofstream(file, std::ios::binary) << asText(input);
    printf("random_host %s repeats it:\n", file.c_str());
    tracing = true;
    failureOf(input);
    tracing = false;
}

/// Shows the calls of one seed for each kind of failure.
int runSeeds(unsigned first, unsigned last, size_t jobs) {
    std::map<pid_t, std::pair<Run, unsigned>> running;
    std::map<std::string, std::vector<unsigned>> failures;
    for (unsigned seed = first; seed <= last || !running.empty();) {
        if (seed <= last && running.size() < jobs) {
            Run run = start(inputOfSeed(seed));
            running[run.process] = {std::move(run), seed++};
            continue;
        }
        int status = 0;
        const auto ended = running.extract(waitpid(-1, &status, 0));
        const auto& [run, seedOfIt] = ended.mapped();
        const std::string failure = failureOf(run, status);
        if (failure.empty()) continue;
        failures[failure].push_back(seedOfIt);
        if (failures[failure].size() == 1) show(seedOfIt, failure);
    }
    printf("\nSeeds %u to %u: %zu kinds of failures\n", first, last, failures.size());
    for (const auto& [failure, seeds] : failures) {
        printf("%5zu%s: seeds", seeds.size(), failure.c_str());
        for (size_t i = 0; i < std::min<size_t>(seeds.size(), 5); ++i) printf(" %u", seeds[i]);
        printf("\n");
    }
    return !failures.empty();
}

}  // namespace
}  // namespace nimbrel::test

int main(int argc, char** argv) {
    using namespace nimbrel::test;
    // Saves wait for the disk.
    if (access("/dev/shm", W_OK) == 0) setenv("TMPDIR", "/dev/shm", /*overwrite=*/false);
    size_t jobs = 1;
    int next = 1;
    for (; next + 1 < argc && argv[next][0] == '-'; next += 2) {
        const std::string option = argv[next], value = argv[next + 1];
        if (option == "--jobs") jobs = std::stoul(value);
        if (option == "--steps") stepsPerSeed = std::stoul(value);
        if (option == "--shortages") withShortages = value != "no";
        if (option == "--only")
            for (const uint8_t number : stepsNamed(value)) chosenSteps.push_back(number);
        if (option == "--files")
            for (const auto& file : std::filesystem::recursive_directory_iterator(value))
                if (file.path().extension() == ".pdf") realFiles.push_back(file.path());
    }
    if (next == argc) return fputs(usage, stderr), 2;
    std::ranges::sort(realFiles);
    prepareHost();
    if (argc - next == 2 && isdigit(argv[next][0]))
        return runSeeds(unsigned(std::stoul(argv[next])), unsigned(std::stoul(argv[next + 1])), jobs);
    tracing = true;
    bool failed = false;
    for (; next < argc; ++next) failed |= !failureOf(nimbrel::asBytes(readFile(argv[next]))).empty();
    return failed;
}
