// Article threads (ISO 32000-1, 12.4.3).
#include <nimbrel/articles.h>
#include <nimbrel/notifications.h>

#include "document/document.h"
#include "document/entries.h"
#include "objects/access.h"
#include "support/memory.h"

using namespace nimbrel;

QDThread QDThreadNew(QDDoc doc) {
    return guarded([&] { return makeIndirectDict(QDDocGetQabDoc(doc)); });
}

void QDThreadDestroy(QDThread thread) {
    guarded([&] { QabObjDestroy(QDThreadFromQabObj(thread)); });
}

QUBool QDThreadIsValid(QDThread thread) { return QabObjGetType(thread) != QabNull; }

QDThread QDThreadFromQabObj(QabObj object) {
    return guarded([&] {
        require(QDThreadIsValid(object), error::BadThread);
        return object;
    });
}

QabObj QDThreadGetQabObj(QDThread thread) { return thread; }

QDBead QDThreadGetFirstBead(QDThread thread) {
    return guarded([&] { return QabDictGet(QDThreadFromQabObj(thread), atom::F); });
}

void QDThreadSetFirstBead(QDThread thread, QDBead bead) {
    guarded([&] {
        const QDBead former = QDThreadGetFirstBead(thread);
        if (QabObjEqual(former, bead)) return;
        if (isDict(former)) QabDictRemove(former, atom::T);
        QabDictPut(thread, atom::F, bead);
        QabDictPut(bead, atom::T, thread);
    });
}

int32_t QDThreadGetInfo(QDThread thread, const char* key, char* buffer, int32_t size) {
    return guarded([&] {
        return valueOr(0, [&] {
            return copyOrMeasure(asString(QabDictGetKeyString(get(thread, atom::I), key)).value_or(""), buffer, size);
        });
    });
}

void QDThreadSetInfo(QDThread thread, const char* key, const char* bytes, int32_t length) {
    guarded([&] {
        require(key != nullptr);
        putString(obtainDict(QDThreadFromQabObj(thread), atom::I), atomOf(key), bytes ? bytes : "", bytes ? length : 0);
        Notify_PDThreadDidChange(thread);
    });
}
