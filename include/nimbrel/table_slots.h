/* The slots of the function tables that the library serves, for plug-ins that reach it through them.
 *
 * A plug-in asks for a table by name and version, and calls a slot as the function that the slot is named after:
 *
 *     HFT objects = QUGetHFTByNameAndVersion(QUAtomFromString("Cos"), 0x90000);
 *     int32_t length = ((int32_t(*)(QabObj))objects[Slot_QabArrayLength])(array);
 *
 * The comment above each list gives the table's name and its newest version. Slots that are not listed raise
 * QUErrNotImplemented. */
#ifndef NIMBREL_TABLE_SLOTS_H
#define NIMBREL_TABLE_SLOTS_H

#include <nimbrel/function_tables.h>

/* clang-format off */

/** "Core", 0x50000 */
#define NIMBREL_CORE_SLOTS(slot) \
    slot(1, QURaise) slot(2, QCPushExceptionFrame) slot(3, QCPopExceptionFrame) slot(4, QCGetExceptionErrorCode) \
    slot(5, QUAtomFromString) slot(6, QUAtomExistsForString) slot(7, QUAtomGetString) \
    slot(10, QUGetHFTByNameAndVersion) slot(11, QUGetConfiguration) slot(12, QUEnumExtensions) \
    slot(13, QUExtensionGetFileName) slot(14, QUExtensionGetRegisteredName) slot(100, __QVAppRegisterNotification) \
    slot(101, __QVAppUnregisterNotification)

/** "VariDadiver", 0x90000 */
#define NIMBREL_SUPPORT_SLOTS(slot) \
    slot(1, QUmalloc) slot(2, QUrealloc) slot(3, QUfree) slot(4, QUGetErrorString) slot(5, QURegisterErrorString) \
    slot(6, HFTServerNew) slot(7, HFTServerDestroy) slot(8, HFTNew) slot(9, HFTDestroy) slot(10, HFTReplaceEntry) \
    slot(11, HFTGetReplacedEntry) slot(12, QUFixedMul) slot(13, QUFixedDiv) slot(14, QUFixedToCString) \
    slot(15, QUCStringToFixed) slot(16, QUFixedMatrixConcat) slot(17, QUFixedMatrixInvert) \
    slot(18, QUFixedMatrixTransform) slot(19, QUFixedMatrixTransformRect) slot(20, QUPathFromPlatformPath) \
    slot(21, QUGetDefaultFileSys) slot(22, QUFileSysDIPathFromPath) slot(23, QUFileSysPathFromDIPath) \
    slot(24, QUFileSysCopyPath) slot(25, QUFileSysReleasePath) slot(26, QUFileSysOpenFile) \
    slot(27, QUFileSysRemoveFile) slot(28, QUFileReopen) slot(29, QUFileClose) slot(30, QUFileSetPos) \
    slot(31, QUFileGetPos) slot(32, QUFileSetEOF) slot(33, QUFileGetEOF) slot(34, QUFileRead) slot(35, QUFileWrite) \
    slot(36, QUFileFlush) slot(37, QUFileAcquirePathName) slot(38, QUFileGetFileSys) slot(40, QUFileStmRdOpen) \
    slot(41, QUMemStmRdOpen) slot(42, QUProcStmRdOpen) slot(43, QUStmRead) slot(44, QUStmWrite) slot(45, QUStmClose) \
    slot(46, QUFileUnregisterFileSys) slot(47, QUFilePushData) slot(48, QUFileRegisterFileSys) \
    slot(49, QUFileGetFileSysByName) slot(50, QUFileFromMDFile) slot(51, QUFileGetMDFile) \
    slot(52, QUFileSysCreatePathName) slot(53, QUFileSysAcquireFileSysPath) slot(54, QUFileSetMode) \
    slot(56, QUFileStmWrOpen) slot(57, HFTIsValid) slot(58, QUFileSysGetItemProps) slot(59, QUFileSysFirstFolderItem) \
    slot(60, QUFileSysNextFolderItem) slot(61, QUFileSysDestroyFolderIterator) slot(62, QUFileSysAcquireParent) \
    slot(64, QUFileSysGetNameFromPath) slot(65, QUFileSysGetTempPathName) slot(66, QUFileSysGetStorageFreeSpace) \
    slot(71, QUFileGetURL) slot(75, QUFileSysDisplayStringFromPath) slot(81, HFTReplaceEntryEx) \
    slot(82, HFTUnreplaceEntry) slot(90, QUFileSysAcquirePlatformPath) slot(91, QUFileSysReleasePlatformPath) \
    slot(92, QUPlatformPathGetCstringPtr) slot(98, QUFileSysGetNameFromPathAsQUText) \
    slot(99, QUFileSysDisplayQUTextFromPath) slot(103, HFTGetVersion) slot(104, HFTNewEx) \
    slot(105, QUFileSysDIPathFromPathEx) slot(110, QUFixedToFloat) slot(111, FloatToQUFixed) \
    slot(300, QUSetErrorString) slot(301, QUExceptionMgrCreate) slot(302, QUExceptionMgrRelease) \
    slot(303, QURealMatrixTransformRect) slot(304, QURealMatrixConcat) slot(312, QUExceptionAddBreak) \
    slot(313, QUStmCreateWithFilter) slot(314, QUGetDefaultClrSys)

/** "RAZudid", 0x90000 */
#define NIMBREL_EXTRA_SLOTS(slot) \
    slot(1, QUScriptToHostEncoding) slot(2, QUScriptFromHostEncoding) slot(3, QUTextNew) slot(4, QUTextFromUnicode) \
    slot(5, QUTextFromSizedUnicode) slot(6, QUTextFromEncoded) slot(7, QUTextFromSizedEncoded) \
    slot(8, QUTextFromScriptText) slot(9, QUTextFromSizedScriptText) slot(10, QUTextFromQDText) \
    slot(11, QUTextFromSizedQDText) slot(12, QUTextDestroy) slot(13, QUTextSetUnicode) \
    slot(14, QUTextSetSizedUnicode) slot(15, QUTextSetEncoded) slot(16, QUTextSetSizedEncoded) \
    slot(17, QUTextSetScriptText) slot(18, QUTextSetSizedScriptText) slot(19, QUTextSetQDText) \
    slot(20, QUTextSetSizedQDText) slot(21, QUTextGetUnicode) slot(22, QUTextGetUnicodeCopy) \
    slot(23, QUTextGetEncoded) slot(24, QUTextGetEncodedCopy) slot(25, QUTextGetScriptText) \
    slot(26, QUTextGetScriptTextCopy) slot(27, QUTextGetQDTextCopy) slot(28, QUTextGetBestEncoding) \
    slot(29, QUTextGetBestScript) slot(30, QUTextGetCountry) slot(31, QUTextSetCountry) slot(32, QUTextGetLanguage) \
    slot(33, QUTextSetLanguage) slot(34, QUTextCat) slot(35, QUTextCatMany) slot(36, QUTextCopy) slot(37, QUTextDup) \
    slot(38, QUTextCmp) slot(39, QUTextReplace) slot(40, QUTextReplaceASCII) slot(41, QUCabNew) \
    slot(42, QUCabFromEntryList) slot(43, QUCabDestroy) slot(44, QUCabNumEntries) slot(45, QUCabKnown) \
    slot(46, QUCabGetType) slot(47, QUCabEnum) slot(48, QUCabRemove) slot(49, QUCabGetBool) slot(50, QUCabPutBool) \
    slot(51, QUCabGetInt) slot(52, QUCabPutInt) slot(53, QUCabGetAtom) slot(54, QUCabPutAtom) \
    slot(55, QUCabGetDouble) slot(56, QUCabPutDouble) slot(57, QUCabGetPointerRaw) slot(58, QUCabDetachPointerRaw) \
    slot(59, QUCabPutPointerRaw) slot(60, QUCabGetPointerDestroyProc) slot(61, QUCabGetPointerType) \
    slot(62, QUCabPutCab) slot(63, QUCabGetCab) slot(64, QUCabDetachCab) slot(65, QUCabGetString) \
    slot(66, QUCabGetStringCopy) slot(67, QUCabDetachString) slot(68, QUCabPutString) slot(69, QUCabGetText) \
    slot(70, QUCabDetachText) slot(71, QUCabPutText) slot(72, QUCabGetBinary) slot(73, QUCabGetBinaryCopy) \
    slot(74, QUCabDetachBinary) slot(75, QUCabPutBinary) slot(76, QUCabPutNull) slot(77, QUCabMakeEmpty) \
    slot(78, QUCabDestroyEmpties) slot(79, QUCabCopy) slot(80, QUCabDup) slot(81, QUCabValueEqual) \
    slot(82, QUCabEqual) slot(83, QUCabMunge) slot(84, QUCabPutPathName) slot(85, QUCabGetPathNameCopy) \
    slot(86, QUCabDetachPathName) slot(87, QUCabWriteToStream) slot(88, QUCabReadFromStream) slot(89, QUCabRename) \
    slot(90, QUTextIsEmpty) slot(91, QUTextNormalizeEndOfLine) slot(92, QUTextFromInt32) slot(93, QUTextFromUns32) \
    slot(94, QUTextMakeEmpty) slot(96, QUCabGetUns) slot(97, QUCabPutUns)

