#include "skills/loot/skill_selection_system.h"

#include "core/hooks/game_telemetry.h"
#include "core/language/localization_kit.h"
#include "economy/coin_manager.h"
#include "engine/content/instantiate.h"
#include "engine/language/language.h"
#include "engine/registry/register.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "meta/meta_progress_runtime.h"
#include "skills/bonds/skill_bond_combat_effects.h"
#include "skills/dragon/dragon_skill_runtime.h"
#include "skills/hud/skill_inventory_system.h"
#include "skills/loot/skill_chest.h"
#include "skills/loot/skill_option_ui.h"
#include "skills/loot/skill_selection_animator.h"
#include "skills/loot/skill_spawn_kit.h"
#include "skills/skill_manager.h"
#include "skills/skill_texts.h"
#include "skills/skill_ui_manager.h"
#include "ui/widgets/looks/rarity_color_controller.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(FirstCard).Field("rarityColorController", &FirstCard::rarityColorController);

REGISTER_TYPE(SkillSelectionSystem)
    .Field("mainModule", &SkillSelectionSystem::mainModule)
    .Field("activeConfirmModule", &SkillSelectionSystem::activeConfirmModule)
    .Field("levelLables", &SkillSelectionSystem::levelLables)
    .Field("icons", &SkillSelectionSystem::icons)
    .Field("selectionTipBox", &SkillSelectionSystem::selectionTipBox)
    .Field("selectionTitle", &SkillSelectionSystem::selectionTitle)
    .Field("uiAnimator", &SkillSelectionSystem::uiAnimator)
    .Field("confirmButton", &SkillSelectionSystem::confirmButton)
    .Field("skipButton", &SkillSelectionSystem::skipButton)
    .Field("rerollButton", &SkillSelectionSystem::rerollButton)
    .Field("activeConfirmButton", &SkillSelectionSystem::activeConfirmButton)
    .Field("activeCancelButton", &SkillSelectionSystem::activeCancelButton)
    .Field("rerollCostLabel", &SkillSelectionSystem::rerollCostLabel)
    .Field("nextPageButton", &SkillSelectionSystem::nextPageButton)
    .Field("hideButtonHeight", &SkillSelectionSystem::hideButtonHeight)
    .Field("hideButtonHeightForFour", &SkillSelectionSystem::hideButtonHeightForFour)
    .Field("skillChestTemplate", &SkillSelectionSystem::skillChestTemplate)
    .Field("tokenChestTemplate", &SkillSelectionSystem::tokenChestTemplate)
    .Field("borderOffset", &SkillSelectionSystem::borderOffset);

Event<bool> SkillSelectionSystem::OnGamePaused;

namespace {

constexpr const char* kTable = "UI_Gameplay";
constexpr std::int32_t kCoinsForSkipping = 2;
// After so many draws of the same offer, there is taken to be no other.
constexpr int kMostRerollDraws = 32;
// A skill's icon leaves room for its level; a token's stands alone in the middle.
constexpr Vector2 kIconBesideLevel{20, -40}, kIconAlone{150, -40};
constexpr float RerollEntranceDuration = 0.25f, RerollEntranceFadeDuration = 0.12f,
                RerollEntranceStartScale = 0.65f;

REGISTER_HOOK(ProcessStage::Reset, "SkillSelectionSystem",
              [] { SkillSelectionSystem::OnGamePaused.Clear(); });

std::vector<Ref<SkillOptionUI>> CardsOf(const SceneObject& module) {
    const std::vector<SkillOptionUI*> cards = module.GetAllBelow<SkillOptionUI>(true);
    return {cards.begin(), cards.end()};
}

void PulseAround(SceneObject& frame, const SkillOptionUI& card) {
    frame.SetActive(true);
    frame.Transform().SetPosition(card.Transform().Position());
    frame.Transform().SetLocalScale(Vector3::One());
    ScaleTo(frame.Transform(), 0.97f, 0.5).SetEase(Ease::InOutSine).SetLoops(-1, LoopKind::BackAndForth);
}

std::int32_t ActiveSkillCapacity(const World& world) {
    return Ref(world.FindFirst<SkillInventorySystem>())->activeSkillCapacity;
}

bool HoldsTheSame(const SkillDataList& a, const SkillDataList& b) {
    return std::ranges::is_permutation(a, b);
}

}  // namespace

