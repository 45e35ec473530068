#pragma once

#include "qv-settings/storage.hpp"

namespace qv_native {

// The settings file of this machine's user, or the one that QV_CONFIG names.
qv_settings::FileStorage config_storage();

// The player's progress, beside it.
qv_settings::FileStorage profile_storage();

}  // namespace qv_native
