// Counting the features that may change how a signed document looks or behaves (ISO 32000-1, 12.8.5).
#include <algorithm>
#include <map>

#include "document/document.h"
#include "document/pages/page.h"
#include "support/atoms.h"

namespace nimbrel {
namespace {

/// In the order of the result.
constexpr std::string_view counterKeys[] = {
    "JavaScriptActions",     "LaunchActions",    "URIActions",       "MovieActions",    "SoundActions",
    "HideAnnotationActions", "GoToRemote",       "AlternateImages",  "ExternalStreams", "TrueTypeFonts",
    "ExternalRefXobjects",   "ExternalOPIdicts", "NonEmbeddedFonts", "DevDepGS_OP",     "DevDepGS_HT",
    "DevDepGS_TR",           "DevDepGS_UCR",     "DevDepGS_BG",      "DevDepGS_FL",     "Annotations"};

struct Counted {
    std::string_view name, counter;
};

constexpr Counted actionTypes[] = {{"JavaScript", "JavaScriptActions"},
                                   {"Launch", "LaunchActions"},
                                   {"URI", "URIActions"},
                                   {"Movie", "MovieActions"},
                                   {"Sound", "SoundActions"},
                                   {"Hide", "HideAnnotationActions"},
                                   {"GoToR", "GoToRemote"}};

constexpr Counted deviceDependentKeys[] = {{"OP", "DevDepGS_OP"},   {"HT", "DevDepGS_HT"}, {"TR", "DevDepGS_TR"},
                                           {"UCR", "DevDepGS_UCR"}, {"BG", "DevDepGS_BG"}, {"FL", "DevDepGS_FL"}};

constexpr std::string_view markupSubtypes[] = {
    "Highlight", "Ink",       "Line",     "Sound",     "FreeText", "Square", "Circle", "Polygon",
    "PolyLine",  "Underline", "Squiggly", "StrikeOut", "Stamp",    "Caret",  "Popup",  "FileAttachment"};

std::string_view nameText(QabObj dict, QUAtom key) { return atomName(getName(dict, key).value_or(atom::Empty)); }

class FeatureCounter {
public:
    void countDocument(QDDoc doc) {
        for (int32_t number = 0; number < QDDocGetNumPages(doc); ++number) countPage(acquirePage(doc, number).get());
        countOutline(get(catalogOf(doc), atom::Outlines));
        countResources(get(get(catalogOf(doc), atom::AcroForm), atom::DR));
    }

    QabObj result(QabDoc objects) {
        QabObj dict = nullObj;
        for (const std::string_view key : counterKeys) {
            if (counts_[key] == 0) continue;
            if (isNull(dict)) dict = makeDict(objects);
            QabDictPut(dict, atomOf(key), makeInt(counts_[key]));
        }
        return dict;
    }

private:
    /// True only the first time that an object is met.
    bool isNew(QabObj object) { return isDictOrStream(object) && seen_.insert(object); }

    void countPage(QDPage page) {
        for (const QabObj annot : elementsOf(get(page->object, atom::Annots)))
            if (isNew(annot)) countAnnotation(annot);
        countResources(QDPageGetQabResources(page));
        for (const QabObj contents : listOf(get(page->object, atom::Contents)))
            if (isNew(contents)) countExternalData(contents);
    }

    void countAnnotation(QabObj annot) {
        const std::string_view subtype = nameText(annot, atom::Subtype);
        if (subtype.empty()) return;
        if (subtype == "Link") countAction(get(annot, atom::A));
        counts_["Annotations"] += int32_t(std::ranges::count(markupSubtypes, subtype));
        for (const DictPair& appearance : pairsOf(get(annot, atom::AP)))
            countResources(get(appearance.value, atom::Resources));
    }

    void countAction(QabObj action) {
        const Counted* type = std::ranges::find(actionTypes, nameText(action, atom::S), &Counted::name);
        if (type != std::end(actionTypes) && isNew(action)) ++counts_[type->counter];
    }

    void countOutline(QabObj root) {
        for (std::vector<QabObj> pending = {root}; !pending.empty();) {
            const QabObj item = pending.back();
            pending.pop_back();
            if (!isNew(item)) continue;
            countAction(get(item, atom::A));
            pending.insert(pending.end(), {get(item, atom::Next), get(item, atom::First)});
        }
    }

    void countResources(QabObj outermost) {
        for (std::vector<QabObj> pending = {outermost}; !pending.empty();) {
            const QabObj resources = pending.back();
            pending.pop_back();
            if (!isNew(resources)) continue;
            for (const QabObj state : newEntries(resources, atom::ExtGState)) countGraphicsState(state);
            for (const QabObj font : newEntries(resources, atom::Font)) countFont(font);
            for (const QabObj xobject : newEntries(resources, atom::XObject)) {
                countXObject(xobject);
                if (isName(get(xobject, atom::Subtype), atom::Form)) pending.push_back(get(xobject, atom::Resources));
            }
            for (const QabObj pattern : newEntries(resources, atom::Pattern))
                pending.push_back(get(pattern, atom::Resources));
        }
    }

    std::vector<QabObj> newEntries(QabObj resources, QUAtom category) {
        std::vector<QabObj> entries;
        if (!isNew(get(resources, category))) return entries;
        for (const DictPair& entry : pairsOf(get(resources, category)))
            if (isNew(entry.value)) entries.push_back(entry.value);
        return entries;
    }

    void countGraphicsState(QabObj state) {
        for (const auto& [key, counter] : deviceDependentKeys) counts_[counter] += has(state, atomOf(key));
    }

    void countFont(QabObj font) {
        const QabObj descendant = at(get(font, atom::DescendantFonts), 0);
        const QabObj descriptor = get(isNull(descendant) ? font : descendant, atom::FontDescriptor);
        if (has(descriptor, atom::FontFile) || has(descriptor, atom::FontFile3)) return;
        ++counts_[has(descriptor, atom::FontFile2) ? "TrueTypeFonts" : "NonEmbeddedFonts"];
    }

    void countXObject(QabObj xobject) {
        countExternalData(xobject);
        counts_["ExternalOPIdicts"] += isDict(get(xobject, "OPI"_atom));
        const std::string_view subtype = nameText(xobject, atom::Subtype);
        if (subtype == "Form") counts_["ExternalRefXobjects"] += isDict(get(xobject, "Ref"_atom));
        if (subtype == "Image") counts_["AlternateImages"] += int32_t(lengthOf(get(xobject, "Alternates"_atom)));
    }

    void countExternalData(QabObj stream) { counts_["ExternalStreams"] += has(stream, "FFilter"_atom); }

    VisitedSet seen_;
    std::map<std::string_view, int32_t> counts_;
};

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QabObj QDDocGetLegalContentAttestation(QDDoc doc) {
    return guarded([&] {
        return valueOr(nullObj, [&] {
            FeatureCounter counter;
            attempt([&] { counter.countDocument(doc); });
            return counter.result(QDDocGetQabDoc(doc));
        });
    });
}
