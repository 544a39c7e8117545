/*
 * Checks actions on the clipboard, view destinations and file specifications. A small handler for
 * a made-up action type carries one number through copy and paste and counts what is freed, so
 * that order and ownership can be seen. Destinations are created, read back and resolved through
 * names, and file specifications are turned into paths and back or followed to a stream's data.
 */
#include <nimbrel/actions.h>
#include <nimbrel/library.h>
#include <nimbrel/preferences.h>

#include "common/document_fixture.h"
#include "objects/object_text.h"

namespace nimbrel::test {
namespace {

constexpr QUFixed one = QUFixedOne, unspecified = QDViewDestUnspecified;

/// Copies actions of the subtype "Step" by their number N, for as long as it lives.
struct StepHandler : QDActionHandler {
    StepHandler() : QDActionHandler{} {
        GetType = [](QDActionHandler*) { return atomOf("Step"); };
        CanCopy = [](QDActionHandler*, QDAction) -> QUBool { return true; };
        Copy = [](QDActionHandler*, QDAction action) -> void* { return new int32_t(integerOf(action)); };
        CanPaste = [](QDActionHandler*, QDDoc, void*) -> QUBool { return true; };
        Paste = [](QDActionHandler*, QDDoc doc, void* data) {
            const QDAction action = QDActionNew(doc, atomOf("Step"));
            QabDictPut(action, atom::N, makeInt(*static_cast<int32_t*>(data)));
            return action;
        };
        DestroyClipboardData = [](QDActionHandler* self, void* data) {
            delete static_cast<int32_t*>(data);
            ++static_cast<StepHandler*>(self)->freed;
        };
        Destroy = [](QDActionHandler* self) { static_cast<StepHandler*>(self)->destroyed = true; };
        QDRegisterActionHandler(this);
    }
    ~StepHandler() { unregisterAll(); }

    static int32_t integerOf(QDAction action) { return QabIntegerValue(get(action, atom::N)); }

    // The init comes first so that the shutdown call has one to match, and the library remains
    // usable for what follows.
    static void unregisterAll() {
        CoreLibInit(nullptr);
        CoreLibFinEx(CoreLibFinUnregisterHandlers);
    }

