#include "blnd/blend_stage1_protoend_vblend/src/clear_sections.hpp"

#include <cmath>
#include <optional>

#include "blnd/blend_stage1/spring_crossings.hpp"
#include "blnd/blend_stage1_protoend_vblend/src/oblique_sections.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Between the ends of two sections that do not meet, so that a spring can turn from the one blend into the other; in
// widths of their blends.
constexpr double room_to_turn = 0.1;
constexpr double touching = 1e-3;  // in widths

struct placed_blend {
  leaving_blend blend;
  ffblend_geom_ptr geom;
  std::optional<spring_crossing> crossing;  // With the next blend, on the face between them.
  double setback = 0.0;
};

// The face between an edge and the next one, as if it were flat and they were straight.
struct face_corner {
  // The setbacks at which a section reaches as far out as the end of the next one, or of the one before.
  double first_after(double second) const { return cosine * second + sine * second_width; }
  double second_after(double first) const { return cosine * first + sine * first_width; }

  double cosine, sine;  // Of the angle between the edges.
  double first_width;   // From the edge to its blend's spring.
  double second_width;
};

class section_layout {
 public:
  section_layout(std::vector<COEDGE*> const& around, ENTITY_LIST const& atts) {
    for (COEDGE* coedge : around) {
      leaving_blend const blend(coedge);
      ffblend_geom_ptr geom = blend.geometry(atts);
      if (!geom || !geom->blend_surf) {
        blends_.clear();
        return;
      }
      std::optional<spring_crossing> const crossing = find_end_crossings(coedge, atts, geom).own;
      blends_.push_back({blend, geom, crossing});
    }
    for (int i = 0; i < count(); ++i) corners_.push_back(corner_after(i));
    push_out();
  }

  std::vector<std::unique_ptr<segend>> sections() const {
    std::vector<std::unique_ptr<segend>> made;
    for (int i = 0; i < count(); ++i) {
      made.push_back(make_oblique_segend(section_end(i, true), section_end(i, false), blends_[i].geom.get(),
                                         blends_[i].blend.coedge()));
    }
    return made;
  }

 private:
  int count() const { return static_cast<int>(blends_.size()); }
  int after(int i) const { return (i + 1) % count(); }
  int before(int i) const { return (i + count() - 1) % count(); }

  double width(placed_blend const& at, bool own) const {
    QELposition const vertex = at.blend.coedge()->start()->position();
    return distance(vertex, foot_on_spring(at.blend, *at.geom, own, vertex));
  }

  face_corner corner_after(int i) const {
    placed_blend const& first = blends_[i];
    placed_blend const& second = blends_[after(i)];
    QELunit_vector const here = coedge_start_dir(first.blend.coedge());
    QELunit_vector const there = coedge_start_dir(second.blend.coedge());
    return {dot(here, there), triple_product(here, there, coedge_start_norm(first.blend.coedge())), width(first, true),
            width(second, false)};
  }

  // One section may push the next ones out in turn, so this goes round until all are clear.
  void push_out() {
    constexpr int most_rounds = 10000;
    bool moved = true;
    auto const push = [&](placed_blend& at, double needed) {
      if (needed > at.setback + QELresabs) at.setback = needed, moved = true;
    };
    for (int round = 0; round < most_rounds && moved; ++round) {
      moved = false;
      for (int i = 0; i < count(); ++i) {
        push(blends_[i], corners_[i].first_after(blends_[after(i)].setback));
        push(blends_[after(i)], corners_[i].second_after(blends_[i].setback));
      }
    }
  }

  // Two that hold each other out end where their springs cross.
  bool meet(int i) const {
    face_corner const& corner = corners_[i];
    double const first = blends_[i].setback;
    double const second = blends_[after(i)].setback;
    double const tolerance = touching * (corner.first_width + corner.second_width) + QELresabs;
    return blends_[i].crossing && std::fabs(corner.first_after(second) - first) < tolerance &&
           std::fabs(corner.second_after(first) - second) < tolerance;
  }

  QELposition section_end(int i, bool own) const {
    int const corner = own ? i : before(i);
    if (meet(corner)) return blends_[corner].crossing->point;
    double const width = own ? corners_[corner].first_width : corners_[corner].second_width;
    return spring_point_set_back(blends_[i].blend, *blends_[i].geom, own, blends_[i].setback + room_to_turn * width);
  }

  std::vector<placed_blend> blends_;
  std::vector<face_corner> corners_;
};

}  // namespace

std::vector<std::unique_ptr<segend>> make_clear_sections(std::vector<COEDGE*> const& around, ENTITY_LIST const& atts) {
  return section_layout(around, atts).sections();
}

}  // namespace qel
