// Writing files of models, so that a disk that is full does not cost the caller what a file held before.
#pragma once

#include <cstdio>
#include <memory>
#include <string>

namespace qel {

struct file_closer {
  void operator()(FILE* file) const { std::fclose(file); }
};
using open_file = std::unique_ptr<FILE, file_closer>;

// Each raises MODEL_CANNOT_WRITE.
void write_text(FILE* file, std::string const& text);
// A new file takes the place of the old one when it is complete. It has the permissions of the old one, and a link goes
// on to lead there. What cannot be replaced so is written over: a device, a file in a folder that takes no others, or
// one that has other names or another owner. That does not begin before there is room for it.
void write_whole_file(char const* path, std::string const& text);

}  // namespace qel
