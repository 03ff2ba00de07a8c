// The first save version to hold each addition to the records of the blend attributes.
#pragma once

#include "kernel/base/save_stream.hpp"

namespace qel {

inline constexpr int version_without_blend_padding = 105;
inline constexpr int version_with_round_setbacks = 105;
inline constexpr int version_with_setback_diffs = 107;
inline constexpr int version_with_radius_sequences = 107;
inline constexpr int version_with_blend_how = 108;
inline constexpr int version_with_words = 200;
inline constexpr int version_with_auto_property = 400;
inline constexpr int version_with_stop_angles = 500;

inline bool saves(int first_version) { return get_save_version_number() >= first_version; }
inline bool restores(int first_version) { return get_restore_version_number() >= first_version; }

// `read_enum` takes either form.
inline void write_word_or_number(int value, enum_table const& table) {
  saves(version_with_words) ? write_enum(value, table) : write_int(value);
}

}  // namespace qel
