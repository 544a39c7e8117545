// Documents opened from a few lines of text.
//
//     TestDoc doc(onePage("0 0 50 50 re f"));
//     PagePtr page = doc.page();
#pragma once

#include "common/pdf_fixture.h"
#include "document/document.h"
#include "document/pages/page.h"

namespace nimbrel::test {

/// The objects of a document of `count` pages under one node: 1 catalog, 2 page tree, and then each page followed by
/// its contents, which show "Page 1", "Page 2" and so on.
inline Objects numberedPages(int count, std::string_view catalogEntries = "") {
    Objects objects = {"<</Type/Catalog/Pages 2 0 R" + std::string(catalogEntries) + ">>", ""};
    std::string kids;
    for (int i = 0; i < count; ++i) {
        kids += formatted("%d 0 R ", 3 + 2 * i);
        objects.push_back(formatted("<</Type/Page/Parent 2 0 R/Contents %d 0 R>>", 4 + 2 * i));
        objects.push_back(stream("", formatted("BT/F 12 Tf 10 50 Td(Page %d)Tj ET", i + 1)));
    }
    objects[1] =
        "<</Type/Pages/MediaBox[0 0 100 100]/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>"
        "/Kids[" +
        kids + formatted("]/Count %d>>", count);
    return objects;
}

/// A file on disk, open as a document. It converts to QDDoc.
class TestDoc {
public:
    explicit TestDoc(const Objects& objects = onePage(""), std::string_view trailer = "/Root 1 0 R")
        : TestDoc(buildPdf(objects, trailer), Repair::Refused) {}
    TestDoc(std::initializer_list<std::string> objects) : TestDoc(Objects(objects)) {}
    /// From the bytes of a whole file.
    TestDoc(std::string_view contents, Repair repair)
        : file_(contents), doc_(QDDocOpen(file_.pathName(), nullptr, nullptr, repair == Repair::Allowed)) {}

    operator QDDoc() const { return doc_.get(); }
    QDDoc get() const { return doc_.get(); }
    QabDoc objects() const { return doc_->objects; }
    const TestFile& file() const { return file_; }

    /// Release it before the document goes.
    PagePtr page(int32_t number = 0) const { return acquirePage(get(), number); }
    QabObj obj(uint32_t number) const { return QabDocGetObjByID(objects(), number); }
    /// A direct object of this document; it may refer to the document's objects.
    QabObj parse(std::string_view text) const { return parseObject(objects(), text); }

private:
    TestFile file_;
    DocPtr doc_;
};

}  // namespace nimbrel::test
