// The strings of a structure element: title, descriptions, language and ID (ISO 32000-1, 14.7.2 and 14.9).
#include <nimbrel/structure.h>
#include <nimbrel/trees.h>

#include "document/entries.h"
#include "features/structure/conventions.h"
#include "objects/document.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

std::string_view textOf(QDSElement element, QUAtom key) {
    requireElement(element);
    return stringEntry(element, key);
}

int32_t giveText(QDSElement element, QUAtom key, char* buffer) {
    const std::string_view text = textOf(element, key);
    copyToBuffer(text, buffer, std::ssize(text) + 1);
    return int32_t(text.size());
}

void setText(QDSElement element, QUAtom key, const char* bytes, int32_t length) {
    requireElement(element);
    putString(element, key, bytes, length);
}

bool hasText(QDSElement element, QUAtom key) {
    requireElement(element);
    return has(element, key);
}

QDNameTree obtainIdTree(QDSElement element) {
    const QDDoc doc = QabDocGetClientDoc(QabObjGetDoc(element));
    if (isNull(treeRootOf(element))) QDDocCreateStructTreeRoot(doc, nullptr);
    const QDSTreeRoot root = treeRootOf(element);
    if (!has(root, atom::IDTree)) QabDictPut(root, atom::IDTree, QDNameTreeNew(doc));
    return get(root, atom::IDTree);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

int32_t QDSElementGetTitle(QDSElement element, char* buffer) {
    return guardedStructure([&] { return giveText(element, atom::T, buffer); });
}

void QDSElementSetTitle(QDSElement element, const char* bytes, int32_t length) {
    guardedStructure([&] { setText(element, atom::T, bytes, length); });
}

QUBool QDSElementHasAlt(QDSElement element) {
    return guardedStructure([&] { return hasText(element, atom::Alt); });
}

int32_t QDSElementGetAlt(QDSElement element, char* buffer) {
    return guardedStructure(error::StructFieldMissing, [&] { return giveText(element, atom::Alt, buffer); });
}

void QDSElementSetAlt(QDSElement element, const char* bytes, int32_t length) {
    guardedStructure([&] { setText(element, atom::Alt, bytes, length); });
}

QUBool QDSElementHasActualText(QDSElement element) {
    return guardedStructure([&] { return hasText(element, atom::ActualText); });
}

int32_t QDSElementGetActualText(QDSElement element, char* buffer) {
    return guardedStructure(error::StructFieldMissing, [&] { return giveText(element, atom::ActualText, buffer); });
}

void QDSElementSetActualText(QDSElement element, const char* bytes, int32_t length) {
    guardedStructure([&] {
        requireParameter(isDict(element));
        putString(element, atom::ActualText, bytes, length);
    });
}

QUBool QDSElementHasLanguage(QDSElement element) {
    return guardedStructure([&] { return hasText(element, atom::Lang); });
}

int32_t QDSElementGetLanguage(QDSElement element, char* buffer) {
    return guardedStructure([&] { return giveText(element, atom::Lang, buffer); });
}

void QDSElementSetLanguage(QDSElement element, const char* bytes, int32_t length) {
    guardedStructure([&] { setText(element, atom::Lang, bytes, length); });
}

int32_t QDSElementGetID(QDSElement element, char* buffer) {
    return guardedStructure([&] {
        const std::string_view id = textOf(element, atom::ID);
        return copyOrMeasure(id, buffer, std::ssize(id));
    });
}

void QDSElementSetID(QDSElement element, const char* bytes, int32_t length) {
    guardedStructure([&] {
        setText(element, atom::ID, bytes, length);
        QDNameTreePut(obtainIdTree(element), QabNewString(QabObjGetDoc(element), /*indirect=*/false, bytes, length),
                      element);
    });
}

void QDSElementClearID(QDSElement element) {
    guardedStructure(error::StructFieldMissing, [&] {
        if (!hasText(element, atom::ID)) return;
        const std::string_view id = textOf(element, atom::ID);
        if (const auto ids = getDict(treeRootOf(element), atom::IDTree))
            QDNameTreeRemove(*ids, id.data(), int32_t(id.size()));
        QabDictRemove(element, atom::ID);
    });
}

QUBool QDSTreeRootGetElementFromID(QDSTreeRoot root, const char* id, int32_t length, QDSElement* element) {
    return guardedStructure([&] {
        requireTreeRoot(root);
        requireParameter(id && length > 0);
        const auto ids = getDict(root, atom::IDTree);
        require(ids.has_value(), error::StructWrongEntryType);
        return QDNameTreeGet(*ids, id, length, element);
    });
}
