#include "platform/http.h"

#include <curl/curl.h>

#include <cinttypes>
#include <cstdio>
#include <tuple>

#include "platform/files.h"
#include "platform/shared_library.h"
#include "platform/system.h"

namespace nimbrel {
namespace {

constexpr long connectSeconds = 30;
constexpr long stallSeconds = 60;
constexpr long maxRedirects = 10;
/// What a server may send that has not announced how long its file is.
constexpr uint64_t maxUnannouncedBytes = 256 * 1024 * 1024;

enum Status : long { Whole = 200, Partial = 206, RangeBeyondEnd = 416 };

/// libcurl is loaded on first use: with the libraries it needs, it would double the start-up time of every host.
class Curl {
    SharedLibrary library_{"libcurl.so.4"};

    Curl() { library_.requireComplete(); }

public:
    /// Fails unless libcurl 7.85 or later can be loaded.
    static const Curl& instance() {
        static const Curl curl;
        return curl;
    }

#define FIND(name) decltype(curl_##name)* name = library_.find<decltype(curl_##name)>("curl_" #name)
    FIND(easy_init);
    FIND(easy_cleanup);
    FIND(easy_setopt);
    FIND(easy_getinfo);
    FIND(easy_header);
    FIND(multi_init);
    FIND(multi_cleanup);
    FIND(multi_add_handle);
    FIND(multi_remove_handle);
    FIND(multi_perform);
    FIND(multi_poll);
    FIND(multi_info_read);
#undef FIND
};

/// What a Content-Range header says.
struct ContentRange {
    uint64_t first = 0, last = 0;
    /// Absent when the server does not know it.
    std::optional<uint64_t> total;
};

constexpr std::string_view weakMark = "W/";

/// Servers may call a validator weak in one answer and not in another.
std::string_view withoutWeakMark(std::string_view validator) {
    return validator.substr(validator.starts_with(weakMark) ? weakMark.size() : 0);
}

}  // namespace

class HttpResource::Connection {
public:
    Connection(const Curl& curl, const std::string& url, bool (*isStopped)())
        : curl_(curl),
          isStopped_(isStopped),
          multi_(curl.multi_init(), curl.multi_cleanup),
          handle_(curl.easy_init(), curl.easy_cleanup) {
        set(CURLOPT_URL, url.c_str());
        set(CURLOPT_PROTOCOLS_STR, "http,https");
        set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
        set(CURLOPT_FOLLOWLOCATION, 1L);
        set(CURLOPT_MAXREDIRS, maxRedirects);
        set(CURLOPT_PROXY, "");
        set(CURLOPT_USERAGENT, "Voradi");
        set(CURLOPT_HTTPHEADER, &noCache_);
        set(CURLOPT_NOSIGNAL, 1L);
        set(CURLOPT_CONNECTTIMEOUT, connectSeconds);
        set(CURLOPT_LOW_SPEED_LIMIT, 1L);
        set(CURLOPT_LOW_SPEED_TIME, stallSeconds);
        set(CURLOPT_WRITEFUNCTION, &Connection::receive);
        set(CURLOPT_WRITEDATA, this);
    }

    /// Closing a connection that a forked process has from its parent would end it for the parent too.
    ~Connection() {
        if (isOwn()) return;
        std::ignore = handle_.release();
        std::ignore = multi_.release();
    }

    /// Whether this process has made it. Two that share one would take each other's answers.
    bool isOwn() const { return process_ == platform::processId(); }

    enum class Method { Head, Get };

    /// Asks for the whole file, but takes none of it.
    std::optional<uint64_t> announcedLength(Method method) {
        wanted_ = {};
        perform(method, nullptr);
        return status() == Whole ? contentLength() : std::nullopt;
    }

    /// False when the response broke off, was longer than it may be, or is about another version of the file.
    bool requestRange(uint64_t offset, uint64_t count, const Version& version) {
        wanted_ = {&version, count, version.length.value_or(maxUnannouncedBytes)};
        const std::string range = std::to_string(offset) + "-" + std::to_string(offset + count - 1);
        // A server that has another version by now sends all of it, and what has arrived tells that it has.
        std::string condition = "If-Range: " + version.validator;
        curl_slist ifRange = {condition.data(), nullptr};
        if (!version.validator.empty() && !version.validator.starts_with(weakMark)) noCache_.next = &ifRange;
        const CURLcode result = perform(Method::Get, range.c_str());
        noCache_.next = nullptr;
        return result == CURLE_OK && isAbout(version);
    }

