#include "engine/scene/transform.h"

#include "engine/scene/object.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace engine {
namespace {

constexpr std::size_t kLastPlace = 63;

// How a rotation looks from outside a mirrored parent.
Quaternion Mirrored(const Quaternion& q, Vector3 scale) {
    const float x = scale.x < 0 ? -1.0f : 1.0f, y = scale.y < 0 ? -1.0f : 1.0f,
                z = scale.z < 0 ? -1.0f : 1.0f;
    const float handedness = x * y * z;
    return {q.x * x * handedness, q.y * y * handedness, q.z * z * handedness, q.w};
}

}  // namespace

Transform::Transform(SceneObject& object) : object_(object) {}
Transform::~Transform() = default;

std::string Transform::Description() const {
    return object_.Description();
}

Transform* Transform::Parent() const {
    return object_.Parent() ? &object_.Parent()->Transform() : nullptr;
}
int Transform::ChildCount() const {
    return object_.ChildCount();
}
Transform& Transform::Child(int index) const {
    return object_.Child(index).Transform();
}

void Transform::WriteLocalPosition(Vector3 position) {
    if (localPosition_ == position) return;
    localPosition_ = position;
    MarkMoved();
}

void Transform::SetLocalPosition(Vector3 position) {
    if (localPosition_ == position) return;
    localPosition_ = position;
    if (rect_) rect_->TakeUpWrittenPosition();
    MarkMoved();
}

void Transform::SetLocalRotation(const Quaternion& rotation) {
    if (localRotation_ == rotation) return;
    localRotation_ = rotation;
    MarkMoved();
}

void Transform::SetLocalScale(Vector3 scale) {
    if (localScale_ == scale) return;
    localScale_ = scale;
    MarkMoved();
}

void Transform::MarkMoved() {
    ++ownMoves_;
    Outdate();
}

void Transform::Outdate() {
    isObserved_ = false;
    isWorldKnown_ = false;
    if (watchedChannels_ & ~reportedChannels_)
        if (World* world = object_.TryWorld())
            world->ReportMoved(*this, watchedChannels_ & ~reportedChannels_);
    for (std::uint64_t places = std::exchange(observedChildren_, 0); places; places &= places - 1) {
        const auto& children = object_.children_;
        const auto place = static_cast<std::size_t>(std::countr_zero(places));
        const std::size_t end = place == kLastPlace ? children.size() : std::min(place + 1, children.size());
        for (std::size_t i = place; i < end; ++i) children[i]->transform_.Outdate();
    }
}

void Transform::Observe() const {
    isObserved_ = true;
    moveCount_ = ownMoves_;
    const SceneObject* parent = object_.parent_;
    if (!parent) return;
    moveCount_ += parent->transform_.MoveCount();
    const std::size_t end = std::min(parent->children_.size(), kLastPlace);
    std::size_t place = 0;
    while (place < end && parent->children_[place].get() != &object_) ++place;
    parent->transform_.observedChildren_ |= std::uint64_t{1} << place;
}

void Transform::NoteChildrenReordered() {
    if (observedChildren_) observedChildren_ = ~std::uint64_t{0};
}

void Transform::NoteNewParent(std::uint32_t moveCountBefore) {
    ownMoves_ = moveCountBefore - (Parent() ? Parent()->MoveCount() : 0);
    Outdate();
}

void Transform::UpdateWorld() const {
    if (!isObserved_) Observe();
    const Matrix4 local = Matrix4::FromTransform(localPosition_, localRotation_, localScale_);
    const Transform* parent = Parent();
    toWorld_ = parent ? parent->LocalToWorld() * local : local;
    isWorldKnown_ = true;
}

const Matrix4& Transform::LocalToWorld() const {
    if (!isWorldKnown_) UpdateWorld();
    return toWorld_;
}

Vector3 Transform::Position() const {
    if (!Parent()) return localPosition_;
    const Matrix4& matrix = LocalToWorld();
    return {matrix.m[12], matrix.m[13], matrix.m[14]};
}

Quaternion Transform::Rotation() const {
    Quaternion rotation = localRotation_;
    for (const Transform* at = Parent(); at; at = at->Parent())
        rotation = at->localRotation_ * Mirrored(rotation, at->localScale_);
    return rotation;
}

Vector3 Transform::WorldScale() const {
    if (!Parent()) return localScale_;
    const Matrix4& m = LocalToWorld();
    const Quaternion back = Rotation().Inverse();
    return {(back * Vector3{m.m[0], m.m[1], m.m[2]}).x, (back * Vector3{m.m[4], m.m[5], m.m[6]}).y,
            (back * Vector3{m.m[8], m.m[9], m.m[10]}).z};
}

void Transform::SetPosition(Vector3 position) {
    if (position == Position()) return;
    const Transform* parent = Parent();
    SetLocalPosition(parent ? parent->PointToLocal(position) : position);
}

void Transform::SetRotation(const Quaternion& rotation) {
    const Transform* parent = Parent();
    if (!parent) return SetLocalRotation(rotation);
    // From the root down, undo each ancestor.
    const auto undo = [&](const auto& self, const Transform& at) -> Quaternion {
        const Transform* above = at.Parent();
        return Mirrored(at.localRotation_.Inverse() * (above ? self(self, *above) : rotation),
                        at.localScale_);
    };
    SetLocalRotation(undo(undo, *parent));
}

void Transform::SetPositionAndRotation(Vector3 position, const Quaternion& rotation) {
    SetPosition(position);
    SetRotation(rotation);
}

RectTransform& Transform::MakeRect() {
    if (!rect_) {
        rect_ = std::make_unique<RectTransform>(*this);
        rect_->TakeUpWrittenPosition();
        rect_->Refresh(true);
        if (World* world = object_.TryWorld()) world->TellFamily(object_);
    }
    return *rect_;
}

void Transform::WatchMoves(int channel, bool watch) {
    const auto bit = static_cast<std::uint8_t>(1u << channel);
    watchedChannels_ = static_cast<std::uint8_t>(watch ? watchedChannels_ | bit : watchedChannels_ & ~bit);
    if (watch && !isObserved_) Observe();
    if (watch && !(reportedChannels_ & bit))
        if (World* world = object_.TryWorld()) world->ReportMoved(*this, bit);
}

}  // namespace engine
