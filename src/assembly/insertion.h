// What the steps of an insertion of pages share.
#pragma once

#include <nimbrel/assembly.h>

#include <vector>

#include "document/document.h"
#include "objects/cross_copy.h"

namespace nimbrel {

/// A widget annotation of an inserted page.
struct InsertedWidget {
    QabObj source;
    /// What stands for it in the destination's form. A widget without a copy is left off its page.
    QabObj copy{};
};

struct InsertedPage {
    /// The page's number in the source, and its dictionary; null for a page that cannot be read.
    int32_t number;
    QabObj source;
    /// The new page, which is empty until the pages are copied.
    QabObj copy;
    /// Set when an earlier page of the insertion has the same source. References to the source lead to that one.
    bool isRepeated = false;
    /// Set when an earlier page has the same array of annotations. Its copy serves both.
    bool sharesAnnotations = false;
    /// In the order of the page's annotations. Those of a shared array are with the first page that has it.
    std::vector<InsertedWidget> widgets{};
};

/// Whether a member of `dict` leads to something that may stay behind: a destination that has a name, an element of the
/// logical structure, an article, another annotation, or the fields that an action names.
bool isOpenLink(QabObj dict, const DictPair& member);

struct Insertion {
    QDDoc destination;
    QDDoc source;
    /// The number of the page that the new ones follow, or -1.
    int32_t after;
    uint16_t flags;
    DocPtr openDestination = keepOpen(destination), openSource = keepOpen(source);
    std::vector<InsertedPage> pages{};
    /// Knows every new page before anything is copied.
    QDCopyTable copies{destination->objects, isOpenLink};

    bool has(uint16_t flag) const { return flags & flag; }
};

}  // namespace nimbrel
