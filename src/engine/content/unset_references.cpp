/*
 * Loads the templates below "Prefabs" and the scenes below "Scenes" and finds reference fields
 * that keep their default in all of them. Look gathers two things from each tree: users_ holds the
 * fields met, with a class that has them, and set_ those that some component has changed. Only
 * after the last file can Run compare the two, since a later file may set what earlier ones left
 * open. PlaceOf then searches the JSON again for a position to report.
 */
#include "engine/content/unset_references.h"

#include "engine/base/format.h"
#include "engine/content/assets.h"
#include "engine/content/content_text.h"
#include "engine/content/scene_files.h"
#include "engine/registry/may_stay_empty.h"
#include "engine/scene/world.h"

#include <algorithm>
#include <map>
#include <set>

namespace engine {
namespace {

// A list counts by its elements, one level deep: a list of references does, a list of lists
// doesn't.
bool RefersToSomething(const ValueType& type) {
    const ValueType* element = type.Kind() == ValueKind::List ? type.Element() : nullptr;
    return (element ? element : &type)->Kind() == ValueKind::Reference;
}

class ReferenceCheck {
public:
    explicit ReferenceCheck(const ContentFiles& files) : files_(files) {}

    std::vector<std::string> Run() {
        for (const ContentFile* file : files_.FindBelow("Prefabs", "json")) {
            const Ref<SceneObject> object = Load<SceneObject>(file->path);
            if (object) Look(*object);  // The check of all files tells why there is none.
        }
        for (const ContentFile* file : files_.FindBelow("Scenes", "json")) {
            // A new world for each file, so that the roots looked at below come from this scene
            // alone.
            World world;
            try {
                ReadSceneFile(file->path, world);
            } catch (const Error&) {
                // Nobody can say then what it would have set.
                return {};
            }
            const Scene& scene = world.ActiveScene();
            for (int i = 0; i < scene.RootCount(); ++i) Look(scene.Root(i));
        }
        std::vector<std::string> faults;
        for (const auto& [field, user] : users_)
            if (!set_.contains(field) && !MayStayEmpty(*user, field.name))
                faults.push_back(PlaceOf(user->Name()) +
                                 Format("no template sets '{0}' of {1}", field.name, field.owner->Name()));
        std::ranges::sort(faults);
        return faults;
    }

private:
    // By the class that declares it, since a sibling may set what this one leaves open. What an abstract
    // class needs, as every window does its button that closes it, is asked of each class below it.
    struct Field {
        const TypeInfo* owner;
        std::string_view name;
        auto operator<=>(const Field&) const = default;
    };

    void Look(const SceneObject& root) {
        for (Component* component : root.GetAllBelow<Component>(true)) {
            const TypeInfo* type = TypeInfo::TryFind(typeid(*component));
            if (!type || type->IsAbstract()) continue;
            const void* object = type->From(*component);
            for (const auto& [field, owner] : ReferencesOf(*type)) {
                const Field key{owner, field->Name()};
                // The first class met with a field is kept. Its name is the one searched for in
                // the files, and it is the one asked whether the field may stay empty.
                users_.try_emplace(key, type);
                // Compared with the defaults of the component's own class, so a file that writes
                // the default value sets nothing. One differing component is enough for the key.
                if (!field->Equals(object, type->Defaults())) set_.insert(key);
            }
        }
    }

    using References = std::vector<std::pair<const FieldInfo*, const TypeInfo*>>;
    // Worked out once per class. The returned reference stays valid while others are added, as a
    // std::map doesn't move its entries.
    const References& ReferencesOf(const TypeInfo& type) {
        const auto [known, isNew] = references_.try_emplace(&type);
        if (!isNew) return known->second;
        for (const FieldInfo& field : type.Fields()) {
            if (!RefersToSomething(field.Type())) continue;
            const TypeInfo* owner = &type;
            // Climbs to the topmost class that has the field. With C below B below A and the field
            // in all three, meeting B first moves the owner to B and then to A; meeting A first
            // settles it, since A is no B. One pass is therefore enough, whatever the order of the
            // types.
            for (const TypeInfo* base : TypeInfo::All())
                if (owner->IsA(*base) && base->FindField(field.Name())) owner = base;
            known->second.push_back({&field, owner->IsAbstract() ? &type : owner});
        }
        return known->second;
    }

    // "Prefabs/UI/Window.json:4:12: ", where the class is first written.
    std::string PlaceOf(const std::string& className) const {
        // Templates go before scenes. If the class is written in neither, the place is empty and
        // the line starts with the message itself.
        for (const char* folder : {"Prefabs", "Scenes"})
            for (const ContentFile* file : files_.FindBelow(folder, "json")) {
                const ContentText text(*file);
                if (const JsonValue* written = TryFindComponent(text.Json(), className))
                    return text.Place(*written);
            }
        return {};
    }

    static const JsonValue* TryFindComponent(const JsonValue& within, const std::string& className) {
        if (within.IsArray())
            for (const JsonValue& item : within.Items())
                if (const JsonValue* found = TryFindComponent(item, className)) return found;
        if (!within.IsObject()) return nullptr;
        for (const auto& [name, value] : within.Members()) {
            // At a "components" member the class is looked up directly before the search goes
            // deeper, so an outer component wins over one nested within the same member.
            const JsonValue* written = name == "components" ? value.Find(className) : nullptr;
            if (!written) written = TryFindComponent(value, className);
            if (written) return written;
        }
        return nullptr;
    }

    const ContentFiles& files_;
    std::map<const TypeInfo*, References> references_;
    // With a class that has the field, to tell where.
    std::map<Field, const TypeInfo*> users_;
    std::set<Field> set_;
};

}  // namespace

std::vector<std::string> CheckReferences(const ContentFiles& files) {
    return ReferenceCheck(files).Run();
}

}  // namespace engine
