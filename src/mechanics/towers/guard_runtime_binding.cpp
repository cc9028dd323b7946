/*
 * Drives the special behaviour of one guard tower: Start builds the helpers and subscriptions that
 * its kind calls for, Tick advances them, and Dispose takes back what was placed on other objects.
 * Kills, overheal and activated seeds end in phantoms or temporary rage, with overheal and seeds
 * saved up until they fill a whole step. Neighbour tags arrive through ApplyTag, which keeps their
 * magnitude in the shared configuration, where the other rules read it. Start has to come first,
 * since the handlers count on what it built.
 */
#include "mechanics/towers/guard_runtime_binding.h"

#include "catalog/damage/damage_int_math.h"
#include "combat/statuses/combat_runtime_utility.h"
#include "core/events/events_manager.h"
#include "engine/base/cleanup_batch.h"
#include "engine/base/scratch_list.h"
#include "engine/content/instantiate.h"
#include "field/bullets/bullet_collision_relays.h"
#include "field/enemies/attacks/enemy_attack_controller.h"
#include "field/entities/tower_base.h"
#include "field/physics2d/light_collider.h"
#include "mechanics/towers/guard_runtime_service.h"
#include "mechanics/towers/sheep_identity.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"

#include <algorithm>

namespace game {
namespace {

using enum GuardKind;

// A sheep that has left the field has lost all holds with it.
void ReleaseSheep(const EnemyLife& sheep) {
    if (sheep.IsCurrent() && sheep.Get()->AttackController())
        sheep.Get()->AttackController()->RemoveAttackSuppression();
}

}  // namespace

// The argument is moved away, so the later initialisers read config_, which works because it is
// declared ahead of contributions_. The configuration must already hold its tower, as it is
// dereferenced here.
GuardRuntimeBinding::GuardRuntimeBinding(GuardRuntimeService& runtime,
                                         std::shared_ptr<GuardRuntimeConfiguration> configuration,
                                         EntityHandle entity, AddTemporaryRage addTemporaryRage)
    : runtime_(runtime),
      config_(std::move(configuration)),
      entity_(entity),
      addTemporaryRage_(std::move(addTemporaryRage)),
      formation_(std::make_shared<GuardFormationService>(*runtime.Formations())),
      contributions_(config_->Tower->AttributeContributions()) {}

bool GuardRuntimeBinding::IsActive() const {
    return !disposed_ && config_->Tower && !config_->Tower->IsDead() && !config_->Tower->IsMortgaged();
}

void GuardRuntimeBinding::Start() {
    TowerBase& tower = *config_->Tower;
    formation_->Start(tower);
    if (config_->HasPhantoms()) StartPhantoms();
    if (config_->Is(SentryOverlord))
        lasers_.emplace(runtime_.LaserLines(), tower, config_->Values.primary, config_->Values.secondary);
    if (config_->Is(PrismMarshal)) selfSplitProxy_ = CreateSplitProxy(nullptr);
    // The event also reports kills by others, so OnKilledEnemy picks out this tower's own.
    if (config_->Is(FrostEffigy))
        EventsManager::AddEventListening<EventType::T2_OnEnemyDeadIndividual>(
            this, &GuardRuntimeBinding::OnKilledEnemy);
    if (config_->Is(BloodboundSentry))
        subscriptions_ += tower.OnOverheal.Subscribe([this](std::int32_t amount) { OnOverheal(amount); });
    // Part steps are dropped at both ends of a fight, so leftover overheal or seeds never count
    // toward the next one.
    if (LevelManager* level = LevelManager::TryGetExisting())
        for (Event<>* moment : {&level->OnCombatStart, &level->OnCombatEnd})
            subscriptions_ += moment->Subscribe([this] { ResetRound(); });
}

void GuardRuntimeBinding::StartPhantoms() {
    const GuardTowerConfiguration& values = config_->Values;
    // Only timed guards spawn by the interval. The frost effigy and the grove warden get a manual
    // spawner that waits for a kill or for seeds.
    phantoms_ = std::make_shared<GuardPhantomService>(
        *runtime_.Phantoms(),
        GuardPhantomService::Settings{
            .spawnInterval = values.spawnInterval,
            .phantomDuration = values.phantomDuration,
            .sideOffset = config_->Is(ShadowHunter) ? 0 : GuardPhantomService::DefaultSideOffset,
            .distanceStep = values.distanceStep,
            .damageBonusPercentPerStep = values.distanceDamagePercent,
            .manualOnly = config_->Traits.phantoms != GuardTraits::Phantoms::Timed});
    // The listener joins before Start, so no phantom can appear without its split proxy. The
    // spawner is new, so there is nothing to replay.
    if (config_->Is(PrismMarshal)) phantoms_->AddLifecycleListener(this, false);
    if (config_->Is(BloodboundSentry))
        subscriptions_ += phantoms_->BulletInfoModifier.Subscribe([this](BulletInfo& shot) {
            shot.lifeStealRecoveryMultiplier = config_->Values.phantomLifestealMultiplier;
        });
    phantoms_->Start(config_->Tower.Get());
}

// The spawner is built on the first request and then shared by later calls. With these settings
// its own duration is 0, so a caller has to name a lifetime rather than pass 0.
GuardPhantomService& GuardRuntimeBinding::EnsurePhantoms() {
    if (phantoms_) return *phantoms_;
    // A guard without phantoms of its own only gets those that a skill asks for.
    phantoms_ = std::make_shared<GuardPhantomService>(*runtime_.Phantoms(),
                                                      GuardPhantomService::Settings{.manualOnly = true});
    phantoms_->Start(config_->Tower.Get());
    return *phantoms_;
}

void GuardRuntimeBinding::Tick() {
    formation_->Tick();
    if (phantoms_) phantoms_->Tick();
    if (lasers_) lasers_->Tick();
    // This proxy has no parent to carry it, so it is moved by hand after the formation's tick, and
    // its collider is refreshed to match the new place.
    if (const auto position = formation_->TryGetCurrentWorldPosition(); position && selfSplitProxy_) {
        selfSplitProxy_->Transform().SetPosition(*position);
        if (auto* collider = selfSplitProxy_->TryGet<LightCircleCollider2D>()) collider->RefreshWorldShape();
    }
    if (IsActive() && config_->Is(CyberShepherd)) RefreshSheepSuppression();
}

void GuardRuntimeBinding::Dispose() {
    if (std::exchange(disposed_, true)) return;
    // The configuration outlives the binding. A later binding starts without bonuses, so its first
    // ApplyTag must measure the change from 0.
    config_->TagMagnitude = 0;
    subscriptions_.Clear();
    if (config_->Is(FrostEffigy))
        EventsManager::RemoveEvent<EventType::T2_OnEnemyDeadIndividual>(this,
                                                                        &GuardRuntimeBinding::OnKilledEnemy);
    if (phantoms_) phantoms_->RemoveLifecycleListener(this);
    // The batch holds back a failure until ThrowIfFailed, so one failing step does not keep the
    // later ones from running.
    CombatCleanupBatch batch;
    if (contributions_) batch.Run([&] { contributions_->Remove(std::exchange(rangeSource_, {})); });
    for (const EnemyLife& sheep : std::exchange(suppressedSheep_, {}))
        batch.Run([&] { ReleaseSheep(sheep); });
    // The relay was retained in CreateSplitProxy and is released while its object still exists.
    if (selfSplitProxy_) {
        if (auto* relay = selfSplitProxy_->TryGet<SplitLensCollisionRelay>())
            batch.Run([&] { relay->Release(); });
        selfSplitProxy_->World().Destroy(*selfSplitProxy_);
    }
    // The formation was started first and goes last, after the helpers that were started on top of
    // it.
    batch.Dispose(phantoms_);
    batch.Dispose(lasers_);
    batch.Dispose(formation_);
    batch.ThrowIfFailed();
}

// Marshals, the bloodbound sentry and the grove warden read the magnitude where they use it.
void GuardRuntimeBinding::ApplyTag(float magnitude) {
    // A tower object may by now stand for another combat entity, and a magnitude meant for the old
    // one must not reach it.
    if (!IsActive() || config_->Tower->CombatEntity() != entity_) return;
    // Phantoms and lasers add up changes, so they get the difference: going from 2 to 3 passes 1,
    // and falling back to 0 passes -3. The shepherd's range source below is replaced as a whole
    // and takes the full magnitude.
    const float delta = magnitude - std::exchange(config_->TagMagnitude, magnitude);
    if (phantoms_ && (config_->Is(ShadowHunter) || config_->Is(FrostEffigy) || config_->Is(PrismMarshal)))
        phantoms_->AddBonusDuration(delta);
    if (lasers_) lasers_->AddBonusDamageMultiplier(delta);
    if (config_->Is(CyberShepherd))
        contributions_->SetSource(rangeSource_, &config_->Tower->Object(), entity_,
                                  "Tower.Guard.CyberShepherd.Range", EUnitProperty::AttackRange,
                                  EPropertyBonusType::AddValue, magnitude);
}

// ---- the prism marshal

SceneObject* GuardRuntimeBinding::CreateSplitProxy(SceneObject* parent) const {
    const Ref<SceneObject>& model = runtime_.ProjectileState().SplitProxyTemplate;
    if (!model) return nullptr;
    SceneObject& proxy = Instantiate(*model, {.parent = parent});
    // The second argument never falls below 1: a primary value of 0.4 rounds to 0 and is raised to
    // 1.
    if (auto* relay = proxy.TryGet<SplitLensCollisionRelay>())
        relay->RetainWithDamageBonus(0, std::max(1, RoundToInt(config_->Values.primary)));
    return &proxy;
}

// The proxy becomes a child of the phantom's visual and goes with it, so the pointer is not kept.
void GuardRuntimeBinding::OnGuardShadowPhantomCreated(GuardPhantomService&, TowerBase&, std::int32_t,
                                                      SceneObject& visual) {
    CreateSplitProxy(&visual);
}

// ---- the frost effigy, the bloodbound sentry and the grove warden

void GuardRuntimeBinding::OnKilledEnemy(EnemyBase* enemy, std::int32_t killerEntityId) {
    // IsActive comes first because it also makes sure that the tower still exists. The phantom
    // gets the current duration, tag bonus included, but not the global bonus.
    if (IsActive() && killerEntityId == config_->Tower->Persistence()->EntityID() && enemy &&
        enemy->WasFrozenWhenKilled())
        phantoms_->SpawnManualPhantom(phantoms_->CurrentPhantomDuration(), false);
}

// What heals the board after a won fight must not leave rage that would last through the next one.
void GuardRuntimeBinding::OnOverheal(std::int32_t amount) {
    if (amount <= 0 || !IsActive() || !GameplayRuntimeUtility::IsCombat()) return;
    const GuardTowerConfiguration& values = config_->Values;
    // The remainder is carried over. With a unit of 100, overheals of 70 and 150 make 220: the
    // first gives nothing, the second gives two steps and leaves 20. The unit must be above 0, as
    // it is the divisor.
    overhealProgress_ += amount;
    const std::int64_t steps = overhealProgress_ / values.overhealUnit;
    overhealProgress_ %= values.overhealUnit;
    if (steps > 0)
        addTemporaryRage_(config_->Tower.Get(), &config_->Tower->Object(),
                          DamageIntMath::ClampToDamageInt(steps * values.rageStack), values.rageRounds,
                          config_->TagMagnitude > 0);
}

void GuardRuntimeBinding::SeedsActivated(std::int32_t count) {
    if (count <= 0 || !IsActive()) return;
    // The tag lowers the price of a phantom. With a secondary value of 10 and a tag of 3 it is 7
    // seeds, so 16 seeds make two phantoms and leave 2. The floor of 1 is also what lets the loop
    // end.
    const std::int32_t seedsPerPhantom =
        std::max(1, RoundToInt(config_->Values.secondary - config_->TagMagnitude));
    for (seedProgress_ += count; seedProgress_ >= seedsPerPhantom;) {
        seedProgress_ -= seedsPerPhantom;
        if (phantoms_) phantoms_->SpawnManualPhantom(0, true);
    }
}

// ---- the cyber shepherd

void GuardRuntimeBinding::RefreshSheepSuppression() {
    const TowerBase* tower = config_->Tower.Get();
    ScratchList<GuardShadowPhantomSnapshot> shepherds;
    // Outside combat the list stays empty, so no sheep is in range and the pass below releases
    // them all.
    if (LevelManager::CurrentState() == LevelState::Combat) {
        shepherds->push_back({0, GuardTowerRuntimeQuery::GetTowerPosition(tower)});
        GuardTowerRuntimeQuery::AppendActiveShadowPhantomSnapshots(tower, *shepherds);
    }
    // The range is squared below, where a negative one would turn positive: -3 would reach as far
    // as 3.
    const float range = std::max(0.0f, tower->ReadPropertyValue(EUnitProperty::AttackRange));
    const auto isInRange = [&](const EnemyBase* enemy) {
        return SheepIdentity::IsActualSheep(enemy) && !enemy->IsDead() && enemy->AttackController() &&
               std::ranges::any_of(*shepherds, [&](const GuardShadowPhantomSnapshot& shepherd) {
                   return (enemy->Transform().Position().XY() - shepherd.Position).SquaredLength() <=
                          range * range;
               });
    };

    // The predicate runs once for each entry, so each hold is taken back once. Sheep that stay in
    // range keep theirs untouched.
    std::erase_if(suppressedSheep_, [&](const EnemyLife& sheep) {
        const bool hasLeft = !isInRange(sheep.Get());
        if (hasLeft) ReleaseSheep(sheep);
        return hasLeft;
    });
    const SpawnManager* spawner = SpawnManager::TryGetExisting();
    if (!spawner) return;
    for (const Ref<EnemyBase>& enemy : spawner->EnemyList()) {
        // A sheep already on the list is skipped, so this shepherd has at most one hold on it,
        // however many of its phantoms are near.
        if (!isInRange(enemy.Get()) ||
            std::ranges::find(suppressedSheep_, enemy.Get(), &EnemyLife::Get) != suppressedSheep_.end())
            continue;
        enemy->AttackController()->AddAttackSuppression();
        suppressedSheep_.emplace_back(enemy.Get());
    }
}

}  // namespace game
