#include "assembly/form_fonts.h"

#include "document/entries.h"
#include "document/resources/resource_copies.h"
#include "objects/read/content_lexer.h"
#include "support/call_bounds.h"

namespace nimbrel {

FormFonts::FormFonts(Insertion& insertion, QabObj form, QabObj sourceForm) {
    if (!isDict(get(form, atom::DR)))
        QabDictPut(form, atom::DR, QDObjDeepCopy(insertion.copies, get(sourceForm, atom::DR)));
    const std::vector<DictPair> sourceFonts = pairsOf(get(get(sourceForm, atom::DR), atom::Font));
    if (sourceFonts.empty()) return;
    const QabObj fonts = obtainDict(get(form, atom::DR), atom::Font);
    ContentComparison comparison(&insertion.destination->attachments.obtain<KnownCopies>().equalStreams);
    const auto isSame = [&](QabObj font, QabObj known) {
        return ObjKey(insertion.copies.find(font)) == ObjKey(known) || comparison.areEqual(font, known);
    };
    for (const auto& [name, font] : sourceFonts) {
        if (isNull(font)) continue;
        std::string suffix;
        const auto newName = [&] { return atomOf(std::string(atomName(name)) + suffix); };
        for (int number = 1; has(fonts, newName()) && !isSame(font, get(fonts, newName())); ++number) {
            checkTime();
            suffix = "_" + std::to_string(number);
        }
        if (!has(fonts, newName())) QabDictPut(fonts, newName(), QDObjDeepCopy(insertion.copies, font));
        if (!suffix.empty()) suffixes_.emplace(name, suffix);
    }
}

void FormFonts::rename(QabObj holder) const {
    const auto appearance = getString(holder, atom::DA);
    if (!appearance || suffixes_.empty()) return;
    std::string renamed(*appearance), suffix;
    // What no lexer can read is left as it is.
    attempt([&] {
        ContentLexer lexer(asBytes(*appearance));
        size_t nameEnd = 0;
        for (ContentToken token = lexer.next(); token.kind != ContentToken::Kind::End; token = lexer.next()) {
            if (token.kind == ContentToken::Kind::Name) {
                const auto known = suffixes_.find(atomOf(token.text.substr(1)));
                suffix = known == suffixes_.end() ? "" : known->second;
                nameEnd = renamed.size() - lexer.unread().size();
            } else if (token.isKeyword("Tf")) {
                renamed.insert(nameEnd, std::exchange(suffix, ""));
            }
        }
    });
    QabDictPut(holder, atom::DA, makeString(QabObjGetDoc(holder), renamed));
}

}  // namespace nimbrel
