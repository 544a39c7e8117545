// The keys of form fields: what a field's type is, and which keys it shares with its widgets (ISO 32000-1, 12.7.3).
#pragma once

#include "document/entries.h"
#include "objects/cross_copy.h"

namespace nimbrel {

enum class FieldKind { Other, PushButton, CheckBox, RadioButton, ComboBox, ListBox, Text, Signature };

struct FieldType {
    FieldKind kind;
    QUAtom name;
    uint32_t flags;

    /// Whether its widgets have states with names of their own.
    bool isChoiceOfStates() const { return kind == FieldKind::CheckBox || kind == FieldKind::RadioButton; }
};

/// The type of a field or widget. Fails when neither it nor its ancestors say it.
FieldType QDFieldGetKind(QabObj field);

/// Copies a widget of another document, with all that it has from its ancestors but its name and place in the form.
void QDFieldFillFromWidget(QDCopyTable& copies, QabObj target, QabObj widget);

/// Moves what a field shares among its widgets from a field that was its own widget to `field`, its new parent.
void moveFieldKeys(QabObj widget, QabObj field, const FieldType& type);

/// Takes widgets out of the options of a button's field, of which they are still kids. The states of the others are
/// named after the places of their options, and so are the field's values.
void removeButtons(QabObj field, const LeavingObjects& leaving);

/// Where the newest widget of a field comes from.
struct Newcomer {
    QabObj source;
    /// Whether the field has its value from there too.
    bool isOfSameField;
};

/// Completes the newest kid of `field`: the keys that the field has for all its widgets go, and the states of buttons
/// are numbered as their options are. The field's own value and actions count, but it takes those that it lacks.
void joinWidget(QabObj field, QabObj widget, const FieldType& type, const Newcomer& newcomer);

}  // namespace nimbrel
