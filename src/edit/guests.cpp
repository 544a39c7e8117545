/*
 * Readies a content for one target document by replacing resources of other documents with copies
 * in the target. settleGuests completes the wrappers first; then a Settler walks the elements,
 * copies those it may not change in place, and swaps their states, fonts, pictures, forms and
 * property lists for adopted ones. The copying goes through one GuestResources, so that it shares
 * what it has copied before. Resources in the scratch document, where hosts make theirs, stay as
 * they are but are reported in the result.
 */
#include "edit/guests.h"

#include <unordered_map>

#include "document/resources/resource_parts.h"
#include "edit/fonts/font.h"
#include "edit/form.h"
#include "edit/images/image.h"
#include "edit/resources/ext_gstate.h"
#include "objects/change_count.h"

namespace nimbrel {
namespace {

/// Another number whenever calls have changed something in a resource.
uint32_t versionOf(QabObj resource) {
    VisitedSet visited;
    // The sum may wrap, as it is only compared for equality. Parts last changed at 5 and 9 give
    // 14; when the first changes again at 12, they give 21.
    uint32_t version = 0;
    for (const QabObj part : partsOf({resource}, visited).editable) version += lastChangeOf(part);
    return version;
}

}  // namespace

GuestResources::GuestResources(QabDoc target, const std::vector<StandIn>& standIns) : target_(target), copies_(target) {
    if (const QDDoc doc = QDDocFromQabDoc(target)) reuse_.emplace(doc, copies_);
    // An earlier copy serves again only if it is still in this target and its original has the
    // version noted then. Otherwise adopt makes a new one.
    for (const StandIn& it : standIns)
        if (QabObjGetDocOrNull(it.copy->object) == target && versionOf(it.made.object()) == it.version)
            copies_.set(it.made.object(), it.copy->object);
}

GuestResources::~GuestResources() {
    // An exception must not leave a destructor.
    if (reuse_) attempt([&] { reuse_->keep(); });
}

QabObj GuestResources::adopt(QabObj resource) {
    if (isName(resource)) return resource;
    // It went with its document, or was destroyed.
    require(!isNull(resource), error::ResourceMissing);
    const QabDoc owner = QabObjGetDocOrNull(resource);
    // An indirect object of the target is used as it is; a direct one is copied, one level deep.
    if (owner == target_) return QabObjIsIndirect(resource) ? resource : QabObjCopy(resource, target_, /*deep=*/false);
    const bool isHosts = owner == QDEScratchDocGet();
    // What a host has made is one object, on however many pages it is put.
    if (reuse_ && isHosts) reuse_->offer(resource);
    // The offers come before the deep copy, since reuse_ works on the same copies_ that the copy
    // consults.
    if (reuse_) reuse_->offerFor({resource});
    const QabObj copy = QDObjDeepCopy(copies_, resource);
    if (isHosts && QabObjIsIndirect(copy)) {
        // The version is noted now, so that a later GuestResources can tell whether the host has
        // changed its object since. Direct copies are not noted.
        standIns_.push_back({ObjKey(resource), versionOf(resource), QDEWrapperCacheLookup<QDEXObjectRec>(copy)});
        if (const auto font = findWrapper(QDETypeFont, resource)) noteCopy(static_cast<QDEFontRec&>(*font), copy);
    }
    return copy;
}

namespace {

class Settler {
public:
    explicit Settler(QabDoc doc) : doc_(doc), resources_(doc) {}

    /// `isOwn` for the content of an element that nothing else has.
    void settle(QDEContentRec& content, bool isOwn = false) {
        const ContentLevel level;
        for (Ref<QDEElementRec>& element : content.elements) {
            // An element that was read is copied if it came from another document, unless it is
            // the content's own. One without a source is copied only if it lives in another
            // content and brings guests, because settling it in place would change that content
            // too.
            const bool isElsewhere = element->home && element->home != &content;
            if (element->readFrom ? element->readFrom != serialOf(doc_) && !isOwn
                                  : isElsewhere && bringsGuests(*element))
                element = element->copy(QDECopyState);
            // The first content to settle an element becomes its home. On failure the exchange
            // puts the actual home into `home`, so settling the same content again is no sharing,
            // but a second content marks the element as shared.
            const void* home = nullptr;
            if (!element->home.compare_exchange_strong(home, &content) && home != &content)
                hasOthersObjects_ = element->isShared = true;
            settle(*element, isOwn);
        }
    }

