// The fonts that a PostScript printer is given for the text of a document, glyph by glyph as they are needed.
#pragma once

#include <map>
#include <unordered_map>
#include <unordered_set>

#include "fonts/engine/glyph_lookup.h"
#include "platform/device_context.h"

namespace nimbrel {

class YRipPSDevice;

/// Where a glyph is in those fonts.
struct Type3Glyph {
    uint16_t font;
    uint8_t code;
};

/// What one job's printer has been given of a document's text. It stays there from page to page.
class QDPSFontDownload {
public:
    explicit QDPSFontDownload(const DeviceContext& printer);

    /// Sends what is missing. Nullopt when it cannot be sent now: inside a pattern's procedure, or when there are too
    /// many fonts.
    std::optional<Type3Glyph> QDPSType3AddGlyph(YRipPSDevice& device, const QDGlyphScaler& scaler, CodeKind kind,
                                                const ShownGlyph& glyph);

private:
    struct Key {
        const QDFontRec* font;
        CodeKind kind;
        uint32_t code;
        int16_t width;  ///< It shapes the glyphs of a substitute.
        bool verticalForm;

        auto operator<=>(const Key&) const = default;
    };

    struct Font {
        uint16_t number = 0;
        uint16_t glyphCount = 0;
        std::unordered_set<std::string> names;

        std::string newName(const std::string& wanted, uint32_t code);
    };

    Font* fontWithRoom(YRipPSDevice& device, const QDFontRec& font);

    /// Of the whole job, which may print several documents.
    std::shared_ptr<uint16_t> fontCount_;
    std::unordered_map<const QDFontRec*, Font> fonts_;  ///< The newest for each font of the document.
    std::map<Key, Type3Glyph> glyphs_;
};

/// The fonts of the job that is being printed; null when it was not started with any.
std::shared_ptr<QDPSFontDownload> downloadOf(QDDoc document, const DeviceContext& printer);

struct PlacedType3Glyph {
    Type3Glyph glyph;
    float x, y;  ///< In device pixels.
};

/// Shows glyphs at their places. `matrix` takes the em to the device, and `colour` is program text that sets the
/// colour.
void QDPSType3ShowText(YRipPSDevice& device, std::span<const PlacedType3Glyph> glyphs, const FloatMatrix& matrix,
                       std::string_view colour);

}  // namespace nimbrel
