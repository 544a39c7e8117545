// Starting and stopping this layer.
#pragma once

namespace nimbrel {

void QDEInit();
/// Destroys all objects of editable content that are left, whoever still holds references to them.
void QDEFin();

}  // namespace nimbrel
