/*
 * Keeps the health, armor, price, tags and links of an item on the field and carries out its hits,
 * healing and death. The numbers live in the bound unit state, or in the persistence binding while
 * no state is bound, and the getters and setters choose between the two. The steps of a hit edit
 * one DamageInfo in place, so what armor absorbs is gone from the damage that health loses.
 * Listeners may end or reload the item in the middle of a step, so the code checks again
 * afterwards that it still deals with the same unit.
 */
#include "field/entities/field_item.h"

#include "catalog/damage/damage_int_math.h"
#include "combat/session/combat_entity_lifecycle.h"
#include "combat/statuses/armor_retention_service.h"
#include "combat/statuses/damage_negation_service.h"
#include "combat/statuses/host_damage_commit.h"
#include "core/content/entity_data.h"
#include "core/events/events_manager.h"
#include "core/logging/game_log.h"
#include "core/vocabulary/item_family.h"
#include "economy/virtual_coin_manager.h"
#include "engine/animation/feedback_player.h"
#include "engine/audio/sound_system.h"
#include "engine/base/numbers.h"
#include "engine/base/scratch_list.h"
#include "engine/registry/register.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/tower_base.h"
#include "field/entities/tower_stat_limits.h"
#include "field/entities/unit_damage_mask_utility.h"
#include "field/entities/unit_health_rules.h"
#include "field/entities/unit_persistence_binding.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/biome_obstacle_behaviour.h"
#include "field/obstacles/obstacle_runtime_service.h"
#include "field/physics2d/light_body.h"
#include "mechanics/genes/mortgage_runtime_service.h"
#include "mechanics/links/attribute_runtime_service.h"
#include "mechanics/towers/tower_mechanic_runtime_service.h"
#include "mechanics/weight/weight_manager.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/camera/camera_controller.h"
#include "presentation/effects/armor_effect_pool.h"
#include "presentation/effects/particle_manager.h"
#include "presentation/effects/wrecks.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/modes/difficulty_manager.h"

