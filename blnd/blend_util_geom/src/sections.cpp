/*
 * Records where a blend's cross section meets the model and strings these records into chains. An
 * intercept is one meeting point, made from a face, from a coedge or from a face-face crossing;
 * its constructor settles the relation to the entity and, where it can, the edge and face
 * parameters. A segend joins a left and a right intercept with the curves of the section between
 * them, and ffsegment and vsegment hold such sections. An ffsegment_chain owns its segments in
 * store_, while the order runs through raw next and prev pointers, so owning a segment and linking
 * it are separate steps.
 */
#include "blnd/blend_util_geom/sections.hpp"

#include <algorithm>
#include <utility>

#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/size_accumulator.hpp"
#include "kernel/boolean/face_face_int.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// intercept::debug uses si_rel as the index, so the names must stay in the order of its values.
constexpr char const* si_rel_name[] = {"si_unknown",   "si_in_face",    "si_on_edge",
                                       "si_at_vertex", "si_along_edge", "si_out_face"};

// Only a coedge with a pcurve gives face parameters.
void take_face_pars(intercept& icpt, COEDGE const* coedge) {
  if (!coedge || !coedge->geometry()) return;
  // edge_par runs with the edge but the pcurve runs with the coedge, so on a REVERSED coedge an
  // edge_par of 2.5 is evaluated at -2.5.
  icpt.face_pars =
      coedge->geometry()->equation().eval_position(coedge->sense() == REVERSED ? -icpt.edge_par : icpt.edge_par);
  if (contacts_have_the_parameters_of_their_foot() && coedge->face() && coedge->face()->geometry()) {
    // The pcurve's answer serves as the starting guess for the foot of pos on the surface, so this
    // must come after the evaluation above.
    icpt.face_pars = coedge->face()->geometry()->equation().find_foot(icpt.pos, icpt.face_pars).uv;
  }
  // Reached only when a pcurve gave a value; after the early return the flag keeps the state it
  // had.
  icpt.face_pars_set = true;
}

// Works for raw and smart pointers alike, as it needs no more than a null test and a dereference.
template <class Pointer>
void debug_if_present(char const* label, Pointer const& geometry, FILE* file) {
  if (geometry) debug_items(file, "\n\t", label, *geometry);
}

// From `first` to the end, or until a segment comes again.
template <class Segment>
std::vector<Segment*> chain_from(Segment* first) {
  std::vector<Segment*> chain;
  // Segments may be linked in a ring, so the walk stops at the first one already listed: A, B, C
  // with C leading back to A gives A, B, C. Each step searches the whole list, so the cost grows
  // with the square of the length.
  for (Segment* segment = first; segment && std::ranges::find(chain, segment) == chain.end(); segment = segment->next) {
    chain.push_back(segment);
  }
  return chain;
}

}  // namespace

// Without uv, face_pars holds a default value and face_pars_set is false, so test the flag before
// using it. With a null face si_rel keeps its default, whatever in_face says.
intercept::intercept(QELposition const& point, FACE* face, QELunit_vector const& direction,
                     opt_ref<QELpar_pos const> uv, bool in_face, double tol)
    : si_ent(face),
      face_pars(uv.value_or(QELpar_pos())),
      pos(point),
      dir(direction),
      tolerance(tol),
      face_pars_set(uv.has_value()) {
  if (face) si_rel = in_face ? si_in_face : si_out_face;
}

intercept::intercept(COEDGE* coedge, QELposition const& point, QELparameter t, QELunit_vector const& direction,
                     bool use_partner, double tol)
    : si_ent(use_partner && coedge ? coedge->partner() : coedge),
      edge_par(t),
      pos(point),
      dir(direction),
      tolerance(tol),
      edge_par_set(true) {
  // The comparison is exact: a t that is merely close to an end of the edge still counts as
  // si_on_edge. A null coedge also gives si_on_edge.
  bool const at_an_end = coedge && (t == coedge->edge()->start_param() || t == coedge->edge()->end_param());
  si_rel = at_an_end ? si_at_vertex : si_on_edge;
  take_face_pars(*this, coedge);
}

