// One would look for changes of sign in the distance between the points of a grid. But there is none where the surfaces
// only touch, nor round a loop that lies within one cell.
#include "kernel/intersect/src/seed_search.hpp"

#include <algorithm>
#include <array>
#include <cmath>

#include "kernel/base/maths.hpp"
#include "kernel/base/messages/intersect.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/surf_int_cur.hpp"
#include "kernel/intersect/src/subdivision.hpp"

namespace qel {

namespace {

constexpr double steady_cosine = 0.8;
constexpr double arc_to_chord = 1.1;
constexpr double finest_fraction = 0.01;  // Of the least feature.
constexpr double coincident_sine = 1e-5;
constexpr int max_iterations = 40;
constexpr int max_depth = 60;
// Going beyond it raises an error and does not return a partial result.
constexpr int max_nodes = 2000000;

// A point of the searched surface, and how it stands to the other once `located`.
struct node {
  QELpar_pos uv;
  QELposition point;
  QELvector rate[2];
  bool located = false;
  surface_foot foot;
  double height = 0.0;
  double distance = 0.0;
  double slope[2] = {0.0, 0.0};  // Of the height, by each parameter.
};

// Bit 0 of the index is the high end in u, and bit 1 in v.
using cell = std::array<node*, 4>;

// The corners at the ends of a cell's edges that run in a direction: first the low edge, then the high one.
constexpr int edge_ends[2][2][2] = {{{0, 1}, {2, 3}}, {{0, 2}, {1, 3}}};

// Divides one surface into cells and compares their corners with the other surface, until a cell
// is too far away or its height is nearly quadratic. A leaf then yields places on its edges where
// the surfaces meet, and its middle if the surfaces may be parallel within it. Results go straight
// into the caller's seeds, and finding that the surfaces coincide stops all further cells.
class searcher {
 public:
  searcher(offset_pair const& pair, int side, QELbox const& box, intersection_seeds& seeds)
      : side_(side),
        searched_(pair.surf(side)),
        other_(pair.surf(1 - side)),
        box_(box),
        tolerance_(pair.tolerance()),
        seeds_(seeds) {
    measure_other();
  }

  // A search of two surfaces that run side by side takes as long as whole curves do.
  ~searcher() {
    constexpr int usual_count = 50000;
    if (node_count_ > usual_count) count_solved_curve_points(node_count_);
  }

  void search_all() {
    // A trimmed analytic surface is searched over its untrimmed form, limited only by the box.
    std::unique_ptr<surface> const whole =
        !searched_.parametric() && searched_.subsetted() ? searched_.unsubset() : nullptr;
    range_ = searched_.parametric() ? searched_.param_range() : (whole ? *whole : searched_).param_range(box_);
    if (range_.empty() || out_of_reach()) return;
    search_grid(surface_breaks(searched_, range_, u_direction), surface_breaks(searched_, range_, v_direction));
  }

  // For branches that only cut across a corner or an edge of this spline. A cell without width is an edge.
  void search_rim() {
    range_ = searched_.param_range();
    if (out_of_reach()) return;
    for (int direction : {u_direction, v_direction}) {
      if (searched_.periodic(1 - direction)) continue;
      std::vector<double> const along = surface_breaks(searched_, range_, direction);
      for (QELpar_pos const& corner : {range_.low(), range_.high()}) {
        // Two equal values make one row of cells that have length along the edge but none across
        // it.
        std::vector<double> const across(2, corner[1 - direction]);
        search_grid(direction == u_direction ? along : across, direction == u_direction ? across : along);
      }
    }
  }

 private:
  // Without pieces a spline has nothing near the box. This must be asked before any search,
  // because later an empty list of pieces is taken to mean that the other surface is not a spline.
  bool out_of_reach() const { return other_.parametric() && pieces_.empty(); }

