/*
 * Tests whether a blend section has gone past the faces that close the blend at its end, and
 * predicts how much further it must run to do so. end_capped checks three points of a section
 * against the faces across the crossed edges, and its caller carries points_passed from one
 * section to the next. predict_endcap_extent instead sends lines from nine points of the section
 * along the blend and measures where they meet the faces ahead, widening the march's capping_box
 * for that end by places met.
 */
#include "blnd/blend_attrib_concurrent/src/marched_end_caps.hpp"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The samples lie at shares 0.1 to 0.9 of the section, so the springs themselves are left out.
constexpr int n_samples = 9;
using sample_points = std::array<QELposition, n_samples>;
using sample_depths = std::array<std::optional<double>, n_samples>;

bool is_concave_edge(EDGE const* edge) {
  EDGE_cvty const known = edge->get_convexity();
  // The convexity stored on the edge is used when it is known; only otherwise is the middle of the
  // edge examined.
  return known == edge_cvty_concave || (known == edge_cvty_unknown && bl_edge_mid_convex(edge) == bl_ed_concave);
}

sample_points points_across(march_record const& march, blend_slice const& slice) {
  QELposition const &left = slice.get_spring_pos(0), &right = slice.get_spring_pos(1), &centre = slice.spine_pos;
  QELvector const arm = left - centre;
  QELunit_vector const axis =
      normalise(march.convexity == blend_is_concave ? -slice.get_spine_dir() : slice.get_spine_dir());
  double const sweep = find_blend_angle(axis, right - centre, arm);
  // `arm` and `across` are square to each other and equally long, so the cosine and sine below
  // trace a circle that starts at the left spring. With a sweep of 90 degrees, share 0.5 lies at
  // 45 degrees.
  QELvector const across = arm.len() * normalise(axis * arm);
  sample_points points;
  for (int i = 0; i < n_samples; ++i) {
    double const share = (i + 1) / 10.0;
    points[i] = march.definition->kind() == blend_definition::is_chamfer
                    ? interpolate(share, left, right)
                    : centre + std::cos(share * sweep) * arm + std::sin(share * sweep) * across;
  }
  return points;
}

// How far each point is behind the face, along the blend. The places met go into the box.
sample_depths depths_to(FACE const* face, sample_points const& points, QELunit_vector const& along, double reach,
                        QELbox& region) {
  sample_depths depths;
  QELbox box = get_face_box(face);
  for (int i = 0; i < n_samples; ++i) {
    // The box is widened to hold the start of the line, which may lie away from the face.
    box |= points[i];
    straight path(points[i], along);
    path.limit(QELinterval(-reach, reach));
    curve_surf_list const hits = int_cur_sur(path, face->geometry()->equation(), {}, box);
    for (curve_surf_int const& hit : records_of(hits)) {
      double const depth = (hit.int_point - points[i]) % along;
      // The smallest signed depth wins, not the nearest hit: of -2 and 3 it is -2. A sample whose
      // line meets nothing stays empty.
      if (depths[i] && depth >= *depths[i]) continue;
      depths[i] = depth;
      region |= hit.int_point;
    }
  }
  return depths;
}

// Beyond the deepest sample the face may be deeper still, by as much as it is beside it.
double margin_at(sample_depths const& depths, int i) {
  // Takes the sample before, or the one after if that is empty: depths of 4 here and 3.5 beside it
  // give 0.5. Sample `i` itself must have a depth.
  int const beside = i > 0 && depths[i - 1] ? i - 1 : i + 1;
  return beside < n_samples && depths[beside] ? std::fabs(*depths[i] - *depths[beside]) : 0.0;
}

FACE* face_ahead(march_record const& march, int side, bool forwards) {
  std::vector<blend_int*> contacts = march.support(side)->contacts();
  // Looks from the end the march is heading for, and takes the first contact that touches its face
  // before or after. The order of the list is relied on; without such a contact an error is
  // raised.
  if (forwards) std::ranges::reverse(contacts);
  auto const found = std::ranges::find_if(contacts, [](blend_int* contact) {
    blend_int_face* const on_face = as_face_contact(contact);
    return on_face && (on_face->ffi().before != cont_out || on_face->ffi().after != cont_out);
  });
  if (found == contacts.end()) sys_error(BL_INTERNAL_ERR);
  return face_across((*found)->capping_coed(leaving_side));
}

}  // namespace

