#include "security/certification.h"

#include <algorithm>

#include "security/operations.h"
#include "support/plugins/function_tables.h"

namespace nimbrel {
namespace {

constexpr uint32_t certificationLevelSelector = 51;

/// A right that no Encrypt dictionary has a bit for.
constexpr uint32_t submitForms = 0x10000;
constexpr uint32_t always = ~0u;
constexpr uint32_t fillsIn = submitForms | QDPermFillAndSign | QDPermEdit;

/// The operations are allowed while any of the bits is left.
struct Rule {
    int32_t kind;
    Operations operations;
    uint32_t bits;
};

constexpr Rule rules[] = {
    {QDPermObjDoc, of(QDPermOpModify, QDPermOpImport), QDPermEdit},
    {QDPermObjDoc, range(QDPermOpCopy, QDPermOpPrintLow) | of(QDPermOpFullSave, QDPermOpExport), always},
    {QDPermObjPage, range(QDPermOpCreate, QDPermOpModify) | of(QDPermOpCrop, QDPermOpReplace), QDPermEdit},
    {QDPermObjPage, of(QDPermOpCopy), always},
    {QDPermObjPage, of(QDPermOpRotate, QDPermOpInsert, QDPermOpReorder), QDPermEdit | QDPermAssemble},
    {QDPermObjLink, changing, QDPermEdit},
    {QDPermObjBookmark, changing, QDPermEdit},
    {QDPermObjThumbnail, range(QDPermOpAll, QDPermOpDelete), QDPermEdit},
    {QDPermObjAnnot, changing | of(QDPermOpSummarize, QDPermOpImport), QDPermEdit | QDPermEditNotes},
    {QDPermObjAnnot, of(QDPermOpExport), always},
    {QDPermObjForm, changing, QDPermEdit},
    {QDPermObjForm, of(QDPermOpFillIn, QDPermOpImport), fillsIn},
    {QDPermObjForm, of(QDPermOpExport), always},
    {QDPermObjSignature, changing, QDPermEdit},
    {QDPermObjSignature, of(QDPermOpFillIn), fillsIn},
    {QDPermObjEmbeddedFile, changing | of(QDPermOpSecure, QDPermOpReplace) | range(QDPermOpImport, QDPermOpAny),
     QDPermFillAndSign | QDPermEditNotes},
};

uint32_t bitsWithdrawnAt(int32_t level) {
    enum { NoChanges = 1, FormFilling, Commenting };
    constexpr uint32_t editing = QDPermEdit | QDPermAssemble;
    switch (level) {
        case NoChanges: return editing | QDPermEditNotes | fillsIn;
        case FormFilling: return editing | QDPermEditNotes;
        case Commenting: return editing;
        default: return 0;
    }
}

}  // namespace

bool QDDocPermRequestViaDigSig(QDDoc doc, int32_t kind, int32_t operation) {
    const auto certificationLevel = hostProcedure<int32_t(QDDoc)>(HostTable::Signatures, certificationLevelSelector);
    if (!certificationLevel) return true;
    const uint32_t bitsLeft = ~bitsWithdrawnAt(certificationLevel(doc));
    return std::ranges::any_of(rules, [&](const Rule& rule) {
        return rule.kind == kind && rule.operations & of(operation) && rule.bits & bitsLeft;
    });
}

}  // namespace nimbrel
