// PDF files made from a few lines of text, and opened at object level.
//
//     TestPdf pdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>", stream("", "data")});
//     QabObj data = pdf.obj(3);
//     QabObj box = pdf.parse("[0 0 612 792]");
#pragma once

#include <nimbrel/files.h>

#include <string>
#include <vector>

#include "common/testing.h"
#include "objects/access.h"
#include "objects/document.h"
#include "objects/parser.h"
#include "support/file.h"
#include "support/format.h"

namespace nimbrel::test {

/// The values of the objects 1, 2, 3 and so on. An empty text leaves its number free.
using Objects = std::vector<std::string>;

/// The value of a stream object: `entries` and the right Length, then `data`.
inline std::string stream(std::string_view entries, std::string_view data) {
    return "<<" + std::string(entries) + "/Length " + std::to_string(data.size()) + ">>\nstream\n" + std::string(data) +
           "\nendstream";
}

/// A whole file with a cross-reference table. `trailer` holds the trailer's entries other than Size.
inline std::string buildPdf(const Objects& objects, std::string_view trailer = "/Root 1 0 R",
                            std::string_view version = "1.7") {
    std::string file = "%PDF-" + std::string(version) + "\n";
    std::string rows = "0000000000 65535 f \n";
    for (size_t i = 0; i < objects.size(); ++i) {
        rows += objects[i].empty() ? "0000000000 00001 f \n" : formatted("%010zu 00000 n \n", file.size());
        if (!objects[i].empty()) file += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
    }
    const size_t size = objects.size() + 1;
    return file + formatted("xref\n0 %zu\n", size) + rows + formatted("trailer\n<</Size %zu", size) +
           std::string(trailer) + formatted(">>\nstartxref\n%zu\n%%%%EOF\n", file.size());
}

/// The objects of a one-page document: 1 catalog, 2 page tree, 3 page, 4 contents, and `extra` from 5 on.
inline Objects onePage(std::string_view contents, std::string_view resources = "", const Objects& extra = {},
                       std::string_view pageEntries = "/MediaBox[0 0 100 100]", std::string_view catalogEntries = "") {
    Objects objects = {"<</Type/Catalog/Pages 2 0 R" + std::string(catalogEntries) + ">>",
                       "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                       "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(resources) + ">>" +
                           std::string(pageEntries) + ">>",
                       stream("", contents)};
    objects.insert(objects.end(), extra.begin(), extra.end());
    return objects;
}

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
    QabDocPtr doc_;
};

/// A well-formed file of the given objects, open at object level. Object 1 need not be a catalog.
class TestPdf : public OpenedPdf {
public:
    explicit TestPdf(const Objects& objects = {"<<>>"}, std::string_view trailer = "/Root 1 0 R")
        : OpenedPdf(buildPdf(objects, trailer)) {}
    TestPdf(std::initializer_list<std::string> objects) : TestPdf(Objects(objects)) {}
};

}  // namespace nimbrel::test
