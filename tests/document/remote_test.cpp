/*
 * Opens files over HTTP from a local test server whose manner can be changed in the middle of a
 * test. The first tests read raw bytes through the URL file system and check that bad, mixed or
 * endless answers are never taken for data. The later ones open PDF files linearized by qpdf,
 * where hint tables tell which bytes a page needs, and check how little is fetched. A common
 * pattern is to let something arrive, make the server fail, see an error instead of wrong results,
 * and then let the server recover and repeat the same call.
 */
#include <nimbrel/actions.h>
#include <nimbrel/assembly.h>
#include <nimbrel/bookmarks.h>
#include <nimbrel/memory.h>
#include <nimbrel/metadata.h>
#include <nimbrel/save.h>
#include <nimbrel/thumbnails.h>
#include <sys/wait.h>

#include <future>
#include <map>
#include <random>

#include "common/picture.h"
#include "common/sample_data.h"
#include "document/hint_tables.h"
#include "http_server.h"
#include "objects/document_record.h"
#include "support/atoms.h"
#include "support/text/text.h"

namespace nimbrel::test {
namespace {

using Manner = HttpServer::Manner;

// The same seed gives the same text, so expected contents can be made again instead of kept.
// Letters alone also need no escaping inside a PDF string.
std::string noise(size_t size, unsigned seed) {
    std::mt19937 random(seed);
    std::string text(size, '\0');
    for (char& c : text) c = char('a' + random() % 26);
    return text;
}

FilePtr openUrl(const char* url) {
    const QUFileSys fileSys = QUFileGetFileSysByName("URL"_atom);
    return openFile(fileSys, PathPtr(QUFileSysCreatePathName(fileSys, "Cstring"_atom, url, nullptr), {fileSys}).get(),
                    fileMode::Read);
}

std::string readAt(const FilePtr& file, uint32_t position, int32_t count) {
    std::string bytes(count, '\0');
    QUFileSetPos(file.get(), position);
    // A read at the end of the file gives fewer bytes than asked for, or none, and the string
    // shrinks to match.
    bytes.resize(QUFileRead(file.get(), bytes.data(), count));
    return bytes;
}

TEST(UrlFile, GivesTheRightBytesWhateverTheServerMakesOfRanges) {
    const std::string contents = noise(4 * 65536, 1);
    for (const Manner manner : {Manner::Ranges, Manner::ShortRanges, Manner::WholeFileOnlyByGet}) {
        HttpServer server(contents, manner);
        const FilePtr file = openUrl((server.url() + std::string("?with spaces")).c_str());
        // Opening alone sends nothing; the first read does.
        EXPECT_EQ(server.requests, 0u);
        EXPECT_EQ(readAt(file, 1000000, 10), "");
        // The range crosses 131072 and 196608, both multiples of 65536, so pieces must be joined.
        // EXPECT_TRUE keeps 70000 characters out of a failure message.
        EXPECT_TRUE(readAt(file, 130000, 70000) == contents.substr(130000, 70000));
        EXPECT_EQ(readAt(file, contents.size() - 5, 100), contents.substr(contents.size() - 5));

        const size_t requests = server.requests;
        // These bytes lie within the 70000 read above and must come from memory.
        EXPECT_EQ(readAt(file, 140000, 10), contents.substr(140000, 10));
        EXPECT_EQ(server.requests, requests);
        EXPECT_EQ(QUFileGetEOF(file.get()), contents.size());
    }
}

TEST(UrlFile, NeverTakesABadAnswerForData) {
    for (const Manner manner :
         {Manner::NotFound, Manner::WrongRange, Manner::BreaksOff, Manner::RedirectsToLocalFile}) {
        const HttpServer server(noise(1000, 1), manner);
        EXPECT_RAISES(error::FileTimeout, readAt(openUrl(server.url()), 0, 10));
    }
    const HttpServer missing("", Manner::NotFound);
    EXPECT_RAISES(error::FileIO, QUFileGetEOF(openUrl(missing.url()).get()));
    EXPECT_RAISES(error::FileOpenFailed, QDDocOpenFromURL(missing.url(), nullptr, false, nullptr, nullptr));
    const TestFile local(buildPdf(onePage("")));
    // The file is a good PDF, so the refusal has to come from the scheme of its address.
    EXPECT_RAISES(error::FileOpenFailed,
                  QDDocOpenFromURL(("file://" + local.path()).c_str(), nullptr, false, nullptr, nullptr));
}

TEST(UrlFile, GoesOnWhenTheServerDoes) {
    const std::string contents = noise(4 * 65536, 1);
    for (const Manner manner : {Manner::NotFound, Manner::LoggedOut, Manner::WrongRange, Manner::WrongTotal,
                                Manner::BreaksOff, Manner::RedirectsToLocalFile}) {
        SCOPED_TRACE(int(manner));
        HttpServer server(contents);
        const FilePtr file = openUrl(server.url());
        EXPECT_EQ(readAt(file, 0, 10), contents.substr(0, 10));
        server.manner = manner;
        // Position 140000 was not part of the first read, so a request is needed and fails. The
        // failure must leave nothing behind: the same handle then gives the right bytes.
        EXPECT_RAISES(error::FileTimeout, readAt(file, 140000, 10));
        server.manner = Manner::Ranges;
        EXPECT_EQ(readAt(file, 140000, 10), contents.substr(140000, 10));
        EXPECT_EQ(QUFileGetEOF(file.get()), contents.size());
    }
}

TEST(UrlFile, NeverMixesTwoVersions) {
    const std::string old = noise(4 * 65536, 1), sameLength = noise(old.size(), 2);
    const std::string monday = "Last-Modified: Mon, 21 Dec 2026 10:00:00 GMT\r\n";
    const std::string tuesday = "Last-Modified: Tue, 22 Dec 2026 10:00:00 GMT\r\n";
    // Each row is one sign of a new version: a strong tag under an unchanged date, a weak tag, the
    // date alone, and with no header at all the length, which grows by six bytes. In the first
    // three rows the length is the same and cannot help.
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {"ETag: \"1\"\r\n" + monday, "ETag: \"2\"\r\n" + monday, sameLength},
        {"ETag: W/\"1\"\r\n", "ETag: W/\"2\"\r\n", sameLength},
        {monday, tuesday, sameLength},
        {"", "", old + "longer"}};
    for (const auto& [before, after, contents] : cases) {
        SCOPED_TRACE(before);
        HttpServer server("");
        server.replace(old, before);
        const FilePtr file = openUrl(server.url());
        EXPECT_EQ(readAt(file, 70000, 10), old.substr(70000, 10));
        server.replace(contents, after);
        EXPECT_RAISES(error::FileTimeout, readAt(file, 140000, 10));
        // With the old version back, the handle goes on where it failed.
        server.replace(old, before);
        EXPECT_EQ(readAt(file, 140000, 10), old.substr(140000, 10));
    }
}

TEST(UrlFile, AForkedProcessMakesConnectionsOfItsOwn) {
    const std::string contents = noise(4 * 65536, 1);
    HttpServer server(contents, Manner::KeepsConnections);
    const FilePtr file = openUrl(server.url());
    EXPECT_EQ(readAt(file, 0, 10), contents.substr(0, 10));
    const pid_t worker = fork();
    if (worker == 0) {
        bool isRight = false;
        attempt([&] { isRight = readAt(file, 100000, 10) == contents.substr(100000, 10); });
        // isRight stays false if the read does not finish. _exit ends the child without running
        // the parent's test cleanup a second time.
        _exit(!isRight);
    }
    int status = -1;
    waitpid(worker, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(readAt(file, 200000, 10), contents.substr(200000, 10));
    // One connection is the parent's, used again for its last read, and one the child's. On a
    // shared socket the answers of the two processes could get mixed.
    EXPECT_EQ(server.connections, 2u);
}

TEST(UrlFile, TakesNoMoreThanTheServerHasAnnounced) {
    const HttpServer server(noise(100'000, 1), Manner::NeverEnds);
    const FilePtr file = openUrl(server.url());
    EXPECT_EQ(QUFileGetEOF(file.get()), 100'000u);
    EXPECT_RAISES(error::FileTimeout, readAt(file, 0, 10));
    // The server announces 100,000 bytes and goes on sending. The client has to hang up, well
    // before 30 MiB have gone out.
    EXPECT_LT(server.bytesSent, 30u << 20);
}

constexpr int pageCount = 30;

// A percent sign starts a comment in a content stream, so the page has a size but draws nothing.
std::string contentsOfPage(int number) { return "%" + noise(100000, number) + "\n"; }

/// Large pages, each two of which share a form, linearized by qpdf.
std::string linearized(const std::string& options) {
    Objects objects = numberedPages(pageCount);
    for (int i = 0; i < pageCount; ++i) {
        // Page i is object 3 + 2i and its contents object 4 + 2i, so the forms begin at 3 + 60 =
        // 63. Pages 4 and 5 both use 63 + 2 = 65.
        objects[2 + 2 * i] = formatted("<</Type/Page/Parent 2 0 R/Contents %d 0 R/Resources<</XObject<</X %d 0 R>>>>>>",
                                       4 + 2 * i, 3 + 2 * pageCount + i / 2);
        objects[3 + 2 * i] = stream("", contentsOfPage(i));
        if (i % 2 == 0) objects.push_back(stream("/Subtype/Form/BBox[0 0 1 1]", "%" + noise(20000 + 500 * i, i)));
    }
    // Goes in right behind the opening brackets of the catalog. The metadata is pushed next and so
    // gets the number size + 1.
    objects[0].insert(2, formatted("/Metadata %d 0 R", int(objects.size()) + 1));
    objects.push_back(stream("/Type/Metadata/Subtype/XML", noise(200000, 0)));
    const TestFile plain(buildPdf(objects));
    // Uncompressed streams keep their sizes, so the tests can compare bytes sent with bytes in the
    // file. An option passed in comes later and can override this.
    return run("qpdf --linearize --compress-streams=n " + options + " " + plain.path() + " -").output;
}

DocPtr openFrom(const HttpServer& server, bool readWhole = false) {
    return DocPtr(QDDocOpenFromURL(server.url(), nullptr, readWhole, nullptr, nullptr));
}

std::string textOf(QabObj stream) { return std::string(asText(readStream(stream, SIZE_MAX).value())); }

TEST(Remote, ALinearizedFileGivesOnePageWithoutAFullDownload) {
    for (const char* options : {"", "--object-streams=generate"}) {
        SCOPED_TRACE(options);
        const std::string file = linearized(options);
        HttpServer server(file);
        const DocPtr doc = openFrom(server);
        ASSERT_TRUE(QDDocRemoteBrowse(doc.get()));
        ASSERT_EQ(QDDocGetNumPages(doc.get()), pageCount);

        // Acquiring fetches all that the page needs.
        const PagePtr page = acquirePage(doc.get(), 20);
        // From here on nothing more can be fetched, so the contents and the form must have arrived
        // with the page. The form has 20000 + 500 * 20 letters and a percent sign, 30001 bytes.
        server.manner = Manner::NotFound;
        EXPECT_TRUE(textOf(get(page->object, atom::Contents)) == contentsOfPage(20));
        EXPECT_EQ(textOf(get(get(QDPageGetQabResources(page.get()), atom::XObject), "X"_atom)).size(), 30001u);
        EXPECT_EQ(QDPageNumFromQabObj(page->object), 20);
        EXPECT_LT(server.bytesSent, file.size() / 4);

        EXPECT_RAISES(error::FileTimeout, acquirePage(doc.get(), 10));
        server.manner = Manner::Ranges;
        EXPECT_TRUE(textOf(get(acquirePage(doc.get(), 10)->object, atom::Contents)) == contentsOfPage(10));

        // The hints describe the tree as it was, so browsing by them ends with an edit. Page 3 is
        // now the former page 4.
        QDDocDeletePages(doc.get(), 0, 0, nullptr, nullptr);
        EXPECT_FALSE(QDDocRemoteBrowse(doc.get()));
        EXPECT_TRUE(textOf(get(acquirePage(doc.get(), 3)->object, atom::Contents)) == contentsOfPage(4));
    }
}

TEST(Remote, HintsPointAtTheObjectsTheyName) {
    const std::string file = linearized("");
    const HttpServer server(file);
    const DocPtr doc = openFrom(server);
    int checked = 0;
    for (const auto* groups : {&doc->hints->pages, &doc->hints->shared}) {
        for (const ObjectGroup& group : *groups) {
            if (group.length == 0) continue;
            EXPECT_TRUE(file.substr(group.offset, 20).starts_with(formatted("%u 0 obj", group.firstObject)));
            ++checked;
        }
    }
    // 30 + 15 - 1 = 44 groups have a length. Without this check, empty tables would pass.
    EXPECT_EQ(checked, pageCount + pageCount / 2 - 1);
}

TEST(Remote, HintTablesThatQpdfDoesNotWriteAreRead) {
    const std::string pages = fromHex("0000000100000010000000000001") + std::string(22, 0);
    const std::string shared = fromHex("0000000500000100000000010000000300000000001000041230");
    // Two thumbnails, after one and two pages without; then three bytes of items.
    const std::string thumbnails = fromHex(
        "000000070000020000000002000200000020000400000001000100000009000003000000000100000040"
        "604035");
    const std::string info = fromHex("00000002000000100000000100000008");
    const std::string form = fromHex(
        "00000003000004000000000200000030000000020004"
        "21");
    std::string entries, data = pages;
    // Each key gets the offset at which its table starts in the joined data. The page table comes
    // first with 14 + 22 = 36 bytes, so the entry for S is 36.
    for (const auto& [key, table] : {std::pair('S', shared), {'T', thumbnails}, {'I', info}, {'V', form}}) {
        entries += formatted("/%c %zu", key, data.size());
        data += table;
    }
    Objects objects(10, "null");
    objects[0] = stream(entries, data);
    const TestPdf pdf(objects);
    pdf.doc()->file.linearization = {
        .fileLength = 5000, .hintLength = 1000, .firstPageEnd = 1100, .pageCount = 1, .hintStream = pdf.obj(1)};

    const QDHintTables hints = readHintTables(pdf.doc());
    const auto describe = [](const ObjectGroup& group) {
        // "6+1 at 1274+19" reads as one object, number 6, in 19 bytes from offset 1274.
        return formatted("%u+%u at %u+%u", group.firstObject, group.objectCount, group.offset, group.length);
    };
    EXPECT_EQ(describe(hints.shared.at(2)), "6+1 at 1274+19");
    // Page 0 has no thumbnail and page 1 has the first; pages 2 and 3 have none, so the second
    // belongs to page 4.
    EXPECT_EQ(hints.thumbnails.at(1).page, 4u);
    EXPECT_EQ(describe(hints.thumbnails.at(1).group), "8+2 at 1547+37");
    EXPECT_EQ(describe(hints.sharedByThumbnails), "9+1 at 1768+64");
    EXPECT_TRUE(hints.info.value().fetched);
    EXPECT_EQ(describe(hints.form.value()), "3+2 at 2024+48");
    EXPECT_EQ(hints.form->sharedGroups, (std::vector<uint32_t>{2, 1}));
}

TEST(Remote, WrongHintsOnlyCostTime) {
    std::string file = linearized("--compress-streams=y");  // Newer releases of qpdf leave the hints alone otherwise.
    // The first page's object number now names one of its neighbours.
    file[file.find(" /E ") - 1] ^= 1;
    const HttpServer misleading(file);
    const DocPtr doc = openFrom(misleading);
    // A wrong object number must not lead to a wrong page. The hints are still used, and page 0
    // comes out right.
    EXPECT_TRUE(QDDocRemoteBrowse(doc.get()));
    EXPECT_TRUE(textOf(get(acquirePage(doc.get(), 0)->object, atom::Contents)) == contentsOfPage(0));

    // Both strings have 20 characters. A different length would shift all that follows and break
    // the offsets in the file.
    const std::string_view filter = "/Filter /FlateDecode", pageTableBeyondData = "/P 99999            ";
    file.replace(file.find(filter), filter.size(), pageTableBeyondData);
    const HttpServer unreadable(file);
    EXPECT_FALSE(QDDocRemoteBrowse(openFrom(unreadable).get()));
    // The hints are of no use now, so the file is fetched whole, and each byte just once.
    EXPECT_EQ(unreadable.bytesSent, file.size());
}

TEST(Remote, OtherFilesAreDownloadedWholeUnlessCancelled) {
    const HttpServer plain(buildPdf(onePage(contentsOfPage(0))));
    EXPECT_EQ(QDDocGetNumPages(openFrom(plain).get()), 1);
    EXPECT_RAISES(error::UserStop, QDDocOpenFromURL(
                                       plain.url(), nullptr, false, [](void*) -> QUBool { return true; }, nullptr));

    const HttpServer large(linearized(""));
    EXPECT_FALSE(QDDocRemoteBrowse(openFrom(large, true).get()));
    // The streams alone come to over 3.6 million bytes, which would take more than 50 requests of
    // 65536 bytes. A full download has to ask for larger pieces.
    EXPECT_LT(large.requests, 20u);
}

TEST(Remote, PagesReturnWithTheNextLoginAndAreNotSavedWithoutTheirContents) {
    HttpServer server(linearized(""));
    const DocPtr doc = openFrom(server);
    server.manner = Manner::LoggedOut;
    EXPECT_RAISES(error::FileTimeout, acquirePage(doc.get(), 20));
    const TestFile target("");
    const auto save = [&] {
        QDDocSave(doc.get(), QDSaveFull | QDSaveCopy, target.pathName(), nullptr, nullptr, nullptr);
    };
    // Saving fails rather than writing a file whose pages lack their contents.
    EXPECT_RAISES(error::FileTimeout, save());

    server.manner = Manner::Ranges;
    EXPECT_TRUE(textOf(get(acquirePage(doc.get(), 20)->object, atom::Contents)) == contentsOfPage(20));
    save();
    const DocPtr saved(QDDocOpen(target.pathName(), nullptr, nullptr, false));
    // Pages 0 and 29 were not acquired before, so the save itself had to fetch them.
    for (const int number : {0, 10, pageCount - 1})
        EXPECT_TRUE(textOf(get(acquirePage(saved.get(), number)->object, atom::Contents)) == contentsOfPage(number));
}

TEST(Remote, WhatHintsDoNotListIsReadAsItIsNeeded) {
    const TestFile plain(buildPdf(numberedPages(3, "/Names<</Dests<</Names[(a)[5 0 R/Fit]]>>>>")));
    const HttpServer server(run("qpdf --linearize " + plain.path() + " -").output);
    const DocPtr doc = openFrom(server);
    ASSERT_TRUE(QDDocRemoteBrowse(doc.get()));
    int32_t page = -1;
    // The destination names object 5, which is page 1 because page i is object 3 + 2i.
    QDViewDestGetAttr(QDViewDestResolve(parseObject(doc->objects, "(a)"), doc.get()), &page, nullptr, nullptr, nullptr);
    EXPECT_EQ(page, 1);

    EXPECT_FALSE(QDThumbIsValid(doc.get(), 1));
    QDDocCreateThumbs(doc.get(), 1, 1, nullptr, nullptr, atom::DeviceRGB, 8, 0, nullptr, nullptr, nullptr, nullptr,
                      nullptr);
    int32_t width, height;
    uint8_t* pixels = nullptr;
    EXPECT_GT(QDThumbGet(doc.get(), 1, &width, &height, &pixels), 0);
    QUfree(pixels);

    const QabObj second = QDDocGetPageObjByNum(doc.get(), 1);
    QabArrayRemoveNth(get(get(catalogOf(doc.get()), atom::Pages), atom::Kids), 0);
    EXPECT_EQ(QDPageNumFromQabObj(second), 0) << "the host knows better than the hints";
}

TEST(Remote, WhatHasNotArrivedIsNeitherMadeUpNorWrittenAnew) {
    // Each of these objects takes up several of the blocks that are fetched.
    const std::string padding = "/Padding(" + noise(200000, 1) + ")";
    // Objects 1 to 4 make up the page. The outline is 5, its chapters 6, 7 and 8, and the
    // information dictionary 9.
    Objects objects = numberedPages(1, "/Outlines 5 0 R");
    objects.push_back("<</First 6 0 R/Last 8 0 R/Count 3" + padding + ">>");
    for (const char* links : {"/Next 7 0 R", "/Prev 6 0 R/Next 8 0 R", "/Prev 7 0 R"})
        objects.push_back(formatted("<</Title(Chapter)/Parent 5 0 R%s", links) + padding + ">>");
    objects.push_back("<</Title(Overview)" + padding + ">>");
    const TestFile plain(buildPdf(objects, "/Root 1 0 R/Info 9 0 R"));
    HttpServer server(run("qpdf --linearize " + plain.path() + " -").output);
    const DocPtr doc = openFrom(server);
    ASSERT_TRUE(QDDocRemoteBrowse(doc.get()));
    // Without their hints the outline objects are not fetched ahead but read one by one.
    doc->hints->outlines.reset();

    const auto titleLength = [&] { return QDDocGetInfo(doc.get(), "Title", nullptr, 0); };
    const auto lastChapter = [&] { return QDBookmarkGetLastChild(QDDocGetBookmarkRoot(doc.get())); };
    server.manner = Manner::LoggedOut;
    // An object that has not arrived must not pass for one that does not exist: the title would
    // seem empty, and setting the author or asking for the bookmark root could create a new object
    // over the real one.
    EXPECT_RAISES(error::FileTimeout, titleLength());
    EXPECT_RAISES(error::FileTimeout, QDDocSetInfo(doc.get(), "Author", "A", 1));
    EXPECT_RAISES(error::FileTimeout, lastChapter());
    server.manner = Manner::Ranges;
    EXPECT_EQ(titleLength(), 8);
    // From chapter 8 back over 7 to 6, which is the first, so the failed calls have left the chain
    // whole.
    EXPECT_EQ(QabObjGetID(QDBookmarkGetPrev(QDBookmarkGetPrev(lastChapter()))),
              QabObjGetID(QDBookmarkGetFirstChild(QDDocGetBookmarkRoot(doc.get()))));
}

TEST(Remote, WhatACallNoLongerAsksForIsNotBroken) {
    // They fill four object streams, each of which takes up several of the blocks that are fetched.
    Objects objects = onePage("", "", {}, "/MediaBox[0 0 9 9]", "/All 305 0 R");
    std::string all;
    // onePage fills objects 1 to 4, so these are 5 to 304, and the array that lists them is 305.
    for (int number = 5; number < 305; ++number) {
        objects.push_back("(" + noise(8000, number) + ")");
        all += formatted("%d 0 R ", number);
    }
    objects.push_back("[" + all + "]");
    const TestFile plain(buildPdf(objects));
    HttpServer server(run("qpdf --object-streams=generate " + plain.path() + " -").output);
    const FilePtr file = openUrl(server.url());
    const DocPtr doc(QDDocOpenFromQUFile(file.get(), nullptr, false));
    std::map<uint32_t, QabObj> stringOfStream;
    doc->objects->entries.forEachUsed([&](uint32_t number, const QabObjEntry& entry) {
        // A later entry replaces an earlier one of the same stream, which leaves one object for
        // each.
        if (entry.inObjectStream()) stringOfStream[entry.container] = QabDocGetObjByNum(doc->objects, number);
    });
    ASSERT_EQ(stringOfStream.size(), 4u);

    // The third has arrived, and the fourth, which the list names first, has not.
    const auto fourth = std::prev(stringOfStream.end()), third = std::prev(fourth);
    const auto offsetOf = [&](auto stream) { return doc->objects->entries.find(stream->first)->offset; };
    // Reading from the start of the third stream to the start of the fourth brings the third into
    // memory.
    Bytes arrived(offsetOf(fourth) - offsetOf(third));
    readFileAt(file.get(), offsetOf(third), arrived);
    const QabObj list = parseObject(doc->objects, "[]");
    for (const auto stream : {fourth, third}) append(list, stream->second);

    server.manner = Manner::LoggedOut;
    const ObjectsPtr other(QabDocCreate(0));
    // The copy fails at the fourth stream, which comes first in the list. The third must not be
    // spoilt by that: once the server answers again, both elements have to be strings.
    EXPECT_RAISES(error::FileTimeout, QabObjCopy(list, other.get(), true));
    server.manner = Manner::Ranges;
    EXPECT_TRUE(std::ranges::all_of(elementsOf(list), isString));
}

QUBool stopAtOnce(void*) { return true; }

TEST(Remote, ASlowServerHoldsNobodyWhoCancels) {
    for (const Manner manner : {Manner::Stalls, Manner::Trickles}) {
        HttpServer server(linearized(""), manner);
        EXPECT_RAISES(error::UserStop, QDDocOpenFromURL(server.url(), nullptr, false, stopAtOnce, nullptr));

        server.manner = Manner::Ranges;
        const DocPtr doc = openFrom(server);
        const PagePtr page = acquirePage(doc.get(), 10);
        // Marked as fetched, the group is not asked for when the page is acquired. Its contents
        // are still missing when it is drawn, so the drawing itself has to wait and notice the
        // cancel.
        doc->hints->pages[20].fetched = true;
        const PagePtr unread = acquirePage(doc.get(), 20);
        server.manner = manner;
        Picture picture(page.get());
        EXPECT_EQ(picture.draw(unread.get(), 0, nullptr, stopAtOnce), -1);
        server.manner = Manner::Ranges;
        EXPECT_EQ(picture.draw(unread.get()), 0);

        const DocPtr merged(QDDocCreate());
        const auto insert = [&] {
            QDDocInsertPages(merged.get(), QDBeforeFirstPage, doc.get(), 0, QDAllPages, 0, nullptr, nullptr, stopAtOnce,
                             nullptr);
            return QDDocGetNumPages(merged.get());
        };
        server.manner = manner;
        // A cancelled insertion raises nothing here and leaves the target without pages.
        EXPECT_EQ(insert(), 0);
    }
}

TEST(Remote, ThreadsThatWaitForAServerHoldNoOther) {
    HttpServer server(linearized("--object-streams=generate"));
    const DocPtr doc = openFrom(server);
    const PagePtr page = acquirePage(doc.get(), 10);
    // Without its hints, a page is read object by object.
    doc->hints->pages[25].fetched = true;
    const auto draw = [&](int unread) {
        const PagePtr late = acquirePage(doc.get(), unread);
        EXPECT_EQ(Picture(late.get()).draw(late.get()), 0);
    };
    // The three threads wait in different places: while a page is acquired by its hints, while it
    // is read without them, and while the metadata is read.
    const std::function<void()> works[] = {[&] { draw(20); }, [&] { draw(25); },
                                           [&] { EXPECT_TRUE(TextPtr(QDDocGetXAPMetadata(doc.get()))); }};
    for (const auto& work : works) {
        server.manner = Manner::Stalls;
        const auto waiting = std::async(std::launch::async, work);
        while (server.waiting == 0) std::this_thread::yield();
        // By now the other thread has a request at the server. Drawing and acquiring the loaded
        // page must finish meanwhile; a lock held across the wait would hang the test here.
        EXPECT_EQ(Picture(page.get()).draw(page.get()), 0);
        EXPECT_EQ(acquirePage(doc.get(), 10), page);
        // Still one request waits, so this thread sent none and the other has not gone on.
        EXPECT_EQ(server.waiting, 1u);
        // Lets the worker finish. The future waits for it at the end of the turn, so no thread
        // reaches into the next one.
        server.manner = Manner::Ranges;
    }
}

}  // namespace
}  // namespace nimbrel::test
