// A connected drawing on a surface without handles leaves one region for each of its rings, so each drawing in turn
// divides the region that holds it, and whatever else was in there goes with the ring that has it on its left. On a
// torus that is true only of rings that do not run round the surface; those that do are paired into bands at the end.
#include "kernel/boolean/src/ring_regions.hpp"

#include <algorithm>
#include <memory>
#include <optional>
#include <span>
#include <unordered_map>

#include "kernel/base/messages/boolean.hpp"
#include "kernel/boolean/src/contact.hpp"
#include "kernel/boolean/src/disjoint_sets.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/box_tree.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/face_domain.hpp"
#include "kernel/topology/plane_region.hpp"
#include "kernel/topology/surface_chart.hpp"

namespace qel {

namespace {

constexpr int undecided = -1;
// It takes more than these to be worth a tree of the rings.
constexpr int few_drawings = 4;

// The limits of a torus do not bind its faces.
bool closes_both_ways(surface_chart const& chart) {
  return chart.period(u_direction) > 0.0 && chart.period(v_direction) > 0.0;
}

class ring_sorter {
 public:
  ring_sorter(FACE const* face, std::vector<face_ring> const& rings)
      : face_(face),
        shape_(face->geometry()->equation()),
        has_handle_(closes_both_ways(surface_chart(shape_))),
        rings_(rings),
        domains_(rings.size()),
        home_(rings.size(), undecided) {}

  std::vector<region> sort() {
    // Until its turn comes, a drawing is moved about as its first ring.
    part whole;
    for (int index = 0; index < std::ssize(rings_); ++index) {
      if (rings_[index].intact_loop) add(whole, index);
    }
    std::vector<region> const drawings = connected_rings();
    for (region const& drawing : drawings) add(whole, drawing.front());
    loops_in_.push_back(0);
    settle(whole, 0);
    if (SUR_is_plane(shape_) && drawings.size() > few_drawings) plant_tree();
    for (region const& drawing : drawings) {
      if (drawing.size() > 1) divide_by(drawing);
    }
    regions_.resize(loops_in_.size());
    for (int index = 0; index < std::ssize(rings_); ++index) regions_[home_[index]].push_back(index);
    for (std::size_t i = 0; has_handle_ && i < regions_.size(); ++i) split_off_band(i);
    return std::move(regions_);
  }

 private:
  // What a drawing makes of the region that it divides.
  struct part {
    region rings;
    int loops = 0;
    bool has_rest = false;  // It also has all rings that are still at home in that region.
  };

  void add(part& to, int ring) const {
    to.rings.push_back(ring);
    to.loops += rings_[ring].stands_for;
  }

  void settle(part const& settled, int home) {
    for (int const ring : settled.rings) home_[ring] = home;
    loops_in_[home] = settled.loops;
  }

  void plant_tree() {
    std::vector<QELbox> points;
    for (int index = 0; index < std::ssize(rings_); ++index) points.emplace_back(point_of(index));
    tree_.emplace(points);
  }

  std::vector<region> connected_rings() const {
    region changed;
    for (int index = 0; index < std::ssize(rings_); ++index) {
      if (!rings_[index].intact_loop) changed.push_back(index);
    }
    disjoint_sets joined(changed.size());
    std::unordered_map<VERTEX const*, int> first_ring;
    for (int i = 0; i < std::ssize(changed); ++i) {
      for (COEDGE const* coedge : rings_[changed[i]].coedges)
        joined.join(i, first_ring.try_emplace(coedge->start(), i).first->second);
    }
    std::vector<region> drawings = joined.classes();
    for (region& drawing : drawings) {
      for (int& ring : drawing) ring = changed[ring];
    }
    return drawings;
  }

  face_domain::ring coedges(int ring) const {
    std::vector<COEDGE*> const all =
        rings_[ring].intact_loop ? coedges_of(rings_[ring].intact_loop) : rings_[ring].coedges;
    return {all.begin(), all.end()};
  }

  face_domain const& left_of(int ring) {
    if (!domains_[ring])
      domains_[ring] =
          std::make_unique<face_domain>(shape_, face_->sense(), std::vector<face_domain::ring>{coedges(ring)});
    return *domains_[ring];
  }

  std::pair<int, int> turns(int ring) { return {left_of(ring).turns(0), left_of(ring).turns(1)}; }
  bool runs_round(int ring) { return has_handle_ && turns(ring) != std::pair(0, 0); }

  QELposition const& point_of(int ring) {
    if (!points_.contains(ring)) {
      LOOP const* const intact = rings_[ring].intact_loop;
      COEDGE const* const coedge = intact ? intact->start() : rings_[ring].coedges.front();
      points_[ring] = intact && !has_handle_
                          ? coedge->start()->position()
                          : coedge_param_pos(coedge, coedge->param_range().interpolate(sample_fraction));
    }
    return points_[ring];
  }

  bool is_left_of(int ring, int other) {
    plane_region region(shape_, face_->sense(), point_of(other));
    for (COEDGE const* coedge : coedges(ring)) region.add(coedge);
    region.end_ring();
    std::optional<bool> const plainly = region.holds_point();
    return plainly ? *plainly : holds(left_of(ring), other);
  }

