// Reads Filter and DecodeParms, and stacks the stages that they name.
#include <nimbrel/notifications.h>

#include "filters/ascii.h"
#include "filters/crypt.h"
#include "filters/dct.h"
#include "filters/fax.h"
#include "filters/flate.h"
#include "filters/jbig2.h"
#include "filters/jpx.h"
#include "filters/lzw.h"
#include "filters/predictor.h"
#include "filters/run_length.h"
#include "objects/access.h"
#include "objects/document.h"
#include "objects/streams/stream.h"
#include "objects/streams/stream_open.h"
#include "platform/system.h"
#include "support/call_bounds.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

// Turns the Filter and DecodeParms values of a stream into a list of entries, then wraps a source
// in one stage per entry, where a stage takes over the one before it. Decoding walks the list from
// first to last and encoding from last to first, so that what is encoded can be decoded under the
// same Filter. A stage that cannot be opened gives null, which stops the building and goes back to
// the caller, while unknown names and refused combinations throw. JBIG2 decoding differs in that
// it decodes the whole page on opening and may share it through the document's cache. The host
// functions at the end turn parameter records or image bytes into dictionaries and then use the
// same machinery.
enum class Filter { Flate, Lzw, RunLength, Ascii85, AsciiHex, Fax, Dct, Jbig2, Jpx, Crypt };

struct FilterEntry {
    Filter filter;
    // Whatever stood beside the name: null if there was nothing, and for Flate encoding possibly a
    // plain integer.
    QabObj parms;
};

// The long and the short name of a filter give the same value. An unknown name throws rather than
// being skipped, since leaving out one stage would feed the next one data that it cannot read.
Filter filterNamed(QUAtom name) {
    switch (name) {
        case atom::FlateDecode:
        case atom::Fl: return Filter::Flate;
        case atom::LZWDecode:
        case atom::LZW: return Filter::Lzw;
        case atom::RunLengthDecode:
        case atom::RL: return Filter::RunLength;
        case atom::ASCII85Decode:
        case atom::A85: return Filter::Ascii85;
        case atom::ASCIIHexDecode:
        case atom::AHx: return Filter::AsciiHex;
        case atom::CCITTFaxDecode:
        case atom::CCF: return Filter::Fax;
        case atom::DCTDecode:
        case atom::DCT: return Filter::Dct;
        case atom::JBIG2Decode: return Filter::Jbig2;
        case atom::JPXDecode: return Filter::Jpx;
        case atom::Crypt: return Filter::Crypt;
        default: fail(error::UnknownFilter);
    }
}

/// Pairs each name with its parameters. Either entry may be one value or an array.
std::vector<FilterEntry> readFilterList(QabObj filter, QabObj parms) {
    // Any other value, null included, gives an empty list, and both chain builders then hand back
    // their source as it is.
    if (!isName(filter) && !isArray(filter)) return {};
    require(lengthOf(filter) <= limit::filtersPerStream, error::ObjectTooComplex);
    std::vector<FilterEntry> entries;
    for (const QabObj name : listOf(filter)) {
        // The entry is pushed after this line, so the list's size is the index of the current
        // name. A single value belongs to the first filter alone: with [ASCII85Decode FlateDecode]
        // and one dictionary, Ascii85 gets the dictionary and Flate gets null.
        const QabObj own = isArray(parms) ? at(parms, entries.size()) : entries.empty() ? parms : nullObj;
        entries.push_back({filterNamed(QabNameValue(name)), own});
    }
    return entries;
}

// Serves both directions, so an encoder and a decoder given the same dictionary agree on the
// settings that it leaves out.
FaxParams faxParamsOf(QabObj parms) {
    const FaxParams defaults;
    return {.k = getInt(parms, atom::K).value_or(defaults.k),
            .columns = getInt(parms, atom::Columns).value_or(defaults.columns),
            .rows = getInt(parms, atom::Rows).value_or(defaults.rows),
            .blackIs1 = getBool(parms, atom::BlackIs1).value_or(defaults.blackIs1),
            .endOfLine = getBool(parms, atom::EndOfLine).value_or(defaults.endOfLine),
            .encodedByteAlign = getBool(parms, "EncodedByteAlign"_atom).value_or(defaults.encodedByteAlign),
            .endOfBlock = getBool(parms, atom::EndOfBlock).value_or(defaults.endOfBlock)};
}

