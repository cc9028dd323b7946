// Skills that hang on where the princess goes, and on what may be moved.

#include "core/events/events_manager.h"
#include "engine/base/random.h"
#include "engine/content/instantiate.h"
#include "engine/render/sprite_renderer.h"
#include "engine/tween/tween.h"
#include "field/grid/grid_unit.h"
#include "mechanics/towers/guard_tower_rules.h"
#include "player/projector_phantom_controller.h"
#include "player/weapon_skill_jack.h"
#include "run/waves/round_runtime_data.h"
#include "save/save_manager.h"
#include "skills/catalogue/skill_kit.h"
#include "skills/focus_lens_temporary_controller.h"
#include "skills/hud/skill_item_ui.h"
#include "skills/lava_ground_bullet_utility.h"
#include "skills/new_meta_skill_runtime.h"
#include "skills/player_skin_override_runtime.h"

namespace game::skill_kit {
namespace {

// In combat she leaves lava behind her.
class Skill_LavaBoot : public StandingSkill {
public:
    using StandingSkill::StandingSkill;
    // At least 2 units lie between pools, which also keeps the spacing handed on below away from
    // zero.
    void UpdateValues() override { distancePerLava = std::max(2.0f, Value(0, 15)); }
    void LogicUpdate() override {
        StandingSkill::LogicUpdate();
        PlayerController* player = Helpers::MainPlayer();
        if (!player) return;
        const Vector3 position = player->Transform().Position();
        // The position is stored before the combat check, so the way walked in peace does not
        // count as one long move when a combat begins. In the first frame the move has no length.
        const Vector3 from = std::exchange(lastPosition, position).value_or(position);
        if (!Helpers::IsInCombat()) {
            // Each combat starts with a full spacing ahead of the first pool.
            accumulatedDistance = 0;
            return;
        }
        const float spacing = BondEffects::ResolveScorchTrackLavaSpacing(distancePerLava);
        const float length = (position - from).Length();
        const Vector3 direction = (position - from).Normalized();
        // The distance from the start of this move to the next pool. With a spacing of 15 and 12
        // already walked it is 3, so a move of 20 drops pools at 3 and 18 and leaves 2 for the
        // next frame.
        float next = spacing - std::fmod(accumulatedDistance, spacing);
        // Standing still drops nothing, and the cap bounds the work after a very long move. Pools
        // beyond the cap are not owed later, since the remainder below discards whole spacings.
        for (std::int32_t spawned = 0;
             length > kSlack && next <= length + kSlack && spawned < MaxLavaSpawnsPerFrame;
             ++spawned, next += spacing)
            SpawnLava(*player, from + direction * std::min(next, length), direction.XY());
        // Measured from the last pool, so that one which fell within the slack does not fall again.
        accumulatedDistance = std::fmod(std::max(0.0f, length + spacing - next), spacing);
    }

private:
    static constexpr std::int32_t MaxLavaSpawnsPerFrame = 64;
    // The slack lets a pool fall in this frame when rounding puts it just past the end of the
    // move; it is then placed at the end itself.
    static constexpr float lavaDuration = 3, kPopInSeconds = 0.3f, kSlack = 1e-4f;

    void SpawnLava(PlayerController& player, Vector3 position, Vector2 trailDirection) const {
        // A failed spawn is only logged. The distance counts as used all the same.
        if (!LavaGroundBulletUtility::SpawnPrincessLava(
                player, position, NewMetaSkillRuntime::ModifyLavaDuration(lavaDuration),
                BondEffects::CreateScorchTrackLavaEffects(trailDirection), kPopInSeconds))
            return GameLog::LogWarning("[Skill_LavaBoot] 无法生成熔岩");
        PlayBounce();
        GameLog::LogFormat("[Skill_LavaBoot] 留下熔岩于 {0}", Describe(position));
    }

