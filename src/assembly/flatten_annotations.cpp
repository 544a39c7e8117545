// Turning the appearances of annotations into page content.
#include <nimbrel/drawing.h>

#include <algorithm>

#include "assembly/clean_up.h"
#include "content/interpreter/inline_image.h"
#include "content/page/page_draw.h"
#include "document/document.h"
#include "document/entries.h"
#include "document/number_arrays.h"
#include "document/pages/page.h"
#include "document/resources/resource_namer.h"
#include "document/resources/resource_parts.h"
#include "edit/page_contents.h"
#include "edit/page_resources.h"
#include "features/annotations/annotation_list.h"
#include "features/annotations/appearance.h"
#include "objects/copy.h"
#include "objects/write/operator_writer.h"
#include "support/call_bounds.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

/// A form that is narrower or lower than this is not stretched over its annotation.
constexpr float smallestFormSide = 0.5f;

/// The matrix that fits a form into the annotation's rectangle; nullopt for nothing to draw.
std::optional<FloatMatrix> placementOf(QDAnnot annot, QabObj form, int32_t rotation) {
    const std::optional<YRipRect> box = isStream(form) ? appearanceBox(form) : std::nullopt;
    if (!box || box->width() < smallestFormSide || box->height() < smallestFormSide) return std::nullopt;
    return appearanceFit(annot, form, rotation);
}

/// How many q of the page's content have no Q. Nothing when a fault in the content would hide what follows it.
std::optional<size_t> countOpenSaves(QDPage page) {
    const LossWatch losses;
    size_t open = 0;
    const QUErrorCode fault = attempt([&] {
        int openBrackets = 0;
        ContentReader content(get(page->object, atom::Contents));
        for (ContentToken token = content.next(); token.kind != ContentToken::Kind::End; token = content.next()) {
            if (token.isKeyword("q")) ++open;
            // Some viewers show nothing behind a Q too many.
            if (token.isKeyword("Q")) require(open-- > 0, error::InvalidObject);
            if (token.isKeyword("[") || token.isKeyword("<<")) ++openBrackets;
            if (token.isKeyword("]") || token.isKeyword(">>")) --openBrackets;
            if (!token.isKeyword("BI")) continue;
            const auto image = readInlineImage(content, page->doc->objects, QDPageGetQabResources(page));
            require(!image || image->data.size() >= image->layout.dataSize, error::ExpectedEI);
        }
        QDDrawCallbacks drawNothing;
        const PlayResult result = QDContentContext(contentSourceOf(page), drawNothing).execute();
        require(openBrackets <= 0 && result == PlayResult::Finished, error::InvalidObject);
    });
    losses.check();
    return fault == 0 ? std::optional(open) : std::nullopt;
}

/// The operators that draw annotations on one page.
class FlattenedContent {
public:
    FlattenedContent(QDPage page, CleanUp& cleanUp)
        : page_(page), cleanUp_(cleanUp), names_(QDPageGetQabResources(page), [page](QabObj resource) {
              // A direct dictionary stays the annotation's.
              return QabObjIsIndirect(resource) ? resource : QabObjCopy(resource, page->doc->objects, /*deep=*/false);
          }) {}

    void add(QDAnnot annot) {
        const int16_t rotation = geometryOf(page_).rotation;
        const QabObj form =
            shownFormOf(annot, {.handlerMode = QDAppearanceForFlattening, .moviePosters = true, .rotation = rotation});
        const std::optional<FloatMatrix> fit = placementOf(annot, form, rotation);
        if (!fit) return;
        const auto layer = getDict(annot, atom::OC);
        if (layer) operators_.beginMarked(atom::OC, names_.nameOf("Properties"_atom, "AnnOC", *layer));
        operators_.save().concat(*fit).invoke(QDPageAddAnnotAppearance(form)).restore();
        if (layer) operators_.endMarked();
    }

    /// Reads the page's own content, which may take too long, and changes nothing.
    void prepare() {
        if (operators_.empty()) return;
        openSaves_ = countOpenSaves(page_);
        if (!openSaves_) formerContents_ = contentsAsForm();
    }