/** "Cos", 0x90000 */
#define NIMBREL_OBJECT_SLOTS(slot) \
    slot(1, QabObjEqual) slot(2, QabObjGetType) slot(3, QabObjIsIndirect) slot(4, QabObjEnum) slot(5, QabObjGetDoc) \
    slot(6, QabNewNull) slot(7, QabNewInteger) slot(8, QabNewFixed) slot(9, QabNewBoolean) slot(10, QabNewName) \
    slot(11, QabNewString) slot(12, QabNewArray) slot(13, QabNewDict) slot(14, QabNewStream) slot(15, QabObjDestroy) \
    slot(16, QabIntegerValue) slot(17, QabFixedValue) slot(18, QabBooleanValue) slot(19, QabNameValue) \
    slot(20, QabStringValue) slot(21, QabDictGet) slot(22, QabDictPut) slot(23, QabDictRemove) slot(24, QabDictKnown) \
    slot(25, QabArrayGet) slot(26, QabArrayPut) slot(27, QabArrayInsert) slot(28, QabArrayRemove) \
    slot(29, QabArrayLength) slot(30, QabStreamLength) slot(31, QabStreamDict) slot(32, QabStreamOpenStm) \
    slot(33, QabStreamPos) slot(34, QabDocGetRoot) slot(35, QabDocGetInfoDict) slot(36, QabDecryptData) \
    slot(37, QabEncryptData) slot(38, QabDocOpenWithParams) slot(39, QabDocClose) slot(40, QabDocCreate) \
    slot(41, QabDocSaveToFile) slot(42, QabDocSetDirty) slot(43, QabObjGetID) slot(44, QabObjGetGeneration) \
    slot(45, QabDocGetObjByID) slot(46, QabDocSaveWithParams) slot(47, QabDocEnumEOFs) slot(48, QabStringSetHexFlag) \
    slot(49, QabStringGetHexFlag) slot(50, QabObjHash) slot(51, QabObjCopy) slot(52, QabArrayRemoveNth) \
    slot(53, QabDocEnumIndirect) slot(54, QabCryptGetVersion) slot(55, QabDecryptGetMaxKeyBytes) \
    slot(56, QabEncryptGetMaxKeyBytes) slot(57, QabCopyStringValue) slot(58, QabStringValueSafe) \
    slot(59, QabDocGetID) slot(60, QabObjCmp) slot(62, QabDocObjIsWithinRange) slot(79, QabNewFloat) \
    slot(80, QabFloatValue) slot(81, QabDictGetKey) slot(82, QabDictKnownKey) slot(83, QabDictPutKey) \
    slot(84, QabDictRemoveKey) slot(85, QabDictGetKeyString) slot(86, QabDictKnownKeyString) \
    slot(87, QabDictPutKeyString) slot(88, QabDictRemoveKeyString) slot(96, QabCopyNameStringValue) \
    slot(300, QabDictLength) slot(301, QabDictGetKeyObj) slot(302, QabDictGetValueObj) \
    slot(303, QabObjClearUpdateFlag) slot(304, QabDocGetDirty) slot(305, QabObjClearCopyTbl) slot(306, QabObjCopyEx1) \
    slot(307, QabDocEnumRevision) slot(308, QabDictClear) slot(309, QabStringHasChanged) \
    slot(310, QabStreamDataHasChanged) slot(311, QabDocGetModifiedObj) slot(312, QabDocGetEncryptDict) \
    slot(313, QabDocCheckHideAndReplace) slot(314, QabNewImageStream)