  void measure_other() {
    if (other_.parametric()) {
      pieces_ = flat_pieces(other_, other_.param_range());
      std::erase_if(pieces_, [&](flat_piece const& piece) { return !(piece.box && box_); });
      for (flat_piece const& piece : pieces_) least_feature_ = std::min(least_feature_, piece.box.diagonal());
    } else if (SUR_is_torus(other_)) {
      auto const& ring = as<torus>(other_);
      least_feature_ = std::fabs(ring.minor_radius);
      largest_cell_ = std::max(least_feature_, 0.25 * ring.major_radius);
    } else if (SUR_is_sphere(other_)) {
      least_feature_ = std::fabs(as<sphere>(other_).radius);
    } else if (SUR_is_cone(other_)) {
      ellipse const& base = as<cone>(other_).base;
      // The smaller half axis of the base; a ratio above one leaves the major axis as the smaller.
      least_feature_ = base.major_axis_length() * std::min(base.radius_ratio, 1.0);
    }
  }

  node node_at(QELpar_pos const& uv) {
    if (++node_count_ > max_nodes) sys_error(INTERSECT_NO_CONVERGENCE);
    node made;
    made.uv = uv;
    made.point = searched_.evaluate(uv, 1, made.rate);
    return made;
  }

  void locate(node& at, node const* neighbour = nullptr) const {
    // Corners are shared between cells, so the costly search for a foot is made only once for each
    // node.
    if (std::exchange(at.located, true)) return;
    if (pieces_.empty()) {
      at.foot = other_.find_foot(at.point);
    } else if (neighbour) {
      // Starting from the neighbour's foot keeps a spline's foot on the same sheet while an edge
      // is narrowed down.
      at.foot = other_.find_foot(at.point, neighbour->foot.uv);
    } else {
      auto const remoteness = [&](flat_piece const& piece) {
        // Being inside a piece's box counts as a bonus: 3 from the middle of a box with a diagonal
        // of 8 becomes 3 - 2 = 1, which beats a piece whose middle is 2 away but whose box does
        // not hold the point.
        return distance(piece.box.mid(), at.point) - (piece.box >> at.point ? 0.25 * piece.box.diagonal() : 0.0);
      };
      at.foot = other_.find_foot(at.point, std::ranges::min(pieces_, {}, remoteness).middle);
    }
    if (at.foot.normal.is_zero()) at.foot.normal = other_.eval_normal(at.foot.uv);
    at.height = dot(at.point - at.foot.point, at.foot.normal);
    // Beyond the edge of the other surface the distance can be large while the height is small,
    // which is why both are kept.
    at.distance = distance(at.point, at.foot.point);
    if (!std::isfinite(at.distance)) sys_error(INTERSECT_BAD_GEOMETRY);
    // The foot moves within its tangent plane, so only the searched point's own rate changes the
    // height.
    for (int direction : {u_direction, v_direction}) at.slope[direction] = dot(at.rate[direction], at.foot.normal);
  }

  node located_at(QELpar_pos const& uv, node const& neighbour) {
    node made = node_at(uv);
    locate(made, &neighbour);
    return made;
  }

  pair_place as_pair_place(node const& at) const {
    pair_place made;
    made.point = at.point;
    QELvector const area = cross(at.rate[u_direction], at.rate[v_direction]);
    // Measured against the squares of the rates, so that the scale of the surface does not matter.
    // At a pole the cross product has no useful direction.
    bool const singular = area.is_zero(QELresnor * (at.rate[u_direction].len_sq() + at.rate[v_direction].len_sq()));
    QELunit_vector const normal =
        singular ? searched_.eval_normal(at.uv) : normalise(searched_.left_handed_uv() ? -area : area);
    made.foot[side_] = {at.uv, at.point, normal, false, {}};
    made.foot[1 - side_] = {at.foot.uv, at.foot.point, at.foot.normal, false, {}};
    return made;
  }

  // Judged by the distance and not the height, so that places beyond the other's edge are left
  // out.
  void note(node const& at) {
    if (at.distance <= tolerance_) seeds_.on_both.push_back(as_pair_place(at));
  }

  // ---- Cells

  void search_grid(std::vector<double> const& us, std::vector<double> const& vs) {
    std::vector<node> previous;
    std::vector<node> row;
    for (double u : us) {
      ORVOExceptionCheck();
      row.clear();
      for (double v : vs) row.push_back(node_at({u, v}));
      for (std::size_t j = 1; j < previous.size(); ++j) {
        // Cells point into the two rows, so neither may be resized while one is searched. The rows
        // are swapped afterwards, which lets the next cells reuse the feet already found.
        cell const corners = {&previous[j - 1], &row[j - 1], &previous[j], &row[j]};
        double const size = length_of(corners, u_direction) + length_of(corners, v_direction);
        // With a least feature of 50, a cell of size 20 and a tolerance of 0.001 this is max(0.2,
        // 0.01) = 0.2. It is set anew for each cell of the grid.
        finest_ = std::max(finest_fraction * std::min(least_feature_, size), 10.0 * tolerance_);
        search(corners, 0);
      }
      std::swap(previous, row);
    }
  }

