// What the verbs of the example host share.
#pragma once

#include <nimbrel/nimbrel.h>

#include <cstdio>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

/// A cipher as the Standard security handler describes it.
struct Cipher {
    uint32_t keyLength, revision, method;
};

struct Options {
    std::string input, output;
    std::vector<std::string> inputs;  ///< Of a verb that takes several, in place of `input`.
    std::string password;
    int firstPage = 1, lastPage = INT32_MAX;  ///< Counted from 1.
    double dpi = 144;
    int32_t printDpi = 300;
    uint32_t psLevel = 3;
    std::optional<std::string> title, font;
    std::string text;
    bool incremental = false, linearize = false, objectStreams = false, rewrite = false;
    bool optimize = false, jpeg = false;
    std::optional<int32_t> quality;  ///< Of recoded images, in percent.
    std::optional<Cipher> cipher;
    std::string userPassword, ownerPassword;
};

/// An error that the library raised, with its message.
class LibraryError : public std::runtime_error {
public:
    explicit LibraryError(QUErrorCode code);
    const QUErrorCode code;
};

/// While one lives, the library's errors arrive as LibraryError. A C host uses setjmp instead; see errors.h.
class ThrowingFrame {
public:
    ThrowingFrame();
    ~ThrowingFrame();
    ThrowingFrame(const ThrowingFrame&) = delete;
    ThrowingFrame& operator=(const ThrowingFrame&) = delete;
};

template <auto release>
struct Releaser {
    void operator()(auto* handle) const noexcept {
        try {
            release(handle);
        } catch (const LibraryError&) {
            // A destructor has nobody to tell.
        }
    }
};

/// Gives a handle back to the library at the end of its scope.
template <class Handle, auto release>
using Owned = std::unique_ptr<std::remove_pointer_t<Handle>, Releaser<release>>;

using Document = Owned<QDDoc, QDDocClose>;
using Page = Owned<QDPage, QDPageRelease>;

/// Opens the input, a file or a URL. A damaged file is repaired. Fails when it has no page of the asked range.
Document openDocument(const Options& options);

/// Whether the password, in UTF-8, gives QDPermOpen or QDPermOwner.
bool presentPassword(QDDoc doc, uint32_t access, const std::string& password);

/// The flags for a full save, or for the kind that the options ask for.
uint16_t saveFlags(const Options& options);

/// Saves to the file `output`, with the flags and options in `params`.
void writeDocument(QDDoc doc, const std::string& output, QDDocSaveParams params);

/// Makes the next save encrypt with the cipher and the passwords of the options.
void chooseEncryption(QDDoc doc, const Options& options);

/// A file for pictures or a print job. It takes the place of an older one when it is finished, and not before, so
/// that a failure costs nothing.
class OutputFile {
public:
    /// A document, which would be lost, is refused.
    OutputFile(const Options& options, std::string name);
    ~OutputFile();
    OutputFile(const OutputFile&) = delete;
    OutputFile& operator=(const OutputFile&) = delete;

    FILE* stream() const { return stream_.get(); }
    void finish();
    [[noreturn]] void failToWrite() const;

private:
    std::string name_;
    std::string partName_;  ///< Where the file is until it is finished. Empty if it is written in place.
    Owned<FILE*, std::fclose> stream_;
};

/// UTF-8 as a PDF text string: in PDFDocEncoding where that can hold it, or else in UTF-16.
std::string toPdfText(const std::string& text);

/// Calls `work` with the index of each page of the asked range that the document has, and shows the progress
/// when standard error is a terminal. Returns their number.
int forEachPage(const Options& options, int pageCount, const std::function<void(int)>& work);

/// Says on standard error what has been written, since a picture or a job may go to standard output.
void reportOutput(int pageCount, const std::string& output);

// The verbs

void describeDocument(const Options& options);
void renderPages(const Options& options);
void printPages(const Options& options);
void printText(const Options& options);
void saveDocument(const Options& options);
void mergeDocuments(const Options& options);
void stampPages(const Options& options);
