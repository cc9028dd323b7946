#pragma once

#include <concepts>
#include <cstdint>

namespace game {

enum class GameplayModifierValueKind : std::uint8_t { Undefined, Integer, Float, Ratio };

// One stat bonus as it was entered: a whole number, a finite float, or a fraction. Fractions are kept as
// given, so 2/4 and 1/2 are different values. The default value is the only invalid one.
class GameplayModifierValue {
public:
    constexpr GameplayModifierValue() = default;
    template <std::signed_integral Whole>
    constexpr GameplayModifierValue(Whole integer)
        : kind_(GameplayModifierValueKind::Integer), integer_(integer) {}
    // A float, never a double by accident. Refuses NaN and infinity.
    template <std::same_as<float> Number>
    GameplayModifierValue(Number number) : GameplayModifierValue(FromFloat(number)) {}
    GameplayModifierValue(std::int64_t numerator, std::int64_t denominator)
        : GameplayModifierValue(FromRatio(numerator, denominator)) {}

    static constexpr GameplayModifierValue FromInteger(std::int64_t integer) { return integer; }
    static GameplayModifierValue FromFloat(float number);
    // The denominator is at least 1; the numerator carries the sign.
    static GameplayModifierValue FromRatio(std::int64_t numerator, std::int64_t denominator);

    constexpr GameplayModifierValueKind Kind() const { return kind_; }
    constexpr bool IsValid() const { return kind_ != GameplayModifierValueKind::Undefined; }
    constexpr bool IsInteger() const { return kind_ == GameplayModifierValueKind::Integer; }
    constexpr bool IsRatio() const { return kind_ == GameplayModifierValueKind::Ratio; }

    // Of fractions only.
    std::int64_t Numerator() const;
    std::int64_t Denominator() const;
    std::int64_t GetInteger() const;
    // Fails for fractions, and for whole numbers that a float can't hold exactly.
    float GetFloat() const;
    float ToApproximateFloat() const;
    double ToApproximateDouble() const;

    // By kind and parts; +0 equals −0.
    constexpr bool operator==(const GameplayModifierValue&) const = default;
    std::int32_t GetHashCode() const;

private:
    GameplayModifierValueKind kind_ = GameplayModifierValueKind::Undefined;
    std::int64_t integer_ = 0;  // or the numerator
    float number_ = 0;
    std::int64_t denominator_ = 0;
};

}  // namespace game
