#pragma once

#include "core/prelude.h"
#include "engine/ui/graphics/graphic.h"

#include <span>
#include <vector>

namespace engine {
class Sprite;
}

namespace game {

// A stroke that grows clockwise round the coloured body of a sprite, from its top centre. It follows the
// graphic's rectangle when the sprite's pixels can't be read.
class SpriteAlphaProgressOutline : public Graphic {
public:
    // For a sprite on a page that keeps no pixels: to unpack the page again would freeze the game. In the
    // same form as TraceNormalizedPath gives it.
    std::vector<Vector2> knownPath;

    // The closed outline in the picture's unit square, y up. Row 0 of the pixels is the bottom one.
    static std::vector<Vector2> TraceNormalizedPath(std::span<const Color32> pixels, int width, int height);

    void Configure(Ref<Sprite> sprite, float width);
    float Progress() const { return progress_; }
    void SetProgress(float progress);
    // Where the stroke ends, and where it is heading there.
    void GetHeadPose(Vector2& position, Vector2& direction) const;

    void OnPopulateMesh(GraphicMesh& mesh) override;

private:
    void RebuildNormalizedPath();
    // Calls visit(start, end, direction) for each stretch that is drawn, in local units.
    template <class Visit>
    void WalkStroke(Visit visit) const;

    Ref<Sprite> sourceSprite_;
    std::vector<Vector2> normalizedPath_ = TraceNormalizedPath({}, 0, 0);
    float progress_ = 0;
    float lineWidth_ = 4;
};

}  // namespace game
