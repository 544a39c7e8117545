/*
 * Keeps the list of security handlers behind one mutex and finds them by filter name or by
 * position. A lookup by name gets an index first and then a copy of the entry there; an unknown
 * name becomes index -1, which yields an empty registration with null pointers. Initialization
 * adds the Standard handler, hosts add theirs through the registration calls, and the final step
 * frees the public-key handler and empties the list.
 */
#include "security/registry.h"

#include <nimbrel/memory.h>

#include <algorithm>
#include <mutex>
#include <vector>

#include "security/standard/handler.h"
#include "support/format_tokens.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

// The entry stores pointers, not copies, so the handler and its procedures must stay in place
// while they are registered.
struct Registration {
    QUAtom filterName = 0;
    QUAtom userName = 0;
    const QDCryptFilterProcs* filterProcs = nullptr;
    const QDCryptHandler* handler = nullptr;
};

class QDCryptHandlerRegistry {
public:
    void add(const Registration& added) {
        const std::lock_guard lock(lock_);
        // Either name alone makes a clash. The check and the insertion share one lock, so two
        // threads cannot both add the same name.
        const auto clashes = [&](const Registration& entry) {
            return entry.filterName == added.filterName || entry.userName == added.userName;
        };
        require(std::ranges::none_of(entries_, clashes), error::CryptHandlerExists);
        entries_.push_back(added);
    }

    int32_t count() const {
        const std::lock_guard lock(lock_);
        return int32_t(entries_.size());
    }

    /// Empty for an index out of range.
    Registration at(int32_t index) const {
        const std::lock_guard lock(lock_);
        // The cast turns -1 into a huge number, so one comparison refuses negative indexes too.
        // The entry is returned by value because a later insertion may move the vector's storage.
        return size_t(index) < entries_.size() ? entries_[index] : Registration();
    }

    int32_t indexOf(QUAtom filterName) const {
        const std::lock_guard lock(lock_);
        const auto found = std::ranges::find(entries_, filterName, &Registration::filterName);
        return found == entries_.end() ? -1 : int32_t(found - entries_.begin());
    }

    void clear() {
        const std::lock_guard lock(lock_);
        entries_.clear();
    }

private:
    mutable std::mutex lock_;
    std::vector<Registration> entries_;
};

QDCryptHandlerRegistry& registry() { return immortal<QDCryptHandlerRegistry>(); }

// The lock is released between the two steps. Entries are only appended until the list is cleared,
// so an index keeps its meaning in between.
Registration registrationOf(QUAtom filterName) { return registry().at(QDCryptMgrGetIndexByPDFName(filterName)); }

/// One public-key handler serves both of their names.
std::optional<QUAtom> otherNameFor(QUAtom filterName) {
    const std::string_view name = atomName(filterName);
    if (name == token::ppkLiteFilter) return findAtom(token::pubSecFilter);
    return name == token::pubSecFilter ? findAtom(token::ppkLiteFilter) : std::nullopt;
}

}  // namespace

void QDCryptHandlerRegistryInit() {
    registry().add({atom::Standard, atomOf("Password Security"), nullptr, &standardHandler});
}

void QDCryptHandlerRegistryFin() {
    // If that handler was never registered, the index is -1 and the pointer null, so nothing is
    // freed.
    if (const QDCryptHandler* publicKey = registry().at(registry().indexOf(atomOf(token::ppkLiteFilter))).handler) {
        // This slot is read out of the record, so it must be freed before the record itself.
        QUfree(lateSlot(*publicKey, &QDCryptHandler::cryptFilterAuth));
        QUfree(const_cast<QDCryptHandler*>(publicKey));
    }
    registry().clear();
}

const QDCryptHandler* QDCryptHandlerFind(QUAtom filterName) { return registrationOf(filterName).handler; }

const QDCryptFilterProcs* QDCryptFilterProcsFind(QUAtom filterName) { return registrationOf(filterName).filterProcs; }

bool QabCryptHandlerCheckDoc(QDDoc doc, QUAtom handlerName) {
    // Other handlers, and a rights-management handler without such a check, accept the document.
    const auto* procs = handlerName == rightsManagementHandler() ? QDCryptFilterProcsFind(handlerName) : nullptr;
    return !procs || !procs->checkDocument || procs->checkDocument(doc);
}

}  // namespace nimbrel

using namespace nimbrel;

void QDRegisterCryptHandler(QDCryptHandler* handler, const char* filterName, const char* userName) {
    QDRegisterCryptHandlerEx(handler, filterName, userName, nullptr);
}

void QDRegisterCryptHandlerEx(QDCryptHandler* handler, const char* filterName, const char* userName,
                              const QDCryptFilterProcs* filterProcs) {
    guarded([&] {
        require(handler && filterName && userName);
        registry().add({atomOf(filterName), atomOf(userName), filterProcs, handler});
    });
}

int32_t QDCryptMgrGetHandlerCount() { return registry().count(); }

int32_t QDCryptMgrGetIndexByPDFName(QUAtom filterName) {
    // The exact name wins; the alias is tried only when that fails, so two handlers registered
    // under the two names stay distinct.
    if (const int32_t index = registry().indexOf(filterName); index >= 0) return index;
    const auto otherName = otherNameFor(filterName);
    return otherName ? registry().indexOf(*otherName) : -1;
}

QUAtom QDCryptGetPDFNameByIndex(int32_t index) { return registry().at(index).filterName; }

QUAtom QDCryptGetUserNameByIndex(int32_t index) { return registry().at(index).userName; }
