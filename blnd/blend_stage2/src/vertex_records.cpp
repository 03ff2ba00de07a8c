/*
 * Writes down, for one corner of a blend's sheet face, which edges and faces of the blank meet it
 * there and at what parameters. A corner is seen as two arms, the coedge that leaves the vertex
 * and the one before it, and what gets recorded depends on which of them carry a spring and which
 * are cross edges. A recorder built per call first finds the corner's place on the sheet face,
 * then treats the edges noted on the vertex, then the cross edges. Corners between two springs
 * have a routine of their own, which works on the blended edge and the faces round its end.
 * Results go into records on the model; the returned flag only tells whether to go on.
 */
#include "blnd/blend_stage2/src/vertex_records.hpp"

#include <algorithm>

#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_stage1_imprint/intersection_records.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage2/src/edge_face_records.hpp"
#include "blnd/blend_stage2/src/record_support.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/blend_technology.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// One of the two coedges at the vertex, with its end there.
struct arm {
  COEDGE* coedge;
  // True for the coedge that leaves the vertex, false for the one that arrives. All near and far
  // values follow from it, so a wrong flag silently swaps the two ends.
  bool starts_here;

  EDGE* edge() const { return coedge->edge(); }
  ATTRIB_SPRING const* spring() const { return find<ATTRIB_SPRING>(edge()); }
  // Needs a spring on the edge, as the result of spring() is dereferenced unchecked.
  FACE* lateral_face() const { return spring()->lateral_face(); }
  bool is_cross() const { return find_xedge_attrib(edge()) != nullptr; }
  double near_param() const { return starts_here ? edge_param_at_start(coedge) : edge_param_at_end(coedge); }
  double far_param() const { return starts_here ? edge_param_at_end(coedge) : edge_param_at_start(coedge); }
  QELposition near_point() const { return starts_here ? coedge->start_pos() : coedge->end_pos(); }
  VERTEX* far_vertex() const { return starts_here ? coedge->end() : coedge->start(); }
  QELunit_vector direction() const { return starts_here ? coedge_start_dir(coedge) : coedge_end_dir(coedge); }
};

// Of two curves that are tangent at a common point.
bool is_same_conic(curve const& first, curve const& second) {
  if (first.type() != second.type()) return false;
  // Two lines with a common point and direction are one line, so the tangency that the caller has
  // established is enough.
  if (CUR_is_straight(first)) return true;
  if (!CUR_is_ellipse(first)) return false;
  auto const& a = as<ellipse>(first);
  auto const& b = as<ellipse>(second);
  // Sizes need no comparison: with centre, plane, ratio and axis alike, the common point fixes the
  // size. With ratio 0.5, the major axis along x and the centre at the origin, only a major radius
  // of 2 passes through (0, 1). Circles skip the axis, as its direction does not alter their
  // shape.
  if (a.centre != b.centre || !biparallel(a.normal, b.normal)) return false;
  return a.radius_ratio == b.radius_ratio && (a.circular() || biparallel(a.major_axis, b.major_axis));
}

// The face of the blank in which an edge across the blend lies, if any. That of a patch may be the end of an edge that
// has needed no face.
FACE* face_under_cross_edge(COEDGE const* coedge) {
  // A segment settles the matter even when it yields null. The used-up edge is looked up only
  // without one, and only for a coedge that has no partner.
  if (ATT_BL_SEG const* const segment = find_seg_attrib(coedge))
    return segment->cross() ? segment->coi_face() : nullptr;
  COEDGE const* const leaving = coedge->partner() ? nullptr : used_up_edge_at(coedge->edge());
  return leaving ? face_at_end(leaving) : nullptr;
}

// Holds the state for a single corner. It keeps a reference to the context, which must therefore
// outlive it.
class corner_recorder {
 public:
  corner_recorder(sheet_face_context const& context, COEDGE* coedge)
      : context_(context), ahead_{coedge, true}, behind_{coedge->previous(), false}, vertex_(coedge->start()) {
    // Points at a member of this same object, so a copied recorder would still refer to the arms
    // of the one it was copied from. Stays null when neither arm is a spring.
    spring_ = ahead_.spring() ? &ahead_ : behind_.spring() ? &behind_ : nullptr;
  }

