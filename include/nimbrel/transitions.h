/* How a presentation moves to a page (ISO 32000-1, 12.4.4.1). pages.h gets and sets the transition of a page. */
#ifndef NIMBREL_TRANSITIONS_H
#define NIMBREL_TRANSITIONS_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** A transition is its dictionary. */
typedef QabObj QDTrans;

/** Makes a transition of a style, such as Dissolve. */
NIMBREL_API QDTrans QDTransNew(QDDoc doc, QUAtom style, QUFixed seconds);

/** As QDTransNew, in an object-level document. */
NIMBREL_API QDTrans QDTransNewFromQabDoc(QabDoc doc, QUAtom style, QUFixed seconds);

/** Returns the style; raises when the transition names none. */
NIMBREL_API QUAtom QDTransGetSubtype(QDTrans transition);

/** Returns the duration in seconds; 1 when the transition does not say. */
NIMBREL_API QUFixed QDTransGetDuration(QDTrans transition);

/** Returns the null object. */
NIMBREL_API QDTrans QDTransNull(void);

/** Whether the handle is not the null object. */
NIMBREL_API QUBool QDTransIsValid(QDTrans transition);

/** Whether both are the same object. */
NIMBREL_API QUBool QDTransEqual(QDTrans first, QDTrans second);

/** Returns its argument. */
NIMBREL_API QDTrans QDTransFromQabObj(QabObj object);

/** Returns its argument. */
NIMBREL_API QabObj QDTransGetQabObj(QDTrans transition);

NIMBREL_END_C

#endif
