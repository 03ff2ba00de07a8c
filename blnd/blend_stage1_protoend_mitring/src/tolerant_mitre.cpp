/*
 * Joins two blend faces across a nearly smooth edge in two phases. Planning looks up attributes,
 * builds the spine curves, pairs the contacts of the two blends on the left and right, and gives a
 * reason as soon as a test fails. Without such a reason, joining cuts both faces between the
 * stored contacts, stitches the cuts and records the new edge on both sections.
 */
#include "blnd/blend_stage1_protoend_mitring/src/tolerant_mitre.hpp"

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_stage1_imprint/debug_printers.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/proto_cross_curves.hpp"
#include "blnd/blend_stage1_proto/sheet_face_splitting.hpp"
#include "blnd/blend_stage1_proto/sheet_stitching.hpp"
#include "blnd/blend_stage1_proto/spring_imprinting.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

constexpr double radius_mismatch = 0.005;  // The fraction by which two blends may differ.

// The open end of one blend face.
struct open_face_end {
  // Needs a cross coedge with a partner, on whose side the blend face lies. The segment and marker
  // may be null until plan has checked them, and the spine is empty until plan makes it.
  explicit open_face_end(segend const* section)
      : face(section->cross_sh_coed->partner()->face()),
        segment(find_seg_attrib(section->cross_sh_coed->partner())),
        marker(find_expblend_attrib(face)) {}

  surface const& surf() const { return face->geometry()->equation(); }
  bool is_creased() const {
    ATTRIB_BLEND const* blend = marker->imp_blend();
    return blend && std::min(blend->continuity(left_side), blend->continuity(right_side)) < slope_continuous;
  }
  double radius_at(blend_int const* contact) const {
    return distance(contact->point(), contact->spine_P(surf(), spine.get()));
  }

  COEDGE* cut(blend_int* from, blend_int* to) const {
    COEDGE* const across = find_split_and_discard(face, from, to, true);
    if (!across) bl_sys_error(BL_BLEND_TOO_BIG);
    make_cross_curve(across, nullptr, surf(), spine.get(), get_blend_type(marker->imp_blend()));
    return across;
  }

  FACE* face;
  ATT_BL_SEG const* segment;
  ATTRIB_EXPBLEND const* marker;
  std::unique_ptr<bl_point_curve> spine;
};

// The contacts of the two blends on one side of the mitre.
struct contact_pair {
  blend_int* own;
  blend_int* other;
  blend_side side;

  bool on_one_support() const { return own->support()->entity == other->support()->entity; }
  // On which side of each the blended edge lies.
  contact_side own_edge_side() const { return side == left_side ? entering_side : leaving_side; }
  contact_side other_edge_side() const { return opposite(own_edge_side()); }
};

// Gives the coedge the cubic whose end tangents are those of its edge.
void refit_pcurve(COEDGE* coedge) {
  std::unique_ptr<curve> const path = coedge->oriented_curve();
  if (!path || !coedge->geometry()) return;
  surface const& shape = coedge->face()->geometry()->equation();
  pcurve const old = coedge->geometry()->equation();
  double const params[] = {coedge->start_param(), coedge->end_param()};
  QELpar_pos const ends[] = {old.eval_position(params[0]), old.eval_position(params[1])};
  // One direction in space gives different parameter vectors at different points of a surface, so
  // each derivative is converted at its own end. The ends come from the old pcurve, so just the
  // path between them changes.
  QELpar_vec const tangents[] = {shape.param_dir(path->eval_deriv(params[0]), ends[0]),
                                 shape.param_dir(path->eval_deriv(params[1]), ends[1])};
  coedge->set_geometry(new PCURVE(pcurve(bs2_curve_hermite_interp(ends, tangents, params), 0.0, shape)));
  if (auto* edge = entity_cast<TEDGE>(coedge->edge())) edge->set_tolerance(0.0, true);
}

// Between the normals of the two faces. It may grow all the way from one end to the other.
double greatest_angle_across(COEDGE const* coedge) {
  double greatest = 0.0;
  // The partner runs the other way with negated parameters: a range from 2 to 6 is compared at 2,
  // 4 and 6 here and at -2, -4 and -6 there.
  for (double const share : {0.0, 0.5, 1.0}) {
    double const t = coedge->param_range().interpolate(share);
    greatest =
        std::max(greatest, angle_between(coedge_param_norm(coedge, t), coedge_param_norm(coedge->partner(), -t)));
  }
  return greatest;
}