  bool record() {
    // Must come first, since the records for adjacent edges read uv_.
    uv_ = sheet_params();
    QEL_TRACE_ITEMS(blend2_module_header, 30, "\n\tlooking for adjedge att on vtx ", vertex_);
    for (ATTRIB_ADJEDGE const* adjacent : attribs_of<ATTRIB_ADJEDGE>(vertex_)) record_adjacent_edge(*adjacent);
    if (ahead_.spring() && context_.convex) {
      for (blend_end const end : {at_start, at_end})
        add_extra_spring_efint(ahead_.coedge, end, *context_.convex, context_.capping);
    }
    return record_cross_edges();
  }

 private:
  QELpar_pos sheet_params() const {
    if (!context_.face->geometry()->equation().parametric()) return {};
    std::optional<QELpar_pos> guess = pcurve_guess(ahead_.coedge, ahead_.near_param());
    if (!guess) guess = pcurve_guess(behind_.coedge, behind_.near_param());
    QEL_TRACE_ITEMS(blend2_module_header, 40, "\ncalling param for start of coedge ", ahead_.coedge, "\n\tstart_pos ",
                    ahead_.near_point(), "\n\tapprox_par_pos ", guess.value_or(QELpar_pos()));
    return params_on(context_.face, ahead_.near_point(), guess);
  }

  // The edge of the blank along which the spring runs from here: null for none, and nothing if that is not known.
  std::optional<EDGE const*> expected_edge() const {
    // Three answers are possible, and callers tell them apart: an edge, an engaged null when the
    // spring is known to follow none, and an empty optional when nothing can be said. If the other
    // arm lies in a face, the answer is the engaged null.
    if (face_under_cross_edge((ahead_.spring() ? behind_ : ahead_).coedge)) return nullptr;
    ATT_BL_SEG const* const segment = spring_ ? find_seg_attrib(spring_->coedge) : nullptr;
    blend_int_face const* const contact =
        segment ? as_face_contact(segment->contact(spring_->starts_here ? at_start : at_end)) : nullptr;
    if (!contact) return std::nullopt;
    face_face_int const& crossing = contact->ffi();
    // Only a side marked cont_on has an edge along which the spring runs. If both are, the one
    // before is taken.
    if (crossing.before != cont_on && crossing.after != cont_on) return nullptr;
    COEDGE const* const along =
        (crossing.before == cont_on ? crossing.beside_before() : crossing.beside_after()).coedge;
    if (!along) return std::nullopt;
    return along->edge();
  }

  void record_adjacent_edge(ATTRIB_ADJEDGE const& adjacent) const {
    EDGE* const edge = adjacent.edge();
    double const t = adjacent.edge_param();
    // An entry for a tolerant edge that names a coedge in another face than the spring's own is
    // passed over.
    if (spring_ && is_TEDGE(edge) && adjacent.coedge() && adjacent.coedge()->face() != spring_->lateral_face()) return;

    std::optional<EDGE const*> const expected = expected_edge();
    bool coincident = expected == edge;
    // Geometry is consulted only when the expected edge is unknown; an engaged null skips this
    // test and leaves the edge a plain crossing. An edge parallel to the spring here but not
    // provably the same curve gets no record at all, which includes curves other than lines and
    // ellipses.
    if (spring_ && !expected && biparallel(spring_->direction(), edge_param_dir(edge, t))) {
      if (!is_same_conic(edge->geometry()->equation(), spring_->edge()->geometry()->equation())) return;
      coincident = true;
    }
    ATTRIB_EFINT const* const known = edge == context_.blended_edge ? find_efint(edge, context_.face) : nullptr;
    // On the blended edge, a record that already has its intersection is kept as it is.
    if (known && known->intersect()) return;

    // Both ways to get here imply a spring, so record_spring_along may use spring_ unchecked. A
    // coincident edge leaves at this point even if nothing is written, and so is never recorded as
    // a crossing.
    if (coincident) {
      if (!runs_along_a_boundary_are_recorded_from_contacts() || !uses_proto_faces()) record_spring_along(edge, t);
      return;
    }
    curve_surf_rel const rel = context_.slope && context_.convex ? touching(*context_.convex) : curve_unknown;
    if (spring_ && is_TEDGE(edge)) return record_on_tolerant_edge(edge, t, rel);
    set_efint(context_.face, edge, context_.blank, t, uv_, rel, vertex_->get_tolerance());
  }

