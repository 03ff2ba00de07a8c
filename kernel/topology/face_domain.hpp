// A face as a region of its surface's parameter space. Containment, boxes, mass properties and the checker rest on it.
//
// The boundary is cut into pieces that are monotone in u and in v and lie within one period. They are not an
// approximation: each names a stretch of a coedge, which is evaluated whenever its ends do not settle a question. Gaps
// at tolerant vertices and at poles are closed by straight pieces. Counting signed crossings then gives a winding
// number up to a constant, and the rule that the face lies left of its coedges fixes the constant. So seams, spurs,
// poles and loops that run round the surface need no cases of their own.
//
// A domain points into the model, and is good only until the face changes.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "kernel/base/values.hpp"
#include "kernel/model/sense.hpp"
#include "kernel/topology/box_tree.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/surface_chart.hpp"

namespace qel {

class COEDGE;

// A point of a coedge as the surface sees it.
struct boundary_point {
  double t = 0.0;  // the coedge's parameter
  QELpar_pos uv;
  QELposition position;     // on the coedge's curve
  QELvector velocity;       // of the curve
  QELvector lift;           // from the surface to the curve
  QELpar_vec rate;          // d(u, v) / dt
  QELpar_vec metric;        // the lengths of Su and Sv
  int pole_direction = -1;  // the parameter that does not move the point here, if there is one

  bool at_pole() const { return pole_direction >= 0; }
};

struct boundary_piece {
  COEDGE const* coedge = nullptr;  // null for a straight piece that closes a gap
  boundary_point from, to;
  bool even = false;  // along a circle about the surface's axis, so that the parameters move evenly

  QELinterval range(int direction) const { return {from.uv[direction], to.uv[direction]}; }
  bool touches_pole() const { return from.at_pole() || to.at_pole(); }
  double length() const;  // roughly, in space
};

// Adds the pieces of one coedge, in order, each in a period of its own choosing. None if it has no curve.
void trace_coedge(surface_chart const& chart, COEDGE const* coedge, std::vector<boundary_piece>& pieces);

// The point of a piece at a parameter, and the one at which u (direction 0) or v has a value that the piece spans.
boundary_point point_of_piece(surface_chart const& chart, boundary_piece const& piece, double t);
boundary_point crossing_of_piece(surface_chart const& chart, boundary_piece const& piece, int direction, double value);
// The other parameter there, from the ends of the piece alone, and how far out that may be.
struct rough_crossing {
  double other;
  double error;
};
rough_crossing rough_crossing_of_piece(surface_chart const& chart, boundary_piece const& piece, int direction,
                                       double value);

class face_domain {
 public:
  using ring = std::vector<COEDGE const*>;

  // The face must have a surface.
  explicit face_domain(FACE const* face);
  // The region to the left of closed rings of coedges, which need not be linked or belong to a face.
  face_domain(surface const& geometry, relative_sense sense, std::vector<ring> const& rings);

  surface_chart const& chart() const { return chart_; }
  std::vector<boundary_piece> const& pieces() const { return pieces_; }
  // +1 when the outward normal is Su x Sv, so that the face lies to the left in (u, v) too; otherwise -1.
  int orientation() const { return orientation_; }

  // 1 inside and 0 outside, if the loops are sound.
  int winding(QELpar_pos const& uv) const { return winding(uv, {}); }
  bool contains(QELpar_pos const& uv) const { return winding(uv) > 0; }
  // The winding number just to the left of a piece, a fraction of the way along it.
  int winding_left_of(boundary_piece const& piece, double fraction) const;

  // Whether a point lies within `margin` of the boundary, or within the boundary's own tolerance.
  bool near_boundary(QELposition const& position, double margin = 0.0) const;
  point_face_containment classify(QELposition const& position, QELpar_pos const* guess = nullptr) const;

  // The stretches within the face of the parameter line that runs in a direction, at a value of the other parameter.
  // Their ends are good to a small share of the length of the piece that they are on, and of the span.
  std::vector<QELinterval> inside_spans(int running_direction, double other_value) const;
  // A point well inside a bounded face; each attempt gives another. None if the attempt misses the face.
  std::optional<QELpar_pos> interior_point(int attempt = 0) const;

  // The box of the boundary alone.
  QELpar_box const& hull() const { return hull_; }
  // Infinite in a direction in which the face is unbounded.
  QELpar_box const& extent() const { return extent_; }
  // The winding number beyond the low (0) or high (1) end of the boundary, in a direction that is not periodic.
  int winding_beyond(int direction, int end) const;
  // How often the boundary runs round the surface in a direction, in all.
  int turns(int direction) const;

  // Whether the boundary passes through a pole at that end, beyond which the winding number means nothing.
  bool reaches_pole(int direction, int end) const;
  // Whether the boundary, with the poles and periods of the surface, shuts the face in.
  bool bounded() const;
  // Where the boundary leaps across the surface: on one that overlaps itself, a place may be two points.
  std::optional<QELposition> leap() const;
  // A coedge that does not have the face just once on its left, if there is one.
  COEDGE const* misplaced_coedge() const;

  // Stretches of the lines u = constant that, with the pieces, close the region: poles, and the seam of a periodic u.
  struct closing_line {
    double u;
    QELinterval v;
    int weight;  // the winding number on its low side less that on its high side
  };
  std::vector<closing_line> closing_lines() const;

 private:
  struct seam_crossing {
    double v;
    int step;
  };
  // Whether a piece crosses the line of constant v through a point at a higher u, where that is known.
  struct known_crossing {
    boundary_piece const* piece = nullptr;
    bool beyond = false;
  };

  // Several pieces in a row. Before it come those that it is a part of, and after it those that are parts of it.
  struct stretch {
    QELpar_box box;
    int first, last;  // [first, last)
    int skip;         // the next one that is no part of it
    bool joined;      // in v, from piece to piece
  };

  void close_ring(std::vector<boundary_piece> const& ring_pieces);
  void arrange();
  void add_within_window(boundary_piece piece);
  void join_ends(std::size_t first);
  void add_stretch(int first, int last);
  std::vector<boundary_piece const*> pieces_across(int direction, double value) const;
  void fix_constant();
  int winding(QELpar_pos const& uv, known_crossing const& known) const;
  QELinterval find_extent(int direction) const;
  int winding_at_low_u(double v) const;

  surface_chart chart_;
  int orientation_;
  std::vector<std::vector<boundary_piece>> rings_;  // before they are cut at the window's sides
  std::vector<boundary_piece> pieces_;
  QELpar_pos window_;  // where the period that holds the pieces starts
  QELpar_box hull_;
  QELpar_box extent_;
  std::vector<stretch> stretches_;
  std::vector<seam_crossing> seam_crossings_;
  int constant_ = 1;

  std::vector<COEDGE const*> coedges_;
  box_tree coedge_tree_;
};

// The domain of a face that has a surface. Recent ones are remembered for as long as their faces stay the same.
std::shared_ptr<face_domain const> domain_of(FACE const* face);
// To make one takes as long as many looks along the boundary. Whether one is at hand, or enough has been asked of the
// face since the last change to the model.
bool is_domain_worthwhile(FACE const* face);

}  // namespace qel
