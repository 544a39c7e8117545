// The operators of XObjects, shadings, marked content and Type 3 glyphs.
#include "colour/shadings/shading_area.h"
#include "content/interpreter/operators.h"
#include "document/resources/xobject.h"
#include "objects/access.h"
#include "objects/document.h"
#include "support/limits.h"

namespace nimbrel::op {
namespace {

// Takes the form's BBox through its own Matrix first and then through the CTM. A form without a
// readable BBox could paint anywhere, so it gets the unbounded box.
YRipRect formBox(QabObj form, const FloatMatrix& ctm) {
    const std::optional<YRipRect> bbox = readRect(get(form, atom::BBox));
    if (!bbox) return unboundedBox;
    return YRipMatrixTransformRect(*bbox, readMatrix(get(form, atom::Matrix)).then(ctm));
}

void QDDisplayListRecordXObject(QDContentMachine& machine) {
    const QUAtom name = machine.operands.popName();
    const QabObj stream = machine.resource(atom::XObject, name);
    const std::optional<QUAtom> subtype = getName(stream, atom::Subtype);
    // A name that the resources lack gives the null object, which is passed over here without an
    // error.
    if (!isDictOrStream(stream) || subtype == atom::PS) return;
    // Without graphics an image has nothing to give, while a form goes on, since it may hold text.
    if (subtype == atom::Image && !machine.recordsGraphics()) return;

    const bool isForm = subtype == atom::Form;
    require(isForm || subtype == atom::Image, error::UnknownXObjectType);
    const QDXObject xobject = valueOr<QDXObject>(nullptr, [&] { return acquireXObject(stream); });
    if (!xobject) return;  // One that cannot be read counts as missing.

    const FloatMatrix& ctm = machine.state().ctmReal;
    const YRipRect box = isForm ? formBox(stream, ctm) : YRipMatrixTransformRect(unitSquare, ctm);
    // Appended only after the checks and the acquisition, so that a refused XObject leaves no
    // half-filled element behind.
    auto& element = machine.displayList.append<XObjectElement>(QD_DL_XOBJECT);
    element.box = QDFixedRectOutsetToInt(box);
    element.name = name;
    element.xobject = xobject;
    element.isForm = isForm;
}

/// Marked content never fails: a tag that is missing or no name reads as 0.
QUAtom popTag(OperandStack& operands) {
    return valueOr(QUAtom(0), [&] { return operands.popNewName(); });
}

QabObj popProperties(QDContentMachine& machine) {
    const KeepDirtyState unchanged(machine.doc);
    return QDContentPopDictOperand(machine.doc, machine.operands);
}

// Opens a marked-content sequence and returns its element, for the caller to add properties. The
// entry pushed on openMarks has the matching EMC record an end.
MarkedDisplayElement& QDDisplayListRecordMarked(QDContentMachine& machine) {
    require(machine.openMarks.size() < limit::contentNesting, error::TooComplex);
    machine.openMarks.push_back(true);
    auto& element = machine.displayList.append<MarkedDisplayElement>(QD_DL_BEGIN_MARKED);
    element.tag = popTag(machine.operands);
    return element;
}

}  // namespace

void paintXObject(QDContentMachine& machine) {
    // In lenient mode a failure costs just this XObject; otherwise it goes up and ends the
    // interpretation of the content.
    if (machine.lenientXObjects)
        attempt([&] { QDDisplayListRecordXObject(machine); });
    else
        QDDisplayListRecordXObject(machine);
}

void paintShading(QDContentMachine& machine) {
    // The name must leave the stack even when nothing is painted, or a later operator would find
    // it among its operands.
    if (!machine.recordsGraphics()) return machine.operands.drop(1);
    const QabObj shading = machine.resource(atom::Shading, machine.operands.popName());
    if (isNull(shading)) return;

    const QUFixedMatrix ctm = toFixed(machine.state().ctmReal);
    // Starts out unbounded, and stays so unless the call below narrows it.
    QUFixedRect area = toFixed(unboundedBox);
    QDShadingGetBBox(shading, &ctm, &area);
    auto& element = machine.displayList.append<ShadingElement>(QD_DL_SHADING);
    element.shading = shading;
    element.box = toRect(area);
    machine.displayList.include(element.box);
}

void beginMarkedContent(QDContentMachine& machine) { QDDisplayListRecordMarked(machine); }

void beginMarkedContentWithProperties(QDContentMachine& machine) {
    // Operands come off in reverse order: the properties were written last, so they are popped
    // before the tag.
    const QabObj properties = popProperties(machine);
    const std::optional<QUAtom> name = asName(properties);
    // A dictionary written in the content itself is handed to the display list, whose element
    // refers to it. This comes before the recording, which can fail on too deep a nesting. A name
    // just leads to an object in the resources.
    if (!name) machine.displayList.adopt(TemporaryObj(properties));

    MarkedDisplayElement& element = QDDisplayListRecordMarked(machine);
    element.properties = name ? machine.resource("Properties"_atom, *name) : properties;
    // For optional content the name is kept as well; 0 stands for properties given directly.
    if (element.tag == atom::OC) element.ocName = name.value_or(0);
}

// An EMC without a beginning is ignored. One whose beginning was skipped just drops its entry, so
// the recorded begins and ends stay paired.
void endMarkedContent(QDContentMachine& machine) {
    if (machine.openMarks.empty()) return;
    if (machine.openMarks.back()) machine.displayList.append(QD_DL_END_MARKED);
    machine.openMarks.pop_back();
}

// Nothing is recorded for a point. Its operands are still popped, and a direct dictionary is
// destroyed here because no element takes it over.
void markPointWithProperties(QDContentMachine& machine) {
    destroyIfDirect(popProperties(machine));
    popTag(machine.operands);
}

// The operands must be there, but their values are dropped: the recorded element tells only the
// kind.
void setGlyphMetrics(QDContentMachine& machine, ElementKind kind, size_t count) {
    require(machine.operands.size() >= count, error::TooFewOperands);
    machine.operands.drop(count);
    machine.recordState(kind);
}

}  // namespace nimbrel::op
