/*
 * Builds faces of a sheet body from rings of corners and sides, and supplies the topological
 * repairs and positional tests that go with this. build_new_face receives sides that either have a
 * coedge already or are still to be drawn, and passes them to face_builder, which walks round the
 * ring once, extending it from the corner last reached. Faces split off on the way are collected;
 * one is kept and the others are marked for deletion. The sides are written to as well as read, so
 * afterwards they name the coedges of the finished boundary.
 */
#include "blnd/blend_stage1_proto/sheet_primitives.hpp"

#include <algorithm>
#include <cmath>
#include <deque>

#include "blnd/blend_stage1_proto/src/proto_options.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "blnd/blend_util_error/blend_messages.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/linking.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// In fit tolerances: how far the image of a pcurve may lie from its edge before it counts as another curve's.
constexpr double stray_pcurve_factor = 10.0;

// Direction and starting point are ignored: the normals may be opposed, and the radii may differ
// by less than QELresabs. Two full circles can therefore match where plain equality of curves
// would tell them apart.
bool same_circle(curve const& a, curve const& b) {
  if (!CUR_is_ellipse(a) || !CUR_is_ellipse(b)) return false;
  auto const &first = as<ellipse>(a), &second = as<ellipse>(b);
  return first.circular() && second.circular() && same_point(first.centre, second.centre) &&
         biparallel(first.normal, second.normal) &&
         std::fabs(first.major_axis_length() - second.major_axis_length()) < QELresabs;
}

// Two sides only, out along a curve and back along it.
bool collapses_to_curve(std::span<sheet_face_side const> sides) {
  std::vector<COEDGE const*> coedges;
  std::vector<curve const*> curves;
  for (sheet_face_side const& side : sides) {
    if (side.side_coedge) coedges.push_back(side.side_coedge);
    if (side.cur) curves.push_back(side.cur);
  }
  // One side exists already and the other is to be drawn. The existing curve has to be turned
  // round before it can equal the one that closes the ring.
  if (coedges.size() == 1 && curves.size() == 1) {
    std::unique_ptr<curve> const existing = coedges[0]->oriented_curve();
    return existing && existing->negate() == *curves[0];
  }
  // A side with neither coedge nor curve is in neither list, so two curves and a point side can
  // still collapse. Two existing coedges do not.
  return coedges.empty() && curves.size() == 2 &&
         (curves[1]->make_copy()->negate() == *curves[0] || same_circle(*curves[0], *curves[1]));
}

void print_sides(std::span<sheet_face_side const> sides, surface const* blend_surface, FILE* file) {
  for (std::size_t i = 0; i < sides.size(); ++i) {
    sheet_face_side const& side = sides[i];
    if (side.vertex_coedge) {
      debug_items(file, "\n\tvertex ", i, " coed: ", side.vertex_coedge, " i.e. vertex: ", side.vertex_coedge->start());
    } else {
      debug_items(file, "\n\tcorner pos ", i, ": ", side.corner);
    }
    if (side.side_coedge) {
      debug_items(file, "\n\tside ", i, " coed: ", side.side_coedge, " i.e. edge: ", side.side_coedge->edge());
    } else {
      debug_items(file, "\n\tside curve ", i, ": ", or_null(side.cur));
    }
    debug_items(file, "\n\tside pcurve ", i, ": ", side.pcur, "\n\tother side pcurve ", i, ": ", side.other_pcur);
  }
  debug_items(file, "\n\tand blend surface:", or_null(blend_surface));
}

// Draws the boundary of a face into the scaffolding, side by side. Each edge that closes a ring splits a face off, and
// the last of those is the one wanted.
class face_builder {
 public:
  face_builder(std::span<sheet_face_side> sides, surface const* blend_surface, ENTITY_LIST& del_list)
      : sides_(sides), surface_(blend_surface), del_list_(del_list) {}

  // Goes once round from the side that begin_at chose, wrapping by modulo: four sides with a start
  // at 2 are taken as 2, 3, 0, 1. After each step current_ ends at the corner where the following
  // side begins.
  FACE* build(BODY* sheet) {
    std::size_t const start = begin_at(sheet);
    // With a single side the range is empty and the answer is true, which suits a lone closed
    // curve.
    all_in_one_place_ = std::ranges::all_of(sides_.subspan(1), [&](sheet_face_side const& side) {
      return same_point(position_of(side), position_of(sides_[0]));
    });
    for (std::size_t i = start; i < start + sides_.size(); ++i) {
      QEL_TRACE_ITEMS(blend1_module_header, 20, "\n\tthis_ent is ", i % sides_.size(), " coed[this_ent] is ",
                      side(i).side_coedge);
      side(i).side_coedge ? take_over(side(i)) : draw_side(i, i == start);
    }
    return finish();
  }