void FirstCard::SetRarity(std::int32_t rarity) {
    if (rarityColorController) rarityColorController->SetRarityByInt(rarity);
}

void SkillSelectionSystem::OnCreate() {
    mainSkillOptionSlots = CardsOf(*mainModule);
    activeSkillOptionSlots = CardsOf(*activeConfirmModule);
    const auto bind = [this](HideToggleState& toggle, SceneObject& module) {
        toggle.Bind(
            module,
            [this, &toggle] {
                SetSelectionInputGateLocked(toggle.IsPanelVisible());
                RefreshRerollButton();
            },
            [this] { RefreshRerollButton(); });
    };
    bind(mainHideToggleState, *mainModule);
    bind(activeConfirmHideToggleState, *activeConfirmModule);
    for (Graphic* graphic : selectionTipBox->GetAllBelow<Graphic>(true)) graphic->SetPointerTarget(false);
    SetRerollButtonVisible(false);
}

void SkillSelectionSystem::OnEnable() {
    const auto onClick = [this](const Ref<Button>& button, void (SkillSelectionSystem::*operation)()) {
        if (button) subscriptions_ += button->clicked.listeners.Subscribe(this, operation);
    };
    onClick(confirmButton, &SkillSelectionSystem::ConfirmSkillSelectionWithActiveCheck);
    onClick(skipButton, &SkillSelectionSystem::SkipSkillSelection);
    onClick(rerollButton, &SkillSelectionSystem::RerollCurrentSkillSelection);
    onClick(activeConfirmButton, &SkillSelectionSystem::ConfirmSkillSelection);
    onClick(activeCancelButton, &SkillSelectionSystem::CancelSkillSelection);
    onClick(nextPageButton, &SkillSelectionSystem::ShowNextPage);
    subscriptions_ += CoinManager::OnUpdateCoin.Subscribe(this, &SkillSelectionSystem::OnCoinUpdated);
    // The other texts are bound to their keys; this one has the names of two skills in it.
    subscriptions_ += Language::Shared().selectedLocaleChanged.Subscribe([this](const Locale*) {
        if (activeConfirmModule->IsActive()) ShowActiveConfirmDescription();
    });
}

void SkillSelectionSystem::OnDisable() {
    subscriptions_.Clear();
    rerollButtonEntranceSequence.Kill();
}

// ---- showing an offer

void SkillSelectionSystem::ShowSkillSelection(SkillSelectionRequest request) {
    const std::int32_t presentation = ++telemetryPresentation;
    telemetryChoice = nullptr;
    request_ = std::move(request);
    SkillBondCombatEffects::PrepareFarTreasureOffers(request_.options,
                                                     request_.seedContext ? &*request_.seedContext : nullptr);
    EnsurePanelShown(activeConfirmHideToggleState);
    CancelSkillSelection();
    if (FirstCard* back = mainModule->TryGetBelow<FirstCard>(true))
        back->SetRarity(
            std::ranges::max(request_.options, {}, [](const auto& data) { return data->Rarity; })->Rarity);

    const auto optionCount = static_cast<std::int32_t>(request_.options.size());
    const bool takesSeveral =
        request_.onAllSelected && request_.isCancelable && DragonSkillRuntime::TryConsumeGreatHaulForChest();
    currentMultiSelectionLimit =
        takesSeveral ? std::min(optionCount, kGreatHaulChoices + extraOptionCount_) : 0;
    skipButton->Object().SetActive((request_.isCancelable && !takesSeveral) || request_.canBeLeft);
    if (SceneObject* pay = skipButton->Object().FindChild("CoinTip")) pay->SetActive(!request_.canBeLeft);
    if (nextPageButton)
        nextPageButton->Object().SetActive(request_.options.size() > mainSkillOptionSlots.size());
    ShowTitle();
    firstShownOption_ = 0;
    ShowCards();

    mainHideToggleState.PrepareToggleEntrance();
    for (HideToggleState* toggle : {&mainHideToggleState, &activeConfirmHideToggleState})
        toggle->SetHeight(optionCount < 4 ? hideButtonHeight : hideButtonHeightForFour);
    uiAnimator->PlayOnPanelShow(optionCount, [this, presentation] { OnCardsSplit(presentation); });
    RefreshRerollButton();
}

