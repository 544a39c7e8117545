#include "assembly/form_fields.h"

#include <algorithm>
#include <map>

#include "assembly/field_values.h"
#include "assembly/form_fonts.h"
#include "assembly/form_index.h"
#include "document/entries.h"
#include "document/pages/inherited.h"
#include "support/call_bounds.h"
#include "support/error.h"
#include "support/format.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

class FormMerger {
public:
    FormMerger(Insertion& insertion, const FormFonts& fonts, FormIndex& index, FormIndex& source)
        : insertion_(insertion),
          fonts_(fonts),
          objects_(insertion.destination->objects),
          names_(index.names),
          order_(index.calculated),
          source_(source) {}

    void place(InsertedWidget& widget, bool isRepeated) {
        // Several pages may list one widget.
        if (const QabObj placed = insertion_.copies.find(widget.source); isDict(placed) && !isRepeated) {
            widget.copy = placed;
            return;
        }
        FieldName name = QDFieldGetFullName(widget.source);
        const std::optional<FieldPlace> place = placeFor(widget.source, name);
        if (!place) return;

        const QabObj copy = makeIndirectDict(objects_);
        if (!isRepeated) insertion_.copies.set(widget.source, copy);
        const QUErrorCode failure = attempt([&] {
            QDFieldFillFromWidget(insertion_.copies, copy, widget.source);
            fonts_.rename(copy);
            if (place->kind == FieldPlace::Free)
                QDFieldCreateUnder(*place, name, copy, widget.source);
            else
                QDFieldAddWidget(place->field, name.back(), copy, widget.source, isRepeated);
        });
        if (failure == 0) {
            widget.copy = copy;
            if (const auto place = source_.calculated.find(terminalFieldOf(widget.source)))
                calculated_.emplace_back(*place, copy);
            return;
        }
        if (!isRepeated) insertion_.copies.set(widget.source, nullObj);
        QabObjDestroy(copy);
    }

    /// Adds the new fields to the order of calculation, as the source has them.
    void mergeCalculationOrder() {
        std::ranges::stable_sort(calculated_, {}, &std::pair<uint32_t, QabObj>::first);
        for (const auto& [place, widget] : calculated_) order_.append(terminalFieldOf(widget));
    }

private:
    /// Where a widget of that name goes. Nothing for one that is left behind. The name changes if the destination has a
    /// field of another kind under it, a group of fields, or a field where the name has a group: only one of them could
    /// keep its value.
    std::optional<FieldPlace> placeFor(QabObj widget, FieldName& name) {
        if (name.empty()) return std::nullopt;
        const FieldKind kind = QDFieldGetKind(widget).kind;
        const bool isSigned = kind == FieldKind::Signature && !isNull(QDDictGetInherited(widget, atom::V));
        if (isSigned && !insertion_.has(QDInsertSignedFields)) return std::nullopt;

        const FieldPlace place = names_.QDFieldsFindByName(name);
        return canTake(place, kind) ? place : rename(name, place.depth, kind);
    }

    /// A signature never joins another.
    static bool canTake(const FieldPlace& place, FieldKind kind) {
        if (place.kind != FieldPlace::Field) return place.kind == FieldPlace::Free;
        return kind != FieldKind::Signature && kind != FieldKind::Other &&
               kind == valueOr(FieldKind::Other, [&] { return QDFieldGetKind(place.field).kind; });
    }

    /// Puts the first number behind the taken part of a name, its `depth`th, that leads to a place for the field. Other
    /// widgets of the same field and the rest of its group find that place too, so it must not be one that another
    /// field or group of the source will take.
    FieldPlace rename(FieldName& name, size_t depth, FieldKind kind) {
        std::u16string& part = name[depth - 1];
        const std::u16string taken = part;
        const FieldName takenName(name.begin(), name.begin() + ptrdiff_t(depth));
        for (int& number = numbersGiven_.try_emplace({takenName, kind}, 1).first->second;; ++number) {
            part = taken;
            for (const char digit : formatted("_%04d", number)) part += char16_t(digit);
            const FieldPlace place = names_.QDFieldsFindByName(name), inSource = source_.names.QDFieldsFindByName(name);
            if (canTake(place, kind) && inSource.kind == FieldPlace::Free && inSource.depth < depth) return place;
        }
    }

    void QDFieldCreateUnder(const FieldPlace& place, const FieldName& name, QabObj field, QabObj source) {
        QabObj parent = place.field;
        for (size_t depth = place.depth; depth < name.size(); ++depth) {
            const bool isLast = depth + 1 == name.size();
            const QabObj node = isLast ? field : makeIndirectDict(objects_);
            if (!isLast) QabDictPut(node, atom::Kids, makeArray(objects_));
            QabDictPut(node, atom::T, makeString(objects_, encodePdfText({.unicode = name[depth]})));
            if (!isNull(parent)) QabDictPut(node, atom::Parent, parent);
            names_.append(parent, name[depth], node);
            parent = node;
        }
        sources_[ObjKey(field)] = ObjKey(terminalFieldOf(source));
    }

