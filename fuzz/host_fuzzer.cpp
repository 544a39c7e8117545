// A host that makes random calls over several open documents, and knows what must hold after each of them. The input is
// a row of steps: each record's first byte picks one from the table at the end, and the others its arguments. So an
// input without some of its records is a host that leaves out these steps.
#include <sys/wait.h>

#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "common/document_work.h"
#include "content/interpreter/content_reader.h"
#include "document/entries.h"
#include "fuzzer.h"
#include "host_documents.h"
#include "host_state.h"
#include "objects/copy.h"
#include "support/text/text.h"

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

/// The present step, or that after which the invariants are asked.
const char* latestStep = "";

[[noreturn]] void report(const std::string& what) {
    printf("  ! After \"%s\", %s\n", latestStep, what.c_str());
    fflush(stdout);
    std::abort();
}

const QDProgressMonitor monitor = {
    .size = sizeof monitor,
    .begin = [](void* host) { static_cast<Host*>(host)->interrupt(); },
    .setCurrentValue =
        [](int32_t percent, void* host) {
            // At the end of a save its file is already written.
            if (percent < 100) static_cast<Host*>(host)->interrupt();
        },
};

constexpr QUFixed units(int value) { return value * QUFixedOne; }
constexpr QUFixedMatrix placed(int x, int y, int size) { return {units(size), 0, 0, units(size), units(x), units(y)}; }

/* Opening and closing */

/// The views of the pages of the host's own documents, from a process that has done nothing else.
const std::vector<std::vector<View>>& freshViews() {
    static const std::vector<std::vector<View>> views = [] {
        const TempFolder folder;
        const auto file = [&](size_t doc, int page) { return folder.file(formatted("%zu-%d", doc, page)); };
        const std::vector<OwnDocument>& own = ownDocuments();
        if (const pid_t child = fork(); child != 0) {
            waitpid(child, nullptr, 0);
        } else {
            if (CoreLibInit(resourceFolder().c_str()) != 0) _exit(1);
            for (size_t i = 0; i < own.size(); ++i) {
                const TestDoc doc(own[i].file, Repair::Refused);
                for (int page = 0; page < QDDocGetNumPages(doc); ++page)
                    std::ofstream(file(i, page), std::ios::binary) << viewOf(doc, page);
            }
            _exit(0);
        }
        std::vector<std::vector<View>> documents(own.size());
        for (size_t i = 0; i < own.size(); ++i)
            for (int page = 0; access(file(i, page).c_str(), R_OK) == 0; ++page)
                documents[i].push_back(readFile(file(i, page)));
        return documents;
    }();
    return views;
}

Document& openFile(Host& host, const std::string& contents, bool repair) {
    const std::string file = host.newPath();
    std::ofstream(file, std::ios::binary) << contents;
    const PathPtr path(QUPathFromPlatformPath(file.c_str()));
    const QUFileSys fileSys = host.pick(2) ? hostFileSys() : nullptr;
    return host.adopt(CALL(QDDocOpenEx2, path.get(), fileSys, nullptr, nullptr, repair, false), file);
}

void close(Host& host, QDDoc doc) {
    host.forgetObjects(doc);
    host.copiedIsOwn |= host.copiedOn.erase(doc) > 0;
    if (host.onScreen && host.onScreen->document.handle == doc) host.onScreen.reset();
    // The document is closed even when that raises.
    caught([&] { CALL(QDDocClose, doc); });
    std::erase_if(host.documents, [&](const Document& document) { return document.handle == doc; });
    documentNames.erase(doc);
}

/// Whether a page has text outside of BT and ET, which shows as soon as the page is written back.
bool hasStrayText(QDDoc doc, int page) {
    return valueOr(false, [&] {
        ContentReader content(get(QDDocGetPageObjByNum(doc, page), atom::Contents));
        bool isInText = false;
        for (ContentToken token; (token = content.next()).kind != ContentToken::Kind::End;) {
            if (token.isKeyword("BT") || token.isKeyword("ET")) isInText = token.isKeyword("BT");
            if (!isInText && (token.isKeyword("Tj") || token.isKeyword("TJ"))) return true;
        }
        return false;
    });
}

void openRealFile(Host& host) {
    constexpr int mostPages = 4;
    const std::string& original = realFiles[size_t(host.pick(realFiles.size()))];
    Document& document = openFile(host, readFile(original), /*repair=*/true);
    trace(shown(document.handle) + " is " + original);
    const QUErrorCode code = caught([&] {
        if (QDDocGetNumPages(document.handle) > mostPages)
            CALL(QDDocDeletePages, document.handle, mostPages, int(QDLastPage), nullptr, nullptr);
    });
    if (code) return close(host, document.handle);
    const int family = host.newNumber();
    for (int i = 0; i < QDDocGetNumPages(document.handle); ++i) {
        if (hasStrayText(document.handle, i)) return close(host, document.handle);
        document.pages.push_back({viewOf(document.handle, i), family});
    }
}

void open(Host& host) {
    const std::vector<OwnDocument>& kinds = ownDocuments();
    if (!realFiles.empty() && host.pick(4)) return openRealFile(host);
    const auto kind = size_t(host.pick(kinds.size()));
    Document& document = openFile(host, kinds[kind].file, /*repair=*/false);
    trace(formatted("%s is of kind %zu", shown(document.handle).c_str(), kind));
    int family = host.newNumber();
    for (const View& view : freshViews()[kind]) {
        document.pages.push_back({view, family});
        if (!kinds[kind].pagesShare) family = host.newNumber();
    }
    // The hidden template looks like the first page, and can take its place.
    const QabObj names = get(QabDocGetRoot(QDDocGetQabDoc(document.handle)), atom::Names);
    const QabObj hidden = at(get(get(names, "Templates"_atom), atom::Names), 1);
    if (isNull(hidden)) return;
    host.undos.push_back({document.handle, QDDocGetPageObjByNum(document.handle, 0), get(hidden, atom::Contents),
                          get(hidden, atom::Resources), document.pages[0]});
}

