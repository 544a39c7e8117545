// The function tables that the library serves. Their slot numbers are a contract with plug-ins.
#include "library/served_tables.h"

#include <nimbrel/atoms.h>
#include <nimbrel/cabinets.h>
#include <nimbrel/notifications.h>
#include <nimbrel/text.h>

#include <algorithm>
#include <initializer_list>

#include "platform/system.h"
#include "support/error.h"
#include "support/plugins/function_tables.h"

namespace nimbrel {
namespace {

constexpr uint32_t reportedCoreVersion = 0x20000;

struct Slot {
    template <class Function>
    Slot(uint32_t selector, Function* function) : selector(selector), entry(reinterpret_cast<QUProc>(function)) {}

    uint32_t selector;
    QUProc entry;
};

struct ServedTable {
    const char* name;
    uint32_t newestVersion;
    uint32_t selectorCount;
    HFT table = nullptr;
};

ServedTable coreTable{.name = "Core", .newestVersion = 0x50000, .selectorCount = 105};
ServedTable extrasTable{.name = "RAZudid", .newestVersion = 0x90000, .selectorCount = 146};

void* secondArgument(void*, void* second) { return second; }
void doNothing() {}

uintptr_t notImplemented() {
    QURaise(error::NotImplemented);
    return 0;
}

HFT fill(HFTServer, uint32_t version, void* clientData) {
    const auto& served = *static_cast<ServedTable*>(clientData);
    return version <= served.newestVersion ? served.table : nullptr;
}

void destroy(HFTServer, void* clientData) {
    HFTDestroy(std::exchange(static_cast<ServedTable*>(clientData)->table, nullptr));
}

void serve(ServedTable& served, std::initializer_list<Slot> slots) {
    const HFTServer server = HFTServerNew(served.name, fill, destroy, &served);
    markAsBuiltIn(server);
    HFTServerSetVersion(server, served.newestVersion);
    served.table = HFTNew(server, served.selectorCount);
    std::fill_n(served.table + 1, served.selectorCount, reinterpret_cast<QUProc>(notImplemented));
    for (const Slot& slot : slots) served.table[slot.selector] = slot.entry;
}

void serveCore() {
    const std::initializer_list<Slot> slots = {
        {1, QURaise},
        {2, QCPushExceptionFrame},
        {3, QCPopExceptionFrame},
        {4, QCGetExceptionErrorCode},
        {5, QUAtomFromString},
        {6, QUAtomExistsForString},
        {7, QUAtomGetString},
        {8, secondArgument},
        {9, doNothing},
        {10, QUGetHFTByNameAndVersion},
        {11, QUGetConfiguration},
        {12, QUEnumExtensions},
        {13, QUExtensionGetFileName},
        {14, QUExtensionGetRegisteredName},
        {100, __QVAppRegisterNotification},
        {101, __QVAppUnregisterNotification},
        {105, QUGetCurrentThreadId},
    };
    serve(coreTable, slots);
}

void serveExtras() {
    const std::initializer_list<Slot> slots = {
        {1, QUScriptToHostEncoding},
        {2, QUScriptFromHostEncoding},
        {3, QUTextNew},
        {4, QUTextFromUnicode},
        {5, QUTextFromSizedUnicode},
        {6, QUTextFromEncoded},
        {7, QUTextFromSizedEncoded},
        {8, QUTextFromScriptText},
        {9, QUTextFromSizedScriptText},
        {10, QUTextFromQDText},
        {11, QUTextFromSizedQDText},
        {12, QUTextDestroy},
        {13, QUTextSetUnicode},
        {14, QUTextSetSizedUnicode},
        {15, QUTextSetEncoded},
        {16, QUTextSetSizedEncoded},
        {17, QUTextSetScriptText},
        {18, QUTextSetSizedScriptText},
        {19, QUTextSetQDText},
        {20, QUTextSetSizedQDText},
        {21, QUTextGetUnicode},
        {22, QUTextGetUnicodeCopy},
        {23, QUTextGetEncoded},
        {24, QUTextGetEncodedCopy},
        {25, QUTextGetScriptText},
        {26, QUTextGetScriptTextCopy},
        {27, QUTextGetQDTextCopy},
        {28, QUTextGetBestEncoding},
        {29, QUTextGetBestScript},
        {30, QUTextGetCountry},
        {31, QUTextSetCountry},
        {32, QUTextGetLanguage},
        {33, QUTextSetLanguage},
        {34, QUTextCat},
        {35, QUTextCatMany},
        {36, QUTextCopy},
        {37, QUTextDup},
        {38, QUTextCmp},
        {39, QUTextReplace},
        {40, QUTextReplaceASCII},
        {41, QUCabNew},
        {42, QUCabFromEntryList},
        {43, QUCabDestroy},
        {44, QUCabNumEntries},
        {45, QUCabKnown},
        {46, QUCabGetType},
        {47, QUCabEnum},
        {48, QUCabRemove},
        {49, QUCabGetBool},
        {50, QUCabPutBool},
        {51, QUCabGetInt},
        {52, QUCabPutInt},
        {53, QUCabGetAtom},
        {54, QUCabPutAtom},
        {55, QUCabGetDouble},
        {56, QUCabPutDouble},
        {57, QUCabGetPointerRaw},
        {58, QUCabDetachPointerRaw},
        {59, QUCabPutPointerRaw},
        {60, QUCabGetPointerDestroyProc},
        {61, QUCabGetPointerType},
        {62, QUCabPutCab},
        {63, QUCabGetCab},
        {64, QUCabDetachCab},
        {65, QUCabGetString},
        {66, QUCabGetStringCopy},
        {67, QUCabDetachString},
        {68, QUCabPutString},
        {69, QUCabGetText},
        {70, QUCabDetachText},
        {71, QUCabPutText},
        {72, QUCabGetBinary},
        {73, QUCabGetBinaryCopy},
        {74, QUCabDetachBinary},
        {75, QUCabPutBinary},
        {76, QUCabPutNull},
        {77, QUCabMakeEmpty},
        {78, QUCabDestroyEmpties},
        {79, QUCabCopy},
        {80, QUCabDup},
        {81, QUCabValueEqual},
        {82, QUCabEqual},
        {83, QUCabMunge},
        {84, QUCabPutPathName},
        {85, QUCabGetPathNameCopy},
        {86, QUCabDetachPathName},
        {87, QUCabWriteToStream},
        {88, QUCabReadFromStream},
        {89, QUCabRename},
        {90, QUTextIsEmpty},
        {91, QUTextNormalizeEndOfLine},
        {92, QUTextFromInt32},
        {93, QUTextFromUns32},
        {94, QUTextMakeEmpty},
        {96, QUCabGetUns},
        {97, QUCabPutUns},
    };
    serve(extrasTable, slots);
}

}  // namespace

void QUHFTServersInit() {
    serveCore();
    serveExtras();
}

}  // namespace nimbrel

HFT GetCoreHFT(uint32_t* version) {
    if (version) *version = nimbrel::reportedCoreVersion;
    return nimbrel::coreTable.table;
}
