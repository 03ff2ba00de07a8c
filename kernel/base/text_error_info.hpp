// Error information in words.
#pragma once

#include <string>
#include <utility>

#include "kernel/base/errors.hpp"

namespace qel {

// Names the bad argument, or gives the reason why a file was refused.
class text_error_info : public error_info {
 public:
  text_error_info(int number, std::string text) : error_info(number), text_(std::move(text)) {}
  std::string const& text() const { return text_; }
  int type() const override;

 private:
  std::string text_;
};

}  // namespace qel
