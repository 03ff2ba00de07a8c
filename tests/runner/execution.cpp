/*
 * Carries out the statements of a scenario on a stack of shapes, the last of which is the body at
 * hand, and fills in a report. Each statement makes a shape, marks or blends, changes a setting,
 * or states an expectation. A blend operation that fails is remembered rather than reported, so
 * that the next statement can expect the failure. Around each blend, a checked run compares the
 * body, the settings and the entities with what was there before. Faults that end the scenario
 * travel as exceptions, and become the status of the report in one place.
 */
#include "tests/runner/execution.hpp"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <deque>
#include <iomanip>
#include <optional>
#include <sstream>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_reblendhusk/reblend_attribute.hpp"
#include "blnd/blend_util_anno/blend_annotations.hpp"
#include "kernel/base/messages/base.hpp"
#include "kernel/base/options.hpp"
#include "kernel/model/api_options.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/runner/concurrent_blends.hpp"
#include "tests/runner/decision_drawing.hpp"
#include "tests/runner/degradation.hpp"
#include "tests/runner/drawing.hpp"
#include "tests/runner/extended_blends.hpp"
#include "tests/runner/placement.hpp"
#include "tests/runner/standing_checks.hpp"
#include "tests/runner/variable_rounds.hpp"

namespace qel {

namespace scenarios {
namespace {

std::string describe(outcome const& failure) {
  return std::string(find_err_ident(failure.error_number())) + " (" + failure.message() + ")";
}

// Ends a scenario that cannot go on.
struct abandoned {
  status what;
  std::string why;
};

// Vertices and the body may be marked as well, and are passed over. Rounds of no size are left out
// because their edges stay after the fix.
ENTITY_LIST edges_with_variable_rounds(ENTITY_LIST const& marked) {
  ENTITY_LIST edges;
  for (ENTITY* entity : marked) {
    ATTRIB_VAR_BLEND const* const blend = is_EDGE(entity) ? find_var_ffblend_attrib(entity) : nullptr;
    if (blend && !blend->is_zero()) edges.add(entity);
  }
  return edges;
}

ENTITY_LIST edges_with_blends_of_size(ENTITY_LIST const& marked) {
  ENTITY_LIST edges;
  for (ENTITY* entity : marked) {
    ATTRIB_FFBLEND const* const blend = is_EDGE(entity) ? find_ffblend_attrib(entity) : nullptr;
    if (blend && !blend->is_zero()) edges.add(entity);
  }
  return edges;
}

}  // namespace

// What a body consists of, with its geometry.
std::vector<ENTITY const*> parts_of(BODY const* body) {
  // Two such lists are equal only when the same entities come in the same order, so comparing one
  // from before an operation with one from after it shows whether the shape was left alone. It
  // compares addresses, not the contents of the geometry.
  std::vector<ENTITY const*> parts;
  for (FACE const* face : faces_of(body)) {
    parts.insert(parts.end(), {face, face->geometry()});
    for (COEDGE const* coedge : coedges_of(face)) parts.insert(parts.end(), {coedge, coedge->edge()});
  }
  for (EDGE const* edge : edges_of(body)) parts.insert(parts.end(), {edge->geometry(), edge->start(), edge->end()});
  for (VERTEX const* vertex : vertices_of(body)) parts.push_back(vertex->geometry());
  return parts;
}

// Keeps all that lasts from one statement to the next: shapes, marks, options and the failure not
// yet judged. It refers to the script, which must outlive it.
class scenario_run {
 public:
  // A run that is only there to be timed skips the checks and expectations.
  scenario_run(scenario const& script, bool checked, double accuracy, QELtransf const& placement)
      : script_(script), checked_(checked), accuracy_(accuracy), placement_(placement) {}
  ~scenario_run() {
    while (!options_.empty()) options_.pop_back();
  }

