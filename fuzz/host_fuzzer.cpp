// A host that makes random calls over several open documents, and knows what must hold after each of them. The input is
// a row of steps: each record's first byte picks one from the table at the end, and the others its arguments. So an
// input without some of its records is a host that leaves out these steps.
#include <nimbrel/nimbrel.h>

#include <fstream>
#include <map>

#include "fuzzer.h"
#include "host_documents.h"
#include "random_host.h"

namespace nimbrel::test {
namespace {

/* Calls, as a host in C++ makes them */

struct Raised {
    QUErrorCode code;
};

/// Turns a raised error into an exception of this program.
struct HostFrame {
    HostFrame() {
        QCPushExceptionFrame(nullptr, [](void*, QUExceptionFrame*) { throw Raised{QCGetExceptionErrorCode()}; });
    }
    ~HostFrame() { QCPopExceptionFrame(); }
};

/// The code that `body` raises, or 0. Callbacks need it too.
template <class Body>
QUErrorCode caught(Body body) {
    try {
        const HostFrame frame;
        body();
        return 0;
    } catch (const Raised& raised) {
        return raised.code;
    }
}

std::map<QDDoc, std::string> namesOfDocuments;

std::string shown(QDDoc doc) { return namesOfDocuments.contains(doc) ? namesOfDocuments[doc] : "?"; }
std::string shown(QDPage page) { return shown(QDPageGetDoc(page)) + formatted(".page%d", QDPageGetNumber(page)); }
std::string shown(QabObj object) { return QabObjIsIndirect(object) ? formatted("%u 0 R", QabObjGetID(object)) : "obj"; }
std::string shown(const char* text) { return '"' + std::string(text) + '"'; }
template <class T>
std::string shown(T value) {
    if constexpr (std::is_arithmetic_v<T> || std::is_enum_v<T>) return std::to_string(value);
    if constexpr (std::is_same_v<T, std::nullptr_t>) return "null";
    return "..";
}

/// Makes a call and, with --trace, prints it first.
template <class Function, class... Arguments>
auto traced(const char* name, Function function, Arguments... arguments) {
    if (tracing) {
        std::string line;
        ((line += (line.empty() ? "" : ", ") + shown(arguments)), ...);
        printf("    %s(%s)\n", name, line.c_str());
        fflush(stdout);
    }
    return function(arguments...);
}
#define CALL(function, ...) traced(#function, function __VA_OPT__(, ) __VA_ARGS__)

template <auto Release>
struct Held {
    template <class T>
    void operator()(T* handle) const {
        caught([&] { Release(handle); });
    }
};
using HeldPage = std::unique_ptr<QDPageRec, Held<QDPageRelease>>;
using HeldElement = std::unique_ptr<QDEObjectRec, Held<QDERelease>>;
/// A page's content, between acquiring it and giving it back.
struct HeldContent {
    explicit HeldContent(const HeldPage& page) : page(page.get()), content(CALL(QDPageAcquireQDEContent, this->page)) {}
    ~HeldContent() {
        caught([&] { QDPageReleaseQDEContent(page); });
    }
    HeldContent(const HeldContent&) = delete;
    void write() const {
        if (!CALL(QDPageSetQDEContent, page)) throw Raised{error::Internal};
    }
    QDPage page;
    QDEContent content;
};

/* What the host knows of its documents */

/// What a page shows. A page's resources decide which renderer draws it, so pictures are only nearly equal.
struct View {
    Bytes picture;
    std::string words;
};

constexpr int pictureSide = 64;
constexpr int visibleDifference = 48, differentPixelsAllowed = 24;

View viewOf(QDDoc doc, int number) {
    View view;
    const QUErrorCode code = caught([&] {
        const HeldPage page(QDDocAcquirePage(doc, number));
        QUFixedRect box;
        QDPageGetCropBox(page.get(), &box);
        const double side = std::max({double(box.right) - box.left, double(box.top) - box.bottom, 1.0}) / QUFixedOne;
        const auto scale = float(pictureSide / side);
        const QURealMatrix matrix{scale, 0, 0, scale, -scale * box.left / QUFixedOne, -scale * box.bottom / QUFixedOne};
        QDBitmapDesc desc{.size = sizeof desc,
                          .pixelFormat = QDPixelsRGB24,
                          .width = pictureSide,
                          .height = pictureSide,
                          .stride = 3 * pictureSide,
                          .textAntialias = true,
                          .antialias = true,
                          .exactAntialias = true};
        view.picture.assign(size_t(desc.stride) * desc.height, 0xFF);
        QDPageDrawContentsToMemoryExV4(page.get(), &matrix, QDDrawAnnots, nullptr, 0, &desc, view.picture.data(),
                                       QUFixedOne, nullptr, nullptr);
        view.words = wordBytes(doc, number);
    });
    if (code) view.words += formatted("(error %08X)", code);
    return view;
}

std::string legible(std::string words) {
    std::erase(words, '\0');
    return '"' + words + '"';
}

std::string difference(const View& expected, const View& found) {
    if (expected.words != found.words) return "says " + legible(found.words) + ", not " + legible(expected.words);
    int pixels = 0;
    for (size_t i = 0; i < std::min(expected.picture.size(), found.picture.size()); i += 3) {
        int most = 0;
        for (size_t k = i; k < i + 3; ++k) most = std::max(most, std::abs(expected.picture[k] - found.picture[k]));
        pixels += most > visibleDifference;
    }
    return pixels > differentPixelsAllowed ? formatted("shows %d other pixels", pixels) : "";
}

/// Pages of one family may have resources in common, so that an edit in place shows on all of them.
struct Page {
    View view;
    int family;
    bool changed = false;
};

struct Document {
    QDDoc handle;
    std::vector<Page> pages;
};

/// A page's old contents and resources, as a host keeps them to undo its changes.
struct Undo {
    QDDoc doc;
    QabObj page, contents, resources;
    Page was;
};

class Host {
public:
    TempFolder folder;
    std::vector<Document> documents;
    std::vector<Undo> undos;

