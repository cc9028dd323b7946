/*
 * Turns a line of points into a strip of triangles. AddBand passes over repeated neighbours, finds
 * the directions into and out of each point, and hands it to BandBuilder as a start, an end or a
 * joint. The builder reduces all of these to pairs of edge points, each joined to the pair before,
 * so pairs must come in order along the band. Vertices and indices are appended to the caller's
 * lists.
 */
#include "engine/render/band.h"

#include "engine/base/numbers.h"

namespace engine {
namespace {

// A quarter turn counter-clockwise that keeps the length: {1, 0} gives {0, 1}.
Vector2 LeftOf(Vector2 direction) {
    return {-direction.y, direction.x};
}

class BandBuilder {
public:
    BandBuilder(const BandShape& shape, std::vector<Vertex>& vertices, std::vector<std::uint16_t>& indices)
        : shape_(shape), vertices_(vertices), indices_(indices) {}

    // A pair of edge points; each pair is joined to the one before.
    void Put(const BandPoint& at, Vector2 left, Vector2 right, float u) {
        // What 16-bit indices can name.
        if (vertices_.size() + 2 > 65535) return;
        const auto next = static_cast<std::uint16_t>(vertices_.size());
        vertices_.push_back({at.place + Vector3(right), at.color, {u, 0, 0, 1}, {u, 0}});
        vertices_.push_back({at.place + Vector3(left), at.color, {u, 1, 0, 1}, {u, 1}});
        // In each pair the right point comes first, then the left. With next = 2 the triangles are
        // 0, 1, 3 and 0, 3, 2.
        if (hasPair_)
            for (const int corner : {-2, -1, 1, -2, 1, 0})
                indices_.push_back(static_cast<std::uint16_t>(next + corner));
        hasPair_ = true;
    }

    // A half circle, beginning or ending at its tip.
    void PutCap(const BandPoint& at, Vector2 direction, bool isStart) {
        const float half = at.width / 2;
        const int steps = shape_.capVertices;
        for (int i = 0; i <= steps; ++i) {
            const int step = isStart ? i : steps - i;
            // The step at full width is left out because AddBand puts that pair itself, after a
            // start cap and before an end cap. With two cap vertices a start runs through 0 and 45
            // degrees, an end through 45 and 0.
            if (step == steps) continue;
            const float angle = static_cast<float>(step) / static_cast<float>(steps) * kPi / 2;
            const Vector2 along = direction * (std::cos(angle) * half * (isStart ? -1.0f : 1.0f));
            const Vector2 side = LeftOf(direction) * (std::sin(angle) * half);
            Put(at, along + side, along - side, at.u);
        }
    }

