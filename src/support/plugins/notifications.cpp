#include "support/plugins/notifications.h"

#include <algorithm>
#include <array>
#include <memory_resource>
#include <mutex>
#include <vector>

#include "support/ownership.h"

namespace nimbrel {
namespace {

struct QUNotifyNode {
    void* owner;
    QUProc procedure;
    void* clientData;

    bool operator==(const QUNotifyNode&) const = default;
};

class Registry {
public:
    void add(int32_t id, const QUNotifyNode& node) {
        const std::lock_guard lock(lock_);
        newestFirst_[id].insert(newestFirst_[id].begin(), node);
    }

    void remove(int32_t id, const QUNotifyNode& node) {
        const std::lock_guard lock(lock_);
        auto& nodes = newestFirst_[id];
        if (const auto found = std::ranges::find(nodes, node); found != nodes.end()) nodes.erase(found);
    }

    void clear() {
        const std::lock_guard lock(lock_);
        newestFirst_.fill({});
    }

    std::pmr::vector<QUNotifyNode> snapshot(int32_t id, std::pmr::memory_resource& room) {
        const std::lock_guard lock(lock_);
        return {newestFirst_[id].begin(), newestFirst_[id].end(), &room};
    }

    bool holds(int32_t id, const QUNotifyNode& node) {
        const std::lock_guard lock(lock_);
        return std::ranges::count(newestFirst_[id], node) != 0;
    }

private:
    std::mutex lock_;
    std::array<std::vector<QUNotifyNode>, QUNotifyIdCount> newestFirst_;
};

bool isValidId(int32_t id) { return id >= 0 && id < QUNotifyIdCount; }

enum class ClientData { Passed, Withheld };

/// Procedures run without the lock and may register or remove others; one that was removed meanwhile is not called.
template <ClientData clientData = ClientData::Passed, class... Argument>
void dispatch(int32_t id, Argument... arguments) {
    const auto call = [&](const QUNotifyNode& node) {
        if constexpr (clientData == ClientData::Passed)
            reinterpret_cast<void (*)(Argument..., void*)>(node.procedure)(arguments..., node.clientData);
        else
            reinterpret_cast<void (*)(Argument...)>(node.procedure)(arguments...);
    };
    const LossWatch toldToNobody;  // What a host's procedure meets is not the call's affair.
    attempt([&] {
        // The library listens too, and has to hear of changes also when there is no memory.
        std::array<QUNotifyNode, 16> usualRoom;
        std::pmr::monotonic_buffer_resource room(usualRoom.data(), sizeof usualRoom);
        auto& registry = immortal<Registry>();
        for (const QUNotifyNode& node : registry.snapshot(id, room))
            if (registry.holds(id, node))
                attempt([&] {
                    const HostTurn turn;
                    call(node);
                });
    });
}

}  // namespace

void QUNotifyFin() { immortal<Registry>().clear(); }

}  // namespace nimbrel

using namespace nimbrel;

void __QVAppRegisterNotification(int32_t id, void* owner, QUProc procedure, void* clientData) {
    if (isValidId(id) && procedure) guarded([&] { immortal<Registry>().add(id, {owner, procedure, clientData}); });
}

void __QVAppUnregisterNotification(int32_t id, void* owner, QUProc procedure, void* clientData) {
    if (isValidId(id)) immortal<Registry>().remove(id, {owner, procedure, clientData});
}

