/*
 * Owns bodies, colliders and a world that reads its frame number from the scene. Place circles,
 * boxes and walls first, give a body to those that shall move, then call RegisterAll once and Step
 * for each frame.
 */
#pragma once

#include "field/physics2d/world/physics_world.h"
#include "field/physics2d/world/plain_objects.h"

#include <memory>

namespace game {

// A walled box full of moving circles, for tests and benchmarks.
class PlainScene {
public:
    explicit PlainScene(float cellSize = 1) : world([this] { return frame; }) {
        world.ConfigureGrid(cellSize);
    }
    // The world's frame function holds this scene's address, so a copy would read the frame of the
    // other scene.
    PlainScene(const PlainScene&) = delete;
    PlainScene& operator=(const PlainScene&) = delete;

    PlainCollider& AddCircle(Vector2 position, float radius) {
        // The reference stays good as more are added, since the list moves only the owning
        // pointers.
        PlainCollider& collider = *colliders.emplace_back(std::make_unique<PlainCollider>());
        collider.transform.WorldPosition = position;
        collider.circle.radius = radius;
        return collider;
    }
    PlainCollider& AddBox(Vector2 position, Vector2 size) {
        PlainCollider& collider = AddCircle(position, 0);
        collider.isBox = true;
        collider.box.size = size;
        return collider;
    }
    // Registers the collider's body, then the collider.
    PlainBody& AddBody(PlainCollider& collider, Vector2 velocity = {}, float mass = 1, float drag = 0) {
        PlainBody& body = *bodies.emplace_back(std::make_unique<PlainBody>());
        body.transform = collider.transform;
        body.initialVelocity = velocity;
        body.settings = {.linearDrag = drag, .inverseMass = 1 / mass};
        collider.isTrigger = false;
        collider.body = &body;
        collider.store = &world.Bodies();
        // Only the body is registered here; the collider waits for RegisterAll.
        world.Bodies().RegisterBody(&body);
        return body;
    }
    void AddWalls(Vector2 innerSize, float thickness = 1) {
        // For an inner width of 10 and thickness 1 the side walls have their centres at ±5.5 and
        // cover 5 to 6. All walls are longer by two thicknesses, which closes the corners.
        const float x = (innerSize.x + thickness) / 2, y = (innerSize.y + thickness) / 2,
                    around = 2 * thickness;
        const Vector2 places[] = {{0, y}, {0, -y}, {-x, 0}, {x, 0}};
        for (const Vector2 place : places) {
            PlainCollider& wall = AddBox(place, place.x == 0 ? Vector2{innerSize.x + around, thickness}
                                                             : Vector2{thickness, innerSize.y + around});
            wall.isStatic = true;
            wall.isTrigger = false;
        }
    }
    void RegisterAll() {
        for (const auto& collider : colliders) world.RegisterCollider(collider.get());
    }
    void Step(float seconds = 0.02f) {
        ++frame;
        world.RunFrame(seconds);
    }

    // Objects are declared before the world, so they outlive it and its pointers to them.
    std::int32_t frame = 0;
    std::vector<std::unique_ptr<PlainBody>> bodies;
    std::vector<std::unique_ptr<PlainCollider>> colliders;
    LightPhysicsWorld world;
};

}  // namespace game