    float distancePerLava = 15, accumulatedDistance = 0;
    // Empty until the first update that finds a player.
    std::optional<Vector3> lastPosition;
};
REGISTER_SKILL(Skill_LavaBoot);

// She wears a penguin's suit, and slides faster near anything that freezes.
class Skill_PenguinSuit : public PassiveSkill {
public:
    explicit Skill_PenguinSuit(SkillDataSO& data) : PassiveSkill(data) {
        // The bonus does not reach into peace, even if its time has not run out.
        listeners.OnPeace([this] { SetEffectTimer(0); });
    }
    void UpdateValues() override {
        moveSpeedBonus = Value(0, 0.5f);
        // Runs on each update of the values, but does nothing as long as the stack asks for the
        // same suit.
        ApplyPenguinSkinForCurrentStack();
    }
    void LogicUpdate() override {
        PassiveSkill::LogicUpdate();
        if (!Helpers::IsInCombat()) return;
        // Expiry is handled before the search, so a bonus that runs out beside a freezing unit
        // starts again in the same frame. While it lasts, nothing is searched.
        if (IsEffectActive()) {
            SetEffectTimer(std::max(0.0f, effectTimer - FrameSeconds()));
            if (!IsEffectActive()) GameLog::LogInfo("[Skill_PenguinSuit] Speed bonus expired");
        }
        if (!IsEffectActive() && CheckForIceUnits()) ActivateSpeedBonus();
    }
    using PassiveSkill::Execute;
    SkillValue Execute(const SkillValue& value) override {
        // Only a float is taken as a speed; other values pass unchanged. A speed of 4 with a bonus
        // of 0.5 becomes 6 while the effect is active.
        const float* speed = std::get_if<float>(&value);
        return speed && IsEffectActive() ? SkillValue(*speed * (1 + moveSpeedBonus)) : value;
    }
    void ResetResources() override {
        PassiveSkill::ResetResources();
        SetEffectTimer(0);
    }
    void Cleanup() override {
        listeners.Clear();
        // The pending change is stopped before the skin goes back, or it could still put the suit
        // on afterwards.
        skinChangeTween.Kill();
        RestoreOriginalSkin();
    }

private:
    static constexpr std::int32_t AdvancedSkinStack = 3, kSkinPriority = 10;
    static constexpr std::string_view PenguinSuitSkinPath = "Sprites/Character/Skin/Character_Gugugaga";
    static constexpr std::string_view AdvancedPenguinSuitSkinPath =
        "Sprites/Character/Skin/Character_Gugugaga2";
    // The cooldown is as long as the bonus, and runs with it.
    static constexpr float effectDuration = 2, kDressingSeconds = 0.5f;

    bool IsEffectActive() const { return effectTimer > 0; }
    static bool IsIceUnit(const Ref<FieldItem>& item) {
        return Helpers::IsOnField(item.Get()) && item->HasTag(EItemTag::Freeze);
    }
    static bool CheckForIceUnits() { return std::ranges::any_of(*TouchSnapshot(), &IsIceUnit); }
    void ActivateSpeedBonus() {
        SetEffectTimer(effectDuration);
        PlayBounce();
        GameLog::LogFormat("[Skill_PenguinSuit] Activated +{0}% move speed for {1}s", moveSpeedBonus * 100,
                           effectDuration);
    }
    // Changes of the timer go through here, so the slot stays in step with it. With a duration of
    // 2 the ratio is 0 at the start, 0.25 after half a second and 1 when the bonus is over.
    // Without a slot only the timer changes.
    void SetEffectTimer(float seconds) {
        effectTimer = seconds;
        if (SkillItemUI* slot = LinkedItemUI()) slot->SetMaskRatio(1 - effectTimer / effectDuration);
    }

    void ApplyPenguinSkinForCurrentStack() {
        // The second suit is worn from the third stack on.
        const std::string_view path =
            Stack() >= AdvancedSkinStack ? AdvancedPenguinSuitSkinPath : PenguinSuitSkinPath;
        // The path is stored at once, before the suit is on. That keeps further updates during the
        // dressing time from starting the change over.
        const std::string_view before = std::exchange(appliedSkinPath, path);
        if (before == path) return;
        // The announcement of the first suit outlives a level that comes before the suit is on.
        announces = announces || before.empty();
        PlayChangeSkinFeedback();
        // A level gained while she is still dressing replaces the waiting change, so only one is
        // ever pending.
        skinChangeTween.Kill();
        // The weak pointer is tested before the skill is touched, as the skill may be gone when
        // the delay ends. The delay is unscaled, so it does not stretch when game time slows.
        skinChangeTween = DelayedCall(kDressingSeconds, [self = weak_from_this(), this] {
                              if (!self.expired()) ApplyPenguinSkin();
                          }).SetUnscaled();
    }
    // Reads the path when the delay is over. If the body or the sprite is missing it leaves early,
    // and the announcement stays open for a later change that succeeds.
    void ApplyPenguinSkin() {
        SpriteRenderer* body = PlayerBodyRenderer();
        if (!body) return GameLog::LogWarning("[Skill_PenguinSuit] 找不到路径: BodyHolder/WalkHolder/Body");
        const std::string path(appliedSkinPath);
        const Ref<Sprite> suit = Load<Sprite>(path);
        if (!suit) return GameLog::LogError("[Skill_PenguinSuit] 无法加载企鹅服皮肤: " + path);
        // The override is filed under this skill, and RestoreOriginalSkin removes it by the same
        // key.
        PlayerSkinOverrideRuntime::SetOverride(this, body, suit.Get(), kSkinPriority);
        GameLog::LogInfo("[Skill_PenguinSuit] 成功应用企鹅服皮肤: " + path);
        if (std::exchange(announces, false))
            EventsManager::CallEvent<EventType::T0_OnPenguinSuitTransformed>();
    }
    void RestoreOriginalSkin() const {
        PlayerSkinOverrideRuntime::RemoveOverride(this);
        GameLog::LogInfo("[Skill_PenguinSuit] 已恢复原始皮肤");
    }

