// One would go round each vertex by the directions in which its edges leave, and link each edge that arrives to the
// next. But edges may leave tangentially to each other, a face may turn about an apex, and one with thousands of loops
// must not be walked for each small cut.
#include "kernel/boolean/face_splitting.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <tuple>
#include <unordered_map>
#include <unordered_set>

#include "kernel/base/maths.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/boolean/face_crossings.hpp"
#include "kernel/boolean/src/contact.hpp"
#include "kernel/boolean/src/ring_regions.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/boxed_loops.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

// Edges that leave a vertex tangentially part later on, so they are put in order where they cross a small circle round
// it. Its radius is this fraction of the shortest of them.
constexpr double circle_fraction = 0.05;
// The upper bound on the corrections in chord_of_length(). Each of them rescales the fraction as
// if the chord grew in proportion to it, which is nearly so close to the vertex.
constexpr int circle_iterations = 6;

bool has_curve(COEDGE const* coedge) { return coedge->edge()->geometry() != nullptr; }
// Such a coedge marks an apex, say, and shows no direction, so gather_spokes() and open_loop()
// treat it apart.
bool is_point(COEDGE const* coedge) { return !has_curve(coedge) && coedge->start() == coedge->end(); }

// One end of a coedge at a vertex.
struct spoke {
  COEDGE* coedge;
  bool leaves;
  double angle = 0.0;

  // The coedge whose curve shows the way.
  COEDGE const* guide() const {
    // An edge without a curve has no direction of its own, so the walk goes away from the vertex
    // until it meets one that has: forwards from a coedge that leaves, backwards from one that
    // arrives. The bound ends the walk in a ring without any curve.
    COEDGE const* found = coedge;
    for (int i = 0; i < max_degenerate_run && !has_curve(found); ++i)
      found = leaves ? found->next() : found->previous();
    return found;
  }

  QELposition point_at(double fraction) const {
    // Fraction 0 is at the vertex whichever way the coedge runs: for one that arrives, 0.05 is
    // evaluated at 0.95 of its range.
    COEDGE const* const along = guide();
    return coedge_param_pos(along, along->param_range().interpolate(leaves ? fraction : 1.0 - fraction));
  }

  QELvector chord_of_length(double length) const {
    QELposition const origin = point_at(0.0);
    // For a length of 1, a first chord of 2 takes the fraction from 0.05 to 0.025, and so on. The
    // cap of 0.5 keeps the point from passing the middle of the range, after which a closed edge
    // comes back to its vertex. A chord of length zero ends the loop before anything is divided by
    // it.
    double fraction = circle_fraction;
    QELvector chord = point_at(fraction) - origin;
    for (int i = 0; i < circle_iterations && chord.len() > 0.0; ++i) {
      fraction = std::min(fraction * length / chord.len(), 0.5);
      chord = point_at(fraction) - origin;
    }
    return chord;
  }

  bool is_other_side_of(spoke const& other) const {
    // The coedges must differ too: the one coedge of a closed edge both leaves and arrives at its
    // vertex, and may well go on to itself.
    return guide()->edge() == other.guide()->edge() && guide() != other.guide();
  }
};

// The direction about which the face turns round a point, be it an apex.
QELunit_vector axis_at(FACE const* face, QELposition const& point, std::span<QELvector const> chords) {
  // The normals are taken at the ends of the chords and not at the point itself, because at an
  // apex the surface has no single normal.
  QELvector mean;
  for (QELvector const& chord : chords) mean += sg_get_face_normal(face, point + chord);
  surface const& shape = face->geometry()->equation();
  QELunit_vector axis = normalise(mean);
  if (SUR_is_cone(shape)) {
    auto const& pointed = as<cone>(shape);
    if (!pointed.cylinder() && pointed.get_apex() == point) axis = pointed.base.normal;
  } else if (SUR_is_torus(shape)) {
    auto const& ring = as<torus>(shape);
    if (perpendicular_part(point - ring.centre, ring.normal).is_zero()) axis = ring.normal;
  }
  // What counts as clockwise depends on the sign, and an axis taken from the surface may point
  // against the face's normals.
  return dot(axis, mean) < 0.0 ? -axis : axis;
}

