// Changes to the structure of a page tree.
#pragma once

#include <nimbrel/pages.h>

#include <initializer_list>
#include <span>

namespace nimbrel {

/// US Letter, for a page that names no size.
inline constexpr QUFixedRect defaultMediaBox = {0, 792 * QUFixedOne, 612 * QUFixedOne, 0};

/// A new page object that is in no tree yet.
QabObj makePageDict(QabDoc objects, const QUFixedRect& mediaBox);

/// How many pages a kid of a node stands for: one, or those that it counts itself.
int32_t pagesBelow(QabObj kid);

/// Does nothing for a direct parent, to which nothing can refer.
void setParent(QabObj kid, QabObj parent);

/// A new node over pages or nodes, which is in no tree yet.
QabObj QDPagesNodeNew(QabDoc objects, std::span<const QabObj> kids);

/// Makes a new node over `kids` the root of the document's page tree.
QabObj makePageTreeRoot(QDDoc doc, std::initializer_list<QabObj> kids, int32_t pageCount);

enum class Side { Before, After };

/// Puts a page, or a node over several, beside another, corrects the counts above it and splits nodes that grow wide.
/// Fails when the neighbour's parent does not list it.
void QDPageTreeInsertNear(QDDoc doc, QabObj inserted, QabObj neighbour, Side side);

/// Takes pages out of their tree, together with the nodes that held nothing else.
void QDPageTreeUnlink(std::span<const QabObj> pages);

/// Writes into a page's dictionary what it inherits, so that it looks the same anywhere.
void QDPageMakeSelfContained(QDPage page);

/// Fails unless pages may be created or deleted, and uses up the allowance for one such edit.
void passPageEditGate(QDDoc doc);

/// Keeps a document's page table and page records in step with one edit of its tree. A sound table is patched; after a
/// failure, or when the tree is damaged, it is rebuilt at the end of the scope.
class PageTreeEdit {
public:
    explicit PageTreeEdit(QDDoc doc);
    ~PageTreeEdit();
    PageTreeEdit(const PageTreeEdit&) = delete;
    PageTreeEdit& operator=(const PageTreeEdit&) = delete;

    // One of these is called once the tree has been changed, and cannot fail.
    void inserted(int32_t number, std::span<const QabObj> pages);
    void erased(int32_t first, int32_t count);
    void moved(int32_t from, int32_t to);

private:
    template <class Change>
    void follow(Change change);

    QDDoc doc_;
    bool patchable_;
    bool patched_ = false;
};

}  // namespace nimbrel
