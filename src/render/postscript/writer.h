// PostScript program text, and the few operators that every part of the output uses.
#pragma once

#include <concepts>
#include <functional>
#include <string>
#include <string_view>

#include "geometry/affine.h"
#include "geometry/path.h"
#include "platform/device_context.h"
#include "support/error.h"
#include "support/files/stream.h"

namespace nimbrel {

/// Gathers program text and hands it on in pieces of a useful size. The text of a procedure is held back until it is
/// complete, so that whatever it needs can be defined before it.
class PostScriptWriter {
public:
    using Sink = std::function<void(std::string_view)>;

    explicit PostScriptWriter(Sink sink) : sink_(std::move(sink)) {}
    PostScriptWriter(const PostScriptWriter&) = delete;
    PostScriptWriter& operator=(const PostScriptWriter&) = delete;

    /// Writes text, integers in decimal, and other numbers with six decimals, or with as many digits as small ones
    /// need: `out.print("[", 0.5, " 0 0 ", 1, "]\n")`.
    template <class... Items>
    void print(const Items&... items) {
        (add(items), ...);
        constexpr size_t pieceSize = 32 * 1024;
        if (text_.size() > pieceSize) flush();
    }

    /// The text that `write` prints, for a procedure inside the present text.
    template <class Write>
    std::string procedure(Write write) {
        beginProcedure();
        ScopeExit onFailure([this] { endProcedure(); });
        write();
        onFailure.dismiss();
        return endProcedure();
    }
    bool isInProcedure() const { return !outerTexts_.empty(); }
    /// Writes in front of all procedures that are held back.
    template <class... Items>
    void printAhead(const Items&... items) {
        std::string& outermost = isInProcedure() ? outerTexts_.front() : text_;
        std::swap(text_, outermost);
        (add(items), ...);
        std::swap(text_, outermost);
    }

    /// Hands on what there is, unless a procedure is held back.
    void flush();

private:
    void beginProcedure();
    std::string endProcedure();

    void add(std::string_view text) { text_ += text; }
    void add(char character) { text_ += character; }
    void add(std::integral auto number) { text_ += std::to_string(number); }
    void add(std::floating_point auto number) { addReal(number); }
    /// What is no number becomes 0, as PostScript cannot read it.
    void addReal(double number);

    Sink sink_;
    std::string text_;
    std::vector<std::string> outerTexts_;  ///< around the present procedure, outermost first
};

/// Writes the stream's bytes with their end marker.
void writeAscii85(PostScriptWriter& out, StreamPtr data);

/// PostScript stops the job when it has to go back through any other matrix, and takes forever to cover a sheet with
/// patterns and shadings that are nearly flat.
inline bool isInvertible(const FloatMatrix& matrix) {
    constexpr double leastAngle = 0.001;
    const double area = double(matrix.a) * matrix.d - double(matrix.b) * matrix.c;
    return std::abs(area) > leastAngle * matrix.xScale() * matrix.yScale();
}

void YRipPSConcat(PostScriptWriter& out, const Affine& matrix);
inline void YRipPSConcat(PostScriptWriter& out, const FloatMatrix& matrix) { YRipPSConcat(out, Affine::from(matrix)); }
/// Makes the unit square cover `target`, upside down, so that the first row of an image comes out at the top.
void placeUnitSquare(PostScriptWriter& out, const YRipIRect& target);

void YRipPSSetRGB(PostScriptWriter& out, DeviceContext::Color color);

inline void YRipPSGSave(PostScriptWriter& out) { out.print("gsave\n"); }
inline void YRipPSGRestore(PostScriptWriter& out) { out.print("grestore\n"); }
/// Leaves the matrix on the operand stack until YRipPSRestoreMatrix takes it back.
inline void YRipPSSaveMatrix(PostScriptWriter& out) { out.print("matrix currentmatrix\n"); }
inline void YRipPSRestoreMatrix(PostScriptWriter& out) { out.print("setmatrix\n"); }
inline void YRipPSNewPath(PostScriptWriter& out) { out.print("newpath\n"); }
inline void YRipPSClip(PostScriptWriter& out, FillRule rule) {
    out.print(rule == FillRule::NonZero ? "clip\n" : "eoclip\n");
}
inline void YRipPSFill(PostScriptWriter& out, FillRule rule) {
    out.print(rule == FillRule::NonZero ? "fill\n" : "eofill\n");
}

struct PostScriptPen {
    double width;
    int32_t cap;
    int32_t join;
    double miterLimit;
    std::vector<float> dashes;
    double dashPhase = 0;
};

/// Strokes the current path. PostScript would stop the job at parameters that other drawing tolerates, so those are
/// replaced.
void strokeWith(PostScriptWriter& out, const PostScriptPen& pen);

/// Appends to PostScript's current path. For a stroke, a lone point is closed, so that its caps are drawn.
void YRipPSWritePath(PostScriptWriter& out, const YRipPath& path, bool forStroke = false);
void YRipPSWritePath(PostScriptWriter& out, const DevicePath& path);

}  // namespace nimbrel
