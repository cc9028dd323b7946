/*
 * Places seeds in the seed world, turns them into fruits and tells listeners about it. PlaceSeed
 * checks the level and the sprite, spawns through SeedWorldDriver and raises OnSeedPlaced. Both
 * ways to activate a seed first settle damage and source, then meet in Activate, which converts
 * the seed in place, spawns the extra fruits and announces each. The entities live in the seed
 * world and are named by handles, so data for listeners is read back from there before an event is
 * raised. Combat start and end open and close placement, and the end also clears everything.
 */
#include "seeds/seed_manager.h"

#include "catalog/damage/damage_int_math.h"
#include "engine/base/exact_math.h"
#include "engine/base/scratch_list.h"
#include "engine/content/assets.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/tower_base.h"
#include "run/loop/level_manager.h"
#include "seeds/fruit_activation_service.h"
#include "seeds/fruit_damage_runtime_utility.h"
#include "seeds/seed_world_driver.h"

namespace game {

REGISTER_TYPE(SeedManager)
    .Field("normalFruitSprites", &SeedManager::normalFruitSprites)
    .Field("enhancedFruitSprites", &SeedManager::enhancedFruitSprites)
    .Field("goldConeFruitSprite", &SeedManager::goldConeFruitSprite)
    .Field("seedSprite", &SeedManager::seedSprite);
// LoadSeedSprite takes the sprite from the seed prefab when none is assigned.
MAY_STAY_EMPTY(SeedManager, "seedSprite");

// The bool is allowSkillDuplication, which is handed on to the listeners and decides nothing here.
Event<const SeedEventPayload&, bool> SeedManager::OnSeedPlaced, SeedManager::OnFruitCreated;
Event<const SeedEventPayload&> SeedManager::OnFruitConsumed;
// Gives the seed's position with z at 0, and whether the fruit is enhanced.
Event<Vector3, bool> SeedManager::OnSeedActivated;

namespace {

// Takes the place of the normal multiplier and is not applied on top of it.
constexpr float kGoldConeAttackMultiplier = 2;
constexpr int kSplitFruitCount = 4;
constexpr float kSplitDistance = 1.1f;

// Null while there is no seed world. Activate and TryRemoveRuntime use it without a test, because
// a lookup of the same handle has succeeded just before.
SeedWorld* Store() {
    return SeedWorldDriver::CurrentWorld();
}

// Halves go to the even neighbour: 3 times 1.5 is 4.5 and gives 4, 5 times 1.5 is 7.5 and gives 8.
std::int32_t ResolveFruitDamage(std::int32_t baseDamage, float multiplier) {
    return DamageIntMath::TruncateToDamageInt(RoundHalfToEven(static_cast<float>(baseDamage) * multiplier));
}

// Keeps the values before the bonus as base damages, so that a later bonus can start from them.
// With 25 percent a damage of 10 becomes 12.5 and so 12, with base 10. A bonus of -100 percent or
// less gives damage 0, never a negative one, while the percentage is stored as it came.
SeedFruitDamage ApplyFruitDamageBonus(std::int32_t main, std::int32_t split, float bonusPercent) {
    if (bonusPercent == 0) return {main, split, main, split, 0};
    const float factor = std::max(0.0f, bonusPercent / 100 + 1);
    return {ResolveFruitDamage(main, factor), ResolveFruitDamage(split, factor), main, split, bonusPercent};
}

std::int32_t FirstPositive(std::int32_t first, std::int32_t second) {
    return first > 0 ? first : second;
}

// Starts again from the base, so percentages add up and do not compound: base 100 with 20 percent
// inherited and 30 more gives 150, not 156. Where no base was recorded, the damage itself stands
// in for it.
SeedFruitDamage FromInheritance(const SeedFruitDamage& inherited, float morePercent) {
    return ApplyFruitDamageBonus(FirstPositive(inherited.FruitBaseDamage, inherited.FruitDamage),
                                 FirstPositive(inherited.SplitFruitBaseDamage, inherited.SplitFruitDamage),
                                 inherited.FruitDamageBonusPercent + morePercent);
}

// Zero means that no percentage was given, and then the tower's total counts. Any other value,
// negative ones included, replaces that total.
float ResolveActivationFruitDamageBonusPercent(const TowerBase* tower, float explicitPercent) {
    return explicitPercent != 0 ? explicitPercent
                                : FruitDamageRuntimeUtility::ResolveTotalFruitDamageBonusPercent(tower);
}

// Tries the seed's own damage, then the caller's fallback, then the attack of the seed's source
// tower, then that of the fallback tower. The first tower with a unit state decides, even if its
// attack comes out as 0.
std::int32_t ResolveStoredSeedBaseDamage(const SeedReadonlyData& seed, std::int32_t fallback,
                                         const TowerBase* fallbackTower) {
    if (const std::int32_t given = FirstPositive(seed.SeedBaseDamage, fallback); given > 0) return given;
    // The cast gives both list elements the same pointer type, without which the list would not
    // compile.
    for (const TowerBase* tower : {static_cast<const TowerBase*>(seed.SeedSourceTower.Get()), fallbackTower})
        if (tower && tower->UnitState())
            return DamageIntMath::TruncateToDamageInt(
                RoundHalfToEven(tower->ReadPropertyValue(EUnitProperty::Atk)));
    return 0;
}

SceneObject* ObjectOf(const Ref<TowerBase>& tower) {
    return tower ? &tower->Object() : nullptr;
}

void WarnOfFruitSprite(const std::string& message, bool isEnhanced) {
    GameLog::LogWarning(message + (isEnhanced ? "Enhanced" : "Normal"));
}

}  // namespace

// What both ways of activation hand to Activate, with bonus and source already settled. It is
// filled by position, so the order of the fields matters.
struct SeedManager::Activation {
    SeedFruitDamage damage;
    SeedSource source;
    Ref<TowerBase> activatingTower;  // Its items decide whether the fruits freeze.
    bool isEnhanced = false;
    // At 0 or below GlobalFruitMultiplier applies.
    std::int32_t fruitMultiplier = 0;
    Sprite* sprite = nullptr;  // Left open each fruit draws its own.
    // Belongs to the caller and may be null. Handles are appended, and what it already holds
    // stays.
    std::vector<SeedHandle>* createdHandles = nullptr;
};

void SeedManager::OnEnable() {
    FollowLevel();
}

// Again at the start: the level may be made after this.
void SeedManager::FollowLevel() {
    // Dropping the old subscriptions first keeps a second call from handling each event twice.
    subscriptions_.clear();
    subscriptions_.push_back(
        SeedWorldDriver::OnEntityRemoved.Subscribe([this](SeedEntityKind kind, SeedEndReason reason) {
            // An expired entity ends without a call to this class. The removals made through this
            // class announce their counts themselves.
            if (reason == SeedEndReason::Expired) AnnounceCount(kind == SeedEntityKind::Fruit);
        }));
    LevelManager* level = LevelManager::TryGetExisting();
    if (!level) return;
    // Read from the state, since combat may have started before this subscription.
    allowSeedPlacement_ = level->State() == LevelState::Combat;
    subscriptions_.push_back(level->OnCombatStart.Subscribe([this] { allowSeedPlacement_ = true; }));
    subscriptions_.push_back(level->OnCombatEnd.Subscribe([this] {
        // Lowered before the clearing: while the level still reads Combat, a listener that reacts
        // to the new counts cannot place another seed.
        allowSeedPlacement_ = false;
        ClearAll();
    }));
}

// The four events are static, so clearing them drops the listeners of everyone, and those that
// live on have to subscribe again.
void SeedManager::OnDisable() {
    subscriptions_.clear();
    OnSeedPlaced.Clear();
    OnFruitCreated.Clear();
    OnFruitConsumed.Clear();
    OnSeedActivated.Clear();
}

void SeedManager::UnbindFruitActivations(FruitActivationService* service) {
    // A service that has already been replaced must not unbind its successor.
    if (service == fruitActivations_) fruitActivations_ = nullptr;
}

// In the shop the state alone is enough. In combat the flag must be up too, and without a level
// nothing can be placed.
bool SeedManager::CanPlaceSeedNow() const {
    const LevelManager* level = LevelManager::TryGetExisting();
    return level && (level->State() == LevelState::Shop ||
                     (level->State() == LevelState::Combat && allowSeedPlacement_));
}

// An assigned sprite is returned at once and leaves the driver's default look untouched. Otherwise
// the prefab supplies material, layer, angle and sorting along with the sprite, and storing the
// sprite spares later calls the loading. If the prefab or its renderer is not found, the result is
// null and the next call tries again.
Sprite* SeedManager::LoadSeedSprite() {
    if (seedSprite) return seedSprite.Get();
    const Ref<SceneObject> seed = Load<SceneObject>("Prefabs/Seed/Seed_Normal");
    const SpriteRenderer* look = seed ? seed->TryGetBelow<SpriteRenderer>(true) : nullptr;
    if (!look) return nullptr;
    SeedWorldDriver::ConfigureDefaultSpriteRender({look->SharedMaterial(), look->Object().Layer(),
                                                   look->Transform().LocalAngle(), look->SortingLayer(),
                                                   look->SortingOrder()});
    seedSprite = look->Sprite();
    return seedSprite.Get();
}

// Draws anew at each call, so two fruits of one activation can look different. Empty entries are
// skipped before the draw, and null comes back only if none is left.
Sprite* SeedManager::LoadFruitSprite(bool isEnhanced) const {
    const ScratchList<Sprite*> looks;
    for (const Ref<Sprite>& look : isEnhanced ? enhancedFruitSprites : normalFruitSprites)
        if (look) looks->push_back(look.Get());
    return looks->empty() ? nullptr : Random::Shared().Pick(*looks);
}

// Returns an invalid handle if placement is closed or there is no sprite. The source is stored as
// given, without Completed: activation fills its gaps later.
SeedHandle SeedManager::PlaceSeed(Vector3 position, bool isEnhanced, std::int32_t baseDamage,
                                  std::string_view sourceId, TowerBase* sourceTower,
                                  std::int32_t sourceEntityId, bool allowSkillDuplication,
                                  const SeedFruitDamage& inherited, std::int32_t inheritedFromRuntimeId) {
    if (!CanPlaceSeedNow()) return {};
    Sprite* sprite = LoadSeedSprite();
    if (!sprite) {
        GameLog::LogWarning("[SeedManager] 种子 Sprite 未找到: Normal");
        return {};
    }
    SeedSpawnRequest request;
    request.Position = position.XY();
    request.IsEnhanced = isEnhanced;
    request.SeedBaseDamage = baseDamage;
    request.SetSource({std::string(sourceId), sourceTower, sourceEntityId});
    request.SourceObject = ObjectOf(sourceTower);
    request.Inherited = inherited;
    request.InheritedFruitDamageSourceRuntimeId = inheritedFromRuntimeId;
    request.SpriteId = SeedWorldDriver::RegisterSprite(sprite);
    const SeedHandle handle = SeedWorldDriver::SpawnSeed(request);
    AnnounceCount(false);
    // The event carries what the world has stored, with handle and runtime id, and not the
    // request. If the spawn failed the lookup fails too, and no event is raised.
    if (SeedReadonlyData seed; TryGetReadonly(handle, seed)) OnSeedPlaced.Raise(seed, allowSkillDuplication);
    return handle;
}

// Damage comes from one of two places. A seed with an inherited fruit damage uses that and adds
// only the activation bonus: multiplier and tower bonus are left out. Otherwise base damage times
// multiplier is rounded first and the bonuses follow, so base 10, multiplier 2 and 50 percent give
// 20 and then 30. Fails without a change if the handle names no seed.
bool SeedManager::ActivateSeedFromStoredSource(
    SeedHandle handle, bool makeEnhancedFruit, std::int32_t fruitMultiplier, std::int32_t fallbackBaseDamage,
    std::string_view fallbackSourceId, TowerBase* fallbackSourceTower, std::int32_t fallbackSourceEntityId,
    float fruitDamageBonusPercent, const SeedActivationOptions& options) {
    SeedReadonlyData seed;
    if (!TryGetReadonly(handle, seed) || seed.IsFruit) return false;
    const bool inherits = seed.Inherited.FruitDamage > 0;
    // One stored trait is enough to use the seed's source as a whole. The fallback is not mixed in
    // field by field, as ActivateSeed does it.
    const bool hasSource = inherits || seed.SeedBaseDamage > 0 || !seed.SeedSourceID.empty() ||
                           seed.SeedSourceEntityID > 0 || seed.SeedSourceTower;
    const SeedSource source =
        hasSource ? seed.SourceOfSeed()
                  : SeedSource{std::string(fallbackSourceId), fallbackSourceTower, fallbackSourceEntityId};

    float multiplier = makeEnhancedFruit ? EnhancedFruitAttackMultiplier : NormalFruitAttackMultiplier;
    if (options.fruitDamageMultiplierOverride > 0) multiplier = options.fruitDamageMultiplierOverride;
    // A negative activation bonus counts as 0, whereas fruitDamageBonusPercent may lower the
    // damage.
    const float morePercent = std::max(0.0f, options.activationDamageBonusPercent);
    const SeedFruitDamage damage =
        inherits
            ? FromInheritance(seed.Inherited, morePercent)
            : ApplyFruitDamageBonus(
                  ResolveFruitDamage(
                      ResolveStoredSeedBaseDamage(seed, fallbackBaseDamage, fallbackSourceTower), multiplier),
                  0,
                  morePercent +
                      ResolveActivationFruitDamageBonusPercent(
                          source.Tower ? source.Tower.Get() : fallbackSourceTower, fruitDamageBonusPercent));
    // The sprite is drawn here once, so all fruits of this activation share it. The fallback tower
    // is passed as the activating one, whoever is credited as the source.
    return Activate(
        seed, {damage, source.Completed(), fallbackSourceTower, makeEnhancedFruit, fruitMultiplier,
               options.fruitSpriteOverride ? options.fruitSpriteOverride : LoadFruitSprite(makeEnhancedFruit),
               options.createdHandles});
}

bool SeedManager::ActivateSeedAsGoldConeFromStoredSource(
    SeedHandle handle, std::int32_t fruitMultiplier, std::int32_t fallbackBaseDamage,
    std::string_view fallbackSourceId, TowerBase* fallbackSourceTower, std::int32_t fallbackSourceEntityId,
    float fruitDamageBonusPercent, std::vector<SeedHandle>* createdHandles) {
    // Without a sprite of its own the gold cone looks like a normal fruit. If there is none of
    // these either, the activation below draws again and fails.
    Sprite* sprite = goldConeFruitSprite ? goldConeFruitSprite.Get() : LoadFruitSprite(false);
    if (!sprite) GameLog::LogWarning("[SeedManager] 金松果 Sprite 未找到: GoldCone");
    return ActivateSeedFromStoredSource(handle, false, fruitMultiplier, fallbackBaseDamage, fallbackSourceId,
                                        fallbackSourceTower, fallbackSourceEntityId, fruitDamageBonusPercent,
                                        {sprite, createdHandles, kGoldConeAttackMultiplier});
}

// The caller's damages are final but for the bonus, with no multiplier applied. If the seed has
// inherited a fruit damage, that replaces them together with the given percentage.
bool SeedManager::ActivateSeed(SeedHandle handle, std::int32_t fruitDamage, std::int32_t splitFruitDamage,
                               const SeedSource& source, bool makeEnhancedFruit, std::int32_t fruitMultiplier,
                               float fruitDamageBonusPercent) {
    SeedReadonlyData seed;
    if (!TryGetReadonly(handle, seed) || seed.IsFruit) return false;
    Activation activation{ApplyFruitDamageBonus(fruitDamage, splitFruitDamage,
                                                ResolveActivationFruitDamageBonusPercent(
                                                    source.Tower.Get(), fruitDamageBonusPercent)),
                          source, source.Tower, makeEnhancedFruit, fruitMultiplier};
    if (seed.Inherited.FruitDamage > 0) {
        activation.damage = FromInheritance(seed.Inherited, 0);
        // Each part of the seed's source that is open is taken from the caller's. Completed comes
        // after this merge, so the tower fills only what both left open.
        activation.source = {seed.SeedSourceID.empty() ? source.ID : seed.SeedSourceID,
                             seed.SeedSourceTower ? seed.SeedSourceTower : source.Tower,
                             FirstPositive(seed.SeedSourceEntityID, source.EntityID)};
    }
    activation.source = activation.source.Completed();
    return Activate(seed, activation);
}

bool SeedManager::Activate(const SeedReadonlyData& seed, const Activation& activation) {
    // Found before the world is touched, so that a missing sprite leaves the seed as it was.
    Sprite* sprite = activation.sprite ? activation.sprite : LoadFruitSprite(activation.isEnhanced);
    if (!sprite) {
        WarnOfFruitSprite("[SeedManager] 转化果实 Sprite 未找到: ", activation.isEnhanced);
        return false;
    }
    // The activation's own multiplier wins over the global one, and at least one fruit is made: 0
    // and 3 give 3, 0 and 0 give 1.
    const std::int32_t count = std::max(1, FirstPositive(activation.fruitMultiplier, GlobalFruitMultiplier));
    const float freezeSeconds =
        fruitActivations_ ? fruitActivations_->ResolveFreezeDuration(activation.activatingTower.Get()) : 0;
    // The seed becomes the first fruit and keeps its handle. If the world refuses, nothing has
    // been announced yet.
    if (!Store()->TryActivateSeed(seed.Handle, {activation.damage, activation.source, activation.isEnhanced,
                                                count, SeedWorldDriver::RegisterSprite(sprite)}))
        return false;

    // The freeze comes first, so that a listener's copy of the fruit has it too.
    const auto announce = [&](SeedHandle fruit) {
        // An extra fruit that could not be spawned is passed over, and the activation still counts
        // as a success.
        if (!fruit.IsValid()) return;
        if (fruitActivations_)
            fruitActivations_->RegisterFreeze(fruit, freezeSeconds, activation.activatingTower.Get());
        AnnounceFruit(fruit, true);
        if (activation.createdHandles) activation.createdHandles->push_back(fruit);
    };
    AnnounceCount(false);
    // The position is from the copy read before the conversion.
    OnSeedActivated.Raise(Vector3(seed.Position, 0), activation.isEnhanced);
    announce(seed.Handle);
    // Begins at 1 because the seed itself is the first fruit: a count of 3 spawns two more.
    for (std::int32_t i = 1; i < count; ++i)
        announce(SpawnFruit(seed.Position, activation.isEnhanced, activation.damage, activation.source,
                            activation.sprite));
    return true;
}

// Announces nothing: the caller does that, after adding what listeners should already find, such
// as a freeze.
SeedHandle SeedManager::SpawnFruit(Vector2 position, bool isEnhanced, const SeedFruitDamage& damage,
                                   const SeedSource& source, Sprite* sprite,
                                   std::optional<Vector2> launchTarget) {
    if (!sprite) sprite = LoadFruitSprite(isEnhanced);
    if (!sprite) {
        WarnOfFruitSprite("[SeedManager] 果实 Sprite 未找到: ", isEnhanced);
        return {};
    }
    SeedSpawnRequest request;
    request.Position = position;
    request.IsFruit = true;
    request.IsEnhanced = isEnhanced;
    // Damage() is only the damage part of the request, so the other fields stay. The same values
    // go into Inherited.
    request.Damage() = request.Inherited = damage;
    request.SetSource(source);
    request.SourceObject = ObjectOf(source.Tower);
    request.SpriteId = SeedWorldDriver::RegisterSprite(sprite);
    request.LaunchTarget = launchTarget;
    return SeedWorldDriver::SpawnFruit(request);
}

SeedHandle SeedManager::SpawnFruitCopy(SeedHandle original, bool allowSkillDuplication) {
    const SeedHandle copy = Store() ? Store()->SpawnFruitCopy(original) : SeedHandle();
    // Before the announcement, so that listeners find the copy already frozen.
    if (fruitActivations_) fruitActivations_->CopyFreeze(original, copy);
    AnnounceFruit(copy, allowSkillDuplication);
    return copy;
}

// Spreads the pieces evenly from a random start: from 30 degrees they fly to 30, 120, 210 and 300.
// The damage is used as it is, and the percentage is only recorded with it. The pieces are normal
// fruits with no split damage of their own.
void SeedManager::SpawnSplitFruits(Vector3 position, std::int32_t damage, const SeedSource& source,
                                   std::int32_t baseDamage, float fruitDamageBonusPercent) {
    const float start = Random::Shared().Range(0.0f, 360.0f);
    for (int i = 0; i < kSplitFruitCount; ++i) {
        const float angle = (start + static_cast<float>(i) * 360 / kSplitFruitCount) * kDegreesToRadians;
        AnnounceFruit(
            SpawnFruit(position.XY(), false,
                       {damage, 0, FirstPositive(baseDamage, damage), 0, fruitDamageBonusPercent}, source,
                       nullptr,
                       position.XY() + Vector2{exact::Cos(angle), exact::Sin(angle)} * kSplitDistance),
            true);
    }
}

// Silent for a handle that names nothing, so callers may pass the result of a failed spawn. The
// count goes out before the event.
void SeedManager::AnnounceFruit(SeedHandle fruit, bool allowSkillDuplication) {
    SeedReadonlyData data;
    if (!TryGetReadonly(fruit, data)) return;
    AnnounceCount(true);
    OnFruitCreated.Raise(data, allowSkillDuplication);
}

void SeedManager::AnnounceCount(bool ofFruits) {
    if (ofFruits)
        OnFruitCountChanged.Raise(FruitCount());
    else
        OnSeedCountChanged.Raise(SeedCount());
}

void SeedManager::NotifyFruitConsumed(SeedHandle handle) {
    // Raised while the fruit can still be looked up, which is no longer so once the world has
    // consumed it.
    if (SeedReadonlyData fruit; TryGetReadonly(handle, fruit)) OnFruitConsumed.Raise(fruit);
    if (Store()) Store()->TryConsumeFruit(handle);
    AnnounceCount(true);
}

bool SeedManager::TryRemoveRuntime(SeedHandle handle, SeedEndReason reason) {
    // Read before the removal, since afterwards the handle no longer tells whether a seed or a
    // fruit has gone.
    SeedReadonlyData data;
    if (!TryGetReadonly(handle, data) || !Store()->TryRemove(handle, reason)) return false;
    AnnounceCount(data.IsFruit);
    return true;
}

bool SeedManager::TrySetRuntimeFlag(SeedHandle handle, SeedRuntimeFlags flag, bool enabled) {
    return Store() && Store()->TrySetRuntimeFlag(handle, flag, enabled);
}

void SeedManager::ClearAll() {
    SeedWorldDriver::ClearAll(SeedEndReason::CombatEnd);
    if (fruitActivations_) fruitActivations_->Clear();
    // Both zeros are raised even if there was nothing to clear.
    OnSeedCountChanged.Raise(0);
    OnFruitCountChanged.Raise(0);
}

bool SeedManager::TryGetReadonly(SeedHandle handle, SeedReadonlyData& data) const {
    return SeedWorldDriver::TryGetReadonly(handle, data);
}

bool SeedManager::TryGetReadonlyByRuntimeId(std::int32_t runtimeId, SeedReadonlyData& data) const {
    return SeedWorldDriver::TryGetReadonlyByRuntimeId(runtimeId, data);
}

void SeedManager::QuerySeedsInRadiusNonAlloc(Vector2 center, float radius,
                                             std::vector<SeedHandle>& results) const {
    // Emptied here, so that without a world the caller does not keep the results of an earlier
    // query.
    results.clear();
    if (Store()) Store()->QuerySeedsInRadiusNonAlloc(center, radius, results);
}

void SeedManager::QueryReadyFruitsInRadiusNonAlloc(Vector2 center, float radius,
                                                   std::vector<SeedHandle>& results) const {
    SeedWorldDriver::QueryReadyFruitsInRadiusNonAlloc(center, radius, results);
}

void SeedManager::GetAllSeedsNonAlloc(std::vector<SeedHandle>& results) const {
    results.clear();
    if (Store()) Store()->GetAllSeedsNonAlloc(results);
}

void SeedManager::GetAllSeedFruitsNonAlloc(std::vector<SeedHandle>& results) const {
    results.clear();
    if (Store()) Store()->GetAllSeedFruitsNonAlloc(results);
}

std::int32_t SeedManager::SeedCount() const {
    return Store() ? Store()->SeedCount() : 0;
}

std::int32_t SeedManager::FruitCount() const {
    return Store() ? Store()->FruitCount() : 0;
}

}  // namespace game
