/*
 * Spans lasers for each registered hub gene and hurts the enemies near them. The service passes
 * its Tick to one binding per hub, which gathers nodes from the gene's links, works out how many
 * damage ticks are due and emits lines, either among guns and their phantoms or from guns to acid
 * pools. Emitting a line shows a pooled visual, then searches for enemies along it once per due
 * tick. Lines that a frame does not emit go back to the pool. A hit can lead back into the service
 * and dispose of the running binding, so disposed_ is asked again between steps.
 */
#include "mechanics/genes/gene_laser_network_service.h"

#include "combat/content/genes/gene_runtime_configurations.h"
#include "combat/statuses/toxic_acid_pool_registry.h"
#include "core/pools/object_pool.h"
#include "engine/base/exact_math.h"
#include "engine/base/numbers.h"
#include "engine/base/random.h"
#include "engine/content/assets.h"
#include "engine/scene/world.h"
#include "field/bullets/explosion.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/maps/special_terrain_tiles.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "mechanics/towers/guard_tower_runtime_query.h"
#include "presentation/effects/pooled_laser_line_visual.h"
#include "run/waves/spawn_manager.h"

#include <map>

namespace game {

namespace {

// How near an enemy must come to a laser. Those between guns run inside the guns, so they reach as far as to
// the skin of whoever stands before one and hacks at it.
constexpr float kHitRadius = 0.65f, kReachBeforeGuns = 1.05f;

// A product that is not finite gives 0 and a negative one is raised to 0, so callers need only
// test for small values. An attack of 40 at 25 percent gives 10.
std::int32_t PercentOf(float amount, float percent) {
    const float share = amount * percent * 0.01f;
    return std::isfinite(share) ? std::max(0, RoundToInt(share)) : 0;
}

float AttackOf(const TowerBase& tower) {
    return std::max(0.0f, tower.ReadPropertyValue(EUnitProperty::Atk));
}

// The enemies of one frame, sorted from left to right, so that a laser asks only those near it.
class LaserCandidateIndex {
public:
    // Null entries are left out, but each point keeps its place in the given list, so the results
    // of Query fit that same list and no other. Positions are copied, so the index is stale as
    // soon as an enemy moves.
    void Build(const std::vector<Ref<EnemyBase>>& enemies) {
        points_.clear();
        widest_ = 0;
        for (std::size_t index = 0; index < enemies.size(); ++index) {
            if (!enemies[index]) continue;
            points_.push_back({index, enemies[index]->Transform().Position().XY()});
            widest_ = std::max(widest_, enemies[index]->BodyRadius());
        }
        std::ranges::sort(points_, {}, &Point::X);
    }

    // Those in the box around the segment, by their place in the list.
    void Query(Vector2 from, Vector2 to, float radius, std::vector<std::size_t>& results) const {
        results.clear();
        const auto [left, right] = std::minmax(from.x, to.x);
        const auto [bottom, top] = std::minmax(from.y, to.y);
        // The order by x lets the walk start at the first point in range and stop at the first one
        // beyond it, while y is merely filtered. For a segment from x 2 to 6 and a radius of 1, it
        // walks the points from x 1 to 7.
        for (auto point = std::ranges::lower_bound(points_, left - radius, {}, &Point::X);
             point != points_.end() && point->X() <= right + radius; ++point)
            if (point->position.y >= bottom - radius && point->position.y <= top + radius)
                results.push_back(point->index);
        // Back into list order, since HurtAlong takes its first match as the place from which it
        // goes on through the list.
        std::ranges::sort(results);
    }

    // The radius of the thickest of them.
    float Widest() const { return widest_; }

private:
    struct Point {
        std::size_t index = 0;
        Vector2 position;

        float X() const { return position.x; }
    };

    std::vector<Point> points_;
    float widest_ = 0;
};

}  // namespace

// The templates of its lines, and of what they set off.
struct GeneLaserNetworkResource {
    Ref<SceneObject> line, explosion;

