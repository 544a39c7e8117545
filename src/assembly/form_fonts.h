// Bringing the fonts of another document's form fields along.
#pragma once

#include <string>
#include <unordered_map>

#include "assembly/insertion.h"

namespace nimbrel {

class FormFonts {
public:
    /// Adds the fonts of the source's form to `form`. Where that calls another font by the same name, the new one gets
    /// a number behind its own.
    FormFonts(Insertion& insertion, QabObj form, QabObj sourceForm);

    /// Has a field, a widget or the form, which has its DA from the source, call the fonts by their names here.
    void rename(QabObj holder) const;

private:
    /// What stands behind the names of fonts that have a new one.
    std::unordered_map<QUAtom, std::string> suffixes_;
};

}  // namespace nimbrel
