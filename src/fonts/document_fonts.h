#pragma once

#include <nimbrel/types.h>

#include <memory>
#include <mutex>
#include <vector>

namespace nimbrel {

struct QDRenderFont;

/// What the fonts of one document share. Their records hold it.
class DocumentFonts {
public:
    static std::shared_ptr<DocumentFonts> obtain(QabDoc document);
    /// Null when the document has no font record.
    static std::shared_ptr<DocumentFonts> find(QabDoc document);

    ~DocumentFonts();

    void add(const std::shared_ptr<QDRenderFont>& renderFont);
    /// Those that are still in use.
    std::vector<std::shared_ptr<QDRenderFont>> renderFonts();

private:
    std::mutex lock_;
    std::vector<std::weak_ptr<QDRenderFont>> renderFonts_;
    /// How many of them to let come together before those that have gone are left out.
    size_t sizeToTidy_ = 0;
};

}  // namespace nimbrel
