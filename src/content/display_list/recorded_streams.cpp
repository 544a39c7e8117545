/*
 * Holds one entry per stream: find enters a first run without a list, and only an equal start gets
 * back a list that keep has stored.
 */
#include "content/display_list/recorded_streams.h"

namespace nimbrel {

InheritedState::InheritedState(const QDContentGState& state)
    : ignoresColors(state.glyphNoColor),
      fillsWhite(state.fill.isWhite()),
      lineWidth(state.lineWidth),
      miterLimit(state.miterLimit),
      font(state.font),
      fontSize(state.fontSize),
      charSpacing(state.charSpacing),
      wordSpacing(state.wordSpacing),
      leading(state.leading),
      rise(state.rise),
      horizScale(state.horizScale),
      renderMode(state.renderMode),
      textMatrix(state.textMatrixReal) {}

RecordedStreams::Lookup RecordedStreams::find(const Start& start) {
    const auto [entry, isNew] = streams_.try_emplace(start.stream, Entry{start, nullptr});
    // A stream seen with another start still counts as repeating, but its list is not offered.
    if (isNew || entry->second.start != start) return {.repeats = !isNew};
    return {.list = entry->second.list, .repeats = true};
}

void RecordedStreams::keep(const Start& start, std::shared_ptr<const QDDisplayList> list) {
    constexpr size_t mostBytes = size_t(64) << 20;
    // The limit is tested before adding: 60 MiB and a list of 6 make 66, and the next call empties
    // everything first.
    if (bytes_ > mostBytes) {
        streams_.clear();
        bytes_ = 0;
    }
    bytes_ += list->byteCount();
    streams_.insert_or_assign(start.stream, Entry{start, std::move(list)});
}

}  // namespace nimbrel
