// Gives each object of a linearized file its one place and its new number.
//
// The later pages and the groups are numbered from 1 in the order of the file. The linearization dictionary and all
// that follows it up to the end of the first page take the highest numbers.
#pragma once

#include "save/body_writer.h"
#include "save/linearized/object_order.h"

namespace nimbrel {

/// Objects that lie together in the file under consecutive numbers: the plain ones, then the object streams.
struct Section {
    std::vector<QabObj> plain;
    /// The members of the object streams, which are numbered elsewhere.
    std::vector<QabObj> packed;
    uint32_t firstNumber = 0;

    uint32_t firstStreamNumber() const { return firstNumber + uint32_t(plain.size()); }
    uint32_t endNumber() const { return firstStreamNumber() + objectStreamsFor(packed.size()); }
    uint32_t count() const { return endNumber() - firstNumber; }
};

struct NumberPlan {
    /// The sections behind the last page, in the order of the file.
    enum Group {
        Shared,
        Form,
        Outlines,
        Thumbnails,
        ThumbnailContents,
        Threads,
        Destinations,
        Structure,
        PageLabels,
        Metadata,
        InfoAndPageTree,
        groupCount
    };

    /// The new number of each old one; 0 for an object that is not written.
    std::vector<uint32_t> numberMap;

    /// The Encrypt dictionary with what it refers to. It follows the catalog.
    Section security;
    /// What a viewer needs on opening.
    Section opening;
    Section firstPage;
    std::vector<Section> laterPages;
    std::array<Section, groupCount> groups;

    uint32_t linearizationNumber = 0;
    uint32_t hintNumber = 0;
    /// Where the packed objects of the later pages and the groups begin; they end at the linearization dictionary.
    uint32_t firstPackedNumber = 0;
    /// The cross-reference streams; 0 where the layout has none. A hybrid file has only the first.
    uint32_t firstXrefNumber = 0;
    uint32_t mainXrefNumber = 0;
    /// One more than the highest number.
    uint32_t size = 0;
};

NumberPlan planNumbers(const OrderRequest& request, const ObjectOrder& order);

}  // namespace nimbrel
