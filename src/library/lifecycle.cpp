// Starting and stopping the library: every layer's set-up and tear-down, in order.
#include <nimbrel/library.h>

#include <cstdlib>
#include <mutex>
#include <string>

#include "colour/device_colour.h"
#include "content/display_list/cache.h"
#include "document/resources/resource_cache.h"
#include "drawing/editing.h"
#include "edit/lifecycle.h"
#include "features/annotations/handlers.h"
#include "features/navigation/action_handlers.h"
#include "features/navigation/file_specs.h"
#include "fonts/cmap/cmap_registry.h"
#include "fonts/encodings.h"
#include "fonts/font_engine.h"
#include "fonts/system/installed_fonts.h"
#include "library/open_document.h"
#include "library/served_tables.h"
#include "objects/document.h"
#include "objects/streams/stream_open.h"
#include "security/provider.h"
#include "security/registry.h"
#include "support/atoms.h"
#include "support/cabinets/cabinet.h"
#include "support/error.h"
#include "support/files/file.h"
#include "support/files/path_text.h"
#include "support/files/url_file_system.h"
#include "support/ownership.h"
#include "support/plugins/function_tables.h"
#include "support/plugins/notifications.h"
#include "support/text/code_pages.h"
#include "support/text/text.h"
#include "text/word_finder.h"

namespace nimbrel {
namespace {

/// The resource sub-folders end in a slash; they are empty when no resource folder was given. What is in them is read
/// when it is needed, and the host may stand elsewhere by then.
struct Folders {
    std::string table, fonts, codemap;
    const char* temporary;
};

Folders CoreLibBuildResourceDirs(std::string resources, const char* temporary) {
    if (resources.empty()) return {.temporary = temporary};
    resources = pathText::absolute(resources);
    if (!resources.ends_with('/')) resources += '/';
    return {resources + "table/", resources + "fonts/", resources + "codemap/", temporary};
}

void QUSupportInit(const Folders& folders) {
    QUExceptionInit();
    QUFileTableInit(folders.temporary ? folders.temporary : "");
    QUFileRegisterFileSys(nullptr, QUURLFileSysNew());
    // Never raised, but it takes the first run-time code, and so decides the numbers of those that hosts register.
    constexpr int16_t severity = 4;
    QURegisterErrorString(severity, "LZW filter missing! Stream contents can not be decompressed correctly.");
}

void QUSupportFin() {
    QUFileTableFin();
    QUCabRegistryFin();
    freeTexts();
    QUErrorStringsFin();
    QUAtomFin();
    QUExceptionFin();
}

void QDLayerFin() {
    QDActionHandlerRegistryFin();
    QDAnnotHandlerRegistryFin();
    QDDocRegistryCloseAll();
    setCryptProvider(nullptr);
    QDCryptHandlerRegistryFin();
    QDResCacheFin();
}

void startDocumentLayers(const Folders& folders) {
    QDEncodingInit();
    QDCMapInit(folders.codemap);
    QDDisplayListCacheInit();
    QDCryptHandlerRegistryInit();
    setCryptProvider(&handlerCryptProvider());
    setExternalPathResolver(localPathOfFileSpec);
}

void stopDocumentLayers() {
    QDLayerFin();
    QDCMapFin();
    QDEncodingFin();
    QDDisplayListCacheFin();
}

/// A failed start answers the negated number of the step that failed.
enum Step {
    SystemFonts = 1,
    CodePages,
    Support,
    FunctionTables,
    Notifications,
    Objects,
    Documents,
    FontEngine,
    ContentEditing
};

void start(Step step, const Folders& folders) {
    switch (step) {
        case SystemFonts: YTFInitSysFontTable(folders.fonts); break;

        case CodePages: QUResourceTablesLoad(folders.table); break;

        case Support: QUSupportInit(folders); break;

        case FunctionTables: QUHFTServersInit(); break;

        case Notifications: break;

        case Objects: require(QabInit() == 0, error::Internal); break;

        case Documents: startDocumentLayers(folders); break;

        case FontEngine: QDFontEngineInit(folders.fonts); break;

        case ContentEditing:
            QDEInit();
            listenForChangedLayers();
            break;
    }
}

void stop(Step step) {
    switch (step) {
        case SystemFonts: YTFFinSysFontTable(); break;

        case CodePages:
            QCDefaultCMYKTransformFree();
            QUResourceTablesFree();
            break;

        case Support: QUSupportFin(); break;

        case FunctionTables: HFTRegistryFree(); break;

        case Notifications: QUNotifyFin(); break;

        case Objects: QabFin(); break;

        case Documents: stopDocumentLayers(); break;

        case FontEngine: QDFontEngineFin(); break;

        case ContentEditing: QDEFin(); break;
    }
}

int32_t startAll(const Folders& folders) {
    for (int step = SystemFonts; step <= ContentEditing; ++step) {
        if (attempt([&] { start(Step(step), folders); }) == 0) continue;
        for (int finished = step - 1; finished >= SystemFonts; --finished) attempt([&] { stop(Step(finished)); });
        return -step;
    }
    return 0;
}

/// Runs the destroy procedures and close notifications of hosts while all that they may call is still there.
/// Whatever they open or register meanwhile goes with the layers.
void dismissHosts() {
    QDActionHandlerRegistryFin();
    QDDocRegistryCloseAll();
    destroyServersOfHosts();
}

void stopAll() {
    attempt(dismissHosts);
    YTFRemoveTempFontFile();
    // Documents go first, while everything that closing them calls is still there.
    for (const Step step : {ContentEditing, Documents, FontEngine, Objects, Support, FunctionTables, Notifications,
                            SystemFonts, CodePages})
        attempt([&] { stop(step); });
}

struct Starts {
    std::recursive_mutex lock;
    uint32_t count = 0;
    /// Starts and stops from a host's procedure count for nothing while the last stop runs.
    bool stopping = false;
};

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

uint32_t PDFGetVersion() {
    constexpr std::string_view version = NIMBREL_VERSION;
    const char* minor = version.data() + version.find('.') + 1;
    return uint32_t(std::atoi(version.data())) << 16 | uint32_t(std::atoi(minor));
}

int32_t CoreLibInit(const char* resourceFolder) { return CoreLibInitV2(resourceFolder, nullptr); }

int32_t CoreLibInitV2(const char* resourceFolder, const char* temporaryFolder) {
    return valueOr<int32_t>(-CodePages, [&] {
        auto& starts = immortal<Starts>();
        const std::lock_guard lock(starts.lock);
        if (starts.stopping) return 0;
        const Folders folders = CoreLibBuildResourceDirs(resourceFolder ? resourceFolder : "", temporaryFolder);
        const int32_t result = starts.count > 0 ? 0 : startAll(folders);
        if (result == 0) ++starts.count;
        return result;
    });
}

int32_t CoreLibFin() { return CoreLibFinEx(0); }

int32_t CoreLibFinEx(uint32_t flags) {
    auto& starts = immortal<Starts>();
    const std::lock_guard lock(starts.lock);
    if (starts.count == 0) return 0;
    if (--starts.count == 0) {
        starts.stopping = true;
        stopAll();
        starts.stopping = false;
    } else if (flags & CoreLibFinUnregisterHandlers) {
        QDActionHandlerRegistryFin();
    }
    return 0;
}
