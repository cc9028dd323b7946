#include "engine/bodies/contact_streams.h"

#include "engine/base/event.h"
#include "engine/registry/register.h"
#include "engine/scene/object.h"

namespace engine {
namespace {

// Sits beside the owner and passes on what it hears.
class ContactRelay final : public Component,
                           public TriggerEnteredHandler,
                           public TriggerLeftHandler,
                           public ContactEnteredHandler {
public:
    void OnTriggerEntered(const BodyContact& contact) override { triggerEntered.RaiseLogged(contact); }
    void OnTriggerLeft(const BodyContact& contact) override { triggerLeft.RaiseLogged(contact); }
    void OnContactEntered(const BodyContact& contact) override { contactEntered.RaiseLogged(contact); }

    Event<const BodyContact&> triggerEntered, triggerLeft, contactEntered;
};

REGISTER_TYPE(ContactRelay);

Repeating Listen(Component& owner, ContactCall call, Event<const BodyContact&> ContactRelay::*event) {
    ContactRelay& relay = owner.Object().GetOrAdd<ContactRelay>();
    auto guarded = [life = owner.GetLife(), call = std::move(call)](const BodyContact& contact) {
        if (life.IsAlive()) call(contact);
    };
    return Repeating(std::make_shared<Subscription>((relay.*event).Subscribe(std::move(guarded))));
}

}  // namespace

Repeating WhenTriggerEntered(Component& owner, ContactCall call) {
    return Listen(owner, std::move(call), &ContactRelay::triggerEntered);
}
Repeating WhenTriggerLeft(Component& owner, ContactCall call) {
    return Listen(owner, std::move(call), &ContactRelay::triggerLeft);
}
Repeating WhenCollisionEntered(Component& owner, ContactCall call) {
    return Listen(owner, std::move(call), &ContactRelay::contactEntered);
}

}  // namespace engine
