// The three choices of the teleporter's window. One that has become invalid is mended, never refused; only a
// locked land may stay chosen, to be looked at.

#include "camp/rescue/in_run_event_persistence.h"
#include "catalog/black_board/game_black_board.h"
#include "core/language/localization_kit.h"
#include "engine/base/text.h"
#include "engine/content/assets.h"
#include "engine/language/localized_text.h"
#include "engine/registry/records.h"
#include "engine/render/material.h"
#include "engine/render/sprite.h"
#include "engine/storage/preferences.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "presentation/audio/audio_manager.h"
#include "run/modes/difficulty_manager.h"
#include "run/modes/game_mode_unlock_progress.h"
#include "run/setup/custom_difficulty_selection_panel.h"
#include "run/setup/teleport_hints.h"
#include "run/setup/teleport_panel.h"
#include "run/setup/teleport_ui_localization.h"
#include "ui/tooltips/tooltip_layout.h"

namespace game {
namespace {

using Option = TeleportPanel::Option;

constexpr float PAGE_TURN_DURATION = 0.2f, MODE_SELECT_DURATION = 0.18f;
constexpr float kChosenModeScale = 1.04f, kLockedLabelX = 22.5f;
constexpr std::int32_t kLastDescribedTier = 15;
constexpr Color kCream{1, 0.973f, 0.906f, 1}, kInk{0, 0, 0, 1}, kLockedInk{0.45f, 0.45f, 0.45f, 1},
    kLockedPlate{0.82f, 0.82f, 0.82f, 1};

// The plain text is shown when there is no key.
void SetOptionText(Label* label, const std::string& key, TextArguments arguments = {},
                   std::string_view plain = {}) {
    if (!label) return;
    label->SetColor(kInk);
    // An empty key means the text is already final and is shown as it stands. With a key, the
    // plain text is not read in this function at all, so a caller that sets both gets the
    // localized one.
    if (key.empty()) return TooltipTextBinding::SetResolved(label, plain);
    LocalizationKit::SetLocalization(label, std::string(TeleportPanel::TeleportLocalizationTable), key,
                                     std::move(arguments));
    label->Get<LocalizedText>().SetEnabled(true);
}

void ShowName(Label* label, const Option& option) {
    SetOptionText(label, option.NameLocalizationKey, option.NameLocalizationArguments, option.Name);
}

// Besides setting the text, this resets the scroll above the label, so a new description does not
// open at the position where the last one was left.
void ShowDescription(Label* label, const Option& option) {
    SetOptionText(label, option.DescriptionLocalizationKey, option.DescriptionLocalizationArguments,
                  option.Description);
    ModeDescriptionScroll::ResetAbove(label);
}

void SetShown(SceneObject* part, bool isShown) {
    if (part) part->SetActive(isShown);
}

// This overload takes a component and switches the whole object that carries it, not the component
// alone. The one above takes the object itself, which suits the result of FindChild; both do
// nothing on null.
template <class T>
void SetShown(const Ref<T>& part, bool isShown) {
    if (part) part->Object().SetActive(isShown);
}

// Dark on the gold of the chosen land, and light with an outline elsewhere.
void InkName(Label& name, bool isOnGold) {
    name.SetColor(isOnGold ? kInk : kCream);
    name.SetMaterial(isOnGold ? nullptr : Load<Material>("Materials/TextOutlined"));
}

template <class T>
std::int32_t CountOf(const std::vector<T>& options) {
    return static_cast<std::int32_t>(options.size());
}

// An empty list gives 0, which is then no valid position. Callers must still test for emptiness
// before they index with the result.
template <class T>
std::int32_t ClampIndex(std::int32_t index, const std::vector<T>& options) {
    return std::clamp(index, 0, std::max(0, CountOf(options) - 1));
}

template <class T, class Test>
std::optional<std::int32_t> IndexOf(const std::vector<T>& options, Test test) {
    const auto found = std::ranges::find_if(options, test);
    return found == options.end() ? std::nullopt
                                  : std::optional(static_cast<std::int32_t>(found - options.begin()));
}

// The sign of % follows the left operand in C++, so count is added before the second %. With 4
// entries, -1 becomes -1, then 3, and stays 3; 4 becomes 0. A count below 1 gives 0 and avoids
// dividing by zero.
std::int32_t WrapIndex(std::int32_t index, std::int32_t count) {
    return count < 1 ? 0 : (index % count + count) % count;
}

Option Named(const std::string& keyStem) {
    return {.NameLocalizationKey = keyStem + "Name", .DescriptionLocalizationKey = keyStem + "Description"};
}

TeleportPanel::TeleportModeOption DefaultModeOption(EGameMode mode) {
    Option option = Named("Mode" + EnumName(mode));
    if (mode == EGameMode::Standard) option.Description = "无特殊效果。";
    if (mode == EGameMode::NoConnector) option.Description = "该模式下没有连接器。";
    return {option, mode};
}

// Without a game board the answer is 0, so no tier above zero counts as unlocked.
std::int32_t HighestUnlockedTier() {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    return board ? board->GetMaxUnlockedLinearTierIndex() : 0;
}

void PlayPageTurnSound() {
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_Setting_TurnPage);
}

}  // namespace

