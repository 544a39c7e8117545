/* The whole interface of the Nimbrel PDF library. Start with library.h and errors.h. */
#ifndef NIMBREL_NIMBREL_H
#define NIMBREL_NIMBREL_H

#include <nimbrel/actions.h>
#include <nimbrel/annotations.h>
#include <nimbrel/articles.h>
#include <nimbrel/atoms.h>
#include <nimbrel/bookmarks.h>
#include <nimbrel/cabinets.h>
#include <nimbrel/colour.h>
#include <nimbrel/colour_engine.h>
#include <nimbrel/content_tokens.h>
#include <nimbrel/document.h>
#include <nimbrel/drawing.h>
#include <nimbrel/errors.h>
#include <nimbrel/files.h>
#include <nimbrel/font_tables.h>
#include <nimbrel/fonts.h>
#include <nimbrel/function_tables.h>
#include <nimbrel/geometry.h>
#include <nimbrel/graphics.h>
#include <nimbrel/host_text.h>
#include <nimbrel/library.h>
#include <nimbrel/memory.h>
#include <nimbrel/metadata.h>
#include <nimbrel/notifications.h>
#include <nimbrel/objects.h>
#include <nimbrel/optional_content.h>
#include <nimbrel/pages.h>
#include <nimbrel/platform.h>
#include <nimbrel/preferences.h>
#include <nimbrel/resources.h>
#include <nimbrel/save.h>
#include <nimbrel/security.h>
#include <nimbrel/selections.h>
#include <nimbrel/streams.h>
#include <nimbrel/structure.h>
#include <nimbrel/system_fonts.h>
#include <nimbrel/text.h>
#include <nimbrel/thumbnails.h>
#include <nimbrel/transitions.h>
#include <nimbrel/trees.h>
#include <nimbrel/types.h>
#include <nimbrel/words.h>
#include <nimbrel/xobjects.h>

#endif
