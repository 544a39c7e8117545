// Opening the file or URL that a verb works on.
#include "host.h"

namespace {

Document openWithRepair(QUFileSys fileSys, const Options& options) {
    const auto release = [fileSys](QUPathName path) { QUFileSysReleasePath(fileSys, path); };
    const std::unique_ptr<QUPathNameRec, decltype(release)> path(
        QUFileSysCreatePathName(fileSys, QUAtomFromString("Cstring"), options.input.c_str(), nullptr), release);
    return Document(QDDocOpenEx(path.get(), fileSys, nullptr, nullptr, QDOpenRepair));
}

/// Opening by URL fetches only what is used, but repairs nothing; a damaged file gets a second try.
Document openUrl(const Options& options) {
    constexpr QUErrorCode urlNotFound = 0x400A0012, passwordRefused = 0x40030027;
    try {
        return Document(QDDocOpenFromURL(options.input.c_str(), nullptr, false, nullptr, nullptr));
    } catch (const LibraryError& failure) {
        if (failure.code == urlNotFound || failure.code == passwordRefused) throw;
    }
    return openWithRepair(QUFileGetFileSysByName(QUAtomFromString("URL")), options);
}

}  // namespace

Document openDocument(const Options& options) {
    const bool isUrl = options.input.starts_with("http://") || options.input.starts_with("https://");
    return isUrl ? openUrl(options) : openWithRepair(QUGetDefaultFileSys(), options);
}
