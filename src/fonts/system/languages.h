// The Windows language numbers that fonts label their names with.
#pragma once

#include <optional>
#include <utility>

#include "platform/code_page_conversion.h"

namespace nimbrel {

namespace language {
inline constexpr uint32_t TraditionalChinese = 1028;
inline constexpr uint32_t English = 1033;
inline constexpr uint32_t Japanese = 1041;
inline constexpr uint32_t Korean = 1042;
inline constexpr uint32_t SimplifiedChinese = 2052;
}  // namespace language

inline constexpr std::pair<uint32_t, CodePage> cjkLanguages[] = {
    {language::TraditionalChinese, codePage::TraditionalChinese},
    {language::Japanese, codePage::Japanese},
    {language::Korean, codePage::Korean},
    {language::SimplifiedChinese, codePage::SimplifiedChinese},
};

constexpr std::optional<CodePage> cjkCodePageOf(uint32_t wanted) {
    for (const auto& [language, page] : cjkLanguages)
        if (language == wanted) return page;
    return std::nullopt;
}

/// English for any code page that is not a CJK one.
constexpr uint32_t languageOfCodePage(CodePage wanted) {
    for (const auto& [language, page] : cjkLanguages)
        if (page == wanted) return language;
    return language::English;
}

/// The code page of a Windows-platform encoding ID of the cmap and name tables; nullopt for Unicode and symbols.
constexpr std::optional<CodePage> codePageOfEncodingId(uint16_t encoding) {
    switch (encoding) {
        case 2: return codePage::Japanese;
        case 3: return codePage::SimplifiedChinese;
        case 4: return codePage::TraditionalChinese;
        case 5: return codePage::Korean;
        default: return std::nullopt;
    }
}

}  // namespace nimbrel
