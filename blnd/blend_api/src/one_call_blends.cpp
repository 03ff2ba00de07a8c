/*
 * Rounds edges, chamfers edges or cuts a flat, each in a single call. Each entry point hands
 * api_frame three steps: the checks of its arguments, the journal entry and the work itself. The
 * helpers before them supply what the caller leaves out or cannot know: a resolution wide enough
 * for tolerant neighbours, the faces through a point, and the direction of a cut.
 */
#include "blnd/blend_api/one_call_blends.hpp"

#include "blnd/blend_api/blend_journal.hpp"
#include "blnd/blend_api/edge_operations.hpp"
#include "blnd/blend_api/flat_on_faces.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/base/messages/geomhusk.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// The edge is checked before its owner is asked for. An owner is listed once it has been tested,
// so a body with many edges is tested a single time.
void check_edges_of_solids(ENTITY_LIST const& edges) {
  ENTITY_LIST solids;
  for (ENTITY const* edge : edges) {
    check_edge(edge);
    ENTITY* owner = get_owner(edge);
    if (!solids.contains(owner) && !is_solid_body(owner)) sys_error(GEOMHUSK_NOT_ON_SOLID);
    solids.add(owner);
  }
}

// A resolution that swallows the gaps of the tolerant edges next to these; none when there are no such edges.
std::optional<double> resolution_near(ENTITY_LIST const& edges) {
  constexpr double margin = 1.1;
  std::optional<double> resolution;
  for (ENTITY const* edge : edges) {
    for (VERTEX const* vertex : vertices_of(edge)) {
      for (EDGE const* neighbour : edges_around(vertex)) {
        double tolerance = 0.0;
        if (!find_max_tolerance(neighbour, tolerance)) continue;
        // The widest gap decides, and the result does not fall below QELresabs. Tolerances of
        // 0.002 and 0.005 give 0.0055.
        resolution = std::max(resolution.value_or(QELresabs), margin * tolerance);
      }
    }
  }
  return resolution;
}

outcome chamfer_tolerantly(ENTITY_LIST const& edges, double left_range, double right_range) {
  std::optional<double> const widened = chamfers_keep_the_resolution() ? std::nullopt : resolution_near(edges);
  outcome result;
  {
    // The scope ends with this block, so the tolerances are brought up to date at the former
    // resolution.
    tolerance_scope resolution(QELresabs, widened.value_or(QELresabs));
    // A negative right range stands for a symmetric chamfer: 2 and -1 give 2 on both sides, while
    // 2 and 0 stay as they are.
    result = chamfer_edges(edges, left_range, right_range < 0.0 ? left_range : right_range);
  }
  if (result.ok() && widened) update_current_bb_modified_entities_tolerances();
  return result;
}

// The surface is tested without its bounds, so a face counts even if the point lies beyond its
// edges, as long as its surface runs through there.
std::vector<FACE*> faces_through(QELposition const& point, BODY const* body) {
  std::vector<FACE*> faces = faces_of(body);
  std::erase_if(faces, [&](FACE const* face) {
    if (!face->geometry()) return true;
    QELposition foot;
    face->geometry()->equation().point_perp(point, foot);
    return !same_point(foot, point);
  });
  return faces;
}

// Normals of reversed faces are turned first, so that all follow the sense of their faces. Each
// face has the same weight, whatever its size: (1, 0, 0) and (0, 1, 0) give about (0.71, 0.71, 0).
QELunit_vector mean_normal(QELposition const& point, std::span<FACE* const> faces) {
  QELvector sum;
  for (FACE const* face : faces) {
    QELunit_vector const normal = face->geometry()->equation().point_normal(point);
    sum += face->sense() == REVERSED ? -normal : normal;
  }
  return normalise(sum);
}

}  // namespace

outcome api_blend_edges(ENTITY_LIST const& edges, double radius, OrvoOptions* options) {
  return api_frame(
      "api_blend_edges", options,
      [&] {
        check_not_empty(edges);
        check_edges_of_solids(edges);
        check_non_neg_length(radius, "radius");
      },
      [&] { J_api_blend_edges(edges, radius, options); },
      [&] { blame_request(edges, [&] { check_outcome(blend_edges(edges, radius)); }); });
}

outcome api_chamfer_edges(ENTITY_LIST const& edges, double left_range, double right_range, OrvoOptions* options) {
  return api_frame(
      "api_chamfer_edges", options,
      [&] {
        check_not_empty(edges);
        // Unlike for rounds, the owner need not be a solid body. The ranges are not checked here,
        // as a negative right one has a meaning.
        for (ENTITY const* edge : edges) check_edge(edge);
      },
      [&] { J_api_chamfer_edges(edges, left_range, right_range, options); },
      [&] {
        blame_request(edges, [&] {
          check_outcome(bulletin_block([&] { return chamfer_tolerantly(edges, left_range, right_range); }));
        });
      });
}

outcome api_make_flat_on_faces(QELposition const& point, double offset, QELunit_vector const* normal,
                               FACE* const* faces, int nface, BODY* body, OrvoOptions* options) {
  return api_frame(
      "api_make_flat_on_face", options,
      [&] {
        if (body) check_body(body);
        // Without a list the faces are sought on the body, and the count is not looked at.
        if (!faces) return;
        check_array_length(nface);
        for (int i = 0; i < nface; ++i) check_face(faces[i]);
      },
      [&] { J_api_make_flat_on_faces(point, offset, normal, faces, nface, body, options); },
      [&]() -> outcome {
        // Written as a negation, the test also turns away an offset that is not a number. Negative
        // offsets pass by their size.
        if (!(std::abs(offset) >= QELresabs)) return API_ZERO_OFFSET;
        std::vector<FACE*> const cut =
            faces ? std::vector(faces, faces + std::max(nface, 0)) : faces_through(point, body);
        if (!faces && cut.empty()) return outcome(BL_NO_FACES_OR_BODY);
        // A direction from the caller is taken as it is, and the mean is worked out just when
        // there is none.
        QELunit_vector const direction = normal ? *normal : mean_normal(point, cut);
        return make_flat_on_faces(point, offset, &direction, cut.data(), static_cast<int>(cut.size()));
      });
}

}  // namespace qel