    bool hasOthersObjects() const { return hasOthersObjects_; }

private:
    void settle(QDEElementRec& element, bool isOwn) {
        if (auto* text = as<QDETextRec>(&element)) {
            for (auto& run : text->runs) {
                settle(run->gstate);
                if (!isGuest(run->font)) continue;
                const Ref<QDEFontRec> toEmbed = unembeddedOriginal(*run->font);
                run->font = toEmbed ? toEmbed : adopted(run->font.get());
            }
            return;
        }
        if (auto* painted = as<PaintedElement>(&element))
            settle(painted->gstate);
        else if (auto* marked = as<MarkedElement>(&element); marked && isGuest(marked->properties.object()))
            marked->properties =
                PropertyList(resources_.adopt(marked->properties.object()), marked->properties.isInline());
        // Inner content has the same owner as the element, so `isOwn` is passed on.
        if (QDEContentRec* inner = contentIn(element)) settle(*inner, isOwn);
        if (auto* image = as<QDEImageRec>(&element); image && isGuest(image->xobject))
            image->drawInstead(adopted(*image->xobject));
        if (auto* form = as<QDEFormRec>(&element); form && isGuest(form->xobject)) {
            form->xobject = adopted(*form->xobject);
            // Content already read still names the old resources, so it is settled as well, in
            // place because it is this form's own. Content not yet read will be parsed from the
            // adopted XObject.
            if (form->knownContent()) settle(*form->knownContent(), /*isOwn=*/true);
        }
    }

    // Looks without replacing anything, so that settle can decide on a copy first. It may stop at
    // the first guest, as settle visits the rest.
    bool bringsGuests(QDEElementRec& element) {
        const ContentLevel level;
        const auto* text = as<QDETextRec>(&element);
        const auto* painted = as<PaintedElement>(&element);
        const auto* marked = as<MarkedElement>(&element);
        const auto* image = as<QDEImageRec>(&element);
        const auto* form = as<QDEFormRec>(&element);
        const QDEContentRec* inner = contentIn(element);
        const auto isBrought = [&](auto& run) { return bringsGuests(run->gstate) || isGuest(run->font); };
        return (text && std::ranges::any_of(text->runs, isBrought)) || (painted && bringsGuests(painted->gstate)) ||
               (marked && isGuest(marked->properties.object())) || (image && isGuest(image->xobject)) ||
               (form && isGuest(form->xobject)) ||
               (inner && std::ranges::any_of(inner->elements, [&](auto& kid) { return bringsGuests(*kid); }));
    }

    // These three handles are the ones that settle replaces; the two lists have to stay alike.
    bool bringsGuests(const GStatePtr& state) {
        return state && (isGuest(as<QDEExtGStateRec>(state->extGState)) ||
                         isGuest(as<QDEPatternRec>(state->fillColor.value.pattern)) ||
                         isGuest(as<QDEPatternRec>(state->strokeColor.value.pattern)));
    }

    void settle(GStatePtr& state) {
        if (!bringsGuests(state)) return;
        // Equal states are one record, so the address is key enough, and runs that shared a state
        // share the settled one too.
        auto& [old, settled] = states_[state.get()];
        if (!settled) {
            old = state;
            GState changed = *state;
            // These references keep the copies alive until interning has taken its own; `changed`
            // holds bare handles.
            const auto extGState = adopted(as<QDEExtGStateRec>(state->extGState));
            const auto fill = adopted(as<QDEPatternRec>(state->fillColor.value.pattern));
            const auto stroke = adopted(as<QDEPatternRec>(state->strokeColor.value.pattern));
            changed.extGState = extGState.get();
            changed.fillColor.value.pattern = fill.get();
            changed.strokeColor.value.pattern = stroke.get();
            settled = QDEGStateIntern(changed);
        }
        state = settled;
    }

    Ref<QDEXObjectRec> adopted(QDEXObjectRec& xobject) {
        return QDEWrapperCacheLookup<QDEXObjectRec>(resources_.adopt(xobject.whole()));
    }