  report run(std::string const& drawing_folder) {
    // Must be known before the statements run, since new faces are noted as blends only when there
    // will be a drawing.
    drawn_ = !drawing_folder.empty();
    guarded([&] {
      carry_out_all(script_.statements);
      if (checked_ && !shapes_.empty()) finish();
    });
    // Also after a scenario that was given up, so that its last body can be looked at.
    if (!drawing_folder.empty() && !shapes_.empty()) draw(drawing_folder);
    return report_;
  }

  // Only the report starts afresh; shapes, marks and options carry over from the calls before.
  report go_on(std::vector<statement> const& steps) {
    report_ = {};
    guarded([&] { carry_out_all(steps); });
    return report_;
  }

  report end() {
    report_ = {};
    guarded([&] { finish(); });
    return report_;
  }

  BODY* body() const { return shapes_.empty() ? nullptr : shapes_.back().get(); }

 private:
  template <class Work>
  void guarded(Work const& work) {
    // Both kinds end the work at once and keep what the report has gathered so far, such as
    // seconds. Other exceptions pass through to the caller.
    try {
      work();
    } catch (abandoned const& end) {
      give_up(end.what, end.why);
    } catch (orvo_exception const& error) {
      give_up(status::invalid, "the body cannot be examined: " + describe(error.result()));
    }
  }

  void carry_out_all(std::vector<statement> const& steps) {
    for (statement const& step : steps) carry_out(step);
    // No statement follows that could expect a failure of the last one, so it is judged here.
    demand_success();
    preview_.reset();
    if (awaited_ && !awaited_->met()) complain("nothing was decided so");
  }

  // Rather than marking something for a fix.
  static bool makes_at_once(verb action) {
    return action == verb::round || action == verb::chamfer ||
           (is_extended(action) && action != verb::set_tvk && action != verb::set_tvk_round);
  }

  // By a plane, without marks.
  static bool cuts(verb action) { return action == verb::flat || action == verb::chamfer_vertex; }

  void carry_out(statement const& step) {
    // These look at a failure themselves, so it must still be pending when they are reached.
    // Before any other statement it becomes a complaint.
    bool const judges_failure = step.action == verb::expect_error || step.action == verb::expect_error_or_volume ||
                                step.action == verb::expect_sound;
    if (!judges_failure) demand_success();
    // Set only after the demand above, so that a complaint about a failure names the line that
    // failed and not the one after it.
    line_ = step.line;
    // From the first statement that is not about the preview, counts are taken of the real body
    // again.
    if (preview_ && !speaks_of_preview(step.action)) preview_.reset();
    if (makes_shape(step.action)) return shape(step);
    if (blends(step.action)) return blend(step);
    if (step.action == verb::degrade) return degrade(step.numbers);
    if (step.action == verb::extended) return void(extended_.emplace());
    if (step.action == verb::imprint) return shape(step);
    if (step.action == verb::preview) return preview();
    if (step.action == verb::reload) return reload();
    if (step.action == verb::option) return set_option(step);
    if (step.action == verb::version) return set_version(step.numbers);
    if (step.action == verb::view) return look_from(step.numbers);
    if (step.action == verb::decision) return void(awaited_.emplace(step.name));
    if (judges_failure) return expect_outcome(step);
    if (checked_) expect_figure(step);
  }

  // The lines that follow a preview are about the body that it made.
  static bool speaks_of_preview(verb action) {
    return action == verb::expect_faces || action == verb::expect_surfaces || action == verb::expect_on;
  }
  BODY* judged_body() const { return preview_ ? preview_.get() : body(); }

  void preview() { preview_ = preview_of(body(), marked_, &call_options_); }

  // The marks are found again by what carries them.
  void reload() {
    figures_.reset();
    // The old body is saved before it is let go, as the argument is worked out first. The marks
    // point into the old body, so they are cleared and looked up anew, and only if there were
    // some.
    shapes_.back().reset(restore_body_from_string(save_to_string(body())));
    bool const any = !marked_.empty();
    marked_.clear();
    if (any) mark_again();
  }

