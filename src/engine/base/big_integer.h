#pragma once

#include <boost/multiprecision/cpp_int.hpp>

#include <cstdint>

namespace engine {

// Whole numbers of any length, for exact ratios: + − × compare as usual, / cuts towards zero, % keeps the
// sign of the dividend. Include it in .cpp files only: it is slow to compile.
using BigInteger = boost::multiprecision::cpp_int;

BigInteger GreatestCommonDivisor(const BigInteger& a, const BigInteger& b);
// An overflow error when it doesn't fit.
std::int64_t ToInt64Checked(const BigInteger& value);

}  // namespace engine
