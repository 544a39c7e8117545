// Fonts that a host describes itself.
#include "edit/fonts/new_font.h"

#include "document/number_arrays.h"
#include "fonts/cmap/cmap_registry.h"
#include "fonts/cmap/collections.h"
#include "fonts/embed/cid_widths.h"
#include "fonts/embed/font_dictionaries.h"
#include "fonts/standard_fonts.h"
#include "support/host_record.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

/// A flate-coded stream object of what a host's stream holds.
QabObj makeStreamFrom(QabDoc doc, QUStm source, int32_t length, std::initializer_list<DictPair> entries) {
    const QabObj dict = makeDict(doc, entries);
    // The source holds plain bytes. They are compressed as the stream takes them in, so the
    // dictionary has to name the filter, and `length` counts the bytes before compression.
    QabDictPut(dict, atom::Filter, makeName(atom::FlateDecode));
    return QabNewStream(doc, /*indirect=*/true, source, 0, /*encode=*/true, dict, nullObj, length);
}

// The lengths of the parts of a font program before compression. A Type 1 program has three, which
// are its clear text, its encrypted part and its trailer. For the other types only `first` counts.
struct ProgramLengths {
    int32_t first, second, third;
};

/// Embeds the program of a TrueType, Type 1 or CID font.
void embedProgram(QabDoc doc, QabObj descriptor, QUAtom type, QUStm program, const ProgramLengths& lengths) {
    // A font without a descriptor has nowhere to hang a program, so this does nothing for one,
    // just as it does nothing without a program.
    if (!program || isNull(descriptor)) return;
    const bool type1 = type == atom::Type1;
    // A null value in a PDF dictionary is the same as no entry, so Length2 and Length3 vanish for
    // programs that are not Type 1.
    const auto optional = [&](int32_t length) { return type1 ? makeInt(length) : nullObj; };
    // With lengths 1000, 5000 and 500, a Type 1 program is read for 6500 bytes, but a TrueType one
    // for 1000 only, whatever the other two say.
    const QabObj stream = makeStreamFrom(doc, program, lengths.first + (type1 ? lengths.second + lengths.third : 0),
                                         {{atom::Length1, makeInt(lengths.first)},
                                          {atom::Length2, optional(lengths.second)},
                                          {atom::Length3, optional(lengths.third)}});
    QabDictPut(descriptor, type == atom::TrueType || type == atom::Type0 ? atom::FontFile2 : atom::FontFile, stream);
}

// Sets the three entries together because they only mean something together: readers find the
// width of a code at the index code - FirstChar. With a `first` of 32, the second width is that of
// code 33.
void putWidths(QabObj font, int32_t first, int32_t last, std::span<const int16_t> widths) {
    const QabObj array = makeArray(QabObjGetDoc(font));
    for (const int16_t width : widths) append(array, makeInt(width));
    QabDictPut(font, atom::FirstChar, makeInt(first));
    QabDictPut(font, atom::LastChar, makeInt(last));
    QabDictPut(font, atom::Widths, array);
}

/// The widths that a host gives for one-byte codes; none when the codes make no range.
std::span<const int16_t> widthsFor(const int16_t* widths, int32_t first, int32_t last) {
    // Both ends count, so codes 32 to 126 give 95 widths. A null pointer, a negative start, a
    // reversed range or a code above 255 gives an empty span, which callers can test instead of
    // checking the range again.
    const bool valid = widths && first >= 0 && last >= first && last < 256;
    return {widths, valid ? size_t(last - first + 1) : 0};
}

// Goes through a temporary encoding record, which is released on return. What stays is the PDF
// object made from it.
QabObj makeEncoding(QabDoc doc, QUAtom base, const char* const* glyphNames) {
    const auto encoding = Ref<QDEObjectRec>::adopt(QDSysEncodingCreateFromBaseName(base, glyphNames));
    return QDSysEncodingToEncodingObj(doc, *as<QDSysEncodingRec>(encoding.get()));
}

