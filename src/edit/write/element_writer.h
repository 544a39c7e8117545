// Writes the elements of a content, each by its kind.
#pragma once

#include "edit/content.h"
#include "edit/form.h"
#include "edit/guests.h"
#include "edit/images/image.h"
#include "edit/paths/path.h"
#include "edit/shading.h"
#include "edit/write/content_writer.h"
#include "edit/write/text_writer.h"

namespace nimbrel {

class ElementWriter {
public:
    /// `flags` are those of QDEContentWrite.
    ElementWriter(uint32_t flags, QabDoc target, const std::vector<StandIn>& standIns);

    void QDEContentWriteElems(const QDEContentRec& content);
    /// Ends what is still open.
    void finish() { state_.finish(); }

    const std::string& text() const { return out_.text(); }
    ResourceNamer& resources() { return resources_; }
    /// As GuestResources do.
    QabObj adopt(QabObj resource) { return guests_.adopt(resource); }
    const std::vector<StandIn>& standIns() const { return guests_.standIns(); }

private:
    void QDEWriteElem(QDEElementRec& element);
    void writeText(QDETextRec& text);
    void QDEWritePath(const QDEPathRec& path);
    void QDEWriteImage(QDEImageRec& image);
    void writeInlineImage(QDEImageRec& image);
    void QDEWriteForm(const QDEFormRec& form);
    void QDEWriteShading(const QDEShadingRec& shading);
    void QDEWritePlace(const QDEPlaceRec& place);
    void QDEWriteContainer(const QDEContainerRec& container);
    /// Writes what a container or a group holds, within its clip.
    void writeHeld(const QDEElementRec& holder, const QDEContentRec* content);
    /// The operator depends on whether there is a property list.
    void writeMark(const MarkedElement& mark, const char* bareName, const char* nameWithList);
    void writeBegun();

    void enterClip(const QDEElementRec& element);
    void QDEWriteClipElem(QDEElementRec& element);

    const uint32_t flags_;
    const QabDoc target_;
    OperatorWriter out_{{.decimals = OperatorWriter::asFloat, .separator = '\n'}};
    GuestResources guests_;
    ResourceNamer resources_;
    StateWriter state_;
    TextWriter texts_;
    /// That of the containers and groups around; null for none.
    Ref<QDEClipRec> holdersClip_;
    /// The containers that have begun, but have nothing in them so far.
    std::vector<const QDEContainerRec*> begun_;
};

}  // namespace nimbrel
