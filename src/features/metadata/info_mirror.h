// Which XMP properties repeat an entry of the Info dictionary.
#pragma once

#include <nimbrel/types.h>

#include <string>
#include <vector>

namespace nimbrel {

struct MirroredProperty {
    /// What the property holds: the entry's text, its date in the XMP form, or always "Unknown".
    enum class Value { Text, Date, Unknown };

    std::string_view namespaceUri;
    std::string_view prefix;
    std::string name;
    Value value = Value::Text;
};

/// None for a custom key of a PDF/A document, which may hold no properties of an undeclared schema.
std::vector<MirroredProperty> propertiesMirroring(QDDoc doc, QUAtom infoKey);

}  // namespace nimbrel