std::size_t SkillSelectionSystem::ShownCardCount() const {
    return std::min(request_.options.size() - firstShownOption_, mainSkillOptionSlots.size());
}

// Fills the cards and stacks them in the middle, from where the animator deals them out.
void SkillSelectionSystem::ShowCards() {
    std::vector<RectTransform*> shown;
    for (std::size_t i = 0; i < mainSkillOptionSlots.size(); ++i) {
        SkillOptionUI& card = *mainSkillOptionSlots[i];
        card.Object().SetActive(i < ShownCardCount());
        if (i >= ShownCardCount()) continue;
        card.ConfigureSkillBondHintPanelPosition(i + 1 == ShownCardCount());
        levelLables.at(i)->SetActive(request_.isCancelable);
        icons.at(i)->Transform().MakeRect().SetAnchoredPosition(request_.isCancelable ? kIconBesideLevel
                                                                                      : kIconAlone);
        card.SetSkillData(
            *request_.options[firstShownOption_ + i], false,
            [this](SkillDataSO* data, SkillOptionUI& clicked) { OnOptionSelected(data, clicked); });
        shown.push_back(&card.Transform().MakeRect());
        shown.back()->SetAnchoredPosition({});
    }
    uiAnimator->SetOptionCards(shown, static_cast<std::int32_t>(shown.size()));
}

void SkillSelectionSystem::OnCardsSplit(std::int32_t presentation) {
    if (presentation != telemetryPresentation) return;
    SetSelectionInputGateLocked(true);
    mainHideToggleState.PlayToggleEntrance();
    // Whoever goes on clicking where the chest lay would decline or pay without having read the cards. Who
    // has rerolled them looks at them.
    const bool isRerolled = request_.seedContext && request_.seedContext->RerollIndex > 0;
    if (!request_.canBeLeft && !isRerolled)
        for (const Ref<Button>& button : {skipButton, rerollButton})
            if (button) button->TakeNoPressFor(kSecondsToRead);
    if (mainModule->IsActive())
        telemetryChoice = GameTelemetry::PresentSkills(
            request_.options, std::max(currentMultiSelectionLimit, 1),
            (request_.isCancelable && !IsMultipleChoice()) || request_.canBeLeft);
}

void SkillSelectionSystem::ShowNextPage() {
    if (request_.options.size() <= mainSkillOptionSlots.size()) return;
    ClearChoice();
    firstShownOption_ += mainSkillOptionSlots.size();
    if (firstShownOption_ >= request_.options.size()) firstShownOption_ = 0;
    ShowCards();
    // The frame goes where a card is when it is clicked, so no card may be clicked on its way.
    uiAnimator->mainCanvasGroup->SetInteractable(false);
    uiAnimator->PlayOptionSplit(static_cast<std::int32_t>(ShownCardCount()),
                                [this] { uiAnimator->mainCanvasGroup->SetInteractable(true); });
}

void SkillSelectionSystem::ShowHiddenCards() {
    for (HideToggleState* toggle : {&mainHideToggleState, &activeConfirmHideToggleState}) toggle->Show();
}

void SkillSelectionSystem::ShowTitle() {
    const bool hasToken = std::ranges::any_of(
        request_.options, [](const auto& data) { return SkillDataManager::IsToken(data.Get()); });
    if (IsMultipleChoice())
        LocalizationKit::SetLocalization(selectionTitle.Get(), kTable, "GreatHaulSelectionTitle",
                                         {currentMultiSelectionLimit});
    else
        LocalizationKit::SetLocalization(selectionTitle.Get(), kTable,
                                         hasToken ? "TokenSelectionTitle" : "SkillSelectionTitle");
}

