#include "blnd/blend_stage1_protoend_capping/older_open_end.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_geom/point_cur_tests.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_curves.hpp"
#include "blnd/blend_stage1_protoend_capping/src/fan_walks.hpp"
#include "blnd/blend_stage1_protoend_capping/src/sheet_open_end.hpp"
#include "blnd/blend_stage1_protoend_capping/src/univex_capping.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "kernel/boolean/face_face_int.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/pcurves.hpp"

namespace qel {

using namespace cap_walks;

namespace {

// Far more than one end of a blend can need.
constexpr int max_cap_faces = 100;

[[noreturn]] void fail(int code, ffsegment const* segment) {
  bl_sys_error(code, segment->ffbl_attrib ? segment->ffbl_attrib->owner() : nullptr);
}

// The whole curve of the coedge's edge, running with the coedge.
std::unique_ptr<curve> whole_curve(COEDGE const* coedge) {
  std::unique_ptr<curve> path = coedge->oriented_curve();
  if (!path) sys_error(BL_NO_CAP);
  path->unlimit();
  return path;
}

void add_missing_pcurves(FACE const* face) {
  if (!face->geometry()->equation().parametric()) return;
  for (COEDGE* coedge : coedges_of(face)) {
    if (!coedge->geometry() && coedge->edge()->geometry()) sg_add_pcurve_to_coedge(coedge);
  }
}

bool is_trihedral_at_end(COEDGE const* coedge) {
  COEDGE const* const ahead = coedge->next()->partner();
  return ahead && coedge->partner() && ahead->next() == coedge->partner()->previous()->partner();
}

// On the scale of the blend; between tangent edges, by their curvatures.
bool is_reflex_at_end(COEDGE const* coedge, double size) {
  QELunit_vector const normal = coedge_end_norm(coedge);
  QELunit_vector const in = coedge_end_dir(coedge);
  QELunit_vector const out = coedge_start_dir(coedge->next());
  double const turn = size * triple_product(in, out, normal);
  if (std::fabs(turn) > QELresabs) return turn < 0.0;
  return dot(coedge_end_curv(coedge) + coedge_start_curv(coedge->next()), cross(in + out, normal)) > 0.0;
}

// Where one spring meets the boundary of its face.
struct spring_end {
  spring_end(ffsegment const* segment, intercept const& end, bool convex_blend) {
    if (!end.si_ent) fail(BL_END_TOO_CMPLX, segment);
    COEDGE const* const coedge = end.coedge();
    face = coedge ? coedge->face() : end.face();
    bl_ed_convexity const kind = coedge ? bl_edge_param_convex(coedge->edge(), end.edge_par) : bl_ed_smooth;
    agrees = (is_convex_kind(kind) || kind == bl_ed_smooth) == convex_blend;
    soft = kind == bl_ed_undefined || is_smooth_convexity(kind);
  }

