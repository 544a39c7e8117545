// Gaining access to a document through its security handler.
#pragma once

#include <nimbrel/security.h>

#include <functional>

namespace nimbrel {

/// Finds the handler of a document that is being opened, has it grant access and installs the file key, or throws.
/// `askHost` is called once if `authData` is not enough, and tells whether it has authorised the document.
void QDDocSecurityOpen(QDDoc doc, void* authData, const std::function<bool()>& askHost);

/// The bits that the document's handler grants, of those wanted. The document's permission word does not change.
uint32_t QDDocAuthorizeViaHandler(QDDoc doc, void* authData, uint32_t wanted);

}  // namespace nimbrel
