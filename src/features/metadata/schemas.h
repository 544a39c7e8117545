// The namespaces of the XMP schemas that the library writes, with their usual prefixes.
#pragma once

#include "platform/xml.h"
#include "support/format_tokens.h"

namespace nimbrel::schema {

inline constexpr XmlNamespace rdf{token::rdfNamespace, "rdf"};
inline constexpr XmlNamespace dc{token::dcNamespace, "dc"};
inline constexpr XmlNamespace xmp{token::xmpNamespace, "xmp"};
inline constexpr XmlNamespace xmpMM{token::xmpMMNamespace, "xmpMM"};
inline constexpr XmlNamespace pdf{token::pdfNamespace, "pdf"};
inline constexpr XmlNamespace pdfaid{token::pdfaidNamespace, "pdfaid"};
inline constexpr XmlNamespace pdfx{token::pdfxNamespace, "pdfx"};
inline constexpr XmlNamespace pdfxid{token::pdfxidNamespace, "pdfxid"};

}  // namespace nimbrel::schema
