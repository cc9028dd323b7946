#pragma once

#include "engine/scene/component.h"
#include "ui/tooltips/tooltip_data.h"

namespace engine {
class Label;
class Material;
class RectTransform;
}  // namespace engine

namespace game {

// One badge: as wide as its text, within bounds.
class BuffDisplayer : public Component {
public:
    static constexpr float MinBadgeWidth = 160, MaxBadgeWidth = 320, MinBadgeHeight = 63;

    Ref<Label> contentText;

    void SetData(std::string_view title, std::string_view value, std::string_view valueSeparator = ":",
                 bool preserveTitleLineBreaks = false);
    void SetBackgroundMaterial(Material* material);

private:
    void RefreshContentLayout();
};

// The column of badges beside a panel. Its objects are kept, and rewritten only when they show something
// else.
class BuffBadgeStrip {
public:
    static constexpr float BuffBadgeHorizontalOffset = 14;

    // A panel without a child "BuffBadgeRoot" shows no badges.
    void Attach(const SceneObject& panel);
    // Null while it shows nothing.
    SceneObject* ActiveRoot() const;

    // True when anything has changed.
    bool RefreshBuffBadges(std::span<const TooltipBuffBadgeData> badges, std::int32_t presentationRevision);
    void SetBuffBadgeMaterial(Material* material);
    void RefreshBuffBadgePosition(bool isOnRightSide);
    // 0 while it shows nothing.
    float Height() const;
    // It grows upwards, but not past that height in the area.
    void KeepBelow(const RectTransform& area, float top);

private:
    struct Slot {
        Ref<BuffDisplayer> badge;
        TooltipBuffBadgeData shown;
    };

    void Rewrite(BuffDisplayer& badge, const TooltipBuffBadgeData& data) const;

    Ref<SceneObject> root_;
    Ref<BuffDisplayer> buffBadgeTemplate_;
    Ref<Material> buffBadgeMaterial_;
    std::vector<Slot> buffBadgeInstances_;
    std::int32_t badgePresentationRevision_ = -1;
};

}  // namespace game
