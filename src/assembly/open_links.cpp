#include "assembly/open_links.h"

#include <nimbrel/actions.h>
#include <nimbrel/trees.h>

#include <algorithm>
#include <optional>
#include <unordered_map>

#include "assembly/field_names.h"
#include "assembly/form_fields.h"
#include "assembly/form_index.h"
#include "assembly/page_copies.h"
#include "document/trees/sorted_tree.h"
#include "support/call_bounds.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

bool isAction(QabObj dict, std::initializer_list<QUAtom> types) {
    return std::ranges::count(types, getName(dict, atom::S).value_or(QUAtomNull)) > 0;
}

bool isAnnotation(QabObj dict) { return isArray(get(dict, atom::Rect)) && isName(get(dict, atom::Subtype)); }

/// Whether a destination leads to its place by a name, or by an element of the logical structure.
bool isOpenDestination(QabObj destination) {
    if (isArray(destination)) return isDict(at(destination, 0)) && !isInPageTree(at(destination, 0));
    return isName(destination) || isString(destination);
}

/// What the names of a document's destinations stand for.
class DestinationLookup {
public:
    explicit DestinationLookup(QDDoc doc) : doc_(doc) {}

    QDViewDest find(QabObj name) {
        const auto key = asName(name);
        const QabObj value = key ? get(get(catalogOf(doc_), atom::Dests), *key) : lookUp(*asString(name));
        return isArray(value) || isDict(value) ? QDViewDestResolve(value, doc_) : nullObj;
    }

private:
    /// A few look-ups are fastest in the tree. Many would take too long in a tree that is out of order.
    QabObj lookUp(std::string_view name) {
        constexpr int lookUpsInTree = 32;
        if (!index_ && lookUps_++ < lookUpsInTree)
            if (const auto found = NameTree(QDDocGetNameTree(doc_, atom::Dests)).search(name)) return *found;
        if (!index_) buildIndex();
        const auto found = index_->find(decodePdfText(name).unicode);
        return found == index_->end() ? nullObj : found->second;
    }

    /// By text, since a link may spell a name in another encoding.
    void buildIndex() {
        index_.emplace();
        NameTree(QDDocGetNameTree(doc_, atom::Dests)).enumerate([&](QabObj key, QabObj value) {
            if (const auto name = NameKeys::read(key)) index_->emplace(decodePdfText(*name).unicode, value);
            return true;
        });
    }

    QDDoc doc_;
    int lookUps_ = 0;
    std::optional<std::unordered_map<std::u16string, QabObj>> index_;
};

/// What an action names in its T or Fields: fields by reference or by name, and annotations. A field that has not come
/// gives way to its name, under which it may come later.
class TargetCopier {
public:
    TargetCopier(Insertion& insertion, bool areFields)
        : source_(insertion.source),
          copies_(insertion.copies),
          doc_(insertion.destination->objects),
          areFields_(areFields) {}

    QabObj copyAll(QabObj targets) const {
        if (!isArray(targets)) return copy(targets);
        const QabObj array = makeArray(doc_);
        for (const QabObj target : elementsOf(targets)) {
            // Actions may share a long list.
            takeMemory(sizeof(QabObj));
            if (const QabObj member = copy(target); !isNull(member)) append(array, member);
        }
        return array;
    }

private:
    QabObj copy(QabObj target) const {
        if (const auto name = asString(target)) return makeString(doc_, nameOfCopy(*name));
        if (const QabObj annot = copies_.find(target); isDict(annot))
            return areFields_ ? terminalFieldOf(annot) : annot;
        if (getName(target, atom::Subtype).value_or(atom::Widget) != atom::Widget) return nullObj;
        const bool isGroup = QDFieldKidsAreFields(target);
        const QabObj widget = isGroup ? nullObj : copyOfField(copies_, target);
        if (isDict(widget)) return terminalFieldOf(widget);
        const FieldName name = QDFieldGetFullName(target);
        return name.empty() ? nullObj : makeString(doc_, nameOfCopy(target, name));
    }