// ---- choosing

void SkillSelectionSystem::OnOptionSelected(SkillDataSO*, SkillOptionUI& card) {
    const auto slot = static_cast<std::size_t>(std::ranges::find(mainSkillOptionSlots, Ref(card)) -
                                               mainSkillOptionSlots.begin());
    if (slot >= ShownCardCount()) return;
    const auto index = static_cast<int>(firstShownOption_ + slot);
    if (IsMultipleChoice())
        ToggleChoice(index);
    else
        chosen_ = {index};
    ShowTipBoxes();
}

void SkillSelectionSystem::ToggleChoice(int index) {
    if (chosen_.erase(index) == 0 && std::ssize(chosen_) < currentMultiSelectionLimit) chosen_.insert(index);
}

void SkillSelectionSystem::ShowTipBoxes() {
    for (const Ref<SceneObject>& copy : std::exchange(allSelectionTipBoxes, {}))
        if (copy) World().DestroyNow(*copy);
    KillTweens(selectionTipBox->Transform());
    selectionTipBox->SetActive(false);
    confirmButton->Object().SetActive(!chosen_.empty());
    for (const int index : chosen_) {
        SceneObject* frame = selectionTipBox.Get();
        if (index != *chosen_.begin())
            allSelectionTipBoxes.emplace_back(frame =
                                                  &Instantiate(*selectionTipBox, *selectionTipBox->Parent()));
        PulseAround(*frame, *mainSkillOptionSlots[static_cast<std::size_t>(index) - firstShownOption_]);
    }
}

void SkillSelectionSystem::ClearChoice() {
    chosen_.clear();
    replacements_.clear();
    ShowTipBoxes();
}

// ---- deciding

void SkillSelectionSystem::ConfirmSkillSelectionWithActiveCheck() {
    if (chosen_.empty()) return;
    if (IsMultipleChoice()) {
        FindReplacements();
        return ConfirmSkillSelection();
    }
    SkillDataSO& chosen = *request_.options[static_cast<std::size_t>(*chosen_.begin())];
    const SkillManager& skills = *Ref(SkillManager::Instance());
    GameLog::LogFormat("activeSkills: {0}", skills.ActiveSkills().size());
    if (chosen.SkillType == ESkillType::Active && !skills.ActiveSkills().empty() && !skills.HasSkill(&chosen))
        AskAboutActiveSkill(*skills.ActiveSkills().front()->SkillData(), chosen);
    else
        ConfirmSkillSelection();
}

void SkillSelectionSystem::FindReplacements() {
    replacements_.clear();
    std::vector<Ref<SkillDataSO>> held;
    for (const auto& skill : SkillManager::Instance()->ActiveSkills()) held.emplace_back(skill->SkillData());
    const auto capacity = static_cast<std::size_t>(ActiveSkillCapacity(World()));
    for (const int index : chosen_) {
        const Ref<SkillDataSO>& chosen = request_.options[static_cast<std::size_t>(index)];
        if (chosen->SkillType != ESkillType::Active || std::ranges::count(held, chosen) > 0) continue;
        if (held.size() >= capacity) {
            replacements_.emplace_back(held.front(), chosen);
            held.erase(held.begin());
        }
        held.push_back(chosen);
    }
}

void SkillSelectionSystem::AskAboutActiveSkill(SkillDataSO& owned, SkillDataSO& chosen) {
    GameLog::LogInfo("替换当前主动技能: " + owned.ID + " -> " + chosen.ID);
    EnsurePanelShown(activeConfirmHideToggleState);
    mainModule->SetActive(false);
    activeConfirmModule->SetActive(true);
    SetRerollButtonVisible(false);
    // It may have answered the question before this one.
    activeConfirmButton->TakeNoPressFor();
    activeSkillOptionSlots.at(0)->SetSkillData(owned, true, nullptr);
    activeSkillOptionSlots.at(1)->SetSkillData(chosen, true, nullptr);
    ShowActiveConfirmDescription();
}

