/*
 * Closes the plane gaps of a double-sided sheet with temporary faces, runs the blend on the result
 * as on a solid, and takes those faces out again. reach_plane_gaps decides beforehand without
 * touching the model: it walks the rings of free coedges and accepts shells whose rings are flat
 * and have no blend on their edges. blend_with_gaps_closed counts on that answer being true, since
 * it reads the first face of the body unchecked. The covers carry a named attribute, by which they
 * are found again after the blend.
 */
#include "blnd/blend_api/src/closed_gaps.hpp"

#include <algorithm>
#include <cmath>
#include <optional>
#include <string_view>
#include <vector>

#include "blnd/blend_api/src/blend_surroundings.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/named_attrib.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/linking.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

constexpr std::size_t max_walk = 1'000'000;
constexpr std::string_view cover_mark = "BLENDENT_COVER";

// A ring of free coedges, in the order in which a face in the gap would have their partners.
struct gap {
  std::vector<COEDGE*> coedges;
  QELvector area;  // Along the normal of that face, for the ring of its outside.
  QELposition root;

  bool holds(QELposition const& point) const { return std::fabs(plane(root, area).signed_distance(point)) < QELresabs; }
};

// An edge without geometry is a mere point, as at the apex of a cone, and bounds no gap.
bool is_free(COEDGE const* coedge) { return !coedge->partner() && coedge->edge()->geometry(); }

// Turns about the start of the coedge: the one before it ends there, and so does the one before
// the partner of that, until one has no partner. Null if that one has no curve, if a link is
// missing, or if max_walk steps do not suffice.
COEDGE* previous_free(COEDGE const* free) {
  COEDGE* coedge = free->previous();
  for (std::size_t left = max_walk; left > 0 && coedge && coedge->partner(); --left)
    coedge = coedge->partner()->previous();
  return coedge && is_free(coedge) ? coedge : nullptr;
}

// Against the coedge.
void add_points_along(COEDGE const* free, std::vector<QELposition>& points) {
  // The start of the coedge is left out, since the next coedge of the ring ends there and adds
  // that point itself. The shares run from 1 through 15/16 down to 1/16.
  constexpr int samples = 16;
  QELinterval const range = free->param_range();
  for (int i = samples; i > 0; --i)
    points.push_back(coedge_param_pos(free, range.interpolate(static_cast<double>(i) / samples)));
}

std::optional<gap> plane_gap_from(COEDGE* first) {
  gap found;
  std::vector<QELposition> points;
  COEDGE* free = first;
  do {
    if (is_TEDGE(free->edge())) return std::nullopt;
    found.coedges.push_back(free);
    add_points_along(free, points);
    free = previous_free(free);
  } while (free && free != first && found.coedges.size() < max_walk);
  if (!free) return std::nullopt;

  // Half the cross products of successive chords from the root add up to the area vector of the
  // ring. For the square (0,0), (1,0), (1,1), (0,1), two triangles give 0.5 each along z, so 1 in
  // all. The step from the last point back to the root is left out, as it would add nothing.
  found.root = points.front();
  for (std::size_t i = 1; i < points.size(); ++i)
    found.area += 0.5 * ((points[i - 1] - found.root) * (points[i] - found.root));
  // A ring that encloses nothing, such as a slit, gives no normal to test the points against.
  if (found.area.len() < QELresabs * QELresabs) return std::nullopt;
  auto const lies_in_plane = [&](QELposition const& point) { return found.holds(point); };
  return std::ranges::all_of(points, lies_in_plane) ? std::optional(found) : std::nullopt;
}

ENTITY_LIST shells_of(ENTITY_LIST const& blended) {
  ENTITY_LIST shells;
  for (ENTITY const* entity : blended) {
    for (FACE const* face : faces_of(entity)) shells.add(face->shell());
  }
  return shells;
}

// Empty unless plane faces would close the whole shell.
std::vector<gap> plane_gaps_of(SHELL const* shell) {
  std::vector<gap> gaps;
  ENTITY_LIST known;
  for (COEDGE* coedge : coedges_of(shell)) {
    // Coedges of a ring already found are passed over, so that each ring is taken once.
    if (!is_free(coedge) || known.contains(coedge)) continue;
    std::optional<gap> found = plane_gap_from(coedge);
    if (!found) return {};
    for (COEDGE* each : found->coedges) known.add(each);
    gaps.push_back(std::move(*found));
  }
  // close_gaps counts on this order, as the outside of a cover must be there before its holes.
  std::ranges::stable_sort(gaps, std::greater(), [](gap const& each) { return each.area.len(); });
  return gaps;
}

LOOP* close_ring(gap const& open) {
  COEDGE *first = nullptr, *last = nullptr;
  for (COEDGE* free : open.coedges) {
    COEDGE* const across = make_coedge(free->edge(), free->sense() == FORWARD);
    free->set_partner(across);
    across->set_partner(free);
    // The edge has a face on its other side from now on, so its convexity has to be worked out
    // anew.
    free->edge()->set_convexity(edge_cvty_unknown);
    link_coedges(last, across);
    last = across;
    if (!first) first = across;
  }
  link_coedges(last, first);
  return new LOOP(first);
}

