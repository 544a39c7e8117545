/* XMP metadata (ISO 16684-1). The caller destroys every returned text. */
#ifndef NIMBREL_METADATA_H
#define NIMBREL_METADATA_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** A document flag. */
enum {
    /** For QDDocSetFlags: a value set for dc:subject, dc:creator or dc:rights stays one item. Otherwise it is split
     *  at semicolons, or at U+0005 if it holds any. */
    QDDocFlagWholeXMPItems = 0x40000
};

/** Returns the document's packet. Without a usable one in the file, it is made from the Info dictionary; saves then
 *  leave an unusable one as it is, until the packet, a property or an entry of Info is set. */
NIMBREL_API QUText QDDocGetXAPMetadata(QDDoc doc);

/** Replaces the packet. A null document or text is ignored. Raises QUErrNotXmp for a text that is not well-formed XML
 *  or has a document type declaration. */
NIMBREL_API void QDDocSetXAPMetadata(QDDoc doc, QUText packet);

/** Returns a property's value, with the items of an array joined by "; ". It is empty when there is no such
 *  property. Never raises. */
NIMBREL_API QUText QDDocGetXAPMetadataProperty(QDDoc doc, QUText namespaceUri, QUText name);

/** Sets a property, or removes it for a null or empty value. `prefix` is used if the packet does not declare the
 *  namespace yet. Raises QUErrNotXmp when the packet has no rdf:RDF or a name cannot stand in XML. */
NIMBREL_API void QDDocSetXAPMetadataProperty(QDDoc doc, QUText namespaceUri, QUText prefix, QUText name, QUText value);

/** Sets pdf:Keywords from the items of dc:subject, or without any the other way round. Never raises. */
NIMBREL_API void QDDocMergeXAPKeywords(QDDoc doc);

/** Merges the keywords and returns pdf:Keywords. Never raises. */
NIMBREL_API QUText QDDocGetMergedXAPKeywords(QDDoc doc);

/** Gives a dictionary or stream a new Metadata stream that holds the packet, marked read-only. Any other object, and
 *  a text that is not well-formed XML, are ignored. Raises QUErrNotPermitted when the document may not be changed. */
NIMBREL_API void QabDictSetXAPMetadata(QabObj dict, QUText packet);

NIMBREL_END_C

#endif
