/*
 * Serves the end cap and cross curve passes with what they share: a context that can be turned
 * round, the coedges that meet at a contact, and the cut from one such corner to another. A pass
 * asks for its corners by contact, then hands two of them to the cut. The answer for a pair is
 * remembered, one question deep, until the model, the shell or the contacts change.
 */
#include "blnd/blend_stage1_proto/proto_pass.hpp"

#include <array>
#include <cstdint>

#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_proto/sheet_face_splitting.hpp"
#include "blnd/blend_stage1_proto/src/proto_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

// The sequence passed in counts only where there is no edge; otherwise the edge's own is taken.
cap_rf::cap_rf(blend_edge* blended, blend_seq* seq, bl_point_curve const* spine, bool is_convex, bool forward)
    : edge(blended),
      fwd_wrt_edge(forward),
      sequence(blended ? blended->seq : seq),
      convex(is_convex),
      point_curve(spine) {}

cap_rf cap_rf::turned_round() const { return {edge, sequence, point_curve, convex, !fwd_wrt_edge}; }

// True without an edge; equals fwd_wrt_edge for a FORWARD edge and its opposite for a REVERSED
// one.
bool cap_rf::sense_mismatch() const { return !edge || fwd_wrt_edge != (edge->sense == REVERSED); }

contact_corner corner_in(FACE const* face, blend_int* contact) {
  contact_corner corner{contact};
  find_blend_int_in_face(contact, face, corner.in, corner.out);
  return corner;
}

namespace {

// Another contact may have taken the memory of one that has gone.
using contact_place = std::array<double, 4>;
contact_place place_of(blend_int const* contact) {
  if (!contact) return {};
  QELposition const& point = contact->point();
  return {contact->param(), point.x(), point.y(), point.z()};
}

}  // namespace

// A pass looks at a pair and then asks for the same corners again to go on from there, mostly with nothing changed.
corner_pair corners_in(SHELL const* shell, contact_pair const& pair) {
  struct question {
    bool operator==(question const&) const = default;
    std::uint64_t model = 0;
    SHELL const* shell = nullptr;
    contact_pair pair = {};
    entering_and_leaving<contact_place> places = {};
  };
  static question last;
  static corner_pair corners;
  // The stamp is read before the search, so if the search itself raises it, the same question is
  // searched again next time.
  question const asked{ENTITY::latest_stamp(), shell, pair, {place_of(pair.entering), place_of(pair.leaving)}};
  if (asked == last) return corners;
  // Should the search throw, half-filled corners must not answer the old question.
  last = {};
  corners = {{pair.entering}, {pair.leaving}};
  find_blend_ints_in_face(pair.entering, pair.leaving, shell, corners.entering.in, corners.entering.out,
                          corners.leaving.in, corners.leaving.out);
  last = asked;
  return corners;
}

COEDGE* cut_and_discard(contact_corner const& from, contact_corner const& to, bool convex) {
  if (!from.in || !to.in) return nullptr;
  return split_at_blend_ints_and_delete(from.contact, from.in, from.out, to.contact, to.in, to.out, convex);
}

std::vector<COEDGE*> ring_from(COEDGE const* coedge, bool forward) {
  std::vector<COEDGE*> ring = ring_of(coedge);
  // The given coedge stays first: a, b, c, d becomes a, d, c, b.
  if (!forward && coedge) std::reverse(ring.begin() + 1, ring.end());
  return ring;
}

SHELL* proto_shell(BODY const* proto_body) { return proto_body->lump() ? proto_body->lump()->shell() : nullptr; }

bool consistent_capping() { return bl_consistent_cap.on() && missing_contacts_are_told_by_the_springs(); }

int trace_detail() { return nblend_module_header.at_least(40) ? 3 : 2; }

}  // namespace qel
