// A holdline spring runs along the boundary of its face, so its contacts come from the topology, not from crossings.
#include <cmath>
#include <optional>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Builds the contacts of a spring that follows the boundary. The vertices must be done first:
// matching the other support's contacts skips parameters that are already taken, and relies on
// knowing whether a vertex was met. Either step may fail halfway and leave contacts behind, which
// the caller clears.
class holdline_imprinter {
 public:
  explicit holdline_imprinter(support_face& support)
      : support_(support), spring_(*support.point_curve->cur()), boundary_(coedges_of(support.face())) {
    // Coedges without an edge have no geometry to compare with, and edges with a face-face blend
    // attribute are not taken as boundary here.
    std::erase_if(boundary_,
                  [](COEDGE const* coedge) { return !coedge->edge() || find_ffblend_attrib(coedge->edge()); });
  }

  bool imprint_vertices() {
    for (COEDGE* coedge : boundary_) {
      std::optional<double> const t = free_param_at(coedge->end()->position());
      if (t && !record_corner(as_face_contact(support_.request_int(*t))->ffi(), coedge, *t)) return false;
    }
    met_vertex_ = support_.first_int() != nullptr;
    return true;
  }

  bool match_contacts(support_face const& other) {
    // With nothing to match, the vertex contacts alone decide the outcome.
    if (!other.first_int()) return true;
    for (blend_int* contact : other.contacts()) {
      if (contact->before() == bl_cont_out && contact->after() == bl_cont_out) continue;
      if (support_.lookup(contact->param())) continue;
      blend_int* match = find_matching_blend_int(contact, &support_, nullptr);
      if (match && !place_on_boundary(as_face_contact(match)->ffi())) return false;
    }
    // Contacts alone do not show that the spring stays on the boundary between them, so a place
    // midway is tried too: 5 for contacts from 2 to 8.
    return follows_boundary_at(0.5 * (other.first_int()->param() + other.last_int()->param()));
  }

 private:
  // Where the spring passes through the point, unless it has its contacts there already.
  std::optional<double> free_param_at(QELposition const& point) const {
    QELinterval const range = spring_.param_range();
    QELposition foot;
    double t = reduce_to_range(range, spring_.param_period(), spring_.point_perp(point, foot));
    if (!(range >> t) || !same_point(point, foot)) return std::nullopt;
    // The seam of a closed spring is one point with two parameters. On a range from 0 to 10, a
    // vertex there that finds 0 taken is given 10.
    if (support_.lookup(t) && spring_.closed()) {
      t = std::fabs(t - range.start_pt()) < QELresnor ? range.end_pt() : range.start_pt();
    }
    return support_.lookup(t) ? std::nullopt : std::optional(t);
  }

  // False unless the spring runs along one of the two coedges there, or straight on along both.
  bool record_corner(face_face_int& record, COEDGE* entering, double t) const {
    record.param = t;
    record.entering = entering;
    record.leaving = entering->next();
    record.entering_param = edge_param_at_end(record.entering);
    record.leaving_param = edge_param_at_start(record.leaving);

    // The spring shares the faint kinks of the boundary.
    QELunit_vector const tangent = spring_.eval_direction(t, 1), before = spring_.eval_direction(t, -1);
    QELunit_vector const arriving = coedge_end_dir(record.entering);
    QELunit_vector const leaving = coedge_start_dir(record.leaving);
    bool const along_entering = biparallel(tangent, arriving) || biparallel(before, arriving);
    bool const along_leaving = biparallel(tangent, leaving) || biparallel(before, leaving);
    // Neither coedge along the spring is a failure, and so is both, unless the boundary goes
    // straight on. If they double back, the spring cannot follow one after the other.
    if (along_entering == along_leaving && !(along_entering && dot(arriving, leaving) > 0.0)) return false;

    bool const with = dot(along_entering ? arriving : leaving, tangent) > 0.0;
    record.tang = with ? tang_with : tang_against;
    // A spring that runs with the entering coedge only is on the boundary before and out after;
    // one that runs against it is out before and on after.
    record.before = (with ? along_entering : along_leaving) ? cont_on : cont_out;
    record.after = (with ? along_leaving : along_entering) ? cont_on : cont_out;
    return true;
  }

  static std::optional<double> edge_param_of(EDGE const* edge, QELposition const& point) {
    std::unique_ptr<curve> const path = edge->oriented_curve();
    if (!path) return std::nullopt;
    QELposition foot;
    double t = path->point_perp(point, foot);
    if (!same_point(point, foot)) return std::nullopt;
    // Here the parameter is returned as found, neither reduced to the edge's range nor tested
    // against it.
    if (edge->periodic() && !holdlines_stay_within_closed_edges()) return t;
    t = reduce_to_range(edge->param_range(), path->natural_period(), t);
    return edge->param_range() >> t ? std::optional(t) : std::nullopt;
  }

  // Between vertices a new contact has taken its coedge from its neighbours, and needs only to be checked.
  bool place_on_boundary(face_face_int& record) const {
    for (COEDGE* coedge : boundary_) {
      std::optional<double> const t = edge_param_of(coedge->edge(), record.int_point);
      if (!t) continue;
      // The point has been found on an edge, which is all that is asked once a vertex contact
      // exists; the record stays as it is.
      if (met_vertex_) return true;
      record.entering = record.leaving = coedge;
      record.entering_param = record.leaving_param = *t;
      record.before = record.after = cont_on;
      double const agreement =
          dot(coedge_param_dir(coedge, by_sense_of(coedge, *t)), spring_.eval_direction(record.param));
      record.tang = agreement > 0.0 ? tang_with : tang_against;
      return true;
    }
    return false;
  }

  bool follows_boundary_at(double t) {
    constexpr double side_step = 10.0;
    // A contact already at the middle would be returned instead of a new one, so the probe moves
    // aside by ten times the resolution.
    if (support_.lookup(t)) t += side_step * QELresabs;
    if (support_.lookup(t)) return false;
    blend_int_face* probe = as_face_contact(support_.request_int(t));
    // The probe is for testing only and must not stay in the list. Its record is still read
    // afterwards, so removal must not destroy it.
    support_.remove_int(probe);
    return place_on_boundary(probe->ffi());
  }

  support_face& support_;
  curve const& spring_;
  std::vector<COEDGE*> boundary_;
  // Set once the vertices are done; it decides whether a contact between vertices is filled in or
  // only checked.
  bool met_vertex_ = false;
};

}  // namespace

bool support_face::imprint_holdline(support_face* holdline) {
  if (point_curve->cur()) {
    holdline_imprinter imprinter(*this);
    // True needs both steps to succeed and at least one contact; after a failed step the support
    // is left with none.
    if (imprinter.imprint_vertices() && imprinter.match_contacts(*holdline)) return first_int() != nullptr;
  }
  clear_ints();
  return false;
}

}  // namespace qel