    void Prepare(bool requiresExplosion) {
        line = Load<SceneObject>("Prefabs/Effect/LaserLine");
        if (requiresExplosion) explosion = Load<SceneObject>("Prefabs/Bullet/Bullet_Explosion");
    }
};

// The lasers of one hub. Its nodes are found anew in every frame.
class GeneLaserNetworkBinding {
public:
    // isBog_ reads rule_ after the move, which works because rule_ is declared before it. The
    // registry is held by reference and must outlive the binding.
    GeneLaserNetworkBinding(GeneBase& gene, GeneLaserNetworkConfiguration configuration,
                            const ToxicAcidPoolRegistry& toxicAcidPools)
        : gene_(&gene),
          rule_(std::move(configuration)),
          isBog_(rule_.maximumPools > 0),
          toxicAcidPools_(toxicAcidPools) {
        // Tick divides by the interval, so it must not be 0.
        rule_.interval = std::max(0.01f, rule_.interval);
        resources_.Prepare(rule_.explosionChance > 0);
    }

    void Tick(float deltaSeconds) {
        if (disposed_) return;
        // Every line starts the frame unmarked. ShowLine marks those still wanted, and
        // RecycleLines takes the rest, which also clears the lines when the gene dies or the nodes
        // no longer suffice.
        for (auto& [key, line] : lines_) line.isEmitted = false;
        if (gene_ && !gene_->IsDead() && rule_.damagePercent > 0 && CollectNodes()) {
            elapsed_ += deltaSeconds;
            // The remainder is carried over, so damage does not depend on the frame rate. With an
            // interval of 0.5, an elapsed time of 1.1 gives 2 ticks and leaves 0.1.
            const std::int32_t ticks = FloorToInt(elapsed_ / rule_.interval);
            elapsed_ -= rule_.interval * static_cast<float>(ticks);
            // The multiplier raises the number of hits, not the damage of one. When no tick is due
            // this is 0, and the lines are shown without hurting anyone.
            ticks_ = MultiplySaturating(ticks, SnowAmplifierTiles::GetMultiplier(&gene_->Object()));
            isIndexReady_ = hasHit_ = false;
            isBog_ ? EmitBogForm() : EmitTowerForm();
        }
        RecycleLines(false);
    }

    // May be called from within a hit of this very binding. The flag is set first, so the loops
    // that are still running stop and Emit adds no new line after the recycling.
    void Dispose() {
        disposed_ = true;
        RecycleLines(true);
    }

private:
    struct Node {
        // For a phantom this is its owner, for a pool the gun that aims at it, so a line that
        // starts at a phantom still has a tower behind it.
        Ref<TowerBase> Tower;
        Vector2 Position;
        // Of the tower's object, a phantom or a pool.
        std::int32_t Id = 0;
    };
    struct Line {
        PooledLaserLineVisual visual;
        bool isEmitted = false;
    };

    // Whether there is anything to join.
    bool CollectNodes() {
        // The tower form needs two nodes, which may be one gun and its own phantom. The bog form
        // needs at least one gun and one pool.
        nodes_.clear();
        towerCount_ = 0;
        attackSum_ = 0;
        for (const Ref<ILinkable>& link : gene_->links) {
            const SceneObject* object = link ? link->GetSceneObject() : nullptr;
            TowerBase* tower = object ? object->TryGet<TowerBase>() : nullptr;
            // In the tower form the tower must hold the link as well as the gene; the bog form is
            // content with the gene's side.
            if (!tower || !tower->UnitState() || !GuardTowerRules::IsLinkableWeaponTower(tower) ||
                (!isBog_ && !tower->HasLink(gene_.Get())) || LinkEffectReach::IsCutOffFromGenes(object))
                continue;
            // Phantoms add to neither the count nor the sum, so they do not shift the mean attack
            // that EmitTowerForm uses.
            ++towerCount_;
            attackSum_ += AttackOf(*tower);
            nodes_.push_back({tower, GuardTowerRuntimeQuery::GetTowerPosition(tower), object->InstanceId()});
            if (isBog_) continue;
            phantoms_.clear();
            GuardTowerRuntimeQuery::AppendActiveShadowPhantomSnapshots(tower, phantoms_);
            for (const GuardShadowPhantomSnapshot& phantom : phantoms_)
                if (phantom.InstanceId != 0) nodes_.push_back({tower, phantom.Position, phantom.InstanceId});
        }
        if (!isBog_) return nodes_.size() >= 2;
        pools_.clear();
        if (rule_.maximumPools > 0) toxicAcidPools_.AppendActivePools(pools_, rule_.maximumPools);
        return !nodes_.empty() && !pools_.empty();
    }

