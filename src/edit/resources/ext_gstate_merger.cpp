/*
 * Works out which graphics state is in force after each gs operator. A step is looked up first by
 * the state before, the dictionary and the matrix of its mask, so a repeated operator costs one
 * lookup. On a miss the new dictionary either takes over completely, changes nothing, or is merged
 * with the current one into a new dictionary. Merged dictionaries are compared by their written
 * text, so that the same result reached by different routes is one object.
 */
#include <algorithm>
#include <initializer_list>

#include "edit/resources/ext_gstate.h"
#include "objects/access.h"
#include "objects/copy.h"
#include "objects/document.h"
#include "objects/marks.h"
#include "objects/write/writer.h"

namespace nimbrel {
namespace {

// Keys compare bit by bit. A type with padding could give equal values different keys, so only
// types without it should go in.
template <class T>
void appendBytes(std::string& key, const T& value) {
    key.append(reinterpret_cast<const char*>(&value), sizeof value);
}

// A missing matrix adds nothing. In a step, where what comes before has a fixed size, the length
// alone tells a key with a matrix from one without.
std::string keyOf(std::string key, const std::optional<QURealMatrix>& maskMatrix) {
    if (maskMatrix) appendBytes(key, *maskMatrix);
    return key;
}

/// Some parameters have a second entry, which counts where a dictionary has both. Whether `key` is one, and `next` sets
/// the parameter by the first alone.
bool isReplacedByFirst(QUAtom key, QabObj next) {
    // The entry that can be replaced comes first in each pair, then the one that replaces it. In
    // PDF, OP without op sets overprinting for filling as well, so an op from an earlier
    // dictionary must not outlive a later OP that comes alone.
    const std::pair<QUAtom, QUAtom> firstEntries[] = {
        {"op"_atom, atom::OP}, {"TR2"_atom, atom::TR}, {"BG2"_atom, atom::BG}, {"UCR2"_atom, atom::UCR}};
    const auto found = std::ranges::find(firstEntries, key, &std::pair<QUAtom, QUAtom>::first);
    return found != std::end(firstEntries) && has(next, found->second) && !has(next, key);
}

/// Whether `next` sets all that `current` has set, and so takes its place.
bool QDExtGStateKeysMatch(QabObj current, QabObj next) {
    // With CA and ca in force, a dictionary of CA, ca and BM takes over, while one of CA alone
    // does not, because ca would be lost. Type is no parameter and does not count.
    return std::ranges::all_of(pairsOf(current), [&](const DictPair& entry) {
        return entry.key == atom::Type || has(next, entry.key) || isReplacedByFirst(entry.key, next);
    });
}

/// Whether `next` sets nothing that is not in force already.
bool changesNothing(QabObj current, QabObj next) {
    // Equal entries are not enough. With OP true and op false in force, a dictionary that has only
    // OP true agrees on OP, yet it replaces op, so the state does change. The second test catches
    // this.
    return std::ranges::all_of(pairsOf(next),
                               [&](const DictPair& entry) {
                                   return entry.key == atom::Type || QabObjEqual(get(current, entry.key), entry.value);
                               }) &&
           std::ranges::none_of(pairsOf(current),
                                [&](const DictPair& entry) { return isReplacedByFirst(entry.key, next); });
}

/// Whether a value can be taken over into another dictionary: an array or a dictionary only where one makes sense.
bool canMerge(const DictPair& entry) {
    const auto isOneOf = [&](std::initializer_list<QUAtom> keys) {
        return std::ranges::find(keys, entry.key) != keys.end();
    };
    // An indirect value passes whatever it refers to, so this test has to come before those for
    // arrays and dictionaries.
    if (QabObjIsIndirect(entry.value)) return true;
    if (isArray(entry.value)) return isOneOf({atom::D, atom::Font, atom::TR, "TR2"_atom, atom::BM});
    if (isDict(entry.value)) return isOneOf({atom::BG, atom::UCR, atom::TR, "TR2"_atom, atom::HT, atom::SMask});
    return !isString(entry.value);
}

QabObj mergedDictionary(QabObj current, QabObj next) {
    const QabDoc doc = QabObjGetDoc(current);
    const KeepDirtyState keepDirty(doc);
    const QabObj merged = directCopyOf(current);
    // The loop walks `current` while the removal works on the copy, so the walk is not disturbed
    // and the state that is still in use elsewhere stays as it is.
    for (const DictPair& entry : pairsOf(current))
        if (isReplacedByFirst(entry.key, next)) QabDictRemove(merged, entry.key);
    // Entries of `next` win over those copied from `current`. One that canMerge refuses is passed
    // over, which leaves the earlier value in force.
    for (const DictPair& entry : pairsOf(next))
        if (canMerge(entry)) QabDictPut(merged, entry.key, QabObjCopyDirect(doc, entry.value));
    return merged;
}

}  // namespace

Ref<QDEExtGStateRec> ExtGStateMerger::QDEExtGStateMerge(const Ref<QDEExtGStateRec>& current, QabObj dictionary,
                                                        const QURealMatrix& ctm) {
    // Only a mask dictionary ties a state to the matrix. For anything else, the name None
    // included, the matrix stays out of the key, so the same operator under different matrices is
    // a single step.
    const bool setsMask = isDict(get(dictionary, atom::SMask));
    const std::optional<QURealMatrix> newMatrix = setsMask ? std::optional(ctm) : std::nullopt;
    std::string step;
    // The state goes in by identity. That holds because steps_ keeps a reference to whatever was
    // returned, so no later state can take the place of one that is gone.
    appendBytes(step, current.object());
    appendBytes(step, ObjKey(dictionary));
    // The reference stays valid below, since stateOf and mergedState touch only merged_. If one of
    // them fails, the entry stays null and the step is worked out again next time.
    auto& next = steps_[keyOf(std::move(step), newMatrix)];
    if (next) return next;

    if (!current) {
        require(isDict(dictionary));
        return next = stateOf(dictionary, newMatrix);
    }
    // After a first state, something that is no dictionary is ignored; as the first state it fails
    // above.
    if (!isDict(dictionary)) return next = current;
    if (QDExtGStateKeysMatch(current->object, dictionary)) return next = stateOf(dictionary, newMatrix);
    // A mask rules this out even when all entries are equal, because the same mask under another
    // matrix is another state.
    if (!setsMask && changesNothing(current->object, dictionary)) return next = current;
    // Without an SMask entry the mask in force stays, and with it the matrix it was set under, not
    // the present one. A new mask dictionary brings `ctm`, and None brings no matrix.
    const bool keepsMask = !has(dictionary, atom::SMask);
    return next = mergedState(*current, dictionary, keepsMask ? current->maskMatrix : newMatrix);
}

Ref<QDEExtGStateRec> ExtGStateMerger::stateOf(QabObj dictionary, const std::optional<QURealMatrix>& maskMatrix) {
    if (!maskMatrix && QabObjIsIndirect(dictionary)) return QDEWrapperCacheLookup<QDEExtGStateRec>(dictionary);
    std::string key;
    appendBytes(key, ObjKey(dictionary));
    auto& state = merged_[keyOf(std::move(key), maskMatrix)];
    if (!state) {
        state = QDEObjNew<QDEExtGStateRec>(dictionary);
        state->maskMatrix = maskMatrix;
    }
    return state;
}

Ref<QDEExtGStateRec> ExtGStateMerger::mergedState(const QDEExtGStateRec& current, QabObj dictionary,
                                                  const std::optional<QURealMatrix>& maskMatrix) {
    const QabObj merged = mergedDictionary(current.object, dictionary);
    // Each merge makes a fresh dictionary, so its identity would never match an earlier one; its
    // text can.
    OutputSink text;
    writeObjectValue(text, merged);
    auto& state = merged_[keyOf(std::string(text.buffered()), maskMatrix)];
    if (state) {
        // An equal state exists already and nothing refers to this copy, so it would be left
        // behind if it were not destroyed here. In the other branch the new state takes it.
        QabObjDestroyDeep(merged);
    } else {
        state = ownWrapper<QDEExtGStateRec>(merged);
        state->maskMatrix = maskMatrix;
    }
    return state;
}

}  // namespace nimbrel
