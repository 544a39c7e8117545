// A moment without descriptors may cost a draw, but nothing that comes after it.
#include <fcntl.h>
#include <nimbrel/library.h>

#include <cerrno>
#include <cstdarg>

#include "common/picture.h"
#include "common/varied_page.h"

/// The call of `open` at 0 fails, and all others go on. Those for fontconfig's own files are not counted: it gets by
/// without any one of them.
static int opensToFailure = -1;

/// Stands in for the C library's.
extern "C" int open(const char* path, int flags, ...) {
    va_list rest;
    va_start(rest, flags);
    const mode_t mode = flags & O_CREAT ? va_arg(rest, mode_t) : 0;
    va_end(rest);
    const bool counts = std::string_view(path).find("font") == std::string_view::npos ||
                        std::string_view(path).find("/conf") == std::string_view::npos;
    if (!counts || opensToFailure < 0 || opensToFailure-- > 0) return openat(AT_FDCWD, path, flags, mode);
    errno = EMFILE;
    return -1;
}

namespace nimbrel::test {
namespace {

TEST(Shortage, OfDescriptorsCostsNoLaterDraw) {
    const TestFile file(buildPdf(variedPage()));
    const Picture expected = drawPage(variedPage());
    int failures = 0;
    for (int turn = 0; opensToFailure < 0; ++turn) {
        SCOPED_TRACE(turn);
        // What the library makes once is made again.
        CoreLibFin();
        ASSERT_EQ(CoreLibInit(resourceFolder().c_str()), 0);
        opensToFailure = turn;
        const QUErrorCode failure = attempt([&] {
            const DocPtr doc(QDDocOpen(file.pathName(), nullptr, nullptr, false));
            EXPECT_EQ(drawPage(doc.get()).differences(expected.pixels), 0u) << "drawn with success";
        });
        failures += failure != 0;
        if (opensToFailure >= 0) break;
        ASSERT_EQ(drawPage(variedPage()).differences(expected.pixels), 0u);
    }
    opensToFailure = -1;
    EXPECT_GT(failures, 10);
}

}  // namespace
}  // namespace nimbrel::test
