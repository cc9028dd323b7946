#pragma once

#include <gmpxx.h>

#include <cstdint>

namespace engine {

// Whole numbers of any length, for exact ratios: + − × compare as usual, / cuts towards zero, % keeps the
// sign of the dividend.
using BigInteger = mpz_class;

BigInteger GreatestCommonDivisor(const BigInteger& a, const BigInteger& b);
// An overflow error when it doesn't fit.
std::int64_t ToInt64Checked(const BigInteger& value);

}  // namespace engine
