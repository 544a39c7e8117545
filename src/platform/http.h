// Reading parts of a file from a web server.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace nimbrel {

/// One version of a file on a web server: the one that the first answer was about. Any number of threads may ask at
/// once.
///
/// Failures give nothing, and a line in the debug log. So does an answer about anything else than that version, such as
/// a login page or a file that has taken its place.
class HttpResource {
public:
    /// Throws when there is no library for web servers. `isStopped` is asked again and again while a thread waits for
    /// the server. True ends the request.
    HttpResource(std::string_view url, bool (*isStopped)());
    ~HttpResource();

    /// Known without a request once anything has been fetched.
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
    class BorrowedConnection;

    /// What tells a version of the file from others, as far as answers have told.
    struct Version {
        std::optional<uint64_t> length;
        /// The header by which the server tells versions apart, and its value.
        std::string validatorName, validator;
    };

    Version version();
    void learn(const Connection& answer, std::optional<uint64_t> length);

    std::string url_;
    bool (*const isStopped_)();
    std::mutex lock_;
    Version version_;
    std::vector<std::unique_ptr<Connection>> idle_;
};

}  // namespace nimbrel
