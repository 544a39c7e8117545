#include "support/files/protected_files.h"

#include "support/atoms.h"
#include "support/error.h"
#include "support/files/file.h"

namespace nimbrel {
namespace {

QUFileSys QabTempFileSysFor(QUFileSys fileSys) {
    if (!isProtectedFileSystem(fileSys)) return QUGetDefaultFileSys();
    const QUFileSys protectedTemporary = QUFileGetFileSysByName("RUruTempFileSys"_atom);
    require(protectedTemporary != nullptr, error::TempFileOpen);
    return protectedTemporary;
}

}  // namespace

bool isProtectedFileSystem(QUFileSys fileSys) {
    return fileSys && fileSys == QUFileGetFileSysByName("RUruFileSys"_atom);
}

QUFile openTemporaryFileFor(QUFileSys fileSys) {
    const QUFile file = QUFileSysOpenTempFile(QabTempFileSysFor(fileSys), nullptr, fileMode::UpdateNew);
    require(file != nullptr, error::TempFileOpen);
    return file;
}

}  // namespace nimbrel
