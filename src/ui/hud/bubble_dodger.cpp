#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/text/label.h"
#include "field/enemies/enemy_base.h"
#include "field/entities/gene_base.h"
#include "field/entities/tower_base.h"
#include "field/grid/grid_unit.h"
#include "run/hud/enemy_spawn_point_tips.h"
#include "run/loop/level_manager.h"
#include "run/waves/spawn_manager.h"
#include "skills/loot/skill_chest.h"
#include "tutorials/dialogue/dialogue_panel.h"
#include "tutorials/steps/tutorial_views.h"

namespace game {
namespace {

// Sits on the plate of a speech bubble, and keeps it off what the player must see: the dragon and his bar, in
// the shop the signs for the enemies, in a fight themselves, after it the chests, and the items on the board.
// Nor does it lie behind a page of the guide. It looks for the nearest place above or below the speaker that
// covers nothing, or as little as can be, from where its tail can point at her, and stays on the screen.
class BubbleDodger : public Component {
public:
    // After the layout has followed the text.
    static constexpr int kOrder = 100;

    Ref<SceneObject> tail;
    // All in tiles. The bar lies on the dragon's upper edge.
    float gap = 0.08f, barHeight = 0.2f;
    // The arrow stands above it.
    Vector2 chestSize{1.2f, 1.2f};
    float chestArrow = 0.6f;
    // As far as the arrow of a sign for enemies reaches beyond it.
    float signArrow = 0.35f;
    // The tail stays this far from the plate's round corners.
    float tailInset = 0.36f;
    // As many times its usual length.
    float longestTail = 6;
    // From the plate's lower edge above a speaker to its upper edge below her.
    float speakerHeight = 1.5f;
    // How far it may move, and in what steps it looks.
    float reach = 3, step = 0.5f;
    // The bars at the top, as a share of the screen's height.
    float topBars = 0.1f;
    // The shop's counter at the bottom, likewise.
    float shopCounter = 0.25f;
    // How far right of the board's middle the shop's storage box begins; the sign above it doesn't begin
    // sooner.
    float storageBox = 6.4f;
    // The column of skills at the left, as a share of its width.
    float skillColumn = 0.06f;
    float speed = 14;

    void OnCreate() override {
        rest_ = Transform().MakeRect().AnchoredPosition();
        if (tail) tailRest_ = tail->Transform().MakeRect().AnchoredPosition();
        label_ = Object().TryGetBelow<Label>(true);
    }
    void OnEnable() override { shift_.reset(); }
    void OnLateUpdate() override {
        RectTransform& plate = Transform().MakeRect();
        const Vector2 scale = Transform().WorldScale().XY();
        // The parent hops with each letter, and the one above it doesn't.
        const Vector2 foot = Transform().Parent()->Parent()->Position().XY() + rest_;
        const Vector2 whole = WholeSize(plate) * scale;
        ChoosePlace(foot, whole);
        const float way = Clamp01(speed * Clock().UnscaledDelta());
        // Between above and below lies the speaker's face, so it doesn't glide there.
        const bool changesSide =
            std::exchange(wasBelowSpeaker_, place_.isBelowSpeaker) != place_.isBelowSpeaker;
        shift_ = shift_ && !changesSide ? *shift_ + (place_.shift - *shift_) * way : place_.shift;
        // Before all is said it is narrower than its place, and grows there from the speaker's side: from the
        // middle its tail couldn't reach who speaks.
        const float spare = std::max(0.0f, whole.x - plate.Size().x * scale.x) / 2;
        const Vector2 shown{shift_->x - Clamp(shift_->x, -spare, spare), shift_->y};
        plate.SetAnchoredPosition(rest_ + shown);
        if (!tail) return;
        const float side = std::max(0.0f, plate.Size().x / 2 - tailInset / scale.x);
        const float below = -speakerHeight - plate.Size().y * scale.y - shift_->y,
                    distance = std::max(0.0f, place_.isBelowSpeaker ? below : shift_->y);
        PointTail(Clamp(-shown.x / scale.x, -side, side), distance / scale.y, place_.isBelowSpeaker);
    }

private:
    struct Place {
        // From where it rests, above the speaker's head.
        Vector2 shift;
        bool isBelowSpeaker = false;

        bool operator==(const Place&) const = default;
    };
    struct Obstacle {
        Rect area;
        // For each square tile that is covered, in tiles of the way that it is worth to go.
        float weight;

        bool operator==(const Obstacle&) const = default;
    };
    static constexpr float kDragon = 200, kOther = 60, kEnemy = 12, kItem = 6, kHabit = 1;
    // For each tile that the speaker is beside the plate, where its tail can't point at her.
    static constexpr float kAside = 40;

