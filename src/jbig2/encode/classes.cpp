/*
 * Builds minimum spanning trees over the matching pairs, in the manner of Kruskal. The pairs are
 * scored and sorted, those that join two separate sets become tree edges, and the trees are then
 * walked from their centres. A class is keyed by its lowest member throughout. The group must come
 * sorted by width, since the search for pairs stops at the first component that is too wide.
 */
#include "jbig2/encode/classes.h"

#include <algorithm>
#include <tuple>

#include "jbig2/encode/disjoint_sets.h"
#include "jbig2/encode/shapes.h"

namespace nimbrel::jbig2 {
namespace {

struct Edge {
    int32_t score;
    uint32_t a, b;
};

/// The matching pairs, best first. Among equal ones, the members that were matched earlier come first.
Vector<Edge> matchingPairs(std::span<const JB2_Component> group, Memory memory) {
    Vector<Edge> edges(memory);
    // 0 means not matched yet, so the numbers start at 1. No two matched members share a number,
    // which leaves no ties in the sort.
    Vector<uint32_t> arrival(group.size(), memory);
    uint32_t arrivals = 0;
    // With widths 10, 11 and 12, the first is compared with the second, and the loop stops at the
    // third.
    for (uint32_t a = 0; a < group.size(); ++a)
        for (uint32_t b = a + 1; b < group.size() && group[b].width() <= group[a].width() + 1; ++b) {
            const auto score = JB2_Component_Match_Compare(group[a], group[b]);
            if (!score) continue;
            edges.push_back({*score, a, b});
            for (const uint32_t member : {a, b})
                if (arrival[member] == 0) arrival[member] = ++arrivals;
        }
    std::ranges::sort(edges, {},
                      [&](const Edge& edge) { return std::tuple(edge.score, arrival[edge.a], arrival[edge.b]); });
    return edges;
}

/// The minimum spanning trees of all classes at once.
class Forest {
public:
    Forest(std::span<const JB2_Component> group, Memory memory)
        : classes_(group.size(), memory), links_(group.size(), memory), centres_(group.size(), memory) {
        Vector<Edge> edges = matchingPairs(group, memory);
        size_t taken = 0;
        for (const Edge& edge : edges)
            if (classes_.join(edge.a, edge.b)) edges[taken++] = edge;

        // Linking waits until the joins are over, because `link` looks up the centre under the
        // final root of the class.
        std::iota(centres_.begin(), centres_.end(), 0);
        for (const Edge& edge : std::span(edges).first(taken)) {
            link(edge.a, {edge.b, edge.score == 0});
            link(edge.b, {edge.a, edge.score == 0});
        }
    }

    /// Each tree depth first from its centre.
    Vector<ClassMember> list(Memory memory) {
        Vector<ClassMember> listed(memory), pending(memory);
        for (uint32_t first = 0; first < links_.size(); ++first) {
            if (classes_.find(first) == first)
                pending.push_back({centres_[first], centres_[first], degreeOf(centres_[first]), false});
            while (!pending.empty()) {
                const ClassMember current = listed.emplace_back(pending.back());
                pending.pop_back();
                const Vector<Link>& links = links_[current.member];
                // Pushed backwards, so that the link with the best score is popped first. In a
                // tree, leaving out the parent is enough to visit no member twice.
                for (auto next = links.rbegin(); next != links.rend(); ++next)
                    if (next->to != current.parent)
                        pending.push_back({next->to, current.member, degreeOf(next->to), next->equal});
            }
        }
        return listed;
    }

private:
    struct Link {
        uint32_t to;
        bool equal;
    };

    uint32_t degreeOf(uint32_t member) const { return links_[member].size(); }

    /// A class's centre is the member that first reached its highest degree.
    void link(uint32_t member, Link link) {
        links_[member].push_back(link);
        // With links 0-1 and then 1-2, member 1 is the first to reach degree 2 and replaces 0.
        uint32_t& centre = centres_[classes_.find(member)];
        if (degreeOf(member) > degreeOf(centre)) centre = member;
    }

    DisjointSets classes_;
    Vector<Vector<Link>> links_;
    Vector<uint32_t> centres_;
};

}  // namespace

Vector<ClassMember> JB2_Component_Group_Build_Classes(std::span<const JB2_Component> group, Memory memory) {
    return Forest(group, memory).list(memory);
}

}  // namespace nimbrel::jbig2