  void record_spring_along(EDGE* edge, double t) const {
    auto const record_at = [&](double param, QELpar_pos const& uv) {
      set_efint(context_.face, edge, context_.blank, param, uv, curve_coin, QELresabs);
    };
    record_at(t, uv_);
    std::unique_ptr<curve> const path = edge->oriented_curve();
    QELinterval const range = edge->param_range();
    double const far_param = path->param(spring_->far_vertex()->position());
    // Shifts the far parameter by whole periods into the edge's range. For a range of [5, 7] on a
    // circle, 0.5 becomes about 6.78. The range is widened a little so that a point just outside
    // an end, by rounding, is not sent a whole period away; on an open edge it is then clamped to
    // that end.
    double far = reduce_to_range(enlarge_interval(range, QELresabs), path->param_period(), far_param);
    if (!edge->periodic() && !(range >> far)) far = range.clamp(far);
    // Applies only where the range covers a full period. With a range of [0, 6.28], t = 6 and far
    // = 0.5, the run counts as two pieces, 6 to 6.28 and 0 to 0.5, so both range ends get a record
    // as well.
    bool const crosses_seam = path->periodic() && range.length() > path->param_period() - QELresabs && t > far;
    if (crosses_seam) {
      QELpar_pos const uv = params_on(context_.face, path->eval_position(far_param));
      record_at(range.end_pt(), uv);
      record_at(range.start_pt(), uv);
    }
    record_at(far, pcurve_guess(spring_->coedge, spring_->far_param()).value_or(QELpar_pos()));
  }

  // Records go to the coedges of a tolerant edge rather than to the edge itself. If the edge does
  // not bound the spring's lateral face, nothing is recorded.
  void record_on_tolerant_edge(EDGE const* edge, double t, curve_surf_rel rel) const {
    COEDGE* const side = edge->coedge(spring_->lateral_face());
    if (!side) return;
    // Captures t by reference: a parameter recomputed on the coedge's own 3D curve replaces it,
    // and a second call starts from that value.
    auto const record_side = [&](COEDGE* coedge, QELposition const& point) {
      auto const* const tolerant = entity_cast<TCOEDGE>(coedge);
      if (!tolerant_coedges_go_by_the_edge() && tolerant && tolerant->get_3D_curve())
        t = by_sense_of(coedge, tolerant->get_3D_curve()->equation().param(point, by_sense_of(coedge, t)));
      set_cfint(context_.face, coedge, context_.blank, t, point, uv_, rel, vertex_->get_tolerance());
    };
    record_side(side, ahead_.near_point());
    arm const& other = spring_ == &ahead_ ? behind_ : ahead_;
    if (find_cap_att(other.edge()) && side->partner()) record_side(side->partner(), other.near_point());
  }

  FACE* face_under_vertex() const {
    if (ATTRIB_ADJFACE const* const adjacent = find_adjface_attrib(vertex_)) return adjacent->face();
    ATT_BL_SEG const* const segment = find_seg_attrib(vertex_);
    return segment && segment->start() ? segment->support()->lateral_face() : nullptr;
  }

  bool record_cross_edges() const {
    // Two springs leave no cross edge at this corner.
    if (ahead_.spring() && behind_.spring()) return true;
    FACE* const face = spring_ ? spring_->lateral_face() : face_under_vertex();
    if (!spring_ && (!face || (!ahead_.is_cross() && !behind_.is_cross()))) return true;
    if (find<ATTRIB_TAN_XEDGE>(ahead_.edge())) return true;

    if (ahead_.is_cross()) {
      if (FACE* const coincident = face_under_cross_edge(ahead_.coedge)) {
        record_cross_edge_in(coincident);
        // Stops before record_ends_on, and is the only path that returns false. When not capping,
        // the ends are recorded as well.
        if (context_.capping) return false;
      } else if (!ahead_.coedge->partner()) {
        bl_sys_error(BL_UNFIN_SHEET, context_.blended_edge);
      }
    }
    if (spring_ && !spring_->edge()->geometry()) sys_error(BL_UNFIN_SHEET);
    if (face) record_ends_on(face);
    return true;
  }

