// The boundary of a vertex blend: one record for each edge end round the vertex, holding the cross section there and
// the spring that runs from its end corner to the start corner of the next record (the first, after the last).
//
// Ownership: a record owns its geometry and the records after it. "Other" is the surface across the boundary from the
// vertex blend, "bl" the vertex blend's own.
#pragma once

#include <cstdio>
#include <memory>

#include "blnd/blend_util_init/blend_enums.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class curve;
class pcurve;
class surface;

class vsegend {
 public:
  vsegend();
  // Copies what it is given.
  vsegend(QELposition const& start, QELposition const& end, QELunit_vector const& start_direction,
          QELunit_vector const& end_direction, opt_ref<curve const> cross, opt_ref<curve const> spring,
          opt_ref<pcurve const> cross_pcurve, opt_ref<surface const> cross_surface, opt_ref<surface const> cross_aux,
          bl_continuity across, opt_ref<pcurve const> spring_pcurve, opt_ref<surface const> spring_surface,
          opt_ref<surface const> spring_aux);
  ~vsegend();

  std::unique_ptr<vsegend> next;
  QELposition start_pos;
  QELposition end_pos;
  QELunit_vector start_dir;  // Of the edge blend's springs at the two corners.
  QELunit_vector end_dir;
  std::unique_ptr<curve> cross_cur;  // Runs either way; null when the corners coincide.
  std::unique_ptr<curve> spring_cur;
  std::unique_ptr<pcurve> cross_other_pcur;
  std::unique_ptr<surface> cross_other_surf;
  std::unique_ptr<pcurve> cross_bl_pcur;
  std::unique_ptr<surface> cross_aux_surf;
  bl_continuity continuity = unset_continuity;
  std::unique_ptr<pcurve> spring_other_pcur;
  std::unique_ptr<surface> spring_other_surf;
  std::unique_ptr<pcurve> spring_bl_pcur;
  std::unique_ptr<surface> spring_aux_surf;
  bool rem_cross_cur = false;

  void debug(FILE* file) const;
};

}  // namespace qel
