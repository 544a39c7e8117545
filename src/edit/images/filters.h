// The filters that a host gives image data.
#pragma once

#include <nimbrel/content_images.h>

#include <span>

#include "objects/access.h"

namespace nimbrel {

/// The Filter and DecodeParms of a stream, and what its encoders are told. All are null where there is nothing to say.
struct FilterEntries {
    QabObj names{}, decodeParms{}, encodeParms{};
};

/// The filters of a stream, for data that take the place of its own. Its encryption is a matter of the document.
std::vector<QDEFilterSpec> reusableFilters(QabObj stream);

enum class DataToStore { Encoded, ToEncode };

/// As new objects of `doc`. For data that the library encodes, DecodeParms say what its encoders write, whatever the
/// host has given.
FilterEntries filterEntries(QabDoc doc, std::span<const QDEFilterSpec> filters, DataToStore data);

inline std::span<const QDEFilterSpec> filtersIn(const QDEFilterArray* array) {
    return array && array->count > 0 ? std::span(array->filters, size_t(array->count)) : std::span<QDEFilterSpec>();
}

}  // namespace nimbrel
