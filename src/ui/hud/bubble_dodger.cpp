#include "catalog/black_board/game_black_board.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/rect_transform.h"
#include "field/entities/tower_base.h"

namespace game {
namespace {

// Sits on the plate of a speech bubble, and keeps it off the dragon and his bar: the player must see when he
// is hurt. Beside him the plate slides outwards over its tail; above or below him it moves past his edge. It
// also stays on the screen, below a speaker who stands at the upper edge.
class BubbleDodger : public Component {
public:
    // After the layout has followed the text.
    static constexpr int kOrder = 100;

    Ref<SceneObject> tail;
    // All in tiles. The bar lies on the dragon's upper edge.
    float gap = 0.08f, barHeight = 0.2f;
    // The tail stays this far from the plate's round corners.
    float tailInset = 0.36f;
    // From the plate's lower edge above a speaker to its upper edge below her.
    float speakerHeight = 1.5f;
    // The bars at the top, as a share of the screen's height.
    float topBars = 0.1f;
    // The column of skills at the left, as a share of its width.
    float skillColumn = 0.06f;
    float speed = 14;

    void OnCreate() override {
        rest_ = Transform().MakeRect().AnchoredPosition();
        if (tail) tailRest_ = tail->Transform().MakeRect().AnchoredPosition();
    }
    void OnEnable() override { shift_.reset(); }
    void OnLateUpdate() override {
        RectTransform& plate = Transform().MakeRect();
        const Vector2 scale = Transform().WorldScale().XY();
        // The parent hops with each letter, and the one above it doesn't.
        const Vector2 foot = Transform().Parent()->Parent()->Position().XY() + rest_;
        const Place place = ChoosePlace(foot, plate.Size() * scale);
        // Sideways it keeps up with the text, which widens it letter by letter.
        const float y =
            shift_ ? Lerp(shift_->y, place.shift.y, speed * Clock().UnscaledDelta()) : place.shift.y;
        shift_ = {place.shift.x, y};
        plate.SetAnchoredPosition(rest_ + *shift_);
        if (!tail) return;
        const float reach = std::max(0.0f, plate.Size().x / 2 - tailInset / scale.x);
        PointTail(Clamp(-shift_->x / scale.x, -reach, reach), place.isBelowSpeaker);
    }

private:
    struct Place {
        Vector2 shift;
        bool isBelowSpeaker = false;
    };

    std::optional<Rect> DragonArea() const {
        const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
        const auto* base = board ? board->GetGameData<SceneObject>(EGameData::BasementTower_GO) : nullptr;
        const TowerBase* dragon = base && base->IsActive() ? base->TryGet<TowerBase>() : nullptr;
        if (!dragon || !dragon->sr) return std::nullopt;
        const Bounds body = dragon->sr->Bounds();
        return Rect::FromMinMax(body.Min().XY() - Vector2{gap, gap},
                                body.Max().XY() + Vector2{gap, gap + barHeight});
    }

    // `foot` is the middle of the lower edge at rest.
    Place ChoosePlace(Vector2 foot, Vector2 size) const {
        const Rect atRest{foot.x - size.x / 2, foot.y, size.x, size.y};
        Place place = AvoidDragon(foot, atRest);
        const Camera* camera = World().Module<Cameras>().Main();
        if (!camera) return place;
        const Rect screen = camera->WorldRect();
        if (atRest.YMax() + place.shift.y > screen.YMax() - topBars * screen.height)
            place = {{place.shift.x, foot.y - speakerHeight - atRest.YMax()}, true};
        const float left = screen.x + skillColumn * screen.width - atRest.x,
                    right = screen.XMax() - gap - atRest.XMax();
        if (left <= right) place.shift.x = Clamp(place.shift.x, left, right);
        return place;
    }

    Place AvoidDragon(Vector2 foot, const Rect& atRest) const {
        const std::optional<Rect> dragon = DragonArea();
        if (!dragon || !atRest.Overlaps(*dragon)) return {};
        if (foot.x + tailInset <= dragon->x) return {{dragon->x - atRest.XMax(), 0}};
        if (foot.x - tailInset >= dragon->XMax()) return {{dragon->XMax() - atRest.x, 0}};
        if (foot.y >= dragon->Center().y) return {{0, dragon->YMax() - foot.y}};
        return {{0, std::min(foot.y - speakerHeight, dragon->y) - atRest.YMax()}, true};
    }

    void PointTail(float x, bool isOnTop) const {
        RectTransform& rect = tail->Transform().MakeRect();
        const Vector2 edge{0.5f, isOnTop ? 1.0f : 0.0f};
        const float side = isOnTop ? -1.0f : 1.0f;
        rect.SetAnchors(edge, edge);
        rect.SetAnchoredPosition({tailRest_.x + x, tailRest_.y * side});
        tail->Transform().SetLocalScale({1, side, 1});
    }

    Vector2 rest_, tailRest_;
    std::optional<Vector2> shift_;
};

}  // namespace

REGISTER_TYPE(BubbleDodger)
    .Field("tail", &BubbleDodger::tail)
    .Field("gap", &BubbleDodger::gap)
    .Field("barHeight", &BubbleDodger::barHeight)
    .Field("tailInset", &BubbleDodger::tailInset)
    .Field("speakerHeight", &BubbleDodger::speakerHeight)
    .Field("topBars", &BubbleDodger::topBars)
    .Field("skillColumn", &BubbleDodger::skillColumn)
    .Field("speed", &BubbleDodger::speed);

}  // namespace game