 private:
  sheet_face_side& side(std::size_t index) const { return sides_[index % sides_.size()]; }
  sheet_face_side& side_before(std::size_t index) const { return side(index + sides_.size() - 1); }

  // A vertex that exists outranks the corner given, so comparisons use the place where the
  // topology really is.
  static QELposition position_of(sheet_face_side const& side) {
    COEDGE const* coedge = side.vertex_coedge ? side.vertex_coedge : side.side_coedge;
    return coedge ? coedge->start()->position() : side.corner;
  }

  // Prefers a corner that already has a coedge, since the one before it then arrives there and can
  // serve as current_. Failing that, minlump puts a single point at corner 0 into the sheet, and
  // its face counts among those made.
  std::size_t begin_at(BODY* sheet) {
    for (std::size_t i = 0; i < sides_.size(); ++i) {
      if (COEDGE const* leaving = sides_[i].vertex_coedge ? sides_[i].vertex_coedge : sides_[i].side_coedge) {
        current_ = leaving->previous();
        return i;
      }
    }
    FACE* face = minlump(sides_[0].corner, sheet)->shell()->face();
    current_ = sides_[0].vertex_coedge = face->loop()->start();
    made_.add(face);
    QEL_TRACE_ITEMS(blend1_module_header, 20, "\n\tminlump made: prev_coed ", current_, " first face made ", face);
    return 0;
  }

  // Nothing is drawn here; the walk merely advances along the existing coedge. A pcurve given for
  // the side replaces the coedge's own, and a cap record found on it is dropped.
  void take_over(sheet_face_side const& side) {
    current_ = side.side_coedge;
    if (side.pcur) current_->set_geometry(side.pcur);
    if (ATT_CAP_INFO* record = find_cap_att(current_)) record->lose();
  }

  void draw_side(std::size_t index, bool first) {
    sheet_face_side &own = side(index), &next = side(index + 1);
    // When all corners are one point, a side with a curve is a closed edge and has to return to
    // the vertex it left.
    if (all_in_one_place_ && own.cur) next.vertex_coedge = own.vertex_coedge;
    COEDGE* target = next.side_coedge ? next.side_coedge : next.vertex_coedge;
    QELposition const from = current_->end()->position(), to = target ? target->start()->position() : next.corner;
    bool const same_vertex = target && target->start() == current_->end();
    QEL_TRACE_ITEMS(blend1_module_header, 20, "\n\tnext_coed ", next.side_coedge, "\tnext_vert ", next.vertex_coedge,
                    "\n\tsame_vertex ", same_vertex, "  same_pos ", same_point(from, to), " single_cl ", has_seam_,
                    "\n\tthis_pos ", from, "\n\tnext_pos ", to);

    // A side that starts and ends at one vertex normally has no length. The exception is a side
    // with a curve once a seam is known or all corners coincide: that is a closed edge and has to
    // be drawn.
    if (same_vertex && !(own.cur && (has_seam_ || all_in_one_place_))) {
      QEL_TRACE_ITEMS(blend1_module_header, 20, "\n\tside ", index % sides_.size(), " (v to v) zero length");
      return;
    }
    if (target) {
      sheet_face_side const& beyond = side(index + 2);
      // The next side has no length if the corner after it names the same vertex coedge. The
      // coedge that truly leaves the vertex is then that of the side beyond, and the new edge must
      // be joined to it.
      if (target == next.vertex_coedge && target == beyond.vertex_coedge && beyond.side_coedge) {
        target = beyond.side_coedge;
      }
      draw_to_vertex(index, target);
    } else if (same_point(from, to)) {
      QEL_TRACE_ITEMS(blend1_module_header, 20, "\n\tside ", index % sides_.size(), " (v to p) zero length");
      // Both corners are one point and share the vertex coedge. record recognises a side of no
      // length by this sharing.
      next.vertex_coedge = own.vertex_coedge;
    } else {
      CURVE* geometry = geometry_for(own);
      record(index, adev(current_, new APOINT(to), geometry, nullptr, pcurve_for(own, geometry), own.other_pcur));
      // Just one edge ends at the new vertex so far, so the partner of the coedge just made is the
      // one that leaves it.
      next.vertex_coedge = current_->partner();
      if (first) look_for_seam(index, from, to);
    }
    QEL_TRACE_ITEMS(blend1_module_header, 20, "\n\tafter adev/aded, prev_coed ", current_);
  }

