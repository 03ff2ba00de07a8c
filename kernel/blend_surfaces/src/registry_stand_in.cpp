// Lets programs start while the registry of definitions is not yet in the build.
#include "kernel/geometry/subtype_object.hpp"

[[gnu::weak]] subtype_registration::subtype_registration(char const*, restorer) {}