    // Where two stretches meet: one corner inside, an arc or a cut outside.
    void PutJoint(const BandPoint& at, Vector2 before, Vector2 after, float shortest) {
        const float half = at.width / 2;
        const Vector2 n0 = LeftOf(before), n1 = LeftOf(after);
        // Both directions have length 1, so these are the sine and cosine of the turn; a left turn
        // is positive.
        const float turn = Cross(before, after), together = Dot(before, after);
        const Vector2 sum = n0 + n1;
        // Straight on, or nearly: one pair is enough.
        if (together > 0.995f || (shape_.cornerVertices == 0 && together > 0.5f)) {
            // Scaled like this, the sum of the normals reaches the point where both edges meet.
            // Without corner vertices this serves turns below 60 degrees, where that point is at
            // most about 1.155 half widths away.
            const Vector2 offset = sum * (2 / sum.SquaredLength() * half);
            return Put(at, offset, -offset, at.u);
        }
        // For a left turn of 90 degrees from {1, 0} with half = 1, the sum is {-1, 1} and so is
        // the corner. In a full reversal the normals cancel out, and the point itself serves
        // instead of a division by nearly 0.
        Vector2 inner = sum.SquaredLength() > 1e-6f ? sum * (2 / sum.SquaredLength() * half) : Vector2{};
        // In a hairpin the inner corner would lie beyond the stretches.
        if (const float reach = inner.Length(); reach > shortest) inner *= shortest / reach;
        const float side = turn > 0 ? 1.0f : -1.0f;
        // The corner was worked out on the left; in a right turn the inside is on the right.
        inner *= side;
        const int steps = shape_.cornerVertices + 1;
        const float angle = std::atan2(turn, together);
        for (int i = 0; i <= steps; ++i) {
            const float a = angle * static_cast<float>(i) / static_cast<float>(steps);
            // Turns the first normal step by step into the second while the inner corner stays
            // put, which makes a fan. Two corner vertices in a 90 degree turn give 0, 30, 60 and
            // 90 degrees; none gives just the two ends, a straight cut.
            const Vector2 turned{n0.x * std::cos(a) - n0.y * std::sin(a),
                                 n0.x * std::sin(a) + n0.y * std::cos(a)};
            const Vector2 outer = turned * (-side * half);
            turn > 0 ? Put(at, inner, outer, at.u) : Put(at, outer, inner, at.u);
        }
    }

private:
    const BandShape& shape_;
    std::vector<Vertex>& vertices_;
    std::vector<std::uint16_t>& indices_;
    // Kept per builder, not read from the list's size, so that a new band isn't joined to vertices
    // already in the list.
    bool hasPair_ = false;
};

}  // namespace

void AddBand(std::span<const BandPoint> points, const BandShape& shape, std::vector<Vertex>& vertices,
             std::vector<std::uint16_t>& indices) {
    // Only x and y count: points that differ in z alone are the same point here.
    const auto way = [&](std::size_t from, std::size_t to) {
        return (points[to].place - points[from].place).XY();
    };
    const auto isSame = [&](std::size_t a, std::size_t b) { return way(a, b).SquaredLength() < 1e-10f; };
    // The next different point in a direction; `from` itself when there is none.
    const auto beside = [&](std::size_t from, int step) {
        const std::size_t count = points.size();
        for (std::size_t at = from, i = 1; i < count; ++i) {
            if (!shape.isClosed && at == (step < 0 ? 0 : count - 1)) return from;
            // Adding count - 1 steps back without taking the unsigned index below 0: of 4 points,
            // 0 leads to 3.
            at = (at + (step < 0 ? count - 1 : 1)) % count;
            if (!isSame(from, at)) return at;
        }
        return from;
    };
    BandBuilder builder(shape, vertices, indices);
    // The texture place comes separately because a closed band puts point 0 twice, with different
    // values.
    const auto put = [&](std::size_t i, float u) {
        BandPoint at = points[i];
        at.u = u;
        const std::size_t before = beside(i, -1), after = beside(i, 1);
        if (before == i && after == i) return;
        const Vector2 in = way(before, i), out = way(i, after);
        if (before == i) {
            if (shape.capVertices > 0) builder.PutCap(at, out.Normalized(), true);
            const Vector2 left = LeftOf(out.Normalized()) * (at.width / 2);
            builder.Put(at, left, -left, u);
        } else if (after == i) {
            const Vector2 left = LeftOf(in.Normalized()) * (at.width / 2);
            builder.Put(at, left, -left, u);
            if (shape.capVertices > 0) builder.PutCap(at, in.Normalized(), false);
        } else {
            // The shorter stretch limits how far the inner corner may reach.
            builder.PutJoint(at, in.Normalized(), out.Normalized(), std::min(in.Length(), out.Length()));
        }
    };
    for (std::size_t i = 0; i < points.size(); ++i)
        if (i == 0 || !isSame(i, i - 1)) put(i, points[i].u);
    if (shape.isClosed && points.size() > 2) {
        // Back to the first point, with the texture going on.
        const BandPoint& last = points.back();
        const BandPoint& previous = points[points.size() - 2];
        const float stretch = way(points.size() - 2, points.size() - 1).Length();
        const float perUnit = stretch > 0 ? (last.u - previous.u) / stretch : 0;
        // If u rose from 2 to 3 over the last 4 units, a closing stretch of 8 units ends at 3 + 8
        // * 0.25 = 5.
        put(0, last.u + way(points.size() - 1, 0).Length() * perUnit);
    }
}

const PropertySet& SoftEdges() {
    // Made at the first call and shared by all later ones, so the reference stays valid.
    static const PropertySet set = [] {
        PropertySet made;
        made.SetFloat(PropertyIdOf("_SoftEdges"), 1);
        return made;
    }();
    return set;
}

Bounds BoundsOf(std::span<const Vertex> vertices) {
    if (vertices.empty()) return {};
    // Starting from a real vertex keeps the origin out of the box unless the band reaches it.
    Vector3 min = vertices.front().position, max = min;
    for (const Vertex& vertex : vertices) {
        const Vector3 p = vertex.position;
        min = {std::min(min.x, p.x), std::min(min.y, p.y), std::min(min.z, p.z)};
        max = {std::max(max.x, p.x), std::max(max.y, p.y), std::max(max.z, p.z)};
    }
    return Bounds::FromMinMax(min, max);
}

}  // namespace engine
