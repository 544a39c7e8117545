// The bound on the work of one call. A few bytes of a file can ask for any amount of it, by repeating and nesting
// things that are each within their limits, so whatever does the work counts it against the calling thread's budget.
// It is counted rather than timed, so that a page comes out the same on every machine.
//
// Whatever bound costs a call some of its content, the call reports it. Code that leaves out what it cannot read need
// not tell damage from bounds: `attempt` remembers the bounds, and `check` raises them at the end of the call.
#pragma once

#include <nimbrel/types.h>

namespace nimbrel {

/// What things cost, in units of about a nanosecond of their cheaper cases.
namespace cost {

inline constexpr int64_t streamByte = 1;
/// Of memory. Priced so that the budget also bounds how much a page can take.
inline constexpr int64_t heldByte = 12;
/// Atoms stay until the library stops.
inline constexpr int64_t atom = 3000;
inline constexpr int64_t atomByte = 200;
inline constexpr int64_t encodedByte = 10;
/// An element of an array or an entry of a dictionary that is looked at.
inline constexpr int64_t objectMember = 30;
/// With its tables, its face and the glyphs that are kept of it.
inline constexpr int64_t font = 200'000;
inline constexpr int64_t contentByte = 2;
inline constexpr int64_t contentOperator = 60;
inline constexpr int64_t contentStream = 3000;
inline constexpr int64_t displayElement = 100;
inline constexpr int64_t glyph = 50;
inline constexpr int64_t rasterisedGlyph = 2000;
/// Setting an image up, or reading an inline one, before its size is counted.
inline constexpr int64_t image = 3000;
inline constexpr int64_t colourTransform = 2'500'000;
inline constexpr int64_t shadingColour = 60;
inline constexpr int64_t edgePoint = 60;
inline constexpr int64_t edgeInBand = 5;
/// Any stretch of a row of pixels, or a tile, before its size is counted.
inline constexpr int64_t run = 15;
inline constexpr int64_t blendedPixel = 2;
/// Of an image, a shading or a pattern, on the target.
inline constexpr int64_t sampledPixel = 3;
inline constexpr int64_t functionStep = 6;
inline constexpr int64_t slowFunctionStep = 30;
inline constexpr int64_t jbig2Pixel = 4;
inline constexpr int64_t jpxSample = 20;

/// Pixels or samples that are only stored, copied or summed, many at a time.
constexpr int64_t plainRun(int64_t length) { return run + length / 4; }

}  // namespace cost

/// While one lives, its thread may do that much work, times the host's factor, and no more than an enclosing budget has
/// left. Outside every budget work is free.
class WorkBudget {
public:
    explicit WorkBudget(int64_t units);
    ~WorkBudget();
    WorkBudget(const WorkBudget&) = delete;
    WorkBudget& operator=(const WorkBudget&) = delete;

    /// Fails if since this was made `attempt` has met a bound, or `hasWorkLeft` has said no. Call it at the end of the
    /// work; what loses nothing by ending early takes an UncheckedBudget.
    void check() const;

private:
    /// What the enclosing budget has beyond this one.
    int64_t withheld_;
    QUErrorCode boundMetBefore_;
};

/// Takes note of a failure that the calling thread goes on from, if it is that of a bound.
void rememberBound(QUErrorCode code) noexcept;

/// Whether `check` would fail for the innermost budget. What was made meanwhile may lack something, and must not be
/// kept for other calls.
bool hasMetBound() noexcept;

/// For work that starts over: what `check` would fail with, and returning to what it was before.
QUErrorCode newestBoundMet() noexcept;
void restoreBoundMet(QUErrorCode code) noexcept;

/// Counts work without failing, for code whose failure would be taken for damage in the file.
void countWork(int64_t units) noexcept;

/// Whoever is told no leaves something out, which is remembered like a failure.
bool hasWorkLeft() noexcept;

/// Counts work that is about to be done, and fails with error::TooComplex when the budget is spent.
void spendWork(int64_t units);

}  // namespace nimbrel
