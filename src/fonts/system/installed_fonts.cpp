/*
 * Keeps the process's lists of installed and added fonts behind one lock and answers questions
 * about their entries. Constructing a LockedSysFonts takes the lock and builds the lists if need
 * be; the system is scanned only while YTFInitSysFontTable has allowed it, and otherwise the
 * installed list starts empty. Which characters a font covers is worked out at the first question
 * about it and then kept in the entry. The exported functions at the end address installed fonts
 * by their position in the list.
 */
#include "fonts/system/installed_fonts.h"

#include <nimbrel/system_fonts.h>

#include "fonts/system/character_map.h"
#include "fonts/system/font_map_cache.h"
#include "fonts/system/font_scan.h"
#include "fonts/system/languages.h"
#include "support/made_once.h"
#include "support/ownership.h"
#include "support/per_thread.h"

namespace nimbrel {
namespace {

struct YTFSysFontTable {
    // Recursive, so that a thread holding a LockedSysFonts can still call functions that lock
    // again, such as YTFSysFontHasUnicode.
    std::recursive_mutex lock;
    std::string dataFolder;
    bool mayBeRead = false;  ///< The installed fonts.
    MadeOnce<SysFontLists> lists;
};

YTFSysFontTable& table() { return immortal<YTFSysFontTable>(); }

// Runs inside the LockedSysFonts constructor, so the lock is already held while it reads the flag
// and the folder.
SysFontLists YTFSysFontTableBuild() {
    SysFontLists lists;
    if (!table().mayBeRead) return lists;
    for (YTFSysFontEntry& entry : scanFonts(platform::listInstalledFaces(), table().dataFolder, fontMapCachePath()))
        lists.installed.push_back(std::make_shared<YTFSysFontEntry>(std::move(entry)));
    return lists;
}

// The reference points into the entry, which keeps the bitset after the lock is released.
const std::bitset<codeCount16>& YTFSysFontBuildUnicodeMap(const YTFSysFontEntry& entry) {
    const std::lock_guard lock(table().lock);
    if (entry.coverage) return *entry.coverage;
    const auto coverage = std::make_shared<std::bitset<codeCount16>>();
    const auto face = SfntFace::open(entry.path, entry.faceIndex);
    // A bit is set when the unit has a glyph other than 0. If the face cannot be read, the empty
    // bitset is stored all the same, so the file is not tried again.
    if (const auto characters = face ? CharacterMap::of(*face) : std::nullopt)
        for (size_t unit = 0; unit < coverage->size(); ++unit) (*coverage)[unit] = characters->glyphOf(char16_t(unit));
    return *(entry.coverage = coverage);
}

/// Whether the host, going by its code page, would rather have the face's native name.
bool hostWantsNativeName(const YTFSysFontEntry& entry) {
    const auto isChinese = [](CodePage page) {
        return page == codePage::SimplifiedChinese || page == codePage::TraditionalChinese;
    };
    const CodePage host = QUGetACP(), own = YTFGetSysFontCodePage(entry);
    if (entry.language == language::English || host == codePage::Western) return false;
    // A single-byte host that is not Western gets native names. A CJK host gets them for fonts of
    // its own code page, and the two Chinese pages accept each other: a Japanese host does not
    // want a Korean font's native name.
    return !codePage::isDoubleByte(host) || host == own || (isChinese(host) && isChinese(own));
}

std::string nameForHost(const YTFSysFontEntry& entry) {
    const std::string name = YTFGetSysFontDisplayName(entry);
    const bool plain = std::ranges::all_of(name, [](unsigned char c) { return c != '.' && c >= ' ' && c <= 0x7F; });
    // FE FF is the byte order mark of big-endian UTF-16. The added zero byte and the one that ends
    // the C string together form a 16-bit terminator.
    return plain && !hostWantsNativeName(entry) ? name : "\xFE\xFF" + entry.unicodeFullName + '\0';
}

}  // namespace

void YTFInitSysFontTable(const std::string& dataFolder) {
    const std::lock_guard lock(table().lock);
    table().dataFolder = dataFolder;
    table().mayBeRead = true;
    // Lists built earlier, perhaps empty ones, must go so that the next use scans with the new
    // folder. Fonts added at run time go with them.
    table().lists.forget();
}

// Touches no file: it only withdraws the permission to scan, and lists already built stay in use.
void YTFRemoveTempFontFile() {
    const std::lock_guard lock(table().lock);
    table().mayBeRead = false;
}

void YTFFinSysFontTable() {
    const std::lock_guard lock(table().lock);
    table().mayBeRead = false;
    table().dataFolder.clear();
    table().lists.forget();
    SfntFace::forgetOpenFaces();
}

// Members are initialised in the order of their declaration, so the lock is held before the lists
// are looked up or built.
LockedSysFonts::LockedSysFonts() : lock_(table().lock), lists_(&table().lists.get(YTFSysFontTableBuild)) {}

SysFontPtr YTFSysFontAddFontFile(const std::string& path, const void* owner, SysFontKind kind) {
    // The file is read before the lock is taken, so other threads need not wait for it.
    auto read = YTFSysFontReadEntry("", 0, path);
    if (!read) return nullptr;
    read->owner = owner;
    read->kind = kind;
    const LockedSysFonts fonts;
    auto& list = kind == SysFontKind::Installed ? fonts->installed : fonts->added;
    return list.emplace_back(std::make_shared<YTFSysFontEntry>(std::move(*read)));
}

void YTFSysFontRemoveOwnerFonts(const void* owner) {
    const std::lock_guard lock(table().lock);
    // `find` is used in place of `get` so that removing fonts never sets off a scan. Only the
    // added list is searched.
    if (SysFontLists* lists = table().lists.find())
        std::erase_if(lists->added, [&](const auto& entry) { return entry->owner == owner; });
}

uint32_t YTFGetSysFontCodePage(const YTFSysFontEntry& entry) {
    return cjkCodePageOf(entry.language).value_or(codePage::Western);
}

std::vector<uint32_t> YTFGetCJKCodePages() {
    const LockedSysFonts fonts;
    std::vector<uint32_t> pages;
    for (const auto& [language, page] : cjkLanguages)
        if (std::ranges::count(fonts->installed, language, &YTFSysFontEntry::language)) pages.push_back(page);
    if (!pages.empty() && codePage::isDoubleByte(QUGetACP())) {
        // The host's page moves to the front, and is put there even if no installed font has it:
        // Japanese and Korean on a Korean host become Korean, Japanese.
        std::erase(pages, QUGetACP());
        pages.insert(pages.begin(), QUGetACP());
    }
    return pages;
}

bool YTFSysFontHasUnicode(const YTFSysFontEntry& entry, char16_t unit) {
    return YTFSysFontBuildUnicodeMap(entry)[unit];
}

bool YTFSysFontHasPrivateUse(const YTFSysFontEntry& entry) {
    const auto& coverage = YTFSysFontBuildUnicodeMap(entry);
    for (char16_t unit = 0xE000; unit <= 0xEFFF; ++unit)
        if (coverage[unit]) return true;
    return false;
}

}  // namespace nimbrel

