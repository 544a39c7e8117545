/*
 * Writes symbol dictionaries and text regions: plain header fields first, then one arithmetic code
 * stream appended to the same vector. Both encoders build on a common coder for symbol numbers and
 * refinements, and each segment gets a fresh one, so no statistics carry over. Heights, widths,
 * strips and columns are coded as differences from the one before. That makes order matter:
 * symbols of equal height must be adjacent in a dictionary, and instances of one strip adjacent in
 * a text region.
 */
#include "jbig2/encode/symbol_coding.h"

#include <algorithm>
#include <tuple>

#include "jbig2/encode/bitmap_coders.h"
#include "support/bytes.h"

namespace nimbrel::jbig2 {
namespace {

// A strip is 8 rows high, and the flags hold the exponent 3 rather than the height. Changing it
// changes both stripOf and the row offsets within a strip.
constexpr int stripHeightExponent = 3;
constexpr int32_t stripHeight = 1 << stripHeightExponent;
constexpr uint16_t textRegionFlags = 1 << textRefinesBit | stripHeightExponent << textStripShift |
                                     int(Corner::TopLeft) << textCornerShift |
                                     int(Combination::Xor) << textOperatorShift;

/// What a refining dictionary and a text region both code. The contexts have the names that T.88 gives them.
class SymbolReferenceCoder {
protected:
    // data_ has to stay the first member, because memory() reads it while iaid_ and refinement_
    // are initialised. The numbers are sized for the symbols of the whole plan, not just for those
    // of one dictionary.
    SymbolReferenceCoder(Vector<uint8_t>& data, const SymbolPlan& plan)
        : data_(data), plan_(plan), mq_(data), iaid_(plan.symbolCount(), memory()), refinement_(memory()) {}

    Memory memory() const { return data_.get_allocator().resource(); }

    void encodeId(SymbolId symbol) { iaid_.encode(mq_, plan_.numberOf(symbol)); }

    void encodeRefinement(const Bitmap& bitmap, SymbolId reference, int32_t dx, int32_t dy) {
        mq_.encodeInteger(iardx_, dx);
        mq_.encodeInteger(iardy_, dy);
        refinement_.encode(mq_, bitmap, plan_.bitmapOf(reference));
    }

    Vector<uint8_t>& data_;
    const SymbolPlan& plan_;
    JB2_MQ_Encoder mq_;

private:
    SymbolIdCoder iaid_;
    RefinementCoder refinement_;
    IntegerContexts iardx_{}, iardy_{};
};

class JB2_Symbol_Dict_Encoder : SymbolReferenceCoder {
public:
    JB2_Symbol_Dict_Encoder(Vector<uint8_t>& data, const SymbolPlan& plan, uint32_t templateNumber)
        : SymbolReferenceCoder(data, plan), template_(templateNumber), generic_(templateNumber, memory()) {}

    void encode(Dictionary which) {
        const bool refines = which == Dictionary::Refined;
        const Vector<JB2_Symbol>& symbols = refines ? plan_.refined : plan_.base;
        // With 3 base and 2 refined symbols, the refined dictionary announces 5 exported symbols
        // and 2 new ones.
        const uint32_t exported = refines ? plan_.symbolCount() : symbols.size();

        appendBigEndian(data_, refines << dictionaryRefinesBit | template_ << dictionaryTemplateShift, 2);
        generic_.appendAdaptivePixels(data_);
        if (refines) RefinementCoder::appendAdaptivePixels(data_);
        appendBigEndian(data_, exported, 4);
        appendBigEndian(data_, symbols.size(), 4);

        encodeHeightClasses(symbols);
        // The runs of symbols that are kept back and exported: none, and then all.
        mq_.encodeInteger(iaex_, 0);
        // A zero-length second run is left out, so an empty dictionary codes only the first.
        if (exported > 0) mq_.encodeInteger(iaex_, exported);
        mq_.finish();
    }

private:
    // Each stretch of equal height becomes one class, closed by an out-of-band width. Symbols of 7
    // x 10, 9 x 10 and 5 x 12 code the height step 10, widths 7 and 2, the end, then the height
    // step 2, width 5 and the end.
    void encodeHeightClasses(const Vector<JB2_Symbol>& symbols) {
        int32_t height = 0;
        for (auto symbol = symbols.begin(); symbol != symbols.end();) {
            mq_.encodeInteger(iadh_, symbol->bitmap->height() - height);
            height = symbol->bitmap->height();
            for (int32_t width = 0; symbol != symbols.end() && symbol->bitmap->height() == height; ++symbol) {
                mq_.encodeInteger(iadw_, symbol->bitmap->width() - width);
                width = symbol->bitmap->width();
                encodeBitmap(*symbol);
            }
            mq_.encodeOutOfBand(iadw_);
        }
    }