// Each test answers why the method does not apply, or null.
class tolerant_joint {
 public:
  tolerant_joint(segend* own, segend* other) : own_section_(own), other_section_(other), own_(own), other_(other) {
    VERTEX const* vertex = own->blend_vertex;
    // The left coedge runs with its edge and the right one against it, so this gives the coedge
    // that ends at the vertex whichever way the edge runs.
    in_ = side_coedge(own->blend_edge, own->blend_edge->end() == vertex ? left_side : right_side);
    out_ = side_coedge(other->blend_edge, other->blend_edge->start() == vertex ? left_side : right_side);
  }

  char const* plan() {
    if (other_section_->cross_sh_coed->edge()->geometry()) return "other side evaluated";
    if (!find_ffblend_attrib(in_->edge()) || !find_ffblend_attrib(out_->edge())) return "missing blend atts";
    if (!own_.segment || !other_.segment) return "missing seg atts";
    if (!own_.marker || !other_.marker) return "missing exp atts";
    if (!own_.marker->ffbl_geom() || !other_.marker->ffbl_geom()) return "missing ffblend_geoms";
    // The spines must exist before close_enough is called, because radius_at measures from them.
    own_.spine = make_spine_point_curve(own_.marker->ffbl_geom());
    other_.spine = make_spine_point_curve(other_.marker->ffbl_geom());

    // The two open ends face each other, so one segment starts on the side where the other ends.
    right_ = {own_.segment->start(), other_.segment->end(), right_side};
    left_ = {own_.segment->end(), other_.segment->start(), left_side};
    if (!equal_rounds() &&
        !(tolerant_mitres_may_join_unequal_blends() && close_enough(right_) && close_enough(left_))) {
      return "blends not compatible";
    }
    return choose_contacts();
  }

  COEDGE* join() const {
    QEL_TRACE_ITEMS(nblend_module_header, 30, "\nBlend_ints found:\n", shown(bl_debug_blend_int, left_.own, 1), "\n",
                    shown(bl_debug_blend_int, right_.own, 1), "\n", shown(bl_debug_blend_int, left_.other, 1), "\n",
                    shown(bl_debug_blend_int, right_.other, 1));
    // Each cut runs from the start of its segment to the end: right to left on this blend, left to
    // right on the other. The two coedges are thus opposed, as partners on one edge must be.
    COEDGE* const own_cut = own_.cut(right_.own, left_.own);
    COEDGE* const other_cut = other_.cut(left_.other, right_.other);
    // A landmark for finding the joint after stitching, without relying on own_cut still being in
    // the loop.
    COEDGE const* const before = own_cut->previous();
    stitch_bl_coedges(own_cut, other_cut);

    COEDGE* const joint = before->next();
    if (is_TCOEDGE(joint)) refit_pcurve(joint);
    // An edge across a blend is taken to be smooth. This one is to be measured instead where the faces have kept a
    // crease of the body, where their radii change too differently, or where it has no tolerance to cover a slight one.
    if (own_.is_creased() || other_.is_creased() || !is_TCOEDGE(joint) ||
        greatest_angle_across(joint) > res_near_tangent.value()) {
      joint->edge()->set_convexity(edge_cvty_unknown);
    }
    // A section's cross coedge lies across from its blend face, as open_face_end expects. The
    // joint is on this blend's face, so this section takes its partner and the other section the
    // joint itself.
    own_section_->cross_sh_coed = joint->partner();
    other_section_->cross_sh_coed = joint;
    new ATTRIB_XEDGE(joint->edge(), in_->partner());
    new ATTRIB_XEDGE(joint->edge(), out_);
    return joint;
  }

 private:
  bool equal_rounds() const {
    auto const* a = entity_cast<ATTRIB_CONST_ROUND>(own_.marker->imp_blend());
    auto const* b = entity_cast<ATTRIB_CONST_ROUND>(other_.marker->imp_blend());
    // A blend of another kind gives false here, and the pair must then pass close_enough on both
    // sides.
    return a && b && std::fabs(a->radius() - b->radius()) < QELresabs;
  }

  bool close_enough(contact_pair const& pair) const {
    if (pair.on_one_support() || !pair.own->capping_coed(pair.own_edge_side())) return true;
    // Radii of 10 and 10.2 give 0.005 * 10 = 0.05, so the contacts may lie 0.1 apart. For tiny
    // radii the floor still allows QELresabs, and a tolerant vertex or edge at this blend's
    // contact can widen the limit.
    double tol =
        std::max(radius_mismatch * std::min(own_.radius_at(pair.own), other_.radius_at(pair.other)), 0.5 * QELresabs);
    if (auto const* vertex = entity_cast<VERTEX>(pair.own->tolerant())) tol = std::max(tol, vertex->get_tolerance());
    if (auto const* edge = entity_cast<EDGE>(pair.own->tolerant())) tol = std::max(tol, edge->get_tolerance());
    return same_point(pair.own->point(), pair.other->point(), 2.0 * tol);
  }

