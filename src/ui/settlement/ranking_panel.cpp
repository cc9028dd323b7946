/*
 * Opens and closes the window that ranks damage while the run is paused. ShowRanking takes the
 * place of the open window, pauses time, locks gameplay input, starts the opening tween and lets
 * FillRows write the rows; HideAll undoes this. What place_.Leave() returns tells whether there is
 * still something to give back, so time, events and sound are released once per opening. The
 * tweens and the delayed rows share the panel as their target, so one KillTweens stops them
 * together, and they use unscaled time because the game's own is paused.
 */
#include "ui/settlement/ranking_panel.h"

#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/process_hooks.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/toggle.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/level_manager.h"
#include "run/loop/time_manager.h"
#include "ui/front_end/stat_number_formatter.h"
#include "ui/hud/item_status_bar_damage_display_settings.h"
#include "ui/settlement/damage_source.h"
#include "ui/widgets/motion/closing_window.h"

namespace game {

Event<bool> RankingPanel::OnGamePaused, RankingPanel::OnRankingStateChanged;

REGISTER_TYPE(RankContent)
    .Field("rankIcon", &RankContent::rankIcon)
    .Field("weaponIcon", &RankContent::weaponIcon)
    .Field("damageText", &RankContent::damageText)
    .Field("killCountText", &RankContent::killCountText);
REGISTER_TYPE(RankingPanel)
    .Field("rankContents", &RankingPanel::rankContents)
    .Field("bgRect", &RankingPanel::bgRect)
    .Field("contentRect", &RankingPanel::contentRect)
    .Field("ContentCanvasGroup", &RankingPanel::ContentCanvasGroup)
    .Field("BgCanvasGroup", &RankingPanel::BgCanvasGroup)
    .Field("playerIcon", &RankingPanel::playerIcon)
    .Field("showDelay", &RankingPanel::showDelay)
    .Field("animationDuration", &RankingPanel::animationDuration)
    .Field("openEase", &RankingPanel::openEase)
    .Field("closeEase", &RankingPanel::closeEase)
    .Field("RoundDamageToggle", &RankingPanel::RoundDamageToggle)
    .Field("TotalDamageToggle", &RankingPanel::TotalDamageToggle)
    .Field("CloseButton", &RankingPanel::CloseButton)
    .Field("NoInformationText", &RankingPanel::NoInformationText);

namespace {

using Settings = ItemStatusBarDamageDisplaySettings;

constexpr const char* kMuffledMix = "snapshot:/UI_Open_Filter";

// The events are static and keep their subscribers beyond the life of a panel, so the reset stage
// empties them.
REGISTER_HOOK(ProcessStage::Reset, "RankingPanel", [] {
    RankingPanel::OnGamePaused.Clear();
    RankingPanel::OnRankingStateChanged.Clear();
});

Audio::AudioManager& Sounds() {
    return Audio::AudioManager::Instance();
}

}  // namespace

// The labels are written before the icon is tested, so a row without an icon still shows its
// numbers.
void RankContent::SetData(const Ref<Sprite>& sprite, std::int64_t damage, std::int32_t killCount) {
    if (damageText) damageText->SetText(UIStatNumberFormatter::FormatValue(damage));
    if (killCountText) killCountText->SetText(UIStatNumberFormatter::FormatValue(killCount));
    if (!weaponIcon) return;
    weaponIcon->SetSprite(sprite);
    weaponIcon->SetKeepsAspect(true);
    weaponIcon->SetEnabled(static_cast<bool>(sprite));
}

void RankContent::Show() {
    Object().SetActive(true);
}

void RankContent::Hide() {
    Object().SetActive(false);
}

// Must be read before the first opening shrinks the content, because the opening tween takes this
// scale as its goal.
void RankingPanel::OnCreate() {
    contentOriginalScale_ = contentRect->Transform().LocalScale();
}

void RankingPanel::OnEnable() {
    // One listener serves both switches, with the setter passed as a plain function. The
    // subscriptions go into the bag that OnDisable empties, so enabling the panel again does not
    // double them.
    const auto onSwitch = [this](const Ref<Toggle>& toggle, void (*store)(bool)) {
        if (!toggle) return;
        subscriptions_ += toggle->valueChanged.listeners.Subscribe([store](bool isOn) {
            Sounds().PlayCheckBoxSFX(isOn);
            store(isOn);
        });
    };
    onSwitch(TotalDamageToggle, Settings::SetShowTotalDamage);
    onSwitch(RoundDamageToggle, Settings::SetShowRoundDamage);
    if (CloseButton) subscriptions_ += CloseButton->clicked.listeners.Subscribe(this, &RankingPanel::HideAll);
}

void RankingPanel::OnStart() {
    // With a notice, the listeners from OnEnable would play the click sound and store the value
    // that was just read.
    if (TotalDamageToggle) TotalDamageToggle->SetOnWithoutNotice(Settings::ShowTotalDamage());
    if (RoundDamageToggle) RoundDamageToggle->SetOnWithoutNotice(Settings::ShowRoundDamage());
}

// The lock is held in this panel's name, so it is given up whether or not the window is open.
// Leave then tells if the mix was still running; a panel that was closed before does not stop it
// again.
void RankingPanel::OnDestroy() {
    GameplayInputGate::UnlockAll(this);
    // The mix outlives the scene.
    if (place_.Leave()) Sounds().StopSnapshot(kMuffledMix, true);
}

void RankingPanel::SetUsable(bool isUsable) {
    if (ContentCanvasGroup) ContentCanvasGroup->SetInteractable(isUsable);
    if (BgCanvasGroup) BgCanvasGroup->SetInteractable(isUsable);
}

void RankingPanel::HideRows() {
    for (const auto& row : rankContents) row->Hide();
}

std::int32_t RankingPanel::ShowRanking(bool immediate) {
    // When the place is refused, nothing is paused, locked or refilled, and the caller gets the
    // count of the last fill.
    if (!place_.Enter()) return shownCount_;
    if (auto* time = TimeManager::TryGetExisting()) time->PauseGame();
    GameplayInputGate::LockAll(this);

    // A closing tween may still be running, and its completion would switch off the window and the
    // rows that are shown now.
    KillTweens(*this);
    bgRect->SetActive(true);
    contentRect->SetActive(true);
    closing_window::TakeClicks(*bgRect, *contentRect);
    contentRect->Transform().SetLocalScale({});
    // The canvas groups become interactable only when the tween completes, so the switches do not
    // react while the window is still growing.
    ScaleTo(contentRect->Transform(), contentOriginalScale_, animationDuration)
        .SetEase(openEase)
        .SetUnscaled()
        .SetTarget(*this)
        .OnComplete([this] { SetUsable(true); });
    FillRows(immediate);

    // Raised after the rows are filled, so a listener that asks GetShownCount already gets the new
    // number.
    OnGamePaused.Raise(true);
    OnRankingStateChanged.Raise(true);
    Sounds().StartSnapshot(kMuffledMix, 1);
    Sounds().PlayOneShotSFX(AudioKey::_SFX_Interact_BaseInfo_Rank_Open);
    return shownCount_;
}

// Missing statistics are logged and then treated as empty ones: the window still opens, with the
// no-information text and a count of 0.
void RankingPanel::FillRows(bool immediate) {
    auto* statistics = World().FindFirst<TowerStats>(true);
    if (!statistics) GameLog::LogError("未找到TowerStats实例，无法统计塔伤害。");
    const auto stats = statistics ? statistics->GetAllTowerStat() : OrderedMap<std::string, TowerStat>();
    // The level gets the whole statistics, not just the places that fit the window.
    if (auto* level = LevelManager::TryGetExisting()) level->AlltowerStats() = stats;
    // The number of rows limits the ranking, which keeps the row index in the loop below within
    // rankContents.
    const DamageRanking ranking = RankByDamage(stats, rankContents.size());
    if (NoInformationText) NoInformationText->SetActive(ranking.empty());

    HideRows();
    shownCount_ = 0;
    for (const auto& [id, stat] : ranking) {
        DamageSource source = DamageSource::Resolve(id);
        // An unknown source is only logged. It keeps its place in the ranking, with its numbers
        // and no icon.
        if (source.kind == DamageSource::Kind::Unknown)
            GameLog::LogFormat("未找到对应的塔 - TowerID: {0} 造成总伤害: {1} 杀敌数：{2}", id, stat.Damage,
                               stat.KillCount);
        source.ApplySkin(playerIcon);
        if (!source.picture) GameLog::LogWarning("排行榜条目缺少图标，已隐藏图标继续显示数据。ID: " + id);

        const Ref<RankContent> row = rankContents[static_cast<std::size_t>(shownCount_)];
        row->SetData(source.picture, stat.Damage, stat.KillCount);
        // The count is still the index of this row here: the first one waits 0 seconds, and with a
        // showDelay of 1 the third waits 2.
        if (immediate)
            row->Show();
        else
            DelayedCall(static_cast<double>(showDelay) * shownCount_, [row] { row->Show(); })
                .SetUnscaled()
                .SetTarget(*this);
        // The count goes up inside this call. The log therefore ranks from 1 and the next entry
        // gets the next row; without this line each entry would be written into the first row.
        GameLog::LogFormat("排名：{0} TowerID: {1} 造成总伤害: {2} 杀敌数：{3}", ++shownCount_, id,
                           stat.Damage, stat.KillCount);
    }
}

// Can also run when the window is not open: it then releases the lock and shrinks the content, but
// leaves time, events and sound alone.
void RankingPanel::HideAll() {
    const bool wasOpen = place_.Leave();
    if (auto* time = TimeManager::TryGetExisting(); time && wasOpen) time->ResumeGame();
    GameplayInputGate::UnlockAll(this);

    // Also drops the rows whose delay has not run out, which would otherwise appear in a closing
    // window.
    KillTweens(*this);
    SetUsable(false);
    closing_window::LetClicksThrough(*bgRect, *contentRect);
    // Rows and backgrounds are switched off only at the end, so the window shrinks with its
    // content still in it.
    ScaleTo(contentRect->Transform(), 0, animationDuration)
        .SetEase(closeEase)
        .SetUnscaled()
        .SetTarget(*this)
        .OnComplete([this] {
            if (NoInformationText) NoInformationText->SetActive(false);
            contentRect->SetActive(false);
            bgRect->SetActive(false);
            HideRows();
        });
    // Set at once and not on completion, so GetShownCount is already 0 when the events below are
    // raised.
    shownCount_ = 0;
    if (!wasOpen) return;
    OnGamePaused.Raise(false);
    OnRankingStateChanged.Raise(false);
    Sounds().StopSnapshot(kMuffledMix, true);
    Sounds().PlayOneShotSFX(AudioKey::_SFX_Interact_BaseInfo_Rank_Close);
}

}  // namespace game
