/*
 * Helpers for the colour tests: binary stream data, comparison of levels within a tolerance, and
 * profiles turned into bytes.
 */
#pragma once

#include <lcms2.h>

#include "colour/colour_context.h"
#include "common/pdf_fixture.h"

namespace nimbrel::test {

/// Binary data for a stream object.
inline std::string bytes(std::initializer_list<int> values) { return {values.begin(), values.end()}; }

using Levels = std::vector<int>;

// Lists of different length fail whatever the tolerance, and a difference equal to the tolerance
// still passes.
inline testing::AssertionResult near(const Levels& actual, const Levels& expected, int tolerance) {
    const auto isClose = [=](int a, int b) { return std::abs(a - b) <= tolerance; };
    if (std::ranges::equal(actual, expected, isClose)) return testing::AssertionSuccess();
    return testing::AssertionFailure() << testing::PrintToString(actual) << " is not "
                                       << testing::PrintToString(expected);
}

// Takes over the profile and closes it, so callers must not use the handle again. The first save
// just measures.
inline std::string profileBytes(cmsHPROFILE profile) {
    cmsUInt32Number size = 0;
    cmsSaveProfileToMem(profile, nullptr, &size);
    std::string data(size, 0);
    cmsSaveProfileToMem(profile, data.data(), &size);
    cmsCloseProfile(profile);
    return data;
}

}  // namespace nimbrel::test
