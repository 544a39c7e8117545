// What the parser does at each operator (ISO 32000-1, annex A). The handlers take their operands from its stack.
#pragma once

#include "edit/parse/parser.h"

namespace nimbrel {

using ParserHandler = void (*)(QDEParser& parser);

/// Null for an unknown keyword. Brackets, true, false and null have handlers too, which push an operand.
ParserHandler findParserHandler(std::string_view keyword);

namespace parse {

// state_operators.cpp
void concatMatrix(QDEParser& parser);
void setLineCap(QDEParser& parser);
void setLineJoin(QDEParser& parser);
void setDash(QDEParser& parser);
void setIntent(QDEParser& parser);
void setExtGState(QDEParser& parser);

// colour_operators.cpp
enum class Side { Fill, Stroke };
void setDeviceColor(QDEParser& parser, Side side, QUAtom family);
void setColorSpace(QDEParser& parser, Side side);
void setColor(QDEParser& parser, Side side);

// text_operators.cpp
void setFont(QDEParser& parser);
void setRenderMode(QDEParser& parser);
void moveText(QDEParser& parser);
void moveTextAndSetLeading(QDEParser& parser);
void nextLine(QDEParser& parser);
void setTextMatrix(QDEParser& parser);
void showString(QDEParser& parser);
void showArray(QDEParser& parser);
void showOnNextLine(QDEParser& parser);
void showOnNextLineWithSpacing(QDEParser& parser);

// object_operators.cpp
void QDEParserDo(QDEParser& parser);
void paintShading(QDEParser& parser);
void QDEParserInlineImage(QDEParser& parser);
void beginMarkedContent(QDEParser& parser);
void beginMarkedContentWithProperties(QDEParser& parser);
void markPoint(QDEParser& parser);
void markPointWithProperties(QDEParser& parser);
void setGlyphWidth(QDEParser& parser);
void setGlyphWidthAndBox(QDEParser& parser);

}  // namespace parse
}  // namespace nimbrel
