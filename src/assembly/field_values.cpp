#include "assembly/field_values.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <unordered_map>

#include "assembly/field_names.h"
#include "document/entries.h"
#include "document/pages/inherited.h"
#include "objects/copy.h"
#include "support/call_bounds.h"
#include "support/error.h"
#include "support/limits.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

constexpr uint32_t isPushButton = 0x10000, isRadioButton = 0x8000, isCombo = 0x20000, inUnison = 0x2000000;

constexpr QUAtom inheritableKeys[] = {atom::FT, atom::Ff, atom::V, atom::DV, atom::DA, atom::Q, atom::MaxLen};
constexpr QUAtom valueKeys[] = {atom::V, atom::DV};

/// The value in the field or its ancestors, or else in its first kid, that one's first kid, and so on.
QabObj QDFieldGetInheritedValue(QabObj field, QUAtom key) {
    if (const QabObj value = QDDictGetInherited(field, key); !isNull(value)) return value;
    QabObj kid = field;
    for (int level = 0; isDict(kid) && level < limit::nesting; ++level, kid = at(get(kid, atom::Kids), 0))
        if (has(kid, key)) return get(kid, key);
    return nullObj;
}

FieldKind kindOfType(QUAtom type, uint32_t flags) {
    switch (type) {
        case atom::Btn:
            if (flags & isPushButton) return FieldKind::PushButton;
            return flags & isRadioButton ? FieldKind::RadioButton : FieldKind::CheckBox;
        case atom::Tx: return FieldKind::Text;
        case atom::Ch: return flags & isCombo ? FieldKind::ComboBox : FieldKind::ListBox;
        case atom::Sig: return FieldKind::Signature;
        default: return FieldKind::Other;
    }
}

// The states of check boxes and radio buttons

/// Whether turning one widget on turns off the others, even those with the same option.
bool isOneOfMany(const FieldType& type) { return type.kind == FieldKind::RadioButton && !(type.flags & inUnison); }

QUAtom QDWidgetGetOnState(QabObj widget) {
    for (const DictPair& state : pairsOf(get(get(widget, atom::AP), atom::N)))
        if (state.key != atom::Off) return state.key;
    return QUAtomNull;
}

/// Widgets may share their appearances, so this one gets dictionaries of its own.
void QDWidgetSetOnStateName(QabObj widget, QUAtom name) {
    const QabDoc objects = QabObjGetDocOrNull(widget);
    const QabObj appearances = makeDict(objects);
    for (const auto& [key, value] : pairsOf(get(widget, atom::AP))) {
        QabObj states = value;
        if (isDict(value)) {
            const std::vector<DictPair> oldStates = pairsOf(value);
            constexpr int64_t bytesOfState = 64;
            takeMemory(std::ssize(oldStates) * bytesOfState);
            states = makeDict(objects);
            bool isRenamed = false;
            for (const DictPair& state : oldStates) {
                const bool isOn = state.key != atom::Off && !std::exchange(isRenamed, true);
                QabDictPut(states, isOn ? name : state.key, state.value);
            }
        }
        QabDictPut(appearances, key, states);
    }
    QabDictPut(widget, atom::AP, appearances);
    if (const auto shown = getName(widget, atom::AS); shown && shown != atom::Off)
        QabDictPut(widget, atom::AS, makeName(name));
}

/// Where the field lists its options, state "1" stands for the second of them.
std::optional<int32_t> optionNumberOf(QUAtom state) {
    const std::string_view name = atomName(state);
    int32_t number = -1;
    const auto [end, problem] = std::from_chars(name.data(), name.data() + name.size(), number);
    const bool isNumber = problem == std::errc() && end == name.data() + name.size();
    return isNumber ? std::optional(number) : std::nullopt;
}

/// The option of a widget that is kid `index` of so many. A field has one for each; other files count by the states,
/// and some fields do not list their widgets, whose index is then -1.
std::optional<std::string_view> optionOf(QabObj options, QabObj widget, int32_t index, size_t kidCount) {
    const bool haveOneEach = index >= 0 && lengthOf(options) == kidCount;
    return asString(at(options, haveOneEach ? index : optionNumberOf(QDWidgetGetOnState(widget)).value_or(index)));
}

