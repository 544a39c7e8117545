// Finds the bytes of a stream object, in its document's file or in an external one.
#include "objects/streams/stream_open.h"

#include <nimbrel/preferences.h>

#include <atomic>

#include "objects/access.h"
#include "objects/document.h"
#include "objects/idle_tick.h"
#include "objects/streams/stream.h"
#include "platform/files.h"
#include "support/files/path_text.h"
#include "support/files/waiting.h"

namespace nimbrel {
namespace {

/// A multiple of the cipher block size.
constexpr uint32_t readBufferSize = 32000;

// Starts as null, and then no external file can be opened. Atomic because it may be exchanged
// while another thread opens a stream.
std::atomic<ExternalPathResolver> externalPathResolver;

bool isExternal(QabObj stream, ExternalData external) {
    return external == ExternalData::Honour && has(stream, atom::F);
}

/// The real path of `target`. A document may read only regular files in or below its own folder.
std::string confinedPath(const std::string& target, const std::string& documentPath) {
    // Both paths are made real before they are compared, so that a link or ".." in the target
    // cannot pass for a place below the folder.
    std::string folder = platform::realPath(std::string(pathText::folderOf(documentPath)).c_str());
    require(!folder.empty(), error::FileOpenFailed);
    // With the slash, a document in the folder "/a/doc" cannot reach "/a/docs/x", which starts
    // with "/a/doc" too.
    if (!folder.ends_with('/')) folder += '/';
    const std::string real = platform::realPath(target.c_str());
    // A target without a real path gives an empty string, which cannot start with the folder and
    // so fails like one outside it.
    const auto info = real.starts_with(folder) ? platform::itemInfo(real.c_str()) : std::nullopt;
    require(info && info->isRegular, error::FileOpenFailed);
    return real;
}

// Passes the bytes on as they stand in the file, without decryption. Each refusal throws, so the
// result is never null.
StreamPtr openExternalData(QabObj stream) {
    require(QDGetPreference(QDPrefExternalStreams) != 0, error::FileOpenFailed);
    const QUFile documentFile = QabDocGetFile(QabObjGetDocOrNull(stream));
    require(!QUFileIsOnRemovableDrive(documentFile), error::FileOpenFailed);
    // One load serves both the test and the call, so an exchange in between cannot put null in its
    // place.
    const ExternalPathResolver resolve = externalPathResolver;
    const PathPtr named(resolve ? resolve(get(stream, atom::F), pathOf(documentFile)) : nullptr);
    require(named != nullptr, error::FileNotFound);

    const std::string real = confinedPath(QUFileSysGetPathString(nullptr, named.get()),
                                          QUFileSysGetPathString(nullptr, pathOf(documentFile)));
    const PathPtr path(QUPathFromPlatformPath(real.c_str()));
    auto reader = std::make_unique<QUFileRangeReader>(readBufferSize);
    require(attempt([&] { reader->adoptSource(openFile(nullptr, path.get(), fileMode::Read)); }) == 0,
            error::FileOpenFailed);
    return reader;
}

uint32_t declaredLength(QabObj stream) { return std::max(QabStreamLength(stream), 0); }

StreamPtr openInternalData(QabObj stream, uint32_t length, CryptContextPtr decryptor = nullptr) {
    // Another thread may make the temporary file of the host's elements anew, which closes the old one.
    const std::lock_guard lock(lockOf(QabObjGetDocOrNull(stream)));
    // The lock spans both this lookup and holdSource, so that the file found here is still open
    // when the reader takes hold of it.
    const QabStreamSource data = QabStreamGetSource(stream);
    auto reader = std::make_unique<QUFileRangeReader>(std::min(length, readBufferSize));
    reader->holdSource(data.file, data.position, length, std::move(decryptor));
    return reader;
}

/// Whether the stream's filters find the end of their data by themselves, so that a guessed length does no harm.
bool toleratesGuessedLength(QabObj stream) {
    const std::vector<QabObj> names = listOf(get(stream, atom::Filter));
    const auto tolerates = [](QabObj name) { return isName(name) && !isName(name, atom::JBIG2Decode); };
    // Data without a filter have nothing that marks their end, so an empty list does not qualify.
    // A leading Crypt filter other than Identity rules a guess out as well.
    return !names.empty() && std::ranges::all_of(names, tolerates) &&
           leadingCryptFilter(stream).value_or(atom::Identity) == atom::Identity;
}

/// The Length, or a better one when "endstream" does not follow it. The numbers are given.
uint32_t mendedLength(QabObj stream) {
    constexpr uint32_t smallShortfall = 4;
    constexpr uint32_t margin = 8192;
    const uint32_t declared = declaredLength(stream);
    const QabStreamSource data = QabStreamGetSource(stream);
    if (data.madeByCaller() || !toleratesGuessedLength(stream)) return declared;
    // The sum is formed in 64 bits, so that a position and a length that together pass 4 GB do not
    // wrap round to an earlier place.
    if (QabFileMatchKeywordAt(data.file, uint64_t{data.position} + declared, "endstream")) return declared;

    const auto found = QabStreamFindEndstream(data.file, data.position);
    if (!found) return declared;
    // A keyword that comes much too early is more likely a part of the data.
    const bool plausible = *found >= declared - declared / 16 || declared - *found < smallShortfall;
    // For a declared 1600, a keyword at 1500 or later is taken, even beyond 1600; one at 1400 is
    // not, and the result is 1600 + 8192 = 9792. For a declared 10 the sixteenth is 0, but the
    // shortfall rule still takes 7. The sum cannot overflow, as the declared length is at most
    // INT32_MAX.
    return plausible ? *found : declared + margin;
}

StreamPtr decodeExternalData(QabObj stream, const DecodeOptions& options) {
    const QabObj parms = get(stream, "FDecodeParms"_atom, atom::DecodeParms);
    return QUStmBuildDecodeChain(stream, openExternalData(stream), get(stream, atom::FFilter), parms, options);
}

StreamPtr decodeInternalData(QabObj stream, const DecodeOptions& options) {
    CryptContextPtr decryptor = streamDecryptor(stream);
    // A cipher cannot tell where its data end, and with decryptOnly the filters that could are
    // left out, so neither case gets a guessed length.
    const uint32_t length = decryptor || options.decryptOnly ? declaredLength(stream) : mendedLength(stream);
    return QUStmBuildDecodeChain(stream, openInternalData(stream, length, std::move(decryptor)),
                                 get(stream, atom::Filter), get(stream, atom::DecodeParms), options);
}

StreamPtr openInMode(QabObj stream, QabOpenMode mode, int32_t* scale) {
    using enum ExternalData;
    const auto unscaled = [scale](StreamPtr opened) {
        if (scale) *scale = 1;
        return opened;
    };
    switch (mode) {
        case QabOpenRaw: return unscaled(QUStmOpenStreamRaw(stream, Honour));
        case QabOpenInternalRaw: return unscaled(QUStmOpenStreamRaw(stream, Ignore));
        case QabOpenDecrypted: return unscaled(QUStmOpenStreamRawDecrypt(stream, Honour));
        case QabOpenInternalDecrypted: return unscaled(QUStmOpenStreamRawDecrypt(stream, Ignore));
        case QabOpenInternalDecoded: return QUStmOpenStreamDecoded(stream, Ignore, {.scale = scale});
        case QabOpenCryptFilterOnly:
            return QUStmOpenStreamDecoded(stream, Ignore, {.decryptOnly = true, .scale = scale});
        // A mode that is none of the above is decoded as well, not refused, and follows the F
        // entry.
        default: return QUStmOpenStreamDecoded(stream, Honour, {.scale = scale});
    }
}

/// What opens a stream may read its start, and looks for its end.
template <class Open>
auto openLocked(QabObj stream, Open open) {
    // The lock is taken inside the callback, so that it is released whenever control goes back to
    // waitingUnlocked. openInternalData locks the same document again, so the lock must be one
    // that a thread may take twice.
    return waitingUnlocked([&] {
        const std::lock_guard lock(lockOf(QabObjGetDocOrNull(stream)));
        return open();
    });
}

}  // namespace

ExternalPathResolver setExternalPathResolver(ExternalPathResolver resolver) {
    return externalPathResolver.exchange(resolver);
}

StreamPtr QUStmOpenStreamRaw(QabObj stream, ExternalData external) {
    return isExternal(stream, external) ? openExternalData(stream) : openInternalData(stream, declaredLength(stream));
}

StreamPtr QUStmOpenStreamRawDecrypt(QabObj stream, ExternalData external) {
    if (isNull(stream)) return nullptr;
    if (isExternal(stream, external)) return openExternalData(stream);
    return openInternalData(stream, declaredLength(stream), streamDecryptor(stream));
}

StreamPtr QUStmOpenStreamDecoded(QabObj stream, ExternalData external, const DecodeOptions& options) {
    require(isStream(stream), error::ExpectedStream);
    StreamPtr decoded =
        isExternal(stream, external) ? decodeExternalData(stream, options) : decodeInternalData(stream, options);
    // The chain is null when one of its stages cannot be opened. Here that becomes an error, so
    // callers need not test for null.
    require(decoded != nullptr, error::BadObject);
    return decoded;
}

bool isJpx(QabObj image) {
    const std::vector<QabObj> filters = listOf(get(image, atom::Filter));
    // Only the last filter counts, as it is the one that yields the picture: [FlateDecode
    // JPXDecode] qualifies.
    return !filters.empty() && isName(filters.back(), atom::JPXDecode);
}

// Meant for images where isJpx holds, since exceptLast leaves out the last filter whatever it is.
StreamPtr openJpxData(QabObj image) {
    return openLocked(image, [&] { return QUStmOpenStreamDecoded(image, ExternalData::Honour, {.exceptLast = true}); });
}

StreamPtr openText(QabObj stream, ExternalData external) {
    require(isStream(stream), error::ExpectedStream);
    return openLocked(stream, [&] { return QUStmOpenStreamDecoded(stream, external, {.refuseImages = true}); });
}

}  // namespace nimbrel

using namespace nimbrel;

QUStm QabStreamOpenEx(QabObj stream, QabOpenMode mode, int32_t* scale) {
    return guarded([&] {
        QabIdleTick();
        require(isStream(stream), error::ExpectedStream);
        return openLocked(stream, [&] { return openInMode(stream, mode, scale); });
    });
}

QUStm QabStreamOpenStm(QabObj stream, QabOpenMode mode) { return QabStreamOpenEx(stream, mode, nullptr); }
