/*
 * Runs an obstacle from the loading of its record through damage, repair and death to its
 * teardown. A table keyed by record id supplies what sets one obstacle apart from another, and the
 * looks, sounds and link updates all ask it. Health lives in the persistence binding until a unit
 * state is bound, after which writes go through that state; the accessors hide the difference.
 * Loading relies on this: it detaches the old state, writes full health, then binds. Dead destroys
 * the object, and OnDestroy releases what loading registered.
 */
#include "field/entities/obstacle_base.h"

#include "catalog/black_board/game_black_board.h"
#include "combat/content/definitions/unit_definition_factory.h"
#include "combat/content/obstacles/obstacle_configuration.h"
#include "combat/session/combat_entity_lifecycle.h"
#include "combat/statuses/host_damage_commit.h"
#include "engine/animation/feedback_player.h"
#include "engine/base/numbers.h"
#include "engine/base/scope_exit.h"
#include "engine/registry/register.h"
#include "engine/render/material.h"
#include "engine/render/sprite_renderer.h"
#include "field/entities/obstacle_emergence_presentation.h"
#include "field/entities/unit_health_rules.h"
#include "field/grid/grid_cells_group.h"
#include "field/grid/grid_unit.h"
#include "field/obstacles/obstacle_runtime_service.h"
#include "mechanics/links/link_manager.h"
#include "meta/enemy_handbook_progress.h"
#include "meta/meta_progress_runtime.h"
#include "presentation/audio/audio_manager.h"
#include "presentation/effects/particle_manager.h"
#include "presentation/effects/sprite_glow_controller.h"
#include "presentation/floating_text/floating_text_manager.h"
#include "run/modes/difficulty_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "ui/tooltips/tooltip_trigger.h"

