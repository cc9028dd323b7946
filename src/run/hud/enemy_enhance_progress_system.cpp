/*
 * Shows the coming rounds as a row of flags, with an icon by rank and a mark where a round brings
 * a trait. The row is built in full at the start of a run or when progress is restored; after that
 * MoveToNextWave slides the container, and RecyclePassedFlag moves the passed flag to the back.
 * progressFlags_ is kept in the order of display, with a hidden spare at its end. The flags get
 * their icons from the row and share its single tooltip, so a flag has to check that the tooltip
 * is its own before hiding it.
 */
#include "run/hud/enemy_enhance_progress_system.h"

#include "catalog/records/enemy_tag.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/pointer/pointer_event.h"
#include "presentation/audio/audio_manager.h"
#include "run/hud/enemy_enhance_manager.h"
#include "run/hud/enemy_enhance_progress_tooltip.h"
#include "run/loop/level_manager.h"
#include "run/waves/endless_level_manager.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(EnemyEnhanceProgressFlagData)
    .Field("rank", &EnemyEnhanceProgressFlagData::rank)
    .Field("normalIcon", &EnemyEnhanceProgressFlagData::normalIcon)
    .Field("highlightIcon", &EnemyEnhanceProgressFlagData::highlightIcon);
REGISTER_TYPE(EnemyEnhanceProgressFlag)
    .Field("flagBody", &EnemyEnhanceProgressFlag::flagBody)
    .Field("enhanceMark", &EnemyEnhanceProgressFlag::enhanceMark);
REGISTER_TYPE(EnemyEnhanceProgressSystem)
    .Field("progressFlagContainer", &EnemyEnhanceProgressSystem::progressFlagContainer)
    .Field("startPosition", &EnemyEnhanceProgressSystem::startPosition)
    .Field("endPosition", &EnemyEnhanceProgressSystem::endPosition)
    .Field("moveDuration", &EnemyEnhanceProgressSystem::moveDuration)
    .Field("moveEase", &EnemyEnhanceProgressSystem::moveEase);

namespace {

EnemyEnhanceProgressTooltip* FindTooltip() {
    const auto* row = EnemyEnhanceProgressSystem::TryGetExisting();
    return row ? row->Tooltip() : nullptr;
}

}  // namespace

// ---- one flag

void EnemyEnhanceProgressFlag::SetData(std::string_view tagId, std::int32_t rank, std::int32_t round) {
    const auto* traits = EnemyEnhanceManager::TryGetExisting();
    const auto* row = EnemyEnhanceProgressSystem::TryGetExisting();
    enemyTag_ = traits && !tagId.empty() ? traits->GetEnemyTagByID(tagId) : nullptr;
    displayData_ = row ? row->GetProgressFlagDataByRank(rank) : nullptr;
    round_ = round;
    SetBodySpriteToNormal();
    // No mark for a round without a trait, nor for an ID that names no known tag.
    SetEnhanceMarkVisible(enemyTag_ != nullptr);
}

void EnemyEnhanceProgressFlag::ClearData() {
    SetData({}, 0, -1);
}

// Made transparent rather than inactive, so a hidden flag keeps its place in the row.
void EnemyEnhanceProgressFlag::SetVisible(bool isVisible) {
    CanvasGroup& group = Object().GetOrAdd<CanvasGroup>();
    group.SetAlpha(isVisible ? 1.0f : 0.0f);
    group.SetInteractable(isVisible);
    group.SetBlocksPointer(isVisible);
}

bool EnemyEnhanceProgressFlag::IsVisible() const {
    const CanvasGroup* group = TryGet<CanvasGroup>();
    return !group || group->Alpha() > 0;
}

void EnemyEnhanceProgressFlag::SetEnhanceMarkVisible(bool isVisible) {
    if (enhanceMark) enhanceMark->SetActive(isVisible);
}

void EnemyEnhanceProgressFlag::SetBodySpriteToNormal() {
    if (flagBody) flagBody->SetSprite(displayData_ ? displayData_->normalIcon : nullptr);
}

void EnemyEnhanceProgressFlag::SetBodySpriteToHighlight() {
    if (flagBody && displayData_) flagBody->SetSprite(displayData_->highlightIcon);
}

