/*
 * Replaces the edge across the open end of a blend face by a chain of mitre edges and, where
 * asked, closes the gap at a side with a small capping face. The builder works along the right
 * side, the cross curve and the left side in that order, and last_ is the tip from which each step
 * goes on. The chain must be closed at the left corner before kefl removes the old edge. Notes for
 * the later stages are attached on the way if with_records is set.
 */
#include "blnd/blend_stage1_protoend_mitring/src/mitre_face_edges.hpp"

#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_edge_utilities.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_records.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_site.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// The geometry of an edge to be made. What the edge does not take is lost.
struct edge_geometry {
  edge_geometry(CURVE* path, edge_pcurves const& images) : cur(path), own(images.own), partner(images.partner) {}

  COEDGE* add_spur(COEDGE* from, QELposition const& to) const {
    return adev(from, new APOINT(to), cur.get(), nullptr, own.get(), partner.get());
  }
  // Joins two vertices that exist already, so the curve has to pass through both. The enclosed
  // part becomes a face, on new_face if that is given.
  COEDGE* add_link(COEDGE* from, COEDGE* to, SURFACE* new_face = nullptr) const {
    return aded(from, to, cur.get(), new_face, own.get(), partner.get());
  }

  geometry_use<CURVE> cur;
  geometry_use<PCURVE> own;
  geometry_use<PCURVE> partner;
};

// A tssi that is a tolerant vertex gives a tolerant corner and no edge.
bool has_capping_edge(mitre_face_side const& side) { return side.tssi && !side.tssi->tolerant_vertex(); }
bool has_capping_face(mitre_face_side const& side) {
  return side.make_face && has_capping_edge(side) && side.close_coedge;
}

// Leaves the corner alone if tssi is null or exact. A tolerant vertex also moves to the common
// point, after which the parameters of the adjoining edges no longer fit and are measured again.
void make_tolerant_corner(VERTEX* corner, tolerant_surf_surf_int const* tssi) {
  if (!tssi || !(tssi->tolerant() || tssi->tolerant_vertex())) return;
  TVERTEX* const tolerant = replace_vertex_with_tvertex(corner);
  if (tssi->tolerant_vertex()) {
    tolerant->geometry()->set_coords(tssi->tolerant_point());
    move_adjedge_param(tolerant);
  }
  tolerant->set_tolerance(tssi->tolerance());
}

// The side of a capping face that lies along an edge of the body.
edge_geometry along_body_edge(COEDGE const* lateral) {
  // The limits go because the cap may reach beyond the end of the lateral edge. The partner's
  // parameter curve lies on the support that the cap extends, and is negated because the partner
  // runs against the lateral.
  std::unique_ptr<curve> const path = lateral->oriented_curve();
  path->unlimit();
  PCURVE const* beyond = lateral->partner()->geometry();
  return {make_curve(*path), {beyond ? new PCURVE(-beyond->equation()) : nullptr}};
}

// The side of a capping face that continues the other sheet's spring, running against it.
edge_geometry along_other_spring(COEDGE const* spring, COEDGE const* marked, FACE const* support,
                                 QELposition const& from, QELposition const& to) {
  std::unique_ptr<curve> const path = spring->oriented_curve();
  if (!path) sys_error(BL_MITRE_TOO_CMPLX);
  path->negate().unlimit();
  // Negation turns parameter t into -t, so a spring running from 2 to 6 has its middle at -4. That
  // guess selects the solution on a curve that passes a point more than once.
  double const near = -spring->param_range().mid_pt();
  limit_between(*path, path->param(from, near), path->param(to, near));

  CURVE* const cur = make_curve(*path);
  edge_pcurves images{parametric_pcurve_of(cur, 2, false), parametric_pcurve_of(cur, 1, true)};
  ATTRIB_SPRING const* marker = find_spring_attrib(marked->edge());
  // The spring's marker stands in when the curve has no image of its own on the support.
  if (!images.own && support->geometry()->equation().parametric() && marker && marker->lateral_pcur()) {
    images.own = new PCURVE(-*marker->lateral_pcur());
  }
  return {cur, images};
}

SURFACE* outward_surface_of(FACE const* face) { return make_surface(*outward_surface(face)); }

class face_end_builder {
 public:
  // The old coedge runs against the blend face's loop and so ends at the right corner, which makes
  // it the first tip of the chain.
  explicit face_end_builder(mitre_face_end const& end)
      : end_(end), face_(end.old_cross_coedge->partner()->face()), last_(end.old_cross_coedge) {}

  COEDGE* build() {
    if (end_.right.tssi) build_right_side();
    COEDGE* const first_cross = end_.cross_ssi ? build_cross_edges() : nullptr;
    if (end_.left.tssi) {
      build_left_side();
    } else {
      make_tolerant_corner(last_->end(), end_.left.other_tssi);
    }
    // The closed chain and the old edge now bound a strip. Removing the edge merges that strip
    // into the blend face, so nothing after this may use old_cross_coedge.
    kefl(end_.old_cross_coedge);
    return first_cross;
  }

