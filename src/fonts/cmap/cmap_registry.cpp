/*
 * Finds CMaps by name and shares them among all callers. A name is sought first among the embedded
 * CMaps and then in the library, where a CMap is loaded on first request, linked to its base,
 * which is loaded the same way, and cached. Parsing a stream gives it a generated name that leads
 * back to it while somebody holds the record. All of this lives in one registry under one lock,
 * and QDCMapInit has to list the folder before any file can be found; the Identity CMaps need
 * none.
 */
#include "fonts/cmap/cmap_registry.h"

#include <nimbrel/fonts.h>

#include <unordered_map>

#include "fonts/cmap/cmap_file.h"
#include "fonts/cmap/cmap_parser.h"
#include "fonts/encodings.h"
#include "fonts/font_table.h"
#include "objects/access.h"
#include "objects/copy.h"
#include "platform/files.h"
#include "support/ascii.h"
#include "support/atoms.h"
#include "support/checked.h"
#include "support/format.h"
#include "support/format_tokens.h"
#include "support/memory.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

struct CMapRegistry {
    // Recursive, because its holders call one another: QDCMapGetByName calls predefinedCMap, which
    // comes back to itself through linkToBase.
    std::recursive_mutex lock;
    std::string folder;
    std::unordered_map<std::string, std::string> filesByLowerName;
    std::unordered_map<QUAtom, CMapPtr> cmaps;
    // Weak, so that being listed does not keep an embedded CMap alive.
    std::unordered_map<QUAtom, std::weak_ptr<const QDCMapRec>> embedded;
    std::unordered_map<QUAtom, MadeOnce<std::shared_ptr<const QDCIDToUnicodeRec>>> collections;
    int loadDepth = 0;

    /// Nothing for a file that is missing or empty.
    std::optional<std::string> pathOf(std::string_view name) {
        const auto found = filesByLowerName.find(lowerAscii(name));
        if (found == filesByLowerName.end()) return std::nullopt;
        std::string path = folder + found->second;
        const auto info = platform::itemInfo(path.c_str());
        return info && info->isRegular && info->size > 0 ? std::optional(std::move(path)) : std::nullopt;
    }

    void listFiles() {
        for (const std::string& name : platform::namesIn(folder)) {
            filesByLowerName.emplace(lowerAscii(name), name);
            // The UniJIS2004 names also lead to the UniJIS-UTF16 files; emplace leaves an entry
            // that is already there.
            if (name == "UniJIS-UTF16-H") filesByLowerName.emplace("unijis2004-utf16-h", name);
            if (name == "UniJIS-UTF16-V") filesByLowerName.emplace("unijis2004-utf16-v", name);
        }
    }
};

CMapRegistry& registry() { return immortal<CMapRegistry>(); }

// These lie in the same folder but have the other file layout, so loadPredefined must not offer
// them as CMaps.
bool isCollectionFile(std::string_view name) {
    return std::ranges::any_of(std::array{atom::Japan1_UCS2, atom::Korea1_UCS2, atom::GB1_UCS2, atom::CNS1_UCS2},
                               [&](QUAtom file) { return lowerAscii(atomName(file)) == lowerAscii(name); });
}

bool isUnicodeKeyedName(std::string_view name) {
    if (!name.ends_with("-H") && !name.ends_with("-V")) return false;
    constexpr std::string_view families[] = {"UniJIS-UCS2", "UniJIS-UCS2-HW", "UniJIS-UTF16", "UniJIS2004-UTF16",
                                             "UniGB-UCS2",  "UniGB-UTF16",    "UniCNS-UCS2",  "UniCNS-UTF16",
                                             "UniKS-UCS2",  "UniKS-UTF16"};
    // The suffix is cut off first: UniJIS-UCS2-HW-V is looked up as UniJIS-UCS2-HW.
    return std::ranges::count(families, name.substr(0, name.size() - 2)) != 0;
}

bool isIdentity(QUAtom name) { return name == atom::Identity_H || name == atom::Identity_V; }

std::shared_ptr<QDCMapRec> identityCMap(QUAtom name) {
    auto cmap = std::make_shared<QDCMapRec>();
    cmap->registry = atomOf(token::cidRegistry);
    cmap->ordering = atom::Identity;
    cmap->wMode = name == atom::Identity_V;
    cmap->spaces = {{0x0000, 0xFFFF, 2}};
    // One range that starts at code 0 with CID 0 makes each code its own CID: 0x1234 gives 0x1234.
    cmap->cidRanges = RangeTable<CIDRange>({{0x0000, 0xFFFF, 0}});
    return cmap;
}

/// Null when the library has none of that name.
CMapPtr predefinedCMap(QUAtom name);

