// A web server on the loopback address that serves one file, well or badly.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <string>
#include <thread>

#include "support/format.h"

namespace nimbrel::test {

class HttpServer {
public:
    enum class Manner {
        Ranges,
        ShortRanges,
        WholeFileOnlyByGet,
        NotFound,
        WrongRange,
        BreaksOff,
        NeverEnds,
        RedirectsToLocalFile
    };

    explicit HttpServer(std::string file, Manner initial = Manner::Ranges) : manner(initial), file_(std::move(file)) {
        sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof address;
        auto* generic = reinterpret_cast<sockaddr*>(&address);
        if (bind(listener_, generic, size) || listen(listener_, 8) || getsockname(listener_, generic, &size))
            throw std::runtime_error("cannot listen on the loopback address");
        url_ = formatted("http://127.0.0.1:%d/file.pdf", ntohs(address.sin_port));
        thread_ = std::thread([this] {
            for (int client; (client = accept(listener_, nullptr, nullptr)) >= 0; close(client)) serve(client);
        });
    }

    ~HttpServer() {
        shutdown(listener_, SHUT_RDWR);
        thread_.join();
        close(listener_);
    }

    const char* url() const { return url_.c_str(); }

    std::atomic<Manner> manner;
    std::atomic<size_t> requests = 0, bytesSent = 0;

private:
    struct Response {
        int status;
        std::string headers, body;
    };

    Response respond(const std::string& request) const {
        if (manner == Manner::NotFound) return {404, "", "<html>No such file</html>"};
        if (manner == Manner::RedirectsToLocalFile) return {302, "Location: file:///proc/self/exe\r\n", ""};
        if (manner == Manner::WholeFileOnlyByGet)
            return request.starts_with("GET") ? Response{200, "", file_} : Response{405};

        size_t first = 0, last = 0;
        const size_t range = request.find("Range: bytes=");
        if (range == request.npos || std::sscanf(&request[range], "Range: bytes=%zu-%zu", &first, &last) != 2)
            return {200, "", file_};
        if (first >= file_.size()) return {416, "", "<html>Beyond the end</html>"};
        if (manner == Manner::WrongRange) first += 1;
        last = std::min({last, file_.size() - 1, manner == Manner::ShortRanges ? first + 19999 : last});
        return {206, formatted("Content-Range: bytes %zu-%zu/%zu\r\n", first, last, file_.size()),
                file_.substr(first, last - first + 1)};
    }

    /// Sends as much as the client takes, within reason.
    void flood(int client) {
        constexpr size_t mostBytes = 64 << 20;
        const std::string response = "HTTP/1.1 200 Status\r\nConnection: close\r\n\r\n" + std::string(60'000, 'x');
        while (bytesSent < mostBytes && send(client, response.data(), response.size(), MSG_NOSIGNAL) > 0)
            bytesSent += response.size();
    }

    void serve(int client) {
        std::string request;
        for (char byte; !request.ends_with("\r\n\r\n") && recv(client, &byte, 1, 0) == 1;) request += byte;
        if (manner == Manner::NeverEnds && request.starts_with("GET")) return flood(client);
        auto [status, headers, body] = respond(request);
        headers += formatted("Content-Length: %zu\r\nConnection: close\r\n\r\n", body.size());
        body.resize(request.starts_with("HEAD") ? 0 : manner == Manner::BreaksOff ? body.size() / 2 : body.size());
        ++requests;
        bytesSent += body.size();
        const std::string response = formatted("HTTP/1.1 %d Status\r\n", status) + headers + body;
        send(client, response.data(), response.size(), MSG_NOSIGNAL);
    }

    std::string file_, url_;
    int listener_ = socket(AF_INET, SOCK_STREAM, 0);
    std::thread thread_;
};

}  // namespace nimbrel::test
