#include "assembly/marked_containers.h"

#include <nimbrel/content_pages.h>

#include <unordered_map>

#include "document/document.h"
#include "document/pages/page.h"
#include "document/pages/page_table.h"
#include "edit/form.h"
#include "edit/images/image.h"
#include "features/structure/content_items.h"
#include "objects/access.h"

namespace nimbrel {
namespace {

/// Where the containers of one page are. Hosts may change the content at any time, so only positions are kept, and what
/// is found there is tested.
class ContainerIndex {
public:
    explicit ContainerIndex(QabObj page = nullObj) : page_(page) {}

    bool isOf(QabObj page) const { return page_ == ObjKey(page); }

    /// Reads the forms of the page only as far as it must.
    QDEContainerRec* QDSContentFindMCContainer(QDEContentRec& content, QabObj stream, int32_t mcid) {
        if (nodes_.empty()) add(content, noNode, nullObj);
        for (;;) {
            const auto found = nodeByMcid_.find({ObjKey(stream), mcid});
            if (found != nodeByMcid_.end()) {
                auto* container = as<QDEContainerRec>(elementAt(content, found->second));
                return container && mcidOf(*container) == mcid ? container : nullptr;
            }
            if (nextForm_ == forms_.size()) return nullptr;
            const size_t form = forms_[nextForm_++];
            if (QDEContentRec* inner = contentOf(elementAt(content, form))) add(*inner, form, nodes_[form].form);
        }
    }

private:
    static constexpr size_t noNode = SIZE_MAX;

    /// A container or a form.
    struct Node {
        /// What it is in; noNode for the page.
        size_t outer;
        size_t position;
        /// The stream of a form; null for a container.
        QabObj form;
    };

    struct Mark {
        ObjKey stream;
        int32_t mcid;

        bool operator==(const Mark&) const = default;
        struct Hash {
            size_t operator()(const Mark& mark) const { return std::hash<ObjKey>()(mark.stream) * 31 + mark.mcid; }
        };
    };

    static QDEContentRec* contentOf(QDEElementRec* element) {
        if (auto* form = as<QDEFormRec>(element)) return form->obtainContent().get();
        const auto* container = as<QDEContainerRec>(element);
        return container ? container->content() : nullptr;
    }

    QDEElementRec* elementAt(QDEContentRec& pageContent, size_t node) const {
        const ContentLevel level;
        const auto [outer, position, stream] = nodes_[node];
        QDEContentRec* content = outer == noNode ? &pageContent : contentOf(elementAt(pageContent, outer));
        if (!content || position >= content->elements.size()) return nullptr;
        QDEElementRec* element = content->elements[position].get();
        const auto* form = as<QDEFormRec>(element);
        return ObjKey(form ? form->xobject->object : nullObj) == ObjKey(stream) ? element : nullptr;
    }

    /// Takes in the content of the page or of a form, one level of containers after the other. Of containers with the
    /// same MCID, that on the higher level counts.
    void add(const QDEContentRec& content, size_t outer, QabObj stream) {
        struct Level {
            const QDEContentRec* content;
            size_t node;
        };
        std::vector<Level> levels = {{&content, outer}};
        for (size_t next = 0; next < levels.size(); ++next) {
            const Level level = levels[next];
            for (size_t position = 0; position < level.content->elements.size(); ++position) {
                QDEElementRec* element = level.content->elements[position].get();
                if (const auto* form = as<QDEFormRec>(element)) {
                    if (!seenForms_.insert(form->xobject->object)) continue;
                    forms_.push_back(nodes_.size());
                    nodes_.push_back({level.node, position, form->xobject->object});
                } else if (const auto* container = as<QDEContainerRec>(element)) {
                    if (const auto mcid = mcidOf(*container)) {
                        nodeByMcid_.try_emplace({ObjKey(stream), *mcid}, nodes_.size());
                        // Some files mark content in forms as if it were the page's own.
                        nodeByMcid_.try_emplace({ObjKey(nullObj), *mcid}, nodes_.size());
                    }
                    if (container->content()) levels.push_back({container->content(), nodes_.size()});
                    nodes_.push_back({level.node, position, nullObj});
                }
            }
        }
    }

