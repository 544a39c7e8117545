// Records notifications as lines of text.
#pragma once

#include <nimbrel/notifications.h>

#include <functional>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "support/format.h"

namespace nimbrel::test {

class NotificationLog {
public:
    ~NotificationLog() {
        for (const auto& unregister : registrations_) unregister();
    }

    /// Logs a notification as its id and those of its arguments that are numbers: `watch<31, QDDoc, int32_t>()`.
    template <int32_t Id, class... Arguments>
    void watch() {
        const auto procedure = reinterpret_cast<QUProc>(&record<Id, Arguments...>);
        __QVAppRegisterNotification(Id, this, procedure, this);
        registrations_.push_back([=, this] { __QVAppUnregisterNotification(Id, this, procedure, this); });
    }

    /// What was logged since the last call, separated by semicolons.
    std::string take() { return std::exchange(text_, {}); }

private:
    template <int32_t Id, class... Arguments>
    static void record(Arguments... arguments, void* log) {
        std::string& text = static_cast<NotificationLog*>(log)->text_;
        text += (text.empty() ? "" : "; ") + std::to_string(Id) + ":";
        ((text += describe(arguments)), ...);
    }

    template <class Argument>
    static std::string describe(Argument argument) {
        if constexpr (std::is_same_v<Argument, QUErrorCode>)
            return argument ? formatted(" %X", argument) : " ok";
        else if constexpr (std::is_integral_v<Argument>)
            return " " + std::to_string(argument);
        else
            return "";
    }

    std::string text_;
    std::vector<std::function<void()>> registrations_;
};

}  // namespace nimbrel::test
