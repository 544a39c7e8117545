/*
 * Builds a PDF of one page with a line of text, a triangle and a small picture, and saves it under
 * the path from the command line. The main function starts the library and sets up an exception
 * frame; makeDocument then creates the page, has fillPage fill it, embeds the font and saves.
 * Elements reach the page through its acquired content, which has to be set back before it is
 * released. What is created here is released here, unless an error jumps out to the frame.
 */
#include <nimbrel/nimbrel.h>
#include <setjmp.h>
#include <stdio.h>
#include <string.h>

/* Scales the unit square to the width and height and moves its corner to x and y. The picture,
   with 140, 140, 220 and 60, covers 220 to 360 across and 60 to 200 up. */
static QUFixedMatrix place(double width, double height, double x, double y) {
    const QUFixedMatrix matrix = {FloatToQUFixed(width), 0, 0, FloatToQUFixed(height), FloatToQUFixed(x),
                                  FloatToQUFixed(y)};
    return matrix;
}

/* The page's content keeps a reference of its own. */
static void addAndRelease(QDEContent content, QDEElement element) {
    QDEContentAddElem(content, QDEContentGetNumElems(content), element);
    QDERelease(element);
}

static void addText(QDEContent content, QDEFont font, const QDEGraphicState* state, const char* line) {
    /* The matrix only moves the text; its size comes from the text state. */
    const QUFixedMatrix origin = place(1, 1, 40, 240);
    QDETextState size = {0};
    size.fontSize = FloatToQUFixed(24);
    const QDEText text = QDETextCreate();
    QDETextAdd(text, QDETextRun, 0, (const uint8_t*)line, (uint32_t)strlen(line), font, state, sizeof *state, &size,
               sizeof size, &origin, NULL);
    addAndRelease(content, text);
}

static void addTriangle(QDEContent content, const QDEGraphicState* state) {
    const QUFixed left = FloatToQUFixed(40), right = FloatToQUFixed(180), low = FloatToQUFixed(60);
    const QDEPath path = QDEPathCreate();
    QDEPathAddSegment(path, QDEMoveTo, left, low, 0, 0, 0, 0);
    QDEPathAddSegment(path, QDELineTo, right, low, 0, 0, 0, 0);
    /* The tip is halfway between the lower corners, at (40 + 180) / 2 = 110. */
    QDEPathAddSegment(path, QDELineTo, (left + right) / 2, FloatToQUFixed(200), 0, 0, 0, 0);
    QDEPathAddSegment(path, QDEClosePath, 0, 0, 0, 0, 0, 0);
    QDEPathSetPaintOp(path, QDEPathFill | QDEPathStroke);
    QDEElementSetGState(path, state, sizeof *state);
    addAndRelease(content, path);
}

static void addImage(QDEContent content, QDEColorSpace rgb) {
    /* Two rows of two pixels with three bytes each, 12 in all and without padding between the
       rows. */
    static const uint8_t samples[] = {230, 60, 60, 250, 200, 60, 60, 160, 90, 60, 100, 200};
    const QDEImageAttrs attrs = {.flags = QDEImageExternal, .width = 2, .height = 2, .bitsPerComponent = 8};
    const QUFixedMatrix square = place(140, 140, 220, 60);
    addAndRelease(content, QDEImageCreate(&attrs, sizeof attrs, &square, 0, rgb, NULL, NULL, NULL, samples, 0));
}

static QDEFont makeFont(const char* name) {
    QDEFontAttrs query = {0};
    query.name = QUAtomFromString(name);
    const QDEFontFromSysFontParams params = {
        .size = sizeof params, .flags = QDEFontEmbed | QDEFontSubset, .encoding = QUAtomFromString("WinAnsiEncoding")};
    return QDEFontCreateFromSysFontWithParams(QDFindSysFont(&query, sizeof query, 0), &params);
}

static void fillPage(QDPage page, QDEFont font) {
    const QDEColorSpace rgb = QDEColorSpaceCreateFromName(QUAtomFromString("DeviceRGB"));
    QDEGraphicState black, blue;
    QDEDefaultGState(&black, sizeof black);
    /* A plain copy that takes no references of its own. Blue still shares the stroke space of
       black, which is why only black's two spaces and rgb are released at the end. */
    blue = black;
    blue.fillColor.space = rgb;
    blue.fillColor.value.components[2] = QUFixedOne;
    blue.lineWidth = 3 * QUFixedOne;

    const QDEContent content = QDPageAcquireQDEContent(page);
    addText(content, font, &black, "Made with Nimbrel");
    addTriangle(content, &blue);
    addImage(content, rgb);
    if (!QDPageSetQDEContent(page)) QURaise(QUErrCannotWrite);
    QDPageReleaseQDEContent(page);

    QDERelease(black.fillColor.space);
    QDERelease(black.strokeColor.space);
    QDERelease(rgb);
}

/* The box lists left, top, right and bottom, so the page is 400 wide and 300 high. The font is
   embedded after the page is filled, since a subset depends on the glyphs in use, and before the
   save, which has to contain it. */
static void makeDocument(QUPathName path) {
    const QUFixedRect mediaBox = {0, FloatToQUFixed(300), FloatToQUFixed(400), 0};
    const QDDoc doc = QDDocCreate();
    const QDPage page = QDDocCreatePage(doc, QDBeforeFirstPage, &mediaBox);
    const QDEFont font = makeFont("Liberation Sans");
    fillPage(page, font);
    QDEFontEmbedNow(font, QDDocGetQabDoc(doc)); /* With the glyphs that the pages show. */
    QDDocSave(doc, QDSaveFull | QDSaveCopy, path, NULL, NULL, NULL);
    QDERelease(font);
    QDPageRelease(page);
    QDDocClose(doc);
}

/* make_document RESOURCE_FOLDER FILE */
int main(int argc, char** argv) {
    if (argc != 3 || CoreLibInit(argv[1]) != 0) return 2;
    const QUPathName path = QUPathFromPlatformPath(argv[2]);

    volatile int failed = 0;
    jmp_buf context;
    QCPushExceptionFrame(context, RestorePlugInFrame);
    /* The first return is 0 and runs the work; an error raised in it comes back here with another
       value. The path was set before and is not changed after, so it is still valid then. */
    if (setjmp(context) == 0) {
        makeDocument(path);
    } else { /* Stopping the library closes and frees what is left. */
        char message[256] = "";
        puts(QUGetErrorString(QCGetExceptionErrorCode(), message, sizeof message));
        failed = 1;
    }
    /* Both branches meet here, so the frame is removed before its jump buffer goes out of scope. */
    QCPopExceptionFrame();

    QUFileSysReleasePath(NULL, path);
    CoreLibFin();
    return failed;
}
