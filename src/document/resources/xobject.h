// The record behind a QDXObject, and the attributes of images.
#pragma once

#include <nimbrel/geometry.h>
#include <nimbrel/xobjects.h>

#include "document/resources/indexed_lookup.h"

struct QDXObjectRec {
    QabObj object{};
    /// Form or Image.
    QUAtom subtype = 0;

    // Of an image.
    QDImageAttrs attrs{};
    std::shared_ptr<const nimbrel::QDIndexedLookup> lookup;

    // Of a form.
    QUFixedMatrix matrix{};
    QUFixedRect bbox{};
};

namespace nimbrel {

/// The cached record of a stream, brought up to date. Fails for anything but a form or an image.
QDXObject acquireXObject(QabObj stream);

/// The same for the XObject that `resources` name; null when they have no XObjects at all.
QDXObject acquireXObject(QUAtom name, QabObj resources);

/// Whether an image's data are in another file, which drawing never opens.
bool hasExternalData(QabObj image);

/// Fills all of `attrs` from an image's dictionary.
void QDImageAttrsRead(QabObj image, QDImageAttrs* attrs);

/// Sets `decode` and `hasDecode` from the entry Decode, or D.
void QDImageReadDecode(QabObj image, QDImageAttrs* attrs);

/// What `dataLength` holds for the other attributes; it stops at the largest 32-bit value.
int32_t imageDataLength(const QDImageAttrs& attrs);

}  // namespace nimbrel
