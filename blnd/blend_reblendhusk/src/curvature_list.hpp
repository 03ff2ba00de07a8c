// The principal curvatures met along the coedges of one face, gathered into values that recur.
#pragma once

#include <optional>
#include <vector>

#include "kernel/base/vector.hpp"

namespace qel {

class COEDGE;
class ENTITY_LIST;

// How the principal direction of a curvature lies to the coedge that it was measured on.
enum attitude { unknown_attit = 0, along = 1, across = 2, either = 3 };

struct char_cvtr {
  struct occurrence {
    COEDGE const* coedge;
    double cvtr;
  };

  double cvtr;
  attitude att;
  std::vector<occurrence> occs;
};
using char_cvtr_list = std::vector<char_cvtr>;

// Files a measurement under the latest value of that attitude within `tol` of it (a share), or as a new one.
void insert_cvtr(double cvtr, attitude att, COEDGE const* coedge, double tol, char_cvtr_list& list);

// The mean of what was measured on these coedges, as far as its entry is within twice `tol` of a reference.
std::optional<double> get_signed_cvtr(char_cvtr_list const& list, ENTITY_LIST const& coedges, attitude att, double ref,
                                      double tol);

// Means over the middles of the coedges: of their directions, of their positions, and of their faces' normals.
QELunit_vector get_av_mid_normal(ENTITY_LIST const& coedges);
QELposition get_av_off_mid_point(ENTITY_LIST const& coedges);
QELunit_vector get_av_bl_normal(ENTITY_LIST const& coedges);

}  // namespace qel
