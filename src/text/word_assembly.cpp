// Walks the ordered runs glyph by glyph. Geometry decides whether a word goes on into the next run, and the classes of
// the characters decide where it ends inside one.
#include <ranges>

#include "text/accents.h"
#include "text/glyph_reader.h"
#include "text/run_joins.h"
#include "text/word_draft.h"
#include "text/word_finder.h"

namespace nimbrel {
namespace {

/// What the word in progress ends with; from Skip on, what is done instead of adding a glyph to it.
enum Step : uint8_t {
    Start,
    Sign,     ///< Nothing but one punctuation mark.
    Letters,  ///< Also those of a ligature, unless an apostrophe follows.
    Digits,
    Decimal,  ///< Digits and a comma or a full stop, which more digits may follow.
    Closed,   ///< Punctuation, which only more punctuation may follow.
    Spelled,  ///< A ligature.
    Elided,   ///< Letters with an apostrophe.
    Symbol,
    Mirror,  ///< Letters that are read from right to left.

    Skip,
    Single,  ///< The glyph is a word by itself.
    Break,   ///< The glyph starts the next word.
    Spaced,  ///< The word ends, and a space follows it.
};

// clang-format off
constexpr Step steps[Skip][charClassCount] = {
    //             Letter   Digit   Separator Comma    FullStop Space   Ligature Alone   Joiner  Symbol  RightToLeft
    /* Start   */ {Letters, Digits, Sign,     Sign,    Sign,    Skip,   Spelled, Single, Sign,   Symbol, Mirror},
    /* Sign    */ {Break,   Break,  Sign,     Sign,    Sign,    Spaced, Break,   Break,  Sign,   Break,  Mirror},
    /* Letters */ {Letters, Digits, Closed,   Closed,  Closed,  Spaced, Spelled, Break,  Elided, Break,  Break},
    /* Digits  */ {Letters, Digits, Closed,   Decimal, Decimal, Spaced, Spelled, Break,  Closed, Break,  Break},
    /* Decimal */ {Break,   Digits, Closed,   Closed,  Closed,  Spaced, Break,   Break,  Closed, Break,  Break},
    /* Closed  */ {Break,   Break,  Closed,   Closed,  Closed,  Spaced, Break,   Break,  Closed, Break,  Break},
    /* Spelled */ {Letters, Digits, Closed,   Closed,  Closed,  Spaced, Spelled, Break,  Closed, Break,  Break},
    /* Elided  */ {Elided,  Break,  Break,    Break,   Break,   Spaced, Break,   Break,  Closed, Break,  Break},
    /* Symbol  */ {Break,   Break,  Break,    Break,   Break,   Break,  Break,   Break,  Break,  Break,  Break},
    /* Mirror  */ {Break,   Break,  Break,    Break,   Break,   Spaced, Break,   Break,  Break,  Break,  Mirror},
};
// clang-format on

/// Whether a sign stands apart from what is before it. That of an amount does not, nor a bracket that closes.
bool partsWords(const WordCharacter& before, const WordCharacter& sign) {
    constexpr std::u16string_view ofAmounts = u"%\u2030\u00B0$\u20AC\u00A3\u00A5", opening = u"([{", closing = u")]}";
    const auto isOneOf = [](std::u16string_view signs, const WordCharacter& c) {
        return signs.find(c.value) != signs.npos;
    };
    if (before.run == sign.run && before.glyph == sign.glyph) return false;
    return sign.type & QDCharPunctuation && !isOneOf(ofAmounts, sign) &&
           (!isOneOf(closing, sign) || isOneOf(opening, before));
}

class WordAssembler {
public:
    WordAssembler(QDWordFinder finder, WordList& list, const QUFixedRect& cropBox)
        : finder_(finder), list_(list), cropBox_(cropBox) {}

    void addRun(const CollectedRun& run) {
        if (!word_.empty() && !startsBelowAccent(run)) joinOrEndWordAt(run);
        addGlyphs(run);
        if (!word_.empty() && endsInHyphen()) holdHyphen();
    }

    void endWord(bool gapFollows) {
        if (!word_.empty()) QDWordFinderAddWord(finder_, list_, word_, gapFollows, cropBox_);
        word_.clear();
        state_ = Start;
    }

private:
    // ---- Between runs ----

