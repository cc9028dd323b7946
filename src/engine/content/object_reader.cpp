/*
 * Builds object trees from JSON in two passes. ReadTemplate and ReadScene call Build for each
 * root; it copies the template that a node names, and Apply sets what the node itself says, down
 * through its children. Components are attached on the way, but their fields wait in pending_
 * until ReadAllFields, because a reference may lead to an object further down the file. Find
 * resolves such references as seen from at_, the object whose fields are being read, first within
 * the file and then among the assets.
 */
#include "engine/content/object_reader.h"

#include "engine/content/assets.h"
#include "engine/content/tree_copy.h"
#include "engine/registry/values.h"
#include "engine/scene/rect_transform.h"
#include "engine/scene/world.h"

#include <algorithm>

namespace engine {
namespace {

// Apply refuses a member that isn't listed here, so a misspelt one is reported. Whatever it learns
// to read must be added as well.
constexpr std::string_view kNodeMembers[] = {"name",       "active",   "layer",    "tag",
                                             "position",   "rotation", "scale",    "rect",
                                             "components", "children", "template", "overrides"};

// Templates whose files are being read, to catch one that contains itself.
std::vector<const SceneObject*>& Unfinished() {
    // One list for all readers, since reading one template can start the reading of another
    // through CopyTemplate.
    static std::vector<const SceneObject*> roots;
    return roots;
}

struct ClassKey {
    std::string_view name;
    // Of several on one object, counted from 1.
    std::size_t number = 1;
};

// "Spinner" or "Spinner#2".
ClassKey SplitClassKey(std::string_view key) {
    // "Spinner#2" gives Spinner and 2. With "Spinner#0" or "Spinner#x" the whole key stays the
    // name, so the message about an unknown component shows it as written.
    const std::size_t mark = key.find('#');
    std::int32_t number = 0;
    if (mark == key.npos || !TryParseDigits(key.substr(mark + 1), number) || number < 1) return {key, 1};
    return {key.substr(0, mark), static_cast<std::size_t>(number)};
}

// Counts only components of exactly this class, not of derived ones. Number 2 among Spinner,
// Countdown, Spinner drops to 1 at the first and to 0 at the third, which is returned. The number
// must be at least 1, as 0 would wrap round.
Component* FindComponent(const SceneObject& object, const TypeInfo& type, std::size_t number) {
    for (std::size_t i = 0; i < object.ComponentCount(); ++i)
        if (&object.ComponentAt(i).Class() == type.Component() && --number == 0)
            return &object.ComponentAt(i);
    return nullptr;
}

}  // namespace

void ObjectReader::Fail(const SceneObject& object, const JsonValue& at, std::string_view message) const {
    text_.Fail(at, object.Path() + ": " + std::string(message));
}

template <class T>
void ObjectReader::Read(const SceneObject& object, const JsonValue& json, std::string_view name,
                        T& value) const {
    if (!ValueTypeOf<T>().Read(&value, json, {}))
        Fail(object, json,
             "'" + std::string(name) + "' must be of type " + ValueTypeOf<T>().Name() + ", not " +
                 WriteJson(json));
}

// ---- whole files

void ObjectReader::ReadTemplate(SceneObject& root) {
    roots_ = {&root};
    Unfinished().push_back(&root);
    // Takes the root off the list even when reading throws; a pointer left there could dangle.
    // Nested templates end in reverse order, so the last entry is the right one.
    struct Finished {
        ~Finished() { Unfinished().pop_back(); }
    } finished;
    Build(root, text_.Json());
    ReadAllFields();
}

void ObjectReader::ReadScene(World& world) {
    // Decides how FindInFile takes a path from the file's top: by the names of several roots, or
    // from the single root of a template.
    isScene_ = true;
    const JsonValue& json = text_.Json();
    const JsonValue* objects = json.Find("objects");
    if (!json.IsObject() || json.Members().size() != 1 || !objects || !objects->IsArray())
        text_.Fail(json, "a scene is an object with one member, the list 'objects'");
    for (const JsonValue& node : objects->Items()) {
        // The roots are left dormant, so that hooks don't run before the fields are read. "Object"
        // remains the name if the file gives none.
        SceneObject& root = world.CreateDormant("Object");
        roots_.push_back(&root);
        Build(root, node);
    }
    ReadAllFields();
}

// ---- nodes

void ObjectReader::Build(SceneObject& object, const JsonValue& node) {
    if (!node.IsObject()) Fail(object, node, "an object must be written in braces");
    const JsonValue* from = node.Find("template");
    // The template comes first, so that what the node says is laid over the copy.
    if (from) CopyTemplate(object, *from);
    Apply(object, node, from != nullptr);
}

void ObjectReader::Apply(SceneObject& object, const JsonValue& node, bool isCopy) {
    // The name is set before anything else is checked, because messages carry the object's path.
    if (const JsonValue* name = node.Find("name")) {
        std::string text;
        Read(object, *name, "name", text);
        object.SetName(std::move(text));
    }
    for (const JsonMember& member : node.Members())
        if (std::find(std::begin(kNodeMembers), std::end(kNodeMembers), member.name) ==
            std::end(kNodeMembers))
            Fail(object, member.value, "an object has no '" + member.name + "'");

    ReadPose(object, node);
    if (const JsonValue* active = node.Find("active")) {
        bool isActive = true;
        Read(object, *active, "active", isActive);
        object.SetActive(isActive);
    }
    if (const JsonValue* layer = node.Find("layer")) {
        // A layer written as a number gets -1 and is refused like an unknown name.
        const int number = layer->IsText() ? Layers::NumberOf(layer->AsText()) : -1;
        if (number < 0) Fail(object, *layer, "there is no layer " + WriteJson(*layer));
        object.SetLayer(number);
    }
    if (const JsonValue* tag = node.Find("tag")) {
        std::string text;
        Read(object, *tag, "tag", text);
        object.SetTag(std::move(text));
    }
    if (const JsonValue* components = node.Find("components")) ReadComponents(object, *components, isCopy);
    if (const JsonValue* overrides = node.Find("overrides")) {
        if (!node.Find("template")) Fail(object, *overrides, "'overrides' needs a 'template'");
        ReadOverrides(object, *overrides);
    }
    // Children come after the overrides, whose paths thus find the template's objects and not
    // those that this node adds.
    if (const JsonValue* children = node.Find("children")) {
        if (!children->IsArray()) Fail(object, *children, "'children' must be a list");
        for (const JsonValue& child : children->Items()) Build(object.AddChild("Object"), child);
    }
}

void ObjectReader::ReadPose(SceneObject& object, const JsonValue& node) {
    Transform& transform = object.Transform();
    if (const JsonValue* json = node.Find("position")) {
        Vector3 position = transform.LocalPosition();
        Read(object, *json, "position", position);
        transform.SetLocalPosition(position);
    }
    if (const JsonValue* json = node.Find("rotation")) {
        Quaternion rotation;
        Read(object, *json, "rotation", rotation);
        transform.SetLocalRotation(rotation);
    }
    if (const JsonValue* json = node.Find("scale")) {
        Vector3 scale = transform.LocalScale();
        float all = 1;
        // One number stands for all three axes: 2 becomes {2, 2, 2}.
        if (json->IsNumber()) {
            Read(object, *json, "scale", all);
            scale = {all, all, all};
        } else {
            Read(object, *json, "scale", scale);
        }
        transform.SetLocalScale(scale);
    }
    if (const JsonValue* json = node.Find("rect")) ReadRect(object, *json);
}

void ObjectReader::ReadRect(SceneObject& object, const JsonValue& json) {
    if (!json.IsObject()) Fail(object, json, "'rect' must be written in braces");
    // A new rectangle keeps the object's place; the file counts from the anchors.
    const bool isNew = !object.Transform().TryRect();
    RectTransform& rect = object.Transform().MakeRect();
    if (isNew) rect.SetAnchoredPosition({});
    // Each part starts with the rectangle's present value, so a member that isn't written keeps
    // it: {"size": …} on a template's copy leaves anchors and pivot alone.
    struct Part {
        std::string_view name;
        Vector2 value;
    } parts[] = {{"anchorMin", rect.AnchorMin()},
                 {"anchorMax", rect.AnchorMax()},
                 {"pivot", rect.Pivot()},
                 {"position", rect.AnchoredPosition()},
                 {"size", rect.SizeDelta()}};
    for (const JsonMember& member : json.Members()) {
        const auto part = std::find_if(std::begin(parts), std::end(parts),
                                       [&](const Part& p) { return p.name == member.name; });
        if (part == std::end(parts)) Fail(object, member.value, "a rect has no '" + member.name + "'");
        Read(object, member.value, member.name, part->value);
    }
    // The parts are passed by index, so their order in the list above must match SetAll's
    // parameters.
    rect.SetAll(parts[0].value, parts[1].value, parts[2].value, parts[3].value, parts[4].value);
}

void ObjectReader::CopyTemplate(SceneObject& object, const JsonValue& path) {
    if (!path.IsText()) Fail(object, path, "'template' must be the path of one");
    const SceneObject* original = nullptr;
    try {
        // May read the other file now. An error there is reported at this node's place, with its
        // own message behind.
        original = &dynamic_cast<SceneObject&>(detail::GetAsset(typeid(SceneObject), path.AsText()));
    } catch (const Error& error) {
        Fail(object, path, error.Message());
    }
    // If A uses B and B uses A, A is still on the list when B asks for it. Copying it then would
    // take over a half-built tree.
    if (std::find(Unfinished().begin(), Unfinished().end(), original) != Unfinished().end())
        Fail(object, path, "'" + path.AsText() + "' would contain itself");
    // Apply replaces this name if the node has one of its own.
    object.SetName(original->Name());
    const TreeCopy fill(*original, object);
}

void ObjectReader::ReadComponents(SceneObject& object, const JsonValue& components, bool isCopy) {
    if (!components.IsObject()) Fail(object, components, "'components' must be written in braces");
    // On a copy with one Spinner, "Spinner" changes that one and "Spinner#2" adds another, while
    // "Spinner#3" is refused until there is a second.
    for (const JsonMember& member : components.Members()) {
        const ClassKey key = SplitClassKey(member.name);
        const TypeInfo* type = TypeInfo::TryFind(key.name);
        if (!type || !type->Component() || type->IsAbstract())
            Fail(object, member.value,
                 "there is no component '" + std::string(key.name) + "'; a new one needs REGISTER_TYPE");
        if (!member.value.IsObject())
            Fail(object, member.value, "'" + member.name + "' must hold its fields in braces");
        // The template's own one is changed, a further one added.
        Component* component = FindComponent(object, *type, key.number);
        // On a node without a template, a component found here is there already, for instance when
        // both "Spinner" and "Spinner#1" are written.
        if (component && !isCopy)
            Fail(object, member.value, "a second " + type->Name() + " is written '" + type->Name() + "#2'");
        if (!component && key.number > 1 && !FindComponent(object, *type, key.number - 1))
            Fail(object, member.value, "there are fewer " + type->Name() + " before '" + member.name + "'");
        if (!component) component = &object.AttachComponent(*type->Component());
        // The component exists from here on, so references can find it, but its fields are only
        // noted. The entry points into the parsed file, which must stay as it is until
        // ReadAllFields.
        pending_.push_back({&object, type, component, &member.value});
    }
}

void ObjectReader::ReadOverrides(SceneObject& object, const JsonValue& overrides) {
    if (!overrides.IsObject()) Fail(object, overrides, "'overrides' must be written in braces");
    for (const JsonMember& member : overrides.Members()) {
        SceneObject* part = object.FindPath(member.name);
        if (!part) Fail(object, member.value, "the template has no object '" + member.name + "'");
        // The part exists already, so it can't be made from another template. Nested 'overrides'
        // fail in Apply for the same reason: there is no 'template' beside them.
        if (!member.value.IsObject() || member.value.Find("template"))
            Fail(*part, member.value, "an override holds what changes, in braces");
        // Passing true lets the part's existing components be changed instead of being refused as
        // a second one.
        Apply(*part, member.value, true);
    }
}

// ---- fields

void ObjectReader::ReadAllFields() {
    constexpr std::string_view kEnabled = "enabled";
    // Looks at at_ when it is called, so one function serves all pending entries.
    const std::function<std::string(const JsonValue&, std::string_view)> describe =
        [this](const JsonValue& at, std::string_view message) {
            return text_.Place(at) + at_->Path() + ": " + std::string(message);
        };
    const ReadContext context{ReadStyle::Content, this, &describe};
    for (const PendingFields& pending : pending_) {
        // Set before any field is read, since relative references and messages both start from it.
        at_ = pending.object;
        // The switch belongs to the component and not to its type's fields, so it is read here and
        // its name handed to ReadFields.
        if (const JsonValue* enabled = pending.fields->Find(kEnabled)) {
            bool isEnabled = true;
            Read(*at_, *enabled, kEnabled, isEnabled);
            pending.component->SetEnabled(isEnabled);
        }
        ReadFields(*pending.type, pending.type->From(*pending.component), *pending.fields, context, kEnabled);
    }
    // A loop of its own, so that each loaded hook finds the fields of all components in the file
    // already read, not just its own.
    for (const PendingFields& pending : pending_)
        pending.type->RunLoaded(pending.type->From(*pending.component));
}

// ---- references

SceneObject* ObjectReader::FindInFile(std::string_view path) const {
    if (path == ".") return at_;
    if (path.starts_with("./")) return at_->FindPath(path.substr(2));
    if (path.starts_with("..")) {
        SceneObject* from = at_;
        // "../../Door" climbs two parents, losing three characters each time, and looks for "Door"
        // there. Climbing past a root gives null.
        while (from && path.starts_with("..")) {
            from = from->Parent();
            // A final ".." has no slash behind it, and removing three characters from two would be
            // undefined.
            path.remove_prefix(std::min<std::size_t>(path.size(), 3));
        }
        return from ? from->FindPath(path) : nullptr;
    }
    // From the file's top: a scene's roots by name, a template's root as "/".
    const bool isFromTop = path.starts_with('/');
    if (isFromTop) path.remove_prefix(1);
    // For a template "/" is empty by now but still means the root, while an empty text finds
    // nothing.
    if (!isScene_) return !path.empty() || isFromTop ? roots_.front()->FindPath(path) : nullptr;
    // "Canvas/Panel" looks for "Panel" below the root "Canvas". Roots may share a name, so the
    // search goes on to the next when one lacks the path.
    const std::size_t slash = path.find('/');
    for (SceneObject* root : roots_)
        if (root->Name() == path.substr(0, slash))
            if (SceneObject* found = slash == path.npos ? root : root->FindPath(path.substr(slash + 1)))
                return found;
    return nullptr;
}

Tracked* ObjectReader::Find(std::string_view text, const ReferenceTarget& wanted) const {
    // A field that wants an asset skips the file, so an object that happens to have the same path
    // can't get in the way.
    if (!wanted.isAsset) {
        // "Panel/Door:Spinner#2" names one component of several.
        const std::size_t colon = text.find(':');
        if (SceneObject* object = FindInFile(text.substr(0, colon))) {
            Tracked* found = nullptr;
            if (colon == text.npos) {
                // Without a class in the text, the wanted type itself picks what it needs from the
                // object.
                found = wanted.from(*object);
            } else {
                const ClassKey key = SplitClassKey(text.substr(colon + 1));
                const TypeInfo* type = TypeInfo::TryFind(key.name);
                if (type && type->Component()) found = FindComponent(*object, *type, key.number);
            }
            if (found && wanted.accepts(*found)) return found;
            // Once the path has led to an object in the file, a missing component is an error; the
            // text isn't tried as an asset. Only a path that finds no object goes on to the line
            // below.
            throw Error(ErrorKind::BadContent, "'" + object->Path() + "' has no " + wanted.name);
        }
    }
    return &detail::GetReferenced(text, wanted);
}

std::string ObjectReader::NameOf(const Tracked& target) const {
    return detail::PathOfAsset(target);
}

}  // namespace engine
