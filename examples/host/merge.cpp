// The verb "merge": the pages of several documents in a new one.
#include <utility>

#include "host.h"

namespace {

/// The password is for the inputs that need one; the others may be open to all.
Document openWithPasswordIfNeeded(Options options) {
    // The first try is made without the password, because openDocument rejects a password that an
    // otherwise open document does not accept as its owner's.
    const std::string password = std::exchange(options.password, "");
    try {
        Document doc = openDocument(options);
        const bool mayCopy = QDDocPermRequest(doc.get(), QDPermObjDoc, QDPermOpCopy, nullptr) == QDPermGranted;
        // An input that opens freely may still forbid copying; then the password must be the
        // owner's. This error is no LibraryError, so the handler below lets it through.
        if (!mayCopy && !presentPassword(doc.get(), QDPermOwner, password))
            throw std::runtime_error("The document may only be copied with the owner's password.");
        return doc;
    } catch (const LibraryError& failure) {
        // Only a missing password earns the second try, and only when there is one to give.
        if (failure.code != QUErrNeedsPassword || password.empty()) throw;
    }
    options.password = password;
    return openDocument(options);
}

void append(QDDoc merged, const Options& options) {
    const Document source = openWithPasswordIfNeeded(options);
    QDDocInsertPagesExt(merged, QDLastPage, source.get(), 0, QDAllPages, QDInsertAll | QDInsertSignedFields,
                        QDInsertByCopying, nullptr, nullptr, nullptr, nullptr);
}

}  // namespace

void mergeDocuments(const Options& options) {
    const Document merged(QDDocCreate());
    // A copy in which only the input changes from one document to the next.
    Options single = options;
    for (const std::string& input : options.inputs) {
        single.input = input;
        try {
            append(merged.get(), single);
        } catch (const std::exception& failure) {
            // The input is named here because options.input is empty for this verb, so complain()
            // could not name it.
            throw std::runtime_error(input + ": " + failure.what());
        }
    }
    writeDocument(merged.get(), options.output, {.flags = QDSaveFull | QDSaveCopy});
}
