// ICC profiles and the transforms between them, over Little CMS.
#pragma once

#include <optional>
#include <string>

#include "colour/colour_space.h"
#include "colour/ink_lattice.h"
#include "support/bytes.h"
#include "support/made_once.h"

namespace nimbrel {

/// An open ICC profile, or none.
class Profile {
public:
    Profile() = default;

    static Profile fromBytes(ByteView bytes);
    static Profile fromFile(const std::string& path);
    static Profile sRGB();

    explicit operator bool() const { return handle_ != nullptr; }
    int32_t channels() const;
    bool holdsLab() const;

private:
    friend class QCSharedTransform;
    friend Profile QCColorSpaceOpenProfile(const QCColorSpaceRec& space);

    explicit Profile(void* handle) : handle_(handle) {}

    struct Closer {
        void operator()(void* handle) const;
    };
    std::unique_ptr<void, Closer> handle_;
};

/// The profile that describes a space. DeviceCMYK, the special spaces and unusable ICC spaces have none.
Profile QCColorSpaceOpenProfile(const QCColorSpaceRec& space);

/// A perceptual transform between two profiles. It is quick to build, and any thread may use it.
class QCSharedTransform {
public:
    /// Null when a profile is missing or the two cannot be linked.
    static std::shared_ptr<const QCSharedTransform> create(Profile source, Profile dest);

    QCColorValue convert(const QCColorValue& color) const;

    /// True when both profiles describe the same RGB space, as the many variants of sRGB do.
    bool isIdentity() const { return identity_; }

    /// What `convert` goes through when the source has four inks; otherwise null.
    const InkLattice* lattice() const { return lattice_ ? &*lattice_ : nullptr; }

    /// Whether `convertBytes` is available, which it is between RGB profiles.
    bool convertsBytes() const;
    void convertBytes(const uint8_t* in, uint8_t* out, size_t pixels) const;

private:
    struct Deleter {
        void operator()(void* transform) const;
    };
    using Handle = std::unique_ptr<void, Deleter>;

    QCColorValue convertExactly(const QCColorValue& color) const;
    bool isBetweenRGBProfiles() const;
    bool leavesColorsUnchanged() const;

    Profile source_;
    Profile dest_;
    size_t sourceChannels_ = 0;
    size_t destChannels_ = 0;
    Handle transform_;
    bool identity_ = false;
    std::optional<InkLattice> lattice_;

    // Little CMS takes milliseconds to make its tables for rows of bytes, so that waits for the first image.
    mutable MadeOnce<Handle> byteTransform_;
};

}  // namespace nimbrel