  void mark_again() {
    for (EDGE* edge : edges_of(body())) {
      if (find<ATTRIB_BLEND>(edge)) marked_.add(edge);
    }
    for (VERTEX* vertex : vertices_of(body())) {
      if (find<ATTRIB_BLEND>(vertex)) marked_.add(vertex);
    }
    if (find<ATTRIB_BLEND>(body())) marked_.add(body());
  }

  void shape(statement const& step) {
    figures_.reset();
    outcome const made = step.action == verb::imprint ? imprint_shapes(step, shapes_) : apply_shape(step, shapes_);
    if (!made.ok()) throw abandoned{status::unbuilt, describe(made)};
    // A body that has a transform already is not placed a second time.
    if (!placement_.identity() && !body()->transform()) check_outcome(api_apply_transf(body(), placement_));
    if (step.action == verb::load) mark_again();
    // A move or a rotation puts its check off: the next change of shape or the end makes up for
    // it. Faults of a loaded body are only remembered, and end the scenario when something other
    // than re-blending comes next.
    if (!checked_) return;
    // What comes next will be checked, or else the end.
    only_moved_ = step.action == verb::move || step.action == verb::rotate;
    if (only_moved_) return;
    faults_ = check_body();
    if (step.action != verb::load) demand_sound_shape();
  }

  // One from a file may be there to be mended by re-blending.
  void demand_sound_shape() const {
    if (!faults_.empty()) throw abandoned{status::unbuilt, faults_};
  }

  // The body that comes of it is to be mended, so it is not held to the checks; but it must need mending.
  void degrade(std::vector<double> const& n) {
    // The numbers are the radius, a step, the new radius and perhaps a point. With 2 0 0 0 2
    // nothing moves, and the body must stay valid; with 2 0 0 0 2.01 the radius changes, and the
    // body must come out invalid.
    figures_.reset();
    degradation wanted{n[0], {n[1], n[2], n[3]}, {}, {}};
    if (n[4] != n[0]) wanted.new_radius = n[4];
    if (n.size() > 5) wanted.nearest_to = position_at(n, 5);
    int rounds = 0;
    // A round may be too slight for a plain copy.
    outcome const made = trap_errors([&] { rounds = degrade_rounds(body(), wanted); });
    if (!made.ok()) throw abandoned{status::unbuilt, describe(made)};
    if (rounds == 0) throw abandoned{status::unbuilt, "there is no such round to degrade"};
    shapes_.back().reset(restore_body_from_string(save_to_string(body())));
    // Stays set through further degradations, even ones that move nothing, until a re-blending
    // succeeds.
    inexact_ = inexact_ || wanted.moves();
    if (!checked_) return;
    std::string const complaint = check_validity(body());
    if (!inexact_ && !complaint.empty()) throw abandoned{status::unbuilt, complaint};
    if (inexact_ && complaint.empty()) throw abandoned{status::unbuilt, "the degraded body is valid"};
  }

  // A number in the statement is the count of faces expected both as recognised and as rebuilt;
  // without one, only the tolerant parts are counted.
  void check_reblended(statement const& step, int tolerant_before) {
    if (step.action != verb::reblend) return;
    inexact_ = false;
    if (count_tolerant(body()) > tolerant_before) stand("there are more tolerant edges or vertices than before");
    if (step.numbers.empty()) return;
    auto const* const counts = find_aggr_reblend(body());
    if (!counts) stand("the body has no record of its re-blending");
    compare("faces recognised", counts->num_faces_classified(), step.numbers[0], 0);
    compare("faces rebuilt", counts->num_geoms_recomputed(), step.numbers[0], 0);
  }

  // Rather than a change of the shape.
  static bool only_marks(verb action) {
    return !fixes(action) && !makes_at_once(action) && !cuts(action) && action != verb::reblend;
  }