    /// Makes the new widget one of those of a field that exists.
    void QDFieldAddWidget(QabObj field, const std::u16string& name, QabObj widget, QabObj source, bool isRepeated) {
        const FieldType type = QDFieldGetKind(field);
        const bool isMerged = lengthOf(get(field, atom::Kids)) == 0;
        const QabObj shared = isMerged ? splitOffWidget(field, name, type) : field;
        const QabObj kids = get(shared, atom::Kids);
        append(kids, widget);
        ScopeExit withdraw([&] { QabArrayRemoveNth(kids, int32_t(lengthOf(kids)) - 1); });
        const auto known = sources_.find(ObjKey(shared));
        const bool isOfSameField = known != sources_.end() && known->second == ObjKey(terminalFieldOf(source));
        joinWidget(shared, widget, type, {source, isOfSameField && !isRepeated});
        withdraw.dismiss();
    }

    /// Puts a new field in the place of one that is its own widget, which becomes the new one's first kid.
    QabObj splitOffWidget(QabObj widget, const std::u16string& name, const FieldType& type) {
        const QabObj parent = parentFieldOf(widget);
        const QabObj field = makeIndirectDict(objects_, {{atom::Parent, parent}, {atom::Kids, makeArray(objects_)}});
        names_.replace(parent, name, widget, field);
        order_.replace(widget, field);
        moveFieldKeys(widget, field, type);
        QabDictPut(widget, atom::Parent, field);
        append(get(field, atom::Kids), widget);
        if (const auto source = sources_.find(ObjKey(widget)); source != sources_.end())
            sources_[ObjKey(field)] = source->second;
        return field;
    }

    Insertion& insertion_;
    const FormFonts& fonts_;
    QabDoc objects_;
    FieldNames& names_;
    CalculationOrder& order_;
    FormIndex& source_;
    /// The new widgets of calculated fields, with the places that those have in the source.
    std::vector<std::pair<uint32_t, QabObj>> calculated_;
    /// The fields of the source that this insertion has made fields from.
    std::unordered_map<ObjKey, ObjKey> sources_;
    /// The last number that was put behind each name that is taken, for each kind of field.
    std::map<std::pair<FieldName, FieldKind>, int> numbersGiven_;
};

}  // namespace

QabObj copyOfField(const QDCopyTable& copies, QabObj field) {
    VisitedSet visited;
    for (std::vector<QabObj> pending = {field}; !pending.empty();) {
        checkTime();
        const QabObj next = pending.back();
        pending.pop_back();
        if (!isDict(next) || !visited.insert(next)) continue;
        if (const QabObj copy = copies.find(next); isDict(copy)) return copy;
        const std::vector<QabObj> kids = elementsOf(get(next, atom::Kids));
        pending.insert(pending.end(), kids.rbegin(), kids.rend());
    }
    return nullObj;
}

void QDDocMergeFormFields(Insertion& insertion) {
    const auto hasWidgets = [](const InsertedPage& page) { return !page.widgets.empty(); };
    if (std::ranges::none_of(insertion.pages, hasWidgets)) return;

    const QabObj sourceForm = get(catalogOf(insertion.source), atom::AcroForm);
    attempt([&] {
        const QabObj form = obtainDict(catalogOf(insertion.destination), atom::AcroForm, Storage::Indirect);
        if (!isArray(get(form, atom::Fields)))
            QabDictPut(form, atom::Fields, makeArray(insertion.destination->objects));
        const FormFonts fonts(insertion, form, sourceForm);
        if (!isString(get(form, atom::DA))) {
            QabDictPut(form, atom::DA, QDObjDeepCopy(insertion.copies, get(sourceForm, atom::DA)));
            fonts.rename(form);
        }
        FormIndex& index = rememberedBy<FormIndex>(insertion.destination).obtain([&] { return FormIndex(form); });
        const std::lock_guard sourceLock(lockOf(insertion.source->objects));
        FormMerger merger(insertion, fonts, index, formIndexOf(insertion.source));
        for (InsertedPage& page : insertion.pages) {
            for (InsertedWidget& widget : page.widgets) {
                if (!hasTimeLeft()) return;
                attempt([&] { merger.place(widget, page.isRepeated); });
            }
        }
        merger.mergeCalculationOrder();
        if (QabObjIsTrueValue(get(sourceForm, "NeedAppearances"_atom)))
            QabDictPut(form, "NeedAppearances"_atom, makeBool(true));
    });
}

}  // namespace nimbrel
