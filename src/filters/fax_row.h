// A bilevel row in the form that the fax coders work on.
#pragma once

#include <vector>

#include "support/bytes.h"
#include "support/limits.h"

namespace nimbrel {

/// The positions at which a row changes colour, in rising order. The row starts white, so the entries with an even
/// index turn it black.
class FaxRow {
public:
    static bool isValidWidth(int32_t columns) { return columns > 0 && size_t(columns) <= limit::faxColumns; }
    static size_t bytesFor(int32_t columns) { return (size_t(columns) + 7) / 8; }

    /// A white row.
    explicit FaxRow(int32_t columns) : columns_(columns) { close(); }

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

private:
    int32_t columns_;
    std::vector<int32_t> changes_;
};

}  // namespace nimbrel
