// One would intersect the curve with each edge of the face. But where an edge is tangent to it, that may give any point
// near a vertex, so vertices are tried first. And most edges of a large face are nowhere near.
#include "kernel/boolean/face_crossings.hpp"

#include <algorithm>
#include <cmath>
#include <optional>

#include "kernel/boolean/src/boundary_side.hpp"
#include "kernel/boolean/src/contact.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/curve_curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

bool has_curve(COEDGE const* coedge) { return coedge->edge() && coedge->edge()->geometry(); }

bool is_degenerate(COEDGE const* coedge) {
  return !has_curve(coedge) && coedge->start() && coedge->end() &&
         coedge->start()->position() == coedge->end()->position();
}

// The neighbour across a vertex, past any edges that are mere points; the coedge itself where its chain ends.
COEDGE* neighbour_of(COEDGE* coedge, bool forwards) {
  COEDGE* neighbour = coedge;
  // The count keeps a loop made wholly of such points from being walked without end. When it runs
  // out, the last coedge reached is returned, whatever it is.
  for (int i = 0; i < max_degenerate_run; ++i) {
    neighbour = forwards ? neighbour->next() : neighbour->previous();
    if (!neighbour) return coedge;
    if (!is_degenerate(neighbour)) break;
  }
  return neighbour;
}

// A reversed coedge runs against its edge: over an edge from 0 to 10, a forward coedge starts at 0
// and a reversed one at 10.
double edge_param_at(COEDGE const* coedge, bool at_start) {
  return at_start != coedge->sense() ? coedge->edge()->start_param() : coedge->edge()->end_param();
}

// Moves a crossing from one end of its coedge into the corner there.
void put_in_corner(face_face_int& crossing, bool at_edge_start) {
  COEDGE* const coedge = crossing.entering;
  bool const at_start = at_edge_start != coedge->sense();
  crossing.int_point = (at_start ? coedge->start() : coedge->end())->position();
  crossing.entering_param = crossing.leaving_param = edge_param_at(coedge, at_start);
  // At the open end of a chain nothing lies beyond the vertex, and the coedge stays on both sides.
  if (!(at_start ? coedge->previous() : coedge->next())) return;

  // At the start of the coedge the neighbour takes the entering side, at its end the leaving side.
  // The edge record there is cleared, as it belongs to the other edge. Both coedges of a corner
  // thus yield the same pair, by which fuse_duplicates can join what they found.
  COEDGE* const neighbour = neighbour_of(coedge, !at_start);
  (at_start ? crossing.entering : crossing.leaving) = neighbour;
  (at_start ? crossing.entering_param : crossing.leaving_param) = edge_param_at(neighbour, !at_start);
  (at_start ? crossing.entering_efint : crossing.leaving_efint) = nullptr;
}

// Which end of the edge, if either, a point of it is at: true for the start.
std::optional<bool> end_at(EDGE const* edge, QELposition const& point, double edge_param) {
  // Only the vertex nearer in parameter is tried, so a very short edge still gives one answer.
  // Over 0 to 10, a point at 3 is compared with the start vertex alone.
  bool const nearer_start = edge_param < edge->param_range().mid_pt();
  VERTEX const* const vertex = nearer_start ? edge->start() : edge->end();
  if (vertex && same_point(point, vertex->position(), reach_of(vertex))) return nearer_start;
  return std::nullopt;
}

// A curve with the part of it that counts.
class clipped_line {
 public:
  // Keeps a reference to the line's curve, which must outlive this.
  explicit clipped_line(surf_surf_int const& line) : path(*line.cur), range(extent_of(line)) {}

  // The foot is clamped to the range before the distance is measured, so a point just past an end
  // counts if it is within tolerance of that end. With a range of 0 to 10, a foot at 10.001 is
  // tested at 10.
  std::optional<double> param_of(QELposition const& point, double tolerance) const {
    double t = reduce_to_range(range, path.natural_period(), path.foot_param(point));
    t = range.clamp(t);
    if (same_point(path.eval_position(t), point, tolerance)) return t;
    return std::nullopt;
  }

  // The ends of the range must meet, not just those of the curve, so a trimmed arc is not closed.
  // The length test keeps out a range shrunk to a point, whose ends meet too.
  bool closed() const {
    return range.finite() && range.length() > QELresnor && !CUR_is_straight(path) &&
           path.eval_position(range.start_pt()) == path.eval_position(range.end_pt());
  }

  bool at_seam(face_face_int const& crossing) const {
    // In a corner the entering coedge ends at the vertex, whose own tolerance then applies.
    double const reach = crossing.at_vertex() ? reach_of(crossing.entering->end()) : QELresabs;
    return same_point(path.eval_position(crossing.param), path.eval_position(range.start_pt()), reach);
  }

