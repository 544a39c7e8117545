// Finding the fields of a form by their full names.
#pragma once

#include <string>
#include <unordered_map>
#include <vector>

#include "objects/access.h"

namespace nimbrel {

/// The names of a field and its ancestors as text, from the top-level field down.
using FieldName = std::vector<std::u16string>;

/// Empty for a field that has no name anywhere. Fails for one that lies too deep.
FieldName QDFieldGetFullName(QabObj field);

/// With full stops between the parts.
std::string fieldNameAsText(const FieldName& name);
FieldName fieldNameFromText(std::string_view text);

/// The field that a field or widget is in. Null for a top-level one, in which some files name the page instead.
QabObj parentFieldOf(QabObj field);

/// The nearest dictionary that has a name, from the widget up.
QabObj terminalFieldOf(QabObj widget);

/// Whether the kids of a field are fields themselves, and not its widgets.
bool QDFieldKidsAreFields(QabObj field);

/// What a form has under a name.
struct FieldPlace {
    enum Kind { Free, Field, Conflict };

    Kind kind;
    /// For a free name, the deepest field whose name begins it, or null for the form itself. Else the field.
    QabObj field;
    /// How many parts of the name that field has.
    size_t depth;
};

/// The fields of a form by name. It reads the kids of a field when it first passes it.
class FieldNames {
public:
    explicit FieldNames(QabObj topFields) : topFields_(topFields) {}

    FieldPlace QDFieldsFindByName(const FieldName& name);

    /// Adds a field to the kids of another, or with null to the top-level fields.
    void append(QabObj parent, const std::u16string& name, QabObj field);

    /// Puts a field in the place of another. Fails when `parent` does not list that one under the name.
    void replace(QabObj parent, const std::u16string& name, QabObj former, QabObj field);

private:
    /// A search of the array for each field would take too long in a large form.
    struct Kid {
        QabObj field;
        int32_t position;
    };
    using Names = std::unordered_map<std::u16string, Kid>;

    QabObj kidsOf(QabObj parent) const;
    Names& namesIn(QabObj parent);

    QabObj topFields_;
    std::unordered_map<ObjKey, Names> names_;
};

}  // namespace nimbrel