void measure_angles(FACE const* face, VERTEX const* vertex, std::vector<spoke>& spokes) {
  // All chords are brought to the shortest of the first estimates, so that edges with a common
  // tangent are compared at about the same distance from the vertex.
  double radius = d3_large_value;
  for (spoke const& each : spokes)
    radius = std::min(radius, distance(each.point_at(0.0), each.point_at(circle_fraction)));
  std::vector<QELvector> chords;
  for (spoke const& each : spokes) chords.push_back(each.chord_of_length(radius));
  QELunit_vector const axis = axis_at(face, vertex->position(), chords);
  QELunit_vector const x = any_perpendicular(axis);
  // Angles grow anticlockwise when the axis points at the viewer. Just their differences matter,
  // so x may be any perpendicular.
  QELvector const y = cross(axis, x);
  for (std::size_t i = 0; i < spokes.size(); ++i) spokes[i].angle = std::atan2(dot(chords[i], y), dot(chords[i], x));
}

// The face is on the left, so each coedge that arrives goes on along the first that leaves clockwise from it.
void link_round(FACE const* face, VERTEX const* vertex, std::vector<spoke>& spokes) {
  // A drawn edge that ends here gives two spokes, and an old loop that passes gives two more. With
  // up to four there are at most two ways to go on, and one of them is ruled out without
  // measuring: the way back along the same edge, or the way from old to old past the new edge.
  bool const has_choice = spokes.size() > 4;
  if (has_choice) measure_angles(face, vertex, spokes);
  std::vector<std::pair<COEDGE*, COEDGE*>> links;
  for (spoke const& arriving : spokes) {
    if (arriving.leaves) continue;
    auto const turn_to = [&](spoke const& leaving) {
      if (!leaving.leaves) return d3_large_value;
      // More than any turn, which is at most one full circle, so going back along the same edge is
      // the last resort. It is taken where a drawn edge ends alone inside the face.
      if (leaving.is_other_side_of(arriving)) return 2.0 * QEL_TWO_PI;
      if (!has_choice) return leaving.coedge->loop() && arriving.coedge->loop() ? QEL_TWO_PI : 0.0;
      // An arrival at 1.0 turns by 0.75 to a departure at 0.25, and by about 5.28 to one at 2.0.
      // Equal angles count as a full circle.
      double const turn = arriving.angle - leaving.angle;
      return turn > 0.0 ? turn : turn + QEL_TWO_PI;
    };
    COEDGE* const next = std::ranges::min_element(spokes, {}, turn_to)->coedge;
    // Two arrivals that go on along the same coedge would leave another without a predecessor, and
    // the rings could not be traced.
    if (std::ranges::count(links, next, &std::pair<COEDGE*, COEDGE*>::second) > 0) sys_error(BOOL_BAD_LOOPS);
    links.emplace_back(arriving.coedge, next);
  }
  if (2 * links.size() != spokes.size()) sys_error(BOOL_BAD_LOOPS);
  // Links are set after all of this vertex have been chosen, because guide() follows next() and
  // previous() while the choice is made.
  for (auto const& [from, to] : links) {
    from->set_next(to);
    to->set_previous(from);
  }
}

// Cuts one face along edges that already have their two coedges. It opens the old loops that the
// edges touch, links all coedges anew at the touched vertices, traces the rings that result and
// hands them out to pieces by region. The members carry state from one step to the next, so an
// object serves for one call of split().
class face_splitter {
 public:
  face_splitter(FACE* face, std::span<EDGE* const> edges) : face_(face) {
    for (EDGE const* edge : edges) {
      for (COEDGE* coedge : coedges_of(edge)) drawn_.push_back(coedge);
    }
  }

