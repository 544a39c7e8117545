/*
 * Implements the text objects that callers hold by handle. A record keeps Unicode, encoded bytes
 * or both, and makes an absent form on demand and caches it, so even reading calls can write to
 * the record. Handles are pointers to records owned by one live set; checked and isLive test a
 * handle before it is followed. New texts come from construct and new content from assign, and the
 * input they read is cut at its terminator. A change to one form has to drop the other.
 */
#include "support/text/text.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>

#include "support/ascii.h"
#include "support/live_set.h"
#include "support/memory.h"
#include "support/text/code_pages.h"

using namespace nimbrel;

/// Either form may be missing. When both are there, one was made from the other.
struct QUTextRec {
    std::optional<std::u16string> unicode;
    std::optional<std::string> encoded;
    QUHostEncoding encoding = QUEncodingRoman;
    uint16_t language = 0;
    uint16_t country = 0;

    const std::u16string& asUnicode() {
        // The result is kept, so the reference lasts until the record is changed or destroyed.
        // With neither form there, it becomes an empty string.
        if (!unicode) unicode = fromCodePage(QUCharsetToCodePage(encoding), encoded.value_or(""));
        return *unicode;
    }

    const std::string& asEncoded(QUHostEncoding wanted) {
        require(QUHostEncodingIsValid(wanted));
        // Bytes that are already there are returned in their own encoding, whatever `wanted` says;
        // it only chooses the encoding for a first conversion.
        if (!encoded) {
            encoded = toCodePage(QUCharsetToCodePage(wanted), asUnicode());
            encoding = wanted;
        }
        return *encoded;
    }

    // The old encoded bytes are dropped because they no longer match; language and country are
    // carried over.
    void setUnicode(std::u16string units) { *this = {std::move(units), {}, QUEncodingRoman, language, country}; }

    bool isEmpty() const { return (!unicode || unicode->empty()) && (!encoded || encoded->empty()); }
};

