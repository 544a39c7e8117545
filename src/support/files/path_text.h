// The grammar of local paths. An absolute path is its own device-independent form.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace nimbrel::pathText {

/// Everything up to and including the last slash.
inline std::string_view folderOf(std::string_view path) { return path.substr(0, path.rfind('/') + 1); }

/// Everything after the last slash.
inline std::string_view nameOf(std::string_view path) { return path.substr(path.rfind('/') + 1); }

/// The folder that holds a file or a folder, with its closing slash. The root is its own parent.
std::string_view parentOf(std::string_view path);

/// Resolves a relative path against the current directory.
std::string absolute(std::string_view path);

/// The way from the folder of `base` to `path`.
std::string relativeTo(std::string_view path, std::string_view base);

/// The path that a device-independent text names. A relative text needs a `base`, from whose folder it starts.
std::optional<std::string> fromDeviceIndependent(std::string_view text, const char* base);

std::string fileUrl(std::string_view path);

}  // namespace nimbrel::pathText
