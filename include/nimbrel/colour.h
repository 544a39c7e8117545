/* Colour spaces, colour conversion and PDF functions. */
#ifndef NIMBREL_COLOUR_H
#define NIMBREL_COLOUR_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** Owns the colour spaces that are parsed through it and the transforms between them. */
typedef struct QUClrContextRec* QUClrContext;

/** A colour space. It lives as long as its context. */
typedef const struct QUClrSpaceRec* QUClrSpace;

/** A conversion between two spaces. It lives until 256 further pairs have been asked of its context. */
typedef const struct QUClrTransformRec* QUClrTransform;

/** The first eight components of a colour; any others are 0. A component v in 0..1 is held as v x 65535. Lab holds
 *  L / 100 x 65280, (a + 128) x 256 and (b + 128) x 256; Indexed holds the index itself. */
typedef struct QUClrValue {
    uint16_t components[8];
} QUClrValue;

/** The colour system. Its procedures raise QUErrBadParameter for a null context. */
typedef struct QUClrSys {
    uint32_t size;
    uint32_t reserved[3];

    /** Parses a name, an array or an ICC profile stream; an unknown family gives DeviceGray. Raises for a space that is
     *  malformed, refers to itself or has more than 64 components. */
    QUClrSpace (*spaceFromObj)(QUClrContext context, QabObj object);
    QUClrSpace (*getGraySpace)(QUClrContext context);
    QUClrSpace (*getRGBSpace)(QUClrContext context);
    QUClrSpace (*getCMYKSpace)(QUClrContext context);
    /** Spaces are not counted: releasing does nothing, and retaining returns its argument. */
    void (*releaseSpace)(QUClrSpace space);
    QUClrSpace (*retainSpace)(QUClrSpace space);

    int32_t (*getNumComps)(QUClrSpace space);
    QUBool (*isIndexed)(QUClrSpace space);
    QUBool (*isLab)(QUClrSpace space);
    /** Null unless the space is Indexed. */
    QUClrSpace (*getIndexedBase)(QUClrSpace space);
    int32_t (*getHival)(QUClrSpace space);
    int32_t (*getLookupLength)(QUClrSpace space);
    /** Copies getLookupLength bytes. */
    void (*copyLookup)(QUClrSpace space, uint8_t* out);
    /** Writes a minimum and a maximum for each component, and at least four such pairs. */
    void (*getDefaultDecode)(QUClrSpace space, int32_t* pairs);
    /** The components of the space in which the chain of base and alternate spaces ends. */
    int32_t (*getBaseNumComps)(QUClrSpace space);

    /** Encodes the numbers of a colour as a file gives them, limited to what the space allows. */
    QUClrValue (*colorFromFloats)(const float* numbers, int32_t count, QUClrSpace space);
    QUClrValue (*copyColor)(QUClrValue color);
    QUClrValue (*colorFromFixed)(const QUFixed* numbers, int32_t count, QUClrSpace space);

    /** The caller frees the context. */
    QUClrContext (*createContext)(void);
    void (*freeContext)(QUClrContext context);
    /** The spaces that stand in for the device spaces; each may be null. */
    void (*setDefaultSpaces)(QUClrContext context, QUClrSpace gray, QUClrSpace rgb, QUClrSpace cmyk);
    void (*getDefaultSpaces)(QUClrContext context, QUClrSpace* gray, QUClrSpace* rgb, QUClrSpace* cmyk);

    QUClrValue (*convert)(QUClrContext context, QUClrSpace source, QUClrValue color, QUClrSpace dest);
    QUClrValue (*convertFromGray)(QUClrContext context, QUClrValue color, QUClrSpace dest);
    QUClrValue (*convertFromRGB)(QUClrContext context, QUClrValue color, QUClrSpace dest);
    QUClrValue (*convertFromCMYK)(QUClrContext context, QUClrValue color, QUClrSpace dest);
    /** These write one, three and four bytes. */
    void (*convertToGray8)(QUClrContext context, QUClrSpace source, QUClrValue color, uint8_t* out);
    void (*convertToRGB8)(QUClrContext context, QUClrSpace source, QUClrValue color, uint8_t* out);
    void (*convertToCMYK8)(QUClrContext context, QUClrSpace source, QUClrValue color, uint8_t* out);

    QUClrTransform (*getTransform)(QUClrContext context, QUClrSpace source, QUClrSpace dest);
    /** A null transform returns the colour as it is. */
    QUClrValue (*applyTransform)(QUClrTransform transform, QUClrValue color);
    /** Does nothing. */
    void (*releaseTransform)(QUClrTransform transform);
} QUClrSys;
static_assert(sizeof(QUClrSys) == 272 && offsetof(QUClrSys, spaceFromObj) == 16, "hosts call through this record");

/** Returns the library's colour system: always the same record. */
NIMBREL_API const QUClrSys* QUGetDefaultClrSys(void);

/** Evaluates a function dictionary or stream once. `inputs` holds a value for each pair of its Domain. `outputs` has
 *  room for one for each entry of C0 (type 2) or else for each pair of its Range, or without one for each input.
 *  A faulty function gives zeros. Raises when an entry cannot be read, and 0xFFFFFFFF when a calculator program
 *  misuses its stack. */
NIMBREL_API void QDApplyFunction(QabObj function, const float* inputs, float* outputs);

NIMBREL_END_C

#endif
