/*
 * Spawns short-lived copies of a guard tower's look that hover, shoot through the tower's attack
 * solver and fade away, and keeps the registry by which others find them. Start binds a spawner to
 * its tower, follows the combat events and registers it; Tick then ages the phantoms, lets them
 * fight during combat and spawns new ones on a timer unless the settings say manual. Listeners,
 * modifiers and registry events run in the middle of these steps and may dispose the spawner. The
 * code therefore holds itself by a shared pointer, walks copies of its lists and looks at the
 * tower again after such calls.
 */
#include "mechanics/towers/guard_phantom_service.h"

#include "engine/base/exact_math.h"
#include "engine/base/random.h"
#include "engine/base/scratch_list.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/render/material.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "field/enemies/enemy_base.h"
#include "field/enemies/enemy_world.h"
#include "field/enemies/traits/enemy_trait_queries.h"
#include "field/entities/attack_wait.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_base.h"
#include "field/entities/unit_damage_mask_utility.h"
#include "mechanics/towers/guard_detached_body.h"
#include "run/loop/level_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "run/waves/spawn_manager.h"
#include "skills/new_meta_skill_runtime.h"

#include <algorithm>
#include <numbers>

namespace game {
namespace {

constexpr float kTurn = 2 * std::numbers::pi_v<float>;
constexpr float DefaultHoverAmplitude = 0.08f, DefaultHoverFrequency = 1.35f;
constexpr float DefaultFadeDuration = 0.2f;
constexpr float ShadowPurgeTriggerRadius = 0.55f;
constexpr Color PhantomTint{0.72f, 0.48f, 1, 0.5f};
constexpr float kShortestLifetime = 0.1f, kShortestSpawnInterval = 0.01f;
// Further phantoms stand around the first, each turned by this, so that no two meet.
constexpr float kGoldenAngle = 137.50777f / 360 * kTurn;

const PropertyId PlaceScanlineAmountProperty = PropertyIdOf("_ShaftAmount");

void CopyLook(const SpriteRenderer& source, SpriteRenderer& copy, bool isNeverMirrored) {
    copy.CopyLookFrom(source);
    copy.ClearProperties();
    copy.SetSortingOrder(source.SortingOrder() + 1);
    Material& material = copy.OwnMaterial();
    UnitDamageMaskUtility::DisableDamageMask(&material);
    if (material.Has(PlaceScanlineAmountProperty)) material.SetFloat(PlaceScanlineAmountProperty, 0);
    const Vector3 scale = source.Transform().WorldScale();
    // The absolute values drop a mirroring sign of the source's scale but keep its size.
    copy.Transform().SetLocalScale(
        isNeverMirrored ? Vector3{std::abs(scale.x), std::abs(scale.y), std::abs(scale.z)} : scale);
}

// The nearest first.
void CollectTargets(const TowerBase& tower, Vector2 origin, TargetList& targets) {
    const SpawnManager* spawner = SpawnManager::TryGetExisting();
    // The range is the tower's but is measured from the origin passed in. A phantom standing aside
    // thus reaches enemies that the tower itself may not.
    const float range = tower.ReadPropertyValue(EUnitProperty::AttackRange);
    if (!spawner || range <= 0) return;
    ScratchList<std::pair<float, EnemyBase*>> near;
    for (const Ref<EnemyBase>& enemy : spawner->EnemyList()) {
        if (!enemy || enemy->IsDead() || !enemy->Object().IsActive()) continue;
        const float distance = (enemy->Transform().Position().XY() - origin).SquaredLength();
        if (distance <= range * range) near->emplace_back(distance, enemy.Get());
    }
    // Stable, so enemies at equal distance keep the spawner's order.
    std::ranges::stable_sort(*near, {}, &std::pair<float, EnemyBase*>::first);
    // A target number that rounds to zero or less still allows one target.
    const std::int32_t count =
        std::max(1, RoundToInt(tower.ReadPropertyValue(EUnitProperty::TargetNumToAttack)));
    for (const auto& [distance, enemy] : near)
        if (std::ssize(targets) < count) targets.emplace_back(enemy->Object());
}

}  // namespace

struct GuardPhantomService::ShadowPhantomInstance {
    Ref<SpriteRenderer> renderer;
    std::int32_t id = 0;
    Vector2 anchor, CurrentPosition;
    float totalLifetime = 0, remainingLifetime = 0, elapsedLifetime = 0;
    AttackWait attackWait;
    std::int32_t RemainingAmmo = 1;
    // By enemy: the fixed tick at which it last touched this.
    std::map<std::int32_t, std::int64_t> shadowPurgeContactTicks;

