// Running one stream inside another.
#pragma once

#include "content/draw/painter.h"

namespace nimbrel {

/// What a form's Group, Matrix and BBox say. A form without a BBox has an empty one.
GroupDesc QDFormGetGroupAttrs(QabObj form, QCColorContext* colorContext);

/// A group that is open on a renderer.
class OpenGroup {
public:
    OpenGroup(YRipRenderer& parent, const GroupDesc& desc) : parent_(parent), group_(YRipBeginGroup(parent, desc)) {}
    OpenGroup(OpenGroup&& other) : parent_(other.parent_), group_(std::exchange(other.group_, nullptr)) {}
    ~OpenGroup() {
        if (group_) attempt([&] { end(); });
    }

    /// False when nothing of the group can be seen.
    explicit operator bool() const { return group_; }
    YRipRenderer& renderer() const { return *group_; }

    void end() { YRipEndGroup(parent_, std::exchange(group_, nullptr)); }

private:
    YRipRenderer& parent_;
    YRipRenderer* group_;
};

struct FormRequest {
    QabObj form{};
    std::shared_ptr<const Bytes> content;
    /// The content is not that of the form.
    bool isSubstitute = false;
    QabObj resources{};
    GroupDesc group;
    /// Null for the defaults.
    const QDContentGState* baseState = nullptr;
    uint32_t playFlags = 0;
};

/// A form or an appearance that is being drawn in its group, at once or in slices of time. Destroying it early leaves
/// the invoker's renderer as it was at the start.
class QDFormRun {
public:
    /// Null when the form cannot be seen, or would run inside itself.
    static std::unique_ptr<QDFormRun> begin(const Painter& invoker, const FormRequest& request);
    QDFormRun(const Painter& invoker, const FormRequest& request, OpenGroup group);

    /// Draws on, and ends the group unless it answers Unfinished.
    PlayResult resume(uint32_t timeBudget);

    /// The bounds of what the form has drawn, in the user space that it was invoked in.
    const YRipRect& drawnBox() const { return drawnBox_; }

private:
    std::shared_ptr<const Bytes> content_;
    FloatMatrix matrix_;
    YRipRect drawnBox_ = emptyBox;
    OpenGroup group_;
    Painter painter_;
    std::optional<QDContentContext> context_;
};

/// Draws all of a form in its group.
PlayResult drawWholeForm(const Painter& invoker, const FormRequest& request);

/// Runs the content of a pattern or a soft mask on a renderer that has been set up for it.
PlayResult QDContentRunForm(const Painter& invoker, QabObj stream, YRipRenderer& target, QabObj fallbackResources,
                            const QDContentGState* baseState = nullptr);

/// The same, for a renderer to call while the invoker's stream runs.
FormRunner formRunner(const Painter& invoker, QabObj stream, QabObj fallbackResources);

}  // namespace nimbrel
