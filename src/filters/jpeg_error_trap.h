#pragma once

// jpeglib.h needs FILE and size_t declared first.
#include <csetjmp>
#include <cstdio>
#include <exception>
#include <utility>
// clang-format off
#include <jpeglib.h>
#include <jerror.h>
// clang-format on

#include "support/call_bounds.h"
#include "support/error.h"

namespace nimbrel {

/// A libjpeg error manager that prints nothing, and that brings both libjpeg's errors and the exceptions of our
/// callbacks back to the caller without unwinding through libjpeg.
class JpegErrorTrap : public jpeg_error_mgr {
public:
    JpegErrorTrap() {
        jpeg_std_error(this);
        error_exit = [](j_common_ptr codec) {
            const int failure = codec->err->msg_code;
            if (failure == JERR_OUT_OF_MEMORY || failure == JERR_NO_BACKING_STORE) rememberLoss(error::OutOfMemory);
            static_cast<JpegErrorTrap*>(codec->err)->abort();
        };
        output_message = [](j_common_ptr) {};
    }

    /// Runs calls of libjpeg; `calls` may hold nothing that has a destructor. False after an error of libjpeg.
    template <class Calls>
    bool run(Calls calls) {
        if (setjmp(resume_) == 0) {
            calls();
            return true;
        }
        if (pending_) std::rethrow_exception(std::exchange(pending_, nullptr));
        return false;
    }

    /// Runs the body of a callback. Its exception ends the current `run` and is thrown from there.
    template <class Body>
    void callback(Body body) {
        try {
            return body();
        } catch (...) {
            pending_ = std::current_exception();
        }
        abort();
    }

    /// Ends the current `run` as an error of libjpeg does.
    [[noreturn]] void abort() { std::longjmp(resume_, 1); }

private:
    std::jmp_buf resume_;
    std::exception_ptr pending_;
};

}  // namespace nimbrel
