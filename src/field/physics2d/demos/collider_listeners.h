/*
 * Declares components that tint an actor by its number of contacts, obtained in two ways. The
 * event listeners add one when a contact begins and take one off when it ends, so they rely on
 * matching pairs of events; the overlap listeners replace the number with a fresh search in each
 * update. Both go through SetCount, which keeps number and colour in step. The query interface
 * lets a caller read a search result without knowing which physics gave it.
 */
#pragma once

#include "engine/base/color.h"
#include "engine/bodies/body_contact.h"
#include "engine/bodies/collider.h"
#include "field/physics2d/contact_listeners.h"
#include "field/physics2d/light_physics_queries.h"

namespace engine {
class SpriteRenderer;
}

namespace game {

class LightPhysicsSystem;

// Tints an actor while it touches others.
class LightPhysicsBenchmarkTint : public Component {
public:
    void Configure(SpriteRenderer* renderer, const Color& normal, const Color& colliding);
    int Count() const { return count_; }
    // Forgets the contacts, so an actor that is enabled again doesn't start out with the colliding
    // colour.
    void OnDisable() override { SetCount(0); }

protected:
    void SetCount(int count);

private:
    Ref<SpriteRenderer> renderer_;
    Color normalColor_ = Color::White();
    Color collidingColor_{1, 0, 0, 1};
    // SetCount is its only writer and keeps it at 0 or above.
    int count_ = 0;
};

// Counts the contacts that the light physics world reports.
class LightPhysicsBenchmarkLightCollisionListener final : public LightPhysicsBenchmarkTint,
                                                          public ILightCollisionEnterListener2D,
                                                          public ILightCollisionStayListener2D,
                                                          public ILightCollisionExitListener2D {
public:
    // Counting, unlike a flag, copes with several neighbours: after two enters and one exit the
    // count is 1 and the tint stays.
    void AddContact() { SetCount(Count() + 1); }
    void RemoveContact() { SetCount(Count() - 1); }
    void OnLightCollisionEnter(const LightCollisionInfo&) override { AddContact(); }
    // The contact was counted on entering. Adding it again here would leave a remainder that one
    // exit couldn't clear.
    void OnLightCollisionStay(const LightCollisionInfo&) override {}
    void OnLightCollisionExit(const LightCollisionInfo&) override { RemoveContact(); }
};

// How many others an actor's last search found, whichever physics answered it.
class ILightPhysicsBenchmarkOverlapQueryListener {
public:
    virtual bool IsQueryReady() const = 0;
    // Also 0 after an update in which the query wasn't ready; IsQueryReady tells that from a
    // search without results.
    virtual int LastOverlapCount() const = 0;

protected:
    // Protected and not virtual, so a listener can't be deleted through this interface.
    ~ILightPhysicsBenchmarkOverlapQueryListener() = default;
};

// Searches the light physics world once a frame.
class LightPhysicsBenchmarkLightOverlapListener final : public LightPhysicsBenchmarkTint,
                                                        public ILightPhysicsBenchmarkOverlapQueryListener {
public:
    void SetSource(LightPhysicsSystem* system, LightCollider2D* source, LayerMask targets);
    bool IsQueryReady() const override;
    int LastOverlapCount() const override { return Count(); }
    void OnUpdate() override;

private:
    Ref<LightPhysicsSystem> system_;
    Ref<LightCollider2D> source_;
    LayerMask targets_;
    LightPhysicsQueries::Results found_;
};

// The same two on the engine's own bodies.
class LightPhysicsBenchmarkEngineTriggerListener final : public LightPhysicsBenchmarkTint,
                                                         public TriggerEnteredHandler,
                                                         public TriggerLeftHandler {
public:
    void AddContact() { SetCount(Count() + 1); }
    void RemoveContact() { SetCount(Count() - 1); }
    void OnTriggerEntered(const BodyContact&) override { AddContact(); }
    void OnTriggerLeft(const BodyContact&) override { RemoveContact(); }
};

class LightPhysicsBenchmarkEngineOverlapListener final : public LightPhysicsBenchmarkTint,
                                                         public ILightPhysicsBenchmarkOverlapQueryListener {
public:
    void SetSource(Collider* source, LayerMask targets);
    bool IsQueryReady() const override;
    int LastOverlapCount() const override { return Count(); }
    void OnUpdate() override;

private:
    Ref<Collider> source_;
    LayerMask targets_;
    // Only good within a search.
    std::vector<Collider*> found_;
};

}  // namespace game
