#include "engine/content/instantiate.h"
#include "engine/tween/tween.h"
#include "field/grid/airwall_controller.h"
#include "field/physics2d/light_collider.h"
#include "skills/catalogue/skill_kit.h"

namespace game::skill_kit {
namespace {

constexpr float DefaultTrashCanRadius = 0.68f, SpawnPushPadding = 0.05f, SpawnSeparationEpsilon = 0.01f;

// A round body; its middle lies at the offset from its position.
struct Disc {
    float radius = 0;
    Vector2 offset;
};

Disc DiscOf(const SceneObject& object, float fallbackRadius) {
    const auto* circle = object.TryGet<LightCircleCollider2D>();
    return circle ? Disc{circle->Radius(), circle->Offset()} : Disc{fallbackRadius, {}};
}

Disc DiscOf(const PlayerController& player) {
    return DiscOf(player.Object(), std::max(0.1f, player.TouchRadius()));
}

Vector2 DirectionOr(Vector2 wanted, Vector2 fallback) {
    return wanted.SquaredLength() > 1e-4f ? wanted.Normalized() : fallback;
}

Vector2 HeadingOf(const PlayerController& player) {
    return DirectionOr(player.GetCurrentOrLastMoveDirection(), {0, -1});
}

Vector2 ClampCircleCenter(const Bounds& bounds, Vector2 center, float radius) {
    const auto clamp = [radius](float value, float middle, float extent) {
        const float room = std::max(0.0f, extent - radius);
        return Clamp(value, middle - room, middle + room);
    };
    return {clamp(center.x, bounds.center.x, bounds.extents.x),
            clamp(center.y, bounds.center.y, bounds.extents.y)};
}

// False when there are no walls.
bool TryClampPlayerBodyPositionToAirwall(Vector2& bodyPosition, Disc body) {
    auto* walls = World::Current().FindFirst<AirwallController>();
    Bounds area;
    if (!walls || !walls->TryGetPlayerWorldBounds(area)) return false;
    bodyPosition = ClampCircleCenter(area, bodyPosition + body.offset, body.radius) - body.offset;
    return true;
}

// She steps out of a can that overlaps her; where the walls leave her no room, the can gives way.
void PushPlayerOutOfTrashCan(PlayerController& player, SceneObject& can) {
    const Disc hers = DiscOf(player), its = DiscOf(can, DefaultTrashCanRadius);
    const Vector3 canPosition = can.Transform().Position();
    const Vector2 canCenter = canPosition.XY() + its.offset, herCenter = player.BodyPosition() + hers.offset;
    const float distance = its.radius + hers.radius + SpawnPushPadding;
    const auto overlaps = [&](Vector2 center) {
        return (center - canCenter).Length() < distance - SpawnSeparationEpsilon;
    };
    if (!overlaps(herCenter)) return;

    const Vector2 away = DirectionOr(herCenter - canCenter, HeadingOf(player));
    Vector2 target = canCenter + away * distance - hers.offset;
    if (TryClampPlayerBodyPositionToAirwall(target, hers) && overlaps(target + hers.offset))
        can.Transform().SetPosition({herCenter - away * distance - its.offset, canPosition.z});
    else
        player.TeleportTo(target);
    player.StopMovement();
}

// A can behind the princess, which enemies must walk round.
class Skill_TrashCan : public CountedSkill {
public:
    explicit Skill_TrashCan(SkillDataSO& data) : CountedSkill(data) {
        if (!trashCanTemplate)
            GameLog::LogError("[Skill_TrashCan] 找不到预制体: " + std::string(kTemplatePath));
    }
    void UpdateValues() override { SetUsesPerWave(std::trunc(Value(0, SkillData()->SkillCastLimitValue))); }
    void ConsumeResources() override {
        if (IsUnlimited())
            PlayBounce();
        else
            CountedSkill::ConsumeResources();
    }
    void ResetResources() override {
        CountedSkill::ResetResources();
        ClearAllTrashCans();
    }
    std::optional<std::int32_t> UsesLeft() const override {
        return IsUnlimited() ? std::nullopt : CountedSkill::UsesLeft();
    }
    float UpdateUseTimesRatioUI() override {
        return IsUnlimited() ? 1 : CountedSkill::UpdateUseTimesRatioUI();
    }
    using CountedSkill::Execute;
    void Execute() override {
        PlayerController* player = Helpers::MainPlayer();
        if (!CheckCanExecute() || !player || !trashCanTemplate) return;
        CountedSkill::Execute();
        const Vector3 place = ResolveSpawnPosition(*player);
        const float lifetime = ResolveDuration();
        SpawnTrashCan(*player, place, lifetime);
        GameLog::LogFormat("[Skill_TrashCan] 放置垃圾桶于 {0}, 持续 {1} 秒", Describe(place), lifetime);
    }
    void Cleanup() override { ClearAllTrashCans(); }

private:
    static constexpr std::string_view kBond = "B_TrashStay", kTemplatePath = "Prefabs/Skills/TrashBin";
    static constexpr float duration = 15;

    static bool IsUnlimited() { return Bonds::IsActive(kBond); }
    bool CheckCanExecute() const override { return IsUnlimited() || CountedSkill::CheckCanExecute(); }
    static float ResolveDuration() {
        return IsUnlimited() ? std::max(0.1f, Bonds::GetAttributeValue(kBond, 0, 5)) : duration;
    }
    Vector3 ResolveSpawnPosition(const PlayerController& player) const {
        const Disc hers = DiscOf(player), its = DiscOf(*trashCanTemplate, DefaultTrashCanRadius);
        const Vector2 behind = -HeadingOf(player) * (its.radius + hers.radius + SpawnPushPadding);
        return {player.BodyPosition() + hers.offset + behind - its.offset, player.Transform().Position().z};
    }
    void SpawnTrashCan(PlayerController& player, Vector3 place, float lifetime) {
        SceneObject& can = Instantiate(*trashCanTemplate, Placement{.position = place});
        std::erase_if(spawnedTrashCans, [](const Ref<SceneObject>& old) { return !old; });
        spawnedTrashCans.emplace_back(&can);
        PushPlayerOutOfTrashCan(player, can);
        DestroyTrashCanAfterDelay(can, lifetime);
    }
    static void DestroyTrashCanAfterDelay(SceneObject& can, float delay) {
        DelayedCall(delay, [&can] {
            BondEffects::OnTrashCanExpired(&can.Transform());
            World::Current().Destroy(can);
            GameLog::LogInfo("[Skill_TrashCan] 垃圾桶已消失");
        }).LinkTo(can);
    }
    void ClearAllTrashCans() { DestroyAll(spawnedTrashCans); }

    Ref<SceneObject> trashCanTemplate = Load<SceneObject>(kTemplatePath);
    std::vector<Ref<SceneObject>> spawnedTrashCans;
};
REGISTER_SKILL(Skill_TrashCan);

}  // namespace
}  // namespace game::skill_kit
