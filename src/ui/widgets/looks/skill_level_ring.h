#pragma once

#include "core/prelude.h"
#include "engine/ui/graphics/graphic.h"

namespace game {

// One arc for each level, clockwise from the top, with gaps between them. Takes no pointer.
class SkillLevelRing : public Graphic {
public:
    // Of the outer edge.
    float radius = 50;
    float thickness = 6;
    // Steps of an arc, at least 1.
    std::int32_t segments = 60;
    float gapAngleDeg = 8;
    engine::Color filledColor{1, 0.92156863f, 0.015686275f, 1};
    engine::Color unfilledColor{1, 1, 1, 0.2f};

    void SetLevel(std::int32_t currentLevel, std::int32_t maxLevel);

    void OnPopulateMesh(GraphicMesh& mesh) override;
    bool Raycast(Vector2, Camera*) override { return false; }

private:
    // Degrees, counted against the clock from the right.
    void DrawArc(GraphicMesh& mesh, float from, float to, const engine::Color& color) const;

    std::int32_t _maxLevel = 1;
    std::int32_t _currentLevel = 0;
};

}  // namespace game
