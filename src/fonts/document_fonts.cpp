/*
 * Gives the fonts of a document one shared DocumentFonts for as long as somebody holds it. The
 * table of documents and the lists of render fonts have only weak pointers, so an entry can
 * outlive its object until it is swept out: in the table by the destructor, in a list by add and
 * renderFonts.
 */
#include "fonts/document_fonts.h"

#include <unordered_map>

#include "support/ownership.h"

namespace nimbrel {
namespace {

struct Documents {
    // Recursive, because obtain calls find while holding it.
    std::recursive_mutex lock;
    std::unordered_map<QabDoc, std::weak_ptr<DocumentFonts>> fonts;
};

Documents& documents() { return immortal<Documents>(); }

}  // namespace

std::shared_ptr<DocumentFonts> DocumentFonts::obtain(QabDoc document) {
    const std::lock_guard lock(documents().lock);
    auto fonts = find(document);
    if (!fonts) documents().fonts[document] = fonts = std::make_shared<DocumentFonts>();
    return fonts;
}

std::shared_ptr<DocumentFonts> DocumentFonts::find(QabDoc document) {
    const std::lock_guard lock(documents().lock);
    const auto found = documents().fonts.find(document);
    return found == documents().fonts.end() ? nullptr : found->second.lock();
}

DocumentFonts::~DocumentFonts() {
    const std::lock_guard lock(documents().lock);
    // The count of this object is already zero, so its own entry has expired. One that obtain has
    // since made for the same document has not, and stays.
    std::erase_if(documents().fonts, [](const auto& entry) { return entry.second.expired(); });
}

void DocumentFonts::add(const std::shared_ptr<QDRenderFont>& renderFont) {
    const std::lock_guard lock(lock_);
    if (renderFonts_.size() >= sizeToTidy_) {
        std::erase_if(renderFonts_, [](const auto& listed) { return listed.expired(); });
        // With 10 left, the next sweep waits until 36 are listed, so its cost is spread over many
        // additions.
        sizeToTidy_ = 2 * renderFonts_.size() + 16;
    }
    renderFonts_.push_back(renderFont);
}

std::vector<std::shared_ptr<QDRenderFont>> DocumentFonts::renderFonts() {
    const std::lock_guard lock(lock_);
    std::erase_if(renderFonts_, [](const auto& renderFont) { return renderFont.expired(); });
    std::vector<std::shared_ptr<QDRenderFont>> inUse;
    // Another thread can let go of a font after the sweep, so each pointer is checked once more.
    for (const auto& listed : renderFonts_)
        if (auto renderFont = listed.lock()) inUse.push_back(std::move(renderFont));
    return inUse;
}

}  // namespace nimbrel