/** "RURudoz", 0x90000 */
#define NIMBREL_DOCUMENT_SLOTS(slot) \
    slot(1, QDActionNew) slot(2, QDActionNewFromDest) slot(3, QDActionNewFromFileSpec) slot(4, QDActionDestroy) \
    slot(5, QDActionIsValid) slot(6, QDActionGetSubtype) slot(7, QDActionEqual) slot(8, QDActionGetDest) \
    slot(9, QDActionGetQabObj) slot(10, QDActionFromQabObj) slot(11, QDActionGetFileSpec) \
    slot(12, QDAnnotNotifyWillChange) slot(13, QDAnnotNotifyDidChange) slot(14, QDPageCreateAnnot) \
    slot(15, QDAnnotIsValid) slot(16, QDAnnotGetSubtype) slot(17, QDAnnotGetRect) slot(18, QDAnnotSetRect) \
    slot(19, QDAnnotEqual) slot(20, QDAnnotGetColor) slot(21, QDAnnotSetColor) slot(22, QDAnnotGetTitle) \
    slot(23, QDAnnotSetTitle) slot(24, QDAnnotGetDate) slot(25, QDAnnotSetDate) slot(26, QDAnnotGetQabObj) \
    slot(27, QDAnnotFromQabObj) slot(28, QDTextAnnotGetContents) slot(29, QDTextAnnotSetContents) \
    slot(30, QDTextAnnotIsOpen) slot(31, QDTextAnnotSetOpen) slot(32, QDLinkAnnotGetBorder) \
    slot(33, QDLinkAnnotSetBorder) slot(34, QDLinkAnnotSetAction) slot(35, QDLinkAnnotGetAction) \
    slot(36, QDAnnotGetFlags) slot(37, QDAnnotSetFlags) slot(38, QDBookmarkAddNewSibling) \
    slot(39, QDBookmarkAddNewChild) slot(40, QDBookmarkAddSubtree) slot(41, QDBookmarkDestroy) \
    slot(42, QDBookmarkGetByTitle) slot(43, QDBookmarkGetCount) slot(44, QDBookmarkAddPrev) \
    slot(45, QDBookmarkAddNext) slot(46, QDBookmarkAddChild) slot(47, QDBookmarkUnlink) slot(48, QDBookmarkIsValid) \
    slot(49, QDBookmarkGetParent) slot(50, QDBookmarkGetFirstChild) slot(51, QDBookmarkGetLastChild) \
    slot(52, QDBookmarkGetNext) slot(53, QDBookmarkGetPrev) slot(54, QDBookmarkGetIndent) \
    slot(55, QDBookmarkGetTitle) slot(56, QDBookmarkSetTitle) slot(57, QDBookmarkHasChildren) \
    slot(58, QDBookmarkIsOpen) slot(59, QDBookmarkSetOpen) slot(60, QDBookmarkGetAction) \
    slot(61, QDBookmarkSetAction) slot(62, QDBookmarkEqual) slot(63, QDBookmarkGetQabObj) \
    slot(64, QDBookmarkFromQabObj) slot(65, QDEnumDocs) slot(66, QDDocOpen) slot(67, QDDocGetOpenAction) \
    slot(68, QDDocSetOpenAction) slot(69, QDDocCreate) slot(70, QDDocSave) slot(71, QDDocClose) \
    slot(72, QDDocAcquire) slot(73, QDDocRelease) slot(74, QDDocGetFlags) slot(75, QDDocSetFlags) \
    slot(76, QDDocGetPageMode) slot(77, QDDocSetPageMode) slot(78, QDDocGetQabDoc) slot(79, QDDocGetFile) \
    slot(80, QDDocGetID) slot(81, QDDocGetVersion) slot(82, QDDocGetBookmarkRoot) slot(83, QDDocGetNumPages) \
    slot(84, QDDocAcquirePage) slot(85, QDDocCreatePage) slot(86, QDDocDeletePages) slot(87, QDDocMovePage) \
    slot(88, QDDocInsertPages) slot(89, QDDocReplacePages) slot(90, QDDocGetNumThreads) slot(91, QDDocGetThread) \
    slot(92, QDDocGetThreadIndex) slot(93, QDDocAddThread) slot(94, QDDocRemoveThread) slot(95, QDDocEnumFonts) \
    slot(96, QDDocEnumLoadedFonts) slot(97, QDDocCreateThumbs) slot(98, QDDocDeleteThumbs) \
    slot(99, QDDocGetWordFinder) slot(100, QDDocCreateWordFinder) slot(101, QDWordFinderGetNthWord) \
    slot(102, QDWordSplitString) slot(103, QDDocCreateTextSelect) slot(104, QDDocGetInfo) slot(105, QDDocSetInfo) \
    slot(106, QDDocGetSecurityData) slot(107, QDDocGetNewSecurityData) slot(108, QDDocAuthorize) \
    slot(109, QDDocNewSecurityData) slot(110, QDDocSetNewSecurityData) slot(111, QDDocSetNewCryptHandler) \
    slot(112, QDDocGetNewCryptHandler) slot(113, QDDocGetNewSecurityInfo) slot(114, QDDocGetPermissions) \
    slot(115, QDRegisterCryptHandler) slot(116, QDXlateToPDFDocEnc) slot(117, QDXlateToHost) slot(118, QDFontGetName) \
    slot(119, QDFontGetSubtype) slot(120, QDFontGetCharSet) slot(121, QDFontGetEncodingIndex) \
    slot(122, QDFontAcquireEncodingArray) slot(123, QDFontEncodingArrayRelease) slot(124, QDFontGetMetrics) \
    slot(125, QDFontGetBBox) slot(126, QDFontGetWidths) slot(127, QDGetPDFDocEncoding) slot(128, QDFontIsEmbedded) \
    slot(129, QDFontXlateWidths) slot(130, QDFontXlateString) slot(131, QDFontAcquireXlateTable) \
    slot(132, QDFontXlateTableRelease) slot(133, QDFontGetFontMatrix) slot(134, QDFontSetMetrics) \
    slot(135, QDFontGetQabObj) slot(136, QDPageNotifyContentsDidChange) slot(137, QDPageGetNumber) \
    slot(138, QDPageRelease) slot(139, QDPageGetDoc) slot(140, QDPageGetQabObj) slot(141, QDPageNumFromQabObj) \
    slot(142, QDPageGetRotate) slot(143, QDPageSetRotate) slot(144, QDPageGetMediaBox) slot(145, QDPageSetMediaBox) \
    slot(146, QDPageGetCropBox) slot(147, QDPageSetCropBox) slot(148, QDPageGetBBox) \
    slot(149, QDPageGetDefaultMatrix) slot(150, QDPageGetFlippedMatrix) slot(151, QDPageDrawContentsToWindow) \
    slot(152, QDPageGetAnnot) slot(153, QDPageAddNewAnnot) slot(154, QDPageAddAnnot) slot(155, QDPageRemoveAnnot) \
    slot(156, QDPageGetAnnotIndex) slot(157, QDPageGetNumAnnots) slot(158, QDPageGetQabResources) \
    slot(159, QDPageAddQabResource) slot(160, QDPageAddQabContents) slot(161, QDPageRemoveQabResource) \
    slot(162, QDPageRemoveQabContents) slot(163, QDPageEnumResources) slot(164, QDPageEnumContents) \
    slot(165, QDGraphicGetBBox) slot(166, QDGraphicGetCurrentMatrix) slot(167, QDGraphicGetState) \
    slot(168, QDTextEnum) slot(169, QDTextGetState) slot(170, QDPathEnum) slot(171, QDPathGetPaintOp) \
    slot(172, QDInlineImageGetAttrs) slot(173, QDInlineImageGetData) slot(174, QDInlineImageColorSpaceGetIndexLookup) \
    slot(175, QDXObjectGetSubtype) slot(176, QDXObjectGetQabObj) slot(177, QDXObjectGetDataLength) \
    slot(178, QDXObjectGetData) slot(179, QDXObjectEnumFilters) slot(180, QDImageGetAttrs) \
    slot(181, QDImageColorSpaceGetIndexLookup) slot(182, QDFormGetFormType) slot(183, QDFormGetBBox) \
    slot(184, QDFormGetMatrix) slot(185, QDFormGetXUIDQabObj) slot(186, QDFormEnumResources) \
    slot(187, QDFormEnumPaintProc) slot(188, QDFontEnumCharProcs) slot(189, QDCharProcEnum) \
    slot(190, QDCharProcGetQabObj) slot(191, QDThreadNew) slot(192, QDThreadDestroy) slot(193, QDThreadGetFirstBead) \
    slot(194, QDThreadSetFirstBead) slot(195, QDThreadGetInfo) slot(196, QDThreadSetInfo) slot(197, QDThreadIsValid) \
    slot(198, QDThreadGetQabObj) slot(199, QDThreadFromQabObj) slot(200, QDBeadNew) slot(201, QDBeadDestroy) \
    slot(202, QDBeadGetNext) slot(203, QDBeadGetPrev) slot(204, QDBeadInsert) slot(205, QDBeadAcquirePage) \
    slot(206, QDBeadSetPage) slot(207, QDBeadGetRect) slot(208, QDBeadSetRect) slot(209, QDBeadIsValid) \
    slot(210, QDBeadGetThread) slot(211, QDBeadGetIndex) slot(212, QDBeadEqual) slot(213, QDBeadGetQabObj) \
    slot(214, QDBeadFromQabObj) slot(215, QDViewDestCreate) slot(216, QDViewDestDestroy) slot(217, QDViewDestIsValid) \
    slot(218, QDViewDestGetAttr) slot(219, QDViewDestGetQabObj) slot(220, QDViewDestFromQabObj) \
    slot(221, QDTextSelectDestroy) slot(222, QDTextSelectEnumQuads) slot(223, QDTextSelectEnumText) \
    slot(224, QDTextSelectGetPage) slot(225, QDTextSelectGetBoundingRect) slot(226, QDTextSelectCreatePageHilite) \
    slot(227, QDTextSelectCreateWordHilite) slot(228, QDTextSelectGetRange) slot(229, QDTextSelectGetRangeCount) \
    slot(230, QDTextSelectCreateRanges) slot(231, QDWordFinderAcquireWordList) \
    slot(232, QDWordFinderGetLatestAlgVersion) slot(233, QDWordFinderReleaseWordList) slot(234, QDWordFinderDestroy) \
    slot(235, QDWordFinderEnumWords) slot(236, QDWordGetLength) slot(237, QDWordGetString) slot(238, QDWordGetAttr) \
    slot(239, QDWordGetCharacterTypes) slot(240, QDWordGetCharOffset) slot(241, QDWordGetCharDelta) \
    slot(242, QDWordGetStyleTransition) slot(243, QDWordGetNthCharStyle) slot(244, QDWordGetNumQuads) \
    slot(245, QDWordGetNthQuad) slot(246, QDWordIsRotated) slot(247, QDWordFilterString) slot(248, QDWordFilterWord) \
    slot(249, QDStyleGetFont) slot(250, QDStyleGetFontSize) slot(251, QDStyleGetColor) \
    slot(252, QDFileSpecNewFromQUPath) slot(253, QDFileSpecFromQabObj) slot(254, QDFileSpecGetFileSys) \
    slot(255, QDFileSpecAcquireQUPath) slot(256, QDFileSpecGetQabObj) slot(257, QDFileSpecIsValid) \
    slot(258, QDRegisterFileSpecHandler) slot(259, QDFileSpecGetDIPath) slot(260, QDPrefGetColorCal) \
    slot(261, QDPrefSetColorCal) slot(262, QDPageNotifyContentsDidChangeEx) slot(263, QDDocClearFlags) \
    slot(264, QDDrawQabObjToWindow) slot(265, QDDocOpenFromQUFile) slot(266, QDFileSpecGetDoc) \
    slot(267, QDFileSpecGetFileSysName) slot(268, QDRegisterFileSpecHandlerByName) slot(269, QDPageStmGetToken) \
    slot(270, QDPageStmGetInlineImage) slot(271, QDViewDestResolve) slot(272, QDTransIsValid) slot(273, QDTransNull) \
    slot(274, QDTransFromQabObj) slot(275, QDTransGetQabObj) slot(276, QDTransEqual) slot(280, QDPageHasTransition) \
    slot(281, QDPageGetTransition) slot(282, QDPageSetTransition) slot(283, QDPageGetDuration) \
    slot(284, QDPageSetDuration) slot(285, QDTransNewFromQabDoc) slot(286, QDTransNew) slot(287, QDTransGetSubtype) \
    slot(288, QDTransGetDuration) slot(290, QDDocReadAhead) slot(291, QDDocOpenEx) slot(292, QDDocOpenFromQUFileEx) \
    slot(293, QDRegisterCryptHandlerEx) slot(294, QDDocGetCryptHandlerClientData) slot(295, QDDocGetFullScreen) \
    slot(296, QDDocSetFullScreen) slot(297, QDDocSaveWithParams) slot(298, QDNameTreeLookup) \
    slot(299, QDFontGetDescendant) slot(300, QDFontGetEncodingName) slot(301, QDFontGetCIDSystemInfo) \
    slot(302, QDFontGetCIDSystemSupplement) slot(303, QDXlateToHostEx) slot(304, QDXlateToPDFDocEncEx) \
    slot(305, QDHostMBLen) slot(306, QDGetHostEncoding) slot(307, QDDocCreateWordFinderUCS) \
    slot(308, QDFontXlateToHost) slot(309, QDFontXlateToUCS) slot(310, QDDocFromQabDoc) slot(311, QDDocEnumResources) \
    slot(315, QDRegisterAnnotHandler) slot(316, QDGetAnnotHandlerByName) slot(317, QDNameTreeNew) \
    slot(318, QDNameTreeFromQabObj) slot(319, QDNameTreeGetQabObj) slot(320, QDNameTreeIsValid) \
    slot(321, QDNameTreeEqual) slot(322, QDNameTreePut) slot(323, QDNameTreeGet) slot(324, QDNameTreeRemove) \
    slot(325, QDNameTreeEnum) slot(326, QDDocGetNameTree) slot(327, QDDocCreateNameTree) \
    slot(328, QDDocRemoveNameTree) slot(329, QDPageLabelIsValid) slot(330, QDPageLabelEqual) \
    slot(331, QDPageLabelFromQabObj) slot(332, QDPageLabelGetQabObj) slot(333, QDPageLabelGetStyle) \
    slot(334, QDPageLabelGetPrefix) slot(335, QDPageLabelGetStart) slot(349, QDApplyFunction) slot(350, QDNumTreeNew) \
    slot(351, QDNumTreeFromQabObj) slot(352, QDNumTreeGetQabObj) slot(353, QDNumTreeIsValid) \
    slot(354, QDNumTreeEqual) slot(355, QDNumTreePut) slot(356, QDNumTreeGet) slot(357, QDNumTreeRemove) \
    slot(358, QDNumTreeEnum) slot(359, QDFontFromQabObj) slot(360, QDDocCopyToFile) slot(361, QDDocPermRequest) \
    slot(362, QDPageGetBox) slot(363, QDPageSetBox) slot(364, QDLinkAnnotRemoveAction) \
    slot(365, QDBookmarkRemoveAction) slot(366, QDDocRemoveOpenAction) slot(367, QDNameTreeNotifyNameAdded) \
    slot(368, QDNameTreeNotifyNameRemoved) slot(369, QDDocGetPageObjByNum) slot(370, QDTextSelectEnumTextUCS) \
    slot(371, QDPageDrawContentsToWindowEx) slot(372, QDBookmarkGetColor) slot(373, QDBookmarkSetColor) \
    slot(374, QDBookmarkGetFlags) slot(375, QDBookmarkSetFlags) slot(377, QDPageHasTransparency) \
    slot(386, QDWordGetCharQuad) slot(391, QDWordGetAttrEx) slot(392, QDWordCreateTextSelect) \
    slot(394, QDRegisterActionHandler) slot(395, QDActionCanCopy) slot(396, QDActionCopy) slot(397, QDActionCanPaste) \
    slot(398, QDActionPaste) slot(399, QDActionDestroyClipboardData) slot(400, QDOCGCreate) \
    slot(401, QDOCGCreateFromQabObj) slot(402, QDOCGDestroy) slot(403, QDOCGGetQabObj) slot(404, QDOCGGetFromQabObj) \
    slot(405, QDOCGGetQDDoc) slot(406, QDOCGSetName) slot(407, QDOCGGetName) slot(408, QDOCGSetInitialState) \
    slot(409, QDOCGGetInitialState) slot(410, QDOCGRemoveInitialState) slot(411, QDOCGSetUsageDictEntry) \
    slot(412, QDOCGHasUsageInfo) slot(413, QDOCGGetUsageEntry) slot(414, QDOCGSetIntent) slot(415, QDOCGGetIntent) \
    slot(416, QDOCGGetCurrentState) slot(417, QDOCGSetCurrentState) slot(418, QDOCGUsedInOCConfig) \
    slot(419, QDOCGUsedInOCContext) slot(420, QDPageEnumOCGs) slot(421, QDDocEnumOCGs) slot(422, QDPageGetOCGs) \
    slot(423, QDOCMDCreate) slot(424, QDOCMDFindOrCreate) slot(425, QDOCMDGetQabObj) slot(426, QDOCMDGetQDDoc) \
    slot(427, QDOCMDGetFromQabObj) slot(428, QDOCMDGetOCGs) slot(429, QDOCMDGetVisPolicy) slot(430, QDAnnotSetOCMD) \
    slot(431, QDAnnotGetOCMD) slot(432, QDAnnotRemoveOCMD) slot(433, QDOCMDIsCurrentlyVisible) \
    slot(434, QDOCMDsAreCurrentlyVisible) slot(435, QDAnnotIsCurrentlyVisible) slot(436, QDOCMDsMakeContentVisible) \
    slot(437, QDOCContextNew) slot(438, QDOCContextFree) slot(439, QDDocGetOCContext) slot(440, QDOCContextGetQDDoc) \
    slot(441, QDOCContextInit) slot(442, QDOCContextMakeCopy) slot(443, QDOCContextNewWithOCDisabled) \
    slot(444, QDOCContextNewWithInitialState) slot(445, QDOCContextGetOCGStates) slot(446, QDOCContextSetOCGStates) \
    slot(447, QDOCContextMakeCopyWithAutoStateChanges) slot(448, QDOCContextFindAutoStateChanges) \
    slot(449, QDOCContextApplyAutoStateChanges) slot(450, QDOCContextSetOCDrawEnumType) \
    slot(451, QDOCContextGetOCDrawEnumType) slot(452, QDOCContextSetIntent) slot(453, QDOCContextGetIntent) \
    slot(454, QDOCContextSetNonOCDrawing) slot(455, QDOCContextGetNonOCDrawing) slot(456, QDOCContextResetOCMDStack) \
    slot(457, QDOCContextPushOCMD) slot(458, QDOCContextPopOCMD) slot(459, QDOCContextContentIsVisible) \
    slot(460, QDOCContextXObjectIsVisible) slot(461, QDOCConfigCreate) slot(462, QDOCConfigDestroy) \
    slot(463, QDDocGetOCConfig) slot(464, QDOCConfigGetQDDoc) slot(465, QDOCConfigGetQabObj) \
    slot(466, QDOCConfigSetOCGOrder) slot(467, QDOCConfigGetOCGOrder) slot(468, QDOCConfigMakeRadioButtonGroup) \
    slot(469, QDOCConfigGetRadioButtonGroupForOCG) slot(470, QDOCConfigGetAllRadioButtonGroups) \
    slot(471, QDOCConfigSetInitState) slot(472, QDOCConfigGetInitState) slot(473, QDOCConfigSetName) \
    slot(474, QDOCConfigGetName) slot(475, QDOCConfigSetCreator) slot(476, QDOCConfigGetCreator) \
    slot(477, QDOCConfigSetIntent) slot(478, QDOCConfigGetIntent) slot(479, QDDocEnumOCConfigs) slot(480, QDDocHasOC) \
    slot(481, QDDocGetNumOCGs) slot(482, QDDocGetOCGs) slot(483, QDDocReplaceOCG) slot(484, QDOCGSetUserOverride) \
    slot(485, QDOCGGetUserOverride) slot(486, QDOCContextClearAllUserOverrides) slot(487, QDPageFlattenOC) \
    slot(488, QDDocFlattenOC) slot(489, QDPageDrawContentsWithParams) slot(493, QDWordFinderAcquireVisibleWordList) \
    slot(494, QDWordIsCurrentlyVisible) slot(495, QDWordMakeVisible) slot(496, QDWordFinderEnumVisibleWords) \
    slot(512, QDDocGetTrapped) slot(513, QDDocSetTrapped) slot(518, QDOCGGetLocked) slot(519, QDOCGSetLocked) \
    slot(520, QDOCConfigGetLockedArray) slot(521, QDOCConfigSetLockedArray) slot(522, QDOCMDFindOrCreateEx) \
    slot(523, QDOCMDGetVisibilityExpression) slot(524, QDPageGetUserUnitSize) slot(525, QDPageSetUserUnitSize) \
    slot(530, QDDocSetLayoutMode) slot(531, QDDocGetLayoutMode) slot(532, QDDocGetCryptHandler) \
    slot(600, QDGetPreference) slot(601, QDSetPreference) slot(602, QDDocOpenFromURL) slot(603, QDDrawQabObjToMemory) \
    slot(604, QDDrawQabObjToMemoryV2) slot(605, QDPageDrawContentsToMemory) slot(606, QDPageDrawContentsToMemoryEx) \
    slot(607, QDPageDrawContentsToMemoryExV2) slot(608, QDPageDrawContentsToMemoryV2) \
    slot(609, QDPageDrawContentsToPrinter) slot(610, QDPageDrawContentsToPrinterEx) \
    slot(611, QDPageDrawContentsToPrinterExV2) slot(612, QDThumbGet) slot(613, QDThumbGetSize) \
    slot(614, QDThumbIsValid) slot(615, QDPageDrawContentsToMemoryExV3) slot(616, QDDocGetLegalContentAttestation) \
    slot(617, QDDrawQabObjToMemoryExV2) slot(618, QDDocRemoteBrowse) slot(619, QDDocSecurityHandlerRecover) \
    slot(620, QDDocIsOptimizedDoc) slot(621, QDDocSaveAsProc) slot(622, QDDocGetAuthData) \
    slot(623, QDDocAuthDataRelease) slot(624, QDDocOpenFromRemoteQUFile) slot(625, QDDocReleaseAllPages) \
    slot(626, QDDocGetFontReference) slot(627, QDDocFilterAuthorize) slot(628, QDDocDisplaySecurityData) \
    slot(629, QDDocGetPermissionsEx) slot(630, QDDocLockTWFlag) slot(631, QDDocUnlockTWFlag) \
    slot(632, QDDocSetTWFlag) slot(633, QDFontSumWidth) slot(634, QDFontGetANSICodepage) \
    slot(635, QDFileSpecAcquireQUPathEx) slot(636, QDCryptGetUserNameByIndex) slot(637, QDCryptMgrGetHandlerCount) \
    slot(638, QDCryptGetPDFNameByIndex) slot(639, QDCryptMgrGetIndexByPDFName) slot(640, StdSecurityCheckSamePW) \
    slot(641, QDPageDrawContentsToMemoryExV4) slot(642, QDThumbSet) slot(643, QDThumbGetColorSpace) \
    slot(644, QDTextSelectGetDoc) slot(645, QDTextSelectGetNext) slot(646, QDTextSelectSetNext) \
    slot(647, QDWordFinderGetPageQuads) slot(648, QDPelandiFormReleaseFontRes) slot(649, QDPelandiFormAcquireFontRes) \
    slot(650, QDPelandiFormCreateFont) slot(651, YTFGetSysFontNum) slot(652, YTFGetSysFont) \
    slot(653, YTFGetSysFontName) slot(654, YTFGetSysFontPDFNameByHandle) slot(655, YTFCheckEmbedAllowedFlag) \
    slot(656, QDPageDrawBegin) slot(657, QDPageDrawInterval) slot(658, QDPageDrawEnd) slot(659, QDPageQuadRelease) \
    slot(660, QDDocContainEncryptFileAttachments) slot(661, QDDrawQabObjToMemoryV3) slot(662, QDPageGetAnnotsBBox) \
    slot(663, QDWordGetAnnotFlag) slot(664, QDDocInsertPagesExt) slot(665, QDDocOpenEx2) \
    slot(666, QDGetCodePageFromUnicodeString) slot(667, YTFGetWidthFromUCodeStr) \
    slot(668, QDWordGetStringExcludeSoftHyphen) slot(669, QDWordGetLengthExcludeSoftHyphen) \
    slot(670, QDPageGetUsedColorSpace) slot(671, QDDocSetNewRevisionLabel) slot(672, QDStyleGetFontWidth) \
    slot(673, QDPelandiFormAcquireFontResEx) slot(674, QDWordGetWritingMode) slot(675, QDAnnotAddNM) \
    slot(676, QDFontGetCodeWidth) slot(677, VyrPageDrawBegin) slot(678, VyrPageDrawEnd) slot(679, VyrSetClip) \
    slot(680, VyrResetClip) slot(681, VyrDrawLine) slot(682, VyrDrawString) slot(683, VyrEditingBegin) \
    slot(684, VyrEditingFin) slot(685, VyrPageReleaseCache) slot(686, VyrFillRect) slot(687, QDDocIsXFA) \
    slot(688, QDPageDrawEndEx) slot(689, QDFontGetCodeFromUCode) slot(690, QDFontCanXlateToUCS) \
    slot(691, YTFGetNameFromUnicodeName) slot(692, VyrDrawRect) slot(693, QDDocInsertPagesExt2) \
    slot(694, VyrDrawImage) slot(695, QDPageAnnotationFlattenAll) slot(696, QDPageAnnotationFlatten) \
    slot(697, QDDocCreateAutoSave) slot(698, QDDocDoAutoSave) slot(699, QDDocDoAutoSaveRecovery) \
    slot(700, UTF16CheckTbl) slot(702, QDFontObjCreateWithParams) slot(703, VyrDrawPath) slot(704, QDDocOpenByDoc) \
    slot(705, QDDocSetDocParams) slot(706, QDDocAppendCover) slot(707, QDDocAuditSpaceUsage) \
    slot(708, QDDocGetRMSCover) slot(709, FontObjCreateFromOTF) slot(710, FontObjAddUnicodeTbl)

