/* The layout of the text in an editable content. */
#ifndef NIMBREL_CONTENT_LAYOUT_H
#define NIMBREL_CONTENT_LAYOUT_H

#include <nimbrel/content_objects.h>
#include <nimbrel/geometry.h>
#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** The number of leading spaces of a run that holds nothing else. */
enum { QDETextAllSpaces = 99999 };

/** One run of a text and where it is. */
typedef struct QDETextBox {
    QDEText text; /**< Without a reference: valid as long as the content. */
    int32_t run;
    QURealRect box;
    int32_t block; /**< The number of its block. */
    uint32_t reserved1;
    QURealPoint baselineStart;
    QURealPoint baselineEnd;
    float fontSize; /**< Within the content or the form that the text is in. */
    uint32_t reserved2[4];
    float angle; /**< Of the baseline, in degrees: from -90 to 270. */
    int32_t wholeAngle;
    uint32_t reserved3[6];
    int32_t leadingSpaces; /**< QDETextAllSpaces when there is nothing else. */
    uint32_t reserved4;
} QDETextBox;
static_assert(sizeof(QDETextBox) == 112 && offsetof(QDETextBox, leadingSpaces) == 104, "hosts read this record");

/** The runs of a content, and the blocks that they form. Free both arrays with QUfree. */
typedef struct QDETextBoxList {
    QDETextBox* boxes;
    int32_t boxCount;
    QURealRect* blocks; /**< The box around each block; all 0 for a number that no block has, and for one of spaces. */
    int32_t blockCount;
} QDETextBoxList;
static_assert(sizeof(QDETextBoxList) == 32, "hosts hold this record");

/** Gives a box for each run with text, that in containers and forms included, and joins runs that sit together to
 *  blocks. `matrix` maps the content to the space of the boxes. */
NIMBREL_API void QDPageGetQDETextBBox(QDEContent content, const QUFixedMatrix* matrix, QDETextBoxList* list);

NIMBREL_END_C

#endif