    void encodeBitmap(const JB2_Symbol& symbol) {
        if (!symbol.reference) return generic_.encode(mq_, *symbol.bitmap);
        // The symbol is made of one refined instance of its reference. Both share their top left
        // corner, so the offsets are 0.
        mq_.encodeInteger(iaai_, 1);
        encodeId(*symbol.reference);
        encodeRefinement(*symbol.bitmap, *symbol.reference, 0, 0);
    }

    uint32_t template_;
    GenericCoder generic_;
    IntegerContexts iadh_{}, iadw_{}, iaai_{}, iaex_{};
};

// Row 13 falls into strip 1, and encodeInstance then codes the remaining 5.
int32_t stripOf(const JB2_Symbol_Instance& instance) { return instance.component->top / stripHeight; }

class JB2_Text_Region_Encoder : SymbolReferenceCoder {
public:
    JB2_Text_Region_Encoder(Vector<uint8_t>& data, const SymbolPlan& plan) : SymbolReferenceCoder(data, plan) {}

    void encode() {
        const Vector<JB2_Symbol_Instance>& instances = plan_.instances;
        appendBigEndian(data_, textRegionFlags, 2);
        RefinementCoder::appendAdaptivePixels(data_);
        appendBigEndian(data_, instances.size(), 4);

        int32_t strip = instances.empty() ? 0 : stripOf(instances.front());
        int32_t firstLeft = 0;
        // A decoder negates this first value, so it starts at the strip of the first instance. The
        // first step in the loop is then 0.
        mq_.encodeInteger(iadt_, -strip);
        for (auto instance = instances.begin(); instance != instances.end();) {
            mq_.encodeInteger(iadt_, stripOf(*instance) - strip);
            // The first instance of a strip is placed relative to the first one of the strip
            // before, not to the last instance drawn.
            mq_.encodeInteger(iafs_, instance->component->left - firstLeft);
            strip = stripOf(*instance);
            firstLeft = instance->component->left;
            int32_t right = encodeInstance(*instance);
            while (++instance != instances.end() && stripOf(*instance) == strip) {
                // The gap counts from the last column covered: a symbol at column 10 that is 5
                // wide ends at 14, so a next one at 17 codes 3.
                mq_.encodeInteger(iads_, instance->component->left - right);
                right = encodeInstance(*instance);
            }
            mq_.encodeOutOfBand(iads_);
        }
        mq_.finish();
    }

private:
    /// Returns the last column that the instance covers.
    int32_t encodeInstance(const JB2_Symbol_Instance& instance) {
        const JB2_Component& component = *instance.component;
        const Bitmap& symbol = plan_.bitmapOf(instance.symbol);
        mq_.encodeInteger(iait_, component.top % stripHeight);
        encodeId(instance.symbol);
        mq_.encodeInteger(iari_, instance.refine);
        // Here the decoder draws the symbol itself, so the symbol's width moves the position on,
        // even where the component's differs.
        if (!instance.refine) return component.left + symbol.width() - 1;

        // Either difference may be negative. The shifts below round down, as a decoder does: for
        // -1 it moves the symbol by -1, and the offset of 1 cancels that, whereas a division would
        // give 0.
        const int32_t wider = component.width() - symbol.width(), taller = component.height() - symbol.height();
        mq_.encodeInteger(iardw_, wider);
        mq_.encodeInteger(iardh_, taller);
        // A decoder centres the symbol; the offsets take it back to the corner.
        encodeRefinement(component.bitmap, instance.symbol, -(wider >> 1), -(taller >> 1));
        return component.left + component.width() - 1;
    }

    IntegerContexts iadt_{}, iafs_{}, iads_{}, iait_{}, iari_{}, iardw_{}, iardh_{};
};

}  // namespace

void JB2_Symbol_Dict_Encode(Vector<uint8_t>& data, const SymbolPlan& plan, Dictionary which, uint32_t templateNumber) {
    JB2_Symbol_Dict_Encoder(data, plan, templateNumber).encode(which);
}

void JB2_Text_Region_Encoder_Encode(Vector<uint8_t>& data, SymbolPlan& plan) {
    // The encoder ends a strip as soon as stripOf changes, so the sort has to use the same
    // function as its first key. The order among overlapping instances doesn't affect the page,
    // since they are combined by XOR.
    std::ranges::sort(plan.instances, {}, [](const JB2_Symbol_Instance& instance) {
        return std::tuple(stripOf(instance), instance.component->left, instance.component->top);
    });
    JB2_Text_Region_Encoder(data, plan).encode();
}

}  // namespace nimbrel::jbig2
