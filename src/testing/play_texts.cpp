#include "testing/play_texts.h"

#include "engine/base/parse.h"
#include "engine/base/unicode.h"
#include "engine/language/language.h"
#include "engine/render/sprite.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/rect_transform.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/ui/canvas/canvas_group.h"
#include "engine/ui/canvas/points.h"
#include "engine/ui/graphics/image.h"
#include "engine/ui/graphics/masks.h"
#include "engine/ui/text/label.h"
#include "engine/window/screen.h"

#include <algorithm>

namespace game {
namespace {

// Names of keys and of languages are the same in every language.
constexpr std::string_view kUntranslated[] = {"Ctrl", "Shift", "Space", "Enter", "English"};
constexpr std::string_view kOwnNameOfChinese = "简体中文";
constexpr std::size_t kShortestWord = 4;

bool HasIdeograph(std::string_view text) {
    for (std::size_t at = 0; at < text.size();)
        if (const char32_t character = NextCharacter(text, at); character >= 0x3000 && character <= 0xFFEF)
            return true;
    return false;
}

bool HasEnglishWord(std::string_view text) {
    const auto isLetter = [](char c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; };
    for (auto end = text.begin(); end != text.end();) {
        const auto begin = std::find_if(end, text.end(), isLetter);
        end = std::find_if_not(begin, text.end(), isLetter);
        const std::string_view word(begin, end);
        if (word.size() >= kShortestWord && std::ranges::count(kUntranslated, word) == 0) return true;
    }
    return false;
}

// Of a screen of 1920 × 1080, on which the interface is laid out.
constexpr float kLeastSize = 22, kTolerance = 5;

Rect ScreenBox(const RectTransform& place, const Rect& part) {
    Camera* camera = CameraOf(place.Owner());
    const Vector2 corners[] = {
        WorldToScreen(camera, place.Owner().PointToWorld(Vector3{part.x, part.y, 0})),
        WorldToScreen(camera, place.Owner().PointToWorld(Vector3{part.XMax(), part.YMax(), 0}))};
    const Vector2 least{std::min(corners[0].x, corners[1].x), std::min(corners[0].y, corners[1].y)},
        most{std::max(corners[0].x, corners[1].x), std::max(corners[0].y, corners[1].y)};
    return {least.x, least.y, most.x - least.x, most.y - least.y};
}

// A tag may make some of the letters smaller than the label's own.
float LeastShareOfSize(std::string_view text) {
    constexpr std::string_view kTag = "<size=";
    float least = 1;
    for (std::size_t at = text.find(kTag); at != text.npos; at = text.find(kTag, at)) {
        at += kTag.size();
        const std::string_view value = text.substr(at, text.find('>', at) - at);
        if (value.ends_with('%'))
            least = std::min(least, ParseFloat(value.substr(0, value.size() - 1)) / 100);
    }
    return least;
}

bool ReachesOutOf(const Rect& room, const Rect& box, float tolerance) {
    return box.x < room.x - tolerance || box.y < room.y - tolerance || box.XMax() > room.XMax() + tolerance ||
           box.YMax() > room.YMax() + tolerance;
}

bool IsCutByMask(const SceneObject& object) {
    for (const SceneObject* above = object.Parent(); above; above = above->Parent())
        if (above->TryGet<RectMask>() || above->TryGet<ImageMask>()) return true;
    return false;
}

bool IsFadedOut(const Label& label) {
    for (const SceneObject* object = &label.Object(); object; object = object->Parent())
        if (const auto* group = object->TryGet<CanvasGroup>(); group && group->Alpha() == 0) return true;
    return false;
}

std::string DescribeFaults(const std::vector<Label*>& labels) {
    const bool isChinese = Language::Shared().Selected()->language == "zh";
    std::string faults;
    for (const Label* label : labels) {
        if (!label->IsActiveAndEnabled() || IsFadedOut(*label)) continue;
        const std::string text = PlainText(label->Text());
        const bool isForeign =
            isChinese ? HasEnglishWord(text) : HasIdeograph(text) && text != kOwnNameOfChinese;
        if (isForeign || text.find_first_of("_{}") != std::string::npos)
            faults += Format("{0}/{1}: {2}\n", label->Object().Parent()->Name(), label->Name(), text);
    }
    return faults;
}

std::string DescribeCramped(World& world) {
    const Vector2 screen = world.Module<Screen>().Size();
    const float unit = std::min(screen.x / 1920, screen.y / 1080);
    std::string faults;
    for (Label* label : world.FindAll<Label>()) {
        const engine::Canvas* canvas = label->Object().TryGetAbove<engine::Canvas>();
        // In the world a text is as large as the camera makes it.
        if (!label->IsActiveAndEnabled() || IsFadedOut(*label) || !canvas ||
            canvas->Root().Mode() == CanvasMode::World)
            continue;
        const TextLayout& layout = label->Layout();
        if (layout.Quads().empty()) continue;
        const Rect place = label->Rect().LocalRect(), drawn = layout.DrawnBounds();
        const Rect letters =
            ScreenBox(label->Rect(), {place.x + drawn.x, place.y + drawn.y, drawn.width, drawn.height});
        const Rect room = ScreenBox(label->Rect(), place);
        const float size = layout.FontSize() * LeastShareOfSize(label->Text()) * room.height /
                           std::max(place.height, 1.0f) / unit;
        const auto tell = [&](const char* fault) {
            faults += Format("{0}, {1}: {2}\n", label->Object().Path(), fault, PlainText(label->Text()));
        };
        if (size < kLeastSize - 0.5f) tell(Format("size {0:F1}", size).c_str());
        if (ReachesOutOf(room, letters, kTolerance * unit)) tell("out of its place");
        if (!IsCutByMask(label->Object()) && ReachesOutOf({0, 0, screen.x, screen.y}, letters, 1))
            tell("off the screen");
    }
    return faults;
}

}  // namespace

std::string PlainText(std::string_view text) {
    std::string plain;
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (const std::size_t end = text[at] == '<' ? text.find('>', at) : text.npos; end != text.npos)
            at = end;
        else
            plain += text[at];
    }
    return plain;
}

