// Forms that a content draws.
#pragma once

#include <map>

#include "ciphers/md5.h"
#include "edit/content.h"
#include "edit/resources/xobject.h"
#include "edit/text/text.h"
#include "objects/sources.h"

struct QDEFormRec final : nimbrel::PaintedElement {
    static constexpr QDEType kind = QDETypeForm;
    QDEFormRec() : PaintedElement(kind) {}

    nimbrel::Ref<QDEXObjectRec> xobject;
    /// What the content that was read calls that; 0 for a form that a host has made.
    QUAtom name = 0;
    nimbrel::InheritedText text;
    /// What the content that was read calls by the names of pictures and forms.
    std::map<QUAtom, nimbrel::Ref<QDEXObjectRec>> named;
    /// Those of the XObject when the content was read.
    uint32_t hostsContents = 0;

    /// The content of the form, which is parsed on first use and after another element or a host has changed it.
    const nimbrel::Ref<QDEContentRec>& obtainContent();
    void forgetContent() { content_ = nullptr; }
    /// Has that content show what the resources have under these names now.
    void followResources();
    /// The content if it has been read.
    QDEContentRec* knownContent() const { return content_.get(); }

    /// From the form's own space to that of the content that draws it.
    QUFixedMatrix placement() const;

    /// The form's BBox on the page.
    QUFixedRect boundingBox() override;
    QUFixedRect contentBox(nimbrel::FormBoxes& known) override;
    QUFixedQuad quad() override;
    nimbrel::Ref<QDEElementRec> copy(uint32_t flags) const override;

private:
    QUFixedQuad placed(const QUFixedRect& box, QUFixedRect& bounds) const;

    /// Whether the data of the stream are other than those that the content was read from.
    bool hasNewData();

    /// A host may hold it, with changes that are not written back. So it stays as long as the stream has the same data.
    nimbrel::Ref<QDEContentRec> content_;
    nimbrel::MD5Value digest_{};
    /// Of the stream, when its data were last compared.
    uint32_t lastChange_ = 0;
    /// Where `named` was last looked up.
    nimbrel::Sources namedSources_;
};

namespace nimbrel {

/// A new element for a form XObject. A form without resources gets `resources`, unless these are null.
Ref<QDEFormRec> formOf(QabObj stream, QabObj resources);

/// Writes a content into the stream of a form, wherever that is drawn. With `newBox` the BBox takes in what the content
/// paints beside it.
void QDEFormUpdateFromContent(QDEFormRec& form, QDEContentRec& content, bool newBox);

}  // namespace nimbrel
