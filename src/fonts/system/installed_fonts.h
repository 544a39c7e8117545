// The process-wide table of installed fonts, which is built on first use. Any thread may call these functions.
#pragma once

#include <mutex>
#include <vector>

#include "fonts/system/font_entry.h"

namespace nimbrel {

/// Remembers the resource fonts folder, whose name ends in a slash, and reads nothing.
void YTFInitSysFontTable(const std::string& dataFolder);
/// Keeps a table that has not been built from being built while the library stops.
void YTFRemoveTempFontFile();
void YTFFinSysFontTable();

struct SysFontLists {
    using List = std::vector<std::shared_ptr<YTFSysFontEntry>>;
    List installed;
    List added;  ///< At run time, by documents or by the host.
};

/// Holds the table's lock, and builds the table when that has not happened yet.
class LockedSysFonts {
public:
    LockedSysFonts();
    SysFontLists* operator->() const { return lists_; }

private:
    std::unique_lock<std::recursive_mutex> lock_;
    SysFontLists* lists_;
};

/// Adds the first face of a file; null when that cannot be read.
SysFontPtr YTFSysFontAddFontFile(const std::string& path, const void* owner, SysFontKind kind);
void YTFSysFontRemoveOwnerFonts(const void* owner);

/// The code page of the entry's language.
uint32_t YTFGetSysFontCodePage(const YTFSysFontEntry& entry);

/// The code pages of the installed CJK fonts; when there are any, a CJK host's own comes first.
std::vector<uint32_t> YTFGetCJKCodePages();

bool YTFSysFontHasUnicode(const YTFSysFontEntry& entry, char16_t unit);
/// Whether it maps anything from U+E000 to U+EFFF.
bool YTFSysFontHasPrivateUse(const YTFSysFontEntry& entry);

}  // namespace nimbrel
