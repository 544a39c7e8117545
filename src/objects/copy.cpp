// Copies objects within and between documents.
#include "objects/copy.h"

#include <atomic>

#include "objects/cross_copy.h"
#include "objects/load_watch.h"
#include "objects/marks.h"
#include "support/call_bounds.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

/// What becomes of the indirect members of a copied object.
enum class References {
    // copied as well, along with what they refer to
    Copy,
    ShareOrDrop,   ///< null where they belong to another document
    Share,         ///< an error where they do
    CopyButPages,  ///< null for pages, and shared where they are in the destination already
};

// The value is a key in the parent tree of one document, so in another document it has to be given
// anew. Only integers count.
bool isStructureKey(const DictPair& member) {
    return (member.key == atom::StructParents || member.key == atom::StructParent) && isInteger(member.value);
}

/// Pays for a copy, since a file may have the same object copied any number of times.
void payForCopy(const QabObjBody& body) {
    // A flat charge per pair, whether or not the dictionary has an index: 10 pairs cost 640 bytes
    // on top of the slot.
    constexpr int64_t bytesOfIndexedPair = 64;
    int64_t bytes = sizeof(DirectSlot);
    if (const auto* string = std::get_if<StringBody>(&body)) bytes += std::ssize(string->bytes());
    if (const auto* array = std::get_if<ArrayBody>(&body)) bytes += int64_t(array->size() * sizeof(QabObj));
    if (const auto* dict = std::get_if<DictBody>(&body)) bytes += int64_t(dict->size()) * bytesOfIndexedPair;
    takeMemory(bytes);
}

/// An indirect object is first made empty and filled later, so that a chain of references of any length
/// needs no recursion, and one that leads back finds its copy.
class Copier {
public:
    Copier(QabDoc destination, References references, CopyTable& table, std::vector<OpenLink>* openLinks = nullptr,
           LinkRule* isLink = nullptr)
        : destination_(destination), references_(references), table_(table), openLinks_(openLinks), isLink_(isLink) {}

    /// `skippedKey` is left out of `source` itself, if that is a dictionary.
    QabObj copy(QabObj source, QUAtom skippedKey = QUAtomNull) {
        if (handle::isDirectScalar(source)) return source;
        require(QabDocIndexOf(destination_).has_value());
        const QabDoc origin = documentOf(source);
        // The document of the source is no longer there, so nothing can be read.
        if (!origin) return nullObj;
        // Another thread may be copying the other way, so neither lock is held while the other is waited for.
        const std::scoped_lock both(origin->lock, destination_->lock);
        const LoadWatch loads(*origin);
        // If anything below throws, the table must forget the copies begun in this call, or a
        // later call would find them and return objects that may be empty. Entries from earlier
        // calls stay.
        ScopeExit forgetUnfinished([&, linksBefore = openLinks_ ? openLinks_->size() : 0] {
            for (const Reserved& object : reserved_) table_.erase(object.source);
            if (openLinks_) openLinks_->resize(linksBefore);
        });
        skippedKey_ = skippedKey;
        const QabObj result = handle::isIndirect(source) ? copyOnce(source) : copyDirect(source, references_);
        // `fill` may append to `reserved_`, so the loop goes by index and reads the size anew each
        // time. If 3 refers to 5 and 5 back to 3, filling 3 reserves 5, and filling 5 finds the
        // copy of 3 in the table.
        for (size_t next = 0; next < reserved_.size(); ++next) fill(reserved_[next].source, reserved_[next].copy);
        // Stands before `dismiss`, so that a failure reported here is undone as well.
        loads.check();
        forgetUnfinished.dismiss();
        return result;
    }

    /// A direct object with the value of `source`, which may be indirect.
    QabObj copyDirect(QabObj source, References references) {
        QabObjBody body = QabObjCopyRec(source, references);
        if (const auto* scalar = std::get_if<QabObj>(&body)) return *scalar;
        payForCopy(body);
        const DocLock lock(destination_->lock);
        return holdOpenLinks(addDirectObject(*destination_, std::move(body)));
    }

private:
    struct Reserved {
        QabObj source, copy;
    };

