// XMP packets as plain UTF-8 text: finding, building and wrapping them without an XML parser.
#pragma once

#include <nimbrel/types.h>

#include <optional>
#include <string>
#include <string_view>

namespace nimbrel {

/// The x:xmpmeta, x:xapmeta or bare rdf:RDF element in the data of a Metadata stream, whatever its prefix.
std::optional<std::string_view> findPacket(std::string_view streamData);

/// A packet, without xpacket instructions, that says what the Info dictionary does. A PDF/A identification in the
/// data of the document's Metadata stream is carried over.
std::string QabDocBuildXMPPacket(QDDoc doc, std::string_view streamData);

enum class PacketAccess { Writable, ReadOnly };

/// Puts xpacket instructions around a packet that has none.
std::string QabXMPWrapPacket(std::string_view packet, PacketAccess access);

/// Turns the characters that XML cannot hold into spaces.
std::string withoutForbiddenCharacters(std::string_view text);

}  // namespace nimbrel
