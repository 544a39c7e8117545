// The layers that elements are part of.
#pragma once

#include <nimbrel/optional_content.h>

#include "edit/element.h"

namespace nimbrel {

/// The group or membership dictionary that an element is marked with; null for none.
QabObj layerOf(QDEElementRec& element);

/// Whether the context shows what is marked with a layer alone; true for null.
bool isLayerVisible(QabObj layer, QDOCContext context);

/// Whether a property list is a group or a membership.
bool isLayerDict(QabObj dict);

}  // namespace nimbrel
