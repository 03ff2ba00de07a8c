/*
 * Keeps one version in force, which spans replace and put back; nested spans must end in reverse
 * order.
 */
#include "kernel/base/version.hpp"

namespace qel {

namespace {

constinit OrvoVersion version_in_force;

}  // namespace

OrvoVersion GET_ALGORITHMIC_VERSION() { return version_in_force; }

orvo_version_span::orvo_version_span(OrvoVersion const* version) : outer_(version_in_force) {
  if (version) version_in_force = *version;
}

orvo_version_span::~orvo_version_span() { version_in_force = outer_; }

}  // namespace qel