  curve const& path;
  QELinterval range;
};

// The list must be in order already. A crossing goes after those of equal parameter, which keeps
// the order of arrival.
void insert_in_order(face_face_list& list, face_face_int const& crossing) {
  face_face_list* link = &list;
  while (*link && (*link)->param <= crossing.param) link = &(*link)->next;
  insert_records(*link, std::make_unique<face_face_int>(crossing));
}

face_face_list in_order(std::vector<face_face_int>& crossings) {
  std::ranges::stable_sort(crossings, {}, &face_face_int::param);
  face_face_list list;
  face_face_list* link = &list;
  for (face_face_int const& crossing : crossings) {
    *link = std::make_unique<face_face_int>(crossing);
    link = &(*link)->next;
  }
  return list;
}

// In a corner the pair of coedges settles the place, and the points need not agree. Along one
// edge, which a line may cross more than once, the points decide.
bool same_place(face_face_int const& first, face_face_int const& second) {
  if (first.entering != second.entering || first.leaving != second.leaving) return false;
  return first.at_vertex() == second.at_vertex() && (first.at_vertex() || first.int_point == second.int_point);
}

// In order along a straight path, those in one place lie side by side.
void fuse_duplicates(face_face_list& list, straight const* path) {
  // Without a straight path nothing counts as farther on, and the search runs to the end of the
  // list.
  auto const is_farther_on = [&](face_face_int const& kept, face_face_int const& other) {
    return path && !same_point(path->eval_position(kept.param), path->eval_position(other.param), QELresfit);
  };
  for (face_face_int& kept : records_of(list)) {
    if (!kept.entering) continue;
    for (face_face_list* link = &kept.next; *link && !is_farther_on(kept, **link);) {
      face_face_int const& other = **link;
      if (!same_place(kept, other)) {
        link = &(*link)->next;
        continue;
      }
      // The first of them keeps its own parameter and point, and takes from the others only the
      // edge records it lacks.
      if (!kept.entering_efint) kept.entering_efint = other.entering_efint;
      if (!kept.leaving_efint) kept.leaving_efint = other.leaving_efint;
      pop_record(*link);
    }
  }
}

void classify_all(face_face_list& list, curve const& path) {
  for (face_face_int& crossing : records_of(list)) {
    if (crossing.entering) classify_crossing(crossing, path);
  }
}

void repeat_at_seam(face_face_list& list, clipped_line const& line) {
  if (!list || !line.closed()) return;
  // These are taken out before any are put back, since the copies lie at the seam themselves. On a
  // range of 0 to 6, a crossing at 6 becomes two, at 0 and at 6. The list must be fused
  // beforehand, or one crossing found at both ends would be doubled at each.
  std::vector<face_face_int> at_seam;
  erase_records_if(list, [&](face_face_int const& crossing) {
    if (!line.at_seam(crossing)) return false;
    at_seam.push_back(crossing);
    return true;
  });
  for (face_face_int& crossing : at_seam) {
    for (double const end : {line.range.start_pt(), line.range.end_pt()}) {
      crossing.param = end;
      insert_in_order(list, crossing);
    }
  }
}

// It carries no edge record, and its containment stays unknown until classify_all.
face_face_int crossing_on(COEDGE* coedge, double edge_param, QELposition const& point, double curve_param) {
  face_face_int crossing(curve_param, nullptr, coedge, cont_unknown, tang_cross);
  crossing.int_point = point;
  crossing.entering_param = crossing.leaving_param = edge_param;
  return crossing;
}