bool EnemyEnhanceProgressFlag::IsTooltipOwnedBySelf() const {
    const EnemyEnhanceProgressTooltip* tooltip = FindTooltip();
    return tooltip && tooltip->CurrentFlag() == this;
}

void EnemyEnhanceProgressFlag::ShowTooltip() {
    SetBodySpriteToHighlight();
    if (auto* tooltip = FindTooltip()) tooltip->ShowTooltip(this);
}

void EnemyEnhanceProgressFlag::HideTooltip() {
    SetBodySpriteToNormal();
    // Another flag may have taken over the tooltip by now, and then it must stay up for that one.
    if (IsTooltipOwnedBySelf()) FindTooltip()->HideTooltip();
}

void EnemyEnhanceProgressFlag::DismissTooltip() {
    tooltipPinned_ = false;
    HideTooltip();
}

void EnemyEnhanceProgressFlag::OnPointerEnter(PointerEvent*) {
    if (MobileTooltipInteraction::Enabled()) return;
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_MouseHover);
    ShowTooltip();
}

void EnemyEnhanceProgressFlag::OnPointerExit(PointerEvent*) {
    if (!tooltipPinned_) HideTooltip();
}

void EnemyEnhanceProgressFlag::OnPointerClick(PointerEvent* event) {
    if (!MobileTooltipInteraction::Enabled()) return;
    if (event && (event->button != PointerButton::Left || event->isDragging)) return;
    // The flag may be gone when the callback runs, hence the Ref and the check. The answer tells
    // whether the tooltip is now pinned.
    tooltipPinned_ = MobileTooltipInteraction::Toggle(this, [self = Ref(this)] {
        if (self) self->DismissTooltip();
    });
    if (tooltipPinned_) ShowTooltip();
}

void EnemyEnhanceProgressFlag::OnDisable() {
    // The pin has to be given up there as well, or it would outlast the flag's time on screen.
    if (tooltipPinned_) MobileTooltipInteraction::Dismiss();
    DismissTooltip();
}

// ---- the row

void EnemyEnhanceProgressSystem::OnCreate() {
    Singleton::OnCreate();
    // Their order in the hierarchy becomes the order of the row: the current round first, the
    // spare last.
    for (auto* flag : progressFlagContainer->GetAllBelow<EnemyEnhanceProgressFlag>(true))
        progressFlags_.emplace_back(flag);
    progressTooltip_ = Object().TryGetBelow<EnemyEnhanceProgressTooltip>(true);
    progressDatas_ = LoadAll<EnemyEnhanceProgressFlagData>("SO/EnemyEnhance");
}

void EnemyEnhanceProgressSystem::OnEnable() {
    LevelManager::OnSwitchRound.Add(this, &EnemyEnhanceProgressSystem::OnSwitchRound);
}

void EnemyEnhanceProgressSystem::OnDisable() {
    LevelManager::OnSwitchRound.RemoveAll(this);
}

EnemyEnhanceProgressFlag* EnemyEnhanceProgressSystem::NextWaveFlag() const {
    return progressFlags_.empty() ? nullptr : progressFlags_.back().Get();
}

EnemyEnhanceProgressFlag* EnemyEnhanceProgressSystem::GetNextWaveFlag() const {
    EnemyEnhanceProgressFlag* lastActive = nullptr;
    for (const auto& flag : progressFlags_) {
        if (!flag) continue;
        if (flag->Round() == currentRound_ + DisplayedFlagsCount()) return flag.Get();
        if (flag->Object().IsActive()) lastActive = flag.Get();
    }
    return lastActive;
}

EnemyEnhanceProgressFlagData* EnemyEnhanceProgressSystem::GetProgressFlagDataByRank(std::int32_t rank) const {
    for (const auto& data : progressDatas_)
        if (data && data->rank == rank) return data.Get();
    return nullptr;
}

void EnemyEnhanceProgressSystem::OnSwitchRound(std::int32_t round, std::int32_t maxRound) {
    // Round 0 after a later one is a new run, whose flags are built anew. Otherwise a row marked
    // as built stays as it is until MoveToNextWave slides it.
    const bool beginsAnew = round == 0 && currentRound_ != 0;
    currentRound_ = round;
    maxRound_ = maxRound;
    if (!beginsAnew) return InitProgressFlags();
    isInit_ = false;
    RebuildFlagsForCurrentRound();
}

