// One place along an edge whose blend was asked for, held against the result.
#pragma once

#include <algorithm>
#include <optional>
#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"
#include "kernel/topology/box_tree.hpp"

namespace qel {

class EDGE;
class FACE;

// The faces that the innermost open board has made or changed.
class changed_faces {
 public:
  changed_faces();

  template <class Test>
  bool any_near(QELposition const& point, double margin, Test const& test) const {
    QELbox const region(point, point);
    if (faces_.size() > many)
      return std::ranges::any_of(tree_.overlapping(region, margin), [&](int index) { return test(faces_[index]); });
    for (std::size_t i = 0; i < faces_.size(); ++i) {
      if (boxes_[i].overlaps(region, margin) && test(faces_[i])) return true;
    }
    return false;
  }

 private:
  static constexpr std::size_t many = 16;

  std::vector<FACE const*> faces_;
  std::vector<QELbox> boxes_;
  box_tree tree_;
};

// The same of edges.
class changed_edges {
 public:
  changed_edges();
  std::vector<EDGE*> near(QELbox const& region) const;

 private:
  std::vector<EDGE*> edges_;
  box_tree tree_;
};

bool is_on_body(BODY const* body, QELposition const& point, double tolerance);

// Whether a face of the support's surface has the point.
bool is_on_support(asked_blend const& asked, blend_side side, QELposition const& point, double tolerance);

// Whether the edge is still there. Another may touch it, so its faces tell.
bool is_left_sharp(asked_blend const& asked, QELposition const& point);
// A place on a part of the edge that is still there.
std::optional<QELposition> part_left_sharp(asked_blend const& asked, changed_edges const& changed);

// For a ball that does not fit between the two surfaces, and so has no place there: whether neither a round has come
// that runs along the edge, nor another blend has taken what lies beside it.
bool is_left_out(changed_faces const& changed, asked_blend const& asked, asked_section const& at);

// The same, where two rounds have come that meet in a new sharp edge in place of the old one.
bool ends_in_ridge(changed_faces const& changed, asked_blend const& asked, asked_section const& at);

// The same, where the only round that runs along the edge is that of another edge. It was made on the face of this
// one's, which it has taken away again.
bool is_swallowed(std::vector<asked_blend> const& request, changed_faces const& changed, asked_blend const& asked,
                  asked_section const& at);

struct rolled_ball {
  QELposition centre;
  double radius;
};

// The arguments must outlive it.
class blend_trial {
 public:
  blend_trial(std::vector<asked_blend> const& request, changed_faces const& changed, asked_blend const& asked,
              asked_section const& at, blend_place const& place)
      : request_(request), changed_(changed), asked_(asked), at_(at), place_(place) {}

  // Whether a face lies just where the blend must be that has room on both supports.
  bool is_in_place() const;
  // The same for a chamfer whose middle does not run with its edge, as its sides twist about each other on curved
  // faces.
  bool is_twisted_into_place() const;
  // Whether caps have given the face in place more corners than a blend has by itself. It may have been cut off there.
  bool is_notched() const;
  // Whether it may look otherwise there: near an end, where a support is too narrow, or under another blend.
  bool is_excused() const {
    if (has_lost_its_wall()) return false;
    return (is_near_an_end() && !crosses_another() && !is_left_under_a_cap(0.1) && !has_come_apart() &&
            !is_passed_over()) ||
           (!has_room() && is_made_elsewhere() && !has_lost_its_face_to_another()) || is_covered_by_another() ||
           is_past_a_crossing() || is_beyond_an_end() || is_under_a_patch() || has_rolled_on();
  }
  // Whether the path of its ball bends so tightly that the ball comes farther there from beside it, and leaves a crease
  // between the contacts.
  bool is_creased() const;
  // Whether there is nothing of it beside an almost tangent joint, where the blend on the other side has come to its
  // end. What cuts this one back would have taken the end of that, too.
  bool is_missing_from_a_joint() const;
  // Whether it is gone since a neighbour that has no stop has run on from that end.
  bool is_run_over_from(blend_end end) const;

 private:
  double tolerance() const;
  bool is_in(blend_place const& place) const;
  bool is_between_bounds() const;
  bool is_ring() const { return asked_.end_points.start == asked_.end_points.end; }
  bool is_near_an_end() const;
  bool has_come_apart() const;
  bool is_passed_over() const;
  bool has_room() const;
  bool is_made_elsewhere() const;
  bool is_ball_asked_for(rolled_ball const& ball) const;
  // By less than a share of what the blend takes there.
  bool is_left_under_a_cap(double depth) const;
  bool is_under_the_next_wall(double depth) const;
  bool has_rolled_on() const;
  bool is_wide_round(FACE const* face, QELposition const& point, bool nearest) const;
  bool is_wide_chamfer(FACE const* face, QELposition const& point) const;
  bool is_chamfer_below_a_wall(FACE const* face, QELposition const& point) const;
  bool has_varying_section() const;
  bool has_lost_its_face_to_another() const;
  bool has_lost_its_wall() const;
  bool has_lost_its_face_to(asked_blend const& other) const;
  bool is_covered_by_another() const;
  bool may_excuse(asked_blend const& other) const;
  bool crosses_another() const;
  bool covers_this(asked_blend const& other) const;
  bool is_over(asked_blend const& other) const;
  std::optional<asked_section> section_of_other(asked_blend const& other) const;
  bool is_past_a_crossing() const;
  bool is_beyond_an_end() const;
  bool is_under_a_patch() const;
  bool is_run_over_by(asked_blend const& other, QELposition const& vertex) const;
  bool is_made_somewhere() const;
  bool overlaps(asked_blend const& other, blend_side side, blend_side its_side) const;

  std::vector<asked_blend> const& request_;
  changed_faces const& changed_;
  asked_blend const& asked_;
  asked_section const& at_;
  blend_place const& place_;
};

}  // namespace qel