// ---- what is offered

void TeleportPanel::SetSceneOptions(std::vector<TeleportSceneOption> options) {
    // The flag must be taken before the list is moved away. An empty list clears it, which hands
    // the choice back to PrepareOptions; until that runs, no lands are offered.
    hasCustomSceneOptions_ = !options.empty();
    sceneOptions_ = std::move(options);
    currentSceneIndex_ = ClampIndex(currentSceneIndex_, sceneOptions_);
}

void TeleportPanel::SetModeOptions(std::vector<TeleportModeOption> options) {
    hasCustomModeOptions_ = !options.empty();
    modeOptions_ = std::move(options);
    currentModeIndex_ = ClampIndex(currentModeIndex_, modeOptions_);
}

// No flag is kept here, unlike for lands and modes. PrepareOptions rebuilds the difficulties on
// each call, so a list given here lasts only until then.
void TeleportPanel::SetDifficultyOptions(std::vector<TeleportDifficultyOption> options) {
    difficultyOptions_ = std::move(options);
    currentDifficultyIndex_ = ClampIndex(currentDifficultyIndex_, difficultyOptions_);
}

// Fills in the built-in lands and modes unless the caller gave its own, and rebuilds the
// difficulties either way. That rebuild stands before the early return for custom modes, which
// would otherwise skip it.
void TeleportPanel::PrepareOptions() {
    if (!hasCustomSceneOptions_) {
        sceneOptions_.clear();
        for (const std::string_view scene : SceneUnlockProgress::SceneIdsInOrderOfShow) {
            const std::string id(scene);
            sceneOptions_.push_back({Named("Scene" + id), id});
        }
    }
    RebuildDifficultyOptions();
    if (hasCustomModeOptions_) return;
    modeOptions_.clear();
    // There are no more modes than buttons to show them: with three buttons the list ends at
    // Survivor and Pure is left out. With no buttons at all, all four are offered.
    for (const EGameMode mode :
         {EGameMode::Standard, EGameMode::NoConnector, EGameMode::Survivor, EGameMode::Pure})
        if (modeButtons_.empty() || modeOptions_.size() < modeButtons_.size())
            modeOptions_.push_back(DefaultModeOption(mode));
}

// The order matters to other methods. Tier n sits at position n, starting with tier 0, and the
// custom entry comes last, where RestoreChoices looks for it. Without a profile only tier 0 and
// the custom entry remain.
void TeleportPanel::RebuildDifficultyOptions() {
    difficultyOptions_ = {{{.NameLocalizationKey = "DifficultyZeroName"}, "Difficulty_0"}};
    const std::int32_t highest =
        currentDifficultyProfile_ ? currentDifficultyProfile_->GetMaxLinearTierIndex() : 0;
    for (std::int32_t tier = 1; tier <= highest; ++tier) {
        // Locked tiers are listed too, so that paging can stop in front of them. Tiers above 15
        // get an empty description key, which makes RefreshDifficulty show the bare name: 15 has a
        // description, 16 has none.
        const Option option{.NameLocalizationKey = "DifficultyFormat",
                            .DescriptionLocalizationKey =
                                tier <= kLastDescribedTier ? Format("Difficulty{0}Description", tier) : "",
                            .NameLocalizationArguments = {tier},
                            .IsUnlocked = tier <= HighestUnlockedTier()};
        difficultyOptions_.push_back({option, Format("Difficulty_{0}", tier), tier});
    }
    // Without a board the custom entry is still listed, but locked. It carries tier 0 like the
    // first entry, so code that must tell the two apart has to ask IsCustom and not the tier.
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    const Option custom{.Name = "自定义难度",
                        .NameLocalizationKey = "CustomDifficultyName",
                        .IsUnlocked = board && board->GetCustomModeUnlocked()};
    difficultyOptions_.push_back({custom, "CustomDifficulty", 0, true});
}

