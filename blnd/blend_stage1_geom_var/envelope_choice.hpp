// Whether a variable-radius blend is the envelope of its balls, or is made of arcs.
#pragma once

namespace qel {

class ATTRIB_VAR_BLEND;
struct blend_end_sections;

enum class envelope_choice { arcs, as_it_is, envelope };

// Arcs where the radius has a slope as one variable blend runs into another, since two envelopes do not meet there.
envelope_choice choose_envelope(ATTRIB_VAR_BLEND& att, blend_end_sections const& sections);

}  // namespace qel
