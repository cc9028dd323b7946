#pragma once

namespace game {

// The cells that a unit covers on the grid, as far as its collider needs to know. The grid's footprint
// component implements it, and the collider finds the cells themselves among the objects below it.
class IFootprint {
public:
    virtual bool HasCells() const = 0;
    // Builds them from the cell components below; nothing when there are none.
    virtual void Init() = 0;

protected:
    ~IFootprint() = default;
};

// Marks an object as one cell of a footprint. Cells stand one unit apart in the footprint's own space.
class IFootprintCell {
protected:
    virtual ~IFootprintCell() = default;
};

}  // namespace game