    QabObj copyOnce(QabObj source) {
        if (references_ == References::CopyButPages && documentOf(source) == destination_) return source;
        // The table may outlive this call, and a copy may have been deleted since, hence the test
        // for validity. A page that the table already knows is found here, before pages are turned
        // into null.
        const auto known = table_.QabCopyTblFind(source, destination_->slot);
        if (known && QabObjIsValid(*known)) return *known;
        const QabKind kind = kindOf(source);
        if (kind == QabNull || (references_ == References::CopyButPages && isInPageTree(source))) return nullObj;
        const QabObj copy = kind == QabStream ? copyStreamData(source) : reserve(kind);
        // Entered before its members are copied, so that a reference that leads back finds this
        // handle instead of starting another copy.
        table_.QabCopyTblAdd(source, copy);
        reserved_.push_back({source, copy});
        return copy;
    }

    QabObj reserve(QabKind kind) {
        const QabObj object = addIndirectObject(*destination_, {});
        // The new object is still null, and a handle carries its kind, so the handle is made for
        // the kind that the object will have once it is filled.
        return handle::indirect(destination_->slot, kind, handle::number(object), handle::generation(object));
    }

    QabObj copyStreamData(QabObj source) {
        const QabOpenMode mode = storedDataMode(source);
        // Still under its key, which stays behind.
        require(mode != QabOpenInternalRaw, error::NeedsPassword);
        // The stored bytes are taken over with their filters still applied, so they must not be
        // encoded again. The entries that describe the filters follow in `fillStreamDict`.
        return QabNewStreamEx(destination_, *openStream(source, mode), /*encode=*/false, nullObj, nullObj);
    }

    void fill(QabObj source, QabObj copy) {
        if (handle::kind(copy) == QabStream) return fillStreamDict(source, copy);
        QabObjBody body = QabObjCopyRec(source, references_);
        payForCopy(body);
        replaceBody(*destination_, handle::number(copy), std::move(body));
        holdOpenLinks(copy);
    }

    void fillStreamDict(QabObj source, QabObj copy) {
        // A direct copy within the source document, so the filter can be removed without touching
        // the source.
        const TemporaryObj dict(directCopyOf(source));
        if (storedDataMode(source) == QabOpenCryptFilterOnly) removeLeadingCryptFilter(dict);
        for (const auto& [key, value] : pairsOf(dict)) {
            // The new stream has a length of its own.
            if (key == atom::Length) continue;
            if (openLinks_ && isStructureKey({key, value})) {
                openLinks_->push_back({copy, key, value});
                continue;
            }
            // Not QabDictPut, which would take an object that is not filled yet for null.
            const QabObj member = copyMember(value, references_);
            if (member.bits == 0) continue;
            // Locked anew for each pair, and only after `copyMember`, which may itself add objects
            // to the destination.
            const LockedForChange target(copy);
            target.dict()->add(key, member);
            QabDirectSetParent(*destination_, member, target.dictHandle());
        }
    }

    QabObj copyMember(QabObj member, References references) {
        if (handle::isDirectScalar(member)) return member;
        // A direct composite is copied whatever the mode, since it can have only one container.
        if (!handle::isIndirect(member)) return copyDirect(member, references);
        const bool shares = references == References::Share || references == References::ShareOrDrop;
        if (!shares) return copyOnce(member);
        if (documentOf(member) == destination_) return member;
        require(references == References::ShareOrDrop, error::AlreadyInContainer);
        return nullObj;
    }

