// What else has to go when pages, annotations or contents leave a document: the fields without a widget, the elements
// of the structure without content, and every text that stands for what has left.
#pragma once

#include <nimbrel/pages.h>

#include <functional>
#include <span>
#include <vector>

#include "assembly/remembered.h"
#include "features/structure/page_references.h"

namespace nimbrel {

class AnnotationUses;

/// Lasts for one operation. What it has read of the whole document serves the next one too, unless something else has
/// changed the links between objects meanwhile.
///
///     CleanUp cleanUp(doc);
///     cleanUp.begin();
///     cleanUp.removeAnnotations(page, annots);
///     cleanUp.finish();
class CleanUp {
public:
    explicit CleanUp(QDDoc doc);
    /// To be called after the host has been told of the operation, since it may change the document then.
    void begin();

    /// The annotations that nothing may lead to any more without `pages`. Those that are on other pages too stay.
    std::vector<QabObj> annotationsLeavingWith(std::span<const QabObj> pages);

    /// Takes out whatever depends on pages, and on annotations that are on no other page. To be called before these
    /// leave: without the memory for it, it fails, and the next attempt still finds the rest.
    void forget(std::span<const QabObj> pages, std::span<const QabObj> annots);

    /// Takes annotations off a page, with their pop-ups, and destroys those that are on no other. Before that,
    /// `replaceThem` puts there what is to show in their place.
    void removeAnnotations(QDPage page, std::span<const QabObj> annots, const std::function<void()>& replaceThem = {});

    /// For a page whose contents have lost items of the structure tree, or parts of them.
    void removeContents(QabObj page, const std::function<Loss(QabObj item)>& lossOf);

    /// For pages that get other contents.
    void exchangeContents(std::span<const QabObj> pages);

    /// For a page whose contents a form draws now, and nothing else does.
    void moveContents(QabObj page, QabObj form);

    /// Ends an operation that has not failed.
    void finish();

private:
    AnnotationUses& annotationUses();
    /// Null for a document without a structure tree.
    PageReferences* structure();
    /// Null also for a damaged one, which cannot keep anything in the document. Fails if it cannot be read for now.
    PageReferences* readStructure();

    QDDoc doc_;
    Remembered<AnnotationUses>& annotationUses_;
    Remembered<PageReferences>& references_;
};

}  // namespace nimbrel
