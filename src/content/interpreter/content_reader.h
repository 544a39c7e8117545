// Reads the streams of a page's contents as one, token by token, for whatever interprets them.
#pragma once

#include "content/interpreter/content_data.h"
#include "objects/read/content_lexer.h"

#include <vector>

namespace nimbrel {

class ContentReader {
public:
    /// Reads `data`, which must outlive the reader, and then `contents`: a stream or an array of them.
    explicit ContentReader(QabObj contents, ByteView data = {});

    /// A token of kind End stands behind the last stream.
    ContentToken next() {
        ContentToken token = lexer_.next();
        while (token.kind == ContentToken::Kind::End && QDContentOpenNextStream()) token = lexer_.next();
        return token;
    }

    /// Gives up the rest of the present stream for the next one; false when none is left.
    bool QDContentOpenNextStream();

    /// What is left of the present stream.
    ByteView unread() const { return lexer_.unread(); }
    /// Goes on further on in the present stream.
    void skip(size_t count) { lexer_.continueIn(unread().subspan(count)); }

private:
    ContentLexer lexer_;
    std::vector<QabObj> streams_;
    size_t streamIndex_ = 0;
    DecodedContent decoded_;
    size_t decodedBytes_ = 0;  ///< Of all streams so far.
};

}  // namespace nimbrel
