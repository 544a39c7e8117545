/*
 * Turns the elements of a content into the operators of a content stream, in stored order.
 * QDEContentWriteElems passes each element on by its type, and containers and groups lead back to
 * it. A painted element first gets its clip from enterClip, then its matrix and state from
 * StateWriter, and then its own operators, because a change of clip closes the level that holds
 * the matrix. TextWriter shares the output, the resource names and the state in force, so state
 * operators have to go through StateWriter.
 */
#include "edit/write/element_writer.h"

#include <array>

#include "edit/text/joined_runs.h"

namespace nimbrel {
namespace {

const char* paintOperator(uint32_t paintOp) {
    const bool strokes = paintOp & QDEPathStroke;
    // Even-odd is asked first, so it wins if both fill flags are set. Without any flag the path
    // ends with n, which paints nothing.
    if (paintOp & QDEPathEvenOddFill) return strokes ? "B*" : "f*";
    if (paintOp & QDEPathFill) return strokes ? "B" : "f";
    return strokes ? "S" : "n";
}

void writeSegment(OperatorWriter& out, uint32_t code, std::span<const float> coordinates) {
    constexpr const char* operators[] = {"m", "l", "c", "v", "y", "re", "h"};
    // The check stands before the operands, so a code past the table leaves no stray numbers in
    // the stream.
    if (code >= std::size(operators)) return;
    for (const float coordinate : coordinates) out.number(coordinate);
    out.op(operators[code]);
}

void writeMappedRect(OperatorWriter& out, const Affine& matrix, std::span<const float> rect) {
    const Quad corners =
        matrix.map(rectangleCorners(rect[0], rect[1], double(rect[0]) + rect[2], double(rect[1]) + rect[3]));
    // A matrix that only scales, mirrors or turns by quarters keeps the sides parallel to the
    // axes, which is all that re can express. A quarter turn swaps width and height, and either
    // may come out negative.
    const bool staysUpright = (matrix.b == 0 && matrix.c == 0) || (matrix.a == 0 && matrix.d == 0);
    if (staysUpright) {
        const FloatPoint size = corners[2] - corners[0];
        out.op("re", corners[0].x, corners[0].y, size.x, size.y);
        return;
    }
    for (const FloatPoint& corner : corners) out.op(&corner == &corners[0] ? "m" : "l", corner.x, corner.y);
    out.op("h");
}

/// Writes the outline of a path in the space of its content.
void writeMappedSegments(OperatorWriter& out, const QDEPathRec& path) {
    const Affine matrix = path.exactMatrix();
    path.forEachSegment([&](const PathSegment& segment) {
        // The last two numbers of a rectangle are a size and not a point, so it cannot go through
        // the loop of pairs below.
        if (segment.code == QDERect) return writeMappedRect(out, matrix, segment.coordinates);
        std::array<float, 6> mapped;
        for (size_t i = 0; i < segment.coordinates.size(); i += 2) {
            const FloatPoint point = matrix.map(FloatPoint{segment.coordinates[i], segment.coordinates[i + 1]});
            mapped[i] = float(point.x);
            mapped[i + 1] = float(point.y);
        }
        writeSegment(out, segment.code, std::span(mapped).first(segment.coordinates.size()));
    });
}

Ref<QDEClipRec> bothOf(const QDEClipRec& outer, const QDEClipRec& inner) {
    // A copy is extended, so the holder's own clip stays as it is. The outer elements come first,
    // which keeps the outer clip a prefix of the result and lets StateWriter leave its levels
    // open.
    auto both = QDEObjNew<QDEClipRec>(outer);
    for (const Ref<QDEElementRec>& element : inner.elements) both->elements.push_back(element);
    return both;
}

}  // namespace

// Only content for a form starts in an inherited state. The callback of resources_ uses guests_,
// which is declared before it and so is constructed first.
ElementWriter::ElementWriter(uint32_t flags, QabDoc target, const std::vector<StandIn>& standIns)
    : flags_(flags),
      target_(target),
      guests_(target, standIns),
      resources_(nullObj, [this](QabObj resource) { return guests_.adopt(resource); }),
      state_(out_, resources_, (flags & writeKind) == QDEWriteForForm ? StartState::Inherited : StartState::Known),
      texts_(out_, resources_, state_, target) {}

void ElementWriter::QDEContentWriteElems(const QDEContentRec& content) {
    const ContentLevel level;
    for (const Ref<QDEElementRec>& element : content.elements) QDEWriteElem(*element);
}

void ElementWriter::QDEWriteElem(QDEElementRec& element) {
    switch (element.type) {
        case QDETypeText: return writeText(static_cast<QDETextRec&>(element));
        case QDETypePath: return QDEWritePath(static_cast<const QDEPathRec&>(element));
        case QDETypeImage: return QDEWriteImage(static_cast<QDEImageRec&>(element));
        case QDETypeForm: return QDEWriteForm(static_cast<const QDEFormRec&>(element));
        case QDETypeShading: return QDEWriteShading(static_cast<const QDEShadingRec&>(element));
        case QDETypePlace: return QDEWritePlace(static_cast<const QDEPlaceRec&>(element));
        case QDETypeContainer: return QDEWriteContainer(static_cast<const QDEContainerRec&>(element));
        case QDETypeGroup: return writeHeld(element, contentIn(element));
        default: return;  // Marks without a counterpart, and operators that were not understood.
    }
}

// Clips

void ElementWriter::enterClip(const QDEElementRec& element) {
    // An element inside containers or groups is clipped by theirs as well as by its own.
    Ref<QDEClipRec> clip = element.clip ? element.clip : holdersClip_;
    if (element.clip && holdersClip_) clip = bothOf(*holdersClip_, *element.clip);
    const size_t inForce = state_.enterClip(clip);
    // The elements before inForce belong to levels that are still open. With two of three in
    // force, only the third is written.
    if (clip)
        for (size_t i = inForce; i < clip->elements.size(); ++i) QDEWriteClipElem(*clip->elements[i]);
    // Some viewers do not clip to letters that are in a hidden layer, so the clip comes first.
    writeBegun();
}

void ElementWriter::QDEWriteClipElem(QDEElementRec& element) {
    if (const QDEContentRec* content = contentIn(element)) {
        const ContentLevel level;
        for (const Ref<QDEElementRec>& part : content->elements) QDEWriteClipElem(*part);
        return;
    }
    if (const auto* text = as<QDETextRec>(&element)) return texts_.writeClippingText(*text);
    const auto* path = as<QDEPathRec>(&element);
    if (!path || path->segments.empty()) return;
    writeMappedSegments(out_, *path);
    // W takes effect with the operator that ends the path, and n ends it without painting.
    out_.op(path->paintOp & QDEPathFill ? "W" : "W*").op("n");
}

// Painted elements

void ElementWriter::writeText(QDETextRec& text) {
    if (!(flags_ & QDEWriteKeepRuns)) QDETextMergeRuns(text);
    // A text without runs still counts as something inside its containers, so their marks are
    // written here.
    if (text.runs.empty()) {
        writeBegun();
        if (flags_ & writeKind) out_.op("BT").op("ET");
        return;
    }
    enterClip(text);
    texts_.QDEWriteText(text);
}

void ElementWriter::QDEWritePath(const QDEPathRec& path) {
    if (path.segments.empty()) return;
    enterClip(path);
    const bool fills = path.paintOp & (QDEPathFill | QDEPathEvenOddFill);
    // With the path's matrix in force, its segments keep their own coordinates, whereas those of a
    // clip are mapped. A path that is only filled does not by itself ask for line width or dash.
    state_.enter({.matrix = path.realMatrix,
                  .graphics = state_.stateOf(path.gstate),
                  .painted = (fills ? fillFields : 0) | (path.paintOp & QDEPathStroke ? strokeFields : 0)});
    path.forEachSegment([&](const PathSegment& segment) { writeSegment(out_, segment.code, segment.coordinates); });
    out_.op(paintOperator(path.paintOp));
}

void ElementWriter::QDEWriteForm(const QDEFormRec& form) {
    if (!form.xobject) return;
    enterClip(form);
    // A form inherits whatever is in force where it is drawn, so all fields count as painted, and
    // the text state matters too.
    state_.enter({.matrix = form.realMatrix,
                  .graphics = state_.stateOf(form.gstate),
                  .painted = allFields,
                  .text = &form.text.state});
    if (form.text.font) texts_.setFont(form.text.font, form.text.state.fontSize);
    state_.setLeading(form.text.leading);
    const QabObj object = form.xobject->whole();
    if (!isName(get(object, atom::Subtype), atom::Form)) QabDictPut(object, atom::Subtype, makeName(atom::Form));
    out_.invoke(resources_.nameOf(atom::XObject, "Fm", object));
}

void ElementWriter::QDEWriteShading(const QDEShadingRec& shading) {
    if (!shading.shading) return;
    enterClip(shading);
    state_.enter(
        {.matrix = shading.realMatrix, .graphics = state_.stateOf(shading.gstate), .painted = QDERenderIntentSet});
    out_.name(resources_.nameOf(atom::Shading, "Sh", shading.shading->object)).op("sh");
}

void ElementWriter::QDEWriteImage(QDEImageRec& image) {
    enterClip(image);
    // A stencil is painted in the current fill colour, so it depends on the fill fields. Other
    // images bring their own colours.
    const bool isStencil = attributesOf(image).flags & QDEImageIsMask;
    state_.enter({.matrix = image.realMatrix,
                  .graphics = state_.stateOf(image.gstate),
                  .painted = QDERenderIntentSet | (isStencil ? fillFields : 0)});
    if (image.xobject)
        out_.invoke(resources_.nameOf(atom::XObject, "Im", image.xobject->object));
    else
        writeInlineImage(image);
}

// Marked content

void ElementWriter::QDEWritePlace(const QDEPlaceRec& place) {
    writeBegun();
    if (place.tag != 0 && place.tag != QUAtomNull) writeMark(place, "MP", "DP");
}

void ElementWriter::QDEWriteContainer(const QDEContainerRec& container) {
    // The opening mark waits until something inside is about to be written, so that clips can come
    // before it. The writeBegun after the content serves a container that wrote nothing, and no
    // pointer stays in the list after this call.
    begun_.push_back(&container);
    writeHeld(container, container.content());
    writeBegun();
    out_.endMarked();
}

void ElementWriter::writeBegun() {
    // The list is emptied before the loop, so each mark is written once, the outermost first.
    for (const QDEContainerRec* container : std::exchange(begun_, {})) writeMark(*container, "BMC", "BDC");
}

void ElementWriter::writeHeld(const QDEElementRec& holder, const QDEContentRec* content) {
    if (!content) return;
    // Restored at the end, so that elements after the holder are not clipped by it.
    const Ref<QDEClipRec> around = holdersClip_;
    if (holder.clip) holdersClip_ = around ? bothOf(*around, *holder.clip) : holder.clip;
    QDEContentWriteElems(*content);
    holdersClip_ = around;
}

void ElementWriter::writeMark(const MarkedElement& mark, const char* bareName, const char* nameWithList) {
    out_.name(mark.tag);
    const QabObj list = mark.properties.object();
    if (!isDict(list))
        out_.op(bareName);
    else if (mark.properties.isInline())
        out_.value(list).op(nameWithList);
    else
        out_.name(resources_.nameOf("Properties"_atom, "MC", list)).op(nameWithList);
}

}  // namespace nimbrel
