/*
 * Gathers the streams of attached files and hands them to the object writer before a save. They
 * come from file attachment annotations on the pages and from the catalog's name tree of embedded
 * files. The search is made only if the document has a crypt handler now or will have one next.
 */
#include "save/embedded_files.h"

#include "objects/streams/stream.h"
#include "objects/write/writer.h"
#include "save/save_security.h"
#include "security/prepare_save.h"

namespace nimbrel {
namespace {

void addStreamsOf(QabObj fileSpec, std::vector<QabObj>& streams) {
    for (const QUAtom key : {QUAtom(atom::F), "UF"_atom})
        if (const auto stream = getStream(get(fileSpec, "EF"_atom), key)) streams.push_back(*stream);
}

void addFromNameTree(QabObj root, std::vector<QabObj>& streams) {
    // Remembering the nodes keeps a damaged tree that loops back on itself from being walked
    // forever.
    VisitedSet visited;
    for (std::vector<QabObj> pending{root}; !pending.empty();) {
        const QabObj node = pending.back();
        pending.pop_back();
        if (!visited.insert(node)) continue;
        const QabObj names = get(node, atom::Names);
        // Names holds keys and values in turn, so the file specifications are at the odd places. A
        // last key without a value is passed over.
        for (size_t i = 1; i < lengthOf(names); i += 2) addStreamsOf(at(names, i), streams);
        if (const QabObj kids = get(node, atom::Kids); visited.insert(kids))
            std::ranges::copy(elementsOf(kids), std::back_inserter(pending));
    }
}

std::vector<QabObj> QDDocCollectEmbeddedFiles(QDDoc doc) {
    std::vector<QabObj> streams;
    VisitedSet lists;
    for (const QabObj page : pageObjectsOf(doc)) {
        const QabObj annots = get(page, atom::Annots);
        // Pages may share one array of annotations, which is then searched once.
        if (!lists.insert(annots)) continue;
        for (const QabObj annot : elementsOf(annots))
            if (getName(annot, atom::Subtype) == atom::FileAttachment) addStreamsOf(get(annot, atom::FS), streams);
    }
    addFromNameTree(get(get(catalogOf(doc), atom::Names), "EmbeddedFiles"_atom), streams);
    return streams;
}

}  // namespace

void listEmbeddedFiles(QDDoc doc) {
    const bool meetsSecurity = QDDocGetCryptHandler(doc) != 0 || hasNextCryptHandler(doc);
    const std::vector<QabObj> streams = meetsSecurity ? QDDocCollectEmbeddedFiles(doc) : std::vector<QabObj>();
    // Without the key, what was attached since the document was opened could only be written in the clear.
    const auto isNew = [](QabObj stream) { return QabStreamGetSource(stream).madeByCaller(); };
    // This check comes before the list is handed over, so a refused save leaves the writer's
    // earlier list as it was.
    require(!hasLockedEmbeddedFiles(doc) || std::ranges::none_of(streams, isNew), error::NeedsPassword);
    // Without security the list is empty but is still set.
    QabDocSetSaveObjList(doc->objects, streams);
}

}  // namespace nimbrel