/// Names the state of a widget after its option.
void nameStateByOption(QabObj target, QabObj widget, QabObj options) {
    const QUAtom state = QDWidgetGetOnState(widget);
    const QabObj siblings = get(parentFieldOf(widget), atom::Kids);
    const auto option = optionOf(options, widget, QDArrayFindObj(siblings, widget), lengthOf(siblings));
    if (state == QUAtomNull || !option || option->empty()) return;

    const QabDoc objects = QabObjGetDocOrNull(target);
    const bool isUnicode = QUIsUnicodeBOM(*option);
    if (isUnicode) QabDictPut(target, atom::Opt, makeArray(objects, {makeString(objects, *option)}));
    QDWidgetSetOnStateName(target, isUnicode ? atomOf("0") : atomOf(*option));
}

std::string QDWidgetGetExportValue(QabObj widget) {
    if (const auto own = asString(at(get(widget, atom::Opt), 0))) return std::string(*own);
    return std::string(atomName(QDWidgetGetOnState(widget)));
}

size_t QDOptFindString(QabObj options, std::string_view text) {
    for (size_t index = 0, count = lengthOf(options); index < count; ++index) {
        checkTime();
        if (asString(at(options, index)) == text) return index;
    }
    return 0;
}

bool selects(QabObj field, QUAtom key, QUAtom state) {
    return state != QUAtomNull && isName(QDDictGetInherited(field, key), state);
}

bool isOn(QabObj widget) { return getName(widget, atom::AS).value_or(atom::Off) != atom::Off; }

/// The first of so many kids that has the state which the field names under `key`.
std::optional<size_t> kidSelectedBy(QabObj field, QUAtom key, size_t kidCount) {
    const auto state = asName(QDDictGetInherited(field, key));
    const QabObj kids = get(field, atom::Kids);
    for (size_t kid = 0; kid < kidCount && state && state != atom::Off; ++kid) {
        checkTime();
        if (QDWidgetGetOnState(at(kids, kid)) == state) return kid;
    }
    return std::nullopt;
}

/// The kid before number `kid` that has the same state. For check boxes and buttons in unison that is any with the same
/// option, and for other radio buttons one that is on together with it.
std::optional<size_t> kidInUnison(QabObj field, size_t kid, const FieldType& type) {
    const QabObj kids = get(field, atom::Kids), options = get(field, atom::Opt);
    const std::string_view option = asString(at(options, kid)).value_or("");
    if (!isOneOfMany(type)) {
        const size_t first = QDOptFindString(options, option);
        return first < kid ? std::optional(first) : std::nullopt;
    }
    const auto chosen = isOn(at(kids, kid)) ? kidSelectedBy(field, atom::V, kid) : std::nullopt;
    return chosen && isOn(at(kids, *chosen)) && asString(at(options, *chosen)) == option ? chosen : std::nullopt;
}

/// States are numbered as their options are. Where widgets have been deleted, the numbers have gaps.
QUAtom stateFor(QabObj field, size_t kid, const FieldType& type) {
    const QabObj kids = get(field, atom::Kids);
    if (const auto other = kidInUnison(field, kid, type)) return QDWidgetGetOnState(at(kids, *other));
    const int32_t last = kid == 0 ? -1 : optionNumberOf(QDWidgetGetOnState(at(kids, kid - 1))).value_or(-1);
    return atomOf(std::to_string(std::max(int64_t(kid), int64_t(last) + 1)));
}

