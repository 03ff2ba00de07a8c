/*
 * Divides blend faces at the middle of each bend where the surface folds back on itself, and gives
 * the cuts the shape of the crease. bend_finder searches the face's v range for such bends, and a
 * crease_line is traced for each before the face is touched, so that one failure leaves the whole
 * face as it was. Then the face is split at constant v, its pieces are trimmed, and each cut edge
 * is found again by a point on it and reshaped.
 */
#include "blnd/blend_stage4/creased_faces.hpp"

#include <array>
#include <cmath>
#include <optional>

#include "blnd/blend_stage4/src/crease_line.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/boolean/face_splitting.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/numerics/false_position.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

constexpr int halvings = 50;

bool is_ring(rb_blend_spl_sur const& blend, QELinterval const& extent) {
  return blend.v_closure() == PERIODIC && extent.length() > blend.period(v_direction) - QELresfit;
}

// Finds them one after the other. A ring is gone round from where its ball turns least.
class bend_finder {
 public:
  bend_finder(rb_blend_spl_sur const& blend, QELinterval const& extent) : blend_(blend), range_(extent) {
    if (!is_ring(blend, extent)) return;
    int fastest = 0;
    for (int i = 1; i < samples; ++i) {
      if (pace_at(i) > pace_at(fastest)) fastest = i;
    }
    // A bend across the ends of the range would be missed, so these are moved to where the pace is
    // greatest. With an extent of 0 to 10 and the fastest sample at 2.5, the range becomes 2.5 to
    // 12.5.
    range_ += at(fastest) - extent.start_pt();
  }

  QELinterval const& range() const { return range_; }

  // Only those out of which the ball comes as it has gone in.
  std::vector<bend> find() const {
    std::vector<bend> found;
    for (int i = 1; i < samples; ++i) {
      // Equal neighbours both pass, and may lead to the same bend twice. The comparison with the
      // end of the last bend below drops the repeat.
      if (pace_at(i) > std::min(pace_at(i - 1), pace_at(i + 1))) continue;
      std::optional<bend> const next = bend_round(most_folded(at(i - 1), at(i + 1)));
      if (next && (found.empty() || next->from > found.back().to)) found.push_back(*next);
    }
    return found;
  }

 private:
  static constexpr int samples = 64;

  double at(int i) const { return range_.interpolate(static_cast<double>(i) / samples); }
  double pace_at(int i) const { return blend_.slowest_pace_at(at(i)); }

  double most_folded(double low, double high) const {
    // Each round keeps two thirds of the interval, so 50 rounds leave about 1.6e-9 of it. This
    // counts on a single lowest place between the two samples.
    for (int i = 0; i < halvings; ++i) {
      double const early = interpolate(1.0 / 3.0, low, high), late = interpolate(2.0 / 3.0, low, high);
      if (blend_.slowest_pace_at(early) < blend_.slowest_pace_at(late)) {
        high = late;
      } else {
        low = early;
      }
    }
    return 0.5 * (low + high);
  }

  std::optional<bend> bend_round(double inner) const {
    constexpr double least_fold = 1e-6, askew = 1e-6;
    // A negative pace means that the surface runs backwards there. A slowing that stays above this
    // limit is no fold.
    if (blend_.slowest_pace_at(inner) > -least_fold) return std::nullopt;
    std::optional<double> const from = end_of_fold(inner, -1.0), to = end_of_fold(inner, 1.0);
    if (!from || !to) return std::nullopt;
    auto const centre = [&](double v) { return blend_.eval_section(v).centre(); };
    QELposition const first = centre(*from), last = centre(*to);
    // Negative before the plane that halves the way between the two end centres, and positive
    // after it. With centres 4 apart, it goes from -8 to 8, so the root is bracketed.
    auto const ahead = [&](double v) { return dot(centre(v) - interpolate(0.5, first, last), last - first); };
    double const middle = bracketed_root(ahead, *from, ahead(*from), *to, ahead(*to), 0.0);
    // The path must cross that plane squarely, or the two sides of the bend do not mirror each
    // other and the crease would not lie in it.
    if (cross(blend_.eval_section(middle, 1).normal, normalise(last - first)).len() > askew) return std::nullopt;
    return bend{*from, middle, *to};
  }

  std::optional<double> end_of_fold(double folded, double sense) const {
    double const step = sense * range_.length() / samples;
    double sound = folded + step;
    for (; blend_.slowest_pace_at(sound) <= 0.0; sound += step) {
      if (!(range_ >> sound)) return std::nullopt;
    }
    // The loop can stop at a sound place that is already outside the range, even on its first
    // step.
    if (!(range_ >> sound)) return std::nullopt;
    // The bracket keeps a positive pace at sound and none at folded. Answering sound puts the end
    // just outside the fold.
    for (int i = 0; i < halvings; ++i) {
      double const middle = 0.5 * (sound + folded);
      (blend_.slowest_pace_at(middle) > 0.0 ? sound : folded) = middle;
    }
    return sound;
  }

