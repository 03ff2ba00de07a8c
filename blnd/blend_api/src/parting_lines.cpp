/*
 * Works out, in a plane beside two blended edges, the line along which their blends meet near a
 * shared corner, and tests whether a hole or a boss stands in its way. Each straight edge is
 * reduced to an inward direction and the width of its blend, and the two strips are intersected to
 * find where they part. Curved edges fall back on the contact point at the end of the blend.
 * Points along the resulting lines are then tested against the face and its nearest border.
 */
#include "blnd/blend_api/src/parting_lines.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>
#include <vector>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/loop_kinds.hpp"

namespace qel {

namespace {

// A blended edge that ends in a corner, as seen in a plane beside it.
struct side_of_corner {
  QELunit_vector inward;
  double width;  // of the strip that the blend takes up
};

// Takes the width from the contact point at the middle of the edge. Gives nothing for an edge that
// is curved, is not beside this face or has no contacts.
std::optional<side_of_corner> side_in(FACE const* land, EDGE const* edge) {
  COEDGE const* const side = edge->coedge(land);
  if (!side || !is_linear_edge(edge)) return std::nullopt;
  std::optional<left_and_right<QELposition>> const contacts = contacts_of_blend(edge, edge->curve_range().mid_pt());
  if (!contacts) return std::nullopt;
  // The contacts are ordered by the sides of the edge, so the coedge on this face tells which of
  // the two lies here.
  QELposition const& contact = side_coedge(edge, left_side) == side ? contacts->left : contacts->right;
  QELunit_vector const inward = normalise(cross(coedge_mid_norm(side), coedge_mid_dir(side)));
  return side_of_corner{inward, dot(contact - edge_mid_pos(edge), inward)};
}

// Where the two blends part on the plane, unless they run on in one line.
std::optional<QELposition> parting_place(QELposition const& corner, side_of_corner const& one,
                                         side_of_corner const& other) {
  // Solves for the point that lies one width in from each edge. With inward directions at 60
  // degrees and both widths 3, `along` is 0.5 and `square` 0.75, which gives 2 along each
  // direction; seen along either one, that is 2 + 1 = 3.
  double const along = dot(one.inward, other.inward), square = 1.0 - along * along;
  // Parallel edges have no single point in common, and the division below would fail.
  if (square < QELresnor) return std::nullopt;
  return corner + ((one.width - along * other.width) / square) * one.inward +
         ((other.width - along * one.width) / square) * other.inward;
}

// Where the blend ends on the plane beside its edge, at the corner.
std::optional<QELposition> end_beside(FACE const* land, EDGE const* edge, VERTEX const* corner) {
  COEDGE const* const side = edge->coedge(land);
  curve const& path = edge->geometry()->equation();
  QELinterval const range = edge->curve_range();
  // The parameters follow the curve and not the corner, so the end is found by its position. The
  // corner must be an end of the edge.
  bool const at_low_end = same_point(path.eval_position(range.start_pt()), corner->position(), QELresfit);
  std::optional<left_and_right<QELposition>> const contacts =
      side ? contacts_of_blend(edge, at_low_end ? range.start_pt() : range.end_pt()) : std::nullopt;
  if (!contacts) return std::nullopt;
  return side_coedge(edge, left_side) == side ? contacts->left : contacts->right;
}

struct meeting_line {
  QELposition from, to;
};

// Round a corner that is too tight for them, the blends of the edges on both sides meet behind that of its arc.
std::optional<meeting_line> line_behind(FACE const* land, VERTEX const* corner, EDGE const* edge, EDGE const* arc) {
  // The arc has to lie beside this face, which meet_in_a_hole checks before it comes here.
  COEDGE const* const side = arc->coedge(land);
  bool const is_ahead = side->start() == corner;
  COEDGE const* const beyond = is_ahead ? side->next() : side->previous();
  auto const one = side_in(land, edge);
  auto second = side_in(land, beyond->edge());
  if (!one || !second) return std::nullopt;
  // Measures the second width from the corner, though its edge starts at the other end of the arc.
  // If a quarter arc of radius 1 turns a right-angled corner of the outline, the shift is -1 and a
  // width of 3 becomes 2.
  second->width += dot((is_ahead ? side->end() : side->start())->position() - corner->position(), second->inward);
  std::optional<QELposition> const parting = parting_place(corner->position(), *one, *second);
  return parting ? std::optional(meeting_line{edge_mid_pos(arc), *parting}) : std::nullopt;
}

std::vector<meeting_line> meeting_lines_on(FACE const* land, VERTEX const* corner, EDGE const* edge,
                                           EDGE const* other) {
  auto const one = side_in(land, edge), second = side_in(land, other);
  // Two straight edges in one line give no point here, and so no line from the corner. The end of
  // the first blend is used only if one of the edges has no straight strip.
  std::optional<QELposition> const parting =
      one && second ? parting_place(corner->position(), *one, *second) : end_beside(land, edge, corner);
  std::vector<meeting_line> lines;
  if (parting) lines.push_back({corner->position(), *parting});
  // The second line is sought only for a curved edge with no finite reach.
  if (is_linear_edge(other) || std::isfinite(reach_of_blend(other))) return lines;
  if (auto const behind = line_behind(land, corner, edge, other)) lines.push_back(*behind);
  return lines;
}

// Whether the blend ends beyond the land all along its edge. Then it rests on the land's far edge, as on the mouth of a
// stepped pocket.
bool is_narrower_than_blend(FACE const* land, EDGE const* edge) {
  COEDGE const* const side = edge->coedge(land);
  // The samples keep off both ends of the edge. A single contact that is missing or lies on the
  // land is enough to say no.
  return side && std::ranges::all_of(std::array{0.02, 0.25, 0.5, 0.75, 0.98}, [&](double part) {
           std::optional<left_and_right<QELposition>> const contacts =
               contacts_of_blend(edge, edge->curve_range().interpolate(part));
           return contacts && point_in_face(side_coedge(edge, left_side) == side ? contacts->left : contacts->right,
                                            land) == point_outside_face;
         });
}

}  // namespace

std::optional<QELposition> parting_place(FACE const* land, VERTEX const* corner, EDGE const* one, EDGE const* other) {
  auto const first = side_in(land, one), second = side_in(land, other);
  return first && second ? parting_place(corner->position(), *first, *second) : std::nullopt;
}

// A place beyond the outer border is outside the face as well, so the nearest edge decides: it
// must belong to a hole loop and have the convexity asked for, convex for a hole and concave for a
// boss.
bool lies_in_hole(QELposition const& place, FACE const* land, edge_convexity_class rims) {
  if (point_in_face(place, land) != point_outside_face) return false;
  COEDGE const* nearest = nullptr;
  double least = std::numeric_limits<double>::infinity();
  for (COEDGE const* coedge : coedges_of(land)) {
    double const away = closest_point_on_edge(coedge->edge(), place).distance;
    if (away < least) least = away, nearest = coedge;
  }
  return nearest && is_hole_loop(nearest->loop()) && blend_edge_convexity(nearest->edge()) == rims;
}

// `edge` must lie beside the land; only `other` is checked for that.
bool meet_in_a_hole(FACE const* land, VERTEX const* corner, EDGE const* edge, EDGE const* other,
                    edge_convexity_class rims) {
  if (!is_PLANE(land->geometry()) || !other->coedge(land)) return false;
  // If both blends pass over the land altogether, they do not meet on it.
  if (is_narrower_than_blend(land, edge) && is_narrower_than_blend(land, other)) return false;
  LOOP const* const outline = edge->coedge(land)->loop();
  return std::ranges::any_of(meeting_lines_on(land, corner, edge, other), [&](meeting_line const& line) {
    constexpr int samples = 16;
    QELbox const region(line.from, line.to);
    auto const is_hole = [&](LOOP const* loop) { return loop != outline && is_hole_loop(loop); };
    // A quick look at the loops near the line, which spares the point tests where no other hole
    // loop is close.
    if (std::ranges::none_of(loops_near(land, region), is_hole)) return false;
    // Starts at 1 because the line begins on the border of the face, and includes the far end. A
    // line of length 8 is tested every 0.5.
    for (int i = 1; i <= samples; ++i) {
      if (lies_in_hole(interpolate(1.0 * i / samples, line.from, line.to), land, rims)) return true;
    }
    return false;
  });
}

}  // namespace qel
