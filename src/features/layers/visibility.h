// What a walk over page content needs of optional content, beside <nimbrel/optional_content.h>.
#pragma once

#include <nimbrel/optional_content.h>

#include "support/ownership.h"

namespace nimbrel {

using OCContextPtr = Owned<QDOCContext, QDOCContextFree>;

/// Enters marked content with these properties, which may be any object; QDOCContextPopOCMD leaves it.
void QDOCContextPushOCDict(QDOCContext context, QabObj properties);

/// As QDOCContextXObjectIsVisible, but it judges each layer once however often the walk meets it.
bool isXObjectShown(QDOCContext context, QabObj xobject);

/// For a scope, content is judged apart from the marks around it. All marks entered inside must be left there.
class OwnVisibility {
public:
    explicit OwnVisibility(QDOCContext context);
    ~OwnVisibility();
    OwnVisibility(const OwnVisibility&) = delete;
    OwnVisibility& operator=(const OwnVisibility&) = delete;

private:
    QDOCContext context_;
    size_t hiddenMarks_ = 0;
};

}  // namespace nimbrel