/// Lists the export values of the field's widgets as its options, and names their states by number.
void QDFieldBuildOpt(QabObj field, const FieldType& type) {
    const QabDoc objects = QabObjGetDocOrNull(field);
    if (!isArray(get(field, atom::Opt))) QabDictPut(field, atom::Opt, makeArray(objects));
    const QabObj options = get(field, atom::Opt);
    const QabObj kids = get(field, atom::Kids);
    const std::array oldValues{getName(field, atom::V), getName(field, atom::DV)};

    // Widgets join one by one, so it is mostly the newest alone that has no option yet.
    for (size_t i = lengthOf(options), kidCount = lengthOf(kids); i < kidCount; ++i) {
        const QabObj kid = at(kids, i);
        const std::string exported = QDWidgetGetExportValue(kid);
        constexpr int64_t bytesOfOption = 64;
        takeMemory(bytesOfOption + std::ssize(exported));
        append(options, makeString(objects, exported));
        QabDictRemove(kid, atom::Opt);
        const QUAtom oldState = QDWidgetGetOnState(kid);
        if (oldState == QUAtomNull) continue;
        const QUAtom state = stateFor(field, i, type);
        QDWidgetSetOnStateName(kid, state);
        for (size_t value = 0; value < std::size(valueKeys) && i + 1 < kidCount; ++value)
            if (oldValues[value] == oldState) QabDictPut(field, valueKeys[value], makeName(state));
    }
}

// What a field has and its newest widget may bring

bool isEmptyValue(QabObj value) {
    return isNull(value) || isName(value, atom::Off) || asString(value) == "" ||
           (isArray(value) && lengthOf(value) == 0);
}

/// Another widget brings the value if it is the selected one.
void keepOwnSelection(QabObj target, QabObj widget) {
    const QUAtom state = QDWidgetGetOnState(widget);
    for (const QUAtom key : valueKeys)
        if (state != QUAtomNull && getName(target, key).value_or(atom::Off) != atom::Off)
            QabDictPut(target, key, selects(widget, key, state) ? makeName(QDWidgetGetOnState(target)) : nullObj);
}

/// The state of a button is a name that the field may have changed, so only its source can tell what it has selected.
void joinState(QabObj field, QabObj widget, const Newcomer& newcomer) {
    const QUAtom state = QDWidgetGetOnState(widget);
    if (state == QUAtomNull) return;
    const size_t othersCount = lengthOf(get(field, atom::Kids)) - 1;
    for (const QUAtom key : valueKeys)
        if (selects(newcomer.source, key, QDWidgetGetOnState(newcomer.source)) &&
            (newcomer.isOfSameField || !kidSelectedBy(field, key, othersCount)))
            QabDictPut(field, key, makeName(state));
    if (!newcomer.isOfSameField)
        QabDictPut(widget, atom::AS, makeName(selects(field, atom::V, state) ? state : atom::Off));
}

void moveKey(QabObj from, QabObj to, QUAtom key) {
    const QabObj value = get(from, key);
    if (isNull(value)) return;
    QabDictRemove(from, key);
    QabDictPut(to, key, value);
}

void joinValue(QabObj field, QabObj widget) {
    if (!isEmptyValue(QDDictGetInherited(field, atom::V)) || isEmptyValue(get(widget, atom::V))) return;
    // A choice field may also name its value by the numbers of its options, of which the other field may have others.
    QabDictRemove(field, atom::I);
    for (const QUAtom key : {atom::V, atom::RV}) moveKey(widget, field, key);
}

/// Whether an action is for an event of the field's value: a keystroke, formatting, validation or calculation. All
/// others are for events of one widget (ISO 32000-1, 12.6.3).
bool isFieldAction(const DictPair& action) {
    return action.key == atom::K || action.key == atom::F || action.key == atom::V || action.key == atom::C;
}

void payForActions(const std::vector<DictPair>& actions) { takeMemory(int64_t(actions.size() * sizeof(DictPair))); }

/// Copies the actions of a widget and of its field, which may both have some.
QabObj copyActions(QDCopyTable& copies, QabDoc objects, QabObj widget) {
    const QabObj copy = makeDict(objects);
    for (const QabObj holder : {widget, parentFieldOf(widget)}) {
        const std::vector<DictPair> actions = pairsOf(get(holder, atom::AA));
        payForActions(actions);
        for (const auto& [key, action] : actions)
            if (!has(copy, key)) QabDictPut(copy, key, QDObjDeepCopy(copies, action));
    }
    return copy;
}

