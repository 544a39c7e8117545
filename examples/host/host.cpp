/*
 * Turns library errors into C++ exceptions, walks a page range with a progress line, and writes
 * output under a temporary name. While a ThrowingFrame lives, an error raised in the library
 * becomes a LibraryError that unwinds to the caller. An OutputFile opens its stream when
 * constructed and takes its final name in finish(); if it is destroyed before that, the partial
 * file is removed.
 */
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
    // Shows nothing for fewer than ten pages or when standard error is redirected, so a run of 9
    // pages stays silent.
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

int forEachPage(const Options& options, int pageCount, const std::function<void(int)>& work) {
    // The range becomes zero-based with an exclusive end: pages 2-5 of a 4-page document give
    // first = 1 and end = 4, so three calls. The range must start within the document, or the
    // returned count would be negative.
    const int first = options.firstPage - 1;
    const int end = std::min(options.lastPage, pageCount);
    const ProgressLine progress(end - first);
    for (int index = first; index < end; ++index) {
        progress.show(index - first + 1);
        work(index);
    }
    return end - first;
}

void reportOutput(int pageCount, const std::string& output) {
    std::fprintf(stderr, "Wrote %d page%s to %s\n", pageCount, pageCount == 1 ? "" : "s", output.c_str());
}

OutputFile::OutputFile(const Options& options, std::string name) : name_(std::move(name)) {
    std::error_code missing;
    const bool isPdf = name_.size() >= 4 && strcasecmp(name_.c_str() + name_.size() - 4, ".pdf") == 0;
    // With an error code, equivalent() answers false instead of throwing when OUT does not exist
    // yet or IN is a URL.
    if (isPdf || std::filesystem::equivalent(options.input, name_, missing))
        throw std::runtime_error(name_ + " is left alone: OUT must not be a PDF file.");
    // Pipes and devices cannot be replaced, nor can links such as /dev/stdout.
    const auto older = std::filesystem::symlink_status(name_, missing);
    if (!exists(older) || is_regular_file(older)) partName_ = name_ + ".part";
    stream_.reset(std::fopen((partName_.empty() ? name_ : partName_).c_str(), "wb"));
    if (!stream_) failToWrite();
}

OutputFile::~OutputFile() {
    if (!partName_.empty()) std::remove(partName_.c_str());
}

void OutputFile::finish() {
    // Closing flushes the buffer, so a full disk may only show here. The stream is released first,
    // since it must not be closed again by the destructor.
    if (std::fclose(stream_.release()) != 0) failToWrite();
    if (!partName_.empty() && std::rename(partName_.c_str(), name_.c_str()) != 0) failToWrite();
    // An empty name tells the destructor that there is nothing left to remove.
    partName_.clear();
}

void OutputFile::failToWrite() const {
    throw std::runtime_error(name_ + " cannot be written: " + std::strerror(errno));
}

std::string toPdfText(const std::string& text) {
    const Owned<QUText, QUTextDestroy> unicode(QUTextFromUnicode(text.c_str(), QUUTF8));
    int32_t length = 0;
    const Owned<char*, QUfree> string(QUTextGetQDTextCopy(unicode.get(), &length));
    // The length is passed on because UTF-16 text contains zero bytes, which would end a plain C
    // string early.
    return string ? std::string(string.get(), length) : "";
}
