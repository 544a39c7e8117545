#pragma once

#include <nimbrel/types.h>

#include <memory>
#include <mutex>
#include <vector>

namespace nimbrel {

struct QDRenderFont;

/// What the fonts of one document share. Their records hold it, and when the last of them goes it takes the
/// document's custom encodings and embedded CMaps along.
class DocumentFonts {
public:
    static std::shared_ptr<DocumentFonts> obtain(QabDoc document);
    /// Null when the document has no font record.
    static std::shared_ptr<DocumentFonts> find(QabDoc document);

    explicit DocumentFonts(QabDoc document) : document_(document) {}
    ~DocumentFonts();

    void add(const std::shared_ptr<QDRenderFont>& renderFont);
    /// Those that are still in use.
    std::vector<std::shared_ptr<QDRenderFont>> renderFonts();

private:
    QabDoc document_;
    std::mutex lock_;
    std::vector<std::weak_ptr<QDRenderFont>> renderFonts_;
};

}  // namespace nimbrel
