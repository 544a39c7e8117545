// A document with a little of everything, and ways to save it and to ask other programs about the result.
#pragma once

#include <nimbrel/save.h>

#include "common/document_fixture.h"
#include "support/ascii.h"

namespace nimbrel::test {

// Gives the save tests a table of flags and options to loop over, a call that saves with them, and
// a document whose objects refer to each other in many ways. The checks at the end run qpdf and
// the pdfinfo family of tools on a path. They see only what is on disk, so they belong after the
// save, and they need those programs to be installed.
struct SaveKind {
    const char* name;
    uint16_t flags;
    uint32_t options;
};

inline constexpr SaveKind everyKindOfSave[] = {
    {"full", QDSaveFull, 0},
    {"table", QDSaveFull, QDSaveOptionCompressStreams},
    {"object streams", QDSaveFull, QDSaveOptionObjectStreams},
    {"hybrid", QDSaveFull, QDSaveOptionHybrid},
    {"full, keeping objects", QDSaveFull | QDSaveKeepUnreachable, 0},
    {"linearized tables", QDSaveFull | QDSaveLinearized, QDSaveOptionClassicTables},
    {"linearized hybrid", QDSaveFull | QDSaveLinearized, QDSaveOptionClassicTables | QDSaveOptionHybrid},
    {"linearized streams", QDSaveFull | QDSaveLinearized, QDSaveOptionObjectStreams},
    {"incremental", QDSaveIncrementalToPath, 0},
};

/// An empty path is the document's own file. Returns the flags that the save went by.
inline uint16_t save(QDDoc doc, const std::string& path, uint16_t flags, uint32_t options = 0,
                     QDDocSaveParams params = {}) {
    // Owns the path until the save has returned, since params holds only the bare pointer.
    const PathPtr pathName(path.empty() ? nullptr : QUPathFromPlatformPath(path.c_str()));
    params.size = sizeof params;
    // Flags, options, path and size replace whatever the caller has put in params; other fields,
    // such as a monitor or preSaveProc, pass through.
    params.flags = flags;
    params.options = options;
    params.path = pathName.get();
    QDDocSaveWithParams(doc, &params);
    return params.flags;
}

inline void setTitle(QDDoc doc, std::string_view title) { QDDocSetInfo(doc, "Title", title.data(), title.size()); }

// Two grey pixels of one byte each, so samples must be two characters long.
inline std::string image(std::string_view samples) {
    return stream("/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", samples);
}

/// Three pages with an outline, labels, a thread, an attachment, a form field, a thumbnail and logical structure.
inline Objects richDocument() {
    // The text in more lands inside the page dictionary, whose closing >> is added last.
    const auto page = [](int contents, std::string_view more) {
        return formatted(
                   "<</Type/Page/Parent 2 0 R/Contents %d 0 R/Resources<</Font<</F 9 0 R>>/XObject<</I 10 0 R>>>>",
                   contents) +
               std::string(more) + ">>";
    };
    const auto contents = [](std::string_view word) {
        return stream("", "/P<</MCID 0>>BDC BT/F 12 Tf 10 50 Td(" + std::string(word) + ")Tj ET EMC" +
                              std::string(130, ' ') + "q 20 0 0 20 0 0 cm/I Do Q");
    };
    // An object's number is its place in this list, counted from 1. An entry put in the middle
    // would shift all later ones and break their references, so new objects go at the end.
    return {
        "<</Type/Catalog/Pages 2 0 R/Outlines 11 0 R/PageLabels<</Nums[0 13 0 R]>>/Threads[14 0 R]"
        "/Names<</EmbeddedFiles<</Kids[17 0 R]>>>>/AcroForm<</Fields[19 0 R]>>/StructTreeRoot 21 0 R"
        "/MarkInfo<</Marked true>>/OpenAction<</S/Named/N/LastPage>>>>",
        "<</Type/Pages/Kids[3 0 R 4 0 R 5 0 R]/Count 3/MediaBox[0 0 100 100]>>",
        page(6, "/StructParents 0"),
        page(7, "/Annots[19 0 R]"),
        page(8, "/Thumb 20 0 R/Scale 352777.77"),
        contents("one"),
        contents("two"),
        contents("three"),
        "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",  // 9
        image("a~"),
        "<</First 12 0 R/Last 12 0 R/Count 1>>",
        "<</Title(Bookmark)/Parent 11 0 R/Dest[5 0 R/Fit]>>",
        "<</S/r/P(label)>>",  // 13
        "<</F 15 0 R/I 16 0 R>>",
        "<</T 14 0 R/N 15 0 R/V 15 0 R/P 4 0 R/R[0 0 9 9]>>",
        "<</Title(Article)>>",
        "<</Limits[(a)(a)]/Names[(a)<</Type/Filespec/F(a.txt)/EF<</F 18 0 R>>>>]>>",  // 17
        stream("/Type/EmbeddedFile", "attached"),
        "<</Subtype/Widget/FT/Tx/T(field)/Rect[0 0 1 1]/P 4 0 R>>",
        image("zz"),
        "<</Type/StructTreeRoot/K 22 0 R/ParentTree<</Nums[0[22 0 R]]>>>>",  // 21
        "<</Type/StructElem/S/P/P 21 0 R/Pg 3 0 R/K 0>>",
        "(unreachable)",
    };
}

inline testing::AssertionResult passesCheck(const std::string& path) {
    const CommandResult result = run("qpdf --check " + path + " 2>&1");
    // The order of a linearized file's objects draws remarks, but nothing else may.
    const bool drawsOnlyRemarks =
        contains(result.output, "File is linearized") && !contains(result.output, "length mismatch") &&
        !contains(result.output, "offset mismatch") && run("qpdf " + path + " /dev/null").status == 0;
    if (result.status == 0 || drawsOnlyRemarks) return testing::AssertionSuccess();
    return testing::AssertionFailure() << result.output;
}

/// The pictures, the text, the structure and the attachment, as other programs see them.
inline std::string asOthersSee(const std::string& path) {
    // Error messages are part of the result, so a new complaint counts as a difference too. The
    // attachment's key, a, is the one in richDocument.
    return run("F=" + path + "; (pdftoppm -r 20 $F | cksum; pdftotext $F -; pdfinfo -struct-text $F; " +
               "qpdf --show-attachment=a $F) 2>&1")
        .output;
}

// Yields an empty string if there is no title; the line end is cut so that titles compare exactly.
inline std::string titleOf(const std::string& path) {
    return run("pdfinfo " + path + " | sed -n 's/^Title: *//p' | tr -d '\\n'").output;
}

}  // namespace nimbrel::test