    void joinOrEndWordAt(const CollectedRun& run) {
        const CollectedRun& previous = *word_.segments.back().run;
        const bool sameKind = run.font->isType3 == previous.font->isType3;
        const bool alike =
            sameKind && std::ranges::equal(run.layers->names, word_.characters.front().run->layers->names);
        // Within one tagged sequence the producer writes its spaces out; elsewhere a jump stands for one.
        bool gapFollows = run.mcid < 0 || run.mcid != previous.mcid;
        bool goesOn = false;
        if (alike && word_.segments.back().endsLine) {
            goesOn = resumeAfterHyphen(run) || followsClosely(run, previous, /*allowResize=*/false);
            gapFollows = false;
        } else if (alike) {
            goesOn = followsClosely(run, previous, /*allowResize=*/true) ||
                     (isSpreadLetter(run, previous) && state_ == Letters && startsWithLetterOrDigit(run));
        }

        if (!goesOn && !(sameKind && startsWithMarkOn(run, previous))) endWord(gapFollows);
    }

    bool startsWithLetterOrDigit(const CollectedRun& run) {
        GlyphReader& reader = readerOf(*run.font);
        const ByteView code = run.bytes().first(reader.lengthOfCode(run.bytes()));
        const CharClass charClass = reader.read(code, reader.isCJKFont()).charClass;
        return charClass == CharClass::Letter || charClass == CharClass::Ligature || charClass == CharClass::Digit;
    }

    bool startsBelowAccent(const CollectedRun& run) const {
        const WordCharacter& last = word_.characters.back();
        return isSpacingAccent(last.value) && standsAboveOrBelow(run, 0, last);
    }

    bool endsInHyphen() const {
        const std::vector<WordCharacter>& characters = word_.characters;
        return characters.size() >= 2 && characters.back().type & QDCharHyphen &&
               characters.end()[-2].type & (QDCharLetter | QDCharUpperCase);
    }

    /// The hyphen counts as soft until the next run shows that it is not.
    void holdHyphen() {
        if (word_.isRotated()) return endWord(/*gapFollows=*/false);
        word_.characters.back().type |= QDCharSoftHyphen;
        word_.segments.back().endsLine = true;
    }

    bool resumeAfterHyphen(const CollectedRun& run) {
        if (continuesHyphenatedWord(run, word_.characters, finder_->alphabet)) {
            state_ = Letters;
            return true;
        }
        word_.characters.back().type &= ~QDCharSoftHyphen;
        word_.segments.back().endsLine = false;
        return false;
    }

    // ---- Inside a run ----

    GlyphReader& readerOf(const MeasuredFont& font) {
        if (&font != readerFont_) {
            reader_ = &readers_.try_emplace(&font, finder_->alphabet, *font.record).first->second;
            readerFont_ = &font;
        }
        return *reader_;
    }

    void addGlyphs(const CollectedRun& run) {
        GlyphReader& reader = readerOf(*run.font);
        bool inCJK = reader.isCJKFont();
        for (int32_t index = 0; index < run.count;) {
            const ByteView rest = run.bytes().subspan(index);
            const int32_t length = reader.lengthOfCode(rest);
            const GlyphText& glyph = reader.read(rest.first(length), inCJK);
            inCJK |= glyph.startsCJK;
            addGlyph(glyph, run, index, length);
            index += length;
            codeOffset_ += length;
        }
    }

    void addGlyph(const GlyphText& glyph, const CollectedRun& run, int32_t index, int32_t length) {
        if (joinWithAccent(glyph, run, index, length)) return;
        Step step = steps[state_][size_t(glyph.charClass)];
        if (step == Break || step == Spaced || !word_.hasRoomFor(glyph.characters().size())) {
            if (glyph.charClass == CharClass::RightToLeft)
                endWordBeforeSigns();
            else
                endWord(step == Spaced);
            step = steps[Start][size_t(glyph.charClass)];
        }
        if (step == Skip) return;

        extendSegment(run, index, length);
        for (const auto [value, type] : glyph.characters()) addCharacter({&run, value, type, index});
        summarise(glyph, length);
        if (step == Single)
            endWord(/*gapFollows=*/false);
        else
            state_ = step;
    }

