/*
 * Hands the ranges to whichever procedure is currently set, and does nothing without one.
 */
#include "support/files/prefetch.h"

#include <atomic>

namespace nimbrel {
namespace {

std::atomic<PrefetchProcedure> prefetchProcedure;

}  // namespace

void setPrefetchProcedure(PrefetchProcedure procedure) { prefetchProcedure = procedure; }

void prefetchRanges(QUFile file, std::span<const ByteRange> ranges) {
    // Loaded once, so a change between test and call cannot matter.
    const PrefetchProcedure procedure = prefetchProcedure;
    if (procedure && !ranges.empty()) procedure(file, ranges);
}

}  // namespace nimbrel
