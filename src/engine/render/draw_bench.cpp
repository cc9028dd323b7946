#include "engine/render/graphics_device.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"
#include "engine/window/screen.h"
#include "engine/window/window.h"

#include <SFML/Graphics.hpp>
#include <benchmark/benchmark.h>

namespace engine {
namespace {

constexpr int kSprites = 10'000, kTextures = 20, kWidth = 1280, kHeight = 720, kSide = 32;

// A disc, so that there are clear and half-clear pixels as in real pictures.
std::vector<Color32> MakeDisc(int number) {
    std::vector<Color32> pixels;
    for (int i = 0; i < kSide * kSide; ++i) {
        const float x = static_cast<float>(i % kSide) - 15.5f, y = static_cast<float>(i / kSide) - 15.5f;
        const float inside = std::clamp(15.5f - std::sqrt(x * x + y * y), 0.0f, 1.0f);
        pixels.push_back({static_cast<std::uint8_t>(number * 12), 200, 120, static_cast<std::uint8_t>(inside * 255)});
    }
    return pixels;
}

// Everybody walks in a circle of their own.
Vector2 PlaceAt(int sprite, int frame) {
    const float angle = static_cast<float>(frame) * 0.02f + static_cast<float>(sprite);
    const Vector2 middle{static_cast<float>(sprite * 37 % 1200 + 40), static_cast<float>(sprite * 61 % 640 + 40)};
    return middle + Vector2{std::cos(angle), std::sin(angle)} * 20;
}

// Takes everything and draws nothing.
class IdleDevice final : public GraphicsDevice {
public:
    void BeginPicture(int, int, float) override {}
    void Draw(const DrawView&, const DrawSink& sink) override { benchmark::DoNotOptimize(sink.Vertices().data()); }
    void EndPicture() override {}
    Bitmap ReadPicture() override { return {}; }
};

class Crowd {
public:
    explicit Crowd(GraphicsDevice* device) {
        world_.Module<Screen>().SetSize(kWidth, kHeight);
        world_.Module<DrawSystem>().SetDevice(device);
        SceneObject& eye = world_.Create("Camera");
        eye.Transform().SetPosition({kWidth / 2, kHeight / 2, -10});
        eye.Add<Camera>().halfHeight = kHeight / 2;
        for (int i = 0; i < kTextures; ++i) {
            textures_.push_back(std::make_unique<Texture>("Disc", kSide, kSide, MakeDisc(i)));
            sprites_.push_back(std::make_unique<Sprite>(
                "Disc", *textures_.back(), SpriteInfo{.rect = {0, 0, kSide, kSide}, .pixelsPerUnit = 1}));
        }
        for (int i = 0; i < kSprites; ++i) {
            SceneObject& object = world_.Create("Walker");
            SpriteRenderer& renderer = object.Add<SpriteRenderer>();
            const int texture = i * kTextures / kSprites;
            renderer.SetSprite(*sprites_[static_cast<std::size_t>(texture)]);
            renderer.SetSortingOrder(texture);
            walkers_.push_back(&object);
        }
    }
    void Walk() {
        ++frame_;
        for (int i = 0; i < kSprites; ++i)
            walkers_[static_cast<std::size_t>(i)]->Transform().SetLocalPosition(Vector3(PlaceAt(i, frame_)));
    }
    void Draw() { world_.Module<DrawSystem>().DrawPicture(); }
    const DrawSystem::Counts& Counts() { return world_.Module<DrawSystem>().LastCounts(); }

private:
    std::vector<std::unique_ptr<Texture>> textures_;
    std::vector<std::unique_ptr<Sprite>> sprites_;
    World world_;
    std::vector<SceneObject*> walkers_;
    int frame_ = 0;
};

Window& OffscreenWindow() {
    static const std::unique_ptr<Window> window = Window::Open({.width = 64, .height = 64, .isOffscreen = true});
    return *window;
}

// Our own work for 10,000 moving sprites from 20 textures. Aim: under 2 ms of one core.
void BM_SpritesCpu(benchmark::State& state) {
    IdleDevice device;
    Crowd crowd(&device);
    for (auto _ : state) {
        state.PauseTiming();
        crowd.Walk();
        state.ResumeTiming();
        crowd.Draw();
    }
    state.counters["calls"] = crowd.Counts().drawCalls;
}
BENCHMARK(BM_SpritesCpu)->Unit(benchmark::kMillisecond);

// The whole frame with the software renderer's part. Aim: no slower than the peer.
void BM_SpritesFrame(benchmark::State& state) {
    const std::unique_ptr<GraphicsDevice> device = GraphicsDevice::Create(OffscreenWindow());
    if (!device) return state.SkipWithError("no graphics context");
    Crowd crowd(device.get());
    for (auto _ : state) {
        crowd.Walk();
        crowd.Draw();
        device->Finish();
    }
}
BENCHMARK(BM_SpritesFrame)->Unit(benchmark::kMillisecond)->UseRealTime();

void BM_SpritesFrame_Peer(benchmark::State& state) {
    sf::RenderTexture target;
    if (!target.create(kWidth, kHeight)) return state.SkipWithError("no graphics context");
    std::vector<sf::Texture> textures(kTextures);
    for (int i = 0; i < kTextures; ++i) {
        textures[static_cast<std::size_t>(i)].create(kSide, kSide);
        textures[static_cast<std::size_t>(i)].update(reinterpret_cast<const sf::Uint8*>(MakeDisc(i).data()));
        textures[static_cast<std::size_t>(i)].setSmooth(true);
    }
    std::vector<sf::Sprite> sprites;
    for (int i = 0; i < kSprites; ++i) {
        sprites.emplace_back(textures[static_cast<std::size_t>(i * kTextures / kSprites)]);
        sprites.back().setOrigin(kSide / 2, kSide / 2);
    }
    int frame = 0;
    for (auto _ : state) {
        ++frame;
        target.clear();
        for (int i = 0; i < kSprites; ++i) {
            const Vector2 place = PlaceAt(i, frame);
            sprites[static_cast<std::size_t>(i)].setPosition(place.x, place.y);
            target.draw(sprites[static_cast<std::size_t>(i)]);
        }
        target.display();
        // Waits for the picture, as the other one does.
        target.setActive(true);
        glFinish();
    }
}
BENCHMARK(BM_SpritesFrame_Peer)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace engine

BENCHMARK_MAIN();
