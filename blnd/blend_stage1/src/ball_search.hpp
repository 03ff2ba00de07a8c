// Where the ball of a blend comes to rest that does not fit between its two faces.
//
// The section plane leaves one of them through an edge then. The ball rests on that, or goes on over it to the next
// face.
#pragma once

#include <vector>

#include "blnd/blend_stage1/src/ball_section.hpp"

namespace qel {

class ball_search : private ball_section {
 public:
  using ball_section::ball_section;

  // Looks further over each edge that cannot hold the ball.
  void search(int depth = 0);

  // What it rests on; null if there is no such place.
  left_and_right<ENTITY*> const& entities() const { return result_; }
  QELposition const& centre() const { return result_centre_; }

 private:
  enum class roll { not_tried, settled, failed };
  enum class smooth_touch { none, in_a_point, along };
  using places_in_faces = left_and_right<point_face_containment>;

  bool find_place_between_faces(placed_ball& ball, places_in_faces& within) const;
  smooth_touch touch_on_smooth_border(blend_side side, QELposition const& centre) const;
  bool find_exits(places_in_faces const& within);
  blend_side first_edge_side(places_in_faces const& within) const;

  void rest_on_exits(places_in_faces const& within, placed_ball& ball);
  bool rest_on_edge_from(blend_side edge_side, QELposition const& start, placed_ball& ball);
  bool rest_on_edge_and_face(blend_side edge_side, placed_ball& ball);
  bool rest_beyond(blend_side side, EDGE* near, places_in_faces const& within, placed_ball& ball);
  bool touches_only_edges(placed_ball const& ball) const;
  bool rest_on_both_edges(placed_ball& ball);

  left_and_right<bool> roll_on(placed_ball& ball);
  void roll_over_both(placed_ball& ball, left_and_right<bool>& failed);
  roll roll_over(blend_side side, placed_ball& ball);
  void leave_edge(blend_side side);
  bool worth_rolling_over(blend_side side) const;
  bool pass_over(blend_side side, COEDGE* onto, placed_ball& ball);
  COEDGE* coedge_beyond(blend_side side) const;
  void set_face(blend_side side, FACE* face);
  void set_faces(left_and_right<FACE*> const& faces);

  void record_between_faces(placed_ball const& ball);
  void record(placed_ball const& ball);
  bool covers_passed_edge(QELposition const& centre) const;

  QELunit_vector spine_dir_ = null_unitvec;
  std::vector<QELposition> passed_;   // Where the section leaves the faces that could not hold the ball.
  bool pokes_out_at_a_foot_ = false;  // The ball lies on a smooth edge beyond which the body flares out.
  left_and_right<ENTITY*> result_;
  QELposition result_centre_;
  bool result_is_on_smooth_exit_ = false;
};

}  // namespace qel
