/*
 * Ends one side of a mitre at a wall when the crossing of the springs lies past the far end of
 * just one of them. The checks first find where the cross curve meets the wall and build the
 * capping curve between that point and the corner of the kept spring. After that the cross curve
 * is shortened, the lost spring and its part of the cap are taken out, and the side's records move
 * to the new end.
 */
#include "blnd/blend_stage1_protoend_mitring/src/walled_side.hpp"

#include <algorithm>

#include "blnd/blend_stage1_geom/point_cur_tests.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_curves.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_edges.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_site.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/sheet_corner_moves.hpp"
#include "kernel/model/attrib.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/linking.hpp"

namespace qel {

namespace {

// Whether the springs cross past that end of this one.
bool is_past(mitre_flank const& flank, blend_end end, QELposition const& crossing) {
  if (flank.use_support || !flank.spring->edge()->geometry()) return false;
  curve const& path = flank.spring->edge()->geometry()->equation();
  QELinterval const range = flank.spring->edge()->curve_range();
  // On a periodic curve the parameter is brought close to the middle of the edge: with period 10,
  // range 8 to 12 and a raw value of 1, t becomes 11 and lies within the range.
  double const t = nearest_periodic(path.param(crossing), path.param_period(), range.mid_pt());
  // Dividing a length by the speed of the curve gives a parameter step; QELresnor keeps the
  // divisor above zero.
  double const tol = QELresabs / std::max(path.eval_deriv_len(t), QELresnor);
  bool const with_curve = (flank.spring->sense() == FORWARD) == (flank.spring->edge()->sense() == FORWARD);
  // A coedge starts at the low end of the range if it runs with the curve. Against the curve,
  // at_start is therefore tested above range.end_pt().
  return (end == at_start) == with_curve ? t < range.start_pt() - tol : t > range.end_pt() + tol;
}

bool is_past_far_end(mitre_flank const& flank, QELposition const& crossing) {
  return is_past(flank, opposite(flank.corner_end), crossing);
}

// The face that caps the blend along the coedge. Where it had to go on below the shared face, the sheet has that piece.
FACE* wall_along(COEDGE const* cap) {
  COEDGE const* const behind = cap->partner();
  if (!cap->edge()->geometry() || !behind) return nullptr;
  return behind->face()->geometry() ? cap_face_of(behind->face()) : cap_face_of(behind);
}

void lay_on(EDGE* edge, curve const& path, QELposition const& path_start) {
  std::unique_ptr<curve> own = path.make_copy();
  // The curve is turned before its parameters are read, so that they fit its final direction and
  // the edge can be FORWARD.
  if (edge->start_pos() != path_start) own->negate();
  QELinterval const range = limit_between(*own, own->param(edge->start_pos()), own->param(edge->end_pos()));
  for (COEDGE* coedge : coedges_of(edge)) coedge->set_geometry(nullptr);
  edge->set_geometry(make_curve(*own));
  edge->set_sense(FORWARD);
  edge->set_param_range(range);
  edge->set_bound(nullptr);
}

// Gives the piece to the scaffolding behind the open end, which then starts at the far vertex of the piece:
//
//      blend face:   cap -> | piece -> | open end      becomes     cap -> | open end
//      scaffolding:        open end -> | next                      open end -> | piece -> | next
void release_piece(COEDGE* piece, COEDGE* open_end, blend_end at) {
  COEDGE* const on_blend = open_end->partner();
  COEDGE *const before = piece->previous(), *const after = piece->next();
  link_coedges(before, after);
  if (piece->loop()->start() == piece) piece->loop()->set_start(on_blend);
  VERTEX *const left = at == at_end ? piece->end() : piece->start(), *const reached = piece->edge()->other_vertex(left);
  if (at == at_end) {
    COEDGE* const next = open_end->next();
    link_coedges(open_end, piece);
    link_coedges(piece, next);
  } else {
    COEDGE* const previous = open_end->previous();
    link_coedges(previous, piece);
    link_coedges(piece, open_end);
  }
  piece->set_loop(open_end->loop());
  EDGE* const open_edge = open_end->edge();
  open_edge->start() == left ? open_edge->set_start(reached) : open_edge->set_end(reached);
  // The open edge has moved to the other vertex, so left must refer to an edge that still touches
  // it.
  left->set_edge(piece->edge());
  lose_attribs<ATT_BL_SEG>(piece);
  lose_attribs<ATT_BL_SEG>(left);
}

}  // namespace

bool end_mitre_at_wall(mitre_site& site, mitre_side& side) {
  bool const this_lost = is_past_far_end(side.flanks[this_blend], side.pos);
  // Both lost or neither is another case; a spring that is_past cannot judge counts as not lost.
  if (this_lost == is_past_far_end(side.flanks[other_blend], side.pos)) return false;
  mitre_role const lost_role = this_lost ? this_blend : other_blend;
  mitre_flank &lost = side.flanks[lost_role], &kept = side.flanks[opposite(lost_role)];

  if (!is_past(kept, kept.corner_end, side.pos)) return false;

  COEDGE* const cap = lost.corner_end == at_start ? lost.spring->next() : lost.spring->previous();
  FACE* const wall = wall_along(cap);
  if (!wall || wall->geometry()->equation().parametric() || site.cross_ssi->next || kept.use_support) return false;
  surface const& shape = wall->geometry()->equation();
  QELposition const corner = kept.corner()->position();
  if (distance(shape.find_foot(corner, NULL_REF, {.params = false}).point, corner) > QELresabs) return false;

  curve& cross_curve = *site.cross_ssi->cur;
  QELposition end;
  if (!pos_from_cur_sur(&cross_curve, &shape, site.body_box, corner, NULL_REF, NULL_REF, end)) return false;
  if (!is_on_edge(end, cap->edge(), true)) return false;

  // The capping curve carries on from the kept spring: out of the corner where the spring ends
  // there, into it where the spring starts there.
  bool const leaves_corner = kept.corner_end == at_end;
  double from_param = 0.0, to_param = 0.0;
  surf_surf_list capping =
      cur_from_sur_sur_thru_pnt(site.blends[opposite(lost_role)].surf.get(), &shape, leaves_corner ? corner : end,
                                leaves_corner ? end : corner, end, site.body_box, from_param, to_param);
  if (!capping) return false;

  bool const ends_there = side.which == left_side;
  double const at_end_of_mitre = cross_curve.param(end);
  QELinterval const range = cross_curve.param_range();
  // A range from 0 to 10 that meets the wall at 7 becomes 0 to 7 on the left side and 7 to 10 on
  // the right. From here on things are changed, so the refusals must all come earlier.
  ends_there ? limit_between(cross_curve, range.start_pt(), at_end_of_mitre)
             : limit_between(cross_curve, at_end_of_mitre, range.end_pt());

  // Of the cap, the piece next to the spring goes with that.
  blend_end const at = lost.corner_end;
  COEDGE* const second = cap_split_coedge(cap, end);
  // The split leaves the earlier part in cap and the later in second. With at_start the cap
  // follows the lost spring, so the earlier part touches it; with at_end the later one does.
  COEDGE* const piece = at == at_start ? cap : second;
  bl_kev(lost.spring, at);
  side.at_wall = piece->partner()->face()->geometry();
  if (side.at_wall) {
    // The wall gets an edge along the other blend there.
    COEDGE* const on_wall = piece->partner();
    COEDGE* const foot = at == at_start ? on_wall->next() : on_wall->previous();
    COEDGE* const rest = cap_split_coedge(foot, corner);
    // The stretch of the wall's foot up to the corner goes first, so that the piece reaches the
    // corner when lay_on reads its end positions.
    bl_kev(at == at_start ? foot : rest, at);
    lay_on(piece->edge(), *capping->cur, leaves_corner ? corner : end);
    release_piece(piece, site.blends[lost_role].section->cross_sh_coed, at);
  } else {
    bl_kev(piece, at);
  }
  lost.spring = nullptr;

  side.nearer = lost_role;
  side.pos = end;
  kept.cap_pos = lost.cap_pos = corner;
  // At a tolerance of QELresabs classify leaves the curve as it is, however short. The curve is
  // moved away here, so lay_on has to come before.
  kept.tsi = std::make_unique<tolerant_surf_surf_int>(std::move(capping), nullptr, nullptr, QELresabs, false);
  site.intercept_of(lost_role, side).pos = end;
  return true;
}

}  // namespace qel
