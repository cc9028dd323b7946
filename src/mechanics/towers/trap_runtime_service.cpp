#include "mechanics/towers/trap_runtime_service.h"

#include "catalog/damage/damage_int_math.h"
#include "combat/ability_system/component/ability_system_component.h"
#include "combat/ability_system/world/gameplay_ability_system_world.h"
#include "combat/content/towers/station_configurations.h"
#include "combat/content/towers/tower_tag_configuration.h"
#include "combat/session/gameplay_entity_map.h"
#include "combat/statuses/simulated_destruction_dispatcher.h"
#include "combat/unit_state/contributions/attribute_contribution_service.h"
#include "combat/unit_state/state/unit_state.h"
#include "core/events/events_manager.h"
#include "core/helpers/game_utils.h"
#include "core/logging/game_log.h"
#include "economy/combination_manager.h"
#include "engine/base/numbers.h"
#include "engine/content/assets.h"
#include "field/bullets/bullet_runtime_spawn_capture.h"
#include "field/bullets/bullet_template_asset.h"
#include "field/bullets/bullet_world.h"
#include "field/bullets/bullet_world_driver.h"
#include "field/bullets/explosion.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/detect_target_comp_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/physics2d/light_collider.h"
#include "field/physics2d/light_physics_queries.h"
#include "field/physics2d/light_physics_system.h"
#include "mechanics/links/link_manager.h"
#include "mechanics/towers/trap_adjacency_utility.h"
#include "mechanics/towers/trap_body_state.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"
#include "save/save_manager.h"

namespace game {

namespace {

// Saved with a trap that grows.
const GrowthKey kDestructionsKey("Tower.Trap.Destructions");
const NoteKey kWearStepsKey("Tower.Trap.WearSteps");
constexpr const char* kStrikeTemplate = "SO/BulletRuntime/Templates/Area/TrapStrike_RuntimeTemplate";
constexpr std::string_view kBerserkMine = "T_BerserkMine";
constexpr std::string_view kChainTerminator = "T_ChainTerminator";
constexpr std::string_view kMartyrSpikes = "T_MartyrSpikes";

constexpr float kDefaultChainRangePercent = 10;
constexpr std::int32_t kMartyrNeighbours = 3;
// Durability is in percent.
constexpr float kDurabilityTolerance = 0.0001f;
constexpr float kDurabilityPerWearStep = 20;

}  // namespace

class TrapRuntimeService::TrapState : public Receiver, public std::enable_shared_from_this<TrapState> {
public:
    TrapState(TrapRuntimeService& owner, TowerBase& tower, TrapTowerConfiguration configuration,
              float tagMagnitude)
        : Tower(&tower),
          owner_(owner),
          session_(owner.session_),
          rule_(std::move(configuration)),
          tagMagnitude_(tagMagnitude) {}

    const std::string& Id() const { return rule_.contentId; }
    bool IsAlive() const { return Tower && !Tower->IsDead(); }

    void Start(EntityHandle entity) {
        if (body_ || !Tower) return;
        Entity = entity;
        body_ = std::make_unique<TrapBodyState>(*Tower);
        BeginCounting();
        subscriptions_ += Tower->OnDamaged.Subscribe([this] { OnDamaged(); });
        subscriptions_ += session_.services.SimulatedDestruction()->Destroyed.Subscribe(
            [this](SceneObject* destroyed) { shared_from_this()->OnSimulatedDestroyed(destroyed); });
        EventsManager::AddEventListening<EventType::T1_OnTowerDead>(this, &TrapState::OnTowerDestroyed);
        EventsManager::AddEventListening<EventType::T1_OnGeneDead>(this, &TrapState::OnGeneDestroyed);
        if (LinkManager* links = LinkManager::TryGetExisting())
            subscriptions_ += links->OnUpdateLinks.Subscribe([this] { Refresh(); });
        Refresh();
    }

    void Dispose() {
        const std::unique_ptr<TrapBodyState> body = std::move(body_);
        if (!body) return;
        Entity = {};
        subscriptions_.Clear();
        EventsManager::RemoveEvent<EventType::T1_OnTowerDead>(this, &TrapState::OnTowerDestroyed);
        EventsManager::RemoveEvent<EventType::T1_OnGeneDead>(this, &TrapState::OnGeneDestroyed);
        body->Dispose();
        ClearEffects();
    }

