#pragma once

// Everything of the GPU layer: an Instance lists Adapters, an Adapter makes a Device, a Device makes all the rest.

#include "qv-gpu/adapter.hpp"
#include "qv-gpu/commands.hpp"
#include "qv-gpu/device.hpp"
#include "qv-gpu/pipeline.hpp"
#include "qv-gpu/resources.hpp"
#include "qv-gpu/surface.hpp"
#include "qv-gpu/texture_format.hpp"