/// Data that are deflated more than once are never read, since a few bytes of them can stand for any amount.
bool repeatsFlate(const std::vector<FilterEntry>& entries) {
    // The two need not be neighbours: Flate, AsciiHex, Flate counts as two and is refused.
    return std::ranges::count(entries, Filter::Flate, &FilterEntry::filter) > 1;
}

// Decoding

bool isImageCodec(Filter filter) {
    // Lets QUStmBuildDecodeChain turn away image data for callers that set refuseImages.
    return filter == Filter::Fax || filter == Filter::Dct || filter == Filter::Jbig2 || filter == Filter::Jpx;
}

/// What a third or later filter may read. Two that expand could keep one that skips its input busy for ever.
constexpr uint64_t chainedFilterBytes = uint64_t{1} << 28;

// The host is told before the throw, because nothing after fail() runs. A stream without a
// document is reported with a null client document.
void refuseRepeatedFlate(QabObj stream, const std::vector<FilterEntry>& entries) {
    constexpr int32_t repeatedFlateWarning = 4;
    if (!repeatsFlate(entries)) return;
    const QabDoc doc = QabObjGetDocOrNull(stream);
    Notify_PDDocStreamWarning(doc ? QabDocGetClientDoc(doc) : nullptr, repeatedFlateWarning, nullptr);
    fail(error::ObjectTooComplex);
}

// Undoes the prediction that may have been applied before compression. The value 2 selects the
// TIFF form and 10 to 15 all select the same PNG form; anything else, such as 1 or a missing
// entry, returns the stage untouched.
StreamPtr withPredictor(StreamPtr stage, QabObj parms, bool exactRead) {
    constexpr int32_t tiff = 2, firstPng = 10, lastPng = 15;
    const int32_t predictor = getInt(parms, atom::Predictor).value_or(0);
    if (predictor != tiff && (predictor < firstPng || predictor > lastPng)) return stage;

    // The values that the record starts with stay in force for keys that the dictionary lacks.
    PredictorParams layout{.exactRead = exactRead};
    layout.columns = getInt(parms, atom::Columns).value_or(layout.columns);
    layout.colors = getInt(parms, atom::Colors).value_or(layout.colors);
    layout.bitsPerComponent = getInt(parms, atom::BitsPerComponent).value_or(layout.bitsPerComponent);
    return (predictor == tiff ? QUFilterOpenTIFFPredictor : QUFilterOpenPNGPredictor)(std::move(stage), layout);
}

StreamPtr openDctDecoder(StreamPtr source, QabObj stream, QabObj parms, const DecodeOptions& options) {
    const int32_t height = getInt(stream, atom::Height).value_or(0);
    // A caller that passes jpegFrame gets a row limit of 0 in place of the dictionary's Height,
    // while expectedRows is the Height in both cases.
    DctDecodeParams params{.rowLimit = options.jpegFrame ? 0 : height,
                           .expectedRows = height,
                           .exactRead = options.exactRead,
                           .scale = options.scale,
                           .frame = options.jpegFrame};
    // Assigned only if the key is present, so that "not stated" stays distinct from an explicit 0.
    if (const auto transform = getInt(parms, "ColorTransform"_atom)) params.colorTransform = *transform != 0;
    return QUFilterOpenDCTDecode(std::move(source), params);
}

StreamPtr openCached(const CachedStreamData& data) {
    StreamPtr stored = openBytes(data.stored);
    // Equal sizes mean that the pixels were kept as they are. The test is sound because cachePage
    // keeps a packed form only if it is smaller than the pixels.
    return data.stored->size() == data.decodedLength ? std::move(stored) : QUFilterOpenFlateDecode(std::move(stored));
}

