// Saving, restoring and printing B-splines. Homogeneous coordinates are saved as they are held, so nothing is rounded.
#include <utility>

#include "kernel/base/debug.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/splines/src/spline_rows.hpp"

namespace qel {

namespace {

// Writes splines to the save stream, reads them back and prints them for debugging. Reading
// mirrors writing value for value, so a change in the order of one side needs the same change in
// the other. The public functions put a word for null or present in front, then the curve or
// surface saves itself, with save_bspline writing degree, width, knots and coefficients. The words
// here are indexed by the form's value and serve both the stream and the printout.
constexpr char const* form_words[] = {"open", "closed", "periodic"};

template <class Spline>
void save_optional(Spline const* spline) {
  write_logical(spline != nullptr, "nullbs", "bs");
  if (spline) spline->save();
}

template <class Spline>
std::unique_ptr<Spline> restore_optional() {
  return read_logical("nullbs", "bs") ? std::make_unique<Spline>(Spline::restore()) : nullptr;
}

void debug_knots(char const* title, std::vector<double> const& knots, char const* leader, FILE* file) {
  orvo_fprintf(file, "\n%s%s", leader, title);
  for (double const knot : knots) orvo_fprintf(file, " %.12g", knot);
}

}  // namespace

void save_form(closed_forms form) { write_word(form_words[form]); }

closed_forms restore_form() {
  std::string_view const word = read_word();
  for (closed_forms const form : {OPEN, CLOSED, PERIODIC}) {
    if (word == form_words[form]) return form;
  }
  restore_failed("unknown B-spline form");
}

void save_bspline(bspline const& spline) {
  write_int(spline.degree());
  write_int(spline.width());
  write_reals(spline.knots());
  write_reals(spline.coefficients());
}

bspline restore_bspline() {
  int const degree = read_int(1, max_spline_degree);
  int const width = read_count();
  // Read into a local before the coefficients. The order in which arguments are evaluated is
  // unspecified, so two reads in one call could swap the two lists.
  std::vector<double> knots = read_reals();
  return bspline(degree, width, std::move(knots), read_reals());
}

void debug_bspline(bspline const& spline, bool rational, closed_forms form, char const* leader, FILE* file) {
  if (!leader) leader = "";
  orvo_fprintf(file, "%s %sB-spline of degree %d", form_words[form], rational ? "rational " : "", spline.degree());
  debug_knots("knots", spline.knots(), leader, file);
  int const dimension = spline.width() - (rational ? 1 : 0);
  for (int i = 0; i < spline.count(); ++i) {
    // The last number of a rational row is its weight, and the others are already multiplied by
    // it. A row of 6 4 2 2 prints as the point 3 2 1 with weight 2.
    double const weight = rational ? spline.row(i)[dimension] : 1.0;
    orvo_fprintf(file, "\n%spoint", leader);
    for (int c = 0; c < dimension; ++c) orvo_fprintf(file, " %.12g", spline.row(i)[c] / weight);
    if (rational) orvo_fprintf(file, " weight %.12g", weight);
  }
}

void bs3_surf_def::save() const {
  save_form(form_[spline_u]);
  save_form(form_[spline_v]);
  write_logical(rational(), "polynomial", "rational");
  write_int(degree_[spline_v]);
  write_reals(knots_[spline_v]);
  // The surface goes out as a single spline in u whose rows hold the control points across v. That
  // spline knows nothing of v, so the degree and knots of v are written ahead of it.
  save_bspline(along(spline_u));
}

bs3_surf_def bs3_surf_def::restore() {
  closed_forms const u_form = restore_form();
  closed_forms const v_form = restore_form();
  bool const rational = read_logical("polynomial", "rational");
  int const v_degree = read_int(1, max_spline_degree);
  // Taken from the stream before the constructor call below, whose arguments include another read.
  std::vector<double> v_knots = read_reals();
  bs3_surf_def surface(spline_u, restore_bspline(), v_degree, std::move(v_knots), rational);
  surface.set_form(spline_u, u_form);
  surface.set_form(spline_v, v_form);
  return surface;
}

void bs2_curve_save(bs2_curve_def const* curve) { save_optional(curve); }
void bs3_curve_save(bs3_curve_def const* curve) { save_optional(curve); }
void bs3_surface_save(bs3_surf_def const* surface) { save_optional(surface); }
bs2_curve_ptr bs2_curve_restore() { return restore_optional<bs2_curve_def>(); }
bs3_curve_ptr bs3_curve_restore() { return restore_optional<bs3_curve_def>(); }
bs3_surface_ptr bs3_surface_restore() { return restore_optional<bs3_surf_def>(); }

}  // namespace qel
