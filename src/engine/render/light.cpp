/*
 * Keeps a world's list of live lights and sums what they shed on a place. Lights enter and leave
 * the list as they go live or stop, and each query reads their fields anew.
 */
#include "engine/render/light.h"

#include "engine/base/numbers.h"
#include "engine/registry/register.h"
#include "engine/scene/transform.h"
#include "engine/scene/world.h"

namespace engine {

void Light::OnLiveChanged(bool isLive) {
    std::vector<const Light*>& live = World().Module<Lights>().live_;
    if (isLive)
        live.push_back(this);
    else
        std::erase(live, this);
}

Color Lights::At(Vector2 place) const {
    Color sum = Color::Black();
    bool isLit = false;
    for (const Light* light : live_) {
        float strength = light->intensity;
        if (light->kind == LightKind::Global) {
            isLit = true;
        } else {
            const float distance = Distance(light->Transform().Position().XY(), place);
            // With radii 1 and 3, a distance of 2 gives a share of 0.5, and squared a quarter of
            // the intensity.
            const float share = 1 - InverseLerp(light->innerRadius, light->outerRadius, distance);
            strength *= distance < light->outerRadius ? share * share : 0;
        }
        sum = sum + light->color * strength;
    }
    // A global light replaces this white, even at intensity 0; point lights only add to it.
    if (!isLit) sum = sum + Color::White();
    return sum.WithAlpha(1);
}

REGISTER_ENUM(LightKind).All();
REGISTER_TYPE(Light)
    .Field("kind", &Light::kind)
    .Field("color", &Light::color)
    .Field("intensity", &Light::intensity)
    .Field("innerRadius", &Light::innerRadius)
    .Field("outerRadius", &Light::outerRadius);

}  // namespace engine
