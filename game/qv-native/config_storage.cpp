/*
 * Settles where settings and progress are kept: QV_CONFIG wins, then the place FileStorage derives
 * from the environment, then a file relative to the current folder.
 */
#include "qv-native/config_storage.hpp"

#include "qv-base/files.hpp"
#include "qv-system/system.hpp"

namespace qv_native {

qv_settings::FileStorage config_storage() {
    if (const auto path = qv_system::environment("QV_CONFIG")) {
        return qv_settings::FileStorage(qv_base::path_from_utf8(*path));
    }
    return qv_settings::FileStorage::from_env(qv_system::environment)
        .value_or(qv_settings::FileStorage("quorzen-port.ini"));
}

// Follows QV_CONFIG too, because the folder comes from the settings path.
qv_settings::FileStorage profile_storage() {
    return qv_settings::FileStorage(config_storage().path().parent_path() / "quorzen-port-profile.ini");
}

}  // namespace qv_native
