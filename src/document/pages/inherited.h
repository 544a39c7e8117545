// Attributes that pages and form fields inherit along their /Parent links.
#pragma once

#include <nimbrel/types.h>

#include <vector>

namespace nimbrel {

/// The value of `key` in the dictionary or in its nearest ancestor that has one; null when none has.
QabObj QDDictGetInherited(QabObj dict, QUAtom key);

/// The ancestors of a dictionary, nearest first. A loop of links ends the list.
std::vector<QabObj> ancestorsOf(QabObj dict);

}  // namespace nimbrel
