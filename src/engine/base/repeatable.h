#pragma once

#include <cstdint>
#include <optional>

namespace engine {

// While one lives, nothing depends on chance or on the speed of the machine: generators without a seed of
// their own follow this one, and work with a budget of real time gets the same share in every frame. Ids from
// NewGuid stay unique. For tests and for tools that play.
class Repeatable {
public:
    explicit Repeatable(std::uint64_t seed);
    ~Repeatable();
    Repeatable(const Repeatable&) = delete;
    Repeatable& operator=(const Repeatable&) = delete;

    // Both are none while there is no such object. The seed is the same for all who ask, so that it doesn't
    // matter how many have asked before.
    static std::optional<std::uint64_t> Seed();
    // Stands in for the seconds that the work of this frame has taken so far; each call adds a little.
    static std::optional<double> TimeWithinFrame(std::int32_t frame);
};

}  // namespace engine
