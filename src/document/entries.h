// Finding and making the entries of arrays and dictionaries.
#pragma once

#include <nimbrel/types.h>

namespace nimbrel {

/// The index of the first element that is that very object; -1 when there is none, or no array.
int32_t QDArrayFindObj(QabObj array, QabObj object);

enum class Storage { Direct, Indirect };

/// The dictionary under `key`. An empty one is put there first when the entry is anything else.
QabObj obtainDict(QabObj parent, QUAtom key, Storage storage = Storage::Direct);

}  // namespace nimbrel
