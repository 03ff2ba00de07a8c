/*
 * Carries a cap on past a smooth edge of the blank by prolonging that edge until it meets the
 * blend. cap_continue_over_smooth_edge tests the vertex, extends the curve and finds where it
 * reaches a blend face. It then builds the prolonged edge twice, in the sheet of the face being
 * left and in a new sheet for the face beyond, and returns the state that goes on there. Sheets
 * and faces are pushed in pairs, and closing_face, which takes over when two prolonged edges meet
 * before the blend, relies on equal places in both lists.
 */
#include "blnd/blend_stage1_protoend_capping/src/smooth_edge_extension.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_edges.hpp"
#include "blnd/blend_stage1_protoend_capping/src/fan_walks.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/intersect/curve_curve.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

using namespace cap_walks;

namespace {

// By how much of its parameter range an intersection curve is extended.
constexpr double extension_fraction = 0.5;

std::vector<COEDGE*> springs_of(FACE const* face) {
  std::vector<COEDGE*> springs = coedges_of(face);
  std::erase_if(springs, [](COEDGE const* coedge) { return !segment_kinds::is_spring_edge(find_seg_attrib(coedge)); });
  return springs;
}

// The face of the open end that was made for an edge. Where the ball has just rolled on, another comes first.
FACE const* face_made_for_edge(cap_open_faces const& open) {
  for (int i = 0; FACE const* const face = open.face(i); ++i) {
    ATTRIB_EXPBLEND const* const marker = find_expblend_attrib(face);
    if (!marker || is_ATTRIB_FFBLEND(marker->imp_blend())) return face;
  }
  return nullptr;
}

bool doubles_back(COEDGE const* smooth, COEDGE const* other, blend_end end) {
  auto const direction = [end](COEDGE const* coedge) {
    return end == at_start ? coedge_start_dir(coedge) : coedge_end_dir(coedge);
  };
  // If either coedge is tolerant, the directions are compared to QELresfit, since tolerant
  // geometry need not match exactly.
  return antiparallel(direction(smooth), direction(other),
                      is_TCOEDGE(smooth) || is_TCOEDGE(other) ? QELresfit : QELresnor);
}

bool lies_on_spring(QELposition const& point, COEDGE const* spring) {
  EDGE const* const edge = spring->edge();
  if (!edge->geometry()) return false;
  // The ends come first, each with the tolerance of its own vertex. The test after the loop takes
  // the whole curve, not only the part within the edge.
  for (VERTEX const* vertex : {edge->start(), edge->end()}) {
    if (same_point(point, vertex->position(), vertex->get_tolerance())) return true;
  }
  return edge->geometry()->equation().test_point_tol(point, edge->get_tolerance());
}

// Which parameter curve of the path lies on `own`; 0 when none does.
int pcurve_index_on(curve const& path, surface const& own, surface const& other) {
  if (!own.parametric() || !CUR_is_intcurve(path)) return 0;
  auto const& intersection = as<intcurve>(path);
  if (cap_same_spl_sur(intersection.surf1(), &own)) return 1;
  if (cap_same_spl_sur(intersection.surf2(), &own)) return 2;
  // With both surfaces parametric, nothing tells here to which of them a parameter curve belongs.
  // With only this one parametric, a curve that is present must be its own.
  if (other.parametric()) return 0;
  return path.has_pcur(1) ? 1 : path.has_pcur(2) ? 2 : 0;
}

void record_sides(COEDGE* coedge, FACE* face, FACE* face_beyond, curve const& path, cap_direction direction) {
  for (bool const external : {false, true}) {
    COEDGE* const side = external ? coedge->partner() : coedge;
    FACE* const own = external ? face_beyond : face;
    surface const& shape = own->geometry()->equation();
    int const index = pcurve_index_on(path, shape, (external ? face : face_beyond)->geometry()->equation());
    // Whether this side runs along with the curve itself: a FORWARD side of a path followed
    // forward does, its partner does not. For a side that runs against the curve the index is
    // negated, so 2 becomes -2.
    bool const with_curve = (side->sense() == FORWARD) == (direction == cap_forward);
    new ATT_CAP_INFO(side, own, false, external, nullptr, with_curve ? index : -index, nullptr, nullptr, with_curve,
                     shape.parametric() && index == 0, int_tangent);
  }
  mark_for_copying(coedge);
}

// Where the curve next meets the surface of a blend face. False when it does not, or does so on a spring.
bool find_next_hit(FACE const* blend_face, curve const& path, cap_direction direction, QELposition const& from,
                   QELposition& reached) {
  curve_surf_list const hits = int_cur_sur(path, blend_face->geometry()->equation());
  if (!hits) return false;

  double const start = path.foot_param(from);
  // How far ahead of the start a hit lies. One that lies behind is reached a period later: with
  // period 10, start 8 and a hit at 1, forward gives -7 and so 3.
  auto const lead = [&](curve_surf_int const& hit) {
    double const ahead = direction == cap_forward ? hit.param - start : start - hit.param;
    return ahead < 0.0 ? ahead + path.param_period() : ahead;
  };
  curve_surf_int const* best = hits.get();
  for (curve_surf_int const& hit : records_of(hits)) {
    // A hit within QELresmch of the start gives way to any farther one, and among the farther ones
    // the nearest wins.
    if (lead(hit) > QELresmch && (lead(*best) <= QELresmch || lead(hit) < lead(*best))) best = &hit;
  }
  // Written even if the answer turns out false below, so callers must go by the answer and not by
  // the point.
  reached = best->int_point;
  return lead(*best) > 0.0 && std::ranges::none_of(springs_of(blend_face), [&](COEDGE const* spring) {
           return lies_on_spring(reached, spring);
         });
}

// The coedge of the int sheet that runs out along a smooth edge between the two faces, prolonged, and back; or null.
COEDGE* find_prolonged_edge(BODY const* sheet, FACE const* own, FACE const* beyond) {
  for (COEDGE* coedge : coedges_of(sheet)) {
    COEDGE* const partner = coedge->partner();
    bool const dangles = coedge->next() == partner || coedge->previous() == partner;
    if (dangles && !coed_external(coedge) && coed_external(partner) && cap_face_of(coedge) == own &&
        cap_face_of(partner) == beyond)
      return coedge;
  }
  return nullptr;
}

VERTEX* tip_of(COEDGE const* dangling) {
  return vertex_at(dangling, dangling->next() == dangling->partner() ? at_end : at_start);
}

// Moves the free vertex and clears the range of the edge, which still reached to the former tip;
// the curve itself is kept.
void cut_back(COEDGE const* dangling, QELposition const& tip) {
  tip_of(dangling)->set_geometry(new APOINT(tip));
  dangling->edge()->set_param_range(NULL_REF);
}

// The tip as a place where another edge may be joined on.
face_face_int crossing_at_tip(COEDGE* dangling) {
  bool const runs_out = dangling->next() == dangling->partner();
  face_face_int crossing;
  // The entering side is the one that runs towards the tip and the leaving side the one that runs
  // back from it, whichever of the two was handed in.
  crossing.entering = runs_out ? dangling : dangling->partner();
  crossing.leaving = crossing.entering->partner();
  crossing.entering_param = edge_param_at_end(crossing.entering);
  crossing.leaving_param = edge_param_at_start(crossing.leaving);
  crossing.int_point = tip_of(dangling)->position();
  return crossing;
}

// The stretch of the curve from one of its points to the next place where it passes the other.
QELinterval stretch_between(curve const& path, cap_direction direction, QELposition const& from,
                            QELposition const& to) {
  double const start = path.foot_param(from), end = path.foot_param(to), period = path.param_period();
  // With period 10, forward from 8 to 1 gives length 3 and the interval 8 to 11; backward from 1
  // to 8 gives -2 to 1.
  double length = direction == cap_forward ? end - start : start - end;
  if (length < 0.0) length += period;
  return direction == cap_forward ? QELinterval(start, start + length) : QELinterval(start - length, start);
}

// The cap has come onto a face over one smooth edge and is to leave it over another. Prolonged, the two may meet before
// they get to the blend, as where the blended corner of an arm runs into a wide round of its hub. The face then closes
// there, and from there on the faces on either side of it are tangent to each other.
class closing_face {
 public:
  // The constructor only searches, and the sheets stay as they are until close is called. A search
  // that fails leaves seam_ null.
  closing_face(int_state* state, FACE* beyond, curve const& path, cap_direction direction, QELposition const& from,
               QELposition const& reached)
      : state_(state), info_(*state->int_info()), beyond_(beyond), path_(path), direction_(direction), from_(from) {
    std::vector<ENTITY*> const &faces = info_.active_faces.entries(), &sheets = info_.int_sheets.entries();
    auto const own = std::ranges::find(faces, state->face2());
    // The face needs one before it, since the seam runs between that one and the face beyond.
    if (own == faces.end() || own == faces.begin()) return;
    before_ = static_cast<FACE*>(own[-1]);
    sheet_before_ = static_cast<BODY*>(sheets[own - faces.begin() - 1]);
    entry_ = find_prolonged_edge(info_.active_int_sheet(), state->face2(), before_);
    entry_before_ = find_prolonged_edge(sheet_before_, before_, state->face2());
    if (entry_ && entry_before_ && find_corner(reached)) find_seam(reached);
  }

