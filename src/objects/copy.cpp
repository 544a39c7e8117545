// Copies objects within and between documents.
#include "objects/copy.h"

#include <deque>

#include "objects/load_watch.h"
#include "objects/marks.h"
#include "support/checked.h"
#include "support/work_budget.h"

namespace nimbrel {
namespace {

/// What becomes of the indirect members of a copied object.
enum class References {
    Copy,
    CopyExceptInStreams,  ///< the members of a stream that stays in its document are shared
    ShareOrDrop,          ///< null where they belong to another document
    Share,                ///< an error where they do
};

/// An indirect object is first made empty and filled later, so that a chain of references of any length
/// needs no recursion, and one that leads back finds its copy.
class Copier {
public:
    Copier(QabDoc destination, References references, CopyTable& table)
        : destination_(destination), references_(references), table_(table) {}

    QabObj copy(QabObj source) {
        if (handle::isDirectScalar(source)) return source;
        require(QabDocIndexOf(destination_).has_value());
        const QabDoc origin = documentOf(source);
        const auto loads = origin ? std::optional<LoadWatch>(*origin) : std::nullopt;
        ScopeExit forgetUnfinished([&] { table_.clear(); });
        const QabObj result = handle::isIndirect(source) ? copyOnce(source) : copyDirect(source, references_);
        for (; !unfilled_.empty(); unfilled_.pop_front()) fill(unfilled_.front().source, unfilled_.front().copy);
        if (loads) loads->check();
        forgetUnfinished.dismiss();
        return result;
    }

    /// A direct object with the value of `source`, which may be indirect.
    QabObj copyDirect(QabObj source, References references) {
        QabObjBody body = QabObjCopyRec(source, references);
        if (const auto* scalar = std::get_if<QabObj>(&body)) return *scalar;
        const auto* string = std::get_if<StringBody>(&body);
        countWork(int64_t(sizeof(DirectSlot) + (string ? string->bytes.size() : 0)) * cost::keptByte);
        const DocLock lock(destination_->lock);
        return addDirectObject(*destination_, std::move(body));
    }

private:
    struct Unfilled {
        QabObj source, copy;
    };

    QabObj copyOnce(QabObj source) {
        const auto known = table_.QabCopyTblFind(source, destination_->slot);
        if (known && QabObjIsValid(*known)) return *known;
        const QabKind kind = kindOf(source);
        if (kind == QabNull) return nullObj;
        const QabObj copy = kind == QabStream ? copyStreamData(source) : reserve(kind);
        table_.QabCopyTblAdd(source, copy);
        unfilled_.push_back({source, copy});
        return copy;
    }

    QabObj reserve(QabKind kind) {
        const DocLock lock(destination_->lock);
        return handle::indirect(destination_->slot, kind, handle::number(addIndirectObject(*destination_, {})), 0);
    }

    /// The only step that needs both documents. Another thread may be copying the other way, so neither lock is held
    /// while the other is waited for.
    QabObj copyStreamData(QabObj source) {
        const std::scoped_lock both(documentOf(source)->lock, destination_->lock);
        return QabNewStreamEx(destination_, *openStream(source, storedDataMode(source)), /*encode=*/false, nullObj,
                              nullObj);
    }

    void fill(QabObj source, QabObj copy) {
        if (handle::kind(copy) == QabStream) return fillStreamDict(source, copy);
        QabObjBody body = QabObjCopyRec(source, references_);
        const DocLock lock(destination_->lock);
        replaceBody(*destination_, handle::number(copy), std::move(body));
    }

    void fillStreamDict(QabObj source, QabObj copy) {
        const TemporaryObj dict(directCopyOf(source));
        if (storedDataMode(source) == QabOpenCryptFilterOnly) removeLeadingCryptFilter(dict);
        const bool shares = references_ == References::CopyExceptInStreams && documentOf(source) == destination_;
        for (const auto& [key, value] : pairsOf(dict)) {
            if (key == atom::Length) continue;
            // Not QabDictPut, which would take an object that is not filled yet for null.
            const QabObj member = copyMember(value, shares ? References::Share : references_);
            if (member.bits == 0) continue;
            const LockedBody target(copy);
            target.dict()->add(key, member);
            QabDirectSetParent(*destination_, member, target.dictHandle());
        }
    }

    QabObj copyMember(QabObj member, References references) {
        if (handle::isDirectScalar(member)) return member;
        if (!handle::isIndirect(member)) return copyDirect(member, references);
        if (references == References::Copy || references == References::CopyExceptInStreams) return copyOnce(member);
        if (documentOf(member) == destination_) return member;
        require(references == References::ShareOrDrop, error::AlreadyInContainer);
        return nullObj;
    }

    /// The source's document is never locked while the destination's is taken.
    QabObjBody QabObjCopyRec(QabObj source, References references) {
        const DepthGuard guard(depth_, limit::nesting + 1, error::ObjectTooComplex);
        if (isArray(source)) {
            ArrayBody elements = elementsOf(source);
            for (QabObj& element : elements) element = copyMember(element, references);
            return elements;
        }
        if (isDictOrStream(source)) {
            std::vector<DictPair> pairs = pairsOf(source);
            for (DictPair& pair : pairs) pair.value = copyMember(pair.value, references);
            std::erase_if(pairs, [](const DictPair& pair) { return pair.value.bits == 0; });
            return DictBody(std::move(pairs));
        }
        const LockedBody locked(source);
        if (const auto* string = locked.as<StringBody>()) return *string;
        return locked.as<QabObj>() ? *locked.as<QabObj>() : nullObj;
    }

    QabDoc destination_;
    References references_;
    CopyTable& table_;
    std::deque<Unfilled> unfilled_;
    int depth_ = 0;
};

QabObj copyAfresh(QabObj source, QabDoc destination, References references) {
    CopyTable table;
    return Copier(destination, references, table).copy(source);
}

}  // namespace

QabObj QabCopyTblLookup(QabObj source, QabDoc destination) {
    require(QabDocIndexOf(destination).has_value());
    return Copier(destination, References::Copy, destination->copyTable).copy(source);
}

QabObj QabObjCopyAll(QabDoc destination, QabObj source) {
    return copyAfresh(source, destination, References::CopyExceptInStreams);
}

QabObj QabObjCopyDirect(QabDoc destination, QabObj source) {
    return handle::isDirectComposite(source) ? copyAfresh(source, destination, References::Share) : source;
}

QabObj storableIn(QabDoc doc, QabObj object) {
    const QabDoc owner = QabObjGetDocOrNull(object);
    return owner && owner != doc ? QabObjCopy(object, doc, /*deep=*/true) : QabObjCopyDirect(doc, object);
}

QabObj directCopyOf(QabObj source) {
    const QabDoc doc = QabObjGetDocOrNull(source);
    CopyTable unused;
    return doc ? Copier(doc, References::Share, unused).copyDirect(source, References::Share) : source;
}

}  // namespace nimbrel

using namespace nimbrel;

QabObj QabObjCopy(QabObj source, QabDoc destination, QUBool deep) {
    return guarded([&] { return copyAfresh(source, destination, deep ? References::Copy : References::ShareOrDrop); });
}

QabObj QabObjCopyEx1(QabObj source, QabDoc destination) {
    return guarded([&] {
        const QabDoc origin = QabObjGetDoc(source);
        require(origin != destination);
        return Copier(destination, References::Copy, origin->copyTable).copy(source);
    });
}

void QabObjClearCopyTbl(QabDoc doc) {
    if (doc) doc->copyTable.clear();
}
