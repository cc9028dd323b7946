#pragma once

#include "engine/bodies/convex_shape.h"
#include "engine/scene/component.h"
#include "engine/scene/layers.h"

#include <vector>

class b2Body;
class b2Fixture;

namespace engine {

class Body;

// A form on an object that bodies bump into and pointers find. It follows its object, with the scales and
// mirrorings of all parents. With a Body on its object or above it moves with that; without one it stands
// still. Its object's layer is the layer that queries and contacts go by.
class Collider : public Component {
public:
    // A trigger stops nobody, it only notices who enters and leaves.
    bool IsTrigger() const { return isTrigger_; }
    void SetTrigger(bool isTrigger) { Change(isTrigger_, isTrigger); }
    Vector2 Offset() const { return offset_; }
    void SetOffset(Vector2 offset) { Change(offset_, offset); }
    float Friction() const { return friction_; }
    void SetFriction(float friction) { Change(friction_, friction); }
    // 0 = stays where it lands, 1 = jumps back as fast as it came.
    float Bounciness() const { return bounciness_; }
    void SetBounciness(float bounciness) { Change(bounciness_, bounciness); }
    // It touches only what is on these layers, and what in turn accepts its own. Queries don't ask for it.
    LayerMask contactLayers = LayerMask::All();

    // ---- in the world, as it is now; a collider that is off, or whose body isn't simulated, is nowhere
    engine::Bounds Bounds() const;
    bool Contains(Vector2 point) const;
    // The point itself when it is inside; the object's position when the collider is nowhere.
    Vector2 ClosestPoint(Vector2 point) const;
    // Touching counts.
    bool Overlaps(const Collider& other) const { return DistanceTo(other) <= 0; }
    // 0 when they overlap, infinite when one is nowhere.
    float DistanceTo(const Collider& other) const;
    // Null when it stands alone.

    void OnLiveChanged(bool isLive) override;

protected:
    template <class T>
    void Change(T& field, const T& value) {
        if (field == value) return;
        field = value;
        NoteChange();
    }

private:
    friend class Bodies;
    friend class BodySpace;
    friend class ContactBook;

    // Appends its form as `placement` shows it.
    virtual void MakeShapes(const ShapePlace& placement, std::vector<ConvexShape>& shapes) const = 0;
    void NoteChange();

    bool isTrigger_ = false;
    Vector2 offset_;
    float friction_ = 0.4f, bounciness_ = 0;

    // ---- kept by the world's Bodies
    // What carries it: its body's, or one of its own that stands still. Null while it is nowhere.
    b2Body* host_ = nullptr;
    Body* body_ = nullptr;
    // From the object to the host, as built into the shapes.
    ShapePlace placement_;
    std::vector<ConvexShape> shapes_;
    std::vector<b2Fixture*> fixtures_;
    bool isChanged_ = false;
    std::uint32_t query_ = 0;
    // Pairs in the contact book.
    int contactCount_ = 0;
};

class BoxCollider : public Collider {
public:
    Vector2 Size() const { return size_; }
    void SetSize(Vector2 size) { Change(size_, size); }

private:
    void MakeShapes(const ShapePlace& placement, std::vector<ConvexShape>& shapes) const override;
    Vector2 size_{1, 1};
};

// Stays round: of two scales the larger counts.
class CircleCollider : public Collider {
public:
    float Radius() const { return radius_; }
    void SetRadius(float radius) { Change(radius_, radius); }

private:
    void MakeShapes(const ShapePlace& placement, std::vector<ConvexShape>& shapes) const override;
    float radius_ = 0.5f;
};

// Any outline that doesn't cross itself.
class PolygonCollider : public Collider {
public:
    const std::vector<Vector2>& Points() const { return points_; }
    void SetPoints(std::vector<Vector2> points) {
        wasReported_ = false;
        Change(points_, points);
    }

private:
    void MakeShapes(const ShapePlace& placement, std::vector<ConvexShape>& shapes) const override;
    std::vector<Vector2> points_{{0, 1}, {-0.95f, 0.31f}, {-0.59f, -0.81f}, {0.59f, -0.81f}, {0.95f, 0.31f}};
    // That the outline is at fault.
    mutable bool wasReported_ = false;
};

// A line from point to point, without an inside.
class EdgeCollider : public Collider {
public:
    const std::vector<Vector2>& Points() const { return points_; }
    void SetPoints(std::vector<Vector2> points) { Change(points_, points); }

private:
    void MakeShapes(const ShapePlace& placement, std::vector<ConvexShape>& shapes) const override;
    std::vector<Vector2> points_{{-0.5f, 0}, {0.5f, 0}};
};

}  // namespace engine