    void Tick(float deltaSeconds) {
        if (!body_ || !IsAlive()) return;
        body_->EnsureUntargetable();
        if (LevelManager::CurrentState() != LevelState::Combat) {
            cooldown_ = 0;
            return;
        }
        cooldown_ = std::max(0.0f, cooldown_ - deltaSeconds);
        if (cooldown_ == 0) Trigger(false);
    }

    // A strike by destruction needs no touch, and costs nothing.
    void Trigger(bool byDestruction) {
        if (!body_ || !Tower || !Tower->UnitState() || Tower->IsMortgaged()) return;
        const float durability = Durability() + kDurabilityTolerance;
        if (!byDestruction && (!IsAlive() || durability < rule_.minimum)) return;
        std::vector<Ref<EnemyBase>> targets = CollectTouchTargets();
        if (!byDestruction && targets.empty()) return;
        const bool isWorn =
            rule_.lowThreshold > 0 && Durability() - kDurabilityTolerance <= rule_.lowThreshold;
        const float range = Tower->ReadPropertyValue(EUnitProperty::AttackRange);
        Explosion blast{
            .radius = range > 0 ? range : rule_.radius,
            .damage = DamageIntMath::RoundToDamageInt(rule_.multiplier * (isWorn ? rule_.lowMultiplier : 1) *
                                                      Tower->ReadPropertyValue(EUnitProperty::Atk))};
        if (IsMine(Id())) {
            // The strike itself may be critical, and the blast is no second chance.
            BulletInfo shot = Tower->GetBulletInfo();
            shot.CriHitRate = 0;
            blast = Explosion::Make(Tower.Get(), &shot, blast.radius, blast.damage);
        }
        // Whoever steps on it is struck too: a gene may give long spikes a range shorter than they are.
        if (blast.radius > 0) AddBlastTargets(targets, blast.radius);
        if (targets.empty() || blast.damage < 1) return;
        if (IsMine(Id())) ShowBlast(blast.radius);
        Strike(targets, blast.damage);

        if (!IsAlive() || !Tower->UnitState()) return;
        const float speed = Tower->ReadPropertyValue(EUnitProperty::AttackSpeed);
        cooldown_ = speed > 0 ? 1 / speed : std::numeric_limits<float>::infinity();
        if (!byDestruction) PayForStrike();
    }

    void SetTagMagnitude(float magnitude) {
        tagMagnitude_ = magnitude;
        Refresh();
    }

    const Ref<TowerBase> Tower;
    // Valid while it runs.
    EntityHandle Entity;
    bool HasFailed = false;

private:
    float Durability() const {
        return static_cast<float>(std::max(0, Tower->Hp())) * 100 /
               static_cast<float>(std::max({Tower->MaxHp(), Tower->Hp(), 1}));
    }

    std::int32_t CountFragileSteps() const {
        return Clamp(FloorToInt((100 - Durability() + kDurabilityTolerance) / kDurabilityPerWearStep), 0, 5);
    }

    static void AddTarget(std::vector<Ref<EnemyBase>>& targets, EnemyBase* enemy) {
        if (enemy && !enemy->IsDead() && enemy->Object().IsActive() &&
            std::ranges::count(targets, Ref(enemy)) == 0)
            targets.emplace_back(enemy);
    }

    std::vector<Ref<EnemyBase>> CollectTouchTargets() {
        std::vector<Ref<EnemyBase>> targets;
        LightPhysicsSystem* physics = LightPhysicsSystem::Instance();
        if (!physics) return targets;
        for (const Ref<LightCollider2D>& collider : body_->RefreshTouchColliders()) {
            if (!collider || !collider->IsActiveAndEnabled()) continue;
            physics->Queries().QueryOverlap(collider.Get(), overlaps_);
            // How far an archer can shoot is no part of him.
            for (const Ref<LightCollider2D>& other : overlaps_)
                if (other && !other->TryGet<DetectTargetCompBase>())
                    AddTarget(targets, other->Object().TryGetAbove<EnemyBase>());
        }
        return targets;
    }

    void AddBlastTargets(std::vector<Ref<EnemyBase>>& targets, float range) const {
        SpawnManager* spawner = SpawnManager::TryGetExisting();
        if (!spawner) return;
        for (const UnitStandPoint side : GameUtils::GetOppsiteStandPoint(Tower->StandPoint())) {
            if (side == UnitStandPoint::none) continue;
            std::vector<EnemyBase*> inRange;
            spawner->GetEnemiesInRange(side, Tower->Transform().Position(), range, inRange);
            for (EnemyBase* enemy : inRange) AddTarget(targets, enemy);
        }
    }