/** "PagePDEContent", 0x60000 */
#define NIMBREL_PAGE_CONTENT_SLOTS(slot) \
    slot(1, QDPageAcquireQDEContent) slot(2, QDPageReleaseQDEContent) slot(3, QDPageSetQDEContent) \
    slot(4, QDPageQDEContentWasChanged) slot(5, QDPageRegisterForQDEContentChanged) \
    slot(6, QDPageUnRegisterForQDEContentChanged) slot(7, QDPageRegisterForQDEContentNotCached) \
    slot(8, QDPageUnRegisterForQDEContentNotCached) slot(9, QDPageGetQDEContentFlags) \
    slot(10, QDPageSetQDEContentFlags) slot(11, QDPageGetQDEContentFilters) slot(12, QDPageSetQDEContentFilters) \
    slot(13, QDPageResumeQDEContentChanged) slot(14, QDPageSuspendQDEContentChanged)

/** "PDFEditRead", 0x90000 */
#define NIMBREL_EDIT_READ_SLOTS(slot) \
    slot(1, QDEContentCreateFromQabObj) slot(2, QDEContentGetAttrs) slot(3, QDEContentGetResources) \
    slot(4, QDEContentGetNumElems) slot(5, QDEContentGetElem) slot(6, QDEElementGetBBox) slot(7, QDEElementGetGState) \
    slot(8, QDEElementGetMatrix) slot(9, QDEElementGetClip) slot(10, QDETextGetNumChars) slot(11, QDETextGetNumRuns) \
    slot(12, QDETextRunGetCharOffset) slot(13, QDETextGetRunForChar) slot(14, QDETextRunGetNumChars) \
    slot(15, QDETextGetBBox) slot(16, QDETextGetGState) slot(17, QDETextGetTextState) slot(18, QDETextGetFont) \
    slot(19, QDETextGetTextMatrix) slot(20, QDETextGetStrokeMatrix) slot(21, QDETextGetAdvanceWidth) \
    slot(22, QDETextGetText) slot(23, QDEPathGetData) slot(24, QDEPathGetPaintOp) slot(25, QDEImageGetAttrs) \
    slot(26, QDEImageGetColorSpace) slot(27, QDEImageIsQabObj) slot(28, QDEImageDataIsEncoded) \
    slot(29, QDEImageGetData) slot(30, QDEImageGetDataStm) slot(31, QDEImageGetDataLen) \
    slot(32, QDEImageGetFilterArray) slot(33, QDEImageGetQabObj) slot(34, QDEClipGetNumElems) \
    slot(35, QDEClipGetElem) slot(36, QDEXObjectGetQabObj) slot(37, QDEFormGetQabObj) slot(38, QDEPSGetAttrs) \
    slot(39, QDEPSGetData) slot(40, QDEPSGetDataStm) slot(41, QDEFontGetAttrs) slot(42, QDEFontGetWidths) \
    slot(43, QDEFontGetQabObj) slot(44, QDEColorSpaceGetName) slot(45, QDEColorSpaceGetQabObj) \
    slot(46, QDEColorSpaceGetNumComps) slot(47, QDEColorSpaceGetBase) slot(48, QDEColorSpaceGetHiVal) \
    slot(49, QDEColorSpaceGetCTable) slot(50, QDEObjectGetType) slot(51, QDEAcquire) slot(52, QDERelease) \
    slot(53, QDEObjectDump) slot(54, QDELogDump) slot(56, QDEPatternGetQabObj) slot(57, QDETextGetQuad) \
    slot(58, QDEPlaceGetMCTag) slot(59, QDEPlaceGetDict) slot(60, QDEContainerGetMCTag) slot(61, QDEContainerGetDict) \
    slot(62, QDEContainerGetContent) slot(63, QDEColorSpaceGetBaseNumComps) slot(64, QDEDefaultGState) \
    slot(65, QDEExtGStateGetQabObj) slot(67, QDEFontSumWidths) slot(68, QDEFontGetNumCodeBytes) \
    slot(69, QDEDeviceNColorsGetColorValue) slot(70, QDEFontIsMultiByte) slot(71, QDETextGetNumBytes) \
    slot(72, QDEGroupGetContent) slot(73, QDEClipFlattenedEnumElems) slot(74, QDEElementIsAtPoint) \
    slot(75, QDEElementIsAtRect) slot(76, QDETextIsAtPoint) slot(77, QDETextIsAtRect) \
    slot(78, QDEFontGetOneByteEncoding) slot(79, QDEShadingGetQabObj) slot(80, QDEUnknownGetOpName) \
    slot(81, QDEContentGetDefaultColorSpace) slot(82, QDEImageGetDecodeArray) slot(83, QDEBeginContainerGetMCTag) \
    slot(84, QDEBeginContainerGetDict) slot(85, QDESoftMaskGetQabObj) slot(86, QDESoftMaskAcquireForm) \
    slot(87, QDESoftMaskGetBackdropColor) slot(88, QDESoftMaskGetTransferFunction) slot(89, QDEXGroupGetQabObj) \
    slot(90, QDEXGroupGetKnockout) slot(91, QDEXGroupGetIsolated) slot(92, QDEXGroupAcquireColorSpace) \
    slot(93, QDEFormAcquireXGroup) slot(94, QDEFormHasXGroup) slot(95, QDEElementHasGState) \
    slot(96, QDEExtGStateGetOPM) slot(97, QDEExtGStateGetOPFill) slot(98, QDEExtGStateGetOPStroke) \
    slot(99, QDEExtGStateGetOpacityFill) slot(100, QDEExtGStateGetOpacityStroke) slot(101, QDEExtGStateGetBlendMode) \
    slot(102, QDEExtGStateGetAIS) slot(104, QDEExtGStateAcquireSoftMask) slot(105, QDEImageHasSMask) \
    slot(106, QDEImageGetSMask) slot(107, QDEImageGetMatteArray) slot(108, QDETextGetState) \
    slot(109, QDEExtGStateGetTK) slot(110, QDSysEncodingGetWMode) slot(111, QDSysEncodingIsIdentity) \
    slot(112, QDSysEncodingIsMultiByte) slot(113, QDEExtGStateGetSA) slot(114, QDESoftMaskGetName) \
    slot(115, QDETextGetMatrix) slot(116, QDEElementGetOCMD) slot(117, QDEElementIsCurrentlyVisible) \
    slot(120, QDEFontIsEmbedded) slot(121, QDEFontGetSysFont) slot(123, QDETextGetAdvance) \
    slot(124, QDETextItemGetFont) slot(125, QDETextItemGetTextMatrix) slot(126, QDETextItemGetTextState) \
    slot(127, QDETextItemGetTextLen) slot(128, QDETextItemCopyText) slot(129, QDETextItemGetGState) \
    slot(130, QDETextGetItem) slot(200, QDEElementGetQuad) slot(300, QDETextGetBaseline) \
    slot(301, QDETextColorToDeviceRGBColor) slot(302, QDETextGetNewText) slot(303, QDETextGetRealQuad) \
    slot(304, QDETextGetRealBBox) slot(305, QDEImageHasMaskStream) slot(306, QDEImageGetMaskStream) \
    slot(307, QDEElementIsAtRectWithMatrix) slot(308, QDETextGetCharQuad) slot(309, QDEFontGetFontByDoc) \
    slot(310, QDETextGetNewTextEx) slot(311, QDPageGetQDETextBBox) slot(312, QDETextRunGetFontSize)

