// The algorithmic version: a caller may ask for the behaviour of an earlier release.
#pragma once

#include <compare>

namespace qel {

class OrvoVersion {
 public:
  // The newest.
  constexpr OrvoVersion() = default;
  constexpr OrvoVersion(int major_number, int minor_number, int point_number)
      : major_(major_number), minor_(minor_number), point_(point_number) {}

  constexpr int major_number() const { return major_; }
  constexpr int minor_number() const { return minor_; }
  constexpr int point_number() const { return point_; }
  constexpr auto operator<=>(OrvoVersion const&) const = default;

 private:
  int major_ = 17;
  int minor_ = 0;
  int point_ = 0;
};

OrvoVersion GET_ALGORITHMIC_VERSION();

inline bool version_at_least(int major_number, int minor_number, int point_number) {
  return GET_ALGORITHMIC_VERSION() >= OrvoVersion(major_number, minor_number, point_number);
}

// From `first` up to but not including `limit`: `version_between({11, 0, 8}, {12, 0, 0})`.
inline bool version_between(OrvoVersion const& first, OrvoVersion const& limit) {
  return GET_ALGORITHMIC_VERSION() >= first && GET_ALGORITHMIC_VERSION() < limit;
}

// Puts a version in force for a scope. Null keeps the one in force, so that nested calls inherit their caller's.
class [[nodiscard]] orvo_version_span {
 public:
  explicit orvo_version_span(OrvoVersion const* version);
  explicit orvo_version_span(OrvoVersion const& version) : orvo_version_span(&version) {}
  orvo_version_span(orvo_version_span const&) = delete;
  orvo_version_span& operator=(orvo_version_span const&) = delete;
  ~orvo_version_span();

 private:
  OrvoVersion outer_;
};

}  // namespace qel
