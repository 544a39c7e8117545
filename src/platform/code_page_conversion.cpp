#include "platform/code_page_conversion.h"

#include <iconv.h>

#include <algorithm>
#include <atomic>
#include <bitset>
#include <cerrno>
#include <mutex>
#include <system_error>
#include <vector>

namespace nimbrel {
namespace {

constexpr uint32_t unitCount = 0x10000;
constexpr uint16_t unmapped = 0xFFFF;

std::atomic<CodePage> hostCodePage = codePage::Western;

/// Converts one character at a time, because iconv would compose Hebrew letters with the points that follow them.
class CharacterConverter {
public:
    CharacterConverter(const std::string& to, const std::string& from) : handle_(iconv_open(to.c_str(), from.c_str())) {
        // The C library gives the same reason whether a converter is missing or cannot be loaded just now.
        if (handle_ == iconv_t(-1)) throw std::system_error(errno, std::generic_category());
    }
    ~CharacterConverter() { iconv_close(handle_); }
    CharacterConverter(const CharacterConverter&) = delete;
    CharacterConverter& operator=(const CharacterConverter&) = delete;

    /// Input and result are big-endian numbers of one or two bytes.
    uint16_t operator()(uint16_t value, size_t width) {
        char input[2] = {char(value >> 8), char(value)}, output[8];
        char *in = input + 2 - width, *out = output;
        size_t room = sizeof output;
        const bool converted = iconv(handle_, &in, &width, &out, &room) != size_t(-1);
        iconv(handle_, nullptr, nullptr, &out, &room);
        if (!converted || out == output || out > output + 2) return unmapped;
        return out == output + 1 ? uint8_t(output[0]) : uint8_t(output[0]) << 8 | uint8_t(output[1]);
    }

private:
    iconv_t handle_;
};

struct Mapping {
    std::vector<uint16_t> units;  ///< By code.
    std::vector<uint16_t> codes;  ///< By unit; only the double-byte code pages have these.
    std::bitset<256> leadBytes;
};

Mapping buildMapping(CodePage page) {
    const std::string name = "CP" + std::to_string(page);
    CharacterConverter decode("UTF-16BE", name);
    Mapping mapping;
    for (uint16_t code = 0; code < 256; ++code) {
        const uint16_t unit = decode(code, 1);
        // Five Western bytes have no character; text that holds them keeps them.
        mapping.units.push_back(unit == unmapped && page == codePage::Western ? code : unit);
    }
    if (!codePage::isDoubleByte(page)) return mapping;

    mapping.units.resize(unitCount, unmapped);
    for (uint32_t code = 0x8000; code < unitCount; ++code) {
        if (mapping.units[code >> 8] != unmapped) continue;
        mapping.units[code] = decode(code, 2);
        if (mapping.units[code] != unmapped) mapping.leadBytes.set(code >> 8);
    }
    // Where two codes share a character, iconv knows which one is customary.
    CharacterConverter encode(name, "UTF-16BE");
    mapping.codes.resize(unitCount, unmapped);
    for (const uint16_t unit : mapping.units)
        if (unit != unmapped) mapping.codes[unit] = encode(unit, 2);
    return mapping;
}

/// Built on first use; null for a code page that is not supported.
const Mapping* mappingOf(CodePage page) {
    static std::atomic<const Mapping*> mappings[codePage::supported.size()];
    // Converters are loaded and unloaded under a lock of the C library that the thread sanitizer cannot see.
    static std::mutex oneAtATime;
    const size_t index = std::ranges::find(codePage::supported, page) - codePage::supported.begin();
    if (index == codePage::supported.size()) return nullptr;
    if (const Mapping* built = mappings[index]) return built;
    const std::lock_guard lock(oneAtATime);
    if (!mappings[index]) mappings[index] = new Mapping(buildMapping(page));
    return mappings[index];
}

bool isSupported(CodePage page) { return std::ranges::count(codePage::supported, page) != 0; }

}  // namespace

CodePage QUGetACP() { return hostCodePage; }

void setHostCodePage(CodePage page) {
    if (isSupported(page)) hostCodePage = page;
}

// ASCII is the same everywhere, so that plain text loads no converter.

std::optional<uint16_t> encodeCharacter(CodePage page, char16_t unit) {
    if (unit < 0x80) return unit;
    const Mapping* mapping = mappingOf(page);
    if (!mapping || unit == unmapped) return std::nullopt;
    if (!mapping->codes.empty()) {
        const uint16_t code = mapping->codes[unit];
        return code == unmapped ? std::nullopt : std::optional(code);
    }
    const auto found = std::ranges::find(mapping->units, unit);
    return found == mapping->units.end() ? std::nullopt : std::optional<uint16_t>(found - mapping->units.begin());
}

std::optional<char16_t> decodeCharacter(CodePage page, uint16_t code) {
    if (code < 0x80) return code;
    const Mapping* mapping = mappingOf(page);
    if (!mapping || code >= mapping->units.size() || mapping->units[code] == unmapped) return std::nullopt;
    return mapping->units[code];
}

bool isLeadByte(CodePage page, uint8_t byte) {
    return byte >= 0x80 && codePage::isDoubleByte(page) && mappingOf(page)->leadBytes[byte];
}

std::u16string fromCodePage(CodePage page, std::string_view bytes) {
    if (page == codePage::Utf8) return fromUtf8(bytes);
    std::u16string text;
    if (!isSupported(page)) return text;
    for (size_t i = 0; i < bytes.size(); ++i) {
        uint16_t code = uint8_t(bytes[i]);
        if (isLeadByte(page, code) && i + 1 < bytes.size()) code = code << 8 | uint8_t(bytes[++i]);
        text += decodeCharacter(page, code).value_or(u'?');
    }
    return text;
}

std::string toCodePage(CodePage page, std::u16string_view text, char substitute) {
    if (page == codePage::Utf8) return toUtf8(text);
    std::string bytes;
    if (!isSupported(page)) return bytes;
    for (const char16_t unit : text) {
        const uint16_t code = encodeCharacter(page, unit).value_or(uint8_t(substitute));
        if (code > 0xFF) bytes += char(code >> 8);
        bytes += char(code);
    }
    return bytes;
}

}  // namespace nimbrel
