// Lets what was read from objects notice that these have changed, without being told.
//
// What callers can copy is an UpToDate, which any thread may ask:
//
//     UpToDate<Boxes> boxes;
//     ... boxes.get([&] { return readBoxes(page); })
//
// Any other record keeps its Sources, and whoever looks it up asks these first, under the lock that guards the record:
//
//     if (!font.sources.areUnchanged()) font.sources = Sources::of([&] { font.widths = readWidths(dict); });
//
// Either way all objects count that are looked at meanwhile, and those of the records that are looked up. What was read
// before, or lies in the fields of a record, never outdates the value, nor does an object without a container, such as
// a new dictionary. A record whose handle a host may hold is read again in place, as here. Any other is better
// replaced, so that its users keep what they have.
#pragma once

#include <nimbrel/types.h>

#include <memory>
#include <mutex>
#include <optional>
#include <utility>

#include "objects/access.h"
#include "support/complete.h"

namespace nimbrel {

struct SourceNotes;

/// The indirect objects that something was read from, as they were then.
class Sources {
public:
    Sources() = default;
    explicit Sources(std::shared_ptr<const SourceNotes> notes) : notes_(std::move(notes)) {}

    /// Those that this thread looks at while `read` runs. Fails, as `complete` does, if anything was out of reach.
    template <class Read>
    static Sources of(Read read);

    /// Whether they still say the same. False if nothing was read yet. While nothing changes that was read from their
    /// document, this compares two numbers.
    bool areUnchanged() const;

private:
    std::shared_ptr<const SourceNotes> notes_;
};

/// For what is read little by little, or only as far as it can be had: keep nothing of that if `hasLost()`. In the end
/// the objects also become sources of whatever is being read around it.
class SourceReader {
public:
    SourceReader();
    ~SourceReader();
    SourceReader(const SourceReader&) = delete;
    SourceReader& operator=(const SourceReader&) = delete;

    /// What is read little by little, this runs several times.
    template <class Read>
    void run(Read read) {
        const Turn turn(this);
        read();
    }

    /// All that was looked at. Nothing runs after that.
    Sources sources();

    /// Whoever is reading on this thread; null for nobody.
    static SourceReader* current() { return current_; }
    void note(struct ::QabDocRec& doc, QabObj object) noexcept;
    void note(const std::shared_ptr<const SourceNotes>& used) noexcept;

private:
    struct Turn {
        explicit Turn(SourceReader* reader) : outer(std::exchange(current_, reader)) {}
        ~Turn() { current_ = outer; }
        SourceReader* outer;
    };

    static constinit thread_local SourceReader* current_;

    std::shared_ptr<SourceNotes> notes_;
    /// Most objects are looked at several times in a row.
    ObjKey recent_[32];
};

template <class Read>
Sources Sources::of(Read read) {
    return complete([&] {
        SourceReader reader;
        reader.run(read);
        return reader.sources();
    });
}

/// A value that is read from objects, and read again when they have changed.
template <class Value>
class UpToDate {
public:
    /// The value, which `read` returns if need be. Two threads may do so at once.
    template <class Read>
    Value get(Read read) {
        std::unique_lock lock(lock_);
        // Asking them takes the lock of a document.
        const auto [sources, known] = std::pair(sources_, value_);
        lock.unlock();
        if (sources.areUnchanged()) return *known;

        std::optional<Value> value;
        Sources fresh = Sources::of([&] { value.emplace(read()); });
        lock.lock();
        sources_ = std::move(fresh);
        value_ = value;
        return *std::move(value);
    }

    /// The value that was read last, whatever has become of its objects.
    std::optional<Value> last() {
        const std::lock_guard lock(lock_);
        return value_;
    }

    /// For a value that is to be read from something else.
    void reread() {
        const std::lock_guard lock(lock_);
        sources_ = {};
    }

private:
    std::mutex lock_;
    Sources sources_;
    std::optional<Value> value_;
};

/// Has all that was read from an object read again, although it says the same. For what a host changes in a record
/// only.
void outdateReadersOf(QabObj object);

/// Has Sources compare all objects of the document again. QabObjMarkChanged sees to that by itself. Call this after
/// exchanging states of objects in any other way, with a `lastChange` for each that tells them apart.
void sourcesHaveChanged(const ::QabDocRec& doc);

}  // namespace nimbrel
