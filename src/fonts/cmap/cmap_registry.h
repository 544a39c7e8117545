// CMaps by name: those of the codemap folder, read on first use, and the embedded ones that are in use.
// Every function may be called from any thread. Codes are split and mapped by the QDCMapRec.
#pragma once

#include <optional>
#include <string>

#include "fonts/cmap/cmap.h"

namespace nimbrel {

/// Lists the folder, whose name ends in a slash, and fails if there is nothing in it.
void QDCMapInit(std::string codemapFolder);
void QDCMapFin();

/// Null when no CMap has the name. A file that cannot be read gives a CMap without ranges.
CMapPtr QDCMapGetByName(QUAtom name);

/// An embedded CMap, which has a generated name as long as anybody holds it; Identity-H when the stream is broken.
CMapPtr QDCMapParseStream(QabObj stream);

/// The Encoding entry of a font in the CMap of that name. For an embedded one, it is the stream or a copy, and this
/// fails once the stream has changed or gone.
QabObj encodingEntryFor(QabDoc doc, QUAtom name);

// Properties. For a name that is no CMap they are false or QUAtomNull.

bool QDCMapExists(QUAtom name);
QUAtom QDCMapGetOrderingAtom(QUAtom name);
/// Whether every code has two bytes; with `noLoad`, as far as the name alone tells.
bool QDCMapIsTwoByteName(QUAtom name, bool noLoad = false);

/// noCode when no code has the CID.
uint32_t QDCMapCIDToCode(uint32_t cid, QUAtom name, int32_t* wMode, uint32_t skip);
inline uint32_t QDCMapCIDToCodeDefault(uint32_t cid, QUAtom name, int32_t* wMode = nullptr) {
    return QDCMapCIDToCode(cid, name, wMode, noCode);
}

}  // namespace nimbrel
