#include "kernel/model/src/whole_files.hpp"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "kernel/base/messages/model.hpp"

namespace qel {

namespace {

namespace fs = std::filesystem;

void write_and_close(open_file file, std::string const& text) {
  write_text(file.get(), text);
  if (std::fclose(file.release()) != 0) sys_error(MODEL_CANNOT_WRITE);
}

// Where a chain of links leads, though there may be no file yet. Empty if it leads nowhere.
fs::path behind_links(fs::path path) {
  constexpr int most_links = 40;
  std::error_code error;
  for (int i = 0; i < most_links; ++i) {
    if (!fs::is_symlink(fs::symlink_status(path, error))) return path;
    path = path.parent_path() / fs::read_symlink(path, error);
  }
  return {};
}

// A file under a name of its own, which goes away unless it takes the place of another.
class file_beside {
 public:
  explicit file_beside(fs::path const& other) : other_(other) {
    constexpr int most_names = 100;
    for (int i = 0; i < most_names && !file_; ++i) {
      name_ = other_;
      name_ += ".new" + std::to_string(i);
      file_.reset(std::fopen(name_.c_str(), "wbx"));
    }
    is_there_ = file_ != nullptr;
  }
  file_beside(file_beside const&) = delete;
  file_beside& operator=(file_beside const&) = delete;
  ~file_beside() { discard(); }

  bool made() const { return is_there_; }
  bool take_after(struct stat const& old) {
    int const file = fileno(file_.get());
    return fchown(file, old.st_uid, old.st_gid) == 0 && fchmod(file, old.st_mode & 07777) == 0;
  }
  void write(std::string const& text) { write_and_close(std::move(file_), text); }
  bool replace_other() {
    is_there_ = std::rename(name_.c_str(), other_.c_str()) != 0;
    return !is_there_;
  }
  void discard() {
    if (is_there_) std::remove(name_.c_str());
    is_there_ = false;
  }

 private:
  fs::path const other_;
  fs::path name_;
  open_file file_;
  bool is_there_;
};

// Writes what goes beyond the old text first, since there may be no room for it.
void write_over(char const* path, std::string const& text) {
  std::error_code error;
  std::size_t const old_size = fs::file_size(path, error);
  if (!error && text.size() > old_size) {
    try {
      write_and_close(open_file(std::fopen(path, "ab")), text.substr(old_size));
    } catch (...) {
      fs::resize_file(path, old_size, error);
      throw;
    }
  }
  if (!error) write_and_close(open_file(std::fopen(path, "r+b")), text.substr(0, old_size));
  if (!error) fs::resize_file(path, text.size(), error);
  if (error) sys_error(MODEL_CANNOT_WRITE);
}

// Whether the text is there. If not, nothing has changed.
bool replaced(fs::path const& path, std::string const& text) {
  struct stat old {};
  bool const exists = stat(path.c_str(), &old) == 0;
  // One that may not be written must not be replaced either.
  if (exists && (!S_ISREG(old.st_mode) || old.st_nlink > 1 || !open_file(std::fopen(path.c_str(), "r+b"))))
    return false;
  file_beside fresh(path);
  if (!fresh.made() || (exists && !fresh.take_after(old))) return false;
  fresh.write(text);
  return fresh.replace_other();
}

}  // namespace

void write_text(FILE* file, std::string const& text) {
  if (!file || std::fwrite(text.data(), 1, text.size(), file) != text.size() || std::fflush(file) != 0) {
    sys_error(MODEL_CANNOT_WRITE);
  }
}

void write_whole_file(char const* path, std::string const& text) {
  if (!path) sys_error(MODEL_CANNOT_WRITE);
  fs::path const place = behind_links(path);
  if (!place.empty() && replaced(place, text)) return;
  std::error_code error;
  if (fs::is_regular_file(path, error) && open_file(std::fopen(path, "r+b"))) return write_over(path, text);
  write_and_close(open_file(std::fopen(path, "wb")), text);
}

}  // namespace qel
