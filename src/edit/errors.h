// The error codes of this layer.
#pragma once

#include <nimbrel/content_fonts.h>
#include <nimbrel/content_objects.h>

namespace nimbrel::error {

inline constexpr QUErrorCode UnknownColorSpace = 0x2007002C;
inline constexpr QUErrorCode BadColorSpaceValue = QUErrBadColorSpaceValue;
inline constexpr QUErrorCode WrongContentObject = QUErrWrongContentObject;

// Fonts for new text
inline constexpr QUErrorCode NoFontWidths = QUErrNoFontWidths;
inline constexpr QUErrorCode FontToEmbedNotFound = QUErrFontToEmbedNotFound;
inline constexpr QUErrorCode FontIsLicensed = QUErrFontIsLicensed;

// Contents that cannot be parsed
inline constexpr QUErrorCode ResourceMissing = 0x20070038;

}  // namespace nimbrel::error
