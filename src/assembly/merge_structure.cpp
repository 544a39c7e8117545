#include "assembly/merge_structure.h"

#include <nimbrel/structure.h>

#include "assembly/merge_classes.h"
#include "assembly/structure_selection.h"
#include "document/trees/sorted_tree.h"
#include "features/structure/content_items.h"
#include "features/structure/one_or_many.h"
#include "features/structure/parent_tree.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

/// Takes the keys off the copies, where they would lead to other elements.
std::vector<StructureKey> takeStructureKeys(Insertion& insertion) {
    std::vector<StructureKey> keys;
    const auto take = [&](QabObj holder, QUAtom entry) {
        const std::optional<int32_t> key = getInt(holder, entry);
        if (key) keys.push_back({holder, entry, *key});
        if (has(holder, entry)) QabDictRemove(holder, entry);
    };
    for (const InsertedPage& page : insertion.pages) {
        take(page.copy, atom::StructParents);
        for (const InsertedWidget& widget : page.widgets) take(widget.copy, atom::StructParent);
    }
    std::ranges::move(std::exchange(insertion.copies.structureKeys, {}), std::back_inserter(keys));
    return keys;
}

class StructureCopier {
public:
    StructureCopier(Insertion& insertion, const StructureSelection& selection, const ClassNames& classNames)
        : copies_(insertion.copies),
          doc_(insertion.destination->objects),
          selection_(selection),
          classNames_(classNames) {}

    void copyBelow(QabObj sourceRoot, QabObj root) {
        OneOrMany kids(root, atom::K);
        for (const QabObj kid : selection_.kidsOf(sourceRoot)) {
            const QabObj copy = isContentItem(kid) ? nullObj : reserve(kid, root);
            if (!isNull(copy)) kids.insert(copy, kids.size());
        }
        // All elements are there before any is filled, because they may refer to each other.
        for (size_t next = 0; next < elements_.size(); ++next) copyKids(elements_[next]);
        for (const Element& element : elements_) fill(element);
    }

private:
    struct Element {
        QabObj source, copy;
    };

    /// Null for an element that has been met before.
    QabObj reserve(QabObj element, QabObj parent) {
        if (!isNull(copies_.find(element))) return nullObj;
        // Some files have the root in the catalog itself, where nothing can refer to it.
        const QabObj copy = makeIndirectDict(doc_, {{atom::P, QabObjIsIndirect(parent) ? parent : nullObj}});
        copies_.set(element, copy);
        elements_.push_back({element, copy});
        return copy;
    }

    void copyKids(const Element element) {
        // In a damaged file, many elements may share one long array.
        const QabObj sourceKids = get(element.source, atom::K);
        if (isArray(sourceKids) && !copiedArrays_.insert(sourceKids)) return;
        std::vector<QabObj> kids;
        for (const QabObj kid : selection_.kidsOf(element.source)) {
            const QabObj copy = isContentItem(kid) ? copyItem(kid) : reserve(kid, element.copy);
            if (!isNull(copy)) kids.push_back(copy);
        }
        if (kids.size() < size_t(OneOrMany(element.source, atom::K).size())) noteGap(element.copy);
        if (kids.size() == 1) QabDictPut(element.copy, atom::K, kids.front());
        if (kids.size() <= 1) return;
        const QabObj array = makeArray(doc_);
        for (const QabObj kid : kids) append(array, kid);
        QabDictPut(element.copy, atom::K, array);
    }

    void noteGap(QabObj copy) {
        while (isDict(copy) && haveGaps_.insert(copy)) copy = get(copy, atom::P);
    }

    /// Refers only to what has come along.
    QabObj copyItem(QabObj item) {
        if (isInteger(item)) return makeInt(*asInt(item));
        const QabObj copy = makeDict(doc_);
        for (const auto& [key, value] : pairsOf(item)) {
            if (key == atom::P) continue;
            const QabObj member = isDictOrStream(value) ? copies_.find(value) : QDObjDeepCopy(copies_, value);
            if (!isNull(member)) QabDictPut(copy, key, member);
        }
        return copy;
    }

