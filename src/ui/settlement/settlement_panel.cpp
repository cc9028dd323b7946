/*
 * Shows the outcome of a run when the level reports a victory or a defeat: banner, time, crystals,
 * the podium of damage sources and the pages of the carried build. BeginDisplay lets each
 * settlement in once, told by level and version; ShowSettlement then fills the window, lets the
 * layout settle, notes where the buttons rest and starts the entrance. Both ways out first check
 * that the displayed settlement is still the current one, and two flags keep them from
 * overlapping. Gameplay input stays locked until one of them goes through or the panel is
 * destroyed.
 */
#include "ui/settlement/settlement_panel.h"

#include "catalog/black_board/game_black_board.h"
#include "core/events/events_manager.h"
#include "core/hooks/game_telemetry.h"
#include "core/language/localization_kit.h"
#include "economy/currency_manager.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/process_hooks.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/layout/line_layout.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/entities/tower_base.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "player/weapon_manager.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/game_time_tracker.h"
#include "run/loop/level_manager.h"
#include "run/loop/transition_manager.h"
#include "run/modes/survivor_weapon_slot.h"
#include "save/save_manager.h"
#include "skills/skill.h"
#include "skills/skill_data_manager.h"
#include "skills/skill_manager.h"
#include "ui/settlement/damage_source.h"
#include "ui/settlement/settlement_item_hint.h"
#include "ui/settlement/settlement_rank_display.h"