    void ShowBlast(float radius) const {
        Explosion::Show(Tower->Transform().Position(), radius);
        Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Level_Item_Destroy);
    }

    // A strike is a shot that doesn't fly: it carries all that is linked to the trap, hits each target once
    // and is gone. As an area it goes on behind a shield.
    void Strike(const std::vector<Ref<EnemyBase>>& targets, std::int32_t damage) const {
        BulletWorldDriver* driver = BulletWorldDriver::Instance();
        if (!driver) return;
        const Ref<BulletTemplateAsset> kind = Load<BulletTemplateAsset>(kStrikeTemplate);
        BulletInfo info = Tower->GetBulletInfo();
        info.damage = damage;
        info.speed = 0;
        info.PenetrationNum = -1;
        info.isChaseTarget = false;
        BulletRuntimeSpawnCapture capture;
        BulletRuntimeSpawnCaptureBuilder::TryBuild(&info, Tower.Get(), &Tower->Object(), kind.Get(), true,
                                                   capture);
        BulletSpawnRequest request = capture.ToRequest(kind.Get());
        request.SourceTower = Tower.Get();
        request.SourceObject = &Tower->Object();
        request.SpawnPosition = Tower->Transform().Position().XY();
        request.PreserveZeroDirection = true;
        request.CountsAsDirectWeaponHit = true;
        if (IsMine(Id())) request.AdditionalFlags = BulletFlags::Explosion;
        const BulletHandle strike = driver->InternalSpawn(request);
        Tower->CallOnTowerAttack();

        BulletWorld& bullets = *driver->Bullets();
        bullets.RunHitBatch([&] {
            for (const Ref<EnemyBase>& enemy : targets) {
                LightCollider2D* body =
                    enemy && !enemy->IsDead() ? enemy->Object().TryGetBelow<LightCollider2D>() : nullptr;
                if (body && strike)
                    bullets.ResolveHit({.Bullet = strike.Get(),
                                        .TargetCollider = body,
                                        .TargetInstanceId = body->InstanceId(),
                                        .ContactPoint = enemy->Transform().Position().XY(),
                                        .HasContactPoint = true});
            }
        });
        bullets.RequestEnd(strike.Get());
    }

    void PayForStrike() const {
        DamageInfo cost;
        cost.damage = std::max(
            1, DamageIntMath::RoundToDamageInt(rule_.cost * static_cast<float>(Tower->MaxHp()) / 100));
        cost.sourceID = Id();
        cost.sourceObj = cost.hitObj = cost.targetObj = &Tower->Object();
        cost.sourceTower = Tower;
        cost.hitPosition = Tower->Transform().Position();
        cost.sourceKind = DamageSourceKind::Skill;
        cost.ignoreArmor = true;
        Tower->TakeCombatDamage(cost);
    }

    void Refresh() {
        if (!body_) return;
        // Whoever hears of a changed attack may take the trap away.
        const auto self = shared_from_this();
        ClearEffects();
        if (!IsAlive() || Tower->IsMortgaged()) return;
        AddEffect(Tower.Get(), EUnitProperty::Atk, EPropertyBonusType::AddValue, rule_.fixedAttack,
                  "FixedAttack");
        const std::int32_t mechanical = TrapAdjacencyUtility::CountAdjacentMechanicalItems(Tower.Get());
        if (Id() == kChainTerminator)
            AddEffect(Tower.Get(), EUnitProperty::AttackRange, EPropertyBonusType::Percent,
                      tagMagnitude_ * static_cast<float>(mechanical), "MechanicalRange");
        if (rule_.growth <= 0) return;
        const float extra = Id() == kMartyrSpikes && mechanical >= kMartyrNeighbours ? tagMagnitude_ : 0;
        std::vector<Ref<TowerBase>> neighbours;
        TrapAdjacencyUtility::CollectAdjacentTowers(Tower.Get(), neighbours, true);
        for (const Ref<TowerBase>& neighbour : neighbours)
            AddEffect(neighbour.Get(), EUnitProperty::Atk, EPropertyBonusType::AddValue,
                      (rule_.growth + extra) * static_cast<float>(destroyCount_), "DestructionGrowth");
    }