// The last step of each function that creates a font: the dictionary is filled in first, and the
// record is then looked up by it.
Ref<QDEFontRec> fontOf(QabObj dict) { return QDEWrapperCacheLookup<QDEFontRec>(dict); }

// ---- CID fonts ----

/// The widths by CID, from pairs of a UTF-16 unit and its width.
std::vector<CIDWidth> widthsByCID(const QDCMapRec& cmap, QUAtom ordering, std::span<const uint16_t> pairs) {
    std::vector<CIDWidth> widths;
    // Steps by whole pairs, so an odd unit at the end is ignored. A character that the collection
    // has no CID for is dropped, and its width is then left to DW. Each character is a single
    // UTF-16 unit, so none beyond U+FFFF can be given a width here.
    for (size_t i = 0; i + 1 < pairs.size(); i += 2)
        if (const uint16_t cid = cidOfCharacter(cmap, ordering, pairs[i]); cid != noCID)
            widths.push_back({cid, int16_t(pairs[i + 1])});
    return widths;
}

// The descendant of a Type0 font, with the entries that both ways of making one share. It has no
// widths yet: the callers add DW and W, and where wanted DW2 and W2, to the dictionary returned.
QabObj makeCIDFont(QabDoc doc, const QDEFontAttrs& attrs, QabObj descriptor) {
    return makeIndirectDict(
        doc, {{atom::Type, makeName(atom::Font)},
              {atom::Subtype, makeName(attrs.cidFontType)},
              {atom::BaseFont, makeName(attrs.name)},
              {atom::CIDSystemInfo, QDEFontBuildCIDSystemInfo(doc, attrs.registry, attrs.ordering, attrs.supplement)},
              {atom::FontDescriptor, descriptor}});
}

// ---- Fonts of many parameters ----

/// The document that the given objects are in.
QabDoc targetOf(const QDEFontCreateParams& params) {
    // An indirect object can only be referred to within its own document, so the new dictionaries
    // have to be made where the host's objects already are. The first of these that has a document
    // decides, and the scratch document serves when none does.
    for (const QabObj object : {params.w2, params.w, params.fontDescriptor})
        if (const QabDoc doc = isNull(object) ? nullptr : QabObjGetDocOrNull(object)) return doc;
    return QDEScratchDocGet();
}

// Adds the entries that the shared descriptor leaves out. Only fonts made from many parameters get
// them, and only if the host brings no descriptor of its own.
QabObj makeFullDescriptor(QabDoc doc, const QDEFontAttrs& attrs) {
    const QabObj descriptor = QDEFontBuildFontDescriptor(doc, attrs);
    QabDictPut(descriptor, atom::XHeight, makeInt(attrs.xHeight));
    QabDictPut(descriptor, atom::StemH, makeInt(attrs.stemH));
    QabDictPut(descriptor, atom::MissingWidth, makeInt(attrs.missingWidth));
    return descriptor;
}

QabObj makeSimpleFont(QabDoc doc, const QDEFontCreateParams& params, const QDEFontAttrs& attrs, QabObj descriptor) {
    const QabObj font = makeIndirectDict(doc, {{atom::Type, makeName(atom::Font)},
                                               {atom::Subtype, makeName(attrs.type)},
                                               {atom::BaseFont, makeName(attrs.name)},
                                               {atom::FontDescriptor, descriptor}});
    if (params.baseEncoding != QUAtomNull)
        QabDictPut(font, atom::Encoding, makeEncoding(doc, params.baseEncoding, params.glyphNames));
    std::array<int16_t, 256> installed{};
    // Looked up only if the host gives no widths. When no installed font matches either, the table
    // stays at zero and each code in the range gets a width of 0.
    const auto similar = params.widths ? nullptr : QDFindSysFont(&attrs, 0, 0);
    if (similar) installed = QDSysFontComputeWidths(*as<QDSysFontRec>(similar));
    auto widths = widthsFor(params.widths ? params.widths : installed.data(), params.firstChar, params.lastChar);
    // The installed table is indexed by code from 0, while a host's array begins at firstChar. For
    // codes 32 to 126, widthsFor gives the 95 entries from index 0, and this moves the span to
    // indices 32 to 126. An empty span is left alone, as firstChar may then be out of range.
    if (!params.widths && !widths.empty())
        widths = std::span(installed).subspan(size_t(params.firstChar), widths.size());
    putWidths(font, params.firstChar, params.lastChar, widths);
    return font;
}

