// A host may take its time in every procedure that it hands over: the bounds of the running call do not count it.
#include <nimbrel/nimbrel.h>

#include <cstring>

#include "common/racing_clock.h"
#include "common/varied_page.h"
#include "content/page/page_draw.h"
#include "document/http_server.h"
#include "document/resources/xobject.h"
#include "fonts/font_record.h"
#include "library/leaping_clock.h"
#include "security/registry.h"
#include "security/secured_files.h"
#include "security/standard/prompts.h"
#include "support/atoms.h"
#include "support/memory.h"
#include "support/text/text.h"

namespace nimbrel::test {
namespace {

// takeLong raises this count, and the tests set it back to 0 before the part they measure. Without
// a lower bound on it, a case whose procedures were not asked at all would pass as well.
int procedureCalls = 0;

// Nothing sleeps here. The time passes by moving secondsAhead on by 20, so a case with seven calls
// puts the clock 140 s ahead at hardly any cost in real time.
void takeLong() {
    secondsAhead += 20;
    ++procedureCalls;
}

/// Serves as any procedure, which takes 20 s and returns `answer`.
template <auto answer>
struct Slow {
    // The compiler deduces Result and Parameters from the type of the parameter or field that a
    // Slow is given to. For a HostProc<QUBool(QDDoc, void*)> it picks QUBool and the pair QDDoc,
    // void*, so one constant fits procedures of quite different signatures.
    template <class Result, class... Parameters>
    operator HostProc<Result(Parameters...)>() const {
        // The lambda needs no capture, because `answer` is a template argument and thus part of
        // the type. Each pair of answer and signature gives a function of its own.
        return [](Parameters...) -> Result {
            takeLong();
            // An object handle gets nullObj rather than a converted number, and a void procedure
            // returns nothing. Any other result type is made from `answer`, so 0 becomes false or
            // a null pointer and 1 becomes true or a count of one.
            if constexpr (std::is_same_v<Result, QabObj>)
                return nullObj;
            else if constexpr (!std::is_void_v<Result>)
                return Result(answer);
        };
    }
};

// As the answer to a cancel procedure, 0 lets the work go on: the transfer in MayCancelATransfer
// still ends with a readable document.
constexpr Slow<0> slow;
// For enumerations, where a false answer would end the walk at the first item.
constexpr Slow<1> slowYes;

// The same constant stands four times, but each field converts it to its own signature. These four
// make up most of the seven procedures that the "save" case counts.
const QDProgressMonitor monitor{sizeof monitor, slow, slow, slow, slow};

/// A page that has one of everything that hosts can ask for.
Objects page() {
    // The objects in the list are numbered from 5 on, in their order: 5 the font, 6 its glyph, 7
    // the image, 8 the layer, 9 the annotation and 10 the information dictionary. The references
    // in the strings, the trailers of the tests and calls such as doc.obj(7) rely on that, so
    // append new objects at the end. The image is 1 by 1 with 8 bits of gray, which is the single
    // byte that "00>" decodes to.
    return onePage(
        "BT/F 10 Tf 10 10 Td(a)Tj ET/I Do",
        "/ProcSet[/PDF]/ColorSpace<</C[/CalGray<</WhitePoint[1 1 1]>>]>>/Font<</F 5 0 R>>"
        "/XObject<</I 7 0 R>>/Properties<</L 8 0 R>>",
        {"<</Type/Font/Subtype/Type3/FontMatrix[.1 0 0 .1 0 0]/FontBBox[0 0 9 9]/CharProcs<</a 6 0 R>>"
         "/Encoding<</Differences[97/a]>>/FirstChar 97/LastChar 97/Widths[9]>>",
         stream("", "9 0 0 0 9 9 d1 0 0 9 9 re f"),
         stream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/Filter/AHx", "00>"),
         "<</Type/OCG/Name(L)>>", "<</Subtype/Slow/Rect[0 0 9 9]>>", "<</Title(T)>>"},
        "/MediaBox[0 0 99 99]/Annots[9 0 R]", "/OCProperties<</OCGs[8 0 R]/D<<>>/Configs[<<>>]>>");
}

void draw(const TestDoc& doc) {
    const RacingClock hostsAreAskedAtOnce;
    const QUFixedMatrix identity{QUFixedOne, 0, 0, QUFixedOne, 0, 0};
    // Ten pixels of 3 bytes make a row of 30 bytes, and ten rows make 300. The size, the depth and
    // the row length in the next call must change together with this.
    std::vector<uint8_t> pixels(300);
    QDPageDrawContentsToMemory(doc.page().get(), &identity, nullptr, QDDepthRGB24, pixels.data(), 10, 10, 30, slow,
                               nullptr);
}

// Seven procedures are handed over: four in the monitor, then cancelProc, preSaveProc and
// objectWrittenProc. QDSaveCopy writes to a path of its own.
void save(const TestDoc& doc) {
    const TestFile copy("");
    QDDocSaveParams params{.size = sizeof params,
                           .flags = QDSaveFull | QDSaveCopy,
                           .path = copy.pathName(),
                           .monitor = &monitor,
                           .cancelProc = slow,
                           .preSaveProc =
                               [](QDDoc doc, QDDocPreSaveRecord* record, void*) {
                                   // The time passes before the host calls back into the library
                                   // through the record, so markProc runs when the 20 s are
                                   // already gone.
                                   takeLong();
                                   record->markProc(catalogOf(doc), true);
                               },
                           .objectWrittenProc = slow};
    QDDocSaveWithParams(doc, &params);
}

// The source has no end: its procedure fills whatever buffer it is given and says so. A short read
// can therefore only mean that the stream gave up on the slow host.
void readFromProcedure(const TestDoc&) {
    const Owned<QUStm, QUStmClose> source(QUProcStmRdOpen(
        [](char* buffer, int32_t count, void*) {
            takeLong();
            std::fill_n(buffer, count, 'a');
            return count;
        },
        nullptr));
    char bytes[5000];
    // Items are 1 byte long, so the result is a number of bytes and must be the full 5000.
    EXPECT_EQ(QUStmRead(bytes, 1, sizeof bytes, source.get()), int32_t(sizeof bytes));
}

void copyActions(const TestDoc& doc) {
    // The handler is static because the library is given its address, which has to outlast this
    // function while the handler is registered. Its type, "Slow", is what ties it to the action
    // <</S/Slow>> below. Seven procedures are filled in, and the "actions" case expects at least
    // seven calls.
    static QDActionHandler handler{
        {}, [](QDActionHandler*) { return takeLong(), atomOf("Slow"); }, slowYes, slowYes, slowYes, slow, slow, slow};
    QDRegisterActionHandler(&handler);
    QDActionClipboardData* const copied = QDActionCopy(doc.parse("<</S/Slow>>"));
    EXPECT_TRUE(QDActionCanPaste(doc, copied));
    QDActionPaste(doc, copied);
    QDActionDestroyClipboardData(copied);
    // The additional CoreLibInit is paired with the CoreLibFinEx after it, whose flag takes the
    // handlers off again, so that this handler does not linger into later cases.
    CoreLibInit(nullptr);
    CoreLibFinEx(CoreLibFinUnregisterHandlers);
}

void askForAppearance(const TestDoc& doc) {
    // Two procedures are filled in, the type and the last one, and the case expects two calls. The
    // type has to be "Slow" to match the /Subtype of object 9, the annotation on the page.
    static QDAnnotHandler handler{{}, [](QDAnnotHandler*) { return takeLong(), atomOf("Slow"); }, {}, slow};
    QDRegisterAnnotHandler(&handler);
    QDPageAnnotationFlattenAll(doc.page().get(), nullptr, 0, false, QDFlattenRemoveAll);
}

/// Text, words and quads of the page's letter.
void readWords(const TestDoc& doc) {
    QDWordFinderEnumWords(QDDocGetWordFinder(doc, 0), 0, slowYes, nullptr);
    // The order is left, top, right, bottom, in fixed-point numbers. It covers the whole MediaBox
    // of 99 by 99, so the one letter of the page is sure to be selected.
    const QUFixedRect all{0, 99 * QUFixedOne, 99 * QUFixedOne, 0};
    const Owned<QDTextSelect, QDTextSelectDestroy> selection(QDDocCreateTextSelect(doc, 0, &all));
    QDTextSelectEnumText(selection.get(), slowYes, nullptr);
    QDTextSelectEnumQuads(selection.get(), slowYes, nullptr);
}

void readContent(const TestDoc& doc) {
    // The two reads share one stream, so their order matters: the token takes the string of 300
    // letters in parentheses, and the image then starts at /W. One pixel with 8 bits of gray is 1
    // byte of data, the "0" between ID and EI.
    const std::string content = "(" + std::string(300, 'a') + ") /W 1/H 1/BPC 8/CS/G ID 0 EI";
    const Owned<QUStm, QUStmClose> source(QUMemStmRdOpen(content.data(), uint32_t(content.size())));
    QDPageStmToken token;
    QDPageStmGetToken(source.get(), 0, slow, nullptr, &token);
    QabObj image;
    QDPageStmGetInlineImage(source.get(), 0, doc.objects(), nullObj, slow, nullptr, nullptr, nullptr, &image);
}

// The content stays acquired until the end, so it still exists while the change is reported and
// the log is dumped. One call comes from each of the two, which makes the 2 of the "elements"
// case.
void editContent(const TestDoc& doc) {
    const PagePtr page = doc.page();
    QDPageAcquireQDEContent(page.get());
    QDPageRegisterForQDEContentChanged(slow, nullptr);
    QDPageQDEContentWasChanged(page.get());
    QDELogDump(slow, nullptr);
    QDPageReleaseQDEContent(page.get());
}

void print(const TestDoc&) {
    // An empty page will do, as `slow` is the only procedure that this job has.
    const QUDeviceContext job = QUPostScriptJobCreate(nullptr, slow, nullptr, 72);
    QUPostScriptJobBeginPage(job, 9, 9);
    QUPostScriptJobEndPage(job);
    QUPostScriptJobEnd(job);
}

// The cabinet holds one entry, so the enumeration accounts for one of the two expected calls. The
// other comes from the procedure that was stored with the pointer, when the cabinet is destroyed
// at the end of this function and so before the case checks its count. The pointer is a mere
// address with nothing to free.
void fillCabinet(const TestDoc&) {
    const Owned<QUCab, QUCabDestroy> cabinet(QUCabNew());
    QUCabPutPointerRaw(cabinet.get(), "key", "int", &procedureCalls, slow);
    QUCabEnum(cabinet.get(), slowYes, nullptr);
}

// Both calls that the case expects fall within this function: the lookup by name makes the server
// provide a table, and leaving the scope destroys the server. The provided table is null, since
// `slow` answers 0.
void serveTable(const TestDoc&) {
    const Owned<HFTServer, HFTServerDestroy> server(HFTServerNew("Slow", slow, slow, nullptr));
    QUGetHFTByNameAndVersion("Slow"_atom, 1);
}

TEST(SlowHosts, EndNoCall) {
    static const QDResourceEnumProcs resources{sizeof resources, slowYes, slowYes, slowYes, slowYes};
    static const QDThumbCreationServer thumbnails{sizeof thumbnails, slow, slowYes, slow};
    // `procedures` is the least number of calls that `run` has to cause. It is a lower bound
    // because the library may ask one procedure several times, as it does with progress and
    // cancelling.
    const struct {
        const char* name;
        int procedures;
        void (*run)(const TestDoc& doc);
    } cases[] = {
        {"save", 7, save},
        {"draw", 1, draw},
        {"stream", 1, readFromProcedure},
        {"actions", 7, copyActions},
        {"annotations", 2, askForAppearance},
        {"words", 3, readWords},
        {"tokens", 2, readContent},
        {"elements", 2, editContent},
        {"printer", 1, print},
        {"cabinet", 2, fillCabinet},
        {"table", 2, serveTable},
        {"thumbnails", 3,
         [](const TestDoc& doc) {
             QDDocCreateThumbs(doc, 0, 0, &thumbnails, nullptr, atom::DeviceRGB, 8, 0, nullptr, nullptr, nullptr, slow,
                               nullptr);
         }},
        {"resources", 4, [](const TestDoc& doc) { QDPageEnumResources(doc.page().get(), &resources, nullptr); }},
        {"all resources", 1, [](const TestDoc& doc) { QDDocEnumResources(doc, 0, 0, QUAtomNull, slowYes, nullptr); }},
        {"fonts", 1, [](const TestDoc& doc) { QDDocEnumFonts(doc, 0, 0, slowYes, nullptr, &monitor, nullptr); }},
        {"glyphs", 1,
         [](const TestDoc& doc) { QDFontEnumCharProcs(QDResCacheAcquireFont(doc.obj(5)), slowYes, nullptr); }},
        {"installed fonts", 1, [](const TestDoc&) { QDEnumSysFonts(slow, nullptr); }},
        {"a document's fonts", 1,
         [](const TestDoc& doc) {
             // This gives the document a font of its own named Own, so that the enumeration after
             // it has something to report.
             QDSysFontAddFontFromDR(
                 doc.parse("<</Font<</O<</Subtype/Type1/BaseFont/Own/FontDescriptor<</Flags 32>>>>>>>>"));
             QDEnumSysFontsForDoc(slow, doc, nullptr);
         }},
        {"image", 2,
         [](const TestDoc& doc) {
             // The image has one filter and one byte of data, which gives one call for the filters
             // and at least one for the data.
             const auto image = acquireXObject(doc.obj(7));
             QDXObjectEnumFilters(image, slowYes, nullptr);
             QDXObjectGetData(image, slowYes, nullptr);
         }},
        {"layers", 3,
         [](const TestDoc& doc) {
             // Each of the three enumerations finds something: /OCGs lists object 8, the page
             // names it in its /Properties, and /Configs holds one empty configuration.
             QDDocEnumOCGs(doc, slowYes, nullptr);
             QDPageEnumOCGs(doc.page().get(), slowYes, nullptr);
             QDDocEnumOCConfigs(doc, slowYes, nullptr);
         }},
        {"objects", 3,
         [](const TestDoc& doc) {
             QabObjEnum(doc.obj(3), slowYes, nullptr);
             QabDocEnumIndirect(doc.objects(), slowYes, nullptr);
             QabDocEnumEOFs(doc.objects(), slowYes, nullptr);
             QabDocEnumRevision(doc.objects(), slowYes, nullptr);
         }},
        {"trees", 2,
         [](const TestDoc& doc) {
             // Each tree is a single root with one entry, hence one call for the names and one for
             // the numbers.
             QDNameTreeEnum(doc.parse("<</Names[(a) 1]>>"), slowYes, nullptr);
             QDNumTreeEnum(doc.parse("<</Nums[1 1]>>"), slowYes, nullptr);
         }},
        {"documents", 1, [](const TestDoc&) { QDEnumDocs(slowYes, nullptr); }},
    };
    for (const auto& [name, procedures, run] : cases) {
        SCOPED_TRACE(name);
        // Each case gets a fresh document, because some of them save, paste or flatten. The count
        // is set to 0 only after the document is open, so calls made while opening it cannot hide
        // a procedure that `run` fails to reach.
        const TestDoc doc(page(), "/Root 1 0 R/Info 10 0 R");
        procedureCalls = 0;
        EXPECT_EQ(attempt([&] { run(doc); }), 0u);
        EXPECT_GE(procedureCalls, procedures);
    }
}

/// Reports the graphics of a page to a host.
struct Graphics : QDDrawCallbacks {
    // The monitor has seven procedures, one for each kind of path operator in the content of
    // AreShownGraphics. Continue is needed in both overrides for the run to end as Finished.
    PlayResult paintPath(const QDPlayStep& step, Play) override {
        static const QDPathEnumMonitor steps{sizeof steps, slowYes, slowYes, slowYes,
                                             slowYes,      slowYes, slowYes, slowYes};
        EXPECT_GT(QDPathEnum(&step, &steps, nullptr), 0u);
        return PlayResult::Continue;
    }
    PlayResult showText(const QDPlayStep& step, Play) override {
        QDTextEnum(&step, slowYes, nullptr);
        return PlayResult::Continue;
    }
};

TEST(SlowHosts, AreShownGraphics) {
    const TestDoc doc(onePage("BT/F 9 Tf(a)Tj ET 1 1 m 2 2 l 1 2 3 4 5 6 c 1 2 3 4 v 1 2 3 4 y h 1 1 9 9 re f",
                              "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
    procedureCalls = 0;
    Graphics graphics;
    EXPECT_EQ(QDContentContext(contentSourceOf(doc.page().get()), graphics).execute(), PlayResult::Finished);
    // The path has seven operators, m, l, c, v, y, h and re, which give one call each, and the
    // letter gives at least one more: 7 + 1 = 8.
    EXPECT_GE(procedureCalls, 8);
}

/// A table of the host's own, served until the end of its scope.
class SlowTable {
public:
    // The server gets the address of slots_ and hands it back as the table itself. An object must
    // therefore stay where it was made, and a slot set later is seen without telling the server.
    explicit SlowTable(const char* name)
        : server_(HFTServerNew(
              name, [](HFTServer, uint32_t, void* slots) { return HFT(slots); }, nullptr, slots_.data())) {}

    // Callers have to name the Signature, as it can be deduced neither from a Slow nor from a
    // lambda. It must be the one with which the library calls the slot, because the conversion to
    // QUProc drops the type and no compiler checks it afterwards.
    template <class Signature>
    void set(size_t selector, HostProc<Signature> procedure) {
        // A selector beyond the table throws here instead of writing past its end. The highest one
        // in use is 1051, which fits the 1100 slots.
        slots_.at(selector) = QUProc(procedure);
    }

private:
    // Declared before server_, so that the slots exist when the server is made and are still there
    // while it is destroyed.
    std::array<QUProc, 1100> slots_{};
    Owned<HFTServer, HFTServerDestroy> server_;
};

TEST(SlowHosts, ServeTablesOfAViewer) {
    // Static, so that the lambda for selector 376 can return its address without a capture. The
    // same goes for annotHandler and selector 25.
    static struct {
        QUAtom name;
        QUBool isLoaded;
        QUPathName path;
    } extension;
    const PathPtr path(QUPathFromPlatformPath("/extension"));
    extension = {atom::Frame, true, path.get()};
    // Thirteen empty slots come first, so orderKey is the entry with index 13. Adding or removing
    // a slot would make the library call the wrong place.
    static struct {
        void* slots[13];
        HostProc<int32_t(void* handler, QDAnnot annot)> orderKey;
    } annotHandler{{}, slow};

    // Both tables are made before the documents and so outlive them: a document that is closed at
    // the end of the test can still reach them.
    SlowTable viewer("ZoroViru"), signatures("ZezOzuZID");
    viewer.set<QUAtom()>(9, slow);
    viewer.set<void*(QUAtom)>(25, [](QUAtom) -> void* { return takeLong(), &annotHandler; });
    viewer.set<QUBool(QDDoc, void*)>(208, slow);
    viewer.set<QUBool(QDDoc, uint32_t, void**)>(209, slowYes);
    // `slowYes` answers 1, a count of one, so the single extension is then asked for through 376
    // and given back through 377. Together with the host's own enumerator these are the 4 calls of
    // the "extensions" case.
    viewer.set<uint16_t()>(375, slowYes);
    viewer.set<void*(uint16_t)>(376, [](uint16_t) -> void* { return takeLong(), &extension; });
    viewer.set<void(void*)>(377, slow);
    viewer.set<void(QDDoc, intptr_t, intptr_t)>(1001, slow);
    viewer.set<void(void*)>(1051, slow);
    signatures.set<int32_t(QDDoc)>(51, slow);

    const TestDoc open(page(), "/Root 1 0 R/Info 10 0 R");
    const SecretFile file("user owner 128 --");
    const DocPtr locked = openWith(file.input(), "owner");
    const struct {
        const char* name;
        int procedures;
        std::function<void()> run;
    } cases[] = {
        {"product", 1, [] { QUGetConfiguration("Product"_atom); }},
        {"extensions", 4, [] { QUEnumExtensions(slowYes, nullptr); }},
        {"annotations", 2,
         [&] { QDPageAnnotationFlattenAll(open.page().get(), nullptr, 0, false, QDFlattenKeepAnnots); }},
        {"security", 2, [&] { QDDocSaveAsProc(locked.get(), atom::Standard), QDDocDisplaySecurityData(locked.get()); }},
        {"password", 6,
         [&] { StdSecurityCryptFilterAuthorize(locked->objects, 0, nullObj, false, /*mayPrompt=*/true); }},
        {"certification", 1, [&] { QDDocPermRequest(locked.get(), QDPermObjDoc, QDPermOpModify, nullptr); }},
    };
    // Unlike in EndNoCall, the cases share their two documents, so what one case does to a
    // document is still there for the next.
    for (const auto& [name, procedures, run] : cases) {
        SCOPED_TRACE(name);
        procedureCalls = 0;
        EXPECT_EQ(attempt(run), 0u);
        EXPECT_GE(procedureCalls, procedures);
    }
}

TEST(SlowHosts, MayCancelATransfer) {
    const HttpServer server(buildPdf(numberedPages(1)));
    procedureCalls = 0;
    const DocPtr doc(QDDocOpenFromURL(server.url(), nullptr, /*readWhole=*/true, slow, nullptr));
    // Words on the page show that the whole file arrived: `slow` answered 0 each time it was
    // asked, which does not cancel.
    EXPECT_NE(wordBytes(doc.get(), 0), "");
    EXPECT_GT(procedureCalls, 0);
}

// There is a separate counter for each member pointer, so that HaveFileSystems can tell which
// procedure was left out, which procedureCalls cannot.
template <auto slot>
int callsOf = 0;

/// A procedure of a file system, which has the local one do its work.
template <auto slot, class Result, class... Parameters>
void slowDown(HostProc<Result(Parameters...)>& procedure) {
    // The one member pointer serves twice: it selects the field to replace and the same field of
    // the local file system that does the work. Being a template argument, it needs no capture,
    // and the return also compiles where Result is void.
    procedure = [](Parameters... parameters) -> Result {
        takeLong();
        ++callsOf<slot>;
        return (QUGetDefaultFileSys()->*slot)(parameters...);
    };
}

template <auto... slots>
struct SlowFileSystem : QUFileSysRec {
    // The size is set and the other fields are empty before the fold replaces the listed slots one
    // by one. A procedure that is missing from the list stays empty.
    SlowFileSystem() : QUFileSysRec{.size = sizeof(QUFileSysRec)} { (slowDown<slots>(this->*slots), ...); }
    // The counts come in the order of the template arguments. A failure at "slot 3" thus means the
    // fourth in the list, setPos.
    static std::vector<int> calls() { return {callsOf<slots>...}; }
};

/// Asks for all that only hosts ask file systems for.
void usePaths(QUFileSys fileSystem, QUPathName path) {
    // The deleter carries the file system, so a path is released by the one that made it.
    const auto own = [&](QUPathName made) { return PathPtr(made, {fileSystem}); };
    const PathPtr folder = own(QUFileSysAcquireParent(fileSystem, path));
    EXPECT_GT(QUFileSysGetStorageFreeSpace(fileSystem, folder.get()), 0u);
    QUPathName item = nullptr;
    // The folder is the parent of `path`, so it holds at least that file and there is a first
    // item. The caller owns each item, and a second one is released only if the call says that it
    // found one.
    const QUFolderIterator items = QUFileSysFirstFolderItem(fileSystem, folder.get(), nullptr, &item);
    own(item).reset();
    if (QUFileSysNextFolderItem(fileSystem, items, nullptr, &item)) own(item).reset();
    QUFileSysDestroyFolderIterator(fileSystem, items);

    const TextPtr text(QUTextNew());
    EXPECT_EQ(QUFileSysDisplayQUTextFromPath(fileSystem, path, text.get()), 0u);
    // This replaces the display text from the line before. The next two checks turn the result
    // back into paths, so they have to come after it.
    EXPECT_EQ(QUFileSysDIPathFromPathEx(fileSystem, path, nullptr, text.get()), 0u);
    EXPECT_TRUE(own(QUFileSysPathFromDIPath(fileSystem, utf8Of(text.get()).c_str(), nullptr)));
    EXPECT_TRUE(own(QUFileSysCreatePathName(fileSystem, "DIPathWithQUText"_atom, text.get(), nullptr)));
    const Owned<char*, QUfree> shown(QUFileSysDisplayStringFromPath(fileSystem, path));
    QUPlatformPath platformPath = nullptr;
    EXPECT_EQ(QUFileSysAcquirePlatformPath(fileSystem, path, "Cstring"_atom, &platformPath), 0u);
    QUFileSysReleasePlatformPath(fileSystem, platformPath);
    char name[20];
    EXPECT_EQ(QUFileSysGetNameFromPath(fileSystem, path, name, sizeof name), 0u);
    const TestDoc doc(numberedPages(1));
    EXPECT_TRUE(isDict(QDFileSpecGetQabObj(QDFileSpecNewFromQUPath(doc, fileSystem, path, nullptr))));

    const PathPtr temporary = own(QUFileSysGetTempPathName(fileSystem, path));
    const PathPtr moved = own(QUFileSysGetTempPathName(fileSystem, path));
    QUFile file = nullptr;
    // The name from getTempPathName becomes a file here, which the rename below needs. The URL and
    // the new length are asked for while the file is still open.
    EXPECT_EQ(QUFileSysOpenFile(fileSystem, temporary.get(), fileMode::Update, &file), 0u);
    const Owned<char*, QUfree> url(QUFileGetURL(file));
    QUFileSetEOF(file, 1);
    QUFileClose(file);
    EXPECT_EQ(renameFile(fileSystem, temporary.get(), moved.get()), 0u);
    QUFileRegisterFileSys(nullptr, fileSystem);
    // The lookup makes the library ask the registered file systems for their names. Nothing is
    // found, because getFileSysName is passed on to the local file system, which does not call
    // itself "Slow".
    EXPECT_FALSE(QUFileGetFileSysByName("Slow"_atom));
    QUFileUnregisterFileSys(nullptr, fileSystem);
    QUFileSysItemProps props{.size = sizeof props};
    EXPECT_EQ(QUFileSysGetItemProps(fileSystem, moved.get(), &props), 0u);
    // The file goes by this name since the rename, so this also cleans up after the function.
    EXPECT_EQ(QUFileSysRemoveFile(fileSystem, moved.get()), 0u);
}

TEST(SlowHosts, HaveFileSystems) {
    using Slots = QUFileSysRec;
    static SlowFileSystem<
        &Slots::open, &Slots::close, &Slots::flush, &Slots::setPos, &Slots::getPos, &Slots::setEOF, &Slots::getEOF,
        &Slots::read, &Slots::write, &Slots::remove, &Slots::rename, &Slots::isSameFile, &Slots::getName,
        &Slots::getTempPathName, &Slots::copyPath, &Slots::diPathFromPath, &Slots::pathFromDIPath, &Slots::releasePath,
        &Slots::getFileSysName, &Slots::getStorageFreeSpace, &Slots::createPathName, &Slots::getItemProps,
        &Slots::firstFolderItem, &Slots::nextFolderItem, &Slots::destroyFolderIterator, &Slots::urlFromPath,
        &Slots::acquireParent, &Slots::displayStringFromPath, &Slots::acquirePlatformPath, &Slots::releasePlatformPath,
        &Slots::displayQUTextFromPath, &Slots::diPathFromPathAsQUText>
        fileSystem;
    const TestFile file(buildPdf(numberedPages(30)));
    usePaths(&fileSystem, file.pathName());
    DocPtr doc(QDDocOpenEx2(file.pathName(), &fileSystem, nullptr, nullptr, 0, false));
    // Three ways to save, each through the slow file system, because between them they need more
    // of its slots than one would. Reading the last of the 30 pages, index 29, shows that the
    // document is still usable after each.
    for (const int flags : {int(QDSaveIncrementalToPath), int(QDSaveFull), QDSaveFull | QDSaveLinearized}) {
        const TestFile target("");
        QDDocSave(doc.get(), uint16_t(flags), target.pathName(), &fileSystem, nullptr, nullptr);
        EXPECT_NE(wordBytes(doc.get(), 29), "");
    }
    const std::vector<int> calls = fileSystem.calls();
    // The counts gather over usePaths, the opening and the three saves. A slot that is added to
    // the list also needs something here that reaches it.
    for (size_t slot = 0; slot < calls.size(); ++slot) EXPECT_GT(calls[slot], 0) << "slot " << slot;
}

// The single byte only has to be a pointer that is not null. It comes from QUmalloc because
// freeData gives it to QUfree.
constexpr auto newData = [](QDDoc, QabObj) { return takeLong(), QUmalloc(1); };
constexpr auto freeData = [](QDDoc, void* data) { takeLong(), QUfree(data); };
// Announces as many bytes as come in, which holds because copyPiece changes nothing about the
// length.
constexpr auto begin = [](void*, QabDoc, uint32_t length, uint32_t* resultLength) -> QUBool {
    takeLong();
    *resultLength = length;
    return true;
};
// A cipher that leaves the data as it is, so the same function serves both directions. Without an
// output it just reports the length.
constexpr auto copyPiece = [](void*, QabDoc, QUBool, const void* input, uint32_t length, void* output, uint32_t,
                              uint32_t* resultLength) -> QUBool {
    takeLong();
    if (output) std::memcpy(output, input, length);
    *resultLength = length;
    return true;
};

TEST(SlowHosts, ProtectDocuments) {
    static QDCryptFilterAuthRecord access{sizeof access, slowYes};
    // authorize grants what is wanted to whoever brings an answer, and nothing otherwise: `ask`
    // passes &access, gets QDPermOpen back and so lets the document open. The length 5 counts the
    // letters of the key without its closing zero. The key is allocated for each request and freed
    // by freeCryptKey.
    static QDCryptHandler handler{
        .size = sizeof handler,
        .authorize = [](QDDoc, void* answer, uint32_t wanted) { return takeLong(), answer ? wanted : 0; },
        .getAuthData = slowYes,
        .newSecurityData = newData,
        .updateSecurityData = slowYes,
        .getCryptKey = [](QDDoc, char** key, int32_t* length,
                          int32_t*) { takeLong(), *key = copyForHost("fixed"), *length = 5; },
        .fillEncryptDict = slow,
        .getSecurityInfo = slow,
        .freeSecurityData = freeData,
        .freeAuthData = slow,
        .freeCryptKey = [](QDDoc, char* key) { takeLong(), QUfree(key); },
        .displaySecurityData = slowYes,
        .cryptFilterAuth = &access,
        .getEncryptMetadata = slowYes};
    static QDCryptHandler rights{.size = sizeof rights,
                                 .newSecurityData = newData,
                                 .freeSecurityData = freeData,
                                 .getCryptKeyEx = slow,
                                 .authorizeEx = slow,
                                 .getAuthDataEx = slowYes};
    static const QDCryptFilterProcs cipher{sizeof cipher, begin, copyPiece, begin,  copyPiece,
                                           slow,          slow,  slowYes,   slowYes};
    QDRegisterCryptHandler(&handler, "Slow", "Slow");
    QDRegisterCryptHandlerEx(&rights, "MicrosoftIRMServices", "Rights", &cipher);

    // Does its work through QDDocAuthorize, so a slow procedure calls into the library, which in
    // turn calls the slow authorize.
    const auto ask = [](QDDoc doc) -> QUBool { return takeLong(), QDDocAuthorize(doc, QDPermOpen, &access) != 0; };
    const auto askWithData = [](QDDoc doc, void*) -> QUBool {
        return takeLong(), QDDocAuthorize(doc, QDPermOpen, &access) != 0;
    };
    for (const char* name : {"Slow", "MicrosoftIRMServices"}) {
        const TestDoc doc(numberedPages(1));
        QDDocSaveAsProc(doc, atomOf(name));
        QDDocDisplaySecurityData(doc);
        uint32_t permissions;
        QDDocGetNewSecurityInfo(doc, &permissions);
        const TestFile copy("");
        QDDocSave(doc, QDSaveFull | QDSaveCopy, copy.pathName(), nullptr, nullptr, nullptr);

        // Opened twice, since the two calls take procedures of different signatures. This first
        // document is closed at once.
        QDDocClose(QDDocOpen(copy.pathName(), nullptr, ask, false));
        const DocPtr saved(QDDocOpenEx2(copy.pathName(), nullptr, askWithData, nullptr, 0, false));
        // Equal words show that what was encrypted on saving was decrypted with the same key or
        // cipher on opening.
        EXPECT_EQ(wordBytes(saved.get(), 0), wordBytes(doc, 0));
        void* answer = nullptr;
        EXPECT_TRUE(QDDocGetAuthData(saved.get(), QDPermOwner, &answer));
        QDDocAuthDataRelease(saved.get(), answer);
        QDDocPermRequest(saved.get(), QDPermObjDoc, QDPermOpCopy, nullptr);
    }
    // The count starts again before the wrapper is opened, so the check after it is about the
    // opening alone.
    procedureCalls = 0;
    const TestDoc wrapper(numberedPages(1), "/Root 1 0 R/Wrapper<</Type/MicrosoftIRMServices/WrapperOffset 9>>");
    EXPECT_GT(procedureCalls, 0);
    // The dictionary defines the crypt filter A but names it neither for streams nor for strings,
    // which by default stay unencrypted. The document thus opens without a question, and the
    // filter is authorized by the call below.
    const TestDoc partlyLocked(onePage(""), "/Root 1 0 R/Encrypt<</Filter/Slow/V 4/CF<</A<</CFM/V2/Length 16>>>>>>");
    EXPECT_TRUE(QDDocFilterAuthorize(partlyLocked));
}

}  // namespace
}  // namespace nimbrel::test
