/*
 * Gives a round face its new surface, and the edges along its supports their new curves. A round
 * on two supports gets its surface and both springs from one computation, and they are handed to
 * the model together. A round on one support goes the other way: its old support curve is checked,
 * replaced if need be and put on the edges first, and the surface is made afterwards. In both
 * cases the geometry is kept in the group under the request's index, and the model receives
 * objects built from it through the healing calls.
 */
#include "blnd/blend_reblendhusk/src/face_rebuilding.hpp"

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/support_chain.hpp"
#include "blnd/blend_reblendhusk/round_on_face.hpp"
#include "blnd/blend_reblendhusk/src/blend_face_queries.hpp"
#include "blnd/blend_reblendhusk/src/reblend_debug.hpp"
#include "blnd/blend_reblendhusk/src/support_curve.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/healing/healed_geometry.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// A null face or one without geometry counts as not parametric, so no parameter curve is handed
// over for it.
bool is_parametric(FACE const* face) { return face && face->geometry() && face->geometry()->equation().parametric(); }

// A missing or undefined image leaves the coedge untouched. The partner of a blend coedge runs the
// other way and needs the image reversed.
void hand_over_pcurve(COEDGE* coedge, pcurve const* image, bool reversed) {
  if (!image || image->undefined()) return;
  rq_set_geometry(coedge, new PCURVE(reversed ? -*image : *image));
  rq_set_computed(coedge);
}

// The curve runs with the coedges of the blend face. Where a feature has cut into the spring, the chain has other edges
// in between.
void hand_over_spring(point_cur const& spring, coedge_chain const& chain, FACE const* support,
                      bool blend_is_parametric) {
  // A spring that has shrunk to a point has no curve to give, so its edges keep what they have.
  if (!spring.is_curve()) return;
  geometry_use<CURVE> const path(make_curve(*spring.cur()));
  for (COEDGE* coedge : chain.coedges()) {
    // Edges that a feature has put into the chain border other faces and must not get the spring's
    // curve.
    if (face_across(coedge) != support) continue;
    EDGE* const edge = coedge->edge();
    rq_set_geometry(edge, path.get());
    // The curve runs with the coedge, so the edge lies to the curve as the coedge lies to the
    // edge. If the coedge is reversed, the edge is reversed against the curve too, and the two
    // reversals cancel.
    rq_set_sense(edge, coedge->sense());
    rq_set_computed(edge);
    if (blend_is_parametric) hand_over_pcurve(coedge, spring.bl_pcur(), false);
    if (is_parametric(face_across(coedge))) hand_over_pcurve(coedge->partner(), spring.other_pcur(), true);
  }
}

void hand_over_surface(FACE* face, surface const& shape) {
  rq_set_geometry(face, make_surface(shape));
  // The old sense is overwritten, so the surface must already have its normal on the side that the
  // face needs.
  rq_set_sense(face, FORWARD);
}

// Null, with the face taken off the group, when it cannot be made at all.
template <class Find>
ffblend_geom* make_geometry(blend_group& group, rebuild_request const& request, Find const& find) {
  // A reference into the group, so the result stays there even when it proves impossible. The
  // sweep over the group passes over faces with an entry, and such a face is not tried again. A
  // null result without an error leaves the face open to another try.
  ffblend_geom_ptr& geom = group.geoms[request.index];
  outcome const result = trap_errors([&] { geom = find(); });
  if (!result.ok()) {
    REBLEND_TRACE(30, "\n\tERROR in making blend geometry: ", result.message());
    geom = nullptr;
    group.faces.remove(request.index);
    return nullptr;
  }
  // Geometry without a surface, or marked impossible, counts as not made, and the callers then
  // leave the face's surface alone.
  bool const made = geom && geom->blend_surf && !geom->impossible();
  REBLEND_TRACE(40, made ? "\n\tblend geom made" : "\n\tblend geom NOT made");
  return made ? geom.get() : nullptr;
}

// ---- Rounds on one support

class single_support_rebuild {
 public:
  single_support_rebuild(blend_group& group, rebuild_request const& request, coedge_chain const& support)
      : group_(group),
        request_(request),
        chain_(support),
        round_(*static_cast<ATTRIB_FBLEND*>(request.att)),
        face_(static_cast<FACE*>(round_.owner())),
        side_(round_.support_on_left() ? left_side : right_side) {}

