/*
 * Lists the numbers of the objects that can be reached from a starting object, through direct and
 * indirect containers alike. There is one mark for each object number, and it lasts as long as the
 * collector, so what one call has listed is no longer new to the next. The order of calls
 * therefore decides which list an object goes to.
 */
#include "save/linearized/collector.h"

#include "objects/document.h"
#include "objects/handle.h"

namespace nimbrel {

Collector::Collector(QabDoc objects) : marks_(QabDocGetObjCount(objects)) {}

Collector::Mark* Collector::markOf(QabObj object) {
    const bool exists = handle::isIndirect(object) && handle::number(object) < marks_.size() && !isNull(object);
    return exists ? &marks_[handle::number(object)] : nullptr;
}

void Collector::setAside(QabObj object) {
    if (Mark* mark = markOf(object)) *mark = Mark::SetAside;
}

bool Collector::listIfNew(QDSaveIdList& list, QabObj object) {
    Mark* mark = markOf(object);
    if (!mark || *mark != Mark::New) return false;
    *mark = Mark::Met;
    list.push_back(handle::number(object));
    return true;
}

void Collector::listAgain(QDSaveIdList& list, QabObj object) {
    Mark* mark = markOf(object);
    if (!mark || *mark == Mark::SetAside) return;
    *mark = Mark::Met;
    list.push_back(handle::number(object));
}

// An object met before may be listed again but is not looked into again, which ends the walk where
// objects refer to each other.
void Collector::collect(QDSaveIdList& list, QabObj object, Repeats repeats,
                        std::initializer_list<QUAtom> excludedKeys) {
    const auto meet = [&](QabObj member) {
        if (handle::isDirectComposite(member) || listIfNew(list, member))
            pending_.push_back(member);
        else if (repeats == Repeats::List)
            listAgain(list, member);
    };

    // All members of a container are listed before the first of them is looked into.
    std::span<const QUAtom> excluded = excludedKeys;
    // The excluded keys are cleared after the first round, so they hold for the starting object
    // alone.
    for (pending_ = {object}; !pending_.empty(); excluded = {}) {
        const QabObj container = pending_.back();
        pending_.pop_back();
        const size_t firstMember = pending_.size();
        for (const QabObj element : elementsOf(container)) meet(element);
        for (const auto& [key, value] : pairsOf(container))
            if (std::ranges::find(excluded, key) == excluded.end()) meet(value);
        // The stack is taken from its end, so the members are reversed to be visited first to
        // last.
        std::reverse(pending_.begin() + firstMember, pending_.end());
    }
}

void Collector::listAndCollect(QDSaveIdList& list, QabObj object) {
    listIfNew(list, object);
    collect(list, object);
}

}  // namespace nimbrel
