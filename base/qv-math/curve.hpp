#pragma once

#include <vector>

namespace qv_math {

// A tuning curve: samples spread evenly over x from 0 to x_max. Without samples it is 0 everywhere.
struct Curve {
    std::vector<float> samples;
    float x_max = 0;
    float step = 0;          // between two samples
    float inverse_step = 0;  // 1 / step
    float y_scale = 0;

    Curve() = default;
    Curve(std::vector<float> samples, float x_max, float y_scale);

    float eval(float x) const;  // held at both ends
};

}  // namespace qv_math
