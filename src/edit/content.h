// Contents, and the elements that hold further contents or mark a place in one.
#pragma once

#include <set>
#include <unordered_set>
#include <vector>

#include "edit/element.h"
#include "edit/property_list.h"
#include "edit/wrapper.h"

struct QDEColorSpaceRec;

namespace nimbrel {

/// What a document has in the place of an object that a host has made. Calls may have changed it there. It stays in
/// that place until the host changes its own object.
struct StandIn {
    ObjKey made;
    /// Of what the host has made.
    uint32_t version;
    Ref<Wrapper> copy;
};

}  // namespace nimbrel

/// The elements of one content stream, or of a part of it, in the order in which they are painted.
struct QDEContentRec final : QDEObjectRec {
    static constexpr QDEType kind = QDETypeContent;
    QDEContentRec() : QDEObjectRec(kind) {}

    QDEContentAttrs attributes{};
    nimbrel::GapBuffer<nimbrel::Ref<QDEElementRec>> elements;
    /// Where an element was last looked for.
    mutable size_t lastFound = 0;
    /// Hosts may hand the property list of one element on to another, so the content keeps them all.
    std::vector<nimbrel::Ref<nimbrel::Bundle>> inlineObjects;
    /// What the resources put in the place of the device spaces; null for nothing.
    nimbrel::Ref<QDEColorSpaceRec> defaultGray, defaultRGB, defaultCMYK;
    /// The category and the name of each resource that the content uses.
    std::set<std::pair<QUAtom, QUAtom>> usedResources;
    /// The names that the content uses and its resources lack.
    std::unordered_set<QUAtom> missingResources;
    /// From when the content was last written into the document that has it.
    std::vector<nimbrel::StandIn> standIns;

    /// Around everything that the elements paint; noBox when that is nothing.
    QUFixedRect boundingBox() const;
    QUFixedRect boundingBox(nimbrel::FormBoxes& known) const;
    /// With copies of the elements, which share their clips and graphics states.
    nimbrel::Ref<QDEContentRec> copy() const;
    /// Puts all that another content holds in the place of its own.
    void takeOver(QDEContentRec& other);
};

struct QDEGroupRec final : QDEElementRec {
    static constexpr QDEType kind = QDETypeGroup;
    QDEGroupRec() : QDEElementRec(kind) {}

    /// May be null.
    nimbrel::Ref<QDEContentRec> content;

    QUFixedRect boundingBox() override { return content ? content->boundingBox() : nimbrel::noBox; }
    QUFixedRect contentBox(nimbrel::FormBoxes& known) override {
        return content ? content->boundingBox(known) : nimbrel::noBox;
    }
    nimbrel::Ref<QDEElementRec> copy(uint32_t flags) const override;
};

namespace nimbrel {

/// An element with a tag and perhaps a property list: a container, a place, or the mark that begins a container.
struct MarkedElement : QDEElementRec {
    QUAtom tag;
    PropertyList properties;

protected:
    MarkedElement(QDEType type, QUAtom tag, PropertyList properties)
        : QDEElementRec(type), tag(tag), properties(std::move(properties)) {}
};

}  // namespace nimbrel

/// A marked-content sequence.
struct QDEContainerRec final : nimbrel::MarkedElement {
    static constexpr QDEType kind = QDETypeContainer;
    explicit QDEContainerRec(QUAtom tag, nimbrel::PropertyList properties = {})
        : MarkedElement(kind, tag, std::move(properties)) {}

    /// Null until the container is given a content.
    nimbrel::Ref<QDEGroupRec> group;

    QDEContentRec* content() const { return group ? group->content.get() : nullptr; }
    void setContent(nimbrel::Ref<QDEContentRec> content);

    QUFixedRect boundingBox() override { return group ? group->boundingBox() : nimbrel::noBox; }
    QUFixedRect contentBox(nimbrel::FormBoxes& known) override {
        return group ? group->contentBox(known) : nimbrel::noBox;
    }
    nimbrel::Ref<QDEElementRec> copy(uint32_t flags) const override;
};

namespace nimbrel {

/// What a container or a group holds; null for any other element.
inline QDEContentRec* contentIn(QDEElementRec& element) {
    const auto* container = as<QDEContainerRec>(&element);
    const auto* group = container ? container->group.get() : as<QDEGroupRec>(&element);
    return group ? group->content.get() : nullptr;
}

}  // namespace nimbrel

/// A marked-content point.
struct QDEPlaceRec final : nimbrel::MarkedElement {
    static constexpr QDEType kind = QDETypePlace;
    explicit QDEPlaceRec(QUAtom tag, nimbrel::PropertyList properties = {})
        : MarkedElement(kind, tag, std::move(properties)) {}

    nimbrel::Ref<QDEElementRec> copy(uint32_t flags) const override { return nimbrel::copyOf(*this, flags); }
};

namespace nimbrel {

/// The beginning of a marked-content sequence whose end is missing or still to come.
struct BeginContainer final : MarkedElement {
    static constexpr QDEType kind = QDETypeBeginContainer;
    explicit BeginContainer(QUAtom tag, PropertyList properties = {})
        : MarkedElement(kind, tag, std::move(properties)) {}

    Ref<QDEElementRec> copy(uint32_t flags) const override { return copyOf(*this, flags); }
};

/// An element that is nothing but its kind: the end of a container, or the beginning or end of a group.
struct Marker final : QDEElementRec {
    explicit Marker(QDEType type) : QDEElementRec(type) {}

    Ref<QDEElementRec> copy(uint32_t flags) const override { return copyOf(*this, flags); }
};

/// An operator that no other element stands for. Its operands are not kept.
struct UnknownOperator final : QDEElementRec {
    static constexpr QDEType kind = QDETypeUnknown;
    explicit UnknownOperator(QUAtom name) : QDEElementRec(kind), name(name) {}

    const QUAtom name;

    Ref<QDEElementRec> copy(uint32_t flags) const override { return copyOf(*this, flags); }
};

}  // namespace nimbrel
