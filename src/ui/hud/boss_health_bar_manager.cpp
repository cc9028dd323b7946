/*
 * Keeps a stack of health bars in step with the bosses on the field. A spawned boss gets a bar in
 * the grid, or waits in pendingAdds_ while another bar is leaving. The view follows its enemy's
 * health by events and by a check in each update, and asks the manager for its removal once the
 * enemy can't be displayed. Removal has two steps: the view plays its animation, and its
 * completion lets the manager take the bar out of the grid and serve those waiting. Until that
 * second step the bar stays in bars_.
 */
#include "ui/hud/boss_health_bar_manager.h"

#include "engine/animation/feedback_player.h"
#include "engine/audio/sound_system.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/grid_layout.h"
#include "engine/ui/widgets/progress_bar.h"
#include "field/enemies/enemy_base.h"
#include "run/waves/spawn_manager.h"
#include "ui/widgets/motion/animated_grid_layout_group.h"

#include <algorithm>

namespace game {
namespace {

// Fades a group of interface elements in or out.
class GroupFade : public Feedback {
public:
    Ref<CanvasGroup> target;
    float alpha = 1;
    float duration = 0.3f;

    float Play(Component& /*player*/) override {
        // Without a target nothing fades, yet the same duration is reported.
        if (target) tween_ = FadeTo(*target, alpha, duration);
        return duration;
    }
    void Stop() override { tween_.Complete(); }

private:
    Tween tween_;
};

// Off from the bar's creation until its adding animation is complete, so that the follower doesn't
// work against the animation. Bars without a follower are left alone.
void SetFollowing(const BossHealthBarView& bar, bool follows) {
    if (auto* follower = bar.TryGet<AnimatedLayoutFollower>())
        follower->FollowPosition = follower->FollowRotation = follower->FollowSize = follows;
}

}  // namespace

REGISTER_TYPE(GroupFade)
    .Base<Feedback>()
    .Field("target", &GroupFade::target)
    .Field("alpha", &GroupFade::alpha)
    .Field("duration", &GroupFade::duration);
REGISTER_TYPE(BossHealthBarView::BossAvatarEntry)
    .Field("bossId", &BossHealthBarView::BossAvatarEntry::bossId)
    .Field("avatar", &BossHealthBarView::BossAvatarEntry::avatar);
REGISTER_TYPE(BossHealthBarView)
    .Field("bossAvatarImage", &BossHealthBarView::bossAvatarImage)
    .Field("bossAvatars", &BossHealthBarView::bossAvatars)
    .Field("onDropDown", &BossHealthBarView::onDropDown)
    .Field("onAdding", &BossHealthBarView::onAdding)
    .Field("onRemoving", &BossHealthBarView::onRemoving);
REGISTER_TYPE(BossHealthBarManager)
    .Field("layoutGroup", &BossHealthBarManager::layoutGroup)
    .Field("singleBarSize", &BossHealthBarManager::singleBarSize)
    .Field("sharedBarSize", &BossHealthBarManager::sharedBarSize)
    .Field("crowdedBarSize", &BossHealthBarManager::crowdedBarSize);
REGISTER_TYPE(BossHealthBarColorGroup)
    .Field("executeOnAwake", &BossHealthBarColorGroup::executeOnAwake)
    .Field("color", &BossHealthBarColorGroup::color)
    .Operation("Execute", &BossHealthBarColorGroup::Execute);

// ---- one bar

void BossHealthBarView::SetBoss(EnemyBase* enemy) {
    // The former enemy's subscriptions go first, or its events would still change this bar.
    ClearBoss();
    isRemoving_ = false;
    enemy_ = enemy;
    if (!enemy) return;
    if (bossAvatarImage) {
        // The first entry with the boss's id wins. Without a match, or with an entry that has no
        // picture, the image is switched off. Data() is used unchecked here, since CanDisplayBoss
        // has asked for it before the manager calls this.
        const auto entry = std::ranges::find(bossAvatars, enemy->Data()->ID, &BossAvatarEntry::bossId);
        bossAvatarImage->SetSprite(entry == bossAvatars.end() ? nullptr : entry->avatar);
        bossAvatarImage->SetEnabled(bossAvatarImage->Sprite() != nullptr);
    }
    Get<ProgressBar>().setsInitialFill = false;
    ShowHealth(true);
    subscriptions_ += enemy->OnHPChanged.Subscribe([this](DamageInfo&) { ShowHealth(false); });
    subscriptions_ += enemy->OnUnitDead.Subscribe([this] { ShowHealth(true); });
}

void BossHealthBarView::ClearBoss() {
    subscriptions_.Clear();
    enemy_ = nullptr;
}

// A hero that is recycled without a death tells nobody, and a trait changes its health without an event. What
// a priest heals is written only after it was told.
void BossHealthBarView::OnUpdate() {
    if (!enemy_) return;
    // textMultiplier doubles as the maximum last shown. If MaxHp goes from 100 to 150 the fill
    // jumps; if just the health goes from 100 to 80 it glides.
    if (!BossHealthBarManager::CanDisplayBoss(enemy_.Get()) ||
        Get<ProgressBar>().textMultiplier != static_cast<float>(enemy_->MaxHp()))
        ShowHealth(true);
    else if (enemy_->Health() != shownHealth_)
        ShowHealth(false);
}

// Needs enemy_ to be set, for its maximum is read even when it can't be displayed any more.
void BossHealthBarView::ShowHealth(bool atOnce) {
    const bool isAlive = BossHealthBarManager::CanDisplayBoss(enemy_.Get());
    const float share = isAlive ? enemy_->GetHpRatio() : 0;
    auto& bar = Get<ProgressBar>();
    bar.textMultiplier = static_cast<float>(enemy_->MaxHp());
    if (atOnce)
        bar.SetFill(share);
    else
        bar.AnimateFill(share);
    // Noted so that OnUpdate doesn't start the same animation again in the next frame.
    shownHealth_ = isAlive ? enemy_->Health() : 0;
    bar.SetValueText(ToText(shownHealth_));
    // Has to stay last: the removal calls ClearBoss on this view, after which enemy_ is null and
    // the subscriptions are gone.
    if (BossHealthBarManager* manager = BossHealthBarManager::TryGetExisting(); manager && !isAlive)
        manager->RemoveBossHealthBar(enemy_.Get());
}

void BossHealthBarView::Play(FeedbackPlayer* player, void (BossHealthBarView::*completed)()) {
    // Here completion comes before Play returns, so callers must attach their listeners first.
    if (!player) return (this->*completed)();
    player->Initialize();
    // Replaced rather than added, so that playing again doesn't report completion twice.
    player->completed.listeners.Replace(this, completed);
    player->Play();
}

void BossHealthBarView::PlayAddingAnimation() {
    if (!isRemoving_) Play(onAdding.Get(), &BossHealthBarView::CompleteAdding);
}

void BossHealthBarView::CompleteAdding() {
    if (!isRemoving_) OnAddingComplete.Raise();
}

void BossHealthBarView::PlayRemovingAnimation() {
    // The flag goes up before the players are stopped: should stopping report that adding is
    // complete, CompleteAdding stays silent. A second call ends here, so the removal is played
    // once.
    if (std::exchange(isRemoving_, true)) return;
    for (FeedbackPlayer* player : {onAdding.Get(), onDropDown.Get()})
        if (player) player->Stop();
    Play(onRemoving.Get(), &BossHealthBarView::CompleteRemoving);
}

void BossHealthBarView::PlayDropDownAnimation() {
    Play(onDropDown.Get(), &BossHealthBarView::CompleteDropDown);
}

// ---- the stack

void BossHealthBarManager::OnStart() {
    // Without a spawner, bars come just from direct calls to AddBossHealthBar.
    if (SpawnManager* spawner = SpawnManager::TryGetExisting())
        spawner->OnEnemySpawned.Replace(this, &BossHealthBarManager::HandleEnemySpawned);
}

bool BossHealthBarManager::CanDisplayBoss(const EnemyBase* enemy) {
    // Zero health is enough to refuse an enemy, even if IsDead doesn't say so yet.
    return enemy && enemy->Data() && enemy->Data()->IsBoss && enemy->IsActiveAndEnabled() &&
           !enemy->IsDead() && enemy->Health() > 0;
}

bool BossHealthBarManager::IsRemovalPlaying() const {
    return std::ranges::any_of(bars_,
                               [](const auto& entry) { return entry.second && entry.second->IsRemoving(); });
}

void BossHealthBarManager::AddBossHealthBar(EnemyBase* enemy) {
    if (!CanDisplayBoss(enemy)) return;
    if (!IsRemovalPlaying()) return CreateBossHealthBar(enemy);
    // A boss waits in the list once. Whether it already has a bar is asked later, in
    // CreateBossHealthBar.
    if (std::find(pendingAdds_.begin(), pendingAdds_.end(), enemy) == pendingAdds_.end())
        pendingAdds_.emplace_back(enemy);
}

void BossHealthBarManager::FitGridTo(std::size_t barCount) const {
    auto* grid = layoutGroup->placeholderContainer->TryGet<GridLayout>();
    if (!grid) return;
    constexpr std::size_t kMostInTwoColumns = 4;
    // One bar gets one column and the large size, two to four get two columns and the shared size,
    // and from five on there are three columns with the crowded size.
    const bool isCrowded = barCount > kMostInTwoColumns;
    grid->SetConstraintCount(isCrowded ? 3 : barCount > 1 ? 2 : 1);
    grid->SetCellSize(isCrowded ? crowdedBarSize : barCount > 1 ? sharedBarSize : singleBarSize);
}

void BossHealthBarManager::CreateBossHealthBar(EnemyBase* enemy) {
    // Asked again, because a boss that was waiting may have died meanwhile.
    if (!layoutGroup || !CanDisplayBoss(enemy) || bars_.Contains(Ref<EnemyBase>(enemy))) return;
    // Counts the coming bar already, so the fifth finds three columns when it is added.
    FitGridTo(bars_.size() + 1);
    auto& bar = layoutGroup->AddChildWithAnimation().Get<BossHealthBarView>();
    // Entered before SetBoss, whose first ShowHealth may ask for removal and needs to find the bar
    // here.
    bars_[enemy] = bar;
    bar.SetBoss(enemy);
    SetFollowing(bar, false);
    bar.OnAddingComplete.Add(&bar, [&bar] { SetFollowing(bar, true); });
    StartRoutine(AnimateInNextFrame(enemy, bar));
}

Routine BossHealthBarManager::AnimateInNextFrame(Ref<EnemyBase> enemy, Ref<BossHealthBarView> bar) {
    co_await NextFrame();
    // During the wait the bar may have been destroyed or begun to leave; the references show the
    // former, where a plain pointer couldn't.
    if (!bar || bar->IsRemoving()) co_return;
    // Heroes that came in the same frame have moved its place.
    if (auto* follower = bar->TryGet<AnimatedLayoutFollower>()) follower->SnapToTarget();
    // A boss that fell within that frame leaves without entrance or horn.
    if (!CanDisplayBoss(enemy.Get())) co_return RemoveBossHealthBar(enemy.Get());
    bar->PlayAddingAnimation();
    // He comes from afar, and nobody looks down here in a fight.
    static const SoundEventId horn = SoundEventId::OfPath("event:/Fight/HeroComes");
    SoundSystem::Shared().PlayOnce(horn);
}

void BossHealthBarManager::RemoveBossHealthBar(EnemyBase* enemy) {
    const Ref<EnemyBase> boss(enemy);
    const Ref<BossHealthBarView>* found = bars_.Find(boss);
    BossHealthBarView* bar = found ? found->Get() : nullptr;
    if (!bar || bar->IsRemoving()) return;
    // From here on the leaving bar no longer reacts to its enemy. The key for the later step is
    // therefore kept in the listener below.
    bar->ClearBoss();
    // Must be attached before the animation starts: without a player it completes inside the next
    // call, and the bar would stay in bars_.
    bar->OnRemovingComplete.Add(this, [this, boss] { HandleBossHealthBarRemoval(boss); });
    bar->PlayRemovingAnimation();
}

void BossHealthBarManager::HandleBossHealthBarRemoval(const Ref<EnemyBase>& enemy) {
    // A scene that is being unloaded completes the animation too.
    if (!IsActiveAndEnabled() || !layoutGroup || !bars_.Contains(enemy)) return;
    if (const Ref<BossHealthBarView> bar = bars_.At(enemy))
        layoutGroup->RemoveChildWithAnimation(bar->Object());
    bars_.Remove(enemy);
    FitGridTo(bars_.size());
    // If two bosses fall together, the first completion stops here because the other bar is still
    // leaving, and the second one serves those waiting.
    if (IsRemovalPlaying()) return;
    // The list is emptied before the loop, so it isn't changed while it is walked. Bosses that
    // can't be displayed any more are dropped by CreateBossHealthBar.
    for (const Ref<EnemyBase>& waiting : std::exchange(pendingAdds_, {})) CreateBossHealthBar(waiting.Get());
}

void BossHealthBarColorGroup::OnCreate() {
    if (executeOnAwake) Execute();
}

void BossHealthBarColorGroup::Execute() {
    // Colours what is there at this moment; graphics added later keep their own colour until this
    // runs again.
    for (Graphic* graphic : Object().GetAllBelow<Graphic>()) graphic->SetColor(color);
}

}  // namespace game
