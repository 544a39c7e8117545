// The class maps and role maps of merged structure trees.
#pragma once

#include <unordered_map>

#include "assembly/insertion.h"

namespace nimbrel {

/// The new names of the source's classes whose names the destination uses for something else.
class ClassNames {
public:
    void add(QUAtom name, QUAtom newName) { newNames_[name] = newName; }

    /// A copy of an element's classes, which are a name or an array of names and revision numbers.
    QabObj rename(QabDoc doc, QabObj classes) const;

private:
    std::unordered_map<QUAtom, QUAtom> newNames_;
};

/// Adds the source's classes to the destination's.
ClassNames mergeClassMap(Insertion& insertion, QabObj sourceRoot, QabObj root);

/// Adds the source's roles to the destination's, whose own mappings stay.
void mergeRoleMap(Insertion& insertion, QabObj sourceRoot, QabObj root);

}  // namespace nimbrel
