/*
 * Decides whether optional content is shown. A context holds an off flag for each group and a
 * stack of marks, each judged when pushed, and running counts of optional and hidden marks answer
 * for the current content without a walk over the stack. Whatever changes the flags must end by
 * judging the stack again, as setting and copying states do, or the counts would describe the old
 * states. Verdicts kept for unchanging walks are dropped along with the stack.
 */
#include "features/layers/context.h"

#include <algorithm>

#include "features/layers/configurations.h"
#include "features/layers/memberships.h"
#include "features/layers/records.h"
#include "objects/marks.h"
#include "support/checked.h"
#include "support/complete.h"

using namespace nimbrel;

namespace {

/// Evaluates a visibility expression (ISO 32000-1, 8.11.2.2). Whatever makes no sense in one counts as visible.
class ExpressionEvaluator {
public:
    explicit ExpressionEvaluator(const QDOCContextRec& context) : context_(context) {}

    /// Throws for an expression that contains itself.
    bool isVisible(QabObj expression) {
        // An operand that is not an array is taken as a group, and one that yields no group counts
        // as on.
        if (!isArray(expression)) return context_.isOn(QDOCGGetFromQabObj(expression));
        // Operands may be shared, which lets a few objects spell a huge expression.
        if (const auto known = results_.find(ObjKey(expression)); known != results_.end()) return known->second;
        // An expression gets its result only once its operands are done. One that contains itself
        // therefore finds no stored result and goes deeper until this guard stops it.
        const DepthGuard guard(depth_, limit::nesting);
        const bool visible = applyOperator(elementsOf(expression));
        return results_[ObjKey(expression)] = visible;
    }

private:
    bool applyOperator(const std::vector<QabObj>& elements) {
        if (elements.empty()) return true;
        const auto operands = std::span(elements).subspan(1);
        const auto visible = [this](QabObj operand) { return isVisible(operand); };
        if (isName(elements[0], "Not"_atom)) return !operands.empty() && !visible(operands[0]);
        // An Or without operands needs its own test, because any_of over nothing is false. For
        // And, all_of over nothing is already true.
        if (isName(elements[0], "Or"_atom)) return operands.empty() || std::ranges::any_of(operands, visible);
        if (isName(elements[0], "And"_atom)) return std::ranges::all_of(operands, visible);
        return true;
    }

    const QDOCContextRec& context_;
    std::unordered_map<ObjKey, bool> results_;
    int depth_ = 0;
};

bool QDOCPolicyIsVisible(const QDOCContextRec& context, QabObj membership) {
    // A visibility expression takes precedence: the groups and the policy are not read when there
    // is one.
    if (const auto expression = expressionOf(membership)) return ExpressionEvaluator(context).isVisible(*expression);

    const std::vector<QDOCG> groups = groupsOf(membership);
    if (groups.empty()) return true;
    const auto isOn = [&](QDOCG group) { return context.isOn(group); };
    // With one group on and one off, all-on and all-off are false, while any-off and the default,
    // any-on, are true.
    switch (policyOf(membership)) {
        case QDOCMDAllOn: return std::ranges::all_of(groups, isOn);
        case QDOCMDAnyOff: return !std::ranges::all_of(groups, isOn);
        case QDOCMDAllOff: return std::ranges::none_of(groups, isOn);
        default: return std::ranges::any_of(groups, isOn);
    }
}

}  // namespace

// States

bool QDOCContextRec::isOn(QDOCG group) const {
    // A state index has meaning only within its own document, so the documents are compared before
    // it is used.
    return !group || group->doc != doc || group->stateIndex >= off_.size() || !off_[group->stateIndex];
}

void QDOCContextRec::setStates(std::span<const GroupState> states) {
    for (const auto [group, on] : states) {
        if (group->doc != doc) continue;
        // New slots start as false, which means on. Setting group 5 when there are 3 slots makes 6
        // and leaves groups 3 and 4 on.
        if (group->stateIndex >= off_.size()) off_.resize(group->stateIndex + 1);
        off_[group->stateIndex] = !on;
    }
    judgeStackAgain();
}

