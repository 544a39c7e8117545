// The operators of content streams (ISO 32000-1, annex A). Each takes its operands from the machine's stack and
// records what it does; malformed content makes it fail, which ends the stream.
#pragma once

#include "content/interpreter/machine.h"

namespace nimbrel {

using OperatorHandler = void (*)(QDContentMachine& machine);

/// Null for an unknown keyword. Brackets, true, false and null have handlers too, which push an operand.
OperatorHandler findOperator(std::string_view keyword);

namespace op {

// state_operators.cpp
void save(QDContentMachine& machine);
void restore(QDContentMachine& machine);
void concatMatrix(QDContentMachine& machine);
/// For the parameters that are one fixed number.
void setNumber(QDContentMachine& machine, ElementKind kind);
/// For those that are one of `choices` numbered from 0.
void setChoice(QDContentMachine& machine, ElementKind kind, int32_t choices);
void setDash(QDContentMachine& machine);
void setIntent(QDContentMachine& machine);
void setExtGState(QDContentMachine& machine);

// path_operators.cpp
void moveTo(QDContentMachine& machine);
void lineTo(QDContentMachine& machine);
void curveTo(QDContentMachine& machine);
void curveToV(QDContentMachine& machine);
void curveToY(QDContentMachine& machine);
void rectangle(QDContentMachine& machine);
void closePath(QDContentMachine& machine);
void clip(QDContentMachine& machine, PathOp rule);
/// `flags` are those of PaintOp.
void paint(QDContentMachine& machine, uint8_t flags);

// colour_operators.cpp; `kind` tells filling from stroking.
void setDeviceColor(QDContentMachine& machine, ElementKind kind, QUAtom family, size_t components);
void setColorSpace(QDContentMachine& machine, ElementKind kind);
void setColor(QDContentMachine& machine, ElementKind kind);

// text_operators.cpp
void beginText(QDContentMachine& machine);
void endText(QDContentMachine& machine);
void setHorizontalScaling(QDContentMachine& machine);
void setFont(QDContentMachine& machine);
void moveText(QDContentMachine& machine);
void moveTextAndSetLeading(QDContentMachine& machine);
void nextLine(QDContentMachine& machine);
void setTextMatrix(QDContentMachine& machine);
void showString(QDContentMachine& machine);
void showArray(QDContentMachine& machine);
void showOnNextLine(QDContentMachine& machine);
void showOnNextLineWithSpacing(QDContentMachine& machine);

// object_operators.cpp
void paintXObject(QDContentMachine& machine);
void paintShading(QDContentMachine& machine);
void beginMarkedContent(QDContentMachine& machine);
void beginMarkedContentWithProperties(QDContentMachine& machine);
void endMarkedContent(QDContentMachine& machine);
void markPointWithProperties(QDContentMachine& machine);
/// d0 and d1; `count` is the number of operands.
void setGlyphMetrics(QDContentMachine& machine, ElementKind kind, size_t count);

// inline_image_operator.cpp
void inlineImage(QDContentMachine& machine);

}  // namespace op
}  // namespace nimbrel