// Vertices are tried by themselves, since at a tangency the intersector may settle anywhere near one.
void add_crossings_with(COEDGE* coedge, clipped_line const& line, std::vector<face_face_int>& found) {
  EDGE const* const edge = coedge->edge();
  std::vector<double> ends_on_line;
  for (bool const at_start : {true, false}) {
    VERTEX const* const vertex = at_start ? edge->start() : edge->end();
    std::optional<double> const t = line.param_of(vertex->position(), reach_of(vertex));
    if (!t) continue;
    ends_on_line.push_back(at_start ? edge->start_param() : edge->end_param());
    face_face_int crossing = crossing_on(coedge, ends_on_line.back(), vertex->position(), *t);
    put_in_corner(crossing, at_start);
    found.push_back(crossing);
  }

  curve_curve_list const hits =
      d3_cu_cu_int(*edge->oriented_curve(), edge->param_range(), line.path, line.range, reach_of(edge));
  for (curve_curve_int const& hit : records_of(hits)) {
    // A hit at a vertex adds nothing once the loop above has found an end of the edge on the line.
    if (!ends_on_line.empty() && end_at(edge, hit.int_point, hit.param1)) continue;
    bool const coincident = hit.low_rel == cur_cur_coin || hit.high_rel == cur_cur_coin;
    // The range of the line cuts a coincidence at the seam even where the edge runs on across it,
    // so this need not be a true end.
    if (coincident && line.closed() && same_point(hit.int_point, line.path.eval_position(line.range.start_pt())))
      continue;
    // If the edge midway between the hit and a vertex is on the line too, both are one contact,
    // and the vertex stands for it. With an end at 0 and a hit at 0.4, the edge is tested at 0.2.
    // Coincident hits are exempt, as the whole stretch up to the vertex may lie on the line.
    auto const clings_to = [&](double end) {
      return line.param_of(edge_param_pos(edge, 0.5 * (hit.param1 + end)), reach_of(edge)).has_value();
    };
    if (!coincident && std::ranges::any_of(ends_on_line, clings_to)) continue;
    face_face_int crossing = crossing_on(coedge, hit.param1, hit.int_point, hit.param2);
    // This finds an end only where neither vertex passed the test above by itself.
    if (std::optional<bool> const end = end_at(edge, hit.int_point, hit.param1)) put_in_corner(crossing, *end);
    found.push_back(crossing);
  }
}

// Most edges of a large face are nowhere near, which spheres round their boxes tell at once. These are a little larger
// than they need be, which saves a root.
bool passes_by(straight const& line, QELbox const& box) {
  // With r half the diagonal and e the resolution, this is 1.1 r*r + 11 e*e. It is at least the
  // square of r + e, because 2 r*e is at most 0.1 r*r + 10 e*e. At r = 10 e both come to 121 e*e.
  double const reach_sq = 0.25 * (1.1 * (box.high() - box.low()).len_sq()) + 11.0 * QELresfit * QELresfit;
  return perpendicular_part(box.mid() - line.root_point, line.direction).len_sq() > reach_sq;
}

// For a straight line the cheap sphere test treats it as endless, and only what passes is compared
// with its range.
bool may_meet(clipped_line const& line, QELbox const& line_box, QELbox const& edge_box) {
  if (!CUR_is_straight(line.path)) return line_box && edge_box;
  if (passes_by(as<straight>(line.path), edge_box)) return false;
  return line.path.param_range(enlarge_box(edge_box, QELresabs)).overlaps(line.range, QELresabs);
}

}  // namespace

QELinterval extent_of(surf_surf_int const& line) {
  curve const& path = *line.cur;
  if (!line.start_term && !line.end_term) return path.param_range();
  // A given parameter is kept if it leads to the terminator, since on a periodic curve it also
  // tells which turn is meant. Otherwise the position is inverted.
  auto const param_at = [&](surf_surf_term_ptr const& term, double given, double otherwise) {
    if (!term) return otherwise;
    return same_point(path.eval_position(given), term->term_pos, QELresfit) ? given : path.param(term->term_pos);
  };
  QELinterval const own = path.param_range();
  double start = param_at(line.start_term, line.start_param, own.start_pt());
  double end = param_at(line.end_term, line.end_param, own.end_pt());
  if (double const period = path.param_period(); period > 0.0) {
    // A single terminator on a periodic curve makes a full turn that begins or ends there.
    if (!line.start_term) start = end - period;
    if (!line.end_term) end = start + period;
    // Moves the end past the start by whole periods. With a period of 6.28, a start of 5 and an
    // end of 1, the floor of 4 / 6.28 + 1 is 1, and the end becomes 7.28. Equal ends give a full
    // turn.
    if (end < start + QELresnor) end += period * std::floor((start + QELresnor - end) / period + 1.0);
  } else if (std::fabs(end - start) < QELresnor && own.finite()) {
    // Terminators that share one parameter of a finite curve stand for the whole of it, not for a
    // point.
    return own;
  }
  return {start, end};
}

face_face_list trim_line_to_face(FACE const* face, surf_surf_int const& line) {
  if (!line.cur) return nullptr;
  clipped_line const clipped(line);
  // The box stays empty for a straight line, because may_meet does not consult it then.
  QELbox const line_box = CUR_is_straight(*line.cur) ? QELbox() : line.cur->bound(clipped.range);
  std::vector<face_face_int> found;
  auto const near = [&](QELbox const& box) { return may_meet(clipped, line_box, box); };
  for (COEDGE* coedge : coedges_near(face, near)) {
    if (!has_curve(coedge)) continue;
    QELbox const* const stored = coedge->edge()->bound();
    if (near(stored ? *stored : get_edge_box(coedge->edge()))) add_crossings_with(coedge, clipped, found);
  }
  // The order of these steps matters. Fusing along a straight line relies on the sorting, the seam
  // is repeated only after fusing, and classifying comes last so that it sees the final parameters
  // and coedges.
  face_face_list list = in_order(found);
  fuse_duplicates(list, CUR_is_straight(*line.cur) ? &as<straight>(*line.cur) : nullptr);
  repeat_at_seam(list, clipped);
  classify_all(list, *line.cur);
  return list;
}