  bool run() {
    if (!find_old_curve()) return false;
    std::unique_ptr<surface> const support = outward_surface(round_.support_face());
    std::unique_ptr<curve> fitting;
    // An empty fitting curve means that the old one still lies on the support and meets the
    // sections, and the edges can keep it.
    if (!fits(*support)) fitting = recalculate_fblend_support_curve(*old_, *support, side_ == left_side, request_);
    // The tube about a line or a circle is exact only if the curve says that it is one.
    if (std::unique_ptr<curve> simple = line_or_circle(fitting ? *fitting : *old_, old_->param_range()))
      fitting = std::move(simple);
    // The edges get their curve before the surface is sought, so that anything read from them then
    // is already up to date.
    if (fitting) hand_over_support_curve(*fitting);
    ffblend_geom* const geom = make_geometry(group_, request_, [&] {
      return round_.find_ffblend_geometry(request_.open_at_start, request_.open_at_end, request_.start, request_.end,
                                          request_.region);
    });
    if (!geom) return false;
    // The extension changes the surface held in the group, and so has to come before the face is
    // given its surface.
    if (geom->blend_surf->parametric()) cover_face(*geom->blend_surf);
    hand_over_surface(face_, *geom->blend_surf);
    return true;
  }

 private:
  // The support chain's curve, running with the blend, over the whole chain.
  bool find_old_curve() {
    std::vector<COEDGE*> const coedges = chain_.coedges();
    if (coedges.empty()) return false;
    CURVE const* const shared = coedges[0]->edge()->geometry();
    QELinterval range;
    for (COEDGE const* coedge : coedges) {
      // The chain must lie on one curve in one sense, or the range gathered here would mix
      // parameters of different curves. A chain that does not is refused.
      if (coedge->edge()->geometry() != shared || coedge->edge()->sense() != coedges[0]->edge()->sense()) return false;
      range |= coedge->param_range();
    }
    // Left springs run against the blend.
    old_ = coedges[0]->oriented_curve();
    if (side_ == left_side) old_->negate();
    // Negating a curve negates its parameters. Coedges over 0 to 2 and 2 to 5 give the range 0 to
    // 5, which on the left side becomes -5 to 0.
    old_->limit(side_ == left_side ? -range : range);
    return true;
  }

  bool fits(surface const& support) const {
    constexpr int spans = 20;
    QELinterval const range = old_->param_range();
    // With 20 spans, 21 points are tested. An end is compared with its section only if it is
    // closed and a section was found for it.
    return test_curve_on_surface(*old_, range, support, QELresabs, spans) &&
           (request_.open_at_start || !request_.start || extrem_ok(range.start_pt(), *request_.start)) &&
           (request_.open_at_end || !request_.end || extrem_ok(range.end_pt(), *request_.end));
  }

  // Whether the curve meets a section, in place and in direction.
  bool extrem_ok(double t, segend const& section) const {
    intercept const& contact = section.side_intercept(side_);
    // The sine of the angle between the directions, times the radius, turns the error in direction
    // into a length that can be held to the same tolerance. A sine of 0.001 at radius 10 counts as
    // 0.01. Opposite directions pass, since only the length of the product is used.
    return distance(old_->eval_position(t), contact.pos) <= QELresabs &&
           cross(old_->eval_direction(t), contact.dir).len() * bl_att_radius(&round_) <= QELresabs;
  }

  void hand_over_support_curve(curve& along_blend) const {
    // Undoes the turn made in find_old_curve(), because the curve must run with the coedges again.
    // It changes the caller's curve, which is not used after this.
    if (side_ == left_side) along_blend.negate();
    geometry_use<CURVE> const path(make_curve(along_blend));
    for (COEDGE* coedge : chain_.coedges()) {
      rq_set_geometry(coedge->edge(), path.get());
      rq_set_sense(coedge->edge(), coedge->sense());
      rq_set_computed(coedge->edge());
    }
  }

