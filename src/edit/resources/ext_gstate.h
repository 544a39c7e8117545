// Extended graphics states and soft masks.
#pragma once

#include <nimbrel/geometry.h>

#include <optional>
#include <string>
#include <unordered_map>

#include "edit/wrapper.h"

/// Stands for an ExtGState dictionary.
struct QDEExtGStateRec final : nimbrel::Wrapper {
    static constexpr QDEType kind = QDETypeExtGState;
    explicit QDEExtGStateRec(QabObj dictionary) : Wrapper(kind, dictionary) {}

    /// The matrix that the soft mask was set under, which is the space that its form is drawn in. None when there is no
    /// soft mask, or when it comes from a host: it then lies in the space of the content. Such a wrapper is not shared
    /// through the cache, because pages set one mask in several places.
    std::optional<QURealMatrix> maskMatrix;
};

/// Stands for a soft-mask dictionary or the name None.
struct QDESoftMaskRec final : nimbrel::Wrapper {
    static constexpr QDEType kind = QDETypeSoftMask;
    explicit QDESoftMaskRec(QabObj object) : Wrapper(kind, object) {}
};

namespace nimbrel {

/// Follows the extended graphics state through the gs operators of one content, in which equal states are one object.
class ExtGStateMerger {
public:
    /// What is in force after `dictionary` was set under the matrix `ctm`. `current` is null or was returned before.
    Ref<QDEExtGStateRec> QDEExtGStateMerge(const Ref<QDEExtGStateRec>& current, QabObj dictionary,
                                           const QURealMatrix& ctm);

private:
    Ref<QDEExtGStateRec> stateOf(QabObj dictionary, const std::optional<QURealMatrix>& maskMatrix);
    Ref<QDEExtGStateRec> mergedState(const QDEExtGStateRec& current, QabObj dictionary,
                                     const std::optional<QURealMatrix>& maskMatrix);

    using States = std::unordered_map<std::string, Ref<QDEExtGStateRec>>;
    /// By the state before, the dictionary, and the matrix of its mask.
    States steps_;
    /// By the text of the dictionary and the matrix of its mask.
    States merged_;
};

}  // namespace nimbrel