// A crossing may touch two coedges, the one entered by and the one left by, and entering says
// which of them the caller wants. The constructor doesn't set dir.
intercept::intercept(face_face_int const* crossing, bool entering, bool use_partner, double tol)
    : pos(crossing->int_point), tolerance(tol), edge_par_set(true) {
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\tsetting intercept from ffi (entering ", entering, ") ", crossing,
                  "\n\t\tentering coedge ", crossing->entering, "  leaving coedge ", crossing->leaving,
                  "\n\t\tcontainments: before ", containment_name(crossing->before), " after ",
                  containment_name(crossing->after));
  // The same coedge on both sides means that the crossing lies inside one edge and not at a
  // vertex. This test comes first, so the containments don't matter in that case.
  if (crossing->entering == crossing->leaving) {
    si_rel = si_on_edge;
  } else if (crossing->before == cont_on || crossing->after == cont_on) {
    // The curve runs along one of the two coedges at the vertex, and that settles the choice whatever the caller said.
    si_rel = si_along_edge;
    // If only the part after the crossing is on the edge, the first test is true and the entering
    // coedge is taken; if the part before is on it, the leaving one. With tang_against the two
    // swap: before off the edge gives true != true, hence the leaving coedge.
    entering = (crossing->before != cont_on) != (crossing->tang == tang_against);
  } else {
    si_rel = si_at_vertex;
  }
  COEDGE* coedge = entering ? crossing->entering : crossing->leaving;
  if (use_partner && coedge) coedge = coedge->partner();
  si_ent = coedge;
  // Chosen by the same flag as the coedge. A switch to the partner doesn't change it, since both
  // partners lie on one edge.
  edge_par = entering ? crossing->entering_param : crossing->leaving_param;
  take_face_pars(*this, coedge);
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\tresult is at ", this, *this);
}

COEDGE* intercept::coedge() const { return entity_cast<COEDGE>(si_ent); }

FACE* intercept::face() const { return entity_cast<FACE>(si_ent); }

// Once sheet_coed is set, the start vertex of that coedge replaces pos; intercept_tol makes the
// same switch, so position and tolerance come from the same source.
QELposition intercept::sheet_pos() const { return sheet_coed ? sheet_coed->start()->position() : pos; }

// Takes over the entity and the parameters on it, but leaves pos, dir, tolerance and sheet_coed as
// they are. Where the other has a parameter unset, the old value stays behind a false flag.
void intercept::copy_blank_info(intercept const& other) {
  si_ent = other.si_ent;
  si_rel = other.si_rel;
  edge_par_set = other.edge_par_set;
  if (edge_par_set) edge_par = other.edge_par;
  face_pars_set = other.face_pars_set;
  if (face_pars_set) face_pars = other.face_pars;
  stays_in_face = other.stays_in_face;
}

bool intercept::tolerant() const {
  if (si_rel == si_on_edge || si_rel == si_along_edge) return is_TCOEDGE(si_ent);
  if (si_rel != si_at_vertex || !coedge()) return false;
  EDGE const* edge = coedge()->edge();
  // The nearer end is found by comparing with the middle of the range: on an edge from 0 to 10, an
  // edge_par of 9.99 is above 5 and picks the end vertex. The parameter therefore needn't match
  // the end exactly.
  return is_TVERTEX(edge->param_range().mid_pt() < edge_par ? edge->end() : edge->start());
}

double intercept::intercept_tol() const { return sheet_coed ? sheet_coed->start()->get_tolerance() : tolerance; }

