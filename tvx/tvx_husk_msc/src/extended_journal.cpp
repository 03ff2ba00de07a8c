/*
 * Writes calls of the extended interface as Scheme text that can be replayed. Each function builds
 * a record, a chained writer that starts or resumes an entry, binds the arguments to names and
 * then writes a command using those names. Destroying the record closes the entry unless it was
 * asked to stay open, and hands the journal state back to the options. Open entries let a later
 * one use what they bound: vRadius for the blends, tvkGraph for the imprint. Bindings therefore
 * have to precede the text that names them.
 */
#include "tvx/tvx_husk_msc/extended_journal.hpp"

#include <cstdio>
#include <string>
#include <utility>

#include "blnd/blend_api/blend_journal.hpp"
#include "blnd/blend_attrib/radius_functions.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/model/api_options.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// Hands its state back, so that a record can be left open for the next.
class TvxJournal : public OrvoJournal {
 public:
  // Writing goes through a copy of the source's state, and the source lags behind until the
  // destructor runs.
  explicit TvxJournal(OrvoJournal& source) : OrvoJournal(source), source_journal(source) {}
  TvxJournal(TvxJournal const&) = delete;
  TvxJournal& operator=(TvxJournal const&) = delete;
  // Exchanges just the OrvoJournal part. The source receives the advanced state, and the outdated
  // one goes away with this object.
  ~TvxJournal() override { std::swap(source_journal, static_cast<OrvoJournal&>(*this)); }

 private:
  // Has to outlive this object, because the destructor still writes to it.
  OrvoJournal& source_journal;
};

enum class record_end { closed, open };

// Without a name it continues the previous one.
class record {
 public:
  // Without options the entry goes to the record's own unnamed_ journal. A null name resumes the
  // entry in progress.
  record(char const* name, OrvoOptions* options, record_end end = record_end::closed)
      : options_(options), journal_(options ? options->get_journal() : unnamed_), end_(end) {
    name ? journal_.start_api_journal(name) : journal_.resume_api_journal();
  }
  record(record const&) = delete;
  record& operator=(record const&) = delete;
  ~record() {
    // Runs before the members are destroyed, so the closed state is what journal_ then hands back.
    if (end_ == record_end::closed) journal_.end_api_journal();
  }

  template <class Value>
  record& define(char const* name, Value const& value) {
    // The type of the value picks the write overload. Returning the record allows chaining, and a
    // record made as a temporary lasts until the semicolon that ends the chain.
    write(name, value);
    return *this;
  }
  record& text(std::string const& text) {
    // The text is passed as an argument and not as the format, so a percent sign in it is printed
    // as it stands.
    orvo_fprintf(journal_.file(), "%s", text.c_str());
    return *this;
  }
  // Binds "ao", which the command then names.
  record& options() {
    journal_.write_orvo_options(options_);
    return *this;
  }
  // The options take the place of the %s.
  record& command(std::string line) {
    // The last %s is the one replaced, and the line must contain one, since otherwise replace
    // throws std::out_of_range. The options call finishes before the line is printed.
    line.replace(line.rfind("%s"), 2, journal_.write_orvo_options_nd(options_));
    return text(line);
  }
  // The places, among all edges of the owner, of those that are listed.
  record& edges_by_place(ENTITY const* owner, std::string const& owner_name, ENTITY_LIST const& edges,
                         char const* after_each = "\n") {
    // Counts from 0 and goes up for unlisted edges too: if the second and third edge of the owner
    // are listed, places 1 and 2 are written. The output follows the order of the owner, not that
    // of the list, and listed edges the owner lacks are passed over.
    int place = 0;
    for (EDGE const* edge : edges_of(owner)) {
      if (edges.contains(edge))
        text("(list-ref (entity:edges " + owner_name + ") " + std::to_string(place) + ")" + after_each);
      ++place;
    }
    return *this;
  }
  // owner_name must already be bound in the journal to the same entity as owner, as the places are
  // looked up through it on replay.
  record& edge_list(ENTITY const* owner, std::string const& owner_name, ENTITY_LIST const& edges) {
    return text("(define edge_list (list\n").edges_by_place(owner, owner_name, edges).text("))\n");
  }

 private:
  void write(char const* name, ENTITY const* entity) { journal_.write_ENTITY(name, entity); }
  void write(char const* name, ENTITY_LIST const& list) { journal_.write_ENTITY_LIST(name, list); }
  void write(char const* name, double value) { journal_.write_float_to_scm(name, value); }
  // A pointer also converts to bool, but C++ prefers the conversion to ENTITY const*. That needs
  // the full definition of the entity class: with a mere forward declaration, an EDGE pointer
  // would end up here.
  void write(char const* name, bool value) { journal_.write_logical_to_scm(name, value); }
  void write(char const* name, QELposition const& position) { journal_.write_position_to_scm(name, position); }
  void write(char const* name, QELvector const& vector) { journal_.write_vector_to_scm(name, vector); }
  void write(char const* name, std::span<double const> values) { journal_.write_float_array_to_scm(name, values); }
  void write(char const* name, std::span<QELposition const> positions) {
    journal_.write_position_array_to_scm(name, positions);
  }

