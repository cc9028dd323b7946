#include "app/damage_notice.h"

#include "core/language/content_variant_localization.h"
#include "core/language/localization_kit.h"
#include "engine/base/format.h"
#include "engine/base/log.h"
#include "engine/content/content_faults.h"
#include "engine/input/input.h"
#include "engine/registry/register.h"
#include "engine/render/camera.h"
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

constexpr Color kBackground{0.14f, 0.1f, 0.19f, 1}, kTitle{1, 0.85f, 0.54f, 1}, kText{0.93f, 0.9f, 0.97f, 1},
    kButton{0.36f, 0.27f, 0.5f, 1};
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

Button& AddButton(SceneObject& parent, const char* name, Vector2 position, std::string_view text) {
    SceneObject& object = AddRect(parent, name, position, {360, 90});
    object.Add<Image>([](Image& image) { image.SetColor(kButton); });
    AddText(object, "Text", {}, {340, 80},
            {.size = 40, .horizontal = HorizontalAlign::Center, .vertical = VerticalAlign::Middle}, kText,
            text);
    return object.Add<Button>();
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
    TextStyle style{
        .size = 64, .horizontal = HorizontalAlign::Center, .vertical = VerticalAlign::Middle, .wraps = true};
    AddText(interface, "Title", {0, 400}, {1700, 100}, style, kTitle,
            TextOf("DamagedTitle", "The game's own files aren't whole"));
    style.size = 34;
    AddText(interface, "Advice", {0, 280}, {1600, 140}, style, kText,
            canPlay
                ? TextOf("DamagedLooksText",
                         "They hold texts, so you can play without them.\nPut these files in "
                         "the game's folder \"content\" right, or get them anew.")
                : TextOf("DamagedText",
                         "Your progress is safe: the game doesn't touch it until they are mended.\nPut these "
                         "files in its folder \"content\" right, or get them anew, and start again."));
    style.size = 28;
    style.horizontal = HorizontalAlign::Left;
    style.vertical = VerticalAlign::Top;
    // What is wrong with a file may quote what looks like markup.
    style.hasMarkup = false;
    AddText(interface, "Files", {0, -20}, {1600, 440}, style, kText, Lines());

    DamageNotice& notice = interface.Add<DamageNotice>();
    AddButton(interface, "Quit", {canPlay ? 220.0f : 0, -400}, TextOf("Quit", "Quit"))
        .clicked.listeners.Add(&notice, [&world] { world.Quit(); });
    if (canPlay)
        AddButton(interface, "Play", {-220, -400}, TextOf("Start", "Play"))
            .clicked.listeners.Add(&notice, [&notice] { notice.wantsToPlay_ = true; });
    return notice;
}

void DamageNotice::OnUpdate() {
    if (Input::Shared().WentDown(key::kEscape)) World().Quit();
}

}  // namespace game