  // The near side is that of the lateral edge; with three edges at the vertex, the far side has none.
  char const* choose_contacts() {
    bool const shares_left = in_->next() == out_;
    // A side is shared when the two blended edges follow each other directly in its loop. Exactly
    // one shared side counts as a three-edge vertex: if that is the left, right_ is near and left_
    // is far. With both or neither, the two sides get the same tests.
    bool const three_edge = shares_left != (in_->partner()->previous() == out_->partner());
    if (!three_edge) QEL_TRACE(nblend_module_header, 30, "\nNot 3-edge vertex");
    contact_pair const& near = shares_left ? right_ : left_;
    contact_pair& far = shares_left ? left_ : right_;
    if (three_edge && !far.on_one_support()) return "faces not the same";

    // This has to precede nearly_tangent, which uses the sequence coedge without checking it for
    // null.
    if (!on_one_edge(near)) return "intercepts missing or different";
    if (!nearly_tangent(near)) return "not near-tangent";
    if (three_edge) return match_across(near, far);
    if (!on_one_edge(far)) return "intercepts missing or different on far side";
    return nearly_tangent(far) ? nullptr : "far side not near-tangent";
  }

  static bool on_one_edge(contact_pair const& pair) {
    COEDGE const* const a = pair.own->sequence_coed(pair.own_edge_side());
    COEDGE const* const b = pair.other->sequence_coed(pair.other_edge_side());
    return a && b && a->edge() == b->edge();
  }

  static bool nearly_tangent(contact_pair const& pair) {
    if (pair.own->sequence_coed(pair.own_edge_side())->edge()->get_convexity() == edge_cvty_tangent) {
      QEL_TRACE(nblend_module_header, 30, "\nMarked as tangent");
      return true;
    }
    double const a = pair.own->pt_cvty(pair.own_edge_side()).angle(),
                 b = pair.other->pt_cvty(pair.other_edge_side()).angle();
    QEL_TRACE(nblend_module_header, 30, "\nAngles: %.14g and %.14g  (tol: %.14g)", a, b, res_near_tangent.value());
    // The sign does not count: with a tolerance of 0.01, angles of 0.015 and -0.018 pass, while
    // 0.021 on either blend fails.
    return std::max(std::fabs(a), std::fabs(b)) <= 2.0 * res_near_tangent.value();
  }

  // Puts the far contacts midway between the ends of the two sections through the near ones.
  char const* match_across(contact_pair const& near, contact_pair& far) const {
    blend_int const* a = find_matching_blend_int(near.own, far.own->support(), own_.spine.get());
    blend_int const* b = find_matching_blend_int(near.other, far.other->support(), other_.spine.get());
    if (!a || !b) return "no matching ints";
    // No edge fixes where the cuts meet on this side, and the two sections may end at different
    // points. Ends at 0 and 4 along a line put the contacts of both blends at 2, so that the cuts
    // can be stitched there.
    QELposition const middle = interpolate(0.5, a->point(), b->point());
    // Since far refers to left_ or right_, join will cut to these new contacts. A refusal below
    // can leave nulls in them, so join must not follow it.
    far.own = find_blend_int_at_pos(middle, a->support(), true, a->param());
    far.other = find_blend_int_at_pos(middle, b->support(), true, b->param());
    auto const in_face = [](blend_int const* contact) { return contact && !contact->out() && !contact->boundary(); };
    return in_face(far.own) && in_face(far.other) ? nullptr : "matching ints not in face";
  }

  segend* own_section_;
  segend* other_section_;
  open_face_end own_;
  open_face_end other_;
  COEDGE* in_;   // Of the blended edges: the one that ends at the vertex,
  COEDGE* out_;  // and the one that starts there.
  contact_pair left_{};
  contact_pair right_{};
};

}  // namespace

COEDGE* do_tolerant_mitre(segend* this_segend, segend* other_segend) {
  QEL_TRACE(nblend_module_header, 20, "\nEntering do_tolerant_mitre");
  // The constructor of tolerant_joint goes through these coedges to the faces, so they are checked
  // first.
  if (!this_segend->cross_sh_coed || !other_segend->cross_sh_coed) return nullptr;
  tolerant_joint joint(this_segend, other_segend);
  char const* const refusal = joint.plan();
  COEDGE* const joined = refusal ? nullptr : joint.join();
  QEL_TRACE(nblend_module_header, 20, "\nLeaving do_tolerant_mitre: %s", refusal ? refusal : "joined");
  return joined;
}

}  // namespace qel