  FACE* face;
  bool agrees;  // that edge has the blend's own convexity
  bool soft;
};

// Which spring to start from when their convexities do not say: the one that stops first.
bool left_stops_first(ffsegment const* segment, segend const& section, blend_end end) {
  ffblend_geom const* const geom = segment->ffbl_geom.get();
  if (!geom) return true;
  if (!geom->spine.is_curve()) return (end == at_start) == geom->left_spring.is_curve();
  double const guess = section.spine_param();
  curve const& spine = *geom->spine.cur();
  return (end == at_start) ==
         (spine.foot_param(section.left_intercept.pos, guess) > spine.foot_param(section.right_intercept.pos, guess));
}

// The blend that a vertex blend at this end will want to find on the new edges.
ATTRIB_BLEND const* blend_to_carry(segend const& section) {
  if (!section.blend_edge || !find_vblend_attrib(section.blend_vertex)) return nullptr;
  EDGE *left = nullptr, *right = nullptr;
  double param = 0.0;
  find_spring_edge(section.left_intercept, true, section.blend_vertex, left, param);
  find_spring_edge(section.right_intercept, false, section.blend_vertex, right, param);
  return find<ATTRIB_BLEND>(left) ? find<ATTRIB_BLEND>(left) : find<ATTRIB_BLEND>(right);
}

// Builds a cap face on each face of the blank between the two springs. The new edges grow as a spur in the back face,
// from the start spring along the blank's edges; an edge across the blend surface then closes each face.
//
// When the walk is anticlockwise it goes against the blank's coedges, and the cap faces lie on the outgoing side of
// the spur; otherwise with them, and on its returning side.
class mixed_end_walk {
 public:
  mixed_end_walk(COEDGE* a, COEDGE* b, ffsegment* segment, blend_end end, bool convex, blend_side from,
                 bool start_agrees)
      : segment_(segment),
        section_(*segment->section(end)),
        start_(section_.side_intercept(from)),
        end_(section_.side_intercept(opposite(from))),
        from_(from),
        anticlockwise_((from == left_side) == (end == at_start)),
        convex_(convex),
        start_agrees_(start_agrees),
        size_(segment->ffbl_attrib ? segment->ffbl_attrib->blend_size(end == at_start)
                                   : distance(start_.pos, end_.pos)),
        carried_(blend_to_carry(section_)),
        blend_face_(a->face()),
        blend_surface_(outward_surface(blend_face_)),
        start_open_((from == left_side ? a : b)->partner()),
        end_open_((from == left_side ? b : a)->partner()),
        lateral_(along_loop(end_open_, !anticlockwise_)),
        start_coedge_(start_.coedge() ? start_.coedge()->partner() : nullptr),
        end_coedge_(end_.coedge() ? end_.coedge()->partner() : nullptr) {
    if (!start_coedge_ || !end_coedge_) fail(BL_NO_CAP, segment);
    box_ = get_body_box(get_owning_body(start_coedge_));
  }

  bool run() {
    reached_ = start_coedge_;
    for (int faces = 0; faces < max_cap_faces && !met_blend_; ++faces) {
      QEL_TRACE(blend1_module_header, 30, "\n\n\tstart new capping face (or edge):");
      COEDGE* const base = shared_ ? shared_ : start_open_;
      tip_ = anticlockwise_ ? base : base->previous();
      face_ = reached_->face();
      if (!follow_boundary() || !finish_side()) return false;
      close_face();
      if (at_end_side_) return true;
    }
    return false;
  }

 private:
  COEDGE* onwards(COEDGE const* coedge) const { return along_loop(coedge, !anticlockwise_); }
  // The coedge that ends at the vertex ahead.
  COEDGE* into_corner(COEDGE* coedge) const { return anticlockwise_ ? coedge->previous() : coedge; }
  QELposition const& ahead(COEDGE const* coedge) const {
    return vertex_at(coedge, anticlockwise_ ? at_start : at_end)->position();
  }
  QELposition const& behind(COEDGE const* coedge) const {
    return vertex_at(coedge, anticlockwise_ ? at_end : at_start)->position();
  }
  COEDGE* across(COEDGE const* coedge) const {
    if (!coedge->partner()) fail(BL_NO_CAP, segment_);
    return coedge->partner();
  }

  void grow_spur(QELposition const& point, curve const& path) {
    tip_ = adev(tip_, new APOINT(point), make_curve(path));
  }

  // Copies edges of the blank face for as long as they bound the cap face. False if they lead round in a circle.
  bool follow_boundary() {
    COEDGE const* const first = reached_;
    same_convexity_ = false;
    bool reflex = true;
    for (step_limit limit; reached_ != end_coedge_; limit.step()) {
      if (reached_->partner() && reached_->partner()->loop() == end_coedge_->loop()) break;
      if (!reflex && (same_convexity_ || !is_trihedral_at_end(into_corner(reached_)))) break;
      if (!copy_edge(reflex)) break;
      reflex = is_reflex_at_end(into_corner(reached_), size_);
      step_on();
      if (reached_ == first) return false;
      same_convexity_ = bl_edge_mid_cvx(reached_->edge()) == convex_;
    }
    return true;
  }