void create(Host& host) {
    Document& document = host.adopt(CALL(QDDocCreate));
    const QUFixedRect box{0, units(100), units(100), 0};
    const PagePtr page(CALL(QDDocCreatePage, document.handle, int(QDLastPage), &box));
    document.pages.push_back({viewOf(document.handle, 0), host.newNumber()});
}

/// Mostly one of the last, so that others stay open for long.
void closeAny(Host& host) {
    close(host, std::next(host.documents.rbegin(), host.pickLow(host.documents.size()))->handle);
}

/* The order of pages */

/// The host expects nothing of a link whose name leads nowhere. Other documents may have that name.
void forgetStrayLinks(const Document& document) {
    for (int i = 0; i < int(document.pages.size()); ++i)
        for (const QabObj note : elementsOf(get(QDDocGetPageObjByNum(document.handle, i), atom::Annots)))
            if (isString(get(note, atom::Dest)) && has(note, "Place"_atom) && targetOf(document.handle, note) < 0)
                QabDictRemoveKeyString(note, "Place");
}

void insertPages(Host& host) {
    Document &document = host.anyDocument(), &source = host.anyDocument();
    if (document.handle == source.handle || document.pages.size() > 12) return;
    const uint16_t flags =
        host.pickOf<uint16_t>({0, QDInsertBookmarks, QDInsertMergeBookmarks | QDInsertBookmarks, QDInsertAll});
    const bool all = flags == QDInsertAll;
    const int after = host.pick(document.pages.size() + 1);
    const int first = all ? 0 : host.pickLow(source.pages.size());
    const int count = all ? int(source.pages.size()) : 1 + host.pick(source.pages.size() - size_t(first));
    forgetStrayLinks(source);
    const QUErrorCode code = caught([&] {
        CALL(QDDocInsertPages, document.handle, after - 1, source.handle, first, count, flags, nullptr, nullptr,
             nullptr, nullptr);
    });
    document.torn |= code != 0 || source.torn;
    document.keepsUnused |= source.keepsUnused;
    document.scattered |= source.scattered || count < int(source.pages.size());
    if (size_t(QDDocGetNumPages(document.handle)) == document.pages.size()) return raiseIf(code);
    std::map<int, int> families;
    std::vector<Page> pages(source.pages.begin() + first, source.pages.begin() + first + count);
    for (Page& page : pages) {
        if (!families.contains(page.family)) families[page.family] = host.newNumber();
        page = {.view = page.view, .family = families[page.family], .version = page.version, .changed = code != 0};
    }
    document.pages.insert(document.pages.begin() + after, pages.begin(), pages.end());
    document.gone.clear();
    for (int i = 0; i < count; ++i)
        host.undos.push_back({document.handle, QDDocGetPageObjByNum(document.handle, after + i)});
    raiseIf(code);
}

void replacePage(Host& host) {
    Work work(host);
    const Work source(host);
    host.change(work.page());
    CALL(QDDocReplacePages, work.document.handle, work.number, source.document.handle, source.number, 1, 0, nullptr,
         nullptr, nullptr, nullptr);
    work.document.torn |= source.document.torn;
    work.document.keepsUnused |= source.document.keepsUnused;
    work.page().family = &work.document == &source.document ? source.page().family : host.newNumber();
    work.page().unwritten = false;
}

void movePage(Host& host) {
    Document& document = host.anyDocument();
    const int page = host.pickLow(document.pages.size()), after = host.pick(document.pages.size() + 1) - 1;
    CALL(QDDocMovePage, document.handle, after, page);
    const auto at = document.pages.begin();
    if (after < page)
        std::rotate(at + after + 1, at + page, at + page + 1);
    else
        std::rotate(at + page, at + page + 1, at + after + 1);
}

/// As a host does it that knows the page tree.
void exchangePages(Host& host) {
    Document& document = host.anyDocument();
    const int number = host.pickLow(document.pages.size());
    const QabObj page = QDDocGetPageObjByNum(document.handle, number), kids = get(get(page, atom::Parent), atom::Kids);
    const int32_t place = QDArrayFindObj(kids, page);
    const QabObj next = place < 0 ? nullObj : at(kids, place + 1);
    if (!isDict(next) || has(next, atom::Kids)) return;
    CALL(QabArrayPut, kids, place, next);
    if (host.pick(2)) CALL(QDDocGetNumPages, document.handle);
    CALL(QabArrayPut, kids, place + 1, page);
    std::swap(document.pages[number], document.pages[number + 1]);
}

void deletePages(Host& host, Document& document, int first, int last) {
    if (last - first + 1 == int(document.pages.size())) return;
    const int interruptions = host.interruptions;
    document.scattered = true;
    host.interruptSoon();
    bool haveGone = false;
    host.beforeInterruption = [&] {
        if (haveGone || size_t(QDDocGetNumPages(document.handle)) == document.pages.size()) return;
        haveGone = true;
        document.pages.erase(document.pages.begin() + first, document.pages.begin() + last + 1);
    };
    const QUErrorCode code = caught([&] { CALL(QDDocDeletePages, document.handle, first, last, &monitor, &host); });
    std::exchange(host.beforeInterruption, {})();
    // Without memory for what follows, it may raise when the pages have gone.
    if (!haveGone) return raiseIf(code);
    if (host.interruptions == interruptions) return;
    // The monitor may have saved the document or moved pages, so that only their number is known.
    host.saved = {};
    for (Page& page : document.pages) page.family = document.pages[0].family;
    host.changeAll(document);
}

void deleteAny(Host& host) {
    Document& document = host.anyDocument();
    const int first = host.pickLow(document.pages.size());
    deletePages(host, document, first, std::min(first + host.pick(2), int(document.pages.size()) - 1));
}

/* Contents */

