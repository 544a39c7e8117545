#include "content/page/transparency_scan.h"

#include "content/ext_gstate.h"
#include "content/page/annotations.h"
#include "document/document.h"
#include "document/pages/page.h"
#include "features/annotations/appearance.h"
#include "objects/sources.h"

namespace nimbrel {
namespace {

/// The resource dictionaries that are still to be looked at. Each comes up once.
class ResourceWalk {
public:
    void add(QabObj resources) {
        if (isDict(resources) && visited_.insert(resources)) waiting_.push_back(resources);
    }

    /// Whether `test`, which may add more, holds for any of them.
    template <class Test>
    bool any(Test test) {
        while (!waiting_.empty()) {
            const QabObj resources = waiting_.back();
            waiting_.pop_back();
            if (test(resources)) return true;
        }
        return false;
    }

    /// The values of one category. Many forms may share its dictionary, which too is given only once.
    std::vector<DictPair> entriesOf(QabObj resources, QUAtom category) {
        const QabObj entries = get(resources, category);
        return visited_.insert(entries) ? pairsOf(entries) : std::vector<DictPair>();
    }

private:
    VisitedSet visited_;
    std::vector<QabObj> waiting_;
};

bool isTranslucent(QabObj dict, QUAtom key) {
    const QUFixed alpha = getFixed(dict, key).value_or(QUFixedOne);
    return alpha < QUFixedOne;
}

bool hasSoftMask(QabObj dict) { return has(dict, atom::SMask) && getName(dict, atom::SMask) != atom::None; }

bool extGStateUsesTransparency(QabObj dict) {
    return isTranslucent(dict, atom::CA) || isTranslucent(dict, atom::ca) || hasSoftMask(dict) ||
           QDGetBlendModeName(get(dict, atom::BM)) != atom::Normal || QDExtGStateSimulatesOverprint(dict);
}

bool imageUsesTransparency(QabObj image, bool colorKeyMasks) {
    if (has(image, atom::SMask)) return hasSoftMask(image);
    if (const QabObj mask = get(image, "Mask"_atom); !isNull(mask))
        return getInt(mask, atom::BitsPerComponent).value_or(1) != 1 || (colorKeyMasks && lengthOf(mask) > 0);
    return getInt(image, "SMaskInData"_atom).value_or(0) != 0;
}

bool QDResourcesScanTransparency(ResourceWalk& walk, QabObj resources, TransparencyScanOptions options) {
    for (const auto& [name, dict] : walk.entriesOf(resources, atom::ExtGState))
        if (extGStateUsesTransparency(dict)) return true;
    for (const QUAtom category : {atom::XObject, atom::Pattern}) {
        for (const auto& [name, object] : walk.entriesOf(resources, category)) {
            if (has(object, atom::Resources))
                walk.add(get(object, atom::Resources));
            else if (imageUsesTransparency(object, options.colorKeyMasks))
                return true;
        }
    }
    if (!options.withFonts) return false;
    for (const auto& [name, font] : walk.entriesOf(resources, atom::Font))
        if (getName(font, atom::Subtype) == atom::Type3) walk.add(get(font, atom::Resources));
    return false;
}

bool anyUsesTransparency(ResourceWalk& walk, TransparencyScanOptions options) {
    return valueOr(false, [&] {
        return walk.any([&](QabObj resources) { return QDResourcesScanTransparency(walk, resources, options); });
    });
}

/// A document's last verdict on the resources of a page. Thousands of pages may share one dictionary that lists the
/// images of them all.
class LastVerdict {
public:
    bool usesTransparency(QabObj resources, TransparencyScanOptions options) {
        const Question question{ObjKey(resources), options.withFonts, options.colorKeyMasks};
        std::unique_lock lock(lock_);
        const Verdict last = last_;
        lock.unlock();
        if (last.question == question && last.sources.areUnchanged()) return last.answer;

        Verdict verdict{question};
        const QUErrorCode loss = attempt([&] {
            verdict.sources = Sources::of([&] { verdict.answer = QDResourcesUseTransparency(resources, options); });
        });
        // After a bound or a failed read there may be more to find the next time.
        if (loss) return verdict.answer;
        lock.lock();
        last_ = verdict;
        return verdict.answer;
    }

private:
    using Question = std::tuple<ObjKey, bool, bool>;
    struct Verdict {
        Question question;
        bool answer = false;
        Sources sources{};
    };

    std::mutex lock_;
    Verdict last_;
};

bool pageResourcesUseTransparency(QDPage page, TransparencyScanOptions options) {
    const QabObj resources = QDPageGetQabResources(page);
    // In a file that is still arriving, the same objects may tell more the next time.
    if (QDDocRemoteBrowse(page->doc)) return QDResourcesUseTransparency(resources, options);
    return page->doc->attachments.obtain<LastVerdict>().usesTransparency(resources, options);
}

}  // namespace

bool QDResourcesUseTransparency(QabObj resources, TransparencyScanOptions options) {
    ResourceWalk walk;
    walk.add(resources);
    return anyUsesTransparency(walk, options);
}

bool QDPageUsesTransparency(QDPage page, bool withAnnots, TransparencyScanOptions options) {
    if (pageResourcesUseTransparency(page, options)) return true;
    ResourceWalk walk;
    for (const QabObj annot : elementsOf(withAnnots ? get(page->object, atom::Annots) : nullObj)) {
        if (has(annot, atom::AP))
            walk.add(get(normalAppearanceOf(annot), atom::Resources));
        else if (getName(annot, atom::Subtype) == atom::Highlight || isTranslucent(annot, atom::CA))
            return true;
    }
    return anyUsesTransparency(walk, options);
}

bool QDPageHasLargeImage(QDPage page, const FloatMatrix& scale) {
    constexpr double largeImage = 25e6;  // given
    const double pixelsPerSample = std::max(std::abs(scale.a * scale.d), std::abs(scale.b * scale.c));
    ResourceWalk walk;
    walk.add(QDPageGetQabResources(page));
    return walk.any([&](QabObj resources) {
        for (const auto& [name, object] : walk.entriesOf(resources, atom::XObject)) {
            walk.add(get(object, atom::Resources));
            const double samples =
                double(getInt(object, atom::Width).value_or(0)) * getInt(object, atom::Height).value_or(0);
            if (std::abs(samples) * pixelsPerSample > largeImage) return true;
        }
        return false;
    });
}

}  // namespace nimbrel

using namespace nimbrel;

QUBool QDPageHasTransparency(QDPage page, QUBool withAnnots) {
    return guarded([&] {
        require(page);
        return QDPageUsesTransparency(page, withAnnots, {});
    });
}
