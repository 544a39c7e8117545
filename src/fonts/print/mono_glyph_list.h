#pragma once

#include "render/frontend/renderer.h"

namespace nimbrel {

/// Gathers the one-bit bitmaps of a run's glyphs, and fills them together.
class QDMonoGlyphList {
public:
    /// Glyphs outside `area` are passed over.
    explicit QDMonoGlyphList(const YRipIRect& area) : area_(area) {}

    /// Copies the bitmap's bits.
    void add(const GlyphBitmap& bitmap);

    /// `text` prints the run. A run that is very high takes several bitmaps, which all bring it along.
    void flush(YRipRenderer& renderer, const std::shared_ptr<const RecordedText>& text);

private:
    struct Entry {
        GlyphBitmap bitmap;
        Bytes bits;
    };
    YRipIRect area_;
    std::vector<Entry> entries_;
};

}  // namespace nimbrel
