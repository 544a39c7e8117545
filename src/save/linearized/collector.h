// Walks over a document's objects that list each by its number when it is first met.
#pragma once

#include "objects/access.h"

namespace nimbrel {

/// Object numbers.
using QDSaveIdList = std::vector<uint32_t>;

/// Sorts the numbers from index `first` on.
inline void sortFrom(QDSaveIdList& list, size_t first = 0) { std::sort(list.begin() + first, list.end()); }

/// Whether an object that was met before is listed once more. That is how sharing between pages shows.
enum class Repeats { Omit, List };

class Collector {
public:
    explicit Collector(QabDoc objects);

    /// Counts an object as met, and keeps it from ever being repeated.
    void setAside(QabObj object);
    bool wasMet(uint32_t number) const { return marks_[number] != Mark::New; }

    /// Lists an indirect object that is met for the first time, and tells whether it did.
    bool listIfNew(QDSaveIdList& list, QabObj object);
    /// Lists an indirect object even if it was met before.
    void listAgain(QDSaveIdList& list, QabObj object);

    /// Lists what can be reached from `object`, but not itself, nor through its own `excludedKeys`.
    void collect(QDSaveIdList& list, QabObj object, Repeats repeats = Repeats::Omit,
                 std::initializer_list<QUAtom> excludedKeys = {});
    /// Lists an object that is new, and then what can be reached from it whether it is or not.
    void listAndCollect(QDSaveIdList& list, QabObj object);

private:
    enum class Mark : uint8_t { New, Met, SetAside };

    /// Null for a direct object and for a reference that leads nowhere.
    Mark* markOf(QabObj object);

    std::vector<Mark> marks_;
    std::vector<QabObj> pending_;
};

}  // namespace nimbrel