    ObjKey page_;
    std::vector<Node> nodes_;
    std::unordered_map<Mark, size_t, Mark::Hash> nodeByMcid_;
    /// Forms by their nodes; those from `nextForm_` on have not been read.
    std::vector<size_t> forms_;
    size_t nextForm_ = 0;
    VisitedSet seenForms_;
};

/// Hosts ask for the content of one page after the other, perhaps on several threads.
struct LastIndex {
    std::mutex lock;
    ContainerIndex index;
};

}  // namespace

std::optional<int32_t> mcidOf(const QDEContainerRec& container) {
    const QabObj id = get(container.properties.object(), atom::MCID);
    return isInteger(id) ? asInt(id) : std::nullopt;
}

QDEContainerRec* QDSPageFindMCContainer(QabObj pageObject, QabObj stream, int32_t mcid) {
    const QDDoc doc = QDDocFromQabDoc(QabObjGetDoc(pageObject));
    const PagePtr page = acquirePage(doc, QDDocPageNumFromPageObj(doc, pageObject));
    auto& content = checked<QDEContentRec>(QDPageAcquireQDEContent(page.get()));
    const ScopeExit release([&] { QDPageReleaseQDEContent(page.get()); });

    auto& [indexLock, index] = doc->attachments.obtain<LastIndex>();
    const std::lock_guard lock(indexLock);
    if (index.isOf(pageObject))
        if (QDEContainerRec* container = index.QDSContentFindMCContainer(content, stream, mcid)) return container;
    index = ContainerIndex(pageObject);
    return index.QDSContentFindMCContainer(content, stream, mcid);
}

Loss DescribedContent::lossOf(QabObj item, const DescribedContent& before) const {
    if (!before.includes(item)) return Loss::None;
    const size_t size = sizeOf(item);
    if (size == 0) return Loss::Whole;
    return size < before.sizeOf(item) ? Loss::Part : Loss::None;
}

/// Whether that is the place of the item. In a form, it need not be there itself.
bool DescribedContent::includes(QabObj item) const {
    const QabObj stream = get(item, atom::Stm);
    return isNull(stream) ? sizeOf(item) > 0 : drawn_.contains(ObjKey(stream));
}

size_t DescribedContent::sizeOf(QabObj item) const {
    const auto sizeIn = [](const auto& sizes, const auto& key) {
        const auto found = sizes.find(key);
        return found == sizes.end() ? 0 : found->second;
    };
    if (isObjectReference(item)) return sizeIn(drawn_, ObjKey(get(item, atom::Obj)));
    const auto mcid = asInt(isInteger(item) ? item : get(item, atom::MCID));
    return mcid ? sizeIn(marks_, std::pair(ObjKey(get(item, atom::Stm)), *mcid)) : 0;
}

/// Returns the number of elements other than containers.
size_t DescribedContent::add(QDEContentRec& content, QabObj form) {
    const ContentLevel level;
    size_t size = 0;
    for (const auto& element : content.elements) {
        if (const auto* container = as<QDEContainerRec>(element.get())) {
            const size_t inside = container->content() ? add(*container->content(), form) : 0;
            if (const auto mcid = mcidOf(*container); mcid && inside > 0) marks_[{ObjKey(form), *mcid}] += inside;
            size += inside;
            continue;
        }
        ++size;
        if (auto* inner = as<QDEFormRec>(element.get())) {
            const QabObj stream = inner->xobject->object;
            // Some files mark content in forms as if it were the page's own.
            const QabObj holder = has(stream, atom::StructParents) ? stream : form;
            if (drawn_.try_emplace(ObjKey(stream), 1).second)
                attempt([&] { drawn_[ObjKey(stream)] += add(*inner->obtainContent(), holder); });
            size += drawn_[ObjKey(stream)];
        } else if (const auto* image = as<QDEImageRec>(element.get()); image && image->xobject) {
            drawn_.try_emplace(ObjKey(image->xobject->object), 1);
        }
    }
    return size;
}

}  // namespace nimbrel
