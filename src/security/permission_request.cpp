// Whether a document's signatures and its security handler allow an operation on a kind of object.
#include "document/document.h"
#include "security/certification.h"
#include "security/granted_bits.h"
#include "support/complete.h"

namespace nimbrel {
namespace {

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
        case QDPermObjDoc:
            return {.deniedWhenSigned = of(QDPermOpAll, QDPermOpModify, QDPermOpImport),
                    .inapplicableWhenSigned = notForDocuments,
                    .inapplicableWithHandler = notForDocuments};
        case QDPermObjPage:
            return {.deniedWhenSigned =
                        changing | of(QDPermOpRotate, QDPermOpCrop) | range(QDPermOpInsert, QDPermOpReorder),
                    .inapplicableWhenSigned = notForPages,
                    .inapplicableWithHandler = notForPages | of(QDPermOpExport)};
        case QDPermObjLink:
            return {.deniedWhenSigned = changing | of(QDPermOpImport),
                    .inapplicableWhenSigned = range(QDPermOpCopy, QDPermOpFullSave),
                    .inapplicableWithHandler = range(QDPermOpCopy, QDPermOpExport)};
        case QDPermObjBookmark:
            return {.deniedWhenSigned = changing,
                    .inapplicableWhenSigned = range(QDPermOpCopy, QDPermOpImport),
                    .inapplicableWithHandler = range(QDPermOpCopy, QDPermOpExport)};
        case QDPermObjThumbnail:
            return {.deniedWhenSigned = range(QDPermOpAll, QDPermOpDelete),
                    .inapplicableWhenSigned = range(QDPermOpModify, QDPermOpImport),
                    .inapplicableWithHandler = range(QDPermOpModify, QDPermOpExport)};
        case QDPermObjAnnot:
            return {.deniedWhenSigned = of(),
                    .inapplicableWhenSigned = notForAnnots,
                    .inapplicableWithHandler = notForAnnots | of(QDPermOpCopy)};
        case QDPermObjForm:
            return {.deniedWhenSigned = of(QDPermOpAll, QDPermOpDelete),
                    .inapplicableWhenSigned = notForForms,
                    .inapplicableWithHandler = notForForms};
        case QDPermObjSignature:
            return {.deniedWhenSigned = of(QDPermOpAll, QDPermOpDelete, QDPermOpModify),
                    .inapplicableWhenSigned = notForSignatures,
                    .inapplicableWithHandler = notForSignatures};
        default:
            return {.deniedWhenSigned = of(),
                    .inapplicableWhenSigned = of(),
                    .inapplicableWithHandler = range(QDPermOpCopy, QDPermOpOpen) |
                                               range(QDPermOpPrintHigh, QDPermOpInsert) |
                                               of(QDPermOpReorder, QDPermOpFullSave)};
    }
}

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
        const bool isSigned = complete([&] { return QDDocTestSigFlags(doc); });
        const bool breaksSignatures = isSigned && rules.deniedWhenSigned & of(operation);
        if (!doc->security.handler) {
            if (isSigned && rules.inapplicableWhenSigned & of(operation)) return QDPermNotApplicable;
            return breaksSignatures ? QDPermDenied : QDPermGranted;
        }
        if (rules.inapplicableWithHandler & of(operation)) return QDPermNotApplicable;
        const int16_t answer = askHandler(doc, object, operation, authData);
        const bool isVetoed = breaksSignatures || !QDDocPermRequestViaDigSig(doc, object, operation);
        return isVetoed ? int16_t(QDPermDenied) : answer;
    });
}
