// Opening the file or URL that a verb works on.
#include "host.h"

namespace {

/// The open in progress. It is kept here because opening by URL passes no client data.
struct {
    std::string password;
    bool wasAsked = false;
} opening;

QUBool authorize(QDDoc doc) {
    opening.wasAsked = true;
    return presentPassword(doc, QDPermOpen, opening.password);
}

Document openWithRepair(QUFileSys fileSys, const Options& options) {
    const auto release = [fileSys](QUPathName path) { QUFileSysReleasePath(fileSys, path); };
    const std::unique_ptr<QUPathNameRec, decltype(release)> path(
        QUFileSysCreatePathName(fileSys, QUAtomFromString("Cstring"), options.input.c_str(), nullptr), release);
    return Document(QDDocOpen(path.get(), fileSys, authorize, /*repair=*/true));
}

/// Opening by URL fetches only what is used, but repairs nothing; a damaged file gets a second try.
Document openUrl(const Options& options) {
    try {
        return Document(QDDocOpenFromURL(options.input.c_str(), authorize, /*readWhole=*/false, nullptr, nullptr));
    } catch (const LibraryError& failure) {
        if (failure.code == QUErrFileOpenFailed || failure.code == QUErrNeedsPassword) throw;
    }
    return openWithRepair(QUFileGetFileSysByName(QUAtomFromString("URL")), options);
}

Document openInput(const Options& options) {
    const bool isUrl = options.input.starts_with("http://") || options.input.starts_with("https://");
    return isUrl ? openUrl(options) : openWithRepair(QUGetDefaultFileSys(), options);
}

Document openWithPassword(const Options& options) {
    opening = {options.password};
    try {
        Document doc = openInput(options);
        // A document that opens without a password has only the owner's.
        if (opening.wasAsked || options.password.empty() || presentPassword(doc.get(), QDPermOwner, options.password))
            return doc;
    } catch (const LibraryError& failure) {
        if (failure.code != QUErrNeedsPassword || options.password.empty()) throw;
    }
    throw std::runtime_error("The password is wrong.");
}

}  // namespace

Document openDocument(const Options& options) {
    Document doc = openWithPassword(options);
    if (const int pageCount = QDDocGetNumPages(doc.get()); options.firstPage > pageCount)
        throw std::runtime_error("There is no page " + std::to_string(options.firstPage) + "; the last one is " +
                                 std::to_string(pageCount) + ".");
    return doc;
}
