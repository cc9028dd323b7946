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
        const Vector2 size = Transform().MakeRect().Size();
        const Vector3 diagonal{size.x, FlipDirection ? -size.y : size.y, 0};
        Transform().SetLocalRotation(Quaternion::AngleAxis(Angle, diagonal.Normalized()));
    }
};

REGISTER_TYPE(DiagonalRotator)
    .Field("Angle", &DiagonalRotator::Angle)
    .Field("FlipDirection", &DiagonalRotator::FlipDirection);

}  // namespace game
