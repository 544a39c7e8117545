// Colour spaces that a document's colour context must not keep.
#pragma once

#include <initializer_list>
#include <vector>

#include "colour/colour_context.h"

namespace nimbrel {

/// Hosts draw with objects of any document. For its scope, one document's colours may hold the spaces of another, which
/// are then forgotten: their handles may come to stand for something else.
class ForeignColors {
public:
    ForeignColors(QCColorContext& colors, QabDoc own, std::initializer_list<QabObj> objects);
    ~ForeignColors();
    ForeignColors(const ForeignColors&) = delete;
    ForeignColors& operator=(const ForeignColors&) = delete;

private:
    void forget(QabDoc foreign);

    QCColorContext& colors_;
    std::vector<QabDoc> documents_;
};

}  // namespace nimbrel