  static double length_of(cell const& corners, int direction) {
    double longest_sq = 0.0;
    for (auto const& [a, b] : edge_ends[direction])
      longest_sq = std::max(longest_sq, distance_sq(corners[a]->point, corners[b]->point));
    return std::sqrt(longest_sq);
  }

  // Negative if nothing of the other surface is near.
  double largest_cell_in(QELbox const& bound) const {
    if (pieces_.empty()) return largest_cell_;
    double largest = d3_large_value;
    for (flat_piece const& piece : pieces_) {
      if (piece.box && bound) largest = std::min(largest, 0.7 * piece.box.diagonal());
    }
    return largest == d3_large_value ? -1.0 : largest;
  }

  void search(cell const& corners, int depth) {
    constexpr double bulge = 0.1;
    double const length[2] = {length_of(corners, u_direction), length_of(corners, v_direction)};
    // The surface may bow out between the corners, so their box is enlarged by a tenth of the
    // cell's lengths before anything is ruled out.
    QELbox const bound =
        enlarge_box(QELbox(corners[0]->point, corners[3]->point) | QELbox(corners[1]->point, corners[2]->point),
                    bulge * (length[0] + length[1]));
    if (seeds_.coincident_at || !(bound && box_)) return;
    double largest = largest_cell_in(bound);
    if (largest < 0.0) return;
    // A seed must not be so far outside the box that it cannot find its way in.
    if (!(box_ >> bound)) largest = std::min(largest, 0.35 * box_.diagonal());
    int const longer = length[v_direction] > length[u_direction] ? v_direction : u_direction;

    double nearest = d3_large_value;
    for (node* corner : corners) {
      locate(*corner);
      nearest = std::min(nearest, corner->distance);
    }
    // The distance cannot change faster than the point moves. A spline's foot may not be the nearest of all.
    if (nearest > (pieces_.empty() ? 0.5 : 1.0) * arc_to_chord * (length[0] + length[1]) + tolerance_) return;

    if (depth < max_depth) {
      // The size is brought down first, whatever the heights say, because corners that are far
      // apart can miss a whole feature of the other surface. At the greatest depth the cell
      // becomes a leaf as it is.
      if (length[longer] > largest) return split(corners, longer, depth);
      for (int direction : {longer, 1 - longer}) {
        if (length[direction] > finest_ && !steady(corners, direction)) return split(corners, direction, depth);
      }
    }
    search_leaf(corners, length[0] + length[1], std::min(length[0], length[1]) > 0.0);
  }

  // The most that the height changes along an edge, by the slopes at the corners.
  static double climb(cell const& corners, int direction) {
    double steepest = 0.0;
    for (node const* corner : corners) steepest = std::max(steepest, std::fabs(corner->slope[direction]));
    return steepest * (corners[3]->uv[direction] - corners[0]->uv[direction]);
  }

  // Whether the height is near enough to a quadratic for the corners to speak for the whole.
  bool steady(cell const& corners, int direction) const {
    double const step = corners[3]->uv[direction] - corners[0]->uv[direction];
    double const allowed = 0.15 * std::max(climb(corners, u_direction), climb(corners, v_direction)) + 0.1 * tolerance_;
    return std::ranges::all_of(edge_ends[direction], [&](auto const& ends) {
      node const& a = *corners[ends[0]];
      node const& b = *corners[ends[1]];
      // Zero for a quadratic, whose change is the step times the mean of its end slopes. Over a
      // step of 1, t * t gives 1.5 - 0.75 * 2 = 0, and t * t * t gives 1.5 - 0.75 * 3 = -0.75.
      // More of it is allowed the farther away the other surface is.
      double const wobble = 1.5 * (b.height - a.height) - 0.75 * step * (a.slope[direction] + b.slope[direction]);
      return dot(a.foot.normal, b.foot.normal) >= steady_cosine &&
             std::fabs(wobble) <= allowed + 0.2 * std::min(a.distance, b.distance);
    });
  }

