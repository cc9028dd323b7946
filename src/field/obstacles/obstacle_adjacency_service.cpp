/*
 * Turns the field's live obstacles into bonuses, flags and damage ranges for the units beside
 * them. A refresh rebuilds the biome targets first, then takes back the aetherium and magic stone
 * bonuses and works them out again from the bindings it is given. That order matters: the attack
 * that magic stones share must already hold the bush and remains bonuses, but not an earlier
 * share. Bonuses go through one attribute service under fixed source keys, while tags, tracking
 * and damage reduction are looked up in the targets when asked for.
 */
#include "field/obstacles/obstacle_adjacency_service.h"

#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/session/combat_session.h"
#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "engine/base/scope_exit.h"
#include "field/entities/obstacle_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/obstacle_ids.h"
#include "field/obstacles/obstacle_placement_rules.h"
#include "field/obstacles/obstacle_runtime_binding.h"
#include "run/loop/level_manager.h"
#include "skills/skill_utils.h"

#include <algorithm>
#include <limits>

namespace game {
namespace {

// One kind of bonus that obstacles give.
struct ObstacleBonus {
    // Remove is told only the unit and this key, so two kinds of bonus must not share one.
    std::string_view sourceKey;
    EUnitProperty property;
    EPropertyBonusType type;
    std::string_view ruleId, instanceKey, contentId;
};

using enum EPropertyBonusType;
constexpr ObstacleBonus kAetheriumRange{
    "Obstacle.Aetherium.Range", EUnitProperty::AttackRange, Percent, "Obstacle.Aetherium", "Range",
    "Obstacle.Aetherium"};
constexpr ObstacleBonus kAetheriumSpeed{
    "Obstacle.Aetherium.Speed", EUnitProperty::BulletSpeed, Percent, "Obstacle.Aetherium", "Speed",
    "Obstacle.Aetherium"};
constexpr ObstacleBonus kMagicStoneAttack{"Obstacle.MagicStone", EUnitProperty::Atk, AddValue,
                                          "Obstacle.MagicStone", "SharedAttack",     "Obstacle.MagicStone"};
constexpr ObstacleBonus kBushAttack{"Obstacle.Bush.Attack", EUnitProperty::Atk, Percent,
                                    "Obstacle.Bush",        "Attack",           "O_Bush"};
constexpr ObstacleBonus kRemainsAttack{"Obstacle.Remains.Attack", EUnitProperty::Atk, AddValue,
                                       "Obstacle.Remains",        "Attack",           "O_Remains"};

// Bullets must still arrive, and attack can't go below nothing.
constexpr float kMostSpeedPenalty = 75, kMostAttackPenalty = 100;

// A value of 0 takes the bonus away.
void Set(AttributeContributionService& attributes, const Component& unit, const ObstacleBonus& bonus,
         float value, std::span<const AttributeDependencyInput> inputs = {}) {
    // A penalty of 0 arrives here as -0.0, which also equals 0, so it is removed too.
    if (value == 0) return attributes.Remove(&unit.Object(), bonus.sourceKey);
    const AttributeSourceIdentityPtr identity =
        AttributeSourceIdentity::Create({.ruleId = bonus.ruleId,
                                         .instanceKey = bonus.instanceKey,
                                         .originalUnit = {},
                                         .runSourceId = "Field.Obstacles",
                                         .contentId = bonus.contentId,
                                         .contentVersion = "1"});
    attributes.Set(&unit.Object(), bonus.sourceKey, bonus.property, bonus.type, value, {}, identity, inputs);
}

// The towers, or towers and genes, that stand beside the obstacle and take part in play.
template <class Item>
std::vector<Item*> NeighborsOf(const ObstacleRuntimeBinding& binding) {
    std::vector<Item*> items;
    // The obstacle is read without a check, so callers must have asked IsLive first.
    for (const GridUnit* unit : ObstaclePlacementRules::FindNeighbors(binding.Obstacle()->gridUnit.Get()))
        if (Item* item = unit->TryGet<Item>(); item && !item->IsDead() && item->UnitState())
            items.push_back(item);
    return items;
}

bool IsDragon(const FieldItem& item) {
    return item.gridUnit && item.gridUnit->UnitType() == GridUnitType::Basement;
}

// Anything that is no tower fails the cast and counts as not attacking, just like walls and the
// dragon.
bool IsAttackingTower(FieldItem& item) {
    auto* tower = dynamic_cast<TowerBase*>(&item);
    return tower && !IsDragon(item) && !SkillUtils::IsWallTower(tower);
}

// Names an obstacle by its kind and place, which stay the same when a run is continued.
std::string FieldKeyOf(const ObstacleRuntimeBinding& binding) {
    // The grid must exist by now; Refresh returns before it needs a key if there is none. An
    // aetherium on cell 3,4 becomes "O_Aetherium@3,4", which tells two obstacles of one kind
    // apart.
    const Vector2 pivot = binding.Obstacle()->gridUnit->CellsGroup()->Pivot();
    const Vector2Int cell = GridMapManager::TryGetExisting()->WorldPosToGridPos(pivot);
    return Format("{0}@{1},{2}", binding.Id(), cell.x, cell.y);
}

bool AreChangesQueued() {
    // Without a session or a world this is false, and the refresh goes on.
    const CombatSession* session = LevelManager::CurrentSession();
    return session && session->World() && !session->World()->IsAtSafePoint();
}

// Groups that share a tower become one.
std::vector<std::vector<Ref<TowerBase>>> JoinGroups(const std::vector<std::vector<Ref<TowerBase>>>& groups) {
    // Each network grows breadth-first: a tower in it pulls in the groups that hold it. The groups
    // {A, B}, {B, C} and {D} become {A, B, C} and {D}.
    std::vector<std::vector<Ref<TowerBase>>> networks;
    OrderedSet<Ref<TowerBase>> visited;
    for (const auto& start : groups) {
        // Testing the first tower is enough, because groups are taken in whole: if one tower of a
        // group was visited, so were the others.
        if (start.empty() || !visited.Add(start.front())) continue;
        auto& network = networks.emplace_back(1, start.front());
        // The network grows while it is walked. It is read by index because push_back may move its
        // elements.
        for (std::size_t next = 0; next < network.size(); ++next)
            for (const auto& group : groups) {
                if (std::ranges::find(group, network[next]) == group.end()) continue;
                for (const Ref<TowerBase>& tower : group)
                    if (visited.Add(tower)) network.push_back(tower);
            }
    }
    return networks;
}

}  // namespace

void BiomeObstacleAdjacency::Refresh(std::span<const ObstacleBindingPtr> bindings) {
    // The old targets are set aside so that units which have lost their last such obstacle can be
    // found and relieved below.
    const OrderedMap<std::int32_t, Target> before = std::exchange(targets, {});
    for (const ObstacleBindingPtr& binding : bindings) {
        const bool isBush = binding->IsLive(ObstacleIds::kBush),
                   isRemains = binding->IsLive(ObstacleIds::kRemains);
        const bool isSeeker = binding->IsLive(ObstacleIds::kSeekerCrystal);
        const bool isClay = binding->IsLive(ObstacleIds::kUniversalClay);
        if (!isBush && !isRemains && !isSeeker && !isClay) continue;
        const BiomeObstacleConfiguration& values = binding->Configuration().biome;
        for (FieldItem* item : NeighborsOf<FieldItem>(*binding)) {
            const std::int32_t key = item->Object().InstanceId();
            // Several obstacles beside one unit share a single target, and their values add up in
            // it.
            targets.TryAdd(key, Target{.Host = item, .State = item->BoundUnitState()});
            Target& target = *targets.Find(key);
            if (isBush) {
                target.Reduction = AddSaturating(target.Reduction, values.damageReduction);
                target.AttackPenalty += values.attackPenalty;
            }
            // Walls, genes and the dragon gain nothing from remains or seeker crystals, but bushes
            // and clay do count for them.
            if (isRemains && IsAttackingTower(*item)) target.AttackBonus += values.attackBonus;
            target.Tracking |= isSeeker && IsAttackingTower(*item);
            target.Universal |= isClay;
        }
    }
    // The target passed here has 0 for both attack values, which makes Apply remove both bonuses.
    for (const auto& [key, target] : before)
        if (!targets.Contains(key)) Apply({.Host = target.Host, .State = {}});
    for (const auto& [key, target] : targets) Apply(target);
}

void BiomeObstacleAdjacency::Apply(const Target& target) {
    // Genes and the dragon keep their damage reduction and flags in the target, but their attack
    // is left alone.
    if (!target.Host.As<TowerBase>() || IsDragon(*target.Host)) return;
    // Penalties are summed without a limit and capped only here: two bushes of 60 percent make
    // 120, which is set as -100.
    Set(attributes, *target.Host, kBushAttack, -std::min(kMostAttackPenalty, target.AttackPenalty));
    Set(attributes, *target.Host, kRemainsAttack, target.AttackBonus);
}

// A target stays in the map until the next refresh, so it is checked at each question. It counts
// only while its host still has the state it was recorded with and that state belongs to the
// field.
const BiomeObstacleAdjacency::Target* BiomeObstacleAdjacency::TryGetTarget(const SceneObject* unit) const {
    const Target* target = unit ? targets.Find(unit->InstanceId()) : nullptr;
    const UnitState* state = target && target->Host ? target->Host->UnitState() : nullptr;
    return state && state == target->State.lock().get() && state->Context() == UnitContext::Field ? target
                                                                                                  : nullptr;
}

bool BiomeObstacleAdjacency::HasUniversalTags(const SceneObject* unit) const {
    const Target* target = TryGetTarget(unit);
    return target && target->Universal;
}

bool BiomeObstacleAdjacency::HasSeekerTracking(const SceneObject* unit) const {
    const Target* target = TryGetTarget(unit);
    return target && target->Tracking;
}

// False doesn't mean that the hit is unchanged: it may have been made smaller without being
// absorbed.
bool BiomeObstacleAdjacency::ReduceIncomingDamage(const SceneObject* unit, DamageInfo& hit) const {
    const Target* target = TryGetTarget(unit);
    return target && ApplyDamageReduction(hit, target->Reduction);
}

bool BiomeObstacleAdjacency::ApplyDamageReduction(DamageInfo& hit, std::int32_t reduction) {
    // A hit that already deals nothing isn't counted as absorbed.
    if (reduction <= 0 || hit.damage <= 0) return false;
    // With a reduction of 4, a hit of 10 becomes 6 and the result is false; a hit of 3 becomes 0
    // and the result is true.
    hit.damage = std::max(0, hit.damage - reduction);
    if (hit.damage == 0) hit.showZeroDamageText = true;
    return hit.damage == 0;
}

ObstacleAdjacencyService::ObstacleAdjacencyService(AttributeContributionService& attributes,
                                                   std::function<void()> requestRefresh)
    : attributeContributions(attributes), biome(attributes), refreshRequested(std::move(requestRefresh)) {}

void ObstacleAdjacencyService::Refresh(std::vector<ObstacleBindingPtr> bindings) {
    // A nested call returns before the guard below exists, so it can't reset the flag of the
    // refresh that is still running.
    if (std::exchange(refreshing, true)) return;
    const ScopeExit done([&] { refreshing = false; });
    // This runs even when the rest is put off, and before attacks are averaged, so that bush and
    // remains bonuses are part of the average.
    biome.Refresh(bindings);
    // Dropped before the early return below, since the neighbours may have changed even if the
    // bonuses must wait.
    wineNeighbors.clear();
    // A queued change would still be in the attacks that are averaged, and would be announced only after
    // this refresh has ended: it would ask for the next one, and so on without end.
    isRefreshOwed_ = AreChangesQueued();
    // The contributions of the previous refresh stay in force until the owed one is made.
    if (isRefreshOwed_) return;
    // Old shares must be gone before attacks are read. Towers of 10 and 20 that were both evened
    // out to 15 would otherwise show no difference, and their bonuses would be removed.
    ClearContributions();
    if (!GridMapManager::TryGetExisting()) return;

    // After this only two kinds are left, so the loop below can take whatever isn't an aetherium
    // for a magic stone.
    std::erase_if(bindings, [](const ObstacleBindingPtr& binding) {
        return !binding->IsLive(ObstacleIds::kAetherium) && !binding->IsLive(ObstacleIds::kMagicStone);
    });
    // A fixed order makes the float sums and the lists of inputs independent of the order in which
    // the bindings arrive.
    std::ranges::sort(bindings, {}, [](const ObstacleBindingPtr& binding) { return FieldKeyOf(*binding); });
    std::vector<Towers> groups;
    for (const ObstacleBindingPtr& binding : bindings) {
        if (binding->Id() == ObstacleIds::kAetherium)
            AddAetherium(*binding);
        else
            groups.push_back(AddMagicStone(*binding));
    }
    // Towers that stand only beside a magic stone are in this map too. Their sums are 0, so
    // nothing is set for them.
    for (const auto& [tower, sums] : contributions) {
        Set(attributeContributions, *tower, kAetheriumRange, sums.Range, sums.Inputs);
        // Two aetheriums with a penalty of 40 each make 80, which is cut to -75.
        Set(attributeContributions, *tower, kAetheriumSpeed, -std::min(kMostSpeedPenalty, sums.SpeedPenalty),
            sums.Inputs);
    }
    // Stones with a common tower are joined first, so that each tower is averaged once and with
    // everyone it is linked to.
    for (Towers& network : JoinGroups(groups)) ShareAttack(std::move(network));
}

void ObstacleAdjacencyService::Clear() {
    // Set by hand so that a Refresh called while the bonuses are being removed is turned away.
    refreshing = true;
    const ScopeExit done([&] { refreshing = isRefreshOwed_ = false; });
    biome.Clear();
    wineNeighbors.clear();
    ClearContributions();
}

void ObstacleAdjacencyService::ClearContributions() {
    // Unsubscribing comes first, or taking away the attack bonus would itself ask for a refresh.
    attackChanges_.Clear();
    CombatCleanupBatch batch;
    // The map is emptied before the first removal, so nothing that runs meanwhile finds the old
    // sums in it.
    for (const auto& entry : std::exchange(contributions, {})) {
        const auto& [key, sums] = entry;
        const TowerBase* tower = key.Get();
        // The bush and remains bonuses are missing here because BiomeObstacleAdjacency takes care
        // of those itself.
        for (const ObstacleBonus* bonus : {&kAetheriumRange, &kAetheriumSpeed, &kMagicStoneAttack})
            if (tower) batch.Run([&] { Set(attributeContributions, *tower, *bonus, 0); });
    }
    batch.ThrowIfFailed();
}

ObstacleAdjacencyService::TowerContribution& ObstacleAdjacencyService::ContributionOf(TowerBase& tower) {
    // TryAdd succeeds only for a tower that is new to this refresh, so a tower beside several
    // obstacles is subscribed once.
    if (contributions.TryAdd(Ref(tower), TowerContribution()))
        attackChanges_ += tower.UnitPropertyChanged.Subscribe(this, [this](EUnitProperty property, float) {
            if (property == EUnitProperty::Atk) refreshRequested();
        });
    return *contributions.Find(Ref(tower));
}

void ObstacleAdjacencyService::AddAetherium(const ObstacleRuntimeBinding& binding) {
    const ObstacleRuntimeConfiguration& values = binding.Configuration();
    const std::string key = FieldKeyOf(binding);
    // Walls and the dragon are not left out here, unlike with magic stones.
    for (TowerBase* tower : NeighborsOf<TowerBase>(binding)) {
        TowerContribution& sums = ContributionOf(*tower);
        // A negative setting counts as 0, so an aetherium can't shorten the range or speed up
        // bullets.
        sums.Range += std::max(0.0f, values.aetheriumRangeBonus);
        sums.SpeedPenalty += std::max(0.0f, values.aetheriumSpeedPenalty);
        sums.Inputs.emplace_back(UnitId(), InternedText(key + "/Range"), 0,
                                 GameplayModifierValue::FromFloat(values.aetheriumRangeBonus));
        sums.Inputs.emplace_back(UnitId(), InternedText(key + "/SpeedPenalty"), 0,
                                 GameplayModifierValue::FromFloat(values.aetheriumSpeedPenalty));
    }
}

// Records the stone on each attacking tower beside it and returns those towers. The group may be
// empty, which JoinGroups skips. A lone tower is its own average and gets no bonus.
ObstacleAdjacencyService::Towers ObstacleAdjacencyService::AddMagicStone(
    const ObstacleRuntimeBinding& binding) {
    Towers group;
    for (TowerBase* tower : NeighborsOf<TowerBase>(binding)) {
        if (!IsAttackingTower(*tower)) continue;
        group.emplace_back(tower);
        ContributionOf(*tower).magicStoneInputs.emplace_back(UnitId(), InternedText(FieldKeyOf(binding)), 0,
                                                             GameplayModifierValue::FromInteger(1));
    }
    return group;
}

// Summed in the order of their ids, so that the average is the same to the last bit after a reload.
void ObstacleAdjacencyService::ShareAttack(Towers network) {
    std::ranges::sort(network, {},
                      [](const Ref<TowerBase>& tower) { return tower->UnitState()->Id().ToString(); });
    std::vector<float> attacks;
    std::vector<AttributeDependencyInput> inputs;
    float sum = 0;
    // All attacks are read before the first bonus is set, since a bonus set in between would
    // distort the rest of the sum.
    for (const Ref<TowerBase>& tower : network) {
        sum += attacks.emplace_back(tower->ReadPropertyValue(EUnitProperty::Atk));
        inputs.emplace_back(tower->UnitState()->Id(), InternedText("Attack.BeforeMagicStone"),
                            tower->UnitState()->Version(), GameplayModifierValue::FromFloat(attacks.back()));
        // Each tower's result depends on the whole network, so all its stones and attacks go into
        // one list that every tower gets.
        std::ranges::copy(ContributionOf(*tower).magicStoneInputs, std::back_inserter(inputs));
    }
    // A network holds at least one tower, so this never divides by 0. Attacks of 10, 20 and 60
    // average 30, and the bonuses are +20, +10 and -30.
    const float average = sum / static_cast<float>(network.size());
    for (std::size_t i = 0; i < network.size(); ++i)
        Set(attributeContributions, *network[i], kMagicStoneAttack, average - attacks[i], inputs);
}

bool ObstacleAdjacencyService::TryGetWineDamageRange(
    TowerBase* tower, const OrderedMap<std::int32_t, ObstacleBindingPtr>& bindings, std::int32_t& minimum,
    std::int32_t& maximum) {
    // These starting values give way to the first live bucket. When the result is false they are
    // left as they are and must not be used as damage.
    minimum = std::numeric_limits<std::int32_t>::max();
    maximum = std::numeric_limits<std::int32_t>::min();
    if (!tower) return false;
    // An empty list is kept as well. The bindings passed in are therefore read only at a tower's
    // first question after a refresh.
    if (!wineNeighbors.Contains(Ref(tower))) {
        std::vector<ObstacleBindingPtr> buckets;
        for (const GridUnit* unit : ObstaclePlacementRules::FindNeighbors(tower->gridUnit.Get()))
            if (const ObstacleBindingPtr* binding = bindings.Find(unit->Object().InstanceId()))
                buckets.push_back(*binding);
        wineNeighbors.InsertOrAssign(Ref(tower), std::move(buckets));
    }
    for (const ObstacleBindingPtr& bucket : *wineNeighbors.Find(Ref(tower))) {
        // The list holds obstacles of other kinds too, and a bucket may have broken since it was
        // made, so this is asked each time.
        if (!bucket->IsLive(ObstacleIds::kWineBucket)) continue;
        // A half-broken bucket holds half as much.
        const float share = bucket->Obstacle()->Hp() > bucket->Obstacle()->MaxHp() / 2 ? 1.0f : 0.5f;
        const ObstacleRuntimeConfiguration& values = bucket->Configuration();
        // Puts the two settings in order, should the minimum be the larger one.
        const auto [least, most] = std::minmax(values.wineDamageMinimum, values.wineDamageMaximum);
        // Buckets widen the range and don't add up: a whole one of 10 to 20 beside a half-broken
        // one of the same kind gives 5 to 20.
        minimum = std::min(minimum, std::max(0, RoundToInt(share * least)));
        maximum = std::max(maximum, std::max(0, RoundToInt(share * most)));
    }
    // Each live bucket raises the maximum to at least 0, so a negative one means that there was
    // none.
    return maximum >= 0;
}

}  // namespace game
