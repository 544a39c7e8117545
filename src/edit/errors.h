// The error codes of this layer.
#pragma once

#include <nimbrel/content_objects.h>

namespace nimbrel::error {

inline constexpr QUErrorCode UnknownColorSpace = 0x2007002C;
inline constexpr QUErrorCode BadColorSpaceValue = QUErrBadColorSpaceValue;
inline constexpr QUErrorCode WrongContentObject = QUErrWrongContentObject;

}  // namespace nimbrel::error
