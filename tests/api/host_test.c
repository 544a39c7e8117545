/* A host written in C: it starts the library, catches its errors with setjmp, stops it and starts it again. */
#define _GNU_SOURCE
#include <dlfcn.h>
#include <nimbrel/nimbrel.h>
#include <setjmp.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

/* The condition is evaluated exactly once, so calls that change state, such as a start or a stop
   of the library, may stand in it. */
#define CHECK(condition) check(condition, #condition, __LINE__)

/* Ends the process through exit, so catchAtExit still runs after a failed check. */
static void check(int holds, const char* text, int line) {
    if (holds) return;
    fprintf(stderr, "line %d: %s\n", line, text);
    exit(1);
}

/* Runs the body in an exception frame of its own and gives the code that it raised, or 0 when it
   came back normally. Frames may nest: failingVisitor calls this while the frame around visit is
   still open. */
static QUErrorCode errorOf(void (*body)(QUCab), QUCab cab) {
    jmp_buf context;
    /* The frame is pushed before setjmp has filled the context, so nothing that can raise may
       stand between the two. */
    QCPushExceptionFrame(context, RestorePlugInFrame);
    if (setjmp(context) == 0) {
        body(cab);
        QCPopExceptionFrame();
        return 0;
    }
    /* Both ways out pop the frame, since the context it refers to ends with this function. */
    QCPopExceptionFrame();
    return QCGetExceptionErrorCode();
}

/* Catches one error in a frame of its own, and then raises another through the library. */
static QUBool failingVisitor(QUCab cab, const char* key, int16_t kind, void* clientData) {
    (void)cab, (void)key, (void)kind, (void)clientData;
    /* The inner frame takes this error alone. The one that checkErrors has opened around the
       enumeration must still be in place for the raise below. */
    CHECK(errorOf(QUCabDestroy, NULL) == QUErrBadParameter);
    /* Jumps out through QUCabEnum to the frame of errorOf in checkErrors, so the return below is
       not reached. */
    QURaise(QURegisterErrorString(4, "The host gave up."));
    return 1;
}

static void visit(QUCab cab) { QUCabEnum(cab, failingVisitor, NULL); }

static void checkErrors(void) {
    char message[64] = "";
    QUCab cab = QUCabNew(); /* Left for shut-down to free. */
    /* One entry is needed for the enumeration to call the visitor. With an empty cabinet, nothing
       would be raised and errorOf would give 0. */
    QUCabPutText(cab, "key", QUTextFromInt32(7));
    const QUErrorCode code = errorOf(visit, cab);
    CHECK(code == 0x400C0001);
    /* The text was registered inside the visitor, and is found here by the code alone. */
    CHECK(strcmp(QUGetErrorString(code, message, sizeof message), "The host gave up.") == 0);
}

static HFT tableOf(const char* name, uint32_t version) {
    return QUGetHFTByNameAndVersion(QUAtomFromString(name), version);
}

/* Has the signature that errorOf expects. A slot without a function must raise
   QUErrNotImplemented, which checkTables looks for. */
static void callEmptySlot(QUCab cab) {
    (void)cab;
    tableOf("PagePDEContent", 1)[15]();
}

/* Each slot that is named after an exported function holds that function. */
#define CHECK_SLOT(number, function) CHECK(*(void**)&table[number] == dlsym(RTLD_DEFAULT, #function));
/* A name and its alias must lead to one table, and the version given is the highest that is
   answered: "Core" is found for 0x50000 and for 1, but not for 0x50001. The variable must be
   called table, because CHECK_SLOT uses that name. */
#define CHECK_TABLE(name, alias, version, SLOTS)                                  \
    {                                                                             \
        HFT table = tableOf(name, version);                                       \
        CHECK(table&& table == tableOf(alias, 1) && !tableOf(name, version + 1)); \
        SLOTS(CHECK_SLOT)                                                         \
    }

