// Objects and files as text, for comparing in tests.
#pragma once

#include <nimbrel/memory.h>

#include "common/pdf_fixture.h"
#include "objects/write/writer.h"

namespace nimbrel::test {

/// The written form of a value, without the space that may lead it.
inline std::string textOf(QabObj object) {
    OutputSink out;
    writeObjectValue(out, object);
    return std::string(out.buffered().substr(out.buffered().starts_with(' ')));
}

inline std::string dataOf(QabObj stream) { return std::string(asText(QabStreamReadAll(stream))); }

inline void replaceData(QabObj stream, std::string_view data, QabObj filter = nullObj) {
    MemoryStream source(asBytes(data));
    QabStreamReplaceData(stream, &source, 0, filter, nullObj, !isNull(filter), -1);
}

inline std::string replaced(std::string text, std::string_view old, std::string_view replacement) {
    return text.replace(text.rfind(old), old.size(), replacement);
}

inline std::string withoutStartxref(const std::string& file) { return replaced(file, "startxref", "startXXXX"); }

/// A catalog and an empty page tree, and `more` from object 3 on.
inline Objects withCatalog(const Objects& more = {}) {
    Objects objects = {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 0>>"};
    objects.insert(objects.end(), more.begin(), more.end());
    return objects;
}

/// Appends objects and cross-reference sections of either form to a file.
class FileBuilder {
public:
    explicit FileBuilder(std::string start = "%PDF-1.5\n") : text(std::move(start)) {
        if (const size_t keyword = text.rfind("startxref"); keyword != text.npos)
            newest = std::stoul(text.substr(keyword + 9));
    }

    struct Row {
        uint32_t number;
        /// 0 free, 1 at offset `second`, 2 in object stream `second`.
        int type = 0;
        size_t second = 0;
    };

    Row add(uint32_t number, const std::string& value) {
        const Row row{number, 1, text.size()};
        text += std::to_string(number) + " 0 obj\n" + value + "\nendobj\n";
        return row;
    }

    void table(const std::vector<Row>& rows, const std::string& entries = "") {
        const size_t start = text.size();
        text += "xref\n";
        for (const Row& row : rows)
            text += formatted("%u 1\n%010zu 00000 %c \n", row.number, row.second, row.type ? 'n' : 'f');
        text += "trailer\n<<" + commonEntries() + entries + ">>\n";
        finish(start);
    }

    /// Returns the offset of the stream without making it the newest section.
    size_t addXrefStream(uint32_t number, const std::vector<Row>& rows, const std::string& entries = "") {
        std::string index, data;
        for (const Row& row : rows) {
            index += formatted("%u 1 ", row.number);
            data += {char(row.type), char(row.second >> 8), char(row.second), 0};
        }
        return add(number, stream("/Type/XRef/W[1 2 1]/Index[" + index + "]" + commonEntries() + entries, data)).second;
    }

    void xrefStream(uint32_t number, const std::vector<Row>& rows, const std::string& entries = "") {
        finish(addXrefStream(number, rows, entries));
    }

    std::string text;
    size_t newest = 0;

private:
    std::string commonEntries() const { return "/Size 20/Root 1 0 R" + (newest ? formatted("/Prev %zu", newest) : ""); }

    void finish(size_t section) {
        newest = section;
        text += formatted("startxref\n%zu\n%%%%EOF\n", section);
    }
};

}  // namespace nimbrel::test
