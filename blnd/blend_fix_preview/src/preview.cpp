/*
 * Turns each listed blend into one spline face. An entry is first matched to a blend that can be
 * shown; a sampler then walks along its edge, finds the nearby points of both supporting surfaces
 * and makes a cross-section at each parameter it stops at. The ends of these sections are
 * interpolated into a surface, whose boundary lines become the edges of a face in the first shell
 * of the preview body. Sampling is all or nothing: one section that cannot be made puts the blend
 * on the failed list.
 */
#include "blnd/blend_fix_preview/preview.hpp"

#include <algorithm>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_fix_preview/src/preview_section.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/blend_surfaces/vbl_surf.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/topology/pcurves.hpp"

namespace qel {

namespace {

// The blend that a list entry stands for, if it is one that has a preview.
ATTRIB_FFBLEND* previewable_blend(ENTITY* entry) {
  // An edge stands for the blend attached to it; any other entry has to be such a blend itself, or
  // the cast gives null.
  auto* const blend = entity_cast<ATTRIB_FFBLEND>(is_EDGE(entry) ? find<ATTRIB_BLEND>(entry) : entry);
  if (!blend || !blend->blended_edge() || !blend->blended_edge()->geometry() || blend->is_zero()) return nullptr;
  COEDGE const* const coedge = blend->blended_edge()->coedge();
  // The two coedges must point at each other, which leaves out free edges and edges where three or
  // more faces meet.
  if (!coedge || !coedge->partner() || coedge->partner()->partner() != coedge) return nullptr;
  if (auto* const chamfer = entity_cast<ATTRIB_CONST_CHAMFER>(blend)) {
    if (std::min(chamfer->left_range(), chamfer->right_range()) < QELresabs || !chamfer->is_supported_chamfer())
      return nullptr;
  } else if (!is_ATTRIB_CONST_ROUND(blend) && !is_ATTRIB_VAR_BLEND(blend)) {
    return nullptr;
  }
  return blend->needs_reorder() ? nullptr : blend;
}

struct preview_sample {
  double param;
  preview_section section;
};

// Takes sections along one blend, closer together where the edge turns.
class blend_sampler {
 public:
  explicit blend_sampler(ATTRIB_FFBLEND* blend);

  bool closed() const { return closed_; }
  // In order along the edge; none when some section cannot be made.
  std::vector<preview_sample> sample() const;

 private:
  double setback_param(bool at_start) const;
  std::optional<preview_site> site_at(double t, QELposition const& point, QELunit_vector const& tangent) const;
  std::optional<preview_section> section_at(double t, preview_site const& site) const;
  radius_derivs variable_radius(double t) const;
  double size_at(double t) const;
  double max_step_at(double t) const;
  double next_param(double t, double speed, double turn_rate) const;