/// Changes an element of the page's own.
void editElement(Host& host) {
    const Edit edit(host);
    const auto [holder, index] = edit.any(host);
    const QDEElement element = QDEContentGetElem(holder, index);
    edit.page().unwritten = true;
    if (host.pick(3) == 0) {
        CALL(QDEContentRemoveElem, holder, index);
    } else if (QDEObjectGetType(element) != QDETypeText) {
        const QUFixedMatrix matrix = placed(host.pick(80), host.pick(80), 20);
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
    const Edit edit(host);
    const auto [holder, index] = edit.any(host);
    const QDEElement element = QDEContentGetElem(holder, index);
    const QDEType kind = QDEObjectGetType(element);
    QDEGraphicState state;
    edit.page().unwritten = true;
    if (element == host.copied.get()) host.copiedSamples.clear();
    if (kind == QDETypeImage && host.pick(2)) {
        CALL(QDEImageRedact, element, nullptr);
    } else if (kind == QDETypeImage) {
        const Bytes samples(size_t(QDEImageGetDataLen(element)), uint8_t(host.pick(256)));
        CALL(QDEImageSetData, element, 0u, samples.data(), int(samples.size()));
    } else if (kind == QDETypeForm) {
        const Element content(CALL(QDEFormGetContent, element));
        CALL(QDEContentRemoveElem, content.get(), host.pick(3));
        CALL(QDEFormSetContent, element, content.get());
    } else if (kind == QDETypePath && QDEElementHasGState(element, &state, sizeof state) && state.extGState) {
        CALL(QDEExtGStateSetOpacityFill, state.extGState, units(host.pick(2)));
    }
    host.changeInPlace(edit.document, edit.page().family);
    if (host.pick(2)) edit.write();
}

/// Copies an element, which the host then keeps, whatever becomes of its document.
void copyElement(Host& host) {
    const Edit edit(host);
    const auto [holder, index] = edit.any(host);
    host.copied.reset(CALL(QDEElementCopy, QDEContentGetElem(holder, index), uint32_t(QDECopyState)));
    host.copiedOn = {{edit.document.handle, edit.page().family}};
    host.copiedIsOwn = false;
    host.copiedKeepsUnused = edit.document.keepsUnused;
    host.copiedSamples.clear();
}

/// Keeps the page's objects, so that a later step can put them back.
void remember(Host& host, const Work& work) {
    const QabObj page = work.object(), contents = get(page, atom::Contents), resources = get(page, atom::Resources);
    if (!isNull(contents) && !isNull(resources))
        host.undos.push_back({work.document.handle, page, contents, resources, work.page()});
}

void paste(Host& host, const Edit& edit, const Element& element) {
    remember(host, edit);
    edit.page().unwritten = true;
    CALL(QDEContentAddElem, edit.content, INT32_MAX, element.get());
    edit.write();
}

void pasteElement(Host& host) {
    if (!host.copied) return;
    const Edit edit(host);
    if (host.copiedIsOwn) host.copiedOn.try_emplace(edit.document.handle, edit.page().family);
    if (const auto found = host.copiedOn.find(edit.document.handle); found != host.copiedOn.end())
        host.unite(edit.document, edit.page().family, found->second);
    edit.document.keepsUnused |= host.copiedKeepsUnused;
    paste(host, edit, host.copied);
}

void stamp(Host& host, Document& document, const Element& element) {
    for (int i = 0; i < int(document.pages.size()); ++i) {
        host.unite(document, document.pages[0].family, document.pages[size_t(i)].family);
        paste(host, Edit(document, i), element);
    }
}

/// Adds a text in one font to every page.
void stampText(Host& host) {
    Document& document = host.anyDocument();
    const QDEFontAttrs query{.name = QUAtomFromString("LiberationSans")};
    if (!host.font) {
        const Element encoding(QDSysEncodingCreateFromCMapName(QUAtomFromString("Identity-H")));
        host.font.reset(CALL(QDEFontCreateFromSysFontAndEncoding, QDFindSysFont(&query, sizeof query, 0),
                             encoding.get(), 0, QDEFontUnicodeText | QDEFontToUnicode | QDEFontAnyOrdering));
    }
    const uint8_t characters[] = {0, 'S', 0, 't', 0, uint8_t('a' + host.pick(26))};
    const QDETextState state{.fontSize = units(9)};
    const QUFixedMatrix place = placed(host.pick(80), host.pick(90), 1);
    QDEGraphicState black;
    QDEDefaultGState(&black, sizeof black);
    const Element fillSpace(black.fillColor.space), strokeSpace(black.strokeColor.space), text(QDETextCreate());
    CALL(QDETextAdd, text.get(), QDETextRun, 0, characters, uint32_t(sizeof characters), host.font.get(), &black,
         int(sizeof black), &state, int(sizeof state), &place, nullptr);
    // The text cannot be read before its font is embedded.
    const bool wasTorn = std::exchange(document.torn, true);
    stamp(host, document, text);
    CALL(QDEFontEmbedNow, host.font.get(), QDDocGetQabDoc(document.handle));
    document.torn = wasTorn;
}

/// Puts one picture on every page. The document has to store it once.
void stampPicture(Host& host) {
    Document& document = host.anyDocument();
    const Bytes samples(12, uint8_t(host.pick(200)));
    const Element space(QDEColorSpaceCreateFromName(QUAtomFromString("DeviceGray")));
    const QDEImageAttrs attrs{.flags = QDEImageExternal, .width = 4, .height = 3, .bitsPerComponent = 8};
    const QUFixedMatrix place = placed(host.pick(80), host.pick(80), 15);
    Element image(CALL(QDEImageCreate, &attrs, int(sizeof attrs), &place, 0u, space.get(), nullptr, nullptr, nullptr,
                       samples.data(), int(samples.size())));
    const auto picturesStored = [&] {
        return std::ranges::count_if(objectsOf(document.handle),
                                     [](QabObj object) { return isName(get(object, atom::Subtype), atom::Image); });
    };
    // An earlier picture may have got no further than into the elements of a page, and those on the screen may have
    // lost theirs to a save that merges equal ones.
    const bool othersWait = std::ranges::any_of(document.pages, &Page::unwritten) ||
                            (host.onScreen && &host.onScreen->document == &document);
    const auto before = picturesStored();
    stamp(host, document, image);
    if (const auto stored = picturesStored() - before; stored > 1 && !othersWait)
        report(formatted("%s stores one picture %td times", shown(document.handle).c_str(), stored));
    host.copied = std::move(image);
    host.copiedOn = {{document.handle, document.pages[0].family}};
    host.copiedIsOwn = true;
    host.copiedKeepsUnused = false;
    host.copiedSamples = samples;
}

void showPage(Host& host) {
    host.onScreen.reset();
    host.onScreen = std::make_unique<Edit>(host);
}

void turnPage(Host& host) {
    const Work work(host);
    host.change(work.page());
    if (host.pick(2)) return CALL(QDPageSetRotate, work.handle.get(), int16_t(90 * host.pick(4)));
    const QUFixedRect box{units(5), units(host.pick(100)), units(95), units(host.pick(100))};
    CALL(QDPageSetCropBox, work.handle.get(), &box);
}

void exchangeContents(Host& host) {
    const Work work(host);
    if (host.pick(2)) {
        CALL(QDPageRemoveQabContents, work.handle.get());
    } else {
        const std::string text = formatted("0 0 1 rg %d 50 30 30 re f", host.pick(70));
        CALL(QDPageAddQabContents, work.handle.get(), makeStream(QDDocGetQabDoc(work.document.handle), asBytes(text)));
    }
    work.page().changed = true;
    work.page().unwritten = false;
}

/// A place in a dictionary or an array.
struct Member {
    QabObj holder;
    QUAtom key;
    int index;
    QabObj value;
};

/// Without what leads back to the page or on to others. A page breaks off at an XObject without its Subtype, and an
/// optimizing save drops that. Data with a wrong Length may still be read to their end, but not written.
std::vector<Member> membersOf(QabObj object) {
    const std::set<QUAtom> left = {atom::Parent, atom::Annots, atom::Subtype,
                                   atom::Length, "Place"_atom, "StructParents"_atom};
    std::vector<Member> members;
    for (const auto& [key, value] : pairsOf(object))
        if (!left.contains(key)) members.push_back({object, key, 0, value});
    for (const QabObj element : elementsOf(object)) members.push_back({object, 0, int(members.size()), element});
    return members;
}

/// Something that a page is drawn with.
Member anyMember(Host& host, QabObj page) {
    constexpr int deepest = 9;
    Member member{page};
    for (int depth = 0; depth < deepest; ++depth) {
        const std::vector<Member> members = membersOf(depth ? member.value : page);
        if (members.empty() || (depth && host.pick(4) == 0)) break;
        member = members[size_t(host.pick(members.size()))];
    }
    return member;
}

void exchange(const Member& member, QabObj value) {
    if (member.key && isNull(value))
        CALL(QabDictRemove, member.holder, member.key);
    else if (member.key)
        CALL(QabDictPut, member.holder, member.key, value);
    else if (isNull(value))
        CALL(QabArrayRemoveNth, member.holder, member.index);
    else
        CALL(QabArrayPut, member.holder, member.index, value);
}

/// Changes an entry, an object or the data of a stream behind the library's back, and announces the page.
void changeObject(Host& host) {
    const Work work(host);
    const QabDoc objects = QDDocGetQabDoc(work.document.handle);
    const Member member = anyMember(host, work.object());
    host.changeAll(work.document);
    host.forgetObjects(work.document.handle);
    work.page().unwritten = false;
    work.document.keepsUnused = true;
    host.copiedKeepsUnused |= host.copiedOn.contains(work.document.handle);
    if (isNumber(member.value)) {
        exchange(member, makeInt(host.pick(100)));
    } else if (isStream(member.value) && host.pick(2)) {
        const std::string text =
            formatted("1 0 1 rg %d 10 30 30 re f BT/F 9 Tf 9 50 Td(%s)Tj ET", host.pick(70), host.newMark().c_str());
        MemoryStream data(asBytes(text));
        findMarks(member.value, work.document.dropped);
        CALL(QabStreamReplaceData, member.value, &data, 0, nullObj, nullObj, QUBool(false), -1);
    } else if (QabObjIsIndirect(member.value) && host.pick(3) == 0) {
        CALL(QabObjDestroy, member.value);
    } else {
        exchange(member, host.pick(2) ? QabObjCopy(member.value, objects, /*deep=*/false) : nullObj);
    }
    CALL(QDPageNotifyContentsDidChange, work.handle.get());
    // Another page may have the object too. Its elements stay as they are while an editor holds them.
    if (host.onScreen && &host.onScreen->document == &work.document)
        CALL(QDPageNotifyContentsDidChange, host.onScreen->handle.get());
}

/* Annotations and lists */

QabObj addAnnotation(Host& host, const Work& work, const char* subtype) {
    const QUFixed x = units(host.pick(80));
    const QUFixedRect rect{x, x + units(20), x + units(20), x};
    host.change(work.page());
    const QabObj annotation =
        CALL(QDPageAddNewAnnot, work.handle.get(), int(QDAfterLastAnnot), QUAtomFromString(subtype), &rect);
    host.undos.push_back({.doc = work.document.handle, .page = work.object(), .annotation = annotation});
    return annotation;
}

void addNote(Host& host) {
    const QabObj note = addAnnotation(host, Work(host), "Text");
    const std::string mark = host.newMark();
    CALL(QDTextAnnotSetContents, note, mark.c_str(), int(mark.size()));
}

/// Links a page to another one, directly or by a name. Both get a number by which the right page is known.
void addLink(Host& host) {
    const Work work(host);
    const QDDoc doc = work.document.handle;
    const QabDoc objects = QDDocGetQabDoc(doc);
    const Work target(work.document, host.pick(work.document.pages.size()));
    const QUFixedRect all{};
    QabObj dest = CALL(QDViewDestCreate, doc, target.handle.get(), QUAtomFromString("Fit"), &all, 0);
    if (host.pick(2)) {
        // Other documents have the same names, and may have brought theirs.
        const QDNameTree names = QDDocCreateNameTree(doc, atom::Dests);
        std::string name;
        do name = formatted("Place%d", ++work.document.names);
        while (QDNameTreeGet(names, name.data(), int(name.size()), nullptr));
        CALL(QDNameTreePut, names, makeString(objects, name), dest);
        dest = makeString(objects, name);
    }
    const QabObj link = addAnnotation(host, work, "Link"), page = target.object();
    if (!has(page, "Place"_atom)) CALL(QabDictPutKeyString, page, "Place", makeInt(host.newNumber()));
    CALL(QabDictPutKeyString, link, "Dest", dest);
    CALL(QabDictPutKeyString, link, "Place", get(page, "Place"_atom));
}

/// Takes an annotation off its page, and a field out of the document.
void removeAnnotation(Host& host, const Work& work, QabObj annotation) {
    const int index = QDPageGetAnnotIndex(work.handle.get(), annotation);
    if (index < 0) return;
    const bool isField = isName(get(annotation, atom::Subtype), atom::Widget);
    host.change(work.page());
    CALL(QDPageRemoveAnnot, work.handle.get(), index);
    if (!isField) return;
    host.changeAll(work.document);
    // Fields that got one name when documents came together have their value in a parent, which stays.
    work.document.keepsUnused |= has(annotation, atom::Parent);
    CALL(QabObjDestroy, annotation);
}

void removeAnyAnnotation(Host& host) {
    const Work work(host);
    const int index = host.pick(size_t(QDPageGetNumAnnots(work.handle.get())));
    removeAnnotation(host, work, QDPageGetAnnot(work.handle.get(), index));
}

/// Takes back what the host has changed or added, and rather what is new.
void undo(Host& host) {
    if (host.undos.empty()) return;
    const Undo undo = *std::next(host.undos.rbegin(), host.pickLow(host.undos.size()));
    const int number = QDPageNumFromQabObj(undo.page);
    if (number < 0) return;
    const Work work(host.of(undo.doc), number);
    Page& page = work.page();
    if (!isNull(undo.annotation)) return removeAnnotation(host, work, undo.annotation);
    if (isNull(undo.contents)) return deletePages(host, work.document, number, number);
    page.changed = true;
    page.family = undo.was.family;
    CALL(QabDictPutKeyString, undo.page, "Resources", undo.resources);
    CALL(QDPageAddQabContents, work.handle.get(), undo.contents);
    page.unwritten = false;
    if (page.version != undo.was.version) return;
    page.view = undo.was.view;
    page.changed = false;
}

/// Gives a field another name or value. The first one that is asked for is made.
void editField(Host& host) {
    const Work work(host);
    const QabDoc objects = QDDocGetQabDoc(work.document.handle);
    std::vector<QabObj> fields = elementsOf(get(work.object(), atom::Annots));
    std::erase_if(fields, [](QabObj note) { return !isName(get(note, atom::Subtype), atom::Widget); });
    if (fields.empty()) {
        fields = {addAnnotation(host, work, "Widget")};
        CALL(QabDictPutKeyString, fields[0], "FT", makeName(atom::Tx));
        CALL(QabDictPutKeyString, fields[0], "T", makeString(objects, host.newMark()));
        const QabObj root = QabDocGetRoot(objects);
        if (!has(root, atom::AcroForm))
            CALL(QabDictPutKeyString, root, "AcroForm", parseObject(objects, "<</Fields[]>>"));
        append(get(get(root, atom::AcroForm), atom::Fields), fields[0]);
    }
    const QabObj field = fields[size_t(host.pick(fields.size()))];
    if (host.pick(2)) {
        // Other documents have the same names.
        const std::string name = formatted("Field%d", host.pick(3));
        return CALL(QabDictPutKeyString, field, "T", makeString(objects, name));
    }
    // It may be on several pages.
    host.changeAll(work.document);
    const std::string mark = host.newMark();
    const QabObj look = makeStream(objects, asBytes("BT/F 5 Tf 2 4 Td(" + mark + ")Tj ET"),
                                   parseObject(objects,
                                               "<</Subtype/Form/BBox[0 0 20 20]/Resources<</Font<</F<</Type"
                                               "/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>>>"));
    CALL(QabDictPutKeyString, field, "V", makeString(objects, mark));
    CALL(QabDictPutKeyString, field, "AP", makeDict(objects, {{atom::N, look}}));
}

/// Makes the notes part of the page, which looks as before.
void flattenNotes(Host& host) {
    const Work work(host);
    work.page().version = host.newNumber();
    // Words beyond the crop box are found in notes, but not in the page.
    QUFixedRect crop, rect, inside;
    QDPageGetCropBox(work.handle.get(), &crop);
    for (const QabObj note : elementsOf(get(work.object(), atom::Annots))) {
        QDAnnotGetRect(note, &rect);
        work.page().changed |= !QUFixedRectIntersect(inside, rect, crop) || memcmp(&inside, &rect, sizeof rect) != 0;
    }
    CALL(QDPageAnnotationFlattenAll, work.handle.get(), nullptr, 0, true, uint16_t(QDFlattenRemoveListed));
    work.page().changed |= work.page().unwritten;
}

/// Removes the hidden layers, which changes no picture.
void flattenLayers(Host& host) {
    Document& document = host.anyDocument();
    for (Page& page : document.pages) {
        page.version = host.newNumber();
        page.changed |= page.unwritten;
    }
    CALL(QDDocFlattenOC, document.handle, QDDocGetOCContext(document.handle));
}

/// Shows or hides a layer, now and when the file is opened again.
void switchLayer(Host& host) {
    Document& document = host.anyDocument();
    const Owned<QDOCG*, QUfree> layers(QDDocGetOCGs(document.handle));
    const int count = QDDocGetNumOCGs(document.handle);
    // Some real files have viewers switch their layers when they open them.
    const QabObj properties = get(QabDocGetRoot(QDDocGetQabDoc(document.handle)), "OCProperties"_atom);
    if (count == 0 || lengthOf(get(get(properties, atom::D), "AS"_atom)) > 0) return;
    const QDOCG layer = layers.get()[host.pick(size_t(count))];
    const QUBool isShown = host.pick(2);
    host.changeAll(document);
    CALL(QDOCGSetInitialState, layer, QDDocGetOCConfig(document.handle), isShown);
    CALL(QDOCGSetCurrentState, layer, QDDocGetOCContext(document.handle), isShown);
}

/// Changes the text that stands for a tagged part of a page.
void editStructure(Host& host) {
    Document& document = host.anyDocument();
    QDSTreeRoot root;
    QDSElement element;
    if (!QDDocGetStructTreeRoot(document.handle, &root)) return;
    QDSTreeRootGetKid(root, host.pick(size_t(QDSTreeRootGetNumKids(root))), &element);
    // The text of an element without a page stands for nothing, and stays.
    if (QDPageNumFromQabObj(get(element, atom::Pg)) < 0) return;
    const std::string mark = host.newMark();
    host.changeAll(document);
    CALL(QDSElementSetActualText, element, mark.c_str(), int(mark.size()));
}

/// Gives the document another title, or another source in its metadata, or none.
void describe(Host& host) {
    Document& document = host.anyDocument();
    const QabDoc objects = QDDocGetQabDoc(document.handle);
    const std::string mark = host.newMark();
    // Until a save, a packet that the library has made is not in the catalog.
    const int kind = host.pick(has(QabDocGetRoot(objects), atom::Metadata) ? 4 : 3);
    if (kind < 2) {
        char old[100] = "";
        QDDocGetInfo(document.handle, "Title", old, sizeof old - 1);
        if (kind == 0)
            CALL(QDDocSetInfo, document.handle, "Title", mark.c_str(), int(mark.size()));
        else
            CALL(QabDictPutKeyString, QabDocGetInfoDict(objects), "Title", makeString(objects, mark));
        return findMarks(old, document.gone);
    }
    const TextPtr space = makeText(u"http://purl.org/dc/elements/1.1/"), prefix = makeText(u"dc"),
                  name = makeText(u"source"), value = makeText(u"");
    const TextPtr old(QDDocGetXAPMetadataProperty(document.handle, space.get(), name.get()));
    setUtf8(value.get(), mark);
    if (kind == 2)
        CALL(QDDocSetXAPMetadataProperty, document.handle, space.get(), prefix.get(), name.get(), value.get());
    else
        CALL(QabDictRemoveKeyString, QabDocGetRoot(objects), "Metadata");
    findMarks(utf8Of(old.get()), document.gone);
}

/// A value of any kind and size, as files may hold it.
std::string anyValue(Host& host, int level = 0) {
    std::string text;
    switch (host.pick(level < 3 ? 9 : 6)) {
        case 0: return formatted("%d", int(uint32_t(host.pick(INT32_MAX)) << host.pick(32)));
        case 1: return formatted("%.9f", std::ldexp(host.pick(1 << 24) - (1 << 23), host.pick(200) - 100));
        case 2: return '<' + std::string(2 * size_t(host.pick(host.pick(9) ? 40 : 100'000)), '7') + '>';
        case 3: return formatted("/Name#%02X", 1 + host.pick(255));
        case 4: return host.pick(2) ? "true" : "null";
        case 5: return formatted("%d 0 R", 900'000 + host.pick(9));                   // There is no such object.
        case 6: return std::string(size_t(host.pick(400)), '[') + anyValue(host, 3);  // Its end closes them all.
        case 7:
            for (int i = host.pick(9); i > 0; --i) text += anyValue(host, level + 1) + ' ';
            return '[' + text + ']';
        default:
            // Some of the keys are repeated, and then the last one counts.
            for (int i = host.pick(host.pick(9) ? 9 : 90); i > 0; --i)
                text += formatted("/K%d ", host.pick(50)) + anyValue(host, level + 1);
            return "<<" + text + ">>";
    }
}

/// Gives a page or its document an entry that only the host knows.
void keepValue(Host& host) {
    const Work work(host);
    const QabDoc objects = QDDocGetQabDoc(work.document.handle);
    // No deeper than can stand in a dictionary.
    const QabObj value = QabObjCopyDirect(objects, at(parseObject(objects, '[' + anyValue(host) + ']'), 0));
    CALL(QabDictPutKeyString, host.pick(3) ? work.object() : QabDocGetRoot(objects), "Host", value);
}

void editOutline(Host& host) {
    Document& document = host.anyDocument();
    const QDBookmark root = QDDocGetBookmarkRoot(document.handle), first = QDBookmarkGetFirstChild(root);
    if (host.pick(2) || !QDBookmarkIsValid(first)) {
        CALL(QDBookmarkAddNewChild, root, host.newMark().c_str());
        return;
    }
    Marks marks;
    findMarks(first, marks);
    CALL(QDBookmarkDestroy, first);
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
        Owned<StdSecurityData*, QUfree> data(static_cast<StdSecurityData*>(CALL(QDDocNewSecurityData, doc)));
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
                                  {QDSaveFull | QDSaveOptimize, 0},
                                  {QDSaveFull | QDSaveOptimize | QDSaveLinearized, 0},
                                  {QDSaveIncrementalToPath, 0}};

void save(Host& host, const Document& document, const std::string& file, SaveKind kind, uint16_t moreFlags) {
    const PathPtr path(QUPathFromPlatformPath(file.c_str()));
    QDDocSaveParams params{.size = sizeof params, .flags = uint16_t(kind.flags | moreFlags), .path = path.get()};
    params.options = kind.options;
    params.fileSys = hostFileSys();
    params.monitor = &monitor;
    params.monitorClient = params.cancelClient = &host;
    params.cancelProc = [](void* client) {
        static_cast<Host*>(client)->interrupt();
        return QUBool(false);
    };
    CALL(QDDocSaveWithParams, document.handle, &params);
}

void save(Host& host, Document& document, SaveKind kind, bool isCopy, bool overwrites) {
    const QDDoc doc = document.handle;
    // A document whose file may get damaged has to be closed, and not from inside another call for it.
    overwrites &= traceDepth == 1 || shortage.what != Scarce::Writes;
    if (overwrites && kind.flags == QDSaveIncrementalToPath) kind.flags = 0;
    const std::string file = overwrites ? document.file : host.newPath();
    host.interruptSoon();
    const bool hasChanges = QDDocGetFlags(doc) & QDDocFlagChanged;
    const int interruptions = host.interruptions;
    const QUErrorCode code = caught([&] { save(host, document, file, kind, isCopy ? QDSaveCopy : 0); });
    // A file that takes no more bytes while it is overwritten cannot be put back. A save amid another is refused
    // before.
    const bool isDamaged = code && code != QUErrCannotWrite && overwrites && shortage.what == Scarce::Writes;
    if (code == QUErrAfterSave || isDamaged) return close(host, doc);
    // Another save on the way may have saved them.
    if (code && hasChanges && host.interruptions == interruptions && !(QDDocGetFlags(doc) & QDDocFlagChanged))
        report("the changes count as saved");
    raiseIf(code);
    host.saved = {doc, file};
    if (isCopy) return;
    document.file = file;
    // What the new file lacks is gone, and all objects have new numbers in a linearized one.
    if (kind.flags & QDSaveFull && !(kind.flags & QDSaveKeepUnreachable)) host.forgetObjects(doc);
    // Equal images have become one.
    if (kind.flags & QDSaveOptimize)
        for (Page& page : document.pages) page.family = document.pages[0].family;
}

void saveAny(Host& host) {
    Document& document = host.anyDocument();
    const bool isCopy = host.pick(2), overwrites = !isCopy && !document.file.empty() && host.pick(2);
    save(host, document, host.pickOf(saveKinds), isCopy, overwrites);
}

/// As an editor saves now and then.
void update(Host& host) {
    Document& document = host.anyDocument();
    save(host, document, {QDSaveIncrementalToPath, 0}, /*isCopy=*/false, /*overwrites=*/!document.file.empty());
}

/// Draws and prints a page; what the invariants see must not depend on it.
void look(Host& host) {
    const Work work(host);
    const Calling now;
    if (host.pick(2))
        viewOf(work.document.handle, work.number);
    else
        postScriptOf(work.document.handle, work.number, uint32_t(1 + host.pick(3)));
}

/* What must hold */

/// What letters and notes without resources of their own draw with, on a page of the host's own documents.
std::string lentBy(QabObj page) {
    const QabObj resources = get(page, atom::Resources);
    return textOf(get(get(resources, atom::XObject), "J"_atom)) + textOf(get(get(resources, atom::Font), "F"_atom));
}

/// The letters and notes on a page that draw with its resources.
std::vector<QabObj> borrowersOn(QabObj page) {
    std::vector<QabObj> drawn = {get(get(get(page, atom::Resources), atom::Font), "T"_atom)};
    for (const QabObj note : elementsOf(get(page, atom::Annots))) drawn.push_back(get(get(note, atom::AP), atom::N));
    std::erase_if(drawn, [](QabObj object) { return isNull(object) || has(object, atom::Resources); });
    return drawn;
}

/// Whether something on a page may get the resources of another page that has it too and is written first. That shows
/// once the host has changed what only one of the pages has.
bool mayGetOthersResources(const Document& document, int number) {
    if (!document.keepsUnused) return false;
    const QabObj page = QDDocGetPageObjByNum(document.handle, number);
    const std::vector<QabObj> borrowers = borrowersOn(page);
    if (borrowers.empty() || !realFiles.empty()) return !borrowers.empty();
    const std::string lent = lentBy(page);
    for (int i = 0; i < QDDocGetNumPages(document.handle); ++i) {
        const QabObj other = QDDocGetPageObjByNum(document.handle, i);
        const auto isBorrower = [&](QabObj object) {
            return std::ranges::count(borrowers, object.bits, &QabObj::bits) > 0;
        };
        if (lentBy(other) != lent && std::ranges::any_of(borrowersOn(other), isBorrower)) return true;
    }
    return false;
}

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
            page.changed = mayGetOthersResources(document, int(i));
        }
    }
}

/// What the host has made stays as it is, whatever becomes of it in documents.
void hostsPictureIsUnchanged(Host& host) {
    if (host.copiedSamples.empty()) return;
    Bytes samples(size_t(QDEImageGetDataLen(host.copied.get())));
    QDEImageGetData(host.copied.get(), 0, samples.data());
    if (samples != host.copiedSamples) report("the host's picture is another");
}

/// A link leads to the page that it was made for, or nowhere when that has not come along.
void linksLeadToTheirPages(Host& host) {
    for (const Document& document : host.documents) {
        for (int i = 0; i < int(document.pages.size()); ++i) {
            for (const QabObj note : elementsOf(get(QDDocGetPageObjByNum(document.handle, i), atom::Annots))) {
                if (!has(note, "Place"_atom)) continue;
                const int target = targetOf(document.handle, note);
                if (target < 0 && (document.scattered || document.torn)) continue;
                const QabObj page = target < 0 ? nullObj : QDDocGetPageObjByNum(document.handle, target);
                if (getInt(page, "Place"_atom) != getInt(note, "Place"_atom))
                    report(
                        formatted("a link on %s.page%d leads to page %d", shown(document.handle).c_str(), i, target));
            }
        }
    }
}

/// A saved file, opened afresh, shows and reads as the document in memory does, and holds nothing that was removed.
void savedFileIsTheSame(Host& host) {
    auto [doc, file] = host.saved;
    const bool isOurs = !doc;
    const Document& document = isOurs ? host.anyDocument() : host.of(doc);
    if (document.torn || document.pages.empty()) return;
    const std::string name = shown(document.handle);
    const SaveKind kind = host.pickOf(saveKinds);
    QDDoc opened = nullptr;
    const QUErrorCode code = caught([&] {
        if (isOurs) save(host, document, file = host.newPath(), kind, QDSaveCopy);
        const PathPtr path(QUPathFromPlatformPath(file.c_str()));
        opened = QDDocOpenEx2(path.get(), nullptr, nullptr, nullptr, 0, false);
    });
    // Attachments with a password of their own cannot get another key.
    if (code == QUErrNeedsPassword && !realFiles.empty()) return;
    if (code) report(formatted("%s cannot be saved and opened again: %08X", name.c_str(), code));
    if (QDDocGetNumPages(opened) != int(document.pages.size())) report("the saved " + name + " has other pages");
    for (size_t i = 0; i < document.pages.size(); ++i) {
        const std::string what = difference(document.pages[i].view, viewOf(opened, int(i)));
        if (!what.empty()) report(formatted("the saved %s.page%zu %s", name.c_str(), i, what.c_str()));
    }
    if (const std::string expected = listsOf(document.handle), found = listsOf(opened); expected != found)
        report("the saved " + name + " lists otherwise:\n" + found + "\nin place of\n" + expected);
    // A save in the midst of work keeps what may be needed again.
    const bool tidies = kind.flags & QDSaveFull && !(kind.flags & QDSaveKeepUnreachable);
    if (isOurs && tidies && realFiles.empty()) {
        const MarksOfFile marks(opened);
        for (const std::string& mark : marks.stored)
            if (document.gone.contains(mark) ||
                (!marks.used.contains(mark) && (!document.keepsUnused || document.dropped.contains(mark))))
                report("the saved " + name + " still has " + mark);
    }
    QDDocClose(opened);
}

/// However long the host goes on, the library has a few descriptors and temporary files for each document.
void fewFilesAreOpen(Host& host) {
    constexpr size_t mostOfLibrary = 16, mostOfDocument = 6;
    using std::filesystem::directory_iterator;
    // They are named by their process.
    const auto isTemporary = [process = std::to_string(getpid())](const auto& entry) {
        return entry.path().filename().native().find(process) != std::string::npos;
    };
    const auto open = size_t(std::distance(directory_iterator("/proc/self/fd"), {})),
               temporary = size_t(
                   std::ranges::count_if(directory_iterator(std::filesystem::temp_directory_path()), isTemporary));
    if (open + temporary > mostOfLibrary + mostOfDocument * host.documents.size())
        report(formatted("there are %zu descriptors and %zu temporary files", open, temporary));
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
    {"close", closeAny},
    {"insert pages", insertPages, true},
    {"replace a page", replacePage, true},
    {"move a page", movePage, true},
    {"exchange pages", exchangePages, true},
    {"delete pages", deleteAny},
    {"edit an element", editElement, true},
    {"edit in place", editInPlace, true},
    {"copy an element", copyElement, true},
    {"paste an element", pasteElement, true},
    {"stamp a text", stampText},
    {"stamp a picture", stampPicture},
    {"write a page back", [](Host& host) { Edit(host).write(); }, true},
    {"remember a page", [](Host& host) { remember(host, Work(host)); }},
    {"undo", undo},
    {"exchange contents", exchangeContents, true},
    {"change an object", changeObject, true},
    {"turn a page", turnPage, true},
    {"add a note", addNote, true},
    {"add a link", addLink, true},
    {"edit a field", editField, true},
    {"remove an annotation", removeAnyAnnotation, true},
    {"flatten notes", flattenNotes, true},
    {"flatten layers", flattenLayers},
    {"switch a layer", switchLayer, true},
    {"edit the structure", editStructure, true},
    {"describe", describe, true},
    {"edit the outline", editOutline, true},
    {"keep a value", keepValue, true},
    {"look", look, true},
    {"show a page", showPage},
    {"encrypt", encrypt},
    {"save", saveAny, true},
    {"update", update, true},
};

constexpr void (*invariants[])(Host&) = {othersAreUnchanged, hostsPictureIsUnchanged, linksLeadToTheirPages,
                                         savedFileIsTheSame, fewFilesAreOpen};

constexpr size_t mostDocuments = 4;

void run(Host& host, const Step& step) {
    trace(step.name);
    ++traceDepth;
    const QUErrorCode code = caught([&] { step.run(host); });
    host.untilInterruption = -1;
    --traceDepth;
    if (code) trace(formatted("raised %08X", code));
}

/// Now and then the step runs out of something.
Shortage anyShortage(Host& host) {
    struct Kind {
        Scarce what;
        size_t most;
    };
    if (host.pick(6)) return {};
    const Kind kind = host.pickOf<Kind>(
        {{Scarce::Memory, 2000}, {Scarce::Descriptors, 4}, {Scarce::Reads, 30}, {Scarce::Writes, 30}});
    const Shortage chosen{kind.what, host.pick(kind.most), host.pick(2) ? 1 : INT32_MAX};
    return withShortages ? chosen : Shortage{};
}

}  // namespace

void Host::interrupt() {
    if (untilInterruption < 0 || untilInterruption-- > 0) return;
    const Step& step = pickOf(steps);
    if (!step.inCallback) return;
    if (beforeInterruption) beforeInterruption();
    ++interruptions;
    run(*this, step);
}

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
        if (host.documents.size() >= mostDocuments && (step.run == open || step.run == create))
            step = {"close", closeAny};
        shortage = anyShortage(host);
        if (shortage.what != Scarce::Nothing)
            trace(
                formatted("runs out of %d after %d, %d times", int(shortage.what), shortage.enough, shortage.failures));
        latestStep = step.name;
        run(host, step);
        shortage = {};
        for (const auto invariant : invariants)
            if (!host.documents.empty()) invariant(host);
    }
    while (!host.documents.empty()) closeAny(host);
}

}  // namespace nimbrel::test
