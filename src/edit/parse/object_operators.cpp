// The operators of XObjects, inline images, shadings, marked content and Type 3 glyphs.
#include "content/interpreter/inline_image.h"
#include "edit/form.h"
#include "edit/images/image.h"
#include "edit/parse/operators.h"
#include "edit/shading.h"
#include "objects/access.h"

namespace nimbrel::parse {
namespace {

Ref<QDEColorSpaceRec> fillSpace(QDEParser& parser) {
    return Ref(static_cast<QDEColorSpaceRec*>(parser.state().paint().fillColor.space));
}

Ref<QDEFormRec> formElement(QDEParser& parser, QabObj stream) {
    auto form = formOf(stream, nullObj);
    form->xobject->wasReadWith(parser.resources.dictionary());
    // The form keeps the text state, font and leading in force at the Do, the kind of values that
    // the parser's constructor takes as inherited.
    const QDEParseGState& state = parser.state();
    form->text = {state.textForElement(), state.font ? state.font->font : nullptr, state.leading};
    return form;
}

// Without an entry the space is DeviceGray. An array is the space itself. Of names, those of
// device families, also in their short forms, are settled first, and only others are looked up
// among the resources. Anything else gives null.
Ref<QDEColorSpaceRec> inlineSpace(QDEParser& parser, const QDEImageRec& image) {
    const QabObj space = get(image.inlineDict, atom::CS, atom::ColorSpace);
    if (isNull(space)) return QDEColorSpaceFromFamily(atom::DeviceGray);
    if (isArray(space)) return QDEObjNew<QDEColorSpaceRec>(space);
    const auto name = asName(space);
    if (!name) return nullptr;
    return isDeviceFamily(fullFamilyName(*name)) ? QDEColorSpaceFromFamily(*name)
                                                 : Ref(parser.resources.colorSpace(*name));
}

/// A list that is missing among the resources is left out.
PropertyList popProperties(QDEParser& parser) {
    const QabObj operand = QDContentPopDictOperand(QDEScratchDocGet(), parser.operands);
    if (const auto name = asName(operand))
        return PropertyList(parser.resources.QDEParserFindResource("Properties"_atom, *name));
    // The operand was made in the scratch document, so the list also gets the bundle that owns it.
    return {operand, parser.keep(operand)};
}

/// As in a draw, a tag that is missing or no name reads as 0.
QUAtom popTag(QDEParser& parser) {
    return valueOr(QUAtom(0), [&] { return parser.operands.popNewName(); });
}

template <class Element>
Ref<Element> markedElement(QDEParser& parser) {
    // The properties stand above the tag, as in /Span <</MCID 0>> BDC, so they have to be popped
    // first.
    PropertyList properties = popProperties(parser);
    const QUAtom tag = popTag(parser);
    return QDEObjNew<Element>(tag, std::move(properties));
}

template <size_t count>
void setGlyphMetrics(QDEParser& parser, uint32_t flag) {
    const auto operands = parser.operands.top(count);
    // This replaces the flags. If both d0 and d1 occur, the later one decides.
    parser.attributes.flags = flag;
    std::ranges::transform(operands, parser.attributes.glyphMetrics, QDOperandToFixed);
    parser.operands.drop(count);
}

}  // namespace

void QDEParserDo(QDEParser& parser) {
    const QUAtom name = parser.operands.popName();
    const QabObj xobject = parser.resources.QDEParserFindResource(atom::XObject, name);
    // A name that is missing or stands for something else draws nothing, and parsing goes on.
    if (!isStream(xobject)) return;
    const auto subtype = getName(xobject, atom::Subtype);
    const auto add = [&](auto element) {
        element->name = name;
        parser.addPainted(std::move(element));
    };
    // A stream of another subtype, or of none, matches neither line and leaves no element.
    if (subtype == atom::Image) add(imageOf(xobject, fillSpace(parser)));
    if (subtype == atom::Form) add(formElement(parser, xobject));
}

void paintShading(QDEParser& parser) {
    const QUAtom name = parser.operands.popName();
    const QabObj shading = parser.resources.QDEParserFindResource(atom::Shading, name);
    if (!isNull(shading)) parser.addPainted(shadingOf(shading));
}

void QDEParserInlineImage(QDEParser& parser) {
    auto read = readInlineImage(parser.content, QDEScratchDocGet(), parser.resources.dictionary());
    if (!read) {
        // Any new name may be that of the space which is missing.
        parser.resources.missing.insert(QUAtomNull);
        return;
    }
    // Of an image that ends early, the whole rows show, and there may be none.
    const int32_t height = read->layout.height;
    // A height of 0 or less would spoil the division, so it gives rows of size 0 and with them no
    // image. With 10 rows of 30 bytes, 200 bytes of data make 6 whole rows.
    const size_t rowSize = height > 0 ? read->layout.dataSize / height : 0;
    const auto rows = int32_t(rowSize > 0 ? read->data.size() / rowSize : 0);
    if (rows == 0) return;
    // The dictionary has to agree with the data that is kept: in the example H becomes 6.
    if (rows < height) QabDictPut(read->dict, atom::H, makeInt(rows));

    auto image = QDEObjNew<QDEImageRec>();
    image->inlineDict = read->dict;
    image->dictOwner = parser.keep(read->dict.release());
    // The encoded bytes of a shortened image would not match its new height, so such an image has
    // only its decoded data.
    if (rows == height) image->encodedData.assign(read->encoded.begin(), read->encoded.end());
    image->data = std::move(read->data);
    // Cuts off a row that is only begun: 200 bytes become 180.
    image->data.resize(rows * rowSize);
    image->colorSpace = inlineSpace(parser, *image);
    parser.addPainted(image);
    if (rows == height) return;
    const float share = float(rows) / float(height);
    // Has to follow addPainted, which sets the plain matrix. An image fills the unit square with
    // its first row at the top, so 6 rows of 10 are scaled to 0.6 and moved up by 0.4. They stay
    // where they would be in the whole image.
    image->setMatrix(toReal(FloatMatrix{1, 0, 0, share, 0, 1 - share}.then(parser.state().ctm)));
}

void beginMarkedContent(QDEParser& parser) { parser.beginMarkedContent(QDEObjNew<BeginContainer>(popTag(parser))); }

void beginMarkedContentWithProperties(QDEParser& parser) {
    parser.beginMarkedContent(markedElement<BeginContainer>(parser));
}

void markPoint(QDEParser& parser) { parser.add(QDEObjNew<QDEPlaceRec>(popTag(parser))); }

void markPointWithProperties(QDEParser& parser) { parser.add(markedElement<QDEPlaceRec>(parser)); }

// The two operands are the horizontal and vertical displacement of the glyph.
void setGlyphWidth(QDEParser& parser) { setGlyphMetrics<2>(parser, QDEContentHasGlyphWidth); }

// The displacement comes first, then the lower left and upper right corners of the box.
void setGlyphWidthAndBox(QDEParser& parser) { setGlyphMetrics<6>(parser, QDEContentHasGlyphBox); }

}  // namespace nimbrel::parse
