#include "assembly/merge_classes.h"

#include "document/entries.h"

namespace nimbrel {
namespace {

/// Whether two values say the same, each in its own document. Answers false for what is too large to tell at once.
class ValueComparison {
public:
    bool areEqual(QabObj first, QabObj second) {
        if (left_ == 0 || kindOf(first) != kindOf(second)) return false;
        --left_;
        switch (kindOf(first)) {
            case QabStream: return false;
            case QabString: return asString(first) == asString(second);
            case QabArray: return haveEqualElements(elementsOf(first), elementsOf(second));
            case QabDict: return haveEqualMembers(first, second);
            case QabInteger:
            case QabReal: return asNumber(first) == asNumber(second);
            default: return asName(first) == asName(second) && asBool(first) == asBool(second);
        }
    }

private:
    bool haveEqualElements(const std::vector<QabObj>& first, const std::vector<QabObj>& second) {
        return std::ranges::equal(first, second, [this](QabObj a, QabObj b) { return areEqual(a, b); });
    }

    bool haveEqualMembers(QabObj first, QabObj second) {
        const std::vector<DictPair> members = pairsOf(first);
        return members.size() == pairsOf(second).size() && std::ranges::all_of(members, [&](const DictPair& member) {
                   return areEqual(member.value, get(second, member.key));
               });
    }

    int left_ = 1000;
};

/// The name under which a map has the class, or the first that is free for it: "Quote", "Quote+1", "Quote+2"...
QUAtom nameFor(QabObj map, const DictPair& entry) {
    QUAtom name = entry.key;
    for (int number = 1; has(map, name) && !ValueComparison().areEqual(entry.value, get(map, name)); ++number)
        name = atomOf(std::string(atomName(entry.key)) + "+" + std::to_string(number));
    return name;
}

/// One entry that cannot be copied does not keep the others from it.
template <class Merge>
void QDStructMapMerge(QabObj sourceRoot, QabObj root, QUAtom key, Merge merge) {
    const auto source = getDict(sourceRoot, key);
    if (!source) return;
    const QabObj map = obtainDict(root, key, Storage::Indirect);
    for (const DictPair& entry : pairsOf(*source)) attempt([&] { merge(map, entry); });
}

}  // namespace

QabObj ClassNames::rename(QabDoc doc, QabObj classes) const {
    const auto renamed = [&](QabObj name) {
        const auto found = newNames_.find(asName(name).value_or(QUAtomNull));
        return found == newNames_.end() ? name : makeName(found->second);
    };
    if (isName(classes)) return renamed(makeName(*asName(classes)));
    const QabObj copy = makeArray(doc);
    for (const QabObj element : elementsOf(classes)) {
        if (const auto name = asName(element)) append(copy, renamed(makeName(*name)));
        if (const auto revision = asInt(element)) append(copy, makeInt(*revision));
    }
    return copy;
}

ClassNames mergeClassMap(Insertion& insertion, QabObj sourceRoot, QabObj root) {
    ClassNames names;
    QDStructMapMerge(sourceRoot, root, atom::ClassMap, [&](QabObj map, const DictPair& entry) {
        const QUAtom name = nameFor(map, entry);
        if (!has(map, name)) QabDictPut(map, name, QDObjDeepCopy(insertion.copies, entry.value));
        if (name != entry.key) names.add(entry.key, name);
    });
    return names;
}

void mergeRoleMap(Insertion& insertion, QabObj sourceRoot, QabObj root) {
    QDStructMapMerge(sourceRoot, root, atom::RoleMap, [&](QabObj map, const DictPair& entry) {
        if (!has(map, entry.key)) QabDictPut(map, entry.key, QDObjDeepCopy(insertion.copies, entry.value));
    });
}

}  // namespace nimbrel
