// The function tables that the library serves. Their slot numbers are a contract with plug-ins.
#include "library/served_tables.h"

#include <nimbrel/nimbrel.h>

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "library/code_page_entries.h"
#include "platform/system.h"
#include "support/error.h"
#include "support/plugins/function_tables.h"

namespace nimbrel {
namespace {

// What GetCoreHFT reports. It is separate from the newest version of the Core table, 0x50000,
// against which `fill` checks.
constexpr uint32_t reportedCoreVersion = 0x20000;

// Drops the function's type so that functions of different signatures fit in one list. A caller
// has to cast the entry back to the exact type before calling it.
struct Slot {
    template <class Function>
    Slot(uint32_t selector, Function* function) : selector(selector), entry(reinterpret_cast<QUProc>(function)) {}

    uint32_t selector;
    QUProc entry;
};

// The address of an element is handed to its server as client data, so the elements must stay
// where they are while the servers exist. `table` is null until `serve` has run.
struct ServedTable {
    const char* name;
    uint32_t newestVersion;
    uint32_t selectorCount;
    std::vector<Slot> slots;
    HFT table = nullptr;
};

void* secondArgument(void*, void* second) { return second; }
void doNothing() {}

// Fills the slots that have no function, so that calling one raises NotImplemented instead of
// jumping through an unset pointer.
uintptr_t notImplemented() {
    QURaise(error::NotImplemented);
    return 0;
}

#define NIMBREL_EXPORT(number, function) Slot(number, ::function),
#define NIMBREL_ENTRY(number, function) Slot(number, codePageEntries::function),

/// In the order in which they are built.
ServedTable servedTables[] = {
    {"Core",
     0x50000,
     105,
     {NIMBREL_CORE_SLOTS(NIMBREL_EXPORT) Slot(8, secondArgument), Slot(9, doNothing),
      Slot(Slot_QUGetCurrentThreadId, QUGetCurrentThreadId)}},
    {"VariDadiver", 0x90000, 314, {NIMBREL_SUPPORT_SLOTS(NIMBREL_EXPORT) NIMBREL_SUPPORT_ONLY_SLOTS(NIMBREL_ENTRY)}},
    {"Cos", 0x90000, 314, {NIMBREL_OBJECT_SLOTS(NIMBREL_EXPORT)}},
    {"RURudoz", 0x90000, 710, {NIMBREL_DOCUMENT_SLOTS(NIMBREL_EXPORT)}},
    {"PagePDEContent", 0x60000, 15, {NIMBREL_PAGE_CONTENT_SLOTS(NIMBREL_EXPORT)}},
    {"PDFEditRead", 0x90000, 312, {NIMBREL_EDIT_READ_SLOTS(NIMBREL_EXPORT)}},
    {"PDFEditWrite", 0x90000, 309, {NIMBREL_EDIT_WRITE_SLOTS(NIMBREL_EXPORT)}},
    {"PDSysFont", 0x40000, 65, {NIMBREL_SYSTEM_FONT_SLOTS(NIMBREL_EXPORT)}},
    {"PDSRead", 0x80000, 46, {NIMBREL_STRUCTURE_READ_SLOTS(NIMBREL_EXPORT)}},
    {"PDSWrite", 0x80000, 48, {NIMBREL_STRUCTURE_WRITE_SLOTS(NIMBREL_EXPORT)}},
    {"RAZudid", 0x90000, 146, {NIMBREL_EXTRA_SLOTS(NIMBREL_EXPORT)}},
    {"ZoriDovadEVA", 0x80000, 42, {NIMBREL_COLOUR_SLOTS(NIMBREL_EXPORT)}},
    {"PDMetadata", 0x80000, 11, {NIMBREL_METADATA_SLOTS(NIMBREL_EXPORT)}},
};

#undef NIMBREL_EXPORT
#undef NIMBREL_ENTRY

// Bound to the first element, so Core has to stay at the head of the array.
const ServedTable& coreTable = servedTables[0];

// Any version up to the newest gets the same table: Core answers 0x40000 and 0x50000 alike, and
// 0x60000 with null.
HFT fill(HFTServer, uint32_t version, void* clientData) {
    const auto& served = *static_cast<ServedTable*>(clientData);
    return version <= served.newestVersion ? served.table : nullptr;
}

void destroy(HFTServer, void* clientData) {
    // The pointer is cleared before the table is destroyed, so `fill` and GetCoreHFT give null
    // afterwards and not a dangling table.
    HFTDestroy(std::exchange(static_cast<ServedTable*>(clientData)->table, nullptr));
}

void serve(ServedTable& served) {
    const HFTServer server = HFTServerNew(served.name, fill, destroy, &served);
    markAsBuiltIn(server);
    HFTServerSetVersion(server, served.newestVersion);
    served.table = HFTNew(server, served.selectorCount);
    // Selectors count from 1, so entry 0 is left alone and Core fills 1 to 105. This must come
    // before the next loop, which overwrites the slots that have a function.
    std::fill_n(served.table + 1, served.selectorCount, reinterpret_cast<QUProc>(notImplemented));
    // Nothing checks the range here: a selector must lie between 1 and `selectorCount`. If a
    // number is listed twice, the later slot wins.
    for (const Slot& slot : served.slots) served.table[slot.selector] = slot.entry;
}

}  // namespace

void QUHFTServersInit() {
    for (ServedTable& table : servedTables) serve(table);
}

}  // namespace nimbrel

HFT GetCoreHFT(uint32_t* version) {
    if (version) *version = nimbrel::reportedCoreVersion;
    // Null before QUHFTServersInit has built the table and after its server has been destroyed.
    return nimbrel::coreTable.table;
}