namespace game {

REGISTER_TYPE(ObstacleBase)
    .Base<EntityWithData>()
    .Field("_feedbackOnRecovery", &ObstacleBase::_feedbackOnRecovery);

namespace {

using Audio::AudioKey;

constexpr std::string_view kMaximumHealthSource = "Obstacle.MaximumHealth";

// What an obstacle shows when it has lost half of its health.
enum class HalfBreak { Loud, Quiet, None };

// The defaults describe a plain stone, so a row in the table names only what differs from it.
struct ObstacleTraits {
    std::string_view id;
    HalfBreak halfBreak = HalfBreak::Loud;
    AudioKey sound = AudioKey::_SFX_Level_Obstacle_Break;
    // It decides how its neighbours are linked, so its end changes the links.
    bool shapesLinks = false;
    // On loading, such an obstacle is given an ObstacleEmergencePresentation if it has none.
    bool sways = false;
};

constexpr AudioKey kBush = AudioKey::_SFX_Level_Obstacle_Bush_Break;
constexpr AudioKey kClay = AudioKey::_SFX_Level_Obstacle_Clay_Break;
constexpr AudioKey kCreature = AudioKey::_SFX_Level_Obstacle_Creature_Break;
constexpr AudioKey kMetal = AudioKey::_SFX_Level_Obstacle_Metal_Break;
constexpr AudioKey kWood = AudioKey::_SFX_Level_Obstacle_Wood_Break;

// Obstacles that differ from a plain stone.
constexpr ObstacleTraits kTraits[] = {
    {.id = "O_Bush", .halfBreak = HalfBreak::None, .sound = kBush},
    {.id = "O_RedFruitBush", .halfBreak = HalfBreak::None, .sound = kBush},
    {.id = "O_VineThicket", .sound = kBush},
    {.id = "O_CreepSpore", .sound = kBush},
    {.id = "O_MirrorCrystal", .halfBreak = HalfBreak::None},
    {.id = "O_SeekerCrystal", .halfBreak = HalfBreak::None, .sound = kMetal},
    {.id = "O_SnowBall", .halfBreak = HalfBreak::None, .sound = kClay},
    {.id = "O_Snowman", .halfBreak = HalfBreak::None, .sound = kClay},
    {.id = "O_UniversalClay", .halfBreak = HalfBreak::None, .sound = kClay, .shapesLinks = true},
    {.id = "O_Remains", .halfBreak = HalfBreak::None, .sound = kCreature, .shapesLinks = true},
    {.id = "O_Worm", .halfBreak = HalfBreak::None, .sound = kCreature, .sways = true},
    {.id = "O_WormEggs", .halfBreak = HalfBreak::None, .sound = kCreature},
    {.id = "O_AncientTentacle", .halfBreak = HalfBreak::Quiet, .sound = kCreature},
    {.id = "O_LegacyBox", .halfBreak = HalfBreak::Quiet, .sound = kWood},
    {.id = "O_CursedVault", .halfBreak = HalfBreak::Quiet, .sound = kWood},
    {.id = "O_WineBucket", .sound = kWood},
    {.id = "O_Utopia", .halfBreak = HalfBreak::Quiet, .sound = kMetal},
    {.id = "O_LockedSafe", .sound = kMetal},
    {.id = "O_MineShaft", .halfBreak = HalfBreak::Quiet},
    {.id = "O_EngineerStatue", .halfBreak = HalfBreak::Quiet},
};

// An id that isn't in the table is no error: it gets the defaults, with a loud half break and the
// common break sound. The result's id is a view of the caller's text and must not outlive it.
ObstacleTraits TraitsOf(std::string_view id) {
    const auto* found = std::ranges::find(kTraits, id, &ObstacleTraits::id);
    return found == std::end(kTraits) ? ObstacleTraits{.id = id} : *found;
}

// Health with the same share of the new maximum. An obstacle that lives keeps at least 1.
std::int32_t RescaleHealth(std::int32_t hp, std::int32_t oldMaximum, std::int32_t maximum) {
    // Health of 0 stays 0, so a change of maximum can't bring an obstacle back.
    if (hp < 1) return 0;
    // Without a usable old maximum there is no share to keep, so health becomes full. This also
    // avoids a division by 0.
    if (oldMaximum < 1) return maximum;
    // Worked in double, so the product can't overflow 32 bits. Going from 5 of 10 to a maximum of
    // 25 gives 12.5, which rounds to the even 12. Health above the old maximum counts as full.
    const double scaled = static_cast<double>(maximum) * std::min(hp, oldMaximum) / oldMaximum;
    // The lower bound matters for small shares: 1 of 100 scaled to 20 gives 0.2, which rounds to 0
    // and is lifted to 1. The clamp needs a maximum of at least 1, which
    // ApplyDifficultyMaximumHealth ensures.
    return std::clamp(ToInt32(RoundHalfToEven(scaled)), 1, maximum);
}

}  // namespace

void ObstacleBase::OnCreate() {
    gridUnit = Object().GetOrAdd<GridUnit>();
    Object().GetOrAdd<ObstacleTooltipTrigger>();
    ResolveBodyRenderer();
}

// Prefers the renderer at the fixed path and falls back to one found below the object. sr can
// still be null afterwards, so its users test it.
void ObstacleBase::ResolveBodyRenderer() {
    const SceneObject* body = Object().FindPath("BodyHolder/Body");
    sr = body ? body->TryGet<SpriteRenderer>() : nullptr;
    if (!sr) sr = Object().TryGetBelow<SpriteRenderer>();
}

void ObstacleBase::OnDestroy() {
    CombatCleanupBatch batch;
    // Releases through the services that took the registration, which needn't be the current ones.
    // The member is cleared first, so the same registration isn't released twice.
    if (const auto services = std::exchange(registeredWith_, nullptr))
        batch.Run([&] { services->Obstacles()->Release(this); });
    if (auto* lifecycle = EntityLifecycle()) batch.Run([&] { lifecycle->ReleaseEntity(&Object(), true); });
    batch.ThrowIfFailed();
}

std::string_view ObstacleBase::ContentId() const {
    return data_ ? std::string_view(data_->ID) : std::string_view();
}

// ---- loading

void ObstacleBase::LoadDataByID(const std::string& id, const LoadCallback& onLoaded) {
    const auto* board = GameBlackBoard::Instance();
    data_ = board ? board->GetObstacleData(id) : nullptr;
    LoadData(data_.Get(), onLoaded);
}

// The order matters. The old state goes first, the inputs are filled before the new state is
// bound, and the mechanism is registered only after OnUnitInit. A null record leaves the obstacle
// as it was, and one of the wrong kind throws before anything is reset.
void ObstacleBase::LoadData(EntityDataSO* data, const LoadCallback& onLoaded) {
    if (!data) return GameLog::LogWarning(Name() + ":无效的数据！");
    auto* record = dynamic_cast<ObstacleDataSO*>(data);
    if (!record) throw Error(ErrorKind::InvalidCast, "'" + data->ID + "' is not the record of an obstacle.");
    data_ = record;
    EnsureCombatServicesForContentLoad();
    // While a state is bound, SetHp and SetMaxHp write to it instead of the persistence inputs.
    // Detaching it here lets the health writes below reach the inputs.
    if (const auto state = DetachUnitStateForReload()) persistence_.ClearUnitState(state.get());
    persistence_.ResetForContentLoad();
    isDead_ = hasSwitchSprite_ = SkipNextShopEffect = false;
    GrowthRounds = 0;
    LastGrowthRound = LastShopEffectRound = -1;

    ApplyFootprint();
    for (auto* glow : Object().GetAllBelow<SpriteGlowController>(true)) {
        glow->StopBreathing();
        glow->HideGlow();
    }
    DisableBodyOutlineMaterial();
    // The maximum has to be written first, because the next line reads it back through MaxHp to
    // start at full health.
    SetMaxHp(ToInt32(record->Hp));
    SetHp(MaxHp());
    // Outside a session it is a mere picture that can't be hurt.
    if (auto* lifecycle = EntityLifecycle())
        lifecycle->BindUnitState(this, UnitDefinitionFactory::Create(record), UnitContext::Field);
    // The callback gets the persistence binding once full health is in place and the state, if
    // there is a lifecycle, is bound. What it writes is thus not overwritten by the defaults, and
    // it comes before the mechanism is registered.
    if (onLoaded) onLoaded(&persistence_);
    ShowSprite(record->Sprite.Get());

    if (TraitsOf(record->ID).sways) Object().GetOrAdd<ObstacleEmergencePresentation>();
    // Also catches a presentation that was on the object already, whatever the traits of the new
    // id say.
    if (auto* emergence = TryGet<ObstacleEmergencePresentation>()) {
        emergence->Configure(this);
        emergence->SetEnabled(true);
    }
    OnUnitInit.Raise();
    RegisterMechanism();
    if (auto* difficulty = DifficultyManager::TryGetExisting())
        difficulty->ApplyPassiveModifiersToObstacle(this);
}

// An obstacle is part of the landscape: none of a unit's cell markings show.
void ObstacleBase::ApplyFootprint() {
    // Loading may come before OnCreate has filled gridUnit, so it is looked up again here.
    if (!gridUnit) gridUnit = TryGet<GridUnit>();
    GridCellsGroup* cells = gridUnit ? gridUnit->CellsGroup() : nullptr;
    if (!cells) cells = Object().TryGetBelow<GridCellsGroup>(true);
    if (!cells) return;
    cells->SetCellVisualsHidden(true);
    cells->SetCellsShape(data_->Shape);
    cells->ReloadCells();
    cells->Init();
    // Asked for again after the rebuild, so the result doesn't depend on what ReloadCells and Init
    // do to the visuals.
    cells->SetCellVisualsHidden(true);
    cells->DisableOverlay();
    cells->HideOutline();
    for (const GridCell* cell : cells->Object().GetAllBelow<GridCell>(true))
        if (auto* renderer = cell->TryGet<SpriteRenderer>()) renderer->SetEnabled(false);
}

void ObstacleBase::RegisterMechanism() {
    // Parsed before the earlier registration is given up, so parameters that make Parse throw
    // leave that one in place.
    const auto configuration = ObstacleRuntimeConfiguration::Parse(data_->ID, data_->MechParams);
    // A reload must drop the earlier registration first, and from the services that hold it, or
    // the obstacle could be registered twice.
    if (const auto earlier = std::exchange(registeredWith_, nullptr)) earlier->Obstacles()->Release(this);
    if (!Obstacles()) return;
    // Kept for the release in RegisterMechanism or OnDestroy. It stays null when there is no
    // obstacle service, so neither tries to release anything.
    registeredWith_ = Services();
    Obstacles()->Register(this, configuration);
}

// ---- health

std::int32_t ObstacleBase::Hp() const {
    // A retired binding isn't read at all and counts as 0 health. Other values are clamped, as the
    // stored number may not fit 32 bits.
    return persistence_.IsRetired() ? 0 : ClampToInt32(persistence_.ReadResourceInput(EUnitProperty::Hp));
}

std::int32_t ObstacleBase::MaxHp() const {
    return persistence_.IsRetired() ? 0 : ClampToInt32(persistence_.ReadResourceInput(EUnitProperty::MaxHp));
}

// Before a state is bound this just stores the input. Afterwards the change goes through the state
// with a reason attached, and is ignored once the obstacle is dead.
void ObstacleBase::SetHp(std::int32_t hp) {
    game::UnitState* state = UnitState();
    if (!state) return persistence_.SetResourceInput(EUnitProperty::Hp, hp);
    if (isDead_) return;
    state->SetResource(UnitResource::Health, hp,
                       state->GetResourceReason("Resource.Obstacle.Health.Set", "Health"));
}

void ObstacleBase::SetMaxHp(std::int32_t maxHp) {
    if (!UnitState()) return persistence_.SetResourceInput(EUnitProperty::MaxHp, maxHp);
    if (!isDead_) UnitState()->SetRuntimeMaximumHealth(maxHp, kMaximumHealthSource);
}

// Keeps the share of health rather than the amount: 30 of 60 with a new maximum of 90 becomes 45
// of 90. An unchanged maximum leaves health alone, so applying the same value again does no harm,
// and the picture is refreshed either way.
void ObstacleBase::ApplyDifficultyMaximumHealth(std::int32_t maximum) {
    if (isDead_) return;
    maximum = std::max(1, maximum);
    if (maximum != MaxHp()) {
        const std::int32_t hp = RescaleHealth(Hp(), MaxHp(), maximum);
        if (game::UnitState* state = UnitState()) {
            // Both values go in one call, with the health worked out beforehand from the old
            // maximum. Setting the maximum alone first would leave the old health paired with the
            // new maximum for a moment.
            state->SetMaximumAndHealth(
                maximum, hp, kMaximumHealthSource,
                state->GetResourceReason("Resource.Obstacle.DifficultyHealth", "Health"));
        } else {
            SetMaxHp(maximum);
            SetHp(hp);
        }
    }
    RefreshVisualState();
}

// Sets health without the damage path, so no number, particle or sound comes from here. Unlike
// SetHp it writes to a bound state even when isDead_ is set. isRestoringHp_ is true for the whole
// call and is cleared on every way out, exceptions included.
void ObstacleBase::SetHpAndRefreshVisual(std::int32_t hp) {
    isRestoringHp_ = true;
    const ScopeExit finish([this] { isRestoringHp_ = false; });
    if (game::UnitState* state = UnitState())
        state->SetResource(UnitResource::Health, hp,
                           state->GetResourceReason("Resource.Obstacle.Restore", "Health"));
    else
        SetHp(hp);
    RefreshVisualState();
}

// The listeners are asked only if the obstacle can receive damage at all.
bool ObstacleBase::BeforeCombatDamage(DamageInfo& hit) {
    return HostDamageCommit::CanReceiveDamage(this) && OnCombatDamageBefore.Ask(hit);
}

HostDamageResult ObstacleBase::TakeCombatDamageWithResult(DamageInfo& hit) {
    return UnitHealthRules::CommitCombatDamage(*this, hit);
}

// Runs the checks, then the changes to the damage, then the loss of health with its effects. The
// flags on the hit tell which checks were made earlier, so that they aren't asked twice; a combat
// hit also skips BeforeHitted and OnUnitHurt.
void ObstacleBase::TakeDamage(DamageInfo& hit) {
    if (!HostDamageCommit::CanReceiveDamage(this)) return;
    const HostStay stay(*this);
    if (!hit.combatDamage && !hit.beforeHitResolved && !BeforeHitted(hit)) return;
    if (!hit.combatBeforeHitResolved && !BeforeCombatDamage(hit)) return;

    // A tower in the princess's hands does only a share of its damage, and her bonus comes after that cut.
    const bool isHeldWeapon = SurvivorWeaponSlot::IsHeld(hit.sourceObj.Get());
    // Called at one of two places: before the listeners for an ordinary hit, or after the cut for
    // a held weapon.
    const auto addBonus = [&](bool allowZeroDamage) {
        if (auto* meta = MetaProgressRuntime::TryGetExisting())
            meta->ModifyObstacleIncomingDamage(this, hit, allowZeroDamage);
    };
    if (!isHeldWeapon) addBonus(false);
    if (!hit.combatDamage) OnUnitHurt.Raise(hit);
    OnCombatDamageResolving.Raise(hit);
    // A held weapon's hit that listeners have brought to 0 gets neither the cut nor the bonus. One
    // that the cut itself brings to 0 still reaches the bonus, which is told to allow for it.
    if (isHeldWeapon && hit.damage > 0) {
        hit.damage = SurvivorWeaponSlot::ResolveObstacleDamage(hit.damage);
        addBonus(true);
    }
    if (hit.damage < 1) return;

    // Read before the loss, since ShowDamage needs the old value to tell whether this hit crossed
    // the half mark.
    const std::int32_t hpBefore = Hp();
    if (!UnitHealthRules::LowerHealth(*this, hit, stay)) return;
    ShowDamage(hit.damage, hpBefore);
    if (Hp() > 0) return;
    // Played before Dead, which ends by destroying the object whose position the particle uses.
    // Particle and sound are both asked for here, even for obstacles with a quiet half break or
    // none.
    PlayBreakEffects(true, true);
    Dead();
}

// Returns the scaled repair, the part that fits under the maximum and the part that doesn't. At 95
// of 100, a resolved repair of 10 gives 10, 5 and 5. A dead or unbound obstacle, or a repair
// scaled below 1, gives an empty result.
UnitHealingResult ObstacleBase::RecoverHpWithResult(std::int32_t amount) {
    game::UnitState* state = UnitState();
    if (isDead_ || !state) return {};
    const std::int32_t resolved = UnitHealthRules::ScaleRepair(*this, amount);
    if (resolved < 1) return {};
    // Worked out before ChangeResource, because Hp() will have moved afterwards.
    const std::int32_t gain = std::clamp(MaxHp() - Hp(), 0, resolved);
    state->ChangeResource(UnitResource::Health, resolved,
                          state->GetResourceReason("Resource.Obstacle.Recover", "Health"));
    // At full health the resource change is still sent, but there is no text or feedback. When
    // there is a gain, the text shows the resolved amount, including what didn't fit.
    if (gain >= 1) {
        if (auto* texts = FloatingTextManager::TryGetExisting())
            texts->ShowUnitRecoveryText(Transform().Position(), static_cast<float>(resolved));
        if (_feedbackOnRecovery) _feedbackOnRecovery->Play();
        RefreshVisualState();
    }
    return {resolved, gain, resolved - gain};
}

void ObstacleBase::Dead() {
    if (isDead_) return;
    // Set before any listener runs, so a call to Dead from inside one returns at once.
    isDead_ = true;
    // Whatever a listener does, a dead obstacle must not stay on its tiles.
    const ScopeExit remove([this] { World().Destroy(Object()); });
    EnemyHandbookProgress::RecordObstacleDestroyed(Data());
    if (auto* meta = MetaProgressRuntime::TryGetExisting()) meta->OnObstacleDestroyed(this);
    OnUnitDead.Raise();
    auto* links = LinkManager::TryGetExisting();
    // The links are updated while the object still exists, since its removal waits for the end of
    // this scope. Code reached from here can tell its state only by isDead_.
    if (links && TraitsOf(ContentId()).shapesLinks) links->UpdateLinks();
}

// ---- looks and sounds

bool ObstacleBase::HasHalfBreakStage(std::string_view id) {
    return TraitsOf(id).halfBreak != HalfBreak::None;
}

// Also true for obstacles with no half break at all, so it means something only after
// HasHalfBreakStage, which ShowDamage asks first.
bool ObstacleBase::ShouldPlayHalfBreakParticle() const {
    return TraitsOf(ContentId()).halfBreak != HalfBreak::Quiet;
}

bool ObstacleBase::ShouldPlayHalfBreakSound() const {
    return ShouldPlayHalfBreakParticle();
}

AudioKey ObstacleBase::GetBreakAudioKey() const {
    return TraitsOf(ContentId()).sound;
}

void ObstacleBase::ShowDamage(std::int32_t damage, std::int32_t hpBefore) {
    const Vector3 position = Transform().Position();
    if (auto* texts = FloatingTextManager::TryGetExisting())
        texts->ShowObstacleHurtText(position, static_cast<float>(damage));
    if (auto* particles = ParticleManager::TryGetExisting())
        particles->PlayOneShot(ParticleEffectId::OnObstacleHit, position.XY());

    // The half is rounded down: with a maximum of 9 it is 4, so a hit from 5 to 4 crosses it and
    // one from 6 to 5 doesn't.
    const std::int32_t hp = Hp(), half = MaxHp() / 2;
    // A killing hit is left out, as TakeDamage plays the full break for it.
    const bool crossedHalf = hp > 0 && hp <= half && hpBefore > half;
    if (!crossedHalf || hasSwitchSprite_ || !HasHalfBreakStage(ContentId())) return;
    // Stops a second half break until RefreshVisualState finds health above half again or a new
    // record is loaded.
    hasSwitchSprite_ = true;
    if (data_->Sprite_Damaged) ShowSprite(data_->Sprite_Damaged.Get());
    PlayBreakEffects(ShouldPlayHalfBreakParticle(), ShouldPlayHalfBreakSound());
}

void ObstacleBase::PlayBreakEffects(bool withParticle, bool withSound) const {
    auto* particles = ParticleManager::TryGetExisting();
    if (withParticle && particles)
        particles->PlayOneShot(data_->EffectOnDestroyID, Transform().Position().XY());
    if (withSound) Audio::AudioManager::Instance().PlayOneShotSFX(GetBreakAudioKey());
}

// Derives the picture from current health alone and plays no effects. A repair above half restores
// the whole sprite and clears hasSwitchSprite_, so the next crossing breaks it again. If there is
// no damaged sprite, the present one stays.
void ObstacleBase::RefreshVisualState() {
    if (!data_ || !sr) return;
    hasSwitchSprite_ = HasHalfBreakStage(data_->ID) && Hp() <= MaxHp() / 2;
    if (!hasSwitchSprite_)
        ShowSprite(data_->Sprite.Get());
    else if (data_->Sprite_Damaged)
        ShowSprite(data_->Sprite_Damaged.Get());
}

void ObstacleBase::ShowSprite(engine::Sprite* sprite) {
    if (!sr) return;
    sr->SetSprite(sprite);
    // Repeated after each change of sprite, so the outline and overlay values are back at 0
    // whichever picture is shown.
    DisableBodyOutlineMaterial();
}

void ObstacleBase::DisableBodyOutlineMaterial() {
    if (!sr) return;
    for (const char* name : {"_Outline", "_OutlineWidth", "_OutlineAlpha", "_Overlay", "_OverlayAmount"}) {
        const PropertyId property = PropertyIdOf(name);
        // Only properties the material has are written, so the list of names may be longer than a
        // given shader supports.
        if (Material& material = sr->OwnMaterial(); material.Has(property)) material.SetFloat(property, 0);
    }
}

// Finds or creates the glow once and keeps it for later calls. With no glow below the object and
// no body renderer there is nothing to light up, and the call does nothing.
void ObstacleBase::SetTutorialHighlight(bool highlighted) {
    if (!tutorialGlowController_) tutorialGlowController_ = Object().TryGetBelow<SpriteGlowController>(true);
    if (!tutorialGlowController_) {
        if (!sr) ResolveBodyRenderer();
        if (!sr) return;
        tutorialGlowController_ = sr->Object().Add<SpriteGlowController>();
        // The usual rim is less than a pixel of the picture wide, which is lost on one as fine as these.
        constexpr float kRimInUnits = 0.12f;
        // Turns a width in world units into pixels of this sprite: at 100 pixels per unit, 0.12
        // becomes 12. Sprites of different fineness thus get rims of equal width on the field. A
        // glow that was already there keeps its own width.
        if (const Sprite* sprite = sr->Sprite())
            tutorialGlowController_->glowOutlineWidth = kRimInUnits * sprite->PixelsPerUnit();
    }
    SpriteGlowController& glow = *tutorialGlowController_;
    glow.SetUiLayerRendering(highlighted);
    glow.StopBreathing();
    if (highlighted)
        glow.ShowGlow();
    else
        glow.HideGlow();
}

}  // namespace game