  rb_blend_spl_sur const& blend_;
  QELinterval range_;
};

// The function holds a reference to the blend, so the blend has to outlive each crease_line made
// from this path. Here the path's parameter is v itself.
ball_path path_of(rb_blend_spl_sur const& blend, QELinterval const& extent) {
  return {blend.radius(), extent, [&blend](double v, int level) { return blend.eval_section(v, level); }};
}

// The pieces of a ring may be on different turns.
pcurve image_in(FACE const* piece, crease_line const& line, double middle, double period) {
  QELpar_box extent;
  sg_get_face_par_box(piece, extent);
  QELinterval const own = extent.v_range();
  // Brings the piece's middle to within half a period of the bend, to tell on which side it lies.
  // With period 10, a bend at 2 and a piece from 7 to 12, 9.5 becomes -0.5, which is before the
  // bend, and the image is then shifted by 10.
  double const inner = reduce_to_range({middle - 0.5 * period, middle + 0.5 * period}, period, own.mid_pt());
  bool const after = inner > middle;
  pcurve image(line.image(after), QELresfit, piece->geometry()->equation());
  if (period > 0.0) image.shift({0.0, own.mid_pt() - inner});
  return image;
}

void lay_along(EDGE* edge, crease_line const& line, double middle, double period) {
  intcurve const shape = line.shape();
  EDGE* const part = part_along(edge, shape);
  std::vector<std::pair<COEDGE*, pcurve>> images;
  for (COEDGE* coedge : coedges_of(part)) images.emplace_back(coedge, image_in(coedge->face(), line, middle, period));
  lay_on(part, shape, std::move(images));
}

// Between two pieces, or null.
EDGE* edge_through(QELposition const& point, std::vector<FACE*> const& pieces) {
  for (FACE const* piece : pieces) {
    for (EDGE* edge : edges_of(piece)) {
      // An edge shared with a face outside the pieces is a border of the blend, not a cut, even if
      // it passes through the point.
      bool const is_cut = std::ranges::all_of(
          coedges_of(edge), [&](COEDGE const* coedge) { return std::ranges::count(pieces, coedge->face()) > 0; });
      if (is_cut && closest_point_on_edge(edge, point).distance < QELresabs) return edge;
    }
  }
  return nullptr;
}

}  // namespace

void split_at_creases(ENTITY_LIST& blend_faces) {
  for (FACE* face : blend_faces.array<FACE>()) {
    // The blend and the crease lines refer to this copy until the last edge is laid, whatever the
    // splitting does to the face's own surface.
    std::unique_ptr<surface> const whole = face->geometry()->equation().copy_surf();
    auto const* const blend = spl_sur_of<rb_blend_spl_sur>(*whole);
    QELpar_box extent;
    if (!blend || !sg_get_face_par_box(face, extent)) continue;
    bend_finder const finder(*blend, extent.v_range());
    std::vector<bend> const bends = finder.find();
    std::vector<crease_line> lines;
    // The finder's range is used, not the face's, because the bends of a ring are given on the
    // moved turn.
    for (bend const& each : bends) lines.emplace_back(path_of(*blend, finder.range()), each);
    if (lines.empty() || !std::ranges::all_of(lines, [](crease_line& line) { return line.trace(line.whole()); }))
      continue;

    std::vector<double> cuts;
    for (bend const& each : bends) cuts.push_back(each.middle);
    double const period = blend->period(v_direction);
    // A ring takes two cuts to fall in two.
    if (cuts.size() == 1 && is_ring(*blend, extent.v_range())) cuts.push_back(cuts.front() + 0.5 * period);
    std::vector<FACE*> pieces{face};
    for (double const v : cuts) {
      // Goes through a copy, as pieces grows inside the loop.
      for (FACE* const piece : std::vector(pieces)) {
        std::vector<FACE*> const parts = sg_split_face_at_param(piece, /*split_u=*/false, v);
        // The first part is taken to be the piece already listed, so only the others are added.
        pieces.insert(pieces.end(), parts.begin() + 1, parts.end());
      }
    }
    for (FACE* piece : pieces) {
      trim_face(piece);
      blend_faces.add(piece);
    }
    for (std::size_t i = 0; i < bends.size(); ++i) {
      // The cut still runs along constant v here, so the point halfway across the middle section
      // lies on it. If trimming has left no such edge, that bend gets no crease.
      EDGE* const edge = edge_through(whole->eval_position({0.5, bends[i].middle}), pieces);
      if (edge) lay_along(edge, lines[i], bends[i].middle, period);
    }
  }
}

}  // namespace qel
