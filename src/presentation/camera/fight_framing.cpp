#include "presentation/camera/fight_framing.h"

#include "catalog/records/enemy_data.h"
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
#include "presentation/camera/camera_controller.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"

namespace game {

REGISTER_TYPE(FightFraming)
    .Field("fightingDistance", &FightFraming::fightingDistance)
    .Field("bossWeight", &FightFraming::bossWeight)
    .Field("enemyMargin", &FightFraming::enemyMargin)
    .Field("princessMargin", &FightFraming::princessMargin)
    .Field("smoothSeconds", &FightFraming::smoothSeconds)
    .Field("lingerSeconds", &FightFraming::lingerSeconds);

namespace {

constexpr float kLookSeconds = 0.2f;
// Tiles from one place that is tried to the next.
constexpr float kStep = 0.5f;
// Only for this share of the fight does the picture go elsewhere, or it would sway between two halves.
constexpr float kWorthMoving = 0.3f;
// In enemies for each tile: of places that show as much, the nearest to the picture's home is taken.
constexpr float kCostOfDistance = 0.05f;
constexpr float kUnseenShift = 0.01f;
// So far past her margin, the picture follows her this much faster.
constexpr float kStiffeningDistance = 0.3f, kStiffest = 0.1f;
// The skill buttons hide a square in the lower right corner, with sides of this share of the half height.
constexpr float kButtons = 0.65f;

struct Fighter {
    Vector2 place;
    float weight;
};

void FindFighters(std::vector<Fighter>& fighters, float fightingDistance, float bossWeight) {
    const ScratchList<Vector2> units;
    for (const Ref<TowerBase>& tower : SpawnManager::Instance()->TowerList())
        if (tower && !tower->IsDead()) units->push_back(tower->Transform().Position().XY());
    for (const Ref<EnemyBase>& enemy : SpawnManager::Instance()->EnemyList()) {
        if (!enemy || enemy->IsDead()) continue;
        const Vector2 place = enemy->Transform().Position().XY();
        const auto isNear = [&](Vector2 unit) { return Distance(unit, place) < fightingDistance; };
        if (std::ranges::any_of(units, isNear))
            fighters.push_back({place, enemy->Data() && enemy->Data()->IsBoss ? bossWeight : 1});
    }
}

Vector2 ClampEach(Vector2 value, Vector2 least, Vector2 most) {
    return {Clamp(value.x, least.x, most.x), Clamp(value.y, least.y, most.y)};
}

}  // namespace

void FightFraming::LookForFights(const View& view) {
    const ScratchList<Fighter> fighters;
    FindFighters(*fighters, fightingDistance, bossWeight);
    const auto seenFrom = [&](Vector2 middle) {
        float seen = 0;
        for (const auto& [place, weight] : fighters)
            if (std::abs(place.x - middle.x) <= view.halfSize.x - enemyMargin &&
                std::abs(place.y - middle.y) <= view.halfSize.y - enemyMargin)
                seen += weight;
        return seen;
    };
    float all = 0;
    for (const Fighter& fighter : fighters) all += fighter.weight;
    if (seenFrom(view.home) == all) {
        linger_ -= kLookSeconds;
        if (linger_ <= 0) place_.reset();
        return;
    }
    linger_ = lingerSeconds;

    const auto worth = [&](Vector2 middle) {
        return seenFrom(middle) - kCostOfDistance * Distance(middle, view.home);
    };
    if (place_) place_ = ClampEach(*place_, view.least, view.most);
    float most = worth(place_.value_or(view.home)) + kWorthMoving * all;
    for (float x = view.least.x; x < view.most.x + kStep; x += kStep)
        for (float y = view.least.y; y < view.most.y + kStep; y += kStep) {
            const Vector2 middle = ClampEach({x, y}, view.least, view.most);
            const float value = worth(middle);
            if (value <= most) continue;
            most = value;
            place_ = middle;
        }
}

void FightFraming::OnCreate() {
    damping_ = Get<VirtualCamera>().damping;
}

void FightFraming::Release() {
    place_.reset();
    shift_ = velocity_ = {};
    auto& shot = Get<VirtualCamera>();
    shot.followOffset = {};
    shot.damping = damping_;
}

void FightFraming::OnUpdate() {
    const auto& shot = Get<VirtualCamera>();
    const PlayerController* princess = PlayerController::MainPlayer();
    const Camera* camera = CameraController::GameplayCamera();
    if (!princess || !camera || LevelManager::CurrentState() != LevelState::Combat ||
        Preferences::Shared().GetInt("FixedPerspective") == 1)
        return Release();
    const float aspect = camera->Aspect(), seconds = Clock().Delta();
    const Vector2 halfSize{shot.halfHeight * aspect, shot.halfHeight};
    const Vector2 reach = halfSize - Vector2{princessMargin, princessMargin};
    const auto confine = [&](Vector2 middle) {
        return shot.confiner.Confine(middle, shot.halfHeight, aspect);
    };
    const Vector2 own = LightBody2D::SeenPosition(princess->Object()).XY(), home = confine(own);
    // Her steps don't move the picture of a fight.
    if (place_) shift_ += home_ - home;
    home_ = home;

    untilLook_ -= seconds;
    if (untilLook_ <= 0) {
        untilLook_ = kLookSeconds;
        LookForFights({halfSize, confine(own - reach), confine(own + reach), home});
    }
    shift_ = SmoothDamp(shift_, place_ ? *place_ - home : Vector2(), velocity_, smoothSeconds, seconds);
    if (!place_ && shift_.Length() < kUnseenShift) return Release();
    PointAt(home + shift_, own, halfSize);
}

void FightFraming::PointAt(Vector2 middle, Vector2 princess, Vector2 halfSize) {
    auto& shot = Get<VirtualCamera>();
    const Vector2 reach = halfSize - Vector2{princessMargin, princessMargin},
                  distance = shot.Transform().Position().XY() - princess;
    const bool isByButtons = -distance.x > halfSize.x - kButtons * halfSize.y;
    const float highest = isByButtons ? (1 - kButtons) * halfSize.y : reach.y;
    shot.followOffset = ClampEach(middle - princess, reach * -1, {reach.x, highest});
    // The edge of the picture holds her, so it must make way as fast as she walks towards it.
    const auto stiffen = [](float damping, float beyondReach) {
        return damping * Lerp(1, kStiffest, beyondReach / kStiffeningDistance);
    };
    shot.damping = {stiffen(damping_.x, std::abs(distance.x) - reach.x),
                    stiffen(damping_.y, std::abs(distance.y) - reach.y)};
}

}  // namespace game
