// Entries that hold one object or an array of them: kids, classes and attribute objects.
#pragma once

#include <vector>

#include "document/entries.h"
#include "objects/access.h"
#include "support/error_codes.h"

namespace nimbrel {

class OneOrMany {
public:
    /// Which objects may stand alone. An entry of any other kind counts as empty, and adding to it fails.
    using SingleTest = bool (*)(QabObj);

    /// Without a test, every object may.
    OneOrMany(QabObj owner, QUAtom key, SingleTest isSingle = nullptr);

    /// False for an entry that is present, but neither an array nor an object that may stand alone.
    bool isWellFormed() const;
    int32_t size() const;
    /// Fails with `code` for an index out of range.
    QabObj at(int32_t index, QUErrorCode code = error::BadStructure) const;
    /// The index of the first member that is that very object.
    std::optional<int32_t> find(QabObj member) const;

    /// A negative `after` puts the member first, and one beyond the end puts it last.
    void insert(QabObj member, int32_t after);
    void appendIfAbsent(QabObj member);
    void replace(int32_t index, QabObj member);

    /// Removes the first member that is that very object, and the entry with its last member. False when there is none.
    bool remove(QabObj member);
    /// The same, and an array that is left with one member gives way to it.
    bool removeAndCollapse(QabObj member);
    /// The same for all that leave.
    void removeAll(const LeavingObjects& leaving);
    /// Keeps the members for whose index `keep` is true, and then collapses or removes the entry as above.
    void keepOnly(const std::vector<bool>& keep);

private:
    QabObj value() const { return get(owner_, key_); }
    void QDSCollapseSingle();

    QabObj owner_;
    QUAtom key_;
    SingleTest isSingle_;
};

}  // namespace nimbrel
