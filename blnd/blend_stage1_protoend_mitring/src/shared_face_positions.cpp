/*
 * Finds where the springs of two blends cross on a face they share, which is where their mitre
 * ends on that side. spring_stretch supplies a coedge's curve, or the support spring for a flank
 * that uses its support, and spring_crossing_search intersects two of them and keeps the crossing
 * nearest the vertex. A mitre surface, if given, is a gate that a spring must reach. The search
 * within the springs can change the sheet: coedges short of the crossing are deleted and the
 * flank's spring is replaced. The other searches change nothing.
 */
#include "blnd/blend_stage1_protoend_mitring/src/shared_face_positions.hpp"

#include <algorithm>
#include <optional>
#include <vector>

#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_stage1_geom/point_cur_tests.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_curves.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_edge_utilities.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_site.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

namespace {

constexpr double line_reach = 10.0;  // In sizes of the body.

// A coedge of a spring, with the curve that stands for it.
class spring_stretch {
 public:
  // The support spring is found for the flank's own coedge alone. For a later coedge of a flank on
  // its support, path() stays null and cross_within passes it by.
  spring_stretch(mitre_flank const& flank, COEDGE* coedge) : flank_(flank), coedge_(coedge) {
    if (flank.use_support && coedge == flank.spring)
      support_spring_ = find_support_spring(coedge, flank.corner_end == at_start);
  }

  bool on_support() const { return flank_.use_support; }
  EDGE const* edge() const { return coedge_->edge(); }
  QELposition const& corner() const { return flank_.corner()->position(); }

  // Null when the edge has no geometry or no support spring was found. cross_within and anywhere
  // test for that; holds does not, so it must come after such a test.
  curve const* path() const {
    if (on_support()) return support_spring_.get();
    return edge()->geometry() ? &edge()->geometry()->equation() : nullptr;
  }

  pcurve const* lateral_pcurve() const {
    ATTRIB_SPRING const* marker = on_support() ? nullptr : find_spring_attrib(edge());
    return marker ? marker->lateral_pcur() : nullptr;
  }

  // A support spring is not bounded by the edge, so the point itself is tested. On an edge the
  // parameter is first brought into range by whole periods: with period 6.28 and a range of 6 to
  // 7, a crossing at 0.3 becomes 6.58 and is held.
  bool holds(QELposition const& point, double t) const {
    if (on_support()) return path()->test_point_tol(point);
    QELinterval const range = edge()->curve_range();
    return range >> reduce_to_range(range, path()->natural_period(), t);
  }

 private:
  mitre_flank const& flank_;
  COEDGE* coedge_;
  std::unique_ptr<curve> support_spring_;
};

// The coedges of a spring, from the one at the mitred corner on. Something that stands on the support, however far
// away, divides it with a side cap.
std::vector<COEDGE*> stretches_from(COEDGE* corner) {
  auto const on_spring = [](COEDGE const* coedge) { return segment_kinds::runs_along(find_seg_attrib(coedge)); };
  bool const backwards = on_spring(corner->previous());
  std::vector<COEDGE*> stretches{corner};
  auto const beyond = [&] { return backwards ? stretches.back()->previous() : stretches.back()->next(); };
  // Stopping at the corner keeps a spring that fills its whole loop from being walked for ever.
  while (on_spring(beyond()) && beyond() != corner) {
    stretches.push_back(beyond());
    if (!mitres_pass_what_divides_a_spring()) break;
  }
  return stretches;
}

QELbox box_beside(EDGE const* edge) {
  return boxes_round_edges_have_a_margin() ? enlarge_box(get_edge_box(edge), QELresabs) : get_edge_box(edge);
}

class spring_crossing_search {
 public:
  spring_crossing_search(mitre_flank& own, mitre_flank& other, QELposition const& vertex_pos, surface const* gate)
      : own_(own), other_(other), vertex_pos_(vertex_pos), gate_(gate) {}