  std::vector<FACE*> split(piece_rating const& rating) {
    gather_spokes();
    for (int i = 0; i < vertices_.count(); ++i) link_round(face_, static_cast<VERTEX*>(vertices_[i]), spokes_[i]);
    list_rings();
    // Each region is a set of indices into rings_, so that list must not be reordered from here
    // on.
    std::vector<region> regions = regions_of_rings(face_, rings_);
    put_best_first(regions, rating);

    std::vector<FACE*> pieces;
    for (region const& bounds : regions) {
      // The first region keeps the given FACE, with whatever refers to it; the others get new
      // ones.
      pieces.push_back(pieces.empty() ? face_ : new_piece());
      give_loops(pieces.back(), bounds);
    }
    // These are the opened loops that no ring has taken over. Pcurves and attributes follow once
    // the coedges have their loops and the loops their pieces.
    for (LOOP* loop : spare_loops_) loop->lose();
    for (COEDGE* coedge : drawn_) sg_add_pcurve_to_coedge(coedge);
    for (FACE* piece : std::span(pieces).subspan(1)) split_attrib(face_, piece);
    return pieces;
  }

 private:
  void gather_spokes() {
    // The two coedges of an edge run opposite ways, so their starts cover both its ends.
    for (COEDGE* coedge : drawn_) vertices_.add(coedge->start());
    spokes_.resize(vertices_.count());
    // Drawn coedges are entered before any old ones: remove_apex_loop() takes the front spoke of a
    // vertex to be a drawn one.
    for (COEDGE* coedge : drawn_) {
      spokes_[vertices_.lookup(coedge->start())].push_back({coedge, true});
      spokes_[vertices_.lookup(coedge->end())].push_back({coedge, false});
    }
    // The box narrows the search to coedges near the touched vertices; a loop counts as reached if
    // one of its coedges starts at such a vertex.
    QELbox ends;
    for (ENTITY const* vertex : vertices_) ends |= get_entity_box(vertex);
    many_loops_ = many_loops_of(face_);
    for (COEDGE const* coedge : coedges_near(face_, [&](QELbox const& box) { return box && ends; })) {
      if (vertices_.contains(coedge->start())) reached_.add(coedge->loop());
    }
    if (!many_loops_) old_loops_ = loops_of(face_);
    for (LOOP* loop : reached_.array<LOOP>()) {
      if (loop->start()->next() == loop->start() && is_point(loop->start())) {
        remove_apex_loop(loop);
      } else {
        open_loop(loop);
      }
    }
  }

  // The loops that the cut has left alone come first. Of very many, those beyond its box go by one of them.
  void list_rings() {
    std::vector<face_ring> const changed = traced_rings();
    if (!many_loops_) {
      for (LOOP* loop : old_loops_) {
        if (!reached_.contains(loop)) rings_.push_back({{}, loop});
      }
    } else {
      QELbox cut;
      for (face_ring const& ring : changed) {
        for (COEDGE const* coedge : ring.coedges) cut |= get_edge_box(coedge->edge());
      }
      boxed_loops const& all = *many_loops_;
      all.for_near([&](QELbox const& box) { return box && cut; },
                   [&](boxed_loop const& each, std::size_t place) {
                     near_.push_back(static_cast<int>(place));
                     if (!reached_.contains(each.loop)) rings_.push_back({{}, each.loop, &each.box});
                   });
      // The first place missing from near_ stands for all that are missing: near places 0, 1 and 3
      // of ten give place 2, standing for seven. This needs near_ in ascending order. If all loops
      // are near, far_ring_ stays -1 and matches no ring.
      int far = 0;
      while (far < std::ssize(near_) && near_[far] == far) ++far;
      if (far < static_cast<int>(all.count())) {
        far_ring_ = static_cast<int>(rings_.size());
        rings_.push_back({{}, all[far].loop, &all[far].box, static_cast<int>(all.count() - near_.size())});
      }
    }
    rings_.insert(rings_.end(), changed.begin(), changed.end());
  }

