/*
 * Shows a splash on the anchors that lie nearest to the direction of a blow. They are ranked by
 * angle, a random number of the best is kept, and each of these has its pieces switched on and is
 * stretched to full height.
 */
#include "ui/front_end/title/multi_dir_blood_stain.h"

#include "core/variants/content_variant.h"
#include "engine/base/random.h"
#include "engine/registry/register.h"
#include "engine/tween/tween.h"

namespace game {

using Stain = MultiDirBloodStain;

REGISTER_TYPE(MultiDirBloodStain)
    .Field("leftUp", &Stain::leftUp)
    .Field("left", &Stain::left)
    .Field("leftDown", &Stain::leftDown)
    .Field("rightUp", &Stain::rightUp)
    .Field("right", &Stain::right)
    .Field("rightDown", &Stain::rightDown)
    .Field("animDuration", &Stain::animDuration)
    .Field("bloodStainCountRange", &Stain::bloodStainCountRange);

void Stain::ShowBloodStain(Vector3 direction) {
    if (!ContentVariantRuntime::IsEffectAllowed(ContentVariantEffects::MainMenuBloodStain) ||
        direction == Vector3{})
        return;
    struct Anchor {
        SceneObject* object;
        float degrees;
    };
    // Degrees on the ground, from +x towards +z.
    std::vector<Anchor> anchors{{right.Get(), 0},  {rightUp.Get(), 52.5f},   {leftUp.Get(), 127.5f},
                                {left.Get(), 180}, {leftDown.Get(), 232.5f}, {rightDown.Get(), 307.5f}};
    std::erase_if(anchors, [](const Anchor& anchor) { return !anchor.object; });
    const float blow = std::atan2(direction.z, direction.x) * kRadiansToDegrees;
    // DeltaAngle goes round the circle, so 307.5 is 52.5 away from a blow at 0. There rightUp and
    // rightDown tie, and the stable sort keeps rightUp first.
    std::stable_sort(anchors.begin(), anchors.end(), [&](const Anchor& a, const Anchor& b) {
        return std::abs(DeltaAngle(blow, a.degrees)) < std::abs(DeltaAngle(blow, b.degrees));
    });
    const std::int32_t count = Random::Shared().RangeInclusive(RoundToInt(bloodStainCountRange.x),
                                                               RoundToInt(bloodStainCountRange.y));
    // Never grows the list, and a negative count becomes 0.
    anchors.resize(std::min(anchors.size(), static_cast<std::size_t>(std::max(count, 0))));
    for (const Anchor& anchor : anchors) {
        for (int i = 0; i < anchor.object->ChildCount(); ++i) anchor.object->Child(i).SetActive(true);
        engine::Transform& stain = anchor.object->Transform();
        const Vector3 scale = stain.LocalScale();
        // Starts at half height and ends at 1, whatever y was before.
        stain.SetLocalScale({scale.x, 0.5f, scale.z});
        ScaleTo(stain, Vector3{scale.x, 1, scale.z}, animDuration).SetEase(Ease::OutQuad);
    }
}

}  // namespace game
