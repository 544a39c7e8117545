/*
 * Shares strikes through one cache, which adds up an estimate of their memory and drops those
 * obtained longest ago once the sum passes the budget. A list keeps the order of use and a map
 * leads from a key into that list, so one lock covers both. What is added to a dropped strike is
 * no longer counted.
 */
#include "fonts/engine/glyph_cache.h"

#include <list>
#include <map>

#include "support/brief_lock.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

/// Roughly what the containers spend on a strike and on a glyph.
constexpr size_t strikeOverhead = 512;
constexpr size_t glyphOverhead = sizeof(FontGlyph) + 64;

class GlyphCache {
public:
    std::shared_ptr<Strike> obtain(const StrikeKey& key) {
        const BriefLock lock(lock_);
        if (const auto found = byKey_.find(key); found != byKey_.end()) {
            // Splicing moves the node but keeps the map's iterator to it valid.
            newestFirst_.splice(newestFirst_.begin(), newestFirst_, found->second);
            return found->second->strike;
        }
        const auto strike = std::make_shared<Strike>(key);
        newestFirst_.push_front({strike});
        grow(*byKey_.emplace(key, newestFirst_.begin()).first->second, strikeOverhead);
        return strike;
    }

    void charge(const Strike& strike, size_t bytes) {
        const BriefLock lock(lock_);
        const auto found = byKey_.find(strike.key());
        // The key may by now belong to a newer strike, which must not pay for a dropped one.
        if (found != byKey_.end() && found->second->strike.get() == &strike) grow(*found->second, bytes);
    }

    void dropFace(const QDFontFaceRec& face) {
        const BriefLock lock(lock_);
        auto entry = byKey_.lower_bound({.face = &face, .scale = {.width = 0}});
        while (entry != byKey_.end() && entry->first.face == &face) entry = drop(entry);
    }

    size_t bytes() {
        const BriefLock lock(lock_);
        return bytes_;
    }

private:
    struct Entry {
        std::shared_ptr<Strike> strike;
        size_t bytes = 0;
    };
    using Index = std::map<StrikeKey, std::list<Entry>::iterator>;

    // This can drop the very entry it was given, so callers must not touch that afterwards. With
    // no entry left the sum is 0, which ends the loop before back() meets an empty list.
    void grow(Entry& entry, size_t bytes) {
        entry.bytes += bytes;
        bytes_ += bytes;
        while (bytes_ > glyphCacheBudget) drop(byKey_.find(newestFirst_.back().strike->key()));
    }

    Index::iterator drop(Index::iterator entry) {
        bytes_ -= entry->second->bytes;
        newestFirst_.erase(entry->second);
        return byKey_.erase(entry);
    }

    std::mutex lock_;
    std::list<Entry> newestFirst_;
    Index byKey_;
    size_t bytes_ = 0;
};

GlyphCache& cache() { return immortal<GlyphCache>(); }

}  // namespace

const FontGlyph& Strike::add(uint64_t id, FontGlyph glyph) {
    // Charging can drop this strike from the cache, so the caller has to hold a shared pointer to
    // it.
    cache().charge(*this, glyphOverhead + glyph.pixels.capacity() + glyph.path.capacity() * sizeof(float));
    return glyphs_.emplace(id, std::move(glyph)).first->second;
}

std::shared_ptr<Strike> obtainStrike(const StrikeKey& key) { return cache().obtain(key); }

void dropCachedGlyphs(const QDFontFaceRec& face) { cache().dropFace(face); }

size_t cachedGlyphBytes() { return cache().bytes(); }

}  // namespace nimbrel