  bool found() const { return seam_ != nullptr; }

  // Closes the face, and goes on with the one beyond it.
  cap_state_ptr close(FACE* following, double tolerance) {
    // Both tips must lie at the corner before join_to_entry and add_seam attach edges to them
    // there.
    for (COEDGE const* side : {entry_, entry_before_}) cut_back(side, corner_);
    COEDGE const* const closing = join_to_entry();
    add_seam(sheet_before_, entry_before_, before_, beyond_);

    BODY* const next_sheet = make_empty_int_sheet();
    info_.int_sheets.push_state(next_sheet, true);
    info_.active_faces.push_state(beyond_, true);
    COEDGE* const there =
        cap_build_smooth_edge_extension(from_, corner_, first_face_of(next_sheet), path_, direction_, nullptr, closing);
    record_sides(there, beyond_, state_->face2(), path_, direction_);
    // The seam stands in the sheets of both faces that it parts, so the two change places here.
    add_seam(next_sheet, there, beyond_, before_);
    return make_handle<int_state>(from_, following, beyond_, &info_, tolerance, state_);
  }

 private:
  bool find_corner(QELposition const& reached) {
    EDGE const* const edge = entry_->edge();
    curve_curve_list const hits = d3_cu_cu_int(*edge->oriented_curve(), edge->param_range(), path_,
                                               stretch_between(path_, direction_, from_, reached));
    // Exactly one meeting counts, and it must lie strictly between the start and the place where
    // the path reaches the blend.
    if (!hits || hits->next || same_point(hits->int_point, from_) || same_point(hits->int_point, reached)) return false;
    corner_ = hits->int_point;
    return true;
  }