// Reads the saved custom rules and fits them to the current profile before they replace the state
// in use. The profile must therefore be set first; without one, the rules are taken over as they
// were read.
void TeleportPanel::LoadCustomDifficulty() {
    std::vector<DifficultyModifierSelection> chosen;
    try {
        if (auto stored = RecordFromJson<DifficultySelectionState>(
                Preferences::Shared().GetText(CustomDifficultyPreferenceKey)))
            chosen = std::move(stored->SelectedModifiers);
    } catch (const Error& failure) {
        // Only an argument error is treated as unreadable text and answered with an empty set;
        // other errors go on to the caller. Since chosen is filled only after a successful read,
        // it is still empty here.
        if (!failure.Is(ErrorKind::Argument)) throw;
        GameLog::LogWarning("[TeleportPanel] 自定义难度偏好无法读取，使用空组合。");
    }
    if (const Profile& profile = currentDifficultyProfile_) {
        // Rules the profile does not know are dropped first. The loop below relies on this, as it
        // dereferences GetCustomModifier without a check.
        std::erase_if(chosen, [&](const auto& modifier) {
            return !profile->GetCustomModifier(modifier.GetSelectionKey());
        });
        // A saved level may lie outside what the profile allows. With a MaxLevel of 3, a stored 5
        // becomes 3 and a stored -1 becomes 0.
        for (DifficultyModifierSelection& modifier : chosen)
            modifier.Level =
                Clamp(modifier.Level, 0, profile->GetCustomModifier(modifier.GetSelectionKey())->MaxLevel);
    }
    customDifficultySelectionState_.SelectedModifiers = std::move(chosen);
}

// Turns the saved preferences into positions in the option lists, so the lists must be filled
// before. The lock test for lands also reads modeUnlockProgress_, which has to be loaded by then.
// Nothing is written back here.
void TeleportPanel::RestoreChoices() {
    const Preferences& stored = Preferences::Shared();
    const std::string sceneId = stored.GetText(ScenePreferenceKey, "Forest");
    // Three steps down: the saved land if it is open, else the first open one, else position 0. A
    // locked land can be looked at while the panel is in use, but it is not restored while another
    // is open.
    currentSceneIndex_ =
        IndexOf(sceneOptions_, [&](const auto& scene) {
            return scene.Id == sceneId && IsUnlocked(scene);
        }).value_or(IndexOf(sceneOptions_, [&](const auto& scene) { return IsUnlocked(scene); }).value_or(0));

    // The saved tier is held to what is unlocked now: a stored 7 with 5 as the highest unlocked
    // tier gives 5. The search below takes the first match, so tier 0 finds the plain entry and
    // not the custom one, which also has tier 0.
    const std::int32_t tier = Clamp(stored.GetInt(DifficultyTierPreferenceKey), 0, HighestUnlockedTier());
    currentDifficultyIndex_ = stored.GetInt(DifficultyModePreferenceKey) == 1
                                  ? CountOf(difficultyOptions_) - 1
                                  : IndexOf(difficultyOptions_, [&](const auto& option) {
                                        return option.TierIndex == tier;
                                    }).value_or(tier);

    // The stored number is cast without a check. A value that matches no offered mode ends at
    // position 0, and whether the mode is unlocked is left to RefreshMode.
    const auto mode = static_cast<EGameMode>(stored.GetInt(ModePreferenceKey));
    currentModeIndex_ =
        IndexOf(modeOptions_, [&](const auto& option) { return option.GameMode == mode; }).value_or(0);
}

// ---- the land

