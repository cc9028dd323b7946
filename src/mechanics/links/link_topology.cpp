/*
 * Keeps the ordered links of one unit and, beside them, the linked genes that hold a mortgage on
 * it. Add decides at the time of linking whether a gene is such a source and registers this
 * topology with it. Remove and Clear undo that, whereas RemoveRetiredMortgage only drops the
 * entries.
 */
#include "mechanics/links/link_topology.h"

#include "engine/scene/object.h"
#include "field/entities/gene_base.h"
#include "mechanics/genes/economy_charge_service.h"
#include "mechanics/genes/fixed_asset_service.h"
#include "mechanics/links/attribute_runtime_service.h"
#include "mechanics/links/grid_adjacency_rules.h"

#include <algorithm>

namespace game {

namespace {

// The gene has to be active and known to the charge service. An owner that is dead, a mortgage
// contract itself or a fixed asset can't be mortgaged, and the gene's effect must reach it.
bool CanMortgage(GeneBase& source, EntityWithData* owner) {
    if (!source.IsMortgageContract() || source.IsDead() || source.IsTemporarilyDisabled()) return false;
    if (!owner || !source.UnitState() || !owner->UnitState()) return false;
    if (!source.EconomyCharge() || !source.EconomyCharge()->ContainsSource(source.Object().InstanceId()))
        return false;
    if (const auto* item = owner->TryGet<FieldItem>(); item && item->IsDead()) return false;
    if (const auto* gene = owner->TryGet<GeneBase>(); gene && gene->IsMortgageContract()) return false;
    if (owner->FixedAssets() && owner->FixedAssets()->Contains(owner->Object().InstanceId())) return false;
    return LinkEffectReach::CanApply(&source.Object(), &owner->Object());
}

}  // namespace

void ILinkable::ClearLinkEffects() {
    SceneObject* object = GetSceneObject();
    const auto* entity = object ? object->TryGet<EntityWithData>() : nullptr;
    if (entity && entity->AttributeRuntime()) entity->AttributeRuntime()->ClearLinkEffects(object);
}

bool LinkTopology::Contains(const ILinkable* unit) const {
    return unit &&
           std::ranges::any_of(links_, [unit](const Ref<ILinkable>& link) { return link.Get() == unit; });
}

// The owner matters only for the mortgage; without one the unit is still linked.
bool LinkTopology::Add(ILinkable* unit, EntityWithData* owner) {
    if (!unit || Contains(unit)) return false;
    const SceneObject& object = *unit->GetSceneObject();
    // A reference that is made from the interface has to search for what is behind it.
    Ref<ILinkable> link = Ref(object.TryGet<FieldItem>());
    // Tested before anything is stored, so a refused unit leaves both lists as they were.
    if (!link || object.IsDestroyed()) return false;
    links_.push_back(std::move(link));
    auto* gene = object.TryGet<GeneBase>();
    if (gene && CanMortgage(*gene, owner)) {
        mortgageSources_.emplace_back(gene);
        gene->RegisterMortgageTarget(this);
    }
    return true;
}

void LinkTopology::Remove(const ILinkable* unit) {
    if (!unit) return;
    std::erase_if(links_, [unit](const Ref<ILinkable>& link) { return link.Get() == unit; });
    std::erase_if(mortgageSources_, [&](const Ref<GeneBase>& gene) {
        // The gene is told only if it was a source here, which matches the registration in Add.
        if (gene.Get() != unit) return false;
        gene->UnregisterMortgageTarget(this);
        return true;
    });
}

// The destructor relies on this, so that no living gene keeps a pointer to a topology that is
// gone. Unregistering must not change the list during the loop.
void LinkTopology::Clear() {
    for (const Ref<GeneBase>& gene : mortgageSources_)
        if (gene) gene->UnregisterMortgageTarget(this);
    mortgageSources_.clear();
    links_.clear();
}

void LinkTopology::RemoveRetiredMortgage(const GeneBase* gene) {
    std::erase_if(mortgageSources_, [gene](const Ref<GeneBase>& source) { return source.Get() == gene; });
    std::erase_if(links_, [gene](const Ref<ILinkable>& link) { return link.Get() == gene; });
}

// Destroyed genes can't be called any more, so their entries just go.
void LinkTopology::RemoveInvalidLinks() {
    std::erase_if(links_, [](const Ref<ILinkable>& link) { return !link; });
    std::erase_if(mortgageSources_, [](const Ref<GeneBase>& gene) { return !gene; });
}

// Both entries are dereferenced unchecked, so RemoveInvalidLinks has to come first if units may
// have been destroyed.
void LinkTopology::Sort(FunctionRef<bool(const ILinkable&, const ILinkable&)> comesBefore) {
    std::ranges::sort(links_,
                      [&](const Ref<ILinkable>& a, const Ref<ILinkable>& b) { return comesBefore(*a, *b); });
}

}  // namespace game
