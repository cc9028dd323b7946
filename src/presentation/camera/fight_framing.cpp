#include "presentation/camera/fight_framing.h"

#include "engine/base/numbers.h"
#include "engine/base/scratch_list.h"
#include "engine/base/smoothing.h"
#include "engine/registry/register.h"
#include "engine/render/virtual_camera.h"
#include "engine/storage/preferences.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/player_controller.h"
#include "field/entities/tower_base.h"
#include "field/physics2d/light_body.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"

namespace game {

REGISTER_TYPE(FightFraming)
    .Field("fightingDistance", &FightFraming::fightingDistance)
    .Field("enemyMargin", &FightFraming::enemyMargin)
    .Field("princessMargin", &FightFraming::princessMargin)
    .Field("smoothSeconds", &FightFraming::smoothSeconds)
    .Field("lingerSeconds", &FightFraming::lingerSeconds);

namespace {

constexpr float kUnseenShift = 0.01f;
// So far past her margin, the picture follows her this much faster.
constexpr float kStiffeningDistance = 0.3f, kStiffest = 0.1f;

}  // namespace

void FightFraming::LookForFights(float center, float halfHeight) {
    struct {
        int count = 0;
        float distance = 0;
    } above, below;
    const ScratchList<Vector2> units;
    for (const Ref<TowerBase>& tower : SpawnManager::Instance()->TowerList())
        if (tower && !tower->IsDead()) units->push_back(tower->Transform().Position().XY());
    const auto isNearUnit = [&](Vector2 place) {
        return std::ranges::any_of(units,
                                   [&](Vector2 unit) { return Distance(unit, place) < fightingDistance; });
    };
    for (const Ref<EnemyBase>& enemy : SpawnManager::Instance()->EnemyList()) {
        if (!enemy || enemy->IsDead()) continue;
        const Vector2 place = enemy->Transform().Position().XY();
        const float beyond = std::abs(place.y - center) - (halfHeight - enemyMargin);
        if (beyond <= 0 || !isNearUnit(place)) continue;
        auto& side = place.y > center ? above : below;
        ++side.count;
        side.distance = std::max(side.distance, beyond);
    }
    if (above.count + below.count == 0) {
        linger_ -= Clock().Delta();
        if (linger_ <= 0) wanted_ = 0;
        return;
    }
    // Of two fights it shows the greater, but doesn't sway between them.
    const int here = looksUp_ ? above.count : below.count, there = looksUp_ ? below.count : above.count;
    if (here == 0 || there > 2 * here || (wanted_ == 0 && there > here)) looksUp_ = !looksUp_;
    wanted_ = looksUp_ ? above.distance : -below.distance;
    linger_ = lingerSeconds;
}

void FightFraming::OnCreate() {
    damping_ = Get<VirtualCamera>().damping.y;
}

void FightFraming::Release() {
    shift_ = wanted_ = velocity_ = 0;
    auto& shot = Get<VirtualCamera>();
    shot.followOffset.y = 0;
    shot.damping.y = damping_;
}

void FightFraming::OnUpdate() {
    auto& shot = Get<VirtualCamera>();
    const PlayerController* princess = PlayerController::MainPlayer();
    const std::vector<Vector2>& field = shot.confiner.polygon;
    if (!princess || field.size() != 4 || LevelManager::CurrentState() != LevelState::Combat ||
        Preferences::Shared().GetInt("FixedPerspective") == 1)
        return Release();
    const float window = std::min(shot.confiner.maxWindow, shot.halfHeight);
    const float lowest = field[2].y + window, highest = std::max(lowest, field[0].y - window);
    const float own = LightBody2D::SeenPosition(princess->Object()).y, center = Clamp(own, lowest, highest);
    LookForFights(center, shot.halfHeight);
    wanted_ = Clamp(center + wanted_, lowest, highest) - center;
    shift_ = SmoothDamp(shift_, wanted_, velocity_, smoothSeconds, Clock().Delta());
    if (wanted_ == 0 && std::abs(shift_) < kUnseenShift) return Release();

    const float room = std::max(0.0f, shot.halfHeight - princessMargin);
    shot.followOffset.y = Clamp(center + shift_ - own, -room, room);
    // The edge of the picture holds her, so it must make way as fast as she walks towards it.
    const float beyondRoom = std::abs(shot.Transform().Position().y - own) - room;
    shot.damping.y = damping_ * Lerp(1, kStiffest, beyondRoom / kStiffeningDistance);
}

}  // namespace game
