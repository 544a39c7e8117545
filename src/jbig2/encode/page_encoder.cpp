/*
 * Builds the list of segments for one page. Page information comes first, then dictionaries and a
 * text region if symbols are wanted, then a generic region for whatever they leave, and last the
 * two end segments. The page bitmap carries the state between the steps: matching removes what it
 * codes as symbols, and the generic region codes the bitmap as it is then. Since both regions are
 * combined by XOR, a decoder gets the sum of the two.
 */
#include "jbig2/encode/page_encoder.h"

#include "jbig2/encode/bitmap_coders.h"
#include "jbig2/encode/symbol_coding.h"
#include "support/bytes.h"

namespace nimbrel::jbig2 {
namespace {

// The regions are combined by XOR, so that symbols and remainder may overlap.
constexpr uint8_t xorOperator = uint8_t(Combination::Xor);
constexpr uint8_t pageIsLossless = 1 << 0, pageOperatorMayBeOverridden = 1 << 6;

void addPageInformation(JB2_File& file, bool lossless) {
    Vector<uint8_t>& data = file.add(SegmentType::PageInformation);
    // The data come to 19 bytes: four fields of four bytes, one byte of flags and two for
    // striping.
    for (const uint32_t field : {file.page.width, file.page.height, file.page.xResolution, file.page.yResolution})
        appendBigEndian(data, field, 4);
    data.push_back((lossless ? pageIsLossless : 0) | xorOperator << pageOperatorShift | pageOperatorMayBeOverridden);
    appendBigEndian(data, 0, 2);  // Not striped.
}

/// Starts a region that covers the whole page.
Vector<uint8_t>& addRegion(JB2_File& file, SegmentType type, std::optional<uint8_t> referredTo = {}) {
    Vector<uint8_t>& data = file.add(type, referredTo);
    for (const uint32_t field : {file.page.width, file.page.height, 0u, 0u}) appendBigEndian(data, field, 4);
    data.push_back(xorOperator);
    return data;
}

/// Returns whether the symbols reproduce the whole page.
bool JB2_Encode_Symbols(JB2_File& file, Bitmap& page, const JB2_Compression_Properties& properties) {
    auto [components, complete] = extractComponents(page);
    const bool byClasses = properties.symbolMatching == cJB2_Matching_Classes;
    const auto lossyQuality =
        properties.isLossless() ? std::nullopt : std::optional<int32_t>(properties.matchingQuality);
    // Both matchers take the components they code out of page, so this has to run before the
    // generic region is coded. The plan points into components, which therefore must live until
    // the text region is written.
    SymbolPlan plan = byClasses ? JB2_Match_Classes(page, components, lossyQuality)
                                : JB2_Match_Dictionary(page, components, properties.isLossless());

    JB2_Symbol_Dict_Encode(file.add(SegmentType::SymbolDictionary), plan, Dictionary::Base, properties.textTemplate);
    // Page information is segment 0 and the base dictionary 1, so this one is 2 and refers to 1.
    // The text region then needs to refer to 2 alone, because that exports the base symbols as
    // well.
    if (byClasses)
        JB2_Symbol_Dict_Encode(file.add(SegmentType::SymbolDictionary, file.lastNumber()), plan, Dictionary::Refined,
                               properties.textTemplate);
    if (!plan.instances.empty())
        JB2_Text_Region_Encoder_Encode(addRegion(file, SegmentType::TextRegion, file.lastNumber()), plan);
    return complete && plan.done;
}

void JB2_Encode_Generic_Region(JB2_File& file, const Bitmap& page, const JB2_Compression_Properties& properties) {
    Vector<uint8_t>& data = addRegion(file, SegmentType::GenericRegion);
    // MMR uses neither a template nor adaptive pixels, so its data follow the flags at once.
    if (properties.bitmapCoder == cJB2_Coder_MMR) {
        data.push_back(1 << bitmapUsesMmrBit);
        return encodeMmr(data, page);
    }
    GenericCoder coder(properties.genericTemplate, page.memory());
    data.push_back(properties.genericTemplate << bitmapTemplateShift);
    coder.appendAdaptivePixels(data);
    JB2_MQ_Encoder encoder(data);
    coder.encode(encoder, page);
    encoder.finish();
}

}  // namespace

JB2_File JB2_Encode_Page(Bitmap& page, const JB2_Compression_Properties& properties) {
    JB2_File file{properties.page, Vector<JB2_Segment>(page.memory())};
    addPageInformation(file, properties.isLossless());
    // With matching off the symbols are skipped, and the generic region codes the untouched page.
    const bool done = properties.symbolMatching != cJB2_Matching_None && JB2_Encode_Symbols(file, page, properties);
    if (!done) JB2_Encode_Generic_Region(file, page, properties);
    file.add(SegmentType::EndOfPage);
    file.add(SegmentType::EndOfFile);
    return file;
}

}  // namespace nimbrel::jbig2