    // Every gun is joined to every pool, and each line hurts by its own gun's attack rather than
    // by a mean. Three guns and two pools give six lines.
    void EmitBogForm() {
        for (const Node& gun : nodes_) {
            if (!gun.Tower || !gun.Tower->UnitState()) continue;
            const std::int32_t damage = PercentOf(AttackOf(*gun.Tower), rule_.damagePercent);
            for (const ToxicAcidPoolSnapshot& pool : pools_)
                Emit(gun, {gun.Tower, pool.Position, pool.InstanceId}, damage);
        }
    }

    // Towers alone are joined each to each. With phantoms there would be too many lines, so they form a ring.
    void EmitTowerForm() {
        // The count cannot be 0 here, since CollectNodes asks for two nodes and phantoms are added
        // only after their tower.
        const std::int32_t damage =
            PercentOf(attackSum_ / static_cast<float>(towerCount_), rule_.damagePercent);
        const std::size_t count = nodes_.size();
        // Two nodes are handled here even if one is a phantom, because a ring of two would emit
        // the same line twice and double its damage.
        if (count == towerCount_ || count == 2) {
            for (std::size_t first = 0; first < count; ++first)
                for (std::size_t second = first + 1; second < count; ++second)
                    Emit(nodes_[first], nodes_[second], damage);
            return;
        }
        Vector2 center;
        for (const Node& node : nodes_) center += node.Position / static_cast<float>(count);
        // Sorting by the angle around the center makes neighbours in the list neighbours in the
        // ring. Distance and id settle equal angles, so the order stays the same from frame to
        // frame. Three guns with two phantoms give 5 lines this way instead of 10.
        std::ranges::sort(nodes_, {}, [&](const Node& node) {
            const Vector2 offset = node.Position - center;
            return std::tuple(exact::Atan2(offset.y, offset.x), offset.Length(), node.Id);
        });
        for (std::size_t index = 0; index < count; ++index)
            Emit(nodes_[index], nodes_[(index + 1) % count], damage);
    }

    // Ends that nearly coincide are refused, which also keeps FindHitPoint from dividing by a
    // length of 0. The visual comes before the damage checks, so a line too weak to hurt is still
    // seen.
    void Emit(const Node& from, const Node& to, std::int32_t damage) {
        if (disposed_ || (to.Position - from.Position).Length() <= 0.01f) return;
        ShowLine(from, to);
        if (damage < 1 || !SpawnManager::TryGetExisting()) return;
        for (std::int32_t tick = 0; tick < ticks_ && !disposed_; ++tick) HurtAlong(from, to, damage);
    }

    void ShowLine(const Node& from, const Node& to) {
        // The key ignores direction, so a line keeps its visual when the ring's order turns
        // around: ids 9 and 4 give (4, 9) either way.
        const std::pair<std::int32_t, std::int32_t> key = std::minmax(from.Id, to.Id);
        auto line = lines_.find(key);
        if (line == lines_.end()) {
            ObjectPool* pool = resources_.line ? ObjectPool::Instance() : nullptr;
            // Without a pool or a template there is just no visual; Emit goes on to the damage.
            if (!pool) return;
            line =
                lines_.emplace(key, Line{PooledLaserLineVisual(pool->GetObject(resources_.line.Get(), true))})
                    .first;
        }
        line->second.isEmitted = true;
        line->second.visual.Show(from.Position, to.Position);
    }

