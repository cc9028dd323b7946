#include "run/setup/camp_difficulty_selection_panel.h"

#include "catalog/black_board/game_black_board.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_scaler.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/hit_tester.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "engine/ui/widgets/slider.h"
#include "field/grid/input/gameplay_input_gate.h"
#include "run/difficulty/difficulty_profile.h"

namespace game {
namespace {

using Panel = CampDifficultySelectionPanel;

constexpr Color kPlain{0.23f, 0.24f, 0.30f, 1}, kSelected{0.30f, 0.48f, 0.82f, 1};
constexpr float kRowHeight = 48;

Ref<Panel> instance;

SceneObject& AddRect(SceneObject& parent, std::string name, Vector2 position, Vector2 size) {
    SceneObject& part = parent.AddChild(std::move(name));
    part.Transform().MakeRect().SetAll({0.5f, 0.5f}, {0.5f, 0.5f}, {0.5f, 0.5f}, position, size);
    return part;
}

SceneObject& AddStretched(SceneObject& parent, std::string name) {
    SceneObject& part = parent.AddChild(std::move(name));
    part.Transform().MakeRect().SetAll({0, 0}, {1, 1}, {0.5f, 0.5f}, {}, {});
    return part;
}

Label& MakeLabel(SceneObject& part, std::string_view text, float size) {
    Label& label = part.Add<Label>();
    label.SetText(text);
    label.SetSize(size);
    label.SetHorizontal(HorizontalAlign::Center);
    label.SetVertical(VerticalAlign::Middle);
    label.SetPointerTarget(false);
    return label;
}

Button& MakeButton(SceneObject& part, std::string_view text, float size = 22, Color color = kPlain) {
    part.Add<Image>().SetColor(color);
    MakeLabel(AddStretched(part, "Label"), text, size);
    return part.Add<Button>();
}

SceneObject& AddSection(SceneObject& content, const std::string& name, float x, std::string_view title) {
    SceneObject& section = AddRect(content, name, {x, 15}, {430, 360});
    MakeLabel(AddRect(section, name + "_Title", {0, 154}, {400, 36}), title, 24);
    return section;
}

void ClearRows(std::vector<Ref<Button>>& rows) {
    for (const Ref<Button>& row : std::exchange(rows, {})) row->World().DestroyNow(row->Object());
}

Button& AddRow(std::vector<Ref<Button>>& rows, SceneObject& container, std::string_view text) {
    SceneObject& row = container.AddChild(Format("Row_{0}", rows.size()));
    row.Transform().MakeRect().SetAll({0, 1}, {1, 1}, {0.5f, 1},
                                      {0, -kRowHeight * static_cast<float>(rows.size())}, {0, kRowHeight});
    return *rows.emplace_back(&MakeButton(row, text, 20));
}

void Highlight(const std::vector<Ref<Button>>& rows, std::int32_t selected) {
    for (std::int32_t index = 0; const Ref<Button>& row : rows)
        row->Get<Image>().SetColor(index++ == selected ? kSelected : kPlain);
}

}  // namespace

Panel& Panel::Instance() {
    if (instance) return *instance;
    SceneObject& window = World::Current().Create("CampDifficultySelectionPanel");
    window.World().KeepAcrossScenes(window);
    window.Add<Canvas>();
    window.Add<CanvasScaler>().SetValues({.mode = ScaleMode::ScaleWithScreen});
    window.Add<HitTester>();
    instance = &window.Add<Panel>();
    instance->BuildUi();
    return *instance;
}

void Panel::BuildUi() {
    root_ = &AddStretched(Object(), "Root");
    root_->SetActive(false);
    root_->Add<Image>().SetColor({0, 0, 0, 0.82f});
    SceneObject& content = AddRect(*root_, "Content", {}, {1120, 720});
    content.Add<Image>().SetColor({0.12f, 0.13f, 0.18f, 1});
    MakeLabel(AddRect(content, "Title", {0, 308}, {900, 48}), "Difficulty Selection", 40);
    MakeButton(AddRect(content, "LinearModeButton", {-140, 248}, {220, 46}), "Linear", 22, kSelected)
        .clicked.listeners.Add(this, [this] { SetMode(DifficultyMode::Linear); });
    MakeButton(AddRect(content, "CustomModeButton", {140, 248}, {220, 46}), "Custom").SetInteractable(false);
    MakeLabel(AddRect(content, "ModeSummary", {0, 200}, {920, 36}),
              "Linear mode reads the explicit modifier combination of the selected tier.", 24);

    SceneObject& tiers = AddSection(content, "LinearPanel", -275, "Linear Tiers");
    linearTierContainer_ = &AddRect(tiers, "LinearTierContainer", {0, -10}, {370, 250});
    BuildCustomSection(content);

    descriptionLabel_ = &MakeLabel(AddRect(content, "Description", {0, -228}, {980, 150}), "", 22);
    descriptionLabel_->SetHorizontal(HorizontalAlign::Left);
    descriptionLabel_->SetVertical(VerticalAlign::Top);
    descriptionLabel_->SetWraps(true);
    confirmButton_ = &MakeButton(AddRect(content, "ConfirmButton", {-140, -318}, {220, 52}), "Confirm");
    confirmButton_->clicked.listeners.Add(this, &Panel::Confirm);
    MakeButton(AddRect(content, "CancelButton", {140, -318}, {220, 52}), "Cancel")
        .clicked.listeners.Add(this, &Panel::Cancel);
}

void Panel::BuildCustomSection(SceneObject& content) {
    customPanel_ = &AddSection(content, "CustomPanel", 275, "Custom Modifiers");
    customPanel_->SetActive(false);
    customModifierContainer_ = &AddRect(*customPanel_, "CustomModifierContainer", {0, 30}, {370, 190});
    customHeaderLabel_ = &MakeLabel(AddRect(*customPanel_, "CustomHeaderLabel", {0, -95}, {370, 30}), "", 22);
    SceneObject& area = AddRect(*customPanel_, "CustomSliderArea", {0, -140}, {340, 60});
    SceneObject& track = AddRect(area, "Slider", {}, {340, 16});
    track.Add<Image>().SetColor(kPlain);
    customLevelSlider_ = &track.Add<Slider>();
    customLevelSlider_->SetWholeNumbers(true);
    customLevelLabel_ =
        &MakeLabel(AddRect(*customPanel_, "CustomLevelLabel", {0, -185}, {370, 30}), "Level: 0", 22);
}

void Panel::Show(std::shared_ptr<const DifficultyProfile> profile,
                 const DifficultySelectionState* initialState, Confirmed onConfirm,
                 std::function<void()> onCancel) {
    profile_ = std::move(profile);
    workingState_ = initialState ? *initialState : DifficultySelectionState();
    onConfirm_ = std::move(onConfirm);
    onCancel_ = std::move(onCancel);
    selectedCustomModifierIndex_ = 0;
    RefreshData();
    root_->SetActive(true);
    place_.Enter();
    GameplayInputGate::LockAll(this);
}

void Panel::Hide() {
    place_.Leave();
    GameplayInputGate::UnlockAll(this);
    root_->SetActive(false);
}

void Panel::OnDestroy() {
    place_.Leave();
    GameplayInputGate::UnlockAll(this);
}

void Panel::Confirm() {
    Hide();
    if (const Confirmed confirmed = onConfirm_) confirmed(workingState_);
}

void Panel::Cancel() {
    Hide();
    if (const auto cancelled = onCancel_) cancelled();
}

bool Panel::TryCloseActivePanel() {
    if (!instance || !instance->root_->IsActiveSelf()) return false;
    instance->Cancel();
    return true;
}

void Panel::RefreshData() {
    confirmButton_->SetInteractable(profile_ != nullptr);
    if (!profile_) return descriptionLabel_->SetText("Difficulty profile missing.");
    EnsureModeValidity();
    RebuildLinearTierButtons();
    RebuildCustomModifierButtons();
    SyncUi();
}

void Panel::SetMode(DifficultyMode mode) {
    if (mode != DifficultyMode::Linear) return;
    workingState_.Mode = mode;
    SyncUi();
}

void Panel::EnsureModeValidity() {
    if (std::exchange(workingState_.Mode, DifficultyMode::Linear) == DifficultyMode::Custom)
        workingState_.SelectedModifiers.clear();
    workingState_.SelectedLinearTierIndex =
        std::clamp(workingState_.SelectedLinearTierIndex, 0, HighestOfferedTier());
}

std::int32_t Panel::HighestOfferedTier() const {
    const GameBlackBoard* board = GameBlackBoard::TryGetExisting();
    return std::min(std::max(0, profile_->GetMaxLinearTierIndex()),
                    board ? board->GetMaxUnlockedLinearTierIndex() : 0);
}

std::string Panel::TierLabel(std::int32_t tier) const {
    if (tier == 0) return "难度 0: 默认难度";
    const auto added = profile_->GetTierDeltaModifierDefinitions(tier);
    if (added.empty()) return Format("难度 {0}", tier);
    return added.size() == 1 ? Format("难度 {0}: {1}", tier, added[0]->Name)
                             : Format("难度 {0}: {1} 等{2}项", tier, added[0]->Name, added.size());
}

void Panel::RebuildLinearTierButtons() {
    ClearRows(linearTierButtons_);
    for (std::int32_t tier = 0; tier <= HighestOfferedTier(); ++tier)
        AddRow(linearTierButtons_, *linearTierContainer_, TierLabel(tier))
            .clicked.listeners.Add(this, [this, tier] {
                workingState_.SelectedLinearTierIndex = tier;
                SetMode(DifficultyMode::Linear);
            });
}

void Panel::RebuildCustomModifierButtons() {
    ClearRows(customModifierButtons_);
    for (std::int32_t index = 0; const DifficultyModifierDefinition& modifier : profile_->Modifiers())
        AddRow(customModifierButtons_, *customModifierContainer_, modifier.Name)
            .clicked.listeners.Add(this, [this, row = index++] {
                selectedCustomModifierIndex_ = row;
                SyncCustomSelectionUi();
            });
}

void Panel::SyncUi() {
    if (!profile_) return;
    customPanel_->SetActive(false);
    Highlight(linearTierButtons_, workingState_.SelectedLinearTierIndex);
    RefreshLinearDescription();
}

void Panel::RefreshLinearDescription() {
    const DifficultyLinearTierDefinition* tier =
        profile_->GetLinearTier(workingState_.SelectedLinearTierIndex);
    if (workingState_.SelectedLinearTierIndex < 1 || !tier || tier->Modifiers.empty())
        return descriptionLabel_->SetText("默认难度，无任何变化。");
    std::string text;
    for (int number = 0; const DifficultyTierModifierDefinition& entry : tier->Modifiers) {
        ++number;
        const DifficultyModifierDefinition* modifier = profile_->GetModifier(entry.ModifierId);
        if (!modifier) continue;
        if (!text.empty()) text += "\n\n";
        text += Format("{0}. {1}{2}", number, modifier->Name,
                       entry.Level >= 1 ? Format(" Lv{0}", entry.Level) : "");
    }
    descriptionLabel_->SetText(text);
}

// A modifier can be looked at, but given no level.
void Panel::SyncCustomSelectionUi() {
    const auto modifiers = profile_ ? profile_->Modifiers() : std::span<const DifficultyModifierDefinition>();
    customLevelSlider_->SetMaxValue(0);
    customLevelLabel_->SetText("Level: 0");
    descriptionLabel_->SetText(modifiers.empty() ? "No custom modifiers available." : "");
    if (modifiers.empty()) return customHeaderLabel_->SetText("");
    selectedCustomModifierIndex_ =
        std::clamp(selectedCustomModifierIndex_, 0, static_cast<std::int32_t>(modifiers.size()) - 1);
    customHeaderLabel_->SetText(modifiers[static_cast<std::size_t>(selectedCustomModifierIndex_)].Name);
    Highlight(customModifierButtons_, selectedCustomModifierIndex_);
}

}  // namespace game
