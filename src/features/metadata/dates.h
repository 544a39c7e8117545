// PDF dates (ISO 32000-1, 7.9.4) and the form that XMP gives them.
#pragma once

#include <string>
#include <string_view>

namespace nimbrel {

/// "2024-01-31T23:59:59+01:00", in UTF-8, from the bytes of a PDF string; empty when they are no date.
/// A date without a zone is taken to be in UTC.
std::string QabPDFDateToXMPDate(std::string_view pdfDate);

/// Compares instants when both dates have a zone, and otherwise the clock times as they are written. An XMP date that
/// stops at or before the seconds, and a text that is no PDF date, are never earlier or later.
bool isEarlier(std::string_view xmpDate, std::string_view pdfDate);

}  // namespace nimbrel
