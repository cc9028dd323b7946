#pragma once

#include "engine/base/matrix.h"

namespace engine {

// Matrix4::MultiplyPoint for long loops over vertices: the same sums, but nothing is called.
class PointMover {
public:
    explicit PointMover(const Matrix4& matrix) : m_(matrix.m) {}
    Vector3 operator()(Vector3 p) const {
        return {m_[0] * p.x + m_[4] * p.y + m_[8] * p.z + m_[12],
                m_[1] * p.x + m_[5] * p.y + m_[9] * p.z + m_[13],
                m_[2] * p.x + m_[6] * p.y + m_[10] * p.z + m_[14]};
    }

private:
    std::array<float, 16> m_;
};

}  // namespace engine