    /// Draws all that was added after the page's content.
    void putOnPage() {
        if (operators_.empty()) return;
        if (openSaves_)
            QDPageWrapContents(*openSaves_);
        else
            drawContentsAsForm();
        QDPageNotifyContentsDidChange(page_);
    }

private:
    /// Annotations that stay may have the same appearance, here and on other pages. So the page gets a copy.
    QUAtom QDPageAddAnnotAppearance(QabObj appearance) {
        const QabObj form = ownCopyOf(appearance, copies_);
        // The page's own resources may move into a form, with its contents.
        giveBorrowedResources(form, {QDPageGetQabResources(page_)});
        QabDictPut(form, atom::Subtype, makeName(atom::Form));
        QabDictRemove(form, atom::Group);
        return names_.nameOf(atom::XObject, "AnnAp", form);
    }

    /// The new content starts in the graphics state that the page starts with. The page gets an array of its own,
    /// because other pages may share the one that it has.
    void QDPageWrapContents(size_t openSaves) {
        const QabObj inherited = QDPageGetQabResources(page_);
        names_.putInto(isDict(inherited) ? inherited : obtainDict(page_->object, atom::Resources));
        // The content may end in a comment.
        std::string operators = "\nQ ";
        while (openSaves-- > 0) operators += "Q ";
        const QabObj contents = makeArray(page_->doc->objects, {makeStream(page_->doc->objects, asBytes("q "))});
        for (const QabObj part : listOf(get(page_->object, atom::Contents)))
            if (isStream(part)) append(contents, part);
        append(contents, deflated(operators + operators_.text()));
        QabDictPut(page_->object, atom::Contents, contents);
    }

    QabObj contentsAsForm() const {
        const QabDoc objects = page_->doc->objects;
        const QUFixedRect mediaBox = geometryOf(page_).mediaBox;
        Bytes data;
        for (const QabObj part : listOf(get(page_->object, atom::Contents))) {
            const Bytes bytes = decodeContent(part).bytes;
            data.insert(data.end(), bytes.begin(), bytes.end());
            data.push_back('\n');
        }
        return deflated(asText(data), {{atom::Type, makeName(atom::XObject)},
                                       {atom::Subtype, makeName(atom::Form)},
                                       {atom::BBox, QDFixedRectToArray(objects, &mediaBox)},
                                       {atom::Resources, QabObjCopyDirect(objects, QDPageGetQabResources(page_))}});
    }

    /// A fault in a form ends that form alone.
    void drawContentsAsForm() {
        handDownResources(page_->object, nullObj);
        OperatorWriter contents;
        contents.invoke(names_.nameOf(atom::XObject, "Content", formerContents_));
        const QabObj newResources = makeDict(page_->doc->objects);
        names_.putInto(newResources);
        const QabObj newContents = deflated(contents.text() + operators_.text());
        exchangeContents(page_, newContents, newResources);
        cleanUp_.moveContents(page_->object, formerContents_);
    }

    QabObj deflated(std::string_view data, std::initializer_list<DictPair> entries = {}) const {
        const QabObj dict = makeDict(page_->doc->objects, entries);
        QabDictPut(dict, atom::Filter, makeName(atom::FlateDecode));
        return makeStream(page_->doc->objects, asBytes(data), dict);
    }

    QDPage page_;
    CleanUp& cleanUp_;
    OwnCopies copies_;
    ResourceNamer names_;
    /// A scale may have to fit thousands of units into a few points.
    OperatorWriter operators_{{.decimals = OperatorWriter::asFloat}};
    std::optional<size_t> openSaves_;
    QabObj formerContents_ = nullObj;
};

std::vector<QabObj> annotationsToRemove(QDPage page, std::span<const int32_t> indices, uint16_t mode) {
    std::vector<QabObj> leaving;
    if (mode == QDFlattenRemoveAll) leaving = elementsOf(get(page->object, atom::Annots));
    if (mode == QDFlattenRemoveListed)
        for (const int32_t index : indices) leaving.push_back(QDPageGetAnnot(page, index));
    return leaving;
}

void flatten(QDPage page, std::span<const int32_t> indices, bool skipHidden, uint16_t removeMode) {
    if (indices.empty()) return;
    CleanUp cleanUp(page->doc);
    cleanUp.begin();
    FlattenedContent content(page, cleanUp);
    for (const int32_t index : indices) {
        const QDAnnot annot = QDPageGetAnnot(page, index);
        const bool isHidden = QDAnnotGetFlags(annot) & (QDAnnotHidden | QDAnnotNoView);
        if (!(isHidden && skipHidden)) content.add(annot);
    }
    content.prepare();
    cleanUp.removeAnnotations(page, annotationsToRemove(page, indices, removeMode), [&] { content.putOnPage(); });
    cleanUp.finish();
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
