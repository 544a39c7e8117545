// A moment without descriptors, memory or time may cost a call, but nothing that comes after it.
#include <fcntl.h>
#include <nimbrel/annotations.h>
#include <nimbrel/assembly.h>
#include <nimbrel/bookmarks.h>
#include <nimbrel/content_elements.h>
#include <nimbrel/content_pages.h>
#include <nimbrel/library.h>
#include <nimbrel/optional_content.h>
#include <nimbrel/save.h>
#include <nimbrel/trees.h>

#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <new>
#include <set>

#include "common/picture.h"
#include "common/secrets.h"
#include "common/varied_page.h"
#include "document/resources/orphans.h"
#include "library/leaping_clock.h"
#include "objects/object_text.h"
#include "support/files/local_file_system.h"
#include "support/text/text.h"

/// The call of `open` at 0 fails, and all others go on. Those for fontconfig's own files are not counted: it gets by
/// without any one of them.
static int opensToFailure = -1;

/// Stands in for the C library's.
extern "C" int open(const char* path, int flags, ...) {
    va_list rest;
    va_start(rest, flags);
    // Without O_CREAT the caller may have passed no mode, and reading one would be undefined.
    const mode_t mode = flags & O_CREAT ? va_arg(rest, mode_t) : 0;
    va_end(rest);
    // Only a path with both parts is left out: /etc/fonts/conf.d/a.conf does not count, but
    // /usr/share/fonts/a.ttf does.
    const bool counts = std::string_view(path).find("font") == std::string_view::npos ||
                        std::string_view(path).find("/conf") == std::string_view::npos;
    // From 2, two counted calls go on and leave 1 and 0. The third finds 0, fails and leaves -1,
    // after which all go on again. It calls openat, as a call of open would come back here.
    if (!counts || opensToFailure < 0 || opensToFailure-- > 0) return openat(AT_FDCWD, path, flags, mode);
    // The error of a process that has no descriptors left.
    errno = EMFILE;
    return -1;
}

/// Comes with the allocation at 0, and lasts for all that follow unless it is of one block.
enum class Shortage { OfOneBlock, OfMemory, OfTime };
static Shortage shortage;
// How many allocations still go well before the shortage. Below zero there is none. Each
// allocation through the operators below counts, so it is set just before a call and taken back
// right after it.
static int blocksToShortage = -1;

