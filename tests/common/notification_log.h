// Records notifications as text: the name of each, its arguments that are numbers or keys, and how it ended.
//
//     NotificationLog log;
//     WATCH(log, PDDocDidRemoveThread);
//     QDDocRemoveThread(doc, 2);
//     EXPECT_EQ(log.take(), "PDDocDidRemoveThread 2");
#pragma once

#include <nimbrel/notifications.h>

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "support/atoms.h"
#include "support/format.h"

#define WATCH(log, name) (log).watch<QUNotify##name>(#name, Notify_##name)

namespace nimbrel::test {

class NotificationLog {
public:
    ~NotificationLog() {
        for (const auto& unregister : registrations_) unregister();
    }

    /// The sender is given only for the types of its arguments.
    template <int32_t Id, class... Arguments>
    void watch(std::string_view name, void (*)(Arguments...)) {
        nameOf<Id> = name;
        const auto procedure = reinterpret_cast<QUProc>(&record<Id, Arguments...>);
        __QVAppRegisterNotification(Id, this, procedure, this);
        registrations_.push_back([=, this] { __QVAppUnregisterNotification(Id, this, procedure, this); });
    }

    /// What was logged since the last call, separated by semicolons.
    std::string take() { return std::exchange(text_, {}); }

private:
    template <int32_t Id>
    static inline std::string_view nameOf;

    template <int32_t Id, class... Arguments>
    static void record(Arguments... arguments, void* log) {
        std::string& text = static_cast<NotificationLog*>(log)->text_;
        text.append(text.empty() ? "" : "; ").append(nameOf<Id>);
        // Atoms and error codes have one type. Only the last argument of a did-notification is an error.
        const bool reportsOutcome = nameOf<Id>.find("Did") != std::string_view::npos;
        size_t left = sizeof...(Arguments);
        ((text += describe(arguments, --left == 0 && reportsOutcome)), ...);
    }

    static std::string describe(uint32_t atomOrError, bool isError) {
        if (!isError) return " " + std::string(atomName(atomOrError));
        return atomOrError ? formatted(" failed %X", atomOrError) : " ok";
    }

    template <class Argument>
    static std::string describe(Argument argument, bool) {
        if constexpr (std::is_integral_v<Argument>)
            return " " + std::to_string(argument);
        else
            return "";
    }

    std::string text_;
    std::vector<std::function<void()>> registrations_;
};

}  // namespace nimbrel::test
