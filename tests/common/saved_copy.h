// Writing a document's objects out, so that other programs can judge them.
#pragma once

#include "common/document_fixture.h"

namespace nimbrel::test {

class SavedCopy {
public:
    explicit SavedCopy(QDDoc doc) : target_(""), file_(openFile(nullptr, target_.pathName(), fileMode::UpdateNew)) {
        QabDocSaveToFile(doc->objects, file_.get(), 0, nullptr);
    }

    const std::string& path() const { return target_.path(); }

private:
    TestFile target_;
    FilePtr file_;
};

inline testing::AssertionResult passesQpdfCheck(const std::string& path) {
    const CommandResult check = run("qpdf --check " + path + " 2>&1");
    return check.status == 0 ? testing::AssertionSuccess() : testing::AssertionFailure() << check.output;
}

}  // namespace nimbrel::test
