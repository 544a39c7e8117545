// The owner of a document's parsed colour spaces and of the transforms between them.
#pragma once

#include <nimbrel/types.h>

#include <mutex>
#include <string_view>
#include <unordered_map>

#include "colour/colour_transform.h"
#include "objects/access.h"
#include "objects/sources.h"
#include "support/bytes.h"

namespace nimbrel {

/// The spaces that stand in for the device spaces (ISO 32000-1, 8.6.5.6); each may be null.
struct DefaultSpaces {
    const QCColorSpaceRec* gray = nullptr;
    const QCColorSpaceRec* rgb = nullptr;
    const QCColorSpaceRec* cmyk = nullptr;
};

/// The colour state of one document: its parsed colour spaces and the transforms between them.
/// Several threads may use one context.
struct QCColorContext {
    static constexpr size_t cacheSize = 256;

    const QCColorSpaceRec grayRec{.type = ColorFamily::DeviceGray};
    const QCColorSpaceRec rgbRec{.type = ColorFamily::DeviceRGB};
    const QCColorSpaceRec cmykRec{.type = ColorFamily::DeviceCMYK};
    DefaultSpaces defaults;

    /// A ring of the newest transforms; `cacheNext` is the slot that the next one takes.
    struct CacheEntry {
        const QCColorSpaceRec* source;
        const QCColorSpaceRec* dest;
        std::unique_ptr<QCColorTransform> transform;
    };
    std::vector<CacheEntry> cache;
    size_t cacheNext = 0;

    /// The parsed records, by their object.
    struct ParsedSpace {
        std::unique_ptr<QCColorSpaceRec> record;
        Sources sources;
    };
    std::unordered_map<ObjKey, ParsedSpace> spaces;
    /// Those whose objects have changed since. What was made with them keeps their addresses.
    std::vector<std::unique_ptr<QCColorSpaceRec>> outdated;

    /// The embedded profiles by their bytes, so that repeated ones share their transforms.
    std::unordered_map<std::string_view, std::shared_ptr<const Bytes>> profiles;

    mutable std::mutex lock;
};

QCColorContext* QCColorContextCreate();

/// Frees the context with all its spaces and transforms. Null is ignored.
void QCColorContextFree(QCColorContext* context);

inline const QCColorSpaceRec* QCColorContextGetGraySpace(const QCColorContext* context) { return &context->grayRec; }
inline const QCColorSpaceRec* QCColorContextGetRGBSpace(const QCColorContext* context) { return &context->rgbRec; }
inline const QCColorSpaceRec* QCColorContextGetCMYKSpace(const QCColorContext* context) { return &context->cmykRec; }

/// The device space with 1, 3 or 4 components; null for any other count.
const QCColorSpaceRec* deviceSpaceWithComponents(const QCColorContext* context, int32_t components);

/// Transforms that are already cached keep the spaces that they were built with.
void QCColorContextSetDefaultSpaces(QCColorContext* context, const DefaultSpaces& spaces);
DefaultSpaces QCColorContextGetDefaultSpaces(const QCColorContext* context);

/// Returns the record of a colour-space name, array or ICC profile stream: never null, and the same one for the
/// same object. Raises for a space that is malformed, refers to itself or has more than 64 components.
const QCColorSpaceRec* QCColorSpaceFromObj(QCColorContext* context, QabObj object);

/// Returns the transform between two spaces, building it on first use. The record is valid until 256 further pairs
/// have entered the cache.
const QCColorTransform* QCColorTransformGet(QCColorContext* context, const QCColorSpaceRec* source,
                                            const QCColorSpaceRec* dest);

/// As QCColorTransformGet, for callers that keep the transform while other colours are converted.
QCColorTransform copyOfTransform(QCColorContext* context, const QCColorSpaceRec* source, const QCColorSpaceRec* dest);

/// Converts one colour, honouring the context's present default spaces.
QCColorValue QCColorConvert(QCColorContext* context, const QCColorSpaceRec* source, const QCColorValue& color,
                            const QCColorSpaceRec* dest);

QCColorValue QCColorConvertFromGray(QCColorContext* context, const QCColorValue& color, const QCColorSpaceRec* dest);
QCColorValue QCColorConvertFromRGB(QCColorContext* context, const QCColorValue& color, const QCColorSpaceRec* dest);
QCColorValue QCColorConvertFromCMYK(QCColorContext* context, const QCColorValue& color, const QCColorSpaceRec* dest);

uint8_t QCColorConvertToGray8(QCColorContext* context, const QCColorSpaceRec* source, const QCColorValue& color);
std::array<uint8_t, 3> QCColorConvertToRGB8(QCColorContext* context, const QCColorSpaceRec* source,
                                            const QCColorValue& color);
std::array<uint8_t, 4> QCColorConvertToCMYK8(QCColorContext* context, const QCColorSpaceRec* source,
                                             const QCColorValue& color);

}  // namespace nimbrel