    void AddEffect(TowerBase* target, EUnitProperty property, EPropertyBonusType bonus, float value,
                   const char* slot) {
        if (value == 0 || !target || target->IsDead() || !body_) return;
        AttributeContributionHandle handle;
        session_.services.AttributeContributions()->SetSource(
            handle, &target->Object(), target->CombatEntity(), "Tower.Trap." + Id() + "." + slot, property,
            bonus, value, Entity);
        effects_.push_back(handle);
        if (!body_) ClearEffects();
    }

    void ClearEffects() {
        CombatCleanupBatch batch;
        for (const AttributeContributionHandle handle : std::exchange(effects_, {}))
            batch.Run([&] { session_.services.AttributeContributions()->Remove(handle); });
        batch.ThrowIfFailed();
    }

    // A new trap starts from its wear; one that comes back, with a saved run or out of the tray, goes on
    // counting.
    void BeginCounting() {
        if (const UnitState* state = Tower->UnitState()) {
            destroyCount_ = ClampToInt32(state->GetPersistentMechanismInteger(kDestructionsKey));
            fragileSteps_ = ClampToInt32(state->GetPersistentMechanismInteger(kWearStepsKey));
            if (destroyCount_ > 0 || SaveManager::IsRunBeingRestored()) return;
        }
        destroyCount_ = fragileSteps_ = CountFragileSteps();
        SaveCounts();
    }

    void SaveCounts() const {
        if (rule_.growth <= 0) return;
        const auto save = [&](const MechanismKey& key, std::int32_t count) {
            UnitState* state = IsAlive() ? Tower->UnitState() : nullptr;
            if (state && state->GetPersistentMechanismInteger(key) != count)
                state->SetMechanismValue(key, count);
        };
        save(kDestructionsKey, destroyCount_);
        save(kWearStepsKey, fragileSteps_);
    }

    void CountDestructions(std::int32_t count) {
        destroyCount_ = AddSaturating(destroyCount_, count);
        SaveCounts();
        Refresh();
    }

    void OnItemDestroyed(const FieldItem* item) {
        if (item && item != Tower.Get() &&
            !CombinationManager::IsUnitBeingConsumedInCombination(&item->Object()))
            CountDestructions(1);
    }
    void OnTowerDestroyed(TowerBase* tower) { OnItemDestroyed(tower); }
    void OnGeneDestroyed(GeneBase* gene) { OnItemDestroyed(gene); }

    void OnSimulatedDestroyed(const SceneObject* destroyed) {
        if (!IsAlive()) return;
        CountDestructions(1);
        if (Tower && destroyed == &Tower->Object()) owner_.NotifyTowerDying(Tower.Get());
    }

    // Each step of wear counts as a destruction, and healing takes none back.
    void OnDamaged() {
        const std::int32_t steps = CountFragileSteps();
        if (steps > fragileSteps_) CountDestructions(steps - std::exchange(fragileSteps_, steps));
    }

    TrapRuntimeService& owner_;
    const StatusSession& session_;
    TrapTowerConfiguration rule_;
    float tagMagnitude_;
    // Null unless it runs.
    std::unique_ptr<TrapBodyState> body_;
    std::vector<AttributeContributionHandle> effects_;
    LightPhysicsQueries::Results overlaps_;
    SubscriptionBag subscriptions_;
    std::int32_t destroyCount_ = 0;
    std::int32_t fragileSteps_ = 0;
    float cooldown_ = 0;
};

// Mines are the traps whose rows say how far their blast reaches.
bool TrapRuntimeService::IsMine(std::string_view contentId) {
    const MechanismRow* row = TrapTowerConfiguration::Table().TryFindRow(contentId, 0);
    return row && std::ranges::count(row->reads, "radius", &MechanismRead::field) > 0;
}

TrapRuntimeService::StatePtr TrapRuntimeService::Find(std::int32_t objectId) const {
    const StatePtr* state = states_.Find(objectId);
    return state ? *state : nullptr;
}

void TrapRuntimeService::CopyStates(std::vector<StatePtr>& into) const {
    into.clear();
    for (const auto& [id, state] : states_) into.push_back(state);
}

