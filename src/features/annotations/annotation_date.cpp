// The time of an annotation's last change, between a date string (ISO 32000-1, 7.9.4) and a host's record.
#include <cstdlib>

#include "features/annotations/change.h"
#include "objects/access.h"
#include "support/ascii.h"
#include "support/format.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

// 16 characters: the prefix of two and 14 digits. The zone, if there is one, starts right after
// them.
constexpr size_t dateAndTimeLength = std::string_view("D:YYYYMMDDHHmmSS").size();

/// The zones that are written, in half hours.
constexpr int westernmostZone = -47, easternmostZone = 48;  // given

/// What is no digit gives a number that is out of range, or at least arbitrary.
int16_t decimalAt(std::string_view text, size_t position, size_t digits = 2) {
    int value = 0;
    // At the very end of the text substr gives an empty string and the result is 0; beyond the end
    // it throws. halfHoursOf relies on the former for zones that have hours alone.
    for (const char digit : text.substr(position, digits)) value = value * 10 + (digit - '0');
    return int16_t(value);
}

/// "+HH'mm" and shorter forms. Any minutes count as half an hour.
int16_t halfHoursOf(std::string_view zone) {
    if (!zone.starts_with('+') && !zone.starts_with('-')) return 0;
    std::string digits(zone.substr(1));
    // With the apostrophes gone, "+05'30'" and "+0530" read alike, and just two lengths are left
    // to accept.
    std::erase(digits, '\'');
    if ((digits.size() != 2 && digits.size() != 4) || !allDigits(digits)) return 0;
    // "+05'30'" gives 2 * 5 + 1 = 11, and "-03'45'" gives 7, negated below to -7.
    const int halfHours = 2 * decimalAt(digits, 0) + (decimalAt(digits, 2) != 0);
    return int16_t(zone[0] == '-' ? -halfHours : halfHours);
}

// Turns down numbers out of range, which decimalAt can return for characters that are no digits.
// The zone is not looked at, since halfHoursOf gives 0 for a form that it does not know.
bool isInRange(const QDDateTimeRec& date) {
    const auto within = [](int value, int low, int high) { return value >= low && value <= high; };
    return within(date.year, 1, 9999) && within(date.month, 1, 12) && within(date.day, 1, 31) &&
           within(date.hour, 0, 23) && within(date.minute, 0, 59) && within(date.second, 0, 59);
}

// The text must have at least dateAndTimeLength characters, which QDAnnotGetDate checks first; the
// fields are cut out at fixed places. "D:20240307154500+01'00'" gives 7 March 2024, 15:45:00, and
// a zone of 2 half hours.
QDDateTimeRec parseDate(std::string_view text) {
    QDDateTimeRec date = {.year = decimalAt(text, 2, 4),
                          .month = decimalAt(text, 6),
                          .day = decimalAt(text, 8),
                          .hour = decimalAt(text, 10),
                          .minute = decimalAt(text, 12),
                          .second = decimalAt(text, 14),
                          .zoneOffset = halfHoursOf(text.substr(dateAndTimeLength))};
    // Parsing comes before the range check, so the month may still be nonsense here; the weekday
    // is then not computed.
    if (date.month >= 1 && date.month <= 12) date.dayOfWeek = int16_t(QUDayOfWeek(date.year, date.month, date.day));
    return date;
}

std::string zoneText(int halfHours) {
    if (halfHours == 0) return "Z";
    // A zone out of range is left out, and the date is written without one.
    if (halfHours < westernmostZone || halfHours > easternmostZone) return "";
    // The sign is written apart, so hours and minutes come from the absolute value: -7 gives 3
    // hours and 1 * 30 minutes, "-03'30'".
    return formatted("%c%02d'%02d'", halfHours > 0 ? '+' : '-', std::abs(halfHours) / 2, std::abs(halfHours) % 2 * 30);
}

std::string dateText(const QDDateTimeRec& date) {
    return formatted("D:%04d%02d%02d%02d%02d%02d", date.year, date.month, date.day, date.hour, date.minute,
                     date.second) +
           zoneText(date.zoneOffset);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUBool QDAnnotGetDate(QDAnnot annot, QDDateTimeRec* date) {
    return guarded([&] {
        require(date != nullptr);
        const QabObj entry = QabDictGet(annot, atom::M);
        // A missing entry is no error: it reads as empty text and the result is false. An entry of
        // another type than string raises BadAnnotation.
        require(isNull(entry) || isString(entry), error::BadAnnotation);
        const std::string_view text = asString(entry).value_or("");
        // Leaves the caller's record untouched, whereas a date that fails the range check below
        // has already been written to it.
        if (!text.starts_with("D:") || text.size() < dateAndTimeLength) return false;
        *date = parseDate(text);
        return isInRange(*date);
    });
}

void QDAnnotSetDate(QDAnnot annot, const QDDateTimeRec* date) {
    changeAnnot(annot, atom::M, [&] {
        require(date != nullptr);
        QabDictPut(annot, atom::M, makeString(QabObjGetDoc(annot), dateText(*date)));
    });
}
