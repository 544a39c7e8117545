// The transform cache of a colour context, and the conversions of single colours that go through it.
#include "colour/colour_context.h"

#include "colour/device_colour.h"
#include "colour/profile_transform.h"

namespace nimbrel {
namespace {

using Kind = QCColorTransform::Kind;

// The tests run in sequence on the updated pointer, so a gray default that is itself DeviceRGB
// moves on to the RGB default. An RGB default that is DeviceGray stays as it is, because the gray
// test has already passed.
const QCColorSpaceRec* withDefaults(const QCColorSpaceRec* space, const DefaultSpaces& defaults) {
    if (space->type == ColorFamily::DeviceGray && defaults.gray) space = defaults.gray;
    if (space->type == ColorFamily::DeviceRGB && defaults.rgb) space = defaults.rgb;
    if (space->type == ColorFamily::DeviceCMYK && defaults.cmyk) space = defaults.cmyk;
    return space;
}

/// The alternate of an ICC space, unless it would need a lookup or a tint transform of its own.
const QCColorSpaceRec* plainAlternate(const QCColorSpaceRec& space) {
    return space.iccAlternate && !isSpecialFamily(space.iccAlternate->type) ? space.iccAlternate : nullptr;
}

// Steps down the alternates of an ICC space until one is usable. When no plain alternate is left,
// the unusable space itself is returned, and linking has to cope with it.
const QCColorSpaceRec* withUsableProfile(const QCColorSpaceRec* space) {
    while (space->iccUnusable && plainAlternate(*space)) space = space->iccAlternate;
    return space;
}

// Reduces a source to a space outside the special families, so the transform needs no lookup or
// tint step.
const QCColorSpaceRec* effectiveSource(const QCColorContext& context, const QCColorSpaceRec* space) {
    while (space && isSpecialFamily(space->type)) space = underlyingSpace(*space);
    // A missing source, or a special space without an underlying one, counts as gray.
    if (!space) return &context.grayRec;
    const QCColorSpaceRec* substitute = withDefaults(space, context.defaults);
    // A default space from a special family is passed over in favour of the device space it was to
    // replace.
    return withUsableProfile(isSpecialFamily(substitute->type) ? space : substitute);
}

// Compares by content and not by record address, so two calibrated spaces parsed from different
// objects can share one transform.
bool haveSameProfile(const QCColorSpaceRec& a, const QCColorSpaceRec& b) {
    if (a.type != b.type) return false;
    if (a.type == ColorFamily::ICCBased) return a.iccProfile == b.iccProfile;
    return a.whitePoint == b.whitePoint && a.gamma == b.gamma && a.matrix == b.matrix;
}

/// Takes over the profile transform of a cached record that has the same profiles.
bool shareCachedTransform(const QCColorContext& context, QCColorTransform& transform) {
    for (const QCColorContext::CacheEntry& entry : context.cache) {
        const QCColorTransform& other = *entry.transform;
        // Entries without a shared transform, such as those using device formulas, have nothing to
        // lend. The destination is matched by address, unlike the source.
        if (other.shared && other.dest == transform.dest && haveSameProfile(*other.source, *transform.source)) {
            transform.shared = other.shared;
            // Both flags must travel with the transform, since they tell whether sRGB stands in
            // for one of its ends.
            transform.throughRGB = other.throughRGB;
            transform.fromRGB = other.fromRGB;
            return true;
        }
    }
    return false;
}

// On failure `shared` stays null, which callers take as the sign to try another route.
bool linkProfiles(QCColorTransform& transform, Profile dest) {
    transform.shared = QCSharedTransform::create(QCColorSpaceOpenProfile(*transform.source), std::move(dest));
    return transform.shared != nullptr;
}

/// Finds a way from the record's source to its destination, falling back on the alternates of an ICC source.
bool linkDirectly(const QCColorContext& context, QCColorTransform& transform) {
    // For each candidate the cheap ways come first: device formulas need no profile, a cached
    // transform needs no new link, and profiles are opened last.
    for (const QCColorSpaceRec* source = transform.source; source; source = plainAlternate(*source)) {
        // The record must name the space that was linked in the end, which may be an alternate.
        transform.source = source;
        if (isDeviceFamily(source->type) && QCColorSpaceBaseIsDevice(transform.dest)) {
            transform.kind = Kind::DeviceFormulas;
            return true;
        }
        if (shareCachedTransform(context, transform)) return true;
        if (linkProfiles(transform, QCColorSpaceOpenProfile(*transform.dest))) return true;
    }
    return false;
}

QCColorTransform QCColorTransformBuild(const QCColorContext& context, const QCColorSpaceRec* source,
                                       const QCColorSpaceRec* dest) {
    // The record keeps the requested source beside the reduced one that the linking works from.
    QCColorTransform transform{effectiveSource(context, source), withUsableProfile(dest), source, Kind::Profile};
    if (takesLabFormula(transform)) return transform;
    // The attempt runs on a copy because linkDirectly moves the source along the alternates even
    // when it fails. The steps below need the source as it was.
    if (QCColorTransform direct = transform; linkDirectly(context, direct)) return direct;
    // Without a direct link, the source is linked to sRGB, and `throughRGB` records that the
    // destination has still to be reached from there.
    transform.throughRGB = linkProfiles(transform, Profile::sRGB());
    // If the source cannot be linked to sRGB either, a Lab destination is linked from sRGB
    // instead. Should that fail too, the record is returned with `shared` null.
    if (!transform.shared && QCColorSpaceIsLab(transform.dest)) {
        transform.shared = QCSharedTransform::create(Profile::sRGB(), QCColorSpaceOpenProfile(*transform.dest));
        transform.fromRGB = transform.shared != nullptr;
    }
    return transform;
}

/// The caller holds the context's lock.
const QCColorTransform& cachedTransform(QCColorContext& context, const QCColorSpaceRec* source,
                                        const QCColorSpaceRec* dest) {
    // The key is the pair of addresses as requested, before defaults or alternates are applied.
    for (const QCColorContext::CacheEntry& entry : context.cache)
        if (entry.source == source && entry.dest == dest) return *entry.transform;

    // The transform is built before a slot is chosen, since building searches the cache for
    // something to share. An exception here leaves the cache as it was.
    auto transform =
        std::make_unique<QCColorTransform>(complete([&] { return QCColorTransformBuild(context, source, dest); }));
    // While the ring grows, `cacheNext` is the index of the slot just added. Once it is full, the
    // new entry destroys the oldest: pair 257 replaces the one in slot 0. Growing the vector
    // leaves earlier transforms at their addresses, because the entries hold them by pointer.
    if (context.cache.size() < QCColorContext::cacheSize) context.cache.emplace_back();
    QCColorContext::CacheEntry& entry = context.cache[context.cacheNext];
    entry = {source, dest, std::move(transform)};
    context.cacheNext = (context.cacheNext + 1) % QCColorContext::cacheSize;
    return *entry.transform;
}

}  // namespace

// The caller owns the result and must give it to QCColorContextFree.
QCColorContext* QCColorContextCreate() { return std::make_unique<QCColorContext>().release(); }

void QCColorContextFree(QCColorContext* context) { std::default_delete<QCColorContext>()(context); }

// The records are members of the context and live as long as it does.
const QCColorSpaceRec* deviceSpaceWithComponents(const QCColorContext* context, int32_t components) {
    switch (components) {
        case 1: return &context->grayRec;
        case 3: return &context->rgbRec;
        case 4: return &context->cmykRec;
        default: return nullptr;
    }
}

// The context borrows the three records, so they must outlive their use as defaults. The lock
// keeps a reader from seeing a mixture of old and new ones.
void QCColorContextSetDefaultSpaces(QCColorContext* context, const DefaultSpaces& spaces) {
    const std::lock_guard lock(context->lock);
    context->defaults = spaces;
}

DefaultSpaces QCColorContextGetDefaultSpaces(const QCColorContext* context) {
    const std::lock_guard lock(context->lock);
    return context->defaults;
}

// The lock is released on return, so pairs added by other threads also count towards the
// replacement of this record.
const QCColorTransform* QCColorTransformGet(QCColorContext* context, const QCColorSpaceRec* source,
                                            const QCColorSpaceRec* dest) {
    const std::lock_guard lock(context->lock);
    return &cachedTransform(*context, source, dest);
}

// The copy is made before the guard is destroyed, so no other thread can replace the entry midway.
QCColorTransform copyOfTransform(QCColorContext* context, const QCColorSpaceRec* source, const QCColorSpaceRec* dest) {
    const std::lock_guard lock(context->lock);
    return cachedTransform(*context, source, dest);
}

QCColorValue QCColorConvert(QCColorContext* context, const QCColorSpaceRec* source, const QCColorValue& color,
                            const QCColorSpaceRec* dest) {
    // With either space missing, the colour comes back unconverted.
    if (!source || !dest) return color;
    QCColorValue working = color;
    // Defaults are applied before the cache is searched, so a newly set default forms a new key
    // and takes effect at once. The getter releases the lock before copyOfTransform takes it;
    // holding it across both would deadlock, as std::mutex is not recursive.
    const QCColorSpaceRec* space =
        withDefaults(resolveSpecialSpaces(source, working), QCColorContextGetDefaultSpaces(context));
    // Device formulas need no record, so these conversions leave the cache alone.
    if (isDeviceFamily(space->type) && QCColorSpaceBaseIsDevice(dest))
        return QCDeviceColorConvert(space->type, dest->type, working);

    // Works on a copy because the lock is no longer held while the colour is converted.
    const QCColorTransform transform = copyOfTransform(context, space, dest);
    return QCColorTransformApply(&transform, working);
}

// Since the source is the DeviceGray record, a default gray space applies here as well.
QCColorValue QCColorConvertFromGray(QCColorContext* context, const QCColorValue& color, const QCColorSpaceRec* dest) {
    return QCColorConvert(context, &context->grayRec, color, dest);
}

QCColorValue QCColorConvertFromRGB(QCColorContext* context, const QCColorValue& color, const QCColorSpaceRec* dest) {
    return QCColorConvert(context, &context->rgbRec, color, dest);
}

QCColorValue QCColorConvertFromCMYK(QCColorContext* context, const QCColorValue& color, const QCColorSpaceRec* dest) {
    return QCColorConvert(context, &context->cmykRec, color, dest);
}

uint8_t QCColorConvertToGray8(QCColorContext* context, const QCColorSpaceRec* source, const QCColorValue& color) {
    return QCColorConvert(context, source, color, &context->grayRec).byte(0);
}

// With a null source the first three components are taken as they stand, as if they were already
// RGB.
std::array<uint8_t, 3> QCColorConvertToRGB8(QCColorContext* context, const QCColorSpaceRec* source,
                                            const QCColorValue& color) {
    const QCColorValue rgb = QCColorConvert(context, source, color, &context->rgbRec);
    return {rgb.byte(0), rgb.byte(1), rgb.byte(2)};
}

std::array<uint8_t, 4> QCColorConvertToCMYK8(QCColorContext* context, const QCColorSpaceRec* source,
                                             const QCColorValue& color) {
    const QCColorValue cmyk = QCColorConvert(context, source, color, &context->cmykRec);
    return {cmyk.byte(0), cmyk.byte(1), cmyk.byte(2), cmyk.byte(3)};
}

}  // namespace nimbrel
