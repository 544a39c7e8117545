// Finding, reading and making the entries of arrays and dictionaries.
#pragma once

#include <nimbrel/types.h>

#include <string_view>
#include <vector>

namespace nimbrel {

/// The index of the first element that is that very object; -1 when there is none, or no array.
int32_t QDArrayFindObj(QabObj array, QabObj object);

/// Takes out the elements for whose index `keep` is false. Taken out one by one, each would move all behind it.
void keepElements(QabObj array, const std::vector<bool>& keep);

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
