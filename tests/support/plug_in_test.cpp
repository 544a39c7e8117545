// Function tables and notifications: how plug-ins and hosts reach the library.
#include <dlfcn.h>
#include <nimbrel/nimbrel.h>

#include "common/testing.h"
#include "support/atoms.h"
#include "support/files/file.h"

namespace nimbrel {
namespace {

// The signature is lost here, so whoever takes an entry out of a table must cast it back to the
// function's own type before calling it.
template <class Function>
QUProc proc(Function* function) {
    return reinterpret_cast<QUProc>(function);
}

/// A server with one table, as a host would register it.
struct HostServer {
    // The lookup callback gets this object back through its last argument and answers with the
    // table, whatever version is asked for. The server holds the address of this object, so the
    // object must stay where it was built.
    HostServer(const char* name, uint32_t selectors)
        : server(HFTServerNew(
              name, [](HFTServer, uint32_t, void* self) { return static_cast<HostServer*>(self)->table; }, nullptr,
              this)),
          table(HFTNew(server, selectors)) {}
    ~HostServer() { HFTServerDestroy(server); }

    // Declared before the table because members are initialised in declaration order, and HFTNew
    // needs the finished server.
    HFTServer server;
    HFT table;
};

TEST(FunctionTables, LookupByNameAliasAndVersion) {
    const HFT extras = QUGetHFTByNameAndVersion("QUExtra"_atom, 0x90000);
    ASSERT_TRUE(extras);
    // The table has version 0x90000, so a request for 0x90001 finds nothing. The same name with
    // version 1 succeeds below, so a lower request is met.
    EXPECT_EQ(QUGetHFTByNameAndVersion("RAZudid"_atom, 0x90001), nullptr);
    EXPECT_EQ(HFTGetVersion(extras), 0x90000u);
    EXPECT_RAISES(error::NotImplemented, extras[146]());
    {
        // While this server lives, its table is found even under the other name, QUExtra. Leaving
        // the scope destroys the server, and the library's own table is found again.
        const HostServer newer("RAZudid", 1);
        EXPECT_EQ(QUGetHFTByNameAndVersion("QUExtra"_atom, 1), newer.table);
    }
    EXPECT_EQ(QUGetHFTByNameAndVersion("RAZudid"_atom, 1), extras);
}

TEST(FunctionTables, ReplacementsChainAndUnwind) {
    const HostServer host("Replaced", 5);
    const QUProc original = host.table[5] = proc(QUfree), first = proc(QUTextNew), second = proc(QUCabNew);
    HFTReplaceEntry(host.table, 5, first);
    HFTReplaceEntryEx(host.table, 5, second, host.server);
    // Asking what second replaced gives first, the next link of the chain.
    EXPECT_EQ(HFTGetReplacedEntry(host.table, 5, second), first);
    // The entry second went in with host.server, while this call passes null, and the entry stays
    // in place.
    HFTUnreplaceEntry(host.table, 5, second, nullptr);
    EXPECT_EQ(host.table[5], second);
    // The entry first went in without a server. Naming it here brings the slot back to the
    // original, although second was on top.
    HFTUnreplaceEntry(host.table, 5, first, nullptr);
    EXPECT_EQ(host.table[5], original);
    // Selectors count from 1, so a table of five refuses 0 and 6 as well as negative numbers.
    for (const int selector : {-1, 0, 6})
        EXPECT_RAISES(error::UnreplaceableSelector, HFTReplaceEntry(host.table, selector, first));
}

TEST(FunctionTables, TheViewerTableNamesTheProductAndItsExtensions) {
    EXPECT_STREQ(static_cast<char*>(QUGetConfiguration("Product"_atom)), "Nimbrel Library");

    Dl_info libc;
    // Looking up a symbol of the C library gives the path of a module that is really loaded.
    ASSERT_TRUE(dladdr(dlsym(RTLD_DEFAULT, "gnu_get_libc_version"), &libc));
    const PathPtr path(QUPathFromPlatformPath(libc.dli_fname));
    // Static storage lets the lambda for selector 376 name the record without a capture, which it
    // needs to become a plain function pointer. The path in it still belongs to the local owner
    // above.
    static struct {
        QUAtom name;
        QUBool loaded;
        QUPathName path;
    } record;
    record = {atom::Widget, true, path.get()};

    const HostServer viewer("ZoroViru", 377);
    viewer.table[9] = proc(+[] { return atom::Frame; });
    viewer.table[375] = proc(+[]() -> uint16_t { return 1; });
    viewer.table[376] = proc(+[](uint16_t) { return &record; });
    viewer.table[377] = proc(+[](void*) {});
    EXPECT_STREQ(static_cast<char*>(QUGetConfiguration("Product"_atom)), "Frame");

    QUExtension module = nullptr;
    QUEnumExtensions(
        [](QUExtension found, void* out) -> QUBool { return (*static_cast<void**>(out) = found) != nullptr; }, &module);
    ASSERT_TRUE(module);
    EXPECT_EQ(QUExtensionGetRegisteredName(module), atom::Widget);
    // With no buffer and size 0, the call still returns the full length of the path.
    EXPECT_EQ(size_t(QUExtensionGetFileName(module, nullptr, 0)), strlen(libc.dli_fname));
}

std::string calls;

// The user data points into the array of letters, so it tells the registrations apart. The letter
// c fails after it has been noted, and d removes the registration two places before its own, which
// is b.
void listen(QDDoc, QUErrorCode, void* name) {
    const char letter = *static_cast<char*>(name);
    calls += letter;
    if (letter == 'c') QURaise(error::BadParameter);
    if (letter == 'd')
        __QVAppUnregisterNotification(QUNotifyPDDocDidSave, nullptr, proc(listen), static_cast<char*>(name) - 2);
}

TEST(Notifications, NewestFirstPastFailuresAndRemovals) {
    char names[] = {'a', 'b', 'c', 'd'};
    for (char& name : names) __QVAppRegisterNotification(QUNotifyPDDocDidSave, nullptr, proc(listen), &name);
    // QUNotifyIdCount is not the notification sent below, so this registration must leave no
    // letter behind.
    __QVAppRegisterNotification(QUNotifyIdCount, nullptr, proc(listen), names);
    Notify_PDDocDidSave(nullptr, 0);
    // Each removal repeats the procedure and the pointer of its registration. The one for b is
    // already gone, and removing it again must do no harm.
    for (char& name : names) __QVAppUnregisterNotification(QUNotifyPDDocDidSave, nullptr, proc(listen), &name);
    Notify_PDDocDidSave(nullptr, 0);
    // The newest, d, runs first and removes b, then c raises without stopping the round, and a
    // comes last. The second round adds nothing.
    EXPECT_EQ(calls, "dca");
}

}  // namespace
}  // namespace nimbrel
