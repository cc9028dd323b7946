/*
 * Runs one reusable card for offers, results and camp lines. Each of these first resets the card
 * through Fill, then adds what is its own and calls Show, which activates the object, enters the
 * window's place and locks the field's input. A button hides the card before it runs the stored
 * callback, and disabling the object gives the place and the lock back. The code also picks an
 * NPC's picture, and draws and keeps a plain figure where the visual catalog has none.
 */
#include "camp/rescue/in_run_event_panel.h"

#include "camp/npcs/in_run_event_npc_visual_catalog.h"
#include "engine/content/assets.h"
#include "engine/content/instantiate.h"
#include "engine/registry/register.h"
#include "engine/render/sprite.h"
#include "engine/render/texture.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"
#include "field/grid/input/gameplay_input_gate.h"

#include <map>

namespace game {

REGISTER_TYPE(InRunEventPanel)
    .Field("titleLabel", &InRunEventPanel::titleLabel)
    .Field("npcLabel", &InRunEventPanel::npcLabel)
    .Field("descriptionLabel", &InRunEventPanel::descriptionLabel)
    .Field("objectiveLabel", &InRunEventPanel::objectiveLabel)
    .Field("acceptLabel", &InRunEventPanel::acceptLabel)
    .Field("declineLabel", &InRunEventPanel::declineLabel)
    .Field("portrait", &InRunEventPanel::portrait)
    .Field("contentBackground", &InRunEventPanel::contentBackground)
    .Field("acceptButton", &InRunEventPanel::acceptButton)
    .Field("declineButton", &InRunEventPanel::declineButton);

namespace {

using Texts = InRunEventLocalization;

constexpr std::string_view kTemplatePath = "Prefabs/UI/InRunEvents/InRunEventPanel";
// Horizontal offsets for the words beside a picture and for the accept button beside the decline
// button. Alone, either one stands at 0.
constexpr float kBesidePicture = 100, kBesideDecline = -120;
constexpr Color kPlainCard{0.1f, 0.12f, 0.15f, 0.985f};
constexpr Color kSuccessCard{0.08f, 0.16f, 0.14f, 0.985f}, kFailureCard{0.19f, 0.09f, 0.09f, 0.985f};

// The sprite points at the texture, so it is declared after it and thus destroyed before it.
struct Placeholder {
    std::unique_ptr<Texture> texture;
    std::unique_ptr<Sprite> sprite;
};
// Keyed by NPC, so events that share one also share the figure that was drawn first. Sprites
// handed out from here die with the reset below.
std::map<std::string, Placeholder> npcSprites;

REGISTER_HOOK(ProcessStage::Reset, "InRunEventPlaceholderVisuals", [] { npcSprites.clear(); });

// A slab with a dark rim and one eye.
Placeholder DrawPlaceholder(const InRunEventDefinition& definition) {
    constexpr int kWidth = 16, kHeight = 24;
    const Color body = definition.PlaceholderColor, rim = LerpUnclamped(body, Color::Black(), 0.55f);
    const Color eye = definition.NpcId == InRunEventCatalog::BookSpiritNpcId ? Color{0.18f, 0.65f, 1, 1}
                                                                             : Color{0.82f, 0.72f, 0.42f, 1};
    std::vector<Color32> pixels(kWidth * kHeight, Color32{0, 0, 0, 0});
    // Both ends are inclusive, so columns 2 to 13 are 12 pixels wide. The corners must lie within
    // the 16 by 24 picture, as they become indexes directly.
    const auto fill = [&](int left, int bottom, int right, int top, const Color& color) {
        for (int y = bottom; y <= top; ++y)
            for (int x = left; x <= right; ++x)
                pixels[static_cast<std::size_t>(y * kWidth + x)] = ToColor32(color);
    };
    // Each fill paints over the one before, so the order goes from the outside in. The body leaves
    // one pixel of rim on every side, and the eye is 4 by 4.
    fill(2, 1, 13, 22, rim);
    fill(3, 2, 12, 21, body);
    fill(6, 13, 9, 16, eye);

    const std::string name = "Placeholder_" + definition.NpcId;
    Placeholder made;
    made.texture = std::make_unique<Texture>(name, kWidth, kHeight, pixels,
                                             TextureOptions{.filter = TextureFilter::Point});
    SpriteInfo info;
    info.rect = {0, 0, kWidth, kHeight};
    // At 16 pixels to the unit the figure is 1 unit wide and 1.5 units high.
    info.pixelsPerUnit = kWidth;
    made.sprite = std::make_unique<Sprite>(name, made.texture.get(), info);
    return made;
}

}  // namespace

Sprite* InRunEventPlaceholderVisuals::GetNpcSprite(const InRunEventDefinition* definition) {
    if (!definition) return nullptr;
    if (const auto* entry = InRunEventNpcVisualCatalog::Get(definition->NpcId); entry && entry->BodySprite)
        return entry->BodySprite.Get();
    // The first request creates an empty entry, which is known by its null sprite and drawn then;
    // later requests get the same sprite.
    Placeholder& placeholder = npcSprites[definition->NpcId];
    if (!placeholder.sprite) placeholder = DrawPlaceholder(*definition);
    return placeholder.sprite.get();
}

InRunEventPanel& InRunEventPanel::Instance() {
    // A hidden card is an inactive object, so the search has to reach those too, or a second card
    // would be made while the first is hidden.
    auto* existing = engine::World::Current().FindFirst<InRunEventPanel>(true);
    return existing
               ? *existing
               : Instantiate(*Load<SceneObject>(kTemplatePath), {.active = false}).Get<InRunEventPanel>();
}

void InRunEventPanel::OnCreate() {
    // The buttons are bound once for the panel's life. What a click does changes only through the
    // two stored callbacks.
    acceptButton->clicked.listeners.Add(this, &InRunEventPanel::Accept);
    declineButton->clicked.listeners.Add(this, &InRunEventPanel::Decline);
}

void InRunEventPanel::Show() {
    Object().SetActive(true);
    place_.Enter();
    GameplayInputGate::LockAll(this);
}

// This runs however the card is hidden, by a button, by Escape or from outside, so the release
// belongs here and not in the button handlers.
void InRunEventPanel::OnDisable() {
    place_.Leave();
    GameplayInputGate::UnlockAll(this);
}

// The callback was moved out of its member before this body runs, so clearing both members doesn't
// lose it. The card hides first, so that a callback may show the next card without having it
// closed again. An empty callback merely closes.
void InRunEventPanel::CloseAndCall(std::function<void()> callback) {
    acceptCallback_ = declineCallback_ = nullptr;
    Hide();
    if (callback) callback();
}

void InRunEventPanel::Fill(std::string_view title, std::string_view description,
                           const InRunEventDefinition* pictured, const Color& card,
                           std::string_view buttonKey) {
    // Callbacks left from an offer would otherwise answer for the next card, and would also keep
    // Escape from closing it.
    acceptCallback_ = declineCallback_ = nullptr;
    titleLabel->SetText(title);
    npcLabel->SetText("");
    descriptionLabel->SetText(description);
    objectiveLabel->SetText("");
    portrait->SetSprite(InRunEventPlaceholderVisuals::GetNpcSprite(pictured));
    // The picture's parent is switched along with it, so no empty frame remains.
    portrait->Object().Parent()->SetActive(pictured);
    // Without a picture the words have the card to themselves.
    RectTransform& words = descriptionLabel->Rect();
    // Only the horizontal position is set; the height stays as the template has it.
    words.SetAnchoredPosition({pictured ? kBesidePicture : 0, words.AnchoredPosition().y});
    descriptionLabel->SetHorizontal(pictured ? HorizontalAlign::Left : HorizontalAlign::Center);
    contentBackground->SetColor(card);
    acceptLabel->SetText(Texts::Get(buttonKey));
    ShowDecline(false);
}

// A button of its own stands in the middle.
void InRunEventPanel::ShowDecline(bool isShown) {
    declineButton->Object().SetActive(isShown);
    RectTransform& accept = acceptButton->Transform().MakeRect();
    accept.SetAnchoredPosition({isShown ? kBesideDecline : 0, accept.AnchoredPosition().y});
}

void InRunEventPanel::ShowOffer(const InRunEventDefinition* definition, std::function<void()> accept,
                                std::function<void()> decline) {
    if (!definition) return;
    // Fill clears the callbacks and hides the decline button, so it has to come before both are
    // set below.
    Fill(definition->NpcName(), "", definition, kPlainCard, "UI_AcceptTask");
    objectiveLabel->SetText(
        Texts::Get("UI_ObjectiveSummary", {definition->ObjectiveMaxHp, definition->RequiredSurvivalRounds}));
    declineLabel->SetText(Texts::Get("UI_DeclineTask"));
    // Declining needs both a callback from the caller and an event that allows it. The callback is
    // tested here, before it is moved away.
    ShowDecline(decline && definition->CanDecline);
    acceptCallback_ = std::move(accept);
    declineCallback_ = std::move(decline);
    Show();
}

// A result stores no callbacks, so its button and Escape both just close the card.
void InRunEventPanel::ShowResult(std::string_view message, bool isSuccess) {
    Fill(Texts::Get(isSuccess ? "UI_EventProgressTitle" : "UI_EventFailureTitle"), message, nullptr,
         isSuccess ? kSuccessCard : kFailureCard, "UI_Continue");
    Show();
}

void InRunEventPanel::ShowNpcDialogue(const InRunEventDefinition* definition) {
    // With no definition the card stays as it was, shown or hidden.
    if (!definition) return;
    Fill(definition->NpcName(), definition->CampDialogue(), definition, kPlainCard, "UI_Leave");
    Show();
}

}  // namespace game
