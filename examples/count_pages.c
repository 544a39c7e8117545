/*
 * Prints the number of pages of a document, and turns an error raised by the library into a
 * message and exit code 1.
 */
#include <nimbrel/nimbrel.h>
#include <setjmp.h>
#include <stdio.h>

/* count_pages RESOURCE_FOLDER FILE */
int main(int argc, char** argv) {
    if (argc != 3 || CoreLibInit(argv[1]) != 0) return 2;
    QUPathName path = QUPathFromPlatformPath(argv[2]);
    /* Starts as a failure, so that only a count that was printed makes it 0. */
    volatile int status = 1;

    jmp_buf context;
    QCPushExceptionFrame(context, RestorePlugInFrame);
    if (setjmp(context) == 0) {
        QDDoc doc = QDDocOpen(path, NULL, NULL, /*repair=*/1);
        printf("Pages: %d\n", QDDocGetNumPages(doc));
        QDDocClose(doc);
        status = 0;
    } else {
        char message[256] = "";
        puts(QUGetErrorString(QCGetExceptionErrorCode(), message, sizeof message));
    }
    QCPopExceptionFrame();

    QUFileSysReleasePath(NULL, path);
    CoreLibFin();
    return status;
}
