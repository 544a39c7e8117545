/*
 * Brings an insertion's source threads, deep-copied through its copy table, and a fixed set of
 * information entries into the destination, where entries already there win and only the
 * modification date is overwritten.
 */
#include "assembly/document_parts.h"

#include "document/document.h"
#include "document/info.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

bool isCarried(QUAtom infoKey) {
    return std::ranges::count(std::initializer_list<QUAtom>{atom::Author, atom::CreationDate, atom::Creator,
                                                            atom::Producer, atom::Title, atom::Subject, atom::Keywords,
                                                            "GTS_PDFXConformance"_atom, "GTS_PDFXVersion"_atom},
                              infoKey) > 0;
}

// Only the pointer of `key` is passed on, so its text must end in a null character.
void setInfoIfMissing(QDDoc doc, std::string_view key, std::string_view value) {
    if (QDDocGetInfo(doc, key.data(), nullptr, 0) == 0)
        QDDocSetInfo(doc, key.data(), value.data(), int32_t(value.size()));
}

}  // namespace

void QDDocMergeThreads(Insertion& insertion) {
    const QabObj catalog = catalogOf(insertion.destination);
    for (const QabObj thread : elementsOf(get(catalogOf(insertion.source), atom::Threads))) {
        const QabObj copy = QDObjDeepCopy(insertion.copies, thread);
        if (isNull(copy)) continue;
        // Made only once there is a copy to append, so a source without threads leaves the catalog
        // untouched.
        if (!isArray(get(catalog, atom::Threads)))
            QabDictPut(catalog, atom::Threads, QabNewArray(insertion.destination->objects, /*indirect=*/true, 1));
        append(get(catalog, atom::Threads), copy);
    }
}

void mergeInfo(const Insertion& insertion) {
    const QDDoc doc = insertion.destination;
    for (const auto& [key, value] : pairsOf(existingInfoDict(insertion.source)))
        if (isString(value) && isCarried(key)) setInfoIfMissing(doc, atomName(key), *asString(value));
    const std::string now = QUFormatPDFDate();
    QDDocSetInfo(doc, "ModDate", now.data(), int32_t(now.size()));
    // Comes after the loop, so that a creation date from the source takes precedence over the
    // current time.
    setInfoIfMissing(doc, "CreationDate", now);
}

}  // namespace nimbrel
