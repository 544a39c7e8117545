/*
 * Writes a content as a new stream with a dictionary of the resources that it uses. An
 * ElementWriter produces the text and gathers the resources on the way; the text is then encoded
 * into the stream with the filters asked for. The resource dictionary is made last, when elements
 * and default colour spaces have added all their names. QDEContentToQabObj is the way in for hosts
 * and checks their arguments first.
 */
#include "edit/write/content_writer.h"

#include "document/number_arrays.h"
#include "edit/images/filters.h"
#include "edit/resources/colour_space.h"
#include "edit/write/element_writer.h"
#include "objects/copy.h"
#include "objects/marks.h"
#include "objects/streams/stream.h"
#include "support/host_record.h"

namespace nimbrel {
namespace {

/// Small dictionaries stand in their page's.
constexpr size_t mostDirectResources = 32;

QabObj formDict(QabDoc doc, const QDEContentAttrs* attributes) {
    const QabObj dict = makeDict(doc, {{atom::Subtype, makeName(atom::Form)}});
    // Without attributes the form has neither a box nor a matrix.
    if (!attributes) return dict;
    QabDictPut(dict, atom::BBox, QDFixedRectToArray(doc, &attributes->formBBox));
    // The box is written whenever there are attributes, the matrix only if the flag says that it
    // is set.
    if (attributes->flags & QDEContentHasFormMatrix) {
        const auto [a, b, c, d, h, v] = attributes->formMatrix;
        const QabObj matrix = makeArray(doc);
        for (const QUFixed entry : {a, b, c, d, h, v}) append(matrix, makeFixed(entry));
        QabDictPut(dict, atom::Matrix, matrix);
    }
    return dict;
}

/// Higher levels take much longer and hardly make content smaller.
int32_t flateLevelFor(size_t length) {
    // This is 3145728 bytes; a text of exactly that length still gets level 5.
    constexpr size_t veryLong = 3 << 20;
    return length <= veryLong ? 5 : 1;
}

void addDefaultSpace(ElementWriter& elements, QUAtom name, const QDEColorSpaceRec* space) {
    // The space is adopted first, so that the dictionary refers to an object fit for the target. A
    // content without this default adds nothing.
    if (space) elements.resources().add(atom::ColorSpace, name, elements.adopt(space->object));
}

QabObj makeResources(QabDoc doc, const ResourceNamer& resources) {
    // With 32 resources the dictionary is still direct, with 33 it becomes an object of its own.
    const QabObj dict = resources.size() > mostDirectResources ? makeIndirectDict(doc) : makeDict(doc);
    const QabObj procSet = makeArray(doc);
    for (const char* name : {"PDF", "Text", "ImageB", "ImageC", "ImageI"}) append(procSet, makeName(atomOf(name)));
    QabDictPut(dict, "ProcSet"_atom, procSet);
    resources.putInto(dict);
    return dict;
}

}  // namespace

WrittenContent QDEContentWrite(QDEContentRec& content, uint32_t flags, const QDEContentAttrs* attributes, QabDoc target,
                               std::span<const QDEFilterSpec> filters, std::optional<ObjectId> keyOwner) {
    completeResources(content);
    ElementWriter elements(flags, target, content.standIns);
    elements.QDEContentWriteElems(content);
    // Levels may still be open after the last element, so the text must not be read before this.
    elements.finish();
    addDefaultSpace(elements, atom::DefaultGray, content.defaultGray.get());
    addDefaultSpace(elements, atom::DefaultRGB, content.defaultRGB.get());
    addDefaultSpace(elements, "DefaultCMYK"_atom, content.defaultCMYK.get());

    // Only the form flag on its own makes a form; with both flags set the dictionary is a plain
    // one.
    const QabObj dict = (flags & writeKind) == QDEWriteForForm ? formDict(target, attributes) : makeDict(target);
    FilterEntries entries = filterEntries(target, filters, DataToStore::ToEncode);
    // Refers to text inside the writer, which therefore has to outlive the making of the stream.
    const std::string& text = elements.text();
    if (filters.size() == 1) {
        // A single filter is written as a bare name. The entry that it replaces is not in any
        // dictionary yet, so it is destroyed here if it is direct.
        destroyIfDirect(std::exchange(entries.names, makeName(filters[0].name)));
        // The level is chosen only when Flate is the sole filter; in a chain the parameters stay
        // as filterEntries made them.
        if (filters[0].name == atom::FlateDecode) entries.encodeParms = makeInt(flateLevelFor(text.size()));
    }
    if (!isNull(entries.names)) QabDictPut(dict, atom::Filter, entries.names);
    if (!isNull(entries.decodeParms)) QabDictPut(dict, atom::DecodeParms, entries.decodeParms);
    MemoryStream source(asBytes(text));
    const QabObj stream =
        QabNewStreamEx(target, source, /*encode=*/true, dict, entries.encodeParms, /*length=*/-1, keyOwner);
    return {stream, makeResources(target, elements.resources()), elements.standIns()};
}

}  // namespace nimbrel

using namespace nimbrel;

void QDEContentToQabObj(QDEContent content, uint32_t flags, const QDEContentAttrs* attrs, int32_t size, QabDoc doc,
                        const QDEFilterArray* filters, QabObj* contents, QabObj* resources) {
    guarded([&] {
        require(doc && contents && resources);
        const QDEContentAttrs given = attrs ? recordFromHost(*attrs, size) : QDEContentAttrs{};
        // Null is passed on as null and not as the empty record, since a form would otherwise get
        // an empty box.
        const auto written =
            QDEContentWrite(checked<QDEContentRec>(content), flags, attrs ? &given : nullptr, doc, filtersIn(filters));
        *contents = written.stream;
        *resources = written.resources;
    });
}