/// Keeps a page in the document's cache, compressed where that pays.
void cachePage(QabObj stream, const Bytes& pixels, Sources sources) {
    constexpr int32_t fastestLevel = 1;
    constexpr size_t negligibleSize = 128 * 1024;
    // The size that packing has to beat: a third of the pixels or 128 KB, whichever is more, but
    // at most the pixels themselves. For 3,000,000 bytes it is 1,000,000; for 300,000 it is
    // 131,072, since a third would be less; for 50,000 it is 50,000.
    const size_t worthwhile = std::min(pixels.size(), std::max(pixels.size() / 3, negligibleSize));
    // Reading stops at that size, so a page that packs badly is not compressed to its end. A
    // result that reaches the size may be cut short, which is why the test below is a strict "less
    // than" and falls back to the pixels.
    const Bytes packed =
        QUFilterOpenFlateEncode(std::make_unique<MemoryStream>(pixels), fastestLevel)->readAll(worthwhile);
    QabStmCacheAdd(stream, {std::make_shared<const Bytes>(packed.size() < worthwhile ? packed : pixels),
                            uint32_t(pixels.size()), std::move(sources)});
}

// Decodes the page in one go and returns a stream over the finished pixels, from the cache if it
// has them. Caching needs a real stream object as its key, so anything else is decoded anew.
StreamPtr QUFilterOpenJBIG2Decode(StreamPtr source, QabObj stream, QabObj parms, const DecodeOptions& options) {
    constexpr uint32_t slowMilliseconds = 151;
    const bool cacheable = isStream(stream);
    // On a hit `source` is dropped unread. The refuseBlanks option needs no test here, because
    // only whole pages are put into the cache.
    if (const auto cached = cacheable ? QabStmCacheLookup(stream) : std::nullopt) return openCached(*cached);

    // The globals are a stream too and may name this filter with globals of their own. The count
    // spans those nested calls on one thread, so a ring of such streams ends in an error instead
    // of exhausting the stack.
    static thread_local int depth = 0;
    const DepthGuard guard(depth, limit::streamDependencies, error::ObjectTooComplex);
    const uint32_t start = QUGetTickCount();
    std::optional<Jbig2Page> page;
    SourceReader reader;
    // What is read inside this call is gathered as the page's sources, and a later lookup serves
    // the page only while they are unchanged. A read moved out of the lambda would go unnoticed.
    reader.run([&] {
        // Whoever has opened `source` has read these before, and other ones give another page.
        for (const QUAtom key : {atom::Filter, atom::DecodeParms})
            if (cacheable) has(stream, key);
        const auto globals = getStream(parms, "JBIG2Globals"_atom);
        // The opened globals are a temporary that lives until the end of this statement, so the
        // pointer holds for the whole of the decoding but not beyond it.
        page = decodeJbig2Page(*source, globals ? openStream(*globals).get() : nullptr);
    });
    // An incomplete page is still delivered unless the caller refuses blanks; no page at all
    // always gives null.
    if (!page || (options.refuseBlanks && !page->isWhole)) return nullptr;
    // A page that is incomplete, or was decoded when something had been lost, must not be kept, or
    // later readers would get the damaged result again. One that took 150 ms is not kept either,
    // and one that took 151 ms is.
    if (cacheable && page->isWhole && !hasLost() && QUGetTickCount() - start >= slowMilliseconds)
        cachePage(stream, page->pixels, reader.sources());
    // The pixels may be moved away now, since cachePage has made its own copy.
    return openBytes(std::move(page->pixels));
}

StreamPtr openDecryptor(StreamPtr source, QabObj stream, QabObj parms) {
    const QUAtom name = getName(parms, atom::Name).value_or(atom::Identity);
    // Identity, which is also what a missing Name means, passes the data through. So does an
    // object that is not a stream, as it has no key owner.
    if (name == atom::Identity || !isStream(stream)) return source;
    // These data are stored in the clear or under the document's stream cipher, so applying the
    // named filter as well would garble them.
    if (QabStreamGetSource(stream).madeByCaller()) return source;

    CryptProvider* const provider = cryptProvider();
    // A refusal gives null rather than the still encrypted bytes, and that ends the chain.
    if (provider && !provider->authorizesFilter(QabObjGetDocOrNull(stream), name)) return nullptr;
    // The key is that of the recorded owner, not of `stream`, because data taken over from another
    // stream stay encrypted as they were.
    CryptContextPtr cipher = selectedCipher(QabObjGetDocOrNull(stream), QabStreamGetSource(stream).keyOwner,
                                            CryptMode::Read, CryptTarget::EmbeddedFile);
    return cipher ? QUFilterOpenCrypt(std::move(source), std::move(cipher)) : std::move(source);
}