/// Only a CMap of the library can be named as a base, so a document cannot build a long chain.
void linkToBase(QDCMapRec& cmap) {
    // A name that finds nothing leaves baseMap alone, which keeps the base that QDCMapParseStream
    // took from a stream.
    if (CMapPtr base = predefinedCMap(cmap.base)) cmap.baseMap = std::move(base);
    cmap.settleCodeLengths();
}

/// The CMap that the dictionary of an embedded one brings along as its base, if any. The chain of streams ends there.
CMapPtr embeddedBaseOf(QabObj stream) {
    const auto base = getStream(stream, "UseCMap"_atom);
    if (!base) return nullptr;
    // parseEncodingCMap takes only a name from UseCMap, so the base's own base can come from the
    // library but not from a further stream.
    const auto cmap = parseEncodingCMap(*base).cmap;
    linkToBase(*cmap);
    return cmap;
}

CMapPtr loadPredefined(QUAtom name) {
    const std::string_view text = atomName(name);
    const auto path = isCollectionFile(text) ? std::nullopt : registry().pathOf(text);
    if (!path && !isIdentity(name)) return nullptr;

    const auto cmap = path ? QDCMapLoadFile(*path) : identityCMap(name);
    // A damaged file counts as a CMap without ranges. As that is not null, predefinedCMap caches
    // it and does not read the file again.
    if (!cmap) return std::make_shared<QDCMapRec>();
    cmap->name = name;
    if (text == "UniJIS2004-UTF16-V") cmap->base = "UniJIS2004-UTF16-H"_atom;
    // With noLoad the name alone is judged. A full query would ask for this very CMap, which is
    // not cached yet, and start loading it again.
    cmap->twoByte = cmap->twoByte || QDCMapIsTwoByteName(name, /*noLoad=*/true);
    cmap->unicodeKeyed = isUnicodeKeyedName(text);

    // The deepest level drops its base, so a cycle of files, none of them cached until it is done,
    // comes to an end. The guard's limit is one higher to admit this level.
    if (registry().loadDepth == limit::cmapChain) cmap->base = 0;
    const DepthGuard depth(registry().loadDepth, limit::cmapChain + 1);
    linkToBase(*cmap);
    return cmap;
}

CMapPtr predefinedCMap(QUAtom name) {
    if (!name) return nullptr;
    const std::lock_guard lock(registry().lock);
    if (const auto found = registry().cmaps.find(name); found != registry().cmaps.end()) return found->second;
    const CMapPtr cmap = complete([&] { return loadPredefined(name); });
    // A missing name is not stored, so it is looked for again next time.
    if (cmap) registry().cmaps[name] = cmap;
    return cmap;
}

constexpr std::string_view embeddedPrefix = "Custom";

/// Has its name registered for as long as it lives.
struct EmbeddedCMap {
    explicit EmbeddedCMap(ParsedCMap parsed) : cmap(std::move(parsed.cmap)) {
        // Number 7 and the name Foo give Custom7_Foo; encodingEntryFor tells embedded CMaps by the
        // prefix.
        cmap->name = atomOf(formatted("%s%u_%s", embeddedPrefix.data(), number.value(), parsed.name.c_str()));
    }
    // The body runs before the members are destroyed, so the number is still held while the name
    // is taken out.
    ~EmbeddedCMap() {
        const std::lock_guard lock(registry().lock);
        registry().embedded.erase(cmap->name);
    }

    const NameNumber number{NameNumber::CMap};
    const std::shared_ptr<QDCMapRec> cmap;
};

template <class Value>
Value propertyOf(QUAtom name, Value QDCMapRec::*property, std::type_identity_t<Value> otherwise) {
    const CMapPtr cmap = QDCMapGetByName(name);
    return cmap ? (*cmap).*property : otherwise;
}

/// One bit for each UTF-16 unit, set when the CMap or one of its bases maps it.
Bytes unicodeCoverage(const QDCMapRec& cmap) {
    Bytes bits(codeCount16 / 8);
    // Unit 0x41 is bit 0x40 of byte 8.
    const auto bitOf = [](uint32_t unit) { return uint8_t(0x80 >> unit % 8); };
    for (const QDCMapRec* link = &cmap; link; link = link->baseMap.get())
        for (const CIDRange& range : link->cidRanges.entries())
            for (uint32_t unit = range.low; unit <= range.high; ++unit) bits[unit / 8] |= bitOf(unit);

    constexpr char16_t fullwidthHyphenMinus = 0xFF0D;
    const std::string_view name = atomName(cmap.name);
    // In these CMaps FF0D is reported as unmapped even when a range holds it; names with -HW- keep
    // it.
    if (name.starts_with("UniJIS") && !contains(name, "-HW-"))
        bits[fullwidthHyphenMinus / 8] &= ~bitOf(fullwidthHyphenMinus);
    return bits;
}

}  // namespace

