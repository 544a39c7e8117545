// What elements name as their kids besides other elements: marked content and whole objects (ISO 32000-1, 14.7.4).
#pragma once

#include <functional>

#include "objects/access.h"

namespace nimbrel {

/// Anything that is on a page, as opposed to an element.
bool isContentItem(QabObj kid);
bool isMarkedContent(QabObj kid);
bool isObjectReference(QabObj kid);

/// The page of a kid that is on one.
QabObj QDSKidGetPage(QabObj element, QabObj kid);

/// Where marked content is: in a page's own contents or, if there is a stream, in that of a form.
struct MarkedContentPlace {
    std::optional<int32_t> mcid;
    QabObj page{}, stream{};

    MarkedContentPlace(QabObj element, QabObj kid);

    /// The stream or the page.
    QabObj holder() const { return isNull(stream) ? page : stream; }
    bool isIn(QabObj pageOrStream, int32_t id) const { return mcid == id && ObjKey(holder()) == ObjKey(pageOrStream); }
};

/// Visits the content items below a node in reading order until `visit` answers true, and then answers true as well.
bool findContentItem(QabObj node, const std::function<bool(QabObj element, QabObj kid)>& visit);

}  // namespace nimbrel
