/*
 * Makes soft masks and lets hosts read and change them. A mask is either a dictionary or the name
 * None, and dictionaryOf turns the latter into the null object, on which the setters do nothing.
 * Values are kept in the dictionary itself, so a change shows wherever that dictionary is used. A
 * group goes through groupFor first, which fits it to the document of the mask.
 */
#include <nimbrel/content_state.h>

#include "edit/form.h"
#include "edit/resources/ext_gstate.h"
#include "objects/access.h"
#include "objects/copy.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

/// The dictionary of a soft mask; null for the mask None.
QabObj dictionaryOf(QDESoftMask mask) {
    const QabObj object = checked<QDESoftMaskRec>(mask).object;
    return isDict(object) ? object : nullObj;
}

/// What a soft mask of `doc` refers to.
QabObj groupFor(QabDoc doc, QDEForm form) {
    const auto& xobject = checked<QDEFormRec>(form).xobject;
    // A form that has no XObject behind it gives the null object instead of a group.
    return xobject ? storableIn(doc, xobject->whole()) : nullObj;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QDESoftMask QDESoftMaskCreateFromQabObj(const QabObj* object) {
    return guarded([&] {
        require(object && (isName(*object) || isDict(*object)));
        return wrapperFor<QDESoftMaskRec>(*object);
    });
}

// The argument is ignored: whatever name is passed, the result stands for None. Each call makes a
// new wrapper.
QDESoftMask QDESoftMaskCreateFromName(QUAtom) {
    return guarded([] { return QDEObjNew<QDESoftMaskRec>(makeName(atom::None)); });
}

QDESoftMask QDESoftMaskCreate(QabDoc doc, int32_t maskKind, QDEForm form) {
    return guarded([&] {
        // With the kind limited to these two values, the choice below can treat anything but alpha
        // as luminosity.
        require(maskKind == QDESoftMaskLuminosity || maskKind == QDESoftMaskAlpha);
        const QUAtom subtype = maskKind == QDESoftMaskAlpha ? "Alpha"_atom : atom::Luminosity;
        const QabObj mask = makeIndirectDict(
            doc, {{atom::Type, makeName("Mask"_atom)}, {atom::S, makeName(subtype)}, {atom::G, groupFor(doc, form)}});
        return QDESoftMaskCreateFromQabObj(&mask);
    });
}

void QDESoftMaskGetQabObj(QDESoftMask mask, QabObj* object) {
    guarded([&] { setIfGiven(object, checked<QDESoftMaskRec>(mask).handOut()); });
}

// Tells the two sorts of mask apart: None gives its name, a dictionary gives QUAtomNull.
QUAtom QDESoftMaskGetName(QDESoftMask mask) {
    return guarded([&] { return asName(checked<QDESoftMaskRec>(mask).object).value_or(QUAtomNull); });
}

// With null for `values` it returns how many components there are, so that a host can make room
// first. Otherwise it returns how many it wrote: of three components, a capacity of 2 gets 2 and a
// negative one gets 0.
int32_t QDESoftMaskGetBackdropColor(QDESoftMask mask, QUFixed* values, int32_t capacity) {
    return guarded([&] {
        const QabObj backdrop = get(dictionaryOf(mask), "BC"_atom);
        const auto length = int32_t(lengthOf(backdrop));
        if (!values) return length;
        const int32_t count = std::clamp(capacity, 0, length);
        for (int32_t i = 0; i < count; ++i) values[i] = QabFixedValue(at(backdrop, i));
        return count;
    });
}

void QDESoftMaskSetBackdropColor(QDESoftMask mask, const QUFixed* values, int32_t count) {
    guarded([&] {
        const QabObj dictionary = dictionaryOf(mask);
        if (isNull(dictionary)) return;
        // A new array replaces the old one as a whole, so a shorter colour leaves no components of
        // the former behind. It is made in the document of the mask.
        const QabObj backdrop = makeArray(QabObjGetDoc(dictionary));
        for (const QUFixed value : hostArray(values, count)) append(backdrop, makeFixed(value));
        QabDictPut(dictionary, "BC"_atom, backdrop);
    });
}

QabObj QDESoftMaskGetTransferFunction(QDESoftMask mask) {
    return guarded([&] {
        // The result is dropped, because the call is made for its effect on the mask: the host is
        // about to receive an object out of the mask's dictionary.
        checked<QDESoftMaskRec>(mask).handOut();
        return get(dictionaryOf(mask), atom::TR);
    });
}

void QDESoftMaskSetTransferFunction(QDESoftMask mask, QabObj function) {
    guarded([&] {
        const QabObj dictionary = dictionaryOf(mask);
        if (!isNull(dictionary)) QabDictPut(dictionary, atom::TR, function);
    });
}

void QDESoftMaskSetXGroup(QDESoftMask mask, QDEForm form) {
    guarded([&] {
        const QabObj dictionary = dictionaryOf(mask);
        // It comes before groupFor, which may make a copy of the form. When the call ends, a
        // scratch mask lets go of the bundles that it refers to no longer, such as that of the
        // former group.
        const NewBundle made(dictionary);
        if (!isNull(dictionary)) QabDictPut(dictionary, atom::G, groupFor(QabObjGetDoc(dictionary), form));
    });
}

QDEForm QDESoftMaskAcquireForm(QDESoftMask mask, const QUFixedMatrix* matrix) {
    return guarded([&]() -> Ref<QDEFormRec> {
        const QabObj group = get(dictionaryOf(mask), atom::G);
        // A missing group, or one that is no stream, gives a null form instead of a failure.
        if (!isStream(group)) return nullptr;
        auto form = formOf(group, get(group, atom::Resources));
        // Without a matrix from the host, the form keeps the one that it got from formOf.
        if (matrix) form->setMatrix(*matrix);
        return form;
    });
}
