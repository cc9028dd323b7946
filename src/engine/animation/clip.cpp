/*
 * Ties animation clips to live objects and writes a clip's pose for a given time. Content gives a
 * list of tracks, whose steps stay JSON until a BoundClip is made for a root object. Binding finds
 * each track's object and turns the track into a Target, holding either a setter fed by a curve or
 * a list of typed steps. Apply then works from the time alone, so a clip can be sampled in any
 * order. A track that fails to bind throws through Fail, and the BoundClip constructor logs it and
 * goes on.
 */
#include "engine/animation/clip.h"

#include "engine/base/log.h"
#include "engine/content/assets.h"
#include "engine/registry/register.h"
#include "engine/scene/object.h"

#include <algorithm>
#include <functional>

namespace engine {

// Steps keep their JSON until the clip is tied to fields of known types.
template <>
struct ValueTrait<std::shared_ptr<JsonValue>> {
    static constexpr std::string_view kName = "Steps";
    static bool Read(std::shared_ptr<JsonValue>& value, const JsonValue& json, const ReadContext&) {
        // Only the outer array is checked here; the shape of each pair is checked in BindSteps,
        // where the field's type is known.
        if (!json.IsArray()) return false;
        value = std::make_shared<JsonValue>(json);
        return true;
    }
    static JsonValue Write(const std::shared_ptr<JsonValue>& value, const WriteContext&) {
        return value ? *value : JsonValue();
    }
};
// Any other shared pointer is read as an owned record.
template <>
struct detail::ValueOf<std::shared_ptr<JsonValue>> {
    using Type = TraitValue<std::shared_ptr<JsonValue>>;
};

namespace {

REGISTER_TYPE(ClipTrack)
    .Field("object", &ClipTrack::object)
    .Field("field", &ClipTrack::field)
    .Field("curve", &ClipTrack::curve)
    .Field("steps", &ClipTrack::steps);
REGISTER_TYPE(ClipEvent)
    .Field("time", &ClipEvent::time)
    .Field("call", &ClipEvent::call)
    .Field("number", &ClipEvent::number);
REGISTER_TYPE(AnimationClip)
    .Field("length", &AnimationClip::length)
    .Field("tracks", &AnimationClip::tracks)
    .Field("events", &AnimationClip::events);

// Never returns, so the binding code below may use what it has just checked.
[[noreturn]] void Fail(const AnimationClip& clip, const ClipTrack& track, const std::string& why) {
    throw Error(ErrorKind::BadContent,
                "Clip '" + clip.AssetName() + "', field '" + track.field + "': " + why);
}

// Lets a step's value name an asset: BindSteps puts this into the context with which the values
// are read.
class AssetNames final : public ReferenceNames {
    Tracked* Find(std::string_view text, const ReferenceTarget& wanted) const override {
        return &detail::GetReferenced(text, wanted);
    }
    std::string NameOf(const Tracked& target) const override { return detail::PathOfAsset(target); }
};

// Sets one number of a transform.
std::function<void(float)> TransformSetter(Transform& t, const std::string& field) {
    // Each setter reads the other axes at the moment of the call, so tracks for "position.x" and
    // "position.y" don't undo each other. The transform is held by plain reference; Target::Apply
    // checks that the object is alive before it calls one.
    if (field == "position.x")
        return [&t](float v) { t.SetLocalPosition({v, t.LocalPosition().y, t.LocalPosition().z}); };
    if (field == "position.y")
        return [&t](float v) { t.SetLocalPosition({t.LocalPosition().x, v, t.LocalPosition().z}); };
    if (field == "position.z")
        return [&t](float v) { t.SetLocalPosition({t.LocalPosition().x, t.LocalPosition().y, v}); };
    if (field == "scale") return [&t](float v) { t.SetLocalScale({v, v, t.LocalScale().z}); };
    if (field == "scale.x")
        return [&t](float v) { t.SetLocalScale({v, t.LocalScale().y, t.LocalScale().z}); };
    if (field == "scale.y")
        return [&t](float v) { t.SetLocalScale({t.LocalScale().x, v, t.LocalScale().z}); };
    if (field == "angle") return [&t](float v) { t.SetLocalAngle(v); };
    // An empty function tells Target that the name is none of the transform's, and it looks for a
    // registered field instead.
    return {};
}

}  // namespace

// A length given in content is kept. Otherwise a curve of 1.5 seconds beside steps whose last time
// is 2 gives 2.
void AnimationClip::OnAssetEnabled() {
    if (length > 0) return;
    for (const ClipTrack& track : tracks) {
        if (track.curve) length = std::max(length, track.curve->Duration());
        // Only the last step's time is read, so steps must be listed by rising time. Their shape
        // is still unchecked here, hence the tests for emptiness.
        if (track.steps && !track.steps->Items().empty() && !track.steps->Items().back().Items().empty())
            length = std::max(length, track.steps->Items().back().Items().front().AsFloat());
    }
}

// One track tied to one object. It uses either set_ with curve_, or take_ with steps_. The setter
// for "active" holds `this`, so a Target must stay at its address; BoundClip keeps it behind a
// unique_ptr.
class BoundClip::Target {
public:
    Target(const AnimationClip& clip, const ClipTrack& track, SceneObject& object)
        : object_(object), curve_(track.curve) {
        // Comes first because "active" has no dot and would be refused as a class name in
        // BindField.
        if (track.field == "active") {
            BindSteps(clip, track, ValueTypeOf<bool>(),
                      [this](const void* value) { object_->SetActive(*static_cast<const bool*>(value)); });
            return;
        }
        if (curve_) set_ = TransformSetter(object.Transform(), track.field);
        if (!set_) BindField(clip, track);
    }

