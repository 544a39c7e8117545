// The error codes that the library raises. error_messages.cpp holds their texts.
// Those that hosts are told about take their numbers from the public header.
#pragma once

#include <nimbrel/error_codes.h>
#include <nimbrel/types.h>

namespace nimbrel::error {

// General
inline constexpr QUErrorCode Internal = QUErrInternal;
// Covers more than a failed allocation: takeMemory() raises it when the call's own bound is met,
// and checkedSize() for a negative factor, an overflow or a size that is too large. Since
// isBound() accepts it, a LossWatch destroyed during unwinding leaves it in place as a possible
// reason for the failure.
inline constexpr QUErrorCode OutOfMemory = QUErrOutOfMemory;
// The default of require(), so a check on anything but an argument has to pass a code of its own.
inline constexpr QUErrorCode BadParameter = QUErrBadParameter;
// Raised for lack of time and, by default, for nesting that is too deep: with a limit of 3, the
// fourth nested DepthGuard finds a depth of 3 and fails before it counts itself. When a bound is
// met, boundThatIsMet() prefers OutOfMemory if memory was refused or exceeds its bound.
inline constexpr QUErrorCode TooComplex = QUErrTooComplex;
// A number written out here still reaches hosts, because guarded() hands the code of an Error to
// QURaise() as it is. Changing it changes what they see.
inline constexpr QUErrorCode LibraryMissing = 0x40000007;
inline constexpr QUErrorCode ReleaseUnlocked = QUErrReleaseUnlocked;
inline constexpr QUErrorCode NotImplemented = QUErrNotImplemented;

// Object layer
inline constexpr QUErrorCode SyntaxError = QUErrSyntaxError;
inline constexpr QUErrorCode NeedsRepair = QUErrNeedsRepair;
// Codes are told apart by number alone, and the compiler accepts two constants with the same one.
// A new literal must therefore also differ from the values that the public header supplies.
inline constexpr QUErrorCode RepairFailed = 0x40010005;
inline constexpr QUErrorCode TempFileOpen = QUErrTempFileOpen;
inline constexpr QUErrorCode UnknownFilter = 0x40010009;
// Not a bound in the sense of isBound(), which knows only TooComplex and OutOfMemory. A LossWatch
// does not keep this one to explain a failure.
inline constexpr QUErrorCode ObjectTooComplex = 0x4001000A;
inline constexpr QUErrorCode DocTableFull = QUErrDocTableFull;
inline constexpr QUErrorCode NumberOutOfRange = 0x4001000C;
inline constexpr QUErrorCode ExpectedDict = 0x4001000E;
inline constexpr QUErrorCode ExpectedArray = QUErrExpectedArray;
inline constexpr QUErrorCode ExpectedNumber = 0x40010010;
inline constexpr QUErrorCode ExpectedBoolean = 0x40010011;
inline constexpr QUErrorCode ExpectedName = QUErrExpectedName;
inline constexpr QUErrorCode ExpectedString = 0x40010013;
inline constexpr QUErrorCode ExpectedStream = 0x40010014;
inline constexpr QUErrorCode AlreadyInContainer = 0x40010015;
inline constexpr QUErrorCode InvalidObject = QUErrInvalidObject;
inline constexpr QUErrorCode ArrayBounds = 0x40010018;
inline constexpr QUErrorCode ExpectedDirect = 0x4001001F;
inline constexpr QUErrorCode EncryptionUnsupported = QUErrEncryptionUnsupported;

// PDF syntax
inline constexpr QUErrorCode NoHeader = 0x20020001;
inline constexpr QUErrorCode NoEofMarker = 0x20020002;
inline constexpr QUErrorCode NoXref = 0x20020005;
inline constexpr QUErrorCode BadXrefHeader = 0x20020006;
inline constexpr QUErrorCode BadXrefEntry = 0x20020007;
inline constexpr QUErrorCode BadObjectLabel = 0x20020009;
inline constexpr QUErrorCode UnterminatedString = 0x2002000E;
inline constexpr QUErrorCode BadHexString = 0x20020011;
inline constexpr QUErrorCode BadDict = 0x20020016;
inline constexpr QUErrorCode BadObject = 0x20020017;
inline constexpr QUErrorCode BadHintData = 0x2002001B;

// Document
inline constexpr QUErrorCode BadRoot = QUErrBadRoot;
inline constexpr QUErrorCode BadPagesRoot = 0x40030004;
inline constexpr QUErrorCode BadAnnotation = QUErrBadAnnotation;
inline constexpr QUErrorCode CannotOpenForWriting = QUErrCannotOpenForWriting;
inline constexpr QUErrorCode CannotWrite = QUErrCannotWrite;
inline constexpr QUErrorCode CannotRenameTemp = 0x4003000F;
inline constexpr QUErrorCode AlreadyOpen = QUErrAlreadyOpen;
inline constexpr QUErrorCode FileDamaged = QUErrFileDamaged;
inline constexpr QUErrorCode PagesInUse = QUErrPagesInUse;
inline constexpr QUErrorCode NeedsPassword = QUErrNeedsPassword;
inline constexpr QUErrorCode NotPermitted = QUErrNotPermitted;
inline constexpr QUErrorCode NoCryptHandler = QUErrNoCryptHandler;
inline constexpr QUErrorCode BadThread = QUErrBadThread;
inline constexpr QUErrorCode BadBead = QUErrBadBead;
inline constexpr QUErrorCode BadAction = QUErrBadAction;
// The other literals of this section start with 0x4003, this one with 0x2003, so a comparison of
// the whole upper half would miss it.
inline constexpr QUErrorCode CannotExtractNamedFont = 0x20030031;
inline constexpr QUErrorCode FontNotFound = QUErrFontNotFound;
inline constexpr QUErrorCode BadBookmark = QUErrBadBookmark;
inline constexpr QUErrorCode BadFileSpec = QUErrBadFileSpec;
inline constexpr QUErrorCode AfterSave = QUErrAfterSave;
inline constexpr QUErrorCode BadCMap = 0x4003003C;
inline constexpr QUErrorCode NoPages = QUErrNoPages;
inline constexpr QUErrorCode SaveCancelled = QUErrSaveCancelled;
inline constexpr QUErrorCode NoHostEncoding = QUErrNoHostEncoding;
inline constexpr QUErrorCode OnlyCertified = 0x4003004D;

// Page
inline constexpr QUErrorCode PageRasterPort = 0x40040005;

// Document model
inline constexpr QUErrorCode CryptHandlerExists = QUErrCryptHandlerExists;

// Page content
inline constexpr QUErrorCode TooFewOperands = 0x20070001;
inline constexpr QUErrorCode WrongOperandType = 0x20070002;
inline constexpr QUErrorCode OperandTooLarge = 0x20070003;
// The numbers leave gaps, here from 0x20070003 to 0x2007000A, so they cannot serve as consecutive
// indices.
inline constexpr QUErrorCode UnexpectedOperator = 0x2007000A;
inline constexpr QUErrorCode FontNotSet = 0x2007000C;
inline constexpr QUErrorCode BadDash = 0x20070012;
inline constexpr QUErrorCode FontResourceMissing = 0x2007001A;
inline constexpr QUErrorCode UnknownXObjectType = 0x2007001D;
inline constexpr QUErrorCode ExpectedEI = 0x20070025;
inline constexpr QUErrorCode BadDecodeArray = 0x20070027;
inline constexpr QUErrorCode BadColorSpace = 0x20070037;
inline constexpr QUErrorCode BadShading = 0x2007003E;

// Font server
inline constexpr QUErrorCode NoMultipleMasters = 0x40080002;

// Files
inline constexpr QUErrorCode FileGeneral = QUErrFileGeneral;
inline constexpr QUErrorCode DiskFull = 0x400A0004;
// Standing in this section does not make a code a failed read: isReadFailure() decides that, and
// lossOfCall() answers 0 for such a code.
inline constexpr QUErrorCode FileIO = QUErrFileIO;
inline constexpr QUErrorCode FileWrite = 0x400A0008;
inline constexpr QUErrorCode FileInUse = QUErrFileInUse;
inline constexpr QUErrorCode FileNotFound = QUErrFileNotFound;
inline constexpr QUErrorCode FileOpenFailed = QUErrFileOpenFailed;
inline constexpr QUErrorCode UserStop = QUErrUserStop;
inline constexpr QUErrorCode FileTimeout = QUErrFileTimeout;

// Plug-ins
inline constexpr QUErrorCode UnreplaceableSelector = QUErrUnreplaceableSelector;

// Operating system
inline constexpr QUErrorCode SystemAccessDenied = 0x400D0005;
inline constexpr QUErrorCode SystemSharingViolation = 0x400D0020;

// Content editing
inline constexpr QUErrorCode CannotSubsetFont = 0x40100005;

// Logical structure
inline constexpr QUErrorCode StructFieldMissing = QUErrStructFieldMissing;
// A new number in the public header arrives here with the next build, while a host built with the
// old header goes on comparing with the old one.
inline constexpr QUErrorCode BadStructure = QUErrBadStructure;
inline constexpr QUErrorCode StructWrongEntryType = QUErrStructWrongEntryType;
inline constexpr QUErrorCode StructWrongParameter = QUErrStructWrongParameter;
inline constexpr QUErrorCode StructDuplicateName = QUErrStructDuplicateName;

// Metadata
inline constexpr QUErrorCode NotXmp = QUErrNotXmp;
// No code may be 0: attempt() returns that for success, raiseIf() lets it pass and hasLost() takes
// it for no loss, so the failure would go unnoticed.
inline constexpr QUErrorCode XmpCannotCreate = 0x40120002;

// Functions
inline constexpr QUErrorCode CalculatorFailed = 0xFFFFFFFF;

// Object streams and decryption
inline constexpr QUErrorCode Undecryptable = QUErrUndecryptable;

}  // namespace nimbrel::error
