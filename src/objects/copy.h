// Operations over graphs of objects: copying, comparing and finding what is reachable.
#pragma once

#include <nimbrel/objects.h>

#include <functional>
#include <vector>

#include "objects/copy_table.h"

namespace nimbrel {

/// A value that can go into another container: a copy of a direct composite whose indirect members stay
/// the same references, or else `source` itself.
QabObj QabObjCopyDirect(QabDoc destination, QabObj source);

/// A value that can be stored in an object of `doc`: as QabObjCopyDirect, but a deep copy of an object from elsewhere.
QabObj storableIn(QabDoc doc, QabObj object);

/// Has a procedure called with each deep copy that QabObjCopy and QabObjCopyEx1 make, and with those that it shares.
/// Null removes it.
void setCopiedProc(void (*proc)(QabObj source, QabObj copy, CopyTable& copies));

/// A direct copy of an array or dictionary, or of a stream's dictionary, even if `source` is indirect.
QabObj directCopyOf(QabObj source);

/// A new indirect dictionary with the entries of `dict`.
QabObj indirectCopyOf(QabDoc objects, QabObj dict);

/// Compares contents; indirect members by their numbers. Streams never compare equal.
bool QabObjCompare(QabObj a, QabObj b);

/// Whether two open streams deliver the same bytes. It reads both up to their first difference.
bool haveSameData(QUStmRec& first, QUStmRec& second);

/// Appends `object` if it is indirect, or else the references that it holds at any depth.
void QabDocCollectRefs(QabObj object, std::vector<QabObj>& references);

/// Loads and lists the indirect objects that can be reached from `start`, which comes first if it is indirect itself.
std::vector<QabObj> indirectObjectsFrom(QabObj start);

/// By object number, what can be reached from the catalog and Info. Pages that are not in the page tree
/// cannot, whatever refers to them.
std::vector<bool> QabDocMarkReachable(QabDoc doc);
/// The same from the catalog and `info`, which is null for a file that is to have no Info. `meet` is called for
/// whatever is referred to, null objects as well.
std::vector<bool> QabDocMarkReachable(QabDoc doc, QabObj info, const std::function<void(uint32_t number)>& meet = {});

/// Estimates the length of an object's written form. Below the top an indirect object is a reference.
uint32_t QabObjTextLength(QabObj object);

}  // namespace nimbrel