QabObj makeType0Font(QabDoc doc, const QDEFontCreateParams& params, const QDEFontAttrs& attrs, QabObj descriptor) {
    const QabObj cidFont = makeCIDFont(doc, attrs, descriptor);
    // Zero is a proper default width, so a flag of its own tells whether the host has set one. The
    // same goes for DW2.
    if (params.hasDW) QabDictPut(cidFont, atom::DW, makeInt(params.dw));
    if (params.hasDW2) QabDictPut(cidFont, atom::DW2, makeArray(doc, {makeInt(params.dw2[0]), makeInt(params.dw2[1])}));
    // The host's arrays go in as they are, not as copies. That is why `doc` comes from targetOf,
    // which looks at these same objects.
    if (!isNull(params.w)) QabDictPut(cidFont, atom::W, params.w);
    if (!isNull(params.w2)) QabDictPut(cidFont, atom::W2, params.w2);
    const QabObj font = makeIndirectDict(doc, {{atom::Type, makeName(atom::Font)},
                                               {atom::Subtype, makeName(atom::Type0)},
                                               {atom::BaseFont, makeName(attrs.name)},
                                               {atom::DescendantFonts, makeArray(doc, {cidFont})}});
    if (params.baseEncoding != QUAtomNull) QabDictPut(font, atom::Encoding, encodingEntryFor(doc, params.baseEncoding));
    if (params.toUnicode)
        QabDictPut(font, atom::ToUnicode, makeStreamFrom(doc, params.toUnicode, params.toUnicodeLength, {}));
    return font;
}

}  // namespace

// Gives the entries that do not depend on a program. Whoever has one adds it afterwards under the
// key for its format, as embedProgram does.
QabObj QDEFontBuildFontDescriptor(QabDoc doc, const QDEFontAttrs& attrs) {
    return makeIndirectDict(doc, {{atom::Type, makeName(atom::FontDescriptor)},
                                  {atom::Ascent, makeInt(attrs.ascent)},
                                  {atom::CapHeight, makeInt(attrs.capHeight)},
                                  {atom::Descent, makeInt(attrs.descent)},
                                  {atom::Flags, makeInt(int32_t(attrs.flags))},
                                  {atom::FontBBox, QDFixedRectToArray(doc, &attrs.fontBBox)},
                                  {atom::FontName, makeName(attrs.name)},
                                  {atom::ItalicAngle, makeInt(attrs.italicAngle)},
                                  {atom::StemV, makeInt(attrs.stemV)}});
}

}  // namespace nimbrel

using namespace nimbrel;