  void split(cell const& corners, int direction, int depth) {
    // The new corners live in this frame, which lasts until both halves are done. Deeper cells
    // point to them.
    node middles[2];
    cell low = corners;
    cell high = corners;
    for (int edge : {0, 1}) {
      auto const [a, b] = edge_ends[direction][edge];
      middles[edge] = node_at(interpolate(0.5, corners[a]->uv, corners[b]->uv));
      low[b] = high[a] = &middles[edge];
    }
    search(low, depth + 1);
    search(high, depth + 1);
  }

  void search_leaf(cell const& corners, double size, bool has_width) {
    QELinterval heights;
    for (node const* corner : corners) heights |= corner->height;
    // Between the corners the height can go beyond theirs, so their range is widened by the
    // greatest climb in both directions before the leaf is dropped.
    if (!heights.contains(0.0, climb(corners, u_direction) + climb(corners, v_direction) + tolerance_)) return;
    if (has_width && QELinterval(-tolerance_, tolerance_) >> heights && coincides(corners)) return;

    for (int direction : {u_direction, v_direction}) {
      for (int edge = 0; edge < (has_width ? 2 : 1); ++edge) {
        node const& a = *corners[edge_ends[direction][edge][0]];
        node const& b = *corners[edge_ends[direction][edge][1]];
        // An inner edge belongs to two cells and is searched by the one that has it as its low
        // edge. The high edge is searched here at the end of the range, or where an end lies
        // outside the box and the neighbour may have been dropped.
        bool const left_to_neighbour = edge == 1 && a.uv[1 - direction] < range_.range(1 - direction).end_pt() &&
                                       box_ >> a.point && box_ >> b.point;
        // Equal parameters mark the direction without width, in which there is no edge to search.
        if (!left_to_neighbour && a.uv[direction] < b.uv[direction]) search_edge(a, b, direction);
      }
    }
    // Slopes that can both vanish are the sign of a touch or of a small loop, which the edges
    // alone would not show.
    if (has_width && may_level(corners, u_direction) && may_level(corners, v_direction)) {
      node const middle = located_at(interpolate(0.5, corners[0]->uv, corners[3]->uv), *corners[0]);
      seeds_.nearly_parallel.push_back({as_pair_place(middle), size});
    }
  }

  bool coincides(cell const& corners) {
    node const middle = located_at(interpolate(0.43, corners[0]->uv, corners[3]->uv), *corners[0]);
    pair_place const at = as_pair_place(middle);
    // Heights within the tolerance at the corners are not enough; the normals must agree inside
    // the cell as well.
    if (std::fabs(middle.height) > tolerance_ || at.sine() > coincident_sine) return false;
    // Beyond the other's edge there is nothing to find either.
    if (middle.distance <= tolerance_) seeds_.coincident_at = at;
    // The leaf ends here even if no coincidence was noted.
    return true;
  }

  static bool may_level(cell const& corners, int direction) {
    QELinterval slopes;
    for (node const* corner : corners) slopes |= corner->slope[direction];
    // The range of slopes is widened by half its length at each end. Slopes from 1 to 3 reach down
    // to 0 and may level, while those from 2 to 3 reach only 1.5.
    return slopes.contains(0.0, 0.5 * slopes.length() + QELresnor * corners[0]->rate[direction].len());
  }

  // ---- Edges

  void search_edge(node const& a, node const& b, int direction) {
    note(a);
    // The high end is noted only at the end of the range, as elsewhere it is the low end of the
    // next edge.
    if (b.uv[direction] >= range_.range(direction).end_pt()) note(b);
    if (a.height * b.height < 0.0) return find_root(a, b, direction);
    double const sense = a.height + b.height;
    // The height heads for zero at the one end and away from it at the other, as with heights of 2
    // and 3 and slopes of -1 and 1. Without such a turn, an edge on one side is taken not to reach
    // the surface.
    if (sense * a.slope[direction] < 0.0 && sense * b.slope[direction] > 0.0) find_dip(a, b, direction);
  }

