// Walks over what objects hold: reachability, and the size of their written form.
#include "objects/copy.h"
#include "objects/document_record.h"
#include "support/checked.h"
#include "support/format.h"

namespace nimbrel {
namespace {

/// Appends the references that the body of `object` holds at any depth.
void collectFromBody(QabDocRec& doc, QabObj object, std::vector<QabObj>& references) {
    // A list of pending objects replaces recursion, so deep nesting cannot exhaust the stack. No
    // visited set is needed, as a direct composite has a single container.
    for (std::vector<QabObj> pending{object}; !pending.empty();) {
        const QabObjBody* body = findBody(doc, pending.back());
        pending.pop_back();
        if (!body) continue;
        forEachMember(*body, [&](QabObj member) {
            if (handle::isIndirect(member)) references.push_back(member);
            if (handle::isDirectComposite(member)) pending.push_back(member);
        });
    }
}

/// By object number, the leaves of a page tree.
std::vector<bool> QabPageTreeMark(QabObj root, uint32_t objectCount) {
    std::vector<bool> leaves(objectCount);
    VisitedSet visited;
    for (std::vector<QabObj> pending{root}; !pending.empty();) {
        const QabObj node = pending.back();
        pending.pop_back();
        const QabObj kids = get(node, atom::Kids);
        if (lengthOf(kids) == 0) {
            // A node whose Kids is missing or empty counts as a leaf, whatever its Type says. A
            // direct node has no number to record.
            if (handle::isIndirect(node) && handle::number(node) < objectCount) leaves[handle::number(node)] = true;
        } else if (visited.insert(kids)) {
            // Reached once for each Kids array, so a tree that leads back into itself still ends.
            std::ranges::copy(elementsOf(kids), std::back_inserter(pending));
        }
    }
    return leaves;
}

uint32_t QabObjTextLenInt(int64_t value) { return uint32_t(std::to_string(value).size()); }

uint32_t QabObjTextLenReal(float value) {
    std::string text = formatted("%.4f", value);
    while (text.ends_with('0')) text.pop_back();
    // The point stops the removal of zeros and is then left out of the count: 100 gives
    // "100.0000", then "100.", and counts 3; 0.5 gives "0.5" and counts 3 too.
    return uint32_t(text.size() - text.ends_with('.'));
}

class TextMeter {
public:
    uint32_t measure(QabObj object, bool top) {
        constexpr uint32_t referenceFrame = 4;
        constexpr uint32_t definitionFrame = 14;
        if (!handle::isIndirect(object)) return measureBody(object, top);
        const uint32_t label = QabObjTextLenInt(handle::number(object)) + QabObjTextLenInt(handle::generation(object));
        // A reference to object 12 of generation 0 counts 2 + 1 + 4 = 7, however large the object
        // is. Only the top object adds its body, so cycles of references cannot recurse.
        return label + (top ? definitionFrame + measureBody(object, top) : referenceFrame);
    }

private:
    uint32_t measureBody(QabObj object, bool top) {
        constexpr uint32_t streamFrame = 20;
        // Throws when direct members nest too deeply. A stream takes one level for itself and
        // another for its dictionary.
        const DepthGuard guard(depth_, limit::nesting + 2, error::ObjectTooComplex);
        uint32_t length = 0;
        switch (kindOf(object)) {
            case QabInteger: return QabObjTextLenInt(*asInt(object)) + 1;
            case QabReal: return QabObjTextLenReal(*asNumber(object)) + 1;
            // sizeof includes the terminating zero, which stands in for the 1 that numbers add:
            // true counts 5. An array of 1 and true thus counts 2 + 5 + 2 = 9.
            case QabBoolean: return *asBool(object) ? sizeof "true" : sizeof "false";
            case QabName: return uint32_t(atomName(*asName(object)).size()) + 1;
            case QabString: return uint32_t(asString(object)->size()) + 2;
            case QabArray:
                for (const QabObj element : elementsOf(object)) length += measure(element, /*top=*/false);
                return length + 2;
            case QabDict:
                for (const auto& [key, value] : pairsOf(object))
                    length += measure(makeName(key), /*top=*/false) + measure(value, /*top=*/false);
                return length + 4;
            case QabStream:
                // Without an integer Length the data itself has to be measured, in its raw form.
                length = isInteger(get(object, atom::Length)) ? QabStreamLength(object)
                                                              : QabStreamMeasure(object, QabOpenInternalRaw);
                return measureBody(QabStreamDict(object), /*top=*/true) + streamFrame + length;
            default: return top ? 0 : sizeof "null";
        }
    }

    int depth_ = 0;
};

}  // namespace

void QabDocCollectRefs(QabObj object, std::vector<QabObj>& references) {
    if (handle::isIndirect(object)) return references.push_back(object);
    const LockedBody locked(object);
    if (locked.body()) collectFromBody(locked.doc(), object, references);
}

std::vector<QabObj> indirectObjectsFrom(QabObj start) {
    std::vector<QabObj> found, pending;
    VisitedSet visited;
    for (QabDocCollectRefs(start, pending); !pending.empty();) {
        const QabObj object = pending.back();
        pending.pop_back();
        const LockedBody locked(object);
        // Null objects are left out before doc() is needed. An object can be pending several
        // times, and the visited set lets only the first through.
        if (isNull(object) || !visited.insert(object)) continue;
        found.push_back(object);
        collectFromBody(locked.doc(), object, pending);
    }
    return found;
}

std::vector<bool> QabDocMarkReachable(QabDoc doc) {
    const DocLock lock(doc->lock);
    return QabDocMarkReachable(doc, doc->trailer.info);
}

std::vector<bool> QabDocMarkReachable(QabDoc doc, QabObj info, const std::function<void(uint32_t number)>& meet) {
    const DocLock lock(doc->lock);
    std::vector<bool> reachable(doc->entries.count());
    const std::vector<bool> pages = QabPageTreeMark(get(doc->trailer.root, atom::Pages), doc->entries.count());
    std::vector<QabObj> pending;
    QabDocCollectRefs(doc->trailer.root, pending);
    QabDocCollectRefs(info, pending);
    while (!pending.empty()) {
        const QabObj object = pending.back();
        pending.pop_back();
        const uint32_t number = handle::number(object);
        // The range test must come first, as the number indexes both vectors.
        if (number >= reachable.size() || reachable[number]) continue;
        // A page outside the page tree is neither marked nor followed, so a mere link to it does
        // not keep it or what it holds reachable.
        if (!pages[number] && getName(object, atom::Type) == atom::Page) continue;
        // This comes before the null test, so meet also hears of null objects. As those stay
        // unmarked, it can hear of the same number more than once.
        if (meet) meet(number);
        if (isNull(object)) continue;
        reachable[number] = true;
        collectFromBody(*doc, object, pending);
    }
    return reachable;
}

uint32_t QabObjTextLength(QabObj object) { return TextMeter().measure(object, /*top=*/true); }

}  // namespace nimbrel
