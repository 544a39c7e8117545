// The texts of the error codes: the built-in ones, and those that hosts register.
#include <algorithm>
#include <array>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>

#include "platform/system.h"
#include "support/error.h"
#include "support/memory.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

// The underlying type is one byte wide, which systemOf relies on to cut the severity off a shifted
// code.
enum class ErrorSystem : uint8_t {
    Objects = 0x01,
    Syntax = 0x02,
    Document = 0x03,
    Page = 0x04,
    Content = 0x07,
    Registered = 0x0C,
    OperatingSystem = 0x0D,
};

constexpr int severityShift = 28;
constexpr int systemShift = 16;
constexpr QUErrorCode indexMask = 0xFFFF;

// Shifting 0x400D0002 by 16 gives 0x400D, and the conversion to the one-byte enum keeps 0x0D, the
// operating system.
ErrorSystem systemOf(QUErrorCode code) { return ErrorSystem(code >> systemShift); }

struct BuiltInMessage {
    QUErrorCode withoutSeverity;
    const char* text;
};

constexpr BuiltInMessage builtInMessages[] = {
#include "support/error_messages.inc"
};

// Built-in texts are stored without a severity, so this decides whether a code with such a text is
// a real one. For example, 0x20020001 passes as a syntax code, but 0x40020001 does not, since
// Syntax takes severity 2 alone.
bool hasSeverityOfItsSystem(QUErrorCode code) {
    const unsigned severity = code >> severityShift;
    switch (systemOf(code)) {
        case ErrorSystem::Objects:
        case ErrorSystem::Document: return severity == 2 || severity == 4;
        case ErrorSystem::Syntax: return severity == 2;
        case ErrorSystem::Page: return severity >= 2 && severity <= 4;
        case ErrorSystem::Content: return severity == 2 || severity == 3;
        default: return severity == 4;
    }
}

/// The messages given at run time. They take precedence over the built-in ones.
struct QUErrorStringTable {
    std::mutex lock;
    std::unordered_map<QUErrorCode, std::string> texts;
    // Each severity counts its own registered codes, so the four severity bits of a code index
    // this array directly.
    std::array<uint16_t, 16> nextIndexBySeverity{};
};

// The order of the lookups matters: a run-time text hides a built-in one, and the operating system
// is asked only when neither table has an answer. Empty means that the code has no text.
std::optional<std::string> messageOf(QUErrorCode code) {
    auto& table = immortal<QUErrorStringTable>();
    const std::lock_guard lock(table.lock);
    if (const auto found = table.texts.find(code); found != table.texts.end()) return found->second;

    // The mask is 0x0FFFFFFF, which clears the four severity bits and keeps the system and the
    // index.
    const QUErrorCode key = code & ((1 << severityShift) - 1);
    const auto* builtIn = std::ranges::find(builtInMessages, key, &BuiltInMessage::withoutSeverity);
    if (builtIn != std::end(builtInMessages) && hasSeverityOfItsSystem(code)) return builtIn->text;
    if (systemOf(code) == ErrorSystem::OperatingSystem) return QUGetSystemErrorText(code & indexMask);
    // Zero has severity 0, which hasSeverityOfItsSystem rejects, so it reaches this line unless a
    // text was set for it.
    if (code == 0) return "No Error";
    return std::nullopt;
}

}  // namespace

// Numbering starts again at 0 as well, so codes handed out earlier will be given to new texts.
void QUErrorStringsFin() {
    auto& table = immortal<QUErrorStringTable>();
    const std::lock_guard lock(table.lock);
    table.texts.clear();
    table.nextIndexBySeverity = {};
}

}  // namespace nimbrel

using namespace nimbrel;

// The buffer comes back untouched when the code has no text.
char* QUGetErrorString(QUErrorCode code, char* buffer, int32_t size) {
    attempt([&] {
        if (const auto message = messageOf(code)) copyToBuffer(*message, buffer, size);
    });
    return buffer;
}

// The first text of severity 4 gets 0x400C0000, the next one 0x400C0001. A null text still uses up
// an index and yields a code, whose text can follow through QUSetErrorString.
QUErrorCode QURegisterErrorString(int16_t severity, const char* text) {
    return guarded([&] {
        auto& table = immortal<QUErrorStringTable>();
        // The cast turns a negative severity into a huge number, so one comparison checks both
        // ends of the range.
        require(size_t(severity) < table.nextIndexBySeverity.size());
        const std::lock_guard lock(table.lock);
        const QUErrorCode code = QUErrorCode(severity) << severityShift |
                                 QUErrorCode(ErrorSystem::Registered) << systemShift |
                                 table.nextIndexBySeverity[severity]++;
        // A text that QUSetErrorString has already given to this code stays, because try_emplace
        // does not overwrite.
        if (text) table.texts.try_emplace(code, text);
        return code;
    });
}

QUBool QUSetErrorString(QUErrorCode code, const char* text, uint32_t length) {
    return guarded([&] {
        require(text || length == 0);
        auto& table = immortal<QUErrorStringTable>();
        const std::lock_guard lock(table.lock);
        // The length alone bounds the text, so it needs no terminator. A length of 0 stores an
        // empty text, which still takes precedence over a built-in one.
        table.texts[code].assign(text, text + length);
        return true;
    });
}
