/* Editable forms. */
#ifndef NIMBREL_CONTENT_FORMS_H
#define NIMBREL_CONTENT_FORMS_H

#include <nimbrel/content_objects.h>
#include <nimbrel/geometry.h>
#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** Makes an element that draws a form XObject. A form without resources is given `resources`, which may be null.
 *  Threads that put the form into documents of their own need an element each. */
NIMBREL_API QDEForm QDEFormCreateFromQabObj(const QabObj* xobject, const QabObj* resources,
                                            const QUFixedMatrix* matrix);

/** Returns a new element for a copy of the form, with copies of all images and forms that it draws. */
NIMBREL_API QDEForm QDEFormCreateClone(QDEForm form);

/** Gives the form's stream. */
NIMBREL_API void QDEFormGetQabObj(QDEForm form, QabObj* xobject);

/** Returns the elements of the form with a new reference. They are read on the first call, which raises where the form
 *  is damaged; the element then keeps them. Those that reach out of the form's BBox are clipped to it. */
NIMBREL_API QDEContent QDEFormGetContent(QDEForm form);

/** Writes new elements into the form, whose BBox grows to hold them. They are drawn wherever the form is. */
NIMBREL_API void QDEFormSetContent(QDEForm form, QDEContent content);

/** Tells whether the form is a transparency group. */
NIMBREL_API QUBool QDEFormHasXGroup(QDEForm form);

/** Returns the form's transparency group with a new reference, or null. */
NIMBREL_API QDEXGroup QDEFormAcquireXGroup(QDEForm form);

/** Makes the form a transparency group; one of another document is copied. */
NIMBREL_API void QDEFormSetXGroup(QDEForm form, QDEXGroup group);

NIMBREL_END_C

#endif