/// Stands in for the C++ library's.
[[gnu::noinline]] void* operator new(size_t size) {
    // A shortage of time refuses no block and only moves the clock.
    const bool isShort = blocksToShortage == 0, fails = isShort && shortage != Shortage::OfTime;
    // From 2, two allocations leave 1 and 0, and the third is short. A shortage of one block then
    // goes to -1 and is over. The other kinds stay at 0, so that every later allocation is short
    // too, until the counter is reset.
    if (blocksToShortage >= 0 && !(isShort && shortage != Shortage::OfOneBlock)) --blocksToShortage;
    // Each allocation from here on moves the clock by another 1000 seconds, so that limits on time
    // run out in the middle of the call.
    if (isShort && !fails) nimbrel::test::secondsAhead += 1000;
    void* const block = fails ? nullptr : malloc(size);
    // A refusal that is made up and a real one from malloc look the same to the caller.
    return block ? block : throw std::bad_alloc();
}
[[gnu::noinline]] void* operator new(size_t size, const std::nothrow_t&) noexcept {
    try {
        // Goes through the throwing form, so that these allocations are counted and refused like
        // the others.
        return operator new(size);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}
// The blocks come from malloc and must go back through free, which also takes a null pointer.
[[gnu::noinline]] void operator delete(void* block) noexcept { free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { free(block); }

namespace nimbrel::test {
namespace {

TEST(Shortage, OfDescriptorsCostsNoLaterDraw) {
    const TestFile file(buildPdf(variedPage()));
    const Picture expected = drawPage(variedPage());
    int failures = 0;
    for (int turn = 0; opensToFailure < 0; ++turn) {
        SCOPED_TRACE(turn);
        // What the library makes once is made again.
        CoreLibFin();
        ASSERT_EQ(CoreLibInit(resourceFolder().c_str()), 0);
        // Set only after the start, so the files that the library opens in starting do not count.
        opensToFailure = turn;
        const QUErrorCode failure = attempt([&] {
            const DocPtr doc(QDDocOpen(file.pathName(), nullptr, nullptr, false));
            // A draw may fail, but one that reports success must be complete.
            EXPECT_EQ(drawPage(doc.get()).differences(expected.pixels), 0u) << "drawn with success";
        });
        failures += failure != 0;
        // The document needed fewer files than this turn lets through, so all of its calls have
        // had their failure.
        if (opensToFailure >= 0) break;
        // Drawn in the same run of the library, from a new document: what the failure left in
        // shared caches would show here.
        ASSERT_EQ(drawPage(variedPage()).differences(expected.pixels), 0u);
    }
    // The last turn leaves the counter at zero or above, and a later test would otherwise meet the
    // failure.
    opensToFailure = -1;
    EXPECT_GT(failures, 10);
}

DocPtr open(const TestFile& file) { return DocPtr(QDDocOpen(file.pathName(), nullptr, nullptr, false)); }

/// Makes a call without memory or time, and returns the code that it fails with.
using ShortCall = std::function<QUErrorCode(const std::function<void()>& call)>;

/// Runs a test that makes one call, again and again: each time with the shortage at another block of those that the
/// call asks for.
void lackEachBlock(const std::function<void(const ShortCall& callShort)>& test) {
    // The kinds differ in what comes after the first short block: with one block the call may
    // recover, without memory even its clean-up has to do without, and without time nothing is
    // refused.
    for (const auto& [kind, name] : {std::pair(Shortage::OfOneBlock, "without block"),
                                     {Shortage::OfMemory, "without memory from block"},
                                     {Shortage::OfTime, "without time from block"}}) {
        // Set from within the test by the function that it is given. Each turn must therefore use
        // that function, or the loop would not end.
        bool isOver = false;
        // A failed ASSERT returns only from the lambda it stands in, so the loop has to look for
        // it. It also keeps the kinds that follow from running.
        for (int turn = 0; !isOver && !testing::Test::HasFatalFailure(); ++turn) {
            SCOPED_TRACE(formatted("%s %d", name, turn));
            test([&](const std::function<void()>& call) {
                shortage = kind;
                // Set last, so that nothing the test prepares before the call is counted.
                blocksToShortage = turn;
                const QUErrorCode failure = attempt(call);
                // Switches the shortage off before the test checks anything. Only a rest above
                // zero ends the turns: a call that asks for 5 blocks is short in turns 0 to 4,
                // leaves 0 in turn 5 and 1 in turn 6, which is the last.
                isOver = std::exchange(blocksToShortage, -1) > 0;
                return failure;
            });
        }
    }
}

/// Two pages that show their name and the number of what a layer hides.
Objects layeredPages(const std::string& name) {
    const std::string page = "<</Type/Page/Parent 2 0 R/Contents ";
    const auto text = [&](int number) {
        return stream("", formatted("BT/F 9 Tf 5 50 Td(%s%d)Tj/OC/L BDC(Hidden)Tj EMC ET", name.c_str(), number));
    };
    // The layer is off by default, so "Hidden" must not turn up in the words, not even once the
    // layers are flattened.
    return {"<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[7 0 R]/D<</OFF[7 0 R]>>>>>>",
            "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 100 100]/Resources<</Properties<</L 7 0 R>>"
            "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>>>",
            page + "5 0 R>>",
            page + "6 0 R>>",
            text(1),
            text(2),
            "<</Type/OCG/Name(Layer)>>"};
}

/// What is visible on all pages.
std::string shownBy(QDDoc doc) {
    std::string words;
    // A blank follows each page, so a page without words still counts: "A1 A2 " becomes " A2 "
    // when the first is emptied.
    for (int32_t page = 0; page < QDDocGetNumPages(doc); ++page) words += wordBytes(doc, page) + ' ';
    std::erase(words, '\0');  // They have two bytes for each character.
    return words;
}

/// Writes the elements of the first page after a change.
void writeBack(QDDoc doc, void (*change)(QDEContent content)) {
    const PagePtr page(QDDocAcquirePage(doc, 0));
    const QDEContent content = QDPageAcquireQDEContent(page.get());
    // Gives the content back even if the change or the writing raises an error. The page is
    // declared earlier and so still lives then.
    const ScopeExit release([&] { QDPageReleaseQDEContent(page.get()); });
    change(content);
    // The call reports failure by its result, which has to become an error for the caller to see
    // it.
    require(QDPageSetQDEContent(page.get()), error::Internal);
}

TEST(Shortage, OfMemoryLeavesPagesAsTheyWereOrAsTheyShouldBe) {
    const TestFile file(buildPdf(layeredPages("A"))), otherFile(buildPdf(layeredPages("B")));
    const struct {
        const char* name;
        void (*run)(QDDoc doc, QDDoc other);
        const char* result;
    } calls[] = {
        {"open", [](QDDoc, QDDoc) {}, "A1 A2 "},
        {"insert",
         [](QDDoc doc, QDDoc other) {
             // All pages of the other document go after page 0, so B1 and B2 come between A1 and
             // A2.
             QDDocInsertPages(doc, 0, other, 0, QDAllPages, 0, nullptr, nullptr, nullptr, nullptr);
         },
         "A1 B1 B2 A2 "},
        {"insert twice",
         [](QDDoc doc, QDDoc other) {
             // The same source page is listed twice and has to arrive as two pages.
             const int32_t pages[] = {0, 0};
             QDDocInsertPagesExt2(doc, 0, other, pages, 2, false, nullptr, nullptr, nullptr, nullptr);
         },
         "A1 B1 B1 A2 "},
        {"replace",
         [](QDDoc doc, QDDoc other) { QDDocReplacePages(doc, 0, other, 0, 1, 0, nullptr, nullptr, nullptr, nullptr); },
         "B1 A2 "},
        {"delete", [](QDDoc doc, QDDoc) { QDDocDeletePages(doc, 0, 0, nullptr, nullptr); }, "A2 "},
        {"move", [](QDDoc doc, QDDoc) { QDDocMovePage(doc, 1, 0); }, "A2 A1 "},
        {"write",
         [](QDDoc doc, QDDoc) { writeBack(doc, [](QDEContent content) { QDEContentRemoveElem(content, 0); }); },
         " A2 "},
        {"remove",
         [](QDDoc doc, QDDoc) {
             // Writes the page back unchanged first, so that its elements are in use before its
             // contents are removed.
             writeBack(doc, [](QDEContent) {});
             QDPageRemoveQabContents(acquirePage(doc, 0).get());
             // The page's elements are at hand, and must not bring the contents back.
             writeBack(doc, [](QDEContent) {});
         },
         " A2 "},
        {"flatten", [](QDDoc doc, QDDoc) { require(QDDocFlattenOC(doc, QDDocGetOCContext(doc)), error::Internal); },
         "A1 A2 "},
    };
    // Opened once and used in all turns, so a failed insertion must also leave its source fit for
    // the next one.
    const DocPtr other = open(otherFile);
    for (const auto& call : calls) {
        SCOPED_TRACE(call.name);
        // The first entry tests the opening itself. For the others the document is open before the
        // shortage begins.
        const bool opens = &call == calls;
        lackEachBlock([&](const ShortCall& callShort) {
            DocPtr doc = opens ? nullptr : open(file);
            const QUErrorCode failure = callShort([&] {
                if (opens) doc = open(file);
                call.run(doc.get(), other.get());
            });
            // An opening that failed leaves no document to look at, so the expected text takes its
            // place and the next check passes.
            const std::string shown = doc ? shownBy(doc.get()) : call.result;
            // The finished result is always accepted, the old state only together with a failure,
            // and anything in between never.
            ASSERT_TRUE(shown == call.result || (failure != 0 && shown == "A1 A2 ")) << shown;
            ASSERT_TRUE(opens || failure == 0 || isBound(failure) || failure == error::Internal) << failure;
            // The others can lack a part of what they bring.
            const bool isOneStep = call.name == std::string_view("move") || call.name == std::string_view("delete");
            ASSERT_FALSE(isOneStep && failure != 0 && shown == call.result) << "it fails although it is done";
        });
    }
}

/// A page that is written back gets other resources than those that its forms draw with.
TEST(Shortage, LeavesFormsWhatTheyDrawWith) {
    // The forms are given no resources of their own here, so F and Y have to be found through the
    // page. If writing back took them from the page without giving them to the forms, the text
    // would vanish.
    const TestFile file(buildPdf(
        onePage("/X Do", "/XObject<</X 5 0 R/Y 6 0 R>>/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>",
                {form("BT/F 9 Tf(Outer)Tj ET/Y Do", "/BBox[0 0 100 100]"),
                 form("BT/F 9 Tf 0 40 Td(Inner)Tj ET", "/BBox[0 0 100 100]")})));
    const std::string expected = shownBy(open(file).get());
    ASSERT_EQ(expected, "OuterInner ");
    lackEachBlock([&](const ShortCall& callShort) {
        const DocPtr doc = open(file);
        // The code is ignored on purpose: written back or not, the page has to show the same
        // words.
        callShort([&] { writeBack(doc.get(), [](QDEContent) {}); });
        ASSERT_EQ(shownBy(doc.get()), expected);
    });
}

/// The secrets in what the catalog leads to, and how many pictures a full save is to look after.
std::string secretsIn(QDDoc doc) {
    // The set drops repeats and sorts, so the results of two walks can be compared as text.
    std::set<std::string> secrets;
    VisitedSet visited;
    for (std::vector<QabObj> pending = {catalogOf(doc)}; !pending.empty();) {
        const QabObj object = pending.back();
        pending.pop_back();
        // Indirect objects are what can lead back in a circle, as a page does through its Parent,
        // so these are remembered and entered once.
        if (QabObjIsIndirect(object) && !visited.insert(object)) continue;
        for (const char* secret : {"SecretField", "SecretNote", "SecretText"})
            if (asString(object).value_or("").find(secret) != std::string::npos ||
                asText(readStream(object, 1 << 16).value_or(Bytes())).find(secret) != std::string::npos)
                secrets.insert(secret);
        // Arrays lead on through their elements and dictionaries through their values.
        for (const QabObj element : elementsOf(object)) pending.push_back(element);
        for (const auto& [key, value] : pairsOf(object)) pending.push_back(value);
    }
    // The number of orphans comes first and the names found follow in alphabetical order, as in "1
    // SecretNote SecretText".
    std::string all = formatted("%zu", orphansOf(doc).size());
    for (const std::string& secret : secrets) all += ' ' + secret;
    return all;
}

TEST(Shortage, OfMemoryKeepsNothingOfWhatHasLeftOnceTheCallIsRepeated) {
    const TestFile file(buildPdf(pagesWithSecrets())), otherFile(buildPdf(numberedPages(1)));
    const DocPtr other = open(otherFile);
    const struct {
        const char* name;
        void (*run)(QDDoc doc, QDDoc other);
    } calls[] = {
        {"delete", [](QDDoc doc, QDDoc) { QDDocDeletePages(doc, 1, 1, nullptr, nullptr); }},
        {"replace",
         [](QDDoc doc, QDDoc other) { QDDocReplacePages(doc, 1, other, 0, 1, 0, nullptr, nullptr, nullptr, nullptr); }},
        {"flatten layers",
         [](QDDoc doc, QDDoc) { require(QDDocFlattenOC(doc, QDDocGetOCContext(doc)), error::Internal); }},
        {"flatten annotations",
         [](QDDoc doc, QDDoc) {
             QDPageAnnotationFlattenAll(acquirePage(doc, 1).get(), nullptr, 0, false, QDFlattenRemoveListed);
         }},
        {"exchange contents", [](QDDoc doc, QDDoc) { QDPageRemoveQabContents(acquirePage(doc, 1).get()); }},
    };
    for (const auto& call : calls) {
        SCOPED_TRACE(call.name);
        DocPtr doc = open(file);
        call.run(doc.get(), other.get());
        // A run without any shortage sets the measure for all the turns below.
        const std::string expected = secretsIn(doc.get());
        lackEachBlock([&](const ShortCall& callShort) {
            // Closes the old document before the file is opened again. A plain assignment would
            // open the new one while the old one is still there.
            doc = nullptr;
            doc = open(file);
            const QUErrorCode failure = callShort([&] { call.run(doc.get(), other.get()); });
            // Repeats the call only if it failed with both pages still there. Had a delete failed
            // after taking its page, a second one would find no page 1.
            if (failure && QDDocGetNumPages(doc.get()) == 2) call.run(doc.get(), other.get());
            ASSERT_EQ(secretsIn(doc.get()), expected);
        });
    }
}

/// A page with a layer, a thumbnail and a field that has an appearance.
Objects pageToChange() {
    Objects objects = numberedPages(1,
                                    "/AcroForm<</Fields[5 0 R]>>/OCProperties<</OCGs[7 0 R 8 0 R]"
                                    "/D<</Order[7 0 R 8 0 R]>>>>");
    // Position 2 is just behind the opening brackets of the page's dictionary.
    objects[2].insert(2,
                      "/Annots[5 0 R]/Thumb 6 0 R/Resources<</Properties<</L 7 0 R/M<</OCGs[7 0 R]>>>>"
                      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>");
    // These become objects 5 to 9, in the order that the references above and among them rely on:
    // field, thumbnail, layers A and B, and the appearance.
    const Objects extra = {"<</Subtype/Widget/FT/Tx/T(Name)/Rect[0 0 50 50]/OC 7 0 R/AP<</N 9 0 R>>>>", stream("", ""),
                           "<</Type/OCG/Name(A)>>", "<</Type/OCG/Name(B)>>",
                           form("BT/F 9 Tf(Value)Tj ET", "/BBox[0 0 50 50]")};
    objects.insert(objects.end(), extra.begin(), extra.end());
    return objects;
}

/// Whatever the calls below change.
std::string changeableIn(QDDoc doc) {
    std::string text = textOf(catalogOf(doc)) + textOf(get(catalogOf(doc), atom::Pages));
    for (int32_t page = 0; page < QDDocGetNumPages(doc); ++page) text += textOf(QDDocGetPageObjByNum(doc, page));
    // Object 5 is the field, whose OC entry names the layer that one of the calls replaces.
    return text + textOf(QabDocGetObjByNum(doc->objects, 5));
}

TEST(Shortage, LeavesADocumentAsItWasWhenACallFails) {
    const TestFile file(buildPdf(pageToChange()));
    // It is static so that the lambdas below can take its address without a capture, which they
    // need to become plain function pointers.
    static constexpr QUFixedRect box{0, 50 * QUFixedOne, 50 * QUFixedOne, 0};
    const struct {
        const char* name;
        void (*run)(QDDoc doc);
    } calls[] = {
        {"create page", [](QDDoc doc) { QDPageRelease(QDDocCreatePage(doc, 0, &box)); }},
        {"crop", [](QDDoc doc) { QDPageSetCropBox(acquirePage(doc, 0).get(), &box); }},
        {"rotate", [](QDDoc doc) { QDPageSetRotate(acquirePage(doc, 0).get(), 90); }},
        {"replace layer",
         [](QDDoc doc) {
             const auto layer = [&](uint32_t number) {
                 return QDOCGGetFromQabObj(QabDocGetObjByNum(doc->objects, number));
             };
             QDDocReplaceOCG(layer(7), layer(8));
         }},
    };
    for (const auto& call : calls) {
        SCOPED_TRACE(call.name);
        lackEachBlock([&](const ShortCall& callShort) {
            const DocPtr doc = open(file);
            const std::string before = changeableIn(doc.get());
            const QUErrorCode failure = callShort([&] { call.run(doc.get()); });
            // Works both ways: a call that fails must have changed nothing, and one that succeeds
            // must have changed something.
            ASSERT_EQ(changeableIn(doc.get()) == before, failure != 0) << changeableIn(doc.get());
        });
    }
}

TEST(Shortage, TakesNoFieldWhoseValueThePageDoesNotShow) {
    const TestFile file(buildPdf(pageToChange()));
    lackEachBlock([&](const ShortCall& callShort) {
        const DocPtr doc = open(file);
        callShort([&] {
            QDPageAnnotationFlattenAll(acquirePage(doc.get(), 0).get(), nullptr, 0, false, QDFlattenRemoveAll);
        });
        // Flattening moves the value into the page and takes the field from the form. If it stops
        // halfway the field must still be listed, or else the value must already show.
        const bool hasField = lengthOf(get(get(catalogOf(doc.get()), atom::AcroForm), atom::Fields)) > 0;
        ASSERT_TRUE(hasField || shownBy(doc.get()).find("Value") != std::string::npos);
    });
}

/// A page with a field, and a note that hides it by its name.
Objects pageWithField(const std::string& kind) {
    Objects objects = numberedPages(1, "/AcroForm<</Fields[5 0 R]>>");
    // Both annotations hang on the page by number: 5 is the field and 6 the note pushed after it.
    objects[2].insert(2, "/Annots[5 0 R 6 0 R]");
    objects.push_back("<</Subtype/Widget/T(Name)/Rect[0 0 9 9]/FT/" + kind + ">>");
    objects.push_back("<</Subtype/Text/Rect[0 0 9 9]/A<</S/Hide/T(Name)>>>>");
    return objects;
}

TEST(Shortage, OfMemoryInAnInsertionSpoilsNoLaterOne) {
    const TestFile file(buildPdf(pageWithField("Tx"))), otherFile(buildPdf(pageWithField("Btn")));
    lackEachBlock([&](const ShortCall& callShort) {
        // The failed insertion and the one after it share this source, so whatever the first
        // leaves behind in it would disturb the second.
        const DocPtr source = open(file);
        const auto insert = [&](QDDoc doc) {
            QDDocInsertPages(doc, 0, source.get(), 0, QDAllPages, 0, nullptr, nullptr, nullptr, nullptr);
        };
        DocPtr doc = open(otherFile);
        callShort([&] { insert(doc.get()); });
        // The target of the failed insertion is dropped and a new one opened, so only the source
        // and the library can carry anything over.
        doc = nullptr;
        doc = open(otherFile);
        insert(doc.get());
        // The form has another field of that name.
        const QabObj annots = get(QDDocGetPageObjByNum(doc.get(), 1), atom::Annots);
        // The field has to give way, as the form already has a Name of another type. The note must
        // follow to the new name, or it would hide the wrong field.
        ASSERT_EQ(getString(at(annots, 0), atom::T), "Name_0001");
        ASSERT_EQ(getString(get(at(annots, 1), atom::A), atom::T), "Name_0001");
    });
}

/// A list of names that is full, and an outline with an item that has no children yet.
Objects pageWithLists() {
    std::string names;
    // Writes 64 names, from (10)[10] to (73)[73]. All have two digits, so their order as text is
    // also that by number, which a name tree requires.
    for (int i = 10; i < 74; ++i) names += formatted("(%d)[%d]", i, i);
    Objects objects = numberedPages(1, "/Names<</Dests<</Names[" + names + "]>>>>/Outlines 5 0 R");
    objects.push_back("<</First 6 0 R/Last 6 0 R/Count 1>>");
    objects.push_back("<</Title(Old)/Parent 5 0 R>>");
    return objects;
}

/// How many names are found, the titles of the outline with its counts, and the number of layers.
std::string listsOf(QDDoc doc) {
    int found = 0;
    // Also asks for 74, which the file does not have, so a name that was added makes 65.
    for (int i = 10; i < 75; ++i)
        found += QDNameTreeGet(QDDocGetNameTree(doc, atom::Dests), formatted("%d", i).c_str(), 2, nullptr);
    const QDBookmark root = QDDocGetBookmarkRoot(doc), item = QDBookmarkGetFirstChild(root);
    std::string lists = formatted("%d names, %d", found, QDBookmarkGetCount(root));
    // The item may have no child yet, and then "none" stands for its title. The untouched file
    // gives "64 names, 1 Old none, 0 layers".
    for (const QDBookmark mark : {item, QDBookmarkGetFirstChild(item)})
        lists += ' ' + std::string(getString(mark, atom::Title).value_or("none"));
    return lists + formatted(", %d layers", QDDocGetNumOCGs(doc));
}

TEST(Shortage, OfMemoryLosesNothingThatADocumentLists) {
    const TestFile file(buildPdf(pageWithLists()));
    const struct {
        const char* name;
        void (*run)(QDDoc doc);
        const char* result;
    } calls[] = {
        {"name",
         [](QDDoc doc) {
             // 74 sorts after all the names in the file, so it has to go at the end of the full
             // list.
             QDNameTreePut(QDDocGetNameTree(doc, atom::Dests), makeString(doc->objects, "74"), makeInt(0));
         },
         "65 names, 1 Old none, 0 layers"},
        {"bookmark",
         [](QDDoc doc) { QDBookmarkAddNewChild(QDBookmarkGetFirstChild(QDDocGetBookmarkRoot(doc)), "New"); },
         "64 names, 2 Old New, 0 layers"},
        {"layer", [](QDDoc doc) { QDOCGCreate(doc, makeText(u"New").get()); }, "64 names, 1 Old none, 1 layers"},
    };
    for (const auto& call : calls) {
        SCOPED_TRACE(call.name);
        lackEachBlock([&](const ShortCall& callShort) {
            const DocPtr doc = open(file);
            // After a failure the lists must be as they were, and the same call must then work in
            // the same document.
            if (callShort([&] { call.run(doc.get()); })) {
                ASSERT_EQ(listsOf(doc.get()), "64 names, 1 Old none, 0 layers");
                call.run(doc.get());
            }
            // Reached with and without a failure, so that a repeated call may not add its entry
            // twice.
            ASSERT_EQ(listsOf(doc.get()), call.result);
        });
    }
}

TEST(Shortage, OfMemoryLosesNoFileThatASaveWritesOver) {
    // A file of a host's file system cannot be replaced.
    static QUFileSysRec hosts = *QUGetDefaultFileSys();
    const TestFile file(buildPdf(numberedPages(1)));
    const ScopeExit defaultFolder([] { setTemporaryFolder(""); });
    lackEachBlock([&](const ShortCall& callShort) {
        // Each turn has a folder of its own, which takes the temporary files as well as the
        // target. A copy that was set aside is then found by looking in one place.
        const TempFolder folder;
        setTemporaryFolder(folder.path());
        const std::string target = folder.write("existing.pdf", "precious");
        const DocPtr doc = open(file);
        const PathPtr path(QUPathFromPlatformPath(target.c_str()));
        // A save that succeeds has rightly replaced the old file, so there is nothing more to look
        // for in this turn.
        if (callShort([&] { QDDocSave(doc.get(), QDSaveFull, path.get(), &hosts, nullptr, nullptr); }) == 0) return;
        const auto isKept = [](const std::filesystem::path& each) {
            return each.extension() == ".pdf" && readFile(each) == "precious";
        };
        // The old bytes may lie under the target's name or another, but some file ending in .pdf
        // must still hold them whole.
        ASSERT_TRUE(std::ranges::any_of(std::filesystem::directory_iterator(folder.path()), isKept));
    });
}

TEST(Shortage, OfMemoryHidesNoSaveThatIsInPlace) {
    lackEachBlock([&](const ShortCall& callShort) {
        // Made anew in each turn, as the save writes over it.
        const TestFile file(buildPdf(numberedPages(1)));
        const std::string before = readFile(file.path());
        const DocPtr doc = open(file);
        drawPage(doc.get());
        const auto save = [&] {
            QDDocSave(doc.get(), QDSaveFull | QDSaveLinearized, nullptr, nullptr, nullptr, nullptr);
        };
        const QUErrorCode failure = callShort(save);
        // The file has changed exactly if the save succeeded or said AfterSave. With any other
        // code the old bytes must still be in place.
        ASSERT_EQ(readFile(file.path()) != before, failure == 0 || failure == error::AfterSave) << failure;
        // What the document has then may no longer be what the file says.
        ASSERT_EQ(attempt(save), failure == error::AfterSave ? error::FileIO : 0);
    });
}

TEST(Shortage, OfMemoryHidesNothingThatARepairFinds) {
    // Object 5 is the empty dictionary that Info refers to, and its row is the wrong one, so the
    // damage is met only when the title is set.
    const std::string bytes = withWrongRow(buildPdf(onePage("", "", {"<<>>"}), "/Root 1 0 R/Info 5 0 R"), 5);
    lackEachBlock([&](const ShortCall& callShort) {
        const TestDoc doc(bytes, Repair::Refused);
        const auto setTitle = [&] { QDDocSetInfo(doc, "Title", "New", 3); };
        // Fails in every turn, be it for the shortage or for the damage.
        ASSERT_NE(callShort(setTitle), 0u);
        // With memory back, the same call has to name the damage. A shortage must not leave the
        // object looking merely empty or absent.
        ASSERT_EQ(attempt(setTitle), error::NeedsRepair);
    });
}

}  // namespace
}  // namespace nimbrel::test
