// A host that makes random calls over several open documents, and knows what must hold after each of them. The input is
// a row of steps: each record's first byte picks one from the table at the end, and the others its arguments. So an
// input without some of its records is a host that leaves out these steps.
#include <sys/wait.h>

#include <cstdlib>
#include <fstream>
#include <list>

#include "common/document_work.h"
#include "fuzzer.h"
#include "host_documents.h"
#include "host_views.h"

// Memory that runs out is that of the library.
[[gnu::noinline]] void* operator new(size_t size) {
    void* block = nimbrel::test::runsOut(nimbrel::test::Scarce::Memory) ? nullptr : malloc(size);
    return block ? block : throw std::bad_alloc();
}
[[gnu::noinline]] void* operator new(size_t size, const std::nothrow_t&) noexcept {
    return nimbrel::test::runsOut(nimbrel::test::Scarce::Memory) ? nullptr : malloc(size);
}
[[gnu::noinline]] void operator delete(void* block) noexcept { free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { free(block); }
[[gnu::noinline]] void operator delete(void* block, const std::nothrow_t&) noexcept { free(block); }

namespace nimbrel::test {
namespace {

/* What the host knows of its documents */

struct Page {
    View view;
    /// Pages of one family may have resources in common, so that an edit in place shows on all of them.
    int family;
    /// Grows when anything but the page's contents changes: its annotations or its boxes.
    int version = 0;
    /// Whether the step may have changed the view.
    bool changed = false;
    /// Whether its elements were changed, and not written back. Whatever writes them later brings the change along.
    bool unwritten = false;
};

struct Document {
    QDDoc handle;
    std::vector<Page> pages;
    /// Marks that were taken out of the lists that belong to the document.
    Marks gone;
    /// Whether the host has left in the resources what its pages do not show.
    bool untidy = false;
    /// Whether an insertion or a stamp has failed half-way, so that a saved file may be better or worse.
    bool torn = false;
};

/// A page's old contents and resources, as a host keeps them to undo its changes.
struct Undo {
    QDDoc doc;
    QabObj page, contents, resources;
    Page was;
};

/// The present step, or that after which the invariants are asked.
const char* latestStep = "";

[[noreturn]] void report(const std::string& what) {
    printf("  ! After \"%s\", %s\n", latestStep, what.c_str());
    fflush(stdout);
    std::abort();
}

/// A page with its elements, as an editor has them at hand for the page on the screen.
struct OpenPage {
    explicit OpenPage(QDDoc doc, int number) : page(CALL(QDDocAcquirePage, doc, number)) {
        CALL(QDPageAcquireQDEContent, page.get());
    }
    ~OpenPage() {
        caught([&] { QDPageReleaseQDEContent(page.get()); });
    }

    HeldPage page;
};

class Host {
public:
    TempFolder folder;
    std::list<Document> documents;
    std::vector<Undo> undos;
    /// The file that the step has saved, and its document.
    std::pair<QDDoc, std::string> saved;
    /// What the host keeps beside its documents: an element with the family it came from, and a font.
    HeldElement copied, font;
    std::pair<QDDoc, int> copiedFrom;
    std::unique_ptr<OpenPage> onScreen;

    /// Begins a step with these arguments.
    void begin(ByteView arguments) { arguments_ = arguments, seed_ = 0, saved = {}; }
    /// The next argument, below `count`.
    int pick(size_t count) {
        if (!arguments_.empty()) seed_ = seed_ * 31 + arguments_[0], arguments_ = arguments_.subspan(1);
        seed_ = seed_ * 6364136223846793005 + 1442695040888963407;
        return int((seed_ >> 33) % std::max<size_t>(count, 1));
    }
    /// The same, but rather a low one, so that several steps meet in one place.
    int pickLow(size_t count) { return std::min(pick(count), pick(count)); }
    Document& anyDocument() { return *std::next(documents.begin(), pickLow(documents.size())); }
    Document& of(QDDoc doc) { return *std::ranges::find(documents, doc, &Document::handle); }

    std::string newPath() { return folder.file(formatted("%d.pdf", ++files_)); }
    std::string newMark() { return markText(1000 + ++marks_); }
    int newFamily() { return ++families_; }
    int newVersion() { return ++versions_; }
    Document& adopt(QDDoc doc) {
        documentNames[doc] = formatted("doc%d", ++names_);
        return documents.emplace_back(doc);
    }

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
    void forgetObjects(QDDoc doc) {
        std::erase_if(undos, [&](const Undo& undo) { return undo.doc == doc; });
    }

    /// Has one of the library's questions and reports during the next call make a step of its own. Returns how many
    /// have done so.
    int interruptSoon() {
        untilInterruption_ = pick(3) ? -1 : pick(12);
        return interruptions_;
    }
    int interruptions() const { return interruptions_; }
    void interrupt();
    void interruptNoMore() { untilInterruption_ = -1; }

private:
    ByteView arguments_;
    uint64_t seed_ = 0;
    int untilInterruption_ = -1, interruptions_ = 0;
    int files_ = 0, marks_ = 0, families_ = 0, versions_ = 0, names_ = 0;
};

const QDProgressMonitor monitor = {
    .size = sizeof monitor,
    .begin = [](void* host) { static_cast<Host*>(host)->interrupt(); },
    .end = [](void* host) { static_cast<Host*>(host)->interrupt(); },
    .setDuration = [](int32_t, void* host) { static_cast<Host*>(host)->interrupt(); },
    .setCurrentValue = [](int32_t, void* host) { static_cast<Host*>(host)->interrupt(); },
};

/// A page that a step works on.
struct Work {
    explicit Work(Host& host) : Work(host, host.anyDocument()) {}
    Work(Host& host, Document& document) : Work(host, document, host.pickLow(document.pages.size())) {}
    Work(Host&, Document& document, int number)
        : document(document),
          number(number),
          page(document.pages.at(size_t(number))),
          handle(CALL(QDDocAcquirePage, document.handle, number)) {}

    /// Says that the page's contents are written, with all changes to its elements.
    void written() { page.changed |= std::exchange(page.unwritten, false); }

    Document& document;
    int number;
    Page& page;
    HeldPage handle;
};

/// The same with its elements.
struct Edit : Work {
    explicit Edit(Host& host) : Work(host), content(CALL(QDPageAcquireQDEContent, handle.get())) {}
    Edit(Host& host, Document& document, int number)
        : Work(host, document, number), content(CALL(QDPageAcquireQDEContent, handle.get())) {}
    ~Edit() {
        caught([&] { QDPageReleaseQDEContent(handle.get()); });
    }
    void write() {
        if (!CALL(QDPageSetQDEContent, handle.get())) throw Raised{error::Internal};
        written();
    }
    /// One of the elements and the content that holds it, which may be inside a container.
    std::pair<QDEContent, int> any(Host& host) const {
        QDEContent holder = content;
        while (const int count = QDEContentGetNumElems(holder)) {
            const int index = count - 1 - host.pickLow(size_t(count));
            const QDEElement element = QDEContentGetElem(holder, index);
            if (QDEObjectGetType(element) != QDETypeContainer) return {holder, index};
            holder = QDEContainerGetContent(element);
        }
        throw Raised{error::BadParameter};
    }

    QDEContent content;
};

QUFixed units(int value) { return value * QUFixedOne; }

size_t picturesOf(QDDoc doc) {
    size_t count = 0;
    QabDocEnumIndirect(
        QDDocGetQabDoc(doc),
        [](QabObj object, QabObj, void* count) {
            const QUAtom image = QUAtomFromString("Image");
            if (QabObjGetType(object) == QabStream)
                *static_cast<size_t*>(count) += QabNameValueOrZero(QabDictGetKeyString(object, "Subtype")) == image;
            return QUBool(true);
        },
        &count);
    return count;
}

/* Opening and closing */

/// The views of the pages of the host's own documents, from a process that has done nothing else.
const std::vector<std::vector<View>>& freshViews() {
    static const std::vector<std::vector<View>> views = [] {
        const TempFolder folder;
        const std::string file = folder.file("views");
        if (const pid_t child = fork(); child != 0) {
            waitpid(child, nullptr, 0);
        } else {
            if (CoreLibInit(resourceFolder().c_str()) != 0) _exit(1);
            std::ofstream out(file, std::ios::binary);
            for (const OwnDocument& own : ownDocuments()) {
                const TestDoc doc(own.file, Repair::Refused);
                out << QDDocGetNumPages(doc) << '\n';
                for (int i = 0; i < QDDocGetNumPages(doc); ++i) {
                    const View view = viewOf(doc, i);
                    out << view.picture.size() << ' ' << view.words.size() << '\n'
                        << asText(view.picture) << view.words;
                }
            }
            out.close();
            _exit(0);
        }
        std::ifstream in(file, std::ios::binary);
        std::vector<std::vector<View>> documents;
        for (size_t count = 0; in >> count;) {
            for (View& view : documents.emplace_back(count)) {
                size_t pixels = 0, letters = 0;
                in >> pixels >> letters;
                in.get();
                std::string picture(pixels, '\0');
                view.words.resize(letters);
                in.read(picture.data(), long(pixels)).read(view.words.data(), long(letters));
                view.picture.assign(picture.begin(), picture.end());
            }
        }
        return documents;
    }();
    return views;
}

QDDoc openFile(Host& host, const std::string& file, bool repair) {
    const HeldPath path = pathOf(file);
    return CALL(QDDocOpenEx2, path.get(), host.pick(2) ? hostFileSys() : nullptr, nullptr, nullptr, repair, false);
}

void openRealFile(Host& host) {
    constexpr int mostPages = 4;
    const std::string& original = realFiles[size_t(host.pick(realFiles.size()))];
    const std::string file = host.newPath();
    std::ofstream(file, std::ios::binary) << readFile(original);
    Document& document = host.adopt(openFile(host, file, /*repair=*/true));
    trace(shown(document.handle) + " is " + original);
    if (QDDocGetNumPages(document.handle) > mostPages)
        CALL(QDDocDeletePages, document.handle, mostPages, int(QDLastPage), nullptr, nullptr);
    const int family = host.newFamily();
    for (int i = 0; i < QDDocGetNumPages(document.handle); ++i)
        document.pages.push_back({viewOf(document.handle, i), family});
}

void open(Host& host) {
    static const std::vector<OwnDocument> kinds = ownDocuments();
    if (!realFiles.empty() && host.pick(4)) return openRealFile(host);
    const auto kind = size_t(host.pick(kinds.size()));
    const std::string file = host.newPath();
    std::ofstream(file, std::ios::binary) << kinds[kind].file;
    Document& document = host.adopt(openFile(host, file, /*repair=*/false));
    trace(formatted("%s is of kind %zu", shown(document.handle).c_str(), kind));
    int family = host.newFamily();
    for (const View& view : freshViews()[kind]) {
        document.pages.push_back({view, family});
        if (!kinds[kind].pagesShare) family = host.newFamily();
    }
    // The hidden template looks like the first page, and can take its place.
    QabObj object = QabDocGetRoot(QDDocGetQabDoc(document.handle));
    for (const char* key : {"Names", "Templates", "Names"})
        if (QabObjGetType(object) == QabDict) object = QabDictGetKeyString(object, key);
    if (QabObjGetType(object) != QabArray) return;
    const QabObj hidden = QabArrayGet(object, 1);
    host.undos.push_back({document.handle, QDDocGetPageObjByNum(document.handle, 0),
                          QabDictGetKeyString(hidden, "Contents"), QabDictGetKeyString(hidden, "Resources"),
                          document.pages[0]});
}

void create(Host& host) {
    Document& document = host.adopt(CALL(QDDocCreate));
    const QUFixedRect box{0, units(100), units(100), 0};
    const HeldPage page(CALL(QDDocCreatePage, document.handle, int(QDLastPage), &box));
    document.pages.push_back({viewOf(document.handle, 0), host.newFamily()});
}

void closeDocument(Host& host, QDDoc doc) {
    host.forgetObjects(doc);
    if (host.copiedFrom.first == doc) host.copiedFrom = {};
    if (host.onScreen && QDPageGetDoc(host.onScreen->page.get()) == doc) host.onScreen.reset();
    CALL(QDDocClose, doc);
    std::erase_if(host.documents, [&](const Document& document) { return document.handle == doc; });
    documentNames.erase(doc);
}

void close(Host& host) { closeDocument(host, host.anyDocument().handle); }

/* The order of pages */

void insertPages(Host& host) {
    Document &document = host.anyDocument(), &source = host.anyDocument();
    const size_t after = size_t(host.pick(document.pages.size() + 1)),
                 first = size_t(host.pickLow(source.pages.size()));
    const size_t count = size_t(1 + host.pick(source.pages.size() - first));
    constexpr uint16_t flags[] = {0, QDInsertBookmarks, QDInsertMergeBookmarks | QDInsertBookmarks};
    if (document.handle == source.handle || document.pages.size() > 12) return;
    const QUErrorCode code = caught([&] {
        CALL(QDDocInsertPages, document.handle, int(after) - 1, source.handle, int(first), int(count),
             flags[host.pick(std::size(flags))], nullptr, nullptr, nullptr, nullptr);
    });
    document.torn |= code != 0 || source.torn;
    document.untidy |= source.untidy;
    if (size_t(QDDocGetNumPages(document.handle)) == document.pages.size() && code) throw Raised{code};
    std::vector<Page> pages(source.pages.begin() + long(first), source.pages.begin() + long(first + count));
    std::map<int, int> families;
    for (Page& page : pages) {
        if (!families.contains(page.family)) families[page.family] = host.newFamily();
        page.family = families[page.family];
        page.changed = code != 0;
        page.unwritten = false;
    }
    document.pages.insert(document.pages.begin() + long(after), pages.begin(), pages.end());
    document.gone.clear();
    if (code) throw Raised{code};
}

void replacePage(Host& host) {
    Document &document = host.anyDocument(), &source = host.anyDocument();
    const int number = host.pickLow(document.pages.size()), from = host.pickLow(source.pages.size());
    Page& page = document.pages[size_t(number)];
    page.changed = true;
    page.version = host.newVersion();
    CALL(QDDocReplacePages, document.handle, number, source.handle, from, 1, 0, nullptr, nullptr, nullptr, nullptr);
    document.torn |= source.torn;
    document.untidy |= source.untidy;
    page.family = document.handle == source.handle ? source.pages[size_t(from)].family : host.newFamily();
    page.unwritten = false;
}

void movePage(Host& host) {
    Document& document = host.anyDocument();
    const int page = host.pickLow(document.pages.size()), after = host.pick(document.pages.size() + 1) - 1;
    CALL(QDDocMovePage, document.handle, after, page);
    if (after == page) return;
    const auto at = document.pages.begin();
    if (after < page)
        std::rotate(at + after + 1, at + page, at + page + 1);
    else
        std::rotate(at + page, at + page + 1, at + after + 1);
}

void deletePages(Host& host) {
    Document& document = host.anyDocument();
    const int first = host.pickLow(document.pages.size());
    const int last = std::min(first + host.pick(2), int(document.pages.size()) - 1);
    if (last - first + 1 == int(document.pages.size())) return;
    const int steps = host.interruptSoon();
    CALL(QDDocDeletePages, document.handle, first, last, &monitor, &host);
    if (host.interruptions() == steps) {
        document.pages.erase(document.pages.begin() + first, document.pages.begin() + last + 1);
        return;
    }
    // The monitor may have saved the document or moved pages, so that only their number is known.
    host.saved = {};
    const size_t deleted = size_t(last - first + 1);
    document.pages.resize(std::max(document.pages.size(), deleted) - deleted);
    const int family = host.newFamily();
    for (Page& page : document.pages) page = {.family = family, .version = host.newVersion(), .changed = true};
}

/* Contents */

/// Changes an element of the page's own.
void editElement(Host& host) {
    Edit edit(host);
    const auto [holder, index] = edit.any(host);
    const QDEElement element = QDEContentGetElem(holder, index);
    edit.page.unwritten = true;
    if (host.pick(3) == 0) {
        CALL(QDEContentRemoveElem, holder, index);
    } else if (QDEObjectGetType(element) != QDETypeText) {
        const QUFixedMatrix matrix{units(20), 0, 0, units(20), units(host.pick(80)), units(host.pick(80))};
        CALL(QDEElementSetMatrix, element, &matrix);
    } else if (host.pick(2) || QDETextGetNumBytes(element, QDETextChar, 0) != 1) {
        CALL(QDETextRemove, element, QDETextRun, 0, 1);
    } else {
        const std::string mark = host.newMark();
        CALL(QDETextReplaceChars, element, QDETextChar, 0, asBytes(mark).data(), uint32_t(mark.size()));
    }
    if (host.pick(4)) edit.write();
}

/// Changes what an element refers to: a picture, a form or a graphics state.
void editInPlace(Host& host) {
    Edit edit(host);
    const auto [holder, index] = edit.any(host);
    const QDEElement element = QDEContentGetElem(holder, index);
    const QDEType kind = QDEObjectGetType(element);
    QDEGraphicState state;
    edit.page.unwritten = true;
    if (kind == QDETypeImage && host.pick(2)) {
        CALL(QDEImageRedact, element, nullptr);
    } else if (kind == QDETypeImage) {
        const Bytes samples(size_t(QDEImageGetDataLen(element)), uint8_t(host.pick(256)));
        CALL(QDEImageSetData, element, 0u, samples.data(), int(samples.size()));
    } else if (kind == QDETypeForm) {
        const HeldElement content(CALL(QDEFormGetContent, element));
        CALL(QDEContentRemoveElem, content.get(), host.pick(3));
        CALL(QDEFormSetContent, element, content.get());
    } else if (kind == QDETypePath && QDEElementHasGState(element, &state, sizeof state) && state.extGState) {
        CALL(QDEExtGStateSetOpacityFill, state.extGState, units(host.pick(2)));
    }
    host.changesInPlace(edit.document, edit.page.family);
    if (host.pick(2)) edit.write();
}

/// Copies an element, which the host then keeps, whatever becomes of its document.
void copyElement(Host& host) {
    const Edit edit(host);
    const auto [holder, index] = edit.any(host);
    host.copied.reset(CALL(QDEElementCopy, QDEContentGetElem(holder, index), uint32_t(QDECopyState)));
    host.copiedFrom = {edit.document.handle, edit.page.family};
}

void pasteElement(Host& host) {
    if (!host.copied) return;
    Edit edit(host);
    edit.page.unwritten = true;
    CALL(QDEContentAddElem, edit.content, INT32_MAX, host.copied.get());
    if (edit.document.handle == host.copiedFrom.first)
        host.unite(edit.document, edit.page.family, host.copiedFrom.second);
    edit.write();
}

/// Adds a text in one font to every page.
void stampText(Host& host) {
    Document& document = host.anyDocument();
    const QDEFontAttrs query{.name = QUAtomFromString("LiberationSans")};
    if (!host.font) {
        const HeldElement encoding(QDSysEncodingCreateFromCMapName(QUAtomFromString("Identity-H")));
        host.font.reset(CALL(QDEFontCreateFromSysFontAndEncoding, QDFindSysFont(&query, sizeof query, 0),
                             encoding.get(), 0, QDEFontUnicodeText | QDEFontToUnicode | QDEFontAnyOrdering));
    }
    const uint8_t characters[] = {0, 'S', 0, 't', 0, uint8_t('a' + host.pick(26))};
    const QDETextState state{.fontSize = units(9)};
    const QUFixedMatrix place{QUFixedOne, 0, 0, QUFixedOne, units(host.pick(80)), units(host.pick(90))};
    QDEGraphicState black;
    QDEDefaultGState(&black, sizeof black);
    const HeldElement fillSpace(black.fillColor.space), strokeSpace(black.strokeColor.space), text(QDETextCreate());
    CALL(QDETextAdd, text.get(), QDETextRun, 0, characters, uint32_t(sizeof characters), host.font.get(), &black,
         int(sizeof black), &state, int(sizeof state), &place, nullptr);
    // The text cannot be read before its font is embedded.
    const bool wasTorn = std::exchange(document.torn, true);
    for (size_t i = 0; i < document.pages.size(); ++i) {
        Edit edit(host, document, int(i));
        edit.page.unwritten = true;
        CALL(QDEContentAddElem, edit.content, INT32_MAX, text.get());
        edit.write();
    }
    CALL(QDEFontEmbedNow, host.font.get(), QDDocGetQabDoc(document.handle));
    document.torn = wasTorn;
}

/// Puts one picture on every page. The document has to store it once.
void stampPicture(Host& host) {
    Document& document = host.anyDocument();
    const Bytes samples(12, uint8_t(host.pick(200)));
    const HeldElement space(QDEColorSpaceCreateFromName(QUAtomFromString("DeviceGray")));
    const QDEImageAttrs attrs{.flags = QDEImageExternal, .width = 4, .height = 3, .bitsPerComponent = 8};
    const QUFixedMatrix place{units(15), 0, 0, units(15), units(host.pick(80)), units(host.pick(80))};
    const HeldElement image(CALL(QDEImageCreate, &attrs, int(sizeof attrs), &place, 0u, space.get(), nullptr, nullptr,
                                 nullptr, samples.data(), int(samples.size())));
    const size_t picturesBefore = picturesOf(document.handle);
    for (size_t i = 0; i < document.pages.size(); ++i) {
        Edit edit(host, document, int(i));
        edit.page.unwritten = true;
        CALL(QDEContentAddElem, edit.content, INT32_MAX, image.get());
        host.unite(document, document.pages[0].family, edit.page.family);
        edit.write();
    }
    const size_t stored = picturesOf(document.handle) - picturesBefore;
    if (stored > 1) report(formatted("%s stores one picture %zu times", shown(document.handle).c_str(), stored));
}

void showPage(Host& host) {
    const Document& document = host.anyDocument();
    host.onScreen.reset();
    host.onScreen = std::make_unique<OpenPage>(document.handle, host.pickLow(document.pages.size()));
}

/// Writing a page back unchanged changes nothing.
void writeBack(Host& host) { Edit(host).write(); }

/// Keeps the page's objects, so that a later step can put them back.
void remember(Host& host) {
    Work work(host);
    const QabObj page = QDPageGetQabObj(work.handle.get());
    if (!QabDictKnownKeyString(page, "Contents") || !QabDictKnownKeyString(page, "Resources")) return;
    host.undos.push_back({work.document.handle, page, QabDictGetKeyString(page, "Contents"),
                          QabDictGetKeyString(page, "Resources"), work.page});
}

void undo(Host& host) {
    if (host.undos.empty()) return;
    const Undo& undo = host.undos[size_t(host.pick(host.undos.size()))];
    const int number = QDPageNumFromQabObj(undo.page);
    if (number < 0) return;
    Page& page = host.of(undo.doc).pages[size_t(number)];
    host.of(undo.doc).untidy = true;
    const HeldPage handle(CALL(QDDocAcquirePage, undo.doc, number));
    page.changed = true;
    page.family = undo.was.family;
    CALL(QabDictPutKeyString, undo.page, "Resources", undo.resources);
    CALL(QDPageAddQabContents, handle.get(), undo.contents);
    page.unwritten = false;
    if (page.version != undo.was.version) return;
    page.view = undo.was.view;
    page.changed = false;
}

void turnPage(Host& host) {
    Work work(host);
    work.page.version = host.newVersion();
    work.page.changed = true;
    if (host.pick(2)) return CALL(QDPageSetRotate, work.handle.get(), int16_t(90 * host.pick(4)));
    const QUFixedRect box{units(5), units(host.pick(100)), units(95), units(host.pick(100))};
    CALL(QDPageSetCropBox, work.handle.get(), &box);
}

void exchangeContents(Host& host) {
    Work work(host);
    const std::string text = formatted("0 0 1 rg %d 50 30 30 re f", host.pick(70));
    if (host.pick(2)) {
        CALL(QDPageRemoveQabContents, work.handle.get());
    } else {
        const HeldStream data(QUMemStmRdOpen(text.data(), uint32_t(text.size())));
        const QabDoc objects = QDDocGetQabDoc(work.document.handle);
        CALL(QDPageAddQabContents, work.handle.get(), QabNewStream(objects, true, data.get(), 0, false, {}, {}, -1));
    }
    work.page.changed = work.document.untidy = true;
    work.page.unwritten = false;
}

/* Annotations and lists */

void addNote(Host& host) {
    Work work(host);
    const QUFixed x = units(host.pick(80));
    const QUFixedRect rect{x, x + units(20), x + units(20), x};
    const std::string mark = host.newMark();
    work.page.version = host.newVersion();
    work.page.changed = true;
    const QabObj note =
        CALL(QDPageAddNewAnnot, work.handle.get(), int(QDAfterLastAnnot), QUAtomFromString("Text"), &rect);
    CALL(QDTextAnnotSetContents, note, mark.c_str(), int(mark.size()));
}

void removeNote(Host& host) {
    Work work(host);
    const int index = host.pick(size_t(QDPageGetNumAnnots(work.handle.get())));
    if (QDAnnotGetSubtype(QDPageGetAnnot(work.handle.get(), index)) == QUAtomFromString("Widget")) return;
    CALL(QDPageRemoveAnnot, work.handle.get(), index);
    work.page.version = host.newVersion();
    work.page.changed = true;
}

/// Makes the notes part of the page, which looks as before.
void flattenNotes(Host& host) {
    Work work(host);
    work.page.version = host.newVersion();
    // The words of notes beyond the crop box are found, and those of the page are not.
    QUFixedRect media, crop;
    QDPageGetMediaBox(work.handle.get(), &media);
    QDPageGetCropBox(work.handle.get(), &crop);
    work.page.changed |= memcmp(&media, &crop, sizeof media) != 0;
    CALL(QDPageAnnotationFlattenAll, work.handle.get(), nullptr, 0, true, uint16_t(QDFlattenRemoveListed));
    work.written();
}

/// Removes the hidden layers, which changes no picture.
void flattenLayers(Host& host) {
    Document& document = host.anyDocument();
    for (Page& page : document.pages) {
        page.version = host.newVersion();
        page.changed |= std::exchange(page.unwritten, false);
    }
    CALL(QDDocFlattenOC, document.handle, QDDocGetOCContext(document.handle));
}

void setTitle(Host& host) {
    Document& document = host.anyDocument();
    char old[100] = "";
    QDDocGetInfo(document.handle, "Title", old, sizeof old - 1);
    const std::string mark = host.newMark();
    CALL(QDDocSetInfo, document.handle, "Title", mark.c_str(), int(mark.size()));
    findMarks(old, document.gone);
}

void editOutline(Host& host) {
    Document& document = host.anyDocument();
    const QDBookmark root = QDDocGetBookmarkRoot(document.handle), first = QDBookmarkGetFirstChild(root);
    if (host.pick(2) || !QDBookmarkIsValid(first)) {
        CALL(QDBookmarkAddNewChild, root, host.newMark().c_str());
        return;
    }
    char old[100] = "";
    QDBookmarkGetTitle(first, old, sizeof old - 1);
    CALL(QDBookmarkDestroy, first);
    Marks marks;
    findMarks(old, marks);
    for (const std::string& mark : marks)
        if (!QDBookmarkIsValid(QDBookmarkGetByTitle(root, mark.c_str(), int(mark.size()), -1)))
            document.gone.insert(mark);
}

/* Saving and printing */

/// Has the next full save encrypt the file, which then opens without a password.
void encrypt(Host& host) {
    const QDDoc doc = host.anyDocument().handle;
    const bool aes = host.pick(2);
    const QUErrorCode code = caught([&] {
        CALL(QDDocSetNewCryptHandler, doc, QUAtomFromString("Standard"));
        std::unique_ptr<StdSecurityData, GiveBack<QUfree>> data(
            static_cast<StdSecurityData*>(CALL(QDDocNewSecurityData, doc)));
        data->userPasswordRequired = data->ownerPasswordSet = data->embeddedFilesOnly = false;
        data->keyLength = aes ? 32 : 16;
        data->revision = aes ? 6 : 3;
        data->method = aes ? StdSecurityAESV3 : StdSecurityRC4;
        CALL(QDDocSetNewSecurityData, doc, data.get());
        data.release();
    });
    if (code) QDDocSetNewCryptHandler(doc, 0);
}

struct SaveKind {
    uint16_t flags;
    uint32_t options;
};
constexpr SaveKind saveKinds[] = {{QDSaveFull, 0},
                                  {QDSaveFull, QDSaveOptionObjectStreams | QDSaveOptionCompressStreams},
                                  {QDSaveFull | QDSaveKeepUnreachable, 0},
                                  {QDSaveFull | QDSaveLinearized, 0},
                                  {QDSaveFull | QDSaveLinearized, QDSaveOptionObjectStreams},
                                  {QDSaveIncrementalToPath, 0}};

std::string saveAs(Host& host, QDDoc doc, SaveKind kind, uint16_t moreFlags) {
    const std::string file = host.newPath();
    const HeldPath path = pathOf(file);
    QDDocSaveParams params{.size = sizeof params, .flags = uint16_t(kind.flags | moreFlags), .path = path.get()};
    params.options = kind.options;
    params.fileSys = hostFileSys();
    params.monitor = &monitor;
    params.monitorClient = params.cancelClient = &host;
    params.cancelProc = [](void* client) {
        static_cast<Host*>(client)->interrupt();
        return QUBool(false);
    };
    trace(formatted("%s: flags %#x, options %#x", shown(doc).c_str(), params.flags, params.options));
    CALL(QDDocSaveWithParams, doc, &params);
    return file;
}

void save(Host& host) {
    const QDDoc doc = host.anyDocument().handle;
    const SaveKind kind = saveKinds[host.pick(std::size(saveKinds))];
    const uint16_t copy = host.pick(2) ? uint16_t(QDSaveCopy) : 0;
    host.interruptSoon();
    std::string file;
    const QUErrorCode code = caught([&] { file = saveAs(host, doc, kind, copy); });
    if (code == QUErrAfterSave) return closeDocument(host, doc);
    if (code) throw Raised{code};
    // What the new file lacks is gone, and all objects have new numbers in a linearized one.
    if (!copy && kind.flags & QDSaveFull && !(kind.flags & QDSaveKeepUnreachable)) host.forgetObjects(doc);
    host.saved = {doc, file};
}

/// Draws and prints a page; what the invariants see must not depend on it.
void look(Host& host) {
    Work work(host);
    const Calling now;
    if (host.pick(2))
        viewOf(work.document.handle, work.number);
    else
        postScriptOf(work.document.handle, work.number, uint32_t(1 + host.pick(3)));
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

/// A saved file, opened afresh, shows and reads as the document in memory does, and holds nothing that was removed.
void savedFileIsTheSame(Host& host) {
    Document* document = host.saved.first ? &host.of(host.saved.first) : &host.anyDocument();
    if (document->torn) return;
    const std::string name = shown(document->handle);
    const SaveKind kind = saveKinds[host.pick(std::size(saveKinds))];
    QDDoc opened = nullptr;
    const QUErrorCode code = caught([&] {
        const std::string file =
            host.saved.first ? host.saved.second : saveAs(host, document->handle, kind, QDSaveCopy);
        opened = QDDocOpenEx2(pathOf(file).get(), nullptr, nullptr, nullptr, 0, false);
    });
    // Attachments with a password of their own cannot get another key.
    if (code == QUErrNeedsPassword && !realFiles.empty()) return;
    if (code) report(formatted("%s cannot be saved and opened again: %08X", name.c_str(), code));
    if (QDDocGetNumPages(opened) != int(document->pages.size())) report("the saved " + name + " has other pages");
    for (size_t i = 0; i < document->pages.size(); ++i) {
        const std::string what = difference(document->pages[i].view, viewOf(opened, int(i)));
        if (!what.empty()) report(formatted("the saved %s.page%zu %s", name.c_str(), i, what.c_str()));
    }
    // A save in the midst of work keeps what may be needed again.
    const bool tidies = kind.flags & QDSaveFull && !(kind.flags & QDSaveKeepUnreachable);
    if (!host.saved.first && tidies && !document->untidy && realFiles.empty()) {
        const MarksOfFile marks = marksOf(opened);
        for (const std::string& mark : marks.stored)
            if (!marks.used.contains(mark) || document->gone.contains(mark))
                report("the saved " + name + " still has " + mark);
    }
    QDDocClose(opened);
}

struct Step {
    const char* name;
    void (*run)(Host& host);
    /// Whether procedures that the library calls may do it too.
    bool inCallback = false;
};

constexpr Step steps[] = {
    {"open", open},
    {"create", create},
    {"close", close},
    {"insert pages", insertPages, true},
    {"replace a page", replacePage, true},
    {"move a page", movePage, true},
    {"delete pages", deletePages},
    {"edit an element", editElement, true},
    {"edit in place", editInPlace, true},
    {"copy an element", copyElement, true},
    {"paste an element", pasteElement, true},
    {"stamp a text", stampText},
    {"stamp a picture", stampPicture},
    {"write a page back", writeBack, true},
    {"remember a page", remember},
    {"undo", undo},
    {"exchange contents", exchangeContents, true},
    {"turn a page", turnPage, true},
    {"add a note", addNote, true},
    {"remove a note", removeNote, true},
    {"flatten notes", flattenNotes, true},
    {"flatten layers", flattenLayers},
    {"set the title", setTitle, true},
    {"edit the outline", editOutline, true},
    {"look", look, true},
    {"show a page", showPage},
    {"encrypt", encrypt},
    {"save", save, true},
};

constexpr Step invariants[] = {{"what a step did not name is unchanged", othersAreUnchanged},
                               {"a saved file is the same", savedFileIsTheSame}};

constexpr size_t mostDocuments = 4;

void run(Host& host, const Step& step) {
    trace(step.name);
    ++traceDepth;
    const QUErrorCode code = caught([&] { step.run(host); });
    host.interruptNoMore();
    --traceDepth;
    if (code) trace(formatted("raised %08X", code));
}

void Host::interrupt() {
    if (untilInterruption_ < 0 || untilInterruption_-- > 0) return;
    const Step& step = steps[size_t(pick(std::size(steps)))];
    if (!step.inCallback) return;
    ++interruptions_;
    run(*this, step);
}

/// Now and then the step runs out of something.
Shortage anyShortage(Host& host) {
    constexpr Scarce kinds[] = {Scarce::Memory, Scarce::Descriptors, Scarce::Reads, Scarce::Writes};
    if (host.pick(6)) return {};
    const Scarce what = kinds[host.pick(std::size(kinds))];
    return {what,
            host.pick(what == Scarce::Memory        ? 2000
                      : what == Scarce::Descriptors ? 4
                                                    : 30),
            host.pick(2) ? 1 : INT32_MAX};
}

}  // namespace

void prepareHost() { freshViews(); }

std::vector<uint8_t> stepsNamed(std::string_view part) {
    std::vector<uint8_t> numbers;
    for (const Step& step : steps)
        if (std::string_view(step.name).find(part) != part.npos) numbers.push_back(uint8_t(&step - steps));
    return numbers;
}

void fuzz(ByteView input) {
    prepareHost();
    Host host;
    for (; input.size() >= hostRecordBytes; input = input.subspan(hostRecordBytes)) {
        host.begin(input.subspan(1, hostRecordBytes - 1));
        Step step = steps[input[0] % std::size(steps)];
        if (host.documents.empty()) step = {"open", open};
        if (host.documents.size() >= mostDocuments && (step.run == open || step.run == create)) step = {"close", close};
        shortage = anyShortage(host);
        if (shortage.what != Scarce::Nothing)
            trace(
                formatted("runs out of %d after %d, %d times", int(shortage.what), shortage.enough, shortage.failures));
        latestStep = step.name;
        run(host, step);
        shortage = {};
        for (const Step& invariant : invariants)
            if (!host.documents.empty()) invariant.run(host);
    }
    while (!host.documents.empty()) close(host);
}

}  // namespace nimbrel::test