  void open_loop(LOOP* loop) {
    spare_loops_.push_back(loop);
    for (COEDGE* coedge : coedges_of(loop)) {
      opened_.push_back(coedge);
      int const index = vertices_.lookup(coedge->start());
      // A point coedge adds no spokes of its own. The coedge after it starts at the same vertex
      // and enters it as the one that arrives, so it stays linked behind its predecessor and
      // guide() looks back through it.
      if (index < 0 || is_point(coedge)) continue;
      spokes_[index].push_back({coedge, true});
      spokes_[index].push_back({coedge->previous(), false});
    }
  }

  // The new edges mark the apex from now on.
  void remove_apex_loop(LOOP* loop) {
    COEDGE* const coedge = loop->start();
    VERTEX* const apex = coedge->start();
    apex->delete_edge(coedge->edge());
    // The vertex must go on recording an edge after its point edge is gone, or there would be no
    // way from it to the edges that remain.
    if (!apex->edge()) apex->set_edge(spokes_[vertices_.lookup(apex)].front().coedge->edge());
    coedge->edge()->lose();
    coedge->lose();
    spare_loops_.push_back(loop);
  }

  std::vector<face_ring> traced_rings() const {
    std::vector<face_ring> rings;
    std::unordered_set<COEDGE const*> traced;
    // Old coedges come first, so a ring that has any is traced from one of them. loop_for() looks
    // at the front coedge's loop to find one to use again.
    for (std::vector<COEDGE*> const* starts : {&opened_, &drawn_}) {
      for (COEDGE const* start : *starts) {
        if (traced.contains(start)) continue;
        rings.push_back({ring_of(start), nullptr});
        traced.insert(rings.back().coedges.begin(), rings.back().coedges.end());
      }
    }
    return rings;
  }

  void put_best_first(std::vector<region>& regions, piece_rating const& rating) const {
    auto const merit = [&](region const& bounds) {
      int best = std::numeric_limits<int>::min();
      std::size_t old_coedges = 0;
      for (int const index : bounds) {
        if (rings_[index].intact_loop) old_coedges += rings_[index].stands_for;
        for (COEDGE const* coedge : rings_[index].coedges) {
          // A coedge that has a loop is an old one. This holds until loop_for() gives the drawn
          // ones theirs, so the merits must be taken before any loops are handed out.
          if (coedge->loop()) {
            ++old_coedges;
          } else if (rating) {
            best = std::max(best, rating(coedge));
          }
        }
      }
      // The rating decides and the number of old coedges breaks ties. Without a rating all regions
      // share the lowest value, so the one with the most old coedges keeps the face.
      return std::pair(best, old_coedges);
    };
    std::vector<std::pair<int, std::size_t>> merits;
    for (region const& bounds : regions) merits.push_back(merit(bounds));
    std::swap(regions.front(), regions[std::ranges::max_element(merits) - merits.begin()]);
  }

  FACE* new_piece() const {
    auto* const piece = new FACE(nullptr, nullptr, face_->geometry(), face_->sense());
    piece->set_sides(face_->sides());
    piece->set_cont(face_->cont());
    if (face_->shell()) add_face(face_->shell(), piece);
    return piece;
  }

  LOOP* loop_for(face_ring const& ring) {
    if (ring.intact_loop) return ring.intact_loop;
    // When a loop falls into two rings, both may start with its coedges. The first to come takes
    // the loop and strikes it off the spare ones, and the second gets a new one.
    auto const spare = std::ranges::find(spare_loops_, ring.coedges.front()->loop());
    LOOP* loop = nullptr;
    if (spare != spare_loops_.end()) {
      loop = *spare;
      spare_loops_.erase(spare);
    } else {
      loop = new LOOP();
    }
    loop->set_start(ring.coedges.front());
    for (COEDGE* coedge : ring.coedges) coedge->set_loop(loop);
    return loop;
  }

