// Parsed colour spaces, and what can be asked of them.
#pragma once

#include <nimbrel/types.h>

#include <span>
#include <vector>

#include "colour/colour_value.h"
#include "support/bytes.h"

namespace nimbrel {

struct QDFunctionRec;

/// The families of ISO 32000-1, 8.6. Pattern and unknown families count as DeviceGray.
enum class ColorFamily : uint32_t {
    DeviceGray,
    DeviceRGB,
    DeviceCMYK,
    CalGray,
    CalRGB,
    Lab,
    ICCBased,
    Indexed,
    Separation,
    DeviceN,
};

constexpr bool isDeviceFamily(ColorFamily family) { return family <= ColorFamily::DeviceCMYK; }

/// The families that are defined by way of another space.
constexpr bool isSpecialFamily(ColorFamily family) { return family >= ColorFamily::Indexed; }

/// A parsed colour space. Records belong to a colour context, which makes one for each colour-space object, and
/// never change; the records that they point to belong to the same context.
struct QCColorSpaceRec {
    ColorFamily type = ColorFamily::DeviceGray;

    std::array<float, 3> whitePoint{1, 1, 1};
    std::array<float, 3> gamma{1, 1, 1};
    std::array<float, 9> matrix{1, 0, 0, 0, 1, 0, 0, 0, 1};
    std::array<float, 4> labRange{-100, 100, -100, 100};

    int32_t iccComponents = 0;
    int32_t iccDeclaredComponents = 0;        ///< N, which the profile may overrule
    std::vector<float> iccRange;              ///< a minimum and a maximum for each component
    std::shared_ptr<const Bytes> iccProfile;  ///< shared by the records whose profiles are identical
    const QCColorSpaceRec* iccAlternate = nullptr;
    bool iccUnusable = false;  ///< colours are converted as those of `iccAlternate`
    bool iccIsLab = false;     ///< the profile takes Lab values

    QUAtom colorant = 0;
    const QCColorSpaceRec* sepAlternate = nullptr;
    std::shared_ptr<const QDFunctionRec> sepTint;  ///< null when the function is faulty

    int32_t devnCount = 0;
    const QCColorSpaceRec* devnAlternate = nullptr;
    std::shared_ptr<const QDFunctionRec> devnTint;  ///< null when the function is faulty

    const QCColorSpaceRec* indexedBase = nullptr;  ///< null when the array is malformed; all colours are then black
    int32_t hival = 0;
    Bytes lookup;  ///< hival + 1 colours of the base space
};

/// The components of a colour in this space; 0 for null.
int32_t QCColorSpaceGetNumComps(const QCColorSpaceRec* space);

/// The base of an Indexed space, the alternate of a Separation or DeviceN space, and otherwise null.
const QCColorSpaceRec* underlyingSpace(const QCColorSpaceRec& space);

/// The components of the space in which the chain of base and alternate spaces ends; 0 when it is broken.
int32_t QCColorSpaceGetBaseNumComps(const QCColorSpaceRec* space);

/// The family of the underlying space where there is one, and otherwise the space's own.
ColorFamily QCColorSpaceGetBaseFamily(const QCColorSpaceRec* space);
bool QCColorSpaceBaseIsDevice(const QCColorSpaceRec* space);

bool QCColorSpaceIsIndexed(const QCColorSpaceRec* space);
bool QCColorSpaceIsLab(const QCColorSpaceRec* space);
bool QCColorSpaceIsICCWithLabAlternate(const QCColorSpaceRec* space);

/// True for the colourant None, which paints nothing.
bool QCColorSpaceIsSeparationNone(const QCColorSpaceRec* space);

const QCColorSpaceRec* QCColorSpaceGetIndexedBase(const QCColorSpaceRec* space);
int32_t QCColorSpaceGetHival(const QCColorSpaceRec* space);
int32_t QCColorSpaceGetLookupLength(const QCColorSpaceRec* space);

/// Copies the lookup table to `out`, which has room for QCColorSpaceGetLookupLength bytes.
void QCColorSpaceCopyLookup(const QCColorSpaceRec* space, uint8_t* out);

/// The component values that the smallest and the largest sample of an image stand for.
struct DecodeRange {
    int32_t min = 0;
    int32_t max = fullComponent;

    /// The component that an 8-bit sample stands for.
    uint16_t decode(uint8_t sample) const {
        const int64_t value = min + (int64_t{max} - min) * sample / 255;
        return static_cast<uint16_t>(std::clamp<int64_t>(value, 0, fullComponent));
    }

    bool operator==(const DecodeRange&) const = default;
};

/// The default range of one component. That of an Indexed space runs to hival as a 16.16 number.
DecodeRange defaultDecodeRange(const QCColorSpaceRec& space, int32_t component);

/// The default range of every component.
std::vector<DecodeRange> QCColorSpaceGetDefaultDecode(const QCColorSpaceRec* space);

/// True when the components of the space are L, a and b.
bool holdsLabValues(const QCColorSpaceRec& space);

/// Puts a number that a file gives for `component` on the scale of QCColorValue, without limiting it.
double componentScale(const QCColorSpaceRec& space, int32_t component, double value);

/// Encodes a number that a file gives for `component`, limited to what the space allows.
uint16_t encodeComponent(const QCColorSpaceRec& space, int32_t component, double value);

/// Makes a colour from the numbers that a file gives. More than 64 of them count as none.
QCColorValue QCColorFromFloats(std::span<const float> components, const QCColorSpaceRec* space);
QCColorValue QCColorFromFixed(std::span<const QUFixed> components, const QCColorSpaceRec* space);

}  // namespace nimbrel
