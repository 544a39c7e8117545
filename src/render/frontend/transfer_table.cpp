/*
 * Tabulates a function over the byte values, with 0 to 255 standing for inputs from 0 to 1.
 */
#include "render/frontend/transfer_table.h"

#include <nimbrel/geometry.h>

#include "colour/functions/function.h"
#include "objects/access.h"
#include "support/error.h"

namespace nimbrel {

std::optional<TransferTable> YRipTransferTableBuild(QabObj object) {
    FunctionPtr function;
    if (isDictOrStream(object)) attempt([&] { function = QDFunctionCreate(object, 1); });
    if (!function) return std::nullopt;

    TransferTable table;
    for (size_t i = 0; i < table.size(); ++i) {
        // Adding 127 rounds to the nearest step, and 255 gives exactly one.
        const auto input = static_cast<QUFixed>((static_cast<int64_t>(i) * QUFixedOne + 127) / 255);
        QUFixed output = 0;
        QDFunctionEval(function.get(), {&input, 1}, {&output, 1});
        // Truncates, so an output of one half gives 127; outputs beyond 0 to 1 are clamped.
        table[i] = static_cast<uint8_t>(std::clamp<int64_t>(int64_t{output} * 255 / QUFixedOne, 0, 255));
    }
    return table;
}

}  // namespace nimbrel
