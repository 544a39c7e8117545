// The record behind a VyrDrawContext.
#pragma once

#include <nimbrel/direct_drawing.h>

#include "content/draw/session.h"
#include "drawing/editing.h"
#include "raster/surfaces/surface.h"
#include "render/frontend/renderer.h"

struct VyrDrawContextRec {
    VyrDrawContextRec(QDDoc owner, const QUFixedRect* rects, int32_t count, const QDBitmapDesc& desc, void* pixels);
    ~VyrDrawContextRec();

    /// Lets go of a document that closes or moves to another file.
    void abandon();

    /// Makes the renderer, unless the host's bitmap is of another kind.
    void VyrCreateRenderTarget(const QURealMatrix& matrix);
    /// Copies the page's picture, or part of it, into the host's bitmap.
    void blit(nimbrel::BlitPass pass);

    /// Null once the document has closed.
    QDDoc doc;
    /// Null when there is no page, and when the draw reaches beyond it.
    nimbrel::PicturePtr picture;
    std::vector<QUFixedRect> updateRects;
    QDBitmapDesc target;
    void* buffer;

    /// What the renderer's patterns draw with.
    nimbrel::DrawSession session;
    nimbrel::SurfacePtr surface;
    /// Null when nothing can be drawn.
    std::unique_ptr<nimbrel::YRipRenderer> renderer;
    /// How many calls of VyrSetClip are in force.
    int32_t clipDepth = 0;
};