  // It runs on between the two edges.
  void find_seam(QELposition const& reached) {
    // The sum of the two unit vectors points between the edges: (1, 0) and (0, 1) give (1, 1). It
    // needs the tip where it stands before close cuts it back.
    QELvector const onwards = normalise(tip_of(entry_)->position() - corner_) + normalise(reached - corner_);
    surf_surf_list const lines =
        int_surf_surf(before_->geometry()->equation(), beyond_->geometry()->equation(), info_.box);
    for (surf_surf_int const& line : records_of(lines)) {
      // The first line through the corner decides. If it does not reach the blend, no other is
      // tried and there is no seam.
      if (!line.cur || !line.cur->test_point_tol(corner_, QELresfit)) continue;
      seam_direction_ = dot(line.cur->point_direction(corner_), onwards) > 0.0 ? cap_forward : cap_backward;
      if (cap_find_closestpt_on_tool(&info_, *line.cur, seam_direction_, corner_, seam_end_))
        seam_ = line.cur->make_copy();
      return;
    }
  }

  COEDGE const* join_to_entry() {
    face_face_int from = crossing_at_tip(state_->coedge()), to = crossing_at_tip(entry_);
    surf_surf_int const line(path_.make_copy());
    COEDGE* const closing =
        cap_build_edge({from_, QELresabs, &from}, {corner_, QELresabs, &to}, first_face_of(info_.active_int_sheet()),
                       &line, 0.0, direction_, info_.end, /*join_end=*/true);
    record_sides(closing, state_->face2(), beyond_, path_, direction_);
    // This edge does not come from cap_build_smooth_edge_extension, which sets the convexity of
    // those it makes, so it is set here.
    closing->edge()->set_convexity(edge_cvty_tangent);
    return closing;
  }