 private:
  void build_right_side() {
    mitre_face_side const& side = end_.right;
    if (has_capping_edge(side)) {
      QEL_TRACE(blend1_module_header, 30, "\nMaking up capping edge on right side of blend face.");
      last_ = capping_geometry(side).add_spur(last_, side.pos);
      if (side.tssi->tolerant()) last_ = bl_replace_edge_with_tedge(last_, side.tssi);
    } else {
      make_tolerant_corner(last_->end(), side.tssi);
    }
    if (has_capping_face(side)) {
      build_right_face();
    } else if (!side.other_tssi) {
      record_capping_edge(right_side);
    }
  }

  void build_left_side() {
    mitre_face_side const& side = end_.left;
    QEL_TRACE(blend1_module_header, 30, "\nMaking up capping edge on left side of blend face.");
    if (has_capping_edge(side)) {
      edge_geometry const geometry = capping_geometry(side);
      QELposition const corner = end_.old_cross_coedge->start()->position();
      QELposition foot;
      // The link ends at the old corner vertex and not at a computed point, so the curve is tested
      // against that corner before any edge is made.
      geometry.cur->equation().point_perp(corner, foot);
      if (side_caps_must_reach_the_corner() && foot != corner) sys_error(BL_MITRE_TOO_CMPLX);
      last_ = geometry.add_link(last_, end_.old_cross_coedge);
      if (side.tssi->tolerant()) last_ = bl_replace_edge_with_tedge(last_, side.tssi);
    } else {
      make_tolerant_corner(last_->end(), side.tssi);
    }
    if (has_capping_face(side)) {
      build_left_face();
    } else if (!side.other_tssi) {
      record_capping_edge(left_side);
    }
  }

  COEDGE* build_cross_edges() {
    QEL_TRACE(blend1_module_header, 30, "\nMaking up edge for cross curve.");
    COEDGE* const first = add_cross_edge(*end_.cross_ssi);
    if (!end_.right.tssi) make_tolerant_corner(first->start(), end_.right.other_tssi);
    if (end_.cross_ssi->next) {
      QEL_TRACE(blend1_module_header, 30, "\nMaking up second edge for second part of cross curve.");
      add_cross_edge(*end_.cross_ssi->next);
    }
    return first;
  }

  // The first of two parts is a spur to the second's start terminator. The last part is a spur to
  // left.pos if a capping edge follows, and otherwise a link to the left corner. So the chain is
  // closed either here or in build_left_side.
  COEDGE* add_cross_edge(surf_surf_int const& part) {
    CURVE* const cur = make_curve(*part.cur);
    edge_geometry const geometry(cur, {cross_pcurve(part, cur)});
    if (part.next) return last_ = geometry.add_spur(last_, part.next->start_term->term_pos);
    if (has_capping_edge(end_.left)) return last_ = geometry.add_spur(last_, end_.left.pos);
    return last_ = geometry.add_link(last_, end_.old_cross_coedge);
  }

  PCURVE* cross_pcurve(surf_surf_int const& part, CURVE* cur) const {
    if (!face_->geometry()->equation().parametric()) return nullptr;
    // The cross curve lies on the first sheet's surface as its first and on the second sheet's as
    // its second.
    pcurve const* own = (end_.first_sheet ? part.pcur1 : part.pcur2).get();
    return own ? new PCURVE(*own) : parametric_pcurve_of(cur, end_.first_sheet ? 1 : 2, false);
  }

  edge_geometry capping_geometry(mitre_face_side const& side) const {
    surf_surf_int const& record = *side.tssi->get_intersection();
    CURVE* const cur = make_curve(*record.cur);
    return {cur, extract_ssi_pcurves(side.pcurve, record, cur, end_.other_blend_face->geometry()->equation())};
  }

  // The coedge of the support at which the blend would have been capped.
  COEDGE* lateral_coedge(blend_side side) const {
    // The capping coedge recorded at the corner is preferred to the neighbour of the blended edge.
    // The lookup needs the old cross coedge, so it must come before kefl.
    ATT_BL_SEG const* segment = side_caps_are_recorded_where_the_blend_would_be_capped()
                                    ? find_seg_attrib(end_.old_cross_coedge->partner())
                                    : nullptr;
    if (COEDGE* capping = segment ? segment->contact(side == left_side ? at_end : at_start)
                                        ->capping_coed(side == left_side ? entering_side : leaving_side)
                                  : nullptr)
      return capping;
    return side == left_side ? end_.left.edge_coedge->next() : end_.right.edge_coedge->previous();
  }

