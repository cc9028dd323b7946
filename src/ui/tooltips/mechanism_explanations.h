#pragma once

#include "core/vocabulary/mechanism_explanation_type.h"
#include "engine/base/vector.h"
#include "engine/scene/component.h"

#include <span>

namespace engine {
class Label;
class RectTransform;
}  // namespace engine

namespace game {

// Which box explains a mechanism, and with which text of the table "ME".
struct MechanismExplanationTypeExtensions {
    using Type = MechanismExplanationType;
    static constexpr const char* TableName = "ME";

    static Type GetDisplayType(Type type) { return type == Type::ToxicAcidPool ? Type::AcidPool : type; }
    static std::vector<Type> GetDistinctDisplayTypes(std::span<const Type> types);
    static std::string GetLocalizationKey(Type type);
    static bool TryParseAlias(std::string_view value, Type& type);
};

// One box.
class MEDisplayer : public Component {
public:
    Ref<Label> nameText, descriptionText;

    void SetData(MechanismExplanationType type);
};

// A column of boxes that stands beside a tooltip.
class MEGroup : public Component {
public:
    Vector2 offset;
    Ref<SceneObject> meGO;

    void SetData(std::span<const MechanismExplanationType> types);
    void Show() { SetShown(true); }
    void Hide() { SetShown(false); }
    void SetPos(const RectTransform& tooltip);
    void RebuildLayout();

private:
    void SetShown(bool isShown);

    std::size_t count = 0;
    std::vector<Ref<MEDisplayer>> meDisplayers;
};

}  // namespace game