// Predictors are added for Flate and LZW alone. The image filters also get the stream itself,
// whose dictionary holds such values as Height, and Crypt needs it to find the key.
StreamPtr openDecoder(StreamPtr source, const FilterEntry& entry, QabObj stream, const DecodeOptions& options) {
    const QabObj parms = entry.parms;
    const bool exactRead = options.exactRead;
    switch (entry.filter) {
        case Filter::Flate: return withPredictor(QUFilterOpenFlateDecode(std::move(source)), parms, exactRead);
        case Filter::Lzw: {
            // A missing entry compares unequal to 0, so early change is on by default and only an
            // explicit 0 turns it off.
            const bool earlyChange = getInt(parms, atom::EarlyChange) != 0;
            return withPredictor(QUFilterOpenLZWDecode(std::move(source), earlyChange, exactRead), parms, exactRead);
        }
        case Filter::RunLength: return QUFilterOpenRunLengthDecode(std::move(source), exactRead);
        case Filter::Ascii85: return QUFilterOpenASCII85Decode(std::move(source), exactRead);
        case Filter::AsciiHex: return QUFilterOpenASCIIHexDecode(std::move(source), exactRead);
        case Filter::Fax: return QUFilterOpenCCITTFaxDecode(std::move(source), faxParamsOf(parms), exactRead);
        case Filter::Dct: return openDctDecoder(std::move(source), stream, parms, options);
        case Filter::Jbig2: return QUFilterOpenJBIG2Decode(std::move(source), stream, parms, options);
        case Filter::Jpx:
            // The depth comes from the stream's dictionary, not from the filter's parameters, and
            // is taken as 8 if it is not given.
            return QUFilterOpenJPXDecode(std::move(source), getInt(stream, atom::BitsPerComponent).value_or(8));
        case Filter::Crypt: return openDecryptor(std::move(source), stream, parms);
    }
    return nullptr;
}

// Encoding

int32_t requiredInt(QabObj parms, QUAtom key) { return QabIntegerValue(get(parms, key)); }

StreamPtr openFaxEncoder(StreamPtr source, QabObj parms) {
    // With K absent or 0 the width has to be stated, and without it there is no encoder. With K at
    // -1, a missing Columns takes the default of FaxParams instead.
    if (!getInt(parms, atom::K).value_or(0) && !has(parms, atom::Columns)) return nullptr;
    return QUFilterOpenCCITTFaxEncode(std::move(source), faxParamsOf(parms));
}

// Takes the image's size from the parameters, where the decoder takes its height from the stream's
// dictionary.
StreamPtr openDctEncoder(StreamPtr source, QabObj parms) {
    const JpegImageParams image{.width = requiredInt(parms, atom::Columns),
                                .height = requiredInt(parms, atom::Rows),
                                .components = requiredInt(parms, atom::Colors),
                                .quality = jpegQualityNamed(atomName(QabNameValue(get(parms, atom::Q))))};
    return QUFilterOpenDCTEncode(std::move(source), image);
}

// Takes the source by reference, unlike the other encoders. The caller, openEncoder, keeps the
// ownership and gives it up on returning.
StreamPtr openJbig2Encoder(Stream& source, QabObj parms) {
    return QUFilterOpenJBIG2Encode(source, getInt(parms, atom::Width).value_or(0),
                                   getInt(parms, atom::Height).value_or(0),
                                   getBool(parms, "InvertImage"_atom).value_or(false));
}

/// The rates are given.
float jpxRateOf(QabObj parms) {
    constexpr float medium = 0.025f;
    constexpr std::pair<std::string_view, float> levels[] = {
        {"High", 0.0625f}, {"Medium-High", 0.036f}, {"Medium-Low", 0.02f}, {"Low", 0.015f}};
    // An explicit Rate wins, and Quality is then not looked at.
    if (const auto rate = getNumber(parms, "Rate"_atom)) return *rate;
    const std::string_view quality = atomName(QabNameValue(get(parms, "Quality"_atom)));
    for (const auto& [level, rate] : levels) {
        if (quality == level) return rate;
    }
    // Reached by any name that is not in the table, "Medium" among them, so an unknown quality
    // gives 0.025 and not an error.
    return medium;
}

