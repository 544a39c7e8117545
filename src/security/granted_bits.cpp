#include "security/granted_bits.h"

namespace nimbrel {

bool GrantedBits::allow(int32_t kind, int32_t operation) const {
    const auto is = [operation](Operations set) { return (set & of(operation)) != 0; };
    switch (kind) {
        case QDPermObjDoc: return allowOnDocument(operation);
        case QDPermObjPage:
            if (operation == QDPermOpAll) return editsFields();
            if (is(of(QDPermOpCreate, QDPermOpDelete, QDPermOpRotate, QDPermOpInsert, QDPermOpAny))) return assembles();
            return is(of(QDPermOpModify, QDPermOpCopy, QDPermOpCrop, QDPermOpReplace, QDPermOpReorder)) &&
                   any(QDPermEdit);
        case QDPermObjLink: return is(changing | of(QDPermOpAny)) && any(QDPermEdit);
        case QDPermObjBookmark: return is(changing | of(QDPermOpAny)) && assembles();
        case QDPermObjThumbnail: return is(range(QDPermOpAll, QDPermOpDelete) | of(QDPermOpAny)) && assembles();
        case QDPermObjAnnot:
            if (is(changing | of(QDPermOpSummarize, QDPermOpImport))) return any(QDPermEditNotes);
            return is(of(QDPermOpExport, QDPermOpAny)) && any(QDPermEdit | QDPermEditNotes);
        case QDPermObjForm:
            if (is(changing)) return editsFields();
            if (is(of(QDPermOpFillIn, QDPermOpImport))) return fillsIn();
            if (operation == QDPermOpExport) return editsFields() || any(QDPermCopy);
            return operation == QDPermOpAny && (fillsIn() || any(QDPermCopy));
        case QDPermObjSignature: return is(changing) ? editsFields() : is(of(QDPermOpFillIn, QDPermOpAny)) && fillsIn();
        default: return true;
    }
}

bool GrantedBits::allowOnDocument(int32_t operation) const {
    switch (operation) {
        case QDPermOpAll:
        case QDPermOpSecure: return any(QDPermOwner);
        case QDPermOpModify:
        case QDPermOpImport: return any(QDPermEdit);
        case QDPermOpCopy:
        case QDPermOpExport: return any(QDPermCopy);
        case QDPermOpAccessible: return any(QDPermCopy) || anyNewer(QDPermAccessible);
        case QDPermOpSelect:
        case QDPermOpOpen:
        case QDPermOpFullSave:
        case QDPermOpAny: return any(QDPermOpen);
        case QDPermOpPrintHigh: return any(revision_ < 3 ? QDPermPrint : QDPermPrintHigh);
        case QDPermOpPrintLow: return any(revision_ == 2 ? QDPermPrintHigh : QDPermPrint);
        default: return false;
    }
}

}  // namespace nimbrel