    int freed = 0;
    bool destroyed = false;
};

using Clipboard = Owned<QDActionClipboardData*, QDActionDestroyClipboardData>;

// Follows Next as a single action, which suits a pasted chain; an array of next actions would not
// do.
std::vector<int32_t> pastedChain(const Clipboard& clipboard) {
    const TestDoc target;
    std::vector<int32_t> numbers;
    for (QDAction action = QDActionPaste(target, clipboard.get()); !isNull(action); action = get(action, atom::Next))
        numbers.push_back(StepHandler::integerOf(action));
    return numbers;
}

TEST(Actions, HaveADestinationOnlyWhenTheyGoSomewhere) {
    const TestDoc doc, other;
    const QDViewDest dest = doc.parse("[3 0 R/Fit]");
    EXPECT_EQ(QDActionGetSubtype(dest), atom::GoTo);
    EXPECT_EQ(QDActionGetSubtype(doc.parse("<<>>")), QUAtomNull);
    // The destination lies in doc but is passed as one of the other document, which is refused.
    EXPECT_RAISES(error::BadParameter, QDActionNewFromDest(doc, dest, other));
    EXPECT_TRUE(QabObjEqual(QDActionGetDest(QDActionNewFromDest(doc, dest, doc)), dest));
    EXPECT_TRUE(isNull(QDActionGetDest(doc.parse("<</S/URI/D/x>>"))));
    EXPECT_RAISES(error::BadAction, QDActionGetDest(doc.parse("<</S/GoToR>>")));
}

TEST(ActionClipboard, TurnsATreeIntoAChain) {
    // Both handle the same type. The one registered first does the work: all four frees are
    // counted there.
    StepHandler first, second;
    const TestDoc doc;
    // Action 1 leads to 2 and 4, and 2 leads to 3. The chain takes each branch to its end before
    // the next, which gives 1, 2, 3, 4.
    const QDAction tree = doc.parse("<</S/Step/N 1/Next[<</S/Step/N 2/Next<</S/Step/N 3>>>><</S/Step/N 4>>]>>");
    EXPECT_TRUE(QDActionCanCopy(tree));
    Clipboard clipboard(QDActionCopy(tree));
    EXPECT_TRUE(QDActionCanPaste(doc, clipboard.get()));
    EXPECT_EQ(pastedChain(clipboard), (std::vector{1, 2, 3, 4}));
    clipboard.reset();
    EXPECT_EQ(first.freed, 4);

    StepHandler::unregisterAll();
    EXPECT_TRUE(first.destroyed && second.destroyed);
    EXPECT_FALSE(QDActionCanCopy(tree));
}

TEST(ActionClipboard, CopesWithRingsStrangersAndFailingHandlers) {
    StepHandler handler;
    // The two actions point at each other. Such a ring is reported as not copyable, yet copying it
    // still ends, with each action taken once.
    const TestDoc doc(onePage("", "", {"<</S/Step/N 1/Next 6 0 R>>", "<</S/Step/N 2/Next[5 0 R]>>"}));
    EXPECT_FALSE(QDActionCanCopy(doc.obj(5)));
    EXPECT_EQ(pastedChain(Clipboard(QDActionCopy(doc.obj(5)))), (std::vector{1, 2}));

    const QDAction withStranger = doc.parse("<</S/Step/N 1/Next<</S/URI>>>>");
    EXPECT_FALSE(QDActionCanCopy(withStranger));
    EXPECT_FALSE(QDActionCanPaste(doc, Clipboard(QDActionCopy(withStranger)).get()));

    handler.freed = 0;
    // The second action has no N, so its copy fails. The whole copy is then given up, and the data
    // already made for the first action is freed.
    EXPECT_EQ(QDActionCopy(doc.parse("<</S/Step/N 1/Next<</S/Step>>>>")), nullptr);
    EXPECT_EQ(handler.freed, 1);
}

TEST(Destinations, ListTheSidesThatRotationBringsToTheTopLeft) {
    const TestDoc doc, other;
    const PagePtr page = other.page();
    const QUFixedRect rect = {.left = one, .top = 4 * one, .right = 3 * one, .bottom = 2 * one};
    // Left is 1, bottom 2, right 3 and top 4. XYZ takes the corner that appears at the top left:
    // (1, 4) unturned, (1, 2) after 90 degrees. FitH takes the side that appears on top, so 4, 1,
    // 2, 3 over the four turns, and FitBV the side on the left. FitR keeps the rectangle as it is.
    const struct {
        const char* fitType;
        std::array<std::vector<float>, 4> byRotation;
    } cases[] = {
        {"XYZ", {{{1, 4, 9}, {1, 2, 9}, {3, 2, 9}, {3, 4, 9}}}},
        {"FitH", {{{4}, {1}, {2}, {3}}}},
        {"FitBV", {{{1}, {2}, {3}, {4}}}},
        {"FitR", {{{1, 2, 3, 4}, {1, 2, 3, 4}, {1, 2, 3, 4}, {1, 2, 3, 4}}}},
        {"Fit", {}},
    };
    for (const auto& [fitType, byRotation] : cases) {
        for (int turns = 0; turns < 4; ++turns) {
            QDPageSetRotate(page.get(), int16_t(90 * turns));
            const QDViewDest dest = QDViewDestCreate(doc, page.get(), atomOf(fitType), &rect, 9 * one);
            // The page belongs to another document, so the first entry is its number and not a
            // reference. It is removed with the fit type, leaving the numbers.
            EXPECT_EQ(asInt(at(dest, 0)), 0);
            for (int i = 0; i < 2; ++i) QabArrayRemoveNth(dest, 0);
            EXPECT_EQ(asNumbers(dest), byRotation[turns]) << fitType << turns;
        }
    }
}

TEST(Destinations, ReadBackWithWhatIsMissingUnspecified) {
    const TestDoc doc(numberedPages(2));
    const auto read = [&](QDViewDest dest) {
        int32_t page;
        QUFixedRect rect;
        QUFixed zoom;
        QDViewDestGetAttr(dest, &page, nullptr, &rect, &zoom);
        return std::array{page, rect.left, rect.bottom, rect.right, rect.top, zoom};
    };
    EXPECT_EQ(read(doc.parse("[5 0 R/XYZ null 7 0]")),
              (std::array{1, unspecified, unspecified, unspecified, 7 * one, 0}));
    // The corners are given in reverse and come back in order, left 5 and right 10. A null page
    // reads as -1. Above, a null coordinate is unspecified, but a zoom of 0 stays 0.
    EXPECT_EQ(read(doc.parse("[null/FitR 10 20 5 2]")),
              (std::array{-1, 5 * one, 2 * one, 10 * one, 20 * one, unspecified}));
    const QUFixedRect onlyTop = {unspecified, one, unspecified, unspecified};
    EXPECT_EQ(read(QDViewDestCreate(doc, doc.page(1).get(), atomOf("XYZ"), &onlyTop, unspecified)),
              (std::array{1, unspecified, unspecified, unspecified, one, unspecified}));
    for (const char* bad : {"[3 0 R 3]", "[3 0 R/Zoom]", "[(page)/Fit]", "/name"})
        EXPECT_RAISES(error::BadAction, read(doc.parse(bad))) << bad;
}

TEST(Destinations, ResolveThroughNamesUntilTheyGoInCircles) {
    // The name old leads to the string new, then to a dictionary, whose /D holds the array. The
    // names ping and pong lead to each other and must give null instead of running on.
    const TestDoc doc(numberedPages(1,
                                    "/Dests<</old(new)/ping(pong)>>"
                                    "/Names<</Dests<</Names[(new)<</D[3 0 R/Fit]>>(pong)/ping]>>>>"));
    EXPECT_EQ(asName(at(QDViewDestResolve(doc.parse("/old"), doc), 1)), atom::Fit);
    for (const char* nowhere : {"/ping", "/missing", "(missing)", "<</D/old>>", "1"})
        EXPECT_TRUE(isNull(QDViewDestResolve(doc.parse(nowhere), doc))) << nowhere;
}

TEST(FileSpecs, CarryPathsOutsideAsciiAsUnicode) {
    const TestDoc doc;
    for (const std::string name : {"plain.txt", "caf\u00E9 \u4E2D.txt"}) {
        const std::string path = doc.file().folder().file(name);
        const QUPathName base = doc.file().pathName();
        const QDFileSpec spec =
            QDFileSpecNewFromQUPath(doc, nullptr, PathPtr(QUPathFromPlatformPath(path.c_str())).get(), base);
        EXPECT_EQ(getName(spec, atom::Type), atomOf("Filespec"));
        EXPECT_EQ(has(spec, atomOf("UF")), name != "plain.txt");

        // The first call, without a buffer, only tells the length to reserve for the second.
        std::string diPath(QDFileSpecGetDIPath(spec, nullptr, 0), ' ');
        QDFileSpecGetDIPath(spec, diPath.data(), int32_t(diPath.size()));
        EXPECT_EQ(diPath, name);
        EXPECT_EQ(QUFileSysGetPathString(nullptr, PathPtr(QDFileSpecAcquireQUPath(spec, base)).get()), path);
    }
    EXPECT_EQ(QDFileSpecGetFileSysName(doc.parse("(a)")), atomOf("DOS"));
    EXPECT_EQ(QDFileSpecAcquireQUPath(doc.parse("<</FS/Unheard/F(/a)>>"), nullptr), nullptr);
    EXPECT_RAISES(error::BadFileSpec, QDFileSpecGetFileSys(doc.parse("[]")));
}

TEST(FileSpecs, LeadStreamsToLocalFilesBesideTheDocument) {
    // The streams are objects 5 to 8. The first shows that /UF goes before /F. The next two, a web
    // file and a path that climbs out of the folder, are refused although external streams are
    // allowed, and the last names no file.
    const TestDoc doc(onePage("", "",
                              {stream("/F<</F(wrong)/UF(data)>>", ""), stream("/F<</FS/WWWFileSys/F(data)>>", ""),
                               stream("/F(../../etc/passwd)", ""), stream("/F<<>>", "")}));
    doc.file().folder().write("data", "outside");
    QDSetPreference(QDPrefExternalStreams, 1);
    // The preference outlives this test, so it is set back however the test ends.
    const ScopeExit forbid([] { QDSetPreference(QDPrefExternalStreams, 0); });
    EXPECT_EQ(dataOf(doc.obj(5)), "outside");
    EXPECT_RAISES(error::FileOpenFailed, openStream(doc.obj(6)));
    EXPECT_RAISES(error::FileOpenFailed, openStream(doc.obj(7)));
    EXPECT_RAISES(error::FileNotFound, openStream(doc.obj(8)));
}

}  // namespace
}  // namespace nimbrel::test
