// What lies where.

#include "engine/bodies/bodies.h"
#include "engine/bodies/body_space.h"
#include "engine/bodies/draw_rank.h"

#include <algorithm>
#include <cmath>

namespace engine {
namespace {

// "Unlimited" rays end here, so that sums stay finite.
constexpr float kFarthest = 1e6f;

// The sort key of one hit, worked out once so that comparisons needn't ask the scene again.
// Distances 2.00001 and 2.00004 both give a way of 20000, so the drawing order decides between
// them.
struct RankedHit {
    RayHit hit;
    DrawRank rank;
    float z;
    // In steps of a ten-thousandth: equal ways must not fall apart by rounding.
    double way;

    // Nearer hits come first, then what is drawn above, then the smaller z, then the larger
    // instance id. The id keeps the order the same from call to call when all else is equal.
    bool operator<(const RankedHit& other) const {
        if (way != other.way) return way < other.way;
        if (const int above = rank.Compare(other.rank)) return above > 0;
        if (z != other.z) return z < other.z;
        return hit.collider->InstanceId() > other.hit.collider->InstanceId();
    }
};

void SortHits(std::vector<RayHit>& hits) {
    if (hits.size() < 2) return;
    ScratchList<RankedHit> ranked;
    for (const RayHit& hit : hits) {
        const SceneObject& object = hit.collider->Object();
        ranked->push_back(
            {hit, DrawRank::Of(object), object.Transform().Position().z, std::nearbyint(hit.distance * 1e4)});
    }
    std::sort(ranked->begin(), ranked->end());
    for (std::size_t i = 0; i < hits.size(); ++i) hits[i] = ranked[i].hit;
}

}  // namespace

// Appends without clearing, and adds nothing when it returns false. Transforms are taken up before
// the host is read, so that a place just written by the game counts.
bool Bodies::ShapesNow(const Collider& collider, std::vector<ConvexShape>& shapes) {
    if (!collider.IsLive()) return false;
    Bodies& bodies = collider.World().Module<Bodies>();
    bodies.TakeUpTransforms();
    if (!collider.host_ || (collider.body_ && !collider.body_->IsSimulated())) return false;
    const ShapePlace place = bodies.space_->PlacementOf(collider.host_);
    for (const ConvexShape& shape : collider.shapes_) shapes.push_back(Placed(shape, place));
    return true;
}

// A rough choice by boxes, which the callers refine shape by shape. The layer mask is that of the
// filter; the collider's contactLayers play no part.
void Bodies::CollectNear(const Rect& box, std::vector<Collider*>& found, const ColliderFilter& filter) {
    TakeUpTransforms();
    found.clear();
    space_->CollectNear(box, found);
    std::erase_if(found, [&](const Collider* collider) {
        return !filter.layers.Has(collider->Object().Layer()) ||
               (collider->IsTrigger() && !filter.withTriggers);
    });
}

// At most one hit for each collider, that of its nearest shape. The list is emptied first.
void Bodies::RayCast(Vector2 from, Vector2 direction, float length, std::vector<RayHit>& hits,
                     const ColliderFilter& filter, std::size_t most) {
    hits.clear();
    const Vector2 way = direction.Normalized();
    // Without a direction, or with a length that is zero, negative or not a number, the ray
    // shrinks to its start and becomes a test of that point.
    const float reach = way == Vector2{} || !(length > 0) ? 0 : std::min(length, kFarthest);
    const Vector2 end = from + way * reach;
    ScratchList<Collider*> near;
    CollectNear(Rect::FromMinMax({std::min(from.x, end.x), std::min(from.y, end.y)},
                                 {std::max(from.x, end.x), std::max(from.y, end.y)}),
                *near, filter);
    for (Collider* collider : near) {
        const ShapePlace place = space_->PlacementOf(collider->host_);
        ShapeHit nearest{reach, {}};
        bool isHit = false;
        for (const ConvexShape& local : collider->shapes_) {
            const ConvexShape shape = Placed(local, place);
            ShapeHit hit;
            // The best distance so far goes in as the limit for the next shape. Since an accepted
            // hit replaces the last one without a comparison, TryHit must refuse whatever lies
            // beyond that limit.
            if (reach > 0 ? !TryHit(shape, from, way, nearest.distance, hit) : !Contains(shape, from))
                continue;
            nearest = hit;
            isHit = true;
        }
        if (isHit)
            hits.push_back({collider, from + way * nearest.distance, nearest.normal, nearest.distance});
    }
    SortHits(hits);
    // Cut only after sorting: the colliders arrive in no order of distance, so an earlier cut
    // could lose the nearest.
    if (hits.size() > most) hits.resize(most);
}

// Leaves the caller's hit as it was when nothing is struck.
bool Bodies::TryRayCast(Vector2 from, Vector2 direction, float length, RayHit& hit,
                        const ColliderFilter& filter) {
    ScratchList<RayHit> hits;
    RayCast(from, direction, length, *hits, filter, 1);
    if (hits->empty()) return false;
    hit = hits[0];
    return true;
}

// An empty direction makes RayCast test the point alone, and its sorted order is kept.
void Bodies::CollectAt(Vector2 point, std::vector<Collider*>& found, const ColliderFilter& filter) {
    ScratchList<RayHit> hits;
    RayCast(point, {}, 0, *hits, filter);
    found.clear();
    for (const RayHit& hit : hits) found.push_back(hit.collider);
}

void Bodies::OverlapCircle(Vector2 center, float radius, std::vector<Collider*>& found,
                           const ColliderFilter& filter) {
    Overlap(ConvexShape::Disc(center, std::max(0.0f, radius)), found, filter);
}

void Bodies::OverlapBox(Vector2 center, Vector2 size, float degrees, std::vector<Collider*>& found,
                        const ColliderFilter& filter) {
    const ShapePlace turned =
        ShapePlace::Of(Matrix4::FromTransform(center, Quaternion::FromZ(degrees), {1, 1, 1}));
    // The sign of a size doesn't matter: {-2, 1} gives the same half {1, 0.5} as {2, 1}. The
    // corners then go round in order, as neighbours in the list form the sides.
    const Vector2 half{std::abs(size.x) / 2, std::abs(size.y) / 2};
    ConvexShape box;
    box.count = 4;
    box.corners = {turned.Point(-half), turned.Point({half.x, -half.y}), turned.Point(half),
                   turned.Point({-half.x, half.y})};
    Overlap(box, found, filter);
}

void Bodies::Overlap(const ConvexShape& area, std::vector<Collider*>& found, const ColliderFilter& filter) {
    CollectNear(BoxAround(area), found, filter);
    // Touching counts as overlapping, hence a distance of 0 stays in. A collider without shapes
    // drops out, because none_of is true for an empty range.
    std::erase_if(found, [&](const Collider* collider) {
        const ShapePlace place = space_->PlacementOf(collider->host_);
        return std::none_of(
            collider->shapes_.begin(), collider->shapes_.end(),
            [&](const ConvexShape& shape) { return DistanceBetween(area, Placed(shape, place)) <= 0; });
    });
    // By id, so that the result doesn't depend on how the library's search happens to run.
    std::sort(found.begin(), found.end(),
              [](const Collider* a, const Collider* b) { return a->InstanceId() < b->InstanceId(); });
}

}  // namespace engine