// `points_passed` is read as well as written, so it must be kept from one section to the next. If
// the last call got past the left spring and this one fails there, the section is coming back and
// the result is true, with the count set to 0. A missing slice counts as capped and leaves the
// count alone.
bool end_capped(march_record const& march, blend_slice const* slice, crossing_pair const& crossed, int& points_passed) {
  if (!slice) return true;
  FACE* faces[2] = {};
  double outwards[2] = {1.0, 1.0};
  for (int const side : {0, 1}) {
    COEDGE const* const coedge = crossed[side] ? crossed[side]->coedge : nullptr;
    faces[side] = face_across(coedge);
    if (coedge && is_concave_edge(coedge->edge())) outwards[side] = -1.0;
  }
  // One face may close both sides and is then tested once.
  if (faces[1] == faces[0]) faces[1] = nullptr;

  QELposition const &left = slice->get_spring_pos(0), &right = slice->get_spring_pos(1), &centre = slice->spine_pos;
  QELposition const points[] = {left, centre + march.radius(0.0, 0) * normalise((left - centre) + (right - centre)),
                                right};
  for (int i = 0; i < 3; ++i) {
    for (int const side : {0, 1}) {
      if (!faces[side] || !faces[side]->geometry()) continue;
      surface_foot const foot = faces[side]->geometry()->equation().find_foot(points[i]);
      // Positive means in front of the face, on the side its normal points to. Across a concave
      // edge the sign is turned round by `outwards`.
      double const beyond = sg_get_face_normal(faces[side], points[i]) % (points[i] - foot.point);
      if (outwards[side] * beyond >= 0.0) continue;
      bool const comes_back = i == 0 && points_passed > 0;
      points_passed = i;
      return comes_back;
    }
  }
  points_passed = 3;
  return true;
}

double predict_endcap_extent(march_record& march, blend_slice const& slice, bool forwards, FACE const* face,
                             FACE const* second) {
  if (!face && !second) {
    face = face_ahead(march, 0, forwards);
    second = face_ahead(march, 1, forwards);
  }
  // A lone second face is treated as the first.
  if (!face) std::swap(face, second);
  sample_points const points = points_across(march, slice);
  // Points the way the march goes, so a positive depth is still ahead and a negative one has been
  // passed.
  QELunit_vector const along = normalise(forwards ? slice.get_spine_dir() : -slice.get_spine_dir());
  double const reach = 100.0 * (slice.get_spring_pos(1) - slice.spine_pos).len();
  std::vector<sample_depths> rows;
  for (FACE const* ahead : {face, second == face ? nullptr : second}) {
    if (!ahead || !ahead->geometry()) continue;
    rows.push_back(depths_to(ahead, points, along, reach, march.capping_box[forwards ? 1 : 0]));
  }

  // The nearer face closes each sample.
  sample_depths const* deepest = nullptr;
  // `rows` is complete by now, so pointers into it stay valid. The nearer face is chosen at each
  // sample first, and the greatest of those depths is then kept with its row, so that margin_at
  // compares samples on the same face.
  int at = 0;
  for (int i = 0; i < n_samples; ++i) {
    sample_depths const* nearest = nullptr;
    for (sample_depths const& row : rows) {
      if (row[i] && (!nearest || *row[i] <= *(*nearest)[i])) nearest = &row;
    }
    if (!nearest || (deepest && *(*nearest)[i] <= *(*deepest)[at])) continue;
    deepest = nearest;
    at = i;
  }
  constexpr double slack = 1.1;
  if (!deepest || *(*deepest)[at] <= 0.0) return 0.0;
  // A deepest sample of 4 beside one of 3.5 gives 1.1 times (4 + 2 times 0.5), which is 5.5. A
  // tiny positive depth is raised to twice QELresabs.
  return std::max(slack * (*(*deepest)[at] + 2.0 * margin_at(*deepest, at)), 2.0 * QELresabs);
}

}  // namespace qel