    long status() const {
        long code = 0;
        curl_.easy_getinfo(handle_.get(), CURLINFO_RESPONSE_CODE, &code);
        return code;
    }

    /// Empty when the answer has no such header.
    std::string header(const char* name) const {
        curl_header* found = nullptr;
        const bool isThere = curl_.easy_header(handle_.get(), name, 0, CURLH_HEADER, -1, &found) == CURLHE_OK;
        return isThere ? found->value : "";
    }

    std::optional<ContentRange> contentRange() const {
        ContentRange range;
        uint64_t total = 0;
        const int fields = std::sscanf(header("Content-Range").c_str(), "bytes %" SCNu64 "-%" SCNu64 "/%" SCNu64,
                                       &range.first, &range.last, &total);
        if (fields == 3) range.total = total;
        return fields >= 2 ? std::optional(range) : std::nullopt;
    }

    std::vector<uint8_t> body;

private:
    template <class Value>
    void set(CURLoption option, Value value) {
        curl_.easy_setopt(handle_.get(), option, value);
    }

    std::optional<uint64_t> contentLength() const {
        curl_off_t length = -1;
        curl_.easy_getinfo(handle_.get(), CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &length);
        return length >= 0 ? std::optional<uint64_t>(length) : std::nullopt;
    }

    bool isAbout(const Version& version) const {
        const bool isPart = status() == Partial;
        const auto range = isPart ? contentRange() : std::nullopt;
        const auto length = isPart ? range ? range->total : std::nullopt : contentLength();
        if (version.length && length && *length != *version.length) return false;
        if (version.validator.empty()) return true;
        const std::string validator = header(version.validatorName.c_str());
        // A part may leave out what the request has named.
        if (validator.empty()) return isPart;
        return withoutWeakMark(validator) == withoutWeakMark(version.validator);
    }

    CURLcode perform(Method method, const char* range) {
        body.clear();
        set(method == Method::Head ? CURLOPT_NOBODY : CURLOPT_HTTPGET, 1L);
        set(CURLOPT_RANGE, range);
        curl_.multi_add_handle(multi_.get(), handle_.get());
        const CURLcode result = transfer();
        curl_.multi_remove_handle(multi_.get(), handle_.get());
        return result;
    }

    CURLcode transfer() {
        constexpr int pollMilliseconds = 100;
        for (int running = 1;;) {
            if (curl_.multi_perform(multi_.get(), &running) != CURLM_OK) return CURLE_FAILED_INIT;
            if (running == 0) break;
            if (isStopped_()) return CURLE_ABORTED_BY_CALLBACK;
            curl_.multi_poll(multi_.get(), nullptr, 0, pollMilliseconds, nullptr);
        }
        int left = 0;
        const CURLMsg* message = curl_.multi_info_read(multi_.get(), &left);
        return message ? message->data.result : CURLE_FAILED_INIT;
    }

    /// Answering anything but `count` ends the transfer.
    static size_t receive(const char* data, size_t, size_t count, void* context) noexcept {
        auto& self = *static_cast<Connection*>(context);
        try {
            if (self.body.size() + count > self.bytesWanted()) return 0;
            self.body.insert(self.body.end(), data, data + count);
            return count;
        } catch (const std::bad_alloc&) {
            return 0;
        }
    }

    uint64_t bytesWanted() const {
        if (!wanted_.version || (body.empty() && !isAbout(*wanted_.version))) return 0;
        const long now = status();
        return now == Partial ? wanted_.ofPart : now == Whole ? wanted_.ofWhole : 0;
    }

    /// What a response may hold.
    struct Wanted {
        const Version* version = nullptr;
        uint64_t ofPart = 0, ofWhole = 0;
    };

