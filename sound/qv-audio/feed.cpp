/*
 * Gives spellings that differ only in ASCII case the same number.
 */
#include "qv-audio/feed.hpp"

#include "qv-base/hashes.hpp"
#include "qv-base/text.hpp"

namespace qv_audio {

std::uint32_t feed::name_id(std::string_view name) {
    return qv_base::fnv1a_32(qv_base::ascii_lower(name));
}

}  // namespace qv_audio
