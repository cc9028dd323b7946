#pragma once

#include "engine/render/draw_list.h"

namespace engine {

struct BandPoint {
    Vector3 place;
    float width;
    Color color;
    // Along the texture.
    float u;
};

struct BandShape {
    int capVertices = 0, cornerVertices = 0;
    bool isClosed = false;
};

// A flat band of changing width through points in the x-y plane, joined without overlaps, so that half-clear
// bands show no spots. Adds to the lists; fewer than two different points add nothing.
void AddBand(std::span<const BandPoint> points, const BandShape& shape, std::vector<Vertex>& vertices,
             std::vector<std::uint16_t>& indices);

// Smooths a band's sides; laid over the standard material.
const PropertySet& SoftEdges();

Bounds BoundsOf(std::span<const Vertex> vertices);

}  // namespace engine