/** "PDFEditWrite", 0x90000 */
#define NIMBREL_EDIT_WRITE_SLOTS(slot) \
    slot(1, QDEContentCreate) slot(2, QDEContentToQabObj) slot(3, QDEContentRemoveElem) slot(4, QDEContentAddElem) \
    slot(5, QDEElementSetGState) slot(6, QDEElementSetMatrix) slot(7, QDEElementSetClip) slot(8, QDEElementCopy) \
    slot(9, QDETextRunSetGState) slot(10, QDETextRunSetTextState) slot(11, QDETextRunSetFont) \
    slot(12, QDETextRunSetTextMatrix) slot(13, QDETextRunSetStrokeMatrix) slot(14, QDETextAdd) \
    slot(15, QDETextRemove) slot(16, QDETextCreate) slot(17, QDEPathSetData) slot(18, QDEPathSetPaintOp) \
    slot(19, QDEPathCreate) slot(20, QDEImageSetData) slot(21, QDEImageSetDataStm) slot(22, QDEImageCreate) \
    slot(23, QDEImageCreateFromQabObj) slot(24, QDEClipAddElem) slot(25, QDEClipRemoveElems) slot(26, QDEClipCreate) \
    slot(27, QDEXObjectCreate) slot(28, QDEFormCreateFromQabObj) slot(29, QDEFormGetContent) slot(30, QDEPSSetData) \
    slot(31, QDEPSSetDataStm) slot(32, QDEPSCreate) slot(33, QDEPSCreateFromQabObj) slot(34, QDEFontCreate) \
    slot(35, QDEFontCreateFromQabObj) slot(36, QDEFontCreateFromSysFont) slot(37, QDEColorSpaceCreateFromName) \
    slot(38, QDEColorSpaceCreateFromQabObj) slot(39, QDEAddTag) slot(40, QDEGetTag) slot(41, QDERemoveTag) \
    slot(43, QDEExtGStateCreate) slot(44, QDEPlaceCreate) slot(45, QDEPlaceSetMCTag) slot(46, QDEPlaceSetDict) \
    slot(47, QDEContainerCreate) slot(48, QDEContainerSetMCTag) slot(49, QDEContainerSetDict) \
    slot(50, QDEContainerSetContent) slot(51, QDETextSplitRunAt) slot(52, QDEPatternCreate) \
    slot(53, QDETextReplaceChars) slot(55, QDEFontSubsetNow) slot(56, QDEPathAddSegment) \
    slot(57, QDEFontCreateWithParams) slot(58, QDEColorSpaceCreate) slot(59, QDEDeviceNColorsCreate) \
    slot(60, QDEShadingCreateFromQabObj) slot(61, QDEGroupCreate) slot(62, QDEGroupSetContent) \
    slot(63, QDEFontCreateFromSysFontEx) slot(64, QDEClipCopy) slot(65, QDEImageSetDecodeArray) \
    slot(67, QDEFontEmbedNowDontSubset) slot(68, QDEFontGetWidthsNow) slot(69, QDEBeginContainerCreate) \
    slot(70, QDEBeginContainerSetMCTag) slot(71, QDEBeginContainerSetDict) slot(72, QDESoftMaskCreateFromQabObj) \
    slot(73, QDESoftMaskCreate) slot(74, QDESoftMaskSetXGroup) slot(75, QDESoftMaskSetBackdropColor) \
    slot(76, QDESoftMaskSetTransferFunction) slot(77, QDEXGroupCreateFromQabObj) slot(78, QDEXGroupCreate) \
    slot(79, QDEXGroupSetKnockout) slot(80, QDEXGroupSetIsolated) slot(81, QDEXGroupSetColorSpace) \
    slot(82, QDEFormSetXGroup) slot(83, QDEExtGStateCreateNew) slot(84, QDEExtGStateSetOPM) \
    slot(85, QDEExtGStateSetOPFill) slot(86, QDEExtGStateSetOPStroke) slot(87, QDEExtGStateSetOpacityFill) \
    slot(88, QDEExtGStateSetOpacityStroke) slot(89, QDEExtGStateSetBlendMode) slot(90, QDEExtGStateSetAIS) \
    slot(91, QDEExtGStateSetSoftMask) slot(92, QDEImageSetSMask) slot(93, QDEImageSetMatteArray) \
    slot(94, QDEEndContainerCreate) slot(95, QDEBeginGroupCreate) slot(96, QDEEndGroupCreate) \
    slot(97, QDEFontCreateFromSysFontWithParams) slot(98, QDEFontTranslateGlyphIdsToUnicode) \
    slot(99, QDEExtGStateSetTK) slot(100, QDETextRunSetState) slot(101, QDSysEncodingCreateFromBaseName) \
    slot(102, QDSysEncodingCreateFromCMapName) slot(103, QDSysFontGetCreateFlags) \
    slot(104, QDEFontCreateFromSysFontAndEncoding) slot(105, QDEFontGetCreateNeedFlags) slot(106, QDEFontEmbedNow) \
    slot(107, QDEFontCreateWidthsNow) slot(108, QDEFontCreateToUnicodeNow) slot(109, QDEImageSetColorSpace) \
    slot(110, QDEExtGStateSetSA) slot(111, QDESoftMaskCreateFromName) slot(112, QDETextRunSetMatrix) \
    slot(113, QDEElementSetOCMD) slot(114, QDEElementRemoveOCMD) slot(115, QDEContentFlattenOC) \
    slot(119, QDETextItemCreate) slot(120, QDETextItemSetFont) slot(121, QDETextItemSetTextMatrix) \
    slot(122, QDETextItemSetTextState) slot(123, QDETextItemSetGState) slot(124, QDETextItemReplaceText) \
    slot(125, QDETextItemReplaceChars) slot(126, QDETextItemRemoveChars) slot(127, QDETextAddItem) \
    slot(129, QDEFormSetContent) slot(130, QDEFormCreateClone) slot(131, QDETextAddGlyphs) slot(300, QDEPathSubQuad) \
    slot(301, QDEImageSubQuad) slot(302, QDEImageSetMaskStream) slot(303, QDEImageRedact) \
    slot(304, QDEImageCreateClone) slot(305, QDEFontCreateCID) slot(306, QDEFontCreateToUnicodeNowEx) \
    slot(307, QDEPathFloatData) slot(308, QDEImageSubQuad2) slot(309, QDEElementRealMatrix)

