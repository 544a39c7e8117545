/*
 * Records a content stream and plays it in turn, or only plays it when a finished list is already
 * at hand. The constructor looks for such a list and otherwise sets up a machine that appends to a
 * new one. execute() moves played_ along the chain and has more recorded when the chain runs out,
 * until the content ends, the time is up or the host aborts. At the end finish() passes on the
 * list, if it is still wanted.
 */
#include "content/context.h"

#include "content/display_list/recorded_streams.h"
#include "content/interpreter/machine.h"
#include "platform/system.h"
#include "support/call_bounds.h"

namespace nimbrel {

using enum PlayResult;

AbortPoll::AbortPoll(QDCancelProc proc, void* data) : proc_(proc), data_(data), lastAsked_(QUGetTickCount()) {}

bool AbortPoll::ask() {
    aborted_ = aborted_ || (proc_ && proc_(data_));
    lastAsked_ = QUGetTickCount();
    return aborted_;
}

bool AbortPoll::askIfDue() { return isDue(QUGetTickCount()) ? ask() : aborted_; }

QDContentContext::QDContentContext(const ContentSource& source, QDDrawCallbacks& callbacks)
    : callbacks_(callbacks), player_(callbacks, source.baseState) {
    playState().resources = source.resources;
    if (source.owner) findPageList(source);
    if (source.recorded) findStreamList(source);
    if (!list_) {
        const auto list = std::make_shared<QDDisplayList>(source.region);
        read([&] { machine_ = std::make_unique<QDContentMachine>(source, *list); });
        recording_ = list.get();
        list_ = list;
    }
    played_ = &list_->head();
}

QDContentContext::~QDContentContext() = default;

void QDContentContext::findPageList(const ContentSource& source) {
    const DisplayListKey key{source.owner, source.contents, source.resources, source.region};
    DisplayListLookup lookup = findDisplayList(key);
    list_ = std::move(lookup.list);
    if (list_) return;
    // A list larger than the whole budget would push out the others and then itself, so
    // recordMore() stops wanting it beyond this size. A budget of 0 rules out every list.
    mostKeptBytes_ = displayListBudget();
    reader_.emplace();
    // The ticket dates from the lookup, so a purge during the recording makes cacheDisplayList()
    // turn the list down.
    keep_ = [this, key, ticket = lookup.ticket](auto list) {
        cacheDisplayList(key, ticket, std::move(list), reader_->sources());
    };
}

void QDContentContext::findStreamList(const ContentSource& source) {
    // The inherited state is part of the key. Measuring afresh puts the default state there, so
    // that callers in different states share one list.
    const QDContentGState* inherited = source.measuresAfresh ? nullptr : source.baseState;
    const RecordedStreams::Start start{ObjKey(source.stream), ObjKey(source.resources),
                                       InheritedState(inherited ? *inherited : QDContentGState())};
    RecordedStreams::Lookup lookup = source.recorded->find(start);
    list_ = std::move(lookup.list);
    mostKeptBytes_ = RecordedStreams::mostListBytes;
    if (lookup.repeats)
        keep_ = [start, recorded = source.recorded](auto list) { recorded->keep(start, std::move(list)); };
}

void QDContentContext::setBaseMatrix(const FloatMatrix& matrix) {
    if (machine_) machine_->state().ctmReal = matrix;
    player_.state().ctmReal = player_.state().baseMatrix = matrix;
}

PlayResult QDContentContext::execute() {
    AbortPoll never;
    return execute(noTimeLimit, never);
}

PlayResult QDContentContext::execute(uint32_t timeBudget, AbortPoll& poll) {
    if (played_->kind == QD_DL_END) return outcome();
    playState().timeBudget = timeBudget;
    const uint32_t start = QUGetTickCount();
    for (;;) {
        const DisplayElement& element = QDContentNextElement();
        checkTime();
        PlayResult result;
        // How much of its box a form fills, the list learns from playing it.
        const auto play = [&] { result = player_.play(element); };
        // The form's box goes into the list being recorded, which therefore depends on what the
        // form reads as well.
        recording_&& element.kind == QD_DL_XOBJECT ? read(play) : play();
        if (poll.aborted()) return Aborted;
        // An unfinished element stays the next one to play, in this call or a later one.
        if (result != Unfinished) played_ = &element;
        if (result == Finished) return finish();
        if (result != Continue && result != Unfinished) return result;

        if (recording_ && result == Continue && element.kind == QD_DL_XOBJECT)
            recording_->include(player_.xobjectBox());

        const uint32_t now = QUGetTickCount();
        if (poll.isDue(now)) {
            callbacks_.yield();
            if (poll.ask()) return Aborted;
        }
        // Unsigned subtraction survives a wrap of the tick count: from 0xFFFFFFF0 to 0x10 gives
        // 32. No difference can exceed noTimeLimit.
        if (now - start > timeBudget) return Unfinished;
    }
}

const DisplayElement& QDContentContext::QDContentNextElement() {
    if (!played_->next) recordMore();
    return *player_.successorOf(*played_);
}

void QDContentContext::recordMore() {
    if (keep_ && recording_->byteCount() > mostKeptBytes_) keep_ = nullptr;
    // All that is recorded has been played by now, so its memory can be reused. played_ must then
    // go back to the head, which lies outside the arena.
    if (!keep_ && recording_->hasElementsToDrop()) {
        recording_->dropElements();
        played_ = &recording_->head();
    }
    // Several at a time, but nothing beyond a form, whose box is known once it is played, or an image, which may be
    // large.
    read([&] {
        for (int elementsLeft = 16; elementsLeft > 0 && !recording_->isComplete(); --elementsLeft) {
            machine_->QDContentParseLoop();
            const auto kind = recording_->last().kind;
            if (kind == QD_DL_XOBJECT || kind == QD_DL_INLINE_IMAGE) return;
        }
    });
}

template <class Read>
void QDContentContext::read(Read work) {
    reader_ ? reader_->run(work) : work();
}

PlayResult QDContentContext::finish() {
    machine_.reset();
    if (recording_ && keep_ && !hasLost()) {
        // This writes to the elements, so it has to come before others can get hold of the list.
        recording_->analyse();
        keep_(list_);
    }
    recording_ = nullptr;
    return outcome();
}

PlayResult QDContentContext::outcome() const {
    rememberLoss(list_->error());
    return list_->error() ? Failed : Finished;
}

}  // namespace nimbrel
