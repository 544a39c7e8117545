#include "host.h"

#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>

namespace {

constexpr int pagesWorthProgress = 10;

std::string messageOf(QUErrorCode code) {
    char message[512];
    std::snprintf(message, sizeof message, "Error 0x%08X.", code);
    return QUGetErrorString(code, message, sizeof message);
}

/// A line on the terminal that is wiped when the work ends, however it ends.
class ProgressLine {
public:
    explicit ProgressLine(int total) : total_(total), shown_(total >= pagesWorthProgress && isatty(STDERR_FILENO)) {}
    ~ProgressLine() {
        if (shown_) std::fputs("\r\033[K", stderr);
    }

    void show(int number) const {
        if (shown_) std::fprintf(stderr, "\rPage %d of %d", number, total_);
    }

private:
    int total_;
    bool shown_;
};

}  // namespace

LibraryError::LibraryError(QUErrorCode code) : std::runtime_error(messageOf(code)), code(code) {}

ThrowingFrame::ThrowingFrame() {
    QCPushExceptionFrame(nullptr, [](void*, QUExceptionFrame*) { throw LibraryError(QCGetExceptionErrorCode()); });
}

ThrowingFrame::~ThrowingFrame() { QCPopExceptionFrame(); }

void forEachPage(const Options& options, int pageCount, const std::function<void(int)>& work) {
    const int first = options.firstPage - 1;
    const int end = std::min(options.lastPage, pageCount);
    const ProgressLine progress(end - first);
    for (int index = first; index < end; ++index) {
        progress.show(index - first + 1);
        work(index);
    }
}

OutputFile createOutput(const Options& options, const std::string& name) {
    std::error_code missing;
    const bool isPdf = name.size() >= 4 && strcasecmp(name.c_str() + name.size() - 4, ".pdf") == 0;
    if (isPdf || std::filesystem::equivalent(options.input, name, missing))
        throw std::runtime_error(name + " is left alone: OUT must not be a PDF file.");
    OutputFile file(std::fopen(name.c_str(), "wb"));
    if (!file) throw std::runtime_error(name + " cannot be written: " + std::strerror(errno));
    return file;
}

std::string toPdfText(const std::string& text) {
    const Owned<QUText, QUTextDestroy> unicode(QUTextFromUnicode(text.c_str(), QUUTF8));
    int32_t length = 0;
    const Owned<char*, QUfree> string(QUTextGetQDTextCopy(unicode.get(), &length));
    return string ? std::string(string.get(), length) : "";
}
