#include "core/prelude.h"
#include "engine/registry/register.h"
#include "engine/scene/rect_transform.h"

namespace game {

// Turns an interface element about the diagonal of its own rectangle.
class DiagonalRotator : public Component {
public:
    float Angle = 0;
    // The falling diagonal in place of the rising one.
    bool FlipDirection = false;

    void SetAngle(float degrees) { Angle = degrees; }
    void OnUpdate() override {
        RectTransform* rect = TryGet<RectTransform>();
        if (!rect) return;
        const Vector3 diagonal{rect->Size().x, FlipDirection ? -rect->Size().y : rect->Size().y, 0};
        Transform().SetLocalRotation(Quaternion::AngleAxis(Angle, diagonal.Normalized()));
    }
};

REGISTER_TYPE(DiagonalRotator)
    .Field("Angle", &DiagonalRotator::Angle)
    .Field("FlipDirection", &DiagonalRotator::FlipDirection);

}  // namespace game
