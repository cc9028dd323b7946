#pragma once

#include "engine/ui/graphics/graphic.h"

namespace engine {

// Shows part of a texture. Moving the part scrolls a repeating one.
class RawImage : public Graphic {
public:
    engine::Texture* Texture() const { return texture_.Get(); }
    void SetTexture(Ref<engine::Texture> texture);
    // 0..1 shows the texture once.
    const engine::Rect& UvRect() const { return uvRect_; }
    void SetUvRect(const engine::Rect& rect);

    void OnPopulateMesh(GraphicMesh& mesh) override;
    engine::Texture* MainTexture() const override { return texture_.Get(); }

private:
    Ref<engine::Texture> texture_;
    engine::Rect uvRect_{0, 0, 1, 1};
};

}  // namespace engine