    std::string nameOfCopy(std::string_view text) const {
        const std::lock_guard lock(lockOf(source_->objects));
        const FieldName name = fieldNameFromText(text);
        const FieldPlace place = formIndexOf(source_).names.QDFieldsFindByName(name);
        return place.depth == name.size() ? nameOfCopy(place.field, name) : std::string(text);
    }

    /// A field or a group may have got another name on its way.
    std::string nameOfCopy(QabObj field, FieldName name) const {
        if (const QabObj widget = copyOfField(copies_, field); isDict(widget)) {
            FieldName nameOfWidget = QDFieldGetFullName(widget);
            nameOfWidget.resize(std::min(nameOfWidget.size(), name.size()));
            name = std::move(nameOfWidget);
        }
        return fieldNameAsText(name);
    }

    QDDoc source_;
    const QDCopyTable& copies_;
    QabDoc doc_;
    bool areFields_;
};

/// A destination is an array, in which the page or the structure element comes first.
QabObj copyIfCarried(Insertion& insertion, QabObj destination) {
    if (isNull(insertion.copies.find(pageNamedBy(insertion, destination)))) return nullObj;
    const QabObj copy = QDObjDeepCopy(insertion.copies, destination);
    anchorDestination(insertion, copy);
    return copy;
}

}  // namespace

bool isOpenLink(QabObj dict, const DictPair& member) {
    const auto& [key, value] = member;
    switch (key) {
        case atom::Dest: return isOpenDestination(value);
        case atom::D:
            return isAction(dict, {atom::GoTo}) ? isOpenDestination(value)
                                                : isDict(value) && isAction(dict, {atom::Thread});
        case atom::B: return isDict(value) && isAction(dict, {atom::Thread});
        case atom::T: return isAction(dict, {atom::Hide});
        case atom::Fields: return isAction(dict, {"ResetForm"_atom, "SubmitForm"_atom});
        case atom::Parent:
        case atom::Popup: return isDict(value) && isAnnotation(dict);
        default: break;
    }
    if (key == "SD"_atom) return isDict(at(value, 0));
    if (key == "SE"_atom) return isDict(value) && has(dict, atom::Title);
    if (key == "IRT"_atom) return isDict(value) && isAnnotation(dict);
    const bool isTarget = key == "AN"_atom || key == "TA"_atom || key == "Annotation"_atom;
    return isTarget && isDict(value) && has(dict, atom::S);
}

void closeLinks(Insertion& insertion, const MergedNames& names) {
    const QabDoc doc = insertion.destination->objects;
    DestinationLookup destinations(insertion.source);
    const auto placeOf = [&](const OpenLink& link) {
        if (link.key == atom::T || link.key == atom::Fields)
            return TargetCopier(insertion, /*areFields=*/link.key == atom::Fields).copyAll(link.value);
        if (isDict(link.value)) return insertion.copies.find(link.value);
        if (isArray(link.value)) return copyIfCarried(insertion, link.value);
        const QabObj place = destinations.find(link.value);
        // The destination may know the name, if the page was once taken from there.
        if (isNull(pageNamedBy(insertion, place))) return QDObjDeepCopy(insertion.copies, link.value);
        if (const auto name = asString(link.value)) {
            const auto merged = std::ranges::lower_bound(names, *name, {}, &MergedName::name);
            if (merged != names.end() && merged->name == *name)
                return makeString(doc, merged->newName.empty() ? *name : merged->newName);
        }
        return copyIfCarried(insertion, place);
    };
    // Copying a destination may add to the links.
    for (size_t index = 0; index < insertion.copies.openLinks.size(); ++index) {
        const OpenLink link = insertion.copies.openLinks[index];
        QabDictPut(link.holder, link.key, placeOf(link));
    }
    insertion.copies.openLinks.clear();
}

void closeAnnotationLinks(Insertion& insertion, size_t first) {
    std::vector<OpenLink>& links = insertion.copies.openLinks;
    const auto close = [&](const OpenLink& link) {
        const QabObj copy = isDict(link.value) ? insertion.copies.find(link.value) : nullObj;
        if (!has(copy, atom::Rect)) return false;
        QabDictPut(link.holder, link.key, copy);
        return true;
    };
    links.erase(std::remove_if(links.begin() + ptrdiff_t(first), links.end(), close), links.end());
}

}  // namespace nimbrel
