// What the random host knows of its documents, and how its steps choose and open what they work on.
#pragma once

#include <list>

#include "common/testing.h"
#include "host_views.h"

namespace nimbrel::test {

struct Page {
    View view;
    /// Pages of one family may have resources in common, so that an edit in place shows on all of them.
    int family = 0;
    /// Another one whenever anything but the page's contents changes: its annotations or its boxes.
    int version = 0;
    /// Whether the step may have changed the view.
    bool changed = false;
    /// Whether its elements were changed, and not written back. Whatever writes them later brings the change along.
    bool unwritten = false;
};

struct Document {
    QDDoc handle;
    std::string file;
    std::vector<Page> pages;
    /// Marks that were taken out of the lists that belong to the document.
    Marks gone;
    /// Marks that were taken out of objects. Something else may still use them.
    Marks dropped;
    /// Whether the host has changed objects itself, and may have left pictures that nothing draws.
    bool keepsUnused = false;
    /// How many destinations the host has named.
    int names = 0;
    /// Whether pages have left it, or have come without their neighbours, so that links may lead nowhere.
    bool scattered = false;
    /// Whether an insertion or a stamp has failed half-way, so that a saved file may be better or worse.
    bool torn = false;
};

/// What a host keeps to undo a change: a page's old contents and resources, a new annotation, or only a new page.
struct Undo {
    QDDoc doc;
    QabObj page, contents{}, resources{};
    Page was{};
    QabObj annotation{};
};

struct Edit;
using Element = Owned<QDEObject, QDERelease>;

class Host {
public:
    TempFolder folder;
    std::list<Document> documents;
    std::vector<Undo> undos;
    /// The document that the step has saved, and the file.
    std::pair<QDDoc, std::string> saved;
    /// What the host keeps beside its documents: an element, a font, and a page with its elements, as an editor has
    /// them at hand for the screen.
    Element copied, font;
    /// The families that have what the element is drawn with. An element of the host's own brings that to further
    /// documents, where it is one object too.
    std::map<QDDoc, int> copiedOn;
    bool copiedIsOwn = false;
    /// Whether the element may bring pictures that nothing draws, in the resources of a pattern or a form.
    bool copiedKeepsUnused = false;
    /// Of a picture that the host has made, and not changed.
    Bytes copiedSamples;
    std::unique_ptr<Edit> onScreen;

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
    template <class T, size_t Count>
    const T& pickOf(const T (&choices)[Count]) {
        return choices[pick(Count)];
    }
    Document& anyDocument() { return *std::next(documents.begin(), pickLow(documents.size())); }
    Document& of(QDDoc doc) { return *std::ranges::find(documents, doc, &Document::handle); }

    /// A number for a new file, mark, family or version.
    int newNumber() { return ++latestNumber_; }
    std::string newPath() { return folder.file(formatted("%d.pdf", newNumber())); }
    std::string newMark() { return markText(newNumber()); }
    Document& adopt(QDDoc doc, std::string file = "") {
        documentNames[doc] = formatted("doc%d", ++names_);
        return documents.emplace_back(doc, std::move(file));
    }

    /// Something that shows on the page beside its contents is changed.
    void change(Page& page) { page.version = newNumber(), page.changed = true; }
    void changeAll(Document& document) {
        for (Page& page : document.pages) change(page);
    }
    void changeInPlace(Document& document, int family) {
        for (Page& page : document.pages) page.changed |= page.family == family;
        std::erase_if(undos,
                      [&](const Undo& undo) { return undo.doc == document.handle && undo.was.family == family; });
    }
    void unite(Document& document, int family, int other) {
        for (Page& page : document.pages)
            if (page.family == other) page.family = family;
        for (Undo& undo : undos)
            if (undo.doc == document.handle && undo.was.family == other) undo.was.family = family;
        for (auto& [doc, itsFamily] : copiedOn)
            if (doc == document.handle && itsFamily == other) itsFamily = family;
    }
    void forgetObjects(QDDoc doc) {
        std::erase_if(undos, [&](const Undo& undo) { return undo.doc == doc; });
    }

    /// Has one of the library's questions and reports during the next call make a step of its own.
    void interruptSoon() { untilInterruption = pick(3) ? -1 : pick(12); }
    void interrupt();
    int untilInterruption = -1, interruptions = 0;
    /// Follows what the call has done so far.
    std::function<void()> beforeInterruption;

private:
    ByteView arguments_;
    uint64_t seed_ = 0;
    int latestNumber_ = 1000, names_ = 0;
};

/// A page that a step works on.
struct Work {
    explicit Work(Host& host) : Work(host, host.anyDocument()) {}
    Work(Host& host, Document& document) : Work(document, host.pickLow(document.pages.size())) {}
    Work(Document& document, int number)
        : document(document), number(number), handle(CALL(QDDocAcquirePage, document.handle, number)) {}

    Page& page() const { return document.pages.at(size_t(number)); }
    QabObj object() const { return QDPageGetQabObj(handle.get()); }

    Document& document;
    int number;
    PagePtr handle;
};

/// The same with its elements.
struct Edit : Work {
    template <class... Where>
    explicit Edit(Where&... where) : Work(where...), content(CALL(QDPageAcquireQDEContent, handle.get())) {}
    ~Edit() {
        caught([&] { QDPageReleaseQDEContent(handle.get()); });
    }
    void write() const {
        require(CALL(QDPageSetQDEContent, handle.get()), error::Internal);
        page().changed |= std::exchange(page().unwritten, false);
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
        fail(error::BadParameter);
    }

    QDEContent content;
};

}  // namespace nimbrel::test
