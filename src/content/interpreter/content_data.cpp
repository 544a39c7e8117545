#include "content/interpreter/content_data.h"

#include "objects/access.h"
#include "support/limits.h"

namespace nimbrel {

DecodedContent decodeContent(QabObj stream) {
    DecodedContent content;
    content.error = attempt([&] {
        const StreamPtr decoded = openStream(stream);
        for (ByteView block; !(block = decoded->peek()).empty(); decoded->consume(block.size())) {
            require(content.bytes.size() + block.size() <= limit::contentBytes, error::TooComplex);
            content.bytes.insert(content.bytes.end(), block.begin(), block.end());
        }
    });
    return content;
}

}  // namespace nimbrel
