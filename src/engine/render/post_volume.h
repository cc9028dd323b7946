#pragma once

#include "engine/registry/asset.h"
#include "engine/render/light.h"

namespace engine {

// How a finished view is treated before the interface is laid over it.
class PostProfile : public DataAsset {
public:
    // Light that spills from what is brighter than the threshold; 0 = none.
    float bloom = 0;
    float bloomThreshold = 1;
    // Multiplies all colours.
    Color tint;
    // 0 = grey, 1 = as it is.
    float saturation = 1;

    bool DoesNothing() const { return bloom <= 0 && tint == Color::White() && saturation == 1; }
};

// Puts a profile over everything that cameras draw. Of several live ones that with the highest priority
// counts, the last enabled among equals.
class PostVolume : public Component {
public:
    Ref<PostProfile> profile;
    float priority = 0;

    void OnLiveChanged(bool isLive) override;
    // Null when there is none that changes anything.
    static const PostProfile* Current(class World& world);
};

}  // namespace engine