  // False when the boundary goes no further than this edge.
  bool copy_edge(bool after_reflex) {
    QELposition hit;
    double param = 0.0;
    bool off_edge = false;
    bool const on_edge =
        pos_from_edge_sur(reached_->edge(), blend_surface_.get(), box_, ahead(reached_), param, hit, off_edge);
    if (off_edge && !after_reflex && distance(hit, end_.pos) < distance(ahead(reached_), end_.pos)) return false;

    bool const is_first = reached_ == start_coedge_;
    bool const hit_behind = (on_edge || off_edge) && hit == (is_first ? start_.pos : behind(reached_));
    if (hit_behind && !is_first) return true;
    met_blend_ = on_edge && !hit_behind;
    std::unique_ptr<curve> const path = whole_curve(reached_);
    grow_spur(met_blend_ ? hit : ahead(reached_), anticlockwise_ ? path->negate() : *path);
    return !met_blend_;
  }

  // Where the first edge runs straight on through a vertex of many edges, the cap lies on the face beyond.
  void step_on() {
    COEDGE* const corner = into_corner(reached_);
    bool const over =
        reached_ == start_coedge_ && same_dir(corner, corner->next()) && num_edges_at_vertex(corner->end()) > 3;
    QEL_TRACE(blend1_module_header, 30, "\n\n*** STEP %s ***", over ? "OVER" : "ON");
    stepped_over_ = over ? start_coedge_ : nullptr;
    reached_ = over ? onwards(across(onwards(reached_))) : onwards(reached_);
    face_ = reached_->face();
  }

  // The curve of the edge reached, long enough to be followed beyond it. Null when it cannot be made so.
  std::unique_ptr<curve> prolonged_curve() const {
    std::unique_ptr<curve> path = whole_curve(reached_);
    bool const bounded = CUR_is_intcurve(*path) || face_->geometry()->equation().parametric();
    bool const beyond =
        same_convexity_ || (reached_->edge() != start_coedge_->edge() && reached_->edge() != end_coedge_->edge());
    if (!bounded || !beyond || start_agrees_) return path;

    double from = 0.0, to = 0.0;
    surf_surf_list const line = cur_from_sur_sur_thru_pnt(
        outward_surface(face_).get(), outward_surface(across(reached_)->face()).get(), coedge_start_pos(reached_),
        coedge_end_pos(reached_), coedge_mid_pos(reached_), box_, from, to);
    if (!line || !line->cur) return nullptr;
    if (dot(line->cur->eval_direction(from), coedge_start_dir(reached_)) < 0.0) line->cur->negate();
    return std::move(line->cur);
  }

  // Where the curve meets the spring on the end side, if it does.
  std::optional<QELposition> meeting_with_spring(curve const& path) const {
    if (!lateral_->edge()->geometry()) fail(BL_NO_CUTS_MIXED, segment_);
    point_cur const* const spring = segment_->ffbl_geom ? &segment_->ffbl_geom->spring(opposite(from_)) : nullptr;
    surface const* const cutter =
        spring && spring->is_curve() && spring->aux_surf() ? spring->aux_surf() : blend_surface_.get();
    QELposition point;
    if (!pos_from_cur_sur(&path, cutter, QELbox::everywhere(), end_.pos, NULL_REF, NULL_REF, point))
      return std::nullopt;
    if (!lateral_->edge()->geometry()->equation().test_point_tol(point)) return std::nullopt;
    return point;
  }

  // The last edge of the cap face that follows the blank: to the end spring, or up to the blend surface.
  bool finish_side() {
    std::unique_ptr<curve> const path = prolonged_curve();
    if (!path) return false;
    std::optional<QELposition> const meeting = meeting_with_spring(*path);
    if (meeting && *meeting == end_.pos) {
      reached_ = end_coedge_;
      at_end_side_ = true;
      join_end_spring(*whole_curve(reached_));
    } else if (meeting && same_convexity_) {
      at_end_side_ = true;
      if (!met_blend_) move_spring_end(*meeting);
      join_end_spring(*path);
    } else if (reached_ != end_coedge_ && !met_blend_) {
      return prolong_to_blend(*path);
    }
    return true;
  }

