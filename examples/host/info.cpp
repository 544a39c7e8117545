// The verb "info": one "Name: value" line for each fact about a document.
#include <algorithm>
#include <cstdio>

#include "host.h"

namespace {

/// A PDF text string as one line of UTF-8.
std::string toLine(const char* string, int32_t length) {
    const Owned<QUText, QUTextDestroy> text(QUTextFromSizedQDText(string, length));
    const Owned<char*, QUfree> utf8(static_cast<char*>(QUTextGetUnicodeCopy(text.get(), QUUTF8)));
    std::string line = utf8 ? utf8.get() : "";
    // Line breaks and tabs become spaces so that a value cannot spill onto a second line. The byte
    // is taken as unsigned because the bytes of multi-byte UTF-8 characters would otherwise count
    // as negative and be replaced too.
    std::ranges::replace_if(
        line, [](unsigned char c) { return c < ' '; }, ' ');
    return line;
}

std::string nameLine(QUAtom name) {
    const std::string_view text = QUAtomGetString(name);
    return toLine(text.data(), int32_t(text.size()));
}

// Needs a document with at least one page. The verb has no page option, so firstPage stays 1 and
// openDocument has already refused an empty document.
void printFirstPage(QDDoc doc) {
    const Page page(QDDocAcquirePage(doc, 0));
    QUFixedRect box;
    QDPageGetCropBox(page.get(), &box);
    // The size is that of the unrotated crop box: a box of 612 by 792 prints the same with a
    // rotation of 90, which has its own line.
    std::printf("Page size: %g x %g pts\n", QUFixedToFloat(box.right) - QUFixedToFloat(box.left),
                QUFixedToFloat(box.top) - QUFixedToFloat(box.bottom));
    std::printf("Page rotation: %d\n", QDPageGetRotate(page.get()));
}

std::string encryptionLine(QDDoc doc) {
    const QUAtom handler = QDDocGetCryptHandler(doc);
    if (handler == 0) return "no";
    if (handler != QUAtomFromString("Standard")) return "yes (" + nameLine(handler) + ")";

    // The cast holds only for the Standard handler, so the check above must come first.
    const auto& data = *static_cast<const StdSecurityData*>(QDDocGetSecurityData(doc));
    const bool isAes = data.method != StdSecurityRC4 || data.revision >= 5;
    // The key length is in bytes, so 16 prints as 128.
    return std::string("yes (Standard, ") + (isAes ? "AES-" : "RC4-") + std::to_string(8 * data.keyLength) +
           ", revision " + std::to_string(data.revision) + ", opened as " +
           (QDDocGetPermissions(doc) & QDPermOwner ? "owner)" : "user)");
}

// Prints strings and names. An entry of another type gets no line, but returns true just like a
// printed one.
QUBool printInfoEntry(QabObj key, QabObj value, void*) {
    std::string line;
    if (QabObjGetType(value) == QabString) {
        int32_t length = 0;
        const char* string = QabStringValue(value, &length);
        line = toLine(string, length);
    } else if (QabObjGetType(value) == QabName) {
        line = nameLine(QabNameValue(value));
    } else {
        return true;
    }
    std::printf("%s: %s\n", nameLine(QabNameValue(key)).c_str(), line.c_str());
    return true;
}

}  // namespace

void describeDocument(const Options& options) {
    const Document doc = openDocument(options);
    int16_t major = 0, minor = 0;
    QDDocGetVersion(doc.get(), &major, &minor);
    std::printf("PDF version: %d.%d\n", major, minor);
    std::printf("Pages: %d\n", QDDocGetNumPages(doc.get()));
    printFirstPage(doc.get());

    std::printf("Encrypted: %s\n", encryptionLine(doc.get()).c_str());

    const QabObj info = QabDocGetInfoDict(QDDocGetQabDoc(doc.get()));
    // A document without an information dictionary simply ends its output here.
    if (QabObjGetType(info) == QabDict) QabObjEnum(info, printInfoEntry, nullptr);
}