  OrvoOptions* options_;
  // Must stay declared ahead of journal_, which may refer to it. Members are destroyed in reverse
  // order, so it is still alive when journal_ swaps its state back.
  OrvoJournal unnamed_;
  TvxJournal journal_;
  record_end end_;
};

constexpr char const* separator = ";----------------------------------\n";

// Each slope that is given.
std::string slope_words(radius_end_slopes const& slopes, std::string const& word) {
  std::string words;
  if (slopes.start) words += "'start-" + word + " " + OrvoJournal::number_text(*slopes.start) + " ";
  if (slopes.end) words += "'end-" + word + " " + OrvoJournal::number_text(*slopes.end) + " ";
  return words;
}

}  // namespace

// ---- Radius objects

void J_api_make_radius_constant(double radius, OrvoOptions* options) {
  // Open means that the entry is not ended at the semicolon. The state still goes back to the
  // options, from which the next record resumes.
  record(nullptr, options, record_end::open)
      .text("(define vRadius (tvx:const-rad " + OrvoJournal::number_text(radius) + " ))\n");
}

void J_api_make_radius_fixed_width(double width, OrvoOptions* options) {
  record(nullptr, options, record_end::open)
      .text("(define vRadius (tvx:fixed-width-rad " + OrvoJournal::number_text(width) + "))\n");
}

void J_api_make_radius_two_ends(double start_radius, double end_radius, OrvoOptions* options) {
  record(nullptr, options, record_end::open)
      .define("start_radius", start_radius)
      .define("end_radius", end_radius)
      .command("(define vRadius (tvx:two-ends-rad start_radius end_radius %s))\n");
}

void J_api_make_radius_rnd_chamfer(double start_left_off, double end_left_off, double start_right_off,
                                   double end_right_off, OrvoOptions* options) {
  // options() has to be in the chain because the text names ao directly and has no %s to fill.
  record(nullptr, options, record_end::open)
      .options()
      .define("start_left_offset", start_left_off)
      .define("end_left_offset", end_left_off)
      .define("start_right_offset", start_right_off)
      .define("end_right_offset", end_right_off)
      .text(
          "(define vRadius (tvx:rnd-ch-rad start_left_offset start_right_offset end_right_offset end_left_offset "
          "ao))\n");
}

void J_api_make_radius_rot_ellipse(double maj_start, double maj_end, double min_start, double min_end,
                                   double start_angle, double end_angle, bool ref_face_left, OrvoOptions* options) {
  // The suffix 1 marks values of the start and 2 those of the end, so maj2 holds maj_end.
  record(nullptr, options, record_end::open)
      .define("ref_face_left", ref_face_left)
      .define("maj1", maj_start)
      .define("min1", min_start)
      .define("ang1", start_angle)
      .define("maj2", maj_end)
      .define("min2", min_end)
      .define("ang2", end_angle)
      .command("(define vRadius (tvx:ell-rad ref_face_left maj1 min1 ang1 maj2 min2 ang2  %s))\n");
}

void J_api_make_radius_param_rads(std::span<double const> params, std::span<double const> radii, OrvoOptions* options) {
  record(nullptr, options, record_end::open)
      .define("param_list", params)
      .define("radii_list", radii)
      .text("(define vRadius (tvx:make-radius-param-rads param_list radii_list ))\n");
}

void J_api_make_radius_param_rads_tan(std::span<double const> params, std::span<double const> radii,
                                      radius_end_slopes const& slopes, OrvoOptions* options) {
  record(nullptr, options, record_end::open)
      .define("param_list", params)
      .define("radii_list", radii)
      .text("(define vRadius (tvx:make-radius-param-rads-tan param_list radii_list " + slope_words(slopes, "slope") +
            "))\n");
}

void J_api_make_radius_pos_rads(ENTITY const* path, std::span<QELposition const> positions,
                                std::span<double const> radii, radius_end_slopes const& slopes, OrvoOptions* options) {
  // Has a name, so it starts an entry instead of resuming one, yet leaves it open for the setter.
  // Its slopes use the word "tan", where the parameter version uses "slope".
  record("api_make_radius_pos_rads", options, record_end::open)
      .text(separator)
      .options()
      .define("in_entity", path)
      .text("(entity:set-color in_entity 1)\n")
      .define("pos_list", positions)
      .define("radii_list", radii)
      .text("(define vRadius (tvx:pos-rad pos_list radii_list in_entity " + slope_words(slopes, "tan") + "ao))\n");
}