    template <class T>
    Ref<T> adopted(T* wrapper) {
        // Null is no guest, so it comes back as null.
        if (!isGuest(wrapper)) return Ref(wrapper);
        // One copy per wrapper: a pattern used by ten states is adopted once, and all ten get the
        // same new wrapper.
        auto& [old, known] = wrappers_[wrapper];
        if (!known) {
            old = Ref<Wrapper>(wrapper);
            auto copy = QDEObjNew<T>(resources_.adopt(wrapper->whole()));
            // The matrix is kept in the wrapper, so adopting the object does not bring it along.
            if constexpr (requires { copy->maskMatrix; }) copy->maskMatrix = wrapper->maskMatrix;
            known = copy;
        }
        return Ref(static_cast<T*>(known.get()));
    }

    // False for an object without a document, for one of the target and for one of the scratch
    // document, but the last also sets hasOthersObjects_. So asking is not without effect.
    bool isGuest(QabObj object) {
        const QabDoc owner = QabObjGetDocOrNull(object);
        if (!owner || owner == doc_) return false;
        const bool isHosts = owner == QDEScratchDocGet();
        hasOthersObjects_ |= isHosts;
        return !isHosts;
    }

    bool isGuest(const Wrapper* wrapper) { return wrapper && isGuest(wrapper->object); }
    bool isGuest(const Ref<QDEXObjectRec>& xobject) { return isGuest(xobject.get()); }

    /// Other fonts than those of Type 3 have nothing that calls change, so that each write finds their copies again.
    /// What a host has yet to embed becomes its own font again, so that this document gets a copy to embed too.
    bool isGuest(const Ref<QDEFontRec>& font) {
        if (!font || QabObjGetDocOrNull(font->object) == doc_) return false;
        // The owner is asked only for fonts with CharProcs, so other fonts that a host has made do
        // not set hasOthersObjects_.
        return unembeddedOriginal(*font) || (has(font->object, atom::CharProcs) && isGuest(font->object));
    }

    const QabDoc doc_;
    GuestResources resources_;
    bool hasOthersObjects_ = false;
    /// With the old ones, so that no other takes their address.
    std::unordered_map<const GState*, std::pair<GStatePtr, GStatePtr>> states_;
    std::unordered_map<Wrapper*, std::pair<Ref<Wrapper>, Ref<Wrapper>>> wrappers_;
};

}  // namespace

void completeResources(const QDEContentRec& content) {
    const ContentLevel level;
    auto complete = [last = static_cast<Wrapper*>(nullptr)](Wrapper* wrapper) mutable {
        // Skips a wrapper that is the same as the one before; nulls do not count between. Runs
        // with font F and no extGState call whole() once, but F, G, F calls it twice for F, so it
        // has to bear repetition.
        if (wrapper && wrapper != std::exchange(last, wrapper)) wrapper->whole();
    };
    const auto completeState = [&](const GStatePtr& state) {
        if (state) complete(as<QDEExtGStateRec>(state->extGState));
    };
    for (const Ref<QDEElementRec>& element : content.elements) {
        if (const auto* text = as<QDETextRec>(element.get()))
            for (const auto& run : text->runs) {
                completeState(run->gstate);
                complete(run->font.get());
            }
        if (const auto* painted = as<PaintedElement>(element.get())) completeState(painted->gstate);
        if (const auto* form = as<QDEFormRec>(element.get())) complete(form->xobject.get());
        if (const QDEContentRec* inner = contentIn(*element)) completeResources(*inner);
    }
}

bool settleGuests(QDEContentRec& content, QabDoc doc) {
    // Comes first and reaches wrappers that need no adopting too, such as those of the target
    // itself.
    completeResources(content);
    Settler settler(doc);
    settler.settle(content);
    return settler.hasOthersObjects();
}

// Reads the marks that settling has left, at any depth of nesting. It finds no sharing by itself,
// so a content has to be settled first.
bool hasSharedElements(const QDEContentRec& content) {
    const ContentLevel level;
    return std::ranges::any_of(content.elements, [](const Ref<QDEElementRec>& element) {
        const QDEContentRec* inner = contentIn(*element);
        return element->isShared || (inner && hasSharedElements(*inner));
    });
}

}  // namespace nimbrel