namespace {

// Turkish and Baltic have an encoding but no row here, so they turn into QUScriptRoman, which also
// answers for unknown values.
constexpr std::pair<QUScript, QUHostEncoding> scripts[] = {
    {QUScriptJapanese, QUEncodingJapanese},
    {QUScriptTraditionalChinese, QUEncodingTraditionalChinese},
    {QUScriptKorean, QUEncodingKorean},
    {QUScriptArabic, QUEncodingArabic},
    {QUScriptHebrew, QUEncodingHebrew},
    {QUScriptGreek, QUEncodingGreek},
    {QUScriptCyrillic, QUEncodingCyrillic},
    {QUScriptThai, QUEncodingThai},
    {QUScriptSimplifiedChinese, QUEncodingSimplifiedChinese},
    {QUScriptCentralEuropean, QUEncodingCentralEuropean},
};

/// The size of input that ends only at its terminator.
constexpr int32_t unsized = INT32_MAX;

LiveSet<QUTextRec>& liveTexts() { return immortal<LiveSet<QUTextRec>>(); }
bool isLive(QUText text) { return liveTexts().contains(text); }

QUTextRec& checked(QUText text) {
    require(isLive(text));
    return *text;
}

/// The bytes before the first zero character of `width` bytes, within `size`.
std::string_view upToTerminator(const void* input, size_t size, size_t width) {
    const auto* bytes = static_cast<const char*>(input);
    // With a width of 2 both bytes must be zero to end the text, so 00 41 goes on. An incomplete
    // last unit is left out: a size of 5 yields at most 4 bytes. Null input yields an empty view.
    size_t length = 0;
    while (bytes && length + width <= size && (bytes[length] != 0 || bytes[length + width - 1] != 0)) length += width;
    return {bytes, length};
}

QUTextRec readEncoded(const char* bytes, size_t size, QUHostEncoding encoding) {
    return {.encoded = std::string(upToTerminator(bytes, size, 1)), .encoding = encoding};
}

std::endian orderOf(QUUnicodeFormat format) {
    return format == QUUTF16BigEndian ? std::endian::big : std::endian::native;
}

QUTextRec readUnicode(const void* input, size_t size, QUUnicodeFormat format) {
    if (format == QUUTF8) return {fromUtf8(upToTerminator(input, size, 1))};
    return {unitsFromBytes(upToTerminator(input, size, 2), orderOf(format))};
}

QUTextRec readPdfString(const char* string, size_t size) {
    // The first two bytes decide how the end is found. Behind a mark a single zero byte can be
    // half of a unit, as in FE FF 00 41, so only a zero pair ends the string.
    const bool marked = QUIsUnicodeBOM(upToTerminator(string, std::min<size_t>(size, 2), 1));
    PdfText text = decodePdfText(upToTerminator(string, size, marked ? 2 : 1));
    return {.unicode = std::move(text.unicode), .language = text.language, .country = text.country};
}

// Raises for a negative size. The record is built before it joins the live set, so a failed read
// leaves no handle behind.
template <class Read>
QUText construct(int32_t size, Read read) {
    return guarded([&] {
        require(size >= 0);
        return liveTexts().add(std::make_unique<QUTextRec>(read(size_t(size))));
    });
}

// Null input is refused here, while a negative size counts as 0. The new record is complete before
// it replaces the old one, so the input may point into the text's own bytes.
template <class Read>
void assign(QUText text, const void* input, int32_t size, Read read) {
    guarded([&] {
        require(input);
        checked(text) = read(size_t(std::max(size, 0)));
    });
}

/// Joins the encoded forms, unless there are none or a half would be read in an encoding that is not its own.
bool appendEncoded(QUTextRec& destination, const QUTextRec& source) {
    if (!destination.encoded || !source.encoded) return false;
    // Roman gives way to the other encoding. Roman "abc" and Japanese bytes join as Japanese,
    // because the Roman half is ASCII; with "é" in that half the join is refused and QUTextCat
    // goes through Unicode.
    const QUHostEncoding joint = destination.encoding != QUEncodingRoman ? destination.encoding : source.encoding;
    const auto fits = [&](const QUTextRec& half) { return half.encoding == joint || isAscii(*half.encoded); };
    if (!fits(destination) || !fits(source)) return false;
    *destination.encoded += *source.encoded;
    destination.encoding = joint;
    destination.unicode.reset();
    return true;
}

void replaceAll(QUTextRec& text, std::u16string_view search, std::u16string_view replacement) {
    std::u16string_view rest = text.asUnicode();
    // An empty search would match at 0 without end. Without a match the encoded form is kept.
    if (search.empty() || rest.find(search) == rest.npos) return;
    std::u16string result;
    // Inserted text is not searched again: replacing "aa" by "a" turns "aaaa" into "aa".
    for (size_t at; (at = rest.find(search)) != rest.npos; rest.remove_prefix(at + search.size()))
        result.append(rest.substr(0, at)).append(replacement);
    // Only now may the record change, since `rest` looks into it and the other arguments may too.
    text = {result.append(rest)};
}

std::u16string withCrLf(std::u16string_view text) {
    std::u16string result;
    // The previous unit tells a line feed that completes a CR LF pair, which adds nothing, from
    // one that stands alone. An LF followed by a CR counts as two line ends.
    char16_t previous = 0;
    for (const char16_t unit : text) {
        if (unit != u'\r' && unit != u'\n')
            result += unit;
        else if (unit == u'\r' || previous != u'\r')
            result += u"\r\n";
        previous = unit;
    }
    return result;
}

}  // namespace

namespace nimbrel {

TextPtr makeText(std::u16string_view unicode) {
    return TextPtr(
        construct(0, [&](size_t) { return QUTextRec{std::u16string(unicode.substr(0, unicode.find(u'\0')))}; }));
}

std::u16string_view unicodeOf(QUText text) { return checked(text).asUnicode(); }

std::string utf8Of(QUText text) { return toUtf8(unicodeOf(text)); }

std::string pdfStringOf(QUText text) {
    QUTextRec& record = checked(text);
    return encodePdfText({record.asUnicode(), record.language, record.country});
}

void freeTexts() { liveTexts().clear(); }

}  // namespace nimbrel

QUHostEncoding QUScriptToHostEncoding(QUScript script) {
    for (const auto& [known, encoding] : scripts)
        if (known == script) return encoding;
    return QUEncodingRoman;
}

QUScript QUScriptFromHostEncoding(QUHostEncoding encoding) {
    for (const auto& [script, known] : scripts)
        if (known == encoding) return script;
    return QUScriptRoman;
}

QUText QUTextNew() {
    return construct(0, [](size_t) { return QUTextRec(); });
}

void QUTextDestroy(QUText text) { liveTexts().take(text); }

QUText QUTextDup(QUText text) {
    return construct(0, [&](size_t) { return checked(text); });
}

QUText QUTextFromEncoded(const char* bytes, QUHostEncoding encoding) {
    return QUTextFromSizedEncoded(bytes, unsized, encoding);
}

