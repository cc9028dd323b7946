#include "run/setup/camp_difficulty_selection_panel.h"

#include "catalog/black_board/game_black_board.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_scaler.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/hit_tester.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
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
    MakeButton(AddRect(content, "LinearModeButton", {-140, 248}, {220, 46}), "Linear", 22, kSelected);
    MakeButton(AddRect(content, "CustomModeButton", {140, 248}, {220, 46}), "Custom").SetInteractable(false);
    MakeLabel(AddRect(content, "ModeSummary", {0, 200}, {920, 36}),
              "Linear mode reads the explicit modifier combination of the selected tier.", 24);

    SceneObject& tiers = AddRect(content, "LinearPanel", {-275, 15}, {430, 360});
    MakeLabel(AddRect(tiers, "LinearPanel_Title", {0, 154}, {400, 36}), "Linear Tiers", 24);
    linearTierContainer_ = &AddRect(tiers, "LinearTierContainer", {0, -10}, {370, 250});

    descriptionLabel_ = &MakeLabel(AddRect(content, "Description", {0, -228}, {980, 150}), "", 22);
    descriptionLabel_->SetHorizontal(HorizontalAlign::Left);
    descriptionLabel_->SetVertical(VerticalAlign::Top);
    descriptionLabel_->SetWraps(true);
    confirmButton_ = &MakeButton(AddRect(content, "ConfirmButton", {-140, -318}, {220, 52}), "Confirm");
    confirmButton_->clicked.listeners.Add(this, &Panel::Confirm);
    MakeButton(AddRect(content, "CancelButton", {140, -318}, {220, 52}), "Cancel")
        .clicked.listeners.Add(this, &Panel::Cancel);
}

void Panel::Show(std::shared_ptr<const DifficultyProfile> profile,
                 const DifficultySelectionState* initialState, Confirmed onConfirm,
                 std::function<void()> onCancel) {
    profile_ = std::move(profile);
    workingState_ = initialState ? *initialState : DifficultySelectionState();
    onConfirm_ = std::move(onConfirm);
    onCancel_ = std::move(onCancel);
    RefreshData();
    root_->SetActive(true);
    GameplayInputGate::LockAll(this);
}

void Panel::Hide() {
    GameplayInputGate::UnlockAll(this);
    root_->SetActive(false);
}

void Panel::OnDestroy() {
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
    if (std::exchange(workingState_.Mode, DifficultyMode::Linear) == DifficultyMode::Custom)
        workingState_.SelectedModifiers.clear();
    RebuildLinearTierButtons();
    SelectTier(std::clamp(workingState_.SelectedLinearTierIndex, 0, HighestOfferedTier()));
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
    for (const Ref<Button>& row : std::exchange(linearTierButtons_, {})) World().DestroyNow(row->Object());
    for (std::int32_t tier = 0; tier <= HighestOfferedTier(); ++tier) {
        SceneObject& row = linearTierContainer_->AddChild(Format("Row_{0}", tier));
        row.Transform().MakeRect().SetAll({0, 1}, {1, 1}, {0.5f, 1}, {0, -kRowHeight * tier},
                                          {0, kRowHeight});
        linearTierButtons_.push_back(&MakeButton(row, TierLabel(tier), 20));
        linearTierButtons_.back()->clicked.listeners.Add(this, [this, tier] { SelectTier(tier); });
    }
}

void Panel::SelectTier(std::int32_t tier) {
    workingState_.SelectedLinearTierIndex = tier;
    for (std::int32_t index = 0; const Ref<Button>& row : linearTierButtons_)
        row->Get<Image>().SetColor(index++ == tier ? kSelected : kPlain);
    descriptionLabel_->SetText(DescribeSelectedTier());
}

std::string Panel::DescribeSelectedTier() const {
    const DifficultyLinearTierDefinition* tier =
        profile_->GetLinearTier(workingState_.SelectedLinearTierIndex);
    if (workingState_.SelectedLinearTierIndex < 1 || !tier || tier->Modifiers.empty())
        return "默认难度，无任何变化。";
    std::string text;
    for (int number = 0; const DifficultyTierModifierDefinition& entry : tier->Modifiers) {
        ++number;
        const DifficultyModifierDefinition* modifier = profile_->GetModifier(entry.ModifierId);
        if (!modifier) continue;
        if (!text.empty()) text += "\n\n";
        text += Format("{0}. {1}{2}", number, modifier->Name,
                       entry.Level >= 1 ? Format(" Lv{0}", entry.Level) : "");
    }
    return text;
}

}  // namespace game
