#pragma once

#include "engine/render/draw_system.h"
#include "engine/render/graphics_device.h"
#include "engine/render/sprite_renderer.h"

#include <vector>

namespace game {

// Paints nothing, but notes where on the screen each picture shows a sprite, as long as it lives. With it a
// test sees what a player does, which may lie beside what the rules know.
class Onlooker : public engine::GraphicsDevice {
public:
    Onlooker(engine::World& world, Ref<engine::Sprite> watched)
        : drawing_(world.Module<engine::DrawSystem>()), sprite_(std::move(watched)) {
        drawing_.SetDevice(this);
    }
    Onlooker(const Onlooker&) = delete;
    ~Onlooker() override { drawing_.SetDevice(nullptr); }

    // Its middle in pixels from the lower left corner, each time that it was drawn.
    std::vector<Vector2> places;
    int pictures = 0;

    void BeginPicture(int, int, float, const engine::PostProfile*) override { ++pictures; }
    void Draw(const engine::DrawView& view, const engine::DrawSink& sink) override {
        for (const engine::DrawSink::Batch& batch : sink.Batches()) {
            if (batch.mesh || batch.state.texture != sprite_->Texture()) continue;
            for (std::uint32_t i = 0; i < batch.indexCount; i += 6) {
                const engine::Vertex* corners = &sink.Vertices()[sink.Indices()[batch.firstIndex + i]];
                if (Vector2{corners[0].uv0.x, corners[0].uv0.y} != sprite_->Uv().Min()) continue;
                const Vector3 middle =
                    view.worldToClip.MultiplyPoint((corners[0].position + corners[2].position) / 2);
                places.push_back((middle.XY() + Vector2{1, 1}) / 2 * view.pixels.Size());
            }
        }
    }
    void EndPicture() override {}
    engine::Bitmap ReadPicture() override { return {}; }

private:
    engine::DrawSystem& drawing_;
    Ref<engine::Sprite> sprite_;
};

}  // namespace game