  static CURVE* geometry_for(sheet_face_side const& side) { return side.cur ? make_curve(*side.cur) : nullptr; }

  // A pcurve given with the side wins. Otherwise, on a spline surface, a curve that has a first
  // pcurve of its own supplies it through the new CURVE; in the remaining cases the result is
  // null.
  PCURVE* pcurve_for(sheet_face_side const& side, CURVE* geometry) const {
    if (side.pcur || !geometry || !is_spline(surface_) || !side.cur->has_pcur(1)) return side.pcur;
    return new PCURVE(geometry, 1);
  }

  void draw_to_vertex(std::size_t index, COEDGE* target) {
    sheet_face_side const& own = side(index);
    FACE* const old_face = current_->face();
    // An edge between two faces joins them and uses up the target's face, so that face is struck
    // off both lists while its pointer is still good. An edge within one face splits it instead,
    // and the part split off is added to made_ below.
    if (FACE* going = target->face(); going != old_face) {
      QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\taded about to delete face ", going);
      made_.remove(going);
      remove_del_att(going, &del_list_);
    }

    // A bare point has a single coedge that follows itself and has no partner. There an unchanged
    // result from aded does not mean that no edge was made, so it has to be recorded all the same.
    bool const from_point = !current_->partner() && current_->next() == current_;
    CURVE* geometry = geometry_for(own);
    COEDGE* coedge = aded(current_, target, geometry, nullptr, pcurve_for(own, geometry), own.other_pcur);
    // Two vertices in one place are fused without an edge.
    if (coedge != current_ || from_point) record(index, coedge);
    if (coedge->face() != old_face) made_.add(coedge->face());
    QEL_TRACE(blend1_module_header, 40, "\n\tafter call to aded, %sface made ",
              coedge->face() != old_face ? "" : "no ");
  }

  void record(std::size_t index, COEDGE* coedge) {
    sheet_face_side &own = side(index), &before = side_before(index);
    // A side of no length just before this one shares its vertex coedge and is moved along with
    // it, so that both corners name the new coedge that leaves the vertex.
    if (before.vertex_coedge == own.vertex_coedge) before.vertex_coedge = coedge;
    current_ = own.side_coedge = own.vertex_coedge = coedge;
  }

  // A later side that runs back between the same two points is the other side of the edge just made.
  void look_for_seam(std::size_t index, QELposition const& from, QELposition const& to) {
    // Take corners A, B, B, A. Side 0 draws A to B. At other = 1 the following corner is B, not A,
    // so the search goes on; at other = 2 the side runs from B to A and receives the partner.
    // Sides 1 and 3 are then closed curves on one vertex each, which has_seam_ lets draw_side
    // draw. With two sides the second would match whatever its curve, so they are left out.
    for (std::size_t other = index + 1; other < index + sides_.size() && sides_.size() > 2; ++other) {
      sheet_face_side &back = side(other), &after = side(other + 1);
      if (!same_point(after.corner, from) || !same_point(back.corner, to)) continue;
      if (back.vertex_coedge || after.vertex_coedge) return;
      back.side_coedge = back.vertex_coedge = current_->partner();
      after.vertex_coedge = current_;
      has_seam_ = true;
      return;
    }
  }

  // When every side was there already, they may bound a face of the scaffolding.
  FACE* face_bounded_by_sides() const {
    ENTITY_LIST coedges;
    for (sheet_face_side const& side : sides_) coedges.add(side.side_coedge);
    if (coedges.empty()) return nullptr;
    FACE* face = static_cast<COEDGE*>(coedges.first())->face();
    // Each coedge must lie on the one face and be followed by another of the list. The sides then
    // make up whole loops and not just a stretch of one.
    for (COEDGE const* coedge : coedges.array<COEDGE>()) {
      if (coedge->face() != face || !coedges.contains(coedge->next())) return nullptr;
    }
    return face;
  }