bool TeleportPanel::IsUnlocked(const TeleportSceneOption& option) const {
    // Both must agree: the flag on the option, which the caller may set, and the saved progress
    // for that land.
    return option.IsUnlocked && modeUnlockProgress_.IsSceneUnlocked(option.Id);
}

bool TeleportPanel::IsChosenSceneLocked() const {
    return !sceneOptions_.empty() && !IsUnlocked(sceneOptions_[currentSceneIndex_]);
}

// Redraws all that depends on the chosen land. A locked land keeps its place and its name, and
// only the description is replaced by the way to open it; the mode and the difficulty are moved to
// an open entry instead.
void TeleportPanel::RefreshScene() {
    currentSceneIndex_ = ClampIndex(currentSceneIndex_, sceneOptions_);
    // An empty list yields a default option, so the steps below can run without further tests and
    // simply clear the texts.
    const TeleportSceneOption scene =
        sceneOptions_.empty() ? TeleportSceneOption() : sceneOptions_[currentSceneIndex_];
    if (sceneTitleText_)
        sceneTitleText_->SetCharacterSpacing(LocalizationKit::GetCharacterSpacing(defaultSceneTitleSpacing_));
    RefreshSceneCards();
    SetShown(unlockEffectText_, false);
    // Previews are matched to the land by object name, ignoring case, and the others are switched
    // off. When there are cards, RefreshSceneCards has already hidden the root above them.
    for (int index = 0; scenePreviewRoot_ && index < scenePreviewRoot_->ChildCount(); ++index)
        scenePreviewRoot_->Child(index).SetActive(
            EqualsIgnoringCase(scenePreviewRoot_->Child(index).Name(), scene.Id));
    SetShown(sceneLockedOverlay_.Get(), IsChosenSceneLocked());

    ShowName(sceneTitleText_.Get(), scene);
    // The hint depends on whether AltarRestorer has been rescued: before that the player is told
    // the restorer is needed, afterwards to pay a visit.
    const auto lockedText = [] {
        return Option{.DescriptionLocalizationKey = InRunEventPersistence::IsNpcRescued("AltarRestorer")
                                                        ? "SceneLocked_VisitRestorer"
                                                        : "SceneLocked_NeedRestorer"};
    };
    ShowDescription(sceneDescText_.Get(), IsChosenSceneLocked() ? lockedText() : Option(scene));
    // Arrows and cards exclude each other. With cards, or with a single land, there is nothing to
    // page through.
    for (const Ref<Button>& arrow : {scenePrevButton_, sceneNextButton_})
        SetShown(arrow, sceneOptions_.size() > 1 && !sceneCardsRoot_);
    RefreshScenePageDots();
    // Raised on each refresh, also when the land is the same as before or is locked, so listeners
    // must not take it as proof of a change or of an open land.
    if (!sceneOptions_.empty()) OnSceneChanged.Raise(currentSceneIndex_, scene);
}

void TeleportPanel::RefreshSceneCards() {
    if (!sceneCardsRoot_) return;
    SetShown(scenePreviewRoot_.Get(), false);
    for (int child = 0; child < sceneCardsRoot_->ChildCount(); ++child) {
        SceneObject& card = sceneCardsRoot_->Child(child);
        // Cards are tied to lands by name, here with case respected. A card without a land is
        // hidden, and its empty index never equals the current one, so it can be neither selected
        // nor ticked.
        const auto index = IndexOf(sceneOptions_, [&](const auto& scene) { return scene.Id == card.Name(); });
        card.SetActive(index.has_value());
        card.Get<TeleportSceneCardHover>().SetSelected(index == currentSceneIndex_);
        const bool isOpen = index && IsUnlocked(sceneOptions_[*index]);
        // A tick would promise that the run can begin there.
        const bool isTicked = index == currentSceneIndex_ && isOpen;
        for (const char* part : {"SelectionMark", "ChosenCard"}) SetShown(card.FindChild(part), isTicked);
        if (SceneObject* name = card.FindChild("Name")) InkName(name->Get<Label>(), isTicked);
        SetShown(card.FindChild("Locked"), index && !isOpen);
    }
}