  // All that the result is compared with is gathered before the call: parts, edge middles,
  // tolerant count, settings and the saved body. Only the call itself is timed.
  void blend(statement const& step) {
    // Re-blending may be just what mends a faulty body, so it alone is let past the demand on the
    // next line.
    if (step.action == verb::reblend) faults_.clear();
    demand_sound_shape();
    figures_.reset();
    std::vector<ENTITY const*> parts;
    if (checked_ && only_marks(step.action)) parts = parts_of(body());
    ENTITY_LIST operands = operands_of(step);
    std::vector<edge_middle> middles = edges_to_vanish(step, operands);
    if (fixes(step.action)) middles.insert(middles.end(), rolling_.begin(), rolling_.end());
    int const tolerant = checked_ ? count_tolerant(body()) : 0;
    // Taken before the concurrent option is switched on, and compared after that scope has ended,
    // so that the switch does not count as a setting left changed.
    std::string const settings = checked_ ? settings_snapshot() : "";
    std::optional<option_scope> concurrent;
    if (step.action == verb::fix_concurrent) {
      concurrent.emplace(*find_option("blend_concurrent"), 1);
      stand(convert_to_concurrent(operands));
      if (checked_) stand(check_marched(operands, &call_options_));
    }
    // Saved after the marks were converted, so that a failing call does not answer for what the
    // conversion did.
    std::string const saved = checked_ ? save_to_string(body()) : "";

    std::unordered_set<FACE const*> const faces_before = drawn_ ? faces_now() : std::unordered_set<FACE const*>();
    auto const start = std::chrono::steady_clock::now();
    // The operands were found with the numbers as written; only the call itself gets them as they
    // are in space.
    statement const request = expressed_in_space(step, placement_);
    last_ = is_extended(step.action) ? call_extended_operation(request, operands, body(), &call_options_)
                                     : call_blend_operation(request, operands, &call_options_, body());
    report_.seconds += std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    concurrent.reset();

    failure_unjudged_ = !last_.ok();
    if (last_.ok()) {
      if (drawn_) note_blend_faces(faces_before);
      // The marks must be brought up to date before the checks below, which depend on whether any
      // are waiting.
      note_marks(step, operands);
    } else {
      // The status stays an error even when a later statement expects it. Whether the scenario
      // passes is told by the complaint alone.
      report_.what = status::error;
      report_.error = find_err_ident(last_.error_number());
    }
    if (!checked_) return;

    if (settings_snapshot() != settings) stand("a tolerance or an option was left changed");
    if (last_.ok()) {
      check_reblended(step, tolerant);
      // Looking over a body with blends on blends takes longer than most blends do.
      bool const same_shape = !parts.empty() && parts_of(body()) == parts;
      stand(same_shape ? check_trappings() : check_body());
      // Marking after a move does not replace the check that the move put off, so that check
      // remains due.
      only_moved_ = only_moved_ && same_shape;
      stand(check_blends_made(body(), middles));
    } else {
      // A failed operation must leave the body as it was, down to its saved text, and no entities
      // behind.
      if (save_to_string(body()) != saved) stand("the body was changed by a failure, " + describe(last_));
      stand(check_no_strays(shapes_, other_entities_));
      // A fix without operands has nothing it could blame.
      bool const asked = fixes(step.action) ? !operands.empty() : makes_at_once(step.action);
      if (asked) stand(check_culprit(body(), last_));
    }
  }

  // The point's place in the numbers differs because the other numbers of some operations come
  // before it: it starts at 2 for a vertex blend, at 0 for rolling on, and at 1 for a cut vertex.
  ENTITY_LIST operands_of(statement const& step) const {
    if (step.action == verb::set_vblend) return {vertex_at(body(), position_at(step.numbers, 2))};
    if (step.action == verb::set_roll_on) return {vertex_at(body(), position_at(step.numbers, 0))};
    if (step.action == verb::flat) return {body()};
    if (step.action == verb::chamfer_vertex) return {vertex_at(body(), position_at(step.numbers, 1))};
    if (step.action == verb::set_vblend_auto || step.action == verb::set_vblend_autoblend) {
      return {vertex_at(body(), position_at(step.numbers, 1))};
    }
    if (!step.entities.empty()) {
      // The body goes first, and note_marks relies on that when it marks only the first operand.
      ENTITY_LIST given{body()};
      for (entity_choice const& choice : step.entities) given.add(chosen_entity(body(), choice));
      return given;
    }
    if (!uses_marks(step.action)) return chosen_edges(body(), step.edges);

    // An operation since may have used up some of what was set.
    ENTITY_LIST present(edges_of(body())), marked;
    present.add(vertices_of(body()));
    present.add(body());
    for (ENTITY* entity : marked_) {
      if (present.contains(entity)) marked.add(entity);
    }
    return marked;
  }

