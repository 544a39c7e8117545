// PDF files made from a few lines of text, and opened at object level.
//
//     TestPdf pdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>", stream("", "data")});
//     QabObj data = pdf.obj(3);
//     QabObj box = pdf.parse("[0 0 612 792]");
#pragma once

#include <nimbrel/files.h>

#include <string>

#include "common/pdf_builder.h"
#include "common/testing.h"
#include "objects/access.h"
#include "objects/document.h"
#include "objects/read/parser.h"
#include "support/files/file.h"
#include "support/format.h"

namespace nimbrel::test {

/// A file on disk that is removed at the end of its scope.
class TestFile {
public:
    explicit TestFile(std::string_view contents)
        : path_(folder_.write("test.pdf", contents)), pathName_(QUPathFromPlatformPath(path_.c_str())) {}

    const std::string& path() const { return path_; }
    /// On the default file system; it stays this file's.
    QUPathName pathName() const { return pathName_.get(); }
    const TempFolder& folder() const { return folder_; }

private:
    TempFolder folder_;
    std::string path_;
    PathPtr pathName_;
};

enum class Repair { Refused, Allowed };

/// The bytes of a file, open at object level.
class OpenedPdf {
public:
    explicit OpenedPdf(std::string_view contents, Repair repair = Repair::Refused) : file_(contents) {
        const QabDocOpenParams params{sizeof params, repair == Repair::Allowed, nullptr, file_.pathName(), nullptr};
        doc_.reset(QabDocOpenWithParams(&params));
    }

    QabDoc doc() const { return doc_.get(); }
    const TestFile& file() const { return file_; }
    QabObj obj(uint32_t number) const { return QabDocGetObjByID(doc(), number); }

    /// A direct object of this document; it may refer to the document's objects.
    QabObj parse(std::string_view text) const { return parseObject(doc(), text); }

private:
    TestFile file_;
    ObjectsPtr doc_;
};

/// A well-formed file of the given objects, open at object level. Object 1 need not be a catalog.
class TestPdf : public OpenedPdf {
public:
    explicit TestPdf(const Objects& objects = {"<<>>"}, std::string_view trailer = "/Root 1 0 R")
        : OpenedPdf(buildPdf(objects, trailer)) {}
    TestPdf(std::initializer_list<std::string> objects) : TestPdf(Objects(objects)) {}
};

}  // namespace nimbrel::test
