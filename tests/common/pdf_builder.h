// The text of PDF files, made from the values of their objects. Benchmarks use it too.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "support/format.h"

namespace nimbrel::test {

/// The values of the objects 1, 2, 3 and so on. An empty text leaves its number free.
using Objects = std::vector<std::string>;

/// The value of a stream object: `entries` and the right Length, then `data`.
inline std::string stream(std::string_view entries, std::string_view data) {
    return "<<" + std::string(entries) + "/Length " + std::to_string(data.size()) + ">>\nstream\n" + std::string(data) +
           "\nendstream";
}

/// A whole file with a cross-reference table. `trailer` holds the trailer's entries other than Size.
inline std::string buildPdf(const Objects& objects, std::string_view trailer = "/Root 1 0 R",
                            std::string_view version = "1.7") {
    std::string file = "%PDF-" + std::string(version) + "\n";
    std::string rows = "0000000000 65535 f \n";
    for (size_t i = 0; i < objects.size(); ++i) {
        rows += objects[i].empty() ? "0000000000 00001 f \n" : formatted("%010zu 00000 n \n", file.size());
        if (!objects[i].empty()) file += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
    }
    const size_t size = objects.size() + 1;
    return file + formatted("xref\n0 %zu\n", size) + rows + formatted("trailer\n<</Size %zu", size) +
           std::string(trailer) + formatted(">>\nstartxref\n%zu\n%%%%EOF\n", file.size());
}

/// The file with a cross-reference row that leads elsewhere, so that only a repair finds the object.
inline std::string withWrongRow(std::string file, size_t number) {
    return file.replace(file.find("0000000000 65535 f") + 20 * number, 10, "0000000020");
}

/// The objects of a one-page document: 1 catalog, 2 page tree, 3 page, 4 contents, and `extra` from 5 on.
inline Objects onePage(std::string_view contents, std::string_view resources = "", const Objects& extra = {},
                       std::string_view pageEntries = "/MediaBox[0 0 100 100]", std::string_view catalogEntries = "") {
    Objects objects = {"<</Type/Catalog/Pages 2 0 R" + std::string(catalogEntries) + ">>",
                       "<</Type/Pages/Kids[3 0 R]/Count 1>>",
                       "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(resources) + ">>" +
                           std::string(pageEntries) + ">>",
                       stream("", contents)};
    objects.insert(objects.end(), extra.begin(), extra.end());
    return objects;
}

}  // namespace nimbrel::test
