// The boxes of the runs in a content, as hosts ask for them.

#include <cmath>
#include <numbers>

#include "edit/content.h"
#include "edit/fonts/font.h"
#include "edit/form.h"
#include "edit/text/text.h"
#include "edit/text/text_blocks.h"
#include "fonts/font_text.h"
#include "objects/access.h"
#include "support/call_bounds.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

// Counts in Unicode text, not in codes: two spaces before a word give 2. Text of nothing but
// spaces gives QDETextAllSpaces, and so does a run with no font or no text, since nothing but a
// space is found in either.
int32_t leadingSpacesOf(const QDETextItemRec& run) {
    const QDFont font = run.font ? QDFontFromQabObj(run.font->object) : nullptr;
    const std::u16string text = font ? shownText(font, run.codes) : std::u16string();
    const size_t spaces = text.find_first_not_of(u' ');
    return spaces == text.npos ? int32_t(QDETextAllSpaces) : int32_t(spaces);
}

/// In degrees, from -90 to 270.
float QDETextBaselineAngle(QUFixed dx, QUFixed dy) {
    // Keeps the division below from a zero divisor. A baseline of no length counts as 90 degrees.
    if (dx == 0) return dy >= 0 ? 90 : -90;
    // The arc tangent covers only the right half, so directions to the left are turned by 180: dx
    // = -1 and dy = 1 give -45 and then 135, while dx = 1 and dy = -1 stay at -45.
    const double angle = std::atan(double(dy) / dx) * 180 / std::numbers::pi;
    return float(dx < 0 ? angle + 180 : angle);
}

QURealPoint toReal(QUFixedPoint point) { return {QUFixedToFloat(point.h), QUFixedToFloat(point.v)}; }

// Walks the content depth first and adds a box for each run that has codes. The order of the boxes
// matters, because QDETextBoxGroup treats two that follow each other directly as neighbours and
// lets them be further apart.
class QDETextBoxCollect {
public:
    void visit(const QDEContentRec& content, const QUFixedMatrix& matrix) {
        const ContentLevel level;
        checkTime();
        // Containers pass the matrix on unchanged; only a form brings a placement of its own.
        for (const auto& element : content.elements) {
            if (auto* text = as<QDETextRec>(element.get()))
                add(*text, matrix);
            else if (auto* container = as<QDEContainerRec>(element.get()); container && container->content())
                visit(*container->content(), matrix);
            else if (auto* form = as<QDEFormRec>(element.get()))
                visitForm(*form, matrix);
        }
    }

    std::vector<QDETextBox> boxes;

private:
    void visitForm(QDEFormRec& form, const QUFixedMatrix& matrix) {
        const QabObj stream = form.xobject->object;
        // A form that is already being visited further up is skipped, or one that draws itself
        // would be followed without end.
        if (!openForms_.insert(stream)) return;
        QUFixedMatrix placement = form.placement();
        // Joined with the matrix from outside, so that the placements of nested forms add up.
        QUFixedMatrixConcat(&placement, &matrix, &placement);
        // Visiting nested forms may add entries while this reference is in use. That is allowed,
        // since an unordered_map keeps its elements in place when it grows.
        Ref<QDEContentRec>& content = contents_[ObjKey(stream)];
        if (!content) content = form.obtainContent();
        visit(*content, placement);
        // Only nesting is barred. The same form drawn a second time side by side is visited again,
        // with its other placement.
        openForms_.erase(stream);
    }

    void add(QDETextRec& text, const QUFixedMatrix& matrix) {
        for (size_t i = 0; i < text.runs.size(); ++i) {
            // Empty runs get no box, but `i` still counts them, so the run number remains the
            // index in the text.
            if (text.runs[i]->codes.empty()) continue;
            checkTime();
            boxes.push_back(boxOf(text, int32_t(i), matrix));
        }
    }

    static QDETextBox boxOf(QDETextRec& text, int32_t run, const QUFixedMatrix& matrix) {
        QUFixedRect box;
        QUFixedPoint start, end;
        QDETextGetBBox(&text, QDETextRun, run, &box);
        QDETextGetBaseline(&text, QDETextRun, run, &start, &end);
        // The box and the baseline come in the space of the text, and are mapped to that of the
        // outermost content here.
        QUFixedMatrixTransformRect(&box, &matrix, &box);
        QUFixedMatrixTransform(&start, &matrix, &start);
        QUFixedMatrixTransform(&end, &matrix, &end);

        // Measured after the mapping, so a form that is turned turns the angle of its runs too.
        const float angle = QDETextBaselineAngle(fixedSubtract(end.h, start.h), fixedSubtract(end.v, start.v));
        return {.text = &text,
                .run = run,
                .box = QUFixedRectToReal(box),
                .block = noBlock,
                .baselineStart = toReal(start),
                .baselineEnd = toReal(end),
                .fontSize = QDETextRunGetFontSize(&text, run),
                .angle = angle,
                .wholeAngle = int32_t(angle + 0.5F),
                .leadingSpaces = leadingSpacesOf(*text.runs[run])};
    }

    /// A form may draw itself.
    VisitedSet openForms_;
    /// By the streams of their forms, each of which is read only once.
    std::unordered_map<ObjKey, Ref<QDEContentRec>> contents_;
};

/// Blocks of spaces are for nobody to see.
void QDETextBoxClearSpaceBlocks(const std::vector<QDETextBox>& runs, std::vector<QURealRect>& blocks) {
    // Expects the final block numbers that QDETextBoxGroup leaves in the runs, as they serve as
    // indices here.
    std::vector<bool> hasText(blocks.size());
    for (const QDETextBox& run : runs)
        if (run.leadingSpaces != QDETextAllSpaces) hasText[run.block] = true;
    // Blocks are emptied and not removed, because the runs refer to them by number.
    for (size_t i = 0; i < blocks.size(); ++i)
        if (!hasText[i]) blocks[i] = {};
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDPageGetQDETextBBox(QDEContent content, const QUFixedMatrix* matrix, QDETextBoxList* list) {
    guarded([&] {
        require(matrix && list);
        const LossWatch losses;
        QDETextBoxCollect runs;
        runs.visit(checked<QDEContentRec>(content), *matrix);
        // Also writes the block number into each run, which before that is noBlock and no index,
        // so this has to precede the clearing.
        std::vector<QURealRect> blocks = QDETextBoxGroup(runs.boxes);
        QDETextBoxClearSpaceBlocks(runs.boxes, blocks);
        // Stands before the list is written, so that a failure here leaves the host's list as it
        // was.
        losses.check();
        *list = {.boxes = arrayForHost(runs.boxes),
                 .boxCount = int32_t(runs.boxes.size()),
                 .blocks = arrayForHost(blocks),
                 .blockCount = int32_t(blocks.size())};
    });
}