  // The two end points are recorded in either mode, but the intersection line between sheet face
  // and blank face is built only when not capping. That is why a missing curve raises an error
  // only after the capping exit.
  void record_cross_edge_in(FACE* face) const {
    COEDGE* const coedge = ahead_.coedge;
    EDGE const* const edge = coedge->edge();
    QELpar_pos const start_uv = params_on(face, edge->start_pos());
    QELpar_pos const end_uv = params_on(face, edge->end_pos());
    bl_set_efint(edge->start_pos(), face, coedge, edge->start_param(), start_uv, curve_coin, curve_coin);
    bl_set_efint(edge->end_pos(), face, coedge, edge->end_param(), end_uv, curve_coin, curve_coin);
    if (context_.capping) return;
    if (!edge->geometry()) sys_error(BL_NO_X_CURVE);

    auto line =
        std::make_unique<surf_surf_int>(edge->oriented_curve(), nullptr, make_handle<surf_surf_term>(edge->start_pos()),
                                        make_handle<surf_surf_term>(edge->end_pos()));
    line->cur->limit(edge->param_range());
    line->start_param = edge->start_param();
    line->end_param = edge->end_param();
    line->int_type = int_tangent;
    // The line follows the edge, not the coedge, so the pcurve is transferred with the coedge's
    // sense.
    if (coedge->geometry()) line->pcur1 = coedge->geometry()->trans_pcurve(NULL_REF, coedge->sense());
    // The second pcurve is a straight line in the face's parameter space between the end
    // parameters found above. A surface without parameters gets none.
    if (surface const& shape = face->geometry()->equation(); shape.parametric())
      line->pcur2 = std::make_unique<pcurve>(bs2_curve_make_line(start_uv, end_uv, edge->param_range()), 0.0, shape);
    bl_add_faceint(context_.face, face, std::move(line));
  }

  // The edges that leave the support at the vertex touch its face there.
  void record_ends_on(FACE* face) const {
    std::vector<arm> arms;
    // A spring runs in the support's face, so beside one it is the other arm that is taken.
    // Without a spring, only cross edges are.
    if (behind_.is_cross() || ahead_.spring()) arms.push_back(behind_);
    if (ahead_.is_cross() || behind_.spring()) arms.push_back(ahead_);
    if (std::ranges::any_of(arms, [](arm const& each) { return !each.edge()->geometry(); })) {
      if (context_.capping) return;
      sys_error(BL_NO_X_CURVE);
    }

    std::optional<QELpar_pos> guess;
    if (spring_) {
      pcurve const* const lateral = ahead_.spring() ? ahead_.spring()->lateral_pcur() : nullptr;
      guess = support_guess(spring_->edge(), lateral, spring_->near_param());
    }
    QELpar_pos const uv = params_on(face, ahead_.near_point(), guess);
    std::optional<bool> convex = context_.convex;
    // Fills in an unknown convexity between two cross edges from the middle of the blended edge
    // that the one ahead refers to.
    if (!convex && ahead_.is_cross() && behind_.is_cross()) {
      if (COEDGE const* const blended = find_xedge_attrib(ahead_.edge())->coedge())
        convex = bl_edge_mid_cvx(blended->edge());
    }

    // The roles are reversed compared with the adjacent edges: here edges of the sheet are
    // recorded against a face of the support, hence context_.sheet instead of the blank.
    for (arm const& each : arms) {
      curve_surf_rel const rel = context_.slope && convex && each.is_cross() ? touching(*convex) : curve_unknown;
      if (is_TEDGE(each.edge())) {
        set_cfint(face, each.coedge, context_.sheet, each.near_param(), each.near_point(), uv, rel,
                  vertex_->get_tolerance());
      } else {
        set_efint(face, each.edge(), context_.sheet, each.near_param(), uv, rel, QELresabs);
      }
    }
  }