  void add_seam(BODY const* sheet, COEDGE* preceding, FACE* own, FACE* other) const {
    COEDGE* const side = cap_build_smooth_edge_extension(corner_, seam_end_, first_face_of(sheet), *seam_,
                                                         seam_direction_, preceding, nullptr);
    record_sides(side, own, other, *seam_, seam_direction_);
  }

  int_state* state_;
  int_cap_info& info_;
  FACE* beyond_;
  // Held by reference, so the path must outlive this object.
  curve const& path_;
  cap_direction direction_;
  QELposition from_;

  FACE* before_ = nullptr;
  BODY* sheet_before_ = nullptr;
  COEDGE *entry_ = nullptr, *entry_before_ = nullptr;  // Of the face itself, and of the one before.
  QELposition corner_, seam_end_;
  std::unique_ptr<curve> seam_;
  cap_direction seam_direction_ = cap_forward;
};

}  // namespace

bool cap_needs_smooth_edge_extension(face_face_int const* crossing, int_state const* state, COEDGE*& smooth,
                                     COEDGE*& following) {
  smooth = following = nullptr;
  if (state->type() != int_state_on_blank || !crossing->at_vertex()) return false;
  cap_info const& info = *state->info();
  FACE const* const blend_face = face_made_for_edge(*info.open_faces);
  if (!blend_face || springs_of(blend_face).size() < 2) return false;

  COEDGE* const start = info.end == at_start ? crossing->leaving : crossing->entering;
  // One step round the vertex: along the loop, then over to the partner. Null when that leads back
  // to the start, as there is then no further edge to take.
  auto const turn = [&](COEDGE const* from) {
    COEDGE* const reached = cap_partner(along_loop(from, info.end == at_end), info.convex);
    return reached == start ? nullptr : reached;
  };
  COEDGE* const first = turn(start);
  if (!first || !is_smooth_convexity(bl_edge_mid_convex(first->edge()))) return false;
  smooth = first;
  following = turn(smooth);
  // The smooth edge must lie between two edges of the same convexity. Both outputs may be set
  // although the answer is false.
  return following && bl_edge_mid_convex(start->edge()) == bl_edge_mid_convex(following->edge()) &&
         !doubles_back(smooth, start, info.end) && !doubles_back(smooth, following, info.end);
}

std::unique_ptr<curve> cap_extend_smooth_edge(EDGE const* edge, cap_direction direction) {
  curve const& own = edge->geometry()->equation();
  // A curve of another kind needs no extension, only its limits taken off.
  if (!CUR_is_intcurve(own)) return own.unsubset();
  if (int_cur_of<exact_int_cur>(own)) return nullptr;
  std::unique_ptr<curve> longer = own.make_copy();
  QELinterval const range = own.param_range();
  // Prolonged at one end only: a range of 0 to 4 becomes 0 to 6 going forward and -2 to 4 going
  // backward.
  extend_curve(*longer,
               range | range.interpolate(direction == cap_forward ? 1.0 + extension_fraction : -extension_fraction));
  return longer;
}

bool cap_find_closestpt_on_tool(cap_info const* info, curve const& path, cap_direction direction,
                                QELposition const& from, QELposition& reached) {
  if (smooth_caps_reach_all_blend_faces()) {
    // The ball may have rolled on before it comes to the path.
    for (int i = 0; FACE const* const face = info->open_faces->face(i); ++i) {
      // Here the hit must also lie inside the face. The fallback below does not ask for that, and
      // it may write over a point left by this loop.
      if (find_next_hit(face, path, direction, from, reached) && point_in_face(reached, face) == point_inside_face)
        return true;
    }
  }
  return find_next_hit(face_made_for_edge(*info->open_faces), path, direction, from, reached);
}