    /// Signs between a word and one that is read from right to left are words by themselves, since the direction of the
    /// line tells their order.
    void endWordBeforeSigns() {
        const auto codeOf = [&](const WordCharacter& sign) {
            const ByteView rest = sign.run->bytes().subspan(sign.glyph);
            return rest.first(readerOf(*sign.run->font).lengthOfCode(rest));
        };
        std::vector<WordCharacter> signs;
        auto& [characters, segments, summary] = word_;
        while (characters.size() > 1 && partsWords(characters.end()[-2], characters.back())) {
            const WordCharacter& sign = signs.emplace_back(characters.back());
            characters.pop_back();
            segments.back().end = sign.run->positions[sign.glyph];
            if (characters.back().run != sign.run) segments.pop_back();
            --summary.glyphCount;
            summary.codeBytes -= codeOf(sign).size();
            codeOffset_ -= codeOf(sign).size();
        }
        endWord(/*gapFollows=*/false);
        for (const WordCharacter& sign : signs | std::views::reverse) {
            const ByteView code = codeOf(sign);
            addGlyph(readerOf(*sign.run->font).read(code, /*inCJK=*/false), *sign.run, sign.glyph, code.size());
            codeOffset_ += code.size();
            endWord(/*gapFollows=*/false);
        }
    }

    /// An accent and its letter come in either order. Where they make no character, as in formulas, both are kept.
    bool joinWithAccent(const GlyphText& glyph, const CollectedRun& run, int32_t index, int32_t length) {
        if (word_.empty() || glyph.characters().size() != 1 || !finder_->alphabet.isUnicode()) return false;
        const auto [value, type] = glyph.characters().front();
        WordCharacter& last = word_.characters.back();
        const bool accentFirst = isSpacingAccent(last.value);
        if (!accentFirst && !isSpacingAccent(value)) return false;
        if (glyph.charClass == CharClass::Space || !word_.hasRoomFor(1) || !standsAboveOrBelow(run, index, last))
            return false;

        if (const char16_t merged = accentFirst ? withAccent(value, last.value) : withAccent(last.value, value)) {
            if (accentFirst) last = {.run = &run, .glyph = index};
            last.value = merged;
            last.type = typeOfUnit(finder_->alphabet, merged);
            ++word_.summary.charDelta;
        } else {
            word_.characters.push_back({&run, value, type, index});
        }
        extendSegment(run, index, length);
        summarise(glyph, length);
        state_ = Letters;
        return true;
    }

    void extendSegment(const CollectedRun& run, int32_t index, int32_t length) {
        if (word_.empty() || word_.segments.back().run != &run)
            word_.segments.push_back({.run = &run, .start = run.positions[index]});
        word_.segments.back().end = run.positionAt(index + length);
    }

    void addCharacter(const WordCharacter& character) {
        // Thai fonts show the vowel AM as two glyphs.
        constexpr char16_t nikhahit = 0x0E4D, saraAa = 0x0E32, saraAm = 0x0E33;
        if (character.value == saraAa && !word_.empty() && word_.characters.back().value == nikhahit)
            word_.characters.back().value = saraAm;
        else
            word_.characters.push_back(character);
    }

    void summarise(const GlyphText& glyph, int32_t length) {
        WordDraft::Summary& summary = word_.summary;
        if (summary.glyphCount++ == 0) summary.codeOffset = codeOffset_;
        summary.codeBytes += length;
        summary.wide |= glyph.wide;
        summary.rightToLeft |= glyph.charClass == CharClass::RightToLeft;
        if (glyph.charClass == CharClass::Ligature) summary.charDelta -= int8_t(glyph.characters().size() - 1);
    }

    const QDWordFinder finder_;
    WordList& list_;
    const QUFixedRect cropBox_;

    std::unordered_map<const MeasuredFont*, GlyphReader> readers_;
    const MeasuredFont* readerFont_ = nullptr;
    GlyphReader* reader_ = nullptr;

    WordDraft word_;
    Step state_ = Start;
    uint32_t codeOffset_ = 0;
};

}  // namespace

void QDWordFinderBuildWords(QDWordFinder finder, WordList& list, const QUFixedRect& cropBox) {
    // Only East Asian text comes near a word for every two bytes; room that stays unused costs nothing.
    size_t codeBytes = 0;
    for (const CollectedRun* run : list.collector->runs) codeBytes += run->count;
    list.words.reserve(codeBytes / 2);

    WordAssembler assembler(finder, list, cropBox);
    for (const CollectedRun* run : list.collector->runs) assembler.addRun(*run);
    assembler.endWord(/*gapFollows=*/false);
}

}  // namespace nimbrel