namespace game {

Event<> SettlementPanel::OnSettlementShown;

REGISTER_TYPE(SettlementPanel)
    .Field("config", &SettlementPanel::config)
    .Field("contentRect", &SettlementPanel::contentRect)
    .Field("bgRect", &SettlementPanel::bgRect)
    .Field("bgCanvasGroup", &SettlementPanel::bgCanvasGroup)
    .Field("titleBanner", &SettlementPanel::titleBanner)
    .Field("titleBannerImage", &SettlementPanel::titleBannerImage)
    .Field("titleBannerText", &SettlementPanel::titleBannerText)
    .Field("mainPanelRect", &SettlementPanel::mainPanelRect)
    .Field("emptyPodiumText", &SettlementPanel::emptyPodiumText)
    .Field("timePanel", &SettlementPanel::timePanel)
    .Field("timeText", &SettlementPanel::timeText)
    .Field("crystalsText", &SettlementPanel::crystalsText)
    .Field("returnButton", &SettlementPanel::returnButton)
    .Field("continueEndlessButton", &SettlementPanel::continueEndlessButton)
    .Field("campIcon", &SettlementPanel::campIcon)
    .Field("titleIcon", &SettlementPanel::titleIcon)
    .Field("weaponTokenSkillRect", &SettlementPanel::weaponTokenSkillRect)
    .Field("wtsPagesRoot", &SettlementPanel::wtsPagesRoot)
    .Field("wtsLeftPageButton", &SettlementPanel::wtsLeftPageButton)
    .Field("wtsRightPageButton", &SettlementPanel::wtsRightPageButton)
    .Field("maxWtsElementCountPerPage", &SettlementPanel::maxWtsElementCountPerPage)
    .Field("openButton", &SettlementPanel::openButton)
    .Field("closeButton", &SettlementPanel::closeButton);

namespace {

constexpr double FateChoiceTransitionDelay = 0.2;
constexpr float kBuildSpacing = 15;

// The event is static, so its subscribers would otherwise outlast the panel and the reset.
REGISTER_HOOK(ProcessStage::Reset, "SettlementPanel", [] { SettlementPanel::OnSettlementShown.Clear(); });

// Null when the button's target graphic is missing or is not an Image, so callers test the result.
Image* FaceOf(const Button& button) {
    return dynamic_cast<Image*>(button.TargetGraphic());
}

// In Survivor it is the gun that she holds, if any.
std::string CarriedWeaponId() {
    if (!SurvivorWeaponSlot::IsSurvivorMode()) {
        const auto* weapons = WeaponManager::TryGetExisting();
        return weapons ? weapons->CurrentWeaponID() : "";
    }
    const SurvivorWeaponSlot* hands = SurvivorWeaponSlot::Current();
    const TowerBase* gun = hands ? hands->HeldTower() : nullptr;
    return gun ? gun->ContentId() : "";
}

// A weapon goes through DamageSource because in Survivor its id is that of a held tower, which the
// skill data could not resolve. The picture is the plain one, as no skin is applied. An unknown id
// gives null.
Ref<Sprite> IconOf(const SettlementPanel::WTSEntryData& entry) {
    if (entry.ItemType == SettlementPanel::WTSItemType::Weapon)
        return DamageSource::Resolve(entry.Id).picture;
    const auto* skills = SkillDataManager::TryGetExisting();
    const SkillDataSO* skill = skills ? skills->GetSkillData(entry.Id) : nullptr;
    return skill ? skill->Icon : nullptr;
}

// Earlier tweens of the same transform are stopped first, so that quick page turns do not pull at
// one scale together. The starting scale is set at once and holds through the delay.
void PopIn(SceneObject& element, float fromScale, double seconds, double delay) {
    KillTweens(element.Transform());
    element.Transform().SetLocalScale(Vector3::One() * fromScale);
    ScaleTo(element.Transform(), 1, seconds).SetEase(Ease::OutBack).SetDelay(delay).SetUnscaled();
}

}  // namespace

void SettlementPanel::OnCreate() {
    for (SettlementRankDisplay* card : Object().GetAllBelow<SettlementRankDisplay>(true)) {
        // Without a config the card is still registered below; it just loads no pictures.
        if (const auto* rank = config ? config->GetRankConfig(card->RankType) : nullptr) card->Load(*rank);
        // The rank is the index, so gold, with value 0, is the front element that FillRankCards
        // relies on. A second card of the same rank replaces the first, and a rank out of range
        // throws.
        rankDisplays_.at(static_cast<std::size_t>(card->RankType)) = card;
    }
    // The resting positions are taken here, before any entrance has been prepared or played.
    contentRestingPosition_ = contentRect->Transform().MakeRect().AnchoredPosition();
    bannerRestingPosition_ = titleBanner->Transform().MakeRect().AnchoredPosition();
    if (continueEndlessButton) continueRestingPosition_ = ContinueMotion().MakeRect().AnchoredPosition();
    // SetUpActionButtons may dress this button in the looks of the other one, so its own are kept
    // to be put back.
    if (const Image* face = FaceOf(*returnButton)) plainReturnSprite_ = face->Sprite();
    plainReturnLooks_ = returnButton->Sprites();
    openButton->Object().SetActive(false);
    closeButton->Object().SetActive(false);
}

void SettlementPanel::OnEnable() {
    subscriptions_ += LevelManager::OnVictory.Subscribe(this, &SettlementPanel::OnVictory);
    subscriptions_ += LevelManager::OnDefeat.Subscribe(this, &SettlementPanel::OnDefeat);
    subscriptions_ +=
        SettlementRankDisplay::OnGoldTrophyLanded.Subscribe(this, &SettlementPanel::ShakeContent);
    // Takes member functions as well as lambdas, and skips buttons that are not assigned.
    const auto onClick = [this](const Ref<Button>& button, auto handler) {
        if (button) subscriptions_ += button->clicked.listeners.Subscribe(this, handler);
    };
    onClick(returnButton, &SettlementPanel::OnReturnButtonClicked);
    onClick(continueEndlessButton, &SettlementPanel::OnContinueEndlessButtonClicked);
    onClick(openButton, &SettlementPanel::OnOpenButtonClicked);
    onClick(closeButton, &SettlementPanel::OnCloseButtonClicked);
    // The index may run past either end here; ShowWTSPage wraps it around.
    onClick(wtsLeftPageButton, [this] { ShowWTSPage(currentWtsPageIndex_ - 1, true); });
    onClick(wtsRightPageButton, [this] { ShowWTSPage(currentWtsPageIndex_ + 1, true); });
}

// The lock is held in the panel's name, so it must not outlive a panel that is destroyed before
// either way out was taken.
void SettlementPanel::OnDestroy() {
    GameplayInputGate::UnlockAll(this);
    KillTweens(*this);
}

// The level alone is not enough, because its version can move on while it stays the same object:
// shown at version 1, a level now at 2 no longer counts as displayed.
bool SettlementPanel::IsDisplayedSettlementCurrent() const {
    return displayedLevel_ && displayedLevel_->SettlementVersion() == displayedSettlementVersion_ &&
           displayedLevel_->State() == LevelState::Settlement;
}

void SettlementPanel::BeginDisplay(bool isVictory) {
    LevelManager* level = LevelManager::TryGetExisting();
    if (!level || level->State() != LevelState::Settlement) return;
    // A repeated event for the settlement on display would otherwise refill the window and play
    // the entrance again.
    if (displayedLevel_ == level && IsDisplayedSettlementCurrent()) return;
    displayedLevel_ = level;
    displayedSettlementVersion_ = level->SettlementVersion();
    // The flags may still be set from an earlier settlement and would block both ways out of this
    // one.
    isContinuingToEndless_ = isReturning_ = false;
    // Has to be set before the window is filled, because IsMainMenuDue reads it for the icons of
    // the return button.
    isVictorySettlement_ = isVictory;
    if (titleBannerImage && config)
        titleBannerImage->SetSprite(isVictory ? config->VictoryBannerSprite : config->DefeatBannerSprite);
    if (titleBannerText)
        LocalizationKit::SetLocalization(titleBannerText.Get(), "UI_Gameplay",
                                         isVictory ? "Settlement_Victory" : "Settlement_Defeat");
    ShowSettlement(isVictory);
}

void SettlementPanel::ShowSettlement(bool isVictory) {
    GameplayInputGate::LockAll(this);
    OnSettlementShown.Raise();
    if (const auto* clock = GameTimeTracker::TryGetExisting(); clock && timeText)
        timeText->SetText(clock->GetFormattedTime());
    if (const auto* wallet = CurrencyManager::TryGetExisting(); wallet && crystalsText)
        crystalsText->SetText("+" + ToText(wallet->Currency()));
    FillRankCards(isVictory);
    // Continuing to endless mode switches the content off, so a later settlement has to switch it
    // on again.
    contentRect->SetActive(true);
    // Must run before the parts are shown: it decides whether the continue button is interactable,
    // and SetWindowPartsShown shows that button only if it is.
    SetUpActionButtons(isVictory);
    SetWindowPartsShown(true);
    BuildWTSPages();

    // The buttons come to rest where the finished layout puts them.
    Layouts::RebuildNow(*returnButton->Object().Parent());
    returnRestingPosition_ = returnButton->Transform().MakeRect().AnchoredPosition();
    // When the entrance moves some other transform than the button's own, the position noted in
    // OnCreate stays valid and is kept.
    if (continueEndlessButton && &ContinueMotion() == &continueEndlessButton->Transform())
        continueRestingPosition_ = ContinueMotion().MakeRect().AnchoredPosition();
    PrepareEntrance();
    PlayEntrance();
}

void SettlementPanel::FillRankCards(bool isVictory) {
    // Without statistics the podium stays empty: the player must still be able to leave.
    auto* stats = World().FindFirst<TowerStats>(true);
    if (!stats) GameLog::LogError("[Settlement] 未找到TowerStats实例");
    // Asks for as many places as the podium has, so with fewer sources the last cards stay hidden.
    const DamageRanking best =
        stats ? RankByDamage(stats->GetAllTowerStat(), rankDisplays_.size()) : DamageRanking();
    if (emptyPodiumText) emptyPodiumText->SetActive(best.empty());

    for (std::size_t place = 0; place < rankDisplays_.size(); ++place) {
        SettlementRankDisplay* card = rankDisplays_[place].Get();
        // A missing card loses its place and does not pass it on: without a silver card the second
        // source is not shown, and the third still gets bronze.
        if (!card) continue;
        // Cards that stay empty are reset too, before they are hidden, so nothing of an earlier
        // settlement is left on them.
        card->ResetAnimState();
        card->Object().SetActive(place < best.size());
        if (place >= best.size()) continue;
        const auto& [id, stat] = best[place];
        // Resolved here only for the log; the card gets the bare id.
        const DamageSource source = DamageSource::Resolve(id);
        GameLog::LogFormat(
            "[Settlement] Rank={0} EntityId={1} ResolvedType={2} ResolvedName={3} Damage={4} Kill={5}",
            EnumName(card->RankType), id, source.KindName(), source.name, stat.Damage, stat.KillCount);
        card->Initialize(id);
        card->SetStats(stat.Damage, stat.KillCount);
        // Only the first place wears a badge. The others are given null, as is the first when
        // there is no config.
        card->ShowMsvpIcon(place > 0 || !config ? nullptr : isVictory ? config->MvpIcon : config->SvpIcon);
    }
    // Measured after the loop, when the shown cards have got their units. Hidden cards do not
    // count: with heights of 2 and 3 on show, gold is raised above 3.
    float tallest = 0;
    for (const Ref<SettlementRankDisplay>& card : rankDisplays_)
        if (card && card->Object().IsActiveSelf()) tallest = std::max(tallest, card->UnitHeight());
    if (const Ref<SettlementRankDisplay>& gold = rankDisplays_.front()) gold->RaiseAbove(tallest);
}

void SettlementPanel::SetUpActionButtons(bool isVictory) {
    if (Label* caption = returnButton->Object().TryGetBelow<Label>())
        LocalizationKit::SetLocalization(caption, "UI_Gameplay",
                                         isVictory ? "Settlement_ReturnToCamp" : "Settlement_Return");
    // The same test chooses the scene in OnReturnButtonClicked, so the icon tells where the button
    // leads.
    if (campIcon) campIcon->SetActive(!IsMainMenuDue());
    if (titleIcon) titleIcon->SetActive(IsMainMenuDue());
    if (!continueEndlessButton) return;
    const auto* level = LevelManager::TryGetExisting();
    const bool canContinue = isVictory && level && level->CanContinueToEndlessMode();
    // This state is more than a lock on clicks: SetWindowPartsShown reads it to decide whether the
    // button appears at all.
    continueEndlessButton->SetInteractable(canContinue);

    // The one next step is the hot button.
    Image* face = FaceOf(*returnButton);
    const Image* hotFace = FaceOf(*continueEndlessButton);
    if (!face || !hotFace) return;
    // If the run can go on, the return button keeps its plain looks. If not, it borrows the face
    // and state sprites of the continue button, which is then hidden.
    face->SetSprite(canContinue ? plainReturnSprite_ : Ref(hotFace->Sprite()));
    returnButton->SetSprites(canContinue ? plainReturnLooks_ : continueEndlessButton->Sprites());
}

// Serves both the first display and the toggles. The content's own object is not touched here, so
// it stays active while these parts are away.
void SettlementPanel::SetWindowPartsShown(bool isShown) {
    isPanelVisible_ = isShown;
    for (const auto& part : {bgRect, titleBanner, mainPanelRect, weaponTokenSkillRect})
        part->SetActive(isShown);
    returnButton->Object().SetActive(isShown);
    if (continueEndlessButton)
        continueEndlessButton->Object().SetActive(isShown && continueEndlessButton->InteractableSelf());
}

// Gives one flat list: the weapon, active skills, tokens, then the other passive skills. A weapon,
// two active skills and a token make six entries, as a divider stands before the first skill and
// before the token.
std::vector<SettlementPanel::WTSEntryData> SettlementPanel::CollectBuild() {
    std::vector<WTSEntryData> entries;
    if (const std::string weapon = CarriedWeaponId(); !weapon.empty())
        entries.push_back({WTSEntryType::Item, weapon, WTSItemType::Weapon});
    const auto* skills = SkillManager::TryGetExisting();
    if (!skills) return entries;

    for (const WTSItemType group :
         {WTSItemType::ActiveSkill, WTSItemType::Token, WTSItemType::PassiveSkill}) {
        const bool isActive = group == WTSItemType::ActiveSkill;
        // The passive skills are walked twice, once to pick the tokens and once for the rest,
        // which puts the tokens first whatever their order in the list.
        for (const auto& skill : isActive ? skills->ActiveSkills() : skills->PassiveSkills()) {
            const SkillDataSO* data = skill ? skill->SkillData() : nullptr;
            if (!data || (!isActive && SkillDataManager::IsToken(data) != (group == WTSItemType::Token)))
                continue;
            // The blank entry is the divider. It is added only when an item of a new group is
            // about to follow, so an empty group leaves no double divider and the list does not
            // end with one.
            if (!entries.empty() && entries.back().ItemType != group) entries.push_back({});
            entries.push_back({WTSEntryType::Item, data->ID, group, skill->Stack()});
        }
    }
    return entries;
}

void SettlementPanel::BuildWTSPages() {
    if (!config || !config->WBasePrefab) return GameLog::LogError("[Settlement] 配置或WTSBasePrefab为空");
    if (!wtsPagesRoot && !weaponTokenSkillRect)
        return GameLog::LogError("[Settlement] 找不到WTSPagesRoot或旧版WTS容器");
    // The list is emptied before anything is destroyed. Items are removed one by one because,
    // without a pages root, the page is the panel's own container, which has to survive for the
    // next build.
    for (const Page& page : std::exchange(wtsPages_, {})) {
        for (const auto& item : page.items)
            if (item) World().DestroyNow(*item);
        if (page.object && page.object != weaponTokenSkillRect) World().DestroyNow(*page.object);
    }

    const std::vector<WTSEntryData> entries = CollectBuild();
    // Without a pages root everything goes on one page. The size is then 0 for an empty build, but
    // the loop does not run and nothing is divided by it.
    const std::size_t pageSize =
        wtsPagesRoot ? static_cast<std::size_t>(std::max(1, maxWtsElementCountPerPage)) : entries.size();
    // The index counts dividers as well, even those left out. With four to a page, a weapon,
    // divider, two skills, divider and token fill page one with the first four; the second divider
    // falls on an edge and is dropped, so page two holds the token alone.
    for (std::size_t i = 0; i < entries.size(); ++i) {
        if (i % pageSize == 0) wtsPages_.push_back({CreateWTSPage(), {}});
        // At a page's edge a divider has nothing to divide.
        const bool isAtEdge = i % pageSize == 0 || (i + 1) % pageSize == 0;
        if (isAtEdge && entries[i].EntryType == WTSEntryType::Divider) continue;
        // Fetched anew for each entry, since adding a page can move the earlier ones in memory.
        Page& page = wtsPages_.back();
        // An entry without a template is not recorded, so the items of a page are free of nulls,
        // as ShowWTSPage expects when it animates them.
        if (SceneObject* item = CreateWTSEntry(entries[i], *page.object)) page.items.emplace_back(item);
    }
    ShowWTSPage(0, false);
}

SceneObject& SettlementPanel::CreateWTSPage() {
    // Without a pages root the fixed container serves as the single page, with whatever layout it
    // already has.
    if (!wtsPagesRoot) return *weaponTokenSkillRect;
    SceneObject& page = wtsPagesRoot->AddChild(Format("Page_{0}", wtsPages_.size()));
    // Stretched over the whole root, so that the pages lie on top of each other and only one may
    // be active.
    page.Transform().MakeRect().SetAll({0, 0}, {1, 1}, {0.5f, 0.5f}, {}, {});
    auto& row = page.Add<HorizontalLayout>();
    row.SetChildAlignment(LayoutAlignment::MiddleCenter);
    row.SetSpacing(kBuildSpacing);
    // The row neither sizes nor stretches its children: items keep the size of their templates and
    // gather around the middle.
    row.SetControlsWidth(false);
    row.SetControlsHeight(false);
    row.SetExpandsWidth(false);
    row.SetExpandsHeight(false);
    return page;
}

SceneObject* SettlementPanel::CreateWTSEntry(const WTSEntryData& entry, SceneObject& page) const {
    const bool isDivider = entry.EntryType == WTSEntryType::Divider;
    // Active and passive skills share the last template, which is also the fallback for a type not
    // named here.
    const Ref<SceneObject>& look = isDivider                               ? config->DividerPrefab
                                   : entry.ItemType == WTSItemType::Weapon ? config->WBasePrefab
                                   : entry.ItemType == WTSItemType::Token  ? config->TBasePrefab
                                                                           : config->SBasePrefab;
    if (!look) return nullptr;
    SceneObject& item = Instantiate(*look, page);
    // A divider has no icon, number or hint to fill.
    if (isDivider) return &item;
    if (const SceneObject* icon = item.FindChild("Icon"); icon && icon->TryGet<Image>())
        icon->Get<Image>().SetSprite(IconOf(entry));
    // The template tells that this is a skill, which covers active and passive ones in a single
    // test.
    if (Label* level = look == config->SBasePrefab ? item.TryGetBelow<Label>(true) : nullptr)
        level->SetText(ToText(entry.Stack));
    // The hint keeps the entry and looks up its texts only when it is opened.
    if (auto* hint = item.TryGet<SettlementItemHint>()) hint->Bind(entry);
    return &item;
}

void SettlementPanel::ShowWTSPage(std::int32_t pageIndex, bool playTurnEffect) {
    const std::int32_t count = WTSPageCount();
    for (const auto& button : {wtsLeftPageButton, wtsRightPageButton}) {
        if (!button) continue;
        button->Object().SetActive(count > 1);
        button->SetInteractable(count > 1);
    }
    // Wraps both ways. With three pages, -1 % 3 is -1 in C++, and (3 - 1) % 3 gives the last page,
    // 2; an index of 3 gives 0. The test for 0 avoids a division by zero.
    currentWtsPageIndex_ = count > 0 ? (count + pageIndex % count) % count : 0;
    if (count == 0) return;

    const Page& shown = wtsPages_[static_cast<std::size_t>(currentWtsPageIndex_)];
    for (const Page& page : wtsPages_) page.object->SetActive(&page == &shown);
    // A page turn that was cut short may have left the page at a smaller scale, so it is put right
    // before the layout is rebuilt.
    shown.object->Transform().SetLocalScale(Vector3::One());
    Layouts::RebuildNow(*shown.object);
    // The first page of a new settlement appears without the effect and its sound; the arrow
    // buttons ask for both.
    if (!playTurnEffect) return;
    PopIn(*shown.object, 0.92f, 0.2, 0);
    // Each item starts 0.02 seconds after the one before it, so the sixth begins at 0.1.
    for (std::size_t i = 0; i < shown.items.size(); ++i)
        PopIn(*shown.items[i], 0.75f, 0.18, 0.02 * static_cast<double>(i));
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_Setting_TurnPage);
}

