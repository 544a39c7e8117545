// Opening the file or URL that a verb works on.
#include "host.h"

Document openDocument(const Options& options) {
    const std::string& input = options.input;
    if (input.starts_with("http://") || input.starts_with("https://"))
        return Document(QDDocOpenFromURL(input.c_str(), nullptr, false, nullptr, nullptr));

    const auto release = [](QUPathName path) { QUFileSysReleasePath(nullptr, path); };
    const std::unique_ptr<QUPathNameRec, decltype(release)> path(QUPathFromPlatformPath(input.c_str()));
    return Document(QDDocOpenEx(path.get(), nullptr, nullptr, nullptr, QDOpenRepair));
}
