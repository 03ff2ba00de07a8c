/*
 * Decides whether cross-sections (slices) of a variable-radius blend can be used. A candidate
 * passes slice_check only if its radii, its place relative to the defining curve, the run of its
 * springs and its pace from a neighbouring slice are acceptable, and if no negative radius turns
 * up between the two. That last test fits a cubic to the end radii and slopes, and evaluates a
 * real slice only where the cubic dips low. Separate tests sample a whole blend for a contact that
 * slips past the other support, and a span for a constant radius. The slices passed in are only
 * read; answers come back as a flag, a parameter or debug output.
 */
#include "blnd/blend_stage1_geom_var/slice_checks.hpp"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/blend_surfaces/list_of_contacts.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/model/geometry_holders.hpp"

namespace qel {

namespace {

constexpr double dip_share = 0.1;             // of the larger end radius
// As an angle this is about 75.5 degrees, so a spring may lean that far from the slice's normal
// and still pass.
constexpr double least_alignment = 0.25;      // of a spring with the defining curve, as a cosine
constexpr double greatest_centre_pace = 5.0;  // for the defining curve's

// r0 + c1 t + c2 t^2 + c3 t^3 for t from 0 to 1.
struct cubic {
  double value(double t) const { return r0 + t * (c1 + t * (c2 + t * c3)); }

  // Solves c1 + 2 c2 t + 3 c3 t^2 = 0 after dividing by c3. neg_cubic asks only about laws that
  // fall at t = 0 and rise at t = 1; for those just one root lies inside, and it is the minimum.
  std::optional<double> lowest_inside() const {
    auto const inside = [](double t) { return t > 0.0 && t < 1.0; };
    if (std::fabs(c3) < QELresnor) {
      // The vertex of a parabola, returned without the inside test, because a law that falls at 0
      // and rises at 1 has it in between. For 1 - 4t + 4t^2 it is 0.5 * 4 / 4 = 0.5.
      return std::fabs(c2) < QELresnor ? std::nullopt : std::optional(-0.5 * c1 / c2);
    }
    double const p = c2 / c3, root_sq = p * p - 3.0 * c1 / c3;
    if (root_sq < 0.0) return std::nullopt;
    double const first = -(p + std::sqrt(root_sq)) / 3.0, second = -(p - std::sqrt(root_sq)) / 3.0;
    if (!inside(first)) return inside(second) ? std::optional(second) : std::nullopt;
    // This is the second derivative, 2 c2 + 6 c3 t, at the smaller root; a positive value means a
    // minimum there.
    bool const first_is_lowest = c3 * (6.0 * first + 2.0 * p) > 0.0;
    return !inside(second) || first_is_lowest ? first : second;
  }