// Where an edge of the face may meet the surface. Of a long boundary, few do. For a short one, or a surface that is
// hard to bound, this would cost more than it spares.
QELbox meeting_region(FACE const* face, surface const& target) {
  constexpr std::size_t few = 8;
  bool const is_long = face->loop_bounds() || coedges_of(face).size() > few;
  // A box of everywhere leaves the filtering in int_edges_surf to its other box.
  if (target.parametric() || !is_long) return QELbox::everywhere();
  return enlarge_box(target.bound(target.param_range(get_face_box(face))), QELresfit);
}

void int_edges_surf(FACE const* face, surface const& target, FACE* other, QELbox const& box) {
  QELbox const region = meeting_region(face, target);
  auto const near = [&](QELbox const& each) { return (each && box) && (each && region); };
  for (COEDGE const* coedge : coedges_near(face, near)) {
    EDGE* const edge = coedge->edge();
    // An edge that already has a record against the other face is passed over, so one that is
    // reached again does not get a second.
    if (!edge || !edge->geometry() || !near(get_edge_box(edge)) || find_efint(edge, other)) continue;
    edge_face_ptr const hits = edge_surface_hits(edge, target);
    if (!hits) continue;
    new ATTRIB_EFINT(edge, other, hits, edge->start_param(), edge->end_param());
    for (edge_face_int& record : records_of(hits)) attach_vfint(other, &record);
  }
}

void edge_ff_int(edge_face_int* records, COEDGE* coedge, surf_surf_int const* curves, ff_header* headers) {
  if (!records || !has_curve(coedge)) return;
  EDGE const* const edge = coedge->edge();
  // Curves and headers advance in step, one header to a curve, and a curve without geometry still
  // uses up its header.
  for (; curves && headers; curves = curves->next.get(), headers = headers->next.get()) {
    if (!curves->cur) continue;
    clipped_line const line(*curves);
    for (edge_face_int& record : records_of(records)) {
      std::optional<bool> const end = end_at(edge, record.int_point, record.param);
      // The widest tolerance concerned decides. With 0.001 for the edge and 0.005 for the vertex
      // at that end, the line is searched within 0.02.
      double reach = std::max(reach_of(edge), record.cs_int ? record.cs_int->tolerance : 0.0);
      if (end) reach = std::max(reach, reach_of(*end ? edge->start() : edge->end()));
      // The point is only known to be within reach of each surface.
      std::optional<double> const t = line.param_of(record.int_point, 4.0 * reach);
      if (!t) continue;
      face_face_int crossing(*t, &record, coedge, cont_unknown, tang_cross);
      if (end) put_in_corner(crossing, *end);
      classify_crossing(crossing, line.path);
      insert_in_order(headers->list, crossing);
    }
  }
}

void classify_unsettled(face_face_list& list, curve const& path) {
  for (face_face_int& crossing : records_of(list)) {
    bool const settled = crossing.before != cont_unknown && crossing.after != cont_unknown;
    if (crossing.entering && !settled) classify_crossing(crossing, path);
  }
}

void merge_ff_list(ff_header* header, surf_surf_int const* line) {
  if (!header) return;
  // The two coedges of a corner each gave a crossing with a record on their own side only, and
  // fusing brings both records together.
  fuse_duplicates(header->list, nullptr);
  if (!line || !line->cur) return;
  classify_unsettled(header->list, *line->cur);
  for (face_face_int& crossing : records_of(header->list)) {
    // Where only one of the two edges had a record, it speaks for the vertex.
    if (!crossing.entering_efint) crossing.entering_efint = crossing.leaving_efint;
    if (!crossing.leaving_efint) crossing.leaving_efint = crossing.entering_efint;
  }
}

void make_ff_int_list(FACE const* face, FACE const* other, surf_surf_int const* curves, ff_header* headers) {
  for (COEDGE* coedge : coedges_of(face)) {
    if (ATTRIB_EFINT const* attrib = find_efint(coedge->edge(), other))
      edge_ff_int(attrib->context_get_intersect(coedge), coedge, curves, headers);
  }
  // Merging waits until the coedges are done, since a duplicate may come from a later one. The
  // seam follows the fusing, and its copies keep the classification they have.
  for (; curves && headers; curves = curves->next.get(), headers = headers->next.get()) {
    merge_ff_list(headers, curves);
    if (curves->cur) repeat_at_seam(headers->list, clipped_line(*curves));
  }
}

}  // namespace qel