  // Rings may touch, so a point that they share does not tell.
  bool holds(face_domain const& domain, int ring) {
    point_face_containment place = domain.classify(point_of(ring));
    if (place != point_boundary_face) return place == point_inside_face;
    for (COEDGE const* coedge : coedges(ring)) {
      if (!coedge->edge()->geometry()) continue;
      place = domain.classify(coedge_param_pos(coedge, coedge->param_range().interpolate(sample_fraction)));
      if (place != point_boundary_face) break;
    }
    return place == point_inside_face;
  }

  bool is_in_box(int ring, QELbox const& box) {
    LOOP const* const intact = rings_[ring].intact_loop;
    if (QELbox const* const known = rings_[ring].box) return (*known && box) && box >> point_of(ring);
    bool const plainly_not = intact && box.finite() && !(get_loop_box(intact) && box);
    return !plainly_not && box >> point_of(ring);
  }

  QELbox box_of(region const& drawing) const {
    QELbox box;
    for (int const ring : drawing) {
      for (COEDGE const* coedge : rings_[ring].coedges) box |= get_edge_box(coedge->edge());
    }
    return box;
  }

  // On a plane, everything beyond the drawing's box is in one part, so only the others need a look.
  region rings_to_sort(region const& drawing, int divided) {
    region found;
    if (loops_in_[divided] == 0) return found;
    QELbox const box = SUR_is_plane(shape_) ? box_of(drawing) : QELbox::everywhere();
    if (tree_) {
      found = tree_->overlapping(box, QELresabs);
      std::erase_if(found, [&](int ring) { return home_[ring] != divided; });
      return found;
    }
    for (int index = 0; index < std::ssize(rings_); ++index) {
      if (home_[index] == divided && is_in_box(index, box)) found.push_back(index);
    }
    return found;
  }

  void take_from_home(int ring) {
    loops_in_[home_[ring]] -= rings_[ring].stands_for;
    home_[ring] = undecided;
  }

  std::vector<part> parts_made_by(region const& drawing) {
    std::vector<part> parts;
    part round_the_surface;
    for (int const ring : drawing) add(runs_round(ring) ? round_the_surface : parts.emplace_back(), ring);
    if (!round_the_surface.rings.empty()) parts.push_back(round_the_surface);
    return parts;
  }

  // The largest part keeps the region's place, so that few rings have to move.
  void divide_by(region const& drawing) {
    int const divided = home_[drawing.front()];
    take_from_home(drawing.front());
    std::vector<part> parts = parts_made_by(drawing);
    auto const part_of = [&](int other) {
      return std::find_if(parts.begin(), parts.end() - 1,
                          [&](part const& each) { return is_left_of(each.rings.front(), other); });
    };
    for (int const other : rings_to_sort(drawing, divided)) {
      take_from_home(other);
      add(*part_of(other), other);
    }
    if (int const rest = loops_in_[divided]; rest > 0) {
      auto const beyond = part_of(static_cast<int>(std::ranges::find(home_, divided) - home_.begin()));
      beyond->has_rest = true;
      beyond->loops += rest;
    }

    std::swap(parts.front(), *std::ranges::max_element(parts, {}, &part::loops));
    for (part const& moved : std::span(parts).subspan(1)) {
      int const home = static_cast<int>(loops_in_.size());
      loops_in_.push_back(0);
      if (moved.has_rest) std::ranges::replace(home_, divided, home);
      settle(moved, home);
    }
    settle(parts.front(), divided);
  }

  // Leaves one band in the region, and puts the rest into a new one.
  void split_off_band(std::size_t index) {
    if (regions_[index].size() <= 2) return;
    region rims = regions_[index];
    std::erase_if(rims, [&](int ring) { return !runs_round(ring); });
    if (rims.size() <= 2) return;

    int const first = rims.front();
    for (int const second : rims) {
      if (turns(second) != std::pair(-turns(first).first, -turns(first).second)) continue;
      face_domain const band(shape_, face_->sense(), {coedges(first), coedges(second)});
      auto const is_rim = [&](int ring) { return ring == first || ring == second; };
      if (std::ranges::any_of(rims, [&](int ring) { return !is_rim(ring) && holds(band, ring); })) continue;
      region rest;
      std::erase_if(regions_[index], [&](int ring) {
        if (is_rim(ring) || holds(band, ring)) return false;
        rest.push_back(ring);
        return true;
      });
      regions_.push_back(std::move(rest));
      return;
    }
    sys_error(BOOL_BAD_LOOPS);
  }

  FACE const* face_;
  surface const& shape_;
  bool const has_handle_;
  std::vector<face_ring> const& rings_;
  std::vector<std::unique_ptr<face_domain>> domains_;
  std::unordered_map<int, QELposition> points_;
  std::optional<box_tree> tree_;  // of the rings' points
  std::vector<int> home_;         // the region of each ring
  std::vector<int> loops_in_;     // each region
  std::vector<region> regions_;   // once all drawings have had their turn
};

}  // namespace

std::vector<region> regions_of_rings(FACE const* face, std::vector<face_ring> const& rings) {
  return ring_sorter(face, rings).sort();
}

}  // namespace qel
