// One pass over a complete list, which finds what each q..Q group and each rectangular clip has drawn under it.
#include "content/display_list/display_list.h"

namespace nimbrel {
namespace {

/// Where an element may paint.
YRipRect reachOf(const DisplayElement& element) {
    constexpr float roundingSlack = 1;  // The boxes of images and forms are rounded, and hairlines have no width.
    switch (element.kind) {
        case QD_DL_PATH:
            if (!element.as<PathElement>().paint.paints()) return emptyBox;
            break;
        case QD_DL_SHOW_TEXT:
            if (element.as<TextElement>().alwaysPlayed) return unboundedBox;
            break;
        case QD_DL_XOBJECT:
        case QD_DL_INLINE_IMAGE: break;
        case QD_DL_SHADING: return unboundedBox;
        default: return emptyBox;
    }
    return widenRect(element.as<BoxedElement>().box, roundingSlack, roundingSlack);
}

bool liesStrictlyInside(const YRipRect& inner, const YRipRect& outer) {
    return inner.left > outer.left && inner.right < outer.right && inner.bottom > outer.bottom && inner.top < outer.top;
}

class Analysis {
public:
    void visit(DisplayElement& element) {
        switch (element.kind) {
            case QD_DL_SAVE: scopes_.push_back({.opener = &element, .nesting = nesting_}); return;
            case QD_DL_RESTORE: closeGroup(element); return;
            case QD_DL_BEGIN_MARKED:
            case QD_DL_BEGIN_TEXT: ++nesting_; return;
            case QD_DL_END_MARKED:
            case QD_DL_END_TEXT:
                --nesting_;
                if (!scopes_.empty()) scopes_.back().lowestNesting = std::min(scopes_.back().lowestNesting, nesting_);
                return;
            default: break;
        }
        if (scopes_.empty()) return;
        scopes_.back().drawn = united(scopes_.back().drawn, reachOf(element));
        if (element.kind == QD_DL_PATH && element.as<PathElement>().clipIsBox)
            scopes_.push_back({.opener = &element, .nesting = nesting_});
    }

private:
    /// What follows a q or a rectangular clip, up to the Q that ends it.
    struct Scope {
        DisplayElement* opener;
        int nesting;
        int lowestNesting = nesting;
        YRipRect drawn = emptyBox;
    };

    Scope closeScope() {
        const Scope scope = scopes_.back();
        scopes_.pop_back();
        if (!scopes_.empty()) {
            Scope& outer = scopes_.back();
            outer.drawn = united(outer.drawn, scope.drawn);
            outer.lowestNesting = std::min(outer.lowestNesting, scope.lowestNesting);
        }
        return scope;
    }

    void closeGroup(const DisplayElement& restore) {
        while (!scopes_.empty()) {
            const Scope scope = closeScope();
            if (scope.opener->kind == QD_DL_PATH) {
                auto& clip = static_cast<PathElement&>(*scope.opener);
                clip.redundantClip = liesStrictlyInside(scope.drawn, clip.box);
                continue;
            }
            auto& save = static_cast<SaveElement&>(*scope.opener);
            save.box = scope.drawn;
            const bool balanced = scope.nesting == nesting_ && scope.lowestNesting == nesting_;
            if (balanced) save.restore = &restore;
            return;
        }
    }

    std::vector<Scope> scopes_;
    /// Open marked-content sequences and text objects. A group that they reach into or out of cannot be skipped.
    int nesting_ = 0;
};

}  // namespace

void QDDisplayList::analyse() {
    Analysis analysis;
    for (DisplayElement* element = head_.next; element; element = element->next) analysis.visit(*element);
}

}  // namespace nimbrel
