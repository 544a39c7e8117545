// The stream stage around the encoder of jbig2/.
#include <algorithm>

#include "filters/jbig2.h"
#include "jbig2/bitmap.h"
#include "jbig2/encode/encoder.h"
#include "support/bytes.h"
#include "support/error.h"
#include "support/library_memory.h"

namespace nimbrel {
namespace {

/// The encoder stops without memory, and so when time is over.
void* allocate(uint32_t size, void*) { return hasTimeLeft() ? mallocForLibrary(size) : nullptr; }

int32_t release(void* block, void*) {
    freeForLibrary(block);
    return block ? cJB2_OK : cJB2_Nothing_To_Free;
}

// Appends in the order of the calls and ignores the second argument. A failed insertion is
// reported as 0 bytes written, so that no exception has to cross the library.
uint32_t append(const uint8_t* bytes, uint32_t, uint32_t count, void* target) {
    Bytes& out = *static_cast<Bytes*>(target);
    return attempt([&] { out.insert(out.end(), bytes, bytes + count); }) == 0 ? count : 0;
}

// Stops at the first property that the encoder refuses.
bool configure(JB2_Compression* encoder, uint32_t width, uint32_t height) {
    const std::pair<JB2_Property, uint32_t> properties[] = {
        {cJB2_Prop_Width, width},
        {cJB2_Prop_Height, height},
        {cJB2_Prop_Bitmap_Coder, cJB2_Coder_Arithmetic},
        {cJB2_Prop_Symbol_Matching, cJB2_Matching_Dictionary},
        {cJB2_Prop_Encoding_Mode, cJB2_Encoding_Lossless},
        {cJB2_Prop_Matching_Quality, 10},
    };
    return std::ranges::all_of(properties, [&](const auto& property) {
        return JB2_Compress_Set_Property(encoder, property.first, property.second) == cJB2_OK;
    });
}

// Pads a row to whole bytes, so 10 pixels take 2. A row cut short fails the whole image instead of
// being filled up.
bool feedRows(JB2_Compression* encoder, Stream& source, size_t width, int32_t height, bool blackIs1) {
    Bytes row((width + 7) / 8);
    for (int32_t y = 0; y < height; ++y) {
        if (source.read(row) != row.size()) return false;
        // The encoder wants 1 for black. The padding bits are flipped along with the pixels.
        if (!blackIs1) std::ranges::transform(row, row.begin(), std::bit_not<uint8_t>());
        if (JB2_Compress_Line(encoder, row.data()) != cJB2_OK) return false;
    }
    return true;
}

}  // namespace

StreamPtr QUFilterOpenJBIG2Encode(Stream& source, int32_t width, int32_t height, bool blackIs1) {
    JB2_Compression* encoder = nullptr;
    JB2_Document* document = nullptr;
    // Runs on every way out, including those where a handle was never set.
    const ScopeExit freeHandles([&] {
        JB2_Compress_End(&encoder, nullptr);
        JB2_Document_End(&document);
    });
    Bytes encoded;
    // Each step runs only if all before it succeeded. The signs are checked first, since a
    // negative size would turn into a huge `size_t`. Ending the compression yields the document,
    // which is then exported into `encoded`.
    const bool succeeded =
        width > 0 && height > 0 && (size_t(width) + 7) / 8 * height <= jbig2::mostPageBytes &&
        JB2_Compress_Start(&encoder, allocate, nullptr, release, nullptr, nullptr, nullptr) == cJB2_OK &&
        configure(encoder, width, height) && feedRows(encoder, source, width, height, blackIs1) &&
        JB2_Compress_End(&encoder, &document) == cJB2_OK &&
        JB2_Document_Export_Document(document, append, &encoded, cJB2_Export_Format_Stream_For_PDF) == cJB2_OK;
    return succeeded ? openBytes(std::move(encoded)) : nullptr;
}

}  // namespace nimbrel
