// The record behind a QDOCContext.
#pragma once

#include <nimbrel/optional_content.h>

#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "objects/access.h"
#include "support/error.h"

namespace nimbrel {

class OptionalContent;

enum class ContextOwner { Host, Document };

struct GroupState {
    QDOCG group;
    bool on;
};

}  // namespace nimbrel

struct QDOCContextRec {
    /// Every group is on.
    QDOCContextRec(QDDoc document, const nimbrel::OptionalContent& content,
                   nimbrel::ContextOwner owner = nimbrel::ContextOwner::Host)
        : doc(document), owner(owner), content_(content) {}

    const QDDoc doc;
    const nimbrel::ContextOwner owner;
    /// Whether a walk over marked content may use the context itself in place of a copy.
    bool takesMarks = true;
    QUBool nonOCDrawing = true;
    uint8_t drawType = QDOCDrawVisible;
    std::vector<QUAtom> intents;
    /// The state indexes of the groups that the user has overridden.
    std::unordered_set<size_t> userOverrides;

    /// A group that is not the document's, or is newer than the context's states, is on.
    bool isOn(QDOCG group) const;
    /// None of these announces the change.
    void setStates(std::span<const nimbrel::GroupState> states);
    void setAll(bool on);
    void startFrom(QDOCConfig config);
    void copyStatesAndSettings(const QDOCContextRec& source);

    /// Whether content that is marked with just this group or membership dictionary is shown. The null object
    /// stands for content that is not optional.
    bool shows(QabObj mark) const;
    void push(QabObj mark);

    /// The same two for a walk during which no dictionary changes: each mark is then judged only once.
    bool showsUnchanging(QabObj mark);
    void pushUnchanging(QabObj mark);

    /// Sets the number of hidden marks around the content that follows, and returns the former one.
    size_t exchangeHiddenMarks(size_t count) { return std::exchange(hiddenMarks_, count); }

    void pop();
    void clearStack();
    /// Whether content inside all the marks of the stack is shown.
    bool showsCurrentContent() const { return showsContent(optionalMarks_ > 0, hiddenMarks_ > 0); }

private:
    struct Mark {
        QabObj dict;
        bool optional;
        bool hidden;
    };

    bool showsContent(bool optional, bool hidden) const;
    bool statesHide(QabObj mark) const;
    bool statesHideUnchanging(QabObj mark);
    void push(Mark mark);
    void judgeStackAgain();

    const nimbrel::OptionalContent& content_;
    std::vector<bool> off_;
    /// A mark is judged when it is pushed, so that the question asked of every painted element costs nothing.
    std::vector<Mark> stack_;
    size_t optionalMarks_ = 0;
    size_t hiddenMarks_ = 0;
    std::unordered_map<nimbrel::ObjKey, bool> hiddenByMark_;
};

namespace nimbrel {

/// Sets the states through QDOCContextSetOCGStates, which announces the change.
void announceAndSetStates(QDOCContext context, std::span<const GroupState> states);

}  // namespace nimbrel