void TeleportPanel::RefreshScenePageDots() {
    if (!scenePageDotsRoot_) return;
    scenePageDotsRoot_->SetActive(!sceneCardsRoot_);
    // The running tween is finished first, so a dot that was still growing does not stay small
    // when the choice moves on to another.
    scenePageDotTween_.Complete();
    for (int index = 0; Image * dot : scenePageDotsRoot_->GetAllBelow<Image>(true)) {
        dot->Object().SetActive(index < CountOf(sceneOptions_));
        // The index is advanced inside this test, after the line above has used it, and so moves
        // on even when the sprite is missing. In that case the dot keeps the sprite it has.
        if (const Ref<Sprite>& sprite =
                index++ == currentSceneIndex_ ? scenePageDotSelectedSprite : scenePageDotNormalSprite)
            dot->SetSprite(sprite);
    }
}

// The index is not checked, so callers must pass a valid one. A locked land is saved as well;
// RestoreChoices decides at the next restore whether it may be used.
void TeleportPanel::ChooseScene(std::int32_t index) {
    currentSceneIndex_ = index;
    Preferences::Shared().SetText(ScenePreferenceKey, sceneOptions_[index].Id);
    Preferences::Shared().Flush();
    RefreshScene();
    RefreshConfirmState();
    PlayPageTurnSound();
}

void TeleportPanel::SelectSceneCard(const std::string& id) {
    const auto index = IndexOf(sceneOptions_, [&](const auto& scene) { return scene.Id == id; });
    // Clicks are ignored while the panel is closed, for an unknown id and for the land already
    // chosen, which spares a save and a sound. There is no lock test, since a locked land may be
    // looked at.
    if (isOpen_ && index && index != currentSceneIndex_) ChooseScene(*index);
}

void TeleportPanel::TurnScenePage(std::int32_t direction) {
    if (sceneOptions_.size() < 2) return;
    // Paging runs in a circle: with 4 lands, forward from 3 leads to 0 and back from 0 leads to 3.
    ChooseScene(WrapIndex(currentSceneIndex_ + direction, CountOf(sceneOptions_)));
    for (const Ref<SceneObject>& area : {sceneRect_, sceneDescriptionRect_})
        Spring(area.Get(), 1, PAGE_TURN_DURATION);
    // The dot is animated only after ChooseScene, because the refresh inside it completes the dot
    // tween and would end a new one at once. Hidden dots, or fewer dots than lands, skip the
    // animation.
    if (!scenePageDotsRoot_ || !scenePageDotsRoot_->IsActive() ||
        currentSceneIndex_ >= scenePageDotsRoot_->ChildCount())
        return;
    class Transform& dot = scenePageDotsRoot_->Child(currentSceneIndex_).Transform();
    dot.SetLocalScale({0.72f, 0.72f, 0.72f});
    scenePageDotTween_ = ScaleTo(dot, 1, 0.16).SetEase(Ease::OutCubic).SetUnscaled();
}

// ---- the mode

bool TeleportPanel::IsUnlocked(const TeleportModeOption& option) const {
    return modeUnlockProgress_.IsUnlocked(option.GameMode, option.IsUnlocked);
}

EGameMode TeleportPanel::ChosenMode() const {
    return modeOptions_.empty() ? EGameMode::Standard : modeOptions_[currentModeIndex_].GameMode;
}

void TeleportPanel::RefreshMode() {
    // Progress is read anew on each refresh, since the lock tests and the unread dots below all
    // use this copy.
    modeUnlockProgress_ = GameModeUnlockProgress::Load();
    if (modeOptions_.empty()) return ShowDescription(modeDescText_.Get(), {});
    currentModeIndex_ = ClampIndex(currentModeIndex_, modeOptions_);
    // A locked mode gives way to the first open one. If none is open the choice stays, and
    // RefreshModeButton then draws it as locked. The saved preference is not touched, as only a
    // click writes it.
    if (!IsUnlocked(modeOptions_[currentModeIndex_]))
        currentModeIndex_ = IndexOf(modeOptions_, [&](const auto& mode) {
                                return IsUnlocked(mode);
                            }).value_or(currentModeIndex_);
    for (std::int32_t index = 0; index < CountOf(modeButtons_); ++index) {
        SetShown(modeButtons_[index].button, index < CountOf(modeOptions_));
        if (index < CountOf(modeOptions_))
            RefreshModeButton(modeButtons_[index], modeOptions_[index], index == currentModeIndex_);
    }
    TeleportModeOption chosen = modeOptions_[currentModeIndex_];
    // This description has a gap for the text of a weapon skill, which is fetched here. It is
    // filled in on a copy, so the stored option keeps its own arguments.
    if (chosen.DescriptionLocalizationKey == "ModeSurvivorDescription")
        chosen.DescriptionLocalizationArguments = {
            LocalizationKit::GetLocalizedText("WeaponSkill", "S_PocketDimension_Desc")};
    ShowDescription(modeDescText_.Get(), chosen);
    OnModeChanged.Raise(currentModeIndex_, chosen);
}

