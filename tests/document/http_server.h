// A web server on the loopback address that serves one file, well or badly.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "support/format.h"

namespace nimbrel::test {

// One thread accepts connections and gives each a thread of its own, which reads requests, has
// respond() choose an answer and sends it. Tests steer it from outside through `manner` and watch
// the counters, so these are atomic.
class HttpServer {
public:
    enum class Manner {
        Ranges,
        // A range is cut to 20000 bytes, and the headers admit it.
        ShortRanges,
        /// Answers any number of requests on one connection.
        KeepsConnections,
        WholeFileOnlyByGet,
        NotFound,
        /// Every request gets a short page with status 200.
        LoggedOut,
        WrongRange,
        WrongTotal,
        // Announces the whole length but sends half of the body.
        BreaksOff,
        // Applies to GET; a HEAD request still gets an ordinary answer.
        NeverEnds,
        /// Answers when the manner changes.
        Stalls,
        /// Sends few bytes at a time.
        Trickles,
        RedirectsToLocalFile
    };

    // The address leaves the port at 0, so the system picks a free one and servers can run side by
    // side.
    explicit HttpServer(std::string file, Manner initial = Manner::Ranges) : manner(initial), file_(std::move(file)) {
        sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof address;
        auto* generic = reinterpret_cast<sockaddr*>(&address);
        // The port is known only once bind() has succeeded; getsockname() then writes it over
        // `address`, from which the URL is made.
        if (bind(listener_, generic, size) || listen(listener_, 8) || getsockname(listener_, generic, &size))
            throw std::runtime_error("cannot listen on the loopback address");
        url_ = formatted("http://127.0.0.1:%d/file.pdf", ntohs(address.sin_port));
        thread_ = std::thread([this] {
            std::vector<std::thread> clients;
            // Ends when the destructor shuts the listener down, which makes accept() fail.
            for (int client; (client = accept(listener_, nullptr, nullptr)) >= 0;)
                clients.emplace_back([this, client] {
                    ++connections;
                    while (serve(client) && manner == Manner::KeepsConnections) {
                    }
                    close(client);
                });
            // The client threads use this object, so they must end before the accepting thread
            // does.
            for (std::thread& each : clients) each.join();
        });
    }

    ~HttpServer() {
        // Set first, so that stalled and trickling answers end and their threads can be joined.
        // The listener is closed after the join, because until then the thread may still call
        // accept() on it. A thread waiting in recv() ends when its client hangs up, so clients
        // should go before the server.
        stopping_ = true;
        shutdown(listener_, SHUT_RDWR);
        thread_.join();
        close(listener_);
    }

    const char* url() const { return url_.c_str(); }

    /// Puts another file in the place of the one that it serves, and `validator` into the headers of its answers.
    void replace(std::string file, std::string validator) {
        const std::lock_guard lock(lock_);
        file_ = std::move(file);
        validator_ = std::move(validator);
    }

    std::atomic<Manner> manner;
    // `waiting` falls again when a request leaves pauseWhile(); the others only grow.
    std::atomic<size_t> connections = 0, requests = 0, bytesSent = 0, waiting = 0;

private:
    struct Response {
        int status;
        std::string headers, body;
    };

    Response respond(const std::string& request) {
        const std::lock_guard lock(lock_);
        // Read once, so that one answer follows one manner even if a test changes it meanwhile.
        const Manner now = manner;
        if (now == Manner::NotFound) return {404, "", "<html>No such file</html>"};
        if (now == Manner::LoggedOut) return {200, "", "<html>Who are you?</html>"};
        if (now == Manner::RedirectsToLocalFile) return {302, "Location: file:///proc/self/exe\r\n", ""};
        if (now == Manner::WholeFileOnlyByGet)
            return request.starts_with("GET") ? Response{200, validator_, file_} : Response{405};

        size_t first = 0, last = 0;
        // Both ends of the range must be given: "bytes=0-99" is honoured, while "bytes=500-"
        // yields one number and gets the whole file.
        const size_t range = request.find("Range: bytes=");
        if (range == request.npos || std::sscanf(&request[range], "Range: bytes=%zu-%zu", &first, &last) != 2 ||
            isForAnotherVersion(request))
            return {200, validator_, file_};
        // Also catches an empty file, for which `size() - 1` below would wrap around.
        if (first >= file_.size()) return {416, "", "<html>Beyond the end</html>"};
        if (now == Manner::WrongRange) first += 1;
        // With ShortRanges, a request for 0-65535 of a 100000 byte file is answered with 0-19999.
        last = std::min({last, file_.size() - 1, now == Manner::ShortRanges ? first + 19999 : last});
        const size_t total = file_.size() + (now == Manner::WrongTotal);
        return {206, validator_ + formatted("Content-Range: bytes %zu-%zu/%zu\r\n", first, last, total),
                file_.substr(first, last - first + 1)};
    }