void J_api_make_radius_spline_rad(bs3_curve_def const* points, OrvoOptions* options) {
  record entry("api_make_radius_spline_rad", options, record_end::open);
  EDGE* edge = nullptr;
  entry.text(separator);
  // The points are written as the geometry of an edge. That edge exists just for this and is
  // deleted as soon as it is written.
  if (api_mk_ed_bs3_curve(points, edge).ok()) {
    entry.define("in_edge", edge);
    api_del_entity(edge);
  }
  entry.command("(define vRadius (tvx:spline-rad in_edge %s))\n");
}

void J_api_make_radius_holdline(ENTITY const* holdline, OrvoOptions* options) {
  // Takes the default end, so the record is closed at the semicolon.
  record("api_make_radius_holdline", options)
      .options()
      .define("holdline_ent", holdline)
      .text("(define vRadius (tvx:holdline-rad holdline_ent ao))\n");
}

// ---- Blends

void J_api_set_tvk_blends(ENTITY_LIST const& entities, var_cross_section const* section, CURVE const* calibration,
                          EDGE const* start_edge, EDGE const* end_edge, ENTITY const* first_side,
                          ENTITY const* second_side, bool first_tangent, bool second_tangent, double start_setback,
                          double end_setback, EDGE const* loft_edge, OrvoOptions* options) {
  // A named variable, because the parts below are conditional. The record closes when the function
  // returns.
  record entry("api_set_tvk_blends", options);
  entry.options().define("in_entities", entities);
  if (calibration) {
    // The start and end edge are bound only along with a calibration curve, since the command
    // names the three together.
    entry.define("calibrationCurve", calibration).define("startEdge", start_edge).define("endEdge", end_edge);
  }
  if (first_side) entry.define("side_edge1", first_side).define("tan_flag1", first_tangent);
  if (second_side) entry.define("side_edge2", second_side).define("tan_flag2", second_tangent);
  entry.define("start_setback", start_setback).define("end_setback", end_setback);
  if (loft_edge) {
    int const place = ENTITY_LIST(edges_of(get_owner(entities.first()))).lookup(loft_edge);
    entry.text("(define loftEdgeOwner (list-ref (entity:owner (list-ref in_entities)0)0))\n")
        .text("(define loftEdge (list-ref (entity:edges loftEdgeOwner) " + (place < 0 ? "" : std::to_string(place)) +
              "))\n");
  }
  // From here on the command is put together from the names bound above, and vRadius must come
  // from an earlier radius entry. The conditions below repeat those of the bindings and have to
  // change with them, or the command would name something unbound.
  entry.text("(define blendList (tvx:set-tvk-blends\n in_entities\n vRadius\n").text(cross_section_words(section));
  if (calibration) entry.text("'calibration-curve calibrationCurve startEdge endEdge\n");
  if (first_side) entry.text("side_edge1 tan_flag1\n");
  if (second_side) entry.text("side_edge2 tan_flag2\n");
  entry.text("start_setback end_setback\n").text(loft_edge ? "loftEdge\n" : "").text("ao))\n");
}

void J_api_tvk_chamfer_edges(ENTITY_LIST const& edges, double left_range, double right_range, double left_range_end,
                             double right_range_end, double left_round_radius, double right_round_radius,
                             OrvoOptions* options) {
  // Needs no vRadius, as the ranges and rounding radii are bound in this entry itself.
  record("api_tvk_chamfer_edges", options)
      .options()
      .define("ent_list", edges)
      .define("left_range", left_range)
      .define("right_range", right_range)
      .define("left_range_end", left_range_end)
      .define("right_range_end", right_range_end)
      .define("left_round_radius", left_round_radius)
      .define("right_round_radius", right_round_radius)
      .text(
          "(define chamferList (solid:var-chamfer-edges ent_list left_range right_range left_range_end "
          "right_range_end left_round_radius right_round_radius ao))\n");
}

void J_api_blend_holdline(ENTITY_LIST const& blend_entities, ENTITY_LIST const& holdline_entities, bool find_smooth_bl,
                          bool find_smooth_hl, OrvoOptions* options) {
  record("api_blend_holdline", options)
      .define("bl_ents", blend_entities)
      .define("hl_ents", holdline_entities)
      .define("find_smooth_bl", find_smooth_bl)
      .define("find_smooth_hl", find_smooth_hl)
      .command("(define resultBody (tvx:blend-holdline bl_ents hl_ents find_smooth_bl find_smooth_hl %s))\n");
}