  // The order of these members matters: closed_ is initialised from path_, and start_ and end_
  // call setback_param, which reads blend_ and edge_. Those must stay declared above them.
  ATTRIB_FFBLEND const* blend_;
  EDGE const* edge_;
  std::unique_ptr<curve> path_;
  std::array<std::unique_ptr<surface>, 2> supports_;
  std::unique_ptr<var_radius> law_;  // Along the edge; only for a variable radius.
  bool closed_;
  double start_;
  double end_;
  // The largest angle, in radians, that the edge should turn between two samples.
  double max_turn_;
  // In units of the edge's parameter, like start_ and end_.
  double min_step_;
};

// Laid out along the whole chain of edges that share it. Null unless two radii or a function of the radius are given.
std::unique_ptr<var_radius> law_of(ATTRIB_VAR_BLEND* blend) {
  radius_forms const form = blend->radius_form();
  if (form != two_ends && form != functional) return nullptr;
  std::unique_ptr<var_radius> law = blend->make_radius_object();
  // A functional law keeps the range it comes with; only a law between two radii is given its
  // range below.
  if (!law || form == functional) return law;
  bool const alone = blend->edge_seq_start() == blend->edge_seq_end();
  QELinterval range = alone ? blend->v_param_range() : blend->def_curve()->equation().param_range();
  // A blend that runs against the chain's defining curve needs the range in its own direction.
  if (!alone && blend->reversed()) range.negate();
  law->set_param_range(range.start_pt(), range.end_pt());
  return law;
}

blend_sampler::blend_sampler(ATTRIB_FFBLEND* blend)
    : blend_(blend),
      edge_(blend->blended_edge()),
      path_(edge_->oriented_curve()),
      closed_(edge_->start() == edge_->end() && path_->periodic()),
      start_(setback_param(/*at_start=*/true)),
      end_(setback_param(/*at_start=*/false)) {
  for (int const side : {0, 1}) {
    supports_[side] = outward_surface(side_coedge(edge_, side_at(side))->face());
    if (bl_preview_approx_sf.on()) supports_[side] = make_bs3_spl_sur(std::move(supports_[side]));
  }
  if (auto* const variable = entity_cast<ATTRIB_VAR_BLEND>(blend)) law_ = law_of(variable);
  // A tightness of 1 allows a turn of 180 degrees and steps down to a tenth of the length; 20
  // allows 9 degrees and a two-hundredth.
  double const tightness = std::clamp(bl_preview_tightness.value(), 1.0, 20.0);
  max_turn_ = QEL_PI / tightness;
  min_step_ = (end_ - start_) / (10.0 * tightness);
}

// The stored setback counts only where something needs the room: a vertex blend that is not a
// bi-blend, or a stop at an angle other than zero. Elsewhere the blend is sampled from a setback
// of zero.
double blend_sampler::setback_param(bool at_start) const {
  ATTRIB_VBLEND const* const corner = find_vblend_attrib(at_start ? edge_->start() : edge_->end());
  ffblend_end const& end = blend_->end_data(end_from_flag(at_start));
  bool const makes_room = (corner && !corner->bi_blend()) || stop_angle_at(*blend_, end_from_flag(at_start)) != 0.0;
  return end_of_setback(edge_, end_from_flag(at_start), makes_room ? end.setback : 0.0);
}

std::optional<preview_site> blend_sampler::site_at(double t, QELposition const& point,
                                                   QELunit_vector const& tangent) const {
  constexpr double least_reliable_sine = 0.01;
  std::array<surface_foot, 2> feet;
  for (int const side : {0, 1}) {
    COEDGE const* const coedge = side_coedge(edge_, side_at(side));
    QELpar_pos uv;
    // The second coedge runs against the edge, so its parameter is negated: t = 2 is looked up at
    // -2 there. The result only serves as a first guess for the foot.
    if (coedge->geometry()) uv = coedge->geometry()->equation().eval_position(side == 0 ? t : -t);
    opt_ref<QELpar_pos const> const guess = coedge->geometry() ? opt_ref<QELpar_pos const>(uv) : NULL_REF;
    feet[side] = supports_[side]->find_foot(point, guess, {.curvatures = true});
    // A vanishing normal is no use for a section. The foot is then sought on the face's own
    // surface, since the stored support may be an approximation; if that fails too, there is no
    // site.
    if (feet[side].normal.len_sq() < QELresnor)
      feet[side] = outward_surface(coedge->face())->find_foot(point, guess, {.curvatures = true});
    if (feet[side].normal.len_sq() < QELresnor) return std::nullopt;
  }

  preview_site site{point, tangent, {}};
  QELvector const along = cross(feet[0].normal, feet[1].normal);
  // The length of the cross product is the sine of the angle between the normals. Below 0.01,
  // about 0.6 degrees, the supports are nearly tangent and their common direction is unreliable,
  // so the edge's tangent stays. Otherwise the sign is chosen to agree with that tangent.
  if (along.len() > least_reliable_sine) site.direction = normalise(dot(along, tangent) < 0.0 ? -along : along);
  for (int const side : {0, 1}) {
    surface_foot const& foot = feet[side];
    // The curvature is taken across the blend, at right angles to the direction just chosen, so
    // that direction must be settled first.
    site.supports[side] = {foot.point, foot.normal, foot.curvatures.along(cross(foot.normal, site.direction))};
  }
  return site;
}

radius_derivs blend_sampler::variable_radius(double t) const {
  QELinterval const edge_range = edge_->param_range();
  // The law runs over the blend's own range, so t is carried over by its fraction of the edge:
  // with an edge from 0 to 10 and a blend range from 4 to 8, t = 2.5 is evaluated at 5.
  return law_->eval(blend_->v_param_range().interpolate((t - edge_range.start_pt()) / edge_range.length()));
}

// Needs law_ for a variable radius. In sample() this holds because section_at has already given up
// without one before the next step is computed.
double blend_sampler::size_at(double t) const {
  if (auto const* chamfer = entity_cast<ATTRIB_CONST_CHAMFER>(blend_))
    return (chamfer->left_range() + chamfer->right_range()) / 2;
  if (auto const* round = entity_cast<ATTRIB_CONST_ROUND>(blend_)) return round->radius();
  return variable_radius(t).r;
}

// Shorter where a radius function bends.
double blend_sampler::max_step_at(double t) const {
  double const usual = (end_ - start_) / 3.0;
  if (!law_ || law_->type() != VAR_RAD_FUNCTIONAL) return usual;
  radius_derivs const radius = variable_radius(t);
  // This is the rate at which the slope angle of the radius function changes, the derivative of
  // atan(r'). Dividing the permitted turn by it gives a step, kept between min_step_ and a third
  // of the length.
  double const bend = std::abs(radius.d[1]) / (1.0 + radius.d[0] * radius.d[0]);
  return bend > QELresnor ? std::clamp(max_turn_ / bend, min_step_, usual) : usual;
}

std::optional<preview_section> blend_sampler::section_at(double t, preview_site const& site) const {
  if (auto const* chamfer = entity_cast<ATTRIB_CONST_CHAMFER>(blend_))
    return chamfer_section(site, chamfer->left_range(), chamfer->right_range());
  // Without a law there is no radius, so the blend ends up among the failed ones.
  if (is_ATTRIB_VAR_BLEND(blend_) && !law_) return std::nullopt;
  // The sign of the radius tells the section on which side of the supports it lies: negative for a
  // convex edge.
  return round_section(site, blend_->convex() ? -size_at(t) : size_at(t));
}

double blend_sampler::next_param(double t, double speed, double turn_rate) const {
  double const length = end_ - start_;
  double const max_step = max_step_at(t);
  // Dividing by the speed turns a length in space into a parameter step.
  double const size_step = size_at(t) / speed;
  // A large blend may take steps of its own size, up to half the length. With length 12 and a
  // maximum step of 4, a size step of 5 is used, but one of 8 falls back to 4.
  double const preferred = size_step > max_step && size_step <= length / 2 ? size_step : max_step;
  double const by_turn = turn_rate >= QELresnor ? max_turn_ / turn_rate : max_step;
  // Turning can shorten the step only down to min_step_, so the walk always advances.
  double const step = std::min(preferred, std::max(by_turn, min_step_));
  // The tenth added avoids a sliver at the end: from 6.2 with step 3.5 and end 10, the next sample
  // is at 10 and not at 9.7.
  bool const reaches_end = t + 1.1 * step >= end_;
  // Short steps on both sides of a seam bring the two ends of the surface into line.
  if (closed_ && t == start_) return t + min_step_;
  // This places the short step before the seam; the following call then finds too little room left
  // and returns end_.
  if (closed_ && reaches_end && t < end_ - 2.0 * min_step_) return end_ - min_step_;
  return reaches_end ? end_ : t + step;
}

std::vector<preview_sample> blend_sampler::sample() const {
  // Setbacks may use up the whole edge. Written as a negation, the test also turns away parameters
  // that are not numbers.
  if (!(end_ >= start_ + QELresnor)) return {};
  std::vector<preview_sample> samples;
  QELvector last_velocity;
  for (double t = start_;;) {
    QELposition point;
    QELvector velocity;
    path_->eval(t, point, velocity);
    double const turn_rate = path_->eval_curvature(t).len() * velocity.len();
    double const step = samples.empty() ? 0.0 : t - samples.back().param;
    // The step was chosen from the turn rate at the previous sample, so it is checked against the
    // rate found here. If the edge turns too much, or heads backwards, t retreats halfway: after a
    // sample at 2, a try at 6 becomes 4, then 3. Halving ends once the step is within two minimum
    // steps, so the loop cannot stall.
    if (step > 2.0 * min_step_ && (step * turn_rate > 1.5 * max_turn_ || dot(last_velocity, velocity) < 0.0)) {
      t -= step / 2;
      continue;
    }
    std::optional<preview_site> const site = site_at(t, point, normalise(velocity));
    std::optional<preview_section> const section = site ? section_at(t, *site) : std::nullopt;
    if (!section) return {};
    samples.push_back({t, *section});
    // The exact comparison is sound because next_param returns end_ itself when it gets there.
    if (t == end_) return samples;
    last_velocity = velocity;
    t = next_param(t, velocity.len(), turn_rate);
  }
}

// u runs from the left spring to the right one, and v is the edge's parameter.
spline surface_through(std::vector<preview_sample> const& samples, bool closed) {
  std::vector<QELposition> points;
  std::vector<QELvector> derivatives;
  std::vector<double> params;
  // The points form the whole row at u = 0, then the whole row at u = 1, while the parameters are
  // shared and collected once. Four samples give eight points, eight derivatives and four
  // parameters.
  for (int const side : {0, 1}) {
    for (preview_sample const& sample : samples) {
      points.push_back(sample.section.springs[side]);
      derivatives.push_back(sample.section.derivatives[side]);
      if (side == 0) params.push_back(sample.param);
    }
  }
  bs3_surface_ptr shape = bs3_surface_interp_knots(points, std::array{0.0, 1.0}, params, derivatives);
  if (closed) bs3_surface_set_periodic_v(shape.get());
  return spline(std::move(shape));
}

// Builds the loop around the rectangle of the surface: across at the first sample, along u = 1,
// back across at the last, and down u = 0. The last two sides run against their parameter lines,
// hence the reversed edges.
FACE* make_preview_face(spline const& shape, preview_sample const& first, preview_sample const& last, FACE* next) {
  std::vector<VERTEX*> corners;
  auto const corner = [&](preview_sample const& sample, int side) {
    QELposition const& point = sample.section.springs[side];
    // Corners at the same point share one vertex, as when a closed blend ends where it began.
    auto const known = std::ranges::find(corners, point, &VERTEX::position);
    return known != corners.end() ? *known : corners.emplace_back(new VERTEX(new APOINT(point)));
  };
  std::vector<COEDGE*> ring;
  auto const add_side = [&](std::unique_ptr<curve> const& line, VERTEX* from, VERTEX* to, relative_sense sense) {
    // A side for which the surface gives no line gets no edge, so the ring may have fewer than
    // four coedges, or none.
    if (line) ring.push_back(new COEDGE(new EDGE(from, to, make_curve(*line), sense), FORWARD));
  };
  add_side(shape.u_param_line(first.param), corner(first, 0), corner(first, 1), FORWARD);
  add_side(shape.v_param_line(1.0), corner(first, 1), corner(last, 1), FORWARD);
  add_side(shape.u_param_line(last.param), corner(last, 1), corner(last, 0), REVERSED);
  add_side(shape.v_param_line(0.0), corner(last, 0), corner(first, 0), REVERSED);
  for (std::size_t i = 0; i < ring.size(); ++i) {
    // The remainder joins the last coedge to the first; a single one is linked to itself.
    COEDGE* const following = ring[(i + 1) % ring.size()];
    ring[i]->set_next(following);
    following->set_previous(ring[i]);
  }
  auto* const face = new FACE(ring.empty() ? nullptr : new LOOP(ring.front()), next, make_surface(shape), FORWARD);
  for (COEDGE* coedge : ring) {
    EDGE const* const edge = coedge->edge();
    if (edge->geometry()->equation().has_pcur(1))
      coedge->set_geometry(new PCURVE(edge->geometry(), 1, edge->sense() == REVERSED));
    else
      sg_add_pcurve_to_coedge(coedge);
  }
  return face;
}

// Creates the lump and shell only where they are missing, so a body that already holds preview
// faces keeps them and gains more.
SHELL* first_shell(BODY* body) {
  if (!body->lump()) {
    body->set_lump(new LUMP());
    body->lump()->set_body(body);
  }
  LUMP* const lump = body->lump();
  if (!lump->shell()) {
    lump->set_shell(new SHELL());
    lump->shell()->set_lump(lump);
  }
  return lump->shell();
}

}  // namespace

BODY* blend_preview(BODY const* blank, BODY* preview, ENTITY_LIST const& entities, ENTITY_LIST& failed) {
  if (!preview) {
    preview = new BODY();
    place_like(preview, blank);
  }
  SHELL* const shell = first_shell(preview);
  ENTITY_LIST const asked = entities;  // The caller may give one list for both.
  failed.clear();
  for (ENTITY* entry : asked) {
    ATTRIB_FFBLEND* const blend = previewable_blend(entry);
    // Such an entry is neither shown nor reported as failed.
    if (!blend) continue;
    blend_sampler const sampler(blend);
    std::vector<preview_sample> const samples = sampler.sample();
    if (samples.empty()) {
      failed.add(blend);
      continue;
    }
    spline const shape = surface_through(samples, sampler.closed());
    // The new face goes to the front of the shell's list with the old first face as its successor,
    // so shell->face() on the next line is the new one.
    shell->set_face(make_preview_face(shape, samples.front(), samples.back(), shell->face()));
    shell->face()->set_shell(shell);
  }
  return preview;
}

std::unique_ptr<surface> make_bs3_spl_sur(std::unique_ptr<surface> original) {
  auto const* const procedural = as<spline>(original.get());
  // The original also stays if its fit tolerance is zero, or if it is defined by a VBL_SURF.
  if (!procedural || !procedural->sur_present() || procedural->fitol() == 0.0 || procedural->definition_as<VBL_SURF>())
    return original;
  // The shape is copied because the original, which still owns it, is destroyed on return.
  auto fitted = std::make_unique<spline>(bs3_surface_copy(procedural->sur()));
  // The copied shape does not carry the reversal, which must be applied again to keep the normals
  // on the same side.
  if (procedural->reversed()) fitted->negate();
  return fitted;
}

}  // namespace qel
