// Recognises objects that say the same, whatever their numbers and documents.
#pragma once

#include <map>
#include <unordered_map>

#include "objects/access.h"

namespace nimbrel {

/// Whether the 16.16 values of two reals are the same, or their own where they are beyond that form.
bool realsEqual(QabObj a, QabObj b);

/// Another stream with the same data, and the last changes of both when that was found.
struct EqualStream {
    ObjKey stream;
    uint32_t lastChange, itsLastChange;
    bool operator==(const EqualStream&) const = default;
};
/// Spares comparisons of the same large streams, such as fonts, again and again.
using EqualStreams = std::unordered_map<ObjKey, EqualStream>;

/// Compares objects at any depth. It may serve for many that share their parts, as long as nothing changes.
class ContentComparison {
public:
    /// What it finds out about streams goes into `known`, for later ones.
    explicit ContentComparison(EqualStreams* known = nullptr) : known_(known) {}

    /// The Names of the two themselves don't count. Nothing equals the null object, and a layer only itself.
    bool areEqual(QabObj a, QabObj b);

    /// Whether one of the objects compared is so deep that it counts as equal to itself alone.
    bool metDeepObject() const { return metDeepObject_; }

private:
    bool QDOptObjectsEqual(QabObj a, QabObj b, int level);
    bool compositesEqual(QabObj a, QabObj b, int level);
    bool contentsEqual(QabObj a, QabObj b, int level);
    bool entriesEqual(QabObj a, QabObj b, int level);
    bool dataEqual(QabObj a, QabObj b);

    enum class Result : uint8_t { Different, Equal, BeingCompared };

    /// Of indirect objects.
    std::map<std::pair<ObjKey, ObjKey>, Result> results_;
    /// Found equal since the comparison began, maybe because of something that was still being compared.
    std::vector<std::pair<ObjKey, ObjKey>> equalSoFar_;
    bool metCycle_ = false;
    bool metDeepObject_ = false;
    EqualStreams* const known_;
};

/// The entries of a dictionary or stream by which it is compared: not what it is called among the resources, if it
/// stands at level 0, nor the length of its data, which encryption changes, nor an entry that leads to nothing.
std::vector<DictPair> significantPairs(QabObj dict, int level);

/// How the data of a stream are read for a comparison. An image codec is too slow to run just for that.
QabOpenMode comparisonMode(QabObj stream);

}  // namespace nimbrel
