/*
 * Keeps a renderer's draw item listed while it is live and resolves what it is drawn with.
 * Materials sit in numbered slots that grow when something is written to them, while reading an
 * absent slot falls back to the standard material. StateFor gathers the material, the renderer's
 * values and the slot's values for one draw.
 */
#include "engine/render/renderer.h"

#include "engine/registry/may_stay_empty.h"
#include "engine/registry/register.h"
#include "engine/render/sorting_layers.h"
#include "engine/scene/object.h"

namespace engine {

Renderer::Renderer() : item_(*this) {}

void Renderer::OnLiveChanged(bool isLive) {
    if (isLive)
        item_.Enter(Object(), InstanceId());
    else
        item_.Leave();
}

std::string Renderer::SortingLayerName() const {
    return std::string(sorting_layers::NameOf(item_.sortingLayer));
}
void Renderer::SetSortingLayerName(const std::string& name) {
    item_.sortingLayer = sorting_layers::IdOf(name);
}

// Makes the slot if it is absent: asking for index 2 on an empty renderer creates 0, 1 and 2, and
// the first two draw with the standard material. Growing may move the slots, so a reference from
// here must not be kept across another call.
Renderer::MaterialSlot& Renderer::Slot(int index) {
    // More than any picture needs; a wrong number must not eat the memory.
    if (index < 0 || index > 63) ThrowOutOfRange("index", "A renderer has materials 0 to 63.");
    if (index >= MaterialCount()) slots_.resize(static_cast<std::size_t>(index) + 1);
    return slots_[static_cast<std::size_t>(index)];
}

Material& Renderer::StandardMaterial() const {
    return Material::ForSprites();
}

Material* Renderer::SharedMaterial(int index) const {
    if (index < 0 || index >= MaterialCount()) return &StandardMaterial();
    const MaterialSlot& slot = slots_[static_cast<std::size_t>(index)];
    // The private copy goes before the assigned asset, which stays in the slot beneath it.
    if (slot.own) return slot.own.get();
    return slot.material ? slot.material.Get() : &StandardMaterial();
}

// Looks past a private copy in slot 0, so that what is saved is the asset and not the copy.
Material* Renderer::AssignedMaterial() const {
    return slots_.empty() ? nullptr : slots_.front().material.Get();
}

void Renderer::SetSharedMaterial(Ref<Material> material, int index) {
    MaterialSlot& slot = Slot(index);
    // Handing back the private copy changes nothing. Without this check the reset below would
    // destroy the very material that was passed in.
    if (slot.own && material == slot.own.get()) return;
    slot.own.reset();
    slot.material = std::move(material);
}

Material& Renderer::OwnMaterial(int index) {
    MaterialSlot& slot = Slot(index);
    // With no copy made yet, SharedMaterial gives the assigned asset or the standard material, so
    // there is a source even for a new slot.
    if (!slot.own) slot.own = SharedMaterial(index)->Copy();
    return *slot.own;
}

void Renderer::ApplyProperties(const PropertySet& set) {
    properties_ = set;
}
void Renderer::ApplyProperties(const PropertySet& set, int materialIndex) {
    // An empty set also creates the slot, but StateFor then passes no values on for it.
    Slot(materialIndex).properties = set;
}
void Renderer::ReadProperties(PropertySet& set, int materialIndex) const {
    if (materialIndex >= 0 && materialIndex < MaterialCount())
        set = slots_[static_cast<std::size_t>(materialIndex)].properties;
    else
        set.Clear();
}

void Renderer::CopyMaterialsFrom(const Renderer& other) {
    // Copying from itself would clear the slots before they are read.
    if (&other == this) return;
    slots_.clear();
    for (const MaterialSlot& theirs : other.slots_) {
        MaterialSlot& mine = slots_.emplace_back();
        mine.material = theirs.material;
        if (theirs.own) mine.own = theirs.own->Copy();
        mine.properties = theirs.properties;
    }
    properties_ = other.properties_;
}

DrawState Renderer::StateFor(Texture* texture, int materialIndex) const {
    DrawState state;
    state.texture = texture;
    state.material = SharedMaterial(materialIndex);
    // The state points at this renderer's own sets instead of copying them, so it must be used
    // before they change or the slots grow.
    if (!properties_.IsEmpty()) state.properties = &properties_;
    if (materialIndex < MaterialCount()) {
        const PropertySet& own = slots_[static_cast<std::size_t>(materialIndex)].properties;
        if (!own.IsEmpty()) state.materialProperties = &own;
    }
    return state;
}

REGISTER_TYPE(Renderer)
    .Property("sortingLayer", &Renderer::SortingLayerName, &Renderer::SetSortingLayerName)
    .Property("sortingOrder", &Renderer::SortingOrder, &Renderer::SetSortingOrder)
    .Property(
        "material", [](const Renderer& renderer) { return renderer.AssignedMaterial(); },
        [](Renderer& renderer, Ref<Material> material) { renderer.SetSharedMaterial(std::move(material)); });
MAY_STAY_EMPTY(Renderer, "material");

}  // namespace engine
