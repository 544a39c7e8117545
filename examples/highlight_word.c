/* highlight_word RESOURCE_FOLDER FILE WORD OUT: marks every place of a word in yellow, and saves the result as OUT. */
#include <nimbrel/nimbrel.h>
#include <setjmp.h>
#include <stdio.h>
#include <string.h>

typedef struct Search {
    QDDoc doc;
    const char* wanted;
    int found;
} Search;

static QUAtom atom(const char* name) { return QUAtomFromString(name); }

static QabObj numbers(QabDoc objects, const QUFixed* values, int count) {
    QabObj array = QabNewArray(objects, /*indirect=*/0, count);
    for (int i = 0; i < count; ++i) QabArrayPut(array, i, QabNewFixed(objects, 0, values[i]));
    return array;
}

static QabObj dictWith(QabDoc objects, const char* key, QabObj value) {
    QabObj dict = QabNewDict(objects, /*indirect=*/0, 1);
    QabDictPut(dict, atom(key), value);
    return dict;
}

/* What viewers paint for the annotation: a yellow box, darkened by the text under it. */
static QabObj makeAppearance(QabDoc objects, const QUFixed* box) {
    char content[160];
    const int length =
        snprintf(content, sizeof content, "/Marker gs 1 1 0 rg %f %f %f %f re f", QUFixedToFloat(box[0]),
                 QUFixedToFloat(box[1]), QUFixedToFloat(box[2] - box[0]), QUFixedToFloat(box[3] - box[1]));
    QabObj marker = dictWith(objects, "BM", QabNewNameFromString(objects, 0, "Multiply"));
    QabObj form = dictWith(objects, "Resources", dictWith(objects, "ExtGState", dictWith(objects, "Marker", marker)));
    QabDictPut(form, atom("Subtype"), QabNewNameFromString(objects, 0, "Form"));
    QabDictPut(form, atom("BBox"), numbers(objects, box, 4));

    QUStm source = QUMemStmRdOpen(content, (uint32_t)length);
    QabObj appearance = QabNewStream(objects, /*indirect=*/1, source, 0, /*encode=*/0, form, QabNewNull(), -1);
    QUStmClose(source);
    return appearance;
}

static void highlight(QDDoc doc, QDPage page, const QUFixedQuad* quad) {
    /* The corners come as the start and end of the top edge, then of the bottom edge, which is also the order that
     * viewers expect in QuadPoints. */
    const QUFixedPoint* corners = quad->points;
    QUFixedRect rect = {corners[0].h, corners[0].v, corners[0].h, corners[0].v};
    for (int i = 1; i < 4; ++i) {
        if (corners[i].h < rect.left) rect.left = corners[i].h;
        if (corners[i].h > rect.right) rect.right = corners[i].h;
        if (corners[i].v < rect.bottom) rect.bottom = corners[i].v;
        if (corners[i].v > rect.top) rect.top = corners[i].v;
    }

    QabDoc objects = QDDocGetQabDoc(doc);
    QabObj annotation = QDPageAddNewAnnot(page, QDAfterLastAnnot, atom("Highlight"), &rect);
    const QDColorRec yellow = {QDColorRecRGB, {65536, 65536, 0, 0}};
    QDAnnotSetColor(annotation, &yellow);
    QDAnnotSetFlags(annotation, QDAnnotPrint);
    QabDictPut(annotation, atom("QuadPoints"), numbers(objects, &corners[0].h, 8));
    const QUFixed box[] = {rect.left, rect.bottom, rect.right, rect.top};
    QabDictPut(annotation, atom("AP"), dictWith(objects, "N", makeAppearance(objects, box)));
}

/* Compares in UTF-8, as the command line is. A word that a hyphen divides between two lines counts as whole. */
static int contains(QDWord word, const char* wanted) {
    char bytes[256];
    QDWordGetStringExcludeSoftHyphen(word, bytes, sizeof bytes);
    QUText text = QUTextFromSizedUnicode(bytes, QUUTF16BigEndian, QDWordGetLengthExcludeSoftHyphen(word));
    char* utf8 = QUTextGetUnicodeCopy(text, QUUTF8);
    const int found = strstr(utf8, wanted) != NULL;
    QUfree(utf8);
    QUTextDestroy(text);
    return found;
}

/* Is called with each word of a page. */
static QUBool check(QDWordFinder finder, QDWord word, int32_t pageNumber, void* clientData) {
    (void)finder;
    Search* search = clientData;
    if (!contains(word, search->wanted)) return 1;

    QDPage page = QDDocAcquirePage(search->doc, pageNumber);
    QUFixedQuad quad;
    for (int i = 0; QDWordGetNthQuad(word, i, &quad); ++i) highlight(search->doc, page, &quad);
    QDPageRelease(page);
    ++search->found;
    return 1;
}

int main(int argc, char** argv) {
    if (argc != 5 || CoreLibInit(argv[1]) != 0) return 2;
    QUPathName in = QUPathFromPlatformPath(argv[2]), out = QUPathFromPlatformPath(argv[4]);

    volatile int failed = 0;
    jmp_buf context;
    QCPushExceptionFrame(context, RestorePlugInFrame);
    if (setjmp(context) == 0) {
        Search search = {QDDocOpen(in, NULL, NULL, /*repair=*/1), argv[3], 0};
        QDWordFinder finder = QDDocCreateWordFinderUCS(search.doc, 0, 0, NULL);
        const int32_t pages = QDDocGetNumPages(search.doc);
        for (int32_t page = 0; page < pages; ++page) QDWordFinderEnumWords(finder, page, check, &search);
        QDWordFinderDestroy(finder);
        QDDocSave(search.doc, QDSaveFull | QDSaveCopy, out, NULL, NULL, NULL);
        QDDocClose(search.doc);
        printf("Marked: %d\n", search.found);
    } else { /* Stopping the library closes and frees what is left. */
        char message[256] = "";
        fprintf(stderr, "%s\n", QUGetErrorString(QCGetExceptionErrorCode(), message, sizeof message));
        failed = 1;
    }
    QCPopExceptionFrame();

    QUFileSysReleasePath(NULL, in);
    QUFileSysReleasePath(NULL, out);
    CoreLibFin();
    return failed;
}