    // With all that is going to be said: the plate grows with each letter, and mustn't wander with it.
    Vector2 WholeSize(const RectTransform& plate) {
        const DialoguePanel* panel = label_ ? Object().TryGetAbove<DialoguePanel>() : nullptr;
        const std::string* whole = panel ? panel->WholeTextOf(*label_) : nullptr;
        if (!whole) return plate.Size();
        if (measuredText_ != *whole) {
            const std::string shown = label_->Text();
            const Vector2 padding = plate.Size() - label_->Rect().Size();
            label_->SetText(*whole);
            const auto* sizer = label_->TryGet<DynamicTextSizer>();
            const float natural = label_->PreferredSize().x,
                        width = sizer ? std::min(natural, sizer->maxWidth) : natural;
            measured_ = Vector2{width, label_->PreferredHeight(width)} + padding;
            label_->SetText(shown);
            measuredText_ = *whole;
        }
        return {std::max(plate.Size().x, measured_.x), std::max(plate.Size().y, measured_.y)};
    }

    // What lies on a canvas, as it covers the field. It may be growing, but isn't turned.
    static Rect AreaOnField(const Component& view, const Camera& field) {
        const auto corners = view.Transform().TryRect()->WorldCorners();
        Camera* camera = CameraOf(view.Transform());
        const auto onField = [&](Vector3 corner) {
            return field.ScreenToWorld(Vector3(WorldToScreen(camera, corner))).XY();
        };
        return Rect::FromMinMax(onField(corners[0]), onField(corners[2]));
    }

    void CollectObstacles(const Camera& field) {
        obstacles_.clear();
        for (const TutorialPopupUI* page : World().FindAll<TutorialPopupUI>())
            obstacles_.push_back({AreaOnField(*page, field), kOther});
        for (const EnemySpawnPointTipUI* sign : World().FindAll<EnemySpawnPointTipUI>()) {
            const Rect area = AreaOnField(*sign, field);
            const Vector2 arrow{signArrow, signArrow};
            obstacles_.push_back({Rect::FromMinMax(area.Min() - arrow, area.Max() + arrow), kEnemy});
        }
        // Who speaks at the same time: the later bubble makes way.
        for (const BubbleDodger* other : World().FindAll<BubbleDodger>()) {
            if (other == this) break;
            obstacles_.push_back({other->area_, kOther});
        }
        if (LevelManager::CurrentState() == LevelState::Loot)
            for (const SkillChest* chest : World().FindAll<SkillChest>()) {
                const Vector2 middle = chest->Transform().Position().XY();
                obstacles_.push_back({Rect::FromMinMax(middle - chestSize / 2,
                                                       middle + chestSize / 2 + Vector2{0, chestArrow}),
                                      kEnemy});
            }
        SpawnManager* units = SpawnManager::TryGetExisting();
        if (!units) return;
        const auto add = [this](const FieldItem* item) {
            if (!item || !item->Object().IsActive() || !item->sr) return;
            const Bounds body = item->sr->Bounds();
            const GridUnit* unit = item->TryGet<GridUnit>();
            const bool isDragon = unit && unit->UnitType() == GridUnitType::Basement;
            const float margin = isDragon ? gap : 0;
            obstacles_.push_back({Rect::FromMinMax(body.Min().XY() - Vector2{margin, margin},
                                                   body.Max().XY() + Vector2{margin, margin + barHeight}),
                                  isDragon ? kDragon : kItem});
        };
        for (const auto& tower : units->TowerList()) add(tower.Get());
        for (const auto& gene : units->GeneList()) add(gene.Get());
        for (const auto& enemy : units->EnemyList()) {
            if (!enemy) continue;
            const float size = enemy->BodyRoot() ? enemy->BodyRoot()->LocalScale().y : 1;
            const Vector2 middle = enemy->Transform().Position().XY();
            obstacles_.push_back({{middle.x - size / 2, middle.y - size / 2, size, size}, kEnemy});
        }
    }

    static float CoveredCost(const Rect& plate, std::span<const Obstacle> obstacles) {
        float cost = 0;
        for (const auto& [area, weight] : obstacles) {
            const float width = std::min(plate.XMax(), area.XMax()) - std::max(plate.x, area.x),
                        height = std::min(plate.YMax(), area.YMax()) - std::max(plate.y, area.y);
            if (width > 0 && height > 0) cost += weight * width * height;
        }
        return cost;
    }

    // In a siege most are farther off than the plate may move.
    void KeepObstaclesWithin(const Rect& area) {
        std::erase_if(obstacles_, [&](const Obstacle& obstacle) {
            return obstacle.area.x >= area.XMax() || obstacle.area.XMax() <= area.x ||
                   obstacle.area.y >= area.YMax() || obstacle.area.YMax() <= area.y;
        });
    }

