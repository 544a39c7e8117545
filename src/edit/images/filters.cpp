#include "edit/images/filters.h"

#include "objects/copy.h"

namespace nimbrel {
namespace {

/// The parameters of each filter in an array; null when none has any.
QabObj parmsArray(QabDoc doc, std::span<const QDEFilterSpec> filters, QabObj QDEFilterSpec::*parms) {
    if (std::ranges::all_of(filters, [&](const QDEFilterSpec& filter) { return isNull(filter.*parms); }))
        return nullObj;
    const QabObj array = makeArray(doc);
    for (const QDEFilterSpec& filter : filters) append(array, storableIn(doc, filter.*parms));
    return array;
}

}  // namespace

std::vector<QDEFilterSpec> reusableFilters(QabObj stream) {
    std::vector<QDEFilterSpec> filters;
    for (const QabObj filter : listOf(get(stream, atom::Filter)))
        if (const auto name = asName(filter); name && *name != "Crypt"_atom) filters.push_back({.name = *name});
    return filters;
}

FilterEntries filterEntries(QabDoc doc, std::span<const QDEFilterSpec> filters) {
    if (filters.empty()) return {};
    const QabObj names = makeArray(doc);
    for (const QDEFilterSpec& filter : filters) append(names, makeName(filter.name));
    return {names, parmsArray(doc, filters, &QDEFilterSpec::decodeParms),
            parmsArray(doc, filters, &QDEFilterSpec::encodeParms)};
}

}  // namespace nimbrel