/// Moves the field's actions from a widget to its field, which keeps those that it has.
void moveFieldActions(QabObj widget, QabObj field) {
    const std::vector<DictPair> actions = pairsOf(get(widget, atom::AA)), fieldActions = pairsOf(get(field, atom::AA));
    if (std::ranges::none_of(actions, isFieldAction)) return;
    payForActions(actions);
    payForActions(fieldActions);
    // Others may share either dictionary, so both are made anew.
    const QabDoc objects = QabObjGetDoc(field);
    const QabObj ofField = makeDict(objects), ofWidget = makeDict(objects);
    const auto put = [&](QabObj target, const DictPair& action) {
        if (!has(target, action.key)) QabDictPut(target, action.key, QabObjCopyDirect(objects, action.value));
    };
    for (const DictPair& action : fieldActions) put(ofField, action);
    for (const DictPair& action : actions) put(isFieldAction(action) ? ofField : ofWidget, action);
    QabDictPut(field, atom::AA, ofField);
    QabDictPut(widget, atom::AA, pairsOf(ofWidget).empty() ? nullObj : ofWidget);
}

// The keys of a field and its widgets

/// The keys that a field has for all its widgets, beside its type and flags.
std::vector<QUAtom> sharedKeys(FieldKind kind) {
    switch (kind) {
        case FieldKind::PushButton: return {atom::T, atom::DA};
        case FieldKind::CheckBox:
        case FieldKind::RadioButton: return {atom::T, atom::DA, atom::DV, atom::V};
        case FieldKind::ComboBox:
        case FieldKind::ListBox: return {atom::T, atom::DA, atom::I, atom::DV, atom::V, atom::Opt};
        case FieldKind::Text:
            return {atom::T, atom::DA, atom::DV, atom::V, atom::MaxLen, atom::RV, atom::Q, "DataPrep"_atom};
        default: return {};
    }
}

/// The keys that a further widget loses to its field.
std::vector<QUAtom> surplusKeys(FieldKind kind) {
    switch (kind) {
        case FieldKind::PushButton: return {atom::T, atom::FT, atom::Ff};
        case FieldKind::CheckBox:
        case FieldKind::RadioButton: return {atom::T, atom::FT, atom::DV, atom::V, atom::Opt};
        case FieldKind::ComboBox:
        case FieldKind::ListBox: return {atom::T, atom::FT, atom::Ff, atom::I, atom::DV, atom::V, atom::Opt};
        case FieldKind::Text: return {atom::T, atom::FT, atom::Ff, atom::DV, atom::V, atom::MaxLen, atom::RV};
        default: return {};
    }
}

/// The font and the alignment of its text are a widget's own, where the field says otherwise.
void joinLook(QabObj field, QabObj widget) {
    if (getString(widget, atom::DA) == asString(QDDictGetInherited(field, atom::DA))) QabDictRemove(widget, atom::DA);
    const int32_t alignment = getInt(widget, atom::Q).value_or(0);
    const bool isShared = alignment == asInt(QDDictGetInherited(field, atom::Q)).value_or(0);
    QabDictPut(widget, atom::Q, isShared ? nullObj : makeInt(alignment));
}

bool sharesFlags(FieldKind kind) { return kind != FieldKind::CheckBox; }

}  // namespace

FieldType QDFieldGetKind(QabObj field) {
    const auto type = asName(QDFieldGetInheritedValue(field, atom::FT));
    require(type.has_value(), error::ExpectedName);
    const QabObj value = QDFieldGetInheritedValue(field, atom::Ff);
    const uint32_t flags = isInteger(value) ? uint32_t(asInt(value).value_or(0)) : 0;
    return {kindOfType(*type, flags), *type, flags};
}