  // The edge reached becomes the border with the next cap face.
  bool prolong_to_blend(curve& path) {
    QEL_TRACE(blend1_module_header, 20, "\n\n*** STEPPING OVER ***");
    reached_ = onwards(across(reached_));
    QELposition point = end_.pos;
    bool const out_in = anticlockwise_ == convex_;
    if (!pos_from_cur_sur(&path, blend_surface_.get(), QELbox::everywhere(), end_.pos, out_in, NULL_REF, point) &&
        reached_ != end_coedge_)
      return false;
    grow_spur(point, anticlockwise_ ? path : path.negate());
    return true;
  }

  void move_spring_end(QELposition const& point) {
    VERTEX* const vertex = vertex_at(lateral_, anticlockwise_ ? at_end : at_start);
    vertex->geometry()->set_coords(point);
    if (anticlockwise_ == (lateral_->sense() == FORWARD)) {
      lateral_->edge()->set_end(vertex);
    } else {
      lateral_->edge()->set_start(vertex);
    }
  }

  // Whether the last edge runs against the blank's coedge.
  bool last_edge_opposed(COEDGE const* from, COEDGE const* to) const {
    EDGE* const edge = reached_->edge();
    double const corner = anticlockwise_ == (reached_->sense() == FORWARD) ? edge->end_param() : edge->start_param();
    if (!bl_edge_param_smooth(edge, corner)) return !same_convexity_;

    COEDGE* const before = stepped_over_ ? stepped_over_ : onwards(reached_);
    COEDGE* const in = anticlockwise_ ? before : reached_;
    COEDGE* const out = anticlockwise_ ? reached_ : before;
    if (same_dir(in, out)) return dot(to->start_pos() - from->end_pos(), coedge_start_dir(end_coedge_)) < 0.0;
    return triple_product(coedge_end_dir(in), coedge_start_dir(out), coedge_end_norm(in)) < -QELresnor;
  }

  void join_end_spring(curve& path) {
    COEDGE* const from = anticlockwise_ ? tip_ : end_open_;
    COEDGE* const to = anticlockwise_ ? end_open_ : tip_->next();
    if (last_edge_opposed(from, to)) path.negate();
    tip_ = aded(from, to, make_curve(path));
  }

  // The line in which the cap face meets the blend. A spline surface that is too small to reach it is extended, in the
  // blank as well.
  std::unique_ptr<curve> closing_curve(std::unique_ptr<surface>& shape, QELposition const& from,
                                       QELposition const& to) {
    // The line nearest to the middle of the chord is taken. Both halves of a full turn would be equally near, so the
    // middle leans towards the blended edge, where the blend lies.
    constexpr double lean = 0.001;
    QELposition middle = interpolate(0.5, from, to);
    if (section_.blend_vertex) middle = interpolate(lean, middle, section_.blend_vertex->position());
    auto const intersect = [&](surface const* with) -> std::unique_ptr<curve> {
      double start = 0.0, end = 0.0;
      surf_surf_list const line =
          cur_from_sur_sur_thru_pnt(blend_surface_.get(), with, from, to, middle, box_, start, end);
      return line ? std::move(line->cur) : nullptr;
    };
    if (std::unique_ptr<curve> path = intersect(shape.get())) return path;
    shape = extend_spline(*shape, size_);
    std::unique_ptr<curve> path = shape ? intersect(shape.get()) : nullptr;
    if (!path) fail(BL_NO_CAP_EXTN, segment_);
    face_->set_geometry(make_surface(*shape));
    face_->set_sense(FORWARD);
    return path;
  }