void intercept::debug(FILE* file) const {
  debug_items(file, "\nintercept:\n\tsi_rel: ", si_rel_name[si_rel],
              "\n\tsi_ent: ", si_ent ? si_ent->type_name() : "null", " ", si_ent, "\n\tedge_par: ", edge_par,
              "\n\tface_pars: ", face_pars, "\n\tpos: ", pos, "\n\tdir: ", dir, "\n\tsheet_vtx i.e. start of coedge ",
              sheet_coed);
  // sheet_pos reads the position of the start vertex without a check, so the vertex and its
  // geometry are tested first.
  if (sheet_coed && sheet_coed->start() && sheet_coed->start()->geometry()) debug_items(file, " at ", sheet_pos());
}

segend::segend() = default;

segend::segend(QELparameter spine_parameter, QELposition const& spine_position, QELposition const& ref_position,
               QELunit_vector const& spine_direction, intercept const& left, intercept const& right, curve const* cross,
               EDGE* edge, VERTEX* vertex)
    : left_intercept(left),
      right_intercept(right),
      spine_par(spine_parameter),
      spine_pos(spine_position),
      ref_pos(ref_position),
      spine_dir(spine_direction),
      cross_curve(copy_curve(cross)),
      blend_vertex(vertex),
      blend_edge(edge),
      spine_set(true) {}

segend::~segend() = default;

// The twin has its own curves, pcurves and surface, but shares cross_ffbl_geom and points at the
// same model entities. It isn't linked to anything: next is not copied. A new owning member must
// be added here and in full_size.
std::unique_ptr<segend> segend::copy() const {
  auto twin = std::make_unique<segend>(spine_par, spine_pos, ref_pos, spine_dir, left_intercept, right_intercept,
                                       cross_curve.get(), blend_edge, blend_vertex);
  twin->cross_sh_coed = cross_sh_coed;
  twin->cross_pcurve = copy_pcurve(cross_pcurve.get());
  twin->vbl_cross_pcurve = copy_pcurve(vbl_cross_pcurve.get());
  twin->cross_ffbl_geom = cross_ffbl_geom;
  twin->spring_curve = copy_curve(spring_curve.get());
  twin->spring_pcurve = copy_pcurve(spring_pcurve.get());
  twin->vbl_spring_pcurve = copy_pcurve(vbl_spring_pcurve.get());
  twin->spring_aux_surf = copy_surf(spring_aux_surf.get());
  // The constructor used above sets spine_set to true, so the value of the source has to be put
  // back.
  twin->spine_set = spine_set;
  twin->rem_cross_cur = rem_cross_cur;
  return twin;
}

void segend::full_size(SizeAccumulator& total, bool count_self) const {
  if (count_self) total += sizeof(*this);
  auto const count = [&](auto const&... owned) { ((total += owned ? owned->size() : 0), ...); };
  count(cross_curve, cross_pcurve, vbl_cross_pcurve, spring_curve, spring_pcurve, vbl_spring_pcurve, spring_aux_surf);
  // Several holders can share this geometry, so it is added only if the accumulator, given the use
  // count, accepts it. Otherwise each holder would add it again.
  if (cross_ffbl_geom && total.can_process(cross_ffbl_geom.get(), cross_ffbl_geom->use_count())) {
    total += sizeof(ffblend_geom);
  }
}

