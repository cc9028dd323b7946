#include "field/obstacles/unlock_chunk_ui.h"

#include "core/language/localization_kit.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/layout/layout_element.h"
#include "engine/ui/layout/layouts.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/obstacles/unlock_chunk_manager.h"
#include "presentation/audio/audio_manager.h"
#include "run/loop/level_manager.h"

namespace game {

REGISTER_TYPE(UnlockChunkUI)
    .Field("_chunkCountTextFormat", &UnlockChunkUI::_chunkCountTextFormat)
    .Field("_uiRoot", &UnlockChunkUI::_uiRoot)
    .Field("_chunkCountText", &UnlockChunkUI::_chunkCountText)
    .Field("_skipButton", &UnlockChunkUI::_skipButton)
    .Field("_skipLabelText", &UnlockChunkUI::_skipLabelText)
    .Field("_skipCoinText", &UnlockChunkUI::_skipCoinText)
    .Field("_skipButtonSize", &UnlockChunkUI::_skipButtonSize)
    .Field("_skipButtonPromptSpacing", &UnlockChunkUI::_skipButtonPromptSpacing)
    .Field("_skipButtonTextPadding", &UnlockChunkUI::_skipButtonTextPadding);
MAY_STAY_EMPTY(UnlockChunkUI, "_skipButton", "_skipCoinText", "_skipLabelText");

namespace {

constexpr std::string_view kSkipButtonTemplate = "Prefabs/UI/Level/SkipOpenChunkButton";

// The first one below whose object has this in its name.
template <class T>
T* FindByNamePart(const SceneObject& root, std::string_view part) {
    for (T* found : root.GetAllBelow<T>(true))
        if (found->Name().find(part) != std::string::npos) return found;
    return nullptr;
}

}  // namespace

void UnlockChunkUI::OnCreate() {
    const UnlockChunkUI standard;
    if (_skipButtonSize.x <= 0) _skipButtonSize.x = standard._skipButtonSize.x;
    if (_skipButtonSize.y <= 0) _skipButtonSize.y = standard._skipButtonSize.y;
    if (_skipButtonPromptSpacing < 0) _skipButtonPromptSpacing = standard._skipButtonPromptSpacing;
    Vector4& padding = _skipButtonTextPadding;
    for (float* side : {&padding.x, &padding.y, &padding.z, &padding.w}) *side = std::max(*side, 0.0f);
    _chunkManager = TryGet<UnlockChunkManager>();
    BindSkipButton();
    HideUI();
}

void UnlockChunkUI::OnEnable() {
    subscriptions_ += LevelManager::OnSwitchLevelState.Subscribe(
        this, [this](LevelState state) { state == LevelState::OpenChunk ? ShowUI() : HideUI(); });
    subscriptions_ += UnlockChunkManager::OnAllRequiredChunksOpened.Subscribe(this, &UnlockChunkUI::HideUI);
    subscriptions_ += UnlockChunkManager::OnChunkProgressUpdated.Subscribe(
        this,
        [this](std::int32_t opened, std::int32_t required) { UpdateChunkCountText(opened, required, true); });
    if (_skipButton) subscriptions_ += _skipButton->clicked.listeners.Subscribe(this, &UnlockChunkUI::Skip);
}

void UnlockChunkUI::BindSkipButton() {
    if (!_skipButton) _skipButton = FindByNamePart<Button>(Object(), "Skip");
    if (!_skipButton) CreateSkipButton();
    if (!_skipButton) return;
    const SceneObject& button = _skipButton->Object();
    if (!_skipLabelText) _skipLabelText = FindByNamePart<Label>(button, "Label");
    if (!_skipCoinText) _skipCoinText = FindByNamePart<Label>(button, "Coin");
    if (!_skipCoinText) _skipCoinText = button.TryGetBelow<Label>(true);
}

void UnlockChunkUI::CreateSkipButton() {
    const RectTransform* prompt = _uiRoot ? _uiRoot->Transform().TryRect() : nullptr;
    if (!prompt) return;
    SceneObject& parent = _uiRoot->Parent() ? *_uiRoot->Parent() : *_uiRoot;
    const Ref<SceneObject> model = Load<SceneObject>(kSkipButtonTemplate);
    SceneObject& button = model ? Instantiate(*model, parent) : BuildPlainSkipButton(parent);
    button.SetName("SkipOpenChunkButton");
    button.VisitBelow([&](SceneObject& part) { part.SetLayer(_uiRoot->Layer()); });
    button.Transform().MakeRect().SetAll(prompt->AnchorMin(), prompt->AnchorMax(), {0.5f, 0.5f}, {},
                                         _skipButtonSize);
    button.GetOrAdd<LayoutElement>().SetIgnoresLayout(true);
    _skipButton = button.TryGet<Button>();
}

SceneObject& UnlockChunkUI::BuildPlainSkipButton(SceneObject& parent) const {
    SceneObject& object = parent.AddChild("SkipOpenChunkButton");
    Image& face = object.Add<Image>();
    face.SetColor({1, 0.92f, 0.48f, 0.95f});
    Button& button = object.Add<Button>();
    button.SetTargetGraphic(face);
    button.SetTints({.normal = {}, .highlighted = {1, 0.98f, 0.68f, 1}, .pressed = {0.92f, 0.78f, 0.32f, 1}});

    Label& text = object.AddChild("SkipCoinText").Add<Label>();
    RectTransform& rect = text.Transform().MakeRect();
    const auto [left, right, top, bottom] = _skipButtonTextPadding;
    rect.SetAnchors({}, Vector2::One());
    rect.SetOffsets({left, bottom}, {-right, -top});
    if (_chunkCountText) text.SetFont(_chunkCountText->Font());
    text.SetSize(24);
    text.SetHorizontal(HorizontalAlign::Center);
    text.SetVertical(VerticalAlign::Middle);
    text.SetAutoSize(true);
    text.SetAutoSizeRange(16, text.Size());
    return object;
}

void UnlockChunkUI::ShowUI() {
    // The requirement is known only once the offer has been made.
    if (_chunkManager) _chunkManager->PrepareOpenPhasePreview();
    const std::int32_t required = _chunkManager ? _chunkManager->RequiredChunksToOpen() : 0;
    // From some late round on, no tile is locked any more.
    if (_uiRoot) _uiRoot->SetActive(required > 0);
    UpdateChunkCountText(0, required, true);
}

void UnlockChunkUI::HideUI() {
    if (_uiRoot) _uiRoot->SetActive(false);
    if (_skipButton) _skipButton->Object().SetActive(false);
}

void UnlockChunkUI::UpdateChunkCountText(std::int32_t opened, std::int32_t required, bool refreshSkipButton) {
    if (_chunkCountText) {
        const std::string count = Format(_chunkCountTextFormat, opened, required);
        GameLog::LogInfo(count);
        LocalizationKit::SetLocalVariables(_chunkCountText.Get(), {count});
    }
    if (refreshSkipButton) RefreshSkipButton();
}

void UnlockChunkUI::RefreshSkipButton() {
    if (!_skipButton || !_chunkManager) return;
    const bool canSkip = _chunkManager->CanSkipOpenPhaseForCoin();
    // It comes with the tiles, and like them it isn't meant by who still clicks at the cards.
    if (canSkip && !_skipButton->Object().IsActiveSelf()) _skipButton->TakeNoPressFor(kSecondsToRead);
    _skipButton->Object().SetActive(canSkip);
    _skipButton->SetInteractable(canSkip);
    if (!canSkip) return;
    SetSkipTexts(_chunkManager->GetSkipChunkCoinReward());
    if (_uiRoot) Layouts::RebuildNow(*_uiRoot);
    PlaceSkipButton();
}

void UnlockChunkUI::SetSkipTexts(std::int32_t reward) {
    const std::string skip = LocalizationKit::GetLocalizedTextOrFallback("UI_Level", "SkipOpenChunk", "跳过");
    if (_skipLabelText) _skipLabelText->SetText(skip);
    if (!_skipCoinText) return;
    const bool hasOwnLabel = _skipLabelText && _skipLabelText != _skipCoinText;
    _skipCoinText->SetText(hasOwnLabel ? Format("+{0}", reward)
                                       : Format("{0} +{1} <sprite name=\"Wealth\">", skip, reward));
}

// The prompt's width changes with the language.
void UnlockChunkUI::OnLateUpdate() {
    if (_skipButton && _skipButton->Object().IsActive()) PlaceSkipButton();
}

void UnlockChunkUI::PlaceSkipButton() {
    const RectTransform* prompt = _uiRoot ? _uiRoot->Transform().TryRect() : nullptr;
    const RectTransform* button = _skipButton->Transform().TryRect();
    const engine::Transform* parent = _skipButton->Transform().Parent();
    if (!prompt || !button || !parent) return;
    const float promptWidth =
        std::max(prompt->Size().x, _chunkCountText ? _chunkCountText->DrawnSize().x : 0);
    const Vector3 middle = parent->PointToLocal(prompt->Owner().PointToWorld(prompt->LocalRect().Center()));
    const Vector2 size = button->Size(), pivot = button->Pivot();
    _skipButton->Transform().SetLocalPosition(
        middle + Vector3(-promptWidth / 2 - _skipButtonPromptSpacing - size.x * (1 - pivot.x),
                         size.y * (pivot.y - 0.5f)));
}

void UnlockChunkUI::Skip() {
    Audio::AudioManager::Instance().PlayOneShotSFX(AudioKey::_SFX_Interact_OnButtonClick);
    if (_chunkManager) _chunkManager->SkipOpenPhaseForCoin();
    RefreshSkipButton();
}

}  // namespace game
