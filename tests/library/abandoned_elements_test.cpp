// A stop frees the elements that hosts have never given back, whatever holds what. AddressSanitizer is the judge.
#include <nimbrel/content_colour.h>
#include <nimbrel/content_elements.h>
#include <nimbrel/content_paths.h>
#include <nimbrel/content_text.h>
#include <nimbrel/library.h>

#include "common/pdf_fixture.h"

namespace nimbrel::test {
namespace {

QDEPath paintedPath() {
    const QDEPath path = QDEPathCreate();
    const QDEGraphicState state = {.fillColor = {.space = QDEColorSpaceCreateFromName(atom::DeviceGray)}};
    QDEElementSetGState(path, &state, sizeof state);
    QDEElementSetClip(path, QDEClipCreate());
    return path;
}

/// From a document that closes at once.
QDEContent contentWithText() {
    const TestPdf pdf({"<</Type/Catalog>>", stream("", "BT /F 12 Tf [(a) 3 (b)] TJ ET"),
                       "<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>>>"});
    const QabObj contents = pdf.obj(2), resources = pdf.obj(3);
    return QDEContentCreateFromQabObj(&contents, &resources);
}

TEST(AbandonedElements, GoWhenTheLibraryStops) {
    for (int round = 0; round < 3; ++round) {
        const QDEContent content = contentWithText();
        QDETextGetItem(QDEContentGetElem(content, 0), 1);
        QDEContentAddElem(content, 0, paintedPath());
        QDEContainerSetContent(QDEContainerCreate(atom::OC, nullptr, false), content);
        CoreLibFin();
        ASSERT_EQ(CoreLibInit(resourceFolder().c_str()), 0);
    }
}

}  // namespace
}  // namespace nimbrel::test