  FACE* finish() {
    FACE* face = face_bounded_by_sides();
    if (!face && !made_.empty()) face = made_.array<FACE>().back();
    int const count = made_.iteration_count();
    QEL_TRACE(blend1_module_header, 20, "\n\n\tbuild_new_face ending:%d face%s made", count, count == 1 ? "" : "s");
    for (ENTITY* made : made_) {
      if (made != face) add_del_att(made, &del_list_);
      QEL_TRACE_ITEMS(blend1_module_header, 20, "\n\t", made, made == face ? " (kept)" : " (noted for deletion)");
    }
    if (!face) return nullptr;

    // An earlier call may have marked this face as left over, and it would then be deleted with
    // the rest.
    remove_del_att(face, &del_list_);
    if (surface_) {
      face->set_geometry(make_surface(*surface_));
      face->set_sense(FORWARD);
    }
    // A corner is left by its own side or, if that has no length, by the next one that has.
    COEDGE* leaving = nullptr;
    // Goes twice round backwards so that corners near the end can take a coedge from the start of
    // the ring. If of three sides just side 1 has a coedge, i = 4 finds it, and i = 3 and i = 2
    // hand it to sides 0 and 2. A single round would leave side 2 without one.
    for (std::size_t i = 2 * sides_.size(); i-- > 0;) {
      if (side(i).side_coedge) leaving = side(i).side_coedge;
      if (leaving) side(i).vertex_coedge = leaving;
    }
    for (COEDGE* coedge : coedges_of(face)) refit_stray_pcurve(coedge);
    return face;
  }

  std::span<sheet_face_side> sides_;
  surface const* surface_;
  ENTITY_LIST& del_list_;
  // Faces made during the walk, less those that a later edge has used up.
  ENTITY_LIST made_;
  COEDGE* current_ = nullptr;  // Ends at the corner that has been reached.
  bool all_in_one_place_ = false;
  bool has_seam_ = false;
};

// A loop must not start at a coedge that is leaving it, so the start moves on. A coedge alone in
// its loop follows itself and so remains the start, which park_for_deletion relies on.
void unlink_from_ring(COEDGE* coedge) {
  COEDGE* next = coedge->next();
  link_coedges(coedge->previous(), next);
  link_coedges(coedge, coedge);
  if (coedge->loop()->start() == coedge) coedge->loop()->set_start(next);
}

// A coedge cut out of a longer ring gets a loop and face of its own that can be marked. One that
// is still the start of its loop was alone there, so the face it lies on is marked instead.
void park_for_deletion(COEDGE* coedge, ENTITY_LIST* del_list) {
  if (coedge->loop()->start() != coedge) {
    SHELL* shell = coedge->face()->shell();
    add_face(shell, new FACE(new LOOP(coedge)));
  }
  add_del_att(coedge->face(), del_list);
}

// The end meant is that of the coedge: for a REVERSED coedge, at_end is the start of the edge.
void set_vertex(COEDGE const* coedge, blend_end end, VERTEX* vertex) {
  (end == at_end) == (coedge->sense() == FORWARD) ? coedge->edge()->set_end(vertex) : coedge->edge()->set_start(vertex);
}

// For two coedges whose ends match.
bool run_together(COEDGE const* a, COEDGE const* b) {
  EDGE const *own = a->edge(), *other = b->edge();
  std::unique_ptr<curve> const own_path = a->oriented_curve(), other_path = b->oriented_curve();
  // Without limits the perpendicular can also meet the curve outside the edge; t then tells
  // whether the foot lies within it.
  own_path->unlimit();
  other_path->unlimit();
  QELposition const middle = edge_mid_pos(own);
  if (same_point(middle, edge_mid_pos(other))) return true;

  // The two arcs into which a closed curve is cut have their ends and their curve in common.
  bool const distinguish_arcs = halves_of_a_closed_curve_are_told_apart();
  QELposition foot;
  // Say b covers 0 to pi of a circle and a the other half. The middle of a lies on that same
  // circle, so foot and middle agree, but t falls outside 0 to pi and the arcs are told apart.
  double const t = other_path->point_perp(middle, foot, NULL_REF, b->param_range().mid_pt());
  if (same_point(foot, middle) && (!distinguish_arcs || b->param_range() >> t)) return true;
  // Equality of the curves can still settle it, but not for periodic ones when arcs are
  // distinguished, since both arcs have the same curve.
  if (*own_path == other_path->negate() && !(distinguish_arcs && own_path->periodic())) return true;
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\tthat_curve ", *other_path, "\n\tthis_curve ", *own_path);
  return false;
}

