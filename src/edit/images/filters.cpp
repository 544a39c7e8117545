/*
 * Turns lists of filters into the entries of a stream's dictionary, and a stream's Filter entry
 * back into such a list. The arrays for names and parameters belong together by position, and one
 * that would hold nothing but nulls is left out. DecodeParms come from the host where the data are
 * already encoded, and from the encoders' own habits where the library has yet to encode them.
 */
#include "edit/images/filters.h"

#include "objects/copy.h"

namespace nimbrel {
namespace {

/// The parameters of each filter in an array; null when none has any.
QabObj parmsArray(QabDoc doc, std::span<const QDEFilterSpec> filters, auto parmsOf) {
    std::vector<QabObj> parms;
    for (const QDEFilterSpec& filter : filters) parms.push_back(parmsOf(filter));
    if (std::ranges::all_of(parms, isNull)) return nullObj;
    const QabObj array = makeArray(doc);
    // Nulls are kept so that positions match the names: if only the second of two filters has
    // parameters, the array is null, then those.
    for (const QabObj each : parms) append(array, storableIn(doc, each));
    return array;
}

/// The encoders predict nothing, and write faxes in Group 4.
QabObj writtenParms(QabDoc doc, const QDEFilterSpec& filter) {
    if (filter.name != atom::CCITTFaxDecode) return nullObj;
    // The decoder has to be told the same Columns and BlackIs1 as the encoder, so both come from
    // encodeParms.
    return makeDict(doc, {{atom::K, makeInt(-1)},
                          {atom::Columns, get(filter.encodeParms, atom::Columns)},
                          {atom::BlackIs1, get(filter.encodeParms, atom::BlackIs1)}});
}

}  // namespace

std::vector<QDEFilterSpec> reusableFilters(QabObj stream) {
    // Takes the names alone, since the old parameters describe the data that are being replaced.
    std::vector<QDEFilterSpec> filters;
    for (const QabObj filter : listOf(get(stream, atom::Filter)))
        if (const auto name = asName(filter); name && *name != "Crypt"_atom) filters.push_back({.name = *name});
    return filters;
}

FilterEntries filterEntries(QabDoc doc, std::span<const QDEFilterSpec> filters, DataToStore data) {
    if (filters.empty()) return {};
    const QabObj names = makeArray(doc);
    for (const QDEFilterSpec& filter : filters) append(names, makeName(filter.name));
    return {names,
            parmsArray(doc, filters,
                       [&](const QDEFilterSpec& filter) {
                           return data == DataToStore::ToEncode ? writtenParms(doc, filter) : filter.decodeParms;
                       }),
            parmsArray(doc, filters, [](const QDEFilterSpec& filter) { return filter.encodeParms; })};
}

}  // namespace nimbrel
