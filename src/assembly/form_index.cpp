#include "assembly/form_index.h"

namespace nimbrel {

CalculationOrder::CalculationOrder(QabObj form) : form_(form) {
    // Some forms list the widgets of a field in its place.
    for (uint32_t place = 0; const QabObj field : elementsOf(get(form, "CO"_atom)))
        places_.try_emplace(ObjKey(terminalFieldOf(field)), place++);
}

std::optional<uint32_t> CalculationOrder::find(QabObj field) const {
    const auto found = places_.find(ObjKey(field));
    return found == places_.end() ? std::nullopt : std::optional(found->second);
}

void CalculationOrder::append(QabObj field) {
    if (!isArray(get(form_, "CO"_atom))) QabDictPut(form_, "CO"_atom, makeArray(QabObjGetDoc(form_)));
    const QabObj order = get(form_, "CO"_atom);
    if (places_.try_emplace(ObjKey(field), uint32_t(lengthOf(order))).second) nimbrel::append(order, field);
}

void CalculationOrder::replace(QabObj former, QabObj field) {
    auto place = places_.extract(ObjKey(former));
    if (!place) return;
    QabArrayPut(get(form_, "CO"_atom), int32_t(place.mapped()), field);
    place.key() = ObjKey(field);
    places_.insert(std::move(place));
}

FormIndex& formIndexOf(QDDoc doc) {
    auto& remembered = rememberedBy<FormIndex>(doc);
    remembered.open();
    FormIndex& index = remembered.obtain([&] { return FormIndex(get(catalogOf(doc), atom::AcroForm)); });
    remembered.keep();
    return index;
}

}  // namespace nimbrel
