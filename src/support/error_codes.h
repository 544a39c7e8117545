// The error codes that the library raises. error_messages.cpp holds their texts.
#pragma once

#include <nimbrel/types.h>

namespace nimbrel::error {

// General
inline constexpr QUErrorCode Internal = 0x40000001;
inline constexpr QUErrorCode OutOfMemory = 0x40000002;
inline constexpr QUErrorCode BadParameter = 0x40000003;
inline constexpr QUErrorCode TooComplex = 0x40000004;
inline constexpr QUErrorCode ReleaseUnlocked = 0x40000005;
inline constexpr QUErrorCode NotImplemented = 0x40000009;

// Object layer
inline constexpr QUErrorCode SyntaxError = 0x40010003;
inline constexpr QUErrorCode NeedsRepair = 0x40010004;
inline constexpr QUErrorCode RepairFailed = 0x40010005;
inline constexpr QUErrorCode TempFileOpen = 0x40010006;
inline constexpr QUErrorCode UnknownFilter = 0x40010009;
inline constexpr QUErrorCode ObjectTooComplex = 0x4001000A;
inline constexpr QUErrorCode DocTableFull = 0x4001000B;
inline constexpr QUErrorCode NumberOutOfRange = 0x4001000C;
inline constexpr QUErrorCode ExpectedDict = 0x4001000E;
inline constexpr QUErrorCode ExpectedArray = 0x4001000F;
inline constexpr QUErrorCode ExpectedNumber = 0x40010010;
inline constexpr QUErrorCode ExpectedBoolean = 0x40010011;
inline constexpr QUErrorCode ExpectedName = 0x40010012;
inline constexpr QUErrorCode ExpectedString = 0x40010013;
inline constexpr QUErrorCode ExpectedStream = 0x40010014;
inline constexpr QUErrorCode AlreadyInContainer = 0x40010015;
inline constexpr QUErrorCode InvalidObject = 0x40010017;
inline constexpr QUErrorCode ArrayBounds = 0x40010018;
inline constexpr QUErrorCode ExpectedDirect = 0x4001001F;
inline constexpr QUErrorCode EncryptionUnsupported = 0x20010023;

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
inline constexpr QUErrorCode BadRoot = 0x40030003;
inline constexpr QUErrorCode BadPagesRoot = 0x40030004;
inline constexpr QUErrorCode BadAnnotation = 0x40030009;
inline constexpr QUErrorCode CannotOpenForWriting = 0x4003000D;
inline constexpr QUErrorCode CannotWrite = 0x4003000E;
inline constexpr QUErrorCode CannotRenameTemp = 0x4003000F;
inline constexpr QUErrorCode AlreadyOpen = 0x40030013;
inline constexpr QUErrorCode FileDamaged = 0x4003001D;
inline constexpr QUErrorCode PagesInUse = 0x40030024;
inline constexpr QUErrorCode NeedsPassword = 0x40030027;
inline constexpr QUErrorCode NotPermitted = 0x40030028;
inline constexpr QUErrorCode NoCryptHandler = 0x40030029;
inline constexpr QUErrorCode BadThread = 0x4003002A;
inline constexpr QUErrorCode BadBead = 0x4003002B;
inline constexpr QUErrorCode BadAction = 0x4003002E;
inline constexpr QUErrorCode CannotExtractNamedFont = 0x20030031;
inline constexpr QUErrorCode FontNotFound = 0x40030032;
inline constexpr QUErrorCode BadBookmark = 0x40030037;
inline constexpr QUErrorCode BadFileSpec = 0x40030038;
inline constexpr QUErrorCode AfterSave = 0x40030039;
inline constexpr QUErrorCode BadCMap = 0x4003003C;
inline constexpr QUErrorCode NoPages = 0x4003003E;
inline constexpr QUErrorCode SaveCancelled = 0x40030041;
inline constexpr QUErrorCode NoHostEncoding = 0x40030044;
inline constexpr QUErrorCode OnlyCertified = 0x4003004D;

// Page
inline constexpr QUErrorCode PageRasterPort = 0x40040005;

// Document model
inline constexpr QUErrorCode CryptHandlerExists = 0x40050002;

// Page content
inline constexpr QUErrorCode TooFewOperands = 0x20070001;
inline constexpr QUErrorCode WrongOperandType = 0x20070002;
inline constexpr QUErrorCode OperandTooLarge = 0x20070003;
inline constexpr QUErrorCode UnexpectedOperator = 0x2007000A;
inline constexpr QUErrorCode FontNotSet = 0x2007000C;
inline constexpr QUErrorCode BadDash = 0x20070012;
inline constexpr QUErrorCode FontResourceMissing = 0x2007001A;
inline constexpr QUErrorCode UnknownXObjectType = 0x2007001D;
inline constexpr QUErrorCode ExpectedEI = 0x20070025;
inline constexpr QUErrorCode BadDecodeArray = 0x20070027;
inline constexpr QUErrorCode ColorSpaceMissing = 0x2007002D;
inline constexpr QUErrorCode PatternMissing = 0x20070036;
inline constexpr QUErrorCode BadColorSpace = 0x20070037;
inline constexpr QUErrorCode BadShading = 0x2007003E;

// Font server
inline constexpr QUErrorCode NoMultipleMasters = 0x40080002;

// Files
inline constexpr QUErrorCode FileGeneral = 0x400A0001;
inline constexpr QUErrorCode DiskFull = 0x400A0004;
inline constexpr QUErrorCode FileIO = 0x400A0006;
inline constexpr QUErrorCode FileWrite = 0x400A0008;
inline constexpr QUErrorCode FileInUse = 0x400A000E;
inline constexpr QUErrorCode FileNotFound = 0x400A0011;
inline constexpr QUErrorCode FileOpenFailed = 0x400A0012;
inline constexpr QUErrorCode UserStop = 0x400A0014;
inline constexpr QUErrorCode FileTimeout = 0x400A0015;

// Plug-ins
inline constexpr QUErrorCode UnreplaceableSelector = 0x400B0006;

// Operating system
inline constexpr QUErrorCode SystemAccessDenied = 0x400D0005;
inline constexpr QUErrorCode SystemSharingViolation = 0x400D0020;

// Logical structure
inline constexpr QUErrorCode StructFieldMissing = 0x40110000;
inline constexpr QUErrorCode BadStructure = 0x40110001;
inline constexpr QUErrorCode StructWrongEntryType = 0x40110002;
inline constexpr QUErrorCode StructWrongParameter = 0x40110003;
inline constexpr QUErrorCode StructDuplicateName = 0x40110004;

// Metadata
inline constexpr QUErrorCode NotXmp = 0x40120000;
inline constexpr QUErrorCode XmpCannotCreate = 0x40120002;

// Functions
inline constexpr QUErrorCode CalculatorFailed = 0xFFFFFFFF;

// Object streams and decryption
inline constexpr QUErrorCode Undecryptable = 0x40140002;

}  // namespace nimbrel::error