/** "PDSysFont", 0x40000 */
#define NIMBREL_SYSTEM_FONT_SLOTS(slot) \
    slot(1, QDEnumSysFonts) slot(2, QDFindSysFont) slot(3, QDFindSysFontEx) slot(4, QDFindSysFontForQDEFont) \
    slot(5, QDSysFontGetAttrs) slot(6, QDSysFontGetWidths) slot(7, QDSysFontGetWidthsEx) \
    slot(8, QDSysFontGetEncoding) slot(9, QDSysFontGetInfo) slot(10, QDSysFontGetName) \
    slot(11, QDSysFontAcquirePlatformData) slot(12, QDSysFontReleasePlatformData) slot(13, QDEmbedSysFontForQDEFont) \
    slot(14, QDSysFontGetCIDSystemInfo) slot(15, QDSysFontGetType0Widths) slot(51, QDSysFontGetGlyphIndex) \
    slot(52, QDFindSysFontFromQDFont) slot(53, QDSysFontAddFontFromDR) slot(54, QDFindSysFontForDoc) \
    slot(55, QDSysFontWidthFromUCodeStr) slot(56, QDSysFontUnicodeCheck) slot(57, QDEnumSysFontsForDoc) \
    slot(58, QDSysFontGetVyrFont) slot(59, QDSysFontAddVyrFont) slot(60, QDSysFontGetWinAttrs) \
    slot(61, QDSysFontGetNameEx1) slot(62, QDEnumSysFontsAll) slot(63, QDSysfontCheckGlyphContour) \
    slot(64, QDSysFontGetInfoDBCS) slot(65, QDSysFontAddFontFromFontData)

