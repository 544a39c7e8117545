/*
 * Writes an encoded page as a JBIG2 file, as a bare stream for embedding, or as a PDF with that
 * stream as its image. The three share the code for segments, and their output goes through
 * JB2_Write_Data, which keeps the running offset and throws when the caller's procedure takes too
 * little. The PDF uses that offset for its cross-reference table, so the offset must be 0 when the
 * export begins. The stream is run through twice for a PDF, first to measure it and then to write
 * it.
 */
#include "jbig2/encode/export.h"

#include <array>
#include <charconv>
#include <cstdarg>
#include <cstdio>

#include "support/bytes.h"

namespace nimbrel::jbig2 {
namespace {

constexpr uint8_t fileSignature[] = {0x97, 'J', 'B', '2', '\r', '\n', 0x1A, '\n'};
// The data of a segment follows directly on its header, as writeSegment does it.
constexpr uint8_t sequentialOrganisation = 1;

const char* JB2_Segment_Type_Name(SegmentType type) {
    switch (type) {
        case SegmentType::SymbolDictionary: return "Symbol dictionary";
        case SegmentType::TextRegion: return "Immediate text region";
        case SegmentType::GenericRegion: return "Immediate generic region";
        case SegmentType::PageInformation: return "Page information";
        case SegmentType::EndOfPage: return "End of page";
        case SegmentType::EndOfFile: return "End of file";
        default: return "Unknown";
    }
}

// Takes 11 bytes, or 12 with a reference: 4 for the number, 1 each for type, count and page, and 4
// for the length.
void JB2_Segment_Write_Header(const JB2_Segment& segment, JB2_Write_Data& out) {
    const uint32_t references = segment.referredTo.has_value();
    // The end of the file belongs to no page, which 0 expresses.
    const uint32_t page = segment.type == SegmentType::EndOfFile ? 0 : 1;

    out.writeNumber(segment.number, 4, {cJB2_Segment_Access_Failed, "Unable to write segment number!"});
    out.log.report(cJB2_Message_Info, "Segment number           :  %d", segment.number);
    out.writeNumber(uint8_t(segment.type), 1, {cJB2_Segment_Access_Failed, "Unable to write segment header flags!"});
    out.log.report(cJB2_Message_Info, "Segment type             :  %d (%s)", int(segment.type),
                   JB2_Segment_Type_Name(segment.type));
    // The count fills the top three bits. One reference with a `retained` of 1 gives 32 + 1 = 33.
    out.writeNumber(references << 5 | segment.retained, 1,
                    {cJB2_Write_Failed, "Unable to write count and retention flags!"});
    out.log.report(cJB2_Message_Info, "Referred to segments     :  %u", references);
    // The format allows one byte for the reference as long as the segment's own number is at most
    // 256.
    if (segment.referredTo)
        out.writeNumber(*segment.referredTo, 1, {cJB2_Write_Failed, "Unable to write referred-to segment number!"});
    out.writeNumber(page, 1, {cJB2_Write_Failed, "Unable to write segment page association field!"});
    out.log.report(cJB2_Message_Info, "Page association         :  %u", page);
    out.writeNumber(segment.data.size(), 4, {cJB2_Write_Failed, "Unable to write segment data length!"});
    out.log.report(cJB2_Message_Info, "Segment data length      :  %zu bytes", segment.data.size());
    out.log.report(cJB2_Message_Info, "%s", "");
}

void writeSegment(const JB2_Segment& segment, JB2_Write_Data& out) {
    JB2_Segment_Write_Header(segment, out);
    if (!segment.data.empty()) out.write(segment.data, {cJB2_Write_Failed, "Unable to write segment data!"});
}

uint32_t embeddedLength(const JB2_File& file) {
    const JB2_Message silent;
    // Accepts whatever it is given and stores nothing, so the offset ends as the length. The
    // message has no procedure, which keeps the segments from being logged twice.
    JB2_Write_Data counter{[](const uint8_t*, uint32_t, uint32_t count, void*) { return count; }, nullptr, silent};
    JB2_Export_Stream_For_PDF(file, counter);
    return counter.offset;
}

/// A side of the page in points, with two decimals.
std::array<char, 32> pointsText(uint32_t pixels, uint32_t pixelsPerMetre) {
    constexpr float metresPerInch = 0.0254f, pointsPerInch = 72;
    // Without a resolution a pixel becomes one point. At 11811 pixels per metre, which is about
    // 300 dpi, 2550 pixels give 612.00 points.
    const float dpi = pixelsPerMetre ? float(pixelsPerMetre) * metresPerInch : pointsPerInch;
    std::array<char, 32> text{};
    // to_chars adds no terminator, so the last of the zeros is kept out of its reach.
    std::to_chars(text.begin(), text.end() - 1, float(pixels) * pointsPerInch / dpi, std::chars_format::fixed, 2);
    return text;
}

class JB2_Write_PDF {
public:
    JB2_Write_PDF(const JB2_File& file, JB2_Write_Data& out) : file_(file), out_(out) {}

