// What the interpreter makes of sound and of malformed content, seen through the callbacks.
#include <nimbrel/content_tokens.h>
#include <nimbrel/graphics.h>

#include "common/picture.h"
#include "content/page/page_draw.h"

namespace nimbrel::test {
namespace {

constexpr std::string_view fonts =
    "/Font<</F<</Subtype/Type1/BaseFont/Helvetica/FirstChar 32/LastChar 34/Widths[250 500 600]>>>>";

/// Writes down the calls: P for a path, T for text, I for an inline image, and brackets for saves and marked content.
class Trace : public QDDrawCallbacks {
public:
    using Inspect = std::function<void(const QDPlayStep&)>;

    explicit Trace(const Objects& objects, Inspect inspect = {}, InterpretMode mode = InterpretMode::Full)
        : inspect_(std::move(inspect)) {
        const TestDoc doc(objects);
        ContentSource source = contentSourceOf(doc.page().get());
        source.mode = mode;
        if (QDContentContext(source, *this).execute() == PlayResult::Failed) calls += '!';
        EXPECT_FALSE(QabDocGetDirty(doc.objects()));
    }

    PlayResult paintPath(const QDPlayStep& step, Play) override { return note('P', step); }
    PlayResult showText(const QDPlayStep& step, Play) override { return note('T', step); }
    PlayResult drawInlineImage(const QDPlayStep& step, Play) override { return note('I', step); }
    void save() override { calls += '('; }
    void restore() override { calls += ')'; }
    void beginMarkedContent(QDContentGState&, QUAtom, QabObj properties) override {
        calls += '<' + (has(properties, atom::MCID) ? std::to_string(*getInt(properties, atom::MCID)) : "");
    }
    void endMarkedContent(QDContentGState&) override { calls += '>'; }

    std::string calls;

private:
    PlayResult note(char call, const QDPlayStep& step) {
        calls += call;
        if (inspect_) inspect_(step);
        return PlayResult::Continue;
    }