COEDGE* cap_build_smooth_edge_extension(QELposition const& from, QELposition const& to, FACE* face, curve const& path,
                                        cap_direction direction, COEDGE* preceding, COEDGE const* twin) {
  // The new coedge runs back to the root if it has to lead into the start of the preceding one, or
  // if the twin is FORWARD. Without a preceding coedge a twin must be given, and the new coedge
  // gets the opposite sense to it.
  bool const leads_in = preceding ? preceding->start_pos() == from : twin->sense() == FORWARD;
  VERTEX* const root = preceding ? vertex_at(preceding, leads_in ? at_start : at_end) : new VERTEX(new APOINT(from));
  // The edge starts at the root in either case, so it is reversed when the path is followed
  // against its curve.
  EDGE* const edge = cap_unrecorded_edge(root, new VERTEX(new APOINT(to)), make_curve(path), direction != cap_forward);
  auto* const coedge = new COEDGE(edge, leads_in ? REVERSED : FORWARD);
  auto* const partner = new COEDGE(edge, !coedge->sense(), coedge, coedge);

  if (preceding) {
    COEDGE* const before = leads_in ? preceding->previous() : preceding;
    // The old next coedge is read here, before the second call replaces it. Either way the loop
    // then runs from `before` out to the tip along one side, back along the other, and on to that
    // old next coedge.
    cap_link(leads_in ? coedge : partner, before->next());
    cap_link(before, leads_in ? partner : coedge);
    coedge->set_loop(preceding->loop());
    partner->set_loop(preceding->loop());
    preceding->loop()->set_start(partner);
  } else {
    // With nothing to join on to, the slit makes up a loop of its own, which is given to the face.
    face->set_loop(new LOOP(partner));
    face->loop()->set_face(face);
  }
  cap_make_reachable(edge->start(), edge);
  cap_make_reachable(edge->end(), edge);
  if (extended_smooth_edges_stay_smooth()) edge->set_convexity(edge_cvty_tangent);
  return coedge;
}

bool cap_same_spl_sur(surface const* first, surface const* second) {
  return is_spline(first) && is_spline(second) && spl_sur_of<spl_sur>(*first) == spl_sur_of<spl_sur>(*second);
}

cap_state_ptr cap_continue_over_smooth_edge(int_state* state, face_face_int const* second_end,
                                            QELposition const& end_point, double end_tolerance) {
  COEDGE* smooth = nullptr;
  COEDGE* following = nullptr;
  if (!second_end || !cap_needs_smooth_edge_extension(second_end, state, smooth, following)) return nullptr;

  int_cap_info* const info = state->int_info();
  EDGE const* const edge = smooth->edge();
  // The edge is prolonged away from itself. One that starts at the point goes backward along its
  // curve if its sense is FORWARD and forward if it is reversed; one that ends there goes the
  // other way.
  cap_direction const direction =
      (edge->start_pos() == end_point) == (edge->sense() == FORWARD) ? cap_backward : cap_forward;
  std::unique_ptr<curve> const path = cap_extend_smooth_edge(edge, direction);
  QELposition reached;
  if (!path || !cap_find_closestpt_on_tool(info, *path, direction, end_point, reached)) return nullptr;

  FACE* const beyond = smooth->face() == state->face2() ? face_across(smooth) : smooth->face();
  if (faces_of_smooth_caps_may_close()) {
    closing_face closing(state, beyond, *path, direction, end_point, reached);
    if (closing.found()) return closing.close(following->face(), end_tolerance);
  }
  COEDGE* const here = cap_build_smooth_edge_extension(end_point, reached, first_face_of(info->active_int_sheet()),
                                                       *path, direction, state->coedge(), nullptr);
  record_sides(here, state->face2(), beyond, *path, direction);

  BODY* const next_sheet = make_empty_int_sheet();
  info->int_sheets.push_state(next_sheet, true);
  info->active_faces.push_state(beyond, true);
  // The new sheet has no edge to join yet, so the first copy is passed as the twin and this one
  // gets the opposite sense.
  COEDGE* const there =
      cap_build_smooth_edge_extension(end_point, reached, first_face_of(next_sheet), *path, direction, nullptr, here);
  record_sides(there, beyond, state->face2(), *path, direction);
  // The next state starts from the vertex again, where both copies of the prolonged edge have
  // their root, and not from the blend.
  return make_handle<int_state>(end_point, following->face(), beyond, info, end_tolerance, state);
}

}  // namespace qel
