// Paths from a line of text, and span lists as something that can be compared.
#pragma once

#include <sstream>
#include <string>

#include "geometry/path.h"
#include "raster/scan/span_list.h"

namespace nimbrel::test {

/// Builds a path from the content operators m, l, c, v, y and h.
inline YRipPath pathOf(const std::string& operators) {
    YRipPath path;
    std::istringstream words(operators);
    std::vector<float> v;
    for (std::string word; words >> word;) {
        if (word.size() > 1 || word[0] <= '9') {
            v.push_back(std::strtof(word.c_str(), nullptr));
            continue;
        }
        if (word == "m") YRipPathMoveTo(path, v[0], v[1]);
        if (word == "l") YRipPathLineTo(path, v[0], v[1]);
        if (word == "c") YRipPathCurveTo(path, v[0], v[1], v[2], v[3], v[4], v[5]);
        if (word == "v") YRipPathCurveToV(path, v[0], v[1], v[2], v[3]);
        if (word == "y") YRipPathCurveToY(path, v[0], v[1], v[2], v[3]);
        if (word == "h") YRipPathClose(path);
        v.clear();
    }
    return path;
}

/// The reverse of pathOf, to three decimals.
inline std::string textOf(const YRipPath& path) {
    std::ostringstream text;
    const auto put = [&text](FloatPoint point) {
        text << std::round(point.x * 1000) / 1000 + 0.0 << ' ' << std::round(point.y * 1000) / 1000 + 0.0 << ' ';
    };
    for (const YRipSubpath& subpath : path.subpaths) {
        const char* lineOperator = "m ";
        for (const YRipPathElem& element : path.elementsOf(subpath)) {
            if (element.isCurve) put(element.control1), put(element.control2);
            put(element.end);
            text << (element.isCurve ? "c " : lineOperator);
            lineOperator = "l ";
        }
        if (subpath.closed) text << "h ";
    }
    return text.str().substr(0, text.str().size() - 1);
}

/// "y:xStart-xEnd" for each span, followed by "@coverage" unless that is full.
inline std::string textOf(const YRipSpanList& list) {
    std::ostringstream text;
    for (const YRipSpan& span : list.spans) {
        text << (&span == list.spans.data() ? "" : " ") << span.y << ':' << span.xStart << '-' << span.xEnd;
        if (span.coverage != fullCoverage) text << '@' << span.coverage;
    }
    return text.str();
}

inline int32_t coverageAt(const YRipSpanList& list, int32_t x, int32_t y) {
    for (const YRipSpan& span : rowsOfSpans(list, y, y + 1))
        if (span.xStart <= x && x < span.xEnd) return span.coverage;
    return 0;
}

}  // namespace nimbrel::test
