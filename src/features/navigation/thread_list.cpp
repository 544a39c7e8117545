// The catalog's list of article threads.

#include "document/document.h"
#include "document/entries.h"
#include "features/navigation/beads.h"
#include "support/atoms.h"
#include "support/plugins/notifications.h"

namespace nimbrel {
namespace {

QabObj threadsOf(QDDoc doc) { return get(catalogOf(doc), atom::Threads); }

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

int32_t QDDocGetNumThreads(QDDoc doc) {
    return guarded([&] { return valueOr(0, [&] { return int32_t(lengthOf(threadsOf(doc))); }); });
}

QabObj QDDocGetThread(QDDoc doc, int32_t index) {
    return guarded([&] { return at(threadsOf(doc), size_t(index)); });
}

int32_t QDDocGetThreadIndex(QDDoc doc, QabObj thread) {
    return guarded([&] { return QDArrayFindObj(threadsOf(doc), thread); });
}

void QDDocAddThread(QDDoc doc, int32_t index, QabObj thread) {
    guarded([&] {
        require(QDDocIsRegistered(doc));
        if (!isArray(threadsOf(doc)))
            QabDictPut(catalogOf(doc), atom::Threads, QabNewArray(doc->objects, /*indirect=*/true, 1));
        QabArrayInsert(threadsOf(doc), index, thread);
        Notify_PDDocDidAddThread(doc, thread);
    });
}

void QDDocRemoveThread(QDDoc doc, int32_t index) {
    guarded([&] {
        const auto remove = [&] {
            destroyBeadsOf(QDDocGetThread(doc, index));
            QabArrayRemoveNth(threadsOf(doc), index);
        };
        runAnnounced([&] { Notify_PDDocWillRemoveThread(doc, index); }, remove,
                     [&](QUErrorCode) { Notify_PDDocDidRemoveThread(doc, index); });
    });
}
