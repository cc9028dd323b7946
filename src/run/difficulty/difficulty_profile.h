#pragma once

#include "run/difficulty/difficulty_data.h"

#include <memory>
#include <span>
#include <vector>

namespace game {

struct DifficultyModifierDefinition {
    std::string Id;
    std::string Name;
    std::string ParamTypes;
    // Some tier above 0 switches it on, the lowest being LinearOrder.
    bool IsLinearChainNode = false;
    std::int32_t LinearOrder = 0;

    static DifficultyModifierDefinition Create(std::string id, std::string name, std::string paramTypes) {
        return {std::move(id), std::move(name), std::move(paramTypes)};
    }
    bool operator==(const DifficultyModifierDefinition&) const = default;
};

struct DifficultyTierModifierDefinition {
    std::string ModifierId;
    std::int32_t Level = 1;
    std::int32_t Order = 0;  // Among the entries of all tiers.
    std::string ParamValues;
    bool operator==(const DifficultyTierModifierDefinition&) const = default;
};

struct DifficultyLinearTierDefinition {
    std::int32_t TierIndex = 0;
    std::vector<DifficultyTierModifierDefinition> Modifiers;
    bool operator==(const DifficultyLinearTierDefinition&) const = default;
};

// All there is to choose of difficulty: modifiers, tiers that switch them on one after the other, and
// modifiers that players pick one by one.
class DifficultyProfile : public DataAsset {
public:
    static constexpr std::string_view ModifierSOResourcePath = "SO/Difficulty/Modifiers";
    static constexpr std::string_view TierSOResourcePath = "SO/Difficulty/Tiers";
    static constexpr std::string_view CustomModifierSOResourcePath = "SO/Difficulty/Custom";

    using Modifier = DifficultyModifierDefinition;
    using Tier = DifficultyLinearTierDefinition;
    using TierModifier = DifficultyTierModifierDefinition;
    using CustomModifier = CustomDifficultyModifierDefinition;

    // Made from the content on first use, and kept. None, and a warning, while there are no records of
    // modifiers and tiers.
    static std::shared_ptr<const DifficultyProfile> LoadRuntimeProfile(bool forceReload = false);
    static void ClearRuntimeProfileCache();

    std::span<const Modifier> Modifiers() const;
    std::span<const Tier> LinearTiers() const;  // Ascending.
    std::span<const CustomModifier> CustomModifiers() const;

    // Null when there is none.
    const Modifier* GetModifier(std::string_view id) const;
    const CustomModifier* GetCustomModifier(std::string_view selectionKey) const;
    const CustomModifier* GetFirstCustomModifierById(std::string_view modifierId) const;
    const Tier* GetLinearTier(std::int32_t tierIndex) const;
    std::int32_t GetMaxLinearTierIndex() const;

    // What is active when the tier is chosen.
    std::vector<TierModifier> GetResolvedLinearTierModifiers(std::int32_t tierIndex) const;
    // What the tier itself lists.
    std::vector<const Modifier*> GetTierDeltaModifierDefinitions(std::int32_t tierIndex) const;
    // What the tier is named after.
    const Modifier* GetIntroducedModifierForTier(std::int32_t tierIndex) const;
    std::vector<const Modifier*> GetLinearChain() const;
    // May be active several times with different values.
    static bool ShouldAccumulateMultipleEntries(std::string_view modifierId);

    void ApplyImportedData(std::vector<Modifier> modifiers, std::vector<Tier> linearTiers,
                           std::vector<CustomModifier> customModifiers);
    // Fills empty lists with the game's own content.
    void EnsureDefinitions() const;
    void OnAssetEnabled() override { EnsureDefinitions(); }

    static std::vector<CustomModifier> BuildCustomModifierDefinitions(
        std::span<const Ref<CostumDifficultyDataSO>> assets, std::span<const Modifier> loadedModifiers);
    static std::vector<Modifier> CreateDefaultDefinitions();
    // The entries of modifiers that `definitions` lacks are left out.
    static std::vector<Tier> CreateDefaultLinearTiers(std::span<const Modifier> definitions);
    // "int; ;float " gives "int;float".
    static std::string NormalizeParamTypes(std::string_view rawParamTypes);

private:
    // Always normalized: after each change, not before each question.
    void NormalizeAll() const;

    mutable bool autoPopulateDefaults_ = true;
    mutable std::vector<Modifier> modifiers_;
    mutable std::vector<Tier> linearTiers_;
    mutable std::vector<CustomModifier> customModifiers_;
};

// Turns rows into modifiers and tiers.
struct DifficultyTableBuilder {
    struct ProfileData {
        std::vector<DifficultyModifierDefinition> modifiers;
        std::vector<DifficultyLinearTierDefinition> linearTiers;
    };
    static ProfileData BuildProfileData(std::span<const DifficultyModifierData> modifierRows,
                                        std::span<const DifficultyTierData> tierRows);
    // Of two rows with one id the later counts, at the place of the earlier.
    static std::vector<DifficultyModifierDefinition> BuildModifierDefinitions(
        std::span<const DifficultyModifierData> rows);
    static std::vector<DifficultyLinearTierDefinition> BuildLinearTiers(
        std::span<const DifficultyTierData> rows);
    static void ApplyLinearNodeOrder(std::span<DifficultyModifierDefinition> modifiers,
                                     std::span<const DifficultyLinearTierDefinition> linearTiers);
};

}  // namespace game