    /// The arguments of the present step.
    ByteView record;
    uint32_t pick(uint32_t count) {
        if (!record.empty()) seed_ = seed_ * 31 + record[0], record = record.subspan(1);
        seed_ = seed_ * 6364136223846793005 + 1442695040888963407;
        return count ? uint32_t(seed_ >> 33) % count : 0;
    }
    void begin(ByteView arguments) { record = arguments, seed_ = 0; }

    Document& anyDocument() { return documents[pick(uint32_t(documents.size()))]; }
    int anyPage(const Document& document) { return int(pick(uint32_t(document.pages.size()))); }

    std::string newPath() { return folder.file(formatted("%d.pdf", ++files_)); }
    int newFamily() { return ++families_; }
    void adopt(QDDoc doc, std::vector<Page> pages) {
        namesOfDocuments[doc] = formatted("doc%d", ++names_);
        documents.push_back({doc, std::move(pages)});
    }

    /// The step may change what the page shows, or every page that may share what it edits.
    void changes(Page& page) { page.changed = true; }
    void changesInPlace(Document& document, int family) {
        for (Page& page : document.pages) page.changed |= page.family == family;
        std::erase_if(undos,
                      [&](const Undo& undo) { return undo.doc == document.handle && undo.was.family == family; });
    }
    void unite(Document& document, int family, int other) {
        for (Page& page : document.pages)
            if (page.family == other) page.family = family;
        for (Undo& undo : undos)
            if (undo.doc == document.handle && undo.was.family == other) undo.was.family = family;
    }

private:
    uint64_t seed_ = 0;
    int files_ = 0, families_ = 0, names_ = 0;
};

[[noreturn]] void report(const std::string& what) {
    printf("  ! %s\n", what.c_str());
    fflush(stdout);
    std::abort();
}

/* Steps. What a step does not mark as changed has to stay as it is; that goes for a step that fails, too. */

void open(Host& host) {
    static const std::vector<OwnDocument> kinds = ownDocuments();
    const uint32_t number = host.pick(uint32_t(kinds.size()));
    const OwnDocument& kind = kinds[number];
    const std::string path = host.newPath();
    std::ofstream(path, std::ios::binary) << kind.file;
    const PathPtr name(QUPathFromPlatformPath(path.c_str()));
    const QDDoc doc = CALL(QDDocOpenEx2, name.get(), nullptr, nullptr, nullptr, 0, false);
    std::vector<Page> pages;
    const int family = host.newFamily();
    for (int i = 0; i < QDDocGetNumPages(doc); ++i)
        pages.push_back({viewOf(doc, i), kind.pagesShare ? family : host.newFamily()});
    host.adopt(doc, std::move(pages));
    if (tracing) printf("    %s is a new document of kind %u\n", shown(doc).c_str(), number);
}

void create(Host& host) {
    const QDDoc doc = CALL(QDDocCreate);
    host.adopt(doc, {});
    const QUFixedRect box{0, 0, 100 * QUFixedOne, 100 * QUFixedOne};
    const HeldPage page(CALL(QDDocCreatePage, doc, int(QDLastPage), &box));
    host.documents.back().pages.push_back({viewOf(doc, 0), host.newFamily()});
}

void close(Host& host) {
    const uint32_t index = host.pick(uint32_t(host.documents.size()));
    const QDDoc doc = host.documents[index].handle;
    std::erase_if(host.undos, [&](const Undo& undo) { return undo.doc == doc; });
    host.documents.erase(host.documents.begin() + index);
    CALL(QDDocClose, doc);
    namesOfDocuments.erase(doc);
}

void insertPages(Host& host) {
    Document &document = host.anyDocument(), &source = host.anyDocument();
    const int after = int(host.pick(uint32_t(document.pages.size()) + 1)) - 1;
    const int first = host.anyPage(source), count = 1 + int(host.pick(uint32_t(source.pages.size()) - first));
    constexpr uint16_t flags[] = {0, QDInsertBookmarks, QDInsertMergeBookmarks | QDInsertBookmarks};
    if (document.handle == source.handle || document.pages.size() > 12) return;
    CALL(QDDocInsertPages, document.handle, after, source.handle, first, count, flags[host.pick(std::size(flags))],
         nullptr, nullptr, nullptr, nullptr);
    std::vector<Page> pages(source.pages.begin() + first, source.pages.begin() + first + count);
    std::map<int, int> families;
    for (Page& page : pages) {
        if (!families.contains(page.family)) families[page.family] = host.newFamily();
        page.family = families[page.family];
    }
    document.pages.insert(document.pages.begin() + after + 1, pages.begin(), pages.end());
}

void replacePage(Host& host) {
    Document &document = host.anyDocument(), &source = host.anyDocument();
    const int page = host.anyPage(document), sourcePage = host.anyPage(source);
    CALL(QDDocReplacePages, document.handle, page, source.handle, sourcePage, 1, 0, nullptr, nullptr, nullptr, nullptr);
    host.changes(document.pages[page]);
    document.pages[page].family = document.handle == source.handle ? source.pages[sourcePage].family : host.newFamily();
}

void movePage(Host& host) {
    Document& document = host.anyDocument();
    const int page = host.anyPage(document), after = int(host.pick(uint32_t(document.pages.size()) + 1)) - 1;
    CALL(QDDocMovePage, document.handle, after, page);
    const Page moved = document.pages[page];
    if (after == page) return;
    document.pages.erase(document.pages.begin() + page);
    document.pages.insert(document.pages.begin() + after + (after < page), moved);
}

void deletePages(Host& host) {
    Document& document = host.anyDocument();
    const int first = host.anyPage(document);
    const int last = std::min(first + int(host.pick(2)), int(document.pages.size()) - 1);
    if (last - first + 1 == int(document.pages.size())) return;
    CALL(QDDocDeletePages, document.handle, first, last, nullptr, nullptr);
    document.pages.erase(document.pages.begin() + first, document.pages.begin() + last + 1);
}

QUFixed units(int value) { return value * QUFixedOne; }

/// An element of the page, perhaps one inside a container, and the content that holds it.
struct Place {
    QDEContent content;
    int index;
    QDEElement element() const { return QDEContentGetElem(content, index); }
};

Place anyElement(Host& host, QDEContent content) {
    while (true) {
        const int count = QDEContentGetNumElems(content);
        if (count == 0) throw Raised{error::BadParameter};
        const Place place{content, int(host.pick(uint32_t(count)))};
        if (QDEObjectGetType(place.element()) != QDETypeContainer) return place;
        content = QDEContainerGetContent(place.element());
    }
}

/// Changes an element of the page's own content.
void editElement(Host& host) {
    Document& document = host.anyDocument();
    const int number = host.anyPage(document);
    const HeldPage page(CALL(QDDocAcquirePage, document.handle, number));
    const HeldContent held(page);
    const Place place = anyElement(host, held.content);
    const QDEElement element = place.element();
    host.changes(document.pages[number]);
    const QDEType kind = QDEObjectGetType(element);
    if (host.pick(3) == 0) {
        CALL(QDEContentRemoveElem, place.content, place.index);
    } else if (kind == QDETypeText) {
        if (host.pick(2))
            CALL(QDETextRemove, element, QDETextRun, 0, 1);
        else
            CALL(QDETextReplaceChars, element, QDETextChar, 0, reinterpret_cast<const uint8_t*>("New"), 3u);
    } else {
        const QUFixedMatrix matrix{units(20), 0, 0, units(20), units(int(host.pick(80))), units(int(host.pick(80)))};
        CALL(QDEElementSetMatrix, element, &matrix);
    }
    held.write();
}

/// Changes what an element refers to: a picture, a form or a graphics state.
void editInPlace(Host& host) {
    Document& document = host.anyDocument();
    const int number = host.anyPage(document);
    const HeldPage page(CALL(QDDocAcquirePage, document.handle, number));
    const HeldContent held(page);
    const QDEElement element = anyElement(host, held.content).element();
    const QDEType kind = QDEObjectGetType(element);
    host.changesInPlace(document, document.pages[number].family);
    QDEGraphicState state;
    if (kind == QDETypeImage && host.pick(2)) {
        CALL(QDEImageRedact, element, nullptr);
    } else if (kind == QDETypeImage) {
        const Bytes samples(size_t(QDEImageGetDataLen(element)), uint8_t(host.pick(256)));
        CALL(QDEImageSetData, element, 0u, samples.data(), int(samples.size()));
    } else if (kind == QDETypeForm) {
        const HeldElement content(CALL(QDEFormGetContent, element));
        CALL(QDEContentRemoveElem, content.get(), int(host.pick(3)));
        CALL(QDEFormSetContent, element, content.get());
    } else if (kind == QDETypePath && QDEElementHasGState(element, &state, sizeof state) && state.extGState) {
        CALL(QDEExtGStateSetOpacityFill, state.extGState, QUFixed(host.pick(2) * QUFixedOne));
    }
    if (host.pick(2)) held.write();
}

/// Copies an element to another page, which may be one of another document.
void carryElement(Host& host) {
    Document &document = host.anyDocument(), &source = host.anyDocument();
    const int number = host.anyPage(document), sourceNumber = host.anyPage(source);
    if (document.handle == source.handle && number == sourceNumber) return;
    const HeldPage page(CALL(QDDocAcquirePage, document.handle, number));
    const HeldPage sourcePage(CALL(QDDocAcquirePage, source.handle, sourceNumber));
    const HeldContent held(page), from(sourcePage);
    const HeldElement copy(CALL(QDEElementCopy, anyElement(host, from.content).element(), uint32_t(QDECopyState)));
    CALL(QDEContentAddElem, held.content, 1000, copy.get());
    host.changes(document.pages[number]);
    held.write();
    if (document.handle == source.handle)
        host.unite(document, document.pages[number].family, source.pages[sourceNumber].family);
}

/// Writing a page back unchanged changes nothing.
void writeBack(Host& host) {
    const Document& document = host.anyDocument();
    const HeldPage page(CALL(QDDocAcquirePage, document.handle, host.anyPage(document)));
    HeldContent(page).write();
}

/// Keeps the page's objects, so that a later step can put them back.
void remember(Host& host) {
    const Document& document = host.anyDocument();
    const int number = host.anyPage(document);
    const QabObj page = QDDocGetPageObjByNum(document.handle, number);
    if (!QabDictKnown(page, "Contents"_atom) || !QabDictKnown(page, "Resources"_atom)) return;
    if (tracing) printf("    %s.page%d is remembered\n", shown(document.handle).c_str(), number);
    host.undos.push_back({document.handle, page, QabDictGet(page, "Contents"_atom), QabDictGet(page, "Resources"_atom),
                          document.pages[number]});
}

void undo(Host& host) {
    if (host.undos.empty()) return;
    const Undo undo = host.undos[host.pick(uint32_t(host.undos.size()))];
    const int number = QDPageNumFromQabObj(undo.page);
    if (number < 0) return;
    const HeldPage page(CALL(QDDocAcquirePage, undo.doc, number));
    CALL(QabDictPut, undo.page, "Resources"_atom, undo.resources);
    CALL(QDPageAddQabContents, page.get(), undo.contents);
    for (Document& document : host.documents)
        if (document.handle == undo.doc) host.changes(document.pages[number]);
}

void exchangeContents(Host& host) {
    Document& document = host.anyDocument();
    const int number = host.anyPage(document);
    const HeldPage page(CALL(QDDocAcquirePage, document.handle, number));
    host.changes(document.pages[number]);
    if (host.pick(2)) return CALL(QDPageRemoveQabContents, page.get());
    const std::string text = formatted("0 0 1 rg %u 50 30 30 re f", host.pick(70));
    const std::unique_ptr<QUStmRec, Held<QUStmClose>> data(QUMemStmRdOpen(text.data(), uint32_t(text.size())));
    CALL(QDPageAddQabContents, page.get(),
         QabNewStream(QDDocGetQabDoc(document.handle), true, data.get(), 0, false, {}, {}, -1));
}

void addNote(Host& host) {
    Document& document = host.anyDocument();
    const int number = host.anyPage(document);
    const HeldPage page(CALL(QDDocAcquirePage, document.handle, number));
    const QUFixed x = units(int(host.pick(80)));
    const QUFixedRect rect{x, x, x + units(20), x + units(20)};
    const QabObj note = CALL(QDPageAddNewAnnot, page.get(), int(QDAfterLastAnnot), "Text"_atom, &rect);
    CALL(QDTextAnnotSetContents, note, "A note", 6);
    host.changes(document.pages[number]);
}

void removeNote(Host& host) {
    Document& document = host.anyDocument();
    const int number = host.anyPage(document);
    const HeldPage page(CALL(QDDocAcquirePage, document.handle, number));
    const int count = QDPageGetNumAnnots(page.get());
    if (count == 0) return;
    CALL(QDPageRemoveAnnot, page.get(), int(host.pick(uint32_t(count))));
    host.changes(document.pages[number]);
}

/// Makes the notes part of the page, which looks as before.
void flattenNotes(Host& host) {
    Document& document = host.anyDocument();
    const HeldPage page(CALL(QDDocAcquirePage, document.handle, host.anyPage(document)));
    CALL(QDPageAnnotationFlattenAll, page.get(), nullptr, 0, true, uint16_t(QDFlattenRemoveListed));
}

struct SaveKind {
    uint16_t flags;
    uint32_t options;
};
constexpr SaveKind saveKinds[] = {{QDSaveFull, 0},
                                  {QDSaveFull, QDSaveOptionObjectStreams | QDSaveOptionCompressStreams},
                                  {QDSaveFull | QDSaveLinearized, 0},
                                  {QDSaveFull | QDSaveLinearized, QDSaveOptionObjectStreams},
                                  {QDSaveIncrementalToPath, 0}};

std::string saveAs(Host& host, QDDoc doc, SaveKind kind, uint16_t moreFlags) {
    const std::string file = host.newPath();
    const PathPtr path(QUPathFromPlatformPath(file.c_str()));
    const auto flags = uint16_t(kind.flags | moreFlags);
    QDDocSaveParams params{.size = sizeof params, .flags = flags, .path = path.get(), .options = kind.options};
    if (tracing)
        printf("    QDDocSaveWithParams(%s, flags %#x, options %#x)\n", shown(doc).c_str(), flags, kind.options);
    QDDocSaveWithParams(doc, &params);
    return file;
}

void save(Host& host) {
    const QDDoc doc = host.anyDocument().handle;
    const SaveKind kind = saveKinds[host.pick(std::size(saveKinds))];
    saveAs(host, doc, kind, 0);
    // All objects have new numbers.
    if (kind.flags & QDSaveLinearized) std::erase_if(host.undos, [&](const Undo& undo) { return undo.doc == doc; });
}

/* What must hold */

/// What the step did not name is unchanged, on all pages of all documents.
void othersAreUnchanged(Host& host) {
    for (Document& document : host.documents) {
        const std::string name = shown(document.handle);
        if (const int count = QDDocGetNumPages(document.handle); count != int(document.pages.size()))
            report(formatted("%s has %d pages, not %zu", name.c_str(), count, document.pages.size()));
        for (size_t i = 0; i < document.pages.size(); ++i) {
            Page& page = document.pages[i];
            View view = viewOf(document.handle, int(i));
            const std::string what = page.changed ? "" : difference(page.view, view);
            if (!what.empty()) report(formatted("%s.page%zu %s", name.c_str(), i, what.c_str()));
            page.view = std::move(view);
            page.changed = false;
        }
    }
}

/// A saved file, opened afresh, shows and reads as the document in memory does.
void savedFileIsTheSame(Host& host) {
    const Document& document = host.anyDocument();
    const std::string name = shown(document.handle);
    const SaveKind kind = saveKinds[host.pick(std::size(saveKinds))];
    QDDoc opened = nullptr;
    const QUErrorCode code = caught([&] {
        const PathPtr path(QUPathFromPlatformPath(saveAs(host, document.handle, kind, QDSaveCopy).c_str()));
        opened = QDDocOpenEx2(path.get(), nullptr, nullptr, nullptr, 0, false);
    });
    if (code) report(formatted("%s cannot be saved and opened again: %08X", name.c_str(), code));
    if (QDDocGetNumPages(opened) != int(document.pages.size())) report("the saved " + name + " has other pages");
    for (size_t i = 0; i < document.pages.size(); ++i) {
        const std::string what = difference(document.pages[i].view, viewOf(opened, int(i)));
        if (!what.empty()) report(formatted("the saved %s.page%zu %s", name.c_str(), i, what.c_str()));
    }
    QDDocClose(opened);
}

struct Step {
    const char* name;
    void (*run)(Host& host);
};

constexpr Step steps[] = {{"open", open},
                          {"create", create},
                          {"close", close},
                          {"insert pages", insertPages},
                          {"replace a page", replacePage},
                          {"move a page", movePage},
                          {"delete pages", deletePages},
                          {"edit an element", editElement},
                          {"edit in place", editInPlace},
                          {"edit in place", editInPlace},
                          {"carry an element", carryElement},
                          {"write a page back", writeBack},
                          {"remember a page", remember},
                          {"undo", undo},
                          {"exchange contents", exchangeContents},
                          {"add a note", addNote},
                          {"remove a note", removeNote},
                          {"flatten notes", flattenNotes},
                          {"save", save}};

constexpr Step invariants[] = {{"what a step did not name is unchanged", othersAreUnchanged},
                               {"a saved file is the same", savedFileIsTheSame}};

constexpr size_t mostDocuments = 4;

}  // namespace

void fuzz(ByteView input) {
    Host host;
    for (; input.size() >= hostRecordBytes; input = input.subspan(hostRecordBytes)) {
        host.begin(input.subspan(1, hostRecordBytes - 1));
        Step step = steps[input[0] % std::size(steps)];
        if (host.documents.empty()) step = {"open", open};
        if (host.documents.size() >= mostDocuments && (step.run == open || step.run == create)) step = {"close", close};
        if (tracing) printf("%s\n", step.name);
        const QUErrorCode code = caught([&] { step.run(host); });
        if (tracing && code) printf("    raised %08X\n", code);
        for (const Step& invariant : invariants)
            if (!host.documents.empty()) invariant.run(host);
    }
    while (!host.documents.empty()) close(host);
}

}  // namespace nimbrel::test
