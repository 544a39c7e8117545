// XML documents as trees, over libxml2. All text is UTF-8. Running out of memory throws std::bad_alloc.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct _xmlDoc;
struct _xmlNode;

namespace nimbrel {

struct XmlNamespace {
    std::string_view uri;
    /// Used only where the namespace has to be declared. A number is appended if it stands for another already.
    std::string_view prefix;
};

inline constexpr XmlNamespace xmlOwnNamespace{"http://www.w3.org/XML/1998/namespace", "xml"};

/// An element or an attribute of an XmlDocument. Namespace declarations are not attributes.
class XmlNode {
public:
    explicit XmlNode(_xmlNode* node) : node_(node) {}

    bool isAttribute() const;
    std::string_view localName() const;
    std::string_view namespaceUri() const;
    std::vector<XmlNode> childElements() const;
    std::vector<XmlNode> attributes() const;
    /// The namespaces that this element itself declares.
    std::vector<std::string_view> declaredNamespaces() const;
    /// All the text inside, at any depth.
    std::string text() const;

    /// Replaces all that is inside. The text may hold markup characters, but none that XML forbids.
    void setText(std::string_view text);
    XmlNode appendElement(XmlNamespace space, std::string_view localName);
    void addAttribute(XmlNamespace space, std::string_view localName, std::string_view value);
    void declare(XmlNamespace space);
    /// Frees the node and all that is inside.
    void remove();

private:
    _xmlNode* node_;
};

class XmlDocument {
public:
    /// Keeps white space, and touches neither files nor the network. Gives nothing for a text that is not well-formed,
    /// has a document type declaration or is built to stall the parser, and when libxml2 is not installed.
    static std::optional<XmlDocument> parse(std::string_view text);

    XmlNode root() const;
    /// Without an XML declaration.
    std::string serialize() const;

private:
    struct Free {
        void operator()(_xmlDoc* document) const;
    };

    explicit XmlDocument(_xmlDoc* document) : document_(document) {}

    std::unique_ptr<_xmlDoc, Free> document_;
};

/// Whether it can be a local name.
bool isXmlName(std::string_view name);
bool isDeclarable(XmlNamespace space);

}  // namespace nimbrel
