// Reading parts of a file from a web server.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace nimbrel {

/// One http or https URL, and the connection to its server. Failures give nothing, and a line in the debug log.
class HttpResource {
public:
    explicit HttpResource(std::string url);
    ~HttpResource();

    /// The length that the server announces with status 200.
    std::optional<uint64_t> length();

    struct Part {
        uint64_t offset = 0;
        std::vector<uint8_t> bytes;
    };

    /// The bytes from `offset` on, fewer than `count` only at the end of the file. A server that ignores ranges gives
    /// the whole file instead.
    std::optional<Part> fetch(uint64_t offset, uint64_t count);

private:
    class Connection;

    /// Null when no HTTP library is installed.
    Connection* connection();

    std::string url_;
    std::optional<uint64_t> announced_;
    std::unique_ptr<Connection> connection_;
};

}  // namespace nimbrel
