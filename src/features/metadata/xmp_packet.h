// One XMP packet, as text and as a tree of properties.
#pragma once

#include <map>

#include "platform/xml.h"

namespace nimbrel {

/// Whether a value given for dc:subject, dc:creator or dc:rights is a list of items.
enum class ListItems { Split, Whole };

class XmpPacket {
public:
    /// Gives nothing for a text that is not acceptable XML.
    static std::optional<XmpPacket> parse(std::string_view text);

    /// Exactly the text that was parsed, until a property changes.
    const std::string& text();

    /// The items of an array are joined by "; ". Empty when there is no such property.
    std::string QDXMPGetProperty(std::string_view namespaceUri, std::string_view name) const;
    bool hasProperty(std::string_view namespaceUri, std::string_view name) const {
        return findProperty(namespaceUri, name).has_value();
    }

    /// An empty value removes the property. Throws, and changes nothing, when the packet has no rdf:RDF or a name
    /// cannot stand in XML.
    void QDXMPSetProperty(XmlNamespace space, std::string_view name, std::string_view value, ListItems lists);

    /// Brings pdf:Keywords and dc:subject in step. Returns false when there is nothing to merge.
    bool QDXMPMergeKeywords(ListItems lists);

    /// Turns a dc:rights that is plain text into the alternatives that its schema asks for.
    void QDXMPRepairRights();

private:
    /// Namespace URI and local name.
    using PropertyName = std::pair<std::string, std::string>;

    XmpPacket(XmlDocument tree, std::string_view text);

    void indexDescription(XmlNode description);
    std::optional<XmlNode> findProperty(std::string_view namespaceUri, std::string_view name) const;
    XmlNode obtainDescription(XmlNamespace space);
    XmlNode prepareProperty(XmlNamespace space, std::string_view name, bool needsElement);
    void removeProperty(std::string_view namespaceUri, std::string_view name);

    XmlDocument tree_;
    /// Empty while it is behind the tree.
    std::string text_;
    std::optional<XmlNode> rdf_;
    /// The attributes and child elements of all descriptions. A damaged packet may have a property more than once.
    std::multimap<PropertyName, XmlNode> properties_;
    /// By namespace URI, the first description in which it is declared.
    std::map<std::string, XmlNode, std::less<>> descriptions_;
};

inline bool QDXMPValidate(std::string_view text) { return XmlDocument::parse(text).has_value(); }

}  // namespace nimbrel
