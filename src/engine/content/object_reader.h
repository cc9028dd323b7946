#pragma once

#include "engine/content/content_text.h"
#include "engine/registry/type_info.h"
#include "engine/scene/object.h"

#include <functional>
#include <string_view>
#include <vector>

namespace engine {

class World;

// Builds object trees from a template or scene file. First all objects and components of the file are made,
// in its order, then their fields are read, so that references may point anywhere in the file. No hook runs.
class ObjectReader final : private ReferenceNames {
public:
    explicit ObjectReader(const ContentText& text) : text_(text) {}

    // A template's root is there already.
    void ReadTemplate(SceneObject& root);
    void ReadScene(World& world);

private:
    struct PendingFields {
        SceneObject* object;
        const TypeInfo* type;
        Component* component;
        const JsonValue* fields;
    };

    void Build(SceneObject& object, const JsonValue& node);
    // `isCopy`: the object comes from a template, whose components are changed, not added again.
    void Apply(SceneObject& object, const JsonValue& node, bool isCopy);
    void ReadPose(SceneObject& object, const JsonValue& node);
    void ReadRect(SceneObject& object, const JsonValue& json);
    void CopyTemplate(SceneObject& object, const JsonValue& path);
    void ReadComponents(SceneObject& object, const JsonValue& components, bool isCopy);
    void ReadOverrides(SceneObject& object, const JsonValue& overrides);
    void ReadAllFields();

    Tracked* Find(std::string_view text, const ReferenceTarget& wanted) const override;
    std::string NameOf(const Tracked& target) const override;
    SceneObject* FindInFile(std::string_view path) const;

    [[noreturn]] void Fail(const SceneObject& object, const JsonValue& at, std::string_view message) const;
    template <class T>
    void Read(const SceneObject& object, const JsonValue& json, std::string_view name, T& value) const;

    const ContentText& text_;
    std::vector<SceneObject*> roots_;
    bool isScene_ = false;
    std::vector<PendingFields> pending_;
    // Whose fields are being read.
    SceneObject* at_ = nullptr;
};

}  // namespace engine