// Shifts t into the period that begins at low, then tests a range that includes low but not high.
// With low 1, high 3 and period 4, t = 0.5 becomes 4.5 and is outside, while t = 6 becomes 2 and
// is inside.
bool lies_in_closed_range(surf_surf_int const* intersection, double t) {
  curve const& path = *intersection->cur;
  double const low = intersection->start_term ? intersection->start_param : path.param_range().start_pt();
  double const high = intersection->end_term ? intersection->end_param : path.param_range().end_pt();
  if (double const period = path.param_period(); period > 0.0) t -= period * std::floor((t - low) / period);
  QEL_TRACE(blend1_module_header, 40, "\n\t\tlow %g high %g par %g %s", low, high, t,
            path.periodic() ? "periodic" : "");
  return low <= t && t < high;
}

}  // namespace

FACE* build_new_face(std::span<sheet_face_side> sides, surface const* blend_surface, BODY* sheet,
                     ENTITY_LIST& del_list) {
  if (blend1_module_header.at_least(40)) print_sides(sides, blend_surface, debug_file_ptr);
  // The pcurves given are held until the function returns, by whichever way. A deque constructs
  // each holder in place and does not move it when more are added.
  std::deque<geometry_use<PCURVE>> held;
  for (sheet_face_side const& side : sides) {
    held.emplace_back(side.pcur);
    held.emplace_back(side.other_pcur);
  }
  if (sides.empty()) return nullptr;
  // Tested before anything is drawn, so a ring that encloses no area leaves the sheet as it was.
  if (collapses_to_curve(sides)) {
    QEL_TRACE(blend1_module_header, 10, "\nmake no sheet face (degenerates to a curve)");
    return nullptr;
  }
  return face_builder(sides, blend_surface, del_list).build(sheet);
}

void remove_coedge_from_loop(COEDGE* coedge, ENTITY_LIST* del_list) {
  COEDGE* partner = coedge->partner();
  // At most two coedges may share the edge, each the partner of the other, because just these two
  // are unlinked below.
  if (partner && partner->partner() != coedge) sys_error(BL_MITRE_AWRY);

  EDGE* edge = coedge->edge();
  // This must come before the unlinking, because the search for another edge goes through the
  // neighbours of the coedge in its loop.
  for (VERTEX* vertex : {edge->start(), edge->end()}) {
    if (vertex->edge() == edge) set_new_edge_for_vertex(vertex, nullptr);
  }
  for (COEDGE* each : {coedge, partner}) {
    if (each) unlink_from_ring(each);
  }
  for (COEDGE* each : {coedge, partner}) {
    if (each) park_for_deletion(each, del_list);
  }

  // A vertex that now names another edge stays with the remaining topology, and the removed edge
  // gets a twin at the same place. A vertex that still names this edge found no other and goes
  // with it.
  auto const own_vertex = [&](VERTEX* vertex) {
    if (vertex->edge() == edge) return vertex;
    auto* twin = new VERTEX(new APOINT(vertex->position()));
    twin->set_edge(edge);
    return twin;
  };
  edge->set_start(own_vertex(edge->start()));
  edge->set_end(own_vertex(edge->end()));
}

// The two must meet at one vertex without following each other in a loop; otherwise nothing
// changes and the answer is false. The corner between first and its successor moves to the twin,
// while second stays on the old vertex.
bool split_vertex(COEDGE* first, COEDGE* second) {
  if (!first || !second || first->end() != second->start() || first->next() == second) return false;
  VERTEX* shared = first->end();
  // The old vertex must not go on naming an edge that is about to leave it, so second's edge takes
  // its place.
  if (shared->edge_linked(first->edge())) {
    shared->delete_edge(first->edge());
    shared->add_edge(second->edge());
  }
  VERTEX* twin = vertex_like(shared);
  twin->set_edge(first->edge());
  set_vertex(first, at_end, twin);
  set_vertex(first->next(), at_start, twin);
  return true;
}

