/*
 * Parses, edits and writes XML trees through a libxml2 that is loaded at run time, on the first
 * call that needs it. A text is first measured for its cost to the parser, then read with a hook
 * that stops at a document type declaration, and only a tree that was read whole is handed out.
 * The document owns the tree, while nodes are bare pointers into it, so nodes and the views they
 * return must not outlive the document or a removal. Edits look for a namespace declaration in
 * scope before they add one.
 */
#include "platform/xml.h"

#include <libxml/parser.h>
#include <libxml/xmlsave.h>

#include <algorithm>
#include <climits>

#include "platform/code_page_conversion.h"
#include "platform/shared_library.h"

namespace nimbrel {
namespace {

// XML_PARSE_IGNORE_ENC makes the parser disregard the encoding that the text declares for itself,
// since callers hand over UTF-8 whatever it says.
constexpr int parseOptions = XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING | XML_PARSE_IGNORE_ENC;
/// About a second of the parser's list searches.
constexpr uint64_t maxSearchSteps = uint64_t(1) << 29;

/// libxml2 brings ICU with it, and the two take milliseconds to load. Most hosts only draw, and need neither.
struct LibXml {
    LibXml() {
        // All members, the imports included, are initialized before this body runs, so
        // xmlInitParser can be called through its import here.
        library.requireComplete();
        xmlInitParser();
    }

    // Declared first, so that it is constructed before the imports and destroyed after them.
    SharedLibrary library{"libxml2.so.2"};

