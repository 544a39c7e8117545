// Strings that public standards fix, spelled as they spell them. They are format constants and nothing more.
#pragma once

namespace nimbrel::token {

// ISO 32000-1, 7.6.4 and 12.8: the public-key security handlers.
inline constexpr char ppkLiteFilter[] = "Adobe.PPKLite";
inline constexpr char pubSecFilter[] = "Adobe.PubSec";

// ISO 32000-1, 9.7.3: the registry of the standard character collections.
inline constexpr char cidRegistry[] = "Adobe";

// ISO 16684-1 and the schemas that PDF files use.
inline constexpr char xmpMetaNamespace[] = "adobe:ns:meta/";
inline constexpr char xmpNamespace[] = "http://ns.adobe.com/xap/1.0/";
inline constexpr char xmpMMNamespace[] = "http://ns.adobe.com/xap/1.0/mm/";
inline constexpr char pdfNamespace[] = "http://ns.adobe.com/pdf/1.3/";
inline constexpr char pdfxNamespace[] = "http://ns.adobe.com/pdfx/1.3/";
inline constexpr char pdfxidNamespace[] = "http://www.npes.org/pdfx/ns/id/";
inline constexpr char pdfaidNamespace[] = "http://www.aiim.org/pdfa/ns/id/";
inline constexpr char dcNamespace[] = "http://purl.org/dc/elements/1.1/";
inline constexpr char rdfNamespace[] = "http://www.w3.org/1999/02/22-rdf-syntax-ns#";

}  // namespace nimbrel::token