  // Tries the coedges of one spring against those of the other. A later pair must be nearer the
  // vertex by more than QELresabs to displace an earlier one, so a crossing at the end two coedges
  // share does not cause a needless step.
  std::optional<QELposition> within_springs() {
    std::vector<COEDGE*> const own = stretches_from(own_.spring), other = stretches_from(other_.spring);
    std::optional<QELposition> nearest, fallback;
    std::size_t own_crossed = 0, other_crossed = 0;
    for (std::size_t j = 0; j < other.size(); ++j) {
      for (std::size_t i = 0; i < own.size(); ++i) {
        std::optional<QELposition> outside;
        auto const found = cross_within(spring_stretch(own_, own[i]), spring_stretch(other_, other[j]), outside);
        // A straight spring may cross a round one once more, behind the vertex.
        if (found && (!nearest || distance(*found, vertex_pos_) < distance(*nearest, vertex_pos_) - QELresabs)) {
          nearest = found;
          own_crossed = i;
          other_crossed = j;
        }
        // A crossing off the edges counts just for the two coedges at the corner, and is used when
        // no pair holds one. The flanks then keep their springs.
        if (i == 0 && j == 0) fallback = outside;
      }
    }
    if (!nearest) return fallback;
    return step_to(own_, own, own_crossed) && step_to(other_, other, other_crossed) ? nearest : std::nullopt;
  }

  std::optional<QELposition> anywhere() const {
    spring_stretch const a(own_, own_.spring), b(other_, other_.spring);
    if (!a.path() || !b.path()) return std::nullopt;
    auto const endless = [](curve const* path) { return is_straight(path) && !path->subsetted(); };
    QELbox box = QELbox::everywhere();
    if (endless_springs_cross_near_the_body() && (endless(a.path()) || endless(b.path()))) {
      // An unbounded straight spring could cross the other far away, so the search is confined to
      // the body's box grown by ten times its size each way. A body from 0 to 2 gives a box from
      // -20 to 22.
      QELbox const body = get_body_box(get_owning_body(own_.edge_coedge));
      QELvector const reach = line_reach * (body.high() - body.low());
      box = QELbox(body.low() - reach, body.high() + reach);
    }
    QELposition at_gate;
    if (gated() && !pos_from_cur_sur(a.path(), gate_, box, vertex_pos_, NULL_REF, NULL_REF, at_gate))
      return std::nullopt;

    curve_curve_list crossings = crossings_of(a, b, box);
    // On a parametric face only the edges themselves have been tried.
    if (!crossings && a.lateral_pcurve() && b.lateral_pcurve()) crossings = int_cur_cur(*a.path(), *b.path(), box);
    std::optional<QELposition> nearest;
    for (curve_curve_int const& crossing : records_of(crossings)) keep_nearer(nearest, crossing.int_point);
    return nearest;
  }

  // Crossings off the edges and the one held by both compete here, so the nearest wins whether or
  // not the edges reach it.
  std::optional<QELposition> beside_own_edge() const {
    std::optional<QELposition> nearest;
    if (auto const inside =
            cross_within(spring_stretch(own_, own_.spring), spring_stretch(other_, other_.spring), nearest)) {
      keep_nearer(nearest, *inside);
    }
    return nearest;
  }

 private:
  bool gated() const { return gate_ && !own_.use_support; }

  // The springs may cross beyond the place where just one of them passes the gate.
  bool reaches_gate(spring_stretch const& spring) const {
    double t = 0.0;
    QELposition at_gate;
    return !spring.on_support() &&
           pos_from_edge_sur(spring.edge(), gate_, box_beside(spring.edge()), vertex_pos_, t, at_gate);
  }

  void keep_nearer(std::optional<QELposition>& held, QELposition const& point) const {
    if (!held || distance_sq(point, vertex_pos_) < distance_sq(*held, vertex_pos_)) held = point;
  }

  // Drops the coedges between the corner and the one that holds the crossing.
  static bool step_to(mitre_flank& flank, std::vector<COEDGE*> const& stretches, std::size_t crossed) {
    // For a crossing on the third coedge the first two are deleted. With none to pass, all_of over
    // an empty range answers true. The flank points at its new coedge before the old ones go.
    flank.spring = stretches[crossed];
    return std::all_of(stretches.begin(), stretches.begin() + crossed, delete_sheet_coedge);
  }

