/*
 * Carries a tower from the loading of its record through fights to its death. LoadDataByID looks
 * the record up; LoadData parses it, removes what the former content left behind, registers the
 * tower with the combat services and then raises OnUnitInit. In TakeDamage a hit passes vetoes,
 * modifiers and armor, and what is left goes to TakeHealthDamage, which may end in Dead. Changes
 * of links refresh the bonuses that depend on neighbours, and each shot reads its numbers anew in
 * FillBulletInfo. The runtime services come from accessors that may return null, which is why
 * calls on them are guarded.
 */
#include "field/entities/tower_base.h"

#include "catalog/black_board/game_black_board.h"
#include "catalog/damage/damage_int_math.h"
#include "combat/content/definitions/unit_definition_factory.h"
#include "combat/content/reader/configuration_snapshot.h"
#include "combat/content/towers/tower_mechanism_definition.h"
#include "combat/content/towers/tower_tag_configuration.h"
#include "combat/session/combat_entity_lifecycle.h"
#include "combat/statuses/armor_retention_service.h"
#include "combat/statuses/damage_negation_service.h"
#include "combat/statuses/host_damage_commit.h"
#include "core/events/events_manager.h"
#include "engine/animation/feedback_player.h"
#include "engine/audio/sound_system.h"
#include "engine/base/holds.h"
#include "engine/base/numbers.h"
#include "engine/base/text.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/process_hooks.h"
#include "field/bullets/bullet_info.h"
#include "field/entities/tower_attack_solver_bullet.h"
#include "field/entities/tower_stat_limits.h"
#include "field/entities/unit_health_rules.h"
#include "field/grid/grid_unit.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "field/grid/input/mouse_input_manager.h"
#include "field/obstacles/obstacle_runtime_service.h"
#include "mechanics/genes/mana_runtime_service.h"
#include "mechanics/links/connector_runtime_service.h"
#include "mechanics/links/grid_adjacency_rules.h"
#include "mechanics/towers/charging_compensation_service.h"
#include "mechanics/towers/guard_combat_runtime_service.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/towers/tower_tag_runtime_service.h"
#include "mechanics/towers/trap_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "meta/achievement_events.h"
#include "meta/meta_progress_runtime.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/loop/level_manager.h"
#include "run/modes/difficulty_manager.h"
#include "skills/bonds/skill_bond_runtime_service.h"
#include "skills/new_meta_skill_runtime.h"

