#include "meta/unlocks/collection_unlock_panel.h"

#include "camp/altars/camp_weapon_unlock_presentation.h"
#include "camp/altars/weapon_stand.h"
#include "camp/rescue/in_run_event_persistence.h"
#include "catalog/records/skill_data.h"
#include "catalog/records/weapon_data.h"
#include "core/language/localization_kit.h"
#include "core/logging/game_log.h"
#include "economy/currency_manager.h"
#include "engine/base/format.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/scene/world.h"
#include "engine/tween/tween.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "meta/character_weapon_unlock_state.h"
#include "meta/item_unlocker_panel.h"
#include "meta/token_unlock_state.h"
#include "player/weapon_manager.h"
#include "save/save_manager.h"
#include "skills/skill_data_manager.h"
#include "ui/hud/hover_info_bubble_panel.h"
#include "ui/tooltips/mobile_tooltip_interaction.h"

namespace game {

using CollectionMode = CollectionUnlockPanel::CollectionMode;
using CollectionEntryConfig = CollectionUnlockPanel::EntryConfig;

REGISTER_ENUM(CollectionMode).All();

REGISTER_TYPE(CollectionEntryConfig)
    .Field("id", &CollectionEntryConfig::id)
    .Field("unlockCost", &CollectionEntryConfig::unlockCost)
    .Field("unlockedByDefault", &CollectionEntryConfig::unlockedByDefault);

REGISTER_TYPE(CollectionUnlockPanel)
    .Base<UnlockWindow>()
    .Field("mode", &CollectionUnlockPanel::mode)
    .Field("minimumEnabledTokens", &CollectionUnlockPanel::minimumEnabledTokens)
    .Field("fallbackUnlockCost", &CollectionUnlockPanel::fallbackUnlockCost)
    .Field("entries", &CollectionUnlockPanel::entries)
    .Field("titleText", &CollectionUnlockPanel::titleText)
    .Field("captionText", &CollectionUnlockPanel::captionText)
    .Field("relatedIconsRoot", &CollectionUnlockPanel::relatedIconsRoot);

namespace {

constexpr std::string_view WeaponDisplayOrder[] = {"Gun",    "SwordAndShield", "Bow",   "SledgeHammer",
                                                   "Shovel", "MagicWand",      "Laser", "Orb"};
constexpr std::string_view TokenDisplayOrder[] = {
    "S_ExplosiveToken", "S_PoisonToken", "S_FreezeToken", "S_BulletToken", "S_DefendToken", "S_WealthToken",
    "S_BloodToken",     "S_HeavyToken",  "S_NatureToken", "S_ManaToken",   "S_LaserToken",  "S_GuardToken"};

constexpr std::string_view TokenNameTable = "Skill", TokenDescTable = "Skill";
constexpr std::string_view WeaponNameTable = "Weapon", WeaponDescTable = "Weapon";

constexpr float kBubbleDelay = 0.25f;

// A tap is over before its finger could rest and read why nothing happens.
void TellATap(HoverInfoBubbleTrigger& tip) {
    constexpr double kAfterTheTap = 0.1, kReadingTime = 2.5;
    if (!MobileTooltipInteraction::Enabled()) return;
    const auto later = [&tip](double seconds, auto act) {
        DelayedCall(seconds,
                    [own = Ref(tip), act] {
                        HoverInfoBubblePanel* panel =
                            HoverInfoBubblePanel::GetOrCreateInstance(&own->Object());
                        if (panel) act(*panel, *own);
                    })
            .SetUnscaled()
            .SetTarget(tip);
    };
    later(kAfterTheTap, [](HoverInfoBubblePanel& panel, const HoverInfoBubbleTrigger& own) {
        panel.ShowBubble(own.bubbleContentKey, &own.Object());
    });
    later(kReadingTime, [](HoverInfoBubblePanel& panel, const HoverInfoBubbleTrigger& own) {
        panel.HideBubble(&own.Object());
    });
}

}  // namespace

CollectionUnlockPanel* CollectionUnlockPanel::FindOrCreate(CollectionMode mode) {
    for (CollectionUnlockPanel* window : World::Current().FindAll<CollectionUnlockPanel>(true)) {
        if (window->mode != mode) continue;
        if (window->Host()) window->Host()->Object().SetActive(true);
        return window;
    }
    const std::string name = mode == CollectionMode::CharacterWeapon ? "WeaponUnlockUI" : "TokenUnlockUI";
    const std::string path = "Prefabs/UI/CollectionUnlock/" + name;
    const Ref<SceneObject> model = Load<SceneObject>(path);
    if (!model) {
        GameLog::LogError("[CollectionUnlock] Missing prefab at Resources/" + path + ".prefab.");
        return nullptr;
    }
    SceneObject& made = Instantiate(*model, Placement{.parent = FindWindowCanvas()});
    made.SetName(name);
    if (auto* window = made.TryGetBelow<CollectionUnlockPanel>(true)) return window;
    GameLog::LogError("[CollectionUnlock] Prefab '" + path + "' has no CollectionUnlockPanel component.");
    World::Current().Destroy(made);
    return nullptr;
}

std::int32_t CollectionUnlockPanel::GetDisplayOrder(CollectionMode mode, std::string_view id) {
    std::span<const std::string_view> order = TokenDisplayOrder;
    if (mode == CollectionMode::CharacterWeapon) order = WeaponDisplayOrder;
    const auto found = std::ranges::find(order, id);
    return found != order.end() ? static_cast<std::int32_t>(found - order.begin())
                                : std::numeric_limits<std::int32_t>::max();
}

bool CollectionUnlockPanel::IsFunctionAvailable() const {
    return InRunEventPersistence::IsNpcFunctionUnlocked(IsWeapons() ? "BlackSmith" : "Antiquarian");
}

void CollectionUnlockPanel::Open() {
    if (!IsFunctionAvailable()) return;
    if (!Host()) return Object().SetActive(true);
    Host()->Object().SetActive(true);
    Host()->Open();
}

bool CollectionUnlockPanel::IsUnlockFeedbackPlaying() const {
    return std::ranges::any_of(cards_, [](const Ref<UnlockCard>& card) { return card->IsUnlockAnimating(); });
}

// ---- what there is

std::vector<CollectionUnlockPanel::Entry> CollectionUnlockPanel::LoadEntries(CollectionMode mode) {
    std::vector<Entry> found;
    if (mode == CollectionMode::CharacterWeapon) {
        for (const Ref<WeaponDataSO>& weapon : LoadAll<WeaponDataSO>("SO/Weapons"))
            found.push_back({weapon->ID, weapon->Name, weapon->Description,
                             weapon->UISprite ? weapon->UISprite : weapon->Sprite, 0,
                             weapon->ID == CharacterWeaponUnlockState::DefaultWeaponId});
    } else {
        for (const Ref<SkillDataSO>& skill : LoadAll<SkillDataSO>("SO/Skill"))
            if (SkillDataManager::IsToken(skill.Get()))
                found.push_back({skill->ID, skill->Name, skill->Description, skill->Icon, 0,
                                 TokenUnlockState::IsStarterToken(skill->ID)});
    }
    std::ranges::sort(
        found, {}, [&](const Entry& entry) { return std::pair(GetDisplayOrder(mode, entry.Id), entry.Id); });
    return found;
}

void CollectionUnlockPanel::Initialize() {
    minimumEnabledTokens =
        std::max<std::int32_t>(minimumEnabledTokens, TokenUnlockState::DefaultMinimumEnabledCount);
    allEntries_ = LoadEntries(mode);
    relatedEntries_ = LoadEntries(IsWeapons() ? CollectionMode::Token : CollectionMode::CharacterWeapon);
    for (Entry& entry : allEntries_) {
        entry.UnlockCost = fallbackUnlockCost;
        for (const EntryConfig& config : entries) {
            if (config.id != entry.Id) continue;
            entry.UnlockCost = std::max(0, config.unlockCost);
            entry.UnlockedByDefault = config.unlockedByDefault;
        }
        AddCard(entry.Id).EnableSwitch->Bind([this, id = entry.Id](bool isOn) { SetTokenEnabled(id, isOn); });
    }
}

void CollectionUnlockPanel::OnEnable() {
    UnlockWindow::OnEnable();
    // A save gets its list when the window is first seen.
    if (const MainProgressData* saved = SaveManager::ActiveMainProgress()) {
        if (IsWeapons() && !saved->Inputs.UnlockedWeapons()) CharacterWeaponUnlockState::Save(unlockedIds_);
        if (!IsWeapons() && !saved->Inputs.UnlockedTokens())
            TokenUnlockState::Save(unlockedIds_, disabledIds_);
    }
    for (Event<>* changed :
         {&TokenUnlockState::Changed, &CharacterWeaponUnlockState::Changed, &CampAltarRepairState::Changed})
        subscriptions_ += changed->Subscribe([this] { RefreshUnlockStatesFromSave(); });
}

void CollectionUnlockPanel::LoadState() {
    std::set<std::string> defaults;
    for (const Entry& entry : allEntries_)
        if (entry.UnlockedByDefault) defaults.insert(entry.Id);
    unlockedIds_ =
        IsWeapons() ? CharacterWeaponUnlockState::LoadUnlocked(defaults) : TokenUnlockState::LoadUnlocked();
    unlockedIds_.merge(defaults);
    disabledIds_.clear();
    if (IsWeapons()) return;
    for (const std::string& id : TokenUnlockState::LoadDisabled())
        if (unlockedIds_.contains(id) && disabledIds_.size() < DisableLimit()) disabledIds_.insert(id);
}

std::size_t CollectionUnlockPanel::DisableLimit() const {
    return unlockedIds_.size() -
           std::min(unlockedIds_.size(), static_cast<std::size_t>(minimumEnabledTokens));
}

const CollectionUnlockPanel::Entry* CollectionUnlockPanel::FindEntry(std::string_view id) const {
    const auto found = std::ranges::find(allEntries_, id, &Entry::Id);
    return found != allEntries_.end() ? &*found : nullptr;
}

// ---- what the player does

bool CollectionUnlockPanel::IsForgeBlocked(const Entry& entry) const {
    return IsWeapons() && !CharacterWeaponUnlockState::IsStarterWeapon(entry.Id) &&
           !WeaponStand::HasFreeForgeAltar();
}

void CollectionUnlockPanel::UnlockSelected() {
    const Entry* entry = FindEntry(SelectedId());
    if (!entry || unlockedIds_.contains(entry->Id) || !IsFunctionAvailable() || GameplayInputGate::IsLocked())
        return;
    const std::set<std::string> ownedBefore = unlockedIds_;
    IdList owned(ownedBefore.begin(), ownedBefore.end());
    owned.insert(std::ranges::upper_bound(owned, entry->Id), entry->Id);
    MainProgressData patch;
    IsWeapons() ? patch.Inputs.SetUnlockedWeapons(owned) : patch.Inputs.SetUnlockedTokens(owned);
    if (IsForgeBlocked(*entry) ||
        !TryPurchase(entry->UnlockCost, patch,
                     {IsWeapons() ? MainProgressField::UnlockedWeapons : MainProgressField::UnlockedTokens}))
        return RefreshAll();
    if (IsWeapons()) return ForgeWeapon(*entry, ownedBefore);
    CelebratePurchase();
    TokenUnlockState::Changed.Raise();
}

void CollectionUnlockPanel::ForgeWeapon(const Entry& entry, const std::set<std::string>& ownedBefore) {
    if (const Ref<WeaponStand> stand = WeaponStand::RegisterForgedWeapon(entry.Id)) {
        CelebratePurchase();
        CharacterWeaponUnlockState::Changed.Raise();
        if (!CampWeaponUnlockPresentation::TryPlay(entry.Id, this) && stand)
            stand->SetPresentationHidden(false);
        return;
    }

    // No altar took it: the weapon goes and the crystals come back, again in one commit.
    SaveManager& saves = *SaveManager::TryGetExisting();
    CurrencyManager* wallet = CurrencyManager::TryGetExisting();
    const MainProgressData before = saves.MainProgress();
    saves.MainProgress().Inputs.SetUnlockedWeapons(IdList(ownedBefore.begin(), ownedBefore.end()));
    if (wallet) saves.MainProgress().SetCurrencyBalance(wallet->Currency() + entry.UnlockCost);
    if (!saves.ReplaceMainProgress({MainProgressField::UnlockedWeapons, MainProgressField::CurrencyBalance}))
        saves.MainProgress() = before;
    else if (wallet)
        wallet->GetCurrency(entry.UnlockCost);
    CharacterWeaponUnlockState::Changed.Raise();
}

void CollectionUnlockPanel::SetTokenEnabled(const std::string& id, bool isEnabled) {
    if (IsWeapons() || !unlockedIds_.contains(id)) return;
    if (isEnabled)
        disabledIds_.erase(id);
    else if (disabledIds_.size() < DisableLimit())
        disabledIds_.insert(id);
    else if (const UnlockCard* card = FindCard(id))
        TellATap(card->EnableSwitch->Get<HoverInfoBubbleTrigger>());
    MainProgressData patch;
    patch.Inputs.SetDisabledTokens(IdList(disabledIds_.begin(), disabledIds_.end()));
    TryPurchase(0, patch, {MainProgressField::DisabledTokens});
    TokenUnlockState::Changed.Raise();
}

// ---- what is shown

std::string CollectionUnlockPanel::NameOf(const Entry& entry) const {
    return LocalizationKit::GetLocalizedTextOrFallback(IsWeapons() ? WeaponNameTable : TokenNameTable,
                                                       entry.Id + "_Name", entry.Name);
}

std::string CollectionUnlockPanel::DescriptionOf(const Entry& entry) const {
    return LocalizationKit::GetLocalizedTextOrFallback(IsWeapons() ? WeaponDescTable : TokenDescTable,
                                                       entry.Id + "_Desc", entry.Description);
}

// No altar hands out a weapon whose token is locked, and the smith is there before anybody sells tokens.
std::string CollectionUnlockPanel::MissingTokenOf(const Entry& entry) const {
    if (!IsWeapons()) return "";
    for (const auto& id : WeaponManager::GetConfiguredTokenSkillIDs(entry.Id))
        if (!TokenUnlockState::IsTokenUnlocked(id))
            return "\n\n" + LockedTokenNote(
                                LocalizationKit::GetLocalizedTextOrFallback(TokenNameTable, id + "_Name", id),
                                "WeaponUnlock_NeedsToken", "还须解锁{0}，公主才能携带。");
    return "";
}

void CollectionUnlockPanel::RefreshCard(UnlockCard& card) {
    const Entry& entry = *FindEntry(card.Id);
    const bool isUnlocked = unlockedIds_.contains(entry.Id), isDisabled = disabledIds_.contains(entry.Id);
    ShowPicture(*card.Icon, entry.Icon);
    card.NameText->SetText(NameOf(entry));
    card.ShowState(!isUnlocked, isUnlocked ? "" : ToText(entry.UnlockCost));
    card.EnableSwitch->Object().SetActive(isUnlocked && !IsWeapons());
    card.EnableSwitch->SetState(!isDisabled, false, false);
    card.EnableSwitch->Object().GetOrAdd<HoverInfoBubbleTrigger>().SetBubbleContent(
        isDisabled || disabledIds_.size() < DisableLimit()
            ? Format(GetUiText("TokenUnlock_DisableCount", "{0}/{1}"), disabledIds_.size(), DisableLimit())
            : GetUiText("TokenUnlock_DisableLimit", "已达到禁用数量上限"),
        kBubbleDelay);
}

void CollectionUnlockPanel::RefreshDetails() {
    titleText->SetText(IsWeapons() ? GetUiText("WeaponUnlock_Title", "武器解锁")
                                   : GetUiText("TokenUnlock_Title", "信物解锁"));
    const Entry* entry = FindEntry(SelectedId());
    const bool isUnlocked = unlockedIds_.contains(SelectedId());
    ShowPicture(*selectedIcon, entry ? entry->Icon : nullptr);
    selectedNameText->SetText(entry ? NameOf(*entry) : "");
    selectedDescriptionText->SetText(entry ? DescriptionOf(*entry) + MissingTokenOf(*entry) : "");
    captionText->SetText(isUnlocked ? GetUiText("CollectionUnlock_Unlocked", "已解锁")
                                    : GetUiText("CollectionUnlock_Locked", "未解锁"));
    RefreshRelatedIcons();
    if (!entry || isUnlocked)
        HideUnlockButton();
    else if (IsForgeBlocked(*entry))
        ShowUnlockButton(GetUiText("AltarRepair_ForgeBlocked", "需先修复祭坛"), false);
    else
        OfferFor(entry->UnlockCost);
}

void CollectionUnlockPanel::RefreshRelatedIcons() {
    auto ids = IsWeapons() ? WeaponManager::GetConfiguredTokenSkillIDs(SelectedId())
                           : WeaponManager::GetConfiguredWeaponIDs(SelectedId());
    if (!IsWeapons())
        std::ranges::sort(
            ids, {}, [](const auto& id) { return GetDisplayOrder(CollectionMode::CharacterWeapon, id); });
    std::int32_t shown = 0;
    for (const auto& id : ids) {
        const auto related = std::ranges::find(relatedEntries_, id, &Entry::Id);
        if (related == relatedEntries_.end() || !related->Icon) continue;
        if (shown == relatedIconsRoot->ChildCount())
            Instantiate(relatedIconsRoot->Child(0), *relatedIconsRoot);
        relatedIconsRoot->Child(shown++).Get<Image>().SetSprite(related->Icon);
    }
    for (std::int32_t index = 0; index < relatedIconsRoot->ChildCount(); ++index)
        relatedIconsRoot->Child(index).SetActive(index < shown);
}

}  // namespace game
