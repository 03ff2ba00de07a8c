// The base of the definitions that intcurves and splines share, and the registry that restores them.
#pragma once

#include <cstddef>
#include <cstdio>

#include "kernel/base/use_count.hpp"

namespace qel {

class QELtransf;

class subtype_object : public use_counted {
 public:
  // The word that the definition is saved and registered under: "spline_curve", "rulesur", ...
  virtual char const* type_name() const = 0;
  virtual std::size_t size() const = 0;  // In bytes.
  // Writes what the registered restorer reads.
  virtual void save_data() const = 0;
  virtual void debug(char const* leader, FILE* file) const = 0;
};

// Makes a kind of definition restorable. Define one at file scope beside the class:
//   subtype_registration const registration("rulesur", &ruled_spl_sur::restore);
class subtype_registration {
 public:
  using restorer = use_handle<subtype_object> (*)();
  subtype_registration(char const* type_name, restorer restore);
};

// Null is saved as such. A definition that is shared is written once, and is shared again when restored.
void save_subtype(subtype_object const* definition);
use_handle<subtype_object> restore_subtype();

}  // namespace qel