using namespace nimbrel;

int32_t YTFGetSysFontNum() {
    return valueOr<int32_t>(0, [] { return int32_t(LockedSysFonts()->installed.size()); });
}

YTFSysFont YTFGetSysFont(int32_t index) {
    return valueOr<YTFSysFont>(nullptr, [&] {
        const LockedSysFonts fonts;
        // A negative index turns into a huge unsigned one, so a single comparison rejects both
        // ends. The pointer outlives the lock, but is good only while something still holds the
        // entry.
        return size_t(index) < fonts->installed.size() ? fonts->installed[index].get() : nullptr;
    });
}

const char* YTFGetSysFontName(int32_t index) {
    return valueOr<const char*>(nullptr, [&] {
        struct LastName : std::string {};
        // The text stays valid until the same thread calls this again.
        std::string& name = perThread<LastName>();
        const YTFSysFont entry = YTFGetSysFont(index);
        return entry ? (name = nameForHost(*entry)).c_str() : nullptr;
    });
}

int32_t YTFCheckEmbedAllowedFlag(int32_t index) {
    const YTFSysFont entry = YTFGetSysFont(index);
    // An index without a font counts as not allowed.
    return entry && entry->embeddingAllowed;
}

// The text belongs to the entry and lives no longer than it.
const char* YTFGetSysFontPDFNameByHandle(YTFSysFont font) { return font ? font->styledName.c_str() : nullptr; }
