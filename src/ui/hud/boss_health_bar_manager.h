#pragma once

#include "core/scene/singleton.h"
#include "engine/base/color.h"
#include "engine/base/ordered_map.h"
#include "engine/scene/routine.h"

namespace engine {
class FeedbackPlayer;
class Image;
class ProgressBar;
class Sprite;
}  // namespace engine

namespace game {

class AnimatedGridLayoutGroup;
class EnemyBase;

// One hero's portrait and health.
class BossHealthBarView : public Component {
public:
    struct BossAvatarEntry {
        std::string bossId;
        Ref<Sprite> avatar;
    };

    Ref<Image> bossAvatarImage;
    std::vector<BossAvatarEntry> bossAvatars;
    // Without its player an animation is complete at once.
    Ref<FeedbackPlayer> onDropDown, onAdding, onRemoving;
    Event<> OnDropDownComplete, OnAddingComplete, OnRemovingComplete;

    void SetBoss(EnemyBase* enemy);
    void ClearBoss();
    bool IsRemoving() const { return isRemoving_; }
    void PlayAddingAnimation();
    void PlayRemovingAnimation();
    void PlayDropDownAnimation();

    void OnUpdate() override;

private:
    void ShowHealth(bool atOnce);
    void Play(FeedbackPlayer* player, void (BossHealthBarView::*completed)());
    void CompleteAdding();
    void CompleteRemoving() { OnRemovingComplete.Raise(); }
    void CompleteDropDown() { OnDropDownComplete.Raise(); }

    Ref<EnemyBase> enemy_;
    SubscriptionBag subscriptions_;
    std::int64_t shownHealth_ = 0;
    bool isRemoving_ = false;
};

// Gives each hero on the field a bar. A new bar waits while another is being removed, so that the stack never
// moves under a bar that is leaving.
class BossHealthBarManager : public Singleton<BossHealthBarManager> {
public:
    Ref<AnimatedGridLayoutGroup> layoutGroup;
    // One bar is large; several are smaller and stand in two columns. Difficulties that bring more heroes
    // need three, or the bars would hide the dragon.
    Vector2 singleBarSize{696, 112}, sharedBarSize{480, 80}, crowdedBarSize{316, 52};

    static bool CanDisplayBoss(const EnemyBase* enemy);
    bool IsBossBarExist() const { return !bars_.empty(); }
    void AddBossHealthBar(EnemyBase* enemy);
    void RemoveBossHealthBar(EnemyBase* enemy);

    void OnStart() override;

private:
    void HandleEnemySpawned(EnemyBase* enemy) { AddBossHealthBar(enemy); }
    void CreateBossHealthBar(EnemyBase* enemy);
    Routine AnimateInNextFrame(Ref<EnemyBase> enemy, Ref<BossHealthBarView> bar);
    void HandleBossHealthBarRemoval(const Ref<EnemyBase>& enemy);
    bool IsRemovalPlaying() const;
    void FitGridTo(std::size_t barCount) const;

    OrderedMap<Ref<EnemyBase>, Ref<BossHealthBarView>> bars_;
    std::vector<Ref<EnemyBase>> pendingAdds_;
};

// Gives all pictures and texts below it one colour.
class BossHealthBarColorGroup : public Component {
public:
    bool executeOnAwake = false;
    Color color;

    void Execute();
    void OnCreate() override;
};

}  // namespace game
