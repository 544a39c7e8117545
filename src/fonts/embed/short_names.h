// The short names under which form fields call for the standard fonts.
#pragma once

#include <nimbrel/types.h>

#include <optional>

namespace nimbrel {

struct StandardFontNames {
    QUAtom standardFont;   ///< Such as Helvetica-Bold.
    QUAtom installedFont;  ///< The font that systems have in its place: "Arial,Bold".
    QUAtom shortName;      ///< "HeBo".
};

/// nullopt for a name that is not standard, and for Symbol and ZapfDingbats unless `withSymbolic` asks for them.
std::optional<StandardFontNames> QDFontStdToShortName(QUAtom standardFont, bool withSymbolic);

/// The standard font of a short name; Helvetica for none, and any other name as it is.
QUAtom QDFontShortNameToStd(QUAtom shortName);

}  // namespace nimbrel