    void write() {
        // The bytes above 127 in the comment tell other programs that the file is binary.
        out_.print("%%PDF-1.4\n%%\xE2\xE3\xCF\xD3\xE2\xE3\xCF\xD3\xE2\xE3\n");
        writeImage();
        writePage();
        object(Catalog, [&] { out_.print("  << /Type       /Catalog\n     /Pages      %d 0 R \n  >>\n", PageTree); });
        object(PageTree, [&] {
            out_.print("  << /Type       /Pages\n     /Kids     [ %d 0 R\n               ]\n     /Count      1\n  >>\n",
                       Page);
        });
        writeCrossReference();
    }

private:
    // The numbers are fixed beforehand, so objects can refer to ones that are written later.
    // ObjectCount is 7, as it includes object 0, the head of the free list.
    enum Object { Catalog = 1, PageTree, Image, Resources, Contents, Page, ObjectCount };

    void object(Object number, auto writeBody) {
        // Noted before the object's first byte, which is where the table must point.
        offsets_[number] = out_.offset;
        out_.print("%d 0 obj\n", number);
        writeBody();
        out_.print("endobj\n");
    }

    void writeImage() {
        object(Image, [&] {
            // The length has to stand ahead of the data, hence the measuring run.
            out_.print(
                "  << /Type             /XObject\n     /Subtype          /Image\n     /Width            %u\n"
                "     /Height           %u\n     /BitsPerComponent 1\n     /ColorSpace       /DeviceGray\n"
                "     /Length           %u\n     /Filter           [/JBIG2Decode]\n  >>\nstream\n",
                file_.page.width, file_.page.height, embeddedLength(file_));
            JB2_Export_Stream_For_PDF(file_, out_);
            out_.print("endstream\n");
        });
    }

    void writePage() {
        const PageInformation& page = file_.page;
        // One resolution alone is treated as none, so that both sides are scaled alike.
        const bool hasResolution = page.xResolution != 0 && page.yResolution != 0;
        const auto width = pointsText(page.width, hasResolution ? page.xResolution : 0);
        const auto height = pointsText(page.height, hasResolution ? page.yResolution : 0);
        char content[128];
        // The image fills a unit square, which the matrix stretches to the page. The returned
        // length becomes the /Length of the content.
        const int length = std::snprintf(content, sizeof content, "  q\n    %s 0 0 %s 0 0 cm\n    /ImM Do\n  Q\n",
                                         width.data(), height.data());

        object(Resources, [&] { out_.print("  << /XObject << /ImM %d 0 R >> >>\n", Image); });
        object(Contents, [&] { out_.print("  << /Length %d >>\nstream\n%sendstream\n", length, content); });
        object(Page, [&] {
            out_.print(
                "  << /Type       /Page\n     /Parent     %d 0 R \n     /MediaBox   [0 0 %s %s]\n"
                "     /Resources  %d 0 R\n     /Contents   %d 0 R\n  >>\n",
                PageTree, width.data(), height.data(), Resources, Contents);
        });
    }

    void writeCrossReference() {
        // Saved before printing moves the offset, because the trailer must give the start of the
        // table.
        const uint32_t start = out_.offset;
        out_.print("xref\n0 %d\n0000000000 65535 f \n", ObjectCount);
        // An entry must be exactly 20 bytes, counting the space before the line end: 10 digits, 5
        // digits, the letter, three spaces and the newline.
        for (int number = Catalog; number < ObjectCount; ++number) out_.print("%010u 00000 n \n", offsets_[number]);
        out_.print("trailer\n  << /Size       %d\n     /Root       %d 0 R\n  >>\nstartxref\n%u\n%%%%EOF\n", ObjectCount,
                   Catalog, start);
    }

    const JB2_File& file_;
    JB2_Write_Data& out_;
    uint32_t offsets_[ObjectCount] = {};
};

}  // namespace

void JB2_Write_Data::write(std::span<const uint8_t> bytes, Failure onFailure) {
    // Taking fewer bytes than offered is a failure, and nothing is offered again. The offset then
    // stays where it was.
    if (procedure(bytes.data(), offset, bytes.size(), data) < bytes.size()) throw onFailure;
    offset += bytes.size();
}

void JB2_Write_Data::writeNumber(uint32_t value, size_t width, Failure onFailure) {
    const uint8_t bytes[] = {uint8_t(value >> 24), uint8_t(value >> 16), uint8_t(value >> 8), uint8_t(value)};
    // Highest byte first. `width` is at most 4, and higher bytes are dropped: 33 in one byte is
    // 0x21, but 256 would become 0.
    write(std::span(bytes).last(width), onFailure);
}

void JB2_Write_Data::print(const char* format, ...) {
    // A single call can print at most 1023 characters.
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    write(asBytes(text));
}

void JB2_Export_JBIG2_File(const JB2_File& file, JB2_Write_Data& out) {
    out.write(fileSignature, {cJB2_Write_Failed, "Failure writing file header id!"});
    out.writeNumber(sequentialOrganisation, 1, {cJB2_Write_Failed, "Failure writing file header flag!"});
    out.writeNumber(1, 4, {cJB2_Write_Failed, "Failure writing file header number of pages field!"});
    for (const JB2_Segment& segment : file.segments) writeSegment(segment, out);
}

void JB2_Export_Stream_For_PDF(const JB2_File& file, JB2_Write_Data& out) {
    for (const JB2_Segment& segment : file.segments)
        if (segment.type != SegmentType::EndOfPage && segment.type != SegmentType::EndOfFile)
            writeSegment(segment, out);
}

void JB2_Export_PDF_File(const JB2_File& file, JB2_Write_Data& out) { JB2_Write_PDF(file, out).write(); }

}  // namespace nimbrel::jbig2
