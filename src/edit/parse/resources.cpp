/*
 * Answers requests for colour spaces, patterns, fonts, extended states and colours with plain
 * pointers to records that the maps and lists of ParsedResources own. A request by name goes
 * through QDEParserFindResource, which notes the name, and the record built from what it finds is
 * stored for the next request. The pointers hold only as long as the ParsedResources does, so
 * whatever outlives it needs a reference of its own.
 */
#include "edit/parse/resources.h"

#include <nimbrel/content_fonts.h>

#include "content/interpreter/stand_in_font.h"
#include "document/resources/color_components.h"
#include "fonts/font_record.h"
#include "objects/document.h"

namespace nimbrel {
namespace {

bool isWholeSpace(QUAtom family) { return isDeviceFamily(family) || family == atom::Pattern; }

/// Keeps the first result of `find` for a key.
template <class Map, class Find>
auto& obtain(Map& map, const typename Map::key_type& key, Find find) {
    // A null result is stored too, so an absent name is looked for once. If `find` throws, nothing
    // is stored. The reference returned stays good as the map grows, because neither kind of map
    // used here moves its elements.
    const auto known = map.find(key);
    return known != map.end() ? known->second : map.emplace(key, find()).first->second;
}

}  // namespace

QabObj ParsedResources::QDEParserFindResource(QUAtom category, QUAtom name) {
    used.emplace(category, name);
    const QabObj resource = get(get(dictionary_, category), name);
    // The category is not kept: a name missing as a font and one missing as a pattern look the
    // same here.
    if (isNull(resource)) missing.insert(name);
    return resource;
}

QDEColorSpaceRec* ParsedResources::deviceSpace(QUAtom family) {
    return obtain(deviceSpaces_, family, [&] { return QDEColorSpaceFromFamily(family); }).get();
}

QDEColorSpaceRec* ParsedResources::colorSpace(QUAtom name) {
    // Such a name is settled without the dictionary, so an entry of that name under ColorSpace is
    // not consulted and `used` does not list it.
    if (isWholeSpace(name)) return deviceSpace(name);
    return obtain(spaces_, name,
                  [&]() -> Ref<QDEColorSpaceRec> {
                      const QabObj space = QDEParserFindResource(atom::ColorSpace, name);
                      if (colorSpaceFamily(space) == 0) return nullptr;
                      // A space that has a family but is neither an array nor a name that suffices
                      // alone is read as DeviceGray.
                      const bool usable = isArray(space) || isWholeSpace(asName(space).value_or(0));
                      return colorSpaceOf(usable ? space : makeName(atom::DeviceGray));
                  })
        .get();
}

QDEPatternRec* ParsedResources::pattern(QUAtom name) {
    return obtain(patterns_, name,
                  [&]() -> Ref<QDEPatternRec> {
                      const QabObj pattern = QDEParserFindResource(atom::Pattern, name);
                      return isNull(pattern) ? nullptr : QDEWrapperCacheLookup<QDEPatternRec>(pattern);
                  })
        .get();
}

const ParsedFont* ParsedResources::font(QUAtom name) {
    return obtain(fontsByName_, name, [&] {
        const QabObj dictionary = QDEParserFindResource(atom::Font, name);
        return font(isDict(dictionary) ? dictionary : makeStandInFont(doc_));
    });
}

const ParsedFont* ParsedResources::font(QabObj dictionary) {
    return &obtain(fonts_, ObjKey(dictionary), [&] {
        require(isDict(dictionary), error::WrongOperandType);
        auto font = Ref<QDEFontRec>::adopt(static_cast<QDEFontRec*>(QDEFontCreateFromQabObj(&dictionary)));
        font->wasReadWith(dictionary_);
        // Must come before the move below, which leaves `font` empty.
        const FontCodes codes = font->codes();
        const QDFontRec* loaded = QDFontFromQabObj(dictionary);
        return ParsedFont{std::move(font), codes, loaded && loaded->cmap && loaded->cmap->twoByte};
    });
}

QDEExtGStateRec* ParsedResources::extGState(QDEExtGStateRec* current, QabObj dictionary, const QURealMatrix& ctm) {
    QDEExtGStateRec* const merged = states_.QDEExtGStateMerge(Ref(current), dictionary, ctm).get();
    if (merged && merged->maskMatrix) merged->wasReadWith(dictionary_);
    return merged;
}

QabObj ParsedResources::longDash(const std::vector<double>& lengths, double phase) {
    // The key is the whole pattern, so repeating it gives the same dictionary.
    return obtain(longDashes_, {lengths, phase}, [&] {
        const KeepDirtyState keepDirty(doc_);
        const QabObj array = makeArray(doc_);
        for (const double length : lengths) append(array, makeReal(float(length)));
        return makeDict(doc_, {{atom::D, makeArray(doc_, {array, makeReal(float(phase))})}});
    });
}

QDEColorSpec ParsedResources::color(QDEColorSpaceRec* space, std::span<const QUFixed> components,
                                    QDEPatternRec* pattern) {
    QDEColorSpec color{.space = space, .value = {.pattern = pattern}};
    const std::span few = color.value.components;
    std::ranges::copy(components.first(std::min(components.size(), few.size())), few.begin());
    // DeviceN takes the separate record even when its components would fit.
    if (components.size() <= few.size() && space->family != atom::DeviceN) return color;

    // Only the latest record is compared: the colours A, A, B, A make three records.
    if (manyComponents_.empty() || !std::ranges::equal(manyComponents_.back()->values, components))
        manyComponents_.push_back(
            QDEObjNew<QDEDeviceNColorsRec>(std::vector<QUFixed>(components.begin(), components.end())));
    color.value.deviceNColors = manyComponents_.back().get();
    return color;
}

}  // namespace nimbrel
