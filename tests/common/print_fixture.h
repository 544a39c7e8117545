// Jobs for a PostScript printer, as Ghostscript prints them.
//
//     PrintJob job(72, 100, 100);
//     job.context->fillRect({0, 0, 50, 50}, {255, 0, 0});
//     EXPECT_EQ(printed(job.finish(), 2, 100, 100).substr(0, 3), "\xFF\0\0");
#pragma once

#include <nimbrel/platform.h>

#include "common/testing.h"
#include "platform/device_context.h"
#include "support/format.h"

namespace nimbrel::test {

/// A job in memory, with its first page begun.
struct PrintJob {
    PrintJob(int32_t dotsPerInch, int32_t pageWidth, int32_t pageHeight)
        : context(QUPostScriptJobCreate(nullptr, append, &text, dotsPerInch)), width(pageWidth), height(pageHeight) {
        QUPostScriptJobBeginPage(context, width, height);
    }
    ~PrintJob() { QUDeviceContextDelete(context); }
    PrintJob(const PrintJob&) = delete;

    void turnPage() {
        QUPostScriptJobEndPage(context);
        QUPostScriptJobBeginPage(context, width, height);
    }

    /// The text of the job. The context is gone then.
    std::string finish() {
        QUPostScriptJobEndPage(context);
        QUPostScriptJobEnd(std::exchange(context, nullptr));
        return std::move(text);
    }

    std::string text;
    QUDeviceContext context;
    int32_t width, height;

private:
    static QUErrorCode append(const void* bytes, int32_t size, void* text) {
        static_cast<std::string*>(text)->append(static_cast<const char*>(bytes), size_t(size));
        return 0;
    }
};

/// The pages of a job, all of one size, as red, green and blue bytes with the top row first. Expects the job to leave
/// nothing on the stack, and nothing to be printed on the console.
inline std::vector<std::string> printedPages(const std::string& job, int32_t level, size_t count, int32_t width,
                                             int32_t height) {
    const TempFolder folder;
    const std::string pictures = folder.file("pages.ppm");
    const std::string command =
        formatted("gs -q -dSAFER -sDEVICE=ppmraw -dLanguageLevel=%d -r72 -o '%s' '%s' -c 'count ==' 2>&1", level,
                  pictures.c_str(), folder.write("job.ps", job).c_str());
    EXPECT_EQ(run(command).output, "0\n");
    const std::string file = readFile(pictures);
    const size_t pageSize = size_t(width) * size_t(height) * 3, stride = file.size() / count;
    EXPECT_GE(stride, pageSize);
    std::vector<std::string> pages(count, std::string(pageSize, '\0'));
    for (size_t page = 0; page < count && stride >= pageSize; ++page)
        pages[page] = file.substr((page + 1) * stride - pageSize, pageSize);
    return pages;
}

inline std::string printed(const std::string& job, int32_t level, int32_t width, int32_t height) {
    return printedPages(job, level, 1, width, height).front();
}

}  // namespace nimbrel::test
