// The library's side of the function tables: its own servers, and the tables of a host that it consults.
#pragma once

#include <nimbrel/function_tables.h>

namespace nimbrel {

/// The tables that a host may register for the library to consult.
enum class HostTable { Viewer, Signatures };

/// A slot of a host's table; null when there is no such table or slot.
QUProc hostEntry(HostTable table, uint32_t selector);

/// The same with its type: hostProcedure<QUAtom()>(HostTable::Viewer, 9).
template <class Signature>
HostProc<Signature> hostProcedure(HostTable table, uint32_t selector) {
    return reinterpret_cast<Signature*>(hostEntry(table, selector));
}

void HFTServerSetVersion(HFTServer server, uint32_t version);

/// Tells one of the library's own servers from those of hosts.
void markAsBuiltIn(HFTServer server);

/// Destroys the servers of hosts and plug-ins, oldest first. Their procedures can still use the library's tables.
void destroyServersOfHosts();

/// Destroys every server and table that is left.
void HFTRegistryFree();

}  // namespace nimbrel