    const Curl& curl_;
    const int32_t process_ = platform::processId();
    bool (*const isStopped_)();
    char noCacheText_[17] = "Pragma: no-cache";
    curl_slist noCache_ = {noCacheText_, nullptr};
    std::unique_ptr<CURLM, CURLMcode (*)(CURLM*)> multi_;
    std::unique_ptr<CURL, void (*)(CURL*)> handle_;
    Wanted wanted_;
};

/// A connection that is idle, or else a new one.
class HttpResource::BorrowedConnection {
public:
    explicit BorrowedConnection(HttpResource& resource) : resource_(resource) {
        const std::lock_guard lock(resource.lock_);
        std::erase_if(resource.idle_, [](const auto& idle) { return !idle->isOwn(); });
        if (!resource.idle_.empty()) {
            connection_ = std::move(resource.idle_.back());
            resource.idle_.pop_back();
        } else {
            connection_ = std::make_unique<Connection>(Curl::instance(), resource.url_, resource.isStopped_);
        }
    }

    ~BorrowedConnection() {
        const std::lock_guard lock(resource_.lock_);
        resource_.idle_.push_back(std::move(connection_));
    }

    Connection& operator*() const { return *connection_; }
    Connection* operator->() const { return connection_.get(); }

private:
    HttpResource& resource_;
    std::unique_ptr<Connection> connection_;
};

HttpResource::HttpResource(std::string_view url, bool (*isStopped)()) : isStopped_(isStopped) {
    // libcurl encodes other characters by itself.
    for (const char c : url) c == ' ' ? url_ += "%20" : url_ += c;
    // Whoever opens a URL learns at once when there is no library for it.
    Curl::instance();
}

HttpResource::~HttpResource() = default;

HttpResource::Version HttpResource::version() {
    const std::lock_guard lock(lock_);
    return version_;
}

void HttpResource::learn(const Connection& answer, std::optional<uint64_t> length) {
    const std::lock_guard lock(lock_);
    if (!version_.length) version_.length = length;
    for (const char* name : {"ETag", "Last-Modified"}) {
        if (!version_.validator.empty()) break;
        version_.validatorName = name;
        version_.validator = answer.header(name);
    }
}

std::optional<uint64_t> HttpResource::length() {
    if (const auto known = version().length) return known;
    const BorrowedConnection server(*this);
    // Not every server takes HEAD, and a signed URL is often valid only for GET.
    for (const auto method : {Connection::Method::Head, Connection::Method::Get}) {
        const auto announced = server->announcedLength(method);
        if (!announced) continue;
        learn(*server, announced);
        return version().length;
    }
    QUDebugLog("IOUR GetContentLength FAILED: error = %ld", server->status());
    return std::nullopt;
}

std::optional<HttpResource::Part> HttpResource::fetch(uint64_t offset, uint64_t count) {
    const BorrowedConnection server(*this);

    // A server may send less than was asked for, and is then asked for the rest.
    Part part{offset, {}};
    for (;;) {
        const Version known = version();
        if (known.length) count = std::min(count, *known.length - std::min(*known.length, offset));
        if (part.bytes.size() >= count) return part;

        const uint64_t next = offset + part.bytes.size();
        const bool sound = server->requestRange(next, count - part.bytes.size(), known);
        std::vector<uint8_t>& body = server->body;
        if (sound && server->status() == Whole && body.size() == known.length.value_or(body.size())) {
            learn(*server, body.size());
            return Part{0, std::move(body)};
        }

        const auto range = sound && server->status() == Partial ? server->contentRange() : std::nullopt;
        const bool isNext = range && range->first == next && !body.empty() && range->last == next + body.size() - 1;
        if (isNext) {
            part.bytes.insert(part.bytes.end(), body.begin(), body.end());
            learn(*server, range->total);
        }
        // Only the length tells whether there is more, or whether there is anything at this offset.
        const bool mayBeEnd = !known.length && (isNext || server->status() == RangeBeyondEnd);
        if (!isNext && !mayBeEnd) break;
        if (mayBeEnd && !length()) break;
    }
    QUDebugLog("RR InternetOpenUrl FAILED: error = %ld", server->status());
    return std::nullopt;
}

}  // namespace nimbrel