    // A phantom whose renderer was destroyed from elsewhere counts as dead, whatever time it has
    // left.
    bool IsAlive() const { return renderer && remainingLifetime > 0; }

    void Destroy() {
        // The reference is cleared first, so a second call does nothing.
        if (SpriteRenderer* shown = std::exchange(renderer, nullptr).Get())
            shown->World().Destroy(shown->Object());
    }

    void TickVisual(float seconds) {
        remainingLifetime -= seconds;
        elapsedLifetime += seconds;
        if (!IsAlive()) return;
        // The phase comes from the place, so phantoms at different anchors do not bob in step. An
        // anchor of (1,2) gives 3.47 radians.
        const float phase = std::abs(anchor.x * 0.73f + anchor.y * 1.37f);
        // Only the fraction of the cycle is kept, taken in double, so the sine stays exact however
        // long the game runs. At 10 seconds there are 13.5 cycles, which leaves 0.5, half a turn.
        const auto cycles = static_cast<float>(
            std::fmod(renderer->Clock().Time() * static_cast<double>(DefaultHoverFrequency), 1.0));
        // Measured from the fixed anchor each time, so the hovering does not add up to a drift.
        CurrentPosition = anchor + Vector2{0, DefaultHoverAmplitude * exact::Sin(phase + cycles * kTurn)};
        renderer->Transform().SetPosition(CurrentPosition);
        // The nearer end of the life sets the strength, which gives a fade in and a fade out in
        // one step. At 0.05 seconds of age with 5 left the presence is 0.25, an alpha of 0.125.
        const float presence = Clamp01(std::min(elapsedLifetime, remainingLifetime) / DefaultFadeDuration);
        renderer->SetColor(PhantomTint.WithAlpha(PhantomTint.a * presence));
    }

    // An enemy with that trait costs it time once for each touch, however long the touch lasts.
    void ApplyShadowPurge(SpawnManager& spawner, std::int64_t tick) {
        ScratchList<EnemyBase*> touching;
        spawner.GetEnemiesInRange(UnitStandPoint::Monster, CurrentPosition, ShadowPurgeTriggerRadius,
                                  *touching);
        for (const EnemyBase* enemy : touching) {
            const float reduction = EnemyTraitQueries::GetPhantomLifetimeReduction(enemy);
            if (reduction <= 0) continue;
            // A touch is new when the enemy was never seen or was missing at the last look. With
            // looks at ticks 10, 13 and 15, an enemy there at 10 and 13 costs time once. One that
            // is there at 10, gone at 13 and back at 15 costs it twice, as 10 is less than 13.
            const auto [contact, isNew] = shadowPurgeContactTicks.try_emplace(enemy->InstanceId(), tick);
            if (isNew || contact->second < previousPurgeTick)
                remainingLifetime = std::max(0.0f, remainingLifetime - reduction);
            // Also noted when no time was taken, or a lasting touch would seem new at a later
            // look.
            contact->second = tick;
        }
        // Moves on only after the loop, which compares against the look before this one.
        previousPurgeTick = tick;
    }

