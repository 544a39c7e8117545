/*
 * Checks when opening a file yields a document that is already open, when it yields a new one and
 * when it is refused, and what becomes of documents and their files on closing. The tests write
 * small PDF files, open them through the public calls and compare handles, page counts, raised
 * errors and logged notifications. Where the file itself matters, the qpdf tool serves as an
 * independent judge. The table of open documents is shared by the whole process, so a document
 * left open by one test can upset another that counts them.
 */
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "common/notification_log.h"
#include "common/saved_copy.h"
#include "support/atoms.h"

namespace nimbrel::test {
namespace {

// Gives a document of its own for every call, even when the same file is open already.
DocPtr openAlone(const TestFile& file, uint16_t flags = 0) {
    return DocPtr(QDDocOpenEx2(file.pathName(), nullptr, nullptr, nullptr, flags, false));
}

std::string pathOfFile(QDDoc doc) { return QUFileSysGetPathString(nullptr, pathOf(QDDocGetFile(doc))); }

TEST(Open, SharesTheDocumentOfTheSameFileUnlessAskedNotTo) {
    const TestFile file(buildPdf(onePage("")));
    const TestFile link("");
    // The TestFile serves to obtain an unused path; symlink() fails if something still exists
    // there.
    unlink(link.path().c_str());
    ASSERT_EQ(symlink(file.path().c_str(), link.path().c_str()), 0);
    NotificationLog log;
    WATCH(log, PDDocDidOpen);
    WATCH(log, PDDocWillClose);
    WATCH(log, PDDocDidClose);

    // Opened silently, so it must leave no trace in the log that is checked below.
    const DocPtr alone = openAlone(file, QDOpenSilently | QDOpenRepair);
    const QDDoc first = QDDocOpen(file.pathName(), nullptr, nullptr, false);
    EXPECT_NE(first, alone.get());
    EXPECT_EQ(QDDocOpen(link.pathName(), nullptr, nullptr, false), first);
    // Two opens gave two holds on the document. This drops one without closing it, which is why
    // the log shows no more than the opening; the release below drops the second and closes it.
    QDDocClose(first);
    EXPECT_EQ(log.take(), "PDDocDidOpen");
    QDDocRelease(first);
    EXPECT_EQ(log.take(), "PDDocWillClose; PDDocDidClose");
    // Closing a document that is already gone must do no harm, and its stale handle must be
    // refused.
    QDDocClose(first);
    EXPECT_RAISES(error::BadParameter, QDDocAcquirePage(first, 0));
}

TEST(Open, SharesNoFileThatAHostMayCloseOrThatHasBeenReplaced) {
    const TestFile file(buildPdf(onePage("0 w")));
    FilePtr hosts = openFile(nullptr, file.pathName(), fileMode::Read);
    const FilePtr another = openFile(nullptr, file.pathName(), fileMode::Read);
    DocPtr first(QDDocOpenFromQUFile(hosts.get(), nullptr, false));
    const DocPtr same(QDDocOpenFromQUFile(hosts.get(), nullptr, false));
    EXPECT_EQ(same.get(), first.get());
    // The host may close its file object at any time, so an open by path must not depend on it.
    // The reverse is fine: `another` leads to the document opened by path.
    const DocPtr byPath(QDDocOpen(file.pathName(), nullptr, nullptr, false));
    EXPECT_NE(byPath.get(), first.get());
    EXPECT_EQ(DocPtr(QDDocOpenFromQUFile(another.get(), nullptr, false)).get(), byPath.get());

    // The rename puts a different file at the path, while the open document goes on reading the
    // old one: 2 pages for the newcomer, 1 for `byPath`.
    std::filesystem::rename(file.folder().write("new.pdf", buildPdf(numberedPages(2))), file.path());
    EXPECT_EQ(QDDocGetNumPages(DocPtr(QDDocOpen(file.pathName(), nullptr, nullptr, false)).get()), 2);
    EXPECT_EQ(QDDocGetNumPages(byPath.get()), 1);

    const TestFile overwritten(buildPdf(onePage("0 w")));
    const DocPtr old(QDDocOpen(overwritten.pathName(), nullptr, nullptr, false));
    // Here the file stays the same and its contents change, so comparing path or file identity
    // would not be enough. The temporary stream is flushed and closed at the end of the statement,
    // before the file is opened again.
    std::ofstream(overwritten.path()) << buildPdf(numberedPages(2));
    EXPECT_EQ(QDDocGetNumPages(DocPtr(QDDocOpen(overwritten.pathName(), nullptr, nullptr, false)).get()), 2);
}

TEST(Open, TellsWhyAFileIsRefused) {
    std::string withoutXref = buildPdf(onePage(""));
    // The 10 skips "startxref\n", so the first digit of the offset is overwritten and the offset
    // no longer leads to the table.
    withoutXref.replace(withoutXref.rfind("startxref\n") + 10, 1, "1");
    const std::pair<std::string, QUErrorCode> cases[] = {
        {buildPdf({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>"}), error::NoPages},
        {buildPdf({"<</Type/Catalog>>"}), error::BadPagesRoot},
        {buildPdf(onePage(""), "/Root 1 0 R/Encrypt<</Filter/Nobody>>"), error::NoCryptHandler},
        {withoutXref, error::NeedsRepair}};
    for (const auto& [contents, code] : cases) EXPECT_RAISES(code, openAlone(TestFile(contents)));
    // A refused open must not leave a half-opened document in the table.
    EXPECT_TRUE(openDocuments().empty());
    EXPECT_EQ(QDDocGetNumPages(TestDoc(withoutXref, Repair::Allowed)), 1);
}

TEST(Open, RefusesADocumentThatCannotBeRegistered) {
    const TestFile file(buildPdf(onePage("")));
    std::vector<DocPtr> documents;
    while (documents.size() < 128) documents.push_back(openAlone(file));
    // The table holds 128 documents, and created ones need a place as much as opened ones.
    EXPECT_RAISES(error::DocTableFull, openAlone(file));
    EXPECT_RAISES(error::DocTableFull, QDDocCreate());

    int visits = 0;
    // The callback returns false on its third call, so the count stops at 3 although 128 documents
    // are open.
    QDEnumDocs([](QDDoc, void* count) -> QUBool { return ++*static_cast<int*>(count) < 3; }, &visits);
    EXPECT_EQ(visits, 3);
}

TEST(Open, ACreatedDocumentIsASoundFileThatGoesWithIt) {
    DocPtr doc(QDDocCreate());
    const std::string path = pathOfFile(doc.get());
    const CommandResult xref = run("qpdf --show-xref " + path + " 2>&1");
    EXPECT_EQ(xref.status, 0) << xref.output;
    EXPECT_EQ(QDDocGetNumPages(doc.get()), 0);
    EXPECT_EQ(QDDocGetID(doc.get(), 1, nullptr, 0), 16);
    // The length of a PDF date with its time zone: 2 for "D:", 14 digits and 7 for a zone such as
    // +01'00'.
    EXPECT_EQ(QDDocGetInfo(doc.get(), "CreationDate", nullptr, 0), 23);
    EXPECT_EQ(QDDocGetPermissionsEx(doc.get()), QDPermAll);
    doc.reset();
    EXPECT_NE(access(path.c_str(), F_OK), 0);
}

TEST(Open, ACoverHidesTheDocumentWhichStillOpensByItsLength) {
    const TestDoc doc(numberedPages(3));
    const TestFile cover(buildPdf(numberedPages(1)));
    // Taken before the cover is appended, since the length of the original is what later locates
    // it in the file.
    const uint32_t length = QUFileGetEOF(QDDocGetFile(doc));
    const QDCoverParams params{sizeof params, nullptr, cover.pathName()};
    ASSERT_EQ(QDDocAppendCover(doc, &params, "Sealed"_atom), 0u);
    EXPECT_TRUE(passesQpdfCheck(doc.file().path()));
    EXPECT_EQ(run("qpdf --show-npages " + doc.file().path()).output, "1\n");
    const std::string trailer = run("qpdf --show-object=trailer " + doc.file().path()).output;
    EXPECT_NE(trailer.find(formatted("/Wrapper << /Type /Sealed >> /WrapperOffset %u", length)), trailer.npos)
        << trailer;

    // The hidden document is opened from a copy in a file of its own, which must vanish when it is
    // closed.
    DocPtr wrapped(QDDocOpenByDoc(doc, length));
    EXPECT_EQ(QDDocGetNumPages(wrapped.get()), 3);
    const std::string copy = pathOfFile(wrapped.get());
    wrapped.reset();
    EXPECT_NE(access(copy.c_str(), F_OK), 0);
}

TEST(Open, AttachmentsEndNewestFirstWhileTheObjectsStillLive) {
    // Looks up the catalog while being destroyed, which shows whether the objects outlive the
    // attachments.
    struct Reader {
        ~Reader() { *log += isDict(catalogOf(doc)) ? "catalog " : "gone "; }
        QDDoc doc;
        std::string* log;
    };
    struct Later {
        ~Later() { *log += "later "; }
        std::string* log;
    };
    // Declared outside the block because the destructors write to it when `doc` goes.
    std::string log;
    {
        const TestDoc doc;
        Reader& reader = doc.get()->attachments.obtain<Reader>(doc.get(), &log);
        doc.get()->attachments.obtain<Later>(&log);
        EXPECT_EQ(doc.get()->attachments.find<Reader>(), &reader);
    }
    // `Later` was attached second and so ends first.
    EXPECT_EQ(log, "later catalog ");
}

}  // namespace
}  // namespace nimbrel::test
