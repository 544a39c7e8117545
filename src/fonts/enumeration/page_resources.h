// Handing the entries of one resource dictionary to a host, fonts and XObjects as their records.
#pragma once

#include <nimbrel/resources.h>

namespace nimbrel {

/// The cached record of the font that `resources` name; null when they have no fonts at all.
QDFont QDResCacheAcquireFont(QUAtom name, QabObj resources, bool* created = nullptr);

/// Patterns and the other categories without a procedure are skipped.
void QDPageEnumResourcesCore(QabObj resources, const QDResourceEnumProcs& procs, void* clientData);

}  // namespace nimbrel
