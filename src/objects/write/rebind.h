// Going on from a saved file without invalidating the handles that hosts and caches hold.
#pragma once

#include "objects/read/open.h"
#include "objects/write/writer.h"

namespace nimbrel {

/// The way of a document to a file that a save has written. All that can fail is done before that file takes its place.
class Rebinding {
public:
    enum class Key {
        Same,
        OfTheSave  ///< The file is under the key that has been set for it.
    };

    /// Reads the cross-references of `written`, whose bytes will be those of the document's file. `streams` are those
    /// that were written; the data of any other are where they were. The objects have their own numbers, unless
    /// `numberMap` gives them others. `marker` is what stands before the version, null for "%PDF-".
    Rebinding(QabDocRec& doc, QUFile written, std::vector<WrittenStream> streams, Key key,
              std::span<const uint32_t> numberMap = {}, const char* marker = nullptr);

    /// Has the document keep an object that the file lacks. Its state stays, or it has been written to the side file,
    /// at `sidePosition`.
    void retain(uint32_t number, std::optional<uint32_t> sidePosition = {});

    /// Moves the document, which takes on what is loaded. The objects that the file lacks are gone, but for those that
    /// are retained. The former file is no longer needed.
    void finish(QUFile file) noexcept;

private:
    struct Retained {
        uint32_t number;
        std::optional<uint32_t> sidePosition;
    };

    void exchange() noexcept;
    void describeData();
    /// 0 for an object that the file lacks.
    uint32_t newNumberOf(uint32_t number) const;
    void moveStreams(QUFile file) noexcept;
    void moveEntries() noexcept;
    void renumber() noexcept;

    QabDocRec& doc_;
    Key key_;
    std::vector<WrittenStream> streams_;
    std::span<const uint32_t> numberMap_;
    std::vector<Retained> retained_;

    // What the document has once it reads the new file.
    QUFile source_;
    SourceSeal seal_;
    EntryTable entries_;
    Trailer trailer_;
    FileState file_;
    PdfVersion version_;
    uint32_t flags_;
};

/// The number of the indirect object that a direct one is in, at whatever depth, or 0 when it is in none. An indirect
/// object gives its own.
uint32_t numberOfHolder(QabObj object);

}  // namespace nimbrel
