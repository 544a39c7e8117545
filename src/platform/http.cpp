#include "platform/http.h"

#include <curl/curl.h>

#include <cinttypes>
#include <cstdio>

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

public:
    static const Curl* instance() {
        static const Curl curl;
        return curl.library_.complete() ? &curl : nullptr;
    }

    decltype(curl_easy_init)* init = library_.find<decltype(curl_easy_init)>("curl_easy_init");
    decltype(curl_easy_cleanup)* cleanup = library_.find<decltype(curl_easy_cleanup)>("curl_easy_cleanup");
    decltype(curl_easy_setopt)* setopt = library_.find<decltype(curl_easy_setopt)>("curl_easy_setopt");
    decltype(curl_easy_perform)* perform = library_.find<decltype(curl_easy_perform)>("curl_easy_perform");
    decltype(curl_easy_getinfo)* getinfo = library_.find<decltype(curl_easy_getinfo)>("curl_easy_getinfo");
    decltype(curl_easy_header)* header = library_.find<decltype(curl_easy_header)>("curl_easy_header");
};

/// What a Content-Range header says.
struct ContentRange {
    uint64_t first = 0, last = 0;
    /// Absent when the server does not know it.
    std::optional<uint64_t> total;
};

}  // namespace

class HttpResource::Connection {
public:
    Connection(const Curl& curl, CURL* handle, const std::string& url) : curl_(curl), handle_(handle, curl.cleanup) {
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

    enum class Method { Head, Get };

    /// Asks for the whole file, but takes none of it.
    std::optional<uint64_t> announcedLength(Method method) {
        perform(method, nullptr, 0, 0);
        curl_off_t length = -1;
        curl_.getinfo(handle_.get(), CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &length);
        return status() == Whole && length >= 0 ? std::optional<uint64_t>(length) : std::nullopt;
    }

    /// False when the response broke off or was longer than it may be.
    bool requestRange(uint64_t offset, uint64_t count, uint64_t fileLength) {
        const std::string range = std::to_string(offset) + "-" + std::to_string(offset + count - 1);
        return perform(Method::Get, range.c_str(), count, fileLength) == CURLE_OK;
    }

    long status() const {
        long code = 0;
        curl_.getinfo(handle_.get(), CURLINFO_RESPONSE_CODE, &code);
        return code;
    }

    std::optional<ContentRange> contentRange() const {
        curl_header* header = nullptr;
        if (curl_.header(handle_.get(), "Content-Range", 0, CURLH_HEADER, -1, &header) != CURLHE_OK)
            return std::nullopt;
        ContentRange range;
        uint64_t total = 0;
        const int fields =
            std::sscanf(header->value, "bytes %" SCNu64 "-%" SCNu64 "/%" SCNu64, &range.first, &range.last, &total);
        if (fields == 3) range.total = total;
        return fields >= 2 ? std::optional(range) : std::nullopt;
    }

    std::vector<uint8_t> body;

private:
    template <class Value>
    void set(CURLoption option, Value value) {
        curl_.setopt(handle_.get(), option, value);
    }

    CURLcode perform(Method method, const char* range, uint64_t partLimit, uint64_t wholeLimit) {
        body.clear();
        partLimit_ = partLimit;
        wholeLimit_ = wholeLimit;
        set(method == Method::Head ? CURLOPT_NOBODY : CURLOPT_HTTPGET, 1L);
        set(CURLOPT_RANGE, range);
        return curl_.perform(handle_.get());
    }

    /// Answering anything but `count` ends the transfer.
    static size_t receive(const char* data, size_t, size_t count, void* context) noexcept {
        auto& self = *static_cast<Connection*>(context);
        const long status = self.status();
        const uint64_t limit = status == Partial ? self.partLimit_ : status == Whole ? self.wholeLimit_ : 0;
        if (self.body.size() + count > limit) return 0;
        try {
            self.body.insert(self.body.end(), data, data + count);
            return count;
        } catch (const std::bad_alloc&) {
            return 0;
        }
    }

    const Curl& curl_;
    char noCacheText_[17] = "Pragma: no-cache";
    curl_slist noCache_ = {noCacheText_, nullptr};
    std::unique_ptr<CURL, void (*)(CURL*)> handle_;
    uint64_t partLimit_ = 0, wholeLimit_ = 0;
};

HttpResource::HttpResource(std::string url) : url_(std::move(url)) {}

HttpResource::~HttpResource() = default;

HttpResource::Connection* HttpResource::connection() {
    const Curl* curl = Curl::instance();
    if (CURL* handle = !connection_ && curl ? curl->init() : nullptr)
        connection_ = std::make_unique<Connection>(*curl, handle, url_);
    if (!connection_) QUDebugLog("RR InternetOpen FAILED: libcurl 7.85 or later cannot be loaded");
    return connection_.get();
}

std::optional<uint64_t> HttpResource::length() {
    Connection* server = connection();
    if (!server) return std::nullopt;
    // Not every server takes HEAD, and a signed URL is often valid only for GET.
    for (const auto method : {Connection::Method::Head, Connection::Method::Get})
        if ((announced_ = server->announcedLength(method))) return announced_;
    QUDebugLog("IOUR GetContentLength FAILED: error = %ld", server->status());
    return std::nullopt;
}

std::optional<HttpResource::Part> HttpResource::fetch(uint64_t offset, uint64_t count) {
    Connection* server = connection();
    if (!server) return std::nullopt;

    // A server may send less than was asked for, and is then asked for the rest.
    Part part{offset, {}};
    while (part.bytes.size() < count) {
        const uint64_t next = offset + part.bytes.size();
        const bool complete =
            server->requestRange(next, count - part.bytes.size(), announced_.value_or(maxUnannouncedBytes));
        if (server->status() == RangeBeyondEnd) break;
        if (complete && server->status() == Whole) return Part{0, std::move(server->body)};

        const auto range = complete && server->status() == Partial ? server->contentRange() : std::nullopt;
        if (!range || range->first != next || server->body.empty() || range->last != next + server->body.size() - 1) {
            QUDebugLog("RR InternetOpenUrl FAILED: error = %ld", server->status());
            return std::nullopt;
        }
        part.bytes.insert(part.bytes.end(), server->body.begin(), server->body.end());
        if (range->total == range->last + 1) break;
    }
    return part;
}

}  // namespace nimbrel