    float moveSpeedBonus = 0, effectTimer = 0;
    // Empty means that no suit was chosen yet, which is how the first one is told from a better
    // one. The view points at string constants, so it does not dangle.
    std::string_view appliedSkinPath;
    bool announces = false;
    Tween skinChangeTween;
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_PenguinSuit);

// At night she is a werewolf, and sheep suffer for it.
class Skill_FullmoonFlask : public StandingSkill {
public:
    using StandingSkill::StandingSkill;
    void UpdateValues() override {
        // The fraction is kept within 0 to 1 and lives outside the skill, so Cleanup has to set it
        // back to 0.
        NewMetaSkillRuntime::SetFullmoonFlaskSheepMaxHealthDamageFraction(Clamp01(Value(0, 0.1f)));
    }
    void LogicUpdate() override {
        StandingSkill::LogicUpdate();
        const LevelManager* level = LevelManager::TryGetExisting();
        const auto round = level ? level->CurrentRoundData() : nullptr;
        // Without a level or a round it counts as day.
        const bool isNight = round && round->Night();
        // Only the change into the werewolf needs the sprite and the body; the way back is always
        // open. If a part is missing the state stays as it was, so each later frame of the night
        // tries again.
        if (isNight != nightTransformationActive && (!isNight || HasSkinParts())) {
            nightTransformationActive = isNight;
            // If day and night switch again within the half second, the wait starts anew, and the
            // skin follows the state that holds when it ends.
            changeRemaining = kChangeSeconds;
            PlayChangeSkinFeedback();
        }
        if (changeRemaining <= 0) return;
        // Measured in unscaled time, so slowed game time does not delay the change.
        changeRemaining -= World::Current().Clock().UnscaledDelta();
        if (changeRemaining > 0) return;
        if (nightTransformationActive)
            PlayerSkinOverrideRuntime::SetOverride(this, PlayerBodyRenderer(),
                                                   SkillData()->CharacterSkin.Get(), kSkinPriority);
        else
            PlayerSkinOverrideRuntime::RemoveOverride(this);
    }
    void Cleanup() override {
        PlayerSkinOverrideRuntime::RemoveOverride(this);
        NewMetaSkillRuntime::SetFullmoonFlaskSheepMaxHealthDamageFraction(0);
    }

private:
    static constexpr float kChangeSeconds = 0.5f;
    static constexpr std::int32_t kSkinPriority = 100;

    bool HasSkinParts() {
        const bool isWhole = PlayerBodyRenderer() && SkillData()->CharacterSkin;
        // The exchange returns the former flag, so a lasting lack is logged once rather than in
        // each frame. Once the parts are found the flag falls, and a new lack is logged again.
        if (!std::exchange(missingSkinLogged, !isWhole) && !isWhole)
            GameLog::LogError("[Skill_FullmoonFlask] The werewolf sprite or the body renderer is missing.");
        return isWhole;
    }