// Takes the window parts away, and OnCloseButtonClicked brings them back. The visibility flag
// makes a second click on the same button do nothing.
void SettlementPanel::OnOpenButtonClicked() {
    if (!isPanelVisible_) return;
    // The loop is started again only when the parts return.
    attentionLoop_.Kill();
    SwapToggles(*openButton, *closeButton);
    SetWindowPartsShown(false);
}

void SettlementPanel::OnCloseButtonClicked() {
    if (isPanelVisible_) return;
    SwapToggles(*closeButton, *openButton);
    SetWindowPartsShown(true);
    StartAttentionLoop();
}

// A player who is defeated in the first run, which teaches the game, has no camp yet.
bool SettlementPanel::IsMainMenuDue() const {
    if (isVictorySettlement_) return false;
    auto* saves = SaveManager::TryGetExisting();
    // Missing saves, or progress that cannot be loaded, count as an unfinished first run and lead
    // to the menu.
    return !saves || !saves->LoadMainProgress() || !saves->MainProgress().GuideTutorialCompleted();
}

void SettlementPanel::OnReturnButtonClicked() {
    auto* transitions = TransitionManager::Instance();
    if (isReturning_ || isContinuingToEndless_ || !IsDisplayedSettlementCurrent()) return;
    // Tested before the run is settled, so a transition already under way leaves the result
    // untouched.
    if (!transitions || transitions->IsTransition()) return;
    // Set before settling, so a second click in the meantime is refused. If settling fails it is
    // taken back and the button works again.
    isReturning_ = true;
    if (!displayedLevel_->TrySettleRunResult()) {
        isReturning_ = false;
        return;
    }
    GameTelemetry::EndRun(isVictorySettlement_ ? "victory_exit" : "defeat");
    const bool toMenu = IsMainMenuDue();
    // Only the way to the menu deletes the auto save; the way to the camp keeps it.
    if (auto* saves = SaveManager::TryGetExisting(); saves && toMenu) saves->DeleteAutoSave();
    // A scene that stays must keep its listeners.
    isReturning_ = transitions->TransByIndex(toMenu ? transitions->menuIndex : transitions->campIndex);
    // If the transition was refused, the flag is already false again: the window stays, input
    // remains locked, and another click can try once more.
    if (!isReturning_) return;
    GameplayInputGate::UnlockAll(this);
    EventsManager::ClearAllEvents();
}

