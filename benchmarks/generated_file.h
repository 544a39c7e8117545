// The input of a benchmark, as a file that is deleted when it closes.
#pragma once

#include "common/pdf_builder.h"
#include "document/document.h"
#include "objects/document_record.h"

namespace nimbrel {

inline TemporaryFile generatedFile(const test::Objects& objects) {
    TemporaryFile file(QUFileSysOpenTempFile(nullptr, nullptr, fileMode::UpdateNew));
    writeFile(file.get(), asBytes(test::buildPdf(objects)));
    return file;
}

inline DocPtr openDocument(const TemporaryFile& file) {
    return DocPtr(QDDocOpenFromQUFile(file.get(), nullptr, false));
}

}  // namespace nimbrel
