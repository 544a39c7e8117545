#pragma once

#include <mutex>
#include <unordered_map>

#include "objects/access.h"
#include "objects/handle.h"

namespace nimbrel {

/// The copies that were made of indirect objects, so that shared and cyclic references stay so.
/// It has a lock of its own because a copy spans two documents, and either may close on another thread.
class CopyTable {
public:
    /// The copy of `source` that lives in the document of that slot. Null stands for an object that is left out.
    std::optional<QabObj> QabCopyTblFind(QabObj source, uint32_t destinationSlot) const {
        const std::lock_guard lock(lock_);
        const auto found = copies_.find(ObjKey(source));
        if (found == copies_.end()) return std::nullopt;
        const QabObj copy = found->second;
        return copy.bits == 0 || handle::documentSlot(copy) == destinationSlot ? std::optional(copy) : std::nullopt;
    }

    void QabCopyTblAdd(QabObj source, QabObj copy) {
        const std::lock_guard lock(lock_);
        copies_[ObjKey(source)] = copy;
    }

    void erase(QabObj source) {
        const std::lock_guard lock(lock_);
        copies_.erase(ObjKey(source));
    }

    /// Drops what names objects of a closing document, whose slot the next one may take.
    void forgetDocument(uint32_t slot) {
        const std::lock_guard lock(lock_);
        std::erase_if(copies_, [&](const auto& entry) {
            return handle::documentSlot(entry.first.object()) == slot || handle::documentSlot(entry.second) == slot;
        });
    }

    void clear() {
        const std::lock_guard lock(lock_);
        copies_.clear();
    }

private:
    mutable std::mutex lock_;
    std::unordered_map<ObjKey, QabObj> copies_;
};

}  // namespace nimbrel