    bool nightTransformationActive = false, missingSkinLogged = false;
    // Zero or less means that no change of skin is waiting.
    float changeRemaining = 0;
};
REGISTER_SKILL(Skill_FullmoonFlask);

// A few times in each round, obstacles and the dragon may be moved.
class Skill_Jack : public StandingSkill, public ICheckpointSkillProgress {
public:
    explicit Skill_Jack(SkillDataSO& data) : StandingSkill(data) {
        // The event is static and tells of units in general, so each move reported while moves are
        // left counts against this skill.
        listeners += GridUnit::OnJackMovableUnitMoved.Subscribe([this](GridUnit* unit) {
            if (!unit || !CanMoveObstacle()) return;
            SetCheckpointProgress(currentMoveTimes + 1);
            GameLog::LogFormat("[Skill_ObstacleMover] 目标 {0} 已移动，本回合已移动 {1}/{2} 次",
                               unit->Object().Name(), currentMoveTimes, maxMoveTimesPerRound);
        });
        // The rule for the reset is shared with the weapon. It also learns whether a run is being
        // restored, because the count may then come from a checkpoint.
        listeners.OnLevelState([this](LevelState state) {
            if (WeaponSkill_Jack::ShouldResetMoveTimes(state, SaveManager::IsRunBeingRestored()))
                SetCheckpointProgress(0);
        });
    }
    void UpdateValues() override {
        maxMoveTimesPerRound = ToInt32(Value(0, 1));
        // The allowance may have grown: with 1 of 1 moves used, a new limit of 2 leaves one move
        // and permits it again.
        RefreshMovementPermission();
    }
    std::int32_t CheckpointProgress() const override { return currentMoveTimes; }
    // Negative counts throw. A count above the limit is accepted, and the remaining moves then
    // stay at 0. The permission is refreshed with each new count.
    void SetCheckpointProgress(std::int32_t value) override {
        if (value < 0) ThrowOutOfRange("value");
        currentMoveTimes = value;
        RefreshMovementPermission();
    }
    void Cleanup() override {
        // The listeners go first, since a late event could set the count and grant the permission
        // again.
        listeners.Clear();
        Grant(false);
    }

private:
    std::int32_t GetRemainingMoveTimes() const {
        return std::max(0, maxMoveTimesPerRound - currentMoveTimes);
    }
    bool CanMoveObstacle() const { return GetRemainingMoveTimes() > 0; }
    void RefreshMovementPermission() const { Grant(CanMoveObstacle()); }
    // The grant is kept under this skill as its key, so it is withdrawn with the same pointer.
    // Without a level there is nothing to grant.
    void Grant(bool mayMove) const {
        if (LevelManager* level = LevelManager::TryGetExisting()) level->SetMoveGrant(this, mayMove);
    }

    std::int32_t maxMoveTimesPerRound = 1, currentMoveTimes = 0;
    SkillListeners listeners;
};
REGISTER_SKILL(Skill_Jack);

// Every so many seconds of a combat, something appears where she stands.
class PeriodicSkill : public StandingSkill {
public:
    using StandingSkill::StandingSkill;
    // The lower bound keeps the divisor of the remainder below above zero.
    void UpdateValues() override { spawnInterval = std::max(kShortest, Value(0, 10)); }
    void LogicUpdate() override {
        StandingSkill::LogicUpdate();
        const PlayerController* player = Helpers::MainPlayer();
        // Time gathers only in a combat with a player; otherwise it falls back to 0. As the
        // interval is above 0, reaching Spawn means that there is a player.
        elapsed = Helpers::IsInCombat() && player ? elapsed + FrameSeconds() : 0;
        if (elapsed < spawnInterval) return;
        // The surplus is kept: 10.02 seconds with an interval of 10 leave 0.02. A frame longer
        // than several intervals still spawns only once.
        elapsed = std::fmod(elapsed, spawnInterval);
        Spawn({player->BodyPosition(), 0});
    }

protected:
    static constexpr float kShortest = 0.1f;
    virtual void Spawn(Vector3 position) = 0;

private:
    float spawnInterval = 10, elapsed = 0;
};

// The phantom of a weapon, drawn by lot.
class Skill_Projector : public PeriodicSkill {
public:
    using PeriodicSkill::PeriodicSkill;

private:
    void Spawn(Vector3 position) override {
        std::vector<Ref<TowerBase>> sources = FieldWeapons();
        // Only linkable weapons that have an attack solver and stand at the gun point take part in
        // the draw.
        std::erase_if(sources, [](const Ref<TowerBase>& tower) {
            return !GuardTowerRules::IsLinkableWeaponTower(tower.Get()) || !tower->attackSolver ||
                   tower->StandPoint() != UnitStandPoint::Gun;
        });
        // The draw below needs at least one candidate.
        if (sources.empty()) return;
        SceneObject& phantom = World::Current().Create("ProjectorPhantom");
        phantom.Transform().SetPosition(position);
        phantom.Add<ProjectorPhantomController>().Initialize(Random::Shared().Pick(sources).Get(),
                                                             std::max(kShortest, Value(1, 4)));
    }
};
REGISTER_SKILL(Skill_Projector);

// A lens as strong as the gene of that name.
class Skill_HoloLens : public PeriodicSkill {
public:
    using PeriodicSkill::PeriodicSkill;

private:
    void Spawn(Vector3 position) override {
        using Lens = FocusLensTemporaryController;
        // The strength is asked for at the moment of the spawn, and she bounces only if a lens
        // appeared.
        if (Lens::SpawnTemporaryLens("Skill_HoloLens", position.XY(), std::max(kShortest, Value(1, 6)),
                                     Lens::ResolveDamageBonusPercent()))
            PlayBounce();
    }
};
REGISTER_SKILL(Skill_HoloLens);

}  // namespace
}  // namespace game::skill_kit
