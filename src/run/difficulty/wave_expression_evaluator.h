#pragma once

#include "core/prelude.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace game {

// Values that grow with the wave: "y=1+floor((x-1)/3)", where x is the wave, counted from 1. `roundIndex`
// counts from 0. A formula that can't be used answers false, gives 0 and says why in `error`.
class WaveExpressionEvaluator {
public:
    static constexpr std::string_view UnlimitedFormula = "/";
    // How far a result may lie from a whole number.
    static constexpr double IntegerTolerance = 0.0001;

    static bool TryEvaluateNumber(std::string_view rawFormula, std::int32_t roundIndex, double& value,
                                  std::string& error);
    // Not below 0, and no larger than a float can be.
    static bool TryEvaluateFloat(std::string_view rawFormula, std::int32_t roundIndex, float& value,
                                 std::string& error);
    // A count, not below 0. "/" is no limit at all, 2147483647.
    static bool TryEvaluateInteger(std::string_view rawFormula, std::int32_t roundIndex, std::int32_t& limit,
                                   std::string& error);

    // What stands behind "y=", or a format error.
    static std::string_view GetExpression(std::string_view formula);

    // One reading of one expression. Whatever is wrong with it is a format error.
    class Parser {
    public:
        Parser(std::string_view expression, double roundNumber) : expression_(expression), x_(roundNumber) {}
        double Parse();

    private:
        double ParseAdditive();
        double ParseMultiplicative();
        double ParseUnary();
        double ParseSigned();
        double ParsePower();
        double ParsePrimary();
        double ParseNumber();
        double ParseName();
        double CallFunction(std::string_view name);

        // The next character behind white space; 0 at the end.
        char32_t Peek();
        bool TryTake(char32_t character);
        void Require(char32_t character);
        template <class Accepts>
        std::string_view TakeWhile(Accepts accepts);

        std::string_view expression_;
        double x_;
        std::size_t index_ = 0;
        int level_ = 0;
    };
};

}  // namespace game