StreamPtr openJpxEncoder(StreamPtr source, QabObj parms) {
    const int32_t columns = requiredInt(parms, atom::Columns);
    const int32_t rows = requiredInt(parms, atom::Rows);
    const int32_t colors = requiredInt(parms, atom::Colors);
    return QUFilterOpenJPXEncode(std::move(source), columns, rows, colors, jpxRateOf(parms));
}

StreamPtr openEncoder(StreamPtr source, const FilterEntry& entry) {
    const QabObj parms = entry.parms;
    switch (entry.filter) {
        case Filter::Flate:
            // An integer in place of a dictionary is the compression level itself: 1 encodes at
            // level 1, while null or a dictionary gives bestFlateLevel.
            return QUFilterOpenFlateEncode(std::move(source), isInteger(parms) ? *asInt(parms) : bestFlateLevel);
        case Filter::Lzw: return QUFilterOpenLZWEncode(std::move(source));
        case Filter::RunLength: return QUFilterOpenRunLengthEncode(std::move(source));
        case Filter::Ascii85: return QUFilterOpenASCII85Encode(std::move(source));
        case Filter::AsciiHex: return QUFilterOpenASCIIHexEncode(std::move(source));
        case Filter::Fax: return openFaxEncoder(std::move(source), parms);
        case Filter::Dct: return openDctEncoder(std::move(source), parms);
        case Filter::Jbig2: return openJbig2Encoder(*source, parms);
        case Filter::Jpx: return openJpxEncoder(std::move(source), parms);
        // Crypt is the one filter that ends up here, so a list that names it cannot be encoded.
        default: fail(error::UnknownFilter);
    }
}

// `params` points to a pointer to the record, and both levels are checked. The type is not, so the
// caller must pick the Record that belongs to the filter.
template <class Record>
const Record& recordAt(void* const* params) {
    require(params && *params);
    return *static_cast<const Record*>(*params);
}

/// The dictionary that stands for a host's parameter record; nothing for a filter that hosts cannot ask for.
std::optional<QabObj> parmsFromRecord(QUAtom filter, void* const* params) {
    // Null and nullopt differ here: nullObj means a filter that takes no record, whose `params` is
    // not even looked at, and nullopt means that no stream is made. Only long names are listed, so
    // a short one such as Fl gives nullopt.
    switch (filter) {
        case atom::FlateDecode:
        case atom::LZWDecode:
        case atom::RunLengthDecode:
        case atom::ASCII85Decode:
        case atom::ASCIIHexDecode: return nullObj;
        case atom::CCITTFaxDecode: {
            const auto& fax = recordAt<QUFaxEncodeParams>(params);
            // The fax settings that the record does not carry are left out, and faxParamsOf fills
            // them in.
            return makeDict(scratchDocument(), {{atom::K, makeInt(fax.k)},
                                                {atom::Columns, makeInt(fax.columns)},
                                                {atom::BlackIs1, makeBool(fax.blackIs1)}});
        }
        case atom::JBIG2Decode: {
            const auto& page = recordAt<QUJbig2EncodeParams>(params);
            return makeDict(scratchDocument(),
                            {{atom::Width, makeInt(page.width)}, {atom::Height, makeInt(page.height)}});
        }
        case atom::DCTDecode:
        case atom::JPXDecode: {
            const auto& image = recordAt<QUImageEncodeParams>(params);
            return makeDict(scratchDocument(), {{atom::Colors, makeInt(image.colors)},
                                                {atom::Rows, makeInt(image.rows)},
                                                {atom::Columns, makeInt(image.columns)},
                                                {atom::Q, makeName(image.quality)}});
        }
        default: return std::nullopt;
    }
}

}  // namespace

