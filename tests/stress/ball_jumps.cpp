#include "tests/stress/ball_jumps.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <optional>
#include <vector>

#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tests/stress/sections.hpp"

namespace qel {

namespace stress {
namespace {

constexpr double margin = 1e-3;  // Of sizes.

// Whether it holds of any side of an edge that is to be rounded.
bool any_side(unsized_request const& wanted, std::function<bool(COEDGE const*)> const& holds) {
  return !wanted.chamfer && std::ranges::any_of(wanted.edges, [&](EDGE const* edge) {
    return std::ranges::any_of(coedges_of(edge), holds);
  });
}

std::optional<blend_section> round_at(EDGE const* edge, double radius, double share) {
  return section_at({edge, false, {radius, radius}}, share);
}

// ---- Faces that it touches

bool touches(blend_section const& section, COEDGE const* side) {
  return is_on(side->face(), section.feet[side_of(side)]);
}

// Where a ball touches the plane on one side of a straight edge, if it rests on the far edge of that on the other side,
// which is too narrow for it. Nothing where that carries it.
std::optional<QELposition> foot_of_a_ball_on_the_far_edge(blend_section const& section, COEDGE const* narrow) {
  int const side = side_of(narrow);
  QELposition const &root = section.on_edge, &foot = section.feet[1 - side];
  if (is_on(narrow->face(), section.feet[side])) return std::nullopt;
  QELunit_vector const across = normalise(section.feet[side] - root), along = normalise(foot - root);
  double width = 0, beyond = distance(section.feet[side], root);
  while (beyond - width > QELresabs) {
    double const middle = (width + beyond) / 2;
    (is_on(narrow->face(), root + middle * across) ? width : beyond) = middle;
  }
  double const lean = width * dot(along, across);
  double const reach = lean * lean - width * width + 2 * width * dot(section.centre - foot, across);
  if (reach < 0) return std::nullopt;
  return root + (lean + std::sqrt(reach)) * along;
}

// How much of its way along the edge a ball of this radius touches what it should. It may go on past both ends, by so
// many times the edge's length.
double share_touched(EDGE const* edge, double radius, int past_ends, int places,
                     std::function<bool(blend_section const&)> const& is_touched) {
  int touched = 0;
  for (int place = -past_ends * places; place <= (1 + past_ends) * places; ++place) {
    std::optional<blend_section> const section = round_at(edge, radius, static_cast<double>(place) / places);
    touched += section && is_touched(*section);
  }
  return touched / (places + 1.0);
}

bool is_between_planes(EDGE const* edge) {
  return std::ranges::all_of(coedges_of(edge), [](COEDGE const* side) { return is_PLANE(side->face()->geometry()); });
}

// By how many times its length an edge goes on past both ends, as far as it matters.
int lengths_past_ends(EDGE const* edge) {
  constexpr int far_past = 4;
  if (is_between_planes(edge)) return far_past;
  ellipse const* const circle = circle_of(edge);
  double const length = edge->length();
  return circle ? static_cast<int>(std::ceil(std::max(QEL_PI * circle->major_axis_length() / length - 0.5, 0.0))) : 0;
}

struct closeness {
  int places;        // Along the edge.
  double narrowing;  // The last place of a triangle is its tip, which lies between others.
};

// Whether a ball between these sizes is the last one to touch the face beside the edge.
bool touches_last(COEDGE const* side, double smaller, double larger, closeness const& look) {
  EDGE const* const edge = side->edge();
  auto const sides = coedges_of(edge);
  double const nearly_all = 1 - look.narrowing;
  auto const on_side = [&](blend_section const& section) { return touches(section, side); };
  auto const on_both = [&](blend_section const& section) {
    return std::ranges::all_of(sides, [&](COEDGE const* each) { return touches(section, each); });
  };
  auto const from_far_edge = [&](blend_section const& section) {
    std::optional<QELposition> const foot = foot_of_a_ball_on_the_far_edge(section, side->partner());
    return foot && is_on(side->face(), *foot);
  };
  if (is_between_planes(edge)) {
    double const before = share_touched(edge, smaller * (1 - look.narrowing), 0, look.places, from_far_edge);
    if (before > 0 && before < nearly_all &&
        share_touched(edge, larger * (1 + margin), 0, look.places, from_far_edge) == 0)
      return true;
  }
  return std::ranges::any_of(std::array{0, lengths_past_ends(edge)}, [&](int past_ends) {
    // Where it only just touches a face, it does so all along a part of a circle.
    double const size = smaller * (1 - (past_ends > 0 && circle_of(edge) ? margin : look.narrowing));
    double const before = share_touched(edge, size, past_ends, look.places, on_side);
    return before > 0 && share_touched(edge, larger * (1 + margin), past_ends, look.places, on_side) == 0 &&
           (before < nearly_all || share_touched(edge, size, past_ends, look.places, on_both) == 0);
  });
}

// ---- Older blends that it rolls on over

// The coedges of the faces that the coedge's face goes over into smoothly.
std::vector<COEDGE const*> smoothly_beyond(COEDGE const* own) {
  std::vector<COEDGE const*> beyond;
  for (COEDGE const* each : coedges_of(own->face())) {
    if (each != own && each->partner() && each->partner()->face() != own->face() && !is_sharp(each->edge()))
      beyond.push_back(each->partner());
  }
  return beyond;
}

// How tightly the face of the coedge bends round a ball that comes to it from a convex edge or a concave one. Less than
// 0 if it bends the other way.
double bend_round_a_ball(COEDGE const* at, bool convex) {
  surface_foot const foot = outward_surface(at->face())->find_foot(coedge_mid_pos(at), NULL_REF, {.curvatures = true});
  auto const [one, other] = foot.curvatures.curvature;
  return convex ? std::max(one, other) : std::max(-one, -other);
}

// The radius of the ball that touches the second face at that point and also the first one, were that flat. 0 if they
// do not run about parallel there, on either side of the body.
double largest_ball_between(FACE const* one, FACE const* other, QELposition const& at) {
  constexpr double nearly = -0.98;
  QELposition const foot = find_cls_ptto_face(at, one);
  QELunit_vector const normal = sg_get_face_normal(one, foot);
  double const facing = dot(normal, sg_get_face_normal(other, at));
  return facing < nearly ? std::abs(dot(at - foot, normal)) / (1 - facing) : 0;
}

// Whether a ball of this size, on its way over the older blend to the last face, has come to where it no longer fits
// between that and the face across the edge.
bool is_wedged(COEDGE const* side, COEDGE const* older, COEDGE const* last, double size, BODY const* blended) {
  constexpr double nearly_there = 0.3;  // Of the way across the older blend, from its end.
  constexpr double there = 0.01;        // It may come there only when it is larger already, from an edge of its face.
  constexpr double slack = 0.01;        // For faces that curve.
  if (!side->partner()) return false;
  EDGE const* const edge = side->edge();
  // They may be so only beside a part of the edge, as where it passes a bore, or is the rim of one.
  std::array const places{edge->start_pos(), edge_mid_pos(edge), edge->end_pos(),
                          point_on(edge, nearest_share(edge, last->edge()))};
  return std::ranges::any_of(places, [&](QELposition const& place) {
    QELposition const end = closest_point_on_edge(last->edge(), place).position;
    double const largest = largest_ball_between(side->partner()->face(), last->face(), end);
    if (largest == 0 || size < largest * (1 - slack)) return false;
    bool const is_larger = size > largest * (1 + slack);
    QELposition const start = find_cls_ptto_face(end, side->face());
    QELposition const near_end =
        find_cls_ptto_face(interpolate(is_larger ? there : nearly_there, end, start), older->face());
    return point_in_body(near_end, blended) != point_boundary;
  });
}

// A ball rolls on over an older blend until it touches the face beyond, which faces the one that it rests on. As it
// nears that, the volume changes ever more steeply. From there on no ball fits between them, and it rests on the edge
// of the older blend.
bool wedges_beyond_a_blend(sized_request const& request, double size) {
  owned_body const body = request.blended(size);
  return body && any_side(request.wanted(), [&](COEDGE const* side) {
           return std::ranges::any_of(smoothly_beyond(side), [&](COEDGE const* older) {
             return std::ranges::any_of(smoothly_beyond(older), [&](COEDGE const* last) {
               return is_wedged(side, older, last, size, body.get());
             });
           });
         });
}

// How tightly a round bends, in its own radii, where its ball rests on that face in place of the one beside the coedge.
double tightest_bend(COEDGE const* side, FACE const* beyond, double radius) {
  constexpr int places = 200;
  int const which = side_of(side);
  sized_blend rolled_on{side->edge(), false, {radius, radius}};
  rolled_on.supports[which] = beyond;
  double tightest = 0;
  for (int place = 0; place < places; ++place) {
    double const share = static_cast<double>(place) / places;
    std::optional<blend_section> const section = section_at(rolled_on, share);
    if (section && is_on(beyond, section->feet[which]))
      tightest = std::max(tightest, bend_of_round(rolled_on, share).value_or(0));
  }
  return tightest;
}

// Where the ball that has rolled on over an older blend passes a bore, its path bends the more tightly the larger it
// is. Once it bends as tightly as the ball, the round would cross itself, and the ball rests on the edge of the older
// blend, too.
bool bends_too_tightly_on_a_blend(unsized_request const& wanted, double smaller, double larger) {
  return any_side(wanted, [&](COEDGE const* side) {
    return std::ranges::any_of(smoothly_beyond(side), [&](COEDGE const* older) {
      double const before = tightest_bend(side, older->face(), smaller * (1 - margin));
      return before > 0 && before < 1 && tightest_bend(side, older->face(), larger * (1 + margin)) >= 1;
    });
  });
}

// ---- Feet that it comes to

// The share of the edge's length, short of its end, at which it comes nearest to a point.
double share_nearest_to(QELposition const& point, EDGE const* edge) {
  constexpr int places = 64;
  double nearest = 0;
  for (int place = 1; place < places; ++place) {
    double const share = static_cast<double>(place) / places;
    if (distance(point_on(edge, share), point) < distance(point_on(edge, nearest), point)) nearest = share;
  }
  return nearest;
}

// How far the ball is from the face beyond the foot, if it comes past that.
std::optional<double> gap_beyond(COEDGE const* foot, COEDGE const* side, double share, double radius) {
  std::optional<blend_section> const section = round_at(side->edge(), radius, share);
  if (!section) return std::nullopt;
  QELposition const& contact = section->feet[side_of(side)];
  if (distance(section->on_edge, contact) < distance(section->on_edge, edge_mid_pos(foot->edge()))) return std::nullopt;
  QELposition touched;
  QELunit_vector normal;
  foot->partner()->face()->geometry()->equation().point_perp(section->centre, touched, normal);
  return distance(section->centre, touched) - radius;
}

}  // namespace

bool leaves_a_face(sized_request const& request, sized_trial const& smaller, sized_trial const& larger) {
  return any_side(request.wanted(), [&](COEDGE const* side) {
    return touches_last(side, smaller.size, larger.size, {.places = 200, .narrowing = 0.02}) &&
           touches_last(side, smaller.size, larger.size, {.places = 4000, .narrowing = 0.004});
  });
}

bool leaves_a_blend(sized_request const& request, sized_trial const& smaller, sized_trial const& larger) {
  return wedges_beyond_a_blend(request, smaller.size) ||
         bends_too_tightly_on_a_blend(request.wanted(), smaller.size, larger.size);
}

bool outgrows_a_round(sized_request const& request, sized_trial const& smaller, sized_trial const& larger) {
  return any_side(request.wanted(), [&](COEDGE const* side) {
    EDGE const* const edge = side->edge();
    return std::ranges::any_of(smoothly_beyond(side), [&](COEDGE const* older) {
      double const bend = bend_round_a_ball(older, bl_edge_mid_cvx(edge));
      if (smaller.size * bend >= 1 || (larger.size + QELresabs) * bend < 1) return false;
      std::optional<blend_section> const section = round_at(edge, smaller.size, nearest_share(edge, older->edge()));
      return section && !touches(*section, side);
    });
  });
}

bool passes_a_foot(sized_request const& request, sized_trial const& smaller, sized_trial const& larger) {
  return any_side(request.wanted(), [&](COEDGE const* side) {
    return std::ranges::any_of(coedges_of(side->face()), [&](COEDGE const* foot) {
      if (foot == side || !foot->partner() || !is_sharp(foot->edge()) || bl_edge_mid_cvx(foot->edge())) return false;
      double const nearest = share_nearest_to(edge_mid_pos(foot->edge()), side->edge());
      std::optional<double> const before = gap_beyond(foot, side, nearest, smaller.size * (1 - margin));
      std::optional<double> const after = gap_beyond(foot, side, nearest, larger.size * (1 + margin));
      return before && after && *before < 0 && *after > 0;
    });
  });
}

}  // namespace stress

}  // namespace qel