    NIMBREL_IMPORT(xmlAddChild);
    NIMBREL_IMPORT(xmlBufferCreate);
    NIMBREL_IMPORT(xmlBufferFree);
    NIMBREL_IMPORT(xmlBufferSetAllocationScheme);
    NIMBREL_IMPORT(xmlCtxtReadMemory);
    NIMBREL_IMPORT(xmlDocGetRootElement);
    NIMBREL_IMPORT(xmlFreeDoc);
    NIMBREL_IMPORT(xmlFreeNode);
    NIMBREL_IMPORT(xmlFreeParserCtxt);
    NIMBREL_IMPORT(xmlInitParser);
    NIMBREL_IMPORT(xmlNewDocNode);
    NIMBREL_IMPORT(xmlNewDocText);
    NIMBREL_IMPORT(xmlNewNs);
    NIMBREL_IMPORT(xmlNewNsProp);
    NIMBREL_IMPORT(xmlNewParserCtxt);
    NIMBREL_IMPORT(xmlSaveClose);
    NIMBREL_IMPORT(xmlSaveDoc);
    NIMBREL_IMPORT(xmlSaveToBuffer);
    NIMBREL_IMPORT(xmlSearchNs);
    NIMBREL_IMPORT(xmlSearchNsByHref);
    NIMBREL_IMPORT(xmlStopParser);
    NIMBREL_IMPORT(xmlUnlinkNode);
    NIMBREL_IMPORT(xmlValidateNCName);
};

const LibXml& lib() {
    // Constructed by the first caller, with others waiting for it. If the constructor throws, the
    // next call tries again.
    static const LibXml instance;
    return instance;
}

/// A terminated copy of a text, for one call into libxml2.
class Chars {
public:
    explicit Chars(std::string_view text) : text_(text) {}
    // The pointer lasts as long as this object, so a temporary serves the full expression it
    // stands in and no longer.
    operator const xmlChar*() const { return reinterpret_cast<const xmlChar*>(text_.c_str()); }

private:
    std::string text_;
};

// The view points into the tree without copying. A null pointer reads as an empty text.
std::string_view viewOf(const xmlChar* text) { return text ? reinterpret_cast<const char*>(text) : ""; }

template <class T>
T* allocated(T* block) {
    if (!block) throw std::bad_alloc();
    return block;
}

/// The parser compares each attribute with all those before it in its tag, and looks each prefix up among all the
/// declarations in scope. This overestimates both.
uint64_t estimateSearchSteps(std::string_view text) {
    // 64 bits suffice because parse has limited the size to INT_MAX by now: the pairs stay below
    // 2^61 and the product below 2^62.
    uint64_t comparisons = 0, attributesOfTag = 0, names = 0, declarations = 0;
    for (size_t at = 0; at < text.size(); ++at) {
        if (text[at] == '<') attributesOfTag = 0;
        // The n-th attribute adds n - 1, so a tag with n of them costs n(n - 1)/2. That alone lets
        // 32768 attributes in one tag pass and refuses 32769.
        if (text[at] == '=') comparisons += attributesOfTag++;
        names += text[at] == '<' || text[at] == '=';
        declarations += text[at] == 'x' && text.substr(at).starts_with("xmlns");
    }
    return comparisons + names * declarations;
}

/// Entities are declared in the document type, so refusing that rules out external and explosive ones alike.
void refuseDocumentType(void* parser, const xmlChar*, const xmlChar*, const xmlChar*) {
    // Stopping sets disableSAX, by which parse recognizes the refusal afterwards.
    lib().xmlStopParser(static_cast<xmlParserCtxt*>(parser));
}

/// The parser limits the depth of this recursion.
void collectText(const xmlNode* node, std::string& text) {
    for (const xmlNode* child = node->children; child; child = child->next) {
        if (child->type == XML_TEXT_NODE || child->type == XML_CDATA_SECTION_NODE) text += viewOf(child->content);
        if (child->type == XML_ELEMENT_NODE) collectText(child, text);
    }
}

xmlNs* obtainPrefixedNamespace(xmlNode* element, XmlNamespace space) {
    // The search may find a default declaration. That is no use to an attribute, which without a
    // prefix is in no namespace, so only a prefixed one is accepted.
    xmlNs* inScope = lib().xmlSearchNsByHref(element->doc, element, Chars(space.uri));
    if (inScope && inScope->prefix) return inScope;

    std::string prefix(space.prefix);
    // The search includes the ancestors, so a prefix they use is not redefined. If "a" and "a1"
    // are taken, the result is "a2".
    for (int number = 1; lib().xmlSearchNs(element->doc, element, Chars(prefix)); ++number)
        prefix = std::string(space.prefix) + std::to_string(number);
    // The new declaration belongs to the element and is freed with it.
    return allocated(lib().xmlNewNs(element, Chars(space.uri), Chars(prefix)));
}

}  // namespace

// Nodes

bool XmlNode::isAttribute() const { return node_->type == XML_ATTRIBUTE_NODE; }
std::string_view XmlNode::localName() const { return viewOf(node_->name); }
std::string_view XmlNode::namespaceUri() const { return node_->ns ? viewOf(node_->ns->href) : ""; }

std::vector<XmlNode> XmlNode::childElements() const {
    std::vector<XmlNode> elements;
    for (xmlNode* child = node_->children; child; child = child->next)
        if (child->type == XML_ELEMENT_NODE) elements.emplace_back(child);
    return elements;
}

// Meant for elements: the properties field lies beyond the part that an attribute's record has in
// common with a node's.
std::vector<XmlNode> XmlNode::attributes() const {
    std::vector<XmlNode> attributes;
    // An attribute's record starts as a node's does, and libxml2 takes either for a node.
    for (xmlAttr* attribute = node_->properties; attribute; attribute = attribute->next)
        attributes.emplace_back(reinterpret_cast<xmlNode*>(attribute));
    return attributes;
}

std::vector<std::string_view> XmlNode::declaredNamespaces() const {
    std::vector<std::string_view> uris;
    for (const xmlNs* space = node_->nsDef; space; space = space->next) uris.push_back(viewOf(space->href));
    return uris;
}

std::string XmlNode::text() const {
    std::string text;
    collectText(node_, text);
    return text;
}

// Each removal unlinks the first child, which moves the next one to the front until none is left.
// Any XmlNode that pointed inside is invalid afterwards.
void XmlNode::setText(std::string_view text) {
    while (node_->children) XmlNode(node_->children).remove();
    // The text is stored as it is and escaped on writing, so "a<b" comes out as "a&lt;b".
    if (!text.empty()) lib().xmlAddChild(node_, allocated(lib().xmlNewDocText(node_->doc, Chars(text))));
}

XmlNode XmlNode::appendElement(XmlNamespace space, std::string_view localName) {
    xmlNode* element = allocated(lib().xmlNewDocNode(node_->doc, nullptr, Chars(localName), nullptr));
    // Has to precede the namespace search, which climbs through the parents and would find nothing
    // from a detached element.
    lib().xmlAddChild(node_, element);
    // Unlike an attribute, an element can use a default declaration, so whichever is found will
    // do. A prefixed one is added only if there is none.
    element->ns = lib().xmlSearchNsByHref(element->doc, element, Chars(space.uri));
    if (!element->ns) element->ns = obtainPrefixedNamespace(element, space);
    return XmlNode(element);
}

void XmlNode::addAttribute(XmlNamespace space, std::string_view localName, std::string_view value) {
    // xmlNewNsProp does not look for an attribute of the same name, so callers must not add one
    // twice.
    allocated(lib().xmlNewNsProp(node_, obtainPrefixedNamespace(node_, space), Chars(localName), Chars(value)));
}

void XmlNode::declare(XmlNamespace space) { obtainPrefixedNamespace(node_, space); }

void XmlNode::remove() {
    // xmlFreeNode does not detach the node, so without this its parent and siblings would keep
    // pointers to freed memory.
    lib().xmlUnlinkNode(node_);
    lib().xmlFreeNode(node_);
}

// Documents

std::optional<XmlDocument> XmlDocument::parse(std::string_view text) {
    // The size is checked before the cast to int below. A text refused here does not cause libxml2
    // to be loaded.
    if (text.empty() || text.size() > INT_MAX || estimateSearchSteps(text) > maxSearchSteps) return std::nullopt;

    const std::unique_ptr<xmlParserCtxt, decltype(LibXml::xmlFreeParserCtxt)> parser(
        allocated(lib().xmlNewParserCtxt()), lib().xmlFreeParserCtxt);
    parser->sax->internalSubset = refuseDocumentType;
    // Takes ownership at once, so that the tree is freed on each of the ways out below.
    XmlDocument parsed(
        lib().xmlCtxtReadMemory(parser.get(), text.data(), int(text.size()), nullptr, nullptr, parseOptions));
    if (parser->errNo == XML_ERR_NO_MEMORY) throw std::bad_alloc();
    // A parser that was stopped, by us or by one of its limits, may still hand over the part that it has read.
    const bool whole = parsed.document_ && !parser->disableSAX && lib().xmlDocGetRootElement(parsed.document_.get());
    return whole ? std::optional(std::move(parsed)) : std::nullopt;
}

void XmlDocument::Free::operator()(xmlDoc* document) const { lib().xmlFreeDoc(document); }

// Not null after parse, which refuses a document without a root element.
XmlNode XmlDocument::root() const { return XmlNode(lib().xmlDocGetRootElement(document_.get())); }

std::string XmlDocument::serialize() const {
    const std::unique_ptr<xmlBuffer, decltype(LibXml::xmlBufferFree)> buffer(allocated(lib().xmlBufferCreate()),
                                                                             lib().xmlBufferFree);
    lib().xmlBufferSetAllocationScheme(buffer.get(), XML_BUFFER_ALLOC_DOUBLEIT);
    xmlSaveCtxt* writer = allocated(lib().xmlSaveToBuffer(buffer.get(), "UTF-8", XML_SAVE_NO_DECL | XML_SAVE_AS_XML));
    lib().xmlSaveDoc(writer, document_.get());
    // Closing flushes what the writer still holds and frees it, so the buffer is complete only
    // from here on.
    if (lib().xmlSaveClose(writer) < 0) throw std::bad_alloc();

    std::string_view text = viewOf(buffer->content);
    // libxml2 ends the document with a line break that is not part of the tree.
    if (text.ends_with('\n')) text.remove_suffix(1);
    return std::string(text);
}

// Names

bool isXmlName(std::string_view name) { return isValidUtf8(name) && lib().xmlValidateNCName(Chars(name), 0) == 0; }

// A prefix is needed even if the caller would be content with a default declaration, because
// obtainPrefixedNamespace may have to write it. The cast to uint8_t lets non-ASCII bytes pass; as
// negative chars they would count as control characters.
bool isDeclarable(XmlNamespace space) {
    // libxml2 writes a namespace's URI without escaping it.
    const auto needsEscape = [](char c) { return uint8_t(c) < ' ' || c == '<' || c == '&'; };
    return isXmlName(space.prefix) && space.prefix != "xmlns" && !space.uri.empty() &&
           std::ranges::none_of(space.uri, needsEscape);
}

}  // namespace nimbrel