void TeleportPanel::RefreshModeButton(ModeButton& parts, const TeleportModeOption& option, bool isChosen) {
    const bool isOpen = IsUnlocked(option);
    // Being locked outweighs being chosen: such a button gets no tick, no selected sprite and no
    // larger scale.
    isChosen &= isOpen;
    Button& button = *parts.button;
    button.SetInteractable(isOpen);
    // The chosen button gets its look from the override sprite set below, and a locked one from
    // the grey plate, so sprite swapping is left to open buttons that are not chosen.
    button.SetTransition(isOpen && !isChosen ? LookTransition::SpriteSwap : LookTransition::None);
    SetShown(button.Object().FindChild("Lock"), !isOpen);
    SetShown(button.Object().FindChild("Tick"), isChosen);
    SetShown(parts.unlockDot.Get(), isOpen && modeUnlockProgress_.IsUnread(option.GameMode));
    const std::int32_t wave = GameModeUnlockProgress::RequiredWave(option.GameMode);
    // The hint is emptied for open modes and for those without a required wave. The best round so
    // far is added only to a hint that exists: a mode needing wave 20 with a best of 12 gives two
    // lines.
    parts.unlockHint =
        !isOpen && wave >= 1 ? TeleportUILocalization::Get("ModeUnlockEndlessHint", "", {wave}) : "";
    if (const std::int32_t best = modeUnlockProgress_.HighestClearedEndlessWave();
        best > 0 && !parts.unlockHint.empty())
        parts.unlockHint += "\n" + TeleportUILocalization::Get("ModeUnlockBestRound", "", {best});
    if (auto* plate = dynamic_cast<Image*>(button.TargetGraphic())) {
        plate->SetOverrideSprite(isChosen ? modeSelectedSprite : nullptr);
        plate->SetColor(isOpen ? Color::White() : kLockedPlate);
    }
    if (parts.label) {
        RectTransform& rect = parts.label->Transform().MakeRect();
        rect.SetAnchoredPosition({isOpen ? 0 : kLockedLabelX, rect.AnchoredPosition().y});
        SetOptionText(parts.label.Get(), option.NameLocalizationKey, option.NameLocalizationArguments,
                      option.Name.empty() ? EnumName(option.GameMode) : option.Name);
    }
    // A spring left from an earlier click would go on writing the scale and undo the value set
    // below, so it is stopped first.
    KillTweens(button.Transform());
    button.Transform().SetLocalScale(Vector3{1, 1, 1} * (isChosen ? kChosenModeScale : 1));
}

void TeleportPanel::OnModeClicked(std::int32_t index) {
    modeUnlockProgress_ = GameModeUnlockProgress::Load();
    if (index < 0 || index >= CountOf(modeOptions_) || !IsUnlocked(modeOptions_[index])) return;
    // Only a real change is saved. The steps after this run on each valid click, so clicking the
    // chosen mode again still marks it as seen.
    if (std::exchange(currentModeIndex_, index) != index) {
        Preferences::Shared().SetInt(ModePreferenceKey, static_cast<std::int32_t>(ChosenMode()));
        Preferences::Shared().Flush();
    }
    // This must come before RefreshMode, which loads the progress again and decides from it
    // whether the unread dot is shown.
    GameModeUnlockProgress::MarkSeen(ChosenMode());
    RefreshMode();
    RefreshConfirmState();
    // The spring starts after the refresh, because RefreshModeButton kills the tweens of the
    // button.
    if (index < CountOf(modeButtons_))
        Spring(&modeButtons_[index].button->Object(), kChosenModeScale, MODE_SELECT_DURATION);
}

// ---- the difficulty