/** "PDSRead", 0x80000 */
#define NIMBREL_STRUCTURE_READ_SLOTS(slot) \
    slot(1, QDDocGetStructTreeRoot) slot(2, QDSTreeRootGetNumKids) slot(3, QDSTreeRootGetKid) \
    slot(4, QDSTreeRootGetRoleMap) slot(5, QDSTreeRootGetClassMap) slot(6, QDSTreeRootGetElementFromID) \
    slot(7, QDSElementGetType) slot(8, QDSElementGetParent) slot(9, QDSElementGetTitle) \
    slot(10, QDSElementGetRevision) slot(11, QDSElementGetNumAttrObjs) slot(12, QDSElementGetAttrObj) \
    slot(13, QDSElementGetNumClasses) slot(14, QDSElementGetClass) slot(15, QDSElementGetAlt) \
    slot(16, QDSElementGetNumKids) slot(17, QDSElementGetKid) slot(18, QDSElementGetFirstPage) \
    slot(19, QDSElementGetID) slot(20, QDSElementGetStructTreeRoot) slot(21, QDSAttrObjGetOwner) \
    slot(22, QDSMCGetParent) slot(23, QDSOBJGetParent) slot(24, QDSRoleMapGetDirectMap) slot(25, QDSRoleMapDoesMap) \
    slot(26, QDSClassMapGetNumAttrObjs) slot(27, QDSClassMapGetAttrObj) slot(28, QDSElementGetKidEx) \
    slot(29, QDSElementGetActualText) slot(30, QDSElementGetLanguage) slot(31, QDSElementHasAlt) \
    slot(32, QDSElementHasActualText) slot(33, QDSElementHasLanguage) slot(34, QDSElementGetKidWithMCInfo) \
    slot(35, QDSMCGetInfo) slot(36, QDSMCIDGetParent) slot(37, QDSAttrObjGetQabObj) slot(38, QDSElementGetQabObj) \
    slot(39, QDSMCGetQDEContainer)

/** "PDSWrite", 0x80000 */
#define NIMBREL_STRUCTURE_WRITE_SLOTS(slot) \
    slot(1, QDDocCreateStructTreeRoot) slot(2, QDDocRemoveStructTreeRoot) slot(3, QDSTreeRootInsertKid) \
    slot(4, QDSTreeRootRemoveKid) slot(5, QDSTreeRootReplaceKid) slot(6, QDSTreeRootCreateRoleMap) \
    slot(7, QDSTreeRootRemoveRoleMap) slot(8, QDSTreeRootCreateClassMap) slot(9, QDSTreeRootRemoveClassMap) \
    slot(10, QDSElementCreate) slot(11, QDSElementSetType) slot(12, QDSElementSetTitle) \
    slot(13, QDSElementIncrementRevision) slot(14, QDSElementAddAttrObj) slot(15, QDSElementRemoveAttrObj) \
    slot(16, QDSElementRemoveAllAttrObjs) slot(17, QDSElementAddClass) slot(18, QDSElementRemoveClass) \
    slot(19, QDSElementRemoveAllClasses) slot(20, QDSElementSetAlt) slot(21, QDSElementInsertKid) \
    slot(22, QDSElementInsertMCAsKid) slot(23, QDSElementInsertOBJAsKid) slot(24, QDSElementRemoveKid) \
    slot(25, QDSElementRemoveKidMC) slot(26, QDSElementReplaceKid) slot(27, QDSElementReplaceKidMC) \
    slot(28, QDSElementReplaceKidOBJ) slot(29, QDSElementSetID) slot(30, QDSElementClearID) \
    slot(31, QDSAttrObjCreate) slot(32, QDSAttrObjCreateFromStream) slot(33, QDSRoleMapMap) \
    slot(34, QDSRoleMapUnMapSrc) slot(35, QDSRoleMapUnMapDst) slot(36, QDSRoleMapCopy) \
    slot(37, QDSClassMapAddAttrObj) slot(38, QDSClassMapRemoveClass) slot(39, QDSClassMapRemoveAttrObj) \
    slot(40, QDSElementSetActualText) slot(41, QDSElementSetLanguage) slot(42, QDSElementRemoveKidOBJ) \
    slot(44, QDSElementInsertStmMCAsKid) slot(45, QDSTreeRootReplaceStreamRef)