// Null bytes are accepted here and give an empty text, where QUTextSetSizedEncoded raises.
QUText QUTextFromSizedEncoded(const char* bytes, int32_t size, QUHostEncoding encoding) {
    return construct(size, [&](size_t limit) { return readEncoded(bytes, limit, encoding); });
}

QUText QUTextFromScriptText(const char* bytes, QUScript script) {
    return QUTextFromEncoded(bytes, QUScriptToHostEncoding(script));
}

QUText QUTextFromSizedScriptText(const char* bytes, int32_t size, QUScript script) {
    return QUTextFromSizedEncoded(bytes, size, QUScriptToHostEncoding(script));
}

QUText QUTextFromUnicode(const void* input, QUUnicodeFormat format) {
    return QUTextFromSizedUnicode(input, format, unsized);
}

QUText QUTextFromSizedUnicode(const void* input, QUUnicodeFormat format, int32_t size) {
    return construct(
        size, [&](size_t limit) { return readUnicode(input, format == QUUTF8 ? limit : limit + limit % 2, format); });
}

QUText QUTextFromQDText(const char* string) { return QUTextFromSizedQDText(string, unsized); }

QUText QUTextFromSizedQDText(const char* string, int32_t size) {
    return construct(size, [&](size_t limit) { return readPdfString(string, limit); });
}

QUText QUTextFromInt32(int32_t value) {
    return guarded([&] { return makeText(fromUtf8(std::to_string(value))).release(); });
}

QUText QUTextFromUns32(uint32_t value) {
    return guarded([&] { return makeText(fromUtf8(std::to_string(value))).release(); });
}

void QUTextCopy(QUText destination, QUText source) {
    guarded([&] { checked(destination) = checked(source); });
}

void QUTextMakeEmpty(QUText text) {
    if (isLive(text)) *text = {};
}

void QUTextSetEncoded(QUText text, const char* bytes, QUHostEncoding encoding) {
    QUTextSetSizedEncoded(text, bytes, unsized, encoding);
}

void QUTextSetSizedEncoded(QUText text, const char* bytes, int32_t size, QUHostEncoding encoding) {
    assign(text, bytes, size, [&](size_t limit) { return readEncoded(bytes, limit, encoding); });
}

void QUTextSetScriptText(QUText text, const char* bytes, QUScript script) {
    QUTextSetEncoded(text, bytes, QUScriptToHostEncoding(script));
}

void QUTextSetSizedScriptText(QUText text, const char* bytes, int32_t size, QUScript script) {
    QUTextSetSizedEncoded(text, bytes, size, QUScriptToHostEncoding(script));
}

void QUTextSetUnicode(QUText text, const void* input, QUUnicodeFormat format) {
    QUTextSetSizedUnicode(text, input, format, unsized);
}

void QUTextSetSizedUnicode(QUText text, const void* input, QUUnicodeFormat format, int32_t size) {
    assign(text, input, size, [&](size_t limit) { return readUnicode(input, limit, format); });
}

void QUTextSetQDText(QUText text, const char* string) { QUTextSetSizedQDText(text, string, unsized); }

void QUTextSetSizedQDText(QUText text, const char* string, int32_t size) {
    assign(text, string, size, [&](size_t limit) { return readPdfString(string, limit); });
}

// The pointer leads into the record and lasts until the text is changed or destroyed. A dead
// handle raises, whereas QUTextGetEncodedCopy answers it with null.
const char* QUTextGetEncoded(QUText text, QUHostEncoding encoding) {
    return guarded([&] { return checked(text).asEncoded(encoding).c_str(); });
}

const char* QUTextGetScriptText(QUText text, QUScript script) {
    return QUTextGetEncoded(text, QUScriptToHostEncoding(script));
}

char* QUTextGetEncodedCopy(QUText text, QUHostEncoding encoding) {
    return guarded([&] { return isLive(text) ? copyForHost(text->asEncoded(encoding)) : nullptr; });
}

char* QUTextGetScriptTextCopy(QUText text, QUScript script) {
    return QUTextGetEncodedCopy(text, QUScriptToHostEncoding(script));
}

const char16_t* QUTextGetUnicode(QUText text) {
    return guarded([&] { return checked(text).asUnicode().c_str(); });
}

void* QUTextGetUnicodeCopy(QUText text, QUUnicodeFormat format) {
    return guarded(
        [&] { return copyForHost(format == QUUTF8 ? utf8Of(text) : unitsToBytes(unicodeOf(text), orderOf(format))); });
}

