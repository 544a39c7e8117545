// Opening the file or URL that a verb works on.
#include "host.h"

namespace {

Document openWithRepair(QUFileSys fileSys, const Options& options) {
    const auto release = [fileSys](QUPathName path) { QUFileSysReleasePath(fileSys, path); };
    const std::unique_ptr<QUPathNameRec, decltype(release)> path(
        QUFileSysCreatePathName(fileSys, QUAtomFromString("Cstring"), options.input.c_str(), nullptr), release);
    return Document(QDDocOpenEx(path.get(), fileSys, nullptr, nullptr, QDOpenRepair));
}

Document openUrl(const Options& options) {
    constexpr QUErrorCode needsRepair = 0x40010004;
    try {
        return Document(QDDocOpenFromURL(options.input.c_str(), nullptr, false, nullptr, nullptr));
    } catch (const LibraryError& failure) {
        if (failure.code != needsRepair) throw;
    }
    return openWithRepair(QUFileGetFileSysByName(QUAtomFromString("URL")), options);
}

}  // namespace

Document openDocument(const Options& options) {
    const bool isUrl = options.input.starts_with("http://") || options.input.starts_with("https://");
    return isUrl ? openUrl(options) : openWithRepair(QUGetDefaultFileSys(), options);
}