  // A blend of no size rightly leaves its edge.
  std::vector<edge_middle> edges_to_vanish(statement const& step, ENTITY_LIST const& edges) const {
    // The edges are gone after a fix, so their middles are taken beforehand and looked for
    // afterwards. This covers only variable rounds; blend adds the rolling ones.
    if (checked_ && step.action == verb::fix) return middles_of(body(), edges_with_variable_rounds(edges));
    if (checked_ && step.action == verb::fix_concurrent) return middles_of(body(), edges_with_blends_of_size(edges));
    if (!checked_ || !makes_at_once(step.action)) return {};
    if (step.action == verb::holdline_round_between) return {};
    if (is_extended(step.action)) return middles_of(body(), edges);
    // A single size of about zero, as in a round of 0, is enough for no edge to be expected to
    // vanish.
    if (std::ranges::any_of(step.numbers, [](double size) { return std::abs(size) < QELresabs; })) return {};
    return middles_of(body(), edges);
  }

  // Called only after success, so a failed fix keeps its marks and can be tried again. An
  // operation that uses marks clears them all, and one that changes the shape at once adds the
  // pieces of marked edges.
  void note_marks(statement const& step, ENTITY_LIST const& operands) {
    if (uses_marks(step.action)) {
      marked_.clear();
      rolling_.clear();
    } else if (!step.entities.empty() && !makes_at_once(step.action)) {
      if (step.action != verb::set_instruction) marked_.add(operands.first());
    } else if (!makes_at_once(step.action) && !cuts(step.action)) {
      marked_.add(operands);
      if (checked_ && step.action == verb::set_rolling_round)
        std::ranges::move(middles_of(body(), operands), std::back_inserter(rolling_));
    } else if (!marked_.empty()) {
      // An edge that waits for a fix may have been cut in two, and each piece is marked.
      for (EDGE* edge : edges_of(body())) {
        if (find<ATTRIB_BLEND>(edge)) marked_.add(edge);
      }
    }
  }

  // The trappings are looked at only when the body is valid, so the first complaint is about the
  // shape.
  std::string check_body() const {
    std::string const complaint = check_validity(body());
    return complaint.empty() ? check_trappings() : complaint;
  }

  std::string check_trappings() const {
    std::string complaint = check_attributes(body(), !marked_.empty());
    if (complaint.empty()) complaint = check_no_strays(shapes_, other_entities_);
    return complaint;
  }

  // Ends the scenario, unlike complain, which lets it go on. No complaint means all is well.
  static void stand(std::string const& complaint) {
    if (!complaint.empty()) throw abandoned{status::invalid, complaint};
  }

  void set_option(statement const& step) {
    option_header* option = find_option(step.name);
    if (!option) throw abandoned{status::unbuilt, "there is no option " + step.name};
    // The scopes last until the run ends. For all but texts and doubles the number is rounded to a
    // whole one.
    if (option->type() == string_option) {
      options_.emplace_back(*option, step.text.c_str());
    } else if (option->type() == double_option) {
      options_.emplace_back(*option, step.numbers[0]);
    } else {
      options_.emplace_back(*option, static_cast<int>(std::lround(step.numbers[0])));
    }
  }

  void set_version(std::vector<double> const& n) {
    call_options_.set_version({static_cast<int>(n[0]), static_cast<int>(n[1]), static_cast<int>(n[2])});
  }

