#include "save/recompression.h"

#include "objects/copy.h"
#include "objects/marks.h"
#include "save/save_job.h"
#include "support/call_bounds.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

/// Up to this length, Flate and the entry that names it save nothing.
constexpr int32_t longestLeftUnfiltered = 128;  // given

enum class Treatment { Leave, Reencode, RemoveAsciiLayer };

/// The data of such a stream are in a file that the document merely names, and must not get into the output.
bool isExternal(QabObj stream) { return has(stream, atom::F); }

/// Judges a list of filters by those before its first image codec or repeated Flate.
Treatment treatmentOf(const std::vector<QabObj>& filters) {
    bool hasAsciiLayer = false;
    size_t flateLayers = 0;
    const auto stopped = [&] {
        return filters.size() == 2 && hasAsciiLayer ? Treatment::RemoveAsciiLayer : Treatment::Leave;
    };
    for (const QabObj filter : filters) {
        if (!isName(filter)) continue;
        switch (*asName(filter)) {
            case atom::LZWDecode: break;
            case atom::ASCII85Decode:
            case atom::ASCIIHexDecode: hasAsciiLayer = true; break;
            case atom::FlateDecode:
                if (filters.size() == 1 || ++flateLayers == 2) return stopped();
                break;
            case atom::DCTDecode:
            case atom::JBIG2Decode:
            case atom::JPXDecode: return stopped();
            default: return Treatment::Leave;
        }
    }
    return Treatment::Reencode;
}

Treatment treatmentOf(QabObj stream) {
    const QabObj filter = get(stream, atom::Filter);
    if (!isNull(filter)) return treatmentOf(listOf(filter));
    const QabObj length = get(stream, atom::Length);
    return isInteger(length) && asInt(length) > longestLeftUnfiltered ? Treatment::Reencode : Treatment::Leave;
}

/// A few bytes behind two filters can decode to terabytes.
bool isTooLongToReencode(QabObj stream) {
    return openStream(stream, QabOpenInternalDecoded)->skip(limit::recompressedBytes) == limit::recompressedBytes;
}

/// Stores the data of a stream in a better way, or leaves them as they are where they cannot be decoded, or where that
/// would take too long.
template <class Change>
void improve(QabObj stream, Change change) {
    const KeepLastChange sameData(stream);
    if (hasTimeLeft()) attempt(change);
}

void reencode(QabObj stream) {
    const QabObj filter = get(stream, atom::Filter);
    const bool isFiltered = isName(filter) || lengthOf(filter) > 0;
    if (isFiltered && isTooLongToReencode(stream)) return;
    const StreamPtr data = openStream(stream, isFiltered ? QabOpenInternalDecoded : QabOpenInternalDecrypted);
    QabStreamReplaceData(stream, data.get(), 0, makeName(atom::FlateDecode), nullObj, /*encode=*/true, -1);
    QabDictRemove(stream, atom::DecodeParms);
}

void removeAsciiLayer(QabDoc objects, QabObj stream) {
    const QabObj filters = get(stream, atom::Filter);
    const QabObj parms = get(stream, atom::DecodeParms);
    ScopeExit restore([&] {
        QabDictPut(stream, atom::Filter, filters);
        QabDictPut(stream, atom::DecodeParms, parms);
    });
    QabDictPut(stream, atom::Filter, at(filters, 0));
    QabDictRemove(stream, atom::DecodeParms);
    const StreamPtr data = openStream(stream, QabOpenInternalDecoded);
    QabStreamReplaceData(stream, data.get(), 0, nullObj, nullObj, /*encode=*/false, -1);
    restore.dismiss();

    QabDictPut(stream, atom::Filter, at(filters, 1));
    QabDictPut(stream, atom::DecodeParms, QabObjCopyDirect(objects, lengthOf(parms) == 2 ? at(parms, 1) : parms));
}

}  // namespace

void QabDocCompressStreamsForSave(QabDoc objects) {
    const OptionalWork smaller;
    const ObjKey metadata(QabDocGetMetadataStream(objects).value_or(nullObj));
    std::vector<bool> used;  // By object number. Most files need none.
    for (uint32_t number = 1, count = QabDocGetObjCount(objects); number < count; ++number) {
        const QabObj stream = QabDocGetObjByNum(objects, number);
        if (!isStream(stream)) continue;
        const Treatment treatment = treatmentOf(stream);
        if (treatment == Treatment::Leave || ObjKey(stream) == metadata || QabStreamIsXMLMetadata(stream) ||
            isExternal(stream) || isFileStructure(stream))
            continue;
        if (used.empty()) used = QabDocMarkReachable(objects);
        if (!used[number]) continue;
        improve(stream,
                [&] { treatment == Treatment::Reencode ? reencode(stream) : removeAsciiLayer(objects, stream); });
    }
}

void QDSaveRecompressContents(QabObj contents, Unfiltered unfiltered) {
    for (const QabObj stream : listOf(contents)) {
        if (!isStream(stream) || isExternal(stream)) continue;
        const std::vector<QabObj> filters = listOf(get(stream, atom::Filter));
        const bool hasLzw = std::ranges::any_of(filters, [](QabObj name) { return isName(name, atom::LZWDecode); });
        if (hasLzw || (filters.empty() && unfiltered == Unfiltered::Compress))
            improve(stream, [&] { reencode(stream); });
    }
}

bool QabStreamIsXMLMetadata(QabObj object) {
    return isStream(object) && getName(object, atom::Type) == atom::Metadata &&
           getName(object, atom::Subtype) == "XML"_atom;
}

}  // namespace nimbrel
