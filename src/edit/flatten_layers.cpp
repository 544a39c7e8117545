// Removes hidden layers from a content, and makes those that show ordinary content.
#include <unordered_map>

#include "edit/form.h"
#include "edit/layers.h"
#include "objects/access.h"

namespace nimbrel {
namespace {

class LayerFlattener {
public:
    explicit LayerFlattener(QDOCContext context) : context_(context) {}

    enum class Outcome { Unchanged, Changed, HasLost, Hidden };

    /// HasLost when something has gone from the content or from a form in it.
    Outcome flatten(QDEContentRec& content) {
        const ContentLevel level;
        const LossWatch losses;
        // Nothing is removed before all elements have been looked at, which may fail.
        std::vector<bool> hidden;
        Outcome result = Outcome::Unchanged;
        for (const auto& element : content.elements) {
            const Outcome outcome = visit(*element);
            hidden.push_back(outcome == Outcome::Hidden);
            result = std::max(result, std::min(outcome, Outcome::HasLost));
        }
        losses.check();
        for (size_t index = hidden.size(); index-- > 0;)
            if (hidden[index]) content.elements.erase(index);
        return result;
    }

private:
    Outcome visit(QDEElementRec& element) {
        if (auto* container = as<QDEContainerRec>(&element)) return visitContainer(*container);
        const QabObj layer = layerOf(element);
        if (!isLayerVisible(layer, context_)) return Outcome::Hidden;
        if (!isNull(layer)) QDEElementRemoveOCMD(&element);
        const bool hasLost = as<QDEFormRec>(&element) && hasFormLost(static_cast<QDEFormRec&>(element));
        return hasLost ? Outcome::HasLost : isNull(layer) ? Outcome::Unchanged : Outcome::Changed;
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
        const Outcome inside = container.content() ? flatten(*container.content()) : Outcome::Unchanged;
        if (inside == Outcome::HasLost) {
            if (container.content()->elements.empty()) return Outcome::Hidden;
            // These would go on saying what has been hidden.
            container.properties = container.properties.without({atom::ActualText, "E"_atom});
        }
        return isLayer ? std::max(inside, Outcome::Changed) : inside;
    }

    /// The content of a form is the same wherever it is drawn, even within itself.
    bool hasFormLost(QDEFormRec& form) {
        const ObjKey stream(form.xobject->object);
        const auto [known, isNew] = formsWithLosses_.try_emplace(stream, false);
        if (!isNew) return known->second;
        const Ref<QDEContentRec> content = form.obtainContent();
        const Outcome outcome = flatten(*content);
        if (outcome != Outcome::Unchanged) QDEFormUpdateFromContent(form, *content, /*newBox=*/false);
        return formsWithLosses_[stream] = outcome == Outcome::HasLost;
    }

    QDOCContext context_;
    std::unordered_map<ObjKey, bool> formsWithLosses_;
};

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUBool QDEContentFlattenOC(QDEContent content, QDOCContext context) {
    return attempt([&] { LayerFlattener(context).flatten(checked<QDEContentRec>(content)); }) == 0;
}
