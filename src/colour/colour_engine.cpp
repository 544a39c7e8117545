// There is no engine behind this interface; see its header.
#include <nimbrel/colour_engine.h>

// Parameters are neither read nor written in this file, so an out parameter keeps what the caller
// put there: a count set to 7 before the call is still 7 after it.
QUErrorCode QCEngineCount(uint32_t*) { return 0; }
QUErrorCode QCEngineInfo(uint32_t, QCString*) { return 0; }
QUErrorCode QCSetEngine(uint32_t) { return 0; }

// No settings object is made, so the caller's handle keeps its earlier value. The return value is
// 0 either way and cannot tell the caller whether a handle was filled in.
QUErrorCode QCMakeSettings(QCSettings*) { return 0; }
QUErrorCode QCLoadSettings(QCSettings, QUPathName) { return 0; }
QUErrorCode QCGetSettingsProfile(QCSettings, uint32_t, QCProfile*) { return 0; }
QUErrorCode QCGetSettingsString(QCSettings, uint32_t, QCString*) { return 0; }
QUErrorCode QCGetSettingsUnsigned32(QCSettings, uint32_t, uint32_t*) { return 0; }
QUErrorCode QCUnReferenceSettings(QCSettings) { return 0; }
// A loop bounded by the preset count runs as often as the caller's initial value says, so that
// value should be 0.
QUErrorCode QCMakePresetList(QCPresetList*) { return 0; }
QUErrorCode QCPresetListCount(QCPresetList, uint32_t*) { return 0; }
QUErrorCode QCPresetListItemFile(QCPresetList, uint32_t, QUPathName*) { return 0; }
QUErrorCode QCPresetFileToName(QUPathName, QCString*) { return 0; }
QUErrorCode QCUnReferencePresetList(QCPresetList) { return 0; }

// The buffer is not read or kept, so the caller may release it straight after the call.
QUErrorCode QCMakeBufferProfile(const void*, uint32_t, QCProfile*) { return 0; }
QUErrorCode QCMakeCalGray(QabObj, QCProfile*) { return 0; }
QUErrorCode QCMakeCalLab(QabObj, QCProfile*) { return 0; }
QUErrorCode QCMakeCalRGB(QabObj, QCProfile*) { return 0; }
QUErrorCode QCGetWorkingSpaceProfile(uint32_t, QCProfile*) { return 0; }
QUErrorCode QCMonitorProfile(uint32_t, QCProfile*) { return 0; }
QUErrorCode QCProfileFromCode(uint32_t, QCProfile*) { return 0; }
QUErrorCode QCProfileFromDescription(QCString, QCProfile*) { return 0; }
QUErrorCode QCUnReferenceProfile(QCProfile) { return 0; }

QUErrorCode QCProfileColorSpace(QCProfile, uint32_t*) { return 0; }
// No profile bytes are copied, so the buffer holds what it held before.
QUErrorCode QCProfileData(QCProfile, void*) { return 0; }
QUErrorCode QCProfileDescription(QCProfile, QCString*) { return 0; }
QUErrorCode QCProfileSize(QCProfile, uint32_t*) { return 0; }
// The answer is left unset even when both handles are the same.
QUErrorCode QCProfilesMatch(QCProfile, QCProfile, QUBool*) { return 0; }

QUErrorCode QCMakeProfileList(uint32_t, QCProfileList*) { return 0; }
QUErrorCode QCProfileListCount(QCProfileList, uint32_t*) { return 0; }
QUErrorCode QCProfileListItemCode(QCProfileList, uint32_t, uint32_t*) { return 0; }
QUErrorCode QCProfileListItemDescription(QCProfileList, uint32_t, QCString*) { return 0; }
QUErrorCode QCUnReferenceProfileList(QCProfileList) { return 0; }

// Applying a transform does not copy the input to the output, so it cannot serve as an identity
// conversion.
QUErrorCode QCMakeColorTransform(QCProfile, QCProfile, QCTransform*) { return 0; }
QUErrorCode QCApplyTransform(QCTransform, const void*, void*, uint32_t) { return 0; }
QUErrorCode QCUnReferenceTransform(QCTransform) { return 0; }

QUErrorCode QCMakeString(const char*, QCString*) { return 0; }
// The text functions do not write a terminator either. A buffer that is to be read afterwards must
// hold a terminated string beforehand.
QUErrorCode QCStringASCII(QCString, char*, uint32_t) { return 0; }
QUErrorCode QCStringLocalized(QCString, char*, uint32_t) { return 0; }
QUErrorCode QCStringUnicode(QCString, char16_t*, uint32_t) { return 0; }
QUErrorCode QCUnReferenceString(QCString) { return 0; }
