// The resources of a content that is being parsed.
#pragma once

#include <map>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "edit/fonts/font.h"
#include "edit/graphics_state.h"
#include "edit/resources/colour_space.h"
#include "edit/resources/ext_gstate.h"
#include "objects/access.h"

namespace nimbrel {

struct ParsedFont {
    Ref<QDEFontRec> font;
    FontCodes codes;
    /// All of its codes have two bytes.
    bool twoByte = false;
};

/// Looks each resource up once, and keeps what it returns for as long as it lives. Graphics states can so do without
/// references of their own while they change.
class ParsedResources {
public:
    ParsedResources(QabDoc doc, QabObj dictionary) : doc_(doc), dictionary_(dictionary) {}

    QabObj dictionary() const { return dictionary_; }

    /// Null when there is no such resource. Whatever asks for it does without, as a draw does.
    QabObj QDEParserFindResource(QUAtom category, QUAtom name);
    /// The categories and names that were looked for.
    std::set<std::pair<QUAtom, QUAtom>> used;
    /// The names that were looked for in vain.
    std::unordered_set<QUAtom> missing;

    /// The space that cs or CS selects, or null.
    QDEColorSpaceRec* colorSpace(QUAtom name);
    QDEColorSpaceRec* deviceSpace(QUAtom family);
    /// Null when there is none.
    QDEPatternRec* pattern(QUAtom name);
    const ParsedFont* font(QUAtom name);
    const ParsedFont* font(QabObj dictionary);

    /// What is in force after gs has set a dictionary under the matrix `ctm`.
    QDEExtGStateRec* extGState(QDEExtGStateRec* current, QabObj dictionary, const QURealMatrix& ctm);

    /// A parameter dictionary for a dash pattern that the record of a state has no room for.
    QabObj longDash(const std::vector<double>& lengths, double phase);

    /// A colour; the components are those of the space.
    QDEColorSpec color(QDEColorSpaceRec* space, std::span<const QUFixed> components, QDEPatternRec* pattern = nullptr);

private:
    QabDoc doc_;
    QabObj dictionary_;
    std::unordered_map<QUAtom, Ref<QDEColorSpaceRec>> deviceSpaces_, spaces_;
    std::unordered_map<QUAtom, Ref<QDEPatternRec>> patterns_;
    std::unordered_map<QUAtom, const ParsedFont*> fontsByName_;
    std::unordered_map<ObjKey, ParsedFont> fonts_;
    std::vector<Ref<QDEDeviceNColorsRec>> manyComponents_;
    std::map<std::pair<std::vector<double>, double>, QabObj> longDashes_;
    ExtGStateMerger states_;
};

}  // namespace nimbrel
