/*
 * Turns numbers, paths, pens and encoded data into PostScript text, which collects in one buffer
 * until it goes to the sink. Starting a procedure sets the current buffer aside on a stack and
 * ending it brings that buffer back, so the free functions print in the same way inside a
 * procedure and outside.
 */
#include "render/postscript/writer.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <utility>

#include "filters/ascii.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

void moveTo(PostScriptWriter& out, auto point) { out.print(point.x, ' ', point.y, " moveto\n"); }
void lineTo(PostScriptWriter& out, auto point) { out.print(point.x, ' ', point.y, " lineto\n"); }
void curveTo(PostScriptWriter& out, auto control1, auto control2, auto end) {
    out.print(control1.x, ' ', control1.y, ' ', control2.x, ' ', control2.y, ' ', end.x, ' ', end.y, " curveto\n");
}
void closePath(PostScriptWriter& out) { out.print("closepath\n"); }

}  // namespace

void PostScriptWriter::flush() {
    // A procedure's text may therefore grow past the piece size. It leaves only as part of the
    // text that its caller prints it into.
    if (isInProcedure()) return;
    if (!text_.empty()) sink_(text_);
    text_.clear();
}

void PostScriptWriter::beginProcedure() { outerTexts_.push_back(std::exchange(text_, {})); }

// Needs a matching beginProcedure(), as it takes the last buffer from the stack. procedure() keeps
// the two paired even when the writing throws.
std::string PostScriptWriter::endProcedure() {
    std::string procedure = std::exchange(text_, std::move(outerTexts_.back()));
    outerTexts_.pop_back();
    return procedure;
}

void PostScriptWriter::addReal(double number) {
    constexpr int decimals = 6;
    // A matrix with small coefficients, as in content that is drawn large and scaled down, would lose its shape.
    constexpr double small = 0.1;
    // Room for the longest fixed number: a sign, 309 digits, the point and six decimals make 317
    // characters, so the conversion cannot run out of space.
    char digits[std::numeric_limits<double>::max_exponent10 + decimals + 4];
    const bool isSmall = number != 0 && std::abs(number) < small;
    // The general format counts six significant digits instead of decimals: 0.00001234 becomes
    // 1.234e-05, where the fixed one would leave 0.000012.
    const auto result = std::to_chars(digits, std::end(digits), std::isfinite(number) ? number : 0,
                                      isSmall ? std::chars_format::general : std::chars_format::fixed, decimals);
    std::string_view text(digits, size_t(result.ptr - digits));
    // The fixed format has a point, which stops the trimming before the whole part: 100.000000
    // becomes "100." and then 100. The general format has no padding, and trimming it could damage
    // an exponent such as e-10.
    if (!isSmall) text = text.substr(0, text.find_last_not_of('0') + 1);
    if (text.ends_with('.')) text.remove_suffix(1);
    text_ += text;
}

void writeAscii85(PostScriptWriter& out, StreamPtr data) {
    const StreamPtr text = openAscii85ForPostScript(std::move(data));
    for (ByteView block = text->peek(); !block.empty(); block = text->peek()) {
        // Copied before consume(), after which the block may no longer be valid.
        out.print(std::string_view(reinterpret_cast<const char*>(block.data()), block.size()));
        text->consume(block.size());
    }
    out.print('\n');
}

void YRipPSConcat(PostScriptWriter& out, const Affine& m) {
    out.print('[', m.a, ' ', m.b, ' ', m.c, ' ', m.d, ' ', m.e, ' ', m.f, "] concat\n");
}

void placeUnitSquare(PostScriptWriter& out, const YRipIRect& target) {
    // For a target from (10, 20) to (110, 70) this is [100 0 0 -50 10 70], which takes (0, 0) to
    // (10, 70) and (1, 1) to (110, 20).
    out.print('[', target.width(), " 0 0 ", -target.height(), ' ', target.left, ' ', target.top, "] concat\n");
}

void YRipPSSetRGB(PostScriptWriter& out, DeviceContext::Color color) {
    // A double, so that the divisions keep their fractions: 51 gives 0.2.
    constexpr double full = 255;
    out.print(color.red / full, ' ', color.green / full, ' ', color.blue / full, " setrgbcolor\n");
}

void strokeWith(PostScriptWriter& out, const PostScriptPen& pen) {
    const auto styleOr = [](int32_t fallback, int32_t style) { return style >= 0 && style <= 2 ? style : fallback; };
    out.print(std::max(pen.width, 0.0), " setlinewidth\n", styleOr(2, pen.cap), " setlinecap\n", styleOr(0, pen.join),
              " setlinejoin\n", std::max(pen.miterLimit, 1.0), " setmiterlimit\n[");
    // One negative length, or nothing but zeros, makes the line solid through an empty array: {3,
    // 0} is kept, {3, -1} and {0, 0} are not.
    const bool isDashed = std::ranges::all_of(pen.dashes, [](float length) { return length >= 0; }) &&
                          std::ranges::any_of(pen.dashes, [](float length) { return length > 0; });
    if (isDashed)
        for (const float length : pen.dashes) out.print(length, ' ');
    out.print("] ", pen.dashPhase, " setdash\nstroke\n");
}

void YRipPSWritePath(PostScriptWriter& out, const YRipPath& path, bool forStroke) {
    for (const YRipSubpath& subpath : path.subpaths) {
        const auto elements = path.elementsOf(subpath);
        moveTo(out, elements.front().end);
        for (const YRipPathElem& element : elements.subspan(1))
            element.isCurve ? curveTo(out, element.control1, element.control2, element.end) : lineTo(out, element.end);
        const bool isDot = forStroke && subpath.count == 1 && subpath.dupPoint;
        if (subpath.closed || isDot) closePath(out);
    }
}

void YRipPSWritePath(PostScriptWriter& out, const DevicePath& path) {
    // Advances in step with the verbs, without a check: a move or line takes one point, a curve
    // three, a close none. Move, line, curve and close thus need five points.
    const DevicePoint* point = path.points.data();
    for (const DevicePath::Verb verb : path.verbs) {
        switch (verb) {
            case DevicePath::Verb::Move: moveTo(out, *point++); break;
            case DevicePath::Verb::Line: lineTo(out, *point++); break;
            case DevicePath::Verb::Curve:
                curveTo(out, point[0], point[1], point[2]);
                point += 3;
                break;
            case DevicePath::Verb::Close: closePath(out); break;
        }
    }
}

}  // namespace nimbrel
