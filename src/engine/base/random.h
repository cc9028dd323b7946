#pragma once

#include "engine/base/vector.h"

#include <array>
#include <cstdint>
#include <utility>

namespace engine {

// A random generator that is a plain value: a copy keeps its state, and assigning the copy puts it back.
//   const Random before = Random::Shared();  …  Random::Shared() = before;
class Random {
public:
    // Seeded from the system.
    Random();
    // The same seed gives the same numbers, on every machine and in every version.
    explicit Random(std::uint64_t seed);

    // The game's generator, for the main thread only.
    static Random& Shared();

    // 0 ≤ result < 1, so that a chance tested as Unit() * 100 < percent always hits at 100.
    float Unit() { return UnitFloat(Next()); }
    double UnitDouble() { return static_cast<double>(Next() >> 11) * 0x1p-53; }
    // a ≤ result < b; a when they are equal.
    float Range(float a, float b);
    double Range(double a, double b);
    // a ≤ result < b; a when there is nothing between them.
    std::int32_t Range(std::int32_t a, std::int32_t b);
    // a ≤ result ≤ b.
    std::int32_t RangeInclusive(std::int32_t a, std::int32_t b);
    // Even over the area of the circle of radius 1.
    Vector2 InsideUnitCircle();
    // True in `percent` of all cases.
    bool Chance(float percent) { return Unit() * 100 < percent; }

    template <class List>
    void Shuffle(List& list) {
        using std::swap;
        for (std::size_t left = std::size(list); left > 1; --left) swap(list[left - 1], list[Below(left)]);
    }
    // One element of a list that isn't empty.
    template <class List>
    decltype(auto) Pick(List&& list) {
        return std::forward<List>(list)[Below(std::size(list))];
    }
    // 0 ≤ result < count; 0 when count is 0.
    std::size_t Below(std::size_t count);

    std::uint64_t Next();
    static constexpr float UnitFloat(std::uint64_t raw) { return static_cast<float>(raw >> 40) * 0x1p-24f; }
    bool operator==(const Random&) const = default;

private:
    std::array<std::uint64_t, 4> state_;
};

}  // namespace engine