  // Extends the surface as far again as the face, or a round that rests on it, reaches beyond.
  void cover_face(surface& shape) const {
    QELpar_box const own = shape.param_range();
    QELpar_box wanted = own;
    auto const take_in = [&](QELposition const& point) {
      QELpar_pos const uv = shape.param(point);
      for (int const d : {u_direction, v_direction}) {
        // In a closed direction the surface already goes all the way round, and a parameter there
        // says nothing about reach.
        if (!shape.closed(d)) wanted.range(d) |= QELinterval(uv[d]);
      }
    };
    for (VERTEX const* vertex : vertices_of(face_)) take_in(vertex->position());
    // The faces at an open end may lie a little beyond the old vertices.
    if (!shape.closed_v() && (request_.open_at_start || request_.open_at_end)) {
      // With a tolerance of 0.001 and a length of 20, the interval is enlarged by 0.02.
      wanted.range(v_direction) = enlarge_interval(wanted.v_range(), request_.tol * wanted.v_range().length());
    }
    if (own >> wanted) return;
    if (ATTRIB_BLEND_SUPPORT const* record = find<ATTRIB_BLEND_SUPPORT>(face_)) {
      if (auto* const resting = entity_cast<ATTRIB_FFBLEND>(record->blend_att()))
        take_in_contacts(*resting, shape, take_in);
    }
    for (int const d : {u_direction, v_direction}) {
      QELinterval const &old = own.range(d), &reach = wanted.range(d);
      // Doubles the part that reaches beyond: a surface over 0 to 10 that must reach -1 and 12 is
      // extended to -2 and 14. An end that already suffices stays put. The new interval is
      // complete before it is assigned, which matters because reach refers to the one being
      // replaced.
      wanted.range(d) = {old.start_pt() - 2.0 * (old.start_pt() - reach.start_pt()),
                         old.end_pt() + 2.0 * (reach.end_pt() - old.end_pt())};
    }
    extend_surface(shape, wanted);
  }

  // Where the ball of a round that rests on this one touches it, at the ends of the round's other spring.
  template <class TakeIn>
  void take_in_contacts(ATTRIB_FFBLEND& resting, surface const& shape, TakeIn const& take_in) const {
    FACE const* const other = resting.left_face() == face_ ? resting.right_face() : resting.left_face();
    if (!other || !other->geometry()) return;
    // The ball of a convex round lies inside the body, against the outward normal. With radius 2
    // its centre is 2 below the other support, and for a concave round 2 above it.
    double const depth = resting.convex() ? -resting.blend_size(true) : resting.blend_size(true);
    for (EDGE const* edge : edges_of(resting.owner())) {
      if (!edge->coedge(other)) continue;
      for (VERTEX const* vertex : vertices_of(edge)) {
        QELposition const centre = vertex->position() + depth * sg_get_face_normal(other, vertex->position());
        // The foot of the ball's centre on this surface is where the ball touches it. It is sought
        // beyond the edges too, since the contact may lie outside the present surface.
        take_in(shape.find_foot(centre, NULL_REF, {.beyond_edges = true}).point);
      }
    }
  }

  blend_group& group_;
  rebuild_request const& request_;
  coedge_chain chain_;
  // Has to stay declared before the face and the side, which are initialised from it.
  ATTRIB_FBLEND& round_;
  FACE* face_;
  blend_side side_;
  // Runs with the blend on either side and is limited to the whole chain. It is null until
  // find_old_curve() has succeeded.
  std::unique_ptr<curve> old_;
};

}  // namespace

// The last coedge is looked for before the return to the first, so a chain that fills its loop
// comes out whole. In a loop a, b, c, d, a chain from c to a gives c, d, a. If the last is not met
// in one turn, the result is empty.
std::vector<COEDGE*> coedge_chain::coedges() const {
  std::vector<COEDGE*> found;
  for (COEDGE* at = first; at; at = at->next()) {
    found.push_back(at);
    if (at == last) return found;
    if (at->next() == first) break;
  }
  return {};
}

bool recompute_geom_for_ffbl(blend_group& group, rebuild_request const& request, coedge_chain const& left,
                             coedge_chain const& right) {
  // The request must hold a round on two supports, as the cast does not check it.
  auto& round = static_cast<ATTRIB_FFBLEND&>(*request.att);
  ffblend_geom const* const geom = make_geometry(group, request, [&] {
    return round.find_ffblend_geometry(request.open_at_start, request.open_at_end, request.start, request.end,
                                       request.region, NULL_REF);
  });
  if (!geom) return false;
  bool const parametric = geom->blend_surf->parametric();
  hand_over_spring(geom->left_spring, left, round.left_face(), parametric);
  hand_over_spring(geom->right_spring, right, round.right_face(), parametric);
  hand_over_surface(static_cast<FACE*>(round.owner()), *geom->blend_surf);
  return true;
}

bool recompute_geom_for_fbl(blend_group& group, rebuild_request const& request, coedge_chain const& support) {
  return single_support_rebuild(group, request, support).run();
}

// The number of spans must be at least 1, since it divides. Both ends of the range are tested: 20
// spans over 0 to 10 put a point at every 0.5. A distance equal to the tolerance still passes.
bool test_curve_on_surface(curve const& path, QELinterval const& range, surface const& on, double tol, int spans) {
  for (int i = 0; i <= spans; ++i) {
    QELposition const point = path.eval_position(range.interpolate(static_cast<double>(i) / spans));
    if (distance(point, on.find_foot(point).point) > tol) return false;
  }
  return true;
}

}  // namespace qel