double SecondsToRead(std::string_view text) {
    // A Chinese letter has three bytes.
    constexpr double kBytesPerSecond = 12;
    return 0.5 + static_cast<double>(PlainText(text).size()) / kBytesPerSecond;
}

std::string DescribeTextFaults(const SceneObject& root) {
    return DescribeFaults(root.GetAllBelow<Label>());
}

std::string DescribeTextFaults(GameDriver& game) {
    return DescribeFaults(game.World().FindAll<Label>()) + DescribeCramped(game.World());
}

std::set<std::string> ThingsOnScreen(GameDriver& game) {
    std::set<std::string> things;
    const auto add = [&](const Component& part, const std::string& content, float alpha) {
        constexpr float kLeastAlpha = 0.03f;
        const std::string path = part.Object().Path();
        if (part.IsActiveAndEnabled() && alpha > kLeastAlpha && !path.starts_with("Dialogue/"))
            things.insert(path + ": " + content);
    };
    const auto alphaOf = [](const Graphic& graphic) {
        return graphic.Color().a * CanvasGroup::Above(graphic.Object()).alpha;
    };
    for (const Label* label : game.World().FindAll<Label>())
        if (!label->Text().empty()) add(*label, PlainText(label->Text()), alphaOf(*label));
    for (const Image* image : game.World().FindAll<Image>())
        add(*image, image->ShownSprite() ? image->ShownSprite()->Name() : "plain", alphaOf(*image));
    for (const SpriteRenderer* picture : game.World().FindAll<SpriteRenderer>())
        if (picture->Sprite()) add(*picture, picture->Sprite()->Name(), picture->Color().a);
    return things;
}

std::string DescribeDifferences(const std::set<std::string>& before, const std::set<std::string>& after) {
    std::string differences;
    for (const std::string& thing : before)
        if (!after.contains(thing)) differences += "gone: " + thing + "\n";
    for (const std::string& thing : after)
        if (!before.contains(thing)) differences += "new: " + thing + "\n";
    return differences;
}

}  // namespace game