void segend::debug(FILE* file) const {
  debug_items(file, "\nsegend at ", this, " next ", next.get(), "\n\tspine_par ", spine_par, "\n\tspine_pos ",
              spine_pos, "\n\tref_pos ", ref_pos, "\n\tspine_dir ", spine_dir);
  debug_if_present("cross_curve:", cross_curve, file);
  debug_if_present("cross_pcurve:", cross_pcurve, file);
  COEDGE const* partner = cross_sh_coed ? cross_sh_coed->partner() : nullptr;
  // With no pcurve of its own, the section shows the one on the partner of its sheet coedge,
  // labelled as such.
  if (!cross_pcurve && partner && partner->geometry()) {
    debug_items(file, "\n\tcross_pcurve(of ptnr):", partner->geometry()->equation());
  }
  debug_if_present("vbl_cross_pcurve:", vbl_cross_pcurve, file);
  if (cross_ffbl_geom) debug_items(file, "\n\tcross_ffbl_geom ", cross_ffbl_geom.get());
  debug_if_present("spring_curve:", spring_curve, file);
  debug_if_present("spring_pcurve:", spring_pcurve, file);
  debug_if_present("vbl_spring_pcurve:", vbl_spring_pcurve, file);
  debug_if_present("spring_aux_surf:", spring_aux_surf, file);
  debug_items(file, "\n\tblend_vertex ", blend_vertex, "\n\tblend_edge ", blend_edge, "\n\tcross_sh_coed ",
              cross_sh_coed, "\n\trem_cross_cur ", rem_cross_cur, "\n\tleft_intercept", left_intercept,
              "\n\tright_intercept", right_intercept);
}

void segside::debug(FILE* file) const {
  debug_items(file, "\nsegside with ", count(), " intercepts (cur_null ", cur_null, ")");
  for (intercept const& crossing : intercepts) crossing.debug(file);
}

void ffsegment::debug(FILE* file) const {
  debug_items(file, "\nstart ffsegment++++ (", this, ")\n\tffbl_attrib ", ffbl_attrib, "\n\tnext ", next, " prev ",
              prev, "\n\tleft_face ", left_face, " right_face ", right_face, "\n\tleft_coed ", left_coed,
              " right_coed ", right_coed, "\n\tsheet_face ", sheet_face, "\n\tffbl_geom ", ffbl_geom.get());
  debug_if_present("start", start, file);
  debug_if_present("end", end, file);
  debug_if_present("right_segside", right_segside, file);
  debug_if_present("left_segside", left_segside, file);
  debug_items(file, "\nend ffsegment++++");
}

std::vector<ffsegment*> ffsegment_chain::segments() const { return chain_from(first); }

// The test of first keeps back() from being called on an empty list. In a ring the last segment is
// the one that leads back to an earlier one.
ffsegment* ffsegment_chain::last() const { return first ? segments().back() : nullptr; }

ffsegment* ffsegment_chain::append(std::unique_ptr<ffsegment> segment) {
  // last() must be asked before the new segment is linked, and the next statement uses the prev
  // set here. In an empty chain prev becomes null and the segment becomes first.
  segment->prev = last();
  (first ? segment->prev->next : first) = segment.get();
  return adopt(std::move(segment));
}

// Takes ownership only; the caller sets the links. The segment keeps its address when store_
// grows, so raw pointers to it stay valid.
ffsegment* ffsegment_chain::adopt(std::unique_ptr<ffsegment> segment) {
  return store_.emplace_back(std::move(segment)).get();
}

// The segments of the other chain move here with their links intact, and so do its proto bodies.
// They aren't joined to this chain's own sequence: the caller gets their first segment to do that.
ffsegment* ffsegment_chain::adopt(ffsegment_chain other) {
  for (std::unique_ptr<ffsegment>& segment : other.store_) store_.push_back(std::move(segment));
  for (owned_body& body : other.proto_bodies_) keep(std::move(body));
  return other.first;
}

void debug_ffseg_chain(ffsegment const* first, FILE* file) {
  debug_items(file, "\n\nffsegment chain:", first ? "" : " null");
  for (ffsegment const* segment : chain_from(first)) segment->debug(file);
}

void vsegment::debug(FILE* file) const {
  debug_items(file, "\nstart vsegment++++ (", this, ")\n\tvbl_attrib ", vbl_attrib);
  for (segend const* section = sections.get(); section; section = section->next.get()) section->debug(file);
  debug_items(file, "\n\tsheet_face ", sheet_face, "\n\tvbl_geom ", or_null(vbl_geom), "\nend vsegment++++");
}

}  // namespace qel
