// The binary files of the codemap folder. Numbers are little-endian, and texts are padded with zeros.
//
// A CMap:  header[32] name[128] base[128] registry[32] ordering[32] supplement:i32 wMode:i32
//          count:i32 {low high}:u16        codespace ranges
//          count:i32 {low high cid}:u16    ranges of one CID each
//          count:i32 {low high cid}:u16    ranges of consecutive CIDs
//          keyword[128]...                 up to the end of the file
//
// The Unicode values of a collection:  header[32] name[128] count:u32, a length byte for each CID, all their units.
#pragma once

#include "fonts/cmap/collections.h"

namespace nimbrel {

/// Reads all but what depends on the base. Null for a file that is damaged or of another kind.
std::shared_ptr<QDCMapRec> QDCMapLoadFile(const std::string& path);

/// A file that is damaged or of another kind gives a record without CIDs.
QDCIDToUnicodeRec loadCIDToUnicodeFile(const std::string& path);

}  // namespace nimbrel