bool TrapRuntimeService::Register(TowerBase* tower, const TrapTowerConfiguration& configuration) {
    if (disposed_ || !tower) return false;
    const std::int32_t id = tower->Object().InstanceId();
    const EntityHandle running = Contains(id) ? Find(id)->Entity : EntityHandle();
    Remove(id, false);
    const float magnitude = TryGetTagMagnitude(id).value_or(
        configuration.contentId == kChainTerminator ? kDefaultChainRangePercent : 0);
    const auto state = std::make_shared<TrapState>(*this, *tower, configuration, magnitude);
    states_.InsertOrAssign(id, state);
    if (running.IsValid()) state->Start(running);
    return true;
}

void TrapRuntimeService::Remove(std::int32_t objectId, bool forgetReusableState) {
    if (forgetReusableState) tagMagnitudes_.erase(objectId);
    const StatePtr state = Find(objectId);
    if (states_.Remove(objectId)) state->Dispose();
}

void TrapRuntimeService::Activate(EntityHandle entity) {
    const SceneObject* object = session_.entityMap.TryGetObject(entity);
    if (const StatePtr state = object ? Find(object->InstanceId()) : nullptr) state->Start(entity);
}

void TrapRuntimeService::Deactivate(EntityHandle entity) {
    for (const auto& [id, state] : states_)
        if (state->Entity == entity) return StatePtr(state)->Dispose();
}

void TrapRuntimeService::Tick(float deltaSeconds) {
    CopyStates(ticked_);
    for (const StatePtr& state : ticked_) {
        try {
            state->Tick(deltaSeconds);
        } catch (...) {
            if (!std::exchange(state->HasFailed, true)) GameLog::LogException(std::current_exception());
        }
    }
    ticked_.clear();
}

void TrapRuntimeService::NotifyTowerDying(TowerBase* tower) {
    const StatePtr dying = tower ? Find(tower->Object().InstanceId()) : nullptr;
    if (!dying) return;
    if (dying->Id() == kBerserkMine) dying->Trigger(true);
    if (dying->Id() != kChainTerminator) return;
    std::vector<StatePtr> traps;
    CopyStates(traps);
    for (const StatePtr& trap : traps)
        if (IsMine(trap->Id()) && (trap == dying || trap->IsAlive())) trap->Trigger(true);
}

void TrapRuntimeService::Dispose() {
    disposed_ = true;
    tagMagnitudes_.clear();
    CombatCleanupBatch batch;
    for (const auto& entry : std::exchange(states_, {})) batch.Dispose(entry.second);
    batch.ThrowIfFailed();
}

bool TrapRuntimeService::ConfigureTag(TowerBase* tower, const TowerTagConfiguration& configuration,
                                      std::vector<EItemTag>& affectedTags) {
    if (!tower || !TrapAdjacencyUtility::CountsMechanicalItems(configuration.contentId)) return false;
    const std::int32_t id = tower->Object().InstanceId();
    tagMagnitudes_[id] = configuration.primaryMagnitude;
    for (const EItemTag tag : TrapAdjacencyUtility::MechanicalFallbackTags)
        if (std::ranges::count(affectedTags, tag) == 0) affectedTags.push_back(tag);
    if (const StatePtr state = Find(id)) state->SetTagMagnitude(configuration.primaryMagnitude);
    return true;
}

bool TrapRuntimeService::TryGetTagEffectState(const TowerBase* tower, std::int32_t applyIndex,
                                              std::int32_t& state) const {
    constexpr std::int32_t kNoSuchEffect = -2, kInactive = -1, kReached = 0;
    state = kNoSuchEffect;
    if (!tower) return false;
    const std::string& id = tower->Data() ? tower->ContentId() : tower->SpecifiedID();
    if (!TrapAdjacencyUtility::CountsMechanicalItems(id)) return false;
    if (applyIndex != 0) return true;
    const std::int32_t mechanical = TrapAdjacencyUtility::CountAdjacentMechanicalItems(tower);
    if (id == kMartyrSpikes)
        state = mechanical >= kMartyrNeighbours ? kReached : kInactive;
    else
        state = mechanical > 0 ? mechanical : kInactive;
    return true;
}

std::optional<float> TrapRuntimeService::TryGetTagMagnitude(std::int32_t objectId) const {
    const auto found = tagMagnitudes_.find(objectId);
    return found != tagMagnitudes_.end() ? std::optional(found->second) : std::nullopt;
}

}  // namespace game
