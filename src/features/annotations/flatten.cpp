// Turning the appearances of annotations into page content.
#include <nimbrel/drawing.h>

#include <algorithm>
#include <unordered_map>

#include "document/document.h"
#include "document/entries.h"
#include "document/pages/page.h"
#include "features/annotations/annotation_list.h"
#include "features/annotations/handlers.h"
#include "features/annotations/movie_appearance.h"
#include "geometry/public_types.h"
#include "support/format.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

/// A form that is narrower or lower than this is not stretched over its annotation.
constexpr QUFixed smallestFormSide = QUFixedOne / 2;

void QDAnnotRequestAppearance(QDAnnot annot) { askHandlerForAppearance(annot, nullptr, QDAppearanceForFlattening); }

QabObj QDAnnotGetNormalAppearance(QDAnnot annot) {
    const QabObj normal = get(getDict(annot, atom::AP).value_or(nullObj), atom::N);
    const std::optional<QUAtom> state = getName(annot, atom::AS);
    return state && isDict(normal) ? get(normal, *state) : normal;
}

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
    return QDAnnotGetNormalAppearance(annot);
}

/// The bounds of a form's box under its own matrix; nullopt when it has no box with an area.
std::optional<QURealRect> mappedBoxOf(QabObj form) {
    const auto numbers = asNumbers<4>(get(form, atom::BBox));
    if (!numbers) return std::nullopt;
    const auto [left, bottom, right, top] = *numbers;
    if (FloatToQUFixed(right - left) == 0 || FloatToQUFixed(top - bottom) == 0) return std::nullopt;

    const auto matrixNumbers = asNumbers<6>(get(form, atom::Matrix));
    const QURealMatrix matrix = matrixNumbers ? std::bit_cast<QURealMatrix>(*matrixNumbers) : realIdentity;
    QURealRect box = {left, top, right, bottom};
    QURealMatrixTransformRect(&box, &matrix, &box);
    return box;
}

/// The matrix that fits a form into the annotation's rectangle (ISO 32000-1, 12.5.5).
std::optional<QURealMatrix> placementOf(QDAnnot annot, QabObj form) {
    const std::optional<QURealRect> box = mappedBoxOf(form);
    if (!box) return std::nullopt;
    const float width = box->right - box->left, height = box->top - box->bottom;
    if (FloatToQUFixed(width) < smallestFormSide || FloatToQUFixed(height) < smallestFormSide) return std::nullopt;

    QUFixedRect fixedRect{};
    QDAnnotGetRect(annot, &fixedRect);
    const QURealRect rect = QUFixedRectToReal(fixedRect);
    const float sx = (rect.right - rect.left) / width, sy = (rect.top - rect.bottom) / height;
    return QURealMatrix{sx, 0, 0, sy, rect.left - sx * box->left, rect.bottom - sy * box->bottom};
}

/// Adds resources of one category to a page, under names that are a prefix and the lowest free number.
class ResourceNamer {
public:
    ResourceNamer(QDPage page, QUAtom category, const char* prefix)
        : page_(page), category_(category), prefix_(prefix) {}

    std::string add(QabObj resource) {
        const QabObj inherited = QDPageGetQabResources(page_);
        const QabObj resources = isDict(inherited) ? inherited : obtainDict(page_->object, atom::Resources);
        const QabObj entries = obtainDict(resources, category_);
        for (;;) {
            std::string name = formatted("%s%d", prefix_, nextNumber_++);
            if (isDictOrStream(get(entries, atomOf(name)))) continue;
            QabDictPut(entries, atomOf(name), resource);
            return name;
        }
    }

private:
    QDPage page_;
    QUAtom category_;
    const char* prefix_;
    int32_t nextNumber_ = 0;
};

/// The operators that draw annotations on one page. The resources that they name go into the page at once.
class FlattenedContent {
public:
    explicit FlattenedContent(QDPage page)
        : page_(page), forms_(page, atom::XObject, "AnnAp"), layers_(page, "Properties"_atom, "AnnOC") {}

    void add(QDAnnot annot) {
        const QabObj form = QDAnnotGetFlattenForm(annot, page_->rotation);
        const std::optional<QURealMatrix> fit = isStream(form) ? placementOf(annot, form) : std::nullopt;
        if (!fit) return;
        const auto layer = getDict(annot, atom::OC);
        if (layer) text_ += " /OC /" + nameOfLayer(*layer) + " BDC";
        text_ += formatted(" q %.3f 0 0 %.3f %.3f %.3f cm /%s Do Q ", fit->a, fit->d, fit->h, fit->v,
                           QDPageAddAnnotAppearance(form).c_str());
        if (layer) text_ += "EMC ";
    }

    const std::string& text() const { return text_; }

private:
    std::string QDPageAddAnnotAppearance(QabObj form) {
        QabDictPut(form, atom::Subtype, makeName(atom::Form));
        QabDictRemove(form, atom::Group);
        return forms_.add(form);
    }

    const std::string& nameOfLayer(QabObj layer) {
        std::string& name = layerNames_[ObjKey(layer)];
        // A direct dictionary stays the annotation's.
        if (name.empty())
            name =
                layers_.add(QabObjIsIndirect(layer) ? layer : QabObjCopy(layer, page_->doc->objects, /*deep=*/false));
        return name;
    }

    QDPage page_;
    ResourceNamer forms_, layers_;
    std::unordered_map<ObjKey, std::string> layerNames_;
    std::string text_;
};

/// Draws `operators` after the page's content, in the graphics state that the page starts with. The page gets an array
/// of its own, because other pages may share the one that it has.
void QDPageWrapContents(QDPage page, const std::string& operators) {
    const QabDoc doc = page->doc->objects;
    const QabObj contents = makeArray(doc, {makeStream(doc, asBytes("q "))});
    for (const QabObj part : listOf(get(page->object, atom::Contents)))
        if (isStream(part)) append(contents, part);
    const std::string closing = " Q" + operators;
    append(contents, makeStream(doc, asBytes(closing), makeDict(doc, {{atom::Filter, makeName(atom::FlateDecode)}})));
    QabDictPut(page->object, atom::Contents, contents);
}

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
    if (!content.text().empty()) {
        QDPageWrapContents(page, content.text());
        QDPageNotifyContentsDidChange(page);
    }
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
        const std::span<const QUAtom> excludedSubtypes = hostArray(excluded, excludedCount);
        std::vector<int32_t> indices;
        for (const QDFlattenEntry& entry : QDPageGetFlattenAnnotList(page, QDDrawAnnots))
            if (entry.key >= 0 && std::ranges::count(excludedSubtypes, QDAnnotGetSubtype(entry.annotation)) == 0)
                indices.push_back(entry.index);
        flatten(page, indices, skipHidden, removeMode);
    });
}
