/*
 * Chooses where temporary files go by the file system that the data belong to, which is recognized
 * by its registered name.
 */
#include "support/files/protected_files.h"

#include "support/atoms.h"
#include "support/error.h"

namespace nimbrel {
namespace {

QUFileSys QabTempFileSysFor(QUFileSys fileSys) {
    if (!isProtectedFileSystem(fileSys)) return QUGetDefaultFileSys();
    const QUFileSys protectedTemporary = QUFileGetFileSysByName("RUruTempFileSys"_atom);
    // Falling back to the default file system here would put clear data outside the protected
    // place.
    require(protectedTemporary != nullptr, error::TempFileOpen);
    return protectedTemporary;
}

}  // namespace

bool isProtectedFileSystem(QUFileSys fileSys) {
    // Without the null test, a null `fileSys` would count as protected whenever the lookup returns
    // null.
    return fileSys && fileSys == QUFileGetFileSysByName("RUruFileSys"_atom);
}

TemporaryFile openTemporaryFileFor(QUFileSys fileSys) {
    TemporaryFile file(QUFileSysOpenTempFile(QabTempFileSysFor(fileSys), nullptr, fileMode::UpdateNew));
    require(file != nullptr, error::TempFileOpen);
    return file;
}

}  // namespace nimbrel
