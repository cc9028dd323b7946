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
#include "presentation/camera/picture_cover.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"

#include <array>

namespace game {

REGISTER_TYPE(FightFraming)
    .Field("fightingDistance", &FightFraming::fightingDistance)
    .Field("bossWeight", &FightFraming::bossWeight)
    .Field("enemyMargin", &FightFraming::enemyMargin)
    .Field("princessMargin", &FightFraming::princessMargin)
    .Field("sight", &FightFraming::sight)
    .Field("usualEdge", &FightFraming::usualEdge)
    .Field("smoothSeconds", &FightFraming::smoothSeconds)
    .Field("lingerSeconds", &FightFraming::lingerSeconds);

namespace {

constexpr float kLookSeconds = 0.2f;
// Tiles from one place that is tried to the next.
constexpr float kStep = 1;
// Only for this share of the fight does the picture go elsewhere, or it would sway between two halves.
constexpr float kWorthMoving = 0.15f;
// As a share of the fight for each tile: of places that show as much, the nearest to the picture's home is
// taken.
constexpr float kCostOfDistance = 0.05f;
// In enemies for each tile: one who is behind a bar for a moment doesn't swing the picture to the side.
constexpr float kCostSideways = 0.3f;
// From its home the picture needn't show the last few.
constexpr float kNearlyAll = 0.97f;
constexpr float kUnseenShift = 0.01f;
// So far past her margin, the picture follows her this much faster.
constexpr float kStiffeningDistance = 0.7f, kStiffest = 0.1f;
// Between her middle and what would hide her. Sideways and down the picture may lag behind her while she
// walks; above, the walls of the field hold her.
constexpr float kRoomForPrincess = 1.9f, kRoomAbovePrincess = 1;
constexpr float kHalfFighter = 0.3f;
// Tiles sideways between her and a button at the lower edge. From the first on the picture makes room for it,
// and at the second it has.
constexpr float kFarFromCover = 8, kNearCover = 3;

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
        if (enemy->Data() && enemy->Data()->IsBoss)
            fighters.push_back({place, bossWeight});
        else if (std::ranges::any_of(units, isNear))
            fighters.push_back({place, 1});
    }
}

Vector2 ClampEach(Vector2 value, Vector2 least, Vector2 most) {
    return {Clamp(value.x, least.x, most.x), Clamp(value.y, least.y, most.y)};
}

// How deep a place lies in a rectangle; negative outside.
float DepthIn(const Rect& rect, Vector2 place) {
    return std::min({place.x - rect.x, rect.XMax() - place.x, place.y - rect.y, rect.YMax() - place.y});
}

}  // namespace

void FightFraming::OnCreate() {
    damping_ = Get<VirtualCamera>().damping;
}

void FightFraming::OnUpdate() {
    Point(Clock().Delta());
}

void FightFraming::Forget() {
    place_.reset();
    room_.reset();
    shift_ = velocity_ = {};
    untilLook_ = 0;
}

void FightFraming::Release() {
    Forget();
    auto& shot = Get<VirtualCamera>();
    shot.followOffset = {};
    shot.damping = damping_;
}

void FightFraming::Point(float seconds) {
    // While another shot takes over, what this one shows stays where it is.
    if (!Get<VirtualCamera>().IsLive()) return Forget();
    const PlayerController* princess = PlayerController::MainPlayer();
    const Camera* camera = CameraController::GameplayCamera();
    const std::optional<LevelState> state = LevelManager::CurrentState();
    if (!princess || !camera || !state || Preferences::Shared().GetInt("FixedPerspective") == 1)
        return Release();
    // Behind the window of a victory nothing moves any more.
    if (state != LevelState::Combat) return;
    untilLook_ -= seconds;
    const bool looks = untilLook_ <= 0;
    const Vector2 own = LightBody2D::SeenPosition(princess->Object()).XY();
    if (looks) FindCovers(*camera, own);
    MakeRoom(seconds);
    const View view = MakeView(*camera);
    const Vector2 home = RestingPlace(view, own);
    // Her steps don't move the picture of a fight.
    if (place_) shift_ += home_ - home;
    home_ = home;
    if (looks) {
        untilLook_ = kLookSeconds;
        LookForFights(view, own);
    }
    shift_ = SmoothDamp(shift_, place_ ? *place_ - home : Vector2(), velocity_, smoothSeconds, seconds);
    if (!place_ && shift_.Length() < kUnseenShift) shift_ = velocity_ = {};
    Follow(view, own, home + shift_);
}

void FightFraming::FindCovers(const Camera& camera, Vector2 princess) {
    covers_.clear();
    for (const PictureCover* cover : World().FindAll<PictureCover>())
        if (const std::optional<Rect> place = cover->TryGetPlace(camera)) covers_.push_back(*place);
    const Vector2 halfSize{camera.Aspect(), 1};
    strips_ = StripsOf(covers_, halfSize);
    // The near picture of the first rounds travels less when it makes room all along the edge.
    const bool isLate = CameraController::Instance()->LateRound() >= 0;
    const float x = (princess.x - camera.Transform().Position().x) / camera.halfHeight;
    for (const Rect& cover : covers_) {
        const float distance = std::max(cover.x - x, x - cover.XMax()) * camera.halfHeight;
        const float share = isLate ? InverseLerp(kFarFromCover, kNearCover, distance) : 1;
        strips_.underPrincess =
            std::max(strips_.underPrincess, StripsOf({&cover, 1}, halfSize).low.y * share);
    }
}

