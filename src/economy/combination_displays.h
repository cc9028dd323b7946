#pragma once

#include "core/content/combinable_data.h"
#include "engine/scene/component.h"
#include "engine/scene/routine.h"
#include "engine/tween/tween.h"

#include <span>

namespace game {

class CombinableUnit;

// A line through some scene objects.
class CombinationLine : public Component {
public:
    const std::vector<Ref<SceneObject>>& Targets() const { return targets_; }
    void SetTarget(std::vector<Ref<SceneObject>> targets);
    bool Touches(const SceneObject* object) const;
    bool ReplaceTarget(const SceneObject* before, SceneObject* after);

protected:
    // Stops at the first target that is gone.
    void CopyPositions();

private:
    std::vector<Ref<SceneObject>> targets_;
};

// Leads from the hovered unit to a partner, and follows both.
class CombinationHoverLine : public CombinationLine {
public:
    // Dashes for each world unit.
    float TillMulti = 1;

    // Then it only marks the partner, with its last beads.
    void SetShort(bool isShort) { isShort_ = isShort; }
    void OnLateUpdate() override;

private:
    bool isShort_ = false;
};

// Joins two units of a place group where they stood when it formed.
class CombinationPlaceLine : public CombinationLine {};

// Neighbours that belong to one recipe. It says how many are there, and combines them once all are.
class CombinationPlaceGroup : public Component {
public:
    std::vector<Ref<CombinableUnit>> CombinableUnits;
    game::CombinableData CombinableData;

    void Init(const game::CombinableData& recipe, std::span<CombinableUnit* const> units);
    bool Contains(const CombinableUnit* unit) const;
    // The ingredients that are still missing.
    std::vector<std::string> GetRequiredIds() const;
    Vector3 GetCenterPos() const;
    void RemoveUnit(CombinableUnit* unit);
    void RemoveGroup();
    // Nothing happens while it combines.
    void Destroy();
    void Combine() { StartRoutine(CombineCor()); }

private:
    void SetTipPos();
    void SetTipContent();
    Routine CombineCor();
    void ConsumeUnits();

    Tween showTextTween_;
    bool isCalculatingCombination_ = false;
};

// Draws the lines between units that can combine.
class CombinationDisplayer : public Component {
public:
    Ref<SceneObject> hoverLineTemplate, placeLineTemplate;

    std::size_t HoverLineCount() const { return hoverLines_.size(); }
    void DrawHoverTip(SceneObject& start, SceneObject& end);
    bool ReplaceHoverTarget(const SceneObject* before, SceneObject* after);
    // Destroys the lines that touch all of the given objects; without any, all lines.
    void ClearHoverTip(const SceneObject* first = nullptr, const SceneObject* second = nullptr);

    void DrawPlaceLine(CombinationPlaceGroup& group);
    void RemovePlaceLine(const SceneObject* target);

    void OnLateUpdate() override { ShortenHoverLines(); }

private:
    void ShortenHoverLines();
    using Lines = std::vector<Ref<CombinationLine>>;
    void SpawnLine(const Ref<SceneObject>& lineTemplate, Lines& lines, SceneObject& parent,
                   SceneObject& start, SceneObject& end);
    void DestroyLines(Lines& lines, const SceneObject* first, const SceneObject* second);

    Lines hoverLines_, placeLines_;
};

// A button of the canvas that can stand over a point of the world.
class CombinationPlaceButton : public Component {
public:
    void SetActive(bool isActive);
    void SetPos(Vector3 worldPosition);
};

}  // namespace game
