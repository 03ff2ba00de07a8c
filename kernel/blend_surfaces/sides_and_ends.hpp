// The two sides and the two ends of a blend, as scoped types whose enumerators read well in a call:
// `trim(spring, at_start)`, `contact(left_side)`.
//
// The left side is that of the blended edge's forward coedge, and u = 0 on the blend surface. The start is that of the
// edge, or of whatever else is spoken of: a coedge, a spring or a segment.
#pragma once

namespace qel {

enum class blend_side { left_side = 0, right_side = 1 };
enum class blend_end { at_start = 0, at_end = 1 };
using enum blend_side;
using enum blend_end;

constexpr blend_side opposite(blend_side side) { return side == left_side ? right_side : left_side; }
constexpr blend_end opposite(blend_end end) { return end == at_start ? at_end : at_start; }

// The sides as indices of arrays, and as numbers of supports. On a blend surface they are also the u of its boundaries.
enum blend_surface_side { blend_left = 0, blend_right = 1 };
inline constexpr blend_surface_side both_blend_sides[] = {blend_left, blend_right};
constexpr blend_surface_side index_of(blend_side side) { return side == left_side ? blend_left : blend_right; }
constexpr blend_side side_at(int index) { return index == blend_left ? left_side : right_side; }

// One thing for each side, or for each end.
template <class T>
struct left_and_right {
  T left{};
  T right{};

  constexpr T& operator[](blend_side side) { return side == left_side ? left : right; }
  constexpr T const& operator[](blend_side side) const { return side == left_side ? left : right; }
};
template <class T>
struct start_and_end {
  T start{};
  T end{};

  constexpr T& operator[](blend_end which) { return which == at_start ? start : end; }
  constexpr T const& operator[](blend_end which) const { return which == at_start ? start : end; }
};

// The exported operations take flags.
constexpr blend_side side_from_flag(bool left) { return left ? left_side : right_side; }
constexpr blend_end end_from_flag(bool start) { return start ? at_start : at_end; }

}  // namespace qel
