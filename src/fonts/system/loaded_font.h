// The tables of a face in the form that hosts read.
#pragma once

#include <nimbrel/font_tables.h>

#include "fonts/system/sfnt_face.h"

namespace nimbrel {

class LoadedFont : public YttLoadedFont {
public:
    /// Fails when the face lacks a table that the mask requires, or has a damaged one.
    LoadedFont(const SfntFace& face, uint32_t tableMask);
    ~LoadedFont() { ytt_ReleaseFont(this); }
    LoadedFont(const LoadedFont&) = delete;
    LoadedFont& operator=(const LoadedFont&) = delete;
};

}  // namespace nimbrel
