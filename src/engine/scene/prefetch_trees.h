#pragma once

#include <span>

namespace engine {

class SceneObject;

// Brings into the cache what moving these objects will visit: the transforms of all that is below them. One
// tree alone can only be followed pointer by pointer; many are fetched side by side, level by level.
void PrefetchTrees(std::span<const SceneObject* const> roots);

}  // namespace engine
