#include "app/damage_notice.h"

#include "core/language/content_variant_localization.h"
#include "core/language/localization_kit.h"
#include "engine/base/format.h"
#include "engine/base/log.h"
#include "engine/content/assets.h"
#include "engine/content/content_faults.h"
#include "engine/input/input.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
#include "engine/render/sprite.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_scaler.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/pointer/hit_tester.h"
#include "engine/ui/text/label.h"
#include "engine/ui/widgets/button.h"

namespace game {

REGISTER_TYPE(DamageNotice);

namespace {

constexpr Color kBackground{0.106f, 0.075f, 0.133f, 1}, kTitle{1, 0.85f, 0.54f, 1},
    kText{1, 0.973f, 0.906f, 1};
constexpr Vector2 kButton{416, 96};
// What fits above the buttons, with two lines each. The log has them all.
constexpr std::size_t kMostLines = 6;
constexpr std::size_t kLongestLine = 160;

// The tables of texts may be what is damaged.
std::string TextOf(std::string_view key, std::string_view english) {
    return LocalizationKit::GetLocalizedTextOrFallback("MainMenu", key, english);
}

SceneObject& AddRect(SceneObject& parent, const char* name, Vector2 position, Vector2 size) {
    SceneObject& object = parent.World().Create(name, &parent);
    constexpr Vector2 kMiddle{0.5f, 0.5f};
    object.Transform().MakeRect().SetAll(kMiddle, kMiddle, kMiddle, position, size);
    return object;
}

Label& AddText(SceneObject& parent, const char* name, Vector2 position, Vector2 size, const TextStyle& style,
               const Color& color, std::string_view text) {
    return AddRect(parent, name, position, size).Add<Label>([&](Label& label) {
        label.SetStyle(style);
        label.SetColor(color);
        label.SetText(text);
    });
}

// The pictures are no part of what is compared. Where one is missing, a plain surface stands in.
Image& AddPlate(SceneObject& parent, const char* name, Vector2 position, Vector2 size,
                std::string_view sprite) {
    return AddRect(parent, name, position, size).Add<Image>([&](Image& image) {
        image.SetKind(ImageKind::Sliced);
        image.SetSprite(Load<Sprite>(Format("Sprites/UI/{0}", sprite)));
    });
}

Button& AddButton(SceneObject& parent, const char* name, float x, std::string_view sprite,
                  std::string_view text) {
    SceneObject& object = AddPlate(parent, name, {x, -350}, kButton, sprite).Object();
    AddText(object, "Text", {0, 3}, kButton - Vector2{32, 16},
            {.size = 36,
             .isBold = true,
             .horizontal = HorizontalAlign::Center,
             .vertical = VerticalAlign::Middle},
            kText, text);
    return object.Add<Button>([&](Button& button) {
        button.SetTransition(LookTransition::SpriteSwap);
        button.SetSprites({.highlighted = Load<Sprite>(Format("Sprites/UI/{0}Highlighted", sprite)),
                           .pressed = Load<Sprite>(Format("Sprites/UI/{0}Pressed", sprite)),
                           .pressedShift = {0, -3}});
    });
}

std::string Lines() {
    std::string lines;
    const std::vector<ContentFault>& faults = ContentFaults();
    for (std::size_t i = 0; i < faults.size() && i < kMostLines; ++i) {
        const std::string& text = faults[i].text;
        lines += text.substr(0, kLongestLine) + (text.size() > kLongestLine ? " …\n" : "\n");
    }
    if (faults.size() > kMostLines)
        lines += Format(TextOf("DamagedMore", "and {0} more"), faults.size() - kMostLines);
    return lines;
}

}  // namespace

DamageNotice& DamageNotice::Show(engine::World& world) {
    for (const ContentFault& fault : ContentFaults()) LogWarning("The game isn't whole: " + fault.text);
    try {
        ContentVariantLocalization::Start();
    } catch (const Error& error) {
        LogWarning("The notice is in English: " + error.Message());
    }
    SceneObject& camera = world.Create("Camera");
    camera.SetTag("MainCamera");
    camera.Add<Camera>([](Camera& eye) { eye.clearColor = kBackground; });
    SceneObject& interface = world.Create("DamageNotice");
    interface.Add<Canvas>();
    interface.Add<CanvasScaler>([](CanvasScaler& scaler) {
        scaler.SetValues({.mode = ScaleMode::ScaleWithScreen, .screenMatch = ScreenMatch::Expand});
    });
    interface.Add<HitTester>();

    const bool canPlay = IsContentWhole();
    AddPlate(interface, "Panel", {0, 20}, {1720, 960}, "Panel");
    AddPlate(interface, "List", {0, 20}, {1600, 500}, "PanelSunken");
    TextStyle style{.size = 48,
                    .isBold = true,
                    .horizontal = HorizontalAlign::Center,
                    .vertical = VerticalAlign::Middle,
                    .wraps = true};
    AddText(interface, "Title", {0, 432}, {1600, 80}, style, kTitle,
            TextOf("DamagedTitle", "Some of the game's files are damaged"));
    style.size = 30;
    style.isBold = false;
    AddText(
        interface, "Advice", {0, 336}, {1600, 110}, style, kText,
        canPlay
            ? TextOf("DamagedLooksText",
                     "Only words are missing, so you can still play.\nMend these files in the game's "
                     "folder \"content\", or download the game again.")
            : TextOf("DamagedText",
                     "Your progress is safe: the game doesn't touch it until they are mended.\nMend these "
                     "files in the game's folder \"content\", or download the game again."));
    style.size = 24;
    style.horizontal = HorizontalAlign::Left;
    style.vertical = VerticalAlign::Top;
    // What is wrong with a file may quote what looks like markup.
    style.hasMarkup = false;
    AddText(interface, "Files", {0, 20}, {1540, 456}, style, kText, Lines());

    DamageNotice& notice = interface.Add<DamageNotice>();
    AddButton(interface, "Quit", canPlay ? -232.0f : 0, canPlay ? "Button" : "HotButton",
              TextOf("Quit", "Quit"))
        .clicked.listeners.Add(&notice, [&world] { world.Quit(); });
    if (canPlay)
        AddButton(interface, "Play", 232, "HotButton", TextOf("Start", "Play"))
            .clicked.listeners.Add(&notice, [&notice] { notice.wantsToPlay_ = true; });
    return notice;
}

void DamageNotice::OnUpdate() {
    if (Input::Shared().WentDown(key::kEscape)) World().Quit();
}

}  // namespace game
