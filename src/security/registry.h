// The security handlers, by the Filter name of their Encrypt dictionaries.
#pragma once

#include <nimbrel/security.h>

#include "support/atoms.h"

namespace nimbrel {

/// Registers the Standard handler.
void QDCryptHandlerRegistryInit();
void QDCryptHandlerRegistryFin();

/// Null for a name that is not registered.
const QDCryptHandler* QDCryptHandlerFind(QUAtom filterName);
const QDCryptFilterProcs* QDCryptFilterProcsFind(QUAtom filterName);

/// Both 0 and QUAtomNull stand for no handler.
inline bool namesHandler(QUAtom name) { return name != 0 && name != QUAtomNull; }

/// The name of the one handler that brings its own cipher.
inline QUAtom rightsManagementHandler() { return "MicrosoftIRMServices"_atom; }

/// Whether the handler takes on a wrapped file. Only the rights-management handler may decline.
bool QabCryptHandlerCheckDoc(QDDoc doc, QUAtom handlerName);

/// One of the last slots of a handler; null where the host's record ends before it.
template <class Slot>
Slot lateSlot(const QDCryptHandler& handler, Slot QDCryptHandler::*slot) {
    const auto* end = reinterpret_cast<const char*>(&(handler.*slot) + 1);
    return size_t(end - reinterpret_cast<const char*>(&handler)) <= handler.size ? handler.*slot : nullptr;
}

}  // namespace nimbrel
