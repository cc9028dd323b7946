/*
 * Shows the skins of the princess or the dragon one page at a time and lets the player claim them.
 * Opening, a tab or a changed collection leads to BuildOwnerPage, which picks the page;
 * DisplayCurrentDefinition then fills the stage, the dots and the texts. currentDefinitions_ and
 * currentPageIndex_ say what is on the stage. browsedSkins_ keeps the last page of each owner, and
 * equippedOnClose_ the last owned skin shown, which is put on when the window closes.
 */
#include "meta/skin_selection_panel.h"

#include <algorithm>

#include "catalog/black_board/game_black_board.h"
#include "core/language/localization_kit.h"
#include "economy/currency_manager.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/rect_transform.h"
#include "engine/tween/tween.h"
#include "engine/ui/layout/grid_layout.h"
#include "meta/achievements/achievement_database.h"
#include "meta/achievements/achievement_manager.h"
#include "meta/skin_selection_save_service.h"
#include "run/loop/time_manager.h"
#include "skills/dragon/dragon_skill_data.h"
#include "ui/widgets/lists/vertical_list_keyboard_navigation.h"

namespace game {
namespace {

using Skins = SkinSelectionSaveService;

constexpr Color kLockedTint{0.45f, 0.42f, 0.5f, 1};
constexpr Color kTooDear{1, 0.35f, 0.3f, 1};
constexpr std::string_view SkinLocalizationTable = "Skin", UiLocalizationTable = "UI_Unlock";
constexpr double kUnlockSeconds = 0.5;
// By so much the warning line slides past the stage's edge.
constexpr float kWarningLineOvershoot = 40;

std::string GetLocalizedUiText(std::string_view key, const TextArguments& arguments = {}) {
    return LocalizationKit::GetLocalizedText(UiLocalizationTable, key, arguments);
}

std::string GetLocalizedSkinText(const SkinDefinition& skin, std::string_view suffix,
                                 std::string_view fallback) {
    // The key is the id with the suffix: "Dragon_Mini" and "Name" make "Dragon_Mini_Name".
    return LocalizationKit::GetLocalizedTextOrFallback(SkinLocalizationTable,
                                                       skin.id + '_' + std::string(suffix), fallback);
}

// A dragon that brings skills is described by them.
std::string DescribeEffect(const SkinDefinition& skin) {
    // Each skill gives a bold name with its description below, and a blank line parts it from the
    // one before. If none is found the text stays empty, and the skin's own description is used.
    std::string skills;
    if (!skin.isDefault)
        for (const auto& skill : DragonSkillDataCatalog::FindAllBySkinId(skin.id))
            skills += (skills.empty() ? "<b>" : "\n\n<b>") + skill->GetLocalizedName() + "</b>\n" +
                      skill->GetLocalizedDescription();
    return skills.empty() ? GetLocalizedSkinText(skin, "Desc", skin.effectDescription) : skills;
}

std::string DescribeAchievement(const std::string& keyName) {
    AchievementKey key = AchievementKey::None;
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    // The name of the key itself is shown if it can't be parsed, if there is no board, or if the
    // board has no record for it.
    const auto record = board && TryParseEnum(keyName, key) ? board->GetAchievementDataByKey(key) : nullptr;
    return record ? "<b>" + AchievementTexts::Name(*record) + "</b> " + AchievementTexts::Description(*record)
                  : keyName;
}

void PlaySound(AudioKey key) {
    Audio::AudioManager::Instance().PlayOneShotSFX(key);
}

}  // namespace

REGISTER_TYPE(SkinSelectionEntry)
    .Field("iconImage", &SkinSelectionEntry::iconImage)
    .Field("gridCells", &SkinSelectionEntry::gridCells)
    .Field("lockObject", &SkinSelectionEntry::lockObject)
    .Field("warningLine", &SkinSelectionEntry::warningLine)
    .Field("priceTag", &SkinSelectionEntry::priceTag)
    .Field("priceText", &SkinSelectionEntry::priceText);
REGISTER_TYPE(SkinSelectionPanel)
    .Base<ModalWindow>()
    .Field("pageTurn", &SkinSelectionPanel::pageTurn)
    .Field("entry", &SkinSelectionPanel::entry)
    .Field("princessTab", &SkinSelectionPanel::princessTab)
    .Field("dragonTab", &SkinSelectionPanel::dragonTab)
    .Field("previousPageButton", &SkinSelectionPanel::previousPageButton)
    .Field("nextPageButton", &SkinSelectionPanel::nextPageButton)
    .Field("actionButton", &SkinSelectionPanel::actionButton)
    .Field("tabNormal", &SkinSelectionPanel::tabNormal)
    .Field("tabSelected", &SkinSelectionPanel::tabSelected)
    .Field("pageDotNormal", &SkinSelectionPanel::pageDotNormal)
    .Field("pageDotSelected", &SkinSelectionPanel::pageDotSelected)
    .Field("pageDotTemplate", &SkinSelectionPanel::pageDotTemplate)
    .Field("pageDots", &SkinSelectionPanel::pageDots)
    .Field("nameText", &SkinSelectionPanel::nameText)
    .Field("effectText", &SkinSelectionPanel::effectText)
    .Field("conditionText", &SkinSelectionPanel::conditionText)
    .Field("actionButtonText", &SkinSelectionPanel::actionButtonText)
    .Field("unlockedProgressText", &SkinSelectionPanel::unlockedProgressText)
    .Field("balanceText", &SkinSelectionPanel::balanceText)
    .Field("conditionCheckbox", &SkinSelectionPanel::conditionCheckbox)
    .Field("checkboxOff", &SkinSelectionPanel::checkboxOff)
    .Field("checkboxOn", &SkinSelectionPanel::checkboxOn);

void SkinSelectionEntry::SetGridVisualSize(const SkinDefinition& skin) const {
    // Only a dragon takes up a grid. The princess gets a single cell, whatever her definition
    // says.
    const Vector2Int cells = skin.owner == SkinSelectionOwner::Dragon ? skin.gridSize : Vector2Int{1, 1};
    auto& grid = gridCells->Get<GridLayout>();
    // A grid of 2 x 3 gets two columns and its first six cells switched on. The cells are those
    // already in the scene, so a larger grid than these shows no more of them.
    grid.SetConstraintCount(std::max(1, cells.x));
    for (int i = 0; i < gridCells->ChildCount(); ++i) gridCells->Child(i).SetActive(i < cells.x * cells.y);
    // Both sides are multiplied by the cell's width, which keeps the picture's proportions: a
    // sprite of 2 x 3 with cells 50 wide becomes 100 x 150.
    if (skin.previewSprite) iconImage->Rect().SetSizeDelta(skin.previewSprite->Size() * grid.CellSize().x);
}

void SkinSelectionEntry::Initialize(const SkinDefinition& skin) {
    const bool isOwned = Skins::IsOwned(&skin);
    // The unlock tweens have this entry as their target. One that ran on after a page turn would
    // fade the next skin's tint and, at its end, hide that skin's lock.
    KillTweens(*this);
    SetGridVisualSize(skin);
    iconImage->SetSprite(skin.previewSprite);
    iconImage->SetColor(isOwned ? Color(1, 1, 1, 1) : kLockedTint);
    // The line and, below, the lock go back to place and size, since an unlock animation has slid
    // the one away and shrunk the other.
    warningLine->Transform().MakeRect().SetAnchoredPosition({});
    warningLine->SetActive(!isOwned);
    lockObject->Transform().SetLocalScale(Vector3::One());
    lockObject->SetActive(!isOwned);
    // The tag shows only for a skin that is still to be bought. A default or free one has no price
    // to show.
    priceTag->SetActive(!isOwned && skin.UsesCurrencyUnlock());
    priceText->SetText(std::to_string(skin.UnlockCost()));
}

void SkinSelectionEntry::HideLockVisuals() const {
    lockObject->SetActive(false);
    warningLine->SetActive(false);
}

void SkinSelectionEntry::PlayUnlockAnimation() {
    priceTag->SetActive(false);
    // The entry is set as the target, not the image, so that Initialize can stop this tween and
    // the next two with one call.
    ColorTo(*iconImage, Color(1, 1, 1, 1), kUnlockSeconds).SetUnscaled().SetTarget(*this);
    ScaleTo(lockObject->Transform(), 0, kUnlockSeconds).SetEase(Ease::InBack).SetUnscaled().SetTarget(*this);
    // The line moves left by the entry's width and a bit more: at a width of 300 it ends at -340,
    // clear of the stage.
    const float way = Transform().MakeRect().Size().x + kWarningLineOvershoot;
    AnchoredMoveTo(warningLine->Transform(), {-way, 0}, kUnlockSeconds)
        .SetUnscaled()
        .SetTarget(*this)
        .OnComplete([this] { HideLockVisuals(); });
    PunchScale(iconImage->Transform(), {0.08f, 0.08f, 0.08f}, 0.28, 8, 0.75f).SetUnscaled();
    PlaySound(AudioKey::_SFX_Interact_ItemUnlocker_UnlockItem);
}

void SkinSelectionPanel::OnCreate() {
    // The base adds the handlers that close the window. Those below go into the same bag.
    ModalWindow::OnCreate();
    using Self = SkinSelectionPanel;
    for (const auto& [button, action] : {std::pair{princessTab, &Self::ShowPrincessPage},
                                         {dragonTab, &Self::ShowDragonPage},
                                         {previousPageButton, &Self::ShowPreviousPage},
                                         {nextPageButton, &Self::ShowNextPage},
                                         {actionButton, &Self::ClaimOrUseSelectedSkin}})
        subscriptions_ += button->clicked.listeners.Subscribe(this, action);
}

void SkinSelectionPanel::Open() {
    const TimeManager* time = TimeManager::TryGetExisting();
    // Stays shut while the game is already paused, for instance by another window. Without a time
    // manager there is no pause to respect, and it opens.
    if (!time || !time->IsPaused()) ModalWindow::Open();
}

void SkinSelectionPanel::OnOpened() {
    // Gifts come before the subscriptions, so what they change is first shown by StartOver at the
    // end, together with the rest.
    Skins::GrantIllusionistGifts();
    whileOpen_ += Skins::OnCollectionChanged.Subscribe([this] { StartOver(false); });
    // A changed balance or a completed achievement can turn a locked skin into one that can be
    // claimed, so the texts and the button are refreshed without leaving the page.
    whileOpen_ += CurrencyManager::OnUpdateCurrency.Subscribe([this](std::int32_t) { RefreshDetail(); });
    if (auto* achievements = World().FindFirst<AchievementManager>(true))
        whileOpen_ +=
            achievements->OnAchievementCompleted.Subscribe([this](AchievementKey) { RefreshDetail(); });
    StartOver(true);
}

void SkinSelectionPanel::OnClosing() {
    // The subscriptions end first, so that nothing set off by the selection below can rebuild the
    // page or empty equippedOnClose_ while the window closes.
    whileOpen_.Clear();
    std::vector<const SkinDefinition*> chosen(equippedOnClose_.begin(), equippedOnClose_.end());
    // An owner has null here if no owned skin of theirs was on the stage since the last StartOver.
    // Their saved choice then stays.
    std::erase(chosen, nullptr);
    Skins::SelectTogether(chosen);
}

void SkinSelectionPanel::StartOver(bool animate) {
    // Forgets both owners' pages and pending choices, so the page is sought again from the saved
    // selection.
    browsedSkins_ = equippedOnClose_ = {};
    BuildOwnerPage(currentOwner_, animate);
}

void SkinSelectionPanel::OnUpdate() {
    if (!IsOpen()) return;
    using Navigation = VerticalListKeyboardNavigation;
    // Up and down change the owner, left and right the page. The branches exclude each other, so
    // one frame does one thing at most, and a direction goes before a confirmation.
    std::int32_t step = 0;
    if (Navigation::TryGetDirection(step))
        step < 0 ? ShowPrincessPage() : ShowDragonPage();
    else if (Navigation::TryGetHorizontalDirection(step))
        MovePage(step);
    else if (Navigation::TryConfirm(actionButton.Get()))
        ClaimOrUseSelectedSkin();
}

void SkinSelectionPanel::ShowOwner(SkinSelectionOwner owner) {
    // A click on the tab that is already shown does nothing, unless its page is empty and may have
    // something to show by now.
    if (owner != currentOwner_ || currentDefinitions_.empty()) BuildOwnerPage(owner, true);
}

void SkinSelectionPanel::BuildOwnerPage(SkinSelectionOwner owner, bool animate) {
    currentOwner_ = owner;
    const bool isPrincess = owner == SkinSelectionOwner::Princess;
    princessTab->Object().Get<Image>().SetSprite(isPrincess ? tabSelected : tabNormal);
    dragonTab->Object().Get<Image>().SetSprite(isPrincess ? tabNormal : tabSelected);

    const SkinSelectionCatalog* catalog = SkinSelectionCatalog::Load();
    currentDefinitions_ = catalog ? catalog->GetSkins(owner) : std::vector<const SkinDefinition*>();
    entry->Object().SetActive(!currentDefinitions_.empty());
    for (const Ref<Button>& button : {previousPageButton, nextPageButton})
        button->Object().SetActive(currentDefinitions_.size() > 1);
    // With no skins there is no page to display, but the dots of the other owner must still be
    // switched off.
    if (currentDefinitions_.empty()) return RefreshPageDots();
    // Coming back to a tab shows the skin last looked at there, and otherwise the one that is
    // saved as selected.
    const SkinDefinition* first =
        browsedSkins_[OwnerIndex()] ? browsedSkins_[OwnerIndex()] : Skins::GetSelectedDefinition(owner);
    const auto page =
        static_cast<std::size_t>(std::ranges::find(currentDefinitions_, first) - currentDefinitions_.begin());
    // A skin that isn't in the list, or null, gives an index equal to the size, and the remainder
    // turns it into the first page: with four skins, 4 % 4 is 0.
    DisplayCurrentDefinition(page % currentDefinitions_.size(), animate);
}

void SkinSelectionPanel::MovePage(std::int32_t step) {
    const std::size_t count = currentDefinitions_.size();
    if (count < 2) return;
    // Going back adds count - 1, because the index is unsigned and can't go below zero. With five
    // skins, page 0 leads back to 4 % 5 = 4, and page 4 leads on to 5 % 5 = 0.
    DisplayCurrentDefinition((currentPageIndex_ + (step < 0 ? count - 1 : 1)) % count, true);
    PlaySound(AudioKey::_SFX_Interact_Setting_TurnPage);
}

void SkinSelectionPanel::DisplayCurrentDefinition(std::size_t index, bool animate) {
    // Set before the rest, since the dots, the details and the page turn all read it. The page
    // turn comes last, as it needs the dot that RefreshPageDots may first have to create.
    currentPageIndex_ = index;
    entry->Initialize(*currentDefinitions_[index]);
    RefreshPageDots();
    SelectDefinition(*currentDefinitions_[index]);
    if (animate) PlayPageTurn();
}

void SkinSelectionPanel::SelectDefinition(const SkinDefinition& skin) {
    browsedSkins_[OwnerIndex()] = &skin;
    // To look at an owned skin is to choose it. A locked one leaves the earlier choice: whoever
    // sees an owned skin, then a locked one, and closes, wears the first.
    if (Skins::IsOwned(&skin)) equippedOnClose_[OwnerIndex()] = &skin;
    RefreshDetail();
}

void SkinSelectionPanel::PlayPageTurn() {
    pageTurn.Pulse(pageDots->Child(static_cast<int>(currentPageIndex_)).Transform());
    // These two texts stay in place and only change their words, so they are nudged, while the
    // entry and the name grow in.
    for (const Ref<Label>& text : {effectText, conditionText}) pageTurn.Punch(text->Transform());
    pageTurn.ZoomIn(entry->Transform());
    pageTurn.ZoomIn(nameText->Transform());
}

void SkinSelectionPanel::RefreshPageDots() {
    const int count = static_cast<int>(currentDefinitions_.size());
    while (pageDots->ChildCount() < count) Instantiate(*pageDotTemplate, *pageDots);
    // Dots are added when needed and not destroyed. After an owner with seven skins, one with four
    // leaves the last three switched off for later use.
    for (int i = 0; i < pageDots->ChildCount(); ++i) {
        pageDots->Child(i).SetActive(i < count);
        pageDots->Child(i).Get<Image>().SetSprite(i == static_cast<int>(currentPageIndex_) ? pageDotSelected
                                                                                           : pageDotNormal);
    }
}

void SkinSelectionPanel::RefreshDetail() {
    // The balance and achievement events can arrive while an owner without skins is shown, and
    // then there is no entry to read.
    if (currentDefinitions_.empty()) return;
    const SkinDefinition& skin = *currentDefinitions_[currentPageIndex_];
    nameText->SetText(GetLocalizedSkinText(skin, "Name", skin.displayName));
    effectText->SetText(GetLocalizedUiText(
        "SkinSelection_Entry", {GetLocalizedUiText("SkinSelection_EffectTitle"), DescribeEffect(skin)}));
    unlockedProgressText->SetText(GetLocalizedUiText(
        "SkinSelection_UnlockedProgress",
        {Skins::GetOwnedCount(currentOwner_), static_cast<std::int32_t>(currentDefinitions_.size())}));
    // Without a wallet the balance reads 0.
    const CurrencyManager* wallet = CurrencyManager::TryGetExisting();
    balanceText->SetText(ToText(wallet ? wallet->Currency() : 0));
    UpdateConditionText(skin);
    UpdateActionButton(skin);
}

void SkinSelectionPanel::UpdateConditionText(const SkinDefinition& skin) {
    const bool isGiven = skin.isDefault || skin.autoUnlockWithIllusionist;
    // Only such a skin shows the checkbox. A gift or a default has nothing to tick off, even if it
    // names an achievement.
    const bool needsAchievement = !isGiven && !skin.achievementKey.empty();
    conditionCheckbox->SetEnabled(needsAchievement);
    conditionCheckbox->SetSprite(Skins::IsOwned(&skin) || Skins::CanClaim(&skin) ? checkboxOn : checkboxOff);
    // A skin without a price may put its condition in its own words.
    const auto ownWordsOr = [&](const std::string& usual) {
        return LocalizationKit::GetLocalizedTextOrFallback(UiLocalizationTable, "SkinUnlock_" + skin.id,
                                                           usual);
    };
    // Returns early, so these skins show their sentence without the title that is put before the
    // other conditions.
    if (isGiven)
        return conditionText->SetText(
            ownWordsOr(GetLocalizedUiText(skin.isDefault ? "SkinSelection_Default" : "SkinSelection_Gift")));
    // The two blanks part the achievement from the price that may follow. Without a price the
    // skin's own words replace the whole line, and the usual text is only their fallback.
    std::string condition = needsAchievement ? DescribeAchievement(skin.achievementKey) + "  " : "";
    if (skin.UsesCurrencyUnlock())
        condition += GetLocalizedUiText("SkinSelection_UnlockCost", {skin.UnlockCost()});
    else
        condition =
            ownWordsOr(needsAchievement ? condition : GetLocalizedUiText("SkinSelection_NoAchievement"));
    conditionText->SetText(GetLocalizedUiText(
        "SkinSelection_Entry", {GetLocalizedUiText("SkinSelection_ConditionTitle"), condition}));
}

void SkinSelectionPanel::UpdateActionButton(const SkinDefinition& skin) {
    // Sets text, colour and use together, so that no red text or usable button is left over from
    // the page before.
    const auto show = [&](std::string_view key, bool isUsable, Color color = {1, 1, 1, 1}) {
        actionButtonText->SetText(GetLocalizedUiText(key));
        actionButtonText->SetColor(color);
        actionButton->SetInteractable(isUsable);
    };
    // An owned skin on the stage is as good as put on.
    if (Skins::IsOwned(&skin)) return show("SkinSelection_InUse", false);
    // The order counts: a gift and a missing achievement are told first, so the message about
    // funds is left for a skin that fails on neither.
    if (skin.autoUnlockWithIllusionist || !Skins::IsAchievementCompleted(&skin))
        return show("SkinSelection_NotAchieved", false);
    if (Skins::CanClaim(&skin)) return show("ItemUnlocker_Unlock", true);
    show("ItemUnlocker_LowFunds", false, kTooDear);
}

void SkinSelectionPanel::ClaimOrUseSelectedSkin() {
    if (currentDefinitions_.empty()) return;
    const SkinDefinition* skin = currentDefinitions_[currentPageIndex_];
    if (!Skins::IsOwned(skin)) {
        // A refused claim ends here, before any animation, and the choice stays as it was.
        if (!Skins::TryClaim(skin)) return;
        entry->PlayUnlockAnimation();
    }
    // Noted here as well as selected below, because closing selects from this list and would
    // otherwise put the earlier skin back on.
    equippedOnClose_[OwnerIndex()] = skin;
    Skins::Select(skin);
    RefreshDetail();
}

}  // namespace game