// The two have to run in opposite directions, so the start of each is matched with the end of the
// other. Curves are checked for first because run_together uses them unasked.
bool coinc(COEDGE const* a, COEDGE const* b) {
  bool const coincident = a->edge()->geometry() && b->edge()->geometry() &&
                          same_vertex_position(a->start(), b->end()) && same_vertex_position(a->end(), b->start()) &&
                          run_together(a, b);
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\ncoedge ", a, coincident ? "" : " not", " coincident with coedge ", b);
  return coincident;
}

bool same_vertex_position(VERTEX const* a, VERTEX const* b) {
  // Half of QELresabs from either vertex adds up to QELresabs for two plain ones. A tolerant
  // vertex of 3 QELresabs against a plain one gives 3.5.
  auto const reach = [](VERTEX const* vertex) {
    return is_TVERTEX(vertex) && sheet_vertices_match_within_their_tolerance()
               ? std::max(vertex->get_tolerance(), 0.5 * QELresabs)
               : 0.5 * QELresabs;
  };
  return same_point(a->position(), b->position(), reach(a) + reach(b));
}

bool in_range(surf_surf_int const* intersection, QELposition const& pos, QELparameter t) {
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\tin_range called for par ", t, " and pos ", pos);
  auto const at = [&](surf_surf_term_ptr const& term, char const* name) {
    if (!term || !same_point(term->term_pos, pos)) return false;
    QEL_TRACE(blend1_module_header, 40, "\n\t\tat %s term.", name);
    return true;
  };
  // A position at a terminator counts as inside whatever t is. On a curve that is not closed, t is
  // not examined at all and the answer is true.
  bool const inside = at(intersection->start_term, "start") || at(intersection->end_term, "end") ||
                      !intersection->cur->closed() || lies_in_closed_range(intersection, t);
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\tin_range returning ", inside);
  return inside;
}

// The first match in list order wins, and the edge the vertex names already is passed over. The
// result is null if no other edge ends there.
EDGE* find_new_edge_for_vertex(VERTEX const* vertex, ENTITY_LIST const& edges) {
  for (EDGE* edge : edges.array<EDGE>()) {
    if (edge != vertex->edge() && ends_at(edge, vertex)) return edge;
  }
  return nullptr;
}

EDGE* find_new_edge_for_vertex(VERTEX const* vertex, ENTITY const* owner) {
  return find_new_edge_for_vertex(vertex, ENTITY_LIST(edges_of(owner)));
}

// The search widens from the neighbours in the loop to the whole loop, then to the owner of the
// coedge, and last to the fallback. If nothing is found the vertex keeps the edge it had.
void set_new_edge_for_vertex(VERTEX* vertex, EDGE* fallback) {
  EDGE* found = nullptr;
  if (COEDGE const* coedge = vertex->edge() ? vertex->edge()->coedge() : nullptr) {
    found = find_new_edge_for_vertex(vertex, ENTITY_LIST{coedge->previous()->edge(), coedge->next()->edge()});
    if (!found && coedge->loop()) found = find_new_edge_for_vertex(vertex, coedge->loop());
    if (!found && coedge->loop()) found = find_new_edge_for_vertex(vertex, get_owner(coedge));
  }
  if (!found) found = find_new_edge_for_vertex(vertex, ENTITY_LIST{fallback});
  if (found) vertex->set_edge(found);
}

void refit_stray_pcurve(COEDGE* coedge) {
  FACE const* face = coedge->face();
  if (!coedge->geometry() || !coedge->edge()->geometry() || !face->geometry()) return;
  pcurve const image = coedge->geometry()->equation();
  double const tolerance = stray_pcurve_factor * std::max(QELresfit, coedge->get_tolerance());
  // Image and edge are compared at the same parameter, so a pcurve that follows the right path at
  // another pace also counts as stray. With a coedge tolerance of 0.01, if that exceeds QELresfit,
  // each sample may be off by 0.1.
  auto const fits_at = [&](double fraction) {
    double const t = coedge->param_range().interpolate(fraction);
    return same_point(face->geometry()->equation().eval_position(image.eval_position(t)), coedge_param_pos(coedge, t),
                      tolerance);
  };
  if (!image.undefined() && fits_at(0.0) && fits_at(0.5) && fits_at(1.0)) return;
  coedge->set_geometry(nullptr);
  sg_add_pcurve_to_coedge(coedge);
}

}  // namespace qel