  // In the order that they had, with the new ones at the end. Loops that stay where they were are not touched, so that
  // a small cut in a large face is a small change.
  void give_loops(FACE* piece, region const& bounds) {
    LOOP *first = nullptr, *last = nullptr;
    bool const holds_far = std::ranges::find(bounds, far_ring_) != bounds.end();
    if (holds_far) {
      // Far loops have no rings of their own, so the old list is kept as a whole and just the near
      // loops that do not stay are taken out. The changed rings are then added behind it.
      ENTITY_LIST staying;
      for (int const index : bounds) staying.add(rings_[index].intact_loop);
      std::tie(first, last) = close_gaps(staying);
      for (LOOP* loop = first; loop && piece != face_; loop = loop->next()) loop->set_face(piece);
    }
    for (int const index : bounds) {
      if (holds_far && rings_[index].intact_loop) continue;
      LOOP* const loop = loop_for(rings_[index]);
      if (loop->face() != piece) loop->set_face(piece);
      if (last && last->next() != loop) last->set_next(loop);
      if (!first) first = loop;
      last = loop;
    }
    // The last loop may still link to one that has gone to another piece.
    if (last->next()) last->set_next(nullptr);
    piece->set_loop(first);
  }

  // Links past those of many loops that have changed or go to another piece. Answers the ends of the list that is left.
  std::pair<LOOP*, LOOP*> close_gaps(ENTITY_LIST const& staying) const {
    int const count = static_cast<int>(many_loops_->count());
    auto const loop_at = [&](int i) { return i >= 0 && i < count ? (*many_loops_)[i].loop : nullptr; };
    LOOP *first = loop_at(0), *last = loop_at(count - 1);
    for (auto near = near_.begin(); near != near_.end(); ++near) {
      if (staying.contains(loop_at(*near))) continue;
      // Neighbours that go are passed over with one link: if places 2 and 3 go, loop 1 is linked
      // to loop 4. If the run includes place 0, the list begins after it instead. This needs the
      // places to follow the order of the face's loops.
      LOOP* const before = loop_at(*near - 1);
      auto const goes_too = [&] {
        return near + 1 != near_.end() && near[1] == *near + 1 && !staying.contains(loop_at(near[1]));
      };
      while (goes_too()) ++near;
      LOOP* const after = loop_at(*near + 1);
      if (before) before->set_next(after);
      if (!before) first = after;
      if (!after) last = before;
    }
    return {first, last};
  }

  FACE* face_;
  // Both coedges of each given edge, without a loop until loop_for() sets it.
  std::vector<COEDGE*> drawn_;
  std::vector<COEDGE*> opened_;
  ENTITY_LIST vertices_;
  std::vector<std::vector<spoke>> spokes_;  // by vertex
  std::vector<LOOP*> old_loops_;            // unless they are many
  std::shared_ptr<boxed_loops const> many_loops_;
  ENTITY_LIST reached_;    // The old loops that the cut meets.
  std::vector<int> near_;  // Of many, the places of those that meet the cut's box.
  int far_ring_ = -1;      // The ring that stands for all others.
  std::vector<face_ring> rings_;
  // Loops that were emptied: loop_for() uses them again and split() loses the rest.
  std::vector<LOOP*> spare_loops_;
};

}  // namespace

EDGE* make_edge_to_draw(VERTEX* start, VERTEX* end, CURVE* geometry, relative_sense sense, QELinterval const& range) {
  // The constructor displaces the edge that a vertex records, which may be the only way to one of its fans.
  EDGE* const recorded[] = {start->edge(), end->edge()};
  auto* const edge = new EDGE(start, end, geometry, sense, edge_cvty_unknown, range);
  if (recorded[0]) start->replace_edge(edge, recorded[0]);
  if (recorded[1]) end->replace_edge(edge, recorded[1]);
  auto* const forward = new COEDGE(edge, FORWARD);
  auto* const backward = new COEDGE(edge, REVERSED);
  // The coedges are partners but have no loop, next or previous yet; split_face_along() sees to
  // those.
  forward->set_partner(backward);
  backward->set_partner(forward);
  return edge;
}