    QabObjBody QabObjCopyRec(QabObj source, References references) {
        // Counts direct nesting only. What lies behind a reference is filled later from
        // `reserved_`, so it adds no depth.
        const DepthGuard guard(depth_, limit::nesting + 1, error::ObjectTooComplex);
        if (isArray(source)) {
            std::vector<QabObj> elements = elementsOf(source);
            for (QabObj& element : elements) element = copyMember(element, references);
            return ArrayBody(elements.begin(), elements.end());
        }
        if (isDictOrStream(source)) {
            std::vector<DictPair> pairs = pairsOf(source);
            // Used up by the first dictionary, which is the source itself. Dictionaries nested in
            // it keep an entry of that name.
            if (const QUAtom skipped = std::exchange(skippedKey_, QUAtomNull); skipped != QUAtomNull)
                std::erase_if(pairs, [&](const DictPair& pair) { return pair.key == skipped; });
            const std::vector<DictPair> openLinks = takeOpenLinks(source, pairs);
            for (DictPair& pair : pairs) pair.value = copyMember(pair.value, references);
            // Added only after the members are copied. By then the links of nested dictionaries
            // have their holders, so those without one at the end of the list belong to this
            // dictionary.
            for (const auto& [key, value] : openLinks) openLinks_->push_back({nullObj, key, value});
            // A dropped reference removes its pair, whereas in an array it stays as null, so that
            // later elements keep their index.
            std::erase_if(pairs, [](const DictPair& pair) { return pair.value.bits == 0; });
            return DictBody(pairs);
        }
        const LockedBody locked(source);
        if (const auto* string = locked.as<StringBody>()) return *string;
        return locked.as<QabObj>() ? *locked.as<QabObj>() : nullObj;
    }

    std::vector<DictPair> takeOpenLinks(QabObj dict, std::vector<DictPair>& members) const {
        std::vector<DictPair> links;
        if (!openLinks_) return links;
        std::erase_if(members, [&](const DictPair& member) {
            if (!isStructureKey(member) && !(isLink_ && isLink_(dict, member))) return false;
            links.push_back(member);
            return true;
        });
        return links;
    }

    /// The handle of a copy is known only after its members.
    QabObj holdOpenLinks(QabObj copy) {
        // Goes backward and stops at the first link that has a holder, which belongs to a
        // dictionary finished earlier.
        if (openLinks_)
            for (auto link = openLinks_->rbegin(); link != openLinks_->rend() && isUnheld(*link); ++link)
                link->holder = copy;
        return copy;
    }

    static bool isUnheld(const OpenLink& link) { return link.holder.bits == nullObj.bits; }

    QabDoc destination_;
    References references_;
    CopyTable& table_;
    std::vector<OpenLink>* openLinks_;
    LinkRule* isLink_;
    QUAtom skippedKey_ = QUAtomNull;
    /// In the order in which they are filled.
    std::vector<Reserved> reserved_;
    int depth_ = 0;
};

constinit std::atomic<void (*)(QabObj, QabObj, CopyTable&)> copiedProc = nullptr;

QabObj copyDeeply(QabObj source, QabDoc destination, CopyTable& copies) {
    const QabObj copy = Copier(destination, References::Copy, copies).copy(source);
    // Called when the copy is complete, with the table that leads from each source to its copy.
    // The pointer is loaded once, so it cannot become null between the test and the call.
    if (const auto proc = copiedProc.load()) proc(source, copy, copies);
    return copy;
}

QabObj copyAfresh(QabObj source, QabDoc destination, References references) {
    // An empty table means that the source itself is copied every time. In the sharing modes its
    // indirect members are not.
    CopyTable table;
    return Copier(destination, references, table).copy(source);
}

}  // namespace

QabObj QabCopyTblLookup(CopyTable& copies, QabObj source, QabDoc destination) {
    require(QabDocIndexOf(destination).has_value());
    // Makes the copy if the table has none. Direct objects are not entered in it, so they are
    // copied on each call.
    return Copier(destination, References::Copy, copies).copy(source);
}

