// Threads that carry elements between documents, as servers do for weeks: they take them out of templates, close those,
// put them into new documents at once or many jobs later, and run out of memory now and then. Whatever an element shows
// must be what it shows when nothing else is done, and nothing may grow.
#include <malloc.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <random>
#include <thread>

#include "host_documents.h"
#include "host_views.h"

namespace {

/// How many allocations of the thread succeed before one fails, and how many fail then.
thread_local int enough = 0, failures = 0;

// With enough at 2 and failures at 1, two allocations succeed, the third fails, and all later ones
// succeed again. While failures is 0 nothing is counted, so threads without a planned shortage are
// unaffected.
bool runsOut() { return failures > 0 && enough-- <= 0 && failures-- > 0; }

}  // namespace

// These replace the global operators for the whole program. A planned shortage thus looks like a
// real one: an exception here, a null pointer from the nothrow form. Blocks come from malloc, so
// the operators below must give them back with free.
[[gnu::noinline]] void* operator new(size_t size) {
    void* block = runsOut() ? nullptr : malloc(size);
    return block ? block : throw std::bad_alloc();
}
[[gnu::noinline]] void* operator new(size_t size, const std::nothrow_t&) noexcept {
    return runsOut() ? nullptr : malloc(size);
}
[[gnu::noinline]] void operator delete(void* block) noexcept { free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { free(block); }
[[gnu::noinline]] void operator delete(void* block, const std::nothrow_t&) noexcept { free(block); }

namespace nimbrel::test {
namespace {

using Element = Owned<QDEObject, QDERelease>;

// For pointers that the caller only borrows: the added reference is the one that the returned
// handle releases later.
Element acquired(QDEObject element) {
    QDEAcquire(element);
    return Element(element);
}

constexpr QUFixed units(int value) { return value * QUFixedOne; }

/// A square that is painted in the state of another element.
Element squareLike(QDEElement element) {
    QDEGraphicState state;
    Element square(QDEPathCreate());
    QDEPathAddSegment(square.get(), QDERect, units(10), units(10), units(60), units(60), 0, 0);
    QDEPathSetPaintOp(square.get(), QDEPathFill | QDEPathStroke);
    // An element without a graphics state leaves the square in its default one, and the local
    // state is then never read.
    if (QDEElementHasGState(element, &state, sizeof state)) QDEElementSetGState(square.get(), &state, sizeof state);
    return square;
}

constexpr QUFixedMatrix square = {units(60), 0, 0, units(60), units(10), units(10)};

/// A picture of the host's own in the colours of another, with a soft mask.
Element pictureLike(QDEElement image) {
    const QDEImageAttrs attrs{.flags = QDEImageExternal, .width = 2, .height = 2, .bitsPerComponent = 8};
    // Four pixels of one byte per component: 4 bytes for gray, 12 for three components and all 16
    // for four. The same samples therefore suffice for colour spaces of up to four components.
    const Bytes samples = {0, 1, 20, 80, 120, 150, 200, 255, 255, 200, 150, 120, 80, 20, 1, 0};
    const auto make = [&](QDEColorSpace space) {
        return Element(QDEImageCreate(&attrs, sizeof attrs, &square, 0, space, nullptr, nullptr, nullptr,
                                      samples.data(), int(samples.size())));
    };
    const Element gray(QDEColorSpaceCreateFromName(QUAtomFromString("DeviceGray")));
    const QDEColorSpace space = QDEImageGetColorSpace(image);
    Element picture = make(space ? space : gray.get());
    // The handle of the mask is released at the end of this statement; from then on only the
    // picture can keep it.
    QDEImageSetSMask(picture.get(), make(gray.get()).get());
    return picture;
}

/// A new element for the object of a picture or a form; none for any other.
Element elementOf(QDEType type, QabObj object) {
    if (type == QDETypeForm) return Element(QDEFormCreateFromQabObj(&object, nullptr, &square));
    // Every type but a form ends up here. Worker::name records only forms and pictures, so no
    // others arrive.
    const Element gray(QDEColorSpaceCreateFromName(QUAtomFromString("DeviceGray")));
    const QDEColorValue black{};
    return Element(QDEImageCreateFromQabObj(&object, &square, gray.get(), &black));
}

/// What a host can take of an element.
constexpr Element (*ways[])(QDEElement) = {
    acquired,
    [](QDEElement element) { return Element(QDEElementCopy(element, QDECopyState)); },
    squareLike,
    [](QDEElement element) { return QDEObjectGetType(element) == QDETypeImage ? pictureLike(element) : Element(); },
    [](QDEElement element) {
        const QDEType type = QDEObjectGetType(element);
        // Other types give an empty handle, which itemsOf skips.
        return Element(type == QDETypeImage  ? QDEImageCreateClone(element)
                       : type == QDETypeForm ? QDEFormCreateClone(element)
                                             : nullptr);
    },
    [](QDEElement element) {
        if (QDEObjectGetType(element) != QDETypeForm) return Element();
        const Element content(QDEFormGetContent(element));
        const int count = QDEContentGetNumElems(content.get());
        // The last element gets its reference before the handle of the content is released on
        // return, so it can outlive that content.
        return count > 0 ? acquired(QDEContentGetElem(content.get(), count - 1)) : Element();
    },
    [](QDEElement element) {
        // Rebuilds a container with the same tag and property list around a single square, which
        // has the graphics state of the original, if there is one.
        if (QDEObjectGetType(element) != QDETypeContainer) return Element();
        QabObj list{};
        QUBool isInline = false;
        const bool hasList = QDEContainerGetDict(element, &list, &isInline);
        Element container(QDEContainerCreate(QDEContainerGetMCTag(element), hasList ? &list : nullptr, isInline));
        const Element content(QDEContentCreate());
        QDEContentAddElem(content.get(), 0, squareLike(element).get());
        QDEContainerSetContent(container.get(), content.get());
        return container;
    },
};

/// One way to take an element from the first page of a source, and what it shows.
struct Item {
    // Source is a position in the list of files, index one in the content of the first page, and
    // way one in the table above.
    size_t source;
    int index;
    size_t way;
    View shows;

    std::string name() const { return formatted("element %d of source %zu, taken in way %zu", index, source, way); }
};

// Members are destroyed from last to first, so the page goes before its document and the path goes
// last. The content is a bare pointer that must not be used once the page is gone.
struct Source {
    explicit Source(const std::string& file) : path(QUPathFromPlatformPath(file.c_str())) {
        doc.reset(QDDocOpenEx2(path.get(), nullptr, nullptr, nullptr, /*repair=*/false, /*shared=*/false));
        page.reset(QDDocAcquirePage(doc.get(), 0));
        content = QDPageAcquireQDEContent(page.get());
    }

    Element take(const Item& item) const { return ways[item.way](QDEContentGetElem(content, item.index)); }

    const PathPtr path;
    DocPtr doc;
    PagePtr page;
    QDEContent content;
};

/// Puts an element on the page of a new document.
View lookOf(const Element& element) {
    // The block gives the page back before the document is viewed. An element that has outlived
    // its source is thus judged by what a new document makes of it.
    const DocPtr doc(QDDocCreate());
    const QUFixedRect box{0, units(100), units(100), 0};
    {
        const PagePtr page(QDDocCreatePage(doc.get(), QDBeforeFirstPage, &box));
        QDEContentAddElem(QDPageAcquireQDEContent(page.get()), 0, element.get());
        require(QDPageSetQDEContent(page.get()), error::Internal);
        QDPageReleaseQDEContent(page.get());
    }
    const View look = viewOf(doc.get(), 0);
    // The search starts behind the first pictureBytes characters, so bytes of the picture cannot
    // pass for the mark. An error noted after them is raised as a lack of memory, and a job that
    // was meant to run short counts as refused rather than different.
    require(look.find("(error", pictureBytes) == look.npos, error::OutOfMemory);
    return look;
}

/// All that can be taken, each looked at in a process that does nothing else.
std::vector<Item> itemsOf(const std::vector<std::string>& files) {
    std::vector<Item> items;
    for (size_t source = 0; source < files.size(); ++source) {
        const int count = QDEContentGetNumElems(Source(files[source]).content);
        for (int index = 0; index < count; ++index)
            for (size_t way = 0; way < std::size(ways); ++way) {
                Item item{source, index, way};
                // The source is opened anew for each item and closes at the end of this statement,
                // so even the reference look is taken after the document has gone. This runs
                // before any worker starts, and with no shortage planned.
                const Element element = Source(files[source]).take(item);
                if (!element) continue;
                item.shows = lookOf(element);
                items.push_back(std::move(item));
            }
    }
    return items;
}

struct Held {
    Element element;
    // Points into the list that soak fills before the threads start and leaves unchanged while
    // they run.
    const Item* item;
};

/// An object that a host can name, though nothing else has it any more.
struct Named {
    // The object is a bare handle without a reference; type decides how elementOf turns it into an
    // element again.
    QDEType type;
    QabObj object;
    View shows;
};

// Shared by all workers, hence atomic; soak reads them between rounds.
std::atomic<int> differences = 0, refusals = 0;

void expectSame(const Item& item, const Element& element, const char* when) {
    const View found = lookOf(element);
    if (found == item.shows) return;
    ++differences;
    printf("%s, %s %s\n", item.name().c_str(), difference(item.shows, found).c_str(), when);
}

/// One thread of the host.
class Worker {
public:
    // The files and items are kept by reference and must outlive the worker. Its seed fixes the
    // sequence of its random numbers.
    Worker(const std::vector<std::string>& files, const std::vector<Item>& items, unsigned seed)
        : files_(files), items_(items), random_(seed) {}

    void run(int jobs) {
        for (int i = 0; i < jobs; ++i) {
            // Memory runs short only once the list of named objects is full, and then in about one
            // job of four. The looks that later jobs are compared with are therefore all recorded
            // without a shortage.
            const bool isShort = named_.size() == mostNamed && pick(4) == 0;
            enough = int(pick(3000));
            // Half of the short jobs have a single failure, which tests recovery in the middle of
            // the work; the others have up to 2999 in a row.
            failures = !isShort ? 0 : pick(2) ? 1 : int(pick(3000));
            const QUErrorCode code = caught([&] { carry(); });
            // Ends the shortage before anything is reported, even when the job never used it up.
            failures = 0;
            // An error is expected only in a job that was short. In any other it counts as a
            // difference, which makes the run fail.
            if (code && !isShort) ++differences, printf("a job raises %08X\n", code);
            refusals += code != 0;
        }
    }

private:
    // The count must not be 0.
    size_t pick(size_t count) { return random_() % count; }

    void carry() {
        const Item& first = items_[pick(items_.size())];
        std::vector<Held> taken;
        {
            const Source source(files_[first.source]);
            // Takes one to four neighbours in the list and keeps those of the open source. From 7
            // with pick(4) giving 2, it looks at 7, 8 and 9. The start is chosen apart from the
            // source, so a job can end up with nothing taken.
            for (size_t i = pick(items_.size()), end = i + 1 + pick(4); i < end && i < items_.size(); ++i)
                if (items_[i].source == first.source) taken.push_back({source.take(items_[i]), &items_[i]});
        }
        for (const Held& each : taken)
            if (each.element) expectSame(*each.item, each.element, "once its document has closed");
        for (const Held& each : taken)
            if (each.element && named_.size() < mostNamed) name(each.element.get());
        if (named_.empty()) return;
        // Makes a fresh element from the bare object, perhaps long after its document closed, and
        // compares it with the look recorded when it was named.
        if (const Named& named = named_[pick(named_.size())];
            lookOf(elementOf(named.type, named.object)) != named.shows)
            ++differences, printf("an object that the host names is not what it was\n");
        // Some stay for many jobs.
        for (Held& each : taken) {
            // About one in three stays. It takes a random place, whose former element is checked
            // one last time before the move releases it.
            if (!each.element || pick(3)) continue;
            Held& place = held_[pick(held_.size())];
            if (place.element) expectSame(*place.item, place.element, "after some jobs");
            place = std::move(each);
        }
    }

    void name(QDEElement element) {
        const QDEType type = QDEObjectGetType(element);
        QabObj object{};
        if (type == QDETypeForm) QDEFormGetQabObj(element, &object);
        if (type == QDETypeImage && QDEImageIsQabObj(element)) QDEImageGetQabObj(element, &object);
        // Bits of 0 mean that there is no object, as with paths or pictures that are not made from
        // one. The look is that of a new element from the object, just as carry makes it later.
        if (object.bits) named_.push_back({type, object, lookOf(elementOf(type, object))});
    }

    static constexpr size_t mostNamed = 10;

    const std::vector<std::string>& files_;
    const std::vector<Item>& items_;
    std::mt19937 random_;
    std::vector<Named> named_;
    std::array<Held, 20> held_;
};

int soak(int threads, int jobs) {
    const TempFolder folder;
    std::vector<std::string> files;
    for (const OwnDocument& document : ownDocuments())
        files.push_back(folder.write(formatted("%zu.pdf", files.size()), document.file));
    const std::vector<Item> items = itemsOf(files);
    printf("%zu things to carry\n", items.size());

    std::vector<Worker> workers;
    // The list is complete before a thread refers to its workers, since growing it would move
    // them. They live through all rounds, and so do the elements they hold.
    for (int i = 0; i < threads; ++i) workers.emplace_back(files, items, unsigned(i));
    constexpr int rounds = 10;
    size_t memory = 0;
    for (int round = 1; round <= rounds; ++round) {
        std::vector<std::jthread> running;
        // With the defaults each thread does 20000 / 8 / 10 = 250 jobs a round. The divisions drop
        // remainders, so fewer jobs than threads times rounds means none at all.
        for (Worker& worker : workers) running.emplace_back([&] { worker.run(jobs / threads / rounds); });
        // Destroying the threads joins them, so memory and counters are read while no job runs.
        running.clear();
        const size_t now = mallinfo2().uordblks;
        printf("%d jobs, %d refused, %d differences, %zu bytes in use\n", jobs / rounds * round, int(refusals),
               int(differences), now);
        fflush(stdout);
        // The first rounds fill the caches.
        if (round == rounds / 2) memory = now;
        // Compares the last round with the fifth and allows 1 MiB of growth, for what the workers
        // hold varies from round to round.
        if (round == rounds && now > memory + (1 << 20)) ++differences, printf("memory has grown\n");
    }
    return differences > 0;
}

}  // namespace
}  // namespace nimbrel::test

int main(int argc, char** argv) {
    using namespace nimbrel::test;
    if (access("/dev/shm", W_OK) == 0) setenv("TMPDIR", "/dev/shm", /*overwrite=*/false);
    mallopt(M_ARENA_MAX, 1);  // Its blocks are all that mallinfo2 counts.
    if (CoreLibInit(resourceFolder().c_str()) != 0) return 2;
    // Stays 2 when soak raises an error; otherwise it becomes 0, or 1 when there were differences.
    // Everything soak holds is released before CoreLibFin.
    int status = 2;
    const QUErrorCode code =
        caught([&] { status = soak(argc > 1 ? atoi(argv[1]) : 8, argc > 2 ? atoi(argv[2]) : 20'000); });
    if (code) printf("%08X\n", code);
    CoreLibFin();
    return status;
}
