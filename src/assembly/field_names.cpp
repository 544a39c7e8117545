/*
 * Builds full field names, converts them to and from text, and finds fields by them. FieldNames
 * descends from the top-level fields part by part, indexing the kids of each parent on first need.
 * Additions and replacements update array and index together, since recorded positions must match
 * the array.
 */
#include "assembly/field_names.h"

#include <algorithm>

#include "objects/cross_copy.h"
#include "support/complete.h"
#include "support/error.h"
#include "support/limits.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

/// Fields may share a name or an array of kids, whose names are then read again for each.
void payForName(std::string_view name) {
    constexpr int64_t bytesOfEntry = 64;
    takeMemory(bytesOfEntry + std::ssize(name));
}

}  // namespace

FieldName QDFieldGetFullName(QabObj field) {
    FieldName name;
    VisitedSet visited;
    // Parts are gathered from the field upwards. A loop of parents ends the walk quietly, while a
    // chain beyond the limit fails.
    for (int level = 0; isDict(field) && visited.insert(field); field = get(field, atom::Parent)) {
        require(level++ < limit::nesting, error::ObjectTooComplex);
        const auto part = getString(field, atom::T);
        if (!part) continue;
        payForName(*part);
        name.push_back(decodePdfText(*part).unicode);
    }
    std::ranges::reverse(name);
    return name;
}

std::string fieldNameAsText(const FieldName& name) {
    std::u16string text;
    for (const std::u16string& part : name) text += (text.empty() ? u"" : u".") + part;
    return encodePdfText({text});
}

FieldName fieldNameFromText(std::string_view text) {
    // Starts with one part, so empty text gives one empty part, and "a..b" gives "a", "" and "b".
    FieldName name(1);
    for (const char16_t unit : decodePdfText(text).unicode) {
        if (unit == u'.')
            name.emplace_back();
        else
            name.back() += unit;
    }
    return name;
}

QabObj parentFieldOf(QabObj field) {
    const QabObj parent = get(field, atom::Parent);
    return isDict(parent) && !isInPageTree(parent) ? parent : nullObj;
}

QabObj terminalFieldOf(QabObj widget) {
    QabObj field = widget;
    // The level limit also ends a loop of parents, and then the widget itself is returned.
    for (int level = 0; isDict(field) && level < limit::nesting; ++level, field = get(field, atom::Parent))
        if (has(field, atom::T)) return field;
    return widget;
}

bool QDFieldKidsAreFields(QabObj field) { return isString(get(at(get(field, atom::Kids), 0), atom::T)); }

// With only "a" and its kid "b" in the form, {a, b} is a Field and {a, c} is Free at depth 1. {a}
// is a Conflict because it has kid fields, {a, b, c} because "b" has none.
FieldPlace FieldNames::QDFieldsFindByName(const FieldName& name) {
    QabObj parent = nullObj;
    for (size_t depth = 0; depth < name.size(); ++depth) {
        const Names& names = namesIn(parent);
        const auto found = names.find(name[depth]);
        if (found == names.end()) return {FieldPlace::Free, parent, depth};
        parent = found->second.field;
        const bool isLast = depth + 1 == name.size();
        if (QDFieldKidsAreFields(parent) == isLast) return {FieldPlace::Conflict, parent, depth + 1};
    }
    return {FieldPlace::Field, parent, name.size()};
}

void FieldNames::append(QabObj parent, const std::u16string& name, QabObj field) {
    Names& names = namesIn(parent);
    const QabObj kids = kidsOf(parent);
    nimbrel::append(kids, field);
    names[name] = {field, int32_t(lengthOf(kids)) - 1};
}

void FieldNames::replace(QabObj parent, const std::u16string& name, QabObj former, QabObj field) {
    Names& names = namesIn(parent);
    const auto kid = names.find(name);
    const QabObj kids = kidsOf(parent);
    // Checked before writing, in case the array has changed since it was indexed.
    require(kid != names.end() && ObjKey(at(kids, kid->second.position)) == ObjKey(former), error::BadStructure);
    QabArrayPut(kids, kid->second.position, field);
    kid->second.field = field;
}

QabObj FieldNames::kidsOf(QabObj parent) const { return isNull(parent) ? topFields_ : get(parent, atom::Kids); }

FieldNames::Names& FieldNames::namesIn(QabObj parent) {
    if (const auto known = names_.find(ObjKey(parent)); known != names_.end()) return known->second;
    // The kids are read before the entry is inserted, so an exception leaves no partial index.
    return names_
        .try_emplace(ObjKey(parent), complete([&] {
                         Names names;
                         for (int32_t position = 0; const QabObj kid : elementsOf(kidsOf(parent))) {
                             if (const auto name = getString(kid, atom::T)) {
                                 payForName(*name);
                                 // Of kids with the same name, the first is kept.
                                 names.try_emplace(decodePdfText(*name).unicode, Kid{kid, position});
                             }
                             // Unnamed kids count too, as positions are array indices: in
                             // [unnamed, "a"], "a" has 1.
                             ++position;
                         }
                         return names;
                     }))
        .first->second;
}

}  // namespace nimbrel
