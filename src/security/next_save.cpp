// Choosing the security that the next save writes.
#include "document/document.h"
#include "objects/access.h"
#include "security/registry.h"
#include "security/standard/password_entries.h"

using namespace nimbrel;

void QDDocSetNewCryptHandler(QDDoc doc, QUAtom handler) {
    guarded([&] {
        require(doc != nullptr);
        require(QDDocHasOwnerAccess(doc), error::NotPermitted);
        SecurityState& security = doc->security;
        const QDCryptHandler* const chosen = QDCryptHandlerFind(handler);
        const bool dataAreAnothers = security.newHandler && security.newHandler != chosen;
        if (handler == atom::Standard && security.newData && !dataAreAnothers)
            StdSecurityComputeAES256Entries(doc, *static_cast<StdSecurityData*>(security.newData));
        security.newHandlerName = handler;
        security.newHandler = chosen;
    });
}

void* QDDocNewSecurityData(QDDoc doc) {
    return guarded([&]() -> void* {
        require(doc != nullptr);
        const SecurityState& security = doc->security;
        const bool isChosen = security.newHandlerName != 0;
        const QDCryptHandler* handler = isChosen ? security.newHandler : security.handler;
        require(handler || !namesHandler(security.newHandlerName), error::NoCryptHandler);
        if (!handler || !handler->newSecurityData) return nullptr;
        return handler->newSecurityData(doc, isChosen ? nullObj : security.encryptDict);
    });
}

void QDDocSetNewSecurityData(QDDoc doc, void* securityData) {
    guarded([&] {
        require(doc != nullptr);
        SecurityState& security = doc->security;
        if (security.newHandlerName == atom::Standard && securityData)
            StdSecurityComputeAES256Entries(doc, *static_cast<StdSecurityData*>(securityData));
        void* const replaced = std::exchange(security.newData, securityData);
        if (replaced != securityData && replaced != security.data)
            QDDocRecFreeSecurityData(doc, security.newHandler ? security.newHandler : security.handler, replaced);
    });
}

void QDDocSecurityHandlerRecover(QDDoc doc) {
    guarded([&] {
        QDDocSetNewSecurityData(doc, nullptr);
        doc->security.newHandlerName = 0;
        doc->security.newHandler = nullptr;
    });
}

QUBool QDDocDisplaySecurityData(QDDoc doc) {
    return guarded([&] {
        const QUAtom name = QDDocGetNewCryptHandler(doc);
        const QDCryptHandler* handler = QDCryptHandlerFind(name);
        return handler && handler->displaySecurityData ? handler->displaySecurityData(doc, name) : QUBool(false);
    });
}