void QDCMapInit(std::string codemapFolder) {
    const std::lock_guard lock(registry().lock);
    QDCMapFin();
    registry().folder = std::move(codemapFolder);
    registry().listFiles();
    require(!registry().filesByLowerName.empty(), error::FileNotFound);
}

// The embedded CMaps stay listed, since they do not come from the folder, and records that callers
// still hold live on.
void QDCMapFin() {
    const std::lock_guard lock(registry().lock);
    registry().folder.clear();
    registry().filesByLowerName.clear();
    registry().cmaps.clear();
    registry().collections.clear();
}

CMapPtr QDCMapGetByName(QUAtom name) {
    const std::lock_guard lock(registry().lock);
    const auto embedded = registry().embedded.find(name);
    // A listed name whose last holder has just let go gives null; the library is not asked.
    return embedded == registry().embedded.end() ? predefinedCMap(name) : embedded->second.lock();
}

std::shared_ptr<const QDCIDToUnicodeRec> cidToUnicodeFile(QUAtom fileName) {
    const std::lock_guard lock(registry().lock);
    return registry().collections[fileName].get([&] {
        const auto path = registry().pathOf(atomName(fileName));
        return path ? std::make_shared<const QDCIDToUnicodeRec>(loadCIDToUnicodeFile(*path)) : nullptr;
    });
}

CMapPtr QDCMapParseStream(QabObj stream) {
    const CMapPtr parsed = valueOr<CMapPtr>(nullptr, [&] {
        std::shared_ptr<const EmbeddedCMap> embedded;
        Sources sources = Sources::of([&] {
            embedded = std::make_shared<const EmbeddedCMap>(parseEncodingCMap(stream));
            // A base stream that fails costs only the base, not the whole CMap. linkToBase runs
            // later, so a library CMap named as the base takes the place of this one.
            embedded->cmap->baseMap = valueOr<CMapPtr>(nullptr, [&] { return embeddedBaseOf(stream); });
        });
        embedded->cmap->stream = stream;
        embedded->cmap->sources = std::move(sources);
        linkToBase(*embedded->cmap);
        // This pointer shares ownership of the EmbeddedCMap but points at its record, so the name
        // stays registered until the last copy is gone.
        const CMapPtr cmap(embedded, embedded->cmap.get());
        // The stream has been parsed by now, so a long one does not hold up lookups in other
        // threads.
        const std::lock_guard lock(registry().lock);
        registry().embedded[cmap->name] = cmap;
        return cmap;
    });
    return parsed ? parsed : QDCMapGetByName(atom::Identity_H);
}

QabObj encodingEntryFor(QabDoc doc, QUAtom name) {
    if (!atomName(name).starts_with(embeddedPrefix)) return makeName(name);
    const CMapPtr cmap = QDCMapGetByName(name);
    require(cmap && cmap->sources.areUnchanged());
    return storableIn(doc, cmap->stream);
}

bool QDCMapExists(QUAtom name) { return QDCMapGetByName(name) != nullptr; }

QUAtom QDCMapGetOrderingAtom(QUAtom name) { return propertyOf(name, &QDCMapRec::ordering, QUAtomNull); }

bool QDCMapIsTwoByteName(QUAtom name, bool noLoad) {
    if (name == atom::H || name == atom::V || isIdentity(name) || isUnicodeKeyedName(atomName(name))) return true;
    return !noLoad && propertyOf(name, &QDCMapRec::twoByte, false);
}

uint32_t QDCMapCIDToCode(uint32_t cid, QUAtom name, int32_t* wMode, uint32_t skip) {
    // Set before the lookup, so the caller gets a value even when there is no such CMap.
    if (wMode) *wMode = 0;
    const CMapPtr cmap = QDCMapGetByName(name);
    return cmap ? cmap->codeOf(cid, wMode, skip) : noCode;
}

}  // namespace nimbrel

using namespace nimbrel;

uint8_t* UTF16CheckTbl(QUAtom cmapName) {
    return guarded([&]() -> uint8_t* {
        const CMapPtr cmap = QDCMapGetByName(cmapName);
        // The table has a bit for each UTF-16 unit, so it has a meaning only for a CMap whose
        // codes are such units.
        if (!cmap || !cmap->unicodeKeyed) return nullptr;
        return reinterpret_cast<uint8_t*>(copyForHost(asText(unicodeCoverage(*cmap))));
    });
}