void SkillSelectionSystem::ShowActiveConfirmDescription() {
    SceneObject* description = activeConfirmModule->FindPath("Description/Text_Description");
    const SkillDataSO* owned = activeSkillOptionSlots.at(0)->SkillData();
    const SkillDataSO* chosen = activeSkillOptionSlots.at(1)->SkillData();
    if (!description || !owned || !chosen) return;
    // A haul asks only about those that must go.
    const bool mustGo = IsMultipleChoice() ||
                        std::ssize(SkillManager::Instance()->ActiveSkills()) >= ActiveSkillCapacity(World());
    activeConfirmModule->FindChild("Plus")->SetActive(!mustGo);
    activeConfirmModule->FindChild("Becomes")->SetActive(mustGo);
    // Only one of those that she has stands there as a card, but all are named.
    std::string other;
    std::int32_t held = 0;
    for (const auto& skill : SkillManager::Instance()->ActiveSkills()) {
        ++held;
        if (skill->SkillData() != owned) other = SkillTexts::Name(*skill->SkillData());
    }
    LocalizationKit::SetLocalization(&description->Get<Label>(), kTable,
                                     mustGo ? "ActiveConfirmReplacement" : "ActiveConfirmDescription",
                                     {SkillTexts::Name(*owned), SkillTexts::Name(*chosen), held, other});
    Layouts::RebuildNow(*activeConfirmModule);
}

void SkillSelectionSystem::ConfirmSkillSelection() {
    if (chosen_.empty()) return;
    if (!replacements_.empty()) {
        const auto [held, successor] = replacements_.front();
        replacements_.erase(replacements_.begin());
        return AskAboutActiveSkill(*held, *successor);
    }
    if (IsMultipleChoice()) {
        SkillDataList taken;
        for (const int index : chosen_) taken.push_back(request_.options[static_cast<std::size_t>(index)]);
        return Close("select").onAllSelected(taken);
    }
    const Ref<SkillDataSO> chosen = request_.options[static_cast<std::size_t>(*chosen_.begin())];
    if (const auto onSelected = Close("select").onSelected) onSelected(chosen.Get());
}

void SkillSelectionSystem::SkipSkillSelection() {
    if (request_.options.empty()) return;
    ClearChoice();
    const SkillSelectionRequest skipped = Close("skip");
    if (CoinManager* coins = skipped.canBeLeft ? nullptr : CoinManager::TryGetExisting())
        coins->GetCoinWithAnimation(skipButton->Transform().Position(), kCoinsForSkipping);
    if (skipped.onSelected) skipped.onSelected(nullptr);
}

void SkillSelectionSystem::CancelSkillSelection() {
    EnsurePanelShown(mainHideToggleState);
    mainModule->SetActive(true);
    activeConfirmModule->SetActive(false);
    RefreshRerollButton();
    ClearChoice();
}

// The panel is idle before the asker hears the answer, so that he may ask again at once.
SkillSelectionRequest SkillSelectionSystem::Close(std::string_view action) {
    ++telemetryPresentation;
    EnsurePanelShown(mainHideToggleState);
    EnsurePanelShown(activeConfirmHideToggleState);
    mainModule->SetActive(false);
    activeConfirmModule->SetActive(false);
    SetRerollButtonVisible(false);
    GameTelemetry::ResolveChoice(std::exchange(telemetryChoice, nullptr), action,
                                 std::vector<int>(chosen_.begin(), chosen_.end()));
    ClearChoice();
    currentMultiSelectionLimit = 0;
    firstShownOption_ = 0;
    return std::exchange(request_, {});
}

void SkillSelectionSystem::EnsurePanelShown(HideToggleState& toggle) {
    toggle.ShowAtOnce();
    SetSelectionInputGateLocked(true);
}

// The manager is the locker, as it is for an opening chest, so that one unlock ends both.
void SkillSelectionSystem::SetSelectionInputGateLocked(bool isLocked) {
    const SkillUIManager* locker = SkillUIManager::TryGetExisting();
    if (isLocked)
        GameplayInputGate::LockAll(locker);
    else
        GameplayInputGate::UnlockAll(locker);
}

