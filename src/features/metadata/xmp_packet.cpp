/*
 * Parses a packet into an XML tree and reads and edits its properties through an index. The
 * constructor fills two maps, one from property names to nodes, one from namespaces to the
 * description that takes new properties. Setting a value picks the form that the schema wants,
 * gets a single node from prepareProperty and fills it. Tree, maps and text must agree: whatever
 * adds or removes a property node updates the index, and a completed change clears the text, which
 * is serialized again on demand.
 */
#include "features/metadata/xmp_packet.h"

#include <algorithm>

#include "features/metadata/packet_text.h"
#include "features/metadata/schemas.h"
#include "support/ascii.h"
#include "support/error.h"

namespace nimbrel {
namespace {

/// How the schema wants a property that is an array to be written.
struct ArrayForm {
    std::string_view container;
    /// Whether a value may hold several items.
    bool isList;
};

// Either the URI or the prefix is enough to count as Dublin Core. Without a form, the value is
// written as plain text.
std::optional<ArrayForm> arrayFormOf(XmlNamespace space, std::string_view name) {
    if (name == "rights") return ArrayForm{"Alt", true};
    if (space.uri != schema::dc.uri && space.prefix != schema::dc.prefix) return std::nullopt;
    if (name == "title" || name == "description") return ArrayForm{"Alt", false};
    if (name == "subject") return ArrayForm{"Bag", true};
    if (name == "creator") return ArrayForm{"Seq", true};
    return std::nullopt;
}

/// U+0005 takes the place of the semicolon for hosts whose items hold semicolons.
std::vector<std::string_view> QDXMPSplitList(std::string_view value) {
    // A single U+0005 makes it the only separator, so semicolons then stay inside their items.
    const char separator = contains(value, "\x05") ? '\x05' : ';';
    std::vector<std::string_view> items;
    while (!value.empty()) {
        // With "a; b;" the first item ends at 1 and everything before b is removed; then b ends at
        // 1 and nothing is left, so a closing separator adds no item. In "a;;b" the empty middle
        // item stays. The items are views into the value, which must outlive them.
        const size_t end = std::min(value.find(separator), value.size());
        items.push_back(value.substr(0, end));
        value.remove_prefix(std::min(value.find_first_not_of(' ', end + 1), value.size()));
    }
    return items;
}

std::string joined(const std::vector<std::string>& items) {
    std::string text;
    for (size_t index = 0; index < items.size(); ++index) text.append(index > 0 ? "; " : "").append(items[index]);
    return text;
}

std::optional<XmlNode> QDXMPFirstChildElement(XmlNode node) {
    const std::vector<XmlNode> children = node.childElements();
    return children.empty() ? std::nullopt : std::optional(children.front());
}

bool isContainer(XmlNode node) {
    return node.localName() == "Alt" || node.localName() == "Bag" || node.localName() == "Seq";
}

/// None for a property that is plain text.
std::vector<std::string> itemsOf(XmlNode property) {
    std::vector<std::string> items;
    if (const auto container = QDXMPFirstChildElement(property))
        for (const XmlNode item : container->childElements()) items.push_back(item.text());
    return items;
}

/// A container that the property has already is kept, whatever its kind.
void setItems(XmlNode property, std::string_view containerName, const std::vector<std::string_view>& items) {
    std::optional<XmlNode> container = QDXMPFirstChildElement(property);
    if (!container || !isContainer(*container)) {
        property.setText("");
        container = property.appendElement(schema::rdf, containerName);
    }
    // Empties the container before the new items are appended. The index holds the property node
    // and not its items, so it needs no update.
    container->setText("");
    for (size_t index = 0; index < items.size(); ++index) {
        XmlNode item = container->appendElement(schema::rdf, "li");
        // Goes by the container that is there, not by containerName. In an Alt, the items A and B
        // get x-default and x-repair.
        if (container->localName() == "Alt")
            item.addAttribute(xmlOwnNamespace, "lang", index == 0 ? "x-default" : "x-repair");
        item.setText(withoutForbiddenCharacters(items[index]));
    }
}

std::optional<XmlNode> findRdf(XmlNode root) {
    // Looks at the root and its direct children, no deeper.
    if (root.localName() == "RDF") return root;
    for (const XmlNode child : root.childElements())
        if (child.localName() == "RDF") return child;
    return std::nullopt;
}

}  // namespace

std::optional<XmpPacket> XmpPacket::parse(std::string_view text) {
    auto tree = XmlDocument::parse(text);
    return tree ? std::optional(XmpPacket(std::move(*tree), text)) : std::nullopt;
}

// The RDF node is looked up in tree_, so that member must stay declared before rdf_.
XmpPacket::XmpPacket(XmlDocument tree, std::string_view text)
    : tree_(std::move(tree)), text_(text), rdf_(findRdf(tree_.root())) {
    const std::vector<XmlNode> descriptions = rdf_ ? rdf_->childElements() : std::vector<XmlNode>();
    if (descriptions.empty()) return;
    // Must run before the descriptions are indexed. Since emplace keeps an existing entry, a
    // namespace declared on the root or on rdf:RDF leads to the first description, where it is in
    // scope.
    for (const XmlNode outer : {tree_.root(), *rdf_})
        for (const std::string_view uri : outer.declaredNamespaces()) descriptions_.emplace(uri, descriptions.front());
    for (const XmlNode description : descriptions) indexDescription(description);
}

void XmpPacket::indexDescription(XmlNode description) {
    for (const std::string_view uri : description.declaredNamespaces()) descriptions_.emplace(uri, description);
    // The multimap keeps equal names in order of insertion, so of duplicates findProperty returns
    // the one indexed first, and attributes come before elements.
    for (const std::vector<XmlNode>& nodes : {description.attributes(), description.childElements()})
        for (const XmlNode node : nodes) properties_.emplace(PropertyName(node.namespaceUri(), node.localName()), node);
}

const std::string& XmpPacket::text() {
    if (text_.empty()) text_ = tree_.serialize();
    return text_;
}

// Reading

std::optional<XmlNode> XmpPacket::findProperty(std::string_view namespaceUri, std::string_view name) const {
    const auto [first, end] = properties_.equal_range(PropertyName(namespaceUri, name));
    return first == end ? std::nullopt : std::optional(first->second);
}

std::string XmpPacket::QDXMPGetProperty(std::string_view namespaceUri, std::string_view name) const {
    const auto property = findProperty(namespaceUri, name);
    if (!property) return "";
    const auto child = QDXMPFirstChildElement(*property);
    if (!child) return property->text();
    // An array, or a child with elements of its own, is read as items; any other child gives its
    // own text.
    return isContainer(*child) || QDXMPFirstChildElement(*child) ? joined(itemsOf(*property)) : child->text();
}

// Writing

XmlNode XmpPacket::obtainDescription(XmlNamespace space) {
    if (const auto found = descriptions_.find(space.uri); found != descriptions_.end()) return found->second;
    // Checked before the tree is touched, so a refused namespace leaves no empty description
    // behind.
    require(isDeclarable(space), error::NotXmp);
    XmlNode description = rdf_->appendElement(schema::rdf, "Description");
    description.addAttribute(schema::rdf, "about", "");
    description.declare(space);
    descriptions_.emplace(space.uri, description);
    return description;
}

/// Leaves exactly one node of that name. An attribute cannot hold an array, and then gives way to an element.
XmlNode XmpPacket::prepareProperty(XmlNamespace space, std::string_view name, bool needsElement) {
    const PropertyName key(space.uri, name);
    auto [kept, end] = properties_.equal_range(key);
    if (kept == end || (needsElement && kept->second.isAttribute())) {
        require(isXmlName(name), error::NotXmp);
        XmlNode element = obtainDescription(space).appendElement(space, name);
        // If the index cannot take the entry, the element leaves the tree again; otherwise lookups
        // would miss a property that is there.
        ScopeExit takeOut([&] { element.remove(); });
        // The hint puts the new node before the old ones of that name, so the removal below clears
        // those, a replaced attribute included, and keeps this one. Without old nodes, the range
        // to remove is empty.
        kept = properties_.emplace_hint(kept, key, element);
        takeOut.dismiss();
    }
    std::for_each(std::next(kept), end, [](auto& entry) { entry.second.remove(); });
    properties_.erase(std::next(kept), end);
    return kept->second;
}

void XmpPacket::removeProperty(std::string_view namespaceUri, std::string_view name) {
    const auto [first, end] = properties_.equal_range(PropertyName(namespaceUri, name));
    // The nodes leave the tree while the index still has their handles. Their description stays,
    // so descriptions_ remains valid.
    std::for_each(first, end, [](auto& entry) { entry.second.remove(); });
    properties_.erase(first, end);
}

void XmpPacket::QDXMPSetProperty(XmlNamespace space, std::string_view name, std::string_view value, ListItems lists) {
    require(rdf_.has_value(), error::NotXmp);
    if (value.empty()) {
        removeProperty(space.uri, name);
    } else if (const auto form = arrayFormOf(space, name)) {
        const bool split = form->isList && lists == ListItems::Split;
        // Splitting comes before setItems cleans the items, which would turn the separator U+0005
        // into a space. A title stays whole even with ListItems::Split.
        setItems(prepareProperty(space, name, /*needsElement=*/true), form->container,
                 split ? QDXMPSplitList(value) : std::vector{value});
    } else {
        prepareProperty(space, name, /*needsElement=*/false).setText(withoutForbiddenCharacters(value));
    }
    // Reached only when nothing has thrown, so a refused change keeps the text.
    text_.clear();
}

bool XmpPacket::QDXMPMergeKeywords(ListItems lists) {
    const auto subject = findProperty(schema::dc.uri, "subject");
    // Items in dc:subject win over pdf:Keywords. A subject in plain text has none, so keywords
    // that are not empty replace it.
    if (std::vector<std::string> items = subject ? itemsOf(*subject) : std::vector<std::string>(); !items.empty()) {
        // The items a;b and c become "a;b"; c, which shows the first semicolon to be part of an
        // item.
        for (std::string& item : items)
            if (contains(item, ";")) item = '"' + item + '"';
        QDXMPSetProperty(schema::pdf, "Keywords", joined(items), lists);
        return true;
    }
    const std::string keywords = QDXMPGetProperty(schema::pdf.uri, "Keywords");
    // Here lists decides between several items and one. In the other direction it has no effect,
    // as pdf:Keywords has no array form.
    if (!keywords.empty()) QDXMPSetProperty(schema::dc, "subject", keywords, lists);
    return !keywords.empty();
}

void XmpPacket::QDXMPRepairRights() {
    const auto rights = findProperty(schema::dc.uri, "rights");
    if (!rights || QDXMPFirstChildElement(*rights)) return;
    // An empty value must not get through, since setting it would remove the property. "A; B"
    // becomes two alternatives, and an attribute gives way to an element.
    if (const std::string value = rights->text(); !value.empty())
        QDXMPSetProperty(schema::dc, "rights", value, ListItems::Split);
}

}  // namespace nimbrel
