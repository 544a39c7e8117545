// Finding, reading and making the entries of arrays and dictionaries.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "objects/access.h"

namespace nimbrel {

/// The index of the first element that is that very object; -1 when there is none, or no array.
int32_t QDArrayFindObj(QabObj array, QabObj object);

/// Takes out the elements for whose index `keep` is false.
void keepElements(QabObj array, const std::vector<bool>& keep);

/// Objects that leave the arrays which list them.
class LeavingObjects {
public:
    explicit LeavingObjects(std::span<const QabObj> objects);

    bool contains(QabObj object) const { return set_.contains(object); }
    void takeOutOf(QabObj array) const;

private:
    std::span<const QabObj> objects_;
    VisitedSet set_;
};

enum class Storage { Direct, Indirect };

/// The dictionary under `key`. An empty one is put there first when the entry is anything else.
QabObj obtainDict(QabObj parent, QUAtom key, Storage storage = Storage::Direct);

/// Puts a string of a host's bytes under `key`.
void putString(QabObj dict, QUAtom key, const char* bytes, int32_t length);

/// The string under `key`; empty when there is no such entry. Unlike getString, it fails for a value of another kind.
std::string_view stringEntry(QabObj dict, QUAtom key);

/// The integer under `key`; 0 when there is no such entry. Unlike getInt, it fails for a value of another kind.
int32_t integerEntry(QabObj dict, QUAtom key);

}  // namespace nimbrel
