// Free-form and lattice-form Gouraud-shaded triangle meshes.
#include "colour/shadings/mesh_data.h"
#include "colour/shadings/shading_painter.h"

namespace nimbrel {
namespace {

/// The numbers of its vertices.
using Triangle = std::array<uint32_t, 3>;

// An index in triangles refers to points and colors alike, so each vertex must be added to both.
struct YRipShadingMesh final : ShadingPainter {
    std::vector<FloatPoint> points;
    MeshColors colors;
    std::vector<Triangle> triangles;

    explicit YRipShadingMesh(const YRipShading& shading) : colors(shading) {}

    /// Reads all the whole vertices, and returns their flags.
    Bytes readVertices(MeshReader& reader) {
        Bytes flags;
        // A vertex cut off by the end of the data is not begun. Each one starts on a byte
        // boundary, hence the skip after its colour.
        while (reader.bitsLeft() >= reader.bitsFor(1, 1)) {
            flags.push_back(uint8_t(reader.readFlag()));
            points.push_back(reader.readPoint());
            colors.add(reader.readColor());
            reader.skipToByte();
        }
        return flags;
    }

    std::optional<Extent> extent(const Affine& matrix) const override {
        Extent extent;
        // Goes by the triangles, so a vertex that none of them uses does not widen the extent.
        for (const Triangle& triangle : triangles)
            for (const uint32_t vertex : triangle) extent.include(matrix.map(points[vertex]));
        return extent;
    }

    void render(ShadingCanvas& canvas, const Affine& matrix, const ShadingColors& target) override {
        const std::vector<TargetColor>& converted = colors.converted(target);
        const TriangleColoring coloring = colors.coloring(target);
        const auto vertex = [&](uint32_t index) {
            return YRipShadingVertex{matrix.map(points[index]), converted[index]};
        };
        for (const auto& [first, second, third] : triangles)
            YRipShadingFillTriangle(canvas, {vertex(first), vertex(second), vertex(third)}, coloring);
    }
};

enum EdgeFlag : uint8_t { NewTriangle, OnSecondEdge, OnThirdEdge };

}  // namespace

std::unique_ptr<ShadingPainter> YRipShadingMeshFreeFormInit(const YRipShading& shading) {
    MeshReader reader(shading);
    auto mesh = std::make_unique<YRipShadingMesh>(shading);
    const Bytes flags = mesh->readVertices(reader);

    std::vector<Triangle>& triangles = mesh->triangles;
    mesh->isSound = reader.isUsedUp();
    // Flags 0, 0, 0, 1, 2 give triangle (0, 1, 2), then (1, 2, 3) on its second and third
    // vertices, then (1, 3, 4) on the first and third of that one. A new triangle takes three
    // vertices at once, and the flags of the latter two are not looked at.
    for (uint32_t vertex = 0; vertex < flags.size(); ++vertex) {
        // A higher flag discards the whole mesh, whereas an incomplete triangle, or a joining
        // vertex with no triangle before it, is passed over and only clears isSound.
        if (flags[vertex] > OnThirdEdge) return nullptr;
        if (flags[vertex] == NewTriangle) {
            if (vertex + 2 < flags.size())
                triangles.push_back({vertex, vertex + 1, vertex + 2});
            else
                mesh->isSound = false;
            vertex += 2;
        } else if (!triangles.empty()) {
            const Triangle last = triangles.back();
            triangles.push_back({flags[vertex] == OnSecondEdge ? last[1] : last[0], last[2], vertex});
        } else {
            mesh->isSound = false;
        }
    }
    return triangles.empty() ? nullptr : std::move(mesh);
}

std::unique_ptr<ShadingPainter> YRipShadingMeshLatticeInit(const YRipShading& shading) {
    // Also keeps the number positive for the conversion to unsigned and the remainder below.
    if (shading.verticesPerRow < 2) return nullptr;
    MeshReader reader(shading);
    auto mesh = std::make_unique<YRipShadingMesh>(shading);
    const auto perRow = uint32_t(shading.verticesPerRow);
    // An unfinished last row is left out: 7 vertices at 3 to a row give a count of 6 and an
    // unsound mesh.
    const size_t vertices = mesh->readVertices(reader).size(), count = vertices - vertices % perRow;
    mesh->isSound = reader.isUsedUp() && count == vertices;

    for (uint32_t vertex = 0; vertex + perRow < count; ++vertex) {
        // The last vertex of a row has no neighbour to its right. At 3 to a row, vertex 0 gives
        // (0, 1, 3) and (1, 3, 4), and vertex 2 is skipped.
        if (vertex % perRow == perRow - 1) continue;
        mesh->triangles.push_back({vertex, vertex + 1, vertex + perRow});
        mesh->triangles.push_back({vertex + 1, vertex + perRow, vertex + perRow + 1});
    }
    return mesh->triangles.empty() ? nullptr : std::move(mesh);
}

}  // namespace nimbrel
