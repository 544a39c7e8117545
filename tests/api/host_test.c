/* A host written in C: it starts the library, catches its errors with setjmp, stops it and starts it again. */
#define _GNU_SOURCE
#include <dlfcn.h>
#include <nimbrel/nimbrel.h>
#include <setjmp.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#define CHECK(condition) check(condition, #condition, __LINE__)

static void check(int holds, const char* text, int line) {
    if (holds) return;
    fprintf(stderr, "line %d: %s\n", line, text);
    exit(1);
}

static QUErrorCode errorOf(void (*body)(QUCab), QUCab cab) {
    jmp_buf context;
    QCPushExceptionFrame(context, RestorePlugInFrame);
    if (setjmp(context) == 0) {
        body(cab);
        QCPopExceptionFrame();
        return 0;
    }
    QCPopExceptionFrame();
    return QCGetExceptionErrorCode();
}

/* Catches one error in a frame of its own, and then raises another through the library. */
static QUBool failingVisitor(QUCab cab, const char* key, int16_t kind, void* clientData) {
    (void)cab, (void)key, (void)kind, (void)clientData;
    CHECK(errorOf(QUCabDestroy, NULL) == QUErrBadParameter);
    QURaise(QURegisterErrorString(4, "The host gave up."));
    return 1;
}

static void visit(QUCab cab) { QUCabEnum(cab, failingVisitor, NULL); }

static void checkErrors(void) {
    char message[64] = "";
    QUCab cab = QUCabNew(); /* Left for shut-down to free. */
    QUCabPutText(cab, "key", QUTextFromInt32(7));
    const QUErrorCode code = errorOf(visit, cab);
    CHECK(code == 0x400C0001);
    CHECK(strcmp(QUGetErrorString(code, message, sizeof message), "The host gave up.") == 0);
}

/* Checks that each slot holds an exported function or the shared entry of the empty slots; counts the former. */
static int exportedSlots(HFT table, int first, int last, QUProc empty) {
    int count = 0;
    for (int slot = first; slot <= last; ++slot) {
        Dl_info info;
        void* entry = *(void**)&table[slot];
        if (table[slot] == empty) continue;
        count += dladdr(entry, &info) && info.dli_sname && dlsym(RTLD_DEFAULT, info.dli_sname) == entry;
    }
    return count;
}

static void checkTables(void) {
    uint32_t version = 0;
    HFT core = GetCoreHFT(&version);
    HFT extras = QUGetHFTByNameAndVersion(QUAtomFromString("RAZudid"), 0x90000);
    CHECK(version == 0x20000 && core == QUGetHFTByNameAndVersion(QUAtomFromString("Core"), 0x50000));
    CHECK(core[1] == (QUProc)QURaise && core[101] == (QUProc)__QVAppUnregisterNotification);
    CHECK(extras[41] == (QUProc)QUCabNew && extras[97] == (QUProc)QUCabPutUns);
    CHECK(exportedSlots(core, 1, 105, core[15]) == 14);
    CHECK(exportedSlots(extras, 1, 146, core[15]) == 96);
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

static void destroyPlugIn(HFTServer server, void* clientData) {
    (void)server, (void)clientData;
    CHECK(plugIn.closedDocuments == 1 && HFTIsValid(plugIn.core));
    ((QUAtom(*)(const char*))plugIn.core[5])("OfTheHost");
    CHECK(QUFileGetMDFile(plugIn.file, NULL, NULL) && QUFileClose(plugIn.file) == 0);
    CHECK(CoreLibInit(plugIn.resources) == 0 && CoreLibFin() == 0);
    QUCabDestroy(plugIn.settings);
    QDDocCreate();
    plugIn.finished = 1;
}

static void checkStopWithPlugIn(const char* resources) {
    plugIn.resources = resources;
    plugIn.core = GetCoreHFT(NULL);
    plugIn.settings = QUCabNew();
    plugIn.closedDocuments = plugIn.finished = 0;
    QUPathName path = QUPathFromPlatformPath("/dev/null");
    CHECK(QUFileSysOpenFile(NULL, path, QUFileModeRead, &plugIn.file) == 0);
    QUFileSysReleasePath(NULL, path);
    HFTServerNew("PlugIn", NULL, destroyPlugIn, NULL);
    __QVAppRegisterNotification(QUNotifyPDDocDidClose, NULL, (QUProc)countClosed, NULL);
    QDDocCreate();

    CoreLibFin();
    CHECK(plugIn.finished && plugIn.closedDocuments == 2);
}

/* The C++ runtime has destroyed the thread's own objects by now. */
static void catchAtExit(void) {
    if (errorOf(QUCabDestroy, NULL) != QUErrBadParameter) _Exit(1);
}

int main(int argc, char** argv) {
    CHECK(argc == 2);
    atexit(catchAtExit);
    CHECK(CoreLibInit("/no/such/folder") == -2 && CoreLibInit(NULL) == -2 && CoreLibFin() == 0);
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
