// Compares objects by content, and the objects of two revisions of a file.
#include "objects/copy.h"
#include "objects/document_record.h"
#include "objects/same_content.h"
#include "support/checked.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

class Comparer {
public:
    // The two objects may themselves be indirect and are compared by what they hold, while their
    // members are compared as references. Each level of direct nesting adds to `depth_`, and too
    // many levels end in an error instead of an exhausted stack.
    bool equal(QabObj a, QabObj b) {
        const DepthGuard guard(depth_, limit::nesting + 1, error::ObjectTooComplex);
        if (kindOf(a) != kindOf(b)) return false;
        switch (kindOf(a)) {
            case QabNull: return true;
            case QabInteger: return asInt(a) == asInt(b);
            case QabReal: return realsEqual(a, b);
            case QabBoolean: return asBool(a) == asBool(b);
            case QabName: return asName(a) == asName(b);
            case QabString: return asString(a) == asString(b);
            case QabArray:
                return std::ranges::equal(elementsOf(a), elementsOf(b),
                                          [&](QabObj x, QabObj y) { return equalMembers(x, y); });
            case QabDict:
                // Equal lengths and a lookup by key make the order of the pairs irrelevant: << /A
                // 1 /B 2 >> equals << /B 2 /A 1 >>.
                return QabDictLength(a) == QabDictLength(b) && std::ranges::all_of(pairsOf(a), [&](DictPair pair) {
                           return equalMembers(get(a, pair.key), get(b, pair.key));
                       });
            // Streams end here, so two of them never compare equal, not even a stream with itself.
            // A caller that wants more has to treat streams first, as `isMerelyRepaired` does.
            default: return false;
        }
    }

private:
    bool equalMembers(QabObj a, QabObj b) {
        // References are not followed, which ends the recursion where objects refer to each other
        // in a circle. If object 5 is the integer 7, then 5 0 R still differs from a direct 7.
        if (handle::isIndirect(a) != handle::isIndirect(b)) return false;
        return handle::isIndirect(a) ? kindOf(a) == kindOf(b) && handle::number(a) == handle::number(b) : equal(a, b);
    }

    int depth_ = 0;
};

/// What the cross-reference data say of one number. Equal places in two revisions mean equal bytes.
struct Definition {
    struct Place {
        uint32_t position = 0;
        /// Within an object stream.
        uint32_t index = 0;

        bool operator==(const Place&) const = default;
    };

    Place place;
    uint16_t flags = 0;
};

/// Whether an object that is marked as changed since its file was read is still the same. What the library repairs in
/// one revision it repairs in the other too.
bool isMerelyRepaired(QabObj current, QabObj old) {
    // Two streams are judged without reading their data: neither may have data from the caller,
    // and both must start at the same position and have equal dictionaries.
    if (!isStream(current) || !isStream(old)) return QabObjCompare(current, old);
    const QabStreamSource first = QabStreamGetSource(current);
    const QabStreamSource second = QabStreamGetSource(old);
    return !first.madeByCaller() && !second.madeByCaller() && first.position == second.position &&
           QabObjCompare(first.dictionary, second.dictionary);
}

Definition definitionOf(QabDoc doc, uint32_t number) {
    const DocLock lock(doc->lock);
    const QabObjEntry* entry = doc->entries.find(number);
    // A number without an entry gets position 0 and no flags, so callers see it as not `Used`.
    if (!entry) return {};
    return {{filePositionOf(*doc, *entry), entry->inObjectStream() ? entry->index : 0}, entry->flags};
}

bool isReplaced(uint32_t number, QabDoc before, QabDoc after) {
    const QabObj old = QabDocGetObjByID(before, number);
    const QabObj current = QabDocGetObjByID(after, number);
    const bool bothExist = old.bits != 0 && current.bits != 0;
    // An equal place settles the matter without a comparison. Otherwise the content decides, and a
    // stream at another place counts as replaced, since streams never compare equal.
    if (bothExist && definitionOf(before, number).place == definitionOf(after, number).place) return false;
    return !QabObjCompare(current, old);
}

/// Half-open ranges of file positions.
struct Span {
    int64_t start, end;

    bool holds(int64_t position) const { return position >= start && position < end; }
};

// The array holds pairs of start and length, and `index` is where a pair begins. [0 840 960 240]
// gives 0 to 840 for index 0 and 960 to 1200 for index 2. The sum is taken in 64 bits.
Span signedSpan(QabObj byteRange, int32_t index) {
    const int64_t start = QabIntegerValue(QabArrayGet(byteRange, index));
    return {start, start + QabIntegerValue(QabArrayGet(byteRange, index + 1))};
}

std::vector<XrefSubsection> subsectionsOf(QabDoc doc) {
    // Returns a copy made under the lock, so that the caller can go through it while other calls
    // lock and load objects.
    const DocLock lock(doc->lock);
    return doc->file.subsections;
}

}  // namespace

