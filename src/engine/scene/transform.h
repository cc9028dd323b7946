#pragma once

#include "engine/base/matrix.h"
#include "engine/base/ref.h"

#include <memory>

namespace engine {

class RectTransform;
class SceneObject;
class World;

// Where an object is: position, rotation and scale within its parent. Values that nobody changes stay the
// same to the last bit, and what is written to a root is read back unchanged.
class Transform : public Tracked {
public:
    explicit Transform(SceneObject& object);
    ~Transform() override;

    SceneObject& Object() const { return object_; }
    std::string Description() const override;
    Transform* Parent() const;
    int ChildCount() const;
    Transform& Child(int index) const;

    Vector3 LocalPosition() const { return localPosition_; }
    Quaternion LocalRotation() const { return localRotation_; }
    Vector3 LocalScale() const { return localScale_; }
    void SetLocalPosition(Vector3 position);
    void SetLocalRotation(const Quaternion& rotation);
    void SetLocalScale(Vector3 scale);

    Vector3 Position() const;
    Quaternion Rotation() const;
    // The product of all scales up to the root, mirrored axes negative.
    Vector3 WorldScale() const;
    void SetPosition(Vector3 position);
    void SetRotation(const Quaternion& rotation);
    void SetPositionAndRotation(Vector3 position, const Quaternion& rotation);

    // Turns about z in degrees, read as 0 ≤ angle < 360.
    float Angle() const { return Rotation().EulerAngles().z; }
    float LocalAngle() const { return localRotation_.EulerAngles().z; }
    void SetAngle(float degrees) { SetRotation(Quaternion::FromZ(degrees)); }
    void SetLocalAngle(float degrees) { SetLocalRotation(Quaternion::FromZ(degrees)); }
    void Rotate(float degrees) { SetLocalRotation(localRotation_ * Quaternion::FromZ(degrees)); }
    void Translate(Vector3 worldOffset) { SetPosition(Position() + worldOffset); }

    Vector3 Right() const { return Rotation() * Vector3{1, 0, 0}; }
    Vector3 Up() const { return Rotation() * Vector3{0, 1, 0}; }

    const Matrix4& LocalToWorld() const;
    // On an axis scaled to 0 it gives 0.
    Matrix4 WorldToLocal() const { return LocalToWorld().AffineInverse(); }
    Vector3 PointToWorld(Vector3 local) const { return LocalToWorld().MultiplyPoint(local); }
    Vector3 PointToLocal(Vector3 world) const { return WorldToLocal().MultiplyPoint(world); }
    Vector3 VectorToWorld(Vector3 local) const { return LocalToWorld().MultiplyVector(local); }
    Vector3 VectorToLocal(Vector3 world) const { return WorldToLocal().MultiplyVector(world); }

    // Interface rectangles are transforms too: adding a graphic makes one of a plain transform, and all
    // references to it stay valid.
    RectTransform* TryRect() const { return rect_.get(); }
    RectTransform& MakeRect();

    // Counts up whenever the world pose may have changed.
    std::uint32_t MoveCount() const {
        if (!isObserved_) Observe();
        return moveCount_;
    }
    // From now on World::TakeMoved(channel) reports this transform after each change of its world pose.
    void WatchMoves(int channel, bool watch = true);

private:
    friend class RectTransform;
    friend class SceneObject;
    friend class World;

    // Without telling the rectangle, which is the one that writes.
    void WriteLocalPosition(Vector3 position);
    void MarkMoved();
    // A move travels down only to those who were asked for their pose since the last one, so that the hidden
    // parts of a figure cost nothing. Observing a transform observes all above it.
    void Observe() const;
    void Outdate();
    void NoteChildrenReordered();
    void NoteNewParent(std::uint32_t moveCountBefore);
    void UpdateWorld() const;

    SceneObject& object_;
    // A bit for each child's place; the last bit stands for all further places.
    mutable std::uint64_t observedChildren_ = 0;
    // While it is observed: its own moves and those of all above.
    mutable std::uint32_t moveCount_ = 0;
    std::uint32_t ownMoves_ = 0;
    mutable bool isObserved_ = false;
    mutable bool isWorldKnown_ = false;
    std::uint8_t watchedChannels_ = 0;
    std::uint8_t reportedChannels_ = 0;
    Vector3 localPosition_;
    Quaternion localRotation_;
    Vector3 localScale_{1, 1, 1};
    std::unique_ptr<RectTransform> rect_;
    mutable Matrix4 toWorld_;
};

}  // namespace engine