  sheet_face_context const& context_;
  arm ahead_;
  arm behind_;
  arm const* spring_;  // the one ahead if both are
  VERTEX* vertex_;
  QELpar_pos uv_;  // on the sheet face
};

// The coedge of the blended edge that starts where this spring does, or null.
COEDGE* blended_coedge_at(EDGE const* blended, COEDGE const* spring) {
  COEDGE* found = blended->coedge();
  ATT_BL_SEG const* const segment = find_seg_attrib(spring);
  // On a closed edge both coedges start at the same point, so position cannot tell them apart; a
  // spring segment decides by sense instead. Whichever is chosen, the last line still demands that
  // it starts where the spring does.
  bool const is_first = segment && segment->spring() ? found->sense() == segment->support()->reversed
                                                     : same_point(spring->start(), found->start());
  if (!is_first) found = found->partner();
  return found && same_point(spring->start(), found->start()) ? found : nullptr;
}

// A face may hold the far end of a spring too, as the end face of half a rim does.
void record_springs_against(sheet_face_context const& context, FACE* face, arm const& ahead, arm const& behind) {
  QELpar_pos const uv = params_on(face, ahead.coedge->start()->position());
  for (arm const& each : {ahead, behind}) {
    // A spring lies in its own lateral face, so only the other faces are of interest.
    if (face == each.lateral_face()) continue;
    set_efint(face, each.edge(), context.sheet, each.near_param(), uv, curve_unknown, QELresabs);
    QELposition const& far = each.far_vertex()->position();
    // Skips a spring that returns to this same vertex, already recorded above. The box test
    // matters beyond speed: the foot is sought on the whole surface, which may reach far past the
    // face.
    if (each.far_vertex() == ahead.coedge->start() || !(get_face_box(face) >> far)) continue;
    surface_foot const foot = face->geometry()->equation().find_foot(far);
    if (foot.point == far)
      set_efint(face, each.edge(), context.sheet, each.far_param(), foot.uv, curve_unknown, QELresabs);
  }
}

}  // namespace

void record_pointy_vertex(sheet_face_context const& context, COEDGE* coedge) {
  arm const ahead{coedge, true};
  arm const behind{coedge->previous(), false};
  EDGE* const blended = context.blended_edge;
  // Vertex blends have no blended edge, and a loop of one coedge has no second arm.
  if (!blended || behind.coedge == coedge || !behind.spring()) return;
  QEL_TRACE_ITEMS(blend2_module_header, 30, "\n\npointy sheet face at vertex ", coedge->start());

  QELpar_pos uv;
  if (std::optional<QELpar_pos> const guess = pcurve_guess(coedge, ahead.near_param())) {
    if (context.face->geometry()->equation().undefined()) sys_error(BL_NO_SHEET_SURF);
    uv = params_on(context.face, ahead.near_point(), guess);
    QEL_TRACE_ITEMS(blend2_module_header, 40, "\n\tsheet_par guess: ", *guess, "\n\tsheet_par: ", uv);
  }
  COEDGE const* const leaving = blended_coedge_at(blended, coedge);
  if (!leaving) return;

  // When the blended edge is closed, its end points coincide and only the sense tells the ends
  // apart. Over [0, 6.28], a forward coedge gives 0 and a reversed one 6.28.
  bool const at_start =
      blended->start() == blended->end() ? leaving->sense() == FORWARD : ahead.near_point() == blended->start_pos();
  // An unknown convexity is treated as convex here, unlike at other corners, where the relation
  // stays unknown.
  set_efint(context.face, blended, context.blank, at_start ? blended->start_param() : blended->end_param(), uv,
            touching(context.convex.value_or(true)), QELresabs);
  for (FACE* face : faces_around(leaving->start())) record_springs_against(context, face, ahead, behind);
}

bool record_start_vertex(sheet_face_context const& context, COEDGE* coedge) {
  return corner_recorder(context, coedge).record();
}

}  // namespace qel
