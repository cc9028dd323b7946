#pragma once

#include "engine/render/draw_list.h"
#include "engine/scene/component.h"

#include <memory>
#include <vector>

namespace engine {

// Base of everything on an object that cameras draw: sorting, materials and values of its own.
class Renderer : public Component, public Drawable {
public:
    Renderer();

    void OnLiveChanged(bool isLive) override;

    // ---- order
    std::int32_t SortingLayer() const { return item_.sortingLayer; }
    void SetSortingLayer(std::int32_t id) { item_.sortingLayer = id; }
    std::string SortingLayerName() const;
    void SetSortingLayerName(const std::string& name);
    std::int32_t SortingOrder() const { return item_.order; }
    void SetSortingOrder(std::int32_t order) { item_.order = order; }

    // World box around what is drawn; also valid while disabled or inactive.
    virtual engine::Bounds Bounds() const = 0;

    // ---- materials
    // The asset that others share too; after the first OwnMaterial() that copy. Null = the standard one.
    Material* SharedMaterial(int index = 0) const;
    void SetSharedMaterial(Ref<Material> material, int index = 0);
    // What was assigned, for files and copies; null when nothing was.
    Material* AssignedMaterial() const;
    // A private copy, made on first use; it dies with the renderer or with the next assignment.
    Material& OwnMaterial(int index = 0);
    int MaterialCount() const { return static_cast<int>(slots_.size()); }

    // ---- values laid over the material
    // Replaces the renderer's set as a whole; an empty one removes it.
    void ApplyProperties(const PropertySet& set);
    void ApplyProperties(const PropertySet& set, int materialIndex);
    void ClearProperties() { properties_.Clear(); }
    // Empties `set`, then fills it with the renderer's.
    void ReadProperties(PropertySet& set) const { set = properties_; }
    void ReadProperties(PropertySet& set, int materialIndex) const;
    bool HasProperties() const { return !properties_.IsEmpty(); }
    // The other's shared materials and values. A material of the other's own is copied, so that neither
    // touches the other later.
    void CopyMaterialsFrom(const Renderer& other);

protected:
    DrawState StateFor(Texture* texture, int materialIndex = 0) const;
    DrawItem item_;

private:
    struct MaterialSlot {
        Ref<Material> material;
        std::unique_ptr<Material> own;
        PropertySet properties;
    };
    MaterialSlot& Slot(int index);
    // The standard material for copies and for drawing.
    virtual Material& StandardMaterial() const;

    std::vector<MaterialSlot> slots_;
    PropertySet properties_;
};

}  // namespace engine