void SettlementPanel::OnContinueEndlessButtonClicked() {
    if (isReturning_ || isContinuingToEndless_ || !IsDisplayedSettlementCurrent()) return;
    if (!displayedLevel_->CanContinueToEndlessMode()) return;
    // Also blocks the return button while the routine waits out its delay.
    isContinuingToEndless_ = true;
    isPanelVisible_ = true;
    // The entrance would bring the eye back.
    KillTweens(*this);
    // The cards are told to stop their own tweens, in addition to those of the panel.
    for (const auto& card : rankDisplays_)
        if (card) card->KillAllTweens();
    // The parts are switched off one by one and not the panel itself, which must stay active: the
    // routine gives up if it is not.
    bgRect->SetActive(false);
    contentRect->SetActive(false);
    for (const auto& button : {openButton, closeButton, continueEndlessButton})
        if (button) button->Object().SetActive(false);
    StartRoutine(ContinueToEndless());
}

Routine SettlementPanel::ContinueToEndless() {
    // Copies of what was on display at the click. The members can be given a new settlement during
    // the wait, and the comparison below would then have nothing old to compare with.
    const Ref<LevelManager> level = displayedLevel_;
    const std::int32_t version = displayedSettlementVersion_;
    // Counted in real time, so the wait does not depend on the speed of the game.
    co_await RealDelay(FateChoiceTransitionDelay);
    // If the level is gone or has moved on to another version, it is not continued on behalf of
    // the old settlement.
    if (!IsActiveAndEnabled() || !level || level->SettlementVersion() != version) co_return;
    // Input is freed before the level goes on, so the endless run does not start under this
    // panel's lock.
    GameplayInputGate::UnlockAll(this);
    level->ContinueToEndlessMode();
    isContinuingToEndless_ = false;
}

}  // namespace game
