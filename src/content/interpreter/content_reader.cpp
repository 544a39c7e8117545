/*
 * Chains the streams of a page's contents behind the initial data, and decodes each only when it
 * is asked for.
 */
#include "content/interpreter/content_reader.h"

#include "objects/access.h"
#include "support/call_bounds.h"
#include "support/limits.h"

namespace nimbrel {

ContentReader::ContentReader(QabObj contents, ByteView data) : lexer_(data), streams_(listOf(contents)) {}

bool ContentReader::QDContentOpenNextStream() {
    // Raised only now, so that the bytes decoded ahead of the damage could be lexed first.
    raiseIf(decoded_.error);
    while (streamIndex_ < streams_.size()) {
        const QabObj stream = streams_[streamIndex_++];
        if (!isStream(stream)) continue;
        decoded_ = decodeContent(stream);
        decodedBytes_ += decoded_.bytes.size();
        require(decodedBytes_ <= limit::contentBytes, error::TooComplex);
        checkTime();
        lexer_.continueIn(decoded_.bytes);
        return true;
    }
    return false;
}

}  // namespace nimbrel