std::vector<FACE*> split_face_along(FACE* face, std::span<EDGE* const> edges, piece_rating const& rating) {
  if (edges.empty()) return {face};
  return face_splitter(face, edges).split(rating);
}

VERTEX* boundary_vertex_at(FACE const* face, QELposition const& point) {
  for (VERTEX* vertex : vertices_of(face)) {
    if (same_point(vertex->position(), point, reach_of(vertex))) return vertex;
  }
  // No vertex is near enough, so a new one splits the first edge within reach. If there is none,
  // the vertex is returned without an edge, to lie inside the face.
  auto* const vertex = new VERTEX(new APOINT(point));
  for (EDGE* edge : edges_of(face)) {
    if (!edge->geometry() || closest_point_on_edge(edge, point).distance > reach_of(edge)) continue;
    sg_split_edge_at_vertex(edge, vertex);
    break;
  }
  return vertex;
}

std::vector<QELinterval> stretches_inside(FACE const* face, surf_surf_int const& line) {
  curve const& path = *line.cur;
  QELinterval const range = path.param_range();
  std::vector<double> cuts;
  face_face_list const crossings = trim_line_to_face(face, line);
  for (face_face_int const& crossing : records_of(crossings)) cuts.push_back(crossing.param);
  if (path.periodic()) {
    // Crossings at 1 and 3 with a period of 6 become 1, 1, 3 and 7, so the stretch from 3 to 7
    // runs across the seam. A closed line without crossings gives one stretch all round.
    cuts.push_back(cuts.empty() ? range.start_pt() : cuts.front());
    cuts.push_back(cuts.back() + range.length());
  } else if (range.finite()) {
    cuts.insert(cuts.end(), {range.start_pt(), range.end_pt()});
  }
  std::ranges::sort(cuts);

  std::vector<QELinterval> inside;
  for (std::size_t i = 1; i < cuts.size(); ++i) {
    QELinterval const stretch(cuts[i - 1], cuts[i]);
    QELposition const sample = path.eval_position(stretch.interpolate(sample_fraction));
    // A sample that coincides with the end shows a stretch without length, such as the one between
    // two equal cuts.
    if (sample != path.eval_position(cuts[i]) && point_in_face(sample, face) == point_inside_face)
      inside.push_back(stretch);
  }
  return inside;
}

std::vector<FACE*> sg_split_face_at_percent(FACE* face, bool split_u, double fraction) {
  QELpar_box extent;
  if (!sg_get_face_par_box(face, extent)) return {face};
  return sg_split_face_at_param(face, split_u, extent.range(split_u ? u_direction : v_direction).interpolate(fraction));
}

std::vector<FACE*> sg_split_face_at_param(FACE* face, bool split_u, double param) {
  // To split in u is to draw the line that runs in v at this value of u.
  surf_surf_int const line(face->geometry()->equation().param_line(split_u ? v_direction : u_direction, param));
  if (!line.cur) return {face};

  geometry_use const shared(make_curve(*line.cur));
  std::vector<VERTEX*> vertices;
  auto const vertex_at = [&](double t) {
    QELposition const point = line.cur->eval_position(t);
    // Stretches that meet, and a closed one with itself, must share a vertex. One that lies inside
    // the face is not yet on its boundary, so boundary_vertex_at() would not find it a second
    // time.
    auto const known = std::ranges::find(vertices, point, &VERTEX::position);
    return known != vertices.end() ? *known : vertices.emplace_back(boundary_vertex_at(face, point));
  };
  std::vector<EDGE*> edges;
  for (QELinterval const& stretch : stretches_inside(face, line)) {
    VERTEX* const start = vertex_at(stretch.start_pt());
    edges.push_back(make_edge_to_draw(start, vertex_at(stretch.end_pt()), shared.get(), FORWARD, stretch));
  }
  return split_face_along(face, edges);
}

}  // namespace qel
