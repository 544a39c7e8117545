/*
 * Replaces an Arabic presentation form by its letters through a binary search, so the included
 * table must be sorted by `form`. A `second` of 0 marks a single letter.
 */
#include "text/scripts.h"

#include <algorithm>

namespace nimbrel {
namespace {

struct Decomposition {
    char16_t form, first, second = 0;
};

constexpr Decomposition arabicForms[] = {
#include "text/arabic_forms.inc"
};

}  // namespace

std::u16string withoutPresentationForm(char16_t unit) {
    const auto* found = std::ranges::lower_bound(arabicForms, unit, {}, &Decomposition::form);
    if (found == std::end(arabicForms) || found->form != unit) return {unit};
    return found->second ? std::u16string{found->first, found->second} : std::u16string{found->first};
}

}  // namespace nimbrel