struct cover {
  // Points into the list given to close_gaps, which must outlive the covers.
  gap const* outside;
  FACE* face;
};

// The larger ones come first, so a ring that runs the other way in the plane of one is a hole in it.
void close_gaps(std::vector<gap> const& gaps) {
  std::vector<cover> covers;
  for (gap const& each : gaps) {
    auto const has_hole_here = [&](cover const& other) {
      // Both tests are needed. A ring in the same plane that runs the same way is the outside of
      // another cover, and one that runs the other way in a different plane is a cover too, as at
      // the two ends of a tube.
      return other.outside->holds(each.root) && antiparallel(other.outside->area, each.area);
    };
    LOOP* const loop = close_ring(each);
    auto const found = std::ranges::find_if(covers, has_hole_here);
    if (found != covers.end()) {
      add_loop(found->face, loop);
      continue;
    }
    FACE* const face = new FACE(loop, nullptr, make_surface(plane(each.root, each.area)));
    add_generic_named_attribute(face, cover_mark);
    add_face(each.coedges.front()->face()->shell(), face);
    covers.push_back({&each, face});
  }
}

void set_sides(ENTITY const* owner, face_sides sides, sheet_content content) {
  for (FACE* face : faces_of(owner)) {
    if (face->sides() == sides) continue;
    face->set_sides(sides);
    face->set_cont(content);
  }
}

// Once the loops are in order, the sign of the volume tells the side: a shell whose normals point
// inwards comes out negative.
bool is_right_side_out(SHELL const* shell) {
  constexpr double accuracy = 1e-3;
  return std::ranges::all_of(faces_of(shell), validate_face_loops) && shell_volume(shell, accuracy) > 0.0;
}

bool is_in_one_piece(SHELL const* shell) {
  // The list grows while it is run through, so the search spreads from the first face across
  // partners until no new face turns up. If it then holds fewer faces than the shell, some are cut
  // off from the rest.
  ENTITY_LIST reached{shell->face()};
  for (ENTITY const* face : reached) {
    for (COEDGE const* coedge : coedges_of(face)) {
      if (coedge->partner()) reached.add(coedge->partner()->face());
    }
  }
  return static_cast<std::size_t>(reached.iteration_count()) == faces_of(shell).size();
}

void open_gaps(BODY const* body) {
  ENTITY_LIST shells;
  for (FACE* face : faces_of(body)) {
    if (!find_named_attrib(face, cover_mark)) continue;
    // Noted before the face is deleted, as the shell is reached through it.
    shells.add(face->shell());
    delete_face(face);
  }
  auto const is_whole = [](ENTITY const* shell) { return is_in_one_piece(static_cast<SHELL const*>(shell)); };
  // Where a blend has cut through to a cover, that cover may have been all that held the pieces
  // together.
  if (!std::ranges::all_of(shells, is_whole)) bl_sys_error(BL_CAP_COMPLEX);
}

// A blend cannot be made on an edge that has lost one of its faces, and would seem to be one with the gap closed.
bool has_marked_edge(gap const& open) {
  return std::ranges::any_of(open.coedges, [](COEDGE const* coedge) { return find<ATTRIB_BLEND>(coedge->edge()); });
}

// Other blends come out alike with the gaps open, and need not wait for them to be closed.
bool reach_free_boundary(BODY const* body, ENTITY_LIST const& blended) {
  // A body in the list counts as reaching the boundary, without a search.
  return std::ranges::any_of(blended, is_BODY) ||
         std::ranges::any_of(blend_surroundings(blended).coedges(body), is_free);
}

}  // namespace

bool reach_plane_gaps(BODY const* body, ENTITY_LIST const& blended) {
  SHELL const* const first = body && body->lump() ? body->lump()->shell() : nullptr;
  // One face is enough to turn away a solid body cheaply. The faces of each shell concerned are
  // tested below.
  if (!first || !first->face() || first->face()->sides() == single_sided) return false;
  if (!reach_free_boundary(body, blended)) return false;
  return std::ranges::all_of(shells_of(blended), [](ENTITY const* entity) {
    auto const* const shell = static_cast<SHELL const*>(entity);
    auto const is_double_sided = [](FACE const* face) { return face->sides() == double_sided; };
    if (!std::ranges::all_of(faces_of(shell), is_double_sided)) return false;
    std::vector<gap> const gaps = plane_gaps_of(shell);
    return !gaps.empty() && std::ranges::none_of(gaps, has_marked_edge);
  });
}

void blend_with_gaps_closed(BODY* body, ENTITY_LIST const& blended, std::function<void()> const& blend) {
  // Read before set_sides overwrites it, for the faces to get it back at the end.
  sheet_content const content = body->lump()->shell()->face()->cont();
  for (SHELL const* shell : shells_of(blended).array<SHELL>()) {
    close_gaps(plane_gaps_of(shell));
    set_sides(shell, single_sided, void_on_both_sides);
    if (!is_right_side_out(shell)) bl_sys_error(BL_CAP_COMPLEX);
  }
  blend();
  // The covers go first, so that the check at the end sees the sheet as the caller gets it.
  open_gaps(body);
  set_sides(body, double_sided, content);
  reject_faulty_changes(body);
}

}  // namespace qel
