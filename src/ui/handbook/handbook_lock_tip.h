#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/scene/component.h"

namespace game {

class CanvasGridUnit;
class EnemyDataSO;
class HandbookSheet;
class ObstacleDataSO;

// The handbook's one bubble, which says that the entry under the pointer is locked. It stays within its
// parent, and is inactive while it isn't shown.
class HandbookLockTip : public Component {
public:
    Ref<HandbookSheet> sheet;
    // From the point that it stands at to its pivot.
    Vector2 lockTipOffset;

    // At a point of the world. Without a message it only says "locked".
    void ShowLockTip(Vector3 point, const std::string& message = "");
    // It follows the unit from now on.
    void ShowItemLockTip(CanvasGridUnit& item);
    // Two of these tell how far the discovery has come.
    void ShowEnemyLockTip(const RectTransform& entry, const EnemyDataSO& enemy);
    void ShowEnemyTagLockTip(const RectTransform& entry);
    void ShowObstacleLockTip(const RectTransform& entry, const ObstacleDataSO& obstacle);
    void CloseLockTip();

private:
    void PrepareLockTip(const std::string& message);
    void StopFollowingLockTipItem();
    void UpdateItemLockTipPosition();
    void PositionLockTipAtEntry(const RectTransform& entry, float verticalEntryOffsetRatio) const;
    void PositionMobileItemLockTip() const;
    // The tip of the bubble's tail, in its own units.
    Vector2 GetMobileLockTipPointer() const;
    void MoveWithin(Vector2 step, const Rect& room) const;
    RectTransform& Page() const { return Transform().Parent()->MakeRect(); }

    Ref<CanvasGridUnit> lockTipItem_;
    Subscription following_;
};

}  // namespace game
