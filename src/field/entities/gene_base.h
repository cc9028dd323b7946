#pragma once

#include "catalog/records/gene_data.h"
#include "field/entities/field_item.h"
#include "field/entities/unit_persistence_binding.h"

namespace game {

class LightCompositeCollider2D;

// An item that never fires: it acts through its links, by the values of its record. Health, armor, links and
// price are in FieldItem.
class GeneBase final : public FieldItem {
public:
    Ref<LightCompositeCollider2D> BodyCollider;

    Filter<std::int32_t>& OnGeneArmorChanging = OnArmorChanging;
    Filter<std::int32_t>& OnGeneRecovering = OnRecovering;
    Event<std::int32_t, std::int32_t>& OnGeneArmorChanged = OnArmorChanged;
    static Event<GeneBase*> OnRewardChanged;
    static Event<GeneBase*> OnAnyHpDamaged;

    GeneBase();
    ~GeneBase() override;
    void OnCreate() override;

    // Null until a record is loaded.
    GeneDataSO* Data() const { return data_.Get(); }
    EntityDataSO* GetEntityData() const override { return Data(); }
    // Genes don't call `onLoaded`.
    void LoadData(EntityDataSO* data, const LoadCallback& onLoaded = {}) override;
    void LoadDataByID(const std::string& id, const LoadCallback& onLoaded = {}) override;
    // Never null.
    GenePersistenceBinding* Persistence() { return &persistence_; }
    const GenePersistenceBinding* Persistence() const { return &persistence_; }
    UnitPersistenceBinding* GetPersistenceBinding() override { return &persistence_; }
    // The record's description with the values of its mechanism put in.
    const std::string& FormattedDescription() const { return formattedDescription_; }

    void TakeDamage(DamageInfo& hit) override;
    void RecoverHp(std::int32_t amount) override { RecoverHpWithResult(amount, false); }
    void RecoverHp(std::int32_t amount, bool showResolvedAmount) {
        RecoverHpWithResult(amount, showResolvedAmount);
    }
    UnitHealingResult RecoverHpWithResult(std::int32_t amount) override {
        return RecoverHpWithResult(amount, false);
    }
    UnitHealingResult RecoverHpWithResult(std::int32_t amount, bool showResolvedAmount);
    void Dead() override;

    bool IsMortgageContract() const;
    bool IsMortgaged() const override { return FieldItem::IsMortgaged() && !IsMortgageContract(); }
    // Called by the link lists on which this gene holds a mortgage.
    void RegisterMortgageTarget(LinkTopology* topology);
    void UnregisterMortgageTarget(LinkTopology* topology);

private:
    void NotifyRewardChanged() override { OnRewardChanged.Raise(this); }
    std::int32_t ModifyArmorGain(std::int32_t amount) override;
    void ReleaseMortgageTargets() override;
    void InitializeContentState();
    void RegisterMechanism();

    Ref<GeneDataSO> data_;
    GenePersistenceBinding persistence_;
    std::string formattedDescription_;
    // A list takes itself out of here before it ends.
    std::vector<LinkTopology*> mortgageTargets_;
};

}  // namespace game
