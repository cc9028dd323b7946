/*
 * Lets code follow the contacts of an object with plain functions instead of a handler interface.
 * Each When function hands Listen the event it wants as a member pointer; Listen finds or adds the
 * relay on the owner's object and subscribes a guarded call there. When a notice reaches the
 * relay, it raises the matching event, and the guard decides whether the call runs.
 */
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

struct Wish {
    ContactCall call;
    ContactFilter filter;
    bool firstOnly;
};

Repeating Listen(Component& owner, Wish wish, Event<const BodyContact&> ContactRelay::*event) {
    ContactRelay& relay = owner.Object().GetOrAdd<ContactRelay>();
    auto guarded = [life = owner.GetLife(), wish = std::move(wish),
                    isOver = false](const BodyContact& contact) mutable {
        if (isOver || !life.IsAlive() || (wish.filter && !wish.filter(contact))) return;
        // Set before the call, so that a contact raised from within it finds the subscription over
        // already. A contact that the filter turns down does not use up firstOnly.
        isOver = wish.firstOnly;
        wish.call(contact);
    };
    return Repeating(std::make_shared<Subscription>((relay.*event).Subscribe(std::move(guarded))));
}

}  // namespace

Repeating WhenTriggerEntered(Component& owner, ContactCall call, ContactFilter filter, bool firstOnly) {
    return Listen(owner, {std::move(call), std::move(filter), firstOnly}, &ContactRelay::triggerEntered);
}
Repeating WhenTriggerLeft(Component& owner, ContactCall call, ContactFilter filter, bool firstOnly) {
    return Listen(owner, {std::move(call), std::move(filter), firstOnly}, &ContactRelay::triggerLeft);
}
Repeating WhenCollisionEntered(Component& owner, ContactCall call, ContactFilter filter, bool firstOnly) {
    return Listen(owner, {std::move(call), std::move(filter), firstOnly}, &ContactRelay::contactEntered);
}

}  // namespace engine
