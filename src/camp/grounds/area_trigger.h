#pragma once

#include "core/prelude.h"
#include "engine/base/event.h"
#include "engine/bodies/body_contact.h"
#include "engine/scene/component.h"

namespace game {

// A named area of the camp that tells when the princess enters and leaves it.
class AreaTrigger : public Component, public TriggerEnteredHandler, public TriggerLeftHandler {
public:
    using Handler = std::function<void(Collider*)>;

    std::string triggerID;

    const std::string& TriggerID() const { return triggerID; }
    [[nodiscard]] Subscription SubscribeOnEnter(Handler handler) {
        return entered_.Subscribe(std::move(handler));
    }
    [[nodiscard]] Subscription SubscribeOnExit(Handler handler) {
        return left_.Subscribe(std::move(handler));
    }

    void OnCreate() override;
    void OnTriggerEntered(const BodyContact& contact) override;
    void OnTriggerLeft(const BodyContact& contact) override;

private:
    Event<Collider*> entered_, left_;
};

// Something that the princess walks up to and uses. The shared prompt shows while she stands in its trigger
// and it can be used.
class InteractionSpot : public Component, public TriggerEnteredHandler, public TriggerLeftHandler {
public:
    // Where the prompt stands. Left open, it is the child "HintPosition", or the spot itself.
    Ref<SceneObject> hintPosition;

    bool IsPlayerInRange() const { return isPlayerInRange_; }

    void OnUpdate() override;
    void OnDisable() override;
    void OnTriggerEntered(const BodyContact& contact) override;
    void OnTriggerLeft(const BodyContact& contact) override;

protected:
    virtual bool CanInteract() { return true; }
    virtual void Interact() = 0;

private:
    void SetPromptVisible(bool isVisible);

    bool isPlayerInRange_ = false, promptVisible_ = false;
};

// Nothing in the camp is used while a window is open, whether that locks the input or only pauses.
bool IsCampInteractionBlocked();

// Draws what stands lower on the screen over what stands higher, among sprites of one sorting order.
class DepthFromHeight : public Component {
public:
    static constexpr float kDepthPerUnit = 0.01f;
    // From the object to where it touches the ground.
    float footOffset = 0;

    void OnLateUpdate() override;
};

}  // namespace game
