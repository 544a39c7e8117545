// The record of procedures through which hosts reach colour spaces and conversion.
#include <nimbrel/colour.h>

#include <cstring>

#include "colour/colour_context.h"
#include "support/error.h"

namespace nimbrel {
namespace {

// Handles are the record pointers themselves under another type. A null context is refused here,
// whereas the overloads for spaces and transforms let null through to the function that is called.
QCColorContext* record(QUClrContext context) {
    require(context != nullptr);
    return reinterpret_cast<QCColorContext*>(context);
}
const QCColorSpaceRec* record(QUClrSpace space) { return reinterpret_cast<const QCColorSpaceRec*>(space); }
const QCColorTransform* record(QUClrTransform transform) {
    return reinterpret_cast<const QCColorTransform*>(transform);
}

// The components go into the inline part of the colour, so the public array may have at most
// `inlineComponents` elements. Components beyond it read as 0.
QCColorValue record(QUClrValue color) {
    QCColorValue value;
    std::ranges::copy(color.components, value.data());
    return value;
}

QUClrContext handle(QCColorContext* context) { return reinterpret_cast<QUClrContext>(context); }
QUClrSpace handle(const QCColorSpaceRec* space) { return reinterpret_cast<QUClrSpace>(space); }
QUClrTransform handle(const QCColorTransform* transform) { return reinterpret_cast<QUClrTransform>(transform); }

// Copies as many components as the public array holds; later ones do not reach the host.
QUClrValue handle(const QCColorValue& color) {
    QUClrValue value;
    std::copy_n(color.data(), std::size(value.components), value.components);
    return value;
}

// Numbers and objects are the same on both sides.
QabObj record(QabObj object) { return object; }
int32_t handle(int32_t number) { return number; }

/// A slot that only translates the arguments and the result of an internal function. Its signature is deduced from the
/// slot that it is put in.
template <auto Function, class Result, class... Arguments>
Result forward(Arguments... arguments) {
    // Overload resolution picks the `record` for each argument and the `handle` for the result, so
    // a new handle type needs both overloads. The arguments are translated inside the callable, so
    // that a refused null context is raised within `guarded`.
    return guarded([&] { return Result(handle(Function(record(arguments)...))); });
}

template <auto Function, class Number>
QUClrValue colorFromNumbers(const Number* numbers, int32_t count, QUClrSpace space) {
    return guarded([&] {
        // A null pointer or a count of 0 or less becomes an empty span. Without the test, a count
        // of -3 would turn into an enormous `size_t`.
        return handle(Function({numbers, size_t(numbers && count > 0 ? count : 0)}, record(space)));
    });
}

// The number of bytes written is the size of what `Function` returns, so `out` must have room for
// all of that result. A null `out` is refused before any conversion is done.
template <auto Function>
void convertToBytes(QUClrContext context, QUClrSpace source, QUClrValue color, uint8_t* out) {
    guarded([&] {
        require(out != nullptr);
        const auto bytes = Function(record(context), record(source), record(color));
        std::memcpy(out, &bytes, sizeof bytes);
    });
}

// Writes a minimum and a maximum for each component, and at least four pairs in all. `pairs`
// therefore needs room for twice the component count or for eight numbers, whichever is more.
void getDefaultDecode(QUClrSpace space, int32_t* pairs) {
    guarded([&] {
        require(pairs != nullptr);
        std::vector<DecodeRange> ranges = QCColorSpaceGetDefaultDecode(record(space));
        // The added pairs are default ranges: a space with one component yields its own pair and
        // then three times 0 and 65535.
        ranges.resize(std::max<size_t>(ranges.size(), 4));
        for (const DecodeRange& range : ranges) {
            *pairs++ = range.min;
            *pairs++ = range.max;
        }
    });
}

// The context must not be null, but null spaces are handed on as they are.
void setDefaultSpaces(QUClrContext context, QUClrSpace gray, QUClrSpace rgb, QUClrSpace cmyk) {
    guarded([&] { QCColorContextSetDefaultSpaces(record(context), {record(gray), record(rgb), record(cmyk)}); });
}

// A host may pass null for each space that it does not want; the context is required.
void getDefaultSpaces(QUClrContext context, QUClrSpace* gray, QUClrSpace* rgb, QUClrSpace* cmyk) {
    guarded([&] {
        const DefaultSpaces spaces = QCColorContextGetDefaultSpaces(record(context));
        if (gray) *gray = handle(spaces.gray);
        if (rgb) *rgb = handle(spaces.rgb);
        if (cmyk) *cmyk = handle(spaces.cmyk);
    });
}

// Stands in for `QCColorTransformGet` in the table in order to refuse null spaces. The check
// raises inside `guarded`, because `forward` makes the call.
const QCColorTransform* checkedTransformGet(QCColorContext* context, const QCColorSpaceRec* source,
                                            const QCColorSpaceRec* dest) {
    require(source && dest);
    return QCColorTransformGet(context, source, dest);
}

// Spaces and transforms belong to their context, so retaining and releasing them does nothing, and
// a host must not use them after `freeContext`. Colours are plain values, so copying one returns
// the argument. `freeContext` tests for null itself because `record` would raise on a null
// context.
constexpr QUClrSys defaultClrSys = {
    .size = sizeof(QUClrSys),
    .spaceFromObj = forward<QCColorSpaceFromObj>,
    .getGraySpace = forward<QCColorContextGetGraySpace>,
    .getRGBSpace = forward<QCColorContextGetRGBSpace>,
    .getCMYKSpace = forward<QCColorContextGetCMYKSpace>,
    .releaseSpace = [](QUClrSpace) {},
    .retainSpace = [](QUClrSpace space) { return space; },
    .getNumComps = forward<QCColorSpaceGetNumComps>,
    .isIndexed = forward<QCColorSpaceIsIndexed>,
    .isLab = forward<QCColorSpaceIsLab>,
    .getIndexedBase = forward<QCColorSpaceGetIndexedBase>,
    .getHival = forward<QCColorSpaceGetHival>,
    .getLookupLength = forward<QCColorSpaceGetLookupLength>,
    .copyLookup = [](QUClrSpace space, uint8_t* out) { QCColorSpaceCopyLookup(record(space), out); },
    .getDefaultDecode = getDefaultDecode,
    .getBaseNumComps = forward<QCColorSpaceGetBaseNumComps>,
    .colorFromFloats = colorFromNumbers<QCColorFromFloats>,
    .copyColor = [](QUClrValue color) { return color; },
    .colorFromFixed = colorFromNumbers<QCColorFromFixed>,
    .createContext = forward<QCColorContextCreate>,
    .freeContext = [](QUClrContext context) { QCColorContextFree(context ? record(context) : nullptr); },
    .setDefaultSpaces = setDefaultSpaces,
    .getDefaultSpaces = getDefaultSpaces,
    .convert = forward<QCColorConvert>,
    .convertFromGray = forward<QCColorConvertFromGray>,
    .convertFromRGB = forward<QCColorConvertFromRGB>,
    .convertFromCMYK = forward<QCColorConvertFromCMYK>,
    .convertToGray8 = convertToBytes<QCColorConvertToGray8>,
    .convertToRGB8 = convertToBytes<QCColorConvertToRGB8>,
    .convertToCMYK8 = convertToBytes<QCColorConvertToCMYK8>,
    .getTransform = forward<checkedTransformGet>,
    .applyTransform = forward<QCColorTransformApply>,
    .releaseTransform = [](QUClrTransform) {},
};

}  // namespace
}  // namespace nimbrel

// The record is a constant with static storage: each call returns the same address, and the caller
// must not free it.
const QUClrSys* QUGetDefaultClrSys() { return &nimbrel::defaultClrSys; }
