// The input is a page's content. Lines of "%%" may part from it a form, a pattern cell, a Type 3 glyph and a
// calculator function, in this order.
#include "common/varied_page.h"
#include "fuzzer.h"

namespace nimbrel::test {

void fuzz(ByteView input) {
    constexpr std::string_view separator = "\n%%\n";
    VariedPrograms programs;
    std::string_view rest = asText(input);
    for (std::string* program : {&programs.page, &programs.form, &programs.cell, &programs.glyph, &programs.function}) {
        const size_t end = rest.find(separator);
        *program = rest.substr(0, end);
        if (end == rest.npos) break;
        rest.remove_prefix(end + separator.size());
    }
    const TestDoc doc(variedPage(programs));
    drawAndExtract(doc, 0, input.size());
    rewriteContent(doc, 0);
    drawAndExtract(doc, 0, input.size());
}

}  // namespace nimbrel::test