    void Apply(float seconds) {
        if (!object_) return;
        // Wherever set_ is filled, curve_ has been checked, so it can be used without a test.
        if (set_) return set_(curve_->Evaluate(seconds));
        // Before the first step's time the first value holds. With steps at 0.2, 0.5 and 0.9, a
        // time of 0.1 gives the first, 0.5 the second and 2 the third. Of two steps at the same
        // time, the later in the list wins.
        const Step* now = steps_.empty() ? nullptr : &steps_.front();
        for (const Step& step : steps_)
            if (step.time <= seconds) now = &step;
        if (now) take_(now->value.get());
    }

private:
    struct Step {
        float time;
        std::shared_ptr<void> value;
    };

    // Splits "SpriteRenderer.color.a" at its first dot, 14, into the class and "color.a", then
    // that at 5 into the field "color" and the member "a". "SpriteRenderer.sprite" leaves the
    // member empty.
    void BindField(const AnimationClip& clip, const ClipTrack& track) {
        const std::size_t dot = track.field.find('.');
        const TypeInfo* type = TypeInfo::TryFind(std::string_view(track.field).substr(0, dot));
        if (dot == track.field.npos || !type || !type->Component())
            Fail(clip, track, "there is no such class of components.");
        std::string_view name = std::string_view(track.field).substr(dot + 1);
        const std::size_t memberDot = name.find('.');
        const std::string_view member =
            memberDot == name.npos ? std::string_view{} : name.substr(memberDot + 1);
        const FieldInfo* field = type->FindField(name.substr(0, memberDot));
        if (!field) Fail(clip, track, "the class has no such field.");
        Component* component = nullptr;
        // The first component that fits the class is taken, even if the object has several.
        for (std::size_t i = 0; i < object_->ComponentCount() && !component; ++i)
            if (type->From(object_->ComponentAt(i))) component = &object_->ComponentAt(i);
        if (!component) Fail(clip, track, "'" + object_->Path() + "' has no such component.");
        void* record = type->From(*component);
        // `record` is a bare pointer into the component. The setters keep this reference beside it
        // and do nothing once the component is gone.
        const Ref<Component> alive(component);
        // For a registered field, steps win over a curve when a track has both.
        if (track.steps)
            BindSteps(clip, track, field->Type(), [=](const void* value) {
                if (alive)
                    field->Change(record, [&](void* current) {
                        // An equal value is not written again, and false tells Change so; Apply
                        // may bring the same step many times in a row.
                        if (field->Type().Equals(current, value)) return false;
                        field->Type().Assign(current, value);
                        return true;
                    });
            });
        else
            BindNumber(clip, track, *field, member, record, alive);
    }