    Inspect inspect_;
};

/// "@" stands for a filled square.
std::string traceOf(std::string content, std::string_view resources = fonts) {
    for (size_t at; (at = content.find('@')) != content.npos;) content.replace(at, 1, "0 0 9 9 re f");
    return Trace(onePage(content, resources)).calls;
}

/// The state at the first thing that the content draws.
QDContentGState stateAfter(const std::string& content, std::string_view resources = "", const Objects& extra = {}) {
    std::optional<QDContentGState> state;
    Trace(onePage(content + " 0 0 9 9 re f", resources, extra), [&](const QDPlayStep& step) { state = step.state; });
    return state.value();
}

TEST(Interpreter, GoesOnOrEndsAsTheContentDeserves) {
    const std::pair<std::string, std::string_view> cases[] = {
        {"Q q q @", "((P))"},
        {"1 2 3 m 4 5 l S 7 8 l 9 9 l S", "PP"},
        {"@ 1 2 3 4 5 6 c @", "P!"},
        {"q @ 5 J @", "(P)!"},
        {"@ (x) 0 m @", "P!"},
        {"/Nowhere Do /Nowhere gs /Nowhere cs /Nowhere sh /Pattern cs /Nowhere scn @", "P"},
        {"foo foo foo 1 Width Width Width @", "P"},
        {"1 foo foo @ foo @", "P!"},
        {"BX 1 foo 2 foo 3 foo EX @", "P"},
        {"[1 2 3 4 5 6 7 8 9 10 11] 0 d @", "P"},
        {"BT (a) Tj ET", "!"},
        {"BT [9] TJ /F 9 Tf (a) Tj ET", "T"},
        {"BT /F 9 Tf 0 0 9 9 re B (a) Tj ET", "PT"},
        {"(a) Tj BT /Missing 9 Tf (a) Tj () Tj [(b) 5 (c)] TJ 1 2 (d) \" ET", "TTT"},
        {"BT /F 9 Tf (/" + std::string(300, 'x') + ") Tj ET", "T"},
        {"/P <</MCID 3/A[1<<>>(x)]>> BDC EMC EMC /P BMC", "<3><>"},
        {"/P [1 2 >> BDC @ EMC", "<P>"},
        // Nothing shows under a singular matrix, but saves and marked content stay balanced.
        {"q 0 0 0 0 0 0 cm q @ Q @ Q @", "()P"},
        {"/A BMC q 0 0 0 0 0 0 cm /B BMC EMC EMC /C BMC Q EMC @", "<(>)P"},
    };
    for (const auto& [content, expected] : cases) EXPECT_EQ(traceOf(content), expected) << content;
}

TEST(Interpreter, ReadsAnArrayOfStreamsAsOne) {
    Objects objects = onePage("0 0 9", "",
                              {stream("", "9 re f % comment"), stream("", "f\nBI/W 4/H 1/BPC 8/CS/G ID a"),
                               stream("", "bc EI 0 0 9 9 re f")});
    objects[2] = "<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 100]/Contents[4 0 R 5 0 R 6 0 R 7 0 R]>>";
    const Trace trace(objects, [](const QDPlayStep& step) {
        if (step.element.kind == QD_DL_INLINE_IMAGE) {
            EXPECT_EQ(asText(step.element.as<InlineImageElement>().data), "a\nbc");
        }
    });
    EXPECT_EQ(trace.calls, "PIP");
}

TEST(Interpreter, FindsTheEndOfInlineImagesInEveryFilter) {
    using namespace std::string_literals;
    const std::string images[] = {
        " ID  EI ",
        "/F/AHx ID 20454920>",
        "/F/A85 ID +@SjE~>",
        "/F/RL ID \x03 EI \x80",
        "/F/Fl ID \x78\x01\x01\x04\x00\xFB\xFF EI \x02\x05\x00\xCF"s,
        "/F/Fl ID \x78\x01\x01\x04\x00\xFB\xFF EI (abc"s,
        "/F/LZW ID \x80\x08\x08\xA4\x91\x04\x04",
        "/F[/AHx/RL] ID 032045492080>",
        // Without their end markers:
        "/F/AHx ID 20454920",
        "/F/A85 ID +@SjE",
        "/F/RL ID \x03 EI ",
        "/F/LZW ID \x80\x08\x08\xA4\x91\x04",
    };
    const std::string next = " BT/F 9 Tf(a)Tj ET BI/W 1/H 1/BPC 8/CS/G/F/AHx ID 00> EI";
    for (const std::string& image : images) {
        const Objects page = onePage("BI/W 4/H 1/BPC 8/CS/Cs" + image + " EI" + next,
                                     std::string(fonts) + "/ColorSpace<</Cs/DeviceGray>>");
        char samples[5] = {};
        const Trace trace(page, [&](const QDPlayStep& step) {
            if (step.element.kind == QD_DL_INLINE_IMAGE && samples[0] == 0)
                QDInlineImageGetData(&step, reinterpret_cast<uint8_t*>(samples), 9);
        });
        EXPECT_EQ(trace.calls, "ITI") << image;
        EXPECT_STREQ(samples, " EI ") << image;
        EXPECT_EQ(Trace(page, {}, InterpretMode::TextOnly).calls, "T") << image;
    }
    for (const std::string damaged : {"/AHx ID 2045", "/A85 ID +@SjE", "/LZW ID \x80\x08", "/Fl ID \x78\x01\x63"})
        for (const std::string& unusual :
             {""s, " foo"s, " [3]0 d"s, " /Span<</ActualText(" + std::string(300, 'a') + ")>>DP"})
            EXPECT_EQ(traceOf("BI/W 9/H 9/BPC 8/CS/G/F" + damaged + " EI" + unusual + next + " @"), "ITIP")
                << damaged << unusual;
    EXPECT_EQ(traceOf("BI/W 8/H 2/IM true/F/CCF/DP<</K -1/Columns 8>> ID \xC0 EI @"), "IP");
    EXPECT_EQ(traceOf("BI/W 1/H 1/BPC 8/CS/RGB ID abc Q Q @"), "!");
    EXPECT_EQ(traceOf("BI/W 2000000000/H 2000000000/BPC 8/CS/RGB ID abc EI @"), "!");
    EXPECT_EQ(traceOf("BI/W 1/H 1/BPC 8/CS/A ID a EI @ BI/W 1/H 1/BPC 8/CS/C ID a EI @", "/ColorSpace<</A/B/B/A>>"),
              "PP");
}

TEST(Interpreter, HandsAnInlineImageToAHost) {
    const TestDoc doc;
    MemoryStream content(asBytes("/W 3/H 2/BPC 4/CS/RGB ID 0123456789 EI Q"));
    std::string data;
    const auto keep = [](const uint8_t* bytes, uint32_t count, void* out) {
        *static_cast<std::string*>(out) = asText({bytes, count});
    };
    QabObj dict;
    EXPECT_EQ(QDPageStmGetInlineImage(&content, 0, doc.objects(), nullObj, keep, &data, nullptr, nullptr, &dict), 38u);
    EXPECT_EQ(data, "0123456789");
    EXPECT_EQ(getInt(dict, atom::W), 3);
}

TEST(Interpreter, SelectsColours) {
    const std::string spaces =
        "/ColorSpace<</Spot[/Separation/S/DeviceGray<<>>]/Many[/DeviceN[/a/b/c/d/e/f/g/h/i/j/k/l]/DeviceGray<<>>]"
        "/Tinted[/Pattern/DeviceRGB]>>/Pattern<</P<</PaintType 2>>>>";
    const auto components = [&](const std::string& content) {
        const ContentColor color = stateAfter(content, spaces).fill;
        std::string text(atomName(color.family));
        for (const QUFixed value : color.components()) text += formatted(" %g", toFloat(value));
        return text;
    };
    EXPECT_EQ(components("2 -1 .5 rg"), "DeviceRGB 1 0 0.5");
    EXPECT_EQ(components("1 g /DeviceCMYK cs"), "DeviceCMYK 0 0 0 1");
    EXPECT_EQ(components("/Spot cs"), "Separation 1");
    EXPECT_EQ(components("/Many cs 7 8 scn"), "DeviceN 0 0 0 0 0 0 0 0 0 0 7 8");
    EXPECT_EQ(components("/Tinted cs 1 0 1 /P scn"), "Pattern 1 0 1");
    EXPECT_EQ(components("0 0 0 0 0 0 d1 1 0 0 rg /Spot cs"), "DeviceGray 0");
}

TEST(Interpreter, LetsTheNewestParameterDictionaryWin) {
    const QDContentGState state =
        stateAfter("/A gs /B gs",
                   "/ExtGState<</A<</CA .5/ca .5/LW 3/D[[1 2]4]"
                   "/Font[<</Subtype/Type1/BaseFont/Courier>>8]>>/B<</CA 1.7/BM[/Multiply/Normal]>>>>");
    EXPECT_EQ(state.strokeAlpha, 1);
    EXPECT_EQ(state.fillAlpha, 0.5);
    EXPECT_EQ(state.blendMode, atom::Multiply);
    EXPECT_EQ(state.lineWidth, 3);
    EXPECT_EQ(state.dash.count, 2);
    ASSERT_TRUE(state.font);
    EXPECT_EQ(state.fontSize, 8);
}

TEST(Interpreter, TakesOnlyNamesThatAreKeptIntoTheAtomTable) {
    const auto state =
        stateAfter("/NewIntent ri /NewTag BMC EMC /NewState gs", "/ExtGState 5 0 R", {"<</NewState<</LW 7>>>>"});
    EXPECT_EQ(state.lineWidth, 7);
    EXPECT_TRUE(findAtom("NewTag"));
    EXPECT_FALSE(findAtom("NewIntent"));
}

TEST(Interpreter, KeepsALayersMarkUntilItsOwnEnd) {
    const QDContentGState state = stateAfter("/OC/a BDC q /OC/b BDC /Span BMC EMC Q /OC/c BDC EMC");
    EXPECT_EQ(*state.ocMarks, (std::vector{atomOf("a"), atomOf("b")}));
}

TEST(Interpreter, LaysOutText) {
    std::string layout;
    Trace(onePage("BT/F 10 Tf 2 Tw 50 Tz 5 6 Td[(! )-500(\")]TJ 1 Tc<EFBBBF>Tj 0 0 Td/F 0 Tf(!)Tj ET", fonts),
          [&](const QDPlayStep& step) {
              const auto& text = step.element.as<TextElement>();
              layout += formatted("x=%.2f n=%d", QDTextRenderMatrix(step.state, text.textPos).e, text.count);
              if (text.codes[0] == '!')
                  for (int i = 0; i <= text.count; ++i) layout += formatted(" %.2f", toFloat(text.positions[i]));
              layout += ';';
          });
    EXPECT_EQ(layout, "x=5.00 n=3 0.00 0.50 1.45 2.05;x=15.25 n=3;x=5.00 n=1 0.00 0.50;");
}

TEST(Interpreter, ShowsPathsToHosts) {
    static std::string log;
    log.clear();
    const QDPathEnumMonitor monitor{
        .size = sizeof monitor,
        .moveTo = [](const QUFixedPoint* p, void*) -> QUBool { return log += formatted("m%d ", p->h >> 16), true; },
        .lineTo = [](const QUFixedPoint* p, void*) -> QUBool { return log += formatted("l%d ", p->v >> 16), true; },
        .closePath = [](void* goOn) -> QUBool { return log += "h ", goOn != nullptr; }};
    Trace(onePage("2 0 0 2 0 0 cm 4 w 1 M 10 10 m 20 30 l b*"), [&](const QDPlayStep& step) {
        EXPECT_EQ(QDPathEnum(&step, &monitor, &log), 7u);
        EXPECT_EQ(QDPathEnum(&step, &monitor, nullptr), 0u);
        EXPECT_EQ(QDPathGetPaintOp(&step), QDPathClose | QDPathStroke | QDPathEvenOddFill);
        QUFixedRect box;
        QDGraphicGetBBox(&step, &box);
        EXPECT_EQ(toRect(box), (YRipRect{16, 64, 44, 16}));
        QDGraphicState state;
        QDGraphicGetState(&step, &state, sizeof state);
        EXPECT_EQ(state.lineWidth, 4 * QUFixedOne);
    });
    EXPECT_EQ(log, "m10 l30 h m10 l30 h ");
}

}  // namespace
}  // namespace nimbrel::test