static void checkTables(void) {
    CHECK_TABLE("Core", "Core", 0x50000, NIMBREL_CORE_SLOTS)
    CHECK_TABLE("VariDadiver", "PelandiSupport", 0x90000, NIMBREL_SUPPORT_SLOTS)
    CHECK_TABLE("RAZudid", "QUExtra", 0x90000, NIMBREL_EXTRA_SLOTS)
    CHECK_TABLE("Cos", "Qab", 0x90000, NIMBREL_OBJECT_SLOTS)
    CHECK_TABLE("RURudoz", "QDModel", 0x90000, NIMBREL_DOCUMENT_SLOTS)
    CHECK_TABLE("PagePDEContent", "PageQDEContent", 0x60000, NIMBREL_PAGE_CONTENT_SLOTS)
    CHECK_TABLE("PDFEditRead", "PDFEditRead", 0x90000, NIMBREL_EDIT_READ_SLOTS)
    CHECK_TABLE("PDFEditWrite", "PDFEditWrite", 0x90000, NIMBREL_EDIT_WRITE_SLOTS)
    CHECK_TABLE("PDSysFont", "QDSysFont", 0x40000, NIMBREL_SYSTEM_FONT_SLOTS)
    CHECK_TABLE("PDSRead", "QDSRead", 0x80000, NIMBREL_STRUCTURE_READ_SLOTS)
    CHECK_TABLE("PDSWrite", "QDSWrite", 0x80000, NIMBREL_STRUCTURE_WRITE_SLOTS)
    CHECK_TABLE("ZoriDovadEVA", "ZoriDovadEVA", 0x80000, NIMBREL_COLOUR_SLOTS)
    CHECK_TABLE("PDMetadata", "PDMetadata", 0x80000, NIMBREL_METADATA_SLOTS)

    uint32_t version = 0;
    /* The version reported here is 0x20000, though the table is the same one that is found by name
       for 0x50000. */
    HFT core = GetCoreHFT(&version);
    CHECK(version == 0x20000 && core == tableOf("Core", 0x50000));
    CHECK(((void* (*)(void*, void*))core[8])(NULL, core) == core);
    CHECK(errorOf(callEmptySlot, NULL) == QUErrNotImplemented);

    /* The functions that only a table gives. */
    HFT support = tableOf("VariDadiver", 1);
    /* A big-endian byte order mark and two units make six bytes. The length is passed on its own,
       so the terminating zero of the literal does not count. */
    const char greek[] = "\xFE\xFF\x03\xB1\x03\xB2"; /* alpha, beta */
    char bytes[2];
    CHECK(((int32_t(*)(uint32_t, const void*, int32_t, char*, int32_t))support[Slot_QUUTF16ToMultiByte])(
              1253, greek, 6, bytes, 2) == 2);
    /* The two bytes are alpha and beta in code page 1253. No zero follows them, hence memcmp. */
    CHECK(memcmp(bytes, "\xE1\xE2", 2) == 0);
    uint16_t units[] = {0x3B1, 'b', 0xF041};
    uint32_t pages[3] = {0};
    ((void (*)(uint16_t*, int32_t, uint32_t*, int32_t, uint32_t))support[Slot_QURankCodePagesForText])(units, 3, pages,
                                                                                                       1, 1252);
    /* Alpha puts 1253 first, although 1252 was passed in. The call also changes the text itself:
       0xF041 has become 0x41, the letter A. */
    CHECK(pages[0] == 1253 && pages[1] == 0 && units[2] == 'A');
}

/* What a plug-in leaves for its destroy procedure, which the last stop runs. */
static struct {
    const char* resources;
    HFT core;
    QUCab settings;
    QUFile file;
    int closedDocuments;
    int finished;
} plugIn;

static void countClosed(QDDoc doc, void* clientData) {
    (void)doc, (void)clientData;
    ++plugIn.closedDocuments;
}

/* Runs inside the last stop, when the document left open by checkStopWithPlugIn is closed already,
   but tables, files and cabinets must still work. */
