#include "ui/handbook/handbook_lock_tip.h"

#include "catalog/records/enemy_data.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvases.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/text/label.h"
#include "meta/enemy_handbook_progress.h"
#include "ui/handbook/canvas_grid_unit.h"
#include "ui/handbook/handbook_sheet.h"
#include "ui/handbook/handbook_texts.h"
#include "ui/tooltips/tooltip_displayer.h"
#include "ui/widgets/lists/scrolling.h"

namespace game {

using Tip = HandbookLockTip;
using Discoveries = EnemyHandbookProgress;

REGISTER_TYPE(HandbookLockTip).Field("sheet", &Tip::sheet).Field("lockTipOffset", &Tip::lockTipOffset);

namespace {

std::string WithProgress(std::string_view key, std::int32_t count, std::int32_t required) {
    const std::string progress = HandbookTexts::Word(key, {std::to_string(count), std::to_string(required)});
    return HandbookTexts::Word("LockTip_Title") +
           (HandbookTexts::UsesChineseEnemyLabels() ? "（" + progress + "）" : " (" + progress + ")");
}

}  // namespace

void Tip::PrepareLockTip(const std::string& message) {
    StopFollowingLockTipItem();
    // It must never take the hover from the entry under it.
    TooltipDisplayer::ConfigurePassivePanel(Object());
    Object().TryGetBelow<Label>(true)->SetText(message.empty() ? HandbookTexts::Word("LockTip_Title")
                                                               : message);
    Object().SetActive(true);
    Layouts::RebuildNow(Object());
}

void Tip::CloseLockTip() {
    StopFollowingLockTipItem();
    Object().SetActive(false);
}

void Tip::StopFollowingLockTipItem() {
    following_ = {};
    lockTipItem_ = nullptr;
}

// A bubble that is larger than its room stands in the middle of it.
void Tip::MoveWithin(Vector2 step, const Rect& room) const {
    const Rect own = BoundsIn(Page(), Transform().MakeRect());
    const Vector2 play = (room.Size() - own.Size()) / 2, wanted = own.Center() + step - room.Center();
    const auto within = [](float value, float limit) { return limit < 0 ? 0 : Clamp(value, -limit, limit); };
    const Vector2 shift =
        room.Center() + Vector2{within(wanted.x, play.x), within(wanted.y, play.y)} - own.Center();
    Transform().SetLocalPosition(Transform().LocalPosition() + Vector3{shift.x, shift.y});
}

void Tip::ShowLockTip(Vector3 point, const std::string& message) {
    PrepareLockTip(message);
    MoveWithin((Page().Owner().PointToLocal(point) - Transform().LocalPosition()).XY() + lockTipOffset,
               Page().LocalRect());
}

// ---- at an item

void Tip::ShowItemLockTip(CanvasGridUnit& item) {
    PrepareLockTip("");
    lockTipItem_ = item;
    following_ = World().Module<Canvases>().preDraw.Subscribe([this] { UpdateItemLockTipPosition(); });
    UpdateItemLockTipPosition();
}

void Tip::UpdateItemLockTipPosition() {
    if (!Object().IsActive() || !lockTipItem_ || !lockTipItem_->Object().IsActive()) return CloseLockTip();
    if (sheet->useMobileCompactLayout) return PositionMobileItemLockTip();
    Vector2 place = BoundsIn(Page(), lockTipItem_->Transform().MakeRect()).Center() + lockTipOffset;
    if (lockTipItem_->ShapeCells().size() == 1) place.x -= sheet->GridSize().x;
    MoveWithin(place - Transform().LocalPosition().XY(), Page().LocalRect());
}

void Tip::PositionMobileItemLockTip() const {
    const engine::Transform& page = Page().Owner();
    const std::optional<Vector3> corner = lockTipItem_->TryGetTopRightShapeCorner();
    const Vector2 anchor = corner ? page.PointToLocal(*corner).XY()
                                  : BoundsIn(Page(), lockTipItem_->Transform().MakeRect()).Max();
    const Vector2 tail = GetMobileLockTipPointer();
    MoveWithin(anchor - page.PointToLocal(Transform().PointToWorld({tail.x, tail.y})).XY(),
               BoundsIn(Page(), sheet->gridScrollRect->ViewRect()));
}

Vector2 Tip::GetMobileLockTipPointer() const {
    const Rect own = Transform().MakeRect().LocalRect();
    const Image* bubble = TryGet<Image>();
    if (!bubble || !bubble->ShownSprite() || bubble->Kind() != ImageKind::Sliced)
        return {own.Center().x, own.y};
    // In the middle of the left border, which shrinks with a narrow bubble.
    const Vector4 border = bubble->ShownSprite()->Border();
    const float perUnit = std::max(0.001f, bubble->PixelsPerUnitMultiplier()),
                both = (border.x + border.z) / perUnit;
    return {own.x + (own.width < both ? own.width / both : 1) * border.x / 2 / perUnit, own.y};
}

// ---- at a discovery

void Tip::PositionLockTipAtEntry(const RectTransform& entry, float verticalEntryOffsetRatio) const {
    const Rect beside = BoundsIn(Page(), entry), own = BoundsIn(Page(), Transform().MakeRect());
    MoveWithin({beside.Center().x - own.x,
                beside.Center().y + beside.height * verticalEntryOffsetRatio - own.Center().y},
               Page().LocalRect());
}

void Tip::ShowEnemyLockTip(const RectTransform& entry, const EnemyDataSO& enemy) {
    PrepareLockTip(WithProgress("EnemyUnlockProgress", Discoveries::GetKillCount(&enemy),
                                Discoveries::GetRequiredKillCount(&enemy)));
    PositionLockTipAtEntry(entry, enemy.IsBoss ? 1 / 3.0f : 0.5f);
}

void Tip::ShowEnemyTagLockTip(const RectTransform& entry) {
    PrepareLockTip("");
    PositionLockTipAtEntry(entry, 0.5f);
}

void Tip::ShowObstacleLockTip(const RectTransform& entry, const ObstacleDataSO& obstacle) {
    PrepareLockTip(WithProgress("ObstacleUnlockProgress", Discoveries::GetObstacleDestroyCount(&obstacle),
                                Discoveries::GetRequiredObstacleDestroyCount(&obstacle)));
    PositionLockTipAtEntry(entry, entry.Size().y > 0 ? sheet->GridSize().y / entry.Size().y : 0);
}

}  // namespace game
