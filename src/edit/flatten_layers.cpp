// Removes hidden layers from a content, and makes those that show ordinary content.
#include "edit/form.h"
#include "edit/layers.h"
#include "objects/access.h"

namespace nimbrel {
namespace {

class LayerFlattener {
public:
    explicit LayerFlattener(QDOCContext context) : context_(context) {}

    /// Returns whether anything has changed.
    bool flatten(QDEContentRec& content) {
        const ContentLevel level;
        // Nothing is removed before all elements have been looked at, which may fail.
        std::vector<bool> hidden;
        bool changed = false;
        for (const auto& element : content.elements) {
            const Outcome outcome = visit(*element);
            hidden.push_back(outcome == Outcome::Hidden);
            changed |= outcome != Outcome::Unchanged;
        }
        for (size_t index = hidden.size(); index-- > 0;)
            if (hidden[index]) content.elements.erase(index);
        return changed;
    }

private:
    enum class Outcome { Unchanged, Changed, Hidden };

    Outcome visit(QDEElementRec& element) {
        if (auto* container = as<QDEContainerRec>(&element)) return visitContainer(*container);
        const QabObj layer = layerOf(element);
        if (!isLayerVisible(layer, context_)) return Outcome::Hidden;
        if (!isNull(layer)) QDEElementRemoveOCMD(&element);
        if (auto* form = as<QDEFormRec>(&element)) visitForm(*form);
        return isNull(layer) ? Outcome::Unchanged : Outcome::Changed;
    }

    Outcome visitContainer(QDEContainerRec& container) {
        const bool isMarked = container.tag == atom::OC;
        const QabObj layer = container.properties.object();
        const bool isLayer = isMarked && isLayerDict(layer);
        if (isMarked && !isLayer) return Outcome::Unchanged;
        if (isLayer) {
            if (!isLayerVisible(layer, context_)) return Outcome::Hidden;
            container.properties = {};
        }
        const bool changed = container.content() && flatten(*container.content());
        return isLayer || changed ? Outcome::Changed : Outcome::Unchanged;
    }

    /// The content of a form is the same wherever it is drawn, even within itself.
    void visitForm(QDEFormRec& form) {
        if (!forms_.insert(form.xobject->object)) return;
        const Ref<QDEContentRec> content = form.obtainContent();
        if (flatten(*content)) QDEFormUpdateFromContent(form, *content, /*newBox=*/false);
    }

    QDOCContext context_;
    VisitedSet forms_;
};

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUBool QDEContentFlattenOC(QDEContent content, QDOCContext context) {
    return attempt([&] { LayerFlattener(context).flatten(checked<QDEContentRec>(content)); }) == 0;
}
