/*
 * Types warning texts into speech bubbles that follow a target, with one track of widgets and
 * animations for each channel key. ShowWarningDialogue finds the channel's track or clones one,
 * resets it with Stop, then starts a fade and the Type routine, which types, waits and fades the
 * bubble out by itself. OnUpdate moves the showing bubbles after their targets and fades out those
 * whose target is gone. The flag isShowing tells a live bubble from one that is hidden or on its
 * way out.
 */
#include "ui/hud/item_warning_dialogue_panel.h"

#include "engine/base/unicode.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/text/label.h"
#include "tutorials/dialogue/dialogue_panel.h"

#include <algorithm>

namespace game {

REGISTER_TYPE(ItemWarningDialoguePanel)
    .Field("canvasGroup", &ItemWarningDialoguePanel::canvasGroup)
    .Field("bounceContainer", &ItemWarningDialoguePanel::bounceContainer)
    .Field("body", &ItemWarningDialoguePanel::body)
    .Field("followSpeed", &ItemWarningDialoguePanel::followSpeed)
    .Field("offset", &ItemWarningDialoguePanel::offset)
    .Field("dialogueTypeSpeed", &ItemWarningDialoguePanel::dialogueTypeSpeed)
    .Field("dialogueLifetimeBase", &ItemWarningDialoguePanel::dialogueLifetimeBase)
    .Field("dialogueLifetimePerCharacter", &ItemWarningDialoguePanel::dialogueLifetimePerCharacter)
    .Field("bounceHeight", &ItemWarningDialoguePanel::bounceHeight)
    .Field("bounceDuration", &ItemWarningDialoguePanel::bounceDuration)
    .Field("nonChineseBounceInterval", &ItemWarningDialoguePanel::nonChineseBounceInterval)
    .Field("nonChineseBounceHeightScale", &ItemWarningDialoguePanel::nonChineseBounceHeightScale)
    .Field("nonChineseBounceDurationScale", &ItemWarningDialoguePanel::nonChineseBounceDurationScale)
    .Field("punctuationBounceHeightScale", &ItemWarningDialoguePanel::punctuationBounceHeightScale);

namespace {

constexpr std::string_view kTemplatePath = "Prefabs/UI/Dialogue/ItemWarningDialoguePanel";
constexpr double kFadeSeconds = 0.3;

// Does nothing when either object is null or the source has no rect, so callers may pass the
// results of a search unchecked.
void CopyRect(const SceneObject* from, SceneObject* to) {
    const RectTransform* source = from && to ? from->Transform().TryRect() : nullptr;
    if (!source) return;
    to->Transform().MakeRect().SetAll(source->AnchorMin(), source->AnchorMax(), source->Pivot(),
                                      source->AnchoredPosition(), source->SizeDelta());
    to->Transform().SetLocalRotation(from->Transform().LocalRotation());
    to->Transform().SetLocalScale(from->Transform().LocalScale());
}

// Warnings then look and stand like the scene's other speech bubbles.
void CopyPlacement(const SceneObject& reference, SceneObject& panel) {
    panel.SetLayer(reference.Layer());
    CopyRect(&reference, &panel);
    const auto* source = reference.TryGet<Canvas>();
    if (auto* canvas = panel.TryGet<Canvas>(); canvas && source) {
        canvas->SetMode(source->Mode());
        canvas->SetCamera(source->Camera());
        canvas->SetPlaneDistance(source->PlaneDistance());
        canvas->SetPixelPerfect(source->IsPixelPerfect());
        canvas->SetOverridesSorting(source->OverridesSorting());
        canvas->SetSortingLayer(source->SortingLayer());
        canvas->SetSortingOrder(source->SortingOrder());
    }
    // A path that is missing on either side is skipped, and that part keeps the template's
    // placement.
    for (const char* path : {"Content", "Content/PositionBody", "Content/PositionBody/DialogueBox"})
        CopyRect(reference.FindPath(path), panel.FindPath(path));
    const Label* sourceText = reference.TryGetBelow<Label>(true);
    if (const Label* text = panel.TryGetBelow<Label>(true); text && sourceText)
        CopyRect(&sourceText->Object(), &text->Object());
}

void Mirror(Transform& transform, bool isMirrored) {
    Vector3 scale = transform.LocalScale();
    // Taking the absolute value first makes the call repeatable: an x of -1 that is mirrored again
    // stays -1, and isn't turned back to 1.
    scale.x = isMirrored ? -std::abs(scale.x) : std::abs(scale.x);
    transform.SetLocalScale(scale);
}

}  // namespace

ItemWarningDialoguePanel* ItemWarningDialoguePanel::GetOrCreateInstance() {
    if (ItemWarningDialoguePanel* existing = TryGetExisting()) return existing;
    const Ref<SceneObject> model = Load<SceneObject>(kTemplatePath);
    if (!model) return nullptr;
    const auto* reference = engine::World::Current().FindFirst<DialoguePanel>(true);
    // Without a DialoguePanel in the world the copy gets no parent and keeps the placement of its
    // template.
    SceneObject& copy = Instantiate(*model, {.parent = reference ? reference->Object().Parent() : nullptr});
    if (reference) CopyPlacement(reference->Object(), copy);
    return copy.TryGet<ItemWarningDialoguePanel>();
}

void ItemWarningDialoguePanel::OnCreate() {
    Singleton::OnCreate();
    // The default track uses the panel's own objects. If one of the three is unset there is no
    // track, and ShowWarningDialogue answers false because tracks_ is empty.
    if (canvasGroup && body && bounceContainer) AddTrack(std::string(DefaultChannel), canvasGroup->Object());
}

// In a clone the panel's fields still point into the model, so the clone's own parts are looked up
// by the model's names. The content must hold a CanvasGroup, both named children and a label, as
// Stop uses them right away.
ItemWarningDialoguePanel::DialogueTrack& ItemWarningDialoguePanel::AddTrack(const std::string& key,
                                                                            SceneObject& content) {
    DialogueTrack& track = tracks_[key];
    track.group = content.Get<CanvasGroup>();
    track.body = content.FindBelow(body->Name());
    track.bounceContainer = content.FindBelow(bounceContainer->Name());
    track.text = content.TryGetBelow<Label>(true);
    Stop(track);
    return track;
}

void ItemWarningDialoguePanel::Stop(DialogueTrack& track) const {
    // The routine goes first, so it can't write into the text that is cleared below.
    track.typing.Stop();
    track.fade.Kill();
    track.bounce.Kill();
    track.text->SetText("");
    track.group->SetAlpha(0);
    track.body->SetActive(false);
    track.followTarget = nullptr;
    track.isShowing = false;
}

bool ItemWarningDialoguePanel::ShowWarningDialogue(const std::string& channelKey, std::string text,
                                                   engine::Transform* target, bool flipHorizontally) {
    if (channelKey.empty() || text.empty() || !target || tracks_.empty()) return false;
    DialogueTrack* track = tracks_.Find(channelKey);
    if (!track) {
        const SceneObject& model = canvasGroup->Object();
        SceneObject& content = Instantiate(model, *model.Parent());
        content.SetName(model.Name() + "_" + channelKey);
        track = &AddTrack(channelKey, content);
    }
    // Has to come before the new values, because it clears followTarget and isShowing. It also
    // ends a fade-out in progress, which would otherwise switch the new bubble off.
    Stop(*track);
    track->followTarget = target;
    track->flipHorizontally = flipHorizontally;
    track->isShowing = true;
    // Set directly, or the bubble would glide over from the place of its last showing.
    track->body->Transform().SetPosition(PlaceOf(*track));
    track->body->SetActive(true);
    // Mirrored twice, the text reads as ever.
    Mirror(track->bounceContainer->Transform(), flipHorizontally);
    Mirror(track->text->Transform(), flipHorizontally);
    track->fade = FadeTo(*track->group, 1, kFadeSeconds);
    // The routine outlives this call, so it owns its text and relies on the track keeping its
    // address.
    track->typing = StartRoutine(Type(track, std::move(text)));
    return true;
}

void ItemWarningDialoguePanel::HideWarningDialogue(std::string_view channelKey) {
    if (DialogueTrack* track = tracks_.Find(channelKey); track && track->group) Stop(*track);
}

// Needs a live target. An offset x of 2 puts the bubble of a target at x 5 at 7, or at 3 when
// flipped.
Vector3 ItemWarningDialoguePanel::PlaceOf(const DialogueTrack& track) const {
    return track.followTarget->Position() +
           Vector3{track.flipHorizontally ? -offset.x : offset.x, offset.y, offset.z};
}

Routine ItemWarningDialoguePanel::Type(DialogueTrack* track, std::string text) {
    // Typing begins when the fade-in is over.
    co_await Delay(kFadeSeconds);
    std::int32_t typed = 0, letterCount = 0;
    for (std::size_t shown = 0; shown < text.size();) {
        // A '<' that no '>' follows is typed like an ordinary character.
        const std::size_t tagEnd = text[shown] == '<' ? text.find('>', shown) : std::string::npos;
        if (tagEnd != std::string::npos) {
            shown = tagEnd + 1;
            track->text->SetText(std::string_view(text).substr(0, shown));
            continue;
        }
        // NextCharacter moves shown past a whole character, which may be several bytes, so the
        // text below isn't cut inside one.
        BounceFor(*track, NextCharacter(text, shown), letterCount);
        ++typed;
        track->text->SetText(std::string_view(text).substr(0, shown));
        // A speed of 0 or less skips the wait, and with it the division, so the whole text appears
        // at once.
        if (dialogueTypeSpeed > 0) co_await Delay(1 / dialogueTypeSpeed);
    }
    const float lifetime = dialogueLifetimeBase + dialogueLifetimePerCharacter * static_cast<float>(typed);
    if (lifetime > 0) co_await Delay(lifetime);
    // Must stay the last step, since HideWithFade stops this very routine.
    HideWithFade(*track);
}

void ItemWarningDialoguePanel::BounceFor(DialogueTrack& track, char32_t character,
                                         std::int32_t& letterCount) const {
    const auto bounce = BounceOf(character, letterCount);
    if (!bounce) return;
    engine::Transform& box = track.bounceContainer->Transform();
    track.bounce.Kill();
    // A bounce that is cut short leaves the box in the air; without this the next one would start
    // from there.
    box.SetLocalPosition({});
    // One loop goes up and the other comes down, so each gets half the time: a bounce of 0.2
    // seconds rises for 0.1 and falls for 0.1.
    track.bounce = LocalMoveYTo(box, bounce->height, bounce->seconds / 2)
                       .SetEase(Ease::OutQuad)
                       .SetLoops(2, LoopKind::BackAndForth);
}

void ItemWarningDialoguePanel::HideWithFade(DialogueTrack& track) const {
    // OnUpdate calls this in each frame for a track without a target; the exchange lets the fade
    // start once instead of restarting it.
    if (!std::exchange(track.isShowing, false)) return;
    track.typing.Stop();
    track.fade.Kill();
    // Holds the body and not the track, and checks it, as the object may be gone when the fade
    // ends.
    track.fade = FadeTo(*track.group, 0, kFadeSeconds).OnComplete([shown = track.body] {
        if (shown) shown->SetActive(false);
    });
}

void ItemWarningDialoguePanel::OnUpdate() {
    for (auto& [key, track] : tracks_) {
        // Comes before PlaceOf, which reads the target's position.
        if (!track.followTarget) HideWithFade(track);
        if (!track.isShowing) continue;
        engine::Transform& place = track.body->Transform();
        // Covers a share of the remaining way: at speed 10 a frame of 0.02 seconds moves it by 0.2
        // of the distance. The clamp keeps a long frame, say 0.2 seconds with a share of 2, from
        // overshooting.
        place.SetPosition(
            LerpUnclamped(place.Position(), PlaceOf(track), Clamp01(followSpeed * Clock().Delta())));
    }
}

}  // namespace game
