// Whether a document's signatures and its security handler allow an operation on a kind of object.
#include "document/document.h"

namespace nimbrel {
namespace {

/// A set of operations, one bit for each.
using Operations = uint32_t;

template <class... Operation>
constexpr Operations of(Operation... operations) {
    return ((1u << operations) | ... | 0u);
}
constexpr Operations range(int first, int last) { return (2u << last) - (1u << first); }

constexpr Operations changing = range(QDPermOpAll, QDPermOpModify);

struct KindRules {
    /// In a document whose signatures allow only appending.
    Operations deniedWhenSigned;
    Operations inapplicableWhenSigned;
    Operations inapplicableWithHandler;
};

constexpr Operations notForDocuments = of(QDPermOpCreate, QDPermOpDelete) | range(QDPermOpFillIn, QDPermOpReorder);
constexpr Operations notForPages =
    range(QDPermOpAccessible, QDPermOpFillIn) | of(QDPermOpSummarize, QDPermOpFullSave, QDPermOpImport);
constexpr Operations notForAnnots = range(QDPermOpAccessible, QDPermOpCrop) | range(QDPermOpInsert, QDPermOpFullSave);
constexpr Operations notForForms = range(QDPermOpCopy, QDPermOpPrintLow) | range(QDPermOpRotate, QDPermOpFullSave);
constexpr Operations notForSignatures = notForForms | of(QDPermOpImport, QDPermOpExport);

KindRules rulesFor(int32_t kind) {
    switch (kind) {
        case QDPermObjDoc: return {of(QDPermOpAll, QDPermOpModify, QDPermOpImport), notForDocuments, notForDocuments};
        case QDPermObjPage:
            return {changing | of(QDPermOpRotate, QDPermOpCrop) | range(QDPermOpInsert, QDPermOpReorder), notForPages,
                    notForPages | of(QDPermOpExport)};
        case QDPermObjLink:
            return {changing | of(QDPermOpImport), range(QDPermOpCopy, QDPermOpFullSave),
                    range(QDPermOpCopy, QDPermOpExport)};
        case QDPermObjBookmark:
            return {changing, range(QDPermOpCopy, QDPermOpImport), range(QDPermOpCopy, QDPermOpExport)};
        case QDPermObjThumbnail:
            return {range(QDPermOpAll, QDPermOpDelete), range(QDPermOpModify, QDPermOpImport),
                    range(QDPermOpModify, QDPermOpExport)};
        case QDPermObjAnnot: return {of(), notForAnnots, notForAnnots | of(QDPermOpCopy)};
        case QDPermObjForm: return {of(QDPermOpAll, QDPermOpDelete), notForForms, notForForms};
        case QDPermObjSignature:
            return {of(QDPermOpAll, QDPermOpDelete, QDPermOpModify), notForSignatures, notForSignatures};
        default:
            return {of(), of(),
                    range(QDPermOpCopy, QDPermOpOpen) | range(QDPermOpPrintHigh, QDPermOpInsert) |
                        of(QDPermOpReorder, QDPermOpFullSave)};
    }
}

/// The permission bits that a handler grants, read as ISO 32000-1, table 22 defines them.
class GrantedBits {
public:
    GrantedBits(uint32_t bits, int32_t revision) : bits_(bits), revision_(revision) {}

    bool allow(int32_t kind, int32_t operation) const {
        const auto is = [operation](Operations set) { return (set & of(operation)) != 0; };
        switch (kind) {
            case QDPermObjDoc: return allowOnDocument(operation);
            case QDPermObjPage:
                if (operation == QDPermOpAll) return editsFields();
                if (is(of(QDPermOpCreate, QDPermOpDelete, QDPermOpRotate, QDPermOpInsert, QDPermOpAny)))
                    return assembles();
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
            case QDPermObjSignature:
                return is(changing) ? editsFields() : is(of(QDPermOpFillIn, QDPermOpAny)) && fillsIn();
            default: return true;
        }
    }

private:
    bool any(uint32_t mask) const { return bits_ & mask; }
    /// For the bits that revision 3 introduced.
    bool anyNewer(uint32_t mask) const { return revision_ >= 3 && any(mask); }

    bool assembles() const { return any(QDPermEdit) || anyNewer(QDPermAssemble); }
    bool editsFields() const { return any(QDPermEdit) && any(QDPermEditNotes); }
    bool fillsIn() const { return any(QDPermEdit | QDPermEditNotes) || anyNewer(QDPermFillAndSign); }

    bool allowOnDocument(int32_t operation) const {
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

    uint32_t bits_;
    int32_t revision_;
};

int16_t askHandler(QDDoc doc, int32_t kind, int32_t operation, void* authData) {
    const QDCryptHandler& handler = *doc->security.handler;
    if (handler.authorizeEx) return handler.authorizeEx(doc, kind, operation, authData);
    if (!handler.authorize) return QDPermDenied;
    if (!isDict(doc->security.encryptDict)) return QDPermGranted;
    const GrantedBits granted(handler.authorize(doc, authData, QDPermOpen | QDPermOwner), encryptionRevision(doc));
    return granted.allow(kind, operation) ? QDPermGranted : QDPermDenied;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

int16_t QDDocPermRequest(QDDoc doc, int32_t object, int32_t operation, void* authData) {
    return guarded([&]() -> int16_t {
        if (object < QDPermObjDoc || object > QDPermObjEmbeddedFile) return QDPermBadObject;
        if (operation < QDPermOpAll || operation > QDPermOpAny) return QDPermBadOperation;
        require(doc != nullptr);

        const KindRules rules = rulesFor(object);
        const bool isSigned = QDDocTestSigFlags(doc, true);
        const bool breaksSignatures = isSigned && rules.deniedWhenSigned & of(operation);
        if (!doc->security.handler) {
            if (isSigned && rules.inapplicableWhenSigned & of(operation)) return QDPermNotApplicable;
            return breaksSignatures ? QDPermDenied : QDPermGranted;
        }
        if (rules.inapplicableWithHandler & of(operation)) return QDPermNotApplicable;
        const int16_t answer = askHandler(doc, object, operation, authData);
        return breaksSignatures ? int16_t(QDPermDenied) : answer;
    });
}