  // Newton's method, kept within the bracket.
  void find_root(node const& a, node const& b, int direction) {
    double low = a.uv[direction];
    double high = b.uv[direction];
    node at = a;
    // Begins where a straight line between the heights crosses zero: heights of 1 and -3 give a
    // quarter of the way.
    double t = interpolate(a.height / (a.height - b.height), low, high);
    for (int i = 0; i < max_iterations; ++i) {
      QELpar_pos uv = a.uv;
      uv[direction] = t;
      at = located_at(uv, at);
      // The remaining way to the root, height / slope * rate, is at most a tenth of the tolerance.
      // Multiplying out avoids dividing by a slope of zero.
      if (std::fabs(at.height) * at.rate[direction].len() <= 0.1 * tolerance_ * std::fabs(at.slope[direction])) break;
      (at.height * a.height > 0.0 ? low : high) = t;
      if ((high - low) * at.rate[direction].len() <= 0.1 * tolerance_) break;
      t -= at.height / at.slope[direction];
      // The negation also catches the NaN or infinity from a slope of zero; halving the bracket
      // then keeps the search going.
      if (!(t > low && t < high)) t = 0.5 * (low + high);
    }
    note(at);
  }

  // Between two points on one side, the height turns round: it may reach the other surface or pass through it.
  void find_dip(node const& a, node const& b, int direction) {
    node ends[2] = {a, b};
    for (int i = 0; i < max_iterations; ++i) {
      double const slope[2] = {ends[0].slope[direction], ends[1].slope[direction]};
      double const step = ends[1].uv[direction] - ends[0].uv[direction];
      // Where a straight line between the slopes crosses zero, but at least a twentieth of the
      // step from either end, so that the bracket always shrinks.
      double const fraction = std::clamp(slope[0] / (slope[0] - slope[1]), 0.05, 0.95);
      node const at = located_at(interpolate(fraction, ends[0].uv, ends[1].uv), ends[0]);
      if (std::fabs(at.height) <= tolerance_) return note(at);
      // The height has changed sign, so the edge passes through the surface twice, once on either
      // side of this point.
      if (at.height * (a.height + b.height) < 0.0) {
        find_root(ends[0], at, direction);
        find_root(at, ends[1], direction);
        return;
      }
      // Even at this slope over the whole step the height could not come down to the tolerance.
      if (std::fabs(at.height) > std::fabs(at.slope[direction]) * step + tolerance_) return;
      // Replaces the end whose slope has the same sign, so the turn stays between the two.
      ends[at.slope[direction] * slope[0] > 0.0 ? 0 : 1] = at;
    }
  }

  int side_;
  surface const& searched_;
  surface const& other_;
  QELbox box_;
  double tolerance_;
  intersection_seeds& seeds_;
  QELpar_box range_;
  std::vector<flat_piece> pieces_;
  double least_feature_ = d3_large_value;
  double largest_cell_ = d3_large_value;
  double finest_ = 0.0;
  int node_count_ = 0;
};

// The surface to which distances are the simpler is left to be the other one.
int searched_side(offset_pair const& pair) {
  auto const awkwardness = [](surface const& shape) {
    if (shape.parametric()) return d3_large_value;
    if (!SUR_is_cone(shape)) return static_cast<double>(shape.type());
    auto const& funnel = as<cone>(shape);
    // The size of the base adds at most one, a taper one and an elliptical base two, so a round
    // cylinder is the simplest of this type and a wide one is simpler than a narrow one.
    return static_cast<double>(cone_type) + 1.0 / (1.0 + funnel.base.major_axis_length()) +
           (funnel.cylinder() ? 0.0 : 1.0) + (funnel.circular() ? 0.0 : 2.0);
  };
  // On a tie the first surface is searched.
  return awkwardness(pair.surf(1)) > awkwardness(pair.surf(0)) ? 1 : 0;
}

}  // namespace

intersection_seeds find_seeds(offset_pair const& pair, QELbox const& box) {
  intersection_seeds seeds;
  int const side = searched_side(pair);
  searcher(pair, side, box, seeds).search_all();
  // The roles are swapped: now the edges of the second spline are compared with the surface
  // searched before. If the surfaces coincide there is nothing more to look for.
  if (pair.surf(1 - side).parametric() && !seeds.coincident_at) searcher(pair, 1 - side, box, seeds).search_rim();
  return seeds;
}

}  // namespace qel
