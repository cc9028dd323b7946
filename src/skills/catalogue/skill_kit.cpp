/*
 * Gathers the parts that skills share: queries for living towers, genes and enemies, chance rolls,
 * damage and healing, event subscriptions, attribute bonuses and skill base classes. Most queries
 * start from the spawn manager, the player or the physics system, and give an empty result when
 * that is absent. Events reach a skill through SkillListeners, either as a handler call or as a
 * raised flag. BoardBonusSkill waits for such a flag and then lets UnitBonusSet walk the living
 * towers, which sets wanted bonuses and drops stale ones. The weights by skill and the taken bonus
 * slots are state shared by all skills, while counts and bonuses belong to one skill. Handlers
 * capture their owner or its flag by reference, so they must be disconnected before it goes.
 */
#include "skills/catalogue/skill_kit.h"

#include "combat/session/combat_session.h"
#include "combat/statuses/combat_runtime_utility.h"
#include "core/events/events_manager.h"
#include "engine/animation/feedback_player.h"
#include "engine/base/exact_math.h"
#include "engine/base/random.h"
#include "engine/render/sprite_renderer.h"
#include "field/grid/grid_map_manager.h"
#include "field/grid/grid_tile.h"
#include "field/grid/grid_unit.h"
#include "field/grid/grid_unit_manager.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_physics_system.h"
#include "mechanics/links/gameplay_coating_service.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/towers/trap_adjacency_utility.h"
#include "mechanics/weight/weight_manager.h"
#include "meta/achievement_events.h"
#include "run/modes/survivor_weapon_slot.h"
#include "run/waves/spawn_manager.h"

#include <algorithm>
#include <numbers>
#include <set>
#include <tuple>

