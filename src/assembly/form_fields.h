// Bringing the form fields of inserted pages into the document's form.
#pragma once

#include "assembly/insertion.h"

namespace nimbrel {

/// Gives each widget of the inserted pages its place in the destination's form, beside those of the same name. Widgets
/// without a name get no copy. Raises nothing for a form that is damaged: only the widgets that meet the damage are
/// left out.
void QDDocMergeFormFields(Insertion& insertion);

/// The copy of a widget of the source that belongs to a field, or to a group of fields. Null when none has come.
QabObj copyOfField(const QDCopyTable& copies, QabObj field);

}  // namespace nimbrel
