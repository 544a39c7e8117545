// A bilevel row in the form that the fax coders work on.
#pragma once

#include <cstdlib>
#include <memory_resource>
#include <vector>

#include "support/bytes.h"
#include "support/fax_codes.h"
#include "support/limits.h"

namespace nimbrel {

/// The positions at which a row changes colour, in rising order. The row starts white, so the entries with an even
/// index turn it black.
class FaxRow {
public:
    static bool isValidWidth(int32_t columns) { return columns > 0 && size_t(columns) <= limit::faxColumns; }
    static size_t bytesFor(int32_t columns) { return (size_t(columns) + 7) / 8; }

    /// A white row.
    explicit FaxRow(int32_t columns, std::pmr::memory_resource* memory = std::pmr::new_delete_resource())
        : columns_(columns), changes_(memory) {
        close();
    }

    void clear() { changes_.clear(); }

    /// Whether the row so far ends in black.
    bool endsBlack() const { return changes_.size() % 2 != 0; }

    /// Changes colour at or after the last change. Two changes in one place cancel.
    void changeAt(int32_t position) {
        if (!changes_.empty() && changes_.back() == position) {
            changes_.pop_back();
        } else {
            changes_.push_back(position);
        }
    }

    /// Ends the row with enough changes at its right edge that no search runs off the list.
    void close() { changes_.insert(changes_.end(), 4, columns_); }

    /// Replaces the row by packed pixels. What `pixels` is too short for is white.
    void assign(ByteView pixels, bool blackIs1);

    /// Appends the packed pixels of a closed row.
    void appendTo(Bytes& out, bool blackIs1) const;

    /// Walks a closed row from left to right as the coding position a0 moves along it.
    class Cursor {
    public:
        explicit Cursor(const FaxRow& row) : changes_(row.changes_.data()) {}

        /// The first change right of `a0` that leaves the given colour, and in [1] the change after it.
        const int32_t* changeAfter(int32_t a0, bool black) {
            if (index_ % 2 != black) index_ = index_ == 0 ? 1 : index_ - 1;
            while (changes_[index_] <= a0) index_ += 2;
            return changes_ + index_;
        }

    private:
        const int32_t* changes_;
        size_t index_ = 0;
    };

    /// Calls `visit` with the start of each black run of a closed row, and the position after it.
    void forEachBlackRun(auto visit) const {
        for (const int32_t* change = changes_.data(); change[0] < columns_; change += 2) visit(change[0], change[1]);
    }

    /// Calls `put` with the codes of a closed row in two-dimensional coding (T.4, 4.2). A change that lies
    /// `passLimit` or more beyond b2 is coded as runs.
    template <class Put>
    void encode(const FaxRow& reference, int32_t passLimit, Put put) const {
        Cursor current(*this), above(reference);
        bool black = false;
        for (int32_t a0 = -1; a0 < columns_;) {
            const int32_t* a = current.changeAfter(a0, black);
            const int32_t* b = above.changeAfter(a0, black);
            if (b[1] < a[0] && a[0] - b[1] < passLimit) {
                put(fax::passMode);
                a0 = b[1];
            } else if (std::abs(a[0] - b[0]) <= fax::maxVerticalOffset) {
                put(fax::verticalModes[a[0] - b[0] + fax::maxVerticalOffset]);
                a0 = a[0];
                black = !black;
            } else {
                put(fax::horizontalMode);
                fax::encodeRun(black, a[0] - std::max(a0, 0), put);
                fax::encodeRun(!black, a[1] - a[0], put);
                a0 = a[1];
            }
        }
    }

private:
    int32_t columns_;
    std::pmr::vector<int32_t> changes_;
};

}  // namespace nimbrel
