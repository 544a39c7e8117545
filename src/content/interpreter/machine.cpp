#include "content/interpreter/machine.h"

#include "content/interpreter/operators.h"
#include "objects/access.h"
#include "support/work_budget.h"

namespace nimbrel {

QDContentMachine::QDContentMachine(const QDContentSource& source, QDDisplayList& list)
    : doc(source.doc),
      resources(source.resources),
      interpretMode(source.mode),
      lenientXObjects(!source.owner),
      displayList(list),
      lexer(source.data),
      gstates(source.baseState),
      streams_(listOf(source.contents)) {
    countWork(cost::contentStream + std::ssize(source.data) * cost::contentByte);
}

QabObj QDContentMachine::resource(QUAtom category, QUAtom name) const { return get(get(resources, category), name); }

void QDContentMachine::QDContentParseLoop() {
    const QDElement& last = displayList.last();
    QUErrorCode code = 0;
    try {
        while (interpretNextToken())
            if (last.next) return;
    } catch (...) {
        code = currentErrorCode();
    }
    while (gstates.depth() > 0) op::restore(*this);
    displayList.recordEnd(code);
}

bool QDContentMachine::QDContentOpenNextStream() {
    raiseIf(decoded_.error);
    while (streamIndex_ < streams_.size()) {
        const QabObj stream = streams_[streamIndex_++];
        if (!isStream(stream)) continue;
        decoded_ = decodeContent(stream);
        decodedBytes_ += decoded_.bytes.size();
        require(decodedBytes_ <= limit::contentBytes, error::TooComplex);
        spendWork(cost::contentStream + std::ssize(decoded_.bytes) * cost::contentByte);
        lexer.continueIn(decoded_.bytes);
        return true;
    }
    return false;
}

/// False at the end of the content.
bool QDContentMachine::interpretNextToken() {
    const ContentToken token = lexer.next();
    if (token.kind == ContentToken::Kind::End) return QDContentOpenNextStream();
    if (isSkipping()) [[unlikely]] {
        if (token.kind == ContentToken::Kind::Keyword) runWhileSkipping(token.text);
    } else if (token.kind == ContentToken::Kind::Keyword) {
        runKeyword(token.text);
    } else {
        pushOperand(token);
    }
    return true;
}

void QDContentMachine::pushOperand(const ContentToken& token) {
    switch (token.kind) {
        case ContentToken::Kind::Integer:
            return operands.push(
                {.type = Operand::Integer, .number = float(token.integer), .bits = uint32_t(token.integer)});
        case ContentToken::Kind::Real: return operands.push({.type = Operand::Real, .number = token.real});
        case ContentToken::Kind::Name:
            return operands.push({.type = Operand::Name, .bits = atomOf(token.text.substr(1))});
        default: return operands.pushString(token);
    }
}

void QDContentMachine::runKeyword(std::string_view keyword) {
    spendWork(cost::contentOperator);
    if (const OperatorHandler handler = findOperator(keyword))
        handler(*this);
    else
        ignoreUnknownOperator(keyword);
}

void QDContentMachine::runWhileSkipping(std::string_view keyword) {
    if (keyword == "q") {
        ++*skippedSaves_;
    } else if (keyword == "Q") {
        if (--*skippedSaves_ >= 0) return;
        skippedSaves_.reset();
        op::restore(*this);
    } else if (keyword == "BMC" || keyword == "BDC") {
        openMarks.push_back(false);
    } else if (keyword == "EMC" || keyword == "BI" || keyword == "ET") {
        runKeyword(keyword);
    }
}

void QDContentMachine::ignoreUnknownOperator(std::string_view keyword) {
    // Data that is no content at all gives itself away by words that are neither operators nor PDF vocabulary.
    constexpr QUAtom lastFamiliarWord = atom::ArrayEnd;
    constexpr int mostUnknownOperators = 2;
    if (compatibilityDepth > 0) return operands.drop(operands.size());
    if (operands.size() == 0 || findAtom(keyword).value_or(QUAtomNull) <= lastFamiliarWord) return;
    require(++unknownOpCount_ <= mostUnknownOperators, error::UnexpectedOperator);
}

}  // namespace nimbrel