  // Clearing the flag keeps one failure from being complained of again at each later statement.
  void demand_success() {
    if (failure_unjudged_) complain(describe(last_));
    failure_unjudged_ = false;
  }

  void expect_outcome(statement const& step) {
    failure_unjudged_ = false;
    // Either outcome will do here, since the checks that count were made during the operation.
    if (step.action == verb::expect_sound) return;
    if (step.action == verb::expect_error_or_volume) {
      if (last_.ok() && checked_) compare("volume", volume(), step.numbers[0], step.numbers[1]);
    } else if (last_.ok()) {
      complain("expected an error");
    } else if (!step.name.empty() && step.name != report_.error) {
      complain("expected " + step.name + ", got " + describe(last_));
    }
  }

  void expect_figure(statement const& step) {
    // For a point on a face this is a coordinate and goes unused; its limit is the fourth number.
    double const expected = step.numbers[0];
    if (step.action == verb::expect_faces) return compare("faces", faces_of(judged_body()).size(), expected, 0);
    if (step.action == verb::expect_surfaces)
      return compare((step.name + " surfaces").c_str(), count_surfaces(judged_body(), step.name), expected, 0);
    if (step.action == verb::expect_on) return expect_on(position_at(step.numbers, 0), step.numbers[3]);
    if (step.action == verb::expect_volume) return compare("volume", volume(), expected, step.numbers[1]);
    compare("area", area(), expected, step.numbers[1]);
  }

  // The tolerance is relative: 200 with 0.001 allows 0.2 either way. A tolerance or an expected
  // value of 0 demands an exact match, as for counts.
  void compare(char const* figure, double found, double expected, double tolerance) {
    if (std::abs(found - expected) <= tolerance * std::abs(expected)) return;
    std::ostringstream text;
    text << std::setprecision(12) << figure << ' ' << found << ", expected " << expected;
    complain(text.str());
  }

  void expect_on(QELposition const& point, double most) {
    // Takes a point from the scenario into space, and from there into the body's own coordinates.
    // Dividing by the scaling turns the distance back: with a placement that doubles and a body
    // without a transform, 0.02 found in the body is 0.01 in the scenario.
    QELtransf const to_body = placement_ * get_owner_transf(judged_body()).inverse();
    double const distance = distance_from_faces(judged_body(), point * to_body) / to_body.scaling();
    if (distance <= most) return;
    std::ostringstream text;
    text << "the point is " << distance << " from the nearest face";
    complain(text.str());
  }

  // Worked out on demand and kept. Whatever may change the shape must reset it, or later
  // expectations would judge an older body.
  mass_properties const& figures() {
    if (!figures_) figures_ = body_mass_properties(body(), accuracy_);
    return *figures_;
  }
  // Undoes the scale of the placement: at a scale of 2 the body has 8 times the volume and 4 times
  // the area.
  double volume() { return figures().volume / std::pow(placement_.scaling(), 3); }
  double area() { return figures().area / std::pow(placement_.scaling(), 2); }

  void finish() {
    demand_sound_shape();
    // Makes up for the check that a last move or rotation put off.
    if (only_moved_) stand(check_body());
    report_.volume = volume();
    report_.area = area();
    report_.faces = static_cast<int>(faces_of(body()).size());
    // Set only once the figures are there, as working them out may throw. They stay in the report
    // even if the check below fails.
    report_.measured = true;
    stand(check_save_and_restore(body(), figures().volume, accuracy_));
  }

  std::unordered_set<FACE const*> faces_now() const {
    auto const faces = faces_of(body());
    return {faces.begin(), faces.end()};
  }

  // An older blend may be cut up by the next.
  void note_blend_faces(std::unordered_set<FACE const*> const& before) {
    // Faces are told apart by address, so those that were not there before the operation count as
    // blends.
    for (FACE const* face : faces_now()) {
      if (!before.contains(face)) blend_faces_.insert(face);
    }
  }

  // Three numbers towards the eye, three for the centre, and the span.
  void look_from(std::vector<double> const& n) { view_ = {{n[0], n[1], n[2]}, position_at(n, 3), n[6]}; }