char* QUTextGetQDTextCopy(QUText text, int32_t* length) {
    // Cleared first so that it reads 0 when the call fails. The caller needs the length because a
    // UTF-16 string can hold zero bytes.
    if (length) *length = 0;
    return guarded([&] {
        const std::string string = pdfStringOf(text);
        char* copy = copyForHost(string);
        if (length) *length = int32_t(string.size());
        return copy;
    });
}

QUHostEncoding QUTextGetBestEncoding(QUText text, QUHostEncoding preferred) {
    return guarded([&] {
        const QUTextRec& record = checked(text);
        // Existing bytes settle it, even those that an earlier QUTextGetEncoded made, since
        // asEncoded would return them anyway.
        if (record.encoded) return record.encoding;
        if (!record.unicode) return preferred;
        CodePage best = QURankCodePagesForText(*record.unicode, QUCharsetToCodePage(preferred)).front();
        // Roman as the preference does not say which double-byte page to take, so the ranking is
        // repeated with the host's code page breaking ties. On a host with 932, kanji that 932 and
        // 936 both encode then go to 932.
        if (codePage::isDoubleByte(best) && preferred == QUEncodingRoman)
            best = QURankCodePagesForText(*record.unicode, QUGetACP()).front();
        return QUCodePageToCharset(best);
    });
}

QUScript QUTextGetBestScript(QUText text, QUScript preferred) {
    return QUScriptFromHostEncoding(QUTextGetBestEncoding(text, QUScriptToHostEncoding(preferred)));
}

QUBool QUTextIsEmpty(QUText text) { return !isLive(text) || text->isEmpty(); }

uint16_t QUTextGetLanguage(QUText text) { return isLive(text) ? text->language : 0; }

uint16_t QUTextGetCountry(QUText text) { return isLive(text) ? text->country : 0; }

// Reports a dead handle as false, where QUTextSetCountry raises.
QUBool QUTextSetLanguage(QUText text, uint16_t language) {
    if (!isLive(text)) return false;
    text->language = language;
    return true;
}

void QUTextSetCountry(QUText text, uint16_t country) {
    guarded([&] { checked(text).country = country; });
}

int32_t QUTextCmp(QUText first, QUText second) {
    return guarded([&] { return std::clamp(unicodeOf(first).compare(unicodeOf(second)), -1, 1); });
}

void QUTextCat(QUText destination, QUText source) {
    if (!isLive(destination) || QUTextIsEmpty(source)) return;
    // An empty destination takes over the whole source, so the encoded bytes, language and country
    // of the source survive.
    if (destination->isEmpty()) return QUTextCopy(destination, source);
    guarded([&] {
        // The sum is a string of its own, so a text can be appended to itself.
        if (!appendEncoded(*destination, *source))
            destination->setUnicode(destination->asUnicode() + source->asUnicode());
        // The destination's language and country win; the source only fills in those that are 0.
        if (destination->language == 0) destination->language = source->language;
        if (destination->country == 0) destination->country = source->country;
    });
}

void QUTextCatMany(QUText destination, ...) {
    va_list sources;
    va_start(sources, destination);
    // The failure is held back until va_end has run and is raised after it. The list ends at a
    // null handle. A dead destination raises here, although QUTextCat alone would ignore it.
    const QUErrorCode failure = attempt([&] {
        checked(destination);
        while (QUText source = va_arg(sources, QUText)) QUTextCat(destination, source);
    });
    va_end(sources);
    if (failure) QURaise(failure);
}

void QUTextReplace(QUText text, QUText search, QUText replacement) {
    guarded([&] { replaceAll(checked(text), unicodeOf(search), unicodeOf(replacement)); });
}

void QUTextReplaceASCII(QUText text, const char* search, QUText replacement) {
    if (!search || !*search) return;
    guarded([&] {
        const ByteView bytes = asBytes(search);
        replaceAll(checked(text), std::u16string(bytes.begin(), bytes.end()), unicodeOf(replacement));
    });
}

void QUTextNormalizeEndOfLine(QUText text) {
    guarded([&] {
        QUTextRec& record = checked(text);
        if (!record.unicode && !record.encoded) return;
        // A text with content goes on in Unicode alone, because its encoded bytes still hold the
        // old line ends.
        if (record.isEmpty())
            record = {};
        else
            record.setUnicode(withCrLf(record.asUnicode()));
    });
}
