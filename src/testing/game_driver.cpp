#include "testing/game_driver.h"

#include "testing/finger.h"

#include "app/running_game.h"
#include "combat/unit_state/values/unit_id.h"
#include "core/language/content_variant_localization.h"
#include "engine/base/parse.h"
#include "engine/base/random.h"
#include "engine/base/repeatable.h"
#include "engine/base/test_mode.h"
#include "engine/input/input.h"
#include "engine/render/camera.h"
#include "engine/render/draw_system.h"
#include "engine/render/testing/test_device.h"
#include "engine/scene/process_hooks.h"
#include "engine/scene/rect_transform.h"
#include "engine/storage/preferences.h"
#include "engine/ui/canvas/canvas.h"
#include "engine/window/screen.h"
#include "engine/window/window.h"
#include "field/grid/grid_unit_place_holder.h"
#include "field/grid/input/input_helper.h"
#include "save/format/save_file_policy.h"

#include <filesystem>
#include <set>

namespace game {
namespace {

// A hand takes some frames to get somewhere, and what follows it needs a few more to settle.
constexpr int kGlideFrames = 8, kSettleFrames = 6;
// Farther than any threshold at which a press becomes a drag.
constexpr float kDragStartPixels = 14;

// Every id that the saves name, and some that aren't a unit's.
std::set<UnitId> SavedIds() {
    std::set<UnitId> ids;
    const FilePath folder = SaveFilePolicy::GetPath(kAutoSave).parent_path();
    if (!FolderExists(folder)) return ids;
    for (const FileInfo& file : ListFiles(folder, "*.json*")) {
        std::string digits;
        for (const std::uint8_t byte : ReadBinaryFile(folder / file.name)) {
            const char character = static_cast<char>(byte);
            if (HexDigit(character) >= 0) {
                digits += character;
                continue;
            }
            if (const auto id = UnitId::TryParse(digits)) ids.insert(*id);
            digits.clear();
        }
    }
    return ids;
}

std::uint64_t idSeed = 0;

// Another process may have begun the run that is continued with the same seed. Its units come back after new
// ones were made, which mustn't have their ids.
void FollowSeedWithNewIds() {
    // More than any run draws.
    constexpr int kMostIds = 1 << 16;
    const std::set<UnitId> saved = SavedIds();
    const auto isNew = [&] {
        UnitId::FollowSeed(idSeed);
        for (int count = 0; count < kMostIds; ++count)
            if (saved.contains(UnitId::Create())) return false;
        return true;
    };
    // Above all that a start sets.
    while (!saved.empty() && !isNew()) idSeed += std::uint64_t{1} << 48;
    UnitId::FollowSeed(idSeed);
}

// Unit templates draw ids only the first time that they are loaded, so the seeded ids begin after them. Hooks
// run in the order of their names.
REGISTER_HOOK(ProcessStage::AfterFirstScene, "UnitTemplates, then ids", &FollowSeedWithNewIds);

// Only one game runs at a time.
std::optional<Repeatable> repeatable;

// The mouse of the driver, or the finger in its place.
bool isFinger = false, isFingerDown = false;
Vector2 fingerPlace;

void Point(Vector2 pixel) {
    fingerPlace = pixel;
    if (!isFinger)
        Input::Shared().Push(PointerInput{pixel});
    else if (isFingerDown)
        Input::Shared().Push(TouchInput{1, TouchInput::Kind::Move, pixel});
}

// True when a finger did it.
bool PressByFinger(std::int32_t code, bool isDown) {
    if (!isFinger || code != key::kMouse0) return false;
    isFingerDown = isDown;
    using enum TouchInput::Kind;
    Input::Shared().Push(TouchInput{1, isDown ? Begin : End, fingerPlace});
    return true;
}

// The player aims with the copy of the held unit, and that floats above the finger.
Vector2 BelowHeldUnit(Vector2 pixel, World& world) {
    const GridUnitPlaceHolder* hand = isFinger ? GridUnitPlaceHolder::TryGetExisting() : nullptr;
    if (!hand || !hand->IsHoldingUnit()) return pixel;
    const float reported = world.Module<Screen>().DotsPerInch();
    const float lift = (reported > 0 ? reported : 160) * hand->dragFingerOffsetCm / 2.54f;
    return {pixel.x, std::max(1.0f, pixel.y - lift)};
}

Vector2 SeenBy(const Camera* camera, Vector3 position) {
    if (!camera) ThrowInvalidOperation("There is no camera to aim through.");
    const Vector3 pixel = camera->WorldToScreen(position);
    return {pixel.x, pixel.y};
}

const Canvas* CanvasAbove(const SceneObject& object) {
    for (const SceneObject* at = &object; at; at = at->Parent())
        if (const Canvas* canvas = at->TryGet<Canvas>()) return canvas;
    return nullptr;
}

SceneObject* FindActive(SceneObject& object, std::string_view path) {
    if (!object.IsActive()) return nullptr;
    if (path.ends_with(object.Name()) && ("/" + object.Path()).ends_with("/" + std::string(path)))
        return &object;
    for (int child = 0; child < object.ChildCount(); ++child)
        if (SceneObject* found = FindActive(object.Child(child), path)) return found;
    return nullptr;
}

}  // namespace

void PlayByFinger(bool isOn) {
    isFinger = isOn;
    isFingerDown = false;
}

Aim::Aim(const SceneObject& object) : kind_(Kind::Object), object_(const_cast<SceneObject*>(&object)) {}

Aim Aim::InWorld(Vector3 position) {
    return {Kind::World, position};
}

Aim Aim::OnScreen(Vector2 pixel) {
    return {Kind::Screen, {pixel.x, pixel.y, 0}};
}

Vector2 Aim::Pixel(World& world) const {
    if (kind_ == Kind::Screen) return {place_.x, place_.y};
    const Camera* main = world.Module<Cameras>().Main();
    if (kind_ == Kind::World) return SeenBy(main, place_);
    if (!object_) ThrowInvalidOperation("What the pointer aims at is gone.");

    Vector3 position = object_->Transform().Position();
    if (const RectTransform* rect = object_->Transform().TryRect()) {
        const auto corners = rect->WorldCorners();
        position = (corners[0] + corners[2]) * 0.5f;
    }
    const Canvas* canvas = CanvasAbove(*object_);
    if (canvas && canvas->IsOverlay()) return {position.x, position.y};
    return SeenBy(canvas && canvas->EventCamera() ? canvas->EventCamera() : main, position);
}

GameDriver::GameDriver() = default;

GameDriver::~GameDriver() {
    Quit();
}

void GameDriver::Start(const PlayOptions& options) {
    Quit();
    ResetStatics();
    Random::Shared() = Random(options.seed);
    repeatable.emplace(options.seed);
    Preferences::Shared().SetText(ContentVariantLocalization::LanguagePrefsKey, options.language);
    window_ = Window::OpenNull(options.width, options.height);
    game_ = std::make_unique<RunningGame>(*window_, nullptr);
    // Units of an earlier start may come back from a save, so each start has ids of its own.
    idSeed = std::uint64_t{options.seed} << 16 | static_cast<std::uint64_t>(starts_++);
    if (!game_->Start(options.scene))
        ThrowInvalidOperation("The game doesn't start with '" + options.scene + "'.");
    // The pointer rests in a corner, where it hovers over nothing.
    Input::Shared().Push(PointerInput{{1, 1}});
    MoveTo(Aim::OnScreen({1, 1}));
}

void GameDriver::Quit() {
    if (!game_) return;
    game_.reset();
    window_.reset();
    repeatable.reset();
    Preferences::Shared().Flush();
}

World& GameDriver::World() const {
    if (!game_) ThrowInvalidOperation("The game isn't running: call Start first.");
    return game_->World();
}

void GameDriver::Step(int frames) {
    World();
    for (int frame = 0; frame < frames; ++frame) game_->Step(kFrameSeconds);
}

void GameDriver::StepFor(double seconds) {
    World();
    game_->Step(seconds);
}

void GameDriver::Run(double seconds) {
    World();
    const auto length = std::lround(seconds / kFrameSeconds);
    const auto frames = (length + framesAtOnce_ - 1) / framesAtOnce_;
    // All frames last as long, so that none is left over.
    const double share = frames > 0 ? static_cast<double>(length) / static_cast<double>(frames) : 0;
    for (auto left = frames; left > 0; --left) game_->Step(kFrameSeconds * share);
}

bool GameDriver::RunUntil(FunctionRef<bool()> condition, double seconds) {
    World();
    for (auto left = std::lround(seconds / kFrameSeconds); !condition(); left -= framesAtOnce_) {
        if (left <= 0) return false;
        game_->Step(kFrameSeconds * framesAtOnce_);
    }
    return true;
}

UnwatchedTime::UnwatchedTime(GameDriver& game) : game_(game), before_(game.framesAtOnce_) {
    // Twelve a second. The game is playable with fewer, and a second has a whole number of them.
    constexpr int kFramesInOne = 5;
    if (!LongTests()) game.framesAtOnce_ = kFramesInOne;
}

UnwatchedTime::~UnwatchedTime() {
    game_.framesAtOnce_ = before_;
}

SceneObject* GameDriver::TryFind(std::string_view path) const {
    for (const auto& scene : World().Scenes())
        for (int root = 0; root < scene->RootCount(); ++root)
            if (SceneObject* found = FindActive(scene->Root(root), path)) return found;
    return path.find('/') == std::string_view::npos ? World().FindByName(path) : nullptr;
}

SceneObject& GameDriver::Find(std::string_view path) const {
    if (SceneObject* found = TryFind(path)) return *found;
    ThrowNotFound(path);
}

void GameDriver::ThrowNotFound(std::string_view what) {
    ThrowInvalidOperation("The running game has no '" + std::string(what) + "'.");
}

void GameDriver::HoldKey(std::int32_t code) {
    if (!PressByFinger(code, true)) Input::Shared().Push(KeyInput{code, true});
    Step();
}

void GameDriver::ReleaseKey(std::int32_t code) {
    if (!PressByFinger(code, false)) Input::Shared().Push(KeyInput{code, false});
    Step();
}

void GameDriver::PressKey(std::int32_t code) {
    HoldKey(code);
    ReleaseKey(code);
}

void GameDriver::MoveTo(const Aim& aim) {
    pointer_ = aim.Pixel(World());
    Point(pointer_);
    Step();
}

void GameDriver::Click(const Aim& aim, std::int32_t button) {
    MoveTo(aim);
    PressKey(button);
}

void GameDriver::Wheel(float notches) {
    Input::Shared().Push(WheelInput{{0, notches}});
    Step();
}

void GameDriver::Drag(const Aim& from, const Aim& to) {
    BeginDrag(from);
    DragTo(to);
    Drop();
}

void GameDriver::BeginDrag(const Aim& from) {
    MoveTo(from);
    HoldKey(key::kMouse0);
    MoveTo(Aim::OnScreen(pointer_ + Vector2(0, 2)));
    const float start =
        isFinger ? InputHelper::TouchSlop(World().Module<Screen>().Size()) + 2 : kDragStartPixels;
    MoveTo(Aim::OnScreen(pointer_ + Vector2(0, start)));
}

void GameDriver::DragTo(const Aim& to) {
    Glide(to, [this](Vector2 pixel) { Point(BelowHeldUnit(pixel, World())); });
}

void GameDriver::Drop() {
    ReleaseKey(key::kMouse0);
    Step(2);
}

void GameDriver::Glide(const Aim& to, FunctionRef<void(Vector2)> move) {
    for (int left = kGlideFrames; left > 0; --left) {
        pointer_ += (to.Pixel(World()) - pointer_) / static_cast<float>(left);
        move(pointer_);
        Step();
    }
    Step(kSettleFrames);
}

void GameDriver::Tap(const Aim& aim) {
    pointer_ = aim.Pixel(World());
    for (const auto kind : {TouchInput::Kind::Begin, TouchInput::Kind::End}) {
        Input::Shared().Push(TouchInput{1, kind, pointer_});
        Step(2);
    }
}

void GameDriver::Swipe(const Aim& from, const Aim& to) {
    pointer_ = from.Pixel(World());
    Input::Shared().Push(TouchInput{1, TouchInput::Kind::Begin, pointer_});
    Step(2);
    Glide(to, [](Vector2 pixel) { Input::Shared().Push(TouchInput{1, TouchInput::Kind::Move, pixel}); });
    Input::Shared().Push(TouchInput{1, TouchInput::Kind::End, pointer_});
    Step(3);
}

Bitmap GameDriver::Picture() {
    DrawSystem& drawing = World().Module<DrawSystem>();
    drawing.SetDevice(TestDevice());
    drawing.DrawPicture();
    Bitmap picture = drawing.Capture();
    drawing.SetDevice(nullptr);
    return picture;
}

void GameDriver::SavePicture(const std::string& name) {
    const std::filesystem::path folder = "build/pictures";
    std::filesystem::create_directories(folder);
    Picture().Save(folder / (name + ".png"));
}

}  // namespace game
