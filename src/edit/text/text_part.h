// The runs and characters of a text, as hosts choose them.
#pragma once

#include "edit/fonts/font.h"
#include "edit/text/text.h"

namespace nimbrel {

/// Reads the codes of a run.
inline FontCodes codesOf(const QDETextItemRec& run) { return run.font ? run.font->codes() : FontCodes(); }

/// How many codes a run has.
int32_t charactersOf(const QDETextItemRec& run);
/// Where a code of a run (from 0) starts; beyond the last one, where the run ends.
size_t offsetOfCharacter(const QDETextItemRec& run, int32_t character);

/// A run, or one character of it.
struct TextPart {
    QDETextItemRec& run;
    int32_t runIndex;
    bool isCharacter;
    /// Which of the run's bytes.
    size_t offset, length;

    ByteView codes() const { return ByteView(run.codes).subspan(offset, length); }
};

/// The part of a text that a host chooses with QDETextRun or QDETextChar.
TextPart QDETextLookup(QDEText text, uint32_t flags, int32_t index);

/// The run of a text that a host numbers.
QDETextItemRec& runOf(QDEText text, int32_t index);

/// The string behind a handle. Null fails as a stale handle does.
QDETextItemRec& stringOf(QDETextItem item);

/// Gives a text a string of its own before codes move from it to another one: a host or another text may have it too.
inline void unshare(Ref<QDETextItemRec>& run) {
    if (run->references() > 1) run = QDEObjNew<QDETextItemRec>(*run);
}

/// Whether two runs differ in nothing but their codes and places.
bool looksTheSame(const QDETextItemRec& a, const QDETextItemRec& b);

/// The state of a string for a font of size 1.
QDETextState normalized(QDETextState state);

}  // namespace nimbrel
