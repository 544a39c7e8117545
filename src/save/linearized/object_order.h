// Sorts a document's objects into the groups of a linearized file. An object may be in more than one list.
#pragma once

#include "save/linearized/collector.h"
#include "save/linearized/layout.h"
#include "save/linearized/progress_ticker.h"

namespace nimbrel {

struct PageObjects {
    /// The page object first, then its annotations, contents, images and forms.
    QDSaveIdList own;
    /// Fonts and other resources, widgets, and what several pages would call their own.
    QDSaveIdList shareable;
    /// 0 for none.
    uint32_t thumbnail = 0;
    /// The shareable objects, and what they reach among the shared objects and the first page's.
    QDSaveIdList sharedReferences;
};

struct ObjectOrder {
    std::vector<PageObjects> pages;
    /// The shareable objects of the later pages that the first page does not have.
    QDSaveIdList shared;

    // What a viewer needs on opening the document.
    QDSaveIdList documentLevel;
    QDSaveIdList nameTrees;

    // What it fetches on demand.
    QDSaveIdList form;
    QDSaveIdList outlines;
    QDSaveIdList thumbnailContents;
    QDSaveIdList threads;
    QDSaveIdList destinations;
    QDSaveIdList structure;
    QDSaveIdList pageLabels;
    QDSaveIdList pageTree;
    /// The Info dictionary first; it ends with whatever belongs nowhere else.
    QDSaveIdList info;

    // For the hint tables only.
    QDSaveIdList widgets;
    QDSaveIdList sharedByStructure;
};

struct OrderRequest {
    QabDoc objects;
    Layout layout;
    std::span<const QabObj> pages;
    /// Null if the file is to have none.
    QabObj info;
    /// Objects that have a fixed place, as the catalog has, and go into no list.
    std::span<const QabObj> placedElsewhere;
};

/// Also cuts the outline's destinations that lead to no page of the document.
ObjectOrder orderObjects(const OrderRequest& request, ProgressTicker& progress);

}  // namespace nimbrel