    // The validator that the client sends back is looked up in the current header line. After
    // replace() it is no longer found, and the client gets the new file whole instead of a piece
    // that doesn't fit its old ones.
    bool isForAnotherVersion(const std::string& request) const {
        const size_t condition = request.find("If-Range: ");
        if (condition == request.npos) return false;
        const size_t start = condition + std::string_view("If-Range: ").size();
        return validator_.find(request.substr(start, request.find('\r', start) - start)) == validator_.npos;
    }

    /// Sends as much as the client takes, within reason.
    void flood(int client) {
        // Measured against `bytesSent`, which counts for the server as a whole and not for this
        // connection.
        constexpr size_t mostBytes = 64 << 20;
        const std::string response = "HTTP/1.1 200 Status\r\nConnection: close\r\n\r\n" + std::string(60'000, 'x');
        while (bytesSent < mostBytes && send(client, response.data(), response.size(), MSG_NOSIGNAL) > 0)
            bytesSent += response.size();
    }

    // `waiting` tells a test that a request has arrived and is being held.
    void pauseWhile(Manner slow) {
        ++waiting;
        while (manner == slow && !stopping_) std::this_thread::sleep_for(std::chrono::milliseconds(5));
        --waiting;
    }

    /// False when the client has nothing to ask for, or gets no whole answer.
    bool serve(int client) {
        std::string request;
        // Reads single bytes so as not to swallow the start of the next request on a kept
        // connection.
        for (char byte; !request.ends_with("\r\n\r\n"); request += byte)
            if (recv(client, &byte, 1, 0) != 1) return false;
        ++requests;
        if (manner == Manner::NeverEnds && request.starts_with("GET")) {
            flood(client);
            return false;
        }
        // Comes before respond(), so a stalled request is answered in the manner that ended the
        // stall.
        pauseWhile(Manner::Stalls);
        auto [status, headers, body] = respond(request);
        const char* connection = manner == Manner::KeepsConnections ? "keep-alive" : "close";
        // Must precede the resize below: HEAD and BreaksOff announce the length of the full body.
        headers += formatted("Content-Length: %zu\r\nConnection: %s\r\n\r\n", body.size(), connection);
        body.resize(request.starts_with("HEAD") ? 0 : manner == Manner::BreaksOff ? body.size() / 2 : body.size());
        bytesSent += body.size();
        // The view needs a string that outlives it, so `headers` takes over the whole answer.
        std::string_view response = headers = formatted("HTTP/1.1 %d Status\r\n", status) + headers + body;
        // If the manner changes midway, the rest goes out at once below; if nothing is left,
        // sending 0 bytes still counts as success.
        for (; manner == Manner::Trickles && !stopping_ && !response.empty(); response.remove_prefix(1)) {
            if (send(client, response.data(), 1, MSG_NOSIGNAL) != 1) return false;
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        }
        return send(client, response.data(), response.size(), MSG_NOSIGNAL) == ssize_t(response.size());
    }

    std::mutex lock_;
    std::string file_, url_;
    // A complete header line with its line end, as respond() puts it into the headers unchanged.
    std::string validator_ = "ETag: \"first\"\r\n";
    std::atomic<bool> stopping_ = false;
    int listener_ = socket(AF_INET, SOCK_STREAM, 0);
    std::thread thread_;
};

}  // namespace nimbrel::test
