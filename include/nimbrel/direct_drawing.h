/* Drawing a host's own shapes, images and strings over a page, fast enough to follow the pointer.
 *
 * A host opens an editing bracket for the document. For each repaint it then begins a draw on its own bitmap, makes the
 * drawing calls, and ends the draw. The page is drawn only once: its picture is kept, and each draw starts from a copy
 * of what it needs. Use these functions from one thread. */
#ifndef NIMBREL_DIRECT_DRAWING_H
#define NIMBREL_DIRECT_DRAWING_H

#include <nimbrel/content_objects.h>
#include <nimbrel/content_state.h>
#include <nimbrel/content_text.h>
#include <nimbrel/document.h>
#include <nimbrel/drawing.h>
#include <nimbrel/geometry.h>

NIMBREL_BEGIN_C

/** A draw that has begun and not ended. When its document closes first, its drawing calls do nothing. */
typedef struct VyrDrawContextRec* VyrDrawContext;

/** What VyrPageDrawBegin tells of a picture that it is about to make. Allocate it with room for all rectangles. */
typedef struct VyrPageImageInfo {
    QURealMatrix pageMatrix;
    QUFixedRect pageRect;
    const uint8_t* image; /**< The picture's pixels, from the top row on: blue, green, red. */
    QURealMatrix drawMatrix;
    uint32_t updateRectCount;
    QUFixedRect updateRects[1];
} VyrPageImageInfo;
static_assert(offsetof(VyrPageImageInfo, image) == 40 && offsetof(VyrPageImageInfo, updateRects) == 76,
              "hosts hold this record");

/** Opens the editing bracket of a document. */
NIMBREL_API void VyrEditingBegin(QDDoc doc);

/** Closes the bracket, however often it was opened, and frees the pictures of the document's pages. */
NIMBREL_API void VyrEditingFin(QDDoc doc);

/** Begins a draw on the host's bitmap, and copies the page's picture there unless the first update rectangle reaches
 *  beyond `pageRect`. Returns null for a null document or `drawMatrix`.
 *
 *  `page` may be null. With one, `pageMatrix` maps it to the device, and `pageRect` is what its picture shows. `form`
 *  is 0, or names a form of the page's content that the host draws by itself; what follows it on the page then covers
 *  what the host draws, and otherwise the page's invisible text does.
 *
 *  `pageRect` and the `count` update rectangles are in the page's user space. On the device, their sides lie at the
 *  nearest whole pixels. The bitmap shows the device from the lower left corner of all update rectangles on, and
 *  `drawMatrix` maps what the host draws, in the same space, to it. Only QDPixelsBGR24 can be drawn on.
 *
 *  `cancelProc` is asked with `info` for its data while the page is drawn; both may be null. An incomplete picture
 *  serves only this draw.
 *
 *  Raises QUErrInternal for a page outside an editing bracket, and QUErrBadParameter without update rectangles. */
NIMBREL_API VyrDrawContext VyrPageDrawBegin(QDDoc doc, QDPage page, QUAtom form, const QURealMatrix* pageMatrix,
                                            const QUFixedRect* pageRect, const QURealMatrix* drawMatrix,
                                            const QUFixedRect* updateRects, int32_t count, const QDBitmapDesc* target,
                                            void* buffer, QDCancelProc cancelProc, VyrPageImageInfo* info);

/** Brings the bitmap up to date, with what covers the host's drawing on top, and frees the draw. */
NIMBREL_API void VyrPageDrawEnd(VyrDrawContext context);

/** Frees the picture that was made with this matrix and rectangle. The pictures of a page that changes go by
 *  themselves. */
NIMBREL_API void VyrPageReleaseCache(QDPage page, const QURealMatrix* matrix, const QUFixedRect* pageRect);

/* What a host draws, in the user space of `drawMatrix`. A null context, and one whose bitmap cannot be drawn on, draws
 * nothing. Of a graphics state, of which `size` bytes are read, only the parts count that its set flags name, and an
 * extended graphics state does not. The functions raise for handles that are not valid. */

/** Fills a rectangle. */
NIMBREL_API void VyrFillRect(VyrDrawContext context, const QUFixedRect* rect, const QDEGraphicState* state,
                             uint32_t size);

/** Strokes the outline of a rectangle, or fills it without `stroke`. */
NIMBREL_API void VyrDrawRect(VyrDrawContext context, const QUFixedRect* rect, const QDEGraphicState* state,
                             uint32_t size, QUBool stroke);

/** Strokes a line. The state is a whole record. */
NIMBREL_API void VyrDrawLine(VyrDrawContext context, const QUFixedPoint* from, const QUFixedPoint* to,
                             const QDEGraphicState* state);

/** Paints a path as it says itself. One without a graphics state paints nothing. */
NIMBREL_API void VyrDrawPath(VyrDrawContext context, QDEPath path);

/** Draws an image XObject; nothing for an inline image. `matrix` stands in for the element's own unless it is null. */
NIMBREL_API void VyrDrawImage(VyrDrawContext context, QDEImage image, const QUFixedMatrix* matrix);

/** Clips what is drawn next to the paths of a clip as well. Until VyrResetClip, the space that is drawn in is that of
 *  the clip's last element. A null clip and one without elements change nothing. */
NIMBREL_API void VyrSetClip(VyrDrawContext context, QDEClip clip);

/** Undoes the newest VyrSetClip that is in force. */
NIMBREL_API void VyrResetClip(VyrDrawContext context);

/** Among the set flags of a QDETextState that is given to VyrDrawString: the scaling is that of the glyphs' height. */
enum { VyrScaleVertically = 0x4000 };

/** Draws `count` characters or glyphs in the installed font of that name, or in one that stands in for it. `text` is in
 *  UTF-16; `glyphs` are glyph numbers of the installed font. Either may be null, and with both the numbers count where
 *  that font draws. The string begins at the first of `points`, or with `usePoints` has one for each character.
 *
 *  Of the text state, of which `textStateSize` bytes are read, the size, the scaling, the rise and the painting part of
 *  the render mode count. `matrix` turns and scales the string; where it shifts to is not read. `obliqueAngle` slants
 *  it, in degrees; negative leans right. */
NIMBREL_API void VyrDrawString(VyrDrawContext context, const QUFixedPoint* points, QUBool usePoints,
                               const char16_t* text, const uint16_t* glyphs, int32_t count, QDEFont font,
                               const QDEGraphicState* state, uint32_t stateSize, const QDETextState* textState,
                               uint32_t textStateSize, const QURealMatrix* matrix, QUBool bold, int32_t obliqueAngle);

NIMBREL_END_C

#endif
