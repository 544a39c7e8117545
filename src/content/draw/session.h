// The state of one draw that outlasts its single streams.
#pragma once

#include "content/context.h"
#include "content/draw/timings.h"
#include "content/nesting.h"
#include "features/layers/visibility.h"
#include "render/frontend/draw_params.h"

namespace nimbrel {

class DrawnFonts;

/// Lets a draw paint only what comes before, or only what comes after, the form of a given name, and never that form.
struct PassFilter {
    enum Kind : uint32_t { Everything = 0, AfterTarget = 2, BeforeTarget = 3 };

    Kind kind = Everything;
    QUAtom target = QUAtomNull;
    /// What the page's own resources call so. Without it, any form of that name is the target.
    QabObj form{};
    bool targetFound = false;

    bool isTarget(QUAtom name, QabObj object) const {
        return isNull(form) ? name == target : ObjKey(object) == ObjKey(form);
    }
    bool accepts() const { return kind == AfterTarget ? targetFound : kind != BeforeTarget || !targetFound; }
};

/// What all streams of one draw share. It must outlive the draw's renderer, which calls back into it for patterns
/// and soft masks.
struct DrawSession {
    /// Whether the content that is being played is to be painted.
    bool contentShows() const { return passFilter.accepts() && QDOCContextContentIsVisible(ocContext.get()); }
    /// The same for a form, an image or an annotation, which may belong to a layer itself.
    bool objectShows(QabObj object) const { return passFilter.accepts() && isXObjectShown(ocContext.get(), object); }

    QabDoc doc = nullptr;
    AbortPoll poll;
    DrawClient client;
    /// The draw's own copy; null shows everything.
    OCContextPtr ocContext;
    PassFilter passFilter;
    /// For targets that cannot blend: what is opaque but has a blend mode is painted half transparent.
    bool approximateBlending = false;

    NestingContext nesting;
    std::shared_ptr<DrawnFonts> fonts;  ///< See QDTextShow.
    /// How often the content of each tiling pattern was run for a single tile.
    std::unordered_map<ObjKey, int64_t> tilesRun;
    DrawTimings timings;
};

}  // namespace nimbrel