    void RecycleLines(bool all) {
        for (auto line = lines_.begin(); line != lines_.end();) {
            if (line->second.isEmitted && !all) {
                ++line;
                continue;
            }
            if (SceneObject* object = line->second.visual.Object()) {
                line->second.visual.PrepareForPool();
                // The pool may already be gone, in which case the object is destroyed in its own
                // world.
                if (ObjectPool* pool = ObjectPool::TryGetExisting())
                    pool->PushObject(object);
                else
                    object->World().Destroy(*object);
            }
            line = lines_.erase(line);
        }
    }

    // A hit may kill, move or spawn enemies. From the frame's first one on, the index is stale and all are
    // asked.
    void HurtAlong(const Node& from, const Node& to, std::int32_t damage) {
        // The list is copied into a member, so enemies that spawn or vanish during a hit do not
        // disturb the loop below. Until the first hit, one copy and one index serve all lines and
        // ticks of the frame.
        if (hasHit_ || !isIndexReady_) enemies_ = SpawnManager::Instance()->EnemyList();
        std::size_t next = 0;
        if (!hasHit_) {
            if (!std::exchange(isIndexReady_, true)) enemyIndex_.Build(enemies_);
            // In the tower form reach grows with the enemy's body, so the box is widened by the
            // thickest body to miss no one. FindHitPoint then judges each candidate by its own
            // radius.
            enemyIndex_.Query(from.Position, to.Position,
                              isBog_ ? kHitRadius : kReachBeforeGuns + enemyIndex_.Widest(), candidates_);
            const auto first = std::ranges::find_if(candidates_, [&](std::size_t index) {
                return FindHitPoint(enemies_[index].Get(), from, to).has_value();
            });
            if (first == candidates_.end()) return;
            next = *first;
        }
        // From the first match on, the whole rest of the list is tested, not just the candidates,
        // since a hit may have pushed others into the line.
        for (; next < enemies_.size() && !disposed_; ++next) {
            const std::optional<Vector2> point = FindHitPoint(enemies_[next].Get(), from, to);
            if (!point) continue;
            hasHit_ = true;
            ApplyDamage(*enemies_[next], from, *point, damage);
            TryExplode(from, *point, damage);
        }
    }

    // The enemy's position is projected onto the line and clamped to its ends. For a line from (0,
    // 0) to (4, 0) and an enemy at (5, 1), the factor 1.25 becomes 1, the nearest point is (4, 0)
    // and the distance about 1.41. With a body radius of 0.4 the tower form reaches 1.45 and hits,
    // while the bog form reaches 0.65 and misses.
    std::optional<Vector2> FindHitPoint(const EnemyBase* enemy, const Node& from, const Node& to) const {
        if (!enemy || enemy->IsDead() || !enemy->Object().IsActive() || !from.Tower ||
            enemy->StandPoint() == from.Tower->StandPoint())
            return std::nullopt;
        const Vector2 position = enemy->Transform().Position().XY(), along = to.Position - from.Position;
        const Vector2 nearest =
            from.Position + along * Clamp01(Dot(position - from.Position, along) / Dot(along, along));
        const float reach = isBog_ ? kHitRadius : kReachBeforeGuns + enemy->BodyRadius();
        if ((position - nearest).Length() > reach) return std::nullopt;
        return nearest;
    }

    void ApplyDamage(EnemyBase& enemy, const Node& from, Vector2 point, std::int32_t damage) const {
        DamageInfo hit;
        hit.damage = damage;
        hit.CriHitDamage = 1;
        hit.sourceID = rule_.contentId;
        // A tower form without explosions names the gene as the source object; the other forms
        // name the gun. FindHitPoint has just made sure that the gun exists.
        const bool isPlain = !isBog_ && !resources_.explosion;
        hit.sourceObj = isPlain && gene_ ? &gene_->Object() : &from.Tower->Object();
        hit.sourceKind = isBog_ ? DamageSourceKind::Bullet : DamageSourceKind::Seed;
        if (isBog_) {
            hit.sourceTower = from.Tower;
            hit.damageType = from.Tower->GetResolvedBulletDamageType();
        }
        hit.dir = (enemy.Transform().Position().XY() - from.Position).Normalized();
        hit.hitObj = hit.targetObj = &enemy.Object();
        hit.hitPosition = Vector3(point);
        hit.isDotDamage = true;
        enemy.TakeCombatDamage(hit);
    }