void J_api_blend_holdline_face_face(FACE const* first, FACE const* second, ENTITY_LIST const& holdline_entities,
                                    bool find_smooth_hl, opt_ref<QELposition const> help_position, int convexity,
                                    OrvoOptions* options) {
  // The order matters, as the command picks by index: 0 and 1 are the faces, 2 is the first
  // holdline entity. The casts are there because the list takes non-const pointers.
  ENTITY_LIST given{const_cast<FACE*>(first), const_cast<FACE*>(second)};
  given.add(holdline_entities.first());
  record entry("api_blend_holdline_face_face", options);
  entry.define("ents", given).define("find_smooth_hl", find_smooth_hl);
  if (help_position) entry.define("hlp_pos", *help_position);
  // Zero leaves the name unbound. A convexity of 1 is written as true, and -1 as false.
  if (convexity != 0) entry.define("convexity", convexity == 1);
  entry.command(
      std::string("(define resultBody (tvx:blend-holdline-face-face \n(list-ref ents 0)\n (list-ref ents 1)\n "
                  "(list-ref ents 2) find_smooth_hl ") +
      (help_position && convexity != 0 ? "hlp_pos convexity " : "") + "%s))\n");
}

void J_api_blend_edges_pos_rad(ENTITY_LIST const& edges, std::span<QELposition const> positions,
                               std::span<double const> radii, radius_end_slopes const& slopes, OrvoOptions* options) {
  record entry("api_blend_edges_pos_rad", options);
  entry.options()
      .define("edge_list", edges)
      .text("(entity:set-color edge_list 1)\n")
      .define("pos_list", positions)
      .define("radii_list", radii);
  // A slope is bound under the same condition that puts its name into the command below.
  if (slopes.start) entry.define("start_slope", *slopes.start);
  if (slopes.end) entry.define("end_slope", *slopes.end);
  entry.text(std::string("(solid:blend-edges-pos-rads edge_list pos_list radii_list ") +
             (slopes.start ? "start_slope " : "") + (slopes.end ? "end_slope " : "") + "ao)\n");
}

void J_api_tvk_vblend(EDGE const* edge, double radius1, double radius2, OrvoOptions* options) {
  record("api_tvk_vblend", options)
      .options()
      .define("in_edge", edge)
      .define("radius1", radius1)
      .define("radius2", radius2)
      .text("(tvx:var-round in_edge radius1 radius2 'single ao)\n");
}

void J_api_tvk_vblend(ENTITY_LIST const& edges, double radius1, double radius2, OrvoOptions* options) {
  // The first edge stands for the list. Without 'single the command differs from that of the
  // overload above.
  record("api_tvk_vblend", options)
      .options()
      .define("in_edge", edges.first())
      .define("radius1", radius1)
      .define("radius2", radius2)
      .text("(tvx:var-round in_edge radius1 radius2 ao)\n");
}

// ---- Tools

void J_api_tvk_slice(BODY const* tool, BODY const* blank, OrvoOptions* options) {
  // Stays open so that J_api_tvk_imprint, which has no name of its own, can resume it and refer to
  // tvkGraph.
  record("api_tvk_slice", options, record_end::open)
      .define("blank", blank)
      .text("(entity:set-color blank 1)\n")
      .define("tool", tool)
      .text("(entity:set-color tool 3)\n")
      .command("(define tvkGraph (tvx:tvk-slice blank tool %s))\n");
}

void J_api_tvk_imprint(BODY const* graph, ENTITY_LIST const& edges, OrvoOptions* options) {
  // Resumes the entry left by the slice and closes it. The places are counted on graph here but
  // looked up on tvkGraph at replay, so both must list their edges in the same order.
  record(nullptr, options).edge_list(graph, "tvkGraph", edges).command("(tvx:tvk-imprint tvkGraph edge_list %s)\n");
}

void J_api_tvk_edge_offset(BODY const* body, double distance, ENTITY_LIST const& edges, OrvoOptions* options) {
  // blank is bound first because the edge list looks its edges up through that name.
  record("api_tvk_edge_offset", options)
      .define("blank", body)
      .define("radius", distance)
      .edge_list(body, "blank", edges)
      .command("(define resultBody (tvx:tvk-edge-offset blank radius edge_list %s))\n");
}

void J_api_tvk_edge_project(BODY const* body, EDGE const* edge, bool smooth, double distance, bool left,
                            QELvector const& direction, OrvoOptions* options) {
  // The edge goes through the same lookup as a list with one member. The empty after_each keeps
  // the closing bracket of the definition on the same line.
  record("api_tvk_edge_project", options)
      .define("blank", body)
      .text("(define in_edge ")
      .edges_by_place(body, "blank", {const_cast<EDGE*>(edge)}, "")
      .text(")\n")
      .define("smooth", smooth)
      .define("left", left)
      .define("dist", distance)
      .define("dir", direction)
      .command("(tvx:tvk-edge-project blank in_edge dist dir left smooth %s)\n");
}

}  // namespace qel
