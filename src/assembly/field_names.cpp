#include "assembly/field_names.h"

#include <algorithm>

#include "support/error.h"
#include "support/limits.h"
#include "support/text/pdf_text.h"

namespace nimbrel {

FieldName QDFieldGetFullName(QabObj field) {
    FieldName name;
    VisitedSet visited;
    for (int level = 0; isDict(field) && visited.insert(field); field = get(field, atom::Parent)) {
        require(level++ < limit::nesting, error::ObjectTooComplex);
        if (const auto part = getString(field, atom::T)) name.push_back(decodePdfText(*part).unicode);
    }
    std::ranges::reverse(name);
    return name;
}

bool QDFieldKidsAreFields(QabObj field) { return isString(get(at(get(field, atom::Kids), 0), atom::T)); }

FieldPlace FieldNames::QDFieldsFindByName(const FieldName& name) {
    QabObj parent = nullObj;
    for (size_t depth = 0; depth < name.size(); ++depth) {
        const Names& names = namesIn(parent);
        const auto found = names.find(name[depth]);
        if (found == names.end()) return {FieldPlace::Free, parent, depth};
        parent = found->second;
        const bool isLast = depth + 1 == name.size();
        if (QDFieldKidsAreFields(parent) == isLast) return {FieldPlace::Conflict, parent, depth + 1};
    }
    return {FieldPlace::Field, parent, name.size()};
}

QabObj FieldNames::kidsOf(QabObj parent) const { return isNull(parent) ? topFields_ : get(parent, atom::Kids); }

FieldNames::Names& FieldNames::namesIn(QabObj parent) {
    const auto [entry, isNew] = names_.try_emplace(ObjKey(parent));
    if (isNew)
        for (const QabObj kid : elementsOf(kidsOf(parent)))
            if (const auto name = getString(kid, atom::T)) entry->second.try_emplace(decodePdfText(*name).unicode, kid);
    return entry->second;
}

}  // namespace nimbrel