// Each cover takes its strip from the edge that it is nearest to.
FightFraming::Strips FightFraming::StripsOf(std::span<const Rect> covers, Vector2 halfSize) {
    Strips strips;
    for (const Rect& cover : covers) {
        const std::array<std::pair<float, float*>, 4> ways{{{cover.XMax() + halfSize.x, &strips.low.x},
                                                            {halfSize.x - cover.x, &strips.high.x},
                                                            {cover.YMax() + halfSize.y, &strips.low.y},
                                                            {halfSize.y - cover.y, &strips.high.y}}};
        const auto& [depth, strip] = *std::ranges::min_element(ways);
        *strip = std::max(*strip, depth);
    }
    return strips;
}

// A fight begins with the room that it needs.
void FightFraming::MakeRoom(float seconds) {
    if (!room_) {
        room_ = strips_;
        roomVelocity_ = {};
    }
    room_->low = SmoothDamp(room_->low, strips_.low, roomVelocity_.low, smoothSeconds, seconds);
    room_->high = SmoothDamp(room_->high, strips_.high, roomVelocity_.high, smoothSeconds, seconds);
    room_->underPrincess = SmoothDamp(room_->underPrincess, strips_.underPrincess,
                                      roomVelocity_.underPrincess, smoothSeconds, seconds);
}

FightFraming::View FightFraming::MakeView(const Camera& camera) const {
    const float height = Get<VirtualCamera>().halfHeight;
    const float aspect = camera.Aspect();
    const auto& [low, high, underPrincess] = *room_;
    const auto margin = [&](float strip, float room) {
        return std::max(princessMargin, strip * height + room);
    };
    View view{.halfSize = {height * aspect, height}};
    view.least = {margin(low.x, kRoomForPrincess), margin(underPrincess, kRoomForPrincess)};
    view.most = {margin(high.x, kRoomForPrincess), margin(high.y, kRoomAbovePrincess)};
    view.least -= view.halfSize;
    view.most = view.halfSize - view.most;
    view.freeMiddle = {0, (low.y - high.y) * height / 2};
    return view;
}

Vector2 FightFraming::RestingPlace(const View& view, Vector2 princess) const {
    const Confiner& land = Get<VirtualCamera>().confiner;
    const Vector2 room{std::max(0.0f, view.halfSize.x - sight.x), std::max(0.0f, view.halfSize.y - sight.y)};
    const float aspect = view.halfSize.x / view.halfSize.y,
                side = std::max(0.0f, usualEdge - std::min(land.maxWindow, view.halfSize.y) * aspect);
    const Vector2 place = land.Confine(ClampEach(view.freeMiddle * -1, princess - room, princess + room),
                                       view.halfSize.y, aspect);
    return {Clamp(place.x, -side, side), place.y};
}

void FightFraming::LookForFights(const View& view, Vector2 princess) {
    const ScratchList<Fighter> fighters;
    FindFighters(*fighters, fightingDistance, bossWeight);
    const auto seenFrom = [&](Vector2 middle) {
        float seen = 0;
        for (const auto& [place, weight] : fighters) {
            const Vector2 offset = place - middle;
            float depth =
                std::min(view.halfSize.x - std::abs(offset.x), view.halfSize.y - std::abs(offset.y)) -
                enemyMargin;
            for (const Rect& cover : covers_)
                depth = std::min(depth,
                                 -DepthIn(cover, offset / view.halfSize.y) * view.halfSize.y - kHalfFighter);
            // Whoever is less than a tile out of sight counts a little, and so draws the picture to himself.
            seen += weight * Clamp01(1 + depth);
        }
        return seen;
    };
    float all = 0;
    for (const Fighter& fighter : fighters) all += fighter.weight;
    if (seenFrom(home_) >= kNearlyAll * all) {
        linger_ -= kLookSeconds;
        if (linger_ <= 0) place_.reset();
        return;
    }
    linger_ = lingerSeconds;

    const Confiner& land = Get<VirtualCamera>().confiner;
    const float aspect = view.halfSize.x / view.halfSize.y;
    const Vector2 least = land.Confine(princess - view.most, view.halfSize.y, aspect),
                  most = land.Confine(princess - view.least, view.halfSize.y, aspect);
    const auto worth = [&](Vector2 middle) {
        return seenFrom(middle) - kCostOfDistance * all * Distance(middle, home_) -
               kCostSideways * std::abs(middle.x - home_.x);
    };
    if (place_) place_ = ClampEach(*place_, least, most);
    const Vector2 now = place_.value_or(home_);
    float best = worth(now) + kWorthMoving * all;
    for (float x = least.x; x < most.x + kStep; x += kStep)
        for (float y = least.y; y < most.y + kStep; y += kStep) {
            const Vector2 middle = ClampEach({x, y}, least, most);
            // Two bosses who are behind a bar in turn would have the picture go to and fro.
            const float value = worth(middle) - kCostOfDistance * all * std::abs(middle.x - now.x);
            if (value <= best) continue;
            best = value;
            place_ = middle;
        }
}

void FightFraming::Follow(const View& view, Vector2 princess, Vector2 middle) {
    auto& shot = Get<VirtualCamera>();
    shot.followOffset = ClampEach(middle - princess, view.most * -1, view.least * -1);
    // The edge of the picture holds her, so it must make way as fast as she walks towards it.
    const Vector2 offset = princess - shot.Transform().Position().XY();
    const auto stiffen = [](float damping, float beyond) {
        return damping * Lerp(1, kStiffest, beyond / kStiffeningDistance);
    };
    shot.damping = {stiffen(damping_.x, std::max(offset.x - view.most.x, view.least.x - offset.x)),
                    stiffen(damping_.y, std::max(offset.y - view.most.y, view.least.y - offset.y))};
}

}  // namespace game
