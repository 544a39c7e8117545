/* Atoms: numbers that stand for names until the library stops. */
#ifndef NIMBREL_ATOMS_H
#define NIMBREL_ATOMS_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** Returns the atom of a name, registering it when it is new; QUAtomNull for null. */
NIMBREL_API QUAtom QUAtomFromString(const char* name);

/** Tells whether a name is registered, and if so stores its atom where `atom` (may be null) points. */
NIMBREL_API QUBool QUAtomExistsForString(const char* name, QUAtom* atom);

/** Returns an atom's name, owned by the library; "" for QUAtomNull and null for a number never handed out. */
NIMBREL_API const char* QUAtomGetString(QUAtom atom);

NIMBREL_END_C

#endif
