#include "features/structure/one_or_many.h"

#include <algorithm>

#include "support/error.h"

namespace nimbrel {

OneOrMany::OneOrMany(QabObj owner, QUAtom key, SingleTest isSingle) : owner_(owner), key_(key), isSingle_(isSingle) {}

bool OneOrMany::isWellFormed() const { return !isSingle_ || isNull(value()) || isArray(value()) || isSingle_(value()); }

int32_t OneOrMany::size() const {
    if (isArray(value())) return int32_t(lengthOf(value()));
    return !isNull(value()) && isWellFormed() ? 1 : 0;
}

QabObj OneOrMany::at(int32_t index, QUErrorCode code) const {
    require(index >= 0 && index < size(), code);
    return isArray(value()) ? nimbrel::at(value(), index) : value();
}

std::optional<int32_t> OneOrMany::find(QabObj member) const {
    if (!isArray(value())) return size() == 1 && QabObjEqual(value(), member) ? std::optional(0) : std::nullopt;
    const int32_t index = QDArrayFindObj(value(), member);
    return index >= 0 ? std::optional(index) : std::nullopt;
}

void OneOrMany::insert(QabObj member, int32_t after) {
    require(isWellFormed(), error::BadStructure);
    const QabObj former = value();
    if (isNull(former)) return QabDictPut(owner_, key_, member);
    if (!isArray(former)) {
        // A direct object has to leave one container before it can enter another.
        QabDictPut(owner_, key_, makeArray(QabObjGetDoc(owner_)));
        append(value(), former);
    }
    QabArrayInsert(value(), std::min(after, size()) + 1, member);
}

void OneOrMany::appendIfAbsent(QabObj member) {
    if (!find(member)) insert(member, size());
}

void OneOrMany::replace(int32_t index, QabObj member) {
    if (isArray(value()))
        QabArrayPut(value(), index, member);
    else
        QabDictPut(owner_, key_, member);
}

bool OneOrMany::remove(QabObj member) {
    const std::optional<int32_t> index = find(member);
    if (!index) return false;
    if (size() == 1)
        QabDictRemove(owner_, key_);
    else
        QabArrayRemoveNth(value(), *index);
    return true;
}

bool OneOrMany::removeAndCollapse(QabObj member) {
    if (!remove(member)) return false;
    QDSCollapseSingle();
    return true;
}

void OneOrMany::removeAll(const LeavingObjects& leaving) {
    if (isArray(value())) leaving.takeOutOf(value());
    if (isArray(value()) ? lengthOf(value()) == 0 : leaving.contains(value())) return QabDictRemove(owner_, key_);
    QDSCollapseSingle();
}

void OneOrMany::keepOnly(const std::vector<bool>& keep) {
    if (std::ranges::count(keep, true) == 0) return QabDictRemove(owner_, key_);
    keepElements(value(), keep);
    QDSCollapseSingle();
}

void OneOrMany::QDSCollapseSingle() {
    if (lengthOf(value()) != 1) return;
    const QabObj member = at(0);
    QabArrayRemoveNth(value(), 0);
    QabDictPut(owner_, key_, member);
}

}  // namespace nimbrel
