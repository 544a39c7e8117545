// Keeping the structure tree sound when pages, annotations or contents leave the document.
#pragma once

#include <functional>
#include <span>
#include <unordered_map>
#include <vector>

#include "objects/access.h"

namespace nimbrel {

class LeavingObjects;
class ParentRemoval;

/// How much of a content item has left its page.
enum class Loss { None, Part, Whole };

/// The elements of a structure tree by the pages, annotations and XObjects that they refer to. Whatever leaves takes
/// along the elements that have no other kids. Others that are left without content lose their texts, and those that
/// keep some content lose what stands for the content word by word.
class PageReferences {
public:
    /// Reads the whole tree, and takes kids out of it that are null.
    explicit PageReferences(QabObj root);

    /// Removes all that lies on the given pages from the tree, and the given annotations.
    void QDSElementRemovePageRefs(std::span<const QabObj> deletedPages, std::span<const QabObj> deletedAnnots);

    /// For a page that has lost marked content, forms or images.
    void removeContents(QabObj page, const std::function<Loss(QabObj item)>& lossOf);

    /// For pages that get other contents, which may say the same. Only the old forms and images go.
    void exchangeContents(std::span<const QabObj> pages);

    /// For a page whose own marked content is in a form now.
    void moveContents(QabObj page, QabObj form);

    using ItemTest = std::function<bool(QabObj element, QabObj item)>;

private:
    using LossOfItem = std::function<Loss(QabObj element, QabObj item)>;

    void add(QabObj place, QabObj element);
    bool isBelowRoot(QabObj element) const;
    enum class Texts { Go, Stay };
    /// Takes out the items that are lost and what is `leaving`, and the texts that stood for them. It looks at the
    /// elements that refer to `places`.
    void remove(std::span<const QabObj> places, const LeavingObjects& leaving, const LossOfItem& lossOf,
                ParentRemoval& parents, Texts texts = Texts::Go) const;
    /// Takes what stands for its content word by word off an element and off those that it is in, up to one of
    /// `examined`.
    void forgetWording(QabObj element, VisitedSet& examined) const;
    /// Takes all texts off elements below which no item is left, and off the elements that they are in.
    void forgetTexts(std::span<const QabObj> elements, const ItemTest& isLeft) const;
    /// Removes those that have no kids. Kids of the root stay.
    void removeEmpty(std::vector<QabObj> elements) const;

    QabObj root_;
    std::unordered_map<ObjKey, std::vector<QabObj>> elements_;
};

}  // namespace nimbrel