StreamPtr QUStmBuildDecodeChain(QabObj stream, StreamPtr source, QabObj filter, QabObj parms,
                                const DecodeOptions& options) {
    std::vector<FilterEntry> entries = readFilterList(filter, parms);
    refuseRepeatedFlate(stream, entries);
    // Tested on the full list, before entries are dropped below, so an image filter is refused
    // even where decryptOnly or exceptLast would have left it out.
    require(!options.refuseImages || std::ranges::none_of(entries, isImageCodec, &FilterEntry::filter),
            error::UnknownFilter);
    const bool startsWithCrypt = !entries.empty() && entries.front().filter == Filter::Crypt;
    // The flag counts as 0 or 1 entries to keep: [Crypt FlateDecode] leaves Crypt, and
    // [FlateDecode] leaves nothing.
    if (options.decryptOnly) entries.erase(entries.begin() + startsWithCrypt, entries.end());
    if (options.exceptLast && !entries.empty()) entries.pop_back();
    // Scaling is done by a DCT decoder in last place. For any other chain the caller's value is
    // set to 1, which tells it that the data come at full size.
    if (options.scale && (entries.empty() || entries.back().filter != Filter::Dct)) *options.scale = 1;

    for (size_t i = 0; source && i < entries.size(); ++i) {
        DecodeOptions own = options;
        // Scale and frame concern the final output. An earlier stage must not see them, as its
        // output is the encoded input of the next one.
        if (i + 1 < entries.size()) {
            own.scale = nullptr;
            own.jpegFrame = nullptr;
        }
        // Stages 0 and 1 read without this limit. In a chain of three, the last reads at most
        // 268,435,456 bytes from the second.
        if (i >= 2) source = openLimited(std::move(source), chainedFilterBytes, error::TooComplex);
        source = openDecoder(std::move(source), entries[i], stream, own);
    }
    return source;
}

StreamPtr QUStmBuildEncodeChain(StreamPtr source, QabObj filter, QabObj parms, uint32_t byteLimit) {
    const std::vector<FilterEntry> entries = readFilterList(filter, parms);
    require(!repeatsFlate(entries), error::ObjectTooComplex);
    // The last entry is the first encoder to run, so this limits the raw source. For other chains
    // byteLimit has no effect here, and openDataToStore limits an unfiltered source itself.
    if (byteLimit != NoByteLimit && !entries.empty() && entries.back().filter == Filter::Flate)
        source = openLimited(std::move(source), byteLimit);
    // For [ASCII85Decode FlateDecode] the data are deflated first and then turned into text, which
    // decoding undoes from the front.
    for (auto entry = entries.rbegin(); source && entry != entries.rend(); ++entry)
        source = openEncoder(std::move(source), *entry);
    return source;
}

}  // namespace nimbrel

using namespace nimbrel;

QUStm QUStmCreateWithFilter(QUStm source, QUAtom filter, void* const* params) {
    return guarded([&]() -> StreamPtr {
        const auto parms = parmsFromRecord(filter, params);
        if (!parms) return nullptr;
        // The dictionary is needed only while the chain is built, as the openers copy its values
        // into plain parameters. This also destroys it if building throws.
        const ScopeExit discard([&] { QabObjDestroy(*parms); });
        require(source);
        // The chain borrows the host's stream, so the host still owns it and has to keep it open
        // while the result is read.
        return QUStmBuildEncodeChain(borrow(*source), makeName(filter), *parms);
    });
}

// Accepts JBIG2 data that are already encoded; any other request gets a null object, not an error.
QabObj QabNewImageStream(QabDoc doc, QUBool, const char* data, int32_t length, QUAtom filter, QUBool encoded) {
    if (filter != atom::JBIG2Decode || !encoded) return nullObj;
    return guarded([&] {
        require(data && length >= 0);
        // Decoding uses up the first reader, so a second one over the same bytes starts at the
        // beginning for storing.
        MemoryStream probe(data, length), source(data, length);
        // Decoded just to learn the width and height, and to refuse data that give no page before
        // an object is made.
        const auto page = decodeJbig2Page(probe, nullptr);
        require(page.has_value(), error::BadObject);
        const QabObj dict = makeDict(doc, {{atom::Width, makeInt(page->width)},
                                           {atom::Height, makeInt(page->height)},
                                           {atom::BitsPerComponent, makeInt(1)},
                                           {atom::Filter, makeName(filter)},
                                           {atom::ColorSpace, makeName(atom::DeviceGray)},
                                           {atom::Subtype, makeName(atom::Image)},
                                           {atom::Type, makeName(atom::XObject)}});
        // The bytes are stored as they came, because the dictionary's Filter already describes
        // them; encoding would apply it a second time.
        return QabNewStream(doc, /*indirect=*/true, &source, 0, /*encode=*/false, dict, nullObj, length);
    });
}
