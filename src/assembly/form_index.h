// The fields of a form by name, and the order in which they are calculated.
#pragma once

#include "assembly/field_names.h"
#include "assembly/remembered.h"

namespace nimbrel {

/// The places that fields have in a form's CO.
class CalculationOrder {
public:
    explicit CalculationOrder(QabObj form);

    std::optional<uint32_t> find(QabObj field) const;

    /// Does nothing for a field that is listed.
    void append(QabObj field);

    /// Puts a field in the place of another, if that is listed.
    void replace(QabObj former, QabObj field);

private:
    QabObj form_;
    std::unordered_map<ObjKey, uint32_t> places_;
};

/// An insertion keeps the index of its destination for the next one.
struct FormIndex {
    explicit FormIndex(QabObj form) : names(get(form, atom::Fields)), calculated(form) {}

    FieldNames names;
    CalculationOrder calculated;
};

/// The index of a document that nobody is changing. Threads may insert its pages into others, and the index grows as it
/// is asked: hold the lock of the document's objects meanwhile.
FormIndex& formIndexOf(QDDoc doc);

}  // namespace nimbrel
