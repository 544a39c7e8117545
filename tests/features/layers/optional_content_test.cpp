/*
 * Checks which optional content is shown, and how groups, memberships, configurations and contexts
 * keep up with edits. Most tests build a page whose objects 5 and 6 are the groups A and B, change
 * a configuration, a context or the objects themselves, and read the outcome as one digit or one
 * name per group. A configuration holds the states a document opens with, while a context holds
 * the current states and a stack of entries, so several tests copy a context to show how far a
 * change reaches.
 */
#include <nimbrel/save.h>

#include "common/notification_log.h"
#include "common/picture.h"
#include "features/layers/lists.h"
#include "features/layers/visibility.h"
#include "objects/object_text.h"
#include "support/text/text.h"

namespace nimbrel::test {
namespace {

/// The groups A (object 5) and B (6), of which the default configuration has `config`, and `extra` from 7 on.
Objects layeredPage(std::string_view config, std::string_view contents = "", std::string_view resources = "",
                    Objects extra = {}) {
    // Only A has a Usage, with OFF for both Print and View, so a usage rule that names both groups
    // can change A alone.
    extra.insert(extra.begin(), {"<</Type/OCG/Name(A)/Usage<</Print<</PrintState/OFF>>/View<</ViewState/OFF>>>>>>",
                                 "<</Type/OCG/Name(B)>>"});
    Objects objects = onePage(contents, resources, extra);
    objects[0] = "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R 6 0 R]/D<<" + std::string(config) + ">>>>>>";
    return objects;
}

/// The names of a returned list, which is freed.
std::string namesOf(QDOCG* list) {
    // The list is owned before it is read. A null list gives "null" and an empty one "", so a test
    // can tell them apart.
    const Owned<QDOCG*, QUfree> owner(list);
    std::string names;
    for (const QDOCG group : entriesOf<QDOCG>(list)) names += utf8Of(TextPtr(QDOCGGetName(group)).get());
    return list ? names : "null";
}

/// "1" or "0" for each of the document's groups.
std::string statesIn(QDOCContext context) {
    const Owned<QDOCG*, QUfree> groups(QDDocGetOCGs(QDOCContextGetQDDoc(context)));
    std::string states;
    for (const QDOCG group : entriesOf<QDOCG>(groups.get())) states += QDOCGGetCurrentState(group, context) ? '1' : '0';
    return states;
}

QDOCG groupOf(const TestDoc& doc, uint32_t number) { return QDOCGGetFromQabObj(doc.obj(number)); }

// B is off and A on in each case. Without /P, one group that is on is enough. /VE goes before
// /OCGs: /OCGs[B] alone would hide the content, but its /Not B shows it. The last case is B or (A
// and not B), so 0 or (1 and 1).
TEST(OptionalContent, MembershipsDrawAsInAnotherRenderer) {
    const std::pair<const char*, bool> cases[] = {
        {"/OCGs[5 0 R 6 0 R]", true},          {"/OCGs 6 0 R", false},
        {"/OCGs[5 0 R 6 0 R]/P/AllOn", false}, {"/OCGs[5 0 R 6 0 R]/P/AnyOff", true},
        {"/OCGs[5 0 R]/P/AnyOff", false},      {"/OCGs[5 0 R 6 0 R]/P/AllOff", false},
        {"/OCGs[6 0 R]/P/AllOff", true},       {"/OCGs[6 0 R]/VE[/Not 6 0 R]", true},
        {"/VE[/And 5 0 R 6 0 R]", false},      {"/VE[/Or 6 0 R[/And 5 0 R[/Not 6 0 R]]]", true},
    };
    for (const auto& [entries, visible] : cases) {
        // Marked content paints the left half, with a nested Span whose EMC must not end the
        // optional part, and a form with its own /OC paints the right. Both lead to object 7,
        // hence one expected value for both pixels.
        const std::string contents = "/OC/M BDC/Span BMC 0 0 50 100 re f EMC EMC/X Do";
        const TestDoc doc(layeredPage(
            "/OFF[6 0 R]", contents, "/Properties<</M 7 0 R>>/XObject<</X 8 0 R>>",
            {std::string("<</Type/OCMD") + entries + ">>", form("50 0 50 100 re f", "/BBox[0 0 100 100]/OC 7 0 R")}));
        const Picture ours = drawPage(doc);
        EXPECT_EQ(ours.at(25, 50), visible ? black : white) << entries;
        EXPECT_EQ(ours.at(75, 50), visible ? black : white) << entries;
        const std::string witness = pixelsFrom("pdftoppm -r 72 " + doc.file().path(), ours.pixels.size());
        EXPECT_LT(ours.differences(asBytes(witness), 128), ours.pixels.size() / 20) << entries;
    }
}

// Object 9 has itself as an operand. Object 10 starts a ladder in which each array names the next
// one twice, up to 98, which names the absent 99. A plain walk down these 89 levels would branch
// into 2 to the power of 89 paths, so evaluation needs a bound. The ring counts as hidden, the
// ladder as visible.
TEST(OptionalContent, HostileExpressionsEnd) {
    Objects extra = {"<</Type/OCMD/VE 9 0 R>>", "<</Type/OCMD/VE 10 0 R>>", "[/And 5 0 R 9 0 R]"};
    for (int next = 11; next < 100; ++next) extra.push_back(formatted("[/And %d 0 R %d 0 R]", next, next));
    const TestDoc doc(layeredPage("", "", "", extra));
    EXPECT_FALSE(QDOCMDIsCurrentlyVisible(QDOCMDGetFromQabObj(doc.obj(7)), QDDocGetOCContext(doc)));
    EXPECT_TRUE(QDOCMDIsCurrentlyVisible(QDOCMDGetFromQabObj(doc.obj(8)), QDDocGetOCContext(doc)));
}

// The list in object 7 has 100,000 entries, and the membership is met 200,000 times, half of them
// through the form. Judging it afresh at each use would take 20 billion look-ups.
TEST(OptionalContent, AHugeMembershipIsJudgedOnceHoweverOftenItIsUsed) {
    std::string groups, contents;
    for (int i = 0; i < 100'000; ++i) {
        groups += "6 0 R ";
        contents += "/X Do/OC/M BDC 0 0 99 99 re f EMC ";
    }
    const std::string membership = "<</Type/OCMD/OCGs 7 0 R>>";
    const TestDoc doc(layeredPage("/OFF[6 0 R]", contents, "/Properties<</M" + membership + ">>/XObject<</X 8 0 R>>",
                                  {"[" + groups + "]", form("0 0 99 99 re f", "/BBox[0 0 99 99]/OC" + membership)}));
    EXPECT_EQ(drawPage(doc).at(50, 50), white);
}

TEST(OptionalContent, GroupsAreAnnouncedListedAndCarryIntentsAndOverrides) {
    const TestDoc doc(layeredPage(""));
    NotificationLog log;
    WATCH(log, PDDocOCWillChange);
    WATCH(log, PDDocOCDidChange);
    const QDOCG made = QDOCGCreate(doc, makeText(u"C").get());
    QDOCGDestroy(groupOf(doc, 5));
    // The number is the kind of change: 0 for the group that was made, 3 for the one destroyed.
    // Only the notice after the change carries an outcome.
    EXPECT_EQ(log.take(), "PDDocOCWillChange 0; PDDocOCDidChange 0 ok; PDDocOCWillChange 3; PDDocOCDidChange 3 ok");

    const QUAtom repeated[] = {atom::View, atom::View, atom::Print, QUAtomNull};
    QDOCGSetIntent(made, repeated);
    const Owned<QUAtom*, QUfree> intents(QDOCGGetIntent(made));
    EXPECT_TRUE(std::ranges::equal(intentsOf(intents.get()), std::array{atom::View, atom::Print}));

    const QDOCContext context = QDDocGetOCContext(doc);
    QDOCGSetUserOverride(made, context, true);
    EXPECT_TRUE(QDOCGGetUserOverride(made, context));
    EXPECT_FALSE(QDOCGGetUserOverride(made, OCContextPtr(QDOCContextMakeCopy(context)).get()));

    // The procedure destroys the group that would come next.
    std::vector<QDOCG> visited = {made};
    const auto visit = [](QDOCG group, void* data) -> QUBool {
        auto& groups = *static_cast<std::vector<QDOCG>*>(data);
        // The first call gets B, as A is gone, and destroys C through the front entry, which turns
        // null. C must then be skipped, since another call would add a third entry.
        QDOCGDestroy(std::exchange(groups.front(), nullptr));
        groups.push_back(group);
        return true;
    };
    QDDocEnumOCGs(doc, visit, &visited);
    EXPECT_EQ(visited, (std::vector<QDOCG>{nullptr, groupOf(doc, 6)}));
}

TEST(OptionalContent, StackFollowsStatesAndSettings) {
    const TestDoc doc(layeredPage("/OFF[6 0 R]"));
    EXPECT_RAISES(error::BadParameter, QDOCContextPushOCMD(QDDocGetOCContext(doc), nullptr));
    const OCContextPtr owner(QDOCContextMakeCopy(QDDocGetOCContext(doc)));
    const QDOCContext context = owner.get();

    // One entry is pushed as a dictionary, the other as a group in place of a membership. B is off
    // and hides the content, but a copy of the context starts with an empty stack and shows it.
    QDOCContextPushOCDict(context, doc.obj(6));
    QDOCContextPushOCMD(context, reinterpret_cast<QDOCMD>(groupOf(doc, 5)));
    EXPECT_FALSE(QDOCContextContentIsVisible(context));
    EXPECT_TRUE(QDOCContextContentIsVisible(OCContextPtr(QDOCContextMakeCopy(context)).get()));

    NotificationLog log;
    WATCH(log, PDOCContextDidChange);
    QDOCGSetCurrentState(groupOf(doc, 6), context, true);
    EXPECT_TRUE(QDOCContextContentIsVisible(context));
    EXPECT_EQ(statesIn(QDDocGetOCContext(doc)), "10");
    // The second call sets the value already in force and is not announced: the log below has one
    // entry of kind 1. QDOCDrawNone hides the content although both groups are on.
    QDOCContextSetOCDrawEnumType(context, QDOCDrawNone);
    QDOCContextSetOCDrawEnumType(context, QDOCDrawNone);
    EXPECT_FALSE(QDOCContextContentIsVisible(context));

    // Only two entries were pushed, so the third pop meets an empty stack and must do no harm. The
    // next dictionary is not optional content, so it ignores QDOCDrawNone and obeys the setting
    // for other content.
    for (int pops = 0; pops < 3; ++pops) QDOCContextPopOCMD(context);
    QDOCContextPushOCDict(context, doc.parse("<</MCID 1>>"));
    EXPECT_TRUE(QDOCContextContentIsVisible(context));
    QDOCContextSetNonOCDrawing(context, false);
    EXPECT_FALSE(QDOCContextContentIsVisible(context));
    EXPECT_EQ(log.take(), "PDOCContextDidChange 0 ok; PDOCContextDidChange 1 ok; PDOCContextDidChange 2 ok");
}

// When ON and OFF both name A, the list that departs from the base state wins: A ends off if the
// base is on, and on if it is off. Unchanged acts as on here. A has no usage for Zoom, so that
// rule changes nothing.
TEST(OptionalContent, OpensInTheStatesOfTheDefaultConfiguration) {
    const std::pair<const char*, const char*> cases[] = {
        {"/ON[5 0 R]/OFF[5 0 R]", "01"},
        {"/BaseState/OFF/ON[5 0 R]/OFF[5 0 R]", "10"},
        {"/BaseState/Unchanged/OFF[6 0 R]", "10"},
        {"/AS[<</Event/View/Category[/View]/OCGs[5 0 R 6 0 R]>>]", "01"},
        {"/AS[<</Event/View/Category[/Zoom]/OCGs[5 0 R]>>]", "11"},
    };
    for (const auto& [config, states] : cases)
        EXPECT_EQ(statesIn(QDDocGetOCContext(TestDoc(layeredPage(config)))), states) << config;

    const TestDoc doc(layeredPage("/AS[<</Event/Print/Category[/Print]/OCGs[5 0 R 6 0 R]>>]"));
    const auto changesFor = [&](QUAtom event) {
        return namesOf(QDOCContextFindAutoStateChanges(QDDocGetOCContext(doc), QDDocGetOCConfig(doc), event));
    };
    EXPECT_EQ(changesFor(atom::Print), "A");
    EXPECT_EQ(changesFor(atom::View), "null");
}

TEST(OptionalContent, StatesStayWithTheirGroupsWhenTheTableChanges) {
    const TestDoc doc(layeredPage("/OFF[7 0 R]", "", "", {"<</Name(C)>>"}));
    QDOCGSetCurrentState(groupOf(doc, 6), QDDocGetOCContext(doc), false);
    const OCContextPtr copy(QDOCContextMakeCopy(QDDocGetOCContext(doc)));

    // Removing A moves B from the second place to the first. States kept by place would now read
    // "10"; kept by group they read "01", B off and D on.
    QDOCGDestroy(groupOf(doc, 5));
    QDOCGCreate(doc, makeText(u"D").get());
    EXPECT_EQ(statesIn(QDDocGetOCContext(doc)), "01");

    append(get(get(catalogOf(doc), "OCProperties"_atom), atom::OCGs), doc.obj(7));
    EXPECT_EQ(namesOf(QDDocGetOCGs(doc)), "BD");
    // The Type turns object 7 into a group by a plain object edit. The document's own context then
    // shows what the configuration says, B on and C off, while the earlier copy keeps B off and
    // has C on.
    QabDictPut(doc.obj(7), atom::Type, makeName("OCG"_atom));
    EXPECT_EQ(statesIn(QDDocGetOCContext(doc)), "110");
    EXPECT_EQ(namesOf(QDDocGetOCGs(doc)), "BDC");
    EXPECT_EQ(statesIn(copy.get()), "011");
}

// The save may give B another object number, so a state tied to the number 6 would be lost. The
// group, the configuration and the drawing must still agree afterwards.
TEST(OptionalContent, StatesOutlastARenumberingSave) {
    const TempFolder folder;
    const TestDoc doc(layeredPage("", "/OC/M BDC 0 0 100 100 re f EMC", "/Properties<</M 6 0 R>>"));
    const QDOCG b = groupOf(doc, 6);
    QDOCGSetCurrentState(b, QDDocGetOCContext(doc), false);
    const QDOCConfig config = QDOCConfigCreate(doc);
    QDOCGSetInitialState(b, config, false);

    const PathPtr path(QUPathFromPlatformPath(folder.file("saved.pdf").c_str()));
    QDDocSave(doc, QDSaveFull | QDSaveLinearized, path.get(), nullptr, nullptr, nullptr);
    EXPECT_EQ(statesIn(QDDocGetOCContext(doc)), "10");
    EXPECT_EQ(QDOCGGetFromQabObj(QDOCGGetQabObj(b)), b);
    QUBool state = true;
    EXPECT_TRUE(QDOCGGetInitialState(b, config, &state));
    EXPECT_FALSE(state);
    EXPECT_EQ(drawPage(doc).at(50, 50), white);
}

TEST(OptionalContent, MembershipsAreFoundAgainAndCanBeMadeVisible) {
    const TestDoc doc(layeredPage(""));
    const QDOCContext context = QDDocGetOCContext(doc);
    const QDOCG both[] = {groupOf(doc, 5), groupOf(doc, 6), nullptr};
    const QDOCMD allOff = QDOCMDFindOrCreate(doc, both, QDOCMDAllOff);
    const QDOCMD justB = QDOCMDCreate(doc, both + 1, QDOCMDAnyOn);
    const QDOCMD notA = QDOCMDFindOrCreateEx(doc, nullptr, QDOCMDAnyOn, doc.parse("[/Not 5 0 R]"));
    EXPECT_EQ(QDOCMDFindOrCreate(doc, both, QDOCMDAllOff), allOff);
    EXPECT_EQ(QDOCMDCreate(doc, nullptr, QDOCMDAnyOn), nullptr);
    EXPECT_TRUE(isDict(get(QDOCMDGetQabObj(justB), atom::OCGs)));

    // An expression makes the call fail before a state changes. The conflicting pair needs B both
    // off and on: the call returns false, yet leaves the "00" that the first membership wants.
    // From the second entry on, only justB remains, which can be met.
    const QDOCMD withExpression[] = {allOff, notA, nullptr}, conflicting[] = {allOff, justB, nullptr};
    EXPECT_FALSE(QDOCMDsMakeContentVisible(withExpression, context));
    EXPECT_EQ(statesIn(context), "11");
    EXPECT_FALSE(QDOCMDsMakeContentVisible(conflicting, context));
    EXPECT_EQ(statesIn(context), "00");
    EXPECT_TRUE(QDOCMDsMakeContentVisible(conflicting + 1, context));
    EXPECT_TRUE(QDOCMDsAreCurrentlyVisible(conflicting + 1, context));
}

TEST(OptionalContent, ConfigurationsAreEdited) {
    const TestDoc doc(layeredPage("/Order[5 0 R]/RBGroups[[5 0 R 6 0 R][2 0 R]]"));
    const QDOCG a = groupOf(doc, 5), b = groupOf(doc, 6);
    EXPECT_EQ(namesOf(QDOCConfigGetRadioButtonGroupForOCG(QDDocGetOCConfig(doc), b)), "AB");

    const Owned<QDOCConfig, QDOCConfigDestroy> config(QDOCConfigCreate(doc));
    // The new configuration has no order of its own, so the call returns false, but still hands
    // out one entry, as many as the default configuration's /Order has.
    QabObj order;
    EXPECT_FALSE(QDOCConfigGetOCGOrder(config.get(), &order));
    EXPECT_EQ(lengthOf(order), 1u);

    // A enters the ON list twice, and switching it off must remove both entries: the text has
    // nothing before the slash. B is in neither list, so the later call returns false but still
    // writes a state.
    const QDOCG repeated[] = {a, a, nullptr};
    QDOCConfigSetInitState(config.get(), QDOCBaseStateUnchanged, repeated, nullptr);
    QDOCGSetInitialState(a, config.get(), false);
    QDOCG *on, *off;
    QDOCConfigGetInitState(config.get(), nullptr, &on, &off);
    EXPECT_EQ(namesOf(on) + "/" + namesOf(off), "/A");
    QUBool state = false;
    EXPECT_FALSE(QDOCGGetInitialState(b, config.get(), &state));
    EXPECT_TRUE(state);

    QDOCGSetLocked(b, config.get(), true);
    QDOCGSetLocked(b, config.get(), true);
    EXPECT_EQ(namesOf(QDOCConfigGetLockedArray(config.get())), "B");
}

TEST(OptionalContent, ADocumentGainsItOnTheFirstWrite) {
    const TestDoc doc;
    const QDOCConfig config = QDDocGetOCConfig(doc);
    EXPECT_FALSE(QDDocHasOC(doc));
    EXPECT_TRUE(isNull(QDOCConfigGetQabObj(config)));

    QDOCGSetInitialState(QDOCGCreate(doc, makeText(u"New").get()), config, false);
    EXPECT_TRUE(QDDocHasOC(doc));
    EXPECT_EQ(statesIn(OCContextPtr(QDOCContextNewWithInitialState(doc)).get()), "0");
}

TEST(OptionalContent, ConfigurationsAreListedAndEdited) {
    const TestDoc doc(layeredPage("/Name(Default)/OFF[5 0 R 6 0 R]/RBGroups[[5 0 R 6 0 R][6 0 R]]"));
    const QDOCConfig standard = QDDocGetOCConfig(doc), added = QDOCConfigCreate(doc);
    QDOCConfigSetName(added, makeText(u"Added").get());
    const auto listName = [](QDOCConfig config, void* names) -> QUBool {
        *static_cast<std::string*>(names) += utf8Of(TextPtr(QDOCConfigGetName(config)).get()) + " ";
        return true;
    };
    std::string names;
    QDDocEnumOCConfigs(doc, listName, &names);
    EXPECT_EQ(names, "Default Added ");

    // The array and the lists in it are freed separately: namesOf frees each list, the owner here
    // frees the array, and a null entry ends it.
    const Owned<QDOCG**, QUfree> radioGroups(QDOCConfigGetAllRadioButtonGroups(standard));
    EXPECT_EQ(namesOf(radioGroups.get()[0]), "AB");
    EXPECT_EQ(namesOf(radioGroups.get()[1]), "B");
    EXPECT_EQ(radioGroups.get()[2], nullptr);

    const QDOCG onlyB[] = {groupOf(doc, 6), nullptr};
    QDOCConfigSetLockedArray(added, onlyB);
    EXPECT_EQ(namesOf(QDOCConfigGetLockedArray(added)), "B");
    QDOCConfigSetLockedArray(added, nullptr);
    EXPECT_FALSE(QDOCGGetLocked(onlyB[0], added));

    QDOCGRemoveInitialState(onlyB[0], standard);
    EXPECT_EQ(statesIn(OCContextPtr(QDOCContextNewWithInitialState(doc)).get()), "01");
}

TEST(OptionalContent, ContextsStartByEachRule) {
    const TestDoc doc(layeredPage("/OFF[6 0 R]"));
    // The source is brought to "01", which no other rule yields, so each rule has its own expected
    // string and a mix-up would show.
    const OCContextPtr source(QDOCContextNew(QDOCInitOff, nullptr, nullptr, doc));
    QDOCGSetCurrentState(groupOf(doc, 6), source.get(), true);
    const OCContextPtr context(QDOCContextNewWithOCDisabled(doc));
    EXPECT_EQ(QDOCContextGetOCDrawEnumType(context.get()), QDOCDrawAll);

    const std::pair<uint8_t, const char*> cases[] = {
        {QDOCInitOff, "00"}, {QDOCInitOn, "11"}, {QDOCInitFromContext, "01"}, {QDOCInitFromConfig, "10"}};
    for (const auto& [rule, states] : cases) {
        QDOCContextInit(context.get(), rule, source.get(), QDDocGetOCConfig(doc));
        EXPECT_EQ(statesIn(context.get()), states) << int(rule);
    }
}

TEST(OptionalContent, DeletedPagesTakeTheirGroupsOutOfTheOrder) {
    Objects objects =
        numberedPages(2, "/OCProperties<</OCGs[7 0 R 8 0 R 9 0 R]/D<</Order[[(Label)7 0 R]8 0 R 9 0 R]>>>>");
    // The first page uses A and B, the second needs B in an annotation's expression. Deleting the
    // first leaves A without a user, and its labelled branch goes too. The third group stays, as
    // the deleted page never used it.
    objects[2] = "<</Type/Page/Parent 2 0 R/Resources<</Properties<</A 7 0 R/B 8 0 R>>>>>>";
    objects[4] = "<</Type/Page/Parent 2 0 R/Annots[<</OC<</Type/OCMD/VE[/Not 8 0 R]>>>>]>>";
    objects.insert(objects.end(), {"<</Type/OCG/Name(A)>>", "<</Type/OCG/Name(B)>>", "<</Type/OCG/Name(Unused yet)>>"});
    const TestDoc doc(objects);

    QDDocDeletePages(doc, 0, 0, nullptr, nullptr);
    QabObj order;
    QDOCConfigGetOCGOrder(QDDocGetOCConfig(doc), &order);
    EXPECT_EQ(textOf(order), "[ 8 0 R 9 0 R]");
}

TEST(OptionalContent, GroupsOfAPageAreFoundAndReplaced) {
    // The form in object 7 lists itself as a resource, so the search must survive a ring. A is
    // reached by several ways, yet is listed once.
    const TestDoc doc(
        layeredPage("/Order[(Layers)[5 0 R 6 0 R]]", "", "/XObject<</X 7 0 R>>",
                    {form("", "/BBox[0 0 9 9]/Resources<</XObject<</X 7 0 R>>/Properties<</M 8 0 R>>>>"),
                     "<</Type/OCMD/OCGs[5 0 R]/VE[/And 5 0 R[/Not 5 0 R]]>>",
                     "<</Type/Annot/Subtype/Stamp/OC 5 0 R/AP<</N 10 0 R>>>>", form("", "/BBox[0 0 9 9]/OC 5 0 R")}));
    QabDictPut(doc.obj(3), atom::Annots, doc.parse("[9 0 R]"));
    const PagePtr page = doc.page();
    EXPECT_EQ(namesOf(QDPageGetOCGs(page.get())), "A");

    NotificationLog log;
    WATCH(log, PDPageContentsDidChange);
    QDDocReplaceOCG(groupOf(doc, 5), groupOf(doc, 5));
    EXPECT_EQ(log.take(), "");
    QDDocReplaceOCG(groupOf(doc, 5), groupOf(doc, 6));
    EXPECT_EQ(log.take(), "PDPageContentsDidChange");
    EXPECT_EQ(namesOf(QDPageGetOCGs(page.get())), "B");
    EXPECT_EQ(textOf(doc.obj(8)), "<</Type/OCMD/OCGs[ 6 0 R]/VE[/And 6 0 R[/Not 6 0 R]]>>");
    // Both entries of the order would now be B, so one is dropped, while the expression above
    // keeps both operands. A stays in the document's table, so the count remains 2.
    EXPECT_EQ(textOf(get(get(get(doc.obj(1), "OCProperties"_atom), atom::D), "Order"_atom)), "[(Layers)[ 6 0 R]]");
    EXPECT_EQ(QDDocGetNumOCGs(doc), 2);

    const TestDoc other(layeredPage(""));
    EXPECT_RAISES(QUErrGroupsOfTwoDocuments, QDDocReplaceOCG(groupOf(doc, 5), groupOf(other, 5)));
}

}  // namespace
}  // namespace nimbrel::test
