// Turning the appearances of annotations into page content.
#include <nimbrel/drawing.h>

#include <algorithm>

#include "content/interpreter/inline_image.h"
#include "document/document.h"
#include "document/entries.h"
#include "document/page_work.h"
#include "document/pages/page.h"
#include "document/resources/resource_namer.h"
#include "features/annotations/annotation_list.h"
#include "features/annotations/appearance.h"
#include "features/annotations/handlers.h"
#include "features/annotations/movie_appearance.h"
#include "objects/write/operator_writer.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

/// A form that is narrower or lower than this is not stretched over its annotation.
constexpr float smallestFormSide = 0.5f;

void QDAnnotRequestAppearance(QDAnnot annot) { askHandlerForAppearance(annot, nullptr, QDAppearanceForFlattening); }

QabObj movieFormOf(QDAnnot annot, int32_t rotation) {
    const auto movie = getDict(annot, atom::Movie);
    if (!movie) return nullObj;
    if (!getStream(*movie, atom::Poster)) QDAnnotRequestAppearance(annot);
    return QDAnnotBuildDefaultAppearance(annot, rotation);
}

/// Anything but a stream means that there is nothing to draw.
QabObj QDAnnotGetFlattenForm(QDAnnot annot, int32_t rotation) {
    if (QDAnnotGetSubtype(annot) == atom::Movie) return movieFormOf(annot, rotation);
    if (!getDict(annot, atom::AP)) QDAnnotRequestAppearance(annot);
    return normalAppearanceOf(annot);
}

/// The matrix that fits a form into the annotation's rectangle; nullopt for nothing to draw.
std::optional<FloatMatrix> placementOf(QDAnnot annot, QabObj form, int32_t rotation) {
    const std::optional<YRipRect> box = isStream(form) ? appearanceBox(form) : std::nullopt;
    if (!box || box->width() < smallestFormSide || box->height() < smallestFormSide) return std::nullopt;
    return appearanceFit(annot, form, rotation);
}

/// How many q of the page's content have no Q, up to its end or to the first fault.
size_t countOpenSaves(QDPage page) {
    const WorkBudget budget(workAllowedFor(page->doc->objects));
    size_t open = 0;
    attempt([&] {
        ContentReader content(get(page->object, atom::Contents));
        for (ContentToken token = content.next(); token.kind != ContentToken::Kind::End; token = content.next()) {
            if (token.isKeyword("q")) ++open;
            if (token.isKeyword("Q") && open > 0) --open;
            if (token.isKeyword("BI")) readInlineImage(content, page->doc->objects, QDPageGetQabResources(page));
        }
    });
    budget.check();
    return open;
}

/// The operators that draw annotations on one page.
class FlattenedContent {
public:
    explicit FlattenedContent(QDPage page)
        : page_(page), names_(QDPageGetQabResources(page), [page](QabObj resource) {
              // A direct dictionary stays the annotation's.
              return QabObjIsIndirect(resource) ? resource : QabObjCopy(resource, page->doc->objects, /*deep=*/false);
          }) {}

    void add(QDAnnot annot) {
        const QabObj form = QDAnnotGetFlattenForm(annot, page_->rotation);
        const std::optional<FloatMatrix> fit = placementOf(annot, form, page_->rotation);
        if (!fit) return;
        const auto layer = getDict(annot, atom::OC);
        if (layer) operators_.beginMarked(atom::OC, names_.nameOf("Properties"_atom, "AnnOC", *layer));
        operators_.save().concat(*fit).invoke(QDPageAddAnnotAppearance(form)).restore();
        if (layer) operators_.endMarked();
    }

    /// Draws all that was added after the page's content.
    void putOnPage() {
        if (operators_.empty()) return;
        const QabObj inherited = QDPageGetQabResources(page_);
        names_.putInto(isDict(inherited) ? inherited : obtainDict(page_->object, atom::Resources));
        QDPageWrapContents();
        QDPageNotifyContentsDidChange(page_);
    }

private:
    QUAtom QDPageAddAnnotAppearance(QabObj form) {
        QabDictPut(form, atom::Subtype, makeName(atom::Form));
        QabDictRemove(form, atom::Group);
        return names_.nameOf(atom::XObject, "AnnAp", form);
    }

    /// The new content starts in the graphics state that the page starts with. The page gets an array of its own,
    /// because other pages may share the one that it has.
    void QDPageWrapContents() {
        const QabDoc doc = page_->doc->objects;
        std::string operators = " Q ";
        for (size_t open = countOpenSaves(page_); open > 0; --open) operators += "Q ";
        operators += operators_.text();
        const QabObj contents = makeArray(doc, {makeStream(doc, asBytes("q "))});
        for (const QabObj part : listOf(get(page_->object, atom::Contents)))
            if (isStream(part)) append(contents, part);
        append(contents,
               makeStream(doc, asBytes(operators), makeDict(doc, {{atom::Filter, makeName(atom::FlateDecode)}})));
        QabDictPut(page_->object, atom::Contents, contents);
    }

    QDPage page_;
    ResourceNamer names_;
    OperatorWriter operators_{{.decimals = 3, .padded = true}};
};

void QDPageRemoveFlattenedAnnots(QDPage page, std::span<const int32_t> indices, uint16_t mode) {
    if (mode != QDFlattenRemoveAll && mode != QDFlattenRemoveListed) return;
    VisitedSet listed;
    for (const int32_t index : indices) {
        const QDAnnot annot = QDPageGetAnnot(page, index);
        listed.insert(annot);
        if (const auto popup = getDict(annot, atom::Popup)) listed.insert(*popup);
    }
    // From the end, so that the indices still to come hold and little has to move.
    for (int32_t index = QDPageGetNumAnnots(page); index-- > 0;)
        if (mode == QDFlattenRemoveAll || listed.contains(QDPageGetAnnot(page, index))) QDPageRemoveAnnot(page, index);
}

void flatten(QDPage page, std::span<const int32_t> indices, bool skipHidden, uint16_t removeMode) {
    if (indices.empty()) return;
    FlattenedContent content(page);
    for (const int32_t index : indices) {
        const QDAnnot annot = QDPageGetAnnot(page, index);
        const bool isHidden = QDAnnotGetFlags(annot) & (QDAnnotHidden | QDAnnotNoView);
        if (!(isHidden && skipHidden)) content.add(annot);
    }
    content.putOnPage();
    QDPageRemoveFlattenedAnnots(page, indices, removeMode);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDPageAnnotationFlatten(QDPage page, const int32_t* indices, int32_t count, QUBool skipHidden,
                             uint16_t removeMode) {
    guarded([&] {
        require(page != nullptr);
        flatten(page, hostArray(indices, count), skipHidden, removeMode);
    });
}

void QDPageAnnotationFlattenAll(QDPage page, const QUAtom* excluded, int32_t excludedCount, QUBool skipHidden,
                                uint16_t removeMode) {
    guarded([&] {
        require(page != nullptr);
        const std::span<const QUAtom> excludedSubtypes = hostArray(excluded, excludedCount);
        std::vector<int32_t> indices;
        for (const QDFlattenEntry& entry : QDPageGetFlattenAnnotList(page, QDDrawAnnots))
            if (entry.key >= 0 && std::ranges::count(excludedSubtypes, QDAnnotGetSubtype(entry.annotation)) == 0)
                indices.push_back(entry.index);
        flatten(page, indices, skipHidden, removeMode);
    });
}