void QDOCContextRec::setAll(bool on) {
    std::vector<GroupState> states;
    for (const QDOCG group : content_.groups()) states.push_back({group, on});
    setStates(states);
}

void QDOCContextRec::startFrom(QDOCConfig config) {
    const InitialStates initial(config->dict());
    std::vector<GroupState> states;
    // A group that the configuration leaves unchanged starts on, as there is no earlier state to
    // keep.
    for (const QDOCG group : content_.groups()) states.push_back({group, initial.of(group).value_or(true)});
    setStates(states);
}

// The source's stack and user overrides are not copied. The marks already on this context's stack
// stay and are judged by the new states.
void QDOCContextRec::copyStatesAndSettings(const QDOCContextRec& source) {
    nonOCDrawing = source.nonOCDrawing;
    drawType = source.drawType;
    intents = source.intents;
    off_ = source.off_;
    judgeStackAgain();
}

// Visibility

bool QDOCContextRec::statesHide(QabObj mark) const {
    // A mark that cannot be judged, such as an expression nested too deeply, counts as hidden.
    return !isNull(mark) && !valueOr(false, [&] { return complete([&] { return QDOCPolicyIsVisible(*this, mark); }); });
}

bool QDOCContextRec::statesHideUnchanging(QabObj mark) {
    // A dictionary written inside the content may have the handle of an earlier one, which has gone since.
    if (isNull(mark) || !(QabObjIsIndirect(mark) || QabDirectHasParent(mark))) return statesHide(mark);
    // One lookup both finds and reserves the entry. Judging the mark does not touch the map, so
    // the iterator is still valid when the verdict is stored.
    const auto [verdict, isNew] = hiddenByMark_.try_emplace(ObjKey(mark));
    if (isNew) verdict->second = statesHide(mark);
    return verdict->second;
}

bool QDOCContextRec::showsContent(bool optional, bool hidden) const {
    if (!optional) return nonOCDrawing != 0;
    // Drawing everything ignores the verdict, and a type other than these two shows no optional
    // content at all.
    return drawType == QDOCDrawAll || (drawType == QDOCDrawVisible && !hidden);
}

bool QDOCContextRec::shows(QabObj mark) const { return showsContent(!isNull(mark), statesHide(mark)); }

bool QDOCContextRec::showsUnchanging(QabObj mark) { return showsContent(!isNull(mark), statesHideUnchanging(mark)); }

void QDOCContextRec::push(Mark mark) {
    stack_.push_back(mark);
    optionalMarks_ += mark.optional;
    hiddenMarks_ += mark.hidden;
}

void QDOCContextRec::push(QabObj mark) { push(Mark{mark, !isNull(mark), statesHide(mark)}); }

void QDOCContextRec::pushUnchanging(QabObj mark) { push(Mark{mark, !isNull(mark), statesHideUnchanging(mark)}); }

void QDOCContextRec::pop() {
    if (stack_.empty()) return;
    // Takes back exactly what the push added, using the stored verdict, so the counts stay right.
    // Popping an empty stack does nothing.
    optionalMarks_ -= stack_.back().optional;
    hiddenMarks_ -= stack_.back().hidden;
    stack_.pop_back();
}

void QDOCContextRec::clearStack() {
    stack_.clear();
    optionalMarks_ = hiddenMarks_ = 0;
    // These verdicts rest on the present states, so they must go before the marks are judged
    // again.
    hiddenByMark_.clear();
}

void QDOCContextRec::judgeStackAgain() {
    // The copy is needed because clearing empties the stack. Pushing the dictionary, not the old
    // mark, is what makes each verdict fresh.
    const std::vector<Mark> marks = stack_;
    clearStack();
    for (const Mark& mark : marks) push(mark.dict);
}
