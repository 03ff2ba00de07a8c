// The two face-face blends that meet at a vertex, in a fixed order.
//
// Blend 1 is the first met walking round the vertex and blend 0 the second. One passes from blend 1 through the vertex
// into blend 0; "forward", "left" and "right" are as seen on that passage. Ask `defined` before anything else.
#pragma once

#include "kernel/base/opt_ref.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class BODY;
class COEDGE;
class VERTEX;
class blend_seq;
class intercept;

// Whose end is to be capped first, going by where two intercepts lie along the boundary between their supports.
enum intercept_order { first_intercept_leads = -1, intercepts_coincide = 0, second_intercept_leads = 1 };

class bl_bi_supports {
 public:
  static constexpr int incoming = 1;
  static constexpr int outgoing = 0;

  // Looks up the blends at the vertex. Only those of the current blend graph count.
  explicit bl_bi_supports(VERTEX* vertex = nullptr);

  // Whether exactly two blends were found.
  bool defined() const;
  VERTEX* bibl_v() const;
  BODY* blank() const;
  ATTRIB_FFBLEND* att(int index) const { return atts_[index != 0]; }
  bool edge_fwd(int index) const;

  // The coedges of the blended edges.
  COEDGE* left_coed(int index) const;
  COEDGE* right_coed(int index) const;
  COEDGE* side_coed(int index, blend_side side) const {
    return side == left_side ? left_coed(index) : right_coed(index);
  }

  // Both blends rest on one face there, with no edge between them.
  bool same_left_support() const;
  bool same_right_support() const;
  bool same_support(blend_side side) const { return side == left_side ? same_left_support() : same_right_support(); }

  // The coedge onto which that spring runs at the vertex; null on a shared support.
  COEDGE* incpt_coedge(int index, bool left) const;
  // Whether its edge is of the blends' convexity; true on a shared support.
  bool incpt_same_cvxty(int index, bool left, opt_ref<bool> smooth = NULL_REF) const;

  // Null, and false, when the edge is not in the graph.
  blend_seq* seq(int index) const;
  bool seq_fwd(int index) const;

  // For blend 1's and blend 0's intercepts on one side: whether they lie on the boundary between their two supports.
  // Only then is `order`, an `intercept_order`, written.
  bool intercepts_adjacent(intercept const& a, intercept const& b, bool left, int& order) const;

 private:
  COEDGE* leaving_[2] = {};
  ATTRIB_FFBLEND* atts_[2] = {};
};

}  // namespace qel
