// Turns colour-space objects into the records of a colour context.
#include "colour/colour_context.h"
#include "colour/functions/function.h"
#include "colour/profile_transform.h"
#include "document/resources/color_components.h"
#include "objects/streams/whole_stream.h"
#include "support/checked.h"
#include "support/complete.h"
#include "support/files/waiting.h"

namespace nimbrel {
namespace {

// An index travels in a 16-bit colour component, so no entry above 65535 could be reached. The
// limit also keeps `hival + 1` and the table size computed from it small.
constexpr int32_t maxHival = 65535;

/// Takes an array of exactly the right length, or a lone number for one value; otherwise `values` keep their defaults.
void QCDictGetFloats(QabObj dict, QUAtom key, std::span<float> values) {
    // The length must match exactly, so a short or long array changes nothing. Within an array of
    // the right length, an element that is not a number becomes 0 and not its default.
    const QabObj entry = get(dict, key);
    if (values.size() == 1 && isNumber(entry)) values[0] = *asNumber(entry);
    if (lengthOf(entry) != values.size()) return;
    for (size_t index = 0; index < values.size(); ++index) values[index] = asNumber(at(entry, index)).value_or(0);
}

ColorFamily familyOf(QabObj object) {
    if (isStream(object)) return ColorFamily::ICCBased;
    const QUAtom name = asName(isArray(object) ? at(object, 0) : object).value_or(QUAtomNull);
    if (name == atom::DeviceRGB || name == atom::RGB) return ColorFamily::DeviceRGB;
    if (name == atom::DeviceCMYK || name == atom::CMYK) return ColorFamily::DeviceCMYK;
    if (name == atom::CalGray) return ColorFamily::CalGray;
    if (name == atom::CalRGB) return ColorFamily::CalRGB;
    if (name == atom::Lab) return ColorFamily::Lab;
    if (name == atom::ICCBased) return ColorFamily::ICCBased;
    if (name == atom::Indexed || name == atom::I) return ColorFamily::Indexed;
    if (name == atom::Separation) return ColorFamily::Separation;
    if (name == atom::DeviceN) return ColorFamily::DeviceN;
    return ColorFamily::DeviceGray;
}

// The alternate must be parsed first, because its component count is handed over with the function
// object.
FunctionPtr readTint(QabObj function, const QCColorSpaceRec* alternate) {
    return isNull(function) ? nullptr : QDFunctionCreate(function, QCColorSpaceGetNumComps(alternate));
}

/// Works under the context's lock.
class ColorSpaceParser {
public:
    explicit ColorSpaceParser(QCColorContext& context) : context_(context) {}

    // Device families return the context's built-in records and skip the cache. The others are
    // cached by object, and base and alternate spaces come back through here, so nested spaces
    // share the cache too.
    const QCColorSpaceRec* parse(QabObj object) {
        const ColorFamily family = familyOf(object);
        if (family == ColorFamily::DeviceGray) return &context_.grayRec;
        if (family == ColorFamily::DeviceRGB) return &context_.rgbRec;
        if (family == ColorFamily::DeviceCMYK) return &context_.cmykRec;

        // Every array that names one profile stream is the same space.
        if (family == ColorFamily::ICCBased && isArray(object)) object = at(object, 1);
        // The key is taken after an ICCBased array has been replaced by its stream, so the array
        // and the bare stream find the same record. A record whose sources have changed is not
        // reused but parsed anew below.
        const ObjKey key(object);
        if (const auto known = context_.spaces.find(key);
            known != context_.spaces.end() && known->second.sources.areUnchanged())
            return known->second.record.get();

        // A space enters the cache only once it is complete, so one that refers to itself is not
        // found there. This limit is what ends such a recursion.
        const DepthGuard guard(depth_, limit::colourNesting, error::BadColorSpace);
        std::unique_ptr<QCColorSpaceRec> space;
        Sources sources = Sources::of([&] {
            space = std::make_unique<QCColorSpaceRec>();
            space->type = family;
            readParameters(*space, object);
        });
        // The entry is made only after reading has succeeded. Reading can raise, which would
        // otherwise leave an entry without a record, and nested calls add entries of their own to
        // the same map.
        QCColorContext::ParsedSpace& parsed = context_.spaces[key];
        // Callers and other records hold plain pointers to the old record, so it is set aside in
        // the context and not destroyed.
        if (parsed.record) context_.outdated.push_back(std::move(parsed.record));
        parsed = {std::move(space), std::move(sources)};
        return parsed.record.get();
    }

private:
    void readParameters(QCColorSpaceRec& space, QabObj object) {
        switch (space.type) {
            case ColorFamily::ICCBased: return readICCBased(space, object);
            case ColorFamily::Indexed: return readIndexed(space, object);
            case ColorFamily::Separation: return readSeparation(space, object);
            case ColorFamily::DeviceN: return readDeviceN(space, object);
            default: return readCalibration(space, at(object, 1));
        }
    }

    static void readCalibration(QCColorSpaceRec& space, QabObj dict) {
        QCDictGetFloats(dict, atom::WhitePoint, space.whitePoint);
        if (space.type == ColorFamily::Lab) return QCDictGetFloats(dict, atom::Range, space.labRange);
        // Gamma is a single number here, so only the first element is offered; a span of one is
        // what lets a lone number be accepted.
        if (space.type == ColorFamily::CalGray) return QCDictGetFloats(dict, atom::Gamma, {space.gamma.data(), 1});
        QCDictGetFloats(dict, atom::Gamma, space.gamma);
        QCDictGetFloats(dict, atom::Matrix, space.matrix);
    }

