#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "qv-materials/reader.hpp"

// IRDS records: the materials themselves. Each names its shader and brings the values and textures for it.
namespace qv_materials::irds {

struct Param {
    std::string name;
    std::uint32_t reg = 0;
    std::vector<std::array<float, 4>> values;  // one or two

    friend bool operator==(const Param&, const Param&) = default;
};

using StatePair = std::pair<std::uint32_t, std::uint32_t>;  // a sampler state of Direct3D 9 and its value

struct Sampler {
    std::string name;
    std::array<StatePair, 8> states = {};
    std::uint32_t index = 0;
    std::uint32_t texture = 0;  // hash of the texture's name

    friend bool operator==(const Sampler&, const Sampler&) = default;
};

struct Record {
    std::uint32_t hash = 0;  // of the material's name: models refer to it by this
    std::string name;
    std::string shader;  // a block of a CXF record
    std::vector<Param> vertex_params;
    std::vector<Param> pixel_params;
    std::vector<Sampler> samplers;

    friend bool operator==(const Record&, const Record&) = default;
};

struct Substitution {
    std::uint32_t key = 0;
    std::vector<std::uint32_t> values;  // as many as the record's `width`
};

struct Irds {
    std::vector<Record> records;
    std::vector<Substitution> substitutions;
    std::uint32_t width = 0;

    static Result<Irds> parse(std::span<const std::uint8_t> bytes);
};

}  // namespace qv_materials::irds