bool isInPageTree(QabObj object) {
    if (!isDict(object)) return false;
    const auto isPart = [](std::optional<QUAtom> type) {
        return type == atom::Page || type == atom::Pages || type == atom::Catalog;
    };
    const std::optional<QUAtom> type = getName(object, atom::Type);
    // A stated type decides. Without one, a dictionary counts as a page if its parent has the type
    // Pages.
    return type ? isPart(type) : getName(get(object, atom::Parent), atom::Type) == atom::Pages;
}

QDCopyTable::QDCopyTable(QabDoc destination, LinkRule* isLink) : destination_(destination), isLink_(isLink) {
    require(QabDocIndexOf(destination).has_value());
    destinationSlot_ = destination->slot;
}

QabObj QDObjDeepCopy(QDCopyTable& copies, QabObj source, QUAtom skippedKey) {
    // Collected apart, so that a copy that fails adds nothing to the lists in `copies`. The values
    // of the links are still those of the source document.
    std::vector<OpenLink> links;
    const QabObj copy = Copier(copies.destination_, References::CopyButPages, copies.copies_, &links, copies.isLink_)
                            .copy(source, skippedKey);
    for (const OpenLink& link : links) {
        if (isStructureKey({link.key, link.value}))
            copies.structureKeys.push_back({link.holder, link.key, *asInt(link.value)});
        else
            copies.openLinks.push_back(link);
    }
    return copy;
}

void setCopiedProc(void (*proc)(QabObj source, QabObj copy, CopyTable& copies)) { copiedProc = proc; }

QabObj QabObjCopyDirect(QabDoc destination, QabObj source) {
    // References and scalars can be stored as they are. A composite is copied because it may have
    // a container already; a reference in it to another document is an error.
    return handle::isDirectComposite(source) ? copyAfresh(source, destination, References::Share) : source;
}

QabObj storableIn(QabDoc doc, QabObj object) {
    const QabDoc owner = QabObjGetDocOrNull(object);
    return owner && owner != doc ? QabObjCopy(object, doc, /*deep=*/true) : QabObjCopyDirect(doc, object);
}

QabObj directCopyOf(QabObj source) {
    const QabDoc doc = QabObjGetDocOrNull(source);
    CopyTable unused;
    // Calls `copyDirect` instead of `copy`, so an indirect source comes out as a direct object,
    // and a stream as its dictionary alone. With shared references nothing is entered in the
    // table.
    return doc ? Copier(doc, References::Share, unused).copyDirect(source, References::Share) : source;
}

QabObj indirectCopyOf(QabDoc objects, QabObj dict) {
    const QabObj copy = makeIndirectDict(objects);
    // Each direct composite is copied first, as its old container still holds it and `QabDictPut`
    // would refuse it.
    for (const auto& [key, value] : pairsOf(dict)) QabDictPut(copy, key, QabObjCopyDirect(objects, value));
    return copy;
}

}  // namespace nimbrel

using namespace nimbrel;

QabObj QabObjCopy(QabObj source, QabDoc destination, QUBool deep) {
    return guarded([&] {
        // A new table for each call, so copying one object twice gives two independent copies. A
        // shallow copy shares what the destination owns and drops references to other documents.
        CopyTable copies;
        return deep ? copyDeeply(source, destination, copies)
                    : copyAfresh(source, destination, References::ShareOrDrop);
    });
}

QabObj QabObjCopyEx1(QabObj source, QabDoc destination) {
    return guarded([&] {
        const QabDoc origin = QabObjGetDoc(source);
        require(origin != destination);
        // The table stays with the source document, so a font shared by two objects is copied once
        // even if they are copied in separate calls. Copying the same indirect object again
        // returns the earlier copy while that is valid.
        return copyDeeply(source, destination, origin->copyTable);
    });
}

void QabObjClearCopyTbl(QabDoc doc) {
    // After this `QabObjCopyEx1` makes new copies; those already made stay in their documents.
    if (doc) doc->copyTable.clear();
}
