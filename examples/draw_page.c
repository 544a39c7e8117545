/* draw_page RESOURCE_FOLDER FILE OUT.ppm: draws the first page at 144 pixels per inch. */
#include <nimbrel/nimbrel.h>
#include <setjmp.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

static const float scale = 144 / 72.0f; /* pixels per point */

/* The whole pixels that hold a length in points. */
static uint32_t pixelsFor(float points) {
    const uint32_t whole = (uint32_t)(points * scale);
    return whole < points * scale ? whole + 1 : whole;
}

/* An empty picture with room for the page. */
static QDBitmapDesc describePicture(QDPage page) {
    QUFixedRect box;
    QDPageGetCropBox(page, &box);
    const float width = QUFixedToFloat(box.right - box.left), height = QUFixedToFloat(box.top - box.bottom);
    const int lies = QDPageGetRotate(page) % 180 != 0;

    QDBitmapDesc picture = {.size = sizeof picture, .pixelFormat = QDPixelsRGB24};
    picture.width = pixelsFor(lies ? height : width);
    picture.height = pixelsFor(lies ? width : height);
    picture.stride = (int32_t)picture.width * 3;
    picture.antialias = picture.textAntialias = picture.smoothImages = 1;
    return picture;
}

static void draw(QDPage page, const QDBitmapDesc* picture, void* pixels) {
    QUFixedMatrix m;
    QDPageGetDefaultMatrix(page, &m);
    const float toPixels = scale / 65536; /* a QUFixed counts 65536ths */
    const QURealMatrix matrix = {m.a * toPixels, m.b * toPixels, m.c * toPixels,
                                 m.d * toPixels, m.h * toPixels, m.v * toPixels};
    memset(pixels, 0xFF, (size_t)picture->stride * picture->height); /* white paper */
    QDPageDrawContentsToMemoryExV3(page, &matrix, QDDrawAnnots, NULL, 0, picture, pixels, NULL, NULL);
}

/* Answers 0 when all of it has been written. */
static int write(const QDBitmapDesc* picture, const void* pixels, const char* path) {
    FILE* file = fopen(path, "wb");
    int failed = !file;
    if (file) {
        fprintf(file, "P6\n%u %u\n255\n", picture->width, picture->height);
        failed = fwrite(pixels, (size_t)picture->stride, picture->height, file) != picture->height;
        failed |= fclose(file) != 0;
    }
    if (failed) perror(path);
    return failed;
}

int main(int argc, char** argv) {
    if (argc != 4 || CoreLibInit(argv[1]) != 0) return 2;
    QUPathName path = QUPathFromPlatformPath(argv[2]);

    /* What the frame's end reads after a failure has to be volatile. */
    QDDoc volatile doc = NULL;
    void* volatile pixels = NULL;
    volatile int failed = 0;
    jmp_buf context;
    QCPushExceptionFrame(context, RestorePlugInFrame);
    if (setjmp(context) == 0) {
        doc = QDDocOpen(path, NULL, NULL, /*repair=*/1);
        QDPage page = QDDocAcquirePage(doc, 0);
        const QDBitmapDesc picture = describePicture(page);
        pixels = malloc((size_t)picture.stride * picture.height);
        if (!pixels) QURaise(QUErrOutOfMemory);
        draw(page, &picture, pixels);
        QDPageRelease(page);
        failed = write(&picture, pixels, argv[3]);
    } else {
        char message[256] = "";
        fprintf(stderr, "%s\n", QUGetErrorString(QCGetExceptionErrorCode(), message, sizeof message));
        failed = 1;
    }
    QCPopExceptionFrame();

    free(pixels);
    QDDocClose(doc);
    QUFileSysReleasePath(NULL, path);
    CoreLibFin();
    return failed;
}