  void close_face() {
    COEDGE* const base = shared_ ? shared_ : along_loop(start_open_, anticlockwise_);
    COEDGE* const from = anticlockwise_ ? tip_ : base;
    COEDGE* const to = anticlockwise_ ? base : at_end_side_ ? end_open_->next() : tip_->partner();
    std::unique_ptr<surface> shape = outward_surface(face_);
    std::unique_ptr<curve> const path = closing_curve(shape, from->end_pos(), to->start_pos());
    new ATTRIB_FACEINT(blend_face_, face_);

    COEDGE* const closing = aded(from, to, make_curve(*path), make_surface(*shape));
    add_missing_pcurves(closing->face());
    if (carried_) carried_->copy()->move(closing->edge());
    shared_ = anticlockwise_ ? closing->partner()->next() : closing->next()->partner();
    QEL_TRACE(blend1_module_header, 30, "\n\tcapping face made");
  }

  ffsegment* segment_;
  segend const& section_;
  intercept const& start_;
  intercept const& end_;
  blend_side from_;
  bool anticlockwise_;
  bool convex_;
  bool start_agrees_;
  double size_;
  ATTRIB_BLEND const* carried_;
  FACE* blend_face_;
  std::unique_ptr<surface> blend_surface_;
  QELbox box_;

  // In the back face of the sheet.
  COEDGE* start_open_;
  COEDGE* end_open_;
  COEDGE* lateral_;           // along the end spring
  COEDGE* tip_ = nullptr;     // after which the next edge is added
  COEDGE* shared_ = nullptr;  // along the last cap face, where the next one will border it

  // In the blank.
  COEDGE* start_coedge_;
  COEDGE* end_coedge_;
  COEDGE* reached_ = nullptr;
  COEDGE* stepped_over_ = nullptr;
  FACE* face_ = nullptr;

  bool same_convexity_ = false;  // the edge reached has that of the blend
  bool met_blend_ = false;
  bool at_end_side_ = false;
};

bool on_free_edge(intercept const& end) { return end.coedge() && !end.coedge()->partner(); }

}  // namespace

bool process_open_end(COEDGE* a, COEDGE* b, ffsegment* segment, bool at_start, bl_ed_convexity convexity,
                      opt_ref<bool> killed_a, opt_ref<bool> killed_b) {
  if (!b) b = a;
  if (killed_a) *killed_a = false;
  if (killed_b) *killed_b = false;
  segend const& section = *segment->section(end_from_flag(at_start));
  if (on_free_edge(section.left_intercept) && on_free_edge(section.right_intercept))
    return do_sheet_open_end(&section, end_from_flag(at_start), segment->ffbl_attrib, a, b);

  bool const convex = convexity == bl_ed_convex || convexity == bl_ed_convex_cusp;
  spring_end const left(segment, section.left_intercept, convex);
  spring_end const right(segment, section.right_intercept, convex);
  if ((left.agrees || right.agrees) && (left.agrees || left.soft) && (right.agrees || right.soft)) {
    QEL_TRACE(blend1_module_header, 30, "\ndo_mixed_end: not mixed cvxty\n");
    process_univex_open_end(a, (at_start ? left : right).face, (at_start ? right : left).face, segment,
                            end_from_flag(at_start));
    return true;
  }

  blend_side const from = left.agrees != right.agrees ? right.agrees ? left_side : right_side
                          : left_stops_first(segment, section, end_from_flag(at_start)) ? left_side
                                                                                        : right_side;
  if (!mixed_end_walk(a, b, segment, end_from_flag(at_start), convex, from, (from == left_side ? left : right).agrees)
           .run())
    return false;

  FACE const* const blend_face = a->face();
  if (b != a && blend_face->geometry()->equation().parametric()) {
    kefl(b->partner());
    if (killed_b) *killed_b = true;
  }
  kefl(a->partner());
  if (killed_a) *killed_a = true;
  add_missing_pcurves(blend_face);
  return true;
}

}  // namespace qel