namespace game::skill_kit {
namespace {

// The last weight each skill class asked for. The manager takes only one number, so the shares are
// kept here to be summed again when one changes.
OrderedMap<std::string, float> weightBySkill;
// The shares and the manager's sum go back together. A share left in the map would be counted in
// the next sum, and would make SetWeightOfAllUnits ignore a call with the same weight.
const GlobalSkillEffect reset([] {
    weightBySkill.clear();
    WeightManager::SetGlobalPerUnitBonusWeight(0);
});

// One bonus of a rule on a unit. The dice may have become a skill that the player has as well, and then both
// give the same: each takes the first number that is free.
using BonusSlot = std::tuple<std::int32_t, std::string_view, EUnitProperty, EPropertyBonusType, int>;
// Holds a slot for as long as its binding lives. TakeSlot enters it and the deleter of the binding
// takes it out.
std::set<BonusSlot> takenSlots;

// Gives a binding under a name that no living binding for the same unit, rule, property and bonus
// type has. The first is "Primary"; a second one made while it lives is "Primary2". Once the first
// is gone, its name is free for the next.
std::shared_ptr<AttributeContributionBinding> TakeSlot(const EntityWithData& unit, std::string_view ruleId,
                                                       EUnitProperty property, EPropertyBonusType bonus) {
    BonusSlot slot{unit.InstanceId(), ruleId, property, bonus, 1};
    // A reference into the tuple, so that counting up changes the slot which the loop tries to
    // insert next.
    int& number = std::get<4>(slot);
    while (!takenSlots.insert(slot).second) ++number;
    const std::string name = number == 1 ? "Primary" : Format("Primary{0}", number);
    return {new AttributeContributionBinding(ruleId, property, bonus, name),
            [slot](AttributeContributionBinding* binding) {
                // The binding is deleted before its slot is freed, so the name can't be given out
                // again while its old holder still exists.
                delete binding;
                takenSlots.erase(slot);
            }};
}

// Adds to what the list already holds. Several objects may lead up to the same unit, so one that
// is in the list is skipped; dead units and empty references are skipped too.
template <class Unit>
void AppendLivingUnitsOn(const std::vector<Ref<SceneObject>>& objects, std::vector<Ref<Unit>>& units) {
    for (const Ref<SceneObject>& object : objects)
        if (Unit* unit = object ? object->TryGetAbove<Unit>() : nullptr;
            unit && !unit->IsDead() && std::ranges::find(units, Ref(unit)) == units.end())
            units.emplace_back(unit);
}

// The distance to the nearest cell the item covers, so a large item counts from its closest part.
// Without a map or a grid unit it is the largest float, which sorts the item behind those with a
// place.
float DistanceToCells(const FieldItem& item, Vector2 from) {
    const GridMapManager* map = GridMapManager::TryGetExisting();
    float nearest = std::numeric_limits<float>::max();
    if (map && item.gridUnit)
        for (const Vector2Int cell : GridUnitManager::GetMapGridPosList(item.gridUnit.Get()))
            nearest = std::min(nearest, Distance(map->GridPosToWorldPos(cell), from));
    return nearest;
}

std::vector<Ref<EnemyBase>> LivingEnemiesOn(const std::vector<Ref<SceneObject>>& objects) {
    std::vector<Ref<EnemyBase>> enemies;
    AppendLivingUnitsOn(objects, enemies);
    return enemies;
}

// Runs a query of the caller's choice and turns the colliders into living enemies. An enemy hit
// through several colliders comes out once, as AppendLivingUnitsOn drops repeats.
template <class Query>
std::vector<Ref<EnemyBase>> EnemiesFoundBy(Query query) {
    LightPhysicsSystem* physics = LightPhysicsSystem::Instance();
    if (!physics) return {};
    // Has to come before the query, which would otherwise run on positions that are not yet
    // synchronized.
    physics->SynchronizeQueries();
    LightPhysicsQueries::Results colliders;
    query(physics->Queries(), colliders);
    std::vector<Ref<SceneObject>> objects;
    for (const Ref<LightCollider2D>& collider : colliders) objects.emplace_back(&collider->Object());
    return LivingEnemiesOn(objects);
}

}  // namespace

// A number is drawn only for chances between 0 and 1. The certain cases leave the shared random
// sequence where it was.
bool Rolls(float chance) {
    return chance >= 1 || (chance > 0 && Random::Shared().Unit() < chance);
}

// The result lies between -180 and 180: (0, 1) gives 90 and (0, -1) gives -90.
float DegreesOf(Vector2 direction) {
    return exact::Atan2(direction.y, direction.x) * 180 / std::numbers::pi_v<float>;
}

std::string Describe(Vector3 position) {
    return Format("({0:F2}, {1:F2}, {2:F2})", position.x, position.y, position.z);
}

float FrameSeconds() {
    return World::Current().Clock().Delta();
}

bool IsFieldTower(const TowerBase* tower) {
    return Helpers::IsOnField(tower);
}

bool IsFieldWall(const TowerBase* tower) {
    return Helpers::IsOnField(tower) && SkillUtils::IsWallTower(tower);
}

bool IsFieldWeapon(const TowerBase* tower) {
    return Helpers::IsOnField(tower) && !SkillUtils::IsWallTower(tower);
}

// The snapshot ends with this statement, so the caller gets a list of its own that it may keep.
std::vector<Ref<TowerBase>> FieldTowers() {
    return *TowerSnapshot(&IsFieldTower);
}

std::vector<Ref<TowerBase>> FieldWalls() {
    return *TowerSnapshot(&IsFieldWall);
}

std::vector<Ref<TowerBase>> FieldWeapons() {
    return *TowerSnapshot(&IsFieldWeapon);
}

// The test sees neither null nor dead towers. Without a spawn manager the snapshot stays empty.
TowerSnapshot::TowerSnapshot(bool (*pass)(const TowerBase*)) {
    SpawnManager* spawns = SpawnManager::TryGetExisting();
    if (!spawns) return;
    for (const Ref<TowerBase>& tower : spawns->TowerList())
        if (tower && !tower->IsDead() && (!pass || pass(tower.Get()))) (*this)->push_back(tower);
}

FieldItemSnapshot::FieldItemSnapshot() {
    SpawnManager* spawns = SpawnManager::TryGetExisting();
    if (!spawns) return;
    for (const Ref<TowerBase>& tower : spawns->TowerList())
        if (Helpers::IsOnField(tower.Get())) (*this)->emplace_back(tower);
    for (const Ref<GeneBase>& gene : spawns->GeneList())
        if (Helpers::IsOnField(gene.Get())) (*this)->emplace_back(gene);
}

// The held gun is added as an object, so it passes the same tests for life and repeats as what she
// touches.
TouchSnapshot::TouchSnapshot() {
    const ScratchList<Ref<SceneObject>> objects;
    if (PlayerController* player = Helpers::MainPlayer()) player->GetTouchedObjects(*objects);
    // A gun in her hands has no collider that hers could meet.
    if (const SurvivorWeaponSlot* slot = SurvivorWeaponSlot::Current(); slot && slot->HeldTower())
        objects->emplace_back(slot->HeldTower()->Object());
    AppendLivingUnitsOn(*objects, **this);
}

EnemySnapshot::EnemySnapshot() {
    const SpawnManager* spawns = SpawnManager::TryGetExisting();
    if (!spawns) return;
    for (const Ref<EnemyBase>& enemy : spawns->EnemyList())
        if (enemy && !enemy->IsDead()) (*this)->push_back(enemy);
}

std::vector<FieldItem*> NeighboursOf(const FieldItem& item) {
    std::vector<FieldItem*> neighbours;
    for (const GridUnit* unit : PocketDimensionAdjacency::GetNeighborUnits(&item.Object()))
        if (FieldItem* neighbour = unit ? unit->Object().TryGet<FieldItem>() : nullptr;
            Helpers::IsOnField(neighbour))
            neighbours.push_back(neighbour);
    return neighbours;
}

bool Carries(const FieldItem& item, EItemTag tag) {
    return SkillUtils::HasItemTag(dynamic_cast<const TowerBase*>(&item), tag) ||
           SkillUtils::HasItemTag(dynamic_cast<const GeneBase*>(&item), tag);
}

// The basement is not among the field items, so it is picked from the living towers and added at
// the end.
std::vector<Ref<FieldItem>> PlacedItems() {
    std::vector<Ref<FieldItem>> items = Helpers::FieldItems();
    for (const Ref<TowerBase>& tower : Helpers::LivingTowers())
        if (Helpers::IsBasement(tower.Get())) items.emplace_back(tower);
    return items;
}

// Nearest first, since some skills act on one item alone, and she chooses it by where she stands. A gun in
// her hands or a trap under her feet would always win, so they come last, and the trap behind the gun.
std::vector<Ref<FieldItem>> TouchedItems() {
    std::vector<Ref<FieldItem>> items = *TouchSnapshot();
    const PlayerController* player = Helpers::MainPlayer();
    if (player && items.size() > 1)
        std::ranges::stable_sort(items, {}, [center = player->TouchCenter()](const Ref<FieldItem>& item) {
            // Tuples compare from the left, and false comes before true. A weapon 2 away gives
            // (false, false, 2) and goes ahead of the held gun's (false, true, 0), which goes
            // ahead of a trap's (true, false, 0). Equal keys keep the order in which they were
            // touched.
            return std::tuple(TrapAdjacencyUtility::IsTrap(item.Get()),
                              SurvivorWeaponSlot::IsHeld(&item->Object()), DistanceToCells(*item, center));
        });
    return items;
}

std::vector<Ref<EnemyBase>> EnemiesAroundPlayer(float radius) {
    const ScratchList<Ref<SceneObject>> objects;
    if (PlayerController* player = Helpers::MainPlayer())
        player->GetSurroundingObjects(*objects, radius, {Layers::kEnemy});
    return LivingEnemiesOn(*objects);
}

std::vector<Ref<EnemyBase>> EnemiesInCircle(Vector2 center, float radius) {
    return EnemiesFoundBy([&](LightPhysicsQueries& queries, LightPhysicsQueries::Results& found) {
        queries.OverlapCircle(center, radius, {Layers::kEnemy}, found);
    });
}

std::vector<Ref<EnemyBase>> EnemiesInBox(Vector2 center, Vector2 size, float degrees) {
    return EnemiesFoundBy([&](LightPhysicsQueries& queries, LightPhysicsQueries::Results& found) {
        queries.OverlapBox(center, size, degrees, {Layers::kEnemy}, found);
    });
}

SceneObject* PlayerObject() {
    const PlayerController* player = Helpers::MainPlayer();
    return player ? &player->Object() : nullptr;
}

SpriteRenderer* PlayerBodyRenderer() {
    const SceneObject* player = PlayerObject();
    const SceneObject* holder = player ? player->FindChild("BodyHolder") : nullptr;
    return holder ? holder->TryGetBelow<SpriteRenderer>() : nullptr;
}

void PlayChangeSkinFeedback() {
    const SceneObject* player = PlayerObject();
    if (const SceneObject* feedback = player ? player->FindPath("Feedback/Feedback_OnChangeSkin") : nullptr)
        feedback->Get<FeedbackPlayer>().Play();
}

std::int32_t CountEmptyTiles() {
    const GridMapManager* map = GridMapManager::TryGetExisting();
    if (!map) return 0;
    return static_cast<std::int32_t>(std::ranges::count_if(
        map->gridTiles, [](const Ref<GridTile>& tile) { return tile && !tile->gridUnit; }));
}

BulletInfo PrincessShot(const Skill& skill, std::int32_t damage, DamageType type) {
    BulletInfo shot;
    shot.standPoint = UnitStandPoint::Gun;
    shot.damage = damage;
    shot.sourceID = skill.SkillData()->ID;
    shot.sourceObj = PlayerObject();
    shot.damageType = type;
    shot.PenetrationNum = -1;
    return shot;
}

// The share is a fraction, and 0.25 asks for 25 percent of the current health. Dead enemies,
// bosses, enemies without data and amounts below 1 give false and take no damage. True means that
// the hit was dealt, whatever the enemy's own TakeDamage made of it.
bool TakeShareOfHealth(const Skill& skill, EnemyBase& enemy, float share, DamageType type) {
    if (enemy.IsDead() || !enemy.Data() || enemy.Data()->IsBoss || share <= 0) return false;
    DamageInfo hit;
    hit.damage = enemy.CalculateDamageFromCurrentHpPercent(share * 100);
    if (hit.damage < 1) return false;
    hit.damageType = type;
    hit.sourceID = skill.SkillData()->ID;
    hit.sourceObj = PlayerObject();
    hit.sourceKind = DamageSourceKind::Skill;
    hit.hitObj = hit.targetObj = &enemy.Object();
    hit.hitPosition = enemy.Transform().Position();
    enemy.TakeDamage(hit);
    return true;
}

// At 30 of 100 health it asks for 70. If only 35 arrive, the rest is set directly and the item
// still ends at 100. If no healing is applied at all, nothing is set and the answer is false.
bool HealFully(FieldItem& item) {
    const std::int32_t missing = item.MaxHp() - item.Hp();
    if (item.IsDead() || missing < 1 || item.RecoverHpWithResult(missing).AppliedHealing < 1) return false;
    // A difficulty may have made less of it.
    if (item.Hp() < item.MaxHp()) item.SetHp(item.MaxHp());
    return true;
}

// The bond's value is a percentage on top: 50 gives 1.5. A negative value counts as 0, so the
// factor never falls below 1.
float BackupBlastFactor() {
    constexpr std::string_view kBond = "B_BackupBlast";
    return Bonds::IsActive(kBond) ? 1 + std::max(0.0f, Bonds::GetAttributeValue(kBond, 0, 200)) / 100 : 1;
}

// Replaces the share of this class and does not add to it. With shares of 2 and 3 the sum is 5;
// setting the first to 0 makes it 3. An unchanged share returns before the sum is made.
void SetWeightOfAllUnits(std::string_view skillClass, float weight) {
    if (std::exchange(weightBySkill[std::string(skillClass)], weight) == weight) return;
    float sum = 0;
    for (const auto& [skill, share] : weightBySkill) sum += share;
    WeightManager::SetGlobalPerUnitBonusWeight(sum);
}

// With a progress of 7, an amount of 6 and a step of 5 the total is 13: it returns 2 and leaves 3.
// The sum stops at the limit of the type and does not wrap around. The step must not be 0.
std::int32_t TakeSteps(std::int32_t& progress, std::int32_t amount, std::int32_t step) {
    const std::int32_t total = AddSaturating(progress, amount);
    progress = total % step;
    return total / step;
}

void DestroyAll(std::vector<Ref<SceneObject>>& objects) {
    // The list is emptied before the first object is destroyed, so code that runs during the
    // destruction and looks at it finds nothing half gone.
    for (const Ref<SceneObject>& object : std::exchange(objects, {}))
        if (object) World::Current().Destroy(*object);
}

// The skill's ID stands for both the run source and the content, so two sources of one skill
// differ only by rule and instance key.
AttributeSourceIdentityPtr RunSource(const Skill& skill, std::string_view ruleId,
                                     std::string_view instanceKey) {
    return AttributeSourceIdentity::Create({.ruleId = ruleId,
                                            .instanceKey = instanceKey,
                                            .originalUnit = {},
                                            .runSourceId = skill.SkillData()->ID,
                                            .contentId = skill.SkillData()->ID,
                                            .contentVersion = "1"});
}

void ShowSpikeChange(SceneObject& unit, std::int32_t change) {
    GameplayRuntimeUtility::ShowSpikeFloatingText(unit.Transform().Position(), change);
}

// ---- listeners

Subscription FlagCoatingChanges(GameplayCoatingService* service, bool& flag) {
    // Raised at once so that the first pass also takes in coatings applied before the
    // subscription. The flag is held by reference and must outlive the subscription that is
    // returned.
    flag = true;
    return service ? service->OnCoatingChanged.Subscribe([&flag](auto&&...) { flag = true; })
                   : Subscription();
}

void SkillListeners::OnLevelState(std::function<void(LevelState)> handler) {
    *this += LevelManager::OnSwitchLevelState.Subscribe(std::move(handler));
}

void SkillListeners::OnPeace(std::function<void()> handler) {
    OnLevelState([handler = std::move(handler)](LevelState state) {
        if (state != LevelState::Combat) handler();
    });
}

void SkillListeners::OnTrigger(ESkillTriggerType trigger, std::function<void()> handler) {
    *this += SkillEventManager::OnSkillTriggered.Subscribe(
        [trigger, handler = std::move(handler)](ESkillTriggerType raised) {
            if (raised == trigger) handler();
        });
}

// Attempts that fail to place anything are not passed on.
void SkillListeners::OnPlaced(std::function<void()> handler) {
    *this += GridUnitPlaceHolder::OnPlaceGridUnit.Subscribe(
        [handler = std::move(handler)](const PlaceContext& context) {
            if (context.isSuccess) handler();
        });
}

// The spawn manager must exist by now. Without one nothing is subscribed, and that is not made up
// for later.
void SkillListeners::OnEnemySpawned(std::function<void(EnemyBase*)> handler) {
    if (SpawnManager* spawns = SpawnManager::TryGetExisting())
        *this += spawns->OnEnemySpawned.Subscribe(std::move(handler));
}

void SkillListeners::OnItemDead(std::function<void(FieldItem*)> handler) {
    // A handler that was there before means both events are registered already, so only the
    // handler is replaced. There is room for one: the last call wins. It must not be empty, since
    // Clear tells by it whether there is anything to unregister.
    if (std::exchange(itemDead_, std::move(handler))) return;
    EventsManager::AddEventListening<EventType::T1_OnTowerDead>(this, &SkillListeners::TowerDied);
    EventsManager::AddEventListening<EventType::T1_OnGeneDead>(this, &SkillListeners::GeneDied);
}

// Takes the single place for an item-dead handler, so a skill that uses this can't keep a handler
// of its own there. The flag is held by reference and has to live until Clear.
void SkillListeners::FlagBoardChanges(bool& flag) {
    OnPlaced([&flag] { flag = true; });
    // Nobody places what comes out of a combination, and what is sold doesn't die.
    for (const auto trigger : {ESkillTriggerType::OnTowerSpawned, ESkillTriggerType::OnPropSpawned})
        OnTrigger(trigger, [&flag] { flag = true; });
    *this += AchievementEvents::OnItemSold.Subscribe([&flag](auto&&...) { flag = true; });
    OnItemDead([&flag](FieldItem*) { flag = true; });
    OnLevelState([&flag](LevelState) { flag = true; });
}

void SkillListeners::Clear() {
    subscriptions_.Clear();
    // The handler doubles as the mark that the two events are registered. A second Clear, such as
    // the one from the destructor, stops here.
    if (!std::exchange(itemDead_, nullptr)) return;
    EventsManager::RemoveEvent<EventType::T1_OnTowerDead>(this, &SkillListeners::TowerDied);
    EventsManager::RemoveEvent<EventType::T1_OnGeneDead>(this, &SkillListeners::GeneDied);
}

// The handlers run as copies, since they may clear the listeners.
void SkillListeners::TowerDied(TowerBase* tower) {
    if (const auto handler = itemDead_; handler && tower) handler(tower);
}

void SkillListeners::GeneDied(GeneBase* gene) {
    if (const auto handler = itemDead_; handler && gene) handler(gene);
}

void ManaListener::BindManaSession(CombatSession* session) {
    // The old session is let go first, so that a new binding doesn't count a gain twice. A null
    // session only unbinds.
    mana_.Disconnect();
    if (!session) return;
    mana_ =
        session->SubscribeManaDelta([this](SceneObject* unit, std::int32_t amount, std::int32_t /*total*/) {
            // Mana that is spent arrives as a negative amount and is dropped here, as are changes
            // without a unit.
            if (unit && amount > 0) OnManaGained(*unit, amount);
        });
}

// Enemies come in by three ways: all living ones when combat begins, each one spawned during
// combat, and here those that already live if the watch is made in the middle of a fight.
EnemyDeathWatch::EnemyDeathWatch(std::function<void(EnemyBase&)> onDead) : onDead_(std::move(onDead)) {
    listeners_.OnLevelState([this](LevelState state) { FollowAll(state == LevelState::Combat); });
    listeners_.OnEnemySpawned([this](EnemyBase* enemy) {
        if (Helpers::IsInCombat()) Follow(enemy);
    });
    FollowAll(Helpers::IsInCombat());
}

void EnemyDeathWatch::FollowAll(bool isInCombat) {
    // Cleared on every change of state, so outside combat no death is reported, and a new combat
    // starts from the enemies living then.
    enemyDeadHandlers.clear();
    if (!isInCombat) return;
    for (const Ref<EnemyBase>& enemy : Helpers::LivingEnemies()) Follow(enemy.Get());
}

void EnemyDeathWatch::Follow(EnemyBase* enemy) {
    if (!enemy) return;
    // Keyed by instance, so an enemy that is both listed and reported as spawned holds one entry
    // and not two.
    enemyDeadHandlers[enemy->InstanceId()] = enemy->OnUnitDead.Subscribe([this, enemy] {
        enemyDeadHandlers.Remove(enemy->InstanceId());
        onDead_(*enemy);
    });
}

// The listeners go first, since a spawn or a change of state heard afterwards would fill the
// handlers again.
void EnemyDeathWatch::Stop() {
    listeners_.Clear();
    enemyDeadHandlers.clear();
}

// ---- bonuses

float UnitBonusSet::Get(const EntityWithData& unit) const {
    const Entry* entry = entries_.Find(unit.InstanceId());
    return entry ? entry->binding->GetValue(&unit) : 0;
}

// Going from 5 to 8 returns 3. A value near 0, or a unit whose combat entity is not valid, ends in
// Remove, so such a unit keeps no entry.
float UnitBonusSet::Set(EntityWithData& unit, float value, Inputs inputs) {
    if (ApproximatelyZero(value) || !unit.CombatEntity().IsValid()) return Remove(unit);
    const float before = Get(unit);
    // With inputs the same value is written again, as the record of what it was computed from may
    // have changed.
    if (value == before && inputs.empty()) return 0;
    Entry& entry = entries_[unit.InstanceId()];
    if (!entry.binding) entry = {Ref(&unit), TakeSlot(unit, ruleId_, property_, bonus_)};
    // The copy of the pointer keeps the binding alive through the call, even if a listener of the
    // change removes the entry meanwhile.
    std::shared_ptr(entry.binding)->Set(&unit, value, inputs);
    return value - before;
}

float UnitBonusSet::Remove(const EntityWithData& unit) {
    const Entry* entry = entries_.Find(unit.InstanceId());
    if (!entry) return 0;
    // Held here because the entry goes before the binding is cleared. A listener that asks for the
    // bonus during the clearing then gets 0 and finds nothing left to remove.
    const std::shared_ptr binding = entry->binding;
    const float before = binding->GetValue(&unit);
    entries_.Remove(unit.InstanceId());
    binding->Clear();
    return -before;
}

void UnitBonusSet::FollowTowers(FunctionRef<float(TowerBase&)> desired, Inputs inputs) {
    FollowTowers(
        desired, [](TowerBase&, float) {}, inputs);
}

// Works in two steps: bonuses on units that are not living towers go first, then each tower gets
// its desired value. `changed` is called only for a real difference, so a pass over an unchanged
// board reports nothing.
void UnitBonusSet::FollowTowers(FunctionRef<float(TowerBase&)> desired, Changed changed, Inputs inputs) {
    const std::int32_t version = version_;
    const TowerSnapshot towers;
    const ScratchList<std::int32_t> ids;
    for (const Ref<TowerBase>& tower : towers) ids->push_back(tower->InstanceId());
    // Sorted for the binary search below, which needs it.
    std::ranges::sort(*ids);
    RemoveIf([&](EntityWithData* unit) { return !std::ranges::binary_search(*ids, unit->InstanceId()); });
    for (const Ref<TowerBase>& tower : towers) {
        // A callback of this pass may call Clear, which raises version_. The pass then ends before
        // the next tower, and does not hand out bonuses again that were just taken away.
        if (version != version_) return;
        // The snapshot is older than the callbacks of the towers before this one, so a reference
        // in it may have become empty.
        if (!tower) continue;
        const float change = Set(*tower, desired(*tower), inputs);
        if (tower && !ApproximatelyZero(change)) changed(*tower, change);
    }
}

// Collects first, then drops the entries, and clears the bindings last. Clearing may call
// listeners that come back into this set, which would disturb a loop over entries_. An entry whose
// unit is gone counts as stale without asking `isStale`, which therefore never gets null.
void UnitBonusSet::RemoveIf(FunctionRef<bool(EntityWithData*)> isStale) {
    std::vector<std::pair<std::int32_t, std::shared_ptr<AttributeContributionBinding>>> stale;
    for (const auto& [id, entry] : entries_)
        if (!entry.unit || isStale(entry.unit.Get())) stale.emplace_back(id, entry.binding);
    for (const auto& [id, binding] : stale) entries_.Remove(id);
    CombatCleanupBatch batch;
    for (const auto& entry : stale) batch.Run([&] { entry.second->Clear(); });
    // A failure is thrown only after every binding had its turn.
    batch.ThrowIfFailed();
}

void UnitBonusSet::Clear() {
    // Raised before anything is removed, so that a FollowTowers pass further up the call stack
    // notices.
    ++version_;
    RemoveIf([](EntityWithData*) { return true; });
}

// ---- bases

BoardBonusSkill::BoardBonusSkill(SkillDataSO& data, UnitBonusSet bonus)
    : PassiveSkill(data), towerSources(std::move(bonus)) {
    listeners.FlagBoardChanges(refreshPending);
}

void BoardBonusSkill::LogicUpdate() {
    PassiveSkill::LogicUpdate();
    // The flag is lowered before the pass, not after it. A change to the board that the pass
    // itself causes raises it again and is handled in the next update.
    if (std::exchange(refreshPending, false)) Execute();
}

void BoardBonusSkill::Execute() {
    Refresh();
}

void BoardBonusSkill::Refresh(UnitBonusSet::Inputs inputs) {
    towerSources.FollowTowers([this](TowerBase& tower) { return BonusFor(tower); },
                              [this](TowerBase& tower, float change) { ShowChange(tower, change); }, inputs);
}

// The listeners go first, so nothing can raise the flag again and bring the bonuses back after
// they are taken.
void BoardBonusSkill::Cleanup() {
    listeners.Clear();
    refreshPending = false;
    towerSources.Clear();
}

// Keeps the number without the global bonus and applies the bonus only to the uses that are set.
// Each reset starts from the plain number, so the bonus doesn't pile up from wave to wave.
void CountedSkill::SetUsesPerWave(float uses) {
    useTimesValue = uses;
    SetUseTimes(ResolveUseTimesWithGlobalBonus(uses));
}

void CountedSkill::ResetResources() {
    ActiveSkill::ResetResources();
    // Comes after the base class, so that the uses set here are the ones that stand.
    SetUsesPerWave(useTimesValue);
}

// With 2 of 4 uses left it gives 0.5. The bonus is resolved afresh, so the uses may exceed the
// maximum if it has shrunk, and the ratio is held at 1. A maximum below 1 gives 0 and avoids the
// division.
float CountedSkill::UpdateUseTimesRatioUI() {
    const std::int32_t most = ResolveUseTimesWithGlobalBonus(useTimesValue);
    return most < 1 ? 0 : Clamp01(static_cast<float>(UseTimes()) / static_cast<float>(most));
}

CastCountingSkill::CastCountingSkill(SkillDataSO& data) : StandingSkill(data) {
    casts_ = SkillManager::OnActiveSkillUsed.Subscribe([this] {
        // A count from a damaged save must not pay out without end.
        constexpr std::int32_t kMostAtOnce = 100;
        // With a threshold of 3, the third cast makes the counter 3, pays out once and leaves 0. A
        // loaded count of 1000 becomes 1001, which holds 333 payouts: 100 are made, 2 stays in the
        // counter and the rest is dropped. UpdateValues keeps the threshold at 1 or more, so the
        // division is sound.
        counter = AddSaturating(counter, 1);
        const std::int32_t times = std::min(counter / threshold, kMostAtOnce);
        counter %= threshold;
        for (std::int32_t i = 0; i < times; ++i) OnThresholdReached();
    });
}

// A count above the threshold is accepted and paid out at the next cast. A negative one throws and
// leaves the counter as it was.
void CastCountingSkill::SetCheckpointProgress(std::int32_t value) {
    if (value < 0) ThrowOutOfRange("value");
    counter = value;
}

}  // namespace game::skill_kit