/** "ZoriDovadEVA", 0x80000 */
#define NIMBREL_COLOUR_SLOTS(slot) \
    slot(1, QCApplyTransform) slot(2, QCEngineCount) slot(3, QCEngineInfo) slot(4, QCGetSettingsProfile) \
    slot(5, QCGetSettingsString) slot(6, QCGetSettingsUnsigned32) slot(7, QCGetWorkingSpaceProfile) \
    slot(8, QCLoadSettings) slot(9, QCMakeBufferProfile) slot(10, QCMakeCalGray) slot(11, QCMakeCalLab) \
    slot(12, QCMakeCalRGB) slot(13, QCMakeColorTransform) slot(14, QCMakePresetList) slot(15, QCMakeProfileList) \
    slot(16, QCMakeSettings) slot(17, QCMakeString) slot(18, QCMonitorProfile) slot(19, QCPresetFileToName) \
    slot(20, QCPresetListCount) slot(21, QCPresetListItemFile) slot(22, QCProfileColorSpace) slot(23, QCProfileData) \
    slot(24, QCProfileDescription) slot(25, QCProfileFromCode) slot(26, QCProfileFromDescription) \
    slot(27, QCProfileListCount) slot(28, QCProfileListItemCode) slot(29, QCProfileListItemDescription) \
    slot(30, QCProfileSize) slot(31, QCProfilesMatch) slot(32, QCSetEngine) slot(33, QCStringASCII) \
    slot(34, QCStringLocalized) slot(35, QCStringUnicode) slot(36, QCUnReferencePresetList) \
    slot(37, QCUnReferenceProfile) slot(38, QCUnReferenceProfileList) slot(39, QCUnReferenceSettings) \
    slot(40, QCUnReferenceString) slot(41, QCUnReferenceTransform)

/** "PDMetadata", 0x80000 */
#define NIMBREL_METADATA_SLOTS(slot) \
    slot(1, QDDocGetXAPMetadata) slot(2, QDDocSetXAPMetadata) slot(3, QabDictGetXAPMetadata) \
    slot(4, QabDictSetXAPMetadata) slot(5, QDDocCalculateImplicitMetadata) slot(6, QDEContainerGetXAPMetadata) \
    slot(7, QDEContainerSetXAPMetadata) slot(8, QDDocGetXAPMetadataProperty) slot(9, QDDocSetXAPMetadataProperty) \
    slot(10, QDDocGetMergedXAPKeywords) slot(11, QDDocMergeXAPKeywords)

/** Slots of "Core" and "VariDadiver" whose functions are not exported; their arguments are below. */
#define NIMBREL_CORE_ONLY_SLOTS(slot) slot(105, QUGetCurrentThreadId)
/* The table "VariDadiver" takes its slots from this list and from NIMBREL_SUPPORT_SLOTS, so a
   number may stand in just one of the two. The numbers 305 to 311 here fill the gap that the other
   list leaves between 304, QURealMatrixConcat, and 312, QUExceptionAddBreak. In the same way 105
   in NIMBREL_CORE_ONLY_SLOTS lies beyond 101, the last number of NIMBREL_CORE_SLOTS. The compiler
   does not report a number used twice, since enumerators may share a value; compare both lists by
   hand before you add a slot. */
#define NIMBREL_SUPPORT_ONLY_SLOTS(slot) \
    slot(305, QUUTF16ToMultiByte) slot(306, QUGuessCodePageForBOMText) slot(307, QUIsUnicodeBOM) \
    slot(308, QUMultiByteToUTF16BE) slot(309, QUGuessCodePageForUnicode) slot(310, QURankCodePagesForText) \
    slot(311, QUCodePagesForUnits)

/* Turns one list entry into one enumerator: slot(29, QabArrayLength) becomes `Slot_QabArrayLength
   = 29,`. The comma belongs to the macro because the lists separate their entries with spaces
   alone. Each number is written out, so gaps and the order of entries do not change a value, as
   they would if the enum counted by itself. An operand of ## is not macro-expanded first, so the
   constant keeps the spelling in the list even where a header defines a macro with the function's
   name. The definition is dropped after the enum, while the lists stay defined and can be expanded
   with another macro. */
#define NIMBREL_NAME_SLOT(number, function) Slot_##function = number,
/* The constants of all tables share one scope, but each table counts for itself. A function name
   in two lists is therefore a compile error, while equal numbers in different tables are normal:
   Slot_QURaise and Slot_QUmalloc are both 1. Nothing ties a constant to its table, so a mix-up
   compiles: Slot_QabArrayLength is 29, and entry 29 of "VariDadiver" is QUFileClose. Plug-ins
   compile these values in, so renumbering a slot makes one that is already built call another
   function; give a new function a free number instead. */
enum {
    /* The macro's name is passed without parentheses, so it is not expanded as an argument, but
       only once the list has put it before each pair. This line yields Slot_QURaise = 1 and so on
       to Slot_QUAtomGetString = 7, then goes on with Slot_QUGetHFTByNameAndVersion = 10; 8 and 9
       get no name. A function that starts with two underscores gives three in a row, as in
       Slot___QVAppRegisterNotification = 100. A new list needs a line of its own here, or its
       entries get no constants; the order of these lines does not matter. */
    NIMBREL_CORE_SLOTS(NIMBREL_NAME_SLOT)
    NIMBREL_SUPPORT_SLOTS(NIMBREL_NAME_SLOT)
    NIMBREL_EXTRA_SLOTS(NIMBREL_NAME_SLOT)
    NIMBREL_OBJECT_SLOTS(NIMBREL_NAME_SLOT)
    NIMBREL_DOCUMENT_SLOTS(NIMBREL_NAME_SLOT)
    NIMBREL_PAGE_CONTENT_SLOTS(NIMBREL_NAME_SLOT)
    NIMBREL_EDIT_READ_SLOTS(NIMBREL_NAME_SLOT)
    NIMBREL_EDIT_WRITE_SLOTS(NIMBREL_NAME_SLOT)
    NIMBREL_SYSTEM_FONT_SLOTS(NIMBREL_NAME_SLOT)
    NIMBREL_STRUCTURE_READ_SLOTS(NIMBREL_NAME_SLOT)
    NIMBREL_STRUCTURE_WRITE_SLOTS(NIMBREL_NAME_SLOT)
    NIMBREL_COLOUR_SLOTS(NIMBREL_NAME_SLOT)
    NIMBREL_METADATA_SLOTS(NIMBREL_NAME_SLOT)
    NIMBREL_CORE_ONLY_SLOTS(NIMBREL_NAME_SLOT)
    NIMBREL_SUPPORT_ONLY_SLOTS(NIMBREL_NAME_SLOT)
};
#undef NIMBREL_NAME_SLOT

/* clang-format on */

/* The functions that only the tables give. Lengths and sizes are in bytes, but in units where the text is `char16_t`.
 * Code pages are Windows' numbers, such as 1252.
 *
 * uint32_t QUGetCurrentThreadId(void)
 *     The system's id of the calling thread.
 * int32_t QUUTF16ToMultiByte(uint32_t codePage, const void* text, int32_t length, char* result, int32_t size)
 *     Converts UTF-16 behind a byte-order mark. Returns the bytes written, or those needed when `size` is 0, and 0 when
 *     they do not fit.
 * uint32_t QUGuessCodePageForBOMText(const void* text, int32_t length)
 *     Guesses a code page that holds UTF-16 behind a byte-order mark; 0 when there is no mark.
 * QUBool QUIsUnicodeBOM(const void* text, int32_t length)
 *     Whether the text starts with a byte-order mark.
 * int32_t QUMultiByteToUTF16BE(uint32_t codePage, const char* text, int32_t length, void* result, int32_t size)
 *     Converts to UTF-16, high byte first, behind a mark. Returns the bytes written, at most `size`, or those needed
 *     when `result` is null.
 * uint32_t QUGuessCodePageForUnicode(const char16_t* text, int32_t length)
 *     Guesses a code page that holds the text; a negative length ends it at its first 0.
 * void QURankCodePagesForText(char16_t* text, int32_t length, uint32_t* pages, int32_t capacity, uint32_t preferred)
 *     Lists code pages, those that hold most of the text first. Clear the list before: it may come out shorter. Symbols
 *     at U+F000 to U+F07F are replaced by their characters in `text`.
 * void QUCodePagesForUnits(char16_t* text, int32_t length, uint32_t* pages, uint32_t preferred)
 *     Gives each unit a code page that holds it, and leaves the entries of the others. Changes `text` likewise. */

#endif