    // Runs after the damage, which may have removed the gun, so the gun is asked for again. The
    // blast takes its share of the line's damage: 50 at 30 percent gives 15, and a share that
    // rounds to 0 spawns nothing.
    void TryExplode(const Node& from, Vector2 point, std::int32_t damage) const {
        if (!resources_.explosion || !from.Tower || !Random::Shared().Chance(100 * rule_.explosionChance))
            return;
        const std::int32_t share = PercentOf(static_cast<float>(damage), rule_.explosionDamagePercent);
        if (share == 0) return;
        BulletInfo info{.sourceID = rule_.contentId};
        AreaBulletSpawn explosion =
            Explosion::Make(from.Tower.Get(), nullptr, rule_.explosionRadius, share).ToArea(info);
        explosion.objectTemplate = resources_.explosion.Get();
        explosion.position = Vector3(point);
        BulletRuntimeSpawnUtility::SpawnAreaBullet(explosion);
    }

    Ref<GeneBase> gene_;
    GeneLaserNetworkConfiguration rule_;
    bool isBog_;
    const ToxicAcidPoolRegistry& toxicAcidPools_;
    GeneLaserNetworkResource resources_;
    // By the ids of their two ends, the smaller first.
    std::map<std::pair<std::int32_t, std::int32_t>, Line> lines_;
    // Since the last damage.
    float elapsed_ = 0;
    bool disposed_ = false;

    // ---- of this frame
    std::vector<Node> nodes_;
    std::size_t towerCount_ = 0;
    float attackSum_ = 0;
    std::int32_t ticks_ = 0;
    std::vector<GuardShadowPhantomSnapshot> phantoms_;
    std::vector<ToxicAcidPoolSnapshot> pools_;
    std::vector<Ref<EnemyBase>> enemies_;
    LaserCandidateIndex enemyIndex_;
    std::vector<std::size_t> candidates_;
    bool isIndexReady_ = false;
    bool hasHit_ = false;
};

bool GeneLaserNetworkService::Supports(std::string_view contentId) {
    return GeneLaserNetworkConfiguration::Table().TryFindRow(contentId, 0);
}

// A hub that registers again gets a fresh binding, and the old one is disposed of first so that
// its lines do not stay behind. A refused call leaves an existing binding as it is.
void GeneLaserNetworkService::Register(GeneBase* gene, const GeneLaserNetworkConfiguration& configuration) {
    if (disposed_ || !gene || !Supports(configuration.contentId)) return;
    const std::int32_t id = gene->Object().InstanceId();
    Remove(id);
    networks_.InsertOrAssign(
        id, std::make_shared<GeneLaserNetworkBinding>(*gene, configuration, toxicAcidPools_));
}

void GeneLaserNetworkService::Remove(std::int32_t objectId) {
    if (!networks_.Contains(objectId)) return;
    // This copy of the pointer keeps the binding alive after it has left the map, so that Dispose
    // can still run on it.
    const auto network = networks_.At(objectId);
    networks_.Remove(objectId);
    network->Dispose();
}

// A hit may register or remove hubs, so the loop runs over a copy. A binding removed on the way
// stays alive in the buffer and returns at once from its Tick; one added on the way starts with
// the next call.
void GeneLaserNetworkService::Tick(float deltaSeconds) {
    tickBuffer_.clear();
    for (const auto& [id, network] : networks_) tickBuffer_.push_back(network);
    for (const auto& network : tickBuffer_) network->Tick(deltaSeconds);
}

void GeneLaserNetworkService::Clear() {
    while (!networks_.empty()) Remove(networks_.begin()->first);
}

void GeneLaserNetworkService::Dispose() {
    // Set before clearing, so that Register refuses newcomers from here on.
    disposed_ = true;
    Clear();
}

}  // namespace game
