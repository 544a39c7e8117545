// Copying, comparing and merging cabinets.
#include <nimbrel/text.h>

#include <algorithm>
#include <cmath>

#include "support/cabinets/cabinet.h"

namespace nimbrel {
namespace {

enum class Doubles { Exact, Near };

bool areEqual(const CabValue& first, const CabValue& second, Doubles doubles) {
    if (first.index() != second.index()) return false;
    using std::get;
    switch (first.index()) {
        case QUCabBool: return get<QUCabBool>(first) == get<QUCabBool>(second);
        case QUCabInt: return get<QUCabInt>(first) == get<QUCabInt>(second);
        case QUCabUns: return get<QUCabUns>(first) == get<QUCabUns>(second);
        case QUCabAtom: return get<QUCabAtom>(first) == get<QUCabAtom>(second);
        case QUCabString: return std::string_view(get<QUCabString>(first).get()) == get<QUCabString>(second).get();
        case QUCabText: return QUTextCmp(get<QUCabText>(first), get<QUCabText>(second)) == 0;
        case QUCabBinary: return get<QUCabBinary>(first).bytes() == get<QUCabBinary>(second).bytes();
        case QUCabPointer: return get<QUCabPointer>(first).pointer == get<QUCabPointer>(second).pointer;
        case QUCabCabinet: return QUCabEqual(get<QUCabCabinet>(first), get<QUCabCabinet>(second));
        case QUCabDouble: {
            const double one = get<QUCabDouble>(first), other = get<QUCabDouble>(second);
            return one == other || (doubles == Doubles::Near && std::abs(one - other) < 1e-6);
        }
        default: return true;
    }
}

void copyEntry(QUCab from, const char* key, QUCab to) {
    switch (QUCabGetType(from, key)) {
        case QUCabBool: QUCabPutBool(to, key, QUCabGetBool(from, key, 0)); break;
        case QUCabInt: QUCabPutInt(to, key, QUCabGetInt(from, key, 0)); break;
        case QUCabUns: QUCabPutUns(to, key, QUCabGetUns(from, key, 0)); break;
        case QUCabAtom: QUCabPutAtom(to, key, QUCabGetAtom(from, key, 0)); break;
        case QUCabDouble: QUCabPutDouble(to, key, QUCabGetDouble(from, key, 0)); break;
        case QUCabString: QUCabPutString(to, key, QUCabGetStringCopy(from, key)); break;
        case QUCabText: QUCabPutText(to, key, QUTextDup(QUCabGetText(from, key))); break;
        case QUCabCabinet: QUCabPutCab(to, key, QUCabDup(QUCabGetCab(from, key))); break;
        case QUCabNull: QUCabPutNull(to, key); break;
        case QUCabBinary: {
            uint32_t length = 0;
            void* data = QUCabGetBinaryCopy(from, key, &length);
            QUCabPutBinary(to, key, data, length);
            break;
        }
        case QUCabPointer: {
            const CabPointer stored = std::get<QUCabPointer>(*from->find(key));
            QUCabPutPointerRaw(to, key, stored.type, stored.pointer, QUCabGetPointerDestroyProc(from, key));
            break;
        }
    }
}

bool mungeRemoves(int32_t operation, const CabValue& own, const CabValue& given) {
    switch (operation) {
        case QUCabMungeRemove: return true;
        case QUCabMungeRemoveEqual: return areEqual(own, given, Doubles::Exact);
        case QUCabMungeRemoveDifferent: return own.index() == given.index() && !areEqual(own, given, Doubles::Exact);
        case QUCabMungeRemoveNulls: return given.index() == QUCabNull;
        default: return false;
    }
}

bool mungeCopies(int32_t operation, bool present) {
    return operation == QUCabMungeCopy || operation == (present ? QUCabMungeCopyPresent : QUCabMungeCopyAbsent);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QUCabMunge(QUCab cab, QUCab keys, int32_t operation) {
    if (operation == QUCabMungeRemoveUnknown || operation < 0 || operation > QUCabMungeRemoveNulls) return;
    guarded([&] {
        const QUCabRec& target = liveCabinet(cab);
        for (const std::string_view key : liveCabinet(keys).keysInWalkOrder()) {
            const CabValue *own = target.find(key), *given = keys->find(key);
            if (mungeCopies(operation, own))
                copyEntry(keys, key.data(), cab);
            else if (own && given && mungeRemoves(operation, *own, *given))
                QUCabRemove(cab, key.data());
        }
    });
}

void QUCabCopy(QUCab source, QUCab destination) {
    if (source && destination) QUCabMunge(destination, source, QUCabMungeCopy);
}

QUCab QUCabDup(QUCab cab) {
    return guarded([&] {
        CabPtr copy(QUCabNew());
        QUCabCopy(cab, copy.get());
        return copy.release();
    });
}

QUBool QUCabEqual(QUCab first, QUCab second) {
    return guarded([&] {
        return std::ranges::equal(
            liveCabinet(first).entries, liveCabinet(second).entries, [](const auto& one, const auto& other) {
                return one.first == other.first && areEqual(one.second, other.second, Doubles::Near);
            });
    });
}

QUBool QUCabValueEqual(QUCab first, const char* firstKey, QUCab second, const char* secondKey) {
    return guarded([&] {
        const int32_t kind = QUCabGetType(first, firstKey);
        if (kind != QUCabGetType(second, secondKey)) return false;
        return kind == QUCabNoKind || areEqual(*first->find(firstKey), *second->find(secondKey), Doubles::Near);
    });
}