namespace game {

REGISTER_TYPE(FieldItem).Base<EntityWithData>().Field("_feedbackOnRecovery", &FieldItem::_feedbackOnRecovery);

namespace {

// The effect is turned by a random angle between minus and plus this many degrees.
constexpr float kHitEffectTiltDegrees = 25;

// Healing that overflows can armor or heal others, whose healing overflows in turn: two such items could keep
// each other busy for ever. The healing at this length of a chain no longer tells what overflows.
constexpr int kLongestOverhealChain = 4;
// Zero outside of such a chain. Recover reads it when it is called, to learn how deep in the chain
// its healing stands.
int overhealChain = 0;

// Sets the length while the listeners of one overflow run and puts the earlier length back at the
// end of the scope, also when a listener throws. Links may nest, and each then restores the length
// of the one around it.
class OverhealChainLink {
public:
    explicit OverhealChainLink(int length) : before_(std::exchange(overhealChain, length)) {}
    ~OverhealChainLink() { overhealChain = before_; }
    OverhealChainLink(const OverhealChainLink&) = delete;
    OverhealChainLink& operator=(const OverhealChainLink&) = delete;

private:
    int before_;
};

// Calls the listeners in the order of their capture. An exception isn't caught here, so those
// after the one that threw aren't called.
void RaiseCaptured(const Event<std::int32_t>::Captured& listeners, std::int32_t amount) {
    for (std::size_t i = 0; i < listeners.Count(); ++i) listeners.Call(i, amount);
}

// Whoever looks elsewhere hears it when an enemy has taken half of a gun's or a charm's health: once, while
// it can still be saved. Walls are there to be bitten, and the dragon cries by itself.
bool IsWorthAWarning(const FieldItem& item, std::int32_t hpBefore, const DamageInfo& hit) {
    // Damage from other kinds of source stays silent.
    const bool isByEnemy =
        hit.sourceKind == DamageSourceKind::EnemyAttack || hit.sourceKind == DamageSourceKind::Bullet;
    // Doubling in 64 bits can't overflow. With a maximum of 100, a hit from 60 to 50 warns, since
    // 120 > 100 and 100 <= 100. The next one, from 50 to 40, doesn't, since 100 > 100 is false. An
    // item healed above half can warn again.
    const std::int64_t max = item.MaxHp();
    const bool fallsBelowHalf =
        2 * std::int64_t{hpBefore} > max && 2 * std::int64_t{item.Hp()} <= max && item.Hp() > 0;
    // Null for an item that isn't a tower, which then passes the last test.
    const auto* tower = dynamic_cast<const TowerBase*>(&item);
    return isByEnemy && fallsBelowHalf && !(tower && (tower->IsWall() || tower->IsBasement()));
}

// A unit without an entity or a bound state gets the default id, so such units share one place in
// the sorting.
UnitId UnitIdOf(const ILinkable& unit) {
    const auto* entity = unit.GetSceneObject()->TryGet<EntityWithData>();
    return entity && entity->UnitState() ? entity->UnitState()->Id() : UnitId();
}

// Each id is looked up once: that costs more than all the comparing.
void SortByUnitId(LinkTopology& links) {
    using Key = std::pair<const ILinkable*, UnitId>;
    // The links are dereferenced while this list is filled, so invalid ones have to be removed
    // before the call.
    const ScratchList<Key> keys;
    for (const Ref<ILinkable>& link : links) keys->emplace_back(link.Get(), UnitIdOf(*link));
    const auto idOf = [&](const ILinkable& unit) {
        // The result is used without a check: the keys were made from these same links, so the
        // unit is among them.
        return std::ranges::find(*keys, &unit, &Key::first)->second;
    };
    links.Sort([&](const ILinkable& a, const ILinkable& b) { return idOf(a) < idOf(b); });
}

}  // namespace

// Sends a hit through the target's own TakeDamage and works out the result from what that leaves
// in the hit. The caller's hit is changed on the way. A target that can't receive damage gives an
// empty result.
HostDamageResult UnitHealthRules::CommitCombatDamage(IDamageable& target, DamageInfo& hit) {
    if (!HostDamageCommit::CanReceiveDamage(&target)) return {};
    // Read beforehand, because the amount applied can't be told from the health that is left.
    const std::int32_t hpBefore = target.Hp();
    // Marks the hit for the steps below: PassesVetoes then skips BeforeHitted, and AnnounceHit
    // doesn't raise OnUnitHurt.
    hit.combatDamage = true;
    target.TakeDamage(hit);
    // What is left after vetoes, negation and armor. If 50 is left for a target with 30 health, 50
    // is resolved and 30 applied. If armor took it all, nothing counts as committed.
    const std::int32_t resolved = std::max(hit.damage, 0);
    return {.ResolvedDamage = resolved,
            .AppliedDamage = std::clamp(hpBefore, 0, resolved),
            .Killed = target.IsDead(),
            .Committed = resolved > 0};
}

// Without a difficulty manager the amount stays as it is.
std::int32_t UnitHealthRules::ScaleRepair(const EntityWithData& unit, std::int32_t amount) {
    auto* difficulty = DifficultyManager::TryGetExisting();
    return difficulty ? difficulty->ScaleRepair(unit, amount) : amount;
}

bool UnitHealthRules::LowerHealth(EntityWithData& unit, const DamageInfo& hit, const HostStay& stay) {
    if (!stay.Lasts()) return false;
    // Widened before the sign is turned, so even the lowest 32-bit number can be negated.
    stay.State().ChangeResource(UnitResource::Health, -std::int64_t{hit.damage},
                                unit.CreateDamageResourceReason(hit, "Health"));
    // Asked again because the change itself can end the unit's stay. On false the caller must
    // leave the unit alone.
    return stay.Lasts();
}

FieldItem::FieldItem(const Kind& kind) : kind_(kind) {}
FieldItem::~FieldItem() = default;

// A part may be absent and its reference null, so the grid unit and the sprite are tested again
// where the death effect uses them.
void FieldItem::FindParts() {
    gridUnit = TryGet<GridUnit>();
    Rb = TryGet<LightBody2D>();
    sr = Object().TryGetBelow<SpriteRenderer>();
    connectByConnector_ = false;
}

// Each step runs in the batch, so a failure in one doesn't keep the next from running, and
// failures are thrown at the end. The links go before the entity, and the armor effects are
// cancelled because they were started with a pointer to this item.
void FieldItem::OnDestroy() {
    CombatCleanupBatch batch;
    batch.Run([&] { ReleaseLinkTopology(); });
    batch.Run([&] { CancelArmorEffects(); });
    if (auto* lifecycle = EntityLifecycle()) batch.Run([&] { lifecycle->ReleaseEntity(&Object(), true); });
    batch.ThrowIfFailed();
}

const std::string& FieldItem::ContentId() const {
    // A lasting empty string, so that a reference can be returned when no record is loaded.
    static const std::string none;
    const EntityDataSO* data = GetEntityData();
    return data ? data->ID : none;
}

// Prepares the item for new content; the attribute definition has to be set by then. The state is
// detached first, so the SetHp at the end writes to the binding and not to the old state. The
// binding is reset before the new numbers go in, as a later reset would undo them.
void FieldItem::ResetStateForLoad() {
    WeightManager::ReleasePersistentBonusWeight(&Object());
    UnitPersistenceBinding& binding = *GetPersistenceBinding();
    // The local pointer keeps the old state alive until the binding has let go of it.
    if (const auto state = DetachUnitStateForReload()) binding.ClearUnitState(state.get());
    binding.ResetForContentLoad();
    // The maximum comes before the health, because SetHp redraws the damage mask from both.
    binding.SetResourceInput(EUnitProperty::MaxHp, attributeDefinition_->Health());
    SetHp(ClampToInt32(attributeDefinition_->Health()));
}

// ---- health and armor

// An item that has left the field keeps answering, with zero: its death is still being reported then.
std::int32_t FieldItem::ReadPending(EUnitProperty property) const {
    const UnitPersistenceBinding& binding = *const_cast<FieldItem*>(this)->GetPersistenceBinding();
    return binding.IsRetired() ? 0 : ToInt32Checked(binding.ReadResourceInput(property));
}

// Reads the live state while one is bound, and otherwise the value saved for the next binding.
std::int32_t FieldItem::Hp() const {
    return UnitState() ? ClampToInt32(UnitState()->ReadHealth()) : ReadPending(EUnitProperty::Hp);
}

std::int32_t FieldItem::MaxHp() const {
    return UnitState() ? ClampToInt32(UnitState()->ReadMaximumHealth()) : ReadPending(EUnitProperty::MaxHp);
}

std::int32_t FieldItem::Armor() const {
    return UnitState() ? ClampToInt32(UnitState()->ReadArmor()) : ReadPending(EUnitProperty::Armor);
}

void FieldItem::SetHp(std::int32_t hp) {
    // For kinds with this flag, writing the health they already have isn't sent to the state. For
    // the others an equal value is written as well.
    if (!kind_.skipsEqualHealthWrites || hp != Hp()) {
        if (UnitState())
            UnitState()->SetResource(UnitResource::Health, hp, CreateResourceReason("Health.Set"));
        else
            GetPersistenceBinding()->SetResourceInput(EUnitProperty::Hp, hp);
    }
    // Runs even if the write was skipped, since the maximum may have changed in the meantime.
    RefreshDamageMask();
}

// A bound state gets no maximum below zero. The damage mask isn't redrawn here, so it follows with
// the next SetHp or RefreshDamageMask.
void FieldItem::SetMaxHp(std::int32_t maxHp) {
    if (UnitState())
        UnitState()->SetRuntimeMaximumHealth(std::max(0, maxHp), kind_.maximumHealthSource);
    else
        GetPersistenceBinding()->SetResourceInput(EUnitProperty::MaxHp, maxHp);
}

AttributeSourceIdentityPtr FieldItem::CreateResourceReason(std::string_view slot) const {
    // A reason comes from the state, so callers have to make sure that one is bound before they
    // ask.
    if (!UnitState()) ThrowInvalidOperation("单位尚未绑定已提交属性状态。");
    return UnitState()->GetResourceReason(kind_.resourceRule, slot);
}

void FieldItem::RefreshDamageMask() {
    UnitDamageMaskUtility::ApplyDamageMask(sr.Get(), Hp(), MaxHp());
}

void FieldItem::SetArmor(std::int32_t armor) {
    CommitArmor(TowerStatLimits::ClampArmor(armor), "Armor.Set", false);
}

// With a state bound, value is a change if additive is set and the new amount otherwise. A dead
// item's armor no longer changes.
void FieldItem::CommitArmor(std::int32_t value, std::string_view reason, bool additive) {
    if (isDead_) return;
    game::UnitState* state = UnitState();
    if (!state) {
        GetPersistenceBinding()->SetResourceInput(EUnitProperty::Armor, TowerStatLimits::ClampArmor(value));
        return;
    }
    // The callback holds a Ref and not a bare pointer, as it may run when the item is gone.
    // Comparing the ids also drops a change that belongs to a state from before a reload.
    auto onCommitted = [self = Ref(this)](const UnitResourceChange& change) {
        const bool isOwn = self && self->UnitState() && self->UnitState()->Id() == change.unit;
        // A change that leaves the armor as it was isn't announced.
        if (isOwn && change.before != change.after) self->NotifyArmorCommitted(change);
    };
    if (additive)
        state->ChangeResource(UnitResource::Armor, value, CreateResourceReason(reason), onCommitted);
    else
        state->SetResource(UnitResource::Armor, value, CreateResourceReason(reason), onCommitted);
}

void FieldItem::NotifyArmorCommitted(const UnitResourceChange& change) {
    OnArmorChanged.Raise(ClampToInt32(change.before), ClampToInt32(change.after));
}

// Listeners and the derived class may alter the amount first. One of them may also cause a reload,
// and the gain was meant for the earlier state, so it is dropped if another is bound by then.
// Holding the old state meanwhile keeps its address from being used again.
void FieldItem::GainArmor(std::int32_t amount, std::string_view reason) {
    const UnitStatePtr state = BoundUnitState();
    amount = ModifyArmorGain(OnArmorChanging.Apply(amount));
    if (amount != 0 && state == BoundUnitState()) CommitArmor(amount, reason, true);
}

void FieldItem::AddArmorWithFX(std::int32_t amount, EnemyBase* enemy, SceneObject* effectTemplate) {
    if (amount <= 0) return;
    // If the effect can't be shown, or too many are under way, the armor is added at once and
    // nothing is lost but the show.
    const bool canFly = enemy && enemy->Object().IsActive() && Object().IsActive() && effectTemplate &&
                        activeArmorFxCount_ < MaxConcurrentArmorFx;
    if (!canFly) return AddArmor(amount);
    // Counted before the effect starts, so that one which ends immediately finds itself in the
    // count.
    ++activeArmorFxCount_;
    ArmorEffectPool::Play(this, &Transform(), effectTemplate, amount, enemy->Transform().Position(),
                          Transform().Position());
}

void FieldItem::OnArmorEffectFinished() {
    // An effect may still report its end after CancelArmorEffects has set the count to zero, and
    // must not push it below.
    activeArmorFxCount_ = std::max(0, activeArmorFxCount_ - 1);
}

// A cancelled effect need not report its end, so the count starts again.
void FieldItem::CancelArmorEffects() {
    ArmorEffectPool::Cancel(this);
    activeArmorFxCount_ = 0;
}

float FieldItem::KeepArmorPercent() const {
    return ArmorRetention() ? ArmorRetention()->GetKeepArmorPercent(&Object()) : 0;
}

// Lowers the armor to what the item may keep: the larger of a flat amount and a share of the
// present armor, not their sum. With 50 armor, 10 flat and 30 percent, 15 is kept; with 20 flat it
// would be 20.
void FieldItem::ClearAllArmor() {
    // Added up in 64 bits, so the two parts can't overflow before the clamp.
    std::int64_t flat = 0;
    if (auto* retention = ArmorRetention()) flat += retention->GetKeepArmor(&Object());
    if (auto* mechanics = TowerMechanics()) flat += mechanics->GetTowerMechanicKeepArmor(&Object());
    std::int32_t keep = TowerStatLimits::ClampArmor(flat);
    const std::int32_t armor = Armor();
    if (const float percent = KeepArmorPercent(); percent > 0)
        keep = std::max(keep, RoundToInt(static_cast<float>(armor) * Clamp01(percent / 100)));
    // Clearing must not give armor: an item with 5 that may keep 10 stays at 5.
    if (keep < armor) CommitArmor(keep, "Armor.RoundClear", false);
}

// ---- the steps of a hit

bool FieldItem::BeforeCombatDamage(DamageInfo& hit) {
    // The listeners aren't asked about a target that can't receive damage.
    return HostDamageCommit::CanReceiveDamage(this) && OnCombatDamageBefore.Ask(hit);
}

HostDamageResult FieldItem::TakeCombatDamageWithResult(DamageInfo& hit) {
    return UnitHealthRules::CommitCombatDamage(*this, hit);
}

// False stops the hit. The two flags on the hit say that a question has been settled already, so
// its listeners aren't asked a second time.
bool FieldItem::PassesVetoes(DamageInfo& hit) {
    if (!hit.combatDamage && !hit.beforeHitResolved && !BeforeHitted(hit)) return false;
    return hit.combatBeforeHitResolved || BeforeCombatDamage(hit);
}

void FieldItem::ApplyIncomingDamageEffects(DamageInfo& hit) {
    DamageNegationRules::TryNegateIncomingDamage(&Object(), hit);
}

// Takes from the armor first and leaves the rest in the hit. With 50 armor, a hit of 30 leaves 20
// armor and no damage, and a hit of 80 leaves no armor and 30 damage.
void FieldItem::AbsorbWithArmor(DamageInfo& hit) {
    const std::int32_t armor = hit.ignoreArmor ? 0 : Armor();
    if (armor <= 0) return;
    if (hit.damage <= armor) {
        // A negative damage is raised to zero here, so it can't add armor.
        CommitArmor(-std::max(hit.damage, 0), "Armor.Damage", true);
        hit.damage = 0;
    } else {
        hit.damage -= armor;
        CommitArmor(0, "Armor.Damage", false);
    }
}

// Combat damage raises no OnUnitHurt, while the resolving event is raised for both sorts. The
// listeners get the hit itself and may still change it.
void FieldItem::AnnounceHit(DamageInfo& hit) {
    if (!hit.combatDamage) OnUnitHurt.Raise(hit);
    OnCombatDamageResolving.Raise(hit);
    NotifyEnemyAttackHit(hit);
}

void FieldItem::NotifyEnemyAttackHit(DamageInfo& hit) {
    // An enemy hears of its hit if it made the attack itself and its object is still known.
    if (hit.sourceKind != DamageSourceKind::EnemyAttack || !hit.sourceObj) return;
    auto* enemy = hit.sourceObj->TryGet<EnemyBase>();
    if (!enemy) return;
    if (!hit.combatDamage) enemy->TriggerOnUnitAttackHit(hit);
    enemy->TriggerOnCombatAttackHit(hit);
}

bool FieldItem::LowerHealth(const DamageInfo& hit, const HostStay& stay) {
    // Kept for the warning, which needs the health on both sides of the hit.
    const std::int32_t hpBefore = Hp();
    // On false the unit's stay is over, so neither the mask nor the warning is touched.
    if (!UnitHealthRules::LowerHealth(*this, hit, stay)) return false;
    RefreshDamageMask();
    if (IsWorthAWarning(*this, hpBefore, hit)) {
        static const SoundEventId warning = SoundEventId::OfPath("event:/Fight/ItemHurt");
        SoundSystem::Shared().PlayOnce(warning);
    }
    return true;
}

void FieldItem::PlayHitEffect() const {
    if (auto* particles = ParticleManager::TryGetExisting())
        particles->PlayOneShotRandomRotation(ParticleEffectId::OnTowerHit, Transform().Position().XY(),
                                             -kHitEffectTiltDegrees, kHitEffectTiltDegrees);
}

// ---- healing

std::int32_t FieldItem::ResolveRecoverAmount(std::int32_t amount) const {
    // Multiplied in 64 bits and clamped afterwards, so a large multiplier can't overflow.
    amount = DamageIntMath::ClampToDamageInt(std::int64_t{healMultiplier_} *
                                             UnitHealthRules::ScaleRepair(*this, amount));
    // An amount below 1 isn't shown to the listeners, and they are asked in turn only while at
    // least 1 is left. One that brings it to zero ends the healing.
    if (amount < 1) return 0;
    return std::max(0, OnRecovering.ApplyWhile(amount, [](std::int32_t left) { return left >= 1; }));
}

UnitHealingResult FieldItem::Recover(std::int32_t amount, RecoveryStyle style,
                                     const Event<std::int32_t>* recovered) {
    if (isDead_ || !UnitState()) return {};
    // Taken before the amount is worked out, because listeners of OnRecovering can end the unit's
    // stay.
    const HostStay stay(*this);
    const std::int32_t actual = ResolveRecoverAmount(amount);
    if (actual <= 0 || !stay.Lasts()) return {};

    // The change may be committed after this call has returned, and is then told to today's listeners.
    const auto result = std::make_shared<UnitHealingResult>();
    const bool wantsOverheal = OnOverheal.HasListeners();
    const auto overhealListeners = OnOverheal.Capture();
    const auto recoveredListeners = recovered ? recovered->Capture() : Event<std::int32_t>::Captured();
    // The chain length is copied now, since the shared number may be different when the callback
    // runs.
    const auto onCommitted = [=, this, chain = overhealChain](const UnitResourceChange& change) {
        // What the health really rose by. Healing 20 at 95 of 100 applies 5 and leaves 15 over.
        const std::int32_t applied = ClampToInt32(change.after - change.before);
        const std::int32_t overheal = std::max(0, actual - applied);
        *result = {actual, applied, overheal};
        // The result is filled in before this check, so the caller gets its numbers even if the
        // unit has gone.
        if (!stay.Lasts()) return;
        RefreshDamageMask();
        // Healing at lengths 0 to 3 tells what overflows; at 4 the chain ends.
        const bool tellsOverheal = wantsOverheal && style.allowOverhealEvent && chain < kLongestOverhealChain;
        const bool showsOverheal = tellsOverheal || (wantsOverheal && style.showTextOnSuppressedOverheal);
        if (applied > 0 || (overheal > 0 && showsOverheal)) {
            // For 5 applied and 15 over, the text says 20 if the style wants the resolved amount
            // or the overflow is told, and 5 otherwise.
            const std::int32_t shown =
                style.showResolvedAmount ? actual : applied + (tellsOverheal ? overheal : 0);
            if (auto* texts = FloatingTextManager::TryGetExisting())
                texts->ShowUnitRecoveryText(Transform().Position(), static_cast<float>(shown));
            if (_feedbackOnRecovery) _feedbackOnRecovery->Play();
            // These listeners hear of the 5 that were applied and not of the excess.
            if (applied > 0) RaiseCaptured(recoveredListeners, applied);
        }
        // The stay is tested once more, because the listeners just called may have ended it.
        if (overheal <= 0 || !tellsOverheal || !stay.Lasts()) return;
        // Healing that these listeners start reads the longer chain, which is how the limit is
        // reached.
        const OverhealChainLink link(chain + 1);
        RaiseCaptured(overhealListeners, overheal);
    };
    stay.State().ChangeResource(UnitResource::Health, actual, CreateResourceReason("Health.Recover"),
                                onCommitted);
    // Still zero throughout if the change hasn't been committed by now.
    return *result;
}

// ---- death

bool FieldItem::BeforeDead() {
    const auto listeners = OnUnitDeadBefore.Capture();
    for (std::size_t i = 0; i < listeners.Count(); ++i) {
        try {
            if (listeners.Call(i)) return true;
        } catch (...) {
            const Error failure = ToError(std::current_exception());
            GameLog::LogError(std::string(kind_.className) + ".BeforeDead 错误: " + failure.Message() + "\n" +
                              failure.StackTrace());
        }
    }
    return false;
}

void FieldItem::PlayDeathEffect() const {
    if (auto* particles = ParticleManager::TryGetExisting())
        particles->PlayOneShot(ParticleEffectId::OnTowerDie, Transform().Position().XY());
    // An item without a grid unit is treated as an ordinary one. The dragon gets its own wreck and
    // the camera, but not the sound of a lost item.
    const bool isDragon = gridUnit && gridUnit->UnitType() == GridUnitType::Basement;
    if (auto* wrecks = Wrecks::TryGetExisting(); wrecks && sr)
        isDragon ? wrecks->ShowDragon(*sr) : wrecks->Show(*sr);
    if (auto* camera = CameraController::TryGetExisting(); camera && isDragon)
        camera->FocusCombatOn(Transform().Position().XY());
    Audio::AudioManager::Instance().PlayOneShotSFX(Audio::AudioKey::_SFX_Level_Item_Destroy);
    // That bang is also heard when a mine or a bomb of the player's goes off.
    static const SoundEventId loss = SoundEventId::OfPath("event:/Fight/ItemLost");
    if (!isDragon) SoundSystem::Shared().PlayOnce(loss);
}

// The obstacles hear of the death before the listeners do. Each call is a step of its own in the
// batch, so one that fails doesn't silence the rest.
void FieldItem::RunDeathListeners(CombatCleanupBatch& batch) {
    if (auto* obstacles = Obstacles()) batch.Run([&] { obstacles->NotifyItemDying(gridUnit.Get()); });
    // A captured list stays the same while listeners subscribe or leave during the loop.
    const auto listeners = OnUnitDead.Capture();
    for (std::size_t i = 0; i < listeners.Count(); ++i) batch.Run([&] { listeners.Call(i); });
}

void FieldItem::LeaveField(CombatCleanupBatch& batch) {
    // The entity is released by way of the scene object, so this comes before the object is
    // destroyed.
    if (auto* lifecycle = EntityLifecycle()) batch.Run([&] { lifecycle->ReleaseEntity(&Object(), false); });
    batch.Run([&] { World().Destroy(Object()); });
}

// ---- price and tags

void FieldItem::SetReward(float reward) {
    // A price that is about the same is neither stored nor announced.
    if (Approximately(reward, reward_)) return;
    reward_ = reward;
    NotifyRewardChanged();
}

const std::vector<EItemTag>& FieldItem::Tags() const {
    // Made once and shared by the items. The item's own tags aren't overwritten, so they are back
    // as soon as the obstacles no longer lend it the universal ones.
    static const std::vector<EItemTag> universal = BiomeObstacleBehaviour::CreateUniversalTags();
    return Obstacles() && Obstacles()->HasUniversalTags(&Object()) ? universal : tags_;
}

bool FieldItem::HasTag(EItemTag tag) const {
    // Goes through Tags, so lent universal tags count here too.
    return IsOfFamily(Tags(), tag);
}

// ---- links

void FieldItem::AddLink(ILinkable* unit) {
    // The event is sent if the link was really added.
    if (links.Add(unit, this)) EventsManager::CallEvent<EventType::T1_OnAddLink>(unit);
}

void FieldItem::ClearLinkEffects() {
    if (auto* attributes = AttributeRuntime()) attributes->ClearLinkEffects(&Object());
}

// Builds the links anew from the neighbours. The old links and their effects go first, so nothing
// from an earlier place remains. Neighbours that are null or can't be linked are passed over.
void FieldItem::ApplyLinks(std::span<const Ref<GridUnit>> neighbours) {
    ClearLinks();
    ClearLinkEffects();
    for (const Ref<GridUnit>& neighbour : neighbours)
        if (auto* unit = neighbour ? neighbour->TryGet<ILinkable>() : nullptr) AddLink(unit);
}

void FieldItem::ApplyLinkContributions(std::int32_t count) {
    // Has to come before the sorting, which dereferences every link.
    links.RemoveInvalidLinks();
    SortByUnitId(links);
    AttributeRuntimeService* attributes = AttributeRuntime();
    if (!attributes) return;
    const ScratchList<Ref<ILinkable>> sources;
    // Applying effects may change the links, so the loop walks over a copy. A unit that ends
    // meanwhile leaves a null Ref there, which is skipped.
    sources->assign(links.begin(), links.end());
    // From the highest id down to the lowest, so the order of the effects doesn't depend on the
    // order in which the links were made.
    for (auto source = sources->rbegin(); source != sources->rend(); ++source)
        if (*source) attributes->ApplyLinkEffects(&Object(), (*source)->GetSceneObject(), count, true, false);
    links.RemoveInvalidLinks();
}

void FieldItem::ReleaseLinkTopology() {
    // The batch spans the links and the mortgages, so the coin changes that both cause belong
    // together, and it is closed when both are done.
    auto coinChanges = VirtualCoinManager::BeginChangeBatch();
    links.Clear();
    ReleaseMortgageTargets();
    if (auto* mortgages = Mortgages()) mortgages->Remove(Object().InstanceId());
    coinChanges.Dispose();
}

}  // namespace game