std::int32_t TeleportPanel::ResolveDifficultyPage(std::int32_t index, std::int32_t direction,
                                                  std::span<const TeleportDifficultyOption> options) {
    // Returning the index unchanged means that no move is possible; callers compare the two. Only
    // the sign of direction counts, so one call moves by one entry at most.
    const auto count = static_cast<std::int32_t>(options.size());
    if (index < 0 || index >= count || count < 2 || direction == 0) return index;
    const std::int32_t next = index + (direction < 0 ? -1 : 1), target = WrapIndex(next, count);
    // Going round the end needs each entry unlocked and a custom one among them. With tiers 0 to 3
    // and custom, forward from 4 gives next 5 and target 0, allowed only if all five are open. If
    // tier 3 is locked, forward from 2 stays at 2.
    const bool wraps = std::ranges::all_of(options, &Option::IsUnlocked) &&
                       std::ranges::any_of(options, &TeleportDifficultyOption::IsCustom);
    return (target == next || wraps) && options[target].IsUnlocked ? target : index;
}

void TeleportPanel::RefreshDifficulty() {
    currentDifficultyIndex_ = ClampIndex(currentDifficultyIndex_, difficultyOptions_);
    const bool hasOptions = !difficultyOptions_.empty();
    // A locked choice falls back to the last unlocked entry that is not custom, as later matches
    // overwrite earlier ones. With tiers 0 to 4 open this is 4; with none open it is 0.
    if (hasOptions && !difficultyOptions_[currentDifficultyIndex_].IsUnlocked) {
        currentDifficultyIndex_ = 0;
        for (std::int32_t index = 0; index < CountOf(difficultyOptions_); ++index)
            if (difficultyOptions_[index].IsUnlocked && !difficultyOptions_[index].IsCustom)
                currentDifficultyIndex_ = index;
    }
    const TeleportDifficultyOption option =
        hasOptions ? difficultyOptions_[currentDifficultyIndex_] : TeleportDifficultyOption();
    SetShown(difficultyButton_, option.IsCustom);
    SetShown(difficultyText_, !option.IsCustom);
    SetShown(difficultyLockImage_, hasOptions);
    if (difficultyBackground_) difficultyBackground_->SetEnabled(!option.IsCustom);
    if (difficultyButton_) difficultyButton_->SetInteractable(option.IsCustom && option.IsUnlocked);

    Label* text = (option.IsCustom ? difficultyButtonText_ : difficultyText_).Get();
    // Custom, tier 0 and tiers without a description key show their name alone. The others show
    // their number together with the localized description.
    if (option.IsCustom || option.TierIndex == 0 || option.DescriptionLocalizationKey.empty())
        ShowName(text, option);
    else
        SetOptionText(text, "DifficultyWithModifierFormat",
                      {option.TierIndex,
                       TeleportUILocalization::Get(option.DescriptionLocalizationKey, option.Description)});
    // SetOptionText paints the label in normal ink, so the grey for a locked entry has to be set
    // after it.
    if (text && !option.IsUnlocked) text->SetColor(kLockedInk);

    for (const auto& [arrow, direction] :
         {std::pair(difficultyPrevButton_, -1), {difficultyNextButton_, 1}}) {
        SetShown(arrow, difficultyOptions_.size() > 1);
        // The arrows ask the same function that TurnDifficultyPage uses, so an arrow is active
        // exactly when a click would move.
        if (arrow)
            arrow->SetInteractable(ResolveDifficultyPage(currentDifficultyIndex_, direction,
                                                         difficultyOptions_) != currentDifficultyIndex_);
    }
    if (!hasOptions) return;
    // Showing a tier counts as having seen it, and the stored value only rises. It is written
    // before the mark is refreshed: with 6 unlocked and 4 seen, showing 5 leaves the mark on, and
    // showing 6 removes it.
    if (Preferences& stored = Preferences::Shared();
        option.TierIndex > stored.GetInt(SeenDifficultyTierPreferenceKey)) {
        stored.SetInt(SeenDifficultyTierPreferenceKey, option.TierIndex);
        stored.Flush();
    }
    SetShown(newDifficultyMark_.Get(), HasNewDifficulty());
    RefreshDifficultyReward();
    OnDifficultyChanged.Raise(currentDifficultyIndex_, option);
}

