// Runs one content stream through a set of callbacks. Parsing and playing alternate element by element, so that
// drawing starts at once and can pause anywhere; a page that has been parsed before is played from the cache.
#pragma once

#include <nimbrel/document.h>

#include <functional>

#include "content/display_list/cache.h"
#include "content/display_list/player.h"

namespace nimbrel {

class QDContentMachine;
class RecordedStreams;

enum class InterpretMode {
    Full,
    /// Paths, images, shadings and graphics-state parameter dictionaries are not recorded.
    TextOnly,
};

/// What a context interprets.
struct ContentSource {
    QabDoc doc = nullptr;
    /// A stream or an array of streams; null when `data` is the content.
    QabObj contents{};
    /// Decoded content, which must outlive the context.
    ByteView data;
    QabObj resources{};
    InterpretMode mode = InterpretMode::Full;
    /// The state of the invoking stream, or null for the defaults.
    const QDContentGState* baseState = nullptr;
    /// Measures text and strokes as in the default state, so that one list serves every glyph of a Type 3 font.
    bool measuresAfresh = false;
    /// The part of the plane that counts for the context's box.
    YRipRect region = unboundedBox;
    /// The page whose contents these are, when their list is to be looked up in the cache and kept there.
    QDPage owner = nullptr;
    /// For a stream that may run often: where the lists of the present draw are kept, and which stream `data` is.
    RecordedStreams* recorded = nullptr;
    QabObj stream{};
};

/// A host's abort procedure. All contexts of a draw share one, so that it is not asked too often and its answer
/// holds for all of them.
class AbortPoll {
public:
    AbortPoll(QDCancelProc proc = nullptr, void* data = nullptr);

    /// Whether enough time has passed since the host was last asked.
    bool isDue(uint32_t now) const { return now - lastAsked_ > interval; }
    /// Asks the host, unless it has aborted already, and tells whether it has.
    bool ask();
    bool askIfDue();

    bool aborted() const { return aborted_; }
    bool hasProcedure() const { return bool(proc_); }

private:
    static constexpr uint32_t interval = 400;  // milliseconds, given

    QDCancelProc proc_;
    void* data_;
    uint32_t lastAsked_;
    bool aborted_ = false;
};

inline constexpr uint32_t noTimeLimit = 0xFFFFFFFF;

class QDContentContext {
public:
    /// The callbacks must outlive the context, whose destructor closes through them whatever is still open.
    QDContentContext(const ContentSource& source, QDDrawCallbacks& callbacks);
    ~QDContentContext();

    /// The culling rectangles, flags and pass mode; set them before executing.
    QDContentPlayState& playState() { return player_.playState; }
    /// Sets the CTM that the content starts with.
    void setBaseMatrix(const FloatMatrix& matrix);

    /// Plays until the content ends, the host aborts or `timeBudget` milliseconds are over. After Unfinished, another
    /// call goes on from there. Errors in the content end it with Failed; those of the callbacks are thrown.
    PlayResult execute(uint32_t timeBudget, AbortPoll& poll);
    PlayResult execute();

    /// The bounds of what the content draws, once it has ended.
    const YRipRect& box() const { return list_->box(); }

private:
    template <class Read>
    void read(Read work);
    void findPageList(const ContentSource& source);
    void findStreamList(const ContentSource& source);
    const DisplayElement& QDContentNextElement();
    void recordMore();
    PlayResult outcome() const;
    PlayResult finish();

    QDDrawCallbacks& callbacks_;
    std::shared_ptr<const QDDisplayList> list_;
    const DisplayElement* played_ = nullptr;  ///< The last element that is done with.

    // While the list is being recorded.
    QDDisplayList* recording_ = nullptr;
    std::unique_ptr<QDContentMachine> machine_;
    std::optional<SourceReader> reader_;  ///< For a page's list.
    /// Takes the finished list, if it is wanted again and has no more than so many bytes.
    std::function<void(std::shared_ptr<const QDDisplayList>)> keep_;
    size_t mostKeptBytes_ = 0;

    DisplayListPlayer player_;
};

}  // namespace nimbrel
