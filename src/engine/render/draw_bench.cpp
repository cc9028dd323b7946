#include "engine/base/testing/allocation_count.h"
#include "engine/render/camera.h"
#include "engine/render/draw_system.h"
#include "engine/render/graphics_device.h"
#include "engine/render/mesh_renderer.h"
#include "engine/render/sprite_renderer.h"
#include "engine/scene/world.h"
#include "engine/window/screen.h"
#include "engine/window/window.h"

#include <GLES3/gl3.h>
#include <benchmark/benchmark.h>
#include <SFML/Graphics.hpp>

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>
#include <csignal>
#include <cstdlib>

namespace engine {
namespace {

constexpr int kSprites = 10'000, kTextures = 20, kWidth = 1280, kHeight = 720, kSide = 32;

// A disc, so that there are clear and half-clear pixels as in real pictures.
std::vector<Color32> MakeDisc(int number) {
    std::vector<Color32> pixels;
    for (int i = 0; i < kSide * kSide; ++i) {
        const float x = static_cast<float>(i % kSide) - 15.5f, y = static_cast<float>(i / kSide) - 15.5f;
        const float inside = std::clamp(15.5f - std::sqrt(x * x + y * y), 0.0f, 1.0f);
        pixels.push_back(
            {static_cast<std::uint8_t>(number * 12), 200, 120, static_cast<std::uint8_t>(inside * 255)});
    }
    return pixels;
}

// Everybody walks in a circle of their own.
Vector2 PlaceAt(int sprite, int frame) {
    const float angle = static_cast<float>(frame) * 0.02f + static_cast<float>(sprite);
    const Vector2 middle{static_cast<float>(sprite * 37 % 1200 + 40),
                         static_cast<float>(sprite * 61 % 640 + 40)};
    return middle + Vector2{std::cos(angle), std::sin(angle)} * 20;
}

// Takes everything and draws nothing.
class IdleDevice final : public GraphicsDevice {
public:
    void BeginPicture(int, int, float, const PostProfile*) override {}
    void Draw(const DrawView&, const DrawSink& sink) override {
        benchmark::DoNotOptimize(sink.Vertices().data());
    }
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

// Our own work for 10,000 moving sprites from 20 textures. Aim: under 2 ms of one core, without
// allocating. [2 ms, allocations = 0]
void BM_SpritesCpu(benchmark::State& state) {
    IdleDevice device;
    Crowd crowd(&device);
    crowd.Draw();
    std::int64_t during = 0;
    for (auto _ : state) {
        state.PauseTiming();
        crowd.Walk();
        const std::int64_t before = allocationCount;
        state.ResumeTiming();
        crowd.Draw();
        during += allocationCount - before;
    }
    state.counters["calls"] = crowd.Counts().drawCalls;
    state.counters["allocations"] = static_cast<double>(during);
}
BENCHMARK(BM_SpritesCpu)->Unit(benchmark::kMillisecond);

// A canvas of so many letters, in runs of a word each.
class Letters : public Component, public Drawable {
public:
    Letters() : item_(*this) { item_.isAlwaysVisible = true; }
    void OnLiveChanged(bool isLive) override { isLive ? item_.Enter(Object(), InstanceId()) : item_.Leave(); }
    void Draw(DrawSink& sink) override {
        DrawState state;
        state.material = &Material::ForInterface();
        for (std::size_t at = 0; at < corners_.size(); at += kWord)
            sink.AddQuads(state, std::span(corners_).subspan(at, kWord), &Transform().LocalToWorld());
    }

private:
    static constexpr std::size_t kWord = 6 * 4;
    DrawItem item_;
    std::vector<Vertex> corners_ = std::vector<Vertex>(12'000 * 4);
};

// 12,000 letters taken over from canvases into the picture's stream. Aim: under 2 ms up to the draw call.
// [2 ms, allocations = 0]
void BM_Letters(benchmark::State& state) {
    IdleDevice device;
    World world;
    world.Module<DrawSystem>().SetDevice(&device);
    world.Create("Camera").Add<Camera>();
    world.Create("Letters").Add<Letters>();
    world.Module<DrawSystem>().DrawPicture();
    const std::int64_t before = allocationCount;
    for (auto _ : state) world.Module<DrawSystem>().DrawPicture();
    state.counters["allocations"] = static_cast<double>(allocationCount - before);
}
BENCHMARK(BM_Letters)->Unit(benchmark::kMillisecond);

// Floating texts: every vertex of 12,000 letters is written anew and handed to a mesh. Aim: under 2 ms up to
// the draw call. [2 ms, allocations = 0]
void BM_MeshLetters(benchmark::State& state) {
    constexpr std::size_t kLetters = 12'000;
    struct Corner {
        Vector3 position, normal;
        Color32 color;
        Vector4 uv0;
        Vector2 uv1;
    };
    constexpr VertexAttribute kLayout[] = {{VertexPart::Position, 3},
                                           {VertexPart::Normal, 3},
                                           {VertexPart::Color, 4},
                                           {VertexPart::Uv0, 4},
                                           {VertexPart::Uv1, 2}};
    IdleDevice device;
    World world;
    world.Module<DrawSystem>().SetDevice(&device);
    world.Create("Camera").Add<Camera>();
    Mesh mesh("Letters");
    mesh.SetVertexLayout(kLetters * 4, kLayout);
    std::vector<std::uint32_t> indices;
    for (std::uint32_t i = 0; i < kLetters * 4; i += 4)
        indices.insert(indices.end(), {i, i + 1, i + 2, i, i + 2, i + 3});
    mesh.SetIndices(indices);
    mesh.SetBounds({{}, {5000, 5000, 5000}});
    world.Create("Letters").Add<MeshRenderer>().SetMesh(mesh);
    std::vector<Corner> corners(kLetters * 4);
    float rise = 0;
    const auto draw = [&] {
        rise += 0.01f;
        for (std::size_t i = 0; i < corners.size(); ++i) {
            const float x = static_cast<float>(i / 4 % 100) + static_cast<float>(i & 1),
                        y = static_cast<float>(i / 400);
            corners[i] = {
                {x, y + rise, 0}, {0, 0, -1}, {255, 255, 255, 200}, {x * 0.01f, y * 0.01f, 0, 1}, {0, 1}};
        }
        mesh.UploadVertices(0, std::span<const Corner>(corners));
        mesh.SetIndexRange(0, indices.size());
        world.Module<DrawSystem>().DrawPicture();
    };
    draw();
    const std::int64_t before = allocationCount;
    for (auto _ : state) draw();
    state.counters["allocations"] = static_cast<double>(allocationCount - before);
}
BENCHMARK(BM_MeshLetters)->Unit(benchmark::kMillisecond);

// The whole frame, with the software renderer's part. Aim: as fast as the peer. [1.1 * peer]
void BM_SpritesFrame(benchmark::State& state) {
    // Closed at the end: the peer needs the thread's one place for a context.
    const std::unique_ptr<Window> window = Window::Open({.width = 64, .height = 64, .isOffscreen = true});
    const std::unique_ptr<GraphicsDevice> device = GraphicsDevice::Create(*window);
    if (!device) return state.SkipWithError("no graphics context");
    Crowd crowd(device.get());
    const auto draw = [&] {
        crowd.Walk();
        crowd.Draw();
        device->Finish();
    };
    // The driver compiles its code for the first picture.
    draw();
    for (auto _ : state) draw();
}
BENCHMARK(BM_SpritesFrame)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

// The peer can't draw without a display: on a machine that has none, one without a screen runs for as long as
// this lives.
class BorrowedDisplay {
public:
    BorrowedDisplay() {
        if (std::getenv("DISPLAY")) return;
        int ends[2];
        if (pipe(ends) != 0) return;
        server_ = fork();
        if (server_ == 0) {
            // Whatever ends this program ends it too.
            prctl(PR_SET_PDEATHSIG, SIGTERM);
            const int nowhere = open("/dev/null", O_RDWR);
            dup2(nowhere, 1);
            dup2(nowhere, 2);
            const std::string number = std::to_string(ends[1]);
            execlp("Xvfb", "Xvfb", "-displayfd", number.c_str(), "-screen", "0", "1280x720x24", "-noreset",
                   nullptr);
            _exit(1);
        }
        close(ends[1]);
        char name[16] = ":";
        if (read(ends[0], name + 1, sizeof name - 2) > 0) {
            name[std::strcspn(name, "\n")] = 0;
            setenv("DISPLAY", name, 1);
        }
        close(ends[0]);
    }
    ~BorrowedDisplay() {
        if (server_ <= 0) return;
        unsetenv("DISPLAY");
        kill(server_, SIGTERM);
        waitpid(server_, nullptr, 0);
    }

private:
    pid_t server_ = 0;
};

void BM_SpritesFrame_Peer(benchmark::State& state) {
    static const BorrowedDisplay display;
    if (!std::getenv("DISPLAY")) return state.SkipWithError("no display");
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
    const auto draw = [&] {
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
    };
    draw();
    for (auto _ : state) draw();
    target.setActive(false);
}
BENCHMARK(BM_SpritesFrame_Peer)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

}  // namespace
}  // namespace engine

BENCHMARK_MAIN();
