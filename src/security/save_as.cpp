// Letting the user choose the security of the next save, through the handlers' own dialogs.
#include "document/document.h"
#include "objects/access.h"
#include "security/authorization.h"
#include "security/registry.h"

namespace nimbrel {
namespace {

constexpr int ownerPasswordTries = 3;

bool gainOwnerAccess(QDDoc doc) {
    if (!doc->security.handler || QDDocHasOwnerAccess(doc)) return true;
    // The first attempt passes no password, so a handler that needs none can grant access without
    // a dialog. Up to three prompts follow.
    bool granted = QDDocAuthorizeViaHandler(doc, nullptr, QDPermOwner) & QDPermOwner;
    for (int tries = 0; !granted && tries < ownerPasswordTries; ++tries) {
        void* authData = nullptr;
        // No data means no answer to try, so the remaining prompts are skipped.
        if (!QDDocGetAuthData(doc, QDPermOwner, &authData)) return false;
        const ScopeExit release([&] { QDDocAuthDataRelease(doc, authData); });
        granted = QDDocAuthorizeViaHandler(doc, authData, QDPermOwner) & QDPermOwner;
    }
    if (granted) QDDocSetOwnerAccess(doc);
    return granted;
}

// The data are cleared before the name changes, so that the former handler's record does not end
// up beside the new name.
void chooseWithoutData(QDDoc doc, QUAtom name) {
    QDDocSetNewSecurityData(doc, nullptr);
    QDDocSetNewCryptHandler(doc, name);
}

bool letUserEdit(QDDoc doc, QUAtom name, const QDCryptHandler& handler) {
    void* const shown = QDDocGetNewSecurityData(doc);
    void* edited = shown;
    if (handler.updateSecurityData && !handler.updateSecurityData(doc, &name, &edited)) return false;

    // A record that the handler created belongs to nobody until it is stored, so it is freed if
    // storing throws. The one that was shown is the document's own and must not be freed here.
    ScopeExit freeIfRefused([&] { QDDocRecFreeSecurityData(doc, &handler, edited != shown ? edited : nullptr); });
    QDDocSetNewSecurityData(doc, edited);
    freeIfRefused.dismiss();
    // The handler received the address of the name, so this stores whatever it left there.
    QDDocSetNewCryptHandler(doc, name);
    return true;
}

bool switchToHandler(QDDoc doc, QUAtom name, const QDCryptHandler& handler) {
    // A refusal or an exception after this point undoes the half-made choice.
    ScopeExit recover([&] { QDDocSecurityHandlerRecover(doc); });
    chooseWithoutData(doc, name);
    QDDocSetNewSecurityData(doc, QDDocNewSecurityData(doc));
    if (!letUserEdit(doc, name, handler)) return false;
    recover.dismiss();
    return true;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUBool QDDocSaveAsProc(QDDoc doc, QUAtom handlerName) {
    return guarded([&] {
        require(doc != nullptr);
        if (!gainOwnerAccess(doc)) return false;

        const QUAtom present = QDDocGetNewCryptHandler(doc);
        const QDCryptHandler* handler = QDCryptHandlerFind(handlerName);
        if (!handler) {
            // An unknown name, or the one for no handler, drops the security chosen so far and
            // still counts as success.
            if (namesHandler(present)) chooseWithoutData(doc, handlerName);
            return true;
        }
        if (namesHandler(present) && !QDDocFilterAuthorize(doc)) return false;
        return present == handlerName ? letUserEdit(doc, handlerName, *handler)
                                      : switchToHandler(doc, handlerName, *handler);
    });
}
