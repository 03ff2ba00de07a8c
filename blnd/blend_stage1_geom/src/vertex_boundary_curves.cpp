/*
 * Closes the boundary of a vertex blend by adding a spring curve wherever one section's end and
 * the next section's start lie apart. The chain is walked as a ring, and both corners of a gap are
 * first checked against the support surface. A simple curve is tried on planes and cones, with a
 * parameter-space curve as the general way. Sections that already have a spring, or that meet
 * their neighbour, are left as they are.
 */
#include "blnd/blend_stage1_geom/src/vertex_boundary_curves.hpp"

#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_geom/parameter_space_curves.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_section_ends.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/intersect/record_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// The section before the gap owns the new curve. Its pcurve is replaced only if the maker supplied
// one, so an existing pcurve otherwise stays.
void make_vertex_spring_curve(vsegend& from, vsegend const& to) {
  curve_ends const ends{from.end_pos, to.start_pos, from.end_dir, to.start_dir};
  surface const& support = *from.spring_other_surf;
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nmake_vertex_spring_curve called:", ends.pos_a, ends.dir_a, ends.pos_b,
                  ends.dir_b, "\n\tthis_vsegend ", from, "\n\tcommon_surface ", support);

  curve_on_surface made;
  if (is_plane(&support) || is_cone(&support)) made = make_simple_spring_curve(ends, support);
  if (!made) made = make_par_int_spring_curve(ends, support);
  from.spring_cur = std::move(made.cur);
  from.spring_aux_surf = std::move(made.aux_surf);
  if (made.pcur) from.spring_other_pcur = std::move(made.pcur);
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nspring_pc made is ", *from.spring_cur);
}

// An edge blend that has overflowed its support ends on a cap, and no curve on the support reaches its corner.
bool spans_support(vsegend const& from, vsegend const& to, VERTEX const* vertex) {
  // The allowance is ten times the largest edge tolerance at the vertex, and never below ten
  // QELresabs: an edge tolerance of 0.001 accepts corners up to 0.01 off the support.
  constexpr double slack = 10.0;
  double tolerance = QELresabs;
  for (EDGE const* edge : edges_of(vertex)) tolerance = std::max(tolerance, edge->get_tolerance());
  auto const rests = [&](QELposition const& corner) {
    QELposition const foot = from.spring_other_surf->find_foot(corner, NULL_REF, {.beyond_edges = true}).point;
    return same_point(foot, corner, slack * tolerance);
  };
  // The null test must stay first, because rests dereferences the support.
  return from.spring_other_surf && rests(from.end_pos) && rests(to.start_pos);
}

}  // namespace

vblend_geom_ptr make_vbl_curves(ATTRIB_VBLEND* att, vblend_geom* geom) {
  auto const chain = [&](FILE* file) {
    for (vsegend const& section : records_of(geom->vseg_chain)) section.debug(file);
  };
  auto* vertex = entity_cast<VERTEX>(att->owner());
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nmake_vbl_curves called",
                  vertex && cuspate(vertex) ? " (for cuspate v blend)" : "", "\n\tat entry vsegends are", chain);

  for (vsegend& section : records_of(geom->vseg_chain)) {
    // The last section is followed by the head of the chain. A gap within QELresabs gets no
    // spring, and the null spring_cur then marks the sections as coincident for the surface step.
    vsegend const& next = section.next ? *section.next : *geom->vseg_chain;
    if (section.spring_cur || distance(section.end_pos, next.start_pos) <= QELresabs) continue;
    if (!spans_support(section, next, vertex)) bl_sys_error(BL_BAD_VBL_BNDRY, vertex);
    make_vertex_spring_curve(section, next);
  }
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\n\n\tat exit vsegends are", chain);
  return geom;
}

}  // namespace qel