  std::optional<QELposition> cross_within(spring_stretch const& a, spring_stretch const& b,
                                          std::optional<QELposition>& outside) const {
    if (!a.path() || !b.path()) return std::nullopt;
    // A support spring is not the curve of its own edge, so that edge's box would not suit it. The
    // other edge's box is used instead.
    QELbox const box = box_beside(a.on_support() ? b.edge() : a.edge());
    if (gated() && !reaches_gate(a) && !reaches_gate(b)) {
      QEL_TRACE(blend1_module_header, 30, "\nFailed to find intersection.");
      return std::nullopt;
    }
    std::optional<QELposition> inside;
    curve_curve_list const crossings = crossings_of(a, b, box);
    for (curve_curve_int const& crossing : records_of(crossings)) {
      bool const held = a.holds(crossing.int_point, crossing.param1) && b.holds(crossing.int_point, crossing.param2);
      keep_nearer(held ? inside : outside, crossing.int_point);
    }
    return inside;
  }

  curve_curve_list crossings_of(spring_stretch const& a, spring_stretch const& b, QELbox const& box) const {
    // Two support springs are taken to cross where their corners coincide and nowhere else. The
    // zero parameters do no harm, since holds tests the point on a support spring.
    if (a.on_support() && b.on_support()) {
      return a.corner() == b.corner() ? std::make_unique<curve_curve_int>(nullptr, a.corner(), 0.0, 0.0) : nullptr;
    }
    if (!a.lateral_pcurve() || !b.lateral_pcurve()) {
      QEL_TRACE(blend1_module_header, 30, "\nUsing cci to intersect spring curves.");
      return int_cur_cur(*a.path(), *b.path(), box);
    }
    QEL_TRACE(blend1_module_header, 30, "\nUsing ccs to intersect spring curves.");
    surface const& support = own_.edge_coedge->face()->geometry()->equation();
    return d3_cu_cu_on_sf_int(*a.path(), a.edge()->curve_range(), a.lateral_pcurve(), *b.path(),
                              b.edge()->curve_range(), b.lateral_pcurve(), support, support.param_range(box));
  }

  mitre_flank& own_;
  mitre_flank& other_;
  QELposition vertex_pos_;
  surface const* gate_;
};

}  // namespace

// On false, result_pos is left as it was. With within_springs the flanks may come back with other
// springs, so a pointer to a former spring coedge must be fetched again.
bool find_same_face_pos(mitre_flank& this_flank, mitre_flank& other_flank, QELposition const& vertex_pos,
                        bool within_springs, surface const* mitre_surface, QELposition& result_pos) {
  QEL_TRACE(blend1_module_header, 30, "\nFinding intersection of spring curves on shared face.");
  if (mitre_surface) QEL_TRACE(blend1_module_header, 30, "\nIntersecting spring curve with mitre surface.");
  spring_crossing_search search(this_flank, other_flank, vertex_pos, mitre_surface);
  std::optional<QELposition> const found = within_springs ? search.within_springs() : search.anywhere();
  if (!found) {
    QEL_TRACE(blend1_module_header, 10, "\nFailed to find intersection. Returning FALSE.");
    return false;
  }
  result_pos = *found;
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nFound intersection at position ", result_pos);
  return true;
}

bool find_nearest_spring_crossing(mitre_flank& this_flank, mitre_flank& other_flank, QELposition const& vertex_pos,
                                  bool on_edge, surface const* mitre_surface, QELposition& result_pos) {
  // A const search deletes no coedge and leaves the flanks their springs.
  spring_crossing_search const search(this_flank, other_flank, vertex_pos, mitre_surface);
  std::optional<QELposition> const found = on_edge ? search.beside_own_edge() : search.anywhere();
  if (found) result_pos = *found;
  return found.has_value();
}

}  // namespace qel
