// The blend of an edge, seen from the vertex at which one of its coedges starts.
//
// It hides whether the blend is a face-face or a concurrent one. The "own" side is the coedge's face, which lies
// anticlockwise of the edge round the vertex; the "far" side is its partner's.
#pragma once

#include <memory>

#include "blnd/blend_util_geom/sections.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_BLEND;
class ATTRIB_CONC_BLEND;
class ENTITY_LIST;
struct ffblend_end;

// The neighbours round the start vertex. They start there too, and are null at the boundary of a sheet.
COEDGE* anticlockwise_neighbour(COEDGE const* coedge);
COEDGE* clockwise_neighbour(COEDGE const* coedge);

class leaving_blend {
 public:
  explicit leaving_blend(COEDGE* coedge);

  COEDGE* coedge() const { return coedge_; }
  // The one that ends where the blend does. It is another where the joints of a wall divide the blended edge.
  COEDGE* last_coedge() const;
  // Null on an edge without a blend, which then counts as one of no size and has no geometry.
  ATTRIB_BLEND* attribute() const;
  ATTRIB_FFBLEND* face_face() const { return face_face_; }
  bool concurrent() const { return concurrent_ != nullptr; }
  bool variable() const;
  // Whether the contacts of a section are those of one parameter of the spine, rather than feet of one point of it.
  bool goes_by_parameter(ffblend_geom const& geom) const;
  bool is_zero() const;

  // The vertex is at the blend's start, and so the own side is its left.
  blend_end end() const { return end_; }
  bool from_start() const { return end_ == at_start; }
  double size() const;
  ffblend_end end_data() const;
  void set_setback(double setback) const;

  // Made, if need be, for the ends that the listed blends leave open; and without regard to the ends. May be null.
  ffblend_geom_ptr geometry(ENTITY_LIST const& atts) const;
  ffblend_geom_ptr geometry() const;

  point_cur const& spring(ffblend_geom const& geom, bool own) const {
    return geom.spring(own == (end_ == at_start) ? left_side : right_side);
  }
  // The parameter on that spring of a parameter of the spine, or the other way round.
  double spring_param(double t, bool own) const { return own == (end_ == at_start) ? -t : t; }
  QELposition const& corner(segend const& section, bool own) const {
    return section.side_intercept(own == (end_ == at_start) ? left_side : right_side).pos;
  }

  // Where the own spring meets that of the anticlockwise neighbour; null unless that has been found.
  cc_x_info const* crossing(ffblend_geom const* geom) const;

  // The curve in the plane across the spine, from the own corner to the far one. Null when there is none.
  std::unique_ptr<curve> plane_cross_curve(ffblend_geom* geom, QELposition const& centre, QELunit_vector const& normal,
                                           QELposition const& own, QELposition const& far) const;

  // A section between these corners, without spine data. Its cross curve is copied and may be null.
  std::unique_ptr<segend> make_section(QELposition const& own, QELposition const& far, curve const* cross,
                                       opt_ref<QELpar_pos const> own_uv = NULL_REF,
                                       opt_ref<QELpar_pos const> far_uv = NULL_REF) const;

  // A blend of no size may be no more than a point of its edge; the section is then that point.
  bool shrunk_to_point(ffblend_geom const& geom) const { return !geom.blend_surf && spring(geom, true).is_point(); }
  std::unique_ptr<segend> make_point_section(ffblend_geom const& geom) const;

 private:
  COEDGE* coedge_;
  ATTRIB_FFBLEND* face_face_;
  ATTRIB_CONC_BLEND* concurrent_;
  blend_end end_;
};

// Gives the section its place on the spine, which is also its reference point.
void place_on_spine(segend& section, double t, QELposition const& point, QELunit_vector const& direction);

}  // namespace qel
