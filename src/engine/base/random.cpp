#include "engine/base/random.h"

#include "engine/base/exact_math.h"
#include "engine/base/repeatable.h"

#include <bit>
#include <cmath>
#include <random>

namespace engine {
namespace {

// Rounding can lift a + (b − a) × u up to b itself; chances rely on b never coming.
template <class Float>
Float Within(Float a, Float b, Float unit) {
    const Float result = a + (b - a) * unit;
    if (result != b || a == b) return result;
    return std::nextafter(b, a);
}

std::uint64_t SystemSeed() {
    if (const auto seed = Repeatable::Seed()) return *seed;
    std::random_device device;
    return (std::uint64_t{device()} << 32) | device();
}

}  // namespace

Random::Random() : Random(SystemSeed()) {}

// Spreads the seed, so that near seeds give unrelated numbers.
Random::Random(std::uint64_t seed) {
    for (std::uint64_t& part : state_) {
        seed += 0x9E3779B97F4A7C15u;
        std::uint64_t mixed = (seed ^ (seed >> 30)) * 0xBF58476D1CE4E5B9u;
        mixed = (mixed ^ (mixed >> 27)) * 0x94D049BB133111EBu;
        part = mixed ^ (mixed >> 31);
    }
}

Random& Random::Shared() {
    static Random shared;
    return shared;
}

// xoshiro256**.
std::uint64_t Random::Next() {
    const std::uint64_t result = std::rotl(state_[1] * 5, 7) * 9;
    const std::uint64_t shifted = state_[1] << 17;
    state_[2] ^= state_[0];
    state_[3] ^= state_[1];
    state_[1] ^= state_[2];
    state_[0] ^= state_[3];
    state_[2] ^= shifted;
    state_[3] = std::rotl(state_[3], 45);
    return result;
}

std::size_t Random::Below(std::size_t count) {
    // The high half of the product: even enough for any count that fits into memory, and always one draw.
    return static_cast<std::size_t>((static_cast<unsigned __int128>(Next()) * count) >> 64);
}

float Random::Range(float a, float b) {
    return Within(a, b, Unit());
}
double Random::Range(double a, double b) {
    return Within(a, b, UnitDouble());
}

std::int32_t Random::Range(std::int32_t a, std::int32_t b) {
    const std::int64_t span = std::int64_t{b} - a;
    const std::size_t offset = Below(span > 0 ? static_cast<std::size_t>(span) : 0);
    return static_cast<std::int32_t>(a + static_cast<std::int64_t>(offset));
}

std::int32_t Random::RangeInclusive(std::int32_t a, std::int32_t b) {
    const std::int64_t span = std::int64_t{b} - a + 1;
    const std::size_t offset = Below(span > 0 ? static_cast<std::size_t>(span) : 0);
    return static_cast<std::int32_t>(a + static_cast<std::int64_t>(offset));
}

Vector2 Random::InsideUnitCircle() {
    constexpr double kTurn = 6.283185307179586;
    // The root makes the outer rings, which hold more room, as likely as their area.
    const double radius = std::sqrt(UnitDouble());
    const double angle = UnitDouble() * kTurn;
    return {static_cast<float>(radius * exact::Cos(angle)), static_cast<float>(radius * exact::Sin(angle))};
}

}  // namespace engine
