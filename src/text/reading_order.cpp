// Sorts words by where they start, which also brings together those that are printed over each other.
#include "support/checked.h"
#include "support/limits.h"
#include "text/word.h"

namespace nimbrel {
namespace {

struct Key {
    /// The word's start on the page as it is viewed.
    QUFixedPoint point;
    uint32_t word;
};

std::vector<Key> sortedKeys(std::span<const QDWordRec> words, int pageRotation) {
    const int quarterTurns = pageRotation % 90 == 0 ? pageRotation / 90 : 0;
    std::vector<Key> keys(words.size());
    for (uint32_t i = 0; i < words.size(); ++i) keys[i] = {turned(words[i].start, quarterTurns), i};
    std::ranges::stable_sort(keys, {}, [](const Key& key) { return topDownKey(key.point); });
    return keys;
}

bool readAlike(const QDWordRec& first, const QDWordRec& second) {
    const auto same = [](const WordCharacter& a, const WordCharacter& b) {
        return a.value == b.value && a.type == b.type;
    };
    return first.style() == second.style() && first.wide == second.wide &&
           std::ranges::equal(first.characters, second.characters, same);
}

/// Finds the words that repeat an earlier one. The sorted keys fall into bands of equal height.
class RepeatSearch {
public:
    RepeatSearch(std::span<QDWordRec> words, std::span<const Key> keys)
        : words_(words), places_(words.size()), repeats_(words.size()) {
        for (size_t first = 0, end = 0; first < keys.size(); first = end) {
            for (; end < keys.size() && keys[end].point.v == keys[first].point.v; ++end)
                places_[keys[end].word] = {keys[end].point, uint32_t(bands_.size())};
            bands_.push_back(keys.subspan(first, end - first));
        }
    }

    /// Tells for each word whether it is a repeat. The word that it repeats takes over its changes of style.
    std::vector<bool> run() && {
        for (uint32_t word = 0; word < words_.size() && steps_ < limit::textComparisons; ++word)
            if (!repeats_[word]) searchAround(word);
        return std::move(repeats_);
    }

private:
    struct Place {
        QUFixedPoint point;
        uint32_t band;
    };

    void searchAround(uint32_t word) {
        const QUFixed tolerance =
            saturate(words_[word].firstRun().emOnPage() / 16 * words_[word].firstRun().font->glyphScale);  // given
        const auto isNear = [&](size_t band) {
            return distance(bands_[band].front().point.v, places_[word].point.v) <= tolerance;
        };
        size_t band = places_[word].band;
        while (band > 0 && isNear(band - 1)) --band;
        for (; band < bands_.size() && isNear(band); ++band, ++steps_) searchBand(word, bands_[band], tolerance);
    }

    void searchBand(uint32_t word, std::span<const Key> band, QUFixed tolerance) {
        const int64_t x = places_[word].point.h;
        auto key = std::ranges::partition_point(band, [&](const Key& other) { return other.point.h < x - tolerance; });
        for (; key != band.end() && key->point.h <= x + tolerance; ++key, ++steps_) {
            if (key->word == word || repeats_[key->word] || !readAlike(words_[word], words_[key->word])) continue;
            repeats_[key->word] = true;
            words_[word].transitions = words_[key->word].transitions;
        }
    }

    std::span<QDWordRec> words_;
    std::vector<std::span<const Key>> bands_;
    std::vector<Place> places_;
    std::vector<bool> repeats_;
    size_t steps_ = 0;
};

/// Tells whether any word was marked.
bool eraseMarked(std::vector<QDWordRec>& words, const std::vector<bool>& marks) {
    const auto isMarked = [&](const QDWordRec& word) { return marks[&word - words.data()]; };
    return std::erase_if(words, isMarked) > 0;
}

}  // namespace

void dropRepeatsAndSort(WordList& list, int pageRotation) {
    std::vector<Key> keys = sortedKeys(list.words, pageRotation);
    if (eraseMarked(list.words, RepeatSearch(list.words, keys).run())) keys = sortedKeys(list.words, pageRotation);

    list.readingOrder.reserve(keys.size());
    for (const Key& key : keys) list.readingOrder.push_back(&list.words[key.word]);
}

}  // namespace nimbrel
