// Servers open what their workers share, and then fork them.
#include <nimbrel/library.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "common/document_fixture.h"
#include "objects/document_record.h"
#include "support/files/file.h"

namespace nimbrel::test {
namespace {

std::string placeOf(QUFile file) { return QUFileSysGetPathString(nullptr, pathOf(file)); }

TEST(Fork, LeavesAProcessItsTemporaryFiles) {
    const DocPtr created(QDDocCreate());
    const QabDoc objects = created->objects;
    const QabObj before = makeStream(objects, asBytes("before"));
    // The stream has to be made first, as front() needs a temporary file to be there.
    const QUFile data = objects->temporaryFiles.front().get();
    const std::string paths[] = {placeOf(data), placeOf(created->file)};
    const uint32_t length = QUFileGetEOF(data);

    const pid_t worker = fork();
    // The worker reports through its exit status, as its failed expectations would not reach the
    // parent.
    if (worker == 0) {
        bool ownIsKept = false;
        const QUErrorCode failure = attempt([&] {
            const QabObj own = makeStream(objects, asBytes("of the worker"));
            ownIsKept = asText(*readStream(own, 99)) == "of the worker" && asText(*readStream(before, 99)) == "before";
            // Once the worker has written, its data must lie in another file than the one that the
            // parent still uses.
            ownIsKept &= !std::filesystem::equivalent(placeOf(data), paths[0]);
        });
        // The path is asked for before the stop, and the file must be gone after it.
        const std::string own = placeOf(data);
        CoreLibFin();
        // Ends the worker without running the destructors and exit handlers that it has copied
        // from the parent.
        _exit(failure != 0 || !ownIsKept || std::filesystem::exists(own));
    }
    int status = -1;
    waitpid(worker, &status, 0);
    EXPECT_EQ(status, 0);
    // What the worker wrote must not have reached the parent's file.
    EXPECT_EQ(QUFileGetEOF(data), length);
    for (const std::string& path : paths) EXPECT_TRUE(std::filesystem::exists(path)) << path;
}

}  // namespace
}  // namespace nimbrel::test