void EnemyEnhanceProgressSystem::InitProgressFlags() {
    if (!std::exchange(isInit_, true)) RebuildFlagsForCurrentRound();
}

void EnemyEnhanceProgressSystem::RestoreRoundProgress(std::int32_t curRound, std::int32_t maxRound) {
    currentRound_ = curRound;
    maxRound_ = maxRound;
    if (progressFlags_.empty())
        return GameLog::LogWarning("RestoreRoundProgress: _progressFlags 未初始化或为空。");
    // Marks the row as built, so the next step to a later round doesn't build it again.
    isInit_ = true;
    RebuildFlagsForCurrentRound();
}

void EnemyEnhanceProgressSystem::RefreshFlag(EnemyEnhanceProgressFlag& flag, std::int32_t round,
                                             bool isVisible) const {
    EndlessLevelManager* rounds = EndlessLevelManager::TryGetExisting();
    // With a finite end of 20 rounds, 19 is the last; 20 gives a cleared flag, hidden even if it
    // was asked to be visible.
    const bool exists = round >= 0 && rounds && (!rounds->HasFiniteEnd() || round < maxRound_);
    const RoundRuntimeDataPtr data = exists ? rounds->GetRoundData(round) : nullptr;
    if (data)
        flag.SetData(EnemyEnhanceManager::GetEnemyTagID(rounds->GetWaveTagData(round)),
                     GetRank(data->Night(), data->IsBossWave()), round);
    else
        flag.ClearData();
    flag.SetVisible(data && isVisible);
}

void EnemyEnhanceProgressSystem::RebuildFlagsForCurrentRound() {
    if (progressFlags_.empty()) return;
    // Killed and not completed, since completing it would recycle a flag of the row being rebuilt.
    moveTween_.Kill();
    progressFlagContainer->Transform().MakeRect().SetAnchoredPosition(startPosition);
    std::int32_t slot = 0;
    for (const auto& flag : progressFlags_) {
        // In round 3 with five visible flags, slots 0 to 4 take rounds 3 to 7, and slot 5 holds
        // round 8 out of sight.
        RefreshFlag(*flag, currentRound_ + slot, slot < DisplayedFlagsCount());
        ++slot;
    }
    Layouts::RebuildNow(*progressFlagContainer);
}

void EnemyEnhanceProgressSystem::MoveToNextWave() {
    // A slide still under way is finished first, so that its flag is recycled and the back of the
    // row is the spare again.
    if (moveTween_.IsActive()) moveTween_.Complete();
    // In round 0 no flag has been passed yet.
    if (currentRound_ < 1 || progressFlags_.empty()) return;
    // currentRound_ has already moved on: in round 4 with five visible flags the spare shows 4 + 5
    // - 1 = 8, the round after the visible 7.
    RefreshFlag(*NextWaveFlag(), currentRound_ + DisplayedFlagsCount() - 1, true);
    // The round is captured, as currentRound_ may change before the slide ends.
    moveTween_ = AnchoredMoveTo(progressFlagContainer->Transform(), endPosition, moveDuration)
                     .SetEase(moveEase)
                     .OnComplete([this, round = currentRound_] { RecyclePassedFlag(round); });
}

void EnemyEnhanceProgressSystem::RecyclePassedFlag(std::int32_t round) {
    // The passed flag goes to the back: rounds 3 4 5 6 7 8 become 4 5 6 7 8 3, and the last is
    // then given 4 + 5 = 9, hidden.
    std::rotate(progressFlags_.begin(), progressFlags_.begin() + 1, progressFlags_.end());
    // The children follow the order of the list, and the container goes back to its start in the
    // same step; one without the other would shift the visible flags.
    NextWaveFlag()->Object().MoveToEnd();
    progressFlagContainer->Transform().MakeRect().SetAnchoredPosition(startPosition);
    RefreshFlag(*NextWaveFlag(), round + DisplayedFlagsCount(), false);
    Layouts::RebuildNow(*progressFlagContainer);
}

}  // namespace game