    // A slow frame spans several fixed ticks, so a touch goes on when it was there at the last look.
    std::int64_t previousPurgeTick = -1;
};

// ---- the registry

bool GuardPhantomRegistry::Register(GuardPhantomService& service) {
    // The service must already be owned by a shared pointer. The registry shares that ownership
    // until Unregister or its own Dispose.
    const auto shared = service.shared_from_this();
    if (disposed_ || !service.OwnerTower() ||
        std::ranges::find(activeSpawners_, shared) != activeSpawners_.end())
        return false;
    activeSpawners_.push_back(shared);
    // Raised after the insertion, so a handler that queries the registry already finds the
    // spawner.
    ServiceAdded.Raise(&service, service.OwnerTower());
    return true;
}

void GuardPhantomRegistry::Unregister(GuardPhantomService& service) {
    const auto shared = service.shared_from_this();
    // Told only when the spawner was really listed. The local shared pointer keeps it alive
    // through the handlers even if the list held the last other reference.
    if (std::erase(activeSpawners_, shared) > 0) ServiceRemoved.Raise(&service, service.OwnerTower());
}

void GuardPhantomRegistry::AppendServices(const TowerBase* tower, Spawners& results) const {
    // Results are added to what the caller's list already holds. The shared pointers keep the
    // spawners alive while the caller walks them.
    for (const auto& spawner : activeSpawners_)
        if (spawner->IsActive() && spawner->OwnerTower() == tower) results.push_back(spawner);
}

void GuardPhantomRegistry::AppendAllServices(Spawners& results) const {
    for (const auto& spawner : activeSpawners_)
        if (spawner->IsActive()) results.push_back(spawner);
}

void GuardPhantomRegistry::AppendSnapshots(const TowerBase* tower,
                                           std::vector<GuardShadowPhantomSnapshot>& results) const {
    for (const auto& spawner : activeSpawners_)
        if (spawner->IsActive() && spawner->OwnerTower() == tower) spawner->AppendActivePhantoms(results);
}

std::int32_t GuardPhantomRegistry::CountAllActivePhantoms() const {
    std::int32_t count = 0;
    for (const auto& spawner : activeSpawners_)
        if (spawner->IsActive()) count += spawner->CountActivePhantoms();
    return count;
}

void GuardPhantomRegistry::Dispose() {
    // From here on Register refuses and Start returns early. The spawners are let go, not
    // disposed, and no removal is announced.
    disposed_ = true;
    activeSpawners_.clear();
    ServiceAdded.Clear();
    ServiceRemoved.Clear();
    PhantomCreated.Clear();
    PhantomExpired.Clear();
}

// ---- a spawner's life

GuardPhantomService::GuardPhantomService(GuardPhantomRegistry& registry, const Settings& settings)
    : registry_(registry), settings_(settings) {
    // The caller's numbers are brought into range once here, so the spawn timer and the distance
    // steps need not deal with negative values.
    settings_.spawnInterval = std::max(settings.spawnInterval, kShortestSpawnInterval);
    for (float* value : {&settings_.phantomDuration, &settings_.sideOffset, &settings_.distanceStep,
                         &settings_.damageBonusPercentPerStep})
        *value = std::max(*value, 0.0f);
}

GuardPhantomService::~GuardPhantomService() = default;

bool GuardPhantomService::IsActive() const {
    return tower_ && !tower_->IsDead() && !tower_->IsMortgaged();
}

void GuardPhantomService::Start(TowerBase* tower) {
    // A spawner serves one tower for its whole life: a second Start, or one after Dispose, does
    // nothing.
    if (disposed_ || tower_ || !tower || registry_.IsDisposed()) return;
    tower_ = tower;
    if (LevelManager* level = LevelManager::TryGetExisting()) {
        subscriptions_ += level->OnCombatStart.Subscribe([this] { HandleCombatStart(); });
        subscriptions_ += level->OnCombatEnd.Subscribe([this] { HandleCombatEnd(); });
        // Links are made anew while a fight's end is being announced, and a spawner that is born then has
        // missed the announcement.
        subscriptions_ += LevelManager::OnSwitchLevelState.Subscribe([this](LevelState state) {
            if (isCombatActive_ && state != LevelState::Combat) HandleCombatEnd();
        });
    }
    // A tower that joins during a fight has missed the start event, so its spawner enters combat
    // at once.
    if (LevelManager::CurrentState() == LevelState::Combat) HandleCombatStart();
    // Comes last, because Register refuses a spawner without a tower and its handlers should meet
    // one that is fully set up.
    registry_.Register(*this);
}

void GuardPhantomService::Dispose() {
    // A second call does nothing, even one made by a handler of the removal event raised below.
    if (std::exchange(disposed_, true)) return;
    // Must come before the tower is cleared, since the removal event passes it along.
    registry_.Unregister(*this);
    subscriptions_.Clear();
    DestroyPhantoms();
    tower_ = nullptr;
}

void GuardPhantomService::DestroyPhantoms() {
    // The member list is emptied before the first visual is destroyed, so nothing can find a
    // phantom that is half gone.
    for (const auto& phantom : std::exchange(phantoms_, {})) phantom->Destroy();
}

// Of a pledged tower, too: the pledge may end before the fight does.
void GuardPhantomService::HandleCombatStart() {
    isCombatActive_ = true;
    // A full interval passes before the first phantom of a fight. Leftovers of the last fight go
    // at once, without an expiry being told.
    spawnTimer_ = SpawnInterval();
    DestroyPhantoms();
}

void GuardPhantomService::HandleCombatEnd() {
    isCombatActive_ = false;
    // Leaves just enough time to fade out: 5 seconds become 0.2, while 0.1 stays 0.1. Combat is
    // already off, so their end is not announced.
    for (const auto& phantom : phantoms_)
        phantom->remainingLifetime = std::min(phantom->remainingLifetime, DefaultFadeDuration);
}

std::int32_t GuardPhantomService::CountActivePhantoms() const {
    return static_cast<std::int32_t>(std::ranges::count_if(phantoms_, &ShadowPhantomInstance::IsAlive));
}

void GuardPhantomService::AppendActivePhantoms(std::vector<GuardShadowPhantomSnapshot>& results) const {
    for (const auto& phantom : phantoms_)
        if (phantom->IsAlive()) results.push_back({phantom->id, phantom->CurrentPosition});
}

// ---- listeners and bonuses

// A listener may take itself or others off the list.
template <class Tell>
void GuardPhantomService::TellListeners(Tell tell) {
    ScratchList<IGuardPhantomLifecycleListener*> listeners;
    listeners->assign(lifecycleListeners_.begin(), lifecycleListeners_.end());
    // Each listener is looked up in the live list before it is told, as an earlier one may have
    // removed it. When one of them disposes the spawner, the rest are told nothing.
    for (IGuardPhantomLifecycleListener* listener : listeners)
        if (tower_ && std::ranges::find(lifecycleListeners_, listener) != lifecycleListeners_.end())
            tell(*listener);
}

void GuardPhantomService::AddSpawnModifier(IGuardPhantomSpawnModifier* modifier) {
    // Null and repeated modifiers are ignored. The list holds bare pointers, so a modifier must
    // live as long as it is listed.
    if (modifier && std::ranges::find(spawnModifiers_, modifier) == spawnModifiers_.end())
        spawnModifiers_.push_back(modifier);
}

void GuardPhantomService::AddLifecycleListener(IGuardPhantomLifecycleListener* listener,
                                               bool replayAlivePhantoms) {
    if (!listener || std::ranges::find(lifecycleListeners_, listener) != lifecycleListeners_.end()) return;
    lifecycleListeners_.push_back(listener);
    if (!replayAlivePhantoms) return;
    // Walks a copy, since the listener may cause phantoms to be added or removed. The replay goes
    // to the new listener alone and raises no registry event.
    for (const auto& phantom : std::vector(phantoms_))
        if (tower_ && phantom->IsAlive())
            listener->OnGuardShadowPhantomCreated(*this, *tower_, phantom->id, phantom->renderer->Object());
}

void GuardPhantomService::AddBonusDuration(float delta) {
    bonusDuration_ = std::max(0.0f, bonusDuration_ + delta);
    for (const auto& phantom : phantoms_) {
        // Phantoms already out are shifted as well. With a total of 5 and 2 left, a delta of 3
        // gives 8 and 5; taking 3 away again when 1 is left gives 0, and the phantom ends.
        phantom->totalLifetime = std::max(kShortestLifetime, phantom->totalLifetime + delta);
        phantom->remainingLifetime = Clamp(phantom->remainingLifetime + delta, 0.0f, phantom->totalLifetime);
    }
}

void GuardPhantomService::SetUniqueDurationBonus(std::int32_t sourceId, float bonus) {
    if (bonus > 0)
        uniqueDurationBonuses_[sourceId] = bonus;
    else
        uniqueDurationBonuses_.erase(sourceId);
    float largest = 0;
    for (const auto& [source, seconds] : uniqueDurationBonuses_) largest = std::max(largest, seconds);
    // Bonuses of this kind do not add up: the largest counts, and only its change is passed on. A
    // bonus of 2 adds 2, a second source with 3 adds 1 more, and removing the 3 takes 1 back.
    AddBonusDuration(largest - std::exchange(appliedUniqueDurationBonus_, largest));
}

void GuardPhantomService::SetPace(const IGuardPhantomSpawnModifier* source, float spawnInterval) {
    // Each source has one pace, replaced by its next call; zero or less withdraws it and leaves
    // the running wait as it is.
    paces_.erase(source);
    if (spawnInterval <= 0) return;
    paces_[source] = std::max(spawnInterval, kShortestSpawnInterval);
    // A quicker pace shortens the wait that is running, but a slower one never stretches it. With
    // an interval of 2, a wait of 4 becomes 2 and a wait of 1 stays.
    spawnTimer_ = std::min(spawnTimer_, SpawnInterval());
}

float GuardPhantomService::SpawnInterval() const {
    const auto quickest = std::ranges::min_element(paces_, {}, &decltype(paces_)::value_type::second);
    // As soon as there is a pace, the quickest one replaces the interval of the settings, even
    // when it is the slower of the two.
    return quickest == paces_.end() ? settings_.spawnInterval : quickest->second;
}

// ---- spawning

void GuardPhantomService::SpawnPhantom(float lifetime, bool includeGlobalDurationBonus,
                                       std::int32_t guaranteedExtraCount, bool allowDoubleYolkExtra) {
    if (!IsActive()) return;
    // Handlers called by AddPhantom may drop the last outside reference to this spawner, which
    // must live until the loops below are done.
    const auto self = shared_from_this();
    const float offset = settings_.sideOffset;
    const Vector2 towerPosition = GuardTowerRuntimeQuery::GetTowerPosition(tower_.Get());
    // With an offset, a coin toss puts the phantom left or right of the tower; without one it
    // stands on the tower.
    const Vector2 first =
        towerPosition + Vector2{offset > 0 && Random::Shared().Unit() < 0.5f ? -offset : offset, 0};
    // Zero or less asks for the current standard duration. The global bonus below comes on top of
    // either.
    if (lifetime <= 0) lifetime = CurrentPhantomDuration();
    if (includeGlobalDurationBonus) lifetime += NewMetaSkillRuntime::GuardPhantomBonusDuration();

    AddPhantom(first, lifetime);
    // This extra stands on the tower when the first is at its side, otherwise 0.4 to the right of
    // the first. The tower is checked again because the first phantom's handlers may have ended
    // it.
    if (IsActive() && allowDoubleYolkExtra && NewMetaSkillRuntime::ShouldSpawnExtraGuardPhantom())
        AddPhantom(offset > 0 ? towerPosition : first + Vector2{0.4f, 0}, lifetime);
    std::int32_t extraCount = std::max(0, guaranteedExtraCount);
    // Goes by index and reads the size each time, since a modifier may change the list while it is
    // asked.
    for (std::size_t i = 0; i < spawnModifiers_.size() && IsActive(); ++i)
        extraCount += std::max(0, spawnModifiers_[i]->GetExtraPhantomCount(*this, *tower_));
    // Keeps the ring from closing up: an offset of 1 gives radius 1, 0.2 gives 0.35 and none gives
    // 0.45. The extras then stand at about 137.5, 275 and 52.5 degrees around the first.
    const float radius = offset > 0 ? std::max(offset, 0.35f) : 0.45f;
    for (std::int32_t i = 1; i <= extraCount && IsActive(); ++i) {
        const float angle = static_cast<float>(i) * kGoldenAngle;
        AddPhantom(first + Vector2{exact::Cos(angle), exact::Sin(angle)} * radius, lifetime);
    }
}

std::int32_t GuardPhantomService::ClipCapacity() const {
    return std::max(1, RoundToInt(tower_->ReadPropertyValue(EUnitProperty::ClipCapacity)));
}

void GuardPhantomService::AddPhantom(Vector2 position, float lifetime) {
    const Ref<SceneObject> model = Load<SceneObject>(GuardDetachedBody::kTemplatePath);
    // Without the template there is no phantom, and nobody is told of one.
    if (!model) return;
    SceneObject& visual = Instantiate(*model);
    const auto phantom = std::make_shared<ShadowPhantomInstance>();
    phantom->renderer = visual.Get<SpriteRenderer>();
    phantom->id = visual.InstanceId();
    phantom->anchor = position;
    phantom->totalLifetime = phantom->remainingLifetime = std::max(kShortestLifetime, lifetime);
    phantom->RemainingAmmo = ClipCapacity();
    if (const SpriteRenderer* source = tower_->BodyVisualRenderer())
        CopyLook(*source, *phantom->renderer, SurvivorWeaponSlot::IsHeld(&tower_->Object()));
    // Zero seconds puts the visual in its place and makes it fully transparent, so that it does
    // not flash at full strength before its first tick.
    phantom->TickVisual(0);
    // Listed before the listeners hear of it, so their queries already include it.
    phantoms_.push_back(phantom);
    TellListeners(
        [&](auto& listener) { listener.OnGuardShadowPhantomCreated(*this, *tower_, phantom->id, visual); });
    // A listener may have disposed the spawner, and then there is no tower left to report.
    if (tower_) registry_.PhantomCreated.Raise(this, tower_.Get(), phantom->id, &visual);
}

// ---- each frame

void GuardPhantomService::Tick() {
    if (!tower_) return;
    const auto self = shared_from_this();
    const float seconds = tower_->Clock().Delta();
    // Runs outside combat too, so that leftovers fade out, and before the spawning, so that a new
    // phantom is not aged in the frame of its birth.
    TickPhantoms(seconds);
    if (!isCombatActive_ || !IsActive() || settings_.manualOnly) return;
    spawnTimer_ -= seconds;
    if (spawnTimer_ > 0) return;
    SpawnManualPhantom(0, true);
    // Added rather than set, so that overshoot carries over: at -0.2 with an interval of 2 the
    // next wait is 1.8. At most one timed phantom comes per Tick.
    spawnTimer_ += SpawnInterval();
}

void GuardPhantomService::TickPhantoms(float seconds) {
    if (phantoms_.empty()) return;
    SpawnManager* spawner = SpawnManager::TryGetExisting();
    const std::int64_t tick = spawner ? spawner->Enemies().FixedTickIndex() : 0;
    // Several frames may share one fixed tick, and contacts are looked at once for each. Outside
    // combat the stored tick is left alone.
    const bool checksPurge =
        isCombatActive_ && spawner && std::exchange(lastShadowPurgeFixedTick_, tick) != tick;

    ScratchList<std::shared_ptr<ShadowPhantomInstance>> phantoms;
    // A copy of shared pointers, newest first. Listeners may change the member list while the copy
    // keeps each phantom valid.
    phantoms->assign(phantoms_.rbegin(), phantoms_.rend());
    for (const auto& phantom : phantoms) {
        phantom->TickVisual(seconds);
        if (isCombatActive_) {
            TellListeners([&](auto& listener) {
                listener.OnGuardShadowPhantomTick(*this, *tower_, phantom->id, phantom->elapsedLifetime);
            });
            // A listener may have disposed the spawner, and TickPhantomAttack reads the tower
            // without a check.
            if (!IsActive()) return;
            if (checksPurge && phantom->IsAlive()) phantom->ApplyShadowPurge(*spawner, tick);
        }
        // Asked after the purge, which may have used up the last of its time in this very frame.
        if (phantom->IsAlive()) {
            if (isCombatActive_) TickPhantomAttack(*phantom, seconds);
            continue;
        }
        // Taken off the list before the expiry is told, while its visual is destroyed only after
        // the listeners are done.
        std::erase(phantoms_, phantom);
        if (isCombatActive_) {
            TellListeners([&](auto& listener) {
                listener.OnGuardShadowPhantomExpired(*this, *tower_, phantom->id, phantom->elapsedLifetime);
            });
            if (tower_)
                registry_.PhantomExpired.Raise(this, tower_.Get(), phantom->id, phantom->elapsedLifetime);
        }
        phantom->Destroy();
    }
}

void GuardPhantomService::TickPhantomAttack(ShadowPhantomInstance& phantom, float seconds) {
    TowerAttackSolver_Bullet* solver = tower_->attackSolver.Get();
    const float attackSpeed = solver ? solver->AttackSpeed() : 0;
    if (attackSpeed <= 0) return;
    // The wait is counted in attacks, not seconds: at an attack speed of 2, a wait of 1 passes in
    // half a second. A change of speed thus acts on a wait already running.
    if (!phantom.attackWait.Advance(attackSpeed * seconds)) return;
    ScratchList<Ref<SceneObject>> targets;
    CollectTargets(*tower_, phantom.CurrentPosition, *targets);
    // Without a target no round is spent, and the phantom tries again in the next frame.
    if (targets->empty()) return phantom.attackWait.StayReady();
    float wait = 1;
    // A clip of 3 allows three shots, and the third starts the reload. The load time is turned
    // into attacks: speed 2 and 1.5 seconds add 3, so a wait of 4 lasts 2 seconds in all.
    if (--phantom.RemainingAmmo < 1) {
        phantom.RemainingAmmo = ClipCapacity();
        wait += attackSpeed * std::max(0.0f, tower_->ReadPropertyValue(EUnitProperty::LoadDuration));
    }
    phantom.attackWait.Begin(wait);
    const std::optional<BulletInfo> shot = BuildBulletInfo(phantom.CurrentPosition);
    std::int32_t additionalProjectiles = 0;
    ProjectileCountModifier.Raise(*tower_, additionalProjectiles);
    solver->ExecuteExternalAttack(*targets, phantom.CurrentPosition, &phantom.renderer->Transform(),
                                  shot ? &*shot : nullptr, additionalProjectiles);
}

// None when the tower's own numbers hold.
std::optional<BulletInfo> GuardPhantomService::BuildBulletInfo(Vector2 origin) const {
    const float distance = (origin - GuardTowerRuntimeQuery::GetTowerPosition(tower_.Get())).Length();
    // Only whole steps count. At a distance of 5 with steps of 2 and 10 percent each, two steps
    // give a bonus of 0.2, and 100 damage becomes 120. A step length of zero turns the bonus off
    // and avoids the division.
    const float steps = settings_.distanceStep > 0 ? std::floor(distance / settings_.distanceStep) : 0;
    const float bonus = settings_.damageBonusPercentPerStep / 100 * steps;
    if (bonus <= 0 && !BulletInfoModifier.HasListeners()) return std::nullopt;
    BulletInfo shot = tower_->GetBulletInfo();
    if (bonus > 0) shot.damage = std::max(1, RoundToInt((1 + bonus) * static_cast<float>(shot.damage)));
    // Comes after the distance bonus, so the handlers see the raised damage.
    BulletInfoModifier.Raise(shot);
    return shot;
}

}  // namespace game
