// Choosing the security that the next save writes.
#include "document/document.h"

using namespace nimbrel;

void QDDocSetNewCryptHandler(QDDoc doc, QUAtom handler) {
    guarded([&] {
        require(doc != nullptr);
        require(QDDocHasOwnerAccess(doc), error::NotPermitted);
        doc->security.newHandlerName = handler;
    });
}

void QDDocSetNewSecurityData(QDDoc doc, void* securityData) {
    guarded([&] {
        require(doc != nullptr);
        SecurityState& security = doc->security;
        void* const replaced = std::exchange(security.newData, securityData);
        if (replaced != securityData && replaced != security.data)
            QDDocRecFreeSecurityData(doc, security.newHandler ? security.newHandler : security.handler, replaced);
    });
}
