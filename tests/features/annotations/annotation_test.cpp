/*
 * Checks how annotation dictionaries are read, changed, announced, hidden by layers and drawn
 * through handlers. Most tests parse a small dictionary with `annotWith`, call the API on it, and
 * then look at the results or at the entries left in the dictionary. The layer and handler tests
 * build a whole page with `onePage`, whose additional objects are numbered from 5. A handler has
 * to be registered before the page is drawn or flattened.
 */
#include <nimbrel/annotations.h>

#include "common/notification_log.h"
#include "common/picture.h"
#include "objects/object_text.h"

namespace nimbrel::test {
namespace {

constexpr QUFixed one = QUFixedOne, half = one / 2;

// `entries` goes in as raw PDF syntax after a valid rectangle, so that tests fail or pass by their
// own entries and not for want of a Rect.
QDAnnot annotWith(const TestDoc& doc, const std::string& entries, const std::string& subtype = "Link") {
    return doc.parse("<</Subtype/" + subtype + "/Rect[0 0 10 10]" + entries + ">>");
}

TEST(Annotations, NeedARectangleToBeValid) {
    const TestDoc doc;
    const QabObj bare = doc.parse("<</Subtype/Link>>");
    EXPECT_RAISES(error::BadAnnotation, QDAnnotGetFlags(bare));
    // An invalid annotation does not even equal itself.
    EXPECT_FALSE(QDAnnotEqual(bare, bare));

    QUFixedRect rect;
    // The corners come in the wrong order and are sorted: left 2, bottom 1, right 4, top 3. No
    // Subtype is needed for this.
    QDAnnotGetRect(doc.parse("<</Rect[4 3 2 1]>>"), &rect);
    EXPECT_EQ((std::array{rect.left, rect.bottom, rect.right, rect.top}), (std::array{2 * one, one, 4 * one, 3 * one}));
}

TEST(Annotations, GiveEveryColourAsRgb) {
    const TestDoc doc;
    const struct {
        const char *subtype, *entries;
        bool present;
        std::array<QUFixed, 3> rgb;
    } cases[] = {
        {"Link", "/C[1 .5 0]", true, {one, half, 0}},
        {"Link", "/C[.5]", true, {half, half, half}},
        {"Link", "/C[1 .25 0 .25]", true, {0, half, 49152}},
        {"Text", "/C[]", false, {one, one, 0}},
        {"Link", "", false, {0, 0, 0}},
    };
    // The sevens show what is written: three components and the colour space are set even when no
    // colour is present, and the fourth component is left alone. For CMYK, black is added to each
    // ink before subtracting from one, so 1 .25 0 .25 gives 0, .5 and .75, which is 49152. An
    // empty array on a Text annotation yields yellow.
    for (const auto& [subtype, entries, present, rgb] : cases) {
        QDColorRec color = {7, {7, 7, 7, 7}};
        EXPECT_EQ(bool(QDAnnotGetColor(annotWith(doc, entries, subtype), &color)), present) << entries;
        EXPECT_EQ(std::to_array(color.components), (std::array{rgb[0], rgb[1], rgb[2], 7})) << entries;
        EXPECT_EQ(color.colorSpace, QDColorRecRGB);
    }
    QDColorRec color;
    // Two components fit none of grey, RGB and CMYK, so this raises instead of returning false.
    EXPECT_RAISES(error::ExpectedNumber, QDAnnotGetColor(annotWith(doc, "/C[1 1]"), &color));
}

TEST(Annotations, ReadAndWriteDatesWithZonesInHalfHours) {
    const TestDoc doc;
    QDDateTimeRec date{};
    // A string that is not a full date gives false and leaves the record as it was; an M that is
    // no string raises.
    EXPECT_FALSE(QDAnnotGetDate(annotWith(doc, "/M(D:2024)"), &date));
    EXPECT_EQ(date.year, 0);
    // The octal escapes become two bytes that are not digits, in the place of the month, so the
    // length is right but the date is not.
    EXPECT_FALSE(QDAnnotGetDate(annotWith(doc, "/M(D:2024\\377\\37731235959)"), &date));
    EXPECT_RAISES(error::BadAnnotation, QDAnnotGetDate(annotWith(doc, "/M 1"), &date));

    // Offsets count half hours and drop the remainder: +05'45 is 10 + 1 = 11, and -0130 is -3. An
    // incomplete zone such as +1 counts as 0.
    for (const auto& [zone, offset] :
         {std::pair{"+05'45", 11}, {"-0130", -3}, {"+02", 4}, {"+1", 0}, {"Z", 0}, {"", 0}, {"+05'45'", 11}}) {
        ASSERT_TRUE(QDAnnotGetDate(annotWith(doc, "/M(D:20240131235959" + std::string(zone) + ")"), &date));
        EXPECT_EQ(date.zoneOffset, offset) << zone;
    }
    // Days count from Sunday as 0, and 31 January 2024 was a Wednesday.
    EXPECT_EQ(date.dayOfWeek, 3);
    const QDAnnot annot = annotWith(doc, "");
    // The record still holds the date read last; only its zone changes. An offset of -48 is
    // written with no zone at all, while 48 is still written as +24'00'.
    for (const auto& [offset, zone] : {std::pair{0, "Z"}, {-3, "-01'30'"}, {48, "+24'00'"}, {-48, ""}}) {
        date.zoneOffset = int16_t(offset);
        QDAnnotSetDate(annot, &date);
        EXPECT_EQ(getString(annot, atom::M), std::string("D:20240131235959") + zone);
    }
}

TEST(Annotations, AnnounceChangesAlsoWhenTheyFail) {
    const TestDoc doc;
    const QDAnnot annot = annotWith(doc, "");
    NotificationLog log;
    WATCH(log, PDAnnotWillChange);
    WATCH(log, PDAnnotDidChange);

    QDAnnotSetTitle(annot, "author", 6);
    EXPECT_EQ(log.take(), "PDAnnotWillChange T; PDAnnotDidChange T ok");
    char title[] = "-----";
    // At most four bytes are written and no terminator, so the last dash survives. Without a
    // buffer the full length comes back.
    EXPECT_EQ(QDAnnotGetTitle(annot, title, 4), 4);
    EXPECT_STREQ(title, "auth-");
    EXPECT_EQ(QDAnnotGetTitle(annot, nullptr, 0), 6);

    // Even a rejected argument is announced on both sides, and the second notification carries the
    // error, so listeners can pair them.
    EXPECT_RAISES(error::BadParameter, QDAnnotSetColor(annot, nullptr));
    EXPECT_EQ(log.take(), formatted("PDAnnotWillChange C; PDAnnotDidChange C failed %X", error::BadParameter));
}

TEST(Annotations, GetNamesOfTheirOwn) {
    const TestDoc doc;
    const auto newName = [&] {
        const QDAnnot annot = annotWith(doc, "");
        QDAnnotAddNM(annot);
        return std::string(*getString(annot, atomOf("NM")));
    };
    std::string name = newName();
    EXPECT_NE(name, newName());
    // Hexadecimal digits become x, which leaves only the shape of the name to compare; upper-case
    // digits would not match.
    std::ranges::replace_if(
        name, [](char c) { return std::isdigit(c) || (c >= 'a' && c <= 'f'); }, 'x');
    EXPECT_EQ(name, "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx");
}

TEST(Links, HaveAnActionOrElseADestinationAndABorder) {
    const TestDoc doc;
    const QDAnnot link = annotWith(doc, "/A<</S/URI>>/Dest/there/Border[1 2 3[1 2 3 4 5 6 7 8 9 10 11 12]]");
    // Removal takes away A first and leaves Dest, which then serves as the action. Only a second
    // removal, further down, takes Dest as well.
    QDLinkAnnotRemoveAction(link);
    EXPECT_EQ(textOf(QDLinkAnnotGetAction(link)), "/there");
    QDLinkAnnotSetAction(link, QDActionNew(doc, atomOf("Named")));
    EXPECT_FALSE(has(link, atom::Dest));
    // An array is a destination and goes to Dest. A and Dest replace each other, so a link never
    // keeps a stale one after setting.
    QDLinkAnnotSetAction(link, doc.parse("[3 0 R/Fit]"));
    EXPECT_TRUE(has(link, atom::Dest));
    EXPECT_FALSE(has(link, atom::A));
    QDLinkAnnotRemoveAction(link);
    EXPECT_RAISES(error::BadAction, QDLinkAnnotGetAction(link));

    QDLinkBorderRec border;
    QDLinkAnnotGetBorder(link, &border);
    // The record takes ten dashes, so the last two of twelve are dropped. Writing limits the count
    // in the same way, and 99 does not read past the array.
    EXPECT_EQ(border.dashCount, 10);
    border.dashCount = 99;
    QDLinkAnnotSetBorder(link, &border);
    EXPECT_EQ(asNumbers<3>(get(link, atom::Border)), (std::array{1.f, 2.f, 3.f}));
    EXPECT_EQ(asNumbers(at(get(link, atom::Border), 3)), (std::vector<float>{1, 2, 3, 4, 5, 6, 7, 8, 9, 10}));
}

TEST(Annotations, FollowTheirLayer) {
    const TestDoc doc(onePage("", "", {"<</Type/OCG/Name(off)>>"}, "/MediaBox[0 0 9 9]",
                              "/OCProperties<</OCGs[5 0 R]/D<</OFF[5 0 R]>>>>"));
    const QDAnnot layered = annotWith(doc, "/OC 5 0 R"), plain = annotWith(doc, "");
    const QDOCContext context = QDDocGetOCContext(doc);
    EXPECT_TRUE(QDAnnotIsCurrentlyVisible(plain, context));
    // Passing on the layer is enough to hide the plain annotation, since object 5 is off in the
    // default configuration.
    QDAnnotSetOCMD(plain, QDAnnotGetOCMD(layered));
    EXPECT_FALSE(QDAnnotIsCurrentlyVisible(plain, context));
    QDAnnotRemoveOCMD(layered);
    EXPECT_TRUE(QDAnnotIsCurrentlyVisible(layered, context));
}

TEST(AnnotationHandlers, SupplyAppearancesForPrintingAndFlattening) {
    // Both handlers are static because registration keeps the pointer: the lookup below returns
    // the very address.
    static QDAnnotHandler replaced = {.GetType = [](QDAnnotHandler*) { return atomOf("Seal"); }};
    static QDAnnotHandler handler = replaced;
    handler.GetAppearance = [](QDAnnotHandler*, QDAnnot annot, QUFixedRect*, uint32_t mode) {
        const QabDoc doc = QabObjGetDoc(annot);
        // When flattening, the handler both stores a blue appearance in the annotation and returns
        // the red form. Blue on the page afterwards shows that the stored one wins.
        if (mode == QDAppearanceForFlattening) QabDictPut(annot, atom::AP, parseObject(doc, "<</N 6 0 R>>"));
        return QabDocGetObjByID(doc, 5);
    };
    QDRegisterAnnotHandler(&replaced);
    // The same type name again replaces the earlier handler.
    QDRegisterAnnotHandler(&handler);
    EXPECT_EQ(QDGetAnnotHandlerByName(atomOf("Seal")), &handler);

    const TestDoc doc(onePage("", "", {form("1 0 0 rg 0 0 100 100 re f"), form("0 0 1 rg 0 0 100 100 re f")},
                              "/MediaBox[0 0 20 20]/Annots[<</Subtype/Seal/F 4/Rect[0 0 20 20]>>]"));
    EXPECT_EQ(drawPage(doc).at(5, 5), white);
    EXPECT_EQ(drawPage(doc, QDDrawAnnots | QDDrawForPrinting).at(5, 5), red);
    // Flattening comes last because it changes the page that the draws before it rely on.
    QDPageAnnotationFlattenAll(doc.page().get(), nullptr, 0, true, QDFlattenRemoveAll);
    EXPECT_EQ(drawPage(doc).at(5, 5), blue);
}

}  // namespace
}  // namespace nimbrel::test