static void destroyPlugIn(HFTServer server, void* clientData) {
    (void)server, (void)clientData;
    CHECK(plugIn.closedDocuments == 1 && HFTIsValid(plugIn.core));
    ((QUAtom(*)(const char*))plugIn.core[5])("OfTheHost");
    CHECK(QUFileGetMDFile(plugIn.file, NULL, NULL) && QUFileClose(plugIn.file) == 0);
    /* A start and a stop nested in the running stop must both succeed without upsetting it. */
    CHECK(CoreLibInit(plugIn.resources) == 0 && CoreLibFin() == 0);
    QUCabDestroy(plugIn.settings);
    /* Even a document made this late has to be closed by the stop, which takes the count from 1 to
       2. */
    QDDocCreate();
    plugIn.finished = 1;
}

static void checkStopWithPlugIn(const char* resources) {
    plugIn.resources = resources;
    plugIn.core = GetCoreHFT(NULL);
    plugIn.settings = QUCabNew();
    /* The struct outlives a round, so the second one would otherwise begin with the counts of the
       first. */
    plugIn.closedDocuments = plugIn.finished = 0;
    QUPathName path = QUPathFromPlatformPath("/dev/null");
    CHECK(QUFileSysOpenFile(NULL, path, QUFileModeRead, &plugIn.file) == 0);
    QUFileSysReleasePath(NULL, path);
    HFTServerNew("PlugIn", NULL, destroyPlugIn, NULL);
    __QVAppRegisterNotification(QUNotifyPDDocDidClose, NULL, (QUProc)countClosed, NULL);
    QDDocCreate();

    /* Pairs with the start in main's loop, so this is the stop that calls destroyPlugIn. */
    CoreLibFin();
    CHECK(plugIn.finished && plugIn.closedDocuments == 2);
}

/* The C++ runtime has destroyed the thread's own objects by now. */
static void catchAtExit(void) {
    /* Calling exit again from an exit handler is undefined, so a failure leaves through _Exit. */
    if (errorOf(QUCabDestroy, NULL) != QUErrBadParameter) _Exit(1);
}

/* The library reads most resources when it needs them. */
static void checkStartFolders(const char* resources) {
    /* The library starts with a relative folder and the working directory then changes, so the
       resources read below are found only if the start has settled where "." was. */
    CHECK(chdir(resources) == 0 && CoreLibInit(".") == 0 && chdir("/") == 0);
    uint8_t* coverage = UTF16CheckTbl(QUAtomFromString("UniJIS-UTF16-H"));
    CHECK(coverage != NULL);
    QUfree(coverage);
    CoreLibFin();

    char folder[] = "/tmp/resourcesXXXXXX", table[4096];
    snprintf(table, sizeof table, "%s/table", resources);
    CHECK(mkdtemp(folder) && chdir(folder) == 0 && symlink(table, "table") == 0);
    /* The result is checked after the folder has been removed, so that a failure leaves nothing
       behind in /tmp. */
    const int32_t withoutCMaps = CoreLibInit(folder);
    CHECK(unlink("table") == 0 && chdir("/") == 0 && rmdir(folder) == 0);
    CHECK(withoutCMaps == -7);
}

/* The argument is the folder of resources. It has to be absolute, because checkStartFolders leaves
   the process in the root directory before the folder is used again. */
int main(int argc, char** argv) {
    CHECK(argc == 2);
    CHECK(PDFGetVersion() == 1);
    /* Exit handlers run in reverse order, so one registered before the first start runs after
       those that are added later. */
    atexit(catchAtExit);
    /* A start that fails does not count, and a stop without a start gives 0. */
    CHECK(CoreLibInit("/no/such/folder") == -2 && CoreLibInit(NULL) == -2 && CoreLibFin() == 0);
    checkStartFolders(argv[1]);
    /* The second round shows that a stop leaves nothing over: no core table, and no atom from the
       first round or its destroy procedure. */
    for (int round = 0; round < 2; ++round) {
        CHECK(GetCoreHFT(NULL) == NULL);
        CHECK(CoreLibInit(argv[1]) == 0);
        CHECK(!QUAtomExistsForString("OfTheHost", NULL));
        QUAtomFromString("OfTheHost");

        CHECK(CoreLibInit(NULL) == 0 && CoreLibFin() == 0); /* A nested start only counts. */
        checkErrors();
        checkTables();
        checkStopWithPlugIn(argv[1]);
    }
    return 0;
}