    void fill(const Element& element) {
        for (const auto& [key, value] : pairsOf(element.source)) {
            // The identifiers of the destination are its own.
            if (key == atom::K || key == atom::P || key == atom::ID) continue;
            if ((key == atom::ActualText || key == "E"_atom) && haveGaps_.contains(element.copy)) continue;
            // Elements may share a list of classes or references, but their copies do not.
            takeMemory(int64_t(lengthOf(value) * sizeof(DictPair)));
            const QabObj copy = key == atom::C      ? classNames_.rename(doc_, value)
                                : key == "Ref"_atom ? copyReferences(value)
                                                    : QDObjDeepCopy(copies_, value);
            if (!isNull(copy)) QabDictPut(element.copy, key, copy);
        }
    }

    /// Elements that were left behind must not come along this way.
    QabObj copyReferences(QabObj references) {
        const QabObj copy = makeArray(doc_);
        for (const QabObj element : listOf(references))
            if (const QabObj other = copies_.find(element); !isNull(other)) append(copy, other);
        return copy;
    }

    QDCopyTable& copies_;
    QabDoc doc_;
    const StructureSelection& selection_;
    const ClassNames& classNames_;
    std::vector<Element> elements_;
    VisitedSet copiedArrays_;
    /// Copies of elements that have left content behind. What stands for it word by word must not come along.
    VisitedSet haveGaps_;
};

class ParentTreeMerge {
public:
    ParentTreeMerge(Insertion& insertion, ParentTreeReader& source, QabObj root)
        : copies_(insertion.copies), source_(source), root_(root) {}

    void QDStructParentTreeMerge(std::span<const StructureKey> keys) {
        std::optional<int32_t> next;
        std::unordered_set<int32_t> merged;
        for (const auto& [holder, entry, key] : keys) {
            // A page that is inserted twice is described once.
            const QabObj parents = merged.insert(key).second ? copyOf(key) : nullObj;
            if (isNull(parents)) continue;
            if (!next) next = nextParentTreeKey(root_);
            require(*next < INT32_MAX, error::BadStructure);
            NumberTree(get(root_, atom::ParentTree)).put(makeInt(*next), parents);
            QabDictPut(holder, entry, makeInt((*next)++));
        }
        if (next) QabDictPut(root_, atom::ParentTreeNextKey, makeInt(*next));
    }

private:
    /// Null when none of the elements has come along.
    QabObj copyOf(int32_t key) {
        const QabObj entry = source_.find(key);
        if (!isArray(entry)) return copies_.find(entry);
        if (!copiedArrays_.insert(entry)) return nullObj;
        std::vector<QabObj> parents = elementsOf(entry);
        for (QabObj& parent : parents) parent = copies_.find(parent);
        if (std::ranges::all_of(parents, isNull)) return nullObj;
        const QabObj array = makeArray(QabObjGetDoc(root_));
        for (const QabObj parent : parents) append(array, parent);
        return array;
    }

    QDCopyTable& copies_;
    ParentTreeReader& source_;
    QabObj root_;
    VisitedSet copiedArrays_;
};

/// A document that has nothing but tagged pages is a tagged one.
void markAsTagged(const Insertion& insertion) {
    const bool isNew = QDDocGetNumPages(insertion.destination) == int32_t(insertion.pages.size());
    const auto isMarked = getBool(get(catalogOf(insertion.source), "MarkInfo"_atom), "Marked"_atom);
    const QabObj catalog = catalogOf(insertion.destination);
    if (isNew && isMarked && !has(catalog, "MarkInfo"_atom))
        QabDictPut(catalog, "MarkInfo"_atom,
                   makeDict(insertion.destination->objects, {{"Marked"_atom, makeBool(*isMarked)}}));
}

}  // namespace

void QDDocMergeStructTree(Insertion& insertion) {
    const std::vector<StructureKey> keys = takeStructureKeys(insertion);
    const QabObj sourceRoot = get(catalogOf(insertion.source), atom::StructTreeRoot);
    if (!isDict(sourceRoot)) return;
    QDSTreeRoot root;
    QDDocCreateStructTreeRoot(insertion.destination, &root);

    ParentTreeReader parents(get(sourceRoot, atom::ParentTree));
    const StructureSelection selection(insertion, sourceRoot, parents, keys);
    const ClassNames classNames = mergeClassMap(insertion, sourceRoot, root);
    mergeRoleMap(insertion, sourceRoot, root);
    StructureCopier(insertion, selection, classNames).copyBelow(sourceRoot, root);
    ParentTreeMerge(insertion, parents, root).QDStructParentTreeMerge(keys);
    markAsTagged(insertion);
}

}  // namespace nimbrel
