/*
 * Turns the bytes of a PDF date into XMP's form and tells whether an XMP date lies before a PDF
 * date. Both start with QabPDFDateNormalize, which checks the day and pads the clock to fourteen
 * characters, and go on to xmpFormOf, which puts in the separators. The comparison then reads both
 * XMP forms as instants, or falls back to comparing their text.
 */
#include "features/metadata/dates.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <optional>

#include "platform/code_page_conversion.h"
#include "support/ascii.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

/// "20240131", "20240131235959" and "2024-01-31T23:59:59".
constexpr size_t dayLength = 8, clockLength = 14, xmpClockLength = 19;
constexpr int earliestYear = 1901, latestYear = 3000;  // given

/// Empty unless `count` digits stand at `start`.
std::optional<int> numberAt(std::string_view text, size_t start, size_t count) {
    if (start + count > text.size() || !allDigits(text.substr(start, count))) return std::nullopt;
    int number = 0;
    std::from_chars(&text[start], &text[start] + count, number);
    return number;
}

// An empty optional is less than any number, so a missing number fails the lower test.
bool isBetween(std::optional<int> number, int low, int high) { return number >= low && number <= high; }

struct PdfDate {
    /// Year to seconds, without separators.
    std::string clock;
    /// "Z" or "+01:00"; empty when the date has none.
    std::string zone;
};

/// From what follows the seconds. Writers drop the minutes, or the apostrophe before them.
std::string xmpZoneOf(std::string_view rest) {
    if (rest.starts_with('Z')) return "Z";
    if ((!rest.starts_with('+') && !rest.starts_with('-')) || !numberAt(rest, 1, 2)) return "";
    // "+01'30'" has its minutes at 4 and "+0130" at 3, and both give "+01:30"; a bare "+01" gives
    // "+01:00".
    const size_t minutesAt = numberAt(rest, 3, 2) ? 3 : 4;
    const std::string_view minutes = numberAt(rest, minutesAt, 2) ? rest.substr(minutesAt, 2) : "00";
    return std::string(rest.substr(0, 3)).append(":").append(minutes);
}

std::optional<PdfDate> QabPDFDateNormalize(std::string_view text) {
    text = text.substr(0, text.find('\0'));
    if (text.starts_with("D:")) text.remove_prefix(2);
    // Below fourteen bytes the text must be digits throughout, so "20240131" passes and
    // "2024-01-31" does not.
    if (text.size() < dayLength || (text.size() < clockLength && !allDigits(text))) return std::nullopt;

    const auto year = numberAt(text, 0, 4), month = numberAt(text, 4, 2), day = numberAt(text, 6, 2);
    if (!isBetween(year, earliestYear, latestYear) || !isBetween(month, 1, 12) || !isBetween(day, 1, 31))
        return std::nullopt;
    PdfDate date{std::string(text), xmpZoneOf(text.substr(std::min(text.size(), clockLength)))};
    // Cuts off the zone, or fills up a short date: "20240131" becomes "20240131000000".
    date.clock.resize(clockLength, '0');
    return date;
}

std::string xmpFormOf(const PdfDate& date) {
    const auto field = [&](size_t start, size_t count) { return date.clock.substr(start, count); };
    return field(0, 4) + '-' + field(4, 2) + '-' + field(6, 2) + 'T' + field(8, 2) + ':' + field(10, 2) + ':' +
           field(12, 2) + (date.zone.empty() ? "Z" : date.zone);
}

/// How far the clock of an XMP date is ahead of UTC; empty when it has no zone.
std::optional<std::chrono::minutes> zoneOffsetOf(std::string_view xmpDate) {
    if (xmpDate.ends_with('Z')) return std::chrono::minutes(0);
    // Needs at least six characters, which the length that instantOf asks for ensures. "-05:30"
    // gives -(5 * 60 + 30) = -330 minutes.
    const std::string_view zone = xmpDate.substr(xmpDate.size() - std::string_view("+01:00").size());
    const auto hours = numberAt(zone, 1, 2), minutes = numberAt(zone, 4, 2);
    if ((zone[0] != '+' && zone[0] != '-') || !hours || !minutes) return std::nullopt;
    return std::chrono::minutes((*hours * 60 + *minutes) * (zone[0] == '-' ? -1 : 1));
}

/// The date must be longer than xmpClockLength.
std::optional<std::chrono::sys_seconds> instantOf(std::string_view xmpDate) {
    namespace chrono = std::chrono;
    const auto year = numberAt(xmpDate, 0, 4), month = numberAt(xmpDate, 5, 2), day = numberAt(xmpDate, 8, 2);
    const auto hours = numberAt(xmpDate, 11, 2), minutes = numberAt(xmpDate, 14, 2);
    // In "2024-01-31T23:59+01:00" the character at 16 is the plus sign, so the seconds are 0.
    const int seconds = xmpDate[16] == ':' ? numberAt(xmpDate, 17, 2).value_or(0) : 0;
    const auto offset = zoneOffsetOf(xmpDate);
    if (!year || !isBetween(month, 1, 12) || !day || !hours || !minutes || !offset) return std::nullopt;
    // The offset is taken away to reach UTC, so 23:59 at +01:00 becomes 22:59.
    return chrono::sys_days(chrono::year(*year) / *month / *day) + chrono::hours(*hours) + chrono::minutes(*minutes) +
           chrono::seconds(seconds) - *offset;
}

}  // namespace

std::string QabPDFDateToXMPDate(std::string_view pdfDate) {
    const auto date = QabPDFDateNormalize(pdfDate);
    // The time of day is taken as it stands, and so may hold any bytes.
    return date ? toUtf8(decodePdfText(xmpFormOf(*date)).unicode) : "";
}

bool isEarlier(std::string_view xmpDate, std::string_view pdfDate) {
    const auto date = QabPDFDateNormalize(pdfDate);
    if (!date || xmpDate.size() <= xmpClockLength) return false;

    const std::string other = xmpFormOf(*date);
    const auto first = instantOf(xmpDate), second = instantOf(other);
    // The PDF date's own zone is tested because xmpFormOf writes Z when there is none, which would
    // pass for a real zone.
    if (first && second && !date->zone.empty()) return *first < *second;
    // Fixed widths from the year down to the seconds make the order of the text that of the clock
    // times.
    return xmpDate.substr(0, xmpClockLength) < std::string_view(other).substr(0, xmpClockLength);
}

}  // namespace nimbrel