QDEFont QDEFontCreate(const QDEFontAttrs* given, uint32_t size, int32_t firstChar, int32_t lastChar,
                      const int16_t* widths, const char* const* glyphNames, QUAtom baseEncoding, QUStm program,
                      int32_t length1, int32_t length2, int32_t length3) {
    return guarded([&] {
        require(given != nullptr);
        const NewBundle made;
        const QDEFontAttrs attrs = recordFromHost(*given, size);
        const QabDoc doc = QDEScratchDocGet();
        QDFontMetrics standard;
        // PDF lets the standard Type 1 fonts go without a descriptor, since readers know their
        // metrics. A program rules this out because it needs a descriptor to hang on, so
        // embedProgram never loses one here.
        const bool needsNothing = !program && attrs.type == atom::Type1 && QDFontGetStdMetrics(attrs.name, standard);
        const QabObj descriptor = needsNothing ? nullObj : QDEFontBuildFontDescriptor(doc, attrs);
        const QabObj font = makeIndirectDict(doc, {{atom::Type, makeName(atom::Font)},
                                                   {atom::Subtype, makeName(attrs.type)},
                                                   {atom::Encoding, makeEncoding(doc, baseEncoding, glyphNames)},
                                                   {atom::BaseFont, makeName(attrs.name)},
                                                   {atom::FontDescriptor, descriptor}});
        // Without a usable range, FirstChar, LastChar and Widths are all left out, rather than
        // written empty.
        if (const auto known = widthsFor(widths, firstChar, lastChar); !known.empty())
            putWidths(font, firstChar, lastChar, known);
        if (attrs.type == atom::TrueType || attrs.type == atom::Type1)
            embedProgram(doc, descriptor, attrs.type, program, {length1, length2, length3});
        return fontOf(font);
    });
}

QDEFont QDEFontCreateCID(const QDEFontAttrs* given, uint32_t size, const uint16_t* widths, int32_t pairCount,
                         int32_t defaultWidth) {
    return guarded([&]() -> Ref<QDEFontRec> {
        // Missing attributes give a null font here, whereas QDEFontCreate fails for them.
        if (!given || size == 0) return nullptr;
        const NewBundle made;
        const QDEFontAttrs attrs = recordFromHost(*given, size);
        const QabDoc doc = QDEScratchDocGet();
        const QabObj cidFont = makeCIDFont(doc, attrs, QDEFontBuildFontDescriptor(doc, attrs));
        QabDictPut(cidFont, atom::DW, makeInt(defaultWidth));
        const CMapPtr cmap = QDCMapGetByName(attrs.encoding);
        // The count is of pairs, so 3 stands for 6 units. A null array or a count of zero or less
        // leaves no pairs.
        const std::span<const uint16_t> pairs(widths, widths && pairCount > 0 ? 2 * size_t(pairCount) : 0);
        // The widths come keyed by character but W is keyed by CID, and only the CMap can lead
        // from one to the other. If it is not found, W is left out and the default width holds for
        // all CIDs.
        const QabObj w = cmap ? QDEFontBuildCIDWidthsArray(doc, widthsByCID(*cmap, attrs.ordering, pairs)) : nullObj;
        if (!isNull(w)) QabDictPut(cidFont, atom::W, w);
        return fontOf(makeIndirectDict(doc, {{atom::Type, makeName(atom::Font)},
                                             {atom::Subtype, makeName(atom::Type0)},
                                             {atom::BaseFont, makeName(attrs.name)},
                                             {atom::Encoding, encodingEntryFor(doc, attrs.encoding)},
                                             {atom::DescendantFonts, makeArray(doc, {cidFont})}}));
    });
}

QDEFont QDEFontCreateWithParams(const QDEFontCreateParams* params) {
    return guarded([&] {
        require(params && params->attrs);
        const NewBundle made;
        // Has to come before the copy below, which would otherwise keep the zero. The value is
        // stored in the host's own record, so the host sees it after the call.
        if (params->attrs->flags == 0) params->attrs->flags = QDFontNonsymbolic;
        const QDEFontAttrs attrs = recordFromHost(*params->attrs, params->attrsSize);
        const QabDoc doc = targetOf(*params);
        const bool given = !isNull(params->fontDescriptor);
        // A descriptor from the host is used itself, so embedding a program changes the host's
        // object. The attributes then have no say in the metrics that it holds.
        const QabObj descriptor = given ? params->fontDescriptor : makeFullDescriptor(doc, attrs);
        embedProgram(doc, descriptor, attrs.type, params->program, {params->length1, params->length2, params->length3});
        return fontOf(attrs.type == atom::Type0 ? makeType0Font(doc, *params, attrs, descriptor)
                                                : makeSimpleFont(doc, *params, attrs, descriptor));
    });
}