  void draw(std::string const& folder) {
    // The end of the run has complained already when the awaited decision was not made, and there
    // is nothing to show.
    if (awaited_ && !awaited_->met()) return;
    std::string name = script_.name;
    // A slash would name a folder: a/b is drawn to a_b.png, or to a_b.svg for a decision.
    std::ranges::replace(name, '/', '_');
    std::string const path = folder + "/" + name + (awaited_ ? ".svg" : ".png");
    for (FACE const* face : faces_now()) {  // A loaded body may tell which of its faces are blends.
      if (find_annotation(face, is_BLEND_ANNO_EDGE) || find_annotation(face, is_BLEND_ANNO_VERTEX))
        blend_faces_.insert(face);
    }
    bool const written = awaited_ ? awaited_->draw(view_, path) : draw_shaded(body(), blend_faces_, view_, path);
    if (!written) complain("cannot write " + path);
  }

  // The first complaint is kept, as the rest mostly follow from it.
  void complain(std::string const& why) {
    if (report_.complaint.empty()) report_.complaint = "line " + std::to_string(line_) + ": " + why;
  }

  void give_up(status what, std::string const& why) {
    report_.what = what;
    // What ended the scenario matters more than an earlier complaint, which would otherwise be
    // kept.
    report_.complaint.clear();
    complain(why);
  }

  scenario const& script_;
  bool const checked_;
  double const accuracy_;
  QELtransf const placement_;
  bool drawn_ = false;
  view view_;
  std::optional<awaited_decision> awaited_;
  std::unordered_set<FACE const*> blend_faces_;
  // Members are made in this order and unmade in reverse, so the libraries outlive the shapes. The
  // entities are counted once the library has started and before there is a shape, which makes the
  // count a base for finding strays.
  started_library library_;
  std::optional<extended_library> extended_;
  long const other_entities_ = live_entity_count();
  // Adding to a deque leaves the scopes already there in place, where a growing vector would move
  // them.
  std::deque<option_scope> options_;
  OrvoOptions call_options_;
  shape_stack shapes_;
  owned_body preview_;
  ENTITY_LIST marked_;
  std::vector<edge_middle> rolling_;  // Of the edges that the next fix must not leave.
  std::optional<mass_properties> figures_;
  outcome last_;
  bool failure_unjudged_ = false;
  bool only_moved_ = false;  // since the last check, or marked
  bool inexact_ = false;     // until the next re-blending
  std::string faults_;       // of the last shape
  int line_ = 0;
  report report_;
};

// The run keeps a reference to the empty scenario, which is declared before it and so is made
// first and unmade last.
live_scenario::live_scenario(double accuracy, QELtransf const& placement)
    : run_(std::make_unique<scenario_run>(unwritten_, true, accuracy, placement)) {}
// Defined here because the header only declares scenario_run, and the pointer needs the whole type
// to delete it.
live_scenario::~live_scenario() = default;
BODY* live_scenario::body() const { return run_->body(); }
report live_scenario::finish() { return run_->end(); }

report live_scenario::carry_out(std::string const& statements) {
  // The second argument tells the reader whether there is a body to go on from.
  return run_->go_on(read_statements(statements, body() ? 1 : 0).statements);
}

report run(scenario const& script, run_settings const& settings) {
  // The first run makes all the checks. A repeat of 5 adds four unchecked ones, each from scratch
  // and without a drawing, and the shortest time counts. A scenario that came out invalid or
  // unbuilt is not repeated.
  report result = scenario_run(script, true, settings.accuracy, settings.placement).run(settings.drawing_folder);
  if (result.what != status::ok && result.what != status::error) return result;
  for (int i = 1; i < settings.repeat; ++i) {
    scenario_run timed(script, false, settings.accuracy, settings.placement);
    result.seconds = std::min(result.seconds, timed.run({}).seconds);
  }
  return result;
}

}  // namespace scenarios

}  // namespace qel