  double r0, c1, c2, c3;
};

// The cubic only proposes a place; the radius of the slice evaluated there decides. A proposal at
// or beyond an end is dropped, and a slice that cannot be made counts as not negative.
bool negative_at_dip(ATTRIB_VAR_BLEND& att, v_bl_contacts const& a, v_bl_contacts const& b, blend_surface_side side,
                     double tolerance) {
  std::optional<double> const dip =
      neg_cubic(a.v, a.radius[side], a.radius_slope(side), b.v, b.radius[side], b.radius_slope(side));
  if (!dip || *dip <= a.v || *dip >= b.v) return false;
  v_bl_contacts const slice = att.blend_splsur()->eval_springs(*dip, 0, &a);
  return slice.made() && slice.radius[side] < tolerance;
}

// A null law counts as constant. For a span from 0 to 10 the radii at 3.3, 5.6, 7.9 and 10 are
// compared with the one at 0.
bool constant_between(var_radius const* law, double from, double to) {
  constexpr double samples[] = {0.33, 0.56, 0.79, 1.0};
  return !law || std::ranges::all_of(samples, [&](double share) {
    return std::fabs(law->radius(from + share * (to - from)) - law->radius(from)) <= QELresnor;
  });
}

// How far the contact on one side lies from the other support, on the side of the centre.
double height_over_other(v_bl_contacts const& slice, blend_surface_side side) {
  blend_surface_side const other = side == blend_left ? blend_right : blend_left;
  SVEC const& beside = slice.svec[other];
  QELposition const& contact = slice.contact[side].P;
  surface_foot const foot = beside.sf().find_foot(contact, beside.uv(), {.beyond_edges = true});
  // Turns the foot's normal to agree with the slice's own direction, so that the sign of the
  // height does not depend on which way the surface's normal points.
  double const outwards = dot(foot.normal, slice.towards[other][0]) > 0.0 ? 1.0 : -1.0;
  return outwards * dot(foot.point - contact, foot.normal);
}

void debug_slice(char const* prefix, v_bl_contacts const& slice) {
  orvo_printf("%sv %g level %d centre", prefix, slice.v, slice.level);
  slice.centre().debug(debug_file_ptr);
  for (blend_surface_side const side : both_blend_sides) {
    orvo_printf("\n%s%s radius %g contact", prefix, side == blend_left ? "left" : "right", slice.radius[side]);
    slice.contact[side].P.debug(debug_file_ptr);
  }
  orvo_printf("\n");
}

}  // namespace

// Returns a parameter where the cubic through both radii and slopes falls to a tenth of the larger
// radius or lower, so a result does not yet mean a negative radius. With radii 1 and 1 over a span
// of 1, slopes -4 and 4 give 1 - 4t + 4t^2, which is 0 at 0.5, so 0.5 is returned. Slopes -3 and 3
// leave 0.25 there, and nothing is returned.
std::optional<double> neg_cubic(double w0, double r0, double s0, double w1, double r1, double s1) {
  // A negative end needs no cubic; the answer is a point just inside that end.
  if (r0 < 0.0) return w0 + QELresnor;
  if (r1 < 0.0) return w1 - QELresnor;
  double const h = w1 - w0;
  // Without a fall at the start and a rise at the end there is no dip to look for. A span that is
  // too short or runs backwards also ends here, before anything relies on h.
  if (s0 >= 0.0 || s1 <= 0.0 || h < QELresnor) return std::nullopt;

  double const rise = r1 - r0;
  cubic const law{r0, s0 * h, 3.0 * rise - (2.0 * s0 + s1) * h, (s0 + s1) * h - 2.0 * rise};
  std::optional<double> const t = law.lowest_inside();
  double const greatest = std::max(r0, r1);
  if (!t) return std::nullopt;
  // With both radii this close to zero a share of the larger one says nothing, so the middle is
  // proposed.
  if (greatest < QELresabs) return 0.5 * (w0 + w1);
  return law.value(*t) <= dip_share * greatest ? std::optional(w0 + *t * h) : std::nullopt;
}

bool neg_rad_in_span(ATTRIB_VAR_BLEND* att, v_bl_contacts const* a, v_bl_contacts const* b) {
  if (!a || !b || att->radius_form() == fixed_distance || a->level < 0 || b->level < 0) return false;
  // Zero itself is never below the tolerance, so a radius that runs out to nothing is accepted in
  // either case.
  double const tolerance = tiny_negative_radii_count_as_zero() ? -QELresmch : 0.0;
  for (v_bl_contacts const* const slice : {a, b}) {
    if (std::min(slice->radius[blend_left], slice->radius[blend_right]) < tolerance) return true;
  }
  // The cubic needs slopes at both ends, and a slice of level 0 is not asked for them; only its
  // own radii count.
  if (a->level == 0 || b->level == 0) return false;
  return negative_at_dip(*att, *a, *b, blend_left, tolerance) ||
         (att->two_radii() && negative_at_dip(*att, *a, *b, blend_right, tolerance));
}

bool far_slice_ok(v_bl_contacts const& slice, v_bl_contacts const* other, ATTRIB_VAR_BLEND* att) {
  double const largest = std::max(slice.radius[blend_left], slice.radius[blend_right]);
  if (slice.level < 0 || std::min(slice.radius[blend_left], slice.radius[blend_right]) < -QELresnor) return false;
  // Such a defining curve is the path of a ball's centre. The centre of another section, such as an elliptic one, only
  // keeps near to it.
  constexpr double other_sections = 3.0;
  // With radii of 2 and 1 the centre must stay closer than 2 to the reference point for a circular
  // section, and closer than 6 for another one.
  double const farthest = att->is_circular() ? largest : other_sections * largest;
  if (bl_new_def.count() >= 2 && CUR_is_intcurve(att->def_curve()->equation()) &&
      distance(slice.reference, slice.centre()) >= farthest) {
    return false;
  }
  if (slice.level > 0) {
    for (blend_surface_side const side : both_blend_sides) {
      // The sign matters as well as the angle: a spring that runs backwards gives a negative
      // cosine and fails.
      if (dot(slice.normal, normalise(slice.contact[side].deriv(1))) < least_alignment) return false;
    }
    // For a ball this is zero but for rounding. Where the two sides change differently, either contact may lead.
    double const lead = dot(slice.normal, slice.left_pt() - slice.right_pt());
    bool const concave = att->cvxty() == bl_ed_concave || att->cvxty() == bl_ed_concave_cusp;
    if (att->is_circular() && (concave ? -lead : lead) < -QELresabs) return false;
  }
  // Compares the way covered by the centre with that along the defining curve. If the reference
  // points are 0.2 apart, the centres may be up to 1 apart. Without a usable neighbour this test
  // is passed.
  return !other || other->level < 0 ||
         distance(slice.centre(), other->centre()) <=
             greatest_centre_pace * distance(slice.reference, other->reference);
}

// Stricter than far_slice_ok, since a trial without derivatives fails at once. The dip search
// comes last, so its extra slice is evaluated only for a trial that has passed everything else.
bool slice_check(v_bl_contacts const& trial, v_bl_contacts const& end_slice, ATTRIB_VAR_BLEND* att) {
  return trial.level > 0 && far_slice_ok(trial, &end_slice, att) && !att->blend_splsur()->blend_too_big(trial) &&
         !neg_rad_in_span(att, &end_slice, &trial);
}

// Looks on each side for a height that is not negative at both ends of the blend but drops below
// zero in between. The slices already made give the first stations, and the search then narrows
// around the lowest one.
bool contact_passes_edge(ATTRIB_VAR_BLEND const& att) {
  constexpr double near_the_edge = 0.1;  // of the section's width
  constexpr int halvings = 12;
  var_blend_spl_sur const& swept = *att.blend_splsur();
  bool const between_faces = std::ranges::all_of(
      both_blend_sides, [&](blend_surface_side side) { return swept.support(side).type() == blend_support_surface; });
  if (!att.two_radii() || !swept.radius_law().has_radius_function() || !between_faces) return false;

  QELinterval const range = att.base_v_range();
  std::vector<double> stations{range.start_pt()};
  for (v_bl_contacts const& slice : att.contacts().slices()) {
    // The negative margin leaves out slices at the ends of the range, which are added as stations
    // of their own.
    if (range.contains(slice.v, -QELresnor)) stations.push_back(slice.v);
  }
  stations.push_back(range.end_pt());
  for (blend_surface_side const side : both_blend_sides) {
    double width = 0.0;
    auto const height_at = [&](double v) {
      v_bl_contacts const slice = swept.eval_springs(v, 0);
      // The largest value can never be the lowest height, so a failed slice does not steer the
      // search.
      if (!slice.made()) return DBL_MAX;
      // A by-product for the loop below, which compares the least height with the width of the
      // slice evaluated last.
      width = distance(slice.left_pt(), slice.right_pt());
      return height_over_other(slice, side);
    };
    std::vector<double> heights;
    std::ranges::transform(stations, std::back_inserter(heights), height_at);
    // A contact that is already past the support at an end is not a case of slipping past it
    // within the blend.
    if (std::min(heights.front(), heights.back()) < -QELresabs) continue;
    std::size_t const lowest = std::ranges::min_element(heights) - heights.begin();
    double least = heights[lowest], v = stations[lowest];
    // Half the wider gap to a neighbour. With stations 0, 4 and 10 and the lowest at 4, the step
    // is 3, so 1 and 7 are tried first, then places 1.5 either side of the best so far.
    double step = 0.5 * std::max(v - stations[lowest > 0 ? lowest - 1 : 0],
                                 stations[std::min(lowest + 1, stations.size() - 1)] - v);
    for (int i = 0; i < halvings && least < near_the_edge * width && least > -QELresabs; ++i, step *= 0.5) {
      for (double const beside : {v - step, v + step}) {
        double const height = range.contains(beside, 0.0) ? height_at(beside) : DBL_MAX;
        if (height < least) least = height, v = beside;
      }
    }
    if (least < -QELresabs) return true;
  }
  return false;
}

// Without two radii only the left law is compared, as it then stands for both sides.
bool is_constant_radius_blend(ATTRIB_VAR_BLEND* att, v_bl_contacts const* a, v_bl_contacts const* b) {
  if (!a || !b) return false;
  std::unique_ptr<var_radius> const left = att->make_radius_object(blend_left);
  if (!constant_between(left.get(), a->v, b->v)) return false;
  if (!att->two_radii()) return true;
  std::unique_ptr<var_radius> const right = att->make_radius_object(blend_right);
  return constant_between(right.get(), a->v, b->v);
}

void vbl_debug_slice(ATTRIB_VAR_BLEND* att) {
  orvo_printf("begin slice list debug\n");
  int number = 0;
  v_bl_contacts const* next = nullptr;
  std::list<v_bl_contacts> const& slices = att->contacts().slices();
  for (auto it = slices.begin(); it != slices.end(); ++it) {
    v_bl_contacts const& slice = *it;
    // The last slice has no successor; neg_rad_in_span then gets null and reports 0.
    next = std::next(it) == slices.end() ? nullptr : &*std::next(it);
    std::string const prefix = "[slice number " + std::to_string(++number) + " ] ";
    debug_slice(prefix.c_str(), slice);
    // The checks below are meant for the range of the radius parameters, so a slice outside it is
    // only printed.
    if (!(att->rad_param_range() >> slice.v)) continue;
    orvo_printf("%s radius_too_big: %d\n", prefix.c_str(), att->blend_splsur()->blend_too_big(slice));
    orvo_printf("%s negative_radius: %d\n", prefix.c_str(), neg_rad_in_span(att, &slice, next));
    orvo_printf("%s bad_slice: %d\n", prefix.c_str(), slice.level <= 0);
  }
  orvo_printf("end slice list debug\n");
}

}  // namespace qel