bool TeleportPanel::HasNewDifficulty() const {
    return HighestUnlockedTier() > Preferences::Shared().GetInt(SeenDifficultyTierPreferenceKey);
}

void TeleportPanel::RefreshDifficultyReward() {
    if (!difficultyRewardText_ || difficultyOptions_.empty()) return;
    const TeleportDifficultyOption& option = difficultyOptions_[currentDifficultyIndex_];
    // A plain tier is its own reward level. For custom rules the level comes from a snapshot if a
    // manager exists; otherwise the modifier levels are added up, with negative ones as 0, so 2, 0
    // and 3 on tier 0 give 5.
    std::int32_t level = option.TierIndex;
    if (DifficultyManager* difficulty = DifficultyManager::TryGetExisting(); difficulty && option.IsCustom) {
        const RunDifficultySnapshot snapshot = difficulty->BuildSnapshot(&customDifficultySelectionState_);
        level = DifficultyRewardRules::GetLevel(&snapshot);
    } else if (option.IsCustom) {
        for (const DifficultyModifierSelection& modifier : customDifficultySelectionState_.SelectedModifiers)
            level += std::max(0, modifier.Level);
    }
    TooltipTextBinding::SetResolved(difficultyRewardText_.Get(),
                                    Format("X{0:0.0}", DifficultyRewardRules::GetCrystalMultiplier(level)));
}

void TeleportPanel::TurnDifficultyPage(std::int32_t direction) {
    const std::int32_t target = ResolveDifficultyPage(currentDifficultyIndex_, direction, difficultyOptions_);
    // When paging is refused, target equals the old index and nothing is saved, redrawn or played.
    // This also covers an empty list, which the next line could not index.
    if (std::exchange(currentDifficultyIndex_, target) == target) return;
    SaveDifficultyPreference(difficultyOptions_[target].IsCustom, difficultyOptions_[target].TierIndex);
    RefreshDifficulty();
    RefreshConfirmState();
    Spring(difficultyRect_.Get(), 1, PAGE_TURN_DURATION);
    PlayPageTurnSound();
}

// Rules at level 0 count as not chosen, so a list of zeros is the same as an empty one. Outside
// the custom entry the answer is false.
bool TeleportPanel::LacksCustomRules() const {
    return !difficultyOptions_.empty() && difficultyOptions_[currentDifficultyIndex_].IsCustom &&
           std::ranges::none_of(customDifficultySelectionState_.SelectedModifiers,
                                [](const auto& modifier) { return modifier.Level > 0; });
}

void TeleportPanel::OnCustomDifficultyClicked() {
    if (!currentDifficultyProfile_ || difficultyOptions_.empty()) return;
    if (const auto& option = difficultyOptions_[currentDifficultyIndex_];
        !option.IsCustom || !option.IsUnlocked)
        return;
    // This test stands before the input is switched off; otherwise a missing window would leave
    // the main panel without input and with nothing to give it back.
    if (!customDifficultySelectionPanel)
        return GameLog::LogError("[TeleportPanel] 未配置 CustomDifficultySelectionPanel 预制体引用。");
    hasSeenCustomRules_ = true;
    SetMainPanelInput(false);
    // The selection passed in is not used, since changed has already stored it. What is left is to
    // give the input back and redraw what depends on the rules.
    const auto confirmed = [this](const DifficultySelectionState&) {
        SetMainPanelInput(true);
        RefreshDifficulty();
        RefreshConfirmState();
    };
    // Each reported change is taken over and saved at once, without waiting for confirmation. The
    // cancel callback below only returns the input and reverts nothing.
    const auto changed = [this](const DifficultySelectionState& selection) {
        customDifficultySelectionState_.SelectedModifiers = selection.SelectedModifiers;
        RefreshDifficultyReward();
        Preferences::Shared().SetText(CustomDifficultyPreferenceKey,
                                      RecordToJson(customDifficultySelectionState_));
        Preferences::Shared().Flush();
    };
    // The window receives a pointer to this panel's own state, and the callbacks hold this, so the
    // panel must live for as long as the window may use them.
    customDifficultySelectionPanel->Open(
        currentDifficultyProfile_.get(), &customDifficultySelectionState_, confirmed,
        [this] { SetMainPanelInput(true); }, changed);
}

}  // namespace game