    // The order matters: N selects the default alternate, then the profile may change
    // `iccComponents`, and only then is the range built for the final count.
    void readICCBased(QCColorSpaceRec& space, QabObj stream) {
        space.iccComponents = checkedComponentCount(profileComponentCount(stream));
        space.iccDeclaredComponents = space.iccComponents;
        space.iccAlternate = has(stream, atom::Alternate) ? parse(get(stream, atom::Alternate))
                                                          : deviceSpaceWithComponents(&context_, space.iccComponents);
        space.iccProfile = sharedProfile(readWholeStream(stream, limit::colourDataBytes).value_or(Bytes{}));
        inspectProfile(space);

        for (int32_t component = 0; component < space.iccComponents; ++component)
            space.iccRange.insert(space.iccRange.end(), {0, 1});
        if (holdsLabValues(space) && space.iccComponents == 3) space.iccRange = {0, 100, -128, 127, -128, 127};
        // The file's Range must fit the count now in force. If N is 4 but a working profile has 3
        // channels, six numbers are needed, and an array of eight is ignored.
        QCDictGetFloats(stream, atom::Range, space.iccRange);
    }

    /// Where N and the profile disagree, a profile that works is believed.
    void inspectProfile(QCColorSpaceRec& space) const {
        Profile profile = Profile::fromBytes(*space.iccProfile);
        space.iccUnusable = !profile;
        if (!profile) return;

        space.iccIsLab = profile.holdsLab();
        const int32_t channels = profile.channels();
        if (channels == space.iccComponents) return;
        // The profile overrules N only if a transform to sRGB can really be built from it;
        // otherwise N and the alternate stay as they were. The channel count was read beforehand
        // because the profile is moved away here.
        space.iccUnusable = !QCSharedTransform::create(std::move(profile), Profile::sRGB());
        if (space.iccUnusable) return;
        space.iccComponents = channels;
        // The old alternate was chosen for N components, so it gives way to a device space with
        // the new count, if there is one.
        if (const QCColorSpaceRec* device = deviceSpaceWithComponents(&context_, channels)) space.iccAlternate = device;
    }

    // An existing entry is left alone, so for identical bytes the first copy is returned and the
    // new one is dropped.
    std::shared_ptr<const Bytes> sharedProfile(Bytes bytes) {
        auto profile = std::make_shared<const Bytes>(std::move(bytes));
        return context_.profiles.try_emplace(asText(*profile), profile).first->second;
    }

    // An array of the wrong length leaves the base null and `hival` 0, which `lookUp` turns into
    // black.
    void readIndexed(QCColorSpaceRec& space, QabObj array) {
        if (lengthOf(array) != 4) return;
        space.indexedBase = parse(at(array, 1));
        if (isInteger(at(array, 2))) space.hival = std::clamp(*asInt(at(array, 2)), 0, maxHival);

        const QabObj table = at(array, 3);
        // The size follows from `hival` and not from the data, so each index up to `hival` stays
        // inside the table even when the data is short. An RGB base with `hival` 255 gives 256 x 3
        // = 768 bytes.
        space.lookup.resize(checkedSize(QCColorSpaceGetNumComps(space.indexedBase), space.hival + 1));
        if (isStream(table))
            openStream(table)->read(space.lookup);
        else
            MemoryStream(asBytes(asString(table).value_or(""))).read(space.lookup);
    }

    void readSeparation(QCColorSpaceRec& space, QabObj array) {
        space.colorant = asName(at(array, 1)).value_or(0);
        space.sepAlternate = parse(at(array, 2));
        space.sepTint = readTint(at(array, 3), space.sepAlternate);
    }

    // Only the number of colourant names is kept, not the names. A count outside the permitted
    // range raises before anything else is parsed.
    void readDeviceN(QCColorSpaceRec& space, QabObj array) {
        space.devnCount = checkedComponentCount(QabArrayLength(at(array, 1)));
        space.devnAlternate = parse(at(array, 2));
        space.devnTint = readTint(at(array, 3), space.devnAlternate);
    }

    // Colours and the tint buffers in `applyTint` hold `maxColorComponents` values, so a larger
    // count must not get into a record.
    static int32_t checkedComponentCount(int32_t count) {
        require(count >= 1 && count <= maxColorComponents, error::BadColorSpace);
        return count;
    }

    QCColorContext& context_;
    // Counts the nested `parse` calls of one parser; each call of `QCColorSpaceFromObj` starts
    // again from 0.
    int depth_ = 0;
};

}  // namespace

// The lock is taken inside the callable, so it is released whenever the callable is left, also by
// an exception, and `waitingUnlocked` itself runs without it. Nested spaces go through `parse`
// directly and do not lock again.
const QCColorSpaceRec* QCColorSpaceFromObj(QCColorContext* context, QabObj object) {
    return waitingUnlocked([&] {
        const std::lock_guard lock(context->lock);
        return ColorSpaceParser(*context).parse(object);
    });
}

}  // namespace nimbrel
