/*
 * Treats paths as text; only `absolute` asks the platform anything, namely the current directory.
 * Folders keep their closing slash throughout, so joining is plain appending. `absolute` and
 * `fromDeviceIndependent` both pass relative paths to `resolve`, and `relativeTo` goes the
 * opposite way.
 */
#include "support/files/path_text.h"

#include <algorithm>

#include "platform/files.h"
#include "support/ascii.h"
#include "support/format.h"

namespace nimbrel::pathText {
namespace {

constexpr std::string_view here = "./";
constexpr std::string_view up = "../";

/// Joins a folder and a relative path, whose leading ".." components climb as far as the root.
std::string resolve(std::string_view folder, std::string_view relative) {
    // Only leading components are resolved, so "a/../b" stays as it is. From "/a/b/", "../../../x"
    // climbs to "/a/", then to "/", stays there, and gives "/x".
    while (relative.starts_with(here) || relative.starts_with(up)) {
        if (relative.starts_with(up)) folder = parentOf(folder);
        relative.remove_prefix(relative.find('/') + 1);
    }
    return std::string(folder).append(relative);
}

bool isPlainInUrl(char c) { return isAlphanumeric(c) || std::string_view("/-._~").find(c) != std::string_view::npos; }

}  // namespace

// Closing slashes go first, since `folderOf("/a/b/")` would return the folder itself.
std::string_view parentOf(std::string_view path) {
    while (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);
    return folderOf(path);
}

std::string absolute(std::string_view path) {
    if (path.starts_with('/')) return std::string(path);
    // The current directory holds no links, so climbing out of it by name is exact.
    const std::string current = platform::realPath(".");
    // Without a current directory the path comes back still relative.
    if (current.empty()) return std::string(path);
    return resolve(current.ends_with('/') ? current : current + '/', path);
}

std::string relativeTo(std::string_view path, std::string_view base) {
    const std::string_view baseFolder = folderOf(base);
    const std::string_view alike(path.begin(), std::ranges::mismatch(path, baseFolder).in1);
    // Cutting back to a slash keeps half-equal names apart: for "/a/bc/x" and base "/a/bd/y" the
    // common text is "/a/b", the shared folder "/a/", and the result "../bc/x".
    const size_t shared = folderOf(alike).size();
    std::string result;
    for (auto levels = std::ranges::count(baseFolder.substr(shared), '/'); levels > 0; --levels) result += up;
    return result.append(path.substr(shared));
}

std::optional<std::string> fromDeviceIndependent(std::string_view text, const char* base) {
    // The `min` turns "not found" into the text's length, so a text of spaces becomes an empty
    // path instead of making `substr` throw.
    std::string path(text.substr(std::min(text.find_first_not_of(' '), text.size())));
    std::ranges::replace(path, '\\', '/');
    if (path.starts_with("//")) path.erase(0, 1);
    if (path.starts_with('/')) return path;
    if (!base) return std::nullopt;
    return resolve(folderOf(base), path);
}

std::string fileUrl(std::string_view path) {
    std::string url = "file://";
    for (const char c : path) url += isPlainInUrl(c) ? std::string(1, c) : formatted("%%%02X", uint8_t(c));
    return url;
}

}  // namespace nimbrel::pathText