    // `foot` is the middle of the lower edge at rest.
    void ChoosePlace(Vector2 foot, Vector2 size) {
        const Camera* camera = World().Module<Cameras>().Main();
        if (!camera) return;
        CollectObstacles(*camera);
        const Rect screen = camera->WorldRect();
        const bool isShop = LevelManager::CurrentState() == LevelState::Shop;
        const Vector2 least{screen.x + skillColumn * screen.width,
                            screen.y + (isShop ? shopCounter : 0) * screen.height + gap},
            most{std::max(least.x,
                          (isShop ? std::min(screen.XMax(), storageBox) : screen.XMax()) - gap - size.x),
                 std::max(least.y, screen.YMax() - topBars * screen.height - size.y)};

        const Place habit = place_;
        // While nothing has moved, looking again would end here again.
        const std::array frame{foot, size, least, most};
        if (isSettled_ && shift_ && frame == seenFrame_ && obstacles_ == seenObstacles_) return;
        seenFrame_ = frame;
        seenObstacles_ = obstacles_;
        const auto cornerAt = [&](Vector2 shift) {
            const Vector2 wanted = foot + shift - Vector2{size.x / 2, 0};
            return Vector2{Clamp(wanted.x, least.x, most.x), Clamp(wanted.y, least.y, most.y)};
        };
        const float lowest = -speakerHeight - size.y - reach;
        KeepObstaclesWithin(Rect::FromMinMax(
            cornerAt({std::min(-reach, habit.shift.x), std::min(lowest, habit.shift.y)}),
            cornerAt({std::max(reach, habit.shift.x), std::max(reach, habit.shift.y)}) + size));

        float best = std::numeric_limits<float>::max();
        const auto consider = [&](Vector2 shift, bool isBelow, float bonus) {
            const Vector2 corner = cornerAt(shift);
            // Kept on the screen, it could end up on the speaker.
            const bool hidesSpeaker =
                isBelow ? corner.y + size.y > foot.y - speakerHeight + gap : corner.y < foot.y - gap;
            const Vector2 moved = corner - (foot - Vector2{size.x / 2, 0});
            const float aside = std::max(0.0f, std::abs(moved.x) - size.x / 2);
            const auto costWith = [&](float covered) {
                return covered + moved.Length() + aside * kAside + (hidesSpeaker ? kDragon : 0) - bonus;
            };
            // Most places are too far even if they cover nothing.
            if (costWith(0) >= best) return;
            const float half = tailInset / 2;
            const Rect tailsWay = isBelow
                                      ? Rect::FromMinMax({foot.x - half, corner.y + size.y},
                                                         {foot.x + half, foot.y - speakerHeight})
                                      : Rect::FromMinMax({foot.x - half, foot.y}, {foot.x + half, corner.y});
            const float cost = costWith(CoveredCost({corner.x, corner.y, size.x, size.y}, obstacles_) +
                                        CoveredCost(tailsWay, obstacles_));
            if (cost >= best) return;
            best = cost;
            area_ = {corner.x, corner.y, size.x, size.y};
            place_ = {corner + Vector2{size.x / 2, 0} - foot, isBelow};
        };
        if (shift_) consider(habit.shift, habit.isBelowSpeaker, kHabit);
        for (float y = 0; y <= reach; y += step)
            for (float x = 0; x <= reach; x += step)
                for (const float side : {x, -x}) {
                    consider({side, y}, false, 0);
                    consider({side, -speakerHeight - size.y - y}, true, 0);
                }
        isSettled_ = shift_ && place_ == habit;
    }

    // It grows by the way to the speaker, but not into a spear.
    void PointTail(float x, float way, bool isOnTop) const {
        RectTransform& rect = tail->Transform().MakeRect();
        const float length = std::min(longestTail, 1 + way / rect.Size().y);
        const Vector2 edge{0.5f, isOnTop ? 1.0f : 0.0f};
        const float side = isOnTop ? -1.0f : 1.0f;
        rect.SetAnchors(edge, edge);
        rect.SetAnchoredPosition({tailRest_.x + x, tailRest_.y * side});
        tail->Transform().SetLocalScale({1, side * length, 1});
    }

    Vector2 rest_, tailRest_;
    Ref<Label> label_;
    std::string measuredText_;
    Vector2 measured_;
    std::vector<Obstacle> obstacles_;
    // Of the last look, which is settled when it found the plate in its place.
    std::array<Vector2, 4> seenFrame_;
    std::vector<Obstacle> seenObstacles_;
    bool isSettled_ = false;
    Place place_;
    Rect area_;
    std::optional<Vector2> shift_;
    bool wasBelowSpeaker_ = false;
};

}  // namespace

REGISTER_TYPE(BubbleDodger)
    .Field("tail", &BubbleDodger::tail)
    .Field("gap", &BubbleDodger::gap)
    .Field("barHeight", &BubbleDodger::barHeight)
    .Field("chestSize", &BubbleDodger::chestSize)
    .Field("chestArrow", &BubbleDodger::chestArrow)
    .Field("signArrow", &BubbleDodger::signArrow)
    .Field("tailInset", &BubbleDodger::tailInset)
    .Field("longestTail", &BubbleDodger::longestTail)
    .Field("speakerHeight", &BubbleDodger::speakerHeight)
    .Field("reach", &BubbleDodger::reach)
    .Field("step", &BubbleDodger::step)
    .Field("topBars", &BubbleDodger::topBars)
    .Field("shopCounter", &BubbleDodger::shopCounter)
    .Field("storageBox", &BubbleDodger::storageBox)
    .Field("skillColumn", &BubbleDodger::skillColumn)
    .Field("speed", &BubbleDodger::speed);

}  // namespace game