namespace game {

REGISTER_TYPE(TowerBase)
    .Base<FieldItem>()
    .Field("isChaseTarget", &TowerBase::isChaseTarget)
    .Field("_feedbackOnFire", &TowerBase::_feedbackOnFire)
    .Field("_feedbackOnPowerUp", &TowerBase::_feedbackOnPowerUp);
// For a gun that is to show more than the punch that all have.
MAY_STAY_EMPTY(TowerBase, "_feedbackOnFire");

// Both events are static and shared by all towers, so they pass the tower concerned.
Event<TowerBase*> TowerBase::OnRewardChanged;
Event<TowerBase*> TowerBase::OnAnyHpDamaged;

namespace {

// Marks armor gained by attacking. AddArmorFromAttack hands it in as the reason, and
// NotifyArmorCommitted compares against it to tell this gain from others.
constexpr std::string_view kAttackGain = "Armor.AttackGain";
constexpr std::string_view ForceWaveSeriesTowerIds[] = {"T_ForceWaveGun", "T_ImpactGenerator",
                                                        "T_FortressArrayCannon"};

// Static events outlive the towers and their listeners, so a reset has to empty them explicitly.
REGISTER_HOOK(ProcessStage::Reset, "TowerBase", [] {
    TowerBase::OnRewardChanged.Clear();
    TowerBase::OnAnyHpDamaged.Clear();
});

// Between the last kill and the settlement, the run already counts as won and may go on as an endless one.
bool HasWonRun() {
    // Without a level manager the run counts as not won, so the basement can still be hurt.
    const LevelManager* level = LevelManager::TryGetExisting();
    return level && level->IsVictorySettlementPhase();
}

void ShowHurtText(TowerBase& tower, std::int32_t damage) {
    if (auto* texts = FloatingTextManager::TryGetExisting())
        texts->ShowTowerHurtText(&tower, static_cast<float>(damage));
}

// The dragon is heard, for its keeper may be looking elsewhere.
void CryOut() {
    static const SoundEventId cry = SoundEventId::OfPath("event:/Fight/DragonHurt");
    SoundSystem::Shared().PlayOnce(cry);
}

}  // namespace

void PlayAttackScalePunch(Transform& target) {
    constexpr const char* kId = "AttackScale";
    // Completing the last punch first keeps fast shots from piling up scale.
    CompleteTweens(target, kId);
    // The id must be the one passed to CompleteTweens above, or the running punch would not be
    // found and finished.
    PunchScale(target, {0.08f, 0.08f, 0.08f}, 0.1, 1, 1).SetId(kId);
}

bool TowerSpecialRuleUtility::IsForceWaveSeriesTower(const TowerBase* tower) {
    return tower && IsForceWaveSeriesTower(tower->ContentId());
}

bool TowerSpecialRuleUtility::IsForceWaveSeriesTower(std::string_view id) {
    return std::ranges::count(ForceWaveSeriesTowerIds, id) > 0;
}

// The mechanism definition is allocated here and later only overwritten in place, so
// ParseMechanism and RegisterGameplay may dereference it without a check.
TowerBase::TowerBase()
    : FieldItem({.className = "TowerBase",
                 .resourceRule = "Resource.Tower",
                 .maximumHealthSource = "Tower.MaxHp",
                 .skipsEqualHealthWrites = false}),
      mechanismDefinition_(std::make_unique<TowerMechanismDefinition>()) {}

// Defined here because the header only forward-declares TowerMechanismDefinition, and unique_ptr
// needs the complete type to delete it.
TowerBase::~TowerBase() = default;

void TowerBase::OnCreate() {
    FindParts();
    attackSolver = Object().TryGetBelow<TowerAttackSolver_Bullet>();
    SetAttackVisualTransform(nullptr);
}

void TowerBase::RegistEvents() {
    // This check is needed besides the base class's work: a second pass could otherwise add
    // PlayAttackVisual to OnTowerAttack again.
    if (ifEventsRegisted) return;
    FieldItem::RegistEvents();
    OnTowerAttack.Add(this, &TowerBase::PlayAttackVisual);
}

void TowerBase::OnStart() {
    FieldItem::OnStart();
    OnUnitStart.Raise();
    RefreshDamageMask();
}

bool TowerBase::IsBasement() const {
    return gridUnit && gridUnit->UnitType() == GridUnitType::Basement;
}

bool TowerBase::IsCharging() const {
    return data_ && Holds(data_->MechanismExplanationTypes, MechanismExplanationType::Charging);
}

// ---- loading

void TowerBase::LoadDataByID(const std::string& id, const LoadCallback& onLoaded) {
    GameLog::LogInfo("Loading Tower Data by ID: " + id);
    const auto* board = GameBlackBoard::Instance();
    // Without a board or a record, data_ is already null when LoadData warns and returns. Calling
    // LoadData directly with null leaves the former record in place.
    data_ = board ? board->GetTowerData(id) : nullptr;
    LoadData(data_.Get(), onLoaded);
}

// A null record changes nothing, and one of the wrong type throws before data_ is assigned. After
// that the order matters: the mechanism is parsed before the services and the state are set up
// from it, and OnUnitInit comes last, so that its listeners find a finished tower.
void TowerBase::LoadData(EntityDataSO* data, const LoadCallback& onLoaded) {
    if (!data) return GameLog::LogWarning(Name() + ":无效的数据！");
    auto* record = dynamic_cast<TowerDataSO*>(data);
    if (!record) throw Error(ErrorKind::InvalidCast, "'" + data->ID + "' is not the record of a tower.");
    data_ = record;
    CancelArmorEffects();
    ParseMechanism();
    EnsureCombatServicesForContentLoad();
    InitializeContentState(onLoaded);
    OnUnitInit.Raise();
}

// Needs data_. The old definition is reset first, so that no value of a former record survives
// where the new one sets none. The attributes are built from the parsed mechanism and therefore
// follow it. The flag records that parsing took place, whatever TryParse returned.
void TowerBase::ParseMechanism() {
    const auto values = CombatConfigurationSnapshot::Parse(data_->ID, data_->MechParams);
    *mechanismDefinition_ = {};
    TowerMechanismDefinition::TryParse(data_->ID, values.Values(), *mechanismDefinition_);
    attributeDefinition_ = UnitDefinitionFactory::Create(data_.Get(), *mechanismDefinition_);
    hasMechanismDefinition_ = true;
}

// Also runs when a tower that is already in play gets a new record. Links and service state of the
// old content are released before ResetStateForLoad, and the new values are written only after it.
void TowerBase::InitializeContentState(const LoadCallback& onLoaded) {
    ClearLinkEffects();
    if (auto* mechanics = TowerMechanics()) mechanics->PrepareTowerForReload(this);
    if (auto* mana = ManaRuntime()) mana->PrepareManaTowerForReload(this);
    ResetStateForLoad();

    SetTags(data_->Tags);
    rarity_ = data_->RankLevel;
    SetBuyCost(static_cast<float>(data_->BuyCost));
    SetReward(static_cast<float>(data_->SellCost));
    // Emptied before ConfigureTagMechanism, which hands this same list to the tag service to work
    // on.
    Tags_BeAffected.clear();
    if (auto* tags = TowerTags()) {
        tags->Reset(&Object());
        tags->Remove(Object().InstanceId());
    }

    ApplyPreparedStateBeforeGameplay();
    ConfigureTagMechanism();
    RegisterGameplay();
    // Comes after RegisterGameplay, because registering stores the weapon's plain numbers and
    // could overwrite modifiers applied earlier.
    if (auto* difficulty = DifficultyManager::TryGetExisting()) {
        difficulty->ApplyPassiveModifiersToTower(this);
        difficulty->ApplyShopDebuffsToUnit(*this);
    }
    // RegisterGameplay has done this for a charging tower, but the difficulty modifiers came after
    // it.
    RefreshChargingAttackSpeedCompensation();
    RefreshAttackSolverRuntimeState();
    // The callback sees the tower registered and modified, but still before LoadData raises
    // OnUnitInit.
    if (onLoaded) onLoaded(&persistence_);
}

void TowerBase::ConfigureTagMechanism() {
    TowerTagConfiguration configuration;
    TowerTagConfiguration::TryParse(data_->ID, data_->TagParams, configuration);
    // Only a tower with all three texts blank is skipped. A description alone is enough to reach
    // the service, and then a refusal is logged.
    if (IsBlank(data_->TagParams) && IsBlank(data_->MechDescription) && IsBlank(data_->MechDescription2))
        return;
    TowerTagRuntimeService* tags = TowerTags();
    if (tags && !tags->TryConfigure(this, configuration, Tags_BeAffected))
        GameLog::LogWarning(data_->ID + " 的标签机制未注册到 正式战斗");
}

void TowerBase::RegisterGameplay() {
    // This method is public, so it may run before any parse. In that case a record must already be
    // loaded, since ParseMechanism reads data_.
    if (!hasMechanismDefinition_) ParseMechanism();
    if (auto* lifecycle = EntityLifecycle()) {
        // A service may reload the tower while it registers it.
        const TowerMechanismDefinition definition = *mechanismDefinition_;
        lifecycle->RegisterTower(this, definition);
    }
    // Registering stores the weapon's plain numbers, without what the tags of its neighbours had added.
    if (auto* tags = TowerTags(); tags && tags->TryGetStackState(&Object())) RefreshLinkDependentBonuses();
    if (IsCharging()) RefreshChargingAttackSpeedCompensation();
    if (IsWall()) DamageNegationRules::SetDamageNegateChance(&Object(), "Wall", WallEnemyAttackNegateChance);
}

void TowerBase::RefreshChargingAttackSpeedCompensation() {
    if (auto* compensation = ChargingCompensation()) compensation->Refresh(this);
}

void TowerBase::RefreshAttackSolverRuntimeState() {
    // Looks again if OnCreate found no solver below; a tower that still has none is simply left
    // alone.
    if (!attackSolver) attackSolver = Object().TryGetBelow<TowerAttackSolver_Bullet>();
    if (attackSolver) attackSolver->RefreshRuntimeState();
}

// ---- armor

void TowerBase::AddArmorFromAttack(std::int32_t amount) {
    GainArmor(amount, kAttackGain);
}

std::int32_t TowerBase::ModifyArmorGain(std::int32_t amount) {
    return NewMetaSkillRuntime::ModifyArmorGain(this, amount);
}

// OnAttackArmorGained is raised only for a rise, on this tower's own state, whose reason is
// kAttackGain. A change from 5 to 12 then raises 7; a loss, or a gain for another reason, reaches
// only the base class and the achievements.
void TowerBase::NotifyArmorCommitted(const UnitResourceChange& change) {
    const std::int32_t before = ClampToInt32(change.before), after = ClampToInt32(change.after);
    FieldItem::NotifyArmorCommitted(change);
    AchievementEvents::TriggerAnyTowerArmorChanged(this, before, after);
    const bool isSameUnit = UnitState() && UnitState()->Id() == change.unit;
    if (after > before && isSameUnit && change.reason && change.reason->InstanceKey() == kAttackGain)
        OnAttackArmorGained.Raise(after - before);
}

float TowerBase::KeepArmorPercent() const {
    float percent = FieldItem::KeepArmorPercent();
    // The bond adds to the base percentage instead of replacing it, and only for walls.
    if (ArmorRetention() && IsWall() && SkillBondRuntimeService::IsActive("B_MagneticShell"))
        percent += ArmorRetention()->GetGlobalKeepArmorPercent("ConchShell");
    return percent;
}

// ---- damage, healing and death

void TowerBase::TakeDamage(DamageInfo& hit) {
    // Once the run counts as won, the basement takes no more damage, so it can't die during the
    // settlement.
    if (!HostDamageCommit::CanReceiveDamage(this) || (IsBasement() && HasWonRun())) return;
    const HostStay stay(*this);
    if (!PassesVetoes(hit)) return;

    // Kept before the reductions that follow, because the wall achievement counts the hit as it
    // arrived. If armor and obstacles bring a hit of 30 down to 0, the wall still reports 30.
    const std::int32_t incoming = hit.damage;
    ApplyIncomingDamageEffects(hit);
    NewMetaSkillRuntime::ModifyItemIncomingDamage(this, hit);
    const bool obstacleTookAll = Obstacles() && Obstacles()->ReduceIncomingDamage(&Object(), hit);
    if (auto* meta = MetaProgressRuntime::TryGetExisting())
        meta->ModifyItemIncomingDamage(gridUnit.Get(), hit);
    // Armor comes after the other modifiers, so it is spent only on what they leave over.
    AbsorbWithArmor(hit);
    // A transferred hit ends here for this tower: no announcement, no wall achievement, no health
    // loss and no OnDamaged.
    if (Connectors() && Connectors()->TryTransferPostArmorDamage(this, hit)) return;
    AnnounceHit(hit);

    const bool isWall = gridUnit && IsWall();
    if (isWall && incoming >= 1) AchievementEvents::TriggerWallAbsorbDamage(incoming);
    if (hit.damage > 0) return TakeHealthDamage(hit, stay);

    // A wall that still has armor shrugs a blocked hit off in silence.
    const bool shrugsOff = isWall && Armor() > 0;
    // Reached only when no damage is left. A wall with 5 armor remaining shows a zero only if an
    // obstacle took the whole hit; a wall whose armor was just used up shows it like any other
    // tower.
    if (hit.showZeroDamageText && (obstacleTookAll || !shrugsOff)) ShowHurtText(*this, 0);
    if (hit.triggerDamagedEventWhenZeroDamage && !shrugsOff) OnDamaged.Raise();
}

void TowerBase::TakeHealthDamage(DamageInfo& hit, const HostStay& stay) {
    if (!LowerHealth(hit, stay)) return;
    ShowHurtText(*this, hit.damage);
    PlayHitEffect();
    if (IsBasement()) CryOut();
    OnDamaged.Raise();
    // A listener may have killed or stored the tower already.
    const bool dies = !IsDead() && stay.Lasts() && Hp() <= 0 && !BeforeDead();
    OnAnyHpDamaged.Raise(this);
    // Checked again because a listener of OnAnyHpDamaged may have killed the tower, and Dead must
    // not run twice.
    if (!dies || IsDead()) return;
    PlayDeathEffect();
    Dead();
}

void TowerBase::RecoverHp(std::int32_t amount, bool allowOverhealEvent,
                          bool showRecoveryTextOnSuppressedOverheal) {
    // The healing methods differ only in their options and in whether they return the result; each
    // passes OnRecovered to Recover.
    Recover(amount, {allowOverhealEvent, showRecoveryTextOnSuppressedOverheal, true}, &OnRecovered);
}

UnitHealingResult TowerBase::RecoverHpShowingAppliedAmount(std::int32_t amount) {
    return Recover(amount, {}, &OnRecovered);
}

UnitHealingResult TowerBase::RecoverHpWithResult(std::int32_t amount) {
    return Recover(amount, {.showResolvedAmount = true}, &OnRecovered);
}

void TowerBase::Dead() {
    // Set first, so that listeners called below already see the tower as dead and TakeHealthDamage
    // doesn't start a second death.
    SetIsDead(true);
    WeightManager::SnapshotDestroyedWeight(&Object());
    // Each step runs through the batch, and failures surface only in ThrowIfFailed at the end. A
    // listener that throws thus can't keep the tower from leaving the field. LeaveField is the
    // last step, after everyone has been told.
    CombatCleanupBatch batch;
    if (auto* traps = Traps()) batch.Run([&] { traps->NotifyTowerDying(this); });
    RunDeathListeners(batch);
    if (IsBasement()) batch.Run([] { EventsManager::CallEvent<EventType::TO_OnBasementDead>(); });
    batch.Run([&] { EventsManager::CallEventCompleting<EventType::T1_OnTowerDead>(this); });
    LeaveField(batch);
    batch.ThrowIfFailed();
}

// ---- links

void TowerBase::ClearLinks() {
    links.Clear();
    RefreshMechanismTags();
}

void TowerBase::ApplyLinks(std::span<const Ref<GridUnit>> neighbours) {
    // The base class goes first, because the refresh reads the links that it sets.
    FieldItem::ApplyLinks(neighbours);
    RefreshLinkDependentBonuses();
}

void TowerBase::RefreshMechanismTags() {
    if (auto* mechanics = TowerMechanics()) mechanics->RefreshTowerMechanicLinkDependentBonuses(this);
    if (auto* guards = GuardCombat()) guards->RefreshGuardTag(this);
    if (auto* connectors = Connectors()) connectors->RefreshTag(this);
}

void TowerBase::RefreshLinkDependentBonuses() {
    if (auto* mana = ManaRuntime()) mana->RefreshManaAdjacentRecipients(this);
    RefreshMechanismTags();
    // The service receives the links together with a test that picks out the direct neighbours
    // among them.
    if (auto* tags = TowerTags())
        tags->ApplyLinkSnapshot(this, links, [this](const ILinkable* unit) { return IsAdjacentLink(unit); });
}

bool TowerBase::IsAdjacentLink(const ILinkable* unit) const {
    return unit && GridAdjacencyRules::AreNeighbors(&Object(), unit->GetSceneObject());
}

// ---- shots

BulletInfo TowerBase::GetBulletInfo() {
    BulletInfo info;
    FillBulletInfo(info);
    return info;
}

void TowerBase::FillBulletInfo(BulletInfo& info) {
    // First, so that the attack read below includes it.
    RefreshChargingAttackSpeedCompensation();
    info.damage = DamageIntMath::TruncateToDamageInt(ReadPropertyValue(EUnitProperty::Atk));
    info.CriHitRate = ReadPropertyValue(EUnitProperty::CriHitRate);
    info.CriHitDamage = ReadPropertyValue(EUnitProperty::CriHitDamage);
    info.damageType = GetResolvedBulletDamageType();
    info.speed = ReadPropertyValue(EUnitProperty::BulletSpeed);
    info.strenth = ReadPropertyValue(EUnitProperty::BulletImpulseStrenth);
    info.standPoint = StandPoint();
    info.PenetrationNum = ToInt32(ReadPropertyValue(EUnitProperty::BulletPenetrationNum));
    info.sourceID = ContentId();
    info.sourceObj = Object();
    // Either source is enough: the tower's own setting or seeker tracking granted through an
    // obstacle.
    info.isChaseTarget = isChaseTarget || (Obstacles() && Obstacles()->HasSeekerTracking(&Object()));
    info.lifeStealRecoveryMultiplier = 1;
}

// Mana wins over the record's damage type if either the current tags or the record's tags hold it.
// A tower recorded as Normal that gains the Mana tag fires Mana. Without a record and without the
// tag the result is Normal.
DamageType TowerBase::GetResolvedBulletDamageType() const {
    // To the letter: a gun that belongs to every family still fires what it was made for.
    if (Holds(Tags(), EItemTag::Mana)) return DamageType::Mana;
    if (!data_) return DamageType::Normal;
    return Holds(data_->Tags, EItemTag::Mana) ? DamageType::Mana : data_->BulletDamageType;
}

// ---- looks and pointer

void TowerBase::SetAttackVisualTransform(engine::Transform* transform) {
    // Falls back from the given transform to that of the sprite, and from there to the tower's
    // own, so there is always a target.
    attackVisual_ = transform ? transform : sr ? &sr->Transform() : &Transform();
}

void TowerBase::BeginAttackVisualOverride(engine::Transform* transform) {
    // Kept apart from attackVisual_, so that ending the override brings back the former target by
    // itself.
    attackVisualOverride_ = transform;
}

void TowerBase::PlayAttackVisual() {
    // The target is dereferenced next, so an empty one is first replaced by the default.
    if (!attackVisual_) SetAttackVisualTransform(nullptr);
    PlayAttackScalePunch(attackVisualOverride_ ? *attackVisualOverride_ : *attackVisual_);
    if (_feedbackOnFire) _feedbackOnFire->Play();
    if (data_ && data_->AudioKey != Audio::AudioKey::None)
        Audio::AudioManager::Instance().PlayOneShotSFX(data_->AudioKey);
}

void TowerBase::SetBodyVisualRenderer(SpriteRenderer* renderer) {
    // Setting the same renderer again raises nothing. Null drops the override, and
    // BodyVisualRenderer returns the base sprite again.
    if (bodyOverride_.Get() == renderer) return;
    bodyOverride_ = renderer;
    BodyVisualRendererChanged.Raise();
}

void TowerBase::SetBodySkillFeedbackEnabled(bool isEnabled) {
    // The exchange stores the new value and yields the old one, so the event is raised only on a
    // real change. It shares this event with the renderer, so listeners should read both again.
    if (std::exchange(bodyReceivesSkillFeedback_, isEnabled) != isEnabled) BodyVisualRendererChanged.Raise();
}

void TowerBase::PlayClickPowerUpFeedback() {
    Audio::AudioManager::Instance().PlayOneShotSFX(Audio::AudioKey::_SFX_Interact_OnTowerPowerUp);
    if (!_feedbackOnPowerUp) return;
    // Stopped first, so that quick clicks restart the effect from its beginning.
    _feedbackOnPowerUp->Stop();
    _feedbackOnPowerUp->Play();
}

void TowerBase::OnOverlayMouseEnter() {
    const auto* input = MouseInputManager::TryGetExisting();
    // A missing input manager doesn't block hovering. The exit event has no such gate, so
    // listeners may get an exit without an enter before it.
    if (GameplayInputGate::CanHandleGameplayHover() && (!input || input->DragUnitInputEnabled()))
        OnMouseEnterEvent.Raise();
}

}  // namespace game
