/*
 * Shows the guides of a tutorial step: arrows, popups with text, and sprites. On activation a
 * module takes a view from the pool, gives it its looks, places it and starts its effects.
 * Initialize belongs before Activate, since it ends a run that is still leaving and fills in the
 * canvas and target. UpdateModule then follows the target and drives the effects. It also
 * completes a fading exit, after which the view goes back to the pool.
 */
#include "tutorials/steps/tutorial_modules.h"

#include "core/language/localization_kit.h"
#include "engine/base/text.h"
#include "engine/language/language.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/sprite.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/points.h"
#include "field/grid/input/input_helper.h"
#include "field/grid/input/key_board_manager.h"
#include "tutorials/steps/tutorial_manager.h"
#include "tutorials/steps/tutorial_triggers.h"

#include <limits>

namespace game {

using Module = TutorialModuleBase;

REGISTER_ENUM(ModulePositionMode).All();
REGISTER_ENUM(TargetSpaceType).All();
REGISTER_ENUM(ModuleSizeType).All();
REGISTER_ENUM(PlacementType).All();
REGISTER_ENUM(ArrowDirection).All();
REGISTER_TYPE(TutorialModuleBase)
    .Base<ITutorialModule>()
    .Field("targetCanvas", &Module::targetCanvas)
    .Field("positionMode", &Module::positionMode)
    .Field("targetType", &Module::targetType)
    .Field("target", &Module::target)
    .Field("targetPath", &Module::targetPath)
    .Field("placementType", &Module::placementType)
    .Field("constrainToCanvas", &Module::constrainToCanvas)
    .Field("positionOffset", &Module::positionOffset)
    .Field("manualPosition", &Module::manualPosition)
    .Field("sizeType", &Module::sizeType)
    .Field("customSize", &Module::customSize)
    .Field("effectSettings", &Module::effectSettings);
// Following a label from below isn't a field here. Only a call to FollowRectBelow turns it on.
REGISTER_TYPE(ArrowModule)
    .Base<Module>()
    .Field("direction", &ArrowModule::direction)
    .Field("color", &ArrowModule::color)
    .Field("scale", &ArrowModule::scale);
REGISTER_TYPE(PopupModule)
    .Base<Module>()
    .Field("expandDownward", &PopupModule::expandDownward)
    .Field("localizedTitle", &PopupModule::localizedTitle)
    .Field("localizedContent", &PopupModule::localizedContent)
    .Field("localizedTouchContent", &PopupModule::localizedTouchContent)
    .Field("localizedButtonText", &PopupModule::localizedButtonText)
    .Field("rawTitle", &PopupModule::rawTitle)
    .Field("rawContent", &PopupModule::rawContent)
    .Field("rawButtonText", &PopupModule::rawButtonText)
    .Field("showButton", &PopupModule::showButton);
REGISTER_TYPE(SpriteModule)
    .Base<Module>()
    .Field("sprite", &SpriteModule::sprite)
    .Field("color", &SpriteModule::color)
    .Field("preserveAspect", &SpriteModule::preserveAspect);

namespace {

// By PlacementType.
constexpr Vector2 kSides[] = {{0, 0}, {0, 1}, {0, -1}, {-1, 0}, {1, 0}, {-1, 1}, {1, 1}, {-1, -1}, {1, -1}};
constexpr float kGapBelowLabel = 24;
// Turns the arrow's right edge up.
constexpr float kBelowLabelRotation = 90;

// Looks for "Root/Name" by comparing the part before the slash with the scene's roots, and
// searching below the match for the rest. A path without a slash means the root itself. If a root
// of that name lacks the object, the search goes on, as another root may share the name.
Transform* FindTarget(std::string_view path) {
    const std::size_t slash = path.find('/');
    const Scene& scene = *TutorialManager::Instance()->Object().Scene();
    for (int i = 0; i < scene.RootCount(); ++i) {
        SceneObject* root = &scene.Root(i);
        if (root->Name() != path.substr(0, slash)) continue;
        SceneObject* found = slash == path.npos ? root : root->FindBelow(path.substr(slash + 1));
        if (found) return &found->Transform();
    }
    GameLog::LogErrorFormat("A tutorial points at '{0}', which isn't in the scene.", path);
    return nullptr;
}

// `source` draws the point.
Vector2 ToLocal(const Transform& space, Vector3 world, Camera* source) {
    Vector2 local;
    const RectTransform* rect = space.TryRect();
    // Goes through the screen, because the point and the space may be drawn by different cameras.
    // A space without a rect, or a conversion that fails, gives the origin.
    return rect && ScreenToLocal(*rect, WorldToScreen(source, world), CameraOf(space), local) ? local
                                                                                              : Vector2{};
}

}  // namespace

// ---- what all share

void Module::Initialize(const TutorialContext& context) {
    // It may still be leaving from the step before.
    ForceDeactivateImmediate();
    // Fills only what is open: a canvas or target set on the module itself wins over the context
    // and the path.
    if (!targetCanvas) targetCanvas = context.TargetCanvas;
    if (!target && !targetPath.empty()) target = FindTarget(targetPath);
}

void Module::Activate() {
    // Set even if no view comes, so that a later deactivation still reaches OnDeactivate.
    isActive_ = true;
    isDeactivating_ = false;
    view_ = TakeView();
    if (!view_) return;
    if (targetCanvas) view_->Object().SetParent(&targetCanvas->Object(), false);
    view_->Object().MoveToEnd();
    view_->Show();
    OnActivate();
    // Comes after OnActivate, as the looks may change the size that the placing reckons with, and
    // before the effects start, so that the floating effect has its base by then.
    PlaceView();
    runtimeEffects_ = effectSettings.InitializeAndPlay(view_->Object());
}

void Module::Deactivate() {
    // A second call while it is leaving does nothing, so the exit effects don't start over.
    if (!isActive_ || std::exchange(isDeactivating_, true)) return;
    if (view_) runtimeExitEffects_ = effectSettings.InitializeAndPlayExit(view_->Object());
    // Without exit effects it ends here. Otherwise it stays active and UpdateModule ends it.
    if (runtimeExitEffects_.empty()) ForceDeactivateImmediate();
}

void Module::UpdateModule() {
    // A view that is leaving stays where it is, even if its target moves on. The placing precedes
    // the effects, which may then move the view from its new base.
    if (view_ && !isDeactivating_ && FollowsTarget()) PlaceView();
    for (IEffect* effect : runtimeEffects_) effect->Update();
    if (!isDeactivating_) return;
    for (IEffect* effect : runtimeExitEffects_) effect->Update();
    if (std::ranges::none_of(runtimeExitEffects_, &IEffect::IsPlaying)) ForceDeactivateImmediate();
}

void Module::ForceDeactivateImmediate() {
    // Lets repeated calls pass, so that a view is given back only once.
    if (!std::exchange(isActive_, false)) return;
    isDeactivating_ = false;
    EffectSettings::StopAll(runtimeEffects_);
    EffectSettings::StopAll(runtimeExitEffects_);
    OnDeactivate();
    // Comes last: effects must no longer touch a view that the pool may lend to another module,
    // and OnDeactivate can still reach it through View().
    TutorialUIPool::Return(std::exchange(view_, nullptr).Get());
}

void Module::PlaceView() {
    RectTransform& rect = view_->Transform().MakeRect();
    const Vector2 position = GetTargetPosition(rect);
    // The floating effect keeps a base of its own, so it has to learn of each new place along with
    // the rect.
    effectSettings.floatingEffect.UpdateBasePosition(position);
    rect.SetAnchoredPosition(position);
}

Vector2 Module::CalculatePosition(const RectTransform& view) const {
    if (positionMode == ModulePositionMode::Manual) return manualPosition + positionOffset;
    if (!target) return {};
    const RectTransform* targetRect = target->TryRect();
    // Half of both sizes together is the distance between the centres at which the edges touch. A
    // view of 200 x 100 and a target of 100 x 40 give (150, 70), so Top puts the view 70 above the
    // target's centre, and TopLeft at (-150, 70). A target without a rect counts as a point.
    const Vector2 apart = (view.Size() + (targetRect ? targetRect->Size() : Vector2{})) / 2;
    Vector2 position = kSides[static_cast<std::size_t>(placementType)] * apart + positionOffset;
    if (!targetCanvas) return position;

    // A target without a rect is taken to be in the world, whatever targetType says, and is seen
    // through the main camera.
    const bool isInWorld = targetType == TargetSpaceType::WorldSpace || !targetRect;
    Camera* source = isInWorld ? targetCanvas->World().Module<Cameras>().Main() : CameraOf(*target);
    position += ToLocal(targetCanvas->Transform(), target->Position(), source);
    if (!constrainToCanvas) return position;
    // How far the centre may go from the middle with the edges still inside. On a canvas 1000
    // wide, a view 200 wide gets 400 to either side.
    const Vector2 half = (targetCanvas->Transform().MakeRect().Size() - view.Size()) / 2;
    return {Clamp(position.x, -half.x, half.x), Clamp(position.y, -half.y, half.y)};
}

// ---- arrow

void ArrowModule::OnActivate() {
    static_cast<TutorialArrowUI*>(View())->Setup(direction, followRectBelow_ ? kBelowLabelRotation : 0, color,
                                                 scale);
    // Activate has just shown the view, so an arrow that was hidden beforehand must be hidden
    // again.
    if (!isVisible_) View()->Hide();
}

void ArrowModule::SetVisible(bool isVisible) {
    // Without a view the wish is only kept, and OnActivate carries it out. OnDeactivate resets it,
    // so it lasts for one run.
    if (std::exchange(isVisible_, isVisible) != isVisible && View())
        isVisible ? View()->Show() : View()->Hide();
}

void ArrowModule::FollowRectBelow(Transform& label, Camera* sourceCamera) {
    target = label;
    targetRenderCamera_ = sourceCamera;
    followRectBelow_ = true;
    direction = ArrowDirection::Up;
    effectSettings.floatingEffect.direction = {0, 1};
    // An arrow already on show turns at once. Its place follows with the next update.
    if (View()) OnActivate();
}

Vector2 ArrowModule::GetTargetPosition(const RectTransform& view) const {
    const RectTransform* label = followRectBelow_ && target ? target->TryRect() : nullptr;
    const Transform* parent = view.Owner().Parent();
    // Without a rect to measure or a parent to measure in, the common placing applies.
    if (!label || !parent) return CalculatePosition(view);
    const Canvas* canvas = target->Object().TryGetAbove<Canvas>();
    Camera* source = CameraOf(*target);
    // An overlay canvas is drawn without a camera, so there null is right. The given camera steps
    // in only for a label that has neither.
    if (!source && !(canvas && canvas->IsOverlay())) source = targetRenderCamera_.Get();

    // Starts at the far ends, so that the first corner replaces all three.
    float left = std::numeric_limits<float>::max(), right = -left, bottom = left;
    // Takes all the corners, since a turned label may have its lowest point at any of them.
    for (const Vector3 corner : label->WorldCorners()) {
        const Vector2 point = ToLocal(*parent, corner, source);
        left = std::min(left, point.x);
        right = std::max(right, point.x);
        bottom = std::min(bottom, point.y);
    }
    const Rect own = view.LocalRect();
    // The tip is the middle of the right edge, taken with the view's rotation and scale. For a
    // centred view 100 wide, turned by 90 degrees and unscaled, it lies at (0, 50) from the pivot.
    const Vector3 tip =
        parent->VectorToLocal(view.Owner().VectorToWorld({own.x + own.width, own.y + own.height / 2}));
    // Moves the pivot so that the tip meets the point below the label. With a label from 100 to
    // 300 across, its bottom at 200 and that tip, the point is (200, 176) and the pivot goes to
    // (200, 126).
    return Vector2{(left + right) / 2, bottom - kGapBelowLabel} - tip.XY();
}

// ---- popup

void PopupModule::SetContent(std::string title, std::string content) {
    rawTitle = std::move(title);
    rawContent = std::move(content);
    // Raw texts now win even where keys are set, until SetContentKeys. A popup on show changes
    // only with the next ShowTexts.
    forceRawText_ = true;
}

void PopupModule::ConfigurePopup(std::string title, std::string content, bool confirm, Vector2 position,
                                 float width) {
    SetContent(std::move(title), std::move(content));
    // Looked up once, so the button keeps the language of this moment.
    rawButtonText = LocalizationKit::GetLocalizedTextOrFallback("Tutorial", "Confirm", "确认");
    showButton = confirm;
    positionMode = ModulePositionMode::Manual;
    manualPosition = position;
    sizeType = ModuleSizeType::CustomSize;
    // Only the width reaches the popup's view.
    customSize = {width, 100};
    constrainToCanvas = true;
}

void PopupModule::SetContentKeys(std::string titleKey, std::string contentKey) {
    localizedTitle = std::move(titleKey);
    localizedContent = std::move(contentKey);
    // This key is looked up in the tutorial's own table.
    localizedButtonText = "Confirm";
    forceRawText_ = false;
}

void PopupModule::Initialize(const TutorialContext& context) {
    Module::Initialize(context);
    table_ = context.Config ? context.Config->localizationTableName : "";
    // The triangle depends on how the step ends, so the popup looks at its step's trigger. The
    // cast gives null for other kinds, which then don't count as waiting for a click.
    const auto* keys = context.CurrentStep
                           ? dynamic_cast<KeyPressTrigger*>(context.CurrentStep->completeTrigger.get())
                           : nullptr;
    waitsForClick_ = keys && keys->WaitsForClick();
}

void PopupModule::OnActivate() {
    ShowTexts();
    // The view is borrowed, so OnDeactivate has to drop this subscription before the view goes on
    // to another popup.
    subscriptions_ += static_cast<TutorialPopupUI*>(View())->OnButtonClick.Subscribe([this] {
        // A second click while it fades would end the next step too.
        if (!IsDeactivating()) OnButtonClicked.Raise();
    });
    subscriptions_ +=
        Language::Shared().selectedLocaleChanged.Subscribe([this](const Locale*) { ShowTexts(); });
    // The content may name keys, so a new binding changes the text.
    subscriptions_ += KeyBoardManager::OnKeyBindingChanged.Subscribe([this](auto...) { ShowTexts(); });
}

// A laptop has both, and its player may change from one to the other in the middle of a step.
void PopupModule::UpdateModule() {
    if (isForTouch_ != InputHelper::IsTouchInUse()) ShowTexts();
    Module::UpdateModule();
}

void PopupModule::ShowTexts() {
    // Noted even without a view, or UpdateModule would call this again on each update.
    isForTouch_ = InputHelper::IsTouchInUse();
    const TutorialManager* manager = TutorialManager::TryGetExisting();
    const bool isLocalized = !forceRawText_ && manager && manager->useLocalization;
    // Falls back to the raw text if the key is empty, raw text is forced, localization is off or
    // no manager exists.
    const auto text = [&](const std::string& key, const std::string& raw) {
        return isLocalized && !key.empty() ? LocalizationKit::GetLocalizedText(table_, key) : raw;
    };
    if (!View()) return;
    // The keys are named last, in whichever text was chosen, so raw texts get them too. The width
    // is zero unless a custom size is set.
    static_cast<TutorialPopupUI*>(View())->Setup(
        {.title = text(localizedTitle, rawTitle),
         .content = KeyBoardManager::NameKeys(
             text(isForTouch_ && !localizedTouchContent.empty() ? localizedTouchContent : localizedContent,
                  rawContent)),
         .buttonText = text(localizedButtonText, rawButtonText),
         .showButton = showButton,
         .showTriangle = !showButton && waitsForClick_,
         .width = CustomSizeOrZero().x,
         .expandDownward = expandDownward});
}

// ---- sprite

void SpriteModule::OnActivate() {
    static_cast<TutorialSpriteUI*>(View())->Setup(sprite, color, CustomSizeOrZero(), preserveAspect);
}

}  // namespace game
