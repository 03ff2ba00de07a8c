// Volume and area, integrated over the exact geometry. The body's transform is taken into account.
#pragma once

namespace qel {

class BODY;
class FACE;
class SHELL;

inline constexpr double mass_property_accuracy = 1e-10;  // relative

// The area in the body's own coordinates. Raises for a face that is unbounded or has no surface.
double face_area(FACE const* face, double accuracy = mass_property_accuracy);

// The volume in the body's own coordinates; negative for the shell of a void.
double shell_volume(SHELL const* shell, double accuracy = mass_property_accuracy);

struct mass_properties {
  double volume = 0.0;  // double-sided faces enclose none
  double area = 0.0;    // a double-sided face counts once
};

mass_properties body_mass_properties(BODY const* body, double accuracy = mass_property_accuracy);
double body_volume(BODY const* body);
double body_area(BODY const* body);

}  // namespace qel
