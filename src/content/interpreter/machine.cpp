/*
 * Runs the operators of a content stream against a display list, in batches. Operands are pushed
 * as tokens arrive, until a keyword has its handler use them. While skippedSaves_ is set, operands
 * are ignored and just the keywords that keep the nesting in step have an effect. The end of the
 * content and an error both close the open saves before the end element is recorded.
 */
#include "content/interpreter/machine.h"

#include "content/interpreter/operators.h"
#include "document/resources/missing_resources.h"
#include "objects/access.h"
#include "support/call_bounds.h"

namespace nimbrel {

QDContentMachine::QDContentMachine(const ContentSource& source, QDDisplayList& list)
    : doc(source.doc),
      resources(source.resources),
      interpretMode(source.mode),
      lenientXObjects(!source.owner),
      displayList(list),
      content(source.contents, source.data),
      operands(source.resources),
      gstates(source.measuresAfresh ? nullptr : source.baseState) {}

QabObj QDContentMachine::resource(QUAtom category, QUAtom name) const {
    const QabObj found = get(get(resources, category), name);
    if (isNull(found)) noteMissingResource(doc, name);
    return found;
}

void QDContentMachine::QDContentParseLoop() {
    // Elements are linked, so a `next` behind the one that was last on entry shows that an
    // operator has appended something.
    const DisplayElement& last = displayList.last();
    QUErrorCode code = 0;
    try {
        while (interpretNextToken())
            if (last.next) return;
    } catch (...) {
        code = survivedErrorCode();
    }
    while (gstates.depth() > 0) op::restore(*this);
    displayList.recordEnd(code);
}

/// False at the end of the content.
bool QDContentMachine::interpretNextToken() {
    const ContentToken token = content.next();
    if (token.kind == ContentToken::Kind::End) return false;
    if (isSkipping()) [[unlikely]] {
        if (token.kind == ContentToken::Kind::Keyword) runWhileSkipping(token.text);
    } else if (token.kind == ContentToken::Kind::Keyword) {
        runKeyword(token.text);
    } else {
        operands.push(token);
    }
    return true;
}

void QDContentMachine::runKeyword(std::string_view keyword) {
    checkTime();
    if (const OperatorHandler handler = findOperator(keyword))
        handler(*this);
    else
        ignoreUnknownOperator(keyword);
}

void QDContentMachine::runWhileSkipping(std::string_view keyword) {
    if (keyword == "q") {
        ++*skippedSaves_;
    } else if (keyword == "Q") {
        // The count starts at 0. A skipped q and its Q take it to 1 and back; the next Q makes it
        // -1, which ends the skipping and restores the level that was open before.
        if (--*skippedSaves_ >= 0) return;
        skippedSaves_.reset();
        op::restore(*this);
    } else if (keyword == "BMC" || keyword == "BDC") {
        // Marked as not recorded, so that the matching EMC appends no end element.
        openMarks.push_back(false);
    } else if (keyword == "EMC" || keyword == "BI" || keyword == "ET") {
        // EMC must take its entry off openMarks, and BI must read past its binary samples.
        runKeyword(keyword);
    }
}

void QDContentMachine::ignoreUnknownOperator(std::string_view keyword) {
    // Data that is no content at all gives itself away by words that are neither operators nor PDF vocabulary.
    constexpr QUAtom lastFamiliarWord = atom::ArrayEnd;
    constexpr int mostUnknownOperators = 2;  // given
    if (compatibilityDepth > 0) return operands.drop(operands.size());
    if (operands.size() == 0 || findAtom(keyword).value_or(QUAtomNull) <= lastFamiliarWord) return;
    // The count runs over the machine's whole life: two such words are forgiven, and the third
    // fails.
    require(++unknownOpCount_ <= mostUnknownOperators, error::UnexpectedOperator);
}

}  // namespace nimbrel