void QDFieldFillFromWidget(QDCopyTable& copies, QabObj target, QabObj widget) {
    const FieldType type = QDFieldGetKind(widget);
    for (const auto& [key, value] : pairsOf(widget))
        if (key != atom::Parent && key != atom::T && key != atom::AA)
            QabDictPut(target, key, QDObjDeepCopy(copies, value));

    const QabObj parent = parentFieldOf(widget);
    if (has(widget, atom::AA) || has(parent, atom::AA))
        QabDictPut(target, atom::AA, copyActions(copies, QabObjGetDoc(target), widget));
    const QabObj options = type.isChoiceOfStates() ? QDDictGetInherited(parent, atom::Opt) : nullObj;
    const auto complete = [&](QUAtom key, QabObj value) {
        if (!has(target, key)) QabDictPut(target, key, QDObjDeepCopy(copies, value));
    };
    for (const auto& [key, value] : pairsOf(parent))
        if (key != atom::Kids && key != atom::Parent && key != atom::T && key != atom::AA &&
            !(key == atom::Opt && type.isChoiceOfStates()))
            complete(key, value);
    for (const QUAtom key : inheritableKeys) complete(key, QDDictGetInherited(parent, key));
    const QabObj form = get(QabDocGetRoot(QabObjGetDoc(widget)), atom::AcroForm);
    for (const QUAtom key : {atom::DA, atom::Q}) complete(key, get(form, key));
    if (lengthOf(options) > 0) nameStateByOption(target, widget, options);
    if (type.isChoiceOfStates()) keepOwnSelection(target, widget);
}

void moveFieldKeys(QabObj widget, QabObj field, const FieldType& type) {
    for (const QUAtom key : sharedKeys(type.kind)) moveKey(widget, field, key);
    moveFieldActions(widget, field);
    QabDictPut(field, atom::FT, makeName(type.name));
    QabDictRemove(widget, atom::FT);
    if (!sharesFlags(type.kind)) return;
    if (type.flags != 0) QabDictPut(field, atom::Ff, makeInt(int32_t(type.flags)));
    QabDictRemove(widget, atom::Ff);
}

void removeButtons(QabObj field, const LeavingObjects& leaving) {
    const QabDoc objects = QabObjGetDoc(field);
    const QabObj kids = get(field, atom::Kids), options = get(field, atom::Opt);
    const QabObj optionsLeft = isArray(options) ? makeArray(objects) : nullObj;
    std::unordered_map<QUAtom, QUAtom> newStates;
    std::vector<QUAtom> lostStates;
    for (int32_t index = 0, count = int32_t(lengthOf(kids)); index < count; ++index) {
        const QabObj kid = at(kids, index);
        const QUAtom state = QDWidgetGetOnState(kid);
        if (leaving.contains(kid)) {
            lostStates.push_back(state);
            continue;
        }
        QUAtom newState = state;
        if (isArray(options)) {
            if (optionNumberOf(state)) newState = atomOf(std::to_string(lengthOf(optionsLeft)));
            append(optionsLeft, makeString(objects, optionOf(options, kid, index, count).value_or("")));
        }
        // Widgets that go on and off together have one state.
        newState = newStates.try_emplace(state, newState).first->second;
        if (newState != state) QDWidgetSetOnStateName(kid, newState);
    }
    if (isArray(options)) QabDictPut(field, atom::Opt, optionsLeft);
    for (const QUAtom state : lostStates) newStates.try_emplace(state, atom::Off);
    for (const QUAtom key : valueKeys) {
        const auto state = getName(field, key);
        if (!state) continue;
        if (const auto newState = newStates.find(*state); newState != newStates.end())
            QabDictPut(field, key, makeName(newState->second));
    }
}

void joinWidget(QabObj field, QabObj widget, const FieldType& type, const Newcomer& newcomer) {
    if (type.isChoiceOfStates()) {
        const bool haveOptions = lengthOf(get(field, atom::Opt)) > 0 || lengthOf(get(widget, atom::Opt)) > 0;
        if (haveOptions || isOneOfMany(type)) QDFieldBuildOpt(field, type);
        joinState(field, widget, newcomer);
    } else {
        joinValue(field, widget);
    }
    moveFieldActions(widget, field);
    for (const QUAtom key : surplusKeys(type.kind)) QabDictRemove(widget, key);
    joinLook(field, widget);
    if (type.kind == FieldKind::Text && getInt(widget, "DataPrep"_atom) == getInt(field, "DataPrep"_atom))
        QabDictRemove(widget, "DataPrep"_atom);
    QabDictPut(widget, atom::Parent, field);
}

}  // namespace nimbrel
