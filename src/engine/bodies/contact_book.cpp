/*
 * Turns the meetings of one step into notices for the objects of both colliders. Update lets List
 * boil the meetings down to sorted pairs, merges these with the sorted pairs of the step before,
 * and so learns which pairs are new, still there or gone. Tell, TellSide and Send then carry the
 * news to the handlers: endings first, then entries, then stays. While handlers run, contactCount_
 * counts a collider's sides in pairs_ and ended_, so Remember can return early for one without
 * contacts.
 */
#include "engine/bodies/contact_book.h"

#include "engine/base/scratch_list.h"
#include "engine/bodies/bodies.h"

#include <algorithm>
#include <tuple>

namespace engine {
namespace {

template <class Handler>
bool Hears(Component& component) {
    return ComponentClass::Cast<Handler>(&component) != nullptr;
}
// Dereferences the cast unchecked, so it may run only on a component that Hears of the same
// Handler has accepted; Send keeps to that.
template <class Handler, void (Handler::*function)(const BodyContact&)>
void Call(Component& component, const BodyContact& contact) {
    (ComponentClass::Cast<Handler>(&component)->*function)(contact);
}

struct Notice {
    bool (*hears)(Component&);
    void (*call)(Component&, const BodyContact&);
};
template <class Handler, void (Handler::*function)(const BodyContact&)>
constexpr Notice kNotice{&Hears<Handler>, &Call<Handler, function>};

// By kind; triggers have no "staying".
constexpr Notice kOfContacts[] = {kNotice<ContactEnteredHandler, &ContactEnteredHandler::OnContactEntered>,
                                  kNotice<ContactStayingHandler, &ContactStayingHandler::OnContactStaying>,
                                  kNotice<ContactLeftHandler, &ContactLeftHandler::OnContactLeft>};
// The empty middle entry holds null function pointers. Update leaves out Staying for triggers, as
// Send would otherwise call through null.
constexpr Notice kOfTriggers[] = {kNotice<TriggerEnteredHandler, &TriggerEnteredHandler::OnTriggerEntered>,
                                  {},
                                  kNotice<TriggerLeftHandler, &TriggerLeftHandler::OnTriggerLeft>};

}  // namespace

SceneObject* BodyContact::OtherObject() const {
    return other ? &other->Object() : nullptr;
}

// Has to agree with the order in which List sorts, as the merge in Update walks both lists by it.
// If neither of two pairs precedes the other, they are the same pair.
bool ContactBook::Pair::Precedes(const Pair& other) const {
    const auto key = [](const Pair& pair) {
        return std::tuple(pair.sides[0].collider.Id(), pair.sides[1].collider.Id(), pair.isTrigger);
    };
    return key(*this) < key(other);
}

void ContactBook::Fill(Side& side, Collider& collider) {
    side.collider = collider;
    side.object = collider.Object();
    if (collider.body_) side.bodyObject = collider.body_->Object();
}

// Several pieces of one collider make one pair.
void ContactBook::List(const std::vector<Meeting>& meetings) {
    ScratchList<Meeting> sorted;
    sorted->assign(meetings.begin(), meetings.end());
    // Puts the smaller id first, so a pair looks the same whichever way round it was met: 9 and 4
    // become 4 and 9. The normals are negated with the swap to keep their meaning.
    for (Meeting& meeting : sorted) {
        if (meeting.a->InstanceId() < meeting.b->InstanceId()) continue;
        std::swap(meeting.a, meeting.b);
        for (ContactPoint& point : meeting.points) point.normal = -point.normal;
    }
    const auto key = [](const Meeting& m) {
        return std::tuple(m.a->InstanceId(), m.b->InstanceId(), m.isTrigger, m.isBrief);
    };
    std::stable_sort(sorted->begin(), sorted->end(),
                     [&](const Meeting& a, const Meeting& b) { return key(a) < key(b); });

    points_.clear();
    const Meeting* last = nullptr;
    for (const Meeting& meeting : sorted) {
        const bool isSame =
            last && last->a == meeting.a && last->b == meeting.b && last->isTrigger == meeting.isTrigger;
        // One meeting is enough for a trigger pair. For other pairs the first meeting decides
        // which sort gives points: after two that are not brief, a brief one differs from last and
        // is dropped; when all are brief, all of them count.
        const bool isKnown = isSame && (meeting.isTrigger || last->isBrief != meeting.isBrief);
        if (!isSame) last = &meeting;
        if (isKnown || (meeting.isTrigger && !meeting.a->Overlaps(*meeting.b))) continue;
        if (!isSame) {
            Pair& pair = pairs_.emplace_back();
            Fill(pair.sides[0], *meeting.a);
            Fill(pair.sides[1], *meeting.b);
            pair.isTrigger = meeting.isTrigger;
            pair.firstPoint = points_.size();
        }
        points_.insert(points_.end(), meeting.points, meeting.points + meeting.pointCount);
        pairs_.back().pointCount = points_.size() - pairs_.back().firstPoint;
    }
}

void ContactBook::Update(const std::vector<Meeting>& meetings) {
    std::vector<Pair> before = std::exchange(pairs_, {});
    for (Pair& pair : before)
        for (Side& side : pair.sides)
            if (side.collider) --side.collider->contactCount_;
    List(meetings);

    ScratchList<Kind> kinds;
    auto old = before.begin();
    for (Pair& pair : pairs_) {
        // Both lists are sorted, so one walk finds the differences. With old pairs (1,2), (3,4)
        // and new pairs (2,5), (3,4), the first has ended, (2,5) enters and (3,4) stays.
        for (; old != before.end() && old->Precedes(pair); ++old) ended_.push_back(std::move(*old));
        const bool isOld = old != before.end() && !pair.Precedes(*old);
        if (isOld) {
            for (int side = 0; side < 2; ++side) pair.sides[side].wasTold = old->sides[side].wasTold;
            ++old;
        }
        kinds->push_back(isOld ? Kind::Staying : Kind::Entered);
    }
    for (; old != before.end(); ++old) ended_.push_back(std::move(*old));
    // Has to come before any handler runs: one may destroy a collider, and Remember skips those
    // with a count of 0. Ended pairs are counted too, since their notices still need name and tag.
    for (std::vector<Pair>* list : {&pairs_, &ended_})
        for (Pair& pair : *list)
            for (Side& side : pair.sides)
                if (side.collider) ++side.collider->contactCount_;

    for (Pair& pair : ended_) Tell(pair, Kind::Left);
    for (const Kind kind : {Kind::Entered, Kind::Staying})
        for (std::size_t i = 0; i < pairs_.size(); ++i)
            if (kinds[i] == kind && !(kind == Kind::Staying && pairs_[i].isTrigger)) Tell(pairs_[i], kind);

    for (Pair& pair : ended_)
        for (Side& side : pair.sides)
            if (side.collider) --side.collider->contactCount_;
    ended_.clear();
}

void ContactBook::Remember(const Collider& leaving) {
    if (leaving.contactCount_ == 0) return;
    for (std::vector<Pair>* list : {&pairs_, &ended_})
        for (Pair& pair : *list)
            for (Side& side : pair.sides)
                if (side.collider == &leaving) {
                    side.name = leaving.Object().Name();
                    side.tag = leaving.Object().Tag();
                }
}

void ContactBook::Tell(Pair& pair, Kind kind) {
    TellSide(pair, 0, kind);
    TellSide(pair, 1, kind);
}

void ContactBook::TellSide(Pair& pair, int side, Kind kind) {
    Side& own = pair.sides[side];
    const Side& other = pair.sides[1 - side];
    // A leaving goes to a side that was told of the entry, even if its collider is gone. The other
    // kinds need both colliders, as an earlier handler may have destroyed one.
    if (kind == Kind::Left ? !own.wasTold : !own.collider || !other.collider) return;

    BodyContact contact;
    contact.own = own.collider;
    contact.other = other.collider;
    const Collider* partner = other.collider.Get();
    contact.otherName = partner ? partner->Object().Name() : other.name;
    contact.otherTag = partner ? partner->Object().Tag() : other.tag;
    ScratchList<ContactPoint> points;
    if (kind != Kind::Left) {
        const auto first = points_.begin() + static_cast<std::ptrdiff_t>(pair.firstPoint);
        points->assign(first, first + static_cast<std::ptrdiff_t>(pair.pointCount));
        // Stored normals point at side 1. Flipped for side 0, they point at the receiver's own
        // collider either way. The flip works on a copy, as side 1 still needs the stored ones.
        if (side == 0)
            for (ContactPoint& point : points) point.normal = -point.normal;
        contact.points = *points;
    }

    bool wasTold = own.object && Send(*own.object, contact, kind, pair.isTrigger);
    if (own.bodyObject && own.bodyObject.Id() != own.object.Id())
        wasTold |= Send(*own.bodyObject, contact, kind, pair.isTrigger);
    // Staying leaves the flag alone: an object that was inactive at the entry and woke later hears
    // of no leaving.
    if (kind == Kind::Entered) own.wasTold = wasTold;
}

// False when the object is inactive. A partner that a handler destroys is gone for the handlers after it.
bool ContactBook::Send(SceneObject& receiver, const BodyContact& contact, Kind kind, bool isTrigger) {
    if (!receiver.IsActive()) return false;
    const Notice& notice = (isTrigger ? kOfTriggers : kOfContacts)[static_cast<std::size_t>(kind)];
    ScratchList<Ref<Component>> listeners;
    // Collected beforehand, as a handler may change the object's components during the calls. A
    // listener destroyed meanwhile is passed over below.
    for (std::size_t i = 0; i < receiver.ComponentCount(); ++i)
        if (notice.hears(receiver.ComponentAt(i))) listeners->emplace_back(receiver.ComponentAt(i));
    const Ref<SceneObject> object(receiver);
    for (const Ref<Component>& listener : listeners) {
        if (!object || !object->IsActive()) break;
        if (kind != Kind::Left && !contact.other) break;
        if (listener) world_.RunHook(*listener, [&](Component& self) { notice.call(self, contact); });
    }
    return true;
}

}  // namespace engine