bool haveSameData(Stream& first, Stream& second) {
    for (;;) {
        const ByteView left = first.peek(), right = second.peek();
        // The two streams may hand out pieces of different sizes, so only the shorter length is
        // compared and consumed. With 4096 and 1000 bytes at hand, 3096 of the first wait for the
        // next round.
        const size_t count = std::min(left.size(), right.size());
        if (count == 0) return left.empty() && right.empty();
        if (!std::ranges::equal(left.first(count), right.first(count))) return false;
        first.consume(count);
        second.consume(count);
    }
}

bool QabObjCompare(QabObj a, QabObj b) { return Comparer().equal(a, b); }

}  // namespace nimbrel

using namespace nimbrel;

uint32_t QabStringHasChanged(QabObj a, QabObj b) {
    return guarded([&] {
        require(QabObjGetDocOrNull(a) && QabObjGetDocOrNull(b), error::InvalidObject);
        // One string against another kind is an error, while two objects that are both no strings
        // count as changed.
        require(isString(a) == isString(b), error::ExpectedString);
        return !isString(a) || asString(a) != asString(b);
    });
}

QUBool QabStreamDataHasChanged(QabObj a, QabObj b) {
    return guarded([&] {
        const QabStreamSource first = QabStreamGetSource(a);
        const QabStreamSource second = QabStreamGetSource(b);
        const bool bothFromFile =
            first.file == QabDocGetFile(documentOf(a)) && second.file == QabDocGetFile(documentOf(b));
        // Saves reading the data. It rests on the two files being revisions of one, where an equal
        // position means equal bytes.
        if (bothFromFile && first.position == second.position) return false;
        return !haveSameData(*openStream(a), *openStream(b));
    });
}

uint32_t* QabDocGetModifiedObj(QabDoc doc, QabDoc base, int32_t* count) {
    return guarded([&] {
        require(doc && base && count);
        *count = 0;
        const std::vector<bool> reachable = QabDocMarkReachable(doc);
        const QabObj encrypt = QabDocGetEncryptDict(base);
        std::vector<uint32_t> modified;
        // Goes through the numbers of `base` only, so an object that is new in `doc` is not
        // reported. The result is in ascending order.
        for (uint32_t number = 1, end = fileObjectCount(base); number < end; ++number) {
            const Definition old = definitionOf(base, number);
            if (!(old.flags & QabObjEntry::Used) || (old.flags & QabObjEntry::XrefStream)) continue;
            if (handle::isIndirect(encrypt) && number == handle::number(encrypt)) continue;
            const Definition current = definitionOf(doc, number);
            const auto isEdited = [&] {
                return reachable[number] && current.flags & QabObjEntry::Changed &&
                       !isMerelyRepaired(QabDocGetObjByNum(doc, number), QabDocGetObjByNum(base, number));
            };
            // The bounds test comes first because `reachable` is indexed by the numbers of `doc`.
            // A different place is enough by itself; an edit in memory counts only if the object
            // can still be reached and its content differs.
            if (number >= fileObjectCount(doc) || current.place != old.place || isEdited()) modified.push_back(number);
        }
        // No changes give a null array and a count of 0. The count is set after the array exists,
        // so a failure leaves it at 0.
        uint32_t* numbers = modified.empty() ? nullptr : arrayForHost(modified);
        *count = int32_t(modified.size());
        return numbers;
    });
}

QUBool QabDocCheckHideAndReplace(QabObj byteRange, QabDoc signedDoc, QabDoc doc) {
    return guarded([&] {
        require(signedDoc && doc);
        const Span first = signedSpan(byteRange, 0);
        const Span second = signedSpan(byteRange, 2);
        for (const XrefSubsection& subsection : subsectionsOf(doc)) {
            // Cross-reference data inside the signed part are passed over. With a signed end of
            // 1200, a subsection at 1500 is examined, and if object 12 now lies at 500, within the
            // signed bytes, it is compared with the object 12 of `signedDoc`.
            if (subsection.position < second.end) continue;
            for (uint32_t number = std::max(subsection.first, 1u); number < subsection.first + subsection.count;
                 ++number) {
                const uint32_t position = definitionOf(doc, number).place.position;
                if ((first.holds(position) || second.holds(position)) && isReplaced(number, signedDoc, doc))
                    return true;
            }
        }
        return false;
    });
}

QUBool QabDocObjIsWithinRange(QabObj object, const int32_t* bounds, int32_t count) {
    return guarded([&] {
        if (!bounds || count <= 0) return false;
        require(count % 2 == 0);
        if (!handle::isIndirect(object) || isNull(object)) return false;
        const Definition definition = definitionOf(documentOf(object), handle::number(object));
        // Once an object has changed in memory, its position in the file says nothing about its
        // present content.
        if (definition.flags & QabObjEntry::Changed) return false;
        for (int32_t i = 0; i < count; i += 2) {
            // Each pair holds two positions, not a start and a length, and they may come in either
            // order: 900, 100 covers 100 up to 899.
            const Span span{std::min(bounds[i], bounds[i + 1]), std::max(bounds[i], bounds[i + 1])};
            if (span.holds(definition.place.position)) return true;
        }
        return false;
    });
}