    void BindNumber(const AnimationClip& clip, const ClipTrack& track, const FieldInfo& field,
                    std::string_view member, void* record, const Ref<Component>& alive) {
        const ValueType& type = field.Type();
        std::size_t index = 0;
        if (!member.empty()) {
            // The member's place among the type's members is also its place among the floats: were
            // they "rgba", "a" would give 3. The element type must be float, since the setter
            // writes through a float pointer.
            index = type.Members().find(member);
            if (index == std::string_view::npos || type.Element() != &ValueTypeOf<float>())
                Fail(clip, track, "the field has no such part.");
        } else if (type.Kind() != ValueKind::Float) {
            Fail(clip, track, "a curve moves numbers only.");
        }
        if (!curve_) Fail(clip, track, "it has neither a curve nor steps.");
        set_ = [&field, record, alive, index](float number) {
            if (!alive) return;
            field.Change(record, [&](void* value) {
                // Vectors and colours are floats in a row.
                float& part = static_cast<float*>(value)[index];
                if (part == number) return false;
                part = number;
                return true;
            });
        };
    }

    // Reads all values once, into the field's own type, so that Apply parses nothing and bad
    // content shows when the clip is bound. `take` gets a pointer to a value of exactly this
    // `type`.
    void BindSteps(const AnimationClip& clip, const ClipTrack& track, const ValueType& type,
                   std::function<void(const void*)> take) {
        if (!track.steps) Fail(clip, track, "it needs steps.");
        const AssetNames names;
        const ReadContext context{ReadStyle::Content, &names, nullptr};
        for (const JsonValue& pair : track.steps->Items()) {
            if (!pair.IsArray() || pair.Items().size() != 2) Fail(clip, track, "a step is [seconds, value].");
            std::shared_ptr<void> value = type.Make();
            if (!type.Read(value.get(), pair.Items()[1], context))
                Fail(clip, track, "a step's value is of the wrong type.");
            steps_.push_back({pair.Items()[0].AsFloat(), std::move(value)});
        }
        take_ = std::move(take);
    }

    Ref<SceneObject> object_;
    std::optional<Curve> curve_;
    // Empty for a track with steps, which is how Apply tells the two kinds apart.
    std::function<void(float)> set_;
    std::vector<Step> steps_;
    std::function<void(const void*)> take_;
};

BoundClip::BoundClip(const AnimationClip& clip, SceneObject& root) {
    for (const ClipTrack& track : clip.tracks) {
        SceneObject* object = track.object.empty() ? &root : root.FindPath(track.object);
        if (!object) {
            LogWarning("Clip '" + clip.AssetName() + "': there is no '" + track.object + "'.", root.Path());
            continue;
        }
        try {
            // Targets keep the order of the tracks, so of two tracks that move the same value the
            // later one wins.
            targets_.push_back(std::make_unique<Target>(clip, track, *object));
        } catch (...) {
            LogException(std::current_exception(), root.Path());
        }
    }
}
// These are defined here because unique_ptr can destroy a Target only where the class is complete.
BoundClip::BoundClip() = default;
BoundClip::~BoundClip() = default;
BoundClip::BoundClip(BoundClip&&) noexcept = default;

void BoundClip::Apply(float seconds) {
    for (const auto& target : targets_) target->Apply(seconds);
}

}  // namespace engine
