/* The interface of a colour-management engine. The library has no engine behind it: every function here ignores its
 * arguments, writes nothing and returns 0. Colours are converted through <nimbrel/colour.h>. */
#ifndef NIMBREL_COLOUR_ENGINE_H
#define NIMBREL_COLOUR_ENGINE_H

#include <nimbrel/types.h>

/* Declares an interface of opaque handles and functions that pass results through pointers and
   return a QUErrorCode. As nothing is written, a return of 0 does not show that a result was
   produced: a caller must set each output variable before the call and test it afterwards. No call
   depends on an earlier one, since none leaves any state behind. */
NIMBREL_BEGIN_C

/* Handles. None is ever handed out. */
typedef struct QCPresetListRec* QCPresetList;
/* Each handle points to its own incomplete struct, so the compiler rejects a profile passed where
   a transform is expected, and code outside cannot look inside one. */
typedef struct QCProfileRec* QCProfile;
typedef struct QCProfileListRec* QCProfileList;
typedef struct QCSettingsRec* QCSettings;
typedef struct QCStringRec* QCString;
typedef struct QCTransformRec* QCTransform;

/* Engines */
NIMBREL_API QUErrorCode QCEngineCount(uint32_t* count);
NIMBREL_API QUErrorCode QCEngineInfo(uint32_t index, QCString* name);
/* Returns 0 for any index, so the result cannot be used to probe which engines exist. */
NIMBREL_API QUErrorCode QCSetEngine(uint32_t index);

/* Settings and their presets */
NIMBREL_API QUErrorCode QCMakeSettings(QCSettings* settings);
/* The path is not opened, so 0 comes back for a file that does not exist too. */
NIMBREL_API QUErrorCode QCLoadSettings(QCSettings settings, QUPathName file);
NIMBREL_API QUErrorCode QCGetSettingsProfile(QCSettings settings, uint32_t key, QCProfile* profile);
NIMBREL_API QUErrorCode QCGetSettingsString(QCSettings settings, uint32_t key, QCString* string);
NIMBREL_API QUErrorCode QCGetSettingsUnsigned32(QCSettings settings, uint32_t key, uint32_t* value);
NIMBREL_API QUErrorCode QCUnReferenceSettings(QCSettings settings);
NIMBREL_API QUErrorCode QCMakePresetList(QCPresetList* list);
/* With `count` set to 0 beforehand, a loop over the items runs zero times; left unset, its bound
   is indeterminate. */
NIMBREL_API QUErrorCode QCPresetListCount(QCPresetList list, uint32_t* count);
NIMBREL_API QUErrorCode QCPresetListItemFile(QCPresetList list, uint32_t index, QUPathName* file);
NIMBREL_API QUErrorCode QCPresetFileToName(QUPathName file, QCString* name);
NIMBREL_API QUErrorCode QCUnReferencePresetList(QCPresetList list);

/* Making and finding profiles */
NIMBREL_API QUErrorCode QCMakeBufferProfile(const void* data, uint32_t size, QCProfile* profile);
/* `data` is neither read nor kept, so the caller still owns it and may free it right after the
   call. */
NIMBREL_API QUErrorCode QCMakeCalGray(QabObj parameters, QCProfile* profile);
NIMBREL_API QUErrorCode QCMakeCalLab(QabObj parameters, QCProfile* profile);
NIMBREL_API QUErrorCode QCMakeCalRGB(QabObj parameters, QCProfile* profile);
NIMBREL_API QUErrorCode QCGetWorkingSpaceProfile(uint32_t space, QCProfile* profile);
NIMBREL_API QUErrorCode QCMonitorProfile(uint32_t monitor, QCProfile* profile);
NIMBREL_API QUErrorCode QCProfileFromCode(uint32_t code, QCProfile* profile);
NIMBREL_API QUErrorCode QCProfileFromDescription(QCString description, QCProfile* profile);
NIMBREL_API QUErrorCode QCUnReferenceProfile(QCProfile profile);

/* Reading profiles */
NIMBREL_API QUErrorCode QCProfileColorSpace(QCProfile profile, uint32_t* space);
/* Takes no buffer size. A caller that allocates by QCProfileSize gets back whatever value it had
   put into `size` itself. */
NIMBREL_API QUErrorCode QCProfileData(QCProfile profile, void* data);
NIMBREL_API QUErrorCode QCProfileDescription(QCProfile profile, QCString* description);
NIMBREL_API QUErrorCode QCProfileSize(QCProfile profile, uint32_t* size);
/* The answer is in `match`, not in the returned code; preset to false, it stays false even for the
   same handle twice. */
NIMBREL_API QUErrorCode QCProfilesMatch(QCProfile first, QCProfile second, QUBool* match);

/* Lists of profiles */
NIMBREL_API QUErrorCode QCMakeProfileList(uint32_t kind, QCProfileList* list);
NIMBREL_API QUErrorCode QCProfileListCount(QCProfileList list, uint32_t* count);
NIMBREL_API QUErrorCode QCProfileListItemCode(QCProfileList list, uint32_t index, uint32_t* code);
NIMBREL_API QUErrorCode QCProfileListItemDescription(QCProfileList list, uint32_t index, QCString* description);
NIMBREL_API QUErrorCode QCUnReferenceProfileList(QCProfileList list);

/* Transforms */
NIMBREL_API QUErrorCode QCMakeColorTransform(QCProfile source, QCProfile dest, QCTransform* transform);
/* `out` keeps its former contents, so pixels meant to be shown must come from elsewhere. */
NIMBREL_API QUErrorCode QCApplyTransform(QCTransform transform, const void* in, void* out, uint32_t pixels);
NIMBREL_API QUErrorCode QCUnReferenceTransform(QCTransform transform);

/* Strings */
NIMBREL_API QUErrorCode QCMakeString(const char* text, QCString* string);
/* No terminator is written either: set the first character to zero beforehand if the buffer will
   be read as a string. */
NIMBREL_API QUErrorCode QCStringASCII(QCString string, char* buffer, uint32_t size);
NIMBREL_API QUErrorCode QCStringLocalized(QCString string, char* buffer, uint32_t size);
NIMBREL_API QUErrorCode QCStringUnicode(QCString string, char16_t* buffer, uint32_t size);
NIMBREL_API QUErrorCode QCUnReferenceString(QCString string);

NIMBREL_END_C

#endif