void Notify_QVAppDidInitialize() { dispatch(QUNotifyQVAppDidInitialize); }
void Notify_QVAppWillQuit() { dispatch(QUNotifyQVAppWillQuit); }
void Notify_QVAppFrontDocDidChange(void* a) { dispatch(QUNotifyQVAppFrontDocDidChange, a); }
void Notify_QVDocWillOpenFromFile(void* a, void* b) { dispatch(QUNotifyQVDocWillOpenFromFile, a, b); }
void Notify_QVDocDidOpen(void* a, int32_t b) { dispatch(QUNotifyQVDocDidOpen, a, b); }
void Notify_QVDocDidActivate(void* a) { dispatch(QUNotifyQVDocDidActivate, a); }
void Notify_QVDocDidDeactivate(void* a) { dispatch(QUNotifyQVDocDidDeactivate, a); }
void Notify_QVDocWillClose(void* a) { dispatch(QUNotifyQVDocWillClose, a); }
void Notify_QVDocDidClose(void* a) { dispatch(QUNotifyQVDocDidClose, a); }
void Notify_QVDocWillClearSelection(void* a, int32_t b, void* c) { dispatch(QUNotifyQVDocWillClearSelection, a, b, c); }
void Notify_QVDocDidSetSelection(void* a, int32_t b, void* c) { dispatch(QUNotifyQVDocDidSetSelection, a, b, c); }
void Notify_QVDocWillPerformAction(void* a, void* b) { dispatch(QUNotifyQVDocWillPerformAction, a, b); }
void Notify_QVDocDidPerformAction(void* a, void* b, int32_t c) { dispatch(QUNotifyQVDocDidPerformAction, a, b, c); }
void Notify_QVPageViewDidDraw(void* a) { dispatch(QUNotifyQVPageViewDidDraw, a); }
void Notify_QVPageViewDidChange(void* a, int16_t b) { dispatch(QUNotifyQVPageViewDidChange, a, b); }
void Notify_PDDocWillInsertPages(QDDoc doc, int32_t after, QDDoc source, int32_t first, int32_t last) {
    dispatch(QUNotifyPDDocWillInsertPages, doc, after, source, first, last);
}
void Notify_PDDocDidInsertPages(QDDoc doc, int32_t after, QDDoc source, int32_t first, int32_t last,
                                QUErrorCode error) {
    dispatch(QUNotifyPDDocDidInsertPages, doc, after, source, first, last, error);
}
void Notify_PDDocWillReplacePages(QDDoc doc, int32_t first, int32_t last, QDDoc source, int32_t sourceFirst,
                                  int32_t sourceLast) {
    dispatch(QUNotifyPDDocWillReplacePages, doc, first, last, source, sourceFirst, sourceLast);
}
void Notify_PDDocDidReplacePages(QDDoc doc, int32_t first, int32_t last, QDDoc source, int32_t sourceFirst,
                                 int32_t sourceLast, QUErrorCode error) {
    dispatch(QUNotifyPDDocDidReplacePages, doc, first, last, source, sourceFirst, sourceLast, error);
}
void Notify_PDDocWillMovePages(QDDoc doc, int32_t after, int32_t first, int32_t last) {
    dispatch(QUNotifyPDDocWillMovePages, doc, after, first, last);
}
void Notify_PDDocDidMovePages(QDDoc doc, int32_t after, int32_t first, int32_t last, QUErrorCode error) {
    dispatch(QUNotifyPDDocDidMovePages, doc, after, first, last, error);
}
void Notify_PDDocWillDeletePages(QDDoc doc, int32_t first, int32_t last) {
    dispatch(QUNotifyPDDocWillDeletePages, doc, first, last);
}
void Notify_PDDocDidDeletePages(QDDoc doc, int32_t first, int32_t last, QUErrorCode error) {
    dispatch(QUNotifyPDDocDidDeletePages, doc, first, last, error);
}
void Notify_PDDocWillChangePages(QDDoc doc, int16_t kind, int32_t first, int32_t last) {
    dispatch(QUNotifyPDDocWillChangePages, doc, kind, first, last);
}
void Notify_PDDocDidChangePages(QDDoc doc, int16_t kind, int32_t first, int32_t last, QUErrorCode error) {
    dispatch(QUNotifyPDDocDidChangePages, doc, kind, first, last, error);
}
void Notify_PDDocDidChangeThumbs(QDDoc doc) { dispatch(QUNotifyPDDocDidChangeThumbs, doc); }
void Notify_PDDocWillPrintPages(void* a, int32_t b, int32_t c, int32_t d, int16_t e) {
    dispatch(QUNotifyPDDocWillPrintPages, a, b, c, d, e);
}
void Notify_PDDocDidPrintPages(void* a, int32_t b, int32_t c, int32_t d) {
    dispatch(QUNotifyPDDocDidPrintPages, a, b, c, d);
}
void Notify_PDDocWillPrintPage(void* a, int32_t b, void* c) { dispatch(QUNotifyPDDocWillPrintPage, a, b, c); }
void Notify_PDDocDidPrintPage(void* a, int32_t b, void* c, int32_t d) {
    dispatch(QUNotifyPDDocDidPrintPage, a, b, c, d);
}
void Notify_PDDocDidAddThread(QDDoc doc, QabObj thread) { dispatch(QUNotifyPDDocDidAddThread, doc, thread); }
void Notify_PDDocDidRemoveThread(QDDoc doc, int32_t index) { dispatch(QUNotifyPDDocDidRemoveThread, doc, index); }
void Notify_PDDocWillSave(QDDoc doc) { dispatch(QUNotifyPDDocWillSave, doc); }
void Notify_PDDocDidSave(QDDoc doc, QUErrorCode error) { dispatch(QUNotifyPDDocDidSave, doc, error); }
void Notify_PDPageContentsDidChange(QDPage page) { dispatch(QUNotifyPDPageContentsDidChange, page); }
void Notify_PDPageWillAddAnnot(QDPage page, int32_t index, QabObj annot) {
    dispatch(QUNotifyPDPageWillAddAnnot, page, index, annot);
}
void Notify_PDPageDidAddAnnot(QDPage page, QabObj annot, QUErrorCode error) {
    dispatch(QUNotifyPDPageDidAddAnnot, page, annot, error);
}
void Notify_PDPageWillRemoveAnnot(QDPage page, int32_t index) { dispatch(QUNotifyPDPageWillRemoveAnnot, page, index); }
void Notify_PDPageDidRemoveAnnot(QDPage page, int32_t index, QUErrorCode error) {
    dispatch(QUNotifyPDPageDidRemoveAnnot, page, index, error);
}
void Notify_PDAnnotWasCreated(QabObj annot, QDPage page) { dispatch(QUNotifyPDAnnotWasCreated, annot, page); }
void Notify_PDAnnotWillChange(QabObj annot, QUAtom key) { dispatch(QUNotifyPDAnnotWillChange, annot, key); }
void Notify_PDAnnotDidChange(QabObj annot, QUAtom key, QUErrorCode error) {
    dispatch(QUNotifyPDAnnotDidChange, annot, key, error);
}
void Notify_PDThreadDidChange(QabObj thread) { dispatch(QUNotifyPDThreadDidChange, thread); }
void Notify_PDBookmarkWasCreated(QabObj bookmark) { dispatch(QUNotifyPDBookmarkWasCreated, bookmark); }
void Notify_PDBookmarkDidChangePosition(QabObj bookmark) { dispatch(QUNotifyPDBookmarkDidChangePosition, bookmark); }
void Notify_PDBookmarkWillChange(QabObj bookmark, QUAtom key) { dispatch(QUNotifyPDBookmarkWillChange, bookmark, key); }
void Notify_PDBookmarkDidChange(QabObj bookmark, QUAtom key, QUErrorCode error) {
    dispatch(QUNotifyPDBookmarkDidChange, bookmark, key, error);
}
void Notify_PDBookmarkWillDestroy(QabObj bookmark) { dispatch(QUNotifyPDBookmarkWillDestroy, bookmark); }
void Notify_PDBookmarkDidDestroy(QabObj bookmark, QUErrorCode error) {
    dispatch(QUNotifyPDBookmarkDidDestroy, bookmark, error);
}
void Notify_PDDocWillRemoveThread(QDDoc doc, int32_t index) { dispatch(QUNotifyPDDocWillRemoveThread, doc, index); }
void Notify_PDPageContentsDidChangeEx(QDPage page, QUBool flag) {
    dispatch(QUNotifyPDPageContentsDidChangeEx, page, flag);
}
void Notify_QVDocWillOpenFromQDDoc(void* a) { dispatch(QUNotifyQVDocWillOpenFromQDDoc, a); }
void Notify_QVDocDidAddToSelection(void* a, int32_t b, void* c, void* d) {
    dispatch(QUNotifyQVDocDidAddToSelection, a, b, c, d);
}
void Notify_QVDocDidRemoveFromSelection(void* a, int32_t b, void* c, void* d) {
    dispatch(QUNotifyQVDocDidRemoveFromSelection, a, b, c, d);
}
void Notify_QVDocWantsToDie(void* a) { dispatch(QUNotifyQVDocWantsToDie, a); }
void Notify_PDDocWillPrintDoc(void* a, void* b, int32_t c) { dispatch(QUNotifyPDDocWillPrintDoc, a, b, c); }
void Notify_PDDocWillSaveEx(QDDoc doc, void* params) { dispatch(QUNotifyPDDocWillSaveEx, doc, params); }
void Notify_QVDocWillPrint(void* a) { dispatch(QUNotifyQVDocWillPrint, a); }
void Notify_QVDocDidPrint(void* a) { dispatch(QUNotifyQVDocDidPrint, a); }
void Notify_PDDocWillClose(QDDoc doc) { dispatch(QUNotifyPDDocWillClose, doc); }
void Notify_PSPrintAfterBeginProlog(void* a, void* b) { dispatch(QUNotifyPSPrintAfterBeginProlog, a, b); }
void Notify_PSPrintAfterBeginSetup(void* a, void* b) { dispatch(QUNotifyPSPrintAfterBeginSetup, a, b); }
void Notify_PSPrintBeforeEndSetup(void* a, void* b) { dispatch(QUNotifyPSPrintBeforeEndSetup, a, b); }
void Notify_PSPrintAfterBeginPageSetup(void* a, int32_t b, void* c) {
    dispatch(QUNotifyPSPrintAfterBeginPageSetup, a, b, c);
}
void Notify_PSPrintAfterPageTrailer(void* a, int32_t b, void* c) { dispatch(QUNotifyPSPrintAfterPageTrailer, a, b, c); }
void Notify_PSPrintAfterTrailer(void* a, void* b) { dispatch(QUNotifyPSPrintAfterTrailer, a, b); }
void Notify_PSPrintBeforeEndComments(void* a, void* b) { dispatch(QUNotifyPSPrintBeforeEndComments, a, b); }
void Notify_PSPrintAfterEmitExtGState(void* a) { dispatch(QUNotifyPSPrintAfterEmitExtGState, a); }
void Notify_QVDocDidClickName(void* a, void* b) { dispatch(QUNotifyQVDocDidClickName, a, b); }
void Notify_QVAppWillCloseAllInternalDocs() { dispatch(QUNotifyQVAppWillCloseAllInternalDocs); }
void Notify_PDNameTreeNameAdded(QabObj tree, QabObj name, QabObj value) {
    dispatch(QUNotifyPDNameTreeNameAdded, tree, name, value);
}
void Notify_PDNameTreeNameRemoved(QabObj tree, QabObj name) { dispatch(QUNotifyPDNameTreeNameRemoved, tree, name); }
void Notify_PDDocDidClose(QDDoc doc) { dispatch(QUNotifyPDDocDidClose, doc); }
void Notify_PDNumTreeNumAdded(QabObj tree, int32_t number, QabObj value) {
    dispatch(QUNotifyPDNumTreeNumAdded, tree, number, value);
}
void Notify_PDNumTreeNumRemoved(QabObj tree, int32_t number) { dispatch(QUNotifyPDNumTreeNumRemoved, tree, number); }
void Notify_PDBookmarkDidUnlink(QabObj bookmark) { dispatch(QUNotifyPDBookmarkDidUnlink, bookmark); }
void Notify_QVDocDidDeleteSelection(void* a, int32_t b, void* c) { dispatch(QUNotifyQVDocDidDeleteSelection, a, b, c); }
void Notify_PDDocWillPrintTiledPage(void* a, int32_t b, void* c, int32_t d, int32_t e, void* f, void* g) {
    dispatch(QUNotifyPDDocWillPrintTiledPage, a, b, c, d, e, f, g);
}
void Notify_PDDocPrintingTiledPage(void* a, int32_t b, void* c, int32_t d, int32_t e, int32_t f, int32_t g, void* h,
                                   void* i) {
    dispatch(QUNotifyPDDocPrintingTiledPage, a, b, c, d, e, f, g, h, i);
}
void Notify_PDDocDidPrintTiledPage(void* a, int32_t b, void* c, int32_t d, int32_t e, int32_t f) {
    dispatch(QUNotifyPDDocDidPrintTiledPage, a, b, c, d, e, f);
}
void Notify_PDPageWillPrintAnnots(void* a, int32_t b, void* c) { dispatch(QUNotifyPDPageWillPrintAnnots, a, b, c); }
void Notify_PDPageDidPrintAnnots(void* a, int32_t b, void* c) { dispatch(QUNotifyPDPageDidPrintAnnots, a, b, c); }
void Notify_PDDocDidOpen(QDDoc doc) { dispatch(QUNotifyPDDocDidOpen, doc); }
void Notify_QVAppPrefDidChange(void* a, void* b) { dispatch(QUNotifyQVAppPrefDidChange, a, b); }
void Notify_QVAppOldPrefDidChange(int16_t a) { dispatch(QUNotifyQVAppOldPrefDidChange, a); }
void Notify_PSPrintBeforeVuraderProcsets(void* a, void* b) { dispatch(QUNotifyPSPrintBeforeVuraderProcsets, a, b); }
void Notify_QVPageViewWillDraw(void* a) { dispatch(QUNotifyQVPageViewWillDraw, a); }
void Notify_QVPageViewAnnotDidPerformOp(void* a, void* b, int16_t c) {
    dispatch(QUNotifyQVPageViewAnnotDidPerformOp, a, b, c);
}
void Notify_PDPageWillPrintAnnot(QabObj annot, int32_t pageNumber) {
    dispatch(QUNotifyPDPageWillPrintAnnot, annot, pageNumber);
}
void Notify_PDPageDidPrintAnnot(void* a, int32_t b, int32_t c) { dispatch(QUNotifyPDPageDidPrintAnnot, a, b, c); }
void Notify_QVAppUsingQDDocForBatch(void* a, void* b, int16_t c) { dispatch(QUNotifyQVAppUsingQDDocForBatch, a, b, c); }
void Notify_QVDocActivePageViewDidChange(void* a, void* b, void* c) {
    dispatch(QUNotifyQVDocActivePageViewDidChange, a, b, c);
}
void Notify_QVPageViewWasCreated(void* a) { dispatch(QUNotifyQVPageViewWasCreated, a); }
void Notify_QVPageViewWillDestroy(void* a) { dispatch(QUNotifyQVPageViewWillDestroy, a); }
void Notify_QVPageViewDidChangeEx(void* a, int16_t b, void* c) { dispatch(QUNotifyQVPageViewDidChangeEx, a, b, c); }
void Notify_PDBookmarkDidChangeOpenState(QabObj bookmark, QUBool open) {
    dispatch(QUNotifyPDBookmarkDidChangeOpenState, bookmark, open);
}
void Notify_PDOCContextWillChange(QDOCContext context, uint8_t kind, void* data) {
    dispatch(QUNotifyPDOCContextWillChange, context, kind, data);
}
void Notify_PDOCContextDidChange(QDOCContext context, uint8_t kind, void* data, QUErrorCode error) {
    dispatch(QUNotifyPDOCContextDidChange, context, kind, data, error);
}
void Notify_PDDocOCWillChange(QDDoc doc, uint8_t kind, void* data) {
    dispatch(QUNotifyPDDocOCWillChange, doc, kind, data);
}
void Notify_PDDocOCDidChange(QDDoc doc, uint8_t kind, void* data, QUErrorCode error) {
    dispatch(QUNotifyPDDocOCDidChange, doc, kind, data, error);
}
void Notify_PDPageDidRemoveAnnotEx(QDPage page, QabObj annot, QUErrorCode error) {
    dispatch(QUNotifyPDPageDidRemoveAnnotEx, page, annot, error);
}
void Notify_QVPageViewDocDidChange(void* a, void* b, void* c) { dispatch(QUNotifyQVPageViewDocDidChange, a, b, c); }
void Notify_QVDocDidClearSelection(void* a) { dispatch(QUNotifyQVDocDidClearSelection, a); }
void Notify_QVAppDidInitExtensions() { dispatch(QUNotifyQVAppDidInitExtensions); }
void Notify_QVAppWillTerminateExtensions() { dispatch(QUNotifyQVAppWillTerminateExtensions); }
void Notify_QVAppToolDidChange(void* a, void* b, void* c) { dispatch(QUNotifyQVAppToolDidChange, a, b, c); }
void Notify_QVDocAVWindowDidChange(void* a, void* b, void* c) { dispatch(QUNotifyQVDocAVWindowDidChange, a, b, c); }
void Notify_QVDocPopupContentsWillChange(void* a, void* b) { dispatch(QUNotifyQVDocPopupContentsWillChange, a, b); }
void Notify_QVAppPanelVisibilityDidChangeForAVDoc(void* a, void* b, int16_t c) {
    dispatch(QUNotifyQVAppPanelVisibilityDidChangeForAVDoc, a, b, c);
}
void Notify_PDDocXAPMetadataDidChange(QDDoc doc, QUText metadata) {
    dispatch(QUNotifyPDDocXAPMetadataDidChange, doc, metadata);
}
void Notify_PDDocWasModified(QDDoc doc) { dispatch(QUNotifyPDDocWasModified, doc); }
void Notify_PDPageContentsDidChangeEarly(QDPage page) { dispatch(QUNotifyPDPageContentsDidChangeEarly, page); }
void Notify_PDPageQDEContentDidChange(QDPage page, void* content) {
    dispatch<ClientData::Withheld>(QUNotifyPDPageQDEContentDidChange, page, content);
}
void Notify_PDDocDidWriteFile(QDDoc doc, QUErrorCode error) { dispatch(QUNotifyPDDocDidWriteFile, doc, error); }
void Notify_PDDocWillWriteFile(QDDoc doc, void* writer) { dispatch(QUNotifyPDDocWillWriteFile, doc, writer); }
void Notify_PDDocWillSaveWithParams(QDDoc doc) { dispatch(QUNotifyPDDocWillSaveWithParams, doc); }
void Notify_PDDocStreamWarning(QDDoc doc, int32_t kind, void* reserved) {
    dispatch(QUNotifyPDDocStreamWarning, doc, kind, reserved);
}
void Notify_PDPeriodicTick() { dispatch(QUNotifyPDPeriodicTick); }
void Notify_PDDocDidSetFlags(QDDoc doc, uint32_t flags, void* reserved) {
    dispatch(QUNotifyPDDocDidSetFlags, doc, flags, reserved);
}