  // The partner of last_ ends at the right corner. From there a spur follows the body edge to
  // cap_pos, and a link returns along the other spring to pos, where the partner starts. last_
  // itself is unchanged, so the cross curve can go on from pos.
  void build_right_face() {
    QEL_TRACE(blend1_module_header, 30, "\nMaking right capping face");
    mitre_face_side const& side = end_.right;
    COEDGE* const lateral = lateral_coedge(right_side);
    FACE const* support = lateral->partner()->face();
    COEDGE const* spring = end_.first_sheet ? side.close_coedge : side.close_coedge->previous();

    COEDGE* const on_body = along_body_edge(lateral).add_spur(last_->partner(), side.cap_pos);
    along_other_spring(spring, side.close_coedge, support, side.cap_pos, side.pos)
        .add_link(on_body, last_->partner(), outward_surface_of(support));
    record_capping_face(on_body, lateral);
  }

  // Here the partner of last_ ends at pos, so the spur follows the other spring to cap_pos and the
  // link returns along the body edge to the corner.
  void build_left_face() {
    QEL_TRACE(blend1_module_header, 30, "\nMaking left capping face");
    mitre_face_side const& side = end_.left;
    COEDGE* const lateral = lateral_coedge(left_side);
    FACE const* support = lateral->partner()->face();
    COEDGE const* spring = end_.first_sheet ? side.close_coedge : side.close_coedge->next();

    COEDGE* const on_spring = along_other_spring(spring, side.close_coedge, support, side.pos, side.cap_pos)
                                  .add_spur(last_->partner(), side.cap_pos);
    record_capping_face(along_body_edge(lateral).add_link(on_spring, last_->partner(), outward_surface_of(support)),
                        lateral);
  }

  void record_capping_face(COEDGE* on_body, COEDGE* lateral) const {
    if (!end_.with_records) return;
    FACE *const cap = on_body->face(), *const extended = lateral->partner()->face();
    cap_end_info const along{lateral, cont_on, tang_against};
    add_coed_cap_info(on_body->partner(), along, along, lateral->face(), true);
    new ATT_CAP_INFO(cap, extended);
    // The cap continues this support, so the pair is marked as finished and gets no intersection.
    attach_faceint_done(face_, extended);
    attach_faceint(cap, lateral->face(), on_body, end_.convex, false);
  }

  // The edge lies on the other blend's support, across the lateral edge.
  void record_capping_edge(blend_side which_side) const {
    if (!end_.with_records) return;
    mitre_face_side const& side = which_side == left_side ? end_.left : end_.right;
    COEDGE* const lateral = lateral_coedge(which_side);
    FACE* const capped_by = lateral->partner()->face();
    // The edge is convex if it matches a convex blend or differs from a concave one: false ==
    // false gives true.
    bool const convex = side.same_cvxty == end_.convex;
    cap_end_info const on_lateral{lateral->partner(), cont_on, tang_with};

    if (side.tssi->tolerant_vertex()) {
      attach_faceint(face_, capped_by, nullptr, convex, false, nullptr, last_->end());
      // On the right last_ is still the old coedge, which kefl will remove. On the left it is the
      // last cross edge, which is described below.
      if (which_side == right_side) return;
    } else {
      attach_faceint(face_, capped_by, last_, convex, false);
      // If the two corners nearly coincide, the whole edge lies along the lateral edge, so both
      // faces there are recorded and both ends count as on it.
      if (distance(side.pos, side.cap_pos) < side.tssi->tolerance() + (which_side == left_side ? 0.0 : QELresmch)) {
        attach_faceint(face_, lateral->face(), last_, end_.convex, true);
        attach_faceint_done(end_.other_blend_face, lateral->face());
        add_coed_cap_info(last_->partner(), on_lateral, on_lateral, capped_by, false);
        return;
      }
    }
    containment const contained = end_.convex ? cont_in : cont_out;
    cap_end_info const at_corner{lateral->partner(), contained, tang_with}, at_mitre{nullptr, contained, tang_cross};
    // The partner runs against the chain, so it starts at the corner on the left side and ends
    // there on the right.
    add_coed_cap_info(last_->partner(), which_side == left_side ? at_corner : at_mitre,
                      which_side == left_side ? at_mitre : at_corner, capped_by, false);
  }

  mitre_face_end const& end_;
  FACE* face_;
  COEDGE* last_;  // The end of the chain of new edges.
};

}  // namespace

COEDGE* add_edges_to_blend_face(mitre_face_end const& end) {
  // add_cross_edge reads the first part's end from this terminator. Testing it before the builder
  // starts leaves the face untouched on failure.
  if (end.cross_ssi && end.cross_ssi->next && !end.cross_ssi->next->start_term) return nullptr;
  return face_end_builder(end).build();
}

}  // namespace qel