// ---- rerolling

// Counts the context on to the first draw that differs from the offer. Empty when there is none: then there
// is nothing to pay for.
SkillDataList SkillSelectionSystem::DrawReroll(LootChestSeedContext& context) const {
    const auto count = static_cast<std::int32_t>(request_.options.size());
    for (int draw = 0; draw < kMostRerollDraws; ++draw) {
        ++context.RerollIndex;
        SkillDataList options =
            request_.isCancelable
                ? SkillSpawnKit::GenerateDeterministicSkill(count, request_.rarities, &context)
                : SkillSpawnKit::GenerateDeterministicToken(count, &context);
        if (!HoldsTheSame(options, request_.options)) return options;
    }
    return {};
}

void SkillSelectionSystem::RerollCurrentSkillSelection() {
    MetaProgressRuntime* meta = MetaProgressRuntime::TryGetExisting();
    if (!request_.allowsReroll || IsMultipleChoice() || !request_.seedContext || !meta ||
        !meta->CanRerollLootSelection())
        return RefreshRerollButton();
    SkillSelectionRequest next = request_;
    next.options = DrawReroll(*next.seedContext);
    if (next.options.empty() || !meta->TryConsumeLootRerollCost()) return RefreshRerollButton();
    GameTelemetry::ResolveChoice(telemetryChoice, "reroll");
    ShowSkillSelection(std::move(next));
}

void SkillSelectionSystem::OnCoinUpdated(std::int32_t) {
    RefreshRerollButton();
}

void SkillSelectionSystem::RefreshRerollButton() {
    if (!rerollButton) return;
    MetaProgressRuntime* meta = MetaProgressRuntime::TryGetExisting();
    const bool isOfferShown = !request_.options.empty() && mainModule->IsActive() &&
                              mainHideToggleState.IsPanelVisible() && mainHideToggleState.IsOpenEyeShown();
    const bool isVisible = isOfferShown && request_.allowsReroll && !IsMultipleChoice() && meta &&
                           meta->CanRerollLootSelection();
    SetRerollButtonVisible(isVisible);
    if (!isVisible) return;
    const std::int32_t cost = meta->GetLootRerollCost();
    const CoinManager* coins = CoinManager::TryGetExisting();
    const bool isAffordable = coins && coins->CheckCoin(cost);
    LocalizationKit::SetLocalization(rerollCostLabel.Get(), kTable,
                                     isAffordable ? "LootRerollCost" : "LootRerollTooDear", {cost});
    rerollButton->SetInteractable(isAffordable);
}

void SkillSelectionSystem::SetRerollButtonVisible(bool isVisible) {
    if (!rerollButton || rerollButton->Object().IsActiveSelf() == isVisible) return;
    rerollButtonEntranceSequence.Kill();
    ResetRerollButtonLook();
    rerollButton->Object().SetActive(isVisible);
    if (!isVisible) return;
    CanvasGroup& group = rerollButton->Get<CanvasGroup>();
    group.SetAlpha(0);
    group.SetInteractable(false);
    group.SetBlocksPointer(false);
    rerollButton->Transform().SetLocalScale(Vector3::One() * RerollEntranceStartScale);
    rerollButtonEntranceSequence =
        Sequence()
            .Append(ScaleTo(rerollButton->Transform(), 1.0f, RerollEntranceDuration).SetEase(Ease::OutBack))
            .Join(FadeTo(group, 1, RerollEntranceFadeDuration).SetEase(Ease::OutQuad))
            .SetUnscaled()
            .SetTarget(*this)
            .OnComplete([this] { ResetRerollButtonLook(); });
}

void SkillSelectionSystem::ResetRerollButtonLook() {
    rerollButton->Transform().SetLocalScale(Vector3::One());
    CanvasGroup& group = rerollButton->Object().GetOrAdd<CanvasGroup>();
    group.SetAlpha(1);
    group.SetInteractable(true);
    group.SetBlocksPointer(true);
}

}  // namespace game
